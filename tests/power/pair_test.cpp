// An operator works at random on two boards, which change places, die and start alone, also in the middle
// of a request; a plain map says what the active one must run. PAIR_STEPS sets the length of the run, PAIR_SEED its
// course.
#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <set>
#include <string>
#include <utility>

#include "board/console/start.h"
#include "checkpoint/file_name.h"
#include "checkpoint/rollback/rollback.h"
#include "checkpoint/rollback/rollback_pass.h"
#include "checkpoint/rollback/rollback_target.h"
#include "commit/trial/testrun.h"
#include "cut.h"
#include "file/save/own_save.h"
#include "held_back.h"
#include "ports.h"
#include "query/action.h"
#include "tests/fixture/disk.h"
#include "tests/fixture/pair.h"

using testing::HasSubstr;
using testing::Not;

namespace
{

constexpr uint32_t ENOUGH_MS = 60000, TRIAL_SECONDS = 3600, SETTLE_MS = 2000;
constexpr uint8_t ABORT = 2, TRIAL = 3;
constexpr size_t MOST_LABELS = 15;
const std::string FILES[] = {CFG_USUAL_STARTUP, "other.dat", "text.cfg", "packed.zip"};

class Pair : public BoardPair
{
protected:
    void SetUp() override
    {
        BoardPair::SetUp();
        LogIn();
    }
    // A new User is made before the assignment destroys an old one, so whoever needs the old
    // session gone first has to end or reset it before this call.
    void LogIn()
    {
        user = std::make_unique<User>(*this);
        if (board::LacksStartupDatabase()) {
            EXPECT_EQ(Wait(board::MakeStartupDatabase(Session()), ENOUGH_MS), 0u);
        }
    }
    board::Session &Session() { return user->Session(); }
    void Do(board::Asker::Question &&question) { EXPECT_EQ(Ask(std::move(question), ENOUGH_MS).result, 0u); }
    static Ports RunningPorts() { return PortsOf(Running()); }

