/*
 * Restores virtual systems one after another when their logical system starts. Systems are queued
 * at the tail of a list in the local data and taken from its head; taking one removes it, so a
 * failed system is not tried again from the queue. For the system taken, the code creates it, gets
 * its startup file in place and starts it, in that order. As soon as one restore is running the
 * loop stops, and the rest wait in the list for the next call.
 */
#include "vs/system_start.h"

#include <algorithm>
#include <string>

#include "file/startup/startup_file.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"
#include "platform/system/protected_file.h"
#include "restore/translation/translation_restore.h"
#include "vs/config_restore.h"
#include "vs/description.h"
#include "vs/life_cycle.h"

namespace
{

// The files of "red_" and of "red__a" begin like those of "red".
bool IsOfLongerName(std::string_view file, size_t ulOwnLen, uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal)
{
    // With a system "red__a" present, "red__a__x.cfg" is not a file of "red": the other name is
    // longer, 6 against 3, and the file begins with "red__a__". If the list of systems can't be
    // read the answer is false, and the file counts as the system's own.
    uint32_t uiRdbId = CFG_DB_NONE, uiNum = 0;
    CMF_VS_REC *pstAll = nullptr;
    if (CFG_GetRDBID(uiLrID, 0, &uiRdbId, pstLocal) ||
        CFG_GetAllVrRecByMode(CFG_DB_NONE, uiRdbId, CFG_VS_MODE_DETACHED, &uiNum, &pstAll, pstLocal))
        return false;
    const Block<CMF_VS_REC> all(pstAll);
    return std::any_of(pstAll, pstAll + uiNum, [&](const CMF_VS_REC &stOther) {
        // The name may fill its array without a terminating zero, so its length is bounded by the
        // array.
        const std::string name(stOther.acName, strnlen(stOther.acName, sizeof(stOther.acName)));
        return name.size() > ulOwnLen && file.starts_with(name + "__");
    });
}

// The startup file of one virtual system, from wherever the logical system's came.
uint32_t PrepareFile(const CMF_VS_REC &stVs, const CFG_VR_CTRL_CB &stLsCb, CFG_VR_CTRL_CB &stVsCb,
                     CFG_LOCAL_DATA *pstLocal)
{
    // Without an archive the file is copied and the result is not looked at. With one, a failure
    // makes the caller skip this system, and DatStart is set only after success.
    if (!stLsCb.DatStart) {
        CFG_CopyCfg2DBVsCfgFile(stVs.uiVsId, stVs.acName, pstLocal);
        return CFG_OK;
    }
    if (uint32_t uiRet = CFG_VsPrepareRestoreFromDatFile(stVs.uiLsId, stVs.uiVsId, pstLocal)) {
        CFG_DEBUG("The vs[id = %d, name = %s] prepare for restore dat failed.Contine to process next vs.\r\n",
                  stVs.uiVsId, stVs.acName);
        return uiRet;
    }
    stVsCb.DatStart = 1;
    return CFG_OK;
}

// True when its restore runs now; its end starts the next one.
bool StartOne(const CMF_VS_REC &stVs, const CFG_VR_CTRL_CB &stLsCb, CFG_LOCAL_DATA *pstLocal)
{
    CMF_VS_CONTAINER stContainer{.uiVsId = stVs.uiVsId, .uiMode = CFG_VS_MODE_DETACHED, .uiLsId = stVs.uiLsId};
    memcpy(stContainer.acName, stVs.acName, sizeof(stContainer.acName));
    if (uint32_t uiRet = CFG_VsCreate(&stContainer, CFG_VS_EVT_RESTORE, pstLocal)) {
        CFG_DEBUG("The vs[id = %d, name = %s] create failed..\r\n", stVs.uiVsId, stVs.acName);
        Fail(uiRet, "ErrVsCreate");
        return false;
    }
    // Looked up after CFG_VsCreate, and tested, because the steps below write into it.
    CFG_VR_CTRL_CB *pstVsCb = CFG_GetRealVrCtrlCB(stVs.uiLsId, stVs.uiVsId, pstLocal);
    if (!pstVsCb) {
        CFG_DEBUG("Vs [id = %d, name = %s] pstVsCb failed.\r\n", stVs.uiVsId, stVs.acName);
        return false;
    }
    if (PrepareFile(stVs, stLsCb, *pstVsCb, pstLocal))
        return false;
    if (uint32_t uiRet = CFG_VsStart(&stVs, CFG_VS_EVT_RESTORE, CFG_SESSION_NONE, pstLocal)) {
        CFG_DEBUG("The vs[id = %d, name = %s] Start failed.\r\n", stVs.uiVsId, stVs.acName);
        Fail(uiRet, "ErrVsStart");
        return false;
    }
    // A start can succeed with no restore running, as when there is nothing to replay. No end of a
    // restore would then start the next system, so false keeps the caller's loop going.
    if (DEP_VsStateGet(stVs.uiLsId, stVs.uiVsId) != CFG_VS_RESTORING)
        return false;
    CFG_DEBUG("The vs[id = %d, name = %s] Start Ok. Begin to buildrun restore!!!!\r\n", stVs.uiVsId, stVs.acName);
    return true;
}

} // namespace

