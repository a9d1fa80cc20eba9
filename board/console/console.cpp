/*
 * Carries the lines of a person or a script from their arrival to the answer. Take queues them and
 * wakes the coroutine Run, which prompts, waits for a line and gives it to Obey; that finds a
 * command in the table or passes the line to the session as an edit. Open begins the session when
 * something first needs it, and commands await its replies and tell what these mean. A change of
 * roles may throw the coroutine away and begin another, so what must outlive that stands in
 * members.
 */
#include "board/console/console.h"

#include <cctype>
#include <cstdarg>
#include <cstring>
#include <filesystem>
#include <set>
#include <sstream>

#include "board/console/consoles.h"
#include "board/console/reason.h"
#include "board/host/holdings.h"
#include "board/host/software.h"
#include "board/language/configuration_file.h"
#include "board/language/objection.h"
#include "board/language/word.h"
#include "board/partner/dbms/dbms_check.h"
#include "board/partner/upgrade_service.h"
#include "checkpoint/user_label.h"
#include "commit/commit_context.h"
#include "commit/commit_response.h"
#include "file/configuration_file.h"
#include "file/save/own_save.h"
#include "file/startup/point_base.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "platform/depository/configuration_file.h"
#include "platform/model/command_words.h"
#include "platform/model/point.h"
#include "platform/model/translation.h"
#include "platform/system/place.h"
#include "query/test_run_abort.h"
#include "session/session.h"
#include "vs/life_cycle.h"

