// What a failed backup leads to: a record, a notice to the other board, or the restart of one.
#pragma once
#include "backup/transaction.h"

enum CFG_HA_POLICY : uint32_t {
    CFG_HA_POLICY_NONE = 0, // nothing to do
    CFG_HA_POLICY_1 = 1,    // no failure uses it
    CFG_HA_POLICY_SEND_FAILED = 2,
    CFG_HA_POLICY_3 = 3,         // no failure uses it
    CFG_HA_POLICY_NO_ANSWER = 4, // the standby is to be filled anew
    CFG_HA_POLICY_STANDBY_FAILED = 5,
    CFG_HA_POLICY_EFFECT_NO_SPACE = 6,
    CFG_HA_POLICY_EFFECT_FAILED = 7,
    CFG_HA_POLICY_ANSWER_FAILED = 8,
    CFG_HA_POLICY_SILENT = 9,
    CFG_HA_POLICY_ASYNC = 10, // the master says that this standby is not in step
    CFG_HA_POLICY_BATCH = 11,
    CFG_HA_POLICY_BUTT = 16,
};

struct CFG_VR_CTRL_CB;

// Nothing that the domain had under way goes on: queues, locks and lists are empty. It stays.
void RenewDomain(CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal);
// The standby hears that it is to be filled anew, if there was no memory to tell it. Until then it gets nothing more.
void RepeatDueNotice(CFG_LOCAL_DATA *pstLocal);

extern "C" {

typedef uint32_t CFG_HA_ACTION_FN(CFG_LOCAL_DATA *pstLocal);
extern const CFG_KEY_ROW<CFG_HA_ACTION_FN *> g_astCfgHaPolicyFunc[];

// pstTrans may be null.
uint32_t CFG_ExecHaPolicyOnException(uint32_t uiHaPolicy, const CFG_BAK_TRANS *pstTrans, uint32_t uiResult,
                                     CFG_LOCAL_DATA *pstLocal);
CFG_HA_ACTION_FN *CFG_GetHaPolicyFunc(uint32_t uiHaPolicy, CFG_LOCAL_DATA *pstLocal);
CFG_HA_ACTION_FN CFG_HaActionDoNothing;
CFG_HA_ACTION_FN CFG_HaActionRebootSelf;
CFG_HA_ACTION_FN CFG_HaActionNotifyPeerAsync;

// Steps of becoming master.
uint32_t CFG_VsConfigRestoreOnPromPrimary(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InitVrCtrlInfoOnPromPrimary(CFG_LOCAL_DATA *pstLocal);

} // extern "C"
