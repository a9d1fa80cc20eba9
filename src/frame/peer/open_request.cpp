#include "frame/peer/open_request.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "checkpoint/clear/clear_record.h"
#include "checkpoint/commit_checkpoint.h"
#include "commit/edit/command_object.h"
#include "commit/obj/step.h"
#include "file/inner_transaction.h"
#include "frame/entry/component_machine.h"
#include "frame/entry/timer_dispatch.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/own_request.h"
#include "frame/message/response.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "session/config_init_all.h"

struct OpenRequest {
    DLL_NODE stNode;
    uint32_t uiPartner;
    bool bCheckpoint;
    CFG_CFGI_MSG_HDR stHead; // the request's
    DMS_MSG *pstAgain;       // for the next one; null: it is answered in his name
};

namespace
{

// Requests that are never answered would gather without end.
constexpr uint32_t MOST = 1000;

// Requests that are not answered, or whose askers need no help: the questions of a start are asked again
// (AskNewPartner); a deletion and a text wait for less than a minute, and then find out what was done, or do without.
bool IsNoMatter(uint32_t uiReceiver, const DMS_MSG *pstMsg, const CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint8_t TYPES[] = {CFG_CFGI_CANCEL, CFG_CFGI_STOP_COMMIT, CFG_CFGI_DATA_READY, CFG_CFGI_DELETE_CKP,
                                 CFG_CFGI_BUILDRUN};
    return pstLocal->CompState != CFG_COMP_STATE_DATA_READY || std::ranges::count(TYPES, pstMsg->ucMsgType) ||
           (pstMsg->ucMsgType == CFG_CFGI_DELETE_SESSION && uiReceiver == pstLocal->uiDbmsCid);
}

// Undoing all configuration is the one edit that takes a script so long.
bool IsInitialisation(const DMS_MSG *pstMsg)
{
    CFG_PROCESS_OBJ_BLOCK stWish{};
    if (pstMsg->ucMsgType != CFG_CFGI_EDIT_CONFIG ||
        CFG_CommMsgLenGet(pstMsg) < sizeof(CFG_CFGI_MSG_HDR) + sizeof(stWish))
        return false;
    memcpy(&stWish, CfgiHead(pstMsg) + 1, sizeof(stWish));
    DEP_OBJ_BLOCK *pstObject = nullptr;
    return stWish.uiPhase == CFG_OBJ_PHASE_EXEC && stWish.uiObjId &&
           DEP_ObjCBGetThisObj(CfgiHead(pstMsg)->usSessionId, stWish.uiObjId, &pstObject, nullptr) == CFG_OK &&
           pstObject->uiClassId == CFG_CLASS_UNDO_OR_REBOOT;
}

// The ECM has the command line play it, and that one goes on when the ECM is gone. The next ECM asks for the answer.
bool IsPlayed(const DMS_MSG *pstMsg)
{
    if (IsInitialisation(pstMsg))
        return true;
    DEP_OBJ_BLOCK stAction{};
    if (pstMsg->ucMsgType != CFG_CFGI_ACTION || CFG_CommMsgLenGet(pstMsg) < sizeof(CFG_CFGI_MSG_HDR) + sizeof(stAction))
        return false;
    memcpy(&stAction, CfgiHead(pstMsg) + 1, sizeof(stAction));
    return stAction.uiClassId == CFG_ACTION_CLI_BATCH || stAction.uiClassId == CFG_CLASS_CLEAR_CLI;
}

// Whoever waits for a checkpoint knows the answer by its block.
void AnswerAsCheckpoint(DMS_MSG &stFailure)
{
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(&stFailure);
    const CFG_CFGI_BLOCK stBlock{.usType = CFG_BLOCK_FILE_RESULT, .usLen = sizeof(CFG_CKP_SAVE_RESULT)};
    const CFG_CKP_SAVE_RESULT stResult{.uiResult = CFG_ERR_MSG_PROC_TIME_OUT};
    auto *pucData = reinterpret_cast<uint8_t *>(&stHead + 1);
    memcpy(pucData, &stBlock, sizeof(stBlock));
    memcpy(pucData + sizeof(stBlock), &stResult, sizeof(stResult));
    stHead.usDataLen = sizeof(stBlock) + sizeof(stResult);
}

bool IsPartner(uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    return uiCid == pstLocal->uiDbmsCid || CFG_IsEcmPid(uiCid, 1, pstLocal) ||
           CFG_IsPidByCompType(uiCid, CFG_COMP_TYPE_ADM, pstLocal);
}

// Null when memory is short: then the request waits for its time.
DMS_MSG *FailureOf(const OpenRequest &stOpen, CFG_LOCAL_DATA *pstLocal)
{
    const Msg request(CFG_MsgAlloc(&pstLocal->ThisCid, 0, CFG_INTF_SMP, CFG_SUBINTF_CFG, 0));
    if (!request)
        return nullptr;
    const uint16_t usLen = CfgiHead(request.get())->usLen;
    *CfgiHead(request.get()) = stOpen.stHead;
    CfgiHead(request.get())->usLen = usLen;
    DMS_MSG *pstFailure = nullptr;
    if (CFG_CreateMsgTimeOutRsp(request.get(), CFG_ERR_MSG_PROC_TIME_OUT, pstLocal, &pstFailure))
        return nullptr;
    if (stOpen.bCheckpoint)
        AnswerAsCheckpoint(*pstFailure);
    CFG_CommMsgSendIdSet(pstFailure, stOpen.uiPartner);
    return pstFailure;
}

// A commit may be in force, though the partner is gone: the end of its time finds out. Applications' answers are not
// made of a result alone.
bool EndsByTime(uint8_t ucType)
{
    return ucType == CFG_CFGI_COMMIT || ucType == CFG_CFGI_REQUEST_APPDATA || ucType == CFG_CFGI_GET_CFGFILE;
}

void EndTime(const DMS_MSG *pstFailure, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (CFG_GetMsgContextAll(pstFailure, pstLocal, &usQueueId, &uiLrID, &uiVrID, &pstContext) == CFG_OK && pstContext)
        CFG_MsgWaitTimeout(&pstContext->stTimerPara, pstLocal);
}

} // namespace

