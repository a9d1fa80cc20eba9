// A board may start with nothing but the configuration of its management network (DCN). In the
// protected mode it stays so for two hours and reminds of it with an alarm.
#pragma once
#include "cfg.h"

// DcnStartupMode of the local data.
enum CFG_DCN_MODE : uint8_t {
    CFG_DCN_NORMAL = 0,
    CFG_DCN_PROTECT = 1,
    CFG_DCN_DELETE = 2, // the rest is given up with the next save
    CFG_DCN_NULL = 3,   // the startup files are deleted, too
    CFG_DCN_UV_UPDATE = 5,
};

inline constexpr char CFG_DCN_MARK[] = "!Dcn configuration\r\n"; // in the head of a text that has nothing else
inline constexpr uint32_t CFG_DCN_PROTECT_SECONDS = 7200;
inline constexpr uint16_t CFG_TBL_NON_DCN_CLASS = 4057; // class identifiers
inline constexpr uint32_t CFG_CLASS_DCN_MODE = 0x0815212D;

#pragma pack(push, 1)
struct CFG_DCN_MODE_REC {
    uint8_t ucMode;
    uint32_t uiSecondsLeft; // of the protection; else 0
};
#pragma pack(pop)
static_assert(sizeof(CFG_DCN_MODE_REC) == 5);

extern "C" {

uint32_t QEB_GetDCNRestoreMode(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal); // CFG_DCN_MODE

uint32_t CFG_PrepareDcnStartup(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal); // before the restore
uint32_t CFG_DeleteNonDcnTableProc(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ExecDcnStartup(CFG_LOCAL_DATA *pstLocal); // when the board's role is known
uint32_t CFG_LoadOrgBaseRdb(const char *szDbName, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsDcnConfiguration(const char *szPath, CFG_LOCAL_DATA *pstLocal);

// The protection, and the reminders during it.
uint32_t CFG_StartDcnProtectTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopDcnProtectTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestartDcnProtectTimer(uint32_t uiSeconds, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestartDcnProtect(CFG_LOCAL_DATA *pstLocal); // this board has become active
uint32_t CFG_StartDcnProtectEventTimer(CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_DcnProtectTimeout;
CFG_TIMEOUT_FN CFG_DcnProtectEventTimeout;

CFG_MSG_FN CFG_QueryDcnStartupMode;

} // extern "C"

// The board runs with less than its files have, so no commit can build on them before a save. Where the rest
// is to come back, none is allowed.
bool HasOnlyManagementNetwork(const CFG_LOCAL_DATA *pstLocal);
// The next start brings the rest back. A checkpoint of now would be a way to lose it: none is kept, whoever asks for
// one.
bool RunsProtected(const CFG_LOCAL_DATA *pstLocal);
