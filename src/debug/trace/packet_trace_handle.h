// A packet trace ends with its time, with its session, or when an operator has all of them end.
// Ending one deletes its configuration.
#pragma once
#include "frame/time/timer.h"

inline constexpr uint32_t CFG_ACTION_UNDO_DEBUG_ALL = 0x0815609A; // u32 seconds
inline constexpr uint32_t CFG_CLASS_PKT_DEBUG_ALL = 0x09BF4073;
inline constexpr uint32_t CFG_PKT_SESSION_MS = 300000;

// One handle, in the local data's list, in ascending order.
struct CFG_PKT_TRC_NODE {
    DLL_NODE stNode;
    CFG_TIMER stTimer;
    uint32_t uiTimeOut; // milliseconds; 0 none
    uint32_t uiHandle;
};

extern "C" {

// After a while, all of them.
CFG_ACTION_FN CFG_PktTrcUndoDbgAll;
uint32_t CFG_StartPktTrcUndoDbgAllTimer(uint16_t usSessionId, uint32_t uiMs, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_UndoDbgAllTimeout;

// Of a session: when it is deleted, and those that were forgotten.
uint32_t CFG_UndoPktTrcOnDeleteSession(uint16_t usSessionId, uint32_t uiTransFlag, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartPktTrcTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_PktTrcTimeout;
uint32_t CFG_CleanPktTrcSession(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_NotifyUndoPktTrcHandle(uint32_t uiHandle, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_NotifyUndoPktTrcFilter(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// The list follows the handles that are configured. pstBefore null: at the end.
uint32_t CFG_ProPktTrcHandleOnRealTime(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InsertPktTrcNode(DLL_LIST *pstList, uint32_t uiHandle, CFG_PKT_TRC_NODE *pstBefore,
                              CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdatePktTrcNode(DLL_LIST *pstList, uint32_t uiHandle, CFG_PKT_TRC_NODE *pstNode,
                              CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeletePktTrcNode(DLL_LIST *pstList, uint32_t uiHandle, CFG_PKT_TRC_NODE *pstNode,
                              CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_PktTrcOneTimeout;

} // extern "C"
