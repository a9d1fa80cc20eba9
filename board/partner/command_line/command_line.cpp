// The command line's side of the component. It plays configuration text in sessions of its own:
// the saved text at a start, and the differences of a rollback.
#include "backup/backup_cb.h"
#include "board/host/management_network.h"
#include "board/host/product.h"
#include "board/language/configuration_file.h"
#include "board/partner/action.h"
#include "board/partner/agent/session.h"
#include "board/partner/command_line/command_line_template.h"
#include "board/partner/partners.h"
#include "checkpoint/clear/clear_record.h"
#include "file/operation/operation_result.h"
#include "frame/message/response.h"
#include "platform/model/command_block.h"
#include "platform/model/secret.h"
#include "platform/system/place.h"
#include "platform/system/protected_file.h"
#include "query/action.h"
#include "restore/replay/buildrun.h"
#include "restore/replay/second_restore.h"
#include "restore/translation/translation.h"
#include "session/session.h"
#include <set>

namespace board
{
namespace
{

constexpr uint32_t SESSION_BUILDRUN = 1, SESSION_CLEAR = 6;
constexpr uint64_t PATIENCE_MS = 5000; // the longest silence towards those who wait; who has given up waits for 10 s
constexpr uint64_t LONGEST_LINE_MS = 3600000;
constexpr uint32_t CONNECT_MS = 500;
constexpr int MOST_TRIES = 10;
constexpr size_t MOST_REFUSED = 10; // lines of a text, which is played anew without each of them

enum Outcome : uint32_t { GOOD = 0, WARNINGS = 1, FAILED = 2 };

class CommandLine : public Agent
{
public:
    CommandLine() : Agent(PLT_TYPE_CLI)
    {
        constexpr uint32_t AGAIN = 1;
        QEB_ReltmrMsgStart(&timer, Id(), CONNECT_MS, 0, 0, nullptr, AGAIN);
    }
    ~CommandLine() override { QEB_ReltmrStop(timer); }

private:
    void HandleRequest(const DMS_MSG &message) override
    {
        constexpr Row<CommandLine> TABLE[] = {
            {CFG_CFGI_BUILDRUN_RESTORE, &CommandLine::Buildrun},
            {CFG_CFGI_DATA_READY, &CommandLine::Agree},
            {CFG_CFGI_ACTION, &CommandLine::Execute},
            {CFG_CFGI_CANCEL, &CommandLine::Cancel},
            {CFG_CFGI_EDIT_NOTIFY, &CommandLine::Edited},
        };
        if (DMS_QEB_MSG_GET_INTF(&message) == CFG_INTF_TIMER) {
            GiveSigns();
            return Connect();
        }
        if (std::ranges::find(TABLE, message.ucMsgType, &Row<CommandLine>::type) == std::end(TABLE))
            Agent::HandleRequest(message);
        else if (CMF_GetTransType(&message) == CFG_MSGTRANS_TYPE_ORG_REQ)
            Serve(TABLE, message);
    }

    // The component replays text and goes on with an interrupted rollback only with this connection.
    // While another board is the active one, that one's command line has the same identifier.
    void Connect()
    {
        uint32_t role = CFG_HA_ROLE_INVALID;
        HAF_GetSelfHaState(PLT_CFG_PID, &role);
        if (role == CFG_HA_ROLE_MASTER && !PLT_PeerIsConnected(Id(), Component()))
            PLT_PeerConnect(Id(), Component());
    }

    // ---- Playing text

    // One line may take as long as an application needs for it. A line that is never answered must not hold
    // its sender for ever.
    void GiveSigns()
    {
        for (Waiting *one : waiting) {
            const bool isTooLong = PLT_NowMs() - one->lastLine >= LONGEST_LINE_MS;
            if (isTooLong && one->atLine) // it may still be on its way: without its session it comes to nothing
                jobs.Start(End(*std::exchange(one->atLine, nullptr)));
            if (!isTooLong && PLT_NowMs() - one->lastWord >= PATIENCE_MS) {
                StillWorking(one->request);
                one->lastWord = PLT_NowMs();
            }
        }
    }

