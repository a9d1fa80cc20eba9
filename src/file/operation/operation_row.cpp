#include "file/operation/operation_row.h"

#include <algorithm>
#include <utility>

#include "file/inner_transaction.h"
#include "file/operation/operation_result.h"
#include "file/operation/operation_run.h"
#include "file/save/save_prohibition.h"
#include "file/server/backup_server.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/message/atom_record.h"
#include "frame/queue/app_context.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "query/display/operation_display.h"
#include "query/own_class.h"
#include "session/app_trans.h"
#include "session/candidate.h"
#include "vs/description.h"
#include "vs/reach.h"

namespace
{

constexpr uint8_t FIELD_INDEX = 1, FIELD_STATUS = 9;
constexpr uint8_t FIELD_AGE = 2, FIELD_MAX_RESULT = 3; // of the global options
constexpr uint32_t CANCEL_FIELDS = 5;                  // so many fields a request to cancel has
constexpr uint32_t SECONDS = 60;
constexpr uint32_t INFO_NOT_IN_URL = 0x801FEB;

// A row outside the block. It may hold a password.
struct Row {
    CFG_QVCM_OPT_ENTRY st{};
    ~Row() { explicit_bzero(&st, sizeof(st)); }
};

// What the state machine hands to its functions.
struct Call {
    CFG_QVCM_CB &stQvcm;
    CMF_ATOM *pstAtom;
    CFG_LOCAL_DATA *pstLocal;

    Call(void *pvQvcm, void *pvAtom, void *pvLocal)
        : stQvcm(*static_cast<CFG_QVCM_CB *>(pvQvcm)), pstAtom(static_cast<CMF_ATOM *>(pvAtom)),
          pstLocal(static_cast<CFG_LOCAL_DATA *>(pvLocal))
    {
    }
    uint32_t Set(Row &row) const
    {
        return CFG_QVCM_QvCfgOptTblFieldSet(stQvcm.uiLrID, stQvcm.uiVrID, pstAtom, &row.st, pstLocal);
    }
    bool IsValid(const Row &row) const { return CFG_QVCM_QvCfgOptTblValidate(&row.st, pstLocal) == CFG_OK; }
};

// Fields that no request has set are copied unseen; their texts have an end all the same.
void EndTexts(CFG_QVCM_OPT_ENTRY &st)
{
    auto End = [](auto &...szField) { ((szField[sizeof(szField) - 1] = '\0'), ...); };
    End(st.FileName, st.UserName, st.PassWd, st.SrcIntf, st.VpnName, st.szSsnUserName, st.szServIpv6, st.acUrl);
}

// The row as the request brings it.
uint32_t ReadNewRow(const Call &call, Row &row)
{
    if (uint32_t uiRet = ReadRecord(call.pstAtom, row.st))
        return uiRet;
    if (uint32_t uiRet = call.Set(row))
        return uiRet;
    EndTexts(row.st);
    return CFG_OK;
}

// The present row with the changes of the request.
uint32_t ReadChangedRow(const Call &call, Row &row)
{
    CFG_QVCM_GetCfgOptEntryCurr(&call.stQvcm, &row.st, call.pstLocal);
    return call.Set(row);
}

void StoreRow(const Call &call, Row &row, uint32_t uiStatus)
{
    row.st.RowStatus = uiStatus;
    CFG_QVCM_SetCfgOptEntry(&call.stQvcm, &row.st);
    call.stQvcm.usOptSubStatus = CFG_QVCM_STEP_NONE;
    CFG_GetSecondNow(&call.stQvcm.uiStartSecond, &call.stQvcm.uiStartMs);
}

void ClearRow(CFG_QVCM_CB &stQvcm)
{
    explicit_bzero(&stQvcm.stEntry, sizeof(stQvcm.stEntry));
    stQvcm.uiPrevRowStatus = CFG_QVCM_ROW_NONE;
}

// Starts the operation of the row that was just stored as active.
uint32_t StartRow(const Call &call)
{
    const CFG_QVCM_CB &stQvcm = call.stQvcm;
    const uint32_t uiType = stQvcm.stEntry.Type;
    const uint32_t uiRet = CFG_QVCM_QvOperateExecStart(&call.stQvcm, stQvcm.stEntry.Index, call.pstLocal);
    if (uiRet)
        CFG_AutoSaveForbidCancle(stQvcm.uiLrID, stQvcm.uiVrID, uiType, call.pstLocal);
    return uiRet;
}

// A cancel that comes at the last step is answered when that has ended, and what was asked for may be done then. The
// request is served anew.
uint32_t WaitForEnd(DMS_MSG *pstCancel, const CFG_QVCM_CB &stQvcm, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint32_t WAIT_MS = 3600000;
    CFG_APP_TRANS_CTX *pstTrans = nullptr;
    if (uint32_t uiRet = CFG_GetAppTransMsgContext(stQvcm.usAppSessionId, stQvcm.uiAppTransId, &pstTrans, pstLocal))
        return Fail(uiRet, "GetAppTrans");
    if (WaitingCancel(pstTrans->ullUserData, pstLocal))
        return CFG_ERR_SYSTEM_BUSY; // another one waits for it
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstWaiting = nullptr;
    if (uint32_t uiRet = CFG_GetAppQueueID(stQvcm.uiLrID, stQvcm.uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueueID");
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstCancel, pstLocal, usQueueId, WAIT_MS, 0, &pstWaiting))
        return Fail(uiRet, "InsertAppMsg");
    pstTrans->ullUserData = uint64_t{pstWaiting->usSessionId} << 32 | pstWaiting->uiTransNo;
    DMS_MsgFree(std::exchange(*ppstRsp, nullptr));
    return CFG_OK;
}

uint32_t CountFields(const CMF_ATOM *pstAtom)
{
    uint32_t uiNum = 0;
    for (uint32_t uiField = 1; uiField <= pstAtom->ucFieldNum; ++uiField)
        uiNum += PLT_IsFieldModified(pstAtom, static_cast<uint8_t>(uiField));
    return uiNum;
}

bool EndsWith(const char *szName, std::string_view suffix)
{
    return std::string_view(szName).ends_with(suffix);
}

uint32_t SetOption(const char *szFormat, uint32_t uiValue, uint32_t uiMost)
{
    if (uiValue >= 1 && uiValue <= uiMost)
        return CFG_OK;
    CFG_DEBUG(szFormat, uiValue);
    return CFG_ERR_PARA_INVALID;
}

} // namespace

