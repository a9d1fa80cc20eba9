// The steps of one board, and of two.
#include "boards.h"
#include "worlds.h"

namespace
{

struct Step {
    const char *name;
    std::function<void(Boards &)> take;
    const char *behind = ""; // tells something only behind that one
};

const Step ONE_BOARD[] = {
    {"commit", [](Boards &b) { b.Commit(b.board); }},
    {"edit", [](Boards &b) { b.Commit(b.board, true); }}, // in one stage
    {"delete", [](Boards &b) { b.Commit(b.board, "undo port more"); }},
    {"rollback", [](Boards &b) { b.RollBack(b.board); }},
    {"save", [](Boards &b) { b.Save(b.board, b.board.next.empty() ? "first.cfg" : b.board.next); }},
    {"save:new.cfg", [](Boards &b) { b.Save(b.board, "new.cfg"); }},
    {"save:new.dat", [](Boards &b) { b.Save(b.board, "new.dat"); }},
    {"choose:new.cfg", [](Boards &b) { b.Choose(b.board, "new.cfg"); }, "save:new.cfg"},
    {"choose:new.dat", [](Boards &b) { b.Choose(b.board, "new.dat"); }, "save:new.dat"},
    {"choose:old.cfg", [](Boards &b) { b.Choose(b.board, "old.cfg"); }},
    {"choose:old.dat", [](Boards &b) { b.Choose(b.board, "old.dat"); }},
    {"choose:foreign.cfg", [](Boards &b) { b.Choose(b.board, "foreign.cfg"); }}, // without red
    {"choose:missing.cfg", [](Boards &b) { b.Choose(b.board, "missing.cfg"); }},
    {"choose:same", [](Boards &b) { b.Choose(b.board, b.board.next); }},
    {"choose:nothing", [](Boards &b) { b.ChooseNothing(); }},
    {"trial", [](Boards &b) { b.Try(); }},
    {"confirm", [](Boards &b) { b.EndTrial(true); }},
    {"abort", [](Boards &b) { b.EndTrial(false); }},
    {"red.commit", [](Boards &b) { b.Commit(b.red); }},
    {"red.rollback", [](Boards &b) { b.RollBack(b.red); }},
    {"red.save", [](Boards &b) { b.Save(b.red, b.red.next); }},
    {"red.choose", [](Boards &b) { b.Choose(b.red, "redold.cfg"); }},
    {"red.reset", [](Boards &b) { b.ResetRed(); }},
    {"cut", [](Boards &b) { b.StartAnew(true); }},
    {"restart", [](Boards &b) { b.StartAnew(false); }},
    {"minutes", [](Boards &b) { b.Pass(12); }},
    {"hours", [](Boards &b) { b.Pass(120); }},
};

// What this board is, and what it becomes by a step.
enum Place : uint8_t { ALONE, ACTIVE, STANDBY };
struct PairStep : Step {
    Place from, to;
};

const PairStep TWO_BOARDS[] = {
    {{"standby:renew", [](Boards &b) { b.RenewStandby(); }}, ACTIVE, ACTIVE},
    {{"standby:dies", [](Boards &b) { b.LoseStandby(); }}, ACTIVE, ALONE},
    {{"standby:comes", [](Boards &b) { b.ReturnStandby(); }}, ALONE, ACTIVE},
    {{"change-roles", [](Boards &b) { b.ChangeRoles(); }}, ACTIVE, STANDBY},
    {{"take-over", [](Boards &b) { b.LoseActive(); }}, STANDBY, ALONE},
    {{"active:dies", [](Boards &b) { b.ReplaceActive(); }}, ACTIVE, STANDBY},
    {{"cut:other", [](Boards &b) { b.StartOther(); }}, ACTIVE, ALONE},
};

const Step &Find(const std::string &name)
{
    for (const Step &step : ONE_BOARD)
        if (step.name == name)
            return step;
    return *std::ranges::find(TWO_BOARDS, name, &Step::name);
}

// One trial at a time, and a reset waits for its end.
bool HasOrderlyTrials(const Sequence &sequence)
{
    const std::set<std::string> ends{"confirm", "abort"};
    const std::set<std::string> cuts{"cut", "cut:other", "restart", "hours", "change-roles", "active:dies"};
    bool isTrying = false;
    for (const std::string &name : sequence) {
        if (isTrying ? name == "trial" || name == "red.reset" : ends.contains(name))
            return false;
        isTrying = name == "trial" || (isTrying && !ends.contains(name) && !cuts.contains(name));
    }
    return true;
}

bool MakesSense(const Sequence &sequence)
{
    const std::string &last = sequence.back(), behind = Find(last).behind;
    return last != *(sequence.end() - 2) && !(sequence.front() == "new" && last.starts_with("red.")) &&
           HasOrderlyTrials(sequence) && (behind.empty() || std::ranges::count(sequence, behind));
}

bool MakesSenseForTwo(const Sequence &sequence)
{
    Place place = ACTIVE;
    for (const std::string &name : sequence) {
        if (name == "cut" || name == "restart")
            place = ALONE;
        const auto step = std::ranges::find(TWO_BOARDS, name, &Step::name);
        if (step == std::end(TWO_BOARDS))
            continue;
        if (step->from != place)
            return false;
        place = step->to;
    }
    return MakesSense(sequence);
}

World BoardsWorld(bool isPair)
{
    World world{.beginnings = {"cfg", "dat", "zip", "db"},
                .steps = {},
                .makesSense = {},
                .prepare = {},
                .play = {},
                .pairs = 0,
                .longer = 0};
    for (const Step &step : ONE_BOARD)
        world.steps.push_back(step.name);
    world.prepare = [isPair](const std::string &beginning, const std::string &folder) {
        Boards(isPair).Prepare(beginning == "new" ? "" : "main." + beginning, folder);
    };
    world.play = [isPair](const Sequence &sequence, const std::string &prepared) {
        Boards boards(isPair, prepared);
        for (size_t n = 1; n < sequence.size(); ++n)
            boards.Take(sequence[n], Find(sequence[n]).take);
        boards.End();
    };
    return world;
}

} // namespace

World OneBoardWorld()
{
    World world = BoardsWorld(false);
    world.beginnings.push_back("new");
    world.pairs = 300, world.longer = 50;
    world.makesSense = MakesSense;
    return world;
}

World TwoBoardsWorld()
{
    World world = BoardsWorld(true);
    for (const Step &step : TWO_BOARDS)
        world.steps.push_back(step.name);
    world.makesSense = MakesSenseForTwo;
    world.pairs = 100, world.longer = 20;
    return world;
}
