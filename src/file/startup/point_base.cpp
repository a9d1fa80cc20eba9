#include "file/startup/point_base.h"

#include "backup/event/saved_file_event.h"
#include "backup/tell_standby.h"
#include "file/configuration_file.h"
#include "file/inner_transaction.h"
#include "file/save/own_save.h"
#include "file/save/save_files.h"
#include "file/startup/startup_copy.h"
#include "file/startup/startup_file.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/helpers/chosen_start.h"
#include "platform/helpers/comparison.h"
#include "platform/system/protected_file.h"
#include "vs/held_file.h"

namespace
{

// What a database says of itself: its last change, and the code of the save that wrote it.
struct Identity {
    uint32_t uiFlowId = 0, uiCode = 0;
};

bool ReadIdentity(const char *szPath, Identity &stId, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_GetVerifyInfoFromFile(szPath, &stId.uiFlowId, &stId.uiCode, pstLocal) == CFG_OK;
}

bool ReadStartupIdentity(Identity &stId, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    return FindStartupDatabase(szPath, pstLocal) && ReadIdentity(szPath, stId, pstLocal);
}

// The database that was saved together with the startup file. A database that was saved later beside the text holds
// more than the file.
bool FindDatabaseOfFile(char (&szPath)[CFG_PATH_LEN], CFG_LOCAL_DATA *pstLocal)
{
    return FindStartupDatabase(szPath, pstLocal) &&
           (!HasNextStartText(pstLocal) || !PLT_IsDbSavedAlone(szPath) || FindDatabaseInStartupFile(szPath, pstLocal));
}

// Whether each commit since the base has its point.
bool ArePointsWhole(uint32_t &uiBase, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLast = 0;
    const uint32_t uiRet = CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, pstLocal);
    return uiRet == CFG_OK || uiRet == PLT_ERR_NO_POINT || uiRet == PLT_ERR_POINTS_OLDER;
}

// The database that the next start loads from the chosen file. Zeros when the file is only text.
Identity DatabaseOfChoice(CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    Identity stChosen;
    return FindDatabaseOfFile(szPath, pstLocal) && ReadIdentity(szPath, stChosen, pstLocal) ? stChosen : Identity{};
}

// The new base after a choice: the chosen database if the board runs its configuration, otherwise 0. In the first case
// the points hold only commits in virtual systems, whose users have chosen nothing. The codes of the two databases are
// compared, too, because flow identifiers are used again after a start from an older file.
uint32_t BaseOfChoice(const Identity &stChosen, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBase = 0, uiRunningCode = 0;
    const bool bRuns = CFG_VsConfigIsSame2NextStartup(pstLocal->uiLrID, 0, pstLocal) && stChosen.uiFlowId &&
                       CFG_GetDBPrivInfo(pstLocal->uiLrID, 0, nullptr, &uiRunningCode, pstLocal) == CFG_OK &&
                       stChosen.uiCode == uiRunningCode && ArePointsWhole(uiBase, pstLocal);
    return bRuns ? stChosen.uiFlowId : 0;
}

// The base is read from the files, because the next start reads them. If that fails, the base stays: nothing else tells
// which points are still needed.
bool ReadBaseOfSave(const CFG_SAVE_CONTEXT &stSave, uint32_t &uiBase, CFG_LOCAL_DATA *pstLocal)
{
    Identity stId;
    if (!CFG_IsNeedUpdataBaseConfigID(&stSave, pstLocal))
        return false;
    const bool bKnown = ReadStartupIdentity(stId, pstLocal);
    CMF_Diag(pstLocal->ThisCid, bKnown ? CFG_OK : CFG_ERR_FILE_INVALIDATA, "get verify info basenum:%u, magiccode:%u",
             stId.uiFlowId, stId.uiCode);
    uiBase = stId.uiFlowId;
    return bKnown;
}

// Deletes the databases that were saved beside a text before somebody chose another startup file. They would count
// again as soon as there is a new base.
void DropVoidDatabases(CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    for (auto *pfnPath : {CFG_GetRelDBFileFullPathName, CFG_GetBakRelDbPath})
        if (pfnPath(szPath, pstLocal) == CFG_OK && PLT_IsDbSavedAlone(szPath))
            Report(PLT_RemoveFile(szPath, PLT_FILE_GONE_FOR_GOOD), "DropVoidDatabase");
}

