/*
 * Numbers the configuration point and change-log entry that follow a commit, and at a start merges
 * the points behind the saved configuration into its database. After a commit the next number
 * comes from counters shared in the local data; the point is made under it if points are switched
 * on, then the log entry. At a start the cases in which points cannot be used come first: there
 * the points are deleted and the database alone counts. What remains goes to Merge, which tries
 * the whole range in one step and falls back to a second pass without a candidate database.
 */
#include "checkpoint/configuration_point.h"

#include <algorithm>

#include "checkpoint/change_log.h"
#include "debug/log_id.h"
#include "file/startup/point_base.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "restore/replay/second_restore.h"
#include "restore/source/default_configuration.h"
#include "vs/description.h"
#include "vs/reach.h"

namespace
{

// Adding 1 to this would wrap to 0, so both places that count on from an identifier test for it
// first.
constexpr uint32_t LAST_CONFIG_ID = UINT32_MAX;

bool IsOtherVsLocked(uint32_t uiVrID, const CFG_LOCAL_DATA *pstLocal)
{
    uiVrID = ServingVs(pstLocal->uiLrID, uiVrID);
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (stVrCb.uiVrID != uiVrID && stVrCb.stCfgLock.usExclusiveNum != 0)
            return true;
    return false;
}

uint32_t MakePoint(const CFG_SESSION_CB &stSession, uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal)
{
    DEP_SESSION_PUBINFO stInfo{};
    if (uint32_t uiRet = DEP_GetSessionPubInfo(stSession.usSsnId, &stInfo))
        return Fail(uiRet, "Getsess");
    return Report(CMF_GenerateCkpinfo(&stInfo, uiFlowId, pstLocal), "GenerateCkp");
}

// One start's merge of the points behind the saved configuration.
class Merge
{
public:
    Merge(uint32_t uiRdbId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
        : uiRdbId(uiRdbId), uiVrID(uiVrID), pstLocal(pstLocal)
    {
    }

    // All points in one step, or none.
    uint32_t AllAtOnce(uint32_t uiFirst, uint32_t uiLast)
    {
        // A failure here ends the merge with the error; OneByOne is not tried.
        if (uint32_t uiRet = CMF_TPC_BeginCDB(uiRdbId, &uiCdbId)) {
            CFG_BakDiffAndRDBWhenMergeFail();
            CMF_Diag(pstLocal->ThisCid, uiRet, "Begin cdb wrong ,when merge configpoint.");
            return Fail(uiRet, "BeginCDBErr");
        }
        uint32_t uiRet = Run(uiCdbId, uiFirst, uiLast);
        // The commit is tried only after a clean run, and its error lands in uiRet too, so a
        // failed run and a failed commit take the same way back below.
        if (uiRet == CFG_OK && (uiRet = CMF_TPC_CommitCDBEx(uiRdbId, uiCdbId)))
            Log(uiRet, "Commit CDB wrong when merge DBDiff.");
        if (uiRet == CFG_OK) {
            CFG_DEBUG("CFG_ConfigPointMerge2RDB, cdb has been merged.\r\n");
            return CFG_OK;
        }
        Log(uiRet, "Merge DBDiff to CDB wrong.");
        // The failed attempt is dealt with before the second pass, which goes over the same range
        // from uiFirst again.
        CMF_DBDiff_RestoreAfterMergeFailed(uiVrID, uiRdbId, uiCdbId, pstLocal);
        return OneByOne(uiFirst, uiLast);
    }

private:
    uint32_t Run(uint32_t uiInto, uint32_t uiFirst, uint32_t uiLast)
    {
        // uiCurStart and uiCur are filled in by the call. Log prints them, and OneByOne needs
        // uiCur to know where an early end came.
        return CMF_DBDiff_MergeToCDB(uiVrID, uiRdbId, uiInto, uiFirst, uiLast, &uiCurStart, &uiCur, pstLocal);
    }
    // As far as it goes; what cannot be merged is set aside.
    uint32_t OneByOne(uint32_t uiFirst, uint32_t uiLast)
    {
        // CFG_DB_NONE in place of a candidate database is what sets this pass apart from the one
        // in AllAtOnce.
        uint32_t uiRet = Run(CFG_DB_NONE, uiFirst, uiLast);
        Log(uiRet, "Merge DBDiff to CDB by CommitForEachPoint mode.");
        if (uiRet == PLT_ERR_MERGE_ENDED_EARLY) {
            CMF_DBDiff_DeleteRedundantFile(uiVrID, uiCur, pstLocal);
            return Fail(uiRet, "MergeEndedEarly"); // for the warning: the start goes on
        }
        return uiRet ? Fail(uiRet, "MergeToCDB") : CFG_OK;
    }
    void Log(uint32_t uiRet, const char *szWhat) const
    {
        CMF_Diag(pstLocal->ThisCid, uiRet, "%s RDBId=%u, CDBId=%u, CurStartPoint=%u, CurPoint=%u", szWhat, uiRdbId,
                 uiCdbId, uiCurStart, uiCur);
    }

    uint32_t uiRdbId, uiVrID;
    CFG_LOCAL_DATA *pstLocal;
    uint32_t uiCdbId = CFG_DB_NONE, uiCurStart = 0, uiCur = 0;
};

// An upgrade that has locked saves brings its own configuration.
bool IsSaveLockedByUpgrade(const CFG_LOCAL_DATA *pstLocal)
{
    // The function's own address is tested before the call: where it is absent, the flag counts as
    // 0 and saves as not locked.
    const uint32_t uiFlag = PDT_GetLockSaveCfgFlag ? PDT_GetLockSaveCfgFlag() : 0;
    if (uiFlag == 0)
        return false;
    CFG_DEBUG(" CFG_ConfigPointMerge2RDB Upgrade Lock Save. uiRet :0x%x\r\n", uiFlag);
    char szText[96];
    snprintf_truncated_s(szText, sizeof(szText), "no need to merge configpoint files because of edit lock uiRet=0x%x",
                         uiFlag);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_TRANSFER, "%s%s%s", "DBDiff", szText, "");
    return true;
}

} // namespace

