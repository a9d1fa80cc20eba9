#include "frame/peer/peer_selection.h"

#include <algorithm>
#include <span>

#include "debug/registration.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/queue/queue_inspection.h"
#include "frame/state/local_data.h"
#include "session/session.h"

uint32_t g_bEcmMultiInstance;

namespace
{

constexpr uint32_t STATE_DATA_READY = CFG_PARTNER_DATA_READY;
constexpr uint16_t TBL_RULE = 1193, TBL_RULE_EX = 6235;
constexpr uint8_t FIELD_CID = 2;
constexpr uint8_t OPER_FLAG_ONLY = 255; // the record says only whether the peer is active
constexpr uint32_t RULE_FULL = 1;

#pragma pack(push, 1)
// Rows of the two tables of rules.
struct RuleRec {
    uint32_t auiKey[2];
    uint32_t uiCid;
    uint8_t ucAgent;
    uint8_t ucOper;
    uint16_t usWeight;
};
struct RuleExRec {
    uint32_t auiKey[2];
    uint32_t uiCid;
    uint32_t uiAgentCompType;
    uint8_t ucActive;
    uint8_t ucOper;
    uint16_t usWeight;
};
#pragma pack(pop)
static_assert(sizeof(RuleRec) == 16 && sizeof(RuleExRec) == 20);

// What the first two peers do when nobody has said it: the first edits, the second answers.
struct BuiltIn {
    uint16_t usAgent, usOper;
    uint32_t uiWeight;
};
constexpr BuiltIn FIRST_PEER[] = {{0, CFG_SLT_OPER_OTHER, 0}, {0, CFG_SLT_OPER_EDIT, 10}, {2, CFG_SLT_OPER_SYNC, 10}};
constexpr BuiltIn SECOND_PEER[] = {
    {0, CFG_SLT_OPER_QUERY, 10}, {0, CFG_SLT_OPER_ACTION, 10}, {2, CFG_SLT_OPER_SYNC, 10}};

template <class Rec>
uint32_t ReadRules(uint16_t usTblId, uint32_t uiCid, Block<Rec> *pRecs, uint32_t *puiNum,
                   const CFG_LOCAL_DATA *pstLocal)
{
    *puiNum = 0;
    uint32_t uiDbId = CFG_DB_NONE;
    if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_BASE_DB, &uiDbId))
        return Fail(uiRet, "GetEnvValue");
    CMF_DB_CONDS stConds{};
    stConds.usNum = 1;
    stConds.astCond[0].ucFieldId = FIELD_CID;
    memcpy(stConds.astCond[0].aucValue, &uiCid, sizeof(uiCid));
    uint32_t uiNum = 0;
    uint32_t uiRet = CMF_DBGetRecNum(uiDbId, usTblId, &stConds, &uiNum);
    if (uiRet == PLT_ERR_NOT_FOUND || (uiRet == CFG_OK && uiNum == 0))
        return CFG_OK;
    if (uiRet)
        return Fail(uiRet, "DBGetRecNum");
    pRecs->reset(NewBlock<Rec>(pstLocal, uiNum));
    if (!*pRecs)
        return Fail(CFG_ERR_MALLOC_FAILED, "EcmRules");
    CMF_DB_RECBUF stBuf = {.usRecLen = sizeof(Rec),
                           .usRecNum = static_cast<uint16_t>(uiNum),
                           .uiBufLen = static_cast<uint32_t>(uiNum * sizeof(Rec)),
                           .pucBuf = reinterpret_cast<uint8_t *>(pRecs->get())};
    uiRet = CMF_DBSelectAllRec(uiDbId, usTblId, &stConds, nullptr, &stBuf);
    if (uiRet)
        return Fail(uiRet, "DBSelectAllRec");
    *puiNum = std::min<uint32_t>(uiNum, stBuf.usRecNum);
    return CFG_OK;
}

uint32_t AddRule(CFG_ECMSLT_CB *pstEcm, const CFG_SLT_RULE &stRule, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_SLT_AddSelectRule(&pstEcm->stSelector, &stRule, pstLocal);
    CFG_DEBUG("add rule  cid 0x%x ret %d", stRule.uiTargetCid, uiRet);
    return uiRet;
}

