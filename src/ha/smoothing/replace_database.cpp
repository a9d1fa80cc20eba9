/*
 * Swaps the running database for the one in a startup archive. Unpacking, a trial restore, a
 * backup of the old database and reading its description come first and leave the running one in
 * place. Then the candidates are rolled back, the old database is dropped and the new one restored
 * under the same name and, if possible, the same identifier; if that restore fails, the backup is
 * restored instead. Afterwards the sessions are given the identifier now in force, and the
 * reserved sessions get candidates again even when the replacement failed.
 */
#include "ha/smoothing/replace_database.h"

#include "backup/type/rdb_type.h"
#include "file/temporary_folder.h"
#include "frame/entry/construct.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "session/candidate.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "vs/description.h"

namespace
{

constexpr uint32_t LOCK_EVENT = 0x00801F20;

uint32_t RestoreAs(const char *szFile, const char *szName, uint32_t &uiDbId)
{
    if (uint32_t uiRet = CMF_TPC_Restore(szFile, szName, "", 0, nullptr, 0, 0))
        return Fail(uiRet, "TPC_Restore");
    // A database that was restored but cannot be opened is dropped again, or its name and files
    // would stand in the way of the next restore under that name.
    if (uint32_t uiRet = CMF_TPC_OpenDB("", szName, &uiDbId)) {
        CMF_TPC_DropDB(szName, PLT_DROP_WITH_FILES);
        return Fail(uiRet, "TPC_OpenDB");
    }
    return CFG_OK;
}

uint32_t Drop(uint32_t uiDbId, const char *szName)
{
    // A failed close is only reported; the drop is tried all the same and its result alone is
    // returned.
    Report(CMF_TPC_CloseDB(uiDbId), "CloseDB");
    return Report(CMF_TPC_DropDB(szName, PLT_DROP_WITH_FILES), "DropDBError");
}

// Whoever holds the identifier of the old database shall find the new one under it: identifiers are
// given in order, so a stand-in takes the one that must not be used.
uint32_t RestoreWithId(const char *szFile, const char *szName, uint32_t uiOldId)
{
    uint32_t uiStubId = CFG_DB_NONE, uiNewId = CFG_DB_NONE;
    if (uint32_t uiRet = RestoreAs(szFile, CFG_REPLACE_DB_NAME, uiStubId))
        return uiRet;
    CFG_DEBUG("[SMOOTH]stub id = %d\r\n", uiStubId);
    // Say the old identifier was 5 and is free now. If the stub gets 5, it is dropped before the
    // real restore, which then finds 5 free again. If the stub gets 3, it stays during the restore
    // to keep 3 occupied, and goes afterwards. Ending up with another identifier is only logged,
    // since TakeInUse asks for the valid one by name.
    const bool bStubHasIt = uiStubId == uiOldId;
    if (bStubHasIt)
        Drop(uiStubId, CFG_REPLACE_DB_NAME);
    const uint32_t uiRet = RestoreAs(szFile, szName, uiNewId);
    if (!bStubHasIt)
        Drop(uiStubId, CFG_REPLACE_DB_NAME);
    if (!uiRet && uiNewId != uiOldId)
        CFG_DEBUG("[SMOOTH]cant get old db id.\r\n");
    return uiRet;
}

// All that may fail for the file's sake happens before the running database is touched.
uint32_t CheckFile(const std::string &file)
{
    uint32_t uiDbId = CFG_DB_NONE;
    if (uint32_t uiRet = RestoreAs(file.c_str(), CFG_REPLACE_DB_NAME, uiDbId))
        return uiRet;
    // The trial copy is dropped whether its version fits or not, because RestoreWithId needs the
    // same name later. A version that does not fit takes precedence over a failed drop.
    const uint32_t uiFits = CMF_VerifyMimVersion(CFG_REPLACE_DB_NAME, nullptr, nullptr, 0);
    const uint32_t uiRet = Drop(uiDbId, CFG_REPLACE_DB_NAME);
    return uiFits ? Fail(uiFits, "VerifyMim") : uiRet;
}

uint32_t GiveUpCandidates(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_SmoothStub_RollcackCdbOfCurrentSession(usSessionId))
        return Fail(uiRet, "RollbackCdb");
    for (const CFG_SESSION_CB &stSession : Sessions(CFG_RESV_SESSION_NUM))
        DropCandidate(stSession.usSsnId, pstLocal);
    // The candidate numbers stay in the session records after this rollback:
    // CFG_SmoothStub_RecreateCdbOfSysResvSession reads them to see which sessions had a candidate.
    // Clearing them here would leave those sessions without one.
    if (uint32_t uiRet = CFG_SmoothStub_RollbackCdbOfSysResvSession(pstLocal))
        return Fail(uiRet, "RollbackSysResv");
    return Report(CFG_SmoothStub_RollbackCdbOfAllVS(pstLocal), "RollbackAllVS");
}

