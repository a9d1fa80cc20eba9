#include "board/console/console.h"

#include <cctype>
#include <charconv>
#include <cstring>
#include <filesystem>
#include <poll.h>
#include <span>
#include <sstream>
#include <sys/eventfd.h>
#include <unistd.h>

#include "board/console/start.h"
#include "board/host/holdings.h"
#include "board/host/ticker.h"
#include "board/language/configuration_file.h"
#include "board/language/word.h"
#include "board/partner/upgrade_service.h"
#include "checkpoint/checkpoint_query.h"
#include "checkpoint/difference/difference_query.h"
#include "checkpoint/user_label.h"
#include "commit/commit_context.h"
#include "commit/commit_request.h"
#include "debug/name_table.h"
#include "file/configuration_file.h"
#include "frame/message/information_code.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "platform/messaging/loop.h"
#include "platform/model/model.h"
#include "query/test_run_abort.h"
#include "vs/life_cycle.h"

namespace board
{
namespace
{

enum Notice : uint8_t { LINE = 1, END_OF_INPUT = 2, READY = 3, ROLE_CHANGED = 4 };
constexpr char DISPLAY_BOARD[] = "display board";

constexpr CFG_VALUE_TEXT REASONS[] = {
    // Edits and commits
    {PLT_DB_EXISTS, "it is there already"},
    {PLT_DB_NOT_FOUND, "there is no such object"},
    {PLT_ERR_STILL_REFERRED_TO, "other objects refer to it"},
    {CFG_ERR_RECORD_NOT_EXIST, "an object refers to one that is no longer there"},
    {CFG_ERR_CONFIG_CONFLICT, "somebody else has changed the same objects; discard your changes and begin anew"},
    {CFG_ERR_HIT_MAX_CONFIG, "one commit cannot hold more changes"},
    {CFG_ERR_EFFECT_WITH_ERR, "an application could not take the change"},
    {CFG_ERR_COMMIT_FAILED, "the commit has failed"},
    {CFG_INFO_LABEL_EXISTS, "another checkpoint has that label"},
    {CFG_INFO_LABEL_TOO_MANY, "no more checkpoints can have a label"},
    // Trials
    {CFG_ERR_IS_TESTRUN, "a trial runs; it must be confirmed or aborted first"},
    {CFG_ERR_TESTRUN_INVALID, "no trial runs"},
    {CFG_ERR_TESTRUN_NOT_THIS_SESSION, "no trial of yours runs"},
    {CFG_ERR_TESTRUN_CANCEL, "a trial is being taken back"},
    {CFG_ERR_TESTRUN_START_FAILED, "no trial: nothing would bring the present configuration back"},
    // Checkpoints
    {CFG_ERR_RESERVEDF, "there is no such checkpoint; \"display checkpoints\" lists them"},
    {CFG_ERR_CKP_NUM_ERR, "no checkpoint lies that many commits back; \"display checkpoints\" lists them"},
    {CFG_ERR_ROLLBACK_NO_DIFF, "nothing has changed since"},
    {CFG_ERR_ROLLBACK_FINISH_WITH_DIFF, "not all changes could be taken back"},
    {CFG_ERR_ROLLBACK_FINISH_WITH_DIFF_WARNING, "not all changes could be taken back, and there were warnings"},
    {CFG_ERR_ROLLBACK_SUCC_WITH_WARNING, "the changes are taken back, but there were warnings"},
    {CFG_ERR_ROLLBACK_FINISH_NO_CHECKPOINT, "the changes are taken back, but no checkpoint was kept of it"},
    {CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE, "the disk has no room for a checkpoint"},
    // Files
    {CFG_ERR_FILENAME_INVALID, "that is no name for a startup file: NAME.dat, .cfg, .zip or .db, without a folder; "
                               "in a virtual system only .cfg or .zip"},
    {CFG_ERR_FILE_IS_NOT_EXIST, "there is no such file"},
    {CFG_ERR_HAVE_DIR_WITH_SAME_NAME, "a folder has that name"},
    {CFG_ERR_NOT_ENOUGH_DISK_SPACE, "the disk is full"},
    {CFG_ERR_SAVE_FAILED, "the file could not be saved"},
    // Locks, and others at work
    {CFG_ERR_OTHER_USER_LOCK, "somebody else has locked the configuration"},
    {CFG_ERR_IS_USER_LOCK, "the configuration is locked already"},
    {CFG_ERR_IS_USER_UNLOCKED, "the configuration is not locked"},
    {CFG_ERR_SYSTEM_LOCKED, "the system has locked the configuration for work of its own"},
    {CFG_ERR_SYSTEM_BUSY, "the system is busy"},
    {CFG_ERR_SYSTEM_NOT_READY, "the system is not ready yet"},
    {CFG_INFO_VSN_LOCKED_BY_ADMIN, "the system is busy"},
    {CFG_INFO_ADMIN_LOCKED_BY_VSN, "the system is busy with a virtual system"},
    {CFG_ERR_IS_COMMIT, "a commit is under way"},
    {CFG_ERR_IS_SAVE, "a save is under way"},
    {CFG_ERR_IS_ROLLBACK, "a rollback is under way"},
    {CFG_ERR_IS_ON_BATCH_BACKUP, "the standby is being filled"},
    {CFG_ERR_BACKUP_GONE_ON_BATCH_BAK, "the other board has gone meanwhile"},
    {CFG_ERR_IS_ISSU, "an upgrade is under way"},
    {CFG_ERR_SYSTEM_ON_ISSU, "an upgrade is under way"},
    {CFG_ERR_INVLID_MIM_VER, "the version of the data model is not the right one"},
    {CFG_ERR_MIM_INVALIDATA, "the data model has no place for it; the log says more"},
    {CFG_ERR_OP_TYPE_INVALID, "that cannot be done at this point"},
};

constexpr CFG_VALUE_TEXT NOTICES[] = {
    {CFG_INFO_TRIAL_ABORT_BEGUN, "the trial's time is up: its changes are taken back"},
    {CFG_INFO_TRIAL_ABORT_FAILED, "the trial's time is up, but its changes could not be taken back"},
    {341, "uncommitted changes were lost when the other board took over"},
};

bool IsActive()
{
    return g_pstCfgThis && IsActiveBoard(g_pstCfgThis);
}

// The one display that needs no session.
bool ServeAsStandby(const std::string &line)
{
    if (line != DISPLAY_BOARD || IsActive())
        return false;
    fputs(Holdings().c_str(), stdout);
    fflush(stdout);
    return true;
}

void ShowNotice(const Agent::Notice &notice)
{
    if (const std::string words = WordsFor(NOTICES, notice.code); !words.empty())
        printf("%s\n", words.c_str());
    if (!notice.text.empty())
        printf("%s\n", notice.text.c_str());
    fflush(stdout);
}

// In words; a result that has none comes with its name and number.
std::string TextOf(uint32_t result)
{
    char code[96];
    if (result > CFG_ERR_BASE && result - CFG_ERR_BASE < std::size(g_apszCfgErrCodeNameTbl))
        snprintf(code, sizeof code, "failed with %s, 0x%08x", g_apszCfgErrCodeNameTbl[result - CFG_ERR_BASE], result);
    else
        snprintf(code, sizeof code, "failed with 0x%08x", result);
    return WordsFor(REASONS, result, code);
}

// A commit that has merely "failed" may say why in the first item behind a result.
std::string TextOf(const Reply &refusal)
{
    message::View view(refusal.message.get());
    if (refusal.result == CFG_ERR_COMMIT_FAILED)
        for (message::Walk walk(view); walk; ++walk) {
            const auto item = Number<uint32_t>({walk.Value(), walk.Head().length}, sizeof(CFG_CFGI_RESULT));
            if (std::string words = WordsFor(REASONS, item); !words.empty())
                return words;
        }
    return TextOf(refusal.result);
}

// A rollback that has run is answered with 0, and an information code says what it has left undone.
uint32_t OutcomeOfRollback(const Reply &reply)
{
    const DMS_MSG *answer = reply.message.get();
    for (uint32_t i = 0; !reply.result && i < CMF_GetInfoCodeNum(answer); ++i)
        for (const uint32_t outcome : {CFG_ERR_ROLLBACK_FINISH_WITH_DIFF, CFG_ERR_ROLLBACK_FINISH_WITH_DIFF_WARNING,
                                       CFG_ERR_ROLLBACK_SUCC_WITH_WARNING, CFG_ERR_ROLLBACK_FINISH_NO_CHECKPOINT}) {
            CFG_INFOCODE_PARAS told{};
            uint32_t code = outcome;
            CFG_InfoCodeParas_InitByErrCode(&told, &code, g_pstCfgThis);
            if (told.uiInfoCode == CMF_GetInfoCodeID(CMF_GetInfoCodeHandle(answer, i)))
                return outcome;
        }
    return reply.result;
}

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
    for (const MIM_FIELD_INFO &field : std::span(info.pstField, info.usFieldNum))
        if (field.ucFlags & PLT_FIELD_KEY)
            keys.append(" ").append(PlaceholderOf(field));
        else
            others.append(" [").append(field.acName).append(" ").append(PlaceholderOf(field)).append("]");
    return info.acName + keys + others;
}

bool ReadNumber(std::string_view word, uint32_t &number)
{
    auto [end, mistake] = std::from_chars(word.data(), word.data() + word.size(), number);
    return mistake == std::errc() && end == word.data() + word.size();
}

// The component lists and takes a checkpoint's own number, and its history shows a greater one. People
// see that one everywhere. Automatic checkpoints have but one number.
std::string ShownNumber(const std::string &own)
{
    uint32_t number = 0;
    const bool isOfCommit = ReadNumber(own, number) && number < CFG_CYCLE_CKP_BASE_NUM - CFG_CKP_SHOWN_BASE_NUM;
    return isOfCommit ? std::to_string(number + CFG_CKP_SHOWN_BASE_NUM) : own;
}

std::string OwnNumber(const std::string &shown)
{
    uint32_t number = 0;
    const bool isOfCommit =
        ReadNumber(shown, number) && number >= CFG_CKP_SHOWN_BASE_NUM && number < CFG_CYCLE_CKP_BASE_NUM;
    return isOfCommit ? std::to_string(number - CFG_CKP_SHOWN_BASE_NUM) : shown;
}

} // namespace

