// The board: its folder, its settings, its product, and the services around it.
//
// A board is one folder, named by PLT_BOARD, and keeps everything in it. Two boards on one
// machine never meet, and a test is a fresh folder that is deleted afterwards. In it are
// board.ini with the settings, "mnt", "usr/local/omu" and "opt/qebsys" for the component's fixed
// paths, and "qebv8/os/run", the running system, with "qebv8/os/runbak", its backup area.
#pragma once
#include <cstdint>

#include "platform/forward.h"
#include "platform/system/bounded.h"

struct QEB_HARD_INFO {
    uint16_t usChassisId, usBoardId;
};
struct RPM_VER_INFO {
    char szVersion[256];
};

// The numbered values of QEB_GetEnvValue.
enum PLT_ENV : uint32_t {
    PLT_ENV_LOCATION = 0, // the number of the board
    PLT_ENV_BASE_DB = 2,  // the applications' base information; 0xFFFFFFFF while none is open
    PLT_ENV_SLOT = 3,     // as the location unless set
    PLT_ENV_LOGICAL_SYSTEM = 5,
    PLT_ENV_VIRTUAL_SYSTEM = 6,
    PLT_ENV_RACK = 9,
    PLT_ENV_SHELF = 10,
    PLT_ENV_LS_MODE = 12,
};

