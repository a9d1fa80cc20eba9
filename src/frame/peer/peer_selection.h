// Which of up to four ECM peers serves a request: by the kind of agent and operation, in turn
// where several may; and always the same one for a session or transaction that is pinned.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_ECM_MAX = 4;
inline constexpr uint32_t CFG_SLT_TARGET_MAX = 4;
inline constexpr uint32_t CFG_SLT_AGENT_NUM = 4;
inline constexpr uint32_t CFG_SLT_OPER_NUM = 5;
inline constexpr uint16_t CFG_SLT_AGENT_NAT = 3; // actions on NAT classes choose like SNMP
inline constexpr uint16_t CFG_SLT_LEVEL_TRANS = 0;
inline constexpr uint16_t CFG_SLT_LEVEL_SESSION = 1;

enum CFG_SLT_OPER : uint16_t {
    CFG_SLT_OPER_OTHER = 0,
    CFG_SLT_OPER_EDIT = 1, // never looks at pins
    CFG_SLT_OPER_ACTION = 2,
    CFG_SLT_OPER_QUERY = 3,
    CFG_SLT_OPER_SYNC = 4,
};

struct CFG_SLT_POLICY {
    uint16_t usCounter; // whose turn it is
    uint16_t usNum;
    uint32_t auiTarget[CFG_SLT_TARGET_MAX];
    uint32_t auiWeight[CFG_SLT_TARGET_MAX]; // only shown
};

struct CFG_SLT_RULE {
    uint32_t uiAgentCompType; // 0: the rule is by agent
    uint16_t usAgent;
    uint16_t usOper;
    uint32_t uiWeight;
    uint32_t uiTargetCid;
};

struct CFG_SLT_REQ {
    uint32_t uiAgentCompType; // 0 unknown
    uint16_t usAgent;
    uint16_t usOper;
    uint32_t uiSessionId;
    uint32_t uiTransId; // CFG_TRANS_NONE: none
};

// One pinned session or transaction.
struct CFG_SLT_CACHE_NODE {
    KEL_AVL3_NODE stNode;
    uint32_t uiTargetCid;
    uint16_t usSessionId;
    uint16_t usLevel;
    uint32_t uiTransId; // CFG_TRANS_NONE for a session
};

// The policies of agents of one component type.
struct CFG_SLT_TYPE_BLOCK {
    uint32_t uiAgentCompType;
    CFG_SLT_POLICY astPolicy[CFG_SLT_OPER_NUM];
};

struct CFG_SLT_CB {
    uint32_t uiDefaultCid;                                          // serves when no policy has a target
    CFG_SLT_POLICY astPolicy[CFG_SLT_AGENT_NUM * CFG_SLT_OPER_NUM]; // agent * CFG_SLT_OPER_NUM + operation
    VEC_VECTOR *pstTypeVec;                                         // CFG_SLT_TYPE_BLOCK
    KEL_AVL3_TREE stCache;                                          // CFG_SLT_CACHE_NODE
    KEL_AVL3_INFO stCacheInfo;
};

typedef uint32_t CFG_ECM_STATE_FN(uint32_t uiOldState, uint32_t uiNewState, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);

struct CFG_ECMSLT_CB {
    uint32_t auiCid[CFG_ECM_MAX];
    uint32_t auiState[CFG_ECM_MAX]; // 4: its data are ready
    uint32_t uiDefaultCid;
    uint32_t uiNum;
    CFG_SLT_CB stSelector;
    CFG_ECM_STATE_FN *pfnStateChange;
};

struct CFG_CFGI2OPER_ROW {
    uint32_t uiMsgType;
    uint32_t uiOper; // CFG_SLT_OPER
};

