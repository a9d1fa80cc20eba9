// The record of a configuration session: its identifier, state and marks. The depository
// keeps the records; these functions are the component's way to read and change them.
#pragma once
#include <type_traits>

#include "cfg.h"
#include "frame/failure.h"

struct CFG_SESSION_CREATE_BLOCK;

// Where a session stands in its life; each request is handled by its state.
enum CFG_SESSION_STATE : uint16_t {
    CFG_SESSION_STATE_FAILOVER = 0, // just created, or being deleted
    CFG_SESSION_STATE_IDLE = 1,     // no transaction
    CFG_SESSION_STATE_DELETING = 2,
    CFG_SESSION_STATE_READY = 3,
    CFG_SESSION_STATE_DELETE_TRANS = 4,
    CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE = 5,
    CFG_SESSION_STATE_EDITCONFIG_ROLLBACK = 6,
    CFG_SESSION_STATE_PRE_COMMIT = 7,
    CFG_SESSION_STATE_COMMIT_EFFECT = 8,
    CFG_SESSION_STATE_COMMIT_SAVE_BASECKP = 9,
    CFG_SESSION_STATE_COMMIT_PERSISTENT = 10,
    CFG_SESSION_STATE_COMMIT_BACKUP_PERSISTENT = 11,
    CFG_SESSION_STATE_COMMIT_TESTRUN = 12,
    CFG_SESSION_STATE_COMMIT_ROLLBACK = 13,
    CFG_SESSION_STATE_ROLLBACK_CFG_DIFF_READY = 14,
    CFG_SESSION_STATE_ROLLBACK_FIR = 15,
    CFG_SESSION_STATE_ROLLBACK_CHECK_FIR = 16,
    CFG_SESSION_STATE_ROLLBACK_SEC = 17,
    CFG_SESSION_STATE_ROLLBACK_CHECK_SEC = 18,
    CFG_SESSION_STATE_CLEARCFG_SAVECKP = 19,
    CFG_SESSION_STATE_ROLLBACK_SAVE_BASECKP = 20,
    CFG_SESSION_STATE_COMMIT_CHECK = 21,
    CFG_SESSION_STATE_GEN_CDB_BUILDRUN = 22,
    CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY = 23,
    CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_DECOMPOSE = 24,
    CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_ROLLBACK = 25,
    CFG_SESSION_STATE_EDIT_GEN_TMPLT_CDB_BUILDRUN = 26,
    CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_CES = 27,
    CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_UOI = 28,
    // Groups of states, used to find a handler; no session is ever in one of them.
    CFG_SESSION_STATE_NORMAL = 29,
    CFG_SESSION_STATE_EDIT_CONFIG = 30,
    CFG_SESSION_STATE_COMMIT_CONFIG = 31,
    CFG_SESSION_STATE_ROLLBACK_CONFIG = 32,
    CFG_SESSION_STATE_BUTT = 33,
};

// Sets of states, one bit for each.
inline constexpr uint32_t CFG_SSN_STATES_INTERRUPTIBLE = 0x07C0007E; // work that a deletion may end
inline constexpr uint32_t CFG_SSN_STATES_COMMIT = 0x18202F80;        // without a trial
inline constexpr uint32_t CFG_SSN_STATES_ROLLBACK = 0x0017C000;
inline constexpr uint32_t CFG_SSN_STATES_DELETE_BUSY = 0x1FF7EFF0; // a deletion has to wait

constexpr bool CFG_SsnStateIsOneOf(uint16_t usState, uint32_t uiStates)
{
    return usState < 32 && ((uiStates >> usState) & 1) != 0;
}

enum CFG_AGENT_TYPE : uint16_t {
    CFG_AGENT_CLI = 0,
    CFG_AGENT_NETCONF = 1,
    CFG_AGENT_SNMP = 2,
    CFG_AGENT_ROLLBACK = 3,
    CFG_AGENT_Y2 = 4,
    CFG_AGENT_RESTORE = 5,
    CFG_AGENT_SYSTEM = 6,
    CFG_AGENT_MML = 7,
    CFG_AGENT_UNKNOWN = 10,
};

inline constexpr uint32_t CFG_COMP_TYPE_OPS = 180; // scripts of the operator: each works in a temporary session

enum CFG_EFFECT_MODE : uint16_t { CFG_EFFECT_2STAGE = 0, CFG_EFFECT_1STAGE = 1, CFG_EFFECT_NONE = 2 };

// The session's type word: what it was made for, and whether it is the component's own.
inline constexpr uint32_t CFG_SSN_TYPE_RESERVED = 0x80000000;
inline constexpr uint32_t CFG_SSN_TYPE_TEMPORARY = 0x40000000;
inline constexpr uint32_t CFG_SSN_TYPE_KIND_MASK = 0xFF;
inline constexpr uint32_t CFG_SSN_KIND_BUILDRUN = 1;
inline constexpr uint32_t CFG_SSN_KIND_SYNC_VS = 3;
inline constexpr uint32_t CFG_SSN_KIND_NET2RUN = 4; // the management station loads a file
inline constexpr uint32_t CFG_SSN_KIND_ROLLBACK = 5;
inline constexpr uint32_t CFG_SSN_KIND_CLEARPART = 6;
inline constexpr uint32_t CFG_SSN_KIND_CONFIGINIT = 7;
inline constexpr uint32_t CFG_SSN_KIND_NOTCOUNTED = 8;
inline constexpr uint32_t CFG_SSN_KIND_ROLLBACK2 = 9;

