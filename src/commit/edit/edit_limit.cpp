#include "commit/edit/edit_limit.h"

#include <algorithm>
#include <span>
#include <utility>

#include "debug/alarm/health_record.h"
#include "debug/registration.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "platform/log/track.h"
#include "session/session.h"

namespace
{

constexpr uint32_t SCENE_ATOMS = 103, SCENE_OVERFLOW = 108, SCENE_WILL_OVERFLOW = 109;
constexpr uint32_t SCENE_ATOM_NUM = 201;

// Use of memory, in percent, from which a session with many changes gets no more.
struct Thresholds {
    uint32_t uiWillOverflow, uiOverflow;
};
Thresholds MemoryThresholds(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t MOST = 90, INSTEAD = 85;
    uint32_t uiPolicy = 0;
    if (CFG_GetCfgPolicyByType(&uiPolicy, CFG_POLICY_EDIT_MEMORY, pstLocal) || uiPolicy == 0)
        return {80, 85};
    if (uiPolicy > MOST)
        uiPolicy = INSTEAD;
    return {uiPolicy - std::min(uiPolicy, 10u), uiPolicy - std::min(uiPolicy, 5u)};
}

// One of the two limits: enough changes, and memory is short.
struct Limit {
    uint32_t DEP_LIB::*puiCount;
    uint32_t uiLess, uiScene, uiPads;
    const char *szItem;
};
constexpr Limit WILL_OVERFLOW = {&DEP_LIB::uiWarnAtomCount, 1, SCENE_WILL_OVERFLOW, CFG_PADS_EDIT_ATOM_EXCEED,
                                 "Willoverflow"};
constexpr Limit OVERFLOW_NOW = {&DEP_LIB::uiMaxAtomCount, 0, SCENE_OVERFLOW, CFG_PADS_EDIT_ATOM_LIMIT, "overflow"};

// Whether there are enough changes for the use of memory to count.
bool HasEnough(const Limit &stLimit, uint32_t uiAtomNum)
{
    if (!g_pstDepLib || KEL_MutexLock(g_pstDepLib->hMutex))
        return false;
    const bool bEnough =
        uiAtomNum + stLimit.uiLess >= g_pstDepLib->*stLimit.puiCount || DEP_IsStubTestScene(stLimit.uiScene);
    PLT_MutexUnlock(g_pstDepLib->hMutex);
    return bEnough;
}

bool IsReached(const Limit &stLimit, uint32_t uiAtomNum, uint32_t uiRate1, uint32_t uiRate2, uint32_t uiThreshold)
{
    const bool bReached = HasEnough(stLimit, uiAtomNum) &&
                          (uiRate1 > uiThreshold || uiRate2 > uiThreshold || DEP_IsStubTestScene(stLimit.uiScene));
    if (!bReached)
        return false;
    Note(stLimit.szItem, uiRate1);
    Note(stLimit.szItem, uiRate2);
    CMF_InsertPadsInfo(stLimit.uiPads, &uiAtomNum, uiRate1, uiRate2, g_pstCfgThis);
    return true;
}

uint32_t BuildInfo(uint32_t uiInfoCode, const uint32_t *puiValue, CFG_LOCAL_DATA *pstLocal)
{
    CFG_INFOCODE_PARAS stParas{.uiInfoCode = uiInfoCode};
    if (puiValue) {
        stParas.uiMode = stParas.uiParaNum = 1;
        stParas.auiType[0] = CFG_INFOPARA_NUMBER;
        stParas.auiLen[0] = sizeof(*puiValue);
        stParas.apvValue[0] = puiValue;
    }
    return CMF_InfoCodeParas_BuildInfoCode(&stParas, pstLocal);
}

// ---- Inner configuration

// The command that the trace looks at; null for a request without one.
const DEP_OBJ_BLOCK *TracedCommand(const CFG_WAIT_MSG_BUF *pstContext)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    if (!g_stSmpPerfTrace.uiOn || CFG_GetBlockHeader(pstContext->pMsg, 0, &pstBlock) || !pstBlock ||
        pstBlock->usLen + sizeof(*pstBlock) < sizeof(DEP_OBJ_BLOCK))
        return nullptr;
    return reinterpret_cast<const DEP_OBJ_BLOCK *>(pstBlock);
}

bool IsOnWhiteList(uint32_t uiClassId)
{
    std::span classes(g_stCmfInnerPerfTrace.auiClassId, g_stCmfInnerPerfTrace.uiClassNum);
    return std::ranges::find(classes, uiClassId) != classes.end();
}

} // namespace

// ---- Limits

