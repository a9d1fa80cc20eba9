// The command partner. It knows what stands behind an object that is no plain record: it turns
// scripted objects into plain ones while an edit runs. It also reads records and configuration
// text for agents, and carries commands to the command line.
#include <algorithm>
#include <map>

#include "board/asker.h"
#include "board/configuration_file.h"
#include "board/partners.h"
#include "frame/response.h"
#include "platform/model/command_block.h"
#include "query/buildrun.h"

namespace board
{
namespace
{

// Act sends these three classes to the command line through Carry. Any other class that the model
// knows goes back to the component through HandBack.
constexpr uint32_t CLASS_COMMAND = 0x0815609F;   // text for the command line
constexpr uint32_t CLASS_CLEAR = 0x08156181;     // what it has to remove of an interface
constexpr uint32_t CLASS_CLEAR_FOR = 0x0815620E; // it asks for that in the name of another agent
// What the asker gets from Carry in place of PLT_ERR_NO_RECEIVER.
constexpr uint32_t NO_COMMAND_LINE = 0x00801FE3;

// ---- Scripted objects -----------------------------------------------------------------------

// "bundle b count 2" stands for the ports b-1 and b-2; without a count for b-1 alone. What the
// bundle had beyond that goes, and all of it when the bundle is deleted.
std::vector<std::string> PortsOfBundle(const DEP_OBJ_BLOCK *block, const Configuration &view)
{
    // NAME and COUNT are field numbers, DELETE is an operation type. That two of them are 2 means
    // nothing.
    enum : uint16_t { NAME = 1, COUNT = 2, DELETE = 2 };
    // Numbers up to 64 are looked at even when the count is smaller, which is how ports left from
    // a larger count are found.
    constexpr uint32_t MOST = 64;
    model::CommandField field{};
    const uint8_t *value = model::FindInCommand(block, NAME, field);
    std::string name(value ? reinterpret_cast<const char *>(value) : "", value ? field.length : 0);
    // The field may be filled up with zero bytes. They would end up in the middle of the port's
    // name, before the "-1".
    name.resize(strnlen(name.c_str(), name.size()));
    value = model::FindInCommand(block, COUNT, field);
    uint32_t count = value ? model::LoadNumber(value, field.length) : 1;
    // With a count of 0 no port is wanted, so each one found below becomes an "undo".
    if (block->usOptType == DELETE)
        count = 0;
    std::vector<std::string> lines;
    // With count 2, and b-1 and b-3 there already, this gives "port b-2" and "undo port b-3"; b-1
    // needs no line. Lines come for differences alone, so a second run over the finished bundle
    // gives none.
    for (uint32_t i = 1; i <= std::max(count, MOST); ++i) {
        std::string port = "port " + name + "-" + std::to_string(i), mistake;
        // A line that cannot be read counts as a port that is not there. Within the count it is
        // still handed out, and Decompose then refuses the object when it reads the line again.
        std::optional<Command> command = ReadCommand(port, view, mistake);
        // The block is built against the session's view, and an operation type of 0 in it is taken
        // to mean that the view has no such port.
        bool exists = command && model::Load<DEP_OBJ_BLOCK>(BlockOf(*command, view).data()).usOptType != 0;
        if (i <= count && !exists)
            lines.push_back(port);
        else if (i > count && exists)
            lines.push_back("undo " + port);
    }
    return lines;
}

// Puts what the object stands for below it.
uint32_t Decompose(uint16_t session, uint32_t object)
{
    DEP_OBJ_BLOCK *block = nullptr;
    if (uint32_t result = DEP_ObjCBGetThisObj(session, object, &block, nullptr))
        return result;
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(block->uiClassId);
    if (!info)
        return CFG_ERR_CLASS_INVALID;
    // Everything goes below the same object in the same session. The number that the new object
    // gets is not needed.
    auto insert = [&](const DEP_OBJ_BLOCK *leaf) {
        uint32_t id = 0;
        return DEP_ObjDepInsertObjByRole(session, object, 0, leaf, nullptr, &id, nullptr);
    };
    // A batch command for plain objects: whoever writes it into the candidate finds them.
    if (const std::string_view name = info->acName; name != "bundle" && name != "trunk")
        return DEP_ObjCBIsWellKnowObj(session, object, nullptr) ? insert(block) : uint32_t(CFG_ERR_CLASS_INVALID);
    // The list of lines is complete before the first port is inserted, so the insertions cannot
    // change which ports count as existing.
    Configuration view = ViewOf(session);
    std::string mistake;
    for (const std::string &line : PortsOfBundle(block, view)) {
        std::optional<Command> command = ReadCommand(line, view, mistake);
        if (!command)
            return CFG_ERR_PARA_INVALID;
        // The insertion gets a pointer into these bytes, so they have to stay until it has
        // returned.
        std::vector<uint8_t> leaf = BlockOf(*command, view);
        if (uint32_t result = insert(reinterpret_cast<const DEP_OBJ_BLOCK *>(leaf.data())))
            return result;
    }
    return CFG_OK;
}

// ---- The partner ------------------------------------------------------------------------------

class Ecm : public Asker
{
public:
    Ecm() : Asker(PLT_TYPE_ECM) {}

private:
    void HandleRequest(const DMS_MSG &message) override
    {
        // Of a transaction's phases the edit alone has work to do here; the others are agreed to.
        // Queries and actions have their own methods.
        constexpr Row<Ecm> TABLE[] = {
            {CFG_CFGI_EDIT_CONFIG, &Ecm::Edit},
            {CFG_CFGI_PRE_COMMIT, &Ecm::Agree},
            {CFG_CFGI_COMMIT, &Ecm::Agree},
            {CFG_CFGI_VALIDATE, &Ecm::Agree},
            {CFG_CFGI_DISCARD, &Ecm::Agree},
            {CFG_CFGI_DELETE_TRANS, &Ecm::Agree},
            {CFG_CFGI_DELETE_SESSION, &Ecm::Agree},
            {CFG_CFGI_AUTO_EXEC, &Ecm::AutoExecute},
            {CFG_CFGI_QUERY_DATA, &Ecm::QueryRecords},
            {CFG_CFGI_BUILDRUN, &Ecm::QueryText},
            {CFG_CFGI_ACTION, &Ecm::Act},
        };
        // Messages of another subinterface are passed over without an answer.
        if (DMS_QEB_MSG_GET_SUB_INTF(&message) == CFG_SUBINTF_CFG)
            Serve(*this, TABLE, message);
    }

