// The family of configuration files: their names and kinds, where they lie, and what tells one
// kind from another.
//
// A startup file is text (.cfg), a zipped text (.zip), an archive with the database and its
// text (.dat) or a bare database (.db). It has one place in the main area and one in the backup
// area; device.sys lies beside it.
#pragma once
#include "cfg.h"
#include "frame/folder.h"

inline constexpr char CFG_FILE_TEXT[] = "qebcfg.cfg"; // also the text inside every .dat
inline constexpr char CFG_FILE_ZIP[] = "qebcfg.zip";
inline constexpr char CFG_FILE_DAT[] = "qebcfg.dat";
inline constexpr char CFG_FILE_DATABASE[] = "config.dat"; // inside every .dat
inline constexpr char CFG_FILE_INNER[] = "device.sys";
inline constexpr char CFG_FILE_MINI_SYSTEM[] = "miniSystem.conf";
inline constexpr char CFG_FILE_PRE_DATABASE[] = "pre_config.dat";

// What a folder's entry is.
enum CFG_ENTRY_TYPE : uint32_t { CFG_ENTRY_FILE = 0, CFG_ENTRY_DIR = 1, CFG_ENTRY_UNKNOWN = 2 };

inline constexpr char CFG_DIR_HOME[] = "home/";
inline constexpr char CFG_DIR_APP[] = "data/app/";
inline constexpr char CFG_FILE_PROFILE[] = "data/qebfile.ini"; // the startup profile
inline constexpr char CFG_MINI_SYSTEM_NAME[] = "mini-system";
inline constexpr char CFG_DIR_MODEL_PACKAGES[] = "/usr/local/omu/model-packages";
inline constexpr char CFG_DIR_DEBUG_MODEL[] = "/usr/local/omu/model-packages/debug-model";

extern "C" {

// The folder of a domain's configuration files, with a slash at its end; 256 bytes.
uint32_t CFG_GetCfgFilesDirPathEx(uint32_t uiLrID, uint32_t uiVrID, char *szDir, uint32_t uiBackup,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgFilesDirPath(uint32_t uiLrID, uint32_t uiVrID, char *szDir, CFG_LOCAL_DATA *pstLocal);

// Whether the path names a file directly in that folder; szName (128) gets the bare name. The
// path comes back normalised.
bool CFG_IsFileInVsHomeDirEx(uint32_t uiLrID, uint32_t uiVrID, char *szPath, char *szName, uint32_t uiBackup,
                             CFG_LOCAL_DATA *pstLocal);
bool CFG_IsFileInVsHomeDir(uint32_t uiLrID, uint32_t uiVrID, char *szPath, char *szName, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsFileInVsBakHomeDir(uint32_t uiLrID, uint32_t uiVrID, char *szPath, char *szName, CFG_LOCAL_DATA *pstLocal);

// The file's base name in another folder.
uint32_t CFG_GetTmpFullFileName(const char *szPath, const char *szDir, char *szOut, uint32_t uiSize,
                                CFG_LOCAL_DATA *pstLocal);

// Whether a name from outside may become a configuration file's: no folders, nothing that a
// path or a command could take for something else.
bool CFG_ValidateFileName(const char *szName, CFG_LOCAL_DATA *pstLocal);

// By the name alone.
bool CFG_IsTxtTypeFile(const char *szName);
bool CFG_IsBinTypeFile(const char *szName);
bool CFG_IsBatFile(const char *szName);
bool CFG_IsFileNameWithOutPostfix(const char *szName);
bool CFG_IsMiniSysCfgFile(const char *szName);

// By looking into the file. The second answers 0 or CFG_ERR_FILENAME_INVALID.
bool CFG_IsZipStartupFileValid(const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckTextFileWithoutPostfix(const char *szName);
bool CFG_IsCfgFileTypeValid(const char *szPath);

uint32_t CFG_MakeMiniSysCfgFullPath(char *szPath, uint32_t uiReserved, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetFileType(const char *szDir, const char *szEntry, uint32_t *puiType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CalculateCfgFileCRCCode(uint32_t uiLrID, uint32_t uiVrID, const char *szName, uint32_t *puiCrc,
                                     CFG_LOCAL_DATA *pstLocal);

// For other components.
uint32_t CFG_GetCfgFilesBakDirPath(uint32_t uiLrID, uint32_t uiVrID, char *szDir, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// What lies in a domain's startup folder beside its current startup file and the next one.
std::vector<FolderEntry> OtherSavedFiles(uint32_t uiLrID, uint32_t uiVrID, const char *szNext,
                                         CFG_LOCAL_DATA *pstLocal);

// By its name and the product: such a startup file has no text to fall back on.
bool IsDatabaseOnly(const char *szName, CFG_LOCAL_DATA *pstLocal);

// Whether the virtual system may save into a file with that name, or choose it. One with startup files of its own has
// only texts: a database would hold the configuration of all virtual systems.
bool MayBeFileOfVs(uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal);

// The section of the startup profile that tells what the virtual system starts from; that of 0 is the board's.
std::string ProfileSectionOf(uint32_t uiVrID);
