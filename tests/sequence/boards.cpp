#include "boards.h"

#include <iostream>

#include "board/console/start.h"
#include "board/host/holdings.h"
#include "board/host/product.h"
#include "board/partner/upgrade_service.h"
#include "file/configuration_file.h"
#include "file/startup/point_base.h"
#include "file/startup/startup_copy.h"
#include "platform/depository/configuration_file.h"
#include "query/action.h"
#include "restore/dcn.h"
#include "session/session.h"
#include "tests/fixture/disk.h"
#include "tests/power/held_back.h"

namespace fs = std::filesystem;

namespace
{

const std::set<std::string> EXTENSIONS{".cfg", ".zip", ".dat", ".db"};
const std::string OTHER = ".other";         // the second board's folder
const std::string FOREIGN = "port foreign"; // in a file that somebody has written elsewhere
// It is old.cfg with a mistyped line, which no start takes.
const std::string MISTYPED = "mistyped.cfg";

void Say(const std::string &what, uint32_t result)
{
    std::cout << "   " << what << ": " << std::hex << result << std::dec << std::endl;
}

Text With(Text text, const std::string &line)
{
    constexpr char UNDO[] = "undo ";
    if (!line.starts_with(UNDO))
        text.insert(line);
    else // whatever else the object has
        std::erase_if(text, [object = line.substr(strlen(UNDO)) + " "](const std::string &one) {
            return (one + " ").starts_with(object);
        });
    return text;
}

// They are no business of the management network, but for those that the product has by itself.
Text WithoutPorts(Text text)
{
    std::erase_if(text,
                  [](const std::string &line) { return line.starts_with("port ") && !line.starts_with("port port"); });
    return text;
}

Text LinesOf(uint32_t vs, const Text &all)
{
    Text lines;
    std::ranges::copy_if(all, std::inserter(lines, lines.end()),
                         [&](const std::string &line) { return line.starts_with("vlan " + std::to_string(vs) + " "); });
    return lines;
}

// What is there and should not be, and what is missing.
std::string Difference(const Text &expected, const Text &now)
{
    std::string difference;
    for (const std::string &line : expected)
        if (!now.contains(line))
            difference += "\n  missing: " + line;
    for (const std::string &line : now)
        if (!expected.contains(line))
            difference += "\n  too much: " + line;
    return difference;
}

} // namespace

const std::string Boards::RED_IS = "vscontainer 3 mode 1 name red";
const std::string Boards::RUNS = " state 1";
const std::string Boards::BLUE_RUNS = "vscontainer 4 mode 1 name blue state 1";

Boards::Boards(bool isPair, const std::string &prepared)
{
    if (!isPair) {
        configuration.bManualHa = true;
        unsetenv("PLT_BUS");
    }
    if (prepared.empty())
        return;
    folder = getenv("BOARD_PLACE") + std::string("/board");
    CopyDisk(prepared, folder);
    if (isPair)
        CopyDisk(prepared + OTHER, other.Folder());
    for (const std::string &place : {folder, other.Folder()})
        MoveProduct(place);
    Start();
    Look();
    for (System *one : {&board, &red})
        one->Committed(Running(*one)), one->next = NextFile(*one);
    if (!HasRed()) {
        board.files[""] = {board.running};
        return;
    }
    board.hasHistory = red.hasHistory = true;
    EXPECT_TRUE(ComesToRun(RED));
    Text main = board.running, old, foreign;
    main.erase("port unsaved");
    (old = main).erase("port more");
    std::ranges::remove_copy_if(old, std::inserter(foreign, foreign.end()), [](const std::string &line) {
        return line.starts_with("vs") || line == "port base" || line == SAVES_ITSELF;
    });
    board.files = {{"", {foreign}}, {board.next, {main}}, {"foreign.cfg", {With(foreign, FOREIGN)}}};
    for (const std::string file : {"old.cfg", "old.zip", "old.dat", "old.db", MISTYPED.c_str()})
        board.files[file] = {old};
    red.files = {{"", {{}}}, {"redold.cfg", {{"vlan 3 1"}}}, {"red.cfg", {{"vlan 3 1", "vlan 3 2"}}}};
    for (const auto &[file, text] : board.files)
        red.files[InBoard(file)] = file.empty() || file == "foreign.cfg" ? Texts{{}} : red.files["red.cfg"];
    if (isPair) {
        ReturnStandby();
        MayHaveSaved(board, board.next);
    }
}

