/*
 * Gathers what a standby needs to match this board and appends it, item by item, to the
 * transaction of a batch. The items share one signature: each reads the local data, and what it
 * finds goes in as a record, a file, or a handle such as a start cursor. CFG_OK with nothing
 * appended means there was nothing to send. Some items return their first failure, others report
 * it and go on, so the result alone does not prove that everything was sent. The boot local file
 * and a running upgrade each hold back some of the items.
 */
#include "backup/batch/batch_item.h"

#include <algorithm>
#include <cstdio>

#include "backup/append.h"
#include "backup/payload.h"
#include "backup/standby/received_file.h"
#include "backup/type/checkpoint_info_type.h"
#include "backup/type/checkpoint_type.h"
#include "backup/type/config_file_type.h"
#include "backup/type/file_object.h"
#include "backup/type/save_state_type.h"
#include "backup/type/startup_file.h"
#include "backup/type/system_type.h"
#include "backup/type/vs_type.h"
#include "checkpoint/automatic/automatic.h"
#include "checkpoint/clear/clear_record.h"
#include "checkpoint/control_block.h"
#include "debug/alarm/active_alarm.h"
#include "file/change_record.h"
#include "file/local_backup/local_backup.h"
#include "file/local_backup/local_backup_file.h"
#include "file/save/save_bookkeeping.h"
#include "file/save/unsaved_alarm.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"
#include "frame/time/file_text_time.h"
#include "ha/role/batch_end.h"
#include "ha/role/self_failure.h"
#include "ha/upgrade/upgrade.h"
#include "platform/database/records.h"
#include "platform/database/running.h"
#include "platform/database/tables.h"
#include "platform/model/checkpoint.h"
#include "platform/model/master_atom.h"
#include "platform/model/point.h"
#include "platform/model/trial_note.h"
#include "platform/system/startup.h"
#include "restore/board_state.h"
#include "restore/translation/translation_restore.h"

namespace
{

constexpr uint32_t LUA_PATCH_BATCH = 11;
// The start handle shared by the objects that are appended with a cursor instead of their
// contents: model version, index, master atoms and configuration files.
constexpr CFG_BAK_START_CURSOR START{UINT32_MAX, {}};

// For every domain until one fails.
template <class Step> uint32_t EachDomain(CFG_LOCAL_DATA *pstLocal, Step step)
{
    // A step that has nothing to send for its domain must answer CFG_OK, since any other value
    // ends the walk and the later domains get nothing. An empty list gives CFG_OK.
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (uint32_t uiRet = step(stVrCb))
            return uiRet;
    return CFG_OK;
}

// ---- The running database

uint32_t MakeTranslatedFile(CFG_BAK_FILE_REC &stFile, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[ISSU] Batch bakcup translatedb file");
    CopyText(stFile.acFileRelPath, CFG_ISSU_DB_PATH);
    if (uint32_t uiRet = CFG_MakeStartupFullPath(pstLocal->uiLrID, 0, CFG_ISSU_DB_FILE, stFile.acFileAbsPath, pstLocal))
        return uiRet;
    // Without it the standby would count as filled with whatever it has started from.
    return KEL_VFS_IsFileExist(stFile.acFileAbsPath) ? CFG_OK : Fail(CFG_ERR_FILE_IS_NOT_EXIST, "IssuDBFile");
}

// A copy on the memory disk, named by its checksum, which the standby compares.
uint32_t MakeDatabaseCopy(CFG_BAK_FILE_REC &stFile, CFG_LOCAL_DATA *pstLocal)
{
    // The copy has to be made before its path is asked for, because the path contains the checksum
    // of the copy.
    if (uint32_t uiRet = CFG_BkpPhyRdb2MemDisk(pstLocal))
        return Fail(uiRet, "BkpPhyRdb");
    if (uint32_t uiRet =
            CFG_MakeMemDiskPathWithCrc(pstLocal->uiLrID, CFG_MEMDISK_RDB_FILE, stFile.acFileAbsPath, pstLocal))
        return Fail(uiRet, "MemDiskPath");
    // The checksum is read back out of the file name and written into the relative path. A
    // checksum of 305 gives "crc305" followed by CFG_MEMDISK_RDB_FILE. A path without a file name
    // is treated as an empty name.
    const char *szName = CMF_GetFileNameFromPath(stFile.acFileAbsPath);
    stFile.uiStoreMode = CFG_BAK_STORE_MEMORY;
    snprintf(stFile.acFileRelPath, sizeof(stFile.acFileRelPath), "crc%u%s", CFG_GetMasterRdbCrc(szName ? szName : ""),
             CFG_MEMDISK_RDB_FILE);
    return CFG_OK;
}

// ---- Local backups and automatic checkpoints

uint32_t AppendLocalBackup(CFG_BAK_TRANS *pstTrans, CFG_BAK_FILE_REC &stFile, uint32_t uiPathRet,
                           CFG_LOCAL_DATA *pstLocal)
{
    // uiPathRet is the result of making the absolute path, which the callers do within the
    // argument list; the path may be used only if it is CFG_OK.
    if (uiPathRet)
        return Fail(uiPathRet, "AutobakPath");
    const uint32_t uiRet =
        AppendBakFile(pstTrans, CFG_BACKUP_TYPE_COPY_STANDBYFILE, stFile, CFG_BAK_SKIP_RESTORE, pstLocal);
    return uiRet ? Fail(uiRet, "AppendObj") : CFG_OK;
}

uint32_t AppendCycleCheckpoints(CFG_BAK_TRANS *pstTrans, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // The management file goes first, then the daily checkpoints, then the monthly ones. The first
    // failure ends the item, but a checkpoint whose file has gone is no failure, as
    // CFG_BakRollbackFile passes over it.
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetVsCkpCb(uiVrID, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsCkpCb");
    if (uint32_t uiRet = CFG_BakCkpMngFile(pstTrans, CFG_CYCLE_CKP_MNG_FILE, uiVrID, pstLocal)) {
        LogTrouble(uiRet, "BakMngFile err", pstLocal);
        return uiRet;
    }
    for (const DLL_LIST *pstList : {&pstCkpCb->stCycle.stDailyList, &pstCkpCb->stCycle.stMonthlyList})
        for (const CFG_CKP_INFO &stCkp : ListOf<CFG_CKP_INFO>(*pstList)) {
            char szName[CFG_PATH_LEN] = "";
            // These files are named after their label, not after the commit id as in
            // CFG_BakOneCkpFile, so the name is made here.
            uint32_t uiRet = CFG_CycleCkp_GetCkpFileNameByLabel(stCkp.stRec.UserLabel, szName, pstLocal);
            if (!uiRet)
                uiRet = CFG_BakRollbackFile(pstTrans, 0, szName, uiVrID, pstLocal);
            if (uiRet) {
                LogTrouble(uiRet, "BakCheckPointFile err", pstLocal);
                return uiRet;
            }
        }
    return CFG_OK;
}

// ---- One domain at a time

uint32_t AppendStartupCopy(CFG_BAK_TRANS *pstTrans, const CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_FILE_REC stFile = NewBakFile(stVrCb.uiVrID, pstLocal);
    if (uint32_t uiRet = CFG_GetStartupFileRelPath(stVrCb.uiLrID, stVrCb.uiVrID, stFile.acFileRelPath, pstLocal))
        return Fail(uiRet, "bakevtRelPath");
    if (uint32_t uiRet = CFG_GetStartupFileFullPath(stVrCb.uiLrID, stVrCb.uiVrID, stFile.acFileAbsPath, pstLocal))
        return Fail(uiRet, "bakevtFullPath");
    // A missing copy is made on the spot. AppendBakFile then tests for the file once more, so if
    // there is still none, the domain is passed over with CFG_OK.
    if (!KEL_VFS_IsFileExist(stFile.acFileAbsPath)) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "vs startup vsid=%d, file=%s is not exist when cfg is backing up.",
                 stVrCb.uiVrID, stFile.acFileAbsPath);
        if (uint32_t uiRet = CFG_CopyStartupFile(stVrCb.uiVrID, pstLocal))
            return Fail(uiRet, "bakevtCopyStartup");
    }
    return Report(AppendBakFile(pstTrans, CFG_BACKUP_TYPE_COPY_COMMFILE, stFile, CFG_BAK_SKIP_RESTORE, pstLocal,
                                BAK_FILE_AS_IT_IS_NOW),
                  "vsAppendObj");
}

