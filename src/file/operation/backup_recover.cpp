#include "file/operation/backup_recover.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "debug/address_text.h"
#include "file/inner_transaction.h"
#include "file/server/backup_server.h"
#include "file/startup/startup_action.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/queue/app_context.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "platform/depository/virtual_system.h"
#include "query/display/operation_display.h"

namespace
{

constexpr uint32_t WAIT_MS = 3600000;
constexpr uint16_t SUB_TRANS_QVCM_ROW = 13;
constexpr uint32_t ROW_FIELDS = 21;
constexpr uint32_t BACKUP = 1, RECOVER = 2;
constexpr uint32_t GO_ON_AFTER_ERRORS = 2;
constexpr size_t STATION_NAME_MOST = 112; // with the station's folder it still is a file name
constexpr uint32_t INFO_VS_WITHOUT_CONFIGURATION = 0x801F2F;

// The row under construction. It holds a password.
struct WipeRow {
    void operator()(CFG_QVCM_OPT_ENTRY *pstRow) const
    {
        explicit_bzero(pstRow, sizeof(*pstRow));
        FreeBlock(pstRow);
    }
};
typedef std::unique_ptr<CFG_QVCM_OPT_ENTRY, WipeRow> NewRow;

const CFG_BAKRCOV_REC &RecOf(const void *pvRec)
{
    return *static_cast<const CFG_BAKRCOV_REC *>(pvRec);
}

bool IsDisplayText(std::string_view text)
{
    return !text.empty() && CFG_CheckDisplayString(text.data(), static_cast<uint32_t>(text.size())) == CFG_OK;
}

uint32_t Ipv4Of(const CFG_BAKRCOV_ADDR &stAddr)
{
    uint32_t uiIpv4 = 0;
    memcpy(&uiIpv4, stAddr.aucAddr, sizeof(uiIpv4));
    return uiIpv4;
}

// What the request has left open must not look as if it had been set to nothing: most columns
// refuse that.
uint32_t ColumnsLeftOpen(const CFG_QVCM_OPT_ENTRY &stRow)
{
    const struct {
        uint32_t uiField;
        bool bOpen;
    } aColumns[] = {
        {5, stRow.uiServAddrType == 0}, {6, !*stRow.UserName},      {7, !*stRow.PassWd},
        {10, stRow.ServPort == 0},      {11, stRow.SrcIpAddr == 0}, {12, !*stRow.SrcIntf},
    };
    uint32_t uiOpen = 0;
    for (const auto &stColumn : aColumns)
        uiOpen |= uint32_t{stColumn.bOpen} << (stColumn.uiField - 1);
    return uiOpen;
}

uint32_t QueueAndStart(DMS_MSG *pstReq, const CFG_QVCM_OPT_ENTRY *pstRow, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiVrID = CMF_GetVRID(pstReq);
    uint16_t usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetAppQueueID(CMF_GetLRID(pstReq), uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueueID");
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueId, WAIT_MS, 0, &pstContext))
        return Fail(uiRet, "InsertAppMsg");
    const uint32_t uiRet = CFG_QvcmOptTblTransTransStart(pstContext, pstRow, uiVrID, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
    return Fail(uiRet, "cmOptTblProc");
}

} // namespace

// ---- The fields ------------------------------------------------------------------------------------

uint32_t CFG_BAKRCOV_OperIndexSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec, CFG_LOCAL_DATA *)
{
    pstRow->Index = RecOf(pvRec).OperIndex;
    return pstRow->Index ? CFG_OK : CFG_ERR_PARA_INVALID;
}

uint32_t CFG_BAKRCOV_OperTypeSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec, CFG_LOCAL_DATA *)
{
    const uint32_t uiType = RecOf(pvRec).OperType;
    if (uiType != BACKUP && uiType != RECOVER)
        return CFG_ERR_PARA_INVALID;
    pstRow->Type = uiType == BACKUP ? CFG_QVCM_RUN2NET : CFG_QVCM_NET2STARTUP;
    return CFG_OK;
}

uint32_t CFG_BAKRCOV_FileNameSet(uint32_t uiLrID, uint32_t uiVrID, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                 CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BAKRCOV_REC &stRec = RecOf(pvRec);
    const std::string_view name = TextOf(stRec.FileName);
    if (name.size() == sizeof(stRec.FileName) || !IsTransferableName(uiLrID, uiVrID, name, pstLocal))
        return CFG_INFO_BAKRCOV_FILENAME;
    if (stRec.TransType == CFG_TRANSFER_ZFTP && name.size() > STATION_NAME_MOST)
        return CFG_INFO_BAKRCOV_NAME_TOO_LONG;
    return CopyField(pstRow->FileName, stRec.FileName, "FileName");
}

