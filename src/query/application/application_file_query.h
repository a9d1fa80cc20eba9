// Queries of a configuration file by applications: the text comes in parts, each asked for
// with the continuation record of the answer before.
#pragma once
#include "cfg.h"
#include "query/text_reader.h"

inline constexpr uint32_t CFG_CLASS_BUILDRUN_QUERY = 0x0815211D;
inline constexpr uint32_t CFG_BUILDRUN_QUERY_WAIT_MS = 660000;
inline constexpr uint32_t CFG_BUILDRUN_REC_TEXT_OFFSET = 4327; // where the text begins in its record
inline constexpr uint32_t CFG_BUILDRUN_REC_TEXT_SIZE = 45000;

// Fields of the query's conditions.
enum CFG_BUILDRUN_FIELD : uint8_t {
    CFG_BUILDRUN_FIELD_VSYS_NAME = 1,
    CFG_BUILDRUN_FIELD_FILE = 3,
    CFG_BUILDRUN_FIELD_LS = 7,
    CFG_BUILDRUN_FIELD_VS = 8,
    CFG_BUILDRUN_FIELD_COMMIT_ID = 13,
    CFG_BUILDRUN_FIELD_VSYS_ID = 18,
    CFG_BUILDRUN_FIELD_SESSION = 22,
};

// Automatic checkpoints are named by commit identifiers from here on.
inline constexpr uint32_t CFG_AUTO_CKP_COMMIT_ID = 2000000001;

// Option data of answers and of the requests that ask for more.
struct CFG_BUILDRUN_OPTION {
    uint32_t uiCdbId; // PLT_DB_NONE for text of files, as the next one
    uint32_t uiRdbId;
    uint32_t uiCancel;
    uint32_t uiCancelTransNo; // the cancel request's; for all others the query's own
    uint32_t uiTransNo;       // names the query's context
    uint32_t uiLrID;
    uint32_t uiVrID;
};
static_assert(sizeof(CFG_BUILDRUN_OPTION) == 28);

extern "C" {

CFG_MSG_FN CFG_QueryBuildrunCfgProc;

// *puiEnd 1: the answer ends the query, and the caller deletes its context.
uint32_t CFG_FirstQueryBuildrunCfgProc(uint32_t uiLrID, uint32_t uiVrID, const char *szFile,
                                       CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiEnd, CFG_LOCAL_DATA *pstLocal,
                                       DMS_MSG **ppstRsp);
uint32_t CFG_MidQueryBuildrunCfgProc(const char *szFile, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiEnd,
                                     CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_MidQueryTxtOrZipFileConfig(CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiEnd, uint32_t uiReserved,
                                        CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_FirstQueryTxtFileConfig(const char *szFile, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiEnd,
                                     const CFG_QUERY_LINE_FILTER *pstFilter, CFG_LOCAL_DATA *pstLocal,
                                     DMS_MSG **ppstRsp);
uint32_t CFG_FirstQueryZipFileConfig(const char *szFile, const char *szPath, CFG_WAIT_MSG_BUF *pstContext,
                                     uint32_t *puiEnd, const CFG_QUERY_LINE_FILTER *pstFilter, CFG_LOCAL_DATA *pstLocal,
                                     DMS_MSG **ppstRsp);

// A handle that reads the text file; szReadCopy: the file's private copy.
uint32_t CFG_FirstQueryTxtConfigTlvInit(const char *szPath, const CFG_QUERY_LINE_FILTER *pstFilter,
                                        CFG_LOCAL_DATA *pstLocal, CFG_QUERY_CFG_HANDLE **ppstHandle,
                                        const char *szReadCopy);

// The path (256) of what a name means for the query's session.
uint32_t CFG_FileQuery_OneQueryPre(const char *szFile, const CFG_WAIT_MSG_BUF *pstContext, char *szPath,
                                   CFG_LOCAL_DATA *pstLocal);
bool CFG_IsQueryTxtFile(uint32_t uiLrID, uint32_t uiVrID, const char *szFile, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IsZipTooBig(const char *szPath); // 0: no

// The section of one virtual system inside a file; identifier 0: the whole file.
uint32_t CFG_ParseVsysInfoFromQryBuildrunCfgMsg(const DMS_MSG *pstReq, uint32_t *puiVsysId, char *szVsysName,
                                                uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
void CFG_SetVsysQryCfgFileFilterCB(uint32_t uiVsysId, const char *szVsysName, CFG_QUERY_LINE_FILTER *pstFilter);

// Whether a queued request is such a query.
bool CFG_IsBuildrunQueryContext(const CFG_WAIT_MSG_BUF *pstContext);

uint32_t CFG_CheckSessionForFirstQry(CFG_LOCAL_DATA *pstLocal, uint32_t uiLrID, uint32_t uiVrID, const char *szFile,
                                     uint16_t usSessionId);
uint32_t CFG_GetCheckpointNameByCommitID(const char *szCommitId, uint32_t uiVrID, char *szName, uint32_t uiSize,
                                         CFG_LOCAL_DATA *pstLocal);

} // extern "C"
