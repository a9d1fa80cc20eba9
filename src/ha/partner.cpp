// The partners as the component knows them: the places of the ECMs with their states, what the
// framework is asked to tell about each, and the tool agents that are up.
#include "ha/partner.h"

#include <algorithm>
#include <cstdio>

#include "debug/registration.h"
#include "debug/system_box.h"
#include "frame/failure.h"
#include "frame/message/own_request.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "frame/time/named_timer.h"
#include "ha/role/self_failure.h"
#include "platform/log/box.h"

namespace
{

constexpr uint32_t VECTOR_SIZE = 32;
constexpr uint32_t RULE_ECM_READY_MS = 5000;

// Progress marks within the one startup node CFG_STARTUP_NODE_PARTNERS; each is set just before
// its subscriptions are made, not after they have succeeded.
enum PerfStep : uint32_t { DBMS_SUBSCRIBED = 0, ECM_SUBSCRIBED = 3, ADM_SUBSCRIBED = 6 };

constexpr uint32_t BOX_RECORDS = 19;

// Records as configuration brings them: a deployed component, and a rule of forwarding.
struct DeployedComponent {
    uint32_t uiCid, uiCompType, uiInstance, uiPid, auiPlace[5];
};
// Four single words and five of place make nine, 36 bytes in all. The records are read through a
// cast pointer, so a change of layout must stop the build.
static_assert(sizeof(DeployedComponent) == 36);
#pragma pack(push, 1)
struct EcmRule {
    uint64_t ullKey;
    uint32_t uiCid;
    uint32_t uiAgentCompType;
    uint8_t ucEnabled;
    uint8_t ucMarker; // only this one value is a rule of ours
};
#pragma pack(pop)
// Eight bytes of key, two words of four and the enabled byte put the marker at 17. A field
// inserted before it would make the cast in CFG_RestoreEcmRuleEx read the wrong byte.
static_assert(offsetof(EcmRule, uiCid) == 8 && offsetof(EcmRule, ucMarker) == 17);
constexpr uint8_t RULE_MARKER = 255;

// A uiCid of 0 marks a free slot, so a search for 0 must give null and not the first free place.
CFG_ECM_SLOT *FindEcm(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_ECM_SLOT &stSlot : pstLocal->stHa.astEcmSlot)
        if (uiCid && stSlot.uiCid == uiCid)
            return &stSlot;
    return nullptr;
}

// Free slots count as needing nothing, which lets callers run over the whole array without a check
// of their own.
bool NeedsNoRequest(const CFG_ECM_SLOT &stSlot)
{
    return !stSlot.uiCid || stSlot.inactive || stSlot.uiState == CFG_ECM_DATA_READY;
}

// The debug entry is made before the framework is asked, so a refused subscription has one too.
// CFG_UnSubscribeCompStatus updates it by the same type and uiCid.
uint32_t Subscribe(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    CMF_InsertDebugInfo(CFG_DBG_TYPE_SUBSCRIPTION, nullptr, pstLocal->ThisCid, uiCid);
    return HAF_Subscribe(pstLocal->ThisCid, PLT_SUBSCRIBE_STATUS, 1, &uiCid);
}

// Swallows the result after reporting it, so that a loop goes on to the next partner when one
// fails.
void SubscribeOrReport(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = Subscribe(uiCid, pstLocal))
        CFG_ReportFailure4CompSubscribe(uiCid, uiRet, pstLocal);
}

// The ADMs that will be waited for: no more than the board has cores.
uint32_t AdmsToExpect(const DEP_PID_LIST &stList)
{
    constexpr uint32_t PLACES = std::size(decltype(PARALLEL_SELECTER::auiCid){});
    // The smallest of three limits wins: with 12 ADMs listed, 8 cores and at least 8 places in
    // auiCid, 8 are expected. The cast is needed because std::min takes a list of one type only.
    return std::min({static_cast<uint32_t>(stList.usCount), KEL_CpupCoreNumGet(), PLACES});
}

} // namespace

