/*
 * Brings the component's settings back from the application database once that is ready. The
 * notification's handler runs the whole restore and sends its result back, and the restore goes
 * through a table of classes in a fixed order. For each class a select is opened, and its rows are
 * handed one by one to the class's function. Virtual systems known only to the startup database
 * are created before that, and leftover files are removed after it. The remaining functions read
 * single records, carry over the stopped state and clear checkpoint folders whose virtual system
 * is gone.
 */
#include "restore/class_restore.h"

#include "checkpoint/automatic/automatic_schedule.h"
#include "checkpoint/checkpoint_folder.h"
#include "debug/alarm/health_record.h"
#include "debug/log_id.h"
#include "file/configuration_file.h"
#include "file/local_backup/local_backup.h"
#include "file/local_backup/local_backup_file.h"
#include "file/operation/operation_file.h"
#include "file/save/automatic_save.h"
#include "file/server/backup_server.h"
#include "file/server/periodic_backup.h"
#include "file/startup/startup_file.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/message/message.h"
#include "frame/peer/access_limit.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/named_timer.h"
#include "ha/partner.h"
#include "platform/system/startup.h"
#include "query/own_class.h"
#include "restore/dcn.h"
#include "restore/domain_record.h"
#include "restore/source/chain.h"
#include "restore/source/statistics.h"
#include "session/lock/system_lock.h"
#include "session/new_session.h"
#include "vs/description.h"
#include "vs/held_file.h"
#include "vs/home_folder.h"
#include "vs/life_cycle.h"
#include "vs/reset.h"
#include "vs/shared_setting.h"
#include "vs/system_start.h"
#include "vs/waiting_files.h"

