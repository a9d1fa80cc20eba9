// What users ask of the boards.
#include <iostream>

#include "boards.h"
#include "file/startup/point_base.h"
#include "platform/depository/configuration_file.h"
#include "query/action.h"
#include "session/session.h"
#include "tests/power/held_back.h"

namespace
{

// Puts users' requests to the board or one of its virtual systems and keeps a model of what must
// run, and start, afterwards. A typical method opens a User, edits or asks, prints the result,
// ends the User, and checks the result against what the model allows; on success it moves the
// model on through Changed, HasSaved or Chosen. The methods share board, red, the text in seen,
// and trial, which is set while a trial commit is open and makes other commits count as wrongly
// accepted. Whatever compares with the earlier text has to read it before the model moves on.
void Say(const std::string &what, uint32_t result)
{
    std::cout << "   " << what << ": " << std::hex << result << std::dec << std::endl;
}

} // namespace
// The counter goes up before it is used, so no two lines are alike. With serial at 6 the board
// gets "port new7" and any other system "vlan 3 10007".
std::string Boards::NewLine(const System &system)
{
    const std::string number = std::to_string(++serial);
    return system.vs ? "vlan 3 1000" + number : "port new" + number;
}

void Boards::Commit(System &system, const std::string &line, bool oneStage, const std::function<void()> &begin)
{
    User user(*this, oneStage, {.vs = system.vs});
    uint32_t result = user.Edit(line);
    // Runs between the edit and the commit, so a caller can let something happen while the edit is
    // still uncommitted.
    if (begin)
        begin();
    // A failed edit is not committed, and its own error is what gets judged. In one stage the edit
    // itself is the whole request.
    if (!oneStage && !result)
        result = Ask(user.Session().Commit(), ENOUGH_MS).result;
    Say(line, result);
    user.End();
    result = InForce(result);
    // A refusal needs a pending trial or MayBeRefused to excuse it; a success is right only
    // without a trial.
    EXPECT_TRUE(result != 0 ? trial || MayBeRefused() : !trial) << "only a trial keeps others from committing";
    // Has to stand before Changed, as it compares the line with the text that ran until now. A
    // line that alters nothing adds no history.
    system.hasHistory |= !oneStage && With(system.running, line) != system.running;
    if (!result)
        Changed(system, With(system.running, line));
}

// What they were asked reaches them afterwards.
void Boards::WorkBesideSilence(bool isCommit, uint32_t minutes)
{
    constexpr uint32_t LONGEST_MS = 60 * MINUTE_MS;
    // The coroutine goes on after this call has returned, so save is taken by value and the lambda
    // captures nothing. The session is only referred to, so user has to outlive the task. An empty
    // save stands for a commit.
    const auto Work = [](board::Session &session, std::string save) -> board::Task<uint32_t> {
        board::Asker::Question question = save.empty() ? session.Commit() : BoardPair::Save(session, save);
        const board::Reply reply = co_await question;
        co_return reply.result;
    };
    const std::string line = NewLine(board), file = "new.cfg";
    User user(*this);
    EXPECT_EQ(isCommit ? user.Edit(line) : 0, 0u);
    board::Task<uint32_t> task = Work(user.Session(), isCommit ? "" : file);
    {
        // The predicate takes every message, so the request meets silence until Release. Run gives
        // up after the given minutes, and the answer is awaited only when the messages flow again.
        HeldBack silence([](const DMS_MSG &) { return true; });
        Run([&] { return task.Done(); }, minutes * MINUTE_MS);
        silence.Release();
    }
    const uint32_t result = Wait(std::move(task), LONGEST_MS);
    Say((isCommit ? line : "save " + file) + " beside silence", result);
    user.End();
    Settle(MINUTE_MS);
    Look();
    // Only a commit that succeeded leaves something to roll back to; a save does not.
    board.hasHistory |= isCommit && !result;
    if (result)
        return;
    if (isCommit)
        Changed(board, With(board.running, line));
    else
        HasSaved(board, file);
}

void Boards::CommitOnFullDisk()
{
    // Copies, since Commit changes both models, and the older promises are needed below.
    const System boardBefore = board, redBefore = red;
    PLT_SetDiskFree(0);
    Commit(board);
    PLT_SetDiskFree(UINT32_MAX);
    board.hasHistory = boardBefore.hasHistory; // there was no room for a checkpoint
    // If the next start does not continue from what runs, the texts promised before the commit are
    // put beside the present ones, and either is then accepted.
    if (DoesNextStartContinue(Local()))
        return;
    board.promised.insert(boardBefore.promised.begin(), boardBefore.promised.end()); // the console says so
    red.promised.insert(redBefore.promised.begin(), redBefore.promised.end());
}

