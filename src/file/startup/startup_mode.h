// How the last start restored the configuration, and how the next one would: from a database
// or from text. The answer tries out what the start itself would use.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_CLASS_STARTUP_MODE = 0x08152065;

enum CFG_MASTER_MODE : uint32_t {
    CFG_MASTER_MODE_DATABASE = 0,
    CFG_MASTER_MODE_TEXT = 1,
    CFG_MASTER_MODE_NONE = 2, // nothing usable
    CFG_MASTER_MODE_UNKNOWN = 3,
};
enum CFG_MODE_QUERY : uint32_t {
    CFG_MODE_QUERY_LAST = 0,
    CFG_MODE_QUERY_NEXT = 1,
    CFG_MODE_QUERY_NEXT_PRE_DB = 2, // with the pre-configuration database
};

#pragma pack(push, 1)
struct CFG_STARTUP_MODE_DISP_REC {
    uint32_t enMasterMode;
    uint32_t enSecondMode; // always CFG_MASTER_MODE_UNKNOWN
    char szVersion[256];
    uint8_t ucReserved;
};
#pragma pack(pop)
static_assert(sizeof(CFG_STARTUP_MODE_DISP_REC) == 265);

// Why a candidate was refused.
inline constexpr uint32_t CFG_MODE_VERSION_DIFFERS = 1;
inline constexpr uint32_t CFG_MODE_DB_REFUSED = 2;
inline constexpr uint32_t CFG_MODE_DB_BROKEN = 3;
inline constexpr uint32_t CFG_MODE_DAT_REFUSED = 4;
inline constexpr uint32_t CFG_MODE_DAT_VERSION_DIFFERS = 5;
inline constexpr uint32_t CFG_MODE_DAT_BROKEN = 6;
inline constexpr uint32_t CFG_MODE_NO_CANDIDATE = 0xFFFFFFFF;

extern "C" {

CFG_MSG_FN CFG_QueryStartupMode;

uint32_t CFG_GetStartupModeLast(uint32_t *puiMode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetStartupModeNext(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_STARTUP_MODE_DISP_REC *pstRec,
                                uint32_t uiQueryType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartupModeGet(DMS_MSG *pstReq, CFG_STARTUP_MODE_DISP_REC *pstRec, uint32_t uiQueryType,
                            CFG_LOCAL_DATA *pstLocal);

// The candidates in their order: the translated database, the saved one, the one in a .dat
// file, text. 0: usable, and the mode is set. The paths stay as they are.
uint32_t CFG_Cfg2DbStartupModeCheck(CFG_STARTUP_MODE_DISP_REC *pstRec, uint16_t usSessionId, const char *szMainPath,
                                    const char *szBackupPath, uint32_t uiQueryType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RelDbStartupModeCheck(CFG_STARTUP_MODE_DISP_REC *pstRec, uint16_t usSessionId, const char *szMainPath,
                                   const char *szBackupPath, uint32_t uiQueryType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DbStartupModeCheck(CFG_STARTUP_MODE_DISP_REC *pstRec, uint16_t usSessionId, const char *szMainPath,
                                const char *szBackupPath, uint32_t uiQueryType, const char *szDbPath,
                                uint32_t uiTranslated, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartupFromRelDbCheck(CFG_STARTUP_MODE_DISP_REC *pstRec, const char *szMainPath, const char *szBackupPath,
                                   const char *szDbPath, uint32_t uiQueryType, uint32_t uiTranslated,
                                   CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartupFromDatCheck(CFG_STARTUP_MODE_DISP_REC *pstRec, const char *szMainPath, const char *szBackupPath,
                                 uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartupFromDatDbCheck(CFG_STARTUP_MODE_DISP_REC *pstRec, const char *szDbPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartupFromDatCfgCheck(CFG_STARTUP_MODE_DISP_REC *pstRec, const char *szTextPath,
                                    CFG_LOCAL_DATA *pstLocal);
void CFG_StartupFromCfgCheck(CFG_STARTUP_MODE_DISP_REC *pstRec);

bool CFG_IsVersionSame(const char *szVersion, const char *szDbPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreFromDbCheck(const char *szDbPath, CFG_LOCAL_DATA *pstLocal); // a trial

// The backup area.
bool CFG_CanUseBakStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szMainPath, const char *szBackupPath,
                              CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCheckBackupPath(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeBakStartupFullPathForStartModeCheck(uint32_t uiLrID, uint32_t uiVrID, const char *szName, char *szPath,
                                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetPreDbFileName(char *szPath, uint32_t uiSize);
uint32_t CFG_RestoreIfBakAreaRelDbNotExist(CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_SetRollBackFlag(CFG_LOCAL_DATA *pstLocal); // tells the board that it has fallen back

} // extern "C"
