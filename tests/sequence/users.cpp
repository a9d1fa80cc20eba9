// Several users at once, who do not wait for each other's answers: who is kept waiting, and what stays behind them.
#include <iostream>

#include "board/host/holdings.h"
#include "file/save/save.h"
#include "frame/list.h"
#include "shared_board.h"
#include "tests/commit/scripted_fixture.h"
#include "tests/power/held_back.h"
#include "worlds.h"

namespace
{

// Lets several people ask at overlapping times and checks that they are answered in time, that
// newcomers can still work, and that the right lines are left in the configuration. A word such as
// "bert.commit@3" becomes a Step; Users::Play lets the people come, and Take starts the coroutine
// behind each request and puts it into asked, from where Watch collects the answers. Meanwhile the
// coroutines note in Person which lines must be there at the end and which must not, and
// CheckLines compares that with the running configuration. Play has to end the silence, wait for
// the answers and let trials run out before that comparison means anything.
constexpr uint32_t HOUR_MS = 60 * MINUTE_MS;

// Somebody with a session of his own.
struct Person {
    std::string name;
    uint32_t vs = 0;
    // Set for the station alone. Its lines count as committed as soon as the edit is answered,
    // without a Commit.
    bool commitsEachEdit = false;
    std::unique_ptr<board::Agent> agent; // none: at the command line
    // Empty once he has left or died; Take and Play then pass him over. It stands behind agent so
    // that it is destroyed before the agent it was made with.
    std::unique_ptr<board::Session> session;
    // A line in neither set may be there or not, and CheckLines does not ask for it. That is where
    // lines go whose fate is uncertain.
    std::set<std::string> committed, open;        // lines: they are there at the end, or they are not
    // Shared by all, since somebody else than the owner may confirm the trial. Whoever is not in
    // red counts for the board, finn too.
    static inline std::set<std::string> tried[2]; // by anybody in a trial with a name: of the board, of red
    static inline std::set<std::string> were;     // there for a while, in a trial: a rollback may bring them back

