// Two people who ask at the same moment. What must come of it needs no model: the board itself shows what each order of
// the two requests gives. Both at once must give what one order gives, or one of them alone when the other one was
// refused: the answers, what runs, the saved files, the checkpoints, and the next start. Nobody waits for ever, is locked
// out, or leaves a session behind.
//
//   SEQUENCES="cfg commit save"         all moments of these two
//   SEQUENCES="cfg commit save 2@16"    the first one comes 16 messages behind the second one
//   SEQUENCES="cfg commit save 1#7"     the partner who gets the 7th request of the first one is slow with it
//
// Where there are no virtual systems a thread ends each save, and the other one comes beside that. The power fails then,
// too, and a start gives what an order gives that has all answered requests.
//
//   SEQUENCES="plain commit save 2!3"   the save's thread waits before its 3rd step until the other one is served
#include <iostream>
#include <random>
#include <sstream>

#include "board/console/consoles.h"
#include "board/host/holdings.h"
#include "board/language/configuration_file.h"
#include "file/save/own_save.h"
#include "file/startup/point_base.h"
#include "held_save.h"
#include "platform/messaging/loop.h"
#include "platform/system/task.h"
#include "query/action.h"
#include "shared_board.h"
#include "tests/power/held_back.h"
#include "worlds.h"

namespace fs = std::filesystem;

namespace
{

constexpr uint32_t LONGEST_MS = 3 * MINUTE_MS;
constexpr uint32_t DUE_MINUTES = 45; // within which the board saves by itself
constexpr char PLAIN[] = "plain";    // the product without virtual systems, on which a thread ends each save

using Result = board::Task<uint32_t>;

template <class Ask> Result Simply(Ask ask)
{
    board::Asker::Question question = ask();
    const board::Reply reply = co_await question;
    co_return reply.result;
}

Result EditInOneStage(board::Session &session)
{
    const board::Reply reply = co_await session.Edit("port single");
    co_return reply.result;
}

Result ChooseNothing(board::Session &session)
{
    static constexpr uint8_t FLAGS[2]{};
    return Simply([&] { return session.Act(CFG_ACTION_RESET_STARTUP, FLAGS, 2); });
}

Result ResetRed(board::Session &session)
{
    return Simply([&] { return session.Reset(RED); });
}

const struct Request {
    std::string name, where = "";                       // a virtual system; "" is the board itself
    std::string edit = "", line = "";                   // typed before, and then; '#' is 1 or 2
    Result (*ask)(board::Session &) = nullptr;          // or a program asks
    bool goesOn = false;                                // the answer says only that it has begun
    bool IsDue() const { return line.empty() && !ask; } // nobody asks: the board does it by itself
    bool IsSave() const { return line.starts_with("save "); }
    bool NeedsSystems() const { return !where.empty() || goesOn || edit.find("vscontainer") != edit.npos; }
} REQUESTS[] = {
    {"commit", "", "port new#", "commit"},
    {"commit:same", "", "port same mtu 200#", "commit"},
    {"red.commit", "red", "vlan 3 10#", "commit"},
    {"shared.commit", "shared", "vlan 5 10#", "commit"},
    {"delete", "", "undo port more", "commit"},
    {"edit", "", "", "", EditInOneStage},
    {"save", "", "", "save qebcfg.zip"},
    {"save:new.cfg", "", "", "save new.cfg"},
    {"save:new.dat", "", "", "save new.dat"},
    {"save:all", "", "", "save all"},
    {"red.save", "red", "", "save red.cfg"},
    {"red.save:new", "red", "", "save rednew.cfg"},
    {"choose:old.cfg", "", "", "startup old.cfg"},
    {"choose:old.zip", "", "", "startup old.zip"},
    {"choose:old.dat", "", "", "startup old.dat"},
    {"choose:old.db", "", "", "startup old.db"},
    {"choose:main", "", "", "startup qebcfg.zip"},
    {"choose:none", "", "", "", ChooseNothing},
    {"red.choose", "red", "", "startup redold.cfg"},
    {"back", "", "", "rollback last 1"},
    {"back:file", "", "", "rollback file old.cfg"},
    {"red.back", "red", "", "rollback last 1"},
    {"red.history", "red", "", "display history"},
    {"label", "", "port labelled", "commit label silver"},
    {"unlabel", "", "", "delete label golden"},
    {"forget", "", "", "delete checkpoints 1"},
    {"trial", "", "port tried#", "commit trial 60"},
    {"red.trial", "red", "vlan 3 20#", "commit trial 60"},
    {"confirm", "", "", "commit"},
    {"abort", "", "", "commit abort"},
    {"create", "", "vscontainer 4 mode 1 name blue state 1", "commit"},
    {"drop", "", "undo vscontainer 3", "commit"},
    {"drop:shared", "", "undo vscontainer 5", "commit"},
    {"stop", "", "vscontainer 3 state 2", "commit"},
    {"reset", "", "", "", ResetRed, true},
    {"due", "", "", "", nullptr, true},
};

const Request *Find(const std::string &name)
{
    const auto found = std::ranges::find(REQUESTS, name, &Request::name);
    return found == std::end(REQUESTS) ? nullptr : found;
}

// Handles one message. A worker that has something to do is waited for; false: there is nothing more.
bool StepOne()
{
    while (!PLT_Step()) {
        if (messaging::process.busyWorkers == 0 && messaging::NothingWaits())
            return PLT_Step();
        usleep(100);
    }
    return true;
}

// How the two come. "": nobody; "1", "2": alone; "12", "21": one after the other; "1@3", "1#7", "1!2": the first one
// first, and the other one while it is at work.
struct Order {
    std::string text;

