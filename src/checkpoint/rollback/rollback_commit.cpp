#include "checkpoint/rollback/rollback_commit.h"

#include <sstream>
#include <string>
#include <vector>

#include "checkpoint/file_name.h"
#include "checkpoint/management_file.h"
#include "checkpoint/rollback/rollback.h"
#include "checkpoint/rollback/rollback_query.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/model/secret.h"
#include "platform/system/protected_file.h"
#include "session/lock/lock.h"
#include "session/session.h"

namespace
{

void CopyWithoutSecrets(const char *szFrom, const char *szTo)
{
    std::vector<uint8_t> content;
    if (ReadMngFile(szFrom, content))
        return;
    std::istringstream lines(std::string(content.begin(), content.end()));
    std::string shown;
    for (std::string line; std::getline(lines, line);)
        shown += model::WithoutSecrets(line) + '\n';
    PLT_WriteOver(shown, szTo);
}

// The second pass of a rollback means that the first has not committed: its commands are kept for
// a later look.
void KeepDifferences(const CFG_SESSION_CB &stSession, CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_CKP_FILE_NAME_LEN] = "", szFrom[CFG_PATH_LEN], szTo[CFG_PATH_LEN];
    if (CFG_GetCfgDiffFileName(szName, stSession.usSsnId) == CFG_OK &&
        CFG_GetTargetCkpMngFileFullPath(szFrom, szName, stSession.uiVrId) == CFG_OK &&
        CFG_GetAbsolutPathName((std::string("var/log/") + szName).c_str(), szTo, pstLocal) == CFG_OK)
        CopyWithoutSecrets(szFrom, szTo);
    Note("NoCommitInFirstRollback");
}

} // namespace

uint32_t CFG_CheckCommitLockForRollback(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                        CFG_LOCAL_DATA *pstLocal)
{
    CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(uiVrID, pstLocal);
    if (!pstRollback)
        return CFG_ERR_PARA_NULLPTR;
    if (usSessionId != pstRollback->TempSessionForCli)
        return Fail(CFG_ERR_COMMIT_FAILED, "usCliSession");
    CFG_LOCK_NODE *pstLock = CFG_GetSessionLock(uiLrID, uiVrID, pstRollback->Worksession, pstLocal);
    if (!pstLock)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetSession");
    if (pstLock->LockEvt != CFG_ERR_IS_ROLLBACK)
        return Fail(CFG_ERR_COMMIT_FAILED, "uiLockEvt");
    CFG_DEBUG("CFG_CheckCommitForRollback usSessionId 0x%x", usSessionId);
    if (pstRollback->bNotifyCommit != 1) {
        const CFG_WAIT_MSG_BUF *pstContext =
            CFG_GetAppMsgContext(pstRollback->Worksession, pstRollback->WorkTrans, pstLocal);
        if (!pstContext)
            return CFG_ERR_PARA_NULLPTR;
        TellRollbackProgress(*pstRollback, pstContext, CFG_ROLLBACK_COMMITTING, pstLocal);
        pstRollback->bNotifyCommit = 1;
        const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(pstRollback->Worksession);
        if (pstSession && pstSession->usState == CFG_SESSION_STATE_ROLLBACK_SEC)
            KeepDifferences(*pstSession, pstLocal);
    }
    pstLock->CheckNum = 0;
    return CFG_OK;
}