    std::unique_ptr<User> user;
};

// In each round a file is saved and one more port is committed. If the file was chosen before that
// commit, the next start must give the commit too (now); if it was chosen behind it, the start
// goes back to what the file holds (then). The standby proves it by starting alone.
TEST_F(Pair, AStandbyThatIsFilledLeavesSavedFilesAsTheyAre)
{
    const auto Content = [&](const std::string &file) {
        std::ifstream in(Real("home/" + file));
        return std::string(std::istreambuf_iterator<char>(in), {});
    };
    for (const std::string file : {"old.cfg", "old.dat", "current.cfg", "current.dat"}) {
        SCOPED_TRACE(file);
        const bool isCurrent = file.starts_with("current");
        Do(Session().Save(file));
        if (isCurrent)
            Do(Session().SetStartup(file));
        const Ports then = RunningPorts();
        const std::string before = Content(file);
        EXPECT_EQ(user->Edit("port x" + file), 0u);
        Do(Session().Commit());
        const Ports now = RunningPorts();
        if (!isCurrent)
            Do(Session().SetStartup(file));
        Fill();
        EXPECT_TRUE(Content(file) == before);
        user->End();
        StartOtherAlone();
        EXPECT_EQ(RunningPorts(), isCurrent ? now : then);
        LogIn();
    }
}

// Whoever was the standby knows, too, that the startup file is somebody's.
TEST_F(Pair, ACommitBehindAChoiceLeavesTheChosenFileToItsOwner)
{
    PLT_SetLoad(10, 10, 4, 1000, 100000);
    // Edit and Commit give 0 when they succeed. The commit runs only if the edit was taken, and a
    // failure of either fails the expectation.
    EXPECT_FALSE(user->Edit("autosave 0 cyclic 1 interval 30 cpu 100") || user->Commit());
    Do(Session().Save("old.cfg"));
    const std::string chosen = FileContent(Real("home/old.cfg"));
    EXPECT_FALSE(user->Edit("port x0") || user->Commit());
    Fill();
    Do(Session().SetStartup("old.cfg"));
    EXPECT_FALSE(user->Edit("port x1") || user->Commit());
    const std::string committed = Running();
    // The board that takes over started its life behind neither the choice nor the save; it must
    // run the commit of x1 and still not treat old.cfg as a file that its own saves may overwrite.
    user->End();
    StartOtherAlone();
    EXPECT_EQ(Running(), committed);
    LogIn();
    EXPECT_FALSE(user->Edit("port x2") || user->Commit());
    PassMinutes(100);
    EXPECT_TRUE(FileContent(Real("home/old.cfg")) == chosen);
}

// The save of another file has set it aside, in the backup area.
TEST_F(Pair, ANewStandbyGetsTheDatabaseOfTheStartupFile)
{
    // A file that cannot be opened reads as an empty string, and two boards without one would
    // compare equal. That is why the result is checked for emptiness before it is compared.
    const auto aside = [](const std::string &board) {
        std::ifstream in(board + "/qebv8/os/runbak/data/app/config.dat");
        return std::string(std::istreambuf_iterator<char>(in), {});
    };
    Do(Session().Save("current.cfg"));
    Do(Session().SetStartup("current.cfg"));
    EXPECT_EQ(user->Edit("port late"), 0u);
    Do(Session().Commit());
    Do(Session().Save("current.cfg"));
    Pass(SETTLE_MS); // each says when it was saved
    Do(Session().Save("other.cfg"));
    Fill();
    EXPECT_TRUE(Alike({"other.cfg", CFG_USUAL_STARTUP}));
    EXPECT_FALSE(aside(folder).empty());
    EXPECT_TRUE(aside(folder) == aside(other.Folder()));
}

// Behind a choice the points travel. The standby has them under other names until it has all.
TEST_F(Pair, AFillTakesInNoPointsThatABrokenOneHasLeft)
{
    Do(Session().Save("old.dat"));
    constexpr int POINTS = 12; // some are still newer than what the board has behind its next start
    for (int n = 0; n < POINTS; ++n)
        EXPECT_FALSE(user->Edit("port x" + std::to_string(n)) || user->Commit());
    Do(Session().SetStartup("old.dat"));
    Fill();
    KillStandby();
    const std::filesystem::path box = other.Folder() + "/qebv8/os/run/data/box";
    int left = 0;
    // The directory is read into a vector first, because renaming entries while an iterator walks
    // over them may show a file twice or not at all. The prefix gives the points the look of a
    // fill that was broken off, and left counts just the renamed files.
    for (const auto &file : std::vector(std::filesystem::directory_iterator(box), {}))
        if (const std::string name = file.path().filename(); name.starts_with("cfgdiff_0") && ++left)
            std::filesystem::rename(file, box / ("backup" + name));
    EXPECT_EQ(left, POINTS);
    user.reset();
    Restart(); // from the older file: the numbers of those commits are used again
    LogIn();
    EXPECT_FALSE(user->Edit("port later") || user->Commit());
    Fill();
    EXPECT_TRUE(Alike());
}

// Behind the choice of another startup file the next start is to give what the trial has brought, on both boards.
TEST_F(Pair, ATrialThatIsConfirmedWhileAStandbyIsFilledIsAnsweredSoonAndReachesIt)
{
    constexpr uint32_t SOON_MS = 10000;
    Do(Session().Save("old.cfg"));
    EXPECT_EQ(user->Edit("port more"), 0u);
    EXPECT_EQ(user->Commit(), 0u);
    // In the first round the batch is cut off and this board starts alone; in the second the batch
    // comes to its end and the other board starts alone.
    for (const bool isCutInFill : {true, false}) {
        SCOPED_TRACE(isCutInFill);
        Do(Session().SetStartup("old.cfg"));
        EXPECT_EQ(user->Edit(isCutInFill ? "port tried" : "port triedagain"), 0u);
        EXPECT_EQ(user->Commit({.kind = TRIAL, .trialSeconds = TRIAL_SECONDS}), 0u);
        other.Start(folder);
        StepUntil([this] { return IsBatchRunning(Local()->stBackupCb); });
        EXPECT_EQ(Ask(Session().Commit(), SOON_MS).result, 0u);
        const std::string before = Running();
        if (!isCutInFill) {
            StepUntil([this] { return !IsBatchRunning(Local()->stBackupCb); });
            EXPECT_TRUE(Alike());
        }
        user.reset();
        isCutInFill ? StartThisAlone() : StartOtherAlone();
        EXPECT_EQ(Running(), before);
        LogIn();
    }
}

TEST_F(Pair, BothKnowOfASaveThatGaveWayToACommitUntilItIsMadeUpFor)
{
    const auto isPending = [&] { return Local()->stFile.stSaveRestore.uiPending != 0; };
    Fill();
    User saver(*this);
    EXPECT_EQ(user->Edit("port x0 mtu 2000"), 0u);
    CFG_SAVE_REC record{.ucSaveStartup = 1, .ucWholeConfig = 1, .uiSavePolicy = 1};
    strcpy(record.szFileName, CFG_USUAL_STARTUP);
    // The commit reaches the database partner between the save's text and its database.
    HeldBack database([](const DMS_MSG &message) {
        return message.ucMsgType == CFG_CFGI_SAVE || message.ucMsgType == CFG_CFGI_PRE_COMMIT;
    });
    // The coroutine keeps a reference to the question, so the question must outlive the task. That
    // is why saving and committing are named variables rather than temporaries.
    const auto send = [](board::Asker::Question &question) -> board::Task<board::Reply> {
        co_return co_await question;
    };
    auto saving = saver.Session().Act(CFG_ACTION_SAVE, board::BytesOf(record), CFG_SAVE_FIELD_NUM);
    auto committing = Session().Commit();
    auto save = send(saving), commit = send(committing);
    // Both messages, the save's and the commit's, are in hand before either is let go. That fixes
    // the order in which the save gives way.
    StepUntil([&] { return database.Count() == 2; });
    database.Release();
    EXPECT_EQ(Wait(std::move(commit), ENOUGH_MS).result, 0u);
    EXPECT_EQ(Wait(std::move(save), ENOUGH_MS).result, CFG_INFO_STOPPED_BY_COMMIT);
    EXPECT_TRUE(isPending());
    EXPECT_TRUE(Alike());
    Pass(6 * ENOUGH_MS);
    EXPECT_FALSE(isPending());
    EXPECT_TRUE(Alike());
}

// ---- A trial at a power cut

struct Trial {
    const char *name;
    bool standbyComesLate, isSaved, isConfirmed;
};
class TrialOnPair : public Pair, public testing::WithParamInterface<Trial>
{
};

TEST_P(TrialOnPair, StaysOnEitherBoardOnlyIfItWasConfirmed)
{
    if (!GetParam().standbyComesLate)
        Fill();
    EXPECT_EQ(user->Edit("port x1 mtu 2001") | user->Commit(), 0u);
    // The second trial commit comes while the first is open. The way back still leads to the state
    // before both, x1 at 2001, and not to x1 at 2002.
    for (const char *line : {"port x1 mtu 2002", "port x2 mtu 2003"})
        EXPECT_EQ(user->Edit(line) | user->Commit({.kind = TRIAL, .trialSeconds = TRIAL_SECONDS}), 0u);
    if (GetParam().standbyComesLate)
        Fill();
    if (GetParam().isSaved)
        Do(Session().Save(CFG_USUAL_STARTUP));
    if (GetParam().isConfirmed)
        Do(Session().Commit());
    // A save alone does not confirm: "Saved" must end at x1 with 2001 like "Open", while
    // "Confirmed" keeps x1 at 2002 and x2 at 2003.
    const Ports expected = GetParam().isConfirmed ? RunningPorts() : Ports{{"x1", 2001}};
    for (const char *board : {"the standby", "the active one"}) {
        StartOtherAlone();
        EXPECT_EQ(RunningPorts(), expected) << board;
    }
}

INSTANTIATE_TEST_SUITE_P(PowerCut, TrialOnPair,
                         testing::Values(Trial{"Open", false, false, false}, Trial{"Saved", false, true, false},
                                         Trial{"Confirmed", false, false, true}, Trial{"Late", true, false, false},
                                         Trial{"LateAndConfirmed", true, false, true}),
                         [](const auto &test) { return test.param.name; });

// Its time is up, and the board dies: so many messages later, or (0) when the way back has failed.
class EndedTrial : public Pair, public testing::WithParamInterface<uint32_t>
{
};

TEST_P(EndedTrial, IsTakenBackByTheBoardThatTakesOver)
{
    char result[CFG_PATH_LEN];
    ASSERT_EQ(CFG_ClearCkpMngFile(CFG_ROLLBACK_RESULT_FILE, 0, Local()), 0u);
    ASSERT_EQ(CFG_GetTargetCkpMngFileFullPath(result, CFG_ROLLBACK_RESULT_FILE, 0), 0u);
    Fill();
    EXPECT_EQ(user->Edit("port x1 mtu 2001") | user->Commit(), 0u);
    EXPECT_EQ(user->Edit("port x1 mtu 2002") | user->Commit({.kind = TRIAL, .trialSeconds = 60}), 0u);
    if (GetParam()) {
        // The last second of the trial is put on by moving the clock, so that the stepping below
        // can stop at the moment the state turns to aborting and count messages from there.
        Pass(59000);
        PLT_ClockMove(1000);
        StepUntil([this] { return TrialStateOf(0, Local()) == CFG_TESTRUN_ABORTING; });
        // The condition is never true, so the number of messages, 4 or 26, ends the stepping in
        // the middle of the way back.
        StepUntil([] { return false; }, GetParam());
    } else {
        ASSERT_EQ(CMF_ProtectFile(result), 0u); // a rollback begins by emptying it
        Pass(2 * ENOUGH_MS);
        EXPECT_EQ(TrialStateOf(0, Local()), CFG_TESTRUN_RUNNING);
    }
    user.reset();
    SwitchOff();
    configuration.uiRole = CFG_HA_ROLE_STANDBY;
    Start();
    ASSERT_TRUE(Run([&] { return IsFilled(); }, 5 * ENOUGH_MS)) << other.Shown();
    Pass(ENOUGH_MS);
    EXPECT_THAT(AskOther("port x2 mtu 2003\ncommit\ndisplay port"), testing::HasSubstr("port x1 mtu 2001\nport x2"));
    EXPECT_TRUE(Alike());
}

INSTANTIATE_TEST_SUITE_P(AfterSoManyMessages, EndedTrial, testing::Values(0, 4, 26));

// ---- A power cut at every step of the standby

struct Work {
    const char *name, *startupFile, *commands;
    const char *choice;
    Ports after;
};

class StandbyAtWork : public Pair, public testing::WithParamInterface<Work>
{
protected:
    void Commit(const std::string &line) { EXPECT_FALSE(user->Edit(line) || user->Commit()); }
    void JoinsTheOtherOneWholeOrNotAtAll();
    // Lets look see a start from each disk whose files differ from those of the disk before it.
    // With files A, A, B it starts from the first and the third; the second is removed unused, as
    // the same files would give the same start.
    void StartFromEach(const std::vector<std::string> &disks, const std::function<void(const std::string &)> &look)
    {
        other.Stop(SIGKILL);
        std::map<std::string, std::string> last;
        for (const std::string &disk : disks) {
            const auto files = std::exchange(last, FilesOfAStart(disk, false));
            // The last disk is the finished work. It is started even if it equals the one before,
            // because the callers compare with disks.back() to demand the final result.
            if (files == last && disk != disks.back()) {
                std::filesystem::remove_all(disk);
                continue;
            }
            StartOnDisk(disk);
            SCOPED_TRACE(disk + " of " + std::to_string(disks.size()));
            look(disk);
        }
    }
};

// Each board has gone on alone, so their points have the same numbers and other contents.
void StandbyAtWork::JoinsTheOtherOneWholeOrNotAtAll()
{
    const Ports own = RunningPorts();
    user.reset();
    ShutDown();                                                   // it has noted its last point
    EXPECT_EQ(board::MakeOtherBoard(other.Folder(), folder), 0u); // unless it has been the standby before
    ExchangeBoards();
    Start();
    LogIn();
    Commit("port x4 mtu 2004");
    Do(Save(Session(), CFG_USUAL_STARTUP));
    const Ports saved = RunningPorts();
    Commit("port x5 mtu 2005");
    const Ports brought = RunningPorts();
    user.reset();
    SwitchOff();
    ExchangeBoards();
    other.Start(folder, true);
    const std::vector<std::string> disks = DisksOfEveryCut(folder, [&] {
        StartFilled();
        EXPECT_EQ(AskOther("save"), ""); // from then on it needs the file that the other one has signed
    });
    // A cut may leave the board's own configuration, the one in the other board's saved file, or
    // the one that the other board ran. x1 beside x4 would be a mixture and matches none of them.
    StartFromEach(disks, [&](const std::string &disk) {
        if (disk == disks.back())
            EXPECT_EQ(RunningPorts(), brought);
        else
            EXPECT_THAT(RunningPorts(), testing::AnyOf(own, saved, brought));
        EXPECT_THAT(board::ReportOfStart().text, Not(testing::ContainsRegex("Restore result|Alarm")));
    });
}

TEST_F(StandbyAtWork, MixesNothingOfItsOwnWithWhatItsBatchBrings)
{
    Fill();
    KillStandby();
    for (const char *line : {"port x1 mtu 2001", "port x2 mtu 2002", "port x3 mtu 2003"})
        Commit(line);
    JoinsTheOtherOneWholeOrNotAtAll();
}

// Their files have codes of different keys.
TEST_F(StandbyAtWork, MayHaveBeenABoardOfAnotherSystem)
{
    Commit("port x1 mtu 2001");
    Do(Save(Session(), CFG_USUAL_STARTUP));
    Commit("port x2 mtu 2002");
    JoinsTheOtherOneWholeOrNotAtAll();
}

// The test's board is the standby. Once it would start with the new configuration, it always would.
TEST_P(StandbyAtWork, StartsWithAllOfARequestOrNothing)
{
    const Work &work = GetParam();
    Fill();
    user.reset();
    SwitchOver();
    AskOther(std::string("save ") + work.startupFile +
             "\nport x0 mtu 2000\ncommit"); // the console chooses what it saves
    User remote(*this);
    // Of the ports, older.dat holds x0. The commits after it remove x0 and bring x1 and x2, so a
    // start from that file cannot be mistaken for one with what ran last.
    Do(Save(remote.Session(), "older.dat"));
    AskOther("undo port x0\nport x1 mtu 2001\ncommit\nport x2 mtu 2002\ncommit");
    const std::vector<std::string> disks = DisksOfEveryCut(folder, [&] {
        if (*work.choice)
            Do(remote.Session().SetStartup(work.choice));
        AskOther(work.commands);
    });
    const Ports before = {{"x1", 2001}, {"x2", 2002}};
    // Once set, it stays set: after the first disk that shows something new, a later one may not
    // fall back. A half-done commit, say x2 at 2002 without x3, differs from before, sets isNew
    // and then fails against after.
    bool isNew = false;
    StartFromEach(disks, [&](const std::string &disk) {
        isNew = isNew || RunningPorts() != before || board::NextStartupFile() == work.choice || disk == disks.back();
        EXPECT_EQ(RunningPorts(), isNew ? work.after : before);
    });
}

INSTANTIATE_TEST_SUITE_P(
    PowerCut, StandbyAtWork,
    testing::Values(
        Work{"Commit", "kept.dat", "undo port x1\nport x3 mtu 2003\ncommit", "", {{"x2", 2002}, {"x3", 2003}}},
        Work{"Save", "kept.dat", "save kept.dat", "", {{"x1", 2001}, {"x2", 2002}}},
        Work{"SaveText", "kept.cfg", "save kept.cfg", "", {{"x1", 2001}, {"x2", 2002}}},
        Work{"ChoiceOfAnOlderFile", "kept.dat", "", "older.dat", {{"x0", 2000}}},
        Work{"SaveAndChoice", "kept.dat", "save new.zip", "", {{"x1", 2001}, {"x2", 2002}}},
        Work{"Trial", "kept.dat", "port x3 mtu 2003\ncommit trial 60\ncommit abort", "", {{"x1", 2001}, {"x2", 2002}}}),
    [](const auto &test) { return test.param.name; });

// ---- The random run

// What the operator has been told.
struct Belief {
    Ports running;
    std::optional<Ports> beforeTrial;
    std::optional<Ports> chosen; // a file with another configuration, which later commits don't build on
    std::map<std::string, Ports> files, labels;

