/*
 * Keeps one node per partner address in a table and ties each node to a connection of the CO
 * library. CFG_CfgiConnCocketGet is the way in: it looks the partner up, creates a node if there
 * is none, and asks for a connection where none is open or under way. The library calls back to
 * learn which messages need a connection and what their address is. The library instance, the
 * table and the message pool are built in that order and taken down in reverse, because freeing a
 * node needs the instance.
 */
#include "frame/peer/connection.h"

#include <cstring>
#include <span>

#include "debug/alarm/health_record.h"
#include "frame/entry/connection_events.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t MAX_RESEND = 60;
constexpr uint32_t IDLE_MS = 20000;
constexpr uint32_t VECTOR_FULL = 0xFFFFFFFF;
constexpr uint8_t APP_TYPE_SUBSCRIBE = 15; // dynamic data: subscribe, query and distribute
constexpr uint8_t APP_TYPE_DISTRIBUTE = 17;

// All slots of the table; deleted nodes leave an empty one.
std::span<void *> Slots(const CFG_LOCAL_DATA *pstLocal)
{
    // Without a table the span is empty, so loops over it simply do nothing. Entries may be null
    // and must be tested.
    VEC_VECTOR *pstVec = pstLocal->pstCocketVec;
    return pstVec ? std::span(pstVec->ppvIndex, pstVec->uiActive) : std::span<void *>();
}

void FreeNode(CFG_COCKET_NODE *pstNode, CFG_LOCAL_DATA *pstLocal)
{
    // The connection goes first, since its handle is stored in the node. The caller must already
    // have taken the node out of the table.
    CO_CocketFree(pstLocal->pvCoInst, &pstNode->pvCocket);
    FreeBlock(pstNode);
}

} // namespace

uint32_t CFG_CoInit(uint32_t, uint32_t uiOwnCid, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CoInit");
    CO_INIT_PARA stPara = {.uiCompHandle = pstLocal->CompHandle,
                           .pvMem = pstLocal->stHead.pvMem,
                           .uiOwnCid = uiOwnCid,
                           .pstLocal = pstLocal,
                           .uiMaxResend = MAX_RESEND,
                           .uiIdleMs = IDLE_MS,
                           .pfnGetAddr = CFG_GetCocketAddr,
                           .pfnNotify = CFG_CocketNotify,
                           .pfnAccept = CFG_CocketAcceptNotify,
                           .pvNone = nullptr,
                           .pfnCanIdleCheck = CFG_CO_CanDoIdleCheck};
    // A failure from here on returns without undoing the earlier steps. CFG_CoUnInit tests both
    // the instance and the table before it frees them.
    if (uint32_t uiRet = CO_Init(&stPara, &pstLocal->pvCoInst))
        return Fail(uiRet, "CO_Init");
    COCKET_DBG_RegisteDebugInfo(pstLocal);
    COCKET_PADS_RegisterPadsInfo(pstLocal);
    if (uint32_t uiRet = CFG_CreateCfgiCocketVec(pstLocal))
        return Fail(uiRet, "CreateCocketVec");
    return CFG_MsgPool_Construct(&pstLocal->stMsgPool, pstLocal);
}

void CFG_CoUnInit(CFG_LOCAL_DATA *pstLocal)
{
    CFG_MsgPool_Destruct(&pstLocal->stMsgPool, pstLocal);
    CFG_DestructCfgiCocketVec(pstLocal);
    if (pstLocal->pvCoInst)
        CO_UnInit(pstLocal->pvCoInst);
    pstLocal->pvCoInst = nullptr;
    COCKET_DBG_UnRegisteDebugInfo(pstLocal);
    COCKET_PADS_UnRegisterPadsInfo(pstLocal);
}

uint32_t CFG_CreateCfgiCocketVec(CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->pstCocketVec = VEC_VectorInit_F(CFG_COCKET_VEC_SIZE, __FILE__, __LINE__);
    return pstLocal->pstCocketVec ? CFG_OK : Fail(CFG_ERR_MALLOC_FAILED, "pstCocketVec");
}

