#include "query/buildrun.h"

#include <algorithm>
#include <iterator>

#include "checkpoint/control_block.h"
#include "commit/edit/template_edit.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/response.h"
#include "frame/peer/peer_selection.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "ha/smoothing/specific_sync.h"
#include "platform/model/result_table.h"
#include "query/difference_sync.h"
#include "query/file_query.h"
#include "query/query_data.h"
#include "query/temporary_database.h"
#include "query/text_reader.h"
#include "session/delete_session.h"
#include "session/session.h"

namespace
{

constexpr uint32_t OPERATION_OFFSET = sizeof(CFG_CFGI_MSG_HDR); // the type of the first block
constexpr uint32_t QUERY_TYPE_OFFSET = 180;
constexpr uint16_t FLAG_LAST_ANSWER = 0x0200;

enum class Step { None, Start, Next, End, Script };

Step StepOf(uint16_t usOperation)
{
    switch (usOperation) {
    case 79:
    case 96:
    case 110:
        return Step::Start;
    case 37:
    case CFG_BLOCK_CANCEL:
    case 85:
    case 98:
        return Step::Next;
    case 80:
    case 97:
    case 111:
        return Step::End;
    case 81:
    case 86:
    case 155:
    case 156:
        return Step::Script;
    default:
        return Step::None;
    }
}

// The agent learns the result; the caller gets it back unless there is no answer.
uint32_t Answer(const DMS_MSG *pstReq, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiRet = CFG_CreateBuildrunConfigRsp(pstReq, uiResult, pstLocal, ppstRsp);
    return uiRet ? Fail(uiRet, "BuildrunRsp") : uiResult;
}

// A request's context, and the queue in which it waits.
struct Waiting {
    uint16_t usQueueID = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;

    uint32_t Find(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, bool bByType = true)
    {
        uint32_t uiLrID = 0, uiVrID = 0;
        auto pfnFind = bByType ? CFG_GetMsgContextAllByType : CFG_GetMsgContextAll;
        return pfnFind(pstMsg, pstLocal, &usQueueID, &uiLrID, &uiVrID, &pstContext);
    }
    void Delete(CFG_LOCAL_DATA *pstLocal) { CFG_DeleteMsgFromQueueByContext(usQueueID, pstContext, pstLocal); }
};

// To the ECM that has this query already, or from now on.
uint32_t SendToEcm(const DMS_MSG *pstMsg, const char *szNote, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    const uint32_t uiTransNo = MsgTransNo(pstMsg);
    const uint32_t uiEcm = CFG_ECMSLT_SelectByTrans(usSessionId, uiTransNo, CFG_CFGI_BUILDRUN, pstLocal);
    Note(szNote, uiEcm);
    if (uint32_t uiRet = CFG_ECMSLT_AddTrans(usSessionId, uiTransNo, uiEcm, pstLocal))
        return Fail(uiRet, "AddTrans");
    return Report(CFG_MsgTransfer(pstLocal->ThisCid, uiEcm, pstMsg, pstLocal), "MsgTransfer");
}

// ---- Start -----------------------------------------------------------------------------------------

uint32_t Prepare(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_MSG_HANDLER pfnReady = nullptr;
    CFG_GetBuildrunProcFunc(BuildrunTypeOf(pstMsg), &pfnReady, nullptr);
    if (pfnReady)
        return pfnReady(pstMsg, pstLocal, ppstRsp);
    Fail(CFG_ERR_PARA_INVALID, "ucQueryType");
    return Fail(CFG_ERR_PARA_INVALID, "StartBuildRun");
}

// ---- The next part ---------------------------------------------------------------------------------

uint32_t TellFile(const DMS_MSG *pstMsg, const CFG_QUERY_CFG_HANDLE *pstHandle, Waiting &stWaiting,
                  CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (BuildrunOperationOf(pstMsg) == CFG_BLOCK_CANCEL)
        return Answer(pstMsg, CFG_OK, pstLocal, ppstRsp);
    char szText[CFG_QUERY_TEXT_SIZE] = "";
    uint32_t uiSize = sizeof(szText), uiEnd = 0;
    if (uint32_t uiRet =
            CFG_ReadQueryConfigHandle(pstHandle, stWaiting.pstContext->usSessionId, szText, &uiSize, &uiEnd, pstLocal))
        return Answer(pstMsg, Fail(uiRet, "GetTxtContext"), pstLocal, ppstRsp);
    const uint32_t uiLen = uiSize ? uiSize - 1 : 0;
    uint32_t uiRet = CFG_CreateQueryTxtFileConfigRsp(pstMsg, uiEnd, szText, uiLen, CFG_OK, pstLocal, ppstRsp);
    if (uiEnd)
        stWaiting.Delete(pstLocal);
    return uiRet ? Fail(uiRet, "CreateQuery") : CFG_OK;
}

// ---- The end ---------------------------------------------------------------------------------------

uint32_t GiveUpSource(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_BUILDRUN_OVER_FN *pfnOver = nullptr;
    CFG_GetBuildrunProcFunc(BuildrunTypeOf(pstContext->pMsg), nullptr, &pfnOver);
    if (!pfnOver)
        return Answer(pstContext->pMsg, CFG_ERR_PARA_INVALID, pstLocal, ppstRsp);
    return Report(pfnOver(pstContext, pstLocal, ppstRsp), "EndBuildRun");
}

} // namespace

