/*
 * Checks the life of a message block: allocation, clearing, copying and the test of its lengths.
 * No process is started, as these calls work without the loop. Each test frees what it allocates,
 * copies and built messages included, because they are blocks of their own.
 */
#include "process.h"

TEST(MessageBlock, HasRoomForTheLongestBodyAndIsZeroAgainForTheNextOwner)
{
    DMS_MSG *msg = QEB_MsgAlloc_F(7, 8, __FILE__, __LINE__);
    ASSERT_TRUE(msg);
    EXPECT_EQ(7u, DMS_MsgSendCidGet(msg));
    // Dirties the block far beyond the 8 bytes asked for, so that a part left uncleared for the
    // next owner would show in the count of zeros below.
    memset(static_cast<void *>(msg), 0xFF, PLT_MSG_MAX);
    DMS_MsgLenSet(msg, PLT_MSG_MAX);
    // A length above the maximum is ignored and the earlier one stays.
    DMS_MsgLenSet(msg, PLT_MSG_MAX + 1);
    EXPECT_EQ(PLT_MSG_MAX, DMS_MsgLenGet(msg));
    DMS_MsgFree(msg);

    DMS_MSG *next = QEB_MsgAlloc_F(0, 8, __FILE__, __LINE__);
    auto *bytes = reinterpret_cast<uint8_t *>(next);
    EXPECT_EQ(PLT_MSG_MAX, std::count(bytes, bytes + PLT_MSG_MAX, 0));
    EXPECT_EQ(nullptr, CMF_FreeMsgRtnPtr(next));

    EXPECT_EQ(nullptr, QEB_MsgAlloc_F(0, PLT_MSG_MAX + 1, __FILE__, __LINE__));
    PLT_FailNext(PLT_FAIL_ALLOC, 1);
    EXPECT_EQ(nullptr, QEB_MsgAlloc_F(0, 8, __FILE__, __LINE__));
}

TEST(MessageBlock, CopiesKeepTheAddressesOfBothKindsOfMessage)
{
    uint32_t sender = 0x80CB0101;
    DMS_MSG *msg = CFG_MsgAlloc(&sender, 17, 1, 6, 8);
    ASSERT_TRUE(msg);
    // The length counts 40 bytes of head and 8 of body, in network order.
    EXPECT_EQ(48u, ntohs(msg->usLenBe));
    EXPECT_EQ(17u, ntohl(msg->uiTransNoBe));
    DMS_MsgRecvCidSet(msg, 5);

    // The component's own copy: 20 bytes of head, then the body.
    struct {
        uint32_t magic = 0xA89B4DFE, length = 12, sender = 3, receiver = 4;
        uint8_t intf = 1, subIntf = 9;
        uint16_t magic2 = 0x4DFE;
        char body[12] = "hello world";
    } own;

    // CFG_CopyMsg gets a pointer to the body of own and must find the head in the 20 bytes before
    // it: sender 3 stays 3, and interface 1 with 9 becomes 0x0109.
    DMS_MSG *copy = CFG_CopyMsg(msg), *ofOwn = CFG_CopyMsg(reinterpret_cast<DMS_MSG *>(own.body));
    EXPECT_EQ(sender, DMS_MsgSendCidGet(copy));
    EXPECT_EQ(5u, DMS_MsgRecvCidGet(copy));
    EXPECT_EQ(0x0106, DMS_MsgRecvIidGet(copy));
    EXPECT_EQ(0, memcmp(msg, copy, 48));
    EXPECT_EQ(3u, DMS_MsgSendCidGet(ofOwn));
    EXPECT_EQ(0x0109, DMS_MsgRecvIidGet(ofOwn));
    EXPECT_STREQ("hello world", reinterpret_cast<char *>(ofOwn));

    // The holder keeps a copy, so msg may be freed at once and more than one message can be built
    // from it.
    void *holder = CMF_MsgHolder_Construct(msg);
    DMS_MsgFree(msg);
    for (int i = 0; i < 2; i++) {
        DMS_MSG *built = CMF_MsgHolder_BuildMsg(holder);
        EXPECT_EQ(17u, ntohl(built->uiTransNoBe));
        EXPECT_EQ(5u, DMS_MsgRecvCidGet(built));
        DMS_MsgFree(built);
    }
    CMF_MsgHolder_Destruct(holder);
    DMS_MsgFree(copy);
    DMS_MsgFree(ofOwn);
}

TEST(MessageBlock, TellsDamagedLengths)
{
    // length is what is allocated, ownLength what the message claims: 40 of 80 is accepted, 41 of
    // 40 is not. For type 3 the block's length stands at offset 26 and its content starts at 28,
    // so in 30 bytes a block of 2 fits and one of 3 does not. Flag 4 says that this length is in
    // the board's own order; without it 0x0200 is read as 2.
    struct Case {
        const char *what;
        uint16_t interface;
        uint32_t length, ownLength;
        uint8_t type, flag;
        uint16_t block; // at offset 26, host order
        uint32_t result;
    } const cases[] = {
        {"shortest configuration message", 0x0106, 40, 40, 0, 0, 0, 0},
        {"configuration message without its head", 0x0106, 39, 39, 0, 0, 0, 0x00800213},
        {"longer than what came", 0x0106, 40, 41, 0, 0, 0, 0x00800213},
        {"shorter than what came", 0x0106, 80, 40, 0, 0, 0, 0},
        {"application message", 0x0100, 44, 44, 0, 0, 0, 0},
        {"application message without its head", 0x0100, 43, 43, 0, 0, 0, 0x00800213},
        {"between the boards", 0x0109, 24, 24, 1, 0, 0, 0},
        {"between the boards, block as it travels", 0x0109, 30, 30, 3, 0, 0x0200, 0},
        {"between the boards, block in this board's order", 0x0109, 30, 30, 3, 4, 2, 0},
        {"between the boards, block too long", 0x0109, 30, 30, 3, 4, 3, 0x00800213},
        {"between the boards, without a block", 0x0109, 24, 24, 3, 0, 0, 0},
        {"between the boards, part of a block's head", 0x0109, 27, 27, 3, 0, 0, 0x00800213},
        {"between the boards, answer", 0x0109, 31, 31, 3, 0x80, 0, 0x00800213},
        {"an order of the framework", 0x0024, 8, 8, 8, 0, 0, 0},
        {"not even a head", 0x0024, 7, 7, 8, 0, 0, 0x00800213},
    };
    for (const Case &c : cases) {
        DMS_MSG *msg = QEB_MsgAlloc_F(1, c.length, __FILE__, __LINE__);
        DMS_QEB_MSG_SET_INTF(msg, c.interface >> 8);
        DMS_QEB_MSG_SET_SUB_INTF(msg, c.interface & 0xFF);
        msg->usLenBe = htons(static_cast<uint16_t>(c.ownLength));
        msg->ucMsgType = c.type;
        msg->ucFlag = c.flag;
        if (c.block)
            memcpy(reinterpret_cast<char *>(msg) + 26, &c.block, 2);
        EXPECT_EQ(c.result, CMF_CheckQEBMsgValidity(msg)) << c.what;
        DMS_MsgFree(msg);
    }
}
