// The way to other processes: one socket for each, in a folder that all of them know.
//
// A process binds node-<board>-<pid>.sock there and makes a link for each identifier that it
// hosts, named after it in 8 hex digits. Who wants to reach an identifier connects to what its
// link points at, once, and keeps the connection; he only sends on it, and a hang-up tells him
// that the process has gone. inotify tells who has come. A new owner renames his link over the
// old one, so that an identifier always reaches somebody.
//
// A frame is a message as it lies in memory, head and body. Without PLT_BUS in the environment
// there is no socket, and nothing here costs anything.
#pragma once
#include <cstdint>

#include "platform/messaging/loop.h"

namespace messaging
{

// What processes tell each other beside messages (interface 0, sub-interface 0x7D).
enum class Control : uint8_t {
    Hello = 1,  // text: the sender's socket. The first frame on every connection
    Leaving,    // id is no longer here; flag 1: for good
    Missed,     // the sender knows that id has left: what it sends from now on is for a successor
    Taken,      // id has handled `value` messages of a queue
    Hold,       // id wants to hold back (flag 1), or no longer, what `value` sends
    IdleQuery,  // value: number of the round; 0: only whether the other one still takes messages
    IdleAnswer, // value: number of the round; flag: idle; sent and received messages
    ClockMove,  // by `deadline` milliseconds, from timer to timer; flag 1: in one leap
    HaState,    // of a board, see ha_agent.cpp
    HaTakeOver,
    HaRefused,
    HaRenew, // to the standby; sent: which life of its component is meant
    HaReboot,
    HaPlanned, // to the active board: the standby's next renewal is no failure
};

struct __attribute__((packed)) ControlBody {
    DMS_MSG head; // the type is the control
    uint32_t id, value, queue, flag;
    uint64_t sent, received, deadline;
    char text[64];
};

int OpenBus(); // 0 also when there is none
void CloseBus();
bool HasBus();

// An endpoint of this process has come, or goes.
void Publish(uint32_t cid);
void Withdraw(uint32_t cid, bool forGood);
// This board has become the active one: its names take the place of the other's.
void PublishAll();

void Tell(const ControlBody &body); // all other processes
ControlBody NewControl(Control control);

// Somebody in another process. All of this with the lock held.
struct Remote;
Remote *FindRemote(uint32_t id);
Backlog &BacklogOf(Remote &remote);
uint32_t NodeOf(const Remote &remote); // never 0, and another one for each process
int32_t PidOf(const Remote &remote);   // the system may use it again
void Append(Remote &to, MsgHead *head);
void ReportTaken(const MsgHead &head); // a message that came from outside is being handled

// Something was queued for another process after the last look, and its socket has room.
bool HasFramesToSend();
// One look at the sockets that have something to say, and all that waits is sent.
void LookAtBus();

// The loop's set of file descriptors.
enum class Source : uint32_t { Wake, Listen, Folder, In, Out };
void Watch(int fd, uint32_t events, Source source);
void Rewatch(int fd, uint32_t events, Source source);

} // namespace messaging
