/*
 * Replaces the standby's running database with the one from the master, and also carries temporary
 * table data as blocks of records. The database travels as a file through the file object
 * functions. CFG_Baktype_RestoreRdbRestore puts it in place and calls CFG_SlaveRestoreRDB, whose
 * steps have a fixed order: check, close, drop, load, open, adapt, hand to the sessions, delete
 * the source. One Rdb struct goes through these steps. Its head's store mode separates a database
 * translated by an upgrade, on disk, from that of an ordinary backup, on the memory disk.
 */
#include "backup/type/rdb_type.h"

#include <algorithm>
#include <cstdio>

#include "backup/payload.h"
#include "backup/standby/rebuild.h"
#include "backup/standby/received_file.h"
#include "debug/log_id.h"
#include "debug/system_box.h"
#include "debug/trace/mass_log.h"
#include "frame/entry/operation_log.h"
#include "frame/state/local_data.h"
#include "frame/state/product_hook.h"
#include "frame/time/file_text_time.h"
#include "ha/upgrade/upgrade.h"
#include "ha/verification/self_healing.h"
#include "platform/log/box.h"
#include "restore/database/description_upgrade.h"
#include "restore/database/own_database.h"
#include "restore/source/chain.h"
#include "vs/description.h"

namespace
{

// Close tries 21 times and waits 100 after each failure, at worst 21 * 100 = 2100 in the units of
// KEL_TaskDelay. Drop tries once and then up to 20 times more.
constexpr uint32_t CLOSE_NUM = 21, CLOSE_WAIT = 100, DROP_NUM = 20;
constexpr uint32_t DROP_IN_USE = 0x202A0164, DROP_REFUSED = 0x202A0162;
constexpr uint32_t RESTORE_MODE = 1;

// The state is kept in the local data and also handed to DEP_SetIssuState, so both have to change
// together.
void SetUpgradeState(CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->uiIssuState = CFG_ISSU_UPGRADING;
    pstLocal->uiIssuSubState = CFG_ISSU_SUB_STANDBY_RESTORED;
    CFG_DBG_DiagIssuTraceLog(pstLocal, "set State=%u, SubState=%u", pstLocal->uiIssuState, pstLocal->uiIssuSubState);
    DEP_SetIssuState(CFG_ISSU_UPGRADING);
}

// The standby's running database while one takes the other's place.
struct Rdb {
    const CFG_BAK_FILE_REC *pstHead;
    char szName[16];
    char szFile[CFG_PATH_LEN];
    // The id of the old database until Open fills in the new one; after Drop and before Open it
    // belongs to a database that is gone.
    uint32_t uiId;
};

// Only the head is handed over, so this has to arrive at the place where
// CFG_Baktype_CopyFileRestore has put the file. An unknown store mode ends here, before the
// running database is touched.
uint32_t MakeSourcePath(Rdb &stRdb, CFG_LOCAL_DATA *pstLocal)
{
    switch (stRdb.pstHead->uiStoreMode) {
    case CFG_BAK_STORE_DISK:
        return CFG_MakeStartupFullPath(pstLocal->uiLrID, 0, CFG_ISSU_DB_FILE, stRdb.szFile, pstLocal);
    case CFG_BAK_STORE_MEMORY: {
        char szFileName[CFG_PATH_LEN];
        CFG_GetTempBatchBakName(szFileName, stRdb.pstHead);
        return CFG_MakeMemDiskPath(pstLocal->uiLrID, szFileName, stRdb.szFile, pstLocal);
    }
    default:
        return Fail(CFG_ERR_PARA_INVALID, "StoreMode");
    }
}

uint32_t Close(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    // Held over all tries and the waits between them, so another task that needs this semaphore
    // may wait just as long. It is given back before the logging.
    CMF_OperRdbSema_P();
    for (uint32_t i = 0; i < CLOSE_NUM; ++i) {
        uiRet = CMF_TPC_CloseDB(uiDbId);
        if (!uiRet)
            break;
        KEL_TaskDelay(CLOSE_WAIT);
    }
    CMF_OperRdbSema_V();
    if (!uiRet)
        return CFG_OK;
    Fail(uiRet, "CfgCloseDBErr");
    CFG_ReportLastDbError(uiRet, uiDbId, pstLocal);
    return uiRet;
}

uint32_t Drop(const Rdb &stRdb, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CMF_TPC_DropDB(stRdb.szName, PLT_DROP_WITH_FILES);
    // Only a database in use is worth more tries; any other first error is returned at once. Each
    // round closes the same id again before it drops, and DROP_REFUSED ends the rounds early.
    if (uiRet == DROP_IN_USE)
        for (uint32_t i = 0; i < DROP_NUM && uiRet && uiRet != DROP_REFUSED; ++i) {
            CMF_TPC_CloseDB(stRdb.uiId);
            uiRet = CMF_TPC_DropDB(stRdb.szName, PLT_DROP_WITH_FILES);
        }
    if (!uiRet)
        return CFG_OK;
    Fail(uiRet, "DBDropNotAllowed");
    CFG_ReportLastDbError(uiRet, stRdb.uiId, pstLocal);
    return uiRet;
}

uint32_t Load(const Rdb &stRdb, CFG_LOCAL_DATA *pstLocal)
{
    char szDir[CFG_PATH_LEN] = {};
    uint32_t uiRet;
    if (stRdb.pstHead->uiStoreMode == CFG_BAK_STORE_DISK) {
        CFG_DBG_DiagIssuTraceLog(pstLocal, "In new-backup, slave restore from translatedb file %s.", stRdb.szFile);
        uiRet = CMF_TPC_Restore(stRdb.szFile, stRdb.szName, szDir, RESTORE_MODE, nullptr, 0, 0);
        if (uiRet)
            CFG_DBG_DiagIssuErrorLog(uiRet, pstLocal, "[CMF-ISSU]File=%s, Line=%d", __FILE__, __LINE__);
    } else {
        // CFG_SetRDBDesOnIssu sets this flag to 1 for a translated database, so an ordinary backup
        // has to clear it again.
        pstLocal->ucOldStandby = 0;
        CFG_DBG_DiagIssuTraceLog(pstLocal, "Common backup set old slave flag false");
        CFG_DEBUG("[CFG_HA][CFG_SlaveRestoreDiffRDB]Slave path = %s, aucDBName = %s", stRdb.szFile, stRdb.szName);
        uiRet = CMF_TPC_Restore_NotZip(stRdb.szFile, stRdb.szName, szDir, RESTORE_MODE, nullptr, 0);
    }
    if (!uiRet)
        return CFG_OK;
    CFG_UserLog_RestoreDbFailed(stRdb.szFile, uiRet, pstLocal);
    return Fail(uiRet, "RstSlaveRDB");
}

uint32_t Open(Rdb &stRdb, CFG_LOCAL_DATA *pstLocal)
{
    // Checked by name before the database is opened, so one with an unsuitable version never gets
    // an id here.
    uint32_t uiRet = CMF_VerifyMimVersion(stRdb.szName, nullptr, nullptr, pstLocal->ThisCid);
    if (uiRet) {
        CFG_UserLog_RestoreDbFailed(stRdb.szFile, uiRet, pstLocal);
        Fail(uiRet, "SlaveVfyDBFail");
    } else if ((uiRet = CMF_TPC_OpenDB("", stRdb.szName, &stRdb.uiId))) {
        Fail(uiRet, "OPEN_DB");
    }
    // Covers both failures above. The database is not open then, so it is dropped without a close,
    // and no unusable one stays behind.
    if (uiRet)
        CMF_TPC_DropDB(stRdb.szName, PLT_DROP_WITH_FILES);
    return uiRet;
}

// Makes this board's own out of the master's database.
uint32_t Adapt(const Rdb &stRdb, CFG_LOCAL_DATA *pstLocal)
{
    // The byte order comes first, because the indexes and temporary tables at the end are built on
    // the records and need them in this board's order.
    if (uint32_t uiRet = MIM_ByteOrder_ReverseRdbData(stRdb.szName, "", stRdb.uiId, pstLocal))
        return Fail(uiRet, "ReverseRdbData");
    if (uint32_t uiRet = CFG_AdjustRDBDes(stRdb.szName, pstLocal))
        return Fail(uiRet, "AdjustRDBDes");
    if (uint32_t uiRet = RebuildBesideRecords(stRdb.uiId, pstLocal))
        return uiRet;
    CFG_DEBUG("Slave finish to create the temp table to running database for lr%d-vr%d... ", pstLocal->uiLrID, 0);
    return CFG_OK;
}

uint32_t TakeInUse(const Rdb &stRdb, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = Adapt(stRdb, pstLocal);
    CFG_VR_CTRL_CB *pstLrCb = uiRet ? nullptr : CFG_GetLrCtrlCB(pstLocal->uiLrID, 0, pstLocal);
    if (!uiRet && !pstLrCb)
        uiRet = CFG_ERR_LRVR_NOT_EXSIT;
    // A missing control block is treated like a failed Adapt. Unlike in Open, the database is open
    // by now and has to be closed before it can be dropped.
    if (uiRet) {
        CMF_TPC_CloseDB(stRdb.uiId);
        CMF_TPC_DropDB(stRdb.szName, PLT_DROP_WITH_FILES);
        return uiRet;
    }
    pstLrCb->LsState = CFG_LS_RESTORED;
    CFG_UpdateCfgChgId(pstLocal->uiLrID, 0, pstLocal);
    // Comes last because the sessions get the new id here; any earlier, they could hold the id of
    // a database that the branch above drops.
    DEP_UpdateRdbIdToAllSsn(pstLocal->uiLrID, 0, stRdb.uiId);
    return CFG_OK;
}

// An operator may want to look at what an upgrade has translated.
uint32_t DeleteSource(const Rdb &stRdb, CFG_LOCAL_DATA *pstLocal)
{
    // The result of the policy call is not looked at, so the 0 stands if no value comes back, and
    // a translated database is kept. A file on the memory disk is deleted whatever the policy
    // says.
    uint32_t uiDelete = 0, uiRet = CFG_OK;
    CFG_GetCfgPolicyByType(&uiDelete, CFG_POLICY_DELETE_ISSU_DB, pstLocal);
    if (stRdb.pstHead->uiStoreMode != CFG_BAK_STORE_DISK || uiDelete != 0)
        uiRet = CFG_DeleteFile(stRdb.szFile, pstLocal);
    if (IsTranslated(stRdb.pstHead))
        CFG_DBG_DiagIssuTraceLog(pstLocal, "DeleteIssuFileOnSlave ret 0x%x", uiRet);
    return uiRet;
}

// Writes the versions of this software into a translated database's description.
uint32_t RenewVersions(uint32_t uiRdbId, CFG_VS_RDB_DESC &stDesc, uint8_t *pucBase, uint8_t *pucMaster,
                       CFG_LOCAL_DATA *pstLocal)
{
    // Both short descriptions have their version number at byte 4. The text at byte 12 is taken
    // from the master description only.
    constexpr size_t VERSION_AT = sizeof(uint32_t), VERSION_TEXT_AT = 12; // in the short descriptions
    char szName[16];
    if (uint32_t uiRet = CMF_TPC_GetDBName(uiRdbId, szName))
        return Fail(uiRet, "GET_DBNAME");
    // Goes in as the room in stDesc; the same variable is then the length for writing the
    // description back.
    uint32_t uiLen = sizeof(stDesc);
    if (uint32_t uiRet = CMF_TPC_GetDBDesc(szName, &uiLen, reinterpret_cast<uint8_t *>(&stDesc)))
        return Fail(uiRet, "GET_DBDES");
    if (uint32_t uiRet = CFG_GetBaseInfoDbDes(pucBase, pstLocal))
        return Fail(uiRet, "GetBaseInfo");
    if (uint32_t uiRet = CFG_GetMasterDbDes(pucMaster, pstLocal))
        return Fail(uiRet, "GetMasterDbDes");

    // Three fields are replaced and the rest goes back as it was read. All the reads are done by
    // now, so a failed one leaves the stored description unchanged.
    memcpy(&stDesc.MimVer, pucMaster + VERSION_AT, sizeof(stDesc.MimVer));
    memcpy(&stDesc.BaseinfoVer, pucBase + VERSION_AT, sizeof(stDesc.BaseinfoVer));
    memcpy(stDesc.VersionStr, pucMaster + VERSION_TEXT_AT, sizeof(stDesc.VersionStr));
    // The copy fills the whole array and may bring no closing zero, which the log line below
    // needs.
    stDesc.VersionStr[sizeof(stDesc.VersionStr) - 1] = '\0';
    CFG_DBG_DiagIssuTraceLog(pstLocal, "new version=%s.", stDesc.VersionStr);
    return Report(CMF_TPC_SetDBDesc(szName, reinterpret_cast<const uint8_t *>(&stDesc), uiLen), "SET_DBDES");
}

} // namespace

