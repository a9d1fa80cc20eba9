/*
 * Decides, message by message, whether a busy processor is a reason to leave an agent's request
 * waiting in its connection. Policies arrive as configuration atoms or restored records, and a
 * refresh turns the one in force, plus any overload alarm, into the effective switches and
 * thresholds. CFG_AccessOperCpuLimitExec then measures the load against these, records the reason
 * for the limit per access type, reports its begin or end, and starts the shared timer. All state
 * sits in pstLocal->stAccessLimit, so the init must come first, and each policy change needs a
 * refresh before it counts.
 */
#include "frame/peer/access_limit.h"

#include <cstring>

#include "debug/log_id.h"
#include "frame/failure.h"
#include "frame/peer/cpu_limit.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t DEFAULT_POLICY = 0, USER_POLICY = 1;
// Given to an access type that only the overload alarm has switched on. The decision to limit does
// not compare the load with it, but it makes HasThreshold true and goes into the delay.
constexpr uint32_t ALARM_THRESHOLD = 80;
constexpr uint32_t DELAY_STEP_MS = 21; // smaller changes of the delay are not worth a restart
enum Operation : uint16_t { CREATE = 0, MODIFY = 1, DELETE = 2 };

// One access type: its fields in a policy, its current limit and the events of that limit.
struct Access {
    uint32_t uiType;
    // Pointers to members let one piece of code serve both access types. In
    // stNow.*pstAccess->puiOn the arrow binds first: it fetches the member pointer, which is then
    // applied to stNow.
    uint32_t CFG_ACCESS_CPULIMIT_POLICY::*puiOn;
    uint32_t CFG_ACCESS_CPULIMIT_POLICY::*puiThreshold;
    uint32_t CFG_ACCESS_CPULIMIT_CB::*puiLimit;
    // szAlarm is printed as it is; the other three are format strings that take the old and the
    // new limit type, in that order, and are cut to a buffer of 64 bytes.
    const char *szAlarm, *szChange, *szBegin, *szEnd;
    uint32_t uiBeginEvt, uiEndEvt;
};
constexpr Access NETCONF = {CFG_ACCESS_NETCONF,
                            &CFG_ACCESS_CPULIMIT_POLICY::netconf,
                            &CFG_ACCESS_CPULIMIT_POLICY::netconfcpulimit,
                            &CFG_ACCESS_CPULIMIT_CB::ncftype,
                            "netconf cpu limit by ssp-alarm.",
                            "netconf cpulimit type old-new : %d-%d.",
                            "ncf cpulimit begin, type old->new: %d-%d",
                            "ncf cpulimit end, type old->new: %d-%d",
                            CFG_LIFE_NETCONF_LIMIT_BEGIN,
                            CFG_LIFE_NETCONF_LIMIT_END};
constexpr Access SNMP = {CFG_ACCESS_SNMP,
                         &CFG_ACCESS_CPULIMIT_POLICY::snmp,
                         &CFG_ACCESS_CPULIMIT_POLICY::snmpcpulimit,
                         &CFG_ACCESS_CPULIMIT_CB::snmptype,
                         "Snmp cpu limit by ssp-alarm.",
                         "snmp cpulimit type old-new : %d-%d.",
                         "snmp cpulimit begin,type old->new: %d-%d",
                         "snmp cpulimit end, type old->new: %d-%d",
                         CFG_LIFE_SNMP_LIMIT_BEGIN,
                         CFG_LIFE_SNMP_LIMIT_END};

// Null for every other type, the command line included, so callers must test the result before
// they use it.
const Access *Find(uint32_t uiType)
{
    return uiType == NETCONF.uiType ? &NETCONF : uiType == SNMP.uiType ? &SNMP : nullptr;
}

// The user's policy replaces the default as a whole; fields are not mixed, so a switch left at 0
// in the user's policy is off even if the default has it on.
const CFG_ACCESS_CPULIMIT_POLICY &Source(const CFG_ACCESS_CPULIMIT_CB &stCb)
{
    return stCb.uiHasUser ? stCb.stUser : stCb.stDefault;
}

void StorePolicy(const CFG_ACCESS_CPULIMIT_POLICY &stPolicy, CFG_ACCESS_CPULIMIT_CB &stCb)
{
    if (stPolicy.recid == USER_POLICY) {
        stCb.stUser = stPolicy;
        stCb.uiHasUser = 1;
    } else if (stPolicy.recid == DEFAULT_POLICY) {
        stCb.stDefault = stPolicy;
    } else {
        Fail(CFG_ERR_PARA_INVALID, "INVALIDID1");
    }
}

