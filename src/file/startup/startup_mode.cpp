/*
 * Answers from what the device was restored at its last start, and works out what the next start
 * would use. The last one follows from the restore type kept in the local data. For the next one
 * the candidates are tried in a fixed order: the store, the configured startup file if it is only
 * a database, forced text, a translated database, the saved database, and at last the text file or
 * archive itself. A database counts only if its version fits and a trial restore succeeds. Decide
 * puts the result into the record and into the trace. Telling the board's driver of a fallback
 * stands apart from this.
 */
#include "file/startup/startup_mode.h"

#include <string_view>

#include "debug/log_id.h"
#include "debug/trace/mass_log.h"
#include "debug/trace/save_trace.h"
#include "file/configuration_file.h"
#include "file/startup/choice.h"
#include "file/startup/running_store.h"
#include "file/temporary_folder.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "query/answer.h"
#include "query/condition.h"
#include "restore/source/chain.h"
#include "restore/translation/translation_restore.h"

namespace
{

// Reasons in the trace of decisions.
enum Reason : uint32_t {
    REASON_DATABASE = 0,
    REASON_TEXT_FILE = 2,
    REASON_DAT_TEXT = 4,
    REASON_NO_STARTUP_FILE = 7,
    // Used for a startup file that is only a database and cannot be loaded, and for an archive
    // that cannot be prepared from either of its places.
    REASON_DAT_BROKEN = 9,
    REASON_TEXT_FORCED = 11,
};

constexpr uint32_t NEXT_STARTUP_FILE = 1; // of the profile
// Candidates are restored under this name for the trial and dropped again afterwards.
constexpr char TRIAL_DATABASE[] = "configtemp.dat";

// Types of the query's conditions.
constexpr uint8_t TYPE_TEXT = 3, TYPE_NUMBER = 4;

struct Domain {
    uint32_t uiLrID = 0, uiVrID = 0;
    // Both numbers stay 0 until this has succeeded, so callers leave on an error before using
    // them.
    uint32_t Read()
    {
        if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &uiLrID))
            return Fail(uiRet, "GetLrId");
        return Report(QEB_GetEnvValue(PLT_ENV_VIRTUAL_SYSTEM, &uiVrID), "GetVrId");
    }
};

// Gives CFG_OK for each mode, also for CFG_MASTER_MODE_NONE: that nothing can be started from is
// an answer to the query, not a failure of it.
uint32_t Decide(CFG_STARTUP_MODE_DISP_REC *pstRec, CFG_MASTER_MODE enMode, Reason enReason, uint16_t usSessionId,
                CFG_LOCAL_DATA *pstLocal)
{
    pstRec->enMasterMode = enMode;
    CFG_DBG_InsertOneDBModeRec(enReason, enMode, usSessionId, pstLocal);
    return CFG_OK;
}

uint32_t ReadOfType(const CMF_ATOM *pstAtom, uint32_t uiIndex, uint8_t ucType, std::string_view &value)
{
    QueryCondition condition{};
    if (uint32_t uiRet = ReadCondition(pstAtom, uiIndex, condition))
        return uiRet;
    // The type has to be the wanted one before the bytes are read as text or number. Condition 0
    // of a query is its type as a number, condition 1 the version as text.
    if (condition.ucCompare != ucType)
        return Fail(CFG_ERR_BASE, "FieldType");
    value = {reinterpret_cast<const char *>(condition.value.data()), condition.value.size()};
    return CFG_OK;
}

uint32_t ReadQueryType(CMF_ATOM *pstAtom, uint32_t &uiQueryType)
{
    std::string_view value;
    if (uint32_t uiRet = ReadOfType(pstAtom, 0, TYPE_NUMBER, value))
        return uiRet;
    // The value has to have exactly the four bytes of the number, otherwise the copy would read
    // too far or leave a part out.
    if (value.size() != sizeof(uiQueryType))
        return Fail(CFG_ERR_BASE, "FieldType");
    memcpy(&uiQueryType, value.data(), sizeof(uiQueryType));
    return CFG_OK;
}

