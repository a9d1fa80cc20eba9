/*
 * Decides for each incoming configuration message whether its sender may send it and whether the
 * present state of the system lets it run. The state checks are gathered in SCENES and asked in
 * order by CFG_CheckMsgProcOnSpecialScene; the first refusal leaves its response, closes the
 * operation trace and ends the search. The sender checks split messages into requests and answers
 * by phase and look up the session named in the head. Performance records and operation traces
 * open and close in pairs, where both halves must classify the message alike.
 */
#include "frame/entry/admission.h"

#include <algorithm>
#include <array>

#include "commit/commit_parameter.h"
#include "commit/validate.h"
#include "debug/trace/operation_trace.h"
#include "debug/trace/template_trace.h"
#include "file/save/save_admission.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/queue/queue_inspection.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/state/perf_trace.h"
#include "ha/partner.h"
#include "ha/smoothing/specific_sync.h"
#include "ha/upgrade/upgrade.h"
#include "platform/log/trace_record.h"
#include "platform/messaging/directory.h"
#include "restore/board_state.h"
#include "restore/replay/second_restore.h"
#include "session/lock/system_lock.h"
#include "session/session.h"

namespace
{

constexpr uint32_t ERR_FAILOVER = 0x00801F38;
constexpr uint32_t ERR_SYSTEM_LOCK = 0x00801F9E;

// Info codes go into the response beside the error code. INFO_RESTORE serves both the second
// restore and the template check.
constexpr uint32_t INFO_ISSU = 0x1328;
constexpr uint32_t INFO_DELETE_CONFIG = 6532;
constexpr uint32_t INFO_RESTORE = 0x328E;
constexpr uint32_t INFO_CLASS_UNKNOWN = 0xA108;

constexpr uint16_t BLOCK_QUERY_ON_FAILOVER = 0x70;

// The scene checks and the operation traces concern original requests only; messages of every
// other phase pass them untouched.
bool IsOrgReq(const DMS_MSG *pstMsg)
{
    return CfgiPhase(pstMsg) == CFG_MSGTRANS_TYPE_ORG_REQ;
}

bool IsEditOrCommit(uint8_t ucMsgType)
{
    return ucMsgType == CFG_CFGI_EDIT_CONFIG || ucMsgType == CFG_CFGI_COMMIT;
}

// Null when the number in the head belongs to no session, so callers test the result before using
// it.
CFG_SESSION_CB *SessionOf(const DMS_MSG *pstMsg)
{
    return DEP_GetSessionCB(CfgiHead(pstMsg)->usSessionId);
}

bool IsBuildrunSession(const CFG_SESSION_CB &stSession)
{
    return SessionKind(stSession) == CFG_SSN_KIND_BUILDRUN;
}

// One scene, in the form in which all of them are asked: may the request run?
struct Scene {
    // On false the check itself has tried to create the response in *ppstRsp.
    bool (*pfnMayRun)(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
    // Goes into the operation trace only and may differ from the code sent: a system lock answers
    // with its own reason but is traced as ERR_SYSTEM_LOCK.
    uint32_t uiTraceCode;
};
// Evens out the return conventions at compile time. Most checks return 1 for "go on", but the
// fail-over check returns 1 for "refused", so it is listed with uiYes = 0: 1 == 0 gives false, and
// the request is refused.
template <auto pfnCheck, uint32_t uiYes = 1> bool MayRun(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return pfnCheck(pstMsg, pstLocal, ppstRsp) == uiYes;
}
// Another session may have taken them over for a while.
bool HasItsChanges(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // Only edit, commit, validate and discard touch the session's changes; for other types the
    // loan is not even looked up.
    const uint8_t ucMsgType = pstMsg->ucMsgType;
    if ((!IsEditOrCommit(ucMsgType) && ucMsgType != CFG_CFGI_VALIDATE && ucMsgType != CFG_CFGI_DISCARD) ||
        !AreChangesLent(CfgiHead(pstMsg)->usSessionId, pstLocal))
        return true;
    CFG_CreateCommRspMsg(pstMsg, CFG_ERR_SYSTEM_BUSY, pstLocal, ppstRsp);
    return false;
}

// The order matters: when several scenes apply, the first one decides which response the sender
// gets and which code is traced.
constexpr Scene SCENES[] = {
    {MayRun<CFG_IssuCheckCfgiMsg>, CFG_ERR_SYSTEM_ON_ISSU},
    {MayRun<CFG_DeleteConfigCheckCfgiMsg>, CFG_INFO_DELETING_DATA},
    {MayRun<CFG_CheckCfgiMsgOnLockSystem>, ERR_SYSTEM_LOCK},
    {MayRun<CFG_CheckCfgiMsgCannotProcOnFailOver, 0>, ERR_FAILOVER},
    {MayRun<CFG_2ndRestoreCheckCfgiMsg>, CFG_INFO_2ND_RESTORE},
    {MayRun<CFG_LoadConfigCheckCfgiMsg>, CFG_INFO_LOADING},
    {HasItsChanges, CFG_ERR_SYSTEM_BUSY},
};

// The trace point of each message type; 0: none of its own.
constexpr auto PERF_POINTS = [] {
    // Indexed by message type and built at compile time, so a pair with a type of 64 or more would
    // not compile. Type 8 gets point 24; type 7 is not listed and keeps 0.
    std::array<uint8_t, 64> aucPoint{};
    constexpr uint8_t PAIRS[][2] = {{8, 24},  {18, 31}, {38, 39}, {15, 50}, {9, 25},  {20, 32}, {37, 41}, {30, 51},
                                    {13, 26}, {51, 33}, {4, 42},  {29, 52}, {14, 27}, {22, 34}, {10, 43}, {45, 53},
                                    {3, 28},  {6, 35},  {11, 44}, {50, 54}, {5, 29},  {0, 36},  {16, 45}, {53, 55},
                                    {17, 30}, {2, 37},  {42, 46}, {52, 56}, {1, 38},  {46, 47}, {47, 48}, {54, 57},
                                    {49, 49}, {55, 58}, {56, 59}, {57, 60}, {58, 61}, {60, 63}, {61, 64}, {62, 65}};
    for (auto [ucMsgType, ucPoint] : PAIRS)
        aucPoint[ucMsgType] = ucPoint;
    return aucPoint;
}();

// Those that work for this component. All others are agents, or nobody.
bool IsPartner(uint32_t uiId, const CFG_LOCAL_DATA *pstLocal)
{
    // Compares only the type part of the id, so every instance of these components counts. The
    // command line is not among them; callers that accept it ask for it separately.
    constexpr uint32_t TYPES[] = {PLT_TYPE_CFG, PLT_TYPE_ECM, PLT_TYPE_ADM, PLT_TYPE_DBMS, PLT_TYPE_APPCFG};
    return IsOwnId(uiId, pstLocal) || std::ranges::find(TYPES, PLT_TypeOf(uiId)) != std::end(TYPES);
}

// A reserved session works for the component. The command line has one to restore a virtual system in, and adds the
// templates of an edit to it, whoever's edit it is.
bool MayAsk(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    // These are about no session, whichever stands in the head.
    constexpr uint8_t TYPES[] = {CFG_CFGI_CREATE_SESSION,   CFG_CFGI_QUERY_SSN_EXIST, CFG_CFGI_DATA_READY,
                                 CFG_CFGI_BUILDRUN_RESTORE, CFG_CFGI_GENERATOR_HELLO, CFG_CFGI_GENERATE_DATA};
    const uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg);
    const CFG_SESSION_CB *pstSession = SessionOf(pstMsg);
    // Partners may use any session, reserved ones included. A number without a session passes as
    // well, so true does not prove that the session exists.
    if (!pstSession || IsPartner(uiSender, pstLocal) || std::ranges::find(TYPES, pstMsg->ucMsgType) != std::end(TYPES))
        return true;
    if (!(pstSession->uiType & CFG_SSN_TYPE_RESERVED))
        return SpeaksFor(uiSender, pstSession->usSsnId, pstLocal);
    // For a reserved session the command line is the only sender left that may ask, and only with
    // a template or in a virtual system's restore session.
    if (uiSender != CFG_GetPartnerCompCliPid(pstLocal))
        return false;
    if (CfgiHead(pstMsg)->usCmdFlag & CFG_CMD_FLAG_TEMPLATE)
        return true;
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (stVrCb.VsRestoreSession == pstSession->usSsnId)
            return true;
    return false;
}

// Types not listed here are accepted from partners only, so a new answer that an agent or the
// command line sends needs a case of its own.
bool MayAnswer(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg);
    if (IsPartner(uiSender, pstLocal))
        return true;
    switch (pstMsg->ucMsgType) {
    case CFG_CFGI_DELETE_SESSION: // in the name of the session that asked: the request knows whose agent it is
        return true;
    case CFG_CFGI_MID_ALTER: // the session's agent is asked, about a trial the command line
        return uiSender == pstLocal->uiCliCid || (SessionOf(pstMsg) && SessionOf(pstMsg)->uiAgentId == uiSender);
    case CFG_CFGI_BUILDRUN_RESTORE:
    case CFG_CFGI_DATA_READY:
    case CFG_CFGI_EDIT_NOTIFY:
        return uiSender == CFG_GetPartnerCompCliPid(pstLocal);
    default:
        return false;
    }
}

