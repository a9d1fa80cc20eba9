// The classes that stay open while the system is locked or waits for a second restore.
//
// There is one list or none. Without a list, or with a disabled one, every class is open.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

struct MIM_WHITE_LIST {
    uint32_t uiEnable, uiInfoCode, uiNum, *puiCid; // ascending
};

// The enabled list, or null.
MIM_WHITE_LIST *MIM_ClassWhiteList_GetInstance(void);
MIM_WHITE_LIST *MIM_ClassWhiteList_Ready(void);
// Puts a new, enabled list in the place of the old one: the classes that the model opens
// while the system is locked (condition 0) or a second restore is awaited (1). An empty list
// is a list: then nothing is open.
uint32_t MIM_ClassWhiteList_MakeReadyByCond(uint32_t uiCond, uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal);
void MIM_ClassWhiteList_SetEnableState(MIM_WHITE_LIST *pstList, uint32_t uiEnable);
void MIM_ClassWhiteList_Destroy(void);
bool MIM_ClassWhiteList_IsWhite(const MIM_WHITE_LIST *pstList, uint32_t uiCid);
// Add the list's information code to those that the present answer collects, with the names
// of the first 8 open classes: actions, or what can be edited.
uint32_t MIM_ClassWhiteList_BuildActionInfoCode(const MIM_WHITE_LIST *pstList, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_ClassWhiteList_BuildEditInfoCode(const MIM_WHITE_LIST *pstList, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
