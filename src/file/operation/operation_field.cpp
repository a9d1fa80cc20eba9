// The columns of the operation table: what a management station may set them to.
#include <algorithm>
#include <string_view>

#include "file/operation/backup_recover.h"
#include "file/operation/operation_file.h"
#include "file/operation/operation_row.h"
#include "file/server/backup_server.h"
#include "frame/failure.h"
#include "frame/time/file_text_time.h"
#include "query/action.h"
#include "query/display/operation_display.h"
#include "vs/description.h"

namespace
{

constexpr size_t NAME_MOST = 64; // of a file that becomes a startup file

const CFG_QVCM_OPT_ENTRY &RowOf(const void *pvRec)
{
    return *static_cast<const CFG_QVCM_OPT_ENTRY *>(pvRec);
}

// A station that moves the file itself names no server.
bool IsWithoutServer(const void *pvRec)
{
    return RowOf(pvRec).Protocol == CFG_TRANSFER_ZFTP;
}

bool IsAddress(uint32_t uiIpv4)
{
    return uiIpv4 != 0 && uiIpv4 != CFG_QVCM_BROADCAST;
}

} // namespace

bool IsTransferableName(uint32_t uiLrID, uint32_t uiVrID, std::string_view name, CFG_LOCAL_DATA *pstLocal)
{
    const std::string_view suffix = SuffixOf(name);
    if (name.size() <= suffix.size() || CFG_CheckDisplayString(name.data(), static_cast<uint32_t>(name.size())))
        return false;
    // It holds the database of the whole logical system.
    if (suffix == ".dat")
        return CFG_VsModeGet(uiLrID, uiVrID, pstLocal) != CFG_VS_MODE_DETACHED;
    return suffix == ".cfg" || suffix == ".txt" || suffix == ".zip";
}

uint32_t CFG_QVCM_QvCfgOptTblIndexSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                      CFG_LOCAL_DATA *)
{
    if (RowOf(pvRec).Index == 0)
        return CFG_ERR_PARA_INVALID;
    pstRow->Index = RowOf(pvRec).Index;
    return CFG_OK;
}

uint32_t CFG_QVCM_QvCfgOptTblTypeSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                     CFG_LOCAL_DATA *)
{
    const uint32_t uiType = RowOf(pvRec).Type;
    if (uiType < CFG_QVCM_RUN2STARTUP || uiType == 2 || uiType > CFG_QVCM_DELETE_STARTUP)
        return CFG_ERR_PARA_INVALID;
    pstRow->Type = uiType;
    return CFG_OK;
}

uint32_t CFG_QVCM_QvCfgOptTblProtocolSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                         CFG_LOCAL_DATA *)
{
    const uint32_t uiProtocol = RowOf(pvRec).Protocol;
    if (uiProtocol < CFG_TRANSFER_FTP || uiProtocol > CFG_TRANSFER_URL)
        return CFG_ERR_PARA_INVALID;
    pstRow->Protocol = uiProtocol;
    return CFG_OK;
}

uint32_t CFG_QVCM_QvCfgOptTblFileNameSet(uint32_t uiLrID, uint32_t uiVrID, CFG_QVCM_OPT_ENTRY *pstRow,
                                         const void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_QVCM_OPT_ENTRY &stRec = RowOf(pvRec);
    const std::string_view name = TextOf(stRec.FileName);
    if (name.size() == sizeof(stRec.FileName) || (stRec.Type == CFG_QVCM_RUN2STARTUP && name.size() > NAME_MOST) ||
        !IsTransferableName(uiLrID, uiVrID, name, pstLocal))
        return CFG_ERR_FILENAME_INVALID;
    return CopyField(pstRow->FileName, stRec.FileName, "FileName");
}

uint32_t CFG_QVCM_QvCfgOptTblServIpAddrSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                           CFG_LOCAL_DATA *)
{
    const CFG_QVCM_OPT_ENTRY &stRec = RowOf(pvRec);
    if (IsWithoutServer(pvRec))
        return CFG_OK;
    if (stRec.uiServAddrType != CFG_QVCM_ADDR_IPV6 && !IsAddress(stRec.ServIpAddr))
        return CFG_ERR_PARA_INVALID;
    pstRow->ServIpAddr = stRec.ServIpAddr;
    return CopyField(pstRow->szServIpv6, stRec.szServIpv6, "ServIpv6");
}

