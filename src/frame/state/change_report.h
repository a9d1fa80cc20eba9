// Who changed the configuration: reports for network management, and notices for applications.
#pragma once
#include "frame/state/domain.h"

extern "C" {

// A change of the running configuration is remembered, and reported when another session
// changes it or at the next tick. Nothing happens before the data are ready.
void CFG_RecordConfigChangeInfo(const CFG_SESSION_CB *pstSession, CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);
void CFG_ReportNetconfRunningChange(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);
bool CFG_ChkNeedReportNetconfRunningChange(const CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);

// A save, a reset or a new default of the startup configuration is reported at once.
void CFG_ReportNetconfStartupChange(uint16_t usSessionId, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// From the terminal information of a session's record: a word for the family, then the address.
void CFG_TerminalInfo2IPV4IPV6(const uint32_t *puiTerminal, CFG_TERMINAL_ADDR *pstAddr);

uint32_t CFG_CfgEventNtfToApp(uint8_t ucType, uint8_t ucOper, uint32_t uiReason, uint32_t uiPara1, uint32_t uiPara2,
                              uint32_t uiPara3, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
