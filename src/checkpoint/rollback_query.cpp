#include "checkpoint/rollback_query.h"

#include "frame/failure.h"

uint32_t CFG_GetCfgDiffFileName(char *szName, uint16_t usNum)
{
    constexpr uint32_t NAME_SIZE = 20;
    if (!szName)
        return CFG_ERR_PARA_NULLPTR;
    return sprintf_s(szName, NAME_SIZE, "different-%u.cdf", usNum) < 0 ? CFG_ERR_PARA_INVALID : CFG_OK;
}
