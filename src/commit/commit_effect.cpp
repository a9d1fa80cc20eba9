/*
 * Takes a commit from the ADM's answer, through storage by the DBMS, to the last backup event.
 * Between the steps the commit waits in its queue, and WokenCommit finds it again for each answer
 * that arrives. The ADM's result decides whether the commit goes on to the DBMS, has already been
 * ended, or is dropped. Once the DBMS has answered without error, uiStored is set and later
 * failures end a commit that is in force. Configuration numbers and sessions are then brought up
 * to date, the ECM may run its work after the commit, and a CFG_COMMIT_CDB_BAK_CB goes to the
 * standby. That block has one owner at a time: the commit context while the ECM works, the backup
 * event afterwards.
 */
#include "commit/commit_effect.h"

#include <cstdio>
#include <utility>

#include "backup/event/commit_event.h"
#include "backup/tell_standby.h"
#include "checkpoint/commit_checkpoint.h"
#include "checkpoint/configuration_point.h"
#include "checkpoint/control_block.h"
#include "checkpoint/file_name.h"
#include "commit/commit_end.h"
#include "commit/commit_response.h"
#include "commit/commit_time.h"
#include "commit/trial/testrun.h"
#include "file/extra_info.h"
#include "file/save/commit_save.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/message/own_request.h"
#include "frame/state/configuration_id.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "ha/partner.h"
#include "platform/model/point.h"
#include "platform/model/result_table.h"
#include "restore/dcn.h"
#include "session/candidate.h"
#include "session/lock/startup_lock.h"
#include "session/session.h"
#include "vs/held_file.h"
#include "vs/reset.h"

namespace
{

// Two reserved sessions that can work side by side; CFG_CheckParallelSession looks at one when the
// other commits.
constexpr uint16_t PARALLEL_SESSIONS[] = {2, 3};
// Session states from this value upwards count as busy.
constexpr uint16_t BUSY_STATE = 4;

// Starts the last backup event; its notify answers the agent. When it cannot start, the commit
// ends here, in force all the same.
uint32_t FinishWithBackup(const WokenCommit &stWoken, CFG_COMMIT_CDB_BAK_CB *pstHandle)
{
    CFG_InitBeginDeleteDepositoryTime(stWoken.Commit(), stWoken.pstLocal);
    // Block takes over pstHandle, so callers must neither use nor free it after this call.
    uint32_t uiRet = AskStandby(CFG_BAKEVT_COMMIT_CDB, Block<void>(pstHandle), *stWoken.pstContext, stWoken.pstLocal);
    if (!uiRet)
        return CFG_OK;
    uiRet = AnswerWithStandby(*stWoken.pstContext, uiRet, stWoken.pstLocal);
    // The same end that follows the backup event, run directly; it fills the caller's *ppstRsp
    // instead of sending the answer itself.
    return CFG_ContinueCommitCDB(stWoken.pstContext, uiRet, stWoken.pstLocal, stWoken.ppstRsp);
}

} // namespace

// ---- The ADM's answer

