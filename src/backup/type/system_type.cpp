/*
 * Carries system-wide state from one board to the other: the processor limit, database readiness,
 * alarms, deleted board data, a management-only start, the user change list, the upgrade and the
 * start information. An extract function packs one kind of state into the caller's buffer and sets
 * its length and end mark. The matching restore function checks the payload and applies it to
 * pstLocal or to the platform. The kinds do not call each other; they meet only in the helpers at
 * the top. The processor limit also has a compose and a notify step, which answer the waiting
 * request once the outcome of the backup is known.
 */
#include "backup/type/system_type.h"

#include <algorithm>

#include "backup/payload.h"
#include "backup/tell_standby.h"
#include "backup/transaction.h"
#include "debug/alarm/active_alarm.h"
#include "frame/message/application_message.h"
#include "frame/queue/message_context.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "platform/database/running.h"
#include "restore/board_state.h"
#include "restore/deleted_startup.h"

namespace
{

// A board that holds RDB_READY_KEPT ignores the readiness sent to it, and falls back to
// RDB_READY_STARTED once it has sent the value itself.
constexpr uint8_t RDB_READY_STARTED = 1, RDB_READY_KEPT = 3; // of the standby's running database

// Only sets the flag and never clears it: during an upgrade the flag stays as it was. The restores
// of the readiness and of the upgrade state both end here, so edits open with whichever of them
// first finds no upgrade running.
void AllowEdits(const CFG_LOCAL_DATA *pstLocal)
{
    if (IsUpgrading(pstLocal))
        return;
    DEP_SetBakEditFlag(1);
    Note("BakEditCfgFlg");
}

// States are small numbers: a large one is in the other byte order.
uint32_t HostOrder(uint32_t uiState)
{
    // State 3 from a board of the other byte order arrives as 0x03000000 and is swapped back to 3.
    // A nonzero value below 0x10000 always lands at or above 0x10000 when swapped, so the two
    // cases cannot be confused, and 0 reads the same both ways. This holds only while new states
    // stay below 0x10000.
    return uiState >= 0x10000 ? __builtin_bswap32(uiState) : uiState;
}

uint32_t DeleteAlarm(const CFG_ACTIVE_ALARM_BAK &stRec, CFG_LOCAL_DATA *pstLocal)
{
    // These two alarms are looked up by board, so the reason and the virtual system in the record
    // play no part. Other alarms are looked up by virtual system, number and reason.
    if (stRec.uiAlarmId == CFG_ALARM_DBMS_DELETE_BOARD || stRec.uiAlarmId == CFG_ALARM_DBMS_ERROR)
        return CFG_ActiveAlarmDeleteByAlarmIdBoardId(stRec.uiAlarmId, stRec.usBoardId, 1, 0, 0, pstLocal);
    return CFG_ActiveAlarmDelete(stRec.uiVsId, stRec.uiAlarmId, stRec.uiReason, pstLocal);
}

uint32_t AddAlarm(const CFG_ACTIVE_ALARM_BAK &stRec, CFG_LOCAL_DATA *pstLocal)
{
    // Starts from zeros, so fields that the record does not carry have a defined value.
    CFG_ACTIVE_ALARM stAlarm{};
    stAlarm.uiVsId = stRec.uiVsId;
    stAlarm.uiAlarmId = stRec.uiAlarmId;
    stAlarm.usSeverity = stRec.usSeverity;
    stAlarm.usBoardId = stRec.usBoardId;
    stAlarm.uiReason = stRec.uiReason;
    stAlarm.usChassisId = stRec.usChassisId;
    stAlarm.uiLocId = stRec.uiLocId;
    // Copied as bytes, so neither the type nor the alignment of the field in the record matters.
    // The alarm keeps the report time it came with, not the time of its arrival here.
    QEB_SYSTIME stTime;
    memcpy(&stTime, &stRec.stReportTime, sizeof(stTime));
    stAlarm.stReportTime = stTime;
    return CFG_ActiveAlarmAdd(&stAlarm, &stTime, 0, pstLocal);
}

uint32_t AddDbState(const CFG_DB_STATE_BAK &stRec, CFG_LOCAL_DATA *pstLocal)
{
    // Allocated before the old entry is touched: when memory runs out, the list stays as it was.
    Block<CFG_DB_STATE_REC> pstState(NewBlock<CFG_DB_STATE_REC>(pstLocal));
    if (!pstState)
        return Fail(CFG_ERR_MALLOC_FAILED, "BoardDbState");
    pstState->uiBoardId = stRec.uiBoardId;
    pstState->uiBoardTag = stRec.uiBoardTag;
    pstState->uiKind = stRec.uiKind;
    // The time left starts afresh at its full length, counted from now on this board's clock. What
    // had already run down on the sender is not carried over.
    pstState->uiLeftMs = CFG_DB_STATE_LEFT_MS;
    QEB_SystimeGet(&pstState->stStart);
    // Removes what the list holds for this board first, so that a repeated record replaces its
    // entry and does not add a second one.
    CFG_DeleteDbStateByBoardId(stRec.uiBoardId, pstLocal);
    // release() hands the block over to the list. Without it the block would be freed on return
    // while the list still pointed to it.
    PLT_ListAddHead(&pstLocal->stDbStateList, &pstState.release()->stNode);
    Note("AddDelSta", stRec.uiBoardId);
    return CFG_OK;
}

// Takes the parameters of a timer only, not whether it is running. The 0 fills the reserved word.
CFG_BAK_TIMER_PARA ParaOf(const CFG_TIMER &stTimer)
{
    return {stTimer.stPara.uiEvt, 0, stTimer.stPara.uiTimeoutLen, stTimer.stPara.uiTimerName};
}

// The counterpart of ParaOf. It stores the parameters and starts no timer.
void SetPara(CFG_TIMER &stTimer, const CFG_BAK_TIMER_PARA &stPara)
{
    stTimer.stPara.uiEvt = stPara.uiEvt;
    stTimer.stPara.uiTimeoutLen = stPara.uiTimeoutLen;
    stTimer.stPara.uiTimerName = stPara.uiTimerName;
}

} // namespace

