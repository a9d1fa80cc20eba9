#include "frame/entry/download_save.h"

#include "file/inner_transaction.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/script_lock.h"
#include "session/lock/lock.h"
#include "session/system_session.h"

namespace
{

// The session gives back what it held; one that was made for the script goes.
void ReleaseSession(uint16_t usSessionId, uint8_t ucLockFlag, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal) == CFG_OK)
        CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    if (ucLockFlag == 1)
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
}

uint32_t StartSave(CFG_COPY_RFILE_CB *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = pstContext->usSessionId;
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return uiRet;
    CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    CFG_LOCK_REQ stReq{};
    if (uint32_t uiRet = CFG_SetLockEvent(usSessionId, CFG_LOCK_SHARED, CFG_ERR_IS_LOCK_CONFIG, &stReq, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_Lock(uiLrID, uiVrID, &stReq, pstLocal))
        return uiRet;

    CFG_SAVE_REC stRec{};
    if (uint32_t uiRet = CopyText(stRec.szFileName, CFG_DefStartupNameGet(uiVrID, pstLocal)))
        return uiRet;
    stRec.ucSaveType = CFG_SAVE_DEFAULT_FILE;
    stRec.ucSaveStartup = 1;
    stRec.uiVrId = uiVrID;
    return CFG_StartSaveMtnTransWithPrivate(&stRec, CFG_DownloadRollbackFree, pstContext, pstLocal);
}

uint32_t AnswerApplication(const CFG_COPY_RFILE_CB *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    Msg pstReq(CMF_MsgHolder_BuildMsg(pstContext->pvHolder));
    if (!pstReq)
        return CFG_ERR_MALLOC_FAILED;
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiRet = CMF_GetNextAtom(pstReq.get(), &pstAtom))
        return uiRet;
    DMS_MSG *pstRsp = nullptr;
    if (uint32_t uiRet = CFG_CreateActionRspMsg(pstReq.get(), pstAtom, uiResult, pstLocal, &pstRsp))
        return uiRet;
    return CFG_SendAppcfgiMsg(DMS_MsgSendCidGet(pstReq.get()), pstRsp, pstLocal);
}

} // namespace

uint32_t CFG_DownloadRollbackProc(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "UpDownLoadLock");
    const CFG_SCRIPT_LOCK stHeld = pstLocal->stScriptLock;
    if (stHeld.usSsnId == CFG_SESSION_NONE)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "UpDownLoadLock");
    pstLocal->stScriptLock = CFG_NO_SCRIPT_LOCK;
    ForgetScriptSession(stHeld.usSsnId, pstLocal); // the lock now ends with the save

    CFG_COPY_RFILE_CB *pstContext = CFG_CreateCopyRFileCB(pstReq, stHeld.usSsnId, pstLocal);
    uint32_t uiRet = CFG_ERR_MALLOC_FAILED;
    if (pstContext) {
        pstContext->ucLockFlag = stHeld.ucLockFlag;
        uiRet = StartSave(pstContext, pstLocal);
    }
    if (uiRet == CFG_OK)
        return CFG_OK;
    ReleaseSession(stHeld.usSsnId, stHeld.ucLockFlag, pstLocal);
    CFG_DestoryCopyRFileCB(pstContext);
    return Fail(uiRet, "StartSaveMtn");
}

void CFG_DownloadRollbackFree(void *pvPrivate, DMS_MSG **, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstContext = static_cast<CFG_COPY_RFILE_CB *>(pvPrivate);
    if (!pstContext) {
        Fail(CFG_ERR_PARA_NULLPTR, "dlfin");
        return;
    }
    ReleaseSession(pstContext->usSessionId, pstContext->ucLockFlag, pstLocal);
    Report(AnswerApplication(pstContext, uiResult, pstLocal), "dlfin");
    CFG_DestoryCopyRFileCB(pstContext);
}

CFG_COPY_RFILE_CB *CFG_CreateCopyRFileCB(DMS_MSG *pstReq, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_COPY_RFILE_CB> pstContext(NewBlock<CFG_COPY_RFILE_CB>(pstLocal));
    if (!pstContext)
        return nullptr;
    pstContext->usSessionId = usSessionId;
    pstContext->pvHolder = CMF_MsgHolder_Construct(pstReq);
    if (!pstContext->pvHolder) {
        Fail(CFG_ERR_MALLOC_FAILED, "MsgHolder");
        return nullptr;
    }
    return pstContext.release();
}

void CFG_DestoryCopyRFileCB(CFG_COPY_RFILE_CB *pstContext)
{
    if (!pstContext)
        return;
    CMF_MsgHolder_Destruct(pstContext->pvHolder);
    FreeBlock(pstContext);
}