namespace
{

constexpr uint16_t BLOCK_RESULT = 12;
constexpr char CKP_FOLDERS[] = "data/lr/checkpoint/";

// Fits the lock's function, which wants a typed record, to the untyped signature that the table
// calls for.
uint32_t RestoreNameLock(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_RestoreUserNameLock(static_cast<const CFG_USERNAME_LOCK_REC *>(pvRec), pstLocal);
}

uint32_t AppDatabase(uint32_t &uiDbId)
{
    return Report(QEB_GetEnvValue(CFG_ENV_APPDB_ID, &uiDbId), "GetEnv");
}

// Appends at usNum, so stConds must start out zeroed. The value is stored with the size of its
// type, so a 32-bit column needs a 32-bit argument; the caller also has to stay within the arrays.
template <class T> void AddCondition(CMF_DB_CONDS &stConds, uint8_t ucField, T value)
{
    CMF_DB_COND &stCond = stConds.astCond[stConds.usNum++];
    stCond.ucFieldId = ucField;
    memcpy(stCond.aucValue, &value, sizeof(value));
}

// Keeps a select open for as long as the object lives, so that it is ended on every return path.
// Copying is forbidden because two copies would end the same select twice. Id() has a meaning only
// when Result() is CFG_OK.
class Select
{
public:
    Select(uint32_t uiDbId, uint16_t usTblId)
    {
        const CMF_DB_FIELDS stFields{PLT_DB_ALL_FIELDS, {}};
        uiResult = CMF_DBBeginSelect(uiDbId, usTblId, nullptr, &stFields, &uiSelect);
    }
    ~Select()
    {
        // A select that never began must not be ended.
        if (uiResult == CFG_OK)
            CMF_DBEndSelect(uiSelect);
    }
    Select(const Select &) = delete;
    Select &operator=(const Select &) = delete;
    uint32_t Result() const { return uiResult; }
    uint32_t Id() const { return uiSelect; }

private:
    uint32_t uiSelect = 0, uiResult;
};

// As its operator wants it.
uint32_t ReadIsStopped(uint32_t uiLrID, uint32_t uiVrID, bool &bStopped)
{
    enum Field : uint8_t { VS = 0, LOGICAL_SYSTEM = 2 };
    // Identifier 0 has no container to look up. Here and on a failed read bStopped keeps its
    // value, so callers set it to false beforehand.
    if (!uiVrID)
        return CFG_OK;
    CMF_DB_CONDS stConds{};
    AddCondition(stConds, LOGICAL_SYSTEM, uiLrID);
    AddCondition(stConds, VS, uiVrID);
    CMF_VS_CONTAINER stVs{};
    if (uint32_t uiRet = CFG_GetRecordFromAppDB(CFG_CLASS_VS_CONTAINER, &stConds, &stVs, sizeof(stVs), 1))
        return Fail(uiRet, "VsContainer");
    bStopped = stVs.uiStatus == CFG_VS_STOPPED;
    return CFG_OK;
}

// Creates a virtual system that exists only in the database that the logical system came from.
uint32_t CreateVs(const CMF_VS_REC &stVs, uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal)
{
    CMF_VS_CONTAINER stContainer{.uiVsId = stVs.uiVsId, .uiMode = CFG_VS_MODE_DETACHED, .uiLsId = uiLrID};
    // Copies one byte less than the field holds. The last byte keeps its zero from the
    // initialisation, so even a name that fills the field is terminated.
    memcpy(stContainer.acName, stVs.acName, sizeof(stContainer.acName) - 1);
    if (uint32_t uiRet = CFG_VsCreate(&stContainer, CFG_VS_EVT_RESTORE, pstLocal)) {
        CFG_DEBUG("The vs[id = %d, name = %s] create failed.Contine to process next vs.\r\n", stVs.uiVsId,
                  stContainer.acName);
        return uiRet;
    }
    const uint32_t uiRet = CFG_VsPrepareRestoreFromDatFile(uiLrID, stVs.uiVsId, pstLocal);
    if (uiRet)
        CFG_DEBUG("The vs[id = %d, name = %s] prepare for restore dat failed.Contine to process next vs.\r\n",
                  stVs.uiVsId, stContainer.acName);
    else
        CFG_DEBUG("Restore one vs. Vrid = %u. \r\n", stVs.uiVsId);
    return uiRet;
}

// Only when all containers are known does a folder without one belong to a deleted virtual system.
bool KnowsAllVs(uint32_t uiDbId, uint32_t uiRestoreRet, const CFG_VR_CTRL_CB &stVrCb)
{
    uint32_t uiNum = 0;
    // The answer allows files to be deleted, so doubt counts as no: a failed restore, a logical
    // system still building its configuration, a failed count and an empty table all give false.
    return uiRestoreRet == CFG_OK && stVrCb.LsState != CFG_LS_BUILDRUN &&
           CMF_DBGetRecNum(uiDbId, CMF_GetTabIdByClassId(CFG_CLASS_VS_CONTAINER), nullptr, &uiNum) == CFG_OK && uiNum;
}

void CleanUp(CFG_LOCAL_DATA *pstLocal)
{
    CFG_ConfigRestoreFileClearIneffect(pstLocal);
    CMF_DeleteAllTmpBackUpFile(pstLocal);
    CFG_DeleteTmpFtpDir(pstLocal);
    CFG_DeleteTmpZftpDir(pstLocal);
    CFG_AutoBakLoc_Init(pstLocal);
    // The rights of checkpoint files are set on the active board only, while the cleaning above is
    // done on both.
    if (IsActiveBoard(pstLocal))
        CFG_ChmodCkpFile(pstLocal);
}

} // namespace