    bool IsOverlap() const { return text.size() > 2; }
    bool IsNatural() const { return text[1] == '@'; } // no partner is slow
    bool IsBesideThread() const { return text[1] == '!'; }
    int First() const { return text[0] - '1'; }
    unsigned Number() const { return static_cast<unsigned>(std::stoul(text.substr(2))); }
};

// What has come of it.
struct Outcome {
    std::map<std::string, std::string> seen, files;
    bool isRefused[2]{};
    bool wasOver = false;                // the first one was answered before the other one came
    unsigned requests = 0, messages = 0; // of who went first
    unsigned steps = 0;                  // of his save's thread
    std::string startInMidst;            // behind a power cut before that thread was done
    bool wasSecondServed = false;        // by then
};

// One life of the board, in which both ask.
class Life : public WithVirtualSystems<BoardScenario>
{
public:
    Life() = default;
    Life(const Sequence &pair, const std::string &prepared) : beginning(pair[0])
    {
        people[0].request = Find(pair[1]), people[1].request = Find(pair[2]);
        people[0].name = "anna", people[1].name = "bert";
        folder = getenv("BOARD_PLACE") + std::string("/board");
        std::filesystem::remove_all(folder);
        CopyDisk(prepared, folder);
    }

    void Prepare(const std::string &kind, const std::string &place)
    {
        const bool isPlain = kind.starts_with(PLAIN);
        if (isPlain)
            models.clear();
        SetUp();
        PLT_SetLoad(10, 10, 4, 1000, 100000); // else the board is too busy to save by itself
        if (!isPlain) {
            EXPECT_EQ(Create(RED, "red"), 0u);
            EXPECT_EQ(Configure(0, {"vscontainer 5 name shared state 1"}), 0u);
            EXPECT_EQ(Configure(RED, {"vlan 3 1"}), 0u);
            EXPECT_EQ(SaveForNextStart(RED, "redold.cfg"), 0u);
            EXPECT_EQ(Configure(RED, {"vlan 3 2"}), 0u);
            EXPECT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
        }
        EXPECT_EQ(Configure(0, {"port base"}), 0u);
        for (const char *old : {"old.cfg", "old.zip", "old.dat", "old.db"}) {
            EXPECT_EQ(SaveForNextStart(0, old), 0u);
        }
        EXPECT_EQ(Configure(0, {"port first"}), 0u);
        EXPECT_EQ(SaveForNextStart(0, "first.cfg"), 0u);
        {
            User user(*this);
            EXPECT_EQ(user.Edit("port more"), 0u);
            EXPECT_EQ(user.Commit({.label = "golden"}), 0u);
            user.End();
        }
        if (kind.starts_with("saving")) {
            EXPECT_EQ(Configure(0, {"autosave 0 interval 30 cpu 100 cyclic 1"}), 0u);
        }
        EXPECT_EQ(SaveForNextStart(0, kind == "dat" ? CFG_USUAL_STARTUP : "qebcfg.zip"), 0u);
        EXPECT_EQ(Configure(0, {"port unsaved"}), 0u);
        if (!isPlain) {
            EXPECT_EQ(Configure(RED, {"vlan 3 5"}), 0u);
        }
        if (kind.ends_with("older")) {
            EXPECT_EQ(SaveForNextStart(0, "qebcfg.zip"), 0u);
        } else if (IsChosen(kind)) {
            EXPECT_EQ(SaveForNextStart(0, "newer.cfg"), 0u);
        }
        Pass(2000);
        ShutDown();
        if (kind.ends_with("text"))
            LoseDatabases();
        fs::rename(folder, place);
    }

