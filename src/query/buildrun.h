// Configuration as text for agents ("build-run"): start, next part, end. The query type
// chooses the source; the wait queue of the domain keeps the transaction's context.
#pragma once
#include "cfg.h"

// The query types, at offset 180 of a start request.
enum CFG_BUILDRUN_TYPE : uint32_t {
    CFG_BUILDRUN_RUNNING = 1, // 1, 2, 4, 5 and 6: an ECM reads the database by itself
    CFG_BUILDRUN_UNCOMMITTED = 3,
    CFG_BUILDRUN_NEXT_STARTUP = 11,
    CFG_BUILDRUN_INCR_SYNC = 13,
    CFG_BUILDRUN_FILE = 16,
    CFG_BUILDRUN_CURR_STARTUP = 20,
    CFG_BUILDRUN_SPECIFIC_SYNC = 23,
};

inline constexpr uint16_t CFG_BUILDRUN_OPER_DATABASE = 96; // wants a database, whatever the file is
inline constexpr uint16_t CFG_BLOCK_TEXT_END = 56;         // behind the text of an answer

// Beyond the end of the message they read as 0, which is no operation and no query type.
uint16_t BuildrunOperationOf(const DMS_MSG *pstMsg);
uint8_t BuildrunTypeOf(const DMS_MSG *pstReq);

// The session's commit is under way. Until it is over, the list of what the session changes is the applications'.
bool IsCommitting(uint16_t usSessionId);

// Whether the operation, which is the type of the first block, asks an ECM for a script's text.
bool IsBuildrunScript(uint16_t usOperation);

extern "C" {

// Gives up the source when the agent has all of it or wants no more, and answers.
typedef uint32_t CFG_BUILDRUN_OVER_FN(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

struct CFG_BUILDRUN_PROC_ROW {
    uint32_t uiQueryType;
    uint32_t uiSpare;
    CFG_MSG_HANDLER pfnReady; // prepares the source and answers
    CFG_BUILDRUN_OVER_FN *pfnOver;
};
static_assert(sizeof(CFG_BUILDRUN_PROC_ROW) == 24);
extern const CFG_BUILDRUN_PROC_ROW g_astBuildrunProcFuncTbl[11];

// Outputs may be null, and stay as they were for an unknown type.
void CFG_GetBuildrunProcFunc(uint32_t uiQueryType, CFG_MSG_HANDLER *ppfnReady, CFG_BUILDRUN_OVER_FN **ppfnOver);

// Running and saved configuration: message types 0x1e and 0x2e.
CFG_MSG_FN CFG_BuildRunOrgReqOnNormal;
CFG_MSG_FN CFG_BuildRunMidReqOnNormal;
CFG_MSG_FN CFG_BuildRunMidRspOnNormal;
CFG_MSG_FN CFG_BuildRunTerRspOnNormal;
CFG_MSG_FN CFG_BuildRunOrgReqOnFailOver;
CFG_MSG_FN CFG_BuildRunMidReqOnFailOver;
CFG_MSG_FN CFG_BuildRunMidRspOnFailOver;
CFG_MSG_FN CFG_BuildRunTerRspOnFailOver;
CFG_MSG_FN CFG_QueryStartupConfigOrgReqOnNormal;
CFG_MSG_FN CFG_QueryStartupConfigMidReqOnNormal;
CFG_MSG_FN CFG_QueryStartupConfigMidRspOnNormal;
CFG_MSG_FN CFG_QueryStartupConfigTerRspOnNormal;
CFG_MSG_FN CFG_QueryStartupConfigOrgReqOnFailOver;
CFG_MSG_FN CFG_QueryStartupConfigMidReqOnFailOver;
CFG_MSG_FN CFG_QueryStartupConfigMidRspOnFailOver;
CFG_MSG_FN CFG_QueryStartupConfigTerRspOnFailOver;

// Uncommitted configuration (0x20) and differences (0x2c): only the requests; the text is
// fetched with 0x1e.
CFG_MSG_FN CFG_QueryUncommitedConfigOrgReqOnNormal;
CFG_MSG_FN CFG_QueryUncommitedConfigOrgReqOnFailOver;
CFG_MSG_FN CFG_SynCfgDiffConfigOrgReqOnNormal;
CFG_MSG_FN CFG_SynCfgDiffConfigOrgReqOnFailOver;

// The steps, chosen by the request's operation type.
CFG_MSG_FN CFG_StartBuildRun;
CFG_MSG_FN CFG_ProcessBuildRun;
CFG_MSG_FN CFG_EndBuildRun;
CFG_MSG_FN CFG_ProcessBuildRunScript;

uint32_t CFG_CreateBuildrunConfigRsp(const DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal,
                                     DMS_MSG **ppstRsp);

CFG_MSG_FN CFG_QueryDbConfigReady;
CFG_BUILDRUN_OVER_FN CFG_QueryDbConfigOver;
CFG_MSG_FN CFG_QueryUnCommitedConfigReady;
CFG_BUILDRUN_OVER_FN CFG_QueryUnCommitedConfigOver;

// Notes in the diagnosis log that checkpoints need aging, when a difference query failed for it.
void CFG_PrintAgingChkPointInfo(uint32_t uiVrID, uint32_t uiQueryType, uint32_t uiRet);

} // extern "C"