uint32_t CFG_BAKRCOV_TransTypeSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec, CFG_LOCAL_DATA *)
{
    const uint32_t uiProtocol = RecOf(pvRec).TransType;
    if (uiProtocol < CFG_TRANSFER_FTP || uiProtocol > CFG_TRANSFER_URL)
        return CFG_ERR_PARA_INVALID;
    pstRow->Protocol = uiProtocol;
    return CFG_OK;
}

uint32_t CFG_BAKRCOV_ServerIpSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                 CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BAKRCOV_ADDR &stAddr = RecOf(pvRec).ServerIp;
    if (stAddr.ucIsIpv6) {
        pstRow->uiServAddrType = CFG_QVCM_ADDR_IPV6;
        return CFG_FormatOut(reinterpret_cast<PLT_LOCAL_HEAD *>(pstLocal)->pvMem, PLT_DATA_ADDRESS, &stAddr,
                             sizeof(stAddr), pstRow->szServIpv6, sizeof(pstRow->szServIpv6));
    }
    const uint32_t uiIpv4 = Ipv4Of(stAddr);
    if (uiIpv4 == 0 || uiIpv4 == CFG_QVCM_BROADCAST)
        return CFG_ERR_PARA_INVALID;
    pstRow->uiServAddrType = CFG_QVCM_ADDR_IPV4;
    pstRow->ServIpAddr = uiIpv4;
    return CFG_OK;
}

uint32_t CFG_BAKRCOV_UserNameSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec, CFG_LOCAL_DATA *)
{
    if (!IsDisplayText(TextOf(RecOf(pvRec).UserName)))
        return CFG_ERR_PARA_INVALID;
    return CopyField(pstRow->UserName, RecOf(pvRec).UserName, "UserName");
}

uint32_t CFG_BAKRCOV_PasswordSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec, CFG_LOCAL_DATA *)
{
    if (!*RecOf(pvRec).Password)
        return CFG_ERR_PARA_INVALID;
    return CopyField(pstRow->PassWd, RecOf(pvRec).Password, "Password");
}

uint32_t CFG_BAKRCOV_VpnInstNameSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec, CFG_LOCAL_DATA *)
{
    if (!IsDisplayText(TextOf(RecOf(pvRec).VpnInstName)))
        return CFG_ERR_PARA_INVALID;
    return CopyField(pstRow->VpnName, RecOf(pvRec).VpnInstName, "VpnInstName");
}

uint32_t CFG_BAKRCOV_PortSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec, CFG_LOCAL_DATA *)
{
    const uint32_t uiPort = RecOf(pvRec).Port;
    if (uiPort == 0 || uiPort > CFG_QVCM_MAX_PORT)
        return CFG_INFO_BAKRCOV_PORT;
    pstRow->ServPort = uiPort;
    return CFG_OK;
}

uint32_t CFG_BAKRCOV_UrlSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec, CFG_LOCAL_DATA *)
{
    if (!IsDisplayText(TextOf(RecOf(pvRec).Url)))
        return CFG_ERR_PARA_INVALID;
    CopyField(pstRow->acUrl, RecOf(pvRec).Url, "Url"); // without a URL the row is refused as a whole
    return CFG_OK;
}

uint32_t CFG_BAKRCOV_SourceAddressSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                      CFG_LOCAL_DATA *)
{
    const CFG_BAKRCOV_ADDR &stAddr = RecOf(pvRec).SourceAddress;
    if (stAddr.ucIsIpv6)
        return CFG_OK;
    const uint32_t uiIpv4 = Ipv4Of(stAddr);
    if (uiIpv4 == 0 || uiIpv4 == CFG_QVCM_BROADCAST)
        return CFG_ERR_PARA_INVALID;
    pstRow->SrcIpAddr = uiIpv4;
    return CFG_OK;
}

uint32_t CFG_BAKRCOV_SourceIfNameSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                     CFG_LOCAL_DATA *)
{
    if (!*RecOf(pvRec).SourceIfName)
        return CFG_ERR_PARA_INVALID;
    return CopyField(pstRow->SrcIntf, RecOf(pvRec).SourceIfName, "SourceIfName");
}

// ---- The request -------------------------------------------------------------------------------------

uint32_t CFG_BAKRCOVOPER_proc(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "BAKRCOVOPER");
    const uint32_t uiLrID = CMF_GetLRID(pstReq), uiVrID = CMF_GetVRID(pstReq);
    CFG_DEBUG("CFG receive BakRcov operation msg!!!");
    const NewRow row(NewBlock<CFG_QVCM_OPT_ENTRY>(pstLocal));
    if (!row)
        return Fail(CFG_ERR_MALLOC_FAILED, "OptEntry");
    if (uiVrID != 0 && DEP_VsModeGet(uiLrID, uiVrID) == 0)
        return Fail(INFO_VS_WITHOUT_CONFIGURATION, "VsMode");
    if (uint32_t uiRet = CFG_BAKRCOVOPER_ConstructQVAtom(uiLrID, uiVrID, pstAtom, row.get(), pstLocal))
        return uiRet;
    CFG_DEBUG("CFG receive BakRcov operation msg, operation=%08x, protocol=%08x, filename=%s, index=%08x\r\n",
              row->Type, row->Protocol, row->FileName, row->Index);
    if (uint32_t uiRet = QueueAndStart(pstReq, row.get(), pstLocal))
        return uiRet;
    DMS_MsgFree(*ppstRsp);
    *ppstRsp = nullptr;
    return CFG_OK;
}

