/*
 * Turns the changes asked for in an application message into command blocks, and answers questions
 * about single atoms. The usual path walks the blocks within the message's bounds, skips
 * parameters and actions, checks each atom against its class in the model and appends one command
 * to a byte vector. The vector is copied into allocated memory for the caller only after the last
 * atom has succeeded, so an error gives no partial result. Actions take a second walk, which
 * ignores the announced data length and reports a block that runs over, where the first walk
 * simply ends.
 */
#include "platform/model/atom.h"

#include <algorithm>

#include "platform/message/message.h"
#include "platform/message/view.h"
#include "platform/messaging/messaging.h"
#include "platform/model/class_block.h"
#include "platform/model/command_block.h"
#include "platform/model/table.h"
#include "platform/system/system.h"

using namespace model;

namespace
{

constexpr size_t BLOCK_COUNT = 24, DATA_LENGTH = 28, DATA = 44;
constexpr uint16_t ACTION = 11, DELETE_OP = 2;

bool IsParameter(uint16_t type)
{
    return type == 14 || type == 21 || type == 42;
}

// Atoms stand at any address.
CMF_ATOM HeadOf(const CMF_ATOM *atom)
{
    return Load<CMF_ATOM>(reinterpret_cast<const uint8_t *>(atom));
}
uint16_t TypeOf(const CMF_ATOM *atom)
{
    return Load<uint16_t>(reinterpret_cast<const uint8_t *>(atom));
}

// The blocks of an application message, each within the message.
class Blocks
{
public:
    explicit Blocks(const DMS_MSG *msg)
    {
        auto *bytes = reinterpret_cast<const uint8_t *>(msg);
        size_t length = message::View(msg).Length(); // also of copies that the component keeps
        if (length < DATA)
            return;
        m_at = bytes + DATA;
        // The nearer of two ends counts: with 100 data bytes announced the walk ends at byte 144,
        // but at 120 if the message itself is only 120 bytes long.
        m_end = bytes + std::min(length, DATA + Load<uint16_t>(bytes + DATA_LENGTH));
        m_left = Load<uint16_t>(bytes + BLOCK_COUNT);
    }
    // The next block, or null.
    const CMF_ATOM *Next()
    {
        // Four bytes hold type and length, so both can be read below. For a message shorter than
        // its head the members keep their defaults, and the count of 0 ends the walk at once.
        if (!m_left || m_end - m_at < 4)
            return nullptr;
        const uint8_t *block = m_at;
        size_t length = 4u + Load<uint16_t>(block + 2);
        // Nothing advances on this path, so further calls give null as well: a block that runs
        // over the end also hides those behind it.
        if (length > static_cast<size_t>(m_end - block))
            return nullptr;
        m_at += length;
        --m_left;
        return reinterpret_cast<const CMF_ATOM *>(block);
    }

private:
    const uint8_t *m_at = nullptr, *m_end = nullptr;
    uint32_t m_left = 0;
};

// Appends an atom as a command block. `byView`: the block names the class behind the view.
uint32_t Translate(const CMF_ATOM *atom, uint16_t number, bool byView, std::vector<uint8_t> &blocks)
{
    auto *bytes = reinterpret_cast<const uint8_t *>(atom);
    size_t length = 4u + Load<uint16_t>(bytes + 2);
    // The head is copied as a whole below, so it must first lie inside the atom.
    if (length < sizeof(CMF_ATOM))
        return Report(PLT_ERR_DOES_NOT_FIT, "length of an atom");
    CMF_ATOM head = HeadOf(atom);
    const ClassBlock *block = Model();
    const MIM_CLASS_INFO *info = block ? block->Find(head.uiClassId) : nullptr;
    if (!info)
        return Report(PLT_ERR_NOT_FOUND, "class of an atom");
    // One bit for each field, rounded up to whole 32-bit words: 32 fields take 4 bytes, 33 take 8.
    size_t bitmap = 4u * ((head.ucFieldNum + 31u) / 32);
    if (length < sizeof head + bitmap + info->uiRecLen)
        return Report(PLT_ERR_DOES_NOT_FIT, info->acName);
    const uint8_t *words = bytes + sizeof head, *values = words + bitmap;
    // A bitmap without a set bit selects all fields. So does one of no length, since all_of holds
    // for an empty range.
    bool all = std::all_of(words, values, [](uint8_t byte) { return byte == 0; });
    // A delete takes the key fields and does not look at the bitmap.
    auto wanted = [&](const MIM_FIELD_INFO &field) {
        if (head.usOpCode == DELETE_OP)
            return (field.ucFlags & PLT_FIELD_KEY) != 0;
        // Field numbers start at 1: field 34 is bit 33, which is bit 1 of the word at byte 4. A
        // field beyond the bitmap is left out unless all are wanted.
        uint32_t bit = field.usFid - 1u;
        return all || (bit / 32 * 4 < bitmap && (Load<uint32_t>(words + bit / 32 * 4) >> bit % 32 & 1) != 0);
    };
    // For a view only the class number in the command changes; the values are still laid out as
    // the atom's own class says.
    uint32_t cid = byView ? block->BehindView(info->uiCid) : info->uiCid;
    return AppendCommand(blocks, head.usOpCode, cid, number, *info, values, wanted)
               ? PLT_OK
               : Report(PLT_ERR_DOES_NOT_FIT, "command");
}

// Clears the results first, so that a failed allocation leaves null and zeros. The copy is needed
// because the vector ends with the calling function.
uint32_t GiveBlocks(const std::vector<uint8_t> &blocks, uint16_t count, void **ppObj, uint32_t *puiLen,
                    uint16_t *pusNum)
{
    *ppObj = nullptr;
    *puiLen = 0;
    *pusNum = 0;
    if (blocks.empty())
        return PLT_OK;
    *ppObj = QEB_Malloc_F(g_uiCmfMemPt, static_cast<uint32_t>(blocks.size()), __FILE__, __LINE__);
    if (!*ppObj)
        return Report(PLT_ERR_MEMORY, "command blocks");
    memcpy(*ppObj, blocks.data(), blocks.size());
    *puiLen = static_cast<uint32_t>(blocks.size());
    *pusNum = count;
    return PLT_OK;
}

uint32_t TranslateAll(const DMS_MSG *message, bool byView, void **ppObj, uint32_t *puiLen, uint16_t *pusNum)
{
    if (!message || !ppObj || !puiLen || !pusNum)
        return Report(PLT_ERR_NULL, "atoms");
    std::vector<uint8_t> blocks;
    uint16_t count = 0;
    Blocks walk(message);
    // The count rises only after a translation, so commands are numbered from 0 without gaps:
    // blocks of types 14, 0, 11 and 1 give commands 0 and 1.
    while (const CMF_ATOM *atom = walk.Next()) {
        if (IsParameter(TypeOf(atom)) || TypeOf(atom) == ACTION)
            continue;
        if (uint32_t code = Translate(atom, count, byView, blocks))
            return code;
        ++count;
    }
    return GiveBlocks(blocks, count, ppObj, puiLen, pusNum);
}

} // namespace

