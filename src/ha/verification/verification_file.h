// The file stages of a verification: next startup files, the files behind configuration points,
// and checkpoints. Large files are compared piece by piece.
#pragma once
#include "ha/verification/verification.h"

enum CFG_MSVERIFY_FILE_TYPE : uint32_t {
    CFG_MSVERIFY_FILE_STARTUP = 0,
    CFG_MSVERIFY_FILE_MNG_INCREMENT = 1,
    CFG_MSVERIFY_FILE_INCREMENT = 2,
};
inline constexpr uint32_t CFG_MSVERIFY_FRAGMENT = 0x1000000; // 16 MiB
inline constexpr uint32_t CFG_ALARM_STARTUP_NOT_SYNC = 0x08152026;

struct CFG_MSVERIFY_FILE_NODE {
    DLL_NODE stNode;
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint32_t uiFileType;
    char szFileName[128];
    uint32_t fragNum;   // whole pieces
    uint32_t fragIndex; // confirmed so far
    uint32_t uiSegLen;  // of the piece that was sent
    uint32_t uiFileLen;
    uint32_t uiBeginPoint; // configuration points inside
    uint32_t uiEndPoint;
    uint32_t uiFileCrc;
    uint32_t bFinished;
    uint32_t bConsistent;
    uint32_t bIgnore; // its result does not matter any more
};

#pragma pack(push, 1)
struct CFG_MSVERIFY_FILE_REQ {
    uint16_t OpType; // CFG_BATCH_OPER_MSVERIFY_FILE
    uint16_t OpLen;
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint32_t FlowId;
    uint32_t uiFileType;
    uint32_t uiFileLen;
    uint32_t uiBeginIndex;
    uint32_t uiSegLen;
    uint32_t uiFileCrc;
    char szFileName[128];
    uint32_t uiIncreBeginPoint;
    uint32_t uiIncreEndPoint;
    uint32_t uiBeginPoint;
    uint32_t uiEndPoint;
};
struct CFG_MSVERIFY_FILE_RSP {
    uint16_t OpType;
    uint16_t OpLen;
    uint32_t uiErrCode; // CFG_MSVERIFY_CODE
    uint32_t uiVrID;
    uint32_t uiFileType;
    uint8_t aucReserved1[8];
    char szFileName[64];
    uint8_t aucReserved2[64];
};
#pragma pack(pop)
static_assert(sizeof(CFG_MSVERIFY_FILE_REQ) == 180 && offsetof(CFG_MSVERIFY_FILE_REQ, szFileName) == 36);
static_assert(sizeof(CFG_MSVERIFY_FILE_RSP) == 152 && offsetof(CFG_MSVERIFY_FILE_RSP, szFileName) == 24);

