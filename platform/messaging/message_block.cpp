// Messages live in a pool of equal blocks. A block remembers how far its body was written to,
// so that the next owner gets zeros without clearing 64 KiB each time.
#include "platform/messaging/message_block.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <sys/mman.h>

#ifndef __has_feature // clang's way of asking
#define __has_feature(name) 0
#endif
#if defined(__SANITIZE_ADDRESS__) || __has_feature(address_sanitizer)
#define IS_WATCHED
#include <sanitizer/asan_interface.h>
#endif

#include "platform/messaging/message_head.h"
#include "platform/result.h"
#include "platform/system/system.h"

// Allocates, shares, copies and checks messages, each a MsgHead with its body in a block of fixed
// size. Callers hold the pointer to the body, and HeadOf leads back to the head. NewMsg takes a
// block, clears what its last owner may have written and starts with one reference; KeepMsg adds
// one, and DMS_MsgFree gives the block back with the last. The list of free blocks is guarded by
// poolLock alone. CMF_CheckQEBMsgValidity compares the length that a body states with the length
// in its head.
uint32_t g_uiMsgAllocFailCount = 0;

namespace messaging
{
namespace
{

constexpr size_t BlockSize = sizeof(MsgHead) + PLT_MSG_MAX + 1;
// Cleared beyond the known end, for callers that wrote a little and gave up before they said how much.
constexpr uint32_t Slack = 256;

std::mutex poolLock;
MsgHead *freeBlocks = nullptr;

#ifdef IS_WATCHED
// Each block is memory of its own, rests for a while when it is given back, and nobody may touch it meanwhile: so the
// sanitizer sees who loses a message, and who uses one that he has freed.
constexpr size_t Rest = 64;
MsgHead *lastFree = nullptr;
size_t freeCount = 0;

MsgHead *TakeBlock()
{
    std::lock_guard guard(poolLock);
    // Blocks are taken from the front and given back at the end, so a freed one is reused only
    // after at least 64 later frees. The list never runs empty here, which is why lastFree needs
    // no repair.
    if (freeCount <= Rest)
        return static_cast<MsgHead *>(calloc(1, BlockSize));
    MsgHead *head = freeBlocks;
    freeBlocks = head->next;
    --freeCount;
    ASAN_UNPOISON_MEMORY_REGION(BodyOf(head), PLT_MSG_MAX);
    return head;
}

void AddFree(MsgHead *head)
{
    // Only the body is closed off; the head stays accessible, since it carries the list link and
    // the magic that DMS_MsgFree looks at.
    ASAN_POISON_MEMORY_REGION(BodyOf(head), PLT_MSG_MAX);
    head->next = nullptr;
    (freeCount++ ? lastFree->next : freeBlocks) = head;
    lastFree = head;
}
#else
bool AddArena()
{
    constexpr size_t BlocksInArena = 64;
    // Fresh anonymous memory is zero, so used starts at 0 and NewMsg has nothing to clear. Arenas
    // are not unmapped again.
    void *arena = mmap(nullptr, BlockSize * BlocksInArena, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (arena == MAP_FAILED)
        return false;
    for (size_t i = 0; i < BlocksInArena; i++) {
        auto *head = reinterpret_cast<MsgHead *>(static_cast<char *>(arena) + i * BlockSize);
        head->next = freeBlocks;
        freeBlocks = head;
    }
    return true;
}

MsgHead *TakeBlock()
{
    std::lock_guard guard(poolLock);
    // AddArena changes the free list and relies on poolLock being held here.
    if (!freeBlocks && !AddArena())
        return nullptr;
    MsgHead *head = freeBlocks;
    freeBlocks = head->next;
    return head;
}

void AddFree(MsgHead *head)
{
    head->next = freeBlocks;
    freeBlocks = head;
}
#endif

void GiveBlockBack(MsgHead *head)
{
    // Lets DMS_MsgFree notice a second free while the block lies in the pool.
    head->magic = 0;
    // The writer may have put more into the body than the head knows, so the larger of the two
    // lengths counts. With used 100 and a stated length of 300, the next owner has 556 bytes
    // cleared.
    const uint32_t ownLength = ntohs(BodyOf(head)->usLenBe);
    head->used = static_cast<uint16_t>(std::min(std::max<uint32_t>(head->used, ownLength) + Slack, PLT_MSG_MAX));
    std::lock_guard guard(poolLock);
    AddFree(head);
}

} // namespace

MsgHead *NewMsg(uint32_t length)
{
    // PLT_MustFail can make an allocation fail on purpose; callers see the same null as when
    // memory is short.
    if (length > PLT_MSG_MAX || PLT_MustFail(PLT_FAIL_ALLOC))
        return nullptr;
    MsgHead *head = TakeBlock();
    if (!head)
        return nullptr;
    // Has to come before the head is overwritten, because used still tells how far the previous
    // owner wrote.
    memset(BodyOf(head), 0, head->used);
    *head = MsgHead{.length = static_cast<uint16_t>(length),
                    .used = static_cast<uint16_t>(length),
                    .references = 1,
                    .magic = MsgMagic};
    return head;
}

void KeepMsg(DMS_MSG *msg)
{
    // Relaxed is enough, as the caller already holds a reference and the block cannot go back
    // meanwhile.
    __atomic_add_fetch(&HeadOf(msg)->references, 1, __ATOMIC_RELAXED);
}

void SetLength(MsgHead *head, uint32_t length)
{
    head->length = static_cast<uint16_t>(length);
    // Only ever grows: after shortening from 1000 to 100 the old bytes are still there and must be
    // cleared for the next owner.
    head->used = std::max(head->used, head->length);
}

MsgRoute RouteOf(const DMS_MSG *msg)
{
    LocalHead local;
    // Copied out, so the alignment of the bytes before the body does not matter.
    memcpy(&local, reinterpret_cast<const char *>(msg) - sizeof local, sizeof local);
    // Both marks must match before this head is believed; otherwise the route comes from the
    // MsgHead.
    if (local.magic == 0xA89B4DFE && local.magic2 == 0x4DFE)
        return {local.sender, local.receiver, local.length, local.intf, local.subIntf, true};
    const MsgHead &head = *HeadOf(msg);
    return {head.sender, head.receiver, head.length, head.intf, head.subIntf, false};
}

} // namespace messaging

using namespace messaging;

DMS_MSG *QEB_MsgAlloc_F(uint32_t uiOwner, uint32_t uiLen, const char *, uint32_t)
{
    MsgHead *head = NewMsg(uiLen);
    if (!head)
        return nullptr;
    head->sender = uiOwner;
    return BodyOf(head);
}

DMS_MSG *QEB_MsgMgntAlloc_F(uint32_t uiOwner, uint32_t uiLen, const char *pszFile, uint32_t uiLine)
{
    return QEB_MsgAlloc_F(uiOwner, uiLen, pszFile, uiLine);
}

void DMS_MsgFree(DMS_MSG *pstMsg)
{
    if (!pstMsg)
        return;
    MsgHead *head = HeadOf(pstMsg);
    // The magic is set by NewMsg and cleared when the block goes back, so a second free is
    // reported and otherwise ignored.
    if (head->magic != MsgMagic) {
        fprintf(stderr, "a message was freed that is none, or was freed before\n");
        return;
    }
    // A sole holder needs no atomic subtraction. Otherwise whoever reaches 0 gives the block back,
    // and ACQ_REL lets him see the other holders' writes first.
    if (head->references == 1 || __atomic_sub_fetch(&head->references, 1, __ATOMIC_ACQ_REL) == 0)
        GiveBlockBack(head);
}

void CMF_FreeMsg(DMS_MSG *pstMsg)
{
    DMS_MsgFree(pstMsg);
}

DMS_MSG *CMF_FreeMsgRtnPtr(DMS_MSG *pstMsg)
{
    DMS_MsgFree(pstMsg);
    return nullptr;
}

uint32_t DMS_MsgLenGet(const DMS_MSG *pstMsg)
{
    return pstMsg ? HeadOf(pstMsg)->length : 0;
}

void DMS_MsgLenSet(DMS_MSG *pstMsg, uint32_t uiLen)
{
    if (pstMsg && uiLen <= PLT_MSG_MAX)
        SetLength(HeadOf(pstMsg), uiLen);
}

uint32_t DMS_MsgSendCidGet(const DMS_MSG *pstMsg)
{
    return pstMsg ? HeadOf(pstMsg)->sender : 0;
}

void DMS_MsgSendCidSet(DMS_MSG *pstMsg, uint32_t uiCid)
{
    if (pstMsg)
        HeadOf(pstMsg)->sender = uiCid;
}

uint32_t DMS_MsgRecvCidGet(const DMS_MSG *pstMsg)
{
    return pstMsg ? HeadOf(pstMsg)->receiver : 0;
}

void DMS_MsgRecvCidSet(DMS_MSG *pstMsg, uint32_t uiCid)
{
    if (pstMsg)
        HeadOf(pstMsg)->receiver = uiCid;
}

uint8_t DMS_QEB_MSG_GET_INTF(const DMS_MSG *pstMsg)
{
    return pstMsg ? HeadOf(pstMsg)->intf : 0;
}

void DMS_QEB_MSG_SET_INTF(DMS_MSG *pstMsg, uint8_t ucIntf)
{
    if (pstMsg)
        HeadOf(pstMsg)->intf = ucIntf;
}

uint8_t DMS_QEB_MSG_GET_SUB_INTF(const DMS_MSG *pstMsg)
{
    return pstMsg ? HeadOf(pstMsg)->subIntf : 0;
}

void DMS_QEB_MSG_SET_SUB_INTF(DMS_MSG *pstMsg, uint8_t ucSubIntf)
{
    if (pstMsg)
        HeadOf(pstMsg)->subIntf = ucSubIntf;
}

uint16_t DMS_MsgRecvIidGet(const DMS_MSG *pstMsg)
{
    if (!pstMsg)
        return 0;
    const MsgHead &head = *HeadOf(pstMsg);
    // A timer message without a sub-interface yields the bare interface number. Others combine
    // both bytes: 0x12 and 0x34 give 0x1234.
    if (head.intf == IntfTimer && head.subIntf == 0)
        return IntfTimer;
    return static_cast<uint16_t>(head.intf << 8 | head.subIntf);
}

namespace
{

template <class T> T Field(const DMS_MSG *msg, uint32_t offset)
{
    T value;
    // The offset may be unaligned for T, hence memcpy; the caller must have checked that the body
    // reaches that far.
    memcpy(&value, reinterpret_cast<const char *>(msg) + offset, sizeof value);
    return value;
}

// Shortest body of an interface: the fixed head that its readers look at.
uint32_t ShortestBody(const MsgRoute &route, const DMS_MSG *msg)
{
    if (route.intf != IntfApp)
        return 8;
    switch (route.subIntf) {
    case 6:
        return 40;
    case 0:
        return 44;
    case 9:
        if (route.length < 4 || msg->ucMsgType != 3)
            return 24;
        if (msg->ucFlag & 0x80)
            return 32;
        // A stated length of 24 is complete as it is. Any other needs 28, so that the block length
        // at offset 26 can be read: 25 is therefore damaged.
        return ntohs(msg->usLenBe) == 24 ? 24 : 28; // a request without a block, or with one
    default:
        return 8;
    }
}

} // namespace

uint32_t CMF_GetAppPID(const DMS_MSG *pstMsg)
{
    // The field covers bytes 40 to 43, so a shorter message yields 0.
    return pstMsg && RouteOf(pstMsg).length >= 44 ? Field<uint32_t>(pstMsg, 40) : 0;
}

uint32_t CMF_CheckQEBMsgValidity(const DMS_MSG *pstMsg)
{
    if (!pstMsg)
        return PLT_ERR_NULL;
    MsgRoute route = RouteOf(pstMsg);
    // The checks below read fields from the start of the body, so these 8 bytes must be there
    // first.
    if (route.length < 8)
        return PLT_ERR_DAMAGED;
    uint32_t length = ntohs(pstMsg->usLenBe), shortest = ShortestBody(route, pstMsg);
    // The stated length may be smaller than the message but never larger, or readers would run
    // past its end.
    if (length > route.length || length < shortest)
        return PLT_ERR_DAMAGED;
    if (route.intf == IntfApp && route.subIntf == 9 && pstMsg->ucMsgType == 3 && shortest == 28) {
        // Looked at before and after the message is brought into this board's byte order.
        uint16_t block = Field<uint16_t>(pstMsg, 26);
        // While flag 0x04 is not set, the field is still in network order.
        if (!(pstMsg->ucFlag & 0x04))
            block = ntohs(block);
        // The block follows the 28 fixed bytes: in a message of 60 a block of 32 just fits, one of
        // 33 is damaged.
        if (shortest + block > length)
            return PLT_ERR_DAMAGED;
    }
    return PLT_OK;
}

DMS_MSG *CFG_MsgAlloc(const uint32_t *puiSender, uint32_t uiTransNo, uint8_t ucIntf, uint8_t ucSubIntf,
                      uint32_t uiDataLen)
{
    constexpr uint32_t headLength = 40;
    // Subtracting from the maximum avoids the sum, which could wrap for a huge uiDataLen.
    if (!puiSender || uiDataLen > PLT_MSG_MAX - headLength)
        return nullptr;
    MsgHead *head = NewMsg(headLength + uiDataLen);
    if (!head)
        return nullptr;
    head->sender = *puiSender;
    head->intf = ucIntf;
    head->subIntf = ucSubIntf;
    DMS_MSG *msg = BodyOf(head);
    // The stated length includes the 40 bytes in front of the data: 10 bytes of data give 50.
    msg->usLenBe = htons(static_cast<uint16_t>(headLength + uiDataLen));
    msg->uiTransNoBe = htonl(uiTransNo);
    return msg;
}

DMS_MSG *CFG_MsgAlloc_Ext(const uint32_t *puiSender, uint32_t uiTransNo, uint8_t ucIntf, uint8_t ucSubIntf,
                          uint32_t uiDataLen)
{
    return CFG_MsgAlloc(puiSender, uiTransNo, ucIntf, ucSubIntf, uiDataLen);
}

DMS_MSG *CFG_CopyMsg(const DMS_MSG *pstMsg)
{
    if (!pstMsg)
        return nullptr;
    // RouteOf understands both kinds of head, so either can be copied; the copy itself has a
    // MsgHead and a reference of its own.
    MsgRoute route = RouteOf(pstMsg);
    MsgHead *head = NewMsg(route.length);
    if (!head)
        return nullptr;
    head->sender = route.sender;
    head->receiver = route.receiver;
    head->intf = route.intf;
    head->subIntf = route.subIntf;
    memcpy(BodyOf(head), pstMsg, route.length);
    return BodyOf(head);
}

// A holder is a message that nobody sends.
void *CMF_MsgHolder_Construct(const DMS_MSG *pstMsg)
{
    return CFG_CopyMsg(pstMsg);
}

DMS_MSG *CMF_MsgHolder_BuildMsg(const void *pvHolder)
{
    // Each call makes a new copy, so one holder serves for many messages and remains until it is
    // destructed.
    return CFG_CopyMsg(static_cast<const DMS_MSG *>(pvHolder));
}

void CMF_MsgHolder_Destruct(void *pvHolder)
{
    DMS_MsgFree(static_cast<DMS_MSG *>(pvHolder));
}