namespace board
{
namespace
{

// Choices compares a row's usage with this by address, so the table has to name this very array
// and not a literal of the same letters.
constexpr char DISPLAY_BOARD[] = "display board";
constexpr uint16_t WAITS_FOR_COMMIT_SECONDS = 10; // of somebody else
constexpr char BOARD_ITSELF[] = "root";           // beside the names of virtual systems
constexpr char TRIAL_OF_CONSOLES[] = "console";   // any of them may end it

// What stands for a field's value in the help.
std::string PlaceholderOf(const MIM_FIELD_INFO &field)
{
    const MIM_CLASS_INFO *other = field.uiRefCid ? MIM_LIB_SearchClassInfoByCid(field.uiRefCid) : nullptr;
    std::string word = field.ucFlags & PLT_FIELD_KEY ? field.acName : other ? other->acName : KindOf(field);
    for (char &letter : word)
        letter = static_cast<char>(toupper(letter));
    return word;
}

// "port NAME [mtu NUMBER] [descr TEXT]"
std::string UsageOf(const MIM_CLASS_INFO &info)
{
    std::string keys, others;
    // Keys and other fields are gathered apart, so the keys come first even when the class lists
    // another field between them.
    for (const MIM_FIELD_INFO &field : std::span(info.pstField, info.usFieldNum))
        if (field.ucFlags & PLT_FIELD_KEY)
            keys.append(" ").append(PlaceholderOf(field));
        else
            others.append(" [").append(field.acName).append(" ").append(PlaceholderOf(field)).append("]");
    return info.acName + keys + others;
}

constexpr size_t WIDTH_OF_USAGE = 42;
constexpr char USAGE_OF_UNDO[] = "undo CLASS KEY... [FIELD]...";

// What a board knows about its refusal of an upgrade, beyond the result's own words.
std::string WhyNoUpgrade(uint32_t result, UpgradeOrder order)
{
    // An empty answer means that there is nothing to add: Upgrade then goes on to what it says for
    // the result itself.
    if (order != UpgradeOrder::START)
        return result == CFG_ERR_OP_TYPE_INVALID && !IsUpgrading(g_pstCfgThis)
                   ? "there is no upgrade to confirm or to turn back"
                   : "";
    switch (result) {
    case CFG_ERR_MIM_INVALIDATA:
        if (const std::string left = PLT_DmLeftByTranslation(); !left.empty())
            return "the data model has no place for all that is configured: " + left;
        return "";
    case CFG_ERR_INVLID_MIM_VER:
        if (const std::string chosen = OtherStartupFile(); chosen.ends_with(".db"))
            return "the next start is to give " + chosen +
                   ", which another version cannot read: choose another file, or commit first";
        return "";
    case CFG_ERR_OP_TYPE_INVALID:
        return PLT_DmDoPointsWait() ? "the next start would not give what runs: start again if what it could not read "
                                      "can be mended, or commit or save first"
                                    : "";
    default:
        return "";
    }
}

// As "enter" takes it. Null: a virtual system that has just been deleted.
const char *NameOfSystem(const CFG_VR_CTRL_CB &system)
{
    return system.uiVrID ? DEP_VsNameGet(system.uiLrID, system.uiVrID) : BOARD_ITSELF;
}

// The name given when a trial begins is the sole mark by which one begun at a console is told from
// others. NameTrial sets it.
bool IsOfConsoles(const CFG_TESTRUN_HANDLE &trial)
{
    return strcmp(trial.szPersistId, TRIAL_OF_CONSOLES) == 0;
}

} // namespace

// A command with several forms has several rows. Obey runs the method of the first row with that
// name and takes its need of a session from there, so rows of one name must agree in both. Help,
// Misused and the choices read the usage of each row.
std::span<const Console::Command> Console::Commands()
{
    static constexpr Command COMMANDS[] = {
        {"help", "help [COMMAND|CLASS]", "this list, or how one of them is used", &Console::Help, false},
        {"enter", "enter SYSTEM", "goes on in a virtual system; \"root\" is the board itself", &Console::Enter, false},
        {"exit", "exit", "leaves the virtual system, or the console; the board goes on", &Console::Exit, false},
        {"shutdown", "shutdown", "ends the board", &Console::ShutDown, false},
        {"display", "display [current|candidate|startup] [CLASS [KEY]...]",
         "what runs, what your changes set, or what is saved", &Console::Display, true},
        {"display", "display checkpoints", "what a rollback can go back to, newest first; automatic ones stand last",
         &Console::Display, true},
        {"display", "display history [ID]", "what each commit has changed, newest first, or one of them",
         &Console::Display, true},
        {"display", "display files", "the saved configurations", &Console::Display, true},
        {"display", DISPLAY_BOARD, "what both boards must agree on; also on a standby", &Console::Display, true},
        {"debug", "debug [TYPE [NUMBER]...]", "the display of a debug type; without one, the types", &Console::Debug,
         false},
        {"terminal", "terminal [monitor|debugging on|off]",
         "what is shown here unasked; alone: the session's number, for a trace", &Console::Terminal, true},
        {"changes", "changes", "what the next commit will change", &Console::ShowChanges, true},
        {"validate", "validate", "checks the changes", &Console::Validate, true},
        {"commit", "commit [trial SECONDS] [label NAME]", "makes the changes effective, or confirms a trial",
         &Console::Commit, true},
        {"commit", "commit abort", "ends a trial at once", &Console::Commit, true},
        {"discard", "discard", "gives the changes up", &Console::Discard, true},
        {"update", "update", "makes them once more, on what others have committed meanwhile", &Console::Update, true},
        {"lock", "lock", "keeps others from beginning changes; who has some may commit them", &Console::Lock, true},
        {"unlock", "unlock", "lets them again", &Console::Unlock, true},
        {"save", "save", "keeps the running configuration for the next start", &Console::Save, true},
        {"save", "save all", "the same for every virtual system", &Console::Save, true},
        {"save", "save NAME.cfg", "keeps a copy under that name", &Console::Save, true},
        {"startup", "startup FILE", "chooses another saved configuration for the next start", &Console::Startup, true},
        {"rollback", "rollback ID", "goes back to a checkpoint, and takes back all commits after it",
         &Console::Rollback, true},
        {"rollback", "rollback last N", "goes back by that many commits", &Console::Rollback, true},
        {"rollback", "rollback label NAME", "goes back to the checkpoint with that label", &Console::Rollback, true},
        {"rollback", "rollback file FILE", "goes back to a saved configuration", &Console::Rollback, true},
        {"delete", "delete label NAME", "takes a label away", &Console::Delete, true},
        {"delete", "delete checkpoints N", "deletes the oldest ones", &Console::Delete, true},
        {"upgrade", "upgrade MODEL...", "starts the standby with the product in these files, and lets it take over",
         &Console::Upgrade, false},
        {"upgrade", "upgrade confirm|abort", "ends the upgrade, or turns it back", &Console::Upgrade, false},
    };
    static_assert(std::ranges::all_of(COMMANDS, model::IsCommandWord, &Command::name), "no class may hide a command");
    return COMMANDS;
}

// ---- Input ----------------------------------------------------------------------------------------

Console::Console(Consoles &board, uint32_t number, Person person, Sink sink)
    : board(board), number(number), person(std::move(person)), sink(std::move(sink)), session(board.Line())
{
    // Begun in the body, when the members that Run works with have been made.
    work = Run();
}

// Null is the end of the input. A text may hold several lines: "a\nb" gives two, "a\n" gives "a"
// and an empty one, and an empty text gives one empty line.
void Console::Take(std::optional<std::string> text)
{
    if (!text)
        lines.push_back(std::nullopt);
    for (size_t begin = 0, end; text && begin <= text->size(); begin = end + 1) {
        end = std::min(text->find('\n', begin), text->size());
        std::string line = text->substr(begin, end - begin);
        // For a line of nothing but blanks the search gives npos, and npos + 1 is 0, so the whole
        // line is erased.
        line.erase(line.find_last_not_of(" \t\r") + 1); // the blank behind a completed word, and a script's DOS ends
        lines.push_back(std::move(line));
    }
    // The handle is emptied before the coroutine goes on, because that may come to its next wait
    // and store a new one before resume returns.
    if (waiting)
        std::exchange(waiting, {}).resume();
}

void Console::HangUp()
{
    // Set before the end is queued, since Take may resume Run at once, and Run must then leave
    // without asking about changes. Lines that were typed but not yet obeyed are dropped.
    isGone = true;
    lines.clear();
    Take(std::nullopt);
}

std::optional<std::string> Console::NextLine::await_resume()
{
    // The front must exist: Take queues something before it resumes whoever waits. Null is passed
    // on as the end of the input.
    std::optional<std::string> line = std::move(console.lines.front());
    console.lines.pop_front();
    return line;
}

bool Console::Ready::await_ready() const
{
    return console.board.IsReady();
}

void Console::GoOn()
{
    // Emptied first for the same reason as in Take: what is resumed may wait again.
    if (starting)
        std::exchange(starting, {}).resume();
}

// The session has ended with the component's life as the active one, and what it has asked is never answered.
void Console::StepDown()
{
    // The session's number is forgotten without an attempt to end it. The console goes back to the
    // board itself, and a person is greeted anew after a later take-over.
    session.Forget();
    vs = 0;
    isGreeted = false;
    if (work.Done())
        return;
    // HasEdits cannot tell any more, as the session is forgotten, so the note that Run made before
    // its last prompt serves. It is cleared in the same step, so the loss is told once.
    if ((waiting || isOrdering) && std::exchange(hadEdits, false)) {
        Write("this board has become the standby: the changes that were not committed are lost\n");
        failed = true; // a script's next lines may build on them
    }
    // An upgrade may itself bring about this change of roles. Its coroutine is kept, so that
    // Upgrade can still receive the answer and show it.
    if (isOrdering)
        return;
    // Neither waiting for a line nor for the board, Run was in the midst of a command, and how
    // that ended cannot be known here.
    if (!waiting && !starting) {
        Write("this board has become the standby: look at the other one for what became of the command\n");
        failed = true;
    }
    RunAnew();
}

void Console::TakeOver()
{
    // A person at his prompt gets a new Run, which greets him and shows the prompt of an active
    // board. A script that waits, or a command under way, is left as it is.
    if (person.isAtTerminal && waiting)
        RunAnew();
}

void Console::RunAnew()
{
    // Both handles belong to the coroutine that the next line throws away: left in place, a later
    // Take or GoOn would resume what no longer exists. The old one goes before the new one begins,
    // so that two never work on the same members.
    waiting = starting = {};
    work = {};
    work = Run();
}

void Console::Dismiss()
{
    // The goodbye is sent from here and not by Run, whose coroutine is not resumed. The changes
    // are listed so that the person can make them again.
    const std::string changes = Changes();
    Write("The board ends.\n" + (changes.empty() ? "" : "These changes were not committed:\n" + changes));
    sink(Packet::LEAVE, "0");
    isLeaving = true;
}

// ---- What is said ---------------------------------------------------------------------------------

void Console::Print(const char *format, ...) const
{
    va_list arguments, again;
    // The text is formatted twice, first into nothing to learn its length. That uses up the
    // argument list, so the second pass needs a copy made before. The string's own terminator
    // gives room for the one that vsnprintf writes.
    va_start(arguments, format);
    va_copy(again, arguments);
    std::string text(static_cast<size_t>(vsnprintf(nullptr, 0, format, arguments)), '\0');
    vsnprintf(text.data(), text.size() + 1, format, again);
    va_end(again);
    va_end(arguments);
    Write(text);
}

// A name with several rows prints several lines, one for each form. The result is returned so that
// a caller can pass it straight on, and a script stops at it.
uint32_t Console::Misused(std::string_view name) const
{
    for (const Command &command : Commands())
        if (name == command.name)
            Print("usage: %s\n", command.usage);
    return CFG_ERR_PARA_INVALID;
}

uint32_t Console::Unknown(const std::string &name) const
{
    Print("no such command or class: %s; \"help\" lists them\n", name.c_str());
    return CFG_ERR_CLASS_INVALID;
}

uint32_t Console::Show(uint32_t result) const
{
    if (result)
        Print("%s\n", TextOf(result).c_str());
    return result;
}

// Tells the refusal and, where the session can name him, who holds what was wanted. The result
// comes back unchanged, so that commands can end with this call.
Task<uint32_t> Console::Show(const Reply &reply, std::string_view refused)
{
    if (reply.result)
        Print("%s\n", TextOf(reply, refused).c_str());
    if (!IsActive()) // only the other board's component could answer that
        co_return reply.result;
    const std::string holder = session.NameHolder(reply);
    if (!holder.empty())
        Print("it is held by %s\n", holder.c_str());
    co_return reply.result;
}

bool Console::IsSessionOver() const
{
    // The console still has a number, but the component knows no such session: it was ended from
    // elsewhere. A console that has not opened one is not meant.
    return session.Id() != CFG_SESSION_NONE && !DEP_GetSessionCB(session.Id());
}

bool Console::IsSystemGone() const
{
    // The board itself, 0, is never gone.
    return vs && !DEP_VsNameGet(0, vs);
}

// What was typed ahead was meant for where he has been.
void Console::TellOfLostSession()
{
    // Typed lines go, but the mark for the end of the input stays in the queue; without it the
    // console would wait for an end that has already come.
    std::erase_if(lines, [](const auto &line) { return line.has_value(); });
    session.Forget();
    Write(IsSystemGone() ? "this virtual system has been deleted: you are back in the board itself\n"
                         : "somebody else has ended this session, with the changes that were not committed\n");
    // Reset last, because the test for a deleted system depends on it, and the message above is
    // chosen by that test.
    if (IsSystemGone())
        vs = 0;
}

bool Console::HasEdits() const
{
    return session.Id() != CFG_SESSION_NONE && DEP_SessionGetAtomNum(session.Id());
}

// An empty text means that there is nothing to lose, and leaving, entering another system and the
// goodbye go by that. Secrets are hidden since the text is shown on screens, and by way of
// board.lost even to the next person.
std::string Console::Changes() const
{
    std::string text;
    if (const Configuration mine = ViewOf(session.Id()); HasEdits() && mine.cdb != PLT_DB_NONE)
        WriteDifference(
            mine.Committed(), mine, [&](const std::string &line) { text += line + "\n"; }, Secrets::Hidden);
    return text;
}

// Where one is, and a star when something is not committed yet.
std::string Console::Prompt() const
{
    if (!IsActive())
        return "standby> ";
    // The name must not be null here. Run has put vs back to 0 for a deleted system before it
    // prompts.
    return std::string(vs ? DEP_VsNameGet(0, vs) : "") + (HasEdits() ? "*> " : "> ");
}

std::string Console::ChoicesAfter(std::string_view line) const
{
    std::vector<std::string> words;
    // The finished words go to the list, and the one still being typed is returned, to filter the
    // choices by.
    const std::string_view begun = BegunWord(line, words);
    std::string text;
    std::set<std::string> told;
    // An empty word describes a value, so it is kept whatever was begun. Others must begin like
    // the typed one and are told once: "display" stands in five rows of the table and appears a
    // single time.
    for (const auto &[word, meaning] : Choices(words))
        if (word.empty() || (word.starts_with(begun) && told.insert(word).second))
            text += word + "\t" + meaning + "\n";
    return text;
}

std::vector<Choice> Console::Choices(const std::vector<std::string> &words) const
{
    std::vector<Choice> choices;
    // A standby has no session to offer, so what needs one is left out there, except the display
    // that Obey answers without it.
    for (const Command &command : Commands())
        if (IsActive() || !command.needsSession || command.usage == DISPLAY_BOARD)
            AddChoicesIn(words, command.usage, command.what, choices);
    if (!IsActive())
        return choices;
    // Before the first command there is no session, and the running configuration is looked at;
    // afterwards it is the session's own view, with its changes.
    const Configuration mine = session.Id() == CFG_SESSION_NONE ? Running(vs) : ViewOf(session.Id());
    if (words.empty())
        choices.push_back({"undo", "clears fields, or deletes an object"});
    // At the start of a line classes stand beside the commands. Later they are tried when no
    // command's usage had anything to offer.
    if (words.empty() || choices.empty())
        for (Choice &one : ChoicesIn(words, mine))
            choices.push_back(std::move(one));
    const auto info = std::ranges::find_if(words, [](const std::string &word) { return ClassNamed(word) != nullptr; });
    // The usage knows a class here merely as a placeholder, so the configuration is asked from the
    // class on. A found key has no meaning and a description has no word; an entry with both is a
    // field, and these go.
    if (info != words.end() && words[0] == "display") { // keys, but no fields
        choices = ChoicesIn({info, words.end()}, mine);
        std::erase_if(choices, [](const Choice &one) { return !one.word.empty() && !one.meaning.empty(); });
    }
    // The count is taken beforehand and entries are reached by index: the loop appends to the list
    // it walks, which may move it, and what is added must not be expanded in its turn.
    for (size_t i = 0, count = choices.size(); i < count; ++i)
        if (choices[i].meaning == "FILE")
            for (const std::string &name : SavedFiles(vs))
                choices.push_back({name, ""});
        else if (choices[i].meaning == "COMMAND")
            for (const Command &command : Commands())
                choices.push_back({command.name, ""});
        else if (choices[i].meaning == "SYSTEM")
            for (const CFG_VR_CTRL_CB &system : ListOf<CFG_VR_CTRL_CB>(g_pstCfgThis->stVrList)) {
                // A system that is just being deleted has no name and is passed over.
                if (const char *own = NameOfSystem(system))
                    choices.push_back({own, ""});
            }
        else if (choices[i].meaning == "CLASS")
            for (Choice &one : ChoicesIn({}, mine))
                choices.push_back(std::move(one));
    return choices;
}

// ---- Commands -------------------------------------------------------------------------------------

// Lines of a script wait for the board to be the active one. A person is told that it is not: what he
// has typed at a standby must not be carried out by a take-over hours later.
Task<uint32_t> Console::Run()
{
    while (!isLeaving && (person.isAtTerminal || !failed)) { // what follows may build on what was refused
        if (person.isAtTerminal && IsActive())
            co_await Greet();
        if (IsSystemGone() && session.Id() != CFG_SESSION_NONE && !IsSessionOver())
            co_await session.End(); // it has outlived the system by the work that has deleted that
        // The loop's condition is tested again after this, so a script ends here, while a person
        // gets a new prompt.
        if (IsSystemGone() || IsSessionOver()) {
            TellOfLostSession();
            failed = true;
            continue;
        }
        if (person.isAtTerminal || lines.empty()) // a script's next lines may be here already
            sink(Packet::PROMPT, Prompt());
        // Noted for StepDown, which can no longer ask the session.
        hadEdits = HasEdits();
        std::optional<std::string> line = co_await NextLine{*this};
        lineNumber += line.has_value();
        // The end of the input at a terminal is no more than a wish: Leave refuses it while there
        // are changes, and the loop goes round again. After HangUp nobody is there to be asked.
        if (line)
            failed = co_await Obey(*line) != CFG_OK;
        else
            isLeaving = isGone || Leave();
    }
    if (failed && !person.isAtTerminal)
        Print("that was line %zu; nothing behind it was done\n", lineNumber);
    std::string lastWords = failed ? "1" : "0";
    // Read before the session ends, as the changes end with it. They go out with the last words;
    // if the person has gone, board.lost keeps them for the next one who is greeted.
    if (const std::string changes = Changes(); !changes.empty()) {
        std::string &words = isGone ? board.lost : lastWords;
        words += person.name + "'s changes were not committed:\n" + changes;
    }
    if (session.Id() != CFG_SESSION_NONE)
        co_await session.End();
    sink(Packet::LEAVE, lastWords);
    co_return CFG_OK;
}

Task<uint32_t> Console::Greet()
{
    co_await Ready{*this};
    // Each line of a script passes through here, so that it waits for the board; the greeting
    // itself is given once.
    if (std::exchange(isGreeted, true))
        co_return CFG_OK;
    // A person is told about the start in any case. A script hears of it when the start was not
    // clean, and the exchange then marks that as told, so the next script is spared it.
    if (person.isAtTerminal || !std::exchange(board.start.isClean, true))
        Write(board.start.text);
    if (person.isAtTerminal)
        Write(std::exchange(board.lost, "") + "The configuration is ready. \"help\" lists the commands.\n");
    if (person.isAtTerminal) // it may have cut him off
        TellOfTrial();
    co_return CFG_OK;
}

// The result decides whether a script goes on: anything but CFG_OK makes Run stop before the next
// line. A line that is no command is an edit.
Task<uint32_t> Console::Obey(std::string line)
{
    if (line == DISPLAY_BOARD && !IsActive()) { // the one display that needs no session
        Write(Holdings());
        co_return CFG_OK;
    }
    if (!person.isAtTerminal)
        co_await Greet();
    Words words(line);
    std::string name;
    words.Next(name);
    const auto takesWords = [&](const Command &command) { return name == command.name && name != command.usage; };
    for (const Command &command : Commands()) {
        if (name != command.name)
            continue;
        // A command takes words when at least one of its rows has a usage longer than the name.
        // "save all" passes by its second row, though the first is plain "save"; "validate all" is
        // refused, and its usage shown.
        if (!words.Rest().empty() && std::ranges::none_of(Commands(), takesWords))
            co_return Misused(name); // "shutdown PORT" and "discard PORT" mean something else to many
        // The method does not run when no session can be had; Open has said why.
        uint32_t result = command.needsSession ? co_await Open() : CFG_OK;
        if (!result)
            result = co_await (this->*command.run)(std::string(words.Rest()));
        co_return result;
    }
    // An empty line ends here, before a session would be opened for it.
    if (name.empty())
        co_return CFG_OK;
    uint32_t result = co_await Open();
    if (result)
        co_return result;
    const Reply reply = co_await session.Edit(line);
    if (!session.Error().empty()) {
        // The first word is neither undo nor a class, so it was probably meant as a command, and
        // the list of them helps more than the session's error. Past this test ClassNamed gives no
        // null for the usage below.
        if (name != "undo" && !ClassNamed(name))
            co_return Unknown(name);
        Print("%s\n", session.Error().c_str());
        if (person.isAtTerminal && session.IsErrorOfForm())
            Print("usage: %s\n", name == "undo" ? USAGE_OF_UNDO : UsageOf(*ClassNamed(name)).c_str());
        co_return reply.result;
    }
    // The objects are looked up in the session's view, so references that its own uncommitted
    // changes have made or removed count too.
    if (reply.result == PLT_ERR_STILL_REFERRED_TO)
        for (const std::string &object : ObjectsReferringTo(line, ViewOf(session.Id())))
            Print("%s refers to it\n", object.c_str());
    co_return co_await Show(reply, name);
}

Task<uint32_t> Console::Open()
{
    // A person is refused at once. A script gets past this, as Obey has let it wait in Greet until
    // the board was ready.
    if (!IsActive() && person.isAtTerminal) {
        Write(PLT_IsElsewhere(PLT_CFG_PID) ? "this board is the standby: the configuration is the other one's\n"
                                           : "no board is active, and this one may lack commits: start the one that "
                                             "was active last, without --standby\n");
        co_return CFG_ERR_SYSTEM_NOT_READY;
    }
    // One session serves all commands until the person enters another system or leaves.
    if (session.Id() != CFG_SESSION_NONE)
        co_return CFG_OK;
    // However many sessions agents have opened, one place is kept for a console.
    const Session::Description description{
        .channel = CFG_CHANNEL_CONSOLE << 15 | number << 5, .vs = vs, .user = person.name, .userGroup = 1};
    uint32_t result = co_await session.Open(description);
    if (!result) {
        // Opening alone is not enough, the session must also begin. A commit that somebody else
        // has under way is given ten seconds to end.
        Reply reply = co_await session.Begin(false, WAITS_FOR_COMMIT_SECONDS);
        result = reply.result;
    }
    if (result == CFG_ERR_LRVR_NOT_EXSIT)
        Write("somebody has just deleted that virtual system\n");
    else if (result)
        Print("no session: %s\n", TextOf(result).c_str());
    co_return result;
}

bool Console::MayLeave() const
{
    // A script may leave with changes: there is nobody to ask, and Run lists them in its last
    // words. Edits without any difference in the end hold nobody back.
    if (!person.isAtTerminal || Changes().empty())
        return true;
    Write("there are changes: commit or discard them first\n");
    return false;
}

bool Console::Leave() const
{
    if (!MayLeave())
        return false;
    // Told while the session still lives, since the trial is recognised by its number; Run ends
    // the session afterwards.
    TellOfOwnTrial();
    return true;
}

Task<uint32_t> Console::Exit(std::string)
{
    // Inside a virtual system this is a step back to the board itself. There, a refusal to leave
    // is no failure: the person has been told why, and the console goes on.
    if (vs)
        co_return co_await Enter(BOARD_ITSELF);
    isLeaving = Leave();
    co_return CFG_OK;
}

Task<uint32_t> Console::ShutDown(std::string)
{
    // Asks about the changes of this console. When they hold it back the board goes on, and the
    // command still counts as done.
    if (MayLeave())
        board.ShutDown();
    co_return CFG_OK;
}

// Without a name it lists commands and classes; with one it shows the command's forms or, if there
// is no such command, the class with its fields.
Task<uint32_t> Console::Help(std::string name)
{
    std::string text;
    const auto add = [&](std::string usage, const char *what) {
        if (!name.empty() && name != usage.substr(0, usage.find(' ')))
            return;
        // The descriptions begin in column 42. A usage that is longer keeps one blank: the first
        // form of "display" has 52 characters and is filled up to 53.
        usage.resize(std::max<size_t>(usage.size() + 1, WIDTH_OF_USAGE), ' ');
        text += usage + what + "\n";
    };
    add("CLASS KEY... [FIELD VALUE]...", "sets fields; the object is made when it is missing");
    add(USAGE_OF_UNDO, "clears fields, or deletes the object");
    for (const Command &command : Commands())
        add(command.usage, command.what);
    if (!name.empty() && !text.empty()) {
        Write(text);
        co_return CFG_OK;
    }
    if (!name.empty()) {
        const MIM_CLASS_INFO *info = ClassNamed(name);
        if (!info)
            co_return Unknown(name);
        Print("%s\n", UsageOf(*info).c_str());
        for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum))
            Print("  %-15s %s\n", field.acName, MeaningOf(*info, field).c_str());
        co_return CFG_OK;
    }
    constexpr size_t WIDTH = 100;
    std::string own;
    text += "\nThe product's classes:\n";
    for (const MIM_CLASS_INFO *info : Classes()) {
        // Classes that this system does not have are left out.
        if (!HasClass(DetachedOrFirst(vs), *info))
            continue;
        if (IsOfProduct(info->uiCid)) {
            text += "  " + UsageOf(*info) + "\n";
            continue;
        }
        // The difference counts the line break as well, which makes up for the blank before the
        // name. A line thus grows to 100 characters at most.
        if (own.empty() || own.size() - own.rfind('\n') + strlen(info->acName) > WIDTH)
            own += "\n ";
        own.append(" ").append(info->acName);
    }
    Write(text + "The system's own:" + own + "\n");
    co_return CFG_OK;
}

