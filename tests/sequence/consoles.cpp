// People at their consoles, who type while others' commands are at work. The running configuration is read behind each
// message, and what the consoles say must agree with it:
//
//   Everybody is answered in his time. A refusal has words, and says who is in the way.
//   What an answered commit was to change has been so; of a refused one nothing is there.
//   An object changes only by the command of somebody who works in its system, or with the end of a trial there.
//   A start gives what answered commits have left, and nothing that has never run.
#include <deque>
#include <iostream>
#include <sstream>

#include "board/console/consoles.h"
#include "commit/trial/testrun.h"
#include "platform/messaging/loop.h"
#include "query/test_run_abort.h"
#include "shared_board.h"
#include "system.h"
#include "worlds.h"

namespace
{

// What somebody types, line after line.
const struct Command {
    const char *name;
    // NEW, SAME, UNDO and VISIT are replaced by Filled with lines that suit the person. An empty
    // list makes Take hang up.
    std::vector<std::string> lines;
} COMMANDS[] = {
    {"new", {"NEW"}},   // an object of his own
    {"same", {"SAME"}}, // a new value for one that others change, too
    {"undo", {"UNDO"}},
    {"commit", {"commit"}},
    {"new+commit", {"NEW", "commit"}},
    {"trial", {"commit trial 60"}},
    {"new+trial", {"NEW", "commit trial 60"}},
    {"label", {"commit label golden"}},
    {"abort", {"commit abort"}},
    {"discard", {"discard"}},
    {"validate", {"validate"}},
    {"lock", {"lock"}},
    {"unlock", {"unlock"}},
    {"save", {"save"}},
    {"back", {"rollback last 1"}},
    {"back2", {"rollback last 2"}},
    {"back-label", {"rollback label golden"}},
    {"back-file", {"rollback file main.cfg"}},
    {"unlabel", {"delete label golden"}},
    {"forget", {"delete checkpoints 1"}},
    {"look", {"display", "display startup", "display candidate", "display checkpoints", "display history", "changes"}},
    {"visit-red", {"enter red", "VISIT", "commit", "exit"}},
    {"hang-up", {}},
    {"drop-red", {"undo vscontainer 3", "commit"}},
    {"make-red", {"vscontainer 3 mode 1 name red state 1", "commit"}},
    {"drop-shared", {"undo vscontainer 5", "commit"}},
    {"make-shared", {"vscontainer 5 name shared state 1", "commit"}},
};

// Where they work. "red" has a configuration of its own, "shared" is a part of the board's.
const std::map<std::string, std::string> PEOPLE{
    {"anna", ""}, {"bert", ""}, {"rosa", "red"}, {"rudi", "red"}, {"finn", "shared"}};
// Steps without a person. Take handles them before it looks for a seat.
const char *const EVENTS[] = {"cut", "restart", "seconds", "minute"};

// The last space keeps "vlan 30" out. Everything else, the shared system's "vlan 5" included,
// counts as the board's.
bool IsOfRed(const std::string &object)
{
    return object.starts_with("vlan 3 ");
}

// Somebody at a console.
struct Seat {
    std::string name, system;
    board::Console *console = nullptr; // none: he has left
    // Set when he hangs up; the console stays until its LEAVE packet comes. Meanwhile SeatOf gives
    // the name a new seat.
    bool isLeaving = false;
    std::deque<std::string> typed; // the first one is at work
    uint64_t since = 0, tried = 0; // when that, and his last trial, began
    std::string said;
    std::map<std::string, std::string> edits; // not committed: the objects' lines, or nothing for a deleted one
    std::set<std::string> done;               // objects that have been so since the command began

