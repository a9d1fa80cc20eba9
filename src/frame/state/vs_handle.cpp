#include "frame/state/vs_handle.h"

#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "vs/description.h"

namespace
{

constexpr uint16_t NO_SAVED_STATE = 34;

uint32_t ModeOf(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = OwnLogicalSystem();
    return CFG_VsModeGet(uiLrID, uiVsId, pstLocal);
}

bool HasOwn(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return ModeOf(uiVsId, pstLocal) == CFG_VS_MODE_DETACHED;
}

// What the kinds of handles differ in. Release gives up what a handle owns beside itself.
struct Rollback {
    using Handle = CFG_ROLLBACK_HANDLE;
    static constexpr auto HANDLES = &CFG_LOCAL_DATA::stRollback;
    static constexpr auto VS = &Handle::Vsid;
    static constexpr auto GET = CFG_GetVsRollbackHandle;
    static bool IsIdle(const Handle &stHandle)
    {
        return stHandle.Worksession == CFG_SESSION_NONE && stHandle.TempSessionForCli == CFG_SESSION_NONE;
    }
    static void ReportBusy(const Handle &stHandle)
    {
        CFG_DEBUG("ERROR: The vs %u is rollbacking,can not be deleted.\r\n", stHandle.Vsid);
    }
    static void Reset(Handle &stHandle)
    {
        stHandle.Worksession = stHandle.TempSessionForCli = CFG_SESSION_NONE;
        stHandle.bNotifyCommit = stHandle.bConflictRetry = stHandle.bResetVs = 0;
    }
    static void Release(Handle &stHandle, CFG_LOCAL_DATA *pstLocal)
    {
        for (CFG_TIMER &stTimer : stHandle.astTimer)
            CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
        CFG_RelTimerStop(&stHandle.stSaveBaseCkpTimer.hTimer, &stHandle.stSaveBaseCkpTimer.stPara, pstLocal);
    }
};

struct ClearPart {
    using Handle = CFG_CLEAR_PART_CB;
    static constexpr auto HANDLES = &CFG_LOCAL_DATA::stClearPart;
    static constexpr auto VS = &Handle::uiVsId;
    static constexpr auto GET = CFG_GetVsClearPartHandle;
    static bool IsIdle(const Handle &stHandle)
    {
        return stHandle.usWorksession == CFG_SESSION_NONE && stHandle.usCliSession == CFG_SESSION_NONE;
    }
    static void ReportBusy(const Handle &stHandle)
    {
        CFG_DEBUG("ERROR: The vs %u is clear part,can not be deleted.\r\n", stHandle.uiVsId);
    }
    static void Reset(Handle &stHandle)
    {
        stHandle.usWorksession = stHandle.usCliSession = CFG_SESSION_NONE;
        DLL_FreeAll(&stHandle.stRsltList, CFG_ClearIfCfgRsltNodeFree);
    }
    static void Release(Handle &stHandle, CFG_LOCAL_DATA *pstLocal)
    {
        for (CFG_TIMER *pstTimer : {&stHandle.stActionTimer, &stHandle.stCkpTimer})
            CFG_RelTimerStop(&pstTimer->hTimer, &pstTimer->stPara, pstLocal);
        DMS_MsgFree(stHandle.pstCliRspMsg);
        FreeBlock(stHandle.pucCliCmdInfo);
        stHandle.pstCliRspMsg = nullptr;
        stHandle.pucCliCmdInfo = nullptr;
        DLL_FreeAll(&stHandle.stRsltList, CFG_ClearIfCfgRsltNodeFree);
    }
};

struct Testrun {
    using Handle = CFG_TESTRUN_HANDLE;
    static constexpr auto HANDLES = &CFG_LOCAL_DATA::stTestrun;
    static constexpr auto VS = &Handle::Vs;
    static constexpr auto GET = CFG_GetVsTestrunHandle;
    static bool IsIdle(const Handle &stHandle) { return stHandle.enTestrunState == CFG_TESTRUN_IDLE; }
    static void ReportBusy(const Handle &stHandle)
    {
        CFG_DEBUG("ERROR: The vs %u is testrun state %u,can not be deleted.\r\n", stHandle.Vs, stHandle.enTestrunState);
    }
    static void Reset(Handle &stHandle)
    {
        stHandle.enTestrunState = CFG_TESTRUN_IDLE;
        stHandle.usSessionId = stHandle.usCancelSessionId = CFG_SESSION_NONE;
        stHandle.uiTestrunStartTime = stHandle.uiTestrunCkpCRC = 0;
        stHandle.usSavedSessionState = NO_SAVED_STATE;
        stHandle.ucAbortType = 0;
        stHandle.szPendingPersistId[0] = stHandle.szPersistId[0] = '\0';
    }
    static void Release(Handle &stHandle, CFG_LOCAL_DATA *pstLocal)
    {
        for (CFG_TIMER *pstTimer : {&stHandle.stTimer, &stHandle.stBroadcastTimer})
            CFG_RelTimerStop(&pstTimer->hTimer, &pstTimer->stPara, pstLocal);
    }
};

struct SaveCkp {
    using Handle = CFG_VS_SAVECKP_NODE;
    static constexpr auto HANDLES = &CFG_LOCAL_DATA::stSaveCkp;
    static constexpr auto VS = &Handle::uiVsId;
    static constexpr auto GET = CFG_GetVsSaveCkpCb;
    static bool IsIdle(const Handle &) { return true; }
    static void ReportBusy(const Handle &) {}
    static void Reset(Handle &stHandle) { stHandle.uiSwitch = 1; }
    static void Release(Handle &, CFG_LOCAL_DATA *) {}
};

template <class Kind> typename Kind::Handle *Search(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    auto &stHandles = pstLocal->*Kind::HANDLES;
    if (!HasOwn(uiVsId, pstLocal))
        return &stHandles.stShared;
    for (auto &stHandle : ListOf<typename Kind::Handle>(stHandles.stList))
        if (stHandle.*Kind::VS == uiVsId)
            return &stHandle;
    return nullptr;
}

template <class Kind> typename Kind::Handle *Current(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    auto &stHandles = pstLocal->*Kind::HANDLES;
    if (!stHandles.pstCurrent || stHandles.pstCurrent->*Kind::VS != uiVsId)
        stHandles.pstCurrent = Kind::GET(uiVsId, pstLocal);
    return stHandles.pstCurrent;
}

template <class Kind> uint32_t Create(uint32_t uiVsId, typename Kind::Handle **ppstHandle, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal || !ppstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateVsHandle");
    auto *pstHandle = NewBlock<typename Kind::Handle>(pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_MALLOC_FAILED, "CreateVsHandle");
    pstHandle->*Kind::VS = uiVsId;
    Kind::Reset(*pstHandle);
    PLT_ListAddHead(&(pstLocal->*Kind::HANDLES).stList, &pstHandle->stNode);
    *ppstHandle = pstHandle;
    return CFG_OK;
}

template <class Kind, auto pfnCreate> uint32_t Prepare(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "PrepareVsHandle");
    if (auto *pstHandle = Current<Kind>(uiVsId, pstLocal)) {
        Kind::Reset(*pstHandle);
        return CFG_OK;
    }
    if (uint32_t uiRet = pfnCreate(uiVsId, &(pstLocal->*Kind::HANDLES).pstCurrent, pstLocal))
        return Fail(uiRet, "CreateVsHandle");
    return CFG_OK;
}