    Outcome Play(const Order &order)
    {
        Begin();
        PLT_SetLoad(10, 10, 4, 1000, 100000);
        Seat carl;
        Open(carl, "carl", "");
        if (beginning.ends_with("older")) // a start would take it, so it is chosen now
            Type(carl, {"startup first.cfg"});
        if (IsChosen(beginning)) // the file into which the others save
            Type(carl, {"startup qebcfg.zip"});
        if (beginning.ends_with("trial"))
            Type(carl, {"port risky", "commit trial 120"});
        for (Person &person : people)
            Come(person);
        const bool isDue = people[0].request->IsDue() || people[1].request->IsDue();
        if (isDue) // there is something to save; the first commit behind a choice is saved at once
            Type(carl, {"port due", "commit"}), Pass(MINUTE_MS), Type(carl, {"port overdue", "commit"});

        if (order.IsOverlap())
            order.IsBesideThread() ? OverlapThread(order) : Overlap(order);
        else
            for (const char who : order.text)
                DoAlone(people[who - '1'], who == order.text[0]);
        if (isDue)
            Pass(DUE_MINUTES * MINUTE_MS);
        Look();
        const std::string cut = folder + ".cut", settled = folder + ".settled", midst = folder + MIDST;
        CopyDisk(folder, cut);
        for (Seat *seat : {&people[0].seat, &people[1].seat, &carl})
            HangUp(*seat);
        for (Person &person : people)
            if (person.session)
                Wait(person.session->End(), MINUTE_MS);
        Pass(150000); // a trial ends
        outcome.seen["sessions left"] = Sessions();
        CopyDisk(folder, settled);
        CheckNewcomer();
        End();
        outcome.seen["the start behind a power cut"] = StartFrom(cut);
        outcome.seen["a start minutes later"] = StartFrom(settled);
        if (fs::exists(midst))
            outcome.startInMidst = StartFrom(midst);
        return std::move(outcome);
    }

private:
    void TestBody() override {}
    static constexpr char MIDST[] = ".midst";
    static bool IsChosen(const std::string &kind) { return kind.find("chosen") != kind.npos; }

    struct Seat { // at a console
        board::Console *console = nullptr;
        int pending = 0;
        bool isRefused = false;
        std::string said;
    };
    struct Person {
        const Request *request = nullptr;
        std::string name;
        Seat seat;
        std::unique_ptr<board::Session> session; // of a program
        std::optional<Result> answer;

        bool IsDone() { return request->IsDue() || (answer ? answer->Done() : !seat.pending); }
        bool IsRefused() { return answer ? answer->Value() != 0 : seat.isRefused; }
    };

    // ---- The board

    void Begin()
    {
        Start();
        consoles = std::make_unique<board::Consoles>(
            Host().Line(), [this] { return Host().IsReady(); }, true);
        EXPECT_TRUE(Run([&] { return consoles->IsReady(); }, MINUTE_MS));
        EXPECT_TRUE(ComesToRun(RED) || StateOf(RED) != CFG_VS_RUNNING);
    }
    void End()
    {
        consoles.reset();
        ShutDown();
    }
    std::string StartFrom(const std::string &disk)
    {
        PutDiskBack(disk, folder);
        Begin();
        std::string text = Running();
        End();
        return text;
    }
    void Pass(uint32_t ms)
    {
        Run([] { return false; }, ms);
    }

    // ---- People