// Begin and end both pass through here, so that they pick the same records for a type: the common
// one, and the type's own if it has one.
void PerfStat(void (*pfnRecord)(SMP_PERF_REC *), const DMS_MSG *pstMsg, const CFG_LOCAL_DATA *pstLocal)
{
    if (!g_stSmpPerfTrace.uiOn || !pstMsg || !pstLocal || !pstLocal->pstPerfTrace)
        return;
    pfnRecord(pstLocal->pstPerfTrace + CFG_PERF_CFGI);
    uint8_t ucMsgType = pstMsg->ucMsgType;
    // The bounds test comes first: a type of 64 or more has only the common record.
    if (ucMsgType < PERF_POINTS.size() && PERF_POINTS[ucMsgType])
        pfnRecord(pstLocal->pstPerfTrace + PERF_POINTS[ucMsgType]);
}

} // namespace

// Only an unknown class gets its response here; other failures are just returned.
uint32_t CFG_CheckCfgiMsg(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiRet = CFG_CheckCfgMsg(pstMsg, pstLocal);
    if (uiRet == CFG_INFO_CLASS_UNKNOWN)
        CFG_CreateRspWithInfoCode(pstMsg, uiRet, INFO_CLASS_UNKNOWN, pstLocal, ppstRsp);
    return uiRet;
}

