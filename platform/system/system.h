// What the system gives to everything that runs on it, by subject.
//
// For all of it: 0 is success, any other result a code; null arguments give PLT_ERR_NULL and change
// nothing, wrong ones PLT_ERR_ARGUMENT. Output texts are always terminated, and a text that does not fit
// its buffer is a failure. Every function may be called from any thread.
#pragma once
#include "platform/result.h"
#include "platform/system/archive.h"
#include "platform/system/board.h"
#include "platform/system/bounded.h"
#include "platform/system/clock.h"
#include "platform/system/containers.h"
#include "platform/system/file.h"
#include "platform/system/memory.h"
#include "platform/system/startup.h"
#include "platform/system/task.h"
