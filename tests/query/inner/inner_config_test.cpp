// Configuration that an application asks for from inside the device.
#include "tests/fixture/board.h"

#include "board/partner/upgrade_service.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "query/inner/inner_config.h"
#include "session/session.h"

namespace
{

using testing::HasSubstr;
using testing::Not;

// The tests send single edits of a port from an application and check the result, the running
// configuration and the sessions left over. Send turns a Wish into a message with a domain, an
// optional time limit and one atom, then waits for the reply and keeps its flags in answerFlags.
// The later fixtures change the product model or the logical system before the board starts, and
// run the same requests during an upgrade, in another system or while the board is still starting.
// Lent shows whether the board has a reserved session in use, which must not be so once all
// requests are answered.
constexpr uint16_t CREATE = 0, SET = 1, DELETE = 2;

class InnerConfiguration : public BoardScenario
{
protected:
    // One request, with defaults that suit most tests. A classId other than the port's still goes
    // out with a port's record, which lets a test name a class that does not exist.
    struct Wish {
        uint16_t operation;
        std::string port;
        uint32_t mtu = 1500;
        uint32_t seconds = 0; // how long it may wait; 0: as long as it takes
        uint16_t flags = 0;
        uint32_t classId = 0x07F01F01;
    };
    board::Task<uint32_t> Send(Wish wish) { return Send(std::move(wish), Host().App()); }
    // The wish is taken by value because the coroutine outlives the call. The application is only
    // referred to, so it must live until the task is done.
    board::Task<uint32_t> Send(Wish wish, board::Application &application)
    {
        const MIM_CLASS_INFO &port = *MIM_LIB_SearchClassInfoByCid(0x07F01F01);
        std::string record(port.uiRecLen, '\0');
        // The name overwrites as many bytes as it has, so the record keeps its length, and the
        // zeros behind the name end it.
        record.replace(port.pstField[0].uiOffset, wish.port.size(), wish.port);
        memcpy(&record[port.pstField[1].uiOffset], &wish.mtu, sizeof wish.mtu);
        DMS_MSG *made = nullptr;
        CMF_CreateInitMsg(CFG_APPCFGI_INNER_CONFIG, application.Id(), &made);
        made->uiTransNoBe = __builtin_bswap32(application.NextTransNo());
        AppcfgiHead(made)->usFlag = wish.flags;
        const uint32_t domain[] = {Local()->uiLrID, 0};
        EXPECT_EQ(CMF_AddBlock(made, CFG_BLOCK_INNER_DOMAIN, sizeof domain, domain), 0u);
        // Without this block the request has no time limit, so 0 is expressed by leaving it out.
        if (wish.seconds) {
            EXPECT_EQ(CMF_AddBlock(made, CFG_BLOCK_INNER_PARA, sizeof wish.seconds, &wish.seconds), 0u);
        }
        EXPECT_EQ(CMF_AddAtom(made, wish.operation, wish.classId, port.uiRecLen, record.data(), port.usFieldNum), 0u);
        board::Reply reply = co_await application.Ask(PLT_CFG_PID, board::Message(made));
        // Each reply overwrites the flags of the one before, so a test has to look at them before
        // it waits for another request. A reply without a message counts as no flags.
        answerFlags = reply.message ? AppcfgiHead(reply.message.get())->usFlag : 0;
        co_return reply.result;
    }
    uint16_t answerFlags = 0;
    // Counts the sessions below the reserved limit that are marked as in use. A result other than
    // 0 after the last answer means that a request has kept its session.
    static size_t Lent()
    {
        size_t lent = 0;
        for (const CFG_SESSION_CB &session : Sessions())
            lent += session.usSsnId < CFG_SSN_RESERVED_LIMIT && session.ucTransType & CFG_SSN_TRANS_IN_USE;
        return lent;
    }
};

TEST_F(InnerConfiguration, TakesEffectAndIsAnswered)
{
    EXPECT_EQ(Wait(Send({CREATE, "port7", 7000})), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port7 mtu 7000"));
    EXPECT_EQ(Wait(Send({SET, "port7", 7100, 30, CFG_INNER_FLAG_NO_WAIT})), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port7 mtu 7100"));
    EXPECT_EQ(Wait(Send({DELETE, "port7"})), 0u);
    EXPECT_THAT(Running(), Not(HasSubstr("port7")));
    EXPECT_NE(Wait(Send({DELETE, "port7"})), 0u) << "there is none";
    EXPECT_EQ(Wait(Send({.operation = SET, .port = "port1", .classId = 0x07F01FFF})), CFG_ERR_CLASS_INVALID);
    EXPECT_EQ(Lent(), 0u);
}

TEST_F(InnerConfiguration, ManyAtOnceTakeTurns)
{
    std::vector<board::Task<uint32_t>> all;
    // Nine requests are under way before the first is waited for. If 2009 is what remains, the
    // last one sent was also the last to take effect.
    for (uint32_t mtu = 2001; mtu <= 2009; ++mtu)
        all.push_back(Send({SET, "port1", mtu}));
    const auto done = [&] { return std::all_of(all.begin(), all.end(), [](const auto &one) { return one.Done(); }); };
    ASSERT_TRUE(Run(done, 60000));
    for (auto &one : all)
        EXPECT_EQ(one.Value(), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 2009"));
    EXPECT_EQ(Lent(), 0u);
}

TEST_F(InnerConfiguration, OnlyAForcedRequestPassesAUsersLock)
{
    User user(*this);
    ASSERT_EQ(user.Lock(), 0u);
    // The request may wait 10 seconds and the test waits 20, so it is the request's own limit that
    // ends it.
    EXPECT_NE(Wait(Send({SET, "port1", 2000, 10, CFG_INNER_FLAG_USER_LOCK}), 20000), 0u);
    EXPECT_EQ(Wait(Send({SET, "port1", 3000, 10, CFG_INNER_FLAG_USER_LOCK | CFG_INNER_FLAG_FORCE_LOCK}), 20000), 0u);
    EXPECT_EQ(PLT_LogCount(PLT_SINK_DIAG, 0, "set BIT_FORCE_LOCK"), 1u);
    // The same request without the force flag must fail again. Had the flag stayed in the session
    // that served the one before, 4000 would get through.
    EXPECT_NE(Wait(Send({SET, "port1", 4000, 10, CFG_INNER_FLAG_USER_LOCK}), 20000), 0u) << "the session forgets it";
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 3000"));
    EXPECT_EQ(Lent(), 0u);
}

TEST_F(InnerConfiguration, ARequestWithoutAnAtomIsRefused)
{
    DMS_MSG *made = nullptr;
    CMF_CreateInitMsg(CFG_APPCFGI_INNER_CONFIG, Host().App().Id(), &made);
    made->uiTransNoBe = __builtin_bswap32(Host().App().NextTransNo());
    EXPECT_EQ(Ask(Host().App().Ask(PLT_CFG_PID, board::Message(made))).result, CFG_ERR_PARA_INVALID);
    EXPECT_EQ(PLT_LogCount(PLT_SINK_DIAG, 0, "NoValidAtom"), 1u);
}

// The parameter goes into column 2 of the class's row. With 0 the row exists but does not allow
// the class during an upgrade; with the whitelist flag it does.
class InUpgrade : public InnerConfiguration, public testing::WithParamInterface<uint16_t>
{
    std::string MoreModel() const override
    {
        return "row openclass 1=0x07F01F01 3=207 2=" + std::to_string(GetParam());
    }
};

TEST_P(InUpgrade, AClassThatIsNotListedForItIsWarnedOf)
{
    const auto warnings = [] {
        return PLT_LogCount(PLT_SINK_DIAG, 0, "0x07f01f01 not allow send innerConfig in ISSU");
    };
    ASSERT_EQ(Wait(Send({SET, "port1", 2000})), 0u);
    EXPECT_EQ(warnings(), 0u);
    ASSERT_EQ(Ask(board::OrderUpgrade(Agent(), board::UpgradeOrder::START), 600000).result, 0u);
    auto edit = Send({SET, "port1", 3000});
    // One second is enough for the warning to be logged. The edit need not be done by then, so the
    // result of Run is not checked.
    Run([&] { return edit.Done(); }, 1000);
    EXPECT_EQ(warnings() > 0, !GetParam());
    ASSERT_EQ(Ask(board::OrderUpgrade(Agent(), board::UpgradeOrder::ABORT), 600000).result, 0u);
    // The listing decides only about the warning. With either parameter the edit gets through once
    // the upgrade is aborted.
    EXPECT_EQ(Wait(std::move(edit), 60000), 0u) << "it has waited for the upgrade's lock";
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 3000"));
}
INSTANTIATE_TEST_SUITE_P(InnerConfiguration, InUpgrade, testing::Values(0, CFG_WHITELIST_IN_ISSU));

class InLogicalSystem : public InnerConfiguration, public testing::WithParamInterface<uint32_t>
{
    void BeforeStart() override { PLT_EnvSet(PLT_ENV_LOGICAL_SYSTEM, GetParam()); }
};

TEST_P(InLogicalSystem, OnlyOutsideTheFirstIsARequestServedAsAParallelOne)
{
    ASSERT_EQ(Local()->uiLrID, GetParam());
    // The flag comes back in the answer only where the request was really served as a parallel
    // one, which is not the case in system 0.
    const uint16_t mark = GetParam() ? CFG_INNER_FLAG_PARALLEL : 0;
    EXPECT_EQ(Wait(Send({CREATE, "port7", 7000, 0, CFG_INNER_FLAG_PARALLEL})), 0u);
    EXPECT_EQ(answerFlags & CFG_INNER_FLAG_PARALLEL, mark);
    // An mtu of 20000 is refused, and the refusal has to carry the same mark as a success.
    EXPECT_NE(Wait(Send({CREATE, "port8", 20000, 0, CFG_INNER_FLAG_PARALLEL})), 0u);
    EXPECT_EQ(answerFlags & CFG_INNER_FLAG_PARALLEL, mark);
    EXPECT_EQ(Wait(Send({CREATE, "port9", 9000})), 0u);
    EXPECT_EQ(answerFlags & CFG_INNER_FLAG_PARALLEL, 0);
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("port7 mtu 7000"), Not(HasSubstr("port8")), HasSubstr("port9")));
    EXPECT_EQ(Lent(), 0u);
}
INSTANTIATE_TEST_SUITE_P(InnerConfiguration, InLogicalSystem, testing::Values(0, 1));

// The application asks while the board is still starting. Whether it is served at once is up to the lists.
struct Listing {
    const char *rows;
    bool isEarly;
};
class ListedClasses : public InnerConfiguration, public testing::WithParamInterface<Listing>
{
    std::string MoreModel() const override { return GetParam().rows; }
};

// The board is started anew and stepped to the state in which it waits for the ADM's data. The
// edit is sent there, and a reserved session in use before DATA_READY proves that it was taken up
// early.
TEST_P(ListedClasses, AreServedBeforeTheBoardIsReady)
{
    SwitchOff();
    board::Host starting(folder, configuration);
    PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
    while (Local()->CompState != CFG_COMP_STATE_ADM_DATA_READY_WAIT)
        ASSERT_TRUE(PLT_Step());
    auto edit = Send({SET, "port1", 2000}, starting.App());
    size_t lent = 0;
    // The highest value counts, since the session may be back before the loop ends.
    while (PLT_Step() && Local()->CompState != CFG_COMP_STATE_DATA_READY)
        lent = std::max(lent, Lent());
    EXPECT_EQ(lent > 0, GetParam().isEarly);
    // A class that is not listed is only served later, not refused.
    EXPECT_EQ(Wait(std::move(edit), 200000), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 2000"));
}
// In the two range rows, the class's lower half 0x1F01 lies within 0x1F00 to 0x1F01 but below
// 0x1F02, so only the first covers it. The other rows name the class itself and differ in columns
// 2 and 3, both of which must fit.
INSTANTIATE_TEST_SUITE_P(InnerConfiguration, ListedClasses,
                         testing::Values(Listing{"", false}, Listing{"row openclass 1=0x07F01F01 2=0x8000 3=207", true},
                                         Listing{"row openclass 1=0x07F01F01 2=0x8000 3=151", false},
                                         Listing{"row openclass 1=0x07F01F01 2=0x0080 3=207", false},
                                         Listing{"row openrange 1=0 2=0x1F00 3=0x1F01 4=0x8000", true},
                                         Listing{"row openrange 1=0 2=0x1F02 3=0x1FFF 4=0x8000", false}));

TEST_F(InnerConfiguration, WaitsForTheDeviceInOrder)
{
    const uint16_t ready = Local()->CompState;
    // The state is set by hand, so that the board holds requests back until the test restores it.
    Local()->CompState = CFG_COMP_STATE_FIRST_BUILDRUN_WAIT;
    auto first = Send({SET, "port1", 2000});
    auto second = Send({SET, "port1", 3000});
    auto patient = Send({SET, "port1", 5000, 10});
    // A request that must not wait is turned away at once, although others are already waiting.
    EXPECT_EQ(Wait(Send({SET, "port1", 4000, 0, CFG_INNER_FLAG_NO_WAIT})), CFG_ERR_SYSTEM_BUSY);
    EXPECT_TRUE(Run([&] { return patient.Done(); }, 12000)) << "its wait ends, however often it is tried meanwhile";
    EXPECT_EQ(patient.Value(), CFG_ERR_SYSTEM_BUSY);
    EXPECT_FALSE(first.Done() || second.Done());
    Local()->CompState = ready;
    ASSERT_TRUE(Run([&] { return first.Done() && second.Done(); }, 20000));
    EXPECT_EQ(first.Value(), 0u);
    EXPECT_EQ(second.Value(), 0u);
    // 3000 shows that the second request came after the first. The 5000 and 4000 of the two
    // refused ones must have left no trace.
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 3000"));
    EXPECT_EQ(Lent(), 0u);
}

} // namespace
