// A board that starts for an upgrade has a road of its own through the component's states, and
// tells the ECM component about it with an action.
#pragma once
#include "cfg.h"

struct CFG_WAIT_MSG_BUF;

// Sets the standby on that road; the batch that has filled it is answered at its end.
uint32_t StartForUpgrade(uint32_t uiBakTransId, CFG_LOCAL_DATA *pstLocal);

// The upgrade's action waits like any other, but nobody is told of its answers. However it ends,
// its reserved session is free again.
bool IsUpgradeAction(const CFG_WAIT_MSG_BUF &stContext, const CFG_LOCAL_DATA *pstLocal);
void EndUpgradeAction(CFG_LOCAL_DATA *pstLocal);

extern "C" {

CFG_COMP_FSM_FN CFG_Comp_ExecISSUOnInit;              // by StartForUpgrade
CFG_COMP_FSM_FN CFG_Comp_EcmNotifyOnIssuSubscribeECM; // pvArg: a HAF_PARTNER_INFO
CFG_COMP_FSM_FN CFG_Comp_EcmConnectOnIssuWaitECM;
CFG_COMP_FSM_FN CFG_Comp_AutoExecOverOnISSUWaitAutoExec; // pvArg: the answer
CFG_COMP_FSM_FN CFG_Comp_PromptPrimaryNotifyOnISSUReady;

// An action of this class without content, to the ECM component.
uint32_t CFG_ProcUpgradeMsg(uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeUpgradeActionMsg(uint32_t uiClassId, uint16_t usLen, const void *pvRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendUpGradeMsg2Ecm(const void *pvObj, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetModifyLen(uint32_t uiFieldNum, CFG_LOCAL_DATA *pstLocal); // bytes

} // extern "C"
