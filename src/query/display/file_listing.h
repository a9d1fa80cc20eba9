// Lists the configuration files of a domain for applications, part by part. The option data
// of an answer is the number with which the next part is asked for.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_CLASS_CFG_FILES = 0x0815210B;

// Query type in the condition area of displays: the row with the key, or the one behind it.

#pragma pack(push, 1)
struct CFG_CFGFILE_DISP_REC {
    char szName[128];
    uint32_t uiSize;
    CFG_REC_TIME stTime; // local time
};
#pragma pack(pop)
static_assert(sizeof(CFG_CFGFILE_DISP_REC) == 139);

struct CFG_CFGFILE_NODE;

extern "C" {

CFG_MSG_FN CFG_QueryCfgFilesProc;
CFG_MSG_FN CFG_QueryCfgFiles;

// One part. The caller frees *ppstRec; *puiEnd 1: the folder is exhausted.
uint32_t CFG_BeginGetCfgFileRecs(uint32_t uiLrID, uint32_t uiVrID, DMS_MSG *pstReq, CFG_WAIT_MSG_BUF *pstContext,
                                 CFG_CFGFILE_DISP_REC **ppstRec, uint32_t *puiNum, uint32_t *puiEnd,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ContinueGetCfgFileRecs(uint32_t uiLrID, uint32_t uiVrID, DMS_MSG *pstReq, CFG_WAIT_MSG_BUF *pstContext,
                                    CFG_CFGFILE_DISP_REC **ppstRec, uint32_t *puiNum, uint32_t *puiEnd,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_FilterCfgFileRecs(DMS_MSG *pstReq, const DLL_LIST *pstFileList, const char *szDir, uint32_t *puiEnd,
                               CFG_CFGFILE_DISP_REC **ppstRec, uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal);
void CFG_SetCfgFileRec(const CFG_CFGFILE_NODE *pstNode, CFG_CFGFILE_DISP_REC *pstRec);

// *puiIsKey 1: only the file named szKey (128 bytes) is wanted.
uint32_t CFG_GetCfgFileQueryCond(const DMS_MSG *pstReq, uint32_t *puiIsKey, char *szKey, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsConfigFile(const char *szName, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_CreateQueryCfgFilesRsp(const DMS_MSG *pstReq, uint32_t uiNum, const CFG_CFGFILE_DISP_REC *pstRec,
                                    uint32_t uiEnd, uint32_t uiNext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CreateQueryCfgFilesRspWithInfocode(const DMS_MSG *pstReq, uint32_t uiRet, DMS_MSG **ppstRsp);

} // extern "C"
