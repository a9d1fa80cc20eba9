/*
 * Holds requests back in a queue of their domain and feeds them in again one at a time. A held
 * message is counted under its class; the scheduler looks at the head, checks two load figures,
 * and either leaves it there or runs a copy through CompRecv. Each domain has a hash table with
 * two counts per class, running and held, and Lower removes an entry once both are zero. Beside
 * that, durations are summed per sender and class, and a ten-minute timer logs the high ones,
 * empties that list and clears held counts left behind.
 */
#include "frame/queue/inner_action_queue.h"

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/peer/peer_selection.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"
#include "platform/log/box.h"
#include "query/inner/inner_maintenance.h"

namespace
{

// One hour, the time limit given to a message when it is put into the queue.
constexpr uint32_t WAIT_MS = 3600 * 1000;
constexpr uint32_t MAINTAIN_MS = 600 * 1000;
// 120 * 1000 ms is two minutes.
constexpr uint32_t SLOW_MS = 120 * 1000, MANY = 1000; // of one class between two ticks: worth a line in the log
constexpr uint32_t BOX_INNER_ACTION = 18;
constexpr uint32_t LINE_SIZE = 512;

using Count = uint16_t CFG_INNERACT_CLASS_NODE::*;
// Pointers to members: Raise and Lower are written once and told by these which of the two counts
// to change.
constexpr Count RUNNING = &CFG_INNERACT_CLASS_NODE::waitQueueClassNum;
constexpr Count HELD = &CFG_INNERACT_CLASS_NODE::innerActQueClassNum;

// Also usable where no local data is at hand; the component number is then 0 if the global is not
// set yet.
void Diagnose(uint32_t uiRet, const char *szText, uint32_t uiValue)
{
    CMF_Diag(g_pstCfgThis ? g_pstCfgThis->ThisCid : 0, uiRet, szText, uiValue);
}

// Only uiClassId matters in the key, because the hash and match functions read nothing else. A
// domain without a table gives null, as does an unknown class.
CFG_INNERACT_CLASS_NODE *Find(const CFG_VR_CTRL_CB *pstVrCb, uint32_t uiClassId)
{
    const CFG_INNERACT_CLASS_NODE stKey = {.uiClassId = uiClassId, .waitQueueClassNum = 0, .innerActQueClassNum = 0};
    return pstVrCb->pstWaitClassTbl
               ? static_cast<CFG_INNERACT_CLASS_NODE *>(HASH_FindElmtFromFirst(pstVrCb->pstWaitClassTbl, &stKey))
               : nullptr;
}

// Adds one to the chosen count and makes the entry at the first request of a class. The lookup
// also creates a missing table, so the table is read again afterwards; if it is still null then,
// its creation failed and the call ends with an error.
uint32_t Raise(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiClassId, Count pusCount, const char *szNotAdded,
               CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_INNERACT_CLASS_NODE *pstNode = CFG_GetClassNumNodeHash(uiLrID, uiVrID, uiClassId, pstLocal)) {
        ++(pstNode->*pusCount);
        return CFG_OK;
    }
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb || !pstVrCb->pstWaitClassTbl)
        return CFG_ERR_LRVR_NOT_EXSIT;
    auto *pstNode = static_cast<CFG_INNERACT_CLASS_NODE *>(HASH_NewData(pstVrCb->pstWaitClassTbl));
    if (!pstNode) {
        Diagnose(CFG_ERR_MALLOC_FAILED, "ClassId = 0x%08x not create hashNode.", uiClassId);
        return CFG_OK; // one count too few; the request itself goes on
    }
    pstNode->uiClassId = uiClassId;
    pstNode->*pusCount = 1;
    const uint32_t uiRet = HASH_AddNode(pstVrCb->pstWaitClassTbl, pstNode);
    if (uiRet) {
        // The table did not take the node, so it has to be freed here.
        HASH_FreeData(pstVrCb->pstWaitClassTbl, pstNode);
        Diagnose(uiRet, szNotAdded, uiClassId);
    }
    return uiRet;
}

