// Configuration that other components ask for by message: what was asked, how long each step
// took, and sums for each class.
#pragma once
#include "debug/registration.h"

struct CFG_INNER_CONFIG_REC {
    uint32_t TransNo;
    uint16_t SsnID;
    uint16_t OpCode;
    uint32_t ClassId;
    QEB_SYSTIME RequestTime;
    uint32_t SenderId;
    uint32_t RetCode; // CFG_DBG_NO_RESULT until the answer
    QEB_SYSTIME RespondTime;
    uint8_t Data[32];
    QEB_SYSTIME BeginDealTime;
    uint32_t DimRecCnt;
    QEB_SYSTIME FinishEditTime;
    QEB_SYSTIME EcmStartTime;
    QEB_SYSTIME EcmEndTime;
    uint32_t EcmProcTime; // milliseconds, of all requests to the ECM
    uint32_t VrID;
    QEB_SYSTIME InnerBeginTime;
    uint32_t WaitTime; // milliseconds that it may wait
    uint8_t ucFlags;   // bit 0 a user's change, bit 1 takes a checkpoint
};
struct CFG_INNER_CONFIG_STAT {
    uint32_t ClassId;
    uint32_t Count;
    uint32_t DimRecCnt;
    uint32_t TotalTime; // milliseconds
    uint32_t EditTime;
    uint32_t EcmProcTime;
};

// First parameter of an update: which step was reached.
enum CFG_INNER_CONFIG_STEP : uint32_t {
    CFG_INNER_STEP_RSP = 0, // and every number that is not here
    CFG_INNER_STEP_TIMEOUT = 1,
    CFG_INNER_STEP_EDIT_BEGIN = 2,
    CFG_INNER_STEP_EDIT_ATOMS = 3,
    CFG_INNER_STEP_EDIT_END = 4,
    CFG_INNER_STEP_ECM_BEGIN = 5,
    CFG_INNER_STEP_ECM_END = 6,
    CFG_INNER_STEP_NEW_TRANS = 7, // the value points at a CFG_INNER_CONFIG_TRANS
    CFG_INNER_STEP_WAIT_TIME = 8,
};
struct CFG_INNER_CONFIG_TRANS {
    uint32_t uiTransNo;
    uint16_t usSessionId;
};

extern "C" {

// Insert: the message, its transaction number and session. Update: the message, or with
// CFG_INNER_STEP_TIMEOUT its context; the step and its value.
CFG_DBG_DATA_FN CFG_DBG_InsertInnerConfigRec;
CFG_DBG_DATA_FN CFG_DBG_UpdateInnerConfigRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatAllInnerConfigRec;
bool CFG_DBG_IsResendInnerConfigRec(uint32_t uiTransNo, uint16_t usSessionId);

// Classes that their sender may not configure. For other components: this one only logs them.
CFG_DBG_DATA_FN CFG_DBG_InsertInnerConfigIllegalRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatAllInnerConfigIllegalRec;
bool CFG_DBG_IsInnerConfigIllegalRecExist(const CFG_INNER_CONFIG_REC *pstRec);

CFG_DBG_DATA_FN CFG_DBG_InsertInnerConfigStat; // pvData: a finished record
CFG_DBG_FORMAT_FN CFG_DBG_FormatAllInnerConfigStat;

// Lines for the logs: during an upgrade, and while the system starts.
void CFG_DiagLogIssuInnerConfig(const CFG_INNER_CONFIG_REC *pstRec, const char *szText, CFG_LOCAL_DATA *pstLocal);
void CFG_DiagLogRebootInnerConfig(const CFG_INNER_CONFIG_REC *pstRec, uint32_t uiStep, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