    // A choice outranks an open trial, and that outranks what runs. With a trial of x1 at 2005 on
    // x1 at 2001 and no choice, the next start gives 2001.
    Ports AtNextStart() const { return chosen.value_or(beforeTrial.value_or(running)); }
};

// The operator's agent is on the test's board, whichever of the two is the active one.
class RandomPair : public Pair
{
protected:
    // Gives 0 to limit - 1; limit must not be 0. A call uses up numbers of the sequence, so a draw
    // that is added or left out changes the rest of the run for the same seed.
    unsigned Below(size_t limit) { return static_cast<unsigned>(random() % limit); }
    auto OneOf(const std::map<std::string, Ports> &known) { return *std::next(known.begin(), Below(known.size())); }
    void Tell(const std::string &step) { story += " " + step; }
    bool AreTwo() const { return !IsActiveBoard(Local()) || HasStandby(); }
    void Settle()
    {
        Run([] { return false; }, SETTLE_MS);
    }

    // ---- Requests: each changes the belief first, and is false when a death has cut it short

    void Edit()
    {
        const std::string name = "x" + std::to_string(Below(6));
        const bool deletes = now.running.contains(name) && Below(3) == 0;
        if (deletes)
            now.running.erase(name);
        else
            now.running[name] = 2000 + ++serial % 10000;
        // The value comes from serial: 2001 for the first edit that sets a port, then 2002 and so
        // on up to 11999 before it wraps to 2000. States of a run can thus be told apart.
        EXPECT_EQ(
            user->Edit(deletes ? "undo port " + name : "port " + name + " mtu " + std::to_string(now.running[name])),
            0u);
    }