// Later classes may rely on earlier ones: virtual systems come before their settings.
const CFG_CLASS_RESTORE_ENTRY g_astCfgRestoreTypeFuncTbl[21] = {
    {CFG_CLASS_VS_CONTAINER, 48, CFG_RestoreVsContainerOnAppDbReadyNtf},
    {CFG_CLASS_VS_SYSTEM, 40, CFG_RestoreVsSystemOnAppDbReadyNtf},
    {CFG_CLASS_AUTO_SAVE, 26, CFG_AutoSaveRestore},
    {CFG_CLASS_CFG_START, 6, CFG_RestorevCfgStartOnAppDbReadyNtf},
    {CFG_CLASS_CFG_MARK, 4, nullptr},
    {CFG_CLASS_BACKUP_SERVER, 638, CFG_BackupServerRestore},
    {CFG_CLASS_SYSNAME, 2079, CFG_SystemNameRestore},
    {CFG_CLASS_CONFIG_POLICY, 132, CFG_ConfigPolicyRestore},
    {CFG_CLASS_LOCK_SYSTEM, 45, CFG_LockSystemRestore},
    {CFG_CLASS_BACKUP_SERVER_CYCLE, 10, CFG_RestoreBackupServer},
    {CFG_CLASS_COMP_DEPLOY, 36, CFG_RestoreParallelComp},
    {CFG_CLASS_AUTO_BACKUP_LOCAL, 46, CFG_AutoBakLoc_Restore},
    {CFG_CLASS_AUTO_CHECKPOINT, 7, CFG_CycleCkp_CfgRestore},
    {CFG_CLASS_DATA_CHECK_POLICY, 11, CFG_AddOneDataCheckPolicy},
    {CFG_CLASS_ACCESS_CPU_LIMIT, 24, CFG_RestoreAccessOperCpuLimitPolicy},
    {CFG_CLASS_USER_LOCK_CFG, 266, RestoreNameLock},
    {CFG_CLASS_ECM_FORWARD_RULE_EX, 20, CFG_RestoreEcmRuleEx},
    {CFG_CLASS_PADS_SWITCH, 4, CFG_RestoreVPadsSwitch},
    {CFG_CLASS_PADS_APP_SWITCH, 8, CFG_RestoreVPadsAppSwitch},
    {CFG_CLASS_CHECKPOINT_SWITCH, 8, CFG_CkPointSW_CfgRestore},
    {0, 0, nullptr},
};

// Answers the sender with the restore's result inside the message. The return value tells only
// whether the answer could be built, so a failed restore is still reported through a normal
// response.
uint32_t CFG_AppDbReadyNotifyMsgProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "AppDbReady");
    const uint32_t uiResult = CFG_ProcAppDbReadyNotify(pstLocal);
    DMS_MSG *pstNew = nullptr;
    uint32_t uiRet = CMF_CreateOneMsgEx(pstMsg, CFG_CommMsgRecvIdGet(pstMsg), CFG_MSGTRANS_TYPE_TER_RSP, &pstNew);
    // Holds the new message from here on, so a failure while adding the result frees it.
    Msg pstRsp(pstNew);
    if (uiRet == CFG_OK)
        uiRet = CMF_AddBlock(pstNew, BLOCK_RESULT, sizeof(uiResult), &uiResult);
    if (uiRet) {
        CFG_DEBUG("CFG ERROR: func=[%s] line=[%d] ErrorCode = [0x%x], \r\n", __func__, __LINE__, uiRet);
        return uiRet;
    }
    // The answer goes to whoever sent the notification.
    CFG_CommMsgRecvIdSet(pstNew, CFG_CommMsgSendIdGet(pstMsg));
    *ppstRsp = pstRsp.release();
    // The timer is a side matter: its result is only noted, and the response is already with the
    // caller.
    if (IsActiveBoard(pstLocal))
        Note("Ret4CkpTm", CFG_StartDelCrapCkpTimer(pstLocal));
    CFG_AppdbReadyNotifyFin_HOOK(pstLocal);
    return CFG_OK;
}

