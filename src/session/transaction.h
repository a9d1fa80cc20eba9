// An agent opens, ends, updates and discards its session's transaction by message. The peers
// that hold candidate data take part: the request waits in a queue until they have answered.
#pragma once
#include "cfg.h"

#pragma pack(push, 1)
// First block of a request to create a transaction, behind the message header.
struct CFG_CREATE_TRANS_BLOCK {
    CFG_CFGI_BLOCK stBlock;
    uint8_t ucEffectMode; // CFG_EFFECT_MODE
    uint8_t aucRes[3];
    uint32_t auiFlow[2]; // identifier of the change's flow; valid with CFG_MSGFLAG_FLOW_ID
};

// The answer to a session that asks whether it may give up its changes.
struct CFG_GIVEUP_RSP {
    uint16_t usType; // 63
    uint16_t usLen;  // 9
    uint32_t uiResult;
    uint16_t usRes;
    uint8_t ucInfoCodeNum;
    uint8_t ucRes;
    uint8_t ucCandidate; // CFG_CANDIDATE_*
};
#pragma pack(pop)
static_assert(sizeof(CFG_CREATE_TRANS_BLOCK) == 16 && offsetof(CFG_CREATE_TRANS_BLOCK, auiFlow) == 8);
static_assert(sizeof(CFG_GIVEUP_RSP) == 13);

inline constexpr uint16_t CFG_MSGFLAG_FLOW_ID = 0x4000;
inline constexpr uint16_t CFG_BLOCK_TRANS_DISCARD = 22; // discard the candidate's changes
inline constexpr uint16_t CFG_BLOCK_TRANS_GIVEUP = 63;  // ask only
inline constexpr uint16_t CFG_BLOCK_TRANS_AT_ONCE = 18; // an update in wait mode that is answered at once
inline constexpr uint8_t CFG_CANDIDATE_CHANGED = 0;
inline constexpr uint8_t CFG_CANDIDATE_EMPTY = 1;
inline constexpr uint8_t CFG_CANDIDATE_TESTRUN = 2; // changed, and the command line runs a trial

extern "C" {

// The session state machine's handlers.
CFG_MSG_FN CFG_CreateTransactionOrgReqOnIdle;
CFG_MSG_FN CFG_CreateTransactionOrgReqOnNormal;
CFG_MSG_FN CFG_CreateTransactionOrgReqOnDelTrans;
CFG_MSG_FN CFG_CreateTransactionOrgReqOnFailOver;
CFG_MSG_FN CFG_CreateTransactionOrgReqOnDeleting;
CFG_MSG_FN CFG_CreateTransactionOrgReqOnRollbackConfig;
CFG_MSG_FN CFG_DeleteTransactionOrgReqOnReady;
CFG_MSG_FN CFG_DeleteTransactionOrgReqOnFailOver;
CFG_MSG_FN CFG_DeleteTransactionOrgReqOnIdle;
CFG_MSG_FN CFG_DeleteTransactionOrgReqOnDelTrans;
CFG_MSG_FN CFG_DeleteTransactionOrgReqOnConfig;
CFG_MSG_FN CFG_DeleteTransactionOrgReqOnCommit;
CFG_MSG_FN CFG_DeleteTransactionOrgReqOnRollBack;
CFG_MSG_FN CFG_DeleteTransactionTerRspOnDelTrans;
CFG_MSG_FN CFG_DiscardOrgReqOnIdle;
CFG_MSG_FN CFG_DiscardOrgReqOnFailOver;
CFG_MSG_FN CFG_DiscardOrgReqOnDelTrans;
CFG_MSG_FN CFG_DiscardOrgReqOnDeleting;
CFG_MSG_FN CFG_DiscardOrgReqOnReady;
CFG_MSG_FN CFG_DiscardOrgReqOnEditConfig;
CFG_MSG_FN CFG_DiscardOrgReqOnCommit;
CFG_MSG_FN CFG_DiscardOrgReqOnRollbackConfig;
CFG_MSG_FN CFG_DiscardTerRspOnReady;
CFG_MSG_FN CFG_UpdateOrgReqOnFailOver;
CFG_MSG_FN CFG_UpdateOrgReqOnIdle;
CFG_MSG_FN CFG_UpdateOrgReqOnReady;
CFG_MSG_FN CFG_UpdateOrgReqOnDeleting;
CFG_MSG_FN CFG_UpdateOrgReqOnDelTrans;
CFG_MSG_FN CFG_UpdateOrgReqOnTestRun;
CFG_MSG_FN CFG_UpdateOrgReqOnCommit;
CFG_MSG_FN CFG_UpdateOrgReqOnRollbackConfig;
CFG_MSG_FN CFG_UpdateTerRspOnReady;

// The peers did not answer in time: the session is usable again, the request is answered by
// the caller.
CFG_WAIT_TIMEOUT_FN CFG_DelTransMsgTimeoutProc;
CFG_WAIT_TIMEOUT_FN CFG_DiscardMsgTimeoutProc;
CFG_WAIT_TIMEOUT_FN CFG_UpdateMsgTimeoutProc;

CFG_MSG_FN CFG_DiscardConfig;
CFG_MSG_FN CFG_GiveupConfig;
// After the peers agreed: drops the candidate and leaves the session idle.
uint32_t CFG_ContinueDeleteTransaction(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// First step of every answer: *puiDone 0 when the next peer has been asked and the caller has
// to wait for it. A failure of one peer ends the request; the next is not asked.
uint32_t CFG_TransactionTerRspPreProc(DMS_MSG *pstMsg, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal);
// Asks a peer to delete, update or discard its part: message types 14, 15 and 16.
uint32_t CFG_SendOperateTransReq(uint16_t usSessionId, uint32_t uiTransNo, uint8_t ucMsgType, uint32_t uiPeer,
                                 CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_CreateOperTransRspMsg(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                   DMS_MSG **ppstRsp);
uint32_t CFG_CreateUpdateRspOnReady(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                    DMS_MSG **ppstRsp);
uint32_t CFG_CreateReturnRsp(const DMS_MSG *pstMsg, uint32_t uiResult, uint8_t ucCandidate, CFG_LOCAL_DATA *pstLocal,
                             DMS_MSG **ppstRsp);

// The first block of a type, whole within the message; or null.
const CFG_CFGI_BLOCK *CFG_GetBlockByOperType(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t usBlockType);

} // extern "C"
