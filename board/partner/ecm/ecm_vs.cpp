// Virtual systems: what belongs to a container, and the reset.
#include "board/partner/ecm/ecm_vs.h"

#include "board/language/configuration_file.h"
#include "board/language/word.h"
#include "board/partner/ecm/ecm.h"
#include "board/partner/model_patch.h"
#include "checkpoint/rollback/rollback.h"
#include "frame/message/application_message.h"
#include "frame/message/information_code.h"
#include "frame/state/local_data.h"
#include "platform/model/command_block.h"
#include "query/action.h"
#include "query/own_class.h"
#include "session/new_session.h"
#include "vs/config_restore.h"
#include "vs/description.h"
#include "vs/home_folder.h"
#include "vs/reset.h"

namespace board
{
namespace
{

enum : uint16_t { CREATE = 0, SET = 1, DELETE = 2, DO_IT = 11 };
enum ContainerField : uint16_t { VS = 1, NAME = 4 };
constexpr uint16_t MIRROR_STATE = 4;

uint32_t NumberIn(const DEP_OBJ_BLOCK &block, uint16_t fid, uint32_t otherwise)
{
    model::CommandField field{};
    const uint8_t *value = model::FindInCommand(&block, fid, field);
    return value ? model::LoadNumber(value, field.length) : otherwise;
}

// The row as it will be: the present one, or a new one, with the fields of the block.
model::NewRow RowAfter(const DEP_OBJ_BLOCK &block, const Configuration &view, std::vector<uint8_t> &present)
{
    const MIM_CLASS_INFO &info = *MIM_LIB_SearchClassInfoByCid(block.uiClassId);
    model::NewRow key(info);
    key.SetNumber(VS, NumberIn(block, VS, 0));
    present = FindObject(view, key.View());
    model::NewRow row = present.empty() ? key : model::NewRow(model::Row(info, present.data()));
    for (const MIM_FIELD_INFO &field : std::span(info.pstField, info.usFieldNum)) {
        model::CommandField given{};
        const auto *text = reinterpret_cast<const char *>(model::FindInCommand(&block, field.usFid, given));
        if (text && field.ucType == PLT_TYPE_TEXT)
            row.SetText(field.usFid, {text, strnlen(text, given.length)});
        else if (text)
            row.SetNumber(field.usFid, NumberIn(block, field.usFid, 0));
    }
    return row;
}

CMF_VS_CONTAINER AsContainer(model::Row row)
{
    return model::Load<CMF_VS_CONTAINER>(row.Values().data());
}

std::string NameWord(const CMF_VS_CONTAINER &container)
{
    return WordOf(BytesOf(container.acName),
                  *model::FieldOf(*MIM_LIB_SearchClassInfoByCid(CFG_CLASS_VS_CONTAINER), NAME));
}

// The product sets how many there may be; and a database has so many places for the codes of startup files, of
// which the board's own takes one.
bool HasRoom(const Configuration &view, const MIM_CLASS_INFO &containers, const CMF_VS_CONTAINER &added)
{
    uint32_t most = 0, count = 0, files = 1 + (added.uiMode == CFG_VS_MODE_DETACHED);
    CFG_GetSpecPafVal(g_pstCfgThis, CFG_SPEC_MAX_VS_NUM, &most);
    ForEachRow(view.Of(EVERY_VS), containers, [&](model::Row row) {
        const CMF_VS_CONTAINER one = AsContainer(row);
        ++count;
        files += one.uiVsId && one.uiMode == CFG_VS_MODE_DETACHED;
    });
    return count < most && files <= CFG_VS_NUM;
}

// One with files of its own has a folder that is named like it. The component would find that out only in the commit, or
// when the board starts.
uint32_t CheckName(const Configuration &view, const MIM_CLASS_INFO &containers, const CMF_VS_CONTAINER &named)
{
    const bool hasFiles = named.uiMode == CFG_VS_MODE_DETACHED;
    if (hasFiles && !IsVsName(named.acName))
        return CFG_ERR_FILENAME_INVALID;
    bool isTaken = false;
    ForEachRow(view.Of(EVERY_VS), containers, [&](model::Row row) {
        const CMF_VS_CONTAINER one = AsContainer(row);
        isTaken |= one.uiVsId != named.uiVsId && (hasFiles || one.uiMode == CFG_VS_MODE_DETACHED) &&
                   strcmp(one.acName, named.acName) == 0;
    });
    return isTaken ? CFG_ERR_FILE_IS_EXIST : CFG_OK;
}

bool Exists(const std::string &line, const Configuration &view)
{
    std::string mistake;
    const std::optional<Command> command = ReadCommand(line, view, mistake);
    return command && !FindObject(view, command->row.View()).empty();
}

} // namespace

VsScript ScriptOfContainer(const DEP_OBJ_BLOCK &block, uint16_t session)
{
    const Configuration view = ViewOf(session);
    std::vector<uint8_t> present;
    const model::NewRow row = RowAfter(block, view, present);
    const MIM_CLASS_INFO &info = row.View().Class();
    const CMF_VS_CONTAINER now = AsContainer(row.View());
    const std::string vs = " " + std::to_string(now.uiVsId), system = "vssystem" + vs, mirror = "vsmirror" + vs;
    VsScript script;
    if (!now.uiVsId && block.usOptType == DELETE)
        return {.result = CFG_ERR_PARA_INVALID}; // the board itself
    if (present.empty() && (!now.uiVsId || block.usOptType != CREATE))
        return script; // the component and the object writer know what to say
    if (block.usOptType == DELETE) {
        script.after = LinesToEmpty(view, now.uiVsId);
        for (const std::string &part : {system, mirror})
            if (Exists(part, view))
                script.after.push_back("undo " + part);
    } else if (present.empty()) {
        if (!HasRoom(view, info, now))
            return {.result = CFG_ERR_OVER_VR_LIMIT};
        if (const uint32_t result = CheckName(view, info, now))
            return {.result = result};
        script.before = LinesToEmpty(view, now.uiVsId); // it inherits nothing
        // A new one runs when the component says so. That of a start says nothing.
        const bool runs = now.uiStatus == CFG_VS_RUNNING &&
                          (now.uiMode != CFG_VS_MODE_DETACHED || g_pstCfgThis->AdmState != CFG_PARTNER_DATA_READY);
        const std::string name = " name " + NameWord(now);
        script.after = {system + name,
                        mirror + name + " state " + std::to_string(runs ? CFG_VS_RUNNING : CFG_VS_STOPPED)};
    } else {
        // Its folders would stay behind under the old name. The board itself has none of that kind.
        const CMF_VS_CONTAINER old = AsContainer(model::Row(info, present.data()));
        const bool isRenamed = strcmp(old.acName, now.acName) != 0;
        if (old.uiMode != now.uiMode || (now.uiVsId && isRenamed))
            return {.result = CFG_ERR_PARA_INVALID};
        if (const uint32_t result = isRenamed ? CheckName(view, info, now) : CFG_OK)
            return {.result = result};
        if (now.uiVsId && old.uiStatus != now.uiStatus)
            script.after = {mirror + " state " + std::to_string(now.uiStatus)};
    }
    return script;
}

bool MayChangeSystem(const DEP_OBJ_BLOCK &block, const Configuration &view)
{
    constexpr uint16_t SYSTEM_NAME = 2, LOGICAL_SYSTEM = 3;
    const uint32_t vs = NumberIn(block, VS, 0);
    if (!vs || block.usOptType == DELETE)
        return vs || block.usOptType != DELETE;
    CMF_VS_CONTAINER *container = nullptr;
    model::CommandField given{};
    const bool isSame = CMF_GetVsContainerByVrId(view.cdb, view.db, vs, &container) ||
                        ((!model::FindInCommand(&block, SYSTEM_NAME, given) ||
                          model::TextInCommand(&block, SYSTEM_NAME) == container->acName) &&
                         NumberIn(block, LOGICAL_SYSTEM, container->uiLsId) == container->uiLsId);
    QEB_Free_F(container, __FILE__, __LINE__);
    return isSame;
}

std::vector<uint8_t> PlainMirror(const DEP_OBJ_BLOCK &block)
{
    const auto *bytes = reinterpret_cast<const uint8_t *>(&block);
    std::vector<uint8_t> plain(bytes, bytes + 4 + block.usLength);
    model::CommandField field{};
    const uint8_t *state = model::FindInCommand(&block, MIRROR_STATE, field);
    if (state && field.length == sizeof(uint32_t))
        model::Store(&plain[state - bytes], model::Load<uint32_t>(state) % CFG_VS_MIRROR_NOTICE);
    return plain;
}

// Only the two main boards have disks, and on each the component makes and removes the folders itself.
Task<uint32_t> Ecm::MakeVsHomes(Message request)
{
    Agree(*request);
    co_return CFG_OK;
}

// ---- The reset

Task<uint32_t> Ecm::ResetVs(Message request)
{
    constexpr uint16_t WHICH = 1, WAY = 2;
    const uint32_t vs = NumberIn(*ObjectOf(*request), WHICH, 0);
    auto tell = [&](CFG_VS_RESET_EVT event, uint32_t value = 0) {
        const Information item = InformationOf(CFG_VS_RESET_INFO_CODE, {vs, event, value});
        Writer(Id(), *request, CFG_MSGTRANS_TYPE_MID_RSP).Result(CFG_OK, {&item, 1}).Send();
    };
    // A rollback needs a file to go back to, and leaves the virtual system running.
    CFG_ROLLBACK_REC rollback{.uiMode = CFG_ROLLBACK_RESET_FILE};
    char file[128] = ""; // without one the reset empties the virtual system
    uint32_t result = CFG_GetVsNextStartupFile(vs, file, nullptr);
    const std::string number = std::to_string(vs);
    CMF_VS_CONTAINER *container = nullptr;
    if (!result)
        result = CMF_GetVsContainerByVrId(PLT_DB_NONE, Running().db, vs, &container);
    const bool runs = !result && container->uiStatus == CFG_VS_RUNNING;
    const std::string name = result ? "" : NameWord(*container);
    QEB_Free_F(container, __FILE__, __LINE__);
    if (result) {
        Answer(*request, result).Send();
        co_return result;
    }
    if (NumberIn(*ObjectOf(*request), WAY, 0) == CFG_VS_RESET_ROLLBACK && runs && *file &&
        strlen(file) < sizeof rollback.szFile) {
        constexpr uint32_t FIELDS = 5, FILE_ALONE = 1 << 3;
        tell(CFG_VS_RESET_EVT_MODE, CFG_VS_RESET_ROLLBACK);
        tell(CFG_VS_RESET_EVT_ROLLBACK_BEGIN);
        strcpy_s(rollback.szFile, sizeof rollback.szFile, file);
        Message order = NewOrder(CFG_APPCFGI_ACTION, vs);
        if (order) {
            CMF_SetSessionID(order.get(), CMF_GetSessionID(request.get()));
            CMF_AddAtom(order.get(), DO_IT, CFG_ACTION_ROLLBACK, sizeof rollback, &rollback, FIELDS);
            message::View atoms(order.get());
            atoms.Set(atoms.FirstBlock() + sizeof(CMF_ATOM), FILE_ALONE);
        }
        Reply reply = co_await Ask(PLT_CFG_PID, std::move(order));
        tell(CFG_VS_RESET_EVT_ROLLBACK_OVER, reply.result ? reply.result : uint32_t{CFG_ROLLBACK_OK});
        result = reply.result == CFG_ERR_ROLLBACK_NO_DIFF ? CFG_OK : reply.result;
    } else {
        tell(CFG_VS_RESET_EVT_MODE, CFG_VS_RESET_REPLACE);
        tell(CFG_VS_RESET_EVT_STOP);
        // The start replays the file in place of what there is. Stop and start are one commit, so
        // that no switch-over comes between them.
        if (!*file)
            result = co_await Configure(vs, LinesToEmpty(Running(), vs));
        std::vector<std::string> restart = {"vsmirror " + number + " state " + std::to_string(CFG_VS_STOPPED)};
        if (Exists("vssystem " + number, Running()))
            restart.push_back("undo vssystem " + number);
        restart.push_back("vssystem " + number + " name " + name);
        if (!result)
            result = co_await Configure(0, std::move(restart));
    }
    if (!result)
        tell(CFG_VS_RESET_EVT_END);
    Answer(*request, result).Send();
    co_return result;
}

Message Ecm::NewOrder(uint8_t type, uint32_t vs)
{
    DMS_MSG *made = nullptr;
    CMF_CreateInitMsg(type, Id(), &made);
    if (made) {
        made->uiTransNoBe = __builtin_bswap32(NextTransNo());
        CMF_SetVRID(made, vs);
    }
    return Message(made);
}

Task<uint32_t> Ecm::Configure(uint32_t vs, std::vector<std::string> lines)
{
    constexpr uint16_t DOMAIN = 14;
    constexpr size_t AT_ONCE = 8; // of the longest records
    for (size_t at = 0; at < lines.size(); at += AT_ONCE) {
        Message order = NewOrder(CFG_APPCFGI_INNER_CONFIG, vs);
        const uint32_t domain[] = {0, vs};
        if (order && CMF_AddBlock(order.get(), DOMAIN, sizeof domain, domain))
            co_return CFG_ERR_MALLOC_FAILED;
        for (size_t i = at; order && i < std::min(at + AT_ONCE, lines.size()); ++i) {
            std::string mistake;
            const std::optional<Command> command = ReadCommand(lines[i], Running(vs), mistake);
            if (!command)
                co_return CFG_ERR_PARA_INVALID;
            const model::Row row = command->row.View();
            const MIM_CLASS_INFO &info = row.Class();
            const bool isNew = info.uiCid != CFG_CLASS_VS_MIRROR && &info != ClassNamed(PATCH_CLASS);
            const uint32_t atom = DMS_MsgLenGet(order.get());
            if (CMF_AddAtom(order.get(),
                            command->undo ? DELETE
                            : isNew       ? CREATE
                                          : SET,
                            info.uiCid, info.uiRecLen, row.Values().data(), info.usFieldNum))
                co_return CFG_ERR_MALLOC_FAILED;
            message::View(order.get()).Set(atom + sizeof(CMF_ATOM), model::Load<uint32_t>(row.Bytes().data()));
        }
        Question question = Ask(PLT_CFG_PID, std::move(order));
        question.Repeat();
        const Reply reply = co_await question;
        if (reply.result)
            co_return reply.result;
    }
    co_return CFG_OK;
}

} // namespace board