// Fails only when the control block or the database identifier cannot be had. A class that cannot
// be restored is noted and passed over, and the result is still CFG_OK.
uint32_t CFG_ProcAppDbReadyNotify(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = pstLocal->uiLrID;
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(uiLrID, 0, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetLrCtrl");
    // These virtual systems have to be created before the loop below, which restores settings that
    // belong to them.
    if (pstVrCb->DatStart == 1 && CFG_IsDatFile(pstVrCb->LsStartupFile, pstLocal) && IsActiveBoard(pstLocal))
        CFG_VsRestoreAfterLsStartByDat(uiLrID, pstLocal);
    uint32_t uiDbId = CFG_DB_NONE;
    if (uint32_t uiRet = AppDatabase(uiDbId))
        return uiRet;

    bool bAllVs = false;
    for (const CFG_CLASS_RESTORE_ENTRY &stClass : g_astCfgRestoreTypeFuncTbl) {
        // The entry with class 0 closes the table.
        if (!stClass.uiClassId)
            break;
        const uint32_t uiRet = CFG_RestoreDataOnAppDbReadyNtf(uiDbId, stClass.uiClassId, pstLocal);
        if (uiRet)
            Fail(uiRet, "RestoreFail");
        // Worked out while the result of the container class is at hand, since uiRet belongs to
        // the next class in the following round. The deletion itself waits until all classes are
        // through.
        if (stClass.uiClassId == CFG_CLASS_VS_CONTAINER)
            bAllVs = KnowsAllVs(uiDbId, uiRet, *pstVrCb);
    }
    // CFG_VsCfg2DBPrepareRestoreAfterLsStart does nothing once this is cleared, so clearing it
    // before the loop would take that step away from the classes.
    pstLocal->isCfg2dbRestore = 0; // from now on they have more than was translated
    Report(CFG_RestoreDataOnAppDbReadyNtf_HOOK(uiDbId, pstLocal), "RestoreHook");
    CFG_VsHomeDirCreateForAllVs(pstLocal);
    NoteWaitingFilesAtStartEnd(pstLocal);
    // Without certain knowledge of all virtual systems, the files of one that merely failed to
    // load would be lost here.
    if (bAllVs)
        DeleteFilesOfAbsentVs(pstLocal);
    CleanUp(pstLocal);
    return CFG_OK;
}

// Reads the number of rows first and opens no select for an empty table. That number also tells
// CFG_RestoreClassData how often to fetch.
uint32_t CFG_RestoreDataOnAppDbReadyNtf(uint32_t uiDbId, uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usTblId = CMF_GetTabIdByClassId(uiClassId);
    CMF_DB_TBLINFO stInfo{};
    if (uint32_t uiRet = CMF_DBGetTblInfo(uiDbId, usTblId, &stInfo))
        return Fail(uiRet, "DBGetTblInfo");
    if (!stInfo.uiActRec)
        return CFG_OK;
    // Stays open until CFG_RestoreClassData has returned, as the rows are fetched there through
    // its identifier.
    const Select select(uiDbId, usTblId);
    if (select.Result())
        return Fail(select.Result(), "DBBeginSelect");
    return CFG_RestoreClassData(select.Id(), stInfo.uiActRec, uiClassId, pstLocal);
}

// Expects an open select and the number of rows to fetch from it. The first row that cannot be
// fetched, has another length or is refused by its function ends the class, and the rows before it
// stay restored.
uint32_t CFG_RestoreClassData(uint32_t uiSelect, uint32_t uiNum, uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLen = 0;
    CFG_CLASS_RESTORE pfnRestore = nullptr;
    CFG_GetRestoreInfoByClassId(uiClassId, &uiLen, &pfnRestore);
    CFG_DEBUG("\r\nBegin To Restore Class 0x%x\r\n", uiClassId);
    // A class may have a length but no function, as CFG_CLASS_CFG_MARK does with 4 and null. This
    // is noted but reported as success, so it does not count as a failed restore.
    if (!uiLen || !pfnRestore) {
        Fail(CFG_ERR_PARA_INVALID, "RestoreInfo");
        return CFG_OK;
    }
    // One buffer serves all rows, so a restore function must copy what it wants to keep.
    Block<uint8_t> pucRec(NewBlock<uint8_t>(pstLocal, uiLen));
    if (!pucRec)
        return Fail(CFG_ERR_MALLOC_FAILED, "RestoreRec");
    for (uint32_t n = 0; n < uiNum; ++n) {
        // Clears what the row before left behind.
        memset(pucRec.get(), 0, uiLen);
        // Built anew for each row, because the fetch writes the real length into uiRecLen, which
        // is compared below.
        CMF_DB_RECBUF stBuf{static_cast<uint16_t>(uiLen), 1, uiLen, uiLen, pucRec.get()};
        if (uint32_t uiRet = CMF_DBFetchSelectRec(uiSelect, &stBuf))
            return Fail(uiRet, "FetchSelectRec");
        // A row of another length does not have the layout that the function expects. For
        // CFG_CLASS_VS_CONTAINER, 44 bytes instead of 48 end the class here, before the function
        // sees them.
        if (stBuf.uiRecLen != uiLen) {
            char szText[80];
            snprintf(szText, sizeof(szText), "DAM id: 0x%x, real-len: %u, except-len: %u.", uiClassId, stBuf.uiRecLen,
                     uiLen);
            SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_FACT, "%s%u%s", __func__, CFG_ERR_PARA_INVALID, szText);
            return CFG_ERR_PARA_INVALID;
        }
        if (IsForSharingVs(uiClassId, {pucRec.get(), uiLen}, pstLocal))
            continue; // earlier software has taken it
        if (uint32_t uiRet = pfnRestore(pucRec.get(), pstLocal))
            return Fail(uiRet, "RestoreRec");
    }
    return CFG_OK;
}

