/*
 * Sets both fixed smoothing records idle, each with its own type, and starts with an empty list.
 */
#include "ha/smoothing.h"

#include "frame/local_data.h"

void InitSmoothLocalState(CFG_LOCAL_DATA *pstLocal)
{
    CFG_HA_LOCAL &stHa = pstLocal->stHa;
    stHa.stSmooth = {.uiState = CFG_SMOOTH_IDLE, .uiType = CFG_SMOOTH_FULL};
    stHa.stSmoothCheck = {.uiState = CFG_SMOOTH_IDLE, .uiType = CFG_SMOOTH_AUTO_CHECK};
    PLT_ListInit(&stHa.stSmoothList);
}
