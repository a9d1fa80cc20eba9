#include "commit/pre_commit.h"

#include "backup/tell_standby.h"
#include "commit/commit_end.h"
#include "commit/commit_parameter.h"
#include "commit/commit_response.h"
#include "commit/commit_stage.h"
#include "commit/commit_time.h"
#include "commit/trial/commit_testrun.h"
#include "frame/failure.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "ha/verification/verification.h"
#include "platform/model/master_atom.h"
#include "platform/model/result_table.h"
#include "session/candidate.h"
#include "session/lock/lock.h"
#include "session/lock/system_lock.h"
#include "session/lock/user_lock.h"
#include "session/session.h"
#include "vs/conflict.h"

namespace
{

constexpr uint8_t SKIP_CHECK = 1, SKIP_CHECK_MASK = 0x0F;
constexpr uint32_t LUA_PATCH_EMPTY = 0x14;

// Whether the DBMS has found changes. A patch of the data model leaves none and counts all the same.
bool HasChanges(uint16_t usSessionId, uint32_t &uiRet, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiNum = 0;
    uiRet = CMF_GetRsltTblRecNum(usSessionId, &uiNum, pstLocal);
    if (!uiRet && uiNum)
        return true;
    if (DEP_SessionIsPatchMim(usSessionId)) {
        CMF_DBG_InsertLuaPatchErrInfo(LUA_PATCH_EMPTY, uiRet, pstLocal->ThisCid);
        MIM_UpdateGlobalMasterAtom(static_cast<MIM_MASTER_ATOM *>(DEP_SessionGetMasterAtom(usSessionId)), pstLocal);
    }
    CFG_DEBUG("There is no record in rslt table, uiRet = 0x%x, session = 0x%x\r\n", uiRet, usSessionId);
    return false;
}

// The commit ends here: its session is free again, its request answered and gone.
struct Ending {
    uint32_t uiLrID, uiVrID;
    CFG_WAIT_MSG_BUF *pstContext;
    CFG_LOCAL_DATA *pstLocal;
    DMS_MSG **ppstRsp;

    uint32_t Refuse(uint32_t uiResult) const
    {
        ReleaseCommit(pstContext->usSessionId, CFG_UNLOCK_END, pstLocal);
        Report(CFG_CreateCommRspMsgOnPrecommit(pstContext->pMsg, uiResult, uiVrID, pstContext->usSessionId, pstLocal,
                                               ppstRsp),
               "CommRspMsg");
        RemoveCommitRequest(pstContext, pstLocal);
        return uiResult;
    }
    // Nothing to commit is a success.
    uint32_t Empty() const
    {
        uint16_t usSessionId = pstContext->usSessionId;
        ReleaseCommit(usSessionId, CFG_UNLOCK_END, pstLocal);
        CFG_PrecommitEndNoRECORD(pstContext, CFG_ERR_RECORD_NOT_EXIST, pstLocal);
        Report(CFG_CreateCommitRsp(pstContext, CFG_OK, CFG_INFO_PLAIN_COMMIT, pstLocal, ppstRsp), "CreateCommitRsp");
        DropCandidate(usSessionId, pstLocal);
        const MIM_CDB_NODE stNode{.uiConfigId = 0, .usSessionId = usSessionId, .usSpare = 0};
        MIM_UpdateCDBNode(&stNode, pstLocal);
        RemoveCommitRequest(pstContext, pstLocal);
        return CFG_OK;
    }
};

// An application group has answered: the next stage, or the end.
uint32_t GoOnAfterGroup(DMS_MSG *pstMsg, uint32_t uiNextStage, CFG_COMMIT_TIME_FN *pfnTime, uint32_t uiInfoCode,
                        const char *szGroup, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_FindCommit(pstMsg, &uiLrID, &uiVrID, &pstContext, pstLocal))
        return uiRet;
    PerfEnd(pstLocal, CFG_PERF_COMMIT_DIST);
    pfnTime(CommitContext(pstContext), pstLocal);
    uint32_t uiRet = CFG_ParseCommitCheckResult(pstMsg, pstContext, pstLocal);
    if (!uiRet)
        uiRet = CFG_MasterSendCommitReqAtStage(uiNextStage, pstContext, pstLocal);
    if (!uiRet)
        return CFG_OK;
    Fail(uiRet, "PreDistApp");
    CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet, "Pre commit dist %s is not successful(ssid:%u,trans:0x%x)",
                             szGroup, pstContext->usSessionId, pstContext->uiTransNo);
    CFG_CommitAbnormalEndBeforeAdmEffect(pstContext, uiRet, uiInfoCode, 1, ppstRsp, pstLocal);
    return uiRet;
}

} // namespace

