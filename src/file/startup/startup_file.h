// The current and the next startup file of a domain: changing them, and keeping them safe from
// being written or deleted.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_ACTION_STARTUP_ENV = 0x0D186462;

struct CFG_SESSION_CB;

inline constexpr char CFG_STARTUP_SELINUX_TYPE[] = "omu_cfg_config_enforce_file_t"; // of the next startup file

#pragma pack(push, 1)
// One key of a profile file below the running directory.
struct CFG_INI_FILE_REC {
    char szFileName[255];
    char szSection[128];
    char szKey[128];
    char szValue[255];
    uint32_t uiOptype; // 1 write
};
#pragma pack(pop)
static_assert(sizeof(CFG_INI_FILE_REC) == 770 && offsetof(CFG_INI_FILE_REC, uiOptype) == 766);

// Which operation the management event log tells of.
enum CFG_MAN_EVENT : uint32_t { CFG_MAN_EVENT_RESET = 1, CFG_MAN_EVENT_SAVE = 2, CFG_MAN_EVENT_SET = 4 };

extern "C" {

// An empty name clears. The old file loses its protection unless it is still one of the two. Whoever
// gives the next one another name moves the base of the points, too, or commits are lost: a person's choice is
// ChooseNextStartupFile (point_base.h).
uint32_t CFG_UpdateCurrStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateNextStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_ProtectCurrStartupFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ProtectNextStartupFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ProtectStartupFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckInnerFileExist(uint32_t *puiExist, uint32_t uiBackup, CFG_LOCAL_DATA *pstLocal);

// A file chosen by an operator: checked, signed, recorded, and made the next startup file.
// *puiCheckRet: what the check of its integrity code found.
uint32_t CFG_UpdateDefaultStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, uint32_t *puiCheckRet,
                                      CFG_LOCAL_DATA *pstLocal);
// Clears the next startup file, and with it the current one if it is the same and the flags ask for it.
uint32_t CFG_ResetStartupFileInfo(uint32_t uiLrID, uint32_t uiVrID, uint8_t ucFlag1, uint8_t ucFlag2,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateExtraInfo2RdbOnSetStartup(uint32_t uiLrID, uint32_t uiVrID, const char *szName,
                                             CFG_LOCAL_DATA *pstLocal);

CFG_ACTION_FN CFG_OnActionIniFileProc;
CFG_ACTION_FN CFG_OnActionUpdateCurStartupEnv;

uint32_t CFG_ReportManEventLog(uint16_t usSessionId, uint32_t uiOperation, uint32_t uiCode, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// As CFG_UpdateDefaultStartupFile. bSaved: what runs has just been saved into the file.
uint32_t SetNextStartupFile(uint32_t uiLrID, uint32_t uiVrID, const char *szName, bool bSaved, uint32_t &uiCheckRet,
                            CFG_LOCAL_DATA *pstLocal);
