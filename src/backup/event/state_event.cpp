/*
 * Turns small state changes into backup records, appended to the transaction that the standby will
 * receive. A handle may be a pointer to a finished record, a number carried in the pointer itself,
 * or ignored, in which case the record comes from the board's own state. Composing stops at the
 * first append that fails, and the error goes back to the caller. A restored virtual system needs
 * several records, so its event walks a table of steps. Deleting configuration data also has a
 * notify, which completes the request once the outcome of the backup is known.
 */
#include "backup/event/state_event.h"

#include "backup/append.h"
#include "backup/batch/batch_item.h"
#include "backup/tell_standby.h"
#include "backup/type/config_file_type.h"
#include "backup/type/startup_file.h"
#include "backup/type/system_type.h"
#include "backup/type/vs_type.h"
#include "checkpoint/file_name.h"
#include "debug/alarm/active_alarm.h"
#include "file/save/save_bookkeeping.h"
#include "file/save/unsaved_alarm.h"
#include "file/startup/startup_table.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "restore/board_state.h"

namespace
{

constexpr uint32_t POINT_SIZE = 16, POINT_EXTRA_INFO = 12; // its last word: 1 only the extra information

// ---- The steps of a restored virtual system

struct RestoredVs {
    // The arguments of a step in one object, so that steps calling quite different functions fit
    // one function pointer type.
    CFG_BAK_TRANS *pstTrans;
    uint32_t uiLrID, uiVrID;
    CFG_LOCAL_DATA *pstLocal;
};

// A lookup that returns nonzero counts as success with nothing appended, so the steps behind it
// still run. The other helpers here return such an error, and that ends the event.
uint32_t AppendStartupRecord(const RestoredVs &stVs)
{
    CFG_CFGFILE_REC stRec{};
    if (CFG_GetStartupFileRecord(stVs.uiLrID, stVs.uiVrID, stVs.pstLocal, 0, &stRec))
        return CFG_OK; // it has none
    return AppendCopy(stVs.pstTrans, CFG_BACKUP_TYPE_NEW_CFG_FILE, stRec, stVs.pstLocal);
}

uint32_t AppendDescription(const RestoredVs &stVs)
{
    // Zeroed before filling, so a field that the fill leaves alone does not take old stack bytes
    // to the standby.
    CFG_BAK_EDIT_VS stRec{};
    if (uint32_t uiRet = FillEditVs(stRec, stVs.uiLrID, stVs.uiVrID, stVs.pstLocal))
        return uiRet;
    return AppendCopy(stVs.pstTrans, CFG_BACKUP_TYPE_EDIT_VS, stRec, stVs.pstLocal);
}

uint32_t AppendRecoverResult(const RestoredVs &stVs)
{
    CFG_BAK_RECOVER_RSLT stRec{};
    if (uint32_t uiRet = FillRecoverResult(stRec, stVs.uiLrID, stVs.uiVrID, stVs.pstLocal))
        return uiRet;
    return AppendCopy(stVs.pstTrans, CFG_BACKUP_TYPE_RECOVER_RSLT, stRec, stVs.pstLocal);
}

// Rows run from top to bottom, and that is the order in which the records enter the transaction.
// szItem is what the log shows when the step fails. The lambdas capture nothing, which lets them
// convert to plain function pointers; one that captured would not compile here.
constexpr struct {
    const char *szItem;
    uint32_t (*pfn)(const RestoredVs &stVs);
} RESTORED_VS_STEPS[] = {
    {"AppendObjEditVs", AppendDescription},
    {"StartupFile",
     [](const RestoredVs &stVs) { return CFG_BakConfigStartupFile(stVs.pstTrans, stVs.uiVrID, stVs.pstLocal, 1); }},
    {"AppendObjConfig",
     [](const RestoredVs &stVs) { return AppendState(stVs.pstTrans, CFG_BACKUP_TYPE_CONFIG_ID, stVs.pstLocal); }},
    {"AppendCfgFile", AppendStartupRecord},
    {"BakCheckpoint",
     [](const RestoredVs &stVs) { return CFG_BakConfigCheckpointFile(stVs.pstTrans, stVs.uiVrID, stVs.pstLocal); }},
    {"RsltAppendObj", AppendRecoverResult},
    {"RestoreOver",
     [](const RestoredVs &stVs) { return CFG_BakVsRestoreOver(stVs.pstTrans, stVs.uiVrID, stVs.pstLocal); }},
    {"BakUsrCfgRec",
     [](const RestoredVs &stVs) { return AppendState(stVs.pstTrans, CFG_BACKUP_TYPE_USER_CONFIG, stVs.pstLocal); }},
};

} // namespace

