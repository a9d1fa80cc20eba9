// An agent: a program through which users or tools configure the board (session.h).
#pragma once
#include <string>

#include "board/partner/asker.h"

namespace board
{

class Agent : public Asker
{
public:
    // The component may belong to another process; its shared identifier reaches the active board.
    explicit Agent(uint32_t type = PLT_TYPE_NETCONF, uint32_t instance = 1, uint32_t component = PLT_CFG_PID)
        : Asker(type, instance), component(component)
    {
    }

    Question Ask(Message request, bool pages = false) { return Asker::Ask(component, std::move(request), pages); }
    uint32_t Component() const { return component; }

    // What the component tells without being asked.
    struct Notice {
        uint16_t session;
        uint32_t code;    // of its information; 0: the configuration has changed
        uint32_t flowId;  // of that change
        std::string text; // if it has one
    };
    void OnNotice(std::function<void(const Notice &)> call) { listener = std::move(call); }

protected:
    // Agrees when somebody else ends a session of this agent, and when the component asks.
    void HandleRequest(const DMS_MSG &message) override;

private:
    void SayYes(const DMS_MSG &message);
    void Hear(const DMS_MSG &message);
    uint32_t component;
    std::function<void(const Notice &)> listener;
};

} // namespace board
