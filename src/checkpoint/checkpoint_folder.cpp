/*
 * Works on whole checkpoint directories: a path function given a wildcard for the name yields a
 * pattern, and an action is applied to the files that match. Up to four places belong to a virtual
 * system, namely the checkpoint and management directories and their counterparts in the backup
 * area. Checkpoints are set aside by renaming them with an added ending, and
 * DropCheckpointsSetAside later removes what bears it. Trouble with a single file is logged and
 * the rest go on. The lists in memory are cleared separately from the files.
 */
#include "checkpoint/checkpoint_folder.h"

#include <string>
#include <string_view>

#include "checkpoint/automatic/automatic.h"
#include "checkpoint/control_block.h"
#include "checkpoint/file_name.h"
#include "file/local_backup/local_backup_file.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "platform/system/protected_file.h"
#include "vs/description.h"

namespace
{

// CFG_GetCkpFileBack looks for the same ending when a file is missing, so the two must stay alike
// or files set aside can't be brought back.
constexpr char SET_ASIDE[] = ".cpbak";

// Calls back with the full path of each ".chk" file that matches.
template <class Take> void ForEachCheckpoint(const char *szPattern, Take &&take)
{
    for (const auto &[path, name] : FilesLike(szPattern))
        if (name.find(".chk") != name.npos)
            take(path);
}

typedef uint32_t PathFunction(char *szPath, const char *szName, uint32_t uiVsId);

uint32_t Empty(PathFunction *pfnPath, uint32_t uiVrID, const char *szPathItem, const char *szFileItem)
{
    char szPattern[CFG_PATH_LEN];
    if (uint32_t uiRet = pfnPath(szPattern, "*", uiVrID))
        return Fail(uiRet, szPathItem);
    // Failed removals are only logged. The caller learns of nothing but a path that could not be
    // made.
    Report(PLT_RemoveFiles(szPattern, PLT_FILE_WITH_COPY), szFileItem);
    return CFG_OK;
}

// A path that can't be made is this virtual system's own trouble: the next one has its turn.
template <class Take>
uint32_t ForEachDomain(PathFunction *pfnPath, bool bOwnFolders, CFG_LOCAL_DATA *pstLocal, Take &&take)
{
    // Keeps the last failure. If the second of three systems fails, the third is still handled and
    // its success doesn't clear the result.
    uint32_t uiResult = CFG_OK;
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (bOwnFolders && !HasOwnCheckpoints(stVrCb.uiVrID, pstLocal))
            continue;
        char szPattern[CFG_PATH_LEN];
        if (uint32_t uiRet = pfnPath(szPattern, "*.chk", stVrCb.uiVrID))
            uiResult = Fail(uiRet, "GetTarget");
        else
            ForEachCheckpoint(szPattern, take);
    }
    return uiResult;
}

} // namespace

uint32_t CFG_ClearVsCkpDir(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiReadme, CFG_LOCAL_DATA *pstLocal)
{
    if (!HasOwnCheckpoints(uiVrID, pstLocal))
        return CFG_VsModeGet(uiLrID, uiVrID, pstLocal);
    // The pattern is "*", so files other than checkpoints go as well.
    if (uint32_t uiRet = Empty(CFG_GetTargetCkpFileFullPath, uiVrID, "GetTarget", "DeleteFile"))
        return uiRet;
    // Has to follow the emptying of the checkpoint directory, which would take the new file away
    // again.
    if (uiReadme)
        Report(CFG_MakeCkpDirReadmeFile(uiVrID), "MakeReadme");
    return Empty(CFG_GetTargetCkpMngFileFullPath, uiVrID, "GetTargetCkp", "DeleteFile2");
}

uint32_t CFG_ClearAllCkpDir(CFG_LOCAL_DATA *pstLocal, uint32_t uiBackup)
{
    // The results are not gathered: one system's failure neither stops the others nor shows in the
    // return value.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        CFG_CkpDelOrBakVsCkpDir(stVrCb.uiLrID, stVrCb.uiVrID, uiBackup, pstLocal);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "ClearAllCkpDir is executed when CFG Starts Working.");
    return CFG_OK;
}

uint32_t CFG_CkpDelOrBakVsCkpDir(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiBackup, CFG_LOCAL_DATA *pstLocal)
{
    if (!HasOwnCheckpoints(uiVrID, pstLocal))
        return CFG_VsModeGet(uiLrID, uiVrID, pstLocal);
    char szPattern[CFG_PATH_LEN];
    // The board's own two directories come first, so they are done even if there is no backup
    // area.
    for (PathFunction *pfnPath : {CFG_GetTargetCkpMngFileFullPath, CFG_GetTargetCkpFileFullPath}) {
        if (uint32_t uiRet = pfnPath(szPattern, "*.chk", uiVrID))
            return Fail(uiRet, "GetTarget");
        CFG_CkpDelOrBak(szPattern, uiBackup, pstLocal);
    }
    uint32_t uiRet = CFG_GetBakCkpFileFullPath(szPattern, "*.chk", uiVrID);
    // A device without a backup area is normal: there are no further directories to handle.
    if (uiRet == CFG_INFO_NO_BACKUP_AREA)
        return CFG_OK;
    if (uiRet)
        return Fail(uiRet, "GetBakCkpFile");
    CFG_CkpDelOrBak(szPattern, uiBackup, pstLocal);
    char szDir[CFG_PATH_LEN];
    if ((uiRet = CFG_GetAndMakesureBakMngChkDir(szDir, sizeof(szDir), uiVrID)))
        return Fail(uiRet, "GetBakMngDir");
    // The directory's path is used as a prefix and no separator is put in.
    if (sprintf_s(szPattern, sizeof(szPattern), "%s*.chk", szDir) < 0)
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "GetBakMngDir");
    return CFG_CkpDelOrBak(szPattern, uiBackup, pstLocal);
}