uint32_t Answer(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_STARTUP_MODE_DISP_REC *pstRec, uint32_t uiQueryType,
                CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiMode = CFG_MASTER_MODE_UNKNOWN, uiRet = CFG_OK;
    switch (uiQueryType) {
    // Only this query works without the version condition; the others read it in
    // CFG_GetStartupModeNext.
    case CFG_MODE_QUERY_LAST:
        uiRet = CFG_GetStartupModeLast(&uiMode, pstLocal);
        pstRec->enMasterMode = uiMode;
        return uiRet;
    case CFG_MODE_QUERY_NEXT:
    case CFG_MODE_QUERY_NEXT_PRE_DB:
        return CFG_GetStartupModeNext(pstReq, pstAtom, pstRec, uiQueryType, pstLocal);
    default:
        return Fail(CFG_ERR_PARA_INVALID, "QueryType");
    }
}

// The saved database of the running system may replace the copy in the backup area, because it was
// just looked at. Any other candidate says nothing about it: then only a missing copy is made good.
uint32_t SecureBackupRelDb(bool bRelDbChecked, CFG_LOCAL_DATA *pstLocal)
{
    // If the saved database was just checked, the copying is done even when a copy exists.
    // Otherwise an existing copy is left alone and counts as success. An error means that the
    // backup area could not be supplied from the main one.
    char szBackup[CFG_PATH_LEN] = "";
    if (!bRelDbChecked && CFG_GetBakRelDbPath(szBackup, pstLocal) == CFG_OK && KEL_VFS_IsFileExist(szBackup))
        return CFG_OK;
    return CFG_RestoreIfBakAreaRelDbNotExist(pstLocal);
}

bool IsDatabaseAccepted(const Domain &stDomain, const char *szStartupPath, const char *szDbPath, uint32_t uiQueryType,
                        uint32_t uiTranslated, CFG_LOCAL_DATA *pstLocal)
{
    // This is 0 only for the query about the other database, so that CFG_CanUsedbStartup can tell
    // the two kinds apart.
    const uint32_t uiRelDb = uiQueryType != CFG_MODE_QUERY_NEXT_PRE_DB;
    return CFG_CanUsedbStartup(stDomain.uiLrID, stDomain.uiVrID, szStartupPath, szDbPath, 0, uiRelDb, uiTranslated,
                               pstLocal);
}

bool CanBeLoaded(const CFG_STARTUP_MODE_DISP_REC *pstRec, const char *szDbPath, CFG_LOCAL_DATA *pstLocal)
{
    // The order matters: an empty path is sorted out first, then the version is compared, and only
    // a database that fits is restored for trial.
    return *szDbPath && CFG_IsVersionSame(pstRec->szVersion, szDbPath, pstLocal) &&
           CFG_RestoreFromDbCheck(szDbPath, pstLocal) == CFG_OK;
}

// The board has one command for its driver: this start is a fallback.
uint32_t SendRollbackFlag(int32_t iDriver)
{
    constexpr uint32_t COMMAND = 0x08000001, REQUEST = 0x80000012, STATUS_WORD = 2;
    // The request goes in the first word and the answer comes back in the same buffer. All other
    // words start at 0, so a status word the driver leaves untouched reads as success.
    uint32_t auiBuffer[256]{REQUEST};
    if (int32_t iRet = bsp_control(iDriver, COMMAND, auiBuffer)) {
        SSP_STLogToFile(CFG_START_LOG, "[CMF]Bsp control 0x%x\r\n", iRet);
        return static_cast<uint32_t>(iRet);
    }
    // The call itself can succeed while the driver still reports a failure in its answer, so both
    // have to be looked at.
    if (auiBuffer[STATUS_WORD]) {
        SSP_STLogToFile(CFG_START_LOG, "[CMF]Bsp tlv failed 0x%x\r\n", auiBuffer[STATUS_WORD]);
        return 0xFFFFFFFF;
    }
    return CFG_OK;
}

} // namespace

// ---- The query ---------------------------------------------------------------------------------

