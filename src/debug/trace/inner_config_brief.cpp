// The list is small on purpose: its text must fit one entry of the log. What does not fit waits
// for the next cycle.
#include "debug/trace/inner_config_brief.h"

#include <cstdarg>
#include <cstdio>

#include "debug/trace/inner_config_trace.h"
#include "debug/trace_record.h"
#include "frame/failure.h"

// The one list that all functions here share. Init creates it and UnInit frees it; while it is
// null, updating and writing answer NO_BRIEF.
CFG_IC_BRIEF *g_pstIcBrief;

namespace
{

// What the functions that callers see answer instead of result codes.
enum Outcome : uint32_t {
    DONE = 0,
    NO_MEMORY = 1,
    BAD_POSITION = 2,
    NO_BRIEF = 3,
    KEY_EXISTS = 4,
    FULL = 5,
    NO_HEADER = 6,
};

CFG_IC_BRIEF_NODE *First(const CFG_IC_BRIEF &stBrief)
{
    return static_cast<CFG_IC_BRIEF_NODE *>(KEL_AVL3_First(&stBrief.stTree, &stBrief.stTreeInfo));
}

void Remove(CFG_IC_BRIEF &stBrief, CFG_IC_BRIEF_NODE *pstNode)
{
    // The tree links lie inside the node, so it has to leave the tree before its memory is freed.
    KEL_AVL3_Delete(&stBrief.stTree, pstNode, &stBrief.stTreeInfo);
    FreeBlock(pstNode);
    --stBrief.uiNum;
}

// Puts a line at the end of the text, whole or not at all.
__attribute__((format(printf, 2, 3))) bool Append(CFG_IC_BRIEF &stBrief, const char *szFormat, ...)
{
    // The room includes the terminator: at position 700 there are 100 bytes, enough for a line of
    // 99 characters. uiPos must be below the size, or the subtraction gives zero or wraps.
    const uint32_t uiRoom = CFG_IC_BRIEF_TEXT_SIZE - stBrief.uiPos;
    va_list args;
    va_start(args, szFormat);
    const int iLen = vsnprintf(stBrief.szText + stBrief.uiPos, uiRoom, szFormat, args);
    va_end(args);
    // vsnprintf returns the length that the whole line needs, so a value equal to the room already
    // means that it was cut.
    const bool bFits = iLen >= 0 && static_cast<uint32_t>(iLen) < uiRoom;
    if (bFits)
        stBrief.uiPos += static_cast<uint32_t>(iLen);
    // After a failure uiPos has not moved, and this terminator cuts off the partial line behind
    // the last whole one.
    stBrief.szText[stBrief.uiPos] = '\0';
    return bFits;
}

constexpr char TIME_BRIEF[] = "%u-%02u-%02u,%02u:%02u:%02u:%03u";

bool AppendHeader(CFG_IC_BRIEF &stBrief)
{
    return Append(stBrief,
                  "[cmf_dbg]:Print inner config brief for last cycle until %s, as follow format:\r\n"
                  "sendId,dimCid,opCode,firstStartTime,lastEndTime,count,haveFault\r\n",
                  TimeText(Now(), TIME_BRIEF).szText);
}

bool AppendNode(CFG_IC_BRIEF &stBrief, const CFG_IC_BRIEF_NODE &stNode)
{
    return Append(stBrief, "0x%x,0x%x,0x%x,%s,%s,%d,%d\r\n", stNode.stKey.uiSenderId, stNode.stKey.uiClassId,
                  stNode.stKey.usOpCode, TimeText(stNode.stStart, TIME_BRIEF).szText,
                  TimeText(stNode.stEnd, TIME_BRIEF).szText, stNode.usCount, stNode.ucFault);
}

uint32_t AddNode(CFG_IC_BRIEF &stBrief, const CFG_IC_BRIEF_KEY &stKey, const QEB_SYSTIME &stStart,
                 CFG_IC_BRIEF_NODE *&pstNode)
{
    // The limit stops new keys, not new counts: the caller searches first, so the 50 keys already
    // listed go on being updated.
    if (stBrief.uiNum >= CFG_IC_BRIEF_MAX_NUM) {
        CFG_DEBUG("[cmf_dbg]:ic brief over max node num(%d).", static_cast<int>(stBrief.uiNum));
        return FULL;
    }
    // The Block owns the node until the tree has it, so a return before release() frees it.
    Block<CFG_IC_BRIEF_NODE> node(NewBlock<CFG_IC_BRIEF_NODE>(g_pstCfgThis));
    if (!node)
        return NO_MEMORY;
    // The key must be set before the insertion, which compares it to find the place.
    node->stKey = stKey;
    node->stStart = stStart;
    if (const void *pvOther = KEL_AVL3_Insert_Or_Find(&stBrief.stTree, node.get(), &stBrief.stTreeInfo)) {
        CFG_DEBUG("[cmf_dbg]:ic brief node(0x%x, 0x%x, 0x%x) insert failed.", stKey.uiSenderId, stKey.uiClassId,
                  stKey.usOpCode);
        // A null answer meant success. Getting its own node back is treated as a lack of memory,
        // another node as a key already in the tree.
        return pvOther == node.get() ? NO_MEMORY : KEY_EXISTS;
    }
    ++stBrief.uiNum;
    pstNode = node.release();
    return DONE;
}

} // namespace

