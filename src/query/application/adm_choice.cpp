/*
 * Picks the ADM for a file request, sends on a request that had to wait for the standby, and keeps
 * a list of requests for other components. The chosen ADM travels in the continue context, whose
 * queue, session and transaction numbers find the waiting request again. If that request cannot go
 * on, its lock, temporary session and queue entry are given back and the asker gets a refusal. The
 * list is separate from that path: its entries hold copies of the messages, each with a timer of
 * its own.
 */
#include "query/application/adm_choice.h"

#include "backup/tell_standby.h"
#include "debug/trace/delay_log.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "platform/log/mass_log.h"
#include "query/application/file_request.h"
#include "session/lock/lock.h"
#include "session/system_session.h"

namespace
{

// 30 minutes, for an entry of the request list.
constexpr uint32_t ENTRY_WAIT_MS = 1800000;

// Builds a new message from the waiting one, which stays in its queue: the caller still needs it
// for a refusal if this fails.
uint32_t SendToSlaveAdm(const CFG_WAIT_MSG_BUF &stContext, const CFG_GETAPPDB_CONTINUE_CTX &stCtx,
                        CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstAdmReq = nullptr;
    if (uint32_t uiRet = CFG_TransCfgFileReq(stContext.pMsg, pstLocal, &pstAdmReq))
        return Fail(uiRet, "TransCfgFile");
    // The ADM gets the temporary session, not the one in the asker's message.
    CfgiHead(pstAdmReq)->usSessionId = stCtx.usSessionId;
    if (uint32_t uiRet = CFG_MsgSend(stCtx.uiAdmCid, pstAdmReq, pstLocal))
        return Fail(uiRet, "MsgSend");
    CFG_DBG_DiagIssuTraceLog(pstLocal, "Send get-appdb to salve adm 0x%x ", stCtx.uiAdmCid);
    return CFG_OK;
}

} // namespace

uint32_t CFG_GetAdmCid4GetAppdb(CFG_LOCAL_DATA *pstLocal)
{
    // Without the standby in play the ADMs of stAdm take turns, and the readiness checks below do
    // not apply.
    if (!CFG_IsSlave4Appdb(pstLocal))
        return SimpleParallelSelecter_Select(&pstLocal->stHa.stAdm);
    const CFG_BACKUP_CB &stHa = pstLocal->stBackupCb;
    const bool bStandby = stHa.IsSupportHA == 1 && stHa.HaState == 1 && stHa.HaRole == CFG_HA_ROLE_MASTER;
    const uint32_t uiReady = pstLocal->uiSlaveAdmIssuReady;
    if (bStandby && uiReady == 1)
        return SimpleParallelSelecter_Select(&pstLocal->stHa.stStandbyAdm);
    // This request is given up with 0 after the message to the ADM; nothing here waits. A later
    // request succeeds once uiSlaveAdmIssuReady has become 1.
    if (bStandby && uiReady == 0) {
        CFG_SendIssuReady2Adm(pstLocal);
        return 0;
    }
    // Reached when this board is not a master with a valid standby, or when uiReady is neither 0
    // nor 1.
    CMF_Diag(pstLocal->ThisCid, CFG_ERR_ADM_STATUS_NOT_OK,
             "IsBackUp:%d, IsSupHA:%u, HaState:%u, HaIdent:%u, SlaveAdmInit:%d.", bStandby, stHa.IsSupportHA,
             stHa.HaState, stHa.HaRole, uiReady);
    CMF_FileLog(pstLocal->uiFileLogId, "Slave adm init NOK(%u).", uiReady);
    return 0;
}

uint32_t CFG_ContinueProcessGetAppdb(uint32_t uiResult, const CFG_GETAPPDB_CONTINUE_CTX *pstCtx,
                                     CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCtx || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "ContinueProcess");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    uint32_t uiRet =
        CFG_GetMsgContext(pstCtx->usQueueID, pstCtx->usSessionId, pstCtx->uiTransNo, pstLocal, &pstContext);
    if (uiRet)
        return Fail(uiRet, "GetMsgContext");
    // The lookup can succeed and still give no context, so its result alone is not enough.
    if (!pstContext)
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "Ret4ContextNull");
    if (!pstContext->pMsg)
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "Ret4MsgNull");
    CFG_LogIssuAppdbToStartlog("Transfer to slave ADM", uiResult, pstLocal);
    // A failure handed in by the caller skips the send and takes the same way out as a failed
    // send.
    uiRet = uiResult ? uiResult : SendToSlaveAdm(*pstContext, *pstCtx, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    Fail(uiRet, "ContinueProcess");
    CFG_DBG_DiagIssuErrorLog(uiRet, pstLocal, "[CMF-ISSU]File=%s, Line=%d", __FILE__, __LINE__);
    // A failed unlock is only reported, so that the session and the waiting request are still
    // cleared away.
    if (uint32_t uiUnlocked =
            CFG_UnLock(pstCtx->uiLrID, pstCtx->uiVrID, pstCtx->usSessionId, CFG_UNLOCK_PLAIN, pstLocal))
        Fail(uiUnlocked, "CFG_UnLock");
    CFG_DeleteSession4GetAppdb(pstCtx->usSessionId, pstLocal);
    // The refusal is made from the waiting message, so it must go out before the context is
    // deleted.
    CFG_SendCfgFileRefusal(pstContext->pMsg, CFG_BLOCK_APPDB_FILE, pstLocal);
    CFG_DeleteMsgFromQueueByContext(pstCtx->usQueueID, pstContext, pstLocal);
    CFG_CfgFileReqLeftAdm(pstLocal);
    return uiRet;
}