    struct Play {
        uint32_t result = CFG_OK; // why it could not be played at all
        std::vector<std::string> warnings;
    };

    // A request whose sender waits for a play, and may cancel it.
    class Waiting
    {
    public:
        Waiting(CommandLine &line, const DMS_MSG &request) : request(request), line(line) { line.waiting.insert(this); }
        Waiting(const Waiting &) = delete;
        ~Waiting() { line.waiting.erase(this); }

        const DMS_MSG &request;
        bool cancelled = false;
        const Session *atLine = nullptr; // whose line has no answer yet
        uint64_t lastWord = PLT_NowMs(), lastLine = lastWord;

    private:
        CommandLine &line;
    };

    auto FindWaiting(const DMS_MSG &message)
    {
        return std::ranges::find_if(waiting, [&](const Waiting *one) {
            return DMS_MsgSendCidGet(&one->request) == DMS_MsgSendCidGet(&message) &&
                   TransNo(one->request) == TransNo(message);
        });
    }

    void Cancel(const DMS_MSG &message)
    {
        if (RepeatAnswer(Id(), message))
            return;
        const auto found = FindWaiting(message);
        if (found == waiting.end())
            ExpectCancelled(Id(), message);
        else
            (*found)->cancelled = true;
    }

    // Line after line; a line that is refused is a warning, and the next one follows if it may.
    Task<Play> PlayText(Session &session, std::string text, std::optional<Waiting> &sender, bool goesOn = true)
    {
        Play play;
        const bool isOfOther = IsOfOtherVersion(text);
        for (size_t at = 0; at < text.size() && !play.result && (goesOn || play.warnings.empty());) {
            if (sender && sender->cancelled) {
                play.result = CFG_ERR_CONFIG_CANCEL;
                break;
            }
            std::string line = text.substr(at, text.find('\n', at) - at);
            at += line.size() + 1;
            if (sender)
                sender->atLine = &session;
            const uint64_t since = PLT_NowMs();
            Reply reply = co_await session.Edit(line);
            // A partner was lost, perhaps more than one: nobody else would repeat it.
            for (int tries = 1; reply.result == CFG_ERR_MSG_PROC_TIME_OUT && !sender && tries < MOST_TRIES &&
                                PLT_NowMs() - since < LONGEST_LINE_MS;
                 ++tries)
                reply = co_await session.Edit(line);
            if (reply.result && !session.IsMissedByStandby(reply) &&
                !(isOfOther && HasNothingToUndo(line, ViewOf(session.Id()))))
                play.warnings.push_back(model::WithoutSecrets(line) + ": " + Reason(session, reply.result));
            if (sender) {
                sender->atLine = nullptr;
                sender->lastLine = PLT_NowMs();
            }
        }
        co_return play;
    }

    static std::string Reason(const Session &session, uint32_t result)
    {
        char code[16];
        snprintf(code, sizeof code, "0x%08x", result);
        return session.Error().empty() ? code : session.Error();
    }

    Task<Play> PlayFile(std::string path, Session::Description description, const DMS_MSG *request)
    {
        std::string text;
        if (uint32_t result = ReadTextFile(path, text)) {
            Play play;
            play.result = result;
            co_return play;
        }
        co_return co_await PlayInSession(std::move(text), description, request);
    }

    Task<Play> PlayInSession(std::string text, Session::Description description, const DMS_MSG *request)
    {
        std::optional<Waiting> sender;
        if (request)
            sender.emplace(*this, *request);
        Play play;
        Session session(*this);
        std::erase(text, '\r'); // warnings repeat lines
        description.user = "_cli_";
        play.result = co_await session.Open(description);
        if (play.result)
            co_return play;
        bool oneStage = description.kind == SESSION_BUILDRUN;
        Reply reply = co_await session.Begin(oneStage);
        play.result = reply.result;
        if (!play.result && oneStage)
            play = co_await PlayText(session, std::move(text), sender);
        else if (!play.result)
            play = co_await PlayAndCommit(session, std::move(text), sender);
        co_await session.EndTransaction();
        // The component lets an initialisation's session go only when that is over.
        if (description.kind == CFG_SSN_KIND_CONFIGINIT)
            jobs.Start(End(session));
        else
            co_await session.End();
        co_return play;
    }

