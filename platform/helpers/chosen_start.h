// Configuration points and what somebody has chosen for the next start.
#pragma once
#include <cstdint>

// The base is 0: the next start gives the configuration of the startup file, and adds no point.
bool PLT_DmArePointsVoid();
// This start could not load what ran before. It waits on the disk, and the next start tries again unless there is
// another base by then. Until then the base is 0 here, and commits leave no points. False: there was nothing.
bool PLT_DmLeaveToNextStart();
bool PLT_DmDoPointsWait();
// A commit goes on although nothing keeps it. Until there is a new base, CMF_DBDiff_GetEntirety gives
// PLT_ERR_POINT_DAMAGED.
void PLT_DmMissCommit();
// Whether older software saved that database for the points, without the text that it belongs to.
bool PLT_IsDbSavedAlone(const char *szDb);
// A start replays the startup text of that virtual system. Until the end its sessions' commits leave no points: a start
// that is cut off replays the text again, and a point for each line would hold up everybody. What runs is to be kept by
// a new base then. False: it has not begun.
void PLT_DmBeginReplay(uint32_t uiVsId);
bool PLT_DmEndReplay(uint32_t uiVsId);