// One that names the startup file knows where that lies.
void Boards::MoveProduct(const std::string &place)
{
    const std::string settings = place + "/board.ini", home = "/qebv8/os/run/home/";
    std::ifstream in(settings);
    std::string text{std::istreambuf_iterator<char>(in), {}};
    if (const size_t end = text.find(home); end != text.npos) {
        const size_t start = text.rfind('=', end) + 1;
        std::ofstream(settings) << text.replace(start, end - start, place);
    }
}

std::string Boards::MoreModel() const
{
    return policies;
}

void Boards::Prepare(const std::string &beginning, const std::string &place)
{
    const bool isBare = beginning == "bare", names = beginning == "names", savesItself = beginning == "saving";
    if (isBare) // its .dat files are bare databases, and it saves what nobody has saved
        policies = "row extpolicy 14=2\nrow cfgpolicy 1=48 2=1";
    if (names) // its startup files itself
        policies = "row extpolicy 19=1";
    SetUp();
    if (!configuration.bManualHa)
        Fill();
    if (beginning != "new") {
        if (savesItself) {
            EXPECT_EQ(Configure(0, {SAVES_ITSELF}), 0u);
        }
        EXPECT_EQ(Create(RED, "red"), 0u);
        EXPECT_EQ(Configure(RED, {"vlan 3 1"}), 0u);
        EXPECT_EQ(SaveForNextStart(RED, "redold.cfg"), 0u);
        EXPECT_EQ(Configure(RED, {"vlan 3 2"}), 0u);
        EXPECT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
        EXPECT_EQ(Configure(0, {"port base"}), 0u);
        for (const char *old : {"old.cfg", "old.zip", "old.dat", "old.db"})
            EXPECT_EQ(SaveForNextStart(0, old), 0u);
        EXPECT_EQ(Configure(0, {"port more"}), 0u);
        EXPECT_EQ(SaveForNextStart(0, "main." + (isBare || names ? "dat" : savesItself ? "cfg" : beginning)), 0u);
        EXPECT_EQ(Configure(0, {"port unsaved"}), 0u);
        EXPECT_EQ(Configure(RED, {"vlan 3 5"}), 0u);
        const std::string text = Content("home/old.cfg"), begin = "#\n";
        const size_t from = text.find(begin) + begin.size();
        Put("home/foreign.cfg", begin + FOREIGN + "\n#\n");
        Put("home/" + MISTYPED, begin + "prot base\n" + text.substr(from, text.find("!CfgFileHmac") - from) + "#\n");
        for (const std::string file : {"foreign.cfg", MISTYPED.c_str()})
            if (!configuration.bManualHa)
                fs::copy(Real("home/" + file), other.Folder() + Real("home/").substr(folder.size()));
        Settle(2000);
    }
    other.Stop();
    ShutDown();
    fs::rename(folder, place);
    fs::rename(other.Folder(), place + OTHER);
}

// ---- What users ask for

std::string Boards::NewLine(const System &system)
{
    const std::string number = std::to_string(++serial);
    return system.vs ? "vlan 3 1000" + number : "port new" + number;
}

void Boards::Commit(System &system, const std::string &line, bool oneStage, const std::function<void()> &begin)
{
    User user(*this, oneStage, {.vs = system.vs});
    uint32_t result = user.Edit(line);
    if (begin)
        begin();
    if (!oneStage && !result)
        result = Ask(user.Session().Commit(), ENOUGH_MS).result;
    Say(line, result);
    user.End();
    EXPECT_EQ(result != 0, trial != nullptr) << "only a trial keeps others from committing";
    system.hasHistory |= !oneStage && With(system.running, line) != system.running;
    if (!result)
        Changed(system, With(system.running, line));
}

// What they were asked reaches them afterwards.
void Boards::WorkBesideSilence(bool isCommit, uint32_t minutes)
{
    constexpr uint32_t LONGEST_MS = 60 * MINUTE_MS;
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
        HeldBack silence([](const DMS_MSG &) { return true; });
        Run([&] { return task.Done(); }, minutes * MINUTE_MS);
        silence.Release();
    }
    const uint32_t result = Wait(std::move(task), LONGEST_MS);
    Say((isCommit ? line : "save " + file) + " beside silence", result);
    user.End();
    Settle(MINUTE_MS);
    Look();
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
    const System boardBefore = board, redBefore = red;
    PLT_SetDiskFree(0);
    Commit(board);
    PLT_SetDiskFree(UINT32_MAX);
    board.hasHistory = boardBefore.hasHistory; // there was no room for a checkpoint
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
    EXPECT_EQ(result, 0u);
    if (!result)
        HasSaved(system, file);
}

