#include "file/server/server_transfer.h"

#include <algorithm>
#include <bit>
#include <iterator>
#include <string>

#include "debug/address_text.h"
#include "debug/trace/save_trace.h"
#include "file/inner_transaction.h"
#include "file/operation/operation_file.h"
#include "file/save/automatic_save.h"
#include "file/save/background_save.h"
#include "file/save/own_save.h"
#include "file/server/backup_server.h"
#include "frame/failure.h"
#include "frame/queue/app_context.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"
#include "platform/system/archive.h"
#include "platform/system/protected_file.h"
#include "platform/system/startup.h"

namespace
{

constexpr uint32_t LOG_ROUND = 0x08151025, LOG_FAILED = 0x08151021, LOG_FAILED_TYPE = 0x081510E9;
constexpr uint32_t LOG_COMPLETED = 0x081510E8;

// Travels in place of a pointer, so that nobody has to free it.
struct TransferJob {
    uint32_t uiVrID;
    uint32_t uiServer; // the block may have gone on, or to its end
};
static_assert(sizeof(TransferJob) == sizeof(void *));

bool HasFile(const CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiServer)
{
    return pstAutoSave->auiServerConfigId[uiServer] == pstAutoSave->uiLastConfigId;
}

bool IsAnyBehind(const CFG_AUTOSAVE_CB *pstAutoSave)
{
    for (uint32_t i = 0; i < CFG_BACKUP_SERVER_NUM; ++i)
        if (CMF_BackUpCheckVsIdIsValid(&pstAutoSave->astServer[i]) && !HasFile(pstAutoSave, i))
            return true;
    return false;
}

const char *TransferTypeName(uint32_t uiType)
{
    switch (uiType) {
    case CFG_TRANSFER_FTP:
        return "FTP";
    case CFG_TRANSFER_TFTP:
        return "TFTP";
    case CFG_TRANSFER_SFTP:
        return "SFTP";
    default:
        Note("TransTypeErr", uiType);
        return "-";
    }
}

// The copy that is sent. A start clears away what has such a name, so a power cut leaves none.
std::string CopyName(const CFG_AUTOSAVE_CB *pstAutoSave)
{
    return std::string(pstAutoSave->szBackupFile) + ".cptmp";
}

void DeleteBackupFile(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[256] = "";
    if (*pstAutoSave->szBackupFile &&
        CFG_MakeStartupFullPath(pstAutoSave->uiLrID, pstAutoSave->uiVrID, CopyName(pstAutoSave).c_str(), szPath,
                                pstLocal) == CFG_OK)
        KEL_DeleteFile(szPath);
    pstAutoSave->szBackupFile[0] = '\0';
}

// The record of the save whose file was sent says how it went. A round may come without a save.
void EndRound(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (pstAutoSave->uiSentSave != CFG_AUTOSAVE_TRANS_NONE && uiRet)
        CMF_UpdateDebugInfo(CFG_DBG_TYPE_AUTO_SAVE, &uiRet, pstAutoSave->uiSentSave, CFG_AUTOSAVE_END_SERVER_FAILED);
    pstAutoSave->uiSentSave = CFG_AUTOSAVE_TRANS_NONE;
    pstAutoSave->bSending = 0;
    DeleteBackupFile(pstAutoSave, pstLocal);
    CFG_DEBUG("Finish to Trans File to All Backup Server, VrID = %u, Reslut: 0x%08x \r\n", pstAutoSave->uiVrID, uiRet);
}

// A startup file that the board does not write tells nothing of what runs. The servers get that from a file of its own.
std::string OwnFile(const CFG_AUTOSAVE_CB *pstAutoSave)
{
    return "data/" + std::to_string(pstAutoSave->uiVrID) + "_servers.zip";
}

void SendOwnFile(void *pvVrID, DMS_MSG **, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    CFG_AUTOSAVE_CB *pstAutoSave =
        CFG_GetAutoSaveCB(pstLocal->uiLrID, static_cast<uint32_t>(reinterpret_cast<uintptr_t>(pvVrID)), pstLocal);
    if (!pstAutoSave || !pstAutoSave->bSending)
        return;
    if (!uiRet)
        uiRet = CFG_TransFile2BackupServerExec(pstAutoSave, pstLocal);
    if (uiRet)
        EndRound(pstAutoSave, uiRet, pstLocal);
}

bool SaveOwnFile(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    pstAutoSave->uiLastConfigId = DEP_VsUserConfigIDGetByVsMode(pstAutoSave->uiLrID, pstAutoSave->uiVrID);
    CFG_SAVE_REC stRec{.ucSaveType = CFG_SAVE_TO_NETWORK, .uiVrId = pstAutoSave->uiVrID};
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    if (!IsAnyBehind(pstAutoSave) || CopyText(stRec.szFileName, OwnFile(pstAutoSave).c_str()) ||
        StartInner(SaveRequest(CFG_SUB_TRANS_SAVE, "ServersSave", "ServersSave"), nullptr, &stRec, sizeof(stRec),
                   pstAutoSave->uiVrID, &pstSub, pstLocal))
        return false;
    pstSub->pvPrivate = reinterpret_cast<void *>(uintptr_t{pstAutoSave->uiVrID});
    pstSub->pfnEnd = SendOwnFile;
    return true;
}

} // namespace

