#include "ha/smoothing/smoothing_action.h"

#include <string>
#include <utility>

#include "debug/alarm/active_alarm.h"
#include "file/inner_transaction.h"
#include "file/startup/choice.h"
#include "file/startup/running_store.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/atom_record.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/queue/message_context.h"
#include "frame/queue/queue.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "ha/byte_order/table_order.h"
#include "ha/smoothing/replace_database.h"
#include "ha/smoothing/smoothing_log.h"
#include "ha/smoothing/smoothing_timer.h"
#include "ha/upgrade/upgrade.h"
#include "ha/verification/verification.h"
#include "platform/system/place.h"
#include "session/session.h"

namespace
{

constexpr uint32_t ACTION_WAIT_MS = 86400000, KEEP_MS = 30000;
constexpr uint32_t INFO_UNKNOWN_LOCATION = 26457, INFO_LOCATION_NOT_READY = 78;
constexpr uint16_t FIELD_NUMBER = 6;
constexpr uint32_t REPLACE = 0, DIAGNOSIS = 1;                    // kinds of a smoothing action
constexpr uint32_t SCENE_START_CHECK = 3, SCENE_CANCEL_CHECK = 4; // of the debug action
constexpr uint32_t LOCATION_NOT_READY = 0, LOCATION_UNKNOWN = 1, LOCATION_READY = 2;

// Whom the keeping timer answers for.
struct KEPT_ACTION {
    uint16_t usSessionId;
    uint32_t uiTransNo;
};

// ---- A replaced database

uint32_t ReplacementSmoothed(CFG_LOCAL_DATA *pstLocal, const CFG_SMOOTH_RESULT *pstResult)
{
    CFG_SMOOTH_RESULT stResult = *pstResult;
    if (!stResult.uiRet)
        stResult.uiRet = pstLocal->stHa.uiReplacementRet;
    return CFG_ActionSmoothInnerEnd(pstLocal, &stResult);
}

// Neither a backup event nor a configuration point tells of a replacement: the standby is filled anew, and where commits
// outlast a restart, so does this.
void KeepReplacement(CFG_LOCAL_DATA *pstLocal)
{
    PLT_HaRenewStandby();
    pstLocal->stHa.uiReplacementRet = CFG_OK;
    if (!SavesEachCommit(pstLocal->stPolicy))
        return;
    NoteCommitBehindChoice(0, pstLocal);
    pstLocal->stHa.uiReplacementRet = ReplaceStore(pstLocal);
}

// ---- Actions that wait for a smoothing

uint32_t QueueAction(DMS_MSG *pstReq, CFG_WAIT_MSG_BUF *&pstContext, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstReq), &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    if (uint32_t uiRet = CFG_GetAppQueueID(uiLrID, uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueueID");
    return Report(CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueId, ACTION_WAIT_MS, 0, &pstContext), "InsertAppMsg");
}

uint32_t StartQueued(CFG_SMOOTH_REQ &stReq, CFG_WAIT_MSG_BUF &stContext, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &stContext.uiTransNo))
        return Fail(uiRet, "AllocMsgTrans");
    stReq.pfnResult = stReq.uiType == CFG_SMOOTH_FULL ? ReplacementSmoothed : CFG_ActionSmoothInnerEnd;
    stReq.uiTransNo = stContext.uiTransNo;
    stReq.ullContextA = stContext.usSessionId;
    Block<CFG_TIMER> pstTimer(NewBlock<CFG_TIMER>(pstLocal));
    if (!pstTimer)
        return Fail(CFG_ERR_MALLOC_FAILED, "MidRspTimer");
    if (uint32_t uiRet =
            CFG_SmoothStartActionMidRspTimer(pstLocal, pstTimer.get(), stContext.usSessionId, stContext.uiTransNo))
        return Fail(uiRet, "MidRspTimer");
    stReq.ullContextB = reinterpret_cast<uint64_t>(pstTimer.release()); // the result function frees it
    return CFG_OK;
}