// Its text has been written, and its database has not. The next start has the commit in any case.
void Boards::SaveBesideCommit()
{
    const auto Save = [](board::Session &session, std::string file) -> board::Task<uint32_t> {
        board::Asker::Question question = BoardPair::Save(session, file);
        const board::Reply reply = co_await question;
        co_return reply.result;
    };
    const auto IsSaving = [] {
        uint32_t isSaving = 0;
        return DEP_GetDoingSaveOpFlag(0, 0, &isSaving) == 0 && isSaving;
    };
    const Text before = board.running;
    User user(*this);
    board::Task<uint32_t> save = Save(user.Session(), board.next);
    StepUntil([&] { return save.Done() || IsSaving(); });
    {
        HeldBack database(CFG_CFGI_SAVE, CFG_MSGTRANS_TYPE_MID_REQ);
        Commit(board);
        EXPECT_EQ(database.Count(), 1u) << "the commit does not come beside the save";
        database.Release();
    }
    EXPECT_EQ(Wait(std::move(save), ENOUGH_MS), 0u);
    user.End();
    HasSaved(board, board.next);
    board.files[board.next].insert(before);
}

void Boards::Choose(System &system, const std::string &file)
{
    User user(*this, false, {.vs = system.vs});
    const uint32_t result = Ask(user.Session().SetStartup(file), ENOUGH_MS).result;
    Say("choose " + file, result);
    user.End();
    if (const auto there = onOtherDisk.find(file); !IsActive() && there != onOtherDisk.end())
        board.files.insert(*there);
    const bool isThere = !file.empty() && system.files.contains(file);
    EXPECT_EQ(result == 0 || result == DEP_HMAC_NONE, isThere);
    if (result == DEP_HMAC_NONE)
        written = file; // it gets one now
    if (isThere)
        Chosen(system, file);
}

void Boards::ChooseNothing()
{
    const uint8_t flags[2]{};
    User user(*this);
    const uint32_t result = Ask(user.Session().Act(CFG_ACTION_RESET_STARTUP, flags, 2), ENOUGH_MS).result;
    Say("choose nothing", result);
    user.End();
    EXPECT_EQ(result != 0, board.next.empty());
    if (!result)
        Chosen(board, "");
}

void Boards::RollBack(System &system)
{
    User user(*this, false, {.vs = system.vs});
    const uint32_t result = Ask(user.Session().Rollback({.commits = 1}), ENOUGH_MS).result;
    Say("rollback", result);
    user.End();
    EXPECT_EQ(result != 0, trial || !system.hasHistory);
    const bool hadRed = HasRed();
    Look();
    EXPECT_TRUE(!IsActive() || !DoesRedRun() || ComesToRun(RED));
    if (hadRed && !HasRed())
        RedIsNew();
    if (!hadRed && HasRed())
        RedIsThereAnew();
    if (!result)
        Changed(system, Running(system));
}

void Boards::ResetRed()
{
    red.ran.insert(red.running); // the board may save before the reset has come to its end
    EXPECT_EQ(Reset(RED), 0u);
    Settle(5000);
    EXPECT_TRUE(!IsActive() || ComesToRun(RED));
    Changed(red, *red.files[red.next].begin());
}

void Boards::MakeRedAnew()
{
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

// Nothing is left of the one that had its name.
void Boards::RedIsNew()
{
    red.hasHistory = hasBoardChosenForRed = false;
    isOtherRed = true;
    olderThanRed.clear();
    red.next.clear();
    std::erase_if(red.files, [](const auto &file) { return !file.first.starts_with(InBoard("")); });
    red.files[""] = {{}};
    red.Committed({});
}

bool Boards::IsFree(uint32_t vs, const std::string &name) const
{
    return !trial && IsActive() && seen.find("vscontainer " + std::to_string(vs) + " ") == seen.npos &&
           seen.find(" name " + name + " ") == seen.npos;
}

void Boards::IsMade(uint32_t vs, const std::string &name)
{
    const std::string number = std::to_string(vs);
    Look();
    Changed(board, Running(board));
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
        if (!hasStandby)
            savedAlone.insert("blue.cfg");
    }
    IsMade(BLUE, "blue");
}

