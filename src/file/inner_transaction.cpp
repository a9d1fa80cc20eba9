#include "file/inner_transaction.h"

#include "file/operation/operation_file.h"
#include "file/operation/operation_row.h"
#include "file/operation/operation_run.h"
#include "file/save/background_save.h"
#include "file/save/save_prohibition.h"
#include "file/save/save_worker.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/queue/app_context.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "query/action.h"

namespace
{

// A step of an application transaction, for whoever has asked for that. Nothing hangs on it, the parent hears of its end.
template <class Rec>
uint32_t StartStep(InnerRequest stRequest, CFG_APP_TRANS_CTX *pstParent, const Rec *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstParent || !pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, stRequest.szCreate);
    stRequest.usSessionId = pstParent->usAppSessionId;
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    return StartInner(stRequest, pstParent, pstRec, sizeof(*pstRec), pstParent->uiVrId, &pstSub, pstLocal);
}

uint32_t StartSaveStep(const InnerRequest &stRequest, CFG_APP_TRANS_CTX *pstParent, const CFG_SAVE_REC *pstRec,
                       CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = StartStep(stRequest, pstParent, pstRec, pstLocal))
        return uiRet;
    CFG_DEBUG("SubTrans Create: SaveInnerMtnTrans. FileName = %s, isSaveAll = %u, SaveType = %u, isSaveRelDb = %u",
              pstRec->szFileName, pstRec->ucIsSaveAll, pstRec->ucSaveType, pstRec->ucIsSaveRelDb);
    return CFG_OK;
}

uint32_t Log(const char *szWhat, uint32_t uiRet)
{
    if (uiRet == CFG_OK)
        CFG_DEBUG("SubTrans Create: %s", szWhat);
    return uiRet;
}

// Whether an answer has the result of an atom, with all its information codes.
bool HasResult(const DMS_MSG *pstRsp)
{
    const CFG_APPCFGI_MSG_HDR *pstHead = AppcfgiHead(pstRsp);
    return pstHead->usBlockNum && pstHead->usDataLen >= sizeof(CFG_APPCFGI_RESULT) &&
           sizeof(*pstHead) + pstHead->usDataLen <= CFG_CommMsgLenGet(pstRsp);
}

} // namespace

uint32_t FindRequester(const CFG_QVCM_CB &stQvcm, CFG_INNER_SESSION_BLOCK &stBlock, uint16_t *pusSessionId)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet =
            DEP_GetSessionByLrVrChannelID(stQvcm.uiLrID, stQvcm.uiVrID, stQvcm.stEntry.uiChannelId, &pstSession))
        return Fail(uiRet, "GetSessionByLrVr");
    if (pusSessionId)
        *pusSessionId = pstSession->usSsnId;
    stBlock.uiChannelId = pstSession->uiChannelID;
    stBlock.usAgentType = pstSession->usAgentType;
    return CopyText(stBlock.szUserName, pstSession->aucUserName);
}

uint32_t StartInner(const InnerRequest &stRequest, CFG_APP_TRANS_CTX *pstParent, const void *pvRec, uint32_t uiLen,
                    uint32_t uiVrID, CFG_SUB_TRANS_CTX **ppstSub, CFG_LOCAL_DATA *pstLocal, uint32_t *puiTransNo)
{
    uint32_t uiTransNo = 0;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTransID");
    if (puiTransNo)
        *puiTransNo = uiTransNo;
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    if (uint32_t uiRet =
            CFG_CreateSubTransMsgContext(pstParent, stRequest.usType, uiTransNo, stRequest.uiMs, &pstSub, pstLocal))
        return Fail(uiRet, stRequest.szCreate);
    const CFG_INNER_ATOM_DESC stAtom{CFG_ATOM_ACTION, stRequest.uiClassId, stRequest.uiFieldNum, 0,
                                     stRequest.usSessionId};
    uint32_t uiRet = stRequest.pstSession || stRequest.usSessionId
                         ? CFG_MakeAndSendInnerConfigMsgExtend(uiTransNo, &stAtom, stRequest.pstSession, uiLen, pvRec,
                                                               uiVrID, pstLocal)
                         : CFG_MakeAndSendInnerConfigMsg(uiTransNo, CFG_ATOM_ACTION, stRequest.uiClassId, uiLen, pvRec,
                                                         stRequest.uiFieldNum, uiVrID, pstLocal);
    if (uiRet) {
        CFG_DestroySubTransMsgContext(pstSub, uiRet, pstLocal);
        return Fail(uiRet, stRequest.szSend);
    }
    *ppstSub = pstSub;
    return CFG_OK;
}

