/*
 * Reads words out of overload notices, ends the process when the board is to be reset, and keeps a
 * table of time limits per message type. A filter is stored or replaced under a mutex and later
 * looked up by interface, sub-interface and message type. The lookup hands out a pointer into the
 * table, so its rows must never move. The reset hook and the run switch are plain globals changed
 * by their setters.
 */
#include "platform/system/board_service.h"

#include <cstring>
#include <mutex>
#include <unistd.h>

#include "platform/log/log_text.h"
#include "platform/messaging/messaging.h"

using namespace plt;

namespace
{

void (*g_pfnResetHook)(uint32_t uiReason);
bool g_buildRunSwitch = true;

std::mutex g_filterMutex;
std::vector<SSP_DEADLOOP_FILTER> g_filters;

// Overload notices carry their words in host order behind the head's first 8 bytes.
uint32_t NoticeWord(const DMS_MSG *pstMsg, uint32_t uiIndex, uint32_t *puiWord)
{
    if (!pstMsg || !puiWord)
        return PLT_ERR_NULL;
    // Word 0 lies at bytes 8 to 11 and word 1 at 12 to 15, so word 1 needs a length of at least
    // 16.
    uint32_t offset = 8 + 4 * uiIndex;
    if (DMS_MsgLenGet(pstMsg) < offset + 4)
        return PLT_ERR_DAMAGED;
    memcpy(puiWord, reinterpret_cast<const uint8_t *>(pstMsg) + offset, 4);
    return 0;
}

// The high-availability framework's messages arrive on two sub-interfaces that mean the same.
uint8_t SameSubIntf(uint8_t ucIntf, uint8_t ucSubIntf)
{
    return ucIntf == 0 && ucSubIntf == 0x24 ? 0x20 : ucSubIntf;
}

// The caller must hold g_filterMutex.
SSP_DEADLOOP_FILTER *FindFilter(uint8_t ucIntf, uint8_t ucSubIntf, uint8_t ucMsgType)
{
    for (SSP_DEADLOOP_FILTER &filter : g_filters)
        if (filter.ucIntf == ucIntf && filter.ucMsgType == ucMsgType &&
            SameSubIntf(ucIntf, filter.ucSubIntf) == SameSubIntf(ucIntf, ucSubIntf))
            return &filter;
    return nullptr;
}

} // namespace

uint32_t SSP_OverLoadAck(uint32_t uiCid, const DMS_MSG *pstMsg)
{
    if (!pstMsg)
        return PLT_ERR_NULL;
    Write({.sink = PLT_SINK_MAINTAIN, .cid = uiCid}, "overload notice acknowledged");
    return 0;
}

uint32_t SSP_OverLoadGetType(const DMS_MSG *pstMsg, uint32_t *puiType, uint32_t *puiState)
{
    uint32_t ret = NoticeWord(pstMsg, 0, puiType);
    // With a length of 12 to 15 the type is already written when the state fails.
    return ret ? ret : NoticeWord(pstMsg, 1, puiState);
}

uint32_t SSP_GetCpuReliOverLoadInfo(const DMS_MSG *pstMsg, uint32_t *puiLevel)
{
    return NoticeWord(pstMsg, 0, puiLevel);
}

bool SSP_IsOnISSUStateUpgradeSlavePlane(uint32_t uiState, uint32_t uiSubState)
{
    return uiState == 2 && (uiSubState == 3 || uiSubState == 8);
}

uint32_t SSP_PatchRestore(void *)
{
    Write({.sink = PLT_SINK_MAINTAIN}, "no patches to apply");
    return 0;
}

void PLT_SetResetHook(void (*pfnHook)(uint32_t uiReason))
{
    g_pfnResetHook = pfnHook;
}

void SSP_ResetBoard(uint32_t uiReason)
{
    Write({.sink = PLT_SINK_MAINTAIN, .id = uiReason}, "board reset");
    // _exit flushes no stdio buffers and runs no exit handlers, so the log is synced before it.
    SyncLog();
    if (g_pfnResetHook)
        return g_pfnResetHook(uiReason);
    _exit(64); // whoever started the board starts it again
}

void PLT_SetBuildRunSwitch(bool bOn)
{
    g_buildRunSwitch = bOn;
}

bool CMF_IsBuildRunSwitchOn(void)
{
    return g_buildRunSwitch;
}

uint32_t SSP_DBG_DeadloopCreateFilterMsg(const SSP_DEADLOOP_FILTER *pstFilter)
{
    if (!pstFilter)
        return PLT_ERR_NULL;
    std::lock_guard lock(g_filterMutex);
    g_filters.reserve(256); // rows that were handed out stay where they are
    // On interface 0 the sub-interfaces 0x20 and 0x24 share one row. A known message is
    // overwritten even when the table is full; only a new one is refused then.
    if (SSP_DEADLOOP_FILTER *known = FindFilter(pstFilter->ucIntf, pstFilter->ucSubIntf, pstFilter->ucMsgType))
        *known = *pstFilter;
    else if (g_filters.size() < g_filters.capacity())
        g_filters.push_back(*pstFilter);
    else
        return PLT_ERR_ARGUMENT;
    return 0;
}

const SSP_DEADLOOP_FILTER *PLT_DeadloopFilter(uint8_t ucIntf, uint8_t ucSubIntf, uint8_t ucMsgType)
{
    std::lock_guard lock(g_filterMutex);
    // The pointer outlives the lock. It stays valid because rows are never erased and the vector
    // never grows past its reserve.
    return FindFilter(ucIntf, ucSubIntf, ucMsgType);
}