uint32_t CFG_CommitTerRspOnEffect(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    WokenCommit stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    CFG_COMMIT_CONTEXT *pstCommit = stWoken.Commit();
    CFG_GetAdmEffectTime(pstCommit, pstLocal);
    PerfEnd(pstLocal, CFG_PERF_COMMIT_EFFECT);
    PerfBegin(pstLocal, CFG_PERF_COMMIT_STORE);
    DEP_ExactDelDepDelete(stWoken.usSessionId);

    // Three outcomes: an error drops the commit, 0 means that parsing has already ended it, 1 lets
    // it go on. The return value is looked at before uiGoOn.
    uint32_t uiGoOn = 0;
    if (uint32_t uiRet = CFG_ParseEffectResult(pstMsg, stWoken.pstContext, &uiGoOn, pstLocal))
        return stWoken.Drop(Fail(uiRet, "ParseEffect"));
    if (!uiGoOn)
        return CFG_OK; // it has been ended
    // Tested only behind the uiGoOn check: a commit that has been ended may have taken its context
    // with it, and pstCommit would then point to freed memory.
    if (!pstCommit->pstInfo)
        return stWoken.Drop(Fail(CFG_ERR_PARA_NULLPTR, "pstCommitInfo"));

    // Reported only; a missing configuration point does not stop the commit.
    Report(CFG_CreateConfigPoint(stWoken.usSessionId, stWoken.uiLrID, stWoken.uiVrID, pstCommit->pstInfo->ucChangeLog,
                                 pstLocal),
           "CreateConfigPoint");
    // Notes which change log records belong to this commit. While bit 0 of the restore flags is
    // set, uiFlowId keeps its value.
    if (!(pstLocal->ucRestoreFlags & 1))
        pstCommit->uiFlowId = pstLocal->uiSyncDiffConfigID;
    // Only kinds that bring a change may reach the DBMS. 0x31 & 0xF0 gives 0x10 and passes, while
    // CFG_COMMIT_CANCEL (0x20) and CFG_COMMIT_REFUSED (0x40) are dropped.
    uint8_t ucKind = pstCommit->pstInfo->ucKindMode & CFG_COMMIT_KIND_MASK;
    if (ucKind != CFG_COMMIT_PLAIN && ucKind != CFG_COMMIT_TRIAL && ucKind != CFG_COMMIT_NO_PROMPT)
        return stWoken.Drop(Fail(CFG_ERR_PARA_INVALID, "GetCommitTime"));
    if (uint32_t uiRet = CFG_StartCommitImmediate(stWoken.usSessionId, stWoken.pstContext, pstLocal))
        return stWoken.Drop(Fail(uiRet, "StartCommit"));
    return CFG_OK;
}

uint32_t CFG_CommitMidRspOnEffect(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    WokenCommit stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    CFG_DEBUG("CFG_CommitMidRspOnEffect will restart a timer\r\n");
    // An interim answer decides nothing. It gives the commit another 1800000 ms, which is 30
    // minutes, to wait for the final one; if the timer cannot be set, the commit is dropped.
    uint32_t uiRet = CFG_AdjustMsgTimeout(stWoken.pstContext, CFG_COMMIT_WAIT_MS, pstLocal);
    return uiRet ? stWoken.Drop(Fail(uiRet, "AdjustTmr4Commit")) : CFG_OK;
}

// Returns CFG_OK with *puiGoOn 0 when the commit has been ended in here. The caller must not touch
// the commit context after that. *puiGoOn is cleared first, so that an early error cannot look
// like permission to go on.
uint32_t CFG_ParseEffectResult(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiGoOn,
                               CFG_LOCAL_DATA *pstLocal)
{
    *puiGoOn = 0;
    CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    if (!pstCommit)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCommitContext");
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = GetSessionDomain(pstContext->usSessionId, uiLrID, uiVrID, pstLocal))
        return uiRet;

    uint32_t uiResult = CFG_GetMessageResult(pstMsg);
    if (uiResult)
        Fail(uiResult, "SessionID");
    switch (uiResult) {
    case CFG_OK:
    // Treated like success: the commit goes on to the DBMS.
    case CFG_ERR_COMMIT_END:
        *puiGoOn = 1;
        Report(CFG_StoreEffectInfoCode(pstMsg, pstContext, pstLocal), "StoreEffect"); // words, no reason to fail
        return CFG_OK;
    // Both codes end the commit as CFG_ERR_COMMIT_FAILED. The ADM's information blocks are kept
    // first, while the commit context surely still exists.
    case CFG_ERR_COMMIT_FAILED:
    case CFG_INFO_COMMIT_NOT_DONE:
        Report(CFG_StoreEffectInfoCode(pstMsg, pstContext, pstLocal), "StoreEffect");
        Report(CFG_EndCommitWithOutCDB(pstMsg, pstContext, CFG_ERR_COMMIT_FAILED, pstLocal), "WithOutCDB");
        return CFG_OK;
    // The change has been taken back, or the attempt failed; either way nothing goes to the DBMS,
    // and *puiGoOn stays 0.
    case CFG_ERR_ROLLBACK_SUCCESS:
    case CFG_ERR_ROLLBACK_FAILED:
        Report(CFG_DealWithRollbcak(pstMsg, pstContext, uiResult, pstLocal), "WithRollbcak");
        return CFG_OK;
    case CFG_ERR_COMMIT_APP_FAILED:
        return CFG_CommitRetAppErrorProc(pstMsg, pstContext, pstCommit, puiGoOn, pstLocal);
    // The error returned here decides: the caller drops the commit without looking at *puiGoOn.
    default:
        *puiGoOn = 1;
        Report(CFG_StoreEffectInfoCode(pstMsg, pstContext, pstLocal), "StoreEffect");
        return Fail(uiResult, "EffectResult");
    }
}

