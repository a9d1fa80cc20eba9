#include "debug/trace/packet_trace.h"

#include <algorithm>

#include "backup/backup_cb.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/peer/flow_control.h"
#include "frame/peer/peer_selection.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t FIRST_TLV = 8, SELECT_AS = 6, ECM_QUEUE = 4, FLOW_MS = 180000;
constexpr uint8_t FLAG_PASSED_ON = 0x04;
constexpr uint8_t TO_TERMINAL = 1, TO_FILE = 1;

static_assert(sizeof(CFG_PKT_HEAD) == FIRST_TLV);

// A local copy that frees itself.
class Copy
{
public:
    Copy(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
        : pstLocal(pstLocal), pstCopy(CFG_CopyCommMsg(pstMsg, pstLocal))
    {
    }
    ~Copy()
    {
        if (pstCopy)
            CFG_FreeCommMsg(pstCopy, pstLocal);
    }
    Copy(const Copy &) = delete;
    Copy &operator=(const Copy &) = delete;
    DMS_MSG *Get() const { return pstCopy; }

private:
    CFG_LOCAL_DATA *pstLocal;
    DMS_MSG *pstCopy;
};

// The blocks of a message, as far as they lie inside it.
class Blocks
{
public:
    explicit Blocks(DMS_MSG *pstMsg)
        : pucMsg(reinterpret_cast<uint8_t *>(pstMsg)),
          uiEnd(std::min<uint32_t>(__builtin_bswap16(pstMsg->usLenBe), CFG_CommMsgLenGet(pstMsg)))
    {
    }
    // Null at the end, and at a block that reaches beyond it.
    CFG_PKT_TLV *Next()
    {
        if (uiAt + sizeof(CFG_PKT_TLV) > uiEnd)
            return nullptr;
        auto *pstTlv = reinterpret_cast<CFG_PKT_TLV *>(pucMsg + uiAt);
        const uint32_t uiSize = sizeof(CFG_PKT_TLV) + pstTlv->usLen;
        if (uiAt + uiSize > uiEnd) {
            Fail(CFG_ERR_COMPMSG_INVALID, "PktTrcBlock");
            return nullptr;
        }
        uiAt += uiSize;
        return pstTlv;
    }

private:
    uint8_t *pucMsg;
    uint32_t uiEnd, uiAt = FIRST_TLV;
};

uint32_t ProcessBlock(DMS_MSG *pstMsg, CFG_PKT_TLV *pstTlv, uint32_t uiStatIndex, CFG_LOCAL_DATA *pstLocal,
                      uint32_t *puiReached)
{
    if (pstTlv->usType == CFG_PKT_TLV_STATISTICS)
        return CFG_ProcPktTrcStat(uiStatIndex, pstMsg, reinterpret_cast<CFG_PKT_STATISTICS *>(pstTlv), pstLocal,
                                  puiReached);
    if (pstTlv->usType == CFG_PKT_TLV_NOTICE)
        return CFG_ProcPktTrcNtf(pstMsg, reinterpret_cast<CFG_PKT_NOTICE *>(pstTlv), pstLocal);
    CFG_DEBUG("[PKT-TRACE] Pkt trace message block info, receive an invalid message with type");
    return Fail(CFG_ERR_COMPMSG_UNKNOWN, "pusTLVType");
}

void DropCacheNode(CFG_PKT_TRC_CACHE_NODE *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    PLT_ListRemove(&pstLocal->stDebug.stPktCacheList, &pstNode->stNode);
    CFG_FreeCommMsg(pstNode->pstMsg, pstLocal);
    FreeBlock(pstNode);
}

void LiftThrottle(CFG_LOCAL_DATA *pstLocal)
{
    CFG_ResumeFlowCtrlAdjustComp(&pstLocal->stCtrlFlow.stAdjustList, pstLocal);
}

} // namespace

bool PassesFilter(const CFG_PKT_FILTER &stFilter, const CFG_PKT_NOTICE &stNotice)
{
    const uint8_t aucTypes[] = {stFilter.ucType1, stFilter.ucType2, stFilter.ucType3,
                                stFilter.ucType4, stFilter.ucType5, stFilter.ucType6};
    if (aucTypes[stNotice.PktType - 1] != 1)
        return false;
    return stNotice.PktDir == 1 ? stFilter.ucDir1 == 1 : stNotice.PktDir != 2 || stFilter.ucDir2 == 1;
}

