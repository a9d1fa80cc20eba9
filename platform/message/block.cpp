#include "platform/message/block.h"

#include "platform/message/view.h"
#include "platform/result.h"

using namespace message;

namespace
{

constexpr uint16_t BlockDomain = 14, BlockInsulate = 20, BlockSession = 21, BlockWait = 42;
constexpr uint16_t BlockAutoId = 197, BlockAutoText = 204;

bool IsParameter(uint16_t type)
{
    return type == BlockDomain || type == BlockSession || type == BlockWait;
}

// Whether the data are one structure instead of blocks. It begins with the operation, a small
// number of four bytes, so that it reads as a block without a value.
bool IsPlainStructure(const View &view)
{
    uint8_t type = view.Type();
    uint32_t begin = view.At().head;
    return !view.IsCfgi() && (type == 11 || type == 15 || type == 16) && view.PhaseOf() == Request &&
           view.EndOfBlocks() >= begin + sizeof(uint32_t) && view.HeadAt(begin).length == 0;
}

// The number of the block that a walk stands on. A walk goes on where it stopped, so this is
// remembered; otherwise the blocks before it are counted.
struct Cursor {
    const uint8_t *body;
    uint32_t place, index;
};
thread_local Cursor cursor{};

// UINT32_MAX: no block begins there.
uint32_t IndexOf(const View &view, uint32_t place)
{
    if (cursor.body == view.Byte(0) && cursor.place == place)
        return cursor.index;
    uint32_t index = 0;
    for (Walk walk(view); walk; ++walk, index++)
        if (walk.Place() == place)
            return index;
    return UINT32_MAX;
}

template <class T> uint32_t Step(const DMS_MSG *msg, T **block)
{
    if (!msg || !block)
        return PLT_ERR_NULL;
    View view(msg);
    uint32_t place, index = 0;
    if (!*block) {
        if (IsPlainStructure(view)) {
            *block = reinterpret_cast<T *>(view.Byte(view.At().head));
            return PLT_OK;
        }
        if (view.BlockNum() == 0)
            return PLT_ERR_ARGUMENT;
        place = view.FirstBlock();
    } else {
        auto distance = reinterpret_cast<const uint8_t *>(*block) - view.Byte(0);
        if (distance < view.At().head || distance >= view.EndOfBlocks())
            return PLT_ERR_ARGUMENT;
        index = IndexOf(view, static_cast<uint32_t>(distance));
        if (index == UINT32_MAX || ++index >= view.BlockNum())
            return PLT_ERR_ARGUMENT;
        place = view.NextBlock(static_cast<uint32_t>(distance));
    }
    if (!place)
        return PLT_ERR_DAMAGED;
    cursor = {view.Byte(0), place, index};
    *block = reinterpret_cast<T *>(view.Byte(place));
    return PLT_OK;
}

} // namespace

uint32_t CMF_GetNextAtom(const DMS_MSG *pstMsg, CMF_ATOM **ppstAtom)
{
    return Step(pstMsg, ppstAtom);
}

uint32_t CMF_GetNextBlock(const DMS_MSG *pstMsg, CMF_ATOM **ppstBlock)
{
    return Step(pstMsg, ppstBlock);
}

uint32_t CMF_GetAtomOpCode(const CMF_ATOM *pstAtom, uint16_t *pusOpCode)
{
    if (!pstAtom || !pusOpCode)
        return PLT_ERR_NULL;
    *pusOpCode = pstAtom->usOpCode;
    return PLT_OK;
}

uint32_t CMF_GetAtomSeq(const CMF_ATOM *pstAtom, uint16_t *pusSeq)
{
    if (!pstAtom || !pusSeq)
        return PLT_ERR_NULL;
    if (pstAtom->usLen < 6)
        return PLT_ERR_DAMAGED;
    *pusSeq = pstAtom->usSeq;
    return PLT_OK;
}

uint32_t CMF_GetModifyLen(uint32_t uiFieldNum)
{
    return uiFieldNum / 32 * 4 + (uiFieldNum % 32 ? 4 : 0);
}

