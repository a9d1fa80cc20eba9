// One console: somebody, or a script, who types commands and is shown what becomes of them.
//
// Besides configuration text (command_text.h) it knows the commands that "help" lists. The session opens
// with the first command that needs one. A standby knows those that need none, and "display board".
#pragma once
#include <functional>
#include <span>
#include <string>

#include "board/console/choices.h"
#include "board/console/link.h"
#include "board/partner/agent/session.h"
#include "checkpoint/control_block.h"
#include "frame/state/vs_handle.h"

namespace board
{

class Consoles;

class Console
{
public:
    struct Person {
        std::string name = "admin";
        bool isAtTerminal = false; // otherwise it is a script: the first refusal ends it
        std::string folder;        // to which the names of his own files belong
    };
    // Takes what the console has to say: TEXT, PROMPT, and LEAVE as its last word.
    using Sink = std::function<void(Packet kind, std::string_view text)>;

    Console(Consoles &board, uint32_t number, Person person, Sink sink);

    void Take(std::optional<std::string> text); // one line or several; none: the end of the input
    void HangUp();                              // nobody is there any more: it ends when its command has ended
    // What may follow the beginning of a line: word, tab, meaning. The word is empty when it is for the user to choose.
    std::string ChoicesAfter(std::string_view line) const;
    void Write(std::string_view text) const { sink(Packet::TEXT, text); }

    // For the board's consoles together.
    bool HasFailed() const { return failed; }
    bool IsDone() const { return work.Done(); }
    uint16_t SessionId() const { return session.Id(); }
    uint32_t Number() const { return number; }
    bool IsWaitingForStart() const { return bool(starting); }
    void GoOn(); // the configuration may be edited
    // Somebody else has ended the session, by itself or with its virtual system, while nothing was asked here.
    bool HasLostSession() const { return waiting && (IsSessionOver() || IsSystemGone()); }
    void GoOnWithoutSession() { RunAnew(); }
    void StepDown();
    void TakeOver();
    void Dismiss(); // the board ends

private:
    struct Command {
        const char *name, *usage, *what;
        Task<uint32_t> (Console::*run)(std::string words);
        bool needsSession;
    };
    static std::span<const Command> Commands();

    // Waits for the next line; none at the end of the input.
    struct NextLine {
        Console &console;
        bool await_ready() const { return !console.lines.empty(); }
        void await_suspend(std::coroutine_handle<> next) { console.waiting = next; }
        std::optional<std::string> await_resume();
    };
    struct Ready { // waits until the configuration may be edited
        Console &console;
        bool await_ready() const;
        void await_suspend(std::coroutine_handle<> next) { console.starting = next; }
        void await_resume() {}
    };

    void RunAnew();
    Task<uint32_t> Run();
    Task<uint32_t> Greet();
    Task<uint32_t> Obey(std::string line);
    Task<uint32_t> Open();
    bool IsSessionOver() const;
    bool IsSystemGone() const;
    void TellOfLostSession();
    bool HasEdits() const;       // uncommitted ones, which may change nothing together
    std::string Changes() const; // what they change, as text
    std::string Prompt() const;
    std::vector<Choice> Choices(const std::vector<std::string> &words) const;
    bool MayLeave() const;
    bool Leave() const;                      // false: there are changes
    const CFG_TESTRUN_HANDLE *Trial() const; // that runs, or is being taken back, where this console works; or null
    std::string SystemOnTrial() const;       // another one, with a trial of consoles; empty when there is none
    void TellOfTrial() const;                // how it is ended
    void TellOfOwnTrial() const;             // as he leaves
    // The commit is to end that trial, or to begin one. False: it is not for this commit to end, which was said.
    bool NameTrial(Session::CommitWish &wish, bool isAbort) const;

    [[gnu::format(printf, 2, 3)]] void Print(const char *format, ...) const;
    uint32_t Show(uint32_t result) const;                                   // a refusal in words; gives the result
    Task<uint32_t> Show(const Reply &reply, std::string_view refused = ""); // and who holds the request up
    uint32_t Misused(std::string_view name) const;                          // shows how it is used
    uint32_t Unknown(const std::string &name) const;                        // says so

    Task<uint32_t> Help(std::string words);
    Task<uint32_t> Enter(std::string words);
    Task<uint32_t> Display(std::string words);
    Task<uint32_t> ShowChanges(std::string words);
    Task<uint32_t> Commit(std::string words);
    Task<uint32_t> Discard(std::string words);
    Task<uint32_t> Update(std::string words);
    Task<uint32_t> Validate(std::string words);
    Task<uint32_t> Lock(std::string words);
    Task<uint32_t> Unlock(std::string words);
    Task<uint32_t> Save(std::string words);
    Task<uint32_t> Startup(std::string words);
    Task<uint32_t> Rollback(std::string words);
    Task<uint32_t> Delete(std::string words);
    Task<uint32_t> Upgrade(std::string words);
    Task<uint32_t> Debug(std::string words); // console_debug.cpp
    Task<uint32_t> Terminal(std::string words);
    Task<uint32_t> Exit(std::string words);
    Task<uint32_t> ShutDown(std::string words);
    Task<uint32_t> Checkpoints(std::vector<CFG_CKP_REC> &checkpoints);
    // The one that "display checkpoints" lists under that number.
    Task<std::optional<CFG_CKP_REC>> Listed(std::string number);
    Task<uint32_t> ShowLeftByRollback(); // its warnings, and what it could not take back
    Task<uint32_t> DisplayCheckpoints();
    Task<uint32_t> DisplayHistory(std::string id);
    void TellObjection(const Reply &refusal) const; // names the object that the changes cannot be made with
    void TellNextStart(const std::string &chosen);
    Task<uint32_t> DisplayFiles();

    Consoles &board;
    const uint32_t number; // as others see it: "CON 0"
    Person person;
    Sink sink;
    Session session;
    uint32_t vs = 0;       // of the next session
    size_t lineNumber = 0; // of the line that is obeyed
    bool failed = false, isGreeted = false, isLeaving = false, isGone = false;
    bool hadEdits = false;   // at the last prompt: behind a step-down nobody can tell
    bool isOrdering = false; // the upgrade service's answer outlasts a step-down
    std::list<std::optional<std::string>> lines;
    std::coroutine_handle<> waiting, starting;
    Task<uint32_t> work;
};

} // namespace board
