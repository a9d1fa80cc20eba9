#include "restore/delete_data.h"

#include <string>
#include <utility>

#include "backup/tell_standby.h"
#include "debug/alarm/active_alarm.h"
#include "debug/log_id.h"
#include "file/configuration_file.h"
#include "file/extra_info.h"
#include "file/save/save.h"
#include "file/save/save_name.h"
#include "file/startup/delete_startup.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/atom_record.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/queue/app_context.h"
#include "frame/queue/message_context.h"
#include "frame/queue/queue.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "platform/log/alarm.h"
#include "restore/board_state.h"
#include "session/app_trans.h"
#include "session/config_init.h"
#include "session/config_init_all.h"
#include "session/lock/lock.h"
#include "session/lock/startup_lock.h"
#include "session/session.h"
#include "vs/description.h"

namespace
{

constexpr char DB_FILE[] = "qebcfg.db";
constexpr char INI_FILE[] = "qebrestore.ini";
constexpr uint32_t QUEUE_MS = 3600000, STEP_MS = 120000, SIGN_MS = 30000;
constexpr uint32_t DELETE_FIELDS = 2;
constexpr uint32_t BUSY_FIRST_BUILDRUN = 11;
constexpr uint32_t LOG_BUSY = 0x0815104D;
constexpr uint32_t ERR_NO_FILE = 0xFFFFFFFF;
constexpr uint32_t TESTRUN_RUNS = 1;

// ---- The action

void LogBusy(uint32_t uiBusyEvt, const CFG_LOCAL_DATA *pstLocal)
{
    const char *szWhy = uiBusyEvt == CFG_BUSY_NONE ? nullptr : CMF_GetSysBusyDescByEvent(uiBusyEvt);
    if (szWhy)
        SSP_DiagLog(pstLocal->ThisCid, LOG_BUSY, "%s", szWhy);
}

uint32_t CheckSession(uint16_t usSessionId, const DomainId &stDomain, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiType = 0, uiSaving = 1;
    if (uint32_t uiRet = DEP_SessionGetSsnTypeBySessId(usSessionId, &uiType))
        return Fail(uiRet, "GetSsnType");
    const CFG_TESTRUN_HANDLE *pstTestrun = CFG_GetVsTestrunHandle(stDomain.uiVrID, pstLocal);
    if (pstTestrun && pstTestrun->enTestrunState == TESTRUN_RUNS && uiType == 0) {
        CFG_DEBUG("Warning, Session %u is testrun !\r\n", usSessionId);
        return Fail(CFG_ERR_IS_TESTRUN, "pstTestrunHandle");
    }
    if (uint32_t uiRet = DEP_GetDoingSaveOpFlag(stDomain.uiLrID, stDomain.uiVrID, &uiSaving))
        return Fail(uiRet, "GetDoingSave");
    if (!uiSaving)
        return CFG_OK;
    CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_SAVE);
    LogBusy(CFG_BUSY_SAVE, pstLocal);
    return CFG_ERR_SYSTEM_BUSY;
}

// No other session saves or deletes, and unless the request says otherwise the configuration is locked.
uint32_t Reserve(uint16_t usSessionId, const DomainId &stDomain, uint32_t uiFlags, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBusyEvt = CFG_BUSY_NONE;
    uint32_t uiRet = CFG_MutexForSave(stDomain.uiLrID, stDomain.uiVrID, usSessionId, &uiBusyEvt,
                                      CFG_LOCKEVT_DEL_CONFIG_DATA, pstLocal);
    CFG_LOCK_REQ stLock{};
    if (uiRet == CFG_OK && !(uiFlags & CFG_DELDATA_NO_LOCK)) {
        uiRet = CFG_SetLockEvent(usSessionId, 0, CFG_LOCKEVT_DEL_CONFIG_DATA, &stLock, pstLocal);
        stLock.IsReLock = 1;
        stLock.IsWait = 0;
        if (uiRet == CFG_OK && CFG_Lock(stDomain.uiLrID, stDomain.uiVrID, &stLock, pstLocal)) {
            CFG_AddSysLockInfoCodeParas(stDomain.uiLrID, stDomain.uiVrID, pstLocal);
            uiBusyEvt = CFG_GetSysLockBusyEvt(stDomain.uiLrID, stDomain.uiVrID, pstLocal);
            uiRet = CFG_ERR_SYSTEM_BUSY;
        }
    }
    if (uiRet == CFG_OK)
        return CFG_OK;
    LogBusy(uiBusyEvt, pstLocal);
    return Fail(uiRet, "ActionDeleteConfig");
}