uint32_t AppendTranslateFile(CFG_BAK_TRANS *pstTrans, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    // Both ids stay 0, because the file belongs to no domain. szPath serves as the relative path
    // and as the source of the absolute one.
    CFG_BAK_FILE_REC stFile{};
    CopyText(stFile.acFileRelPath, szPath);
    if (uint32_t uiRet = CFG_GetAbsolutPathName(szPath, stFile.acFileAbsPath, pstLocal))
        return Fail(uiRet, "GetAbsolute");
    const uint32_t uiRet =
        AppendBakFile(pstTrans, CFG_BACKUP_TYPE_COPY_COMMFILE, stFile, CFG_BAK_SKIP_RESTORE, pstLocal);
    return uiRet ? Fail(uiRet, "AppendObj") : CFG_OK;
}

} // namespace

// While the boot local file exists on this board, the items that ask here keep their files or
// startup mode to themselves and still count as done. The file is looked for at each call, so its
// appearing during a batch affects the items that follow. szWhat is only for the log.
bool StaysLocal(const char *szWhat, CFG_LOCAL_DATA *pstLocal)
{
    if (!KEL_VFS_IsFileExist(CFG_BOOT_LOCAL_FILE))
        return false;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "The boot local file is existed on %s.", szWhat);
    return true;
}

// ---- The model, the running database and the domains

uint32_t CFG_BakMasterInfo(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = AppendCopy(pstTrans, CFG_BACKUP_TYPE_MIM_VERSION, START, pstLocal, "mimVersion"))
        return uiRet;
    return AppendCopy(pstTrans, CFG_BACKUP_TYPE_INDEX_FRESH, START, pstLocal, "indexFresh");
}

uint32_t CFG_Bakevt_IssuStateCompose(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    return AppendCopy(pstTrans, CFG_BACKUP_TYPE_ISSU_STATE, CFG_BAK_ISSU_STATE{}, pstLocal);
}

uint32_t CFG_BakRdbConfiguration(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // The handle serves as a yes or no: it is compared with null and never followed.
    return pvHandle ? AppendRunningDatabase(pstTrans, pstLocal) : CFG_OK; // else the standby has the same
}