// Which entry belongs to the peer; a new one for a peer that is not known yet. None when it does
// not count.
uint32_t *FindEntry(CFG_ECMSLT_CB &stEcm, uint32_t uiCid)
{
    const uint32_t *pauiEnd = stEcm.auiCid + stEcm.uiNum;
    const uint32_t uiIndex =
        static_cast<uint32_t>(std::find(stEcm.auiCid, stEcm.auiCid + stEcm.uiNum, uiCid) - stEcm.auiCid);
    if (uiIndex != 0 && !g_bEcmMultiInstance)
        return nullptr;
    if (stEcm.auiCid + uiIndex == pauiEnd) {
        if (stEcm.uiNum == CFG_ECM_MAX)
            return nullptr;
        stEcm.auiCid[stEcm.uiNum++] = uiCid;
    }
    return &stEcm.auiState[uiIndex];
}

CFG_SLT_CACHE_NODE Key(uint16_t usSessionId, uint16_t usLevel, uint32_t uiTransId)
{
    CFG_SLT_CACHE_NODE stKey{};
    stKey.usSessionId = usSessionId;
    stKey.usLevel = usLevel;
    stKey.uiTransId = uiTransId;
    return stKey;
}

CFG_SLT_CACHE_NODE *FindPin(const CFG_SLT_CB *pstSlt, const CFG_SLT_CACHE_NODE &stKey)
{
    return static_cast<CFG_SLT_CACHE_NODE *>(KEL_AVL3_Find(&pstSlt->stCache, &stKey, &pstSlt->stCacheInfo));
}

CFG_SLT_CACHE_NODE *FirstPin(const CFG_SLT_CB *pstSlt)
{
    return static_cast<CFG_SLT_CACHE_NODE *>(KEL_AVL3_First(&pstSlt->stCache, &pstSlt->stCacheInfo));
}

CFG_SLT_CACHE_NODE *NextPin(const CFG_SLT_CB *pstSlt, const CFG_SLT_CACHE_NODE *pstNode)
{
    return static_cast<CFG_SLT_CACHE_NODE *>(KEL_AVL3_Next(&pstSlt->stCache, pstNode, &pstSlt->stCacheInfo));
}

std::span<CFG_SLT_TYPE_BLOCK *> TypeBlocks(const CFG_SLT_CB *pstSlt)
{
    const VEC_VECTOR *pstVec = pstSlt->pstTypeVec;
    if (!pstVec)
        return {};
    return {reinterpret_cast<CFG_SLT_TYPE_BLOCK **>(pstVec->ppvIndex), pstVec->uiActive};
}

uint32_t Choose(uint16_t usSessionId, uint32_t uiTransId, uint32_t uiMsgType, uint16_t usAgent,
                CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    const CFG_SLT_REQ stReq = {.uiAgentCompType = pstSession ? pstSession->uiAgentCompType : 0,
                               .usAgent = usAgent,
                               .usOper = CFG_SLT_GetOperByMsgType(uiMsgType),
                               .uiSessionId = usSessionId,
                               .uiTransId = uiTransId};
    uint32_t uiCid = 0;
    CFG_SLT_Select(&pstLocal->stEcmSlt.stSelector, &stReq, &uiCid, pstLocal);
    return uiCid;
}

void PrintPolicy(const CFG_SLT_POLICY &stPolicy, const char *szFormat, uint32_t uiOf, uint32_t uiOper, void *pvOutput,
                 CMF_DBG_PRINT pfnPrint)
{
    for (uint32_t n = 0; n < CFG_SLT_TARGET_MAX; ++n)
        if (stPolicy.auiTarget[n])
            pfnPrint(CFG_DBG_PHASE_BODY, pvOutput, szFormat, uiOf, uiOper, stPolicy.auiTarget[n],
                     stPolicy.auiWeight[n]);
}

} // namespace