// The index counts parameters as well: types 14, 21, 1 give index 2. The result points into the
// caller's message and lasts no longer than that.
CMF_ATOM *CMF_GetValidInnerAtom(const DMS_MSG *pstMsg, uint16_t *pusIndex, CFG_LOCAL_DATA *)
{
    if (!pstMsg)
        return nullptr;
    Blocks walk(pstMsg);
    uint16_t index = 0;
    for (const CMF_ATOM *atom = walk.Next(); atom; atom = walk.Next(), ++index)
        if (!IsParameter(TypeOf(atom))) {
            if (pusIndex)
                *pusIndex = index;
            return const_cast<CMF_ATOM *>(atom);
        }
    return nullptr;
}

uint32_t CMF_GetClassId(const CMF_ATOM *pstAtom, uint32_t *puiCid, CFG_LOCAL_DATA *)
{
    if (!pstAtom || !puiCid)
        return Report(PLT_ERR_NULL, "atom");
    auto *bytes = reinterpret_cast<const uint8_t *>(pstAtom);
    // The class identifier fills the four bytes behind type and length. With a shorter atom
    // *puiCid keeps its value.
    if (Load<uint16_t>(bytes + 2) < 4)
        return Report(PLT_ERR_ARGUMENT, "length of an atom");
    *puiCid = Load<uint32_t>(bytes + 4);
    return PLT_OK;
}

bool CMF_IsValidInnerOperation(uint16_t usOpType)
{
    return usOpType <= DELETE_OP || usOpType == ACTION || usOpType == 25;
}

uint32_t CMF_TranslateObjFromAtom(const DMS_MSG *pstMsg, void **ppObj, uint32_t *puiLen, uint16_t *pusNum,
                                  CFG_LOCAL_DATA *)
{
    return TranslateAll(pstMsg, false, ppObj, puiLen, pusNum);
}

uint32_t CMF_TranslateObjFromDamAtom(const DMS_MSG *pstMsg, void **ppObj, uint32_t *puiLen, uint16_t *pusNum,
                                     CFG_LOCAL_DATA *)
{
    return TranslateAll(pstMsg, true, ppObj, puiLen, pusNum);
}

uint32_t CMF_TranslateObjFromActionAtom(const DMS_MSG *pstMsg, void **ppObj, uint32_t *puiLen, uint16_t *pusNum,
                                        CFG_LOCAL_DATA *)
{
    if (!pstMsg || !ppObj || !puiLen || !pusNum)
        return Report(PLT_ERR_NULL, "atoms");
    auto *bytes = reinterpret_cast<const uint8_t *>(pstMsg);
    const uint8_t *at = bytes + DATA, *end = bytes + PLT_MSG_MAX; // any message has that room
    std::vector<uint8_t> blocks;
    uint16_t count = 0;
    for (uint16_t left = Load<uint16_t>(bytes + BLOCK_COUNT); left; --left) {
        auto *atom = reinterpret_cast<const CMF_ATOM *>(at);
        // The first test makes sure that the length can be read, the second that the whole block
        // has room. Blocks that are no actions are tested too, since the next block is found
        // through their length.
        if (end - at < 4 || end - at < 4 + Load<uint16_t>(at + 2))
            return Report(PLT_ERR_DOES_NOT_FIT, "length of an atom");
        if (TypeOf(atom) == ACTION) {
            if (uint32_t code = Translate(atom, count, false, blocks))
                return code;
            ++count;
        }
        at += 4u + Load<uint16_t>(at + 2);
    }
    return GiveBlocks(blocks, count, ppObj, puiLen, pusNum);
}
