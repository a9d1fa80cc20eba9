// Edits and commits that are refused, on a whole board: the agent learns why, and nothing is left.
#include "board/language/objection.h"
#include "commit/commit_context.h"
#include "commit/commit_response.h"
#include "commit/edit/command_object.h"
#include "commit/edit/edit_config.h"
#include "frame/result_code.h"
#include "platform/model/command_block.h"
#include "tests/commit/scripted_fixture.h"
#include "tests/fixture/pair.h"

namespace
{

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class Refusal : public ScriptedBoard
{
protected:
    // One more request of a transaction number that the test names.
    uint32_t EditOn(User &user, uint32_t transNo, const std::vector<std::string> &lines, uint8_t lastFlags = 0)
    {
        const board::Configuration mine = board::ViewOf(user.Id());
        board::Writer request(Agent().Id(), CFG_CFGI_EDIT_CONFIG, user.Id(), transNo);
        for (const std::string &line : lines) {
            std::string mistake;
            std::vector<uint8_t> block = board::BlockOf(board::ReadCommand(line, mine, mistake).value(), mine);
            // Compares addresses and not text, so that an equal line earlier in the request does
            // not get the flags of the last.
            block[offsetof(DEP_OBJ_BLOCK, ucFlags)] |= &line == &lines.back() ? lastFlags : 0;
            request.AddWhole(block, 1);
        }
        reply = Ask(Agent().Ask(request.Take()));
        return reply.result;
    }
    board::Reply reply;
};

TEST_F(BoardPair, WhatIsRefusedIsOnNeitherBoard)
{
    Fill();
    User user(*this, true), careful(*this);
    // This user works in one stage, so the refusal comes with the edit itself. The careful one
    // below has its edit accepted and hears of the refusal only from the commit.
    EXPECT_NE(user.Edit("port port1 speed 500000"), 0u); // by the application
    EXPECT_NE(user.Edit("portaddr #99 10.0.0.1"), 0u);   // by the DBMS
    EXPECT_EQ(user.Edit("port port9 mtu 1809"), 0u);
    EXPECT_NE(Wait(ConfigureInside(Host().App(), "port port7 mtu 20000")), 0u);
    EXPECT_EQ(Wait(ConfigureInside(Host().App(), "port port8 mtu 1808")), 0u);
    EXPECT_EQ(careful.Edit("port port2 speed 500000"), 0u);
    EXPECT_EQ(careful.Commit(), CFG_ERR_ROLLBACK_SUCCESS);
    // Starts the candidate afresh, so that the commit of port3 does not carry the refused speed
    // along.
    EXPECT_EQ(careful.Discard(), 0u);
    EXPECT_EQ(careful.Edit("port port3"), 0u);
    EXPECT_EQ(careful.Commit(), 0u);
    EXPECT_THAT(Running(), Not(testing::AnyOf(HasSubstr("500000"), HasSubstr("20000"))));
    EXPECT_TRUE(Alike());
}

using ScriptedPair = Scripted<BoardPair>;

TEST_F(ScriptedPair, WhatHasTimedOutIsOnNeitherBoard)
{
    Fill();
    User user(*this), quick(*this, true);
    board::Task<uint32_t> busy = ConfigureInside(Host().App(), "fabric 1 delay 30");
    Pass(1000);
    EXPECT_EQ(Wait(Edit(user, "card 1"), 15000), CFG_ERR_SYSTEM_BUSY); // its commit waits in vain
    EXPECT_EQ(Wait(std::move(busy), 30000), 0u);

    EXPECT_EQ(user.Edit("port before"), 0u);
    PLT_RemovePeer(PLT_MakeCid(PLT_TYPE_ECM, 0, 1), false);
    // Both are sent before either is awaited, so that their waiting times run side by side, one
    // edit for a candidate and one to be committed at once.
    board::Task<uint32_t> edits[] = {Edit(user, "bundle lost count 2"), Edit(quick, "bundle gone count 2")};
    for (auto &edit : edits)
        EXPECT_EQ(Wait(std::move(edit), CFG_EDIT_WAIT_MS + 1000), CFG_ERR_MSG_PROC_TIME_OUT);
    Host().RestartPartner(PLT_TYPE_ECM);
    // The session works on after the timeout: its commit brings "port before" from the earlier
    // edit and nothing of the lost bundle.
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_EQ(quick.Edit("port after"), 0u);
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("port before"), HasSubstr("port after"), Not(HasSubstr("card")),
                                          Not(HasSubstr("lost")), Not(HasSubstr("gone"))));
    EXPECT_TRUE(Alike());
}

