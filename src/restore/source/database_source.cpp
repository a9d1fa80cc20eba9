/*
 * Restores the running database from a finished database: the one beside a text file, a plain one,
 * the one inside a .dat file, the store of what ran, or that of an upgrade. A source checks that
 * the startup file is of its kind, finds an image that may be used, loads it and records the
 * outcome in the context, which the later sources go by. The flag CFG_STARTUP_TYPE_CFG in
 * usStartupType is the delicate part: a load needs it cleared, and the sources after a failed one
 * need it set again. The other functions judge images, ask the product, and keep the copies of the
 * two areas alike.
 */
#include "restore/source/database_source.h"

#include <cstdlib>
#include <utility>

#include "backup/tell_standby.h"
#include "debug/system_box.h"
#include "file/configuration_file.h"
#include "file/startup/integrity.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_copy.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "platform/log/box.h"
#include "platform/model/point.h"
#include "restore/source/database_file.h"
#include "restore/source/source.h"
#include "restore/start_log.h"
#include "restore/startup_record.h"
#include "session/config_init_all.h"

namespace
{

constexpr int MOST_PRODUCT_FILES = 8; // that a product may name one after the other
constexpr uint32_t REBOOT_RESTORE_FAILED = 0x07000000;
constexpr uint32_t PDT_FULL_NAME = 12;
constexpr char FULL_NAME_KEY[] = "ProductFullName";
constexpr uint32_t INFO_OTHER_FILE = 0x00801FC8, INFO_NO_NAME = 0x00801FEC;

bool ProductChooses(const CFG_LOCAL_DATA *pstLocal)
{
    return ProductChoosesStartup(pstLocal->stPolicy);
}

// The image is a database even where the startup file is text or .dat, and the loader refuses the
// flag: 0x0021 becomes 0x0001 here. It stays cleared after a failure, so the caller has to put it
// back.
uint32_t Load(CFG_RESTORE_CTX &stCtx, const char *szImage, CFG_LOCAL_DATA *pstLocal)
{
    stCtx.usStartupType = static_cast<uint16_t>(stCtx.usStartupType & ~CFG_STARTUP_TYPE_CFG);
    return CFG_RestoreVRDBInModeBin(stCtx.uiLrID, stCtx.uiVrID, szImage, stCtx.uiMasterDbId, stCtx.szRdbName,
                                    stCtx.usStartupType, pstLocal);
}

// The common end of a good source. szStarted is the database that was loaded, which may differ
// from the startup file; the product and the startup record get the latter, so the context's paths
// must be final before this call.
void SetRestored(CFG_RESTORE_CTX &stCtx, uint32_t uiType, const char *szStarted, CFG_LOCAL_DATA *pstLocal)
{
    stCtx.usVrState = CFG_LS_RESTORED;
    stCtx.pstRecover->ucResult = CFG_RECOVER_OK;
    NameStart(*stCtx.pstVrCb, szStarted, stCtx.szNextPath, stCtx.szNextBakPath);
    // The configuration stands already, so this start no longer counts as one that replays text.
    pstLocal->CurrStartupPolicy = CFG_STARTUP_NORMAL_DB;
    if (ProductChooses(pstLocal))
        CFG_SetNextCfgInfoToPdt(stCtx.szNextPath);
    CFG_UpdateStartupInfoWhenVsRestoreEnd(stCtx.uiLrID, stCtx.uiVrID, stCtx.szStartupFile, pstLocal);
    stCtx.uiFinalType = uiType;
    CFG_DEBUG("CFG use the [%s] to restore....\r\n", szStarted);
}

// ---- The database beside a text file ----------------------------------------------------------

// Finds a copy of the startup file and a database that belong together; null when there is none.
const char *MatchRelDb(CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = stCtx.uiLrID, uiVrID = stCtx.uiVrID;
    // The pairs are tried in this order: main copy with the database at szRelDbPath, main copy
    // with the backup database, backup copy with the database at szRelDbPath.
    if (CFG_CanUseRelDbStarup(uiLrID, uiVrID, stCtx.szNextPath, stCtx.szRelDbPath, 1, pstLocal) &&
        CFG_CheckConfigDatHmac4Restore(uiVrID, stCtx.szRelDbPath, pstLocal) == CFG_OK)
        return stCtx.szNextPath;
    // On success this has also set szRelDbPath to the backup database, so the caller loads the
    // right one.
    if (CFG_CanUseBakRelDb(&stCtx, 1, pstLocal))
        return stCtx.szNextPath;
    // Without a backup copy, or with a startup path that lies in the backup area itself, there is
    // no third pair to try.
    if (!*stCtx.szNextBakPath || CFG_IsVsBakHomeFullPath(uiLrID, uiVrID, stCtx.szNextPath, pstLocal))
        return nullptr;
    // The Hmac is not looked at here; CFG_RestoreVRDBFromRelDB checks it for whichever database
    // was chosen.
    const bool bSame = CFG_CanUseRelDbStarup(uiLrID, uiVrID, stCtx.szNextBakPath, stCtx.szRelDbPath, 1, pstLocal);
    CFG_DEBUG("Verify backup startup <%s> whether same <%u> with rel-db\r\n", stCtx.szNextBakPath, bSame);
    return bSame ? stCtx.szNextBakPath : nullptr;
}

// ---- The database inside a .dat file ------------------------------------------------------------

// A part of the configuration is text: no database alone can restore it. But after a fallback to
// older software another startup file may be the right one.
uint32_t RefuseMixed(CFG_RESTORE_CTX &stCtx, uint32_t uiIniType, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    // Has to come before the rollback below, which sets the type anew when it switches to a plain
    // database; set afterwards, the flag would spoil that type.
    stCtx.usStartupType |= CFG_STARTUP_TYPE_CFG;
    Note("MixRestore", uiIniType);
    LogStep(uiIniType, "[Restore type wrong, CurNextStartupPath=%s]", FileNameOf(szPath));
    uint32_t uiSwitched = 0;
    Report(CFG_ProcOsnDatabaseDelDegradeRollback(uiIniType, &stCtx, &uiSwitched, pstLocal), "DeRollback");
    if (!uiSwitched)
        return CFG_ERR_FILE_INVALIDATA;
    // The context now names another startup file, a plain database. The chain is sent to the
    // source for those, and the code returned is not 0, since nothing has been restored yet.
    stCtx.uiRetryType = CFG_RESTORE_FROM_DB;
    return INFO_OTHER_FILE;
}

// Unpacks the file as far as it is an archive. 0: the context's dat-database may be tried.
uint32_t GetImage(CFG_RESTORE_CTX &stCtx, const char *szPath, UnpackedDat &stDat, bool &bReadable,
                  CFG_LOCAL_DATA *pstLocal)
{
    // Such a file is the image itself: nothing is unpacked, and DatStart stays 0.
    if (CFG_IsValidDbgDatFile(szPath, pstLocal)) { // a database under that name
        bReadable = true;
        return CopyText(stCtx.szDatDbPath, szPath);
    }
    if (!IsDatArchive(szPath, pstLocal))
        return CFG_ERR_FILE_INVALIDATA;
    if (uint32_t uiRet = stDat.Unpack(szPath, pstLocal)) {
        LogStep(uiRet, "[Restore From DatDB wrong, CurNextStartupPath=%s]", FileNameOf(szPath));
        return uiRet;
    }
    // Set even if the file is refused further down. The caller goes by it when it decides whether
    // another copy may differ and whether to give the startup file up.
    bReadable = true;
    CFG_RestoreMixiniType(stDat.IniType(), pstLocal);
    if (stDat.IniType() != CFG_DAT_INI_PLAIN && stDat.IniType() != CFG_DAT_INI_DB)
        return RefuseMixed(stCtx, stDat.IniType(), szPath, pstLocal);
    stCtx.pstVrCb->uiDbFileRestoreType = stDat.IniType();
    if (!CFG_CanUseDatDbStarup(stCtx.uiLrID, stCtx.uiVrID, stCtx.szDatDbPath, pstLocal)) {
        Note("DatDbStartFalse");
        return CFG_ERR_FILE_INVALIDATA;
    }
    CFG_DEBUG("CFG now use the dat-db [%s] to restore....\r\n", stCtx.szDatDbPath);
    // Set once the image may be used; the caller takes it back when the load fails.
    stCtx.pstVrCb->DatStart = 1;
    return CFG_OK;
}

// A file without a text has none to lose.
bool HaveSameText(const char *szMain, const char *szCopy)
{
    uint32_t uiMain = 0, uiCopy = 0;
    // True when the main file is no valid .dat file or its text has no readable code. Otherwise
    // both codes must be readable and equal, so a copy whose code cannot be read counts as
    // different.
    return !CFG_IsDatStartupFileValid(szMain, nullptr) || CMF_GetZipCfgFileCRC(szMain, &uiMain) ||
           (CMF_GetZipCfgFileCRC(szCopy, &uiCopy) == CFG_OK && uiMain == uiCopy);
}

bool IsMixed(const UnpackedDat &stDat)
{
    return stDat.IniType() == CFG_DAT_INI_MIX || stDat.IniType() == CFG_DAT_INI_MIXINI ||
           stDat.IniType() == CFG_DAT_INI_TEXT;
}

// ---- What the product wants -----------------------------------------------------------------------

// The product's word first; without one the file's own.
uint32_t JudgeRestoreType(const CFG_RESTORE_CTX &stCtx, const char *szWhat, const char *szIniFile, uint32_t *puiType,
                          CFG_LOCAL_DATA *pstLocal)
{
    *puiType = 0;
    // The hook is null in a product that has no policy; then the file alone decides.
    if (QEB_GetConfigRestorePolicy) {
        uint32_t uiRet = CFG_GetPdtRestoreTypeFromNextStartup(stCtx.szNextPath, puiType, pstLocal);
        LogStep(uiRet, "Restore execute %s getPdtType restoreType=%u", szWhat, *puiType);
        // Any type but 0 settles it, even with an error code, which WantsText then takes as a no.
        // Type 0, also that of a failed call, leaves the question to the file.
        if (*puiType != 0)
            return uiRet;
    }
    uint32_t uiIniType = 0;
    uint32_t uiRet = CFG_GetRestoreTypeFromIniOfDatFile(szIniFile, &uiIniType, pstLocal);
    // Text is the one kind that is carried over. For the others the type stays 0, which does not
    // speak against a database.
    if (uiIniType == CFG_DAT_INI_TEXT)
        *puiType = CFG_PDT_RESTORE_BY_TEXT;
    LogStep(uiRet, "Restore execute %s get mode from startupini restoreType=%u", szWhat, *puiType);
    return uiRet;
}

bool WantsText(uint32_t (*pfnJudge)(CFG_RESTORE_CTX *, uint32_t *, CFG_LOCAL_DATA *), CFG_RESTORE_CTX &stCtx,
               CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiType = 0;
    // A judgement that failed is no wish for text: the database stays in play and has its own
    // checks to pass.
    return pfnJudge(&stCtx, &uiType, pstLocal) == CFG_OK && uiType == CFG_PDT_RESTORE_BY_TEXT;
}

uint32_t GetRunningProductName(char *szName, const CFG_LOCAL_DATA *pstLocal)
{
    // The room in szName going in; the hook gets its address and may change it.
    uint32_t uiLen = CFG_PDT_FULL_NAME_LEN;
    if (pstLocal->stRestore.uiProductNamePolicy == 1) {
        return Report(CMF_GetProductFullNameFromSpecialFile(szName, uiLen), "GetPdtInfoFile");
    }
    if (!QEB_PdtGetInfo) {
        Note("PdtGetInfo");
        return INFO_NO_NAME;
    }
    uint32_t uiRet = QEB_PdtGetInfo(PDT_FULL_NAME, szName, &uiLen);
    // An empty name is no name, even if the hook reports success: INFO_NO_NAME takes the place of
    // the 0.
    if (uiRet || !*szName) {
        LogStep(uiRet, "[ProductName]CMF get info len = %u.", uiLen);
        return uiRet ? uiRet : INFO_NO_NAME;
    }
    return CFG_OK;
}

// The whole name has to be equal. CFG_UpdateNextStartupForDatDB is content with its beginning, and
// CFG_IsSingleMMBISSUStart with finding it anywhere in the path.
bool IsUpgradeDatabase(const CFG_RESTORE_CTX &stCtx)
{
    return strcmp(stCtx.szStartupFile, CFG_ISSU_DB_FILE) == 0;
}

} // namespace

