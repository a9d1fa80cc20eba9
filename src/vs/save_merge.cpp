#include "vs/save_merge.h"

#include <string>

#include "file/save/save.h"
#include "file/save/save_name.h"
#include "file/startup/integrity.h"
#include "file/startup/startup_file.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "platform/helpers/startup_file.h"
#include "platform/system/protected_file.h"
#include "query/text_reader.h"

namespace
{

constexpr char DAT_TEXT[] = "/qebcfg.cfg", DAT_DATABASE[] = "/config.dat", DAT_DATABASE_KEPT[] = "/config.new";

// What is merged lies beside the result, under names of its own.
struct Parts {
    char szOld[CFG_PATH_LEN], szVsys[CFG_PATH_LEN];

    uint32_t Name(const char *szText)
    {
        const int iVsys = snprintf_s(szVsys, sizeof(szVsys), sizeof(szVsys) - 1, "%s.tmp", szText);
        const int iOld = snprintf_s(szOld, sizeof(szOld), sizeof(szOld) - 1, "%s_bak.cfg", szText);
        return iVsys < 0 || iOld < 0 ? Fail(CFG_ERR_PATHNAME_TOO_LONG, "VsysPath") : CFG_OK;
    }
};

void Drop(const char *szOldFile, const char *szVsysFile)
{
    CMF_VFS_DeleteFile(szVsysFile);
    CMF_VFS_DeleteFile(szOldFile);
}

uint32_t Move(const std::string &from, const std::string &to)
{
    return Report(KEL_Rename(from.c_str(), to.c_str()), "RenameVsys");
}

uint32_t Close(FILE *&pstFile)
{
    const uint32_t uiRet = pstFile ? CMF_VFS_FClose(pstFile) : CFG_OK;
    pstFile = nullptr;
    return uiRet;
}

// The result is whole only when its last bytes were written, too.
uint32_t CloseAll(FILE *&pstOldFile, FILE *&pstSaveFile, FILE *&pstVsysFile)
{
    Close(pstOldFile);
    Close(pstVsysFile);
    return Report(Close(pstSaveFile), "CloseSaveFile");
}

uint32_t Write(FILE *pstFile, const char *pcText, size_t ulLen)
{
    const int32_t iLen = CMF_VFS_FWrite(pstFile, pcText, static_cast<uint32_t>(ulLen));
    return iLen < 0 || static_cast<size_t>(iLen) != ulLen ? Fail(CFG_ERR_FILE_WRITE_FAIL, "WriteSaveFile") : CFG_OK;
}

bool IsSame(const char *szWhat, const char *szOldFile, const char *szSaveFile, CFG_LOCAL_DATA *pstLocal)
{
    if (!CFG_IsVsysConfigSame(szOldFile, szSaveFile, pstLocal))
        return false;
    CFG_DEBUG("[SaveVsys]%s file %s and save file %s are the same.", szWhat, szOldFile, szSaveFile);
    return true;
}

// The merged text is new, so it gets a code of its own before it counts. Where the old text was changed from outside, that
// change is in the new one, too, which then keeps the old code: it fails its check as before.
uint32_t Sign(const char *szOldFile, const char *szSaveFile)
{
    DEP_HMAC_RES stRes{};
    uint32_t uiRet = CFG_OK;
    if (DEP_ChkCfgFileHmac(szOldFile, &stRes) != DEP_HMAC_TEXT_WRONG)
        uiRet = DEP_AddHmac2CfgFile(szSaveFile, 1, &stRes);
    DEP_ClearHmacRecalRes(&stRes);
    return Report(uiRet, "SignMerged");
}

typedef uint32_t FinishFn(CFG_SAVE_CONTEXT *pstSave, const char *szOldFile, const char *szSaveFile,
                          const char *szVsysFile, CFG_LOCAL_DATA *pstLocal);

uint32_t MergeAndFinish(CFG_SAVE_CONTEXT *pstSave, const Parts &parts, const char *szText, FinishFn *pfnFinish,
                        CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_MergeVsysFile(pstSave, parts.szOld, szText, parts.szVsys, pstLocal);
    if (uiRet == CFG_INFO_MERGE_GOES_ON)
        return uiRet;
    return uiRet ? Fail(uiRet, "MergeVsysFile") : pfnFinish(pstSave, parts.szOld, szText, parts.szVsys, pstLocal);
}

// By the name of the startup file.
struct Kind {
    decltype(CFG_IsCfgFile) *pfnIs;
    decltype(CFG_MergeVsysCfgSaveFile) *pfnMerge;
    FinishFn *pfnFinish;
};
constexpr Kind KINDS[] = {
    {CFG_IsCfgFile, CFG_MergeVsysCfgSaveFile, CFG_RenameVsysCfgSaveFile},
    {CFG_IsZipFile, CFG_MergeVsysZipSaveFile, CFG_RenameVsysZipSaveFile},
    {CFG_IsDatFile, CFG_MergeVsysDatSaveFile, CFG_RenameVsysDatSaveFile},
};
const Kind *KindOf(const char *szStartupFile, CFG_LOCAL_DATA *pstLocal)
{
    for (const Kind &stKind : KINDS)
        if (stKind.pfnIs(szStartupFile, pstLocal))
            return &stKind;
    return nullptr;
}

// The old archive's text, while the database that this save has written stays.
uint32_t UnpackOldDat(const CFG_SAVE_CONTEXT &stSave)
{
    const std::string dir = stSave.szTmpDir, database = dir + DAT_DATABASE, kept = dir + DAT_DATABASE_KEPT;
    const bool bNew = KEL_VFS_IsFileExist(database.c_str());
    if (bNew)
        if (uint32_t uiRet = Move(database, kept))
            return uiRet;
    if (uint32_t uiRet = KEL_Unzip(stSave.aucFileName, stSave.szTmpDir, 0))
        return Fail(uiRet, "UnzipNext");
    return bNew ? Move(kept, database) : CFG_OK;
}

} // namespace