CFG_WAIT_MSG_BUF *WaitingCancel(uint64_t ullNumbers, CFG_LOCAL_DATA *pstLocal)
{
    return ullNumbers ? CFG_GetAppMsgContextDetached(static_cast<uint16_t>(ullNumbers >> 32),
                                                     static_cast<uint32_t>(ullNumbers), pstLocal->uiLrID, 0, pstLocal)
                      : nullptr;
}

// ---- The block and its row -----------------------------------------------------------------------

CFG_QVCM_CB *CFG_QVCM_GetQvcmCB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, ServingVs(uiLrID, uiVrID), pstLocal);
    return pstVrCb ? &pstVrCb->stQvcm : nullptr;
}

CFG_QVCM_OPT_ENTRY *CFG_QVCM_GetCfgOptInstByTblIndex(CFG_QVCM_CB *pstQvcm, uint32_t uiIndex, CFG_LOCAL_DATA *)
{
    return pstQvcm && pstQvcm->stEntry.Index == uiIndex ? &pstQvcm->stEntry : nullptr;
}

void CFG_QVCM_InitCfgOptEntry(CFG_QVCM_OPT_ENTRY *pstRow)
{
    explicit_bzero(pstRow, sizeof(*pstRow));
}

void CFG_QVCM_SetCfgOptEntry(CFG_QVCM_CB *pstQvcm, const CFG_QVCM_OPT_ENTRY *pstRow)
{
    pstQvcm->stEntry = *pstRow;
}

uint32_t CFG_QVCM_GetCfgOptEntryCurr(const CFG_QVCM_CB *pstQvcm, CFG_QVCM_OPT_ENTRY *pstRow, CFG_LOCAL_DATA *)
{
    if (!pstQvcm || !pstRow)
        return Fail(CFG_ERR_PARA_NULLPTR, "OptEntryCurr");
    *pstRow = pstQvcm->stEntry;
    return CFG_OK;
}

