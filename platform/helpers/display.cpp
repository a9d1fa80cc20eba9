#include "platform/helpers/display.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <span>

#include "platform/log/log.h"
#include "platform/model/class.h"

bool CFG_IsPassWordTypeByCid(uint32_t uiClassId, CFG_LOCAL_DATA *)
{
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(uiClassId);
    return !info || std::ranges::any_of(std::span(info->pstField, info->usFieldNum),
                                        [](const MIM_FIELD_INFO &field) { return field.ucFlags & PLT_FIELD_SECRET; });
}

bool CFG_IsPassWordTypeByCidFid(uint32_t, uint32_t uiClassId, uint32_t uiFieldPos, CFG_LOCAL_DATA *)
{
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(uiClassId);
    return !info || uiFieldPos >= info->usFieldNum || info->pstField[uiFieldPos].ucFlags & PLT_FIELD_SECRET;
}

void MIB_LIB_DebugRsltseq(uint32_t uiRet, CFG_LOCAL_DATA *)
{
    CMF_Debug("results of a commit: 0x%x", uiRet);
}

void MIB_LIB_DBG_InsertMimRsltRec(const void *, uint32_t uiNum, CFG_LOCAL_DATA *)
{
    CMF_Debug("results of a commit: %u records", uiNum);
}

void BYTEORDER_PrintMsg(const char *szFormat, ...)
{
    if (!CMF_LOG_ON(8))
        return;
    char line[1024];
    va_list args;
    va_start(args, szFormat);
    vsnprintf(line, sizeof line, szFormat, args);
    va_end(args);
    CMF_Debug("%s", line);
}
