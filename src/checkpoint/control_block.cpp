#include "checkpoint/control_block.h"

#include <algorithm>
#include <utility>

#include "checkpoint/checkpoint_file.h"
#include "checkpoint/commit_checkpoint.h"
#include "checkpoint/management_file.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/information_code.h"
#include "frame/state/local_data.h"
#include "frame/state/policy_question.h"
#include "restore/dcn.h"
#include "session/session.h"
#include "vs/description.h"

namespace
{

constexpr uint32_t SPEC_SAVE_CHECKPOINTS = 0x081500AE;

uint32_t ModeOf(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_VsModeGet(OwnLogicalSystem(), uiVsId, pstLocal);
}

CFG_CKP_INFO *Find(const DLL_LIST &stList, uint32_t uiCommitId)
{
    for (CFG_CKP_INFO &stCkp : ListOf<CFG_CKP_INFO>(stList))
        if (stCkp.stRec.uiCommitId == uiCommitId)
            return &stCkp;
    return nullptr;
}

// The block, or a report under the step's name.
CFG_VS_CKP_CB *Require(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal, const char *szItem,
                       std::source_location at = std::source_location::current())
{
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVsId, pstLocal);
    if (!pstCkpCb)
        Fail(CFG_ERR_PARA_NULLPTR, szItem, at);
    return pstCkpCb;
}

// Everything that a block owns, but not the block.
void Empty(CFG_VS_CKP_CB &stCkpCb, CFG_LOCAL_DATA *pstLocal)
{
    CFG_RelTimerStop(&stCkpCb.stRestoreTimer.hTimer, &stCkpCb.stRestoreTimer.stPara, pstLocal);
    CFG_CYCLE_CKP_CB &stCycle = stCkpCb.stCycle;
    for (CFG_BASE_TIMER *pstTimer :
         {&stCycle.stSaveTimer, &stCycle.stRetryTimer, &stCycle.stDeleteTimer, &stCycle.stNotifyTimer})
        CFG_StopTimer(pstTimer, pstLocal);
    for (DLL_LIST *pstList :
         {&stCkpCb.stNormalList, &stCkpCb.stLabelList, &stCycle.stDailyList, &stCycle.stMonthlyList})
        DLL_FreeAll(pstList, nullptr);
    FreeBlock(std::exchange(stCkpCb.pstBase, nullptr));
}

void Drop(CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal)
{
    auto &stHandles = pstLocal->stCheckpoint.stCkp;
    if (stHandles.pstCurrent == pstCkpCb)
        stHandles.pstCurrent = nullptr;
    PLT_ListRemove(&stHandles.stList, &pstCkpCb->stNode);
    Empty(*pstCkpCb, pstLocal);
    FreeBlock(pstCkpCb);
}

// A block whose lists are not known must not overwrite any file.
bool IsTaken(const CFG_VS_CKP_CB &stCkpCb, uint32_t uiCommitId, CFG_LOCAL_DATA *pstLocal)
{
    return Find(stCkpCb.stLabelList, uiCommitId) ||
           (stCkpCb.pstBase && stCkpCb.pstBase->stRec.uiCommitId == uiCommitId) ||
           (stCkpCb.ucNotRead && CFG_GetCkpFileSize(stCkpCb.uiVsId, uiCommitId, pstLocal) != 0);
}

} // namespace

// ---- Blocks ----------------------------------------------------------------------------------------

bool HasOwnCheckpoints(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return uiVsId == 0 || ModeOf(uiVsId, pstLocal) == CFG_VS_MODE_DETACHED;
}

bool AreCheckpointsOff(const CFG_LOCAL_DATA *pstLocal)
{
    return !KeepsCheckpoints(pstLocal->stPolicy) || RunsProtected(pstLocal);
}

CFG_VS_CKP_CB *CFG_GetVsCkpCb(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    auto &stHandles = pstLocal->stCheckpoint.stCkp;
    if (ModeOf(uiVsId, pstLocal) != CFG_VS_MODE_DETACHED)
        return &stHandles.stShared;
    for (CFG_VS_CKP_CB &stCkpCb : ListOf<CFG_VS_CKP_CB>(stHandles.stList))
        if (stCkpCb.uiVsId == uiVsId)
            return &stCkpCb;
    return nullptr;
}

CFG_VS_CKP_CB *CFG_GetCurVsCkpCb(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return nullptr;
    CFG_VS_CKP_CB *&pstCurrent = pstLocal->stCheckpoint.stCkp.pstCurrent;
    if (!pstCurrent || pstCurrent->uiVsId != uiVsId)
        pstCurrent = CFG_GetVsCkpCb(uiVsId, pstLocal);
    return pstCurrent;
}

