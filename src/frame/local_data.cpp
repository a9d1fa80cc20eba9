/*
 * Destructs the information code manager, tolerating missing local data or manager.
 */
#include "frame/local_data.h"

void CFG_FreeMimlibInfoItem(CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal && pstLocal->stHead.pstInfoCode)
        CMF_InfoCodeManager_Destruct(pstLocal->stHead.pstInfoCode);
}
