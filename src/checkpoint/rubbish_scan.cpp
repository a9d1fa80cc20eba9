#include "checkpoint/rubbish_scan.h"

#include <string>

#include "checkpoint/checkpoint_file.h"
#include "checkpoint/file_name.h"
#include "checkpoint/management_file.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"
#include "platform/system/protected_file.h"

uint32_t CFG_DelCrapCkpTimeout(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiResult = CFG_OK;
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (!HasOwnCheckpoints(stVrCb.uiVrID, pstLocal))
            continue;
        for (uint32_t uiDir : {CFG_CKP_DIR, CFG_CKP_MNG_DIR})
            if ((uiResult = CFG_DelCrapCkpProc(uiDir, stVrCb.uiVrID, pstLocal)))
                Fail(uiResult, "DelCrapCkp");
    }
    return uiResult;
}

uint32_t CFG_DelCrapCkpProc(uint32_t uiDir, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint64_t LONGEST_SECONDS = 360;
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVsId, pstLocal);
    if (!pstCkpCb)
        return CFG_ERR_PARA_NULLPTR;
    // Without its lists every file would seem to be rubbish.
    if (uint32_t uiRet = ReadCkpCbAgain(pstCkpCb, pstLocal))
        return uiRet;
    char szPattern[CFG_PATH_LEN], szCopies[CFG_PATH_LEN];
    auto *pfnPath = uiDir == CFG_CKP_MNG_DIR ? CFG_GetTargetCkpMngFileFullPath : CFG_GetTargetCkpFileFullPath;
    if (uint32_t uiRet = pfnPath(szPattern, "*.chk", uiVsId))
        return Fail(uiRet, "GetTargetCkp");
    const uint64_t ullStart = CFG_SystimeSince1970();
    auto scan = [&](const char *szFiles) {
        KEL_VFS_FIND stFind;
        if (KEL_VFS_FindFirst(szFiles, &stFind))
            return;
        do
            Report(CFG_DelOnceCrapCkpProc(&stFind, uiDir, uiVsId, pstCkpCb, pstLocal), "DelOnceCrapCkp");
        while (CFG_SystimeSince1970() - ullStart <= LONGEST_SECONDS && KEL_VFS_FindNext(&stFind) == CFG_OK);
        KEL_VFS_FindClose(&stFind);
    };
    scan(szPattern);
    if (CFG_GetSysBackupPath(szPattern, szCopies, pstLocal) == CFG_OK) // a copy may have outlived its file
        scan(szCopies);
    return CFG_OK;
}

uint32_t CFG_DelOnceCrapCkpProc(const KEL_VFS_FIND *pstEntry, uint32_t uiDir, uint32_t uiVsId, CFG_VS_CKP_CB *pstCkpCb,
                                CFG_LOCAL_DATA *pstLocal)
{
    const std::string name = pstEntry->szName;
    const size_t ulDot = name.find('.');
    if (ulDot == std::string::npos || !CFG_IsDigitString(name.substr(0, ulDot).c_str()))
        return CFG_OK;
    uint32_t uiCommitId = 0;
    if (uint32_t uiRet = KEL_StrToUint32(name.substr(0, ulDot).c_str(), &uiCommitId)) {
        CFG_DEBUG("CFG ERROR: func=[%s] line=[%d] ErrorCode = [0x%x], \r\n", __func__, __LINE__, uiRet);
        return uiRet;
    }
    const bool bListed = CFG_GetCurCkpExt(uiCommitId, &pstCkpCb->stNormalList, pstLocal) ||
                         CFG_GetCurCkpExt(uiCommitId, &pstCkpCb->stLabelList, pstLocal);
    const bool bBase = pstCkpCb->pstBase && pstCkpCb->pstBase->stRec.uiCommitId == uiCommitId;
    // A commit behind one-stage edits writes two files.
    const bool bBeingSaved =
        uiCommitId == pstCkpCb->PreCommitId || uiCommitId == CommitIdBehind(pstCkpCb, pstCkpCb->PreCommitId);
    if (bBase || bBeingSaved || (uiDir == CFG_CKP_DIR && bListed))
        return CFG_OK;

    char szPath[CFG_PATH_LEN];
    auto *pfnPath = uiDir == CFG_CKP_MNG_DIR ? CFG_GetTargetCkpMngFileFullPath : CFG_GetTargetCkpFileFullPath;
    if (uint32_t uiRet = pfnPath(szPath, name.c_str(), uiVsId))
        return uiRet;
    Report(PLT_RemoveFile(szPath, PLT_FILE_WITH_COPY), "DeleteFile");
    Note("delCrapCkp", uiCommitId);
    return CFG_OK;
}

uint64_t CFG_SystimeSince1970(void)
{
    return KEL_MillSecNow() / CFG_SECOND_MS;
}