bool CFG_TransFile2BackupServerStart(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAutoSave || !pstLocal || pstAutoSave->bSending || pstAutoSave->uiSaveType > CFG_AUTOSAVE_START_DELAY ||
        !CFG_BackupServerValid(pstAutoSave->uiVrID, pstLocal))
        return false;
    PLT_RemoveFile(OwnFile(pstAutoSave).c_str()); // of a round that a power cut has ended
    const bool bOwnFile = !KeepsStartupFileUpToDate(pstAutoSave->uiVrID, pstLocal);
    if (bOwnFile ? !SaveOwnFile(pstAutoSave, pstLocal) : !pstAutoSave->uiLastConfigId)
        return false;
    SSP_EventLog(pstLocal->ThisCid, LOG_ROUND, "%_VSID", pstAutoSave->uiVrID);
    pstAutoSave->uiNextServer = 0;
    pstAutoSave->uiTransferRet = CFG_OK;
    pstAutoSave->bSending = 1;
    if (bOwnFile)
        return true;
    if (uint32_t uiRet = CFG_TransFile2BackupServerExec(pstAutoSave, pstLocal))
        EndRound(pstAutoSave, uiRet, pstLocal);
    return true;
}

uint32_t CFG_TransFile2BackupServerExec(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAutoSave->bSending)
        return CFG_OK;
    uint32_t uiSend = 0;
    if (uint32_t uiRet = CFG_TransFile2BackupServerPrepare(pstAutoSave, &uiSend, pstLocal))
        return Fail(uiRet, "PrepareFile");
    if (!uiSend) {
        EndRound(pstAutoSave, CFG_OK, pstLocal);
        return CFG_OK;
    }
    while (pstAutoSave->uiNextServer < CFG_BACKUP_SERVER_NUM) {
        const uint32_t uiServer = pstAutoSave->uiNextServer++;
        const CFG_BACKUP_SERVER_REC &stServer = pstAutoSave->astServer[uiServer];
        if (!CMF_BackUpCheckVsIdIsValid(&stServer))
            continue;
        if (HasFile(pstAutoSave, uiServer)) {
            CFG_DEBUG("Configuration is not changed.VsId=%u,FileServerIndex=%u,ConfigFlowId=%u.", pstAutoSave->uiVrID,
                      uiServer, pstAutoSave->uiLastConfigId);
            continue;
        }
        const uint32_t uiRet = CFG_TransFile2OneBackupServer(pstAutoSave, &stServer, pstLocal);
        CFG_Log_TransFile2BackupServer(pstAutoSave, uiServer, uiRet, 0, pstLocal);
        if (uiRet == CFG_OK)
            return CFG_OK; // its end comes back here
        pstAutoSave->uiTransferRet = Fail(uiRet, "TransFile");
    }
    EndRound(pstAutoSave, pstAutoSave->uiTransferRet, pstLocal);
    return CFG_OK;
}