extern "C" {

CFG_MSVERIFY_FSM_FN CFG_MsVerifyFsmEvtProc_StartStartupFileVerify;
CFG_MSVERIFY_FSM_FN CFG_MsVerifyFsmEvtProc_AckStartupFileProc;
CFG_MSVERIFY_FSM_FN CFG_MsStartupVerifyFsmTrigger_CheckProc;
CFG_MSVERIFY_FSM_FN CFG_MsVerifyFsmEvtProc_StartIncrementFileVerify;
CFG_MSVERIFY_FSM_FN CFG_MsVerifyFsmEvtProc_AckIncrementFileProc;
CFG_MSVERIFY_FSM_FN CFG_MsIncrementVerifyFsmTrigger_CheckProc;
CFG_MSVERIFY_FSM_FN CFG_MsVerifyFsmEvtProc_StartCheckPointFileVerify;
CFG_MSVERIFY_FSM_FN CFG_MsCheckPointVerifyFsmTrigger_CheckProc;

// Messages of both boards.
uint32_t CFG_ProcMsVerifyFile(uint32_t uiPhase, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// The list of files; Get: or null.
uint32_t CFG_MsVerify_CreateAllVsStartupInfo(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_AddVsStartupNodeByVR(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, uint32_t uiLrID,
                                           uint32_t uiVrID);
CFG_MSVERIFY_FILE_NODE *CFG_MsVerify_GetVsStartupNodeByVR(CFG_MSVERIFY_CB *pstCb, uint32_t uiVrID);
uint32_t CFG_MsVerify_CreateAllIncrementInfo(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_AddIncrementFileInfo(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb,
                                           const CFG_MSVERIFY_FILE_NODE *pstFile); // copied; once for each name
CFG_MSVERIFY_FILE_NODE *CFG_MsVerify_GetIncreFileNode(CFG_MSVERIFY_CB *pstCb, const char *szName);
void CFG_MsVerify_FreeFileList(CFG_MSVERIFY_CB *pstCb);

// The code of piece uiIndex; *puiLen gets the file's length, *puiSegLen the piece's.
uint32_t CFG_MsVerify_GetCalculateFileCRCCodeWithRealSize(const char *szPath, uint32_t uiIndex, uint32_t *puiLen,
                                                          uint32_t *puiSegLen, uint32_t *puiCrc,
                                                          CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsVerify_CalculateCrc(const char *szPath, uint32_t uiIndex, uint32_t uiSegLen, uint32_t uiFileLen,
                                   uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal);

// Active board: one request after another.
uint32_t CFG_MsVerify_BeginStartupFile(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_StartupFileCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_BeginIncrementFile(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_IncrementFileCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb);
uint32_t CFG_MsVerify_CreateFileVerifyMsg(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb,
                                          const CFG_MSVERIFY_FILE_NODE *pstFile, DMS_MSG **ppstReq);
bool CFG_IsSupportIncrFileCheck(CFG_LOCAL_DATA *pstLocal);

// Answers.
uint32_t CFG_MsVerify_ProcFileVerifyRsp(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsVerify_ProcFileVerifyResult(DMS_MSG *pstRsp, CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsVerify_GetFileVerifyResult(DMS_MSG *pstRsp, const CFG_MSVERIFY_FILE_RSP **ppstResult);
void CFG_MsVerify_AckFreshStartupFileNode(CFG_MSVERIFY_CB *pstCb, const CFG_MSVERIFY_FILE_RSP *pstResult);
uint32_t CFG_MsVerify_ProcStartupVerifyResult(DLL_LIST *pstFileList, uint32_t uiVrID, uint32_t uiCode,
                                              uint32_t uiRecheck, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsVerify_ProcIncrementVerifyResult(DLL_LIST *pstFileList, const char *szName, uint32_t uiCode,
                                                CFG_LOCAL_DATA *pstLocal);

// Standby; the checks answer with a CFG_MSVERIFY_CODE.
uint32_t CFG_MsVerify_SlaveProcFileVerify(DMS_MSG *pstReq, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsVerify_SlaveFileVerify(const CFG_MSVERIFY_FILE_REQ *pstReq, CFG_MSVERIFY_FILE_RSP *pstResult,
                                      CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsVerify_SlaveCheckStartupFile(const CFG_MSVERIFY_FILE_REQ *pstReq, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsVerify_SlaveCheckIncreFile(const CFG_MSVERIFY_FILE_REQ *pstReq, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsVerify_SlaveCompareConfigPoint(const CFG_MSVERIFY_FILE_REQ *pstReq, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsVerify_GetSlaveFileCrc(const char *szPath, uint32_t uiIndex, uint32_t uiSegLen, uint32_t *puiCrc,
                                      CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsVerify_SlaveCreateFileVerifyRsp(DMS_MSG *pstReq, const CFG_MSVERIFY_FILE_RSP *pstResult,
                                               DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);

// "The standby has another startup file", for each virtual system.
bool CFG_IsVsFileMsVerifyAlarmExist(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReportVsMsFileVerifyAlarm(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReportVsMsVerifyAlarmClear(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReportAllFileMsVerifyAlarmClear(CFG_LOCAL_DATA *pstLocal);
// The virtual system is gone or has another file: no alarm, and a running verification ignores it.
void CFG_DealWithVsFileVerifyAlarm(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
void CFG_IgnoreVsVerifyResult(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
