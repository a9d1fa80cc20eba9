// While performance is traced, the component keeps a record of each piece of a partner's work that
// takes too long. The work lasts as long as this object.
#pragma once
#include <cstdio>
#include <cstring>

#include "debug/trace/performance_trace.h"
#include "platform/log/trace_record.h"

namespace board
{

class Measure
{
public:
    Measure(CFG_PERF_TYPE type, uint16_t session, const char *what, uint32_t cid = 0)
    {
        if (!g_stSmpPerfTrace.uiOn)
            return;
        record.SessionID = session;
        record.Type = type;
        snprintf(record.Info, sizeof record.Info, "%s", what);
        if (cid)
            snprintf(record.ExtendInfo, sizeof record.ExtendInfo, "class 0x%08x", cid);
        QEB_Local_SystimeGet(&record.StartTime);
        const uint64_t now = KEL_MillSecNow();
        memcpy(record.auiStartStamp, &now, sizeof now);
        CMF_InsertDebugInfo(CFG_DBG_TYPE_PERFORMANCE, &record, 0, 0);
    }
    ~Measure()
    {
        if (record.Type)
            CMF_UpdateDebugInfo(CFG_DBG_TYPE_PERFORMANCE, &record, 0, 0);
    }
    Measure(const Measure &) = delete;
    Measure &operator=(const Measure &) = delete;

private:
    CFG_PERF_TRACE_REC record{};
};

} // namespace board
