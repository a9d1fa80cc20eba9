// Health records: the newest texts of each kind, formatted by the component's handlers.
#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "platform/log/health.h"
#include "platform/log/log_text.h"
#include "platform/messaging/directory.h"

using namespace plt;

namespace
{

constexpr uint32_t TYPE_NUM = 24;
constexpr uint32_t RECORD_NUM = 100;
constexpr uint16_t SWITCH_OFF = 2;

CMF_PADS_INFO g_types[TYPE_NUM];
CMF_PADS_HANDLE g_handle = {nullptr, 1, 0, 0};

CMF_PADS_INFO *Of(uint32_t type)
{
    if (type >= TYPE_NUM)
        return nullptr;
    CMF_PADS_INFO &info = g_types[type];
    if (!info.stMutex)
        KEL_MutexInit(&info.stMutex);
    return &info;
}

void DropOldest(CMF_DBG_LIST &list)
{
    CMF_DBG_NODE *node = list.pstFirst;
    list.pstFirst = node->pstNext;
    (list.pstFirst ? list.pstFirst->pstPrev : list.pstLast) = nullptr;
    --list.uiNum;
    free(node);
}

#pragma pack(push, 1)
// A record as the query answers it, numbers in host order.
struct HealthRow {
    uint32_t type, cid;
    uint16_t year;
    uint8_t month, day, hour, minute, second;
    char component[64];
    char text[1024];
};
#pragma pack(pop)
static_assert(sizeof(HealthRow) == 1103 && offsetof(HealthRow, text) == 79);

} // namespace

uint32_t CMF_RegisterPadsInfo(const CFG_PADS_TYPE_REG_ROW *pstRow)
{
    if (!pstRow)
        return PLT_ERR_NULL;
    CMF_PADS_INFO *info = Of(pstRow->uiType);
    if (!info)
        return PLT_ERR_ARGUMENT;
    info->pfnInsert = pstRow->pfnInsert;
    return 0;
}

uint32_t CMF_UnRegisterPadsInfo(uint32_t uiType)
{
    CMF_PADS_INFO *info = Of(uiType);
    if (!info)
        return PLT_ERR_ARGUMENT;
    KEL_MutexLock(info->stMutex);
    while (info->stList.pstFirst)
        DropOldest(info->stList);
    info->pfnInsert = nullptr;
    PLT_MutexUnlock(info->stMutex);
    return 0;
}

uint32_t CMF_InsertPadsInfo(uint32_t uiType, void *pData, uintptr_t uPara1, uintptr_t uPara2, CFG_LOCAL_DATA *)
{
    CMF_PADS_INFO *info = Of(uiType);
    return info && info->pfnInsert ? info->pfnInsert(uiType, pData, uPara1, uPara2) : 0;
}

uint32_t CMF_PADS_InsertOneHealthInfoNode(uint32_t uiType, const char *szText, uint32_t uiLen)
{
    if (!szText)
        return PLT_ERR_NULL;
    CMF_PADS_INFO *info = Of(uiType);
    if (!info)
        return PLT_ERR_ARGUMENT;
    if (g_handle.usSwitch == SWITCH_OFF)
        return 0;
    auto *node = static_cast<CMF_DBG_NODE *>(calloc(1, sizeof(CMF_DBG_NODE) + sizeof(CMF_PADS_REC)));
    if (!node)
        return PLT_ERR_MEMORY;
    node->uiSize = sizeof(CMF_PADS_REC);
    auto *rec = reinterpret_cast<CMF_PADS_REC *>(node + 1);
    rec->stTime = LocalTime();
    rec->uiType = uiType;
    size_t length = strnlen(szText, std::min<size_t>(uiLen, sizeof(rec->szText) - 1));
    memcpy(rec->szText, szText, length);

    KEL_MutexLock(info->stMutex);
    CMF_DBG_LIST &list = info->stList;
    if (list.uiNum == RECORD_NUM)
        DropOldest(list);
    node->pstPrev = list.pstLast;
    (list.pstLast ? list.pstLast->pstNext : list.pstFirst) = node;
    list.pstLast = node;
    ++list.uiNum;
    PLT_MutexUnlock(info->stMutex);
    return 0;
}

CMF_PADS_HANDLE *CMF_PADS_GetPadsHandle(void)
{
    return &g_handle;
}

CMF_PADS_INFO *CMF_PADS_GetPadsInfo(uint32_t uiType)
{
    return Of(uiType);
}

uint32_t CMF_PADS_AddOneHealthInfo(const CMF_PADS_REC *pstRec, uint8_t *pucOut)
{
    if (!pstRec || !pucOut)
        return PLT_ERR_NULL;
    const QEB_SYSTIME &time = pstRec->stTime;
    HealthRow row{.type = pstRec->uiType,
                  .cid = CFG_GetComponetIDByLoc(PLT_TYPE_CFG, 0),
                  .year = time.usYear,
                  .month = time.ucMonth,
                  .day = time.ucDay,
                  .hour = time.ucHour,
                  .minute = time.ucMinute,
                  .second = time.ucSecond,
                  .component = "CFG"};
    memcpy(row.text, pstRec->szText, sizeof(row.text));
    memcpy(pucOut, &row, sizeof(row));
    return 0;
}