uint32_t CFG_EditConfig_CheckOverLimit(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *, CFG_EDIT_CONTEXT *pstEdit,
                                       uint16_t usEffectMode, DMS_MSG **, CFG_LOCAL_DATA *pstLocal)
{
    CMF_INFOCODE_MANAGER *pstMng = CMF_LOCATION_GetInfoCodeManager(pstLocal);
    if (!pstMng)
        return Fail(CFG_ERR_PARA_INVALID, "InfoCodeManager");
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (pstLocal->CompState == CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT && pstSession &&
        SessionKind(*pstSession) == CFG_SSN_KIND_BUILDRUN)
        return CFG_OK;
    void *pvItem = nullptr;
    bool bTwoStage = usEffectMode == CFG_EFFECT_2STAGE; // the others keep nothing for long
    if (!(bTwoStage && CFG_SessionIsOverflow(usSessionId, &pvItem, pstLocal)) &&
        !CFG_TEST_STUB_IsOverFlow(usSessionId)) {
        if (bTwoStage && CMF_InfoCodeManager_IsEmpty(pstMng) && DEP_SessionIsGoingOverflow(usSessionId))
            BuildInfo(CFG_INFO_NEAR_MAX_CONFIG, nullptr, pstLocal);
        return CFG_OK;
    }
    if (CMF_InfoCodeManager_IsEmpty(pstMng))
        CFG_EditConfig_CheckOverLimitInfoCode(pvItem, pstMng, pstLocal);
    else
        FreeBlock(pvItem);
    CMF_InsertDebugInfo(CFG_DBG_TYPE_EDIT_ERROR, pstMsg, CFG_ERR_OVER_MAX_DIMATOM,
                        reinterpret_cast<uintptr_t>(pstEdit));
    return CFG_ERR_HIT_MAX_CONFIG;
}

uint32_t CFG_EditConfig_CheckOverLimitInfoCode(void *pvItem, CMF_INFOCODE_MANAGER *pstMng, CFG_LOCAL_DATA *pstLocal)
{
    if (pvItem) {
        uint32_t uiRet = CMF_InfoCodeManager_PushItem(pstMng, static_cast<CFGI_INFOCODE_ITEM *>(pvItem), pstLocal);
        if (uiRet)
            FreeBlock(pvItem);
        return uiRet;
    }
    uint32_t uiValue = 0;
    return BuildInfo(CFG_INFO_MAX_CONFIG, &uiValue, pstLocal);
}

bool CFG_SessionIsOverflow(uint16_t usSessionId, void **ppvItem, CFG_LOCAL_DATA *pstLocal)
{
    auto Log = [](uint32_t uiRet) {
        if (CMF_LOG_ON(4))
            CMF_OutFmtStr(4, "DEPLIB", "File=%s, Line=%d, ErrNo=0x%08x", __FILE__, __LINE__, uiRet);
        return false;
    };
    *ppvItem = nullptr;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Log(uiRet);
    uint32_t uiAtomNum = pstSession->uiMaxAtomId + 1, uiMaxNum = 0, uiRate1 = 0, uiRate2 = 0;
    Dep_GetMaxAtomInfo(usSessionId, &uiMaxNum, ppvItem);
    if (uiMaxNum && uiAtomNum > uiMaxNum)
        return true;
    FreeBlock(std::exchange(*ppvItem, nullptr));
    if (!HasEnough(WILL_OVERFLOW, uiAtomNum) && !HasEnough(OVERFLOW_NOW, uiAtomNum))
        return false; // each edit comes here, and the figures of memory take long
    if (uint32_t uiRet = DEP_GetMemRate(&uiRate1, &uiRate2))
        return Log(uiRet);
    Thresholds stMemory = MemoryThresholds(pstLocal);
    return CFG_MemoryAndAtomIsWillOverflow(uiAtomNum, uiRate1, uiRate2, stMemory.uiWillOverflow) ||
           CFG_MemoryAndAtomIsOverflow(uiAtomNum, uiRate1, uiRate2, stMemory.uiOverflow);
}

bool CFG_MemoryAndAtomIsWillOverflow(uint32_t uiAtomNum, uint32_t uiRate1, uint32_t uiRate2, uint32_t uiThreshold)
{
    return IsReached(WILL_OVERFLOW, uiAtomNum, uiRate1, uiRate2, uiThreshold);
}
bool CFG_MemoryAndAtomIsOverflow(uint32_t uiAtomNum, uint32_t uiRate1, uint32_t uiRate2, uint32_t uiThreshold)
{
    return IsReached(OVERFLOW_NOW, uiAtomNum, uiRate1, uiRate2, uiThreshold);
}

