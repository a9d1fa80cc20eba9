#include "platform/depository/system_state.h"

#include <sys/resource.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "platform/database/database.h"
#include "platform/database/databases.h"
#include "platform/depository/store.h"
#include "platform/messaging/messaging.h"
#include "platform/model/model.h"
#include "platform/system/load.h"

using namespace dep;

namespace
{

template <class T> uint32_t Keep(T SystemState::*field, T value)
{
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    lock->state.*field = value;
    return PLT_OK;
}

template <class T> T Read(T SystemState::*field, T none = T{})
{
    Locked lock;
    return lock ? lock->state.*field : none;
}

bool EnvironmentIs(const char *name, const char *value)
{
    const char *found = getenv(name);
    return found && strcmp(found, value) == 0;
}

} // namespace

// --- Component and board -------------------------------------------------------------------

uint32_t DEP_SetSystemState(uint32_t uiState)
{
    return Keep(&SystemState::system, uiState);
}

void DEP_SetCfgCompState(uint32_t uiState, uint32_t uiEvent)
{
    Keep(&SystemState::component, uiState);
    Keep(&SystemState::componentEvent, uiEvent);
}

void DEP_SetSystemReady(uint32_t uiReady)
{
    Locked lock;
    if (!lock)
        return;
    lock->state.ready = uiReady;
    if (uiReady == 1) {
        lock->buildrunVs.clear();
        lock->state.buildrunPending = 0;
    }
}

bool DEP_IsSystemReady(void)
{
    return Read(&SystemState::ready) != 0;
}

void DEP_SetAutoexecProcessStatus(uint32_t uiStatus, uint32_t uiKind)
{
    Keep(&SystemState::autoexecStatus, uiStatus);
    Keep(&SystemState::autoexecKind, uiKind);
}

uint32_t DEP_SetBakEditFlag(uint32_t uiFlag)
{
    return Keep(&SystemState::standbyEdits, uiFlag);
}

uint32_t DEP_GetCanSaveConfigPointFlag(void)
{
    return Read(&SystemState::configPoints);
}

uint32_t DEP_SetCanSaveConfigPointFlag(uint32_t uiFlag, CFG_LOCAL_DATA *)
{
    return Keep(&SystemState::configPoints, uiFlag);
}

uint32_t DEP_GetLocVericodeUpdateFlag(void)
{
    Locked lock;
    return lock ? lock->uiLocVeriCodeUpdated : 0;
}

void DEP_ClearUninstall(void)
{
    Keep(&SystemState::uninstall, 0u);
}

bool DEP_IsTwoPhase(void)
{
    return Read(&SystemState::twoPhase, true);
}

bool DEP_IsFactoryTestStartupMode(void)
{
    return EnvironmentIs("PLT_FACTORY_TEST", "1");
}

uint32_t DEP_GetInstallMode(char *pszMode, uint32_t uiSize)
{
    std::string mode = Read(&SystemState::installMode);
    return CopyOut(mode.c_str(), mode.size(), pszMode, uiSize);
}

void DEP_SetReldbNoNeedJudgeVsnFlag(uint32_t uiFlag)
{
    Keep(&SystemState::noVersionCheck, uiFlag);
}

uint32_t DEP_AppDBTablePolicySet(uint32_t uiPolicy)
{
    return Keep(&SystemState::appTablePolicy, uiPolicy);
}

uint32_t DEP_AppRspTimeOutSet(uint32_t uiTimeOut1, uint32_t uiTimeOut2)
{
    uint32_t uiRet = Keep(&SystemState::appTimeOut1, uiTimeOut1);
    return uiRet ? uiRet : Keep(&SystemState::appTimeOut2, uiTimeOut2);
}