// Bits of the session's flag word.
inline constexpr uint32_t CFG_SSNFLAG_CHANGED_BY_SYSTEM = 0x1; // configuration changed by a reserved session's commit
inline constexpr uint32_t CFG_SSNFLAG_CHANGED_BY_USER = 0x2;
inline constexpr uint32_t CFG_SSNFLAG_CHECK_CONFIG_ID = 0x10;
inline constexpr uint32_t CFG_SSNFLAG_PARALLEL = 0x20;     // a reserved session, lent by parallel factor
inline constexpr uint32_t CFG_SSNFLAG_CONFIGINIT = 0x40;   // initialisation of configuration, other kinds
inline constexpr uint32_t CFG_SSNFLAG_ONEPHASE = 0x80;     // commits in one phase whatever its mode
inline constexpr uint32_t CFG_SSNFLAG_NOT_EMPTY = 0x100;   // it had changes when the running edit began
inline constexpr uint32_t CFG_SSNFLAG_CONFIGINIT1 = 0x200; // initialisation of configuration, kind 1
inline constexpr uint32_t CFG_SSNFLAG_REPORT_ONCE = 0x800;
inline constexpr uint32_t CFG_SSNFLAG_FORCE_LOCK = 0x1000; // inner configuration that may pass user locks
inline constexpr uint32_t CFG_SSNFLAG_QUIET_CONFLICT = 0x2000;
inline constexpr uint32_t CFG_SSNFLAG_COMMITTING = 0x4000;
inline constexpr uint32_t CFG_SSNFLAG_PASSES_NAME_LOCK = 0x8000;
inline constexpr uint32_t CFG_SSNFLAG_SAVED_ONEPHASE = 0x10000; // CFG_SSNFLAG_ONEPHASE while templates are replayed
inline constexpr uint32_t CFG_SSNFLAG_COMMIT_IMMEDIATE = 0x20000;
inline constexpr uint32_t CFG_SSNFLAG_DELETE_QUEUED = 0x40000; // others set it: no second delete request is queued
inline constexpr uint32_t CFG_SSNFLAG_QUICK_ROLLBACK = 0x80000;

inline constexpr uint8_t CFG_SSN_TRANS_IN_USE = 0x80; // of a reserved session's transaction flag
// Of the delete flags: a request waits for the session's work (a mark for other components), or for the
// end of its trial.
inline constexpr uint8_t CFG_SSN_DELETE_PENDING = 1;
inline constexpr uint8_t CFG_SSN_DELETE_AFTER_TRIAL = 2;
inline constexpr uint32_t CFG_SSN_DELETE_WAIT_MS = 3600000; // so long the end of a session or transaction waits
inline constexpr uint16_t CFG_SSN_TRANS_NONE = 0xFFFF;      // no transaction
inline constexpr uint16_t CFG_SSN_TRANS_LAST = 65534;       // then 1 again
inline constexpr uint32_t CFG_SSN_USERNAME_SIZE = 254;
inline constexpr uint32_t CFG_SSN_FLOW_NUM = std::extent_v<decltype(CFG_SESSION_CB::apWorkFlow)>; // work flows of edits
inline constexpr uint16_t CFG_SSN_LAST_BUILT_IN = 3;   // the component's own; their work goes on during a trial
inline constexpr uint16_t CFG_SSN_RESERVED_LIMIT = 32; // reserved sessions have smaller identifiers

// The kind of line that a channel identifier names, and the line's number.
constexpr uint32_t CFG_ChannelKind(uint32_t uiChannelID)
{
    return ((uiChannelID >> 27) & 0x10) | ((uiChannelID >> 15) & 0xF);
}
constexpr uint32_t CFG_ChannelLine(uint32_t uiChannelID)
{
    return (uiChannelID >> 5) & 0x3FF;
}
inline constexpr uint32_t CFG_CHANNEL_CONSOLE = 1;

// Who acts in a session that inner configuration has borrowed.
struct CFG_SSN_ACTOR {
    uint32_t uiChannelID;
    uint16_t usAgentType;
    char szUserName[CFG_SSN_USERNAME_SIZE];
};

inline constexpr uint16_t CFG_FIRST_USER_SESSION = 33;
inline constexpr uint16_t CFG_RELOAD_REQUESTER = 1;
inline constexpr char CFG_SYSTEM_USER[] = "_SYSTEM_";

