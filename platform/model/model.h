// The data model: which classes of objects there are, how their records look, what a commit
// changes, and how changes are kept until the next save.
//
// Results: 0 is success. A null output or record is PLT_ERR_NULL, an unknown session PLT_ERR_NO_SESSION;
// "not found" is always PLT_ERR_NOT_FOUND, "no such table" PLT_DB_NO_TABLE. Codes of the database are
// passed on. Every failure inside leaves an error record.
//
// pstLocal may be null everywhere. What a caller has to free comes from the platform's common
// allocator. Everything runs on the framework's thread, except where a function says that it is
// made for a worker; class information may be read on any thread.
#pragma once
#include "platform/forward.h"
#include "platform/system/system.h"

#include "platform/depository/depository.h"
#include "platform/log/log.h"

#include "platform/model/atom.h"
#include "platform/model/byte_order.h"
#include "platform/model/checkpoint.h"
#include "platform/model/class.h"
#include "platform/model/difference.h"
#include "platform/model/index.h"
#include "platform/model/master_atom.h"
#include "platform/model/point.h"
#include "platform/model/result_table.h"
#include "platform/model/trace.h"
#include "platform/model/version.h"
#include "platform/model/white_list.h"