// Takes one from the chosen count and drops the entry when neither count is left. Running 1 and
// held 0 becomes 0 and 0, and the entry goes; running 2 becomes 1 and it stays. A node pointer
// fetched before this call may therefore be dead after it.
void Lower(CFG_VR_CTRL_CB *pstVrCb, uint32_t uiClassId, Count pusCount)
{
    CFG_INNERACT_CLASS_NODE *pstNode = Find(pstVrCb, uiClassId);
    if (!pstNode)
        return;
    // The count may already be 0, for instance after the ten-minute reset; taking one from an
    // unsigned 16-bit 0 would give 65535.
    if (pstNode->*pusCount)
        --(pstNode->*pusCount);
    if (pstNode->waitQueueClassNum == 0 && pstNode->innerActQueClassNum == 0) {
        // The key is a copy, so that it does not lie inside the element that is being removed.
        const CFG_INNERACT_CLASS_NODE stKey = *pstNode;
        HASH_RemoveElmtByKey(pstVrCb->pstWaitClassTbl, &stKey);
    }
}

void LogEmptied(const char *szLine, const CFG_LOCAL_DATA *pstLocal)
{
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, BOX_INNER_ACTION, CFG_OK, "Dequeue Complete: %s", szLine);
    CMF_WriteDebugInfoToBox(CFG_OK, 0, nullptr);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "Dequeue Complete: %s", szLine);
}

// May return null, so each caller tests the result.
CFG_VR_CTRL_CB *OwnDomain(CFG_LOCAL_DATA *pstLocal)
{
    return CFG_GetVrCtrlCBByMode(pstLocal->uiLrID, 0, pstLocal);
}

} // namespace

// --- Counters -----------------------------------------------------------------------------------

uint32_t CFG_WaitQueueHashFunc(const void *pvNode)
{
    // Must depend on nothing but the class, as the match function does; otherwise a key with zero
    // counts would be sought in the wrong bucket.
    return static_cast<const CFG_INNERACT_CLASS_NODE *>(pvNode)->uiClassId % CFG_INNERACT_BUCKET_NUM;
}

bool CFG_WaitQueueMatchFunc(const void *pvNode, const void *pvOther)
{
    return static_cast<const CFG_INNERACT_CLASS_NODE *>(pvNode)->uiClassId ==
           static_cast<const CFG_INNERACT_CLASS_NODE *>(pvOther)->uiClassId;
}

uint32_t CFG_InitWaitQueueHashTable(CFG_VR_CTRL_CB *pstVrCb)
{
    // The old pointer is overwritten without a look, so this is for a domain that has no table
    // yet.
    pstVrCb->pstWaitClassTbl = HASH_CreateNew(CFG_INNERACT_BUCKET_NUM, sizeof(CFG_INNERACT_CLASS_NODE),
                                              CFG_WaitQueueHashFunc, CFG_WaitQueueMatchFunc);
    return pstVrCb->pstWaitClassTbl ? CFG_OK : Fail(CFG_ERR_MALLOC_FAILED, "InitWaitQueueHash");
}

uint32_t CFG_DestoryWaitQueueHashTable(CFG_VR_CTRL_CB *pstVrCb)
{
    if (pstVrCb->pstWaitClassTbl)
        HASH_DeleteHash(pstVrCb->pstWaitClassTbl);
    // Nulled so that a later lookup sees there is no table and makes a fresh one instead of using
    // the freed one.
    pstVrCb->pstWaitClassTbl = nullptr;
    return CFG_OK;
}

uint32_t CFG_GetInnerActClassID(const DMS_MSG *pstMsg, uint32_t *puiClassId, CFG_LOCAL_DATA *pstLocal)
{
    *puiClassId = 0;
    // Without a valid atom the class stays at the 0 set above.
    const CMF_ATOM *pstAtom = CMF_GetValidInnerAtom(pstMsg, nullptr, pstLocal);
    return pstAtom ? CMF_GetClassId(pstAtom, puiClassId, pstLocal) : Fail(CFG_ERR_PARA_INVALID, "ValidInnerAtom");
}

uint32_t CFG_AddWaitQueueCount(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiClassId = 0;
    if (uint32_t uiRet = CFG_GetInnerActClassID(pstMsg, &uiClassId, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "CFG_AddWaitQueueCount classId invalid.");
        return uiRet;
    }
    return Raise(uiLrID, uiVrID, uiClassId, RUNNING, "ClassId = 0x%08x not insert hashTable.", pstLocal);
}

