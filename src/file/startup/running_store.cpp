#include "file/startup/running_store.h"

#include "backup/tell_standby.h"
#include "file/configuration_file.h"
#include "file/extra_info.h"
#include "file/save/save_admission.h"
#include "file/startup/own_start.h"
#include "file/startup/point_base.h"
#include "file/startup/startup_copy.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/depository/configuration_file.h"
#include "platform/helpers/comparison.h"
#include "platform/helpers/restore.h"
#include "platform/model/point.h"
#include "platform/system/protected_file.h"
#include "restore/dcn.h"
#include "vs/held_file.h"

namespace
{

constexpr char STORE[] = "data/box/running.dat";
constexpr char NEW[] = "data/box/running.new";     // not whole yet
constexpr char ALONE[] = "data/box/running.alone"; // takes the place of the store, and of all points; empty: none does

// A database without a code is one that no points build on.
void GiveCode(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiFlowId = 0, uiCode = 0;
    if (CFG_GetDBPrivInfo(pstLocal->uiLrID, 0, &uiFlowId, &uiCode, pstLocal) == CFG_OK && !uiCode)
        Report(CFG_SetDBPrivInfo(pstLocal->uiLrID, 0, uiFlowId, CFG_RDB_GetMagicCode(), pstLocal), "SetDBPrivInfo");
}

// Puts what runs under that name.
uint32_t Write(const char *szName, uint32_t &uiFlowId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCode = 0;
    if (RunsProtected(pstLocal)) // with the management network alone, and everything is to come back
        return CFG_INFO_DCN_PROTECTED;
    GiveCode(pstLocal);
    uint32_t uiRet = WriteRunningDatabase(NEW);
    if (!uiRet)
        uiRet = CFG_GetVerifyInfoFromFile(NEW, &uiFlowId, &uiCode, pstLocal);
    return uiRet ? uiRet : PLT_MoveOver(NEW, szName);
}

uint32_t PutNewStoreInPlace(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiFlowId = 0, uiCode = 0;
    if (!IsStoreBeingReplaced())
        return CFG_OK;
    if (uint32_t uiRet = DropOwnStart()) // should this be the end of a fill
        return uiRet;
    if (CMF_FSize(ALONE) == 0) {
        uint32_t uiRet = CMF_DBDiff_UpdateBaseID(0, 0, "no store", pstLocal);
        DropStore();
        if (!uiRet)
            uiRet = CMF_DBDiff_DeleteAll(0, "no store", pstLocal);
        if (!uiRet)
            uiRet = CMF_DBDiff_UpdateBaseID(0, 0, "no store", pstLocal); // it has gone with the points
        return uiRet ? uiRet : PLT_RemoveFile(ALONE);
    }
    uint32_t uiRet = CFG_GetVerifyInfoFromFile(ALONE, &uiFlowId, &uiCode, pstLocal);
    if (!uiRet)
        uiRet = CMF_DBDiff_DeleteAll(0, "another store", pstLocal);
    if (!uiRet)
        uiRet = CFG_UpdateBaseConfigPointID(uiFlowId, "another store", 0, pstLocal);
    return uiRet ? uiRet : PLT_MoveOver(ALONE, STORE);
}

// Older software saved the database of its points beside a text that somebody had chosen. Such a database holds more than
// the text. After the choice of another file it counted no longer.
void TakeStoreOfOlderSoftware(CFG_LOCAL_DATA *pstLocal)
{
    char szStartup[CFG_PATH_LEN] = "", szPath[CFG_PATH_LEN] = "";
    CFG_NextStartUpFile_GetFullPath(pstLocal->uiLrID, 0, szStartup, pstLocal);
    for (auto *pfnPath : {CFG_GetRelDBFileFullPathName, CFG_GetBakRelDbPath}) {
        if (pfnPath(szPath, pstLocal) || !PLT_IsDbSavedAlone(szPath))
            continue;
        if (!PLT_DmArePointsVoid() && !HasStore(pstLocal) && PLT_DbFits(szStartup, szPath) &&
            Report(PLT_CopyOver(szPath, STORE), "TakeOldStore"))
            return;
        Report(PLT_RemoveFile(szPath, PLT_FILE_GONE_FOR_GOOD), "DropOldStore");
    }
}

bool IsStoreNeeded(CFG_LOCAL_DATA *pstLocal)
{
    return SavesEachCommit(pstLocal->stPolicy) && DEP_GetCanSaveConfigPointFlag() &&
           (PLT_DmDoPointsWait() || (!PLT_DmArePointsVoid() && !HasStore(pstLocal)));
}

} // namespace

