/*
 * Plays sequences in forked processes and reports those that fail, cut down to few steps. TryAll
 * picks the sequences, from a usual mix or from the SEQUENCES variable, and hands them in batches
 * to one Explorer. That prepares a folder for a beginning, forks a player for each sequence and
 * reads what it said once it has ended. A fault goes through Shortest, and its steps then keep
 * later sequences that contain them from being played. Known faults have to be played first, since
 * they fill that same list.
 */
#include "runner.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <numeric>
#include <random>
#include <set>
#include <sstream>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace
{

#ifdef __SANITIZE_ADDRESS__
constexpr size_t SHARE = 20; // they take long there, and single steps begin in one way only
#else
constexpr size_t SHARE = 1;
#endif
// A batch is played whole before its faults can filter what comes behind it, so a larger BATCH
// means more runs that meet a fault already found.
constexpr size_t AT_ONCE = 4, BATCH = 100, MOST_FAULTS = 10;
constexpr unsigned LONGEST_RUN_S = 180; // on a busy machine

std::string Line(const Sequence &sequence)
{
    std::string line;
    for (const std::string &word : sequence)
        line += (line.empty() ? "" : " ") + word;
    return line;
}

// Whether the one has the steps of the other in the same order, whatever they begin with.
bool Contains(const Sequence &sequence, const Sequence &part)
{
    // Both need at least their beginning, which is skipped. Taking the earliest match is enough:
    // "pair a b c" contains "pair a c", as next moves on at a, stays at b and reaches the end at
    // c.
    auto next = part.begin() + 1;
    for (auto word = sequence.begin() + 1; word != sequence.end() && next != part.end(); ++word)
        next += *word == *next;
    return next == part.end();
}

struct Fault {
    Sequence sequence;
    std::string said;
};

class Explorer
{
public:
    // The world is kept by reference and has to outlive this. mkdtemp writes over the X's, so it
    // needs a string that can be changed.
    explicit Explorer(const World &world) : world(world)
    {
        std::string name = "/dev/shm/sqXXXXXX";
        place = mkdtemp(name.data());
    }
    // Players leave by _exit and do not come here; otherwise the first to end would take the
    // folder from the others.
    ~Explorer() { fs::remove_all(place); }

    // Those that fail, in their order.
    std::vector<Fault> Play(const std::vector<Sequence> &sequences)
    {
        // Keyed by the place in sequences, because players end in any order. Shortest relies on
        // having the earliest fault in front.
        std::map<size_t, Fault> faults;
        std::map<pid_t, size_t> players;
        for (size_t next = 0; next < sequences.size() || !players.empty();) {
            if (next < sequences.size() && players.size() < AT_ONCE) {
                // Has to come before the fork: the folder is then there for later players with
                // that beginning, and no two of them make it at once.
                Prepare(sequences[next].front());
                players[Fork(std::to_string(next),
                             [&] { world.play(sequences[next], Prepared(sequences[next].front())); })] = next;
                ++next;
                continue;
            }
            // Reached with AT_ONCE players running or nothing left to start. wait takes any child,
            // so there may be none here but the players; Prepare has already waited for its own.
            int status = 0;
            const size_t ended = players.extract(wait(&status)).mapped();
            // Called for a good run, too, as it also removes the folder of the run.
            std::string said = Ended(std::to_string(ended), status);
            if (status)
                faults[ended] = {sequences[ended], std::move(said)};
        }
        std::vector<Fault> some;
        for (auto &[number, fault] : faults)
            some.push_back(std::move(fault));
        return some;
    }

    // The same fault, or another one, in as few steps as show one.
    Fault Shortest(Fault fault)
    {
        // Six steps begin with part = min(7, 3) = 3: steps 1 to 3 are left out, then 4 to 6. If
        // one of these fails, three steps remain and part becomes 1; if none does, part is halved
        // to 1. Each round drops steps or halves part, until leaving out single steps shows
        // nothing more.
        for (size_t part = fault.sequence.size();;) { // of the steps is left out; first much of a long one
            part = std::max<size_t>(std::min(part, (fault.sequence.size() - 1) / 2), 1);
            std::vector<Sequence> shorter;
            for (size_t left = 1; left < fault.sequence.size() && fault.sequence.size() > 2; left += part) {
                Sequence one = fault.sequence;
                const auto from = one.begin() + static_cast<ptrdiff_t>(left);
                // The last piece may be shorter: with five steps and part 2, the third piece
                // begins at step 5 and takes just that.
                one.erase(from, from + std::min(static_cast<ptrdiff_t>(part), one.end() - from));
                if (MakesSense(one))
                    shorter.push_back(one);
            }
            std::vector<Fault> faults = Play(shorter);
            if (!faults.empty())
                fault = std::move(faults.front());
            else if (part == 1)
                return fault;
            else
                part /= 2;
        }
    }

    // A choice of the sequences with so many steps: all of them, in any order, or as many as are asked for.
    std::vector<Sequence> Some(size_t steps, size_t most, unsigned seed) const
    {
        constexpr uint64_t WORTH_A_LIST = 1000000;
        const uint64_t kinds = world.steps.size();
        // Beginnings times kinds to the power of steps, bounded before each product so that it
        // stays within 64 bits. With one beginning and 61 kinds, two steps make 3721 and get a
        // list; five make 844596301 and are drawn at random.
        uint64_t all = world.beginnings.size();
        for (size_t step = 0; step < steps; ++step)
            all = std::min(all, UINT64_MAX / kinds) * kinds;
        const bool isList = all <= WORTH_A_LIST;
        std::mt19937_64 random(seed);
        std::vector<uint64_t> numbers(isList ? all : WORTH_A_LIST / steps);
        std::iota(numbers.begin(), numbers.end(), 0);
        if (isList)
            std::shuffle(numbers.begin(), numbers.end(), random);
        else
            std::generate(numbers.begin(), numbers.end(), [&] { return random() % all; });
        std::vector<Sequence> some;
        for (auto next = numbers.begin(); next != numbers.end() && some.size() < most; ++next) {
            // Read digit by digit, the lowest for the beginning. With 2 beginnings and 3 kinds, 11
            // gives beginning 1 and leaves 5, which gives step 2 and leaves 1, which gives step 1,
            // counted from 0.
            uint64_t number = *next;
            Sequence sequence{world.beginnings[number % world.beginnings.size()]};
            number /= world.beginnings.size();
            for (size_t step = 0; step < steps; ++step, number /= kinds) {
                // In a list, zero is a digit like the others and means the first step. A drawn
                // number that has run out would fill the rest with that step.
                if (!number && !isList) // a long one has more steps than a number holds
                    number = random();
                sequence.push_back(world.steps[number % kinds]);
            }
            if (MakesSense(sequence))
                some.push_back(std::move(sequence));
        }
        return some;
    }

private:
    std::string Prepared(const std::string &beginning) const { return place + "/" + beginning; }

    // Each step has to tell something behind those before it.
    bool MakesSense(const Sequence &sequence) const
    {
        // The world judges the last step of what it gets, so each shorter part is asked about as
        // well. Leaving out a step can make a later one pointless.
        for (size_t length = 2; length <= sequence.size(); ++length)
            if (!world.makesSense({sequence.begin(), sequence.begin() + static_cast<ptrdiff_t>(length)}))
                return false;
        return true;
    }

    // Done once for a beginning, and in a child, so that what it leaves in memory does not reach
    // the players. It waits for that very child, as a plain wait could swallow the end of a
    // player.
    void Prepare(const std::string &beginning)
    {
        if (fs::exists(Prepared(beginning)))
            return;
        int status = 0;
        const pid_t player = Fork("new", [&] { world.prepare(beginning, Prepared(beginning)); });
        waitpid(player, &status, 0);
        const std::string said = Ended("new", status);
        if (status)
            throw std::runtime_error("no " + beginning + " to begin with: " + said);
    }

    // What it makes lies in a folder of its own, and what it says, too.
    pid_t Fork(const std::string &name, const std::function<void()> &work)
    {
        const std::string own = place + "/" + name + ".run";
        fs::create_directory(own);
        // What is still buffered would be copied by the fork and appear in the child's output,
        // too.
        std::cout << std::flush;
        const pid_t player = fork();
        if (player)
            return player;
        alarm(LONGEST_RUN_S);
        setenv("BOARD_PLACE", own.c_str(), 1);
        const int said = open((own + "/said").c_str(), O_CREAT | O_WRONLY | O_APPEND, 0600);
        dup2(said, STDOUT_FILENO);
        dup2(said, STDERR_FILENO);
        try {
            work();
        } catch (const std::exception &exception) { // it must not end what belongs to the first process
            ADD_FAILURE() << exception.what();
        }
        // _exit does not flush, so it is done by hand. Returning instead would let the child go on
        // in the loop of Play as a second parent.
        std::cout << std::flush;
        fflush(nullptr);
        _exit(testing::Test::HasFailure());
    }
    std::string Ended(const std::string &name, int status)
    {
        // The child must have been waited for. Its folder goes, because the next Play counts from
        // 0 again and needs the same names.
        const std::string own = place + "/" + name + ".run";
        std::ifstream in(own + "/said");
        std::string said{std::istreambuf_iterator<char>(in), {}};
        if (WIFSIGNALED(status))
            said += WTERMSIG(status) == SIGALRM ? "it does not end\n" : strsignal(WTERMSIG(status)) + std::string("\n");
        fs::remove_all(own);
        return said;
    }

    const World &world;
    std::string place;
};

} // namespace

