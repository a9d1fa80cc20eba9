// Where consoles come in: a socket in the board's folder. A thread waits for them there, because a partner
// hears only messages, and because somebody who doesn't read what he is shown must not hold up the board.
#pragma once
#include <deque>
#include <map>
#include <mutex>
#include <thread>

#include "board/console/consoles.h"

namespace board
{

class Door : public Partner
{
public:
    Door(const std::string &folder, Consoles &consoles);
    ~Door() override; // what was said before is still shown
    bool IsOpen() const { return listener.IsOpen(); }

private:
    struct Guest {
        Link link;
        std::deque<std::pair<Packet, std::string>> out;
        bool isGone = false, hasEntered = false;
        bool isOver = false; // neither heard nor told anything more, or who never reads would stay for ever
    };
    struct Arrival {
        uint32_t guest;
        Packet kind;
        std::string text;
        bool isGone;
    };

    void Handle(const DMS_MSG &message) override;
    // Each may once. Of one who is sent off nobody would hear that he has gone.
    bool MayEnter(uint32_t guest);
    void Say(uint32_t guest, Packet kind, std::string text);
    void Wake() const;
    // The thread's.
    void Serve();
    void Hear(uint32_t number, Guest &guest);
    void Tell(Guest &guest);

    Consoles &consoles;
    Link listener;
    std::map<uint32_t, Console *> inside; // the loop's
    std::mutex lock;                      // of the following
    std::map<uint32_t, Guest> guests;
    std::vector<Arrival> arrivals;
    bool isClosing = false;
    int wake;
    std::thread porter;
};

} // namespace board
