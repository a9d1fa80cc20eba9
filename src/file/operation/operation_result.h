// What became of the last configuration operations, and the states and texts in which a
// management station reads it.
#pragma once
#include "cfg.h"
#include "file/domain.h"
#include "file/operation/operation_file.h"
#include "frame/entry/operation_log.h"

inline constexpr uint32_t CFG_QVCM_STATE_ACTIVE = 1;
inline constexpr uint32_t CFG_QVCM_STATE_SUCCESS = 2;
inline constexpr uint32_t CFG_QVCM_STATE_UNKNOWN = 19; // for codes without a state of their own
inline constexpr uint32_t CFG_QVCM_STATE_ZFTP_WAIT = 24;
inline constexpr uint32_t CFG_QVCM_PROGRESS_RUNNING = 65535;
inline constexpr uint32_t CFG_QVCM_RESULT_INDEX_MAX = 0x7FFFFFFF;

// Information codes by which the partners say why a step has failed.
enum CFG_STEP_FAILURE : uint32_t {
    CFG_INFO_LOGIN = 333,
    CFG_INFO_SOURCE_ADDRESS = 384,
    CFG_INFO_NO_FILE = 560,
    CFG_INFO_SOURCE_INTERFACE = 1205,
    CFG_INFO_COMMAND_FAILED = 1208,  // with the command as its text
    CFG_INFO_TRANSFER_FAILED = 1437, // by a station, or for any other reason
    CFG_INFO_DISK_FULL = 2859,
    CFG_INFO_NO_SERVER = 27329,
};
inline constexpr uint32_t CFG_INFO_SET_STARTUP = 0x801FEA, CFG_INFO_NOT_SENT_IN_MINI_SYSTEM = 0x801FED;

#pragma pack(push, 1)
struct CFG_QVCM_RSLT_REC {
    CFG_QVCFG_OPT_RESULT stResult;
    char szDescr[255];
    uint32_t uiStep; // CFG_QVCM_STEP
    char szFileName[256];
    uint32_t uiWait; // 4 while a station puts or takes a file, else 0
    uint32_t uiProgress;
};
#pragma pack(pop)
static_assert(sizeof(CFG_QVCM_RSLT_REC) == 547 && offsetof(CFG_QVCM_RSLT_REC, szFileName) == 283);

struct CFG_QVCM_RSLT_NODE {
    DLL_NODE stNode;
    CFG_QVCM_RSLT_REC stRslt;
    CMF_DATETIME stCreateTime; // GMT
    CFG_QVCM_TRANSFILE_REC stTransFile;
};

struct CFG_VALUE_MAP_ROW {
    uint32_t uiFrom;
    uint32_t uiTo;
};

extern "C" {

extern const CFG_VALUE_TEXT g_astQvCfgOperateDescrMap[28];
extern const CFG_VALUE_MAP_ROW g_astQvCfgOperateStateMap[19]; // result code to state

// The newest result is the current one. Adding deletes the oldest when there are too many.
uint32_t CFG_QVCM_QvCfgOptRsltAddRow(CFG_QVCM_CB *pstQvcm, uint32_t uiRowIndex, uint32_t uiType, uint32_t uiState,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QVCM_AddOptRsltRec(CFG_QVCM_CB *pstQvcm, uint32_t uiRowIndex, uint32_t uiType, uint32_t uiState,
                                CFG_LOCAL_DATA *pstLocal);
void CFG_QVCM_DelOptRsltRec(DLL_LIST *pstResultList);
CFG_QVCM_RSLT_REC *CFG_QVCM_UpdateCurRsltRec(CFG_QVCM_CB *pstQvcm, uint32_t uiStep, uint32_t uiRet, DMS_MSG **ppstRsp,
                                             CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateOptSubStatus(CFG_QVCM_CB *pstQvcm, uint16_t usStep, CFG_LOCAL_DATA *pstLocal);

// Null when there is none.
CFG_QVCM_RSLT_REC *CFG_QVCM_GetCfgOptRsltRecByTblIndex(CFG_QVCM_CB *pstQvcm, uint32_t uiRsltIndex,
                                                       CFG_LOCAL_DATA *pstLocal);
CFG_QVCM_RSLT_REC *CFG_QVCM_GetNextCfgOptRsltRecByTblIndex(CFG_QVCM_CB *pstQvcm, uint32_t uiRsltIndex,
                                                           CFG_LOCAL_DATA *pstLocal);
CFG_QVCM_TRANSFILE_REC *CFG_QVCM_GetTransFileByTblIndex(CFG_QVCM_CB *pstQvcm, uint32_t uiRowIndex,
                                                        CFG_LOCAL_DATA *pstLocal);

// The result code in the light of the step at which it came and of the answer's information
// code; the single steps below. Without an answer the code stays.
uint32_t CFG_QVCM_GetErrCodeFromRetCode(const CFG_QVCM_CB *pstQvcm, uint32_t uiStep, uint32_t uiRet, DMS_MSG **ppstRsp,
                                        CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QVCM_GetSaveFileErrorCode(uint32_t uiRet, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QVCM_GetFileTransErrorCode(uint32_t uiRet, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QVCM_GetRstOperErrDesc(const CFG_QVCM_CB *pstQvcm, uint32_t uiRet, DMS_MSG **ppstRsp,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QVCM_GetZFTPTransErrorCode(uint32_t uiRet, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QVCM_GetSetStartupErrorCode(uint32_t uiRet, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_QVCM_GetQvCfgOperateState(uint32_t uiRet);
uint32_t CFG_QVCM_GetRstOperErrDescByOpState(uint32_t uiState, char *szText, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