struct Console::Command {
    const char *name, *usage, *what;
    Task<uint32_t> (Console::*run)(std::string words);
    bool needsSession;
};
const Console::Command Console::COMMANDS[] = {
    {"help", "help [CLASS]", "this list, or the fields of a class", &Console::Help, false},
    {"enter", "enter NAME", "goes on in a virtual system; \"root\" is the board itself", &Console::Enter, false},
    {"display", "display [current|candidate|startup]", "a configuration; the running one by default", &Console::Display,
     true},
    {"display", "display checkpoints", "what a rollback can go back to, newest first", &Console::Display, true},
    {"display", "display history [ID]", "what each commit has changed, newest first, or one of them", &Console::Display,
     true},
    {"display", DISPLAY_BOARD, "what both boards must agree on; also on a standby", &Console::Display, true},
    {"debug", "debug [TYPE [NUMBER]...]", "the display of a debug type; without one, the types", &Console::Debug,
     false},
    {"terminal", "terminal [monitor|debugging on|off]",
     "what is shown here unasked; alone: the session's number, for a trace", &Console::Terminal, true},
    {"changes", "changes", "what the next commit will change", &Console::Changes, true},
    {"validate", "validate", "checks the changes", &Console::Validate, true},
    {"commit", "commit [trial SECONDS] [label NAME]", "makes the changes effective, or confirms a trial",
     &Console::Commit, true},
    {"commit", "commit abort", "ends a trial at once", &Console::Commit, true},
    {"discard", "discard", "gives the changes up", &Console::Discard, true},
    {"lock", "lock", "keeps others from changing anything", &Console::Lock, true},
    {"unlock", "unlock", "", &Console::Unlock, true},
    {"save", "save [NAME.dat]", "keeps the running configuration for the next start", &Console::Save, true},
    {"save", "save all", "the same for every virtual system", &Console::Save, true},
    {"rollback", "rollback ID", "goes back to a checkpoint", &Console::Rollback, true},
    {"rollback", "rollback last N", "goes back by that many commits", &Console::Rollback, true},
    {"upgrade", "upgrade [MODEL...]", "starts the standby with the product in these files, and lets it take over",
     &Console::Upgrade, false},
    {"upgrade", "upgrade confirm|abort", "ends the upgrade, or turns it back", &Console::Upgrade, false},
};

