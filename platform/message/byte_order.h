// Byte order. All boards and partners run on machines of one kind, so everything travels in
// this board's order; the conversions are there for a board that is different.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

// Whether a message of the configuration interface has to be converted on its way. The two
// conversions swap the fields of the head in place, never the length and transaction number.
bool CMF_IsCfgiNeedTranslate(uint8_t ucIntf, uint8_t ucSubIntf, uint8_t ucMsgType);
uint32_t CMF_CFGI_ConvertMsgHTON(DMS_MSG *pstMsg);
uint32_t CMF_CFGI_ConvertMsgNTOH(DMS_MSG *pstMsg);

// The first look at a received application message or packet-trace notice. Its lengths are
// checked here and nowhere else: later readers of its head and of a query's conditions rely on
// it. Then it is marked (flag 0x04) when its sender's board has this board's byte order.
uint32_t CMF_MsgByteOrderRedemption(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
// Converts a message that is not marked, or one for a board of the other order.
uint32_t CMF_ReverseReceivedAppMsg(DMS_MSG *pstMsg, uint32_t uiSendCid, uint32_t uiRecvCid, uint8_t ucIntf,
                                   uint8_t ucSubIntf, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_ReverseAppMsgBeforeSendIfNecessay(DMS_MSG *pstMsg, uint32_t uiSendCid, uint32_t uiRecvCid, uint8_t ucIntf,
                                               uint8_t ucSubIntf, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_ReverseReceivedImiMsg(DMS_MSG *pstMsg, uint32_t uiSendCid, uint32_t uiRecvCid, uint8_t ucIntf,
                                   uint8_t ucSubIntf, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_GetByteOrderByLocid(uint32_t uiLocId, uint32_t *puiByteOrder); // 1: this board's

// For tests: heads of the configuration interface travel big-endian; a board is of the other order (0).
void PLT_SetWireOrder(int bBigEndian);
void PLT_SetByteOrder(uint32_t uiBoard, uint32_t uiOrder);

} // extern "C"