const CFG_CFGI2OPER_ROW g_astCfgi2Oper[21] = {
    {CFG_CFGI_EDIT_CONFIG, CFG_SLT_OPER_EDIT},
    {CFG_CFGI_QUERY_DATA, CFG_SLT_OPER_QUERY},
    {CFG_CFGI_QUERY_DATA_EX, CFG_SLT_OPER_QUERY},
    {CFG_CFGI_ACTION, CFG_SLT_OPER_ACTION},
    {CFG_CFGI_BUILDRUN, CFG_SLT_OPER_QUERY},
    {CFG_CFGI_SET_CLI_VIEW, CFG_SLT_OPER_EDIT},
    {CFG_CFGI_AUTO_EXEC, CFG_SLT_OPER_EDIT},
    {CFG_CFGI_LOCK_VR_CONFIG, CFG_SLT_OPER_EDIT},
    {CFG_CFGI_LOCK_VR_COMMIT, CFG_SLT_OPER_EDIT},
    {CFG_CFGI_LOCK_VR_VERIFY, CFG_SLT_OPER_EDIT},
    {CFG_CFGI_SAVE, CFG_SLT_OPER_ACTION},
    {CFG_CFGI_MID_INPUT_DATA, CFG_SLT_OPER_ACTION},
    {CFG_CFGI_DELETE_SESSION, CFG_SLT_OPER_ACTION},
    {CFG_CFGI_PRE_COMMIT, CFG_SLT_OPER_EDIT},
    {CFG_CFGI_FULL_SYNC, CFG_SLT_OPER_SYNC},
    {CFG_CFGI_DISCARD, CFG_SLT_OPER_EDIT},
    {CFG_CFGI_DELETE_TRANS, CFG_SLT_OPER_EDIT},
    {CFG_CFGI_VALIDATE, CFG_SLT_OPER_EDIT},
    {CFG_CFGI_TEST, CFG_SLT_OPER_QUERY},
    {CFG_CFGI_REF_QUERY, CFG_SLT_OPER_QUERY},
    {CFG_CFGI_REF_ACTION, CFG_SLT_OPER_ACTION},
};

// --- Choosing a peer ----------------------------------------------------------------------------

uint32_t CFG_ECMSLT_Select(uint16_t usSessionId, uint32_t uiMsgType, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_ECMSLT_SelectByTrans(usSessionId, CFG_TRANS_NONE, uiMsgType, pstLocal);
}

uint32_t CFG_ECMSLT_SelectByTrans(uint16_t usSessionId, uint32_t uiTransId, uint32_t uiMsgType,
                                  CFG_LOCAL_DATA *pstLocal)
{
    return Choose(usSessionId, uiTransId, uiMsgType, CFG_SLT_GetAgentType(usSessionId, pstLocal), pstLocal);
}

uint32_t CFG_ECMSLT_SelectByTransIfNatClass(uint16_t usSessionId, uint32_t uiTransId, uint32_t uiMsgType,
                                            CFG_LOCAL_DATA *pstLocal)
{
    return Choose(usSessionId, uiTransId, uiMsgType, CFG_SLT_AGENT_NAT, pstLocal);
}

uint32_t CFG_ECMSLT_AddSession(uint16_t usSessionId, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_SLT_CacheInsertSess(&pstLocal->stEcmSlt.stSelector, usSessionId, uiCid, pstLocal);
}

uint32_t CFG_ECMSLT_DeleteSession(uint16_t usSessionId, uint32_t uiAll, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_SLT_CacheDeleteSess(&pstLocal->stEcmSlt.stSelector, usSessionId, uiAll, pstLocal);
}

uint32_t CFG_ECMSLT_AddTrans(uint16_t usSessionId, uint32_t uiTransId, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_SLT_CacheInsertTrans(&pstLocal->stEcmSlt.stSelector, usSessionId, uiTransId, uiCid, pstLocal);
}

uint32_t CFG_ECMSLT_DeleteTrans(uint16_t usSessionId, uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_SLT_CacheDeleteTrans(&pstLocal->stEcmSlt.stSelector, usSessionId, uiTransId, pstLocal);
}

// --- Peers come and go --------------------------------------------------------------------------

uint32_t CFG_ECMSLT_Init(uint32_t uiDefaultCid, CFG_ECM_STATE_FN *pfnStateChange, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ECMSLT_CB &stEcm = pstLocal->stEcmSlt;
    stEcm = {};
    stEcm.uiDefaultCid = uiDefaultCid;
    stEcm.pfnStateChange = pfnStateChange;
    CFG_DEBUG("CFG_ECMSLT_Init policy %d cid 0x%x", g_bEcmMultiInstance, uiDefaultCid);
    return CFG_SLT_Init(&stEcm.stSelector, uiDefaultCid, pstLocal);
}