// Records the failure and makes the file count as text or .dat for the sources that follow: 0x0001
// becomes 0x0021, and IsTextStartup holds instead of IsDatabaseStartup. The error is handed
// through, so that a source can return this call.
uint32_t SetFailed(CFG_RESTORE_CTX &stCtx, uint32_t uiRet, const char *szWhat, const char *szFile)
{
    stCtx.pstRecover->ucResult = CFG_RECOVER_OPEN_FAILED;
    stCtx.usStartupType |= CFG_STARTUP_TYPE_CFG;
    LogStep(uiRet, "[%s_RESTORE_FAI,StartupPath=%s]", szWhat, FileNameOf(szFile));
    return uiRet;
}

// ---- Sources -----------------------------------------------------------------------------------------

uint32_t CFG_RestoreVRDBFromRelDB(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    ForgetStart(*pstCtx->pstVrCb);
    // Goes before the search, so that a database found in the backup area alone is in its main
    // place when the pairs are tried. A copy that fails shows there as a missing match.
    CFG_CopyRelDBFromSlaveIfMaterNotExist(pstLocal);
    const char *szUsed = nullptr;
    if (IsTextStartup(*pstCtx)) {
        // The path is needed before the product is asked, because the judgement reads the kind out
        // of the database at szRelDbPath.
        CFG_GetRelDBFileFullPathName(pstCtx->szRelDbPath, pstLocal);
        if (WantsText(CFG_GetPdtRestoreTypeWhenJudgeRelDB, *pstCtx, pstLocal)) {
            Note("StartRelDBFail");
            LogStep(CFG_ERR_FILE_INVALIDATA, "CFG can't restore from rel db because Cfg restoretype from pdt info.");
            return CFG_ERR_FILE_INVALIDATA;
        }
        szUsed = MatchRelDb(*pstCtx, pstLocal);
    }
    Note("CanUseRelDb", pstCtx->usStartupType);
    // szUsed is still null for a plain database as startup file, which this source does not serve,
    // and when no pair fits.
    if (!szUsed || !CFG_CheckConfigDat4Restore(pstCtx->uiVrID, pstCtx->szRelDbPath, pstLocal)) {
        LogStep(CFG_ERR_FILE_INVALIDATA, "RelDB file verification no ok");
        return CFG_ERR_FILE_INVALIDATA;
    }
    CFG_DEBUG("CFG now use the rel-db [%s] to restore....\r\n", pstCtx->szRelDbPath);
    uint32_t uiRet = Load(*pstCtx, pstCtx->szRelDbPath, pstLocal);
    Note("UseRelDbStart", uiRet);
    if (uiRet)
        return SetFailed(*pstCtx, uiRet, "RELDB", szUsed);
    // szUsed is the copy of the startup file that fits the database. If it is the backup copy, it
    // is written over the main one.
    CFG_RestoreStartup2PeerHome(pstCtx->uiLrID, pstCtx->uiVrID, szUsed, pstCtx, pstLocal);
    SetRestored(*pstCtx, CFG_RESTORE_FROM_RELDB, pstCtx->szRelDbPath, pstLocal);
    KeepStartupDatabase(pstLocal);
    return CFG_OK;
}

