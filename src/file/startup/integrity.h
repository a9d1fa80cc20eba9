// Startup files carry a code over their contents: checked before a file is used, made anew
// when the system itself has written it, and watched by an alarm.
//
// A result block (DEP_HMAC_RES) goes through every check and refresh; what it holds is released
// with DEP_ClearHmacRecalRes.
#pragma once
#include "cfg.h"

// Results beside DEP_HMAC_RESULT.
inline constexpr uint32_t CFG_HMAC_DEF_CFG_WRONG = 0x00801FE9; // of the default configuration

inline constexpr uint32_t CFG_ALARM_STARTUP_INTEGRITY = 0x08152032;
enum CFG_INTEGRITY_REASON : uint32_t {
    CFG_INTEGRITY_DEF_CFG = 0,
    CFG_INTEGRITY_STARTUP = 1, // 2 and 3: CFG_AREA_FILE_KIND
};

extern "C" {

// Checks; 0 good, else a result from above or why the file cannot be read. The first chooses by
// the kind of the file and releases its own block.
uint32_t CFG_ChkStartupFileHmacByFileName(const char *szName, const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ChkCfgFileHmac(const char *szPath, uint32_t uiSize, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ChkZipFileHmac(const char *szPath, uint32_t uiSize, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ChkDatFileHmac(const char *szPath, uint32_t uiSize, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *pstLocal);
// Unpacks into a fresh folder, which the caller deletes. All paths have uiSize bytes.
uint32_t CFG_GetDbAndCfgFromDAT4HmacChk(char *szDir, char *szTextPath, char *szDbPath, const char *szDatPath,
                                        uint32_t uiSize);

// For a file that becomes the next startup file: a file without code gets one, a file with a
// wrong code is refused. A name that begins with "/" is a whole path.
uint32_t CFG_ChkAndRefreshStartupFileHmac(uint32_t uiLrID, uint32_t uiVrID, const char *szName, uint32_t *puiCheckRet,
                                          CFG_LOCAL_DATA *pstLocal);

// While restoring. Text is restored whatever they find; they see to the alarm. The checks of
// config.dat answer with the failure.
void CFG_CheckCfgHmac4Restore(uint32_t uiVrID, const char *szPath, const char *szName, CFG_LOCAL_DATA *pstLocal);
void CFG_CheckCfgHmac4RestoreVs(uint32_t uiVrID, uint32_t uiRestoreKind, const char *szPath, const char *szName,
                                CFG_LOCAL_DATA *pstLocal);
void CFG_CheckCfgHmac4RestoreAction(uint32_t uiVrID, const char *szPath, const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckCfgHmacOnMiniSystemMode(uint32_t uiVrID, uint32_t uiCheckRet, CFG_LOCAL_DATA *pstLocal);
void CFG_CheckDefCfgHmac4Restore(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckConfigDatHmac4Restore(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckConfigDatFLowIDRecord4Restore(uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal);

// Sign anew what the block's result says. Everything else in an archive stays.
uint32_t CFG_RefreshStartupFileHmacByFileName(uint32_t uiLrID, uint32_t uiVrID, const char *szName,
                                              DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RefreshStartupFileHmacForVsys(uint32_t uiLrID, uint32_t uiVrID, const char *szName,
                                           CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RefreshCfgFileHmac(uint32_t uiVrID, const char *szPath, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RefreshZipFileHmac(uint32_t uiVrID, const char *szPath, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RefreshDatFileHmac(uint32_t uiVrID, const char *szPath, DEP_HMAC_RES *pstRes, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ChkRes2Refresh(const char *szTextPath, const char *szDbPath, DEP_HMAC_RES *pstRes,
                            CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RefreshCfgFileCrc(uint32_t uiVrID, const char *szDir, const char *szTextPath, uint32_t *puiCrc,
                               CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetZipCommentRefreshCrc(const char *szDatPath, uint32_t uiCrc, char *szComment, uint32_t uiSize);

// The alarm and its events. uiStartup 1: a file was chosen, which is only an event.
uint32_t CFG_GenerateAlarmByHmacChkRes(uint32_t uiVrID, uint32_t uiCheckRet, uint32_t uiStartup,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReportStartupIntegrityFailAlarm(uint32_t uiVrID, uint32_t uiReason, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteStartupIntegrityFailAlarm(uint32_t uiVrID, uint32_t uiReason, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCrtlBSetStartupFileFlag(void); // 0: the startup file was chosen in the boot menu

uint32_t CFG_GetStartupDefaultCfg(char *szPath, uint32_t uiSize);
uint32_t CFG_DBG_MirrorDebugInfo(uint32_t uiType, void *pOutput, CMF_DBG_PRINT pfnPrint, void *pReserved,
                                 const uint32_t *puiWords);

} // extern "C"