// ---- The job ---------------------------------------------------------------------------------

void CFG_InitVsysSaveJob(CFG_VSYS_SAVE_JOB *pstJob, CFG_LOCAL_DATA *)
{
    if (pstJob)
        *pstJob = {};
}

void CFG_DestroyVsysSaveJob(CFG_VSYS_SAVE_JOB *pstJob, CFG_LOCAL_DATA *)
{
    if (!pstJob)
        return;
    for (FILE **ppstFile : {&pstJob->pstOldFile, &pstJob->pstSaveFile, &pstJob->pstVsysFile})
        Close(*ppstFile);
}

uint32_t CFG_MergeVsysJudgeJob(CFG_SAVE_CONTEXT *pstSave, uint32_t bMatch, uint32_t bWrite, CFG_LOCAL_DATA *)
{
    CFG_VSYS_SAVE_JOB &stJob = pstSave->stVsysJob;
    CFG_GetSecondNow(&stJob.uiEndSecond, nullptr);
    const uint32_t uiSeconds = stJob.uiEndSecond - stJob.uiBeginSecond;
    CFG_DEBUG("[SaveVsys]Judge endTime %u time %u, bMatch %u, bWrite %u.", stJob.uiEndSecond, uiSeconds, bMatch,
              bWrite);
    if (uiSeconds < CFG_MERGE_SLICE_SECONDS)
        return CFG_OK;
    stJob.bMatch = bMatch;
    stJob.bWrite = bWrite;
    Note("VsysJob", CFG_INFO_MERGE_GOES_ON);
    return CFG_INFO_MERGE_GOES_ON;
}