uint32_t CFG_StoreEffectInfoCode(const DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    // Blocks that the commit check left in the context are replaced by those of this answer.
    return pstCommit ? CFG_KeepInfoBlocks(pstCommit, nullptr, pstMsg, pstLocal)
                     : CFG_InitCommitContext(pstContext, pstLocal);
}

// A failed application does not stop the commit. The failure is noted in uiAppResult, which later
// becomes the commit's result, and the change is stored all the same. pstCommit must not be null;
// CFG_ParseEffectResult has tested it.
uint32_t CFG_CommitRetAppErrorProc(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, CFG_COMMIT_CONTEXT *pstCommit,
                                   uint32_t *puiGoOn, CFG_LOCAL_DATA *pstLocal)
{
    *puiGoOn = 1;
    pstCommit->uiAppResult = CFG_ERR_COMMIT_APP_FAILED;
    Report(CFG_StoreEffectInfoCode(pstMsg, pstContext, pstLocal), "EffectInfo");
    return CFG_OK;
}

uint32_t CFG_IsNeedDropCDB(const DMS_MSG *, uint16_t, uint32_t *puiDrop, CFG_LOCAL_DATA *)
{
    // An application that failed never takes the others' configuration with it.
    *puiDrop = 0;
    return CFG_OK;
}

uint32_t CFG_StartCommitImmediate(uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // Set before the request goes out, because IsStoredWithoutAnswer recognises a commit waiting
    // for the DBMS by this state.
    if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_COMMIT_PERSISTENT, pstLocal))
        return Fail(uiRet, "UpdateSession");
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    // The mark is cleared as it is used, so it influences a single commit. That commit's session
    // is told to save a checkpoint unless the system runs protected.
    if (pstLocal->stCheckpoint.uiSwitchMark == 1) {
        pstLocal->stCheckpoint.uiSwitchMark = 0;
        pstSession->uiSaveCkp = !RunsProtected(pstLocal);
    }
    uint32_t uiSaveCkp = 0;
    if (uint32_t uiRet = CFG_IsSaveCheckPoint(usSessionId, &uiSaveCkp, pstLocal))
        return Fail(uiRet, "IsSaveCheckPoint");

    // Commits in one stage that no checkpoint covers yet are saved first, under a number of their own.
    const CFG_ONE_PHASE_INFO *pstOnePhase = CFG_GetOnePhaseConfigInfo(pstSession->uiLrId, pstSession->uiVrId, pstLocal);
    // An index, not a count: 1 stands for two names, 0 for one.
    uint32_t uiLastName = pstOnePhase && pstOnePhase->uiOnePhase ? 1 : 0;
    // The two rows lie one behind the other in memory, which is the layout CFG_SendCommitReq
    // expects of its names. Row 0 is for the earlier one-stage commits if there are any, and the
    // last row used is for this commit.
    char aszName[2][CFG_CKP_FILE_NAME_LEN] = {};
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(pstSession->uiVrId, pstLocal);
    if (!pstCkpCb)
        uiSaveCkp = 0; // nowhere to record it
    if (uiSaveCkp) {
        uint32_t uiCommitId = 0;
        if (uint32_t uiRet = CFG_AllocNewCommitId(pstSession->uiVrId, &uiCommitId, pstLocal))
            return Fail(uiRet, "AllocNewCommitId");
        // With uiLastName 1 the first pass names the new commit number and the second the number
        // behind it; with 0 there is one pass. CommitIdBehind gets a valid pstCkpCb, since
        // uiSaveCkp was set to 0 if there was none.
        for (uint32_t uiName = 0; uiName <= uiLastName; ++uiName, uiCommitId = CommitIdBehind(pstCkpCb, uiCommitId))
            CFG_GetCkpFileName(uiCommitId, aszName[uiName], CFG_CKP_FILE_NAME_LEN);
    }
    // Done before the request is sent, so a failure here returns while nothing has been stored.
    if (uint32_t uiRet = TellPointsOfTrial(pstSession->uiVrId, IsTrial(CommitContext(pstContext)), pstLocal))
        return uiRet;
    CFG_InitBeginDbmsEffectTime(CommitContext(pstContext), pstLocal);
    // A name length of 0 tells the receiver that there are no checkpoint names; the zeroed rows
    // then mean nothing.
    uint32_t uiRet =
        CFG_SendCommitReq(pstContext, uiLastName, aszName[0],
                          static_cast<uint16_t>(uiSaveCkp ? CFG_CKP_FILE_NAME_LEN : 0), pstLocal->uiDbmsCid, pstLocal);
    return uiRet ? Fail(uiRet, "SendCommitReq") : CFG_OK;
}