// Signs of life while the requester waits. The owner names the request, which may be gone by then.
uint64_t OwnerOf(uint16_t usSessionId, uint32_t uiTransNo)
{
    return uint64_t{usSessionId} << 32 | uiTransNo;
}

uint32_t StartSigns(const CFG_WAIT_MSG_BUF &stContext, CFG_LOCAL_DATA *pstLocal)
{
    return StartTimer(pstLocal->stRestore.stDeleteDataTimer, CFG_TIMER_DELETE_CONFIG,
                      OwnerOf(stContext.usSessionId, stContext.uiTransNo), SIGN_MS, CFG_TIMER_LOOP, pstLocal);
}

void StopSigns(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_DeleteConfigDataEndProc will stop a timer");
    StopTimer(pstLocal->stRestore.stDeleteDataTimer, pstLocal);
}

// ---- The new startup file

std::string In(const char *szDir, const char *szName)
{
    return std::string(szDir) + "/" + szName;
}

uint32_t MakeComment(const CFG_APP_TRANS_CTX &stTrans, const char *szDir, CFG_STARTUP_ZIP_COMMENT &stComment,
                     CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCrc = 0, uiLen = sizeof(CFG_VS_RDB_DESC);
    if (uint32_t uiRet = CFG_CalculateFileCRCCode(In(szDir, CFG_FILE_TEXT).c_str(), &uiCrc, pstLocal))
        return Fail(uiRet, "FileCrc");
    const Block<CFG_VS_RDB_DESC> desc(NewBlock<CFG_VS_RDB_DESC>(pstLocal));
    if (!desc)
        return Fail(CFG_ERR_MALLOC_FAILED, "RdbDesc");
    char szRdb[64] = "";
    uint32_t uiRet = CFG_MakeNameForRDB(stTrans.uiLrId, stTrans.uiVrId, szRdb);
    if (uiRet == CFG_OK)
        uiRet = CMF_TPC_GetDBDesc(szRdb, &uiLen, reinterpret_cast<uint8_t *>(desc.get()));
    if (uiRet)
        return Fail(uiRet, "GetDBDesc");
    snprintf(stComment.szText, sizeof(stComment.szText), "%s%08x, %s%08x, %s%08x", CFG_COMMENT_CRC, uiCrc,
             CFG_COMMENT_BASE_POINT, uint32_t{desc->CfgChgFlowID}, CFG_COMMENT_VERIFY_CODE, uint32_t{desc->MagicID});
    return CFG_OK;
}

// Packs the whole folder and moves the archive to its place. Until then the archive lies beside the
// folder under a name that no other operation takes.
uint32_t PackFolder(const CFG_APP_TRANS_CTX &stTrans, const char *szDir, const char *szTarget, CFG_LOCAL_DATA *pstLocal)
{
    CFG_STARTUP_ZIP_COMMENT stComment{};
    if (uint32_t uiRet = MakeComment(stTrans, szDir, stComment, pstLocal))
        return uiRet;
    const std::string archive = std::string(szDir) + ".zip";
    uint32_t uiRet = KEL_ZipSetComment(szDir, archive.c_str(), 1, 1,
                                       static_cast<uint32_t>(strlen(stComment.szText) + 1), stComment.szText);
    if (uiRet == CFG_OK)
        uiRet = CFG_MoveFileRobust(archive.c_str(), szTarget, 1, pstLocal);
    if (uiRet == CFG_OK)
        return CFG_OK;
    CMF_VFS_DeleteFile(archive.c_str());
    return Fail(uiRet, "PackFolder");
}

uint32_t ZipText(const char *szDir, const std::string &next, const std::string &target, CFG_LOCAL_DATA *pstLocal)
{
    constexpr size_t EXTENSION = 4; // ".zip"
    if (next.size() <= EXTENSION)
        return Fail(CFG_ERR_FILENAME_INVALID, "StartupName");
    const std::string text = In(szDir, (next.substr(0, next.size() - EXTENSION) + ".cfg").c_str());
    if (uint32_t uiRet = CFG_MoveFileRobust(In(szDir, CFG_FILE_TEXT).c_str(), text.c_str(), 1, pstLocal))
        return Fail(uiRet, "MoveFile");
    return Report(KEL_VFS_Zip(text.c_str(), target.c_str()), "VFS_Zip");
}

