// A component beside this one has the configuration saved under a name of its choice.
#include <filesystem>

#include "file/save/machine_save.h"
#include "file/save/save.h"
#include "frame/entry/timer_dispatch.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/queue/message_context.h"
#include "session/lock/startup_lock.h"
#include "tests/fixture/board.h"

namespace
{

// Has a second session, that of a component, ask for saves by message while a user is logged in.
// The first half sends requests through the normal path and checks the good, the unknown and the
// locked case. The second half builds a request by hand and gives it straight to the handler, so
// that it stays waiting and its timeout can be fired at once. After each failure a further save
// must succeed, which shows that no lock or session was left behind.
TEST_F(BoardScenario, ComponentsHaveTheConfigurationSaved)
{
    constexpr uint32_t ENOUGH_MS = 60000;
    User user(*this);
    board::Session component(Agent());
    ASSERT_EQ(Wait(component.Open({})), 0u);
    auto save = [&](uint16_t block, const std::string &name) {
        board::Writer request(Agent().Id(), CFG_CFGI_SAVE, component.Id(), Agent().NextTransNo());
        // The length counts the closing zero, so the name arrives as a complete C string.
        request.Add(block, {reinterpret_cast<const uint8_t *>(name.c_str()), name.size() + 1});
        return Ask(Agent().Ask(request.Take()), ENOUGH_MS).result;
    };
    auto exists = [](const std::string &name) { return std::filesystem::exists(Real("home/" + name)); };

    EXPECT_EQ(save(CFG_SAVE_KIND_CONFIG, "machine.cfg"), 0u);
    EXPECT_TRUE(exists("machine.cfg"));
    EXPECT_EQ(save(31, "other.cfg"), CFG_ERR_COMPMSG_UNKNOWN);
    EXPECT_EQ(save(CFG_BLOCK_SAVE, ""), CFG_ERR_COMPMSG_UNKNOWN) << "only the component keeps checkpoints so";
    EXPECT_EQ(user.Edit("port port2"), 0u);
    EXPECT_EQ(user.Commit(), 0u);

    // The user's session holds the lock on the startup file, so the component's save is refused
    // and no file may appear.
    EXPECT_EQ(CFG_ExecStartupLock(Local()->uiLrID, 0, user.Id(), Local()), 0u);
    EXPECT_EQ(save(CFG_SAVE_KIND_CONFIG, "other.cfg"), CFG_INFO_STARTUP_LOCKED);
    EXPECT_EQ(CFG_UndoStartupLock(Local()->uiLrID, 0, user.Id(), Local()), 0u);
    EXPECT_FALSE(exists("other.cfg"));
    EXPECT_EQ(save(CFG_SAVE_KIND_CONFIG, "other.cfg"), 0u); // nothing is left of the refusals

    // The peer that should hand the action on does not for as long as the request may wait.
    constexpr char NAME[] = "late.cfg";
    const CFG_CFGI_BLOCK block{CFG_SAVE_KIND_CONFIG, sizeof(NAME)};
    // The data is the block header followed by the name with its closing zero, and the length in
    // the message head covers both.
    const uint16_t usDataLen = sizeof(block) + sizeof(NAME);
    Msg request(CFG_MsgCreate(Agent().Id(), sizeof(CFG_CFGI_MSG_HDR) + usDataLen));
    CFG_CommMsgRecvIIDSet(request.get(), CFG_INTF_SMP, CFG_SUBINTF_CFG);
    CFG_CFGI_MSG_HDR &head = *CfgiHead(request.get());
    head.ucMsgType = CFG_CFGI_SAVE;
    head.usSessionId = component.Id();
    head.uiSenderId = Agent().Id();
    head.usBlockNum = 1;
    head.usDataLen = usDataLen;
    memcpy(&head + 1, &block, sizeof(block));
    memcpy(reinterpret_cast<uint8_t *>(&head + 1) + sizeof(block), NAME, sizeof(NAME));
    // Kept to compare later, since a waiting request holds a temporary session that the timeout
    // must give back.
    const uint16_t sessions = Local()->SysTempSsnCounter;
    DMS_MSG *answer = nullptr;
    ASSERT_EQ(CFG_SaveStartupOrgReqOnNormal(request.get(), Local(), &answer), 0u);
    // Success without an answer means that the request has been put aside to wait.
    ASSERT_EQ(answer, nullptr);
    uint16_t queue = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *context = nullptr;
    ASSERT_EQ(CFG_GetWaitQueueID(Local()->uiLrID, 0, Local(), &queue), 0u);
    ASSERT_EQ(CFG_GetFirstMsgContextFromQueue(queue, Local(), &context), 0u);
    ASSERT_NE(context, nullptr);
    // Calls the timer's handler directly instead of letting the time pass. It must empty the
    // queue, give back the session and release the startup lock.
    EXPECT_EQ(CFG_MsgWaitTimeout(&context->stTimerPara, Local()), 0u);
    EXPECT_TRUE(CFG_IsNullQueue(queue, Local()));
    EXPECT_EQ(Local()->SysTempSsnCounter, sessions);
    CFG_STARTUP_LOCK *lock = nullptr;
    ASSERT_EQ(CFG_WhoLockStartupFile(Local()->uiLrID, 0, Local(), &lock), 0u);
    EXPECT_EQ(lock->usOperSsnID, CFG_SESSION_NONE);
    EXPECT_EQ(save(CFG_SAVE_KIND_CONFIG, "next.cfg"), 0u);
}

} // namespace