    // Compares beginnings, so "commit" also fits "commit trial 60" and "commit abort". That is why
    // Commits has to exclude the abort.
    bool Does(const char *word) const { return !typed.empty() && typed.front().starts_with(word); }
    bool TakesBack() const { return Does("rollback") || Does("commit abort"); }
    bool Commits() const { return Does("commit") && !Does("commit abort"); }
    // Also objects that he does not name.
    bool ChangesMore() const
    {
        // The map is sorted, so the first key from "vscontainer " on shows whether there is such
        // an edit at all. Committing one also changes what lies inside the virtual system.
        const auto system = edits.lower_bound("vscontainer ");
        return TakesBack() || (Commits() && system != edits.end() && system->first.starts_with("vscontainer "));
    }
    bool MayChange(const std::string &object) const
    {
        // The object must lie on his side, red or board. Going back may touch any object there, a
        // commit only those he has edited.
        return IsOfRed(object) == (system == "red") && (TakesBack() || (Commits() && edits.contains(object)));
    }
    void Look(const Text &now)
    {
        // A deleted object has an empty line here and in LineOf, so its absence counts as done.
        // Entries are only added while the command is at work: somebody else may overwrite the
        // value before the answer comes.
        for (const auto &[object, line] : edits)
            if (LineOf(now, object) == line)
                done.insert(object);
    }
};

// Plays one sequence of steps against a running board. Type puts lines into a person's queue, and
// the console's packets come back through Hear, which checks each answer. After each message Look
// reads the configuration and checks who may have caused a change. StartAnew compares the next
// start with kept, the least that must be there, and seen, the most that may be.
class Consoles : public SharedBoard
{
public:
    void Play(const Sequence &sequence, const std::string &prepared)
    {
        folder = getenv("BOARD_PLACE") + std::string("/board");
        CopyDisk(prepared, folder);
        Begin();
        // All who take part sit down before the first step, so that opening a console does not
        // shift the messages counted by "@3". The same name gives the same seat.
        for (const std::string &step : sequence)
            if (const std::string who = step.substr(0, step.find('.')); PEOPLE.contains(who))
                SeatOf(who);
        // The first entry names the beginning and is no step.
        for (size_t n = 1; n < sequence.size(); ++n)
            Take(sequence[n]);
        std::cout << "-- the end" << std::endl;
        EXPECT_TRUE(Run([&] { return IsQuiet(); }, LONGEST_MS)) << "somebody is never answered";
        for (Seat &seat : seats)
            HangUp(seat);
        const auto HasLeft = [](const Seat &seat) { return !seat.console; };
        EXPECT_TRUE(Run([&] { return std::ranges::all_of(seats, HasLeft); }, LONGEST_MS)) << "somebody can't leave";
        Rest(MINUTE_MS + 15000); // the time of a trial, and its way back
        for (const char *name : {"anna", "rosa", "finn"})
            CheckNewcomer(name);
        // The newcomers' commits have become the new measure through Rest, so this power cut shows
        // whether they last.
        StartAnew(true);
        // The consoles use the host's line, so they go before it is shut down.
        consoles.reset();
        ShutDown();
    }

private:
    void TestBody() override {}
    static constexpr uint32_t LONGEST_MS = 3 * MINUTE_MS;

    void Begin()
    {
        Start();
        consoles = std::make_unique<board::Consoles>(
            Host().Line(), [this] { return Host().IsReady(); }, true);
        EXPECT_TRUE(Run([&] { return consoles->IsReady(); }, MINUTE_MS));
        running = Running();
        for (const uint32_t vs : {RED, SHARED})
            EXPECT_TRUE(!Has(running, vs) || ComesToRun(vs));
        // Read once more, as the virtual systems may have added their lines while they came to
        // run. From here on nothing older is asked for.
        kept = seen = running = Running();
        // The capture takes the former hook out before the new one replaces it, so both run after
        // each message, the former first.
        messaging::process.afterMessage = [this, watch = std::move(messaging::process.afterMessage)] {
            watch();
            Look();
        };
    }