uint32_t CFG_QVCM_QvCfgOptTblUserNameSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                         CFG_LOCAL_DATA *)
{
    const std::string_view name = TextOf(RowOf(pvRec).UserName);
    if (name.empty() || CFG_CheckDisplayString(name.data(), static_cast<uint32_t>(name.size())))
        return CFG_ERR_PARA_INVALID;
    return CopyField(pstRow->UserName, RowOf(pvRec).UserName, "UserName");
}

uint32_t CFG_QVCM_QvCfgOptTblPassWdSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                       CFG_LOCAL_DATA *)
{
    if (IsWithoutServer(pvRec))
        return CFG_OK;
    if (!*RowOf(pvRec).PassWd)
        return CFG_ERR_PARA_INVALID;
    return CopyField(pstRow->PassWd, RowOf(pvRec).PassWd, "PassWd");
}

uint32_t CFG_QVCM_QvCfgOptTblEndTrapSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                        CFG_LOCAL_DATA *)
{
    pstRow->EndTrap = RowOf(pvRec).EndTrap;
    return CFG_OK;
}

uint32_t CFG_QVCM_QvCfgOptTblRowStatusSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *, const void *pvRec, CFG_LOCAL_DATA *)
{
    const uint32_t uiStatus = RowOf(pvRec).RowStatus;
    return uiStatus < CFG_QVCM_ROW_ACTIVE || uiStatus == CFG_QVCM_ROW_NOT_READY || uiStatus > CFG_QVCM_ROW_DESTROY
               ? CFG_ERR_PARA_INVALID
               : CFG_OK;
}

uint32_t CFG_QVCM_QvCfgOptTblServPortSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                         CFG_LOCAL_DATA *)
{
    if (IsWithoutServer(pvRec))
        return CFG_OK;
    const uint32_t uiPort = RowOf(pvRec).ServPort;
    if (uiPort == 0 || uiPort > CFG_QVCM_MAX_PORT)
        return CFG_ERR_PARA_INVALID;
    pstRow->ServPort = uiPort;
    return CFG_OK;
}

uint32_t CFG_QVCM_QvCfgOptTblSrcIpAddrSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                          CFG_LOCAL_DATA *)
{
    if (IsWithoutServer(pvRec))
        return CFG_OK;
    if (!IsAddress(RowOf(pvRec).SrcIpAddr))
        return CFG_ERR_PARA_INVALID;
    pstRow->SrcIpAddr = RowOf(pvRec).SrcIpAddr;
    return CFG_OK;
}

uint32_t CFG_QVCM_QvCfgOptTblSrcIntfSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                        CFG_LOCAL_DATA *)
{
    if (IsWithoutServer(pvRec))
        return CFG_OK;
    if (!*RowOf(pvRec).SrcIntf)
        return CFG_ERR_PARA_INVALID;
    return CopyField(pstRow->SrcIntf, RowOf(pvRec).SrcIntf, "SrcIntf");
}

uint32_t CFG_QVCM_QvCfgOptTblOperOnErrorSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                            CFG_LOCAL_DATA *)
{
    const uint32_t uiOnError = RowOf(pvRec).OperOnError;
    if (uiOnError != 1 && uiOnError != 2)
        return CFG_ERR_PARA_INVALID;
    pstRow->OperOnError = uiOnError;
    return CFG_OK;
}

uint32_t CFG_QVCM_QvCfgOptTblVpnNameSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                        CFG_LOCAL_DATA *)
{
    return CopyField(pstRow->VpnName, RowOf(pvRec).VpnName, "VpnName");
}

uint32_t CFG_QVCM_QvCfgOptTblDestroyTypeSet(uint32_t, uint32_t, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                            CFG_LOCAL_DATA *)
{
    pstRow->DestroyType = RowOf(pvRec).DestroyType;
    return CFG_OK;
}

// ---- Finding and running them --------------------------------------------------------------------

constexpr uint32_t ROW = CFG_CLASS_QVCM_OPT, RECOVER = CFG_ACTION_BAK_RECOVER;

