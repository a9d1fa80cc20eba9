#include "ha/open_request.h"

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

namespace
{

// What becomes of a request whose partner begins anew.
enum class Fate : uint8_t {
    NO_MATTER,        // nobody waits for him, or not for long
    FAILS,            // the component answers in his name: his time is over
    CHECKPOINT_FAILS, // the same in another form: whoever waits for a checkpoint knows the answer by its block
    TIME_ENDS,        // whoever asked finds out what was done, as at the end of the time
    ASKED_AGAIN,      // the next one has the answer: the command line goes on meanwhile
};

} // namespace

struct OpenRequest {
    DLL_NODE stNode;
    uint32_t uiPartner;
    Fate enFate;
    CFG_CFGI_MSG_HDR stHead; // the request's
    DMS_MSG *pstAgain;       // of ASKED_AGAIN
};

namespace
{

// Requests that are never answered would gather without end.
constexpr uint32_t MOST = 1000;

// Undoing all configuration is the one edit that takes a script so long.
bool IsInitialisation(const DMS_MSG *pstMsg)
{
    CFG_PROCESS_OBJ_BLOCK stWish{};
    if (CFG_CommMsgLenGet(pstMsg) < sizeof(CFG_CFGI_MSG_HDR) + sizeof(stWish))
        return false;
    memcpy(&stWish, CfgiHead(pstMsg) + 1, sizeof(stWish));
    DEP_OBJ_BLOCK *pstObject = nullptr;
    return stWish.uiPhase == CFG_OBJ_PHASE_EXEC && stWish.uiObjId &&
           DEP_ObjCBGetThisObj(CfgiHead(pstMsg)->usSessionId, stWish.uiObjId, &pstObject, nullptr) == CFG_OK &&
           pstObject->uiClassId == CFG_CLASS_UNDO_OR_REBOOT;
}

bool IsPlayedAction(const DMS_MSG *pstMsg)
{
    DEP_OBJ_BLOCK stAction{};
    if (CFG_CommMsgLenGet(pstMsg) < sizeof(CFG_CFGI_MSG_HDR) + sizeof(stAction))
        return false;
    memcpy(&stAction, CfgiHead(pstMsg) + 1, sizeof(stAction));
    return stAction.uiClassId == CFG_ACTION_CLI_BATCH || stAction.uiClassId == CFG_CLASS_CLEAR_CLI;
}

Fate FateOf(uint32_t uiReceiver, const DMS_MSG *pstMsg, const CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->CompState != CFG_COMP_STATE_DATA_READY) // the questions of a start are asked again (AskNewPartner)
        return Fate::NO_MATTER;
    switch (pstMsg->ucMsgType) {
    case CFG_CFGI_CANCEL:
    case CFG_CFGI_STOP_COMMIT:
    case CFG_CFGI_DATA_READY:
    case CFG_CFGI_DELETE_CKP: // waits for less than a minute, and then finds out what was done
    case CFG_CFGI_BUILDRUN:   // the same, or it does without
        return Fate::NO_MATTER;
    case CFG_CFGI_DELETE_SESSION:
        return uiReceiver == pstLocal->uiDbmsCid ? Fate::NO_MATTER : Fate::FAILS;
    case CFG_CFGI_COMMIT:          // it may be in force
    case CFG_CFGI_REQUEST_APPDATA: // its answer is not made of a result alone
    case CFG_CFGI_GET_CFGFILE:
        return Fate::TIME_ENDS;
    case CFG_CFGI_EDIT_CONFIG:
        return IsInitialisation(pstMsg) ? Fate::ASKED_AGAIN : Fate::FAILS;
    case CFG_CFGI_ACTION:
        return IsPlayedAction(pstMsg) ? Fate::ASKED_AGAIN : Fate::FAILS;
    case CFG_CFGI_SAVE:
        return IsCheckpointRequest(*pstMsg) ? Fate::CHECKPOINT_FAILS : Fate::FAILS;
    default:
        return Fate::FAILS;
    }
}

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
    if (stOpen.enFate == Fate::CHECKPOINT_FAILS)
        AnswerAsCheckpoint(*pstFailure);
    CFG_CommMsgSendIdSet(pstFailure, stOpen.uiPartner);
    return pstFailure;
}