    std::string NewLine()
    {
        // One number for everybody, so no two lines are alike and CheckLines can tell them apart.
        // With 7, anna gets "port anna7" and rosa "vlan 3 10007".
        static int serial = 0;
        const std::string number = std::to_string(++serial);
        const std::string line = vs ? "vlan " + std::to_string(vs) + " 1000" + number : "port " + name + number;
        // Open from the beginning: unless an answer moves it elsewhere, it must not be there at
        // the end.
        open.insert(line);
        return line;
    }
};

using Outcome = board::Task<uint32_t>;

// The line is taken by value because the coroutine needs it after the wait, when the caller's
// temporary from NewLine has gone.
Outcome EditLine(Person &who, std::string line)
{
    const board::Reply reply = co_await who.session->Edit(line);
    if (reply.result == 0 && who.commitsEachEdit) {
        who.committed.insert(line);
        who.open.erase(line);
    }
    co_return reply.result;
}

Outcome Edit(Person &who)
{
    return EditLine(who, who.NewLine());
}

Outcome Commit(Person &who)
{
    board::Session &session = *who.session; // he may leave meanwhile
    const std::string line = who.NewLine();
    // A refused edit ends the request with its error and without a commit. The line stays in open,
    // so it must not turn up later.
    if (const uint32_t result = co_await EditLine(who, line))
        co_return result;
    const board::Reply reply = co_await session.Commit();
    if (reply.result == 0) {
        who.committed.insert(line);
        who.open.clear(); // what he has edited meanwhile may have come along
    }
    co_return reply.result;
}

// Whoever knows its name may confirm a trial, end it, or give it more time, also when its owner has gone.
constexpr char NAME[] = "work", NO_NAME[] = "";

// The name is a template argument, so that each kind of trial is a plain function that fits into
// Request::ask. This needs an array with static storage; a string literal would not do.
template <const char *name> Outcome Try(Person &who)
{
    board::Session &session = *who.session;
    const std::string line = who.NewLine();
    if (const uint32_t result = co_await EditLine(who, line))
        co_return result;
    // The 60 seconds are over within the 65 that Play lets pass before its last checks, so a trial
    // that nobody has confirmed is undone by then.
    const board::Session::CommitWish wish{.kind = 3, .trialSeconds = 60, .persist = name};
    const board::Reply reply = co_await session.Commit(wish);
    if (reply.result == 0)
        Person::were.insert(line);
    // Without a name the line stays in open and has to vanish with the trial. With one it moves to
    // tried, where anybody's Confirm finds it. If it is no longer in open, another answer or his
    // leaving has made it uncertain meanwhile, and it is not noted again.
    if (*name && reply.result == 0 && who.open.erase(line)) {
        Person::tried[who.vs == RED].insert(line);
        who.open.clear(); // what he has edited before has come along
    }
    co_return reply.result;
}

Outcome Confirm(Person &who)
{
    const board::Session::CommitWish wish{.persistId = NAME};
    const board::Reply reply = co_await who.session->Commit(wish);
    if (reply.result == 0) {
        // Moves the lines out of tried, whoever has put them there, so CheckLines expects them now
        // instead of forbidding them.
        who.committed.merge(Person::tried[who.vs == RED]);
        who.open.clear();
    }
    co_return reply.result;
}

// For requests that change nothing in the notes about lines. The callable is taken by value, as
// the coroutine may outlive the call that made it.
template <class Ask> Outcome Simply(Ask ask)
{
    board::Asker::Question question = ask();
    const board::Reply reply = co_await question;
    co_return reply.result;
}

// Bits, tested with & in Step::Does. Play asks which of them occur anywhere in the sequence and
// drops the checks that can't hold then.
constexpr unsigned HOLDS = 1;  // keeps others out until its owner goes
constexpr unsigned UNDOES = 2; // takes back what others have committed
constexpr unsigned ENDS = 4;   // its owner has no session any more

// Each name becomes a step for each person in UsersWorld. "die" and "restart" ask the board
// nothing: their coroutines return 0 at once, and Take does the work by their names. "restart" is
// without ENDS because he may go on asking afterwards.
const struct Request {
    const char *name;
    Outcome (*ask)(Person &);
    unsigned does = 0;
} REQUESTS[] = {
    {"edit", Edit},
    {"commit", Commit},
    {"trial", Try<NO_NAME>, HOLDS},
    {"abort", [](Person &p) { return Simply([&] { return p.session->Commit({.kind = 2}); }); }},
    {"try-by-name", Try<NAME>, HOLDS},
    {"confirm", Confirm},
    {"give-up", [](Person &p) { return Simply([&] { return p.session->Commit({.kind = 2, .persistId = NAME}); }); }},
    {"discard", [](Person &p) { return Simply([&] { return p.session->Discard(); }); }},
    {"validate", [](Person &p) { return Simply([&] { return p.session->Validate(); }); }},
    {"lock", [](Person &p) { return Simply([&] { return p.session->Lock(); }); }, HOLDS},
    {"unlock", [](Person &p) { return Simply([&] { return p.session->Unlock(); }); }},
    {"script-lock",
     [](Person &p) {
         // 60000 / 2 = 30000 ms, so the lock has run out within the 65 seconds that Play waits at
         // the end.
         const CFG_SCRIPT_LOCK_PARA lock{UINT16_MAX, p.session->Id(), 0, CFG_SCRIPT_LOCK_EXCLUSIVE, MINUTE_MS / 2};
         return Simply([&] { return p.session->LockForScript(lock); });
     },
     HOLDS},
    {"save", [](Person &p) { return Simply([&] { return p.session->Save("saved.cfg"); }); }},
    {"rollback", [](Person &p) { return Simply([&] { return p.session->Rollback({.commits = 1}); }); }, UNDOES},
    {"clear", [](Person &p) { return Simply([&] { return ClearPort(*p.session); }); }},
    {"reset-red", [](Person &p) { return Simply([&] { return p.session->Reset(RED); }); }, UNDOES},
    {"leave", [](Person &p) { return p.session->End(); }, ENDS},
    {"die", [](Person &) -> Outcome { co_return 0; }, ENDS},
    {"restart", [](Person &) -> Outcome { co_return 0; }}, // dies, and is back at once
};

// "rosa" configures the virtual system red, "finn" one that shares the files of the board.
const char *const PEOPLE[] = {"anna", "bert", "station", "rosa", "finn"};
// Partners take their time with what they are asked from now on. A broken program answers in the place of others, and
// asks under their sessions and numbers.
constexpr char MINUTE[] = "minute", SILENCE[] = "silence", LIES[] = "lies";

// "bert.commit@3": three messages behind the request before it.
struct Step {
    std::string who, what;
    int messages = -1; // the boards have come to rest

