// What the next start is told by the startup profile (data/qebfile.ini) and around it. Names of
// startup files and the modes themselves are read and set in platform/system/startup.h.
//
// The profile has a section for each virtual system with a configuration of its own. Virtual
// system 0 shares the one of the whole board.
#pragma once
#include <cstdint>

#include "platform/forward.h"

// A virtual system, as CFG_GetAllVrRecByModeFromMirrorTbl lists it.
struct CFG_VR_MIRROR_REC {
    uint32_t uiVsId;
    char acName[32];
    uint32_t uiMode, uiLsId, uiState;
};
static_assert(sizeof(CFG_VR_MIRROR_REC) == 48);

extern "C" {

// ---- Modes and policy -------------------------------------------------------------------

// The end of a restore: the mode that was asked for becomes the current one, and what happened
// ("data", "cfg" or "mini-system") is noted.
uint32_t CFG_UpdateStartupMode(const CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
// Copies the profile to the backup area; without one there is nothing to do.
uint32_t CFG_RefreshStartupModeInfo(CFG_LOCAL_DATA *pstLocal);
// "normal", also when it was never set, or "rollback": go back when the start replays text. Kept
// over restarts. Room for 128 bytes.
uint32_t CFG_GetCfgStartupPolicy(char *szPolicy, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetCfgStartupPolicy(const char *szPolicy, CFG_LOCAL_DATA *pstLocal);

// ---- Startup files ----------------------------------------------------------------------

// The name under which a domain is saved that has no startup file yet; never null or empty. Valid
// until this thread asks again.
const char *CFG_DefStartupNameGet(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetNextStartupFileInner(uint32_t uiArea, uint32_t uiLsId, uint32_t uiVsId, char *szName,
                                     CFG_LOCAL_DATA *pstLocal);
// By its name; PLT_ERR_FILE_MISSING when there is no next startup file.
uint32_t CFG_NextStartupFileIsDat(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiIsDat, CFG_LOCAL_DATA *pstLocal);
// The next start replays text, for want of a database in the startup file.
bool CFG_IsBuildrunType_NextStartupFile(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetCurrStartupToQebfileIni(uint32_t uiLsId, uint32_t uiVsId, const char *szName, CFG_LOCAL_DATA *pstLocal);
// Tells the product which file the board was started from.
uint32_t CFG_SetCurrentStartupEnv(uint32_t uiOsNodeId, CFG_LOCAL_DATA *pstLocal);
// The file that the backup of an in-service upgrade names (kind 2: the adaptation file), at most
// 127 characters; PLT_ERR_FILE_MISSING when there is none.
uint32_t CFG_GetStartupFileFromIssuBakAnchor(uint32_t uiKind, char *szName, CFG_LOCAL_DATA *pstLocal);
// Whether the main and the backup area have a default configuration for the start.
void CFG_IsStartupDefCfgExist(uint32_t *puiMain, uint32_t *puiBackup, CFG_LOCAL_DATA *pstLocal);

// Brings back what an interrupted copy left as "<path>.cpbak", when the file itself is missing.
uint32_t CFG_GetFileBack(const char *szPath, uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal);
// Reports in the log when the file is not the one whose CRC the profile has. Always 0.
uint32_t CFG_CheckStartupNameCrcProc(uint32_t uiLsId, uint32_t uiVsId, const char *szPath, CFG_LOCAL_DATA *pstLocal);
// Lifts the write protection of the current and the next startup file.
uint32_t CFG_VsStartupFileUndoProtect(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);

// ---- Virtual systems in the profile -----------------------------------------------------

// Makes the section, or renews the name in it; startup files named there stay. When all is right
// nothing is written.
uint32_t CFG_NewVsStartupKey(uint32_t uiVsId, const char *szVsName, CFG_LOCAL_DATA *pstLocal);
// The name that the section has; PLT_ERR_NOT_FOUND: there is none.
uint32_t CFG_GetVsStartupName(uint32_t uiVsId, char *szVsName, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
// The first virtual system behind that one that has a section; PLT_ERR_NOT_FOUND: there is none.
uint32_t CFG_GetNextVsStartupKey(uint32_t uiVsId, uint32_t *puiNextVsId, CFG_LOCAL_DATA *pstLocal);
// Before the section is made. One that waits for its choice may have the number or the name. It steps aside: its
// section and the folders of its files and checkpoints get another number. uiWaits is the number of the section that is
// to be the virtual system's: one that has stepped aside, or its own, if there is one; 0: it is new, and has nothing of
// an earlier one.
uint32_t CFG_MakeRoomForVs(uint32_t uiVsId, const char *szVsName, uint32_t uiWaits, CFG_LOCAL_DATA *pstLocal);
// When the one with that number has stepped aside, as PLT_WallMs. 0: it has not, or it is not known.
uint64_t CFG_VsAsideSince(uint32_t uiVsId);
// A power cut in the midst of that leaves folders for which there is no section. They go back.
uint32_t CFG_EndMovesOfVs(CFG_LOCAL_DATA *pstLocal);
// Removes the section, if there is one. Never that of the whole board: PLT_ERR_ARGUMENT.
uint32_t CFG_DeleteVsStartupKey(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
// Removes the sections of all virtual systems that are not in the list.
uint32_t CFG_FilterVsFromQebfile(const uint32_t *puiVsId, uint32_t uiNum, CFG_LOCAL_DATA *pstLocal);
// The virtual systems of that mode in the running database; PLT_ERR_NOT_FOUND for none.
uint32_t CFG_GetAllVrRecByModeFromMirrorTbl(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiVsMode, uint32_t *puiNum,
                                            CFG_VR_MIRROR_REC **ppstRec, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
