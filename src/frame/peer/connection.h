// Connections to the components that need one: a node for each peer address, and the messages
// that wait until a connection is there.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_COCKET_VEC_SIZE = 32;
enum CFG_COCKET_STATE : uint32_t { CFG_COCKET_CLOSED = 0, CFG_COCKET_ASKED = 1, CFG_COCKET_CONNECTED = 2 };

// The address of a component, as connections compare it.
constexpr CFG_COCKET_ADDR CocketAddr(uint8_t ucSubIntf, uint32_t uiCid)
{
    return {8, 1, ucSubIntf, 0, uiCid};
}

extern "C" {

uint32_t CFG_CoInit(uint32_t uiPid, uint32_t uiOwnCid, CFG_LOCAL_DATA *pstLocal);
void CFG_CoUnInit(CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_CreateCfgiCocketVec(CFG_LOCAL_DATA *pstLocal);
void CFG_ClearCfgiCocketVec(CFG_LOCAL_DATA *pstLocal);
void CFG_DestructCfgiCocketVec(CFG_LOCAL_DATA *pstLocal);

// The node of an address; null when there is none. The slot may be null.
CFG_COCKET_NODE *CFG_GetCfgiCocketNode(const CFG_COCKET_ADDR *pstPeer, uint32_t *puiSlot, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateCfgiCocketNode(const CFG_COCKET_ADDR *pstPeer, uint32_t uiWindow, CFG_COCKET_NODE **ppstNode,
                                  CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteCfgiCocketNode(const CFG_COCKET_ADDR *pstPeer, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_CfgiCocketConnect(uint32_t uiPeerCid, const CFG_COCKET_ADDR *pstOwn, CFG_COCKET_NODE *pstNode,
                               CFG_LOCAL_DATA *pstLocal);
// The node, asked to connect if it is not connected or being so. A new node goes when that fails.
uint32_t CFG_CfgiConnCocketGet(uint32_t uiPeerCid, const CFG_COCKET_ADDR *pstPeer, const CFG_COCKET_ADDR *pstOwn,
                               uint32_t uiWindow, CFG_COCKET_NODE **ppstNode, CFG_LOCAL_DATA *pstLocal);

// Whether a message goes over a connection, and to which address.
bool CFG_IsNeedCocket(const DMS_MSG *pstMsg);
uint32_t CFG_GetCocketAddr(const DMS_MSG *pstMsg, CFG_COCKET_ADDR *pstAddr, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CO_CanDoIdleCheck(void);

// A peer is gone for good: what waited for it is dropped.
void CFG_MsgQueue_DestructByAppCid(CFG_MSG_POOL *pstPool, uint32_t uiPeerCid, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
