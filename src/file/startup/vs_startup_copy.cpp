/*
 * Gives a restored virtual system a startup text of its own, and creates and deletes the batch
 * files handed to the command line. Both copy functions end in PutInPlace, which works out the
 * target and asks a callback for the source text only when the target does not exist yet. That
 * callback may unpack an archive into a TemporaryFolder held by the caller, so the folder outlives
 * the copy and is deleted on return. The batch functions share BATCH_NAME, BATCH_DIR and BatchEnd:
 * what the first composes, the second must find again by pattern.
 */
#include "file/startup/vs_startup_copy.h"

#include <string>

#include "debug/trace/mass_log.h"
#include "file/configuration_file.h"
#include "file/temporary_folder.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "restore/source/chain.h"

namespace
{

// Used both to create a batch file and to search for it, so a change here also hides files created
// under the old name.
constexpr char BATCH_NAME[] = "Send2CliRun", BATCH_DIR[] = "var/log";

// How the names of a domain's own files for the command line end.
std::string BatchEnd(uint32_t uiLrID, uint32_t uiVrID)
{
    // Domain 0/3 gives "Ls0_Vs3.bat". The letters before each number and the dot after the last
    // one keep 3 from matching 33 or 13.
    return "Ls" + std::to_string(uiLrID) + "_Vs" + std::to_string(uiVrID) + ".bat";
}

// What the domain was started from, by its bare name when it is a path.
const char *SourceName(const CFG_VR_CTRL_CB &stVrCb)
{
    // A name without a leading slash is handed back as it stands in the control block, not as a
    // copy, so it must not outlive the block.
    const char *szPath = stVrCb.VsMMBFirstStartupFile;
    const char *szName = *szPath == '/' ? CMF_GetFileNameFromPath(szPath) : szPath;
    return szName ? szName : "";
}

// Leaves the unpacked files in the caller's folder, which must live until the text has been copied
// out of it.
uint32_t Unpack(const CFG_VR_CTRL_CB &stVrCb, TemporaryFolder &folder)
{
    if (uint32_t uiRet = folder.Make())
        return Fail(uiRet, "GetTmpDirRet");
    return Report(KEL_Unzip(stVrCb.VsMMBFirstStartupFile, folder.Dir(), 0), "UnzipFile");
}

// A startup file that the virtual system has already is its own, and stays. `find` gives the text's path.
template <class Find>
uint32_t PutInPlace(const CFG_VR_CTRL_CB &stVrCb, const char *szWhat, CFG_LOCAL_DATA *pstLocal, Find &&find)
{
    constexpr uint32_t OWNER_ONLY = 0600;
    char szTarget[CFG_PATH_LEN] = "";
    // Nothing is unpacked or copied before the target path is known.
    uint32_t uiRet = CFG_GetStartupFileFullPath(stVrCb.uiLrID, stVrCb.uiVrID, szTarget, pstLocal);
    if (uiRet)
        return Fail(uiRet, "GetStartupFile");
    // With the target present `find` is never called, so no archive is unpacked; uiRet stays 0 and
    // only the log line below is written.
    if (!KEL_VFS_IsFileExist(szTarget)) {
        std::string source;
        if ((uiRet = find(source)))
            return uiRet;
        // From here on a failure is reported but does not return at once, so that the log line
        // still records it; a failure of `find` returns before that line.
        if ((uiRet = CMF_CopyFile(source.c_str(), szTarget))) {
            Fail(uiRet, "CopyFile");
        } else {
            KEL_VFS_SetFileModeEx(szTarget, OWNER_ONLY);
            if ((uiRet = CFG_ProtectFile(szTarget, pstLocal)))
                Fail(uiRet, "ProtectFile");
        }
    }
    char szText[1024] = "";
    snprintf_truncated_s(szText, sizeof(szText), "[%s,LsStartupFile=%s, VsStartupFile=%s, Filefullpath=%s, uiRet=%u.]",
                         szWhat, stVrCb.LsStartupFile, stVrCb.VsMMBFirstStartupFile, szTarget, uiRet);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", stVrCb.uiVrID, szText);
    return uiRet;
}

} // namespace

// ---- A startup file for a virtual system --------------------------------------------------------------

uint32_t CFG_CopyStartupFileFromDat(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVrCb || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CopyFromDat");
    const bool bFromDatabase =
        pstVrCb->uiRestoreType == CFG_RESTORE_FROM_DB || pstVrCb->uiRestoreType == CFG_RESTORE_FROM_DATDB;
    // Any other restore type, or a source that is no .dat file, needs no copy: the startup folder
    // of the domain is cleared instead, and that counts as success.
    if (!bFromDatabase || !CFG_IsDatFile(SourceName(*pstVrCb), pstLocal)) {
        CFG_ClearStartupFileDir(pstVrCb->uiLrID, pstVrCb->uiVrID, pstLocal);
        return CFG_OK;
    }
    // Declared outside the callback because PutInPlace copies from it after the callback has
    // returned.
    TemporaryFolder folder;
    return PutInPlace(*pstVrCb, "cfg copy startup from dat over", pstLocal, [&](std::string &source) {
        const uint32_t uiRet = Unpack(*pstVrCb, folder);
        source = folder.Path(CFG_FILE_TEXT);
        return uiRet;
    });
}