    // Behind a power cut, or an orderly end.
    void StartAnew(bool isCut)
    {
        // With a rollback, an abort or a commit of a virtual system at work the outcome can't be
        // foretold from the edits, and the two comparisons below are skipped. Must be asked before
        // the seats are cleared.
        const bool isSure = std::ranges::none_of(seats, &Seat::ChangesMore);
        for (const Seat &seat : seats)
            if (seat.Commits()) // it may be done, though nobody has seen it
                for (const auto &[object, line] : seat.edits)
                    kept.erase(LineOf(kept, object)), seen.insert(line);
        // The consoles' callbacks refer to the seats, so the consoles have to go first.
        consoles.reset();
        seats.clear();
        isCut ? SwitchOff() : ShutDown();
        // Taken out before Begin, which sets both sets anew from what has started.
        const Text least = std::move(kept), most = std::move(seen);
        Begin();
        for (const std::string &line : least)
            EXPECT_TRUE(!isSure || running.contains(line)) << line << " was committed, and the start has lost it";
        for (const std::string &line : running)
            EXPECT_TRUE(!isSure || most.contains(line)) << line << " comes from nowhere";
    }

    // Gives a sorted set of lines, which the set operations in Look rely on.
    static Text Running()
    {
        Text lines;
        std::istringstream in(BoardScenario::Running());
        for (std::string line; std::getline(in, line);)
            if (!line.starts_with("vssystem ")) // it follows the container
                lines.insert(line);
        return lines;
    }
    static bool Has(const Text &lines, uint32_t vs)
    {
        return !LineOf(lines, "vscontainer " + std::to_string(vs)).empty();
    }
    bool IsOnTrial(uint32_t vs) const { return TrialStateOf(vs, Local()) != CFG_TESTRUN_IDLE; }
    bool IsQuiet() const
    {
        return std::ranges::all_of(seats, [](const Seat &seat) { return seat.typed.empty(); });
    }

    // ---- What runs

    void Rest(uint32_t ms = 0)
    {
        // The condition is never met, so no condition ends the run early.
        Run([] { return false; }, ms);
        // While a command or a trial is open, running may still be taken back and is no measure to
        // start from.
        if (!IsQuiet() || IsOnTrial(0) || IsOnTrial(RED))
            return;
        kept = seen = running;
        // When a virtual system has gone, none of its vlan lines may remain.
        for (const uint32_t vs : {RED, SHARED})
            EXPECT_TRUE(Has(running, vs) || LineOf(running, "vlan " + std::to_string(vs)).empty())
                << "system " << vs << " has left something behind";
    }

    void Look()
    {
        // Between two starts there is no board to read.
        if (!Local())
            return;
        const Text before = std::exchange(running, Running());
        if (running != before) {
            Text changed;
            // Takes the lines that went and those that came. A new value gives two lines of the
            // same object, and both are checked.
            std::ranges::set_symmetric_difference(before, running, std::inserter(changed, changed.end()));
            for (const std::string &line : changed)
                CheckChange(ObjectIn(line), before);
            // What somebody was allowed to change is no longer demanded of a start, while seen
            // only grows until the board is at rest.
            std::erase_if(kept, [&](const std::string &line) { return !running.contains(line); });
            seen.insert(running.begin(), running.end());
        }
        for (Seat &seat : seats)
            if (seat.Commits())
                seat.Look(running);
    }

    void CheckChange(const std::string &object, const Text &before) const
    {
        // If the container was missing before or is missing now, its vlan lines come or go with
        // it, and nobody needs to have named them.
        for (const uint32_t vs : {RED, SHARED}) // it goes and comes as a whole
            if (object.starts_with("vlan " + std::to_string(vs) + " ") && !(Has(before, vs) && Has(running, vs)))
                return;
        // A trial that is running back changes objects without a command. Red has a trial state of
        // its own; all else goes by the board's.
        const bool isBack = TrialStateOf(IsOfRed(object) ? RED : 0, Local()) == CFG_TESTRUN_ABORTING;
        EXPECT_TRUE(isBack || std::ranges::any_of(seats, [&](const Seat &seat) { return seat.MayChange(object); }))
            << object << ": nobody has asked for \"" << LineOf(running, object) << "\" in place of \""
            << LineOf(before, object) << "\"";
    }

