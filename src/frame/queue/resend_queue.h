// Requests that their agent may send again: each runs once, and a resend gets the answer that
// was kept for it.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_REL_QUEUE_NUM = 5;
inline constexpr uint32_t CFG_REL_AGING_MS = 5000;
inline constexpr uint16_t CFG_REL_AGING_CYCLES = 30; // an answer nobody asked for again is dropped then
inline constexpr uint32_t CFG_REL_QUEUE_MAX = 100;   // answered requests; older ones make room

struct CFG_REL_MSG_NODE {
    DLL_NODE stNode;
    uint8_t MsgProState; // 0 in work, 1 answered
    uint8_t AcceptNum;   // resends seen
    uint16_t SsnId;      // CFG_SESSION_NONE after deletion
    uint16_t CycNum;     // ticks since the answer was last of use
    uint32_t SendID;
    uint32_t TransId; // host order; CFG_TRANS_NONE after deletion
    DMS_MSG *pstReq;  // local copies, owned
    DMS_MSG *pstRsp;  // null until answered
};

struct CFG_REL_QUEUE {
    uint8_t If;
    uint8_t SubIf;
    uint8_t TransFlag;
    uint16_t MsgType;
    DLL_LIST stMsgList; // CFG_REL_MSG_NODE, as they arrived
};

extern "C" {

uint32_t CFG_InitReliabilityQueueList(CFG_LOCAL_DATA *pstLocal, uint32_t uiNum);
uint32_t CFG_DestoryReliabilityQueueList(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DestoryReliabilityQueue(CFG_REL_QUEUE *pstQueue, CFG_LOCAL_DATA *pstLocal);

bool CFG_MsgIsNeedReliabilityProc(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

// A request arrives: *pucDuplicate 1 means that it is known and dealt with; the caller drops it.
uint32_t CFG_MsgReliabilityProcOrgReq(DMS_MSG *pstMsg, uint8_t *pucDuplicate, CFG_LOCAL_DATA *pstLocal);
// A response leaves: it is kept for resends.
uint32_t CFG_MsgReliabilityProcTerRsp(const DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_InsertReqMsg2ReliabilityQueue(const DMS_MSG *pstMsg, CFG_REL_QUEUE *pstQueue, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteMsgFromReliabilityQueue(CFG_REL_QUEUE *pstQueue, CFG_REL_MSG_NODE *pstNode,
                                           CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AgingMsgFromReliabilityQueue(CFG_REL_QUEUE *pstQueue, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_InitReliabilityQueueAgingTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopReliabilityQueueAgingTimer(CFG_LOCAL_DATA *pstLocal);

} // extern "C"