Task<uint32_t> Console::Enter(std::string name)
{
    uint32_t wanted = 0;
    // A name in quotes is taken as one word without them; any other is used whole as it was typed.
    if (std::string word; Words(name).Next(word) && name.starts_with('"')) // as the configuration shows it
        name = word;
    if (name.empty())
        co_return Misused("enter");
    if (name != BOARD_ITSELF && CFG_GetVsIdByVsName(name.c_str(), &wanted, g_pstCfgThis)) {
        Print("no such virtual system: %s\n", name.c_str());
        co_return CFG_ERR_LRVR_NOT_EXSIT;
    }
    // A session belongs to the system it was opened for, so the old one has to end first. Changes
    // would go with it, hence the refusal.
    if (session.Id() != CFG_SESSION_NONE) {
        if (!Changes().empty()) {
            Write("there are changes: commit or discard them first\n");
            co_return CFG_ERR_SYSTEM_BUSY;
        }
        TellOfOwnTrial();
        co_await session.End();
    }
    // Set before Open, which puts it into the session's description, and put back when that fails.
    // The old session is gone by then, and the next command opens another in the system he was in.
    const uint32_t left = std::exchange(vs, wanted);
    const uint32_t result = co_await Open();
    if (result)
        vs = left;
    if (result == CFG_ERR_SYSTEM_NOT_READY && wanted)
        Write("a virtual system runs while its vscontainer has \"state 1\"\n");
    co_return result;
}