bool IsBuildrunScript(uint16_t usOperation)
{
    return StepOf(usOperation) == Step::Script;
}

uint16_t BuildrunOperationOf(const DMS_MSG *pstMsg)
{
    return MsgField<uint16_t>(pstMsg, OPERATION_OFFSET);
}

uint8_t BuildrunTypeOf(const DMS_MSG *pstReq)
{
    return MsgField<uint8_t>(pstReq, QUERY_TYPE_OFFSET);
}

bool IsCommitting(uint16_t usSessionId)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    return pstSession && CFG_SsnStateIsOneOf(pstSession->usState, CFG_SSN_STATES_COMMIT);
}

const CFG_BUILDRUN_PROC_ROW g_astBuildrunProcFuncTbl[11] = {
    {1, 0, CFG_QueryDbConfigReady, CFG_QueryDbConfigOver},
    {2, 0, CFG_QueryDbConfigReady, CFG_QueryDbConfigOver},
    {4, 0, CFG_QueryDbConfigReady, CFG_QueryDbConfigOver},
    {5, 0, CFG_QueryDbConfigReady, CFG_QueryDbConfigOver},
    {6, 0, CFG_QueryDbConfigReady, CFG_QueryDbConfigOver},
    {CFG_BUILDRUN_NEXT_STARTUP, 0, CFG_QueryFileConfigReady, CFG_QueryFileConfigOver},
    {CFG_BUILDRUN_FILE, 0, CFG_QueryFileConfigReady, CFG_QueryFileConfigOver},
    {CFG_BUILDRUN_CURR_STARTUP, 0, CFG_QueryFileConfigReady, CFG_QueryFileConfigOver},
    {CFG_BUILDRUN_UNCOMMITTED, 0, CFG_QueryUnCommitedConfigReady, CFG_QueryUnCommitedConfigOver},
    {CFG_BUILDRUN_INCR_SYNC, 0, CFG_SynCfgDiffConfigReady, CFG_QuerySynCfgDiffConfigOver},
    {CFG_BUILDRUN_SPECIFIC_SYNC, 0, CFG_QuerySpecificUnCommitedConfigReady, CFG_QuerySpecificUnCommitedConfigOver},
};

void CFG_GetBuildrunProcFunc(uint32_t uiQueryType, CFG_MSG_HANDLER *ppfnReady, CFG_BUILDRUN_OVER_FN **ppfnOver)
{
    const auto *pstRow =
        std::ranges::find(g_astBuildrunProcFuncTbl, uiQueryType & 0xFF, &CFG_BUILDRUN_PROC_ROW::uiQueryType);
    if (pstRow == std::end(g_astBuildrunProcFuncTbl))
        return;
    if (ppfnReady)
        *ppfnReady = pstRow->pfnReady;
    if (ppfnOver)
        *ppfnOver = pstRow->pfnOver;
}

// ---- Rows of the session machine