uint32_t CFG_DeleteWaitQueueCount(DMS_MSG *pstMsg, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0, uiClassId = 0;
    // The domain is found through the session here, whereas CFG_AddWaitQueueCount is told it; both
    // must lead to the same domain for the count to come down again.
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "CFG_GetDomainIDBySession lrId = %u, vrId = %u", uiLrID, uiVrID);
        return uiRet;
    }
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetLrCtrlCB");
    if (uint32_t uiRet = CFG_GetInnerActClassID(pstMsg, &uiClassId, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "CFG_DeleteWaitQueueCount classId invalid.");
        return uiRet;
    }
    Lower(pstVrCb, uiClassId, RUNNING);
    return CFG_OK;
}

// The message is not used: the caller already knows the class, so it need not be read out again.
uint32_t CFG_AddInnerActWaitQueueCount(DMS_MSG *, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiClassId,
                                       CFG_LOCAL_DATA *pstLocal)
{
    return Raise(uiLrID, uiVrID, uiClassId, HELD, "ClassId = 0x%08x not add inner action hash.", pstLocal);
}

uint32_t CFG_DelInnerActWaitQueueCount(CFG_VR_CTRL_CB *pstVrCb, uint32_t uiClassId, CFG_LOCAL_DATA *)
{
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "DelInnerActGetLrCtrlCB");
    Lower(pstVrCb, uiClassId, HELD);
    return CFG_OK;
}

// Null can mean three things: no such domain, no table until now, or no entry for the class. The
// two functions that read a count turn all three into 0. The pointer leads into the table and
// holds only until the entry is removed.
CFG_INNERACT_CLASS_NODE *CFG_GetClassNumNodeHash(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiClassId,
                                                 CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb) {
        Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetLrCtrlCB");
        return nullptr;
    }
    if (!pstVrCb->pstWaitClassTbl) {
        Note("classNumHash", uiVrID);
        // The new table is empty, so there is nothing to search and null is the right answer even
        // when this succeeds.
        CFG_InitWaitQueueHashTable(pstVrCb);
        return nullptr;
    }
    return Find(pstVrCb, uiClassId);
}

uint16_t CFG_GetWaitQueueClassNum(DMS_MSG *, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiClassId,
                                  CFG_LOCAL_DATA *pstLocal)
{
    const CFG_INNERACT_CLASS_NODE *pstNode = CFG_GetClassNumNodeHash(uiLrID, uiVrID, uiClassId, pstLocal);
    return pstNode ? pstNode->waitQueueClassNum : 0;
}

uint16_t CFG_GetInnerActQueClassNum(DMS_MSG *, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiClassId,
                                    CFG_LOCAL_DATA *pstLocal)
{
    const CFG_INNERACT_CLASS_NODE *pstNode = CFG_GetClassNumNodeHash(uiLrID, uiVrID, uiClassId, pstLocal);
    return pstNode ? pstNode->innerActQueClassNum : 0;
}

// Adds up the running counts of all classes and leaves the held ones out: classes with 3 and 4
// running give 7. Unlike the lookup by class, it does not create a missing table.
uint32_t CFG_GetWaitQueInnerActNum(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(uiLrID, uiVrID, pstLocal);
    uint32_t uiSum = 0;
    if (pstVrCb && pstVrCb->pstWaitClassTbl)
        for (void *pvNode = HASH_GetFirstElmt(pstVrCb->pstWaitClassTbl); pvNode;
             pvNode = HASH_GetNextElmt(pstVrCb->pstWaitClassTbl, pvNode))
            uiSum += static_cast<const CFG_INNERACT_CLASS_NODE *>(pvNode)->waitQueueClassNum;
    return uiSum;
}

// The length of the domain's ordinary wait queue, not of the one for held requests, and taken from
// the list itself instead of the counts by class. A domain without a valid queue counts as 0.
uint32_t CFG_GetWaitQueMsgCount(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &usQueueId) || CFG_CheckValidQueue(usQueueId, pstLocal))
        return 0;
    return pstLocal->pstWaitQueue[usQueueId].stMsgList.uiCount;
}

uint32_t CFG_GetEcmKalvoQueNum(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    // The session in the message decides which component is asked, so the figure may differ
    // between two requests of one domain.
    const uint32_t uiEcmCid = CFG_ECMSLT_Select(CMF_GetSessionID(pstMsg), CFG_CFGI_ACTION, pstLocal);
    uint32_t uiNum = 0;
    const uint32_t uiRet = QEB_GetCompQueMsgNum(uiEcmCid, 0, &uiNum);
    if (uiRet == CFG_OK)
        return uiNum;
    Diagnose(uiRet, "CFG_GetEcmKalvoQueNum ecmKalvoCid = %u", uiEcmCid);
    // A failed query reads as an empty queue, so on this side the scheduler sees room.
    return 0;
}

