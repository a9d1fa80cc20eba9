// People who change the same few objects, beside a standby. Behind each step both boards hold the same. An answered commit
// has all that was typed for it: what somebody else has changed meanwhile is a conflict, and what was changed back is no
// change. A refused one has changed nothing. A rollback, and the end of a trial, lead to what ran before.
#include <filesystem>
#include <iostream>
#include <sstream>

#include "board/language/configuration_file.h"
#include "commit/trial/testrun.h"
#include "system.h"
#include "tests/fixture/disk.h"
#include "tests/fixture/pair.h"
#include "worlds.h"

namespace
{

// A trial is asked for with TRIAL_SECONDS, and the step "minute" lets one second more pass, 61000
// ms, so that it is over by then.
constexpr uint32_t ENOUGH_MS = 120000, TRIAL_SECONDS = 60;
constexpr char OLD[] = "port a mtu 1600"; // there from the beginning

// What somebody types; '#' is his number.
const std::map<std::string, std::string> EDITS{
    {"old", OLD},
    {"new", "port a mtu 160#"},
    {"undo", "undo port a"},
    {"make", "port b mtu 160#"},
    {"unmake", "undo port b"},
    {"address", "portaddr b 10.0.0.1 mask 2#"},
    {"no-address", "undo portaddr b 10.0.0.1"},
};

// Somebody with a session, and the test's own record of what his next commit has to bring. Edit
// fills the record; an update, a discard or an answered commit takes from it.
struct Person {
    std::unique_ptr<User> user;
    char number;
    std::map<std::string, std::string> changes{}; // not committed: the objects' lines, or nothing for a deleted one
};

// Prepare sets the boards up once and leaves their disk behind; Play starts from a copy of that
// disk, without SetUp, in another process. Expectations that fail there become the exit status of
// that process.
class SameObjects : public BoardPair
{
public:
    void Prepare(const std::string &place)
    {
        SetUp();
        // The boards have to be down before their folder is moved away. The rename works within
        // one file system only.
        ShutDown();
        std::filesystem::rename(folder, place);
    }

    void Play(const Sequence &sequence, const std::string &prepared)
    {
        // The runner sets BOARD_PLACE for each process. The prepared disk is copied, since other
        // sequences start from it, perhaps at the same time.
        folder = getenv("BOARD_PLACE") + std::string("/board");
        CopyDisk(prepared, folder);
        Start();
        Fill();
        // The right side is evaluated before people[name] makes its entry, so the numbers are 1, 2
        // and 3. "port a mtu 160#" thus becomes 1601 for anna and 1603 for agent, and differs from
        // the 1600 of OLD.
        for (const std::string name : {"anna", "bert", "agent"})
            people[name] = {std::make_unique<User>(*this, name == "agent" ? Agent() : Host().Line()),
                            static_cast<char>('1' + people.size())};
        Take("anna.old+commit");
        // The first word is the beginning, not a step. It stops at the first failure, as the
        // record and the boards may disagree from then on.
        for (size_t n = 1; n < sequence.size() && !HasFailure(); ++n) {
            Take(sequence[n]);
            EXPECT_TRUE(HasStandby()) << "the standby was given up behind " << sequence[n];
            EXPECT_TRUE(Alike()) << "behind " << sequence[n];
        }
        if (!HasFailure()) {
            // A trial still going on would change what runs by itself, so it is waited out before
            // the two boards are compared.
            Take(MINUTE);
            const std::string running = Running();
            StartOtherAlone();
            EXPECT_EQ(Running(), running) << "the other board alone";
        }
        people.clear();
        ShutDown();
    }

    static constexpr char MINUTE[] = "minute"; // a trial ends by itself

private:
    void TestBody() override {}

    void Take(const std::string &step)
    {
        std::cout << "-- " << step << std::endl;
        // Noted before each step, so that a rollback can be checked against what has run up to
        // then.
        ran.insert(Running());
        if (step == MINUTE)
            return EndTrial([] { return Pass((TRIAL_SECONDS + 1) * 1000), 0; });
        // "anna.new+commit" has its dot at 4 and its plus at 8, which makes "new" of 3 letters.
        // Without a plus the length is huge and substr takes the rest, so "anna.commit" gives
        // "commit", fits no branch below and is left to the suffix check. "minute" has no dot and
        // must have returned before this.
        const size_t dot = step.find('.');
        const std::string what = step.substr(dot + 1, step.find('+') - dot - 1);
        Person &person = people.at(step.substr(0, dot));
        board::Session &session = person.user->Session();
        if (const auto edit = EDITS.find(what); edit != EDITS.end()) {
            Edit(person, edit->second);
        } else if (what == "abort") {
            EndTrial([&] { return Do(session.Commit({.kind = 2})); });
        } else if (what == "update") {
            board::Agent &agent = session.OwnAgent();
            // Zero means success here as elsewhere. Lines that already run as he wanted them are
            // no longer his changes; the others stay in the record for his next commit.
            if (!Do(agent.Ask(board::Writer(agent.Id(), CFG_CFGI_UPDATE, session.Id(), agent.NextTransNo()).Take())))
                std::erase_if(person.changes, [now = Lines(board::Running())](const auto &change) {
                    return LineOf(now, change.first) == change.second; // somebody else has done it
                });
        } else if (what == "discard") {
            if (!Do(session.Discard()))
                person.changes.clear();
        } else if (what == "rollback" && !Do(session.Rollback({.commits = 1}))) {
            EXPECT_TRUE(ran.contains(Running())) << "this has never run:\n" << Running();
        }
        if (const bool isTrial = step.ends_with("trial"); isTrial || step.ends_with("commit"))
            Commit(person, isTrial);
    }

