/*
 * Restores, creates, describes and drops the databases the component relies on, and computes the
 * checksum that marks a saved default configuration. The functions are layered: outer ones choose
 * path and name, inner ones restore or create the database and open it. When a later step fails, a
 * database that was already made is dropped before the error is returned. The identifier of the
 * master database is registered with the local data, where dropping and describing look it up.
 * Base information is different, as its identifier may belong to the board and not to the caller.
 */
#include "restore/database/own_database.h"

#include <iterator>

#include "file/configuration_file.h"
#include "file/startup/startup_table.h"
#include "frame/entry/operation_log.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "frame/state/product_hook.h"
#include "restore/database/database_load.h"
#include "restore/database/device_database.h"
#include "restore/source/chain.h"
#include "restore/source/default_configuration.h"
#include "restore/start_log.h"
#include "vs/description.h"

namespace
{

constexpr uint32_t DESC_VERSION = 12; // where a description's version text begins

constexpr uint32_t PACKAGES_OF_DEBUG = 1;
constexpr uint32_t MASTER_MODE = 0;

constexpr uint32_t FAST_START = 0;

// Which model and software the board runs, for the log.
void TellVersions(CFG_LOCAL_DATA *pstLocal)
{
    const char *szSoftware = RPM_GetQebVersion();
    if (!szSoftware) {
        Note("GetVerFail");
        return;
    }
    // One byte longer than a description and filled with zeros, so the text from byte 12 on has an
    // end even if all 256 bytes are used, and is empty if nothing was read.
    uint8_t aucDesc[CFG_DB_FIX_DESC_LEN + 1] = {};
    uint32_t uiRet = CFG_GetMasterDbDes(aucDesc, pstLocal);
    LogFact("Restore master db", uiRet, "MasterDb version:%s,SoftwareVersion:%s",
            reinterpret_cast<const char *>(aucDesc + DESC_VERSION), szSoftware);
}

// The description of a database by its identifier, behind its name.
uint32_t ReadDescription(uint32_t uiDbId, char *szName, uint8_t *pucDesc)
{
    if (uint32_t uiRet = CMF_DBGetDBName(uiDbId, szName))
        return Fail(uiRet, "DBGetDBName");
    uint32_t uiLen = CFG_DB_FIX_DESC_LEN;
    if (uint32_t uiRet = CMF_DBGetDBDesc(szName, &uiLen, pucDesc))
        return Fail(uiRet, "DBGetDBDesc");
    return CFG_OK;
}

// szFunc and szWhat serve only the debug text, so that each caller keeps its own wording.
uint32_t LoadBaseInfo(const char *szFile, const char *szName, uint32_t *puiDbId, const char *szFunc, const char *szWhat)
{
    const uint32_t uiRet = RestoreAndOpen(szFile, szName, "", puiDbId);
    if (uiRet)
        CFG_DEBUG("%s(%s %s) error. uiRet = 0x%x.", szFunc, szWhat, szName, uiRet);
    return uiRet;
}

} // namespace

// ---- Master data ------------------------------------------------------------------------

uint32_t CFG_MakeMasterDBFullPath(char *szPath, uint32_t uiSize, CFG_LOCAL_DATA *)
{
    return ChooseFile("data/master", "../reslink/mim/master", szPath, uiSize, "master data.");
}

uint32_t CFG_MakeSpecDBFullPath(char *szPath, CFG_LOCAL_DATA *)
{
    return ChooseFile("data/paf.dat", "../reslink/mim/paf.dat", szPath, CFG_PATH_LEN, "paf data.");
}

