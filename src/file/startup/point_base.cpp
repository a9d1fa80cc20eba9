#include "file/startup/point_base.h"

#include <string>
#include <utility>

#include "backup/event/saved_file_event.h"
#include "backup/tell_standby.h"
#include "commit/trial/testrun.h"
#include "file/configuration_file.h"
#include "file/save/own_save.h"
#include "file/save/save_files.h"
#include "file/startup/choice.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_copy.h"
#include "file/startup/startup_file.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "platform/helpers/comparison.h"
#include "platform/model/point.h"
#include "restore/dcn.h"
#include "vs/held_file.h"

namespace
{

// What a database says of itself: its last change, and the code of the save that wrote it.
struct Identity {
    uint32_t uiFlowId = 0, uiCode = 0;
    bool operator==(const Identity &) const = default;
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

// Whether each commit since the base has its point.
bool ArePointsWhole(uint32_t &uiBase, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLast = 0;
    const uint32_t uiRet = CMF_DBDiff_FastGetEntirety(0, &uiBase, &uiLast, pstLocal);
    return uiRet == CFG_OK || uiRet == PLT_ERR_NO_POINT || uiRet == PLT_ERR_POINTS_OLDER;
}

// Whether the file has the running configuration.
bool HasWhatRuns(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    CFG_CFGFILE_REC stRec{};
    return CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szPath, pstLocal) == CFG_OK && KEL_VFS_IsFileExist(szPath) &&
           CFG_GetCfgFileRecord(uiLrID, uiVrID, pstLocal, szName, &stRec) == CFG_OK &&
           stRec.uiConfigID == DEP_VsConfigIDGet(uiLrID, uiVrID);
}

// Whether the file was saved last, and nobody has committed since, in no virtual system either. The points can build on
// its database then, if this version can load it. Flow identifiers are used again after a start from an older file, and
// codes are not.
bool WasSavedLast(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szStartup[CFG_PATH_LEN] = "", szPath[CFG_PATH_LEN] = "";
    Identity stFile, stNow;
    return CFG_MakeStartupFullPath(pstLocal->uiLrID, 0, szName, szStartup, pstLocal) == CFG_OK &&
           FindDatabaseOf(szStartup, szPath, pstLocal) && ReadIdentity(szPath, stFile, pstLocal) && stFile.uiCode &&
           CFG_GetDBPrivInfo(pstLocal->uiLrID, 0, &stNow.uiFlowId, &stNow.uiCode, pstLocal) == CFG_OK &&
           stFile == stNow && CMF_VerifyMimVersion(nullptr, szPath, nullptr, pstLocal->ThisCid) == CFG_OK;
}

// The base is read from the files, because the next start reads them. If that fails, the base stays: nothing else tells
// which points are still needed. It stays, too, where the points do not lead from the file to what runs: somebody has
// committed since, and had no base for a point. In an upgrade no commit is to outlast the next start.
bool ReadBaseOfSave(const CFG_SAVE_CONTEXT &stSave, uint32_t &uiBase, CFG_LOCAL_DATA *pstLocal)
{
    Identity stId;
    if (!CFG_IsNeedUpdataBaseConfigID(&stSave, pstLocal))
        return false;
    const bool bKnown = ReadStartupIdentity(stId, pstLocal);
    CMF_Diag(pstLocal->ThisCid, bKnown ? CFG_OK : CFG_ERR_FILE_INVALIDATA, "get verify info basenum:%u, magiccode:%u",
             stId.uiFlowId, stId.uiCode);
    uiBase = stId.uiFlowId;
    if (!bKnown || !DEP_GetCanSaveConfigPointFlag() || PLT_DmDoPointsLead(uiBase, pstLocal->uiConfigID))
        return bKnown;
    KeepCommits(0, pstLocal);
    return false;
}

// The next start gives the configuration of the startup file, if there is one.
void LeaveWhatRuns(const char *szReason, uint32_t uiReset, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_UpdateBaseConfigPointID(0, szReason, uiReset, pstLocal) == CFG_OK)
        DropStore();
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
           uiBase != 0 && !IsStoreBeingReplaced();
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
        if (!IsUpgrading(pstLocal)) // until it is over, there are none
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
    if (uiBaseId == 0 || HasStore(pstLocal)) // the points do not build on the startup file
        return CFG_OK;
    uint32_t uiRet = CFG_NextStartUpFile_GetVerifyInfo(pstLocal->uiLrID, 0, &uiBaseId, &uiCode, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CMF_DBDiff_UpdateBaseID(0, uiBaseId, "update slave point", pstLocal);
    if (uiRet)
        Fail(uiRet, "update");
    CFG_DEBUG("update slave point ret 0x%x", uiRet);
    return uiRet;
}

bool HasOwnNextStart(const CFG_LOCAL_DATA *pstLocal)
{
    return SavesEachCommit(pstLocal->stPolicy) && !(IsUpgrading(pstLocal) && RPM_IsOnIssuStat());
}

uint32_t TakeBaseOfBatch(uint32_t &uiBase, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiOfBatch = pstLocal->stFile.uiBaseOfBatch;
    // A protected board runs less than is to come back.
    Identity stStartup;
    const bool bPoints =
        RunsProtected(pstLocal) && ReadStartupIdentity(stStartup, pstLocal) && stStartup.uiFlowId == uiOfBatch;
    uiBase = bPoints ? uiOfBatch : 0;
    return uiOfBatch && !bPoints ? ReplaceStore(pstLocal) : ReplaceStoreByStartupFile(pstLocal);
}

uint32_t RestorePointBase(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBase = 0, uiOwn = 0, uiLast = 0;
    if (pvData && uiLen >= sizeof(uiBase))
        memcpy(&uiBase, pvData, sizeof(uiBase));
    CMF_DBDiff_FastGetEntirety(0, &uiOwn, &uiLast, pstLocal);
    if (!HasOwnNextStart(pstLocal))
        return CMF_DBDiff_RealBackupRestore(uiLen, pvData, pstLocal);
    if (pstLocal->stBackupCb.BatchState != CFG_BATCH_END) { // until all has come, this board has its own
        pstLocal->stFile.uiBaseOfBatch = uiBase;
        return CFG_OK;
    }
    if (uiBase) // behind a choice that is only the case when somebody has committed
        NoteCommitBehindChoice(0, pstLocal);
    Identity stStartup, stNow;
    const bool bRunsBase = CFG_GetDBPrivInfo(pstLocal->uiLrID, 0, &stNow.uiFlowId, &stNow.uiCode, pstLocal) == CFG_OK &&
                           stNow.uiFlowId == uiBase;
    const bool bSaved = uiBase && ChoiceOf(0, pstLocal) == Choice::NONE && ReadStartupIdentity(stStartup, pstLocal) &&
                        stStartup.uiFlowId == uiBase &&
                        (!bRunsBase || stStartup == stNow); // an older file may have that number, too
    if (uiBase && uiBase != uiOwn && !bSaved)               // the active board has a store
        return WriteStore(pstLocal);
    if (bSaved)
        DropStore(); // before the points that it needs
    const uint32_t uiRet = CMF_DBDiff_RealBackupRestore(uiLen, pvData, pstLocal);
    if (!uiBase)
        DropStore();
    return uiRet;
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
    return IsNextStartupPath(pstSave->uiLrId, 0, pstSave->aucFileName, pstLocal);
}

void CFG_TryUpdateDiffBasePointAfterSave(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBase = 0;
    if (!ReadBaseOfSave(*pstSave, uiBase, pstLocal))
        return;
    const bool bWaited = PLT_DmDoPointsWait();
    if (PLT_DmArePointsVoid()) // so is a store, until now
        DropStore();
    if (!Report(CMF_DBDiff_UpdateBaseID(0, uiBase, "save effect", pstLocal), "UpdateBaseID") && bWaited)
        UpdateHeldFilesOnNewBase(pstLocal);
}

uint32_t PreparePointBaseForSave(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal)
{
    if (stSave.uiVrId || !IsNextStartupPath(stSave.uiLrId, 0, stSave.aucFileName, pstLocal))
        return CFG_OK;
    if (!WritesStartupDatabase(stSave, pstLocal))
        return KeepInStore(pstLocal); // no database will fit the new text
    // The file has a running trial, too, and with the base 0 nothing takes that back.
    const bool bTrial = IsTrialElsewhere(CFG_VS_ALL, pstLocal) && PLT_DmArePointsVoid() && !PLT_DmDoPointsWait();
    return bTrial ? WriteStore(pstLocal) : CFG_OK;
}

void UpdatePointBaseOnSave(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal)
{
    if (stSave.uiRet && ChoiceOf(0, pstLocal) == Choice::CHOSEN && HasStore(pstLocal))
        return LeaveWhatRuns("save failed", 0, pstLocal); // nobody has committed, and the file is as it was
    uint32_t uiBase = 0;
    if (!ReadBaseOfSave(stSave, uiBase, pstLocal))
        return;
    DropStore(); // before the points that it needs
    Report(CFG_UpdateBaseConfigPointID(uiBase, "save finish", 0, pstLocal), "UpdateBasePoint");
}

// ---- Choices --------------------------------------------------------------------------------------

namespace
{

// The startup file has just been saved with what runs.
void BuildOnStartupFile(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiFlowId = 0, uiCode = 0;
    if (CFG_GetDBPrivInfo(pstLocal->uiLrID, 0, &uiFlowId, &uiCode, pstLocal))
        return;
    DropStore(); // before the points that it needs
    CFG_UpdateBaseConfigPointID(uiFlowId, "change next startup config", 0, pstLocal);
}

} // namespace

uint32_t ChooseNextStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, bool bSaved,
                               CFG_LOCAL_DATA *pstLocal)
{
    // The points are the board's, and hold the commits of all virtual systems.
    const bool bPoints = uiVrID == 0 && SavesEachCommit(pstLocal->stPolicy);
    const bool bBuilds = bPoints && WasSavedLast(szName, pstLocal);
    bool bRuns = bSaved || bBuilds || HasWhatRuns(uiLrID, uiVrID, szName, pstLocal);
    // Whoever chooses what runs gives up no commit, also of a virtual system. So that goes on while the name changes.
    // Where something else waits for the next start, a store would give that up before the choice counts.
    const bool bWaits = !bSaved && PLT_DmDoPointsWait();
    if (bPoints && bRuns && !bBuilds) {
        const uint32_t uiRet = bWaits ? CFG_OK : WriteStore(pstLocal);
        if (uiRet && !HasWhatRuns(uiLrID, uiVrID, szName, pstLocal)) // somebody has committed since the save
            return Fail(uiRet, "NoStore");
        bRuns = !bWaits && !uiRet;
    }
    const bool bOther = bPoints && !bRuns;
    if (uint32_t uiRet = bOther ? PLT_DmExpectStartup(szName) : CFG_OK)
        return Fail(uiRet, "ExpectStartup");
    const uint32_t uiRet = CFG_UpdateNextStartupFile(uiLrID, uiVrID, szName, pstLocal);
    char szNext[CFG_FILE_NAME_LEN] = "";
    if (CFG_GetNextStartupFile(uiLrID, uiVrID, szNext, pstLocal) == CFG_OK && strcmp(szNext, szName) != 0) {
        if (bOther)
            PLT_DmExpectStartup("");
        return uiRet;
    }
    RefreshStartupCopy(uiLrID, uiVrID, pstLocal);
    UpdateHeldFileOnChoice(uiVrID, bRuns, pstLocal);
    NoteChoice(uiVrID, bRuns, pstLocal);
    if (bOther)
        LeaveWhatRuns("change next startup config", 0, pstLocal);
    else if (bBuilds)
        BuildOnStartupFile(pstLocal);
    TellStandbySavedFiles(uiVrID, "", pstLocal); // the standby must get the base after the file
    // The choice counts, also when the file could not be protected.
    return CFG_OK;
}

