#include "board/agent.h"

namespace board
{

void Agent::HandleRequest(const DMS_MSG &message)
{
    constexpr Row<Agent> TABLE[] = {{CFG_CFGI_DELETE_SESSION, &Agent::Agree},
                                    {CFG_CFGI_NOTIFY_INFO, &Agent::Ignore},
                                    {CFG_CFGI_MID_ALTER, &Agent::SayYes}};
    // A question about a request that is under way is a middle one.
    if (CMF_GetTransType(&message) < CFG_MSGTRANS_TYPE_MID_RSP)
        Serve(TABLE, message);
}

void Agent::SayYes(const DMS_MSG &message)
{
    constexpr uint16_t DECISION = 0;
    constexpr uint32_t YES = 0;
    Writer(Id(), message).Add(DECISION, BytesOf(YES)).Send();
}

} // namespace board
