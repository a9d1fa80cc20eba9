// Where the component's configuration files lie, and which of them the board starts from.
//
// "Root" is the running system ("run"), "backup root" its copy beside it ("runbak"). Output paths
// have 256 bytes; one that is too long gives PLT_ERR_PATH_TOO_LONG. A board without a backup area
// ([sys] backup_area=0) answers PLT_ERR_NO_BACKUP_AREA for every path in it: there is no copy to make.
#pragma once
#include <cstdint>

#include "platform/forward.h"

struct TFSI_DISK_INFO;

// One that is not there may have stepped aside for another one of its number or name (CFG_MakeRoomForVs). Then its
// number is its own plus a multiple of this, and its folders have that in their names.
inline constexpr uint32_t PLT_VS_ASIDE = 0x1000000;

extern "C" {

// ---- Any file below the root. "$DATA:" stands for "data"; absolute names stay; the result has no
// empty, "." or ".." parts. It may still lie outside the root: who takes names from others checks.
uint32_t CFG_GetAbsolutPathName(const char *szRel, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAbsolutPathNameInRunning(char *szOut, const char *szName, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RectifyNamePath(const char *szPath, char *szOut, CFG_LOCAL_DATA *pstLocal); // by text, also in place
uint32_t CFG_MakeQebcfgAllPath(const char *szName, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeBakQebcfgAllPath(const char *szName, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetSysBackupPath(const char *szPath, char *szOut, CFG_LOCAL_DATA *pstLocal); // of a path below the root
uint32_t CFG_GetWorkDataPath(char *szOut, CFG_LOCAL_DATA *pstLocal);                      // "data/", with the "/"
uint32_t CFG_GetBakDataPath(char *szOut, CFG_LOCAL_DATA *pstLocal);

// ---- Startup folder of a virtual system: "home/", or "home/VS_<name>/" for one with a configuration
// of its own. An empty name gives the folder with its "/"; patterns are accepted.
uint32_t CFG_MakeStartupFullPath(uint32_t uiLsId, uint32_t uiVsId, const char *szName, char *szOut,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeBakStartupFullPath(uint32_t uiLsId, uint32_t uiVsId, const char *szName, char *szOut,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeStartupRelFullPath(uint32_t uiLsId, uint32_t uiVsId, const char *szName, char *szOut,
                                    CFG_LOCAL_DATA *pstLocal); // relative to the root
uint32_t CFG_GetVsBakHomeFullPath(uint32_t uiLsId, uint32_t uiVsId, char *szOut, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsVsBakHomeFullPath(uint32_t uiLsId, uint32_t uiVsId, const char *szPath, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsVsBakHomeFullPathByMode(uint32_t uiLsId, uint32_t uiVsId, const char *szPath, CFG_LOCAL_DATA *pstLocal);
// Folder of a virtual system's name on a disk, or in "home" without one. The name must be one part.
uint32_t CFG_VsHomeDirGet(const char *szVsName, const TFSI_DISK_INFO *pstDisk, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeStartupFileDirReady(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
// Removes the text that the last start has left in a virtual system's own folder. The startup files
// lie in the same folder and stay.
uint32_t CFG_ClearStartupFileDir(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);

// ---- Single files.
uint32_t CFG_GetStartupFileRelPath(uint32_t uiLsId, uint32_t uiVsId, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetStartupFileFullPath(uint32_t uiLsId, uint32_t uiVsId, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetInnerCfgFileNamePath(uint32_t uiLsId, uint32_t uiVsId, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetBakInnerCfgFileNamePath(uint32_t uiLsId, uint32_t uiVsId, char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetRelDBFileFullPathName(char *szOut, CFG_LOCAL_DATA *pstLocal); // the saved running database
uint32_t CFG_GetBakRelDbPath(char *szOut, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAvailableRelDbName(char *szOut, CFG_LOCAL_DATA *pstLocal); // whichever exists, the main one first
uint32_t CFG_MakeBaseDBFullPath(char *szOut, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetStartupDefaultCfgPath(char *szOut, uint32_t uiSize, uint32_t uiArea, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetMiniSystemCfgPath(char *szOut, uint32_t uiSize, uint32_t uiArea, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetTranslateFileFullPath(const char *szName, char *szOut, CFG_LOCAL_DATA *pstLocal);

// Copy between the areas, on disk when they return; a protected file stays protected. The caller
// names both paths. The second copies the startup profile, and succeeds without a backup area.
uint32_t CFG_SynStartup2PeerHome(uint32_t uiLsId, uint32_t uiVsId, const char *szSrc, const char *szDst,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SynQebcfg2PeerHome(uint32_t uiMode, CFG_LOCAL_DATA *pstLocal);

// ---- Kinds of files, by the end of the name alone.
bool CFG_IsDatFile(const char *szName, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCfgFile(const char *szName, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsZipFile(const char *szName, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsDbFile(const char *szName, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsConfFile(const char *szName, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCkpFile(const char *szName, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsFileNameMatchPostfix(const char *szName, const char *szPostfix, uint32_t uiLen, uint32_t uiMode);
bool CFG_IsMatchConfigFilePostfix(const char *szName, uint32_t uiMode, CFG_LOCAL_DATA *pstLocal); // .cfg .zip .dat .db

// ---- Ini files: "[section]" and "key ="value"". A section is named with its brackets or without,
// and blanks inside a key don't count. Reading gives the value without its quotes, PLT_ERR_NOT_FOUND when
// there is none. Writing stores it as passed, in one step for all threads and processes, and keeps
// the rest of the file; a line break in any text is refused.
uint32_t CFG_GetValueFromProfile(const char *szPath, const char *szSection, const char *szKey, char *szOut,
                                 uint32_t uiSize);
uint32_t CFG_DoGetValueFromProfile(const char *szPath, const char *szSection, const char *szKey, char *szOut,
                                   uint32_t uiSize);
uint32_t CFG_GetAllValueFromProfile(const char *szPath, const char *szSection, char *szOut); // lines, 1,024 bytes
uint32_t CFG_WriteProfileString(const char *szPath, const char *szSection, const char *szKey, const char *szValue);
uint32_t CFG_NewProfileKey(const char *szPath, const char *szSection, const char *szKey, const char *szValue);
uint32_t CFG_DeleteProfileKey(const char *szPath, const char *szSection); // the whole section
uint32_t CFG_DeleteSectionFrame(const char *szIn, char *szOut, uint32_t uiSize);
uint32_t CFG_FilterSpace(const char *szIn, char *szOut, uint32_t uiSize);
uint32_t CFG_AddQuotes(const char *szIn, char *szOut, uint32_t uiSize);

// ---- The startup profile, data/qebfile.ini. Virtual system 0 has this section, any other "VS_<n>".
// Names and modes have at most 127 characters. One that was never set is empty, and no failure.
#define PLT_STARTUP_SECTION "startup information"

// Before anything reads or writes it: a profile that has lost keys, or names a startup file that neither area
// has, takes what it lacks from its copy in the backup area. True when it did.
bool PLT_MendProfile(void);

// Item 0 current and 1 next startup file, 2 current and 3 next adaptation file.
uint32_t CFG_GetStartupFileFromProfile(char *szName, uint32_t uiItem, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetStartupFileToProfile(const char *szName, uint32_t uiItem, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetNextStartupFile(uint32_t uiLsId, uint32_t uiVsId, char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCurrStartupFile(uint32_t uiLsId, uint32_t uiVsId, char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetNextStartupFile(uint32_t uiLsId, uint32_t uiVsId, const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetCurrStartupFile(uint32_t uiLsId, uint32_t uiVsId, const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetVsNextStartupFile(uint32_t uiVsId, char *szName, CFG_LOCAL_DATA *pstLocal);
// Empty when no next startup file is set.
uint32_t CFG_NextStartUpFile_GetFullPath(uint32_t uiLsId, uint32_t uiVsId, char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetStartupFileCrcToProfile(uint32_t uiVsId, const char *szCrc, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetStartupToProduct(const char *szName, uint32_t uiItem, CFG_LOCAL_DATA *pstLocal); // QEB_SetInfoToPdt

// Startup modes: "data", "cfg" (replay the text), "mini-system". Never set, or set to "": "data".
// Next is what an operator asked for, current what was asked for at this start, now what happened.
uint32_t CFG_GetCurrStartupMode(char *szMode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetNextStartupMode(char *szMode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetNowStartupMode(char *szMode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetCurrStartupMode(const char *szMode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetNextStartupMode(const char *szMode, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsNextStartupMiniSystemMode(CFG_LOCAL_DATA *pstLocal);
bool CFG_IsNextStartupCfgMode(CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCurrStartupCfgMode(CFG_LOCAL_DATA *pstLocal);

} // extern "C"