uint32_t CFG_QueryStartupMode(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryStartupMode");
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiRet = CMF_GetNextAtom(pstReq, &pstAtom))
        return Fail(uiRet, "GetNextAtom");
    uint32_t uiQueryType = 0;
    if (uint32_t uiRet = ReadQueryType(pstAtom, uiQueryType))
        return uiRet;
    CFG_STARTUP_MODE_DISP_REC stRec{};
    // Both modes start as unknown; the code below changes only the master mode.
    stRec.enMasterMode = stRec.enSecondMode = CFG_MASTER_MODE_UNKNOWN;
    if (uint32_t uiRet = Answer(pstReq, pstAtom, &stRec, uiQueryType, pstLocal))
        return uiRet;
    return AnswerRecords(pstReq, CFG_CLASS_STARTUP_MODE, &stRec, 1, pstLocal, ppstRsp);
}

uint32_t CFG_GetStartupModeLast(uint32_t *puiMode, CFG_LOCAL_DATA *pstLocal)
{
    // Four restore types end in a database and two in text. Any other value, such as one from a
    // start without a restore, gives CFG_MASTER_MODE_NONE and no error.
    switch (pstLocal->uiFinalRestoreType) {
    case CFG_RESTORE_FROM_CFG2DB:
    case CFG_RESTORE_FROM_RELDB:
    case CFG_RESTORE_FROM_DB:
    case CFG_RESTORE_FROM_DATDB:
        *puiMode = CFG_MASTER_MODE_DATABASE;
        break;
    case CFG_RESTORE_FROM_DATTEXT:
    case CFG_RESTORE_FROM_TEXT:
        *puiMode = CFG_MASTER_MODE_TEXT;
        break;
    default:
        *puiMode = CFG_MASTER_MODE_NONE;
    }
    return CFG_OK;
}

uint32_t CFG_GetStartupModeNext(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_STARTUP_MODE_DISP_REC *pstRec,
                                uint32_t uiQueryType, CFG_LOCAL_DATA *pstLocal)
{
    std::string_view value;
    if (uint32_t uiRet = ReadOfType(pstAtom, 1, TYPE_TEXT, value))
        return uiRet;
    // The text may be padded with zero bytes, and the version ends at the first of them. Without
    // one, find gives npos and substr takes the whole value.
    const std::string version(value.substr(0, value.find('\0')));
    if (uint32_t uiRet = CopyText(pstRec->szVersion, version.c_str()))
        return Fail(uiRet, "CopyVersion");
    return CFG_StartupModeGet(pstReq, pstRec, uiQueryType, pstLocal);
}

