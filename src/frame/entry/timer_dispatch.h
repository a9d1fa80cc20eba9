// What happens when a timer expires or a queued request has waited too long.
#pragma once
#include "frame/queue/message_context.h"
#include "frame/time/timer.h"

#pragma pack(push, 4)
struct CFG_TIMEOUT_ROW {
    uint32_t uiEvt; // CFG_TIMER_EVT; CFG_TIMER_END without handler ends the table
    CFG_TIMEOUT_HANDLER pfn;
    CFG_TIMEOUT_FREE pfnFree; // null: the owner is freed as a plain block
};
struct CFG_WAIT_TIMEOUT_ROW {
    uint16_t usMsgType;
    uint16_t usState; // CFG_SESSION_STATE of the context's session
    CFG_WAIT_TIMEOUT_HANDLER pfn;
};
#pragma pack(pop)

// What the platform delivers on the timer interface, packed as it is sent.
struct __attribute__((packed)) CFG_TIMER_MSG_REC {
    uint32_t uiTimerName;
    uint64_t ullMsgPara;
    CFG_TIMER_PARA *pstPara;
    uint8_t aucSpare[12];
};
static_assert(sizeof(CFG_TIMER_MSG_REC) == 32 && offsetof(CFG_TIMER_MSG_REC, pstPara) == 12);
struct CFG_TIMER_MSG {
    uint8_t ucKind; // 0 relative, 1 absolute
    uint8_t aucSpare1[3];
    uint32_t uiNum;
    uint8_t aucSpare2[8];
    CFG_TIMER_MSG_REC astRec[]; // uiNum of them
};
static_assert(offsetof(CFG_TIMER_MSG, astRec) == 16);

extern "C" {

extern const CFG_TIMEOUT_ROW g_astCfgTimeOutMsgProcTbl[82];
extern const CFG_TIMEOUT_ROW g_astCfgTimeOutMsgProcTbl2[18];
extern const CFG_WAIT_TIMEOUT_ROW g_astCfgMsgWaitTimeOutProcTbl[53];

uint32_t CFG_TimeOutMsgProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_TimerEvtProc(uint32_t uiTimerName, CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);

// The handler from both tables, then from the product; null when nobody knows the event. The
// other two look into one table.
CFG_TIMEOUT_HANDLER CFG_GetTimeOutHandler(uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_HANDLER CFG_GetTimeOutHandlerExt(uint32_t uiEvt, const CFG_TIMEOUT_ROW *pstTbl);
CFG_TIMEOUT_FREE CFG_GetTimeOutFreeHandleExt(uint32_t uiEvt, const CFG_TIMEOUT_ROW *pstTbl);
// Ends a timer before it has fired, with what it owns.
void CFG_DestroyTimer(CFG_BASE_TIMER *pstTimer, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FREE CFG_GetTimeOutFreeHandle(uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal);

// A queued request has waited too long: its own handler answers, or the requester hears that
// the time is over or why the system is busy. The context is gone afterwards unless a handler
// kept it.
CFG_TIMEOUT_FN CFG_MsgWaitTimeout;
uint32_t CFG_ExecMsgWaitTimeOutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiHandled, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ExecAppcfgiMsgWaitTimeOutProc(CFG_WAIT_MSG_BUF *pstContext, uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendWaitTimeOutMsg(CFG_WAIT_MSG_BUF *pstContext, uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal);
CFG_WAIT_TIMEOUT_HANDLER CFG_GetMsgWaitTimeOutHandler(uint16_t usMsgType, uint16_t usState,
                                                      const CFG_WAIT_TIMEOUT_ROW *pstTbl, CFG_LOCAL_DATA *pstLocal);

CFG_TIMEOUT_FN CFG_MsgGetAppFileWaitTimeout;

} // extern "C"
