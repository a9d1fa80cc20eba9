// Automatic checkpoints, one a day: the last ten days, and one for each of the five months
// before. They have identifiers and files of their own; their label is the date.
#pragma once
#include "backup/type/save_state_type.h"
#include "checkpoint/record.h"
#include "frame/time/timer.h"

struct CFG_VS_CKP_CB;

inline constexpr uint32_t CFG_CYCLE_CKP_DAILY_NUM = 10;
inline constexpr uint32_t CFG_CYCLE_CKP_MONTHLY_NUM = 5;
inline constexpr uint32_t CFG_CYCLE_CKP_MAX_ID = 999999999;
inline constexpr uint32_t CFG_CYCLE_CKP_RETRY_NUM = 6;
inline constexpr char CFG_CYCLE_CKP_MNG_FILE[] = "auto_checkpoint.chk"; // u32 1, monthly records, daily records
inline constexpr char CFG_CYCLE_CKP_DESCRIPTION[] = "This is an auto-save checkpoint";

enum CFG_CYCLE_CKP_STATE : uint16_t {
    CFG_CYCLE_CKP_IDLE = 1,
    CFG_CYCLE_CKP_SAVING = 2, // the DBMS component has been asked
    CFG_CYCLE_CKP_RETRY = 3,
};

struct CFG_CYCLE_CKP_CB {
    DLL_LIST stDailyList; // oldest first
    DLL_LIST stMonthlyList;
    CFG_BASE_TIMER stSaveTimer;
    CFG_BASE_TIMER stRetryTimer;
    CFG_BASE_TIMER stDeleteTimer;
    CFG_BASE_TIMER stNotifyTimer;
    uint8_t aucCfgTime[2]; // hour and minute
    QEB_SYSTIME stNextTime;
    CFG_REC_TIME stCkpDate; // of the last save; names its file
    uint32_t uiRetryNum;    // left; CFG_CYCLE_CKP_RETRY_NUM when none is due
    uint32_t uiVsId;
    uint32_t uiNextSaveType;             // 1: the timer's next end is the save itself
    uint16_t usState;                    // CFG_CYCLE_CKP_STATE
    uint16_t usSessionId;                // temporary, of the running save; 0xFFFF none
    uint32_t uiCommitId;                 // candidate for the next record
    uint32_t uiPreCommitId;              // names the file that the DBMS component writes
    CFG_BAK_CYCLE_CKP_EVT astFileBak[2]; // an event reads its own until it is over; by its kind
    CFG_BAK_CYCLE_CKP stStateBak;        // the same for the state
};

extern "C" {

CFG_CYCLE_CKP_CB *CFG_CycleCkp_GetCtrlCb(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal); // or null

// Start: the lists from their file, and files without a record go.
uint32_t CFG_CycleCkp_Init(CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_RestoreFormMngFile(CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_UpdateMngFile(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
bool CFG_CycleCkp_IsMngFileExisted(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_ClearGarbageFile(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
void CFG_CycleCkp_ResetSystemLable(CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal); // Client 6 is ours alone

// Lists. The oldest one goes through the callback, which unlinks it only when it succeeds.
typedef uint32_t CFG_CYCLE_CKP_REMOVE_FN(CFG_CYCLE_CKP_CB *pstCb, DLL_LIST *pstList, CFG_CKP_INFO *pstCkp,
                                         CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_InsertNode(CFG_CYCLE_CKP_CB *pstCb, CFG_CKP_INFO *pstCkp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_DeleteOldestFile(CFG_CYCLE_CKP_CB *pstCb, CFG_CYCLE_CKP_REMOVE_FN *pfnRemove,
                                       CFG_LOCAL_DATA *pstLocal);
CFG_CYCLE_CKP_REMOVE_FN CFG_CycleCkp_DelFileFreeNode;
uint32_t CFG_CycleCkp_DeleteNodeByCommitId(CFG_CYCLE_CKP_CB *pstCb, uint32_t uiId, CFG_LOCAL_DATA *pstLocal);
void CFG_CycleCkp_ClearList(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_GetNodeNum(uint32_t uiVsId, uint32_t *puiNum,
                                 CFG_LOCAL_DATA *pstLocal); // added to *puiNum; for other components

// Searching by the own identifier (without CFG_CYCLE_CKP_BASE_NUM), the label or the file. Null:
// none; the others say CFG_ERR_RESERVEDF. Names have 28 bytes.
CFG_CKP_INFO *CFG_CycleCkp_GetNodeByCommitId(uint32_t uiVsId, uint32_t uiId, CFG_LOCAL_DATA *pstLocal);
CFG_CKP_INFO *CFG_CycleCkp_GetNodeByUserLabel(uint32_t uiVsId, const char *szLabel, CFG_LOCAL_DATA *pstLocal);
CFG_CKP_INFO *CFG_CycleCkp_GetNodeByFileName(CFG_CYCLE_CKP_CB *pstCb, const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_GetFileNameByCommitId(uint32_t uiVsId, uint32_t uiId, char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_GetFileNameAndCrcByCommitId(uint32_t uiVsId, uint32_t uiId, char *szName, uint32_t *puiCrc,
                                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_GetFileNameAndCrcByUserLabel(uint32_t uiVsId, const char *szLabel, char *szName, uint32_t *puiCrc,
                                                   CFG_LOCAL_DATA *pstLocal);

// Identifiers that no record holds.
void CFG_CycleCkp_AllocId(CFG_CYCLE_CKP_CB *pstCb, uint32_t *puiId, CFG_LOCAL_DATA *pstLocal);
void CFG_CycleCkp_AllocCommitId(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
void CFG_CycleCkp_PreAllocCommitId(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal);

// Files: "SYSTEM_20240517.chk". Paths have 256 bytes.
uint32_t CFG_CycleCkp_GetCkpFileName(const CFG_REC_TIME *pstDate, char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_GetCkpFileNameByLabel(const char *szLabel, char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_GetCkpFileSize(uint32_t uiVsId, const char *szName, uint32_t *puiSize, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_GetDirPath(uint32_t uiVsId, char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CycleCkp_GetTempFileFullPath(uint32_t uiVsId, char *szPath, CFG_LOCAL_DATA *pstLocal);
bool CFG_CycleCkp_IsSameFile(const CFG_REC_TIME *pstA, const CFG_REC_TIME *pstB); // the same day

} // extern "C"