extern "C" {

extern const CFG_NAME_VALUE g_astCfgSessionAgentType[9];
extern const CFG_NAME_VALUE g_astCfgSessionEffectMode[3];

// Identifiers roll through the user range and come back only after a full turn.
// CFG_ERR_OVER_SYS_LOAD when all are taken.
uint32_t CFG_AllocSessionID(uint16_t *pusSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AllocTransID(CFG_SESSION_CB *pstSession, uint16_t *pusTransId, CFG_LOCAL_DATA *pstLocal);

// Changes of one field. Entering IDLE also resets what the last work left in the record.
uint32_t CFG_UpdateSessionState(uint16_t usSessionId, uint16_t usState, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateSessionType(uint16_t usSessionId, uint32_t uiType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateSessionChannelID(uint16_t usSessionId, uint32_t uiChannelID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateConifgID2Session(uint16_t usSessionId, uint32_t uiConfigID, CFG_LOCAL_DATA *pstLocal);
// The transaction flag alone; and with it the reset of a session that is given back, mirrored
// to the standby.
uint32_t CFG_UpdateSessionTransFlag(uint16_t usSessionId, uint8_t ucFlag, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateTransFlag(uint16_t usSessionId, uint8_t ucFlag, CFG_LOCAL_DATA *pstLocal);

// State 0 for a session that does not exist; always successful.
uint32_t CFG_GetSessionState(uint16_t usSessionId, uint16_t *pusState, CFG_LOCAL_DATA *pstLocal);
// CFG_AGENT_UNKNOWN as type and as result for a session that does not exist.
uint32_t CFG_GetAgentTypeBySessionID(uint16_t usSessionId, uint16_t *pusAgentType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAgentCompTypeBySsID(uint16_t usSessionId, uint32_t *puiCompType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IsSaveCheckPoint(uint16_t usSessionId, uint32_t *puiSaveCkp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetSessionRollback(uint16_t usSessionId, uint32_t *puiRollback, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetSessionClearPartCfg(uint16_t usSessionId, uint32_t uiMark, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetSessionConfigInit(uint16_t usSessionId, uint32_t uiOn, uint16_t usKind, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_UpdateSessionInfo(uint16_t usSessionId, const char *szUserName, uint16_t usAgentType,
                               CFG_LOCAL_DATA *pstLocal);
// Inner configuration borrows a session: it acts for somebody else until it is reset.
uint32_t CFG_UpdateSessionInfo4InnerConfig(const CFG_SSN_ACTOR *pstActor, uint16_t usSessionId,
                                           CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ResetSysRescSession4InnerConfig(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ResetSessionInfo(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// Binds a lent reserved session (2 to 32) to a virtual system; leaves all others alone.
uint32_t CFG_SetSysResvSsnVr(uint16_t usSessionId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// Answers that the session's atoms may be processed in this state.
bool CFG_SessionIsProcObjAtomState(uint16_t usState);
bool CFG_IsBuildrunRestoreSessionOnLsStart(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCnnotCountAsUserSession(const CFG_SESSION_CREATE_BLOCK *pstCreate);
bool CFG_IsOrgSessionRecorded(const CFG_SESSION_CB *pstSession);
// How many sessions the agent process has.
uint32_t CFG_CheckConnect(uint32_t uiAgentPid, uint32_t *puiCount, CFG_LOCAL_DATA *pstLocal); // for other components

// The terminal line of a channel as people know it ("VTY 1"), in at most 12 bytes; empty when
// it has no name.
inline constexpr uint32_t CFG_LINE_DESC_SIZE = 12;
void CFG_SESSION_GetCurrentLineDesc(uint32_t uiChannelID, uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                    char *szLine, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// All sessions for a range-based loop, smallest identifier first. Any of them may be deleted
// inside the loop, also the one at hand.
class Sessions
{
public:
    explicit Sessions(uint16_t usFirst = 0) : usFirst(usFirst) {}

    class Iterator
    {
    public:
        explicit Iterator(uint16_t usFrom) { Find(usFrom); }
        CFG_SESSION_CB &operator*() const { return *pstSession; }
        bool operator!=(std::nullptr_t) const { return pstSession != nullptr; }
        void operator++() { Find(static_cast<uint16_t>(usId + 1)); }

    private:
        void Find(uint16_t usFrom)
        {
            pstSession = DEP_GetMinSessionByCond(usFrom);
            usId = pstSession ? pstSession->usSsnId : CFG_SESSION_NONE;
        }
        CFG_SESSION_CB *pstSession = nullptr;
        uint16_t usId = CFG_SESSION_NONE;
    };

    Iterator begin() const { return Iterator(usFirst); }
    std::nullptr_t end() const { return nullptr; }

private:
    uint16_t usFirst;
};

// What it was made for: a CFG_SSN_KIND_*, 0 for an ordinary one.
inline uint32_t SessionKind(const CFG_SESSION_CB &stSession)
{
    return stSession.uiType & CFG_SSN_TYPE_KIND_MASK;
}

// A domain is a logical system and one of its virtual systems; 0 is the logical system itself.
struct DomainId {
    uint32_t uiLrID, uiVrID;
};
inline uint32_t GetSessionDomain(uint16_t usSessionId, uint32_t &uiLrID, uint32_t &uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return Report(DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal), "GetDomainID");
}
inline uint32_t GetSessionDomain(uint16_t usSessionId, DomainId &stDomain, CFG_LOCAL_DATA *pstLocal)
{
    return GetSessionDomain(usSessionId, stDomain.uiLrID, stDomain.uiVrID, pstLocal);
}
