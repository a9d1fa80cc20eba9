#include "session/lock/cmf_lock.h"

#include <string>

#include "debug/registration.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "session/lock/lock.h"
#include "session/lock/startup_lock.h"
#include "session/lock/user_lock.h"
#include "session/system_session.h"

namespace
{

constexpr uint32_t NO_HANDLE = 0xFFFFFFFF; // the lock is named by its trigger

#pragma pack(push, 1)
template <class Para> struct Request {
    CFG_CFGI_BLOCK stBlock; // its type is the operation
    Para stPara;
};
struct Answer {
    uint16_t usType;
    uint16_t usLen;
    uint32_t uiResult;
    uint16_t usRes;
    uint8_t ucHasSession;
    uint8_t ucRes;
    // Only with a lock session:
    uint32_t uiLockSession;
    uint8_t aucRes[8];
};
#pragma pack(pop)
static_assert(sizeof(Answer) == 24);
constexpr uint32_t PLAIN_ANSWER = offsetof(Answer, uiLockSession);

// False when the request is shorter than that.
template <class T> bool ReadData(const DMS_MSG *pstMsg, T *pstOut)
{
    if (CFG_CommMsgLenGet(pstMsg) < sizeof(CFG_CFGI_MSG_HDR) + sizeof(T))
        return false;
    memcpy(pstOut, reinterpret_cast<const uint8_t *>(pstMsg) + sizeof(CFG_CFGI_MSG_HDR), sizeof(T));
    return true;
}

std::string Describe(const CFG_CMF_LOCK_REC &stRec)
{
    char szText[192];
    const CFG_CMF_LOCK_PARA &stPara = stRec.stPara;
    snprintf(szText, sizeof(szText),
             "(triggerssid=%u,lockssid=%u,locktype=%u,lockvsid=%u,locktime=%u,locktrigger=0x%08x,infocode=%u).",
             stRec.usTriggerSsnId, stRec.usLockSsnId, stPara.ucLockType, stPara.uiLockVsId, stPara.uiLockTime,
             stPara.uiLockTrigger, stPara.uiInfoCode);
    return szText;
}

ListOf<CFG_DLL_DATA_NODE> Nodes(const DLL_LIST &stList)
{
    return ListOf<CFG_DLL_DATA_NODE>(stList);
}

CFG_CMF_LOCK_RUNNING *RunningOf(const CFG_DLL_DATA_NODE &stNode)
{
    return static_cast<CFG_CMF_LOCK_RUNNING *>(stNode.pvData);
}

void FreeHistory(DLL_LIST *pstList)
{
    while (CFG_DLL_DATA_NODE *pstNode = ListHead<CFG_DLL_DATA_NODE>(*pstList)) {
        PLT_ListRemove(pstList, &pstNode->stNode);
        FreeBlock(pstNode->pvData);
        FreeBlock(pstNode);
    }
}

// The domain that the lock is for.
void GetDomain(const CFG_CMF_LOCK_REC &stRec, uint32_t *puiLrID, uint32_t *puiVrID, const CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(stRec.usLockSsnId);
    *puiLrID = pstSession ? pstSession->uiLrId : pstLocal->uiLrID;
    *puiVrID = stRec.stPara.uiLockVsId;
    if (*puiVrID == CFG_VS_ALL)
        *puiVrID = pstSession ? pstSession->uiVrId : 0;
}

// The virtual systems that have a startup file of their own.
template <class Visit> void ForEachDomain(CFG_LOCAL_DATA *pstLocal, Visit visit)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (CFG_GetVrCtrlCBByMode(stVrCb.uiLrID, stVrCb.uiVrID, pstLocal) == &stVrCb)
            if (!visit(stVrCb.uiLrID, stVrCb.uiVrID))
                return;
}

CFG_CMF_LOCK_FN *FindProc(uint8_t ucLockType, const CFG_KEY_ROW<CFG_CMF_LOCK_FN *> (&astTable)[2])
{
    for (const auto &stRow : astTable)
        if (stRow.uiKey == ucLockType)
            return stRow.pfn;
    return nullptr;
}

