// A product that takes some decisions itself: the library that the component finds on such a board.
#include <cstdlib>

#include "frame/state/product_hook.h"
#include "frame/time/timer.h"

namespace
{

constexpr uint32_t PRODUCT_TIMER = 0x50;   // no event of the component's own
constexpr uint32_t PRODUCT_CLASS = 0x7001; // its classes begin here

uint32_t Construct(uint32_t, uint32_t, CFG_LOCAL_DATA *)
{
    return getenv("PRODUCT_REFUSES") ? CFG_ERR_RESERVEDD : CFG_OK;
}

// The owner counts its expiries.
uint32_t OnTimer(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *)
{
    ++*TimerOwner<uint32_t>(pstPara);
    return CFG_OK;
}

CFG_TIMEOUT_HANDLER TimerHandler(uint32_t uiEvt, CFG_LOCAL_DATA *)
{
    return uiEvt == PRODUCT_TIMER ? OnTimer : nullptr;
}

uint32_t Query(DMS_MSG *, CFG_LOCAL_DATA *, DMS_MSG **)
{
    return CFG_OK;
}

CFG_MSG_HANDLER QueryHandler(uint32_t uiClassId, CFG_LOCAL_DATA *)
{
    return uiClassId >= PRODUCT_CLASS ? Query : nullptr;
}

// Takes atoms of its classes and leaves all others to the component.
uint32_t DispatchAtom(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *, DMS_MSG *, uint16_t)
{
    return pstAtom ? CFG_ERR_PARA_INVALID : CFG_OK;
}

uint32_t NoSaves(CFG_LOCAL_DATA *)
{
    return 0;
}

} // namespace

extern "C" void CFG_PdtCallbackReg(void)
{
    g_pfnCfgpdtConstructStage1 = Construct;
    g_pfnCfgpdtGetTimeOutHandlerExt = TimerHandler;
    g_pfnCfgpdtGetMsgQueryHandlerByClassId = QueryHandler;
    g_pfnCfgpdtDispatchAtom = DispatchAtom;
    g_pfnCfgpdtCheckCanDoSave = NoSaves;
}

extern "C" void CFG_PdtCallbackUnReg(void)
{
    g_pfnCfgpdtConstructStage1 = nullptr;
    g_pfnCfgpdtGetTimeOutHandlerExt = nullptr;
    g_pfnCfgpdtGetMsgQueryHandlerByClassId = nullptr;
    g_pfnCfgpdtDispatchAtom = nullptr;
    g_pfnCfgpdtCheckCanDoSave = nullptr;
}