// There are three ways. An upgraded standby that keeps its own database gets nothing, and only
// ucOldStandby is set. Another upgraded standby gets the translated file. Otherwise the
// checksummed copy from the memory disk goes. The temporary tables follow only when a database has
// been appended.
uint32_t AppendRunningDatabase(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[ISSU] new-backup, State=%u, SubState=%u ", pstLocal->uiIssuState, pstLocal->uiIssuSubState);
    const bool bTranslated = IsStandbyUpgraded(pstLocal);
    if (bTranslated && KeepsOwnDatabaseInUpgrade()) {
        pstLocal->ucOldStandby = 1;
        CFG_DBG_DiagIssuTraceLog(pstLocal, "IAS set old slave flag true");
        return CFG_OK;
    }
    CFG_BAK_FILE_REC stFile = NewBakFile(0, pstLocal);
    // Whichever of the two runs fills both paths of stFile, and the translated file must exist
    // already, while the copy is made now.
    if (uint32_t uiRet = bTranslated ? MakeTranslatedFile(stFile, pstLocal) : MakeDatabaseCopy(stFile, pstLocal))
        return uiRet;
    const uint32_t uiRet =
        CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_RDB, &stFile, sizeof(stFile), pstLocal);
    CFG_LogAddFileOperation(stFile.acFileAbsPath, pstLocal, uiRet);
    // Once the append has failed, no event refers to the file, so it is cleared away before the
    // failure is returned.
    if (uiRet) {
        CFG_RemoveMasterBatchBakFile(pstLocal);
        return Fail(uiRet, "AppendObj");
    }
    return CFG_BakRdbTmpTableData(pstTrans, pstLocal);
}

