#include "commit/commit_effect.h"

#include <cstdio>
#include <utility>

#include "backup/event/checkpoint_event.h"
#include "backup/event/commit_event.h"
#include "backup/tell_standby.h"
#include "checkpoint/checkpoint_file.h"
#include "checkpoint/commit_checkpoint.h"
#include "checkpoint/configuration_point.h"
#include "checkpoint/file_name.h"
#include "commit/commit_continuation.h"
#include "commit/commit_end.h"
#include "commit/commit_parameter.h"
#include "commit/commit_request.h"
#include "commit/commit_response.h"
#include "commit/commit_stage.h"
#include "commit/commit_time.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun.h"
#include "debug/log_id.h"
#include "debug/trace/mass_log.h"
#include "file/extra_info.h"
#include "file/save/unsaved_alarm.h"
#include "file/startup/point_base.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/config_policy.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "frame/state/policy_question.h"
#include "frame/state/product_hook.h"
#include "frame/time/auto_save_timer.h"
#include "frame/time/calendar.h"
#include "ha/partner.h"
#include "ha/upgrade/upgrade.h"
#include "platform/helpers/comparison.h"
#include "platform/helpers/startup_profile.h"
#include "platform/model/point.h"
#include "platform/model/result_table.h"
#include "session/candidate.h"
#include "session/lock/lock.h"
#include "session/lock/startup_lock.h"
#include "session/session.h"
#include "vs/description.h"
#include "vs/held_file.h"
#include "vs/life_cycle.h"
#include "vs/reset.h"

namespace
{

constexpr uint32_t LOG_BASE_CKP_NO_SPACE = 0x081510B0;
constexpr uint16_t PARALLEL_SESSIONS[] = {2, 3};
constexpr uint16_t BUSY_STATE = 4;

// A request that an answer has woken, in its domain.
struct Woken {
    DMS_MSG *pstMsg;
    CFG_LOCAL_DATA *pstLocal;
    DMS_MSG **ppstRsp;
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    uint16_t usSessionId = CFG_SESSION_NONE;

    uint32_t Find()
    {
        if (!pstMsg)
            return Fail(CFG_ERR_PARA_NULLPTR, "pstMsg");
        uint32_t uiRet = CFG_FindCommit(pstMsg, &uiLrID, &uiVrID, &pstContext, pstLocal);
        if (!uiRet)
            usSessionId = pstContext->usSessionId;
        return uiRet;
    }
    CFG_COMMIT_CONTEXT *Commit() const { return CommitContext(pstContext); }
    // Ends it after the applications may have taken the change.
    uint32_t Drop(uint32_t uiResult) const
    {
        Report(CFG_EndCommitWithOutCDB(pstMsg, pstContext, uiResult, pstLocal), "EndCommit");
        return CFG_OK;
    }
};

// ---- Checkpoints

const CFG_CKP_SAVE_RESULT *ReadSaveResult(const DMS_MSG *pstMsg)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    if (CfgiHead(pstMsg)->usBlockNum != 1 || CFG_GetBlockHeader(pstMsg, 0, &pstBlock) || !pstBlock ||
        pstBlock->usLen != sizeof(CFG_CKP_SAVE_RESULT))
        return nullptr;
    return reinterpret_cast<const CFG_CKP_SAVE_RESULT *>(pstBlock + 1);
}

void LogNoSpace(uint32_t uiResult, uint32_t uiVrID, uint32_t uiLogId, const CFG_LOCAL_DATA *pstLocal)
{
    if (uiResult == CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE)
        SSP_EventLogVs(pstLocal->ThisCid, uiVrID, uiLogId, "");
}

// The saved file becomes the base checkpoint of the virtual system.
uint32_t MakeBase(const CFG_VS_CKP_CB *pstCkpCb, uint32_t uiVrID, uint32_t uiCrc, bool bAlsoTrial,
                  CFG_LOCAL_DATA *pstLocal)
{
    const CkpFileName name(pstCkpCb->PreCommitId);
    if (bAlsoTrial)
        if (uint32_t uiRet = CFG_CopyCkpFile2Mng(uiVrID, name, CFG_TESTRUN_CKP_FILE, pstLocal))
            return Fail(uiRet, "CopyCkpFile");
    if (uint32_t uiRet = CFG_MoveCkpFile2Mng(uiVrID, name, pstLocal))
        return Fail(uiRet, "MoveCkpFile");
    uint32_t uiRet = CFG_ResetBaseCkp(uiVrID, uiCrc, pstCkpCb->PreCommitId, pstLocal);
    Report(uiRet, "ResetBaseCkp");
    return bAlsoTrial ? uiRet : CFG_OK;
}

uint32_t NoteTrialCrc(uint32_t uiVrID, uint32_t uiCrc, CFG_LOCAL_DATA *pstLocal)
{
    CFG_TESTRUN_HANDLE *pstTestrun = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (!pstTestrun)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurTestrun");
    pstTestrun->uiTestrunCkpCRC = uiCrc;
    return CFG_OK;
}