uint32_t CMF_DBG_IC_Brief_Init(void)
{
    // A repeated call succeeds and keeps what has been collected.
    if (g_pstIcBrief)
        return DONE;
    g_pstIcBrief = NewBlock<CFG_IC_BRIEF>(g_pstCfgThis);
    if (!g_pstIcBrief)
        return NO_MEMORY;
    // The offset tells the tree where a node keeps its key, which is why the comparison receives
    // keys and not nodes.
    g_pstIcBrief->stTreeInfo = {CMF_DBG_IC_Brief_Compare, offsetof(CFG_IC_BRIEF_NODE, stKey)};
    return DONE;
}

CFG_IC_BRIEF *CMF_DBG_IC_Brief_Get(void)
{
    return g_pstIcBrief;
}

int32_t CMF_DBG_IC_Brief_Compare(const void *pvKeyA, const void *pvKeyB)
{
    const auto &stA = *static_cast<const CFG_IC_BRIEF_KEY *>(pvKeyA);
    const auto &stB = *static_cast<const CFG_IC_BRIEF_KEY *>(pvKeyB);
    // Gives -1, 0 or 1: for 3 and 5 it is 0 - 1 = -1. A plain difference of unsigned values could
    // have the wrong sign once converted. Sender decides first, then class, then operation.
    const auto compare = [](uint32_t uiA, uint32_t uiB) { return (uiA > uiB) - (uiA < uiB); };
    if (const int32_t iSender = compare(stA.uiSenderId, stB.uiSenderId))
        return iSender;
    if (const int32_t iClass = compare(stA.uiClassId, stB.uiClassId))
        return iClass;
    return compare(stA.usOpCode, stB.usOpCode);
}

uint32_t CMF_DBG_IC_Brief_Update(const void *pstInnerRec)
{
    if (!g_pstIcBrief || !pstInnerRec)
        return NO_BRIEF;
    CFG_IC_BRIEF &stBrief = *g_pstIcBrief;
    const auto &stRec = *static_cast<const CFG_INNER_CONFIG_REC *>(pstInnerRec);
    const CFG_IC_BRIEF_KEY stKey = {stRec.SenderId, stRec.ClassId, stRec.OpCode};
    // Takes a finished record, since it reads the answer time and the result. The first record for
    // a key creates the node and fixes stStart; each one moves stEnd and adds to the count. A
    // single failure sets ucFault, and later successes do not clear it.
    auto *pstNode = static_cast<CFG_IC_BRIEF_NODE *>(KEL_AVL3_Find(&stBrief.stTree, &stKey, &stBrief.stTreeInfo));
    if (!pstNode)
        if (const uint32_t uiOutcome = AddNode(stBrief, stKey, stRec.RequestTime, pstNode))
            return uiOutcome;
    pstNode->stEnd = stRec.RespondTime;
    ++pstNode->usCount;
    if (stRec.RetCode)
        pstNode->ucFault = 1;
    return DONE;
}

uint32_t CMF_DBG_IC_Brief_BurnAfterReading(void)
{
    if (!g_pstIcBrief)
        return NO_BRIEF;
    CFG_IC_BRIEF &stBrief = *g_pstIcBrief;
    // Append needs a position inside the text. A bad one is reset and reported, so this call
    // writes nothing and the next one can work again.
    if (stBrief.uiPos >= CFG_IC_BRIEF_TEXT_SIZE) {
        CFG_DEBUG("[cmf_dbg]startPos:%d", static_cast<int>(stBrief.uiPos));
        stBrief.uiPos = 0;
        return BAD_POSITION;
    }
    // An empty list causes no log entry, not even the header.
    if (!First(stBrief)) {
        stBrief.uiNum = 0;
        return DONE;
    }
    stBrief.uiPos = 0;
    if (!AppendHeader(stBrief)) {
        CFG_DEBUG("[cmf_dbg]sprint failed.");
        return NO_HEADER;
    }
    while (CFG_IC_BRIEF_NODE *pstNode = First(stBrief)) {
        // A node is removed only after its line is in the text. The first that does not fit ends
        // the loop and stays in the tree with all that follow it.
        if (!AppendNode(stBrief, *pstNode)) {
            CFG_DEBUG("[cmf_dbg]:sprintf failed, startPos=%d.", static_cast<int>(stBrief.uiPos));
            break;
        }
        Remove(stBrief, pstNode);
    }
    // Header and lines go out as one entry, and the position returns to 0 for the next cycle.
    CMF_DiagLogReportFailure(0, CFG_OK, "%s", stBrief.szText);
    stBrief.uiPos = 0;
    return DONE;
}

void CMF_DBG_IC_Brief_UnInit(void)
{
    if (!g_pstIcBrief)
        return;
    // Nodes go before the list that holds their tree. Lines not yet written are dropped.
    while (CFG_IC_BRIEF_NODE *pstNode = First(*g_pstIcBrief))
        Remove(*g_pstIcBrief, pstNode);
    FreeBlock(g_pstIcBrief);
    g_pstIcBrief = nullptr;
}