// Loads the store of what ran last. It leaves the context's startup type as it was when it fails,
// since the ordinary sources come after it.
uint32_t RestoreWhatRan(CFG_RESTORE_CTX &stCtx, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    // A store that fails the version check is treated like one that does not exist.
    if (!FindStore(szPath, pstLocal) || CMF_VerifyMimVersion(nullptr, szPath, nullptr, 0))
        return CFG_ERR_FILE_IS_NOT_EXIST;
    if (uint32_t uiRet = CFG_CheckConfigDatHmac4Restore(stCtx.uiVrID, szPath, pstLocal))
        return Fail(uiRet, "StoreHmac");
    if (IsTextStartup(stCtx) && WantsText(CFG_GetPdtRestoreTypeWhenJudgeRelDB, stCtx, pstLocal))
        return CFG_ERR_FILE_INVALIDATA;
    // Not before the checks are passed: a refused store leaves the record of the start alone.
    ForgetStart(*stCtx.pstVrCb);
    // The store is a plain database whatever the startup file is, even when there is no usable
    // one. The file's own type is kept, because after a failed load the other sources choose by
    // it.
    const uint16_t usOfFile = std::exchange(stCtx.usStartupType, CFG_STARTUP_TYPE_FILE);
    if (uint32_t uiRet = Load(stCtx, szPath, pstLocal)) {
        stCtx.usStartupType = usOfFile;
        return Fail(uiRet, "LoadStore");
    }
    // What ran is reported as a database beside the text, so its path goes where that one's would
    // be.
    CopyText(stCtx.szRelDbPath, szPath);
    SetRestored(stCtx, CFG_RESTORE_FROM_RELDB, szPath, pstLocal);
    return CFG_OK;
}