// With uiBackup set, "7.chk" becomes "7.chk.cpbak". With 0, "7.chk" stays and "7.chk.cpbak" is
// removed. An empty pattern is accepted and does nothing.
uint32_t CFG_CkpDelOrBak(const char *szPattern, uint32_t uiBackup, CFG_LOCAL_DATA *)
{
    if (!szPattern || !*szPattern)
        return CFG_OK;
    ForEachCheckpoint(szPattern, [=](const std::string &path) {
        // Without this a file set aside earlier would get the ending twice, as in
        // "7.chk.cpbak.cpbak".
        if (std::string_view(path).ends_with(SET_ASIDE))
            return;
        const std::string copy = path + SET_ASIDE;
        CMF_UndoProtectFile(path.c_str());
        // Equal is too long as well, since the terminating zero needs a place. The return leaves
        // only the lambda, so the other files still have their turn.
        if (copy.size() >= CFG_PATH_LEN)
            return void(Fail(CFG_ERR_PATHNAME_TOO_LONG, "CopyName"));
        if (uint32_t uiRet =
                uiBackup ? PLT_MoveOver(path.c_str(), copy.c_str(), PLT_FILE_PROTECT) : PLT_RemoveFile(copy.c_str()))
            Fail(uiRet, uiBackup ? "Rename" : "DeleteFile");
    });
    return CFG_OK;
}

void DropCheckpointsSetAside(CFG_LOCAL_DATA *pstLocal)
{
    const std::string name = std::string("*") + SET_ASIDE;
    const auto drop = [](const char *szPattern) {
        ForEachCheckpoint(szPattern, [](const std::string &path) {
            // These files were moved with PLT_FILE_PROTECT when they were set aside, so the
            // protection is lifted before the deletion.
            CMF_UndoProtectFile(path.c_str());
            Report(KEL_VFS_DeleteFile(path.c_str()), "DeleteFile");
        });
    };
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (!HasOwnCheckpoints(stVrCb.uiVrID, pstLocal))
            continue;
        char szPath[CFG_PATH_LEN];
        for (PathFunction *pfnPath :
             {CFG_GetTargetCkpMngFileFullPath, CFG_GetTargetCkpFileFullPath, CFG_GetBakCkpFileFullPath})
            if (pfnPath(szPath, name.c_str(), stVrCb.uiVrID) == CFG_OK)
                drop(szPath);
        // The backup area's management directory comes as a bare directory, so the pattern is
        // joined on here.
        if (CFG_GetAndMakesureBakMngChkDir(szPath, sizeof(szPath), stVrCb.uiVrID) == CFG_OK)
            drop((szPath + name).c_str());
    }
}

uint32_t CFG_ClearAllCkpList(CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        CFG_VS_CKP_CB *pstCkpCb = CFG_GetVsCkpCb(stVrCb.uiVrID, pstLocal);
        // A virtual system without a control block has no lists to clear.
        if (!pstCkpCb)
            continue;
        CFG_ClearCkpListExt(&pstCkpCb->stNormalList, pstLocal);
        CFG_ClearCkpListExt(&pstCkpCb->stLabelList, pstLocal);
        CFG_ClearCkpListExt(&pstCkpCb->stCycle.stDailyList, pstLocal);
        CFG_ClearCkpListExt(&pstCkpCb->stCycle.stMonthlyList, pstLocal);
        // With a base the lists would not be read again when this board works next.
        CFG_DelBaseCkp(stVrCb.uiVrID, pstLocal);
    }
    return CFG_OK;
}

uint32_t CFG_ProtectAllCheckpointFile(CFG_LOCAL_DATA *pstLocal)
{
    // true leaves out the virtual systems that have no checkpoints of their own.
    return ForEachDomain(CFG_GetTargetCkpFileFullPath, true, pstLocal, [](const std::string &path) {
        KEL_VFS_SetFileModeEx(path.c_str(), PLT_MODE_FILE);
        CMF_ProtectFile(path.c_str());
    });
}

uint32_t CFG_ChmodCheckpointMngFile(CFG_LOCAL_DATA *pstLocal)
{
    // false takes in every virtual system, also those that share the logical system's
    // configuration.
    return ForEachDomain(CFG_GetTargetCkpMngFileFullPath, false, pstLocal,
                         [](const std::string &path) { KEL_VFS_SetFileModeEx(path.c_str(), PLT_MODE_FILE); });
}