// A labelled checkpoint is the first of its virtual system: a copy becomes the base.
uint32_t CopyAsBase(const CFG_VS_CKP_CB *pstCkpCb, uint32_t uiVrID, uint32_t uiCrc, uint32_t &uiBaseId,
                    CFG_LOCAL_DATA *pstLocal)
{
    uiBaseId = CommitIdForBase(pstCkpCb, pstCkpCb->PreCommitId);
    uint32_t uiRet = CFG_CopyCkpFile2Mng(uiVrID, CkpFileName(pstCkpCb->PreCommitId), CkpFileName(uiBaseId), pstLocal);
    if (!uiRet)
        uiRet = CFG_ResetBaseCkp(uiVrID, uiCrc, uiBaseId, pstLocal);
    return uiRet;
}

CFG_CKP_UPDATE_REQ UpdateReq(const CFG_COMMIT_PARA &stPara, uint32_t uiCommitId)
{
    return {.szDescription = stPara.szDescription,
            .szLabel = stPara.szLabel,
            .uiCommitId = uiCommitId,
            .uiKind = CFG_CKP_KIND_COMMIT};
}

// Records the labelled checkpoint of an empty commit and tells the standby. 0: the event's notify
// ends the commit.
uint32_t RecordLabelled(CFG_WAIT_MSG_BUF *pstContext, const CFG_CKP_SAVE_RESULT *pstResult, uint32_t uiLrID,
                        uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = pstContext->usSessionId;
    CFG_COMMIT_PARA stPara{};
    if (uint32_t uiRet = CFG_GetCkpDescriptionFromCommitReq(pstContext->pMsg, &stPara, pstLocal))
        return uiRet;
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    if (!pstCommit || !pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, pstCommit ? "GetCurVsCkpCb" : "pstCommitContext");

    uint32_t uiCommitId = pstCkpCb->PreCommitId, uiBaseId = 0;
    bool bBase = pstCommit->uiCkpFlags & CFG_COMMITCKP_BASE;
    if (bBase)
        if (uint32_t uiRet = CopyAsBase(pstCkpCb, uiVrID, pstResult->uiCrc, uiBaseId, pstLocal))
            return Fail(uiRet, "CopyAsBase");
    Block<CFG_COMMIT_CDB_BAK_CB> pstHandle(NewBlock<CFG_COMMIT_CDB_BAK_CB>(pstLocal));
    if (!pstHandle)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstCommitCDB");
    CFG_CKP_UPDATE_REQ stReq = UpdateReq(stPara, uiCommitId);
    if (uint32_t uiRet = CFG_UpdateCkpInfoOnCommit(usSessionId, pstContext->uiTransNo, &stReq, pstResult,
                                                   &pstHandle->stCkp, 0, pstLocal)) {
        CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet, "Commit end update ckp info failed.");
        return Fail(uiRet, "UpdateCkp");
    }
    if (bBase) {
        pstHandle->stCkp.enUpdateCkpMng |= CFG_CKPMNG_BASE;
        pstHandle->stCkp.uiNewBaseCommitId = uiBaseId;
    }
    CFG_SetOnePhaseConfigInfo(0, CFG_SESSION_NONE, uiLrID, uiVrID, pstLocal);
    pstHandle->usSessionId = usSessionId;
    pstHandle->stRequest = RequestKey(*pstContext);
    return AskStandby(CFG_BAKEVT_COMMIT_LABEL, std::move(pstHandle), *pstContext, pstLocal);
}

// ---- Saves after a commit

struct SaveFacts {
    uint32_t uiEntirety = 0, uiBase = 0, uiLast = 0;
    bool bNeverSaved = false, bSameToPoint = false, bSpaceLow = false, bTrigger = false, bBuildrunNext = false;
    bool bContinues = false; // the next start gives this commit without a save

    bool IsWorthwhile() const { return bNeverSaved || uiEntirety || !bContinues || !bSameToPoint || bSpaceLow; }
};

bool WasNeverSaved(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRdbId = CFG_DB_NONE;
    Block<CFG_VS_RDB_DESC> pstDesc(NewBlock<CFG_VS_RDB_DESC>(pstLocal));
    return pstDesc && !CFG_GetRDBID(uiLrID, uiVrID, &uiRdbId, pstLocal) &&
           !MIM_RDB_ReadDescOf(uiRdbId, reinterpret_cast<uint8_t *>(pstDesc.get())) && !pstDesc->MagicID;
}

SaveFacts GatherSaveFacts(uint32_t uiLrID, uint32_t uiVrID, const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    SaveFacts stFacts;
    stFacts.bNeverSaved = WasNeverSaved(uiLrID, uiVrID, pstLocal);
    stFacts.uiEntirety = CMF_DBDiff_GetEntirety(uiVrID, 0, &stFacts.uiBase, &stFacts.uiLast, pstLocal);
    stFacts.bSameToPoint = CFG_VsConfigIsSame2ConfigPoint(uiLrID, uiVrID, stFacts.uiLast, pstLocal);
    stFacts.bBuildrunNext = CFG_IsBuildrunType_NextStartupFile(uiLrID, 0, pstLocal); // it keeps the commits of all
    stFacts.bContinues = DoesNextStartContinue(pstLocal);
    stFacts.bTrigger = CFG_SessionCanTriggeSave(pstSession, pstLocal);
    stFacts.bSpaceLow = CMF_DBDiff_IsSpaceLow(uiVrID, pstLocal);
    return stFacts;
}

