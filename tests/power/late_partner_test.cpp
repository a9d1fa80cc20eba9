// An edit with templates and its commit with a slow application, disturbed at each of their steps.
#include <optional>
#include <string>
#include <tuple>
#include <utility>

#include "commit/commit_context.h"
#include "commit/edit/edit_config.h"
#include "cut.h"
#include "held_back.h"
#include "tests/commit/scripted_fixture.h"
#include "tests/fixture/pair.h"

namespace
{

// Adds two templates to whatever scenario it is given, so that one edited line has effects in
// several places. These must come and go together.
template <class Scenario> class Disturbed : public Scenario
{
protected:
    std::string Settings() const override { return "template=1\n"; }
    void SetUp() override
    {
        Scenario::SetUp();
        User user(*this);
        // "port up0" thus also makes the bundle laneup0, whose second lane is the port laneup0-2,
        // and gives the fabric its delay.
        for (const char *line : {"template lanes prefix up command \"bundle lane$ count 2\"",
                                 "template slow prefix up command \"fabric 1 delay 3\""})
            ASSERT_EQ(user.Edit(line), 0u) << line;
        ASSERT_EQ(user.Commit(), 0u);
        ASSERT_EQ(user.End(), 0u);
    }
    // Makes a port of that name, and with it its lanes and the fabric.
    static board::Task<uint32_t> Work(User &user, std::string name)
    {
        // The name is a copy because the coroutine goes on after its caller's statement has ended,
        // when a temporary string would be gone.
        board::Task<uint32_t> edit = Scenario::Edit(user, "port " + name);
        if (const uint32_t result = co_await edit)
            co_return result;
        board::Task<uint32_t> commit = Scenario::Commit(user);
        co_return co_await commit;
    }
    // All of that work is in force, or nothing.
    bool IsInForce(const std::string &name)
    {
        const std::string running = this->Running();
        // The line end belongs to the search, or "port up1" would be found in "port up10".
        const bool hasPort = running.find("port " + name + "\n") != running.npos;
        EXPECT_EQ(running.find("port lane" + name + "-2\n") != running.npos, hasPort);
        EXPECT_EQ(running.find("fabric 1 delay 3\n") != running.npos, hasPort);
        return hasPort;
    }
    // The next round begins like the first.
    void Tidy()
    {
        PLT_Advance(4000); // after a start the application takes the fabric, under a lock
        User user(*this, true);
        // The result is not looked at, as the fabric is absent when the round left nothing. In
        // this kind of session the edit needs no commit.
        user.Edit("undo fabric 1");
        EXPECT_EQ(user.End(), 0u);
    }
};

enum Arrival { NEVER, AFTER_THE_ANSWER, IN_THE_NEXT_EDIT };

class LatePartner : public Disturbed<ScriptedBoard>, public testing::WithParamInterface<std::tuple<bool, Arrival>>
{
};

// One request to a partner is held up for longer than anybody waits for it.
TEST_P(LatePartner, WhatIsAnsweredHoldsAlsoAfterARestart)
{
    const auto [oneStage, arrival] = GetParam();
    unsigned step = 0;
    // Each round holds the request after the one held before, until a round ends its work with
    // none held.
    for (;; ++step) {
        const std::string name = "up" + std::to_string(step);
        User user(*this, oneStage);
        unsigned sent = 0, type = 0;
        std::optional<HeldBack> held(std::in_place, [&](const DMS_MSG &message) {
            // Requests of other sessions do not count. With step 2 the first two pass and the
            // third is held, and those after it pass again.
            if (CMF_GetSessionID(&message) != user.Id() || sent++ != step)
                return false;
            type = message.ucMsgType;
            return true;
        });
        board::Task<uint32_t> work = Work(user, name);
        Run([&] { return work.Done() || held->Count(); }, 10000);
        if (!held->Count())
            break;
        SCOPED_TRACE("request " + std::to_string(step) + " of type " + std::to_string(type) + " in state " +
                     std::to_string(StateOf(user)));
        // Longer than a commit waits for its partners, so the work has to end by itself.
        PLT_Advance(CFG_COMMIT_WAIT_MS + 20000);
        const uint32_t result = Wait(std::move(work));
        if (arrival == AFTER_THE_ANSWER) {
            held->Release();
            PLT_Advance(10000);
        }
        // The next edit is begun before the old request is let go, so that the two can meet.
        board::Task<uint32_t> next = Edit(user, "port next" + name);
        if (arrival == IN_THE_NEXT_EDIT)
            held->Release();
        held.reset();
        EXPECT_EQ(Wait(std::move(next), 10000), 0u);
        PLT_Advance(10000);
        // The answer has to be true in both directions: success means that all is in force, an
        // error that nothing is.
        EXPECT_EQ(IsInForce(name), result == CFG_OK) << result;
        EXPECT_EQ(StateOf(user), CFG_SESSION_STATE_READY);
        EXPECT_FALSE(IsLocked());
        const std::string running = Running();
        // Without a commit the edit is in force just in a one-stage session. The restart then has
        // to give the same picture.
        EXPECT_EQ(running.find("port next" + name) != running.npos, oneStage);
        Restart();
        EXPECT_EQ(Running(), running);
        Tidy();
    }
    // Guards against a test that passes because hardly anything was held.
    EXPECT_GE(step, 12u);
}
INSTANTIATE_TEST_SUITE_P(Stages, LatePartner,
                         testing::Combine(testing::Bool(), testing::Values(NEVER, AFTER_THE_ANSWER, IN_THE_NEXT_EDIT)));

class CutWork : public Disturbed<ScriptedBoard>, public testing::WithParamInterface<bool>
{
};

TEST_P(CutWork, LeavesAllOfItOrNothing)
{
    unsigned step = 0;
    // The cut moves on by one each round, and the round that it no longer reaches is the last.
    for (bool hasCome = true; hasCome; ++step) {
        SCOPED_TRACE(step);
        const std::string name = "up" + std::to_string(step);
        bool wasAnswered = false;
        {
            User user(*this, GetParam());
            bool isAnswered = false;
            PowerCut cut(folder, step, [&] { wasAnswered = isAnswered; });
            EXPECT_EQ(Wait(Work(user, name), 10000), 0u);
            isAnswered = true;
            PLT_Advance(1000);
            // Asked before the shutdown, so that the cut counts if it came in the work or in the
            // second after it.
            hasCome = cut.HasCome();
            ShutDown();
            if (hasCome)
                cut.Leave();
        }
        Start();
        // Nothing may be left only if the cut came before the answer. IsInForce() itself checks
        // that no half is there.
        EXPECT_TRUE(IsInForce(name) || (hasCome && !wasAnswered));
        Tidy();
    }
    EXPECT_GE(step, 2u);
}
INSTANTIATE_TEST_SUITE_P(Stages, CutWork, testing::Bool());

class DyingStandby : public Disturbed<Scripted<BoardPair>>, public testing::WithParamInterface<uint16_t>
{
};

TEST_P(DyingStandby, HoldsNoWorkUpAndItsSuccessorGetsAll)
{
    Fill();
    User user(*this, true);
    board::Task<uint32_t> work = Work(user, "up");
    // A fatal failure in a helper ends just that helper, hence the macro, which ends the test too.
    ASSERT_NO_FATAL_FAILURE(StepUntil([&] { return StateOf(user) == GetParam(); }));
    KillStandby();
    EXPECT_EQ(Wait(std::move(work), 10000), 0u);
    EXPECT_TRUE(IsInForce("up"));
    // Called again after the standby's death, so that there is a successor whose state can be
    // compared.
    Fill();
    EXPECT_TRUE(Alike());
}
INSTANTIATE_TEST_SUITE_P(States, DyingStandby,
                         testing::Values(CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_DECOMPOSE, CFG_SESSION_STATE_PRE_COMMIT,
                                         CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_UOI, CFG_SESSION_STATE_COMMIT_EFFECT));

} // namespace