// ---- Input ----------------------------------------------------------------------------------------

Console::Console(Agent &line, std::function<bool()> isReady, int input, bool prompts, bool isAtStart)
    : Partner(998), isReady(std::move(isReady)), session(line), prompts(prompts), isAtStart(isAtStart),
      isStandby(!IsActive()), wasStandby(isAtStart && isStandby), stop(eventfd(0, 0)),
      reader([this, input] { ReadInput(input); })
{
    line.OnNotice(ShowNotice);
    messaging::process.afterMessage = [this] { Watch(); };
    work = Run();
}

Console::~Console()
{
    messaging::process.afterMessage = nullptr;
    eventfd_write(stop, 1);
    reader.join();
    close(stop);
}

// On a thread of its own, because a read may take for ever.
void Console::ReadInput(int input)
{
    std::string text;
    char piece[4096];
    for (;;) {
        pollfd sources[] = {{input, POLLIN, 0}, {stop, POLLIN, 0}};
        if (poll(sources, 2, -1) < 0 || sources[1].revents)
            return;
        ssize_t length = read(input, piece, sizeof piece);
        if (length <= 0)
            break;
        text.append(piece, static_cast<size_t>(length));
        for (size_t end; (end = text.find('\n')) != text.npos; text.erase(0, end + 1))
            Post(text.substr(0, end), LINE);
    }
    if (!text.empty())
        Post(text, LINE);
    Post("", END_OF_INPUT);
}