// ---- After a commit --------------------------------------------------------------------------------

uint32_t CFG_CalcAndGetSyncDiffConfigID(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // Beside another virtual system's lock that one's commit has not raised the identifier yet.
    const uint32_t uiSource = IsOtherVsLocked(uiVrID, pstLocal)
                                  ? std::max(pstLocal->uiSyncDiffConfigID, pstLocal->uiConfigID)
                                  : pstLocal->uiConfigID;
    // Stores the next number but returns the one before it. With uiConfigID 41 and no other lock,
    // 42 is stored and 41 returned. With another system's lock and 43 already stored, 43 is
    // returned and 44 stored. At the last identifier the count restarts, and the returned maximum
    // tells the caller so.
    pstLocal->uiSyncDiffConfigID = uiSource == LAST_CONFIG_ID ? CFG_CONFIGID_AFTER_OVERFLOW : uiSource + 1;
    return uiSource;
}

uint32_t CFG_CreateConfigPoint(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID, uint8_t ucChgType,
                               CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    return CFG_CreateConfigPointBySessionInfo(pstSession, uiLrID, uiVrID, ucChgType, pstLocal);
}

uint32_t CFG_CreateConfigPointBySessionInfo(const CFG_SESSION_CB *pstSession, uint32_t, uint32_t uiVrID,
                                            uint8_t ucChgType, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstSession || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    // Comes before the counter is touched, so a second restore uses up no number.
    if (SecondRestoreRuns(pstLocal)) {
        CFG_DEBUG("do not create configpoint during 2nd restore.\r\n");
        return CFG_OK;
    }
    // This is no mere read: it moves uiSyncDiffConfigID on, so call it once per commit. A failure
    // further down does not take the number back.
    const uint32_t uiBasis = CFG_CalcAndGetSyncDiffConfigID(uiVrID, pstLocal);
    if (uiBasis == LAST_CONFIG_ID) { // numbers start anew, and old ones would mean something else
        uint32_t uiRet = MIM_LIB_CKP_ClearAllCkpAndCkpMngRecs(pstSession->usSsnId, pstLocal);
        // Finding nothing to clear is as good as having cleared it. This commit then gets neither
        // point nor log entry.
        if (uiRet && uiRet != PLT_ERR_NOT_FOUND)
            return Fail(uiRet, "ClearCkpInfo");
        CFG_DEBUG("Delete checkpoint beacaue configflowid exceed to 0xFFFFFFFF.\r\n");
        return CFG_OK;
    }
    // Cannot wrap, as the maximum has returned above, and equals the number just stored in
    // uiSyncDiffConfigID.
    const uint32_t uiFlowId = uiBasis + 1;
    // Without the flag only the log entry is written. With it the point comes first, so a point
    // that fails leaves no entry behind.
    if (pstLocal->SynCfgIdConfigFlag)
        if (uint32_t uiRet = MakePoint(*pstSession, uiFlowId, pstLocal))
            return uiRet;
    if (uint32_t uiRet = CFG_CreateConfigChangeLog(pstSession, uiFlowId, ucChgType, pstLocal))
        return Fail(uiRet, "CreateConfig");
    CFG_DEBUG("create one checkpoint and log, configFlowId=%u.\r\n", uiFlowId);
    return CFG_OK;
}