// Only the user's policy can be dropped, after which Source falls back to the default. The
// effective values follow at the next refresh.
void DropPolicy(uint32_t uiId, CFG_ACCESS_CPULIMIT_CB &stCb)
{
    if (uiId != USER_POLICY) {
        Fail(CFG_ERR_PARA_INVALID, "INVALIDID2");
        return;
    }
    stCb.stUser = {};
    stCb.uiHasUser = 0;
}

// Both 0 and 100 stand for no limit: the load must exceed the threshold, and a load of at most 100
// never exceeds 100.
bool HasThreshold(uint32_t uiThreshold)
{
    return uiThreshold != 0 && uiThreshold != 100;
}

// Logs each change but sends no begin or end event. A caller that wants the event must save the
// old limit types first and report afterwards.
void ClearLimits(CFG_ACCESS_CPULIMIT_CB *pstCb)
{
    CFG_RefreshCpuLimitType(pstCb, CFG_ACCESS_LIMIT_NONE, CFG_ACCESS_SNMP);
    CFG_RefreshCpuLimitType(pstCb, CFG_ACCESS_LIMIT_NONE, CFG_ACCESS_NETCONF);
}

} // namespace

uint32_t CFG_AccessOperCpuLimitInit(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "AccessLimitInit");
    // Fields not named here become zero: no user policy, no limit, no timer. Run it before the
    // timer is started, since it overwrites the handle that is needed to stop it.
    pstLocal->stAccessLimit = {.stTimer = {.hTimer = 0, .stPara = {.uiEvt = CFG_TIMER_ACCESS_CPU_LIMIT}}};
    return CFG_OK;
}

void CFG_AccessOperCpuLimitDestroy(CFG_LOCAL_DATA *pstLocal)
{
    CFG_StopAccessOperCpuLimitTimer(&pstLocal->stAccessLimit, pstLocal);
}

// Until the operation code and the record have been read, an error is returned directly. From then
// on the outcome goes into the response under usAtomSeq, and the return value only tells whether
// that entry could be added.
uint32_t CFG_OnAtomConfigAccessCpuLimitPolicy(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                              uint16_t usAtomSeq)
{
    uint16_t usOpCode = 0;
    void *pvRec = nullptr;
    uint32_t uiLen = 0;
    if (uint32_t uiRet = CMF_GetAtomOpCode(pstAtom, &usOpCode))
        return Fail(uiRet, "GetAtomOpCode");
    if (uint32_t uiRet = CMF_GetRecData(pstAtom, &pvRec, &uiLen))
        return Fail(uiRet, "GetRecData");
    CFG_ACCESS_CPULIMIT_POLICY stPolicy{};
    // A record longer than the 24 bytes of the policy is accepted and its tail ignored; a shorter
    // one is refused before the copy could read past its end.
    if (uiLen < sizeof(stPolicy))
        return Fail(CFG_ERR_COMPMSG_INVALID, "GetRecData");
    memcpy(&stPolicy, pvRec, sizeof(stPolicy));

    uint32_t uiRet = CFG_OK;
    if (usOpCode == CREATE || usOpCode == MODIFY)
        StorePolicy(stPolicy, pstLocal->stAccessLimit);
    else if (usOpCode == DELETE)
        DropPolicy(stPolicy.recid, pstLocal->stAccessLimit);
    else
        uiRet = Fail(CFG_ERR_PARA_INVALID, "CpuLimitInvalOp");
    if (uiRet == CFG_OK)
        CFG_AccessOperCpuLimitRefreshEffectConfig(pstLocal);
    return CMF_AddOpInfoArea(pstRsp, usOpCode, uiRet, usAtomSeq);
}

// No length comes with the record, so pvRec must point to at least
// sizeof(CFG_ACCESS_CPULIMIT_POLICY) bytes.
uint32_t CFG_RestoreAccessOperCpuLimitPolicy(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestoreAccessLimit");
    CFG_ACCESS_CPULIMIT_POLICY stPolicy;
    memcpy(&stPolicy, pvRec, sizeof(stPolicy));
    StorePolicy(stPolicy, pstLocal->stAccessLimit);
    CFG_AccessOperCpuLimitRefreshEffectConfig(pstLocal);
    CFG_DEBUG("[CFG_RestoreAccessOperCpuLimitPolicy] Config Access oper cpulimit,id=%u, "
              "cputhreshold=%u,snmpenable=%u,clienable=%u,netconfenable=%u.",
              stPolicy.recid, stPolicy.snmpcpulimit, stPolicy.snmp, stPolicy.cli, stPolicy.netconf);
    return CFG_OK;
}