// The action waits in its queue until the smoothing ends.
uint32_t SmoothFor(DMS_MSG *pstReq, CFG_SMOOTH_REQ &stReq, CFG_LOCAL_DATA *pstLocal)
{
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = QueueAction(pstReq, pstContext, pstLocal))
        return uiRet;
    if (uint32_t uiRet = StartQueued(stReq, *pstContext, pstLocal)) {
        CFG_DeleteMsgFromAppQueue(pstContext->uiLrId, pstContext->uiVrId, pstLocal, pstContext);
        return uiRet;
    }
    return CFG_Smooth(pstLocal, &stReq);
}

uint32_t AddReason(DMS_MSG *pstRsp, uint32_t uiInfoCode)
{
    if (uint32_t uiRet = CMF_AddOpInfoArea(pstRsp, 0, uiInfoCode, 0))
        return Fail(uiRet, "AddOpInfo");
    return Report(CMF_AddInfoItemEx(pstRsp, uiInfoCode, CFG_INFOITEM_KIND), "AddInfoItem");
}

uint32_t ActOnAppData(DMS_MSG *pstReq, CMF_ATOM *pstAtom, uint32_t uiType, const char *szFailure,
                      CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    struct __attribute__((packed)) {
        uint32_t uiLocId;
        char szName[sizeof(CFG_SMOOTH_REQ::szName)];
    } stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    uint32_t uiStatus = LOCATION_NOT_READY;
    if (uint32_t uiRet = CFG_LocStatusCheck(stRec.uiLocId, &uiStatus, pstLocal, *ppstRsp))
        return uiRet;
    if (uiStatus != LOCATION_READY)
        return CFG_OK; // the response says why
    stRec.szName[sizeof(stRec.szName) - 1] = '\0';
    if (uint32_t uiRet = CFG_ActionSmoothProc(pstReq, stRec.szName, stRec.uiLocId, uiType, 1, pstLocal)) {
        LogSmooth(pstLocal, uiRet, szFailure);
        return uiRet;
    }
    AnswerLater(ppstRsp);
    return CFG_OK;
}

uint32_t FillFinalAnswer(DMS_MSG *pstRsp, const CMF_ATOM *pstAtom, const CFG_SMOOTH_RESULT &stResult,
                         uint32_t uiInfoCode)
{
    uint16_t usOpCode = 0, usSeq = 0;
    if (uint32_t uiRet = CMF_GetAtomOpCode(pstAtom, &usOpCode))
        return uiRet;
    if (uint32_t uiRet = CMF_GetAtomSeq(pstAtom, &usSeq))
        return uiRet;
    if (uint32_t uiRet = CMF_AddOpInfoArea(pstRsp, usOpCode, stResult.uiRet, usSeq))
        return uiRet;
    if (!stResult.uiRet)
        return CFG_OK;
    if (uint32_t uiRet = CMF_AddInfoItemEx(pstRsp, uiInfoCode, CFG_INFOITEM_KIND))
        return uiRet;
    return CMF_AddInfoFieldEx(pstRsp, FIELD_NUMBER, sizeof(stResult.uiLocId), &stResult.uiLocId);
}

uint32_t SendFinalAnswer(const CFG_WAIT_MSG_BUF &stContext, const CFG_SMOOTH_RESULT &stResult, uint32_t uiInfoCode,
                         CFG_LOCAL_DATA *pstLocal)
{
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiRet = CMF_GetNextAtom(stContext.pMsg, &pstAtom))
        return Fail(uiRet, "GetNextAtom");
    DMS_MSG *pstNew = nullptr;
    if (uint32_t uiRet = CMF_CreateOneMsgEx(stContext.pMsg, pstLocal->ThisCid, CFG_MSGTRANS_TYPE_TER_RSP, &pstNew))
        return Fail(uiRet, "CreateOneMsg");
    Msg rsp(pstNew);
    if (uint32_t uiRet = FillFinalAnswer(rsp.get(), pstAtom, stResult, uiInfoCode))
        return Fail(uiRet, "FinalAnswer");
    return CFG_SendAppcfgiMsg(stContext.uiSendId, rsp.release(), pstLocal);
}

} // namespace

// ---- The ADM answers