uint32_t CFG_MergeVsysSaveOver(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstSave || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "MergeVsys");
    CFG_DEBUG("[SaveVsys]Merge config vsys id %u name %s.", pstSave->uiVsysId, pstSave->szVsysName);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[SaveVsys]Merge config vsysid:%u, name:%s.", pstSave->uiVsysId,
             pstSave->szVsysName);
    char szStartup[CFG_FILE_NAME_LEN] = "";
    uint32_t uiRet;
    if (CFG_GetNextStartupFile(pstSave->uiLrId, pstSave->uiVrId, szStartup, pstLocal) == CFG_OK && *szStartup) {
        CFG_DEBUG("[SaveVsys]Merge vsys id %u name %s startup file %s.", pstSave->uiVsysId, pstSave->szVsysName,
                  szStartup);
        uiRet = CFG_MergeVsysTempSaveFile(pstSave, szStartup, pstLocal);
    } else {
        CFG_DEBUG("[SaveVsys]Merge vsys id %u name %s no startup file.", pstSave->uiVsysId, pstSave->szVsysName);
        uiRet = CFG_RenameVsysTempSaveFile(pstSave, pstLocal);
        if (uiRet == CFG_OK) { // the section is all that there is
            const uint32_t uiHmac =
                CFG_RefreshStartupFileHmacForVsys(pstSave->uiLrId, pstSave->uiVrId, pstSave->aucFileName, pstLocal);
            CMF_Diag(pstLocal->ThisCid, uiHmac, "[HMAC]Check vsys startupfile result [%x]", uiHmac);
        }
    }
    return uiRet && uiRet != CFG_INFO_MERGE_GOES_ON ? Fail(uiRet, "MergeVsysSave") : uiRet;
}

uint32_t CFG_MergeVsysTempSaveFile(CFG_SAVE_CONTEXT *pstSave, const char *szStartupFile, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VSYS_SAVE_JOB &stJob = pstSave->stVsysJob;
    uint32_t uiMs = 0;
    CFG_GetSecondNow(&stJob.uiBeginSecond, &uiMs);
    CFG_DEBUG("[SaveVsys]Merge vsys file:%s saveFile:%s, vSysFile:%s, bMatch:%u, bWrite:%u, beginTime:%u, mSec:%u.",
              szStartupFile, stJob.szSaveFile, stJob.szVsysFile, stJob.bMatch, stJob.bWrite, stJob.uiBeginSecond, uiMs);
    if (stJob.pstVsysFile)
        return CFG_MergeVsysTempSaveFileContinue(pstSave, szStartupFile, pstLocal);
    // Nothing could be merged into a file of another kind, and the save must not pass for done.
    const Kind *pstKind = KindOf(szStartupFile, pstLocal);
    return pstKind ? pstKind->pfnMerge(pstSave, pstLocal) : Fail(CFG_ERR_FILENAME_INVALID, "StartupKind");
}

uint32_t CFG_MergeVsysTempSaveFileContinue(CFG_SAVE_CONTEXT *pstSave, const char *szStartupFile,
                                           CFG_LOCAL_DATA *pstLocal)
{
    CFG_VSYS_SAVE_JOB &stJob = pstSave->stVsysJob;
    uint32_t uiRet = CFG_MergeVsysConfig(pstSave, stJob.pstOldFile, stJob.pstSaveFile, stJob.pstVsysFile,
                                         stJob.szVsysFile, pstLocal);
    if (uiRet)
        return uiRet == CFG_INFO_MERGE_GOES_ON ? uiRet : Fail(uiRet, "MergeVsysConfig");
    if ((uiRet = CloseAll(stJob.pstOldFile, stJob.pstSaveFile, stJob.pstVsysFile)))
        return uiRet;
    const Kind *pstKind = KindOf(szStartupFile, pstLocal);
    return pstKind ? pstKind->pfnFinish(pstSave, stJob.szOldFile, stJob.szSaveFile, stJob.szVsysFile, pstLocal)
                   : Fail(CFG_ERR_FILENAME_INVALID, "StartupKind");
}

// ---- Merging by kind -------------------------------------------------------------------------

uint32_t CFG_MergeVsysCfgSaveFile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    const char *szText = pstSave->aucTmpFileName;
    CFG_DEBUG("[SaveVsys]Merge vsys cfg file name %s tmp file name %s.", pstSave->aucFileName, szText);
    Parts parts;
    if (uint32_t uiRet = parts.Name(szText))
        return uiRet;
    if (uint32_t uiRet = Move(szText, parts.szVsys))
        return uiRet;
    if (uint32_t uiRet = CMF_CopyFile(pstSave->aucFileName, parts.szOld))
        return Fail(uiRet, "CopyOldFile");
    return MergeAndFinish(pstSave, parts, szText, CFG_RenameVsysCfgSaveFile, pstLocal);
}

