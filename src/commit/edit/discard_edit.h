// An agent takes back the last edit of its session.
#pragma once
#include "cfg.h"

#pragma pack(push, 1)
struct CFG_DISCARD_EDIT_BLOCK {
    CFG_CFGI_BLOCK stHead;
    uint32_t uiTransNo; // of the edit to take back
};
#pragma pack(pop)
static_assert(sizeof(CFG_DISCARD_EDIT_BLOCK) == 8);

extern "C" {

CFG_MSG_FN CFG_DiscardEditOrgReqOnIdle;
CFG_MSG_FN CFG_DiscardEditOrgReqOnDelTrans;
CFG_MSG_FN CFG_DiscardEditOrgReqOnReady;

} // extern "C"