InnerRequest SaveRequest(uint16_t usType, const char *szCreate, const char *szSend)
{
    return {usType, CFG_SUB_SAVE_MS, CFG_ACTION_SAVE, CFG_SAVE_FIELD_NUM, szCreate, szSend};
}

InnerRequest TransferRequest(const char *szCreate, const char *szSend)
{
    return {CFG_SUB_TRANS_TRANSFILE, CFG_SUB_TRANSFILE_MS, CFG_ACTION_TRANSFILE, 15, szCreate, szSend};
}

// ---- Saves ---------------------------------------------------------------------------------------

uint32_t CFG_StartSaveMtnTrans(const CFG_SAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SaveMtnTrans");
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    if (uint32_t uiRet = StartInner(SaveRequest(CFG_SUB_TRANS_SAVE, "TYPE_SAVE", "SAVECFGFILE"), nullptr, pstRec,
                                    sizeof(*pstRec), pstRec->uiVrId, &pstSub, pstLocal))
        return uiRet;
    CFG_DEBUG("Send a inner action to CFG for save, SubTrans Create: CFG_StartSaveMtnTrans");
    return CFG_OK;
}

uint32_t CFG_StartSaveMtnTransWithPrivate(const CFG_SAVE_REC *pstRec, CFG_SUB_TRANS_END pfnEnd, void *pvPrivate,
                                          CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SaveWithPrivate");
    const CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstLocal->uiLrID, 0, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "pstAutoSaveCB");
    if (IsAutoSaveForbidden(pstAutoSave)) {
        TraceAutoSave(pstAutoSave, CFG_AUTOSAVE_END_FORBID, CFG_INFO_SAVE_THREAD_UNUSABLE);
        CFG_DEBUG("[AutoSave]Vs %u Previous Forbid Save Now!", pstAutoSave->uiVrID);
        return CFG_INFO_SAVE_THREAD_UNUSABLE;
    }
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    if (uint32_t uiRet = StartInner(SaveRequest(CFG_SUB_TRANS_SAVE, "PTYPE_SAVE", "PSAVECFGFILE"), nullptr, pstRec,
                                    sizeof(*pstRec), pstRec->uiVrId, &pstSub, pstLocal))
        return uiRet;
    pstSub->pvPrivate = pvPrivate;
    pstSub->pfnEnd = pfnEnd;
    CFG_DEBUG("Send a inner action to CFG for save, SubTrans Create: CFG_StartSaveMtnTransWithPrivate");
    return CFG_OK;
}

uint32_t CFG_StartSaveInnerMtnTrans(CFG_APP_TRANS_CTX *pstParent, const CFG_SAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    return StartSaveStep(SaveRequest(CFG_SUB_TRANS_SAVE, "SaveTrans", "SaveACTION"), pstParent, pstRec, pstLocal);
}

uint32_t CFG_StartSaveInnerMtnTransExtend(CFG_APP_TRANS_CTX *pstParent, const CFG_SAVE_REC *pstRec,
                                          const CFG_INNER_SESSION_BLOCK *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstSession)
        return Fail(CFG_ERR_PARA_NULLPTR, "SAVESubTran");
    InnerRequest stRequest = SaveRequest(CFG_SUB_TRANS_SAVE, "SAVESubTran", "ACTIONSaveTran");
    stRequest.pstSession = pstSession;
    return StartSaveStep(stRequest, pstParent, pstRec, pstLocal);
}

// ---- Other steps ---------------------------------------------------------------------------------

uint32_t CFG_StartCliBatchInnerMtnTrans(CFG_APP_TRANS_CTX *pstParent, const CFG_CLI_BATCH_REC *pstRec,
                                        CFG_LOCAL_DATA *pstLocal)
{
    constexpr InnerRequest REQUEST{
        CFG_SUB_TRANS_CLI_BATCH, CFG_SUB_CLI_BATCH_MS, CFG_ACTION_CLI_BATCH, 14, "CliBatch", "SendCliCmd"};
    return Log("CliBatchInnerMtnTrans", StartStep(REQUEST, pstParent, pstRec, pstLocal));
}

