// Partners report themselves up and connections to them are made, until all that a start or a
// switch-over waits for are there.
#pragma once
#include "cfg.h"

// DbmsState, AdmState and CliState of the local data begin with these.
inline constexpr uint32_t CFG_PARTNER_UP = 1;
inline constexpr uint32_t CFG_PARTNER_CONNECTED = 2;
inline constexpr uint32_t CFG_PARTNER_CONN_CAPACITY = 100;

inline constexpr uint32_t CFG_STATUS_UP = 0; // HAF_PARTNER_INFO::uiStatus

extern "C" {

CFG_SUBIF_FN CFG_OnMsgHaMsgTypeIsSubscribe;
uint32_t CFG_ProcDbmsStateNotify(const HAF_PARTNER_INFO *pstInfo, uint32_t uiReserved, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ProcAdmStateNotify(const HAF_PARTNER_INFO *pstInfo, uint32_t uiReserved, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ProcEcmStateNotify(const HAF_PARTNER_INFO *pstInfo, uint32_t uiReserved, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ProcToolsStateNotify(DMS_MSG *pstMsg, const HAF_PARTNER_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_CreateAllPartnerCompsCocketConnect(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreatePartnerCompCocketConnect(uint32_t uiCid, uint32_t uiCapacity, CFG_LOCAL_DATA *pstLocal);

// A connection is there.
uint32_t CFG_CocketConnectProc(uint32_t uiPeerCid, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DbmsCocketConnectProc(uint32_t uiPeerCid, uint16_t usCompState, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AdmCocketConnectProc(uint32_t uiPeerCid, uint16_t usCompState, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CliCocketConnectProc(uint32_t uiPeerCid, uint16_t usCompState, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_EcmCocketConnectProc(uint32_t uiPeerCid, uint16_t usCompState, CFG_LOCAL_DATA *pstLocal);

// State machine. The first two get a HAF_PARTNER_INFO.
CFG_COMP_FSM_FN CFG_Comp_SubscribeNotifyOnSubscribeWait;
CFG_COMP_FSM_FN CFG_Comp_SubscribeNotifyOnSwitchSubscribeWait;
CFG_COMP_FSM_FN CFG_Comp_DBRestoreConnectOverOnConnectWait;
CFG_COMP_FSM_FN CFG_Comp_BuildrunRestoreConnectOverOnConnectWait;

int32_t CFG_SortComapreUint32(const void *pvA, const void *pvB);

} // extern "C"
