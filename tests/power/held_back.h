// A partner that is slow or silent: the component's requests to it wait on the way. This program's
// own CFG_MsgSend stands in front of the component's.
#pragma once
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "frame/failure.h"
#include "frame/message/message.h"

class HeldBack
{
public:
    using Choice = std::function<bool(const DMS_MSG &)>;
    explicit HeldBack(Choice choice, uint32_t phase = CFG_MSGTRANS_TYPE_ORG_REQ);
    // Of all requests, the middle ones among them, by who is to get them.
    explicit HeldBack(std::function<bool(uint32_t receiver, const DMS_MSG &)> choice);
    // Or the middle requests of that type, which let a partner go on (CFG_MSGTRANS_TYPE_MID_REQ).
    explicit HeldBack(uint8_t type, uint32_t phase = CFG_MSGTRANS_TYPE_ORG_REQ);
    ~HeldBack(); // what still waits is lost
    HeldBack(const HeldBack &) = delete;
    HeldBack &operator=(const HeldBack &) = delete;

    size_t Count() const { return waiting.size(); }
    // They arrive after all, and no more are held.
    void Release();

private:
    friend uint32_t CFG_MsgSend(uint32_t, DMS_MSG *, CFG_LOCAL_DATA *);
    const std::function<bool(uint32_t, const DMS_MSG &)> choice;
    std::vector<std::pair<uint32_t, Msg>> waiting; // with their receivers
};

// A partner has done its work, and the answer waits on its way: the n-th one of all partners, from 0 on. This program's
// own QEB_SEND_MSG stands in front of the platform's.
class HeldAnswer
{
public:
    explicit HeldAnswer(unsigned number, uint32_t phase = CFG_MSGTRANS_TYPE_TER_RSP); // or of their own requests
    ~HeldAnswer();                                                                    // it is lost
    HeldAnswer(const HeldAnswer &) = delete;
    HeldAnswer &operator=(const HeldAnswer &) = delete;

    bool HasCome() const { return !name.empty(); }
    const std::string &Name() const { return name; }
    uint32_t Partner() const { return partner; } // the type of whose answer it is
    void Release();                              // it arrives late

private:
    friend uint32_t QEB_SEND_MSG(uint32_t, uint32_t, uint16_t, DMS_MSG *, uint32_t);
    bool Takes(uint32_t receiver, uint32_t queue, uint16_t interface, DMS_MSG &message, uint32_t length);
    unsigned left;
    const uint32_t phase;
    uint32_t partner = 0;
    std::string name;
    std::function<void()> send;
    Msg message;
};

// While it lives, this is called before the component sends a message of any kind.
struct BeforeEachMessage {
    explicit BeforeEachMessage(std::function<void()> call);
    ~BeforeEachMessage();
};
