// Requests that pass through the component: actions, questions in their midst, cancels and
// command-line views go from an agent to a peer, and the answers come back. The request waits
// in the wait queue meanwhile.
#pragma once
#include "frame/queue/message_context.h"

inline constexpr uint32_t CFG_ACTION_WAIT_MS = 3600000;
inline constexpr uint32_t CFG_ACTION_LONG_WAIT_MS = 86400000;
inline constexpr uint32_t CFG_CLIVIEW_WAIT_MS = 900000;

struct CFG_WAIT_TIMER_CLASS {
    uint32_t uiClassId;
    uint32_t uiResetNum; // how often the wait of such a request starts anew
};

extern "C" {

extern const CFG_WAIT_TIMER_CLASS g_astCmfWaitTimerClass[3];
extern const uint32_t g_EcmNATClassID[6];

// The session exists (OnNormal) or has no record (OnFailOver).
CFG_MSG_FN CFG_ActionOrgReqOnNormal;
CFG_MSG_FN CFG_ActionMidReqOnNormal;
CFG_MSG_FN CFG_ActionMidRspOnNormal;
CFG_MSG_FN CFG_ActionTerRspOnNormal;
CFG_MSG_FN CFG_ActionOrgReqOnFailOver;
CFG_MSG_FN CFG_ActionMidReqOnFailOver;
CFG_MSG_FN CFG_ActionMidRspOnFailOver;
CFG_MSG_FN CFG_ActionTerRspOnFailOver;
CFG_MSG_FN CFG_RefActionOrgReqOnNormal;
CFG_MSG_FN CFG_RefActionMidReqOnNormal;
CFG_MSG_FN CFG_RefActionMidRspOnNormal;
CFG_MSG_FN CFG_RefActionTerRspOnNormal;
CFG_MSG_FN CFG_MidAlterOrgReqOnNormal;
CFG_MSG_FN CFG_MidAlterMidReqOnNormal;
CFG_MSG_FN CFG_MidAlterMidRspOnNormal;
CFG_MSG_FN CFG_MidAlterTerRspOnNormal;
CFG_MSG_FN CFG_MidAlterOrgReqOnFailOver;
CFG_MSG_FN CFG_MidAlterMidReqOnFailOver;
CFG_MSG_FN CFG_MidAlterMidRspOnFailOver;
CFG_MSG_FN CFG_MidAlterTerRspOnFailOver;
CFG_MSG_FN CFG_CancelOrgReqOnNormal;
CFG_MSG_FN CFG_CancelOrgReqOnFailOver;
CFG_MSG_FN CFG_ProcessMidRspOnNormal;
CFG_MSG_FN CFG_ProcessMidRspOnFailOver;
CFG_MSG_FN CFG_SetCliViewOrgReqOnNormal;
CFG_MSG_FN CFG_SetCliViewTerRspOnNormal;
CFG_MSG_FN CFG_SetCliViewOrgReqOnFailOver;
CFG_MSG_FN CFG_SetCliViewTerRspOnFailOver;
CFG_MSG_FN CFG_MidInputDataOrgReqOnNormal;
CFG_MSG_FN CFG_MidInputDataOrgReqOnFailOver;
CFG_MSG_FN CFG_NtfInfoOrgReqOnNormal;

// The message that tests the way from an agent to an ECM and back.
CFG_MSG_FN CFG_TestOrgReqOnNormal;
CFG_MSG_FN CFG_TestTerRspOnNormal;
CFG_MSG_FN CFG_TestOrgReqOnFailOver;
CFG_MSG_FN CFG_TestTerRspOnFailOver;

// Answers and refusals.
uint32_t CFG_CreateMtnRsp(const DMS_MSG *pstReq, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_DefaultProcOnFailOver(DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// 0 when the session may run the action.
uint32_t CFG_CheckActionRight(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal);
void CFG_CheckActionMsgLen(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal); // only report
void CFG_CheckRefActionMsgLen(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetActionMsgWaitTime(const DMS_MSG *pstReq, uint32_t *puiMs, CFG_LOCAL_DATA *pstLocal);

// Messages that are not simply passed on because of what the waiting request is. *puiHandled
// 1: done, and the context may be gone.
uint32_t CFG_ActionTerRspDispense(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF *pstContext,
                                  uint32_t *puiHandled);
uint32_t CFG_MidAlterTerMsgDispense(uint16_t usQueueId, DMS_MSG *pstAnswer, CFG_LOCAL_DATA *pstLocal,
                                    CFG_WAIT_MSG_BUF *pstContext, DMS_MSG **ppstRsp, uint32_t *puiHandled);
uint32_t CFG_ProcessMidAlterRspOnAction(DMS_MSG *pstAnswer, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal,
                                        uint32_t *puiHandled, DMS_MSG **ppstRsp);
uint32_t CFG_CancelReqDispense(uint16_t usQueueId, DMS_MSG *pstCancel, CFG_LOCAL_DATA *pstLocal,
                               CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiHandled, DMS_MSG **ppstRsp);

// Passes the answer to an inner action on to the application that asked for it.
uint32_t CFG_CfgActionMsgRsp(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF *pstContext);

// Nobody answered in time. Inner requests of some classes may wait several times.
CFG_WAIT_TIMEOUT_FN CFG_ActionMsgTimeoutProc;
CFG_WAIT_TIMEOUT_FN CFG_ExecCfgiActMsgWaitTimeOutProc;
bool CFG_ifWaitTimeLongEnough(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal); // counts this time
uint32_t CMF_GetTimerResetTimeFromAppcfgMsg(const CFG_WAIT_MSG_BUF *pstContext, uint8_t *pucResetNum,
                                            CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_GetWaitTimerClass(uint32_t uiClassId, uint8_t *pucResetNum);

// A pooled message went out or could not; rows of g_astCfgRelActionTbl.
uint32_t CFG_REL_MtnReqSendFail(uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_REL_MidAlterOrgReqSend(uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal,
                                    DMS_MSG **ppstRsp);

bool CFG_IsNATClass(uint32_t uiClassId);
uint32_t CFG_GetECMChannelFromDBRec(CFG_LOCAL_DATA *pstLocal); // 1: NAT classes have a peer of their own

} // extern "C"