// Also true if there is no such session or it is not a user's, so the answer restricts user
// sessions only.
bool SpeaksFor(uint32_t uiSender, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    return !pstSession || !CFG_IsUserSession(pstSession) || pstSession->uiAgentId == uiSender ||
           IsPartner(uiSender, pstLocal) || uiSender == CFG_GetPartnerCompCliPid(pstLocal);
}

bool IsFromRightSender(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    // Relies on the numeric order of the phases: everything from MID_RSP upwards counts as an
    // answer.
    const bool bAnswer = CfgiPhase(pstMsg) >= CFG_MSGTRANS_TYPE_MID_RSP;
    return bAnswer ? MayAnswer(pstMsg, pstLocal) : MayAsk(pstMsg, pstLocal);
}

bool UsesNumberTwice(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    const uint8_t ucMsgType = pstMsg->ucMsgType;
    // Cancel and input data may carry the number of a waiting request of another type, so they are
    // exempt, as are answers and partners.
    if (CfgiPhase(pstMsg) >= CFG_MSGTRANS_TYPE_MID_RSP || IsPartner(CFG_CommMsgSendIdGet(pstMsg), pstLocal) ||
        ucMsgType == CFG_CFGI_CANCEL || ucMsgType == CFG_CFGI_MID_INPUT_DATA)
        return false;
    const CFG_WAIT_MSG_BUF *pstOther = WaitsWithNumberOf(pstMsg, pstLocal);
    return pstOther && pstOther->usMsgType != ucMsgType; // else it repeats the other one, or goes on with it
}

uint32_t CFG_CheckMsgProcOnSpecialScene(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!IsOrgReq(pstMsg))
        return 0;
    for (const Scene &stScene : SCENES) {
        if (stScene.pfnMayRun(pstMsg, pstLocal, ppstRsp))
            continue;
        // A refused request goes no further, so its trace record has to be closed here.
        CloseOperationTrace(pstMsg, stScene.uiTraceCode, pstLocal);
        return 1;
    }
    return 0;
}