// ---- Trials ---------------------------------------------------------------------------------------

const CFG_TESTRUN_HANDLE *Console::Trial() const
{
    if (!g_pstCfgThis) // a change of roles makes the component anew
        return nullptr;
    // No trial and an idle one are the same to the callers; a trial that is being taken back still
    // counts.
    const CFG_TESTRUN_HANDLE *trial = CFG_GetVsTestrunHandle(vs, g_pstCfgThis);
    return trial && trial->enTestrunState != CFG_TESTRUN_IDLE ? trial : nullptr;
}

// Looks past the console's own system for a trial that runs and was begun at a console, and names
// the first one found.
std::string Console::SystemOnTrial() const
{
    for (const CFG_VR_CTRL_CB &system : ListOf<CFG_VR_CTRL_CB>(g_pstCfgThis->stVrList))
        if (const CFG_TESTRUN_HANDLE *trial = CFG_GetVsTestrunHandle(system.uiVrID, g_pstCfgThis);
            trial && trial != Trial() && trial->enTestrunState == CFG_TESTRUN_RUNNING && IsOfConsoles(*trial))
            return NameOfSystem(system);
    return "";
}

// The trial is known as his own by the session's number, so this has to be called before that
// session ends, as Enter and Leave do.
void Console::TellOfOwnTrial() const
{
    const CFG_TESTRUN_HANDLE *trial = Trial();
    if (person.isAtTerminal && trial && trial->enTestrunState == CFG_TESTRUN_RUNNING &&
        trial->usSessionId == session.Id())
        Print("your trial goes on: \"commit\" or \"commit abort\" at any console%s ends it\n",
              vs ? (std::string(" in ") + DEP_VsNameGet(0, vs)).c_str() : "");
}

