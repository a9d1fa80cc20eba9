// Construction of the component, in three stages that the framework asks for one by one.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_RESV_SESSION_NUM = 4;
inline constexpr uint32_t CFG_PERF_REC_NUM = 95; // performance trace records of the local data

extern "C" {

typedef uint32_t CFG_CONSTRUCT_FN(uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
extern const CFG_KEY_ROW<CFG_CONSTRUCT_FN *> g_astCfgConstructTbl[4]; // by stage value

// Set from the environment when the library is loaded.
extern uint32_t g_bIgnoreCollect;      // 1: collected device data do not matter
extern uint32_t g_bEnSmallsysBuildrun; // 1: a small system replays its text configuration

// The framework's entry: stage values 0, 1 and 2. The first stage makes the local data and
// takes none.
uint32_t CFG_CompConstruct(uint32_t uiStage, uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
CFG_CONSTRUCT_FN CFG_OnConstuctStage1;
CFG_CONSTRUCT_FN CFG_OnConstuctStage2;
CFG_CONSTRUCT_FN CFG_OnConstuctStage3;
void CFG_ProcAfterInitFail(uint32_t uiResult); // keeps a failure in the black box

// Steps of the first stage.
uint32_t CFG_EnvInit(CFG_LOCAL_DATA *pstLocal); // from here on g_pstCfgThis is set
uint32_t CFG_InitDatatype(uint32_t uiCid);
uint32_t CFG_DRM_RestoreDataType(void);
void CFG_InitCfgPolicy(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InitPerModule(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetWorkPath(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_Init_RegisterInfo(uint32_t uiCid, uint32_t uiValue, CFG_LOCAL_DATA *pstLocal);
void CFG_InitRestorePolicy(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InitSysResvSession(uint32_t uiValue, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InitEcmSelector(CFG_LOCAL_DATA *pstLocal);
void CFG_InitLocalData(CFG_LOCAL_DATA *pstLocal);

// The databases: master, running, depository and base information. What was opened is dropped
// again when a later one fails.
uint32_t CFG_InitDB(uint32_t *puiMasterDbId, uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InitDB_Part1(uint32_t *puiMasterDbId, uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InitDB_Part2(uint32_t *puiMasterDbId, uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InitBaseInfo(CFG_LOCAL_DATA *pstLocal);

// Steps of the second and third stage.
uint32_t CFG_OnConstuctStage2TimerInit(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetSupportVsFlag(CFG_LOCAL_DATA *pstLocal);
void CFG_InitOnStage3(CFG_LOCAL_DATA *pstLocal);

} // extern "C"