void CFG_QVCM_DestroyCB(CFG_QVCM_CB *pstQvcm, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstQvcm || !pstLocal)
        return;
    if (pstQvcm->uiSubTransId != CFG_QVCM_TRANS_NONE)
        CFG_TerminateSubTrans(pstQvcm->uiSubTransId, CFG_OK, pstLocal);
    if (IsRunning(*pstQvcm))
        DropStationFile(*pstQvcm, pstQvcm->usOptSubStatus);
    while (PLT_ListFirst(&pstQvcm->stResultList))
        CFG_QVCM_DelOptRsltRec(&pstQvcm->stResultList);
    ClearRow(*pstQvcm);
    pstQvcm->ucOption1 = 1;
    pstQvcm->ucAgeTime = CFG_QVCM_DEFAULT_AGE;
    pstQvcm->ucMaxResult = CFG_QVCM_DEFAULT_RESULTS;
    pstQvcm->ucLocalBackup = 0;
    pstQvcm->usOptSubStatus = CFG_QVCM_STEP_NONE;
    pstQvcm->uiSubTransId = pstQvcm->uiAppTransId = CFG_QVCM_TRANS_NONE;
    pstQvcm->uiNextResult = 1;
    pstQvcm->usAppSessionId = CFG_SESSION_NONE;
    CFG_DEBUG("\r\nQVCM CB Was Destroyed.\r\n");
}

bool CFG_QVCM_IsCanCreateCfgOptEntry(const CFG_QVCM_CB *pstQvcm)
{
    if (pstQvcm->stEntry.Index == 0)
        return true;
    uint32_t uiNow = 0;
    return pstQvcm->usOptSubStatus == CFG_QVCM_STEP_FINISHED && CFG_GetSecondNow(&uiNow, nullptr) == CFG_OK &&
           uiNow - pstQvcm->uiStartSecond > pstQvcm->ucAgeTime * SECONDS;
}

uint32_t CFG_QVCM_QvCfgOptTblDestroyExec(CFG_QVCM_CB *pstQvcm, CFG_LOCAL_DATA *)
{
    if (!pstQvcm)
        return Fail(CFG_ERR_PARA_NULLPTR, "OptTblDestroy");
    if (IsRunning(*pstQvcm))
        return Fail(CFG_ERR_OP_TYPE_INVALID, "OptTblRunning");
    if (pstQvcm->uiSubTransId == CFG_QVCM_TRANS_NONE)
        ClearRow(*pstQvcm);
    else // whose end still needs the row, and clears it
        pstQvcm->stEntry.DestroyType = CFG_QVCM_DESTROYED_BY_COMPONENT;
    return CFG_OK;
}

// ---- Whether a row makes sense -------------------------------------------------------------------

uint32_t CFG_QVCM_QvCfgOptTblValidate(const CFG_QVCM_OPT_ENTRY *pstRow, CFG_LOCAL_DATA *pstLocal)
{
    switch (pstRow->Type) {
    case CFG_QVCM_RUN2STARTUP:
    case 2:
    case CFG_QVCM_DELETE_STARTUP:
        return CFG_OK;
    case CFG_QVCM_NET2RUN:
        if (EndsWith(pstRow->FileName, ".zip") || IsDatabaseName(pstRow->FileName, pstLocal))
            return CFG_ERR_PARA_INVALID; // commands are text
        [[fallthrough]];
    case CFG_QVCM_RUN2NET:
    case CFG_QVCM_NET2STARTUP:
        if (!*pstRow->FileName)
            return CFG_ERR_PARA_INVALID;
        [[fallthrough]];
    case CFG_QVCM_STARTUP2NET:
        return CFG_QVCM_QvCfgOptTblCheckProtocolField(pstRow, pstLocal);
    default:
        return CFG_ERR_PARA_INVALID;
    }
}