uint32_t CFG_DeleteSession4GetAppdb(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // If the session cannot be deleted here, the standby is not told and keeps its own.
    if (uint32_t uiRet = CFG_DeleteSysTempSession(usSessionId, pstLocal))
        return Fail(uiRet, "DeleteSysTemp");
    if (!CFG_IsSlave4Appdb(pstLocal))
        return CFG_OK;
    CFG_DBG_DiagIssuTraceLog(pstLocal, "Adm finish to get-appdb.");
    return TellStandby(CFG_BAKEVT_APPDB_DELETE_SESSION, CFG_BakHandle(usSessionId), pstLocal, usSessionId);
}

// ---- Requests that other components leave here

void CFG_RequestAppdbMsgList_Init(CFG_LOCAL_DATA *pstLocal)
{
    PLT_ListInit(&pstLocal->stQuery.stAppdbReqList);
}

uint32_t CFG_InsertAppDBRequstMsg2Queue(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId,
                                        CFG_WAIT_MSG_BUF **ppstEntry)
{
    if (!pstReq || !pstLocal || !ppstEntry)
        return Fail(CFG_ERR_PARA_NULLPTR, "InsertAppDBRequst");
    uint32_t uiLrID = 0, uiVrID = 0;
    // The domain comes from the session in the message; usSessionId is only stored in the entry.
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstReq), &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    // The list keeps a copy, so pstReq stays with the caller, whatever the result.
    DMS_MSG *pstCopy = CFG_CopyCommMsg(pstReq, pstLocal);
    if (!pstCopy)
        return Fail(CFG_ERR_COPY_MSG_FAILED, "CopyCommMsg");
    Block<CFG_WAIT_MSG_BUF> entry(NewBlock<CFG_WAIT_MSG_BUF>(pstLocal));
    if (!entry) {
        // The entry does not free its message when its Block goes, so each failure from here on
        // must free the copy itself.
        CFG_FreeCommMsg(pstCopy, pstLocal);
        return Fail(CFG_ERR_MALLOC_FAILED, "pstWaitMsgBuf");
    }
    CFG_InitWaitMsgBuf(entry.get(), pstCopy, pstLocal);
    entry->usSessionId = usSessionId;
    entry->uiLrId = uiLrID;
    entry->uiVrId = uiVrID;
    entry->stTimerPara = {.uiEvt = CFG_TIMER_GET_APPFILE_WAIT, .ullOwner = TimerOwnerOf(entry.get())};
    // Both parameter blocks lie inside the entry and point back to it, so the entry must not move
    // or go while its timer runs.
    entry->stWaitPara = {.pstLocal = pstLocal,
                         .pstContext = entry.get(),
                         .ullPara = 0,
                         .usQueueID = 0,
                         .usTimerState = CFG_WAIT_TIMER_STARTED};
    // The timer starts before the entry joins the list, so a failure here has nothing to unlink.
    if (uint32_t uiRet = CFG_RelTimerStart(&entry->hTimer, pstLocal->CompHandle, ENTRY_WAIT_MS, &entry->stTimerPara, 0,
                                           0, CFG_TIMER_ONCE, pstLocal)) {
        CFG_FreeCommMsg(pstCopy, pstLocal);
        return Fail(uiRet, "RelTimerStart");
    }
    CFG_DEBUG("Insert one message to queue,  session id is 0x%x, trans no is 0x%x\r\n", usSessionId, entry->uiTransNo);
    PLT_ListAddTail(&pstLocal->stQuery.stAppdbReqList, &entry->stNode);
    *ppstEntry = entry.release();
    // The caller gets a borrowed pointer; from here on the list owns the entry.
    return CFG_OK;
}

uint32_t CFG_GetFirstAppdbRequestMsg_FromMsgList(CFG_WAIT_MSG_BUF **ppstEntry, CFG_LOCAL_DATA *pstLocal)
{
    if (!ppstEntry || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetFirstAppdb");
    *ppstEntry = ListHead<CFG_WAIT_MSG_BUF>(pstLocal->stQuery.stAppdbReqList);
    // The entry stays in the list; taking it out needs a call of CFG_RemoveAppdbMsg_FromMsgList.
    return CFG_OK;
}

uint32_t CFG_RemoveAppdbMsg_FromMsgList(CFG_WAIT_MSG_BUF *pstEntry, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstEntry || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RemoveAppdbMsg");
    DLL_LIST &stList = pstLocal->stQuery.stAppdbReqList;
    bool bFound = false;
    // Compares addresses only and reads nothing through pstEntry, which may point to an entry that
    // is already gone.
    for (const CFG_WAIT_MSG_BUF &stEntry : ListOf<CFG_WAIT_MSG_BUF>(stList))
        bFound = bFound || &stEntry == pstEntry;
    if (!bFound)
        return CFG_OK;
    // Unlinked first, because the list node is part of the entry that is destroyed next.
    PLT_ListRemove(&stList, &pstEntry->stNode);
    return CFG_MsgContextDestory(pstEntry, pstLocal);
}