uint32_t CFG_MergeVsysZipSaveFile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[SaveVsys]Merge vsys zip file name %s tmp file name %s.", pstSave->aucFileName, pstSave->aucTmpFileName);
    char szText[CFG_PATH_LEN];
    Parts parts;
    if (uint32_t uiRet = CFG_UnzipVsysFile(pstSave, pstSave->aucTmpFileName, szText, pstLocal))
        return Fail(uiRet, "UnzipVsys");
    CFG_DEBUG("[SaveVsys]Unzip vsys file %s cfg file %s.", pstSave->aucTmpFileName, szText);
    if (uint32_t uiRet = parts.Name(szText))
        return uiRet;
    if (uint32_t uiRet = Move(szText, parts.szVsys))
        return uiRet;
    if (uint32_t uiRet = CFG_UnzipVsysFile(pstSave, pstSave->aucFileName, szText, pstLocal))
        return Fail(uiRet, "UnzipNext");
    CFG_DEBUG("[SaveVsys]Unzip next file %s cfg file %s.", pstSave->aucFileName, szText);
    if (uint32_t uiRet = Move(szText, parts.szOld))
        return uiRet;
    return MergeAndFinish(pstSave, parts, szText, CFG_RenameVsysZipSaveFile, pstLocal);
}

uint32_t CFG_MergeVsysDatSaveFile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[SaveVsys]Merge vsys dat file name %s tmp file name %s.", pstSave->aucFileName, pstSave->aucTmpFileName);
    const std::string text = std::string(pstSave->szTmpDir) + DAT_TEXT;
    Parts parts;
    if (uint32_t uiRet = parts.Name(text.c_str()))
        return uiRet;
    if (uint32_t uiRet = Move(text, parts.szVsys))
        return uiRet;
    if (uint32_t uiRet = UnpackOldDat(*pstSave))
        return uiRet;
    CFG_DEBUG("[SaveVsys]Unzip next file %s cfg file %s.", pstSave->aucFileName, text.c_str());
    if (uint32_t uiRet = Move(text, parts.szOld))
        return uiRet;
    return MergeAndFinish(pstSave, parts, text.c_str(), CFG_RenameVsysDatSaveFile, pstLocal);
}

uint32_t CFG_UnzipVsysFile(CFG_SAVE_CONTEXT *pstSave, const char *szZip, char *szTextFile, CFG_LOCAL_DATA *)
{
    constexpr size_t SUFFIX = 4; // ".zip" becomes ".cfg"
    const size_t ulLen = strnlen(pstSave->aucTmpFileName, sizeof(pstSave->aucTmpFileName));
    if (ulLen <= SUFFIX || ulLen >= CFG_PATH_LEN)
        return Fail(CFG_ERR_FILENAME_INVALID, "VsysZipName");
    snprintf(szTextFile, CFG_PATH_LEN, "%.*s.cfg", static_cast<int>(ulLen - SUFFIX), pstSave->aucTmpFileName);
    // Its one member has whatever name its writer gave it.
    const std::string folder = std::string(pstSave->szTmpDir) + "/member/";
    uint32_t uiRet = KEL_CreateDir(folder.c_str());
    if (uiRet == CFG_OK)
        uiRet = KEL_Unzip(szZip, folder.c_str(), 0);
    if (uiRet == CFG_OK) {
        const std::vector<FolderEntry> members = FilesLike(folder + "*");
        uiRet = members.empty() ? PLT_ERR_NO_FILE : Move(members.front().path, szTextFile);
    }
    CMF_DeleteDir(folder.c_str());
    return Report(uiRet, "KEL_Unzip");
}

// ---- Merging texts ---------------------------------------------------------------------------

