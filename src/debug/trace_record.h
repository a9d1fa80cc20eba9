// What the families of trace records have in common: stamping, storing and finding them, and the
// frame of their displays.
#pragma once
#include "debug/registration.h"
#include "frame/failure.h"

inline QEB_SYSTIME Now()
{
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    return stNow;
}

// From the first time to the second, which is the later one; 0 when one was never taken.
inline uint32_t MillisecondsBetween(const QEB_SYSTIME &stFrom, const QEB_SYSTIME &stTo)
{
    uint32_t uiSeconds = 0;
    if (!stFrom.usYear || !stTo.usYear)
        return 0;
    CFG_SysTimeCalSec(&stFrom, &stTo, &uiSeconds);
    return uiSeconds * 1000 + stTo.uiMillSec - stFrom.uiMillSec;
}

// A time as a column of a display: 35 characters.
struct TimeColumn {
    char szText[64];
    explicit TimeColumn(const QEB_SYSTIME &stTime)
    {
        char szTime[36] = "";
        CFG_FormatSystime(&stTime, szTime, nullptr);
        snprintf(szText, sizeof(szText), "%-35s", szTime);
    }
};

// A time within a line. A format takes year, month, day, hour, minute, second and millisecond.
inline constexpr char TIME_PADDED[] = "%04u-%02u-%02u,%02u:%02u:%02u:%03u";
struct TimeText {
    char szText[64];
    explicit TimeText(QEB_SYSTIME stTime, const char *szFormat = TIME_PADDED)
    {
        snprintf(szText, sizeof(szText), szFormat, stTime.usYear, stTime.ucMonth, stTime.ucDay, stTime.ucHour,
                 stTime.ucMinute, stTime.ucSecond, stTime.uiMillSec);
    }
};

template <class Rec> uint32_t StoreRecord(uint32_t uiType, const Rec &stRec)
{
    return CMF_InsertOneDebugInfoNode(uiType, &stRec, sizeof(stRec)) ? CFG_OK : CFG_ERR_MALLOC_FAILED;
}

template <class Rec, class Visit> void OldestFirst(uint32_t uiType, Visit fnVisit)
{
    void *pvCursor = nullptr;
    for (void *pvRec = CMF_DebugInfoFirst(uiType, &pvCursor); pvRec; pvRec = CMF_DebugInfoNext(uiType, &pvCursor))
        fnVisit(*static_cast<Rec *>(pvRec));
}

template <class Rec, class Visit> void NewestFirst(uint32_t uiType, Visit fnVisit)
{
    void *pvCursor = nullptr;
    for (void *pvRec = CMF_DebugInfoLast(uiType, &pvCursor); pvRec; pvRec = CMF_DebugInfoPre(uiType, &pvCursor))
        fnVisit(*static_cast<Rec *>(pvRec));
}

// The newest record that the condition accepts, or null.
template <class Rec, class Is> Rec *FindNewest(uint32_t uiType, Is fnIs)
{
    void *pvCursor = nullptr;
    for (void *pvRec = CMF_DebugInfoLast(uiType, &pvCursor); pvRec; pvRec = CMF_DebugInfoPre(uiType, &pvCursor))
        if (auto *pstRec = static_cast<Rec *>(pvRec); fnIs(*pstRec))
            return pstRec;
    return nullptr;
}

// ---- Displays

struct TraceBanner {
    const char *szBegin, *szEnd;
};
inline constexpr TraceBanner TRACE_BANNER = {
    "\r\n*************************************BEGIN*************************************\r\n",
    "\r\n*************************************END***************************************\r\n"};
inline constexpr TraceBanner TRACE_BANNER_WIDE = {
    "\r\n***********************************************BEGIN***********************************************\r\n",
    "\r\n***********************************************END*************************************************\r\n"};
inline constexpr TraceBanner TRACE_BANNER_NARROW = {
    "\r\n*********************************BEGIN*********************************\r\n", TRACE_BANNER.szEnd};

// How a dump ends, and the line between its sections.
inline constexpr char DUMP_END[] =
    "\r\n\r\n*************************************END***************************************\r\n";
inline constexpr char DUMP_RULE[] =
    "\r\n------------------------------------------------------------------------------";

// Where a display goes. A display that was given nowhere to go returns CFG_ERR_BASE.
class TraceOutput
{
public:
    TraceOutput(void *pvOutput, CMF_DBG_PRINT pfnPrint, std::source_location at = std::source_location::current())
        : pvOutput(pvOutput), pfnPrint(pfnPrint)
    {
        if (!*this)
            CFG_DEBUG("file=[%s] line=[%d] retcode=[0x%x] \r\n", at.file_name(), static_cast<int>(at.line()),
                      CFG_ERR_BASE);
    }
    explicit operator bool() const { return pvOutput && pfnPrint; }

    void Head(const char *szText) const { pfnPrint(0, pvOutput, "%s", szText); }
    void Foot(const char *szText) const { pfnPrint(2, pvOutput, "%s", szText); }
    template <class... Value> void Line(const char *szFormat, Value... value) const
    {
        pfnPrint(1, pvOutput, szFormat, value...);
    }

private:
    void *pvOutput;
    CMF_DBG_PRINT pfnPrint;
};

// 0 when a display of the component's state can go on; else what it returns.
inline uint32_t CheckDump(const TraceOutput &output, std::source_location at = std::source_location::current())
{
    if (!g_pstCfgThis)
        return Fail(CFG_ERR_PARA_NULLPTR, "LocalData", at);
    return output ? CFG_OK : CFG_ERR_BASE;
}

// The first bytes of what was configured, word by word.
template <size_t N> void PrintData(const TraceOutput &output, const uint8_t (&aucData)[N])
{
    for (size_t n = 0; n < N; n += sizeof(uint32_t)) {
        uint32_t uiWord = 0;
        memcpy(&uiWord, aucData + n, sizeof(uiWord));
        output.Line("%08x ", uiWord);
    }
}

// Banner, title and column line, the body that fnBody prints, and the closing banner.
template <class Body>
uint32_t ShowTrace(const TraceOutput &output, const TraceBanner &stBanner, const char *szTitle, const char *szColumns,
                   Body fnBody)
{
    if (!output)
        return CFG_ERR_BASE;
    output.Head(stBanner.szBegin);
    if (*szTitle)
        output.Head(szTitle);
    if (*szColumns)
        output.Head(szColumns);
    fnBody();
    output.Foot(stBanner.szEnd);
    return CFG_OK;
}
