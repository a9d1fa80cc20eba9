// Records of saves, checkpoints, checks of databases and startup files, and steps of the
// component's state machine. Callers insert the record itself unless a comment says otherwise;
// the insert sets its time.
#pragma once
#include "debug/registration.h"
#include "file/save/save_bookkeeping.h"

struct CFG_COMP_FSM_TRACE {
    QEB_SYSTIME RunTime;
    uint32_t CurState;
    uint32_t Event;
    uint32_t ActionRslt;
    uint32_t NewState;
};
struct CFG_APPDB_CHECK_TRACE {
    QEB_SYSTIME TimeStamp;
    uint32_t LocationID;
    uint64_t ullAppMagicNum;
    uint64_t ullRunningMagicNum;
    uint32_t Result;
};
// The local data, CFG_CKP_MNG_CHANGE, and the CFG_CKP_UPDATE_REC or 0.
struct CFG_CKP_MNG_TRACE {
    QEB_SYSTIME StartTime;
    uint32_t VsId;
    uint32_t Type;
    uint32_t LastCkp;
    uint32_t FirstCkp;
    uint32_t CurBase;
    uint32_t LastCkpLabel;
    uint32_t NextCommitId;
    uint32_t PreCommitId;
    uint32_t NormalNum;
    uint32_t LabelNum;
    uint32_t BackupType;
    uint32_t NewBase;
    uint32_t bDelBase;
    uint32_t DelBase;
    uint32_t DelCkpNum;
};
enum CFG_CKP_MNG_CHANGE : uint32_t { CFG_CKP_MNG_RESTORE = 0, CFG_CKP_MNG_DELETE = 1, CFG_CKP_MNG_COMMIT = 2 };

// Update: the result or null, the transaction and the reason of the end.
struct CFG_AUTO_SAVE_TRACE {
    uint32_t Result;
    uint32_t Trans;
    uint32_t ConfigID;
    uint32_t Vs;
    uint16_t StartReason;
    uint16_t EndReason; // 0 while it runs
    QEB_SYSTIME StartTime;
    QEB_SYSTIME EndTime;
};
struct CFG_SAVE_TRACE {
    CFG_SAVE_RESTORE_TRACE stSave; // what callers insert
    QEB_SYSTIME Time;
};
struct CFG_STARTUP_MODE_TRACE {
    uint32_t SsnID;
    QEB_SYSTIME TimeStamp;
    uint32_t StartupMode;
    uint32_t RetCode;
};

extern "C" {

CFG_DBG_DATA_FN CFG_DBG_InsertCompFsmRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatCompFsmRec;
CFG_DBG_DATA_FN CFG_DBG_InsertAppdbRdbVeriLog;
CFG_DBG_FORMAT_FN CFG_DBG_FormatAppdbRdbVeriLog;
CFG_DBG_DATA_FN CFG_DBG_InsertCkpMngInfoRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatAllCkpMngInfoRec;
CFG_DBG_DATA_FN CFG_DBG_InsertAutoSaveInfoRec;
CFG_DBG_DATA_FN CFG_DBG_UpdateAutoSaveInfoRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatAutoSaveInfoRec;
CFG_DBG_DATA_FN CFG_DBG_InsertSaveInfoRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatSaveInfoRec;
CFG_DBG_DATA_FN CFG_DBG_InsertDBModeCheckRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatDBModeCheckRec;
uint32_t CFG_DBG_InsertOneDBModeRec(uint32_t uiRetCode, uint32_t uiStartupMode, uint16_t usSessionId,
                                    CFG_LOCAL_DATA *pstLocal);

// Words for the columns. szOut has 64 bytes, of a save's kind 20, of a system's name 44.
void CFG_DBG_FormatAutoSaveStartReason(uint32_t uiValue, char *szOut);
void CFG_DBG_FormatAutoSaveEndReason(uint32_t uiValue, char *szOut);
void CFG_DBG_FormatSaveRestorState(uint32_t uiValue, char *szOut);
void CFG_DBG_FormatSaveOperate(uint32_t uiValue, char *szOut);
void CFG_DBG_FormatSaveSystemName(uint32_t uiVrID, uint32_t uiFromVsys, const char *szVsysName, char *szOut);

} // extern "C"