uint32_t CFG_OnMsgImiMsgTypeIsPktNtf(uint32_t, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t SESSION_AT = 22;
    uint32_t &uiEcmPid = pstLocal->stDebug.uiPktEcmPid;
    if (uiEcmPid == 0) {
        uint16_t usSessionId = 0;
        if (CFG_CommMsgLenGet(pstMsg) >= SESSION_AT + sizeof(usSessionId))
            memcpy(&usSessionId, reinterpret_cast<const uint8_t *>(pstMsg) + SESSION_AT, sizeof(usSessionId));
        uiEcmPid = CFG_ECMSLT_Select(usSessionId, SELECT_AS, pstLocal);
    }
    uint32_t uiFlowCtrl = 0;
    const uint32_t uiRet = pstLocal->stDebug.pstPktFlowTask ? CFG_CachePkgTrcData(0, 0, 1, pstMsg, pstLocal)
                                                            : CFG_PktTrcNtf(0, 0, 1, pstMsg, pstLocal, &uiFlowCtrl);
    if (uiRet) {
        Fail(uiRet, "hEcmPid");
        CFG_FreePkgTrcCB(pstLocal);
    }
    return uiRet;
}

uint32_t CFG_PktTrcNtf(uint32_t uiTlvIndex, uint32_t uiStatIndex, uint32_t uiToEnd, DMS_MSG *pstMsg,
                       CFG_LOCAL_DATA *pstLocal, uint32_t *puiFlowCtrl)
{
    if (!pstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "PktTrcNtf");
    if (pstLocal->stBackupCb.HaRole == CFG_HA_ROLE_STANDBY) {
        CFG_DEBUG("[PKT-TRACE] Slave CFG component receive a packet trace message.\r\n");
        return Fail(CFG_ERR_COMPMSG_UNKNOWN, "GET_HA_IDENTI");
    }
    CFG_DEBUG("[PKT-TRACE] CFG component receive a packet trace message, CurPkgTrcNo=0x%x, CurPktTrcStatNo=0x%x\r\n.",
              uiTlvIndex, uiStatIndex);
    const Copy copy(pstMsg, pstLocal);
    if (!copy.Get()) {
        CFG_FreePkgTrcCB(pstLocal);
        return Fail(CFG_ERR_MALLOC_FAILED, "PktTrcNtf");
    }
    uint32_t uiRet = CFG_OK;
    Blocks blocks(copy.Get());
    for (uint32_t uiIndex = 0; CFG_PKT_TLV *pstTlv = blocks.Next(); ++uiIndex) {
        if (uiIndex < uiTlvIndex)
            continue;
        uint32_t uiReached = 0;
        uiRet = ProcessBlock(copy.Get(), pstTlv, uiIndex == uiTlvIndex ? uiStatIndex : 0, pstLocal, &uiReached);
        if (uiRet == CFG_ERR_MSG_CTRLFLOW) {
            *puiFlowCtrl = 1;
            return CFG_CachePkgTrcData(uiIndex, uiReached, uiToEnd, copy.Get(), pstLocal);
        }
    }
    return uiRet;
}

uint32_t CFG_ProcPktTrcNtf(DMS_MSG *pstMsg, CFG_PKT_NOTICE *pstNotice, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_PKT_NOTICE &stNotice = *pstNotice;
    if (stNotice.stTlv.usLen + sizeof(CFG_PKT_TLV) < sizeof(stNotice))
        return Fail(CFG_ERR_COMPMSG_INVALID, "PktTrcNtf");
    CFG_DEBUG("[PKT-TRACE] Pkt trace message block info, TrcApp: 0x%08x, BrotherApp: 0x%08x, TrcHandle: %2u, TrcNo: "
              "%4u, PktType: %2u, PktLen: %4u, PktDir: %1u, PktState: %2u \r\n",
              stNotice.TrcApp, stNotice.BrotherApp, stNotice.TrcHandle, stNotice.TrcNo, stNotice.PktType,
              stNotice.PktLen, stNotice.PktDir, stNotice.PktState);
    if (!CFG_IsNeedProcPktTrcNtfMsg(pstNotice, pstLocal))
        return CFG_OK;
    const uint32_t uiRet = CFG_SendPktTraceNtf2ECM(pstMsg, &pstNotice->stTlv, pstLocal);
    return uiRet && uiRet != CFG_ERR_MSG_CTRLFLOW ? Fail(uiRet, "bIsValidPkt") : uiRet;
}