bool CFG_TEST_STUB_IsOverFlow(uint16_t usSessionId)
{
    const CFG_SESSION_CB *pstSession = DEP_IsStubTestScene(SCENE_ATOMS) ? DEP_GetSessionCB(usSessionId) : nullptr;
    return pstSession && pstSession->uiMaxAtomId + 1 >= SCENE_ATOM_NUM;
}

// ---- The trace of inner configuration

void CMF_SetWhiteInnerConfigPerfTraceBegin(CFG_WAIT_MSG_BUF *pstContext)
{
    const DEP_OBJ_BLOCK *pstCmd = TracedCommand(pstContext);
    if (!pstCmd || !IsOnWhiteList(pstCmd->uiClassId))
        return;
    CMF_Diag(pstContext->stWaitPara.pstLocal->ThisCid, CFG_OK, "InnPerfTrace begin edit cid 0x%x opType %u tno %u.",
             pstCmd->uiClassId, pstCmd->usOptType, pstContext->uiTransNo);
    g_stCmfInnerPerfTrace.uiActive = 1;
    g_stCmfInnerPerfTrace.uiTransNo = pstContext->uiTransNo;
}

void CMF_SetWhiteInnerConfigPerfTraceEnd(CFG_WAIT_MSG_BUF *pstContext, uint16_t usSessionId)
{
    const DEP_OBJ_BLOCK *pstCmd = TracedCommand(pstContext);
    if (!pstCmd)
        return;
    uint32_t uiCid = pstContext->stWaitPara.pstLocal->ThisCid, uiTransNo = pstContext->uiTransNo;
    if (g_stCmfInnerPerfTrace.uiActive && g_stCmfInnerPerfTrace.uiTransNo != uiTransNo)
        CMF_Diag(uiCid, CFG_OK, "InnPerfTrace cmp curtransNo %u, orgtransNo %u.", uiTransNo,
                 g_stCmfInnerPerfTrace.uiTransNo);
    if (!IsOnWhiteList(pstCmd->uiClassId))
        return;
    CMF_Diag(uiCid, CFG_OK, "InnPerfTrace endedit cid 0x%x opType %u tno %u.", pstCmd->uiClassId, pstCmd->usOptType,
             uiTransNo);
    CMF_AddDetailAtomInfoToInnAVLTree(MIM_GetInnerConfigPerfTraceTree(), uiTransNo, usSessionId);
    g_stCmfInnerPerfTrace.uiActive = g_stCmfInnerPerfTrace.uiTransNo = 0;
}

uint32_t CMF_AddDetailAtomInfoToInnAVLTree(void *pvTree, uint32_t uiTransNo, uint16_t usSessionId)
{
    if (!g_stSmpPerfTrace.uiOn)
        return CFG_OK;
    MIM_INN_NODE *pstNode = MIM_LIB_CreateInnAvlNodeByTransno(pvTree, uiTransNo);
    if (!pstNode)
        return CFG_ERR_PARA_NULLPTR;
    for (const DEP_ATOM_CB *pstAtom = DEP_AtomDepGetNextAtomCB(usSessionId, CFG_EDIT_NO_ATOM); pstAtom;
         pstAtom = DEP_AtomDepGetNextAtomCB(usSessionId, pstAtom->uiDimAtomId)) {
        uint32_t uiClassId = 0;
        memcpy(&uiClassId, pstAtom->pData + 4, sizeof(uiClassId));
        if (uint32_t uiRet = CMF_AddInnAtomInfoNode(pstNode, uiClassId))
            return uiRet;
    }
    return CFG_OK;
}

uint32_t CMF_AddInnAtomInfoNode(MIM_INN_NODE *pstNode, uint32_t uiClassId)
{
    for (MIM_INN_CLASS *pstClass = pstNode->pstFirst; pstClass; pstClass = pstClass->pstNext) {
        if (pstClass->uiCid != uiClassId)
            continue;
        ++pstClass->uiCount;
        return CFG_OK;
    }
    auto *pstClass = NewBlock<MIM_INN_CLASS>(g_pstCfgThis);
    if (!pstClass)
        return CFG_ERR_MALLOC_FAILED;
    pstClass->uiCid = uiClassId;
    pstClass->uiCount = 1;
    pstClass->pstPrev = pstNode->pstLast;
    (pstNode->pstLast ? pstNode->pstLast->pstNext : pstNode->pstFirst) = pstClass;
    pstNode->pstLast = pstClass;
    ++pstNode->uiNum;
    return CFG_OK;
}