// The query itself is the handle: it carries the id of the running database and the number of
// rows, 50. The id has to be found first, so a failure there appends nothing.
uint32_t CFG_BakRdbTmpTableData(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint16_t ROWS = 50;
    CMF_TMPQUERY stQuery{};
    stQuery.uiCdbId = CFG_DB_NONE;
    stQuery.usRecNum = ROWS;
    uint32_t uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetRDBID(pstLocal->uiLrID, 0, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    stQuery.uiRdbId = uiRdbId;
    return AppendCopy(pstTrans, CFG_BACKUP_TYPE_TMP_TABLES, stQuery, pstLocal);
}

uint32_t CFG_BakVsContext(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    // The two records of a domain stay together: with domains A and B the order is edit A, result
    // A, edit B, result B. A failure at B leaves those of A in the transaction.
    return EachDomain(pstLocal, [&](const CFG_VR_CTRL_CB &stVrCb) -> uint32_t {
        CFG_BAK_EDIT_VS stVs{};
        if (uint32_t uiRet = FillEditVs(stVs, stVrCb.uiLrID, stVrCb.uiVrID, pstLocal))
            return uiRet;
        if (uint32_t uiRet = AppendCopy(pstTrans, CFG_BACKUP_TYPE_EDIT_VS, stVs, pstLocal))
            return uiRet;
        CFG_BAK_RECOVER_RSLT stResult{};
        if (uint32_t uiRet = FillRecoverResult(stResult, stVrCb.uiLrID, stVrCb.uiVrID, pstLocal))
            return uiRet;
        return AppendCopy(pstTrans, CFG_BACKUP_TYPE_RECOVER_RSLT, stResult, pstLocal, "BakTransByPtrData");
    });
}

uint32_t CFG_BakLastMasterAtom(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    // No table of atoms and an empty one are treated alike: there is nothing to send. A failed
    // append is also entered in the error information for patches before it is returned.
    const MIM_MASTER_ATOM *pstAtoms = MIM_GetGlobalMasterAtom();
    if (!pstAtoms || !pstAtoms->uiCount)
        return CFG_OK;
    const uint32_t uiRet = AppendCopy(pstTrans, CFG_BACKUP_TYPE_GLOBAL_MASTER_ATOM, START, pstLocal);
    if (uiRet)
        CMF_DBG_InsertLuaPatchErrInfo(LUA_PATCH_BATCH, uiRet, pstLocal->ThisCid);
    return uiRet;
}

uint32_t CFG_BakAllUserSession(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    return AppendCopy(pstTrans, CFG_BACKUP_TYPE_ALL_SESSIONS, uint32_t{0}, pstLocal);
}

uint32_t CFG_BakConfigId(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    // The configuration id goes before the id of the last save; if the first cannot be appended,
    // the second is not tried.
    if (uint32_t uiRet = AppendState(pstTrans, CFG_BACKUP_TYPE_CONFIG_ID, pstLocal, 0, CFG_BAK_STOP, "configId"))
        return uiRet;
    return AppendState(pstTrans, CFG_BACKUP_TYPE_LAST_SAVE_ID, pstLocal, 0, CFG_BAK_STOP, "saveConfigId");
}

uint32_t CFG_BakSynLrContext(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    // Nothing goes for uiLrID 0 or without a synchronisation object. Otherwise the number of
    // objects is sent first, as the handle of SYNC_ID, and the objects follow from a cursor at 0.
    const CFG_SYC_OBJ_CB *pstSyc = pstLocal->stBackup.pstSycObj;
    if (!pstLocal->uiLrID || !pstSyc)
        return CFG_OK;
    if (uint32_t uiRet = AppendState(pstTrans, CFG_BACKUP_TYPE_SYNC_ID, pstLocal, pstSyc->uiObjCount))
        return uiRet;
    return AppendCopy(pstTrans, CFG_BACKUP_TYPE_SYNC_OBJ, uint64_t{0}, pstLocal);
}

// ---- Files of the configuration

uint32_t CFG_BakConfigurationFile(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    // This object goes before the boot local file is looked for, so it is sent even when the files
    // below stay on this board.
    if (uint32_t uiRet = AppendCopy(pstTrans, CFG_BACKUP_TYPE_ALL_CFG_FILES, START, pstLocal))
        return uiRet;
    if (StaysLocal("back configuration file", pstLocal))
        return CFG_OK;
    if (uint32_t uiRet = CFG_BakConfigStartupFile(pstTrans, CFG_VS_ALL, pstLocal, CFG_BAK_SKIP_RESTORE))
        return Fail(uiRet, "StartupFile");
    if (uint32_t uiRet = CFG_BakPafStartupFile(pstTrans, pstLocal))
        return Fail(uiRet, "PafStartupFile");
    // Run in the order given. The first one to fail ends the whole item with its own text in the
    // log, and the checkpoints after it are then not sent. A new file of the board needs only
    // another row.
    constexpr struct {
        uint32_t (*pfn)(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal);
        const char *szFailure;
    } BOARD_FILES[] = {
        {CFG_BakLsDefaultStartupFile, "Backup default startup file no success."},
        {CFG_BakMiniSystemStartupFile, "Backup mini-system startup file no success."},
        {CFG_BakStartupInfoFile, "Backup startup info file no success."},
    };
    for (const auto &stFile : BOARD_FILES)
        if (uint32_t uiRet = stFile.pfn(pstTrans, pstLocal)) {
            CMF_Diag(pstLocal->ThisCid, uiRet, "%s", stFile.szFailure);
            return Fail(uiRet, "BoardFile");
        }
    return Report(CFG_BakConfigCheckpointFile(pstTrans, CFG_VS_ALL, pstLocal), "CheckpointFile");
}

uint32_t CFG_BakConfigurationPoint(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    if (!SavesEachCommit(pstLocal->stPolicy)) {
        Note("NotSptCfgPoint");
        return CFG_OK;
    }
    // A failure to append the flag is only logged: uiRet is overwritten by the next append, whose
    // failure does end the item.
    uint32_t uiRet = AppendState(pstTrans, CFG_BACKUP_TYPE_POINT_FLAG, pstLocal, 0, CFG_BAK_SKIP_RESTORE);
    CFG_DEBUG("Backup base config point flag %u, result 0x%08x \r\n", DEP_GetCanSaveConfigPointFlag(), uiRet);

    // The standby's own base is that of its own start.
    if ((uiRet = AppendState(pstTrans, CFG_BACKUP_TYPE_CONFIG_POINT, pstLocal)))
        return uiRet;
    if (IsUpgrading(pstLocal)) { // the points are another version's
        Note("issu");
        return CFG_OK;
    }

    // One record serves all the files. appendFile reads acFileAbsPath, so this must be set before
    // each call, and it derives the relative path from the file name, of which at most 63
    // characters are kept. A failed file is logged and the next one is tried.
    CFG_BAK_FILE_REC stFile{};
    const auto appendFile = [&] {
        const char *szName = CMF_GetFileNameFromPath(stFile.acFileAbsPath);
        snprintf(stFile.acFileRelPath, sizeof(stFile.acFileRelPath), "data/box/%.63s", szName ? szName : "");
        uiRet = AppendBakFile(pstTrans, CFG_BACKUP_TYPE_POINT_FILE, stFile, CFG_BAK_SKIP_RESTORE, pstLocal,
                              BAK_FILE_AS_IT_IS_NOW);
        if (uiRet)
            CMF_Diag(pstLocal->ThisCid, uiRet, "Batch back DBDiff %s finished", szName);
        CFG_DEBUG("Backup config point full path %s, result 0x%08x \r\n", stFile.acFileAbsPath, uiRet);
    };
    // Each round asks for the file after uiPoint. With files at points 3 and 7 the walk goes 0, 3,
    // 7 and stops when the call fails or returns no higher point. The test uiNext > uiPoint keeps
    // a point that does not advance from looping for ever.
    uint32_t uiPoint = 0, uiNext = 0;
    while (!CMF_DBDiff_GetNextFileByPoint(uiPoint, stFile.acFileAbsPath, sizeof(stFile.acFileAbsPath), &uiNext,
                                          pstLocal) &&
           uiNext > uiPoint) {
        uiPoint = uiNext;
        appendFile();
    }
    // The trial note goes last, after all the points. Neither its absence nor a failure to append
    // it or a point file changes the result.
    if (!CMF_DBDiff_GetFullPath(PLT_DM_TRIAL_NOTE, stFile.acFileAbsPath, sizeof(stFile.acFileAbsPath), pstLocal) &&
        KEL_VFS_IsFileExist(stFile.acFileAbsPath))
        appendFile();
    return CFG_OK;
}

// ---- State of the system

uint32_t CFG_BakActiveAlarmAll(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    // An alarm that cannot be appended is only logged, and the rest still go.
    for (const CFG_ACTIVE_ALARM &stAlarm : ListOf<CFG_ACTIVE_ALARM>(pstLocal->stDebug.stActiveAlarmList)) {
        const uint32_t uiRet =
            AppendCopy(pstTrans, CFG_BACKUP_TYPE_ACTIVE_ALARM, AlarmRecord(stAlarm, false), pstLocal);
        CFG_DEBUG("Backup active alarm %u, result 0x%08x \r\n", stAlarm.uiAlarmId, uiRet);
    }
    return CFG_OK;
}

// For items that consist of a single state. The handle given by the batch is ignored and the one
// written here is used: 0, except for the time tick, which asks for all domains. The generated
// functions return the result of AppendState as it is.
#define STATE_ITEM(name, type, handle, flag)                                                                           \
    uint32_t name(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)                                           \
    {                                                                                                                  \
        return AppendState(pstTrans, type, pstLocal, handle, flag);                                                    \
    }
STATE_ITEM(CFG_BakCpuLimit, CFG_BACKUP_TYPE_CPU_LIMIT, 0, CFG_BAK_STOP)
STATE_ITEM(CFG_BakCkpSw, CFG_BACKUP_TYPE_CKP_SWITCH, 0, CFG_BAK_STOP)
STATE_ITEM(CFG_BakDcnState, CFG_BACKUP_TYPE_DCN_PROTECT, 0, CFG_BAK_STOP)
STATE_ITEM(CFG_BakBldrStart, CFG_BACKUP_TYPE_BUILDRUN_START, 0, CFG_BAK_STOP)
STATE_ITEM(CFG_Bakevt_DepStartInfoCompose, CFG_BACKUP_TYPE_START_INFO, 0, CFG_BAK_STOP)
STATE_ITEM(CFG_BakCkpPointFlag, CFG_BACKUP_TYPE_POINT_FLAG, 0, CFG_BAK_SKIP_RESTORE)
STATE_ITEM(CFG_BakAllVSConfigTimeTick, CFG_BACKUP_TYPE_TIME_TICK, CFG_VS_ALL, CFG_BAK_STOP)
STATE_ITEM(CFG_Bakevt_BakMaxVsysIdCompose, CFG_BACKUP_TYPE_MAX_VSYS_ID, 0, CFG_BAK_STOP)
STATE_ITEM(CFG_BakRestoreType, CFG_BACKUP_TYPE_RESTORE_TYPE, 0, CFG_BAK_STOP)
#undef STATE_ITEM

uint32_t CFG_BakDeleteConfigDataState(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsDeleteConfigDataState(pstLocal) || !CFG_DefCfgFileIsDat(pstLocal))
        return CFG_OK;
    // The length covers the record from uiBoardId to its end, without the type and the length in
    // front. If those two took 4 bytes and the three values 12, LEN would be 12.
    constexpr uint16_t LEN = sizeof(CFG_DB_STATE_BAK) - offsetof(CFG_DB_STATE_BAK, uiBoardId);
    // With an empty list this record still goes, its three values at 0.
    CFG_DB_STATE_BAK stRec{CFG_BACKUP_TYPE_DB_STATE, LEN, 0, 0, 0};
    for (const CFG_DB_STATE_REC &stState : ListOf<CFG_DB_STATE_REC>(pstLocal->stDbStateList))
        stRec = {CFG_BACKUP_TYPE_DB_STATE, LEN, stState.uiBoardId, stState.uiKind,
                 stState.uiBoardTag}; // the last one counts
    return AppendCopy(pstTrans, CFG_BACKUP_TYPE_DB_STATE, stRec, pstLocal);
}

