// Saves the configuration: from the save action to the request that the DBMS component gets. save_completion.h
// goes on from there. Every save, also the component's own, is one action with a CFG_SAVE_REC.
//
// This is the road of a save. The session's state stays as it is: the request, which waits in its domain's application
// queue with a CFG_SAVE_CONTEXT, stands for the save. In brackets: only when asked for.
//
//   who works                              whose answer goes on in
//   agent, or the component itself: save   CFG_ActionSaveStartupProc       checked, queued, the files named; one of
//                                                                          the board's own may end here (own_save.h)
//   DBMS: the texts                        CFG_SaveStartupMinRspOnNormal   only before a database: notes the save in it
//   [DBMS: the database]                   CFG_SaveStartupTerRspOnNormal   all is in the save's temporary directory
//   thread: the files to their places      CFG_SaveThreadFinishProc        without a thread: done at once
//   [instead: own messages, for a section] CFG_SaveStartupTerRspOnNormal   merged into the startup file piece by piece
//                                          CFG_SaveFinalProcTerForTerRsp   startup file unlocked, success recorded
//                                          CFG_DeleteSaveContext           the points build on the new database
//   standby: the same files                CFG_Bakevt_HeldAnswerNotify     the answer; that of a failure doesn't wait
//
// Startup files are touched only when all has been written: until then a failure leaves them as they were. The
// requester hears every five seconds that it goes on.
#pragma once
#include "cfg.h"
#include "frame/time/timer.h"
#include "vs/save_merge.h"

inline constexpr uint32_t CFG_SAVE_WAIT_MS = 36000000;
inline constexpr uint8_t CFG_SAVE_FIELD_NUM = 12; // of the record

// What is saved, and for whom.
enum CFG_SAVE_TYPE : uint8_t {
    CFG_SAVE_AUTO = 1,
    CFG_SAVE_VR_OF_RECORD = 2, // the virtual system stands in the record
    CFG_SAVE_INNER_ONLY = 3,   // device.sys
    CFG_SAVE_NAMED_FILE = 4,
    CFG_SAVE_TO_NETWORK = 5, // a file that is sent away, not a startup file
    CFG_SAVE_DEFAULT_FILE = 6,
    CFG_SAVE_ALL_VS = 7,
    CFG_SAVE_APPDB = 8, // only the applications' databases
    CFG_SAVE_LOCAL_BACKUP = 9,
    CFG_SAVE_STANDBY_POINT = 10, // nothing is written
    CFG_SAVE_BEFORE_BATCH = 11,
    CFG_SAVE_RISK = 15,
    CFG_SAVE_FORCED = 16,
    CFG_SAVE_DATABASE_ONLY = 17, // config.dat
    CFG_SAVE_INNER_ONLY_EX = 18,
    CFG_SAVE_DEVICE_DATA = 19,
    CFG_SAVE_NONE = 20, // no save runs
};

// Kinds of files in a save block.
inline constexpr uint16_t CFG_SAVE_KIND_CONFIG = 30;
inline constexpr uint16_t CFG_SAVE_KIND_INNER = 114;
inline constexpr uint16_t CFG_SAVE_KIND_INNER_EX = 207;
inline constexpr uint16_t CFG_BLOCK_SAVE = 162;

#pragma pack(push, 1)
// The record of the save action.
struct CFG_SAVE_REC {
    char szFileName[256]; // name or path; empty: only inner data
    uint8_t ucIsSaveAll;
    uint8_t ucSaveType; // CFG_SAVE_TYPE
    uint8_t ucIsSaveRelDb;
    uint8_t ucSaveStartup; // 1: a startup file is meant, so its lock counts
    uint8_t ucWholeConfig;
    uint32_t uiVrId;
    uint8_t ucAppdb;
    uint32_t uiVsysId; // 0: the whole system
    uint32_t uiRequestWord;
    char szRequestText[433]; // at most 131 characters
    uint32_t uiSavePolicy;
};
static_assert(sizeof(CFG_SAVE_REC) == 711 && offsetof(CFG_SAVE_REC, ucSaveType) == 257);
static_assert(offsetof(CFG_SAVE_REC, uiVsysId) == 266 && offsetof(CFG_SAVE_REC, uiSavePolicy) == 707);

