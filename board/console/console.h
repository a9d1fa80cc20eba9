// Somebody who sits at the board: reads commands and shows what becomes of them.
//
// Besides configuration text (command_text.h) it knows the commands that "help" lists. The
// session opens with the first command that needs one. A standby knows those that need none, and
// "display board".
#pragma once
#include <string>
#include <thread>

#include "board/partner/agent/session.h"

namespace board
{

class Console : public Partner
{
public:
    // Lines come from a file descriptor, read by a thread of its own. The end of the input, and
    // "quit", end the board's loop.
    // Nothing is done before the board is ready. At a start it tells what came of it (start.h).
    Console(Agent &line, std::function<bool()> isReady, int input, bool prompts, bool isAtStart = false);
    ~Console() override;
    // Whether a command has failed, and whether the input has ended.
    bool HasFailed() const { return failed; }
    bool IsDone() const { return work.Done(); }

private:
    struct Command;
    static const Command COMMANDS[];

    void Handle(const DMS_MSG &message) override;
    void ReadInput(int input);
    void Post(const std::string &line, uint8_t kind);
    void Watch(); // after each message
    void StepDown();
    void TakeOver();
    void RunAnew();

    // Waits for the next line; false at the end of the input.
    struct NextLine {
        Console &console;
        bool await_ready() const { return !console.lines.empty(); }
        void await_suspend(std::coroutine_handle<> next) { console.waiting = next; }
        std::optional<std::string> await_resume();
    };
    struct Ready { // waits until the configuration may be edited
        Console &console;
        bool await_ready() const { return console.isReady(); }
        void await_suspend(std::coroutine_handle<> next) { console.starting = next; }
        void await_resume() {}
    };

    Task<uint32_t> Run();
    Task<uint32_t> Greet();
    Task<uint32_t> AfterStart();
    Task<uint32_t> Obey(std::string line);
    Task<uint32_t> Open();
    uint32_t Show(const Reply &reply);
    Task<uint32_t> ShowWithHolder(const Reply &reply); // of a request that somebody's lock may keep out
    uint32_t Misused(std::string_view name);           // shows how it is used

    Task<uint32_t> Help(std::string words);
    Task<uint32_t> Enter(std::string words);
    Task<uint32_t> Display(std::string words);
    Task<uint32_t> Changes(std::string words);
    Task<uint32_t> Commit(std::string words);
    Task<uint32_t> Discard(std::string words);
    Task<uint32_t> Validate(std::string words);
    Task<uint32_t> Lock(std::string words);
    Task<uint32_t> Unlock(std::string words);
    Task<uint32_t> Save(std::string words);
    Task<uint32_t> Rollback(std::string words);
    Task<uint32_t> Upgrade(std::string words);
    Task<uint32_t> Debug(std::string words); // console_debug.cpp
    Task<uint32_t> Terminal(std::string words);
    Task<uint32_t> TellNextStart(std::string chosen);
    Task<uint32_t> DisplayCheckpoints();
    Task<uint32_t> DisplayHistory(std::string id);

    std::function<bool()> isReady;
    Session session;
    uint32_t vs = 0; // of the next session
    bool prompts, isAtStart, failed = false;
    bool isStandby, wasStandby, isReadyTold = false;
    bool isOrdering = false; // the upgrade service's answer outlasts a step-down
    std::list<std::optional<std::string>> lines;
    std::coroutine_handle<> waiting, starting;
    Task<uint32_t> work;
    int stop; // tells the reader to end
    std::thread reader;
};

} // namespace board