uint32_t CFG_MsgSmoothProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    if (!pstMsg || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    const uint8_t ucPhase = CfgiPhase(pstMsg);
    const bool bFinal = ucPhase == CFG_MSGTRANS_TYPE_TER_RSP;
    if (bFinal || ucPhase == CFG_MSGTRANS_TYPE_MID_RSP)
        CFG_DetectAppDataDiffAlarm(pstLocal);
    uint32_t uiType = 0, uiProgress = CFG_SMOOTH_NO_PROGRESS, uiResult = CFG_OK, uiInfoCode = 0;
    if (uint32_t uiRet = CFG_SmoothRspMsgParse(pstMsg, &uiType, &uiProgress, &uiResult, &uiInfoCode))
        return Fail(uiRet, "SmoothRspParse");
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    CFG_SMOOTH_TRANS *pstTrans = CFG_GetLocalSmthTrans(uiType, usSessionId, MsgTransNo(pstMsg), pstLocal);
    if (!pstTrans) {
        LogSmooth(pstLocal, CFG_INFO_NO_BACKUP_TRANS,
                  "Smooth rsp ,not find trans(sessionid:" + std::to_string(usSessionId) +
                      ",transid:" + std::to_string(MsgTransNo(pstMsg)) + ").");
        return Fail(CFG_INFO_NO_BACKUP_TRANS, "NotFindSmthTrans");
    }
    if (uiProgress != CFG_SMOOTH_NO_PROGRESS)
        pstTrans->uiProgress = uiProgress;
    NoteSmooth("[SMOOTH]cfg receive adm smooth rsp" + DescribeSmooth(*pstTrans));
    if (bFinal || uiResult) {
        pstTrans->uiRet = uiResult;
        pstTrans->uiInfoCode = uiInfoCode;
        return CFG_SmoothFsmRun(pstLocal, CFG_SMOOTH_EVT_END, pstTrans, nullptr);
    }
    if (CFG_SmoothAdmMidRspWaitTimerRestart(pstLocal, pstTrans))
        return CFG_SmoothFsmRun(pstLocal, CFG_SMOOTH_EVT_END, pstTrans, nullptr);
    return uiProgress == 0 ? CFG_SmoothFsmRun(pstLocal, CFG_SMOOTH_EVT_ADM_READY, pstTrans, nullptr) : CFG_OK;
}

uint32_t CFG_SmoothRspMsgParse(DMS_MSG *pstRsp, uint32_t *puiType, uint32_t *puiProgress, uint32_t *puiRet,
                               uint32_t *puiInfoCode)
{
    constexpr uint16_t BLOCK_RESULT = 45;
    const uint32_t uiLen =
        std::min<uint32_t>(CFG_CommMsgLenGet(pstRsp), sizeof(CFG_CFGI_MSG_HDR) + CfgiHead(pstRsp)->usDataLen);
    const auto *pucMsg = reinterpret_cast<const uint8_t *>(pstRsp);
    uint32_t uiAt = sizeof(CFG_CFGI_MSG_HDR);
    while (uiAt + sizeof(CFG_CFGI_BLOCK) <= uiLen) {
        CFG_CFGI_BLOCK stBlock;
        memcpy(&stBlock, pucMsg + uiAt, sizeof(stBlock));
        uiAt += sizeof(stBlock);
        if (uiAt + stBlock.usLen > uiLen)
            return Fail(CFG_ERR_COMPMSG_INVALID, "SmoothBlock");
        auto Read = [&](uint32_t uiOffset, auto *pValue) {
            if (uiOffset + sizeof(*pValue) <= stBlock.usLen)
                memcpy(pValue, pucMsg + uiAt + uiOffset, sizeof(*pValue));
        };
        uint16_t usItems = 0;
        switch (stBlock.usType) {
        case CFG_BLOCK_SMOOTH_TYPE:
            Read(0, puiType);
            break;
        case CFG_BLOCK_SMOOTH_PROGRESS:
            Read(0, puiProgress);
            break;
        case BLOCK_RESULT:
            Read(0, puiRet);
            Read(6, &usItems);
            if (usItems)
                Read(8, puiInfoCode);
            break;
        }
        uiAt += stBlock.usLen;
    }
    return CFG_OK;
}

// ---- Actions