// ---- Persistence

uint32_t CFG_CommitTerRspEntryOnPersistent(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    WokenCommit stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    // Preset to the DBMS, so that an answer from the known DBMS needs no lookup.
    uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg), uiCompType = PLT_TYPE_DBMS;
    if (uiSender != pstLocal->uiDbmsCid) {
        // The highest bit tells the two kinds of sender number apart: 0x80070001 is looked up as a
        // CID, 0x00070001 as a PID.
        bool bIsCid = uiSender & 0x80000000;
        auto *pfnGetType = bIsCid ? CFG_GetCompTypeByCid : CFG_GetCompTypeByPid;
        if (uint32_t uiRet = pfnGetType(stWoken.uiLrID, stWoken.uiVrID, uiSender, pstLocal, &uiCompType))
            return stWoken.Drop(Fail(uiRet, "GetCompType"));
    }
    CFG_ResetStartupLockStatus(stWoken.uiLrID, stWoken.uiVrID, stWoken.usSessionId, pstLocal);
    // The DBMS reports that the change is stored, the ECM that its work after the commit is done.
    // Both handlers look the commit up again from the same message.
    if (uiCompType == PLT_TYPE_DBMS)
        return CFG_CommitTerRspOnPersistent(pstMsg, pstLocal, ppstRsp);
    if (uiCompType == PLT_TYPE_ECM)
        return CFG_CommitTerRspFromECMOnPersistent(pstMsg, pstLocal, ppstRsp);
    return Fail(1, "CompType");
}