    // A change that counts may set off an automatic save, though not into a text.
    void Changed()
    {
        now.beforeTrial.reset();
        // It is not known when that save comes, so the file's contents are uncertain from now on,
        // and the choice no longer holds later commits back. A text keeps both entries, as the
        // automatic save does not write it.
        if (const std::string next = board::NextStartupFile(); !IsText(next)) {
            now.files.erase(next);
            now.chosen.reset();
        }
    }

    void Commit(const std::string &label = "")
    {
        Tell("commit:" + label);
        if (now.beforeTrial) // it confirms the trial first
            halfway = now.running;
        Edit();
        if (!label.empty())
            now.labels[label] = now.running;
        Changed();
        // Going back by one commit leads to what ran before this one, unless a trial was open:
        // then its confirmation is a commit too and lies in between.
        if (Request([&] { return Session().Commit({.label = label}); }) && !before.beforeTrial)
            beforeCommit = before.running;
    }

    void Try()
    {
        Tell("trial");
        now.beforeTrial = now.beforeTrial.value_or(now.running);
        Edit();
        Request([&] { return Session().Commit({.kind = TRIAL, .trialSeconds = TRIAL_SECONDS}); });
    }

    void EndTrial(bool confirms)
    {
        Tell(confirms ? "confirm" : "abort");
        // This has to come before Changed, which clears beforeTrial. Act calls the method only
        // while a trial is open, so there is a value.
        if (!confirms)
            now.running = *now.beforeTrial;
        Changed();
        Request([&] { return confirms ? Session().Commit() : Session().Commit({.kind = ABORT}); });
    }