uint32_t CFG_ActionSmooth(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_SMOOTH_ACTION_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    if (stRec.uiKind == DIAGNOSIS)
        return CFG_ActionSmoothDiag(pstReq, pstAtom, pstLocal, ppstRsp);
    if (stRec.uiKind == REPLACE)
        return CFG_ActionSmoothReplaceDB(pstReq, pstAtom, pstLocal, ppstRsp);
    return Fail(CFG_ERR_PARA_INVALID, "SmoothKind");
}

uint32_t CFG_ActionSmoothDiag(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (uint32_t uiRet = CFG_ActionSmoothInner(pstReq, pstAtom, CFG_SMOOTH_SYNC_APPDATA, pstLocal))
        return Fail(uiRet, "SmoothInner");
    AnswerLater(ppstRsp);
    return CFG_OK;
}

uint32_t CFG_ActionSmoothReplaceDB(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_SMOOTH_ACTION_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    if (!memchr(stRec.szFile, 0, sizeof(stRec.szFile)) || (*stRec.szFile && !PLT_IsOnePart(stRec.szFile)))
        return Fail(CFG_ERR_FILENAME_INVALID, "SmoothFile");
    uint32_t uiLrID = 0, uiVrID = 0;
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    // Nothing is replaced that the applications could not be told of.
    if (pstLocal->stBackupCb.BatchState != CFG_BATCH_END)
        return Fail(CFG_ERR_SYSTEM_BUSY, "ReplaceRuns");
    if (IsUpgrading(pstLocal))
        return Fail(CFG_ERR_SYSTEM_ON_ISSU, "ReplaceOnIssu");
    if (uint32_t uiRet = CFG_SmoothEnvReadyPreCheck(CFG_SMOOTH_FULL, pstLocal))
        return Fail(uiRet, "SmoothPreCheck");
    if (uint32_t uiRet = CFG_ReplaceDBProc(stRec.szFile, usSessionId, uiLrID, uiVrID, pstLocal))
        return Fail(uiRet, "ReplaceDBProc");
    KeepReplacement(pstLocal);
    if (uint32_t uiRet = CFG_ActionSmoothInner(pstReq, pstAtom, CFG_SMOOTH_FULL, pstLocal))
        return Fail(uiRet, "SmoothInner");
    AnswerLater(ppstRsp);
    return CFG_OK;
}

uint32_t CFG_ActionSmoothInner(DMS_MSG *pstReq, CMF_ATOM *pstAtom, uint32_t uiType, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SMOOTH_ACTION_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    CFG_SMOOTH_REQ stReq{.uiType = uiType, .uiLocId = stRec.uiLocId, .uiOneLocation = stRec.uiOneLocation};
    return SmoothFor(pstReq, stReq, pstLocal);
}

uint32_t CFG_ActionSmoothProc(DMS_MSG *pstReq, const char *szName, uint32_t uiLocId, uint32_t uiType,
                              uint32_t uiReportProgress, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SMOOTH_REQ stReq{
        .uiType = uiType, .uiLocId = uiLocId, .uiOneLocation = 1, .uiReportProgress = uiReportProgress};
    Report(CopyText(stReq.szName, szName), "SmoothName");
    return SmoothFor(pstReq, stReq, pstLocal);
}

uint32_t CFG_OnActionCheckAppData(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return ActOnAppData(pstReq, pstAtom, CFG_SMOOTH_CHECK_APPDATA, "Action Check app data failed.", pstLocal, ppstRsp);
}

uint32_t CFG_OnActionSynAppData(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return ActOnAppData(pstReq, pstAtom, CFG_SMOOTH_SYNC_APPDATA, "Action Syn app data failed.", pstLocal, ppstRsp);
}

