// Steps of the verification between the boards, and what it found to differ.
#pragma once
#include "debug/registration.h"

struct CFG_MSVERIFY_TRACE {
    QEB_SYSTIME stTime; // set by the insert
    uint32_t uiState;
    uint32_t uiEvent;
    uint32_t uiResult;
    uint32_t uiNewState;
};
static_assert(sizeof(CFG_MSVERIFY_TRACE) == 28);

extern "C" {

CFG_DBG_DATA_FN CFG_DBG_InsertMsVerifyFsmRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatMsVerifyFsmRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatSlaveDiffDetail;

// Never null.
const char *CFG_GetSlaveDiffStatusName(uint32_t uiStage);
const char *CFG_GetMsVerifyFsmStatusName(uint32_t uiState);
const char *CFG_GetMsVerifyFsmEvtName(uint32_t uiEvt);

} // extern "C"
