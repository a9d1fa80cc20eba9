// Messages of application components: updates go atom by atom to the handler of the atom's
// class, actions likewise, queries to the handler of the queried class.
//
// The dispatcher of messages sends whatever stands in *ppstRsp afterwards, also when the
// result is a failure. Who answers later leaves it empty.
#pragma once
#include "cfg.h"

// A transaction type of application messages beside CFG_MSGTRANS_TYPE.
inline constexpr uint8_t CFG_MSGTRANS_TYPE_CANCEL = 6;

struct CFG_APP_TRANS_CTX;

typedef CFG_KEY_ROW<CFG_ATOM_HANDLER> CFG_ATOM_HANDLER_ROW;

// An action that comes behind its cancel is refused. Whoever has begun anew uses the old numbers again, for others.
void ForgetCancelsOf(uint32_t uiSender, CFG_LOCAL_DATA *pstLocal);

extern "C" {

// Message types 0, 2 and 3.
CFG_MSG_FN CFG_UpdateMsgProc;
CFG_MSG_FN CFG_ActionMsgProc;
CFG_MSG_FN CFG_MsgQueryCfgProc;

uint32_t CFG_DispatchAtom(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                          uint16_t usAtomSeq);
CFG_ATOM_HANDLER CFG_GetDamDataHandlerByCid(uint32_t uiClassId, const CFG_ATOM_HANDLER_ROW *pstTbl);
uint32_t CFG_DispatchActionAtom(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// Answers that come back from applications.
CFG_MSG_FN CFG_ActionRspProc;
CFG_MSG_FN CFG_ActionMidRspProc;
CFG_MSG_FN CFG_MsgAppcfgiQueryRspProc;

// A query that nobody serves: status 1 and no records.
CFG_MSG_FN CFG_QueryDefaultProc;

uint32_t CFG_VerifyAppcfgiMsg(void); // 0: an update may be taken

// Answers to the agent whose action runs as an application transaction.
uint32_t CFG_CreateAndSendActionMidRspMsg(const CFG_APP_TRANS_CTX *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateAndSendActionFinalRspMsg(const CFG_APP_TRANS_CTX *pstContext, uint32_t uiRet,
                                            CFG_LOCAL_DATA *pstLocal);

// A queued action or query has waited too long. Both remove its context themselves.
uint32_t CFG_AppcfgiActionMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AppcfgiQueryMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