uint32_t CFG_BakAllVsLoginRiskSavTipsFlg(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    return EachDomain(pstLocal, [&](const CFG_VR_CTRL_CB &stVrCb) -> uint32_t {
        const CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(stVrCb.uiLrID, stVrCb.uiVrID);
        // A domain without its common block fails the whole item here, whereas CFG_BakUnsaved
        // passes over such a domain.
        if (!pstVs)
            return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VsCommCB");
        const CFG_BAK_VS_WORD stRec{stVrCb.uiLrID, stVrCb.uiVrID, pstVs->ucLoginRiskSavTips};
        return AppendCopy(pstTrans, CFG_BACKUP_TYPE_LOGIN_RISK, stRec, pstLocal);
    });
}

// The action that sets the information has been answered; only its handle is left.
uint32_t CFG_Bakevt_DepStartInfoNotify(uint32_t, uint32_t, void *pvHandle, CFG_LOCAL_DATA *)
{
    // The handle is released whatever the two result arguments say, and must not be used after
    // this call.
    FreeBlock(pvHandle);
    return CFG_OK;
}

// ---- Local backups and checkpoints

// By the name it was given: the settings may name new ones differently by now.
uint32_t AppendLocalBackupFile(CFG_BAK_TRANS *pstTrans, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    // Tested here as well as in CFG_Bakevt_CfgBackupFilesCompose, so that a call for a single file
    // keeps to the rule too.
    if (StaysLocal("bak autobackup file", pstLocal))
        return CFG_OK;
    CFG_BAK_FILE_REC stFile = NewBakFile(0, pstLocal);
    // At most 200 characters of the name go into the relative path; a longer one is cut.
    snprintf(stFile.acFileRelPath, sizeof(stFile.acFileRelPath), "%s%.200s", CFG_AUTOBAK_DIR, szName);
    // The argument that makes the absolute path writes into stFile, which is passed by reference.
    // Arguments are evaluated before the function starts, so AppendLocalBackup sees the path
    // filled.
    return AppendLocalBackup(pstTrans, stFile,
                             CFG_AutoBakLoc_GetBackupFileFullName(szName, stFile.acFileAbsPath, pstLocal), pstLocal);
}

uint32_t CFG_Bakevt_CfgBackupFilesCompose(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_AutobakLocal_IsOn(pstLocal) || StaysLocal("bak autobackup file", pstLocal))
        return CFG_OK;
    const CFG_AUTOSAVE_CB *pstAutoSave = CFG_GetAutoSaveCB(pstLocal->uiLrID, 0, pstLocal);
    if (!pstAutoSave)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "pstAutoSaveCB");
    const CFG_AUTOBAK_LOCAL_CB &stBackup = pstAutoSave->stLocalBackup;
    // The backups go first and the file that manages them last, so a backup that fails keeps the
    // management file from being sent.
    for (const CFG_AUTOBAK_FILE_NODE &stNode : ListOf<CFG_AUTOBAK_FILE_NODE>(stBackup.stFileList))
        if (uint32_t uiRet = AppendLocalBackupFile(pstTrans, stNode.stRec.szFileName, pstLocal))
            return uiRet;
    CFG_BAK_FILE_REC stFile = NewBakFile(0, pstLocal);
    CopyText(stFile.acFileRelPath, "home/$_autobackup/filemng.ini");
    return AppendLocalBackup(pstTrans, stFile, CFG_AutoBakLoc_GetMngFileName(stFile.acFileAbsPath, pstLocal), pstLocal);
}

