/*
 * Remembers which boards had their configuration data deleted and, when the time of such a state
 * runs out, starts a save. The states form one list in the local data, and each has a looping
 * timer that counts minutes. A successful deletion creates or renews a state, a repeated one
 * restarts its count, and a tick either counts on or ends it. When the standby's state is taken
 * over, the time already passed is subtracted first. States leave the list through Remove, which
 * stops the timer before the memory goes.
 */
#include "restore/board_state.h"

#include <utility>

#include "backup/backup_cb.h"
#include "backup/tell_standby.h"
#include "cfg.h"
#include "debug/alarm/active_alarm.h"
#include "file/inner_transaction.h"
#include "file/startup/choice.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/atom_record.h"
#include "frame/message/message.h"
#include "frame/queue/message_context.h"
#include "frame/queue/queue.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"
#include "session/lock/lock.h"
#include "session/lock/startup_lock.h"

namespace
{

// One hour in milliseconds, given to the queue along with a waiting request.
constexpr uint32_t QUEUE_MS = 3600000;

// The timer's owner is the board's identifier and not the address of the state. The tick looks the
// state up again, so one that comes after a removal finds no entry instead of freed memory.
uint32_t StartTicking(CFG_DB_STATE_REC *pstState, CFG_LOCAL_DATA *pstLocal)
{
    return Report(StartTimer(pstState->stTimer, CFG_TIMER_DELETE_CONFIG_CANCEL, pstState->uiBoardId,
                             CFG_DB_STATE_TICK_MS, CFG_TIMER_LOOP, pstLocal),
                  "RelTimerStart");
}

// Frees the state, so the caller must copy what it still needs beforehand. The block goes last
// because the timer and the identifier in it are used until then.
void Remove(CFG_DB_STATE_REC *pstState, const char *szWho, CFG_LOCAL_DATA *pstLocal)
{
    PLT_ListRemove(&pstLocal->stDbStateList, &pstState->stNode);
    CFG_DEBUG("%s will stop a timer", szWho);
    StopTimer(pstState->stTimer, pstLocal);
    Note("CancelDelSta", pstState->uiBoardId);
    FreeBlock(pstState);
}

void RemoveAll(const char *szWho, CFG_LOCAL_DATA *pstLocal)
{
    // Takes the head again each time, because Remove frees the node that an ordinary walk would
    // continue from.
    while (auto *pstState = ListHead<CFG_DB_STATE_REC>(pstLocal->stDbStateList))
        Remove(pstState, szWho, pstLocal);
}

uint32_t MsSince(const QEB_SYSTIME &stStart)
{
    uint32_t uiSeconds = 0;
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    // A start without a year was never set and counts as no time passed.
    if (stStart.usYear)
        CFG_SysTimeCalSec(&stStart, &stNow, &uiSeconds);
    // Stops at the maximum instead of wrapping. With 1000 ms to a second, 4294967 seconds are
    // still converted, while 4294968 give UINT32_MAX.
    return uiSeconds > UINT32_MAX / CFG_SECOND_MS ? UINT32_MAX : uiSeconds * CFG_SECOND_MS;
}

// Sets only the board's identifier and leaves the other values to the caller. It does not look for
// an existing state, so the caller must do that first to keep one for each board.
CFG_DB_STATE_REC *AddState(uint32_t uiBoardId, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstState = NewBlock<CFG_DB_STATE_REC>(pstLocal);
    if (!pstState)
        return nullptr;
    pstState->uiBoardId = uiBoardId;
    PLT_ListAddHead(&pstLocal->stDbStateList, &pstState->stNode);
    Note("AddDelSta", uiBoardId);
    return pstState;
}

// Tells the standby once more, and answers the action when it knows. The request waits in the queue.
uint32_t TellStandbyAgain(const CFG_DB_STATE_REC &stState, uint32_t uiFlags, DMS_MSG *pstReq, uint32_t uiLrID,
                          uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetAppQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueue");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    // From here on the request sits in the queue, so the failures below have to take it out again,
    // or it would go on waiting although nobody was asked.
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueId, QUEUE_MS, 0, &pstContext))
        return Fail(uiRet, "InsertAppMsg");
    CFG_AllocMsgTransID(pstLocal, &pstContext->uiTransNo);
    auto *pstRec = NewBlock<CFG_DELETE_CFG_DATA_REC>(pstLocal);
    if (!pstRec) {
        CFG_DeleteMsgFromAppQueue(uiLrID, uiVrID, pstLocal, pstContext);
        return Fail(CFG_ERR_MALLOC_FAILED, "DelTransBackup");
    }
    pstRec->uiBoardId = stState.uiBoardId;
    pstRec->uiKind = stState.uiKind;
    pstRec->uiBoardTag = stState.uiBoardTag;
    pstRec->uiFlags = uiFlags;
    // The record carries the context's transaction number and the request's key, which tie it to
    // the waiting request.
    pstRec->uiTransNo = pstContext->uiTransNo;
    pstRec->stRequest = RequestKey(*pstContext);
    // The Block takes over pstRec, so it must not be freed here, not even when the call fails.
    const uint32_t uiRet = AskStandby(CFG_BAKEVT_DELETE_DATA, Block<void>(pstRec), *pstContext, pstLocal);
    if (uiRet)
        CFG_DeleteMsgFromAppQueue(uiLrID, uiVrID, pstLocal, pstContext);
    return uiRet;
}