// ---- Steps

uint32_t AskForFile(CFG_APP_TRANS_CTX *pstTrans, const CFG_DELETE_CFG_DATA_REC &stRec, const char *szFile,
                    CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTransNo = CFG_TRANS_NONE;
    CFG_AllocMsgTransID(pstLocal, &uiTransNo);
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    if (uint32_t uiRet = CFG_CreateSubTransMsgContext(pstTrans, stRec.usStep, uiTransNo, STEP_MS, &pstSub, pstLocal))
        return Fail(uiRet, "CreateSubTrans");
    const uint32_t uiRet =
        CFG_SendSaveDCNConfigMsg(pstTrans->usAppSessionId, uiTransNo, stRec.szTmpDir, szFile, pstLocal);
    if (uiRet)
        CFG_DestroySubTransMsgContext(pstSub, uiRet, pstLocal);
    return uiRet;
}

uint32_t AskToDelete(CFG_APP_TRANS_CTX *pstTrans, const CFG_DELETE_CFG_DATA_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    struct {
        uint32_t uiBoardId;
        char szFile[256];
    } stDelete{stRec.uiBoardId, ""};
    static_assert(sizeof(stDelete) == 260);
    CopyText(stDelete.szFile, stRec.szTmpFile);
    return CFG_StartInnerStep(
        pstTrans, stRec.usStep, STEP_MS,
        {CFG_ATOM_ACTION, CFG_CLASS_DELETE_BOARD_DATA, &stDelete, sizeof(stDelete), DELETE_FIELDS, 0}, pstLocal);
}

// The step after this one; 0: the operation is over.
uint16_t NextStep(CFG_APP_TRANS_CTX *pstTrans, CFG_DELETE_CFG_DATA_REC *pstRec, uint32_t *puiRet,
                  CFG_LOCAL_DATA *pstLocal)
{
    const bool bDat = CFG_DefCfgFileIsDat(pstLocal);
    switch (*puiRet ? 0 : pstRec->usStep) {
    case CFG_DELDATA_STEP_SAVE_DEVICE:
        return CFG_DELDATA_STEP_SAVE_TEXT;
    case CFG_DELDATA_STEP_SAVE_TEXT:
        if (!bDat)
            return CFG_DELDATA_STEP_SAVE_DB;
        *puiRet = CFG_DeleteConfigMakeStartupFile(pstTrans, pstRec, pstLocal);
        return *puiRet ? 0 : CFG_DELDATA_STEP_DELETE;
    case CFG_DELDATA_STEP_SAVE_DB:
        *puiRet = CFG_DeleteDbMakeMixDatFile(pstTrans, pstRec, pstLocal);
        return *puiRet ? 0 : CFG_DELDATA_STEP_DELETE;
    default:
        return 0;
    }
}

// ---- The end

void RaiseAlarm(const CFG_DELETE_CFG_DATA_REC &stRec, uint32_t uiVrID, const QEB_HARD_INFO &stHard,
                CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_DefCfgFileIsDat(pstLocal))
        return RaiseDeletedAlarm(uiVrID, pstLocal);
    if (!(stRec.uiFlags & CFG_DELDATA_ALARM))
        return;
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    Report(SSP_EventLog(pstLocal->ThisCid, CFG_LOG_DATABASE_DELETED, "\n"), "SSP_EventLog");
    Report(SSP_Alarm(pstLocal->ThisCid, CFG_ALARM_RAISE, 1, &stNow, CFG_ALARM_DBMS_DELETE_BOARD, 0, 0, "%u%u",
                     stHard.usChassisId, stRec.uiBoardId),
           "SSP_Alarm");
    CFG_ACTIVE_ALARM stAlarm{};
    CFG_SetActiveAlarmVal(&stAlarm, 0, 0, static_cast<uint16_t>(stRec.uiBoardId), stHard.usChassisId,
                          CFG_ALARM_DBMS_DELETE_BOARD, 1);
    Report(CFG_ActiveAlarmAdd(&stAlarm, &stNow, 1, pstLocal), "ActiveAlarmAdd");
}