uint32_t CFG_MergeVsysFile(CFG_SAVE_CONTEXT *pstSave, const char *szOldFile, const char *szSaveFile,
                           const char *szVsysFile, CFG_LOCAL_DATA *pstLocal)
{
    FILE *pstOldFile = CMF_VFS_FOpen(szOldFile, "r");
    FILE *pstSaveFile = pstOldFile ? CMF_VFS_FOpen(szSaveFile, "w") : nullptr;
    FILE *pstVsysFile = pstSaveFile ? CMF_VFS_FOpen(szVsysFile, "r") : nullptr;
    if (!pstVsysFile) {
        CloseAll(pstOldFile, pstSaveFile, pstVsysFile);
        return Fail(CFG_ERR_FILE_OPEN_FAIL, "OpenVsysFiles");
    }
    CFG_VSYS_SAVE_JOB &stJob = pstSave->stVsysJob;
    stJob.bMatch = stJob.bWrite = 0;
    const uint32_t uiRet = CFG_MergeVsysConfig(pstSave, pstOldFile, pstSaveFile, pstVsysFile, szVsysFile, pstLocal);
    if (uiRet == CFG_INFO_MERGE_GOES_ON) {
        stJob.pstOldFile = pstOldFile;
        stJob.pstSaveFile = pstSaveFile;
        stJob.pstVsysFile = pstVsysFile;
        CopyText(stJob.szOldFile, szOldFile);
        CopyText(stJob.szSaveFile, szSaveFile);
        CopyText(stJob.szVsysFile, szVsysFile);
        return uiRet;
    }
    const uint32_t uiClose = CloseAll(pstOldFile, pstSaveFile, pstVsysFile);
    return uiRet ? uiRet : uiClose;
}

uint32_t CFG_MergeVsysConfig(CFG_SAVE_CONTEXT *pstSave, FILE *pstOldFile, FILE *pstSaveFile, FILE *pstVsysFile,
                             const char *szVsysFile, CFG_LOCAL_DATA *pstLocal)
{
    char szSection[sizeof(CFG_VSYS_SECTION_BEGIN) + sizeof(pstSave->szVsysName)], szLine[CFG_TEXT_LINE_SIZE];
    snprintf(szSection, sizeof(szSection), "%s%.*s", CFG_VSYS_SECTION_BEGIN,
             static_cast<int>(sizeof(pstSave->szVsysName)), pstSave->szVsysName);
    CFG_DEBUG("[SaveVsys]Merge vsys config %s.", szSection);
    uint32_t bMatch = pstSave->stVsysJob.bMatch, bWrite = pstSave->stVsysJob.bWrite;
    bool bWhole = true; // the last piece ended its line: long lines come in several
    for (;;) {
        uint32_t uiEnd = 0;
        if (uint32_t uiRet = CMF_GetLine(pstOldFile, szLine, sizeof(szLine), &uiEnd))
            return Fail(uiRet, "GetLine");
        const size_t ulLen = strlen(szLine);
        if (ulLen == 0)
            break;
        CFG_DEBUG("[SaveVsys]Get bak file line %s.", szLine);
        const bool bBegins = bWhole;
        bWhole = szLine[ulLen - 1] == '\n';
        if (!bWrite && bBegins && CFG_CompareStrFilterBlank(szLine, szSection, pstLocal)) {
            CFG_DEBUG("[SaveVsys]Match vsys name %s.", pstSave->szVsysName);
            if (uint32_t uiRet = CFG_WriteVsysConfig2File(pstSave, pstSaveFile, pstVsysFile, 1, szVsysFile, pstLocal))
                return uiRet;
            bWrite = bMatch = 1;
            continue;
        }
        if (!bMatch) {
            if (uint32_t uiRet = Write(pstSaveFile, szLine, ulLen))
                return uiRet;
        } else if (bBegins && CFG_CompareStrFilterBlank(szLine, CFG_VSYS_SECTION_END, pstLocal)) {
            CFG_DEBUG("[SaveVsys]Match return for vsys name %s.", pstSave->szVsysName);
            bMatch = 0;
        }
        if (bWhole)
            if (uint32_t uiRet = CFG_MergeVsysJudgeJob(pstSave, bMatch, bWrite, pstLocal))
                return uiRet;
    }
    if (bWrite)
        return CFG_OK;
    CFG_DEBUG("[SaveVsys]No match vsys name %s.", pstSave->szVsysName);
    if (!bWhole)
        if (uint32_t uiRet = Write(pstSaveFile, "\n", 1))
            return uiRet;
    return CFG_WriteVsysConfig2File(pstSave, pstSaveFile, pstVsysFile, 0, szVsysFile, pstLocal);
}

