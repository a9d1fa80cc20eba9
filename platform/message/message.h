// What messages carry, and how it is written and read.
//
// Two interfaces have a common form: a head with fixed fields, then blocks {type, length,
// value}. The configuration interface (1, 6) has a head of 40 bytes, the application interface
// (1, 0) one of 44. Everything travels in host order, but for the length at 0 and the
// transaction number at 4, which are big-endian.
//
// Readers take platform messages and the copies that the component keeps alike. They check every
// length: a field or block that lies beyond the message is not there. Adders write at the end
// of the message that they are given, which has room for it; a copy has none and is refused.
#pragma once
#include "platform/message/block.h"
#include "platform/message/busy.h"
#include "platform/message/byte_order.h"
#include "platform/message/edit.h"
#include "platform/message/head.h"
#include "platform/message/info_code.h"
#include "platform/message/names.h"
#include "platform/message/object_tree.h"
#include "platform/message/query.h"
#include "platform/message/records.h"
#include "platform/system/system.h"
