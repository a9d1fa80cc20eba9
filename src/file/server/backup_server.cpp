#include "file/server/backup_server.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "file/operation/operation_file.h"
#include "frame/failure.h"
#include "frame/message/atom_record.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "platform/depository/system_state.h"
#include "platform/system/startup.h"
#include "query/own_class.h"
#include "vs/life_cycle.h"

namespace
{

constexpr uint16_t ATOM_NOTHING = 7;
constexpr uint32_t SCENE_NO_ANSWER = 110, SCENE_REFUSE = 115;
constexpr uint32_t HOST_NAME_MOST = 38;
constexpr uint8_t ADDR_IPV4 = 0, ADDR_IPV6 = 1;
constexpr uint32_t SENDS_TMP_MOST = 3; // CFG_BACKUP_CYCLE_STATE; later ones take no new servers

struct Servers {
    CFG_AUTOSAVE_CB *pstAutoSave;
    CFG_BACKUP_CYCLE_CB *pstCycle;
};

uint32_t FindServers(uint32_t uiVrID, Servers &stServers, CFG_LOCAL_DATA *pstLocal)
{
    stServers.pstAutoSave = CFG_GetAutoSaveCB(pstLocal->uiLrID, uiVrID, pstLocal);
    if (!stServers.pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "pstAutoSaveCB");
    stServers.pstCycle = CFG_GetCycleBackupCB(pstLocal->uiLrID, uiVrID, pstLocal);
    return stServers.pstCycle ? CFG_OK : Fail(CFG_ERR_LRVR_NOT_EXSIT, "pstBackupCycleCB");
}

uint32_t SetAddress(CFG_QVCM_TRANSFILE_REC &stTrans, const CFG_BACKUP_SERVER_REC &stServer)
{
    switch (stServer.ucAddrType) {
    case ADDR_IPV4:
        stTrans.uiServIpv4 = stServer.uiIpv4;
        break;
    case ADDR_IPV6:
        memcpy(stTrans.aucServIpv6, stServer.aucIpv6, sizeof(stTrans.aucServIpv6));
        break;
    default:
        return Fail(CFG_ERR_PARA_INVALID, "ServerIPType");
    }
    stTrans.uiIsIpv6 = stServer.ucAddrType;
    return CFG_OK;
}

uint32_t SetFiles(CFG_QVCM_TRANSFILE_REC &stTrans, const CFG_BACKUP_SERVER_REC &stServer, const char *szLocalFile,
                  const char *szRemoteFile)
{
    char szDir[sizeof(stServer.szRemotePath) + 1] = "";
    CopyField(szDir, stServer.szRemotePath);
    const size_t ulLen = strlen(szDir);
    if (ulLen && szDir[ulLen - 1] != '/')
        memcpy(szDir + ulLen, "/", 2);
    if (uint32_t uiRet = CopyText(stTrans.szSrcFile, szLocalFile))
        return Fail(uiRet, "LocalFile");
    const int iLen = snprintf(stTrans.szDstFile, sizeof(stTrans.szDstFile), "%s%s", szDir, szRemoteFile);
    return iLen < 0 || static_cast<size_t>(iLen) >= sizeof(stTrans.szDstFile)
               ? Fail(CFG_ERR_PATHNAME_TOO_LONG, "RemoteFile")
               : CFG_OK;
}

const char *PostfixFor(const char *szStartupFile, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsDatFile(szStartupFile, pstLocal) ? "dat" : CFG_IsDbFile(szStartupFile, pstLocal) ? "db" : "zip";
}

} // namespace

TransferRecord::TransferRecord(const CFG_LOCAL_DATA *pstLocal) : pst(NewBlock<CFG_QVCM_TRANSFILE_REC>(pstLocal)) {}

TransferRecord::~TransferRecord()
{
    if (pst)
        explicit_bzero(pst, sizeof(*pst));
    FreeBlock(pst);
}

void CleanForFileName(char *szName)
{
    constexpr std::string_view STRANGE = " \"'*/:<>?[\\]|~\x7F";
    for (; *szName; ++szName)
        if (static_cast<uint8_t>(*szName) < ' ' || static_cast<uint8_t>(*szName) > 0x7F ||
            STRANGE.find(*szName) != std::string_view::npos)
            *szName = '-';
}

// ---- The servers -----------------------------------------------------------------------------------

