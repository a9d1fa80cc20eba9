// Health records: the newest 100 of each of 24 types.
#pragma once
#include "platform/log/trace_record.h"

extern "C" {

#pragma pack(push, 4)
struct CFG_PADS_TYPE_REG_ROW {
    uint32_t uiType;
    uint32_t uiKind; // 2
    CMF_DBG_DATA pfnInsert;
    void *apfnSpare[2];
};
#pragma pack(pop)
static_assert(sizeof(CFG_PADS_TYPE_REG_ROW) == 32);

struct CMF_PADS_REC {
    QEB_SYSTIME stTime;
    uint32_t uiType;
    char szText[1024];
};
struct CMF_PADS_INFO {
    KEL_MUTEX stMutex;
    CMF_DBG_LIST stList;
    CMF_DBG_DATA pfnInsert;
};
struct CMF_PADS_HANDLE {
    KEL_MUTEX *pstMutex;
    uint16_t usSwitch /* 1 */, usCliSwitch, usCfgAppSwitch /* 0 */;
};

uint32_t CMF_RegisterPadsInfo(const CFG_PADS_TYPE_REG_ROW *pstRow);
uint32_t CMF_UnRegisterPadsInfo(uint32_t uiType);
uint32_t CMF_InsertPadsInfo(uint32_t uiType, void *pData, uintptr_t uPara1, uintptr_t uPara2, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_PADS_InsertOneHealthInfoNode(uint32_t uiType, const char *szText, uint32_t uiLen);
CMF_PADS_HANDLE *CMF_PADS_GetPadsHandle(void);
CMF_PADS_INFO *CMF_PADS_GetPadsInfo(uint32_t uiType);
uint32_t CMF_PADS_AddOneHealthInfo(const CMF_PADS_REC *pstRec, uint8_t *pucOut);

} // extern "C"