uint32_t CFG_CommitTerRspOnPersistent(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    WokenCommit stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    CFG_COMMIT_CONTEXT *pstCommit = stWoken.Commit();
    CFG_GetDbmsEffectTime(pstCommit, pstLocal);
    PerfEnd(pstLocal, CFG_PERF_COMMIT_STORE);
    PerfBegin(pstLocal, CFG_PERF_COMMIT_FINISH);
    // Tested before uiStored is set: a change that the DBMS refused is dropped as one that never
    // came into force.
    if (uint32_t uiRet = CFG_GetMessageResult(pstMsg))
        return stWoken.Drop(Fail(uiRet, "GetMsgResult"));
    // Must come before the steps that can fail below, because CFG_ContinueCommitCDB learns from
    // this mark whether the change is in force.
    if (pstCommit)
        pstCommit->uiStored = 1;

    // From here on the standby must commit its copy, too, whatever fails.
    auto End = [&](uint32_t uiRet, const char *szItem) {
        return CFG_ClearCommitResAll(0, 0, 0, Fail(uiRet, szItem), pstLocal, stWoken.pstContext, 1, ppstRsp);
    };
    CFG_COMMIT_VS_LIST stVsList{};
    // Also fills stVsList with the virtual systems whose configuration number changed, which the
    // next step needs.
    if (uint32_t uiRet = CFG_CommitFinishProc(pstMsg, pstLocal, stWoken.usSessionId, &stVsList))
        return End(uiRet, "IsNeedCommitCdb");
    CFG_TimeProcCommitAfter(&stVsList, pstLocal);
    CFG_COMMIT_CDB_BAK_CB *pstHandle = nullptr;
    if (uint32_t uiRet = CFG_CommitCDBBakCB_Construct(&pstHandle, pstMsg, pstLocal))
        return End(uiRet, "CommitCDBBakCB");
    CFG_ClearBuildrunBySessionId(pstLocal, stWoken.usSessionId);

    // The commit waits for the ECM only if the session has a callback for after the commit and the
    // request was sent, which CFG_NotifyECMRunCommitAfter reports with 0. If sending fails, the
    // backup follows at once without that work.
    if (pstCommit &&
        DEP_SessionCBIsHaveCallback(stWoken.usSessionId, DEP_CALLBACKS_OF_COMMIT, DEP_CALLBACK_AFTER_COMMIT) &&
        !CFG_NotifyECMRunCommitAfter(stWoken.pstContext, pstLocal)) {
        CFG_InitBeginCommitAfterTime(pstCommit, pstLocal);
        // The context owns the block from here on, until the ECM's answer fetches it in
        // CFG_CommitTerRspFromECMOnPersistent or EndWithoutCommitAfter does so in its place.
        pstCommit->pstCommitAfter = pstHandle;
        return CFG_OK;
    }
    return FinishWithBackup(stWoken, pstHandle);
}

uint32_t CFG_CommitTerRspFromECMOnPersistent(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    WokenCommit stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    CFG_COMMIT_CONTEXT *pstCommit = stWoken.Commit();
    // No block means that this commit is not waiting for the ECM. A second answer also ends here,
    // because the first one has emptied the pointer.
    if (!pstCommit || !pstCommit->pstCommitAfter)
        return CFG_ERR_COMPMSG_UNKNOWN;
    CFG_GetCommitAfterTime(pstCommit, pstLocal);
    // The pointer is emptied as the block is handed over; otherwise the context and the backup
    // event would both own it.
    return FinishWithBackup(stWoken, std::exchange(pstCommit->pstCommitAfter, nullptr));
}

bool IsStoredWithoutAnswer(const CFG_WAIT_MSG_BUF &stContext)
{
    // Preset to the value that is looked for below, so the return code of DEP_SessionGetDBID must
    // be tested as well: a failed lookup would otherwise pass for a stored change.
    uint32_t uiCdbId = CFG_DB_NONE, uiRdbId = CFG_DB_NONE;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(stContext.usSessionId);
    // The commit still waits for the DBMS, yet its session has no candidate database any more;
    // from that the change is judged to be stored.
    return CommitContext(&stContext) && pstSession && pstSession->usState == CFG_SESSION_STATE_COMMIT_PERSISTENT &&
           !DEP_SessionGetDBID(stContext.usSessionId, &uiCdbId, &uiRdbId) && uiCdbId == CFG_DB_NONE;
}

uint32_t GoOnWithoutAnswer(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // Builds the answer that the DBMS has not given and sends the commit down the usual path. The
    // transaction number is that of the queued commit, because the handlers find it by that.
    Msg answer(CFG_MsgAlloc(&pstLocal->uiDbmsCid, pstContext->uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, 0));
    if (!answer)
        return Fail(CFG_ERR_MALLOC_FAILED, "MsgAlloc");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(answer.get());
    stHead.ucMsgType = CFG_CFGI_COMMIT;
    stHead.usSessionId = pstContext->usSessionId;
    // With the DBMS as sender, CFG_CommitTerRspEntryOnPersistent picks the DBMS branch without
    // looking up a type.
    stHead.uiSenderId = pstLocal->uiDbmsCid;
    stHead.usTransType = CFG_MSGTRANS_TYPE_TER_RSP;
    // The ECM and the standby may still have to answer, so the waiting time starts afresh.
    Report(CFG_AdjustMsgTimeout(pstContext, CFG_COMMIT_WAIT_MS, pstLocal), "AdjustTmr4Commit");
    // Read now, since the commit may end in the next call and take its request with it.
    const uint32_t uiAgent = CFG_CommMsgSendIdGet(pstContext->pMsg);
    DMS_MSG *pstRsp = nullptr;
    const uint32_t uiRet = CFG_CommitTerRspEntryOnPersistent(answer.get(), pstLocal, &pstRsp);
    return pstRsp ? SendCommitRsp(uiAgent, pstLocal->ThisCid, pstRsp, pstLocal) : uiRet;
}