uint32_t CFG_WriteVsysConfig2File(CFG_SAVE_CONTEXT *, FILE *pstSaveFile, FILE *pstVsysFile, uint32_t uiSkipComment,
                                  const char *szVsysFile, CFG_LOCAL_DATA *pstLocal)
{
    const int32_t iSize = CMF_FSize(szVsysFile);
    if (iSize <= 0) // an empty section would delete the configuration
        return Fail(CFG_ERR_FILE_INVALIDATA, "VsysFileSize");
    const Block<char> pcText(NewBlock<char>(pstLocal, static_cast<uint32_t>(iSize) + 1));
    if (!pcText)
        return Fail(CFG_ERR_MALLOC_FAILED, "VsysText");
    if (uint32_t uiRet = KEL_VFS_FSeek(pstVsysFile, 0, SEEK_SET))
        return Fail(uiRet, "FSeek");
    if (KEL_VFS_FRead(pstVsysFile, pcText.get(), static_cast<uint32_t>(iSize)) != iSize)
        return Fail(CFG_ERR_VFS_OP_FAILED, "FRead");
    std::string_view text(pcText.get(), static_cast<size_t>(iSize));
    if (uiSkipComment && text.front() == '#')
        text.remove_prefix(std::min(text.find('\n'), text.size() - 1) + 1);
    if (text.empty())
        return Fail(CFG_ERR_FILE_INVALIDATA, "VsysSection");
    if (uint32_t uiRet = Write(pstSaveFile, text.data(), text.size()))
        return uiRet;
    return text.back() == '\n' ? CFG_OK : Write(pstSaveFile, "\n", 1);
}

// ---- Putting the result in place -------------------------------------------------------------

uint32_t CFG_RenameVsysCfgSaveFile(CFG_SAVE_CONTEXT *pstSave, const char *szOldFile, const char *szSaveFile,
                                   const char *szVsysFile, CFG_LOCAL_DATA *pstLocal)
{
    if (IsSame("Cfg", szOldFile, szSaveFile, pstLocal))
        return CFG_OK;
    if (uint32_t uiRet = Sign(szOldFile, szSaveFile))
        return uiRet;
    Drop(szOldFile, szVsysFile);
    return CFG_RenameVsysTempSaveFile(pstSave, pstLocal);
}

uint32_t CFG_RenameVsysZipSaveFile(CFG_SAVE_CONTEXT *pstSave, const char *szOldFile, const char *szSaveFile,
                                   const char *szVsysFile, CFG_LOCAL_DATA *pstLocal)
{
    if (IsSame("Zip", szOldFile, szSaveFile, pstLocal))
        return CFG_OK;
    if (uint32_t uiRet = Sign(szOldFile, szSaveFile))
        return uiRet;
    char szComment[PLT_ZIP_COMMENT_ROOM] = "";
    uint32_t uiLen = sizeof(szComment);
    if (uint32_t uiRet = KEL_ZipGetComment(pstSave->aucTmpFileName, szComment, &uiLen))
        return Fail(uiRet, "ZipGetComment");
    CFG_DEBUG("[SaveVsys]Get zip comment %s len %u.", szComment, uiLen);
    Drop(szOldFile, szVsysFile);
    if (uint32_t uiRet = KEL_ZipSetComment(szSaveFile, pstSave->aucTmpFileName, 1, 1, uiLen, szComment))
        return Fail(uiRet, "ZipSetComment");
    return CFG_RenameVsysTempSaveFile(pstSave, pstLocal);
}

