// The steps of one board, and of two.
#include "boards.h"
#include "worlds.h"

namespace
{

// Gives each step of a sequence a name and a call on Boards, and decides from the names which
// sequences are worth playing. BoardsWorld joins the two in a World: the tables supply the step
// names, prepare makes the disk for a beginning, and play looks up each name with Find, takes that
// step and closes with End. MakesSense and MakesSenseForTwo see nothing but names, so a new step
// may need a place in their lists too. The first word of a sequence is a beginning and not a step,
// which is why play starts at the second.
constexpr uint32_t NAMESAKE = 5; // the number of another system "red"

// The optional third entry names a step that has to come earlier in the sequence: "resume:red" is
// refused unless "stop:red" stands somewhere before it. The spelling of a name matters as well,
// because the filters below go by prefixes such as "start:" and "choose:", so a new step falls
// under their rules by what it is called.
const Step ONE_BOARD[] = {
    {"commit", [](Boards &b) { b.Commit(b.board); }},
    {"commits", // the second one meets what the first one has set off
     [](Boards &b) {
         b.Commit(b.board);
         b.Commit(b.board);
     }},
    {"commit:same", [](Boards &b) { b.CommitAgain(b.board); }},
    {"edit", [](Boards &b) { b.EditInOneStage(b.board); }},
    {"commit:full-disk", [](Boards &b) { b.CommitOnFullDisk(); }},
    {"commit:silence", [](Boards &b) { b.WorkBesideSilence(true, 2); }},
    {"commit:long-silence", [](Boards &b) { b.WorkBesideSilence(true, 100); }},
    {"save:silence", [](Boards &b) { b.WorkBesideSilence(false, 2); }},
    {"delete", [](Boards &b) { b.Delete("port more"); }},
    {"rollback", [](Boards &b) { b.RollBack(b.board); }},
    {"save", [](Boards &b) { b.Save(b.board, b.board.next.empty() ? "first.cfg" : b.board.next); }},
    {"save+commit", [](Boards &b) { b.board.next.empty() ? b.Commit(b.board) : b.SaveBesideCommit(); }},
    {"save:all+red.commit", [](Boards &b) { b.SaveAllBesideCommitInRed(); }},
    {"save:new.cfg", [](Boards &b) { b.Save(b.board, "new.cfg"); }},
    {"save:new.dat", [](Boards &b) { b.Save(b.board, "new.dat"); }},
    {"choose:new.cfg", [](Boards &b) { b.Choose(b.board, "new.cfg"); }, "save:new.cfg"},
    {"choose:new.dat", [](Boards &b) { b.Choose(b.board, "new.dat"); }, "save:new.dat"},
    {"choose:old.cfg", [](Boards &b) { b.Choose(b.board, "old.cfg"); }},
    {"choose:old.dat", [](Boards &b) { b.Choose(b.board, "old.dat"); }},
    {"choose:old.db", [](Boards &b) { b.Choose(b.board, "old.db"); }},
    {"choose:foreign.cfg", [](Boards &b) { b.Choose(b.board, "foreign.cfg"); }},   // without red
    {"choose:mistyped.cfg", [](Boards &b) { b.Choose(b.board, "mistyped.cfg"); }}, // a start does not take all of it
    {"choose:missing.cfg", [](Boards &b) { b.Choose(b.board, "missing.cfg"); }},
    {"choose:same", [](Boards &b) { b.board.next.empty() ? b.ChooseNothing() : b.Choose(b.board, b.board.next); }},
    {"choose:nothing", [](Boards &b) { b.ChooseNothing(); }},
    {"trial", [](Boards &b) { b.Try(); }},
    {"confirm", [](Boards &b) { b.EndTrial(true); }},
    {"abort", [](Boards &b) { b.EndTrial(false); }},
    {"red.commit", [](Boards &b) { b.Commit(b.red); }},
    {"red.commit:same", [](Boards &b) { b.CommitAgain(b.red); }},
    {"red.rollback", [](Boards &b) { b.RollBack(b.red); }},
    {"red.save", [](Boards &b) { b.Save(b.red, b.red.next.empty() ? "red.cfg" : b.red.next); }},
    {"red.choose", [](Boards &b) { b.Choose(b.red, "redold.cfg"); }},
    {"red.reset", [](Boards &b) { b.ResetRed(); }},
    {"red.anew", [](Boards &b) { b.MakeRedAnew(); }},
    {"stop:red", [](Boards &b) { b.StopRed(true); }},
    {"resume:red", [](Boards &b) { b.StopRed(false); }, "stop:red"},
    {"blue.create", [](Boards &b) { b.CreateBlue(); }},
    {"blue.commit", [](Boards &b) { b.CommitInBlue(); }, "blue.create"},
    {"blue.delete", [](Boards &b) { b.DeleteOther(4, "blue"); }, "blue.create"},
    {"green.create", [](Boards &b) { b.CreateOther(3, "green"); }, "choose:foreign.cfg"},
    {"namesake.create", [](Boards &b) { b.CreateOther(NAMESAKE, "red"); }, "choose:foreign.cfg"},
    {"namesake.delete", [](Boards &b) { b.DeleteOther(NAMESAKE, "red"); }, "namesake.create"},
    {"create:red", [](Boards &b) { b.CreateRed(); }, "choose:foreign.cfg"},
    {"delete:red", [](Boards &b) { b.DeleteRed(); }},
    {"translate", [](Boards &b) { b.TranslateNext(); }},
    {"cut", [](Boards &b) { b.StartAnew(true); }},
    {"restart", [](Boards &b) { b.StartAnew(false); }},
    {"start:protected", [](Boards &b) { b.StartAs(CFG_DCN_PROTECT); }},
    {"start:network", [](Boards &b) { b.StartAs(CFG_DCN_DELETE); }},
    {"start:empty", [](Boards &b) { b.StartAs(CFG_DCN_NULL); }},
    {"upgrade", [](Boards &b) { b.Upgrade(); }},
    {"little-room", [](Boards &b) { b.LeaveLittleRoom(); }},
    {"minutes", [](Boards &b) { b.Pass(12); }},
    {"hours", [](Boards &b) { b.Pass(120); }},
};

// What this board is, and what it becomes by a step.
enum Place : uint8_t { ALONE, ACTIVE, STANDBY };
// MakesSenseForTwo walks through a sequence and lets a step pass only if its from is the place
// reached so far; then to becomes the new place. "standby:dies" leads from ACTIVE to ALONE, where
// "standby:comes" is possible, which leads back to ACTIVE.
struct PairStep : Step {
    Place from, to;
};

// From STANDBY there is only "take-over" here, and from ALONE only "standby:comes"; in those
// places the other steps have to come from ONE_BOARD. The rows with "commit+" hand CommitBeside a
// function with the event that is to happen beside the commit.
const PairStep TWO_BOARDS[] = {
    {{"standby:renew", [](Boards &b) { b.RenewStandby(); }}, ACTIVE, ACTIVE},
    {{"standby:new", [](Boards &b) { b.ReplaceStandby(); }}, ACTIVE, ACTIVE},
    {{"standby:refill", [](Boards &b) { b.BeginFill(); }}, ACTIVE, ACTIVE},
    {{"standby:silent", [](Boards &b) { b.SilenceStandby(); }}, ACTIVE, ACTIVE},
    {{"standby:dies", [](Boards &b) { b.LoseStandby(); }}, ACTIVE, ALONE},
    {{"standby:comes", [](Boards &b) { b.ReturnStandby(); }}, ALONE, ACTIVE},
    {{"change-roles", [](Boards &b) { b.ChangeRoles(); }}, ACTIVE, STANDBY},
    {{"full-standby", [](Boards &b) { b.FillDisk(); }}, ACTIVE, STANDBY},
    {{"take-over", [](Boards &b) { b.LoseActive(); }}, STANDBY, ALONE},
    {{"active:dies", [](Boards &b) { b.ReplaceActive(); }}, ACTIVE, STANDBY},
    {{"upgrade:both", [](Boards &b) { b.Upgrade(); }}, ACTIVE, STANDBY},
    {{"upgrade:abort", [](Boards &b) { b.Upgrade(false); }}, ACTIVE, ACTIVE},
    {{"commit+standby:dies", [](Boards &b) { b.CommitBeside([&] { b.LoseStandby(); }); }}, ACTIVE, ALONE},
    {{"commit+standby:renew", [](Boards &b) { b.CommitBeside([&] { b.RenewStandby(); }); }}, ACTIVE, ACTIVE},
    {{"commit+active:dies", [](Boards &b) { b.CommitBeside([&] { b.ReplaceActive(); }); }}, ACTIVE, STANDBY},
    {{"cut:other", [](Boards &b) { b.StartOther(); }}, ACTIVE, ALONE},
};

// The name has to be in one of the two tables, since the second search is not checked for a miss.
// The result refers into a static table and stays valid for the whole run.
const Step &Find(const std::string &name)
{
    for (const Step &step : ONE_BOARD)
        if (step.name == name)
            return step;
    return *std::ranges::find(TWO_BOARDS, name, &Step::name);
}

// Of this board alone.
bool IsStart(const std::string &name)
{
    // "cut" is compared as a whole, as a prefix would take in "cut:other", which starts the other
    // board.
    return name == "cut" || name == "restart" || name.starts_with("start:");
}

// One trial at a time, and a reset waits for its end.
bool HasOrderlyTrials(const Sequence &sequence)
{
    // These need a trial that is still open.
    const std::set<std::string> ends{"confirm", "abort"};
    // Behind these a trial counts as over though nobody has confirmed or aborted it, so a
    // "confirm" that follows is refused.
    const std::set<std::string> cuts{"cut:other", "upgrade",      "upgrade:both", "upgrade:abort", "commit+active:dies",
                                     "hours",     "change-roles", "active:dies",  "take-over",     "full-standby"};
    // Follows the trial from step to step. In "cfg trial hours confirm" it is open behind "trial",
    // "hours" closes it, and "confirm" finds none, so the sequence is refused. With "minutes" in
    // place of "hours" it stays open and the sequence passes.
    bool isTrying = false;
    for (const std::string &name : sequence) {
        if (isTrying ? name == "trial" || name == "red.reset" || name == "red.anew" || name.starts_with("upgrade")
                     : ends.contains(name))
            return false;
        // Opened by "trial"; otherwise it stays open only if it was so before and this step
        // neither ends nor cuts it. A start of the board closes it too.
        isTrying = name == "trial" || (isTrying && !ends.contains(name) && !cuts.contains(name) && !IsStart(name));
    }
    return true;
}

// It ends with the next start, and nothing is saved before that.
bool IsProtected(const Sequence &sequence)
{
    const auto Is = [](const std::string &name) { return name == "start:protected"; };
    // base() of the reverse search points just behind the last "start:protected". Without one it
    // is the beginning of the sequence, which the next line takes for "not protected". If that
    // start is the last step, nothing follows and the protection holds.
    const auto last = std::find_if(sequence.rbegin(), sequence.rend(), Is).base();
    return last != sequence.begin() && std::none_of(last, sequence.end(), IsStart);
}

// A commit on a full disk is saved a minute later. A start before that may lose it, and a choice may count again then.
bool IsChoiceOpen(const Sequence &sequence)
{
    // Only a start directly behind the full disk counts, and only if a file was chosen before it:
    // "cfg choose:old.cfg commit:full-disk restart" is open, but with "minutes" before the restart
    // it is not. The test for the end has to come before full[1] is read.
    const auto full = std::ranges::find(sequence, "commit:full-disk");
    return full != sequence.end() && full + 1 != sequence.end() && IsStart(full[1]) &&
           std::any_of(sequence.begin(), full, [](const std::string &name) { return name.starts_with("choose:"); });
}

// What users ask of a disk with little room. The rest would tell the same, or can't be asked for piece by piece.
bool IsForLittleRoom(const std::string &name)
{
    const std::set<std::string> steps{"commit", "commits",      "edit",         "delete",   "rollback",
                                      "save",   "save:new.cfg", "save:new.dat", "trial",    "confirm",
                                      "abort",  "red.commit",   "red.rollback", "red.save", "red.choose",
                                      "cut",    "restart",      "minutes",      "hours"};
    return steps.contains(name) || name.starts_with("choose:");
}

// The board has started from a file without red. What red has saved waits for a choice that brings it back.
constexpr char WAITING[] = "waiting";

// Most of the conditions look at the last step and at its neighbour only. A longer sequence is
// therefore fully judged only if its shorter beginnings have been asked too. It needs a beginning
// and at least one step, because it reads the last word but one.
bool MakesSense(const Sequence &sequence)
{
    const std::string &last = sequence.back(), behind = Find(last).behind;
    // The last step is left out of the question, as what matters is whether the board is protected
    // when that step comes. Then only a commit, an edit or another start is let through.
    if (IsProtected({sequence.begin(), sequence.end() - 1}) && last != "commit" && last != "edit" && !IsStart(last))
        return false;
    // Limits just the step directly behind "little-room"; later ones are free again.
    if (sequence.size() > 2 && *(sequence.end() - 2) == "little-room" && !IsForLittleRoom(last))
        return false;
    // The same step twice in a row is refused, which is why "commits" is a step of its own. What
    // has to come before the last step may stand anywhere in the sequence. A waiting beginning
    // counts as "choose:foreign.cfg", since play takes that step before the others.
    return last != *(sequence.end() - 2) && !(sequence.front() == "new" && last.starts_with("red.")) &&
           HasOrderlyTrials(sequence) && !IsChoiceOpen(sequence) &&
           (behind.empty() || std::ranges::count(sequence, behind) ||
            (sequence.front() == WAITING && behind == "choose:foreign.cfg"));
}

// Follows what this board is through the whole sequence, beginning as the active one, and leaves
// the rules that hold for one board as well to MakesSense at the end.
bool MakesSenseForTwo(const Sequence &sequence)
{
    Place place = ACTIVE;
    // isFull and isFilling hold for the next step only, while isArchive stays once it is set.
    bool isFilling = false, isFull = false, isArchive = false;
    for (const std::string &name : sequence) {
        // The skip comes before the two exchanges below, so a full disk or a standby being filled
        // still counts for the step behind such a one.
        if (sequence.front() == WAITING && name.starts_with("red.")) // nothing happens
            continue;
        // When the disk is full, the operator's order for a start is refused, and an archive is not unpacked.
        if (std::exchange(isFull, name == "full-standby") &&
            (name.starts_with("start:") || (isArchive && IsStart(name))))
            return false;
        // "choose:same" counts as an archive because its name does not tell which file is the next
        // one. It is noted behind the check above, so a choice affects only the steps after it.
        isArchive |= name == "choose:same" || (name.starts_with("choose:") && name.ends_with(".dat"));
        if (IsStart(name))
            place = ALONE;
        // Alone, a board takes "upgrade"; a pair has "upgrade:both" and "upgrade:abort" for that.
        if ((name == "upgrade" && place != ALONE) ||
            (place == STANDBY && (name == "commit:full-disk" || name == "little-room" || name == "save+commit" ||
                                  name == "save:all+red.commit" || name == "translate" || name.ends_with("silence"))))
            return false;
        // A standby that is not filled does not take over, nor is it upgraded. A translation and the abort of a trial
        // have to be asked for again behind that.
        const std::set<std::string> notMeanwhile{"change-roles", "full-standby", "active:dies",  "abort",
                                                 "translate",    "upgrade:both", "upgrade:abort"};
        // The exchange reads the old value and sets the new one at each step: "standby:refill
        // change-roles" is refused, "standby:refill edit change-roles" passes.
        if (std::exchange(isFilling, name == "standby:refill") && notMeanwhile.contains(name))
            return false;
        // A beginning or a step of one board is not in this table and leaves the place as it is.
        const auto step = std::ranges::find(TWO_BOARDS, name, &Step::name);
        if (step == std::end(TWO_BOARDS))
            continue;
        if (step->from != place)
            return false;
        place = step->to;
    }
    return MakesSense(sequence);
}

// What both worlds have in common. The caller has to set makesSense, pairs and longer, which are
// left empty or zero here.
World BoardsWorld(bool isPair)
{
    World world{.beginnings = {"cfg", "dat", "zip", "db", "bare", "names", "saving", WAITING},
                .steps = {},
                .makesSense = {},
                .prepare = {},
                .play = {},
                .pairs = 0,
                .longer = 0};
    for (const Step &step : ONE_BOARD)
        world.steps.push_back(step.name);
    // A waiting beginning has no disk of its own: it is prepared as "cfg", and play brings the
    // board into that state.
    world.prepare = [isPair](const std::string &beginning, const std::string &folder) {
        Boards(isPair).Prepare(beginning == WAITING ? "cfg" : beginning, folder);
    };
    world.play = [isPair](const Sequence &sequence, const std::string &prepared) {
        Boards boards(isPair, prepared);
        if (sequence.front() == WAITING) {
            // The choice takes effect only with a start, hence the restart.
            for (const char *earlier : {"choose:foreign.cfg", "restart"})
                boards.Take(earlier, Find(earlier).take);
            // The restart leaves this board alone, but MakesSenseForTwo counts from ACTIVE, so the
            // standby has to be back before the first step.
            if (isPair)
                boards.Take("standby:comes", Find("standby:comes").take);
        }
        for (size_t n = 1; n < sequence.size(); ++n)
            boards.Take(sequence[n], Find(sequence[n]).take);
        boards.End();
    };
    return world;
}

} // namespace

