// An answer is lost, or the partner with it, in work that nobody repeats: what was begun is done all the same.
#include <optional>

#include "board/console/consoles.h"
#include "checkpoint/user_label.h"
#include "held_back.h"
#include "query/action.h"
#include "query/long_action.h"
#include "session/config_init_all.h"
#include "tests/fixture/virtual_systems.h"

namespace
{

// Drives resets, commits, rollbacks and starts of the board while one message between partners is
// held back, or a partner is restarted at a chosen moment. The tests count up a number that picks
// the moment, and the loops without a fixed length end with the first number that hits nothing. A
// round begins its work, does the harm, lets time pass, and then compares what the asker was told
// with the running configuration, the virtual system's state or what the application holds. Rounds
// of a test share one folder, so each must leave it fit for the next.
class LostAnswer : public VirtualSystems
{
protected:
    // The numbers alternate.
    void Lose(const HeldAnswer &held, unsigned number)
    {
        // Odd numbers also restart the partner whose answer is held, even ones only lose the
        // answer. A loop that steps by 3 still gets both kinds, since 1, 4, 7 alternate.
        if (number % 2)
            Host().RestartPartner(held.Partner());
    }
    static std::string Name(const HeldAnswer &held, unsigned number)
    {
        return std::to_string(number) + ", " + held.Name() + (number % 2 ? ", and the partner begins anew" : "");
    }
    using Work = std::function<board::Asker::Question(board::Session &)>;
    // The work is taken by value and so lives in the coroutine's frame until the reply has come.
    // The session is only referred to, so the user that owns it must outlive the task.
    static board::Task<uint32_t> Begin(Work work, board::Session &session)
    {
        board::Asker::Question question = work(session);
        const board::Reply reply = co_await question;
        co_return reply.result;
    }
    static board::Task<uint32_t> BeginCommit(User &user)
    {
        return Begin([](board::Session &session) { return session.Commit(); }, user.Session());
    }
    // Longer than the three commits that may have to be given up.
    void Settle() { PLT_Advance(110 * MINUTE_MS); }
};

// Each round commits a change that red.cfg lacks, so only a completed reset brings the saved text
// back. Reset has already returned 0 when the answer is lost, and the rest of its work must still
// be done.
TEST_F(LostAnswer, LeavesNoResetHalfDone)
{
    ASSERT_EQ(Create(RED, "red"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 1"}), 0u);
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    const std::string saved = Running(RED);
    const uint16_t sessions = Local()->SysTempSsnCounter;
    for (unsigned number = 1; !HasFailure(); number += 3) { // the very last one would keep the reset's own answer
        ASSERT_EQ(Configure(RED, {"vlan 3 9"}), 0u);
        HeldAnswer held(number);
        ASSERT_EQ(Reset(RED), 0u);
        Run([&] { return held.HasCome(); }, 5000);
        if (!held.HasCome())
            break;
        SCOPED_TRACE(Name(held, number));
        Lose(held, number);
        Settle();
        EXPECT_EQ(StateOf(RED), CFG_VS_RUNNING);
        EXPECT_EQ(Running(RED), saved);
        EXPECT_EQ(Local()->SysTempSsnCounter, sessions);
    }
}

// Here the partner itself is removed ahead of a chosen message and comes back only after that. The
// reset must outlast the gap and still report success.
TEST_F(LostAnswer, LeavesNoResetUndoneThatAsksAPartnerWhileHeIsAway)
{
    ASSERT_EQ(Create(RED, "red"), 0u);
    ASSERT_EQ(Configure(RED, {"vlan 3 1"}), 0u);
    ASSERT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
    const std::string saved = Running(RED);
    for (unsigned number = 0; !HasFailure(); ++number) {
        SCOPED_TRACE(number);
        ASSERT_EQ(Configure(RED, {"vlan 3 9"}), 0u);
        User user(*this);
        const uint32_t type = number % 2 ? PLT_TYPE_ECM : PLT_TYPE_DBMS;
        bool isAway = false;
        // The copy of number counts the messages down: with 2, two pass and the partner goes
        // before the third. Testing isAway first stops the unsigned count there, so the removal
        // happens once.
        const BeforeEachMessage leaves([&, left = number]() mutable {
            if (!isAway && left-- == 0) {
                PLT_RemovePeer(PLT_MakeCid(type, 0, 1), false);
                isAway = true;
            }
        });
        board::Task<uint32_t> reset = Begin([](board::Session &session) { return session.Reset(RED); }, user.Session());
        if (!Run([&] { return isAway; }, 5000))
            break;
        Host().RestartPartner(type);
        EXPECT_EQ(Wait(std::move(reset), MINUTE_MS), 0u);
        EXPECT_EQ(user.End(), 0u);
        Settle();
        EXPECT_EQ(Running(RED), saved);
    }
}

// Commits first the creation and then the deletion of virtual system 3. A commit may fail here,
// but configuration, state and application must agree on whether the system exists.
TEST_F(LostAnswer, LeavesNoVirtualSystemHalfMadeOrHalfDeleted)
{
    // The search runs from the end, so only the newest line on vsmirror 3 counts. Absence is shown
    // by no such line or by one that starts with delete.
    const auto isToldOfIt = [&](bool isThere) {
        const std::vector<std::string> &told = Host().App().Told();
        const auto last = std::find_if(told.rbegin(), told.rend(),
                                       [](const std::string &line) { return line.find("vsmirror 3") != line.npos; });
        return isThere ? last != told.rend() && last->find("vsmirror 3 red \"\" 1 ") != last->npos
                       : last == told.rend() || last->starts_with("delete");
    };
    // Counts the rounds that really held an answer; the check at the end keeps the test from
    // passing because nothing was hit.
    unsigned lost = 0;
    for (const bool isDeletion : {false, true}) {
        bool isLost = true;
        for (unsigned number = 0; isLost && !HasFailure(); ++number) {
            ASSERT_EQ(isDeletion ? Create(RED, "red") : 0u, 0u);
            User user(*this);
            ASSERT_EQ(user.Edit(isDeletion ? "undo vscontainer 3" : "vscontainer 3 mode 1 name red state 1"), 0u);
            std::optional<HeldAnswer> held(std::in_place, number);
            board::Task<uint32_t> commit = BeginCommit(user);
            // The first round without a held answer still runs to its end, as a check of the
            // undisturbed commit, and then ends the inner loop.
            isLost = Run([&] { return held->HasCome(); }, 5000);
            lost += isLost;
            const std::string name = Name(*held, number);
            SCOPED_TRACE(name + (isDeletion ? ", deletion" : ""));
            if (isLost) {
                Lose(*held, number);
                Settle();
            }
            // The holder ends here, before the commit is waited for, which is why it sits in an
            // optional.
            held.reset();
            const uint32_t result = Wait(std::move(commit), MINUTE_MS);
            const bool isThere = Running().find("vscontainer 3") != std::string::npos;
            // Result 0 demands the outcome asked for: gone after a deletion, there after a
            // creation. With another result either is accepted, and the next two checks ask only
            // for agreement.
            EXPECT_TRUE(result || isThere != isDeletion);
            EXPECT_EQ(StateOf(RED), isThere ? CFG_VS_RUNNING : CFG_VS_NONE);
            EXPECT_TRUE(isToldOfIt(isThere));
            EXPECT_EQ(user.End(), 0u);
            ASSERT_EQ(StateOf(RED) == CFG_VS_NONE ? 0u : Configure(0, {"undo vscontainer 3"}), 0u);
            Run([] { return StateOf(RED) == CFG_VS_NONE; }, MINUTE_MS);
        }
    }
    EXPECT_GT(lost, 10u);
}

// It is a partner's own request that is lost, and both live.
TEST_F(LostAnswer, LeavesNoResetOrDeletionUndoneThatWasNeverAskedFor)
{
    unsigned lost = 0;
    for (const bool isDeletion : {false, true}) {
        bool isLost = true;
        for (unsigned number = 0; isLost && !HasFailure(); ++number) {
            SCOPED_TRACE(std::to_string(number) + (isDeletion ? ", deletion" : ", reset"));
            ASSERT_EQ(StateOf(RED) == CFG_VS_NONE ? Create(RED, "red") : 0u, 0u);
            ASSERT_EQ(Configure(RED, {"vlan 3 9"}), 0u);
            User user(*this);
            ASSERT_EQ(isDeletion ? user.Edit("undo vscontainer 3") : 0u, 0u);
            const HeldAnswer held(number, CFG_MSGTRANS_TYPE_ORG_REQ);
            board::Task<uint32_t> done =
                isDeletion ? BeginCommit(user)
                           : Begin([](board::Session &session) { return session.Reset(RED); }, user.Session());
            isLost = Run([&] { return held.HasCome(); }, 5000);
            lost += isLost;
            // Nothing is restarted in this test, so passing time alone has to get the work past
            // the lost request.
            Settle();
            const uint32_t result = Wait(std::move(done), MINUTE_MS);
            EXPECT_TRUE(isDeletion || !result);
            // No file is saved for the system here, so a reset that succeeds leaves it as empty as
            // a deletion does. A deletion that fails must leave its text in place.
            EXPECT_EQ(Running(RED).empty(), !result);
            EXPECT_EQ(StateOf(RED), isDeletion && !result ? CFG_VS_NONE : CFG_VS_RUNNING);
            EXPECT_EQ(user.End(), 0u);
        }
    }
    EXPECT_GT(lost, 5u);
}

// The ADM has told of it already, or is just about to, when it begins anew.
TEST_F(LostAnswer, LeavesNoVirtualSystemThatOnlyTheConfigurationHasOrOnlyTheBoard)
{
    constexpr unsigned MOST = 30; // the commit is done by then
    for (unsigned messages = 1; messages < MOST; ++messages) {
        SCOPED_TRACE(messages);
        User user(*this);
        ASSERT_EQ(user.Edit("vscontainer 3 mode 1 name red state 1"), 0u);
        board::Task<uint32_t> commit = BeginCommit(user);
        for (unsigned n = 0; n < messages; ++n)
            PLT_Step();
        Host().RestartPartner(PLT_TYPE_ADM);
        // What the commit reported decides what is expected: 0 asks for the system in the
        // configuration and on the board, a failure for its absence from both.
        const bool isThere = !Wait(std::move(commit), MINUTE_MS);
        PLT_Advance(MINUTE_MS);
        EXPECT_EQ(Running().find("vscontainer 3") != std::string::npos, isThere);
        EXPECT_EQ(StateOf(RED), isThere ? CFG_VS_RUNNING : CFG_VS_NONE);
        EXPECT_EQ(user.End(), 0u);
        EXPECT_EQ(isThere ? Configure(0, {"undo vscontainer 3"}) : 0u, 0u);
        Run([] { return StateOf(RED) == CFG_VS_NONE; }, MINUTE_MS);
    }
}

// Whatever it worked at, whoever has asked for it hears so at once, and the next one can commit.
TEST_F(LostAnswer, KeepsNobodyWaitingForAPartnerThatHasBegunAnew)
{
    const board::Session::Earlier earlier{.commits = 1};
    const std::pair<const char *, Work> works[] = {
        {"rollback", [&](board::Session &session) { return session.Rollback(earlier); }},
        {"save", [](board::Session &session) { return session.Save("all.cfg"); }},
        {"validate", [](board::Session &session) { return session.Validate(); }},
        {"discard", [](board::Session &session) { return session.Discard(); }},
        {"label",
         [labels = 0](board::Session &session) mutable {
             // string::copy writes no terminator; the record starts zeroed and one byte is left
             // free, which ends the text.
             CFG_USER_LABEL_CKP_REC record{.szDescription = "by hand"};
             ("label" + std::to_string(++labels)).copy(record.szLabel, sizeof record.szLabel - 1);
             return session.Act(CFG_ACTION_USER_LABEL_CKP, board::BytesOf(record), 3);
         }},
    };
    for (const auto &[name, work] : works)
        for (unsigned number = 0; !HasFailure(); ++number) {
            // A new value in each round, 1602 for number 2, gives the commits something to change
            // and the rollback something to undo.
            const std::string mtu = std::to_string(1600 + number);
            ASSERT_EQ(Configure(0, {"port port1 mtu " + mtu}), 0u);
            User user(*this);
            ASSERT_EQ(name == std::string("rollback") ? 0u : user.Edit("port port2 mtu " + mtu), 0u);
            HeldAnswer held(number);
            const board::Task<uint32_t> done = Begin(work, user.Session());
            // Stops on whichever comes first. If no answer was held, the work needs fewer than
            // number asks for, and the break moves on to the next entry.
            Run([&] { return held.HasCome() || done.Done(); }, 5000);
            if (!held.HasCome())
                break;
            SCOPED_TRACE(std::string(name) + ", " + held.Name());
            Host().RestartPartner(held.Partner());
            EXPECT_TRUE(Run([&] { return done.Done(); }, 20000));
            EXPECT_EQ(user.End(), 0u);
            EXPECT_EQ(Configure(0, {"port port3 mtu " + mtu}), 0u);
        }
}

// The command line goes on with what the one who is gone has asked for, and the next one at the lock would meet its commit.
TEST_F(LostAnswer, EndsNoRollbackBeforeItsLastCommit)
{
    constexpr unsigned FIRST_PASS = 17, SECOND_PASS = 28, MOMENTS = 6; // about where they commit, in messages
    // The 72 rounds pair 6 moments for the ADM with 12 for the ECM. Round 45 restarts the ADM
    // after 17 + 3 messages and the ECM after 28 + 7 more.
    for (unsigned moment = 0; moment < MOMENTS * 2 * MOMENTS && !HasFailure(); ++moment) {
        SCOPED_TRACE(moment);
        ASSERT_EQ(Configure(0, {"port port1 mtu " + std::to_string(1600 + moment), "port late"}), 0u);
        User user(*this);
        board::Task<uint32_t> rollback =
            Begin([](board::Session &session) { return session.Rollback({.commits = 1}); }, user.Session());
        const auto diesAfter = [&](uint32_t partner, unsigned messages) {
            while (messages--)
                PLT_Step();
            Host().RestartPartner(partner);
        };
        diesAfter(PLT_TYPE_ADM, FIRST_PASS + moment % MOMENTS);
        diesAfter(PLT_TYPE_ECM, SECOND_PASS + moment / MOMENTS);
        EXPECT_EQ(Wait(std::move(rollback), MINUTE_MS), 0u);
        EXPECT_EQ(user.End(), 0u);
        PLT_Advance(MINUTE_MS);
        EXPECT_EQ(Wait(Host().App().CheckCode(), MINUTE_MS), 0u) << "the application holds something else";
    }
}

TEST_F(LostAnswer, EndsNoInitialisationThatGoesOn)
{
    const std::string factory = Running();
    const CFG_INITALL_ACTION undo{0, 0, CFG_INITALL_ROLLBACK};
    bool wasDone = false;
    for (unsigned messages = 0; !wasDone && !HasFailure(); ++messages) {
        SCOPED_TRACE(messages);
        ASSERT_EQ(Configure(0, {"port late"}), 0u);
        User user(*this);
        board::Task<uint32_t> work =
            Begin([&](board::Session &session) { return session.Act(CFG_ACTION_INIT_ALL, board::BytesOf(undo), 3); },
                  user.Session());
        unsigned taken = 0;
        // The count is tested first, so no step is taken beyond it. An earlier stop means that the
        // work is done or nothing is left to deliver, and this round is then the last.
        while (taken < messages && !work.Done() && PLT_Step())
            ++taken;
        wasDone = taken < messages;
        Host().RestartPartner(PLT_TYPE_ECM);
        const bool isRefused = Wait(std::move(work), MINUTE_MS);
        // The answer has to match the effect: 0 goes with the factory text, a refusal with a
        // different one.
        EXPECT_EQ(Running() == factory, !isRefused);
        EXPECT_EQ(user.End(), 0u);
    }
}

// Who sits at the board reads who is waited for.
TEST_F(LostAnswer, KeepsNoBoardFromStarting)
{
    ASSERT_EQ(Create(RED, "red"), 0u);
    const uint16_t sessions = Local()->SysTempSsnCounter;
    for (unsigned number = 0; !HasFailure(); ++number) {
        // The fixture's own board has to be off, since the host below runs on the same folder.
        ShutDown();
        HeldAnswer held(number);
        board::Host host(folder, configuration);
        ASSERT_EQ(host.Result(), 0u);
        board::Consoles consoles(
            host.Line(), [&] { return host.IsReady(); }, true);
        std::string said;
        consoles.Open({.name = "anna", .isAtTerminal = true, .folder = "/"},
                      [&](board::Packet, std::string_view text) { said += text; });
        PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
        const auto isReady = [&] { return host.IsReady(); };
        Run([&] { return host.IsReady() || held.HasCome(); }, 5000);
        if (!held.HasCome())
            break;
        SCOPED_TRACE(Name(held, number));
        const bool isNew = number % 2;
        // Lose would restart the partner at the fixture's host, but this one belongs to the local
        // host.
        if (isNew)
            host.RestartPartner(held.Partner());
        // A start may take longer than this, but then the console must have told the user about
        // the wait. After a restart of the partner, only DBMS may take so long.
        if (!Run(isReady, 59000)) {
            EXPECT_FALSE(isNew && held.Partner() != PLT_TYPE_DBMS) << "who begins anew is asked at once";
            EXPECT_THAT(said, testing::HasSubstr("which does not answer"));
        }
        EXPECT_TRUE(Run(isReady, 35 * MINUTE_MS));
        PLT_Advance(125 * MINUTE_MS); // so long an application may be about to take its objects
        EXPECT_EQ(Wait(host.App().CheckCode(), MINUTE_MS), 0u) << "the application holds something else";
        EXPECT_EQ(Local()->SysTempSsnCounter, sessions);
    }
    // The loop leaves the fixture's board shut down, and the last local host is gone by now, so
    // the folder is free again.
    Start();
}

} // namespace