uint32_t CFG_StartupModeGet(DMS_MSG *pstReq, CFG_STARTUP_MODE_DISP_REC *pstRec, uint32_t uiQueryType,
                            CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    Domain stDomain;
    if (uint32_t uiRet = stDomain.Read())
        return uiRet;
    const auto [uiLrID, uiVrID] = stDomain;
    char szName[CFG_FILE_NAME_LEN] = "", szMain[CFG_PATH_LEN] = "", szBackup[CFG_PATH_LEN] = "";
    const bool bStore = uiQueryType != CFG_MODE_QUERY_NEXT_PRE_DB; // which is asked about another database
    // The store goes before the configured startup file, unless text is to count. If it is missing
    // or cannot be loaded, the search goes on, and szMain is filled anew with the path of the
    // startup file.
    if (bStore && FindStore(szMain, pstLocal) && !IsTextToCount(pstLocal) && CanBeLoaded(pstRec, szMain, pstLocal))
        return Decide(pstRec, CFG_MASTER_MODE_DATABASE, REASON_DATABASE, usSessionId, pstLocal);
    if (uint32_t uiRet = CFG_GetStartupFileFromProfile(szName, NEXT_STARTUP_FILE, pstLocal))
        return Fail(uiRet, "GetNextStartup");
    // Without a startup file nothing further can be tried, as all candidates below are judged
    // against it.
    if (!*szName)
        return Decide(pstRec, CFG_MASTER_MODE_NONE, REASON_NO_STARTUP_FILE, usSessionId, pstLocal);
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szMain, pstLocal))
        return Fail(uiRet, "MakeFullPath");
    // A failure is only reported. szBackup then stays empty, and CanBeLoaded and
    // CFG_CanUseBakStartupFile both turn an empty path down, so the search goes on with the main
    // file alone.
    Report(CFG_MakeBakStartupFullPathForStartModeCheck(uiLrID, uiVrID, szName, szBackup, pstLocal), "MakeBakPath");
    // Such a file leads to a database or to nothing. It is dealt with before the forced text, so
    // that setting cannot turn it into a text start.
    if (IsDatabaseOnly(szName, pstLocal)) {
        const bool bLoads = CanBeLoaded(pstRec, szMain, pstLocal) || CanBeLoaded(pstRec, szBackup, pstLocal);
        return bLoads ? Decide(pstRec, CFG_MASTER_MODE_DATABASE, REASON_DATABASE, usSessionId, pstLocal)
                      : Decide(pstRec, CFG_MASTER_MODE_NONE, REASON_DAT_BROKEN, usSessionId, pstLocal);
    }
    // This has to come before the databases are checked, or a usable one would win over the forced
    // text.
    if (CFG_IsNextStartupCfgMode(pstLocal))
        return Decide(pstRec, CFG_MASTER_MODE_TEXT, REASON_TEXT_FORCED, usSessionId, pstLocal);

    // The translated database has precedence. Whatever keeps it from being used, the saved one is
    // tried next, and only when both fail does the startup file itself decide.
    uint32_t uiRet = CFG_Cfg2DbStartupModeCheck(pstRec, usSessionId, szMain, szBackup, uiQueryType, pstLocal);
    if (uiRet)
        uiRet = CFG_RelDbStartupModeCheck(pstRec, usSessionId, szMain, szBackup, uiQueryType, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[CFG_DbStartupModeCheck] Mode chk ret = %u.", uiRet);
    if (uiRet == CFG_OK)
        return CFG_OK;
    // A plain text file is taken as it is, without being opened here; an archive has to be
    // unpacked and checked first.
    if (!CFG_IsDatFile(szName, pstLocal)) {
        CFG_StartupFromCfgCheck(pstRec);
        return Decide(pstRec, CFG_MASTER_MODE_TEXT, REASON_TEXT_FILE, usSessionId, pstLocal);
    }
    uiRet = CFG_StartupFromDatCheck(pstRec, szMain, szBackup, usSessionId, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[CFG_StartupFromDatCheck] Dat Mode chk ret = %u.", uiRet);
    return uiRet;
}

// ---- Databases -----------------------------------------------------------------------------------

uint32_t CFG_Cfg2DbStartupModeCheck(CFG_STARTUP_MODE_DISP_REC *pstRec, uint16_t usSessionId, const char *szMainPath,
                                    const char *szBackupPath, uint32_t uiQueryType, CFG_LOCAL_DATA *pstLocal)
{
    char szDbPath[CFG_PATH_LEN] = "";
    // A translated database belongs to the ordinary next start, so the query about the other
    // database skips it.
    if (uiQueryType == CFG_MODE_QUERY_NEXT_PRE_DB || !CFG_IsCfgTransFileExist(szDbPath, pstLocal))
        return CFG_MODE_NO_CANDIDATE;
    // The object has to live until the check has returned, because the database being checked lies
    // in the folder it takes over.
    TemporaryFolder unpacked;
    unpacked.TakeFolderOf(szDbPath);
    return CFG_DbStartupModeCheck(pstRec, usSessionId, szMainPath, szBackupPath, uiQueryType, szDbPath, 1, pstLocal);
}

uint32_t CFG_RelDbStartupModeCheck(CFG_STARTUP_MODE_DISP_REC *pstRec, uint16_t usSessionId, const char *szMainPath,
                                   const char *szBackupPath, uint32_t uiQueryType, CFG_LOCAL_DATA *pstLocal)
{
    char szDbPath[CFG_PATH_LEN] = "";
    const uint32_t uiRet = uiQueryType == CFG_MODE_QUERY_NEXT_PRE_DB ? CFG_GetPreDbFileName(szDbPath, sizeof(szDbPath))
                                                                     : CFG_GetAvailableRelDbName(szDbPath, pstLocal);
    if (uiRet) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "[DbStartupModeCheck] RelDb does not exist, ret:%u.", uiRet);
        return CFG_MODE_NO_CANDIDATE;
    }
    // After a save under another name only the backup area has the database of the next start.
    char szKept[CFG_PATH_LEN] = "";
    // The copy in the backup area is tried first only if the saved database does not fit the
    // startup file. If that copy is refused as well, the saved database still goes through the
    // usual check below.
    if (uiQueryType != CFG_MODE_QUERY_NEXT_PRE_DB && !PLT_DbFits(szMainPath, szDbPath) &&
        CFG_GetBakRelDbPath(szKept, pstLocal) == CFG_OK &&
        CFG_StartupFromRelDbCheck(pstRec, szMainPath, szBackupPath, szKept, uiQueryType, 0, pstLocal) == CFG_OK)
        return Decide(pstRec, CFG_MASTER_MODE_DATABASE, REASON_DATABASE, usSessionId, pstLocal);
    return CFG_DbStartupModeCheck(pstRec, usSessionId, szMainPath, szBackupPath, uiQueryType, szDbPath, 0, pstLocal);
}