void CFG_ECMSLT_UnInit(CFG_LOCAL_DATA *pstLocal)
{
    CFG_SLT_UnInit(&pstLocal->stEcmSlt.stSelector, pstLocal);
    CFG_DEBUG("destroy ecm selector");
}

uint32_t CFG_ECMSLT_SetEcmStatus(uint32_t uiCid, uint32_t uiState, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ECMSLT_CB &stEcm = pstLocal->stEcmSlt;
    uint32_t *puiState = FindEntry(stEcm, uiCid);
    if (!puiState)
        return g_bEcmMultiInstance ? Fail(CFG_ERR_PARA_INVALID, "EcmTooMany") : CFG_OK;
    // First those who ask are pinned where they are; only then may the new peer serve.
    if (stEcm.pfnStateChange && *puiState != uiState)
        Report(stEcm.pfnStateChange(*puiState, uiState, uiCid, pstLocal), "notify");
    if (uiState == STATE_DATA_READY)
        if (uint32_t uiRet =
                CFG_ECMSLT_EnableEcm(&stEcm, static_cast<uint32_t>(puiState - stEcm.auiState), uiCid, pstLocal))
            Fail(uiRet, "nottoready");
    *puiState = uiState;
    return CFG_OK;
}

uint32_t CFG_ECMSLT_EnableEcm(CFG_ECMSLT_CB *pstEcm, uint32_t uiIndex, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiRet = CFG_ECMSLT_EnableEcmNormal(pstEcm, uiCid, pstLocal);
    if (uiRet == CFG_OK || uiIndex > 1)
        return uiRet;
    for (const BuiltIn &stRule : uiIndex == 0 ? std::span(FIRST_PEER) : std::span(SECOND_PEER))
        AddRule(pstEcm, {0, stRule.usAgent, stRule.usOper, stRule.uiWeight, uiCid}, pstLocal);
    return CFG_OK;
}

uint32_t CFG_ECMSLT_EnableEcmNormal(CFG_ECMSLT_CB *pstEcm, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    Block<RuleRec> pastRecs;
    uint32_t uiNum = 0;
    if (uint32_t uiRet = ReadRules(TBL_RULE, uiCid, &pastRecs, &uiNum, pstLocal))
        return uiRet;
    if (uiNum == 0) {
        CFG_DEBUG("no record in  vEcmFwRule 0x%x", uiCid);
        CFG_DEBUG("try add rule from vEcmFwRuleEx 0x%x", uiCid);
        return CFG_ECMSLT_EnableEcmEx(pstEcm, uiCid, pstLocal);
    }
    for (const RuleRec &stRec : std::span(pastRecs.get(), uiNum))
        if (uint32_t uiRet = AddRule(pstEcm, {0, stRec.ucAgent, stRec.ucOper, stRec.usWeight, stRec.uiCid}, pstLocal))
            return uiRet;
    return CFG_OK;
}

uint32_t CFG_ECMSLT_EnableEcmEx(CFG_ECMSLT_CB *pstEcm, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    Block<RuleExRec> pastRecs;
    uint32_t uiNum = 0;
    if (uint32_t uiRet = ReadRules(TBL_RULE_EX, uiCid, &pastRecs, &uiNum, pstLocal))
        return uiRet;
    for (const RuleExRec &stRec : std::span(pastRecs.get(), uiNum)) {
        if (stRec.ucOper == OPER_FLAG_ONLY)
            continue;
        if (uint32_t uiRet =
                AddRule(pstEcm, {stRec.uiAgentCompType, CFG_SLT_AGENT_NUM, stRec.ucOper, stRec.usWeight, stRec.uiCid},
                        pstLocal))
            return uiRet;
    }
    return CFG_OK;
}

uint32_t CFG_ECMSLT_DisableEcm(uint32_t uiAgentCompType, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SLT_DeleteComp(&pstLocal->stEcmSlt.stSelector, uiAgentCompType, uiCid);
    return CFG_OK;
}