// ---- The processor's limit: its action is answered when the standby has it, too

uint32_t CFG_Bakevt_CpuLimitCompose(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    // The 0 stands in the place of a handle: the extraction ignores its handle and reads the limit
    // from pstLocal, so the values sent are those in force at that moment.
    return Report(CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_CPU_LIMIT, 0, pstLocal), "AppendObj");
}

uint32_t CFG_Bakevt_CpuLimitNotify(uint32_t uiStatus, uint32_t, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // Taken over before any check, so that the block is freed on the early return as well.
    Block<CFG_CPULIMIT_BAK> pstAction(static_cast<CFG_CPULIMIT_BAK *>(pvHandle));
    // After a failed backup no answer is sent from here, and the notification itself still counts
    // as done.
    if (!pstAction || uiStatus == CFG_BAK_NOTIFY_FAILED)
        return CFG_OK;
    // Session and transaction number together find the request that is still waiting. Without a
    // context there is nobody to answer, and that is returned as an error.
    CFG_WAIT_MSG_BUF *pstContext = CFG_GetAppMsgContext(pstAction->usSessionId, pstAction->uiTransNo, pstLocal);
    return pstContext ? AnswerQueuedAction(pstContext, CFG_OK, pstLocal)
                      : Fail(CFG_ERR_PARA_NULLPTR, "GetAppMsgContext");
}

uint32_t CFG_Baktype_CpuLimitExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                         CFG_LOCAL_DATA *pstLocal)
{
    // The empty braces send the reserved bytes as zeros.
    const CFG_BAK_CPULIMIT stRec{pstLocal->stCpuLimit.uiEnabled, {}, pstLocal->stCpuLimit.stCfg};
    return PutRecord(stRec, pusLen, pvOut, pucIsEnd, "CpuLimit");
}

