#include "commit/commit_end.h"

#include "frame/failure.h"
#include "frame/queue/message_context.h"
#include "frame/state/domain.h"
#include "platform/model/result_table.h"
#include "session/session.h"

void ReleaseCommit(uint16_t usSessionId, CFG_UNLOCK_MODE enMode, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    GetSessionDomain(usSessionId, uiLrID, uiVrID, pstLocal);
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    const bool bBegun = pstSession && pstSession->usState != CFG_SESSION_STATE_READY;

    Report(CFG_UnLock(uiLrID, uiVrID, usSessionId, enMode, pstLocal), "UnLock");
    if (bBegun) // else the mark may be that of another session's commit
        CFG_ResetVsChangeLsConfig(uiLrID, uiVrID, pstLocal);
    Report(CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_READY, pstLocal), "SessionState");
    Report(CMF_ClearCfgRsltSeqTab(usSessionId, pstLocal), "ClearCfgRslt");
}

uint32_t RemoveCommitRequest(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    return Report(CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal), "DeleteMsg");
}