    // Gives the result back, zero for success, and prints it in hex, so that the output of a
    // failed run shows which step was refused.
    uint32_t Do(board::Asker::Question &&question)
    {
        const uint32_t result = Ask(std::move(question), ENOUGH_MS).result;
        std::cout << "   " << std::hex << result << std::dec << std::endl;
        return result;
    }

    static Text Lines(const board::Configuration &configuration)
    {
        Text lines;
        board::BaseConfiguration base("test_base");
        board::WriteConfiguration(base.Get(), configuration, [&](const std::string &line) { lines.insert(line); });
        return lines;
    }

    void Edit(Person &person, std::string line)
    {
        if (const size_t at = line.find('#'); at != line.npos)
            line[at] = person.number;
        const uint32_t result = Wait(person.user->Session().Edit(line), ENOUGH_MS).result;
        std::cout << "   " << line << ": " << std::hex << result << std::dec << std::endl;
        // A refused edit leaves the record as it was.
        if (result)
            return;
        constexpr char UNDO[] = "undo ";
        const bool isUndo = line.starts_with(UNDO);
        const std::string object = ObjectIn(isUndo ? line.substr(strlen(UNDO)) : line);
        if (isUndo) {
            line.clear();
            // For the object "port b" this is "portaddr b ": his recorded addresses go with the
            // port. The blank at the end keeps those of a port "b1".
            const std::string addresses = "portaddr" + object.substr(object.find(' ')) + " ";
            std::erase_if(person.changes, [&](const auto &change) { return change.first.starts_with(addresses); });
        }
        // What is so already is no change. Behind his own object there may be another one's of that name.
        const std::string now = LineOf(Lines(board::Running()), object);
        // Say anna has made port b with 1601 and bert has committed it with 1602. If her view
        // shows 1602 after her undo, just her own object is gone, and nothing is recorded. If it
        // shows no port b, the undo is a deletion and is recorded as an empty line.
        if (now == line || (isUndo && now == LineOf(Lines(board::ViewOf(person.user->Id())), object)))
            person.changes.erase(object);
        else
            person.changes[object] = line;
    }

    bool IsOnTrial() const { return TrialStateOf(0, Local()) != CFG_TESTRUN_IDLE; }

    void Commit(Person &person, bool isTrial)
    {
        const std::string before = Running();
        // Has to be read before the commit, which may itself begin or end a trial.
        const bool wasOnTrial = IsOnTrial();
        if (Do(person.user->Session().Commit(
                {.kind = static_cast<uint8_t>(isTrial ? 3 : 1), .trialSeconds = isTrial ? TRIAL_SECONDS : 0}))) {
            EXPECT_EQ(Running(), before) << "it was refused";
            return;
        }
        for (const auto &[object, line] : person.changes)
            EXPECT_EQ(LineOf(Lines(board::Running()), object), line) << "of " << object << " was answered";
        person.changes.clear();
        // A commit during a trial does not move the goal: if A runs, a trial brings B and another
        // one C, its end still has to lead back to A.
        if (!wasOnTrial)
            beforeTrial = before;
    }

    void EndTrial(const std::function<uint32_t()> &end)
    {
        const bool wasOnTrial = IsOnTrial();
        // The end is asked for even when no trial is on, so that such a request is played, too.
        // Just an accepted one that met a trial is checked.
        if (end() || !wasOnTrial)
            return;
        Pass(1000);
        EXPECT_EQ(Running(), beforeTrial);
    }

    std::map<std::string, Person> people;
    std::set<std::string> ran;
    std::string beforeTrial;
};

} // namespace

World SameObjectsWorld()
{
    World world{
        .beginnings = {"pair"}, .steps = {SameObjects::MINUTE}, .makesSense = [](const Sequence &) { return true; }};
    // Each of the three gets 7 edits with and without a commit and 6 further steps, 20 in all;
    // with "minute" the world has 61 steps.
    for (const std::string who : {"anna.", "bert.", "agent."}) {
        for (const auto &[edit, line] : EDITS)
            for (const char *behind : {"", "+commit"})
                world.steps.push_back(who + edit + behind);
        for (const char *what : {"commit", "new+trial", "abort", "rollback", "update", "discard"})
            world.steps.push_back(who + what);
    }
    world.prepare = [](const std::string &, const std::string &folder) { SameObjects().Prepare(folder); };
    world.play = [](const Sequence &sequence, const std::string &prepared) { SameObjects().Play(sequence, prepared); };
    world.triesSingles = false;
    // Without singles and pairs, a usual run plays up to three sequences of 100 steps and those
    // below.
    world.pairs = 0, world.longer = 3, world.lengths = {100}; // to start two boards takes longer than many steps
    // The pieces join into one sequence, so each further piece needs its blank in front; without
    // it two steps would become one word.
    world.again = {
        // Each has taken his own edits back, and has kept what somebody else has committed meanwhile.
        "pair anna.make bert.make+commit anna.unmake anna.new+commit"
        " anna.new bert.new+commit anna.old+commit anna.discard"
        " bert.make anna.address+commit bert.unmake bert.unmake+commit"
        " agent.make agent.unmake agent.new anna.make+commit agent.commit agent.update agent.commit",
    };
    return world;
}
