// Faults hide between features that hold alone. Here every short sequence of the steps that users take, or
// that happen to a board, is tried, and the same few rules are asked behind each:
//
//   The next start gives the running configuration as of the last answered commit, of the board and of each
//   virtual system. Who chooses another file gets what that file holds, until somebody commits again.
//   No file that somebody has saved is changed by what the board does by itself.
//   Every request is answered in its time, and nobody is locked out.
//
// A new feature gets a step in the table of its world (worlds.h) rather than a test of its own. A fault is
// told with its shortest sequence. More is tried, and one sequence again, by
//
//   SEQUENCES="cfg choose:old.cfg commit"   that one
//   SEQUENCES="3 600"                       sequences of three steps, in any order, for ten minutes
//   SEQUENCES="6 600 42"                    of six steps, with that seed
//   SEQUENCES="2 600 1 cut"                 those with that one among them
//
// in front of build/plain/tests/test_sequence --gtest_filter=*OneBoard.
#include <gtest/gtest.h>

#include "worlds.h"

namespace
{

// The aim is an empty table.
const std::vector<KnownFault> KNOWN{};

TEST(Sequences, OneBoard)
{
    TryAll(OneBoardWorld(), KNOWN);
}

TEST(Sequences, TwoBoards)
{
    TryAll(TwoBoardsWorld(), KNOWN);
}

TEST(Sequences, Users)
{
    TryAll(UsersWorld(), {});
}

TEST(Sequences, Files)
{
    TryAll(FilesWorld(), KNOWN);
}

TEST(Sequences, Consoles)
{
    TryAll(ConsolesWorld(), {});
}

TEST(Sequences, Overlaps)
{
    TryAll(OverlapsWorld(), {});
}

TEST(Sequences, Saves)
{
    TryAll(SavesWorld(), {});
}

TEST(Sequences, SameObjects)
{
    TryAll(SameObjectsWorld(), {});
}

} // namespace
