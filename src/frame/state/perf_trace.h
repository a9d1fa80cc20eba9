// Performance trace points: how often something happened and how long it took, while the
// platform's trace switch is on. Each point is a number in the local data's block.
#pragma once
#include <string>

#include "frame/state/local_data.h"

enum CFG_PERF_POINT : uint32_t {
    CFG_PERF_MSG = 0,  // one message with all that it set off
    CFG_PERF_EDIT = 1, // from an edit's request to its answer
    CFG_PERF_EDIT_OBJ = 2,
    CFG_PERF_EDIT_EXIT = 3,
    CFG_PERF_COMMIT = 4,     // from a commit's lock to its answer
    CFG_PERF_PRE_COMMIT = 5, // its stages, each from the end of the one before
    CFG_PERF_COMMIT_CHECK = 6,
    CFG_PERF_COMMIT_DIST = 7,
    CFG_PERF_COMMIT_EFFECT = 8,
    CFG_PERF_SAVE = 9, // from a save's request to the end of its context
    CFG_PERF_COMMIT_STORE = 10,
    CFG_PERF_COMMIT_FINISH = 11, // up to the commit's answer
    CFG_PERF_INSTALL_BASE = 13,
    CFG_PERF_RESTORE_MASTER = 14,
    CFG_PERF_RESTORE_RDB = 15,
    CFG_PERF_TIMER = 16,
    CFG_PERF_HA = 17,
    CFG_PERF_PKT_TRACE = 18,
    CFG_PERF_SEND = 19,
    CFG_PERF_APP_GET_FILE = 20,
    CFG_PERF_APP_DATA = 21,
    CFG_PERF_APP_CONFIG = 22,
    CFG_PERF_CFGI = 23, // every request of the configuration interface; one more point for its type
    CFG_PERF_DEPOSITORY_DB = 71,
    CFG_PERF_USER_OPER_OPEN = 74,
    CFG_PERF_USER_OPER_CLOSE = 75,
    CFG_PERF_SENT_APP_DATA = 92, // from here on only counted
    CFG_PERF_SENT_FILE = 93,
    CFG_PERF_SEND_FAILURE = 94,
};

// Times its own life.
class PerfSpan
{
public:
    PerfSpan(const CFG_LOCAL_DATA *pstLocal, uint32_t uiPoint)
        : pstRec(g_stSmpPerfTrace.uiOn && pstLocal->pstPerfTrace ? pstLocal->pstPerfTrace + uiPoint : nullptr)
    {
        if (pstRec)
            SMP_PerfTraceRecordBegin(pstRec);
    }
    ~PerfSpan()
    {
        if (pstRec)
            SMP_PerfTraceRecordEnd(pstRec);
    }
    PerfSpan(const PerfSpan &) = delete;
    PerfSpan &operator=(const PerfSpan &) = delete;

private:
    SMP_PERF_REC *pstRec;
};

// Both ends of a time that does not end with a block.
inline SMP_PERF_REC *PerfRecord(const CFG_LOCAL_DATA *pstLocal, uint32_t uiPoint)
{
    return g_stSmpPerfTrace.uiOn && pstLocal->pstPerfTrace ? pstLocal->pstPerfTrace + uiPoint : nullptr;
}
inline void PerfBegin(const CFG_LOCAL_DATA *pstLocal, uint32_t uiPoint)
{
    if (SMP_PERF_REC *pstRec = PerfRecord(pstLocal, uiPoint))
        SMP_PerfTraceRecordBegin(pstRec);
}
inline void PerfEnd(const CFG_LOCAL_DATA *pstLocal, uint32_t uiPoint)
{
    if (SMP_PERF_REC *pstRec = PerfRecord(pstLocal, uiPoint))
        SMP_PerfTraceRecordEnd(pstRec);
}
// Whatever stage the commit has reached.
inline void PerfEndCommit(const CFG_LOCAL_DATA *pstLocal)
{
    for (const uint32_t uiPoint :
         {CFG_PERF_COMMIT_EFFECT, CFG_PERF_COMMIT_STORE, CFG_PERF_COMMIT_FINISH, CFG_PERF_COMMIT})
        PerfEnd(pstLocal, uiPoint);
}

// How a line for those who measure begins: time, slot, location and function.
std::string PerfLineStart(const char *szFunc);

// Such a line, written while the trace switch is on.
template <class... Args> void PerfLine(const char *szFunc, const char *szFormat, Args... args)
{
    if (!g_stSmpPerfTrace.uiOn)
        return;
    char szText[256];
    snprintf(szText, sizeof(szText), szFormat, args...);
    CMF_OutFmtStr(6, "CFG", "%s[keyp]CFG, %s", PerfLineStart(szFunc).c_str(), szText);
}

inline constexpr uint32_t CFG_STARTUP_NODE_PARTNERS = 4;
inline constexpr uint32_t CFG_STARTUP_NODE_SMALL_SYSTEM = 7;
inline constexpr uint32_t CFG_STARTUP_NODE_BUILDRUN = 9;
inline constexpr uint32_t CFG_STARTUP_NODE_RESTORED = 11;
