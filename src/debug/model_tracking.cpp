#include "debug/model_tracking.h"

#include "debug/trace_record.h"
#include "frame/state/local_data.h"
#include "platform/log/track.h"

namespace
{

constexpr uint16_t OPER_TYPES[] = {0, 1, 2, 3, 4, 5, 6, 7, 13}; // by the numbers 1 to 9
constexpr uint16_t ALL_OPERS = 0xFFFF;
constexpr uint32_t CLASS_WORD = 3, OPER_WORD = 4; // of a display's parameters

void ResetFilter()
{
    g_stCmfMonitor.bTrackOn = 0;
    g_stCmfMonitor.uiTrackClassId = 0;
    g_stCmfMonitor.usTrackOpType = ALL_OPERS;
}

void LogSwitch(const char *szText)
{
    CMF_Diag(g_pstCfgThis ? g_pstCfgThis->ThisCid : 0, CFG_OK, "%s", szText);
}

void PrintClass(const TraceOutput &output, const char *szTitle)
{
    if (g_stCmfMonitor.uiTrackClassId)
        output.Line("%s : %u \r\n", szTitle, g_stCmfMonitor.uiTrackClassId);
    else
        output.Line("%s : ALL\r\n", szTitle);
}

void PrintOper(const TraceOutput &output, const char *szTitle)
{
    const uint16_t usOper = g_stCmfMonitor.usTrackOpType;
    output.Line("%s : %s\r\n", szTitle, usOper == ALL_OPERS ? "ALL" : TRACK_GetOpTypeName(usOper));
}

} // namespace

void CFG_DBG_InitMimTrackCB(void)
{
    ResetFilter();
}

void CFG_DBG_ClearMimTrackCB(void)
{
    ResetFilter();
    LogSwitch("Mim track switch turn off by clear mim trace cb.");
}

void CFG_DBG_SetMimTrackOpType(uint32_t uiNum)
{
    if (uiNum >= 1 && uiNum <= std::size(OPER_TYPES))
        g_stCmfMonitor.usTrackOpType = OPER_TYPES[uiNum - 1];
}

uint32_t CFG_DBG_DisplayMimSwitchState(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(output, TRACE_BANNER, "", "",
                     [&] { output.Line("Current state : %u \r\n", g_stCmfMonitor.bTrackOn); });
}

// Shows the filter and sets a new one.
uint32_t CFG_DBG_FormatMimInfo(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *puiWords)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (!puiWords) {
        CFG_DEBUG("file=[%s] line=[%d]  \r\n", __FILE__, __LINE__);
        return CFG_OK;
    }
    return ShowTrace(output, TRACE_BANNER, "", "", [&] {
        PrintClass(output, "Current class ID      ");
        PrintOper(output, "Current operation type");
        g_stCmfMonitor.uiTrackClassId = puiWords[CLASS_WORD];
        g_stCmfMonitor.usTrackOpType = ALL_OPERS;
        CFG_DBG_SetMimTrackOpType(puiWords[OPER_WORD]);
        PrintClass(output, "New class ID          ");
        PrintOper(output, "New operation type    ");
    });
}

uint32_t CFG_DBG_FormatMimResult(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *pvReserved,
                                 const uint32_t *puiWords)
{
    return TRACK_FormatSsnList(uiType, pvOutput, pfnPrint, pvReserved, puiWords);
}

uint32_t CFG_DBG_ResetMimTrack(uint32_t, void *, CMF_DBG_PRINT, void *, const uint32_t *)
{
    if (g_stCmfMonitor.bTrackOn) {
        ResetFilter();
        TRACK_FreeSsnList();
        LogSwitch("Mim track switch turn off by reset mim switch state.");
    } else {
        g_stCmfMonitor.bTrackOn = 1;
        LogSwitch("Mim track switch turn on by reset mim switch state.");
    }
    return CFG_OK;
}

uint32_t CFG_DBG_ClearSwitchState(uint32_t, void *, CMF_DBG_PRINT, void *, const uint32_t *)
{
    g_stSmpPerfTrace.uiOn = 0;
    ResetFilter();
    g_stCmfMonitor.ucTrackFlag = 0;
    LogSwitch("Mim track switch turn off by clear switch state.");
    return CFG_OK;
}