uint32_t CFG_TransFile2BackupServerPrepare(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t *puiSend, CFG_LOCAL_DATA *pstLocal)
{
    *puiSend = 1;
    if (pstAutoSave->uiNextServer != 0)
        return CFG_OK;
    const uint32_t *puiId = pstAutoSave->auiServerConfigId;
    if (!IsAnyBehind(pstAutoSave)) {
        CFG_DEBUG("All server configurations have not changed.VsId=%u,TransId=%u,ConfigFlowId=%u,ConfigFlowId[0]=%u,"
                  "ConfigFlowId[1]=%u,ConfigFlowId[2]=%u,ConfigFlowId[3]=%u,ConfigFlowId[4]=%u.",
                  pstAutoSave->uiVrID, pstAutoSave->TransId, pstAutoSave->uiLastConfigId, puiId[0], puiId[1], puiId[2],
                  puiId[3], puiId[4]);
        *puiSend = 0;
        return CFG_OK;
    }
    const uint32_t uiRet = CFG_TransFile2BackupServerPrepareFile(pstAutoSave, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    *puiSend = 0;
    CFG_TransFile2BackupServerAllFailedProc(pstAutoSave, uiRet, pstLocal);
    return Fail(uiRet, "B2SPreErr");
}

uint32_t CFG_TransFile2BackupServerPrepareFile(CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = pstAutoSave->uiLrID, uiVrID = pstAutoSave->uiVrID;
    char szStartup[128] = "", szSource[256] = "", szTarget[256] = "";
    const std::string own = OwnFile(pstAutoSave);
    const bool bOwnFile = KEL_VFS_IsFileExist(own.c_str());
    if (!bOwnFile && (CFG_GetNextStartupFile(uiLrID, uiVrID, szStartup, pstLocal) || !*szStartup))
        return Fail(CFG_ERR_FILE_NOT_EXIST, "GetNextStartup");
    pstAutoSave->szBackupFile[0] = '\0';
    if (CFG_BackupServerFileNameGet(uiVrID, bOwnFile ? own.c_str() : szStartup, pstAutoSave->szBackupFile, pstLocal) ||
        !*pstAutoSave->szBackupFile)
        return Fail(CFG_ERR_FILE_NOT_EXIST, "BackupServer");
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, CopyName(pstAutoSave).c_str(), szTarget, pstLocal))
        return Fail(uiRet, "MakeStartupPath");
    if (bOwnFile)
        return Report(CFG_MoveFile(own.c_str(), szTarget, 1, pstLocal), "MoveFile");
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, szStartup, szSource, pstLocal))
        return Fail(uiRet, "MakeStartupPath");
    const bool bZip = CFG_IsCfgFile(szStartup, pstLocal);
    return Report(bZip ? CFG_ZipStartupFile(szSource, szTarget, pstLocal) : CMF_CopyFile(szSource, szTarget),
                  bZip ? "ZipStartupFile" : "CopyFile");
}