uint32_t CFG_GetPreDbFileName(char *szPath, uint32_t uiSize)
{
    char szRoot[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot)))
        return Fail(uiRet, "GetCommonRoot");
    const std::string path = std::string(szRoot) + "/" + CFG_DIR_APP + CFG_FILE_PRE_DATABASE;
    // Two limits apply: the general length of a path and the size of the caller's buffer. A name
    // that breaks either is refused instead of cut.
    if (path.size() >= CFG_PATH_LEN || strcpy_s(szPath, uiSize, path.c_str()))
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "PreDbFilePath");
    // The path is already in the caller's buffer when this check fails, so only the return value
    // tells whether the file is there.
    return KEL_VFS_IsFileExist(szPath) ? CFG_OK : Fail(CFG_ERR_FILE_IS_NOT_EXIST, "PreDbFileExist");
}

uint32_t CFG_DbStartupModeCheck(CFG_STARTUP_MODE_DISP_REC *pstRec, uint16_t usSessionId, const char *szMainPath,
                                const char *szBackupPath, uint32_t uiQueryType, const char *szDbPath,
                                uint32_t uiTranslated, CFG_LOCAL_DATA *pstLocal)
{
    const bool bPreDb = uiQueryType == CFG_MODE_QUERY_NEXT_PRE_DB, bBackup = CFG_IsCheckBackupPath(pstLocal);
    uint32_t uiRet =
        CFG_StartupFromRelDbCheck(pstRec, szMainPath, szBackupPath, szDbPath, uiQueryType, uiTranslated, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[DbStartupModeCheck] ret:%u,queryType:%d,isChkBack:%d.", uiRet, uiQueryType,
             bBackup);
    if (uiRet)
        return uiRet;

    char szBackupData[CFG_PATH_LEN] = "";
    // When the backup area could be supplied, the check above is enough. When that failed, the
    // database lying in the backup area has to pass the same check itself, or the whole candidate
    // is refused. For a plain next query the saved database has just been checked and may replace
    // the copy; for a translated or the other database it may not.
    if (bBackup && CFG_GetBakDataPath(szBackupData, pstLocal) == CFG_OK &&
        SecureBackupRelDb(!bPreDb && !uiTranslated, pstLocal)) {
        const std::string database =
            std::string(szBackupData) + "/app/" + (bPreDb ? CFG_FILE_PRE_DATABASE : CFG_FILE_DATABASE);
        if (database.size() >= CFG_PATH_LEN)
            return Fail(CFG_MODE_NO_CANDIDATE, "sprintfErr");
        uiRet = CFG_StartupFromRelDbCheck(pstRec, szMainPath, szBackupPath, database.c_str(), uiQueryType, uiTranslated,
                                          pstLocal);
        CMF_Diag(pstLocal->ThisCid, uiRet, "[DbStartupModeCheck] BackDbCheck retCode:%u.", uiRet);
        if (uiRet)
            return uiRet;
    }
    return Decide(pstRec, CFG_MASTER_MODE_DATABASE, REASON_DATABASE, usSessionId, pstLocal);
}