    // The target is passed as a copy, because Changed may erase the entry of now.files that it was
    // taken from.
    void Rollback(const board::Session::Earlier &earlier, const Ports there)
    {
        if (there == now.running)
            return;
        Tell("rollback:" + earlier.label + earlier.file);
        now.running = there;
        Changed();
        Request([&] { return Session().Rollback(earlier); });
    }

    bool Save(const std::string &file)
    {
        Tell("save:" + file);
        now.files[file] = now.running;
        if (file == board::NextStartupFile())
            now.chosen.reset();
        return Request([&] { return BoardPair::Save(Session(), file); });
    }

    void Choose(const std::string &file, bool wasJustSaved)
    {
        Tell("choose:" + file);
        // A choice can follow a save in the same step. That save has been answered and must
        // survive, so the state to fall back to is taken here and not at the step's beginning.
        before = now;
        now.chosen = wasJustSaved ? std::nullopt : std::optional(now.files[file]);
        // Tells AtNextStart that the earlier choice is being replaced and is not to be allowed
        // once the new one is answered.
        isChoosing = true;
        Request([&] { return Session().SetStartup(file); });
        isChoosing = false;
    }

    // ---- Deaths

    using Answer = board::Task<board::Reply>;

    // Draws a fate: 0 cuts the power at a disk step, 1 kills both boards, 2 kills one of them, and
    // 3 to 11 let the request run undisturbed. With a single board the fate is 11. When false
    // comes back, the method for that death has already settled the belief and logged in again.
    bool Request(const std::function<board::Asker::Question()> &ask)
    {
        const unsigned fate = AreTwo() ? Below(12) : 11;
        std::optional<Answer> answer;
        const auto begin = [&] {
            // The coroutine refers to ask and calls it when it runs. ask belongs to the caller of
            // Request and so outlives the task.
            answer.emplace([](auto &question) -> Answer { co_return co_await question(); }(ask));
        };
        const auto goOnUntil = [&](const std::function<bool()> &isSo) {
            StepUntil([&] { return isSo() || answer->Done(); });
        };
        const auto goOnAWhile = [&] {
            // Below(7) gives 0 to 6, so the limit is 1 to 64 messages, with short delays more
            // frequent. An answer ends the wait sooner.
            const unsigned messages = 1 + Below(1u << Below(7));
            Tell("(after " + std::to_string(messages) + " messages)");
            StepUntil([&] { return answer->Done(); }, messages);
        };
        const auto giveUp = [&] {
            const bool wasAnswered = answer->Done();
            EXPECT_TRUE(!wasAnswered || answer->Value().result == 0);
            answer.reset();
            return wasAnswered;
        };

        if (fate == 0) { // before one of the steps on this board's disk, or right behind the answer
            const unsigned step = Below(1u << Below(9));
            Tell("(before disk step " + std::to_string(step) + ")");
            PowerCut cut(folder, step, [&] { other.Stop(SIGKILL); });
            begin();
            goOnUntil([&] { return cut.HasCome(); });
            const bool hasCome = cut.CallOff();
            // If the cut has come, the request counts as unanswered and the cut goes on to
            // StartAlone. If the answer was there first, both boards die right behind it and no
            // cut is passed.
            BothDie(hasCome ? (answer.reset(), false) : giveUp(), hasCome ? &cut : nullptr);
            return false;
        }
        begin();
        if (fate <= 2)
            goOnAWhile();
        if (fate == 1) {
            BothDie(giveUp());
            return false;
        }
        // With fate 2 the other board dies. If it is the active one, this one takes over and the
        // request ends there; if it is the standby, the request must still be answered with 0.
        if (fate == 2 && !IsActiveBoard(Local())) {
            ActiveOneDies(giveUp());
            return false;
        }
        if (fate == 2) {
            Tell("standby-dies");
            other.Stop(SIGKILL);
        }
        EXPECT_EQ(Wait(std::move(*answer), ENOUGH_MS).result, 0u);
        return true;
    }

