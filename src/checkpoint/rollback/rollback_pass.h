// The passes of a rollback: the difference goes into a file, the command line replays it, and the DBMS component
// tells what still differs. The head of rollback.h draws the whole road.
#pragma once
#include "cfg.h"
#include "frame/state/domain.h"
#include "frame/state/vs_handle.h"

struct CFG_APP_TRANS_CTX;

inline constexpr char CFG_ROLLBACK_RESULT_FILE[] = "rollback-result.chk";

#pragma pack(push, 1)
// What the command line is asked to do, and in whose name.
struct CFG_CLI_EXEC_CMD {
    char szUserName[254];
    uint32_t uiVsId;
    char szCommand[32768];
    uint32_t uiReserved;    // 1
    uint32_t uiSessionKind; // 9 to reset a virtual system, else 5
    char szTerminal[12];
    CFG_TERMINAL_ADDR stAddr;
    uint32_t uiChannelId;
    uint32_t uiSessionPara;
    uint32_t uiAuthorType;
    uint32_t uiUserLevel;
    uint32_t uiUserGroupId;
    uint32_t uiLocalUserId;
    uint32_t uiFileAuthorType;
};
#pragma pack(pop)
static_assert(sizeof(CFG_CLI_EXEC_CMD) == 33095 && offsetof(CFG_CLI_EXEC_CMD, stAddr) == 33046);

extern "C" {

// Differences, by the state of the session that waits for them.
CFG_MSG_FN CFG_GetDiffRspOnRollbackDiffReady;
CFG_MSG_FN CFG_GetDiffRspOnRollbackCheckFir;
CFG_MSG_FN CFG_GetDiffRspOnRollbackCheckSec;
CFG_MSG_FN CFG_SaveCkpTerRspOnCheck; // the checkpoint after a pass

// A pass is an application transaction of the working session.
uint32_t CFG_NotifyCliRollback(CFG_WAIT_MSG_BUF *pstContext, const char *szDiffFile, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CliRollbackStart(CFG_APP_TRANS_CTX *pstTrans, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CliRollbackFinish(CFG_APP_TRANS_CTX *pstTrans, uint32_t uiRet, DMS_MSG **ppstRsp,
                               CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InitCliExecCmdForRollback(CFG_CLI_EXEC_CMD *pstCmd, uint16_t usSessionId, uint32_t uiVsId,
                                       const char *szDiffFile, CFG_LOCAL_DATA *pstLocal);

// Its end. *puiRet comes in as the pass's result; a conflict lets the pass run once more.
void CFG_CliRollbackConflictProc(CFG_ROLLBACK_HANDLE *pstHandle, DMS_MSG *pstRsp, uint32_t *puiRet,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CliRollbackFinishOnFir(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CliRollbackFinishProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
void CFG_CheckRollbackExecRslt(CFG_ROLLBACK_HANDLE *pstHandle, CFG_LOCAL_DATA *pstLocal); // did it warn?

// Texts of an answer, appended to a file of the management directory. *pusLen: what was written.
uint32_t CFG_WriteMultiCfgDiff2SpeciFile(DMS_MSG *pstRsp, const char *szName, uint16_t *pusLen, uint32_t uiVsId,
                                         CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_WriteCfgDiff2SpeciFile(const char *szText, uint16_t usLen, const char *szName, uint32_t uiVsId,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgDiffLen(DMS_MSG *pstRsp, uint16_t *pusLen, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// A partner has not answered in time. What a pass has committed stays in force, and is no failure: then only the
// rollback's checkpoint is missing. The context may be gone afterwards.
void GiveUpRollback(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