constexpr uint8_t TERMINAL_RESPONSE = 3;
// One record of the answer: 4 + 36 + 4 = 44 bytes. It is copied into the message by its size, so
// the assertion guards the layout.
struct DbmsStateRec {
    uint32_t uiBoardId;
    uint32_t auiSpare[9];
    uint32_t uiState;
};
static_assert(sizeof(DbmsStateRec) == 44);

// The query record goes in before the states, so an empty list still gives an answer, with that
// record alone.
uint32_t AddDbmsStates(DMS_MSG *pstRsp, const CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CMF_AddQueryRec(pstRsp, PLT_QUERY_COMPLETE))
        return Fail(uiRet, "AddQueryRec");
    for (const CFG_DB_STATE_REC &stState : ListOf<CFG_DB_STATE_REC>(pstLocal->stDbStateList)) {
        const DbmsStateRec stRec = {stState.uiBoardId, {}, stState.uiKind};
        uint32_t uiRet = CMF_AddRec(pstRsp, &stRec, sizeof(stRec), CFG_CLASS_DBMS_STATE);
        if (uiRet > 1) // 1: the last one that fits
            return Fail(uiRet, "AddRec");
    }
    return CFG_OK;
}

} // namespace

bool CFG_IsDeleteConfigDataState(CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stDbStateList.uiCount != 0;
}

// Finds the first state with this tag, or null when no board has it.
CFG_DB_STATE_REC *CFG_GetDbStateByBoardHa(uint32_t uiBoardTag, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_DB_STATE_REC &stState : ListOf<CFG_DB_STATE_REC>(pstLocal->stDbStateList))
        if (stState.uiBoardTag == uiBoardTag)
            return &stState;
    return nullptr;
}

uint32_t CFG_QueryDbmsState(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryDbmsState");
    CMF_ATOM *pstAtom = nullptr;
    // A request from which no atom can be read is refused before a response is created.
    if (uint32_t uiRet = CMF_GetNextAtom(pstReq, &pstAtom))
        return Fail(uiRet, "GetNextAtom");
    DMS_MSG *pstNew = nullptr;
    if (uint32_t uiRet = CMF_CreateOneMsgEx(pstReq, DMS_MsgRecvCidGet(pstReq), TERMINAL_RESPONSE, &pstNew))
        return Fail(uiRet, "CreateOneMsg");
    // Owns the response until it is released to the caller, so a failure while adding records
    // frees it and leaves *ppstRsp as it was.
    Msg pstRsp(pstNew);
    if (uint32_t uiRet = AddDbmsStates(pstRsp.get(), pstLocal))
        return uiRet;
    *ppstRsp = pstRsp.release();
    return CFG_OK;
}

CFG_DB_STATE_REC *CFG_GetDbStateByBoardId(uint32_t uiBoardId, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_DB_STATE_REC &stState : ListOf<CFG_DB_STATE_REC>(pstLocal->stDbStateList))
        if (stState.uiBoardId == uiBoardId)
            return &stState;
    return nullptr;
}

uint32_t CFG_DeleteConfigDataSuccessProc(CFG_DELETE_CFG_DATA_REC *pstRec, CFG_WAIT_MSG_BUF *, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DelDataSuccess");
    CFG_DB_STATE_REC *pstState = CFG_GetDbStateByBoardId(pstRec->uiBoardId, pstLocal);
    // An existing state is used again, so deleting a board's data twice does not give it two
    // entries.
    if (!pstState && !(pstState = AddState(pstRec->uiBoardId, pstLocal)))
        return Fail(CFG_ERR_MALLOC_FAILED, "DelDataSuccess");
    if (uint32_t uiRet = StartTicking(pstState, pstLocal))
        return uiRet;
    // Begins the full time: 172800000 ms at 60000 ms a tick are 2880 ticks.
    pstState->usMinutes = 0;
    pstState->uiLeftMs = CFG_DB_STATE_LEFT_MS;
    pstState->uiKind = pstRec->uiKind;
    pstState->uiBoardTag = pstRec->uiBoardTag;
    return CFG_OK;
}