uint32_t CFG_Bakevt_AutoBackupFileListCompose(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    // Sends the records of the list, not the files. The boot local file is not asked about, so the
    // list goes even when the files themselves stay on this board.
    if (!CFG_AutobakLocal_IsOn(pstLocal))
        return CFG_OK;
    const DLL_LIST *pstList = CFG_AutoBakLoc_GetFileList(pstLocal);
    if (!pstList)
        return Fail(CFG_ERR_PARA_NULLPTR, "AutobakList");
    for (const CFG_AUTOBAK_FILE_NODE &stNode : ListOf<CFG_AUTOBAK_FILE_NODE>(*pstList))
        if (uint32_t uiRet = AppendCopy(pstTrans, CFG_BACKUP_TYPE_NEW_LOCAL_BACKUP, stNode.stRec, pstLocal,
                                        "Appendbackupfile", CFG_BAK_SKIP_RESTORE))
            return uiRet;
    return CFG_OK;
}

uint32_t CFG_BakAllVsCycleCkpInfo(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    if (StaysLocal("bak all vs cycle ckp file", pstLocal))
        return CFG_OK;
    return EachDomain(pstLocal, [&](const CFG_VR_CTRL_CB &stVrCb) -> uint32_t {
        // A domain without a management file for these checkpoints has nothing to send, and the
        // walk goes on with the next one.
        return CFG_CycleCkp_IsMngFileExisted(stVrCb.uiVrID, pstLocal)
                   ? AppendCycleCheckpoints(pstTrans, stVrCb.uiVrID, pstLocal)
                   : CFG_OK;
    });
}

uint32_t CFG_BakCkpMngInfo(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    if (IsStandbyUpgraded(pstLocal))
        return CFG_OK;
    // The handle is this structure as it lies in memory: a position that starts at 0, then the ids
    // of database and table. Whoever reads the object relies on this order and these widths.
    struct {
        uint64_t ullWalk;
        uint32_t uiDbId, uiTblId;
    } stCursor{0, CFG_DB_NONE, 0};
    // The lookup writes 16 bits and the cursor holds 32, so the id is taken in a variable of its
    // own and widened by assignment.
    uint16_t usTblId = 0;
    if (uint32_t uiRet = CFG_GetDepositoryDBID(&stCursor.uiDbId, pstLocal))
        return Fail(uiRet, "GetTableInfo");
    if (uint32_t uiRet = MIM_LIB_CkpMng_GetTblId(stCursor.uiDbId, &usTblId, pstLocal))
        return Fail(uiRet, "GetTableInfo");
    stCursor.uiTblId = usTblId;
    return AppendCopy(pstTrans, CFG_BACKUP_TYPE_CKP_MNG_INFO, stCursor, pstLocal, "AppendObj", CFG_BAK_SKIP_RESTORE);
}

uint32_t CFG_BakVrCheckPointInfo(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    // An upgraded standby gets none of these records, just as in CFG_BakCkpMngInfo.
    if (IsStandbyUpgraded(pstLocal))
        return CFG_OK;
    CFG_BAK_CKP_CURSOR stCursor{};
    uint16_t usTblId = 0;
    if (uint32_t uiRet = CFG_GetDepositoryDBID(&stCursor.DepDBId, pstLocal))
        return Fail(uiRet, "GetTableInfo");
    if (uint32_t uiRet = MIM_LIB_RealGetCkpinfoTblId(0, stCursor.DepDBId, &usTblId, pstLocal))
        return uiRet == PLT_DB_NO_TABLE ? CFG_OK : Fail(uiRet, "GetTableInfo"); // no commit yet
    CMF_DB_TBLINFO stInfo{};
    if (uint32_t uiRet = CMF_TPC_GetTblInfo(CFG_DB_NONE, stCursor.DepDBId, usTblId, &stInfo))
        return Fail(uiRet, "GetTableInfo");
    // An empty table ends here, before a select is begun that would have to be ended again.
    if (!stInfo.uiActRec)
        return CFG_OK;
    CFG_DEBUG("Batch Backup CKPINFO %u, Total %d \r\n", usTblId, stInfo.uiActRec);
    if (uint32_t uiRet =
            CMF_TPC_BeginSelect(CFG_DB_NONE, stCursor.DepDBId, usTblId, nullptr, nullptr, &stCursor.selectId)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "back CkpInfo BeginSelect err");
        return Fail(uiRet, "BakCkpSelErr");
    }
    // DepDBId and selectId have been filled by the calls above; with these two the cursor is
    // complete. totalNum is the number of records at this moment.
    stCursor.tableId = usTblId;
    stCursor.totalNum = stInfo.uiActRec;
    CFG_DEBUG("start back Ckp info, DepDBId=%d, tableId=%d, totalNum=%d, selectId=%d.", stCursor.DepDBId, usTblId,
              stCursor.totalNum, stCursor.selectId);
    const uint32_t uiRet =
        AppendCopy(pstTrans, CFG_BACKUP_TYPE_CKP_INFO, stCursor, pstLocal, "AppendObj", CFG_BAK_SKIP_RESTORE);
    // The open select travels with the cursor. If the append fails, no event holds it, so it has
    // to be ended here or it would stay open.
    if (uiRet)
        CMF_TPC_EndSelect(CFG_DB_NONE, stCursor.selectId);
    return uiRet;
}