uint32_t CFG_StartupFromRelDbCheck(CFG_STARTUP_MODE_DISP_REC *pstRec, const char *szMainPath, const char *szBackupPath,
                                   const char *szDbPath, uint32_t uiQueryType, uint32_t uiTranslated,
                                   CFG_LOCAL_DATA *pstLocal)
{
    Domain stDomain;
    if (uint32_t uiRet = stDomain.Read())
        return uiRet;
    // The checks run from version through acceptance to the trial restore, each with its own
    // return code, so that the log shows where a candidate dropped out.
    if (!CFG_IsVersionSame(pstRec->szVersion, szDbPath, pstLocal))
        return CFG_MODE_VERSION_DIFFERS;
    bool bAccepted = IsDatabaseAccepted(stDomain, szMainPath, szDbPath, uiQueryType, uiTranslated, pstLocal);
    if (!bAccepted) {
        CMF_Diag(pstLocal->ThisCid, CFG_MODE_DB_REFUSED, "reldb useless");
        // A database refused for the main startup file gets a second chance with that file's copy
        // in the backup area, provided this is a different file.
        bAccepted = CFG_CanUseBakStartupFile(stDomain.uiLrID, stDomain.uiVrID, szMainPath, szBackupPath, pstLocal) &&
                    IsDatabaseAccepted(stDomain, szBackupPath, szDbPath, uiQueryType, uiTranslated, pstLocal);
    }
    if (!bAccepted)
        return CFG_MODE_DB_REFUSED;
    // Comes last, so that a database which would be refused anyway is not restored for nothing.
    if (CFG_RestoreFromDbCheck(szDbPath, pstLocal))
        return CFG_MODE_DB_BROKEN;
    pstRec->enMasterMode = CFG_MASTER_MODE_DATABASE;
    return CFG_OK;
}

bool CFG_IsVersionSame(const char *szVersion, const char *szDbPath, CFG_LOCAL_DATA *pstLocal)
{
    constexpr size_t VERSION_OFFSET = 16, VERSION_SIZE = 252;
    char szText[640] = "";
    bool bSame = false;
    void *pvDesc = nullptr;
    const uint32_t uiRet = CFG_GetDBDesFromDBFilePath(szDbPath, &pvDesc, pstLocal);
    // The description is handed to its owner before the result is looked at, so it has one on the
    // failing way, too.
    const Block<char> desc(static_cast<char *>(pvDesc));
    if (uiRet || !desc) {
        snprintf_truncated_s(szText, sizeof(szText), "GetRelDbInfo not ok.");
    } else {
        const char *pcVersion = desc.get() + VERSION_OFFSET;
        // The length is bounded by the size of the field, so a version without an end is not read
        // past its 252 bytes.
        const std::string database(pcVersion, strnlen(pcVersion, VERSION_SIZE));
        // It is enough that one text contains the other, so a short and a long form agree either
        // way round: "5.17" fits "5.170", and "5.170" fits "5.17". An empty text is contained in
        // any other and therefore fits.
        bSame = database.find(szVersion) != std::string::npos ||
                std::string_view(szVersion).find(database) != std::string_view::npos;
        if (!bSame)
            snprintf_truncated_s(szText, sizeof(szText),
                                 "CheckDbFileVersion the rdb version = %s, master version = %s\r\n", database.c_str(),
                                 szVersion);
    }
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", uiRet, szText);
    return bSame;
}