void Console::TellOfTrial() const
{
    const CFG_TESTRUN_HANDLE *trial = Trial();
    // A trial in another system is told first, as it cannot be ended from here without going
    // there.
    if (const std::string name = SystemOnTrial(); !name.empty())
        Print("A trial runs in %s: \"enter %s\" to confirm or abort it.\n", name.c_str(), name.c_str());
    else if (trial && trial->enTestrunState == CFG_TESTRUN_RUNNING && IsOfConsoles(*trial))
        Write("A trial runs: \"commit\" keeps its changes, \"commit abort\" takes them back.\n");
}

// Whoever has begun a trial may have cut himself off by it: he ends it at another console. Changes that somebody else
// has made there are no word for it.
bool Console::NameTrial(Session::CommitWish &wish, bool isAbort) const
{
    // It has no other meaning.
    const bool isForTrial = isAbort || (!HasEdits() && !wish.trialSeconds && wish.label.empty());
    wish.persist = wish.trialSeconds ? TRIAL_OF_CONSOLES : "";
    const CFG_TESTRUN_HANDLE *trial = Trial();
    if (!trial) {
        // Nothing runs here, so a bare "commit" or an abort may be meant for a trial in another
        // system; the hint sends the person there. With changes, a label or a new trial it is an
        // ordinary commit and goes on.
        const bool isElsewhere = isForTrial && !SystemOnTrial().empty();
        if (isElsewhere)
            TellOfTrial();
        return !isElsewhere;
    }
    if (trial->enTestrunState == CFG_TESTRUN_ABORTING) { // anything else waits for its end
        if (isForTrial)
            Show(CFG_ERR_TESTRUN_CANCEL);
        return !isForTrial;
    }
    // Names the running trial to the component, so that this commit is taken as its confirmation
    // or its end.
    wish.persistId = TRIAL_OF_CONSOLES;
    // An abort needs no more than a trial of the consoles. A commit must come from the session
    // that began it or bring no changes of its own, or these would be mixed with those on trial.
    if (IsOfConsoles(*trial) && (isAbort || trial->usSessionId == session.Id() || !HasEdits()))
        return true;
    // The session that began the trial may have ended since, and then nobody can be named.
    const CFG_SESSION_CB *owner = DEP_GetSessionCB(trial->usSessionId);
    Print("%s: %s\n", owner ? reinterpret_cast<const char *>(owner->aucUserName) : "somebody",
          TextOf(CFG_ERR_IS_TESTRUN).c_str());
    if (IsOfConsoles(*trial))
        Write("\"discard\" your changes first; then \"commit\" keeps those of the trial\n");
    return false;
}