// --- The queue ----------------------------------------------------------------------------------

uint32_t CFG_GetInnerActWaitQueueID(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint16_t *pusQueueId)
{
    if (!pusQueueId)
        return Fail(CFG_ERR_PARA_NULLPTR, "InnerActQueue");
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(uiLrID, uiVrID, pstLocal);
    *pusQueueId = pstVrCb ? pstVrCb->InnerActQID : CFG_QUEUE_NONE;
    // CFG_OK says only that the domain exists; the number handed out may still be CFG_QUEUE_NONE.
    return pstVrCb ? CFG_OK : Fail(CFG_ERR_LRVR_NOT_EXSIT, "InnerActQueue");
}

uint32_t CFG_InsertInnerActMsgQueue(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiClassId,
                                    CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetInnerActWaitQueueID(uiLrID, uiVrID, pstLocal, &usQueueId)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "InsertInnerActMsgQueue");
        return uiRet;
    }
    // Set before the message is queued, so that it carries the mark when it is taken out again.
    AppcfgiHead(pstMsg)->usFlag |= CFG_APPCFGI_FLAG_INNERACT;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstMsg, pstLocal, usQueueId, WAIT_MS, 0, &pstContext)) {
        Diagnose(uiRet, "ClassId = %u not insert inner queue", uiClassId);
        return uiRet;
    }
    // Counted only after the queue has taken the message, so a refused one leaves no held count
    // behind.
    return CFG_AddInnerActWaitQueueCount(pstMsg, uiLrID, uiVrID, uiClassId, pstLocal);
}

// Accepts a number only if it lies inside the table and the slot there holds that same number.
// With 180 queues, 179 is the last that passes the first test and 180 is refused before the table
// is read.
uint32_t CFG_CheckQueueIdIsValid(uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal->pstWaitQueue || usQueueId >= pstLocal->QueueNum) {
        Diagnose(CFG_ERR_INVALID_QUEUE_ID, "InvalidQueueId = %u", usQueueId);
        return CFG_ERR_INVALID_QUEUE_ID;
    }
    const uint16_t usFound = pstLocal->pstWaitQueue[usQueueId].usQueueID;
    if (usFound == usQueueId)
        return CFG_OK;
    CMF_Diag(pstLocal->ThisCid, CFG_ERR_INVALID_QUEUE_ID, "Invalid QueueId = %u, usQueueID = %u", usQueueId, usFound);
    return CFG_ERR_INVALID_QUEUE_ID;
}

uint32_t CFG_ScheduleInnerActWaitQueue(CFG_LOCAL_DATA *pstLocal)
{
    // Results are dropped on purpose of the loop: a bad queue in one domain does not keep the
    // others from their turn. Each domain gets at most one request per call.
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        CFG_ScheduleOneInnerActWaitQueue(&stVrCb, pstLocal);
    return CFG_OK;
}

