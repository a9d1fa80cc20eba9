// The session state machine: a configuration-interface message finds its handler by the state
// of its session, its type and its phase. Handlers change the state; the machine only reads it.
// The states are those of session/session.h, with groups for messages that do not tell all apart.
#pragma once
#include "frame/message/message.h"

inline constexpr uint16_t CFG_SSN_FSM_END = 34; // ends the table; also "none" where a state is remembered

struct CFG_SSN_FSM_ROW {
    uint32_t uiState; // CFG_SESSION_STATE
    uint32_t uiKey;   // CfgSsnKey
    CFG_MSG_HANDLER pfn;
};
constexpr uint32_t CfgSsnKey(uint8_t ucMsgType, uint8_t ucPhase)
{
    return ucMsgType | uint32_t{ucPhase} << 16;
}

extern "C" {

extern const CFG_SSN_FSM_ROW g_astCfgSessionStateProc[220];
extern const char *const g_apszCfgSsnStateDesTbl[34];

// Runs the handler for the message in its session's state. What the handler leaves in
// *ppstRsp is the dispatcher's to send.
CFG_MSG_FN CFG_ScheduleSsnFsm;

// The state in which a message is looked up, from the state of its session. The second group
// are its rules for single message types.
uint32_t CFG_AdjustSsnState(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusState);
uint32_t CFG_AdjustOnEditConfig(const DMS_MSG *pstMsg, uint16_t *pusState);
uint32_t CFG_AdjustOnCommitConfig(const DMS_MSG *pstMsg, uint16_t *pusState);
uint32_t CFG_AdjustOnUpdateTrans(const DMS_MSG *pstMsg, uint16_t *pusState);
uint32_t CFG_AdjustOnDiscardTrans(const DMS_MSG *pstMsg, uint16_t *pusState);
uint32_t CFG_AdjustOnEditSession(const DMS_MSG *pstMsg, uint16_t *pusState);
uint32_t CFG_AdjustOnDeleteTrans(const DMS_MSG *pstMsg, uint16_t *pusState);
uint32_t CFG_AdjustOnUnlock(const DMS_MSG *pstMsg, uint16_t *pusState, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ADJUST_ON_TEST(const DMS_MSG *pstMsg, uint16_t *pusState);

// Never null for the component's table, whose last row takes what no other row does, but for
// the rows that deliberately have no handler.
CFG_MSG_HANDLER CFG_GetHandlerByEvent(uint16_t usState, uint32_t uiKey, const CFG_SSN_FSM_ROW *pstTbl,
                                      CFG_LOCAL_DATA *pstLocal);

// No row matches: CFG_ERR_SSN_FSM_FOULUP and no response.
CFG_MSG_FN CFG_DefaultProcOnInvalid;

// Rows of the message-type table that go straight to the machine.
CFG_MSG_FN CFG_MsgCreateSessionProc;
CFG_MSG_FN CFG_MsgDeleteSessionProc;
CFG_MSG_FN CFG_MsgEditSessionProc;
CFG_MSG_FN CFG_MsgCreateTransProc;
CFG_MSG_FN CFG_MsgDeleteTransProc;
CFG_MSG_FN CFG_MsgCommitProc;
CFG_MSG_FN CFG_ProcessMidRspProc;
CFG_MSG_FN CFG_MsgCancelProc;
CFG_MSG_FN CFG_MsgMidAlterProc;
CFG_MSG_FN CFG_MsgSetCliViewProc;
CFG_MSG_FN CFG_MsgLockConfigProc;
CFG_MSG_FN CFG_MsgUnlockConfigProc;
CFG_MSG_FN CFG_MsgDiscardProc;
CFG_MSG_FN CFG_MsgUpdateProc;
CFG_MSG_FN CFG_MsgMidInputDataProc;
CFG_MSG_FN CFG_MsgPreviewProc;
CFG_MSG_FN CFG_MsgNtfInfoProc;
CFG_MSG_FN CFG_MsgSynCfgDiffProc;
CFG_MSG_FN CFG_MsgQueryAppProc;
CFG_MSG_FN CFG_MsgRefQueryProc;
CFG_MSG_FN CFG_MsgBuildRunProc;
CFG_MSG_FN CFG_MsgQueryStartupConfigProc;

// The same with a look first: at templates that are being edited, at who asked for a difference.
CFG_MSG_FN CFG_MsgEditConfigProc;
CFG_MSG_FN CFG_MsgGetDiffProc;

} // extern "C"
