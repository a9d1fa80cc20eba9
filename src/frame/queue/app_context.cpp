/*
 * Keeps the records of long jobs in two lists in the local data, one for application transactions
 * and one for the sub-transactions that serve them. Creating a record fills it, starts its timer
 * and only then links it at the tail; ending one unlinks it and stops the timer before the
 * creator's callback runs, and frees the block last. Parent and child hold no pointers to each
 * other: they are tied by numbers and looked up when needed, so either may vanish first. Ending a
 * job also ends the sub-transaction it names, while a sub-transaction ends without touching its
 * parent's record.
 */
#include "frame/queue/app_context.h"

#include "debug/registration.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"

namespace
{

// Walks from the head, and since records are appended at the tail, the oldest of several matches
// wins. ppstContext is written before anything is tested, so it must not be null.
template <class T, class Match> uint32_t Find(const DLL_LIST &stList, T **ppstContext, Match Matches)
{
    *ppstContext = nullptr;
    for (T &stContext : ListOf<T>(stList)) {
        if (Matches(stContext)) {
            *ppstContext = &stContext;
            return CFG_OK;
        }
    }
    return CFG_ERR_MSG_CONTEXT_NOT_EXSIT;
}

// The pointer comes by reference and is nulled, so a second call for the same record does nothing.
// The timer was started with the record as its parameter, so this has to run before the record is
// freed.
void EndTimer(CFG_BASE_TIMER *&pstTimer, const char *szWhose, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTimer)
        return;
    CFG_DEBUG("%s will stop a timer", szWhose);
    CFG_StopTimer(pstTimer, pstLocal);
    FreeBlock(pstTimer);
    pstTimer = nullptr;
}

} // namespace

uint32_t CFG_CreateAppTransMsgContext(DMS_MSG *pstReq, uint16_t, uint32_t uiAppTransId, uint16_t usType,
                                      CFG_APP_TRANS_CTX **ppstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !ppstContext || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateAppTrans");
    Block<CFG_APP_TRANS_CTX> context(NewBlock<CFG_APP_TRANS_CTX>(pstLocal));
    if (!context)
        return Fail(CFG_ERR_MALLOC_FAILED, "CreateAppTrans");
    // The copy is a plain pointer, not guarded like the record, so a failure after this line must
    // free it by hand, as the timer branch does.
    DMS_MSG *pstCopy = CFG_CopyCommMsg(pstReq, pstLocal);
    if (!pstCopy)
        return Fail(CFG_ERR_COPY_MSG_FAILED, "CopyCommMsg");
    context->uiAppTransId = uiAppTransId;
    context->usAppSessionId = CMF_GetSessionID(pstReq);
    context->usAppTransType = usType;
    context->uiOrgMsgTransId = MsgTransNo(pstReq);
    context->pstReq = pstCopy;
    context->uiLrId = CMF_GetLRID(pstReq);
    context->uiVrId = CMF_GetVRID(pstReq);
    context->uiTimeoutLen = CFG_APP_TRANS_MS;
    context->uiScriptSession = CFG_SESSION_NONE;
    // Started after the fields are filled, because the timer is given the record itself. 3600000
    // ms is one hour, and uiTimeoutLen holds the same figure.
    context->pstTimer = CFG_CreateNStartTimer(CFG_TIMER_APP_TRANS, CFG_APP_TRANS_MS, context.get(), pstLocal);
    if (!context->pstTimer) {
        CFG_FreeCommMsg(pstCopy, pstLocal);
        return Fail(CFG_ERR_START_TIMER_FAILED, "AppTransTimer");
    }
    CMF_InsertDebugInfo(CFG_DBG_TYPE_APP_TRANS, context.get(), 0, 0);
    // Linked only when nothing can fail any more, so no error path has to unlink. The list and the
    // caller then share one block, which CFG_DestoryAppTransMsgContext frees.
    PLT_ListAddTail(&pstLocal->stAppTransList, &context->stNode);
    CFG_DEBUG("Insert one AppTransContext, SessionId is 0x%x, TransNo is 0x%x\r\n", context->usAppSessionId,
              uiAppTransId);
    *ppstContext = context.release();
    return CFG_OK;
}