uint32_t CFG_RestoreVRDBFromDB(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    ForgetStart(*pstCtx->pstVrCb);
    if (!IsDatabaseStartup(*pstCtx))
        return CFG_ERR_FILE_INVALIDATA;
    char szPath[CFG_PATH_LEN];
    uint32_t uiRet = CFG_ERR_FILE_INVALIDATA;
    if (ProductChooses(pstLocal)) {
        char szNew[CFG_PATH_LEN] = "";
        CopyText(szPath, pstCtx->szNextPath);
        // The bound ends a product's policy that keeps naming files that fail, for instance two in
        // turn.
        for (int iFile = 0; iFile < MOST_PRODUCT_FILES; ++iFile) {
            if ((uiRet = Load(*pstCtx, szPath, pstLocal)) == CFG_OK)
                break;
            CFG_DEBUG("CFG now use product policy to restore\r\n");
            // The product is told the failed file and its error, and names the next. When it names
            // none that is usable, the loop ends with the error of the last load still in uiRet.
            if (CFG_RestoreVRDBPolicy(szPath, szNew, uiRet, pstLocal))
                break;
            CopyText(szPath, szNew);
        }
        // The product hears an empty name after a failure. After a success the file that worked
        // becomes the startup path, which SetRestored then tells the product and records.
        if (uiRet)
            CFG_SetNextCfgInfoToPdt("");
        else
            CopyText(pstCtx->szNextPath, szPath);
    } else {
        // The copies of the one startup file are tried in turn; the first that loads ends the loop
        // with its path in szPath.
        for (const char *szCopy : StartupPaths(*pstCtx, pstLocal)) {
            CFG_DEBUG("CFG now use the db [%s] to restore....\r\n", szCopy);
            CopyText(szPath, szCopy);
            if ((uiRet = Load(*pstCtx, szPath, pstLocal)) == CFG_OK)
                break;
        }
        if (uiRet == CFG_OK)
            CFG_RestoreStartup2PeerHome(pstCtx->uiLrID, pstCtx->uiVrID, szPath, pstCtx, pstLocal);
    }
    if (uiRet)
        return SetFailed(*pstCtx, uiRet, "DB", szPath);
    Note("UseDbStart");
    SetRestored(*pstCtx, CFG_RESTORE_FROM_DB, pstCtx->szNextPath, pstLocal);
    return CFG_OK;
}

uint32_t CFG_RestoreVRDBFromDatDB(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB &stVrCb = *pstCtx->pstVrCb;
    ForgetStart(stVrCb);
    if (!IsTextStartup(*pstCtx)) {
        LogStep(CFG_OK, "[CMF]DatDB startup %u\r\n", pstCtx->usStartupType);
        return CFG_ERR_FILE_INVALIDATA;
    }
    // Only an archive can carry the product's information or a kind, so any other file is not
    // asked about.
    if (IsDatArchive(pstCtx->szNextPath, pstLocal) &&
        WantsText(CFG_GetPdtRestoreTypeWhenJudgeDatDB, *pstCtx, pstLocal)) {
        Note("PdtCfgRestore");
        return CFG_ERR_FILE_INVALIDATA;
    }
    uint32_t uiRet = CFG_ERR_FILE_INVALIDATA;
    bool bReadable = false, bLoaded = false;
    // In the first round bReadable is false, so nothing is compared; from then on szLast is the
    // copy tried before.
    const char *szLast = pstCtx->szNextPath;
    for (const char *szPath : StartupPaths(*pstCtx, pstLocal)) {
        if (bReadable && !HaveSameText(szLast, szPath))
            break; // the main copy's text is replayed rather than lost to an older configuration
        UnpackedDat stDat(*pstCtx);
        // The copy before may have set it and then failed to load.
        stVrCb.DatStart = 0;
        szLast = szPath;
        if ((uiRet = GetImage(*pstCtx, szPath, stDat, bReadable, pstLocal))) {
            // The other copy is not tried for a mixed file. RefuseMixed may have put another
            // startup file into the context and named the source to go on with, and its code has
            // to reach the chain as it is.
            if (IsMixed(stDat))
                return uiRet;
            continue;
        }
        // GetImage has left 0 here. Without this line a last copy that fails the check below would
        // be returned as a success.
        uiRet = CFG_ERR_FILE_INVALIDATA;
        if (!CFG_CheckConfigDat4Restore(pstCtx->uiVrID, pstCtx->szDatDbPath, pstLocal))
            continue;
        bLoaded = true;
        uiRet = Load(*pstCtx, pstCtx->szDatDbPath, pstLocal);
        Note("UseDatDbStart", uiRet);
        if (uiRet == CFG_OK) {
            CFG_RestoreStartup2PeerHome(pstCtx->uiLrID, pstCtx->uiVrID, szPath, pstCtx, pstLocal);
            SetRestored(*pstCtx, CFG_RESTORE_FROM_DATDB, pstCtx->szDatDbPath, pstLocal);
            // Said after a good load only; on the other ways out the unpacked files are not
            // claimed.
            stDat.Keep();
            CFG_UpdateNextStartupForDatDB(pstCtx, pstLocal);
            return CFG_OK;
        }
        // The load has cleared the flag, but the file is still a .dat file for the next copy and
        // for the sources that follow.
        pstCtx->usStartupType |= CFG_STARTUP_TYPE_CFG;
    }
    stVrCb.DatStart = 0;
    // An archive of which no copy could be unpacked is of no use to the text sources either, so
    // the startup file as a whole is given up. A plain text file comes by here too and returns its
    // code.
    if (!bReadable && IsDatArchive(pstCtx->szNextPath, pstLocal))
        return GiveUpStartupFile(*pstCtx, uiRet, "DatUnzipErr");
    // A failure is recorded if a load was tried. Images that were merely refused leave the recover
    // result to the sources that follow.
    return bLoaded ? SetFailed(*pstCtx, uiRet, "DATDB", szLast) : uiRet;
}