bool OwnsLockSession(const CFG_CMF_LOCK_REC &stRec)
{
    return !stRec.stPara.ucCurSsnLock && stRec.usLockSsnId != CFG_SESSION_NONE;
}

// Takes the record out of the running list; its entry is freed.
void DropRunning(const CFG_CMF_LOCK_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    DLL_LIST &stRunning = pstLocal->stSession.stCmfLock.stRunning;
    for (CFG_DLL_DATA_NODE &stNode : Nodes(stRunning)) {
        if (RunningOf(stNode)->pstRec != pstRec)
            continue;
        PLT_ListRemove(&stRunning, &stNode.stNode);
        FreeBlock(stNode.pvData);
        FreeBlock(&stNode);
        return;
    }
}

// Releases one lock. After a failure it is held as before and can be released again.
uint32_t Release(CFG_CMF_LOCK_RUNNING *pstRunning, uint32_t uiMode, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CMF_LOCK_REC *pstRec = pstRunning->pstRec;
    pstRunning->uiUnlocking = 1;
    pstRec->uiUnlockMode = uiMode;
    if (uint32_t uiRet = CFG_CmfUnLockProc(pstRec, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "CMF UnLock not successful,%s", Describe(*pstRec).c_str());
        pstRunning->uiUnlocking = 0;
        pstRec->uiUnlockMode = CFG_CMFUNLOCK_HELD;
        return Fail(uiRet, "CmfUnlockFail");
    }
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "CMF UnLock successful,%s", Describe(*pstRec).c_str());
    // The entry goes first: the end of the lock session looks for locks to release, too.
    CFG_CMF_LOCK_RUNNING stRunning = *pstRunning;
    DropRunning(pstRec, pstLocal);
    CFG_CmfUnlockSucess(&stRunning, pstLocal);
    return CFG_OK;
}

// Nobody holds the lock, or somebody else does: this one has ended already.
bool IsReleased(uint32_t uiRet)
{
    return uiRet == CFG_OK || uiRet == CFG_ERR_IS_USER_UNLOCKED || uiRet == CFG_ERR_OTHER_USER_LOCK ||
           uiRet == CFG_INFO_STARTUP_NOT_LOCKED || uiRet == CFG_INFO_STARTUP_LOCKED;
}

uint32_t UnlockStartup(uint32_t uiLrID, uint32_t uiVrID, const CFG_CMF_LOCK_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    const bool bAsked = stRec.uiUnlockMode == CFG_CMFUNLOCK_HANDLE || stRec.uiUnlockMode == CFG_CMFUNLOCK_TRIGGER;
    uint32_t uiRet = bAsked ? CFG_UndoStartupLock(uiLrID, uiVrID, stRec.usLockSsnId, pstLocal)
                            : EndStartupLock(uiLrID, uiVrID, stRec.usLockSsnId, pstLocal);
    return IsReleased(uiRet) ? CFG_OK : uiRet;
}

uint32_t LockAllStartup(const CFG_CMF_LOCK_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK, uiLocked = 0;
    ForEachDomain(pstLocal, [&](uint32_t uiLrID, uint32_t uiVrID) {
        uiRet = CFG_ExecStartupLock(uiLrID, uiVrID, stRec.usLockSsnId, pstLocal);
        if (uiRet == CFG_OK)
            return ++uiLocked != 0;
        CFG_DEBUG("exec startup lock fail , (%u, %u)", uiLrID, uiVrID);
        return false;
    });
    if (uiRet == CFG_OK)
        return CFG_OK;
    // Those before the one that refused, in the same order.
    ForEachDomain(pstLocal, [&](uint32_t uiLrID, uint32_t uiVrID) {
        if (uiLocked == 0)
            return false;
        --uiLocked;
        Report(CFG_UndoStartupLock(uiLrID, uiVrID, stRec.usLockSsnId, pstLocal), "StartupLockRever");
        return true;
    });
    return Fail(uiRet, "VsStartupLockErr");
}