void Boards::Save(System &system, const std::string &file)
{
    User user(*this, false, {.vs = system.vs});
    const uint32_t result = Ask(BoardPair::Save(user.Session(), file), ENOUGH_MS).result;
    Say("save " + file, result);
    user.End();
    // HasSaved follows only on success, so a refused save leaves the model of the file as it was.
    EXPECT_TRUE(!result || MayBeRefused());
    if (!result)
        HasSaved(system, file);
}

// Its text has been written, and its database has not.
void Boards::SaveAndMeanwhile(board::Asker::Question (*ask)(board::Session &, const std::string &), System &committing)
{
    // This one may capture by reference: the lambda and all it refers to stay in scope until Wait
    // has finished the task.
    const auto Save = [&](board::Session &session) -> board::Task<uint32_t> {
        board::Asker::Question question = ask(session, board.next);
        const board::Reply reply = co_await question;
        co_return reply.result;
    };
    // A failing query counts as not saving, so the stepping below goes on.
    const auto IsSaving = [] {
        uint32_t isSaving = 0;
        return DEP_GetDoingSaveOpFlag(0, 0, &isSaving) == 0 && isSaving;
    };
    User user(*this);
    board::Task<uint32_t> save = Save(user.Session());
    // Stops as soon as the save is under way, so that the commit falls into its middle. Done ends
    // the loop if the save is over sooner.
    StepUntil([&] { return save.Done() || IsSaving(); });
    {
        HeldBack database(CFG_CFGI_SAVE, CFG_MSGTRANS_TYPE_MID_REQ);
        Commit(committing);
        // One held request proves that the save was still waiting for its database while the
        // commit ran. With 0 the two would have come one after the other, and the test would show
        // nothing.
        EXPECT_EQ(database.Count(), 1u) << "the commit does not come beside the save";
        database.Release();
    }
    EXPECT_EQ(Wait(std::move(save), ENOUGH_MS), 0u);
    user.End();
}

// The next start has the commit in any case.
void Boards::SaveBesideCommit()
{
    // Copied before the commit replaces it. The file may hold this text or the newer one, so both
    // end up in its set.
    const Text before = board.running;
    SaveAndMeanwhile(BoardPair::Save, board);
    HasSaved(board, board.next);
    board.files[board.next].insert(before);
}

// Red's own file lacks it, and who chooses another one for the board hears that.
void Boards::SaveAllBesideCommitInRed()
{
    // Without both startup files and a running red there is nothing to save beside, and the step
    // becomes a plain commit.
    if (board.next.empty() || red.next.empty() || !DoesRedRun())
        return Commit(board);
    const Text before = red.running;
    SaveAndMeanwhile([](board::Session &session, const std::string &file) { return session.SaveAll(file); }, red);
    HasSaved(red, red.next);
    HasSaved(board, board.next);
    // An assignment, not an insert: red's own file holds only the earlier text, while the board's
    // copy of it may hold either.
    red.files[red.next] = {before};
    red.files[InBoard(board.next)].insert(before);
}

void Boards::Choose(System &system, const std::string &file)
{
    User user(*this, false, {.vs = system.vs});
    const uint32_t result = Ask(user.Session().SetStartup(file), ENOUGH_MS).result;
    Say("choose " + file, result);
    user.End();
    // Has to come before isThere, which looks into files. insert leaves an entry alone that the
    // board already has.
    if (const auto there = onOtherDisk.find(file); !IsActive() && there != onOtherDisk.end())
        board.files.insert(*there);
    const bool isThere = !file.empty() && system.files.contains(file);
    // DEP_HMAC_NONE is not zero, yet the file has been chosen.
    const bool isDone = result == 0 || result == DEP_HMAC_NONE;
    // A missing file or an empty name must be refused; a file that is there may be refused only if
    // MayBeRefused allows it.
    EXPECT_TRUE(isDone == isThere || (isThere && MayBeRefused()));
    if (result == DEP_HMAC_NONE)
        written.insert(file); // it gets one now
    if (isDone)
        Chosen(system, file);
}

void Boards::ChooseNothing()
{
    const uint8_t flags[2]{};
    User user(*this);
    const uint32_t result = Ask(user.Session().Act(CFG_ACTION_RESET_STARTUP, flags, 2), ENOUGH_MS).result;
    Say("choose nothing", result);
    user.End();
    // With nothing chosen a refusal is due, and with a file chosen a success.
    EXPECT_TRUE((result != 0) == board.next.empty() || MayBeRefused());
    if (!result)
        Chosen(board, "");
}

