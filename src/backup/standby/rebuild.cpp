/*
 * Carries out on the standby what the master reports of a commit. CFG_RestoreSession prepares the
 * session with a renewed candidate; CFG_BakRestoreDelDep later commits that candidate or drops it,
 * by the master's result. CFG_BakRestoreTblData goes another way: it writes records straight into
 * the running database and replaces those already there under the same key, which
 * CFG_BuildKeyCondForRDB finds with the layout kept in g_stKeyCache. The remaining functions align
 * the configuration ids and clear candidates away.
 */
#include "backup/standby/rebuild.h"

#include <algorithm>
#include <array>
#include <span>

#include "backup/payload.h"
#include "checkpoint/configuration_point.h"
#include "checkpoint/file_name.h"
#include "commit/trial/testrun.h"
#include "file/save/own_save.h"
#include "file/startup/choice.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "ha/role/take_over_lock.h"
#include "platform/database/base_data.h"
#include "platform/database/candidates.h"
#include "platform/database/records.h"
#include "platform/database/running.h"
#include "platform/database/tables.h"
#include "platform/helpers/comparison.h"
#include "platform/helpers/display.h"
#include "platform/model/class.h"
#include "platform/model/index.h"
#include "platform/model/master_atom.h"
#include "platform/model/point.h"
#include "platform/model/result_table.h"
#include "session/candidate.h"
#include "session/session.h"
#include "vs/held_file.h"
#include "vs/life_cycle.h"