// Begins the table anew: dynamic ECMs restored earlier are lost as well. If the list can't be had,
// slots and states stay as they were.
uint32_t CFG_InitPartnerState(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t *puiList = nullptr;
    uint32_t uiNum = 0;
    if (uint32_t uiRet = CFG_GetParallelByCompType(CFG_COMP_TYPE_ECM, &puiList, &uiNum, pstLocal))
        return Fail(uiRet, "GetParallel");
    Block<uint32_t> list(puiList);
    if (!g_bEcmMultiInstance)
        uiNum = std::min(uiNum, 1u);
    // Runs over the slots and not over the list: places beyond uiNum are emptied, and ECMs beyond
    // CFG_ECM_MAX get no slot.
    for (uint32_t uiAt = 0; uiAt < CFG_ECM_MAX; ++uiAt) {
        CFG_ECM_SLOT &stSlot = pstLocal->stHa.astEcmSlot[uiAt];
        stSlot = {};
        if (uiAt < uiNum) {
            stSlot.uiCid = puiList[uiAt];
            CFG_DEBUG("CFG_InitPartnerState init ecm 0x%x", stSlot.uiCid);
        }
    }
    pstLocal->DbmsState = pstLocal->AdmState = pstLocal->CliState = 0;
    return CFG_OK;
}

// With uiStaticOnly set, a dynamic ECM is answered with false although it has a slot. NoteRequest
// asks in this way, so requests to dynamic ECMs are not noted there.
bool CFG_IsEcmPid(uint32_t uiCid, uint32_t uiStaticOnly, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ECM_SLOT *pstSlot = FindEcm(uiCid, pstLocal);
    if (pstSlot && !(uiStaticOnly && pstSlot->isDyn))
        return true;
    CFG_DEBUG("not expect ecm comp 0x%x shold be static %d", uiCid, uiStaticOnly);
    return false;
}

bool CFG_IsDynEcmComp(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ECM_SLOT *pstSlot = FindEcm(uiCid, pstLocal);
    return pstSlot && pstSlot->isDyn;
}

bool CFG_IsPartnerEcmInactive(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ECM_SLOT *pstSlot = FindEcm(uiCid, pstLocal);
    return pstSlot && pstSlot->inactive;
}

// A uiCid of 0 means every occupied slot that is not inactive. A named ECM is set even when
// inactive, which CFG_RestoreEcmRuleEx needs, since it sets the flag before the state. An unknown
// uiCid changes nothing and gives CFG_OK.
uint32_t CFG_SetEcmState(uint32_t uiCid, uint32_t uiState, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    for (CFG_ECM_SLOT &stSlot : pstLocal->stHa.astEcmSlot) {
        if (!stSlot.uiCid || (uiCid ? stSlot.uiCid != uiCid : stSlot.inactive != 0))
            continue;
        stSlot.uiState = uiState;
        CFG_DEBUG("set ecm 0x%x stat to %d", stSlot.uiCid, uiState);
        uiRet = CFG_ECMSLT_SetEcmStatus(stSlot.uiCid, uiState, pstLocal);
    }
    return uiRet;
}

void CFG_SetEcmInactiveFlag(uint32_t uiCid, uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_ECM_SLOT *pstSlot = FindEcm(uiCid, pstLocal)) {
        pstSlot->inactive = uiFlag;
        CFG_DEBUG("set ecm 0x%x inactive flag to %d", uiCid, uiFlag);
    }
}

// States are compared by rank, so a higher one satisfies too. An ECM without a slot counts as
// satisfied.
bool CFG_IsEcmStateSatisfied(uint32_t uiCid, uint32_t uiState, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ECM_SLOT *pstSlot = FindEcm(uiCid, pstLocal);
    return !pstSlot || pstSlot->uiState >= uiState;
}