CFG_VS_CKP_CB *CFG_GetVsCkpCbBySsnId(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal)) {
        Fail(uiRet, "GetDomainID");
        return nullptr;
    }
    return CFG_GetCurVsCkpCb(uiVrID, pstLocal);
}

uint32_t CFG_CreateVsCkpCb(uint32_t uiVsId, CFG_VS_CKP_CB **ppstCkpCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!ppstCkpCb || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateVsCkpCb");
    auto *pstCkpCb = NewBlock<CFG_VS_CKP_CB>(pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_MALLOC_FAILED, "CreateVsCkpCb");
    pstCkpCb->uiVsId = pstCkpCb->stCycle.uiVsId = uiVsId;
    pstCkpCb->stRestoreTimer.stPara.ullOwner = CFG_SESSION_NONE;
    PLT_ListAddHead(&pstLocal->stCheckpoint.stCkp.stList, &pstCkpCb->stNode);
    *ppstCkpCb = pstCkpCb;
    return CFG_OK;
}

uint32_t CFG_PrepareCkpCb(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    // One that shares the logical system's checkpoints must not empty them.
    if (ModeOf(uiVsId, pstLocal) != CFG_VS_MODE_DETACHED)
        return CFG_OK;
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetVsCkpCb(uiVsId, pstLocal);
    if (!pstCkpCb)
        return CFG_CreateVsCkpCb(uiVsId, &pstCkpCb, pstLocal);
    Empty(*pstCkpCb, pstLocal);
    return CFG_OK;
}

uint32_t CFG_DeleteVsCkpCb(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiMode = ModeOf(uiVsId, pstLocal); uiMode != CFG_VS_MODE_DETACHED)
        return uiMode;
    if (CFG_VS_CKP_CB *pstCkpCb = CFG_GetVsCkpCb(uiVsId, pstLocal))
        Drop(pstCkpCb, pstLocal);
    return CFG_OK;
}

void CFG_DeleteAllVsCkpCb(CFG_LOCAL_DATA *pstLocal)
{
    auto &stHandles = pstLocal->stCheckpoint.stCkp;
    while (auto *pstCkpCb = ListHead<CFG_VS_CKP_CB>(stHandles.stList))
        Drop(pstCkpCb, pstLocal);
    Empty(stHandles.stShared, pstLocal);
}

uint32_t CFG_ClearCkpListExt(DLL_LIST *pstList, CFG_LOCAL_DATA *)
{
    if (!pstList)
        return CFG_ERR_PARA_NULLPTR;
    DLL_FreeAll(pstList, nullptr);
    return CFG_OK;
}

// ---- Lists -----------------------------------------------------------------------------------------

CFG_CKP_INFO *CFG_GetFirstCkp(const DLL_LIST *pstList, CFG_LOCAL_DATA *)
{
    return pstList ? ListHead<CFG_CKP_INFO>(*pstList) : nullptr;
}

CFG_CKP_INFO *CFG_GetLastCkp(const DLL_LIST *pstList, CFG_LOCAL_DATA *)
{
    return pstList ? reinterpret_cast<CFG_CKP_INFO *>(PLT_ListLast(pstList)) : nullptr;
}

CFG_CKP_INFO *CFG_GetNextCkp(const CFG_CKP_INFO *pstCkp, const DLL_LIST *pstList, CFG_LOCAL_DATA *)
{
    return pstCkp && pstList ? reinterpret_cast<CFG_CKP_INFO *>(PLT_ListNext(pstList, &pstCkp->stNode)) : nullptr;
}

CFG_CKP_INFO *CFG_GetPreCkp(const CFG_CKP_INFO *pstCkp, const DLL_LIST *pstList, CFG_LOCAL_DATA *)
{
    return pstCkp && pstList ? reinterpret_cast<CFG_CKP_INFO *>(PLT_ListPrev(pstList, &pstCkp->stNode)) : nullptr;
}

uint32_t CFG_InsertCkp(CFG_CKP_INFO *pstCkp, DLL_LIST *pstList, CFG_LOCAL_DATA *)
{
    if (!pstCkp || !pstList)
        return CFG_ERR_PARA_NULLPTR;
    PLT_ListAddTail(pstList, &pstCkp->stNode);
    return CFG_OK;
}