    explicit Step(const std::string &word)
    {
        // For "bert.commit@3" dot is 4 and at is 11: who is the first 4 characters, what the 6
        // from position 5, and messages 3. "lies@20" has no dot, so what stays empty. Without an
        // "@", at is npos and substr stops at the end of the word.
        const size_t dot = word.find('.'), at = word.find('@');
        who = word.substr(0, std::min(dot, at));
        if (dot != word.npos)
            what = word.substr(dot + 1, at - dot - 1);
        if (at != word.npos)
            messages = std::stoi(word.substr(at + 1));
    }
    // Only for a step with a request from the table; Does looks for an empty one first.
    const Request &Asks() const { return *std::ranges::find(REQUESTS, what, &Request::name); }
    bool Does(unsigned effect) const { return !what.empty() && (Asks().does & effect); }
};

class Users : public SharedBoard
{
public:
    explicit Users(const std::string &prepared)
    {
        // BOARD_PLACE has to be set in the environment. The board works on a copy, so the prepared
        // disk serves further sequences.
        folder = getenv("BOARD_PLACE") + std::string("/board");
        CopyDisk(prepared, folder);
        Start();
        // Red has to run before rosa can open her session there.
        EXPECT_TRUE(ComesToRun(RED));
        PLT_Advance(MINUTE_MS);
        // The sessions that are there before anybody comes. Play expects exactly these again when
        // everybody has left.
        atRest = Sessions();
    }
    // For Prepare, which starts the board by itself.
    Users() = default;
    void Prepare(const std::string &kind, const std::string &place)
    {
        // Has to be set before the board is made, as MoreModel reads it.
        editsLock = kind == "locking";
        SharedBoard::Prepare(place);
    }

    void Play(const Sequence &sequence)
    {
        std::vector<Step> steps;
        for (size_t n = 1; n < sequence.size(); ++n)
            steps.emplace_back(sequence[n]);
        // Everybody who asks something comes before the first step, so opening a session is not
        // disturbed by silence or by another's lock.
        for (const Step &step : steps)
            if (!step.what.empty() && !people.contains(step.who))
                Comes(step.who);
        for (const Step &step : steps)
            Take(step);
        const auto Any = [&](unsigned effect) {
            return std::ranges::any_of(steps, [&](const Step &step) { return step.Does(effect); });
        };

        EndSilence();
        // Much longer than an answer may take: Watch reports the late ones by LONGEST_S, and this
        // tells those that never come.
        EXPECT_TRUE(Watch(3 * HOUR_MS, [&] { return asked.empty(); })) << "some are never answered";
        asked.clear();
        // While somebody may hold a lock or a trial, newcomers are rightly kept out. With
        // "locking", an edit alone is enough for that.
        if (!Any(HOLDS) && sequence.front() != "locking")
            CheckNewcomers("beside them");
        for (auto &[name, person] : people)
            if (person.session)
                Leaves(person);
        // 60 + 5 seconds. Then whatever kept others out has run out, and the newcomers below have
        // to get in whatever was asked before.
        Run([] { return false; }, MINUTE_MS + 5000); // the time of a trial, or of a script's lock
        // A reset may still be going on, and the newcomers want a session in red too.
        EXPECT_TRUE(Run([] { return StateOf(RED) == CFG_VS_RUNNING; }, 2 * HOUR_MS));
        CheckNewcomers("behind them");
        EXPECT_TRUE(Run([&] { return Sessions() == atRest; }, MINUTE_MS)) << "they leave:\n" << Sessions();
        CheckLines(Any(UNDOES));
        ShutDown();
    }

private:
    void TestBody() override {}
    // The agents of bert, rosa and finn are parts of the system; perhaps each edit locks the configuration.
    std::string MoreModel() const override
    {
        return std::string("row component 1=0x80970002 2=151 4=0x80970002\n"
                           "row component 1=0x80970003 2=151 4=0x80970003\n"
                           "row component 1=0x80970004 2=151 4=0x80970004\n") +
               (editsLock ? "row extpolicy 6=qebcfg.zip 10=1 27=1" : "");
    }