uint32_t CFG_RestoreBaseMasterDB(CFG_LOCAL_DATA *pstLocal, uint32_t *puiDbId)
{
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_MakeMasterDBFullPath(szPath, sizeof(szPath), pstLocal))
        return uiRet;
    if (uint32_t uiRet = MIM_DRM_RestoreWholeDb(szPath, CFG_MASTER_DB_NAME, CFG_PATH_LEN, puiDbId, MASTER_MODE))
        return Fail(uiRet, "InstallWholeMas");
    {
        // The block bounds the life of the span: it covers both package steps, and ends before the
        // last two nodes are updated.
        PerfSpan span(pstLocal, CFG_PERF_RESTORE_MASTER);
        MIM_UpdateStartupPerfNode(0, 10, 0);
        if (uint32_t uiRet = MIM_DRM_RestorePkgMaster(pstLocal->ThisCid, pstLocal, 0)) {
            Fail(uiRet, "RestorePkgMst");
            // The base database is open by now and has to be taken down. *puiDbId still holds its
            // number afterwards, which must no longer be used.
            CloseAndDrop(*puiDbId, CFG_MASTER_DB_NAME);
            return uiRet;
        }
        MIM_UpdateStartupPerfNode(0, 11, 0);
        // The packages of the debug directory are optional. Their result is not looked at, and the
        // start goes on without them.
        if (KEL_VFS_IsDirExist(CFG_DIR_DEBUG_MODEL))
            MIM_DRM_RestorePkgMaster(pstLocal->ThisCid, pstLocal, PACKAGES_OF_DEBUG);
    }
    MIM_UpdateStartupPerfNode(0, 8, 0);
    MIM_UpdateStartupPerfNode(0, 9, 0);
    CFG_DEBUG("Finish to restore the master database from file <%s>... \r\n", szPath);
    return CFG_OK;
}

uint32_t CFG_RestoreMasterDB(CFG_LOCAL_DATA *pstLocal, uint32_t *puiDbId)
{
    if (!pstLocal || !puiDbId)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestoreMasterDB");
    MIM_UpdateStartupPerfNode(0, 0, 0);
    if (uint32_t uiRet = CFG_RestoreBaseMasterDB(pstLocal, puiDbId))
        return Fail(uiRet, "RestoreBaseMst");
    // Must come before the next two steps: TellVersions reads the description through the
    // registered identifier, and CFG_DropMasterDB in the error path finds the database only by it.
    CFG_SetMasterDBID(*puiDbId, pstLocal);
    TellVersions(pstLocal);
    if (uint32_t uiRet = CFG_DRM_Install_HOOK(1, 0, pstLocal)) {
        Fail(uiRet, "DRMInstallHOOK");
        CFG_DropMasterDB(pstLocal);
        return uiRet;
    }
    MIM_UpdateStartupPerfNode(0, 1, 0);
    return CFG_OK;
}

uint32_t CFG_DropMasterDB(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDbId = CFG_DB_NONE;
    if (CFG_GetMasterDBID(&uiDbId, pstLocal))
        return CFG_OK; // there is none, or none any more
    if (uint32_t uiRet = CloseAndDrop(uiDbId, CFG_MASTER_DB_NAME))
        return uiRet;
    // The identifier is cleared only once the database is gone. If the drop fails it stays
    // registered, and the call can be repeated.
    return CFG_SetMasterDBID(CFG_DB_NONE, pstLocal);
}

uint32_t CFG_GetMasterDbDes(uint8_t *pucDesc, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetMasterDBID(&uiDbId, pstLocal))
        return Fail(uiRet, "GetMasterDBID");
    char szName[16];
    if (uint32_t uiRet = CMF_TPC_GetDBName(uiDbId, szName))
        return Fail(uiRet, "GET_DBNAME");
    uint32_t uiLen = CFG_DB_FIX_DESC_LEN;
    if (uint32_t uiRet = CMF_TPC_GetDBDesc(szName, &uiLen, pucDesc))
        return Fail(uiRet, "GET_DBDES");
    return CFG_OK;
}

// ---- The component's own database --------------------------------------------------------

uint32_t CFG_InitStartupTblDefine(const char *szName, CMF_DB_TBLDEF *pstDef, CFG_LOCAL_DATA *)
{
    constexpr uint32_t NONE = 0xFFFFFFFF;
    // Static because the definition receives pointers to these fields and to the index, which must
    // outlive the call. All definitions share them, so a caller must not change them. The index
    // names its fields by position, 0, 1 and 2 being uiLsID, uiVsID and aucFileName; another order
    // here would change the key.
    static CMF_DB_FIELDDEF astField[] = {
        {"uiLsID", NONE, PLT_TYPE_U32, 4},         {"uiVsID", NONE, PLT_TYPE_U32, 4},
        {"aucFileName", NONE, PLT_TYPE_TEXT, 127}, {"uiConfigID", NONE, PLT_TYPE_U32, 4},
        {"uiFileCrc", NONE, PLT_TYPE_U32, 4},      {"uiUsrCfgChgId", NONE, PLT_TYPE_U32, 4}};
    // A domain, and the name of one of its files.
    static CMF_DB_INDEXDEF stIndex = {"aucFileName", 2, 1, 3, {0, 1, 2}};
    if (!szName || !pstDef)
        return Fail(CFG_ERR_PARA_NULLPTR, "InitStartupTbl");
    *pstDef = {};
    if (uint32_t uiRet = CopyText(pstDef->acName, szName))
        return Fail(uiRet, "TblName");
    // Counted from the array, 6 at present, so a field added there needs no change here.
    pstDef->uiFieldNum = std::size(astField);
    pstDef->pstFields = astField;
    pstDef->uiIndexNum = 1;
    pstDef->pstIndices = &stIndex;
    return CFG_OK;
}