    void Open(Seat &seat, const std::string &name, const std::string &where)
    {
        seat.console = &consoles->Open({.name = name, .isAtTerminal = true, .folder = "/"},
                                       [&seat](board::Packet kind, std::string_view text) {
                                           if (kind == board::Packet::TEXT)
                                               seat.said += text;
                                           else if (kind == board::Packet::LEAVE)
                                               seat.console = nullptr, seat.pending = 0;
                                           else if (kind == board::Packet::PROMPT && seat.pending)
                                               --seat.pending, seat.isRefused = seat.console->HasFailed();
                                       });
        Pass(0);
        if (!where.empty())
            Type(seat, {"enter " + where});
    }
    static void BeginToType(Seat &seat, const std::string &line)
    {
        seat.said.clear();
        ++seat.pending;
        seat.console->Take(line);
    }
    void Type(Seat &seat, const std::vector<std::string> &lines)
    {
        for (const std::string &line : lines) {
            BeginToType(seat, line);
            EXPECT_TRUE(Run([&] { return !seat.pending; }, LONGEST_MS)) << line << " is never answered";
        }
    }
    void HangUp(Seat &seat)
    {
        if (seat.console)
            seat.console->HangUp();
        EXPECT_TRUE(Run([&] { return !seat.console; }, LONGEST_MS)) << "somebody can't leave";
    }

    void Come(Person &person)
    {
        const Request &request = *person.request;
        if (request.IsDue())
            return;
        if (request.ask) {
            person.session = std::make_unique<board::Session>(Agent());
            EXPECT_EQ(Wait(person.session->Open({.user = person.name, .userGroup = 1})), 0u);
            EXPECT_EQ(Ask(person.session->Begin(request.ask == EditInOneStage)).result, 0u);
            return;
        }
        Open(person.seat, person.name, request.where);
        std::string edit = request.edit;
        if (const size_t at = edit.find('#'); at != edit.npos)
            edit.replace(at, 1, &person == &people[0] ? "1" : "2");
        if (!edit.empty())
            Type(person.seat, {edit});
    }
    static void Go(Person &person)
    {
        if (person.request->ask)
            person.answer = person.request->ask(*person.session);
        else if (!person.request->IsDue())
            BeginToType(person.seat, person.request->line);
    }
    void Finish(Person &person)
    {
        constexpr uint32_t PATIENCE_MS = 11000; // a console waits ten seconds for somebody else's commit
        const uint64_t since = PLT_NowMs();
        const std::string &name = person.request->name;
        EXPECT_TRUE(Run([&] { return person.IsDone(); }, LONGEST_MS)) << name << " is never answered";
        EXPECT_LE(PLT_NowMs() - since, PATIENCE_MS) << name << " waits long";
        if (person.request->IsDue() || !person.IsDone())
            return;
        outcome.isRefused[&person - people] = person.IsRefused();
        // Whose session ends with his system does not learn what has become of his request.
        const std::string &said = person.seat.said;
        if (said.find("has ended this session") == said.npos && said.find("has been deleted") == said.npos)
            outcome.seen[person.name + "'s answer"] = person.IsRefused() ? "refused" : "done";
        std::cout << "   " << person.name
                  << " hears: " << (person.answer ? std::to_string(person.answer->Value()) : person.seat.said)
                  << std::endl;
    }

    // ---- One after the other, and at once

    // Asks a partner for something; what tells an agent something is no request.
    static bool IsRequest(uint32_t receiver, const DMS_MSG &message)
    {
        return receiver != g_pstCfgThis->ThisCid && message.ucMsgType != CFG_CFGI_NOTIFY_INFO;
    }

    void DoAlone(Person &person, bool isFirst)
    {
        bool hasBegun = !person.request->IsDue();
        HeldBack count([&](uint32_t receiver, const DMS_MSG &message) {
            hasBegun |= message.ucMsgType == CFG_CFGI_SAVE;
            outcome.requests += isFirst && hasBegun && IsRequest(receiver, message);
            return false;
        });
        const HeldSave countSteps(0);
        Go(person);
        for (; isFirst && !person.IsDone() && StepOne(); ++outcome.messages)
            ;
        Finish(person);
        if (isFirst)
            outcome.steps = HeldSave::Steps();
        Pass(person.request->IsDue() ? DUE_MINUTES * MINUTE_MS : 5000); // what it sets off belongs to it
    }