// Loads the database that an upgrade left behind. CFG_IsSingleMMBISSUStart tells whether there is
// one.
uint32_t CFG_RestoreVRDBFromISSUDB(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    CFG_DEBUG("CFG Restore from ^_qeb.dat");
    CFG_GetTransDBFilePathName(szPath, pstLocal);
    // Does not go through Load: the type is passed directly, so a failure leaves usStartupType as
    // the other sources need it. The flag is cleared further down, after the success.
    uint32_t uiRet = CFG_RestoreVRDBInModeBin(pstCtx->uiLrID, pstCtx->uiVrID, szPath, pstCtx->uiMasterDbId,
                                              pstCtx->szRdbName, CFG_STARTUP_TYPE_FILE, pstLocal);
    CFG_DEBUG("use the %s to restore ret %d \r\n", szPath, uiRet);
    if (uiRet)
        return Fail(uiRet, "RestoreISSUDB");
    pstCtx->usStartupType = static_cast<uint16_t>(pstCtx->usStartupType & ~CFG_STARTUP_TYPE_CFG);
    // The start is recorded under the startup file's path, not under that of the upgrade's
    // database.
    SetRestored(*pstCtx, CFG_RESTORE_FROM_DB, pstCtx->szNextPath, pstLocal);
    return CFG_OK;
}

// ---- The database of an upgrade -----------------------------------------------------------------------

bool CFG_IsSingleMMBISSUStart(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    // If the startup file is itself the upgrade's database, the ordinary sources take it and this
    // way is not needed.
    if (!RPM_IsOnIssuStat() || strstr(pstCtx->szNextPath, CFG_ISSU_DB_FILE))
        return false;
    if (SavesEachCommit(pstLocal->stPolicy) && PLT_DmArePointsVoid()) // another configuration was chosen
        return false;
    char szPath[CFG_PATH_LEN] = "";
    CFG_GetTransDBFilePathName(szPath, pstLocal);
    LogStep(CFG_OK, "[CMF]Issu DBfile %s", *szPath ? "exist" : "not exist");
    return *szPath != '\0';
}

// Looks in the main area, then in the backup area. A file in neither gives 0 and an empty szPath,
// so a caller has to look at the text and not at the code. szPath needs room for CFG_PATH_LEN
// characters.
uint32_t CFG_GetTransDBFilePathName(char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    char szHome[CFG_PATH_LEN], szBackup[CFG_PATH_LEN], szFound[CFG_PATH_LEN];
    *szPath = '\0';
    if (uint32_t uiRet = CFG_GetAbsolutPathName("home/", szHome, pstLocal))
        return Fail(uiRet, "GetHomePath");
    snprintf_truncated_s(szFound, sizeof(szFound), "%s%s", szHome, CFG_ISSU_DB_FILE);
    if (!KEL_VFS_IsFileExist(szFound)) {
        if (uint32_t uiRet = CFG_GetSysBackupPath(szHome, szBackup, pstLocal))
            return uiRet;
        snprintf_truncated_s(szFound, sizeof(szFound), "%s%s", szBackup, CFG_ISSU_DB_FILE);
        if (!KEL_VFS_IsFileExist(szFound))
            return CFG_OK;
    }
    LogStep(CFG_OK, "issu start file %s.", szFound);
    strcpy_s(szPath, CFG_PATH_LEN, szFound);
    return CFG_OK;
}

// ---- May a database be used? ----------------------------------------------------------------------------

bool CFG_CheckConfigDat4Restore(uint32_t uiVrID, const char *szImage, CFG_LOCAL_DATA *pstLocal)
{
    // This result has no part in the verdict; the Hmac and the product name decide it.
    CFG_CheckConfigDatFLowIDRecord4Restore(uiVrID, szImage, pstLocal);
    return CFG_CheckConfigDatHmac4Restore(uiVrID, szImage, pstLocal) == CFG_OK &&
           CFG_CheckConfigDatProductFullName4Restore(szImage, pstLocal);
}

