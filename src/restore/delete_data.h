// An application deletes a board's configuration data: an application transaction that has the
// DBMS component delete them and, where asked for, a new startup file made of what remains.
#pragma once
#include "backup/request_key.h"
#include "cfg.h"

struct CFG_APP_TRANS_CTX;

inline constexpr uint32_t CFG_ACTION_DELETE_CONFIG_DATA = 0x08156188;
inline constexpr uint32_t CFG_ACTION_DELETE_DATABASE = 0x08156185;
inline constexpr uint32_t CFG_CLASS_DELETE_BOARD_DATA = 0x08156189; // what the component asks for in turn

// uiFlags of a request.
inline constexpr uint32_t CFG_DELDATA_ALARM = 0x1;    // raise the board's alarm at the end
inline constexpr uint32_t CFG_DELDATA_NO_LOCK = 0x4;  // without the configuration lock
inline constexpr uint32_t CFG_DELDATA_NO_STATE = 0x8; // record no state of the board

enum CFG_DELDATA_KIND : uint32_t {
    CFG_DELDATA_DELETE = 1,
    CFG_DELDATA_NEW_STARTUP = 2,     // and make a new startup file
    CFG_DELDATA_FORGET = 0xFFFFFFFF, // to the standby: remove the board's state
};

enum CFG_DELDATA_STEP : uint16_t {
    CFG_DELDATA_STEP_DELETE = 14,
    CFG_DELDATA_STEP_SAVE_DEVICE = 15,
    CFG_DELDATA_STEP_SAVE_TEXT = 16,
    CFG_DELDATA_STEP_SAVE_DB = 17,
};

struct CFG_DELETE_DATA_REQ {
    uint32_t uiBoardId;
    uint32_t uiKind;
    uint32_t uiBoardTag; // CFG_BOARD_TAG
    uint32_t uiFlags;
};

// The running operation. The application transaction owns its copy.
struct CFG_DELETE_CFG_DATA_REC {
    uint32_t uiBoardId;
    uint32_t uiKind;
    uint32_t uiBoardTag;
    char szTmpFile[256]; // the new startup file
    char szTmpDir[256];  // holds its parts
    uint16_t usStep;
    uint32_t uiTransNo; // of the queued action
    CFG_REQUEST_KEY stRequest;
    uint32_t uiFlags;
};

#pragma pack(push, 1)
// Asks the DBMS component for one part: the only block of the message.
struct CFG_SAVE_DCN_BLOCK {
    uint16_t usType; // 162
    uint16_t usLen;  // 416
    uint32_t uiLrID;
    uint32_t uiVrID; // 0xFFFFFFFF: virtual systems have no configuration of their own
    uint32_t uiKind; // CFG_SAVE_KIND_DCN
    char szPath[256];
    uint8_t aucSpare[148];
};
#pragma pack(pop)
static_assert(sizeof(CFG_SAVE_DCN_BLOCK) == 420 && offsetof(CFG_SAVE_DCN_BLOCK, szPath) == 16);
inline constexpr uint16_t CFG_SAVE_KIND_DCN = 143; // and the first block of the answer

extern "C" {

CFG_ACTION_FN CFG_ActionDeleteConfigData;
CFG_ACTION_FN CFG_ActionDeleteDataBase;

uint32_t CFG_ActionDeleteConfigDataProc(DMS_MSG *pstReq, const CFG_DELETE_DATA_REQ *pstData, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteConfigDataProc(CFG_WAIT_MSG_BUF *pstContext, const CFG_DELETE_DATA_REQ *pstData,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteConfigDataTransProc(uint16_t usSessionId, CFG_APP_TRANS_CTX *pstTrans, uint32_t uiTransNo,
                                       CFG_DELETE_CFG_DATA_REC *pstRec, CFG_LOCAL_DATA *pstLocal);

// The application transaction: each step begins with start and ends with finish.
uint32_t CFG_DeleteConfigDataStart(CFG_APP_TRANS_CTX *pstTrans, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteConfigDataFinish(CFG_APP_TRANS_CTX *pstTrans, uint32_t uiRet, DMS_MSG **ppstRsp,
                                    CFG_LOCAL_DATA *pstLocal);
void CFG_AppTransDeleteConfigDataFree(void *pvRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendSaveDCNConfigMsg(uint16_t usSessionId, uint32_t uiTransNo, const char *szDir, const char *szFile,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveDCNConfigFileRspProc(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal);

// The new startup file, made of what the steps have saved.
uint32_t CFG_DeleteConfigMakeStartupFile(CFG_APP_TRANS_CTX *pstTrans, CFG_DELETE_CFG_DATA_REC *pstRec,
                                         CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteDbMakeMixDatFile(CFG_APP_TRANS_CTX *pstTrans, CFG_DELETE_CFG_DATA_REC *pstRec,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteDbMakeMixIni(const char *szDir, CFG_LOCAL_DATA *pstLocal);

// Releases the lock, tells the standby, and answers the action. ppstRsp may be null.
void CFG_DeleteConfigDataEnd(CFG_DELETE_CFG_DATA_REC *pstRec, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiRet,
                             DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteConfigDataEndProc(CFG_DELETE_CFG_DATA_REC *pstRec, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiRet,
                                 DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_ActionDeleteConfigDataTimeOut;

} // extern "C"