void CFG_AccessOperCpuLimitRefreshEffectConfig(CFG_LOCAL_DATA *pstLocal)
{
    CFG_ACCESS_CPULIMIT_CB &stCb = pstLocal->stAccessLimit;
    CFG_ACCESS_CPULIMIT_POLICY &stNow = stCb.stEffective;
    const CFG_ACCESS_CPULIMIT_POLICY &stSource = Source(stCb);
    // Saved before anything is cleared: the reports below compare these with the new types to see
    // whether a limit has ended.
    uint32_t uiOldNetconf = stCb.ncftype, uiOldSnmp = stCb.snmptype;
    for (const Access *pstAccess : {&SNMP, &NETCONF}) {
        stNow.*pstAccess->puiOn = stSource.*pstAccess->puiOn;
        stNow.*pstAccess->puiThreshold = stSource.*pstAccess->puiThreshold;
    }
    // Must stand between the copy and the computation of Enable. The copy would undo what the
    // alarm switches on, and Enable has to see it: with both switches off in the policy, overload
    // sets them to 1 with threshold 80, and the limit comes into force.
    CFG_RefreshEffectConfigByCpuLoadState(&stCb, pstLocal);

    // Switch and threshold must belong to the same access type: snmp 1 with threshold 70 is
    // enough, while snmp 1 with threshold 100 and netconf 0 with threshold 70 leaves the limit
    // off.
    stCb.Enable =
        (HasThreshold(stNow.snmpcpulimit) && stNow.snmp) || (HasThreshold(stNow.netconfcpulimit) && stNow.netconf);
    if (!stCb.Enable) {
        ClearLimits(&stCb);
        CFG_ReportCpuLimitState(uiOldSnmp, CFG_ACCESS_SNMP, pstLocal);
        CFG_ReportCpuLimitState(uiOldNetconf, CFG_ACCESS_NETCONF, pstLocal);
    }
    CFG_DEBUG("[CFG_AccessOperCpuLimitRefreshEffectConfig] Config Access oper cpulimit,enable=%u, id=%u, "
              "snmpcputhreshold=%u, ncfcputhreshold=%u, snmpenable=%u,clienable=%u,netconfenable=%u.",
              stCb.Enable, stNow.recid, stNow.snmpcpulimit, stNow.netconfcpulimit, stNow.snmp, stNow.cli,
              stNow.netconf);
    CMF_DiagLogReportFailure(pstLocal->ThisCid, CFG_OK,
                             "Config Access oper cpulimit,enable=%u, id=%u, snmpcputhreshold=%u, "
                             "ncfcputhreshold=%u, snmpenable=%u,clienable=%u,netconfenable=%u.",
                             stCb.Enable, stNow.recid, stNow.snmpcpulimit, stNow.netconfcpulimit, stNow.snmp, stNow.cli,
                             stNow.netconf);
}

// Works on effective values just copied from the policy. A type that the policy has switched on
// keeps its own threshold; the others are switched on for the alarm. Nothing is switched off here:
// that happens when the next refresh copies the policy again.
void CFG_RefreshEffectConfigByCpuLoadState(CFG_ACCESS_CPULIMIT_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!DEP_IsSSPCpuOverLoad())
        return;
    for (const Access *pstAccess : {&SNMP, &NETCONF}) {
        if (pstCb->stEffective.*pstAccess->puiOn)
            continue;
        pstCb->stEffective.*pstAccess->puiOn = 1;
        pstCb->stEffective.*pstAccess->puiThreshold = ALARM_THRESHOLD;
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "%s", pstAccess->szAlarm);
    }
}