// What the last step said about the failure goes on to the requester.
void TakeFirstInfoCode(const DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    const CFGI_INFOCODE_ITEM *pstItem = CMF_GetInfoCodeNum(pstRsp) ? CMF_GetInfoCodeHandle(pstRsp, 0) : nullptr;
    CMF_INFOCODE_MANAGER *pstMng = CMF_LOCATION_GetInfoCodeManager(pstLocal);
    if (!pstItem || !pstMng)
        return;
    const uint32_t uiSize = sizeof(*pstItem) + pstItem->usParaLen;
    auto *pucCopy = NewBlock<uint8_t>(pstLocal, uiSize);
    if (!pucCopy)
        return;
    memcpy(pucCopy, pstItem, uiSize);
    if (CMF_InfoCodeManager_PushItem(pstMng, reinterpret_cast<CFGI_INFOCODE_ITEM *>(pucCopy), pstLocal))
        FreeBlock(pucCopy);
}

void Answer(const CFG_WAIT_MSG_BUF &stContext, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    const Msg request(CFG_CopyRelMsg(stContext.pMsg));
    CMF_ATOM *pstAtom = nullptr;
    if (!request || CMF_GetNextAtom(request.get(), &pstAtom)) {
        Fail(CFG_ERR_CREATE_RSP_FAILED, "ActionAtom");
        return;
    }
    DMS_MSG *pstRsp = CFG_CreateActionRspMsgTakeInfoCode(request.get(), pstAtom, uiRet, pstLocal);
    if (!pstRsp) {
        Fail(CFG_ERR_CREATE_RSP_FAILED, "ActionRsp");
        return;
    }
    Report(CFG_SendAppcfgiMsg(CFG_CommMsgRecvIdGet(pstRsp), pstRsp, pstLocal), "SendAppcfgi");
}

// The standby hears of the deletion, and the notify ends the operation.
uint32_t BackUpDeletion(const CFG_DELETE_CFG_DATA_REC &stRec, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstCopy = NewBlock<CFG_DELETE_CFG_DATA_REC>(pstLocal);
    if (!pstCopy)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstDelTransBackup");
    *pstCopy = stRec;
    pstCopy->stRequest = RequestKey(*pstContext);
    return AskStandby(CFG_BAKEVT_DELETE_DATA, Block<void>(pstCopy), *pstContext, pstLocal);
}

} // namespace

uint32_t CFG_ActionDeleteConfigData(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstAtom || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "DeleteConfigData");
    CFG_DELETE_DATA_REQ stData;
    if (uint32_t uiRet = ReadRecord(pstAtom, stData))
        return uiRet;
    if (const uint32_t uiLocked = PDT_GetLockSaveCfgFlag ? PDT_GetLockSaveCfgFlag() : 0) {
        CFG_DEBUG(" CFG_ActionDeleteConfigData Upgrade Lock Save. uiRet :0x%x\r\n", uiLocked);
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_UPGRADE);
        return Fail(CFG_ERR_SYSTEM_ON_ISSU, "SaveLock");
    }
    if (CFG_DB_STATE_REC *pstState = CFG_GetDbStateByBoardId(stData.uiBoardId, pstLocal)) {
        if (pstState->uiKind == CFG_DELDATA_DELETE || pstState->uiKind == stData.uiKind)
            return CFG_ReDeleteConfigData(pstState, pstReq, pstAtom, pstLocal, ppstRsp);
        CFG_DeleteDbStateByBoardId(stData.uiBoardId, pstLocal);
    }
    if (stData.uiKind == CFG_DELDATA_NEW_STARTUP && pstLocal->DbmsState != CFG_PARTNER_DATA_READY) {
        CFG_AddSysBusyInfoCodeParas(pstLocal, BUSY_FIRST_BUILDRUN);
        return Fail(CFG_ERR_RESERVEDD, "FIRST_BUILDRUN");
    }
    if (uint32_t uiRet = CFG_ActionDeleteConfigDataProc(pstReq, &stData, pstLocal))
        return Fail(uiRet, "DeleteConfigData");
    CMF_FreeMsg(std::exchange(*ppstRsp, nullptr)); // the answer comes at the end
    return CFG_OK;
}

uint32_t CFG_ActionDeleteDataBase(DMS_MSG *, CMF_ATOM *, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    return Report(SSP_EventLog(pstLocal->ThisCid, CFG_LOG_DATABASE_DELETED, "\n"), "SSP_EventLog");
}