uint32_t CFG_StartTransFileMtnTrans(CFG_APP_TRANS_CTX *pstParent, const CFG_QVCM_TRANSFILE_REC *pstRec,
                                    CFG_LOCAL_DATA *pstLocal)
{
    return Log("TransFileMtnTrans", StartStep(TransferRequest("TransFile", "TRANSFILE"), pstParent, pstRec, pstLocal));
}

uint32_t CFG_StartSetStartupMtnTrans(CFG_APP_TRANS_CTX *pstParent, const CFG_SET_STARTUP_REC *pstRec,
                                     CFG_LOCAL_DATA *pstLocal)
{
    constexpr InnerRequest REQUEST{
        CFG_SUB_TRANS_SET_STARTUP, CFG_SUB_SET_STARTUP_MS, CFG_ACTION_SET_STARTUP, 7, "SETSTARTUP", "ACTIONSETSTARTUP"};
    return Log("SetStartupMtnTrans", StartStep(REQUEST, pstParent, pstRec, pstLocal));
}

uint32_t CFG_StartGetZftpTransStatus(CFG_APP_TRANS_CTX *pstParent, const CFG_ZFTP_STATUS_REC *pstRec,
                                     CFG_LOCAL_DATA *pstLocal)
{
    constexpr InnerRequest REQUEST{CFG_SUB_TRANS_ZFTP_STATUS, CFG_SUB_TRANSFILE_MS, CFG_ACTION_ZFTP_STATUS, 4,
                                   "ZFTPTRANSSTATUS",         "ACTIONZFTPTRANS"};
    return Log("GetZftpTransStatus", StartStep(REQUEST, pstParent, pstRec, pstLocal));
}

uint32_t CFG_StartTransFileMng2ColdSlave(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ZFTP_STATUS_REC stRec{}; // nothing in it is asked for
    return CFG_NotifyInnerConfig(CFG_ATOM_ACTION, CFG_ACTION_COLD_STANDBY, sizeof(stRec), &stRec, 4, uiVrID, pstLocal);
}

// ---- Whole operations of a management station --------------------------------------------------------

uint32_t CFG_StartQvOptExecMtnTrans(CFG_QVCM_CB *pstQvcm, const uint32_t *puiRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstQvcm || !puiRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "QvOptExecMtnTrans");
    CFG_INNER_SESSION_BLOCK stSession{};
    if (uint32_t uiRet = FindRequester(*pstQvcm, stSession))
        return uiRet;
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    constexpr uint32_t LONGER_MS = 60000; // its steps end first, and say how
    if (uint32_t uiRet = StartInner({CFG_SUB_TRANS_QVOPT, CFG_SUB_TRANSFILE_MS + LONGER_MS, CFG_ACTION_QVOPT_EXEC, 1,
                                     "StartSubOPEXEC", "MsgExtend", &stSession, pstQvcm->usAppSessionId},
                                    nullptr, puiRec, sizeof(*puiRec), pstQvcm->uiVrID, &pstSub, pstLocal))
        return uiRet;
    // The block may go before the end, or have another operation then.
    pstSub->pvPrivate = reinterpret_cast<void *>(uintptr_t{pstSub->uiSubTransNo} << 32 | pstQvcm->uiVrID);
    pstSub->pfnEnd = CFG_QvOptExecMtnTransFree;
    pstQvcm->uiSubTransId = pstSub->uiSubTransNo;
    CFG_DEBUG("SubTrans Create: QvOptExecMtnTrans");
    return CFG_OK;
}

void CFG_QvOptExecMtnTransFree(void *pvPrivate, DMS_MSG **ppstRsp, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    const auto ulWhich = reinterpret_cast<uintptr_t>(pvPrivate);
    CFG_QVCM_CB *pstQvcm = CFG_QVCM_GetQvcmCB(pstLocal->uiLrID, static_cast<uint32_t>(ulWhich), pstLocal);
    if (!pstQvcm || pstQvcm->uiSubTransId != ulWhich >> 32)
        return;
    pstQvcm->uiSubTransId = CFG_QVCM_TRANS_NONE;
    // Whatever has become of it. The prohibition itself begins below.
    CFG_AutoSaveForbidCancle(pstQvcm->uiLrID, pstQvcm->uiVrID, pstQvcm->stEntry.Type, pstLocal);
    // It was refused or cancelled before its first step: nobody else would end it.
    if (pstQvcm->usOptSubStatus == CFG_QVCM_STEP_STARTED && pstQvcm->uiAppTransId == CFG_QVCM_TRANS_NONE)
        CFG_QVCM_QvOptExecEnd(pstQvcm, uiRet ? uiRet : CFG_ERR_OPERATION_CANCELED, ppstRsp, pstLocal);
    Report(CFG_QvCfgOperExecEndFsmHandle(pstQvcm, pstQvcm->uiPrevRowStatus, uiRet, pstLocal), "OperExecEnd");
    if (pstQvcm->stEntry.DestroyType == CFG_QVCM_DESTROYED_BY_COMPONENT)
        Report(CFG_QVCM_QvCfgOptTblDestroyExec(pstQvcm, pstLocal), "OptTblDestroy");
}