// Accepts three kinds of source: a text file is copied directly, a .dat archive yields its
// CFG_FILE_TEXT, and a zip archive yields the first file found in it.
uint32_t CFG_CopyStartupFileFromRelDB(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVrCb || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CopyFromRelDB");
    const char *szName = SourceName(*pstVrCb);
    const bool bDat = CFG_IsDatFile(szName, pstLocal), bText = CFG_IsCfgFile(szName, pstLocal);
    if (!bDat && !bText && !CFG_IsZipFile(szName, pstLocal))
        return Fail(CFG_ERR_FILENAME_INVALID, "CopyFile"); // there is no text in it
    TemporaryFolder folder;
    return PutInPlace(*pstVrCb, "cfg copy startup over from reldb", pstLocal, [&](std::string &source) -> uint32_t {
        source = pstVrCb->VsMMBFirstStartupFile;
        if (bText)
            return CFG_OK;
        if (uint32_t uiRet = Unpack(*pstVrCb, folder))
            return uiRet;
        // The name of the text inside a zip archive is not fixed, so the folder is searched; for a
        // .dat file szFirst stays empty and unused.
        char szFirst[CFG_PATH_LEN] = "";
        if (!bDat)
            if (uint32_t uiRet = CMF_GetFirstFile(folder.Dir(), szFirst, sizeof(szFirst)))
                return Fail(uiRet, "GetFirstFile");
        source = bDat ? folder.Path(CFG_FILE_TEXT) : szFirst;
        return CFG_OK;
    });
}

// ---- Files for the command line ---------------------------------------------------------------------------

uint32_t CFG_MakeSendCliExecFileName(uint32_t uiLrID, uint32_t uiVrID, char *szName, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t CREATE_EMPTY = 48;
    if (!szName || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "BatchFile");
    // The longest name has 11 characters of BATCH_NAME, 3 times 11 for underscore and number, and
    // 29 for the ending: 73 in all. A negative result means that no whole name was written.
    if (snprintf_s(szName, CFG_FILE_NAME_LEN, CFG_FILE_NAME_LEN - 1, "%s_%u_%u_%u%s", BATCH_NAME, CFG_Rand(),
                   CFG_Rand(), CFG_Rand(), BatchEnd(uiLrID, uiVrID).c_str()) < 0)
        return Fail(1, "pucBatchFile_snprintf");
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetAbsolutPathName((std::string(BATCH_DIR) + "/" + szName).c_str(), szPath, pstLocal))
        return Fail(uiRet, "GetAbsolut");
    // From here szName is already filled in even if the creation fails, so the caller has to go by
    // the return code.
    const int32_t iFile = CMF_KEL_VFS_Create(szPath, CREATE_EMPTY);
    if (iFile < 0)
        return Fail(static_cast<uint32_t>(iFile), "VFS_Create");
    KEL_VFS_SetFileModeEx(szPath, PLT_MODE_FILE);
    KEL_VFS_Close(iFile);
    CFG_DEBUG("Make the Net2Run batch Name:%s \r\n", szName);
    return CFG_OK;
}

// Looks the file up by pattern, since the random numbers in its name are not kept, then also
// deletes the file of the same name in the startup folder.
void CFG_ClearSendCliExecTmpFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char szRoot[CFG_PATH_LEN] = "", szCopy[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot))) {
        Fail(uiRet, "GetCommonRoot");
        return;
    }
    // For domain 0/3 this ends in "/var/log/Send2CliRun*Ls0_Vs3.bat"; the star covers the three
    // random numbers.
    const std::string pattern =
        std::string(szRoot) + "/" + BATCH_DIR + "/" + BATCH_NAME + "*" + BatchEnd(uiLrID, uiVrID);
    const std::vector<FolderEntry> files = FilesLike(pattern);
    // Without a match the copy's name is unknown as well, so there is nothing more to delete.
    if (files.empty()) {
        CFG_DEBUG("Delete lr:%u vr:%u send2cli var/log backFile:%s , Return is: %u \r\n", uiLrID, uiVrID, BATCH_NAME,
                  PLT_ERR_NO_FILE);
        return;
    }
    const char *szName = files.front().name.c_str();
    // The result is only logged; the copy below is tried whether or not this deletion worked.
    uint32_t uiRet = CMF_VFS_DeleteFile(files.front().path.c_str());
    CFG_DEBUG("Delete lr:%u vr:%u send2cli var/log backFile:%s , Return is: %u \r\n", uiLrID, uiVrID, szName, uiRet);
    if (CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szCopy, pstLocal) == CFG_OK) {
        uiRet = CMF_VFS_DeleteFile(szCopy);
        CFG_DEBUG("Delete lr:%u vr:%u send2cli  Cfcard:/ batchFile:%s , Return is: %u \r\n", uiLrID, uiVrID, szName,
                  uiRet);
    }
}