void Console::Post(const std::string &line, uint8_t kind)
{
    uint32_t length = sizeof(DMS_MSG) + static_cast<uint32_t>(line.size());
    DMS_MSG *message = QEB_MsgAlloc_F(Id(), length, __FILE__, __LINE__);
    if (!message)
        return;
    message->ucMsgType = kind;
    line.copy(reinterpret_cast<char *>(message + 1), line.size());
    QEB_SEND_MSG(Id(), QEB_MSG_QUE_ID_APP_1ST, 0x017F, message, length);
}

// No message tells an agent that the board is ready, or what its role is.
void Console::Watch()
{
    if (starting && !isReadyTold && (isReadyTold = isReady()))
        Post("", READY);
    if (isStandby == IsActive()) {
        isStandby = !isStandby;
        Post(isStandby ? "standby" : "", ROLE_CHANGED);
    }
}

void Console::Handle(const DMS_MSG &message)
{
    std::string line(reinterpret_cast<const char *>(&message + 1), DMS_MsgLenGet(&message) - sizeof message);
    if (message.ucMsgType == READY) {
        isReadyTold = false;
        return starting ? std::exchange(starting, {}).resume() : void();
    }
    if (message.ucMsgType == ROLE_CHANGED)
        return line.empty() ? TakeOver() : StepDown();
    if (!prompts && ServeAsStandby(line))
        return;
    lines.push_back(message.ucMsgType == LINE ? std::optional(line) : std::nullopt);
    if (waiting)
        std::exchange(waiting, {}).resume();
}