// A file that it has saved goes, too, wherever it lies.
void Boards::DeleteOther(uint32_t vs, const std::string &name)
{
    const std::string number = std::to_string(vs);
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
    const auto back = redOf.at(file), now = std::make_shared<const System>(red);
    for (const auto &[other, texts] : board.files)
        if (!redOf.try_emplace(other, now).second && redOf[other] == back)
            redOf.erase(other);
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
    const uint32_t result = Ask(trial->Session().Commit({.kind = 3, .trialSeconds = 3600}), ENOUGH_MS).result;
    Say("trial of " + line, result);
    EXPECT_EQ(result, 0u);
    board.hasHistory = true;
    beforeTrial = board.running;
    board.running = With(board.running, line);
}

void Boards::EndTrial(bool confirms)
{
    if (confirms) { // as a station does that sends all its settings each time
        EXPECT_EQ(trial->Edit(tried), 0u);
    }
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
    const ResultQueueTurn turn;
    if (board.next.empty() || board.next == MISTYPED) // it takes a whole text only
        return;
    Begin();
    Translate();
    TellSuccess();
    EXPECT_TRUE(HasEnded());
    EXPECT_TRUE(Exists("data/app/cfgTransTarget.dat"));
    for (const char *exchange : {"home_ex", "data_ex"})
        fs::remove_all(Real(exchange));
}

// ---- What happens to the boards

void Boards::Settle(uint32_t ms)
{
    Run([] { return false; }, ms);
}

void Boards::Pass(uint32_t minutes)
{
    constexpr uint32_t TRIAL_MINUTES = 60, INTERVAL_MINUTES = 30;
    const auto WithoutBlue = [](Text text) { // which has a file of its own
        std::erase_if(text, [](const std::string &line) { return line.starts_with("vlan 4 "); });
        return text;
    };
    const bool isSaved = std::ranges::count(board.files[board.next], WithoutBlue(board.running), WithoutBlue);
    // Beside a text that somebody has chosen there is a database then, which the next start tells.
    const bool isToSave = minutes > INTERVAL_MINUTES && board.running.contains(SAVES_ITSELF) && !trial &&
                          !isProtected && !isFull && MayWrite(board) && !isSaved;
    const auto before = SavedFiles();
    PLT_Advance(minutes * MINUTE_MS);
    if (isToSave) {
        EXPECT_NE(SavedFiles(), before) << "nothing was saved";
        Look();
        FollowOwnChoice(board);
        HasSaved(board, board.next);
    }
    if (trial && minutes > TRIAL_MINUTES) {
        trial->End();
        trial.reset();
        board.running = beforeTrial;
    }
}

void Boards::StartAnew(bool cut)
{
    trial.reset();
    hasStandby = false;
    other.Stop(SIGKILL);
    if (cut)
        SwitchOff();
    else
        ShutDown();
    Start();
    CheckStart();
}

void Boards::StartAs(CFG_DCN_MODE mode)
{
    const System boardBefore = board, redBefore = red;
    if (mode == CFG_DCN_NULL) {
        for (const auto &[file, texts] : boardBefore.files)
            if (!file.empty() && (file == board.next || file.ends_with(".db"))) {
                savedAlone.insert(file);
                onOtherDisk.insert(board.files.extract(file));
            }
        Chosen(board, "");
    } else {
        board.promised.clear();
        for (const Text &text : boardBefore.promised)
            board.promised.insert(WithoutPorts(text));
    }
    PLT_SysSet("sys", "restore_mode", std::to_string(mode).c_str());
    StartAnew(true);
    if (mode == CFG_DCN_PROTECT) {
        isProtected = true;
        board.promised = boardBefore.promised, red.promised = redBefore.promised;
        board.ran = boardBefore.ran, red.ran = redBefore.ran;
    } else if (board::LacksStartupDatabase()) { // the console sees to that
        User user(*this);
        EXPECT_EQ(Wait(board::MakeStartupDatabase(user.Session()), ENOUGH_MS), 0u);
        user.End();
        if (!HasNextStartText(Local()))
            HasSaved(board, board.next);
    }
    board::EndRestoreMode();
}