uint32_t CFG_AccessOperCpuLimitExec(uint32_t uiPeerCid, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ACCESS_CPULIMIT_CB &stCb = pstLocal->stAccessLimit;
    // The component type is in bits 16 to 27; the top four bits are masked out. For example,
    // 0x80D50001 gives 0x0D5, which is 213, SNMP.
    uint32_t uiType = uiPeerCid >> 16 & 0xFFF;
    const Access *pstAccess = Find(uiType);
    uint32_t uiOld = pstAccess ? stCb.*pstAccess->puiLimit : 0;
    if (!stCb.Enable) {
        ClearLimits(&stCb);
        CFG_ReportCpuLimitState(uiOld, uiType, pstLocal);
        return 0;
    }
    if (!CFG_IsNeedCpuLimitAccessType(uiType, &stCb) && !CFG_IsNeedCpuLimitFullSync(uiType, pstLocal))
        return 0;
    uint32_t uiCpu = SmoothCpuUse();
    // This call also stores the new limit type, so the report has to follow it and uiOld has to be
    // read before it.
    bool bAbove = CFG_IsAccessOperCpuAboveLimit(&stCb, uiCpu, uiType, pstLocal);
    CFG_ReportCpuLimitState(uiOld, uiType, pstLocal);
    if (!bAbove)
        return 0;
    // One timer serves all waiting messages. While it runs, the message can simply stay where it
    // is, and the delay is not computed anew.
    if (stCb.stTimer.hTimer)
        return 1;
    stCb.uiDelay = CFG_GetAccessOperCpuLimitDelayTime(uiCpu, pstLocal);
    if (CFG_StartAccessOperCpuLimitTimer(&stCb, pstLocal) == CFG_OK) {
        Note("StartCpuLimitTim");
        return 1;
    }
    CMF_OutFmtStr(4, "<CFG>", "CFG Start Cpu Limit Timer Failed.\r\n");
    return 0; // without the timer nobody would ever take the message in
}

bool CFG_IsNeedCpuLimitAccessType(uint32_t uiAccessType, const CFG_ACCESS_CPULIMIT_CB *pstCb)
{
    if (uiAccessType == CFG_ACCESS_CLI)
        return pstCb->stEffective.cli;
    const Access *pstAccess = Find(uiAccessType);
    return pstAccess && pstCb->stEffective.*pstAccess->puiOn;
}

// The second way past the early return in CFG_AccessOperCpuLimitExec, beside the policy's switch.
bool CFG_IsNeedCpuLimitFullSync(uint32_t uiAccessType, CFG_LOCAL_DATA *pstLocal)
{
    return uiAccessType == CFG_ACCESS_NETCONF && pstLocal->ucFullSync && KEL_CpupCoreNumGet() == 1;
}

bool CFG_IsAccessOperCpuAboveLimit(CFG_ACCESS_CPULIMIT_CB *pstCb, uint32_t uiCpu, uint32_t uiAccessType,
                                   CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "AccessLimit"), false;
    // Records the reason and turns it into the answer in one step, so the stored type and the
    // result agree. For types without an Access entry nothing is stored, but the answer still
    // holds.
    auto Decide = [&](uint32_t uiLimit) {
        CFG_RefreshCpuLimitType(pstCb, uiLimit, uiAccessType);
        return uiLimit != CFG_ACCESS_LIMIT_NONE;
    };
    if (!pstCb->Enable) {
        ClearLimits(pstCb);
        return false;
    }
    // Stays 0 for a type that Find does not know. Any load above 0 then passes the first
    // comparison below, and the share of the ECMs decides.
    uint32_t uiThreshold = 0;
    if (const Access *pstAccess = Find(uiAccessType)) {
        if (!(pstCb->stEffective.*pstAccess->puiOn))
            return Decide(CFG_ACCESS_LIMIT_NONE);
        if (!(Source(*pstCb).*pstAccess->puiOn)) // only the alarm has switched it on
            return Decide(CFG_ACCESS_LIMIT_ALARM);
        uiThreshold = pstCb->stEffective.*pstAccess->puiThreshold;
    }
    // A busy processor is no reason while the ECMs, which do the agents' work, use little of it.
    if (uiThreshold >= uiCpu || CFG_GetEcmCpuUseRate(pstLocal) < DEP_GetEcmCpuLimit(uiCpu, uiThreshold))
        return Decide(CFG_ACCESS_LIMIT_NONE);
    return Decide(pstCb->uiHasUser ? CFG_ACCESS_LIMIT_USER : CFG_ACCESS_LIMIT_DEFAULT);
}

uint32_t CFG_GetEcmCpuUseRate(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiSum = 0;
    for (const CFG_ECM_SLOT &stSlot : pstLocal->stHa.astEcmSlot) {
        uint32_t uiRate = 0;
        if (stSlot.uiCid == 0)
            continue;
        // A slot whose query fails adds nothing, which lowers the sum and so leans towards letting
        // the message in.
        if (uint32_t uiRet = RTF_CompInstCpuUseRateQuery(stSlot.uiCid, &uiRate))
            Fail(uiRet, "GetEcmCpuFail");
        else
            uiSum += uiRate;
    }
    // Scales the sum of the instances by the share of the whole process: 50 of a process at 60
    // gives 50 * 60 / 100 = 30. Multiplying first keeps the precision; the division rounds down.
    return uiSum * QEB_ChangeToSmoothCpu(QEB_CpupProcUseRateGet()) / 100;
}