    void Agree(const DMS_MSG &message) { Answer(message, CFG_OK).Send(); }

    void Edit(const DMS_MSG &message)
    {
        // PHASE and OBJECT are byte positions in the message, EXECUTE is a value. An edit in
        // another phase, or one without an object, is answered with CFG_OK and changes nothing.
        constexpr uint32_t EXECUTE = 2, PHASE = 44, OBJECT = 48;
        message::View view(&message);
        uint32_t object = view.Get<uint32_t>(OBJECT), result = CFG_OK;
        if (object && view.Get<uint32_t>(PHASE) == EXECUTE)
            result = Decompose(CMF_GetSessionID(&message), object);
        Answer(message, result).Send();
    }

    // There is no script on this board. One of the requests is only told.
    void AutoExecute(const DMS_MSG &message)
    {
        // The number of the request stands right behind the header. PREPARE is the one that gets
        // no answer.
        constexpr uint16_t PREPARE = 174;
        if (message::View(&message).Get<uint16_t>(sizeof(CFG_CFGI_MSG_HDR)) != PREPARE)
            Agree(message);
    }

    // ---- Records

    struct Records {
        // The values are always a whole number of records of this class, each uiRecLen bytes long;
        // TellRecords takes them away from the front. Without a class there are no values either.
        const MIM_CLASS_INFO *info = nullptr;
        std::vector<uint8_t> values; // one record behind the other
    };

    // Whether the row has the values that the query names.
    static bool Matches(const message::View &view, model::Row row)
    {
        // At NUMBER stands how many conditions there are, and from FIRST on they follow each
        // other, each a head and then its value. A query without conditions matches every row.
        constexpr uint32_t NUMBER = 217, FIRST = 224;
        uint32_t at = FIRST;
        for (uint32_t left = view.Get<uint8_t>(NUMBER); left; --left) {
            auto field = view.Get<model::CommandField>(at);
            at += sizeof field;
            const MIM_FIELD_INFO *info = model::FieldOf(row.Class(), field.fid);
            // The order counts: the value must lie within the message and fit the field before it
            // is compared. A value shorter than the field is compared over its own length, so the
            // rest of the field may hold anything.
            if (!info || at + field.length > view.Length() || field.length > info->usLen ||
                !std::equal(view.Byte(at), view.Byte(at) + field.length, row.Value(*info).begin()))
                return false;
            at += field.length;
        }
        return true;
    }