uint32_t CFG_VsAddOne2BuildrunRestore(const CMF_VS_REC *pstVs, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstVs || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "AddOne2Buildrun");
    auto *pstNode = NewBlock<CFG_VS_BUILDRUN_NODE>(pstLocal);
    if (!pstNode)
        return Fail(CFG_ERR_MALLOC_FAILED, "BuildrunNode");
    pstNode->stVs = *pstVs;
    // The payload points into the node itself, so the record lives exactly as long as its node.
    pstNode->pvPayload = &pstNode->stVs;
    SLL_LIST &stList = pstLocal->stVs.stBuildrunList;
    SLL_Insert_In_Middle(&stList, stList.pstTail, &pstNode->stNode);
    return CFG_OK;
}

uint32_t CFG_VsGetOne2BuildrunRestore(CMF_VS_REC *pstVs, CFG_LOCAL_DATA *pstLocal)
{
    SLL_LIST &stList = pstLocal->stVs.stBuildrunList;
    // The cast needs stNode to be the first member of the node. The Block owns the node from here
    // and frees it on return, after SLL_Delete has unlinked it; the null predecessor stands for
    // the head.
    Block<CFG_VS_BUILDRUN_NODE> pstNode(reinterpret_cast<CFG_VS_BUILDRUN_NODE *>(stList.pstHead));
    if (!pstNode)
        return Fail(CFG_ERR_LRVR_NO_VS_NEED_RESTORE, "BuildrunList");
    *pstVs = pstNode->stVs;
    SLL_Delete(&stList, nullptr, &pstNode->stNode);
    return CFG_OK;
}

uint32_t CFG_VsRestoreOnLsStart(uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsRestore");
    // The count is taken once, as the list shrinks with each turn. With three queued, if the first
    // fails and the second begins to restore, this returns CFG_OK and the third stays queued.
    const uint32_t uiNum = pstLocal->stVs.stBuildrunList.uiCount;
    if (!uiNum || !CFG_CheckCfg2DBVsStart(pstLocal))
        return CFG_ERR_LRVR_NO_VS_NEED_RESTORE;
    const CFG_VR_CTRL_CB *pstLsCb = CFG_GetLrCtrlCB(uiLrID, 0, pstLocal);
    if (!pstLsCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetLrCtrl");
    for (uint32_t n = 0; n < uiNum; ++n) {
        CMF_VS_REC stVs{};
        if (CFG_VsGetOne2BuildrunRestore(&stVs, pstLocal)) {
            CFG_DEBUG("No more Vs need to restore. return \r\n");
            return CFG_ERR_LRVR_NO_VS_NEED_RESTORE;
        }
        if (StartOne(stVs, *pstLsCb, pstLocal))
            return CFG_OK;
    }
    CFG_DEBUG("All Vs buildrun restore Ok!!! return \r\n");
    return CFG_ERR_LRVR_NO_VS_NEED_RESTORE;
}

uint32_t CFG_VsPrepareRestoreFromDatFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // The logical system's block is wanted here, hence id 0: its startup file tells the folder in
    // which the archive's files lie.
    const CFG_VR_CTRL_CB *pstLsCb = pstLocal ? CFG_GetLrCtrlCB(uiLrID, 0, pstLocal) : nullptr;
    const CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(uiLrID, uiVrID);
    if (!pstLsCb || !pstVs)
        return Fail(CFG_ERR_PARA_NULLPTR, "PrepareDat");
    char szFolder[CFG_PATH_LEN] = "", szPath[CFG_PATH_LEN] = "";
    if (CFG_NextStartUpFile_GetFullPath(uiLrID, uiVrID, szPath, pstLocal) == CFG_OK && *szPath &&
        KEL_VFS_IsFileExist(szPath))
        return CFG_OK; // its own file may be newer than the archive
    if (uint32_t uiRet = CMF_GetDirPathFromFullPath_Safe(pstLsCb->LsStartupFile, szFolder, sizeof(szFolder)))
        return Fail(uiRet, "GetDirPath");
    const std::string prefix = std::string(pstVs->acVsName) + "__";
    const std::vector<FolderEntry> files = FilesLike(szFolder + prefix + "*");
    // Takes the first match that doesn't belong to a system with a longer name; the pattern alone
    // would also find those.
    const auto own = std::ranges::find_if_not(files, [=](const FolderEntry &file) {
        return IsOfLongerName(file.name, strlen(pstVs->acVsName), uiLrID, pstLocal);
    });
    if (own == files.end())
        return Fail(PLT_ERR_NO_FILE, "FindFirst");
    // The prefix is cut off: "red__a.cfg" becomes "a.cfg" for the system "red". The length test
    // leaves room for the terminating zero.
    const std::string &source = own->path, name = own->name.substr(prefix.size());
    if (name.size() >= CFG_FILE_NAME_LEN)
        return CFG_ERR_FILENAME_INVALID;
    // The backup is copied before the move below, which takes the source away. A failed copy
    // doesn't stop the start.
    if (CFG_MakeBakStartupFullPath(uiLrID, uiVrID, name.c_str(), szPath, pstLocal) == CFG_OK) {
        PLT_CopyOver(source.c_str(), szPath, PLT_FILE_PROTECT);
    }
    if (uint32_t uiRet = CFG_MakeStartupFullPath(uiLrID, uiVrID, name.c_str(), szPath, pstLocal))
        return Fail(uiRet, "MakeStartupPath");
    if (uint32_t uiRet = PLT_MoveOver(source.c_str(), szPath))
        return Fail(uiRet, "MoveFile");
    // Set last, so the entry names the file once it is in place; an earlier failure leaves the
    // entry as it was.
    return Report(CFG_UpdateNextStartupFile(uiLrID, uiVrID, name.c_str(), pstLocal), "UpdateNext");
}
