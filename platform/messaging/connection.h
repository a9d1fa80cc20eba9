// Connections: messages between two components that are held back while the receiver is busy,
// and the news that a connection has come up or gone.
//
// Events always come from the loop, never from inside the call that causes them. One side
// connects, the other side's accept callback accepts; then each side hears "connected" once,
// also when both connected at the same moment. Who does not accept refuses.
#pragma once
#include <cstdint>
#include <cstdio>

#include "platform/forward.h"

enum PLT_CO_EVENT : uint32_t { PLT_CO_CONNECTED, PLT_CO_CAN_SEND, PLT_CO_DATA, PLT_CO_CLOSED };

inline constexpr uint32_t PLT_CO_NOT_MINE = 0x00800401;  // CO_MsgProc: not a message of a connection
inline constexpr uint32_t PLT_CO_PEER_DOWN = 0x00800407; // the peer is not there or refuses
inline constexpr uint32_t PLT_CO_PEER_CLOSED = 0x00800408;
inline constexpr uint32_t PLT_CO_NOTHING = 0x00800409; // CO_MsgRecv: nothing waits
inline constexpr uint32_t PLT_CO_BUSY = 0x0080040E;    // the connection cannot take the message now

extern "C" {

// Compared byte for byte; keep it as given. Length 8; 0 marks an empty address.
struct CFG_COCKET_ADDR {
    uint32_t uiLen;
    uint8_t ucIntf, ucSubIntf;
    uint16_t usRes;
    uint32_t uiCid;
};
static_assert(sizeof(CFG_COCKET_ADDR) == 12);
// The component's own record of a connection. The service writes only the handle.
struct CFG_COCKET_NODE {
    void *pvCocket;
    uint32_t uiState, uiAccepted; // state 0 closed, 1 asked or accepted, 2 connected
};
struct __attribute__((packed)) CO_INIT_PARA {
    uint32_t uiCompHandle;
    void *pvMem;
    uint32_t uiOwnCid;
    CFG_LOCAL_DATA *pstLocal;
    uint32_t uiMaxResend, uiIdleMs; // not used: the transport loses nothing and sees a hang-up at once
    uint32_t (*pfnGetAddr)(const DMS_MSG *, CFG_COCKET_ADDR *, CFG_LOCAL_DATA *pstLocal);
    uint32_t (*pfnNotify)(uint32_t uiEvt, void *pvCocket, CFG_LOCAL_DATA *pstLocal); // PLT_CO_EVENT
    void (*pfnAccept)(void *pvUnused, const CFG_COCKET_ADDR *pstPeer, uint32_t uiPeerCid, CFG_LOCAL_DATA *pstLocal);
    void *pvNone;
    uint32_t (*pfnCanIdleCheck)(void); // never called
};
static_assert(sizeof(CO_INIT_PARA) == 72);

// One instance for each component. At its end all its connections close, without events here.
uint32_t CO_Init(const CO_INIT_PARA *pstPara, void **ppvInst);
void CO_UnInit(void *pvInst);

// Every incoming message is offered here first. PLT_CO_NOT_MINE: it is a plain one, or data
// that no connection is known for; the caller handles it. Else it is done. Each message of
// data raises event 2 once; what its callback does not receive stays in the connection.
uint32_t CO_MsgProc(void *pvInst, DMS_MSG *pstMsg);

// A closed connection for a peer address. The window is how many messages the peer may have
// that it has not yet received. Free closes it and drops what waits in it.
uint32_t CO_CocketCreate(void *pvInst, const CFG_COCKET_ADDR *pstPeer, uint32_t uiWindow, void **ppvCocket);
void CO_CocketFree(void *pvInst, void **ppvCocket);

// Asks the peer. Not there: PLT_CO_PEER_DOWN at once. Already asked or connected: 0.
uint32_t CO_CocketConnect(void *pvInst, void *pvCocket, const CFG_COCKET_ADDR *pstOwn, uint32_t uiPeerCid);
// Inside the accept callback: takes the request that is being offered, also with a connection
// that has asked the peer itself. Elsewhere: PLT_ERR_ARGUMENT.
uint32_t CO_CocketAccept(void *pvInst, void *pvCocket);

// 1: the next send will not be refused as busy.
uint32_t CO_CocketCanSend(const void *pvCocket);
// PLT_CO_BUSY: the message stays the caller's, unchanged. After every other result it is the
// platform's. The out value, which may be null, gets the number of messages in the window.
uint32_t CO_KalvoMsgSend(void *pvInst, void *pvCocket, DMS_MSG *pstMsg, uint32_t *puiOut);

// The oldest message that waits, freed by the caller; none: PLT_CO_NOTHING and null.
uint32_t CO_MsgRecv(void *pvInst, void *pvCocket, DMS_MSG **ppstBlock);
// A message like any other from what was received: from the peer, to uiOwnCid.
DMS_MSG *CO_KalvoMsgCreateByCoMsg(const DMS_MSG *pstBlock, uint32_t uiOwnCid);

uint32_t CO_CocketGetPeerCid(const void *pvCocket);
void CO_CocketGetAddr(const void *pvCocket, CFG_COCKET_ADDR *pstPeer, CFG_COCKET_ADDR *pstOwn);
uint32_t CO_CocketGetCloseReason(const void *pvCocket);
void CO_CocketSetAckOptimizeFlag(void *pvCocket, uint32_t uiFlag); // kept only: there are no acknowledgements

// Switch the list of connections on and off.
void COCKET_DBG_RegisteDebugInfo(CFG_LOCAL_DATA *pstLocal);
void COCKET_DBG_UnRegisteDebugInfo(CFG_LOCAL_DATA *pstLocal);
void PLT_DumpConns(FILE *pFile);

// A health record of a connection that reached its limit, handed to the handler that the
// component registered for this pair of partners; another pair: PLT_ERR_ARGUMENT.
struct CO_LIMIT_REC {
    uint32_t uiLen;
    uint8_t ucIntf, ucSubIntf;
    uint16_t usRes;
    uint32_t auiRes[2];
    uint32_t uiLocalCid, uiPeerCid;
};
uint32_t COCKET_PADS_InsertOneCocketLimitRec(const CO_LIMIT_REC *pstRec, uint32_t uiMaxResend, uint32_t uiCurResend,
                                             CFG_LOCAL_DATA *pstLocal);

} // extern "C"
