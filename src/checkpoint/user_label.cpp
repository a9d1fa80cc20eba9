#include "checkpoint/user_label.h"

#include "frame/local_data.h"

uint32_t CFG_GetUserLabelCkpMaxNum(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t SPEC_LABELS = 0x081500B6;
    uint32_t uiMax = 0;
    if (DEP_GetPaf(SPEC_LABELS, &uiMax) != CFG_OK || uiMax == 0)
        uiMax = CFG_USER_LABEL_DEFAULT_NUM;
    pstLocal->stCheckpoint.uiMaxLabelNum = uiMax;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[commitlabel]commit label max num:%u.", uiMax);
    return CFG_OK;
}
