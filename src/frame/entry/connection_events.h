// What connections report, and what becomes of the messages that waited for one.
#pragma once
#include "cfg.h"

enum CFG_REL_EVENT : uint32_t { CFG_REL_SENT = 0, CFG_REL_SEND_FAILED = 1 };

// Hears what became of a pooled message. A response that it leaves goes to the agent.
typedef uint32_t CFG_REL_ACTION_FN(uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal,
                                   DMS_MSG **ppstRsp);
struct CFG_REL_ACTION_ROW {
    uint16_t usMsgType;
    uint16_t usTransType;
    uint32_t uiEvent; // CFG_REL_EVENT
    CFG_REL_ACTION_FN *pfn;
};

extern "C" {

extern const CFG_REL_ACTION_ROW g_astCfgRelActionTbl[4];

// Called by the connection service.
void CFG_CocketAcceptNotify(void *pvUnused, const CFG_COCKET_ADDR *pstPeer, uint32_t uiPeerCid,
                            CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CocketNotify(uint32_t uiEvent, void *pvCocket, CFG_LOCAL_DATA *pstLocal);

// Send what waits for the connection's peer, as long as it takes messages, oldest first.
uint32_t CFG_REL_CfgMsgPool_SendAllByCocket(void *pvCocket, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_REL_CfgMsgQueue_SendAll(CFG_CO_MSG_QUEUE *pstQueue, void *pvCocket, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_REL_MsgHandler(DMS_MSG *pstMsg, uint32_t uiEvent, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_REL_CfgiMsgHandler(DMS_MSG *pstMsg, uint32_t uiEvent, CFG_LOCAL_DATA *pstLocal);

// Takes in one message that a CPU limit has left in its connection.
uint32_t CFG_ProcFirstCoMsg(CFG_COCKET_NODE *pstNode, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
