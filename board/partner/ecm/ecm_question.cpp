// Actions that the user has to confirm.
#include "board/partner/ecm/ecm.h"
#include "frame/message/response.h"

namespace board
{

// Progress and question carry the numbers of the request, by which the component finds its agent.
Task<bool> Ecm::Confirms(const DMS_MSG &request)
{
    const Query query = QueryOf(request);
    Writer(Id(), request, CFG_MSGTRANS_TYPE_MID_RSP)
        .Set(offsetof(CFG_CFGI_MSG_HDR, ucMsgType), uint8_t{CFG_CFGI_PROCESS_MIDRSP})
        .Send();
    Writer question(Id(), CFG_CFGI_MID_ALTER, query.first, query.second);
    const Reply reply = co_await Ask(DMS_MsgSendCidGet(&request), question.Result(CFG_OK).Take());
    const Bytes decision = reply.message ? FindBlock(*reply.message, CFG_BLOCK_DECISION) : Bytes();
    co_return !decision.empty() && Number<uint32_t>(decision) == CFG_DECISION_YES;
}

// An action of this ECM's own stands for a record of a reference action, which has asked already.
Task<uint32_t> Ecm::AskFirst(Message request)
{
    if (DMS_MsgSendCidGet(request.get()) != Id()) {
        Task<bool> confirmed = Confirms(*request);
        const bool yes = co_await confirmed;
        if (!yes)
            co_return Answer(*request, CFG_ERR_CONFIG_CANCEL).Send();
    }
    Task<uint32_t> work = TellApplication(std::move(request));
    co_return co_await work;
}

} // namespace board
