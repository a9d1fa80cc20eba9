/*
 * Decides whether a session may give an order, from two lists of action classes and the virtual
 * systems the session may reach. A class in the first list is refused to every session, one in the
 * second needs reach to virtual system 0, and any other needs reach to the virtual system it is to
 * work on.
 */
#include "query/action_right.h"

#include <algorithm>

#include "checkpoint/change_trap.h"
#include "checkpoint/clear/clear_record.h"
#include "debug/alarm/alarm_action.h"
#include "file/inner_transaction.h"
#include "file/startup/node_sync.h"
#include "file/startup/startup_action.h"
#include "ha/smoothing/smoothing_action.h"
#include "query/action.h"
#include "query/application/application_database.h"
#include "restore/delete_data.h"
#include "restore/replay/device_restore.h"
#include "restore/translation/translation_task.h"
#include "session/config_init_all.h"
#include "vs/home_folder.h"
#include "vs/reach.h"
#include "vs/reset.h"

namespace
{

// What the component has others do for it. Each works on any virtual system and any file, for any user's name.
constexpr uint32_t OF_THE_COMPONENT[] = {CFG_CLASS_CFG_CHG_NOTIFY,    CFG_ACTION_CLI_BATCH,   CFG_CLASS_UNDO_OR_REBOOT,
                                         CFG_CLASS_CLEAR_CLI,         CFG_CLASS_CLEAR_FOR,    CFG_CLASS_COPY_APPDB,
                                         CFG_CLASS_DELETE_BOARD_DATA, CFG_CLASS_TRANS_COPY,   CFG_CLASS_TRANS_ABORT,
                                         CFG_CLASS_TRANS_PROGRESS,    CFG_CLASS_VS_RESET,     CFG_CLASS_VS_HOME_DIR,
                                         CFG_ACTION_TRANSFILE,        CFG_ACTION_ZFTP_STATUS, CFG_CLASS_SYN_CFGFILE,
                                         CFG_ACTION_COLD_STANDBY,     CFG_CLASS_CLEAR_STARTUP};

// What changes something that belongs to all virtual systems.
constexpr uint32_t OF_THE_BOARD[] = {CFG_ACTION_DELETE_CONFIG_DATA, CFG_ACTION_SMOOTH,       CFG_ACTION_STARTUP_MODE,
                                     CFG_ACTION_DEVICE_RESTORE,     CFG_ACTION_TRANSLATE,    CFG_ACTION_DEBUG_MODEL,
                                     CFG_ACTION_ISSU_STATE,         CFG_ACTION_ALARM_OPERATE};

} // namespace

bool MayOrder(uint16_t usSessionId, uint32_t uiClassId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // A class of the component ends the test at the &&, so MayReachVs is not even asked.
    // CFG_ACTION_SMOOTH for virtual system 3 is judged as if for 0; CFG_ACTION_SAVE, which is in
    // neither list, is judged for 3. A class left out of both lists is open to whoever reaches
    // uiVrID.
    return !std::ranges::count(OF_THE_COMPONENT, uiClassId) &&
           MayReachVs(usSessionId, std::ranges::count(OF_THE_BOARD, uiClassId) ? 0 : uiVrID, pstLocal);
}