Task<uint32_t> Console::Commit(std::string text)
{
    constexpr uint8_t ABORT = 2, TRIAL = 3;
    Session::CommitWish wish;
    Words words(text);
    if (text == "abort") {
        wish.kind = ABORT;
        if (!NameTrial(wish, true))
            co_return CFG_ERR_IS_TESTRUN;
        Reply reply = co_await session.Commit(wish);
        co_return co_await Show(reply);
    }
    // The options come in pairs and in any order. A word without a value, an unknown one or
    // seconds that are no number show the usage; of two labels the last one counts.
    for (std::string word, value; words.Next(word);) {
        bool hasValue = words.Next(value);
        if (hasValue && word == "label")
            wish.label = value;
        else if (hasValue && word == "trial" && ReadNumber(value, wish.trialSeconds))
            wish.kind = TRIAL;
        else
            co_return Misused("commit");
    }
    if (IsNoUserLabel(wish.label.c_str())) { // the component refuses a digit only in a label that is set afterwards
        Write("a label does not begin with a digit, and is not \"-\"\n");
        co_return CFG_INFO_LABEL_INVALID;
    }
    if (wish.kind == TRIAL) {
        // Both limits are themselves allowed.
        if (wish.trialSeconds < CFG_TRIAL_MIN_SECONDS || wish.trialSeconds > CFG_TRIAL_MAX_SECONDS) {
            Print("a trial lasts from %u to %u seconds\n", CFG_TRIAL_MIN_SECONDS, CFG_TRIAL_MAX_SECONDS);
            co_return CFG_ERR_PARA_INVALID;
        }
        wish.description = "a trial"; // its way back leaves another checkpoint behind this one
    }
    if (!NameTrial(wish, false))
        co_return CFG_ERR_IS_TESTRUN;
    // Both are asked before the commit: afterwards the changes are no longer pending, and the next
    // start may have been turned to the running configuration.
    const std::string chosen = OtherStartupFile();
    const bool isEmpty = !HasEdits();
    Reply reply = co_await session.Commit(wish);
    if (reply.result == CFG_INFO_NO_TRIAL &&
        !isEmpty) { // somebody has ended it meanwhile: the changes need it no longer
        wish.persistId.clear();
        reply = co_await session.Commit(wish);
    }
    if (session.IsMissedByStandby(reply)) {
        Print("This is in force here, but not on the standby yet%s.\n",
              reply.result == CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE ? ", whose disk is full" : "");
        // The changes are in force here, so this counts as done, and a script goes on.
        reply.result = CFG_OK;
    }
    if (Tells(reply, CFG_INFO_NO_CHECKPOINT_BUT_OK))
        Print("the changes are effective, but no checkpoint could be kept of them\n");
    if (!reply.result && wish.kind != TRIAL) {
        // An empty commit leaves the chosen file in place, so the usual words about the next start
        // would mislead. Commits that the disk has missed matter more, and TellNextStart speaks of
        // them.
        if (const std::string other = OtherStartupFile(); isEmpty && !other.empty() && !HasMissedCommits(g_pstCfgThis))
            Print("There was nothing to commit: the next start still gives the configuration of %s.\n", other.c_str());
        else
            TellNextStart(chosen);
    }
    if (!reply.result && wish.kind == TRIAL && !Trial())
        Write("There was nothing to try: no trial runs.\n");
    for (const std::string &line : session.FailedLines(reply))
        Print("failed: %s\n", line.c_str());
    TellObjection(reply);
    co_return co_await Show(reply);
}

