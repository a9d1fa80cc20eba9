// Byte order of what travels between boards: always big-endian on the wire.
//
// Each call swaps every field of more than one byte in place, so the same call serves both
// ways. uiDir 1: the data are in host order now; 0: they come from the wire. Nothing beyond the
// given length is touched.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

// uiNoFlags 0: a row; 1: the field values alone.
uint32_t MIM_Byteorder_ReverseDimCfgClassRec(const MIM_CLASS_INFO *pstInfo, uint32_t uiNoFlags, uint32_t uiRsv,
                                             void *pRec, CFG_LOCAL_DATA *pstLocal);
// Records of the index book and of the counters; the length becomes that of one record.
uint32_t MIM_ByteOrder_ReverseSysIndexBookTableRec(void *pRec, uint32_t uiDir, uint32_t *puiLen,
                                                   CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_ByteOrder_ReverseIndexMngTableRec(void *pRec, uint32_t uiDir, uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal);
// The head of an application message, and in requests of types 0, 1, 2 and 19 the blocks, atoms
// and their records. An atom of an unknown class: without its record.
uint32_t MIM_ReverseAppcfgiMsg(void *pMsg, uint32_t uiLen, uint32_t uiDir, CFG_LOCAL_DATA *pstLocal);
// A running database's description, 15,572 bytes. What the depository keeps at its end stays.
uint32_t MIM_ReverseRdbDescStruct(void *pDesc, uint32_t uiLen, uint32_t uiDir, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_BO_HA_ConfigPointReverse(uint32_t uiLen, void *pData, uint32_t uiDir, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_BO_HA_FileExtraReverse(uint32_t uiLen, void *pData, uint32_t uiDir, CFG_LOCAL_DATA *pstLocal);
// 36 bytes: the address family, and with an IPv4 one the address behind it.
void MIM_ReverseTerminalInfoStruct(void *pTerm, uint32_t uiDir);
void MIM_ReverseCfgSysTimeStruct(void *pTime);           // CMF_DATETIME
void MIM_Byteorder_ReverseKelSystimeStruct(void *pTime); // QEB_SYSTIME
// Brings a restored database into this board's order, if it is not.
uint32_t MIM_ByteOrder_ReverseRdbData(const char *szName, const char *szDir, uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