// Dynamic ECMs hold nothing up here; inactive static ones are still compared by their state. With
// no ECM at all the answer is true.
bool CFG_IsAllEcmStateSatisfied(uint32_t uiState, CFG_LOCAL_DATA *pstLocal)
{
    return std::ranges::all_of(pstLocal->stHa.astEcmSlot, [=](const CFG_ECM_SLOT &stSlot) {
        return !stSlot.uiCid || stSlot.isDyn || stSlot.uiState >= uiState;
    });
}

// True exactly when CFG_NotifyEcmDataReady would send nothing, as both use the same test. Dynamic
// ECMs count here, unlike in CFG_IsAllEcmStateSatisfied.
bool CFG_IsNoNeedSendEcmDataReady(CFG_LOCAL_DATA *pstLocal)
{
    return std::ranges::all_of(pstLocal->stHa.astEcmSlot, NeedsNoRequest);
}

uint32_t CFG_NotifyEcmDataReady(CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_ECM_SLOT &stSlot : pstLocal->stHa.astEcmSlot)
        if (!NeedsNoRequest(stSlot))
            CFG_SendDataReadyReq(stSlot.uiCid, 0, CFG_DATA_READY_ECM, pstLocal);
    return CFG_OK;
}

uint32_t CFG_RestoreParallelComp(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "ParallelComp");
    const auto &stDeploy = *static_cast<const DeployedComponent *>(pvRec);
    if (stDeploy.uiCompType != CFG_COMP_TYPE_ECM) {
        CFG_DEBUG("comp type not support");
        return CFG_OK;
    }
    uint32_t uiDbId = CFG_DB_NONE, uiCid = 0;
    QEB_GetEnvValue(PLT_ENV_BASE_DB, &uiDbId);
    // The record names the component by uiPid, while the slots are kept by CID, so it is
    // translated first.
    if (uint32_t uiRet = CFG_GetLocCidByPid(stDeploy.uiPid, uiDbId, &uiCid))
        return Fail(uiRet, "GetLocCid");
    return CFG_RestoreCompEcm(uiCid, pstLocal);
}

uint32_t CFG_RestoreCompEcm(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("restore comp 0x%x", uiCid);
    if (!g_bEcmMultiInstance) {
        CFG_DEBUG("multi ecm not support");
        return CFG_OK;
    }
    // A record that comes twice is no error. A slot from CFG_InitPartnerState is kept as it is and
    // does not become dynamic.
    if (FindEcm(uiCid, pstLocal)) {
        CFG_DEBUG("comp 0x%x already restore", uiCid);
        return CFG_OK;
    }
    // Takes the first slot with uiCid 0; the end of the array means that all CFG_ECM_MAX places
    // are taken.
    auto *pstSlot = std::ranges::find(pstLocal->stHa.astEcmSlot, 0u, &CFG_ECM_SLOT::uiCid);
    if (pstSlot == std::end(pstLocal->stHa.astEcmSlot)) {
        CFG_DEBUG("too many ecm not support now");
        return Fail(CFG_ERR_INVALID_ID, "toomany");
    }
    *pstSlot = {.isDyn = 1, .inactive = 0, .uiCid = uiCid, .uiState = CFG_ECM_KNOWN};
    // The slot has this state already; the call is there to pass it on to CFG_ECMSLT_SetEcmStatus.
    CFG_SetEcmState(uiCid, CFG_ECM_KNOWN, pstLocal);
    // A standby keeps the slot but does not subscribe.
    return pstLocal->stBackupCb.HaRole == CFG_HA_ROLE_STANDBY ? CFG_OK : Subscribe(uiCid, pstLocal);
}

