#include "debug/trace/packet_trace_handle.h"

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/atom_record.h"
#include "frame/message/message.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"
#include "frame/time/file_text_time.h"
#include "platform/message/block.h"
#include "platform/model/atom.h"

namespace
{

constexpr uint32_t FIELDS_HANDLE = 5, FIELDS_OUTPUT = 7, FIELDS_FILTER = 9, FIELDS_DEBUG_ALL = 4;
constexpr uint32_t STATE_OUTLIVES = 1, TRANS_FLAG_KEEP = 8;

// One that runs is replaced.
uint32_t Start(CFG_TIMER &stTimer, uint32_t uiEvt, uint64_t ullOwner, uint32_t uiMs, CFG_LOCAL_DATA *pstLocal)
{
    return Report(StartTimer(stTimer, uiEvt, ullOwner, uiMs, CFG_TIMER_ONCE, pstLocal), "RelTimerStart");
}

uint32_t Stop(CFG_TIMER &stTimer, const char *szWho, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("%s will stop a timer", szWho);
    return StopTimer(stTimer, pstLocal);
}

// Numbers from the platform, freed with it.
struct Handles {
    uint32_t uiNum = 0;
    Block<uint32_t> list;
    uint32_t Of(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
    {
        uint32_t *puiList = nullptr;
        const uint32_t uiRet = CFG_PktGetAllTrcHandleBySession(usSessionId, &uiNum, &puiList, pstLocal);
        list.reset(puiList);
        return uiRet ? Fail(uiRet, "PktGetAllTrc") : CFG_OK;
    }
    uint32_t OfAll(CFG_LOCAL_DATA *pstLocal)
    {
        uint32_t *puiList = nullptr;
        const uint32_t uiRet = CFG_PktGetAllTrcHandle(&uiNum, &puiList, pstLocal);
        list.reset(puiList);
        return uiRet ? Fail(uiRet, "PktGetAllTrc") : CFG_OK;
    }
    const uint32_t *begin() const { return list.get(); }
    const uint32_t *end() const { return list.get() + uiNum; }
};

// The deletions of an earlier round wait for the configuration, perhaps for hours.
bool IsDeletionWaiting(CFG_LOCAL_DATA *pstLocal)
{
    for (uint16_t usQueueId = 0; pstLocal->pstWaitQueue && usQueueId < pstLocal->QueueNum; ++usQueueId) {
        if (pstLocal->pstWaitQueue[usQueueId].usIsFree)
            continue;
        for (const CFG_WAIT_MSG_BUF &stContext :
             ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueueId].stMsgList)) {
            if (stContext.ucSubIntf != CFG_SUBINTF_APPCFG || stContext.usMsgType != CFG_APPCFGI_INNER_CONFIG ||
                !IsOwnId(stContext.uiSendId, pstLocal))
                continue;
            const CMF_ATOM *pstAtom = CMF_GetValidInnerAtom(stContext.pMsg, nullptr, pstLocal);
            if (pstAtom && (pstAtom->uiClassId == CFG_CLASS_PKT_HANDLE || pstAtom->uiClassId == CFG_CLASS_PKT_OUTPUT ||
                            pstAtom->uiClassId == CFG_CLASS_PKT_FILTER))
                return true;
        }
    }
    return false;
}

uint32_t EndFilter(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    return Report(CFG_NotifyUndoPktTrcFilter(usSessionId, pstLocal), "NotifyUndo");
}

} // namespace

// ---- All packet debugging, after a while

uint32_t CFG_PktTrcUndoDbgAll(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    if (!pstReq || !pstAtom || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "UndoDbgAll");
    uint32_t uiSeconds = 0;
    if (uint32_t uiRet = ReadRecord(pstAtom, uiSeconds))
        return uiRet;
    const uint32_t uiMs = uiSeconds > UINT32_MAX / CFG_SECOND_MS ? UINT32_MAX : uiSeconds * CFG_SECOND_MS;
    return CFG_StartPktTrcUndoDbgAllTimer(CMF_GetSessionID(pstReq), uiMs, pstLocal);
}

