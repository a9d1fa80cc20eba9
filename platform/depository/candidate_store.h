// What a session has edited and not yet committed.
#pragma once
#include "platform/depository/depository.h"

struct DEP_CANDIDATE {
};