extern "C" {

// Opens a board's folder, makes what is missing in it and reads its settings; -1 on failure, also
// for a path of more than 44 characters: full paths are kept in fields of 128 bytes. Null stands
// for PLT_BOARD, or "/tmp/qb1" without it. Whoever needs the folder earlier opens it that way.
int PLT_BoardOpen(const char *szFolder);
// The board's own number, which values 0 and 3 have unless the settings say otherwise; 1 at first.
void PLT_BoardNumber(uint32_t uiNumber);
// Empties the temporary folder, as a restart of the board does and one of the process does not.
void PLT_BoardReboot(void);

// Where a path of the component lies on this machine: fixed ones ("/mnt/...", "/usr/local/omu/...",
// "/opt/qebsys/...") in the board's folder, "$DATA:" in run/data, relative ones in run, all others
// as they are. Functions that take a path do this themselves; everybody else must, before an open.
// -1 and an empty text when it does not fit.
int PLT_RealPath(const char *szPath, char *szOut, uint32_t uiSize);

// Change a setting. All are kept in board.ini but the database's identifier (2), which ends with
// the process.
void PLT_EnvSet(uint32_t uiId, uint32_t uiValue);
void PLT_PdtSet(uint32_t uiItem, const char *szValue);
void PLT_SysSet(const char *szSection, const char *szKey, const char *szValue);
// A number of board.ini; the default when it is not set.
uint32_t PLT_SysNumber(const char *szSection, const char *szKey, uint32_t uiDefault);

// A number that is no PLT_ENV gives PLT_ERR_ARGUMENT and the value 0.
uint32_t QEB_GetEnvValue(uint32_t uiId, uint32_t *puiValue);

// Texts that the product keeps: current (0x80000005) and next (0x80000006) startup file, current
// (0x80000009) and next (0x8000000A) adaptation file. The next startup file is PLT_ERR_NOT_FOUND until
// somebody sets it, and it should stay so: a product that names one decides what the board starts
// from, and an empty name means the default configuration.
uint32_t QEB_GetInfoFromPdt(uint32_t uiItem, char *szValue, uint32_t uiSize);
uint32_t QEB_SetInfoToPdt(uint32_t uiItem, const char *szValue);

// Full path of "run": without a "/" at the end, with one, without one.
uint32_t QEB_GetCommonRootPath(char *szPath, uint32_t uiSize);
uint32_t QEB_GetSysWorkPath(char *szPath, uint32_t uiSize);
uint32_t QEB_GetProcessCurrentPath(char *szPath, uint32_t uiSize);

uint32_t QEB_GetHard_Info(QEB_HARD_INFO *pstInfo);
uint32_t QEB_GetStartupType(uint32_t *puiType); // [sys] startup_type; 0: fast, with the file "baseinfo"
uint32_t CMF_IsSmallSysStartUp(void);           // [sys] small_system
uint8_t CMF_YosAdaptCkpSavePolicy(uint8_t ucPolicy);
// [sys] product_name; without one PLT_ERR_NOT_FOUND, and every image is accepted.
uint32_t CMF_GetProductFullNameFromSpecialFile(char *szName, uint32_t uiSize);
uint32_t CMF_GetOsNodeShowNameByID(uint32_t uiDbId, uint32_t uiOsNodeId, char *szName, uint32_t uiSize);
bool DMF_IsCfgTransMode(void); // the environment says PLT_CFG_TRANS=1
uint32_t SMP_LoadUserDefDataResFile(const char *szPath, uint32_t uiCid, uint32_t uiLanguage);

// The board's driver "pdtif". Its one command marks this start as a rollback ([sys] rollback).
int32_t bsp_open(const char *szDevice);
int32_t bsp_control(int32_t iFd, uint32_t uiCmd, void *pvBuf);
int32_t bsp_close(int32_t iFd);

uint32_t QEB_HandleDBStartFailed(const char *szPath);
// Flushes all files and resets the board. Returns only when a test has hooked the reset.
uint32_t QEB_RebootOS(uint32_t uiReason, const CMF_DATETIME *pstTime);
uint32_t QEB_RegDeadloopInfoHook(uint32_t uiCid, uint32_t (*pfnHook)(void));
void PLT_FireDeadloop(void); // calls the hook
// The processing of a received file: uint32_t (*)(const char *szReceived, const char *szTarget,
// const char *szDir), or null, the normal case.
void *CMF_GetEfficientSaveProcFunc(uint32_t uiKind);
void PLT_SetEfficientSaveProc(void *pvFunc);

// Lines in the log. QEB_Assert reports and returns: the caller goes on with a failure.
void QEB_Assert(const char *szText, const char *szFile, uint32_t uiLine);
void QEB_syslog(uint32_t uiLevel, const char *szFormat, ...) PLT_PRINTF(2, 3);
uint32_t QEB_MaintainLog(uint32_t uiCid, uint32_t uiLogId, const char *szFormat, ...) PLT_PRINTF(3, 4);
// Debug lines also go to this file, until the call with null. Whoever writes a debug line hands
// it to PLT_DebugCopy.
uint32_t CMF_Dup2File(const char *szPath);
void PLT_DebugCopy(const char *szText);

// The upgrade service: section [rpm] of the settings.
bool RPM_IsOnIssuStat(void);                    // issu
bool RPM_IsStartupSuccess(void);                // started
uint32_t RPM_GetUpgradeFlag(uint32_t *puiFlag); // upgrade_flag; 1, 2: an upgrade took place
// Versions have at most 255 characters. Mind the order of the arguments.
uint32_t RPM_GetLastRpgVersion(char *szVersion, uint32_t uiSize);
uint32_t RPM_GetCurVersionStr(uint32_t uiSize, char *szVersion);
uint32_t RPM_GetCurVerInfo(RPM_VER_INFO *pstInfo);
const char *RPM_GetQebVersion(void); // valid until this thread asks again
uint32_t RPM_GetRetCode(const DMS_MSG *pstMsg);

uint32_t LOC_GetLocationID(void);
uint32_t LOC_GetScriptClassID(void); // class of a pending script upgrade; 0: none
// The location's summary record of a class: what a test has put there, else zeros.
uint32_t LOC_GetSumDom(uint32_t uiClassId, void *pvRecord, uint32_t uiLen);
void PLT_SetSumDom(uint32_t uiClassId, const void *pvRecord, uint32_t uiLen);

// ---- What a product may add. The layer has none of these functions, and some change the
// component's behaviour by being there at all: test the address before a call. A test that
// wants one defines it in its own program.
#define PLT_OPTIONAL __attribute__((weak))

PLT_OPTIONAL uint32_t QEB_IsNps(void); // 1: a network-function process
PLT_OPTIONAL uint32_t QEB_GetCurrentVnfcId(void);
PLT_OPTIONAL uint32_t QEB_GetCurrentVnfcType(void);
PLT_OPTIONAL uint32_t QEB_GetConfigRestorePolicy(const char *szPdtPrivInfo, uint32_t *puiPolicy);
PLT_OPTIONAL uint32_t QEB_GetCfgRestoreMode(uint32_t *puiMode); // 0 to 5
// Writes the default configuration into an existing empty file.
PLT_OPTIONAL uint32_t QEB_PrepareDefaultCfg(const char *szPath, uint32_t uiFlag);
// 1: reboot. May name another file to try, of at most 127 characters.
PLT_OPTIONAL uint32_t QEB_IsRebootOnDBResoreError(const char *szFailed, char *szNewPath, uint32_t uiRet,
                                                  CFG_LOCAL_DATA *pstLocal);
PLT_OPTIONAL uint32_t QEB_IsSystemRestoreFromBackupFile(void);         // 1: start from the backup copy
PLT_OPTIONAL uint32_t QEB_BackupPathIsIgnoreError(const char *szPath); // 1: don't check the backup area
PLT_OPTIONAL uint32_t QEB_PdtGetInfo(uint32_t uiItem, char *szValue, uint32_t *puiLen);     // 12: full name
PLT_OPTIONAL uint32_t QEB_PdtDoAction(uint32_t uiKind, const char *szText, uint32_t uiLen); // shows progress
PLT_OPTIONAL uint32_t QEB_GetPdtSysInfoByVsLs(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiItem, char *szValue,
                                              uint32_t uiSize);
PLT_OPTIONAL uint32_t QEB_GetUVPath(char *szPath, uint32_t uiSize); // folder of "base_config_uv.dat"
PLT_OPTIONAL uint32_t PDT_GetLockSaveCfgFlag(void);                 // not 0: an upgrade forbids saves

} // extern "C"

// A value of the environment; 0 for one that is not set.
inline uint32_t EnvValue(uint32_t uiId)
{
    uint32_t uiValue = 0;
    QEB_GetEnvValue(uiId, &uiValue);
    return uiValue;
}

inline uint32_t OwnLogicalSystem()
{
    return EnvValue(PLT_ENV_LOGICAL_SYSTEM);
}
