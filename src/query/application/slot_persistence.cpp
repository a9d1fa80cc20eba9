#include "query/application/slot_persistence.h"

#include "file/save/save_bookkeeping.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/select.h"
#include "frame/state/local_data.h"

namespace
{

constexpr KEL_AVL3_INFO SLOTS = {CFG_CompareUint32, offsetof(CFG_APPDB_SLOT_NODE, uiOsInstance)};
constexpr KEL_AVL3_INFO LOCATIONS = {CFG_CompareUint32, offsetof(CFG_APPDB_LOC_NODE, uiLocationId)};

// All nodes of an ordered tree, for a range-based loop that does not change it.
template <class Node> class Nodes
{
public:
    Nodes(const KEL_AVL3_TREE &stTree, const KEL_AVL3_INFO &stInfo)
        : pstTree(const_cast<KEL_AVL3_TREE *>(&stTree)), pstInfo(&stInfo)
    {
    }
    struct Iterator {
        const Nodes *pNodes;
        Node *pstNode;
        Node &operator*() const { return *pstNode; }
        bool operator!=(const Iterator &other) const { return pstNode != other.pstNode; }
        void operator++() { pstNode = static_cast<Node *>(KEL_AVL3_Next(pNodes->pstTree, pstNode, pNodes->pstInfo)); }
    };
    Iterator begin() const { return {this, static_cast<Node *>(KEL_AVL3_First(pstTree, pstInfo))}; }
    Iterator end() const { return {this, nullptr}; }

private:
    KEL_AVL3_TREE *pstTree;
    const KEL_AVL3_INFO *pstInfo;
};
using Slots = Nodes<CFG_APPDB_SLOT_NODE>;
using Locations = Nodes<CFG_APPDB_LOC_NODE>;

template <class Node> Node *Find(KEL_AVL3_TREE &stTree, const KEL_AVL3_INFO &stInfo, uint32_t uiKey)
{
    return static_cast<Node *>(KEL_AVL3_Find(&stTree, &uiKey, &stInfo));
}

// The node with this key, new if need be.
template <class Node>
uint32_t FindOrAdd(KEL_AVL3_TREE &stTree, const KEL_AVL3_INFO &stInfo, uint32_t Node::*pKey, uint32_t uiKey,
                   Node *&pstFound, const CFG_LOCAL_DATA *pstLocal)
{
    pstFound = Find<Node>(stTree, stInfo, uiKey);
    if (pstFound)
        return CFG_OK;
    Block<Node> node(NewBlock<Node>(pstLocal));
    if (!node)
        return Fail(CFG_ERR_MALLOC_FAILED, "SlotStateTab");
    node.get()->*pKey = uiKey;
    if (KEL_AVL3_Insert_Or_Find(&stTree, node.get(), &stInfo))
        return Fail(CFG_ERR_INVALID_OBJ, "SlotStateTab");
    pstFound = node.release();
    return CFG_OK;
}

// The table lives while a round runs.
void EndRound(uint32_t uiState, CFG_LOCAL_DATA *pstLocal)
{
    CFG_StopAppdbPersistTimer(pstLocal);
    CFG_ClearSlotLocTab(pstLocal);
    pstLocal->stQuery.uiSaveState = uiState;
}

// False: this application is left out.
bool AskOne(const DMS_MSG *pstSaveReq, const CFG_APP_STATUS_REC &stApp, uint32_t uiDepDbId, uint16_t usSessionId,
            CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRdbId = CFG_DB_NONE;
    uint64_t ullVeriCode = 0;
    CFG_LOC_INSTANCE_REC stLocation{};
    return CFG_GetRDBID(stApp.uiLsId, stApp.uiVsId, &uiRdbId, pstLocal) == CFG_OK &&
           CFG_GetLocInstanceRecByLocId(uiRdbId, uiDepDbId, stApp.uiLocId, 0, &stLocation, pstLocal) == CFG_OK &&
           CFG_GetLocCfgVeriCode(uiRdbId, stApp.uiLocId, &ullVeriCode, pstLocal) == CFG_OK &&
           CFG_SendAppdbFileReqMsg(pstSaveReq, stApp.hCid, stLocation.uiLocType, ullVeriCode, usSessionId, pstLocal) ==
               CFG_OK &&
           CFG_AddNode2SlotStateTab(&stApp, stLocation.uiOsInstance, pstLocal) == CFG_OK;
}

} // namespace