void RequestSave(uint32_t uiLrID, uint32_t uiVrID, const SaveFacts &stFacts, const CFG_SESSION_CB *pstSession,
                 CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiSaving = 0, uiDetect = 0;
    DEP_GetDoingSaveOpFlag(uiLrID, uiVrID, &uiSaving);
    // Where nothing else keeps this commit the save that runs may write another file.
    pstCommit->uiAutoSave = !uiSaving || !stFacts.bContinues;
    CMF_MassLogDiagLog(pstLocal->hMassLog, CFG_LOG_COMP_MSG,
                       "Trigger save when commit finish, ssnId:%u, transid:%u, reason(uiGetExtRet:%u, basenum:%u, "
                       "lastnum:%u, bSame2ConfigPoint:%d, bSpaceLow:%d, bTriggerSave:%d, bNxtStartIsBdr:%d)",
                       pstSession->usSsnId, pstSession->usTransId, stFacts.uiEntirety, stFacts.uiBase, stFacts.uiLast,
                       stFacts.bSameToPoint, stFacts.bSpaceLow, stFacts.bTrigger, stFacts.bBuildrunNext);
    CFG_SAVE_DETECTION &stDetection = pstLocal->stFile.stDetection;
    if (!CFG_GetCfgPolicyByType(&uiDetect, CFG_POLICY_DETECT_UNSAVED, pstLocal) && uiDetect &&
        !stDetection.usNeedSave) {
        stDetection.usNeedSave = 1;
        stDetection.usRetreatType = 0;
        stDetection.usAgingCycle = CFG_SAVE_DETECTION_NOT_COUNTING;
    }
}

void LogNoSave(const SaveFacts &stFacts, bool bIssu, const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCanSave = DEP_GetCanSaveConfigPointFlag();
    if (uiCanSave)
        return;
    char szText[320];
    snprintf(szText, sizeof(szText),
             "NoMatch Condition:saveFlg=%d,isIssu=%d,tnsid=%hu,lastNum=%u,ret=%u,baseNum=%u,bSame2ConfigPoint=%d,"
             "bSpaceLow=%d,bSaveAllFlag=%d,ucStartupSaveMode=%hu,bNxtStartIsBdr:%d, bTriggerSave=%d",
             uiCanSave, bIssu, pstSession->usTransId, stFacts.uiLast, stFacts.uiEntirety, stFacts.uiBase,
             stFacts.bSameToPoint, stFacts.bSpaceLow, stFacts.bNeverSaved, pstLocal->stPolicy.ucStartupSaveMode,
             stFacts.bBuildrunNext, stFacts.bTrigger);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", 0, szText);
}

// ---- The end

// Starts the last backup event; its notify answers the agent. When it cannot start, the commit
// ends here, in force all the same.
uint32_t FinishWithBackup(const Woken &stWoken, CFG_COMMIT_CDB_BAK_CB *pstHandle)
{
    CFG_InitBeginDeleteDepositoryTime(stWoken.Commit(), stWoken.pstLocal);
    uint32_t uiRet = AskStandby(CFG_BAKEVT_COMMIT_CDB, Block<void>(pstHandle), *stWoken.pstContext, stWoken.pstLocal);
    if (!uiRet)
        return CFG_OK;
    return CFG_ContinueCommitCDB(stWoken.pstContext, uiRet, stWoken.pstLocal, stWoken.ppstRsp);
}

// A commit that was refused after its checkpoint had been saved.
uint32_t RefuseAfterSave(const Woken &stWoken, uint32_t uiResult)
{
    CFG_LOCAL_DATA *pstLocal = stWoken.pstLocal;
    ReleaseCommit(stWoken.usSessionId, CFG_UNLOCK_END, pstLocal);
    Report(CFG_CreateCommitRspOnReady(stWoken.pstContext->pMsg, uiResult, nullptr, pstLocal, stWoken.ppstRsp),
           "CommitRsp");
    RemoveCommitRequest(stWoken.pstContext, pstLocal);
    return uiResult;
}

} // namespace

// ---- The ADM's answer

uint32_t CFG_CommitTerRspOnEffect(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Woken stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    CFG_COMMIT_CONTEXT *pstCommit = stWoken.Commit();
    CFG_GetAdmEffectTime(pstCommit, pstLocal);
    DEP_ExactDelDepDelete(stWoken.usSessionId);

    uint32_t uiGoOn = 0;
    if (uint32_t uiRet = CFG_ParseEffectResult(pstMsg, stWoken.pstContext, &uiGoOn, pstLocal))
        return stWoken.Drop(Fail(uiRet, "ParseEffect"));
    if (!uiGoOn)
        return CFG_OK; // it has been ended
    if (!pstCommit->pstInfo)
        return stWoken.Drop(Fail(CFG_ERR_PARA_NULLPTR, "pstCommitInfo"));

    Report(CFG_CreateConfigPoint(stWoken.usSessionId, stWoken.uiLrID, stWoken.uiVrID, pstCommit->pstInfo->ucChangeLog,
                                 pstLocal),
           "CreateConfigPoint");
    if (!(pstLocal->ucRestoreFlags & 1))
        pstCommit->uiFlowId = pstLocal->uiSyncDiffConfigID;
    uint8_t ucKind = pstCommit->pstInfo->ucKindMode & CFG_COMMIT_KIND_MASK;
    if (ucKind != CFG_COMMIT_PLAIN && ucKind != CFG_COMMIT_TRIAL && ucKind != CFG_COMMIT_NO_PROMPT)
        return stWoken.Drop(Fail(CFG_ERR_PARA_INVALID, "GetCommitTime"));
    if (uint32_t uiRet = CFG_StartCommitImmediate(stWoken.usSessionId, stWoken.pstContext, pstLocal))
        return stWoken.Drop(Fail(uiRet, "StartCommit"));
    return CFG_OK;
}

