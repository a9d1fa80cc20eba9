// The ADM's side of the classes that the component owns. The component sees them through views, whose
// rows it also looks up in the application database.
#pragma once
#include <atomic>
#include <map>
#include <memory>
#include <vector>

#include "board/language/command_text.h"

namespace board
{

enum Operation : uint16_t { CREATE = 0, SET = 1, DELETE = 2 };

// What an application is told of one object.
struct Change {
    uint32_t receiver, cid;
    uint16_t operation;
    std::vector<uint8_t> before, now; // values of all fields, or nothing
    uint32_t ownClass = 0, index = 0; // of the object in the candidate
};

// The row's values as the class that its owner knows has them.
std::vector<uint8_t> AsKnown(model::Row row, const MIM_CLASS_INFO &info, const MIM_CLASS_INFO &known);

// The start of a virtual system reaches the standby, and cannot be undone: it comes behind all that may be refused.
// Nobody is told of the settings of one that goes.
void OrderForVirtualSystems(std::vector<Change> &changes);
// The deletion of a virtual system takes its files along. Neither a refusal nor a power cut would bring them back, so
// the component is told of it when the commit is stored. Removes the deletions, and says whether there were any.
bool HoldDeletionsBack(std::vector<Change> &changes);
// So no other one can take the number or the name in the same commit. The deletion where one does, or the end.
std::vector<Change>::iterator FindReplacement(std::vector<Change> &changes);
// Deletions of the virtual systems that the component has, and the running configuration has not. Names don't change:
// under another name it is another one, which a replaced database has brought.
std::vector<Change> StrayVirtualSystems();

class Views
{
public:
    // As there is one application database.
    static std::shared_ptr<Views> OfBoard();
    // Gives the application database the rows of this configuration; what that changes since the last time.
    std::vector<Change> Fill(const Configuration &configuration);

    bool areRead = false;                // by the component
    std::atomic<unsigned> deletions = 0; // of virtual systems, by commits whose storing is still to be seen

private:
    using Rows = std::map<uint32_t, std::vector<uint8_t>>; // values by the object's index
    std::map<uint32_t, Rows> filled;                       // by view
};

} // namespace board