uint32_t CFG_BuildRunOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "BuildRun");
    switch (StepOf(BuildrunOperationOf(pstMsg))) {
    case Step::Start:
        return CFG_StartBuildRun(pstMsg, pstLocal, ppstRsp);
    case Step::Next:
        return CFG_ProcessBuildRun(pstMsg, pstLocal, ppstRsp);
    case Step::End: {
        uint32_t uiRet = CFG_EndBuildRun(pstMsg, pstLocal, ppstRsp);
        if (*ppstRsp)
            CfgiHead(*ppstRsp)->usFlag |= FLAG_LAST_ANSWER;
        return uiRet;
    }
    case Step::Script:
        return CFG_ProcessBuildRunScript(pstMsg, pstLocal, ppstRsp);
    case Step::None:
        break;
    }
    return Answer(pstMsg, Fail(CFG_ERR_OP_TYPE_INVALID, "ProcessBuild"), pstLocal, ppstRsp);
}

uint32_t CFG_BuildRunOrgReqOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "BuildRun");
    return Answer(pstMsg, CFG_ERR_SESSION_IS_FAILOVER, pstLocal, ppstRsp);
}

// An ECM's answer to the agent. The context stays until the agent ends the query.
uint32_t CFG_BuildRunMidRspOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "BuildRun");
    // The DBMS answers edits, whose requests are of another type.
    const bool bFromEcm = CFG_IsEcmPid(CFG_CommMsgSendIdGet(pstMsg), 1, pstLocal);
    Waiting stWaiting;
    if (uint32_t uiRet = stWaiting.Find(pstMsg, pstLocal, bFromEcm)) {
        Note("Cfg process mid rsp buildrun, failed to find msgcontext");
        return Fail(uiRet, "GetMsgContex");
    }
    const CFG_WAIT_MSG_BUF &stContext = *stWaiting.pstContext;
    if (stContext.usMsgType == CFG_CFGI_EDIT_CONFIG || stContext.usMsgType == CFG_CFGI_DISCARD_EDIT)
        return CFG_GenCDBBdrRspProc(pstMsg, pstLocal, ppstRsp);
    const uint32_t uiAgent = CFG_CommMsgSendIdGet(stContext.pMsg);
    Note("Cfg process rsp buildrun, transfer mid rsp", uiAgent);
    return Report(CFG_MsgTransfer(CFG_CommMsgRecvIdGet(stContext.pMsg), uiAgent, pstMsg, pstLocal), "MsgTransfer");
}

extern "C" {
#define SAME_AS(szHandler) __attribute__((alias(szHandler)))
CFG_MSG_FN CFG_QueryStartupConfigOrgReqOnNormal SAME_AS("CFG_BuildRunOrgReqOnNormal");
CFG_MSG_FN CFG_QueryUncommitedConfigOrgReqOnNormal SAME_AS("CFG_BuildRunOrgReqOnNormal");
CFG_MSG_FN CFG_SynCfgDiffConfigOrgReqOnNormal SAME_AS("CFG_BuildRunOrgReqOnNormal");

CFG_MSG_FN CFG_BuildRunMidReqOnNormal SAME_AS("CFG_ProcessBuildRun");
CFG_MSG_FN CFG_QueryStartupConfigMidReqOnNormal SAME_AS("CFG_ProcessBuildRun");

CFG_MSG_FN CFG_BuildRunTerRspOnNormal SAME_AS("CFG_BuildRunMidRspOnNormal");
CFG_MSG_FN CFG_BuildRunMidRspOnFailOver SAME_AS("CFG_BuildRunMidRspOnNormal");
CFG_MSG_FN CFG_BuildRunTerRspOnFailOver SAME_AS("CFG_BuildRunMidRspOnNormal");
CFG_MSG_FN CFG_QueryStartupConfigMidRspOnNormal SAME_AS("CFG_BuildRunMidRspOnNormal");
CFG_MSG_FN CFG_QueryStartupConfigTerRspOnNormal SAME_AS("CFG_BuildRunMidRspOnNormal");
CFG_MSG_FN CFG_QueryStartupConfigMidRspOnFailOver SAME_AS("CFG_BuildRunMidRspOnNormal");
CFG_MSG_FN CFG_QueryStartupConfigTerRspOnFailOver SAME_AS("CFG_BuildRunMidRspOnNormal");

CFG_MSG_FN CFG_BuildRunMidReqOnFailOver SAME_AS("CFG_BuildRunOrgReqOnFailOver");
CFG_MSG_FN CFG_QueryStartupConfigOrgReqOnFailOver SAME_AS("CFG_BuildRunOrgReqOnFailOver");
CFG_MSG_FN CFG_QueryStartupConfigMidReqOnFailOver SAME_AS("CFG_BuildRunOrgReqOnFailOver");
CFG_MSG_FN CFG_QueryUncommitedConfigOrgReqOnFailOver SAME_AS("CFG_BuildRunOrgReqOnFailOver");
CFG_MSG_FN CFG_SynCfgDiffConfigOrgReqOnFailOver SAME_AS("CFG_BuildRunOrgReqOnFailOver");
#undef SAME_AS
} // extern "C"

