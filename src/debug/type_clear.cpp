#include "debug/type_clear.h"

#include <algorithm>
#include <iterator>

#include "platform/log/track.h"
#include "session/lock/cmf_lock.h"

namespace
{

constexpr uint32_t RECORDS_TO_KEEP = 200;
constexpr uint32_t TYPE_TRACK = 80, TYPE_MODEL_TRACE = 92; // the platform's
constexpr uint32_t CLEARABLE[] = {0,  1,  4,  7,  9,  10, 11, 13, 16,  17,  20,  28,  32,  38,  45,  47, 50,
                                  60, 65, 70, 71, 75, 76, 80, 83, 116, 134, 136, 142, 143, 147, 156, 158};

bool IsType(uint32_t uiType)
{
    return uiType <= CFG_DBG_TYPE_MAX;
}

} // namespace

uint32_t CFG_DBG_ClearSpecialDebugType(uint32_t uiType)
{
    if (!IsType(uiType))
        return CFG_ERR_BASE;
    if (const CMF_DBG_DATA pfnClear = g_astCmfDebugInfoList[uiType].pfnDeleteOne)
        pfnClear(uiType, nullptr, 0, 0);
    return CFG_OK;
}

bool CFG_DBG_IsRecordNumberOK(uint32_t uiType, uint32_t)
{
    if (!IsType(uiType) || !g_astCmfDebugInfoList[uiType].uiRegistered)
        return false;
    const CMF_DEBUG_INFO &stInfo = g_astCmfDebugInfoList[uiType];
    if (KEL_MutexLock(stInfo.stMutex))
        return false;
    const bool bMany = stInfo.uiRecNum > RECORDS_TO_KEEP;
    PLT_MutexUnlock(stInfo.stMutex);
    return bMany;
}

bool CFG_DBG_DebugTypeCanBeDeleted(uint32_t uiType)
{
    return std::find(std::begin(CLEARABLE), std::end(CLEARABLE), uiType) != std::end(CLEARABLE) &&
           CFG_DBG_IsRecordNumberOK(uiType, 0);
}

uint32_t CFG_DBG_ClearCommonDebugType(uint32_t)
{
    for (uint32_t uiType = 0; IsType(uiType); ++uiType)
        if (uiType == CFG_DBG_TYPE_USER_OPERATION || CFG_DBG_DebugTypeCanBeDeleted(uiType))
            CMF_ResetDebugInfo(uiType);
    return CFG_OK;
}

uint32_t CFG_DBG_FormatClearDebugInfomation(uint32_t uiType, void *, CMF_DBG_PRINT, void *, const uint32_t *)
{
    return CFG_DBG_ClearDebugInfomation(uiType, nullptr, 0, 0);
}

uint32_t CFG_DBG_ClearDebugInfomation(uint32_t, void *, uintptr_t, uintptr_t)
{
    CFG_DBG_ClearCommonDebugType(0);
    CFG_DBG_ClearSpecialDebugType(TYPE_TRACK);
    TRACK_FreeSsnList();
    CMF_ResetDebugInfo(TYPE_MODEL_TRACE);
    CFG_ClearCmfLockHistoryRec();
    return CFG_OK;
}
