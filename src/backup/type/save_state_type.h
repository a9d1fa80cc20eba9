// Trials, checkpoint switches, automatic checkpoints and the state of saves, as they travel.
#pragma once
#include "backup/registry.h"
#include "frame/state/vs_handle.h"

#pragma pack(push, 1)
struct CFG_BAK_TESTRUN {
    uint8_t aucRes0[8];
    uint32_t Vs;
    uint32_t enTestrunState;
    uint16_t usSessionId;
    uint16_t usCancelSessionId;
    uint32_t uiTestrunStartTime;
    uint32_t uiTestrunCkpCRC;
    uint32_t uiRes28;
    uint32_t uiWord32;
    uint32_t uiRes36;
    uint32_t uiTimeLen;
    uint32_t uiWord44;
    uint16_t usSavedSessionState;
    uint8_t ucAbortType;
    uint8_t ucForbidAlter;
    char szPendingPersistId[257];
    char szPersistId[257];
    uint8_t aucRes566[2];
};
struct CFG_BAK_CKP_SWITCH {
    uint32_t uiVsId;
    uint32_t uiSwitch;
};
struct CFG_BAK_CONFIG_POINT_FLAG {
    uint8_t ucCanSave;
    uint8_t ucSynCfgId; // older peers send the first byte only
    uint8_t aucRes2[6];
};
struct CFG_BAK_DEL_CYCLE_CKP {
    uint32_t uiVsId;
    char szFileName[28];
};
// An automatic checkpoint or its management file has changed.
struct CFG_BAK_CYCLE_CKP_EVT {
    uint32_t uiKind; // 0 the management file, 1 a checkpoint file
    CFG_REC_TIME stTime;
    uint8_t ucRes11;
    uint32_t uiVsId;
};
// What the automatic checkpoints of a virtual system go on with; fields as in CFG_CYCLE_CKP_CB.
struct CFG_BAK_CYCLE_CKP {
    CFG_REC_TIME stCkpDate;
    uint8_t ucRes7;
    uint32_t uiRetryNum;
    uint32_t uiVsId;
    uint16_t usState;
    uint16_t usSessionId;
    uint32_t uiCommitId;
    uint32_t uiPreCommitId;
};
// The record of changes; fields as in CFG_CHANGE_RECORD_CB. The standby takes the state and the times.
struct CFG_BAK_CHANGE_RECORD {
    uint16_t usSessionId;
    uint16_t usRes2;
    uint32_t uiTransNo;
    uint32_t uiEnabled;
    uint32_t ctrlStatus;
    uint32_t cpuoverload;
    CFG_REC_TIME stBaseTime;
    CFG_REC_TIME stSaveTime;
    uint8_t aucRes34[42];
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAK_TESTRUN) == 568 && offsetof(CFG_BAK_TESTRUN, szPendingPersistId) == 52);
static_assert(sizeof(CFG_BAK_CONFIG_POINT_FLAG) == 8 && sizeof(CFG_BAK_DEL_CYCLE_CKP) == 32);
static_assert(sizeof(CFG_BAK_CYCLE_CKP_EVT) == 16 && sizeof(CFG_BAK_CYCLE_CKP) == 28);
static_assert(sizeof(CFG_BAK_CHANGE_RECORD) == 76 && offsetof(CFG_BAK_CHANGE_RECORD, stBaseTime) == 20);

extern "C" {

// Tells the standby about a trial, without waiting for its answer.
uint32_t CFG_BakTestrunHandle(uint16_t usSessionId, CFG_TESTRUN_HANDLE *pstHandle, CFG_LOCAL_DATA *pstLocal);

// With its way back, once it is taken back: the standby goes on with that when it takes over.
uint32_t AppendTrial(CFG_BAK_TRANS *pstTrans, const CFG_TESTRUN_HANDLE &stHandle, CFG_LOCAL_DATA *pstLocal);

CFG_BAK_COMPOSE_FN CFG_Bakevt_TestrunHandleCompose;      // CFG_TESTRUN_HANDLE
CFG_BAK_COMPOSE_FN CFG_Bakevt_CkpSwCompose;              // only other components start this event
CFG_BAK_COMPOSE_FN CFG_Bakevt_UpdateCycleCkpInfoCompose; // CFG_BAK_CYCLE_CKP_EVT; must outlive the event
CFG_BAK_COMPOSE_FN CFG_Bakevt_DeleteCycleCkpFileCompose; // CFG_CKP_UPDATE_REC
CFG_BAK_COMPOSE_FN CFG_Bakevt_CycleCkpCbCompose;         // CFG_BAK_CYCLE_CKP

CFG_BAK_EXTRACT_FN CFG_Baktype_TestrunHandleExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_TestrunHandleRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_CkpSwExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_CkpSwRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_BaseConfigPointFlagExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_BaseConfigPointFlagRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_DeleteCycleCkpExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_DeleteCycleCkpRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_CycleCkpCbExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_CycleCkpCbRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_SaveRestoreExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_SaveRestoreRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_UnsavedExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_UnsavedRestore;
CFG_BAK_EXTRACT_FN CFG_Baktype_DiffCkpCbExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_DiffCkpCbRestore;

} // extern "C"