uint32_t CFG_OnActionConfigCheck(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_APPDATA_ACTION_REC stRec;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    Report(CFG_GetPeerByteOrder(pstLocal), "PeerByteOrder");
    uint32_t uiRet = CFG_ERR_BASE;
    const char *szText = "Invalid config check policy.";
    if (stRec.uiPolicy == CFG_CHECK_STANDBY) {
        const bool bRoot = CMF_GetVRID(pstReq) == 0 && pstLocal->uiPeerByteOrder == CFG_PEER_ORDER_SAME;
        uiRet = CFG_MsVerify(pstLocal, bRoot ? MS_VERIFY_EVT_MANUAL : MS_VERIFY_EVT_MANUAL_FILE, pstReq);
        szText = "Action Check master and slave data.";
    } else if (stRec.uiPolicy == CFG_CHECK_APPDATA) {
        stRec.szName[sizeof(CFG_SMOOTH_REQ::szName) - 1] = '\0';
        uiRet = CFG_ActionSmoothProc(pstReq, stRec.szName, stRec.uiLocId, CFG_SMOOTH_CHECK_APPDATA, 0, pstLocal);
        szText = "Action Check app data.";
    }
    LogSmooth(pstLocal, uiRet, szText);
    if (!uiRet)
        AnswerLater(ppstRsp);
    return uiRet;
}

uint32_t CFG_OnActionDbgDataSync(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    uint32_t uiScene = 0;
    if (uint32_t uiRet = ReadRecord(pstAtom, uiScene))
        return uiRet;
    DEP_SetStubTestScene(uiScene);
    if (DEP_IsStubTestScene(SCENE_START_CHECK)) {
        CFG_StartAutoSmoothChek(pstLocal);
        NoteSmooth("Debug trigger a auto smooth check.");
    }
    if (DEP_IsStubTestScene(SCENE_CANCEL_CHECK)) {
        CFG_CancelAutoSmoothChek(pstLocal);
        NoteSmooth("Debug cancel a auto smooth check.");
    }
    return CFG_OK;
}

uint32_t CFG_LocStatusCheck(uint32_t uiLocId, uint32_t *puiStatus, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp)
{
    uint32_t uiDepDbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetDepositoryDBID(&uiDepDbId, pstLocal))
        return Fail(uiRet, "GetDepository");
    CFG_LOC_STATUS_REC stStatus{};
    const uint32_t uiRet = CFG_GetLocStatusRecByLocId(uiDepDbId, uiLocId, &stStatus, pstLocal);
    if (uiRet && uiRet != PLT_ERR_NOT_FOUND) {
        LogSmooth(pstLocal, uiRet, "Get loc status failed.");
        return uiRet;
    }
    char szText[100];
    snprintf(szText, sizeof(szText), "CFG_LocStatusCheck loc status invalid, locid: %u, status: %x, uiRet: 0x%x",
             uiLocId, stStatus.uiStatus, uiRet);
    NoteSmooth(szText);
    *puiStatus = uiRet ? LOCATION_UNKNOWN : stStatus.uiStatus ? LOCATION_READY : LOCATION_NOT_READY;
    if (*puiStatus == LOCATION_READY)
        return CFG_OK;
    return AddReason(pstRsp, uiRet ? INFO_UNKNOWN_LOCATION : INFO_LOCATION_NOT_READY);
}

// ---- Who asked is kept, and answered

uint32_t CFG_SmoothStartActionMidRspTimer(CFG_LOCAL_DATA *pstLocal, CFG_TIMER *pstTimer, uint16_t usSessionId,
                                          uint32_t uiTransNo)
{
    Block<KEPT_ACTION> pstKept(NewBlock<KEPT_ACTION>(pstLocal));
    if (!pstKept)
        return Fail(CFG_ERR_MALLOC_FAILED, "KeptAction");
    *pstKept = {usSessionId, uiTransNo};
    pstTimer->stPara = {.uiEvt = CFG_TIMER_SMOOTH_ACTION, .ullOwner = TimerOwnerOf(pstKept.get())};
    if (uint32_t uiRet = CFG_RelTimerStart(&pstTimer->hTimer, pstLocal->CompHandle, KEEP_MS, &pstTimer->stPara, 0, 0,
                                           CFG_TIMER_LOOP, pstLocal))
        return Fail(uiRet, "RelTimerStart");
    pstKept.release();
    return CFG_OK;
}

uint32_t CFG_SmoothStopActionMidRspTimer(CFG_LOCAL_DATA *pstLocal, CFG_TIMER *pstTimer)
{
    const uint32_t uiRet = CFG_RelTimerStop(&pstTimer->hTimer, &pstTimer->stPara, pstLocal);
    FreeBlock(TimerOwner<void>(&pstTimer->stPara));
    pstTimer->stPara.ullOwner = 0;
    return uiRet;
}