// ---- Events of one record

#define COPY_EVENT(name, type, size)                                                                                   \
    uint32_t name(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)                                   \
    {                                                                                                                  \
        return AppendHandle(pstTrans, type, pvHandle, size, pstLocal);                                                 \
    }
// The handle is a number here and is never dereferenced: a handle of value 3 passes 3 to
// AppendState. In COPY_EVENT it is the address of the record.
#define STATE_EVENT(name, type, flag)                                                                                  \
    uint32_t name(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)                                   \
    {                                                                                                                  \
        return AppendState(pstTrans, type, pstLocal, reinterpret_cast<uintptr_t>(pvHandle), flag);                     \
    }
// A void pointer has no size, so the one given here must match what the event's sender passes.
// When a record type changes, change sender and row together.
COPY_EVENT(CFG_Bakevt_DeleteCfgFileCompose, CFG_BACKUP_TYPE_DELETE_CFG_FILE, sizeof(CFG_BAK_DEL_CFGFILE))
COPY_EVENT(CFG_Bakevt_NewCfgFileCompose, CFG_BACKUP_TYPE_NEW_CFG_FILE, sizeof(CFG_CFGFILE_REC))
COPY_EVENT(CFG_Bakevt_ActiveAlarmCompose, CFG_BACKUP_TYPE_ACTIVE_ALARM, sizeof(CFG_ACTIVE_ALARM_BAK))
COPY_EVENT(CFG_Bakevt_LoginRiskSavTipFlgCompose, CFG_BACKUP_TYPE_LOGIN_RISK, sizeof(CFG_BAK_VS_WORD))
COPY_EVENT(CFG_Bakevt_ConfigFlowList, CFG_BACKUP_TYPE_CONFIG_FLOW, CFG_BAK_FLOW_SIZE)
COPY_EVENT(CFG_Bakevt_SaveRestoreCompose, CFG_BACKUP_TYPE_SAVE_RESTORE, sizeof(CFG_SAVE_RESTORE_STATE))
COPY_EVENT(CFG_Bakevt_UnsavedCompose, CFG_BACKUP_TYPE_UNSAVED, sizeof(CFG_UNSAVED_REC))
STATE_EVENT(CFG_Bakevt_BaseConfigPointFlagCompose, CFG_BACKUP_TYPE_POINT_FLAG, CFG_BAK_SKIP_RESTORE)
STATE_EVENT(CFG_Bakevt_RDBVerifyInfoCompose, CFG_BACKUP_TYPE_VERIFY_INFO, CFG_BAK_SKIP_RESTORE)
#undef COPY_EVENT
#undef STATE_EVENT

uint32_t CFG_Bakevt_SetCfgFileExtraInfoCompose(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    return AppendState(pstTrans, CFG_BACKUP_TYPE_EXTRA_INFO, pstLocal);
}

uint32_t CFG_Bakevt_SaveDatFileCompose(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    return AppendState(pstTrans, CFG_BACKUP_TYPE_LAST_SAVE_ID, pstLocal);
}

uint32_t CFG_Bakevt_BakBldrStartCompose(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_BakBldrStart(pstTrans, nullptr, pstLocal);
}