// One file of a save request.
struct CFG_SAVE_BLOCK {
    uint16_t usType; // CFG_BLOCK_SAVE
    uint16_t usLen;  // 416
    uint32_t uiLrId;
    uint32_t uiVrId;
    uint16_t usFileKind;
    uint8_t ucNotForDat; // of the relational data file: the target is no data file
    uint8_t ucIsRelDb;
    char szPath[256];
    uint32_t uiVsysId;
    uint32_t uiRequestWord;
    char szRequestText[132];
    uint32_t uiForce;  // save type 16 or save policy 1
    uint32_t uiForced; // save type 16
};
static_assert(sizeof(CFG_SAVE_BLOCK) == 420 && offsetof(CFG_SAVE_BLOCK, szPath) == 16);
static_assert(offsetof(CFG_SAVE_BLOCK, uiForce) == 412);
#pragma pack(pop)

// A detached virtual system that is saved beside the main file.
struct CFG_SAVE_VS {
    uint32_t uiVsId;
    char szPath[256];
    char szTmpPath[256];
};

// One running save: the user data of its message context, freed by CFG_DeleteSaveContext.
struct CFG_SAVE_CONTEXT {
    uint32_t uiSessionId; // the queued action's, and so those of the DBMS component's answers
    uint32_t uiTransNo;
    uint32_t uiLrId;
    uint32_t uiVrId;
    char aucFileName[256];    // the file to produce
    char aucTmpFileName[256]; // what the DBMS component writes for it; empty: none
    char szTmpInnerFile[256];
    char szTmpRelDbFile[256];
    char szTmpDir[256];
    CFG_BASE_TIMER *pstMidRspTimer;
    uint32_t uiFileNum; // of the request (save_files.h)
    uint32_t uiFileCrc;
    uint8_t ucInnerFileOnly; // device.sys and nothing else
    uint8_t ucSaveRelDb;     // config.dat beside the main file
    uint8_t ucIsSaveAll;
    uint8_t ucSaveType;
    uint8_t ucSaveStartup;
    uint8_t ucExtraInfoPending;
    uint8_t ucDatTarget;  // all that is written is packed into a .dat archive
    uint8_t ucDataObject; // the DBMS component writes a database, no text
    uint32_t uiDbPrivate;
    uint32_t uiVsNum;
    CFG_SAVE_VS *pstVs;
    uint32_t uiTotalCrc; // with device.sys; only of virtual system 0
    uint32_t uiRet;      // 0x00800200 until a result is known
    uint32_t uiVsysId;
    char szVsysName[32];
    CFG_VSYS_SAVE_JOB stVsysJob;
    char szRequestText[132];
    uint32_t uiRequestWord;
    uint32_t uiSavePolicy;
    uint32_t uiConfigId; // what was saved: as of the request, or as the DBMS component says
    uint32_t uiUserConfigId;
};

extern "C" {

CFG_ACTION_FN CFG_ActionSaveStartupProc;

// Whether a commit holds the logical system.
bool CFG_IsCommittingWhenSave(uint32_t uiLrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// Makes the save's context and hangs it on the message context.
uint32_t CFG_InitSaveContext(uint32_t uiLrID, uint32_t uiVrID, const CFG_SAVE_REC *pstRec, CFG_WAIT_MSG_BUF *pstContext,
                             CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InitSaveVal(CFG_SAVE_CONTEXT *pstSave, const CFG_SAVE_REC *pstRec, const CFG_WAIT_MSG_BUF *pstContext,
                         CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InitVSofSaveContent(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
// uiVsNum afterwards: the detached virtual systems that are saved, too.
uint32_t CFG_InitSaveContext4DettachVs(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CopyVsFileForCfg2db(const CFG_SAVE_VS *pstVs, CFG_LOCAL_DATA *pstLocal);

// Takes the save's lock and sends the request.
uint32_t CFG_ExecSaveProc(DMS_MSG *pstReq, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendSaveReqMsg(DMS_MSG *pstReq, uint32_t uiDbmsCid, CFG_WAIT_MSG_BUF *pstContext,
                            CFG_LOCAL_DATA *pstLocal);

// The request's head for uiBlockNum blocks, and the blocks: as many as the message has room for.
void CFG_SetSaveMsgHeader(DMS_MSG *pstMsg, uint16_t usSessionId, uint32_t uiTransNo, uint16_t usBlockNum,
                          CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetSaveReqMsgInfo(DMS_MSG *pstMsg, CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetSaveVsysReqMsgInfo(CFG_SAVE_BLOCK *pstBlock, const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetSaveRelDbReqMsgInfo(CFG_SAVE_BLOCK *pstBlock, CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);

// The identifiers of what was saved, from the DBMS component's last answer; untouched without.
void CFG_GetSaveMsgConfigId(const DMS_MSG *pstRsp, CFG_SAVE_CONTEXT *pstSave);

} // extern "C"