// Refuses an image only when both names are known and differ. An image without a name, or a
// product that cannot tell its own, passes.
bool CFG_CheckConfigDatProductFullName4Restore(const char *szImage, CFG_LOCAL_DATA *pstLocal)
{
    char szImageName[CFG_PDT_FULL_NAME_LEN] = "", szRunning[CFG_PDT_FULL_NAME_LEN] = "";
    if (uint32_t uiRet = CFG_GetProductFullNameFromZipComment(szImage, szImageName, sizeof(szImageName), pstLocal)) {
        LogStep(uiRet, "[ProductName]Get productfullname from zipcomment result.");
        return true;
    }
    if (GetRunningProductName(szRunning, pstLocal))
        return true;
    LogStep(CFG_OK, "[ProductName]check productFName:%s, newProductFName:%s.", szRunning, szImageName);
    return strcmp(szImageName, szRunning) == 0;
}

uint32_t CFG_GetProductFullNameFromZipComment(const char *szPath, char *szName, uint32_t uiSize, CFG_LOCAL_DATA *)
{
    char szComment[PLT_ZIP_COMMENT_ROOM] = "";
    uint32_t uiLen = sizeof(szComment);
    if (uint32_t uiRet = KEL_ZipGetComment(szPath, szComment, &uiLen)) {
        LogStep(uiRet, "[ProductName]Get productname from zipcomment result.");
        return uiRet;
    }
    const char *szKey = strstr(szComment, FULL_NAME_KEY);
    if (!szKey) {
        Note("ProductNotFind");
        return INFO_NO_NAME;
    }
    // The size of the key counts its closing zero, hence the 1: 16 less 1 skips the 15 letters.
    const char *szBegin = szKey + sizeof(FULL_NAME_KEY) - 1;
    const char *szEnd = strchr(szBegin, ',');
    // The name has to end in a comma; one that runs to the end of the comment is not accepted.
    if (!szEnd) {
        Note("ProNotFind");
        return INFO_NO_NAME;
    }
    // Whatever single character follows the key is skipped. From "ProductFullName=AB," the name is
    // "AB"; "ProductFullName=," and "ProductFullName," both end as no name.
    if (szBegin < szEnd)
        ++szBegin; // the separator
    if (szBegin == szEnd)
        return INFO_NO_NAME;
    // A name longer than the room is cut off, so it may fail the comparison with the running one.
    snprintf_truncated_s(szName, uiSize, "%.*s", static_cast<int>(szEnd - szBegin), szBegin);
    return CFG_OK;
}

// ---- What the product thinks ------------------------------------------------------------------------------

uint32_t CFG_GetPdtRestoreTypeFromNextStartup(const char *szPath, uint32_t *puiType, CFG_LOCAL_DATA *pstLocal)
{
    char szInfo[CFG_PDT_PRIVATE_INFO_LEN + 1] = "";
    uint32_t uiPolicy = 0;
    uint32_t uiRet = CMF_GetSpecStrFromConfigFile(szPath, CFG_PDT_PRIVATE_INFO, szInfo, sizeof(szInfo));
    // When the information is missing or empty, or there is no hook, the policy stays 0, which
    // means that the product has no say.
    if (uiRet == CFG_OK && *szInfo && QEB_GetConfigRestorePolicy) {
        uiRet = QEB_GetConfigRestorePolicy(szInfo, &uiPolicy);
        CMF_WriteBoxOnFailure(
            __FILE__, __LINE__, __func__, CFG_BOX_MODULE, uiRet,
            "GetRestoreTypeByPdtPrivInfo:nextstartupfile:%s, enPolicy:%u, uiRet:%u, pdtPrivInfo:%s.\r\n", szPath,
            uiPolicy, uiRet, szInfo);
        Note("PdtPolicyCfg", uiPolicy);
        // Remembered only when the product was really asked; otherwise the earlier value stands.
        pstLocal->stHead.uiPdtRestorePolicy = uiPolicy;
    }
    LogStep(uiRet, "Get pdt restore policy, policy=%u, pdtPrivInfo=%s, func=%u, nextstartupfile=%s", uiPolicy, szInfo,
            QEB_GetConfigRestorePolicy != nullptr, szPath);
    *puiType = uiPolicy;
    return uiRet;
}

uint32_t CFG_GetPdtRestoreTypeWhenJudgeRelDB(CFG_RESTORE_CTX *pstCtx, uint32_t *puiType, CFG_LOCAL_DATA *pstLocal)
{
    // The product's information comes from the startup file, but the kind from the database beside
    // it, so szRelDbPath has to be filled in before.
    return JudgeRestoreType(*pstCtx, "Rel", pstCtx->szRelDbPath, puiType, pstLocal);
}

uint32_t CFG_GetPdtRestoreTypeWhenJudgeDatDB(CFG_RESTORE_CTX *pstCtx, uint32_t *puiType, CFG_LOCAL_DATA *pstLocal)
{
    // Here both come from the startup file, which holds the two.
    return JudgeRestoreType(*pstCtx, "Dat", pstCtx->szNextPath, puiType, pstLocal);
}