// A trial that is not confirmed goes back to the whole configuration from before it. What the device
// has configured meanwhile goes along; what it asks for during the way back does not.
TEST_F(ScriptedPair, ATrialTakesBackOnlyWhatWasCommittedWhileItRan)
{
    constexpr uint8_t TRIAL = 3;
    Fill();
    User user(*this);
    const auto inside = [&](const char *line) { return Wait(ConfigureInside(Host().App(), line), 60000); };
    EXPECT_EQ(inside("fabric 1 delay 5"), 0u);
    ASSERT_EQ(user.Edit("port confirmed"), 0u);
    ASSERT_EQ(user.Commit({.kind = TRIAL, .trialSeconds = 60}), 0u);
    EXPECT_EQ(inside("port beside mtu 1500"), 0u);
    EXPECT_NE(inside("port refused mtu 20000"), 0u);
    // A plain commit within the 60 seconds confirms the trial, so the 65 seconds that pass below
    // change nothing.
    ASSERT_EQ(user.Commit(), 0u);
    const std::string before = Running();
    Pass(65000);
    EXPECT_EQ(Running(), before);
    EXPECT_THAT(before, testing::AllOf(HasSubstr("fabric 1"), HasSubstr("confirmed"), HasSubstr("beside")));

    ASSERT_EQ(user.Edit("undo fabric 1"), 0u); // its making takes time, and so will the way back
    ASSERT_EQ(Ask(user.Session().Commit({.kind = TRIAL, .trialSeconds = 60}), 10000).result, 0u);
    EXPECT_EQ(inside("port meanwhile mtu 1500"), 0u);
    EXPECT_NE(inside("port refused mtu 20000"), 0u);
    EXPECT_TRUE(Alike());
    // Waits for the way back to begin. Undoing the removal of the fabric takes time, which leaves
    // a stretch in which port late can be asked for.
    ASSERT_TRUE(Run([&] { return CFG_GetCurTestrunHandle(0, Local())->enTestrunState == 2; }, 65000));
    EXPECT_EQ(inside("port late mtu 1500"), 0u);
    Pass(30000);
    EXPECT_TRUE(Alike());
    // The other board has to come to the same end by itself: fabric 1 is back, port late is kept,
    // and port meanwhile went with the trial that it was committed under.
    StartOtherAlone();
    EXPECT_THAT(Running(),
                testing::AllOf(HasSubstr("fabric 1"), HasSubstr("confirmed"), HasSubstr("beside"),
                               HasSubstr("port late"), Not(HasSubstr("meanwhile")), Not(HasSubstr("refused"))));
}