uint32_t EndWithoutCommitAfter(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiAgent = CFG_CommMsgSendIdGet(pstContext->pMsg);
    DMS_MSG *pstRsp = nullptr;
    // Filled in by hand, as there is no peer's answer to search with; the commit request itself
    // takes the place of the message.
    const WokenCommit stWoken{pstContext->pMsg,       pstLocal,           &pstRsp,
                              pstContext->uiLrId,     pstContext->uiVrId, pstContext,
                              pstContext->usSessionId};
    // The commit must have a context here, for it is used without a test. The block is taken out
    // of it as in the ECM's answer, so that it keeps a single owner.
    uint32_t uiRet = FinishWithBackup(stWoken, std::exchange(stWoken.Commit()->pstCommitAfter, nullptr));
    // No answer yet means that the backup event has been started and its notify will answer the
    // agent, or that there is just an error to return.
    if (!pstRsp)
        return uiRet;
    CfgiHead(pstRsp)->uiSenderId = pstLocal->ThisCid;
    return CFG_MsgSend(uiAgent, pstRsp, pstLocal);
}

uint32_t CFG_NotifyECMRunCommitAfter(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const char szNone[CFG_CKP_FILE_NAME_LEN] = {};
    uint32_t uiEcmCid = CFG_ECMSLT_Select(pstContext->usSessionId, CFG_CFGI_PRE_COMMIT, pstLocal);
    // A name length of 0 means that no names are sent, whatever index goes with it. Returns 0 when
    // the ECM has been asked, and the caller waits only then.
    return Report(CFG_SendCommitReq(pstContext, 1, szNone, 0, uiEcmCid, pstLocal), "ECMRunCommit");
}

uint32_t CFG_CommitFinishProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId,
                              CFG_COMMIT_VS_LIST *pstVsList)
{
    // Used for the lookup alone: there is no place for an answer, so errors are returned and
    // CFG_CommitTerRspOnPersistent makes the answer.
    WokenCommit stWoken{pstMsg, pstLocal, nullptr};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    CFG_CheckParallelSession(usSessionId, pstLocal);
    uint32_t uiNum = 0;
    if (uint32_t uiRet = CMF_GetRsltTblRecNum(usSessionId, &uiNum, pstLocal))
        return Fail(uiRet, "GetRsltNum");
    // Comes before the steps below that read pstLocal->uiConfigID and give that number to virtual
    // systems and sessions.
    if (uint32_t uiRet = CFG_UpdateConfigID(stWoken.uiLrID, stWoken.uiVrID, 0, pstLocal))
        return Fail(uiRet, "UpdateConfigID");
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    CMF_DBDiff_UpdateSpaceLimit(stWoken.uiVrID, pstLocal->stPolicy.uiValue89, pstLocal->stPolicy.uiValue93, pstLocal);
    CFG_TriggerSave4Commit(stWoken.uiLrID, stWoken.uiVrID, pstSession, stWoken.Commit(), pstLocal);

    const CFG_COMMIT_CONTEXT *pstCommit = stWoken.Commit();
    // Without commit information the change log setting counts as 0.
    uint8_t ucChangeLog = pstCommit && pstCommit->pstInfo ? pstCommit->pstInfo->ucChangeLog : 0;
    UpdateHeldFileOnCommit(stWoken.uiVrID, pstLocal);
    if (uint32_t uiRet =
            CFG_UpdateVsConfigIDAfterCommit(usSessionId, pstLocal->uiConfigID, pstVsList, ucChangeLog, pstLocal))
        return Fail(uiRet, "UpdateVsConfigID");
    uint32_t uiIsRollback = 0;
    if (uint32_t uiRet = CFG_GetSessionRollback(usSessionId, &uiIsRollback, pstLocal))
        return Fail(uiRet, "SessionRollback");
    const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(stWoken.uiVrID, pstLocal);
    // The extra information is left out only for the session in which the current rollback works.
    // A session marked as rollback without a matching handle still gets it.
    if (!uiIsRollback || !pstRollback || pstRollback->Worksession != usSessionId)
        Report(CFG_UpdateVsConfigExtraInfoAfterCommit(usSessionId, pstVsList, pstLocal),
               "ExtraInfo"); // who and when, no reason to fail
    // Comes last, when the new configuration number is final and the virtual systems have it.
    return CFG_UpdateSession(pstMsg, pstLocal, usSessionId);
}