// ---- Virtual systems, trials and locks

uint32_t CFG_BakVsResetMode(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    // Mode 0 means there is nothing to tell and sends no record. A failed append is not returned,
    // so it does not hold up the other domains.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (uint32_t uiMode = DEP_VsResetModeGet(stVrCb.uiLrID, stVrCb.uiVrID))
            AppendCopy(pstTrans, CFG_BACKUP_TYPE_VS_RESET, CFG_BAK_VS_WORD{stVrCb.uiLrID, stVrCb.uiVrID, uiMode},
                       pstLocal);
    return CFG_OK;
}

// A file that an upgrade has left there must not be used again.
uint32_t CFG_BakDelIssuDBFile(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDelete = 1;
    if (CFG_GetCfgPolicyByType(&uiDelete, CFG_POLICY_DELETE_ISSU_DB, pstLocal) || uiDelete)
        return CFG_OK;
    // szPath is first the file's own path and then the input for the path of its backup. The
    // deletion is sent only if neither of the two is found on this board.
    char szPath[CFG_PATH_LEN] = "", szBackupPath[CFG_PATH_LEN] = "";
    if (CFG_MakeStartupFullPath(pstLocal->uiLrID, 0, CFG_ISSU_DB_FILE, szPath, pstLocal) == CFG_OK &&
        KEL_VFS_IsFileExist(szPath))
        return CFG_OK;
    if (CFG_GetSysBackupPath(szPath, szBackupPath, pstLocal) == CFG_OK && *szBackupPath &&
        KEL_VFS_IsFileExist(szBackupPath))
        return CFG_OK;
    CFG_DBG_DiagIssuTraceLog(pstLocal, "BakDelIssuDBFile");
    CFG_BAK_DEL_CFGFILE stRec{};
    stRec.uiLrID = pstLocal->uiLrID;
    CopyText(stRec.aucFileName, CFG_ISSU_DB_FILE);
    AppendCopy(pstTrans, CFG_BACKUP_TYPE_DELETE_CFG_FILE, stRec, pstLocal, "AppendObj", CFG_BAK_SKIP_RESTORE);
    return CFG_OK;
}

uint32_t CFG_BakTranslateFiles(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    for (const char *szName : {"TranslateFile-1.zip", "TranslateFile-2.zip"})
        if (uint32_t uiRet = CFG_BakTranslateFile(pstTrans, szName, pstLocal))
            return uiRet;
    return CFG_OK;
}

uint32_t CFG_BakAllVsTestRunHandle(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    // The trial of domain 0 has a handle outside the list, so it is fetched separately and goes
    // first. Without one, the walk begins with the list.
    if (const CFG_TESTRUN_HANDLE *pstHandle = CFG_GetVsTestrunHandle(0, pstLocal))
        if (uint32_t uiRet = AppendTrial(pstTrans, *pstHandle, pstLocal))
            return uiRet;
    for (const CFG_TESTRUN_HANDLE &stHandle : ListOf<CFG_TESTRUN_HANDLE>(pstLocal->stTestrun.stList))
        if (uint32_t uiRet = AppendTrial(pstTrans, stHandle, pstLocal))
            return uiRet;
    return CFG_OK;
}

uint32_t CFG_BakUserNameLock(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    return EachDomain(pstLocal, [&](const CFG_VR_CTRL_CB &stVrCb) -> uint32_t {
        const CFG_USERNAME_LOCK *pstLock = &stVrCb.stCfgLock.stUserNameLock;
        // An id of 0 means that the domain has no such lock, and the next domain is looked at.
        if (!pstLock->uiId)
            return CFG_OK;
        CFG_BAK_USERNAME_LOCK stRec{};
        stRec.uiLrID = stVrCb.uiLrID;
        stRec.uiVrID = stVrCb.uiVrID;
        stRec.uiId = pstLock->uiId;
        stRec.isLock = pstLock->isLock;
        stRec.stLockTime = RecordTimeOf(pstLock->stLockTime);
        stRec.stUnlockTime = RecordTimeOf(pstLock->stUnlockTime);
        // The target must be larger than the source. With a source of 33 bytes, 32 are copied, and
        // the zeroes that stRec began with end the text even if the source has no terminator.
        static_assert(sizeof(stRec.szUnlockUserName) > sizeof(pstLock->szUnlockUserName));
        memcpy(stRec.szUnlockUserName, pstLock->szUnlockUserName, sizeof(pstLock->szUnlockUserName) - 1);
        return AppendCopy(pstTrans, CFG_BACKUP_TYPE_USER_LOCK, stRec, pstLocal, "AppUserLock2");
    });
}

uint32_t CFG_BakAllVsStartupFile(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    if (StaysLocal("bak all vs startup file", pstLocal))
        return CFG_OK;
    // The result of each domain is dropped on purpose of the loop: one that fails has been
    // reported by then, and the others still get their files.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (DEP_VsCommCBGet(stVrCb.uiLrID, stVrCb.uiVrID))
            AppendStartupCopy(pstTrans, stVrCb, pstLocal);
        else
            Fail(CFG_ERR_LRVR_NOT_EXSIT, "bakevtRelPath");
    return CFG_OK;
}

