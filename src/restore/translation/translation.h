// The component can run as a translator that turns a text configuration into a database. This
// is its exchange with the outside: which files come in and go out, and the status file that
// the asking side reads.
//
// Paths have 256 bytes. Only a translator copies files.
#pragma once
#include "cfg.h"

inline constexpr char CFG_TRANS_STATUS_FILE[] = "cfgTrans.txt";
inline constexpr char CFG_TRANS_TARGET_FILE[] = "cfgTransTarget.dat";
inline constexpr char CFG_TRANS_FAILED_FILE[] = "data/lr/cfg2dbTmp.txt";

// Keywords of the status file. A line that has none of them stays; no line is ever added.
inline constexpr char CFG_TRANS_STAGE[] = "Translate stage:";
inline constexpr char CFG_TRANS_PROGRESS[] = "Translate progress:";
inline constexpr char CFG_TRANS_RESULT[] = "Translate result:";
inline constexpr char CFG_TRANS_END_TIME[] = "Translate end time:";
inline constexpr char CFG_TRANS_CFG_FILE[] = "Translate configuration file:";
inline constexpr char CFG_TRANS_FAILED_NUM[] = "Translate failed command num:";

// Which way the translator's files are copied.
inline constexpr uint32_t CFG_CFG2DB_COPY_IN = 0, CFG_CFG2DB_COPY_OUT = 1;

extern "C" {

// The life of a translation.
uint32_t CFG_PrepareCfg2DBFile(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CfgTransDatExit(const char *szResult, CFG_LOCAL_DATA *pstLocal); // success when it contains "success"
uint32_t CFG_UpdateCfgTransAbortStatus(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateCfgTransStatusOnStage3(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateAbortStatusBackupGone(CFG_LOCAL_DATA *pstLocal);
void CFG_ClearSystemBoxFile(void);

// Gives the keyword's line a new value.
uint32_t CMF_UpdateFileByKeyword(const char *szKeyword, const char *szValue);
uint32_t CMF_GetCfgTransFileAbsPath(char *szStatus, char *szTemp, char *szFailed);
uint32_t CMF_CfgTransRenameAndMerge(const char *szStatus, const char *szTemp, const char *szFailed);

// Copies between the exchange tree and the working tree.
uint32_t CFG_CopyCfg2DBQebFile(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CopyCfg2DBFile(const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CopyTransEnvFile(void);
uint32_t CFG_CopyCfg2DBStatusFile(uint32_t uiOut); // 0 in, 1 out
uint32_t CFG_CopyCfgTransDatFileEx(void);

// Paths. uiLen is the size of szPath.
uint32_t CFG_MakeRelFullPath(const char *szName, const char *szDir, char *szPath);
uint32_t CFG_MakeFullPath(const char *szName, const char *szDir, char *szPath, uint32_t uiLen,
                          CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeQebcfgExAllPath(char *szPath, const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsHomeExDirGet(const char *szVsName, char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeVsExFullPath(const char *szVsName, const char *szFile, char *szPath, uint32_t uiLen,
                              CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeVsFullPath(const char *szVsName, const char *szFile, char *szPath, uint32_t uiLen,
                            CFG_LOCAL_DATA *pstLocal);

} // extern "C"
