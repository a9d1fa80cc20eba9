/*
 * Takes in messages that a CPU limit left in their connections, a few at each timer expiry. Both
 * handlers walk the accepted connections and take at most one message from each per round, and
 * they stop their timer when nothing was waiting. The general limit remembers where it broke off,
 * so the next expiry goes on from there; the limit by access type serves the limited agents once
 * and then the others in repeated rounds.
 */
#include "frame/peer/held_message.h"

#include "frame/entry/connection_events.h"
#include "frame/failure.h"
#include "frame/peer/access_limit.h"
#include "frame/peer/cpu_limit.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t MSGS_PER_EXPIRY = 10;

// Each accepted connection in turn, from that place on. Taking a message in may change the table of connections, so
// every step looks at it anew. The visitor says whether the round goes on. The place behind the last one visited.
template <class Visit> uint32_t ForEachAccepted(const CFG_LOCAL_DATA *pstLocal, Visit visit, uint32_t uiFirst = 0)
{
    for (uint32_t n = 0; pstLocal->pstCocketVec && n < pstLocal->pstCocketVec->uiActive; ++n) {
        // Wraps around: from place 3 of 5 the order is 3, 4, 0, 1, 2. A stop at 4 returns 5, which
        // becomes 0 in the next call if 5 are still active.
        const uint32_t uiPlace = (uiFirst + n) % pstLocal->pstCocketVec->uiActive;
        auto *pstNode = static_cast<CFG_COCKET_NODE *>(pstLocal->pstCocketVec->ppvIndex[uiPlace]);
        if (pstNode && pstNode->uiAccepted == 1 && !visit(pstNode))
            return uiPlace + 1;
    }
    return uiFirst;
}

// Bits 16 to 27 of the Cid, so 0x81230007 gives 0x123.
uint32_t PeerType(const CFG_COCKET_NODE *pstNode)
{
    return CO_CocketGetPeerCid(pstNode->pvCocket) >> 16 & 0xFFF;
}

} // namespace

uint32_t CFG_CpuLimitTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CPULIMIT_CB &stCb = pstLocal->stCpuLimit;
    // The budget is checked between rounds only, so four busy connections give 4, 8 and then 12
    // messages before it ends. Above the limit the round stops after one message, unless the use
    // has dropped by then.
    uint32_t uiBudget = CFG_IsCpuAboveLimit(stCb.stCfg.usCpu) ? 1 : MSGS_PER_EXPIRY;
    for (uint32_t uiTotal = 0; uiTotal < uiBudget;) {
        uint32_t uiRound = 0;
        bool bAbove = false;
        const auto serve = [&](CFG_COCKET_NODE *pstNode) {
            if (CFG_ProcFirstCoMsg(pstNode, pstLocal) == CFG_OK) {
                ++uiRound;
                bAbove = CFG_IsCpuAboveLimit(stCb.stCfg.usCpu);
            }
            return !bAbove;
        };
        stCb.uiNext = ForEachAccepted(pstLocal, serve, stCb.uiNext);
        if (bAbove)
            return CFG_OK; // the next expiry goes on
        // Nothing waits any more; CFG_CpuLimitExec starts the timer again when it next holds a
        // message back.
        if (uiRound == 0) {
            CFG_StopCpuLimitTimer(&stCb, pstLocal);
            return CFG_OK;
        }
        uiTotal += uiRound;
    }
    return CFG_OK;
}

uint32_t CFG_AccessOperCpuLimitTimeOut(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ACCESS_CPULIMIT_CB &stCb = pstLocal->stAccessLimit;
    if (!pstLocal->pstCocketVec) {
        CFG_StopAccessOperCpuLimitTimer(&stCb, pstLocal);
        return CFG_OK;
    }
    SmoothCpuUse();
    // One message from each agent that is limited ...
    uint32_t uiLimited = 0, uiLastType = 0;
    ForEachAccepted(pstLocal, [&](CFG_COCKET_NODE *pstNode) {
        uiLastType = PeerType(pstNode);
        if (CFG_IsNeedCpuLimitAccessType(uiLastType, &stCb))
            uiLimited += CFG_ProcFirstCoMsg(pstNode, pstLocal) == CFG_OK;
        return true;
    });
    CFG_IsAccessOperCpuAboveLimit(&stCb, SmoothCpuUse(), uiLastType, pstLocal);
    // ... and what the others have sent meanwhile.
    uint32_t uiOther = 0;
    // After the loop uiOther holds the last round's count alone: 0 means that the others ran dry,
    // anything else that the budget ended the rounds and more may wait.
    for (uint32_t uiTotal = 0; uiTotal < MSGS_PER_EXPIRY; uiTotal += uiOther) {
        uiOther = 0;
        ForEachAccepted(pstLocal, [&](CFG_COCKET_NODE *pstNode) {
            if (!CFG_IsNeedCpuLimitAccessType(PeerType(pstNode), &stCb))
                uiOther += CFG_ProcFirstCoMsg(pstNode, pstLocal) == CFG_OK;
            return true;
        });
        if (uiOther == 0)
            break;
    }
    return CFG_AccessOperCpuLimitTimer(uiLimited, uiOther, &stCb, pstLocal);
}

uint32_t CFG_AccessOperCpuLimitTimer(uint32_t uiLimitedNum, uint32_t uiOtherNum, CFG_ACCESS_CPULIMIT_CB *pstCb,
                                     CFG_LOCAL_DATA *pstLocal)
{
    // When the limit is off and the round did find something, the timer is left as it is.
    if (uiLimitedNum == 0 && uiOtherNum == 0)
        CFG_StopAccessOperCpuLimitTimer(pstCb, pstLocal);
    else if (pstCb->Enable)
        CFG_RestartAccessOperCpuLimitTimer(pstCb, pstLocal);
    return CFG_OK;
}