uint32_t CFG_CommitMidRspOnEffect(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Woken stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    CFG_DEBUG("CFG_CommitMidRspOnEffect will restart a timer\r\n");
    uint32_t uiRet = CFG_AdjustMsgTimeout(stWoken.pstContext, CFG_COMMIT_WAIT_MS, pstLocal);
    return uiRet ? stWoken.Drop(Fail(uiRet, "AdjustTmr4Commit")) : CFG_OK;
}

// ---- The checkpoint before the effect

uint32_t CFG_SaveCkpRspOnCommitSave(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Woken stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    const CFG_CKP_SAVE_RESULT *pstAnswer = ReadSaveResult(pstMsg);
    if (!pstAnswer)
        return stWoken.Drop(Fail(CFG_ERR_PARA_INVALID, "SaveCkpRsp"));
    CFG_COMMIT_CONTEXT *pstCommit = stWoken.Commit();
    if (!pstCommit)
        return stWoken.Drop(Fail(CFG_ERR_PARA_NULLPTR, "CommitContext"));
    CFG_GetBaseCkpEffectTime(pstCommit, pstLocal);
    CFG_CKP_SAVE_RESULT stResult = *pstAnswer;
    Report(stResult.uiResult, "GenCkpFail");
    LogNoSpace(stResult.uiResult, stWoken.uiVrID, LOG_BASE_CKP_NO_SPACE, pstLocal);

    if (pstCommit->uiCkpFlags == (CFG_COMMITCKP_LABEL | CFG_COMMITCKP_TESTRUN))
        return CFG_SaveTestRunCkpRspOnCommitSave(stWoken.pstContext, &stResult, pstMsg, pstLocal, ppstRsp);
    if (pstCommit->uiCkpFlags & CFG_COMMITCKP_LABEL)
        return CFG_SaveLabelCkpRspOnCommitSave(stWoken.pstContext, &stResult, pstMsg, pstLocal, ppstRsp);

    CFG_DEBUG("End Save Ckp On Commit!\r\n");
    if (uint32_t uiRet = CFG_JudgeCkpSaveResultOnCommit(&stResult, pstCommit->uiCkpFlags, stWoken.uiVrID, pstLocal))
        return RefuseAfterSave(stWoken, Fail(uiRet, "JudgeCkpSave"));
    if (uint32_t uiRet = CFG_ConfigConflictProc4Commit(stWoken.uiLrID, stWoken.uiVrID, stWoken.usSessionId, pstLocal))
        return RefuseAfterSave(stWoken, Fail(uiRet, "ConfigConflict"));
    if (uint32_t uiRet = CFG_VsChangeLsConfigProc(stWoken.uiLrID, stWoken.uiVrID, pstLocal))
        return RefuseAfterSave(stWoken, Fail(uiRet, "VsChangeLs"));

    CFG_InitBeginCreateDepositoryTime(pstCommit, pstLocal);
    uint32_t uiRet = AskStandby(CFG_BAKEVT_CREATE_DEP, *stWoken.pstContext, pstLocal);
    if (CFG_IsBackupRefused(uiRet))
        return RefuseAfterSave(stWoken, uiRet);
    uint32_t uiSsnType = 0; // the commit has gone on, perhaps to its end
    DEP_SessionGetSsnTypeBySessId(stWoken.usSessionId, &uiSsnType);
    CFG_DEBUG("[CFG_PrecommitTerRspOnPrecommit]uiSsnType=%u.\r\n", uiSsnType);
    if ((uiSsnType & CFG_SSN_TYPE_KIND_MASK) == CFG_SSN_KIND_SYNC_VS)
        CFG_DestructSycLrObjNode(pstLocal);
    return CFG_OK;
}

uint32_t CFG_JudgeCkpSaveResultOnCommit(CFG_CKP_SAVE_RESULT *pstResult, uint32_t uiCkpFlags, uint32_t uiVrID,
                                        CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVrID, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVsCkpCb");
    bool bTrial = uiCkpFlags & CFG_COMMITCKP_TESTRUN, bBase = uiCkpFlags & CFG_COMMITCKP_BASE;
    if (pstResult->uiResult && !bTrial) {
        Note("FirBaseCkpFail", pstResult->uiResult); // commits need no checkpoint
        return CFG_OK;
    }
    if (pstResult->uiResult) {
        Fail(pstResult->uiResult, "TestrunCkpFail");
        return pstResult->uiResult == CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE ? pstResult->uiResult
                                                                              : CFG_ERR_TESTRUN_START_FAILED;
    }
    if (bBase)
        if (uint32_t uiRet = MakeBase(pstCkpCb, uiVrID, pstResult->uiCrc, bTrial, pstLocal))
            return uiRet;
    return bTrial ? NoteTrialCrc(uiVrID, pstResult->uiCrc, pstLocal) : CFG_OK;
}