// Both results are zeroed first, so an unknown class gives length 0 and null unless the hook fills
// them in.
void CFG_GetRestoreInfoByClassId(uint32_t uiClassId, uint32_t *puiLen, CFG_CLASS_RESTORE *ppfnRestore)
{
    *puiLen = 0;
    *ppfnRestore = nullptr;
    // The test for a class other than 0 keeps the closing entry from matching when 0 is asked for.
    for (const CFG_CLASS_RESTORE_ENTRY &stClass : g_astCfgRestoreTypeFuncTbl)
        if (stClass.uiClassId && stClass.uiClassId == uiClassId) {
            *puiLen = stClass.uiRecLen;
            *ppfnRestore = stClass.pfn;
            // A class from the table is settled here; the hook is asked only about the others.
            return;
        }
    CFG_GetRestoreInfoByClassId_HOOK(uiClassId, puiLen, ppfnRestore);
}

// uiLen is the size of one record and uiNum how many may come, so pvRec must have room for uiLen *
// uiNum bytes. Two records of 100 bytes need 200. Both values are cut to 16 bits in the buffer's
// description and must not exceed 65535.
uint32_t CFG_GetRecordFromAppDB(uint32_t uiClassId, const CMF_DB_CONDS *pstConds, void *pvRec, uint32_t uiLen,
                                uint32_t uiNum)
{
    if (!pstConds || !pvRec)
        return Fail(CFG_ERR_PARA_NULLPTR, "RecordFromAppDB");
    uint32_t uiDbId = CFG_DB_NONE;
    if (uint32_t uiRet = AppDatabase(uiDbId))
        return uiRet;
    const CMF_DB_FIELDS stFields{PLT_DB_ALL_FIELDS, {}};
    CMF_DB_RECBUF stBuf{static_cast<uint16_t>(uiLen), static_cast<uint16_t>(uiNum), uiLen * uiNum, uiLen,
                        static_cast<uint8_t *>(pvRec)};
    return CMF_DBSelectAllRec(uiDbId, CMF_GetTabIdByClassId(uiClassId), pstConds, &stFields, &stBuf);
}

// Carries the stopped state from the database over to the running state. It works in this
// direction only: a virtual system that is not marked as stopped is left as it is, and so is one
// whose record cannot be read.
uint32_t CFG_AdjustVsStatus(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    bool bStopped = false;
    if (uint32_t uiRet = ReadIsStopped(uiLrID, uiVrID, bStopped))
        return uiRet;
    if (!bStopped)
        return CFG_OK;
    DEP_VsStateSet(uiLrID, uiVrID, CFG_VS_STOPPED);
    EndReplacement(uiVrID, pstLocal); // a stopped virtual system replays no file
    return CFG_OK;
}