void CFG_ClearCfgiCocketVec(CFG_LOCAL_DATA *pstLocal)
{
    for (uint32_t uiSlot = 0; uiSlot < Slots(pstLocal).size(); ++uiSlot)
        if (void *pvNode = VEC_VectorGetUnset(pstLocal->pstCocketVec, uiSlot))
            FreeNode(static_cast<CFG_COCKET_NODE *>(pvNode), pstLocal);
}

void CFG_DestructCfgiCocketVec(CFG_LOCAL_DATA *pstLocal)
{
    CFG_ClearCfgiCocketVec(pstLocal);
    if (pstLocal->pstCocketVec)
        VEC_VectorFree_F(pstLocal->pstCocketVec, __FILE__, __LINE__);
    pstLocal->pstCocketVec = nullptr;
}

CFG_COCKET_NODE *CFG_GetCfgiCocketNode(const CFG_COCKET_ADDR *pstPeer, uint32_t *puiSlot, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal->pstCocketVec) {
        Fail(CFG_ERR_PARA_NULLPTR, "pstCfgiCocketVec");
        return nullptr;
    }
    uint32_t uiSlot = 0;
    for (void *pvNode : Slots(pstLocal)) {
        auto *pstNode = static_cast<CFG_COCKET_NODE *>(pvNode);
        // Zeroed because the comparison covers the whole structure, unused bytes included. The
        // address passed in must be built equally completely, or equal partners will not match.
        CFG_COCKET_ADDR stPeer{}, stOwn{};
        if (pstNode && pstNode->pvCocket) {
            CO_CocketGetAddr(pstNode->pvCocket, &stPeer, &stOwn);
            if (memcmp(&stPeer, pstPeer, sizeof(stPeer)) == 0) {
                if (puiSlot)
                    *puiSlot = uiSlot;
                return pstNode;
            }
        }
        // Empty slots are counted too, so that the number is the node's true index in the vector.
        // It is handed out only when a node is found.
        ++uiSlot;
    }
    return nullptr;
}

uint32_t CFG_CreateCfgiCocketNode(const CFG_COCKET_ADDR *pstPeer, uint32_t uiWindow, CFG_COCKET_NODE **ppstNode,
                                  CFG_LOCAL_DATA *pstLocal)
{
    // Frees the node on every early return, but not the connection inside it, which is why the
    // failure path below frees that itself. There is no check for a node with the same address:
    // the caller looks first.
    Block<CFG_COCKET_NODE> node(NewBlock<CFG_COCKET_NODE>(pstLocal));
    if (!node)
        return Fail(CFG_ERR_MALLOC_FAILED, "CocketNode");
    if (uint32_t uiRet = CO_CocketCreate(pstLocal->pvCoInst, pstPeer, uiWindow, &node->pvCocket))
        return Fail(uiRet, "CocketCreate");
    if (!pstLocal->pstCocketVec || VEC_VectorSet(pstLocal->pstCocketVec, node.get()) == VECTOR_FULL) {
        CO_CocketFree(pstLocal->pvCoInst, &node->pvCocket);
        return Fail(CFG_ERR_BASE, "VectorSet");
    }
    *ppstNode = node.release();
    return CFG_OK;
}

void CFG_DeleteCfgiCocketNode(const CFG_COCKET_ADDR *pstPeer, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiSlot = 0;
    CFG_COCKET_NODE *pstNode = CFG_GetCfgiCocketNode(pstPeer, &uiSlot, pstLocal);
    if (!pstNode) {
        Fail(CFG_ERR_RECORD_NOT_EXIST, "pstCocketNode");
        return;
    }
    VEC_VectorUnset(pstLocal->pstCocketVec, uiSlot);
    FreeNode(pstNode, pstLocal);
}

uint32_t CFG_CfgiCocketConnect(uint32_t uiPeerCid, const CFG_COCKET_ADDR *pstOwn, CFG_COCKET_NODE *pstNode,
                               CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CO_CocketConnect(pstLocal->pvCoInst, pstNode->pvCocket, pstOwn, uiPeerCid))
        return Fail(uiRet, "CocketConnect");
    // Only asked for, not yet open. If the library refuses, the node keeps its former state and
    // can be tried again.
    pstNode->uiState = CFG_COCKET_ASKED;
    pstNode->uiAccepted = 0; // this one is ours, whoever opened the last one
    return CFG_OK;
}

