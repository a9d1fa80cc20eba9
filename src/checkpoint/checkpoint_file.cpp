/*
 * Finds, copies, repacks, moves, restores and deletes checkpoint files by name or commit number. A
 * path function chosen by the caller selects the checkpoint directory, the management directory or
 * the backup area, so one helper can serve several of them. The base checkpoint is looked for in
 * the management directory, the others in the checkpoint directory. Before a record's file is
 * reported as missing, copies from the backup area and leftovers of a broken-off replacement are
 * tried, with the record's checksum deciding whether they will do. Repacking goes through a
 * temporary directory, and only the finished archive is moved to its place.
 */
#include "checkpoint/checkpoint_file.h"

#include <functional>
#include <string>

#include "checkpoint/control_block.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/system/protected_file.h"

namespace
{

using PathOf = uint32_t (*)(char *szPath, const char *szName, uint32_t uiVsId);

// *puiExists is left to CFG_IsFileExist; if the path can't be made it is not written, so callers
// must look at the return value first.
uint32_t Exists(PathOf pfnPath, uint32_t uiVsId, const char *szName, uint32_t *puiExists, CFG_LOCAL_DATA *pstLocal)
{
    if (!szName || !puiExists || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = pfnPath(szPath, szName, uiVsId))
        return Fail(uiRet, "GetTargetCkp");
    return Report(CFG_IsFileExist(szPath, puiExists, pstLocal), "IsFileExist");
}

uint32_t PathById(PathOf pfnPath, uint32_t uiVsId, uint32_t uiCommitId, char *szPath, uint32_t uiSize)
{
    // The path functions are not told how large the buffer is, so one shorter than CFG_PATH_LEN is
    // refused here.
    if (!szPath || uiSize < CFG_PATH_LEN)
        return szPath ? CFG_ERR_PARA_INVALID : CFG_ERR_PARA_NULLPTR;
    // The temporary CkpFileName lives until the call has returned, so its text must not be kept
    // beyond that.
    return pfnPath(szPath, CkpFileName(uiCommitId), uiVsId);
}

// A path of the checkpoint directory whose file is there.
uint32_t SourcePath(uint32_t uiVsId, const char *szName, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CFG_GetTargetCkpFileFullPath(szPath, szName, uiVsId))
        return Fail(uiRet, "GetTargetCkp");
    uint32_t uiExists = 0;
    // A check that itself fails counts as a missing file.
    if (CFG_IsFileExist(szPath, &uiExists, pstLocal) == CFG_OK && uiExists)
        return CFG_OK;
    CFG_DEBUG("File Is Not Exist: %s", szPath);
    return CFG_ERR_FILE_IS_NOT_EXIST;
}

bool IsThere(PathOf pfnPath, const CFG_CKP_REC &stRec, uint32_t uiVsId, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN];
    if (pfnPath(szPath, szName, uiVsId))
        return false;
    // Puts back a leftover copy if the file is gone. Its result is not needed, as the test below
    // sees whether there is a file now.
    CFG_GetCkpFileBack(szPath, stRec.uiCkpCrc, pstLocal);
    return KEL_VFS_IsFileExist(szPath);
}

bool HasChecksum(const char *szPath, uint32_t uiCrc)
{
    uint32_t uiOwn = 0;
    // With uiCrc 0 a file passes as soon as its checksum can be computed. Otherwise both must
    // agree: 0x12 wanted and 0x34 computed is a mismatch. A file whose checksum can't be computed
    // fails even with 0.
    return CMF_GetZipCfgFileCRC(szPath, &uiOwn) == CFG_OK && (uiCrc == 0 || uiOwn == uiCrc);
}

// Only a base has a copy in the backup area's management directory.
void MendBase(const CFG_CKP_REC &stRec, uint32_t uiVsId, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN], szCopy[CFG_PATH_LEN];
    // The base is replaced only if it fails the checksum test and its copy passes. A base that
    // passes is never overwritten, and if both fail it stays as it is. The existence test comes
    // before the checksums, so without a copy none are computed.
    if (CFG_GetTargetCkpMngFileFullPath(szPath, szName, uiVsId) == CFG_OK &&
        CFG_GetSysBackupPath(szPath, szCopy, pstLocal) == CFG_OK && KEL_VFS_IsFileExist(szCopy) &&
        !HasChecksum(szPath, stRec.uiCkpCrc) && HasChecksum(szCopy, stRec.uiCkpCrc))
        CMF_Diag(pstLocal->ThisCid, PLT_TakeBackupCopy(szPath), "Base ckp %s is taken from the backup area.", szName);
}

} // namespace