uint32_t CFG_PrecommitTerRspOnPrecommit(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstMsg");
    Ending stEnd{.uiLrID = 0, .uiVrID = 0, .pstContext = nullptr, .pstLocal = pstLocal, .ppstRsp = ppstRsp};
    if (uint32_t uiRet = CFG_FindCommit(pstMsg, &stEnd.uiLrID, &stEnd.uiVrID, &stEnd.pstContext, pstLocal))
        return uiRet;
    PerfEnd(pstLocal, CFG_PERF_PRE_COMMIT);
    PerfBegin(pstLocal, CFG_PERF_COMMIT_CHECK);
    CFG_GetPreCommitDbmsTime(CommitContext(stEnd.pstContext), pstLocal);
    uint16_t usSessionId = stEnd.pstContext->usSessionId;

    uint32_t uiRet = CFG_GetMessageResult(pstMsg);
    if (uiRet)
        return stEnd.Refuse(Fail(uiRet, "GetMsgResult"));
    if (!HasChanges(usSessionId, uiRet, pstLocal))
        return uiRet ? stEnd.Refuse(Fail(uiRet, "GetRsltNum")) : stEnd.Empty();
    if (uint32_t uiLock = CFG_JudgeUserNameLockState(usSessionId, pstLocal))
        return stEnd.Refuse(Fail(uiLock, "UserNameLock"));
    CFG_MsVerify(pstLocal, MS_VERIFY_EVT_INTERUPT, nullptr);
    if (uint32_t uiCheck =
            CFG_PrecommitForCommitCheck(stEnd.uiLrID, stEnd.uiVrID, usSessionId, stEnd.pstContext, pstLocal))
        return stEnd.Refuse(Fail(uiCheck, "CommitCheck"));
    return CFG_OK;
}

uint32_t CFG_PrecommitForCommitCheck(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                     CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsIgnoreCommitCheck(pstContext)) {
        uint32_t uiRet = CFG_CommitCheckProc(pstContext, usSessionId, pstLocal);
        return uiRet ? Fail(uiRet, "CommitCheck") : CFG_OK;
    }
    uint32_t uiRet = CFG_PrecommitProc(uiLrID, uiVrID, usSessionId, pstContext, pstLocal);
    return uiRet && uiRet != CFG_ERR_SAVE_CKP ? Fail(uiRet, "PrecommitProc") : CFG_OK;
}

bool CFG_IsIgnoreCommitCheck(const CFG_WAIT_MSG_BUF *pstContext)
{
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    bool bIgnore = pstCommit && pstCommit->pstInfo && (pstCommit->pstInfo->ucSkipCheck & SKIP_CHECK_MASK) == SKIP_CHECK;
    CFG_DEBUG("%s\r\n", bIgnore ? "Need to ignore commit check oper" : "Need commit check oper");
    return bIgnore;
}

