// Which files a save writes, under which temporary names, and how they get into place.
#pragma once
#include "cfg.h"
#include "file/save/save.h"

// The comment of a saved .dat archive: "#DatFileCrc:%08x, BasePoint:%08x, VerifyCode:%08x", and
// ", FileFormat:CFG2DB" when the configuration was translated.
inline constexpr uint32_t CFG_ZIP_COMMENT_SIZE = 89;
inline constexpr char CFG_COMMENT_CRC[] = "#DatFileCrc:"; // always the first; a comma ends its value
inline constexpr char CFG_COMMENT_BASE_POINT[] = "BasePoint:";
inline constexpr char CFG_COMMENT_VERIFY_CODE[] = "VerifyCode:";
inline constexpr char CFG_COMMENT_FORMAT[] = "FileFormat:";
struct CFG_STARTUP_ZIP_COMMENT {
    char szText[CFG_ZIP_COMMENT_SIZE];
};

extern "C" {

// Fill the save's context, in this order.
uint32_t CFG_SetSaveContextVrID(uint32_t uiLrID, CFG_SAVE_CONTEXT *pstSave, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
void CFG_SetSaveContextObject(CFG_SAVE_CONTEXT *pstSave, const char *szFileName, CFG_LOCAL_DATA *pstLocal);
void CFG_SetSaveContextInnerfile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetSaveContextFileNameAndPath(CFG_SAVE_CONTEXT *pstSave, const char *szFileName, CFG_LOCAL_DATA *pstLocal);

// Whether every temporary file that the save names exists.
bool CFG_IsTempConfigFileExist(const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);

void CFG_UpdateFileComment(CFG_STARTUP_ZIP_COMMENT *pstComment, const CFG_SAVE_CONTEXT *pstSave, uint32_t uiBasePoint,
                           uint32_t uiVerifyCode);

// Move the temporary files onto their names. They run on the save's thread, too.
uint32_t CFG_RenameTempSaveFile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RenameTempDeviceSysFile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
void CFG_TransferMoveFileRobustResult(uint32_t *puiRet, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
void CFG_ClearSaveTmpDir(const CFG_SAVE_CONTEXT *pstSave);

} // extern "C"

// Puts the configuration in place: the text, or for a .dat file an archive of all that the save's
// directory holds.
uint32_t PlaceSavedFile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
// The backup area follows the next startup files that the save has replaced.
void RefreshCopiesAfterSave(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal);
