// Actions that choose, clear or delete startup files.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_CLASS_CLEAR_STARTUP = 0x0D784118;
inline constexpr uint32_t CFG_ACTION_FILE_CONTEXT = 0x08156004;
inline constexpr uint32_t CFG_ACTION_START_INFO = 0x08156204;

#pragma pack(push, 1)
struct CFG_SELINUX_CON_REC {
    char szSetFile[256];
    char szRestoreFile[256];
    char szSetContext[128];
    uint32_t uiRestoreFlags;
};
struct CFG_CLEAR_STARTUP_REC {
    uint16_t usReserved;
    uint32_t uiClear; // 1
    uint8_t aucReserved[33];
};
#pragma pack(pop)
static_assert(sizeof(CFG_SELINUX_CON_REC) == 644 && sizeof(CFG_CLEAR_STARTUP_REC) == 39);

extern "C" {

CFG_ACTION_FN CFG_ActionSetDefaultStartupProc; // the name must be that of a startup file, without folders
CFG_ACTION_FN CFG_ActionResetStartupProc;
CFG_ACTION_FN CFG_ActionSetSelinuxConProc;
CFG_ACTION_FN CFG_ActionStartInfoProc;

// An agent deletes a configuration file.
CFG_MSG_FN CFG_DeleteStartupOrgReqOnNormal;
CFG_MSG_FN CFG_DeleteStartupOrgReqOnFailOver;
uint32_t CFG_CreateDeleteStartupRsp(const DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// The session on whose behalf the startup file is set: the request's, or that of a running
// recovery.
uint16_t CFG_GetOrgSessionId(const DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_DeleteSecUpgradeFile(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ResetMiniSystemStartupMode(CFG_LOCAL_DATA *pstLocal);
void CFG_ResetStartupFinishProc(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
void CFG_LogResetConfigFail(const char *szText, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsDiskLow4SyncQebcfg2PeerHome(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Whether a request that is to be answered at the end of long work still waits for it.
bool IsStillQueued(const CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