uint32_t CFG_GetAllAppcfgCidAndSend(DMS_MSG *pstSaveReq, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint8_t SLOT_BY_SLOT = 2;
    if (!pstSaveReq || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    if (!(pstLocal->stPolicy.ucFlags75 & SLOT_BY_SLOT)) {
        Note("PolicyClose");
        return CFG_OK;
    }
    uint32_t uiDepDbId = CFG_DB_NONE, uiNum = 0;
    if (uint32_t uiRet = CFG_GetDepositoryDBID(&uiDepDbId, pstLocal))
        return Fail(uiRet, "GetDepository");
    CFG_APP_STATUS_REC *pstRecs = nullptr;
    const uint32_t uiFound = CFG_GetAppStatusRecByCType(uiDepDbId, PLT_TYPE_APPCFG, &uiNum, &pstRecs, pstLocal);
    const Block<CFG_APP_STATUS_REC> recs(pstRecs);
    if (uiFound)
        return Fail(uiFound, "GetAppStatusRec");
    CFG_PrintAppcfgStatusRec(uiNum, pstRecs);
    if (pstLocal->stQuery.uiSaveState != CFG_APPDB_SAVE_NONE) {
        Fail(CFG_ERR_PARA_INVALID, "uiSaveState"); // the round before is given up
        EndRound(CFG_APPDB_SAVE_NONE, pstLocal);
    }
    if (uint32_t uiRet = CFG_CreatAppdbPersistTimer(pstLocal))
        return Fail(uiRet, "CreatAppdb");
    for (uint32_t n = 0; n < uiNum; ++n)
        if (pstRecs[n].uiCompStatus == 0 && AskOne(pstSaveReq, pstRecs[n], uiDepDbId, usSessionId, pstLocal))
            pstLocal->stQuery.uiSaveState = CFG_APPDB_SAVE_RUNNING;
    CFG_PrintSlotLocTbl(pstLocal);
    return CFG_OK;
}

uint32_t CFG_SendAppdbFileReqMsg(const DMS_MSG *pstSaveReq, uint32_t uiPeerCid, uint32_t uiLocType,
                                 uint64_t ullVeriCode, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t LEN = sizeof(CFG_APPCFGI_MSG_HDR) + sizeof(CFG_APPDB_PERSIST_REQ);
    static_assert(LEN == 60);
    if (!pstSaveReq)
        return CFG_ERR_PARA_NULLPTR;
    Msg msg(CFG_MsgCreate(pstLocal->ThisCid, LEN));
    if (!msg)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "MsgMgntAlloc");
    CFG_APPCFGI_MSG_HDR &stHead = *AppcfgiHead(msg.get());
    stHead.usLen = __builtin_bswap16(LEN);
    stHead.ucMsgType = CFG_APPMSG_PERSIST_APPDB;
    stHead.uiTransNo = AppcfgiHead(pstSaveReq)->uiTransNo;
    stHead.usSessionId = usSessionId;
    stHead.usBlockNum = 1;
    stHead.usDataLen = sizeof(CFG_APPDB_PERSIST_REQ);
    const CFG_APPDB_PERSIST_REQ stReq{
        .stBlock = {CFG_BLOCK_PERSIST_APPDB, sizeof(CFG_APPDB_PERSIST_REQ) - sizeof(CFG_CFGI_BLOCK)},
        .uiLocType = uiLocType,
        .ullVeriCode = ullVeriCode};
    memcpy(&stHead + 1, &stReq, sizeof(stReq));
    CFG_CommMsgRecvIIDSet(msg.get(), CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
    CFG_CommMsgRecvIdSet(msg.get(), uiPeerCid);
    CFG_CommMsgSendIdSet(msg.get(), pstLocal->ThisCid);
    if (uint32_t uiRet = CFG_MsgSend(uiPeerCid, msg.release(), pstLocal)) {
        Fail(uiRet, "CFG_MsgSend");
        return CFG_ERR_SAVE_FAILED;
    }
    CFG_DEBUG("Send Appdb Req OK. peerID %#x, LocType=%u, LocVeriCode=%llx.\r\n", uiPeerCid, uiLocType,
              static_cast<unsigned long long>(ullVeriCode));
    return CFG_OK;
}

// ---- Answers, and the time that is up -------------------------------------------------------------------------

uint32_t CFG_PersistAppdbDoneProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    if (!pstMsg || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    if (CFG_CommMsgLenGet(pstMsg) < sizeof(CFG_APPCFGI_MSG_HDR) + sizeof(CFG_APPDB_PERSIST_DONE))
        return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "PersistDone");
    const auto stDone = MsgField<CFG_APPDB_PERSIST_DONE>(pstMsg, sizeof(CFG_APPCFGI_MSG_HDR));
    CFG_DEBUG("Cfg persist appdb ErrCode=%u, osInstance=%u, locationId=%u.", stDone.uiErrCode, stDone.uiOsInstance,
              stDone.uiLocationId);
    return CFG_SetSlotStateTab(pstMsg, stDone.uiErrCode, stDone.uiOsInstance, stDone.uiLocationId, pstLocal);
}