uint32_t CFG_CreateStartupTbl(uint32_t uiDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal)
{
    CMF_DB_TBLDEF stDef;
    if (uint32_t uiRet = CFG_InitStartupTblDefine(CFG_STARTUP_TBL_NAME, &stDef, pstLocal))
        return Fail(uiRet, "InitStartup");
    if (uint32_t uiRet = CMF_TPC_CreateTbl(uiDbId, &stDef, pusTblId))
        return Fail(uiRet, "CFG_CREATE_TBL");
    return CFG_OK;
}

uint32_t CFG_CreateCfgDB(const char *szName, const char *szPath, CFG_LOCAL_DATA *pstLocal, uint32_t *puiDbId)
{
    constexpr CMF_DB_DEF SIZES = {{0x100000, 0x100000, 0x200000, 0, 256, 0}};
    if (uint32_t uiRet = CMF_TPC_CreateDB(szName, szPath, &SIZES, pstLocal))
        return Fail(uiRet, "CREATE_DB");
    if (uint32_t uiRet = CMF_TPC_OpenDB(szPath, szName, puiDbId)) {
        Fail(uiRet, "OPEN_DB");
        // The caller gets no usable identifier when opening fails, so the database just created
        // has to be dropped here, by its name.
        CMF_TPC_DropDB(szName, 1);
        return uiRet;
    }
    return CFG_OK;
}

uint32_t CFG_CreatePurCfgDB(const char *szName, const char *szPath, CFG_LOCAL_DATA *pstLocal, uint32_t *puiDbId)
{
    // Tested before anything is created, since the identifier is read again below to create the
    // table.
    if (!puiDbId)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreatePurCfgDB");
    if (uint32_t uiRet = CFG_CreateCfgDB(szName, szPath, pstLocal, puiDbId))
        return uiRet;
    uint16_t usTblId = 0;
    if (uint32_t uiRet = CFG_CreateStartupTbl(*puiDbId, &usTblId, pstLocal)) {
        Fail(uiRet, "CreateStartup");
        // A database without its startup table is not handed out: the caller gets both or neither.
        CloseAndDrop(*puiDbId, szName);
        return uiRet;
    }
    CFG_DEBUG("Finish to create the pure configure database... \r\n");
    return CFG_OK;
}

uint32_t CFG_RestorePurCfgDB(CFG_LOCAL_DATA *pstLocal, const char *szPath, const char *szName, uint32_t,
                             uint32_t *puiDbId)
{
    // No file is read. The database is created anew, with an empty startup table, and the unnamed
    // parameter has no effect.
    if (uint32_t uiRet = CFG_CreatePurCfgDB(szName, szPath, pstLocal, puiDbId))
        return Fail(uiRet, "CreatePurCfg");
    return CFG_OK;
}

uint32_t CFG_RestoreCfgDB(CFG_LOCAL_DATA *pstLocal, uint32_t *puiDbId)
{
    char szName[16];
    // CFG_DestroyCfgDB builds the name from uiLrID in the same way, so uiLrID must be the same at
    // both calls.
    CFG_MakeCfgDBName(pstLocal->uiLrID, szName);
    if (uint32_t uiRet = CFG_RestorePurCfgDB(pstLocal, "", szName, 0, puiDbId))
        return Fail(uiRet, "RestorePur");
    return CFG_OK;
}

uint32_t CFG_DestroyCfgDB(CFG_LOCAL_DATA *pstLocal)
{
    char szName[16];
    uint32_t uiDbId = CFG_DB_NONE, uiRet = CFG_OK;
    CFG_MakeCfgDBName(pstLocal->uiLrID, szName);
    // Without a registered identifier there is nothing to close, and the result stays CFG_OK.
    if (CFG_GetCfgDBID(pstLocal->uiLrID, &uiDbId, pstLocal) == CFG_OK)
        uiRet = CloseAndDrop(uiDbId, szName);
    // Done whether or not the drop above succeeded. Its own result is ignored, and the caller
    // learns only about the configuration database.
    CMF_TPC_DropDB(CFG_SPEC_DB_NAME, 1);
    return uiRet;
}

