// Scripted objects: what each stands for.
#include <algorithm>

#include "board/configuration_file.h"
#include "board/ecm.h"
#include "board/ecm_vs.h"
#include "platform/model/command_block.h"
#include "vs/config_restore.h"

namespace board
{
namespace
{

// "bundle b count 2" stands for the ports b-1 and b-2; without a count for b-1 alone. What the
// bundle had beyond that goes, and all of it when the bundle is deleted.
std::vector<std::string> PortsOfBundle(const DEP_OBJ_BLOCK *block, const Configuration &view)
{
    enum : uint16_t { NAME = 1, COUNT = 2, DELETE = 2 };
    // However small the count, the loop tries at least this many numbers, which is how it finds
    // ports left from a larger bundle.
    constexpr uint32_t MOST = 64;
    model::CommandField field{};
    const uint8_t *value = model::FindInCommand(block, NAME, field);
    std::string name(value ? reinterpret_cast<const char *>(value) : "", value ? field.length : 0);
    // Zeros within the field's length are cut off here; otherwise they would stand between the
    // name and the hyphen of each port.
    name.resize(strnlen(name.c_str(), name.size()));
    value = model::FindInCommand(block, COUNT, field);
    uint32_t count = value ? model::LoadNumber(value, field.length) : 1;
    if (block->usOptType == DELETE)
        count = 0;
    std::vector<std::string> lines;
    // With b-1 to b-4 there and a count of 2, the first two give no line, the others "undo port
    // b-3" and "undo port b-4". With b-1 alone there, the result is "port b-2". A count of 0
    // undoes each port that is found.
    for (uint32_t i = 1; i <= std::max(count, MOST); ++i) {
        std::string port = "port " + name + "-" + std::to_string(i), mistake;
        std::optional<Command> command = ReadCommand(port, view, mistake);
        // A port that cannot be read counts as absent. Within the count its line is listed all the
        // same, and insertLines then fails on it.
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
    auto insert = [&](const DEP_OBJ_BLOCK *leaf) {
        uint32_t id = 0;
        return DEP_ObjDepInsertObjByRole(session, object, 0, leaf, nullptr, &id, nullptr);
    };
    if (info->uiCid == CFG_CLASS_VS_MIRROR)
        return insert(reinterpret_cast<const DEP_OBJ_BLOCK *>(PlainMirror(*block).data()));
    const Configuration view = ViewOf(session);
    // Stops at the first line that fails and returns its error; lines inserted before it are not
    // taken back here.
    auto insertLines = [&](const std::vector<std::string> &lines) -> uint32_t {
        std::string mistake;
        for (const std::string &line : lines) {
            std::optional<Command> command = ReadCommand(line, view, mistake);
            if (!command)
                return CFG_ERR_PARA_INVALID;
            if (uint32_t result = insert(reinterpret_cast<const DEP_OBJ_BLOCK *>(BlockOf(*command, view).data())))
                return result;
        }
        return CFG_OK;
    };
    if (info->uiCid == model::CONTAINER_CLASS) {
        const VsScript script = ScriptOfContainer(*block, session);
        // The container goes in between the two lists of its script, and the first error ends the
        // sequence: if the script failed, not even the container is inserted.
        uint32_t result = script.result ? script.result : insertLines(script.before);
        if (!result)
            result = insert(block);
        return result ? result : insertLines(script.after);
    }
    // A batch command for plain objects: whoever writes it into the candidate finds them.
    if (const std::string_view name = info->acName; name != "bundle" && name != "trunk")
        return DEP_ObjCBIsWellKnowObj(session, object, nullptr) ? insert(block) : uint32_t(CFG_ERR_CLASS_INVALID);
    // The bundle or trunk itself is not inserted, only the lines that add or undo its ports.
    return insertLines(PortsOfBundle(block, view));
}

} // namespace

void Ecm::Edit(const DMS_MSG &message)
{
    constexpr uint32_t EXECUTE = 2, PHASE = 44, OBJECT = 48;
    message::View view(&message);
    uint32_t object = view.Get<uint32_t>(OBJECT), result = CFG_OK;
    if (object && view.Get<uint32_t>(PHASE) == EXECUTE)
        result = Decompose(CMF_GetSessionID(&message), object);
    // The answer goes out in each case: CFG_OK if there is no object or the phase is another one,
    // else what Decompose returned.
    Answer(message, result).Send();
}

} // namespace board