void CFG_CheckParallelSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!DEP_IsSysResvSession(usSessionId))
        return;
    // Session 2 looks at 3, and 3 looks at 2.
    uint16_t usOther = usSessionId == PARALLEL_SESSIONS[0] ? PARALLEL_SESSIONS[1] : PARALLEL_SESSIONS[0];
    uint16_t usState = CFG_SESSION_STATE_FAILOVER;
    CFG_GetSessionState(usOther, &usState, pstLocal);
    // Leaves a line in the diagnostic log and nothing more; the commit goes on beside the busy
    // session.
    if (usState >= BUSY_STATE)
        CMF_DiagLogReportFailure(pstLocal->ThisCid, CFG_OK, "Parallel innerconfig session is processing, state:%u",
                                 usState);
}

uint32_t CFG_UpdateVsConfigIDAfterCommit(uint16_t usSessionId, uint32_t uiConfigID, CFG_COMMIT_VS_LIST *pstVsList,
                                         uint8_t ucChangeLog, CFG_LOCAL_DATA *pstLocal)
{
    // Emptied first, so that the caller finds a valid, empty list after an error and after a
    // commit without result records.
    pstVsList->uiNum = 0;
    uint32_t uiNum = 0;
    if (uint32_t uiRet = CMF_GetRsltTblRecNum(usSessionId, &uiNum, pstLocal))
        return uiRet;
    // Without records nothing has changed, and the virtual systems keep their configuration
    // numbers.
    if (uiNum)
        CFG_UpdateVsConfigID(usSessionId, uiConfigID, pstVsList->auiVsId, &pstVsList->uiNum, ucChangeLog, pstLocal);
    return CFG_OK;
}

uint32_t CFG_UpdateVsConfigExtraInfoAfterCommit(uint16_t usSessionId, const CFG_COMMIT_VS_LIST *pstVsList,
                                                CFG_LOCAL_DATA *pstLocal)
{
    // For a reserved session, one listed virtual system that is being reset is enough to leave the
    // extra information unwritten. Entries with number 0 are passed over, and a list filled up to
    // CFG_COMMIT_VS_NUM is not searched at all.
    if (DEP_IsSysResvSession(usSessionId) && pstVsList->uiNum < CFG_COMMIT_VS_NUM)
        for (uint32_t i = 0; i < pstVsList->uiNum; ++i)
            if (pstVsList->auiVsId[i] &&
                DEP_VsResetStateGet(pstLocal->uiLrID, pstVsList->auiVsId[i]) == CFG_VS_RESET_STATE_RUNNING)
                return CFG_OK;
    return CFG_SetCommitExtraInfo2Rdb(usSessionId, pstLocal);
}

