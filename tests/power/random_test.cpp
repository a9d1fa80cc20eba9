// Users work at random while the power fails at any moment; a plain map says what each start may give.
// POWER_CUTS sets the length of the run, POWER_SEED its course.
#include <map>
#include <optional>
#include <random>
#include <set>
#include <utility>

#include "board/console/start.h"
#include "cut.h"
#include "file/save/own_save.h"
#include "ports.h"
#include "tests/fixture/board.h"

namespace
{

using Some = std::set<Ports>;

constexpr uint32_t ENOUGH_MS = 60000, TRIAL_SECONDS = 60;
constexpr uint8_t PLAIN = 1, ABORT = 2, TRIAL = 3;
const std::string FILES[] = {CFG_USUAL_STARTUP, "other.dat", "text.cfg", "packed.zip", "bare.db"};

// What the operator knows.
struct Model {
    Ports running;
    std::optional<Ports> beforeTrial;
    std::map<std::string, Some> files; // several where a save may or may not have come
    std::string next, lastSaved;       // the latter while nothing has been committed since
    // After the choice of a file with another configuration, commits count when they are saved into it.
    bool follows = true, mayFollow = true;
    std::optional<Ports> committing;
    Some underWay; // by a choice or a confirmation

    // During a trial the older configuration counts, not the running one. Say {a} runs, both flags
    // hold and a plain commit to {a, b} is under way: the result is {a} and {a, b}. Had a file
    // been chosen that holds {c} alone, both flags would be false and {c} would take the place of
    // {a}, with {a, b} still there from underWay.
    Some AtNextStart() const
    {
        Some some = underWay;
        if (mayFollow || beforeTrial)
            some.insert(beforeTrial.value_or(running));
        if (mayFollow && committing)
            some.insert(*committing);
        if (!follows)
            some.insert(files.at(next).begin(), files.at(next).end());
        return some;
    }
};

// Each act sends requests and moves the model along: possibilities are added and published before
// a request goes out, and narrowed after its answer. A cut may fall in between, so the published
// set has to be wide enough beforehand. Live carries that set over the cut and holds the next
// start against it; of the model, only the files outlive a start.
class RandomRun : public BoardScenario
{
protected:
    unsigned Below(size_t limit) { return static_cast<unsigned>(random() % limit); }

    static Ports RunningPorts() { return PortsOf(Running()); }

    // The cut may come on the save thread, so it gets a copy.
    void Publish()
    {
        std::lock_guard guard(PowerCut::Lock());
        published = model.AtNextStart();
    }

    // ---- Requests, which keep the model in step with their answers

    void BeginChange(const Ports &after, bool counts)
    {
        if (counts) {
            model.committing = after;
            model.underWay.insert(after); // it is saved before the answer, should the next start not follow
        }
        if (!IsText(model.next)) // a commit may set off an automatic save
            model.files[model.next].insert(after);
        for (const std::string &file : saving)
            model.files[file].insert(after);
        coming = after;
        Publish();
    }

    // After a refusal the running configuration stays, and so do the possibilities that
    // BeginChange put into the files. A set too wide merely checks less; one too narrow would fail
    // a good start.
    void EndChange(bool isDone)
    {
        if (isDone) {
            model.running = *coming;
            model.lastSaved.clear();
            hasChanged = true;
        }
        coming.reset();
        model.committing.reset();
        model.underWay.clear();
        Publish();
    }

    // The edits start from the running configuration, so the user must hold none left from a
    // refused commit. Below(4) * 3 + edits gives x1 to x12, and no port is touched twice in a
    // call, since edits differs each time: 3, 2, 1 might give x12, x5 and x1.
    Ports Edit(User &user)
    {
        Ports after = model.running;
        for (unsigned edits = 1 + Below(3); edits > 0; --edits) {
            const std::string name = "x" + std::to_string(Below(4) * 3 + edits);
            const bool deletes = after.contains(name) && Below(3) == 0;
            if (deletes)
                after.erase(name);
            else
                after[name] = 2000 + ++serial % 10000;
            EXPECT_EQ(user.Edit(deletes ? "undo port " + name : "port " + name + " mtu " + std::to_string(after[name])),
                      0u);
        }
        return after;
    }

    board::Task<uint32_t> Commit(User &user, Ports after, uint8_t kind)
    {
        story += " commit" + std::to_string(kind);
        const Ports before = model.running;
        // With {a} before the trial, {a, b} running in it and {a, b, c} now committed, a cut may
        // leave any of the three. This must precede BeginChange, which publishes.
        if (kind == PLAIN && model.beforeTrial) // it confirms the trial first
            model.underWay.insert(before);
        BeginChange(after, kind != TRIAL);
        const board::Session::CommitWish wish{.kind = kind, .trialSeconds = kind == TRIAL ? TRIAL_SECONDS : 0};
        board::Reply reply = co_await user.Session().Commit(wish);
        if (!reply.result && kind != TRIAL)
            model.mayFollow = true;
        // A trial on top of a trial keeps the oldest configuration, since that is where the board
        // returns; a plain commit ends the trial. EndChange publishes, so this comes first.
        if (!reply.result)
            model.beforeTrial = kind == TRIAL ? std::optional(model.beforeTrial.value_or(before)) : std::nullopt;
        EndChange(!reply.result);
        co_return reply.result;
    }

