// The saves of the database partner. Texts are written at once; databases when the component asks
// for them, for in between it notes the text's checksum in the running database. That has room for
// one checksum, so saves take turns.
#pragma once
#include <list>
#include <string>
#include <vector>

#include "board/partner/message.h"
#include "file/save/save.h"

namespace board
{

std::vector<CFG_SAVE_BLOCK> FilesOf(const DMS_MSG &request);

class Saves
{
public:
    explicit Saves(uint32_t dbms) : dbms(dbms) { Begin(); }

    void Add(const DMS_MSG &request);
    // The component's middle request for the save whose turn it is.
    void GoOn(const DMS_MSG &message);
    // A commit begins. The save whose turn it is gives way if it has said that it would: its database
    // would not fit its text any more.
    void YieldToCommit();
    // Nobody will ask for the databases of a session that has ended.
    void Forget(uint16_t ended);
    // Those that the component does not know any more: it may have started anew.
    void ForgetLost();

private:
    void Begin();
    void Finish(const DMS_MSG &message, uint32_t result);

    const uint32_t dbms;         // in whose name the answers go
    std::list<Message> requests; // the first one waits to be asked for its databases
    bool isStopped = false;      // and will not get them
};

} // namespace board