uint32_t CFG_BAKRCOVOPER_ConstructQVAtom(uint32_t uiLrID, uint32_t uiVrID, CMF_ATOM *pstAtom,
                                         CFG_QVCM_OPT_ENTRY *pstRow, CFG_LOCAL_DATA *pstLocal)
{
    CFG_QVCM_InitCfgOptEntry(pstRow);
    pstRow->RowStatus = CFG_QVCM_ROW_CREATE_AND_GO;
    pstRow->OperOnError = GO_ON_AFTER_ERRORS;
    pstRow->DestroyType = CFG_QVCM_DESTROYED_BY_COMPONENT;
    return Report(CFG_QVCM_QvCfgOptTblFieldSet(uiLrID, uiVrID, pstAtom, pstRow, pstLocal), "pfCfgOptBAKRCOVOPER");
}

uint32_t CFG_QvcmOptTblTransTransStart(CFG_WAIT_MSG_BUF *pstContext, const CFG_QVCM_OPT_ENTRY *pstRow, uint32_t uiVrID,
                                       CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTransNo = 0;
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTransID");
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    if (uint32_t uiRet =
            CFG_CreateSubTransMsgContext(nullptr, SUB_TRANS_QVCM_ROW, uiTransNo, WAIT_MS, &pstSub, pstLocal))
        return Fail(uiRet, "CreateSubTrans");
    const CFG_INNER_ATOM_DESC stAtom{CFG_ATOM_ACTION, CFG_CLASS_QVCM_OPT, ROW_FIELDS, ColumnsLeftOpen(*pstRow),
                                     CMF_GetSessionID(pstContext->pMsg)};
    if (uint32_t uiRet = CFG_MakeAndSendInnerConfigMsgExtend(uiTransNo, &stAtom, nullptr, sizeof(*pstRow), pstRow,
                                                             uiVrID, pstLocal)) {
        CFG_DestroySubTransMsgContext(pstSub, uiRet, pstLocal);
        return Fail(uiRet, "SendInnerConfig");
    }
    pstSub->pvPrivate = pstContext;
    pstSub->pfnEnd = CFG_QvcmOptTblSubTransFree;
    CFG_DEBUG("SubTrans Create: QVCM-OPT trans start, vsid  %d", uiVrID);
    return CFG_OK;
}

void CFG_QvcmOptTblSubTransFree(void *pvPrivate, DMS_MSG **ppstRsp, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstContext = static_cast<CFG_WAIT_MSG_BUF *>(pvPrivate);
    if (!pstContext || !IsStillQueued(pstContext, pstLocal))
        return; // it has waited too long and is answered
    CFG_DEBUG("SubTrans Finish:  QVCM-OPT trans finish, vsid  %d", pstContext->uiVrId);
    const Msg request(CFG_CopyRelMsg(pstContext->pMsg));
    DMS_MSG *pstRsp = ppstRsp && *ppstRsp
                          ? CFG_CreateAppcfgiActionRspMsgWithInfoCode(request.get(), ppstRsp, uiRet, pstLocal)
                          : CFG_CreateAppcfgiActionRspMsg(request.get(), uiRet, pstLocal);
    if (!pstRsp)
        Fail(CFG_ERR_CREATE_RSP_FAILED, "pRspMsg");
    else if (uint32_t uiSent = CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(request.get()), pstRsp, pstLocal))
        Fail(uiSent, "SendAppcfgi");
    Report(CFG_DeleteMsgFromQueueByContext(pstContext->stWaitPara.usQueueID, pstContext, pstLocal), "GetAppQueueID");
}

// ---- Its state ---------------------------------------------------------------------------------------

const CFG_VALUE_MAP_ROW g_astBakRcovStateMap[18] = {
    {1, 1},   {2, 2},   {3, 3},   {5, 5}, {6, 6},  {7, 4},   {8, 7},   {12, 8},  {13, 9},
    {14, 10}, {17, 11}, {18, 12}, {3, 3}, {24, 1}, {25, 13}, {26, 14}, {21, 16}, {22, 17},
};

uint32_t CFG_BAKRCOVOPER_GetOperateState(uint32_t uiState)
{
    const auto *pstRow = std::find_if(std::begin(g_astBakRcovStateMap), std::end(g_astBakRcovStateMap),
                                      [uiState](const auto &stRow) { return stRow.uiFrom == uiState; });
    return pstRow == std::end(g_astBakRcovStateMap) ? CFG_BAKRCOV_STATE_UNKNOWN : pstRow->uiTo;
}
