// Applications report packets that an operator traces; the reports go on to the ECM component for
// the terminals. While the ECM takes no more, they wait in a cache and the applications are held back.
#pragma once
#include "cfg.h"

inline constexpr uint8_t CFG_SUBINTF_PKT_TRACE = 0x28, CFG_PKT_MSG_NOTICE = 1; // of the platform's interface
inline constexpr uint16_t CFG_PKT_TLV_NOTICE = 4;
inline constexpr uint16_t CFG_PKT_TLV_STATISTICS = 5;

// Of a session's private environment, 0 or 1: whether its terminal shows anything that it has not asked
// for (unset: it does), and debugging output (unset: it does not).
inline constexpr char CFG_ENV_TERMINAL_MONITOR[] = "LOG_TerMonitor", CFG_ENV_TERMINAL_DEBUG[] = "LOG_TerDebug";

#pragma pack(push, 1)
// Messages are a head and blocks.
struct CFG_PKT_HEAD {
    uint16_t usLenBe;
    uint8_t ucFlag, ucMsgType;
    uint32_t uiTransNoBe;
};
struct CFG_PKT_TLV {
    uint16_t usType;
    uint16_t usLen; // of the value
};
struct CFG_PKT_NOTICE {
    CFG_PKT_TLV stTlv;
    uint32_t TrcApp;
    uint32_t BrotherApp;
    uint8_t aucReserved12[12];
    uint32_t TrcHandle;
    uint32_t uiReserved28;
    uint8_t PktType; // 1 to 6
    uint8_t PktDir;  // 1 or 2
    uint16_t usReserved34;
    uint32_t PktState;
    uint32_t TrcNo;
    uint32_t PktLen; // the packet is somewhere behind
};
struct CFG_PKT_STAT_ENTRY {
    uint32_t TrcHandle;
    uint32_t PktLossNum;
};
struct CFG_PKT_STATISTICS {
    CFG_PKT_TLV stTlv;
    uint32_t TrcApp;
    uint32_t uiNum;
    CFG_PKT_STAT_ENTRY astEntry[];
};
#pragma pack(pop)
static_assert(offsetof(CFG_PKT_NOTICE, TrcHandle) == 24 && sizeof(CFG_PKT_NOTICE) == 48);
static_assert(offsetof(CFG_PKT_STATISTICS, astEntry) == 12);

struct CFG_PKT_TRC_CACHE_NODE {
    DLL_NODE stNode;
    uint32_t uiTlvIndex;  // the next to send
    uint32_t uiStatIndex; // inside it
    DMS_MSG *pstMsg;      // owned copy
};

// Whether a terminal with this filter shows the packet, whose type must be valid.
bool PassesFilter(const CFG_PKT_FILTER &stFilter, const CFG_PKT_NOTICE &stNotice);

extern "C" {

CFG_SUBIF_FN CFG_OnMsgImiMsgTypeIsPktNtf;

// From the given places on. *puiFlowCtrl 1: the rest waits, at the end of the cache or with
// uiToEnd 0 at its front.
uint32_t CFG_PktTrcNtf(uint32_t uiTlvIndex, uint32_t uiStatIndex, uint32_t uiToEnd, DMS_MSG *pstMsg,
                       CFG_LOCAL_DATA *pstLocal, uint32_t *puiFlowCtrl);
uint32_t CFG_ProcPktTrcNtf(DMS_MSG *pstMsg, CFG_PKT_NOTICE *pstNotice, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ProcPktTrcStat(uint32_t uiStatIndex, DMS_MSG *pstMsg, CFG_PKT_STATISTICS *pstStat,
                            CFG_LOCAL_DATA *pstLocal, uint32_t *puiReached);
bool CFG_IsNeedProcPktTrcNtfMsg(const CFG_PKT_NOTICE *pstNotice, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsNeedProcPktTrcStatMsg(const CFG_PKT_STAT_ENTRY *pstEntry, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsDebugging(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendPktTraceNtf2ECM(DMS_MSG *pstMsg, const CFG_PKT_TLV *pstTlv, CFG_LOCAL_DATA *pstLocal);

// The cache and its flow control.
uint32_t CFG_CachePkgTrcData(uint32_t uiTlvIndex, uint32_t uiStatIndex, uint32_t uiToEnd, DMS_MSG *pstMsg,
                             CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreatePkgTrcFlowCtrlTask(CFG_LOCAL_DATA *pstLocal);
void CFG_DestroyPkgTrcFlowCtrlTask(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PkgTrcCtrlFlowProc(uint32_t uiEvent, void *pvOwner, CFG_LOCAL_DATA *pstLocal); // a CFG_CTRLFLOW_FN
uint32_t CFG_PktTrcNtfOnFcRelease(CFG_LOCAL_DATA *pstLocal);
void CFG_FreePkgTrcCB(CFG_LOCAL_DATA *pstLocal); // all of it

} // extern "C"