void FormatList(const char *szTitle, const DLL_LIST &stList, bool bRunning, void *pvOutput, CMF_DBG_PRINT pfnPrint)
{
    pfnPrint(CFG_DBG_PHASE_BODY, pvOutput, szTitle, stList.uiCount);
    CFG_CmfLockInfoFormat(pvOutput, pfnPrint, 1, nullptr);
    for (const CFG_DLL_DATA_NODE &stNode : Nodes(stList))
        CFG_CmfLockInfoFormat(pvOutput, pfnPrint, 0,
                              bRunning ? RunningOf(stNode)->pstRec : static_cast<CFG_CMF_LOCK_REC *>(stNode.pvData));
}

} // namespace

const CFG_KEY_ROW<CFG_CMF_LOCK_FN *> g_apfCmfLockProc[2] = {
    {CFG_CMFLOCK_USER, CFG_CmfLockUserProc},
    {CFG_CMFLOCK_STARTUP, CFG_CmfLockStartupProc},
};
const CFG_KEY_ROW<CFG_CMF_LOCK_FN *> g_apfCmfUnLockProc[2] = {
    {CFG_CMFLOCK_USER, CFG_CmfUnLockUserProc},
    {CFG_CMFLOCK_STARTUP, CFG_CmfUnLockStartupProc},
};

// --- Messages -----------------------------------------------------------------------------------

uint32_t CFG_CmfLockOrgReqOnNormal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "CmfLock");
    CFG_CFGI_BLOCK stBlock{};
    ReadData(pstMsg, &stBlock);
    uint32_t uiRet = CFG_OK;
    switch (stBlock.usType) {
    case CFG_BLOCK_CMF_UNLOCK:
        uiRet = CFG_CmfUnLockReqMsgProc(pstMsg, pstLocal, ppstRsp);
        return uiRet ? Fail(uiRet, "CmfUnLock") : CFG_OK;
    case CFG_BLOCK_CMF_LOCK:
        uiRet = CFG_CmfLockReqMsgProc(pstMsg, pstLocal, ppstRsp);
        return uiRet ? Fail(uiRet, "CmfLock") : CFG_OK;
    default:
        CFG_CreateCmfLockUnLockRsp(pstMsg, CFG_ERR_COMPMSG_INVALID, CFG_SESSION_NONE, pstLocal, ppstRsp);
        return Fail(CFG_ERR_COMPMSG_INVALID, "usOpType");
    }
}

uint32_t CFG_CmfUnLockOrgReqOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_CreateCmfLockUnLockRsp(pstMsg, CFG_ERR_SESSION_IS_FAILOVER, CFG_SESSION_NONE, pstLocal, ppstRsp);
}

uint32_t CFG_CmfLockReqMsgProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_CMF_LOCK_PARA stPara{};
    CFG_CMF_LOCK_REC *pstRec = nullptr;
    uint32_t uiRet = CFG_CheckCmfLockReqMsg(pstMsg, &stPara, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_CreateCmfLockNode(CfgiHead(pstMsg)->usSessionId, &stPara, &pstRec, pstLocal);
    if (uiRet) {
        CFG_CreateCmfLockUnLockRsp(pstMsg, uiRet, CFG_SESSION_NONE, pstLocal, ppstRsp);
        return uiRet;
    }

    uiRet = CFG_CmfLockProc(pstRec, pstLocal);
    if (uiRet) {
        Fail(uiRet, "CmfLockProcFail");
    } else {
        uiRet = CFG_CmflockSucess(pstRec, pstLocal);
        if (uiRet == CFG_OK)
            uiRet = CFG_StartCmfLockTimer(pstRec, pstLocal);
        if (uiRet) { // a lock that nobody would end
            pstRec->uiUnlockMode = CFG_CMFUNLOCK_TIMEOUT;
            CFG_CmfUnLockProc(pstRec, pstLocal);
            DropRunning(pstRec, pstLocal);
        }
    }
    uint16_t usLockSession = CFG_SESSION_NONE;
    if (uiRet) {
        CFG_CmflockFail(pstRec, uiRet, pstLocal);
    } else {
        usLockSession = pstRec->usLockSsnId;
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "CMF Lock successful,%s", Describe(*pstRec).c_str());
    }
    CFG_CreateCmfLockUnLockRsp(pstMsg, uiRet, usLockSession, pstLocal, ppstRsp);
    return uiRet;
}