uint32_t WriteRunningDatabase(const char *szPath)
{
    uint32_t uiDbId = CFG_DB_NONE;
    uint32_t uiRet = CFG_GetRDBID(OwnLogicalSystem(), 0, &uiDbId, nullptr);
    if (!uiRet)
        uiRet = MIM_LIB_IdxSaveToDB(CFG_DB_NONE, uiDbId, nullptr);
    if (!uiRet)
        uiRet = CMF_TPC_BkpPhy(uiDbId, szPath);
    DEP_HMAC_RES stCheck{};
    if (!uiRet)
        uiRet = DEP_RefreshHmac2ConfigDatFile(szPath, &stCheck);
    DEP_ClearHmacRecalRes(&stCheck);
    return uiRet;
}

uint32_t WriteStore(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiFlowId = 0;
    // A start would go on with a replacement that has failed. And what waits for it does not fit what runs.
    if (IsStoreBeingReplaced() || PLT_DmDoPointsWait())
        return ReplaceStore(pstLocal);
    if (uint32_t uiRet = Write(STORE, uiFlowId, pstLocal))
        return Fail(uiRet, "WriteStore");
    return CFG_UpdateBaseConfigPointID(uiFlowId, "store", 0, pstLocal);
}

void TellStandbyOfStore(CFG_LOCAL_DATA *pstLocal)
{
    uint8_t aucPara[16]{};
    TellStandby(CFG_BAKEVT_CONFIG_POINT, aucPara, pstLocal);
}

uint32_t ReplaceStore(CFG_LOCAL_DATA *pstLocal)
{
    const bool bWaited = PLT_DmDoPointsWait();
    uint32_t uiFlowId = 0;
    uint32_t uiRet = Write(ALONE, uiFlowId, pstLocal);
    if (!uiRet)
        uiRet = PutNewStoreInPlace(pstLocal);
    if (!uiRet && bWaited)
        UpdateHeldFilesOnNewBase(pstLocal);
    if (uiRet && uiRet != CFG_INFO_DCN_PROTECTED) { // what there was waits meanwhile, and no commit may build on it
        PLT_DmLeaveToNextStart();
        PLT_DmMissCommit();
    }
    return Report(uiRet, "ReplaceStore");
}

uint32_t ReplaceStoreByStartupFile(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiRet = PLT_WriteOver("", ALONE);
    return uiRet ? Fail(uiRet, "ReplaceStore") : Report(PutNewStoreInPlace(pstLocal), "NewStore");
}

bool IsStoreBeingReplaced()
{
    return KEL_VFS_IsFileExist(ALONE);
}

uint32_t KeepInStore(CFG_LOCAL_DATA *pstLocal)
{
    return IsStoreNeeded(pstLocal) ? WriteStore(pstLocal) : CFG_OK;
}

uint32_t MoveToStore(CFG_LOCAL_DATA *pstLocal)
{
    char szStartup[CFG_PATH_LEN] = "", szPath[CFG_PATH_LEN] = "";
    if (!IsStoreNeeded(pstLocal) || KEL_VFS_IsFileExist(STORE)) // what waits for the next start may have one
        return CFG_OK;
    const bool bApart = CFG_NextStartUpFile_GetFullPath(pstLocal->uiLrID, 0, szStartup, pstLocal) == CFG_OK &&
                        FindDatabaseOf(szStartup, szPath, pstLocal) && strcmp(szPath, szStartup) != 0;
    return bApart ? Report(PLT_MoveOver(szPath, STORE, PLT_FILE_GONE_FOR_GOOD), "MoveToStore") : WriteStore(pstLocal);
}

bool FindStore(char (&szPath)[CFG_PATH_LEN], CFG_LOCAL_DATA *pstLocal)
{
    return SavesEachCommit(pstLocal->stPolicy) && !PLT_DmArePointsVoid() && KEL_VFS_IsFileExist(STORE) &&
           CFG_GetAbsolutPathName(STORE, szPath, pstLocal) == CFG_OK;
}

bool HasStore(CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    return FindStore(szPath, pstLocal);
}

bool HoldsStoreWhatRuns(CFG_LOCAL_DATA *pstLocal)
{
    char szStore[CFG_PATH_LEN] = "";
    uint32_t uiFlowId = 0, uiCode = 0, uiRunsCode = 0, uiBase = 0, uiLast = 0;
    if (!FindStore(szStore, pstLocal) || !DoesNextStartContinue(pstLocal) ||
        CFG_GetVerifyInfoFromFile(szStore, &uiFlowId, &uiCode, pstLocal) ||
        CFG_GetDBPrivInfo(pstLocal->uiLrID, 0, nullptr, &uiRunsCode, pstLocal))
        return false;
    CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, pstLocal);
    return uiFlowId == uiBase && uiCode == uiRunsCode &&
           CMF_VerifyMimVersion(nullptr, szStore, nullptr, pstLocal->ThisCid) == CFG_OK;
}

void DropStore()
{
    Report(PLT_RemoveFile(STORE, PLT_FILE_GONE_FOR_GOOD), "DropStore");
}

void PrepareStore(CFG_LOCAL_DATA *pstLocal)
{
    Report(PutNewStoreInPlace(pstLocal), "NewStore");
    TakeStoreOfOlderSoftware(pstLocal);
}