    void Comes(const std::string &name)
    {
        // After a restart he finds his old entry, so the lines he committed before are still
        // checked.
        Person &person = people[name];
        person.name = name;
        person.vs = name == "rosa" ? RED : name == "finn" ? SHARED : 0;
        person.commitsEachEdit = name == "station";
        if (name != "anna")
            person.agent = std::make_unique<board::Agent>(name == "station" ? PLT_TYPE_SNMP : PLT_TYPE_NETCONF,
                                                          name == "station" ? 1
                                                          : name == "bert"  ? 2
                                                          : name == "rosa"  ? 3
                                                                            : 4);
        person.session = std::make_unique<board::Session>(person.agent ? *person.agent : Host().Line());
        EXPECT_EQ(Wait(person.session->Open({.vs = person.vs, .user = name, .userGroup = 1})), 0u);
        // The same flag tells the session to commit each edit and EditLine to count it as
        // committed.
        EXPECT_EQ(Ask(person.session->Begin(person.commitsEachEdit)).result, 0u);
    }

    void Take(const Step &step)
    {
        // A minute ends the silence first, so it passes with partners that answer again.
        if (step.who == MINUTE)
            EndSilence();
        if (step.messages < 0)
            Watch(step.who == MINUTE ? MINUTE_MS : 0, [] { return false; });
        // Lets just so many messages through and stops earlier if there are no more. The next
        // request thus meets the one before it half done.
        for (int n = 0; n < step.messages && PLT_Step(); ++n)
            ;
        // Holds back only messages of these four types. A second silence during the first changes
        // nothing.
        if (step.who == SILENCE && !silence)
            silence.emplace([](const DMS_MSG &message) {
                constexpr uint8_t WORK[] = {CFG_CFGI_PRE_COMMIT, CFG_CFGI_COMMIT, CFG_CFGI_SAVE, CFG_CFGI_ACTION};
                return std::ranges::count(WORK, message.ucMsgType) != 0;
            });
        if (step.who == LIES)
            TellLies();
        if (step.what.empty())
            return;
        Person &person = people[step.who];
        // He has left or died, or his system did not run when he wanted to come back.
        if (!person.session)
            return;
        std::cout << "-- " << step.who << " asks: " << step.what << std::endl;
        const bool dies = step.what == "die" || step.what == "restart";
        // His unanswered requests are dropped before his session goes. Nobody will learn how they
        // ended, so his open lines are no longer forbidden.
        if ((dies || step.Does(ENDS)) && std::erase_if(asked, [&](const Asked &one) { return one.who == &person; }))
            person.open.clear(); // what he does not wait for may come or not
        // Has to come before the session is moved away, since the request needs it.
        asked.push_back({&person, step.what, PLT_NowMs(), step.Asks().ask(person)});
        // The end of the session is still under way, so the object has to live on.
        if (step.Does(ENDS))
            gone.push_back(std::move(person.session));
        // "die" has ENDS too, so its session was just put there; it is destroyed at once, without
        // End.
        if (step.what == "die")
            gone.pop_back();
        // The session first, then the agent it was made with.
        if (dies)
            person.session.reset(), person.agent.reset();
        // If his system does not run at this moment, for example during a reset, he stays away.
        if (step.what == "restart" && StateOf(person.vs) == CFG_VS_RUNNING)
            Comes(step.who);
    }

    void EndSilence()
    {
        if (!silence)
            return;
        // Another 5 seconds pass before the held messages are released. LONGEST_S allows for them.
        Watch(SILENCE_S * 1000, [] { return false; });
        silence->Release();
        silence.reset();
    }