    // What an application refuses is a warning, too, and the others take effect without it.
    Task<Play> PlayAndCommit(Session &session, std::string text, std::optional<Waiting> &sender)
    {
        std::vector<std::string> refused;
        for (;;) {
            Play play = co_await PlayText(session, text, sender);
            if (!play.result && sender && sender->cancelled)
                play.result = CFG_ERR_CONFIG_CANCEL;
            if (play.result)
                co_return play;
            Question commit = session.Commit();
            if (sender)
                commit.OnProgress([&] { StillWorking(sender->request); });
            Reply reply = co_await commit;
            play.result = session.IsMissedByStandby(reply) ? CFG_OK : reply.result;
            const std::vector<std::string> failed = session.FailedLines(reply);
            if (reply.result != CFG_ERR_ROLLBACK_SUCCESS || refused.size() >= MOST_REFUSED || !Remove(failed, text)) {
                for (const std::string &line : refused)
                    play.warnings.push_back(model::WithoutSecrets(line) + ": an application has refused it");
                co_return play;
            }
            refused.insert(refused.end(), failed.begin(), failed.end());
            reply = co_await session.Discard();
        }
    }

    static bool Remove(const std::vector<std::string> &lines, std::string &text)
    {
        const size_t before = text.size();
        text.insert(0, "\n");
        for (const std::string &line : lines)
            if (const size_t at = text.find("\n" + line + "\n"); at != text.npos)
                text.erase(at, line.size() + 1);
        text.erase(0, 1);
        return text.size() != before;
    }

    static Task<uint32_t> End(Session session) { co_return co_await session.End(); }

    // ---- Templates

    void Edited(const DMS_MSG &message)
    {
        if (Message notice = Copy(message))
            jobs.Start(Replay(std::move(notice)));
        else
            Answer(message, CFG_ERR_MALLOC_FAILED).Send();
    }

    Task<uint32_t> Replay(Message notice)
    {
        const uint32_t result = co_await ReplayTemplates(*this, CMF_GetSessionID(notice.get()), TransNo(*notice));
        Answer(*notice, result).Send();
        co_return result;
    }

    // ---- A start that replays text

    // What one request asks for: the devices' text, a domain's, both, or a domain's for the second time.
    struct Restoration {
        uint32_t ls = 0, vs = 0;
        std::string devices, domain; // paths
        bool isSecond = false;
    };

    void Buildrun(const DMS_MSG &message)
    {
        constexpr size_t PATH = offsetof(CFG_BUILDRUN_DOMAIN_DATA, szPath),
                         ROOM = sizeof(CFG_BUILDRUN_DOMAIN_DATA::szPath);
        const Bytes second = FindBlock(message, CFG_BLOCK_BUILDRUN_2ND);
        const Bytes domain = second.empty() ? FindBlock(message, CFG_BLOCK_BUILDRUN_DOMAIN) : second;
        Restoration wanted{.ls = Number<uint32_t>(domain, offsetof(CFG_BUILDRUN_DOMAIN_DATA, uiLrID)),
                           .vs = Number<uint32_t>(domain, offsetof(CFG_BUILDRUN_DOMAIN_DATA, uiVrID)),
                           .devices = std::string(TextOf(FindBlock(message, CFG_BLOCK_BUILDRUN_DEVICE), 0, ROOM)),
                           .domain = std::string(TextOf(domain, PATH, ROOM)),
                           .isSecond = !second.empty()};
        if (domain.empty() ? wanted.devices.empty() : domain.size() < sizeof(CFG_BUILDRUN_DOMAIN_DATA))
            return void(Answer(message, CFG_ERR_COMPMSG_INVALID).Send());
        // At once: the component goes on only when this request is out of its way.
        const uint16_t block = wanted.isSecond ? CFG_BLOCK_BUILDRUN_2ND : CFG_BLOCK_BUILDRUN_DOMAIN;
        Writer(Id(), message).Add(block, BytesOf(uint64_t{0})).Send();
        jobs.Start(Restore(std::move(wanted)));
    }

