// What happens to the boards.
#include "board/console/start.h"
#include "board/host/product.h"
#include "board/partner/upgrade_service.h"
#include "boards.h"
#include "file/startup/point_base.h"
#include "file/startup/startup_copy.h"
#include "restore/dcn.h"
#include "session/session.h"

namespace
{

// They are no business of the management network, but for those that the product has by itself.
Text WithoutPorts(Text text)
{
    // Of "port base" and "port port 1" only the second stays.
    std::erase_if(text,
                  [](const std::string &line) { return line.starts_with("port ") && !line.starts_with("port port"); });
    return text;
}

} // namespace
void Boards::Settle(uint32_t ms)
{
    // The condition never holds, so Run lasts for the whole time.
    Run([] { return false; }, ms);
}

void Boards::Pass(uint32_t minutes)
{
    // Both limits have to be exceeded: at 30 minutes no save is expected, at 31 one is, if the
    // board may write and has something new.
    constexpr uint32_t TRIAL_MINUTES = 60, INTERVAL_MINUTES = 30;
    const auto WithoutBlue = [](Text text) { // which has a file of its own
        std::erase_if(text, [](const std::string &line) { return line.starts_with("vlan 4 "); });
        return text;
    };
    // The projection takes blue's lines from each saved text, and from the value too, so a change
    // in blue alone calls for no save.
    const bool isSaved = std::ranges::count(board.files[board.next], WithoutBlue(board.running), WithoutBlue);
    // Beside a text that somebody has chosen there is a database then, which the next start tells.
    const bool isToSave = minutes > INTERVAL_MINUTES && board.running.contains(SAVES_ITSELF) && !trial &&
                          !isProtected && room == Room::PLENTY && MayWrite(board) && !isSaved;
    const auto before = SavedFiles();
    PLT_Advance(minutes * MINUTE_MS);
    if (isToSave) {
        EXPECT_NE(SavedFiles(), before) << "nothing was saved";
        Look();
        // Names the startup file if the board has just taken one, so HasSaved below notes the save
        // under that name.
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
    cut ? SwitchOff() : ShutDown();
    Start();
    // The first start ran short of room, so the check waits for a second one with the disk free
    // again.
    if (room == Room::LITTLE) { // what this start can't read waits for the next one
        Settle(2 * MINUTE_MS);
        PLT_SetDiskFree(UINT32_MAX);
        cut ? SwitchOff() : ShutDown();
        Start();
    }
    CheckStart();
}

void Boards::StartAs(CFG_DCN_MODE mode)
{
    // The loop below moves entries out of board.files, so it goes over this copy; protection needs
    // the old promises, too.
    const System boardBefore = board, redBefore = red;
    const auto IsDeleted = [&](const std::string &file) {
        const bool isDatabase = file.ends_with(".db"), isNext = file == boardBefore.next;
        // With old.db and main.dat as startup file, CFG_DCN_NULL removes both and CFG_DCN_DELETE
        // only old.db. Were old.db the startup file, CFG_DCN_DELETE would keep it.
        return mode == CFG_DCN_NULL ? isDatabase || isNext : mode == CFG_DCN_DELETE && isDatabase && !isNext;
    };
    for (const auto &[file, texts] : boardBefore.files)
        if (!file.empty() && IsDeleted(file)) {
            savedAlone.insert(file);
            onOtherDisk.insert(board.files.extract(file));
        }
    if (mode == CFG_DCN_NULL) {
        Chosen(board, "");
    } else {
        board.promised.clear();
        for (const Text &text : boardBefore.promised)
            board.promised.insert(WithoutPorts(text));
    }
    PLT_SysSet("sys", "restore_mode", std::to_string(mode).c_str());
    StartAnew(true);
    if (mode == CFG_DCN_PROTECT) {
        // Only behind StartAnew, whose CheckStart clears this mark and records what the restricted
        // start has brought as committed. The earlier promises are put back, as they hold for the
        // start after this one.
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
    // Stops as soon as the commit takes effect, so the event comes before its answer.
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
    // Merge moves only files that board.files lacks, so a file saved here anew keeps its new
    // texts.
    board.files.merge(onOtherDisk);
    for (const std::string &file : savedAlone)
        if (!there.contains(file))
            board.files.erase(file), red.files.erase(file);
    CheckStart();
}

bool Boards::IsStandbyFilled() const
{
    // The active board asks about its partner; a standby looks at its own state and at the end of
    // its batch.
    return IsActive() ? HasStandby()
                      : Local() && Local()->CompState == CFG_COMP_STATE_INIT &&
                            Local()->stBackupCb.BatchState == CFG_BATCH_END;
}

void Boards::ReplaceStandby()
{
    other.Stop(SIGKILL);
    EXPECT_TRUE(Run([&] { return !HasStandby(); }, MINUTE_MS));
    std::filesystem::remove_all(other.Folder());
    onOtherDisk.clear();
    ReturnStandby();
}

void Boards::RenewStandby()
{
    PLT_HaRenewStandby();
    // The old standby has to be seen gone first, or the next wait would end at once with it.
    StepUntil([&] { return !HasStandby(); });
    EXPECT_TRUE(Run([&] { return HasStandby(); }, MINUTE_MS));
}

void Boards::BeginFill()
{
    PLT_HaRenewStandby();
    StepUntil([&] { return IsBatchRunning(Local()->stBackupCb); });
    // Take skips its comparisons for this step and leaves them to the next.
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
        // The tried line becomes a commit like others: it runs already, and Changed makes it part
        // of the promise.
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
    // Take has noted the room before this step, so the shortage begins with the next one.
    room = Room::NONE;
}

void Boards::LoseActive()
{
    TakeOver();
    // Set before ConfirmTrial, because a startup file that Changed finds then belongs to this
    // board alone.
    hasStandby = false;
    ConfirmTrial();
}

void Boards::ReplaceActive()
{
    constexpr uint32_t TAKE_OVER_MS = 300000;
    SwitchOff();
    // The role holds for this start only; 0 goes back for later ones. hasStandby stays true, since
    // the two boards have only changed places.
    configuration.uiRole = CFG_HA_ROLE_STANDBY;
    Start();
    configuration.uiRole = 0;
    EXPECT_TRUE(Run([&] { return !IsActive() && IsStandbyFilled(); }, TAKE_OVER_MS));
    Settle(5000);
    ConfirmTrial();
}