void EndKeepingTimer(uint64_t ullContextB, CFG_LOCAL_DATA *pstLocal)
{
    if (Block<CFG_TIMER> pstTimer{reinterpret_cast<CFG_TIMER *>(ullContextB)})
        Report(CFG_SmoothStopActionMidRspTimer(pstLocal, pstTimer.get()), "StopMidTimer");
}

uint32_t CFG_SmoothActionMidRspTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstKept = TimerOwner<const KEPT_ACTION>(pstPara);
    const CFG_WAIT_MSG_BUF *pstContext =
        pstKept ? CFG_GetAppMsgContext(pstKept->usSessionId, pstKept->uiTransNo, pstLocal) : nullptr;
    if (!pstContext)
        return CFG_ERR_PARA_NULLPTR;
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiRet = CMF_GetNextAtom(pstContext->pMsg, &pstAtom))
        return Fail(uiRet, "GetNextAtom");
    Msg rsp(CFG_CreateActionRspMsgTakeInfoCode(pstContext->pMsg, pstAtom, CFG_OK, pstLocal));
    if (!rsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateActionRsp");
    if (uint32_t uiRet = CMF_SetTransType(rsp.get(), CFG_MSGTRANS_TYPE_MID_RSP))
        return Fail(uiRet, "SetTransType");
    return CFG_SendAppcfgiMsg(pstContext->uiSendId, rsp.release(), pstLocal);
}

uint32_t CFG_ActionSmoothInnerEnd(CFG_LOCAL_DATA *pstLocal, const CFG_SMOOTH_RESULT *pstResult)
{
    const auto usSessionId = static_cast<uint16_t>(pstResult->ullContextA);
    const std::string name = std::to_string(usSessionId) + ", transid";
    NoteSmooth("smooth action final rsp  (sessionid:" + name + "(" + std::to_string(pstResult->uiTransNo) + "))");
    EndKeepingTimer(pstResult->ullContextB, pstLocal);
    CFG_WAIT_MSG_BUF *pstContext = CFG_GetAppMsgContext(usSessionId, pstResult->uiTransNo, pstLocal);
    if (!pstContext) {
        LogSmooth(pstLocal, CFG_ERR_MSG_CONTEXT_NOT_EXSIT,
                  "CFG_ActionSmoothInnerEnd not fild msgcontext(" + std::to_string(usSessionId) + ", " +
                      std::to_string(pstResult->uiTransNo) + ").");
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "MsgContextNoFind");
    }
    const uint32_t uiInfoCode = pstResult->uiRet && !pstResult->uiInfoCode
                                    ? CFG_SmoothTransferInfoCodeFromRetcode(pstResult->uiRet)
                                    : pstResult->uiInfoCode;
    LogSmooth(pstLocal, pstResult->uiRet,
              "Smooth action  final rsp(sessionid:" + name + ":" + std::to_string(pstResult->uiTransNo) +
                  ", retcode:" + std::to_string(pstResult->uiRet) + ", infocode:" + std::to_string(uiInfoCode) + ").");
    const uint32_t uiRet = SendFinalAnswer(*pstContext, *pstResult, uiInfoCode, pstLocal);
    CFG_DEBUG(uiRet ? "[SMOOTH]finish action  smooth error : uiRet = %d\r\n."
                    : "[SMOOTH]finish action  smooth uiRet = %d\r\n.",
              uiRet);
    CFG_DeleteMsgFromAppQueue(pstContext->uiLrId, pstContext->uiVrId, pstLocal, pstContext);
    return uiRet;
}

uint32_t CFG_SmoothTransferInfoCodeFromRetcode(uint32_t uiRet)
{
    constexpr uint32_t BUSY = 61, TIMED_OUT = 507, NOT_READY = 2864, OTHER = 11959;
    switch (uiRet) {
    case CFG_OK:
        return 0;
    case CFG_ERR_SYSTEM_BUSY:
    case CFG_ERR_SYSTEM_LOCKED:
        return BUSY;
    case CFG_ERR_MSG_PROC_TIME_OUT:
        return TIMED_OUT;
    case CFG_ERR_SYSTEM_NOT_READY:
        return NOT_READY;
    default:
        return OTHER;
    }
}
