// Writes every changed line of the configuration to the event log: some time after a change the
// DBMS component compares the configuration with the one that was recorded last.
#pragma once
#include "frame/time/timer.h"

inline constexpr char CFG_CHANGE_BASE_FILE[] = "/mnt/config_change_record.zip";
inline constexpr char CFG_CHANGE_TMP_FILE[] = "/mnt/config_change_record_tmp.zip";
inline constexpr uint32_t CFG_CHANGE_DELAY_MS = 60000;

enum CFG_CHANGE_STATE : uint32_t {
    CFG_CHANGE_INIT = 0,
    CFG_CHANGE_IDLE = 1,
    CFG_CHANGE_TIMER = 2,
    CFG_CHANGE_SAVING = 3,
    CFG_CHANGE_COMPARING = 4,
};

struct CFG_CHANGE_RECORD_CB {
    uint16_t usSessionId; // the record's own temporary session; 0xFFFF none
    uint32_t uiTransNo;   // running exchange with the DBMS component; 0xFFFFFFFF none
    uint32_t uiEnabled;
    uint32_t ctrlStatus; // CFG_CHANGE_STATE
    uint32_t cpuoverload;
    CFG_REC_TIME stBaseTime; // of the base file
    CFG_REC_TIME stSaveTime; // when the running save began
    CFG_BASE_TIMER stTimer;
};

extern "C" {

uint32_t CFG_GetCfgChangeRecDelayTime(CFG_LOCAL_DATA *pstLocal); // sets the block up

void CFG_RecChg_StartSaveTimer(CFG_LOCAL_DATA *pstLocal); // after every change
CFG_TIMEOUT_FN CFG_RecChg_SaveTimeout;
uint32_t CFG_RecChg_BeginProcSaveDiffFile(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RecChg_NotifyDbmsSaveDiffFile(uint16_t usSessionId, uint32_t *puiTransNo, CFG_LOCAL_DATA *pstLocal);

// Answers of the DBMS component for the record's session.
uint32_t CFG_RecChg_ProcSaveDiffFileRsp(DMS_MSG *pstRsp, CFG_CHANGE_RECORD_CB *pstRecord, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QueryConfigChangeForDiffFile(CFG_CHANGE_RECORD_CB *pstRecord, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetDiffRspProForConfigChange(CFG_CHANGE_RECORD_CB *pstRecord, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_OutputCfgChangeVerbose(CFG_CHANGE_RECORD_CB *pstRecord, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsNeedJumpEmptyLine(const char *pcText, uint32_t uiLen);

// The new file becomes the base, or the work is given up.
void CFG_RecChg_RefreshDiffFile(CFG_CHANGE_RECORD_CB *pstRecord, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
void CFG_RecChg_BackDiffCbAndFile(CFG_CHANGE_RECORD_CB *pstRecord, CFG_LOCAL_DATA *pstLocal);

void CFG_SetCfgChangeRecordCpuOverloadFlag(uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