uint32_t CFG_TriggerSaveAfterDelDataFailed(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const Choice enChoice = ChoiceOf(uiVrID, pstLocal);
    if (enChoice == Choice::CHOSEN || enChoice == Choice::COMMITTED) // another startup file, which is as it was
        return CFG_OK;
    char szNext[CFG_PATH_LEN] = "";
    CFG_GetNextStartupFile(uiLrID, uiVrID, szNext, pstLocal);
    CFG_SAVE_REC stSave{};
    // An empty name means that no next startup file is set, and the default name takes its place.
    // A name that cannot be copied ends the attempt before a save begins.
    if (uint32_t uiRet = CopyText(stSave.szFileName, szNext[0] ? szNext : CFG_DefStartupNameGet(uiVrID, pstLocal)))
        return Fail(uiRet, "DefStartupName");
    stSave.ucSaveType = CFG_SAVE_DEFAULT_FILE;
    stSave.ucWholeConfig = 1;
    stSave.ucIsSaveRelDb = stSave.ucSaveStartup = 1; // later commits need a database to build on
    return Report(CFG_StartSaveMtnTrans(&stSave, pstLocal), "StartSaveMtn");
}

uint32_t CFG_DeleteConfigDataFailedProc(CFG_DELETE_CFG_DATA_REC *pstRec, uint32_t, uint32_t uiVrID,
                                        CFG_LOCAL_DATA *pstLocal)
{
    // The state goes first, and its timer with it, so that no later tick starts another save for
    // the same deletion.
    CFG_DeleteDbStateByBoardId(pstRec->uiBoardId, pstLocal);
    return CFG_TriggerSaveAfterDelDataFailed(pstLocal->uiLrID, uiVrID, pstLocal);
}

// Expects *ppstRsp to hold a prepared answer. It stays there when the work ends here, and is
// dropped when the standby has to be asked and the request waits.
uint32_t CFG_ReDeleteConfigData(CFG_DB_STATE_REC *pstState, DMS_MSG *pstReq, CMF_ATOM *pstAtom,
                                CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    uint32_t uiLrID = 0, uiVrID = 0, uiBusyEvt = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    // A refusal ends the request before the timer and the count are touched, so the earlier
    // deletion keeps its time.
    if (uint32_t uiRet =
            CFG_MutexForSave(uiLrID, uiVrID, usSessionId, &uiBusyEvt, CFG_LOCKEVT_DEL_CONFIG_DATA, pstLocal))
        return Fail(uiRet, "MutexForSave");
    if (uint32_t uiRet = StartTicking(pstState, pstLocal))
        return uiRet;
    pstState->usMinutes = 0;
    Note("ReDelSta", pstState->uiBoardId);
    // The master's own startup file is not a database here, so the standby is not asked.
    if (pstState->uiBoardTag == CFG_BOARD_MASTER && !CFG_DefCfgFileIsDat(pstLocal))
        return CFG_OK; // *ppstRsp is its answer already
    CFG_DELETE_DATA_REQ stData;
    if (uint32_t uiRet = ReadRecord(pstAtom, stData))
        return uiRet;
    if (uint32_t uiRet = TellStandbyAgain(*pstState, stData.uiFlags, pstReq, uiLrID, uiVrID, pstLocal))
        return uiRet;
    // The caller's pointer is cleared as the message is freed, so the caller cannot use it again.
    CMF_FreeMsg(std::exchange(*ppstRsp, nullptr)); // the answer comes later
    return CFG_OK;
}

uint32_t CFG_ActionDeleteConfigDataCancelTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    const auto uiBoardId = static_cast<uint32_t>(pstPara->ullOwner);
    if (uiBoardId == 0)
        return Fail(CFG_ERR_PARA_INVALID, "BoardId");
    CFG_DB_STATE_REC *pstState = CFG_GetDbStateByBoardId(uiBoardId, pstLocal);
    if (!pstState)
        return Fail(CFG_ERR_PARA_NULLPTR, "DbState");
    ++pstState->usMinutes;
    // Tick 2879 gives 172740000 ms, less than 172800000, and waiting goes on; tick 2880 reaches
    // the limit. A remainder that is no multiple is rounded up: 90000 ms end at the second tick.
    if (uint64_t(pstState->usMinutes) * CFG_DB_STATE_TICK_MS < pstState->uiLeftMs)
        return CFG_OK;
    CFG_DeleteDbStateByBoardId(uiBoardId, pstLocal);
    return CFG_TriggerSaveAfterDelDataFailed(pstLocal->uiLrID, EnvValue(PLT_ENV_VIRTUAL_SYSTEM), pstLocal);
}