uint32_t CFG_InsertCkp2Normal(uint32_t uiVsId, CFG_CKP_INFO *pstCkp, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_CKP_CB *pstCkpCb = Require(uiVsId, pstLocal, "GetCurVsCkpCb");
    if (!pstCkpCb || !pstCkp)
        return CFG_ERR_PARA_NULLPTR;
    pstCkpCb->NextCommitId = pstCkp->stRec.uiCommitId + 1;
    return CFG_InsertCkp(pstCkp, &pstCkpCb->stNormalList, pstLocal);
}

CFG_CKP_INFO *CFG_RemoveCkp(uint32_t uiCommitId, DLL_LIST *pstList, CFG_LOCAL_DATA *)
{
    CFG_CKP_INFO *pstCkp = pstList ? Find(*pstList, uiCommitId) : nullptr;
    if (pstCkp)
        PLT_ListRemove(pstList, &pstCkp->stNode);
    return pstCkp;
}

uint32_t CFG_DeleteCkp(uint32_t uiCommitId, DLL_LIST *pstList, CFG_LOCAL_DATA *pstLocal)
{
    FreeBlock(CFG_RemoveCkp(uiCommitId, pstList, pstLocal));
    return CFG_OK;
}

CFG_CKP_INFO *CFG_GetCurCkpExt(uint32_t uiCommitId, const DLL_LIST *pstList, CFG_LOCAL_DATA *)
{
    return pstList ? Find(*pstList, uiCommitId) : nullptr;
}

CFG_CKP_INFO *CFG_GetCurCkp(uint32_t uiVsId, uint32_t uiCommitId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_CKP_CB *pstCkpCb = Require(uiVsId, pstLocal, "GetCurVsCkpCb");
    if (!pstCkpCb)
        return nullptr;
    CFG_CKP_INFO *pstCkp = Find(pstCkpCb->stNormalList, uiCommitId);
    return pstCkp ? pstCkp : Find(pstCkpCb->stLabelList, uiCommitId);
}

CFG_CKP_INFO *CFG_GetCurCkpByLabelExt(const char *szLabel, uint32_t uiLen, const DLL_LIST *pstList, CFG_LOCAL_DATA *)
{
    if (!szLabel || !pstList || uiLen > CFG_CKP_LABEL_LEN)
        return nullptr;
    for (CFG_CKP_INFO &stCkp : ListOf<CFG_CKP_INFO>(*pstList))
        if (strncmp(stCkp.stRec.UserLabel, szLabel, uiLen) == 0)
            return &stCkp;
    return nullptr;
}

CFG_CKP_INFO *CFG_GetCurCkpByLabel(uint32_t uiVsId, const char *szLabel, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_CKP_CB *pstCkpCb = Require(uiVsId, pstLocal, "pstCkpCb");
    if (!pstCkpCb)
        return nullptr;
    CFG_CKP_INFO *pstCkp = CFG_GetCurCkpByLabelExt(szLabel, uiLen, &pstCkpCb->stNormalList, pstLocal);
    return pstCkp ? pstCkp : CFG_GetCurCkpByLabelExt(szLabel, uiLen, &pstCkpCb->stLabelList, pstLocal);
}

bool CFG_IsInCkpList(uint32_t uiVsId, uint32_t uiCommitId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CKP_INFO *pstBase = CFG_GetBaseCkp(uiVsId, pstLocal);
    return (pstBase && pstBase->stRec.uiCommitId == uiCommitId) || CFG_GetCurCkp(uiVsId, uiCommitId, pstLocal);
}

uint32_t CFG_GetCkpNumExt(uint32_t *puiNum, const DLL_LIST *pstList, CFG_LOCAL_DATA *)
{
    if (!puiNum || !pstList)
        return CFG_ERR_PARA_NULLPTR;
    *puiNum = pstList->uiCount;
    return CFG_OK;
}

uint32_t CFG_GetCkpNum(uint32_t uiVsId, uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_CKP_CB *pstCkpCb = Require(uiVsId, pstLocal, "GetCurVsCkpCb");
    if (!pstCkpCb || !puiNum)
        return CFG_ERR_PARA_NULLPTR;
    *puiNum = pstCkpCb->stNormalList.uiCount + pstCkpCb->stLabelList.uiCount;
    return CFG_OK;
}