// Memory is short at one moment after another.
TEST_F(Refusal, ABatchCommandIsUndoneWithAllThatItsScriptHasDone)
{
    constexpr uint16_t SET_OR_CREATE = 32;
    // The captures live in the lambda and not in the coroutine's frame, so the lambda has to
    // outlive its tasks. It therefore stands outside the loop. The request is taken by value,
    // which moves it into the frame.
    const auto ask = [&](board::Message request) -> board::Task<uint32_t> {
        board::Reply reply = co_await Agent().Ask(std::move(request));
        co_return reply.result;
    };
    std::string mistake;
    const board::Configuration running = board::Running();
    std::vector<uint8_t> block =
        board::BlockOf(board::ReadCommand("bundle b count 3", running, mistake).value(), running);
    // Makes the bundle a batch command by writing the operation into its block. The block is built
    // once, before any allocation is made to fail.
    model::Store(block.data(), SET_OR_CREATE);
    unsigned refusals = 0;
    // One success does not prove that the failures are past, as a later allocation may matter
    // again. The loop wants 30 accepted edits in a row: a refusal after 12 of them sets the count
    // back to 0, and so does a lost message.
    for (uint32_t nth = 1, unharmed = 0; unharmed < 30; ++nth) {
        User user(*this);
        board::Writer request(Agent().Id(), CFG_CFGI_EDIT_CONFIG, user.Id(), Agent().NextTransNo());
        request.AddWhole(block, 1).Set(offsetof(CFG_CFGI_MSG_HDR, usTransType), uint8_t{CFG_EDIT_MODE_COMMAND});
        board::Task<uint32_t> edit = ask(request.Take());
        PLT_FailNext(PLT_FAIL_ALLOC, nth);
        PLT_RunUntilIdle(20000);
        // Takes back an order that was not met, or it could strike while the changes are read or
        // the session ends.
        PLT_FailNext(PLT_FAIL_ALLOC, 0);
        const bool isTaken = edit.Done() && edit.Value() == CFG_OK;
        if (edit.Done()) { // else a message was lost
            // For the mode COMMAND the bundle is one command, so the three ports that its script
            // makes come together or not at all.
            EXPECT_EQ(Changes(user), isTaken ? "port b-1\nport b-2\nport b-3\n" : "") << nth;
            refusals += !isTaken;
        }
        unharmed = isTaken ? unharmed + 1 : 0;
        EXPECT_EQ(Wait(user.Session().End(), CFG_EDIT_WAIT_MS + 1000), 0u) << nth;
    }
    // Without several refusals the loop would have shown nothing about undoing.
    EXPECT_GT(refusals, 3u);
}

TEST_F(Refusal, ASessionThatLoadsAConfigurationTakesNothingThatCouldNotBeUndone)
{
    User person(*this, Host().Line()), machine(*this);
    // Both sessions count as loading. The one at the command line may go on editing, but the card
    // is refused to it while an ordinary port is taken.
    for (const User *user : {&person, &machine})
        ASSERT_EQ(PLT_DepSet("loadconfig", user->Id(), "1"), 0u);
    EXPECT_NE(person.Edit("card 1"), 0u);
    EXPECT_EQ(person.Edit("port a"), 0u);
    EXPECT_EQ(Changes(person), "port a\n");
    EXPECT_THAT(Running(), Not(HasSubstr("card")));
    EXPECT_EQ(machine.Edit("port b"), CFG_INFO_LOADING) << "only the command line that loads it may edit";
}

TEST_F(Refusal, InnerConfigurationThatHasToWaitDoesNotInheritARefusedOne)
{
    User user(*this);
    EXPECT_NE(Wait(ConfigureInside(Host().App(), "port port7 mtu 20000")), 0u);
    EXPECT_EQ(user.Edit("fabric 1 delay 5"), 0u);
    // The fabric keeps this commit busy, so the inner request for port8 arrives while it is under
    // way and has to wait. The refused port7 must not come along when its turn comes.
    board::Task<uint32_t> commit = Commit(user);
    PLT_Advance(1000);
    EXPECT_EQ(Wait(ConfigureInside(Host().App(), "port port8 mtu 1808"), 10000), 0u);
    EXPECT_THAT(Running(), Not(HasSubstr("port7")));
}

TEST_F(Refusal, ABlockThatCannotBeParsedCostsItsOwnRequestAlone)
{
    User user(*this);
    const uint32_t transNo = Agent().NextTransNo();
    ASSERT_EQ(EditOn(user, transNo, {"port a mtu 2000"}), 0u);
    // The flag on port c spoils this request, and port b before it goes too. The requests before
    // and after it have the same transaction number and keep their ports.
    ASSERT_EQ(EditOn(user, transNo, {"port b", "port c"}, CFG_CMDFLAG_DEPENDENT), CFG_ERR_PARA_INVALID);
    ASSERT_EQ(EditOn(user, transNo, {"port d"}), 0u);
    EXPECT_EQ(Changes(user), "port a mtu 2000\nport d\n");
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("port a mtu 2000"));
}