template <class Kind> void Drop(typename Kind::Handle *pstHandle, CFG_LOCAL_DATA *pstLocal)
{
    auto &stHandles = pstLocal->*Kind::HANDLES;
    if (stHandles.pstCurrent == pstHandle)
        stHandles.pstCurrent = nullptr;
    PLT_ListRemove(&stHandles.stList, &pstHandle->stNode);
    Kind::Release(*pstHandle, pstLocal);
    FreeBlock(pstHandle);
}

template <class Kind> uint32_t Delete(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DeleteVsHandle");
    if (uint32_t uiMode = ModeOf(uiVsId, pstLocal); uiMode != CFG_VS_MODE_DETACHED)
        return uiMode;
    auto *pstHandle = Current<Kind>(uiVsId, pstLocal);
    if (pstHandle && Kind::IsIdle(*pstHandle))
        Drop<Kind>(pstHandle, pstLocal);
    else if (pstHandle)
        Kind::ReportBusy(*pstHandle);
    return CFG_OK;
}

template <class Kind> void DeleteAll(CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal)
        for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
            Delete<Kind>(stVrCb.uiVrID, pstLocal);
}

template <class Kind> void DropAll(CFG_LOCAL_DATA *pstLocal)
{
    auto &stHandles = pstLocal->*Kind::HANDLES;
    while (auto *pstHandle = ListHead<typename Kind::Handle>(stHandles.stList))
        Drop<Kind>(pstHandle, pstLocal);
    Kind::Release(stHandles.stShared, pstLocal);
    stHandles.pstCurrent = nullptr;
}

} // namespace