uint32_t CFG_ProcPktTrcStat(uint32_t uiStatIndex, DMS_MSG *pstMsg, CFG_PKT_STATISTICS *pstStat,
                            CFG_LOCAL_DATA *pstLocal, uint32_t *puiReached)
{
    struct __attribute__((packed)) {
        CFG_PKT_TLV stTlv;
        uint32_t TrcApp, uiNum;
        CFG_PKT_STAT_ENTRY stEntry;
    } stOne;
    static_assert(sizeof(stOne) == 20);
    const uint32_t uiSize = sizeof(CFG_PKT_TLV) + pstStat->stTlv.usLen;
    if (uiSize < sizeof(*pstStat) || pstStat->uiNum > (uiSize - sizeof(*pstStat)) / sizeof(CFG_PKT_STAT_ENTRY))
        return Fail(CFG_ERR_COMPMSG_INVALID, "PktTrcStat");
    uint32_t uiRet = CFG_OK;
    for (uint32_t n = 0; n < pstStat->uiNum; ++n) {
        const CFG_PKT_STAT_ENTRY stEntry = pstStat->astEntry[n];
        CFG_DEBUG("[PKT-TRACE] Pkt trace message block info, TrcApp: 0x%08x, No: %2u, TrcHandle: %2u, PktLossNum: %u "
                  "\r\n",
                  pstStat->TrcApp, n, stEntry.TrcHandle, stEntry.PktLossNum);
        if (n < uiStatIndex)
            continue;
        *puiReached = n;
        if (!CFG_IsNeedProcPktTrcStatMsg(&stEntry, pstLocal))
            continue;
        // Each entry goes alone; the block itself stays whole, to go on with it after flow control.
        stOne = {{CFG_PKT_TLV_STATISTICS, sizeof(stOne) - sizeof(CFG_PKT_TLV)}, pstStat->TrcApp, 1, stEntry};
        uiRet = CFG_SendPktTraceNtf2ECM(pstMsg, &stOne.stTlv, pstLocal);
        if (uiRet == CFG_ERR_MSG_CTRLFLOW)
            return uiRet;
        if (uiRet)
            Fail(uiRet, "bIsValidPkt");
    }
    return uiRet;
}

bool CFG_IsNeedProcPktTrcNtfMsg(const CFG_PKT_NOTICE *pstNotice, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiHandle = pstNotice->TrcHandle;
    CFG_PKT_OUTCTRL stCtrl{};
    CFG_PKT_FILTER stFilter{};
    CFG_PKT_HANDLE stHandle{};
    if (pstNotice->PktType < 1 || pstNotice->PktType > 6) {
        CFG_DEBUG("[PKT-TRACE] The packet trace block was invalid with type, type %u \r\n", pstNotice->PktType);
        Fail(CFG_ERR_COMPMSG_UNKNOWN, "VALID_TYPE");
        return false;
    }
    if (CFG_PktGetTrcOutCtrl(uiHandle, &stCtrl, pstLocal)) {
        CFG_DEBUG("[PKT-TRACE] The packet trace block was invalid with out ctrl, handle %u \r\n", uiHandle);
        return false;
    }
    if (stCtrl.ucFileType == TO_FILE && stCtrl.acOutputFile[0])
        return true;
    if (stCtrl.ucTerminalType != TO_TERMINAL) {
        CFG_DEBUG("[PKT-TRACE] The packet trace block was invalid without output target, Handle %u, TerminalType %u, "
                  "FileType %u, OutputFile %.128s \r\n",
                  uiHandle, stCtrl.ucTerminalType, stCtrl.ucFileType, stCtrl.acOutputFile);
        return false;
    }
    if (uint32_t uiRet = CFG_PktGetTrcOutFilter(uiHandle, &stFilter, pstLocal)) {
        CFG_DEBUG("[PKT-TRACE] The packet trace block was invalid with out filter, handle %u \r\n", uiHandle);
        Fail(uiRet, "PktGetTrc");
        return false;
    }
    if (uint32_t uiRet = CFG_PktGetTrcHandle(uiHandle, &stHandle, pstLocal)) {
        CFG_DEBUG("[PKT-TRACE] The packet trace block was invalid with handle %u \r\n", uiHandle);
        Fail(uiRet, "PktGetTrc");
        return false;
    }
    if (stHandle.uiNeedDebugging == 1 && !CFG_IsDebugging(stFilter.usSessionId, pstLocal))
        return false;
    if (!PassesFilter(stFilter, *pstNotice)) {
        CFG_DEBUG("[PKT-TRACE] The packet trace block was filtered, type %u, Direction %u, handle %u \r\n",
                  pstNotice->PktType, pstNotice->PktDir, uiHandle);
        return false;
    }
    return true;
}