uint32_t CMF_GetRecData(const CMF_ATOM *pstAtom, void **ppvRec, uint32_t *puiLen)
{
    if (!pstAtom || !ppvRec)
        return PLT_ERR_NULL;
    uint32_t head = sizeof(CMF_ATOM), total = 4u + pstAtom->usLen;
    if (total > head)
        head += CMF_GetModifyLen(pstAtom->ucFieldNum);
    uint32_t length = total > head ? total - head : 0;
    *ppvRec = length ? reinterpret_cast<uint8_t *>(const_cast<CMF_ATOM *>(pstAtom)) + head : nullptr;
    if (puiLen)
        *puiLen = length;
    return PLT_OK;
}

bool PLT_IsFieldModified(const CMF_ATOM *pstAtom, uint8_t ucField)
{
    if (!pstAtom || ucField == 0 || pstAtom->usLen < sizeof(CMF_ATOM) - 4)
        return false;
    uint32_t words = CMF_GetModifyLen(pstAtom->ucFieldNum) / 4, room = (4u + pstAtom->usLen - sizeof(CMF_ATOM)) / 4;
    words = std::min(words, room);
    const uint8_t *bitmap = reinterpret_cast<const uint8_t *>(pstAtom + 1);
    uint32_t any = 0, asked = 0;
    for (uint32_t i = 0; i < words; i++) {
        auto word = Load<uint32_t>(bitmap + 4 * i);
        any |= word;
        if (i == (ucField - 1u) / 32)
            asked = word >> (ucField - 1u) % 32 & 1;
    }
    return any == 0 ? ucField <= pstAtom->ucFieldNum : asked != 0;
}

uint32_t CMF_AddAtom(DMS_MSG *pstMsg, uint16_t usOpCode, uint32_t uiClassId, uint32_t uiLen, const void *pvRec,
                     uint32_t uiFieldNum)
{
    if (!pstMsg || (uiLen && !pvRec))
        return PLT_ERR_NULL;
    if (uiFieldNum > UINT8_MAX)
        return PLT_ERR_ARGUMENT;
    uint32_t bitmap = CMF_GetModifyLen(uiFieldNum), head = sizeof(CMF_ATOM);
    if (uiLen > UINT16_MAX - head - bitmap)
        return PLT_ERR_NO_ROOM;
    // Parameters have no number. They stand before the atoms.
    View view = View::ForWriting(pstMsg);
    uint16_t sequence = view.BlockNum();
    for (Walk walk(view); walk && IsParameter(walk.Head().type); ++walk)
        sequence--;

    Room room = Append(pstMsg, head + bitmap + uiLen, 1);
    if (!room.place)
        return room.result;
    Store(room.place, CMF_ATOM{.usOpCode = usOpCode,
                               .usLen = static_cast<uint16_t>(head - 4 + bitmap + uiLen),
                               .uiClassId = uiClassId,
                               .usSeq = sequence,
                               .ucFieldNum = static_cast<uint8_t>(uiFieldNum)});
    for (uint32_t field = 0; field < uiFieldNum; field++)
        room.place[head + field / 8] |= static_cast<uint8_t>(1u << field % 8);
    if (uiLen)
        memcpy(room.place + head + bitmap, pvRec, uiLen);
    return PLT_OK;
}

uint32_t CMF_AddBlock(DMS_MSG *pstMsg, uint16_t usType, uint16_t usLen, const void *pvData)
{
    if (!pstMsg || (usLen && !pvData))
        return PLT_ERR_NULL;
    Room room = Append(pstMsg, 4u + usLen, 1);
    if (!room.place)
        return room.result;
    Store(room.place, BlockHead{usType, usLen});
    if (usLen)
        memcpy(room.place + 4, pvData, usLen);
    return PLT_OK;
}

uint32_t CMF_AddInsulateMsgBlock(DMS_MSG *pstMsg, uint32_t uiRecvCid, uint32_t uiValue)
{
    const uint32_t value[] = {uiRecvCid, uiValue};
    return CMF_AddBlock(pstMsg, BlockInsulate, sizeof value, value);
}