OpenRequest *NoteRequest(uint32_t uiReceiver, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_CommMsgIntfGet(pstMsg) != CFG_INTF_SMP || CFG_CommMsgSubIntfGet(pstMsg) != CFG_SUBINTF_CFG ||
        CfgiPhase(pstMsg) != CFG_MSGTRANS_TYPE_ORG_REQ || IsNoMatter(uiReceiver, pstMsg, pstLocal) ||
        !IsPartner(uiReceiver, pstLocal))
        return nullptr;
    DLL_LIST &stList = pstLocal->stOpenRequestList;
    if (stList.uiCount >= MOST)
        ForgetRequest(ListHead<OpenRequest>(stList), pstLocal);
    auto *pstNew = NewBlock<OpenRequest>(pstLocal);
    if (!pstNew)
        return nullptr;
    *pstNew = {{},
               uiReceiver,
               IsCheckpointRequest(*pstMsg),
               *CfgiHead(pstMsg),
               IsPlayed(pstMsg) ? CFG_CopyMsg(pstMsg) : nullptr};
    PLT_ListAddTail(&stList, &pstNew->stNode);
    return pstNew;
}

void ForgetRequest(OpenRequest *pstOpen, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstOpen)
        return;
    PLT_ListRemove(&pstLocal->stOpenRequestList, &pstOpen->stNode);
    DMS_MsgFree(pstOpen->pstAgain);
    FreeBlock(pstOpen);
}

void NoteAnswer(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (CfgiPhase(pstMsg) != CFG_MSGTRANS_TYPE_TER_RSP)
        return;
    const CFG_CFGI_MSG_HDR &stAnswer = *CfgiHead(pstMsg);
    for (OpenRequest &stOpen : ListOf<OpenRequest>(pstLocal->stOpenRequestList))
        if (stOpen.uiPartner == CFG_CommMsgSendIdGet(pstMsg) && stOpen.stHead.uiTransNo == stAnswer.uiTransNo &&
            stOpen.stHead.usSessionId == stAnswer.usSessionId && stOpen.stHead.ucMsgType == stAnswer.ucMsgType)
            return ForgetRequest(&stOpen, pstLocal);
}

void AnswerForLost(uint32_t uiPartner, CFG_LOCAL_DATA *pstLocal)
{
    std::vector<DMS_MSG *> failures, again; // whoever goes on asks him again
    for (OpenRequest &stOpen : ListOf<OpenRequest>(pstLocal->stOpenRequestList))
        if (stOpen.uiPartner == uiPartner) {
            if (stOpen.pstAgain)
                again.push_back(std::exchange(stOpen.pstAgain, nullptr));
            else if (DMS_MSG *pstFailure = FailureOf(stOpen, pstLocal))
                failures.push_back(pstFailure);
            ForgetRequest(&stOpen, pstLocal);
        }
    for (DMS_MSG *pstRequest : again)
        Report(CFG_MsgSend(uiPartner, pstRequest, pstLocal), "AskAgain");
    for (DMS_MSG *pstFailure : failures)
        if (EndsByTime(pstFailure->ucMsgType)) {
            EndTime(pstFailure, pstLocal);
            DMS_MsgFree(pstFailure);
        } else {
            Report(CFG_NOR_MsgSend(pstLocal->ThisCid, pstFailure, pstLocal), "AnswerForLost");
        }
}

void FreeOpenRequests(CFG_LOCAL_DATA *pstLocal)
{
    while (auto *pstOpen = ListHead<OpenRequest>(pstLocal->stOpenRequestList))
        ForgetRequest(pstOpen, pstLocal);
}
