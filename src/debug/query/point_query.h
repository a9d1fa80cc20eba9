// Shows what a configuration point has changed, ten differences at a time.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_CLASS_POINT_INFO = 0x0815212B;
// Counts rows, and a changed record makes two of them, so a page that stands at nine can end with
// eleven.
inline constexpr uint32_t CFG_POINT_INFO_ROW_NUM = 10;

#pragma pack(push, 1)
// Layout of a row as the tool receives it: 4 + 4 + 4 + 128 + 4 bytes, without padding.
struct CFG_POINT_INFO_ROW {
    uint32_t uiKind;
    // May be more than aucData holds.
    uint32_t uiLen;
    uint32_t uiValue;
    uint8_t aucData[128];
    uint8_t aucReserved[4];
};
#pragma pack(pop)
static_assert(sizeof(CFG_POINT_INFO_ROW) == 144);

extern "C" {

CFG_MSG_FN CFG_DBG_QueryConfigPointinfo;
uint32_t CFG_QueryConfigPointInfoProc(DMS_MSG *pstReq, uint32_t uiPointId, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp);
uint32_t CFG_QueryConfigPointInfoCancel(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp);
// Reads one page; 1 in *puiDone means no further page.
uint32_t CFG_ExecQueryConfigPoint(void *pvDiff, uint32_t uiPointId, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                                  DMS_MSG *pstRsp);
void CFG_FreeQueryConfigPointHandle(void *pvDiff, CFG_LOCAL_DATA *pstLocal); // a CFG_USER_DATA_FREE

} // extern "C"