uint32_t CFG_StartPktTrcUndoDbgAllTimer(uint16_t usSessionId, uint32_t uiMs, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG_LOCAL &stDebug = pstLocal->stDebug;
    if (stDebug.uiPktUndoAllRuns)
        if (uint32_t uiRet = Stop(stDebug.stPktUndoAllTimer, "CFG_StartPktTrcUndoDbgAllTimer", pstLocal))
            return Fail(uiRet, "bHaveTimer");
    stDebug.uiPktUndoAllRuns = 0;
    stDebug.uiPktUndoAllMs = uiMs;
    if (uiMs == 0) {
        CFG_DEBUG("debugging packet timer: no timer control.\r\n");
        return CFG_OK;
    }
    if (uint32_t uiRet = Start(stDebug.stPktUndoAllTimer, CFG_TIMER_UNDO_DEBUG, usSessionId, uiMs, pstLocal))
        return uiRet;
    stDebug.uiPktUndoAllRuns = 1;
    CFG_GetSecondNow(&stDebug.uiPktUndoAllStart, nullptr);
    CFG_DEBUG("Start undo debugging packet all %u timer for session (%u)\r\n", uiMs, usSessionId);
    return CFG_OK;
}

uint32_t CFG_UndoDbgAllTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "UndoDbgAll");
    Stop(pstLocal->stDebug.stPktUndoAllTimer, "CFG_UndoDbgAllTimeout", pstLocal);
    pstLocal->stDebug.uiPktUndoAllRuns = 0;
    const uint8_t aucRec[8]{};
    const uint32_t uiRet = CFG_NotifyInnerConfig(CFG_ATOM_DELETE, CFG_CLASS_PKT_DEBUG_ALL, sizeof(aucRec), aucRec,
                                                 FIELDS_DEBUG_ALL, 0, pstLocal);
    CFG_DEBUG("Send a inner config to CFG for DebugPacket, uiRet = 0x%08x\r\n", uiRet);
    return uiRet;
}

// ---- The traces of a session

uint32_t CFG_UndoPktTrcOnDeleteSession(uint16_t usSessionId, uint32_t uiTransFlag, CFG_LOCAL_DATA *pstLocal)
{
    Handles handles;
    if (uint32_t uiRet = handles.Of(usSessionId, pstLocal))
        return uiRet;
    bool bOutlives = false;
    for (uint32_t uiHandle : handles) {
        CFG_PKT_OUTCTRL stCtrl{};
        if (uint32_t uiRet = CFG_PktGetTrcOutCtrl(uiHandle, &stCtrl, pstLocal))
            return Fail(uiRet, "PktGetTrcOut");
        if (CFG_PKT_HANDLE stHandle{}; CFG_PktGetTrcHandle(uiHandle, &stHandle, pstLocal) == PLT_ERR_NOT_FOUND) {
            // No handle takes this output control along.
            if (uint32_t uiRet = CFG_NotifyInnerConfig(CFG_ATOM_DELETE, CFG_CLASS_PKT_OUTPUT, sizeof(stCtrl), &stCtrl,
                                                       FIELDS_OUTPUT, 0, pstLocal))
                return Fail(uiRet, "NotifyInner");
        } else if ((uiTransFlag & TRANS_FLAG_KEEP) && stCtrl.ucOutlive) {
            if (uint32_t uiRet = CFG_PktSetTrcHandleState(uiHandle, STATE_OUTLIVES, pstLocal))
                return Fail(uiRet, "PktSetTrcHandle");
            bOutlives = true;
        } else if (uint32_t uiRet = CFG_NotifyUndoPktTrcHandle(uiHandle, pstLocal)) {
            return Fail(uiRet, "NotifyUndoPkt");
        }
    }
    if (!bOutlives)
        return EndFilter(usSessionId, pstLocal);
    return Report(CFG_StartPktTrcTimer(usSessionId, pstLocal), "StartPkt");
}

uint32_t CFG_StartPktTrcTimer(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet =
            Start(pstLocal->stDebug.stPktSessionTimer, CFG_TIMER_PKTTRC, usSessionId, CFG_PKT_SESSION_MS, pstLocal))
        return uiRet;
    CFG_DEBUG("Start packet trace timer for session (%u)\r\n", usSessionId);
    return CFG_OK;
}

uint32_t CFG_PktTrcTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "PktTrcTimeout");
    const auto usSessionId = static_cast<uint16_t>(pstPara->ullOwner);
    Stop(pstLocal->stDebug.stPktSessionTimer, "CFG_PktTrcTimeout", pstLocal);
    Handles handles;
    if (uint32_t uiRet = handles.Of(usSessionId, pstLocal))
        return uiRet;
    bool bStays = false;
    for (uint32_t uiHandle : handles) {
        CFG_PKT_HANDLE stHandle{};
        if (uint32_t uiRet = CFG_PktGetTrcHandle(uiHandle, &stHandle, pstLocal))
            return Fail(uiRet, "PktGetTrc");
        if (stHandle.uiState != STATE_OUTLIVES)
            bStays = true;
        else if (uint32_t uiRet = CFG_NotifyUndoPktTrcHandle(uiHandle, pstLocal))
            return Fail(uiRet, "uiState");
    }
    return bStays ? CFG_OK : EndFilter(usSessionId, pstLocal);
}