// ---- Steps

uint32_t CFG_StartBuildRun(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_GetMsgSysEnv(pstMsg, &uiLrID, &uiVrID, &usSessionId, pstLocal))
        return Answer(pstMsg, Fail(uiRet, "GetMsgSysEnv"), pstLocal, ppstRsp);
    Waiting stWaiting;
    if (stWaiting.Find(pstMsg, pstLocal) == CFG_OK) { // the agent begins anew
        CFG_DealwithCurrentTaskOnQuery(stWaiting.pstContext, pstLocal);
        stWaiting.Delete(pstLocal);
    }
    if (uint32_t uiRet = CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &stWaiting.usQueueID))
        return Answer(pstMsg, Fail(uiRet, "GetWaitQueue"), pstLocal, ppstRsp);
    if (uint32_t uiRet =
            CFG_Insert2Queue(pstMsg, pstLocal, stWaiting.usQueueID, CFG_QUERY_WAIT_MS, &stWaiting.pstContext))
        return Answer(pstMsg, Fail(uiRet, "Insert2Queue"), pstLocal, ppstRsp);
    stWaiting.pstContext->pUserData = nullptr;
    stWaiting.pstContext->pfnDestroy = nullptr;

    uint32_t uiRet = Prepare(pstMsg, pstLocal, ppstRsp);
    if (uiRet == CFG_OK)
        return CFG_OK;
    CFG_PrintAgingChkPointInfo(uiVrID, BuildrunTypeOf(pstMsg), uiRet);
    if (!*ppstRsp)
        Answer(pstMsg, uiRet, pstLocal, ppstRsp);
    stWaiting.Delete(pstLocal);
    return uiRet;
}

uint32_t CFG_ProcessBuildRun(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "ProcessBuildRun");
    Waiting stWaiting;
    if (uint32_t uiRet = stWaiting.Find(pstMsg, pstLocal))
        return Answer(pstMsg, Fail(uiRet, "GetMsgContext"), pstLocal, ppstRsp);
    if (const auto *pstHandle = DataOf<CFG_QUERY_CFG_HANDLE>(stWaiting.pstContext, CFG_FreeQueryConfigHandle))
        return TellFile(pstMsg, pstHandle, stWaiting, pstLocal, ppstRsp);
    uint32_t uiRet = SendToEcm(pstMsg, "Cfg process buildrun, transfer req to ecm", pstLocal);
    return uiRet ? Answer(pstMsg, uiRet, pstLocal, ppstRsp) : CFG_OK;
}

uint32_t CFG_EndBuildRun(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Note("Entry cfg end buildrun ");
    Waiting stWaiting;
    if (uint32_t uiRet = stWaiting.Find(pstMsg, pstLocal)) {
        Fail(uiRet, "GetMsgContext");
        Note("Cfg end buildrun, not find msgcontext ");
        return Answer(pstMsg, CFG_OK, pstLocal, ppstRsp);
    }
    const uint16_t usOperation = BuildrunOperationOf(stWaiting.pstContext->pMsg);
    uint32_t uiRet = CFG_OK;
    if (IsBuildrunScript(usOperation))
        Note("Cfg end buildrun, delete msgcontext", usOperation);
    else
        uiRet = GiveUpSource(stWaiting.pstContext, pstLocal, ppstRsp);
    stWaiting.Delete(pstLocal);
    return uiRet;
}