TEST_F(Refusal, ADependentCommandIsAcceptedButNotCarriedOut)
{
    User user(*this);
    EXPECT_EQ(EditOn(user, Agent().NextTransNo(), {"port a", "sweep 1 count 2"}, CFG_CMDFLAG_DEPENDENT), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("port a"), Not(HasSubstr("reading"))));
    EXPECT_EQ(EditOn(user, Agent().NextTransNo(), {"sweep 1 count 2"}, CFG_CMDFLAG_DEPENDENT), 0u);
    // Without the flag the same kind of command does make a reading. That it is the only change
    // shows that the flagged request before it left nothing behind.
    EXPECT_EQ(user.Edit("sweep 1 count 1"), 0u);
    EXPECT_EQ(Changes(user), "reading 1\n");
}

TEST_F(Refusal, AFirstEditThatLeftNothingMakesNoConflict)
{
    User user(*this), other(*this, true);
    EXPECT_NE(user.Edit("undo port nowhere"), 0u);
    // This commits at once and moves the running configuration on. Had the failed edit tied the
    // user to the state before it, the commit below would end in a conflict.
    EXPECT_EQ(other.Edit("port port2"), 0u);
    EXPECT_EQ(user.Edit("port port3"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
}

TEST_F(Refusal, NothingIsDeletedThatIsStillReferredTo)
{
    User user(*this, Host().Line()), other(*this, Host().Line());
    for (const char *line : {"bundle b count 2", "portaddr b-2 10.0.0.6", "group g", "member g 1"})
        ASSERT_EQ(user.Edit(line), 0u) << line;
    ASSERT_EQ(user.Commit(), 0u);

    // The code of this refusal is kept, as the commits below have to fail for the same reason.
    const uint32_t referred = user.Edit("undo group g"); // its script sees it first
    EXPECT_NE(referred, 0u);
    // Going from two ports to one deletes b-2, which still has an address. The edit is accepted
    // and the commit refuses it. Once the address goes as well, the commit passes.
    EXPECT_EQ(user.Edit("bundle b count 1"), 0u); // its script deletes the port
    EXPECT_EQ(user.Commit(), referred);
    EXPECT_EQ(user.Edit("undo portaddr #4 10.0.0.6"), 0u);
    EXPECT_EQ(user.Commit(), 0u);

    EXPECT_EQ(user.Edit("undo port port1"), 0u); // the address comes afterwards
    EXPECT_EQ(other.Edit("portaddr port1 10.0.0.7"), 0u);
    EXPECT_EQ(other.Commit(), 0u);
    // The address on port1 was committed by the other session after this one had edited, so only
    // the check at the commit can find it.
    EXPECT_EQ(user.Commit(), referred);
    EXPECT_THAT(Running(), HasSubstr("portaddr port1 10.0.0.7"));
}

// A product in which something goes with the port that it belongs to.
class Belongings : public ScriptedBoard
{
    // Adds a shelf whose key refers to a port, with a relation that cascades: deleting the port
    // deletes its shelves instead of being refused.
    std::string MoreModel() const override
    {
        return "class 0x07F01F4A shelf\n 1 port u32 key ref=port\n 2 id u32 key\nrel port shelf.1 cascade\n";
    }
};

TEST_F(Belongings, GoWithItAlsoWhenTheEditsArePlayedAgain)
{
    board::Agent manager(PLT_TYPE_SNMP);
    User station(*this, manager), other(*this, true);
    for (const char *line : {"port a", "shelf a 1"})
        ASSERT_EQ(other.Edit(line), 0u) << line;
    ASSERT_EQ(station.Edit("undo port a"), 0u);
    // Committed after the station's edit, so the station has never seen this shelf. Its commit
    // plays the undo again on the newer configuration, where both shelves have to go with the
    // port.
    ASSERT_EQ(other.Edit("shelf a 2"), 0u);
    EXPECT_EQ(station.Commit(), 0u);
    EXPECT_EQ(Running(), "port port0 mtu 1500\nport port1 mtu 9000\n");
}

TEST_F(Belongings, AreNotNamedAmongWhatKeepsItFromGoing)
{
    User user(*this);
    for (const char *line : {"port a", "shelf a 1", "portaddr a 10.0.0.7"})
        ASSERT_EQ(user.Edit(line), 0u) << line;
    ASSERT_EQ(user.Commit(), 0u);
    EXPECT_EQ(user.Edit("undo port a"), PLT_ERR_STILL_REFERRED_TO);
    // The shelf refers to the port as well, but it would go with it and so hinders nothing. Only
    // the address is named.
    EXPECT_EQ(board::ObjectsReferringTo("undo port a", board::Running()),
              std::vector<std::string>{"portaddr a 10.0.0.7"});
}

// A station's commit plays its edits again by itself, other agents ask for it.
TEST_F(Refusal, WhatRefersToANewObjectStillDoesWhenTheEditsArePlayedAgain)
{
    board::Agent manager(PLT_TYPE_SNMP);
    for (board::Agent *agent : {&Agent(), &manager}) {
        const std::string port = agent == &manager ? "b" : "a", old = agent == &manager ? "port0" : "port1";
        User user(*this, *agent), other(*this, true);
        // Puts an address on a port made in the same session, and another on an existing port that
        // is deleted and made again, so that both references have to be found anew when the edits
        // are replayed.
        const std::vector<std::string> lines = {"port " + port, "portaddr " + port + " 10.0.0.1 mask 24",
                                                "undo port " + old, "port " + old,
                                                "portaddr " + old + " 10.0.0.2 mask 24"};
        for (const std::string &line : lines)
            ASSERT_EQ(user.Edit(line), 0u) << line;
        const std::string mine = Changes(user);
        // Commits a new port in between, so that the user's edits rest on an outdated
        // configuration.
        ASSERT_EQ(other.Edit("port customer-" + port), 0u);
        if (agent != &manager) {
            // This agent's commit stops at the conflict until it asks for an update, which must
            // leave the changes reading as before. The manager's commit needs no such request.
            ASSERT_EQ(user.Commit(), CFG_ERR_CONFIG_CONFLICT);
            board::Writer update(agent->Id(), CFG_CFGI_UPDATE, user.Id(), agent->NextTransNo());
            ASSERT_EQ(Ask(agent->Ask(update.Add(1).Take())).result, 0u);
            EXPECT_EQ(Changes(user), mine);
        }
        EXPECT_EQ(user.Commit(), 0u);
        // Each address has to stay with the port that its own session made, and must not turn up
        // on the customer's.
        EXPECT_THAT(Running(),
                    testing::AllOf(HasSubstr("portaddr " + port + " 10.0.0.1"),
                                   HasSubstr("portaddr " + old + " 10.0.0.2"), Not(HasSubstr("portaddr customer"))));
    }
}

TEST_F(Refusal, PeopleAtTheCommandLineConflictOnlyWhereTheyChangeTheSame)
{
    User anna(*this, Host().Line()), bert(*this, Host().Line()), carl(*this, Host().Line());
    EXPECT_EQ(anna.Edit("port port0 mtu 1600"), 0u);
    EXPECT_EQ(bert.Edit("port port1 mtu 1601"), 0u);
    EXPECT_EQ(carl.Edit("port port0 mtu 1602"), 0u);
    EXPECT_EQ(anna.Commit(), 0u);
    // Anna's commit has moved the configuration on, but not at port1, so bert's passes. Carl
    // changed port0 as she did and comes too late.
    EXPECT_EQ(bert.Commit(), 0u);
    EXPECT_EQ(carl.Commit(), CFG_ERR_CONFIG_CONFLICT);
    EXPECT_THAT(Running(), HasSubstr("port port0 mtu 1600\nport port1 mtu 1601"));
}

TEST_F(Refusal, TheComponentTakesItsOwnSettingsBackToo)
{
    // Refused by an application, and by the component itself, which has gone on with the others.
    for (const char *refused : {"port port1 speed 500000", "deployment 99 type 204"}) {
        User user(*this, false, {.user = "bob"}), other(*this, true);
        // The lock is committed together with a line that is refused, so the rollback has to take
        // it back too. The other session's edit afterwards is the test of that.
        EXPECT_EQ(user.Edit("userlock 0 locked 1 user bob"), 0u);
        EXPECT_EQ(user.Edit(refused), 0u);
        EXPECT_EQ(user.Commit(), CFG_ERR_ROLLBACK_SUCCESS) << refused;
        EXPECT_EQ(other.Edit("port port2 mtu 1802"), 0u) << refused;
    }
}

TEST_F(Refusal, TheAnswerNamesTheCommandThatFailed)
{
    User user(*this);
    for (const char *line : {"port a", "port b speed 500000", "port c"})
        ASSERT_EQ(user.Edit(line), 0u);
    EXPECT_EQ(user.Commit(), CFG_ERR_ROLLBACK_SUCCESS);
    EXPECT_THAT(user.Session().FailedLines(user.Reply()), ElementsAre("port b speed 500000"));
    // The application had been given port a before port b was refused, so the rollback has to
    // reach it as a deletion.
    EXPECT_THAT(Host().App().Told(), Contains("delete port a 1500 \"\" 0"));

    // In one stage by its place in the request, and with a word for people.
    User quick(*this, true);
    EXPECT_EQ(EditOn(quick, Agent().NextTransNo(), {"port d", "port e", "port f speed 500000"}),
              CFG_ERR_ROLLBACK_SUCCESS);
    // The result block holds the structure and, directly behind it, the number of the message for
    // people. That is why the second read starts at the size of the structure.
    const board::Bytes shown = board::FindBlock(*reply.message, CFG_BLOCK_RESULT);
    EXPECT_EQ(board::Number<CFG_CFGI_RESULT>(shown).usAtomSeq, 3);
    EXPECT_EQ(board::Number<uint32_t>(shown, sizeof(CFG_CFGI_RESULT)), CFG_INFO_CMD_FAILED_1STAGE);
}

TEST_F(Refusal, AnApplicationsFailureMayLeaveTheCommitInForce)
{
    User user(*this);
    for (const char *line : {"lamp 1 speed 500000", "lamp 2", "lamp 3 speed 500000", "port a"})
        ASSERT_EQ(user.Edit(line), 0u);
    // Unlike a refused port, a refused lamp does not roll the commit back: lamps 1 and 3 are
    // reported, while lamp 2 and port a take effect.
    EXPECT_EQ(user.Commit(), CFG_ERR_EFFECT_WITH_ERR);
    EXPECT_THAT(user.Session().FailedLines(user.Reply()), ElementsAre("lamp 1 speed 500000", "lamp 3 speed 500000"));
    EXPECT_THAT(Host().App().Told(), Contains("create lamp 2 0"));
    // After the restart even the refused lamps are still in the configuration, which shows that
    // the commit was kept whole.
    Restart();
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("lamp 3 speed 500000"), HasSubstr("port a")));
    EXPECT_THAT(Host().App().Told(), Contains("create lamp 2 0")) << "it gets what it can take";
}

