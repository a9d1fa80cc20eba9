// Trace records of dynamic data: what generators sent and what consumers got, each the last
// hundred. The displays also show both registries.
#pragma once
#include "cfg.h"

inline constexpr uint32_t RDM_DBG_GENERATOR = 73; // kinds of trace records
inline constexpr uint32_t RDM_DBG_CONSUMER = 74;
inline constexpr uint32_t RDM_DBG_MAX_NUM = 100;

struct RDM_DBG_REC {
    QEB_SYSTIME stTime;
    uint32_t uiCompId; // the generator or consumer
    uint32_t uiTransNo;
    uint16_t usSsnID;
    uint16_t usOperation;
    uint32_t uiClassId;
    uint32_t uiResult;
    uint8_t aucData[32]; // the record's beginning
};
static_assert(sizeof(RDM_DBG_REC) == 64 && offsetof(RDM_DBG_REC, aucData) == 32);

extern "C" {

uint32_t RDM_DBG_RegisteDebugInfo(CFG_LOCAL_DATA *pstLocal);
void RDM_DBG_UnRegisteDebugInfo(CFG_LOCAL_DATA *pstLocal);

// Write one trace record. pvRec may be null: a record without data.
uint32_t RDM_DBG_InsertGeneratorData(uint32_t uiGenerator, uint32_t uiTransNo, uint16_t usSsnID, uint16_t usOperation,
                                     uint32_t uiClassId, uint32_t uiResult, uint16_t usRecLen, const void *pvRec);
uint32_t RDM_DBG_InsertConsumerData(uint32_t uiConsumer, uint32_t uiTransNo, uint16_t usSsnID, uint16_t usOperation,
                                    uint32_t uiClassId, uint32_t uiResult, uint16_t usRecLen, const void *pvRec);

// What the trace's table of kinds holds. pData is an RDM_DBG_REC.
uint32_t RDM_DBG_InsertGeneratorInfo(uint32_t uiType, void *pData, uintptr_t uPara1, uintptr_t uPara2);
uint32_t RDM_DBG_InsertConsumerInfo(uint32_t uiType, void *pData, uintptr_t uPara1, uintptr_t uPara2);
uint32_t RDM_DBG_FormatGeneratorInfo(uint32_t uiType, void *pOutput, CMF_DBG_PRINT pfnPrint, void *pReserved,
                                     const uint32_t *puiWords);
uint32_t RDM_DBG_FormatConsumerInfo(uint32_t uiType, void *pOutput, CMF_DBG_PRINT pfnPrint, void *pReserved,
                                    const uint32_t *puiWords);

} // extern "C"