uint32_t CFG_ProcessBuildRunScript(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Waiting stWaiting;
    uint32_t uiRet = CFG_GetWaitQueueIDByMsg(CfgiHead(pstMsg)->usSessionId, pstLocal, &stWaiting.usQueueID);
    if (uiRet)
        Fail(uiRet, "GetWaitQueue");
    else if ((uiRet =
                  CFG_Insert2Queue(pstMsg, pstLocal, stWaiting.usQueueID, CFG_QUERY_WAIT_MS, &stWaiting.pstContext)))
        Fail(uiRet, "Insert2Queue");
    else if ((uiRet = SendToEcm(pstMsg, "Cfg process buildrun script, send req to ecm", pstLocal)))
        stWaiting.Delete(pstLocal);
    if (uiRet)
        CFG_CreateQueryDataRsp(pstMsg, uiRet, pstLocal, ppstRsp);
    return uiRet;
}

uint32_t CFG_CreateBuildrunConfigRsp(const DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "BuildrunConfigRsp");
    *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstReq, CFG_MSGTRANS_TYPE_TER_RSP, uiRet, pstLocal);
    return *ppstRsp ? CFG_OK : Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
}

// ---- The running database: an ECM reads it, nothing is to be prepared

uint32_t CFG_QueryDbConfigReady(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_CreateBuildrunConfigRsp(pstMsg, CFG_OK, pstLocal, ppstRsp);
}

uint32_t CFG_QueryDbConfigOver(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstContext");
    return CFG_CreateBuildrunConfigRsp(pstContext->pMsg, CFG_OK, pstLocal, ppstRsp);
}

// ---- The session's uncommitted changes

uint32_t CFG_QueryUnCommitedConfigReady(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryUnCommited");
    char szName[CFG_TDB_NAME_LEN] = "";
    uint16_t usSessionId = CFG_SESSION_NONE;
    uint32_t uiTdbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_CreateTdb(pstMsg, pstLocal, szName, &usSessionId, &uiTdbId))
        return Fail(uiRet, "CreateTdb");
    if (uint32_t uiRet = CMF_DiffDB_InitForPreview(uiTdbId, usSessionId, pstLocal))
        return Fail(uiRet, "InitForP");
    if (!IsCommitting(usSessionId)) // the answer names the virtual systems that differ
        Report(PLT_DmBuildResult(usSessionId), "BuildResult");
    return CFG_CreateQueryUnCommitedConfigReadyRsp(pstMsg, uiTdbId, CFG_OK, pstLocal, ppstRsp);
}

uint32_t CFG_QueryUnCommitedConfigOver(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstContext || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryUnCommited");
    const uint16_t usSessionId = pstContext->usSessionId;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "IncrSync end. SsnID: %u", usSessionId);
    CFG_DEBUG("[INCR_SYN] End SessionId %d \r\n", usSessionId);
    Report(DEP_SessionUpdateActiveVrToDomainVr(usSessionId, pstLocal), "DepUpdateActive");
    const uint32_t uiCleared = IsCommitting(usSessionId) ? CFG_OK : CMF_ClearLsCfgRsltSeqTab(usSessionId, pstLocal);
    if (uiCleared)
        Fail(uiCleared, "ClearLsCfg");
    return Report(CFG_CreateBuildrunConfigRsp(pstContext->pMsg, uiCleared, pstLocal, ppstRsp), "CreateBuild");
}

// ---- Diagnosis

void CFG_PrintAgingChkPointInfo(uint32_t uiVrID, uint32_t uiQueryType, uint32_t uiRet)
{
    if ((uiQueryType & 0xFF) != CFG_BUILDRUN_INCR_SYNC)
        return;
    const CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(0, uiVrID);
    if (!pstVs || !pstVs->uiNeedAging)
        return;
    uint16_t usTblId = 0;
    uint32_t uiNum = 0;
    const uint32_t uiDbId = g_pstCfgThis->uiDepDbId;
    if (MIM_LIB_RealGetCkpinfoTblId(uiVrID, uiDbId, &usTblId, g_pstCfgThis) == CFG_OK)
        CMF_TPC_GetRecordNum(uiDbId, usTblId, &uiNum);
    CMF_Diag(g_pstCfgThis->ThisCid, uiRet,
             "GetAgingPointForVs point:%u need aging, vrId:%u, ckpRecNum:%u, vsMemSize=%u.", pstVs->uiAgingPoint,
             uiVrID, uiNum, static_cast<uint32_t>(uiNum * sizeof(MIM_CKP_INFO)));
}
