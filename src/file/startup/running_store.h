// The store: a database of what runs, on which the configuration points build where that is not the database of the
// startup file. A start that goes on with what runs takes the store first, whatever startup file there is.
// point_base.h tells when it is written and when it goes. It is also written when a commit has found no room for its
// point, when there are too many points, and before the startup file changes under them.
//
// Writing takes some milliseconds, so nobody waits for a save.
#pragma once
#include "cfg.h"

// Writes the running database to a file, with its indexes and its code.
uint32_t WriteRunningDatabase(const char *szPath);

// The points build on what runs from now on, and those that the store holds are deleted.
uint32_t WriteStore(CFG_LOCAL_DATA *pstLocal);
// The standby writes its own. A commit brings this news along.
void TellStandbyOfStore(CFG_LOCAL_DATA *pstLocal);
// The same where the points are of another configuration, as at the end of a fill or of an upgrade, which numbers
// anew. Whenever the power fails, either the old store counts with all its points, or the new one without any. Without
// room the old one waits for the next start, and the active board tries again at each tick.
uint32_t ReplaceStore(CFG_LOCAL_DATA *pstLocal);
// The same where the next start is to give the configuration of the startup file.
uint32_t ReplaceStoreByStartupFile(CFG_LOCAL_DATA *pstLocal);
// One of these two has failed in its midst, or the power has. PrepareStore goes on with it at the next start.
bool IsStoreBeingReplaced();
// Before the startup file changes: the points may build on its database.
uint32_t KeepInStore(CFG_LOCAL_DATA *pstLocal);
// Before the startup file goes, and its database with it: that becomes the store, for which a full disk has room, too.
uint32_t MoveToStore(CFG_LOCAL_DATA *pstLocal);

// Whether the next start takes the store.
bool FindStore(char (&szPath)[256], CFG_LOCAL_DATA *pstLocal);
bool HasStore(CFG_LOCAL_DATA *pstLocal);
// Whether it has what runs, but for the points that build on it, in a form that this version can load.
bool HoldsStoreWhatRuns(CFG_LOCAL_DATA *pstLocal);
void DropStore();

// At a start, before anything is restored: ends a replacement that was cut off, and takes over what older software has
// kept beside somebody's text.
void PrepareStore(CFG_LOCAL_DATA *pstLocal);
