// Reads a message in every way there is. The first byte says what kind of message it is, the
// others are its body. The body lies in a block of exactly its length, so that the address
// sanitizer sees every read beyond it.
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>

#include "platform/message/message.h"
#include "platform/messaging/messaging.h"

namespace damaged
{

// The kinds are bits and may be combined. For the sub-interface Configuration wins over
// BetweenBoards, and that over Notice, while Notice alone decides the interface: 9 gives interface
// 0 and sub-interface 6.
enum Kind : uint8_t { Configuration = 1, TrueLength = 2, BetweenBoards = 4, Notice = 8 };

inline uint64_t sum = 0; // of all that is handed out, so that it is really read

// The length is the one a reader has reported. If it reaches beyond the body, this loop makes the
// sanitizer stop. A null address is skipped.
inline void Touch(const void *data, uint32_t length)
{
    for (uint32_t i = 0; data && i < length; i++)
        sum += static_cast<const uint8_t *>(data)[i];
}

inline void ReadAtoms(const DMS_MSG *msg)
{
    // The walk starts from null, and each call moves on from the atom before it.
    CMF_ATOM *atom = nullptr;
    while (CMF_GetNextAtom(msg, &atom) == 0) {
        uint16_t opCode = 0, sequence = 0, type = 0;
        uint8_t num = 0;
        void *record = nullptr;
        uint32_t length = 0;
        CMF_GetAtomOpCode(atom, &opCode);
        // An atom without a readable sequence is passed over, but the walk continues behind it.
        if (CMF_GetAtomSeq(atom, &sequence) != 0)
            continue;
        if (CMF_GetRecData(atom, &record, &length) == 0)
            Touch(record, length);
        sum += PLT_IsFieldModified(atom, 1) + PLT_IsFieldModified(atom, 255);
        CMF_GetCondNum(atom, &num);
        // The index equal to the count is asked for as well: two conditions give 0, 1 and 2. The
        // value is read only on success, because nothing has set it otherwise.
        for (uint32_t i = 0; i <= num; i++) {
            CMF_FLD_DESC field;
            const uint8_t *value;
            CMF_GetCondType(atom, i, &type);
            if (CMF_GetTblFldCond(atom, i, &field, &value) == 0)
                Touch(value, field.usFieldLen);
        }
    }
}

inline void ReadBlocks(const DMS_MSG *msg)
{
    CFG_CFGI_BLOCK *block = nullptr;
    for (CFG_GetBlockHeader(msg, 0, &block); block; CFG_GetNextBlock(msg, &block)) {
        // The content begins right behind the block's header.
        Touch(block + 1, block->usLen);
        sum += CMF_CheckCfgBlock(3, block, 0);
        if (CFG_GetNextBlock(msg, &block) != 0 || !block)
            break;
    }
    // The walk over record areas keeps its position in place, which has to be null at the start.
    void *place = nullptr;
    PLT_REC_AREA area;
    while (PLT_GetRecArea(msg, &place, &area) == 0)
        Touch(area.pucRecs, area.usRecNum * area.usRecLen);
}

inline void ReadRest(const DMS_MSG *msg)
{
    uint32_t num = CMF_GetInfoCodeNum(msg);
    // The count comes from a message that may be damaged, so the limit of 300 bounds the time one
    // input can take.
    for (uint32_t i = 0; i < std::min(num, 300u); i++) {
        const CFGI_INFOCODE_ITEM *item = CMF_GetInfoCodeHandle(msg, i);
        uint16_t type, length;
        const void *value;
        // There is no count of fields; the first index that is refused ends the item.
        for (uint32_t n = 0; CMF_GetInfoCodeField(item, n, &type, &length, &value) == 0; n++)
            Touch(value, length);
    }
    void *options = nullptr;
    if (CMF_GetOptionData(msg, &options) == 0)
        Touch(options, CMF_GetOptionSize(msg));
    // The values don't matter here, only that each of these readers copes with the message. Adding
    // them up keeps the calls from being dropped.
    sum += CMF_GetMsgResult(msg) + CFG_GetCfgiMsgRst(msg) + CMF_GetSessionID(msg) + CMF_GetVRID(msg) +
           CMF_GetAppPID(msg) + CMF_GetInnerCfgParallelFactor(msg) + CMF_CheckQEBMsgValidity(msg);
    CMF_MO_MSG_INFO info;
    if (CMF_MOMsgInfo_ParseCfgBlock(msg, &info) == 0)
        if (CMF_MOTREE *tree = CMF_MOTree_Read(nullptr, info.pvData, info.uiLen)) {
            // The tree is built from the parsed block and belongs to this function. Without the
            // delete below each such input would leak one.
            sum += CMF_MOTree_GetWriteLen(tree) + CMF_MOTree_GetClassId(CMF_MOTree_GetFirstClass(tree, nullptr, 4));
            CMF_MOTree_Delete(tree);
        }
}

// What a received message goes through, then additions to it, as far as they are taken.
inline void ConvertAndExtend(DMS_MSG *msg)
{
    // The fields are reversed only if the message's own structure could be converted, as they are
    // found through it.
    if (CMF_MsgByteOrderRedemption(msg, nullptr) == 0) {
        CMF_FLD_DESC field;
        const uint8_t *value;
        // Some readers of queries don't walk: the first look has promised that the atom is there.
        if (CMF_GetMsgType(msg) == 3 && CMF_GetTransType(msg) == 0 && DMS_QEB_MSG_GET_INTF(msg) == 1 &&
            CMF_GetTblFldCond(reinterpret_cast<const char *>(msg) + 44, 0, &field, &value) == 0)
            Touch(value, field.usFieldLen);
        CMF_ReverseReceivedAppMsg(msg, 0, 0, 1, 0, nullptr);
        CMF_ReverseReceivedImiMsg(msg, 0, 0, 0, 0x28, nullptr);
    }
    // The additions are tried even when the conversion has failed, and their results are ignored:
    // being refused is as good an answer as being taken.
    CMF_AddOptionData(msg, "12345", 5);
    CMF_AddInfoItem(msg, 61);
    CMF_AddInfoFieldEx(msg, 25, 3, "ab");
    CMF_AddAtom(msg, 1, 2, 3, "rec", 40);
    CMF_AddRec(msg, "record", 7, 9);
    PLT_AddCond(msg, 1, 0, 4, "key");
    CMF_SetRetCode(msg, 1, 7);
    // A second, shorter option comes after the other additions, when the message may already hold
    // one of five bytes.
    CMF_AddOptionData(msg, "123", 3);
}

inline void ReadEverything(const uint8_t *data, size_t size)
{
    // The shortest input is the kind byte and eight bytes of body. Anything longer than
    // PLT_MSG_MAX is left out.
    if (size < 9 || size > PLT_MSG_MAX)
        return;
    uint8_t kind = data[0];
    uint32_t length = static_cast<uint32_t>(size - 1);
    // The head is made up here instead of coming from the input, so that damaged bodies get past
    // the checks of the head.
    const struct {
        uint32_t magic = 0xA89B4DFE, length, sender = 0x80CF0001, receiver = 0x80CB0101;
        uint8_t intf, subIntf;
        uint16_t magic2 = 0x4DFE;
    } head{.length = length,
           .intf = static_cast<uint8_t>(kind & Notice ? 0 : 1),
           .subIntf = static_cast<uint8_t>(kind & Configuration   ? 6
                                           : kind & BetweenBoards ? 9
                                           : kind & Notice        ? 0x28
                                                                  : 0)};
    // The body is placed directly behind the head, so padding would move it away from where the
    // head's readers count back from.
    static_assert(sizeof head == 20);

    auto block = std::make_unique<uint8_t[]>(sizeof head + length);
    memcpy(block.get(), &head, sizeof head);
    memcpy(block.get() + sizeof head, data + 1, length);
    auto *copy = reinterpret_cast<DMS_MSG *>(block.get() + sizeof head);
    // The length in the message is big-endian: a body of 258 bytes, 0x0102, is stored as 0x0201.
    // Without this bit the field keeps whatever the input says, which may be more than there is.
    if (kind & TrueLength)
        copy->usLenBe = __builtin_bswap16(static_cast<uint16_t>(length));
    // The untouched message is read first, because the conversions further down change it in
    // place.
    ReadAtoms(copy);
    ReadBlocks(copy);
    ReadRest(copy);

    // The copy is converted and extended while the original stays in wire order for the last step.
    // It has to be released with DMS_MsgFree.
    DMS_MSG *msg = CFG_CopyMsg(copy);
    if (kind & Configuration)
        CMF_CFGI_ConvertMsgNTOH(msg);
    ConvertAndExtend(msg);
    ReadAtoms(msg);
    ReadRest(msg);
    DMS_MsgFree(msg);
    // In place, where nothing lies behind the last byte.
    if (CMF_MsgByteOrderRedemption(copy, nullptr) == 0) {
        CMF_ReverseReceivedAppMsg(copy, 0, 0, 1, 0, nullptr);
        CMF_ReverseReceivedImiMsg(copy, 0, 0, 0, 0x28, nullptr);
    }
}

} // namespace damaged