uint32_t DEP_GetPaf(uint32_t uiItem, uint32_t *puiValue)
{
    constexpr uint16_t ADAPTATION_TABLE = 1283;
    constexpr uint8_t ITEM = 1, VALUE = 2;

    if (!puiValue)
        return PLT_ERR_NULL;
    *puiValue = 0;
    uint32_t uiRdbId, uiFound = 0;
    if (uint32_t uiRet = CFG_GetRDBID(OwnLogicalSystem(), 0, &uiRdbId, nullptr))
        return uiRet;
    auto conditions = std::make_unique<CMF_DB_CONDS>();
    conditions->usNum = 1;
    conditions->astCond[0].ucFieldId = ITEM;
    memcpy(conditions->astCond[0].aucValue, &uiItem, sizeof(uiItem));
    CMF_DB_FIELDS fields{1, {VALUE}};
    CMF_DB_RECBUF buffer{};
    buffer.usRecNum = 1;
    buffer.uiBufLen = sizeof(uiFound);
    buffer.pucBuf = reinterpret_cast<uint8_t *>(&uiFound);
    uint32_t uiRet = CMF_TPC_SelectFirstRec(NONE, uiRdbId, ADAPTATION_TABLE, conditions.get(), &fields, &buffer);
    if (uiRet == PLT_OK)
        *puiValue = uiFound;
    return uiRet;
}

uint32_t DEP_SetLastStr(const char *pszFormat, ...)
{
    if (!pszFormat)
        return PLT_ERR_NULL;
    char text[128];
    va_list arguments;
    va_start(arguments, pszFormat);
    vsnprintf(text, sizeof(text), pszFormat, arguments);
    va_end(arguments);
    return Keep(&SystemState::lastFailure, std::string(text));
}

uint32_t DEP_GetLastStr(char *pszText, uint32_t uiSize)
{
    std::string text = Read(&SystemState::lastFailure);
    return CopyOut(text.c_str(), text.size(), pszText, uiSize) == PLT_OK ? text.size() : 0;
}

// --- In-service upgrade ---------------------------------------------------------------------

void DEP_SetIssuState(uint32_t uiState)
{
    Keep(&SystemState::issu, uiState);
}

uint32_t DEP_GetIssuState(void)
{
    return Read(&SystemState::issu);
}

bool DEP_IsOnIssuState(void)
{
    uint32_t uiState = DEP_GetIssuState();
    return uiState >= 2 && uiState <= 5;
}

void DEP_Appdb_SetISSULock(uint32_t uiLock)
{
    PLT_LockAppDatabase(uiLock != 0);
}

uint32_t DEP_GetWorkPolicy4GetAppdb(void)
{
    return Read(&SystemState::appWorkPolicy, 1u);
}

void DEP_SetWorkPolicy4GetAppdb(uint32_t uiPolicy)
{
    Keep(&SystemState::appWorkPolicy, uiPolicy);
}

// --- Lock of the whole system -----------------------------------------------------------------

uint32_t DEP_LockSystemGet(uint32_t *puiLocked, uint32_t *puiReason)
{
    if (!puiLocked || !puiReason)
        return PLT_ERR_NULL;
    *puiLocked = 0;
    *puiReason = NONE;
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    *puiLocked = lock->state.locked;
    *puiReason = lock->state.lockReason;
    return PLT_OK;
}

uint32_t DEP_LockSystemSet(uint32_t uiLocked, uint32_t uiReason)
{
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    lock->state.locked = uiLocked;
    lock->state.lockReason = uiReason;
    return PLT_OK;
}

uint32_t DEP_LockSystemReasonGet(uint32_t *puiReason)
{
    uint32_t uiLocked;
    return DEP_LockSystemGet(&uiLocked, puiReason);
}

uint32_t DEP_UserLockSystemGet(uint32_t *puiLocked, uint16_t *pusSessionId)
{
    if (!puiLocked || !pusSessionId)
        return PLT_ERR_NULL;
    *puiLocked = 0;
    *pusSessionId = SESSION_NONE;
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    *puiLocked = lock->state.userLock;
    *pusSessionId = lock->state.userLockHolder;
    return PLT_OK;
}

bool DEP_IsClassWhite(uint32_t, uint32_t uiClassId)
{
    if (!Read(&SystemState::locked))
        return true;
    return MIM_ClassWhiteList_IsWhite(MIM_ClassWhiteList_GetInstance(), uiClassId);
}

uint32_t DEP_ClassWhiteBuildInfoCode(uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    return MIM_ClassWhiteList_BuildActionInfoCode(MIM_ClassWhiteList_GetInstance(), pstLocal);
}