uint32_t CFG_ECMSLT_StatChangeNotify(uint32_t uiOldState, uint32_t uiNewState, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("state changed old state %d new state %d comp 0x%x", uiOldState, uiNewState, uiCid);
    if ((uiOldState == STATE_DATA_READY) == (uiNewState == STATE_DATA_READY))
        return CFG_OK;
    return CFG_InsertTransAll(pstLocal);
}

// --- The selector -------------------------------------------------------------------------------

uint32_t CFG_SLT_Init(CFG_SLT_CB *pstSlt, uint32_t uiDefaultCid, CFG_LOCAL_DATA *)
{
    pstSlt->uiDefaultCid = uiDefaultCid;
    pstSlt->stCacheInfo = {.pfnCompare = CFG_SLT_CompareByTrans, .uiKeyOffset = 0};
    return CFG_OK;
}

void CFG_SLT_UnInit(CFG_SLT_CB *pstSlt, CFG_LOCAL_DATA *pstLocal)
{
    while (CFG_SLT_CACHE_NODE *pstNode = FirstPin(pstSlt))
        CFG_SLT_DeleteNode(pstSlt, pstNode, pstLocal);
    for (CFG_SLT_TYPE_BLOCK *pstBlock : TypeBlocks(pstSlt))
        FreeBlock(pstBlock);
    if (pstSlt->pstTypeVec)
        VEC_VectorFree_F(pstSlt->pstTypeVec, __FILE__, __LINE__);
    pstSlt->pstTypeVec = nullptr;
}

uint32_t CFG_SLT_AddSelectRule(CFG_SLT_CB *pstSlt, const CFG_SLT_RULE *pstRule, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SLT_POLICY *pstPolicy =
        pstRule->uiAgentCompType
            ? CFG_SLT_GetOrCreatePolicyByAgentCType(pstSlt, pstRule->uiAgentCompType, pstRule->usOper, pstLocal)
            : CFG_SLT_GetPolicy(pstSlt, pstRule->usAgent, pstRule->usOper);
    if (!pstPolicy)
        return Fail(CFG_ERR_PARA_INVALID, "GetPolicy");
    CFG_DEBUG("add new rule cid 0x%x weight %d agent %d oper %d agentcomptype 0x%x", pstRule->uiTargetCid,
              pstRule->uiWeight, pstRule->usAgent, pstRule->usOper, pstRule->uiAgentCompType);
    const uint32_t uiNum = std::min<uint32_t>(pstPolicy->usNum, CFG_SLT_TARGET_MAX);
    for (uint32_t n = 0; n < uiNum; ++n)
        if (pstPolicy->auiTarget[n] == pstRule->uiTargetCid) {
            pstPolicy->auiWeight[n] += pstRule->uiWeight;
            return CFG_OK;
        }
    if (uiNum == CFG_SLT_TARGET_MAX)
        return Fail(RULE_FULL, "overmax");
    pstPolicy->auiTarget[uiNum] = pstRule->uiTargetCid;
    pstPolicy->auiWeight[uiNum] = pstRule->uiWeight;
    pstPolicy->usNum = static_cast<uint16_t>(uiNum + 1);
    return CFG_OK;
}

uint32_t CFG_SLT_Select(CFG_SLT_CB *pstSlt, const CFG_SLT_REQ *pstReq, uint32_t *puiCid, CFG_LOCAL_DATA *)
{
    if (pstReq->usOper != CFG_SLT_OPER_EDIT && FirstPin(pstSlt)) {
        const uint16_t usSessionId = static_cast<uint16_t>(pstReq->uiSessionId);
        const CFG_SLT_CACHE_NODE *pstPin = FindPin(pstSlt, Key(usSessionId, CFG_SLT_LEVEL_TRANS, pstReq->uiTransId));
        if (!pstPin)
            pstPin = FindPin(pstSlt, Key(usSessionId, CFG_SLT_LEVEL_SESSION, CFG_TRANS_NONE));
        if (pstPin) {
            *puiCid = pstPin->uiTargetCid;
            return CFG_OK;
        }
    }
    return CFG_SLT_DoSelect(pstSlt, pstReq, puiCid);
}

