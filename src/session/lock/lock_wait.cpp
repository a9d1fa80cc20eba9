/*
 * Decides how long a configuration request may wait for a lock, and shortens such waits later.
 * GetLockWait picks the time from the request, its session and the state of the batch, or refuses
 * with "busy". EndWaitForFirstCopy goes through the parked messages and cuts long waits back to
 * the session's own time or the short default.
 */
#include "session/lock/lock_wait.h"

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/queue/queue.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

constexpr uint8_t WAIT_MODE_INNER = 3;
constexpr uint32_t WAIT_SHORT_MS = 60 * 1000;

uint16_t AgentTypeOf(uint16_t usSessionId)
{
    // The preset value is the answer if the call doesn't fill in a type.
    uint16_t usAgentType = CFG_AGENT_UNKNOWN;
    DEP_SessionGetAgentType(usSessionId, &usAgentType);
    return usAgentType;
}

// In some products, programs wait for each other however long it takes.
bool IsPatient(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_DefCfgFileIsDat(pstLocal) && AgentTypeOf(usSessionId) == CFG_AGENT_NETCONF;
}

bool WantsLock(const CFG_WAIT_MSG_BUF &stParked)
{
    return stParked.usMsgType == CFG_CFGI_COMMIT || stParked.usMsgType == CFG_CFGI_EDIT_CONFIG ||
           stParked.usMsgType == CFG_CFGI_VALIDATE;
}

} // namespace

// The first matching rule wins, so the order of the tests matters. uiMs is set ahead of some tests
// and holds a value even when the request is refused; use it only with CFG_OK.
uint32_t GetLockWait(const CFG_LOCK_REQ &stReq, const DMS_MSG &stMsg, uint32_t &uiMs, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CfgiHead(&stMsg)->usSessionId;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    const uint8_t ucWaitMode = pstSession ? pstSession->ucWaitMode : 0;
    const uint16_t usWaitTime = pstSession ? pstSession->usWaitTime : 0;
    const bool bFirstTime = !(CfgiHead(&stMsg)->usFlag & CFG_CFGI_FLAG_QUEUED);
    const bool bSystem = CFG_IsSysSessionByID(usSessionId, pstLocal);
    const bool bForFirstCopy = IsBatchRunning(pstLocal->stBackupCb) && !bSystem;
    const uint16_t usAgentType = AgentTypeOf(usSessionId);

    // The session's own time counts only for a message that has not been queued before. A wait
    // time of 30 gives 30000 ms.
    if (stReq.Type == CFG_LOCK_EXCLUSIVE && DEP_IsSessionInWaitMode(usSessionId) && usWaitTime != 0 && bFirstTime &&
        !bForFirstCopy) {
        uiMs = usWaitTime * 1000u;
        CFG_DEBUG("The msg will insert 2 queue in wait mode, SessionID = %u, WaitMode = %u, WaitTime = %u\r\n",
                  usSessionId, ucWaitMode, usWaitTime);
        return CFG_OK;
    }
    uiMs = WAIT_SHORT_MS;
    if (usAgentType == CFG_AGENT_SNMP ||
        (CFG_IsEditConfigLock(usSessionId, pstLocal) && usAgentType != CFG_AGENT_MML && !bSystem))
        return CFG_OK;
    uiMs = CFG_LOCK_WAIT_LONG_MS;
    if (bForFirstCopy || IsPatient(usSessionId, pstLocal))
        return CFG_OK;
    // Only requests that no rule above let through need IsWait to be 1; the others wait regardless
    // of it.
    if (stReq.IsWait != 1) {
        CFG_DEBUG("System is busy, beacause system was locked, SessionID = %u\r\n", usSessionId);
        return Fail(CFG_ERR_SYSTEM_BUSY, "LokSysBusy");
    }
    if (ucWaitMode == WAIT_MODE_INNER)
        uiMs = usWaitTime * 1000u;
    return CFG_OK;
}

void EndWaitForFirstCopy(CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        // MsgExQID is the index into the wait queues, so a null queue must be skipped before the
        // lookup.
        if (CFG_IsNullQueue(stVrCb.MsgExQID, pstLocal))
            continue;
        for (CFG_WAIT_MSG_BUF &stParked : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[stVrCb.MsgExQID].stMsgList)) {
            const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(stParked.usSessionId);
            const bool bOwnTime = DEP_IsSessionInWaitMode(stParked.usSessionId) && pstSession && pstSession->usWaitTime;
            const uint32_t uiMs = bOwnTime ? pstSession->usWaitTime * 1000u : WAIT_SHORT_MS;
            // Waits are only ever shortened. Without an own time, a message with 300 seconds left
            // is cut to 60, while one with 20 left keeps its end.
            if (WantsLock(stParked) && stParked.ullWaitEnd > KEL_MillSecNow() + uiMs &&
                !CFG_IsSysSessionByID(stParked.usSessionId, pstLocal) && !IsPatient(stParked.usSessionId, pstLocal))
                CFG_AdjustMsgTimeout(&stParked, uiMs, pstLocal);
        }
    }
}