// Asks the product what to do after a failed load. 0 means that szNewPath names a file to try
// next; anything else ends the attempts.
uint32_t CFG_RestoreVRDBPolicy(const char *szFailedPath, char *szNewPath, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (!QEB_IsRebootOnDBResoreError)
        return CFG_ERR_BASE;
    // The hook answers twice: its result says whether to reboot, with 1 as the only yes, and it
    // may fill in szNewPath.
    const bool bReboot = QEB_IsRebootOnDBResoreError(szFailedPath, szNewPath, uiRet, pstLocal) == 1;
    CFG_DEBUG("enter need or not need reboot the system the blNeedReboot is =%d\r\n", bReboot);
    // Written before the reboot, which would otherwise leave no trace of its cause.
    CMF_WriteBoxOnFailure(
        __FILE__, __LINE__, __func__, CFG_BOX_MODULE, uiRet,
        "DB_RESTORE_FAILED\r\n(NeedReboot = %d, FailedFileName %s, NextStartupFileName %s, uiRetCode 0x%x)", bReboot,
        szFailedPath, szNewPath, uiRet);
    if (bReboot) {
        CMF_DATETIME stNow{};
        CMF_GetCurrentTime(&stNow);
        // A reboot that was accepted may still return here; the function then goes on and judges
        // the new path as usual.
        if (uint32_t uiFailed = QEB_RebootOS(REBOOT_RESTORE_FAILED, &stNow))
            return Fail(uiFailed, "RebootOS");
    }
    return CFG_IsDatFile(szNewPath, pstLocal) ? CFG_OK : CFG_ERR_BASE;
}

// ---- Copies between the two areas ---------------------------------------------------------------------------

bool CFG_CanUseBakRelDb(CFG_RESTORE_CTX *pstCtx, uint32_t uiCopyToMain, CFG_LOCAL_DATA *pstLocal)
{
    char szBackup[CFG_PATH_LEN] = "", szMain[CFG_PATH_LEN];
    if (CFG_GetBakRelDbPath(szBackup, pstLocal) || !KEL_VFS_IsFileExist(szBackup)) {
        LogStep(CFG_OK, "bak reldb path not exist(%s)", szBackup);
        return false;
    }
    // The database has to belong to the startup file and also pass its Hmac; either one alone is
    // not enough.
    const bool bFits =
        CFG_CanUsedbStartup(pstCtx->uiLrID, pstCtx->uiVrID, pstCtx->szNextPath, szBackup, 1, 1, 0, pstLocal) &&
        CFG_CheckConfigDatHmac4Restore(pstCtx->uiVrID, szBackup, pstLocal) == CFG_OK;
    LogStep(CFG_OK, "startup %s bak reldb (%s->%s)", bFits ? "use" : "cannot use", pstCtx->szNextPath, szBackup);
    if (!bFits)
        return false;
    // A copy that fails is logged and changes nothing in the answer, because this start reads the
    // backup database itself.
    if (uiCopyToMain && CFG_GetRelDBFileFullPathName(szMain, pstLocal) == CFG_OK)
        LogStep(CMF_CopyFileWithFSync(szBackup, szMain), "copy bak reldb to master.");
    CopyText(pstCtx->szRelDbPath, szBackup);
    return true;
}

uint32_t CFG_CopyRelDBFromSlaveIfMaterNotExist(CFG_LOCAL_DATA *pstLocal)
{
    char szMain[CFG_PATH_LEN], szData[CFG_PATH_LEN], szBackup[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetRelDBFileFullPathName(szMain, pstLocal))
        return uiRet;
    // A database in the main area is never overwritten, whatever the backup holds.
    if (KEL_VFS_IsFileExist(szMain))
        return CFG_OK;
    if (uint32_t uiRet = CFG_GetBakDataPath(szData, pstLocal)) {
        LogStep(uiRet, "get bakpath unsuccessful.");
        return uiRet;
    }
    snprintf_truncated_s(szBackup, sizeof(szBackup), "%s/%s/%s", szData, "app", CFG_FILE_PRE_DATABASE);
    // With a database in neither area the result is 0 as well, so 0 does not promise that one is
    // there.
    if (!KEL_VFS_IsFileExist(szBackup))
        return CFG_OK;
    uint32_t uiRet = CMF_CopyFileWithFSync(szBackup, szMain);
    LogStep(uiRet, "Copy reldb from standby to master.");
    return uiRet;
}

// Writes the copy of the startup file that worked over the one in the other area, so that both
// hold the same afterwards.
uint32_t CFG_RestoreStartup2PeerHome(uint32_t uiLrID, uint32_t uiVrID, const char *szUsedPath, CFG_RESTORE_CTX *pstCtx,
                                     CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_IsNextStartupMiniSystemMode(pstLocal))
        return CFG_OK;
    CFG_DEBUG("CFG will bak the startfile to  peer home\r\n");
    char szTo[CFG_PATH_LEN];
    // The direction follows from where the used copy lies: one from the backup area goes to the
    // main area and is noted as such, any other goes to the backup area.
    if (CFG_IsVsBakHomeFullPath(uiLrID, uiVrID, szUsedPath, pstLocal)) {
        pstCtx->pstVrCb->bBackupStartupFileUsed = 1;
        if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, pstCtx->szStartupFile, szTo, pstLocal))
            return Fail(uiRet, "MakeStartupPath");
    } else if (uint32_t uiRet = CFG_MakeBakStartupFullPath(uiLrID, uiVrID, pstCtx->szStartupFile, szTo, pstLocal)) {
        return uiRet; // without a backup area there is nothing to do
    }
    uint32_t uiRet = CFG_SynStartup2PeerHome(uiLrID, uiVrID, szUsedPath, szTo, pstLocal);
    LogStep(uiRet, "[CMF]CFile %s NFile %s %u\r\n", szUsedPath, szTo, uiRet);
    return uiRet;
}

