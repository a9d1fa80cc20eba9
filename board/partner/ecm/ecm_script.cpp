// Scripted objects: what each stands for, and what it asks of its session's commit.
#include <algorithm>
#include <set>

#include "board/language/configuration_file.h"
#include "board/partner/ecm/ecm.h"
#include "board/partner/ecm/ecm_vs.h"
#include "board/partner/measure.h"
#include "board/partner/model_patch.h"
#include "commit/obj/step.h"
#include "debug/trace/packet_trace_handle.h"
#include "frame/message/message.h"
#include "frame/time/time_range.h"
#include "platform/model/command_block.h"
#include "session/session.h"
#include "vs/config_restore.h"

namespace board
{
namespace
{

// The object that a script runs for.
struct Script {
    uint16_t session;
    uint32_t object;
    const DEP_OBJ_BLOCK &block;
    const MIM_CLASS_INFO &info;
    Configuration view = ViewOf(session);

    uint32_t Number(uint16_t fid, uint32_t otherwise) const
    {
        model::CommandField field{};
        const uint8_t *value = model::FindInCommand(&block, fid, field);
        return value ? model::LoadNumber(value, field.length) : otherwise;
    }

    // Puts an object below this one. The agent has never seen it, so an error shows it.
    uint32_t Add(const DEP_OBJ_BLOCK *leaf, uint32_t attributes = 0) const
    {
        uint32_t id = 0;
        DEP_OBJ_CB *made = nullptr;
        if (uint32_t result = DEP_ObjDepInsertObjByRole(session, object, 0, leaf, nullptr, &id, nullptr))
            return result;
        if (uint32_t result = DEP_ObjDepGetObjCB(session, id, &made))
            return result;
        made->uiErrInfoObjId = id;
        if (MIM_LIB_SearchClassInfoByCid(leaf->uiClassId)->uiFlags & PLT_CLASS_DUMMY)
            attributes |= CFG_OBJ_ATTR_DUMMY;
        return attributes ? DEP_CfgObjSetAttribute(session, id, attributes, 1, nullptr) : CFG_OK;
    }
    uint32_t Add(const Command &command, uint32_t attributes = 0) const
    {
        return Add(reinterpret_cast<const DEP_OBJ_BLOCK *>(BlockOf(command, view).data()), attributes);
    }
    uint32_t Add(const std::string &line, uint32_t attributes = 0) const
    {
        std::string mistake;
        const std::optional<Command> command = ReadCommand(line, view, mistake);
        return command ? Add(*command, attributes) : CFG_ERR_PARA_INVALID;
    }
    uint32_t AddAll(const std::vector<std::string> &lines) const
    {
        for (const std::string &line : lines)
            if (uint32_t result = Add(line))
                return result;
        return CFG_OK;
    }
    bool Exists(const std::string &line) const
    {
        std::string mistake;
        const std::optional<Command> command = ReadCommand(line, view, mistake);
        return command && !FindObject(view, command->row.View()).empty();
    }
};

constexpr uint32_t MOST = 1000; // objects that one command may stand for

// "bundle b count 2" stands for the ports b-1 and b-2; without a count for b-1 alone. What the
// bundle had beyond that goes, and all of it when the bundle is deleted.
uint32_t Bundle(const Script &script)
{
    enum : uint16_t { NAME = 1, COUNT = 2 };
    const std::string name(model::TextInCommand(&script.block, NAME));
    const uint32_t count = script.block.usOptType == CFG_ATOM_DELETE ? 0 : script.Number(COUNT, 1);
    if (count > MOST)
        return CFG_ERR_PARA_INVALID;
    for (uint32_t i = 1; i <= MOST; ++i) {
        const std::string port = "port " + name + "-" + std::to_string(i);
        if (script.Exists(port) != (i <= count))
            if (uint32_t result = script.Add(i <= count ? port : "undo " + port))
                return result;
    }
    return CFG_OK;
}

enum : uint16_t { SWEEP_FABRIC = 1, SWEEP_COUNT = 2 };

// "sweep 1 count 3" makes the readings 1 to 3,
uint32_t Sweep(const Script &script)
{
    const uint32_t count = script.Number(SWEEP_COUNT, 1);
    if (count > MOST)
        return CFG_ERR_PARA_INVALID;
    for (uint32_t i = 1; i <= count; ++i)
        if (uint32_t result = script.Add("reading " + std::to_string(i)))
            return result;
    return CFG_OK;
}

// and afterwards has the scripts of fabric 1 run.
uint32_t AfterSweep(const Script &script)
{
    return script.Add("fabric " + std::to_string(script.Number(SWEEP_FABRIC, 0)), CFG_OBJ_ATTR_TRIGGER);
}

// "resweep 1" is a sweep whose readings are there already.
uint32_t Resweep(const Script &script)
{
    return script.Add("sweep " + std::to_string(script.Number(SWEEP_FABRIC, 0)), CFG_OBJ_ATTR_CPLX_MAIN);
}

// What has to come before a container's own change, that change, and what follows it.
uint32_t Container(const Script &script)
{
    const VsScript lines = ScriptOfContainer(script.block, script.session);
    uint32_t result = lines.result ? lines.result : script.AddAll(lines.before);
    if (!result)
        result = script.Add(&script.block);
    return result ? result : script.AddAll(lines.after);
}

uint32_t System(const Script &script)
{
    return MayChangeSystem(script.block, script.view) ? script.Add(&script.block) : uint32_t{CFG_ERR_PARA_INVALID};
}

uint32_t Mirror(const Script &script)
{
    return script.Add(reinterpret_cast<const DEP_OBJ_BLOCK *>(PlainMirror(script.block).data()));
}

// The one class that a locked system lets users edit.
uint32_t UnlockSystem(const Script &script)
{
    return script.Add("systemlock " + std::to_string(script.Number(1, 0)) + " locked 0");
}

// The deletion of subscription 0 is the component's request to tidy up: new subscriptions become
// old ones, and those of time ranges that are gone go, too.
uint32_t Subscription(const Script &script)
{
    enum : uint16_t { INSTANCE = 1, USER = 2, FRESH = 4, INSTANCE_OF_RANGE = 2 };
    if (script.block.usOptType != CFG_ATOM_DELETE || script.Number(INSTANCE, 0))
        return script.Add(&script.block);
    auto number = [](model::Row row, uint16_t fid) { return row.Number(*model::FieldOf(row.Class(), fid)); };
    std::set<uint32_t> ranges;
    std::vector<std::string> lines;
    uint32_t result = ForEachRow(script.view, *MIM_LIB_SearchClassInfoByCid(CFG_TRNG_CLASS_INST),
                                 [&](model::Row row) { ranges.insert(number(row, INSTANCE_OF_RANGE)); });
    if (!result)
        result = ForEachRow(script.view, script.info, [&](model::Row row) {
            const std::string name =
                "timerangeuser " + std::to_string(number(row, INSTANCE)) + " " + std::to_string(number(row, USER));
            if (!ranges.contains(number(row, INSTANCE)))
                lines.push_back("undo " + name);
            else if (number(row, FRESH))
                lines.push_back(name + " fresh 0");
        });
    return result ? result : script.AddAll(lines);
}

// A trace's output control goes with its handle.
uint32_t TraceHandle(const Script &script)
{
    constexpr uint16_t HANDLE = 2;
    const std::string output = "pktoutctrl " + std::to_string(script.Number(HANDLE, 0));
    if (script.block.usOptType == CFG_ATOM_DELETE && script.Exists(output))
        if (uint32_t result = script.Add("undo " + output))
            return result;
    return script.Add(&script.block);
}

// Packet debugging can only be taken back: that ends every trace.
uint32_t EndAllTraces(const Script &script)
{
    constexpr std::pair<uint32_t, uint16_t> KEYS[] = {
        {CFG_CLASS_PKT_OUTPUT, 1}, {CFG_CLASS_PKT_HANDLE, 2}, {CFG_CLASS_PKT_FILTER, 1}};
    if (script.block.usOptType != CFG_ATOM_DELETE)
        return CFG_ERR_PARA_INVALID;
    std::vector<std::string> lines;
    for (const auto &key : KEYS) {
        const MIM_CLASS_INFO &info = *MIM_LIB_SearchClassInfoByCid(key.first);
        if (uint32_t result = ForEachRow(script.view, info, [&](model::Row row) {
                lines.push_back("undo " + std::string(info.acName) + " " +
                                std::to_string(row.Number(*model::FieldOf(info, key.second))));
            }))
            return result;
    }
    return script.AddAll(lines);
}

uint32_t Execute(const Script &script)
{
    constexpr struct {
        std::string_view name;
        uint32_t (*run)(const Script &script);
    } SCRIPTS[] = {{"bundle", Bundle},
                   {"trunk", Bundle},
                   {"sweep", Sweep},
                   {"vscontainer", Container},
                   {"vsmirror", Mirror},
                   {"vssystem", System},
                   {"systemunlock", UnlockSystem},
                   {"pkthandle", TraceHandle},
                   {"pktdebug", EndAllTraces},
                   {"timerangeuser", Subscription},
                   {"resweep", Resweep}};
    for (const auto &[name, run] : SCRIPTS)
        if (name == script.info.acName)
            return run(script);
    // A batch command for plain objects: whoever writes it into the candidate finds them.
    return DEP_ObjCBIsWellKnowObj(script.session, script.object, nullptr) ? script.Add(&script.block)
                                                                          : CFG_ERR_CLASS_INVALID;
}

uint32_t After(const Script &script)
{
    const std::string_view name = script.info.acName;
    if (name == PATCH_CLASS)
        return NotePatch(script.session);
    return name == "sweep" ? AfterSweep(script) : CFG_OK;
}

// One command for each value of the list, with the other fields as they are.
uint32_t SplitList(const Script &script)
{
    const MIM_FIELD_INFO *list = model::ListField(script.block);
    DEP_OBJ_CB *object = nullptr;
    if (!list || DEP_ObjDepGetObjCB(script.session, script.object, &object))
        return CFG_ERR_INVALID_OBJ;
    Command command{script.block.usOptType == CFG_ATOM_DELETE, model::NewRow(script.info), {}};
    for (const MIM_FIELD_INFO &field : std::span(script.info.pstField, script.info.usFieldNum)) {
        model::CommandField given{};
        if (const uint8_t *value = model::FindInCommand(&script.block, field.usFid, given))
            command.row.Set(field.usFid, {value, given.length});
        if (object->pstClearBlock && model::FindInCommand(object->pstClearBlock, field.usFid, given)) {
            command.undo = true;
            command.clear.push_back(field.usFid);
        }
    }
    for (std::string_view rest = model::TextInCommand(&script.block, list->usFid); !rest.empty();) {
        const std::string_view value = rest.substr(0, rest.find(','));
        rest.remove_prefix(std::min(value.size() + 1, rest.size()));
        if (value.empty() || !command.row.SetText(list->usFid, value))
            return CFG_ERR_PARA_INVALID;
        if (uint32_t result = script.Add(command))
            return result;
    }
    return CFG_OK;
}

// Earlier edits must not come into force with one that commits at once, nor be lost with it.
uint32_t MarkSession(const Script &script)
{
    CFG_SESSION_CB *session = DEP_GetSessionCB(script.session);
    if (script.info.uiFlags & PLT_CLASS_STAGED) {
        session->ucPreCommitFlags |= DEP_PRE_COMMIT_CES | DEP_PRE_COMMIT_UOI;
        session->aucCallback[DEP_CALLBACKS_OF_COMMIT] |= 1 << DEP_CALLBACK_AFTER_COMMIT;
    }
    // What a rollback or a start replays is committed as that work sees fit.
    if (!(script.info.uiFlags & PLT_CLASS_IMMEDIATE) || session->uiType & CFG_SSN_TYPE_KIND_MASK)
        return CFG_OK;
    if (session->uiSsnFlags & CFG_SSNFLAG_NOT_EMPTY)
        return CFG_ERR_TRANSACTION_ALREADY_CREATED;
    session->uiSsnFlags |= CFG_SSNFLAG_ONEPHASE;
    return CFG_OK;
}

uint32_t Run(uint16_t session, uint32_t object, uint32_t phase)
{
    DEP_OBJ_BLOCK *block = nullptr;
    if (uint32_t result = DEP_ObjCBGetThisObj(session, object, &block, nullptr))
        return result;
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(block->uiClassId);
    if (!info)
        return CFG_ERR_CLASS_INVALID;
    const Measure measure(CFG_PERF_TYPE_SCRIPT, session, info->acName, info->uiCid);
    const Script script{session, object, *block, *info};
    switch (phase) {
    case CFG_OBJ_PHASE_BEFORE:
        return MarkSession(script);
    case CFG_OBJ_PHASE_EXEC:
        return Execute(script);
    case CFG_OBJ_PHASE_AFTER:
        return After(script);
    case CFG_OBJ_PHASE_PREDECOMPOSE:
        return SplitList(script);
    default:
        return CFG_OK;
    }
}

} // namespace

// Without an object it is a sign of life of a long edit.
void Ecm::Edit(const DMS_MSG &message)
{
    constexpr uint32_t PHASE = 44, OBJECT = 48;
    message::View view(&message);
    const auto object = view.Get<uint32_t>(OBJECT);
    Answer(message, object ? Run(CMF_GetSessionID(&message), object, view.Get<uint32_t>(PHASE)) : CFG_OK).Send();
}

// The commit is in force, and the session's next one begins without the wishes of its scripts.
void Ecm::AfterCommit(const DMS_MSG &message)
{
    if (CFG_SESSION_CB *session = DEP_GetSessionCB(CMF_GetSessionID(&message)))
        session->ucPreCommitFlags = session->aucCallback[DEP_CALLBACKS_OF_COMMIT] = 0;
    Agree(message);
}

} // namespace board
