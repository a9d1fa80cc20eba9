/*
 * Answers a reader that fetches the configuration of its domains in two steps. The first block of
 * the request decides the step: begin checks the component's state, switches on the keeping of
 * differences, picks the ECM for the session and replies with a result and one block per domain;
 * end updates the session's active domain and closes the run. ucFullSync and usFullSyncSsnId are
 * the shared state: begin sets them, and EndFullSyncOf clears them for the session that owns them.
 * Refusals travel inside the reply, while the return value tells whether a reply could be made.
 */
#include "ha/smoothing/full_sync.h"

#include <vector>

#include "backup/tell_standby.h"
#include "checkpoint/difference/difference_request.h"
#include "debug/trace/mass_log.h"
#include "frame/entry/component_machine.h"
#include "frame/entry/session_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/information_code.h"
#include "frame/message/response.h"
#include "frame/peer/peer_selection.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "vs/description.h"

namespace
{

constexpr uint32_t OWN_LOCATION = 1, SERVICE_ECM = 9, SERVICE_ECM_MULTI = 13000;

// Packed because CFG_CreateFullSyncBeginRsp copies it byte for byte to the start of the reply's
// body. The domain blocks follow at offset 12, so padding would shift them for the reader.
struct __attribute__((packed)) BEGIN_BLOCK {
    CFG_CFGI_BLOCK stHead;
    CFG_CFGI_RESULT stResult;
};
static_assert(sizeof(BEGIN_BLOCK) == 12);

uint16_t FirstBlockType(const DMS_MSG *pstMsg)
{
    // The cursor starts as null, which asks for the first block. A request without a block gives
    // 0, which is neither 61 nor 62, so CFG_FullConfigSyncOrgReqOnNormal refuses it as an invalid
    // operation.
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    return CFG_GetNextBlock(pstMsg, &pstBlock) == CFG_OK && pstBlock ? pstBlock->usType : 0;
}

bool IsRestored(uint16_t usCompState)
{
    switch (usCompState) {
    case CFG_COMP_STATE_FIRST_BUILDRUN_WAIT:
    case CFG_COMP_STATE_SWITCH_DBMS_DATA_READY_WAIT:
    case CFG_COMP_STATE_DATA_READY:
    case CFG_COMP_STATE_SYSTEM_INIT_READY_AUTOEXEC_WAIT:
    case CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU:
        return true;
    default:
        return false;
    }
}

// From now on commits keep their differences, for those who follow the configuration.
void KeepDifferences(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal->SynCfgIdConfigFlag)
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", 0,
                    "FullConfigSync and change the SynCfgIdConfigFlag from false to true.");
    pstLocal->SynCfgIdConfigFlag = 1;
    TellStandby(CFG_BAKEVT_POINT_FLAG, nullptr, pstLocal);
}

uint32_t ChooseEcm(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // A policy that cannot be read counts as 1, even if the failed call has written to uiChoose. A
    // policy of 0 leads to the fixed ECM instead, whose service number depends on
    // g_bEcmMultiInstance.
    uint32_t uiChoose = 1;
    if (CFG_GetCfgPolicyByType(&uiChoose, CFG_POLICY_CHOOSE_ECM, pstLocal))
        uiChoose = 1;
    if (uiChoose)
        return CFG_ECMSLT_Select(usSessionId, CFG_CFGI_FULL_SYNC, pstLocal);
    return CFG_GetComponetIDBySvcType(PLT_TYPE_ECM, OWN_LOCATION,
                                      g_bEcmMultiInstance ? SERVICE_ECM_MULTI : SERVICE_ECM);
}

// The domains whose configuration the session has to read.
uint32_t DomainsOf(uint16_t usSessionId, std::vector<CFG_DIFF_DOMAIN_BLOCK> &domains, CFG_LOCAL_DATA *pstLocal)
{
    auto Add = [&](uint32_t uiLrID, uint32_t uiVrID) {
        CFG_AddDomainBlock(&domains.emplace_back(), uiLrID, uiVrID, pstLocal);
    };
    uint32_t uiLrID = 0, uiVrID = 0, uiRet = CFG_ERR_SESSION_IS_NOT_EXIST;
    if (const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId))
        uiRet = DEP_SessionGetActiveLrVrId(pstSession, &uiLrID, &uiVrID);
    if (uiRet)
        Fail(uiRet, "DepGetActive");
    // The session's uiVrID chooses the list. With 0 it gets the attached domains: if two of three
    // in stVrList are attached, that makes two blocks. With the number of a detached domain it
    // gets that one alone; another number is an invalid parameter. An error does not stop the
    // reply but goes into its result block.
    const bool bDetached = uiVrID && CFG_VsModeGet(uiLrID, uiVrID, pstLocal) == CFG_VS_MODE_DETACHED;
    if (uiVrID && !bDetached)
        uiRet = Fail(CFG_ERR_PARA_INVALID, "VsModeGet");
    if (bDetached)
        Add(uiLrID, uiVrID);
    else
        for (const CFG_VR_CTRL_CB &stDomain : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
            if (stDomain.uiVsMode == CFG_VS_MODE_ATTACHED)
                Add(stDomain.uiLrID, stDomain.uiVrID);
    return uiRet;
}

} // namespace