// Chooses the record type from the byte at offset 12 of the 16: 1 gives
// CFG_BACKUP_TYPE_FILE_EXTRA, 0 or another value CFG_BACKUP_TYPE_CONFIG_POINT. All 16 bytes are
// passed on in both cases. A null handle is not read here; it goes to AppendHandle as a
// configuration point.
uint32_t CFG_Bakevt_ConfigPointCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pucPoint = static_cast<const uint8_t *>(pvHandle);
    bool bExtraInfo = pucPoint && pucPoint[POINT_EXTRA_INFO] == 1;
    return AppendHandle(pstTrans, bExtraInfo ? CFG_BACKUP_TYPE_FILE_EXTRA : CFG_BACKUP_TYPE_CONFIG_POINT, pucPoint,
                        POINT_SIZE, pstLocal);
}

uint32_t CFG_Bakevt_IssuConfirmCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // The startup records cover all virtual systems, whatever the handle says; the handle is the
    // number for the PAF record below. If this append fails, the PAF record is not tried.
    if (uint32_t uiRet = CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_CUR_STARTUP, CFG_VS_ALL, pstLocal))
        return Fail(uiRet, "STARTUPAppendObj");
    uint32_t uiRet =
        CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_CUR_PAF, reinterpret_cast<uintptr_t>(pvHandle), pstLocal);
    return uiRet ? Fail(uiRet, "PAFAppendObj") : CFG_OK;
}

// ---- A virtual system has its configuration

uint32_t CFG_Bakevt_VsRestoreCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTrans || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsRestore");
    // The handle is the virtual system's number, so 0 is a valid value and not a missing argument.
    // That is why the check above leaves pvHandle out.
    const auto uiVrID = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(pvHandle));
    const RestoredVs stVs{pstTrans, pstLocal->uiLrID, uiVrID, pstLocal};
    // A failure leaves the records of earlier steps appended: if StartupFile fails, the
    // description has already gone in, and nothing from AppendObjConfig on is tried.
    for (const auto &stStep : RESTORED_VS_STEPS)
        if (uint32_t uiRet = stStep.pfn(stVs))
            return Fail(uiRet, stStep.szItem);
    return CFG_OK;
}

// ---- A board's configuration data are gone

uint32_t CFG_Bakevt_DeleteConfigDataCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstRec = static_cast<const CFG_DELETE_CFG_DATA_REC *>(pvHandle);
    if (!pstRec)
        return Fail(CFG_ERR_PARA_NULLPTR, "DeleteData");
    // The length counts from uiBoardId to the end of the structure, without the type and length
    // that stand before it. Being computed, it follows when fields are added at the end.
    constexpr uint16_t LEN = sizeof(CFG_DB_STATE_BAK) - offsetof(CFG_DB_STATE_BAK, uiBoardId);
    const CFG_DB_STATE_BAK stState{CFG_BACKUP_TYPE_DB_STATE, LEN, pstRec->uiBoardId, pstRec->uiKind,
                                   pstRec->uiBoardTag};
    return AppendCopy(pstTrans, CFG_BACKUP_TYPE_DB_STATE, stState, pstLocal);
}

// Takes over the record that the compose function only read, so the sender must allocate it and
// leave it alone after starting the event. The Block holds it before the status is examined, which
// covers the failed and the forget case too.
uint32_t CFG_Bakevt_DeleteConfigDataNotify(uint32_t uiStatus, uint32_t, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_DELETE_CFG_DATA_REC> pstRec(static_cast<CFG_DELETE_CFG_DATA_REC *>(pvHandle));
    // The request is looked up now by its stored key, since time has passed since it was made. A
    // failed backup and CFG_DELDATA_FORGET skip the end procedure; otherwise it is told CFG_OK.
    if (pstRec && uiStatus != CFG_BAK_NOTIFY_FAILED && pstRec->uiKind != CFG_DELDATA_FORGET)
        CFG_DeleteConfigDataEndProc(pstRec.get(), FindWaitingRequest(pstRec->stRequest, pstLocal), CFG_OK, nullptr,
                                    pstLocal);
    return CFG_OK;
}