uint32_t CFG_CmfUnLockReqMsgProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    Request<CFG_CMF_UNLOCK_PARA> stReq{};
    uint32_t uiRet = CFG_OK;
    if (!ReadData(pstMsg, &stReq))
        uiRet = Fail(CFG_ERR_COMPMSG_INVALID, "UnLockLen");
    else if (!CFG_CmfLockTypeIsSupport(stReq.stPara.ucLockType))
        uiRet = Fail(CFG_INFO_CMFLOCK_TYPE, "NotSupportLockType");
    else
        uiRet = CFG_CmfUnlockByHandle(&stReq.stPara, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "CMF UnLock finish,ssid:%u,handleid:%u,locktype:%u,lockTrigger:0x%x.",
             CfgiHead(pstMsg)->usSessionId, stReq.stPara.uiHandle, stReq.stPara.ucLockType, stReq.stPara.uiLockTrigger);
    CFG_CreateCmfLockUnLockRsp(pstMsg, uiRet, CFG_SESSION_NONE, pstLocal, ppstRsp);
    return uiRet;
}

uint32_t CFG_CheckCmfLockReqMsg(const DMS_MSG *pstMsg, CFG_CMF_LOCK_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    Request<CFG_CMF_LOCK_PARA> stReq;
    if (!ReadData(pstMsg, &stReq))
        return Fail(CFG_ERR_COMPMSG_INVALID, "LockLen");
    *pstPara = stReq.stPara;
    if (!CFG_CmfLockTypeIsSupport(pstPara->ucLockType))
        return Fail(CFG_INFO_CMFLOCK_TYPE, "NotSupportCmfLock");
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CfgiHead(pstMsg)->usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    if (uiVrID == 0 || uiVrID == pstPara->uiLockVsId)
        return CFG_OK;
    CFG_DEBUG("vsn cannot lock other vs.");
    return Fail(CFG_INFO_CMFLOCK_OTHER_VS, "LockDomainErr");
}

uint32_t CFG_CreateCmfLockUnLockRsp(const DMS_MSG *pstMsg, uint32_t uiResult, uint16_t usLockSession,
                                    CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "CmfLockRsp");
    const bool bSession = usLockSession != CFG_SESSION_NONE;
    const uint32_t uiDataLen = bSession ? sizeof(Answer) : PLAIN_ANSWER;
    const uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg);
    *ppstRsp = CFG_CreateRspMsg(&uiSender, pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, uiDataLen, pstLocal);
    if (!*ppstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CmfLockRsp");
    CFG_CFGI_BLOCK stBlock{};
    ReadData(pstMsg, &stBlock);
    Answer stAnswer{};
    stAnswer.usType = stBlock.usType;
    stAnswer.usLen = static_cast<uint16_t>(uiDataLen - sizeof(CFG_CFGI_BLOCK));
    stAnswer.uiResult = uiResult;
    stAnswer.ucHasSession = bSession;
    stAnswer.uiLockSession = usLockSession;
    memcpy(CfgiHead(*ppstRsp) + 1, &stAnswer, uiDataLen);
    return CFG_OK;
}

// --- A lock's record ----------------------------------------------------------------------------

uint32_t CFG_CreateCmfLockNode(uint16_t usTriggerSsnId, const CFG_CMF_LOCK_PARA *pstPara, CFG_CMF_LOCK_REC **ppstRec,
                               CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_CMF_LOCK_REC> pstRec(NewBlock<CFG_CMF_LOCK_REC>(pstLocal));
    if (!pstRec)
        return Fail(CFG_ERR_MALLOC_FAILED, "CmfLockRec");
    pstRec->usTriggerSsnId = usTriggerSsnId;
    pstRec->usLockSsnId = CFG_SESSION_NONE;
    pstRec->stPara = *pstPara;
    QEB_SystimeGet(&pstRec->stReqTime);
    if (uint32_t uiRet = CFG_CmfLockSetLockSession(pstRec.get(), pstLocal)) {
        CFG_DEBUG("set cmf lock session failed,uiRet = 0x%08x", uiRet);
        return uiRet;
    }
    *ppstRec = pstRec.release();
    return CFG_OK;
}