uint32_t CFG_MsgFullConfigSyncProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_ScheduleSsnFsm(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_FullConfigSyncOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId, usStep = FirstBlockType(pstMsg);
    if (usStep == CFG_BLOCK_FULLSYNC_END) {
        CFG_DEBUG("\r\n[NCA_SYN_FULL] TLV_CFGI_SYN_CFGID_CONFIG_END: uiSession %u\r\n", usSessionId);
        return CFG_FullConfigSyncEnd(pstMsg, pstLocal, ppstRsp);
    }
    if (usStep != CFG_BLOCK_FULLSYNC_BEGIN)
        return CFG_CreateFullSyncRsp(pstMsg, Fail(CFG_ERR_OP_TYPE_INVALID, "pstBlockHeader"), pstLocal, ppstRsp);
    CFG_DEBUG("\r\n[NCA_SYN_FULL] TLV_CFGI_SYN_CFGID_CONFIG_BEGIN: usSession %u\r\n", usSessionId);
    // The end above is taken whatever the state, a begin only in those of IsRestored.
    // KeepDifferences comes after this check, so a refused begin switches nothing on, and before
    // the reply, so commits made while the reader fetches already keep their differences.
    if (!IsRestored(pstLocal->CompState))
        return CFG_CreateFullSyncRsp(pstMsg, CFG_ERR_SYSTEM_NOT_READY, pstLocal, ppstRsp);
    KeepDifferences(pstLocal);
    return CFG_FullConfigSyncBegin(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_FullConfigSyncOrgReqOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    return CFG_CreateFullSyncRsp(pstMsg, CFG_ERR_FULLSYNC_ON_FAILOVER, pstLocal, ppstRsp);
}

uint32_t CFG_FullConfigSyncBegin(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    Report(CFG_ECMSLT_AddSession(usSessionId, ChooseEcm(usSessionId, pstLocal), pstLocal), "AddSession");
    // The last begin wins: if session 7 begins and then session 9, usFullSyncSsnId is 9, the end
    // of 7 leaves ucFullSync at 1 and the end of 9 clears it.
    pstLocal->ucFullSync = 1;
    pstLocal->stHa.usFullSyncSsnId = usSessionId;
    return CFG_CreateFullSyncBeginRsp(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_FullConfigSyncEnd(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    const uint32_t uiRet = DEP_SessionUpdateActiveVrToDomainVr(usSessionId, pstLocal);
    // A failed update is answered with its code but does not stop the rest, or ucFullSync would
    // stay set after the reader has finished.
    if (uiRet)
        Fail(uiRet, "UpdateActive");
    CFG_ECMSLT_DeleteSession(usSessionId, 0, pstLocal);
    EndFullSyncOf(usSessionId, pstLocal);
    return CFG_CreateFullSyncRsp(pstMsg, uiRet, pstLocal, ppstRsp);
}

void EndFullSyncOf(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->stHa.usFullSyncSsnId != usSessionId)
        return;
    pstLocal->stHa.usFullSyncSsnId = CFG_SESSION_NONE;
    pstLocal->ucFullSync = 0;
}

uint32_t CFG_CreateFullSyncBeginRsp(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    std::vector<CFG_DIFF_DOMAIN_BLOCK> domains;
    BEGIN_BLOCK stBegin{{FirstBlockType(pstMsg), sizeof(CFG_CFGI_RESULT)}, {}};
    // Fills the vector, so it must run before the length is taken. For three domains the body is
    // 12 bytes plus three domain blocks, and usBlockNum is 4, as the result block counts too.
    stBegin.stResult.uiRetCode = DomainsOf(CfgiHead(pstMsg)->usSessionId, domains, pstLocal);
    const auto uiDomainLen = static_cast<uint32_t>(domains.size() * sizeof(domains[0]));
    const uint32_t uiOwner = CFG_CommMsgSendIdGet(pstMsg);
    Msg rsp(CFG_CreateRspMsg(&uiOwner, pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, sizeof(stBegin) + uiDomainLen, pstLocal));
    if (!rsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
    auto *pucBody = reinterpret_cast<uint8_t *>(CfgiHead(rsp.get()) + 1);
    memcpy(pucBody, &stBegin, sizeof(stBegin));
    // An empty vector may give a null data pointer, which memcpy must not get even for zero bytes.
    if (uiDomainLen)
        memcpy(pucBody + sizeof(stBegin), domains.data(), uiDomainLen);
    CfgiHead(rsp.get())->usBlockNum = static_cast<uint16_t>(domains.size() + 1);
    DEP_VsSyncDiffConfigIDInit2AllVs(pstLocal->uiLrID);
    *ppstRsp = rsp.release();
    return CFG_OK;
}

uint32_t CFG_CreateFullSyncRsp(DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    DMS_MSG *pstRsp = CFG_CreateRspMsgTakeInfoCode(pstReq, CFG_MSGTRANS_TYPE_TER_RSP, uiRet, pstLocal);
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    if (!pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
    // The reply's block takes the type of the request's first block, for instance 62 for an end,
    // so the reader sees which step the result belongs to.
    if (CFG_GetNextBlock(pstRsp, &pstBlock) == CFG_OK && pstBlock)
        pstBlock->usType = FirstBlockType(pstReq);
    *ppstRsp = pstRsp;
    return CFG_OK;
}
