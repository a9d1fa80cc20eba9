/*
 * Checks how a message is written to the debug log and how an operation by a user is told from one
 * by the system. Both tests start from a hand-made commit response with a single result block and
 * then change its header to get the case they need. The log level is global, so it is raised only
 * where output is wanted and put back after each test.
 */
#include "debug/display/message_print.h"

#include "debug/trace/operation_trace.h"
#include "debug/trace/template_trace.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "session/session.h"
#include "tests/fixture/component.h"

namespace
{

class MessagePrint : public ComponentTest
{
protected:
    void TearDown() override
    {
        g_stCmfLogger.uiLevel = 4;
        ComponentTest::TearDown();
    }
    Msg Response(uint32_t uiResult)
    {
        Msg msg(CFG_MsgCreate(CID, 52));
        CFG_CommMsgRecvIIDSet(msg.get(), CFG_INTF_SMP, CFG_SUBINTF_CFG);
        CFG_CFGI_MSG_HDR *pstHead = CfgiHead(msg.get());
        pstHead->ucMsgType = CFG_CFGI_COMMIT;
        pstHead->usTransType = CFG_MSGTRANS_TYPE_TER_RSP;
        pstHead->usBlockNum = 1;
        pstHead->usDataLen = 12;
        // The first word holds block type 45 and, in its upper half, the length 8 of the two words
        // after it. With its own 4 bytes that makes the 12 of usDataLen.
        uint32_t auiBlock[3] = {45 | 8 << 16, uiResult, 0};
        memcpy(pstHead + 1, auiBlock, sizeof(auiBlock));
        return msg;
    }
};

TEST_F(MessagePrint, NamesTheResultOfAResponse)
{
    g_stCmfLogger.uiLevel = 8;
    CFG_MsgDebug(CID, 1, "text", Response(CFG_ERR_SYSTEM_BUSY).get());
    EXPECT_EQ(PLT_LogCount(PLT_SINK_DEBUG, 0, "(CFG_ERR_SYSTEM_BUSY)"), 1u);
    CFG_MsgDebug(CID, 1, "text", Response(0x202A0056).get());
    EXPECT_EQ(PLT_LogCount(PLT_SINK_DEBUG, 0, "Other module"), 1u);

    Msg msg = Response(0);
    // The header now claims 60000 blocks where there is one; copying and printing must cope with
    // that and still return CFG_OK.
    CfgiHead(msg.get())->usBlockNum = 60000; // more than there are
    DMS_MSG *pstCopy = CFG_CopyCommMsg(msg.get(), pstLocal);
    EXPECT_EQ(CFG_MsgDebug(CID, 1, "text", pstCopy), CFG_OK);
    CFG_FreeCommMsg(pstCopy, pstLocal);
}

TEST_F(MessagePrint, TellsUsersFromTheSystem)
{
    AddSession(40);
    AddSession(41)->uiType = CFG_SSN_KIND_BUILDRUN;
    Msg msg = Response(0);
    CfgiHead(msg.get())->usSessionId = 40;
    // Sender and session must both fit: session 41 fails with this sender, and session 40 fails
    // once the component itself is the sender.
    CFG_CommMsgRecvIdSet(msg.get(), 0x80970001);
    EXPECT_TRUE(CFG_IsUserOperation(msg.get(), pstLocal));
    CfgiHead(msg.get())->usSessionId = 41;
    EXPECT_FALSE(CFG_IsUserOperation(msg.get(), pstLocal));
    CfgiHead(msg.get())->usSessionId = 40;
    CFG_CommMsgRecvIdSet(msg.get(), PID);
    EXPECT_FALSE(CFG_IsUserOperation(msg.get(), pstLocal));
    EXPECT_FALSE(CFG_IsCfgTmpltOperation(msg.get(), pstLocal));
}

} // namespace