    void TellLies()
    {
        constexpr uint8_t TYPES[] = {CFG_CFGI_EDIT_CONFIG,    CFG_CFGI_QUERY_DATA, CFG_CFGI_ACTION,
                                     CFG_CFGI_DELETE_SESSION, CFG_CFGI_DISCARD,    CFG_CFGI_COMMIT,
                                     CFG_CFGI_PRE_COMMIT,     CFG_CFGI_SAVE,       CFG_CFGI_GET_DIFF,
                                     CFG_CFGI_LOC_VERIFY,     CFG_CFGI_DELETE_CKP, CFG_CFGI_TEST};
        board::Agent liar(PLT_TYPE_NETCONF, 9);
        // Session and number of each request that is being waited for at this moment. A set, so
        // that a pair found in several queues is used once.
        std::set<std::pair<uint16_t, uint32_t>> waiting;
        for (uint16_t id = 0; id < Local()->QueueNum; ++id)
            for (const CFG_WAIT_MSG_BUF &one : ListOf<CFG_WAIT_MSG_BUF>(Local()->pstWaitQueue[id].stMsgList))
                waiting.emplace(one.usSessionId, one.uiTransNo);
        for (const auto &[name, person] : people) // and of himself, what they have not asked yet
            if (person.session)
                waiting.emplace(person.session->Id(), liar.NextTransNo());
        // For each pair 12 types in 3 phases, which makes 36 messages. The last phase reports a
        // failed commit, the others success.
        for (const auto &[session, transNo] : waiting)
            for (const uint8_t type : TYPES)
                for (const uint8_t phase :
                     {CFG_MSGTRANS_TYPE_ORG_REQ, CFG_MSGTRANS_TYPE_MID_RSP, CFG_MSGTRANS_TYPE_TER_RSP})
                    board::Writer(liar.Id(), type, session, transNo)
                        .Result(phase == CFG_MSGTRANS_TYPE_TER_RSP ? CFG_ERR_COMMIT_FAILED : CFG_OK)
                        .Set(offsetof(CFG_CFGI_MSG_HDR, usTransType), phase)
                        .SendTo(PLT_CFG_PID);
        // They are all handled before the next step, and while the liar still exists.
        Watch(0, [] { return false; });
    }

    // Until something is so, which is asked each second. Notes the answers.
    bool Watch(uint32_t ms, const std::function<bool()> &isSo)
    {
        return Run(
            [&] {
                // Answers are collected before isSo is asked, so Play's wait for an empty asked
                // sees those that have just come.
                std::erase_if(asked, [&](Asked &one) {
                    if (!one.answer.Done())
                        return false;
                    const uint64_t seconds = (PLT_NowMs() - one.since) / 1000;
                    std::cout << "   " << one.who->name << "'s " << one.what << ": " << std::hex << one.answer.Value()
                              << std::dec << " after " << seconds << " s" << std::endl;
                    EXPECT_LE(seconds, LONGEST_S) << one.who->name << "'s " << one.what;
                    return true;
                });
                return isSo();
            },
            ms);
    }

    void Leaves(Person &person)
    {
        const uint64_t since = PLT_NowMs();
        const uint32_t result = Wait(person.session->End(), HOUR_MS);
        // A virtual system may have lost the session already, so this answer is accepted there. On
        // the board itself the end has to succeed.
        const bool hasGone = result == CFG_ERR_SESSION_IS_NOT_EXIST;
        EXPECT_TRUE(result == 0 || (hasGone && person.vs)) << person.name << " cannot leave: " << result;
        EXPECT_LE((PLT_NowMs() - since) / 1000, LONGEST_S) << person.name << " leaves";
    }

    void CheckNewcomers(const std::string &when)
    {
        for (const uint32_t vs : {0u, RED, SHARED}) {
            // Not one of people, so CheckLines does not ask for the newcomer's lines.
            Person person{.name = "newcomer", .vs = vs};
            person.session = std::make_unique<board::Session>(Agent());
            const uint64_t since = PLT_NowMs();
            EXPECT_EQ(Wait(person.session->Open({.vs = vs, .user = "newcomer"}), MINUTE_MS), 0u) << when;
            EXPECT_EQ(Ask(person.session->Begin(), MINUTE_MS).result, 0u) << when;
            EXPECT_EQ(Wait(Commit(person), 2 * MINUTE_MS), 0u) << when << ", in system " << vs;
            // Opening, beginning, edit and commit together. The longer limits above only keep a
            // hanging request from stopping the test.
            EXPECT_LE(PLT_NowMs() - since, 5000u) << when << ", in system " << vs;
            EXPECT_EQ(Wait(person.session->End(), MINUTE_MS), 0u) << when;
        }
    }