    // The first request collects all the rows that match, and each request after it with the same
    // session and transaction number fetches the next part. As the rows are copied, the parts
    // belong together even if the configuration changes in between.
    void QueryRecords(const DMS_MSG &message)
    {
        constexpr uint32_t CLASS = 212;
        auto query = std::pair(CMF_GetSessionID(&message), TransNo(message));
        if (CMF_GetTransType(&message) == CFG_MSGTRANS_TYPE_ORG_REQ) {
            message::View view(&message);
            // The assignment drops what an earlier query under the same key has left, so its rows
            // cannot mix with the new ones.
            Records &found = records[query] = {MIM_LIB_SearchClassInfoByCid(view.Get<uint32_t>(CLASS)), {}};
            if (!found.info) {
                records.erase(query);
                return void(Answer(message, CFG_ERR_CLASS_INVALID).Send());
            }
            ForEachRow(ViewOf(query.first), *found.info, [&](model::Row row) {
                if (Matches(view, row))
                    found.values.insert(found.values.end(), row.Values().begin(), row.Values().end());
            });
        }
        // A request to go on for which nothing is kept creates an empty entry here. TellRecords
        // answers that without records, and the entry is removed again just below.
        TellRecords(message, records[query]);
        if (records[query].values.empty())
            records.erase(query);
    }

    void TellRecords(const DMS_MSG &message, Records &found)
    {
        constexpr uint16_t RECORDS = 8;
        constexpr size_t MOST = 32000;
        // The layout is what the receiver reads byte by byte, so it is packed and its size is
        // checked below. Behind this head come one Field for each field of the class, and then the
        // records.
        struct __attribute__((packed)) Head {
            uint32_t cid;
            uint8_t spare[6], fields, spare2;
            uint16_t length, count;
        };
        struct Field {
            uint32_t fid;
            uint16_t type, length;
        };
        static_assert(sizeof(Head) == 16 && offsetof(Head, fields) == 10 && sizeof(Field) == 8);
        // This has to come before the class is used: an entry that was just created for a late
        // request has none.
        if (found.values.empty())
            return void(Answer(message, CFG_OK).Send());
        const MIM_CLASS_INFO &info = *found.info;
        // With records of 100 bytes, 320 go into one answer, so 500 take two: 320 and then 180. A
        // record longer than MOST still goes, alone, as a count of 0 would never come to an end.
        size_t count = std::min(found.values.size() / info.uiRecLen, std::max<size_t>(1, MOST / info.uiRecLen));
        std::vector<uint8_t> value;
        auto add = [&](Bytes bytes) { value.insert(value.end(), bytes.begin(), bytes.end()); };
        add(BytesOf(Head{info.uiCid,
                         {},
                         static_cast<uint8_t>(info.usFieldNum),
                         0,
                         static_cast<uint16_t>(info.uiRecLen),
                         static_cast<uint16_t>(count)}));
        for (const MIM_FIELD_INFO &field : std::span(info.pstField, info.usFieldNum))
            add(BytesOf(Field{field.usFid, model::MessageType(field), field.usLen}));
        add(Bytes(found.values).first(count * info.uiRecLen));
        // The records are taken away after they have been copied and before the answer is made,
        // because what is left decides whether this is the last answer or one in the middle.
        found.values.erase(found.values.begin(), found.values.begin() + static_cast<ptrdiff_t>(count * info.uiRecLen));
        Writer answer(Id(), message, found.values.empty() ? CFG_MSGTRANS_TYPE_TER_RSP : CFG_MSGTRANS_TYPE_MID_RSP);
        answer.Result(CFG_OK).Add(RECORDS, value).Send();
    }

    // ---- Text

    void QueryText(const DMS_MSG &message)
    {
        // The text is written once, for the first request of this session and transaction; later
        // ones find it and get its next part. The entry goes with the last part, and the same key
        // would then start a new query.
        auto query = std::pair(CMF_GetSessionID(&message), TransNo(message));
        auto [text, isNew] = texts.try_emplace(query);
        if (isNew)
            WriteText(message, [&](const std::string &line) { text->second += line + "\r\n"; });
        TellText(message, text->second);
        if (text->second.empty())
            texts.erase(text);
    }