    // What may be found of a request: all of it, and nothing unless it was answered. Then that is the belief.
    void ExpectOneOf(std::set<Ports> allowed)
    {
        const Ports found = RunningPorts();
        EXPECT_THAT(allowed, testing::Contains(found));
        now.running = found;
        now.beforeTrial.reset();
    }

    void ForgetRequest()
    {
        // A label of the cut request may exist on the board or not, so it is forgotten; labelled
        // runs on, so its name is not given twice. What the files hold is uncertain as well.
        now.labels = before.labels;
        now.files.clear();
    }

    std::set<Ports> AtNextStart(bool wasAnswered) const
    {
        std::set<Ports> allowed = {now.AtNextStart()};
        if (!wasAnswered || (before.chosen && !isChoosing)) // the automatic save comes behind the answer
            allowed.insert(before.AtNextStart());
        // A commit on an open trial is two changes. With x1 tried at 2005 and x2 added by the
        // commit, a cut may leave x1 at 2005 without x2.
        if (!wasAnswered && halfway)
            allowed.insert(*halfway);
        return allowed;
    }

    // Ends the session, kills the other board and switches this one off before one of the two is
    // started. It clears now.chosen, so callers have to work out the allowed states before they
    // call it.
    void StartAlone(bool otherStarts, PowerCut *cut = nullptr)
    {
        Tell(otherStarts ? "other-starts" : "this-starts");
        user.reset();
        other.Stop(SIGKILL);
        SwitchOff();
        if (cut)
            cut->Leave();
        if (otherStarts)
            ExchangeBoards();
        Start();
        EXPECT_TRUE(board::ReportOfStart().isClean) << board::ReportOfStart().text;
        now.chosen.reset();
    }