void Boards::RollBack(System &system)
{
    User user(*this, false, {.vs = system.vs});
    const uint32_t result = Ask(user.Session().Rollback({.commits = 1}), ENOUGH_MS).result;
    Say("rollback", result);
    user.End();
    // A refusal is due exactly when a trial is open or there is no history, unless MayBeRefused
    // excuses it.
    EXPECT_TRUE((result != 0) == (trial || !system.hasHistory) || MayBeRefused());
    // Taken before Look, because the rollback may have deleted red or brought it back, and the two
    // cases below need both answers.
    const bool hadRed = HasRed();
    Look();
    EXPECT_TRUE(!IsActive() || !DoesRedRun() || ComesToRun(RED));
    if (hadRed && !HasRed())
        RedIsNew();
    if (!hadRed && HasRed())
        RedIsThereAnew();
    // The earlier text is read from the board; the model keeps none to go back to.
    if (!result)
        Changed(system, Running(system));
}

void Boards::ResetRed()
{
    red.ran.insert(red.running); // the board may save before the reset has come to its end
    EXPECT_EQ(Reset(RED), 0u);
    Settle(5000);
    EXPECT_TRUE(!IsActive() || ComesToRun(RED));
    // Without a chosen file the key is "", for which RedIsNew has put in one empty text, so
    // begin() has something to point to.
    Changed(red, *red.files[red.next].begin());
}

void Boards::MakeRedAnew()
{
    // Red is deleted and created again under the same number and name, so the board's text ends as
    // it began, while red itself has lost all it had.
    const Text all = board.running;
    EXPECT_EQ(Configure(0, {"undo vscontainer 3"}), 0u);
    Look();
    Changed(board, Running(board));
    EXPECT_EQ(Create(RED, "red"), 0u);
    Changed(board, all);
    RedIsNew();
}

// It keeps what it has.
void Boards::StopRed(bool isStopped)
{
    // Also leaves when nothing would change: asked to stop a red that is already stopped, false !=
    // true returns.
    if (trial || !HasRed() || DoesRedRun() != isStopped)
        return;
    EXPECT_EQ(Configure(0, {std::string("vscontainer 3 state ") + (isStopped ? "2" : "1")}), 0u);
    EXPECT_TRUE(isStopped || ComesToRun(RED));
    Look();
    EXPECT_EQ(DoesRedRun(), !isStopped);
    Changed(board, Running(board));
    if (isStopped)
        return;
    // A file that was chosen for it waits for the board's next start.
    const Text now = Running(red);
    EXPECT_TRUE(now == red.running || red.promised.contains(now)) << Difference(red.running, now);
    red.running = now;
}

void Boards::RedIsNew()
{
    red.hasHistory = hasBoardChosenForRed = false;
    isOtherRed = true;
    olderThanRed.clear();
    red.next.clear();
    // Red's own files go with it; those whose names begin with the board's prefix for red stay.
    std::erase_if(red.files, [](const auto &file) { return !file.first.starts_with(InBoard("")); });
    // A set with one empty text: a start without a file gives an empty configuration.
    red.files[""] = {{}};
    red.Committed({});
}

bool Boards::IsFree(uint32_t vs, const std::string &name) const
{
    // The space behind the number keeps 3 from matching 30, and those around the name keep "red"
    // from matching a part of a longer one.
    return !trial && IsActive() && seen.find("vscontainer " + std::to_string(vs) + " ") == seen.npos &&
           seen.find(" name " + name + " ") == seen.npos;
}

void Boards::IsMade(uint32_t vs, const std::string &name)
{
    const std::string number = std::to_string(vs);
    Look();
    Changed(board, Running(board));
    // Walks a copy, since the body inserts into the same set. The text without the vssystem line
    // stays beside the new one.
    for (const Text &text : Texts(board.files[board.next]))
        if (text.contains("vscontainer " + number + " mode 1 name " + name + RUNS)) // a start makes the rest of it
            board.files[board.next].insert(With(text, "vssystem " + number + " name " + name));
}

void Boards::CreateBlue()
{
    if (trial || seen.find(BLUE_RUNS) != std::string::npos)
        return;
    Commit(board, BLUE_RUNS);
    EXPECT_TRUE(ComesToRun(BLUE));
    if (IsActive()) {
        User user(*this, false, {.vs = BLUE});
        EXPECT_EQ(Ask(BoardPair::Save(user.Session(), "blue.cfg"), ENOUGH_MS).result, 0u);
        user.End();
        // Without a standby no other disk has this file.
        if (!hasStandby)
            savedAlone.insert("blue.cfg");
    }
    IsMade(BLUE, "blue");
}

// A file that it has saved goes, too, wherever it lies.
void Boards::DeleteOther(uint32_t vs, const std::string &name)
{
    const std::string number = std::to_string(vs);
    // Number and name must both fit, so a system that has taken over only the number is left
    // alone.
    if (trial || seen.find("vscontainer " + number + " mode 1 name " + name) == std::string::npos)
        return;
    EXPECT_EQ(Configure(0, {"undo vscontainer " + number}), 0u);
    Look();
    Changed(board, Running(board));
}