    void CheckLines(bool someAreUndone)
    {
        // The line breaks around a line make it match as a whole: "port anna1" is not found in
        // "port anna12". The one in front is for the first line of the text.
        const std::string now = "\n" + Running();
        const auto IsThere = [&](const std::string &line) { return now.find("\n" + line + "\n") != now.npos; };
        for (const auto &[name, person] : people) {
            for (const std::string &line : person.committed)
                EXPECT_TRUE(someAreUndone || IsThere(line)) << line << " was committed";
            // An open line may be there only if something was undone and the line had been in a
            // trial, as a rollback can bring that state back.
            for (const std::string &line : person.open)
                EXPECT_FALSE(IsThere(line) && !(someAreUndone && Person::were.contains(line)))
                    << line << " was not committed";
        }
        // What Confirm has not moved away from here was never confirmed and has to be gone.
        for (const auto &lines : Person::tried)
            for (const std::string &line : lines)
                EXPECT_FALSE(!someAreUndone && IsThere(line)) << line << " was only tried";
    }

    static std::string Sessions()
    {
        std::istringstream in(board::Holdings());
        std::string sessions;
        for (std::string line; std::getline(in, line);)
            if (line.find("session ") != line.npos)
                sessions += line + "\n";
        return sessions;
    }

    // 62 + 5 = 67 seconds. Watch cuts fractions off, so 67.9 still passes.
    static constexpr uint64_t SILENCE_S = 5, LONGEST_S = 62 + SILENCE_S;
    struct Asked {
        // Points into people, a map, whose entries keep their place when others come.
        const Person *who;
        std::string what;
        uint64_t since;
        Outcome answer;
    };
    std::map<std::string, Person> people;
    // Declared behind people, so these sessions are destroyed before the agents there.
    std::vector<std::unique_ptr<board::Session>> gone; // until they are answered
    std::list<Asked> asked;
    std::optional<HeldBack> silence;
    std::string atRest;
    bool editsLock = false;
};

bool MakesSense(const Sequence &sequence)
{
    // Needs a beginning and a step. A beginning has no dot, so it reads as a step without a
    // request.
    const Step last(sequence.back()), before(sequence[sequence.size() - 2]);
    // Silence may open a sequence but not follow itself. The others have to stand directly behind
    // a request: "free lies@3" is refused, "free bert.commit lies@3" passes.
    if (last.what.empty()) // they need somebody who has asked, or will ask
        return last.who == SILENCE ? before.who != SILENCE : sequence.size() > 2 && !before.what.empty();
    // The messages are counted from the request directly before, so there has to be one.
    if (last.messages >= 0 && before.what.empty())
        return false;
    if (last.who == "anna" && (last.what == "die" || last.what == "restart"))
        return false; // the command line lives as long as the board
    // Whoever has left or died asks nothing more; "restart" is not among these.
    for (size_t n = 1; n + 1 < sequence.size(); ++n)
        if (const Step step(sequence[n]); step.who == last.who && step.Does(ENDS))
            return false;
    return true;
}

} // namespace

World UsersWorld()
{
    World world{.beginnings = {"free", "locking"},
                .steps = {MINUTE, SILENCE, LIES + std::string("@3"), LIES + std::string("@20")},
                .makesSense = MakesSense};
    world.pairs = 100, world.longer = 40;
    // 5 people, 19 requests and 3 moments make 285 steps beside the 4 above: at rest, or after 3
    // or 20 messages.
    for (const std::string who : PEOPLE)
        for (const Request &request : REQUESTS)
            for (const char *when : {"", "@3", "@20"})
                world.steps.push_back(who + "." + request.name + when);
    world.prepare = [](const std::string &kind, const std::string &folder) { Users().Prepare(kind, folder); };
    world.play = [](const Sequence &sequence, const std::string &prepared) { Users(prepared).Play(sequence); };
    return world;
}
