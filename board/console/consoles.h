// The consoles of a board, and what they have in common: its start and its role, what the component tells
// unasked, and what becomes of changes that nobody has committed.
//
// Each console is a session of its own (console.h). Without any the board goes on, and whoever comes later
// finds it ready.
#pragma once
#include <list>

#include "board/console/console.h"
#include "board/console/start.h"

namespace board
{

class Consoles : public Partner
{
public:
    // At a start, and after a take-over, the database of the next start is made before anybody may edit.
    Consoles(Agent &line, std::function<bool()> isReady, bool isAtStart = false);
    ~Consoles() override;

    Console &Open(Console::Person person, Console::Sink sink);

    // For the consoles.
    Agent &Line() { return line; }
    bool IsReady() const { return !isAtStart && preparation.Done() && isReady(); }
    // What the board has started from; whether that was told already is up to those who ask.
    StartReport start{"", true};
    // Uncommitted changes of somebody whose console was closed, for the next one who comes.
    std::string lost;
    // Ends the board. Who has uncommitted changes is shown them.
    void ShutDown();

private:
    void Handle(const DMS_MSG &message) override;
    void Watch(); // after each message
    void TellOfLatePartner(const Console &one) const;
    Task<uint32_t> Prepare();
    void Hear(const Agent::Notice &notice);

    Agent &line;
    std::function<bool()> isReady;
    bool isAtStart, isActive, hasTakenOver = false, isTold = false;
    const char *latePartner = nullptr; // as people have been told
    Task<uint32_t> preparation;
    std::list<Console> consoles;
};

} // namespace board