// The session has ended with the component's life as the active one, and what it has asked is never answered.
void Console::StepDown()
{
    session.Forget();
    vs = 0;
    wasStandby = true;
    if (work.Done() || isOrdering)
        return;
    if (!waiting && !starting) {
        printf("this board has become the standby: look at the other one for what became of the command\n");
        failed = true;
    } else if (prompts) {
        printf("\n");
    }
    RunAnew();
}

void Console::TakeOver()
{
    if (prompts && waiting) {
        printf("\n");
        RunAnew();
    }
}

void Console::RunAnew()
{
    waiting = starting = {};
    work = {};
    work = Run();
}

std::optional<std::string> Console::NextLine::await_resume()
{
    std::optional<std::string> line = std::move(console.lines.front());
    console.lines.pop_front();
    return line;
}

// ---- Commands --------------------------------------------------------------------------------------

// Lines from a pipe wait for the board to be the active one. A person is told that it is not: what he
// has typed at a standby must not be carried out by a take-over hours later.
Task<uint32_t> Console::Run()
{
    for (bool isGreeted = false; prompts || !failed;) { // what follows may build on what was refused
        if (!IsActive())
            isGreeted = false;
        if (!isGreeted && (IsActive() || (!prompts && isAtStart))) {
            co_await Ready{*this};
            co_await Greet();
            isGreeted = true;
        }
        if (prompts)
            printf(IsActive() ? "> " : "standby> ");
        fflush(stdout);
        std::optional<std::string> line = co_await NextLine{*this};
        if (!line || *line == "quit" || *line == "exit")
            break;
        failed = co_await Obey(*line) != CFG_OK;
    }
    if (session.Id() != CFG_SESSION_NONE)
        co_await session.End();
    PLT_Stop();
    co_return CFG_OK;
}

Task<uint32_t> Console::Greet()
{
    if (std::exchange(isAtStart, false) || (prompts && wasStandby))
        co_await AfterStart();
    if (prompts)
        printf("The configuration is ready. \"help\" lists the commands.\n");
    co_return CFG_OK;
}

Task<uint32_t> Console::AfterStart()
{
    if (StartReport report = ReportOfStart(wasStandby); prompts || !report.isClean)
        fputs(report.text.c_str(), stdout);
    if (!LacksStartupDatabase())
        co_return CFG_OK;
    uint32_t result = co_await Open();
    if (!result)
        result = co_await MakeStartupDatabase(session);
    if (result)
        printf("Commits will not outlast a restart before they are saved: %s\n", TextOf(result).c_str());
    co_return result;
}

Task<uint32_t> Console::Obey(std::string line)
{
    if (ServeAsStandby(line))
        co_return CFG_OK;
    Words words(line);
    std::string name;
    words.Next(name);
    for (const Command &command : COMMANDS) {
        if (name != command.name)
            continue;
        uint32_t result = command.needsSession ? co_await Open() : CFG_OK;
        if (!result)
            result = co_await (this->*command.run)(std::string(words.Rest()));
        co_return result;
    }
    if (name.empty())
        co_return CFG_OK;
    uint32_t result = co_await Open();
    if (result)
        co_return result;
    Reply reply = co_await session.Edit(line);
    if (!session.Error().empty()) {
        printf("%s\n", session.Error().c_str());
        co_return reply.result;
    }
    co_return co_await ShowWithHolder(reply);
}