    void Overlap(const Order &order)
    {
        Person &early = people[order.First()], &late = people[1 - order.First()];
        bool hasBegun = !early.request->IsDue();
        unsigned requests = 0;
        uint32_t slow = 0; // a partner; whatever else goes to him waits, too
        HeldBack slowPartner([&](uint32_t receiver, const DMS_MSG &message) {
            hasBegun |= message.ucMsgType == CFG_CFGI_SAVE;
            if (!order.IsNatural() && hasBegun && IsRequest(receiver, message) && ++requests == order.Number())
                slow = receiver;
            return slow && receiver == slow;
        });
        Go(early);
        if (early.request->IsDue())
            WaitForDue([&] { return order.IsNatural() ? hasBegun : slow != 0; });
        for (unsigned n = 0; order.IsNatural() && n < order.Number() && StepOne(); ++n)
            ;
        if (!order.IsNatural())
            Run([&] { return slow != 0; }, early.request->IsDue() ? 0 : 5000);
        outcome.wasOver = early.IsDone() && !early.request->goesOn;
        Go(late);
        if (!order.IsNatural())
            Pass(0);
        slowPartner.Release();
        Finish(early), Finish(late);
        Pass(0);
    }

    void OverlapThread(const Order &order)
    {
        Person &early = people[order.First()], &late = people[1 - order.First()];
        const HeldSave save(order.Number());
        Go(early);
        Pass(0);
        outcome.wasOver = early.IsDone();
        Go(late);
        outcome.wasSecondServed = Run([&] { return late.IsDone(); }, 1000) && !late.IsRefused();
        CopyDisk(folder, folder + MIDST);
        HeldSave::Release();
        Finish(early), Finish(late);
        Pass(0);
    }

    static void WaitForDue(const std::function<bool()> &hasBegun)
    {
        const uint64_t end = PLT_NowMs() + DUE_MINUTES * MINUTE_MS;
        while (!hasBegun() && PLT_NowMs() < end) {
            const uint64_t now = PLT_NowMs();
            PLT_ClockMove(std::max(std::min(messaging::NextDeadline(), end), now + 1) - now);
            while (!hasBegun() && StepOne())
                ;
        }
    }

    // ---- What comes of it

    void Look()
    {
        outcome.seen["what runs"] = Running();
        // Where the next start gives what runs, its name for the board says nothing.
        outcome.seen["the startup files"] = (DoesNextStartContinue(Local()) ? "what runs" : board::NextStartupFile(0)) +
                                            " " + board::NextStartupFile(RED);
        for (const std::string place : {"home", "home/VS_red"}) {
            std::error_code none;
            for (fs::directory_iterator at(Real(place), none), end; at != end; at.increment(none))
                if (const std::string kind = at->path().extension(); kind == ".cfg" || kind == ".zip" || kind == ".dat")
                    outcome.files[at->path().filename()] = TextOf(place + "/" + at->path().filename().string());
        }
        const auto next = outcome.files.find(board::NextStartupFile(0));
        const bool isTakenForThat =
            next != outcome.files.end() && CFG_VsConfigIsSame2NextStartup(Local()->uiLrID, 0, Local());
        for (const std::string port : {"port new1", "port new2"})
            EXPECT_TRUE(!isTakenForThat || next->second.find(port) != std::string::npos ||
                        outcome.seen["what runs"].find(port) == std::string::npos)
                << next->first << " lacks " << port << ", and counts as what runs";
        Seat eve;
        Open(eve, "eve", "");
        Type(eve, {"display checkpoints"});
        constexpr size_t NUMBER_AND_TIME = 33;
        std::istringstream in(eve.said);
        std::string line, &checkpoints = outcome.seen["the checkpoints"];
        for (std::getline(in, line); std::getline(in, line);)
            checkpoints += line.substr(std::min(NUMBER_AND_TIME, line.size())) + "\n";
        HangUp(eve);
    }

    static std::string TextOf(const std::string &file) // without what differs each time
    {
        std::string text, plain;
        if (board::ReadTextFile(file, text))
            return "unreadable";
        std::istringstream in(text);
        for (std::string line; std::getline(in, line);)
            if (!line.starts_with("!") && !line.starts_with("#"))
                plain += line + "\n";
        return plain;
    }

    static std::string Sessions()
    {
        std::istringstream in(board::Holdings());
        std::string sessions;
        for (std::string line; std::getline(in, line);)
            if (line.find("session ") != line.npos || line.find("made up for") != line.npos)
                sessions += line + "\n";
        return sessions;
    }