void CFG_RefreshCpuLimitType(CFG_ACCESS_CPULIMIT_CB *pstCb, uint32_t uiNewType, uint32_t uiAccessType)
{
    const Access *pstAccess = Find(uiAccessType);
    if (!pstAccess || pstCb->*pstAccess->puiLimit == uiNewType)
        return;
    char szText[64];
    snprintf(szText, sizeof(szText), pstAccess->szChange, pstCb->*pstAccess->puiLimit, uiNewType);
    // No local data is passed in, so the component's id comes from the global pointer, or is 0
    // while that is null.
    CMF_Diag(g_pstCfgThis ? g_pstCfgThis->ThisCid : 0, CFG_OK, "%s", szText);
    pstCb->*pstAccess->puiLimit = uiNewType;
}

void CFG_ReportCpuLimitState(uint32_t uiOldType, uint32_t uiAccessType, CFG_LOCAL_DATA *pstLocal)
{
    const Access *pstAccess = Find(uiAccessType);
    uint32_t uiNewType = pstAccess ? pstLocal->stAccessLimit.*pstAccess->puiLimit : uiOldType;
    // Only the step between no limit and some limit is an event. From 1 to 2 the reason changes
    // and nothing is reported; 0 to 3 is a begin and 2 to 0 an end.
    if (!pstAccess || (uiOldType != 0) == (uiNewType != 0))
        return;
    char szText[64];
    snprintf(szText, sizeof(szText), uiNewType ? pstAccess->szBegin : pstAccess->szEnd, uiOldType, uiNewType);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "%s", szText);
    CMF_ReportEvent(pstLocal->ThisCid, uiNewType ? pstAccess->uiBeginEvt : pstAccess->uiEndEvt, 0);
}

uint32_t CFG_GetAccessOperCpuLimitDelayTime(uint32_t uiCpu, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ACCESS_CPULIMIT_POLICY &stNow = pstLocal->stAccessLimit.stEffective;
    // The timer is shared, so the lowest threshold among the types switched on counts: 70 and 80
    // give 70. A threshold of 0 is skipped, and 100 remains if no type qualifies.
    uint32_t uiThreshold = 100;
    for (const Access *pstAccess : {&SNMP, &NETCONF})
        if (stNow.*pstAccess->puiOn && stNow.*pstAccess->puiThreshold)
            uiThreshold = std::min(uiThreshold, stNow.*pstAccess->puiThreshold);
    return DEP_GetDelayTime(uiCpu, uiThreshold);
}

uint32_t CFG_StartAccessOperCpuLimitTimer(CFG_ACCESS_CPULIMIT_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    pstCb->stTimer.stPara.ullOwner = TimerOwnerOf(pstCb);
    return Report(CFG_RelTimerStart(&pstCb->stTimer.hTimer, pstLocal->CompHandle, pstCb->uiDelay,
                                    &pstCb->stTimer.stPara, 0, 0, CFG_TIMER_LOOP, pstLocal),
                  "FailCpuLimitTim");
}

void CFG_StopAccessOperCpuLimitTimer(CFG_ACCESS_CPULIMIT_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    CFG_RelTimerStop(&pstCb->stTimer.hTimer, &pstCb->stTimer.stPara, pstLocal);
}

uint32_t CFG_RestartAccessOperCpuLimitTimer(CFG_ACCESS_CPULIMIT_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDelay = DEP_GetDelayTime(SmoothCpuUse(), pstCb->stEffective.snmpcpulimit);
    // The smaller is taken from the larger because an unsigned difference would wrap below zero.
    // With a delay of 100, a new value of 120 changes nothing and 121 restarts the timer. As
    // uiDelay is updated only on a restart, small drifts add up until they reach the step.
    uint32_t uiChange = uiDelay > pstCb->uiDelay ? uiDelay - pstCb->uiDelay : pstCb->uiDelay - uiDelay;
    if (uiChange >= DELAY_STEP_MS) {
        pstCb->uiDelay = uiDelay;
        CFG_StartAccessOperCpuLimitTimer(pstCb, pstLocal);
    }
    return CFG_OK;
}
