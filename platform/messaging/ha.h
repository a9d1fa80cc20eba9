// The high-availability framework: which board is active, who has come and gone, and the
// orders by which a board starts, takes over and stops.
//
// Orders come as messages on interface 0, sub-interface 0x24: the common head, the type at
// offset 3, data from offset 8 in host order. The component answers with the functions here.
#pragma once
#include <cstdint>

#include "platform/forward.h"

enum PLT_HA_TYPE : uint8_t {
    PLT_HA_START_WORK = 0x08,
    PLT_HA_PROMPT_PRIMARY = 0x09,
    PLT_HA_STOP_PRIMARY = 0x0A,
    PLT_HA_NEW_BACKUP = 0x0B,   // u32 component identifier of the standby board
    PLT_HA_BACKUP_READY = 0x0C, // never posted: the answer of HAF_SendBackupReady is kept here
    PLT_HA_BACKUP_GONE = 0x0D,
    PLT_HA_PARTNER_STATUS = 0x10, // HAF_PARTNER_INFO
    PLT_HA_STOP_WORK = 0x16,
    PLT_HA_OVERLOAD = 0x17,      // u32 kind (1, 2), u32 state (1 begins, 2 ends)
    PLT_HA_SUBS_OVERLOAD = 0x25, // u32 count, then HAF_OVLOAD_INFO each
    PLT_HA_CPU_OVERLOAD = 0x96,  // u32 level (4: second-stage alarm)
};

extern "C" {

extern uint32_t g_uiEcmRunningNum; // command partners that run now

struct HAF_PARTNER_INFO {
    uint32_t hSlaveId, uiStatus /* 0 up, 1 down */, uiRes2, uiRes3, uiCause /* 4 removed for good, else 0 */, uiRes5,
        uiRes6;
};
static_assert(sizeof(HAF_PARTNER_INFO) == 28);
struct HAF_OVLOAD_SUBS {
    uint32_t uiSubsType, uiType, uiRes;
};
struct HAF_OVLOAD_INFO {
    uint32_t uiSubsType, uiType, uiRes, uiState;
};
inline constexpr uint32_t PLT_OVERLOAD_BEGINS = 1, PLT_OVERLOAD_ENDS = 2; // of uiState

uint32_t HAF_GetSelfHaState(uint32_t uiCid, uint32_t *puiRole); // 0 active, 1 standby, 2 undecided

// From now on the component hears of every change of these partners, and at once of those
// that are up. Subscribing again reports again. Partner 0 is ignored.
inline constexpr uint32_t PLT_SUBSCRIBE_STATUS = 2; // a kind
uint32_t HAF_Subscribe(uint32_t uiCid, uint32_t uiKind, uint32_t uiNum, const uint32_t *puiPartner);
uint32_t HAF_UnSubscribe(uint32_t uiCid, uint32_t uiKind, uint32_t uiNum, const uint32_t *puiPartner);
uint32_t HAF_GetPartnerInfo(const DMS_MSG *pstMsg, HAF_PARTNER_INFO *pstInfo); // another message: PLT_ERR_DAMAGED
uint32_t HAF_PartnerStatusAck(const DMS_MSG *pstMsg);

// Answers to the orders. Result 0 means done; they move the framework on.
uint32_t HAF_SendStartWorkRsp(uint32_t uiCid, uint32_t uiResult);
uint32_t HAF_SendPromptPrimaryRsp(uint32_t uiCid, uint32_t uiResult);
uint32_t HAF_SendStopPrimaryRsp(uint32_t uiCid, uint32_t uiResult);
uint32_t HAF_SendStopWorkRsp(uint32_t uiCid, uint32_t uiResult);
uint32_t HAF_SendNewBackupAck(uint32_t uiCid);
uint32_t HAF_SendBackupGoneAck(uint32_t uiCid);
uint32_t HAF_SendBackupReady(uint32_t uiCid, uint32_t uiResult);        // the standby has a copy of everything
uint32_t HAF_GetBackupCompCid(const DMS_MSG *pstMsg, uint32_t *puiCid); // from a new-backup order

// Logged. Mode 2, from either board, has the standby's component made anew and filled.
uint32_t HAF_ReportSelfFailureWithLog(uint32_t uiCid, uint32_t uiMode, uint32_t uiCode, const char *pszText);

// The same on purpose: without a report, and without the pause that a repeated failure brings.
void PLT_HaRenewStandby(void);
// Before the reboot of the whole system: the standby does not take over. It reboots when it has handled
// what it was sent.
void PLT_HaRebootStandby(void);
// Whether another process that is alive has this identifier. PLT_CFG_PID: whether the other board is active.
bool PLT_IsElsewhere(uint32_t uiId);

// Overload notices of these types. The handle reads one; it holds as many entries as really
// are in the message.
uint32_t HAF_SubscribeOvLoad(uint32_t uiCid, uint32_t uiNum, const HAF_OVLOAD_SUBS *pstSubs);
void *HAF_CreateOvLoadSubsHandle(const DMS_MSG *pstMsg);
uint32_t HAF_GetOvLoadSubsCount(const void *pvHandle);
const HAF_OVLOAD_INFO *HAF_GetOvLoadSubsInfo(const void *pvHandle, uint32_t uiIndex);
void HAF_DeleteOvLoadSubsHandle(void *pvHandle);

} // extern "C"