uint32_t CFG_ActionDeleteConfigDataProc(DMS_MSG *pstReq, const CFG_DELETE_DATA_REQ *pstData, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    DomainId stDomain{};
    if (uint32_t uiRet = GetSessionDomain(usSessionId, stDomain, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CheckSession(usSessionId, stDomain, pstLocal))
        return uiRet;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (uint32_t uiRet = CFG_GetAppQueueID(stDomain.uiLrID, stDomain.uiVrID, pstLocal, &usQueueId))
        return Fail(uiRet, "GetAppQueue");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_InsertAppMsg2Queue(pstReq, pstLocal, usQueueId, QUEUE_MS, 0, &pstContext))
        return Fail(uiRet, "InsertAppMsg");
    CFG_AllocMsgTransID(pstLocal, &pstContext->uiTransNo);

    uint32_t uiRet = Reserve(usSessionId, stDomain, pstData->uiFlags, pstLocal);
    if (uiRet == CFG_OK) {
        // The timer first: once the operation runs, it can't be taken back.
        uiRet = StartSigns(*pstContext, pstLocal);
        if (uiRet)
            Fail(uiRet, "RelTimerStart");
        else if ((uiRet = CFG_DeleteConfigDataProc(pstContext, pstData, pstLocal)))
            StopSigns(pstLocal);
        if (uiRet && !(pstData->uiFlags & CFG_DELDATA_NO_LOCK))
            CFG_UnLock(stDomain.uiLrID, stDomain.uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    }
    if (uiRet)
        CFG_DeleteMsgFromAppQueue(stDomain.uiLrID, stDomain.uiVrID, pstLocal, pstContext);
    return uiRet;
}

uint32_t CFG_DeleteConfigDataProc(CFG_WAIT_MSG_BUF *pstContext, const CFG_DELETE_DATA_REQ *pstData,
                                  CFG_LOCAL_DATA *pstLocal)
{
    CFG_DELETE_CFG_DATA_REC stRec{};
    stRec.uiBoardId = pstData->uiBoardId;
    stRec.uiKind = pstData->uiKind;
    stRec.uiBoardTag = pstData->uiBoardTag;
    stRec.uiFlags = pstData->uiFlags;
    stRec.uiTransNo = pstContext->uiTransNo;
    stRec.usStep = CFG_DELDATA_STEP_DELETE;
    if (stRec.uiKind == CFG_DELDATA_NEW_STARTUP) {
        stRec.usStep = CFG_DELDATA_STEP_SAVE_DEVICE;
        if (uint32_t uiRet = CMF_GetTimestampDir(stRec.szTmpDir, sizeof(stRec.szTmpDir)))
            return Fail(uiRet, "TimestampDir");
        if (const size_t ulLen = strlen(stRec.szTmpDir); ulLen && stRec.szTmpDir[ulLen - 1] == '/')
            stRec.szTmpDir[ulLen - 1] = '\0'; // the archive of the folder is called after it
        if (uint32_t uiRet = CopyText(stRec.szTmpFile, In(stRec.szTmpDir, CFG_FILE_DAT).c_str()))
            return Fail(uiRet, "TmpFile");
    } else if (stRec.uiKind != CFG_DELDATA_DELETE) {
        return Fail(CFG_ERR_PARA_INVALID, "DeleteKind");
    }
    uint32_t uiTransNo = CFG_TRANS_NONE;
    CFG_AllocMsgTransID(pstLocal, &uiTransNo);
    CFG_APP_TRANS_CTX *pstTrans = nullptr;
    uint32_t uiRet = CFG_CreateAppTransMsgContext(pstContext->pMsg, pstContext->usSessionId, uiTransNo,
                                                  CFG_APP_TRANS_DELCONFIGDATA, &pstTrans, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_DeleteConfigDataTransProc(pstTrans->usAppSessionId, pstTrans, uiTransNo, &stRec, pstLocal);
    if (uiRet && *stRec.szTmpDir)
        CMF_DeleteDir(stRec.szTmpDir);
    return uiRet ? Fail(uiRet, "DeleteConfigTrans") : CFG_OK;
}

uint32_t CFG_DeleteConfigDataTransProc(uint16_t usSessionId, CFG_APP_TRANS_CTX *pstTrans, uint32_t uiTransNo,
                                       CFG_DELETE_CFG_DATA_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_ERR_MALLOC_FAILED;
    if (auto *pstOwn = NewBlock<CFG_DELETE_CFG_DATA_REC>(pstLocal)) {
        *pstOwn = *pstRec;
        pstTrans->ullUserData = reinterpret_cast<uint64_t>(pstOwn);
        pstTrans->pfnDestroy = CFG_AppTransDeleteConfigDataFree;
        uiRet = CFG_AppTransSchduler(usSessionId, uiTransNo, CFG_APP_EVT_START, CFG_OK, nullptr, pstLocal);
    }
    if (uiRet)
        CFG_DestoryAppTransMsgContext(pstTrans, CFG_ERR_PARA_INVALID, pstLocal);
    return uiRet;
}

void CFG_AppTransDeleteConfigDataFree(void *pvRec, CFG_LOCAL_DATA *)
{
    FreeBlock(pvRec);
}

uint32_t CFG_DeleteConfigDataStart(CFG_APP_TRANS_CTX *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstRec = reinterpret_cast<const CFG_DELETE_CFG_DATA_REC *>(pstTrans->ullUserData);
    uint32_t uiRet = CFG_ERR_PARA_INVALID;
    switch (pstRec ? pstRec->usStep : 0) {
    case CFG_DELDATA_STEP_DELETE:
        uiRet = AskToDelete(pstTrans, *pstRec, pstLocal);
        break;
    case CFG_DELDATA_STEP_SAVE_DEVICE:
        uiRet = AskForFile(pstTrans, *pstRec, CFG_FILE_INNER, pstLocal);
        break;
    case CFG_DELDATA_STEP_SAVE_TEXT:
        uiRet = AskForFile(pstTrans, *pstRec, CFG_FILE_TEXT, pstLocal);
        break;
    case CFG_DELDATA_STEP_SAVE_DB:
        CFG_UpdateDBDiffVerifyCode(pstLocal->uiLrID, 0, 0, pstLocal);
        uiRet = AskForFile(pstTrans, *pstRec, DB_FILE, pstLocal);
        break;
    }
    return uiRet ? Fail(uiRet, "DeleteConfig") : CFG_OK;
}

uint32_t CFG_DeleteConfigDataFinish(CFG_APP_TRANS_CTX *pstTrans, uint32_t uiRet, DMS_MSG **ppstRsp,
                                    CFG_LOCAL_DATA *pstLocal)
{
    auto *pstRec = reinterpret_cast<CFG_DELETE_CFG_DATA_REC *>(pstTrans->ullUserData);
    if (!pstRec) {
        CFG_DestoryAppTransMsgContext(pstTrans, uiRet, pstLocal);
        return Fail(CFG_ERR_PARA_INVALID, "DeleteRec");
    }
    CFG_WAIT_MSG_BUF *pstContext = CFG_GetAppMsgContextDetached(pstTrans->usAppSessionId, pstRec->uiTransNo,
                                                                pstTrans->uiLrId, pstTrans->uiVrId, pstLocal);
    if (!pstContext) { // nobody waits any more: leave nothing behind
        CFG_UnLock(pstTrans->uiLrId, pstTrans->uiVrId, pstTrans->usAppSessionId, CFG_UNLOCK_PLAIN, pstLocal);
        StopSigns(pstLocal);
        if (*pstRec->szTmpDir)
            CMF_DeleteDir(pstRec->szTmpDir);
        CFG_DestoryAppTransMsgContext(pstTrans, uiRet, pstLocal);
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "DeleteContext");
    }
    if (const uint16_t usNext = NextStep(pstTrans, pstRec, &uiRet, pstLocal)) {
        pstRec->usStep = usNext;
        uiRet = CFG_DeleteConfigDataStart(pstTrans, pstLocal);
        if (uiRet == CFG_OK)
            return CFG_OK;
    }
    if (uiRet)
        Fail(uiRet, "DelCfgFail");
    CFG_DeleteConfigDataEnd(pstRec, pstContext, uiRet, ppstRsp, pstLocal);
    CFG_DestoryAppTransMsgContext(pstTrans, uiRet, pstLocal);
    return uiRet;
}

uint32_t CFG_SendSaveDCNConfigMsg(uint16_t usSessionId, uint32_t uiTransNo, const char *szDir, const char *szFile,
                                  CFG_LOCAL_DATA *pstLocal)
{
    DomainId stDomain{};
    if (uint32_t uiRet = GetSessionDomain(usSessionId, stDomain, pstLocal))
        return uiRet;
    CFG_SAVE_DCN_BLOCK stBlock{};
    stBlock.usType = CFG_BLOCK_SAVE;
    stBlock.usLen = sizeof(stBlock) - sizeof(CFG_CFGI_BLOCK);
    stBlock.uiLrID = stDomain.uiLrID;
    stBlock.uiVrID = pstLocal->uiVsMode ? stDomain.uiVrID : 0xFFFFFFFF;
    stBlock.uiKind = CFG_SAVE_KIND_DCN;
    if (uint32_t uiRet = CopyText(stBlock.szPath, In(szDir, szFile).c_str()))
        return Fail(uiRet, "SavePath");
    DMS_MSG *pstMsg = CFG_MsgAlloc(&pstLocal->ThisCid, uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, sizeof(stBlock));
    if (!pstMsg)
        return Fail(CFG_ERR_MALLOC_FAILED, "SaveMsg");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    stHead.ucMsgType = CFG_CFGI_SAVE;
    stHead.usSessionId = usSessionId;
    stHead.uiSenderId = pstLocal->ThisCid;
    stHead.usBlockNum = 1;
    stHead.usTransType = 0xC0;
    stHead.usDataLen = sizeof(stBlock);
    memcpy(&stHead + 1, &stBlock, sizeof(stBlock));
    return Report(CFG_MsgSend(pstLocal->uiDbmsCid, pstMsg, pstLocal), "MsgSend");
}

uint32_t CFG_SaveDCNConfigFileRspProc(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SUB_TRANS_CTX *pstSub = nullptr;
    if (CFG_GetSubTransMsgContextByTransId(MsgTransNo(pstRsp), &pstSub, pstLocal) || !pstSub) {
        CFG_DEBUG("Drop An Unfound savedcnrsp. TransId = %u", MsgTransNo(pstRsp));
        return CFG_OK;
    }
    const uint32_t uiRet =
        CFG_SubTransSchduler(pstSub, CFG_SUB_EVT_FINISH, CFG_GetCfgiMsgRst(pstRsp), nullptr, pstLocal);
    return uiRet ? Fail(uiRet, "SubTrans") : CFG_OK;
}

// ---- The new startup file

uint32_t CFG_DeleteConfigMakeStartupFile(CFG_APP_TRANS_CTX *pstTrans, CFG_DELETE_CFG_DATA_REC *pstRec,
                                         CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t NEW_FILE = 16;
    char szNext[256] = "";
    if (CFG_GetNextStartupFile(pstTrans->uiLrId, pstTrans->uiVrId, szNext, pstLocal) || !*szNext)
        CopyText(szNext, CFG_FILE_DAT);
    const char *szDir = pstRec->szTmpDir;
    const std::string target = In(szDir, szNext);
    uint32_t uiRet = CFG_ERR_FILENAME_INVALID;
    if (CFG_IsCfgFile(szNext, pstLocal)) {
        uiRet = strcmp(szNext, CFG_FILE_TEXT) == 0
                    ? CFG_OK
                    : CFG_MoveFileRobust(In(szDir, CFG_FILE_TEXT).c_str(), target.c_str(), 1, pstLocal);
    } else if (CFG_IsZipFile(szNext, pstLocal)) {
        uiRet = ZipText(szDir, szNext, target, pstLocal);
    } else if (CFG_IsDatFile(szNext, pstLocal)) {
        if (const int32_t iFile = CMF_KEL_VFS_Create(In(szDir, CFG_FILE_DATABASE).c_str(), NEW_FILE); iFile < 0)
            return Fail(static_cast<uint32_t>(iFile), "KEL_VFS_Create");
        else
            KEL_VFS_Close(iFile);
        uiRet = PackFolder(*pstTrans, szDir, target.c_str(), pstLocal);
    }
    // The request to delete names the file as it is called now.
    if (uiRet == CFG_OK)
        uiRet = CopyText(pstRec->szTmpFile, target.c_str());
    return uiRet ? Fail(uiRet, "MakeStartupFile") : CFG_OK;
}

uint32_t CFG_DeleteDbMakeMixDatFile(CFG_APP_TRANS_CTX *pstTrans, CFG_DELETE_CFG_DATA_REC *pstRec,
                                    CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_DeleteDbMakeMixIni(pstRec->szTmpDir, pstLocal))
        return uiRet;
    return PackFolder(*pstTrans, pstRec->szTmpDir, pstRec->szTmpFile, pstLocal);
}