uint32_t CFG_GetLabeledCkpNum(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_CKP_CB *pstCkpCb = Require(uiVsId, pstLocal, "GetCurVsCkpCb");
    if (!pstCkpCb)
        return 0;
    uint32_t uiNum = pstCkpCb->stLabelList.uiCount;
    for (const CFG_CKP_INFO &stCkp : ListOf<CFG_CKP_INFO>(pstCkpCb->stNormalList))
        uiNum += stCkp.stRec.UserLabel[0] != '\0';
    return uiNum;
}

uint32_t CFG_GetTotalCkpFileSize(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return 0;
    const CFG_VS_CKP_CB *pstCkpCb = Require(uiVsId, pstLocal, "GetCurVsCkpCb");
    if (!pstCkpCb)
        return CFG_ERR_PARA_NULLPTR;
    uint32_t uiSize = 0;
    for (const DLL_LIST *pstList : {&pstCkpCb->stNormalList, &pstCkpCb->stLabelList})
        for (const CFG_CKP_INFO &stCkp : ListOf<CFG_CKP_INFO>(*pstList))
            uiSize += stCkp.stRec.uiSize;
    CFG_DEBUG("Total ckp file size is %u\r\n", uiSize);
    return uiSize;
}

// ---- Base, numbers, locks --------------------------------------------------------------------------

CFG_CKP_INFO *CFG_GetBaseCkp(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_CKP_CB *pstCkpCb = Require(uiVsId, pstLocal, "GetCurVsCkpCb");
    return pstCkpCb ? pstCkpCb->pstBase : nullptr;
}

uint32_t CFG_SetBaseCkp(uint32_t uiVsId, CFG_CKP_INFO *pstCkp, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_CKP_CB *pstCkpCb = Require(uiVsId, pstLocal, "GetCurVsCkpCb");
    if (!pstCkpCb)
        return CFG_ERR_PARA_NULLPTR;
    pstCkpCb->pstBase = pstCkp;
    return CFG_OK;
}

uint32_t CFG_DelBaseCkp(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_CKP_CB *pstCkpCb = Require(uiVsId, pstLocal, "GetCurVsCkpCb");
    if (!pstCkpCb)
        return CFG_ERR_PARA_NULLPTR;
    FreeBlock(std::exchange(pstCkpCb->pstBase, nullptr));
    return CFG_OK;
}

bool CFG_IsBaseCkpExist(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_GetBaseCkp(uiVsId, pstLocal) != nullptr;
}

const CFG_CKP_INFO *GetNewestCkp(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_CKP_CB *pstCkpCb = Require(uiVsId, pstLocal, "GetCurVsCkpCb");
    if (!pstCkpCb)
        return nullptr;
    const CFG_CKP_INFO *pstLast = CFG_GetLastCkp(&pstCkpCb->stNormalList, pstLocal);
    return pstLast ? pstLast : pstCkpCb->pstBase;
}

uint32_t CFG_AllocNewCommitId(uint32_t uiVsId, uint32_t *puiCommitId, CFG_LOCAL_DATA *pstLocal)
{
    if (!puiCommitId || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    CFG_VS_CKP_CB *pstCkpCb = Require(uiVsId, pstLocal, "GetCurVs");
    if (!pstCkpCb)
        return CFG_ERR_PARA_NULLPTR;
    ReadCkpCbAgain(pstCkpCb, pstLocal);
    uint32_t uiCommitId = pstCkpCb->NextCommitId;
    while (IsTaken(*pstCkpCb, uiCommitId, pstLocal))
        ++uiCommitId;
    *puiCommitId = pstCkpCb->PreCommitId = uiCommitId;
    return CFG_OK;
}

uint32_t CommitIdForBase(const CFG_VS_CKP_CB *pstCkpCb, uint32_t uiNewCommitId)
{
    do
        --uiNewCommitId;
    while (Find(pstCkpCb->stLabelList, uiNewCommitId));
    return uiNewCommitId;
}

uint32_t CommitIdBehind(const CFG_VS_CKP_CB *pstCkpCb, uint32_t uiCommitId)
{
    do
        ++uiCommitId;
    while (Find(pstCkpCb->stLabelList, uiCommitId));
    return uiCommitId;
}

uint32_t CFG_LockCkp(uint32_t uiVsId, uint32_t uiCommitId, uint32_t uiMode, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CKP_INFO *pstCkp = CFG_GetCurCkp(uiVsId, uiCommitId, pstLocal);
    if (!pstCkp)
        return CFG_ERR_RESERVEDF;
    if (uiMode != CFG_CKP_LOCK_SHARE && uiMode != CFG_CKP_LOCK_EXCLUSIVE)
        return CFG_ERR_PARA_INVALID;
    const bool bShare = uiMode == CFG_CKP_LOCK_SHARE;
    // Who deletes does not mind others that delete.
    const bool bRefused = bShare ? pstCkp->usExcluNum != 0 : pstCkp->usExcluNum == 0 && pstCkp->usShareNum != 0;
    if (bRefused) {
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_CKP_LOCKED);
        return Fail(CFG_ERR_SYSTEM_BUSY, bShare ? "usExcluNum" : "usShareNum");
    }
    ++(bShare ? pstCkp->usShareNum : pstCkp->usExcluNum);
    return CFG_OK;
}