uint32_t CFG_CmfLockSetLockSession(CFG_CMF_LOCK_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (pstRec->stPara.ucCurSsnLock) {
        pstRec->usLockSsnId = pstRec->usTriggerSsnId;
        return CFG_OK;
    }
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(pstRec->usTriggerSsnId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    if (pstRec->stPara.uiLockVsId != CFG_VS_ALL)
        uiVrID = pstRec->stPara.uiLockVsId;
    return Report(CFG_CreateSysTempSession(pstLocal->ThisPid, pstLocal, uiLrID, uiVrID, &pstRec->usLockSsnId),
                  "lockCrtSsFail");
}

uint32_t CFG_CmflockSucess(CFG_CMF_LOCK_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstRunning = NewBlock<CFG_CMF_LOCK_RUNNING>(pstLocal);
    if (!pstRunning)
        return Fail(CFG_ERR_MALLOC_FAILED, "CmfLockRunning");
    pstRunning->pstRec = pstRec;
    return CFG_InsertDllNodeWithAging(pstRunning, &pstLocal->stSession.stCmfLock.stRunning, 0, pstLocal);
}

void CFG_CmflockFail(CFG_CMF_LOCK_REC *pstRec, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    if (OwnsLockSession(*pstRec))
        CFG_DeleteSysTempSession(pstRec->usLockSsnId, pstLocal);
    pstRec->uiRetCode = uiResult;
    CFG_InsertDllNodeWithAging(pstRec, &pstLocal->stSession.stCmfLock.stHistoryFailed, CFG_CMFLOCK_FAILED_NUM,
                               pstLocal);
}

void CFG_CmfUnlockSucess(CFG_CMF_LOCK_RUNNING *pstRunning, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CMF_LOCK_REC *pstRec = pstRunning->pstRec;
    CFG_StopTimer(&pstRec->stTimer, pstLocal);
    // In the other mode the session is just being deleted.
    if (OwnsLockSession(*pstRec) && pstRec->uiUnlockMode != CFG_CMFUNLOCK_SESSION)
        CFG_DeleteSysTempSession(pstRec->usLockSsnId, pstLocal);
    QEB_SystimeGet(&pstRec->stUnlockTime);
    CFG_InsertDllNodeWithAging(pstRec, &pstLocal->stSession.stCmfLock.stHistoryRunning, CFG_CMFLOCK_ENDED_NUM,
                               pstLocal);
}

uint32_t CFG_InsertDllNodeWithAging(void *pvData, DLL_LIST *pstList, uint32_t uiMax, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstNode = NewBlock<CFG_DLL_DATA_NODE>(pstLocal);
    if (!pstNode) {
        FreeBlock(pvData);
        return Fail(CFG_ERR_MALLOC_FAILED, "DllNode");
    }
    pstNode->pvData = pvData;
    PLT_ListAddTail(pstList, &pstNode->stNode);
    if (uiMax == 0 || pstList->uiCount <= uiMax)
        return CFG_OK;
    auto *pstOldest = ListHead<CFG_DLL_DATA_NODE>(*pstList);
    PLT_ListRemove(pstList, &pstOldest->stNode);
    FreeBlock(pstOldest->pvData);
    FreeBlock(pstOldest);
    return CFG_OK;
}

// --- The locks ----------------------------------------------------------------------------------

bool CFG_CmfLockTypeIsSupport(uint8_t ucLockType)
{
    return ucLockType == CFG_CMFLOCK_USER || ucLockType == CFG_CMFLOCK_STARTUP;
}

uint32_t CFG_CmfLockProc(CFG_CMF_LOCK_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("cmf lock proc,%s", Describe(*pstRec).c_str());
    CFG_CMF_LOCK_FN *pfnLock = FindProc(pstRec->stPara.ucLockType, g_apfCmfLockProc);
    return pfnLock ? pfnLock(pstRec, pstLocal) : CFG_INFO_CMFLOCK_TYPE;
}

uint32_t CFG_CmfUnLockProc(CFG_CMF_LOCK_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CMF_LOCK_FN *pfnUnLock = FindProc(pstRec->stPara.ucLockType, g_apfCmfUnLockProc);
    return pfnUnLock ? pfnUnLock(pstRec, pstLocal) : CFG_INFO_CMFLOCK_TYPE;
}

uint32_t CFG_CmfLockUserProc(CFG_CMF_LOCK_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    GetDomain(*pstRec, &uiLrID, &uiVrID, pstLocal);
    CFG_LOCK_REQ stReq{};
    if (uint32_t uiRet =
            CFG_SetLockEvent(pstRec->usLockSsnId, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_USER_LOCK, &stReq, pstLocal))
        return Fail(uiRet, "SetLockEvent");
    return Report(CFG_ExecUserLock(uiLrID, uiVrID, CFG_USERLOCK_BY_OPER, &stReq, pstLocal), "CmfLockUserLock");
}

uint32_t CFG_CmfUnLockUserProc(CFG_CMF_LOCK_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    GetDomain(*pstRec, &uiLrID, &uiVrID, pstLocal);
    const bool bAll = pstRec->uiUnlockMode == CFG_CMFUNLOCK_SESSION;
    uint32_t uiRet = CFG_UndoUserLock(uiLrID, uiVrID, pstRec->usLockSsnId, bAll, !bAll, pstLocal);
    return IsReleased(uiRet) ? CFG_OK : uiRet;
}

uint32_t CFG_CmfLockStartupProc(CFG_CMF_LOCK_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (pstRec->stPara.uiLockVsId == CFG_VS_ALL)
        return LockAllStartup(*pstRec, pstLocal);
    uint32_t uiLrID = 0, uiVrID = 0;
    GetDomain(*pstRec, &uiLrID, &uiVrID, pstLocal);
    return CFG_ExecStartupLock(uiLrID, uiVrID, pstRec->usLockSsnId, pstLocal);
}

uint32_t CFG_CmfUnLockStartupProc(CFG_CMF_LOCK_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0, uiFirst = CFG_OK;
    if (pstRec->stPara.uiLockVsId != CFG_VS_ALL) {
        GetDomain(*pstRec, &uiLrID, &uiVrID, pstLocal);
        return UnlockStartup(uiLrID, uiVrID, *pstRec, pstLocal);
    }
    ForEachDomain(pstLocal, [&](uint32_t uiDomainLr, uint32_t uiDomainVr) {
        uint32_t uiRet = UnlockStartup(uiDomainLr, uiDomainVr, *pstRec, pstLocal);
        if (uiRet) {
            CFG_DEBUG("exec startup unlock fail , (%u, %u)", uiDomainLr, uiDomainVr);
            Fail(uiRet, "VsStartupUnLock");
            uiFirst = uiFirst ? uiFirst : uiRet;
        }
        return true;
    });
    return uiFirst;
}

bool CFG_CmfUnlockMatchByHandle(const CFG_CMF_UNLOCK_PARA *pstPara, const CFG_CMF_LOCK_RUNNING *pstRunning,
                                uint32_t *puiUnlockMode)
{
    const CFG_CMF_LOCK_REC &stRec = *pstRunning->pstRec;
    if (pstPara->uiHandle == NO_HANDLE) {
        *puiUnlockMode = CFG_CMFUNLOCK_TRIGGER;
        return pstPara->uiLockTrigger == stRec.stPara.uiLockTrigger && pstPara->ucLockType == stRec.stPara.ucLockType;
    }
    const bool bAny = pstPara->ucLockType == CFG_CMFLOCK_ANY;
    *puiUnlockMode = bAny ? CFG_CMFUNLOCK_SESSION : CFG_CMFUNLOCK_HANDLE;
    return pstPara->uiHandle == stRec.usLockSsnId && (bAny || pstPara->ucLockType == stRec.stPara.ucLockType);
}

uint32_t CFG_CmfUnlockByHandle(const CFG_CMF_UNLOCK_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "UnlockByHandle");
    CFG_DEBUG("cmf unlock by handle,handleid:%u,locktype:%u,lockTrigger:0x%x", pstPara->uiHandle, pstPara->ucLockType,
              pstPara->uiLockTrigger);
    bool bFound = false, bFailed = false;
    // The end of a lock session may take other entries along: begin anew after each release.
    for (bool bAgain = true; bAgain;) {
        bAgain = bFailed = false;
        for (const CFG_DLL_DATA_NODE &stNode : Nodes(pstLocal->stSession.stCmfLock.stRunning)) {
            uint32_t uiMode = CFG_CMFUNLOCK_HELD;
            CFG_CMF_LOCK_RUNNING *pstRunning = RunningOf(stNode);
            if (pstRunning->uiUnlocking || !CFG_CmfUnlockMatchByHandle(pstPara, pstRunning, &uiMode))
                continue;
            bFound = true;
            bAgain = Release(pstRunning, uiMode, pstLocal) == CFG_OK;
            if (bAgain)
                break;
            bFailed = true;
        }
    }
    if (bFound)
        return bFailed ? CFG_ERR_UNLOCK_FAILED : CFG_OK;
    if (pstPara->ucLockType != CFG_CMFLOCK_ANY)
        CMF_Diag(pstLocal->ThisCid, CFG_INFO_CMFLOCK_NOT_FOUND,
                 "No matched cmf lock when proc unlock,bFindLock:%u,handleid:%u,locktype:%u,lockTrigger:0x%x", 0,
                 pstPara->uiHandle, pstPara->ucLockType, pstPara->uiLockTrigger);
    return CFG_INFO_CMFLOCK_NOT_FOUND;
}