uint32_t CFG_DestoryAppTransMsgContext(CFG_APP_TRANS_CTX *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_DestoryAppTransMsgContext uiRetCode 0x%x.", uiResult);
    if (!pstContext)
        return CFG_OK;
    CFG_DEBUG("CFG_DestoryAppTransMsgContext usAppSessionId 0x%x, uiAppTransId 0x%x.", pstContext->usAppSessionId,
              pstContext->uiAppTransId);
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_APP_TRANS, pstContext, uiResult, 0);
    PLT_ListRemove(&pstLocal->stAppTransList, &pstContext->stNode); // whoever is called below must not find it
    EndTimer(pstContext->pstTimer, "CFG_DestoryAppTransMsgContext", pstLocal);
    CFG_FreeCommMsg(pstContext->pstReq, pstLocal);
    pstContext->pstReq = nullptr;
    // The request copy is already gone here, so this function can work only with its user data.
    if (pstContext->pfnDestroy)
        pstContext->pfnDestroy(reinterpret_cast<void *>(pstContext->ullUserData), pstLocal);
    // Numbers come again: one that has the same may belong to another job.
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    // The number alone is not enough. A job with session 5, transaction 0x10 and sub-transaction 7
    // may find a number 7 whose uiAppTransId is 0x12; that one belongs elsewhere and is left
    // running.
    if (CFG_GetSubTransMsgContextByTransId(pstContext->uiSubTransId, &pstSub, pstLocal) == CFG_OK &&
        pstSub->usAppSessionId == pstContext->usAppSessionId && pstSub->uiAppTransId == pstContext->uiAppTransId)
        CFG_DestroySubTransMsgContext(pstSub, CFG_OK, pstLocal);
    else
        CFG_DEBUG("Sub Trans Donot Exist, TransId: 0x%x", pstContext->uiSubTransId);
    // Freed last, since the lookup above still reads the session and both numbers after pfnDestroy
    // has run.
    FreeBlock(pstContext);
    CFG_DEBUG("CFG_DestoryAppTransMsgContext end.");
    return CFG_OK;
}

uint32_t CFG_GetAppTransMsgContext(uint16_t usSessionId, uint32_t uiAppTransId, CFG_APP_TRANS_CTX **ppstContext,
                                   CFG_LOCAL_DATA *pstLocal)
{
    return Find(pstLocal->stAppTransList, ppstContext, [=](const CFG_APP_TRANS_CTX &stContext) {
        return stContext.usAppSessionId == usSessionId && stContext.uiAppTransId == uiAppTransId;
    });
}

uint32_t CFG_GetAppTransMsgByOrgTransId(uint16_t usSessionId, uint32_t uiOrgTransId, CFG_APP_TRANS_CTX **ppstContext,
                                        CFG_LOCAL_DATA *pstLocal)
{
    // Finds a job by the number its request carried, which is not the uiAppTransId given at
    // creation.
    return Find(pstLocal->stAppTransList, ppstContext, [=](const CFG_APP_TRANS_CTX &stContext) {
        return stContext.usAppSessionId == usSessionId && stContext.uiOrgMsgTransId == uiOrgTransId;
    });
}

uint32_t CFG_GetAppTransByAppTransType(uint16_t usSessionId, uint16_t usType, CFG_APP_TRANS_CTX **ppstContext,
                                       CFG_LOCAL_DATA *pstLocal)
{
    return Find(pstLocal->stAppTransList, ppstContext, [=](const CFG_APP_TRANS_CTX &stContext) {
        return stContext.usAppSessionId == usSessionId && stContext.usAppTransType == usType;
    });
}

uint32_t CFG_ResetAppTransTimer(CFG_APP_TRANS_CTX *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    // A null record is an error here, while the two functions that end a record accept it.
    return pstContext ? CFG_ReStartTimer(pstContext->pstTimer, pstLocal) : Fail(CFG_ERR_PARA_NULLPTR, "ResetAppTrans");
}

