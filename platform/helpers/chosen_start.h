// What the choice of another configuration for the next start makes void.
#pragma once

// Whether such a choice stands: no configuration point belongs to the next startup file, nor does a database
// that was saved for the points.
bool PLT_DmArePointsVoid();
// Whether that database was saved without the text that it belongs to. It holds what was committed since, so who
// chooses the text again gets the text.
bool PLT_IsDbSavedAlone(const char *szDb);