uint32_t CFG_RestoreEcmRuleEx(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "EcmRuleEx");
    const auto &stRule = *static_cast<const EcmRule *>(pvRec);
    if (stRule.ucMarker != RULE_MARKER)
        return CFG_OK;
    // The sense is turned round: ucEnabled 0 gives uiInactive 1, any other value gives 0.
    const uint32_t uiCid = stRule.uiCid, uiInactive = !stRule.ucEnabled;
    CFG_DEBUG("Proc dam record of vEcmFwRuleEx , set inactive flag %u cid :0x%x.", uiInactive, uiCid);
    // Set before the role is looked at, so a standby knows the flag too.
    CFG_SetEcmInactiveFlag(uiCid, uiInactive, pstLocal);
    // For a standby, or an ECM that has not reached CFG_ECM_CONNECTED, the flag is all that
    // changes. CFG_NotifyEcmDataReady later leaves out those that are inactive.
    if (pstLocal->stBackupCb.HaRole == CFG_HA_ROLE_STANDBY ||
        !CFG_IsEcmStateSatisfied(uiCid, CFG_ECM_CONNECTED, pstLocal))
        return CFG_OK;
    if (uiInactive) {
        CFG_SetEcmState(uiCid, CFG_ECM_INACTIVE, pstLocal);
        return CFG_ECMSLT_DisableEcm(stRule.uiAgentCompType, uiCid, pstLocal);
    }
    // An enabled ECM is asked for its data at once, and the timer limits the wait to
    // RULE_ECM_READY_MS, 5 seconds.
    CFG_SendDataReadyReq(uiCid, 0, CFG_DATA_READY_ECM, pstLocal);
    return CFG_StartEcmDataReadyTimer(RULE_ECM_READY_MS, pstLocal);
}

uint32_t CFG_SubscribeEcmStatus(CFG_LOCAL_DATA *pstLocal)
{
    MIM_UpdateStartupPerfNode(CFG_STARTUP_NODE_PARTNERS, 0, ECM_SUBSCRIBED);
    for (const CFG_ECM_SLOT &stSlot : pstLocal->stHa.astEcmSlot)
        if (stSlot.uiCid)
            SubscribeOrReport(stSlot.uiCid, pstLocal);
    return CFG_OK;
}

// Gives CFG_OK even when the subscription fails: the failure goes to the box, the log, the console
// and ReportSelfFailure, and the caller can't see it in the result.
uint32_t CFG_SubscribeDbmsStatus(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiCid = pstLocal->uiDbmsCid;
    CFG_DEBUG("[CFG_SubscribeDbmsStatus]DBMS PID == %x", uiCid);
    MIM_UpdateStartupPerfNode(CFG_STARTUP_NODE_PARTNERS, 0, DBMS_SUBSCRIBED);
    const uint32_t uiRet = Subscribe(uiCid, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, CFG_ERR_SUBSCRIBE_FAILED,
                          "CFG_SUBSCRIBE_FAILED\r\n      (APP:DBMS, COMPID: %x, return: %x)", uiCid, uiRet);
    CMF_WriteDebugInfoToBox(CFG_ERR_SUBSCRIBE_FAILED, BOX_RECORDS, nullptr);
    Fail(uiRet, "Subscribe");
    char szText[128];
    snprintf(szText, sizeof(szText), "HA error: SUBSCRIBE_FAIL(APP:DBMS, COMPID: 0x%x)", uiCid);
    LogTrouble(uiRet, szText, pstLocal);
    WarnOnConsole(pstLocal, "subscribe comp(0x%x) failed(0x%x)", uiCid, uiRet);
    ReportSelfFailure(CFG_SELF_FAILURE_PARTNER, uiRet, szText, pstLocal);
    return CFG_OK;
}

uint32_t CFG_SubscribeAdmStatus(CFG_LOCAL_DATA *pstLocal)
{
    MIM_UpdateStartupPerfNode(CFG_STARTUP_NODE_PARTNERS, 0, ADM_SUBSCRIBED);
    DEP_PID_LIST stList{};
    if (uint32_t uiRet = DEP_SelectParallelPid(CFG_COMP_TYPE_ADM, &stList))
        return Fail(uiRet, "SelectParallel");
    Block<uint32_t> list(stList.puiPid);
    const uint32_t uiNum = AdmsToExpect(stList);
    pstLocal->stHa.stAdm = {};
    // The count must stand before the first subscription, and the loop below subscribes to just as
    // many, so no ADM is expected that was not subscribed to.
    pstLocal->stHa.stAdm.uiExpected = uiNum;
    for (uint32_t uiAt = 0; uiAt < uiNum; ++uiAt) {
        CFG_DEBUG("[CFG_SubscribeAdmStatus]ADM PID == %x", stList.puiPid[uiAt]);
        SubscribeOrReport(stList.puiPid[uiAt], pstLocal);
    }
    return CFG_OK;
}

