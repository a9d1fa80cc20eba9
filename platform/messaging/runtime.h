// Starting, driving and stopping a process of the system: for the programs that host a
// component, for partners, and for tests.
//
//   PLT_CFG cfg = {.uiBoard = 1, .bManualClock = true, .bManualHa = true};
//   PLT_Start(&cfg);
//   uint32_t agent = PLT_AddPeer(151, 1, OnMessage, &context);
//   PLT_HostComp(&component);
//   ... QEB_SEND_MSG(0x80CB0101, 0, 0x0106, message, length);
//   PLT_RunUntilIdle(5000); // OnMessage has the answer
//   PLT_Advance(5000);      // five seconds later
//   PLT_Stop();
//
// The thread that starts is the loop's thread; all other functions here are called on it.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

struct PLT_CFG {
    uint32_t uiBoard;  // 1 or 2; 0: a partner's own program
    uint32_t uiRole;   // 0 active, 1 standby, 2 undecided
    bool bManualClock; // time moves only with PLT_Advance
    bool bManualHa;    // orders to the component come only from PLT_PostHa
};

// The component's three functions.
struct PLT_COMP {
    uint32_t uiPid, uiCid;
    uint32_t (*pfnConstruct)(uint32_t uiStage, uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
    uint32_t (*pfnMsgProc)(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
    uint32_t (*pfnDestruct)(CFG_LOCAL_DATA *pstLocal);
};

// Opens the board's folder (PLT_BOARD) and, when PLT_BUS names a folder, the way to the other
// processes there. 0, or -1 when that fails or the runtime has started already.
int PLT_Start(const PLT_CFG *pstCfg);
// Destructs the component, drops all messages, timers and partners, forgets PLT_Deploy. While
// PLT_Run runs, it only makes PLT_Run end; from a handler without PLT_Run it does nothing.
void PLT_Stop(void);
// Runs until PLT_Stop or SIGTERM, then stops everything. 0.
int PLT_Run(void);

// Constructs the component in its three stages: the result of the one that failed, or 0.
uint32_t PLT_HostComp(const PLT_COMP *pstComp);

// Adds an instance to the deployment list; board 0: it runs once. Logical system 0xFFFFFFFF
// takes it out of the list. Before PLT_Start or before anybody asks.
void PLT_Deploy(uint32_t uiCompType, uint32_t uiInstance, uint32_t uiBoard, uint32_t uiLsId);

// A partner in this process; the answer is its identifier. It runs once, unless the instance
// names a board: 0x201 is instance 1 on board 2. The handler gets every message for
// it, and the loop frees the message afterwards. For good: those who watch it are told so.
typedef void (*PLT_PEER_HANDLER)(DMS_MSG *pstMsg, void *pvCtx);
uint32_t PLT_AddPeer(uint32_t uiCompType, uint32_t uiInstance, PLT_PEER_HANDLER pfnHandler, void *pvCtx);
void PLT_RemovePeer(uint32_t uiCid, bool bForGood);
// Opens a connection from a partner to a component. Its messages arrive like any others, and
// what the partner sends to the target afterwards on the configuration interface takes the
// connection: the component may leave it waiting there.
// Asking again is harmless, and necessary after a refusal. Not there: PLT_CO_PEER_DOWN.
uint32_t PLT_PeerConnect(uint32_t uiPeer, uint32_t uiTarget);
// The same on the application interface, for a consumer of dynamic data.
uint32_t PLT_ConsumerConnect(uint32_t uiPeer, uint32_t uiTarget);
bool PLT_PeerIsConnected(uint32_t uiPeer, uint32_t uiTarget);

// Handles messages until none is left and no worker runs a task: 0. After uiMaxMs of real
// time it gives up: not 0, and a test has failed.
uint32_t PLT_RunUntilIdle(uint32_t uiMaxMs);
// The same for all processes on the bus together.
uint32_t PLT_RunUntilAllIdle(uint32_t uiMaxMs);
uint32_t PLT_Step(void); // handles one message: 1, or 0 when none waits
// Moves the manual clock from deadline to deadline, and handles what each one brings.
void PLT_Advance(uint32_t uiMs);

// Posts an order or a notice of the high-availability framework (ha.h) to the component, and
// asks whether, and with which result, it has answered the last one of a type.
void PLT_PostHa(uint8_t ucType, const void *pvData, uint32_t uiLen);
bool PLT_HaAnswer(uint8_t ucType, uint32_t *puiResult);
// Makes the other board the active one, as planned work does.
void PLT_HaSwitch(void);

// From how many waiting messages on flow control holds senders back (200).
void PLT_FlowLimit(uint32_t uiCid, uint32_t uiNum);

} // extern "C"
