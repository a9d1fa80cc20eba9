// Work that the component asks of itself or of others as an action and then waits for: saves,
// file transfers, command batches, a new startup file.
//
// Each start makes a sub-transaction and sends the request. 0: it runs, and its end function is
// called exactly once, with the answer or with a time-out. Otherwise nothing is left behind and
// no end function is called.
#pragma once
#include "cfg.h"
#include "file/save/save.h"
#include "frame/state/domain.h"

struct CFG_APP_TRANS_CTX;
struct CFG_QVCM_TRANSFILE_REC;
struct CFG_SUB_TRANS_CTX;

enum CFG_SUB_TRANS_TYPE : uint16_t {
    CFG_SUB_TRANS_QVOPT = 1, // a configuration operation as a whole
    CFG_SUB_TRANS_SAVE = 2,
    CFG_SUB_TRANS_AUTOSAVE = 3,
    CFG_SUB_TRANS_CLI_BATCH = 4,
    CFG_SUB_TRANS_TRANSFILE = 5,
    CFG_SUB_TRANS_SET_STARTUP = 6,
    CFG_SUB_TRANS_DELETE_STARTUP = 12,
    CFG_SUB_TRANS_ZFTP_STATUS = 19,
};
inline constexpr uint32_t CFG_SUB_SAVE_MS = 60000;
inline constexpr uint32_t CFG_SUB_CLI_BATCH_MS = 20000;
inline constexpr uint32_t CFG_SUB_TRANSFILE_MS = 3600000;
inline constexpr uint32_t CFG_SUB_SET_STARTUP_MS = 300000;

inline constexpr uint32_t CFG_ACTION_QVOPT_EXEC = 0x0815609E;
inline constexpr uint32_t CFG_ACTION_CLI_BATCH = 0x0815609F;
inline constexpr uint32_t CFG_ACTION_TRANSFILE = 0x081560A0;
inline constexpr uint32_t CFG_ACTION_ZFTP_STATUS = 0x08156196;
inline constexpr uint32_t CFG_ACTION_COLD_STANDBY = 0x0815600B;

#pragma pack(push, 1)
// Commands for the command line, run as a user.
struct CFG_CLI_BATCH_REC {
    char szUserName[254];
    uint32_t uiVrId;
    char szCommand[32768];
    uint32_t uiOperOnError;
    uint32_t uiFlags; // low 24 bits: 4
    char szLabel[12];
    CFG_TERMINAL_ADDR stClient;
    uint32_t uiChannelId;
    uint8_t aucReserved[24];
};
static_assert(sizeof(CFG_CLI_BATCH_REC) == 33095 && offsetof(CFG_CLI_BATCH_REC, szLabel) == 33034);

inline constexpr uint8_t CFG_STARTUP_BY_OPERATION = 1, CFG_STARTUP_BY_BOARD = 2, CFG_STARTUP_BY_SAVE = 3;
struct CFG_SET_STARTUP_REC {
    char szFileName[128];
    uint8_t aucReserved[5];
    // 1: a file that an operation has fetched; 2: one that the board has saved by itself; 3: one that the session
    // has just saved
    uint8_t ucByOperation;
    uint8_t aucReserved2[169];
};
static_assert(sizeof(CFG_SET_STARTUP_REC) == 303 && offsetof(CFG_SET_STARTUP_REC, ucByOperation) == 133);

struct CFG_ZFTP_STATUS_REC {
    char szFileName[256];
    uint32_t uiKind; // 4
    uint32_t uiIndex;
    uint32_t uiPut; // 1: the station takes the file
};
static_assert(sizeof(CFG_ZFTP_STATUS_REC) == 268);

// For whom a request is made.
struct CFG_INNER_SESSION_BLOCK {
    uint32_t uiChannelId;
    uint16_t usAgentType;
    char szUserName[254];
};
static_assert(sizeof(CFG_INNER_SESSION_BLOCK) == 260);
#pragma pack(pop)