CFG_ROLLBACK_HANDLE *CFG_GetVsRollbackHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return Search<Rollback>(uiVsId, pstLocal);
}

CFG_ROLLBACK_HANDLE *CFG_GetCurRollbackHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return Current<Rollback>(uiVsId, pstLocal);
}

uint32_t CFG_CreateVsRollbackHandle(uint32_t uiVsId, CFG_ROLLBACK_HANDLE **ppstHandle, CFG_LOCAL_DATA *pstLocal)
{
    return Create<Rollback>(uiVsId, ppstHandle, pstLocal);
}

uint32_t CFG_PrepareRollbackHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return Prepare<Rollback, CFG_CreateVsRollbackHandle>(uiVsId, pstLocal);
}

uint32_t CFG_DeleteVsRollbackHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return Delete<Rollback>(uiVsId, pstLocal);
}

void CFG_DeleteAllVsRollbackHandle(CFG_LOCAL_DATA *pstLocal)
{
    DeleteAll<Rollback>(pstLocal);
}

CFG_CLEAR_PART_CB *CFG_GetVsClearPartHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return Search<ClearPart>(uiVsId, pstLocal);
}

CFG_CLEAR_PART_CB *CFG_GetCurClearPartHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return Current<ClearPart>(uiVsId, pstLocal);
}

uint32_t CFG_CreateVsClearPartHandle(uint32_t uiVsId, CFG_CLEAR_PART_CB **ppstHandle, CFG_LOCAL_DATA *pstLocal)
{
    return Create<ClearPart>(uiVsId, ppstHandle, pstLocal);
}

uint32_t CFG_PrepareClearPartHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return Prepare<ClearPart, CFG_CreateVsClearPartHandle>(uiVsId, pstLocal);
}

uint32_t CFG_DeleteVsClearPartHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return Delete<ClearPart>(uiVsId, pstLocal);
}

void CFG_DeleteAllVsClearPartHandle(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return;
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        CFG_DeleteAttachedClearPartHandle(stVrCb.uiVrID, pstLocal);
        CFG_DeleteVsClearPartHandle(stVrCb.uiVrID, pstLocal);
    }
}

void CFG_DeleteAttachedClearPartHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    if (ModeOf(uiVsId, pstLocal) != CFG_VS_MODE_ATTACHED)
        return;
    CFG_CLEAR_PART_CB *pstHandle = Current<ClearPart>(uiVsId, pstLocal);
    if (!ClearPart::IsIdle(*pstHandle))
        return ClearPart::ReportBusy(*pstHandle);
    DLL_FreeAll(&pstHandle->stRsltList, CFG_ClearIfCfgRsltNodeFree);
    pstLocal->stClearPart.pstCurrent = nullptr;
}

void CFG_ClearIfCfgRsltNodeFree(DLL_NODE *pstNode)
{
    FreeBlock(pstNode);
}

CFG_TESTRUN_HANDLE *CFG_GetVsTestrunHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return Search<Testrun>(uiVsId, pstLocal);
}

CFG_TESTRUN_HANDLE *CFG_GetCurTestrunHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return Current<Testrun>(uiVsId, pstLocal);
}