void UpdatePointBaseOnReset(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    NoteChoice(uiVrID, false, pstLocal);
    if (uiVrID == 0)
        LeaveWhatRuns("reset next startup config", 1, pstLocal);
}

namespace
{

// It outlives the component.
struct {
    std::string file; // empty: none
    uint32_t uiFlowId = 0;
} g_stAside;

} // namespace

void SetChoiceAside(const char *szDatabase, CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_FILE_NAME_LEN] = "";
    Identity stId;
    if (!PLT_DmArePointsVoid() || ChoiceOf(0, pstLocal) != Choice::CHOSEN ||
        CFG_GetNextStartupFile(pstLocal->uiLrID, 0, szName, pstLocal) || !*szName ||
        !ReadIdentity(szDatabase, stId, pstLocal))
        return;
    SetChoice(0, Choice::COMMITTED, pstLocal);
    uint32_t uiRet = CMF_DBDiff_DeleteAll(0, "choice set aside", pstLocal);
    if (!uiRet)
        uiRet = CMF_DBDiff_UpdateBaseID(0, stId.uiFlowId, "choice set aside", pstLocal);
    if (Report(uiRet, "SetChoiceAside"))
        return SetChoice(0, Choice::CHOSEN, pstLocal);
    g_stAside = {szName, stId.uiFlowId};
}

