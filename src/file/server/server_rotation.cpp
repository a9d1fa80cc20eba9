#include "file/server/server_rotation.h"

#include <algorithm>
#include <iterator>

#include "debug/address_text.h"
#include "file/inner_transaction.h"
#include "file/operation/operation_file.h"
#include "file/operation/operation_result.h"
#include "file/server/backup_server.h"
#include "file/server/periodic_backup.h"
#include "frame/failure.h"
#include "frame/queue/app_context.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t LOG_SENT = 0x08151072, LOG_GIVEN_UP = 0x08151076;

} // namespace

// ---- The servers of a round ----------------------------------------------------------------------

uint32_t CFG_InitTmpBackUpServer(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCycle || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "InitTmpServer");
    if (!pstCycle->pstServerList)
        pstCycle->pstServerList = NewBlock<CFG_TMP_BACKUP_SERVER>(pstLocal, CFG_BACKUP_SERVER_NUM);
    if (!pstCycle->pstServerList)
        return Fail(CFG_ERR_BASE, "TmpServerList");
    for (uint32_t i = 0; i < CFG_BACKUP_SERVER_NUM; ++i)
        CFG_InitOneTmpBackUpServer(&pstCycle->pstServerList[i], &pstCycle->astServer[i]);
    return CFG_OK;
}

void CFG_InitOneTmpBackUpServer(CFG_TMP_BACKUP_SERVER *pstTmp, const CFG_BACKUP_SERVER_REC *pstServer)
{
    *pstTmp = {CFG_BACKUP_SERVER_TRIES, 0, *pstServer};
}

void CFG_DestoryTmpBackUpServer(CFG_BACKUP_CYCLE_CB *pstCycle)
{
    if (!pstCycle || !pstCycle->pstServerList)
        return;
    explicit_bzero(pstCycle->pstServerList, CFG_BACKUP_SERVER_NUM * sizeof(CFG_TMP_BACKUP_SERVER)); // passwords
    FreeBlock(pstCycle->pstServerList);
    pstCycle->pstServerList = nullptr;
}

CFG_TMP_BACKUP_SERVER *CFG_GetOneTmpBackUpServer(uint32_t uiIndex, const CFG_BACKUP_CYCLE_CB *pstCycle)
{
    return pstCycle && pstCycle->pstServerList && uiIndex < CFG_BACKUP_SERVER_NUM ? &pstCycle->pstServerList[uiIndex]
                                                                                  : nullptr;
}

uint32_t CFG_GetNextIndex(uint32_t uiIndex)
{
    return (uiIndex + 1) % CFG_BACKUP_SERVER_NUM;
}

bool CFG_IsBackUpServerValid(const CFG_BACKUP_CYCLE_CB *pstCycle)
{
    return pstCycle && std::any_of(std::begin(pstCycle->astServer), std::end(pstCycle->astServer),
                                   [](const auto &stServer) { return CMF_BackUpCheckVsIdIsValid(&stServer); });
}

bool CFG_IsBackUpServerQualified(uint32_t uiIndex, const CFG_BACKUP_CYCLE_CB *pstCycle)
{
    const CFG_TMP_BACKUP_SERVER *pstTmp = CFG_GetOneTmpBackUpServer(uiIndex, pstCycle);
    return pstTmp && CMF_BackUpCheckVsIdIsValid(&pstTmp->stServer) && !pstTmp->ucFinish && pstTmp->ucTryLeft;
}

uint32_t CFG_GetNextBackUpServer(const CFG_BACKUP_CYCLE_CB *pstCycle, uint32_t uiCurrent, uint32_t *puiNext)
{
    uint32_t uiIndex = uiCurrent;
    for (uint32_t i = 0; i < CFG_BACKUP_SERVER_NUM; ++i) {
        uiIndex = CFG_GetNextIndex(uiIndex);
        if (!CFG_IsBackUpServerQualified(uiIndex, pstCycle))
            continue;
        *puiNext = uiIndex;
        CFG_DEBUG("CFG_GetNextBackUpServer  uiNextServerIndex = %u \r\n", uiIndex);
        return CFG_OK;
    }
    return CFG_ERR_BASE;
}