uint32_t CFG_SLT_DoSelect(CFG_SLT_CB *pstSlt, const CFG_SLT_REQ *pstReq, uint32_t *puiCid)
{
    CFG_SLT_POLICY *const apstPolicy[] = {
        CFG_SLT_GetPolicyByAgentCType(pstSlt, pstReq->uiAgentCompType, pstReq->usOper),
        CFG_SLT_GetPolicy(pstSlt, pstReq->usAgent, pstReq->usOper),
        CFG_SLT_GetPolicy(pstSlt, 0, pstReq->usOper),
        CFG_SLT_GetPolicy(pstSlt, pstReq->usAgent, CFG_SLT_OPER_OTHER),
        CFG_SLT_GetPolicy(pstSlt, 0, CFG_SLT_OPER_OTHER),
    };
    *puiCid = pstSlt->uiDefaultCid;
    for (CFG_SLT_POLICY *pstPolicy : apstPolicy) {
        if (!pstPolicy || pstPolicy->usNum == 0)
            continue;
        pstPolicy->usNum = std::min<uint16_t>(pstPolicy->usNum, CFG_SLT_TARGET_MAX);
        *puiCid = pstPolicy->auiTarget[pstPolicy->usCounter++ % pstPolicy->usNum];
        if (*puiCid == 0)
            Note("EcmIsZero", pstReq->usOper);
        break;
    }
    return CFG_OK;
}

CFG_SLT_POLICY *CFG_SLT_GetPolicy(CFG_SLT_CB *pstSlt, uint16_t usAgent, uint16_t usOper)
{
    if (usAgent < CFG_SLT_AGENT_NUM && usOper < CFG_SLT_OPER_NUM)
        return &pstSlt->astPolicy[usAgent * CFG_SLT_OPER_NUM + usOper];
    Fail(CFG_ERR_PARA_INVALID, "para error");
    return nullptr;
}

CFG_SLT_POLICY *CFG_SLT_GetPolicyByAgentCType(CFG_SLT_CB *pstSlt, uint32_t uiAgentCompType, uint16_t usOper)
{
    if (uiAgentCompType == 0)
        return nullptr;
    if (usOper >= CFG_SLT_OPER_NUM) {
        CFG_DEBUG("oper is invalid %d", usOper);
        return nullptr;
    }
    for (CFG_SLT_TYPE_BLOCK *pstBlock : TypeBlocks(pstSlt))
        if (pstBlock && pstBlock->uiAgentCompType == uiAgentCompType)
            return &pstBlock->astPolicy[usOper];
    return nullptr;
}

CFG_SLT_POLICY *CFG_SLT_GetOrCreatePolicyByAgentCType(CFG_SLT_CB *pstSlt, uint32_t uiAgentCompType, uint16_t usOper,
                                                      CFG_LOCAL_DATA *pstLocal)
{
    CFG_SLT_POLICY *pstPolicy = CFG_SLT_GetPolicyByAgentCType(pstSlt, uiAgentCompType, usOper);
    if (pstPolicy || usOper >= CFG_SLT_OPER_NUM || uiAgentCompType == 0)
        return pstPolicy;
    if (!pstSlt->pstTypeVec)
        pstSlt->pstTypeVec = VEC_VectorInit_F(1, __FILE__, __LINE__);
    Block<CFG_SLT_TYPE_BLOCK> pstBlock(NewBlock<CFG_SLT_TYPE_BLOCK>(pstLocal));
    if (!pstBlock || !pstSlt->pstTypeVec || VEC_VectorSetNoDel(pstSlt->pstTypeVec, pstBlock.get()) == UINT32_MAX) {
        Fail(CFG_ERR_MALLOC_FAILED, "TypeBlock");
        return nullptr;
    }
    pstBlock->uiAgentCompType = uiAgentCompType;
    return &pstBlock.release()->astPolicy[usOper];
}

uint16_t CFG_SLT_GetOperByMsgType(uint32_t uiMsgType)
{
    for (const CFG_CFGI2OPER_ROW &stRow : g_astCfgi2Oper)
        if (stRow.uiMsgType == (uiMsgType & 0xFF))
            return static_cast<uint16_t>(stRow.uiOper);
    Note("unexpect", uiMsgType);
    return CFG_SLT_OPER_OTHER;
}

uint16_t CFG_SLT_GetAgentType(uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    uint16_t usAgentType = CFG_AGENT_CLI;
    DEP_SessionGetAgentType(usSessionId, &usAgentType);
    switch (usAgentType) {
    case CFG_AGENT_CLI:
    case CFG_AGENT_MML:
        return 1;
    case CFG_AGENT_NETCONF:
        return 2;
    case CFG_AGENT_SNMP:
        return 3;
    default:
        return 0;
    }
}

