// Remembers the last starts of the device in a file: versions, startup file, way of restoring.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_STARTUP_INFO_NUM = 20;
inline constexpr char CFG_STARTUP_INFO_VERSION[] = "1.0";

struct CFG_STARTUP_INFO_HEAD {
    char szVersion[8];
    uint8_t ucByteOrder; // 1 as written; anything else: the records are in the other order
    uint8_t ucRecNum;
    uint16_t usReserved;
};
static_assert(sizeof(CFG_STARTUP_INFO_HEAD) == 12);

// The oldest first, directly behind the head.
struct CFG_STARTUP_INFO_REC {
    char LastPkgVersion[256];
    char currPkgVersion[256];
    char currStartupName[128];
    uint32_t startupMode; // CFG_RESTORE_TYPE
    CMF_DATETIME stTime;
};
static_assert(sizeof(CFG_STARTUP_INFO_REC) == 652 && offsetof(CFG_STARTUP_INFO_REC, startupMode) == 640);

extern "C" {

uint32_t CFG_DBG_UpdateStartupInfoRec(CFG_LOCAL_DATA *pstLocal); // this start; once

// Between the file and the trace's store.
uint32_t CFG_RestoreStartupInfo(uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveStartupInfo(uint32_t uiNum, CFG_LOCAL_DATA *pstLocal);
int32_t CFG_OpenStartupInfoFile(uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal); // a file handle; negative on failure
uint32_t CFG_GetStartupInfoFile(char *szPath, uint32_t uiSize);
uint32_t CFG_DeleteStartupInfoFile(CFG_LOCAL_DATA *pstLocal);

void CFG_InitStartupTraceHeader(CFG_STARTUP_INFO_HEAD *pstHead, uint32_t uiNum);
void CFG_SetStartupDebugInfo(CFG_STARTUP_INFO_REC *pstRec, const char *szStartupName, uint32_t uiRestoreType,
                             CFG_LOCAL_DATA *pstLocal);
bool CFG_IsStartupInfoSame(const CFG_STARTUP_INFO_REC *pstA, const CFG_STARTUP_INFO_REC *pstB);
void CFG_BO_DATA_ReversestartupInfo(CFG_STARTUP_INFO_REC *pstRec);

// Debug type 155.
uint32_t CFG_DBG_InsertStartupInfoRec(uint32_t uiType, void *pData, uintptr_t uPara1, uintptr_t uPara2);
uint32_t CFG_DBG_FormatStartupInfoRec(uint32_t uiType, void *pOutput, CMF_DBG_PRINT pfnPrint, void *pReserved,
                                      const uint32_t *puiWords);

} // extern "C"