uint32_t CFG_CleanPktTrcSession(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiNum = 0;
    uint16_t *pusList = nullptr;
    const uint32_t uiListRet = CFG_PktGetAllTrcSessionIDList(&uiNum, &pusList, pstLocal);
    const Block<uint16_t> sessions(pusList);
    if (uiListRet)
        return Fail(uiListRet, "PktGetAllTrc");
    if (uiNum && IsDeletionWaiting(pstLocal))
        return CFG_OK;
    const CFG_TIMER &stGrace = pstLocal->stDebug.stPktSessionTimer;
    for (uint32_t n = 0; n < uiNum; ++n) {
        // The timer sees to those that may outlive their session.
        if (stGrace.hTimer && stGrace.stPara.ullOwner == pusList[n])
            continue;
        CFG_SESSION_CB *pstSession = nullptr;
        const uint32_t uiRet = DEP_GetSession(pusList[n], &pstSession);
        if (uiRet == CFG_ERR_SESSION_IS_NOT_EXIST)
            CFG_UndoPktTrcOnDeleteSession(pusList[n], 0, pstLocal);
        else if (uiRet)
            return Fail(uiRet, "GetSession");
    }
    return CFG_OK;
}

uint32_t CFG_NotifyUndoPktTrcHandle(uint32_t uiHandle, CFG_LOCAL_DATA *pstLocal)
{
    CFG_PKT_HANDLE stHandle{};
    if (uint32_t uiRet = CFG_PktGetTrcHandle(uiHandle, &stHandle, pstLocal))
        return Fail(uiRet, "PktGetTrc");
    if (uint32_t uiRet = CFG_NotifyInnerConfig(CFG_ATOM_DELETE, CFG_CLASS_PKT_HANDLE, sizeof(stHandle), &stHandle,
                                               FIELDS_HANDLE, stHandle.uiVsId, pstLocal))
        return Fail(uiRet, "NotifyInner");
    CFG_DEBUG("[Pkt-Trc]   Send a inner config to CFG for PktTrcHandle, handle = %u, vrid = %u\r\n", uiHandle,
              stHandle.uiVsId);
    return CFG_OK;
}

uint32_t CFG_NotifyUndoPktTrcFilter(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_PktIsExsitTrcOutFilter(usSessionId, pstLocal))
        return CFG_OK;
    // The filter of a session that is gone would stay for ever if its virtual system were needed.
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    const CFG_PKT_FILTER stFilter{.usSessionId = usSessionId};
    if (uint32_t uiRet = CFG_NotifyInnerConfig(CFG_ATOM_DELETE, CFG_CLASS_PKT_FILTER, sizeof(stFilter), &stFilter,
                                               FIELDS_FILTER, pstSession ? pstSession->uiVrId : 0, pstLocal))
        return Fail(uiRet, "NotifyInner");
    CFG_DEBUG("Send a inner config to CFG for PktTrcOutFilter, SessionID = %u\r\n", usSessionId);
    return CFG_OK;
}

// ---- The list of handles with their times

uint32_t CFG_ProPktTrcHandleOnRealTime(CFG_LOCAL_DATA *pstLocal)
{
    DLL_LIST &stList = pstLocal->stPktTraceList;
    CFG_DEBUG("[Pkt-Trc] Start process pakect trace handles on real-time, handle counter = %u\r\n", stList.uiCount);
    Handles handles;
    if (uint32_t uiRet = handles.OfAll(pstLocal))
        return uiRet;
    const uint32_t *puiHandle = handles.begin();
    for (CFG_PKT_TRC_NODE &stNode : ListOf<CFG_PKT_TRC_NODE>(stList)) {
        for (; puiHandle != handles.end() && *puiHandle < stNode.uiHandle; ++puiHandle)
            CFG_InsertPktTrcNode(&stList, *puiHandle, &stNode, pstLocal);
        if (puiHandle != handles.end() && *puiHandle == stNode.uiHandle)
            CFG_UpdatePktTrcNode(&stList, *puiHandle++, &stNode, pstLocal);
        else
            CFG_DeletePktTrcNode(&stList, stNode.uiHandle, &stNode, pstLocal);
    }
    for (; puiHandle != handles.end(); ++puiHandle)
        CFG_InsertPktTrcNode(&stList, *puiHandle, nullptr, pstLocal);
    CFG_DEBUG("[Pkt-Trc] Finish process pakect trace handles on real-time, handle counter = %u\r\n", stList.uiCount);
    return CFG_OK;
}