    // ---- People

    Seat &SeatOf(const std::string &name)
    {
        for (Seat &seat : seats)
            if (seat.name == name && seat.console && !seat.isLeaving)
                return seat;
        Seat &seat = seats.emplace_back();
        seat.name = name;
        // The callback keeps a reference to the seat, which the list leaves in place when others
        // are added.
        seat.console = &consoles->Open(
            {.name = name, .isAtTerminal = true, .folder = "/"},
            [this, &seat](board::Packet kind, std::string_view text) { Hear(seat, kind, std::string(text)); });
        // Typed at once, so that it stands in the queue before any command of the caller.
        if (const std::string &system = PEOPLE.at(name); !system.empty())
            Type(seat, "enter " + system);
        return seat;
    }

    void Type(Seat &seat, const std::string &line)
    {
        // Queued before the console gets it, since Hear takes the answer to belong to the front of
        // the queue. Lines typed meanwhile wait, and their time begins only when they come to the
        // front.
        seat.typed.push_back(line);
        if (seat.typed.size() == 1)
            BeginWork(seat);
        seat.console->Take(line);
    }
    void BeginWork(Seat &seat)
    {
        seat.since = PLT_NowMs();
        seat.said.clear();
        seat.done.clear();
        // The wanted value may be there already, and then no change would ever show it.
        seat.Look(running);
        if (seat.Does("commit trial"))
            seat.tried = seat.since;
    }
    static void HangUp(Seat &seat)
    {
        // The exchange makes a second call do nothing. He has also left if there is no console.
        if (!seat.console || std::exchange(seat.isLeaving, true))
            return;
        // Only the command at work can still be answered; the lines behind it are dropped, or
        // IsQuiet would wait for them.
        seat.typed.resize(std::min<size_t>(seat.typed.size(), 1));
        seat.console->HangUp();
    }

    void Hear(Seat &seat, board::Packet kind, const std::string &text)
    {
        if (kind == board::Packet::TEXT) {
            std::cout << "   " << seat.name << " < " << text << std::flush;
            seat.said += text;
            // He has been thrown out, and his command and edits went with it. The emptied queue
            // keeps the next prompt from being taken for an answer.
            if (text.starts_with("this virtual system has been deleted") || text.starts_with("somebody else has ended"))
                seat.typed.clear(), seat.edits.clear();
        } else if (kind == board::Packet::PROMPT) {
            // A prompt ends the command at work. It is checked before the lines below change
            // system and edits, both of which CheckCommit reads.
            if (!seat.typed.empty())
                CheckAnswer(seat);
            // "red*> " gives "red". The star says that edits wait to be committed; without it
            // there are none, whether they were committed or discarded.
            seat.system = text.substr(0, text.find_first_of("*>"));
            if (!text.ends_with("*> "))
                seat.edits.clear();
            if (!seat.typed.empty())
                seat.typed.pop_front();
            if (!seat.typed.empty())
                BeginWork(seat);
        } else if (kind == board::Packet::LEAVE) {
            seat.console = nullptr;
            seat.typed.clear();
        }
    }

    void CheckAnswer(Seat &seat)
    {
        const std::string line = seat.typed.front(), who = seat.name + "'s \"" + line + "\"";
        const bool isDone = !seat.console->HasFailed();
        std::cout << "   " << who << (isDone ? " is done" : " is refused") << std::endl;
        // The time counts from when the line came to the front, not from when it was typed.
        EXPECT_LE(PLT_NowMs() - seat.since, 70000u) << who;
        EXPECT_TRUE(isDone || !seat.said.empty()) << who << " is refused without a word";
        // A bare number in the text means that an error had no words of its own.
        EXPECT_EQ(seat.said.find("0x"), seat.said.npos) << who << " has no words: " << seat.said;
        CheckHolder(seat);
        // Other commands count only when they were done: a setting is noted under its object, and
        // "undo port b" leaves an empty line under the object behind the word "undo".
        if (seat.Commits())
            CheckCommit(seat, who, isDone);
        else if (const std::string word = line.substr(0, line.find(' '));
                 isDone && (word == "port" || word == "vlan" || word == "vscontainer"))
            seat.edits[ObjectIn(line)] = line;
        else if (isDone && word == "undo")
            seat.edits[ObjectIn(line.substr(word.size() + 1))] = "";
    }