uint32_t CFG_OnAtomClassIsBackupServer(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                       uint16_t usAtomSeq)
{
    uint16_t usOpCode = UINT16_MAX;
    if (uint32_t uiRet = CMF_GetAtomOpCode(pstAtom, &usOpCode))
        return Fail(uiRet, "GetAtomOpCode");
    CFG_BACKUP_SERVER_REC stRec{};
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    uint32_t uiResult = CFG_OK;
    if (usOpCode == CFG_ATOM_CREATE || usOpCode == CFG_ATOM_SET)
        uiResult = CFG_BackupServerSet(&stRec, pstLocal);
    else if (usOpCode == CFG_ATOM_DELETE)
        uiResult = CFG_BackupServerDelete(&stRec, pstLocal);
    else if (usOpCode != ATOM_NOTHING)
        uiResult = CFG_ERR_PARA_INVALID;
    if (DEP_IsStubTestScene(SCENE_NO_ANSWER))
        return CFG_OK;
    if (DEP_IsStubTestScene(SCENE_REFUSE))
        uiResult = CFG_ERR_BASE;
    return CMF_AddOpInfoArea(pstRsp, usOpCode, uiResult, usAtomSeq);
}

uint32_t CFG_BackupServerSet(const CFG_BACKUP_SERVER_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "BackupServerSet");
    Servers stServers{};
    if (uint32_t uiRet = FindServers(pstRec->uiVsId, stServers, pstLocal))
        return uiRet;
    if (pstRec->uiIndex >= CFG_BACKUP_SERVER_NUM)
        return Fail(CFG_ERR_OVER_MAX_BACKUP_SERVER_NUM, "MaxServerNum");
    // Its texts are printed later, and behind the user's name stands the password.
    CFG_BACKUP_SERVER_REC stServer = *pstRec;
    stServer.szUser[sizeof(stServer.szUser) - 1] = stServer.szPassword[sizeof(stServer.szPassword) - 1] = '\0';
    stServer.szRemotePath[sizeof(stServer.szRemotePath) - 1] = stServer.szVpnName[sizeof(stServer.szVpnName) - 1] =
        '\0';
    stServers.pstAutoSave->astServer[stServer.uiIndex] = stServer;
    stServers.pstAutoSave->auiServerConfigId[stServer.uiIndex] = 0; // it may be another server now
    return CFG_ProcessBackUpSetFtpServerEvent(stServers.pstCycle, &stServer, stServer.uiIndex, pstLocal);
}

uint32_t CFG_BackupServerRestore(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_BackupServerSet(static_cast<const CFG_BACKUP_SERVER_REC *>(pvRec), pstLocal);
}

uint32_t CFG_BackupServerDelete(const CFG_BACKUP_SERVER_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "BackupServerDelete");
    Servers stServers{};
    if (uint32_t uiRet = FindServers(pstRec->uiVsId, stServers, pstLocal))
        return uiRet;
    if (pstRec->uiIndex >= CFG_BACKUP_SERVER_NUM)
        return CFG_OK;
    stServers.pstAutoSave->astServer[pstRec->uiIndex].uiVsId = CFG_BACKUP_SERVER_UNUSED;
    return CFG_ProcessBackUpDeleteFtpServerEvent(stServers.pstCycle, pstRec, pstRec->uiIndex, pstLocal);
}

uint32_t CFG_ProcessBackUpSetFtpServerEvent(CFG_BACKUP_CYCLE_CB *pstCycle, const CFG_BACKUP_SERVER_REC *pstRec,
                                            uint32_t uiIndex, CFG_LOCAL_DATA *)
{
    if (!pstCycle || !pstRec || uiIndex >= CFG_BACKUP_SERVER_NUM)
        return Fail(CFG_ERR_PARA_INVALID, "SetFtpServer");
    CFG_DEBUG("CFG_ProcessBackUpSetFtpServerEvent: set ftp.\r\n");
    if (pstCycle->uiState <= SENDS_TMP_MOST)
        pstCycle->astServer[uiIndex] = *pstRec;
    return CFG_OK;
}

uint32_t CFG_ProcessBackUpDeleteFtpServerEvent(CFG_BACKUP_CYCLE_CB *pstCycle, const CFG_BACKUP_SERVER_REC *,
                                               uint32_t uiIndex, CFG_LOCAL_DATA *)
{
    if (!pstCycle || uiIndex >= CFG_BACKUP_SERVER_NUM)
        return Fail(CFG_ERR_PARA_INVALID, "DeleteFtpServer");
    if (pstCycle->uiState <= SENDS_TMP_MOST)
        pstCycle->astServer[uiIndex].uiVsId = CFG_BACKUP_SERVER_UNUSED;
    return CFG_OK;
}