Task<uint32_t> Console::Open()
{
    if (!IsActive() && prompts) {
        puts(PLT_IsElsewhere(PLT_CFG_PID) ? "this board is the standby: the configuration is the other one's"
                                          : "no board is active, and this one may lack commits: start the one that was "
                                            "active last, without --standby");
        co_return CFG_ERR_SYSTEM_NOT_READY;
    }
    if (!IsActive())
        co_await Ready{*this};
    if (session.Id() != CFG_SESSION_NONE)
        co_return CFG_OK;
    Session::Description description{.vs = vs};
    uint32_t result = co_await session.Open(description);
    if (!result) {
        Reply reply = co_await session.Begin();
        result = reply.result;
    }
    if (result)
        printf("no session: %s\n", TextOf(result).c_str());
    co_return result;
}

uint32_t Console::Misused(std::string_view name)
{
    for (const Command &command : COMMANDS)
        if (name == command.name)
            printf("usage: %s\n", command.usage);
    return CFG_ERR_PARA_INVALID;
}

uint32_t Console::Show(const Reply &reply)
{
    if (reply.result)
        printf("%s\n", TextOf(reply).c_str());
    return reply.result;
}

Task<uint32_t> Console::ShowWithHolder(const Reply &reply)
{
    Show(reply);
    const std::string holder = co_await session.NameHolder(reply);
    if (!holder.empty())
        printf("it is held by %s\n", holder.c_str());
    co_return reply.result;
}

Task<uint32_t> Console::Help(std::string name)
{
    if (!name.empty()) {
        const MIM_CLASS_INFO *info = ClassNamed(name);
        printf("%s\n", (info ? UsageOf(*info) : "no such class: " + name).c_str());
        co_return info ? CFG_OK : CFG_ERR_CLASS_INVALID;
    }
    printf("%-38s sets fields; the object is made when it is missing\n%-38s clears fields, or deletes the object\n",
           "CLASS KEY... [FIELD VALUE]...", "undo CLASS KEY... [FIELD]...");
    for (const Command &command : COMMANDS)
        printf("%-38s %s\n", command.usage, command.what);
    printf("%-38s ends the board\n", "quit");

    constexpr size_t WIDTH = 100;
    std::string own;
    printf("\nThe product's classes:\n");
    for (const MIM_CLASS_INFO *info : Classes()) {
        if (IsOfProduct(info->uiCid)) {
            printf("  %s\n", UsageOf(*info).c_str());
            continue;
        }
        if (own.empty() || own.size() - own.rfind('\n') + strlen(info->acName) > WIDTH)
            own += "\n ";
        own.append(" ").append(info->acName);
    }
    printf("The system's own:%s\n", own.c_str());
    co_return CFG_OK;
}

Task<uint32_t> Console::Enter(std::string name)
{
    uint32_t wanted = 0;
    if (CFG_GetVsIdByVsName(name.c_str(), &wanted, g_pstCfgThis)) {
        printf("no such virtual system: %s\n", name.c_str());
        co_return CFG_ERR_LRVR_NOT_EXSIT;
    }
    if (session.Id() != CFG_SESSION_NONE) {
        if (DEP_SessionGetAtomNum(session.Id())) {
            printf("commit or discard the changes first\n");
            co_return CFG_ERR_SYSTEM_BUSY;
        }
        co_await session.End();
    }
    const uint32_t left = std::exchange(vs, wanted);
    const uint32_t result = co_await Open();
    if (result)
        vs = left;
    co_return result;
}

Task<uint32_t> Console::Display(std::string words)
{
    constexpr struct {
        const char *name;
        uint32_t which;
    } SOURCES[] = {{"", CFG_BUILDRUN_RUNNING},
                   {"current", CFG_BUILDRUN_RUNNING},
                   {"candidate", CFG_BUILDRUN_UNCOMMITTED},
                   {"startup", CFG_BUILDRUN_NEXT_STARTUP}};
    if (words == "board") {
        fputs(Holdings().c_str(), stdout);
        co_return CFG_OK;
    }
    if (words == "checkpoints")
        co_return co_await DisplayCheckpoints();
    if (words == "history" || words.starts_with("history "))
        co_return co_await DisplayHistory(words.substr(words.find_last_of(' ') + 1));
    for (const auto &source : SOURCES) {
        if (words != source.name)
            continue;
        std::string text;
        uint32_t result = co_await session.Display(text, source.which);
        std::erase(text, '\r');
        fputs(result ? (TextOf(result) + "\n").c_str() : text.c_str(), stdout);
        co_return result;
    }
    co_return Misused("display");
}