bool CFG_IsNeedProcPktTrcStatMsg(const CFG_PKT_STAT_ENTRY *pstEntry, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiHandle = pstEntry->TrcHandle;
    CFG_PKT_OUTCTRL stCtrl{};
    if (uint32_t uiRet = CFG_PktGetTrcOutCtrl(uiHandle, &stCtrl, pstLocal)) {
        CFG_DEBUG("[PKT-TRACE] The packet trace stat block was invalid with handle, handle %u \r\n", uiHandle);
        Fail(uiRet, "PktGetTrc");
        return false;
    }
    if (stCtrl.ucTerminalType != 0 || stCtrl.ucFileType > TO_FILE ||
        (stCtrl.ucFileType == TO_FILE && stCtrl.acOutputFile[0]))
        return true;
    CFG_DEBUG("[PKT-TRACE] The packet trace stat block have no output target, handle %u \r\n", uiHandle);
    return false;
}

bool CFG_IsDebugging(uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    uint32_t uiValue = 0, uiLen = sizeof(uiValue);
    if (!DEP_SessionGetPrivateEnvValue(usSessionId, CFG_ENV_TERMINAL_MONITOR, &uiValue, &uiLen) && uiValue == 0) {
        CFG_DEBUG("[PKT-TRACE] Current terminal monitor is off, sessionid %u\r\n", usSessionId);
        return false;
    }
    uiValue = 0;
    uiLen = sizeof(uiValue);
    if (DEP_SessionGetPrivateEnvValue(usSessionId, CFG_ENV_TERMINAL_DEBUG, &uiValue, &uiLen) || uiValue == 0) {
        CFG_DEBUG("[PKT-TRACE] Current terminal debugging is off, sessionid %u\r\n", usSessionId);
        return false;
    }
    return true;
}

uint32_t CFG_SendPktTraceNtf2ECM(DMS_MSG *pstMsg, const CFG_PKT_TLV *pstTlv, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiEcmPid = pstLocal->stDebug.uiPktEcmPid;
    const uint32_t uiBlockSize = sizeof(*pstTlv) + pstTlv->usLen, uiLen = FIRST_TLV + uiBlockSize;
    DMS_MSG *pstSend = CFG_MsgFlowCtrlAlloc(pstLocal->ThisPid, uiEcmPid, uiLen);
    if (!pstSend) {
        CFG_DEBUG("[PKT-TRACE] CFG_ProcPktTrcNtf occurrs flowctrl");
        return CFG_ERR_MSG_CTRLFLOW;
    }
    uint32_t uiTransNo = 0;
    CFG_AllocMsgTransID(pstLocal, &uiTransNo);
    const CFG_PKT_HEAD stHead{__builtin_bswap16(static_cast<uint16_t>(uiLen)),
                              static_cast<uint8_t>(pstMsg->ucFlag & FLAG_PASSED_ON), pstMsg->ucMsgType,
                              __builtin_bswap32(uiTransNo)};
    memcpy(pstSend, &stHead, sizeof(stHead));
    memcpy(reinterpret_cast<uint8_t *>(pstSend) + FIRST_TLV, pstTlv, uiBlockSize);
    const uint32_t uiRet = QEB_SEND_MSG(uiEcmPid, ECM_QUEUE, CFG_CommMsgRecvIIDGet(pstMsg), pstSend, uiLen);
    if (uiRet)
        Fail(uiRet, "SEND_MSG");
    CFG_DEBUG("[PKT-TRACE] CFG send pkgtrc message to ecm.");
    return uiRet;
}

// ---- While the ECM takes no more

uint32_t CFG_CachePkgTrcData(uint32_t uiTlvIndex, uint32_t uiStatIndex, uint32_t uiToEnd, DMS_MSG *pstMsg,
                             CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CachePkgTrc");
    if (uint32_t uiRet = CFG_CreatePkgTrcFlowCtrlTask(pstLocal)) {
        CFG_DEBUG("file=[%s] line=[%d] retcode=[0x%x] \r\n", __FILE__, __LINE__, uiRet);
        return Fail(uiRet, "CreatePkg");
    }
    auto *pstNode = NewBlock<CFG_PKT_TRC_CACHE_NODE>(pstLocal);
    DMS_MSG *pstCopy = pstNode ? CFG_CopyCommMsg(pstMsg, pstLocal) : nullptr;
    if (!pstCopy) {
        FreeBlock(pstNode);
        CFG_DestroyPkgTrcFlowCtrlTask(pstLocal);
        return Fail(CFG_ERR_MALLOC_FAILED, "CachePkgTrc");
    }
    pstNode->uiTlvIndex = uiTlvIndex;
    pstNode->uiStatIndex = uiStatIndex;
    pstNode->pstMsg = pstCopy;
    if (uiToEnd)
        PLT_ListAddTail(&pstLocal->stDebug.stPktCacheList, &pstNode->stNode);
    else
        PLT_ListAddHead(&pstLocal->stDebug.stPktCacheList, &pstNode->stNode);
    CFG_AdjustFlowCtrlComp(CFG_CommMsgSendIdGet(pstMsg), CFG_FLOWADJUST_THROTTLE, &pstLocal->stCtrlFlow.stAdjustList,
                           pstLocal);
    CFG_DEBUG("[PKT-TRACE]Cache a pkgtrc, NextPkgTrcNo=0x%x, NextPktTrcStatNo=0x%x", uiTlvIndex, uiStatIndex);
    return CFG_OK;
}