namespace
{

constexpr uint32_t CACHED_KEYS = 8;

// ---- The end of a commit

struct Ending {
    CFG_LOCAL_DATA *pstLocal;
    const CFG_SESSION_CB &stSession;
    uint16_t usSessionId;
    uint32_t uiCdbId, uiRdbId; // as they were: the session forgets its candidate with the commit
};

// The point is made while the candidate still exists; held files, indexes and the configuration id
// follow the commit. If CMF_TPC_CommitCDB fails, the candidate and the new point go; after it,
// errors no longer undo anything.
uint32_t Commit(const Ending &stEnd, uint8_t ucChangeLog, bool bTrial)
{
    const auto [pstLocal, stSession, usSessionId, uiCdbId, uiRdbId] = stEnd;
    const uint32_t uiLrID = stSession.uiLrId, uiVrID = stSession.uiVrId;
    TellPointsOfTrial(uiVrID, bTrial, pstLocal);                  // should this board start alone
    const uint32_t uiLast = CMF_DBDiff_GetLastPoint(0, pstLocal); // points may be forbidden
    // A missing point does not stop the commit, or this board's running configuration would fall
    // behind the master's.
    if (Report(CMF_CreateConfigPoint(uiCdbId, uiRdbId, usSessionId, pstLocal), "CrtPoint4Ssn"))
        NoteNoRoom(pstLocal);
    // True if a point really was added. With 7 as the last point before and 8 now, a failed commit
    // deletes 8; with 7 both times it must delete nothing, or an earlier commit loses its point.
    const bool bPoint = CMF_DBDiff_GetLastPoint(0, pstLocal) != uiLast;
    Report(CFG_CreateConfigPoint(usSessionId, uiLrID, uiVrID, ucChangeLog, pstLocal), "CreateConfigPoint");

    if (uint32_t uiRet = CMF_TPC_CommitCDB(usSessionId, 0, pstLocal->uiVsMode)) {
        Fail(uiRet, "CommitCDB");
        CMF_Diag(pstLocal->ThisCid, uiRet, "[CommitCDB]Restore DelDep uiCDBId=%u, Ssn=%u.", uiCdbId, usSessionId);
        DropCandidate(usSessionId, pstLocal);
        if (bPoint)
            CFG_DeleteLastConfigPoint(uiLrID, uiVrID, pstLocal);
        return uiRet;
    }
    // From here on the changes are in force, so their point stays whatever fails.
    const bool bKept = !bTrial && TrialStateOf(uiVrID, pstLocal) != CFG_TESTRUN_ABORTING;
    // A commit on trial, or one made while a trial is being aborted, leaves no note here. Of the
    // others, KeepCommits takes those that the policy does not save one by one.
    if (bKept && !SavesEachCommit(pstLocal->stPolicy))
        KeepCommits(uiVrID, pstLocal);
    else if (bKept && DomainOfChoice(uiVrID, pstLocal)) // of the board's the base of the points tells it
        NoteCommitBehindChoice(uiVrID, pstLocal);
    UpdateHeldFileOnCommit(uiVrID, pstLocal);
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (DEP_VsStateGet(uiLrID, stVrCb.uiVrID) == CFG_VS_RESTORING) // its replay comes in the first one's session
            UpdateHeldFileOnCommit(stVrCb.uiVrID, pstLocal);
    MIB_LIB_DebugRsltseq(CFG_OK, pstLocal);
    Report(MIM_RefreshMasterCacheForDimCfgWhiteList(uiRdbId, pstLocal), "DimCfgWhiteList");
    // An error here or in the configuration id skips the steps below it, while the committed data
    // and the point remain.
    if (uint32_t uiRet = CMF_IndexCommit(usSessionId, uiRdbId, uiCdbId, 0, pstLocal))
        return Fail(uiRet, "IndexCommit");
    if (uint32_t uiRet = CFG_UpdateConfigID(uiLrID, uiVrID, 1, pstLocal))
        return Fail(uiRet, "UpdateConfigID");
    if (DEP_SessionIsPatchMim(usSessionId))
        Report(
            MIM_UpdateGlobalMasterAtom(static_cast<MIM_MASTER_ATOM *>(DEP_SessionGetMasterAtom(usSessionId)), pstLocal),
            "GlobalMasterAtom");
    return Report(stSession.pstOperVr ? CFG_ClearOperVRListAndIndexOnSuccess(usSessionId, pstLocal) : CFG_OK,
                  "ClearOper");
}

// The master's error is recorded, not returned: the caller hears whether the candidate could be
// dropped, so the answer can be CFG_OK.
uint32_t Abandon(const Ending &stEnd, uint32_t uiResult)
{
    CMF_DBG_Report(0, uiResult, 0, 0, "CfgRollbackCdb", __FILE__, __LINE__, __func__);
    return DropCandidate(stEnd.usSessionId, stEnd.pstLocal);
}

// ---- Keys of a table

struct CachedKey {
    uint8_t ucFieldId;
    uint16_t usLen;
    uint32_t uiOffset;
};
// A batch brings many records of one table in a row.
struct KeyCache {
    uint32_t uiDbId = CFG_DB_NONE;
    uint16_t usTableId = 0;
    uint32_t uiKeyNum = 0;
    std::array<CachedKey, CACHED_KEYS> astKey{};
};
// Has room for one table. It outlives the call, so a table's key layout must not change while it
// is cached here.
KeyCache g_stKeyCache;

bool AddKey(CMF_DB_CONDS &stConds, const CachedKey &stKey, uint32_t uiRecLen, const uint8_t *pucRec)
{
    // The offset is compared first, so the subtraction cannot wrap: in a record of 20 bytes,
    // offset 18 leaves 2, and a field of 4 is refused.
    if (stConds.usNum >= std::size(stConds.astCond) || stKey.usLen > sizeof(stConds.astCond[0].aucValue) ||
        stKey.uiOffset > uiRecLen || stKey.usLen > uiRecLen - stKey.uiOffset)
        return false;
    CMF_DB_COND &stCond = stConds.astCond[stConds.usNum++];
    stCond = {};
    stCond.ucFieldId = stKey.ucFieldId;
    memcpy(stCond.aucValue, pucRec + stKey.uiOffset, stKey.usLen);
    return true;
}

// Works out the layout from one record, as the distance of the value from the record's start. The
// cache applies it to later records, so a field must lie at the same place in all of them.
bool FindKey(const MIM_TBL_INFO &stInfo, uint16_t usFieldId, const uint8_t *pucRec, CachedKey &stKey)
{
    const auto *pucValue = static_cast<const uint8_t *>(MIM_GetFidValAddrFromRecByFid(&stInfo, pucRec, usFieldId));
    const std::span<const CMF_DB_FIELD> fields(stInfo.pstFields, stInfo.uiFieldNum);
    const auto pstField = std::ranges::find(fields, usFieldId, &CMF_DB_FIELD::usFieldId);
    if (!pucValue || pstField == fields.end())
        return false;
    stKey = {static_cast<uint8_t>(usFieldId), pstField->usStoredLen, static_cast<uint32_t>(pucValue - pucRec)};
    return true;
}

// ---- Records of temporary tables

bool FindClass(uint16_t usTableId, MIM_CLASS_INFO &stInfo, uint32_t &uiRet, CFG_LOCAL_DATA *pstLocal)
{
    // False has two meanings: with an error in uiRet a lookup failed; with CFG_OK no class belongs
    // to the table, or its class has no key.
    uint32_t uiMasterDbId = CFG_DB_NONE, uiNum = 0, *puiCid = nullptr;
    if ((uiRet = CFG_GetMasterDBID(&uiMasterDbId, pstLocal)) ||
        (uiRet = MIM_GetSysAllDimClass(uiMasterDbId, &puiCid, &uiNum, pstLocal)))
        return false;
    Block<uint32_t> owned(puiCid);
    for (uint32_t uiNo = 0; uiNo < uiNum; ++uiNo) {
        const uint32_t uiCid = puiCid[uiNo];
        // The table number is bits 28 to 30 of the class id, moved down to 13 to 15, with its low
        // 13 bits: 0x10000005 gives 0x2005. The first match decides.
        if ((((uiCid >> 15) & 0xE000) | (uiCid & 0x1FFF)) != usTableId)
            continue;
        uiRet = CMF_GetCfgClassInfo(uiCid, &stInfo, pstLocal);
        return uiRet == CFG_OK && stInfo.usKeyNum;
    }
    return false;
}

// What is there already under the record's key makes place for it.
uint32_t Merge(const CMF_DB_TBLREQ &stReq, const uint8_t *pucRec, CMF_DB_CONDS &stConds)
{
    uint32_t uiRet = CMF_MergeTblData(&stReq, pucRec);
    if (uiRet != PLT_ERR_EXISTS)
        return uiRet;
    if ((uiRet = CFG_BuildKeyCondForRDB(stReq.uiDbId, stReq.usTblId, stReq.uiRecLen, pucRec, &stConds)))
        return uiRet;
    if (!stConds.usNum)
        return PLT_ERR_EXISTS; // without a key every record would go
    if ((uiRet = CMF_TPC_DeleteRec(CFG_DB_NONE, stReq.uiDbId, stReq.usTblId, &stConds, nullptr)))
        return uiRet;
    return CMF_MergeTblData(&stReq, pucRec);
}

// Errors are reported but not returned, so one bad record does not keep the others out.
void MergeRecord(const CMF_DB_TBLREQ &stReq, const MIM_CLASS_INFO &stClass, const uint8_t *pucRec,
                 CMF_DB_CONDS &stConds, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = Merge(stReq, pucRec, stConds)) {
        Fail(uiRet, "Err4Tbl");
        return;
    }
    uint32_t uiVsId = 0;
    // A class without usVsFid leaves uiVsId at 0. If the id cannot be read, no index is restored.
    uint32_t uiRet =
        stClass.usVsFid ? MIM_LIB_GetVisibleVRFromRecByClassInfo(&stClass, pucRec, &uiVsId, pstLocal) : CFG_OK;
    if (!uiRet)
        uiRet = MIM_LIB_RestoreIndexOfDefaultRecByClassInfo(stReq.uiDbId, &stClass, pucRec, pstLocal->uiLrID, uiVsId);
    Report(uiRet, "updateindex");
}

} // namespace

