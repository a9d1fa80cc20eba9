// Messages between the two boards' instances of the component: backup requests and their
// answers. They travel in network byte order; payloads are turned by their own type
// (ha/byte_order/payload_order.h). Short notices on the same channel: backup/notice.h.
#pragma once
#include "cfg.h"

inline constexpr uint8_t CFG_HA_FLAG_RSP = 0x80;
inline constexpr uint8_t CFG_HA_FLAG_HOST_ORDER = 0x04;

#pragma pack(push, 1)
struct CFG_HA_MSG_HEADER {
    uint16_t usLength; // of the whole message; always big-endian
    uint8_t ucFlags;
    uint8_t ucMsgType;  // CFG_HAI_BACKUP
    uint32_t uiTransNo; // always big-endian
    uint16_t usBakEvtType;
    uint16_t usTransFlag; // 1: the last request, and every answer
    uint16_t usBakObjId;
    uint8_t ucIsContiueIfFail;
    uint8_t ucMsgVersion; // CFG_BAK_FORMAT_VERSION in requests
    uint32_t uiSeqNo;     // from 1
    uint16_t usBlockNum;  // 1
    uint16_t usDataSize;  // of what follows
};
// Behind the header of a request, with the payload behind it.
struct CFG_HA_BLOCK_HEADER {
    uint16_t usType; // backup type
    uint16_t usLen;  // of the payload
};
// Behind the header of an answer.
struct CFG_HA_RESULT {
    uint16_t usType; // 0
    uint16_t usLen;  // 4
    uint32_t uiResult;
};
#pragma pack(pop)
static_assert(sizeof(CFG_HA_MSG_HEADER) == 24 && offsetof(CFG_HA_MSG_HEADER, usBakEvtType) == 8);
static_assert(offsetof(CFG_HA_MSG_HEADER, uiSeqNo) == 16 && sizeof(CFG_HA_BLOCK_HEADER) == 4 &&
              sizeof(CFG_HA_RESULT) == 8);

extern "C" {

// The only way out for a backup message, which is the platform's afterwards, sent or not.
uint32_t CFG_SendCfgHaiMsg(uint32_t uiReceiver, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

// Header fields between host and network order; other message types stay as they are. NTOH
// checks the message first: after a failure it must not be read.
uint32_t CFG_HA_ConvertMsgHTON(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_HA_ConvertMsgNTOH(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
// uiToNetwork 1: to network order.
uint32_t CFG_HA_SwapMsg(DMS_MSG *pstMsg, uint32_t uiToNetwork, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_HA_SwapReqMsg(DMS_MSG *pstMsg, uint32_t uiToNetwork, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_HA_SwapRspMsg(DMS_MSG *pstMsg, uint32_t uiToNetwork, CFG_LOCAL_DATA *pstLocal);

// Messages of the other board, in host order; requests go to the standby's side of the backup.
CFG_SUBIF_FN CFG_OnMsgSmpSubIfIsHa;
uint32_t CFG_SlaveProcBakReqMsg(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

// Debug prints; uiStage 1 before, 2 after the fields were turned. The last one notes events and
// types that nobody knows.
void CFG_HA_PrintReqMsg(uint32_t uiStage, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
void CFG_HA_PrintRspMsg(uint32_t uiStage, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
void CFG_CfgHaiMsgDebug(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
void CMF_HA_DiagBak(uint16_t usBakEvt, uint16_t usBakType, const char *szPlace, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