uint32_t CFG_DeleteDbMakeMixIni(const char *szDir, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t WRITE = 0x1C;
    const bool bInitialises = pstLocal->stSession.stConfigInit.uiState == CFG_INITALL_RUNNING;
    const std::string text =
        std::string("[retore type information]\r\nrestore_type =\"") + (bInitialises ? "MIXINI" : "MIX") +
        "\"\r\n\r\n[config file list]\r\nconfig_file_cnt = 3\r\nconfig_file_0 = \"" + CFG_FILE_INNER +
        "\"\r\nconfig_file_1 = \"" + CFG_FILE_TEXT + "\"\r\nconfig_file_2 = \"" + DB_FILE + "\"\r\n";
    const int32_t iFile = CMF_FOpen(In(szDir, INI_FILE).c_str(), WRITE, pstLocal->stHead.pvMem, PLT_MODE_OPEN_FOLDER);
    if (iFile < 0)
        return Fail(ERR_NO_FILE, "OpenIni");
    const int32_t iWritten = CMF_FWriteBuf(iFile, text.data(), static_cast<uint32_t>(text.size()));
    const uint32_t uiClosed = CMF_FClose(iFile);
    if (iWritten != static_cast<int32_t>(text.size()))
        return Fail(PLT_ERR_SHORT_WRITE, "WriteInvalid");
    return uiClosed ? Fail(uiClosed, "CloseIni") : CFG_OK;
}