// --- Peers that go ------------------------------------------------------------------------------

void CFG_SLT_DeleteComp(CFG_SLT_CB *pstSlt, uint32_t uiAgentCompType, uint32_t uiCid)
{
    CFG_DEBUG("delete comp 0x%x agentcomptype 0x%x", uiCid, uiAgentCompType);
    if (uiAgentCompType)
        for (CFG_SLT_TYPE_BLOCK *pstBlock : TypeBlocks(pstSlt))
            if (pstBlock && pstBlock->uiAgentCompType == uiAgentCompType)
                for (CFG_SLT_POLICY &stPolicy : pstBlock->astPolicy)
                    CFG_SLT_DeleteTargetComp(&stPolicy, uiCid);
    for (CFG_SLT_POLICY &stPolicy : pstSlt->astPolicy)
        CFG_SLT_DeleteTargetComp(&stPolicy, uiCid);
}

void CFG_SLT_DeleteTargetComp(CFG_SLT_POLICY *pstPolicy, uint32_t uiCid)
{
    const uint32_t uiNum = std::min<uint32_t>(pstPolicy->usNum, CFG_SLT_TARGET_MAX);
    uint32_t uiKept = 0;
    for (uint32_t n = 0; n < uiNum; ++n) {
        if (pstPolicy->auiTarget[n] == uiCid)
            continue;
        pstPolicy->auiTarget[uiKept] = pstPolicy->auiTarget[n];
        pstPolicy->auiWeight[uiKept++] = pstPolicy->auiWeight[n];
    }
    for (uint32_t n = uiKept; n < uiNum; ++n)
        pstPolicy->auiTarget[n] = pstPolicy->auiWeight[n] = 0;
    pstPolicy->usNum = static_cast<uint16_t>(uiKept);
}

// --- Pins ---------------------------------------------------------------------------------------

int32_t CFG_SLT_CompareByTrans(const void *pvA, const void *pvB)
{
    const auto &a = *static_cast<const CFG_SLT_CACHE_NODE *>(pvA);
    const auto &b = *static_cast<const CFG_SLT_CACHE_NODE *>(pvB);
    auto Compare = [](uint32_t uiA, uint32_t uiB) { return (uiA > uiB) - (uiA < uiB); };
    if (int32_t iOrder = Compare(a.usSessionId, b.usSessionId))
        return iOrder;
    if (int32_t iOrder = Compare(a.usLevel, b.usLevel))
        return iOrder;
    return Compare(a.uiTransId, b.uiTransId);
}

uint32_t CFG_SLT_CacheInsertNode(CFG_SLT_CB *pstSlt, const CFG_SLT_CACHE_NODE *pstNew, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_SLT_CACHE_NODE *pstOld = FindPin(pstSlt, *pstNew)) {
        pstOld->uiTargetCid = pstNew->uiTargetCid;
        Note("duplicate", pstNew->usSessionId);
        return CFG_OK;
    }
    Block<CFG_SLT_CACHE_NODE> pstNode(NewBlock<CFG_SLT_CACHE_NODE>(pstLocal));
    if (!pstNode)
        return Fail(CFG_ERR_MALLOC_FAILED, "CacheNode");
    *pstNode = *pstNew;
    if (KEL_AVL3_Insert_Or_Find(&pstSlt->stCache, pstNode.get(), &pstSlt->stCacheInfo))
        return 1;
    CFG_DEBUG("add session %d level %d trans %d cid 0x%x to cache", pstNew->usSessionId, pstNew->usLevel,
              pstNew->uiTransId, pstNew->uiTargetCid);
    pstNode.release();
    return CFG_OK;
}

uint32_t CFG_SLT_CacheInsertSess(CFG_SLT_CB *pstSlt, uint16_t usSessionId, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SLT_CACHE_NODE stNode = Key(usSessionId, CFG_SLT_LEVEL_SESSION, CFG_TRANS_NONE);
    stNode.uiTargetCid = uiCid;
    return CFG_SLT_CacheInsertNode(pstSlt, &stNode, pstLocal);
}