// The session must be found before its state changes, and the candidate renewed before its id is
// asked for. An error leaves the earlier steps done.
uint32_t CFG_RestoreSession(CFG_LOCAL_DATA *pstLocal, const CFG_BAK_DEP_START *pstStart)
{
    if (!pstLocal || !pstStart)
        return Fail(CFG_ERR_PARA_NULLPTR, "DepStart");
    const uint16_t usSessionId = pstStart->usSessionId;
    uint32_t uiDepDbId = CFG_DB_NONE, uiCdbId = CFG_DB_NONE, uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetDepositoryDBID(&uiDepDbId, pstLocal))
        return Fail(uiRet, "GetDepository");
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_COMMIT_EFFECT, pstLocal))
        return Fail(uiRet, "UpdateSession");

    CFG_SetCkpSaveFlag(usSessionId, pstStart->uiSaveCkp);
    CFG_DEBUG("[CFG HA] Clear rsltSeq talbe, SessionID = %u. \r\n", usSessionId);
    if (uint32_t uiRet = RenewCandidate(usSessionId, pstLocal))
        return uiRet;
    CFG_DEBUG("[CFG HA] Create rsltSeq talbe. \r\n");
    uint16_t usTblId = 0;
    if (uint32_t uiRet = MIM_LIB_GetRsltseqTblId(pstSession->uiVrId, uiDepDbId, &usTblId, pstLocal))
        return Fail(uiRet, "GetRsltseq");
    if (uint32_t uiRet = DEP_SessionGetDBID(usSessionId, &uiCdbId, &uiRdbId))
        return Fail(uiRet, "GetDBID");
    return Report(MIM_LIB_DeleteBookTblByCdbId(uiCdbId, pstLocal), "DeleteBook");
}