// Unlike the other subscriptions, a failure is both reported and returned.
uint32_t CFG_SubscribeCLIStatus(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_SubscribeCLIStatus CLI CID == %x", uiCid);
    const uint32_t uiRet = Subscribe(uiCid, pstLocal);
    if (uiRet)
        CFG_ReportFailure4CompSubscribe(uiCid, uiRet, pstLocal);
    return uiRet;
}

void CFG_ReportFailure4CompSubscribe(uint32_t uiCid, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, CFG_ERR_SUBSCRIBE_FAILED,
                          "CFG_SUBSCRIBE_FAILED \r\n      (CompPid: %x, Ret: %x)", uiCid, uiRet);
    CMF_WriteDebugInfoToBox(CFG_ERR_SUBSCRIBE_FAILED, BOX_RECORDS, nullptr);
    // The text needs 30 characters, up to 8 hexadecimal digits and the end mark, 39 in all, so 64
    // are enough.
    char szText[64];
    snprintf(szText, sizeof(szText), "CFG_SUBSCRIBE_FAI  CompPid: 0x%x", uiCid);
    LogTrouble(uiRet, szText, pstLocal);
    WarnOnConsole(pstLocal, "HA error: subscribe comp(0x%x) failed(0x%x)", uiCid, uiRet);
    ReportSelfFailure(CFG_SELF_FAILURE_PARTNER, uiRet, szText, pstLocal);
}

// A refusal by the framework is reported, but the result stays CFG_OK.
uint32_t CFG_UnSubscribeCompStatus(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_SUBSCRIPTION, nullptr, pstLocal->ThisCid, uiCid);
    Report(HAF_UnSubscribe(pstLocal->ThisCid, PLT_SUBSCRIBE_STATUS, 1, &uiCid), "HAF_UnSubscribe");
    return CFG_OK;
}

// Looks for the record that has the leader's PID and the standby role. The result is 0 both when
// there is none and when a query fails; only the failure is reported.
uint32_t CFG_GetSlaveAdmCid(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLeader = CFG_GetParallelLeaderByCompType(CFG_COMP_TYPE_ADM);
    uint32_t uiDepDbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetDepositoryDBID(&uiDepDbId, pstLocal)) {
        Fail(uiRet, "GetDepository");
        return 0;
    }
    CFG_APP_STATUS_REC *pstRec = nullptr;
    uint32_t uiNum = 0;
    if (uint32_t uiRet = CFG_GetAppStatusRecByCType(uiDepDbId, CFG_COMP_TYPE_ADM, &uiNum, &pstRec, pstLocal)) {
        Fail(uiRet, "GetAppStatus");
        return 0;
    }
    Block<CFG_APP_STATUS_REC> records(pstRec);
    for (uint32_t uiAt = 0; uiAt < uiNum; ++uiAt)
        if (pstRec[uiAt].hPid == uiLeader && pstRec[uiAt].uiHaRole == CFG_HA_ROLE_STANDBY) {
            CFG_DEBUG("Slave ADM Cid is 0x%x", pstRec[uiAt].hCid);
            return pstRec[uiAt].hCid;
        }
    return 0;
}

// Takes the standbys of all ADMs, not only the leader's. The records are handed out and not freed
// here, so they are the caller's to free.
uint32_t CFG_GetAllSlaveAdmCid(CFG_APP_STATUS_REC **ppstRec, uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDepDbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetDepositoryDBID(&uiDepDbId, pstLocal))
        return Fail(uiRet, "GetDepository");
    uint32_t uiRet =
        CFG_GetAppStatusRecByCTypeHaRole(uiDepDbId, CFG_COMP_TYPE_ADM, CFG_HA_ROLE_STANDBY, puiNum, ppstRec, pstLocal);
    return uiRet ? Fail(uiRet, "GetAppStatus") : CFG_OK;
}