uint32_t CMF_GetInnerCfgParallelFactor(const DMS_MSG *pstReq)
{
    View view(pstReq);
    for (Walk walk(view); walk; ++walk)
        if (walk.Head().type == BlockWait)
            return walk.Head().length >= 8 ? Load<uint32_t>(walk.Value() + 4) : UINT32_MAX;
    return UINT32_MAX;
}

uint32_t CFG_GetBlockHeader(const DMS_MSG *pstMsg, uint16_t usIndex, CFG_CFGI_BLOCK **ppstBlock)
{
    if (!pstMsg || !ppstBlock)
        return PLT_ERR_NULL;
    View view(pstMsg);
    uint32_t place = view.BlockAt(usIndex);
    *ppstBlock = place ? reinterpret_cast<CFG_CFGI_BLOCK *>(view.Byte(place)) : nullptr;
    if (place)
        cursor = {view.Byte(0), place, usIndex};
    return place || usIndex >= view.BlockNum() ? PLT_OK : PLT_ERR_DAMAGED;
}

uint32_t CFG_GetBlockMsg(const DMS_MSG *pstMsg, uint16_t usIndex, CFG_CFGI_BLOCK **ppstBlock)
{
    return CFG_GetBlockHeader(pstMsg, usIndex, ppstBlock);
}

uint32_t CFG_GetNextBlock(const DMS_MSG *pstMsg, CFG_CFGI_BLOCK **ppstBlock)
{
    uint32_t result = Step(pstMsg, ppstBlock);
    if (result == PLT_OK || result == PLT_ERR_NULL)
        return result;
    *ppstBlock = nullptr;
    return result == PLT_ERR_ARGUMENT ? PLT_OK : result;
}

uint16_t CFG_GetBlockNum(const DMS_MSG *pstMsg)
{
    return View(pstMsg).BlockNum();
}

uint32_t CFG_AddBlock(DMS_MSG *pstMsg, uint16_t usType, uint16_t usLen, const void *pvData)
{
    return CMF_AddBlock(pstMsg, usType, usLen, pvData);
}

uint32_t CFG_GetMessageResult(const DMS_MSG *pstMsg)
{
    View view(pstMsg);
    for (Walk walk(view); walk; ++walk) {
        BlockHead head = walk.Head();
        if (head.type != BlockAutoId && head.type != BlockAutoText)
            return head.length >= sizeof(uint32_t) ? Load<uint32_t>(walk.Value()) : 0;
    }
    return 0;
}

uint32_t CFG_GetCfgiMsgRst(const DMS_MSG *pstMsg)
{
    uint8_t phase = View(pstMsg).PhaseOf();
    return phase == MiddleAnswer || phase == Answer ? CFG_GetMessageResult(pstMsg) : 0;
}

uint32_t CMF_CheckCfgBlock(uint8_t ucMsgType, const CFG_CFGI_BLOCK *pstBlock, uint32_t)
{
    if (!pstBlock)
        return PLT_ERR_NULL;
    bool objects = ucMsgType == 3 || ucMsgType == 4 || ucMsgType == 6;
    if (!objects || pstBlock->usType == 23 || pstBlock->usType == 125 || pstBlock->usType == 145)
        return PLT_OK;
    constexpr uint32_t head = 20, fieldHead = 8;
    if (pstBlock->usLen < head - 4)
        return PLT_ERR_DAMAGED;
    // By length, not by the number of fields: some senders announce more than they write.
    uint32_t end = 4u + pstBlock->usLen;
    for (uint32_t place = head; place < end;) {
        if (place + fieldHead > end)
            return PLT_ERR_DAMAGED;
        place += fieldHead + Load<uint16_t>(reinterpret_cast<const uint8_t *>(pstBlock) + place + 6);
        if (place > end)
            return PLT_ERR_DAMAGED;
    }
    return PLT_OK;
}
