#include "vs/right.h"

#include <algorithm>
#include <span>

#include "checkpoint/automatic/automatic_schedule.h"
#include "checkpoint/change_trap.h"
#include "checkpoint/checkpoint_query.h"
#include "checkpoint/clear/clear_record.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/difference/difference_query.h"
#include "checkpoint/rollback/rollback_query.h"
#include "checkpoint/user_label.h"
#include "file/extra_info.h"
#include "file/inner_transaction.h"
#include "file/operation/operation_row.h"
#include "file/startup/node_sync.h"
#include "file/startup/startup_action.h"
#include "file/startup/startup_mode.h"
#include "platform/model/class.h"
#include "platform/model/system_class.h"
#include "query/action.h"
#include "query/application/application_database.h"
#include "query/application/application_file_query.h"
#include "query/display/file_listing.h"
#include "query/display/operation_display.h"
#include "query/display/result_display.h"
#include "query/display/session_display.h"
#include "query/display/state_query.h"
#include "query/long_action.h"
#include "query/own_class.h"
#include "restore/delete_data.h"
#include "restore/translation/translation_task.h"
#include "session/config_init_all.h"
#include "session/lock/user_lock.h"
#include "session/session.h"
#include "vs/home_folder.h"
#include "vs/reach.h"
#include "vs/reset.h"

namespace
{

// ---- What the users of a detached virtual system may do there. Each of these works on the session's own system, or
// looks whose the files, sessions and systems are that it names.

constexpr uint32_t ORDERS[] = {
    // Files
    CFG_ACTION_SAVE, CFG_ACTION_SET_STARTUP, CFG_ACTION_RESET_STARTUP, CFG_ACTION_DELETE_STARTUP,
    CFG_ACTION_FORBID_AUTO_SAVE, CFG_CLASS_INI_VALUE, CFG_CLASS_QVCM_GLOBAL, CFG_CLASS_QVCM_OPT, CFG_ACTION_QVOPT_EXEC,
    CFG_ACTION_BAK_RECOVER,
    // Configuration and checkpoints
    CFG_ACTION_ROLLBACK, CFG_ACTION_ABORT_TRIAL, CFG_ACTION_CLEAR_PART, CFG_ACTION_INIT_ALL, CFG_ACTION_RELOAD_VS,
    CFG_ACTION_DEL_CKP, CFG_ACTION_TAG_CKP, CFG_ACTION_USER_LABEL_CKP, CFG_CLASS_CHG_INFO_TIME, CFG_ACTION_LOCK_BY_USER,
    // Alarms
    CFG_ACTION_CLEAR_ALARM};

constexpr uint32_t QUERIES[] = {
    // Files
    CFG_CLASS_CFG_FILES, CFG_CLASS_FILE_EXTRA_INFO, CFG_CLASS_SAVE_TIME, CFG_CLASS_SAVE_TIME_RAW, CFG_CLASS_RUN_TICKS,
    CFG_CLASS_STARTUP_MODE, CFG_CLASS_INI_VALUE, CFG_CLASS_INI_SECTION, CFG_CLASS_QVCM_GLOBAL, CFG_CLASS_QVCM_OPT,
    CFG_CLASS_QVCM_RESULT, CFG_ACTION_TRANSFILE, CFG_CLASS_AUTOBAK_FILE, CFG_CLASS_BAKRCOV_STATE,
    // Configuration and checkpoints
    CFG_CLASS_BUILDRUN_QUERY, CFG_CLASS_CFG_DIFF, CFG_CLASS_CKP_LIST, CFG_CLASS_CHG_INFO_TIME, CFG_CLASS_FLOW_ID,
    CFG_CLASS_FLOW_ID_MIB, CFG_CLASS_ROLLBACK_RESULT, CFG_CLASS_CLEARIF_RESULT, CFG_CLASS_INIT_ALL_RESULT,
    CFG_CLASS_RECOVER_INFO, CFG_CLASS_TESTRUN_STATE,
    // Sessions and locks
    CFG_CLASS_SESSION, CFG_CLASS_CONFLICT, CFG_CLASS_LOCK_STATE, CFG_CLASS_LOCK_EVT, CFG_CLASS_STARTUP_LOCK,
    CFG_CLASS_USERNAME_LOCK_QRY};

// By their views, if they have one. Each object names its system.
constexpr uint32_t PUBNUMBER = 0x08141819;
constexpr uint32_t SETTINGS[] = {CFG_CLASS_AUTO_SAVE,           CFG_CLASS_AUTO_BACKUP_LOCAL,
                                 CFG_CLASS_AUTO_CHECKPOINT,     CFG_CLASS_BACKUP_SERVER,
                                 CFG_CLASS_BACKUP_SERVER_CYCLE, CFG_CLASS_CFG_START,
                                 CFG_CLASS_CHECKPOINT_SWITCH,   CFG_CLASS_SYSNAME,
                                 CFG_CLASS_USER_LOCK_CFG,       PUBNUMBER};

// ---- What the component has others do for it. Each works on any virtual system and any file, for any user's name, so
// no user gives these orders.

constexpr uint32_t OF_THE_COMPONENT[] = {CFG_CLASS_CFG_CHG_NOTIFY,    CFG_ACTION_CLI_BATCH,   CFG_CLASS_UNDO_OR_REBOOT,
                                         CFG_CLASS_CLEAR_CLI,         CFG_CLASS_CLEAR_FOR,    CFG_CLASS_COPY_APPDB,
                                         CFG_CLASS_DELETE_BOARD_DATA, CFG_CLASS_TRANS_COPY,   CFG_CLASS_TRANS_ABORT,
                                         CFG_CLASS_TRANS_PROGRESS,    CFG_CLASS_VS_RESET,     CFG_CLASS_VS_HOME_DIR,
                                         CFG_ACTION_TRANSFILE,        CFG_ACTION_ZFTP_STATUS, CFG_CLASS_SYN_CFGFILE,
                                         CFG_ACTION_COLD_STANDBY,     CFG_CLASS_CLEAR_STARTUP};

bool MayDo(uint16_t usSessionId, uint32_t uiClassId, std::span<const uint32_t> listed, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    return MayReachVs(usSessionId, 0, pstLocal) || !pstSession || !IsOfUser(*pstSession) ||
           model::IsOfProduct(uiClassId) || std::ranges::count(listed, uiClassId);
}

} // namespace

bool MayOrder(uint16_t usSessionId, uint32_t uiClassId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return !std::ranges::count(OF_THE_COMPONENT, uiClassId) && MayReachVs(usSessionId, uiVrID, pstLocal) &&
           MayDo(usSessionId, uiClassId, ORDERS, pstLocal);
}

bool MayQuery(uint16_t usSessionId, uint32_t uiClassId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return MayReachVs(usSessionId, uiVrID, pstLocal) && MayDo(usSessionId, uiClassId, QUERIES, pstLocal);
}

bool MayConfigure(uint16_t usSessionId, uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiView = PLT_ModelViewOf(uiClassId);
    return MayDo(usSessionId, uiView ? uiView : uiClassId, SETTINGS, pstLocal);
}