// ---- The end

void CFG_DeleteConfigDataEnd(CFG_DELETE_CFG_DATA_REC *pstRec, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiRet,
                             DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    CFG_UnLock(pstContext->uiLrId, pstContext->uiVrId, pstContext->usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    if (uiRet == CFG_OK && (pstRec->uiFlags & CFG_DELDATA_NO_STATE)) {
        Note("NOSETDBSTATE");
    } else if (uiRet == CFG_OK) {
        uiRet = CFG_DeleteConfigDataSuccessProc(pstRec, pstContext, pstLocal);
        const bool bOwnMatter = pstRec->uiKind == CFG_DELDATA_DELETE && !CFG_DefCfgFileIsDat(pstLocal);
        if (uiRet == CFG_OK && !bOwnMatter) {
            uiRet = BackUpDeletion(*pstRec, pstContext, pstLocal);
            if (uiRet == CFG_OK)
                return; // its notify goes on
        }
    }
    CFG_DeleteConfigDataEndProc(pstRec, pstContext, uiRet, ppstRsp, pstLocal);
}

void CFG_DeleteConfigDataEndProc(CFG_DELETE_CFG_DATA_REC *pstRec, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiRet,
                                 DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec || !pstContext) {
        Fail(CFG_ERR_PARA_NULLPTR, "DeleteEnd");
        return;
    }
    if (pstRec->uiKind == CFG_DELDATA_NEW_STARTUP && *pstRec->szTmpDir)
        CMF_DeleteDir(pstRec->szTmpDir);
    QEB_HARD_INFO stHard{};
    Report(QEB_GetHard_Info(&stHard), "DEVINFOERR");
    const DomainId stDomain{pstContext->uiLrId, pstContext->uiVrId};
    if (uiRet == CFG_OK)
        RaiseAlarm(*pstRec, stDomain.uiVrID, stHard, pstLocal);
    else if (uint32_t uiSaveRet = CFG_DeleteConfigDataFailedProc(pstRec, stDomain.uiLrID, stDomain.uiVrID, pstLocal))
        Fail(uiSaveRet, "DeleteFailed");
    StopSigns(pstLocal);
    if (uiRet && ppstRsp && *ppstRsp)
        TakeFirstInfoCode(*ppstRsp, pstLocal);
    Answer(*pstContext, uiRet, pstLocal);
    CFG_DeleteMsgFromAppQueue(stDomain.uiLrID, stDomain.uiVrID, pstLocal, pstContext);
}

uint32_t CFG_ActionDeleteConfigDataTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    const auto usSessionId = static_cast<uint16_t>(pstPara->ullOwner >> 32);
    const CFG_WAIT_MSG_BUF *pstContext =
        CFG_GetAppMsgContext(usSessionId, static_cast<uint32_t>(pstPara->ullOwner), pstLocal);
    if (!pstContext)
        return Fail(CFG_ERR_PARA_INVALID, "DeleteContext");
    const Msg request(CFG_CopyRelMsg(pstContext->pMsg));
    DMS_MSG *pstRsp = nullptr;
    if (!request || CMF_CreateOneMsgEx(request.get(), pstLocal->ThisCid, CFG_MSGTRANS_TYPE_MID_RSP, &pstRsp) || !pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "MidRsp");
    Note("ActDelDbTimeout", usSessionId);
    return Report(CFG_SendAppcfgiMsg(CFG_CommMsgSendIdGet(request.get()), pstRsp, pstLocal), "SendAppcfgi");
}