TEST_F(Refusal, AnErrorShowsTheObjectThatAScriptHasMade)
{
    constexpr uint32_t MIRROR = 0x07F01F24;
    User user(*this);
    ASSERT_EQ(user.Edit("mirror a"), 0u);
    // The script takes the list apart and fails at b, which does not exist. The second block of
    // the answer shows that single object and not the "a,b" that was typed, and the deletion of
    // mirror a is undone.
    EXPECT_NE(user.Edit("undo mirror a,b"), 0u);
    const message::View view(user.Reply().message.get());
    ASSERT_EQ(view.BlockNum(), 2);
    EXPECT_EQ(view.Get<DEP_OBJ_BLOCK>(view.BlockAt(1)).uiClassId, MIRROR);
    EXPECT_EQ(model::TextInCommand(view.Byte(view.BlockAt(1)), 1), "b");
    EXPECT_EQ(Changes(user), "mirror a\n");
}

class FewChanges : public ScriptedBoard
{
    std::string Settings() const override { return "maxatom=10\n"; }
};

TEST_F(FewChanges, ASessionAtItsLimitHasToCommitFirst)
{
    User user(*this);
    // One command may carry the session past the limit: eleven ports are accepted where ten is
    // set, and only the next edit is refused. The commit empties the candidate and makes room
    // again.
    EXPECT_EQ(user.Edit("bundle b count 11"), 0u);
    EXPECT_EQ(user.Edit("port a"), CFG_ERR_HIT_MAX_CONFIG);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_EQ(user.Edit("port a"), 0u);
}

} // namespace
