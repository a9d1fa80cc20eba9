// What the stages of a verification share: their messages between the boards, and their alarms.
#pragma once
#include <functional>

#include "frame/message/message.h"
#include "ha/verification/verification.h"

// The message's one block; null unless it is at least a T, and the message holds all that it says.
template <class T> const T *VerifyBlock(const DMS_MSG *pstMsg)
{
    constexpr uint32_t HEAD = sizeof(CFG_CFGI_MSG_HDR), BLOCK = sizeof(CFG_CFGI_BLOCK);
    if (CFG_CommMsgLenGet(pstMsg) < HEAD + sizeof(T))
        return nullptr;
    const auto *pstBlock = reinterpret_cast<const T *>(CfgiHead(pstMsg) + 1);
    const uint32_t uiLen = BLOCK + pstBlock->OpLen;
    return uiLen >= sizeof(T) && CFG_CommMsgLenGet(pstMsg) >= HEAD + uiLen ? pstBlock : nullptr;
}

// 0 for a request on the standby and for an answer on the active board.
uint32_t CheckVerifyPhase(uint32_t uiPhase, const CFG_LOCAL_DATA *pstLocal);

// One block on its way to the standby or back, without its content. Null when memory is short.
DMS_MSG *NewVerifyRequest(CFG_MSVERIFY_CB &stCb, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal);
DMS_MSG *NewVerifyAnswer(const DMS_MSG *pstReq, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal);
// The standby has answered: the run goes on when it may and the answer can be taken, else it stops.
uint32_t GoOnWithAnswer(uint32_t (*pfnCheck)(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb),
                        const std::function<uint32_t(CFG_MSVERIFY_CB *pstCb)> &fnTake, CFG_LOCAL_DATA *pstLocal);

// Raises or clears CFG_ALARM_CONFIG_NOT_SYNC or a virtual system's CFG_ALARM_STARTUP_NOT_SYNC, and
// keeps the list of active alarms in step.
uint32_t SendVerifyAlarm(uint32_t uiAction, uint32_t uiAlarmId, uint32_t uiVrID, const QEB_SYSTIME &stNow,
                         CFG_LOCAL_DATA *pstLocal);