void Console::TellObjection(const Reply &refusal) const
{
    // The component's result says that it refused; this board's own check of the candidate may
    // find what is wrong. Without a refusal it is not run.
    if (std::string why; refusal.result && CheckCandidate(ViewOf(session.Id()), why))
        Print("%s\n", why.c_str());
}

void Console::TellNextStart(const std::string &chosen)
{
    // The gravest comes first: a full disk loses the change at the next start whatever file is
    // chosen. Next comes the file that was chosen before the commit, and last the case that there
    // is none at all.
    if (HasMissedCommits(g_pstCfgThis))
        Write("The disk has no room for it yet: until there is some, the next start comes without this change.\n");
    else if (!chosen.empty())
        Print("The next start gives the running configuration, and no longer that of %s.\n", chosen.c_str());
    else if (NextStartupFile().empty() && !DoesNextStartContinue(g_pstCfgThis))
        Write("There is no startup file: the next start gives nothing of this before the next save.\n");
}

Task<uint32_t> Console::Discard(std::string)
{
    Reply reply = co_await session.Discard();
    co_return co_await Show(reply);
}

Task<uint32_t> Console::Update(std::string)
{
    Reply reply = co_await session.Update();
    std::vector<uint32_t> edits;
    std::string name;
    // After a conflict the edits are gone through once more, over the view of all systems, for the
    // name of the object that stands in the way. The list of edits is not needed here.
    if (reply.result == CFG_ERR_CONFIG_CONFLICT)
        FindEditsToRepeat(ViewOf(session.Id()).Of(EVERY_VS), session.Id(), edits, &name);
    if (!name.empty())
        Print("%s is in the way\n", name.c_str());
    co_return co_await Show(reply, "update");
}