// True also when the name cannot be read.
bool IsNextStartupFileSet(CFG_LOCAL_DATA *pstLocal)
{
    char szNext[CFG_FILE_NAME_LEN] = "";
    return CFG_GetNextStartupFile(pstLocal->uiLrID, 0, szNext, pstLocal) != CFG_OK || *szNext;
}

} // namespace

bool DoesNextStartContinue(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBase = 0;
    return SavesEachCommit(pstLocal->stPolicy) && DEP_GetCanSaveConfigPointFlag() && ArePointsWhole(uiBase, pstLocal) &&
           uiBase != 0;
}

bool IsOtherStartChosen(CFG_LOCAL_DATA *pstLocal)
{
    return SavesEachCommit(pstLocal->stPolicy) && !DoesNextStartContinue(pstLocal) && IsNextStartupFileSet(pstLocal);
}

uint32_t CFG_UpdateBaseConfigPointID(uint32_t uiBaseId, const char *szReason, uint32_t uiReset,
                                     CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CMF_DBDiff_UpdateBaseID(0, uiBaseId, szReason, pstLocal);
    if (uiRet)
        return Fail(uiRet, "UpdateBaseID");
    if (uiBaseId) {
        DEP_SetCanSaveConfigPointFlag(1, pstLocal);
        uiRet = TellStandby(CFG_BAKEVT_POINT_FLAG, CFG_BakHandle(uiBaseId), pstLocal);
    }
    if (uiReset) {
        uint8_t aucPara[16]{};
        uiRet = TellStandby(CFG_BAKEVT_CONFIG_POINT, aucPara, pstLocal);
    }
    return uiBaseId ? CMF_DBDiff_DeleteUnusedPoint(0, pstLocal) : uiRet;
}

uint32_t CFG_UpdateSlaveConfigPoint(CFG_LOCAL_DATA *pstLocal)
{
    if (IsActiveBoard(pstLocal)) {
        CFG_DEBUG("update slave point for master no need do");
        return CFG_OK;
    }
    uint32_t uiBaseId = 0, uiLast = 0, uiCode = 0;
    CMF_DBDiff_FastGetEntirety(0, &uiBaseId, &uiLast, pstLocal);
    if (uiBaseId == 0) // somebody has chosen another configuration, on which the points do not build
        return CFG_OK;
    uint32_t uiRet = CFG_NextStartUpFile_GetVerifyInfo(pstLocal->uiLrID, 0, &uiBaseId, &uiCode, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CMF_DBDiff_UpdateBaseID(0, uiBaseId, "update slave point", pstLocal);
    if (uiRet)
        Fail(uiRet, "update");
    CFG_DEBUG("update slave point ret 0x%x", uiRet);
    return uiRet;
}

void TiePointsToStartup(CFG_LOCAL_DATA *pstLocal)
{
    Identity stId;
    uint32_t uiBase = 0, uiLast = 0;
    CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, pstLocal);
    if (uiBase == 0 || !ReadStartupIdentity(stId, pstLocal))
        stId = {}; // the points build on no database
    Report(PLT_DmTiePoints(stId.uiFlowId, stId.uiCode), "TiePoints");
}

bool ArePointsForeign(CFG_LOCAL_DATA *pstLocal)
{
    Identity stLoaded;
    return CFG_GetDBPrivInfo(pstLocal->uiLrID, 0, &stLoaded.uiFlowId, &stLoaded.uiCode, pstLocal) == CFG_OK &&
           PLT_DmArePointsForeignTo(stLoaded.uiFlowId, stLoaded.uiCode);
}

// ---- Saves ----------------------------------------------------------------------------------------

bool WritesStartupDatabase(const CFG_SAVE_CONTEXT &stSave, const CFG_LOCAL_DATA *pstLocal)
{
    return LeavesStartupDatabase(stSave) && stSave.uiVrId == 0 && stSave.uiVsysId == 0 &&
           SavesEachCommit(pstLocal->stPolicy);
}

bool CFG_IsNeedUpdataBaseConfigID(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstSave || pstSave->uiRet || !WritesStartupDatabase(*pstSave, pstLocal))
        return false;
    // The next start loads a database that was saved alone only together with the text that it belongs to.
    return pstSave->ucSaveType == CFG_SAVE_DATABASE_ONLY
               ? pstSave->uiFileCrc != 0
               : IsNextStartupPath(pstSave->uiLrId, 0, pstSave->aucFileName, pstLocal);
}

