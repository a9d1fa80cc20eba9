/*
 * Reads the id of the owning system out of a raw record, at an offset kept for its class, and asks
 * ServingVs which system serves it. A different answer means the virtual system shares the
 * board's. What that costs the change is then decided by its session and operation.
 */
#include "vs/shared_setting.h"

#include <cstring>

#include "checkpoint/automatic/automatic_schedule.h"
#include "file/domain.h"
#include "file/local_backup/local_backup.h"
#include "file/server/periodic_backup.h"
#include "frame/failure.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "query/own_class.h"
#include "session/session.h"
#include "vs/reach.h"

namespace
{

constexpr struct {
    uint32_t uiClassId;
    size_t uiVs; // where the record names its system
} SETTINGS[] = {{CFG_CLASS_AUTO_SAVE, offsetof(CFG_AUTOSAVE_REC, uiVrId)},
                {CFG_CLASS_AUTO_BACKUP_LOCAL, offsetof(CFG_AUTOBAK_LOCAL_REC, uiVrId)},
                {CFG_CLASS_BACKUP_SERVER, offsetof(CFG_BACKUP_SERVER_REC, uiVsId)},
                {CFG_CLASS_BACKUP_SERVER_CYCLE, offsetof(CFG_BACKUP_CYCLE_REC, uiVrId)},
                {CFG_CLASS_AUTO_CHECKPOINT, offsetof(CFG_AUTO_CKP_REC, uiVsId)},
                {CFG_CLASS_CHECKPOINT_SWITCH, offsetof(CFG_CKP_SWITCH_REC, uiVsId)},
                {CFG_CLASS_CFG_START, offsetof(CFG_CFG_START_REC, uiVsId)}};

} // namespace

bool IsForSharingVs(uint32_t uiClassId, std::span<const uint8_t> record, CFG_LOCAL_DATA *pstLocal)
{
    for (const auto &[uiSetting, uiPlace] : SETTINGS) {
        uint32_t uiVrID = 0;
        if (uiSetting != uiClassId || record.size() < uiPlace + sizeof(uiVrID))
            continue;
        // The id is copied since the byte span promises no alignment; a record too short to hold
        // it is passed over above and ends as not shared.
        memcpy(&uiVrID, &record[uiPlace], sizeof(uiVrID));
        return ServingVs(pstLocal->uiLrID, uiVrID) != uiVrID;
    }
    return false;
}

uint32_t ResultForSharingVs(uint16_t usSessionId, uint16_t usOpCode)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    // A delete passes, and so does a change whose session can't be found: without a control block
    // there is no user to tell.
    const bool bNew = usOpCode != CFG_ATOM_DELETE && pstSession && IsOfUser(*pstSession) && !SessionKind(*pstSession) &&
                      !pstSession->uiRollbackMark;
    return bNew ? Fail(CFG_ERR_PARA_INVALID, "SettingOfSharingVs") : CFG_OK;
}