    // The configuration that the query means: what the session has changed, what a file holds, of
    // which the query names the database, or what is in force.
    static void WriteText(const DMS_MSG &message, const LineSink &sink)
    {
        constexpr uint32_t DATABASE = 44, TYPE = 180;
        message::View view(&message);
        const auto type = view.Get<uint8_t>(TYPE);
        const auto db = view.Get<uint32_t>(DATABASE);
        const Configuration mine = ViewOf(CMF_GetSessionID(&message));
        // A session without a database of its own has changed nothing, and its text is empty.
        // Otherwise the text is the difference from what is committed.
        if (type == CFG_BUILDRUN_UNCOMMITTED) {
            if (mine.db != PLT_DB_NONE)
                WriteDifference(mine.Committed(), mine, sink);
            return;
        }
        // For the three kinds of file, the database named in the query is read; any other type
        // gives the running configuration. Both are for the virtual system of the session.
        const bool isFile =
            type == CFG_BUILDRUN_FILE || type == CFG_BUILDRUN_NEXT_STARTUP || type == CFG_BUILDRUN_CURR_STARTUP;
        BaseConfiguration base("board_show");
        WriteConfiguration(base.Get(), isFile ? Configuration{db}.Of(mine.vs) : Running(mine.vs), sink,
                           Secrets::Hidden);
    }

    // The next whole lines, in the form that the component uses for the text of files.
    void TellText(const DMS_MSG &message, std::string &text)
    {
        constexpr size_t MOST = 2000;
        constexpr uint16_t END_OF_TEXT = 56, TEXT = 25;
        // With line ends at 1990 and 2010, the part has 1991 characters and the next begins with a
        // whole line. A line that is longer than MOST is cut at 2000. A text that fits goes as it
        // is.
        size_t length = text.size();
        if (length > MOST) {
            size_t end = text.rfind('\n', MOST);
            length = end == text.npos ? MOST : end + 1;
        }
        // The 26 bytes are 24 before the text and two zero bytes behind it.
        std::vector<uint8_t> value(26 + length);
        // Positions count from the start of the message, of which the first 44 bytes are not in
        // this value: 64 is byte 20 here. The two lengths must follow the text: 100 characters
        // give 102, with the zeros, and 106, with the four bytes of type and length as well.
        auto set = [&](size_t at, auto number) { model::Store(&value[at - 44], number); };
        set(50, uint8_t{1});
        set(52, uint32_t{0x0D780000});
        set(56, static_cast<uint16_t>(length + 6));
        set(59, uint8_t{1});
        set(64, TEXT);
        set(66, static_cast<uint16_t>(length + 2));
        text.copy(reinterpret_cast<char *>(&value[24]), length);
        // As with the records, the rest is worked out first, since it decides which kind of answer
        // this is.
        text.erase(0, length);
        Writer answer(Id(), message, text.empty() ? CFG_MSGTRANS_TYPE_TER_RSP : CFG_MSGTRANS_TYPE_MID_RSP);
        answer.Add(CFG_BLOCK_RESULT, value).Add(END_OF_TEXT).Send();
    }

    // ---- Actions

    void Act(const DMS_MSG &message)
    {
        message::View view(&message);
        uint32_t block = view.FirstBlock();
        // A message without a block gets class 0, which finds no class and ends in
        // CFG_ERR_CLASS_INVALID. The three command classes are tested before the lookup's result,
        // so they work even when the model does not know them.
        uint32_t cid = block ? message::Load<DEP_OBJ_BLOCK>(view.Byte(block)).uiClassId : 0;
        const MIM_CLASS_INFO *info = cid ? MIM_LIB_SearchClassInfoByCid(cid) : nullptr;
        // The jobs go on after this call has returned, so they own a copy of the request, from
        // which they also make their answer.
        Message request = Copy(message);
        if (!request)
            Answer(message, CFG_ERR_MALLOC_FAILED).Send();
        else if (cid == CLASS_COMMAND || cid == CLASS_CLEAR || cid == CLASS_CLEAR_FOR)
            jobs.Start(Carry(std::move(request)));
        else if (info)
            jobs.Start(HandBack(std::move(request), *info));
        else
            Answer(message, CFG_ERR_CLASS_INVALID).Send();
    }

