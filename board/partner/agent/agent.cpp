/*
 * Deals with what the component sends to an agent unasked: a table picks the method by the kind of
 * message, and that either answers with consent or hands a notice on to the listener as plain
 * values.
 */
#include "board/partner/agent/agent.h"
#include "frame/message/response.h"

namespace board
{

void Agent::HandleRequest(const DMS_MSG &message)
{
    constexpr Row<Agent> TABLE[] = {{CFG_CFGI_DELETE_SESSION, &Agent::Agree},
                                    {CFG_CFGI_NOTIFY_INFO, &Agent::Hear},
                                    {CFG_CFGI_MID_ALTER, &Agent::SayYes}};
    // A question about a request that is under way is a middle one.
    if (CMF_GetTransType(&message) < CFG_MSGTRANS_TYPE_MID_RSP)
        Serve(TABLE, message);
}

// A notice is never answered.
void Agent::Hear(const DMS_MSG &message)
{
    // Number and text follow the result in one block; the text has an item and a block head of its
    // own in front.
    constexpr size_t ITEM = sizeof(CFG_CFGI_RESULT), TEXT = ITEM + sizeof(CFGI_INFOCODE_ITEM) + sizeof(CFG_CFGI_BLOCK);
    const Bytes told = FindBlock(message, CFG_BLOCK_RESULT);
    if (listener)
        listener({CMF_GetSessionID(&message), Number<uint32_t>(told, ITEM),
                  message::View(&message).Get<uint32_t>(offsetof(CFG_CFGI_MSG_HDR, uiFlowId)),
                  std::string(TextOf(told, TEXT, told.size()))});
}

void Agent::SayYes(const DMS_MSG &message)
{
    Writer(Id(), message).Add(CFG_BLOCK_DECISION, BytesOf(CFG_DECISION_YES)).Send();
}

} // namespace board