    static uint32_t TextToRestore(const Restoration &wanted, std::string &text)
    {
        uint32_t result = wanted.devices.empty() ? CFG_OK : ReadTextFile(wanted.devices, text);
        if (result || (wanted.domain.empty() && !wanted.devices.empty()))
            return result;
        if (!text.empty())
            text += "\n";
        // A virtual system may have come back with a database, and its file is all that it is to have.
        if (wanted.vs)
            for (const std::string &line : LinesToEmpty(Running(), wanted.vs))
                text += line + "\n";
        std::string own;
        result = ReadTextFile(wanted.domain, own);
        if (!result && KeepsOnlyManagementNetwork())
            result = KeepManagementNetwork(own);
        text += own;
        return result;
    }

    Task<uint32_t> Restore(Restoration wanted)
    {
        CFG_BUILDRUN_REPORT report{.uiLrID = wanted.ls, .uiVrID = wanted.vs};
        co_await Report(CFG_BLOCK_BUILDRUN_BEGIN, BytesOf(report).first(offsetof(CFG_BUILDRUN_REPORT, uiResult)));
        const Session::Description description{.kind = SESSION_BUILDRUN, .vs = wanted.vs};
        std::string text;
        Play play;
        play.result = TextToRestore(wanted, text);
        report.uiPlainText = model::WithoutSecrets(text) != text;
        if (!play.result)
            play = co_await PlayInSession(std::move(text), description, nullptr);
        constexpr size_t MOST_LOGGED = 1000;
        for (size_t i = 0; i < std::min(play.warnings.size(), MOST_LOGGED); ++i)
            CMF_Diag(Id(), CFG_ERR_CMD_EXE_FAILED, "The start leaves out %s", play.warnings[i].c_str());
        if (DMF_IsCfgTransMode())
            ListUntranslated(play.warnings);
        report.uiResult = play.result ? FAILED : play.warnings.empty() ? GOOD : WARNINGS;
        report.uiNeed2nd = report.uiResult == WARNINGS && !wanted.isSecond && !wanted.vs && OffersSecondRestore();
        co_await Report(wanted.isSecond ? CFG_BLOCK_BUILDRUN_END_2ND : CFG_BLOCK_BUILDRUN_END, BytesOf(report));
        co_return play.result;
    }

    // The end of the translator's status file.
    void ListUntranslated(const std::vector<std::string> &warnings)
    {
        untranslated.insert(untranslated.end(), warnings.begin(), warnings.end());
        std::string text = CFG_TRANS_FAILED_NUM + std::to_string(untranslated.size()) + "\r\n";
        for (const std::string &line : untranslated)
            text += line + "\r\n";
        PLT_WriteOver(text, CFG_TRANS_FAILED_FILE);
    }
    std::vector<std::string> untranslated;

    Question Report(uint16_t type, Bytes value)
    {
        return Ask(Writer(Id(), CFG_CFGI_BUILDRUN_RESTORE, 0, NextTransNo()).Add(type, value).Take());
    }

    // ---- Commands that others send: "system-view \r\n load configuration changes FILE commit\r\n"

    void Execute(const DMS_MSG &message)
    {
        if (IsCancelled(Id(), message))
            return void(Answer(message, CFG_ERR_CONFIG_CANCEL).Send());
        // Whoever has asked for it has begun anew, and asks again.
        if (RepeatAnswer(Id(), message) || FindWaiting(message) != waiting.end())
            return;
        message::View view(&message);
        const uint32_t block = view.FirstBlock();
        const uint32_t cid = block ? message::Load<DEP_OBJ_BLOCK>(view.Byte(block)).uiClassId : 0;
        Message request = Copy(message);
        if (!request)
            Answer(message, CFG_ERR_MALLOC_FAILED).Send();
        else
            jobs.Start(cid == CFG_CLASS_CLEAR_CLI   ? Clear(std::move(request))
                       : cid == CFG_CLASS_CLEAR_FOR ? ClearFor(std::move(request))
                                                    : Command(std::move(request)));
    }