uint32_t CFG_SaveLabelCkpRspOnCommitSave(CFG_WAIT_MSG_BUF *pstContext, CFG_CKP_SAVE_RESULT *pstResult, DMS_MSG *pstMsg,
                                         CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstMsg, &uiLrID, &uiVrID, &usSessionId, pstLocal))
        return Fail(uiRet, "GetMsgSysEnv");
    uint32_t uiResult = pstResult->uiResult;
    if (!uiResult)
        uiResult = RecordLabelled(pstContext, pstResult, uiLrID, uiVrID, pstLocal);
    if (!uiResult)
        return CFG_OK;

    Fail(uiResult, "SaveLabelCkp");
    ReleaseCommit(usSessionId, CFG_UNLOCK_END, pstLocal);
    Report(CFG_CreateCommitRsp(pstContext, uiResult, CFG_INFO_PLAIN_COMMIT, pstLocal, ppstRsp), "CreateCommitRsp");
    RemoveCommitRequest(pstContext, pstLocal);
    return CFG_OK;
}

// ---- Persistence

uint32_t CFG_CommitTerRspEntryOnPersistent(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Woken stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg), uiCompType = PLT_TYPE_DBMS;
    if (uiSender != pstLocal->uiDbmsCid) {
        bool bIsCid = uiSender & 0x80000000;
        auto *pfnGetType = bIsCid ? CFG_GetCompTypeByCid : CFG_GetCompTypeByPid;
        if (uint32_t uiRet = pfnGetType(stWoken.uiLrID, stWoken.uiVrID, uiSender, pstLocal, &uiCompType))
            return stWoken.Drop(Fail(uiRet, "GetCompType"));
    }
    CFG_ResetStartupLockStatus(stWoken.uiLrID, stWoken.uiVrID, stWoken.usSessionId, pstLocal);
    if (uiCompType == PLT_TYPE_DBMS)
        return CFG_CommitTerRspOnPersistent(pstMsg, pstLocal, ppstRsp);
    if (uiCompType == PLT_TYPE_ECM)
        return CFG_CommitTerRspFromECMOnPersistent(pstMsg, pstLocal, ppstRsp);
    return Fail(1, "CompType");
}

uint32_t CFG_CommitTerRspOnPersistent(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Woken stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    CFG_COMMIT_CONTEXT *pstCommit = stWoken.Commit();
    CFG_GetDbmsEffectTime(pstCommit, pstLocal);
    if (uint32_t uiRet = CFG_GetMessageResult(pstMsg))
        return stWoken.Drop(Fail(uiRet, "GetMsgResult"));
    if (pstCommit)
        pstCommit->uiStored = 1;

    // From here on the standby must commit its copy, too, whatever fails.
    auto End = [&](uint32_t uiRet, const char *szItem) {
        return CFG_ClearCommitResAll(0, 0, 0, Fail(uiRet, szItem), pstLocal, stWoken.pstContext, 1, ppstRsp);
    };
    CFG_COMMIT_VS_LIST stVsList{};
    if (uint32_t uiRet = CFG_CommitFinishProc(pstMsg, pstLocal, stWoken.usSessionId, &stVsList))
        return End(uiRet, "IsNeedCommitCdb");
    CFG_TimeProcCommitAfter(&stVsList, pstLocal);
    CFG_COMMIT_CDB_BAK_CB *pstHandle = nullptr;
    if (uint32_t uiRet = CFG_CommitCDBBakCB_Construct(&pstHandle, pstMsg, pstLocal))
        return End(uiRet, "CommitCDBBakCB");
    CFG_ClearBuildrunBySessionId(pstLocal, stWoken.usSessionId);

    if (pstCommit &&
        DEP_SessionCBIsHaveCallback(stWoken.usSessionId, DEP_CALLBACKS_OF_COMMIT, DEP_CALLBACK_AFTER_COMMIT) &&
        !CFG_NotifyECMRunCommitAfter(stWoken.pstContext, pstLocal)) {
        CFG_InitBeginCommitAfterTime(pstCommit, pstLocal);
        pstCommit->pstCommitAfter = pstHandle;
        return CFG_OK;
    }
    return FinishWithBackup(stWoken, pstHandle);
}

uint32_t CFG_CommitTerRspFromECMOnPersistent(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Woken stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    CFG_COMMIT_CONTEXT *pstCommit = stWoken.Commit();
    if (!pstCommit || !pstCommit->pstCommitAfter)
        return CFG_ERR_COMPMSG_UNKNOWN;
    CFG_GetCommitAfterTime(pstCommit, pstLocal);
    return FinishWithBackup(stWoken, std::exchange(pstCommit->pstCommitAfter, nullptr));
}

uint32_t EndWithoutCommitAfter(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiAgent = CFG_CommMsgSendIdGet(pstContext->pMsg);
    DMS_MSG *pstRsp = nullptr;
    const Woken stWoken{pstContext->pMsg,       pstLocal, &pstRsp, pstContext->uiLrId, pstContext->uiVrId, pstContext,
                        pstContext->usSessionId};
    uint32_t uiRet = FinishWithBackup(stWoken, std::exchange(stWoken.Commit()->pstCommitAfter, nullptr));
    if (!pstRsp)
        return uiRet;
    CfgiHead(pstRsp)->uiSenderId = pstLocal->ThisCid;
    return CFG_MsgSend(uiAgent, pstRsp, pstLocal);
}

