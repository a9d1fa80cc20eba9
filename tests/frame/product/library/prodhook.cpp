// A product that takes some decisions itself: the library that the component finds on such a board.
#include <cstdlib>
#include <cstring>

#include "frame/state/local_data.h"
#include "frame/state/product_hook.h"
#include "frame/time/timer.h"
#include "query/answer.h"
#include "restore/class_restore.h"

namespace
{

// A product's decisions are offered to the component through global function pointers, which
// CFG_PdtCallbackReg sets and CFG_PdtCallbackUnReg clears. Handlers are looked up by event or
// class, and a null pointer means that the product has none. Whatever reaches the product is
// written to the log by Tell, where it can be counted from outside. Two environment variables
// decide whether it starts and whether it lets a save happen; they are read at each call.
constexpr uint32_t PRODUCT_TIMER = 0x50;   // no event of the component's own
constexpr uint32_t PRODUCT_CLASS = 0x7001; // its classes begin here
constexpr uint32_t BLINK = 0x07F06F41, LAMP_VIEW = 0x07F0BF42;

// One timer for the whole library, because OnTimer has to stop the one that Blink started.
CFG_TIMER stTimer;

uint32_t Construct(uint32_t, uint32_t, CFG_LOCAL_DATA *)
{
    return getenv("PRODUCT_REFUSES") ? CFG_ERR_RESERVEDD : CFG_OK;
}

// What it is told goes into the log.
uint32_t Tell(const char *szWhat, uint32_t uiValue, CFG_LOCAL_DATA *pstLocal)
{
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "product: %s %u", szWhat, uiValue);
    return CFG_OK;
}

uint32_t NumberIn(CMF_ATOM *pstAtom)
{
    void *pvRec = nullptr;
    uint32_t uiLen = 0, uiNumber = 0;
    // A record that is missing or shorter than four bytes counts as 0. The bytes are copied, so
    // the record need not be aligned.
    if (CMF_GetRecData(pstAtom, &pvRec, &uiLen) == CFG_OK && uiLen >= sizeof(uiNumber))
        memcpy(&uiNumber, pvRec, sizeof(uiNumber));
    return uiNumber;
}

uint32_t OnTimer(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    // The owner of the timer is the number of the lamp, as Blink passed it.
    Tell("blinked", static_cast<uint32_t>(pstPara->ullOwner), pstLocal);
    // The timer was started as a loop and would fire again each second.
    return StopTimer(stTimer, pstLocal);
}

CFG_TIMEOUT_HANDLER TimerHandler(uint32_t uiEvt, CFG_LOCAL_DATA *)
{
    return uiEvt == PRODUCT_TIMER ? OnTimer : nullptr;
}

// The lamp blinks a second later.
uint32_t Blink(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    return StartTimer(stTimer, PRODUCT_TIMER, NumberIn(pstAtom), 1000, CFG_TIMER_LOOP, pstLocal);
}

CFG_ACTION_HANDLER ActionHandler(uint32_t uiClassId, CFG_LOCAL_DATA *)
{
    return uiClassId == BLINK ? Blink : nullptr;
}

uint32_t Query(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // The answer is complete but empty, and names BLINK whatever class was asked for.
    return AnswerNothing(pstReq, PLT_QUERY_COMPLETE, BLINK, pstLocal, ppstRsp);
}

CFG_MSG_HANDLER QueryHandler(uint32_t uiClassId, CFG_LOCAL_DATA *)
{
    return uiClassId >= PRODUCT_CLASS ? Query : nullptr;
}

// It leaves the answer to the component.
uint32_t DispatchAtom(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *, uint16_t)
{
    // Only the view is logged. The return value is the same for each class, so logging does not
    // claim the atom.
    if (pstAtom->uiClassId == LAMP_VIEW)
        Tell("lamp", NumberIn(pstAtom), pstLocal);
    return CFG_ERR_PARA_INVALID;
}

uint32_t RestoreData(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_RestoreDataOnAppDbReadyNtf(uiDbId, LAMP_VIEW, pstLocal);
}

// The class is not looked at: each record is taken as one 32-bit number. The length given here is
// what allows the function below to read four bytes.
void RestoreInfo(uint32_t, uint32_t *puiLen, CFG_CLASS_RESTORE *ppfnRestore)
{
    *puiLen = sizeof(uint32_t);
    *ppfnRestore = [](void *pvRec, CFG_LOCAL_DATA *pstLocal) {
        return Tell("restored", *static_cast<uint32_t *>(pvRec), pstLocal);
    };
}

uint32_t NoSaves(CFG_LOCAL_DATA *)
{
    // The result answers whether a save can be done: 0 as long as PRODUCT_SAVES is not set,
    // otherwise 1.
    return getenv("PRODUCT_SAVES") != nullptr;
}

} // namespace

// C linkage keeps the plain name, by which a loaded library can be searched.
extern "C" void CFG_PdtCallbackReg(void)
{
    g_pfnCfgpdtConstructStage1 = Construct;
    g_pfnCfgpdtGetTimeOutHandlerExt = TimerHandler;
    g_pfnCfgpdtGetMsgQueryHandlerByClassId = QueryHandler;
    g_pfnCfgpdtGetMsgActionHandlerByClassId = ActionHandler;
    g_pfnCfgpdtRestoreDataOnAppDbReadyNtf = RestoreData;
    g_pfnCfgpdtGetRestoreInfoByClassId = RestoreInfo;
    g_pfnCfgpdtDispatchAtom = DispatchAtom;
    g_pfnCfgpdtCheckCanDoSave = NoSaves;
}

// The pointers lead into this library's code, so they must be cleared before it is unloaded. A
// hook added above needs its line here too.
extern "C" void CFG_PdtCallbackUnReg(void)
{
    g_pfnCfgpdtConstructStage1 = nullptr;
    g_pfnCfgpdtGetTimeOutHandlerExt = nullptr;
    g_pfnCfgpdtGetMsgQueryHandlerByClassId = nullptr;
    g_pfnCfgpdtGetMsgActionHandlerByClassId = nullptr;
    g_pfnCfgpdtRestoreDataOnAppDbReadyNtf = nullptr;
    g_pfnCfgpdtGetRestoreInfoByClassId = nullptr;
    g_pfnCfgpdtDispatchAtom = nullptr;
    g_pfnCfgpdtCheckCanDoSave = nullptr;
}