// ---- The round ----------------------------------------------------------------------------------------

uint32_t CFG_TransferFileToBackupServer(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCycle || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "TransferFile");
    uint32_t uiNext = 0;
    if (uint32_t uiNone = CFG_GetNextBackUpServer(pstCycle, pstCycle->uiServer, &uiNext)) {
        const uint32_t uiRet = CFG_DeleteTmpBackUpFile(pstCycle, pstLocal);
        CFG_TransferBackupServerFileOver(pstCycle, pstLocal);
        CFG_DestoryTmpBackUpServer(pstCycle);
        CFG_BeginNextProcess(pstCycle, pstLocal);
        CFG_DEBUG("CFG_TransferFileToBackupServer: loop over, Reslut: 0x%08x \r\n", uiNone);
        return uiRet;
    }
    pstCycle->uiServer = uiNext;
    const uint32_t uiRet =
        CFG_StartTransferBackUpFileTrans(pstCycle, &pstCycle->pstServerList[uiNext].stServer, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    // An attempt like any other that fails. The poll timer goes on with the round, which nobody else would.
    pstCycle->uiSubTransId = CFG_BACKUP_NO_TRANS;
    CFG_EndOneTmpServerOnce(pstCycle, uiRet, nullptr, pstLocal);
    CFG_BackupServerCycleStartTimer(pstCycle, CFG_BACKUP_POLL_MS, CFG_TIMER_ONCE, pstLocal);
    return uiRet;
}

uint32_t CFG_StartTransferBackUpFileTrans(CFG_BACKUP_CYCLE_CB *pstCycle, const CFG_BACKUP_SERVER_REC *pstServer,
                                          CFG_LOCAL_DATA *pstLocal)
{
    const TransferRecord record(pstLocal);
    if (!record.pst)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstTransFileRec");
    char szLocal[sizeof("$_ftpclient/") + sizeof(pstCycle->szTmpFile)];
    snprintf(szLocal, sizeof(szLocal), "%s%s%s", "$_ftpclient", "/", pstCycle->szTmpFile);
    if (uint32_t uiRet = CFG_BackupServerFtpParaInit(record.pst, pstServer, szLocal, pstCycle->szTmpFile, pstLocal))
        return Fail(uiRet, "FtpParaInit");
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    if (uint32_t uiRet = StartInner(TransferRequest("TTRANSFILE", "MTRANSFILE"), nullptr, record.pst,
                                    sizeof(*record.pst), pstCycle->uiVrID, &pstSub, pstLocal))
        return uiRet;
    pstSub->pvPrivate = reinterpret_cast<void *>(uintptr_t{pstCycle->uiVrID});
    pstSub->pfnEnd = CFG_EndTransferBackUpFileTrans;
    pstCycle->uiSubTransId = pstSub->uiSubTransNo;
    CFG_DEBUG("CFG_StartTransferBackUpFileTrans: Transfer File to Backup Server, VrID = %u, TransID = %u\r\n",
              pstCycle->uiVrID, pstCycle->uiSubTransId);
    return CFG_OK;
}

void CFG_EndTransferBackUpFileTrans(void *pvPrivate, DMS_MSG **ppstRsp, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    const auto uiVrID = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(pvPrivate));
    CFG_DEBUG("CFG_EndTransferBackUpFileTrans: Trans File to One Backup Server, VrID = %u, Reslut: 0x%08x \r\n", uiVrID,
              uiRet);
    CFG_BACKUP_CYCLE_CB *pstCycle = CFG_GetCycleBackupCB(pstLocal->uiLrID, uiVrID, pstLocal);
    if (!pstCycle)
        return;
    pstCycle->uiSubTransId = CFG_BACKUP_NO_TRANS;
    CFG_EndOneTmpServerOnce(pstCycle, uiRet, ppstRsp, pstLocal);
    Report(CFG_TransferFileToBackupServer(pstCycle, pstLocal), "TransferFile");
    CFG_DEBUG("CFG_EndTransferBackUpFileTrans: return once\r\n");
}