// Looks at the oldest held request and runs it if both load figures are below their limits. In
// each case where it does not run, the request stays at the head, so the order is kept and a later
// call tries the same one again.
uint32_t CFG_ScheduleOneInnerActWaitQueue(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    if (pstVrCb->InnerActQID == CFG_QUEUE_NONE) // those that share their system's queue
        return CFG_OK;
    if (uint32_t uiRet = CFG_CheckQueueIdIsValid(pstVrCb->InnerActQID, pstLocal))
        return uiRet;
    DLL_LIST &stList = pstLocal->pstWaitQueue[pstVrCb->InnerActQID].stMsgList;
    auto *pstContext = ListHead<CFG_WAIT_MSG_BUF>(stList);
    // A copy is made before anything is decided, since the class and the load are read from it. If
    // copying fails, the queue is still untouched.
    DMS_MSG *pstCopy = pstContext ? CFG_CopyRelMsg(pstContext->pMsg) : nullptr;
    if (!pstCopy)
        return CFG_OK;

    uint32_t uiClassId = 0;
    CFG_GetInnerActClassID(pstCopy, &uiClassId, pstLocal);
    const uint32_t uiAtEcm = CFG_GetEcmKalvoQueNum(pstCopy, pstLocal);
    const uint32_t uiWaiting = CFG_GetWaitQueMsgCount(pstVrCb->uiLrID, pstVrCb->uiVrID, pstLocal);
    char szLine[LINE_SIZE];
    // Written before the removal, so the last figure still includes this request: with one message
    // held, the line says 1 even when it reports the queue emptied.
    snprintf(szLine, sizeof(szLine), "Dequeue: ClassId =%u, waitQueueCount =%u, ecmQueNum =%u, ActWaitQueNum = %u",
             uiClassId, uiWaiting, uiAtEcm, stList.uiCount);
    CFG_DEBUG("CFG_ScheduleOneInnerActWaitQueue: %s", szLine);
    // Reaching a limit is enough to wait; one below it still passes. Only the copy is freed here.
    if (uiAtEcm >= CFG_INNERACT_MAX_AT_ECM || uiWaiting >= CFG_INNERACT_MAX_WAITING) {
        DMS_MsgFree(pstCopy);
        return CFG_OK;
    }

    // Out of the queue first: what runs now may look at the queue itself.
    PLT_ListRemove(&stList, &pstContext->stNode);
    if (uint32_t uiRet = pstLocal->CompRecv(pstCopy, pstLocal))
        Diagnose(uiRet, "Scheduler inner action queue.ClassId = %u", uiClassId);
    CMF_FreeMsgRtnPtr(pstCopy);
    // Already out of the list, so only the context itself is left to end, whatever CompRecv
    // returned.
    CFG_MsgContextDestory(pstContext, pstLocal);
    // Lowered after the run, so the request counts as held while it is being handled. If the run
    // puts another of this class in the queue, the count goes from 1 to 2 and back to 1, and the
    // entry survives.
    Lower(pstVrCb, uiClassId, HELD);
    // Looked up afresh, because Lower may just have removed the entry; null then means that
    // nothing of this class is held.
    const CFG_INNERACT_CLASS_NODE *pstNode = Find(pstVrCb, uiClassId);
    if (!pstNode || pstNode->innerActQueClassNum == 0)
        LogEmptied(szLine, pstLocal);
    return CFG_OK;
}

// --- How long requests take ---------------------------------------------------------------------

uint32_t CFG_SetInnerActMsgStartTime(CFG_INNER_MTN_CTX *pstContext, CFG_LOCAL_DATA *)
{
    // Has to be called before CFG_StatisticInnerActMsgTime, which measures from this moment.
    return pstContext ? QEB_SystimeGet(&pstContext->stStartTime) : Fail(CFG_ERR_PARA_NULLPTR, "StartTime");
}

// Goes through the list one by one; sender and class together make the key. Null also comes back
// when the component's own domain does not exist.
CFG_INNERACT_DBG_NODE *CFG_FindInnerActDugNode(uint32_t uiCid, uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal)
{
    if (const CFG_VR_CTRL_CB *pstVrCb = OwnDomain(pstLocal))
        for (CFG_INNERACT_DBG_NODE &stNode : ListOf<CFG_INNERACT_DBG_NODE>(pstVrCb->stInnerActDbgList))
            if (stNode.uiCid == uiCid && stNode.uiClassId == uiClassId)
                return &stNode;
    return nullptr;
}

// Adds the time since the stored start to the entry for this sender and class, and makes that
// entry when it is the first since the list was last emptied.
uint32_t CFG_StatisticInnerActMsgTime(CFG_INNER_MTN_CTX *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "StatisticTime");
    QEB_SYSTIME stNow{};
    uint32_t uiMs = 0;
    QEB_SystimeGet(&stNow);
    if (uint32_t uiRet = CFGCalculateMillSecTimeLength(&uiMs, &pstContext->stStartTime, &stNow))
        return Fail(uiRet, "CalculateErr");
    CFG_INNERACT_DBG_NODE *pstNode = CFG_FindInnerActDugNode(pstContext->uiSender, pstContext->uiClassId, pstLocal);
    if (!pstNode) {
        // The search gives null both for a missing entry and for a missing domain, so the domain
        // has to be tested here before an entry is added.
        CFG_VR_CTRL_CB *pstVrCb = OwnDomain(pstLocal);
        if (!pstVrCb)
            return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetVrCtrl");
        pstNode = NewBlock<CFG_INNERACT_DBG_NODE>(pstLocal);
        if (!pstNode)
            return Fail(CFG_ERR_MALLOC_FAILED, "InnerActDbg");
        pstNode->uiCid = pstContext->uiSender;
        pstNode->uiClassId = pstContext->uiClassId;
        PLT_ListAddTail(&pstVrCb->stInnerActDbgList, &pstNode->stNode);
    }
    pstNode->uiTotalMs += uiMs;
    // The number is raised first, so the new request is part of the average. With 100 ms from one
    // request and 51 ms more, the total is 151, the number 2 and the average 75, as the fraction
    // is cut off.
    pstNode->uiAverageMs = pstNode->uiTotalMs / ++pstNode->uiNum;
    return CFG_OK;
}