// The description tells of this board's configuration numbers and startup files, not of the records.
uint32_t TakeInUse(const char *szName, const CFG_VS_RDB_DESC &stDesc, uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDbId = CFG_DB_NONE;
    if (uint32_t uiRet = CMF_TPC_GetDBId(szName, &uiDbId))
        return Fail(uiRet, "GetDBId");
    // Comes before the description is written, so that a failure there still leaves the sessions
    // with the identifier of the database that exists.
    DEP_UpdateRdbIdToAllSsn(uiLrID, 0, uiDbId);
    if (uint32_t uiRet = CMF_TPC_SetDBDesc(szName, reinterpret_cast<const uint8_t *>(&stDesc), sizeof(stDesc)))
        return Fail(uiRet, "SET_DBDES");
    return RebuildBesideRecords(uiDbId, pstLocal);
}

} // namespace

uint32_t CFG_ReplaceDBProc(const char *szName, uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID,
                           CFG_LOCAL_DATA *pstLocal)
{
    char szPath[256] = "";
    uint32_t uiExists = 0;
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szPath, pstLocal))
        return Fail(uiRet, "MakeStartup");
    if (uint32_t uiRet = CFG_IsFileExist(szPath, &uiExists, pstLocal))
        return Fail(uiRet, "IsFileExist");
    if (!uiExists)
        return CFG_ERR_FILE_IS_NOT_EXIST;
    CFG_LOCK_REQ stLock{};
    if (uint32_t uiRet = CFG_SetLockEvent(usSessionId, CFG_LOCK_EXCLUSIVE, LOCK_EVENT, &stLock, pstLocal))
        return Fail(uiRet, "SetLockEvent");
    if (uint32_t uiRet = CFG_Lock(uiLrID, uiVrID, &stLock, pstLocal))
        return Fail(uiRet, "CFG_Lock");
    // The lock is given back whether the replacement worked or not. An unlock error is returned
    // only when the replacement itself succeeded. CFG_ReplaceDB2SpeciFile takes no lock of its
    // own.
    const uint32_t uiRet = CFG_ReplaceDB2SpeciFile(szPath, usSessionId, uiLrID, uiVrID, pstLocal);
    const uint32_t uiUnlockRet = CFG_UnLock(uiLrID, uiVrID, usSessionId, CFG_UNLOCK_PLAIN, pstLocal);
    return uiRet ? uiRet : uiUnlockRet;
}

uint32_t CFG_ReplaceDB2SpeciFile(const char *szPath, uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID,
                                 CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[SMOOTH]begin to replace rdb ...");
    uint32_t uiOldId = CFG_DB_NONE;
    char szName[64] = "";
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, uiVrID, &uiOldId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    CFG_DEBUG("[SMOOTH] old rdb id = %d\r\n", uiOldId);
    if (uint32_t uiRet = CFG_MakeNameForRDB(uiLrID, uiVrID, szName))
        return Fail(uiRet, "MakeNameFor");
    if (!CFG_IsDatStartupFileValid(szPath, pstLocal))
        return Fail(CFG_ERR_FILE_INVALIDATA, "IsDatStartup"); // only an archive holds a database
    TemporaryFolder folder;
    if (uint32_t uiRet = folder.Make())
        return Fail(uiRet, "GetTmpDirErr");
    CFG_DEBUG("The acTmpDir is %s\n", folder.Dir());
    CFG_DEBUG("The pucReplaceDBFile is %s\n", szPath);
    // Both files lie in the temporary folder, so the folder object has to live until the function
    // ends: old.dat is the way back if the later restore fails. The archive must hold its database
    // as config.dat.
    const std::string file = folder.Path("config.dat"), old = folder.Path("old.dat");
    const uint32_t uiUnzipRet = KEL_Unzip(szPath, folder.Dir(), 0);
    CFG_DEBUG("The unzip dbfile is %s Ret %u\n", file.c_str(), uiUnzipRet);
    if (uiUnzipRet)
        return Fail(uiUnzipRet, "UnzipErr");
    if (uint32_t uiRet = CheckFile(file))
        return uiRet;
    if (uint32_t uiRet = CMF_TPC_BkpPhy(uiOldId, old.c_str()))
        return Fail(uiRet, "BkpPhy");
    Block<CFG_VS_RDB_DESC> pstDesc(NewBlock<CFG_VS_RDB_DESC>(pstLocal));
    uint32_t uiDescLen = sizeof(CFG_VS_RDB_DESC);
    if (!pstDesc)
        return Fail(CFG_ERR_MALLOC_FAILED, "DBDesc");
    // Has to be read while the old database still exists; TakeInUse writes it to the one that
    // takes its place.
    if (uint32_t uiRet = CMF_TPC_GetDBDesc(szName, &uiDescLen, reinterpret_cast<uint8_t *>(pstDesc.get())))
        return Fail(uiRet, "GET_DBDES");
    if (uint32_t uiRet = GiveUpCandidates(usSessionId, pstLocal))
        return uiRet;

    // There is no early return from here on, as the database may be gone already. A failed drop
    // skips the restore. A failed restore brings old.dat back, and uiRet keeps the first error
    // even if that works, so the caller learns that the replacement did not happen.
    uint32_t uiRet = Drop(uiOldId, szName);
    if (!uiRet && (uiRet = RestoreWithId(file.c_str(), szName, uiOldId)))
        if (uint32_t uiBackRet = RestoreWithId(old.c_str(), szName, uiOldId)) // nobody can work without one
            Fail(uiBackRet, "BringBack");
    // Also needed after the old database came back, as its identifier may have changed. Its error
    // counts only if nothing failed before. The configuration number is renewed only after a real
    // replacement, and before DEP_VsConfigIDSet2AllVs, which hands on the value in pstLocal.
    const uint32_t uiUseRet = TakeInUse(szName, *pstDesc, uiLrID, pstLocal);
    if (!uiRet && !(uiRet = uiUseRet)) {
        CFG_UpdateConfigID(uiLrID, uiVrID, 1, pstLocal);
        DEP_VsConfigIDSet2AllVs(uiLrID, pstLocal->uiConfigID);
        Report(CMF_UpdateAllLocCfgVeriCodeRec(uiLrID, uiVrID, pstLocal), "LocVeriCode");
    }
    const uint32_t uiRecreateRet = CFG_SmoothStub_RecreateCdbOfSysResvSession(pstLocal);
    CFG_DEBUG("[SMOOTH]replace rdb ready ...");
    return uiRet ? uiRet : uiRecreateRet;
}