extern "C" {

extern const CFG_CFGI2OPER_ROW g_astCfgi2Oper[21];
extern uint32_t g_bEcmMultiInstance; // the product's policy; 0: only the first ECM counts

// The peer for a message type; with a transaction that may be pinned; for NAT classes.
uint32_t CFG_ECMSLT_Select(uint16_t usSessionId, uint32_t uiMsgType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ECMSLT_SelectByTrans(uint16_t usSessionId, uint32_t uiTransId, uint32_t uiMsgType,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ECMSLT_SelectByTransIfNatClass(uint16_t usSessionId, uint32_t uiTransId, uint32_t uiMsgType,
                                            CFG_LOCAL_DATA *pstLocal);

// Pins. Deleting a session with uiAll 1 also frees its transactions.
uint32_t CFG_ECMSLT_AddSession(uint16_t usSessionId, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ECMSLT_DeleteSession(uint16_t usSessionId, uint32_t uiAll, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ECMSLT_AddTrans(uint16_t usSessionId, uint32_t uiTransId, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ECMSLT_DeleteTrans(uint16_t usSessionId, uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal);

// Peers come and go. UnInit leaves an empty selector that may still be asked.
uint32_t CFG_ECMSLT_Init(uint32_t uiDefaultCid, CFG_ECM_STATE_FN *pfnStateChange, CFG_LOCAL_DATA *pstLocal);
void CFG_ECMSLT_UnInit(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ECMSLT_SetEcmStatus(uint32_t uiCid, uint32_t uiState, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ECMSLT_EnableEcm(CFG_ECMSLT_CB *pstEcm, uint32_t uiIndex, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ECMSLT_EnableEcmNormal(CFG_ECMSLT_CB *pstEcm, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ECMSLT_EnableEcmEx(CFG_ECMSLT_CB *pstEcm, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ECMSLT_DisableEcm(uint32_t uiAgentCompType, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
CFG_ECM_STATE_FN CFG_ECMSLT_StatChangeNotify;

// The selector itself, which knows nothing of peers.
uint32_t CFG_SLT_Init(CFG_SLT_CB *pstSlt, uint32_t uiDefaultCid, CFG_LOCAL_DATA *pstLocal);
void CFG_SLT_UnInit(CFG_SLT_CB *pstSlt, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SLT_AddSelectRule(CFG_SLT_CB *pstSlt, const CFG_SLT_RULE *pstRule, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SLT_Select(CFG_SLT_CB *pstSlt, const CFG_SLT_REQ *pstReq, uint32_t *puiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SLT_DoSelect(CFG_SLT_CB *pstSlt, const CFG_SLT_REQ *pstReq, uint32_t *puiCid);
CFG_SLT_POLICY *CFG_SLT_GetPolicy(CFG_SLT_CB *pstSlt, uint16_t usAgent, uint16_t usOper);
CFG_SLT_POLICY *CFG_SLT_GetPolicyByAgentCType(CFG_SLT_CB *pstSlt, uint32_t uiAgentCompType, uint16_t usOper);
CFG_SLT_POLICY *CFG_SLT_GetOrCreatePolicyByAgentCType(CFG_SLT_CB *pstSlt, uint32_t uiAgentCompType, uint16_t usOper,
                                                      CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SLT_CacheInsertNode(CFG_SLT_CB *pstSlt, const CFG_SLT_CACHE_NODE *pstNew, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SLT_CacheInsertSess(CFG_SLT_CB *pstSlt, uint16_t usSessionId, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SLT_CacheInsertTrans(CFG_SLT_CB *pstSlt, uint16_t usSessionId, uint32_t uiTransId, uint32_t uiCid,
                                  CFG_LOCAL_DATA *pstLocal);
void CFG_SLT_DeleteNode(CFG_SLT_CB *pstSlt, CFG_SLT_CACHE_NODE *pstNode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SLT_CacheDeleteSess(CFG_SLT_CB *pstSlt, uint16_t usSessionId, uint32_t uiAll, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SLT_CacheDeleteTrans(CFG_SLT_CB *pstSlt, uint16_t usSessionId, uint32_t uiTransId,
                                  CFG_LOCAL_DATA *pstLocal);
void CFG_SLT_DeleteComp(CFG_SLT_CB *pstSlt, uint32_t uiAgentCompType, uint32_t uiCid);
void CFG_SLT_DeleteTargetComp(CFG_SLT_POLICY *pstPolicy, uint32_t uiCid);
uint16_t CFG_SLT_GetOperByMsgType(uint32_t uiMsgType);
uint16_t CFG_SLT_GetAgentType(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
int32_t CFG_SLT_CompareByTrans(const void *pvA, const void *pvB);
void CFG_SLT_PrintDebugInfo(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint);

} // extern "C"