uint32_t CFG_RestoreFromDbCheck(const char *szDbPath, CFG_LOCAL_DATA *)
{
    // The proof is the attempt itself: the file is restored as a database of its own and then
    // opened. A file that cannot even be restored ends the check here.
    if (uint32_t uiRet = CMF_TPC_Restore(szDbPath, TRIAL_DATABASE, nullptr, 1, nullptr, 0, 0))
        return Fail(uiRet, "RstRelDb");
    uint32_t uiDbId = CFG_DB_NONE;
    const uint32_t uiRet = CMF_TPC_OpenDB(nullptr, TRIAL_DATABASE, &uiDbId);
    // The result of opening is the result of the check. An opened database has to be closed before
    // it is dropped, and it is dropped whether opening worked or not.
    if (uiRet)
        Fail(uiRet, "OPEN_DB");
    else
        CMF_TPC_CloseDB(uiDbId);
    CMF_TPC_DropDB(TRIAL_DATABASE, 1);
    return uiRet;
}

// ---- Archives and text ---------------------------------------------------------------------------

uint32_t CFG_StartupFromDatCheck(CFG_STARTUP_MODE_DISP_REC *pstRec, const char *szMainPath, const char *szBackupPath,
                                 uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    Domain stDomain;
    if (uint32_t uiRet = stDomain.Read())
        return uiRet;
    char szText[CFG_PATH_LEN] = "", szDb[CFG_PATH_LEN] = "";
    uint32_t uiIniType = 0;
    // Unpacks the archive and fills in the paths of its text and its database. Only if that fails
    // is the copy in the backup area unpacked instead.
    uint32_t uiRet = CFG_PrepareDatFileRestore(szMainPath, szText, szDb, &uiIniType, pstLocal);
    if (uiRet && CFG_CanUseBakStartupFile(stDomain.uiLrID, stDomain.uiVrID, szMainPath, szBackupPath, pstLocal))
        uiRet = CFG_PrepareDatFileRestore(szBackupPath, szText, szDb, &uiIniType, pstLocal);
    // Neither archive could be used. This still answers the query, with no mode, and is not passed
    // on as an error.
    if (uiRet)
        return Decide(pstRec, CFG_MASTER_MODE_NONE, REASON_DAT_BROKEN, usSessionId, pstLocal);
    TemporaryFolder unpacked;
    // Takes over the folder for the rest of the function, since the checks below still read from
    // it.
    unpacked.TakeFolderOf(szDb);

    // The database in the archive goes before its text; whatever speaks against the database, the
    // text is then used.
    if (CFG_StartupFromDatDbCheck(pstRec, szDb, pstLocal) == CFG_OK)
        return Decide(pstRec, CFG_MASTER_MODE_DATABASE, REASON_DATABASE, usSessionId, pstLocal);
    if (uint32_t uiTextRet = CFG_StartupFromDatCfgCheck(pstRec, szText, pstLocal))
        return uiTextRet;
    return Decide(pstRec, CFG_MASTER_MODE_TEXT, REASON_DAT_TEXT, usSessionId, pstLocal);
}

uint32_t CFG_StartupFromDatDbCheck(CFG_STARTUP_MODE_DISP_REC *pstRec, const char *szDbPath, CFG_LOCAL_DATA *pstLocal)
{
    Domain stDomain;
    if (uint32_t uiRet = stDomain.Read())
        return uiRet;
    // Same order as for the saved database, but with return codes of its own, so the log tells the
    // two sources apart.
    if (!CFG_IsVersionSame(pstRec->szVersion, szDbPath, pstLocal))
        return CFG_MODE_DAT_VERSION_DIFFERS;
    if (!CFG_CanUseDatDbStarup(stDomain.uiLrID, stDomain.uiVrID, szDbPath, pstLocal))
        return CFG_MODE_DAT_REFUSED;
    return CFG_RestoreFromDbCheck(szDbPath, pstLocal) ? CFG_MODE_DAT_BROKEN : CFG_OK;
}

uint32_t CFG_StartupFromDatCfgCheck(CFG_STARTUP_MODE_DISP_REC *pstRec, const char *, CFG_LOCAL_DATA *)
{
    // The text in the archive is not examined, so this step succeeds each time and the archive
    // ends as a text start.
    CFG_StartupFromCfgCheck(pstRec);
    return CFG_OK;
}