// Restores and corrects the indexes before the temporary tables are made. It works by id, so the
// database has to be open.
uint32_t RebuildBesideRecords(uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = MIM_LIB_IdxSlaveRestoreFromDB(uiRdbId, pstLocal))
        return Fail(uiRet, "IdxSlaveRestore");
    CMF_IndexCorrect(uiRdbId, pstLocal);
    if (uint32_t uiRet = CMF_CreateDBTmpTableAll(uiRdbId, pstLocal->uiLrID, 0, 0))
        return Fail(uiRet, "CreateTmpTable");
    return CFG_OK;
}

uint32_t CFG_Baktype_RestoreRdbExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                           CFG_LOCAL_DATA *pstLocal)
{
    return CFG_Baktype_CopyFileExtractNext(pvData, pusLen, pvOut, pucIsEnd, pstLocal);
}

uint32_t CFG_Baktype_RestoreRdbRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstHead = static_cast<const CFG_BAK_FILE_REC *>(pvData);
    // In such an upgrade a translated database is not loaded: only the state is set, and the
    // running database stays. A null head goes on and is refused by CFG_Baktype_CopyFileRestore.
    if (pstHead && KeepsOwnDatabaseInUpgrade() && pstHead->uiStoreMode == CFG_BAK_STORE_DISK) {
        SetUpgradeState(pstLocal);
        CFG_DBG_DiagIssuTraceLog(pstLocal, "Restore no translate file");
        return CFG_OK;
    }
    uint32_t uiRet = CFG_Baktype_CopyFileRestore(uiLen, pvData, pstLocal);
    // Stands before the check because it reports success and failure alike.
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_RDB_PLACED, uiRet);
    if (uiRet) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Backup RDB wrong when copy file, len %u", uiLen);
        return Fail(uiRet, "CopyFileRestore");
    }
    // The head cannot be null here, since CFG_Baktype_CopyFileRestore returns that error even
    // during a batch. A failed verification is only noted, and the database is still loaded.
    if (pstHead->uiStoreMode == CFG_BAK_STORE_MEMORY && CFG_Baktype_RdbCrcConsistentVerify(pstHead, pstLocal))
        Note("RDB consistent verify failed");

    uiRet = CFG_SlaveRestoreRDB(pstHead, uiLen, pstLocal);
    if (IsTranslated(pstHead))
        CFG_DBG_DiagIssuTraceLog(pstLocal, "Restore translate file result 0x%x", uiRet);
    if (uiRet) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "Backup RDB wrong when restore, len %u", uiLen);
        return Fail(uiRet, "slave restore failed");
    }
    // The new database is already in use, so a failing hook is reported but does not fail the
    // restore.
    Report(CFG_Baktype_RestoreRdb_HOOK(uiLen, pvData, pstLocal), "restorerdb hook failed");
    return CFG_OK;
}