    Task<uint32_t> Command(Message request)
    {
        constexpr uint16_t COMMAND = 3;
        constexpr std::string_view EXECUTE = "\r\n execute ";
        const DEP_OBJ_BLOCK *object = ObjectOf(*request);
        std::string command = object ? TextField(object, COMMAND) : "";
        const size_t at = command.find(EXECUTE);
        if (at == command.npos)
            return Load(std::move(request));
        command.erase(0, at + EXECUTE.size());
        return ExecuteFile(std::move(request), command.substr(0, command.find('\r')));
    }

    // "execute NAME": a file of the startup folder, as if the user typed it and each line took effect at
    // once. A refused line fails the command, also when the others are wanted all the same.
    Task<uint32_t> ExecuteFile(Message request, std::string name)
    {
        constexpr uint16_t USER = 1, VS = 2, ON_ERROR = 4, KIND = 5, CHANNEL = 8;
        constexpr uint32_t GO_ON = 1;
        const DEP_OBJ_BLOCK *object = ObjectOf(*request);
        const Session::Description description{.kind = NumberField(object, KIND),
                                               .channel = NumberField(object, CHANNEL),
                                               .vs = NumberField(object, VS),
                                               .user = TextField(object, USER)};
        uint32_t ls = 0, vs = 0;
        DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(request.get()), &ls, &vs, nullptr);
        std::string text;
        Play play;
        play.result =
            PLT_IsOnePart(name) ? ReadTextFile(PLT_StartupPlace(ls, vs) + name, text) : CFG_ERR_FILENAME_INVALID;
        std::optional<Waiting> sender(std::in_place, *this, *request);
        Session session(*this);
        if (!play.result)
            play.result = co_await session.Open(description);
        if (!play.result) {
            const Reply begun = co_await session.Begin(true);
            play.result = begun.result;
            if (!play.result)
                play = co_await PlayText(session, std::move(text), sender, NumberField(object, ON_ERROR) == GO_ON);
        }
        const Information failed[] = {InformationOf(CFG_INFO_COMMAND_FAILED, ("execute " + name).c_str())};
        if (!play.result && play.warnings.empty())
            Answer(*request, CFG_OK).Send();
        else
            Answer(*request, play.result ? play.result : CFG_ERR_CMD_EXE_FAILED, failed).Send();
        if (session.Id() != CFG_SESSION_NONE) { // what is done is done, however that ends
            co_await session.EndTransaction();
            co_await session.End();
        }
        co_return play.result;
    }

    static CFG_CLEAR_IF_CFG_ACTION ClearingOf(const DMS_MSG &request)
    {
        constexpr uint16_t LINES = 5, NAME = 7;
        const void *block = message::View(&request).Byte(sizeof(CFG_CFGI_MSG_HDR));
        CFG_CLEAR_IF_CFG_ACTION record{};
        TextField(block, LINES).copy(reinterpret_cast<char *>(record.aucData80), sizeof record.aucData80 - 1);
        TextField(block, NAME).copy(record.szIfName, sizeof record.szIfName - 1);
        return record;
    }

    // An agent that waits for no action has had an interface cleared: the same as a person here.
    Task<uint32_t> ClearFor(Message request)
    {
        constexpr uint32_t FIELDS = 8;
        const CFG_CLEAR_IF_CFG_ACTION record = ClearingOf(*request);
        Session session(*this);
        Session::Description description;
        description.vs = VsOf(CMF_GetSessionID(request.get()));
        description.user = "_cli_";
        uint32_t result = co_await session.Open(description);
        if (!result) {
            Reply reply = co_await session.Act(CFG_ACTION_CLEAR_PART, BytesOf(record), FIELDS);
            result = reply.result;
            co_await session.End();
        }
        Answer(*request, result).Send();
        co_return result;
    }

