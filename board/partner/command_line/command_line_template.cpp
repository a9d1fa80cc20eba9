/*
 * Finds the ports that one transaction has created, turns the rows of class "template" into
 * commands for the ports they fit, and has the agent carry these out in the same session and
 * transaction. PortsMadeBy feeds CommandsFor, and ReplayTemplates sends the outcome one edit at a
 * time, awaiting each reply before it reads the next command.
 */
#include "board/partner/command_line/command_line_template.h"

#include <algorithm>

#include "board/language/command_text.h"
#include "commit/edit/edit_config.h"
#include "platform/model/command_block.h"

namespace board
{
namespace
{

std::vector<std::string> PortsMadeBy(uint16_t session, uint32_t transNo)
{
    enum : uint16_t { CREATE = 0, NAME = 1 };
    std::vector<std::string> ports;
    uint32_t root = 0;
    DEP_ObjDepGetFatherIdByTransNum(session, transNo, &root, nullptr);
    DEP_OBJ_ITER *objects = DEP_ObjCBGetThisObjIG(session, root, nullptr);
    for (uint32_t id = objects ? DEP_ObjIterFirst(objects) : 0; id; id = DEP_ObjIterNext(objects, id)) {
        DEP_OBJ_CB *object = nullptr;
        // Only leaves that carry a block can name a class and an operation; the rest of the tree
        // is passed over.
        if (DEP_ObjDepGetObjCB(session, id, &object) || !object->uiIsLeafage || !object->pstBlock)
            continue;
        const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(object->pstBlock->uiClassId);
        if (info && std::string_view(info->acName) == "port" && object->pstBlock->usOptType == CREATE)
            ports.emplace_back(model::TextInCommand(object->pstBlock, NAME));
    }
    return ports;
}

std::vector<std::string> CommandsFor(const std::vector<std::string> &ports, const Configuration &view)
{
    enum { PREFIX = 1, COMMAND = 2 };
    std::vector<std::string> commands;
    const auto apply = [&](model::Row row) {
        const auto text = [&](int field) {
            const Bytes value = row.Value(row.Class().pstField[field]);
            return TextOf(value, 0, value.size());
        };
        for (const std::string &port : ports) {
            // An empty prefix fits every port.
            if (!port.starts_with(text(PREFIX)))
                continue;
            std::string &command = commands.emplace_back(text(COMMAND));
            // The search goes on behind the inserted name, so a '$' within a port name is not
            // replaced again, which could go on without end. With port "ge1", "set $ up" has its
            // '$' at 4, becomes "set ge1 up", and the search resumes at 7.
            for (size_t at = 0; (at = command.find('$', at)) != command.npos; at += port.size())
                command.replace(at, 1, port);
        }
    };
    for (const MIM_CLASS_INFO *info : Classes())
        if (std::string_view(info->acName) == "template")
            ForEachRow(view, *info, apply);
    return commands;
}

} // namespace

Task<uint32_t> ReplayTemplates(Agent &line, uint16_t session, uint32_t transNo)
{
    // The list is complete before the first edit is sent, so ports that these commands make
    // themselves add nothing to it.
    const std::vector<std::string> commands = CommandsFor(PortsMadeBy(session, transNo), ViewOf(session));
    for (const std::string &text : commands) {
        // Taken anew for each command, as the one before may have changed the session's
        // configuration.
        const Configuration view = ViewOf(session);
        std::string mistake;
        const std::optional<Command> command = ReadCommand(text, view, mistake);
        // A text that cannot be read ends the replay, too; commands already sent are not taken
        // back here.
        if (!command)
            co_return CFG_ERR_PARA_INVALID;
        const std::vector<uint8_t> block = BlockOf(*command, view);
        Writer edit(line.Id(), CFG_CFGI_EDIT_CONFIG, session, transNo);
        edit.AddWhole(block, 1).Set(offsetof(CFG_CFGI_MSG_HDR, usCmdFlag), CFG_CMD_FLAG_TEMPLATE);
        Asker::Question question = line.Ask(edit.Take());
        Reply reply = co_await question;
        if (reply.result)
            co_return reply.result;
    }
    co_return CFG_OK;
}

} // namespace board