uint32_t CFG_PrecommitProc(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_WAIT_MSG_BUF *pstContext,
                           CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_ConfigConflictProc4Commit(uiLrID, uiVrID, usSessionId, pstLocal))
        return Fail(uiRet, "ConfigConflict");
    if (!DEP_GetSessionCB(usSessionId))
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    if (uint32_t uiRet = CFG_VsChangeLsConfigProc(uiLrID, uiVrID, pstLocal))
        return Fail(uiRet, "VsChangeLs");
    if (uint32_t uiRet = CFG_SetSessionSaveCheckPoint(usSessionId, CFG_IsCommitHasCkpLabel(pstContext->pMsg), pstLocal))
        return Fail(uiRet, "SetSession");

    uint32_t uiSave = CFG_SaveCkpOnCommit(usSessionId, pstContext, pstLocal);
    if (uiSave == CFG_ERR_SAVE_CKP) {
        CFG_DEBUG("Begin Save Ckp On Commit!\r\n");
        return uiSave;
    }
    if (uiSave == CFG_ERR_PARA_NULLPTR)
        return uiSave;
    // A trial without a way back must not begin. A missing base checkpoint stops nobody.
    if (uiSave != CFG_ERR_BASE && (CommitContext(pstContext)->uiCkpFlags & CFG_COMMITCKP_TESTRUN))
        return Fail(CFG_ERR_TESTRUN_START_FAILED, "SaveCkp");

    CFG_InitBeginCreateDepositoryTime(CommitContext(pstContext), pstLocal);
    uint32_t uiRet = AskStandby(CFG_BAKEVT_CREATE_DEP, *pstContext, pstLocal);
    return CFG_IsBackupRefused(uiRet) ? uiRet : CFG_OK; // else the event's notify has carried the commit on
}

uint32_t CFG_PrecommitTerRspOnCheck(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstMsg");
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_FindCommit(pstMsg, &uiLrID, &uiVrID, &pstContext, pstLocal))
        return uiRet;
    PerfEnd(pstLocal, CFG_PERF_COMMIT_CHECK);
    CFG_GetPreCommitEcmTime(CommitContext(pstContext), pstLocal);
    uint16_t usSessionId = pstContext->usSessionId;

    uint32_t uiRet = CFG_ParseCommitCheckResult(pstMsg, pstContext, pstLocal);
    if (!uiRet)
        uiRet = CFG_PrecommitProc(uiLrID, uiVrID, usSessionId, pstContext, pstLocal);
    if (!uiRet || uiRet == CFG_ERR_SAVE_CKP) {
        uint32_t uiSsnType = 0;
        DEP_SessionGetSsnTypeBySessId(usSessionId, &uiSsnType);
        CFG_DEBUG("[CFG_PrecommitTerRspOnPrecommit]uiSsnType=%u.\r\n", uiSsnType);
        if ((uiSsnType & CFG_SSN_TYPE_KIND_MASK) == CFG_SSN_KIND_SYNC_VS)
            CFG_DestructSycLrObjNode(pstLocal);
        return CFG_OK;
    }
    Fail(uiRet, "PrecommitTer");
    CFG_CommitAbnormalEndBeforeAdmEffect(pstContext, uiRet, CFG_INFO_COMMIT_CHECK, 0, ppstRsp, pstLocal);
    return uiRet;
}

uint32_t CFG_PrecommitTerRspOnPreDistAppCes(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return GoOnAfterGroup(pstMsg, CFG_COMMIT_STAGE_UOI, CFG_GetPreCommitDistEcmTime, CFG_INFO_DIST_CES, "ces", pstLocal,
                          ppstRsp);
}

uint32_t CFG_PrecommitTerRspOnPreDistAppUoi(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return GoOnAfterGroup(pstMsg, CFG_COMMIT_STAGE_EFFECT, CFG_GetPreCommitDistUoiTime, CFG_INFO_DIST_UOI, "uoi",
                          pstLocal, ppstRsp);
}

uint32_t CFG_PrecommitEndNoRECORD(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstMsgContext");
    return CFG_EndStandbyDepository(pstContext, uiResult, pstLocal);
}

uint32_t CFG_CreateCommRspMsgOnPrecommit(const DMS_MSG *pstMsg, uint32_t uiResult, uint32_t uiVrID,
                                         uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_INFOCODE_PARAS stParas{};
    if (uiResult == CFG_INFO_USER_LOCKED_BY_NAME)
        CFG_InfoCodeParas_InitByErrCodeForVs(&stParas, pstLocal->uiLrID, uiVrID, &uiResult, usSessionId, pstLocal);
    else if (uiResult == 0x801FAA)
        stParas.uiInfoCode = 31465;
    else if (uiResult == 0x801FA9)
        stParas.uiInfoCode = 31464;
    CMF_InfoCodeParas_BuildInfoCode(&stParas, pstLocal);
    return CFG_CreateCommRspMsg(pstMsg, uiResult, pstLocal, ppstRsp);
}