uint32_t CFG_BackupServerInit(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(pstLocal->uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "pstVrCtrl");
    for (auto *pastServer : {&pstVrCb->stAutoSave.astServer, &pstVrCb->stCycleBackup.astServer})
        for (CFG_BACKUP_SERVER_REC &stServer : *pastServer)
            stServer.uiVsId = CFG_BACKUP_SERVER_UNUSED;
    return CFG_OK;
}

bool CFG_BackupServerValid(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstLocal->uiLrID, uiVrID, pstLocal);
    return pstAutoSave && std::any_of(std::begin(pstAutoSave->astServer), std::end(pstAutoSave->astServer),
                                      [](const auto &stServer) { return CMF_BackUpCheckVsIdIsValid(&stServer); });
}

bool CMF_BackUpCheckVsIdIsValid(const CFG_BACKUP_SERVER_REC *pstRec)
{
    return pstRec && pstRec->uiVsId != CFG_BACKUP_SERVER_UNUSED;
}

// ---- What is sent there ------------------------------------------------------------------------------

uint32_t CFG_BackupServerFileNameGet(uint32_t uiVrID, const char *szStartupFile, char *szName, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t NAME_SIZE = 64;
    if (!szStartupFile || !szName || !pstLocal)
        return CFG_OK;
    const uint32_t uiLrID = OwnLogicalSystem();
    const char *szHost = CFG_VsHostNameGet(uiLrID, uiVrID, pstLocal);
    if (!szHost)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "pcHostName");
    char szClean[HOST_NAME_MOST + 1];
    snprintf(szClean, sizeof(szClean), "%s", szHost);
    CleanForFileName(szClean);
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    snprintf_truncated_s(szName, NAME_SIZE, "%02u-%02u-%02u.%02u-%02u-%02u.%s.%s", stNow.usYear, stNow.ucMonth,
                         stNow.ucDay, stNow.ucHour, stNow.ucMinute, stNow.ucSecond, szClean,
                         PostfixFor(szStartupFile, pstLocal));
    return CFG_OK;
}

uint32_t CFG_BackupServerFtpParaInit(CFG_QVCM_TRANSFILE_REC *pstTrans, const CFG_BACKUP_SERVER_REC *pstServer,
                                     const char *szLocalFile, const char *szRemoteFile, CFG_LOCAL_DATA *)
{
    if (!pstTrans || !pstServer || !szLocalFile || !szRemoteFile)
        return Fail(CFG_ERR_PARA_NULLPTR, "FtpParaInit");
    if (uint32_t uiRet = CopyField(pstTrans->acUserName, pstServer->szUser))
        return Fail(uiRet, "UserName");
    if (uint32_t uiRet = CopyField(pstTrans->acPasswd, pstServer->szPassword))
        return Fail(uiRet, "PassWord");
    if (uint32_t uiRet = SetAddress(*pstTrans, *pstServer))
        return uiRet;
    pstTrans->uiProtocol = pstServer->uiTransferType;
    pstTrans->uiDirection = CFG_TRANS_SEND;
    pstTrans->uiServPort = pstServer->usPort;
    if (uint32_t uiRet = SetFiles(*pstTrans, *pstServer, szLocalFile, szRemoteFile))
        return uiRet;
    return Report(CopyField(pstTrans->szVpnName, pstServer->szVpnName), "VpnName");
}

// ---- The system's name ----------------------------------------------------------------------------------

uint32_t CFG_OnAtomClassIsSysname(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                  uint16_t usAtomSeq)
{
    uint16_t usOpCode = UINT16_MAX;
    if (uint32_t uiRet = CMF_GetAtomOpCode(pstAtom, &usOpCode))
        return Fail(uiRet, "GetAtomOpCode");
    CFG_SYSNAME_REC stRec{};
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    const bool bSet = usOpCode == CFG_ATOM_CREATE || usOpCode == CFG_ATOM_SET;
    return CMF_AddOpInfoArea(pstRsp, usOpCode, bSet ? CFG_SystemNameSet(&stRec, pstLocal) : CFG_OK, usAtomSeq);
}

uint32_t CFG_SystemNameSet(const CFG_SYSNAME_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SystemNameSet");
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(pstLocal->uiLrID, pstRec->uiVrId, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "pstVs");
    const size_t ulLen = strnlen(pstRec->szName, sizeof(pstVrCb->szSysName) - 1);
    memcpy(pstVrCb->szSysName, pstRec->szName, ulLen);
    pstVrCb->szSysName[ulLen] = '\0';
    return CFG_OK;
}

uint32_t CFG_SystemNameRestore(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_SystemNameSet(static_cast<const CFG_SYSNAME_REC *>(pvRec), pstLocal);
}
