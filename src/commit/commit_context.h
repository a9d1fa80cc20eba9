// The context of one commit, and the requests that a commit sends to its peers.
#pragma once
#include "commit/edit/edit_response.h"
#include "frame/queue/message_context.h"

struct CFG_COMMIT_TIME_REC;
struct CFG_COMMIT_CDB_BAK_CB;

// What a commit does: the high four bits of the commit information's first byte.
enum CFG_COMMIT_KIND : uint8_t {
    CFG_COMMIT_PLAIN = 0x10,
    CFG_COMMIT_CANCEL = 0x20, // abort the running trial
    CFG_COMMIT_TRIAL = 0x30,  // undone again unless it is confirmed in time
    CFG_COMMIT_REFUSED = 0x40,
    CFG_COMMIT_NO_PROMPT = 0x50, // plain, and never asked about a running trial
    CFG_COMMIT_KIND_MASK = 0xF0,
};
inline constexpr uint32_t CFG_TRIAL_MIN_SECONDS = 60, CFG_TRIAL_MAX_SECONDS = 65535;

#pragma pack(push, 1)
// First block of a commit request.
struct CFG_COMMIT_INFO {
    uint8_t ucKindMode; // CFG_COMMIT_KIND, and the mode (1 to 3) in the low four bits
    uint8_t ucRes1;
    uint8_t ucChangeLog;   // handed to the configuration point and to the standby
    uint8_t ucSkipCheck;   // low four bits 1: the ECM does not check the commit
    uint32_t uiTimeoutLen; // of a trial, seconds
    uint8_t aucRes8[8];
};
#pragma pack(pop)
static_assert(sizeof(CFG_COMMIT_INFO) == 16 && offsetof(CFG_COMMIT_INFO, uiTimeoutLen) == 4);

// Block types of a commit's requests.
enum CFG_COMMIT_BLOCK : uint16_t {
    CFG_BLOCK_COMMIT = 23,
    CFG_BLOCK_PRECOMMIT = 24, // to the DBMS, and for the check by an ECM
    CFG_BLOCK_STOP_COMMIT = 64,
    CFG_BLOCK_CKP_NAME = 118,
    CFG_BLOCK_PUBCONFIG = 178, // a NETCONF peer's mark: 8 bytes, taken over from the commit request
    CFG_BLOCK_VALIDATE = 196,
    CFG_BLOCK_PRECOMMIT_DIST = 198, // distribution to an application group
};

// What a commit saves before it takes effect.
inline constexpr uint32_t CFG_COMMITCKP_BASE = 1;    // the virtual system has no base checkpoint yet
inline constexpr uint32_t CFG_COMMITCKP_TESTRUN = 2; // a trial begins
inline constexpr uint32_t CFG_COMMITCKP_LABEL = 4;   // nothing changed, but the user wants a label

inline constexpr uint32_t CFG_COMMIT_WAIT_MS = 1800000;

// Hangs on the commit request's message context and ends with it.
struct CFG_COMMIT_CONTEXT {
    const CFG_COMMIT_INFO *pstInfo; // inside the queued request
    uint16_t usInfoBlockNum;        // blocks of the commit check's or the effect's answer; 0 none
    uint16_t usInfoBlockLen;
    uint8_t *pucInfoBlock; // owned; each begins with a CFG_CFGI_BLOCK
    DMS_MSG *pstEditRsp;   // owned; the answer to the edit that a one-stage commit ends
    uint16_t usEffectMode; // CFG_EFFECT_MODE when the commit began
    uint16_t usSessionId;
    uint32_t uiAppResult;                  // an application failed; becomes the commit's result
    uint32_t uiCkpResult;                  // of the checkpoint taken with the change
    uint32_t uiAutoSave;                   // save when this context ends
    uint32_t uiCkpFlags;                   // CFG_COMMITCKP_*
    CFG_COMMIT_CDB_BAK_CB *pstCommitAfter; // owned; waits for the ECM's work after the commit
    CFG_COMMIT_TIME_REC *pstTime;          // owned
    uint32_t uiTold;                       // 1: the ADM has been asked to give the change to the applications
    uint32_t uiStored;                     // 1: the DBMS has stored the change; from then on the commit is in force
    uint32_t uiFlowId;                     // of the records that this commit has left in the change log; 0 none
};

// A commit's own, while its request is queued; or null.
CFG_COMMIT_CONTEXT *CommitContext(const CFG_WAIT_MSG_BUF *pstContext);
inline bool IsTrial(const CFG_COMMIT_CONTEXT *pstCommit)
{
    return pstCommit && pstCommit->pstInfo &&
           (pstCommit->pstInfo->ucKindMode & CFG_COMMIT_KIND_MASK) == CFG_COMMIT_TRIAL;
}

extern "C" {

uint32_t CFG_InitCommitContext(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
// The destructor; a CFG_USER_DATA_FREE.
void CFG_DeleteCommitContext(void *pvCommit, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VerifyCommitInfo(const CFG_COMMIT_INFO *pstInfo);
// The commit information of a request, inside the message; or null.
const CFG_COMMIT_INFO *CFG_GetCommitInfo(const DMS_MSG *pstMsg);
// The queued commit that a peer's answer belongs to, and its domain. None: reported, and nobody is
// answered.
uint32_t CFG_FindCommit(const DMS_MSG *pstMsg, uint32_t *puiLrID, uint32_t *puiVrID, CFG_WAIT_MSG_BUF **ppstContext,
                        CFG_LOCAL_DATA *pstLocal);
// Keeps the whole blocks of a peer's answer for the agent, behind pstFirst if there is one. What
// was kept before goes.
uint32_t CFG_KeepInfoBlocks(CFG_COMMIT_CONTEXT *pstCommit, const CFG_INFO_BLOCK *pstFirst, const DMS_MSG *pstMsg,
                            CFG_LOCAL_DATA *pstLocal);

// The ADM that makes commits effective.
uint32_t CFG_GetAdmCid(CFG_LOCAL_DATA *pstLocal);

// Requests. They carry the transaction number of the queued commit; the answers find it by that.
uint32_t CFG_SendPreCommitReq(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiReceiver, uint16_t usBlockType,
                              CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendEffectReq2ADM(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendStopCommitReq2ADM(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal); // for other components
// szNames: checkpoint file names of usNameLen bytes each, one after another; uiLastName is the
// index of the last. usNameLen 0: none.
uint32_t CFG_SendCommitReq(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiLastName, const char *szNames, uint16_t usNameLen,
                           uint32_t uiReceiver, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetCfgMsgBody(uint16_t usNameLen, uint32_t uiLastName, const char *szNames, uint32_t uiRes,
                           uint16_t *pusBlockNum, DMS_MSG *pstMsg);
// A refused commit of a session that commits at once drops its changes.
uint32_t CFG_DeleteResForPrepareCommit(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