    void BothDie(bool wasAnswered, PowerCut *cut = nullptr)
    {
        const std::set<Ports> allowed = AtNextStart(wasAnswered);
        StartAlone(Below(2), cut);
        ExpectOneOf(allowed);
        if (!wasAnswered)
            ForgetRequest();
        LogIn();
    }

    // A take-over completes a trial. Whatever the next start gives then, a save settles it.
    void ActiveOneDies(bool wasAnswered)
    {
        Tell("take-over");
        user.reset();
        TakeOver();
        Settle();
        ExpectOneOf({now.running, wasAnswered ? now.running : before.running});
        if (!wasAnswered)
            ForgetRequest();
        if (Below(2)) {
            // What runs, the file chosen now and the file chosen before the step are all allowed.
            // Without a choice the three are the same.
            const std::set<Ports> allowed = {now.running, now.chosen.value_or(now.running),
                                             before.chosen.value_or(now.running)};
            StartAlone(false);
            ExpectOneOf(allowed);
        }
        LogIn();
        if (now.chosen || before.chosen) {
            Do(Session().Save(board::NextStartupFile()));
            now.files.erase(board::NextStartupFile());
            now.chosen.reset();
        }
    }

    void ChangePlaces()
    {
        Tell("switch-over");
        user.reset();
        SwitchOver();
        Settle();
        // An orderly change also ends the trial, with the tried state kept: running stays as it is
        // and just the way back is dropped.
        now.beforeTrial.reset();
        user = std::make_unique<User>(*this);
    }