const CFG_QVCM_SET_ROW g_astQvCmFieldSetFuncTbl[28] = {
    {ROW, 1, CFG_QVCM_QvCfgOptTblIndexSet},
    {ROW, 2, CFG_QVCM_QvCfgOptTblTypeSet},
    {ROW, 3, CFG_QVCM_QvCfgOptTblProtocolSet},
    {ROW, 4, CFG_QVCM_QvCfgOptTblFileNameSet},
    {ROW, 5, CFG_QVCM_QvCfgOptTblServIpAddrSet},
    {ROW, 6, CFG_QVCM_QvCfgOptTblUserNameSet},
    {ROW, 7, CFG_QVCM_QvCfgOptTblPassWdSet},
    {ROW, 8, CFG_QVCM_QvCfgOptTblEndTrapSet},
    {ROW, 9, CFG_QVCM_QvCfgOptTblRowStatusSet},
    {ROW, 10, CFG_QVCM_QvCfgOptTblServPortSet},
    {ROW, 11, CFG_QVCM_QvCfgOptTblSrcIpAddrSet},
    {ROW, 12, CFG_QVCM_QvCfgOptTblSrcIntfSet},
    {ROW, 13, CFG_QVCM_QvCfgOptTblOperOnErrorSet},
    {ROW, 14, CFG_QVCM_QvCfgOptTblVpnNameSet},
    {ROW, 15, CFG_QVCM_QvCfgOptTblDestroyTypeSet},
    {RECOVER, 1, CFG_BAKRCOV_OperIndexSet},
    {RECOVER, 2, CFG_BAKRCOV_OperTypeSet},
    {RECOVER, 3, CFG_BAKRCOV_FileNameSet},
    {RECOVER, 4, CFG_BAKRCOV_TransTypeSet},
    {RECOVER, 5, CFG_BAKRCOV_ServerIpSet},
    {RECOVER, 6, CFG_BAKRCOV_UserNameSet},
    {RECOVER, 7, CFG_BAKRCOV_PasswordSet},
    {RECOVER, 8, CFG_BAKRCOV_VpnInstNameSet},
    {RECOVER, 10, CFG_BAKRCOV_PortSet},
    {RECOVER, 11, CFG_BAKRCOV_UrlSet},
    {RECOVER, 12, CFG_BAKRCOV_SourceAddressSet},
    {RECOVER, 13, CFG_BAKRCOV_SourceIfNameSet},
    {0, 0, nullptr},
};

CFG_QVCM_SET_FN *CFG_QVCM_GetCfgOptTblFldFunc(uint32_t uiClassId, uint32_t uiFieldId)
{
    for (const CFG_QVCM_SET_ROW &stRow : g_astQvCmFieldSetFuncTbl)
        if (stRow.uiClassId == uiClassId && stRow.uiFieldId == uiFieldId && stRow.pfn)
            return stRow.pfn;
    return nullptr;
}

uint32_t CFG_QVCM_QvCfgOptTblFieldSet(uint32_t uiLrID, uint32_t uiVrID, CMF_ATOM *pstAtom, CFG_QVCM_OPT_ENTRY *pstRow,
                                      CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAtom || !pstRow || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "OptTblFieldSet");
    const uint32_t uiClassId = pstAtom->uiClassId;
    void *pvRec = nullptr;
    uint32_t uiLen = 0;
    if (uint32_t uiRet = CMF_GetRecData(pstAtom, &pvRec, &uiLen))
        return Fail(uiRet, "GetRecData");
    if (!pvRec || uiLen < (uiClassId == RECOVER ? sizeof(CFG_BAKRCOV_REC) : sizeof(CFG_QVCM_OPT_ENTRY)))
        return Fail(CFG_ERR_COMPMSG_INVALID, "GetRecData");
    for (uint32_t uiField = 1; uiField <= pstAtom->ucFieldNum; ++uiField) {
        CFG_QVCM_SET_FN *pfnSet = CFG_QVCM_GetCfgOptTblFldFunc(uiClassId, uiField);
        if (pfnSet && PLT_IsFieldModified(pstAtom, static_cast<uint8_t>(uiField)))
            if (uint32_t uiRet = pfnSet(uiLrID, uiVrID, pstRow, pvRec, pstLocal))
                return Fail(uiRet, "OptTblField");
    }
    return CFG_OK;
}