uint32_t CFG_NotifyECMRunCommitAfter(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const char szNone[CFG_CKP_FILE_NAME_LEN] = {};
    uint32_t uiEcmCid = CFG_ECMSLT_Select(pstContext->usSessionId, CFG_CFGI_PRE_COMMIT, pstLocal);
    uint32_t uiRet = CFG_SendCommitReq(pstContext, 1, szNone, 0, uiEcmCid, pstLocal);
    return uiRet ? Fail(uiRet, "ECMRunCommit") : CFG_OK;
}

uint32_t CFG_CommitFinishProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId,
                              CFG_COMMIT_VS_LIST *pstVsList)
{
    Woken stWoken{pstMsg, pstLocal, nullptr};
    if (uint32_t uiRet = stWoken.Find())
        return uiRet;
    CFG_CheckParallelSession(usSessionId, pstLocal);
    uint32_t uiNum = 0;
    if (uint32_t uiRet = CMF_GetRsltTblRecNum(usSessionId, &uiNum, pstLocal))
        return Fail(uiRet, "GetRsltNum");
    if (uint32_t uiRet = CFG_UpdateConfigID(stWoken.uiLrID, stWoken.uiVrID, 0, pstLocal))
        return Fail(uiRet, "UpdateConfigID");
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    CMF_DBDiff_UpdateSpaceLimit(stWoken.uiVrID, pstLocal->stPolicy.uiValue89, pstLocal->stPolicy.uiValue93, pstLocal);
    CFG_TriggerSave4Commit(stWoken.uiLrID, stWoken.uiVrID, pstSession, stWoken.Commit(), pstLocal);

    const CFG_COMMIT_CONTEXT *pstCommit = stWoken.Commit();
    uint8_t ucChangeLog = pstCommit && pstCommit->pstInfo ? pstCommit->pstInfo->ucChangeLog : 0;
    NoteHeldFile(stWoken.uiVrID, HeldFile::WITH_CHANGES, pstLocal);
    if (uint32_t uiRet =
            CFG_UpdateVsConfigIDAfterCommit(usSessionId, pstLocal->uiConfigID, pstVsList, ucChangeLog, pstLocal))
        return Fail(uiRet, "UpdateVsConfigID");
    uint32_t uiIsRollback = 0;
    if (uint32_t uiRet = CFG_GetSessionRollback(usSessionId, &uiIsRollback, pstLocal))
        return Fail(uiRet, "SessionRollback");
    const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(stWoken.uiVrID, pstLocal);
    if (!uiIsRollback || !pstRollback || pstRollback->Worksession != usSessionId)
        if (uint32_t uiRet = CFG_UpdateVsConfigExtraInfoAfterCommit(usSessionId, pstVsList, pstLocal))
            Fail(uiRet, "ExtraInfo"); // who and when, no reason to fail
    return CFG_UpdateSession(pstMsg, pstLocal, usSessionId);
}

void CFG_CheckParallelSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!DEP_IsSysResvSession(usSessionId))
        return;
    uint16_t usOther = usSessionId == PARALLEL_SESSIONS[0] ? PARALLEL_SESSIONS[1] : PARALLEL_SESSIONS[0];
    uint16_t usState = CFG_SESSION_STATE_FAILOVER;
    CFG_GetSessionState(usOther, &usState, pstLocal);
    if (usState >= BUSY_STATE)
        CMF_DiagLogReportFailure(pstLocal->ThisCid, CFG_OK, "Parallel innerconfig session is processing, state:%u",
                                 usState);
}

uint32_t CFG_TriggerSave4Commit(uint32_t uiLrID, uint32_t uiVrID, CFG_SESSION_CB *pstSession,
                                CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal)
{
    if (!SavesEachCommit(pstLocal->stPolicy))
        return CFG_OK;
    SaveFacts stFacts = GatherSaveFacts(uiLrID, uiVrID, pstSession, pstLocal);
    bool bIssu = IsUpgrading(pstLocal);
    bool bDue = !bIssu && pstCommit && stFacts.bTrigger && stFacts.IsWorthwhile() &&
                CFG_CheckCanDoSave_HOOK(pstLocal) &&
                (IsRunByMachines(pstLocal->stPolicy) || !stFacts.bBuildrunNext || !stFacts.bContinues);
    if (bDue)
        RequestSave(uiLrID, uiVrID, stFacts, pstSession, pstCommit, pstLocal);
    else
        LogNoSave(stFacts, bIssu, pstSession, pstLocal);
    return CFG_OK;
}

uint32_t CFG_UpdateVsConfigIDAfterCommit(uint16_t usSessionId, uint32_t uiConfigID, CFG_COMMIT_VS_LIST *pstVsList,
                                         uint8_t ucChangeLog, CFG_LOCAL_DATA *pstLocal)
{
    pstVsList->uiNum = 0;
    uint32_t uiNum = 0;
    if (uint32_t uiRet = CMF_GetRsltTblRecNum(usSessionId, &uiNum, pstLocal))
        return uiRet;
    if (uiNum)
        CFG_UpdateVsConfigID(usSessionId, uiConfigID, pstVsList->auiVsId, &pstVsList->uiNum, ucChangeLog, pstLocal);
    return CFG_OK;
}