    void CheckCommit(const Seat &seat, const std::string &who, bool isDone)
    {
        const bool isTrial = seat.Does("commit trial");
        for (const auto &[object, line] : seat.edits) {
            // A deleted object has no line that could be there.
            const bool isThere = !line.empty() && running.contains(line);
            EXPECT_TRUE(!isDone || seat.done.contains(object)) << who << " is done, and has not changed " << object;
            // Others may have made the same virtual system.
            EXPECT_TRUE(isDone || !isThere || object.starts_with("vscontainer ")) << who << " is refused: " << line;
            // What a trial has set may still go back, so a start need not have it. A line that
            // somebody has replaced since is not demanded either.
            if (isDone && isThere && !isTrial)
                kept.insert(line);
        }
        // A trial that another began while this commit was at work may be the one that is open
        // now, and says nothing against this commit.
        const bool isNextTrial =
            std::ranges::any_of(seats, [&](const Seat &other) { return &other != &seat && other.tried >= seat.since; });
        // A plain commit that is done also confirms the trial in its own system, so none may be
        // left open there.
        EXPECT_FALSE(isDone && !isTrial && !isNextTrial && IsOnTrial(seat.system == "red" ? RED : 0))
            << who << " has not confirmed the trial";
    }

    // Of one who has left meanwhile only the place is known. A trial of his own stays behind who goes to another
    // system.
    void CheckHolder(const Seat &refused) const
    {
        constexpr char WORDS[] = "it is held by ";
        const size_t at = refused.said.find(WORDS);
        // Whoever is told that somebody else has locked must also hear who it is.
        EXPECT_TRUE(at != refused.said.npos || refused.said.find("somebody else has locked") == refused.said.npos);
        const std::string name = at == refused.said.npos ? "" : Words(refused.said.substr(at + strlen(WORDS))).front();
        // Seats stay in the list after their people have left, so their names are still found. His
        // own name is right only if he has begun a trial.
        const auto IsHe = [&](const Seat &seat) { return seat.name == name && (&seat != &refused || seat.tried); };
        EXPECT_TRUE(name.empty() || name == "CON" || std::ranges::any_of(seats, IsHe)) << name << " holds nothing up";
    }

    void CheckNewcomer(const std::string &name)
    {
        const std::string &system = PEOPLE.at(name);
        // A deleted system has no place to work in, and that is no failure.
        if (!system.empty() && !Has(running, system == "red" ? RED : SHARED))
            return;
        Seat &seat = SeatOf(name);
        // Each line has to be through in five seconds, since nobody is left who could hold it up.
        // For those of a virtual system this includes the way into it.
        for (const char *line : {"NEW", "commit"}) {
            Type(seat, Filled(seat, line));
            EXPECT_TRUE(Run([&] { return seat.typed.empty(); }, 5000)) << name << " has to wait";
            EXPECT_FALSE(seat.console->HasFailed()) << name << " can't work: " << seat.said;
        }
        HangUp(seat);
        // Takes what now runs, the new object included, as the measure for the start that follows.
        Rest();
    }

    // ---- Steps