uint32_t CFG_TransFile2OneBackupServer(CFG_AUTOSAVE_CB *pstAutoSave, const CFG_BACKUP_SERVER_REC *pstServer,
                                       CFG_LOCAL_DATA *pstLocal)
{
    const TransferRecord record(pstLocal);
    if (!record.pst)
        return Fail(CFG_ERR_MALLOC_FAILED, "TransFileRec");
    if (uint32_t uiRet = CFG_BackupServerFtpParaInit(record.pst, pstServer, CopyName(pstAutoSave).c_str(),
                                                     pstAutoSave->szBackupFile, pstLocal))
        return Fail(uiRet, "FtpParaInit");
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    if (uint32_t uiRet = StartInner(TransferRequest("CreateTRANSFILE", "ACTIONTRANSFILE"), nullptr, record.pst,
                                    sizeof(*record.pst), pstAutoSave->uiVrID, &pstSub, pstLocal))
        return uiRet;
    pstSub->pvPrivate = std::bit_cast<void *>(
        TransferJob{pstAutoSave->uiVrID, static_cast<uint32_t>(pstServer - pstAutoSave->astServer)});
    pstSub->pfnEnd = CFG_TransFile2BackupServerFinish;
    pstAutoSave->pstTransferContext = pstSub;
    CFG_DEBUG("Start to Trans File to Backup Server, VrID = %u, TransID = %u\r\n", pstAutoSave->uiVrID,
              pstSub->uiSubTransNo);
    return CFG_OK;
}

void CFG_TransFile2BackupServerFinish(void *pvPrivate, DMS_MSG **, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    const auto stJob = std::bit_cast<TransferJob>(pvPrivate);
    CFG_DEBUG("Finish to Trans File to One Backup Server, VrID = %u, Reslut: 0x%08x \r\n", stJob.uiVrID, uiRet);
    CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstLocal->uiLrID, stJob.uiVrID, pstLocal);
    if (!pstAutoSave)
        return;
    pstAutoSave->pstTransferContext = nullptr;
    CFG_Log_TransFile2BackupServer(pstAutoSave, stJob.uiServer, uiRet, 1, pstLocal);
    if (uiRet)
        pstAutoSave->uiTransferRet = Fail(uiRet, "AutoSaveCB");
    else
        pstAutoSave->auiServerConfigId[stJob.uiServer] = pstAutoSave->uiLastConfigId;
    if (uint32_t uiExecRet = CFG_TransFile2BackupServerExec(pstAutoSave, pstLocal)) {
        EndRound(pstAutoSave, uiExecRet, pstLocal);
        Fail(uiExecRet, "File2Backup");
    }
}

void CFG_TransFile2BackupServerAllFailedProc(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    for (uint32_t i = pstAutoSave->uiNextServer; i < CFG_BACKUP_SERVER_NUM; ++i)
        if (CMF_BackUpCheckVsIdIsValid(&pstAutoSave->astServer[i]))
            CFG_Log_TransFile2BackupServer(pstAutoSave, i, uiRet, 1, pstLocal);
}

void CFG_Log_TransFile2BackupServer(const CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiServer, uint32_t uiRet,
                                    uint32_t uiCompleted, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAutoSave || !pstLocal || uiServer >= CFG_BACKUP_SERVER_NUM)
        return;
    const CFG_BACKUP_SERVER_REC &stServer = pstAutoSave->astServer[uiServer];
    char szAddr[CFG_ADDRESS_TEXT_SIZE] = "";
    if (CFG_FormatOut(pstLocal->stHead.pvMem, PLT_DATA_ADDRESS,
                      reinterpret_cast<const uint8_t *>(&stServer) + CFG_BACKUP_SERVER_ADDR, CFG_BACKUP_SERVER_ADDR_LEN,
                      szAddr, sizeof(szAddr)))
        return;
    const uint32_t uiType = stServer.uiTransferType, uiVrID = pstAutoSave->uiVrID;
    const char *szType = TransferTypeName(uiType);
    if (uiRet) {
        SSP_EventLog(pstLocal->ThisCid, LOG_FAILED, "%u%s%_T_4%_VSID", uiServer, szAddr, &uiType, uiVrID);
        SSP_EventLog(pstLocal->ThisCid, LOG_FAILED_TYPE, "%s%s%_VSID", szAddr, szType, uiVrID);
    }
    if (uiCompleted)
        SSP_EventLog(pstLocal->ThisCid, LOG_COMPLETED, "%s%s%s%s%s%s%s%u", szType, stServer.szUser, "Put",
                     pstAutoSave->szBackupFile, pstAutoSave->szBackupFile, szAddr, stServer.szVpnName, uiRet);
}
