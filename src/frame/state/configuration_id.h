// Configuration identifiers, which every commit raises; the times and ticks of changes and
// saves; the baseline time of a domain.
#pragma once
#include "frame/state/domain.h"

inline constexpr uint32_t CFG_VSLIST_MAX = 20; // this many mean: all virtual systems
inline constexpr uint32_t CFG_CONFIGID_AFTER_OVERFLOW = 2;
inline constexpr uint32_t CFG_CONFIG_FLOW_SIZE = 800;

#pragma pack(push, 1)
// The answer to a query for the flow identifier of a domain.
struct CFG_FLOWID_REC {
    uint32_t uiUserConfigId;
    CFG_REC_TIME stBaseline;
    uint32_t uiChangeNum; // records of its change log
    uint32_t uiConfigId;
    CFG_REC_TIME stUserChange;
    uint32_t uiTerminal;
};
#pragma pack(pop)
static_assert(sizeof(CFG_FLOWID_REC) == 30 && offsetof(CFG_FLOWID_REC, uiTerminal) == 26);

extern "C" {

// A commit: the component's identifier, also written into the domain's running database, and
// then those of the virtual systems that the session changed. The list has room for
// CFG_VSLIST_MAX entries. An inner change leaves the user's identifiers alone.
uint32_t CFG_UpdateConfigID(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiAlsoSaved, CFG_LOCAL_DATA *pstLocal);
void CFG_UpdateVsConfigID(uint16_t usSessionId, uint32_t uiConfigId, uint32_t *puiVsId, uint32_t *puiNum,
                          uint8_t ucInner, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateDBPrivInfo(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiConfigId, uint32_t uiDbId,
                              CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetConfigChangedVSList(const CFG_SESSION_CB *pstSession, uint32_t *puiVsId, uint32_t *puiNum,
                                    CFG_LOCAL_DATA *pstLocal);
void CFG_AddVSId2Array(uint32_t uiVsId, uint32_t *puiVsId, uint32_t *puiNum); // once, and no more than fit

// When the domain last changed and was last saved, in up-time of 10 ms. Make stores now.
uint32_t CFG_MakeLastChangedTick(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeLastSavedTick(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetLastChangedTick(uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiTick, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetLastSavedTick(uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiTick, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetLastChangedTick(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiTick, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetLastSavedTick(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiTick, CFG_LOCAL_DATA *pstLocal);

// Since when changes are counted: now, now without storing it, or as the database says.
uint32_t CFG_UpdateLrConfigBaselineTime(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateLrConfigBaselineTimeForAdjust(uint32_t uiLrID, uint32_t uiVrID, QEB_SYSTIME *pstTime,
                                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UpdateLrConfigBaselineTimeFromDB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InitBaseConfigTime2AllVs(CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_QueryConfigFlowIdInfo(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint32_t *puiStatus,
                                   CFG_FLOWID_REC *pstRec);
uint32_t CFG_GetConfigFlowIdInfo(uint32_t uiLrID, uint32_t uiVrID, CFG_FLOWID_REC *pstRec, CFG_LOCAL_DATA *pstLocal);

// Finds out before a commit whether a virtual system changed its logical system's configuration.
uint32_t CFG_VsChangeLsConfigProc(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// The text of recent flow identifiers, in the local data.
uint32_t CFG_InitConfigFlowList(CFG_LOCAL_DATA *pstLocal);
void CFG_DestroyConfigFlowList(CFG_LOCAL_DATA *pstLocal);

// Frees the leading objects of the synchronisation that are used up.
void CFG_DestructSycLrObjNode(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

void SetConfigIdsOfAllVs(uint32_t uiLrID, uint32_t uiUserConfigId, uint32_t uiConfigId);
