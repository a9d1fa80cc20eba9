// Actions that the user has to confirm.
#include "board/partner/ecm/ecm.h"
#include "frame/message/response.h"

namespace board
{

// Progress and question carry the numbers of the action, by which the component finds its agent.
Task<uint32_t> Ecm::AskFirst(Message request)
{
    const auto [session, transNo] = QueryOf(*request);
    const uint32_t component = DMS_MsgSendCidGet(request.get());
    Writer(Id(), *request, CFG_MSGTRANS_TYPE_MID_RSP)
        .Set(offsetof(CFG_CFGI_MSG_HDR, ucMsgType), uint8_t{CFG_CFGI_PROCESS_MIDRSP})
        .Send();
    Writer question(Id(), CFG_CFGI_MID_ALTER, session, transNo);
    const Reply reply = co_await Ask(component, question.Result(CFG_OK).Take());
    const Bytes decision = reply.message ? FindBlock(*reply.message, CFG_BLOCK_DECISION) : Bytes();
    if (decision.empty() || Number<uint32_t>(decision) != CFG_DECISION_YES)
        co_return Answer(*request, CFG_ERR_CONFIG_CANCEL).Send();
    Task<uint32_t> work = TellApplication(std::move(request));
    co_return co_await work;
}

} // namespace board