// A board that is alone ends it by its next start.
void Boards::Upgrade(bool confirms)
{
    const auto Order = [&](board::UpgradeOrder order) {
        EXPECT_EQ(Ask(board::OrderUpgrade(Agent(), order), ENOUGH_MS).result, 0u);
    };
    Order(board::UpgradeOrder::START);
    Settle(3000);
    if (hasStandby) {
        Order(confirms ? board::UpgradeOrder::CONFIRM : board::UpgradeOrder::ABORT);
        Settle(15000); // the checkpoint of its start waits until the standby has its copy
        return;
    }
    ShutDown();
    Start();
    CheckStart();
}

void Boards::CommitBeside(const std::function<void()> &event)
{
    const auto Commit = [](board::Session &session) -> board::Task<uint32_t> {
        const board::Reply reply = co_await session.Commit();
        co_return reply.result;
    };
    const std::string line = NewLine(board);
    User user(*this);
    EXPECT_EQ(user.Edit(line), 0u);
    board::Task<uint32_t> commit = Commit(user.Session());
    const auto IsInItsMidst = [&] { return DEP_GetSessionCB(user.Id())->usState == CFG_SESSION_STATE_COMMIT_EFFECT; };
    StepUntil([&] { return commit.Done() || IsInItsMidst(); });
    const bool isAnswered = commit.Done() && commit.Value() == 0;
    EXPECT_FALSE(isAnswered) << "it is over before that happens";
    commit = {}; // its agent may die with the board
    event();
    Settle(5000);
    Look();
    const Text now = Running(board);
    EXPECT_TRUE(now.contains(line) || !isAnswered) << "it was answered";
    if (isAnswered || now.contains(line)) // also when nobody was told
        Changed(board, With(board.running, line));
}

void Boards::StartOther()
{
    trial.reset();
    hasStandby = false;
    StartOtherAlone();
    isOtherDisk = true;
    const auto there = SavedFiles();
    board.files.merge(onOtherDisk);
    for (const std::string &file : savedAlone)
        if (!there.contains(file))
            board.files.erase(file), red.files.erase(file);
    CheckStart();
}

bool Boards::IsStandbyFilled() const
{
    return IsActive() ? HasStandby()
                      : Local() && Local()->CompState == CFG_COMP_STATE_INIT &&
                            Local()->stBackupCb.BatchState == CFG_BATCH_END;
}

void Boards::ReplaceStandby()
{
    other.Stop(SIGKILL);
    EXPECT_TRUE(Run([&] { return !HasStandby(); }, MINUTE_MS));
    fs::remove_all(other.Folder());
    onOtherDisk.clear();
    ReturnStandby();
}

void Boards::RenewStandby()
{
    PLT_HaRenewStandby();
    StepUntil([&] { return !HasStandby(); });
    EXPECT_TRUE(Run([&] { return HasStandby(); }, MINUTE_MS));
}

void Boards::BeginFill()
{
    PLT_HaRenewStandby();
    StepUntil([&] { return IsBatchRunning(Local()->stBackupCb); });
    isBeginning = true;
}

// For so long that the active board gives it up, which waits for its word.
void Boards::SilenceStandby()
{
    constexpr uint32_t MINUTES = 10;
    CommitBeside([&] {
        other.Silence(true);
        PassBesideSilence(MINUTES * MINUTE_MS, [] { return false; });
        EXPECT_TRUE(trial || !HasStandby());
        other.Silence(false);
    });
}

void Boards::LoseStandby()
{
    KillStandby();
    hasStandby = false;
}

void Boards::ReturnStandby()
{
    Fill();
    hasStandby = true;
}

void Boards::ConfirmTrial()
{
    if (trial) {
        constexpr uint32_t NEXT_SAVE_MS = 10000; // nobody waits for an answer, so the save may begin a little later
        Settle(NEXT_SAVE_MS);
        Changed(board, board.running);
    }
    trial.reset();
}

void Boards::ChangeRoles()
{
    SwitchOver();
    ConfirmTrial();
}

void Boards::FillDisk()
{
    ChangeRoles();
    isFull = true;
}

void Boards::LoseActive()
{
    TakeOver();
    hasStandby = false;
    ConfirmTrial();
}