uint32_t CFG_CreateVsTestrunHandle(uint32_t uiVsId, CFG_TESTRUN_HANDLE **ppstHandle, CFG_LOCAL_DATA *pstLocal)
{
    return Create<Testrun>(uiVsId, ppstHandle, pstLocal);
}

uint32_t CFG_PrepareTestrunHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return Prepare<Testrun, CFG_CreateVsTestrunHandle>(uiVsId, pstLocal);
}

uint32_t CFG_DeleteVsTestrunHandle(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return Delete<Testrun>(uiVsId, pstLocal);
}

void CFG_DeleteAllVsTestrunHandle(CFG_LOCAL_DATA *pstLocal)
{
    DeleteAll<Testrun>(pstLocal);
}

bool CFG_TestRun_IsTestrunSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal)) {
        Fail(uiRet, "GetDomainID");
        return false;
    }
    const CFG_TESTRUN_HANDLE *pstHandle = CFG_GetCurTestrunHandle(uiVrID, pstLocal);
    if (!pstHandle) {
        Fail(CFG_ERR_PARA_NULLPTR, "GetCurTestrun");
        return false;
    }
    return pstHandle->enTestrunState == CFG_TESTRUN_RUNNING && pstHandle->usSessionId == usSessionId;
}

void CFG_SetTestrunForbidAlter(CFG_LOCAL_DATA *pstLocal, uint32_t uiFlag)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (CFG_TESTRUN_HANDLE *pstHandle = CFG_GetCurTestrunHandle(stVrCb.uiVrID, pstLocal))
            pstHandle->ucForbidAlter = static_cast<uint8_t>(uiFlag);
}

uint32_t CFG_GetVsSaveCkpSw(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_SAVECKP_NODE *pstNode = CFG_GetVsSaveCkpCb(uiVsId, pstLocal);
    return pstNode ? pstNode->uiSwitch : 1;
}

uint32_t CFG_SetVsSaveCkpSw(uint32_t uiVsId, uint32_t uiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SetVsSaveCkpSw");
    CFG_VS_SAVECKP_NODE *pstNode = CFG_GetVsSaveCkpCb(uiVsId, pstLocal);
    if (!pstNode)
        if (uint32_t uiRet = CFG_CreateVsSaveCkpCb(uiVsId, &pstNode, pstLocal))
            return uiRet;
    pstNode->uiSwitch = uiSwitch;
    return CFG_OK;
}

uint32_t CFG_CreateVsSaveCkpCb(uint32_t uiVsId, CFG_VS_SAVECKP_NODE **ppstNode, CFG_LOCAL_DATA *pstLocal)
{
    return Create<SaveCkp>(uiVsId, ppstNode, pstLocal);
}

CFG_VS_SAVECKP_NODE *CFG_GetVsSaveCkpCb(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return Search<SaveCkp>(uiVsId, pstLocal);
}

uint32_t CFG_PrepareSaveCkpCb(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return Prepare<SaveCkp, CFG_CreateVsSaveCkpCb>(uiVsId, pstLocal);
}

uint32_t CFG_DeleteVsSaveCkpCb(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return Delete<SaveCkp>(uiVsId, pstLocal);
}

void CFG_DeleteAllVsSaveCkpCb(CFG_LOCAL_DATA *pstLocal)
{
    DeleteAll<SaveCkp>(pstLocal);
}

void InitVsHandles(CFG_LOCAL_DATA *pstLocal)
{
    Rollback::Reset(pstLocal->stRollback.stShared);
    ClearPart::Reset(pstLocal->stClearPart.stShared);
    Testrun::Reset(pstLocal->stTestrun.stShared);
    SaveCkp::Reset(pstLocal->stSaveCkp.stShared);
}

void FreeVsHandles(CFG_LOCAL_DATA *pstLocal)
{
    DropAll<Rollback>(pstLocal);
    DropAll<ClearPart>(pstLocal);
    DropAll<Testrun>(pstLocal);
    DropAll<SaveCkp>(pstLocal);
}