extern "C" {

// Saves without a parent: nobody waits, or pfnEnd is told. The second is refused while automatic
// saves are forbidden.
uint32_t CFG_StartSaveMtnTrans(const CFG_SAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartSaveMtnTransWithPrivate(const CFG_SAVE_REC *pstRec, CFG_SUB_TRANS_END pfnEnd, void *pvPrivate,
                                          CFG_LOCAL_DATA *pstLocal);

// Steps of an application transaction, which goes on when they end.
uint32_t CFG_StartSaveInnerMtnTrans(CFG_APP_TRANS_CTX *pstParent, const CFG_SAVE_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartSaveInnerMtnTransExtend(CFG_APP_TRANS_CTX *pstParent, const CFG_SAVE_REC *pstRec,
                                          const CFG_INNER_SESSION_BLOCK *pstSession, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartCliBatchInnerMtnTrans(CFG_APP_TRANS_CTX *pstParent, const CFG_CLI_BATCH_REC *pstRec,
                                        CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartTransFileMtnTrans(CFG_APP_TRANS_CTX *pstParent, const CFG_QVCM_TRANSFILE_REC *pstRec,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartSetStartupMtnTrans(CFG_APP_TRANS_CTX *pstParent, const CFG_SET_STARTUP_REC *pstRec,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartGetZftpTransStatus(CFG_APP_TRANS_CTX *pstParent, const CFG_ZFTP_STATUS_REC *pstRec,
                                     CFG_LOCAL_DATA *pstLocal);

// A whole configuration operation; pstQvcm gets its number. puiRec: the row's index.
uint32_t CFG_StartQvOptExecMtnTrans(CFG_QVCM_CB *pstQvcm, const uint32_t *puiRec, CFG_LOCAL_DATA *pstLocal);
CFG_SUB_TRANS_END_FN CFG_QvOptExecMtnTransFree;
uint32_t CFG_QvCfgOperExecEndFsmHandle(CFG_QVCM_CB *pstQvcm, uint32_t uiRowStatus, uint32_t uiRet,
                                       CFG_LOCAL_DATA *pstLocal);

// Tells an inactive board of new local backups; nobody waits.
uint32_t CFG_StartTransFileMng2ColdSlave(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// Last answers to the action request: with a result, and with the information codes of the
// inner answer. Null on failure.
DMS_MSG *CFG_CreateAppcfgiActionRspMsg(DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
DMS_MSG *CFG_CreateAppcfgiActionRspMsgWithInfoCode(DMS_MSG *pstReq, DMS_MSG **ppstInnerRsp, uint32_t uiRet,
                                                   CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The session that asked for the configuration operation, by the channel of its row.
uint32_t FindRequester(const CFG_QVCM_CB &stQvcm, CFG_INNER_SESSION_BLOCK &stBlock, uint16_t *pusSessionId = nullptr);

// What every start of this kind does; it is also there for those that keep more of a running
// request than the functions above.
struct InnerRequest {
    uint16_t usType; // CFG_SUB_TRANS_TYPE
    uint32_t uiMs;
    uint32_t uiClassId;
    uint32_t uiFieldNum;
    const char *szCreate, *szSend;                       // what a failure is reported as
    const CFG_INNER_SESSION_BLOCK *pstSession = nullptr; // for whom, if not for the component itself
    uint16_t usSessionId = 0;                            // whose lock on the startup file does not stop it
};
// The private data and the end function are the caller's to set in *ppstSub. *puiTransNo gets the
// number of the request, also of one that could not be sent.
uint32_t StartInner(const InnerRequest &stRequest, CFG_APP_TRANS_CTX *pstParent, const void *pvRec, uint32_t uiLen,
                    uint32_t uiVrID, CFG_SUB_TRANS_CTX **ppstSub, CFG_LOCAL_DATA *pstLocal,
                    uint32_t *puiTransNo = nullptr);
InnerRequest SaveRequest(uint16_t usType, const char *szCreate, const char *szSend);
InnerRequest TransferRequest(const char *szCreate, const char *szSend);