void CFG_RestoreRdbBakFree(void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    // Comes first because it closes the stream; the master's batch file is removed after that.
    CFG_CopyFileBakFree(pvData, pstLocal);
    CFG_RemoveMasterBatchBakFile(pstLocal);
}

uint32_t CFG_SlaveRestoreRDB(const CFG_BAK_FILE_REC *pstHead, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SlaveRestoreRDB");
    // The steps below drop the running database, so a board that is not the standby has to be
    // turned away here.
    if (pstLocal->stBackupCb.HaRole != CFG_HA_ROLE_STANDBY)
        return CFG_ERR_COMPMSG_INVALID;
    if (!pstHead)
        return Fail(CFG_ERR_PARA_NULLPTR, "SlaveRestoreRDB");
    Rdb stRdb{.pstHead = pstHead, .szName = {}, .szFile = {}, .uiId = CFG_DB_NONE};
    if (uint32_t uiRet = MakeSourcePath(stRdb, pstLocal))
        return uiRet;
    if (!KEL_VFS_IsFileExist(stRdb.szFile)) // a batch goes on when a file could not be put in place
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "RstSlaveRDB");
    if (uint32_t uiRet = CFG_GetRDBID(pstLocal->uiLrID, 0, &stRdb.uiId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    if (uint32_t uiRet = CFG_MakeNameForRDB(pstLocal->uiLrID, 0, stRdb.szName))
        return Fail(uiRet, "NameForRDB");

    // The first step that changes anything. Path, file, id and name are known by now, so an error
    // up to here leaves the running database and its sessions as they were.
    CFG_DelAllCdbFromSession(pstLocal->uiLrID, 0, pstLocal);
    if (uint32_t uiRet = Close(stRdb.uiId, pstLocal))
        return uiRet;
    // After this there is no way back to the old database: an error from Load, Open or TakeInUse
    // returns with none in use.
    if (uint32_t uiRet = Drop(stRdb, pstLocal))
        return uiRet;
    // An error in the next three steps leaves the stage at this value, as only the full way
    // through reaches the second call.
    CFG_SetSlaveRecoveryDBStage(CFG_MS_BAKUPDB_SLAVEDATA_RECOVERING, pstLocal);
    if (uint32_t uiRet = Load(stRdb, pstLocal))
        return uiRet;
    if (uint32_t uiRet = Open(stRdb, pstLocal))
        return uiRet;
    if (uint32_t uiRet = TakeInUse(stRdb, pstLocal))
        return uiRet;

    const uint32_t uiDeleted = DeleteSource(stRdb, pstLocal);
    CFG_SetSlaveRecoveryDBStage(CFG_MS_BAKUPDB_SLAVE_RECOVERYDB_END, pstLocal);
    // An ordinary backup ends here, and a failed delete becomes its result. For a translated
    // database that result is not returned, and its description still has to get the versions of
    // this software.
    if (pstHead->uiStoreMode == CFG_BAK_STORE_MEMORY)
        return uiDeleted;
    CFG_SetRDBDesOnIssu(stRdb.uiId, pstLocal);
    uint32_t uiRet = CMF_UpdateAllLocCfgVeriCodeRec(pstLocal->uiLrID, 0, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[locverify]slave restore RDB");
    return uiRet ? Fail(uiRet, "LocVeriCode") : CFG_OK;
}

uint32_t CFG_SetRDBDesOnIssu(uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RDBDesOnIssu");
    // All three blocks are requested before any state is set, so a lack of memory changes nothing.
    Block<CFG_VS_RDB_DESC> pstDesc(NewBlock<CFG_VS_RDB_DESC>(pstLocal));
    Block<uint8_t> pucBase(NewBlock<uint8_t>(pstLocal, CFG_DB_FIX_DESC_LEN));
    Block<uint8_t> pucMaster(NewBlock<uint8_t>(pstLocal, CFG_DB_FIX_DESC_LEN));
    if (!pstDesc || !pucBase || !pucMaster)
        return Fail(CFG_ERR_MALLOC_FAILED, "NULL_PTR");
    // The state and the flag are set before the versions are written and stay set if that fails;
    // the error is then logged and returned.
    SetUpgradeState(pstLocal);
    pstLocal->ucOldStandby = 1;
    CFG_DBG_DiagIssuTraceLog(pstLocal, "CFG_SetRDBDesOnIssu set old slave flag true");
    CFG_DBG_DiagIssuTraceLog(pstLocal, "In new-backup, update rdb version info by new version.");
    uint32_t uiRet = RenewVersions(uiRdbId, *pstDesc, pucBase.get(), pucMaster.get(), pstLocal);
    if (uiRet)
        CFG_DBG_DiagIssuErrorLog(uiRet, pstLocal, "[CMF-ISSU]File=%s, Line=%d", __FILE__, __LINE__);
    return uiRet;
}

// Only adds to the logs. It also returns CFG_OK when there is no last error to tell, and Close and
// Drop return their own error, not this result.
uint32_t CFG_ReportLastDbError(uint32_t uiError, uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "LastDbError");
    char szError[1024] = {}, szText[512];
    if (DBDBG_GetLastErrorInfo(uiDbId, szError, sizeof(szError)))
        return CFG_OK;
    // The text in front of the error has 42 characters, so 42 + 460 + 1 for the closing zero = 503
    // fits into 512. A longer error text is cut.
    snprintf(szText, sizeof(szText), "close or drop db wrong, db last err info: %.460s", szError);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", uiError, szText);
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, uiError, "%s", szText);
    CMF_WriteDebugInfoToBox(uiError, 2, nullptr);
    return CFG_OK;
}