uint32_t CFG_CreatePkgTrcFlowCtrlTask(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CTRLFLOW_TASK *&pstTask = pstLocal->stDebug.pstPktFlowTask;
    if (pstTask) {
        CFG_DEBUG("[PKT-TRACE] Flowctrl task has been created.");
        return CFG_OK;
    }
    pstTask = CFG_CreateFlowCtrlTask(CFG_CTRLFLOW_PKTTRC, pstLocal->stDebug.uiPktEcmPid, nullptr, FLOW_MS, pstLocal);
    if (!pstTask)
        return Fail(CFG_ERR_CREATE_FCTASK_FAILED, "pstCtrlFlowTask");
    CFG_DEBUG("[PKT-TRACE] Create a flowctrl task.");
    return CFG_OK;
}

void CFG_DestroyPkgTrcFlowCtrlTask(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CTRLFLOW_TASK *&pstTask = pstLocal->stDebug.pstPktFlowTask;
    if (!pstTask)
        return;
    CFG_DestroyCtrlFlowTask(pstTask, pstLocal);
    pstTask = nullptr;
    CFG_DEBUG("[PKT-TRACE]Destroy pkgtrc flowctrl task.");
}

uint32_t CFG_PkgTrcCtrlFlowProc(uint32_t uiEvent, void *, CFG_LOCAL_DATA *pstLocal)
{
    if (uiEvent == CFG_CTRLFLOW_TIMEOUT) {
        CFG_FreePkgTrcCB(pstLocal);
        return Fail(CFG_ERR_MSG_FLOWCTRL_TIMEOUT, "PkgTrcFlowCtrlTimeout");
    }
    const uint32_t uiRet = uiEvent == CFG_CTRLFLOW_RELEASED ? CFG_PktTrcNtfOnFcRelease(pstLocal) : CFG_OK;
    if (uiRet) {
        Fail(uiRet, "PktTrcNtf");
        CFG_FreePkgTrcCB(pstLocal);
    }
    return uiRet;
}

uint32_t CFG_PktTrcNtfOnFcRelease(CFG_LOCAL_DATA *pstLocal)
{
    const DLL_LIST &stCache = pstLocal->stDebug.stPktCacheList;
    CFG_DEBUG("[PKT-TRACE]Flowctrl is released, %u notifications wait.", stCache.uiCount);
    CFG_DestroyPkgTrcFlowCtrlTask(pstLocal);
    uint32_t uiHandles = 0, *puiHandles = nullptr;
    if (uint32_t uiRet = CFG_PktGetAllTrcHandle(&uiHandles, &puiHandles, pstLocal))
        return Fail(uiRet, "PktGetAllTrc");
    FreeBlock(puiHandles);
    while (auto *pstNode = ListHead<CFG_PKT_TRC_CACHE_NODE>(stCache)) {
        // The node goes first: what is left of its message takes its place.
        PLT_ListRemove(&pstLocal->stDebug.stPktCacheList, &pstNode->stNode);
        uint32_t uiFlowCtrl = 0, uiRet = CFG_OK;
        if (uiHandles)
            uiRet = CFG_PktTrcNtf(pstNode->uiTlvIndex, pstNode->uiStatIndex, 0, pstNode->pstMsg, pstLocal, &uiFlowCtrl);
        CFG_FreeCommMsg(pstNode->pstMsg, pstLocal);
        FreeBlock(pstNode);
        if (uiRet)
            return Fail(uiRet, "CFG_PktTrcNtf");
        if (uiFlowCtrl) {
            CFG_DEBUG("[PKT-TRACE] flowctrl again.");
            return CFG_OK;
        }
    }
    LiftThrottle(pstLocal);
    return CFG_OK;
}

void CFG_FreePkgTrcCB(CFG_LOCAL_DATA *pstLocal)
{
    while (auto *pstNode = ListHead<CFG_PKT_TRC_CACHE_NODE>(pstLocal->stDebug.stPktCacheList))
        DropCacheNode(pstNode, pstLocal);
    CFG_DestroyPkgTrcFlowCtrlTask(pstLocal);
    LiftThrottle(pstLocal);
}