uint32_t CFG_DestoryInnerActMsgDebugList(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *)
{
    if (!pstVrCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "InnerActDbgList");
    DLL_FreeAll(&pstVrCb->stInnerActDbgList, nullptr);
    return CFG_OK;
}

// --- Every ten minutes --------------------------------------------------------------------------

uint32_t CFG_StartInnerActDebugTimer(CFG_LOCAL_DATA *pstLocal)
{
    // Handle and parameters live in the local data and not on the stack, because the repeating
    // timer outlasts this call.
    CFG_TIMER &stTimer = pstLocal->stInnerActTimer;
    stTimer.stPara.uiEvt = CFG_TIMER_INNERACT_MAINTAIN;
    stTimer.stPara.ullOwner = TimerOwnerOf(pstLocal);
    return Report(CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, MAINTAIN_MS, &stTimer.stPara, 0, 0,
                                    CFG_TIMER_LOOP, pstLocal),
                  "InnerActTimer");
}

uint32_t CFG_MaintainingInnerActMsg(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    CFG_PrintInnerActDebugStatic(pstLocal);
    CFG_CalibrateInnerActQueueData(pstLocal);
    return CFG_OK;
}

void CFG_PrintInnerActDebugStatic(CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = OwnDomain(pstLocal);
    if (!pstVrCb)
        return;
    // One figure above its limit is enough. A total of 120000 ms from 1000 requests stays silent;
    // 120001 ms, or 1001 requests, is logged.
    for (const CFG_INNERACT_DBG_NODE &stNode : ListOf<CFG_INNERACT_DBG_NODE>(pstVrCb->stInnerActDbgList))
        if (stNode.uiTotalMs > SLOW_MS || stNode.uiAverageMs > SLOW_MS || stNode.uiNum > MANY)
            CMF_Diag(pstLocal->ThisCid, CFG_OK,
                     "APP High Resource Consumption Statistics:CompID:0x%08x, ClassID:0x%08x, Total time(ms):%u, Total "
                     "num:%u, Average time(ms):%u.",
                     stNode.uiCid, stNode.uiClassId, stNode.uiTotalMs, stNode.uiNum, stNode.uiAverageMs);
    // Emptied whether or not something was logged, so the next tick reports only what came after
    // this one.
    CFG_DestoryInnerActMsgDebugList(pstVrCb, pstLocal);
}

// A held count is genuine while messages wait, so the reset depends on what CFG_IsNullQueue says
// of this queue. Only the component's own domain is treated.
void CFG_CalibrateInnerActQueueData(CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = OwnDomain(pstLocal);
    if (!pstVrCb || !pstVrCb->pstWaitClassTbl || !CFG_IsNullQueue(pstVrCb->InnerActQID, pstLocal))
        return;
    for (void *pvNode = HASH_GetFirstElmt(pstVrCb->pstWaitClassTbl); pvNode;
         pvNode = HASH_GetNextElmt(pstVrCb->pstWaitClassTbl, pvNode))
        CFG_CalibrateInnerActQueueClassNum(static_cast<CFG_INNERACT_CLASS_NODE *>(pvNode));
}

// Logs and clears a held count that is left over; the running count is not touched. The entry
// stays in the table even if both are now 0, so the caller's walk through the table is not
// disturbed, and a later Raise can use it again.
void CFG_CalibrateInnerActQueueClassNum(CFG_INNERACT_CLASS_NODE *pstNode)
{
    if (pstNode->innerActQueClassNum == 0)
        return;
    CMF_Diag(g_pstCfgThis ? g_pstCfgThis->ThisCid : 0, CFG_OK,
             "InnerActMsg: ClassID:0x%08x, innerActQueClassNum:%u, waitQueueClassNum:%u.", pstNode->uiClassId,
             pstNode->innerActQueClassNum, pstNode->waitQueueClassNum);
    pstNode->innerActQueClassNum = 0;
}