Task<uint32_t> Console::Changes(std::string)
{
    const Configuration mine = ViewOf(session.Id());
    if (mine.cdb != PLT_DB_NONE)
        WriteDifference(
            mine.Committed(), mine, [](const std::string &line) { printf("%s\n", line.c_str()); }, Secrets::Hidden);
    co_return CFG_OK;
}

Task<uint32_t> Console::Commit(std::string text)
{
    constexpr uint8_t ABORT = 2, TRIAL = 3;
    Session::CommitWish wish;
    Words words(text);
    if (text == "abort") {
        wish.kind = ABORT;
        Reply reply = co_await session.Commit(wish);
        co_return Show(reply);
    }
    for (std::string word, value; words.Next(word);) {
        bool hasValue = words.Next(value);
        if (hasValue && word == "label")
            wish.label = value;
        else if (hasValue && word == "trial" && ReadNumber(value, wish.trialSeconds))
            wish.kind = TRIAL;
        else
            co_return Misused("commit");
    }
    if (IsNoUserLabel(wish.label.c_str())) { // the component asks this only of a label that is set afterwards
        printf("a label does not begin with a digit, and is not \"-\"\n");
        co_return CFG_INFO_LABEL_INVALID;
    }
    if (wish.kind == TRIAL &&
        (wish.trialSeconds < CFG_TRIAL_MIN_SECONDS || wish.trialSeconds > CFG_TRIAL_MAX_SECONDS)) {
        printf("a trial lasts from %u to %u seconds\n", CFG_TRIAL_MIN_SECONDS, CFG_TRIAL_MAX_SECONDS);
        co_return CFG_ERR_PARA_INVALID;
    }
    const std::string chosen = OtherStartupFile();
    Reply reply = co_await session.Commit(wish);
    for (const std::string &line : session.FailedLines(reply))
        printf("failed: %s\n", line.c_str());
    if (!reply.result && !chosen.empty() && wish.kind != TRIAL)
        co_await TellNextStart(chosen);
    co_return co_await ShowWithHolder(reply);
}

// The component has answered, and saves what the next start needs.
Task<uint32_t> Console::TellNextStart(std::string chosen)
{
    constexpr uint32_t LONGEST_MS = 30000, TICK_MS = 50;
    Ticker ticker(*this, TICK_MS); // it ends with this task, also at a step-down
    const std::function<bool()> isKept = [] { return OtherStartupFile().empty(); };
    const uint32_t result = co_await ticker.Until(isKept, LONGEST_MS);
    if (result)
        printf("The next start gives the configuration of %s, without this commit, until the next save.\n",
               chosen.c_str());
    else
        printf("The next start gives the running configuration, and no longer that of %s.\n", chosen.c_str());
    co_return result;
}

Task<uint32_t> Console::Discard(std::string)
{
    Reply reply = co_await session.Discard();
    co_return Show(reply);
}

Task<uint32_t> Console::Validate(std::string)
{
    Reply reply = co_await session.Validate();
    co_return Show(reply);
}

Task<uint32_t> Console::Lock(std::string)
{
    Reply reply = co_await session.Lock();
    co_return co_await ShowWithHolder(reply);
}

Task<uint32_t> Console::Unlock(std::string)
{
    Reply reply = co_await session.Unlock();
    co_return co_await ShowWithHolder(reply);
}

