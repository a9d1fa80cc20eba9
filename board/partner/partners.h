// The partners that a board's component needs beside it. Those that share the component's
// databases run in its process; each has a folder.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "board/host/ticker.h"
#include "board/partner/agent/agent.h"
#include "board/partner/application/held_objects.h"
#include "query/application/file_request.h"

namespace board
{

std::unique_ptr<Partner>
MakeEcm(uint32_t instance = 1);           // turns scripted objects into plain ones, shows configuration as text
std::unique_ptr<Partner> MakeDbms();      // keeps the configuration: merges candidates, writes and compares files
std::unique_ptr<Agent> MakeCommandLine(); // plays configuration text in sessions of its own
// The line that has kept the DBMS from reading the last text, and why; empty when that was read, or the reason is another
// one.
const std::string &LineNotRead();
// Hands changes to the applications that own the classes. With a board's number it is the one that
// the other board's component reaches, for the applications' files in an upgrade.
std::unique_ptr<Partner> MakeAdm(uint32_t board = 0);

// An application that owns the product's classes.
class Application : public Asker
{
public:
    Application();
    ~Application() override;
    // What it has been told since it started, oldest first: "create port port2 9000 uplink 0",
    // with the values of all fields.
    const std::vector<std::string> &Told() const { return told; }
    // Enters itself into the board's table of applications.
    void ReportStatus();
    // Asks to be told of all objects that there are, as it does by itself at a start and a take-over.
    Task<uint32_t> FetchObjects() { return Fetch(ObjectRequest()); }
    // Asks for a database with them, or a file with their verification code; the path stays empty when there is none.
    Task<uint32_t> FetchFile(std::string &path, uint16_t kind = CFG_BLOCK_APPDB_FILE);
    // The verification code of what it holds, and whether that is current: 0. An application that
    // says that it is being restored is smoothed when it is not.
    uint64_t Code() const { return locationCode + held.Code(); }
    Task<uint32_t> CheckCode(bool restoring = false);
    // Reports packets that a trace has caught, and counts of those that it has lost.
    struct Packet {
        uint8_t type, direction;
        std::string bytes;
    };
    uint32_t ReportPackets(uint32_t handle, const std::vector<Packet> &packets, const std::vector<uint32_t> &lost = {});

protected:
    void HandleRequest(const DMS_MSG &message) override;

private:
    Message NewRequest(uint8_t type);
    Message ObjectRequest();
    Task<uint32_t> Fetch(Message request);
    void Update(const DMS_MSG &message);
    uint32_t Take(const CMF_ATOM *atom);
    void Persist(const DMS_MSG &message);
    void Work();
    std::vector<std::string> told;

    // application_trace.cpp. It has no packets but the changes that it gets: they come in, as type 1.
    void TraceChanges(const DMS_MSG &update);
    void TellTerminal(uint16_t session, const std::string &text); // if that is debugging
    uint32_t packetsReported = 0;

    // application_debug.cpp
    void AnswerTool(const DMS_MSG &query);

    // application_smoothing.cpp
    void Smooth(const DMS_MSG &message);
    void DropDoubted();
    Task<uint32_t> Refresh();
    Task<uint32_t> Repeat();
    HeldObjects held;
    uint64_t locationCode = 0;
    static constexpr uint32_t REPEAT_MS = 5000;
    bool lacksObjects = false; // it has asked for them
    Message unanswered;
    Ticker ticker{*this, REPEAT_MS};
    Task<uint32_t> refreshing, repeating;

    // An update that takes time: its request, its answer, and the seconds until that is due.
    Message slowRequest, slowAnswer;
    uint32_t secondsLeft = 0;
    uint64_t timer = 0;
};

} // namespace board