// --- Partners -----------------------------------------------------------------------------------

uint32_t DEP_SelectParallelPid(uint32_t uiCompType, DEP_PID_LIST *pstList)
{
    if (!pstList)
        return PLT_ERR_NULL;
    *pstList = {};
    uint32_t uiNum = 0;
    uint32_t uiRet = CFG_GetParallelByCompType(uiCompType, &pstList->puiPid, &uiNum, nullptr);
    pstList->usCount = static_cast<uint16_t>(uiNum);
    return uiRet;
}

// Both sides number the kinds of smoothing alike.
uint32_t DEP_Smooth_AppcfgiSmoothType2Cfgi(uint32_t uiType)
{
    return uiType;
}

bool DEP_ExistSpecLifeStateLocNode(uint32_t uiLifeState)
{
    Locked lock;
    return lock &&
           std::ranges::any_of(lock->locations, [&](auto &entry) { return entry.second.uiLifeState == uiLifeState; });
}

bool DEP_ExistSpecifyLocAppDataChkRslt(uint32_t, uint32_t, DEP_LOC_NODE *pstLoc)
{
    Locked lock;
    if (!lock)
        return false;
    auto found = std::ranges::find_if(lock->locations, [](auto &entry) { return entry.second.uiDataDiff != 0; });
    if (found == lock->locations.end())
        return false;
    if (pstLoc)
        *pstLoc = found->second;
    return true;
}

uint32_t DEP_GetAllSpecifyLocAppDataChkRslt(uint32_t, uint32_t, void *pstVec)
{
    if (!pstVec)
        return PLT_ERR_NULL;
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    for (auto &[id, location] : lock->locations) {
        if (location.uiDataDiff)
            VEC_VectorSet(static_cast<VEC_VECTOR *>(pstVec), reinterpret_cast<void *>(static_cast<uintptr_t>(id)));
    }
    return PLT_OK;
}

// --- Load of the board ------------------------------------------------------------------------------

uint32_t DEP_GetMemRate(uint32_t *puiProcRate, uint32_t *puiSlotRate)
{
    if (!puiProcRate || !puiSlotRate)
        return PLT_ERR_NULL;
    *puiProcRate = *puiSlotRate = Read(&SystemState::memoryRate, NONE);
    if (*puiProcRate != NONE)
        return PLT_OK;

    *puiProcRate = *puiSlotRate = 0;
    uint32_t uiUsedKb, uiTotalKb;
    if (uint32_t uiRet = QEB_GetSlotMemUse(&uiUsedKb, &uiTotalKb))
        return uiRet;
    if (uiTotalKb == 0)
        return PLT_OK;
    rlimit limit{};
    const bool bLimited = getrlimit(RLIMIT_AS, &limit) == 0 && limit.rlim_cur != RLIM_INFINITY;
    const uint64_t ullMostKb = bLimited ? std::max<uint64_t>(1, limit.rlim_cur / 1024) : uiTotalKb;
    *puiProcRate = static_cast<uint32_t>(std::min<uint64_t>(100, PLT_GetOwnMemUse() * 100ull / ullMostKb));
    *puiSlotRate = static_cast<uint32_t>(uiUsedKb * 100ull / uiTotalKb);
    return PLT_OK;
}

uint32_t DEP_GetDelayTime(uint32_t uiCpuRate, uint32_t uiThreshold)
{
    uint32_t uiAbove = uiCpuRate > uiThreshold ? uiCpuRate - uiThreshold : 0;
    return 20 + 10 * std::min(uiAbove, 98u);
}

uint32_t DEP_GetEcmCpuLimit(uint32_t, uint32_t uiThreshold)
{
    return std::max(uiThreshold / 2, 1u);
}

bool DEP_IsSSPCpuOverLoad(void)
{
    return Read(&SystemState::overload) != 0;
}

void DEP_SetSSPCpuOverLoadState(uint32_t uiState)
{
    Keep(&SystemState::overload, uiState);
}

// --- Product hooks and test scenes ----------------------------------------------------------------------

void **DEP_GetEamSoHandle(void)
{
    static void *slots[8];
    return slots;
}