void Boards::ReplaceActive()
{
    constexpr uint32_t TAKE_OVER_MS = 300000;
    SwitchOff();
    configuration.uiRole = CFG_HA_ROLE_STANDBY;
    Start();
    configuration.uiRole = 0;
    EXPECT_TRUE(Run([&] { return !IsActive() && IsStandbyFilled(); }, TAKE_OVER_MS));
    Settle(5000);
    ConfirmTrial();
}

// ---- The rules

void Boards::HasSaved(System &system, const std::string &file)
{
    written = file;
    if (hasStandby)
        savedAlone.erase(file);
    else
        savedAlone.insert(file);
    const Text lasts = trial && !system.vs ? beforeTrial : system.running; // a start takes a trial back
    system.files[file] = {system.running, lasts};
    if (!system.vs) {
        red.files[InBoard(file)] = {red.running};
        redOf.erase(file);
        olderThanRed.erase(file);
    }
    if (file != system.next)
        return;
    system.promised = {lasts};
    system.isChosen = false;
    if (system.vs)
        RedHasNewFile();
    else
        TakeBoardsChoiceBack();
}

// Whoever commits wants all of what runs at the next start.
void Boards::Changed(System &system, const Text &now)
{
    if (isProtected) {
        system.running = now;
        return;
    }
    system.Committed(now);
    if (&system == &red)
        board.promised = {board.running}, board.isCommitted = true;
    TakeBoardsChoiceBack();
    Look();
    FollowOwnChoice(system); // what is committed from now on is not in that file
}

// A board without a startup file saves what runs and chooses that file by itself.
void Boards::FollowOwnChoice(System &system)
{
    const std::string file = NextFile(system);
    if (!system.next.empty() || file.empty())
        return;
    EXPECT_TRUE(system.IsKept()) << "the board starts from " << file << ", though nobody has committed";
    system.next = file;
    system.isChosen = false;
    system.files[file] = {system.running};
    if (!hasStandby)
        savedAlone.insert(file);
}

// A virtual system that runs keeps its commits, or who chooses hears that it loses them. Then it may come from its own
// file. One that is as it was saved may come from the board's file.
void Boards::Chosen(System &system, const std::string &file)
{
    system.Chosen(file);
    if (system.vs) {
        RedHasNewFile();
        return;
    }
    const Text blue = LinesOf(BLUE, board.running); // it has no file of its own
    for (Text text : Texts(board.promised))
        if (text.contains(BLUE_RUNS)) {
            std::erase_if(text, [](const std::string &line) { return line.starts_with("vlan 4 "); });
            text.insert(blue.begin(), blue.end());
            board.promised.insert(text);
        }
    const bool isAsked = IsActive() && !file.empty();
    const std::string note = isAsked ? board::NoteOnChoice() : "";
    if (isAsked && note.empty()) { // the board runs that configuration
        TakeBoardsChoiceBack();
        return;
    }
    const bool isTold = !isAsked || !HasRed() || note.find("committed in red") != note.npos;
    EXPECT_TRUE(isTold || !DoesRedRun() || !red.IsKept() || red.files[red.next].contains(red.running))
        << "nobody was told that red loses something";
    const bool isKept = HasRed() && red.IsKept();
    hasBoardChosenForRed |= isKept;
    red.promised = isKept ? Texts{red.running} : Texts{}; // nobody minds that
    red.promised.merge(Texts(red.files[red.next]));
    if (red.next.empty() || (isTold && !olderThanRed.contains(file)))
        red.promised.merge(Texts(red.files[InBoard(file)]));
    isOtherRedChosen = redOf.contains(file);
    if (isOtherRedChosen) {
        System other = *redOf[file];
        Texts theirs = other.files[other.next];
        theirs.merge(Texts(other.files[InBoard(file)]));
        if (IsDatabaseOnly(file.c_str(), Local())) // it does not tell when it was saved
            theirs.merge(red.promised);
        red.promised = theirs;
    }
}

void Boards::TakeBoardsChoiceBack()
{
    isOtherRedChosen = false;
    if (std::exchange(hasBoardChosenForRed, false))
        red.promised = {red.running};
}

void Boards::RedHasNewFile()
{
    hasBoardChosenForRed = false;
    for (const auto &[file, texts] : board.files)
        olderThanRed.insert(file);
}

