// A limit on the requests of NETCONF, SNMP and the command line while the processor is busy.
#pragma once
#include "frame/time/timer.h"

inline constexpr uint32_t CFG_ACCESS_NETCONF = 151; // component types of the agents
inline constexpr uint32_t CFG_ACCESS_CLI = 202;
inline constexpr uint32_t CFG_ACCESS_SNMP = 213;

enum CFG_ACCESS_LIMIT_TYPE : uint32_t {
    CFG_ACCESS_LIMIT_NONE = 0,
    CFG_ACCESS_LIMIT_USER = 1,
    CFG_ACCESS_LIMIT_ALARM = 2, // the system reports overload
    CFG_ACCESS_LIMIT_DEFAULT = 3,
};

struct CFG_ACCESS_CPULIMIT_POLICY {
    uint32_t recid; // 0 default policy, 1 the user's
    uint32_t snmpcpulimit;
    uint32_t snmp;
    uint32_t cli;
    uint32_t netconf;
    uint32_t netconfcpulimit;
};
static_assert(sizeof(CFG_ACCESS_CPULIMIT_POLICY) == 24);

struct CFG_ACCESS_CPULIMIT_CB {
    uint32_t Enable; // the limit is in force; whether the timer runs is told by its handle
    uint32_t uiDelay;
    CFG_TIMER stTimer;
    CFG_ACCESS_CPULIMIT_POLICY stDefault;
    CFG_ACCESS_CPULIMIT_POLICY stUser;
    CFG_ACCESS_CPULIMIT_POLICY stEffective;
    uint32_t uiHasUser;
    uint32_t ncftype; // CFG_ACCESS_LIMIT_TYPE
    uint32_t snmptype;
};

extern "C" {

uint32_t CFG_AccessOperCpuLimitInit(CFG_LOCAL_DATA *pstLocal);
void CFG_AccessOperCpuLimitDestroy(CFG_LOCAL_DATA *pstLocal);

CFG_ATOM_FN CFG_OnAtomConfigAccessCpuLimitPolicy;
uint32_t CFG_RestoreAccessOperCpuLimitPolicy(void *pvRec, CFG_LOCAL_DATA *pstLocal);
void CFG_AccessOperCpuLimitRefreshEffectConfig(CFG_LOCAL_DATA *pstLocal);
void CFG_RefreshEffectConfigByCpuLoadState(CFG_ACCESS_CPULIMIT_CB *pstCb, CFG_LOCAL_DATA *pstLocal);

// 1: leave the message in its connection; the timer takes it in later.
uint32_t CFG_AccessOperCpuLimitExec(uint32_t uiPeerCid, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsNeedCpuLimitAccessType(uint32_t uiAccessType, const CFG_ACCESS_CPULIMIT_CB *pstCb);
bool CFG_IsNeedCpuLimitFullSync(uint32_t uiAccessType, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsAccessOperCpuAboveLimit(CFG_ACCESS_CPULIMIT_CB *pstCb, uint32_t uiCpu, uint32_t uiAccessType,
                                   CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetEcmCpuUseRate(CFG_LOCAL_DATA *pstLocal);
void CFG_RefreshCpuLimitType(CFG_ACCESS_CPULIMIT_CB *pstCb, uint32_t uiNewType, uint32_t uiAccessType);
void CFG_ReportCpuLimitState(uint32_t uiOldType, uint32_t uiAccessType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAccessOperCpuLimitDelayTime(uint32_t uiCpu, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_StartAccessOperCpuLimitTimer(CFG_ACCESS_CPULIMIT_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
void CFG_StopAccessOperCpuLimitTimer(CFG_ACCESS_CPULIMIT_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestartAccessOperCpuLimitTimer(CFG_ACCESS_CPULIMIT_CB *pstCb, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