uint32_t CFG_PersistAppdbTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Cfg persist appdb timeout.");
    if (!pstPara || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    EndRound(CFG_APPDB_SAVE_NONE, pstLocal);
    return CFG_OK;
}

uint32_t CFG_CreatAppdbPersistTimer(CFG_LOCAL_DATA *pstLocal)
{
    CFG_TIMER &stTimer = pstLocal->stQuery.stPersistTimer;
    stTimer.stPara = {.uiEvt = CFG_TIMER_PERSIST_APPDB};
    const uint32_t uiRet = CFG_RelTimerStart(&stTimer.hTimer, pstLocal->CompHandle, CFG_APPDB_PERSIST_MS,
                                             &stTimer.stPara, 0, 0, CFG_TIMER_LOOP, pstLocal);
    if (uiRet == CFG_OK)
        CFG_DEBUG("\r\n Cfg create appdb persist timer retCode %#x ", uiRet);
    return uiRet;
}

uint32_t CFG_StopAppdbPersistTimer(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("stop appdb persist timer");
    CFG_TIMER &stTimer = pstLocal->stQuery.stPersistTimer;
    return CFG_RelTimerStop(&stTimer.hTimer, &stTimer.stPara, pstLocal);
}

// ---- The table of slots and their locations --------------------------------------------------------------------

uint32_t CFG_AddNode2SlotStateTab(const CFG_APP_STATUS_REC *pstApp, uint32_t uiOsInstance, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstApp || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    if (pstApp->uiCompStatus)
        return CFG_OK;
    CFG_APPDB_SLOT_NODE *pstSlot = nullptr;
    if (uint32_t uiRet = FindOrAdd(pstLocal->stQuery.stSlotStateTree, SLOTS, &CFG_APPDB_SLOT_NODE::uiOsInstance,
                                   uiOsInstance, pstSlot, pstLocal))
        return uiRet;
    CFG_APPDB_LOC_NODE *pstLocation = nullptr;
    return FindOrAdd(pstSlot->stLocTree, LOCATIONS, &CFG_APPDB_LOC_NODE::uiLocationId, pstApp->uiLocId, pstLocation,
                     pstLocal);
}

uint32_t CFG_SetSlotStateTab(DMS_MSG *, uint32_t uiErrCode, uint32_t uiOsInstance, uint32_t uiLocationId,
                             CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t UNKNOWN = 1;
    if (pstLocal->stQuery.uiSaveState != CFG_APPDB_SAVE_RUNNING) {
        CFG_DEBUG("CFG_SetSlotStateTab return. SaveState=%u", pstLocal->stQuery.uiSaveState);
        return CFG_OK;
    }
    auto *pstSlot = Find<CFG_APPDB_SLOT_NODE>(pstLocal->stQuery.stSlotStateTree, SLOTS, uiOsInstance);
    if (!pstSlot) {
        CFG_DEBUG("CFG_SetSlotStateTab Can't find SlotStateTab. osInstance=%u", uiOsInstance);
        return UNKNOWN;
    }
    auto *pstLocation = Find<CFG_APPDB_LOC_NODE>(pstSlot->stLocTree, LOCATIONS, uiLocationId);
    if (!pstLocation) {
        CFG_DEBUG("CFG_SetSlotStateTab Can't find LocStateTab. locationId=%u", uiLocationId);
        return UNKNOWN;
    }
    pstLocation->enAppdbState = uiErrCode ? CFG_APPDB_LOC_FAILED : CFG_APPDB_LOC_SAVED;
    CFG_DEBUG("CFG_SetSlotStateTab AppdbState=%u, osInstance=%u, locationId=%u", pstLocation->enAppdbState,
              uiOsInstance, uiLocationId);
    if (!CFG_IsOneSlotAppdbDone(pstSlot))
        return CFG_OK;
    pstSlot->uiDone = 1;
    CFG_DEBUG("CFG_SetSlotStateTab OneSlotDone %u.", uiOsInstance);
    if (CFG_IsAllSlotAppdbDone(pstLocal)) {
        CFG_DEBUG("CFG_SetSlotStateTab AllSlotDone. ");
        EndRound(CFG_APPDB_SAVE_DONE, pstLocal);
    }
    return CFG_OK;
}