void Boards::Look()
{
    seen = IsActive() ? board::Holdings() : OtherHoldings();
}

Text Boards::Running(const System &system) const
{
    Text lines;
    std::istringstream in(seen);
    std::string line;
    for (std::getline(in, line); std::getline(in, line) && !line.starts_with("change ");)
        if (line.starts_with("vlan 3 ") == (system.vs == RED))
            lines.insert(line);
    return lines;
}

std::string Boards::NextFile(const System &system) const
{
    const std::string words = "\nsystem " + std::to_string(system.vs) + " starts next from ";
    const size_t at = seen.find(words);
    return at == seen.npos ? "" : seen.substr(at + words.size(), seen.find('\n', at + 1) - at - words.size());
}

// While it waits somebody may have its number or its name.
std::string Boards::FolderOfRed() const
{
    const std::string folder = "home/VS_red";
    char name[CFG_FILE_NAME_LEN] = "";
    if (CFG_GetVsStartupName(RED, name, sizeof name, nullptr) == 0 && name == std::string("red"))
        return folder;
    for (uint32_t vs = RED; CFG_GetNextVsStartupKey(vs, &vs, nullptr) == 0;)
        if (char path[CFG_PATH_LEN];
            vs % PLT_VS_ASIDE == RED && CFG_GetVsStartupName(vs, name, sizeof name, nullptr) == 0 &&
            name == std::string("red") && CFG_MakeStartupRelFullPath(0, vs, "", path, nullptr) == 0)
            return path;
    return "";
}

std::map<std::string, std::string> Boards::SavedFiles() const
{
    std::map<std::string, std::string> files;
    for (const fs::path place : {std::string("home"), FolderOfRed()})
        if (!place.empty() && fs::exists(Real(place)))
            for (const fs::directory_entry &entry : fs::directory_iterator(Real(place)))
                if (EXTENSIONS.contains(entry.path().extension()))
                    files[entry.path().filename()] = Content(place / entry.path().filename());
    return files;
}

bool Boards::IsToHoldWhatRuns(const System &system) const
{
    if (system.vs && !HasRed())
        return false;
    return system.IsKept() || (trial && system.promised.contains(beforeTrial));
}

bool Boards::MayWrite(const System &system) const
{
    return IsToHoldWhatRuns(system) &&
           (!system.isChosen || system.next.empty() || IsDatabaseOnly(system.next.c_str(), Local()));
}

void Boards::MayHaveSaved(System &system, const std::string &file)
{
    system.files[file].merge(Texts(system.ran));
    system.files[file].insert(system.running);
    if (trial && !system.vs)
        system.files[file].insert(beforeTrial);
    if (!system.vs) {
        red.files[InBoard(file)].merge(Texts(red.ran));
        red.files[InBoard(file)].insert(red.running);
        redOf.erase(file);
    }
}

void Boards::CheckFiles(const std::map<std::string, std::string> &before)
{
    const auto now = SavedFiles();
    for (const auto &[file, content] : before) {
        if ((isOtherDisk && savedAlone.contains(file)) || (isOtherRed && !board.files.contains(file)))
            continue;
        System &owner = file == red.next ? red : board;
        EXPECT_TRUE(now.contains(file) || file == written || !(board.files.contains(file) || red.files.contains(file)))
            << file << " is gone";
        if (file == written || !now.contains(file) || now.at(file) == content)
            continue;
        EXPECT_TRUE(file == nextInFill || (file == owner.next && MayWrite(owner))) << file << " has changed";
        MayHaveSaved(owner, file);
    }
}

void Boards::Take(const std::string &name, const std::function<void(Boards &)> &step)
{
    if (name.starts_with("red.") && !DoesRedRun())
        return;
    std::cout << "-- " << name << std::endl;
    const auto files = SavedFiles();
    written.clear(), isOtherDisk = isOtherRed = false;
    board.ran = red.ran = {};
    const bool hasNoRoom = isFull;
    if (hasNoRoom)
        PLT_SetDiskFree(0);
    step(*this);
    if (hasNoRoom) {
        isFull = false;
        Settle(1000);
        PLT_SetDiskFree(UINT32_MAX);
        Settle(2 * MINUTE_MS); // a standby gets what it has missed
    }
    if (std::exchange(isBeginning, false)) {
        if (MayWrite(board)) // it is saved first
            MayHaveSaved(board, nextInFill = board.next);
        return;
    }
    Settle();
    Look();
    for (System *one : {&board, &red}) {
        const std::string whose = one->vs ? "red" : "board";
        EXPECT_EQ(Difference(one->running, Running(*one)), "") << "runs in " << whose;
        if (one->vs && !HasRed())
            continue;
        FollowOwnChoice(*one);
        EXPECT_EQ(NextFile(*one), one->next) << "the startup file of " << whose;
    }
    if (hasStandby)
        CheckStandby(); // a fill that has waited saves first
    CheckFiles(files);
    nextInFill.clear();
}

