// Queries of a whole configuration file by agents: text is sent as it is, a database is
// restored into the session's temporary database, which an ECM then reads.
#pragma once
#include "cfg.h"
#include "frame/message/response.h"

inline constexpr uint16_t CFG_BLOCK_DIFF_VS =
    125; // {u32 logical system; u32 virtual system} whose configuration differs
inline constexpr uint32_t CFG_QUERY_TEXT_SIZE = 2052; // text in one answer

extern "C" {

// Ready and over step of the query types 11 (next startup file), 16 (a named file) and 20
// (current startup file). The ready step has answered whatever it returns.
uint32_t CFG_QueryFileConfigReady(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_QueryFileConfigOver(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// The file that a request names: in the domain's startup folder, or a whole path. szFile has
// room for 256 bytes.
uint32_t CFG_GetTargetFileForQuery(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, uint32_t *puiQueryType,
                                   char *szFile);

// Whether a database can stand in for the domain's startup file; then szPath (256) names it.
bool CFG_IsValidDbExist(uint32_t uiLrID, uint32_t uiVrID, const char *szFile, char *szPath, CFG_LOCAL_DATA *pstLocal);

// The first text of a file. The request's context keeps the handle while text is left.
uint32_t CFG_QueryTxtFileConfigReady(const char *szFile, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_QueryZipFileConfigReady(const char *szFile, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// An answer with text: the last one when uiEnd is 1 or the result is a failure, else a middle one.
uint32_t CFG_CreateQueryTxtFileConfigRsp(const DMS_MSG *pstReq, uint32_t uiEnd, const char *szText, uint32_t uiLen,
                                         uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// The answer that names the temporary database (PLT_DB_NONE: none) and the virtual systems
// that differ, or tells why there is none.
uint32_t CFG_CreateQueryConfigReadyRsp(const DMS_MSG *pstReq, uint32_t uiTdbId, uint32_t uiRet,
                                       CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CreateQueryUnCommitedConfigReadyRsp(const DMS_MSG *pstReq, uint32_t uiTdbId, uint32_t uiRet,
                                                 CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_GetQueryConfigRspInfoSize(const DMS_MSG *pstReq, CFG_INFOCODE_PARAS *pstParas, uint32_t uiRet,
                                       CFG_LOCAL_DATA *pstLocal);

// Keeps of the virtual systems those that the session may see.
uint32_t CFG_GetTargetDiffVsListBySession(uint16_t usSessionId, uint32_t *puiNum, uint32_t *puiVsId,
                                          CFG_LOCAL_DATA *pstLocal);

} // extern "C"