uint32_t CFG_QVCM_QvCfgOptTblCheckProtocolField(const CFG_QVCM_OPT_ENTRY *pstRow, CFG_LOCAL_DATA *)
{
    switch (pstRow->Protocol) {
    case CFG_TRANSFER_URL:
        if (!*pstRow->acUrl)
            return CFG_ERR_PARA_INVALID;
        return strstr(pstRow->acUrl, pstRow->FileName) ? CFG_OK : INFO_NOT_IN_URL;
    case CFG_TRANSFER_ZFTP:
        return CFG_OK;
    case CFG_TRANSFER_TFTP: // knows no users
        return pstRow->uiServAddrType == CFG_QVCM_ADDR_IPV4 && pstRow->ServIpAddr == 0 ? CFG_ERR_PARA_INVALID : CFG_OK;
    default:
        return *pstRow->UserName && *pstRow->PassWd ? CFG_OK : CFG_ERR_PARA_INVALID;
    }
}

// ---- Requests by the row's state -----------------------------------------------------------------

uint32_t CFG_QVCM_QvCfgOptTblInValidSet(void *, void *, void *)
{
    return CFG_ERR_OP_TYPE_INVALID;
}

uint32_t CFG_QVCM_QvCfgOptTblInBusySet(void *, void *pvArg, void *)
{
    Row row;
    return ReadRecord(static_cast<CMF_ATOM *>(pvArg), row.st) ? CFG_ERR_SYSTEM_BUSY : CFG_ERR_EXISIT_ANOTHER_OPERATION;
}

uint32_t CFG_QVCM_QvCfgOptTblCreateAndGoOnUndefine(void *pvQvcm, void *pvArg, void *pvLocal)
{
    const Call call(pvQvcm, pvArg, pvLocal);
    Row row;
    if (uint32_t uiRet = ReadNewRow(call, row))
        return uiRet;
    if (uint32_t uiRet = CFG_QVCM_QvCfgOptTblValidate(&row.st, call.pstLocal))
        return Fail(uiRet, "OptTblValidate");
    if (!CFG_QVCM_IsCanCreateCfgOptEntry(&call.stQvcm))
        return CFG_ERR_EXISIT_ANOTHER_OPERATION;
    StoreRow(call, row, CFG_QVCM_ROW_ACTIVE);
    uint32_t uiRet = CFG_AutoSaveForbidPrepare(call.stQvcm.uiLrID, call.stQvcm.uiVrID, row.st.Type, call.pstLocal);
    if (uiRet == CFG_OK)
        uiRet = StartRow(call);
    if (uiRet)
        ClearRow(call.stQvcm);
    return uiRet;
}

uint32_t CFG_QVCM_QvCfgOptTblCreateAndWaitOnUndefine(void *pvQvcm, void *pvArg, void *pvLocal)
{
    const Call call(pvQvcm, pvArg, pvLocal);
    Row row;
    if (uint32_t uiRet = ReadNewRow(call, row))
        return uiRet;
    if (!CFG_QVCM_IsCanCreateCfgOptEntry(&call.stQvcm))
        return CFG_ERR_EXISIT_ANOTHER_OPERATION;
    StoreRow(call, row, call.IsValid(row) ? CFG_QVCM_ROW_NOT_IN_SERVICE : CFG_QVCM_ROW_NOT_READY);
    return CFG_OK;
}

uint32_t CFG_QVCM_QvCfgOptTblDestroyOnUndefine(void *, void *, void *)
{
    return CFG_OK;
}