uint32_t CFG_RestoreCfgDBFromFile(CFG_LOCAL_DATA *pstLocal, const char *szFile, const char *szName, uint32_t,
                                  uint32_t *puiDbId)
{
    if (uint32_t uiRet = CMF_TPC_Restore_NotZip(szFile, szName, "", 1, nullptr, 0)) {
        // A file that cannot be restored is also reported to the user log. A failure to open the
        // database afterwards is not, but it drops what was restored.
        CFG_UserLog_RestoreDbFailed(szFile, uiRet, pstLocal);
        return Fail(uiRet, "RstCfgDB");
    }
    if (uint32_t uiRet = CMF_TPC_OpenDB("", szName, puiDbId)) {
        Fail(uiRet, "CFG_OPEN_DB");
        CMF_TPC_DropDB(szName, 1);
        return uiRet;
    }
    CFG_DEBUG("Finish to restore configure database form file <%s>... \r\n", szFile);
    return CFG_OK;
}

// ---- Base information --------------------------------------------------------------------

uint32_t CFG_RestoreBaseInfo(const char *szName, uint32_t *puiDbId, CFG_LOCAL_DATA *)
{
    CFG_DEBUG("CFG_RestoreBaseinfoDB(fast startup in)");
    char szRoot[CFG_PATH_LEN], szFile[CFG_PATH_LEN];
    if (QEB_GetCommonRootPath(szRoot, sizeof(szRoot)))
        return Fail(CFG_ERR_VFS_OP_FAILED, "GetCommonRoot");
    // The file is the same whatever szName says. szName is only the name the database gets, which
    // is "fastbase01" in a fast start.
    snprintf_truncated_s(szFile, sizeof(szFile), "%s/data/%s", szRoot, CFG_BASEINFO_DB_NAME);
    return LoadBaseInfo(szFile, szName, puiDbId, "CFG_RestoreBaseinfoDB", "fast startup");
}

uint32_t CFG_RestoreCfg2DBBaseInfo(const char *szName, uint32_t *puiDbId, CFG_LOCAL_DATA *)
{
    char szFolder[CFG_PATH_LEN], szFile[CFG_PATH_LEN];
    if (QEB_GetProcessCurrentPath(szFolder, sizeof(szFolder)))
        return Fail(CFG_ERR_VFS_OP_FAILED, "GetCurrentPath");
    // The path goes up from the folder of the process: a process in /x/bin reads
    // /x/bin/../data/baseinfo, which is /x/data/baseinfo.
    snprintf_truncated_s(szFile, sizeof(szFile), "%s/../data/%s", szFolder, CFG_BASEINFO_DB_NAME);
    return LoadBaseInfo(szFile, szName, puiDbId, "CFG_RestoreCfg2DBBaseInfo", "DbName:");
}

uint32_t CFG_RestoreBaseinfoDB(uint32_t uiLrID, uint32_t, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal)
{
    if (!puiDbId)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestoreBaseinfo");
    uint32_t uiType = FAST_START;
    // uiType already begins as FAST_START, so the return code has to be tested too, or a failed
    // query would pass for a fast start. A fast start also goes before the transformation mode
    // when both apply.
    if (QEB_GetStartupType(&uiType) == CFG_OK && uiType == FAST_START)
        return CFG_RestoreBaseInfo(CFG_FAST_BASEINFO_DB_NAME, puiDbId, pstLocal);
    if (DMF_IsCfgTransMode())
        return CFG_RestoreCfg2DBBaseInfo(CFG_BASEINFO_DB_NAME, puiDbId, pstLocal);
    // Nothing is loaded in this case: the identifier is that of a database the board already has,
    // and the caller must not drop it. The two cases above load a database that the caller has to
    // drop.
    if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_BASE_DB, puiDbId))
        return Fail(uiRet, "GetEnvValue");
    CFG_DEBUG("Finish to get the baseinfo database id %u for lr%d...\r\n", *puiDbId, uiLrID);
    return CFG_OK;
}