uint32_t CFG_SLT_CacheInsertTrans(CFG_SLT_CB *pstSlt, uint16_t usSessionId, uint32_t uiTransId, uint32_t uiCid,
                                  CFG_LOCAL_DATA *pstLocal)
{
    CFG_SLT_CACHE_NODE stNode = Key(usSessionId, CFG_SLT_LEVEL_TRANS, uiTransId);
    stNode.uiTargetCid = uiCid;
    return CFG_SLT_CacheInsertNode(pstSlt, &stNode, pstLocal);
}

void CFG_SLT_DeleteNode(CFG_SLT_CB *pstSlt, CFG_SLT_CACHE_NODE *pstNode, CFG_LOCAL_DATA *)
{
    if (!pstNode)
        return;
    KEL_AVL3_Delete(&pstSlt->stCache, pstNode, &pstSlt->stCacheInfo);
    FreeBlock(pstNode);
}

uint32_t CFG_SLT_CacheDeleteSess(CFG_SLT_CB *pstSlt, uint16_t usSessionId, uint32_t uiAll, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("delete session %d", usSessionId);
    CFG_SLT_DeleteNode(pstSlt, FindPin(pstSlt, Key(usSessionId, CFG_SLT_LEVEL_SESSION, CFG_TRANS_NONE)), pstLocal);
    for (CFG_SLT_CACHE_NODE *pstNode = uiAll ? FirstPin(pstSlt) : nullptr; pstNode;) {
        CFG_SLT_CACHE_NODE *pstNext = NextPin(pstSlt, pstNode);
        if (pstNode->usSessionId == usSessionId)
            CFG_SLT_DeleteNode(pstSlt, pstNode, pstLocal);
        pstNode = pstNext;
    }
    return CFG_OK;
}

uint32_t CFG_SLT_CacheDeleteTrans(CFG_SLT_CB *pstSlt, uint16_t usSessionId, uint32_t uiTransId,
                                  CFG_LOCAL_DATA *pstLocal)
{
    CFG_SLT_DeleteNode(pstSlt, FindPin(pstSlt, Key(usSessionId, CFG_SLT_LEVEL_TRANS, uiTransId)), pstLocal);
    return CFG_OK;
}

void CFG_SLT_PrintDebugInfo(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint)
{
    if (!g_pstCfgThis || !pfnPrint)
        return;
    const CFG_SLT_CB &stSlt = g_pstCfgThis->stEcmSlt.stSelector;
    pfnPrint(CFG_DBG_PHASE_BODY, pvOutput,
             "\r\n------------------------------------------------------------------------------\r\n");
    pfnPrint(CFG_DBG_PHASE_BODY, pvOutput, "[current ecm policy]AgentType\r\n");
    for (uint32_t n = 0; n < std::size(stSlt.astPolicy); ++n)
        PrintPolicy(stSlt.astPolicy[n], "\tagent %d oper %d cid 0x%x weight %d\r\n", n / CFG_SLT_OPER_NUM,
                    n % CFG_SLT_OPER_NUM, pvOutput, pfnPrint);
    pfnPrint(CFG_DBG_PHASE_BODY, pvOutput, "[current ecm policy]AgentCompType\r\n");
    for (const CFG_SLT_TYPE_BLOCK *pstBlock : TypeBlocks(&stSlt))
        for (uint32_t uiOper = 0; pstBlock && uiOper < CFG_SLT_OPER_NUM; ++uiOper)
            PrintPolicy(pstBlock->astPolicy[uiOper], "\tagentCompType %d oper %d cid 0x%x weight %d\r\n",
                        pstBlock->uiAgentCompType, uiOper, pvOutput, pfnPrint);
    pfnPrint(CFG_DBG_PHASE_BODY, pvOutput, "[cached information]\r\n");
    for (const CFG_SLT_CACHE_NODE *pstNode = FirstPin(&stSlt); pstNode; pstNode = NextPin(&stSlt, pstNode))
        pfnPrint(CFG_DBG_PHASE_BODY, pvOutput, "\tsession %d level %d transid 0x%x ecm 0x%x\r\n", pstNode->usSessionId,
                 pstNode->usLevel, pstNode->uiTransId, pstNode->uiTargetCid);
}
