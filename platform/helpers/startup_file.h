// What a startup file says of itself.
//
// A text begins with lines like these, and "#" ends them. A file that was written by hand may lack
// them; of changes and saves only the first four lines are looked at.
//
//   !Changed = 2026-01-02 03:04:05.678 admin
//   !Saved = 2026-01-02 03:10:00.000 admin
//   !Version = V1.0
//   !Model = SAMPLE V1R1
//   #
//
// A .dat file is an archive with that text (qebcfg.cfg), the database made from it (config.dat)
// and more. "qebrestore.ini" in it may say how to restore it (PLT_RESTORE_INI); then the database
// is qebcfg.db.
//
// A file that is not of the expected kind, or unusable, is PLT_ERR_FILE_UNUSABLE; a missing one PLT_ERR_FILE_MISSING.
#pragma once
#include <cstdint>

#include "platform/forward.h"
#include "platform/system/clock.h"

// "restore_type" in the section "[retore type information]" of qebrestore.ini, which is spelled so.
enum PLT_RESTORE_INI : uint32_t {
    PLT_INI_NONE = 0,   // no such file
    PLT_INI_MIX = 1,    // "MIX": a database for one part, text for the other
    PLT_INI_MIXINI = 2, // "MIXINI"
    PLT_INI_TEXT = 3,   // "CFG": only the text
    PLT_INI_DB = 4,     // "DB": like a plain file
};

#pragma pack(push, 1)
// Who changed and who saved the configuration of a virtual system last, in GMT. Year 0: nobody did.
struct CFG_EXTRA_INFO {
    uint32_t uiVsId;
    QEB_SYSTIME stChange;
    char acChangeUser[256];
    QEB_SYSTIME stSave;
    char acSaveUser[256];
};
#pragma pack(pop)
static_assert(sizeof(CFG_EXTRA_INFO) == 540);

extern "C" {

// ---- Archives ---------------------------------------------------------------------------

// Unpacks a .dat file into a folder of its own and gives the paths of its text and its database.
// The caller deletes the folder in which they lie. The text's path is empty when there is none;
// the database's is always given. After a failure both are empty and nothing is left on disk. The
// type (PLT_RESTORE_INI) may be null.
uint32_t CFG_PrepareDatFileRestore(const char *szDat, char *szTextPath, char *szDbPath, uint32_t *puiIniType,
                                   CFG_LOCAL_DATA *pstLocal);
// Only the type. 0 for a file that is no archive.
uint32_t CFG_GetRestoreTypeFromIniOfDatFile(const char *szPath, uint32_t *puiIniType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetIniFromConfigDatFile(const char *szPath, uint32_t *puiIniType);

// For those who save, and tests: packs the content of a folder as a .dat file, with its text's CRC
// and the two numbers in the archive's comment.
uint32_t PLT_MakeDat(const char *szDir, const char *szDat, uint32_t uiBasePoint, uint32_t uiVerifyCode);

// ---- Numbers and versions ---------------------------------------------------------------

// The change that the file holds (its flow identifier), and the code of the database on which
// increments build: of a .dat file, or of a database file. A text has none. Both are 0 after a
// failure.
uint32_t CFG_GetVerifyInfoFromFile(const char *szPath, uint32_t *puiBasePoint, uint32_t *puiVerifyCode,
                                   CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_NextStartUpFile_GetVerifyInfo(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiBasePoint,
                                           uint32_t *puiVerifyCode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgFileCRC(const char *szPath, uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal);

// Whether a text was saved by the running software, and on the loaded data model. A file that does
// not say so does not match; the first then fails, too.
uint32_t CFG_StartFileVersionIsMatch(const char *szPath, CFG_LOCAL_DATA *pstLocal, uint32_t *puiMatch);
bool CFG_StartFileVersionIsMatchDRM(const char *szPath);

// ---- Changes and saves ------------------------------------------------------------------

// Takes a "!Changed" or "!Saved" line into the record. Any other line is success and changes
// nothing; a damaged one fails and changes nothing.
uint32_t CFG_ParseExtraInfo(const char *szLine, CFG_EXTRA_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
// The record after a commit: changed now, by the session's current user; the last save stays.
uint32_t CFG_MakeCfgExtraInfo(uint32_t uiLsId, uint32_t uiVsId, uint16_t usSessionId, uint32_t uiKind,
                              CFG_EXTRA_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
// Writes it into the running database's description, whatever virtual system the record names. One
// that shares the logical system's configuration shares its entry. PLT_ERR_ARGUMENT: no entry is free.
uint32_t CFG_SetCfgExtraInfo2RDBDes(uint32_t uiLsId, uint32_t uiVsId, const CFG_EXTRA_INFO *pstInfo, uint32_t uiSource,
                                    CFG_LOCAL_DATA *pstLocal);

// ---- Labels -----------------------------------------------------------------------------

// A line of a checkpoint file may begin with labels. For "<name>" at the start of the text: its
// length with the brackets, the name's, and the blanks behind it. Otherwise three times 0.
uint32_t DIFF_GetDiffLabelInfoEx(const char *szText, uint32_t *puiLabel, uint32_t *puiName, uint32_t *puiBlanks);

} // extern "C"
