// Records of backups, application transactions, file requests and resets of virtual systems.
// Callers insert and update them through the library; the comments say with what.
#pragma once
#include "debug/registration.h"

// By the backup framework: the whole record. Update 0: progress; other: the end.
struct CFG_BAK_TRANS_TRACE {
    uint32_t TransId;
    uint32_t DestPid;
    uint32_t uiSessionId;
    uint32_t CompHaRole;
    QEB_SYSTIME BakStartTime;
    QEB_SYSTIME BakEndTime;
    uint32_t SeqNo;
    uint16_t BakEvt;
    uint16_t CurBakType;
    uint16_t FlowCtrlCount;
    uint16_t LastBakState;
    uint32_t TimerCount;
    uint32_t BakRet;
    uint32_t HaPolicy;
    uint32_t MsgSendRet;
};
// A CFG_BAK_REQ_INFO, the number that was expected, and the time-out.
struct CFG_BAK_MSG_LOST_TRACE {
    QEB_SYSTIME ProcTime;
    uint32_t TransNo;
    uint32_t SeqNo;
    uint32_t SeqNo2Rcv;
    uint32_t TimeoutLen;
    uint16_t Event;
    uint16_t BakType;
    uint16_t EndFlag;
};
// The transaction's context. Update: the result.
struct CFG_APP_TRANS_TRACE {
    uint32_t AppTransId;
    uint16_t SsnId;
    uint16_t AppTransType;
    uint32_t OrgMsgTransId;
    uint32_t ResultCode;
    QEB_SYSTIME StartTime;
    QEB_SYSTIME EndTime;
};
// The same for its steps. Update 0: a sign of life; 1: the end, and the result.
struct CFG_SUB_TRANS_TRACE {
    uint32_t SubTransId;
    uint16_t SsnId;
    uint16_t SubTransType;
    uint32_t TimeoutLen;
    uint32_t ResultCode;
    QEB_SYSTIME StartTime;
    QEB_SYSTIME MidRspTime;
    QEB_SYSTIME EndTime;
    uint32_t AppTransId;
};
// The request, CFG_APPDB_REQ_PROC and the result.
struct CFG_APPDB_REQ_TRACE {
    uint32_t TransNo;
    uint32_t SendPid;
    QEB_SYSTIME ProcTime;
    uint32_t ProcType;
    uint32_t Result;
};
enum CFG_APPDB_REQ_PROC : uint32_t {
    CFG_APPDB_REQ_RSP = 1,
    CFG_APPDB_REQ_NO_RSP = 2,
    CFG_APPDB_REQ_QUEUED = 3,
    CFG_APPDB_REQ_TO_ADM = 4,
};
// The request, whether there is a result, and it. Update 0: dropped; 1: answered; 2: used again;
// pvData is a CFG_CFG_FILE_REQ_KEY.
struct CFG_CFG_FILE_REQ_TRACE {
    uint32_t TransNo;
    uint32_t OsNodeID;
    uint32_t SendPid;
    QEB_SYSTIME ProcTime;
    uint32_t Discard;
    uint32_t Result;
    QEB_SYSTIME RspTime;
    uint32_t Reuse;
};
struct CFG_CFG_FILE_REQ_KEY {
    uint32_t uiTransNo;
    uint32_t uiReserved;
    uint32_t uiSendPid;
    uint32_t auiReserved[4];
    uint32_t uiResult;
};
// The virtual system's identifier; pvData points at it. Update: CFG_VS_RESET_STEP and its value.
struct CFG_VS_RESET_TRACE {
    uint32_t VsID;
    uint32_t Result;
    uint32_t Mode;
    QEB_SYSTIME StartTime;
    QEB_SYSTIME DiffTime;
    QEB_SYSTIME StopTime;
    QEB_SYSTIME RestoreTime;
    QEB_SYSTIME RunningTime;
};
enum CFG_VS_RESET_STEP : uint32_t {
    CFG_VS_RESET_STEP_RESULT = 0,
    CFG_VS_RESET_STEP_MODE = 1,
    CFG_VS_RESET_STEP_DIFF = 2,
    CFG_VS_RESET_STEP_STOP = 3,
    CFG_VS_RESET_STEP_RESTORE = 4,
    CFG_VS_RESET_STEP_RUNNING = 6,
};

extern "C" {

CFG_DBG_DATA_FN CFG_DBG_InsertBakTransRec;
CFG_DBG_DATA_FN CFG_DBG_UpdateBakTransRec;
CFG_DBG_DATA_FN CFG_DBG_DeleteOneBakTransRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatAllBakTransRec;
CFG_DBG_DATA_FN CFG_DBG_InsertCfgBakMsgLostRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatCfgBakMsgLostRec;
CFG_DBG_DATA_FN CFG_DBG_InsertAppTransRec;
CFG_DBG_DATA_FN CFG_DBG_UpdateAppTransRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatAppTransRec;
CFG_DBG_DATA_FN CFG_DBG_InsertSubTransRec;
CFG_DBG_DATA_FN CFG_DBG_UpdateSubTransRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatSubTransRec;
CFG_DBG_DATA_FN CFG_DBG_InsertCfgAppdbReqRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatCfgAppdbReqRec;
CFG_DBG_DATA_FN CFG_DBG_InsertCfgLvcReq;
CFG_DBG_DATA_FN CFG_DBG_UpdateCfgLvcReq;
CFG_DBG_FORMAT_FN CFG_DBG_FormatCfgLvcReq;
CFG_DBG_DATA_FN CFG_DBG_InsertVsResetRec;
CFG_DBG_DATA_FN CFG_DBG_UpdateVsResetRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatVsResetRec;

} // extern "C"