uint32_t CFG_UpdateVsConfigExtraInfoAfterCommit(uint16_t usSessionId, const CFG_COMMIT_VS_LIST *pstVsList,
                                                CFG_LOCAL_DATA *pstLocal)
{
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
    if (CFG_IsUserSession(pstSession) && pstSession->usEMode < CFG_EFFECT_NONE) {
        CFG_UpdateConifgID2Session(usSessionId, pstLocal->uiConfigID, pstLocal);
        pstSession->uiSsnFlags &= ~(CFG_SSNFLAG_CHANGED_BY_SYSTEM | CFG_SSNFLAG_CHANGED_BY_USER);
    } else if (uint32_t uiRet = CFG_CreateCDB2Session(usSessionId, pstLocal)) {
        return Fail(uiRet, "CreateCDB");
    }
    return CFG_UpdateOtherSessionConfilictFlag(usSessionId, pstLocal);
}

void CFG_TimeProcCommitAfter(const CFG_COMMIT_VS_LIST *pstVsList, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0;
    QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &uiLrID);
    auto Process = [&](uint32_t uiVsId) {
        CFG_VS_COMM_CB *pstVsCb = DEP_VsCommCBGet(uiLrID, uiVsId);
        CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(uiLrID, uiVsId, pstLocal);
        if (!pstVsCb || !pstAutoSave)
            Fail(CFG_ERR_PARA_NULLPTR, "VsCommCBGet");
        else if (pstVsCb->uiConfigID == pstVsCb->uiUserConfigID) // a user made the last change
            CFG_UserConfigChangeProc(pstVsCb, pstAutoSave, pstLocal);
    };
    if (pstVsList->uiNum < CFG_COMMIT_VS_NUM)
        for (uint32_t i = 0; i < pstVsList->uiNum; ++i)
            Process(pstVsList->auiVsId[i]);
    else
        for (const CFG_VR_CTRL_CB &stDomain : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
            Process(stDomain.uiVrID);
}

void CFG_UserConfigChangeProc(CFG_VS_COMM_CB *pstVsCB, CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    if ((pstVsCB->uiVsState != CFG_VS_RUNNING && pstVsCB->uiVsId != 0) || pstVsCB->uiUserCfgChanged != 1)
        return;
    if (!pstVsCB->isUnsaved && DEP_IsSystemReady()) {
        pstVsCB->isUnsaved = 1;
        const CFG_UNSAVED_REC stUnsaved{.uiReserved = 0,
                                        .uiUnsavedVsNum = ++pstLocal->stFile.uiUnsavedVsNum,
                                        .uiLrID = pstVsCB->uiLsId,
                                        .uiVrID = pstVsCB->uiVsId,
                                        .uiUnsaved = 1,
                                        .uiDayCount = 0};
        CFG_BackupUnsaved(&stUnsaved, pstLocal);
        CMF_DiagLogReportFailure(pstLocal->ThisCid, CFG_OK, "[unsaved] config change vrid %u.", pstVsCB->uiVsId);
    }
    if (!pstAutoSave->ucDelaySw)
        return;
    uint32_t uiRet = CFG_AutoSaveStartTimer(pstAutoSave, pstAutoSave->uiDelay * CFG_MINUTE_MS, CFG_TIMER_ONCE,
                                            CFG_AUTOSAVE_ONCE, pstLocal);
    Report(uiRet, "AutoSaveStartTimer");
    CFG_DEBUG("CFG_UserConfigChangeProc for vr %u, result = 0x%08x\r\n", pstVsCB->uiVsId, uiRet);
}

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
    Block<CFG_COMMIT_CDB_BAK_CB> pstHandle(NewBlock<CFG_COMMIT_CDB_BAK_CB>(pstLocal));
    if (!pstHandle)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstCommitCDB");
    pstHandle->usSessionId = usSessionId;
    pstHandle->stRequest = RequestKey(*pstContext);

    CFG_VS_CKP_CB *pstCkpCb = uiSaveCkp ? CFG_GetCurVsCkpCb(uiVrID, pstLocal) : nullptr;
    if (pstCkpCb) {
        const CFG_CKP_SAVE_RESULT *pstResult =
            CFG_GetDiffCommitFileResult(pstContext, pstMsg, pstLocal, uiVrID, usSessionId, pstCkpCb);
        uint32_t uiResult = pstResult ? pstResult->uiResult : CFG_ERR_PARA_NULLPTR;
        CFG_COMMIT_PARA stPara{};
        if (uiResult) {
            Fail(uiResult, "bSaveCheckPoint");
            LogNoSpace(uiResult, uiVrID, CFG_LOG_CKP_NO_SPACE, pstLocal);
            // The next commit first keeps this one's state, as it does for edits that had no commit.
            CFG_SetOnePhaseConfigInfo(1, usSessionId, pstContext->uiLrId, uiVrID, pstLocal);
            if (CommitContext(pstContext) && uiResult == CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE)
                CommitContext(pstContext)->uiCkpResult = uiResult;
        } else if (!CFG_GetCkpDescriptionFromCommitReq(pstContext->pMsg, &stPara, pstLocal)) {
            CFG_CKP_UPDATE_REQ stReq = UpdateReq(stPara, pstCkpCb->PreCommitId);
            if (uint32_t uiRet = CFG_UpdateCkpInfoOnCommit(usSessionId, pstContext->uiTransNo, &stReq, pstResult,
                                                           &pstHandle->stCkp, 0, pstLocal))
                Note("UpCkpErr", uiRet);
        }
    }
    *ppstHandle = pstHandle.release();
    return CFG_OK;
}

