// A limit on what is taken in from connections while the processor is busy.
#pragma once
#include "frame/time/timer.h"

inline constexpr uint32_t CFG_ACTION_CPU_LIMIT = 0x09BF6172;
inline constexpr uint32_t CFG_CLASS_CPU_LIMIT = 0x09BF2100;

struct CFG_CPULIMIT_CFG {
    uint16_t usCpu;      // percent
    uint16_t usPeriod;   // milliseconds
    uint32_t uiDisabled; // 0: this record switches the limit on
    uint32_t uiIndex;    // 0
};
static_assert(sizeof(CFG_CPULIMIT_CFG) == 12);

struct CFG_CPULIMIT_CB {
    uint32_t uiEnabled;
    CFG_TIMER stTimer;
    CFG_CPULIMIT_CFG stCfg;
    uint32_t uiNext; // the connection whose turn it is, or the first one would keep the others out
};

// What the change of the limit takes along to the standby, and where its answer goes.
struct CFG_CPULIMIT_BAK {
    uint32_t uiTransNo;
    uint16_t usSessionId;
};
static_assert(sizeof(CFG_CPULIMIT_BAK) == 8);

extern "C" {

uint32_t CFG_CpuLimitInit(CFG_LOCAL_DATA *pstLocal);
void CFG_CpuLimitDestroy(CFG_LOCAL_DATA *pstLocal);

// Configuration and query.
CFG_ACTION_FN CFG_OnAtomClassIsCpuLimit;
uint32_t CFG_OnAtomCreateCpuLimit(const CFG_CPULIMIT_CFG *pstCfg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_OnAtomDeleteCpuLimit(const CFG_CPULIMIT_CFG *pstCfg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CpuLimitEnable(const CFG_CPULIMIT_CFG *pstCfg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CpuLimitDisable(const CFG_CPULIMIT_CFG *pstCfg, CFG_LOCAL_DATA *pstLocal);
const CFG_CPULIMIT_CFG *CFG_CpuLimitGet(uint32_t uiIndex, CFG_LOCAL_DATA *pstLocal); // null while it is off
CFG_MSG_FN CFG_QueryCpuLimit;

bool CFG_IsCpuAboveLimit(uint32_t uiCpu);

// 1: leave the message in its connection; the timer takes it in later (held_message.h).
uint32_t CFG_CpuLimitExec(uint32_t uiIndex, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartCpuLimitTimer(CFG_CPULIMIT_CB *pstCb, CFG_LOCAL_DATA *pstLocal);
void CFG_StopCpuLimitTimer(CFG_CPULIMIT_CB *pstCb, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// In percent.
inline uint32_t SmoothCpuUse()
{
    return QEB_ChangeToSmoothCpu(QEB_CpupUseRateGet());
}