Sequence Words(const std::string &line)
{
    std::istringstream in(line);
    return {std::istream_iterator<std::string>(in), {}};
}

void TryAll(const World &world, const std::vector<KnownFault> &known)
{
    Explorer explorer(world);
    // Words that begin with no digit are one sequence to play. Otherwise they are steps, seconds,
    // seed, and words that have to occur: "4 60 7 anna.abort" plays sequences of four steps with
    // anna.abort among them, for 60 seconds, chosen by seed 7.
    const char *wish = getenv("SEQUENCES");
    const Sequence words = Words(wish ? wish : "");
    if (!words.empty() && !isdigit(words.front()[0])) {
        for (const Fault &fault : explorer.Play({words}))
            ADD_FAILURE() << fault.said;
        return;
    }

    std::vector<Sequence> sequences, faults;
    auto end = std::chrono::steady_clock::time_point::max();
    if (words.empty()) {
        constexpr unsigned SEED = 1;
        sequences = explorer.Some(1, world.triesSingles ? SIZE_MAX : 0, SEED);
        std::set<Sequence> steps, pairs; // each with one beginning
        if (SHARE > 1)
            std::erase_if(sequences, [&](const Sequence &one) { return !steps.insert({one[1]}).second; });
        for (const Sequence &pair : explorer.Some(2, SIZE_MAX, SEED))
            if (pairs.size() < world.pairs / SHARE && pairs.insert({pair.begin() + 1, pair.end()}).second)
                sequences.push_back(pair);
        for (const size_t steps : world.lengths)
            std::ranges::move(explorer.Some(steps, world.longer / SHARE, SEED), std::back_inserter(sequences));
        std::ranges::transform(world.again, std::back_inserter(sequences), Words);
    } else {
        const auto Number = [&](size_t at, int otherwise) {
            return words.size() > at ? std::stoi(words[at]) : otherwise;
        };
        sequences = explorer.Some(Number(0, 0), SIZE_MAX, Number(2, 1));
        for (size_t at = 3; at < words.size(); ++at)
            std::erase_if(sequences, [&](const Sequence &one) { return !std::ranges::count(one, words[at]); });
        // Looked at between batches, so a batch that has begun is played and its faults are
        // shortened even beyond that time.
        end = std::chrono::steady_clock::now() + std::chrono::seconds(Number(1, 600));
    }

    // Told at the end: a failure that this process has noted would count for those that it starts.
    std::string told;
    std::vector<Sequence> still;
    for (const KnownFault &fault : known)
        still.push_back(Words(fault.sequence));
    for (const Fault &fault : explorer.Play(still))
        faults.push_back(fault.sequence);
    for (const KnownFault &fault : known)
        if (!std::ranges::count(faults, Words(fault.sequence)))
            told += std::string(fault.sequence) + " holds now. Take it out of the known faults: " + fault.cause + "\n";

    size_t played = 0;
    const size_t most = faults.size() + MOST_FAULTS;
    const auto IsNew = [&](const Sequence &sequence) {
        return std::ranges::none_of(faults, [&](const Sequence &part) { return Contains(sequence, part); });
    };
    for (auto next = sequences.begin();
         next != sequences.end() && faults.size() < most && std::chrono::steady_clock::now() < end;) {
        std::vector<Sequence> batch;
        for (; next != sequences.end() && batch.size() < BATCH; ++next)
            if (IsNew(*next))
                batch.push_back(*next);
        played += batch.size();
        for (Fault &fault : explorer.Play(batch)) {
            // Asked once more, because a fault shortened a moment ago may already cover others of
            // the same batch.
            if (!IsNew(fault.sequence))
                continue;
            const Fault shortest = explorer.Shortest(std::move(fault));
            faults.push_back(shortest.sequence);
            const std::string line = Line(shortest.sequence);
            told += "\n" + line + "\n" + shortest.said + "Again: SEQUENCES=\"" + line + "\"\n";
        }
    }
    std::cout << played << " sequences\n";
    if (!told.empty())
        ADD_FAILURE() << told;
}