const CFG_CKP_SAVE_RESULT *CFG_GetDiffCommitFileResult(CFG_WAIT_MSG_BUF *pstContext, const DMS_MSG *pstMsg,
                                                       CFG_LOCAL_DATA *pstLocal, uint32_t uiVrID, uint16_t usSessionId,
                                                       CFG_VS_CKP_CB *pstCkpCB)
{
    if (!CFG_IsOneParseCommitBeforCommit(pstMsg))
        return static_cast<const CFG_CKP_SAVE_RESULT *>(CFG_GetCommitFileResult(pstMsg));
    CFG_SaveOnePhaseCommitCkp(pstContext, pstMsg, pstLocal, uiVrID, usSessionId);
    pstCkpCB->PreCommitId = CommitIdBehind(pstCkpCB, pstCkpCB->PreCommitId);
    return static_cast<const CFG_CKP_SAVE_RESULT *>(CFG_GetCommitFileResultAfterOnePhaseCommit(pstMsg));
}

uint32_t CFG_SaveOnePhaseCommitCkp(CFG_WAIT_MSG_BUF *pstContext, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal,
                                   uint32_t, uint16_t)
{
    const auto *pstResult = static_cast<const CFG_CKP_SAVE_RESULT *>(CFG_GetCommitFileResult(pstMsg));
    if (pstResult && !pstResult->uiResult)
        KeepStateBefore(*pstContext, *pstResult, pstLocal);
    return CFG_OK;
}

void KeepStateBefore(const CFG_WAIT_MSG_BUF &stContext, const CFG_CKP_SAVE_RESULT &stSaved, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(stContext.uiVrId, pstLocal);
    Block<CFG_COMMIT_CDB_BAK_CB> pstHandle(NewBlock<CFG_COMMIT_CDB_BAK_CB>(pstLocal));
    if (!pstCkpCb || !pstHandle)
        return;
    pstHandle->usSessionId = stContext.usSessionId;
    pstHandle->stRequest = RequestKey(stContext);
    pstHandle->uiOnePhaseCkp = 1;
    CFG_CKP_UPDATE_REQ stReq{.szDescription = nullptr,
                             .szLabel = nullptr,
                             .uiCommitId = pstCkpCb->PreCommitId,
                             .uiKind = CFG_CKP_KIND_COMMIT};
    if (uint32_t uiRet = CFG_UpdateCkpInfoOnCommit(stContext.usSessionId, stContext.uiTransNo, &stReq, &stSaved,
                                                   &pstHandle->stCkp, 1, pstLocal)) {
        Fail(uiRet, "UpdateCkp");
        return;
    }
    CFG_SetOnePhaseConfigInfo(0, CFG_SESSION_NONE, stContext.uiLrId, stContext.uiVrId, pstLocal);
    HandToStandby(CFG_BAKEVT_COMMIT_LABEL, std::move(pstHandle), pstLocal, stContext.usSessionId);
}

bool CFG_IsOneParseCommitBeforCommit(const DMS_MSG *pstMsg)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    uint32_t uiFileNum = 0;
    while (!CFG_GetNextBlock(pstMsg, &pstBlock) && pstBlock)
        uiFileNum += pstBlock->usType == CFG_BLOCK_FILE_RESULT;
    return uiFileNum > 1;
}

void CFG_ClearBuildrunBySessionId(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId)
{
    const CFG_BACKUP_CB &stBackup = pstLocal->stBackupCb;
    if (stBackup.IsSupportHA && stBackup.HaState == CFG_HA_STATE_VALID && stBackup.HaRole == CFG_HA_ROLE_MASTER)
        return;
    CMF_OutFmtStr(5, "<CFG>", "Backup not ok, Clear all buildrun ha info");
    DEP_ClearBuildrunHaBySessionId(usSessionId);
}

uint32_t CFG_StopCommitTerRspOnRollback(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Woken stWoken{pstMsg, pstLocal, ppstRsp};
    if (uint32_t uiRet = stWoken.Find())
        return Fail(uiRet, "GetMsgContext");
    if (!CFG_GetLrCtrlCB(stWoken.uiLrID, stWoken.uiVrID, pstLocal)) {
        Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetLrCtrlCB");
        return CFG_CreateRspMsgOnTestRun(stWoken.pstContext->pMsg, CFG_ERR_LRVR_NOT_EXSIT, pstLocal, ppstRsp);
    }
    uint32_t uiResult = CFG_GetMessageResult(pstMsg);
    bool bUndone = !uiResult || uiResult == CFG_ERR_ROLLBACK_SUCCESS;
    return CFG_ClearCommitResAll(0, 0, 0, bUndone ? CFG_ERR_ROLLBACK_SUCCESS : CFG_ERR_ROLLBACK_FAILED, pstLocal,
                                 stWoken.pstContext, 0, ppstRsp);
}