uint32_t CFG_QVCM_QvCfgOptTblNotInSrvOnActive(void *pvQvcm, void *pvArg, void *pvLocal)
{
    const Call call(pvQvcm, pvArg, pvLocal);
    CFG_QVCM_CB &stQvcm = call.stQvcm;
    if (stQvcm.stEntry.DestroyType == CFG_QVCM_DESTROYED_BY_COMPONENT)
        return CFG_ERR_OP_TYPE_INVALID;
    if (CountFields(call.pstAtom) != CANCEL_FIELDS)
        return CFG_ERR_PARA_INVALID;
    // The choice of the startup file cannot be called back, and takes no time.
    if (stQvcm.usOptSubStatus == CFG_QVCM_STEP_SET_STARTUP)
        return CFG_ERR_SYSTEM_BUSY;
    if (stQvcm.uiAppTransId != CFG_QVCM_TRANS_NONE)
        CFG_AppTransSchduler(stQvcm.usAppSessionId, stQvcm.uiAppTransId, CFG_APP_EVT_CANCEL, CFG_OK, nullptr,
                             call.pstLocal);
    if (stQvcm.uiAppTransId != CFG_QVCM_TRANS_NONE)
        return CFG_OK; // the row stays active until that has ended
    if (stQvcm.uiSubTransId != CFG_QVCM_TRANS_NONE)
        CFG_TerminateSubTrans(stQvcm.uiSubTransId, CFG_ERR_OPERATION_CANCELED, call.pstLocal);
    stQvcm.stEntry.RowStatus = CFG_QVCM_ROW_NOT_IN_SERVICE;
    stQvcm.uiSubTransId = CFG_QVCM_TRANS_NONE;
    return CFG_OK;
}

uint32_t CFG_QVCM_QvCfgOptTblDestroyOnActive(void *pvQvcm, void *pvArg, void *pvLocal)
{
    const Call call(pvQvcm, pvArg, pvLocal);
    return call.stQvcm.stEntry.DestroyType == CFG_QVCM_DESTROYED_BY_COMPONENT
               ? CFG_ERR_OP_TYPE_INVALID
               : CFG_QVCM_QvCfgOptTblDestroyExec(&call.stQvcm, call.pstLocal);
}

uint32_t CFG_QVCM_QvCfgOptTblUndefineOnNotInSrv(void *pvQvcm, void *pvArg, void *pvLocal)
{
    const Call call(pvQvcm, pvArg, pvLocal);
    Row row;
    if (uint32_t uiRet = ReadChangedRow(call, row))
        return uiRet;
    row.st.RowStatus = call.IsValid(row) ? CFG_QVCM_ROW_NOT_IN_SERVICE : CFG_QVCM_ROW_NOT_READY;
    CFG_QVCM_SetCfgOptEntry(&call.stQvcm, &row.st);
    return CFG_OK;
}

uint32_t CFG_QVCM_QvCfgOptTblActiveOnNotInSrv(void *pvQvcm, void *pvArg, void *pvLocal)
{
    const Call call(pvQvcm, pvArg, pvLocal);
    CFG_QVCM_CB &stQvcm = call.stQvcm;
    Row row;
    if (uint32_t uiRet = ReadChangedRow(call, row))
        return uiRet;
    if (uint32_t uiRet = CFG_QVCM_QvCfgOptTblValidate(&row.st, call.pstLocal))
        return Fail(uiRet, "OptTblValidate");
    if (uint32_t uiRet = CFG_AutoSaveForbidPrepare(stQvcm.uiLrID, stQvcm.uiVrID, row.st.Type, call.pstLocal))
        return uiRet;
    const uint32_t uiOldStatus = stQvcm.stEntry.RowStatus;
    StoreRow(call, row, CFG_QVCM_ROW_ACTIVE);
    const uint32_t uiRet = StartRow(call);
    if (uiRet)
        stQvcm.stEntry.RowStatus = uiOldStatus;
    return uiRet;
}

uint32_t CFG_QVCM_QvCfgOptTblNotInSrvOnNotInSrv(void *pvQvcm, void *pvArg, void *pvLocal)
{
    const Call call(pvQvcm, pvArg, pvLocal);
    Row row;
    if (uint32_t uiRet = ReadChangedRow(call, row))
        return uiRet;
    if (!call.IsValid(row))
        return CFG_ERR_OP_TYPE_INVALID;
    row.st.RowStatus = CFG_QVCM_ROW_NOT_IN_SERVICE;
    CFG_QVCM_SetCfgOptEntry(&call.stQvcm, &row.st);
    return CFG_OK;
}

uint32_t CFG_QVCM_QvCfgOptTblDestroyOnNotInSrv(void *pvQvcm, void *, void *)
{
    ClearRow(*static_cast<CFG_QVCM_CB *>(pvQvcm));
    return CFG_OK;
}