uint32_t CFG_RenameVsysDatSaveFile(CFG_SAVE_CONTEXT *pstSave, const char *szOldFile, const char *szSaveFile,
                                   const char *szVsysFile, CFG_LOCAL_DATA *pstLocal)
{
    if (IsSame("Dat", szOldFile, szSaveFile, pstLocal))
        return CFG_OK;
    if (uint32_t uiRet = Sign(szOldFile, szSaveFile))
        return uiRet;
    Drop(szOldFile, szVsysFile);
    // The archive states the checksum of the text that is in it, and a start checks it.
    if (uint32_t uiRet = CFG_CalculateFileCRC(szSaveFile, &pstSave->uiFileCrc, pstLocal))
        return Fail(uiRet, "CalFileCRC");
    return CFG_RenameVsysTempSaveDatFile(pstSave, pstLocal);
}

uint32_t CFG_RenameVsysTempSaveFile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    const char *szTarget = pstSave->aucFileName;
    CFG_DEBUG("[SaveVsys]Rename vsys file SrcFile %s DstFile %s.", pstSave->aucTmpFileName, szTarget);
    const uint32_t uiRet = PLT_MoveOver(pstSave->aucTmpFileName, szTarget);
    CFG_ProtectStartupFile(pstSave->uiLrId, pstSave->uiVrId, pstLocal);
    return uiRet ? Fail(uiRet, "MoveFile") : CFG_OK;
}

uint32_t CFG_RenameVsysTempSaveDatFile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[SaveVsys]Zip dat file %s", pstSave->aucFileName);
    return PlaceSavedFile(pstSave, pstLocal);
}

bool CFG_IsVsysConfigSame(const char *szFileA, const char *szFileB, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[SaveVsys]Enter CFG_IsVsysConfigSame.");
    uint32_t uiCrcA = 0, uiCrcB = 0;
    uint32_t uiRet = CFG_GetCfgFileCRC(szFileA, &uiCrcA, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_GetCfgFileCRC(szFileB, &uiCrcB, pstLocal);
    if (uiRet) {
        Fail(uiRet, "GetCfgFileCRC");
        return false;
    }
    CFG_DEBUG("[SaveVsys]Get config file crc 0x%x, save file crc 0x%x.", uiCrcA, uiCrcB);
    CFG_DEBUG("[SaveVsys]Vsys configuration is %sthe same.", uiCrcA == uiCrcB ? "" : "not ");
    return uiCrcA == uiCrcB;
}

// ---- Names and lines -------------------------------------------------------------------------

uint32_t CFG_GetVsysNameById(uint32_t, uint32_t uiVsysId, char *szName, CFG_LOCAL_DATA *)
{
    CFG_DEBUG("[SaveVsys]Get vsys name by id %u", uiVsysId);
    const DEP_VSYS_SAVE_INFO *pstInfo = DEP_VSYS_GetSaveInfo();
    if (!szName || !pstInfo || pstInfo->uiVsysId != uiVsysId || !*pstInfo->acName)
        return Fail(CFG_ERR_PARA_INVALID, "VsysSaveInfo");
    snprintf(szName, sizeof(pstInfo->acName), "%.*s", static_cast<int>(sizeof(pstInfo->acName)) - 1, pstInfo->acName);
    CFG_DEBUG("[SaveVsys]Get vsys name %s by id %u from save info", szName, uiVsysId);
    return CFG_OK;
}

char *CFG_FilterBlank(char *szLine)
{
    while (*szLine == ' ')
        ++szLine;
    size_t ulLen = strlen(szLine);
    while (ulLen && strchr(" \t\r\n", szLine[ulLen - 1]))
        --ulLen;
    szLine[ulLen] = '\0';
    return szLine;
}

bool CFG_CompareStrFilterBlank(const char *szLine, const char *szText, CFG_LOCAL_DATA *)
{
    char szCopy[CFG_TEXT_LINE_SIZE];
    return CopyText(szCopy, szLine) == CFG_OK && strcmp(CFG_FilterBlank(szCopy), szText) == 0;
}
