// The default configuration: the program's own file, and one that the board's owner may have
// stored. Paths have 256 bytes and names 128 unless a size is given.
#pragma once
#include "cfg.h"

inline constexpr char CFG_DEFAULT_CFG_FILE[] = "default.cfg";
inline constexpr char CFG_VS_DEFAULT_CFG_FILE[] = "vs_default.cfg";
inline constexpr uint32_t CFG_SPEC_PRODUCT_MODE = 0x08148006; // 0 router, else transport
inline constexpr char CFG_NLS_INIT_FILE[] = "nls_init_para.ini";
inline constexpr char CFG_DEFAULT_MODE_FILE[] = "startup_default_mode.conf"; // the section of the product's mode
inline constexpr char CFG_DEFAULT_RESTORE_DIR[] = "defconf";                 // in the board's temporary directory
inline constexpr char CFG_DEFAULT_RESTORE_FILE[] = "restore_default.cfg";    // what is replayed

extern "C" {

// uiIsVs: that of virtual systems. CFG_ERR_FILE_IS_NOT_EXIST: there is none.
uint32_t CFG_GetDefaultCfgFile(char *szPath, char *szName, uint32_t uiIsVs, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetNLSDefaultCfgFile(char *szPath, char *szName, CFG_LOCAL_DATA *pstLocal); // the product's special one
uint32_t CFG_GetDefaultCfgFileFullPathName(char *szPath, const char *szName, CFG_LOCAL_DATA *pstLocal);

// What the logical system is restored from by default: one of the two files, or both merged.
uint32_t CFG_PrepareVs0DefaultCfgForRestore(char *szPath, uint32_t uiPathSize, char *szName, uint32_t uiNameSize,
                                            CFG_LOCAL_DATA *pstLocal);
// Where the two files are, and whether they exist.
uint32_t CFG_JudgeDefaultCfg(char *szStartupDefault, char *szProgramDefault, char *szProgramName,
                             uint32_t *puiStartupExists, uint32_t *puiProgramExists, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MergeDefaultCfgFile(const char *szProgramDefault, const char *szStartupDefault, const char *szOutput);
uint32_t CFG_CreateTempDirForDefaultCfgRestore(char *szPath, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsOnlyStartUpDef(CFG_LOCAL_DATA *pstLocal); // the owner's file replaces the program's

// The owner's file may have a section for each mode of the product. szPath comes in as that
// file and becomes the one with the right section alone.
uint32_t CFG_GetStartupDefaultCfgPathByMode(char *szPath, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GenStartupDefultCfgByMode(char *szPath, uint32_t uiSize, const char *szBegin, const char *szEnd,
                                       uint32_t uiMarkerSize);
uint32_t CFG_GetDefaultCfgMode(uint32_t uiDbId, uint32_t *puiMode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetDefaultCfgModeDes(uint32_t uiMode, char *szBegin, char *szEnd, uint32_t uiSize);
uint32_t CFG_GetDefaultCfgFullPathWithMode(char *szPath, uint32_t uiSize);
void CFG_DeleteDefaultCfgWithMode(void);

// For other components: makes the default configuration the domain's startup file.
uint32_t CFG_SynDefaultStartupFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// Keeps what could not be merged for a later look. szPath gets the folder, made if need be.
uint32_t CFG_BakDiffAndRDBWhenMergeFail(void);
uint32_t CFG_CreatePath(const char *szRelative, char *szPath);

// For other components.
void CFG_ClearStartupModeDefaultCfg(void);

} // extern "C"