uint32_t CFG_BakRestoreDelDep(CFG_LOCAL_DATA *pstLocal, const CFG_DESTROY_DEP_BAK *pstEnd)
{
    if (!pstLocal || !pstEnd)
        return Fail(CFG_ERR_PARA_NULLPTR, "DepEnd");
    const uint16_t usSessionId = pstEnd->usSessionId;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    // Without a candidate there is nothing to commit or drop. The state is set back just for
    // CFG_ERR_RECORD_NOT_EXIST; other results leave it as it is.
    if (pstSession->uiCandidateConfigDataID == CFG_DB_NONE) {
        if (pstEnd->uiResult == CFG_ERR_RECORD_NOT_EXIST) {
            CFG_DEBUG("Update session %u state to %u", usSessionId, CFG_SESSION_STATE_IDLE);
            pstSession->usState = CFG_SESSION_STATE_IDLE;
        }
        return CFG_OK;
    }
    const Ending stEnd{pstLocal, *pstSession, usSessionId, pstSession->uiCandidateConfigDataID,
                       pstSession->uiRunningConfigDataID};
    // If the session cannot become idle, nothing is committed here, even when the master did
    // commit.
    if (uint32_t uiRet = CFG_UpdateSessionState(usSessionId, CFG_SESSION_STATE_IDLE, pstLocal)) {
        Fail(uiRet, "UpdateSession");
        DropCandidate(usSessionId, pstLocal);
        return uiRet;
    }
    CFG_DEBUG("[CFG_HA][CFG_BakRestoreDelDep] uiRetCode == %x", pstEnd->uiResult);
    const uint32_t uiRet =
        pstEnd->uiResult ? Abandon(stEnd, pstEnd->uiResult) : Commit(stEnd, pstEnd->ucChangeLog, pstEnd->ucIsTrial);
    // Runs after a failed commit too; its own error is returned when the step before had none.
    const uint32_t uiCleanRet = ForgetCommittedEdits(usSessionId, pstLocal);
    if (!pstEnd->uiResult)
        CFG_CfgInitSetCommitFlagAfterPromptPrimary(usSessionId, pstLocal);
    return uiRet ? uiRet : uiCleanRet;
}

