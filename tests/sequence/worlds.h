// The places where sequences of steps are tried. A new feature of the start, the save, the locks or the
// standby gets a step in the table of its world.
#pragma once
#include "runner.h"

World OneBoardWorld();
World TwoBoardsWorld();
World UsersWorld();
World FilesWorld();
World ConsolesWorld();
World OverlapsWorld();
World SavesWorld();
World SameObjectsWorld();
