// Who changed and who saved a configuration, and when: read from configuration files, kept in
// the description of the running database (CFG_EXTRA_INFO).
#pragma once
#include "cfg.h"
#include "file/save/save.h"

inline constexpr uint32_t CFG_CLASS_FILE_EXTRA_INFO = 0x08152136;

// Where the information in the description comes from.
enum CFG_EXTRA_SOURCE : uint32_t {
    CFG_EXTRA_FROM_FILE = 1,
    CFG_EXTRA_FROM_COMMIT = 2,
    CFG_EXTRA_CLEARED = 3, // there is no next startup file
};

#pragma pack(push, 1)
struct CFG_EXTRA_DISP_REC {
    uint32_t uiVrId;
    CFG_REC_TIME stChangeTime;
    char szChangeUser[254];
    CFG_REC_TIME stSaveTime;
    char szSaveUser[254];
};
#pragma pack(pop)
static_assert(sizeof(CFG_EXTRA_DISP_REC) == 526 && offsetof(CFG_EXTRA_DISP_REC, stSaveTime) == 265);

extern "C" {

// By the kind of the file. The record is cleared first; a save year of 0 means that the file
// has no such lines.
uint32_t CFG_GetExtraInfoFromConfigurationFile(const char *szPath, CFG_EXTRA_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetExtraInfoFromCfgFile(const char *szPath, CFG_EXTRA_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetExtraInfoFromZipFile(const char *szPath, CFG_EXTRA_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetExtraInfoFromDatFile(const char *szPath, CFG_EXTRA_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);

// After a save: information and check sums of what was written. The context holds the CFG_SAVE_CONTEXT.
uint32_t CFG_SetSaveExtraInfo2Rdb(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateFileSaveInfo2RDb(CFG_SAVE_CONTEXT *pstSave, uint32_t uiReserved, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateFileCRC2RDb(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);

// A new code that ties configuration points to their database; uiClear 1: none fits any more.
uint32_t CFG_UpdateDBDiffVerifyCode(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiClear, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RDB_GetMagicCode(void); // random, never 0

// After a commit.
uint32_t CFG_SetCommitExtraInfo2Rdb(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateExtraInfoToMngFile(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

CFG_MSG_FN CFG_QueryFileExtraInfo;

} // extern "C"
