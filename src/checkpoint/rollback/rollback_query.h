// How the last rollback went, and the spans of time that somebody wants to see changes of.
#pragma once
#include "frame/state/domain.h"

struct CFG_CHG_INFO_TIME;

inline constexpr uint32_t CFG_CLASS_ROLLBACK_RESULT = 0x08152124;
inline constexpr uint32_t CFG_CLASS_CHG_INFO_TIME = 0x08156010;

extern "C" {

CFG_MSG_FN CFG_QueryRollbackRslt;
CFG_MSG_FN CFG_QueryChgInfoTime;

// 0 and an untouched entry when there is none of that name.
uint32_t CFG_GetCfgChgInfoTime(CFG_VR_CTRL_CB *pstVrCb, CFG_CHG_INFO_TIME *pstTime, const char *szIndex,
                               CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DestoryCfgChgInfoTimeList(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);

// "different-17.cdf": the difference file of a session; 20 bytes.
uint32_t CFG_GetCfgDiffFileName(char *szName, uint16_t usNum);

} // extern "C"
