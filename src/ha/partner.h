// The components that this one works with: who they are, how far they are, and the
// subscriptions that tell when they come and go.
#pragma once
#include "frame/peer/peer_selection.h"
#include "frame/state/product_hook.h"

inline constexpr uint32_t CFG_COMP_TYPE_CLI = 202;
inline constexpr uint32_t CFG_COMP_TYPE_ECM = 204;
inline constexpr uint32_t CFG_COMP_TYPE_ADM = 205;

// States of an ECM; a higher one includes the lower.
enum CFG_ECM_STATE : uint32_t {
    CFG_ECM_KNOWN = 0,
    CFG_ECM_UP = 1,
    CFG_ECM_CONNECTED = 2,
    CFG_ECM_DATA_READY = 4,
    CFG_ECM_INACTIVE = 5, // by a rule
};

// One ECM, in CFG_ECM_MAX places of the local data.
struct CFG_ECM_SLOT {
    uint32_t isDyn;    // 1: joined while the system ran
    uint32_t inactive; // 1: a rule has switched it off
    uint32_t uiCid;    // 0: the place is free
    uint32_t uiState;  // CFG_ECM_STATE
};

// A tool agent that has reported itself up, in the local data's vector.
struct CFG_PARTNER_NODE {
    uint32_t uiCid;
    uint32_t uiReserved;
};

extern "C" {

// The type of a component: by process, by component, by either. An agent's CFG_AGENT_TYPE; 10,
// unknown, also after a failure.
uint32_t CFG_GetCompTypeByPid(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiPid, CFG_LOCAL_DATA *pstLocal,
                              uint32_t *puiCompType);
uint32_t CFG_GetCompTypeByCid(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal,
                              uint32_t *puiCompType);
uint32_t CFG_GetCompTypeByCompId(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiId, CFG_LOCAL_DATA *pstLocal,
                                 uint32_t *puiCompType);
uint32_t CFG_GetToolAgentTypeByPid(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiPid, CFG_LOCAL_DATA *pstLocal,
                                   uint32_t *puiAgentType);
uint32_t CFG_GetPartnerCompCliPid(CFG_LOCAL_DATA *pstLocal); // 0 none
bool CFG_IsPidByCompType(uint32_t uiPid, uint32_t uiCompType, CFG_LOCAL_DATA *pstLocal);

// ECMs. Unknown ones are not an ECM, satisfy every state, and are neither dynamic nor inactive.
uint32_t CFG_InitPartnerState(CFG_LOCAL_DATA *pstLocal);
bool CFG_IsEcmPid(uint32_t uiCid, uint32_t uiStaticOnly, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsDynEcmComp(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsPartnerEcmInactive(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetEcmState(uint32_t uiCid, uint32_t uiState, CFG_LOCAL_DATA *pstLocal); // uiCid 0: all active ones
void CFG_SetEcmInactiveFlag(uint32_t uiCid, uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsEcmStateSatisfied(uint32_t uiCid, uint32_t uiState, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsAllEcmStateSatisfied(uint32_t uiState, CFG_LOCAL_DATA *pstLocal); // those that were there at the start
bool CFG_IsNoNeedSendEcmDataReady(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_NotifyEcmDataReady(CFG_LOCAL_DATA *pstLocal); // always 0

// Components and rules that configuration brings.
CFG_CLASS_RESTORE_FN CFG_RestoreParallelComp;
CFG_CLASS_RESTORE_FN CFG_RestoreEcmRuleEx;
uint32_t CFG_RestoreCompEcm(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);

// Subscriptions. A failed one is reported as a failure of this component.
uint32_t CFG_SubscribeEcmStatus(CFG_LOCAL_DATA *pstLocal);  // always 0
uint32_t CFG_SubscribeDbmsStatus(CFG_LOCAL_DATA *pstLocal); // always 0
uint32_t CFG_SubscribeAdmStatus(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SubscribeCLIStatus(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UnSubscribeCompStatus(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal); // always 0
void CFG_ReportFailure4CompSubscribe(uint32_t uiCid, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);

// ADMs of the standby board: the leading one (0 none), and all; *ppstRec is the caller's.
uint32_t CFG_GetSlaveAdmCid(CFG_LOCAL_DATA *pstLocal); // for other components
uint32_t CFG_GetAllSlaveAdmCid(CFG_APP_STATUS_REC **ppstRec, uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal);

// Tool agents that are up.
uint32_t CFG_CreatePartnerVec(CFG_LOCAL_DATA *pstLocal);
void CFG_DeletePartnerVec(CFG_LOCAL_DATA *pstLocal);
void CFG_ClearPartnerVec(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreatePartnerNode(uint32_t uiCid, uint32_t uiReserved, CFG_LOCAL_DATA *pstLocal);
CFG_PARTNER_NODE *CFG_SearchPartnerNode(uint32_t uiCid, uint32_t *puiIndex, CFG_LOCAL_DATA *pstLocal); // or null
uint32_t CFG_DeletePartnerNode(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