uint32_t CFG_IssuCheckCfgiMsg(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint8_t ucMsgType = pstMsg->ucMsgType;
    bool bConfigure = IsEditOrCommit(ucMsgType);
    if (!IsUpgrading(pstLocal) || !IsOrgReq(pstMsg) || (!bConfigure && ucMsgType != CFG_CFGI_SAVE))
        return 1;
    // The two kinds are judged by opposite tests: an edit or commit is refused only in a session
    // held by the upgrade, a save in any session except a system temporary one.
    const CFG_SESSION_CB *pstSession = SessionOf(pstMsg);
    // The component keeps the checkpoint of a virtual system's restore by itself.
    if (!pstSession ||
        (bConfigure ? !IsHeldByUpgrade(pstSession->usSsnId, pstLocal) : CFG_IsSysTempSession(pstSession)))
        return 1;
    if (bConfigure)
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_SYSTEM_ON_ISSU, "The configuration operation is prohibited during an ISSU");
    CFG_CreateRspWithInfoCode(pstMsg, CFG_ERR_SYSTEM_ON_ISSU, INFO_ISSU, pstLocal, ppstRsp);
    return 0;
}

uint32_t CFG_DeleteConfigCheckCfgiMsg(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!IsOrgReq(pstMsg) || !IsEditOrCommit(pstMsg->ucMsgType) || !CFG_IsDeleteConfigDataState(pstLocal))
        return 1;
    const CFG_SESSION_CB *pstSession = SessionOf(pstMsg);
    // Reserved and inner configuration sessions go on working while the data is being deleted.
    if (!pstSession || CFG_IsSysResvSession(pstSession) ||
        CFG_IsInnerConfigSessionTypeByID(CfgiHead(pstMsg)->usSessionId, pstLocal))
        return 1;
    CFG_DEBUG("[DelDCN] Warning: the device is working under DCN mode!");
    // The error code is the same either way; only a .dat default file adds the info code.
    if (CFG_DefCfgFileIsDat(pstLocal))
        CFG_CreateRspWithInfoCode(pstMsg, CFG_INFO_DELETING_DATA, INFO_DELETE_CONFIG, pstLocal, ppstRsp);
    else
        CFG_CreateCommRspMsg(pstMsg, CFG_INFO_DELETING_DATA, pstLocal, ppstRsp);
    return 0;
}

uint32_t CFG_CheckCfgiMsgOnLockSystem(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!IsOrgReq(pstMsg) || !IsEditOrCommit(pstMsg->ucMsgType))
        return 1;
    const CFG_SESSION_CB *pstSession = SessionOf(pstMsg);
    if (!pstSession || pstSession->usState != CFG_SESSION_STATE_READY || CFG_IsSysResvSession(pstSession))
        return 1;
    // 0 means that no lock stands in the way; any other value is sent back as the error code.
    uint32_t uiReason = CFG_ConfigOnLockSystem(pstMsg, pstLocal);
    if (uiReason == 0)
        return 1;
    CFG_CreateCommRspMsg(pstMsg, uiReason, pstLocal, ppstRsp);
    return 0;
}

// Refuses only requests whose session is unknown here, and only of the types listed below; with a
// session they run as usual.
uint32_t CFG_CheckCfgiMsgCannotProcOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!IsOrgReq(pstMsg))
        return 0;
    switch (pstMsg->ucMsgType) {
    case CFG_CFGI_EDIT_CONFIG:
    case CFG_CFGI_ACTION:
    case CFG_CFGI_CREATE_TRANS:
    case CFG_CFGI_UPDATE:
    case CFG_CFGI_DISCARD:
        break;
    case CFG_CFGI_QUERY_DATA: {
        CFG_CFGI_BLOCK *pstBlock = nullptr;
        // The first block decides. A query whose block cannot be read gets no exemption and falls
        // to the session test.
        if (CFG_GetBlockHeader(pstMsg, 0, &pstBlock) == CFG_OK && pstBlock &&
            pstBlock->usType == BLOCK_QUERY_ON_FAILOVER)
            return 0;
        break;
    }
    default:
        return 0;
    }
    if (SessionOf(pstMsg))
        return 0;
    CFG_CreateCommRspMsg(pstMsg, ERR_FAILOVER, pstLocal, ppstRsp);
    return 1;
}