    void CheckNewcomer()
    {
        Seat seat;
        const uint64_t since = PLT_NowMs();
        Open(seat, "late", "");
        Type(seat, {"port late", "commit"});
        EXPECT_FALSE(seat.isRefused) << "the next one is locked out: " << seat.said;
        EXPECT_LE(PLT_NowMs() - since, 5000u) << "the next one has to wait";
        HangUp(seat);
    }

    std::string beginning;
    std::unique_ptr<board::Consoles> consoles;
    Person people[2];
    Outcome outcome;
};

// ---- The judge

std::string LinesThatDiffer(const std::string &expected, const std::string &now)
{
    const auto Split = [](const std::string &text) {
        std::multiset<std::string> lines;
        std::istringstream in(text);
        for (std::string line; std::getline(in, line);)
            lines.insert(line);
        return lines;
    };
    const auto a = Split(expected), b = Split(now);
    std::vector<std::string> gone, come;
    std::ranges::set_difference(a, b, std::back_inserter(gone));
    std::ranges::set_difference(b, a, std::back_inserter(come));
    std::string text;
    for (const std::string &line : gone)
        text += " -[" + line + "]";
    for (const std::string &line : come)
        text += " +[" + line + "]";
    return text;
}

class Pair
{
public:
    Pair(const Sequence &pair, const std::string &prepared) : pair(pair), prepared(prepared) {}

    void Check(const std::string &moment)
    {
        const Outcome now = Play({moment});
        const std::string early = moment.substr(0, 1), late = early == "1" ? "2" : "1";
        if (Order{moment}.IsBesideThread()) {
            std::vector<std::string> possible{early + late, late + early, late};
            if (!now.wasSecondServed)
                possible.insert(possible.end(), {"", early});
            CheckMidst(moment, now.startInMidst, possible);
        }
        std::vector<std::string> orders{early + late};
        if (!now.wasOver)
            orders.push_back(late + early);
        if (now.isRefused[0] || now.isRefused[1]) // it may have come to nothing
            orders.push_back(now.isRefused[0] && now.isRefused[1] ? "" : now.isRefused[0] ? "2" : "1");
        std::ostringstream all;
        for (const std::string &order : orders) {
            const std::string difference = Difference(Of(order), now, order.size() < 2);
            if (difference.empty())
                return;
            all << "\n  as " << (order.empty() ? "none" : order) << " gives it, but for" << difference;
        }
        ADD_FAILURE() << pair[0] << " " << pair[1] << " " << pair[2] << " " << moment << " is" << all.str();
    }

    // When the second one can come.
    std::vector<std::string> Moments()
    {
        constexpr unsigned MOST_REQUESTS = 12, MOST_OF_DUE = 20;
        const bool isPlain = pair[0].starts_with(PLAIN);
        std::vector<std::string> moments;
        for (const std::string early : {"1", "2"}) {
            const Request &first = *Find(pair[early == "1" ? 1 : 2]), &second = *Find(pair[early == "1" ? 2 : 1]);
            if (second.IsDue() || (isPlain && !first.IsSave()))
                continue; // it can't be asked for, or there is no thread
            const Outcome &order = Of(early == "1" ? "12" : "21");
            if (isPlain) {
                for (const unsigned step : {1u, order.steps / 2, order.steps})
                    if (step)
                        moments.push_back(early + "!" + std::to_string(step));
                continue;
            }
            const unsigned messages = first.IsDue() ? MOST_OF_DUE : order.messages;
            for (unsigned n = 1; n <= std::min(order.requests, MOST_REQUESTS); ++n)
                moments.push_back(early + "#" + std::to_string(n));
            for (unsigned n = 1; n < messages; n *= 2)
                moments.push_back(early + "@" + std::to_string(n));
        }
#ifdef __SANITIZE_ADDRESS__ // a life takes long there
        const size_t EACH = isPlain ? 3 : 6;
        for (size_t n = 0; n < moments.size(); ++n)
            moments.erase(moments.begin() + n, moments.begin() + std::min(n + EACH - 1, moments.size()));
#endif
        return moments;
    }

private:
    // What was answered by then is there, and perhaps the save.
    void CheckMidst(const std::string &moment, const std::string &start, const std::vector<std::string> &orders)
    {
        std::string difference;
        for (const std::string &order : orders) {
            difference = LinesThatDiffer(Of(order).seen.at("the start behind a power cut"), start);
            if (difference.empty())
                return;
        }
        ADD_FAILURE() << pair[0] << " " << pair[1] << " " << pair[2] << " " << moment
                      << ": a power cut in its midst gives" << difference;
    }