uint32_t CFG_SmoothStub_RollcackCdbOfCurrentSession(uint16_t usSessionId)
{
    return CMF_TPC_RollbackCDB(usSessionId);
}

uint32_t CFG_SmoothStub_RollbackCdbOfSysResvSession(CFG_LOCAL_DATA *)
{
    for (uint16_t usId = 0; usId < CFG_RESV_SESSION_NUM; ++usId) {
        CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usId);
        if (!pstSession)
            return Fail(CFG_ERR_PARA_NULLPTR, "SysResvSession");
        const uint32_t uiCdbId = pstSession->uiCandidateConfigDataID;
        if (uiCdbId == CFG_DB_NONE)
            continue;
        CFG_DEBUG("[SMOOTH]roll back sys session %d cdb %d\r\n", usId, uiCdbId);
        CFG_DEBUG("[SMOOTH]release all handles\r\n");
        if (uint32_t uiRet = CMF_TPC_ReleaseAllHandles(uiCdbId))
            return Fail(uiRet, "ReleaseAll");
        if (uint32_t uiRet = CMF_TPC_RollbackByCDBId(uiCdbId))
            return Fail(uiRet, "RollbackByCDB");
    }
    return CFG_OK;
}

uint32_t CFG_SmoothStub_RecreateCdbOfSysResvSession(CFG_LOCAL_DATA *)
{
    for (uint16_t usId = 0; usId < CFG_RESV_SESSION_NUM; ++usId) {
        CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usId);
        if (!pstSession)
            return Fail(CFG_ERR_PARA_NULLPTR, "SysResvSession");
        if (pstSession->uiCandidateConfigDataID == CFG_DB_NONE)
            continue;
        uint32_t uiCdbId = CFG_DB_NONE;
        // The new candidate is based on the session's running database, so this must follow
        // TakeInUse, which hands out the identifier.
        if (uint32_t uiRet = CMF_TPC_BeginCDB(pstSession->uiRunningConfigDataID, &uiCdbId))
            return Fail(uiRet, "BeginCDB");
        pstSession->uiCandidateConfigDataID = uiCdbId;
        CFG_DEBUG("[SMOOTH]recreate sys session %d cdb %d\r\n", usId, uiCdbId);
    }
    return CFG_OK;
}

uint32_t CFG_SmoothStub_RollbackCdbOfAllVS(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetRDBID(pstLocal->uiLrID, 0, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(stVrCb.uiLrID, stVrCb.uiVrID);
        if (!pstVs)
            return Fail(CFG_ERR_PARA_NULLPTR, "VsCommCB");
        for (DEP_VS_CDB &stCdb : pstVs->astCdb) {
            // Slots that are unused, invalid or busy stay as they are. A finished slot loses its
            // mark and number at once, so that after a failure further on it no longer names a
            // candidate that is gone.
            if (!stCdb.uiInUse || !stCdb.ucValid || stCdb.ucBusy)
                continue;
            if (uint32_t uiRet = CMF_TPC_RollbackCDBEx(uiRdbId, stCdb.uiCdbId))
                return Fail(uiRet, "RollCDB");
            Note("RollCDB", stCdb.uiCdbId);
            CFG_DEBUG("[SMOOTH] rollback cdb id = %d\r\n", stCdb.uiCdbId);
            stCdb.ucValid = 0; // it is filled again
            stCdb.uiCdbId = CFG_DB_NONE;
        }
    }
    return CFG_OK;
}