// A row that lacks something is treated as one that only waits.
uint32_t CFG_QVCM_QvCfgOptTblUndefineOnNotReady(void *pvQvcm, void *pvArg, void *pvLocal)
{
    return CFG_QVCM_QvCfgOptTblUndefineOnNotInSrv(pvQvcm, pvArg, pvLocal);
}

uint32_t CFG_QVCM_QvCfgOptTblActiveOnNotReady(void *pvQvcm, void *pvArg, void *pvLocal)
{
    return CFG_QVCM_QvCfgOptTblActiveOnNotInSrv(pvQvcm, pvArg, pvLocal);
}

uint32_t CFG_QVCM_QvCfgOptTblNotInSrvOnNotReady(void *pvQvcm, void *pvArg, void *pvLocal)
{
    return CFG_QVCM_QvCfgOptTblNotInSrvOnNotInSrv(pvQvcm, pvArg, pvLocal);
}

uint32_t CFG_QVCM_QvCfgOptTblDestroyOnNotReady(void *pvQvcm, void *pvArg, void *pvLocal)
{
    return CFG_QVCM_QvCfgOptTblDestroyOnNotInSrv(pvQvcm, pvArg, pvLocal);
}

constexpr auto Refuse = CFG_QVCM_QvCfgOptTblInValidSet;

const CFG_FSM_ROW g_astQvCfgOptEntrySetFsm[29] = {
    {0, 0, Refuse},
    {0, 1, Refuse},
    {0, 2, Refuse},
    {0, 3, Refuse},
    {0, 4, CFG_QVCM_QvCfgOptTblCreateAndGoOnUndefine},
    {0, 5, CFG_QVCM_QvCfgOptTblCreateAndWaitOnUndefine},
    {0, 6, CFG_QVCM_QvCfgOptTblDestroyOnUndefine},
    {1, 0, Refuse},
    {1, 1, CFG_QVCM_QvCfgOptTblInBusySet},
    {1, 2, CFG_QVCM_QvCfgOptTblNotInSrvOnActive},
    {1, 3, Refuse},
    {1, 4, CFG_QVCM_QvCfgOptTblInBusySet},
    {1, 5, Refuse},
    {1, 6, CFG_QVCM_QvCfgOptTblDestroyOnActive},
    {2, 0, CFG_QVCM_QvCfgOptTblUndefineOnNotInSrv},
    {2, 1, CFG_QVCM_QvCfgOptTblActiveOnNotInSrv},
    {2, 2, CFG_QVCM_QvCfgOptTblNotInSrvOnNotInSrv},
    {2, 3, Refuse},
    {2, 4, Refuse},
    {2, 5, Refuse},
    {2, 6, CFG_QVCM_QvCfgOptTblDestroyOnNotInSrv},
    {3, 0, CFG_QVCM_QvCfgOptTblUndefineOnNotReady},
    {3, 1, CFG_QVCM_QvCfgOptTblActiveOnNotReady},
    {3, 2, CFG_QVCM_QvCfgOptTblNotInSrvOnNotReady},
    {3, 3, Refuse},
    {3, 4, Refuse},
    {3, 5, Refuse},
    {3, 6, CFG_QVCM_QvCfgOptTblDestroyOnNotReady},
    {CFG_FSM_END, 0, nullptr},
};

// ---- Actions -------------------------------------------------------------------------------------

