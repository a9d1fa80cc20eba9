// The two ways back to the initial configuration that the component asks for.
#include "board/partner/ecm/ecm.h"
#include "commit/obj/step.h"
#include "frame/message/message.h"
#include "platform/messaging/ha.h"
#include "platform/model/command_block.h"
#include "query/long_action.h"
#include "session/config_init_all.h"

namespace board
{

// The one script that takes time.
void Ecm::EditOrUndoAll(const DMS_MSG &message)
{
    constexpr uint32_t PHASE = 44, OBJECT = 48;
    constexpr uint16_t USER = 1;
    const message::View view(&message);
    DEP_OBJ_BLOCK *block = nullptr;
    if (view.Get<uint32_t>(PHASE) != CFG_OBJ_PHASE_EXEC || !view.Get<uint32_t>(OBJECT) ||
        DEP_ObjCBGetThisObj(CMF_GetSessionID(&message), view.Get<uint32_t>(OBJECT), &block, nullptr) ||
        block->uiClassId != CFG_CLASS_UNDO_OR_REBOOT || block->usOptType != CFG_ATOM_DELETE)
        return Edit(message);
    model::CommandField field{};
    const uint8_t *user = model::FindInCommand(block, USER, field);
    if (Message request = Copy(message); request && user)
        jobs.Start(UndoAll(std::move(request), static_cast<uint16_t>(model::LoadNumber(user, field.length))));
    else
        Answer(message, user ? CFG_ERR_MALLOC_FAILED : CFG_ERR_PARA_INVALID).Send();
}

// The edit's session holds the lock meanwhile. Under it the component has the command line undo
// everything, in the name of the user who asked.
Task<uint32_t> Ecm::UndoAll(Message request, uint16_t user)
{
    constexpr uint32_t FIELDS = 6;
    const uint16_t session = CMF_GetSessionID(request.get());
    const struct {
        uint32_t unused[2];
        uint16_t script, spare[3];
        uint32_t lockHolder;
    } record{{}, user, {}, user};
    Message order = OrderOf(session, CFG_ACTION_INIT_SCRIPT, BytesOf(record), FIELDS);
    if (order)
        order->uiTransNoBe = ~request->uiTransNoBe; // the next ECM asks for the same, and nobody for another one
    Question question = Ask(PLT_CFG_PID, std::move(order));
    question.OnProgress([&] { StillWorking(*request); });
    const Reply reply = co_await question;
    Answer(*request, reply.result).Send();
    co_return reply.result;
}

Task<uint32_t> Ecm::Reboot(Message request)
{
    constexpr uint32_t BY_OPERATOR = 0;
    PLT_HaRebootStandby(); // it would go on with the old configuration, and save it
    const uint32_t result = QEB_RebootOS(BY_OPERATOR, nullptr);
    Answer(*request, result).Send();
    co_return result;
}

} // namespace board