void CFG_TryUpdateDiffBasePointAfterSave(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiBase = 0; ReadBaseOfSave(*pstSave, uiBase, pstLocal))
        Report(CMF_DBDiff_UpdateBaseID(0, uiBase, "save effect", pstLocal), "UpdateBaseID");
}

void UpdatePointBaseOnSave(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBase = 0;
    if (!ReadBaseOfSave(stSave, uiBase, pstLocal))
        return;
    if (stSave.ucSaveType == CFG_SAVE_DATABASE_ONLY)
        NoteCommitBehindChoice(0, pstLocal);
    // An upgrade has let the flow identifiers begin anew. The old points have higher ones, and would pass for new
    // points.
    if (uiBase == pstLocal->uiConfigID && CMF_DBDiff_GetLastPoint(0, pstLocal) > uiBase)
        CMF_DBDiff_DeleteAll(0, "numbers begin anew", pstLocal);
    Report(CFG_UpdateBaseConfigPointID(uiBase, "save finish", 0, pstLocal), "UpdateBasePoint");
}

bool SaveDatabaseForSection(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBase = 0, uiLast = 0;
    if (!SavesEachCommit(pstLocal->stPolicy) || stSave.uiVrId != 0 ||
        !IsNextStartupPath(stSave.uiLrId, 0, stSave.aucFileName, pstLocal))
        return false;
    CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, pstLocal);
    const CFG_SAVE_REC stRec{.ucSaveType = CFG_SAVE_DATABASE_ONLY};
    return uiBase != 0 && CFG_StartSaveMtnTransWithPrivate(&stRec, nullptr, nullptr, pstLocal) == CFG_OK;
}

// ---- Choices --------------------------------------------------------------------------------------

uint32_t ChooseNextStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    // The points build on the startup file of the board, and hold the commits of all virtual systems.
    const bool bPoints = uiVrID == 0;
    if (uint32_t uiRet = bPoints ? PLT_DmExpectStartup(szName) : CFG_OK)
        return Fail(uiRet, "ExpectStartup");
    const uint32_t uiRet = CFG_UpdateNextStartupFile(uiLrID, uiVrID, szName, pstLocal);
    char szNext[CFG_FILE_NAME_LEN] = "";
    if (CFG_GetNextStartupFile(uiLrID, uiVrID, szNext, pstLocal) == CFG_OK && strcmp(szNext, szName) != 0) {
        PLT_DmExpectStartup("");
        return uiRet;
    }
    RefreshStartupCopy(uiLrID, uiVrID, pstLocal);
    UpdateHeldFileOnChoice(uiVrID, pstLocal);
    NoteChoice(uiVrID, CFG_VsConfigIsSame2NextStartup(uiLrID, uiVrID, pstLocal), pstLocal);
    if (bPoints) {
        const Identity stChosen = DatabaseOfChoice(pstLocal);
        const uint32_t uiBase = BaseOfChoice(stChosen, pstLocal);
        UpdateHeldFilesOnBoardChoice(uiBase, stChosen.uiCode, pstLocal);
        CFG_UpdateBaseConfigPointID(uiBase, "change next startup config", 0, pstLocal);
    }
    TellStandbySavedFiles(uiVrID, "", pstLocal); // the standby must get the base after the file
    // The choice counts, also when the file could not be protected.
    return CFG_OK;
}

void UpdatePointBaseOnReset(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    NoteChoice(uiVrID, false, pstLocal);
    if (uiVrID == 0)
        CFG_UpdateBaseConfigPointID(0, "reset next startup config", 1, pstLocal);
}

// ---- Starts ---------------------------------------------------------------------------------------

void ExpectStartupFileOfProduct(const char *szName)
{
    Report(PLT_DmExpectStartup(szName), "ExpectStartup"); // the restore reads this when it opens the points
}

void UpdatePointBaseOnStart(uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal)
{
    if (PLT_DmArePointsVoid())
        DropVoidDatabases(pstLocal);
    Report(CMF_DBDiff_UpdateBaseID(0, uiFlowId, "Startup", pstLocal), "UpdateBaseID");
}

void SetPointsAside(const char *szReason, CFG_LOCAL_DATA *pstLocal)
{
    Report(CMF_DBDiff_UpdateBaseID(0, 0, szReason, pstLocal), "UpdateBaseID");
    Report(CMF_DBDiff_DeleteRedundantFile(0, 0, pstLocal), "SetPointsAside");
}
