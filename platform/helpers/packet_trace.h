// Traces of packets, as users have configured them: ordinary objects in the running database of the
// board's logical system.
//
// No match in a list is success, null and 0; a single record that is missing is PLT_ERR_NOT_FOUND.
#pragma once
#include <cstdint>

#include "platform/forward.h"

inline constexpr uint32_t CFG_CLASS_PKT_HANDLE = 0x0D380505;
inline constexpr uint32_t CFG_CLASS_PKT_OUTPUT = 0x0D380506;
inline constexpr uint32_t CFG_CLASS_PKT_FILTER = 0x0D380508;

extern "C" {

// The records are the fields of their classes, in that order.
#pragma pack(push, 1)
struct CFG_PKT_HANDLE { // CFG_CLASS_PKT_HANDLE
    uint32_t uiVsId, uiHandle, uiState, uiNeedDebugging, uiTimeOut;
};
struct CFG_PKT_FILTER { // CFG_CLASS_PKT_FILTER: what a session wants to see
    uint16_t usSessionId;
    uint8_t ucType5, ucType6, ucType4, ucType2, ucType3, ucType1, ucDir1, ucDir2;
};
struct CFG_PKT_OUTCTRL { // CFG_CLASS_PKT_OUTPUT: where a handle's output goes, and whose it is
    uint32_t uiHandle;
    uint8_t ucTerminalType, ucFileType, ucSpare, ucOutlive;
    uint32_t uiSessionId;
    char acOutputFile[128];
};
#pragma pack(pop)
static_assert(sizeof(CFG_PKT_HANDLE) == 20 && sizeof(CFG_PKT_FILTER) == 10 && sizeof(CFG_PKT_OUTCTRL) == 140);

uint32_t CFG_PktGetTrcHandle(uint32_t uiHandle, CFG_PKT_HANDLE *pstHandle, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PktGetTrcOutCtrl(uint32_t uiHandle, CFG_PKT_OUTCTRL *pstCtrl, CFG_LOCAL_DATA *pstLocal);
// The filter of the session that owns the handle.
uint32_t CFG_PktGetTrcOutFilter(uint32_t uiHandle, CFG_PKT_FILTER *pstFilter, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_PktGetAllTrcHandle(uint32_t *puiNum, uint32_t **ppuiHandle, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PktGetAllTrcHandleBySession(uint16_t usSessionId, uint32_t *puiNum, uint32_t **ppuiHandle,
                                         CFG_LOCAL_DATA *pstLocal);
// Sessions that own a handle or a filter, each once.
uint32_t CFG_PktGetAllTrcSessionIDList(uint32_t *puiNum, uint16_t **ppusSessionId, CFG_LOCAL_DATA *pstLocal);
bool CFG_PktIsExsitTrcOutFilter(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// Writes the state into the record at once, without a commit.
uint32_t CFG_PktSetTrcHandleState(uint32_t uiHandle, uint32_t uiState, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