uint32_t CFG_IsCkpFileExist(uint32_t uiVsId, const char *szName, uint32_t *puiExists, CFG_LOCAL_DATA *pstLocal)
{
    return Exists(CFG_GetTargetCkpFileFullPath, uiVsId, szName, puiExists, pstLocal);
}

uint32_t CFG_IsCkpMngFileExist(uint32_t uiVsId, const char *szName, uint32_t *puiExists, CFG_LOCAL_DATA *pstLocal)
{
    return Exists(CFG_GetTargetCkpMngFileFullPath, uiVsId, szName, puiExists, pstLocal);
}

bool CFG_IsCkpFileExistByBaseinfo(const CFG_CKP_REC *pstRec, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec)
        return false;
    const CkpFileName name(pstRec->uiCommitId);
    // Both repairs run before the search, one for each directory. Their results are not used,
    // because only the search below decides.
    CFG_RestoreBakCkpFile(pstRec, name, uiVsId, pstLocal);
    MendBase(*pstRec, uiVsId, name, pstLocal);
    // The checkpoint directory comes first; the management directory is tried only if nothing is
    // found there.
    if (IsThere(CFG_GetTargetCkpFileFullPath, *pstRec, uiVsId, name, pstLocal) ||
        IsThere(CFG_GetTargetCkpMngFileFullPath, *pstRec, uiVsId, name, pstLocal))
        return true;
    Fail(CFG_ERR_FILE_NOT_EXIST, "IsFileExist");
    return false;
}

bool HasFileBesideBase(uint32_t uiCommitId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN], szBase[CFG_PATH_LEN];
    // A size of 0 stands for a missing file as well as an empty one, so either is replaced by the
    // file from the management directory. If the file has content, nothing is copied. False means
    // that there was none and that it could not be fetched.
    return CFG_GetCkpFileSize(uiVsId, uiCommitId, pstLocal) != 0 ||
           (CFG_GetTargetCkpFileFullPath(szPath, CkpFileName(uiCommitId), uiVsId) == CFG_OK &&
            CFG_GetTargetCkpMngFileFullPath(szBase, CkpFileName(uiCommitId), uiVsId) == CFG_OK &&
            PLT_CopyOver(szBase, szPath) == CFG_OK);
}

uint32_t CFG_GetCkpFileFullPath(uint32_t uiVsId, uint32_t uiCommitId, char *szPath, uint32_t uiSize,
                                CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CKP_INFO *pstBase = CFG_GetBaseCkp(uiVsId, pstLocal);
    // Without a base, or for another number, the path is in the checkpoint directory. Only the
    // path is made; whether the file exists is not checked.
    const bool bBase = pstBase && pstBase->stRec.uiCommitId == uiCommitId;
    return PathById(bBase ? CFG_GetTargetCkpMngFileFullPath : CFG_GetTargetCkpFileFullPath, uiVsId, uiCommitId, szPath,
                    uiSize);
}

// Unlike CFG_GetCkpFileFullPath it doesn't ask for the base, so for the base's number too the path
// lies in the checkpoint directory.
uint32_t CFG_GetLabelCkpFileFullPath(uint32_t uiVsId, uint32_t uiCommitId, char *szPath, uint32_t uiSize,
                                     CFG_LOCAL_DATA *)
{
    return PathById(CFG_GetTargetCkpFileFullPath, uiVsId, uiCommitId, szPath, uiSize);
}