void CFG_EndOneTmpServerOnce(CFG_BACKUP_CYCLE_CB *pstCycle, uint32_t uiRet, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    CFG_TMP_BACKUP_SERVER *pstTmp = CFG_GetOneTmpBackUpServer(pstCycle->uiServer, pstCycle);
    if (!pstTmp)
        return;
    char szAddr[CFG_ADDRESS_TEXT_SIZE] = "";
    CFG_FormatServerIP(pstLocal->stHead.pvMem, pstCycle, szAddr);
    if (uiRet == CFG_OK) {
        pstTmp->ucFinish = 1;
        SSP_EventLog(pstLocal->ThisCid, LOG_SENT, "%s%s", pstCycle->szTmpFile, szAddr);
        return;
    }
    if (pstTmp->ucTryLeft)
        pstTmp->ucTryLeft--;
    if (pstTmp->ucTryLeft)
        return;
    const uint32_t uiErrCode = CFG_QVCM_GetFileTransErrorCode(uiRet, ppstRsp, pstLocal);
    SSP_EventLog(pstLocal->ThisCid, LOG_GIVEN_UP, "%s%s", szAddr, CFG_TransInfoCode2String(uiErrCode));
}

void CFG_BeginNextProcess(CFG_BACKUP_CYCLE_CB *pstCycle, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCycle->uiStopAfterRound) {
        CFG_BackupServerCycleStartTimer(pstCycle, CFG_BACKUP_POLL_MS, CFG_TIMER_ONCE, pstLocal);
        return;
    }
    CFG_StopBackupServerTimer(pstCycle, pstLocal);
    ForgetSchedule(pstCycle);
}

// ---- Texts ------------------------------------------------------------------------------------------------

const char *CFG_TransInfoCode2String(uint32_t uiErrCode)
{
    switch (uiErrCode) {
    case CFG_ERR_FILE_NOT_EXIST:
        return "failed to find the file";
    case CFG_ERR_NOT_ENOUGH_DISK_SPACE:
        return "not enough disk space";
    case CFG_ERR_TRANSFILE_AUTHEN_FAILED:
        return "unauthorized user";
    case CFG_ERR_TRANSFILE_ADDR_NOT_EXIST:
        return "the target address does not exist";
    case CFG_ERR_TRANSFILE_INVALID_SRCINTF:
        return "the source interface is invalid";
    case CFG_ERR_TRANSFILE_INVALID_SRCADDR:
        return "the source address is invalid";
    default:
        return "transfer failed";
    }
}

void CFG_FormatServerIP(void *hMem, const CFG_BACKUP_CYCLE_CB *pstCycle, char *szText)
{
    const CFG_TMP_BACKUP_SERVER *pstTmp = CFG_GetOneTmpBackUpServer(pstCycle->uiServer, pstCycle);
    szText[0] = '\0';
    if (!pstTmp)
        return;
    const uint8_t *pucAddr = reinterpret_cast<const uint8_t *>(&pstTmp->stServer) + CFG_BACKUP_SERVER_ADDR;
    const bool bIpv6 = pstTmp->stServer.ucAddrType == 1;
    CFG_FormatOut(hMem, bIpv6 ? PLT_DATA_ADDRESS : PLT_DATA_IPV4, pucAddr,
                  bIpv6 ? CFG_BACKUP_SERVER_ADDR_LEN : sizeof(pstTmp->stServer.uiIpv4), szText, CFG_ADDRESS_TEXT_SIZE);
}