// --- The lock's time ----------------------------------------------------------------------------

uint32_t CFG_StartCmfLockTimer(CFG_CMF_LOCK_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    if (pstRec->stPara.uiLockTime == 0) {
        CFG_DEBUG("cmf lock time is 0, triggerSession=%u, lockSession=%u.", pstRec->usTriggerSsnId,
                  pstRec->usLockSsnId);
        return CFG_OK;
    }
    CFG_DEBUG("cmf lock timer start, triggerSession=%u, lockSession=%u.", pstRec->usTriggerSsnId, pstRec->usLockSsnId);
    pstRec->stTimer.stPara.uiEvt = CFG_TIMER_CMF_LOCK;
    pstRec->stTimer.stPara.ullOwner = TimerOwnerOf(pstRec);
    pstRec->stTimer.uiPeriod = pstRec->stPara.uiLockTime;
    pstRec->stTimer.uiLoop = CFG_TIMER_ONCE;
    return CFG_StartTimer(&pstRec->stTimer, pstLocal);
}

uint32_t CFG_TimerCmfLock_Proc(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstPara || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "TimerCmfLock");
    for (const CFG_DLL_DATA_NODE &stNode : Nodes(pstLocal->stSession.stCmfLock.stRunning)) {
        CFG_CMF_LOCK_RUNNING *pstRunning = RunningOf(stNode);
        CFG_CMF_LOCK_REC *pstRec = pstRunning->pstRec;
        if (pstRec != TimerOwner<CFG_CMF_LOCK_REC>(pstPara))
            continue;
        CFG_DEBUG("cmf lock timeout proc, triggerSession=%u, lockSession=%u.", pstRec->usTriggerSsnId,
                  pstRec->usLockSsnId);
        CFG_StopTimer(&pstRec->stTimer, pstLocal);
        if (pstRunning->uiUnlocking)
            CFG_DEBUG("cmf lock is unlocking, triggerSession=%u, lockSession=%u.", pstRec->usTriggerSsnId,
                      pstRec->usLockSsnId);
        else if (Release(pstRunning, CFG_CMFUNLOCK_TIMEOUT, pstLocal))
            CFG_StartCmfLockTimer(pstRec, pstLocal);
        break;
    }
    return CFG_OK;
}

