// Messaging: how the component, its partners and the other board talk to each other.
//
// One process has one loop. It takes the oldest message, calls the function of the component
// or partner that it is meant for, and frees the message when that function returns. Nothing
// is ever called from inside a send, so a handler never meets itself.
#pragma once
#include "platform/messaging/component.h"
#include "platform/messaging/connection.h"
#include "platform/messaging/directory.h"
#include "platform/messaging/ha.h"
#include "platform/messaging/message_block.h"
#include "platform/messaging/message_queue.h"
#include "platform/messaging/monitor.h"
#include "platform/messaging/runtime.h"
#include "platform/messaging/send.h"
#include "platform/messaging/timer.h"
#include "platform/messaging/worker.h"
#include "platform/messaging/workflow.h"
#include "platform/system/system.h"
