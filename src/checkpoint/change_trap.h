// Tells logs, traps and applications that the configuration has changed, a few seconds later
// and once for several commits.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_CLASS_CFG_CHG_NOTIFY = 0x08156207;

struct CFG_CFG_CHG_NOTIFY_REC {
    uint32_t uiVrID;
    uint32_t uiUserConfigId;
};

extern "C" {

CFG_TIMEOUT_FN CFG_ConfigChgTrapTimeOut;
uint32_t CFG_ReportConfigChangeTrap(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ReportChgNotifyEventLog(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiUserConfigId,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CfgChgNotifyToApp(uint32_t uiVrID, uint32_t uiUserConfigId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