// ---- At a start ------------------------------------------------------------------------------------

uint32_t CFG_ConfigPointDeleteAll(uint32_t uiKeepCopy, uint32_t uiVrID, const char *szReason, CFG_LOCAL_DATA *pstLocal)
{
    // The copy has to be taken while the files still exist, hence before the deletion.
    if (uiKeepCopy)
        CFG_BakDiffAndRDBWhenMergeFail();
    return CMF_DBDiff_DeleteAll(uiVrID, szReason, pstLocal);
}

uint32_t CFG_ConfigPointMerge2RDB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // Returns before anything is read or deleted, so the points stay as they are.
    if (IsSaveLockedByUpgrade(pstLocal))
        return CFG_OK;
    uint32_t uiRdbId = CFG_DB_NONE;
    Block<CFG_VS_RDB_DESC> desc(NewBlock<CFG_VS_RDB_DESC>(pstLocal));
    // The order matters: the descriptor is read only into a block that exists and with an
    // identifier that was found.
    if (!desc || CFG_GetRDBID(uiLrID, uiVrID, &uiRdbId, pstLocal) ||
        MIM_RDB_ReadDescOf(uiRdbId, reinterpret_cast<uint8_t *>(desc.get()))) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_CFGCONFIGDATA_FILE_INVALIDATA,
                 "Read Rdb Desc wrong when merge config point to RDB.");
        return CFG_ERR_CFGCONFIGDATA_FILE_INVALIDATA;
    }
    // Without points the database as it was restored is all there is.
    auto startFromDatabase = [&](const char *szReason, bool bKeepCopy = false) {
        LeaveWhatRan(pstLocal);
        CFG_ConfigPointDeleteAll(bKeepCopy, uiVrID, szReason, pstLocal);
        // The base comes from the database's descriptor, since the points have just been deleted.
        UpdatePointBaseOnStart(desc->CfgChgFlowID, pstLocal);
        return CFG_OK;
    };
    if (!CMF_DBDiff_IsVersionMatch(uiVrID, desc.get(), pstLocal))
        return startFromDatabase("Version Not Match");
    if (desc->MagicID == 0)
        return startFromDatabase("MagicID is 0 after DBUpgrade");
    if (PLT_DmArePointsForeignTo(desc->CfgChgFlowID, desc->MagicID))
        return startFromDatabase("Points of the time before a fill");

    // Asked before the trials are undone, so that the answer describes what the start found.
    const bool bLost = PLT_DmMayHaveLostPoints();
    const bool bTried = Report(PLT_DmUndoTrials(), "UndoTrials"); // nobody has confirmed them
    // Turns a success into CFG_ERR_FILE_INVALIDATA when points may be lost or trials were undone;
    // an error that is already there passes unchanged.
    const auto end = [=](uint32_t uiRet) {
        return (bLost || bTried) && !uiRet ? Fail(CFG_ERR_FILE_INVALIDATA, "Merge") : uiRet;
    };
    uint32_t uiBase = 0, uiLast = 0;
    const uint32_t uiRet = CMF_DBDiff_GetEntirety(uiVrID, 0, &uiBase, &uiLast, pstLocal);
    if (uiRet == PLT_ERR_POINTS_OLDER) {
        Note("SkipAllDBDiff");
        return end(startFromDatabase("All points less than RDB"));
    }
    if (uiRet && uiRet != PLT_ERR_NO_POINT) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "CMF_DBDiff_GetEntirety, BaseNumber=%u,LastNumber=%u,CfgChgFlowID=%u",
                 uiBase, uiLast, static_cast<uint32_t>(desc->CfgChgFlowID));
        // The lambda's CFG_OK is dropped here: the start goes on from the database, but the caller
        // still gets the error, and a copy is kept.
        startFromDatabase("Verify configpoint when merge", true);
        return Fail(uiRet, "MergeFail");
    }
    // Noted before the range is known to hold anything: base 7 and last 7 give from 8 to 7, an
    // empty range.
    if (CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal)) {
        pstVrCb->uiRestorePointFrom = uiBase + 1;
        pstVrCb->uiRestorePointTo = uiLast;
    }
    if (uiRet == PLT_ERR_NO_POINT || uiBase >= uiLast) {
        Note("FirstId0");
        return end(startFromDatabase("no point merged"));
    }
    // The base itself is already in the database, so base 7 and last 10 merge points 8 to 10.
    return end(Merge(uiRdbId, uiVrID, pstLocal).AllAtOnce(uiBase + 1, uiLast));
}