// The cheap tests come first, so the database is read only during the take-over and only for a
// virtual system that already stands still. A failed read counts as not stopped.
bool StandsStillInTakeOver(uint32_t uiLrID, uint32_t uiVrID, const CFG_LOCAL_DATA *pstLocal)
{
    bool bStopped = false;
    return pstLocal->CompState == CFG_COMP_STATE_SWITCH_ADM_DATA_READY_WAIT &&
           DEP_VsStateGet(uiLrID, uiVrID) == CFG_VS_STOPPED && ReadIsStopped(uiLrID, uiVrID, bStopped) == CFG_OK &&
           bStopped;
}

// Has an effect only while the database still holds nothing but what was translated from the
// startup file.
uint32_t CFG_VsCfg2DBPrepareRestoreAfterLsStart(const CMF_VS_REC *pstVs, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->isCfg2dbRestore)
        ForgetHeldFile(pstVs->uiVsId); // the startup file is compared with the database, and replayed if they differ
    return CFG_OK;
}

uint32_t CFG_VsRestoreAfterLsStartByDat(uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRdbId = CFG_DB_NONE, uiNum = 0;
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, 0, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    // Written straight into the local data, where the mode remains after this function.
    if (uint32_t uiRet = CFG_GetSpecPafVal(pstLocal, CFG_SPEC_VS_MODE, &pstLocal->uiVsMode))
        return Fail(uiRet, "GetSpecPafVal");
    CMF_VS_REC *pstRec = nullptr;
    uint32_t uiRet = CFG_GetAllVrRecByMode(CFG_DB_NONE, uiRdbId, CFG_VS_MODE_DETACHED, &uiNum, &pstRec, pstLocal);
    // Takes over the list before the result is looked at, so that each return below frees it.
    Block<CMF_VS_REC> records(pstRec);
    // Having no detached virtual system is the ordinary case and no error.
    if (uiRet == PLT_ERR_NOT_FOUND) {
        CFG_DEBUG("No dettach vs need to process. \r\n");
        return CFG_OK;
    }
    if (uiRet)
        return Fail(uiRet, "GetAllVrRec");
    CFG_DEBUG("Total  %u vs need to process. \r\n", uiNum);
    // A virtual system that cannot be created does not keep the next ones from being tried.
    for (uint32_t n = 0; n < uiNum; ++n)
        uiRet = CreateVs(pstRec[n], uiLrID, pstLocal);
    return uiRet;
}

// Deletes the checkpoints of virtual systems that no longer exist, judged by the folders' names.
// Without the root path nothing is touched.
void CFG_ClearCrapVsCkpDir(CFG_LOCAL_DATA *pstLocal)
{
    char szRoot[256] = "";
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot))) {
        CFG_DEBUG("CFG ERROR: func=[%s] line=[%d] ErrorCode = [0x%x], \r\n", __func__, __LINE__, uiRet);
        return;
    }
    // Leaves out the terminating zero, so that adding this length to a folder's name gives the
    // start of the virtual system's name.
    constexpr size_t PREFIX_LEN = sizeof(CFG_VS_FOLDER_PREFIX) - 1;
    const std::string root = std::string(szRoot) + "/";
    for (const auto &[path, name] : FoldersLike(root + CKP_FOLDERS + CFG_VS_FOLDER_PREFIX + "*")) {
        uint32_t uiVsId = 0;
        // A folder named by the bare prefix has no name to look up and is kept, as is one whose
        // virtual system is found. Any failed lookup counts as absent, so the names must be known
        // before this runs.
        if (name.size() <= PREFIX_LEN || CFG_GetVsIdByVsName(name.c_str() + PREFIX_LEN, &uiVsId, pstLocal) == CFG_OK)
            continue;
        // Each virtual system has checkpoints in two places, the common checkpoint folder and its
        // home folder; the rest of the home folder is left alone.
        DeleteDirInBothAreas(path.c_str(), pstLocal);
        DeleteDirInBothAreas((root + "home/" + name + "/$_checkpoint").c_str(), pstLocal);
    }
}

void CFG_ChmodCkpFile(CFG_LOCAL_DATA *pstLocal)
{
    CFG_ProtectAllCheckpointFile(pstLocal);
    CFG_ChmodCheckpointMngFile(pstLocal);
}