    // Removes what belongs to an interface: lines that whoever asks has chosen. It tells how many of
    // them were refused, so that the component may have it try once more.
    Task<uint32_t> Clear(Message request)
    {
        constexpr uint16_t LINES = 6, NUMBER = 6;
        constexpr uint32_t PROGRESS = 4298;
        struct __attribute__((packed)) Parameter {
            uint16_t type = NUMBER, length = sizeof(uint32_t);
            uint32_t value;
        };
        struct __attribute__((packed)) {
            uint32_t result = CFG_OK;
            uint16_t command = 0;
            uint8_t codes = 1, spare = 0;
            CFGI_INFOCODE_ITEM item{PROGRESS, sizeof(Parameter) * 3, 0, 3, 0};
            Parameter refused, line, more;
        } answer;
        message::View view(request.get());
        std::string text = TextField(view.Byte(view.FirstBlock()), LINES);
        const Session::Description description{.kind = SESSION_CLEAR, .vs = VsOf(CMF_GetSessionID(request.get()))};
        Play play = co_await PlayInSession(std::move(text), description, request.get());
        answer.result = play.result;
        answer.refused.value = answer.more.value = static_cast<uint32_t>(play.warnings.size());
        answer.line.value = 0;
        Writer(Id(), *request).Add(CFG_BLOCK_RESULT, BytesOf(answer)).Send();
        co_return play.result;
    }

    Task<uint32_t> Load(Message request)
    {
        constexpr uint16_t VS = 2, COMMAND = 3, KIND = 5, CHANNEL = 8;
        message::View view(request.get());
        const void *block = view.FirstBlock() ? view.Byte(view.FirstBlock()) : nullptr;
        if (block && NumberField(block, KIND) == CFG_SSN_KIND_CONFIGINIT)
            co_return co_await Initialise(*request, NumberField(block, VS), NumberField(block, CHANNEL));
        std::string path = block ? PathIn(TextField(block, COMMAND)) : "";
        if (path.empty()) {
            Answer(*request, CFG_ERR_PARA_INVALID).Send();
            co_return CFG_ERR_PARA_INVALID;
        }
        const Session::Description description{
            .kind = NumberField(block, KIND), .channel = NumberField(block, CHANNEL), .vs = NumberField(block, VS)};
        Play play = co_await PlayFile(path, description, request.get());
        if (!play.warnings.empty())
            WriteWarnings(description.vs, play.warnings);
        Answer(*request, play.result).Send();
        co_return play.result;
    }

    // The script that leads back to the configuration of a new board. The component runs it a second
    // time for what the first has left.
    Task<uint32_t> Initialise(const DMS_MSG &request, uint32_t vs, uint32_t channel)
    {
        std::string text;
        const LineSink add = [&](const std::string &line) { text += line + "\n"; };
        uint32_t result = WriteDifference(Running(DetachedOrFirst(vs)), BaseConfiguration("board_new").Get(), add);
        if (!result) {
            const Session::Description description{.kind = CFG_SSN_KIND_CONFIGINIT, .channel = channel, .vs = vs};
            const Play play = co_await PlayInSession(std::move(text), description, &request);
            result = play.result || play.warnings.empty() ? play.result : CFG_ERR_COMMIT_FAILED;
        }
        Answer(request, result).Send();
        co_return result;
    }

    static std::string PathIn(const std::string &command)
    {
        constexpr std::string_view LOAD = "load configuration changes ";
        size_t at = command.find(LOAD);
        if (at == command.npos)
            return "";
        at += LOAD.size();
        return command.substr(at, command.find(" commit", at) - at);
    }

    // Where the component looks for them after a rollback's pass.
    static void WriteWarnings(uint32_t vs, const std::vector<std::string> &warnings)
    {
        char path[256] = "";
        if (CFG_GetMngCkpFileRelPath(DetachedOrFirst(vs), "rollback-result.chk", path, nullptr))
            return;
        std::string text = "!warning information\r\n";
        for (const std::string &warning : warnings)
            text += warning + "\r\n";
        if (FILE *file = CMF_VFS_FOpen(path, "w")) {
            CMF_VFS_FWrite(file, text.data(), static_cast<uint32_t>(text.size()));
            CMF_VFS_FClose(file);
        }
    }

    uint64_t timer = 0;
    std::set<Waiting *> waiting;
    Jobs jobs;
};

} // namespace

std::unique_ptr<Agent> MakeCommandLine()
{
    return std::make_unique<CommandLine>();
}

} // namespace board