uint32_t CFG_Baktype_CpuLimitRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_CPULIMIT stRec;
    if (!GetRecord(stRec, uiLen, pvData))
        return Fail(CFG_ERR_PARA_NULLPTR, "CpuLimit");
    pstLocal->stCpuLimit.uiEnabled = stRec.uiEnabled; // its timer starts when this board takes over
    pstLocal->stCpuLimit.stCfg = stRec.stCfg;
    return CFG_OK;
}

// ---- Whether the standby's running database may be used for a buildrun

uint32_t CFG_Baktype_BakBldrStartExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd, CFG_LOCAL_DATA *)
{
    uint8_t ucReady = DEP_IsBakRdbReady();
    if (uint32_t uiRet = PutRecord(ucReady, pusLen, pvOut, pucIsEnd, "BakRdbReady"))
        return uiRet;
    // Lowered only after the record has been written. If PutRecord fails, the mark survives and a
    // later attempt sends 3 again; after a success this board holds 1.
    if (ucReady == RDB_READY_KEPT)
        DEP_SetBakRdbReady(RDB_READY_STARTED);
    return CFG_OK;
}

uint32_t CFG_Baktype_BakBldrStartRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    uint8_t ucReady = 0;
    if (!GetRecord(ucReady, uiLen, pvData))
        return Fail(CFG_ERR_PARA_NULLPTR, "BakRdbReady");
    uint32_t uiPolicy = 0;
    CFG_GetCfgPolicyByType(&uiPolicy, CFG_POLICY_BUILDRUN_ON_UPGRADE, pstLocal);
    // During an upgrade a policy other than 0 overrides the sender: even a received 3 is stored as
    // 0.
    if (IsUpgrading(pstLocal) && uiPolicy)
        ucReady = 0;
    // A kept value wins over the received one. If this board holds 3 and a 1 arrives, it still
    // holds 3 afterwards, and the edits are allowed all the same.
    if (DEP_IsBakRdbReady() != RDB_READY_KEPT)
        if (uint32_t uiRet = DEP_SetBakRdbReady(ucReady))
            return Fail(uiRet, "SetBakRdbReady");
    AllowEdits(pstLocal);
    return CFG_OK;
}

// ---- What the running database says about itself

uint32_t CFG_Baktype_RdbVerifyInfoExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                              CFG_LOCAL_DATA *pstLocal)
{
    uint32_t auiInfo[2] = {};
    if (uint32_t uiRet = CFG_GetDBPrivInfo(pstLocal->uiLrID, 0, &auiInfo[0], &auiInfo[1], pstLocal))
        return Fail(uiRet, "GetDBPrivInfo");
    // Both words travel as one block of 8 bytes. The restore hands them on by position, so their
    // order must be the same on both sides.
    return PutBlock(auiInfo, sizeof(auiInfo), pusLen, pvOut, pucIsEnd, "DBPrivInfo");
}

uint32_t CFG_Baktype_RdbVerifyInfoRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t auiInfo[2];
    if (!GetRecord(auiInfo, uiLen, pvData))
        return Fail(CFG_ERR_PARA_NULLPTR, "DBPrivInfo");
    CFG_SetDBPrivInfo(pstLocal->uiLrID, 0, auiInfo[0], auiInfo[1], pstLocal);
    return CFG_OK;
}

// ---- Alarms

uint32_t CFG_Baktype_ActiveAlarmExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                            CFG_LOCAL_DATA *)
{
    // The handle is the finished record, so it must point to a whole CFG_ACTIVE_ALARM_BAK.
    return PutBlock(pvData, sizeof(CFG_ACTIVE_ALARM_BAK), pusLen, pvOut, pucIsEnd, "ActiveAlarm");
}

