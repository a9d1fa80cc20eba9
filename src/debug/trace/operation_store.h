// Operations of users, kept session by session, and those of tools. What counts as one:
// debug/trace/operation_trace.h.
//
// Type 20 keeps everything in one store of its own; type 45 holds the beginnings and ends of
// sessions as plain records.
#pragma once
#include "debug/registration.h"

inline constexpr uint32_t CFG_OPER_STEP_NUM = 200; // of a session, and of the tools' list
inline constexpr uint32_t CFG_OPER_OFFLINE_NUM = 8;
inline constexpr uint32_t CFG_OPER_LONG_SECONDS = 180;

// First parameter of an update.
inline constexpr uint32_t CFG_OPER_UPDATE_RESULT = 0; // the component's result
inline constexpr uint32_t CFG_OPER_UPDATE_RSP = 1;    // the answer has been sent

struct CFG_USER_OPER_REC {
    DLL_NODE stNode; // in the tools' list
    char *User;      // owned
    uint32_t ToolsCID;
    QEB_SYSTIME StartTime;
    uint32_t Channel;
    uint32_t TranNo;
    uint16_t Ssn; // 0xFFFF until the answer names it
    uint16_t State;
    uint8_t Act; // message type
    uint16_t Op; // of the first block
    uint32_t CFGRst;
    uint32_t MsgRst;
    uint32_t Info; // what the request is about
    QEB_SYSTIME ResponseTime;
    uint32_t cpuLimitState;
};
struct CFG_OPER_STEP_REC {
    DLL_NODE stNode;
    QEB_SYSTIME StartTime;
    uint32_t TranNo;
    uint16_t Act;
    uint16_t Op;
    uint32_t CFGRst;
    uint32_t MsgRst;
    uint32_t Info;
    QEB_SYSTIME ResponseTime;
    uint16_t State;
    uint32_t cpuLimitState;
};
struct CFG_OPER_SSN_NODE {
    DLL_NODE stNode;
    char *User; // owned
    uint32_t ToolsCID;
    uint32_t Channel;
    uint16_t Ssn;
    DLL_LIST stStepList; // CFG_OPER_STEP_REC, oldest first
};
struct CFG_OPER_TRACE_CB {
    DLL_LIST stOnlineList;  // CFG_OPER_SSN_NODE
    DLL_LIST stOfflineList; // the same, of sessions that are closed
    DLL_LIST stToolsList;   // CFG_USER_OPER_REC
};

extern "C" {

// Handlers of type 20 and of type 45. pvData is the message.
CFG_DBG_DATA_FN CFG_DBG_InsertOperateRec;
CFG_DBG_DATA_FN CFG_DBG_UpdateOperateRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatAllOperateRec;
CFG_DBG_FREE_FN CFG_DBG_FreeOneOperateRec;
CFG_DBG_DATA_FN CFG_DBG_DeleteOneOperateRec;
CFG_DBG_DATA_FN CFG_DBG_InsertUserOperateRec;
CFG_DBG_DATA_FN CFG_DBG_UpdateUserOperateRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatAllUserOperateRec;
CFG_DBG_FREE_FN CFG_DBG_FreeOneUserOperateRec;
CFG_DBG_DATA_FN CFG_DBG_DeleteOneUserOperateRec;
CFG_DBG_COMPARE_FN CFG_DBG_CompareUserOperateRec;

// What a message says about its operation.
void CFG_DBG_ModifyUserOperByMsg(CFG_USER_OPER_REC *pstRec, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
bool CFG_DBG_CheckMsgInfocode(const DMS_MSG *pstMsg); // false: a sign of life that says nothing
void CFG_DBG_GetKeyInfo(const DMS_MSG *pstMsg, uint32_t *puiInfo);
void CFG_DBG_SetKeyInfo(const DMS_MSG *pstMsg, uint8_t ucMsgType, uint32_t *puiInfo);
uint32_t CFG_GetCpuLimitType(uint32_t uiSender, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DBG_DoUpdateUserOperateRecRsltFast(CFG_USER_OPER_REC *pstRec, const DMS_MSG *pstMsg, uint32_t uiKind,
                                                uint32_t uiValue, uint32_t *puiFound); // for other components
uint32_t CFG_DBG_UpdateUserOperateRecOps(CFG_OPER_TRACE_CB *pstStore, const DMS_MSG *pstMsg, uint32_t uiKind,
                                         uint32_t uiValue);
uint32_t CFG_DBG_UpdateUserOperateRecCommon(CFG_OPER_TRACE_CB *pstStore, const DMS_MSG *pstMsg, uint32_t uiKind,
                                            uint32_t uiValue);
void CFG_DBG_DiagLongOperateRec(const CFG_USER_OPER_REC *pstRec); // a line in the log for a slow one

// The store. Insert: 1 when the record was taken; its user name is the store's then.
uint32_t CMF_InitOperDebug(uint32_t uiType);
uint32_t CMF_InsertOneOperDebugInfoNode(uint32_t uiType, const CFG_USER_OPER_REC *pstRec, uint32_t uiSize,
                                        uint32_t uiLrID, uint32_t uiVrID);
uint32_t CMF_InsertOneOpsDebugInfoNode2List(CFG_OPER_TRACE_CB *pstStore, const CFG_USER_OPER_REC *pstRec);
uint32_t CMF_InsertOneCommonDebugInfoNode2List(CFG_OPER_TRACE_CB *pstStore, const CFG_USER_OPER_REC *pstRec);
CFG_OPER_SSN_NODE *CMF_AddCommonSessionInfo2List(CFG_OPER_TRACE_CB *pstStore, const CFG_USER_OPER_REC *pstRec);
void CMF_MoveOperationList2Offline(uint16_t usSessionId);
void CMF_DeleteSpecSessionDebugInfo(DLL_LIST *pstList, CFG_OPER_SSN_NODE *pstSession);
void CMF_DeleteOneSessionDebugInfo(CFG_OPER_SSN_NODE *pstSession);
void CMF_DeleteOneOperDebugInfoNode(CFG_OPER_TRACE_CB *pstStore);
void CMF_DeleteOneOpsDebugInfoNode(CFG_USER_OPER_REC *pstRec);

} // extern "C"