// --- The component's own part -------------------------------------------------------------------

uint32_t CFG_CmfLockGetLockInfoCode(uint16_t usLockSession, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_DLL_DATA_NODE &stNode : Nodes(pstLocal->stSession.stCmfLock.stRunning))
        if (RunningOf(stNode)->pstRec->usLockSsnId == usLockSession)
            return RunningOf(stNode)->pstRec->stPara.uiInfoCode;
    return 0;
}

void CFG_CmfLockCtrlCBInit(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CMF_LOCK_CB &stCb = pstLocal->stSession.stCmfLock;
    for (DLL_LIST *pstList : {&stCb.stRunning, &stCb.stHistoryFailed, &stCb.stHistoryRunning})
        PLT_ListInit(pstList);
}

void CFG_CmfLockCtrlCBDestroy(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CMF_LOCK_CB &stCb = pstLocal->stSession.stCmfLock;
    FreeHistory(&stCb.stHistoryFailed);
    FreeHistory(&stCb.stHistoryRunning);
    for (const CFG_DLL_DATA_NODE &stNode : Nodes(stCb.stRunning)) {
        CFG_StopTimer(&RunningOf(stNode)->pstRec->stTimer, pstLocal);
        FreeBlock(RunningOf(stNode)->pstRec);
    }
    FreeHistory(&stCb.stRunning);
}