uint32_t CFG_Baktype_ActiveAlarmRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ACTIVE_ALARM_BAK stRec{};
    // A record may end where the reserved tail begins. The bytes that are absent stay zero, and
    // those beyond the known size are cut off by the copy below.
    if (!pvData || uiLen < offsetof(CFG_ACTIVE_ALARM_BAK, aucReserved56))
        return Fail(CFG_ERR_PARA_INVALID, "ActiveAlarm");
    memcpy(&stRec, pvData, std::min<size_t>(uiLen, sizeof(stRec)));
    switch (stRec.uiDelete) {
    case 0:
        return AddAlarm(stRec, pstLocal);
    case 1:
        return DeleteAlarm(stRec, pstLocal);
    default:
        return Fail(CFG_ERR_PARA_INVALID, "ActiveAlarm");
    }
}

// ---- Boards whose configuration data were deleted

uint32_t CFG_Baktype_DbStateExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                        CFG_LOCAL_DATA *)
{
    return PutBlock(pvData, sizeof(CFG_DB_STATE_BAK), pusLen, pvOut, pucIsEnd, "CopyDbStateErr");
}

uint32_t CFG_Baktype_DbStateRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstLocal");
    // What usLen has to cover at least: the bytes from uiBoardId to the end of the record.
    constexpr uint32_t VALUE_LEN = sizeof(CFG_DB_STATE_BAK) - offsetof(CFG_DB_STATE_BAK, uiBoardId);
    CFG_DB_STATE_BAK stRec;
    if (!GetRecord(stRec, uiLen, pvData))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "DbState");
    // Handled before usLen is looked at, as forgetting a board needs nothing but its number.
    if (stRec.uiKind == CFG_DELDATA_FORGET) {
        CFG_DeleteDbStateByBoardId(stRec.uiBoardId, pstLocal);
        return CFG_OK;
    }
    if (stRec.usLen < VALUE_LEN)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "usLen");
    // In this kind of product a deletion is that of both boards.
    if (stRec.uiKind == CFG_DELDATA_DELETE && CFG_DefCfgFileIsDat(pstLocal))
        if (uint32_t uiRet = ReplaceStartupData("", pstLocal))
            return Fail(uiRet, "DeleteData");
    // Reached only when a replacement of the startup data, where one was due, has succeeded. A
    // failed one returns earlier and leaves no entry.
    return AddDbState(stRec, pstLocal);
}

// ---- A start with the configuration of the management network only

uint32_t CFG_Baktype_DcnProtectStateExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                                CFG_LOCAL_DATA *pstLocal)
{
    // Only the mode, the start and the parameters of both timers are taken from this board. The
    // protect byte and the reserved words go out as 0.
    const CFG_RESTORE_LOCAL &stRestore = pstLocal->stRestore;
    const CFG_BAK_DCN_PROTECT stRec{.ucMode = pstLocal->DcnStartupMode,
                                    .ucProtect = 0,
                                    .aucRes2 = {},
                                    .uiStart = stRestore.uiDcnProtectStart,
                                    .uiRes8 = 0,
                                    .stProtect = ParaOf(stRestore.stDcnProtectTimer),
                                    .uiRes28 = 0,
                                    .stEvent = ParaOf(stRestore.stDcnEventTimer)};
    return PutRecord(stRec, pusLen, pvOut, pucIsEnd, "DcnProtect");
}

uint32_t CFG_Baktype_DcnProtectStateRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_DCN_PROTECT stRec;
    // The length must match exactly: a longer payload is refused too. Nothing has been changed at
    // this point.
    if (uiLen != sizeof(stRec) || !GetRecord(stRec, uiLen, pvData))
        return Fail(CFG_ERR_PARA_NULLPTR, "DcnProtect");
    CFG_RESTORE_LOCAL &stRestore = pstLocal->stRestore;
    pstLocal->DcnStartupMode = stRec.ucMode;
    stRestore.uiDcnProtectStart = stRec.uiStart;
    // The timers get their parameters here but are not started.
    SetPara(stRestore.stDcnProtectTimer, stRec.stProtect);
    SetPara(stRestore.stDcnEventTimer, stRec.stEvent);
    return CFG_OK;
}

// ---- The list of user changes

