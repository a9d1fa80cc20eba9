// Which configuration-interface requests may not run now: during an upgrade, a fail-over, a
// restore, a deletion of all configuration, or while the system is locked.
#pragma once
#include "cfg.h"

extern "C" {

// The blocks of a message are sound. On failure a response may be left for the sender.
CFG_MSG_FN CFG_CheckCfgiMsg;

// 0: go on; 1: refused, with the response unless memory was short.
CFG_MSG_FN CFG_CheckMsgProcOnSpecialScene;

// Single checks: 1 go on, 0 refused, with the response ...
CFG_MSG_FN CFG_IssuCheckCfgiMsg;
CFG_MSG_FN CFG_DeleteConfigCheckCfgiMsg;
CFG_MSG_FN CFG_CheckCfgiMsgOnLockSystem;
CFG_MSG_FN CFG_2ndRestoreCheckCfgiMsg;
CFG_MSG_FN CFG_ConfigTmpltCheckCfgiMsg;
uint32_t CFG_CheckByMsgTypeIn2ndRestore(const CFG_SESSION_CB *pstSession, uint8_t ucMsgType, CFG_LOCAL_DATA *pstLocal);
// ... but here 1 is refused.
CFG_MSG_FN CFG_CheckCfgiMsgCannotProcOnFailOver;

// How long messages take, by type, while performance tracing is on.
void CFG_CFGIMsgPerfStatBegin(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
void CFG_CFGIMsgPerfStatEnd(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Whether the session is the sender's, or he works for its owner: the partners do, and the command line.
bool SpeaksFor(uint32_t uiSender, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// Whether the sender may say this: a reserved session takes no agent's request, any other those of its own agent, and
// answers come from those who are asked.
bool IsFromRightSender(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
// Whether the message has the number of a request of another kind that waits in its session.
bool UsesNumberTwice(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

// The trace record of a user's or a template's operation: opened by its request, closed here with
// a failure or later with the terminal response. Other messages have none.
void OpenOperationTrace(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal);
void CloseOperationTrace(DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