uint32_t CFG_BakAllVsClearIfCfgRslt(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (!DEP_VsCommCBGet(stVrCb.uiLrID, stVrCb.uiVrID)) {
            Fail(CFG_ERR_LRVR_NOT_EXSIT, "bakevtRelPath");
            continue;
        }
        // A domain for which nothing has been cleared has no handle and is passed over in silence,
        // whereas a missing common block is reported first.
        const CFG_CLEAR_PART_CB *pstClear = CFG_GetCurClearPartHandle(stVrCb.uiVrID, pstLocal);
        if (!pstClear)
            continue;
        for (const CFG_CLEAR_IF_CFG_RSLT &stResult : ListOf<CFG_CLEAR_IF_CFG_RSLT>(pstClear->stRsltList)) {
            CFG_BAK_CLEARIF_RSLT stRec{};
            stRec.uiVrID = stVrCb.uiVrID;
            // The lengths come from the record, so the two source fields must be at least that
            // long. The last byte of each target stays 0 and ends the text.
            memcpy(stRec.szIfName, stResult.acIfName, sizeof(stRec.szIfName) - 1);
            memcpy(stRec.szResult, stResult.acRsltText, sizeof(stRec.szResult) - 1);
            AppendCopy(pstTrans, CFG_BACKUP_TYPE_CLEAR_IF_RSLT, stRec, pstLocal, "batchbackup");
        }
    }
    return CFG_OK;
}

// ---- Saves and changes

uint32_t CFG_BakStartupMode(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    return StaysLocal("back startup mode", pstLocal) ? CFG_OK
                                                     : AppendState(pstTrans, CFG_BACKUP_TYPE_STARTUP_MODE, pstLocal);
}

uint32_t CFG_BakSaveRestore(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SAVE_RESTORE_STATE &stState = pstLocal->stFile.stSaveRestore;
    // The ticks go as a yes or no: 37 on this board becomes 1 in the record, and 0 stays 0. The
    // standby thus learns that time was running, not how much.
    const CFG_SAVE_RESTORE_STATE stRec{stState.uiPending, stState.uiTicks != 0};
    const uint32_t uiRet = AppendCopy(pstTrans, CFG_BACKUP_TYPE_SAVE_RESTORE, stRec, pstLocal);
    CFG_DEBUG("Backup save restore isSaveInterrupted %u timerCnt %u result %x \r\n", stRec.uiPending, stRec.uiTicks,
              uiRet);
    return CFG_OK;
}

uint32_t CFG_BakCfgTransDatFile(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    if (StaysLocal("bak cfg trans file", pstLocal))
        return CFG_OK;
    // A file that does not exist is passed over, but a failure with the first keeps the second
    // from being tried.
    for (const char *szPath : {"data/app/cfgTransTarget.dat", "data/lr/cfgTrans.txt"})
        if (uint32_t uiRet = AppendTranslateFile(pstTrans, szPath, pstLocal))
            return uiRet;
    return CFG_OK;
}

uint32_t CFG_BakUnsaved(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        const CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(stVrCb.uiLrID, stVrCb.uiVrID);
        if (!pstVs)
            continue;
        // Each record repeats the total for the board beside the values of its own domain. With
        // three domains of which two are unsaved, three records go, each with a total of 2. A
        // failure is only logged.
        const CFG_UNSAVED_REC stRec{
            0, pstLocal->stFile.uiUnsavedVsNum, stVrCb.uiLrID, stVrCb.uiVrID, pstVs->isUnsaved, pstVs->unsavedDayCount};
        const uint32_t uiRet = AppendCopy(pstTrans, CFG_BACKUP_TYPE_UNSAVED, stRec, pstLocal);
        CFG_DEBUG("Backup unsaved unsavedVsCount %u vrID %u isUnsaved %u unsavedDayCount %u result %x \r\n",
                  stRec.uiUnsavedVsNum, stRec.uiVrID, stRec.uiUnsaved, stRec.uiDayCount, uiRet);
    }
    return CFG_OK;
}

uint32_t CFG_Bakevt_DiffCkpCbCompose(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CHANGE_RECORD_CB &stRecord = pstLocal->stFile.stChangeRecord;
    // With ctrlStatus 0 no record is sent. Otherwise the fields are copied singly, and whatever
    // else the record has stays 0.
    if (!stRecord.ctrlStatus)
        return CFG_OK;
    CFG_BAK_CHANGE_RECORD stRec{};
    stRec.usSessionId = stRecord.usSessionId;
    stRec.uiTransNo = stRecord.uiTransNo;
    stRec.uiEnabled = stRecord.uiEnabled;
    stRec.ctrlStatus = stRecord.ctrlStatus;
    stRec.cpuoverload = stRecord.cpuoverload;
    stRec.stBaseTime = stRecord.stBaseTime;
    stRec.stSaveTime = stRecord.stSaveTime;
    return AppendCopy(pstTrans, CFG_BACKUP_TYPE_CHANGE_RECORD_CB, stRec, pstLocal, "AppendDiffckp");
}

uint32_t CFG_Bakevt_DiffCkpFileCompose(CFG_BAK_TRANS *pstTrans, void *, CFG_LOCAL_DATA *pstLocal)
{
    // The same path serves as the relative and the absolute one. ctrlStatus is not asked here: the
    // file goes whenever it exists.
    CFG_BAK_FILE_REC stFile{};
    CopyText(stFile.acFileRelPath, CFG_BAK_CHANGE_RECORD_FILE);
    CopyText(stFile.acFileAbsPath, CFG_BAK_CHANGE_RECORD_FILE);
    return Report(AppendBakFile(pstTrans, CFG_BACKUP_TYPE_COPY_COMMFILE, stFile, CFG_BAK_SKIP_RESTORE, pstLocal,
                                BAK_FILE_AS_IT_IS_NOW),
                  "ProtectMode");
}