uint32_t CFG_InsertPktTrcNode(DLL_LIST *pstList, uint32_t uiHandle, CFG_PKT_TRC_NODE *pstBefore,
                              CFG_LOCAL_DATA *pstLocal)
{
    CFG_PKT_HANDLE stHandle{};
    if (uint32_t uiRet = CFG_PktGetTrcHandle(uiHandle, &stHandle, pstLocal))
        return Fail(uiRet, "PktGetTrc");
    auto *pstNode = NewBlock<CFG_PKT_TRC_NODE>(pstLocal);
    if (!pstNode)
        return Fail(CFG_ERR_MALLOC_FAILED, "PktTrcNode");
    pstNode->uiHandle = uiHandle;
    pstNode->uiTimeOut = stHandle.uiTimeOut;
    if (pstNode->uiTimeOut)
        Start(pstNode->stTimer, CFG_TIMER_PKTTRC_ONE, TimerOwnerOf(pstNode), pstNode->uiTimeOut, pstLocal);
    if (!pstBefore)
        PLT_ListAddTail(pstList, &pstNode->stNode);
    else
        PLT_ListInsertAfter(pstList, PLT_ListPrev(pstList, &pstBefore->stNode), &pstNode->stNode);
    CFG_DEBUG("[Pkt-Trc]   Insert one node (handle = %u, Timeout = %u)\r\n", uiHandle, pstNode->uiTimeOut);
    return CFG_OK;
}

uint32_t CFG_UpdatePktTrcNode(DLL_LIST *, uint32_t uiHandle, CFG_PKT_TRC_NODE *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    CFG_PKT_HANDLE stHandle{};
    if (uint32_t uiRet = CFG_PktGetTrcHandle(uiHandle, &stHandle, pstLocal))
        return Fail(uiRet, "PktGetTrc");
    CFG_DEBUG("[Pkt-Trc]   before update one node (handle = %u, Timeout = %u) \r\n", pstNode->uiHandle,
              pstNode->uiTimeOut);
    pstNode->uiHandle = uiHandle;
    if (stHandle.uiTimeOut == 0)
        Stop(pstNode->stTimer, "CFG_UpdatePktTrcNode", pstLocal);
    else if (stHandle.uiTimeOut != pstNode->uiTimeOut)
        Start(pstNode->stTimer, CFG_TIMER_PKTTRC_ONE, TimerOwnerOf(pstNode), stHandle.uiTimeOut, pstLocal);
    pstNode->uiTimeOut = stHandle.uiTimeOut;
    CFG_DEBUG("[Pkt-Trc]   after update one node (handle = %u, Timeout = %u) \r\n", uiHandle, pstNode->uiTimeOut);
    return CFG_OK;
}

uint32_t CFG_DeletePktTrcNode(DLL_LIST *pstList, uint32_t uiHandle, CFG_PKT_TRC_NODE *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    if (pstNode->uiHandle != uiHandle)
        return Fail(CFG_ERR_PARA_INVALID, "uiHandle");
    CFG_DEBUG("[Pkt-Trc]   delete one node (handle = %u, Timeout = %u) \r\n", uiHandle, pstNode->uiTimeOut);
    PLT_ListRemove(pstList, &pstNode->stNode);
    if (pstNode->uiTimeOut)
        Stop(pstNode->stTimer, "CFG_DeletePktTrcNode", pstLocal);
    FreeBlock(pstNode);
    return CFG_OK;
}

uint32_t CFG_PktTrcOneTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstNode = pstPara ? TimerOwner<CFG_PKT_TRC_NODE>(pstPara) : nullptr;
    if (!pstNode)
        return Fail(CFG_ERR_PARA_NULLPTR, "PktTrcOne");
    CFG_DEBUG("[Pkt-Trc]   delete one node when timeout (handle = %u, Timeout = %u)\r\n", pstNode->uiHandle,
              pstNode->uiTimeOut);
    return CFG_NotifyUndoPktTrcHandle(pstNode->uiHandle, pstLocal);
}