uint32_t CFG_Baktype_ConfigFlowExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                           CFG_LOCAL_DATA *)
{
    // Always sends the full 800 bytes, whatever the length of the text, so the handle must point
    // to that much memory.
    return PutBlock(pvData, CFG_BAK_FLOW_SIZE, pusLen, pvOut, pucIsEnd, "ConfigFlow");
}

uint32_t CFG_Baktype_ConfigFlowRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal || !pstLocal->pszCfgFlow)
        return Fail(UINT32_MAX, "ConfigFlow");
    // A bad payload is passed to Fail, but the result is still success: the old list stays, and
    // the rest of the restore is not stopped by it.
    if (!pvData || uiLen > CFG_BAK_FLOW_SIZE) {
        Fail(CFG_ERR_PARA_INVALID, "ConfigFlow");
        return CFG_OK;
    }
    memcpy(pstLocal->pszCfgFlow, pvData, uiLen);
    // 100 bytes get their terminator at index 100. A full 800 bytes get it at index 799, over the
    // last byte received, so pszCfgFlow needs room for CFG_BAK_FLOW_SIZE bytes and no more.
    pstLocal->pszCfgFlow[std::min(uiLen, CFG_BAK_FLOW_SIZE - 1)] = '\0';
    return CFG_OK;
}

// ---- The upgrade

uint32_t CFG_Baktype_IssuStateExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                          CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BAK_ISSU_STATE stRec{pstLocal->uiIssuState, pstLocal->uiIssuSubState};
    return PutRecord(stRec, pusLen, pvOut, pucIsEnd, "IssuState");
}

uint32_t CFG_Baktype_IssuStateRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_ISSU_STATE stRec;
    if (!GetRecord(stRec, uiLen, pvData))
        return Fail(CFG_ERR_PARA_NULLPTR, "IssuState");
    // Both words are corrected one by one, as the sender may have the other byte order.
    pstLocal->uiIssuState = HostOrder(stRec.uiState);
    pstLocal->uiIssuSubState = HostOrder(stRec.uiSubState);
    CFG_DBG_DiagIssuTraceLog(pstLocal, "set State=%u, SubState=%u", pstLocal->uiIssuState, pstLocal->uiIssuSubState);
    // The platform is told the main state only. The sub-state stays in pstLocal.
    DEP_SetIssuState(pstLocal->uiIssuState);
    Note("ISSUStateRestore", pstLocal->uiIssuState);
    // Comes after the new state has been stored, because AllowEdits asks whether an upgrade is
    // running.
    AllowEdits(pstLocal);
    CFG_DBG_DiagIssuTraceLog(pstLocal, "CFG_Baktype_IssuStateRestore, <State, SubState>=<%d, %d>",
                             pstLocal->uiIssuState, pstLocal->uiIssuSubState);
    return CFG_OK;
}

// ---- How the system was started

uint32_t CFG_Baktype_DepStartInfoExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd, CFG_LOCAL_DATA *)
{
    uint8_t aucInfo[CFG_BAK_START_INFO_SIZE] = {};
    if (uint32_t uiRet = Dep_GetStartInfo(aucInfo))
        return Fail(uiRet, "GetStartInfo");
    return PutBlock(aucInfo, sizeof(aucInfo), pusLen, pvOut, pucIsEnd, "StartInfo");
}

uint32_t CFG_Baktype_DepStartInfoRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvData || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "StartInfo");
    // The length is handed on unchecked, together with the payload, and the platform's result
    // becomes that of the restore.
    return Dep_BakStartInfo(pvData, uiLen);
}

uint32_t CFG_Baktype_DepStartInfoBakReverse(uint32_t uiLen, void *pvData, uint32_t, CFG_LOCAL_DATA *)
{
    // Only the first word is turned, in place: 0x01000000 becomes 1, and the bytes behind it stay
    // as they came. A payload too short for a word is left alone and counts as success.
    uint32_t uiWord = 0;
    if (!GetRecord(uiWord, uiLen, pvData))
        return CFG_OK;
    uiWord = __builtin_bswap32(uiWord);
    memcpy(pvData, &uiWord, sizeof(uiWord));
    return CFG_OK;
}
