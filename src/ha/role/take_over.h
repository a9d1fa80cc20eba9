// The standby becomes the active board. This is the road of a take-over; in brackets: only in an upgrade. The states
// are the component's, and the functions stand in this header, ha/partner_connection.h, restore/ready_road.h and
// ha/data_ready.h.
//
//   component's state            who works                  whose answer goes on in
//   INIT                         HA framework: take over    CFG_OnMsgHaMsgTypeIsPromptPrimary
//   SWITCH_SUBSCRIBE_WAIT        partners: they are there   CFG_Comp_SubscribeNotifyOnSwitchSubscribeWait
//   SWITCH_CONNECT_WAIT          partners: connected        CFG_Comp_AutoExecBeforeOnSwitchConnectWait
//   AUTOEXEC_BEFORE              ECM: a script              CFG_Comp_SwitchConnectOnSwitchConnectWait
//   SWITCH_ADM_DATA_READY_WAIT   ADM: has its data          CFG_Comp_AdmDataReadyOverOnSwitchAdmDataReadyWait
//   [BUILDRUN_WAIT_ONISSU]       the upgrade: is over       the same
//   SWITCH_DBMS_DATA_READY_WAIT  DBMS: has its data         CFG_Comp_DbmsDataReadyOverOnSwitchDbmsDataReadyWait
//   SWITCH_AUTOEXEC_WAIT         ECM: a script              CFG_Comp_AutoExecOverOnSwitchAutoExecWait
//   DATA_READY
//
// What the old active board had left is taken up on the way:
//   at once, in the first function        events that have come whole are finished; sessions that were committing or
//                                         rolling back get their locks (interrupted_session.h); a trial whose time
//                                         runs is confirmed, and one that was being taken back is taken back again
//   as soon as the partners are there     edits are taken
//   when the DBMS has its data            commits are taken, and those that have found no room are kept
//   at the next tick after that, 3 s      interrupted commits and rollbacks go on (take_over_lock.h), then an
//                                         initialisation of all configuration ends (session/config_init_all.h)
//
// The first function is one call: no partner's answer comes between its steps. It refuses while the board is being
// filled, and once it has told the framework that it has taken over, nothing leads back.
#pragma once
#include "cfg.h"

extern "C" {

CFG_SUBIF_FN CFG_OnMsgHaMsgTypeIsPromptPrimary;
CFG_COMP_FSM_FN CFG_Comp_PromptPrimaryNotifyOnInit;
uint32_t CFG_RestoreSysResvSsn(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetConfigIdOnISSU(CFG_LOCAL_DATA *pstLocal); // both boards count from the same number again

} // extern "C"