void Boards::CheckStandby()
{
    EXPECT_TRUE(Run([&] { return IsStandbyFilled(); }, MINUTE_MS)) << "the standby is not filled";
    std::erase_if(savedAlone, [&](const std::string &file) { return !onOtherDisk.contains(file); });
    std::set<std::string> except = savedAlone;
    except.insert("initial.config"); // made anew where it is missing
    if (!HasNextStartText(Local()))
        except.insert("config.dat"); // the database beside a text: no start looks at it
    EXPECT_TRUE(Alike(except));
}

void Boards::CheckStart()
{
    isProtected = false;
    Look();
    std::cout << board::ReportOfStart().text << std::endl;
    EXPECT_TRUE(!DoesRedRun() || ComesToRun(RED));
    Look();
    if (std::exchange(isOtherRedChosen, false) && HasRed() && redOf.contains(board.next) &&
        NextFile(red) == redOf[board.next]->next)
        RedIsThatOf(board.next);
    for (System *one : {&board, &red}) {
        const Text now = Running(*one);
        if (one->vs && HasRed() && !DoesRedRun()) { // it gets its promise when it is resumed
            one->running = now;
            continue;
        }
        EXPECT_TRUE(one->promised.contains(now) || (one->vs && !HasRed())) // the board's configuration has no red
            << (one->vs ? "red" : "the board") << " has" << Difference(*one->promised.begin(), now);
        one->isChosen = one->isChosen && (one->isCommitted || one->next == MISTYPED); // else the start has taken it
        one->Committed(now);
    }
}

void Boards::KeepDisks()
{
    const auto Keep = [&](const std::string &from, uint32_t number) {
        disks.push_back(
            {folder + ".cut" + std::to_string(disks.size()), from, number, board, red, redOf, isOtherRedChosen});
        CopyDisk(from, disks.back().copy);
    };
    Keep(folder, configuration.uiBoard);
    if (hasStandby)
        Keep(other.Folder(), other.number);
}

void Boards::StartFrom(const Disk &disk)
{
    folder = disk.folder;
    configuration.uiBoard = disk.number;
    PutDiskBack(disk.copy, folder);
    board = disk.board, red = disk.red, redOf = disk.redOf, isOtherRedChosen = disk.isOtherRedChosen;
}

// The text of a startup file gives what its translation gives.
void Boards::StartWithAndWithoutTranslation(const Disk &disk)
{
    constexpr char TRANSLATION[] = "/qebv8/os/run/data/app/cfgTransTarget.dat";
    Disk text = disk;
    text.copy += ".text";
    const bool isTranslated = fs::exists(disk.copy + TRANSLATION);
    if (isTranslated)
        CopyDisk(disk.copy, text.copy);
    StartFrom(disk);
    Start();
    CheckStart();
    ShutDown();
    if (!isTranslated)
        return;
    const Text ofBoard = board.running, ofRed = red.running;
    StartFrom(text);
    fs::remove(folder + TRANSLATION);
    Start();
    CheckStart();
    ShutDown();
    EXPECT_EQ(Difference(board.running, ofBoard) + Difference(red.running, ofRed), "") << "by the translation";
}

void Boards::End()
{
    KeepDisks();
    if (!trial) {
        std::cout << "-- commits, and the power fails" << std::endl;
        Commit(board);
        if (DoesRedRun())
            Commit(red);
        Settle();
        KeepDisks();
    }
    trial.reset();
    other.Stop(SIGKILL);
    ShutDown();
    for (const Disk &disk : disks) {
        std::cout << "-- board " << disk.number << " starts" << std::endl;
        StartWithAndWithoutTranslation(disk);
    }
}