uint32_t CFG_QVCM_OptTblProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint32_t NO_SUCH_STATUS = 7;
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "OptTblProc");
    CFG_QVCM_CB *pstQvcm = CFG_QVCM_GetQvcmCB(CMF_GetLRID(pstReq), CMF_GetVRID(pstReq), pstLocal);
    if (!pstQvcm)
        return Fail(CFG_ERR_PARA_INVALID, "GetQvcmCB");
    if (!PLT_IsFieldModified(pstAtom, FIELD_INDEX))
        return Fail(CFG_ERR_PARA_INVALID, "OptTblIndex");
    Row request;
    if (uint32_t uiRet = ReadRecord(pstAtom, request.st))
        return uiRet;
    const uint32_t uiEvent = PLT_IsFieldModified(pstAtom, FIELD_STATUS)
                                 ? std::min(uint32_t{request.st.RowStatus}, NO_SUCH_STATUS)
                                 : uint32_t{CFG_QVCM_ROW_NONE};
    const CFG_QVCM_OPT_ENTRY *pstRow = CFG_QVCM_GetCfgOptInstByTblIndex(pstQvcm, request.st.Index, pstLocal);
    const uint32_t uiState = pstRow ? pstRow->RowStatus : uint32_t{CFG_QVCM_ROW_NONE};
    const bool bMayStart = !IsRunning(*pstQvcm);
    if (bMayStart) // in the name of whoever asks; a recovery's row comes in a session of the component
        pstQvcm->usAppSessionId = ActingSession(CMF_GetSessionID(pstReq));
    const uint32_t uiRet =
        CFG_FSM_Process(g_astQvCfgOptEntrySetFsm, pstQvcm, static_cast<uint16_t>(uiState), uiEvent, pstAtom, pstLocal);
    if (bMayStart && !IsRunning(*pstQvcm))
        pstQvcm->usAppSessionId = CFG_SESSION_NONE;
    if (uiRet == CFG_OK && uiEvent == CFG_QVCM_ROW_NOT_IN_SERVICE && pstQvcm->uiAppTransId != CFG_QVCM_TRANS_NONE)
        return WaitForEnd(pstReq, *pstQvcm, pstLocal, ppstRsp);
    if (uiRet == CFG_OK && uiEvent != CFG_QVCM_ROW_DESTROY)
        pstQvcm->uiPrevRowStatus = uiState;
    if (pstQvcm->uiSubTransId == CFG_QVCM_TRANS_NONE)
        Report(CFG_QvCfgOperExecEndFsmHandle(pstQvcm, uiState, uiRet, pstLocal), "OperExecEnd");
    return CFG_CreateActionRspMsg(pstReq, pstAtom, uiRet, pstLocal, ppstRsp);
}

uint32_t CFG_QVCM_GlobalOptProc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "GlobalOptProc");
    const uint32_t uiLrID = CMF_GetLRID(pstReq), uiVrID = CMF_GetVRID(pstReq);
    CFG_QVCM_CB *pstQvcm = CFG_QVCM_GetQvcmCB(uiLrID, uiVrID, pstLocal);
    if (!pstQvcm) {
        CFG_DEBUG("CFG receive a GlobalOpt msg with Invalid Domain, LSId:%d, VSId:%d.\r\n", uiLrID, uiVrID);
        return CFG_ERR_PARA_INVALID;
    }
    CFG_QVCM_GLOBAL_DISP_REC stRec{};
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    if (PLT_IsFieldModified(pstAtom, FIELD_MAX_RESULT)) {
        if (uint32_t uiRet =
                SetOption("Invalid QvCfgOptTble_Rslt_Num. Num = %d", stRec.uiMaxResult, CFG_QVCM_MAX_RESULTS))
            return uiRet;
        CFG_QVCM_SetOptMaxRsltNumProc(pstQvcm, stRec.uiMaxResult, pstLocal);
    }
    if (PLT_IsFieldModified(pstAtom, FIELD_AGE)) {
        if (uint32_t uiRet = SetOption("Invalid QvCfgOptTble_Age_Time. Time = %d", stRec.uiAgeTime, CFG_QVCM_MAX_AGE))
            return uiRet;
        pstQvcm->ucAgeTime = static_cast<uint8_t>(stRec.uiAgeTime);
    }
    return CFG_CreateActionRspMsg(pstReq, pstAtom, CFG_OK, pstLocal, ppstRsp);
}

void CFG_QVCM_SetOptMaxRsltNumProc(CFG_QVCM_CB *pstQvcm, uint32_t uiMax, CFG_LOCAL_DATA *)
{
    pstQvcm->ucMaxResult = static_cast<uint8_t>(uiMax);
    while (pstQvcm->stResultList.uiCount > uiMax)
        CFG_QVCM_DelOptRsltRec(&pstQvcm->stResultList);
}