// The block is a head followed by usRecNum records of uiRecLen bytes. CFG_OK does not mean that
// all were stored: records that failed are just reported.
uint32_t CFG_BakRestoreTblData(CFG_LOCAL_DATA *pstLocal, const void *pvBlock, uint32_t uiLen)
{
    if (!pstLocal || !pvBlock)
        return Fail(CFG_ERR_PARA_NULLPTR, "TblData");
    if (!uiLen)
        return CFG_OK;
    PayloadReader reader(pvBlock, uiLen);
    CFG_BAK_TBL_BLOCK stHead{};
    // 64 bits keep the product whole: 65535 records of 70000 bytes are 4587450000, which 32 bits
    // would turn into 292482704. The loop below relies on this check.
    if (!reader.Take(stHead) || reader.Left() < uint64_t{stHead.usRecNum} * stHead.uiRecLen)
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "TblData");
    CMF_DB_TBLREQ stReq{CFG_DB_NONE, CFG_DB_NONE, stHead.usTableId, 1, stHead.uiRecLen};
    if (uint32_t uiRet = CFG_GetRDBID(pstLocal->uiLrID, 0, &stReq.uiDbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    CFG_DEBUG("\r\nStart restore table data, TableId =  0x%04x, RecNum = %d, RecLen = %d\r\n", stHead.usTableId,
              stHead.usRecNum, stHead.uiRecLen);
    Block<CMF_DB_CONDS> pstConds(NewBlock<CMF_DB_CONDS>(pstLocal));
    if (!pstConds)
        return Fail(CFG_ERR_MALLOC_FAILED, "KeyCond");

    MIM_CLASS_INFO stClass{};
    uint32_t uiRet = CFG_OK;
    // A table for which no class with a key is found is skipped, and the answer is CFG_OK.
    if (!FindClass(stHead.usTableId, stClass, uiRet, pstLocal)) {
        Fail(uiRet, "getclassinfo");
        return uiRet;
    }
    for (uint32_t uiNo = 0; uiNo < stHead.usRecNum; ++uiNo)
        MergeRecord(stReq, stClass, reader.TakeBytes(stHead.uiRecLen), *pstConds, pstLocal);
    return CFG_OK;
}

// The first record of a table pays for the lookup; the following ones copy their values by the
// cached offsets. A table without a primary key gives CFG_OK and no conditions, so check usNum
// before deleting by them.
uint32_t CFG_BuildKeyCondForRDB(uint32_t uiDbId, uint16_t usTableId, uint32_t uiRecLen, const void *pvRec,
                                CMF_DB_CONDS *pstConds)
{
    if (!pvRec || !pstConds)
        return Fail(CFG_ERR_PARA_NULLPTR, "KeyCond");
    const auto *pucRec = static_cast<const uint8_t *>(pvRec);
    KeyCache &stCache = g_stKeyCache;
    pstConds->usNum = 0;
    if (stCache.uiDbId == uiDbId && stCache.usTableId == usTableId) {
        for (uint32_t uiNo = 0; uiNo < stCache.uiKeyNum; ++uiNo)
            if (!AddKey(*pstConds, stCache.astKey[uiNo], uiRecLen, pucRec))
                return Fail(CFG_ERR_PARA_INVALID, "memcpy_s");
        return CFG_OK;
    }
    // Emptied before the lookup and filled in with its database and table last: if a key field
    // fails in between, the next call finds no match.
    stCache = {};
    MIM_TBL_INFO *pstInfo = nullptr;
    if (uint32_t uiRet = MIM_LIB_GetTblInfo(uiDbId, usTableId, &pstInfo))
        return Fail(uiRet, "GetTblInfo");
    Block<MIM_TBL_INFO> owned(pstInfo);
    const uint32_t uiKeyNum = pstInfo->pstPrimary ? pstInfo->pstPrimary->usFieldNum : 0;
    for (uint32_t uiNo = 0; uiNo < uiKeyNum; ++uiNo) {
        CachedKey stKey{};
        if (!FindKey(*pstInfo, pstInfo->pstPrimary->ausField[uiNo], pucRec, stKey) ||
            !AddKey(*pstConds, stKey, uiRecLen, pucRec))
            return Fail(CFG_ERR_PARA_INVALID, "memcpy_s");
        // Asks for the size of the whole key, not for uiNo: of 9 fields none is kept, because
        // conditions on the first 8 could match other records.
        if (uiKeyNum <= CACHED_KEYS)
            stCache.astKey[uiNo] = stKey;
    }
    if (uiKeyNum <= CACHED_KEYS) {
        stCache.uiDbId = uiDbId;
        stCache.usTableId = usTableId;
        stCache.uiKeyNum = uiKeyNum;
    }
    return CFG_OK;
}

// uiVrID chooses whose stored id is read, but the result goes into two fields of the local data: a
// stored 17 gives 17 in both, a stored 0 gives 1.
uint32_t CFG_UpdateCfgChgId(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiConfigId = 0, uiMagicId = 0;
    if (uint32_t uiRet = CFG_GetDBPrivInfo(uiLrID, uiVrID, &uiConfigId, &uiMagicId, pstLocal))
        return Fail(uiRet, "GetDBPrivInfo");
    uiConfigId = std::max(uiConfigId, 1u); // a board that has changed nothing yet counts from there
    pstLocal->uiConfigID = uiConfigId;
    pstLocal->uiSyncDiffConfigID = uiConfigId;
    CFG_DEBUG("CFG_UpdateCfgChgId, update config id to %u for lr%u-vr%u", uiConfigId, uiLrID, uiVrID);
    return CFG_OK;
}

uint32_t CFG_DelAllCdbFromSession(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    // 32 bits wide, so that session 65535 is followed by 65536 and not by 0, which would start the
    // walk anew.
    for (uint32_t uiFrom = 0; uiFrom < CFG_SESSION_NONE;) {
        const CFG_SESSION_CB *pstSession = DEP_GetMinSessionByCond(static_cast<uint16_t>(uiFrom));
        if (!pstSession)
            break;
        uiFrom = pstSession->usSsnId + 1u;
        if (pstSession->uiLrId == uiLrID && pstSession->uiVrId == uiVrID)
            uiRet = DropCandidate(pstSession->usSsnId, pstLocal);
    }
    return uiRet;
}

uint32_t CFG_DelAllCdbFromVsCreate(uint32_t uiLrID, uint32_t uiVrID)
{
    uint32_t uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, uiVrID, &uiRdbId, g_pstCfgThis))
        return Fail(uiRet, "GetRDBID");
    CFG_VS_COMM_CB *pstComm = DEP_VsCommCBGet(uiLrID, uiVrID);
    if (!pstComm) {
        CFG_DEBUG("VS %u has no common block\r\n", uiVrID);
        return CFG_OK;
    }
    for (DEP_VS_CDB &stCdb : pstComm->astCdb) {
        if (!stCdb.ucValid)
            continue;
        // The slot is freed even if the rollback fails, so a later call does not try the same
        // candidate again.
        Report(CMF_TPC_RollbackCDBEx(uiRdbId, stCdb.uiCdbId), "RollbackCDB");
        stCdb.ucValid = 0;
        stCdb.uiCdbId = CFG_DB_NONE;
    }
    return CFG_OK;
}