uint32_t CFG_CfgiConnCocketGet(uint32_t uiPeerCid, const CFG_COCKET_ADDR *pstPeer, const CFG_COCKET_ADDR *pstOwn,
                               uint32_t uiWindow, CFG_COCKET_NODE **ppstNode, CFG_LOCAL_DATA *pstLocal)
{
    // A node outlives its connection: a partner that is back is connected again.
    if (CFG_COCKET_NODE *pstNode = CFG_GetCfgiCocketNode(pstPeer, nullptr, pstLocal)) {
        *ppstNode = pstNode;
        // A node in any state but closed is returned as it is, even if its connection is still
        // being set up, so CFG_OK does not mean connected. uiWindow has no effect on an existing
        // node, and if its reconnection fails the node stays in the table, while a new one is
        // deleted.
        return pstNode->uiState == CFG_COCKET_CLOSED ? CFG_CfgiCocketConnect(uiPeerCid, pstOwn, pstNode, pstLocal)
                                                     : CFG_OK;
    }
    CFG_COCKET_NODE *pstNode = nullptr;
    if (uint32_t uiRet = CFG_CreateCfgiCocketNode(pstPeer, uiWindow, &pstNode, pstLocal))
        return Fail(uiRet, "CreateCocketNode");
    if (uint32_t uiRet = CFG_CfgiCocketConnect(uiPeerCid, pstOwn, pstNode, pstLocal)) {
        CFG_DeleteCfgiCocketNode(pstPeer, pstLocal);
        return Fail(uiRet, "CocketConnect");
    }
    *ppstNode = pstNode;
    return CFG_OK;
}

bool CFG_IsNeedCocket(const DMS_MSG *pstMsg)
{
    if (CFG_CommMsgIntfGet(pstMsg) != CFG_INTF_SMP)
        return false;
    uint8_t ucSubIntf = CFG_CommMsgSubIntfGet(pstMsg);
    // On this subinterface only types 15 to 17 count: 16 needs a connection, 14 and 18 do not.
    return ucSubIntf == CFG_SUBINTF_CFG ||
           (ucSubIntf == CFG_SUBINTF_APPCFG && pstMsg->ucMsgType >= APP_TYPE_SUBSCRIBE &&
            pstMsg->ucMsgType <= APP_TYPE_DISTRIBUTE);
}

uint32_t CFG_GetCocketAddr(const DMS_MSG *pstMsg, CFG_COCKET_ADDR *pstAddr, CFG_LOCAL_DATA *pstLocal)
{
    // A length of 0 means that the message needs no connection, which still returns CFG_OK, so
    // callers must look at the length. It is set before the checks, so it also holds when another
    // argument is null.
    if (pstAddr)
        pstAddr->uiLen = 0;
    if (!pstMsg || !pstAddr || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCocketAddr");
    uint8_t ucSubIntf = CFG_CommMsgSubIntfGet(pstMsg);
    if (CFG_IsNeedCocket(pstMsg))
        *pstAddr = CocketAddr(ucSubIntf, CFG_CommMsgSendIdGet(pstMsg));
    else
        CFG_DEBUG("intf %u, subintf %u msg do not belong to CFGI reliability.", CFG_CommMsgIntfGet(pstMsg), ucSubIntf);
    return CFG_OK;
}

uint32_t CFG_CO_CanDoIdleCheck(void)
{
    return !DEP_IsOnIssuState();
}

void CFG_MsgQueue_DestructByAppCid(CFG_MSG_POOL *pstPool, uint32_t uiPeerCid, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_CO_MSG_QUEUE &stQueue : ListOf<CFG_CO_MSG_QUEUE>(pstPool->stQueues)) {
        if (stQueue.uiPeerCid != uiPeerCid)
            continue;
        // Unlinked before it is destroyed, so the list never holds a dead queue. The loop goes on
        // after a hit, as several queues may belong to the same partner.
        PLT_ListRemove(&pstPool->stQueues, &stQueue.stLink);
        CFG_MsgQueue_Destruct(&stQueue, pstLocal);
    }
}
