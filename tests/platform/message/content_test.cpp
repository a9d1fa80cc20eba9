/*
 * Builds messages, reads them back and compares single bytes, so that both the calls and the
 * layout on the wire are held fixed. A body starts with 44 bytes of head; blocks follow, and
 * offsets in the tests count from the start of the body. Owned messages are released by a smart
 * pointer, and some are also read from a copy with the component's shorter head. Further tests
 * cover queries, information codes, object trees and the turning of byte order. The byte order
 * settings are global, so the test that changes them sets them back at its end.
 */
#include <arpa/inet.h>
#include <array>
#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <string>
#include <vector>

#include "platform/message/message.h"
#include "platform/messaging/messaging.h"
#include "platform/result.h"

namespace
{

// Lets a unique pointer give the message back through the messaging call. The pointer does not
// call it for null.
struct Free {
    void operator()(DMS_MSG *msg) const { DMS_MsgFree(msg); }
};
using Msg = std::unique_ptr<DMS_MSG, Free>;

// The receiver is set because OwnCopy copies it into its head. The caller owns the message.
Msg Request(uint8_t type)
{
    DMS_MSG *msg = nullptr;
    EXPECT_EQ(0u, CMF_CreateInitMsg(type, 0x80CF0001, &msg));
    DMS_MsgRecvCidSet(msg, 0x80CB0101);
    return Msg(msg);
}

// The answer is derived from the request, which stays with its owner.
Msg AnswerTo(const Msg &request, uint8_t phase = PLT_PHASE_ANSWER)
{
    DMS_MSG *msg = nullptr;
    EXPECT_EQ(0u, CMF_CreateMsg(request.get(), phase, &msg));
    return Msg(msg);
}

// Copies the bytes out, because a field may stand at an offset that does not suit its type. The
// value comes in the order of this machine and the offset is not checked, so the caller must stay
// inside the body.
template <class T> T At(const Msg &msg, uint32_t offset)
{
    T value;
    memcpy(&value, reinterpret_cast<const char *>(msg.get()) + offset, sizeof value);
    return value;
}

// The component's own copy of a message: its own short head, and not a byte more than the body.
struct OwnCopy {
    // The block ends exactly with the body, so a memory checker can notice a reader that goes one
    // byte too far. Four words, two interface bytes and two fixed bytes make the 20 bytes in
    // front.
    explicit OwnCopy(const Msg &msg) : block(20 + DMS_MsgLenGet(msg.get()))
    {
        const uint32_t head[] = {0xA89B4DFE, DMS_MsgLenGet(msg.get()), DMS_MsgSendCidGet(msg.get()),
                                 DMS_MsgRecvCidGet(msg.get())};
        memcpy(block.data(), head, sizeof head);
        block[16] = DMS_QEB_MSG_GET_INTF(msg.get());
        block[17] = DMS_QEB_MSG_GET_SUB_INTF(msg.get());
        block[18] = 0xFE;
        block[19] = 0x4D;
        memcpy(block.data() + 20, msg.get(), DMS_MsgLenGet(msg.get()));
    }
    // Points into the block, so it is valid just as long as this copy lives, and it must not be
    // freed as a message.
    DMS_MSG *Body() { return reinterpret_cast<DMS_MSG *>(block.data() + 20); }
    std::vector<uint8_t> block;
};

// 320 is 44 bytes of message head, 16 of atom head and 260 of record. The 276 at offset 28 leaves
// out the message head, and the 272 at offset 46 also leaves out the first four bytes of the atom.
// The record begins at 44 + 16 = 60, where the 7 is found.
TEST(Atoms, TravelAsOthersExpectThem)
{
    Msg msg = Request(2);
    std::array<uint8_t, 260> record{7};
    ASSERT_EQ(0u, CMF_AddAtom(msg.get(), 0, 0x08156166, sizeof record, record.data(), 1));
    EXPECT_EQ(320u, DMS_MsgLenGet(msg.get()));
    EXPECT_EQ(0x4001, At<uint16_t>(msg, 0)); // 320, big-endian
    EXPECT_EQ(1, At<uint16_t>(msg, 24));
    EXPECT_EQ(276, At<uint16_t>(msg, 28));
    EXPECT_EQ(272, At<uint16_t>(msg, 46));
    EXPECT_EQ(0x08156166u, At<uint32_t>(msg, 48));
    EXPECT_EQ(7, At<uint8_t>(msg, 60));
}

// The same walk runs over the message and over the component's copy, so a reader may not rely on
// the longer head that a real message has in front.
TEST(Atoms, AreReadBackFromTheMessageAndFromTheComponentsCopy)
{
    Msg msg = Request(1);
    const uint32_t domain[] = {1, 2};
    ASSERT_EQ(0u, CMF_AddBlock(msg.get(), 14, sizeof domain, domain));
    uint32_t number = 42;
    ASSERT_EQ(0u, CMF_AddAtom(msg.get(), 11, 0x100, sizeof number, &number, 33));
    ASSERT_EQ(0u, CMF_AddAtom(msg.get(), 2, 0x200, 0, nullptr, 0));

    OwnCopy copy(msg);
    for (DMS_MSG *source : {msg.get(), copy.Body()}) {
        // Null starts the walk, and each call moves on from the atom it is given.
        CMF_ATOM *atom = nullptr;
        uint16_t opCode, sequence;
        void *record;
        uint32_t length;
        ASSERT_EQ(0u, CMF_GetNextAtom(source, &atom)); // parameters come, too
        EXPECT_EQ(14, atom->usOpCode);
        ASSERT_EQ(0u, CMF_GetNextAtom(source, &atom));
        EXPECT_EQ(0u, CMF_GetAtomOpCode(atom, &opCode));
        EXPECT_EQ(0u, CMF_GetAtomSeq(atom, &sequence));
        EXPECT_EQ(11, opCode);
        // The parameter block in front has no part in the numbering: this atom is 0 and the next
        // one is 1.
        EXPECT_EQ(0, sequence);
        ASSERT_EQ(0u, CMF_GetRecData(atom, &record, &length));
        EXPECT_EQ(4u, length);
        EXPECT_EQ(0, memcmp(record, &number, 4));
        // The last argument of CMF_AddAtom, 33, is the field marked as changed. Its neighbour 34
        // and field 0 must read as unchanged.
        EXPECT_TRUE(PLT_IsFieldModified(atom, 33));
        EXPECT_FALSE(PLT_IsFieldModified(atom, 34));
        EXPECT_FALSE(PLT_IsFieldModified(atom, 0));
        ASSERT_EQ(0u, CMF_GetNextAtom(source, &atom));
        EXPECT_EQ(0u, CMF_GetAtomSeq(atom, &sequence));
        EXPECT_EQ(1, sequence);
        // An atom without a record is valid; the call succeeds and hands out null.
        EXPECT_EQ(0u, CMF_GetRecData(atom, &record, &length));
        EXPECT_EQ(nullptr, record);
        // Past the last atom the walk ends with an error, unlike the walk over configuration
        // blocks, which succeeds and gives null.
        EXPECT_EQ(PLT_ERR_ARGUMENT, CMF_GetNextAtom(source, &atom));
    }
    // A copy has no room for more.
    EXPECT_EQ(PLT_ERR_ARGUMENT, CMF_AddAtom(copy.Body(), 0, 1, 4, &number, 1));
}

// Each atom takes 30016 bytes, so two make 60076 with the head. A third would need 90092, more
// than the 16-bit length at offset 0 can hold. A record of 70000 is too long by itself.
TEST(Atoms, ThatDoNotFitAreRefusedAndChangeNothing)
{
    Msg msg = Request(2);
    std::vector<uint8_t> record(30000);
    ASSERT_EQ(0u, CMF_AddAtom(msg.get(), 0, 1, 30000, record.data(), 1));
    ASSERT_EQ(0u, CMF_AddAtom(msg.get(), 0, 1, 30000, record.data(), 1));
    EXPECT_EQ(PLT_ERR_NO_ROOM, CMF_AddAtom(msg.get(), 0, 1, 30000, record.data(), 1));
    EXPECT_EQ(PLT_ERR_NO_ROOM, CMF_AddAtom(msg.get(), 0, 1, 70000, record.data(), 1));
    // Four bytes would still fit here, so it is the 256 that is refused, and with another error
    // than lack of room.
    EXPECT_EQ(PLT_ERR_ARGUMENT, CMF_AddAtom(msg.get(), 0, 1, 4, record.data(), 256));
    // After the refusals both the count and the length must be those of the two good atoms: a
    // failed call may not leave a half-written block behind.
    EXPECT_EQ(2, CMF_GetBlockNum(msg.get()));
    EXPECT_EQ(44u + 2 * 30016, DMS_MsgLenGet(msg.get()));
}

TEST(Atoms, FollowABlockThatWasWrittenByHand)
{
    Msg msg = Request(1);
    auto *body = reinterpret_cast<uint8_t *>(msg.get());
    // Type 14 and length 8 are followed by 8 bytes of zeros, 12 bytes in all. The block count and
    // the data length are written to match, but the message length is not, so the next atom has to
    // find its place by the data length: 44 + 12 = 56.
    const uint16_t one = 1, data = 12, block[] = {14, 8, 0, 0, 0, 0};
    memcpy(body + 24, &one, 2);
    memcpy(body + 28, &data, 2);
    memcpy(body + 44, block, sizeof block);
    uint32_t value = 5;
    ASSERT_EQ(0u, CMF_AddAtom(msg.get(), 11, 9, 4, &value, 1));
    EXPECT_EQ(11, At<uint16_t>(msg, 56));
    EXPECT_EQ(0, At<uint16_t>(msg, 64)); // the parameter has no number
    // The atom starts at 56 and takes 16 bytes of head and 4 of value, which ends at 76. The
    // length is thus set right for the block written by hand, too.
    EXPECT_EQ(76u, DMS_MsgLenGet(msg.get()));
}

TEST(ConfigurationBlocks, WalkResultAndCheck)
{
    uint32_t sender = 0x80970001, code = 0x800208;
    Msg msg(CFG_MsgAlloc(&sender, 1, 1, 6, 0));
    const uint32_t result[] = {code, 0};
    ASSERT_EQ(0u, CFG_AddBlock(msg.get(), 197, 4, &sender));
    ASSERT_EQ(0u, CFG_AddBlock(msg.get(), 45, sizeof result, result));
    CMF_SetTransType(msg.get(), PLT_PHASE_ANSWER);
    EXPECT_EQ(2, CFG_GetBlockNum(msg.get()));
    // Each block has 4 bytes of head: 4 + 4 for the first and 4 + 8 for the second make 20.
    EXPECT_EQ(20, At<uint16_t>(msg, 38));
    EXPECT_EQ(code, CFG_GetCfgiMsgRst(msg.get()));

    CFG_CFGI_BLOCK *block = nullptr;
    ASSERT_EQ(0u, CFG_GetBlockHeader(msg.get(), 0, &block));
    ASSERT_EQ(0u, CFG_GetNextBlock(msg.get(), &block));
    EXPECT_EQ(45, block->usType);
    EXPECT_EQ(0u, CFG_GetNextBlock(msg.get(), &block)); // the end is no failure here
    EXPECT_EQ(nullptr, block);
    // An index past the end is answered like the end of the walk, with success and null. Callers
    // have to look at the pointer, not just at the result.
    EXPECT_EQ(0u, CFG_GetBlockHeader(msg.get(), 2, &block));
    EXPECT_EQ(nullptr, block);

    // An object: 16 bytes of head, then fields {number, flags, type, length, value}.
    struct __attribute__((packed)) {
        // The length leaves out the type and itself: 16 bytes of head, 8 of field head and 4 of
        // value make 28. Packing keeps the compiler from putting gaps between the fields.
        uint16_t type = 0, length;
        uint8_t head[16]{};
        uint16_t field = 1, flags = 0, dataType = 6, valueLength;
        uint32_t value = 0;
    } object;
    // Length, value length and expected result. 28 with 4 is exact; with 5 the value would run one
    // byte over the end. In 27 the value is cut, and in 20 just 4 of the 8 bytes of a field head
    // are left. 16 is an object without fields and is valid; 15 does not even hold the head.
    for (auto [length, valueLength, expected] : {std::array{28u, 4u, 0u},
                                                 {28u, 5u, 0x00800213u},
                                                 {27u, 4u, 0x00800213u},
                                                 {20u, 0u, 0x00800213u},
                                                 {16u, 0u, 0u},
                                                 {15u, 0u, 0x00800213u}}) {
        object.length = static_cast<uint16_t>(length);
        object.valueLength = static_cast<uint16_t>(valueLength);
        auto *asBlock = reinterpret_cast<CFG_CFGI_BLOCK *>(&object);
        EXPECT_EQ(expected, CMF_CheckCfgBlock(3, asBlock, 0)) << length << " " << valueLength;
        EXPECT_EQ(0u, CMF_CheckCfgBlock(17, asBlock, 0)); // no objects in other messages
    }
}

TEST(Query, ConditionsAndOptionsTravelToTheOtherSide)
{
    Msg msg = Request(3);
    uint32_t id = 77, more = 5, last = 6;
    ASSERT_EQ(0u, PLT_AddQuery(msg.get(), PLT_QUERY_EXACT, 0x08152065));
    // This option is in the message before the conditions arrive, so adding them must cope with
    // data that is already there.
    ASSERT_EQ(0u, CMF_AddOptionData(msg.get(), &more, 4));
    // The 6 counts the zero that ends "hello"; without it the reader's text would have no end.
    ASSERT_EQ(0u, PLT_AddCond(msg.get(), 1, 3, 6, "hello"));
    ASSERT_EQ(0u, PLT_AddCond(msg.get(), 0, 4, 4, &id));
    ASSERT_EQ(0u, CMF_AddOptionData(msg.get(), &last, 4)); // replaces the first

    OwnCopy copy(msg);
    CMF_ATOM *atom = nullptr;
    ASSERT_EQ(0u, CMF_GetNextAtom(copy.Body(), &atom));
    uint8_t num = 0;
    // 9 is a value no condition here has, so the 0 below must have been written by the call.
    uint16_t type = 9;
    CMF_FLD_DESC field;
    const uint8_t *value;
    EXPECT_EQ(0u, CMF_GetCondNum(atom, &num));
    EXPECT_EQ(2, num);
    EXPECT_EQ(0u, CMF_GetCondType(atom, 1, &type));
    EXPECT_EQ(0, type);
    ASSERT_EQ(0u, CMF_GetTblFldCond(atom, 0, &field, &value));
    EXPECT_EQ(3, field.ucCompare);
    EXPECT_STREQ("hello", reinterpret_cast<const char *>(value));
    ASSERT_EQ(0u, CMF_GetTblFldCond(atom, 1, &field, &value));
    EXPECT_EQ(4, field.usFieldLen);
    EXPECT_EQ(0, memcmp(value, &id, 4));
    EXPECT_EQ(PLT_ERR_ARGUMENT, CMF_GetTblFldCond(atom, 2, &field, &value));
    // 4 and not 8: the second option took the place of the first and was not appended to it.
    EXPECT_EQ(4, CMF_GetOptionSize(copy.Body()));
    void *options;
    ASSERT_EQ(0u, CMF_GetOptionData(copy.Body(), &options));
    EXPECT_EQ(0, memcmp(options, &last, 4));

    // A query without its atom does not get past the first look.
    EXPECT_EQ(0u, CMF_MsgByteOrderRedemption(msg.get(), nullptr));
    // The temporary message lives until the whole expression ends, so the pointer stays valid
    // during the call.
    EXPECT_EQ(PLT_ERR_DAMAGED, CMF_MsgByteOrderRedemption(Request(3).get(), nullptr));
}

TEST(Query, RecordsFillTheAnswerAndSayWhenNoMoreFits)
{
    Msg answer = AnswerTo(Request(3));
    std::vector<uint8_t> record(20000, 1);
    // The status is set before the first record, and each area below repeats it.
    ASSERT_EQ(0u, CMF_AddQueryRec(answer.get(), PLT_QUERY_MORE));
    EXPECT_EQ(0u, CMF_AddRec(answer.get(), record.data(), 20000, 5));
    EXPECT_EQ(0u, CMF_AddRec(answer.get(), record.data(), 20000, 5));
    EXPECT_EQ(0u, CMF_AddRec(answer.get(), record.data(), 10, 5)); // another length, another area
    // 1 says that this record was taken but another of its size will not fit; 2 or more says that
    // it was not taken. The list of areas confirms it: of four long records three are there, two
    // in the first area and one in the last.
    EXPECT_EQ(1u, CMF_AddRec(answer.get(), record.data(), 20000, 5));
    EXPECT_LE(2u, CMF_AddRec(answer.get(), record.data(), 20000, 5));
    EXPECT_EQ(PLT_QUERY_MORE, CMF_GetMsgResult(answer.get()));

    void *place = nullptr;
    PLT_REC_AREA area;
    std::vector<std::array<uint32_t, 3>> areas;
    // Null starts the walk, and a nonzero result ends it.
    while (PLT_GetRecArea(answer.get(), &place, &area) == 0)
        areas.push_back({area.uiStatus, area.usRecLen, area.usRecNum});
    EXPECT_EQ((std::vector<std::array<uint32_t, 3>>{{2, 20000, 2}, {2, 10, 1}, {2, 20000, 1}}), areas);
}

// An answer needs an area of 12 bytes in front of its codes, so the first item stands at 44 + 12 =
// 56, even if nobody asked for the area. A middle answer may do without it, and then the item
// comes directly after the head at 44.
TEST(InformationCodes, StandInResultAreasOrAloneInMiddleAnswers)
{
    Msg request = Request(2);
    struct Case {
        uint8_t phase;
        bool area;
        uint32_t firstItem;
    } const cases[] = {{PLT_PHASE_ANSWER, true, 56},
                       {PLT_PHASE_ANSWER, false, 56},
                       {PLT_PHASE_MID_ANSWER, false, 44},
                       {PLT_PHASE_MID_ANSWER, true, 56}};
    for (const Case &c : cases) {
        Msg answer = AnswerTo(request, c.phase);
        if (c.area) {
            ASSERT_EQ(0u, CMF_AddOpInfoArea(answer.get(), 11, 0x800208, 3));
        }
        ASSERT_EQ(0u, CMF_AddInfoItem(answer.get(), 61));
        // A field goes to the item added last, here 61, so items and fields must be added in
        // reading order. 4611 comes after it and gets none.
        ASSERT_EQ(0u, CMF_AddInfoFieldEx(answer.get(), 25, 5, "text"));
        ASSERT_EQ(0u, CMF_AddInfoItemEx(answer.get(), 4611, 6));
        EXPECT_EQ(61u, At<uint32_t>(answer, c.firstItem));
        EXPECT_EQ(2u, CMF_GetInfoCodeNum(answer.get()));
        const CFGI_INFOCODE_ITEM *item = CMF_GetInfoCodeHandle(answer.get(), 0);
        ASSERT_TRUE(item);
        uint16_t type, length;
        const void *value;
        ASSERT_EQ(0u, CMF_GetInfoCodeField(item, 0, &type, &length, &value));
        EXPECT_STREQ("text", static_cast<const char *>(value));
        EXPECT_EQ(PLT_ERR_ARGUMENT, CMF_GetInfoCodeField(item, 1, &type, &length, &value));
        EXPECT_EQ(4611u, CMF_GetInfoCodeID(CMF_GetInfoCodeHandle(answer.get(), 1)));
        EXPECT_EQ(nullptr, CMF_GetInfoCodeHandle(answer.get(), 2));
        // Without an explicit area the return code reads as 0, both when the area was made along
        // the way and when there is none.
        EXPECT_EQ(c.area ? 0x800208u : 0u, CMF_GetRetCode(answer.get()));
    }
    Msg answer = AnswerTo(request);
    EXPECT_EQ(0u, CMF_SetRetCode(answer.get(), 0, 5));
    EXPECT_EQ(5u, CMF_GetRetCode(answer.get()));
    // An answer holds 255 codes and refuses the one after.
    for (int i = 0; i < 255; i++)
        ASSERT_EQ(0u, CMF_AddInfoItem(answer.get(), 1));
    EXPECT_NE(0u, CMF_AddInfoItem(answer.get(), 1));
}

// Codes gather in a manager that hangs on the local data, and are later written as bytes or turned
// into a tree. Their owner changes on the way, so the order of the calls at the end matters.
TEST(InformationCodes, AreCollectedUntilAnAnswerTakesThem)
{
    PLT_LOCAL_HEAD head{};
    auto *local = reinterpret_cast<CFG_LOCAL_DATA *>(&head);
    ASSERT_EQ(0u, CMF_LOCATION_Construct(local));
    CMF_INFOCODE_MANAGER *manager = CMF_LOCATION_GetInfoCodeManager(local);
    ASSERT_TRUE(manager);
    uint32_t code = 0x800208;
    CFG_INFOCODE_PARAS paras{
        .uiInfoCode = 387, .uiParaNum = 2, .auiType = {6, 25}, .auiLen = {4, 5}, .apvValue = {&code, "text"}};
    EXPECT_EQ(0u, CMF_InfoCodeParas_BuildInfoCode(&paras, local));
    paras.uiInfoCode = 0; // adds nothing
    EXPECT_EQ(0u, CMF_InfoCodeParas_BuildInfoCode(&paras, local));
    paras.uiInfoCode = 1;
    // Nine parameters are refused before anything is stored. With the code 0 that adds nothing,
    // the manager still holds just the first item.
    paras.uiParaNum = 9;
    EXPECT_EQ(PLT_ERR_ARGUMENT, CMF_InfoCodeParas_BuildInfoCode(&paras, local));
    EXPECT_EQ(1u, manager->uiItemNum);
    // 12 bytes for the item, 4 + 4 for the number and 4 + 5 for the text with its ending zero: 29.
    // A buffer of 28 is therefore refused, and one of 29 is filled exactly.
    EXPECT_EQ(12u + 8 + 9, CMF_InfoCodeManager_GetMsgLength(manager));

    std::vector<uint8_t> bytes(29);
    EXPECT_EQ(PLT_ERR_ARGUMENT, CMF_InfoCodeManager_WriteMsg(manager, bytes.data(), 28, local));
    EXPECT_EQ(0u, CMF_InfoCodeManager_WriteMsg(manager, bytes.data(), 29, local));
    auto *item = reinterpret_cast<CFGI_INFOCODE_ITEM *>(bytes.data());
    uint16_t type, length;
    const void *value;
    ASSERT_EQ(0u, CMF_GetInfoCodeField(item, 1, &type, &length, &value));
    EXPECT_STREQ("text", static_cast<const char *>(value));

    // Counting starts at 1 because one item is already there; 254 more reach the limit of 255.
    for (uint32_t i = 1; i < 255; i++)
        ASSERT_EQ(0u, CMF_InfoCodeManager_PushItem(manager, CFGI_INFOCODE_ITEM_Copy(item), local));
    CFGI_INFOCODE_ITEM *tooMany = CFGI_INFOCODE_ITEM_Copy(item);
    EXPECT_EQ(PLT_ERR_TOO_MANY_CODES, CMF_InfoCodeManager_PushItem(manager, tooMany, local));
    // The manager takes over an item only if the push succeeds. A refused one still belongs to the
    // caller, who has to free it.
    QEB_Free_F(tooMany, __FILE__, __LINE__);

    CMF_MOTREE *tree = CMF_InfoCodeManager_BuildMoTree(manager, nullptr, local);
    ASSERT_TRUE(tree);
    // Each search starts below the node found before, and null means the top level.
    CMF_MONODE *result = PLT_MOTreeFind(tree, nullptr, 5), *details = PLT_MOTreeFind(tree, result, 2);
    uint32_t shown = 0;
    PLT_MOTreeNodeGet(PLT_MOTreeFind(tree, details, 1), nullptr, nullptr, &shown, nullptr);
    EXPECT_EQ(387u, shown);
    CMF_MOTree_Delete(tree);

    // This empties the manager but leaves it usable for the question that follows. It goes away
    // with the local data, after which the old pointer must not be used.
    CMF_InfoCodeManager_Destruct(manager);
    EXPECT_TRUE(CMF_InfoCodeManager_IsEmpty(manager));
    CMF_LOCATION_Destruct(local);
    EXPECT_EQ(nullptr, CMF_LOCATION_GetInfoCodeManager(local));
}

TEST(ObjectTree, IsWrittenInPiecesAndReadBack)
{
    CMF_MOTREE *tree = PLT_MOTreeCreate(nullptr);
    // The 5 set here is changed to 6 further down by RDMI_ObjTree_SetOpCode, after the records
    // have been added.
    PLT_MOTreeAddInt(tree, nullptr, PLT_MO_KIND, 5);
    CMF_MONODE *records = PLT_MOTreeAddContainer(tree, nullptr, PLT_MO_RECORDS);
    for (uint32_t classId : {100u, 200u}) {
        CMF_MONODE *record = PLT_MOTreeAddContainer(tree, records, 3);
        PLT_MOTreeAddInt(tree, record, 5, classId);
        PLT_MOTreeAddBytes(tree, PLT_MOTreeAddContainer(tree, record, 6), 1, "name", 5);
    }
    EXPECT_EQ(0u, RDMI_ObjTree_SetOpCode(tree, 6));

    // Ten bytes more than announced: the count of written bytes can then show a wrong
    // announcement.
    std::vector<uint8_t> bytes(CMF_MOTree_GetWriteLen(tree) + 10);
    void *iterator = CMF_MOTree_CreateWriteIterEx(tree);
    uint32_t written = 0;
    // Seven bytes at a time cut through numbers and texts, so the iterator has to remember its
    // place even within a node. 0 ends the loop.
    while (uint32_t more = CMF_MOTree_WriteEx(tree, iterator, bytes.data() + written, 7))
        written += more;
    CMF_MOTree_DestroyWriteIterEx(iterator);
    ASSERT_EQ(bytes.size() - 10, written);
    EXPECT_EQ(0u, CMF_MOTree_WriteEx(tree, nullptr, bytes.data(), written - 1)); // all or nothing
    CMF_MOTree_Delete(tree);

    // The first tree is already deleted, so what is found now can come from the bytes alone.
    tree = CMF_MOTree_Read(nullptr, bytes.data(), written);
    ASSERT_TRUE(tree);
    CMF_MONODE *first = CMF_MOTree_GetFirstClass(tree, nullptr, PLT_MO_RECORDS);
    // The record found before is the starting point for the next one; after the last comes null.
    CMF_MONODE *second = CMF_MOTree_GetFirstClass(tree, first, PLT_MO_RECORDS);
    EXPECT_EQ(100u, CMF_MOTree_GetClassId(first));
    EXPECT_EQ(200u, CMF_MOTree_GetClassId(second));
    EXPECT_EQ(nullptr, CMF_MOTree_GetFirstClass(tree, second, PLT_MO_RECORDS));
    CMF_MOTree_Delete(tree);
    // Each shorter length must be recognised as cut off, except where the cut falls just behind a
    // complete node. Deleting gets null whenever reading failed.
    for (uint32_t cut = 1; cut < written; cut++) {
        CMF_MOTREE *part = CMF_MOTree_Read(nullptr, bytes.data(), cut);
        EXPECT_TRUE(!part || cut == 12) << cut; // 12: the first node alone is whole
        CMF_MOTree_Delete(part);
    }
}

TEST(ByteOrder, OfABoardThatIsDifferentIsConvertedBothWays)
{
    uint32_t sender = 0x80CB0101;
    Msg cfgi(CFG_MsgAlloc(&sender, 17, 1, 6, 8)), app = AnswerTo(Request(2));
    CMF_SetSessionID(cfgi.get(), 0x1234);
    // The head as it was, kept to show that turning it twice gives back the same 48 bytes.
    std::string before(reinterpret_cast<char *>(cfgi.get()), 48);
    EXPECT_FALSE(CMF_IsCfgiNeedTranslate(1, 6, 0));
    // A different order on the wire makes type 6 need translation, while 0 in its place still
    // needs none.
    PLT_SetWireOrder(1);
    EXPECT_TRUE(CMF_IsCfgiNeedTranslate(1, 6, 0));
    EXPECT_FALSE(CMF_IsCfgiNeedTranslate(1, 0, 0));
    PLT_SetWireOrder(0);
    CMF_CFGI_ConvertMsgHTON(cfgi.get());
    // Bytes 12 34 are now exchanged, and for the 32-bit number ntohl gets the 17 back, so fields
    // are turned by their own width.
    EXPECT_EQ(0x3412, CMF_GetSessionID(cfgi.get()));
    EXPECT_EQ(17u, ntohl(cfgi->uiTransNoBe));
    CMF_CFGI_ConvertMsgNTOH(cfgi.get());
    EXPECT_EQ(before, std::string(reinterpret_cast<char *>(cfgi.get()), 48));

    EXPECT_EQ(0u, CMF_MsgByteOrderRedemption(app.get(), nullptr));
    EXPECT_EQ(4, app->ucFlag & 4);
    // The flag is cleared so that the second call has to decide afresh. With board 1 set to the
    // other order, bit 4 must stay off.
    app->ucFlag = 0;
    PLT_SetByteOrder(1, 0);
    EXPECT_EQ(0u, CMF_MsgByteOrderRedemption(app.get(), nullptr));
    EXPECT_EQ(0, app->ucFlag & 4);

    CMF_AddOpInfoArea(app.get(), 11, 0x800208, 3);
    CMF_AddInfoItem(app.get(), 61);
    before.assign(reinterpret_cast<char *>(app.get()), DMS_MsgLenGet(app.get()));
    // This receiver is not on the board with the other order, so not a byte may change. The next
    // call differs in the receiver alone and turns the body.
    EXPECT_EQ(0u, CMF_ReverseAppMsgBeforeSendIfNecessay(app.get(), 0, 0x80CB0201, 1, 0, nullptr));
    EXPECT_EQ(before, std::string(reinterpret_cast<char *>(app.get()), before.size()));
    EXPECT_EQ(0u, CMF_ReverseAppMsgBeforeSendIfNecessay(app.get(), 0, sender, 1, 0, nullptr));
    // The return code stands 4 bytes into the area at 44 and the first code directly behind the
    // area, so both the area and its items were turned.
    EXPECT_EQ(htonl(0x800208), At<uint32_t>(app, 48));
    EXPECT_EQ(htonl(61), At<uint32_t>(app, 56));
    EXPECT_EQ(0u, CMF_ReverseReceivedAppMsg(app.get(), sender, 0, 1, 0, nullptr));
    EXPECT_EQ(before, std::string(reinterpret_cast<char *>(app.get()), before.size()));
    // Board 1 gets its usual order back, since the setting would otherwise reach the tests that
    // follow.
    PLT_SetByteOrder(1, 1);
}

// No event gives 51, a known one its own reason, and an unknown one the general 24. A reason need
// not have everything: 1 has a description but no information code, and 51 has no description, so
// callers must expect an error or null.
TEST(Busy, LockEventsBecomeReasons)
{
    EXPECT_EQ(51u, CMF_GetSysLockRetByLockEvent(0));
    EXPECT_EQ(2u, CMF_GetSysLockRetByLockEvent(0x800265));
    EXPECT_EQ(24u, CMF_GetSysLockRetByLockEvent(0x123));
    uint32_t code = 0;
    EXPECT_EQ(0u, CMF_GetInfoCodeByBusyEvent(2, &code));
    EXPECT_EQ(12954u, code);
    EXPECT_EQ(PLT_ERR_NOT_FOUND, CMF_GetInfoCodeByBusyEvent(1, &code));
    EXPECT_NE(nullptr, CMF_GetSysBusyDescByEvent(1));
    EXPECT_EQ(nullptr, CMF_GetSysBusyDescByEvent(51));
}

} // namespace
