/*
 * Turns the wishes of a user or tool into requests to the component and reads what comes back.
 * Open gets the session number that later requests carry, and End gives it up. Edit checks a line
 * here before sending it and remembers it by its transaction number, so that FailedLines can name
 * the lines a commit's answer complains of. Actions and queries are built with the CMF functions
 * instead. Long answers come in parts, and the requests for them share one transaction number.
 */
#include "board/partner/agent/session.h"

#include <algorithm>
#include <cstring>

#include "board/language/objection.h"
#include "checkpoint/rollback/rollback.h"
#include "commit/commit_context.h"
#include "commit/commit_parameter.h"
#include "commit/commit_request.h"
#include "file/inner_transaction.h"
#include "file/save/save.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "platform/model/command_block.h"
#include "query/action.h"
#include "query/buildrun.h"
#include "query/difference_sync.h"
#include "query/display/session_display.h"
#include "query/inner/inner_config.h"
#include "session/end_session.h"
#include "session/lock/lock_config.h"
#include "session/lock/user_lock.h"
#include "session/transaction.h"
#include "vs/reset.h"

namespace board
{
namespace
{

constexpr uint16_t CREATE_TRANSACTION = 1; // blocks

// These structures begin with a block head, but Add takes type and value separately, so the head
// is left off.
template <class T> Bytes WithoutHead(const T &block)
{
    return BytesOf(block).subspan(sizeof(CFG_CFGI_BLOCK));
}
Bytes TextBytes(const std::string &text)
{
    return {reinterpret_cast<const uint8_t *>(text.c_str()), text.size() + 1};
}

// Queries for text: the steps, the one block of their requests, and the place in the first answer
// of the database that the component has made for the query, if any.
enum : uint16_t { START = 79, NEXT = 37, END = 80 };
// The place 180 counts the message header and the block head too; both are taken off to get the
// place within the block's value.
constexpr size_t QUERY_SIZE = 140, QUERY_TYPE = 180 - sizeof(CFG_CFGI_MSG_HDR) - sizeof(CFG_CFGI_BLOCK);
constexpr uint32_t DATABASE = 56;

// What a page of text looks like: the text has its own length in front of it.
std::string_view PageOf(const DMS_MSG &message)
{
    constexpr size_t LENGTH = 66, TEXT = 68;
    message::View view(&message);
    size_t length = view.Get<uint16_t>(LENGTH);
    // The length counts its own two bytes: 10 means 8 characters from place 68 on. A length under
    // 2, or one that leads past the end of the message, gives an empty page. What is returned
    // points into the message and must be copied before that goes.
    if (length < 2 || TEXT + length - 2 > view.Length())
        return {};
    return {reinterpret_cast<const char *>(view.Byte(TEXT)), length - 2};
}

} // namespace

Task<uint32_t> Session::Open(const Description &description)
{
    static uint32_t lastChannel = 0;
    CFG_DELETE_SESSION_BODY body{};
    CFG_SESSION_CREATE_BLOCK &wanted = body.stValue;
    wanted.usSessionId = CFG_SESSION_NONE;
    wanted.usCreateMode = description.createMode;
    // Sessions that bring no channel get 1, 2 and so on from a counter that all sessions of the
    // process share.
    wanted.uiChannelID = description.channel ? description.channel : ++lastChannel;
    wanted.uiSessionType = description.kind;
    replays = description.kind != 0;
    wanted.uiLrId = ls = OwnLogicalSystem(); // an agent serves that of its board
    wanted.uiVrId = vs = description.vs;
    wanted.uiUserGroupId = description.userGroup;
    model::Store(wanted.aucTerminalInfo, CFG_TERMINAL_IPV4);
    // One byte is kept back so that the name stays ended by a zero; a longer one is cut.
    description.user.copy(wanted.aucUserName, sizeof wanted.aucUserName - 1);
    Writer request = Request(CFG_CFGI_CREATE_SESSION);
    // Open reads the description before it returns; the waiting is done in TakeId, which owns the
    // request, so the description need not outlive the call.
    return TakeId(request.Add(CFG_BLOCK_DELETE_SESSION, WithoutHead(body)).Take());
}

Task<uint32_t> Session::TakeId(Message request)
{
    Reply reply = co_await agent.Ask(std::move(request));
    if (reply.result == CFG_OK)
        id = reply.Session();
    co_return reply.result;
}

Task<uint32_t> Session::End()
{
    CFG_DELETE_SESSION_BODY body{};
    body.stValue.usSessionId = id;
    Writer request = Request(CFG_CFGI_DELETE_SESSION);
    request.Add(CFG_BLOCK_DELETE_SESSION, WithoutHead(body));
    Reply reply = co_await Ask(request);
    // If refused, the session keeps its number, and End can be tried again.
    if (reply.result == CFG_OK)
        id = CFG_SESSION_NONE;
    co_return reply.result;
}

Asker::Question Session::Begin(bool oneStage, uint16_t waitSeconds, uint16_t conflictSeconds)
{
    CFG_CREATE_TRANS_BLOCK block{};
    block.ucEffectMode = oneStage;
    Writer request = Request(CFG_CFGI_CREATE_TRANS);
    request.Add(CREATE_TRANSACTION, WithoutHead(block));
    // A conflict time alone has no effect: with no waiting time the block is left out.
    if (waitSeconds)
        request.Add(
            CFG_SSN_BLOCK_WAIT,
            BytesOf(CFG_SSN_WAIT_PARA{.ucWaitMode = 2, .usWaitTime = waitSeconds, .usConflictTime = conflictSeconds}));
    return Ask(request);
}

Asker::Question Session::EndTransaction()
{
    Writer request = Request(CFG_CFGI_DELETE_TRANS);
    return Ask(request);
}

Task<Reply> Session::Edit(std::string line)
{
    const Configuration mine = ViewOf(id);
    std::optional<Command> command = ReadCommand(line, mine, error, Misfits::Refused, &isErrorOfForm);
    if (command)
        error = ObjectionTo(command->row.View(), mine, !replays && !command->undo);
    // Nothing is sent in two cases: with an error the reply says CFG_ERR_PARA_INVALID, and where
    // the line gives neither a command nor an error it says CFG_OK. Both replies have no message.
    if (!command || !error.empty())
        co_return Reply{error.empty() ? CFG_OK : CFG_ERR_PARA_INVALID, nullptr};
    std::vector<uint8_t> block = BlockOf(*command, mine);
    Reply reply = co_await EditBlocks(block, 1);
    // A commit's results name an edit by 16 bits, so the number is cut to match: 0x10005 is kept
    // as 5. A reply without changes clears all the lines remembered so far.
    if (reply.HasChanges())
        lines[static_cast<uint16_t>(TransNo(*reply.message))] = std::move(line);
    else
        lines.clear();
    // Where edits are committed at once the commit's result comes first, and then what the edit says.
    message::View view(reply.message.get());
    // The first result that is not zero wins: 0, 0, 7 gives 7. A reply that has already failed is
    // left alone.
    for (message::Walk walk(view); walk && !reply.result; ++walk)
        if (walk.Head().type == CFG_BLOCK_RESULT)
            reply.result = message::Load<CFG_CFGI_RESULT>(walk.Value()).uiRetCode;
    co_return reply;
}

std::vector<std::string> Session::FailedLines(const Reply &commit) const
{
    std::vector<std::string> failed;
    message::View view(commit.message.get());
    for (message::Walk walk(view); walk; ++walk) {
        if (walk.Head().type != CFG_BLOCK_RESULT)
            continue;
        const auto result = Number<CFG_CFGI_RESULT>({walk.Value(), walk.Head().length});
        // A result counts if it has a non-zero code and a non-zero number under which Edit has
        // kept a line; others are passed over.
        if (auto line = lines.find(result.usAtomSeq); result.uiRetCode && result.usAtomSeq && line != lines.end())
            failed.push_back(line->second);
    }
    return failed;
}

bool Session::IsMissedByStandby(const Reply &commit) const
{
    if (!commit.result || !commit.message || !g_pstCfgThis)
        return false;
    // Session and transaction must both match, as the record holds one missed commit, which may be
    // another session's.
    const CFG_REQUEST_KEY &missed = g_pstCfgThis->stBackup.stMissedCommit;
    return missed.usSessionId == id && missed.uiTransNo == TransNo(*commit.message);
}

Asker::Question Session::EditBlocks(Bytes blocks, uint16_t count)
{
    Writer request = Request(CFG_CFGI_EDIT_CONFIG);
    return Ask(request.AddWhole(blocks, count));
}

Asker::Question Session::Commit(const CommitWish &wish)
{
    // The kind goes into the upper four bits of the first byte, with 1 in the lower: kind 2 makes
    // 0x21. The structure is sent byte for byte, hence the check of its size, 4 + 4 + 8.
    struct {
        uint8_t kind, reserved, changeLog, check;
        uint32_t seconds, more[2];
    } parameters{static_cast<uint8_t>(wish.kind << 4 | 1), 0, 0, 0, wish.trialSeconds, {}};
    static_assert(sizeof parameters == 16);
    Writer request = Request(CFG_CFGI_COMMIT);
    request.Add(CFG_BLOCK_COMMIT, BytesOf(parameters));
    const std::pair<uint16_t, const std::string &> texts[] = {{CFG_COMMITPARA_DESCRIPTION, wish.description},
                                                              {CFG_COMMITPARA_LABEL, wish.label},
                                                              {CFG_COMMITPARA_PERSIST, wish.persist},
                                                              {CFG_COMMITPARA_PERSIST_ID, wish.persistId}};
    for (const auto &[type, text] : texts)
        if (!text.empty())
            request.Add(type, TextBytes(text));
    return Ask(request);
}

Asker::Question Session::Discard()
{
    Writer request = Request(CFG_CFGI_DISCARD);
    return Ask(request.Add(CFG_BLOCK_TRANS_DISCARD));
}

Asker::Question Session::Update()
{
    Writer request = Request(CFG_CFGI_UPDATE);
    return Ask(request);
}

Asker::Question Session::Validate()
{
    Writer request = Request(CFG_CFGI_VALIDATE);
    return Ask(request);
}

Asker::Question Session::Lock()
{
    Writer request = Request(CFG_CFGI_LOCK_CONFIG);
    return Ask(request);
}

Asker::Question Session::Unlock()
{
    Writer request = Request(CFG_CFGI_UNLOCK_CONFIG);
    return Ask(request);
}

Asker::Question Session::LockForScript(const CFG_SCRIPT_LOCK_PARA &lock, uint16_t operation)
{
    // Packed, so that the lock follows the four bytes without a gap. The operation travels as the
    // type of the block.
    const struct __attribute__((packed)) {
        uint32_t words; // before the parameters
        CFG_SCRIPT_LOCK_PARA lock;
    } value{0, lock};
    Writer request = Request(CFG_CFGI_LOCK_VR_CONFIG);
    return Ask(request.Add(operation, BytesOf(value)));
}

Asker::Question Session::Act(uint32_t classId, Bytes record, uint32_t fields, uint32_t meant)
{
    constexpr uint8_t ACTION = 2;
    DMS_MSG *made = nullptr;
    CMF_CreateInitMsg(ACTION, agent.Id(), &made);
    Message message(made);
    if (message) {
        message->uiTransNoBe = __builtin_bswap32(agent.NextTransNo());
        CMF_SetSessionID(message.get(), id);
        CMF_SetLRID(message.get(), ls);
        CMF_SetVRID(message.get(), vs);
        CMF_AddAtom(message.get(), CFG_ATOM_ACTION, classId, static_cast<uint32_t>(record.size()), record.data(),
                    fields);
        message::View view(message.get());
        // Overwrites the four bytes behind the atom's head, so the atom must be in the message
        // already; 0 leaves what CMF_AddAtom has written.
        if (meant)
            view.Set(view.FirstBlock() + sizeof(CMF_ATOM), meant);
    }
    return agent.Ask(std::move(message));
}

Asker::Question Session::Perform(uint32_t classId, Bytes record)
{
    std::vector<uint8_t> block;
    if (const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(classId)) {
        std::vector<uint8_t> values(record.begin(), record.end());
        // A short record is filled up with zeros, a long one cut. A field then counts as given if
        // one of its bytes is not zero, so a field that is to be 0 is not marked.
        values.resize(info->uiRecLen);
        auto isMeant = [&](const MIM_FIELD_INFO &field) {
            return std::ranges::any_of(Bytes(values).subspan(field.uiOffset, field.usLen), std::identity());
        };
        model::AppendCommand(block, CFG_ATOM_ACTION, classId, 0, *info, values.data(), isMeant);
    }
    return Ask(Request(CFG_CFGI_ACTION).AddWhole(block, !block.empty()));
}

uint32_t Session::Cancel(uint32_t transNo)
{
    // Takes the number of the request to be cancelled, not a new one, and does not wait for an
    // answer; the result is that of sending.
    return Writer(agent.Id(), CFG_CFGI_CANCEL, id, transNo).Add(CFG_BLOCK_CANCEL).SendTo(agent.Component());
}

Asker::Question Session::Save(const std::string &name)
{
    return Save(name, {});
}

Asker::Question Session::SaveAll(const std::string &name)
{
    return Save(name, {.ucIsSaveAll = 1, .ucSaveType = CFG_SAVE_ALL_VS});
}

// The component looks the section's name up before the DBMS hears of the save.
Asker::Question Session::SaveSection(const std::string &name, uint32_t attached)
{
    const char *section = DetachedOrFirst(attached) ? nullptr : DEP_VsNameGet(0, attached);
    // Number 5 with the name lab gives 5,lab; without a name the comma stays.
    PLT_DepSet("vsys", 0, (std::to_string(attached) + "," + (section ? section : "")).c_str());
    return Save(name, {.uiVsysId = attached});
}

Asker::Question Session::Reset(uint32_t detached)
{
    constexpr uint32_t FIELDS = 2;
    return Act(CFG_ACTION_RELOAD_VS, BytesOf(CFG_RELOAD_VS_REC{.uiVrID = detached}), FIELDS);
}

Asker::Question Session::Save(const std::string &name, CFG_SAVE_REC record)
{
    char folder[256] = "";
    CFG_MakeStartupFullPath(0, vs, "", folder, nullptr);
    // The caller's record keeps its kind of save and gets these marks, the virtual system and the
    // full path. One byte of the path is held back for the closing zero.
    record.ucIsSaveRelDb = record.ucSaveStartup = record.ucWholeConfig = 1;
    record.uiVrId = vs;
    (folder + name).copy(record.szFileName, sizeof record.szFileName - 1);
    return Act(CFG_ACTION_SAVE, BytesOf(record), CFG_SAVE_FIELD_NUM);
}

Asker::Question Session::SaveDatabase()
{
    return Act(CFG_ACTION_SAVE, BytesOf(CFG_SAVE_REC{.ucSaveType = CFG_SAVE_DATABASE_ONLY}), CFG_SAVE_FIELD_NUM);
}

Asker::Question Session::SetStartup(const std::string &name, bool isSaved)
{
    constexpr uint32_t FIELDS = 7;
    // The record is laid out by hand: the name in bytes 0 to 126, a zero at 127, the virtual
    // system at 128 to 131 and the mark at 133. The rest stays zero.
    char record[303] = "";
    name.copy(record, 127);
    memcpy(record + 128, &vs, sizeof vs);
    record[133] = isSaved ? CFG_STARTUP_BY_SAVE : 0;
    return Act(CFG_ACTION_SET_STARTUP, BytesOf(record), FIELDS);
}

Asker::Question Session::Rollback(const Earlier &earlier)
{
    constexpr uint32_t FIELDS = 5;
    enum : uint32_t { ID = 1 << 0, COMMITS = 1 << 1, LABEL = 1 << 2, FILE = 1 << 3 };
    CFG_ROLLBACK_REC record{.uiNum = earlier.commits};
    earlier.id.copy(record.szCommitId, sizeof record.szCommitId - 1);
    earlier.label.copy(record.szLabel, sizeof record.szLabel - 1);
    earlier.file.copy(record.szFile, sizeof record.szFile); // without an end, a name that is too long is refused
    // One bit names the field that counts, the first one given in this order. With label x and
    // commits 3 it is 4, for LABEL; the 3 still travels but is not marked.
    const uint32_t meant = !earlier.id.empty()      ? ID
                           : !earlier.label.empty() ? LABEL
                           : !earlier.file.empty()  ? FILE
                                                    : COMMITS;
    return Act(CFG_ACTION_ROLLBACK, BytesOf(record), FIELDS, meant);
}

Session::Condition Session::Equals(uint8_t field, uint32_t number)
{
    // The value is the number's raw bytes, not its digits: 5 takes four bytes.
    return {field, {reinterpret_cast<const char *>(&number), sizeof number}};
}

uint32_t Session::SwitchTerminal(const char *name, bool on)
{
    const CFG_SESSION_CB *session = DEP_GetSessionCB(id);
    if (!session)
        return CFG_ERR_SESSION_IS_NOT_EXIST;
    const uint32_t value = on;
    return DEP_SessionCreateOnePrivEnvValue(session->pPriEnv, name, PLT_TYPE_U32, sizeof value, &value);
}

Message Session::QueryRequest(uint32_t transNo, uint32_t classId, const std::vector<Condition> &conditions,
                              const std::string &option, uint16_t type)
{
    constexpr uint8_t QUERY = 3;
    DMS_MSG *made = nullptr;
    CMF_CreateInitMsg(QUERY, agent.Id(), &made);
    Message request(made);
    if (!request)
        return request;
    request->uiTransNoBe = __builtin_bswap32(transNo);
    CMF_SetSessionID(request.get(), id);
    CMF_SetLRID(request.get(), ls);
    CMF_SetVRID(request.get(), vs);
    PLT_AddQuery(request.get(), type, classId);
    for (const auto &[field, value, compare] : conditions)
        PLT_AddCond(request.get(), field, compare, static_cast<uint16_t>(value.size()), value.data());
    // The option hands back what the previous answer gave; the first part has none.
    if (!option.empty())
        CMF_AddOptionData(request.get(), option.data(), static_cast<uint16_t>(option.size()));
    return request;
}

Task<uint32_t> Session::Query(std::vector<std::string> &records, uint32_t classId, std::vector<Condition> conditions,
                              uint16_t type)
{
    const uint32_t transNo = agent.NextTransNo(); // the same for all parts
    for (std::string option;;) {
        Reply reply = co_await agent.Ask(QueryRequest(transNo, classId, conditions, option, type));
        void *place = nullptr;
        // The variable place keeps the position from one area to the next, and a result other than
        // 0 ends the walk. Records in an area lie end to end: with a length of 20, the third
        // begins at 40. They are copied, since the reply is gone on the next turn.
        for (PLT_REC_AREA area; PLT_GetRecArea(reply.message.get(), &place, &area) == 0;)
            for (uint32_t i = 0; i < area.usRecNum; ++i)
                records.emplace_back(reinterpret_cast<const char *>(area.pucRecs) + i * area.usRecLen, area.usRecLen);
        // Success and failure both end here; after a failure the records of earlier parts stay in
        // the list.
        if (reply.result != PLT_QUERY_MORE)
            co_return reply.result;
        void *data = nullptr;
        CMF_GetOptionData(reply.message.get(), &data);
        option.assign(static_cast<const char *>(data), CMF_GetOptionSize(reply.message.get()));
    }
}

Task<uint32_t> Session::DisplayBetween(std::string &text, uint32_t from, uint32_t to)
{
    uint8_t query[QUERY_SIZE]{};
    model::Store(query, CFG_SYNDIFF_POINTS{from, to});
    query[QUERY_TYPE] = CFG_BUILDRUN_INCR_SYNC;
    const uint32_t transNo = agent.NextTransNo();
    auto ask = [&](uint16_t step) {
        return Ask(Writer(agent.Id(), CFG_CFGI_SYN_CFG_DIFF, id, transNo).Add(step, query));
    };
    Reply reply = co_await ask(START);
    if (reply.result)
        co_return reply.result;
    // The first answer names the database that Display then reads. The end comes after that, even
    // if Display fails, and shares the number of the start; its own result is not looked at.
    const auto database = message::View(reply.message.get()).Get<uint32_t>(DATABASE);
    const uint32_t result = co_await Display(text, CFG_BUILDRUN_INCR_SYNC, database);
    co_await ask(END);
    co_return result;
}

Task<uint32_t> Session::Display(std::string &text, uint32_t which, uint32_t database)
{
    uint8_t query[QUERY_SIZE]{};
    // With a database given, the query is started as one for the running configuration; the wanted
    // kind is put in before the first NEXT, together with the database.
    query[QUERY_TYPE] = static_cast<uint8_t>(database == PLT_DB_NONE ? which : CFG_BUILDRUN_RUNNING);
    uint32_t transNo = agent.NextTransNo(); // the same for the whole query
    auto ask = [&](uint16_t step, uint8_t phase) {
        Writer request(agent.Id(), CFG_CFGI_BUILDRUN, id, transNo);
        request.Add(step, query).Set(offsetof(CFG_CFGI_MSG_HDR, usTransType), phase);
        return agent.Ask(request.Take(), true);
    };
    Reply reply = co_await ask(START, CFG_MSGTRANS_TYPE_ORG_REQ);
    if (reply.result || !reply.message)
        co_return reply.result;
    text += PageOf(*reply.message); // a file begins at once, and a short one ends, too
    // When there is text and the answer is not a middle one, the query is over: neither NEXT nor
    // END follows.
    if (!text.empty() && !CMF_IsMidRsp(reply.message.get()))
        co_return CFG_OK;
    model::Store(query,
                 database == PLT_DB_NONE ? message::View(reply.message.get()).Get<uint32_t>(DATABASE) : database);
    query[QUERY_TYPE] = static_cast<uint8_t>(which);
    // The first NEXT is an original request, the later ones are middle ones. The loop goes on
    // while answers are middle ones without an error.
    for (uint8_t phase = CFG_MSGTRANS_TYPE_ORG_REQ;; phase = CFG_MSGTRANS_TYPE_MID_REQ) {
        reply = co_await ask(NEXT, phase);
        if (reply.message)
            text += PageOf(*reply.message);
        if (reply.result || CMF_IsMidRsp(reply.message.get()) == false)
            break;
    }
    uint32_t result = reply.result;
    // Sent after a failed page too; the caller gets the result of the pages, not of this step.
    co_await ask(END, CFG_MSGTRANS_TYPE_ORG_REQ);
    co_return result;
}

std::string Session::NameHolder(const Reply &refusal) const
{
    constexpr uint32_t BY_SOMEBODY[] = {
        CFG_ERR_SYSTEM_BUSY,      CFG_ERR_SYSTEM_LOCKED,        CFG_ERR_IS_TESTRUN,           CFG_INFO_VS_LOCKED_BY_LR,
        CFG_INFO_LR_LOCKED_BY_VS, CFG_INFO_VSN_LOCKED_BY_ADMIN, CFG_INFO_ADMIN_LOCKED_BY_VSN, CFG_ERR_OTHER_USER_LOCK};
    const std::string holder = HolderIn(refusal);
    uint32_t count = 0;
    CFG_SSN_DISP_REC *rows = nullptr;
    // For other refusals the list stays empty, and the text from the refusal is returned as it is.
    if (std::ranges::count(BY_SOMEBODY, refusal.result)) // the holder may work in another virtual system
        CFG_QuerySession(nullptr, 0, 0, g_pstCfgThis, &count, &rows);
    const Block<CFG_SSN_DISP_REC> owner(rows);
    for (const CFG_SSN_DISP_REC &row : std::span(rows, count)) {
        const std::string number = std::to_string(row.usSessionId), session = "session " + number;
        // Without a named holder, the first other session whose lock description is not a dash is
        // taken. Otherwise the holder may be given as the line, the bare number or the number with
        // the word before it: 7 and session 7 both find session 7.
        const bool isHolder = holder.empty() ? row.usSessionId != id && strcmp(row.szLockDesc, "-") != 0
                                             : holder == row.szLine || holder == number || holder == session;
        if (isHolder)
            return std::string(row.szUserName) + " (" + (*row.szLine ? row.szLine : session) + ")" +
                   (strstr(row.szLockDesc, "trial") ? " for a trial" : "");
    }
    return holder;
}

std::string HolderIn(const Reply &refusal)
{
    // The places in the structure count its block head, which the value found does not have, so it
    // is taken off. The name lies behind the fixed part; if nothing is there, the answer is empty.
    constexpr size_t NAME = sizeof(CFG_LOCK_HOLDER_RSP) - sizeof(CFG_CFGI_BLOCK);
    const Bytes value = refusal.message ? FindBlock(*refusal.message, CFG_BLOCK_RESULT) : Bytes();
    if (refusal.result != CFG_ERR_OTHER_USER_LOCK || value.size() <= NAME)
        return "";
    switch (Number<uint16_t>(value, offsetof(CFG_LOCK_HOLDER_RSP, usParaKind) - sizeof(CFG_CFGI_BLOCK))) {
    case CFG_INFOPARA_SESSION:
        return "session " + std::to_string(Number<uint16_t>(value, NAME));
    case CFG_INFOPARA_TEXT:
        return std::string(TextOf(value, NAME, value.size() - NAME));
    default:
        return "";
    }
}

} // namespace board