// An earlier one may wait.
void Boards::CreateRed()
{
    if (!IsFree(RED, "red"))
        return;
    Commit(board, RED_IS + RUNS);
    EXPECT_TRUE(ComesToRun(RED));
    IsMade(RED, "red");
    RedIsThereAnew();
}

// Files of the board that were saved before bring the earlier one back.
void Boards::RedIsThereAnew()
{
    if (!red.next.empty()) {
        // One snapshot is shared by all files. try_emplace keeps an older red that a file already
        // remembers. It must be taken before RedIsNew empties the model.
        const auto earlier = std::make_shared<const System>(red);
        for (const auto &[file, texts] : board.files)
            redOf.try_emplace(file, earlier);
    }
    RedIsNew();
}

void Boards::DeleteRed()
{
    if (trial || !IsActive() || !HasRed())
        return;
    DeleteOther(RED, "red");
    RedIsNew();
}

void Boards::RedIsThatOf(const std::string &file)
{
    // Throws if the file remembers no red. The two reds change places: with "a" remembering the
    // old one and "b" none, "a" loses its entry and "b" gets the present red. The shared pointer
    // keeps the old one alive after its entries are erased.
    const auto back = redOf.at(file), now = std::make_shared<const System>(red);
    for (const auto &[other, texts] : board.files)
        if (!redOf.try_emplace(other, now).second && redOf[other] == back)
            redOf.erase(other);
    // What was promised for the next start is kept across the exchange.
    const Texts promised = red.promised;
    red = *back;
    red.promised = promised;
    isOtherRed = true;
}

// Takes the number or the name of one whose files wait.
void Boards::CreateOther(uint32_t vs, const std::string &name)
{
    if (!IsFree(vs, name))
        return;
    Commit(board, "vscontainer " + std::to_string(vs) + " mode 1 name " + name + RUNS);
    EXPECT_TRUE(ComesToRun(vs));
    EXPECT_EQ(SaveForNextStart(vs, "red.cfg"), 0u);
    if (!hasStandby)
        savedAlone.insert("red.cfg");
    IsMade(vs, name);
}

void Boards::CommitInBlue()
{
    if (seen.find(BLUE_RUNS) == std::string::npos)
        return;
    // Blue has no lasting model. This one serves Commit and is dropped; its line counts as part of
    // the board's text.
    System blue{.vs = BLUE};
    const std::string line = "vlan 4 1000" + std::to_string(++serial);
    Commit(blue, line);
    if (!trial)
        Changed(board, With(board.running, line));
}

void Boards::Try()
{
    trial = std::make_unique<User>(*this);
    const std::string line = tried = NewLine(board);
    EXPECT_EQ(trial->Edit(line), 0u);
    const uint32_t result = InForce(Ask(trial->Session().Commit({.kind = 3, .trialSeconds = 3600}), ENOUGH_MS).result);
    Say("trial of " + line, result);
    EXPECT_TRUE(!result || MayBeRefused());
    // A refused trial must not stay in the member, or later commits would be expected to fail.
    if (result) {
        trial->End();
        trial.reset();
        return;
    }
    board.hasHistory = true;
    // Kept for an abort, so it has to be read before the next line. That one sets running directly
    // and leaves Changed to EndTrial, as the text may still be taken back.
    beforeTrial = board.running;
    board.running = With(board.running, line);
}

void Boards::EndTrial(bool confirms)
{
    if (!trial) // there was no room for it
        return;
    if (confirms) { // as a station does that sends all its settings each time
        EXPECT_EQ(trial->Edit(tried), 0u);
    }
    // Kind 1 confirms and kind 2 aborts, both in the session that began the trial.
    const board::Session::CommitWish wish{.kind = static_cast<uint8_t>(confirms ? 1 : 2)};
    const uint32_t result = Ask(trial->Session().Commit(wish), ENOUGH_MS).result;
    Say(confirms ? "confirm" : "abort", result);
    EXPECT_EQ(result, 0u);
    Settle(1000);
    trial->End();
    trial.reset();
    if (confirms)
        Changed(board, board.running);
    else
        board.running = beforeTrial;
}

void Boards::TranslateNext()
{
    // Held to the end of the method, so the turn covers the whole translation.
    const ResultQueueTurn turn;
    if (board.next.empty() || board.next == MISTYPED) // it takes a whole text only
        return;
    Begin();
    Translate();
    TellSuccess();
    EXPECT_TRUE(HasEnded());
    EXPECT_TRUE(Exists("data/app/cfgTransTarget.dat"));
    // Clears what the exchange has left; remove_all does not mind a folder that is not there.
    for (const char *exchange : {"home_ex", "data_ex"})
        std::filesystem::remove_all(Real(exchange));
}