uint32_t CFG_Baktype_SyncTmpTblDataExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                               CFG_LOCAL_DATA *pstLocal)
{
    auto *pstCursor = static_cast<CMF_TMPQUERY *>(pvData);
    // There has to be room for more than the block's head, so uiRoom is at least 1 and the
    // subtraction cannot wrap.
    if (!pstCursor || *pusLen <= sizeof(CFG_BAK_TBL_BLOCK))
        return Fail(CFG_ERR_PARA_INVALID, "SyncTmpTbl");
    // The pointer leads into the cursor itself, so it is set on the first call, and the cursor
    // must not move to another address afterwards.
    if (!pstCursor->usStarted)
        pstCursor->pvWork = pstCursor->aucWork;
    const uint32_t uiRoom = *pusLen - sizeof(CFG_BAK_TBL_BLOCK);
    uint32_t uiRet;
    // Goes past results without records, so that no block is sent empty; the loop ends with some
    // records or when the query has no more to give.
    do
        uiRet = CMF_QueryTmpDataAll4RDB(pstCursor, uiRoom, pstLocal);
    while (!uiRet && !pstCursor->usRecNum);
    if (uiRet) { // all tables are done
        CFG_DEBUG("CFG_Baktype_SyncTmpTblDataExtractNext, end, Buflen=%u.", *pusLen);
        *pusLen = 0;
        *pucIsEnd = 1;
        return CFG_OK;
    }
    CFG_DEBUG("CFG_Baktype_SyncTmpTblDataExtractNext, not end, Buflen=%u.", *pusLen);
    uiRet = CFG_ExtractTblData(pstCursor, pvOut, pusLen, pstLocal);
    // The rows are freed whether or not they fitted into the block, and the cleared pointer keeps
    // the cursor from leading to freed memory.
    FreeBlock(pstCursor->pucRows);
    pstCursor->pucRows = nullptr;
    *pucIsEnd = 0;
    return uiRet;
}

uint32_t CFG_ExtractTblData(CMF_TMPQUERY *pstCursor, void *pvOut, uint16_t *pusLen, CFG_LOCAL_DATA *)
{
    const CFG_BAK_TBL_BLOCK stHead{.uiMark = UINT32_MAX,
                                   .uiRes = 0,
                                   .usTableId = pstCursor->usTblId,
                                   .usRecNum = pstCursor->usRecNum,
                                   .uiRecLen = pstCursor->uiRecLen};
    ChunkWriter writer(pvOut, *pusLen);
    // The rows follow directly behind the head: 100 records of 60 bytes take 6000 bytes there.
    // *pusLen is the room until both parts are in, and only then becomes the length used.
    if (!writer.Add(stHead) || !writer.Add(pstCursor->pucRows, stHead.usRecNum * stHead.uiRecLen))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "memcpy_s");
    *pusLen = writer.Length();
    return CFG_OK;
}

uint32_t CFG_Baktype_SyncTmpTblDataRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_BakRestoreTblData(pstLocal, pvData, uiLen);
}