void DEP_DBG_FormatVsysInfo(uint32_t, void *pOutput, CMF_DBG_PRINT pfnPrint)
{
    if (!pfnPrint)
        return;
    const DEP_VSYS_SAVE_INFO *pstSave = DEP_VSYS_GetSaveInfo();
    pfnPrint(1, pOutput, "\r\nVsys: highest identifier %u, saving %u %s\r\n", DEP_VSYS_GetMaxID(), pstSave->uiVsysId,
             pstSave->acName);
}

void DEP_SetStubTestScene(uint32_t uiScene)
{
    Keep(&SystemState::testScene, uiScene);
}

uint32_t DEP_GetStubTestScene(void)
{
    return Read(&SystemState::testScene);
}

bool DEP_IsStubTestScene(uint32_t uiScene)
{
    return uiScene && DEP_GetStubTestScene() == uiScene;
}

void DEP_SetCfgDbgTestStub(uint32_t uiStub)
{
    Keep(&SystemState::testStub, uiStub);
}

bool DEP_IsStubCfgDbgTest(uint32_t uiStub)
{
    return uiStub && Read(&SystemState::testStub) == uiStub;
}

// --- Policies and start information ------------------------------------------------------------------------

uint32_t Dep_SetConfigPolicyBitFlag(uint32_t uiFlags)
{
    return Keep(&SystemState::policyBits, uiFlags);
}

uint32_t Dep_GetConfigPolicyBitFlag(void)
{
    return Read(&SystemState::policyBits);
}

void Dep_SetPersistAppdbFlag(void)
{
    Keep(&SystemState::persisting, true);
}

void Dep_ReSetPersistAppdbFlag(void)
{
    Keep(&SystemState::persisting, false);
}

void Dep_SetAdmCommitFlagWhenPersistingAppdb(void)
{
    if (Read(&SystemState::persisting))
        Keep(&SystemState::commitWhilePersisting, true);
}

void Dep_SetPnfPreDistPolicy(uint32_t uiPolicy)
{
    Keep(&SystemState::preDistribution, uiPolicy);
}

uint32_t Dep_IsSupportPnfPreDistPolicy(void)
{
    return Read(&SystemState::preDistribution);
}

void Dep_SetRecoverType(uint32_t uiType)
{
    Keep(&SystemState::recoverType, uiType);
}

uint32_t Dep_GetRecoverType(void)
{
    return Read(&SystemState::recoverType);
}

uint32_t Dep_GetStartupType(void)
{
    return Dep_GetRecoverType();
}

uint32_t Dep_SetLuaAgingPolicy(uint32_t uiNotSupported, uint32_t uiProcRate, uint32_t uiSlotRate)
{
    return Keep(&SystemState::scriptAging, {uiNotSupported, uiProcRate, uiSlotRate});
}

uint32_t Dep_GetLuaAgingPolicy(uint32_t *puiNotSupported, uint32_t *puiProcRate, uint32_t *puiSlotRate)
{
    if (!puiNotSupported || !puiProcRate || !puiSlotRate)
        return PLT_ERR_NULL;
    std::array<uint32_t, 3> policy = Read(&SystemState::scriptAging, SystemState{}.scriptAging);
    *puiNotSupported = policy[0];
    *puiProcRate = policy[1];
    *puiSlotRate = policy[2];
    return PLT_OK;
}

uint32_t Dep_SetStartInfo(const void *pData)
{
    return Dep_BakStartInfo(pData, sizeof(SystemState::startInfo));
}

uint32_t Dep_GetStartInfo(void *pData)
{
    if (!pData)
        return PLT_ERR_NULL;
    auto info = Read(&SystemState::startInfo);
    memcpy(pData, info.data(), info.size());
    return PLT_OK;
}

uint32_t Dep_BakStartInfo(const void *pData, uint32_t uiLength)
{
    if (!pData)
        return PLT_ERR_NULL;
    decltype(SystemState::startInfo) info{};
    if (uiLength > info.size())
        return PLT_ERR_ARGUMENT;
    memcpy(info.data(), pData, uiLength);
    return Keep(&SystemState::startInfo, info);
}

void Dep_Set2NDRestoreNotify(void)
{
    Keep(&SystemState::secondRestore, true);
}
