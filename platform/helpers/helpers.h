// Small services that many parts of the component share. Each is a thin layer over the
// platform's other areas. But for a few marks of the restore it keeps nothing between two calls:
// what it answers was read from its table or its file just now.
//
//   session_kind.h      whose session it is
//   application.h       boards and applications, and whether they are ready
//   startup_profile.h   what the next start is told: modes, names, policy
//   startup_file.h      what a startup file says of itself
//   restore.h           which database may stand in for a startup file
//   checkpoint_folder.h where checkpoints lie
//   comparison.h        whether a configuration is the same: as saved, as on the other board
//   display.h           what logs and displays ask
//   packet_trace.h      traces of packets that users have set up
//
// Results: 0 is success, PLT_ERR_NOT_FOUND a record that is not there. Lists are in ascending order, in
// one block that the caller frees. Paths have 256 bytes. Local data may be null where a function
// does not say what it reads there. Any thread may call all of it, except what takes a session:
// sessions belong to the framework's thread.
#pragma once
#include "platform/helpers/application.h"
#include "platform/helpers/checkpoint_folder.h"
#include "platform/helpers/comparison.h"
#include "platform/helpers/display.h"
#include "platform/helpers/packet_trace.h"
#include "platform/helpers/restore.h"
#include "platform/helpers/session_kind.h"
#include "platform/helpers/startup_file.h"
#include "platform/helpers/startup_profile.h"