uint32_t CFG_CreateSubTransMsgContext(CFG_APP_TRANS_CTX *pstParent, uint16_t usType, uint32_t uiSubTransNo,
                                      uint32_t uiMs, CFG_SUB_TRANS_CTX **ppstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!ppstContext || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateSubTrans");
    Block<CFG_SUB_TRANS_CTX> context(NewBlock<CFG_SUB_TRANS_CTX>(pstLocal));
    if (!context)
        return Fail(CFG_ERR_MALLOC_FAILED, "CreateSubTrans");
    context->uiSubTransNo = uiSubTransNo;
    context->usSubTransType = usType;
    context->usAppSessionId = pstParent ? pstParent->usAppSessionId : CFG_SESSION_NONE;
    context->uiAppTransId = pstParent ? pstParent->uiAppTransId : CFG_TRANS_NONE;
    // The parent has room for one number, so a later sub-transaction replaces an earlier one here,
    // and ending the job ends only the later.
    if (pstParent)
        pstParent->uiSubTransId = uiSubTransNo;
    context->uiTimeoutLen = uiMs;
    context->pstTimer = CFG_CreateNStartTimer(CFG_TIMER_SUB_TRANS, uiMs, context.get(), pstLocal);
    if (!context->pstTimer)
        return Fail(CFG_ERR_PARA_NULLPTR, "SubTransTimer");
    CMF_InsertDebugInfo(CFG_DBG_TYPE_SUB_TRANS, context.get(), 0, 0);
    PLT_ListAddTail(&pstLocal->stSubTransList, &context->stNode);
    CFG_DEBUG("Insert one SubTransContext, usSubTransType is %d, TransNo is 0x%x\r\n", usType, uiSubTransNo);
    *ppstContext = context.release();
    return CFG_OK;
}

uint32_t CFG_DestroySubTransMsgContext(CFG_SUB_TRANS_CTX *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext)
        return CFG_OK;
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_SUB_TRANS, pstContext, 1, uiResult);
    CFG_DEBUG("Destroy one SubTransContext, usSubTransType is %d, SubTransNo is 0x%x, AppTransNo is 0x%x\r\n",
              pstContext->usSubTransType, pstContext->uiSubTransNo, pstContext->uiAppTransId);
    EndTimer(pstContext->pstTimer, "CFG_DestroySubTransMsgContext", pstLocal);
    // Out of the list first: the end function may look for it, or end its parent.
    PLT_ListRemove(&pstLocal->stSubTransList, &pstContext->stNode);
    // The record is still readable during this call, but its timer is gone and a search no longer
    // returns it.
    if (pstContext->pfnEnd)
        pstContext->pfnEnd(pstContext->pvPrivate, pstContext->ppstRsp, uiResult, pstLocal);
    FreeBlock(pstContext);
    return CFG_OK;
}

uint32_t CFG_GetSubTransMsgContextByTransId(uint32_t uiSubTransNo, CFG_SUB_TRANS_CTX **ppstContext,
                                            CFG_LOCAL_DATA *pstLocal)
{
    // Compares the number alone. A caller who needs the one of a particular job must also compare
    // session and application transaction, as CFG_DestoryAppTransMsgContext does.
    return Find(pstLocal->stSubTransList, ppstContext,
                [=](const CFG_SUB_TRANS_CTX &stContext) { return stContext.uiSubTransNo == uiSubTransNo; });
}

uint32_t CFG_ResetSubTransTimer(CFG_SUB_TRANS_CTX *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    return pstContext ? CFG_ReStartTimer(pstContext->pstTimer, pstLocal) : Fail(CFG_ERR_PARA_NULLPTR, "ResetSubTrans");
}

void FreeAppTransactions(CFG_LOCAL_DATA *pstLocal)
{
    // Jobs go first, because each takes along the sub-transaction it names; the second loop is for
    // those left over, such as ones without a parent.
    for (CFG_APP_TRANS_CTX &stWork : ListOf<CFG_APP_TRANS_CTX>(pstLocal->stAppTransList)) {
        stWork.pfnDestroy = nullptr;
        CFG_DestoryAppTransMsgContext(&stWork, CFG_OK, pstLocal);
    }
    for (CFG_SUB_TRANS_CTX &stWork : ListOf<CFG_SUB_TRANS_CTX>(pstLocal->stSubTransList)) {
        stWork.pfnEnd = nullptr;
        CFG_DestroySubTransMsgContext(&stWork, CFG_OK, pstLocal);
    }
}