    board::Task<uint32_t> Save(User &user, std::string file)
    {
        story += " save:" + file;
        const bool isAlone = saving.empty() && !coming;
        const unsigned begun = ++saves, changes = serial;
        const Ports before = model.running;
        auto mine = saving.insert(file);
        model.files[file].insert({before, coming.value_or(before)});
        if (file == model.next)
            model.mayFollow = true;
        Publish();
        board::Reply reply = co_await user.Session().Save(file);
        // Erased by iterator: two users may be saving to the same file, and erasing by name would
        // drop both entries.
        saving.erase(mine);
        if (reply.result)
            co_return reply.result;
        exists.insert(file);
        model.lastSaved.clear();
        // If a save begins alone with {a} and a commit to {a, b} begins and ends beside it,
        // running has changed and the file keeps both possibilities. Undisturbed, the set shrinks
        // to the one configuration and the file becomes lastSaved.
        if (isAlone && begun == saves && changes == serial && !coming && before == model.running)
            model.files[model.lastSaved = file] = {before};
        if (file == model.next)
            model.follows = true;
        Publish();
        co_return 0;
    }

    // ---- What users do

    User &Somebody() { return *users[Below(users.size())]; }
    const std::string &SomeFile() { return Below(3) == 0 ? model.next : FILES[Below(std::size(FILES))]; }
    std::string SomeSavedFile() { return *std::next(exists.begin(), Below(exists.size())); }

    void Choose()
    {
        const std::string file = Below(2) && !model.lastSaved.empty() ? model.lastSaved : SomeSavedFile();
        story += " choose:" + file;
        // Until the answer, the board may start from the old file or the new. Afterwards, say {a}
        // runs and the file may hold {a} or {b}: mayFollow is true and both are allowed. If it may
        // hold {b} alone, only {b} is.
        model.underWay = model.files[file];
        Publish();
        EXPECT_EQ(Ask(Somebody().Session().SetStartup(file), ENOUGH_MS).result, 0u);
        model.next = file;
        model.follows = file == model.lastSaved;
        model.mayFollow = std::exchange(model.underWay, {}).contains(model.running);
    }

    void Rollback(const board::Session::Earlier &earlier, const Ports &there)
    {
        if (there == model.running)
            return;
        story += " rollback:" + earlier.file;
        BeginChange(there, true);
        EXPECT_EQ(Ask(Somebody().Session().Rollback(earlier), ENOUGH_MS).result, 0u);
        model.mayFollow = true;
        EndChange(true);
    }

    // Each request begins somewhere in the middle of the one before.
    void Overlap()
    {
        const Ports after = Edit(*users[0]);
        const unsigned place = Below(3);
        std::optional<SlowWorkers> slow;
        if (Below(3) == 0)
            slow.emplace();
        std::vector<board::Task<uint32_t>> tasks;
        for (unsigned i = 0, saver = 1; i < 3; ++i) {
            tasks.push_back(i == place ? Commit(*users[0], after, PLAIN) : Save(*users[saver++], SomeFile()));
            for (unsigned steps = Below(12); steps > 0 && PLT_Step();)
                --steps;
        }
        // A refusal is counted here, not failed, as the requests may get in each other's way.
        // After a refused commit the edits are discarded, because Edit starts again from the
        // running configuration.
        for (unsigned i = 0; i < 3; ++i)
            if (Wait(std::move(tasks[i]), ENOUGH_MS) != 0) {
                ++refused;
                if (i == place) {
                    EXPECT_EQ(users[0]->Discard(), 0u);
                }
            }
    }

    // 0 confirms the trial as it is, 1 commits further edits on top, 2 aborts it, and 3 lets it
    // run out, waiting 61 seconds for a trial of 60.
    void EndTrial(User &owner, unsigned way)
    {
        if (way < 2) {
            EXPECT_EQ(Wait(Commit(owner, way ? Edit(owner) : model.running, PLAIN), ENOUGH_MS), 0u);
            return;
        }
        story += way == 2 ? " abort" : " time-out";
        BeginChange(*model.beforeTrial, true);
        if (way == 2) {
            EXPECT_EQ(Ask(owner.Session().Commit({.kind = ABORT}), ENOUGH_MS).result, 0u);
        }
        Run([] { return false; }, (way == 2 ? 1 : TRIAL_SECONDS + 1) * 1000);
        // BeginChange has copied the older configuration into coming, so this may go. It must go
        // before EndChange publishes, or the model would still take a trial to be on.
        model.beforeTrial.reset();
        EndChange(true);
        hasChanged = false; // nothing is saved by itself during a trial
    }