void CFG_StartupFromCfgCheck(CFG_STARTUP_MODE_DISP_REC *pstRec)
{
    pstRec->enMasterMode = CFG_MASTER_MODE_TEXT;
}

// ---- The backup area -------------------------------------------------------------------------------

bool CFG_CanUseBakStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szMainPath, const char *szBackupPath,
                              CFG_LOCAL_DATA *pstLocal)
{
    // Comparing the pointers catches a caller that passes one buffer for both. A main path that
    // already lies in the backup area has no further copy to turn to.
    return szBackupPath && *szBackupPath && szBackupPath != szMainPath &&
           !CFG_IsVsBakHomeFullPath(uiLrID, uiVrID, szMainPath, pstLocal);
}

bool CFG_IsCheckBackupPath(CFG_LOCAL_DATA *)
{
    char szRoot[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot))) {
        Fail(uiRet, "GetCommonRoot");
        return false;
    }
    const std::string data = std::string(szRoot) + "/data/";
    // The function may be absent from the running system, so its address is tested before the
    // call. Only an answer of exactly 1 switches the backup area off; without the function it is
    // used.
    return !QEB_BackupPathIsIgnoreError || QEB_BackupPathIsIgnoreError(data.c_str()) != 1;
}

uint32_t CFG_MakeBakStartupFullPathForStartModeCheck(uint32_t uiLrID, uint32_t uiVrID, const char *szName, char *szPath,
                                                     CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsCheckBackupPath(pstLocal))
        return CFG_ERR_FILE_NOT_EXIST;
    char szHome[CFG_PATH_LEN] = "";
    // A name beginning with a slash is complete and needs no home, so szHome stays empty and the
    // name is taken unchanged. Any other name is put directly behind the home, which therefore has
    // to end with a separator.
    if (*szName != '/' && (CFG_GetVsBakHomeFullPath(uiLrID, uiVrID, szHome, pstLocal) || !*szHome))
        return CFG_ERR_FILE_NOT_EXIST;
    const std::string path = std::string(szHome) + szName;
    return strcpy_s(szPath, CFG_PATH_LEN, path.c_str()) ? CFG_ERR_PATHNAME_TOO_LONG : CFG_OK;
}

uint32_t CFG_RestoreIfBakAreaRelDbNotExist(CFG_LOCAL_DATA *pstLocal)
{
    char szMain[CFG_PATH_LEN] = "", szBackup[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetBakRelDbPath(szBackup, pstLocal))
        return Fail(uiRet, "GetBakRelDb");
    if (uint32_t uiRet = CFG_GetRelDBFileFullPathName(szMain, pstLocal))
        return Fail(uiRet, "GetRelDb");
    // With no main database there is nothing to copy, and the caller then has to check what lies
    // in the backup area.
    if (!KEL_VFS_IsFileExist(szMain)) {
        CMF_Diag(pstLocal->ThisCid, CFG_MODE_NO_CANDIDATE, "master reldb is not exist.");
        return CFG_MODE_NO_CANDIDATE;
    }
    // An existing copy is not looked for here; SecureBackupRelDb decides beforehand whether it may
    // be replaced.
    const uint32_t uiRet = CMF_CopyFileWithFSync(szMain, szBackup);
    CMF_Diag(pstLocal->ThisCid, uiRet, "copy master reldb to backup area.");
    return uiRet;
}

// ---- The board's driver ----------------------------------------------------------------------------

uint32_t CFG_SetRollBackFlag(CFG_LOCAL_DATA *)
{
    const int32_t iDriver = bsp_open("pdtif");
    if (iDriver < 0) {
        SSP_STLogToFile(CFG_START_LOG, "[CMF]Bsp open failed 0x%08X", iDriver);
        return 0xFFFFFFFF;
    }
    const uint32_t uiRet = SendRollbackFlag(iDriver);
    // Sending is a function of its own so that the driver is closed on each of its ways out.
    bsp_close(iDriver);
    return uiRet;
}
