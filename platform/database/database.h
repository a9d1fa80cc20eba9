// The configuration databases.
//
// Everything lives in memory; nothing is written until a caller names a file. A database has
// tables, a table has records, and a candidate lays a session's changes over a database until
// they are committed. Any thread may call at any time.
//
// Unless a comment says otherwise, a function returns 0 or a code (result.h, types.h) and writes
// its outputs only when it succeeds. Blocks for the caller are freed with QEB_Free_F.
#pragma once
#include "platform/database/base_data.h"
#include "platform/database/candidates.h"
#include "platform/database/data_type.h"
#include "platform/database/databases.h"
#include "platform/database/figures.h"
#include "platform/database/records.h"
#include "platform/database/running.h"
#include "platform/database/store.h"
#include "platform/database/tables.h"
#include "platform/database/types.h"
#include "platform/system/system.h"