uint32_t CFG_CreatePartnerVec(CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->stHa.pstPartnerVec = VEC_VectorInit_F(VECTOR_SIZE, __FILE__, __LINE__);
    return pstLocal->stHa.pstPartnerVec ? CFG_OK : Fail(CFG_ERR_MALLOC_FAILED, "PartnerVec");
}

// The nodes go first, while the vector still leads to them. The null pointer at the end makes a
// second call do nothing and lets CFG_SearchPartnerNode find nothing.
void CFG_DeletePartnerVec(CFG_LOCAL_DATA *pstLocal)
{
    CFG_ClearPartnerVec(pstLocal);
    if (pstLocal->stHa.pstPartnerVec)
        VEC_VectorFree_F(pstLocal->stHa.pstPartnerVec, __FILE__, __LINE__);
    pstLocal->stHa.pstPartnerVec = nullptr;
}

// Frees the nodes but keeps the vector for new ones.
void CFG_ClearPartnerVec(CFG_LOCAL_DATA *pstLocal)
{
    VEC_VECTOR *pstVec = pstLocal->stHa.pstPartnerVec;
    for (uint32_t uiAt = 0; pstVec && uiAt < pstVec->uiActive; ++uiAt)
        FreeBlock(VEC_VectorGetUnset(pstVec, uiAt));
}

// Needs the vector from CFG_CreatePartnerVec. A second node for the same uiCid is not refused.
uint32_t CFG_CreatePartnerNode(uint32_t uiCid, uint32_t uiReserved, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_PARTNER_NODE> pstNode(NewBlock<CFG_PARTNER_NODE>(pstLocal));
    if (!pstNode)
        return Fail(CFG_ERR_MALLOC_FAILED, "PartnerNode");
    *pstNode = {uiCid, uiReserved};
    if (VEC_VectorSet(pstLocal->stHa.pstPartnerVec, pstNode.get()) == UINT32_MAX)
        return Fail(CFG_ERR_BASE, "VectorSet");
    // Only now does the vector own the node. Released earlier, it would leak when VEC_VectorSet
    // fails; not released, it would be freed while the vector still points to it.
    pstNode.release();
    return CFG_OK;
}

CFG_PARTNER_NODE *CFG_SearchPartnerNode(uint32_t uiCid, uint32_t *puiIndex, CFG_LOCAL_DATA *pstLocal)
{
    const VEC_VECTOR *pstVec = pstLocal->stHa.pstPartnerVec;
    // Goes from the end to the start: with 3 active places it visits 2, 1 and 0. A missing vector
    // starts at 0 and is not entered. Of two nodes with the same uiCid, the one at the higher
    // index is found.
    for (uint32_t uiAt = pstVec ? pstVec->uiActive : 0; uiAt-- > 0;) {
        auto *pstNode = static_cast<CFG_PARTNER_NODE *>(pstVec->ppvIndex[uiAt]);
        // A place can be empty after CFG_DeletePartnerNode.
        if (pstNode && pstNode->uiCid == uiCid) {
            if (puiIndex)
                *puiIndex = uiAt;
            return pstNode;
        }
    }
    return nullptr;
}

uint32_t CFG_DeletePartnerNode(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiIndex = 0;
    CFG_PARTNER_NODE *pstNode = CFG_SearchPartnerNode(uiCid, &uiIndex, pstLocal);
    if (!pstNode)
        return Fail(CFG_ERR_RECORD_NOT_EXIST, "SearchPartner");
    // The place is emptied before the node is freed, so the vector does not keep a dangling
    // pointer. Only one node goes, even if there are more with this uiCid.
    VEC_VectorUnset(pstLocal->stHa.pstPartnerVec, uiIndex);
    FreeBlock(pstNode);
    return CFG_OK;
}