bool CFG_IsOneSlotAppdbDone(const CFG_APPDB_SLOT_NODE *pstSlot)
{
    for (const CFG_APPDB_LOC_NODE &stLocation : Locations(pstSlot->stLocTree, LOCATIONS))
        if (stLocation.enAppdbState == CFG_APPDB_LOC_WAIT)
            return false;
    return true;
}

bool CFG_IsAllSlotAppdbDone(CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_APPDB_SLOT_NODE &stSlot : Slots(pstLocal->stQuery.stSlotStateTree, SLOTS))
        if (!stSlot.uiDone)
            return false;
    return true;
}

void CFG_ClearOneLocTab(CFG_APPDB_SLOT_NODE *pstSlot, CFG_LOCAL_DATA *)
{
    while (void *pvLocation = KEL_AVL3_First(&pstSlot->stLocTree, &LOCATIONS)) {
        KEL_AVL3_Delete(&pstSlot->stLocTree, pvLocation, &LOCATIONS);
        FreeBlock(pvLocation);
    }
}

void CFG_ClearSlotLocTab(CFG_LOCAL_DATA *pstLocal)
{
    KEL_AVL3_TREE &stTree = pstLocal->stQuery.stSlotStateTree;
    while (auto *pstSlot = static_cast<CFG_APPDB_SLOT_NODE *>(KEL_AVL3_First(&stTree, &SLOTS))) {
        CFG_ClearOneLocTab(pstSlot, pstLocal);
        KEL_AVL3_Delete(&stTree, pstSlot, &SLOTS);
        FreeBlock(pstSlot);
    }
}

void CFG_PrintSlotLocTbl(CFG_LOCAL_DATA *pstLocal)
{
    if (!CMF_LOG_ON(8))
        return;
    CFG_Printf("PrintSlotLocTbl:\r\n");
    for (const CFG_APPDB_SLOT_NODE &stSlot : Slots(pstLocal->stQuery.stSlotStateTree, SLOTS)) {
        CFG_Printf("uiOsInstance=%u", stSlot.uiOsInstance);
        for (const CFG_APPDB_LOC_NODE &stLocation : Locations(stSlot.stLocTree, LOCATIONS))
            CFG_Printf("uiLocationId=%u, enAppdbState=%u", stLocation.uiLocationId, stLocation.enAppdbState);
    }
}

void CFG_PrintAppcfgStatusRec(uint32_t uiNum, const CFG_APP_STATUS_REC *pstRec)
{
    CFG_DEBUG("CFG_PrintAppcfgStatusRec  recNum=%u\r\n", uiNum);
    for (uint32_t n = 0; n < uiNum; ++n)
        CFG_DEBUG("CFG_PrintAppcfgStatusRec  LocationId=%u, CompStatus=%u, CompRelStatus=%u, HaRole=%u, hCid=%x\r\n",
                  pstRec[n].uiLocId, pstRec[n].uiCompStatus, pstRec[n].uiCompRelStatus, pstRec[n].uiHaRole,
                  pstRec[n].hCid);
}

// ---- The verification code of a location ------------------------------------------------------------------------

uint32_t CFG_GetLocCfgVeriCode(uint32_t uiRdbId, uint32_t uiLocId, uint64_t *pullCode, CFG_LOCAL_DATA *pstLocal)
{
    CFG_LOC_VERI_REC stRec{};
    if (uint32_t uiRet = CFG_GetLocCfgVeriCodeRec(uiRdbId, uiLocId, &stRec, pstLocal))
        return Fail(uiRet, "LocCfgVeriCode");
    *pullCode = stRec.ullCode;
    return CFG_OK;
}

uint32_t CFG_GetLocCfgVeriCodeRec(uint32_t uiRdbId, uint32_t uiLocId, CFG_LOC_VERI_REC *pstRec, CFG_LOCAL_DATA *)
{
    enum : uint8_t { LOCATION = 1, CODE };
    if (!pstRec)
        return CFG_ERR_PARA_NULLPTR;
    return Select(uiRdbId, CFG_TBL_LOC_VERICODE).Where(LOCATION, uiLocId).First<LOCATION, CODE>(*pstRec);
}