// Only the steps of one board, without those of the pair. The span points into the static table,
// so it may be kept.
std::span<const Step> BoardSteps()
{
    return ONE_BOARD;
}

World OneBoardWorld()
{
    World world = BoardsWorld(false);
    // Only here, not for two boards. MakesSense keeps the steps of red away from it.
    world.beginnings.push_back("new");
    world.pairs = 100, world.longer = 40;
    world.makesSense = MakesSense;
    // Whole sequences, a beginning first and then names from ONE_BOARD; a step that is renamed
    // there has to be renamed here.
    world.again = {
        "cfg red.choose stop:red restart resume:red",
        "zip choose:mistyped.cfg start:network upgrade",
        "cfg choose:old.cfg start:network choose:old.cfg upgrade",
        "saving edit upgrade start:network hours",
        "dat choose:old.dat restart commit little-room restart",
        "waiting choose:nothing commit choose:same",
    };
    return world;
}

World TwoBoardsWorld()
{
    World world = BoardsWorld(true);
    for (const Step &step : TWO_BOARDS)
        world.steps.push_back(step.name);
    world.makesSense = MakesSenseForTwo;
    world.pairs = 80, world.longer = 10;
    // By the places: "standby:dies" leads from ACTIVE to ALONE, "rollback" and "start:empty" leave
    // it there, and "standby:comes" makes it ACTIVE again.
    world.again = {"waiting standby:dies rollback start:empty standby:comes"};
    return world;
}