    void Act()
    {
        // One number decides and the branches are tried in order, so its meaning depends on the
        // state: 7 is a trial, but a save when another file is chosen.
        const unsigned what = Below(24);
        const std::optional<Ports> beforeLast = std::exchange(beforeCommit, std::nullopt);
        before = now;
        halfway.reset();
        if (!AreTwo() && Below(4) != 0) {
            Tell("fill");
            Fill();
            now.files.clear(); // a batch brings only the startup files
        } else if (what == 0 && AreTwo()) {
            BothDie(true);
        } else if (what == 0) {
            const Ports expected = now.AtNextStart();
            StartAlone(false);
            ExpectOneOf({expected});
            LogIn();
        } else if (what < 5 && HasStandby() && IsActiveBoard(Local())) {
            ChangePlaces();
        } else if (what == 1 && AreTwo()) {
            // Reached with the other board active: if this one were, 1 would have been a change of
            // places. So this board is the one that takes over.
            ActiveOneDies(true);
        } else if (what < 9 && !now.chosen) {
            Try();
        } else if (now.beforeTrial) {
            // The number is at least 9 here: 9 to 11 commit on top of the trial, and from 12 on
            // odd numbers confirm and even ones abort.
            what < 12 ? Commit() : EndTrial(what % 2);
        } else if (what < 13) {
            const std::string &file = FILES[Below(std::size(FILES))];
            if (Save(file) && Below(2))
                Choose(file, true);
        } else if (what < 15 && !now.files.empty()) {
            if (const auto [file, ports] = OneOf(now.files); ports != now.running && file != board::NextStartupFile())
                Choose(file, false);
        } else if (what < 17 && !now.labels.empty()) {
            const auto [label, ports] = OneOf(now.labels);
            Rollback({.label = label}, ports);
        } else if (what < 19 && beforeLast) {
            Rollback({.commits = 1}, *beforeLast);
        } else if (what == 19 && now.files.contains("text.cfg")) {
            Rollback({.file = "text.cfg"}, now.files["text.cfg"]);
        } else {
            Commit(what > 21 && labelled < MOST_LABELS ? "l" + std::to_string(++labelled) : "");
        }
        Settle();
        EXPECT_EQ(RunningPorts(), now.running);
        EXPECT_THAT(other.Shown(), testing::Not(testing::HasSubstr("synchronize failed")));
    }

    std::mt19937 random{Setting("PAIR_SEED", 1)};
    Belief now, before; // the step
    std::optional<Ports> beforeCommit, halfway;
    bool isChoosing = false;
    std::string story;
    unsigned serial = 0, labelled = 0;
};

TEST_F(RandomPair, TheActiveBoardRunsWhatWasAnswered)
{
    // The run ends at the first failure, because the belief then no longer fits the board and
    // later complaints would be mere consequences.
    for (unsigned steps = Setting("PAIR_STEPS", 40); steps > 0 && !HasFailure(); --steps)
        Act();
    EXPECT_FALSE(HasFailure()) << story;
}

} // namespace