Task<uint32_t> Console::Validate(std::string)
{
    Reply reply = co_await session.Validate();
    // The reason is printed before the result's own words.
    TellObjection(reply);
    co_return co_await Show(reply);
}

Task<uint32_t> Console::Lock(std::string)
{
    Reply reply = co_await session.Lock();
    co_return co_await Show(reply);
}

Task<uint32_t> Console::Unlock(std::string)
{
    Reply reply = co_await session.Unlock();
    co_return co_await Show(reply);
}

Task<uint32_t> Console::Save(std::string text)
{
    std::string name;
    const uint32_t mine = VsOf(session.Id());
    const std::string usual = mine ? CFG_USUAL_VS_STARTUP : CFG_USUAL_STARTUP;
    const bool isAll = text == "all";
    // Without a name, and for "all", the usual file is meant; which one that is depends on whether
    // the session is in a virtual system.
    if (isAll || !Words(text).Next(name))
        name = usual;
    // The component would save under some names that it does not take for the next start.
    if (!CFG_ValidateFileName(name.c_str(), nullptr))
        co_return Show(CFG_ERR_FILENAME_INVALID);
    Reply reply;
    if (isAll)
        reply = co_await session.SaveAll(name);
    else
        reply = co_await session.Save(name);
    // Saving under the usual name also chooses that file for the next start, if another one was
    // chosen. A copy under a different name leaves the choice alone.
    if (!reply.result && name == usual && name != NextStartupFile(mine)) {
        reply = co_await session.SetStartup(name, true);
        // The file has been written all the same, and this says so before the refusal of the
        // choice is shown.
        if (reply.result)
            Print("%s is saved, but not chosen for the next start:\n", name.c_str());
    }
    if (!reply.result)
        Write(NoteOnSave(name, mine));
    co_return co_await Show(reply);
}

Task<uint32_t> Console::Startup(std::string text)
{
    std::string name;
    if (!Words(text).Next(name))
        co_return Misused("startup");
    Reply reply = co_await session.SetStartup(name);
    const bool isByHand = reply.result == DEP_HMAC_NONE; // it is chosen, and has an integrity code now
    // A file without a code is accepted, so this is no failure; the flag goes on to the search for
    // lines that would be left out.
    if (isByHand)
        reply.result = 0;
    const uint32_t mine = VsOf(session.Id());
    if (!reply.result && ReplaysItsFile(mine))
        Print(
            "The next start gives the configuration of %s. After a commit it gives the running configuration instead; "
            "the file stays as it is.\n",
            name.c_str());
    else if (!reply.result)
        Write(NoteOnChoice());
    // The choice stands even when something in the file has no place in this product. The first
    // such line is shown now, while another file can still be chosen.
    if (const std::string line = reply.result ? "" : LineLeftOut(PLT_StartupPlace(0, mine) + name, isByHand);
        !line.empty())
        Print("Not all of it: this version of the product has no place for %s. That start leaves out such lines, "
              "and what refers to their objects.\n",
              line.c_str());
    co_return co_await Show(reply);
}

Task<uint32_t> Console::Upgrade(std::string words)
{
    if (words.empty())
        co_return Misused("upgrade");
    // Whatever is neither of the two words is taken as a list of files.
    const UpgradeOrder order = words == "abort"     ? UpgradeOrder::ABORT
                               : words == "confirm" ? UpgradeOrder::CONFIRM
                                                    : UpgradeOrder::START;
    std::vector<std::string> models;
    std::istringstream names(order == UpgradeOrder::START ? words : "");
    for (std::string name; names >> name;) {
        // A name is looked for in the folder the person works in; an absolute path takes the
        // folder's place. All files are tested before the order, so a misspelt one starts nothing.
        models.push_back(std::filesystem::path(person.folder) / name);
        if (std::error_code failed; !std::filesystem::is_regular_file(models.back(), failed)) {
            Print("there is no file %s\n", models.back().c_str());
            co_return CFG_ERR_FILE_IS_NOT_EXIST;
        }
    }
    const bool wasActive = IsActive();
    // While this is set StepDown leaves the coroutine alone. It must be cleared as soon as the
    // answer is here, or a later change of roles would not begin Run anew.
    isOrdering = true;
    Reply reply = co_await OrderUpgrade(session.OwnAgent(), order, models);
    isOrdering = false;
    if (const std::string why = WhyNoUpgrade(reply.result, order); !why.empty()) {
        Print("%s\n", why.c_str());
        co_return reply.result;
    }
    // Active before and after, with the upgrade still under way: no other board has taken over.
    // The role has to be noted before the wait, as the order may change it.
    const bool isAlone = wasActive && IsActive() && IsUpgrading(g_pstCfgThis);
    // The new version is what a restart of this board would bring, so the person learns how to go
    // on or to give it up.
    if (isAlone && order != UpgradeOrder::ABORT && VersionAtRestart() == NEXT) {
        Write(g_pstCfgThis->stBackupCb.HaState == CFG_HA_STATE_VALID
                  ? "the upgrade began without a standby: \"upgrade abort\" gives it up, and it can begin anew\n"
                  : "there is no standby: the next start brings the new version, and \"upgrade abort\" gives it up\n");
        co_return reply.result;
    }
    // After an abort without a partner this stands before the result: either the obstacle that
    // Show names next, or what the old version still waits for.
    if (isAlone && order == UpgradeOrder::ABORT)
        Write(reply.result
                  ? "the old version comes back as soon as that is mended:\n"
                  : "there is no standby: the old version comes back when there is one, or with a new start\n");
    co_return co_await Show(reply, "upgrade");
}

} // namespace board
