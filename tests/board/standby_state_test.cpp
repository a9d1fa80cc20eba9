// The smaller states that a standby must know, and its rarer roads.
#include <filesystem>

#include "backup/transaction.h"
#include "checkpoint/automatic/automatic.h"
#include "checkpoint/user_label.h"
#include "commit/commit_context.h"
#include "file/save/save.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "platform/model/point.h"
#include "query/action.h"
#include "query/long_action.h"
#include "session/config_init_all.h"
#include "session/lock/system_lock.h"
#include "session/session.h"
#include "tests/commit/scripted_fixture.h"
#include "tests/fixture/pair.h"
#include "tests/fixture/starts.h"
#include "tests/power/held_back.h"

namespace
{

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

// Checks that what the active board knows besides its configuration also reaches the standby:
// locks by name, daily checkpoints, delayed saves, initialisations, points and the number of the
// last save. Most tests fill the standby, change or interrupt something, and let the boards swap
// roles. After SwitchOver the test's own board is the standby, and Local() shows what it has
// heard; TakeOver makes it active again. Work that is to be interrupted runs in a coroutine nobody
// waits for, and the test steps until a state shows that it has got far enough.
class StandbyState : public Starting<BoardPair>
{
protected:
    uint32_t Do(board::Asker::Question &&question) { return Ask(std::move(question), ENOUGH_MS).result; }
    uint32_t CommitAs(const std::string &name, const std::string &line)
    {
        // The session lives for this one line and is ended by hand, whatever the result. A refusal
        // may come from the edit or from the commit, and the caller sees the first one that is not
        // zero.
        User user(*this, Host().Line(), false, {.user = name});
        const uint32_t edit = user.Edit(line), result = edit ? edit : user.Commit();
        user.End();
        return result;
    }
};

TEST_F(StandbyState, ALockByNameHoldsOverASwitchOverAndBack)
{
    // The lock is set before the standby is filled, so it has to cross with the batch, and once
    // more when the roles change back.
    EXPECT_EQ(CommitAs("bob", "userlock 0 locked 1 user bob id 7"), 0u);
    Fill();
    SwitchOver();
    TakeOver();
    EXPECT_NE(CommitAs("anna", "port port1 mtu 1111"), 0u);
    EXPECT_EQ(CFG_GetUserNameLockCB(0, 0, Local())->uiId, 7u);
    EXPECT_EQ(CommitAs("bob", "port port1 mtu 2222"), 0u);
}

TEST_F(StandbyState, DailyCheckpointsComeWithTheBatchAndGoOnBothBoards)
{
    // The clock is put to 02:27 and four minutes pass, so the moment of 02:30 lies within them.
    // The mtu, 2001 for day 1, makes each night's configuration a new one.
    const auto passNight = [&](uint8_t day) {
        const QEB_SYSTIME time{.usYear = 2027, .ucMonth = 1, .ucDay = day, .ucHour = 2, .ucMinute = 27};
        PLT_SetWallClock(&time);
        Configure({("port port1 mtu " + std::to_string(2000 + day)).c_str()});
        Pass(4 * 60000);
    };
    const auto isThere = [&](const char *name) {
        // Real gives a path on this board; cutting off this board's folder leaves the part that is
        // the same on the other one.
        return fs::exists(other.Folder() + Real("home/$_checkpoint/").substr(folder.size()) + name);
    };
    Configure({"autocheckpoint 0 hour 2 minute 30"});
    uint8_t day = 1;
    for (; day <= 3; ++day)
        passNight(day);
    Fill();
    EXPECT_TRUE(Alike());
    EXPECT_TRUE(isThere("SYSTEM_20270102.chk"));
    EXPECT_EQ(Act(CFG_ACTION_USER_LABEL_CKP, CFG_USER_LABEL_CKP_REC{.szLabel = "20270102", .uiOper = 1}, 3), 0u);
    EXPECT_TRUE(Alike());
    EXPECT_FALSE(isThere("SYSTEM_20270102.chk"));
    // The count goes on at day 4, since the first three nights came with the batch. One checkpoint
    // a night, less the one deleted by hand, makes two more than CFG_CYCLE_CKP_DAILY_NUM.
    for (; day <= CFG_CYCLE_CKP_DAILY_NUM + 3; ++day)
        passNight(day);
    EXPECT_TRUE(Alike());
    EXPECT_FALSE(isThere("SYSTEM_20270101.chk")) << "the oldest one has made room";
}

// The board that goes on takes it ten minutes later.
TEST_F(StandbyState, ASwitchOverInTheMidstOfADailyCheckpointCostsNone)
{
    const QEB_SYSTIME time{.usYear = 2027, .ucMonth = 1, .ucDay = 1, .ucHour = 2, .ucMinute = 27};
    PLT_SetWallClock(&time);
    Configure({"autocheckpoint 0 hour 2 minute 30"});
    Fill();
    HeldBack request(CFG_CFGI_SAVE);
    const CFG_CYCLE_CKP_CB &daily = *CFG_CycleCkp_GetCtrlCb(0, Local());
    // Five minutes from 02:27 reach beyond 02:30. With its save request held back the checkpoint
    // stays in this state, and the roles change before it is finished.
    EXPECT_TRUE(Run([&] { return daily.usState == CFG_CYCLE_CKP_SAVING; }, 5 * 60000));
    SwitchOver();
    PassMinutes(12);
    EXPECT_THAT(AskOther("display checkpoints"), HasSubstr("20270101"));
}

TEST_F(StandbyState, ADelayedSaveIsMadeByTheBoardThatTakesOver)
{
    Configure({"autosave 0 delayed 1 delay 5 cpu 100"}, "kept.cfg");
    Fill();
    SwitchOver();
    // The commit is made while the other board is active, so the delay begins there, and this
    // board must know of it to save after its take-over.
    AskOther("port port7\ncommit");
    TakeOver();
    PassMinutes(6);
    EXPECT_THAT(Content("home/kept.cfg"), HasSubstr("port port7"));
}

// Neither leaves a candidate on the standby, which a take-over would commit.
TEST_F(StandbyState, CommitsThatEndEarlyLeaveNothingThere)
{
    Fill();
    User anna(*this), bert(*this);
    // An edit and its undo cancel out, so this commit has nothing to bring.
    EXPECT_EQ(anna.Edit("port port7 mtu 1777") | anna.Edit("undo port port7"), 0u);
    anna.Commit();
    EXPECT_TRUE(Alike());
    // Both users touch port1 and bert commits first, so anna's commit meets a port that is gone.
    // Its result is left open; only the likeness of the boards counts.
    EXPECT_EQ(anna.Edit("port port1 mtu 1111") | bert.Edit("undo port port1") | bert.Commit(), 0u);
    anna.Commit();
    EXPECT_TRUE(Alike());
    EXPECT_EQ(bert.Edit("portaddr #99 10.0.0.1"), 0u);
    EXPECT_EQ(bert.Commit(), CFG_ERR_RECORD_NOT_EXIST);
    EXPECT_TRUE(Alike()) << "the DBMS refuses it";
    EXPECT_EQ(bert.Discard() | bert.Edit("port port8"), 0u);
    PLT_RemovePeer(PLT_MakeCid(PLT_TYPE_ECM, 0, 1), false);
    // The extra second lets the commit's own time limit run out before the test's does.
    EXPECT_EQ(Ask(bert.Session().Commit(), CFG_COMMIT_WAIT_MS + 1000).result, CFG_ERR_MSG_PROC_TIME_OUT);
    EXPECT_TRUE(Alike()) << "the ECM does not answer";
    Host().RestartPartner(PLT_TYPE_ECM);
    const std::string running = Running();
    SwitchOver();
    Pass(10000);
    // A candidate left behind on this board would have been committed within these ten seconds and
    // would show here.
    EXPECT_EQ(Running(), running);
}

// The rollback's file lies in a temporary folder by then, and must travel under its name alone.
TEST_F(StandbyState, ARollbackToAFileThatATakeOverInterruptsIsFinished)
{
    Fill();
    Configure({"port port7 mtu 1777"}, "kept.dat");
    User user(*this);
    for (const char *file : {"plain.cfg", "packed.zip", "whole.dat"}) {
        EXPECT_EQ(Do(user.Session().Save(file)), 0u);
        Configure({"port port8"});
        EXPECT_EQ(Do(user.Session().Rollback({.file = file})), 0u) << file;
        EXPECT_TRUE(Alike()) << file;
        EXPECT_THAT(other.Shown(), Not(HasSubstr("synchronize failed"))) << file;
    }
    Configure({"port port8"});
    SwitchOver();
    User remote(*this);
    {
        const board::Session::Earlier packed{.file = "packed.zip"};
        // The coroutine keeps references to the session and to the file's description, so both are
        // declared outside it and outlive it. The lambda captures nothing, which is why it may
        // vanish while the coroutine is suspended.
        auto unanswered = [](auto &session, auto &earlier) -> board::Task<board::Reply> {
            co_return co_await session.Rollback(earlier);
        }(remote.Session(), packed);
        StepUntil([&] { return CFG_GetCurRollbackHandle(0, Local())->Worksession != CFG_SESSION_NONE; });
    }
    TakeOver();
    // packed.zip was saved before port8 was added in its round, so the port disappears only when
    // the rollback has been carried through.
    EXPECT_TRUE(Run([] { return Running().find("port8") == std::string::npos; }, ENOUGH_MS));
}

TEST_F(StandbyState, AnEditInOneStageThatATakeOverInterruptsIsFinished)
{
    Fill();
    SwitchOver();
    User remote(*this, true);
    {
        auto unanswered = remote.Session().Edit("port port7 mtu 1777");
        // The state is read on this board, the standby: the test waits until the copy of the
        // remote session here is in the middle of its commit.
        StepUntil([&] { return DEP_GetSessionCB(remote.Id())->usState == CFG_SESSION_STATE_COMMIT_EFFECT; });
        other.Silence(true); // it may have heard of the copy, but says no more
    }
    TakeOver();
    EXPECT_TRUE(Run([] { return Running().find("port port7 mtu 1777") != std::string::npos; }, ENOUGH_MS));
    // An ordinary commit afterwards shows that the finished edit has left nothing locked.
    Configure({"port port8"});
}

using ScriptedState = Scripted<StandbyState>;

board::Task<board::Reply> UndoAll(board::Session &session)
{
    constexpr CFG_INITALL_ACTION UNDO{0, 0, CFG_INITALL_ROLLBACK};
    co_return co_await session.Act(CFG_ACTION_INIT_ALL, board::BytesOf(UNDO), 3);
}

// Its commit belongs to the session of the command line that undoes everything, and is under way or done.
TEST_F(ScriptedState, AnInitialisationThatATakeOverFinishesCountsAsDone)
{
    for (uint16_t state : {CFG_SESSION_STATE_COMMIT_EFFECT, CFG_SESSION_STATE_IDLE}) {
        Configure({"port port7 mtu 1777"});
        Fill();
        SwitchOver();
        const CFG_CONFIG_INIT_CTX &init = Local()->stSession.stConfigInit;
        User remote(*this);
        {
            auto unanswered = UndoAll(remote.Session());
            // The first wait is needed for the second round: an idle session is also one whose
            // commit has not begun, so idle counts only after the commit has been seen. In the
            // first round the second wait is met at once. The braces give both elements one type,
            // without which the list could not be deduced.
            for (uint16_t next : {uint16_t{CFG_SESSION_STATE_COMMIT_EFFECT}, state})
                StepUntil([&] {
                    const CFG_SESSION_CB *worker = DEP_GetSessionCB(init.usCfgInitSsnId);
                    // The number may not name a session on this board yet, so the pointer is
                    // checked first.
                    return worker && worker->usState == next;
                });
            other.Silence(true);
        }
        TakeOver();
        EXPECT_TRUE(Run([&] { return init.uiState == CFG_INITALL_DONE; }, ENOUGH_MS)) << init.uiState;
        EXPECT_THAT(Running(), Not(HasSubstr("port7")));
    }
}

TEST_F(ScriptedState, AnInitialisationBesideASilentStandbyIsAnsweredWhenItIsDone)
{
    Configure({"port port7 mtu 1777"});
    Fill();
    User user(*this);
    auto undone = UndoAll(user.Session());
    StepUntil([&] { return Local()->stSession.stConfigInit.usCfgInitSsnId != CFG_SESSION_NONE; });
    other.Silence(true);
    // The value may be read only once the task is done, so a failure here ends the test.
    ASSERT_TRUE(PassBesideSilence(10 * ENOUGH_MS, [&] { return undone.Done(); }));
    EXPECT_EQ(undone.Value().result, 0u);
    EXPECT_THAT(Running(), Not(HasSubstr("port7")));
    other.Silence(false);
}

// A file service that copies startup files tells the standby with a save of a type of its own.
TEST_F(StandbyState, ItsPointsFollowAFileThatSomebodyElseHasBrought)
{
    // Builds the message by hand and sends it to this board itself, the standby, as a local
    // service would. The transaction number is put into network byte order.
    const auto tell = [&] {
        DMS_MSG *made = nullptr;
        CMF_CreateInitMsg(CFG_APPCFGI_ACTION, Agent().Id(), &made);
        const CFG_SAVE_REC record{.ucSaveType = CFG_SAVE_STANDBY_POINT};
        CMF_AddAtom(made, CFG_ATOM_ACTION, CFG_ACTION_SAVE, sizeof record, &record, CFG_SAVE_FIELD_NUM);
        made->uiTransNoBe = __builtin_bswap32(Agent().NextTransNo());
        return Do(Agent().board::Asker::Ask(Local()->ThisCid, board::Message(made)));
    };
    const auto base = [&] {
        uint32_t first = 0, last = 0;
        CMF_DBDiff_FastGetEntirety(0, &first, &last, Local());
        return first;
    };
    Configure({"port port7"}, "kept.dat");
    const std::string older = Running();
    Fill();
    SwitchOver();
    User remote(*this);
    EXPECT_EQ(Do(Save(remote.Session(), "older.dat")) | remote.Edit("port port8") | remote.Commit() |
                  Do(Save(remote.Session(), "newer.dat")),
              0u);
    const uint32_t before = base();
    Put("home/kept.dat", Content("home/newer.dat"));
    EXPECT_EQ(tell(), 0u);
    // The file now holds port8, which the earlier points do not build on, so the first point moves
    // up by one.
    EXPECT_EQ(base(), before + 1);

    // No point builds on an older file that was chosen, whatever its number says.
    EXPECT_EQ(Do(remote.Session().SetStartup("older.dat")) | tell(), 0u);
    StartThisAlone();
    EXPECT_EQ(Running(), older);
}

class DatabaseFiles : public StandbyState
{
    std::string MoreModel() const override { return "row extpolicy 14=2"; }
};

TEST_F(DatabaseFiles, TheStandbyKnowsWhichChangeWasSavedLast)
{
    Fill();
    SwitchOver();
    AskOther("save kept.dat"); // or the first commit would set off a save
    AskOther("port port7\ncommit\nsave");
    const uint32_t saved = DEP_VsConfigIDGet(0, 0);
    AskOther("port port8\ncommit\nsave text.cfg");
    // The save into text.cfg comes after a newer change, yet the number must remain that of the
    // change saved into the database file.
    EXPECT_EQ(DEP_GetVsConfigIDOfLastSave(0, 0), saved);
}

} // namespace