void ChooseAgain(CFG_LOCAL_DATA *pstLocal)
{
    const auto [file, uiFlowId] = std::exchange(g_stAside, {});
    uint32_t uiRuns = 0;
    char szNext[CFG_FILE_NAME_LEN] = "";
    if (!file.empty() && IsActiveBoard(pstLocal) && ChoiceOf(0, pstLocal) == Choice::COMMITTED &&
        CFG_GetNextStartupFile(pstLocal->uiLrID, 0, szNext, pstLocal) == CFG_OK && szNext == file &&
        CFG_GetDBPrivInfo(pstLocal->uiLrID, 0, &uiRuns, nullptr, pstLocal) == CFG_OK && uiRuns == uiFlowId)
        Report(ChooseNextStartupFile(pstLocal->uiLrID, 0, file.c_str(), false, pstLocal), "ChooseAgain");
}

// ---- Starts ---------------------------------------------------------------------------------------

void LeaveWhatRan(CFG_LOCAL_DATA *pstLocal)
{
    if (!PLT_DmArePointsVoid())
        return;
    ReplayHeldFiles(pstLocal);
    DropStore();
}

void UpdatePointBaseOnStart(uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal)
{
    Report(CMF_DBDiff_UpdateBaseID(0, uiFlowId, "Startup", pstLocal), "UpdateBaseID");
}

void SetPointsAside(const char *szReason, CFG_LOCAL_DATA *pstLocal)
{
    if (PLT_DmDoPointsWait())
        return;
    Report(CMF_DBDiff_UpdateBaseID(0, 0, szReason, pstLocal), "UpdateBaseID");
    LeaveWhatRan(pstLocal);
    Report(CMF_DBDiff_DeleteRedundantFile(0, 0, pstLocal), "SetPointsAside");
}

void LeaveToNextStart(const char *szReason, CFG_LOCAL_DATA *pstLocal)
{
    if (!SavesEachCommit(pstLocal->stPolicy) || !PLT_DmLeaveToNextStart())
        SetPointsAside(szReason, pstLocal);
}