uint32_t CFG_UnlockCkp(CFG_CKP_INFO *pstCkp, uint32_t uiMode, CFG_LOCAL_DATA *)
{
    if (!pstCkp)
        return CFG_ERR_PARA_NULLPTR;
    if (uiMode > CFG_CKP_LOCK_ALL)
        return CFG_ERR_PARA_INVALID;
    if (uiMode == CFG_CKP_LOCK_ALL)
        pstCkp->usShareNum = pstCkp->usExcluNum = 0;
    else if (uint16_t &usNum = uiMode == CFG_CKP_LOCK_SHARE ? pstCkp->usShareNum : pstCkp->usExcluNum; usNum != 0)
        --usNum;
    return CFG_OK;
}

// ---- What others ask about a virtual system --------------------------------------------------------

bool CFG_IsRollbacking(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(uiVsId, pstLocal);
    const CFG_SESSION_CB *pstSession = pstRollback ? DEP_GetSessionCB(pstRollback->Worksession) : nullptr;
    return pstSession && CFG_SsnStateIsOneOf(pstSession->usState, CFG_SSN_STATES_ROLLBACK);
}

uint32_t CFG_GetVsRollbackType(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t NO_HANDLE = 5;
    const CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetVsRollbackHandle(uiVsId, pstLocal);
    return pstRollback ? pstRollback->uiRollbackType : NO_HANDLE;
}

CFG_ONE_PHASE_INFO *CFG_GetOnePhaseConfigInfo(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetVrCtrlCBByMode(uiLrID, uiVrID, pstLocal);
    if (pstVrCb)
        return &pstVrCb->stOnePhase;
    Fail(CFG_ERR_LRVR_NOT_EXSIT, "VrCtrlErr");
    return nullptr;
}

uint32_t CFG_SetOnePhaseConfigInfo(uint32_t uiFlag, uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID,
                                   CFG_LOCAL_DATA *pstLocal)
{
    CFG_ONE_PHASE_INFO *pstInfo = CFG_GetOnePhaseConfigInfo(uiLrID, uiVrID, pstLocal);
    if (!pstInfo)
        return CFG_ERR_PARA_NULLPTR;
    constexpr uint32_t MOST = UINT8_MAX; // as a standby and the next start are told
    uint32_t &uiOnePhase = pstInfo->uiOnePhase;
    if (uiFlag == 0) {
        uiOnePhase = 0;
        return CFG_OK;
    }
    uiOnePhase = std::max(uiOnePhase, 1u);
    if (uiFlag == CFG_COMMIT_NOT_KEPT && uiOnePhase < MOST)
        ++uiOnePhase;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    CMF_GetCurrentTime(&pstInfo->stTime);
    return CopyText(pstInfo->szUserName, pstSession->aucUserName);
}

uint32_t CFG_IsExistOnePhaseCommit(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ONE_PHASE_INFO *pstInfo = CFG_GetOnePhaseConfigInfo(uiLrID, uiVrID, pstLocal);
    return pstInfo ? pstInfo->uiOnePhase : Fail(CFG_ERR_PARA_NULLPTR, "OnePhaseConfig");
}

uint32_t CFG_SetCkpAutoSaveByPafVal(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRdbId = CFG_DB_NONE, uiSwitch = 0;
    if (uint32_t uiRet = CFG_GetRDBID(OwnLogicalSystem(), 0, &uiRdbId, pstLocal)) {
        CFG_DEBUG("File=%s, Line=%d, ErrNo=0x%08x", __FILE__, __LINE__, uiRet);
        return CFG_OK;
    }
    if (uint32_t uiRet = DEP_GetPaf(SPEC_SAVE_CHECKPOINTS, &uiSwitch))
        return Fail(uiRet, "SelectFirstRec");
    return Report(CFG_SetVsSaveCkpSw(uiVsId, uiSwitch, pstLocal), "SetVsSaveCkpSw");
}