// Takes over a state on the board that is now the primary. It looks for the master's tag where the
// startup file is a database, since the state is shared then, and for the slave's tag otherwise;
// finding none is no error.
uint32_t CFG_DbStateProcAfterPromptPrimary(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiTag = CFG_DefCfgFileIsDat(pstLocal) ? CFG_BOARD_MASTER : CFG_BOARD_SLAVE;
    CFG_DB_STATE_REC *pstState = CFG_GetDbStateByBoardHa(uiTag, pstLocal);
    if (!pstState) {
        CFG_DEBUG("file=[%s] line=[%d]  \r\n", __FILE__, __LINE__);
        return CFG_OK;
    }
    pstState->uiBoardTag = CFG_BOARD_MASTER;
    const uint32_t uiElapsedMs = MsSince(pstState->stStart);
    // Comparing first keeps the subtraction below from wrapping under zero. An elapsed time capped
    // at UINT32_MAX ends the state whatever was left.
    if (pstState->uiLeftMs <= uiElapsedMs) {
        CFG_DeleteDbStateByBoardId(pstState->uiBoardId, pstLocal);
        return CFG_TriggerSaveAfterDelDataFailed(pstLocal->uiLrID, EnvValue(PLT_ENV_VIRTUAL_SYSTEM), pstLocal);
    }
    // With 172800000 ms left and 129600000 ms (36 hours) passed, 43200000 ms remain, which are 720
    // ticks.
    pstState->uiLeftMs -= uiElapsedMs;
    return StartTicking(pstState, pstLocal);
}

// With a shared state uiBoardId is not looked at, and the head of the list is removed whatever its
// board. Having no state counts as success, so a second call does no harm.
uint32_t CFG_DeleteDbStateByBoardId(uint32_t uiBoardId, CFG_LOCAL_DATA *pstLocal)
{
    // Where the startup file is a database, all boards share one state.
    const bool bShared = CFG_DefCfgFileIsDat(pstLocal);
    CFG_DB_STATE_REC *pstState =
        bShared ? ListHead<CFG_DB_STATE_REC>(pstLocal->stDbStateList) : CFG_GetDbStateByBoardId(uiBoardId, pstLocal);
    if (!pstState)
        return CFG_OK;
    // Copied now because Remove frees the state, while the standby still needs the identifier.
    const uint32_t uiFoundId = pstState->uiBoardId;
    Remove(pstState, "CFG_DeleteDbStateByBoardId", pstLocal);
    // Only the master passes the removal on, so a standby that removes its state does not send one
    // back.
    if (bShared && pstLocal->stBackupCb.HaRole == CFG_HA_ROLE_MASTER)
        CFG_BakDeleteDbStateInfos(uiFoundId, pstLocal);
    return CFG_OK;
}

// Uses the same event as a deletion, so uiKind alone marks it as a state to forget. No request
// waits for the outcome.
uint32_t CFG_BakDeleteDbStateInfos(uint32_t uiBoardId, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstRec = NewBlock<CFG_DELETE_CFG_DATA_REC>(pstLocal);
    if (!pstRec)
        return Fail(CFG_ERR_MALLOC_FAILED, "DelTransBackup");
    pstRec->uiBoardId = uiBoardId;
    pstRec->uiKind = CFG_DELDATA_FORGET;
    return HandToStandby(CFG_BAKEVT_DELETE_DATA, Block<void>(pstRec), pstLocal);
}

// Drops the states without starting a save or telling the standby, then clears the alarm that goes
// with them.
void CFG_DeleteDbStateInfos(CFG_LOCAL_DATA *pstLocal)
{
    RemoveAll("CFG_DeleteDbStateInfos", pstLocal);
    CFG_ActiveAlarmDelete(EnvValue(PLT_ENV_VIRTUAL_SYSTEM), CFG_ALARM_DBMS_DELETE_BOARD, 0, pstLocal);
}

void CFG_DeleteDbStateAllBoard(CFG_LOCAL_DATA *pstLocal)
{
    RemoveAll("CFG_DeleteDbStateAllBoard", pstLocal);
}