    Outcome Play(const Order &order)
    {
        constexpr unsigned LONGEST_S = 180; // the time that other sequences have for all
        alarm(LONGEST_S);
        std::cout << "-- " << order.text << std::endl;
        return Life(pair, prepared).Play(order);
    }
    const Outcome &Of(const std::string &order)
    {
        const auto known = orders.find(order);
        return known != orders.end() ? known->second : orders.emplace(order, Play({order})).first->second;
    }
    static std::string Difference(const Outcome &expected, const Outcome &now, bool isAlone)
    {
        std::string text;
        const auto Compare = [&text](const std::string &what, const std::string &was, const std::string &is) {
            if (const std::string lines = LinesThatDiffer(was, is); !lines.empty())
                text += "\n   " + what + ":" + lines;
        };
        for (const auto &[what, was] : expected.seen)
            if (const auto is = now.seen.find(what); is != now.seen.end())
                Compare(what, was, is->second);
        for (const auto &[name, is] : now.files) // what a refused save has written does no harm
            if (const auto was = expected.files.find(name); was != expected.files.end() || !isAlone)
                Compare(name, was == expected.files.end() ? "" : was->second, is);
        for (const auto &[name, was] : expected.files)
            if (!now.files.contains(name))
                Compare(name, was, "");
        return text;
    }

    const Sequence pair;
    const std::string prepared;
    std::map<std::string, Outcome> orders;
};

// Each pair once, in the order of the table. The board saves by itself only where it has been told to. A reset that has
// begun waits for the end of a trial, and a deletion of its virtual system gives it up. On the plain product one saves.
bool MakesSense(const Sequence &sequence)
{
    if (sequence.size() != 3)
        return sequence.size() == 2;
    const Request *one = Find(sequence[1]), *two = Find(sequence[2]);
    if (sequence[0].starts_with(PLAIN))
        return one <= two && (one->IsSave() || two->IsSave()) && !one->NeedsSystems() && !two->NeedsSystems();
    return one <= two && !one->IsDue() && two->IsDue() == sequence[0].starts_with("saving") &&
           !(one->name.ends_with("trial") && two->goesOn) && !(one->name == "drop" && two->name == "reset");
}

World OverlapsBehind(const std::vector<std::string> &beginnings)
{
    World world{.beginnings = beginnings, .steps = {}, .makesSense = MakesSense};
    world.triesSingles = false;
    for (const Request &request : REQUESTS)
        world.steps.push_back(request.name);
    world.prepare = [](const std::string &kind, const std::string &folder) { Life().Prepare(kind, folder); };
    world.play = [](Sequence sequence, const std::string &prepared) {
        std::vector<std::string> moments;
        if (isdigit(sequence.back()[0])) {
            moments.push_back(sequence.back());
            sequence.pop_back();
        }
        if (sequence.size() < 3)
            return; // one alone is what the others are compared with
        Pair pair(sequence, prepared);
        for (const std::string &moment : moments.empty() ? pair.Moments() : moments)
            pair.Check(moment);
    };
    return world;
}

} // namespace

World OverlapsWorld()
{
    // "older": another startup file is chosen, and all is saved. "saving": the board saves each half hour.
    World world = OverlapsBehind({"cfg", "older", "dat", "trial", "saving", "savingolder"});
    world.pairs = 30;
    world.again = {
        "cfg commit save",           "cfg commit edit",           "cfg forget forget",
        "older commit save:new.dat", "older red.commit save:all", "older choose:main label",
    };
    return world;
}

World SavesWorld()
{
    // "chosen": another configuration is to come at the next start. "text": the last one had nothing but the startup file.
    World world = OverlapsBehind({"plain", "plain+text", "plain+chosen", "plain+chosen+trial"});
    world.pairs = 3;
    world.again = {"plain+chosen commit save", "plain+chosen+trial save abort", "plain+text save:new.cfg trial"};
    return world;
}
