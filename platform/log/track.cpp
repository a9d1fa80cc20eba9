// Session tracks: which transactions and objects the last sessions worked on.
#include <deque>

#include "platform/depository/depository.h"
#include "platform/log/log_text.h"
#include "platform/log/track.h"
#include "platform/messaging/messaging.h"

CMF_MONITOR g_stCmfMonitor = {0, 0, 0xFFFF, 0, 0};
CMF_INNER_PERF_TRACE g_stCmfInnerPerfTrace;

using namespace plt;

namespace
{

constexpr size_t SESSION_NUM = 64;
constexpr size_t NODE_NUM = 1000;

struct Node {
    QEB_SYSTIME time;
    uint32_t transNo, objId, classId;
    uint16_t opType;
};

struct Track {
    uint16_t sessionId;
    std::deque<Node> nodes;
};

std::deque<Track> g_tracks;

void Add(uint16_t sessionId, const Node &node)
{
    Track *track = nullptr;
    for (Track &known : g_tracks)
        if (known.sessionId == sessionId)
            track = &known;
    if (!track) {
        if (g_tracks.size() == SESSION_NUM)
            g_tracks.pop_front();
        track = &g_tracks.emplace_back(Track{sessionId, {}});
    }
    if (track->nodes.size() == NODE_NUM)
        track->nodes.pop_front();
    track->nodes.push_back(node);
}

} // namespace

void TRACK_InsertTransNode(uint16_t usSessionId, uint32_t uiTransNo)
{
    if (g_stCmfMonitor.bTrackOn == 1)
        Add(usSessionId, {LocalTime(), uiTransNo, 0, 0, 0});
}

void TRACK_InsertObjNode(uint16_t usSessionId, uint32_t uiTransNo, const void *pstObj)
{
    if (g_stCmfMonitor.bTrackOn != 1 || !pstObj)
        return;
    uint32_t objId = static_cast<const DEP_OBJ_CB *>(pstObj)->uiThisObjId;
    uint32_t classId = DEP_CfgObjGetClassId(g_pstCfgThis, usSessionId, objId);
    uint16_t opType = DEP_CfgObjGetOptType(g_pstCfgThis, usSessionId, objId);
    bool wantedClass = !g_stCmfMonitor.uiTrackClassId || g_stCmfMonitor.uiTrackClassId == classId;
    bool wantedType = g_stCmfMonitor.usTrackOpType == 0xFFFF || g_stCmfMonitor.usTrackOpType == opType;
    if (wantedClass && wantedType)
        Add(usSessionId, {LocalTime(), uiTransNo, objId, classId, opType});
}

uint32_t TRACK_FormatSsnList(uint32_t, void *pOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    if (!pfnPrint)
        return PLT_ERR_NULL;
    for (const Track &track : g_tracks) {
        pfnPrint(1, pOutput, "session %u\r\n", track.sessionId);
        for (const Node &node : track.nodes) {
            if (node.classId)
                pfnPrint(1, pOutput, "  %s transaction %u object %u class 0x%08x %s\r\n", FormatTime(node.time).c_str(),
                         node.transNo, node.objId, node.classId, TRACK_GetOpTypeName(node.opType));
            else
                pfnPrint(1, pOutput, "  %s transaction %u\r\n", FormatTime(node.time).c_str(), node.transNo);
        }
    }
    return 0;
}

void TRACK_FreeSsnList(void)
{
    g_tracks.clear();
}

const char *TRACK_GetOpTypeName(uint32_t uiOpType)
{
    switch (uiOpType) {
    case 0:
        return "create";
    case 1:
        return "set";
    case 2:
        return "delete";
    case 7:
        return "nothing";
    case 11:
        return "action";
    default:
        return "other";
    }
}
