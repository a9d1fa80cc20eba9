#include "platform/model/white_list.h"

#include <algorithm>
#include <vector>

#include "platform/message/message.h"
#include "platform/model/class_block.h"
#include "platform/model/table.h"

using namespace model;

namespace
{

constexpr uint32_t NAMES_IN_ANSWER = 8, TEXT = 25;

bool g_exists;
MIM_WHITE_LIST g_list;
std::vector<uint32_t> g_classes; // what the list shows

uint32_t Build(const MIM_WHITE_LIST *list, bool actions, CFG_LOCAL_DATA *local)
{
    const ClassBlock *block = Model();
    if (!list || !block || !CMF_LOCATION_GetInfoCodeManager(local))
        return PLT_OK;
    CFG_INFOCODE_PARAS answer{};
    answer.uiInfoCode = list->uiInfoCode;
    for (uint32_t i = 0; i < list->uiNum && answer.uiParaNum < NAMES_IN_ANSWER; ++i) {
        const MIM_CLASS_INFO *info = block->Find(list->puiCid[i]);
        if (!info || (KindOf(info->uiCid) == PLT_KIND_ACTION) != actions)
            continue;
        answer.auiType[answer.uiParaNum] = TEXT;
        answer.auiLen[answer.uiParaNum] = static_cast<uint32_t>(strlen(info->acName) + 1);
        answer.apvValue[answer.uiParaNum++] = info->acName;
    }
    return CMF_InfoCodeParas_BuildInfoCode(&answer, local);
}

} // namespace

MIM_WHITE_LIST *MIM_ClassWhiteList_GetInstance(void)
{
    return g_exists && g_list.uiEnable ? &g_list : nullptr;
}
MIM_WHITE_LIST *MIM_ClassWhiteList_Ready(void)
{
    return MIM_ClassWhiteList_GetInstance();
}

uint32_t MIM_ClassWhiteList_MakeReadyByCond(uint32_t uiCond, uint32_t uiInfoCode, CFG_LOCAL_DATA *)
{
    const ClassBlock *block = Model();
    if (!block)
        return Report(PLT_ERR_NOT_FOUND, "no model");
    uint8_t bit = uiCond ? WHITE_WHILE_RESTORE_WAITS : WHITE_WHILE_LOCKED;
    g_classes.clear();
    for (const MIM_CLASS_INFO &info : block->Classes())
        if (block->White(info.uiCid) & bit)
            g_classes.push_back(info.uiCid);
    g_list = {1, uiInfoCode, static_cast<uint32_t>(g_classes.size()), g_classes.data()};
    g_exists = true;
    return PLT_OK;
}

void MIM_ClassWhiteList_SetEnableState(MIM_WHITE_LIST *pstList, uint32_t uiEnable)
{
    if (pstList)
        pstList->uiEnable = uiEnable;
}

void MIM_ClassWhiteList_Destroy(void)
{
    g_exists = false;
    g_classes.clear();
    g_list = {};
}

bool MIM_ClassWhiteList_IsWhite(const MIM_WHITE_LIST *pstList, uint32_t uiCid)
{
    return !pstList || !pstList->uiEnable ||
           std::binary_search(pstList->puiCid, pstList->puiCid + pstList->uiNum, uiCid);
}

uint32_t MIM_ClassWhiteList_BuildActionInfoCode(const MIM_WHITE_LIST *pstList, CFG_LOCAL_DATA *pstLocal)
{
    return Build(pstList, true, pstLocal);
}

uint32_t MIM_ClassWhiteList_BuildEditInfoCode(const MIM_WHITE_LIST *pstList, CFG_LOCAL_DATA *pstLocal)
{
    return Build(pstList, false, pstLocal);
}