    // Of 20 numbers, 0 to 3 save and 4 and 5 start a trial; while a trial is on, the rest end it.
    // Otherwise 6 to 8 overlap, 9 and 10 choose, 11 to 13 take back the last commit, and 14 rolls
    // back to a text file with one possible content. What remains, or cannot be done, becomes a
    // plain commit.
    void Act()
    {
        const unsigned what = Below(20);
        const std::optional<Ports> beforeLast = std::exchange(beforeCommit, std::nullopt);
        User &user = model.beforeTrial ? *users[0] : Somebody();
        if (what < 4)
            EXPECT_EQ(Wait(Save(*users[1], SomeFile()), ENOUGH_MS), 0u);
        else if (what < 6)
            EXPECT_EQ(Wait(Commit(*users[0], Edit(*users[0]), TRIAL), ENOUGH_MS), 0u);
        else if (model.beforeTrial)
            EndTrial(user, Below(4));
        else if (what < 9)
            Overlap();
        else if (what < 11)
            Choose();
        else if (what < 14 && beforeLast)
            Rollback({.commits = 1}, *beforeLast);
        else if (std::string file = SomeSavedFile(); what == 14 && IsText(file) && model.files[file].size() == 1)
            Rollback({.file = file}, Ports(*model.files[file].begin()));
        else {
            beforeCommit = model.running;
            EXPECT_EQ(Wait(Commit(user, Edit(user), PLAIN), ENOUGH_MS), 0u);
        }
        Run([] { return false; }, 200 + Below(2) * 1000);
        if (std::exchange(hasChanged, false) && !model.beforeTrial)
            model.follows = model.mayFollow = true; // by the automatic save, if not before
        Publish();
        EXPECT_EQ(RunningPorts(), model.running);
    }

    // One life of the board, from its start to the cut.
    void Live()
    {
        Some allowed = published;
        // Seven times in eight the number is drawn from below 800, else from below 80, so some
        // cuts come early. The cut is set before Start, so it can fall into the start too.
        PowerCut cut(folder, Below(Below(8) ? 800 : 80), [&] { allowed = published; });
        Start();
        const Ports started = RunningPorts();
        EXPECT_THAT(published, testing::Contains(started));
        const board::StartReport report = board::ReportOfStart();
        EXPECT_TRUE(report.isClean) << report.text;
        ++sources[report.text.substr(0, report.text.rfind(' '))];

        story = story.substr(story.size() - std::min<size_t>(story.size(), 600)) + "\nstart";
        model = {.running = started, .files = model.files, .next = board::NextStartupFile()};
        beforeCommit.reset();
        Publish();
        while (users.size() < 3)
            users.push_back(std::make_unique<User>(*this));
        if (board::LacksStartupDatabase()) {
            EXPECT_EQ(Wait(board::MakeStartupDatabase(users[0]->Session()), ENOUGH_MS), 0u);
        }
        // Only what was there before the cut is there after it.
        Model atCut = model;
        std::set<std::string> there = exists;
        // The cut falls within an act, hence the copies from before it. If text.cfg held {a} and
        // the act's save narrowed it to {a, b}, the disk may have either, and the union below
        // allows both. A file first saved in that act is not counted on.
        for (; !cut.HasCome() && !HasFailure(); ++acts) {
            there = exists;
            atCut = model;
            Act();
        }
        users.clear();
        ShutDown();
        if (HasFailure())
            return;
        cut.Leave();
        for (const auto &[file, some] : atCut.files)
            model.files[file].insert(some.begin(), some.end());
        exists = there;
        // The next start is measured by what was allowed at the moment of the cut, not by what the
        // model came to hold after it.
        published = allowed;
    }

    std::mt19937 random{Setting("POWER_SEED", 1)};
    Model model;
    Some published{Ports{}};
    std::optional<Ports> coming, beforeCommit;
    std::multiset<std::string> saving;
    std::set<std::string> exists{CFG_USUAL_STARTUP};
    std::vector<std::unique_ptr<User>> users;
    bool hasChanged = false;
    std::string story;
    unsigned serial = 0, saves = 0, acts = 0, refused = 0;
    std::map<std::string, unsigned> sources;
};

TEST_F(RandomRun, EachStartHasWhatWasAnsweredOrWhatWasUnderWay)
{
    {
        // The block ends the user before the board is shut down.
        User user(*this);
        ASSERT_EQ(Wait(board::MakeStartupDatabase(user.Session()), ENOUGH_MS), 0u);
        model.files[CFG_USUAL_STARTUP] = {Ports{}};
    }
    ShutDown();
    unsigned cuts = 0;
    for (; cuts < Setting("POWER_CUTS", 25) && !HasFailure(); ++cuts)
        Live();
    EXPECT_FALSE(HasFailure()) << story;
    printf("%u cuts, %u acts, %u requests refused\n", cuts, acts, refused);
    for (const auto &[source, times] : sources)
        printf("%6u %s\n", times, source.c_str());
}

} // namespace