uint32_t CFG_ClearCmfLockHistoryRec(void)
{
    if (!g_pstCfgThis)
        return Fail(CFG_ERR_PARA_NULLPTR, "CmfLockHistory");
    FreeHistory(&g_pstCfgThis->stSession.stCmfLock.stHistoryFailed);
    FreeHistory(&g_pstCfgThis->stSession.stCmfLock.stHistoryRunning);
    return CFG_OK;
}

void CFG_CmfLockDebugFormat(void *pvOutput, CMF_DBG_PRINT pfnPrint)
{
    if (!g_pstCfgThis || !pfnPrint)
        return;
    const CFG_CMF_LOCK_CB &stCb = g_pstCfgThis->stSession.stCmfLock;
    FormatList("\r\n\r\nThe runnning CMF lock(%u):", stCb.stRunning, true, pvOutput, pfnPrint);
    FormatList("\r\nThe history runnning CMF lock(%u):", stCb.stHistoryRunning, false, pvOutput, pfnPrint);
    FormatList("\r\nThe history failed CMF lock(%u):", stCb.stHistoryFailed, false, pvOutput, pfnPrint);
}

void CFG_CmfLockInfoFormat(void *pvOutput, CMF_DBG_PRINT pfnPrint, uint32_t uiHeader, const CFG_CMF_LOCK_REC *pstRec)
{
    if (uiHeader)
        pfnPrint(CFG_DBG_PHASE_BODY, pvOutput,
                 "\r\nReqSsnID    LockSsnId   LockVs      Type  Trigger     ReqTime                            "
                 "UnLockTime                         UnLockMode  RetCode     CurSsnLock  InfoCode    TimeOut  \r\n");
    if (!pstRec)
        return;
    char szRequest[64] = "", szUnlock[64] = "";
    CFG_FormatSystime(&pstRec->stReqTime, szRequest, g_pstCfgThis);
    CFG_FormatSystime(&pstRec->stUnlockTime, szUnlock, g_pstCfgThis);
    const CFG_CMF_LOCK_PARA &stPara = pstRec->stPara;
    pfnPrint(CFG_DBG_PHASE_BODY, pvOutput,
             "0x%08x  0x%08x  0x%08x  %-6u0x%08x  %-35s%-35s%-12u0x%08x  %-12u0x%08x  %-9u  \r\n",
             pstRec->usTriggerSsnId, pstRec->usLockSsnId, stPara.uiLockVsId, stPara.ucLockType, stPara.uiLockTrigger,
             szRequest, szUnlock, pstRec->uiUnlockMode, pstRec->uiRetCode, stPara.ucCurSsnLock, stPara.uiInfoCode,
             stPara.uiLockTime);
}