    // "bert.commit@3": three messages behind the step before it. Without a number the board has come to rest.
    void Take(const std::string &step)
    {
        const size_t at = step.find('@'), dot = step.find('.');
        // A missing sign gives npos, the greatest value, so the smaller one ends the name: "cut@3"
        // gives "cut", "bert.commit" gives "bert".
        const std::string who = step.substr(0, std::min(dot, at));
        if (at == step.npos)
            Rest();
        else
            for (int n = std::stoi(step.substr(at + 1)); n && PLT_Step(); --n)
                ;
        std::cout << "-- " << step << std::endl;
        if (who == "cut" || who == "restart")
            return StartAnew(who == "cut");
        if (who == "seconds" || who == "minute")
            return Rest(who == "minute" ? MINUTE_MS + 1000 : 5000);
        Seat &seat = SeatOf(who);
        // In "bert.commit@3" the signs are at 4 and 11, and 11 - 4 - 1 gives the six letters of
        // "commit". Without "@" the length is far too great, and substr cuts it at the end. The
        // name has to be in COMMANDS, as the result is not checked.
        const Command &command = *std::ranges::find(COMMANDS, step.substr(dot + 1, at - dot - 1), &Command::name);
        if (command.lines.empty())
            HangUp(seat);
        for (const std::string &line : command.lines)
            Type(seat, Filled(seat, line));
    }

    std::string Filled(const Seat &seat, const std::string &line)
    {
        // Counts for every line, also for those passed on unchanged, so that no new object or
        // value repeats an earlier one.
        const std::string &system = PEOPLE.at(seat.name), number = std::to_string(++serial);
        const std::string vlan = system == "red" ? "vlan 3 " : "vlan 5 ";
        if (line == "NEW")
            return system.empty() ? "port " + seat.name + number : vlan + "1" + number;
        if (line == "SAME")
            return system.empty() ? "port same mtu " + std::to_string(2000 + serial) : vlan + "900 descr d" + number;
        if (line == "VISIT")
            return "vlan 3 7" + number;
        if (line == "UNDO")
            return "undo " + (system.empty() ? "port b" : vlan + (system == "red" ? "2" : "900"));
        return line;
    }

    std::unique_ptr<board::Consoles> consoles;
    // A list, because callbacks and callers hold references to seats while others are added.
    std::list<Seat> seats;
    // The lines that run; what answered commits have left of them, and all that have run since nobody was at work.
    Text running, kept, seen;
    int serial = 0;
};

// Only who works on the board makes and deletes virtual systems, and visits them.
bool MakesSense(const Sequence &sequence)
{
    const std::string &last = sequence.back();
    const auto who = PEOPLE.find(last.substr(0, last.find('.')));
    const auto IsPart = [&](const char *word) { return last.find(word) != last.npos; };
    // Looks at the last step only. One with "@" needs a step before it whose messages can be
    // counted: {"board", "anna.new@3"} has two entries and is turned down.
    return (sequence.size() > 2 || !IsPart("@")) &&
           (who == PEOPLE.end() || who->second.empty() || !(IsPart("drop-") || IsPart("make-") || IsPart("visit-")));
}

} // namespace

World ConsolesWorld()
{
    World world{.beginnings = {"board"}, .steps = {}, .makesSense = MakesSense};
    world.pairs = 60, world.longer = 20;
    // Each step comes in three timings: at rest, and three or twelve messages behind the one
    // before. Four events and 27 commands for each of five people make 139 steps, or 417 in all,
    // before makesSense sorts some out.
    for (const std::string when : {"", "@3", "@12"}) {
        for (const char *event : EVENTS)
            world.steps.push_back(event + when);
        for (const auto &[who, system] : PEOPLE)
            for (const Command &command : COMMANDS)
                world.steps.push_back(who + "." + command.name + when);
    }
    // Preparing and playing each use an object of their own, so nothing is carried over from one
    // sequence to the next but the prepared folder.
    world.prepare = [](const std::string &, const std::string &folder) { Consoles().Prepare(folder); };
    world.play = [](const Sequence &sequence, const std::string &prepared) { Consoles().Play(sequence, prepared); };
    return world;
}