    // All other actions are the component's own. It gets them as records, in the session that asks.
    Task<uint32_t> HandBack(Message request, const MIM_CLASS_INFO &info)
    {
        constexpr uint8_t ACTION = 2;
        constexpr uint16_t DO_IT = 11;
        const uint16_t session = CMF_GetSessionID(request.get());
        message::View view(request.get());
        // Fields that the request does not give stay zero, and "meant" tells the component which
        // ones were given.
        std::vector<uint8_t> record(info.uiRecLen);
        uint32_t meant = 0; // of the first 32 fields, as the bits of an atom
        for (const MIM_FIELD_INFO &field : std::span(info.pstField, info.usFieldNum)) {
            model::CommandField given{};
            if (const uint8_t *value = model::FindInCommand(view.Byte(view.FirstBlock()), field.usFid, given)) {
                // A value longer than its field is cut, or it would run into the next field of the
                // record.
                memcpy(&record[field.uiOffset], value, std::min(given.length, field.usLen));
                // Fields 1 and 3 give the bits 1 and 4, together 5. A field above 32 is copied but
                // has no bit, as the mask ends there.
                meant |= field.usFid <= 32 ? 1u << (field.usFid - 1) : 0;
            }
        }
        uint32_t ls = 0, vs = 0;
        DEP_SessionGetDomainIDBySessId(session, &ls, &vs, nullptr);
        DMS_MSG *made = nullptr;
        CMF_CreateInitMsg(ACTION, Id(), &made);
        // Takes over the new message at once, so that it is freed on every way out.
        Message order(made);
        if (order) {
            order->uiTransNoBe = __builtin_bswap32(NextTransNo());
            CMF_SetSessionID(order.get(), session);
            CMF_SetLRID(order.get(), ls);
            CMF_SetVRID(order.get(), vs);
            CMF_AddAtom(order.get(), DO_IT, info.uiCid, info.uiRecLen, record.data(), info.usFieldNum);
            message::View atoms(order.get());
            // The mask lies directly behind the head of the atom, so it can be set once the atom
            // has been added, and not before.
            atoms.Set(atoms.FirstBlock() + sizeof(CMF_ATOM), meant);
        }
        Question question = Ask(PLT_CFG_PID, std::move(order));
        // Has to be set before the wait begins. Each sign of life from the component is passed on,
        // so that whoever asked keeps waiting too; the request lives in this task until the answer
        // is sent.
        question.OnProgress([&] { StillWorking(*request); });
        Reply reply = co_await question;
        Answer(*request, reply.result).Send();
        co_return reply.result;
    }

    // The component waits for a command as long as it hears of it.
    Task<uint32_t> Carry(Message request)
    {
        // Act has read a class from the first block before it chose this way, so there is one.
        message::View view(request.get());
        uint32_t block = view.FirstBlock();
        Writer order(Id(), CFG_CFGI_ACTION, CMF_GetSessionID(request.get()), NextTransNo());
        // The block goes on unchanged, with its head of 4 bytes: a length of 60 makes 64 bytes.
        order.AddWhole({view.Byte(block), 4u + view.HeadAt(block).length}, 1);
        Question question = Ask(PLT_MakeCid(PLT_TYPE_CLI, 0, 1), order.Take());
        question.OnProgress([&] { StillWorking(*request); });
        Reply reply = co_await question;
        // A reply that has a message goes back block by block as it came, refusals included.
        // Without one, just a result can be told.
        if (reply.message) { // with all that the command line has to say
            message::View said(reply.message.get());
            const uint32_t first = said.FirstBlock();
            Bytes blocks(said.Byte(first), first ? said.EndOfBlocks() - first : 0);
            Writer(Id(), *request).AddWhole(blocks, said.BlockNum()).Send();
        } else {
            Answer(*request, reply.result == PLT_ERR_NO_RECEIVER ? NO_COMMAND_LINE : reply.result).Send();
        }
        co_return reply.result;
    }

    // The key is the session and the transaction number. An entry stays while parts of its answer
    // are still to be fetched.
    std::map<std::pair<uint16_t, uint32_t>, Records> records;
    // Kept apart from the records, so that each kind of query finds its own rest.
    std::map<std::pair<uint16_t, uint32_t>, std::string> texts;
    // Holds the actions that still wait for their reply, which may be several at a time.
    Jobs jobs;
};

} // namespace

std::unique_ptr<Partner> MakeEcm()
{
    return std::make_unique<Ecm>();
}

} // namespace board