uint32_t CFG_GetCkpFileSize(uint32_t uiVsId, uint32_t uiCommitId, CFG_LOCAL_DATA *)
{
    char szPath[CFG_PATH_LEN];
    if (PathById(CFG_GetTargetCkpFileFullPath, uiVsId, uiCommitId, szPath, sizeof(szPath)))
        return 0;
    const int32_t iLen = KEL_VFS_FileLength(szPath);
    // Negative lengths become 0 before the cast, which would otherwise turn -1 into 4294967295.
    const uint32_t uiSize = iLen > 0 ? static_cast<uint32_t>(iLen) : 0;
    CFG_DEBUG("CFG_GetChkFileSize, size: %u, file: %s\r\n", uiSize, szPath);
    return uiSize;
}

// ---- Into the management directory -----------------------------------------------------------------

uint32_t CFG_CopyCkpFile2Mng(uint32_t uiVsId, const char *szSrcName, const char *szDstName, CFG_LOCAL_DATA *pstLocal)
{
    if (!szSrcName || !szDstName || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    char szSrc[CFG_PATH_LEN], szDst[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetTargetCkpMngFileFullPath(szDst, szDstName, uiVsId))
        return Fail(uiRet, "GetTargetCkp");
    // The source is checked before anything is written, so a missing one leaves the target as it
    // was.
    if (uint32_t uiRet = SourcePath(uiVsId, szSrcName, szSrc, pstLocal))
        return uiRet;
    // The member inside must have the archive's name. For "a.chk" to "a.chk" a plain copy keeps
    // that true; for "a.chk" to "b.chk" the member has to be renamed as well, hence the way
    // through unpacking.
    uint32_t uiRet = strcmp(szSrcName, szDstName) == 0
                         ? PLT_CopyOver(szSrc, szDst)
                         : CFG_CopyCkpFile2MngByUnzip(uiVsId, szSrcName, szDstName, pstLocal);
    if (uiRet)
        return Fail(uiRet, "CopyFile");
    // Only after the copy has worked. Its result is not looked at, so trouble in the backup area
    // doesn't undo the copy.
    CFG_SyncCkpMngFile2bak(szDstName, uiVsId);
    return CFG_OK;
}

uint32_t CFG_CopyCkpFile2MngByUnzip(uint32_t uiVsId, const char *szSrcName, const char *szDstName,
                                    CFG_LOCAL_DATA *pstLocal)
{
    char szDst[CFG_PATH_LEN], szTmpDir[CFG_PATH_LEN], szZip[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetTargetCkpMngFileFullPath(szDst, szDstName, uiVsId))
        return Fail(uiRet, "GetTargetCkp");
    // When this step or the next fails past making the directory, it has already deleted the
    // temporary directory itself, so the early returns leave nothing to tidy up.
    if (uint32_t uiRet = CFG_UnzipCkpFile2Temp(uiVsId, szSrcName, szTmpDir, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_ZipCkpMngFile2Temp(szSrcName, szDstName, szTmpDir, szZip, pstLocal))
        return uiRet;
    // The target is touched only now, when the new archive is complete. szZip lies inside
    // szTmpDir, so the directory has to go after the move, and it goes even if the move failed.
    uint32_t uiRet = PLT_MoveOver(szZip, szDst);
    CMF_DeleteDir(szTmpDir);
    return uiRet;
}

// Unpacks a checkpoint into a new temporary directory. szTmpDir must have room for CFG_PATH_LEN
// characters. On CFG_OK the caller has to delete the directory; on failure it is already gone.
uint32_t CFG_UnzipCkpFile2Temp(uint32_t uiVsId, const char *szName, char *szTmpDir, CFG_LOCAL_DATA *)
{
    char szSrc[CFG_PATH_LEN], szCopy[CFG_PATH_LEN];
    if (!szTmpDir)
        return CFG_ERR_PARA_NULLPTR;
    if (uint32_t uiRet = CFG_GetTargetCkpFileFullPath(szSrc, szName, uiVsId))
        return Fail(uiRet, "GetTargetCkp");
    if (uint32_t uiRet = CMF_GetTimestampDir(szTmpDir, CFG_PATH_LEN))
        return Fail(uiRet, "GetTimestampDir");
    // Names the step in progress, so that the single Fail at the end logs the right one.
    const char *szItem = "CMF_CopyFile";
    uint32_t uiRet = CFG_ERR_PATHNAME_TOO_LONG;
    // The copy gets another ending because the member to be unpacked has the archive's own name
    // and lands in the same directory; under one name it would collide with the archive being
    // read.
    if (sprintf_s(szCopy, sizeof(szCopy), "%s/%s.qvtemp", szTmpDir, szName) > 0)
        uiRet = CMF_CopyFile(szSrc, szCopy);
    if (uiRet == CFG_OK) {
        szItem = "KEL_Unzip";
        uiRet = KEL_Unzip(szCopy, szTmpDir, 0);
        // Removed whether unpacking worked or not, which leaves just the unpacked content.
        CMF_VFS_DeleteFile(szCopy);
    }
    if (uiRet == CFG_OK)
        return CFG_OK;
    CMF_DeleteDir(szTmpDir);
    return Fail(uiRet, szItem);
}

// Renames the unpacked member and packs it, all inside szTmpDir. With directory "t" and target
// "b.chk" the member becomes "t/b.chk" and szZip "t/b.chk.zip". szZip needs room for CFG_PATH_LEN
// characters.
uint32_t CFG_ZipCkpMngFile2Temp(const char *szSrcName, const char *szDstName, const char *szTmpDir, char *szZip,
                                CFG_LOCAL_DATA *pstLocal)
{
    if (!szSrcName || !szDstName || !szTmpDir || !szZip)
        return CFG_ERR_PARA_NULLPTR;
    const std::string folder = std::string(szTmpDir) + "/", member = folder + szDstName;
    uint32_t uiRet = sprintf_s(szZip, CFG_PATH_LEN, "%s.zip", member.c_str()) < 0 ? CFG_ERR_PATHNAME_TOO_LONG : CFG_OK;
    // The rename has to precede the packing, since the archive takes over the member's name.
    if (uiRet == CFG_OK)
        uiRet = CFG_MoveFile((folder + szSrcName).c_str(), member.c_str(), 1, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = KEL_Zip(member.c_str(), szZip, 0, 1);
    // The loose member is not needed in either case. On success the archive remains in the
    // directory for the caller to move.
    CMF_VFS_DeleteFile(member.c_str());
    if (uiRet == CFG_OK)
        return CFG_OK;
    // Takes the directory away with all it holds, so szZip must not be used after a failure.
    CMF_DeleteDir(szTmpDir);
    return Fail(uiRet, "KEL_Zip");
}

uint32_t CFG_MoveCkpFile2Mng(uint32_t uiVsId, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    if (!szName || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    char szSrc[CFG_PATH_LEN], szDst[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetTargetCkpMngFileFullPath(szDst, szName, uiVsId))
        return Fail(uiRet, "GetTargetCkp");
    if (uint32_t uiRet = SourcePath(uiVsId, szName, szSrc, pstLocal))
        return uiRet;
    // A base counts only with the list that names it, and that is written next.
    if (uint32_t uiRet = PLT_MoveOver(szSrc, szDst, PLT_FILE_WITH_COPY | PLT_FILE_FLUSH_FOLLOWS))
        return Fail(uiRet, "MoveFile");
    // The copy in the backup area goes only after the move has succeeded; a failed move leaves it
    // there.
    CFG_DelCkpFromBak(szName, CFG_CKP_DIR, uiVsId);
    return CFG_OK;
}

uint32_t CFG_STUB_MoveBaseCkpFile(CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_CKP_CB &stCkpCb = pstLocal->stCheckpoint.stCkp.stShared;
    // Works on the shared control block and virtual system 0 alone; without a base there is
    // nothing to move.
    if (!stCkpCb.pstBase)
        return CFG_ERR_RESERVEDF;
    const uint32_t uiCommitId = stCkpCb.pstBase->stRec.uiCommitId;
    const CkpFileName name(uiCommitId);
    // A labelled checkpoint still needs its file where it is.
    return CFG_GetCurCkpExt(uiCommitId, &stCkpCb.stLabelList, pstLocal) ? CFG_CopyCkpFile2Mng(0, name, name, pstLocal)
                                                                        : CFG_MoveCkpFile2Mng(0, name, pstLocal);
}

// ---- Bringing back, deleting -----------------------------------------------------------------------

uint32_t CFG_GetCkpFileBack(const char *szPath, uint32_t uiCrc, CFG_LOCAL_DATA *pstLocal)
{
    // Both endings tried below have 6 characters: 247 + 6 = 253, and 254 with the terminating
    // zero.
    constexpr size_t LONGEST = 247; // with an ending it must still be a path
    char szFull[CFG_PATH_LEN];
    if (!szPath)
        return CFG_ERR_PARA_NULLPTR;
    if (uint32_t uiRet = CFG_GetAbsolutPathName(szPath, szFull, pstLocal))
        return Fail(uiRet, "GetAbsolutPath");
    // A file that exists is left alone and its checksum is not tested. A path too long for an
    // ending can't have a copy, so that is no error either.
    if (KEL_VFS_IsFileExist(szFull) || strlen(szFull) > LONGEST)
        return CFG_OK;
    for (const char *szEnding : {".cptmp", ".cpbak"}) { // the newer content first
        const std::string copy = std::string(szFull) + szEnding;
        if (!KEL_VFS_IsFileExist(copy.c_str()))
            continue;
        if (uiCrc && !HasChecksum(copy.c_str(), uiCrc))
            return PLT_RemoveFile(copy.c_str());
        // A move, not a copy: afterwards the content is under its proper name and the ending is
        // gone.
        return PLT_MoveOver(copy.c_str(), szFull);
    }
    // CFG_OK does not promise a file: it is also the result when neither copy was found. Callers
    // have to look for themselves.
    return CFG_OK;
}

uint32_t CFG_RestoreBakCkpFile(const CFG_CKP_REC *pstRec, const char *szName, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    char szCopy[CFG_PATH_LEN], szPath[CFG_PATH_LEN];
    if (!pstRec || !szName)
        return CFG_ERR_PARA_NULLPTR;
    // No need for a copy, and no path in the backup area, both count as success with nothing done.
    if (!Dep_IsCkpFileNeedSyncBak(pstRec, szName, uiVsId) || CFG_GetBakCkpFileFullPath(szCopy, szName, uiVsId))
        return CFG_OK;
    // The copy in the backup area may itself have been left halfway, so it is put in order before
    // it is used.
    if (uint32_t uiRet = CFG_GetCkpFileBack(szCopy, pstRec->uiCkpCrc, pstLocal))
        return uiRet;
    // A record with checksum 0 lets the copy through untested. On a mismatch the checkpoint
    // directory is not touched.
    if (pstRec->uiCkpCrc && !HasChecksum(szCopy, pstRec->uiCkpCrc))
        return CFG_ERR_FILE_INVALIDATA;
    uint32_t uiRet = CFG_GetTargetCkpFileFullPath(szPath, szName, uiVsId);
    // Copied, so that the backup area keeps its own file.
    return uiRet ? uiRet : PLT_CopyOver(szCopy, szPath);
}

uint32_t CFG_DeleteCkpFile(uint32_t uiVsId, const char *szName, CFG_LOCAL_DATA *)
{
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetTargetCkpFileFullPath(szPath, szName, uiVsId))
        return Fail(uiRet, "GetTargetCkp");
    return Report(PLT_RemoveFile(szPath, PLT_FILE_WITH_COPY), "DeleteFile");
}

uint32_t CFG_DelAllRubbishCkpFile(uint32_t uiVsId, CFG_LOCAL_DATA *)
{
    char szPath[CFG_PATH_LEN];
    // The name "*" turns each path into a pattern for the whole directory. One whose path can't be
    // made is passed over, and the others still have their turn.
    for (PathOf pfnPath : {CFG_GetTargetCkpMngFileFullPath, CFG_GetTargetCkpFileFullPath, CFG_GetBakCkpFileFullPath})
        if (pfnPath(szPath, "*", uiVsId) == CFG_OK)
            CFG_DelRubbishFile(szPath);
    // This function gives a directory, not a file path, so the star is added afterwards. Only this
    // last directory's result is returned.
    if (uint32_t uiRet = CFG_GetAndMakesureBakMngChkDir(szPath, sizeof(szPath), uiVsId))
        return uiRet;
    return CFG_DelRubbishFile((std::string(szPath) + "*").c_str());
}