uint32_t CFG_2ndRestoreCheckCfgiMsg(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!IsOrgReq(pstMsg) || !SecondRestoreRuns(pstLocal))
        return 1;
    const CFG_SESSION_CB *pstSession = SessionOf(pstMsg);
    if (!pstSession || CFG_CheckByMsgTypeIn2ndRestore(pstSession, pstMsg->ucMsgType, pstLocal))
        return 1;
    CFG_CreateRspWithInfoCode(pstMsg, CFG_INFO_2ND_RESTORE, INFO_RESTORE, pstLocal, ppstRsp);
    return 0;
}

// Lock, save and full synchronization are refused whatever the session; edit and commit still run
// in reserved and build-run sessions, and other types go on.
uint32_t CFG_CheckByMsgTypeIn2ndRestore(const CFG_SESSION_CB *pstSession, uint8_t ucMsgType, CFG_LOCAL_DATA *pstLocal)
{
    switch (ucMsgType) {
    case CFG_CFGI_LOCK_CONFIG:
    case CFG_CFGI_SAVE:
    case CFG_CFGI_FULL_SYNC:
        return 0;
    case CFG_CFGI_EDIT_CONFIG:
    case CFG_CFGI_COMMIT:
        if (CFG_IsSysResvSession(pstSession) || IsBuildrunSession(*pstSession))
            return 1;
        CMF_Diag(pstLocal->ThisCid, CFG_INFO_2ND_RESTORE,
                 "The configuration operation is prohibited during 2nd restore");
        return 0;
    default:
        return 1;
    }
}

// Not one of SCENES, so CFG_CheckMsgProcOnSpecialScene does not ask it.
uint32_t CFG_ConfigTmpltCheckCfgiMsg(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!IsOrgReq(pstMsg))
        return 1;
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession || CFG_ConfigConflictProcComm(pstSession->uiLrId, pstSession->uiVrId, usSessionId, pstLocal))
        return 1;
    uint32_t uiRefusal = CFG_ERR_RESERVEDD;
    // Until the DBMS data is ready the refusal is CFG_ERR_RESERVEDD; afterwards only a running
    // build-run patch can still refuse, with a code of its own.
    if (pstLocal->DbmsState == CFG_PARTNER_DATA_READY) {
        if (!DEP_GetBuildrunPatchFlag())
            return 1;
        uiRefusal = CFG_INFO_BUILDRUN_PATCH;
    }
    if (!DEP_IsVsSupportTmplt(pstSession->uiLrId, pstSession->uiVrId) || CFG_IsSysResvSession(pstSession) ||
        CFG_IsInnerConfigSessionTypeByID(usSessionId, pstLocal) || IsBuildrunSession(*pstSession))
        return 1;
    CFG_CreateRspWithInfoCode(pstMsg, uiRefusal, INFO_RESTORE, pstLocal, ppstRsp);
    return 0;
}

void CFG_CFGIMsgPerfStatBegin(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    PerfStat(SMP_PerfTraceRecordBegin, pstMsg, pstLocal);
}

void CFG_CFGIMsgPerfStatEnd(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    PerfStat(SMP_PerfTraceRecordEnd, pstMsg, pstLocal);
}

void OpenOperationTrace(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    if (!IsOrgReq(pstReq))
        return;
    // The user test comes first, so a message that fits both kinds gets just the user record.
    if (CFG_IsUserOperation(pstReq, pstLocal)) {
        PerfSpan span(pstLocal, CFG_PERF_USER_OPER_OPEN);
        CMF_InsertDebugInfo(CFG_DBG_TYPE_USER_OPERATION, pstReq, 0, 0);
    } else if (CFG_IsCfgTmpltOperation(pstReq, pstLocal)) {
        CMF_InsertDebugInfo(CFG_DBG_TYPE_TEMPLATE_OPERATION, pstReq, 0, 0);
    }
}

// Must sort messages exactly as OpenOperationTrace does, or the update would go to a record type
// that was never opened.
void CloseOperationTrace(DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (!IsOrgReq(pstReq))
        return;
    if (CFG_IsUserOperation(pstReq, pstLocal)) {
        PerfSpan span(pstLocal, CFG_PERF_USER_OPER_CLOSE);
        CMF_UpdateDebugInfo(CFG_DBG_TYPE_USER_OPERATION, pstReq, 0, uiRet);
    } else if (CFG_IsCfgTmpltOperation(pstReq, pstLocal)) {
        CMF_UpdateDebugInfo(CFG_DBG_TYPE_TEMPLATE_OPERATION, pstReq, 0, uiRet);
    }
}
