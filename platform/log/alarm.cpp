// Alarms: a line for each, and the table of those that are active.
#include <map>
#include <mutex>
#include <tuple>

#include "platform/log/alarm.h"
#include "platform/log/log_text.h"

using namespace plt;

namespace
{

// Most alarms are told apart by identifier and virtual system alone; these also by their
// first parameters (chassis and board, or the reason). The others must not count: two
// failures with different results are one alarm, and one clear ends it.
size_t KeyParameters(uint32_t alarmId)
{
    switch (alarmId) {
    case 0x0815200F:
    case 0x08152012:
        return 2;
    case 0x08152032:
        return 1;
    default:
        return 0;
    }
}

using Key = std::tuple<uint32_t, uint32_t, std::string>;
// Guards g_active; each function that reads or changes the table takes it first.
std::recursive_mutex g_mutex;
std::map<Key, PLT_ALARM> g_active;

// Each parameter in the key ends with a newline, so "1" and "23" give a different key from "12"
// and "3". When the alarm carries fewer parameters than KeyParameters asks for, the key is made of
// those present.
Key MakeKey(uint32_t alarmId, const LogText &log)
{
    std::string paras;
    for (size_t n = 0; n < KeyParameters(alarmId) && n < log.paras.size(); ++n)
        paras += log.paras[n] + "\n";
    return {alarmId, log.vsId, paras};
}

} // namespace

void plt::ResetAlarms()
{
    std::lock_guard lock(g_mutex);
    g_active.clear();
}

// An action other than 1 or 2 is refused before the arguments are read. The table changes under
// the lock; the line is written after the lock is released, and also for a clear that found
// nothing, which still returns 0.
uint32_t SSP_Alarm(uint32_t uiCid, uint32_t uiAction, uint32_t uiSeverity, const QEB_SYSTIME *pstTime,
                   uint32_t uiAlarmId, uint32_t uiCause, uint32_t, const char *szFormat, ...)
{
    if (uiAction != 1 && uiAction != 2)
        return PLT_ERR_ARGUMENT;
    va_list args;
    va_start(args, szFormat);
    LogText log = FormatService(szFormat, args);
    va_end(args);

    std::string what = uiAction == 1 ? "raise" : "clear";
    {
        std::lock_guard lock(g_mutex);
        Key key = MakeKey(uiAlarmId, log);
        // A clear must carry the same virtual system and key parameters as the raise, or it leaves
        // the alarm active.
        if (uiAction == 2) {
            if (!g_active.erase(key))
                what = "clear (not active)";
        } else {
            QEB_SYSTIME now = pstTime ? *pstTime : LocalTime();
            PLT_ALARM &alarm = g_active[key];
            // A key that is new to the table starts with a zeroed entry, so only the first raise
            // sets stFirst. A second raise makes uiRaiseNum 2 and moves stLast. A clear erases the
            // entry, and the count starts again.
            if (alarm.uiRaiseNum++ == 0)
                alarm.stFirst = now;
            alarm.uiAlarmId = uiAlarmId;
            alarm.uiVsId = log.vsId;
            alarm.uiSeverity = uiSeverity;
            alarm.uiCause = uiCause;
            alarm.uiCid = uiCid;
            alarm.stLast = now;
            // Longer text is cut to 255 characters, and PLT_AlarmCount searches only what is kept
            // here.
            snprintf(alarm.szParas, sizeof(alarm.szParas), "%s", log.text.c_str());
        }
    }
    Write({.sink = PLT_SINK_ALARM,
           .level = uiSeverity,
           .cid = uiCid,
           .id = uiAlarmId,
           .ret = uiCause,
           .item = what.c_str()},
          log.text);
    return 0;
}

// An identifier of 0 and a null text each match every alarm, so with both the result is the size
// of the table.
uint32_t PLT_AlarmCount(uint32_t uiAlarmId, const char *szParas)
{
    std::lock_guard lock(g_mutex);
    uint32_t count = 0;
    for (const auto &[key, alarm] : g_active)
        count += (!uiAlarmId || alarm.uiAlarmId == uiAlarmId) &&
                 (!szParas || std::string(alarm.szParas).find(szParas) != std::string::npos);
    return count;
}

// The index follows the order of the keys: identifier, virtual system, then parameters. A raise or
// clear between two calls can shift it.
bool PLT_AlarmGet(uint32_t uiIndex, PLT_ALARM *pstOut)
{
    std::lock_guard lock(g_mutex);
    if (!pstOut || uiIndex >= g_active.size())
        return false;
    *pstOut = std::next(g_active.begin(), uiIndex)->second;
    return true;
}

void LOG_OutputNotificationInit(LOG_NOTIFICATION *pstNtf)
{
    if (pstNtf)
        *pstNtf = {};
}

uint32_t LOG_OutputNotificationExt(LOG_NOTIFICATION *, uint32_t uiLogId, uint32_t uiVsId, const char *szFormat, ...)
{
    FORMAT(FormatService, log);
    Write({.sink = PLT_SINK_NOTIFY, .id = uiLogId}, "vs=" + std::to_string(uiVsId) + " " + log.text);
    return 0;
}
