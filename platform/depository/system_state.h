// States, flags and limits of the whole configuration system: locks, upgrade, readiness of
// the two boards, what a buildrun touched, load of the board, test scenes.
//
// Unless a function says more, a setter keeps the value and the getter beside it reads it
// back. Everything is 0 after DEP_Init but for the values named here, and setters do
// nothing while the service does not exist.
#pragma once
#include <cstdint>

#include "platform/forward.h"
#include "platform/log/log.h"

extern "C" {

struct DEP_PID_LIST {
    uint16_t usCount;
    uint32_t *puiPid;
};
// Where an application runs: life state 0, 1 or 2, and whether its data differ from ours.
struct DEP_LOC_NODE {
    uint32_t uiLocId, uiLifeState, uiDataDiff;
};
struct DEP_BUILDRUN_VR {
    uint32_t uiVsId, uiSectType;
};
struct DEP_BUILDRUN_INST {
    uint32_t uiSectType, uiVsId, uiClassId, uiInstId;
    uint16_t usSsnId;
};

// --- Component and board ------------------------------------------------------------------

uint32_t DEP_SetSystemState(uint32_t uiState); // 1 free, 2 a domain holds a configuration lock
void DEP_SetCfgCompState(uint32_t uiState, uint32_t uiEvent);
// 1 from the first complete data on. That also ends what a standby had pending from a
// buildrun, or a standby that takes over would refuse every save.
void DEP_SetSystemReady(uint32_t uiReady);
bool DEP_IsSystemReady(void);
void DEP_SetAutoexecProcessStatus(uint32_t uiStatus, uint32_t uiKind);
uint32_t DEP_SetBakEditFlag(uint32_t uiFlag); // the standby may edit; 1 at start
uint32_t DEP_GetCanSaveConfigPointFlag(void);
uint32_t DEP_SetCanSaveConfigPointFlag(uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal);
// 1 once the database layer changed local verification codes, until the next save ends.
uint32_t DEP_GetLocVericodeUpdateFlag(void);
void DEP_ClearUninstall(void);
// The device's command line commits in two phases: yes, unless the setting `two_phase` is 0.
bool DEP_IsTwoPhase(void);
bool DEP_IsFactoryTestStartupMode(void); // the environment variable PLT_FACTORY_TEST is 1
uint32_t DEP_GetInstallMode(char *pszMode, uint32_t uiSize);
void DEP_SetReldbNoNeedJudgeVsnFlag(uint32_t uiFlag);
uint32_t DEP_AppDBTablePolicySet(uint32_t uiPolicy);
uint32_t DEP_AppRspTimeOutSet(uint32_t uiTimeOut1, uint32_t uiTimeOut2);
// A product's adaptation value, from the running database. PLT_ERR_NOT_FOUND when it has none.
uint32_t DEP_GetPaf(uint32_t uiItem, uint32_t *puiValue);

// The last failure in words, cut to 127 characters. Get returns its length, 0 for none.
uint32_t DEP_SetLastStr(const char *pszFormat, ...) __attribute__((format(printf, 1, 2)));
uint32_t DEP_GetLastStr(char *pszText, uint32_t uiSize);

// --- In-service upgrade ---------------------------------------------------------------------

void DEP_SetIssuState(uint32_t uiState);
uint32_t DEP_GetIssuState(void);
bool DEP_IsOnIssuState(void); // the state is 2 to 5
// Writes to application databases are refused while the lock is not 0.
void DEP_Appdb_SetISSULock(uint32_t uiLock); // not 0: the application database refuses writes
uint32_t DEP_GetWorkPolicy4GetAppdb(void);   // 1 at start
void DEP_SetWorkPolicy4GetAppdb(uint32_t uiPolicy);

// --- Lock of the whole system -----------------------------------------------------------------

// The second word is the reason (3: all but a white list of classes), 0xFFFFFFFF none. A
// caller that keeps the pair may set it back after a failure.
uint32_t DEP_LockSystemGet(uint32_t *puiLocked, uint32_t *puiReason);
uint32_t DEP_LockSystemSet(uint32_t uiLocked, uint32_t uiReason);
uint32_t DEP_LockSystemReasonGet(uint32_t *puiReason);
uint32_t DEP_UserLockSystemGet(uint32_t *puiLocked, uint16_t *pusSessionId);
// Whether the lock leaves the class open. Every class is open while nothing is locked.
bool DEP_IsClassWhite(uint32_t uiKind, uint32_t uiClassId);
uint32_t DEP_ClassWhiteBuildInfoCode(uint32_t uiKind, CFG_LOCAL_DATA *pstLocal);

// --- Partners -----------------------------------------------------------------------------------

// Process identifiers of all components of a type. The caller frees the array; none is
// count 0 and null.
uint32_t DEP_SelectParallelPid(uint32_t uiCompType, DEP_PID_LIST *pstList);
uint32_t DEP_Smooth_AppcfgiSmoothType2Cfgi(uint32_t uiType);

bool DEP_ExistSpecLifeStateLocNode(uint32_t uiLifeState);
// Whether the data of some location differ; the first one is copied out.
bool DEP_ExistSpecifyLocAppDataChkRslt(uint32_t uiKind, uint32_t uiVsId, DEP_LOC_NODE *pstLoc);
// Appends the identifiers of all such locations to a VEC_VECTOR.
uint32_t DEP_GetAllSpecifyLocAppDataChkRslt(uint32_t uiKind, uint32_t uiVsId, void *pstVec);

// --- What a buildrun or a commit touched ----------------------------------------------------------
//
// Records stay where they are until they are cleared; a walk starts with null and ends with
// null. Each pair, and each instance of a session, is kept once.

uint32_t DEP_AddBuildrunHaVRInfo(uint32_t uiVsId, uint32_t uiSectType);
const DEP_BUILDRUN_VR *DEP_GetNextBuildrunHaVRInfo(const DEP_BUILDRUN_VR *pstPrev);
bool DEP_IsBuildrunHaVRExist(void);
uint32_t DEP_AddBuildrunHaTopInstance(uint32_t uiVsId, uint32_t uiSectType, uint32_t uiClassId, uint32_t uiInstId,
                                      uint16_t usSessionId);
const DEP_BUILDRUN_INST *DEP_GetNextBuildrunHaInstBySessionId(uint16_t usSessionId, const DEP_BUILDRUN_INST *pstPrev);
bool DEP_IsBuildrunHaTopInstanceExist(void);
void DEP_ClearBuildrunHaBySessionId(uint16_t usSessionId);
uint32_t DEP_SetBakBuildrunHaInfo(uint32_t uiPending); // 1 on a standby
bool DEP_IsBakBuildrunHaInfo(void);
uint8_t DEP_IsBakRdbReady(void); // the standby's running database: 0 no, 1 buildrun started, 3 special
uint32_t DEP_SetBakRdbReady(uint8_t ucReady);
bool DEP_GetBuildrunPatchFlag(void); // only the setting `buildrun_patch` makes them true
bool DEP_GetDoingBuildrunPatchFlag(void);

// --- Load of the board ------------------------------------------------------------------------------

// Memory use in percent: this process and the whole board.
uint32_t DEP_GetMemRate(uint32_t *puiProcRate, uint32_t *puiSlotRate);
// How long to wait under load, in milliseconds: 20 and 10 more for each percent above the
// threshold, at most 1,000. Never 0, because it becomes the period of a timer.
uint32_t DEP_GetDelayTime(uint32_t uiCpuRate, uint32_t uiThreshold);
// Messages pass while the command processors use less than this share of the processor.
uint32_t DEP_GetEcmCpuLimit(uint32_t uiCpuRate, uint32_t uiThreshold);
bool DEP_IsSSPCpuOverLoad(void);
void DEP_SetSSPCpuOverLoadState(uint32_t uiState);

// --- Product hooks and test scenes ----------------------------------------------------------------------

// Eight slots, all null at start; a product's library writes its access filters into 1 and 2
// and a value for the second filter into 5. Never null itself.
void **DEP_GetEamSoHandle(void);
void DEP_DBG_FormatVsysInfo(uint32_t uiKind, void *pOutput, CMF_DBG_PRINT pfnPrint);
// One scene at a time; 0 is none and never "the one given".
void DEP_SetStubTestScene(uint32_t uiScene);
uint32_t DEP_GetStubTestScene(void);
bool DEP_IsStubTestScene(uint32_t uiScene);
void DEP_SetCfgDbgTestStub(uint32_t uiStub);
bool DEP_IsStubCfgDbgTest(uint32_t uiStub);

// --- Policies and start information ------------------------------------------------------------------------

uint32_t Dep_SetConfigPolicyBitFlag(uint32_t uiFlags); // 2: a save leaves application databases alone
uint32_t Dep_GetConfigPolicyBitFlag(void);
void Dep_SetPersistAppdbFlag(void);
void Dep_ReSetPersistAppdbFlag(void);
// Marks that a commit began while application databases are being persisted.
void Dep_SetAdmCommitFlagWhenPersistingAppdb(void);
void Dep_SetPnfPreDistPolicy(uint32_t uiPolicy);
uint32_t Dep_IsSupportPnfPreDistPolicy(void);
void Dep_SetRecoverType(uint32_t uiType); // how the configuration was restored
uint32_t Dep_GetRecoverType(void);
uint32_t Dep_GetStartupType(void); // the same value
// (0, 255, 255) at start.
uint32_t Dep_SetLuaAgingPolicy(uint32_t uiNotSupported, uint32_t uiProcRate, uint32_t uiSlotRate);
uint32_t Dep_GetLuaAgingPolicy(uint32_t *puiNotSupported, uint32_t *puiProcRate, uint32_t *puiSlotRate);
// 68 bytes; Bak takes the master's copy, which may be shorter.
uint32_t Dep_SetStartInfo(const void *pData);
uint32_t Dep_GetStartInfo(void *pData);
uint32_t Dep_BakStartInfo(const void *pData, uint32_t uiLength);
void Dep_Set2NDRestoreNotify(void);

} // extern "C"