Task<uint32_t> Console::Save(std::string text)
{
    std::string name;
    const bool isAll = text == "all";
    if (isAll || !Words(text).Next(name))
        name = VsOf(session.Id()) ? USUAL_VS_STARTUP_FILE : USUAL_STARTUP_FILE;
    // The component would save under some names that it does not take for the next start.
    if (!CFG_ValidateFileName(name.c_str(), nullptr))
        co_return Show({.result = CFG_ERR_FILENAME_INVALID});
    Reply reply;
    if (isAll)
        reply = co_await session.SaveAll(name);
    else
        reply = co_await session.Save(name);
    if (!reply.result && (VsOf(session.Id()) || name != NextStartupFile()))
        reply = co_await session.SetStartup(name);
    co_return Show(reply);
}

Task<uint32_t> Console::Rollback(std::string text)
{
    Words words(text);
    std::string word, number;
    Session::Earlier earlier;
    uint32_t id = 0;
    if (words.Next(word) && word == "last" && words.Next(number) && ReadNumber(number, earlier.commits))
        word.clear();
    else if (ReadNumber(word, id))
        earlier.id = OwnNumber(word);
    else
        co_return Misused("rollback");
    Reply reply = co_await session.Rollback(earlier);
    reply.result = OutcomeOfRollback(reply);
    co_return Show(reply);
}

Task<uint32_t> Console::Upgrade(std::string words)
{
    const UpgradeOrder order = words == "abort"     ? UpgradeOrder::ABORT
                               : words == "confirm" ? UpgradeOrder::CONFIRM
                                                    : UpgradeOrder::START;
    std::vector<std::string> models;
    std::istringstream names(order == UpgradeOrder::START ? words : "");
    for (std::string name; names >> name;) {
        if (std::error_code failed; !std::filesystem::is_regular_file(name, failed))
            co_return Misused("upgrade");
        models.push_back(std::filesystem::absolute(name));
    }
    const bool wasActive = IsActive();
    isOrdering = true;
    Reply reply = co_await OrderUpgrade(session.OwnAgent(), order, models);
    isOrdering = false;
    if (!reply.result && wasActive && IsActive() && IsUpgrading(g_pstCfgThis))
        puts("there is no standby: start the board again to end the upgrade");
    co_return Show(reply);
}

Task<uint32_t> Console::DisplayCheckpoints()
{
    std::vector<std::string> rows;
    uint32_t result = co_await session.Query(rows, CFG_CLASS_CKP_LIST, {});
    if (result) {
        printf("%s\n", TextOf(result).c_str());
        co_return result;
    }
    constexpr size_t LEFT_OUT = offsetof(CFG_CKP_REC, szCommitId);
    printf("%-12s%-21s%-12s%s\n", "ID", "time", "user", "label and description");
    for (const std::string &row : rows) {
        CFG_CKP_REC record{};
        row.copy(reinterpret_cast<char *>(&record) + LEFT_OUT, sizeof record - LEFT_OUT);
        const CFG_REC_TIME &time = record.stTime;
        printf("%-12s%04u-%02u-%02u %02u:%02u:%02u  %-12s%s %s\n", ShownNumber(record.szCommitId).c_str(), time.usYear,
               time.ucMonth, time.ucDay, time.ucHour, time.ucMinute, time.ucSecond, record.UserName, record.UserLabel,
               record.Descrip);
    }
    co_return CFG_OK;
}

Task<uint32_t> Console::DisplayHistory(std::string id)
{
    std::vector<Session::Condition> conditions;
    if (id != "history")
        conditions.push_back({CFG_DIFF_COND_CKP, OwnNumber(id) + '\0'});
    std::vector<std::string> pages;
    uint32_t result = co_await session.Query(pages, CFG_CLASS_CFG_DIFF, conditions);
    if (result)
        printf("%s\n", TextOf(result).c_str());
    for (const std::string &page : pages) {
        CFG_DIFF_REC record{};
        page.copy(reinterpret_cast<char *>(&record), sizeof record);
        std::string text(record.szText, strnlen(record.szText, sizeof record.szText));
        std::erase(text, '\r');
        fputs(text.c_str(), stdout);
    }
    co_return result;
}

} // namespace board
