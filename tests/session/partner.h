// A partner of the component that answers when and as the test says.
#pragma once
#include "tests/fixture/agent.h"

// Plays a partner that keeps the requests it gets and is silent until the test calls Answer. This
// lets a test look at the session while the request is still open, or never answer at all.
class TestPartner
{
public:
    explicit TestPartner(uint32_t uiType) : peer(uiType) {}
    ~TestPartner() { PLT_RemovePeer(peer.id, false); }

    const std::vector<TestAgent::Answer> &Requests() const { return peer.answers; }
    size_t Asked(uint8_t ucMsgType) const
    {
        return std::count_if(peer.answers.begin(), peer.answers.end(),
                             [=](const TestAgent::Answer &one) { return one.Head().ucMsgType == ucMsgType; });
    }
    // Answers the last request.
    void Answer(uint32_t uiResult)
    {
        // There must have been a request, as back() needs one. It is copied because new requests
        // may arrive while the platform runs below and move the vector's elements.
        const TestAgent::Answer request = peer.answers.back();
        std::vector<uint8_t> block = {45, 0, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0};
        memcpy(&block[4], &uiResult, sizeof(uiResult));
        DMS_MSG *msg =
            peer.Make(request.Head().ucMsgType, request.Head().usSessionId, CFG_MSGTRANS_TYPE_TER_RSP, block, 1);
        // The reply carries the number of the request's transaction, which ties it to the request
        // it answers.
        msg->uiTransNoBe = request.Head().uiTransNo;
        peer.Send(msg);
        PLT_RunUntilIdle(5000);
    }

private:
    TestAgent peer;
};
