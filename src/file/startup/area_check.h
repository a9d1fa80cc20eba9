// The next startup file and the next product adaptation file exist in the main and in the
// backup area. Once a day both copies are checked, and a bad one is replaced by the good one.
#pragma once
#include "cfg.h"

enum CFG_AREA_FILE_KIND : uint32_t {
    CFG_AREA_FILE_DEFAULT = 0,
    CFG_AREA_FILE_STARTUP = 1,
    CFG_AREA_FILE_NEXT_CFG = 2, // this and the next one are checked
    CFG_AREA_FILE_NEXT_PAF = 3,
    CFG_AREA_FILE_INVALID = 4,
};
enum CFG_AREA_COPY : uint32_t { CFG_AREA_COPY_TO_BACKUP = 0, CFG_AREA_COPY_TO_MAIN = 1 };

struct CFG_AREA_CHECK {
    uint32_t uiLrID;
    uint32_t uiVrID;
    char szMainPath[256];
    char szBackupPath[256];
    uint32_t uiCopy; // CFG_AREA_COPY
    uint32_t uiKind;
};

extern "C" {

extern const char *const g_fileTypeMode[5]; // names of the kinds

uint32_t CFG_DetectMasterAndBackupFileVerify(CFG_LOCAL_DATA *pstLocal); // at every long-time tick

// CFG_ERR_SYSTEM_BUSY while a save runs: to be tried again.
uint32_t CFG_ExecMasterAndBackupCfgFileVerify(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ExecMasterAndBackupCfgFileVerifyByVs(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ExecMasterAndBackupPafFileVerify(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ExecMasterAndBackupVerify(uint32_t uiLrID, uint32_t uiVrID, const char *szName, uint32_t uiKind,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t ExecMasterAndBackupAction(CFG_AREA_CHECK *pstCheck, uint32_t uiMainValid, uint32_t uiBackupValid,
                                   uint32_t uiBackupPresent, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SynStartup2PeerHomeByFailTry(const CFG_AREA_CHECK *pstCheck, CFG_LOCAL_DATA *pstLocal);

// Whether the file exists; *puiValid whether it is sound. An unknown kind leaves *puiValid alone.
bool CFG_CheckStartupIntegrity(uint32_t uiKind, const char *szName, const char *szPath, uint32_t *puiValid,
                               CFG_LOCAL_DATA *pstLocal);
bool CFG_CheckStartupIntegrityByCfgFile(const char *szName, const char *szPath, CFG_LOCAL_DATA *pstLocal);
bool CFG_CheckStartupIntegrityByPafFile(const char *szName, const char *szPath, CFG_LOCAL_DATA *pstLocal);

// What a tester wants to be seen in place of the truth.
void CFG_MockStartupIntegrity(uint32_t uiKind, uint32_t uiBackup, uint32_t *puiValid, CFG_LOCAL_DATA *pstLocal);
void CFG_MockStartupIntegrityByCfg(uint32_t uiBackup, uint32_t *puiValid, CFG_LOCAL_DATA *pstLocal);
void CFG_MockStartupIntegrityByPaf(uint32_t uiBackup, uint32_t *puiValid, CFG_LOCAL_DATA *pstLocal);
void CFG_MockBackupPathExit(uint32_t *puiPresent, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