// ---- The kind of a .dat file and the next start ---------------------------------------------------------------

uint32_t CFG_ProcOsnDatabaseDelDegradeRollback(uint32_t uiIniType, CFG_RESTORE_CTX *pstCtx, uint32_t *puiSwitched,
                                               CFG_LOCAL_DATA *pstLocal)
{
    *puiSwitched = 0;
    const char *szDefault = pstLocal->stPolicy.szDefStartupFile;
    // Three things have to come together: a mixed .dat file, a plain database as the default name,
    // and the upgrade's database as startup file. Otherwise there is no switch, and that is no
    // error.
    if (uiIniType != CFG_DAT_INI_MIX || !CFG_IsDbFile(szDefault, pstLocal) || !IsUpgradeDatabase(*pstCtx))
        return CFG_OK;
    uint32_t uiResult = 0;
    // The software at hand can use the unpacked database, so it has not fallen back to an older
    // version and the file stays.
    if (CMF_VerifyMimVersion("rdbtmp_qebdat", pstCtx->szDatDbPath, &uiResult, pstLocal->ThisCid) == CFG_OK) {
        Note("verfyok");
        LogStep(CFG_OK, "Dcn issu rollback ,verify mim version ok");
        return CFG_OK;
    }
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_MakeStartupFullPath(pstCtx->uiLrID, pstCtx->uiVrID, szDefault, szPath, pstLocal))
        return Fail(uiRet, "MakeStartupPath");
    if (!KEL_VFS_IsFileExist(szPath)) {
        LogStep(CFG_ERR_FILE_NOT_EXIST, "Dcn issu rollback , qebcfg.db file is not exist");
        return CFG_ERR_FILE_NOT_EXIST;
    }
    // Has to come before the lines below: it checks that the startup file is still the upgrade's
    // database, and with the new name in the context it would do nothing.
    CFG_UpdateNextStartupForDcnDelDataIssuRestore(CFG_DAT_INI_MIX, pstCtx, pstLocal);
    CopyText(pstCtx->szStartupFile, szDefault);
    CopyText(pstCtx->szNextPath, szPath);
    // The backup path belongs to the file just left; kept, it would offer the old file as a copy
    // of the new one.
    pstCtx->szNextBakPath[0] = '\0';
    // Also removes the flag that RefuseMixed has set, so that the source for plain databases
    // accepts the file.
    pstCtx->usStartupType = CFG_STARTUP_TYPE_FILE;
    LogStep(CFG_ERR_FILE_NOT_EXIST, "Dcn issu rollback , qebcfg.db file exist (%s)", szPath);
    *puiSwitched = 1;
    return CFG_OK;
}

uint32_t CFG_UpdateNextStartupForDcnDelDataIssuRestore(uint32_t uiIniType, CFG_RESTORE_CTX *pstCtx,
                                                       CFG_LOCAL_DATA *pstLocal)
{
    const char *szDefault = pstLocal->stPolicy.szDefStartupFile;
    // The same conditions as in the caller, so that a call from elsewhere cannot change the next
    // start without them.
    if (uiIniType != CFG_DAT_INI_MIX || !CFG_IsDbFile(szDefault, pstLocal) || !IsUpgradeDatabase(*pstCtx))
        return CFG_OK;
    uint32_t uiRet = CFG_UpdateStartupInfoWhenChangeCCMode(pstCtx->uiLrID, pstCtx->uiVrID, szDefault, pstLocal);
    Note("setqebcfg.db", uiRet);
    CFG_DEBUG("OSN update next starupfile qebcfg.db \r\n");
    return uiRet;
}

uint32_t CFG_UpdateNextStartupForDatDB(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    // Compares without the closing zero, so a name that merely begins like the upgrade's database
    // counts too. Any other startup file remains the next one.
    if (strncmp(pstCtx->szStartupFile, CFG_ISSU_DB_FILE, sizeof(CFG_ISSU_DB_FILE) - 1) != 0)
        return CFG_OK;
    CFG_DEBUG("ISSU CFG_UpdateStartupInfoWhenChangeCCMode to restore....\r\n");
    return CFG_UpdateStartupInfoWhenChangeCCMode(pstCtx->uiLrID, pstCtx->uiVrID, pstLocal->stPolicy.szDefStartupFile,
                                                 pstLocal);
}

uint32_t CFG_RestoreMixiniType(uint32_t uiIniType, CFG_LOCAL_DATA *pstLocal)
{
    // GetImage calls this for each archive it has unpacked, before it refuses the mixed ones; the
    // other kinds pass without effect.
    if (uiIniType != CFG_DAT_INI_MIXINI)
        return CFG_OK;
    // This board counts the initial configuration as done without an error, and the standby is
    // told the same event next.
    CFG_RefreshConfigInitRslt(CFG_OK, CFG_INITALL_DONE, &pstLocal->stSession.stConfigInit, 0);
    return TellStandby(CFG_BAKEVT_CONFIG_INIT, nullptr, pstLocal);
}

void CFG_SetNextCfgInfoToPdt(const char *szText)
{
    // The 1 replaces an earlier value. An empty text leaves the variable set but empty, which is
    // how a failed restore is told.
    setenv("CFG_FILE_NAME", szText, 1);
}