void EndTime(DMS_MSG *pstFailure, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (CFG_GetMsgContextAll(pstFailure, pstLocal, &usQueueId, &uiLrID, &uiVrID, &pstContext) == CFG_OK && pstContext)
        CFG_MsgWaitTimeout(&pstContext->stTimerPara, pstLocal);
    DMS_MsgFree(pstFailure);
}

} // namespace

OpenRequest *NoteRequest(uint32_t uiReceiver, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_CommMsgIntfGet(pstMsg) != CFG_INTF_SMP || CFG_CommMsgSubIntfGet(pstMsg) != CFG_SUBINTF_CFG ||
        CfgiPhase(pstMsg) != CFG_MSGTRANS_TYPE_ORG_REQ || !IsPartner(uiReceiver, pstLocal))
        return nullptr;
    const Fate enFate = FateOf(uiReceiver, pstMsg, pstLocal);
    if (enFate == Fate::NO_MATTER)
        return nullptr;
    DLL_LIST &stList = pstLocal->stHa.stOpenRequestList;
    if (stList.uiCount >= MOST)
        ForgetRequest(ListHead<OpenRequest>(stList), pstLocal);
    auto *pstNew = NewBlock<OpenRequest>(pstLocal);
    if (!pstNew)
        return nullptr;
    *pstNew = {{}, uiReceiver, enFate, *CfgiHead(pstMsg), enFate == Fate::ASKED_AGAIN ? CFG_CopyMsg(pstMsg) : nullptr};
    PLT_ListAddTail(&stList, &pstNew->stNode);
    return pstNew;
}

void ForgetRequest(OpenRequest *pstOpen, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstOpen)
        return;
    PLT_ListRemove(&pstLocal->stHa.stOpenRequestList, &pstOpen->stNode);
    DMS_MsgFree(pstOpen->pstAgain);
    FreeBlock(pstOpen);
}

void NoteAnswer(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    if (CfgiPhase(pstMsg) != CFG_MSGTRANS_TYPE_TER_RSP)
        return;
    const CFG_CFGI_MSG_HDR &stAnswer = *CfgiHead(pstMsg);
    for (OpenRequest &stOpen : ListOf<OpenRequest>(pstLocal->stHa.stOpenRequestList))
        if (stOpen.uiPartner == CFG_CommMsgSendIdGet(pstMsg) && stOpen.stHead.uiTransNo == stAnswer.uiTransNo &&
            stOpen.stHead.usSessionId == stAnswer.usSessionId && stOpen.stHead.ucMsgType == stAnswer.ucMsgType)
            return ForgetRequest(&stOpen, pstLocal);
}

void AnswerForLost(uint32_t uiPartner, CFG_LOCAL_DATA *pstLocal)
{
    std::vector<std::pair<Fate, DMS_MSG *>> open; // whoever goes on asks him again
    for (OpenRequest &stOpen : ListOf<OpenRequest>(pstLocal->stHa.stOpenRequestList))
        if (stOpen.uiPartner == uiPartner) {
            if (stOpen.pstAgain)
                open.emplace_back(stOpen.enFate, std::exchange(stOpen.pstAgain, nullptr));
            else if (DMS_MSG *pstFailure = FailureOf(stOpen, pstLocal))
                open.emplace_back(stOpen.enFate == Fate::TIME_ENDS ? Fate::TIME_ENDS : Fate::FAILS, pstFailure);
            ForgetRequest(&stOpen, pstLocal);
        }
    for (const auto &[enFate, pstMsg] : open)
        if (enFate == Fate::ASKED_AGAIN)
            Report(CFG_MsgSend(uiPartner, pstMsg, pstLocal), "AskAgain");
        else if (enFate == Fate::TIME_ENDS)
            EndTime(pstMsg, pstLocal);
        else
            Report(CFG_NOR_MsgSend(pstLocal->ThisCid, pstMsg, pstLocal), "AnswerForLost");
}

void FreeOpenRequests(CFG_LOCAL_DATA *pstLocal)
{
    while (auto *pstOpen = ListHead<OpenRequest>(pstLocal->stHa.stOpenRequestList))
        ForgetRequest(pstOpen, pstLocal);
}