uint32_t CFG_UpdateSession(const DMS_MSG *, CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId)
{
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    // A user session whose effect mode lies below CFG_EFFECT_NONE just takes over the new
    // configuration number and loses its two change marks; its other flags stay. The remaining
    // sessions get a new candidate instead.
    if (CFG_IsUserSession(pstSession) && pstSession->usEMode < CFG_EFFECT_NONE) {
        CFG_UpdateConifgID2Session(usSessionId, pstLocal->uiConfigID, pstLocal);
        pstSession->uiSsnFlags &= ~(CFG_SSNFLAG_CHANGED_BY_SYSTEM | CFG_SSNFLAG_CHANGED_BY_USER);
    } else if (uint32_t uiRet = CFG_CreateCDB2Session(usSessionId, pstLocal)) {
        return Fail(uiRet, "CreateCDB");
    }
    // Reached after either branch: the other sessions are marked once this one is up to date.
    return CFG_UpdateOtherSessionConfilictFlag(usSessionId, pstLocal);
}

// On success the caller owns *ppstHandle; on failure it is null and nothing is left to free.
uint32_t CFG_CommitCDBBakCB_Construct(CFG_COMMIT_CDB_BAK_CB **ppstHandle, const DMS_MSG *pstMsg,
                                      CFG_LOCAL_DATA *pstLocal)
{
    *ppstHandle = nullptr;
    uint32_t uiLrID = 0, uiVrID = 0, uiSaveCkp = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_FindCommit(pstMsg, &uiLrID, &uiVrID, &pstContext, pstLocal))
        return uiRet;
    uint16_t usSessionId = pstContext->usSessionId;
    if (uint32_t uiRet = CFG_IsSaveCheckPoint(usSessionId, &uiSaveCkp, pstLocal))
        return Fail(uiRet, "IsSaveCheckPoint");
    // Held by an owner until release() below, so that an early return frees it.
    Block<CFG_COMMIT_CDB_BAK_CB> pstHandle(NewBlock<CFG_COMMIT_CDB_BAK_CB>(pstLocal));
    if (!pstHandle)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstCommitCDB");
    pstHandle->usSessionId = usSessionId;
    // The request is noted by its key, for the backup event outlives this call.
    pstHandle->stRequest = RequestKey(*pstContext);

    // Without a checkpoint to save, stCkp stays as NewBlock delivered it.
    if (uiSaveCkp)
        RecordCommitCheckpoint(pstContext, pstMsg, pstHandle->stCkp, pstLocal);
    *ppstHandle = pstHandle.release();
    return CFG_OK;
}

void CFG_ClearBuildrunBySessionId(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId)
{
    const CFG_BACKUP_CB &stBackup = pstLocal->stBackupCb;
    // The data is kept only if a backup is supported, its state is valid and this side is the
    // master. If one of the three is missing, no standby will fetch it, and it is cleared at once.
    if (stBackup.IsSupportHA && stBackup.HaState == CFG_HA_STATE_VALID && stBackup.HaRole == CFG_HA_ROLE_MASTER)
        return;
    CMF_OutFmtStr(5, "<CFG>", "Backup not ok, Clear all buildrun ha info");
    DEP_ClearBuildrunHaBySessionId(usSessionId);
}

uint32_t CFG_StopCommitTerRspOnRollback(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    WokenCommit stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return Fail(uiRet, "GetMsgContext");
    // Without the domain's control block the clean-up is skipped, and the agent gets an answer
    // built straight from the queued request.
    if (!CFG_GetLrCtrlCB(stWoken.uiLrID, stWoken.uiVrID, pstLocal)) {
        Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetLrCtrlCB");
        return CFG_CreateRspMsgOnTestRun(stWoken.pstContext->pMsg, CFG_ERR_LRVR_NOT_EXSIT, pstLocal, ppstRsp);
    }
    uint32_t uiResult = CFG_GetMessageResult(pstMsg);
    // Plain success and CFG_ERR_ROLLBACK_SUCCESS both mean that the change has been undone. Other
    // codes are replaced by CFG_ERR_ROLLBACK_FAILED, so the agent hears one of two results.
    bool bUndone = !uiResult || uiResult == CFG_ERR_ROLLBACK_SUCCESS;
    return CFG_ClearCommitResAll(0, 0, 0, bUndone ? CFG_ERR_ROLLBACK_SUCCESS : CFG_ERR_ROLLBACK_FAILED, pstLocal,
                                 stWoken.pstContext, 0, ppstRsp);
}