uint32_t CFG_GetBaseInfoDbDes(uint8_t *pucDesc, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBoardDbId = CFG_DB_NONE, uiLrID = 0, uiDbId = CFG_DB_NONE;
    QEB_GetEnvValue(PLT_ENV_BASE_DB, &uiBoardDbId);
    if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &uiLrID))
        return Fail(uiRet, "GetEnvValue");
    if (uint32_t uiRet = CFG_RestoreBaseinfoDB(uiLrID, 0, &uiDbId, pstLocal))
        return Fail(uiRet, "RestoreBase");
    char szName[16] = "";
    uint32_t uiRet = ReadDescription(uiDbId, szName, pucDesc);
    // A database loaded just for this call is dropped even if its description could not be read.
    // With 7 as the board's identifier, a result of 9 is dropped and a result of 7 is left alone.
    if (uiDbId != uiBoardDbId) { // the board's own is everybody's
        const CMF_DB_REF stRef = {CFG_DB_NONE, uiDbId, 1};
        CMF_DBInfo_DropDB(&stRef, 1);
    }
    return uiRet;
}

// ---- The default configuration as a database ---------------------------------------------

uint32_t CFG_GetDeviceDatFullPathName(char *szPath)
{
    if (!szPath)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetDeviceDat");
    char szRoot[CFG_PATH_LEN];
    if (QEB_GetCommonRootPath(szRoot, sizeof(szRoot)))
        return Fail(CFG_ERR_VFS_OP_FAILED, "GetCommonRoot");
    // A root of /opt gives /opt/data/app/device.dat. The limit is CFG_PATH_LEN whatever the
    // caller's buffer has, so the buffer must be that long.
    snprintf_truncated_s(szPath, CFG_PATH_LEN, "%s/%s%s", szRoot, "data/app/", CFG_DEVICE_DAT_FILE);
    CFG_DEBUG("The Devicedat file name is %s\r\n", szPath);
    return CFG_OK;
}

bool CFG_NeedSaveDeviceDat(CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiType = pstLocal->uiFinalRestoreType;
    // Only a start from the default text, or from nothing, leaves a state worth saving as the
    // default. After a restore from a startup file, the database would hold that file's
    // configuration instead.
    return CFG_IsSupportDeviceDat(pstLocal) && (uiType == CFG_RESTORE_FROM_DEF_TEXT || uiType == CFG_RESTORE_FROM_NULL);
}

// The result is the sum of the checksums of two default files, where one that does not exist adds
// 0. The sum wraps at 32 bits, so 0xFFFFFFFF and 2 give 1; that does not matter, as
// CFG_CheckDeviceDatCrc only tests for equality.
uint32_t CFG_GetDefaultCfgCrc(uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal)
{
    if (!puiCrc)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetDefaultCfgCrc");
    char szPath[CFG_PATH_LEN], szName[128];
    uint32_t uiProgram = 0, uiOwner = 0;
    uint32_t uiRet = CFG_GetDefaultCfgFile(szPath, szName, 0, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_CalculateFileCRC(szPath, &uiProgram, pstLocal);
    // A missing first file is accepted, and the second is still looked for. Other errors end the
    // call and leave *puiCrc untouched.
    if (uiRet && uiRet != CFG_ERR_FILE_IS_NOT_EXIST)
        return Fail(uiRet, "DefaultCfgCrc");
    if (CFG_GetStartupDefaultCfgPath(szPath, sizeof(szPath) - 1, 0, pstLocal) == CFG_OK && KEL_VFS_IsFileExist(szPath))
        uiRet = CFG_CalculateFileCRC(szPath, &uiOwner, pstLocal);
    // An error that remains at this point is logged and does not stop the sum from being returned.
    if (uiRet)
        LogStep(uiRet, "default cfg crc calc.");
    *puiCrc = uiProgram + uiOwner;
    return CFG_OK;
}

uint32_t CFG_SetDefaultCfgCrc2DeviceDb(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCrc = 0;
    if (uint32_t uiRet = CFG_GetDefaultCfgCrc(&uiCrc, pstLocal)) {
        LogStep(uiRet, "get defaultCfg Crc unsuccess.");
        // The mark is written even when the checksum could not be computed, with 0 as its value,
        // so that no older mark is kept.
        uiCrc = 0;
    }
    // The same checksum is given for both codes. The domain is 0 and 0, the only pair for which
    // CFG_CheckUseDeviceDat accepts the saved database.
    uint32_t uiRet = CFG_VsConfigCRCCodeSet(0, 0, uiCrc, uiCrc, pstLocal);
    if (uiRet)
        LogStep(uiRet, "set DeviceDat desc unsuccess.");
    return uiRet;
}