uint32_t CFG_QvCfgOperExecEndFsmHandle(CFG_QVCM_CB *pstQvcm, uint32_t uiRowStatus, uint32_t uiRet,
                                       CFG_LOCAL_DATA *pstLocal)
{
    if (!pstQvcm)
        return Fail(CFG_ERR_PARA_NULLPTR, "OperExecEnd");
    const CFG_FSM_ROW *pstRows = CFG_GetQvCfgOptSubFsm(pstQvcm->stEntry.Type + CFG_QVCM_END_KEY, pstLocal);
    if (!pstRows)
        return CFG_OK; // most operations leave nothing to do
    return CFG_FSM_Process(pstRows, pstQvcm, static_cast<uint16_t>(uiRowStatus), pstQvcm->stEntry.RowStatus, &uiRet,
                           pstLocal);
}

// ---- Answers to those who asked --------------------------------------------------------------------------

DMS_MSG *CFG_CreateAppcfgiActionRspMsg(DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !pstLocal) {
        Fail(CFG_ERR_PARA_INVALID, "AppcfgiReqNull");
        return nullptr;
    }
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiAtomRet = CMF_GetNextAtom(pstReq, &pstAtom)) {
        Fail(uiAtomRet, "GetNextAtom");
        return nullptr;
    }
    DMS_MSG *pstRsp = nullptr;
    Report(CFG_CreateActionRspMsg(pstReq, pstAtom, uiRet, pstLocal, &pstRsp), "ActionRsp");
    return pstRsp;
}

DMS_MSG *CFG_CreateAppcfgiActionRspMsgWithInfoCode(DMS_MSG *pstReq, DMS_MSG **ppstInnerRsp, uint32_t uiRet,
                                                   CFG_LOCAL_DATA *pstLocal)
{
    const DMS_MSG *pstInner = ppstInnerRsp ? *ppstInnerRsp : nullptr;
    // An answer that says nothing of its atom would read as a success.
    if (!pstInner || !HasResult(pstInner))
        return CFG_CreateAppcfgiActionRspMsg(pstReq, uiRet, pstLocal);
    if (!pstReq || !pstLocal) {
        Fail(CFG_ERR_PARA_INVALID, "AppcfgiReqNull");
        return nullptr;
    }
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiAtomRet = CMF_GetNextAtom(pstReq, &pstAtom)) {
        Fail(uiAtomRet, "GetNextAtom");
        return nullptr;
    }
    const CFG_APPCFGI_MSG_HDR *pstInnerHead = AppcfgiHead(pstInner);
    DMS_MSG *pstRsp = CFG_CreateAppcfgRspMsg(pstLocal->ThisCid, pstReq, CFG_APPCFGI_ACTION, CFG_MSGTRANS_TYPE_TER_RSP,
                                             pstInnerHead->usDataLen);
    if (!pstRsp) {
        Fail(CFG_ERR_CREATE_MSG_FAILED, "BigMsg");
        return nullptr;
    }
    CFG_APPCFGI_MSG_HDR *pstHead = AppcfgiHead(pstRsp);
    pstHead->usBlockNum = pstInnerHead->usBlockNum;
    pstHead->ucSpare30 = pstInnerHead->ucSpare30; // the length of the options, which are part of the data
    pstHead->ucSpare31 = pstInnerHead->ucSpare31;
    memcpy(pstHead + 1, pstInnerHead + 1, pstInnerHead->usDataLen);
    CFG_APPCFGI_RESULT stResult;
    memcpy(&stResult, pstHead + 1, sizeof(stResult));
    stResult.usOpCode = pstAtom->usOpCode;
    stResult.usAtomSeq = pstAtom->usSeq;
    memcpy(pstHead + 1, &stResult, sizeof(stResult));
    return pstRsp;
}
