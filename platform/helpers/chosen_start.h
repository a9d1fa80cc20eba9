// Configuration points and what somebody has chosen for the next start.
#pragma once

// The base is 0: the next start gives the configuration of the startup file, and adds no point.
bool PLT_DmArePointsVoid();
// A commit goes on although nothing keeps it. Until there is a new base, CMF_DBDiff_GetEntirety gives
// PLT_ERR_POINT_DAMAGED.
void PLT_DmMissCommit();
// Whether older software saved that database for the points, without the text that it belongs to.
bool PLT_IsDbSavedAlone(const char *szDb);
