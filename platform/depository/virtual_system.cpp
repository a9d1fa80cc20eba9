// Virtual systems: their blocks, states and configuration identifiers.
#include <vector>

#include "platform/database/database.h"
#include "platform/depository/change_record.h"
#include "platform/depository/save_hold.h"
#include "platform/depository/store.h"

using namespace dep;

namespace
{

enum VsState : uint32_t { STOPPED = 2, GOING_DOWN = 4 };
constexpr uint32_t OWN_CONFIGURATION = 1;
constexpr uint32_t RESET_NONE = 1;
constexpr uint32_t RESET_RUNS = 4;

// Offset of the table of verification codes in a running database's description.
constexpr size_t CODE_TABLE = 11072;
constexpr size_t CODE_ENTRIES = 20;

CFG_VS_COMM_CB *FindVs(const Locked &lock, uint32_t uiLsId, uint32_t uiVsId)
{
    if (!lock)
        return nullptr;
    auto found = lock->virtualSystems.find({uiLsId, uiVsId});
    return found == lock->virtualSystems.end() ? nullptr : found->second.get();
}

uint32_t Missing(const Locked &lock)
{
    return lock ? PLT_ERR_NO_VS : PLT_ERR_NO_DEPOSITORY;
}

// Most of what callers ask is one word of the block.
uint32_t Word(uint32_t uiLsId, uint32_t uiVsId, uint32_t CFG_VS_COMM_CB::*word, uint32_t uiNone = 0)
{
    Locked lock;
    const CFG_VS_COMM_CB *vs = FindVs(lock, uiLsId, uiVsId);
    return vs ? vs->*word : uiNone;
}

uint32_t SetWord(uint32_t uiLsId, uint32_t uiVsId, uint32_t CFG_VS_COMM_CB::*word, uint32_t uiValue)
{
    Locked lock;
    CFG_VS_COMM_CB *vs = FindVs(lock, uiLsId, uiVsId);
    if (!vs)
        return Missing(lock);
    vs->*word = uiValue;
    return PLT_OK;
}

// Bit 0: somebody saves, 1: somebody keeps saves out.
uint32_t SetSaving(uint32_t uiLsId, uint32_t uiVsId, uint32_t bit, bool on)
{
    Locked lock;
    CFG_VS_COMM_CB *vs = FindVs(lock, uiLsId, uiVsId);
    if (!vs)
        return Missing(lock);
    vs->uiDoingSave = on ? vs->uiDoingSave | bit : vs->uiDoingSave & ~bit;
    return PLT_OK;
}

template <class Change> uint32_t ChangeAll(uint32_t uiLsId, Change change)
{
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    for (auto &[domain, vs] : lock->virtualSystems) {
        if (domain.first == uiLsId)
            change(*vs);
    }
    return PLT_OK;
}

uint32_t SetAll(uint32_t uiLsId, uint32_t CFG_VS_COMM_CB::*word, uint32_t uiValue)
{
    return ChangeAll(uiLsId, [&](CFG_VS_COMM_CB &vs) { vs.*word = uiValue; });
}

uint64_t Milliseconds(const CMF_TIME_STAMP &stamp)
{
    return static_cast<uint64_t>(stamp.uiMsHigh) << 32 | stamp.uiMsLow;
}

void CountChange(CFG_VS_COMM_CB &vs, uint32_t uiLsConfigID, bool inner)
{
    vs.uiConfigID = vs.uiConfigID == 0xFFFFFFFF ? 2 : vs.uiConfigID + 1;
    vs.uiLastLsConfigID = uiLsConfigID;
    if (vs.uiSyncDiffEndConfigID)
        vs.uiSyncDiffEndConfigID = vs.uiConfigID;
    if (inner)
        return;
    vs.uiUserConfigID = vs.uiConfigID;
    vs.uiLastLsUserConfigID = uiLsConfigID;
    vs.uiUserCfgChanged = 1;
}

void EmptySlot(DEP_VS_CDB &slot)
{
    slot.ucValid = slot.ucBusy = 0;
    slot.usSsnId = SESSION_NONE;
    slot.uiCdbId = NONE;
}

} // namespace

// --- The block ---------------------------------------------------------------------------

CFG_VS_COMM_CB *DEP_VsCommCBInsert(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *)
{
    Locked lock;
    if (!lock)
        return nullptr;
    if (CFG_VS_COMM_CB *vs = FindVs(lock, uiLsId, uiVsId))
        return vs;
    if (PLT_MustFail(PLT_FAIL_ALLOC))
        return nullptr;
    auto vs = std::make_unique<CFG_VS_COMM_CB>();
    vs->uiLsId = uiLsId;
    vs->uiVsId = uiVsId;
    vs->uiResetState = RESET_NONE;
    vs->uiSupportTmplt = lock->templates;
    for (DEP_VS_CDB &slot : vs->astCdb)
        EmptySlot(slot);
    TakeKeptRecord(*lock, *vs);
    return (lock->virtualSystems[{uiLsId, uiVsId}] = std::move(vs)).get();
}

CFG_VS_COMM_CB *DEP_VsCommCBGet(uint32_t uiLsId, uint32_t uiVsId)
{
    Locked lock;
    return FindVs(lock, uiLsId, uiVsId);
}

uint32_t DEP_VsCommCBDelete(uint32_t uiLsId, uint32_t uiVsId)
{
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    lock->virtualSystems.erase({uiLsId, uiVsId});
    return PLT_OK;
}

// --- Mode, state, counters -----------------------------------------------------------------

uint32_t DEP_VsModeGet(uint32_t uiLsId, uint32_t uiVsId)
{
    return Word(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiVsMode, NONE);
}

const char *DEP_VsNameGet(uint32_t uiLsId, uint32_t uiVsId)
{
    Locked lock;
    const CFG_VS_COMM_CB *vs = FindVs(lock, uiLsId, uiVsId);
    return vs && vs->acVsName[0] ? vs->acVsName : nullptr;
}

uint32_t DEP_VsStateGet(uint32_t uiLsId, uint32_t uiVsId)
{
    return Word(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiVsState);
}

uint32_t DEP_VsStateSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiState)
{
    Locked lock;
    CFG_VS_COMM_CB *vs = FindVs(lock, uiLsId, uiVsId);
    if (!vs)
        return Missing(lock);
    vs->uiVsState = uiState;
    if (uiState == GOING_DOWN)
        vs->uiResetState = RESET_RUNS;
    return PLT_OK;
}

uint32_t DEP_VsResetStateGet(uint32_t uiLsId, uint32_t uiVsId)
{
    return Word(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiResetState);
}

uint32_t DEP_VsResetStateSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiState)
{
    return SetWord(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiResetState, uiState);
}

uint32_t DEP_VsResetModeGet(uint32_t uiLsId, uint32_t uiVsId)
{
    return Word(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiResetMode);
}

uint32_t DEP_VsResetModeSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiMode)
{
    return SetWord(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiResetMode, uiMode);
}

uint64_t DEP_VsRunningTimeGet(uint32_t uiLsId, uint32_t uiVsId)
{
    Locked lock;
    const CFG_VS_COMM_CB *vs = FindVs(lock, uiLsId, uiVsId);
    if (!vs)
        return 0;
    bool fromMaster = vs->stBackup.uiSet && CMF_TimeStampCompare(&vs->stBackup, &vs->stStart) >= 0;
    const CMF_TIME_STAMP &since = fromMaster ? vs->stBackup : vs->stStart;
    if (!since.uiSet)
        return 0;
    CMF_TIME_STAMP end = vs->stStop;
    if (vs->uiVsState != STOPPED)
        CMF_TimeStampSet(&end);
    uint64_t before = fromMaster ? vs->ullRunningMs : 0;
    return Milliseconds(end) > Milliseconds(since) ? before + Milliseconds(end) - Milliseconds(since) : before;
}

uint32_t DEP_VsRestoreCounterSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiCounter)
{
    return SetWord(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiRestoreCounter, uiCounter);
}

uint32_t DEP_VsRollbackCounterSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiCounter)
{
    return SetWord(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiRollbackCounter, uiCounter);
}

uint32_t DEP_VsRollbackCounterAdd(uint32_t uiLsId, uint32_t uiVsId)
{
    Locked lock;
    CFG_VS_COMM_CB *vs = FindVs(lock, uiLsId, uiVsId);
    if (!vs)
        return Missing(lock);
    ++vs->uiRollbackCounter;
    return PLT_OK;
}

uint32_t DEP_VslistGetByVsMode(uint32_t uiVsMode, DEP_VS_LIST *pstList, CFG_LOCAL_DATA *)
{
    if (!pstList)
        return PLT_ERR_NULL;
    *pstList = {};
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    std::vector<uint32_t> found;
    for (auto &[domain, vs] : lock->virtualSystems) {
        if (vs->uiVsMode == uiVsMode)
            found.push_back(domain.second);
    }
    return NewArray(found, &pstList->puiVsId, &pstList->uiCount);
}

bool DEP_IsVsSupportTmplt(uint32_t uiLsId, uint32_t uiVsId)
{
    return Word(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiSupportTmplt) != 0;
}

uint32_t DEP_VsLoginRiskSavTipsFlgGet(uint32_t uiLsId, uint32_t uiVsId)
{
    Locked lock;
    const CFG_VS_COMM_CB *vs = FindVs(lock, uiLsId, uiVsId);
    return vs ? vs->ucLoginRiskSavTips : 0;
}

uint32_t DEP_VsLoginRiskSavTipsFlgSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlag)
{
    Locked lock;
    CFG_VS_COMM_CB *vs = FindVs(lock, uiLsId, uiVsId);
    if (!vs)
        return Missing(lock);
    vs->ucLoginRiskSavTips = static_cast<uint8_t>(uiFlag);
    return PLT_OK;
}

uint32_t DEP_GetDoingSaveOpFlag(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiFlag)
{
    if (!puiFlag)
        return PLT_ERR_NULL;
    Locked lock;
    const CFG_VS_COMM_CB *vs = FindVs(lock, uiLsId, uiVsId);
    if (!vs)
        return Missing(lock);
    *puiFlag = vs->uiDoingSave != 0;
    return PLT_OK;
}

uint32_t DEP_SetDoingSaveOpFlag(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlag)
{
    return SetSaving(uiLsId, uiVsId, 1, uiFlag);
}

uint32_t PLT_HoldSaves(uint32_t uiLsId, uint32_t uiVsId, bool bHold)
{
    return SetSaving(uiLsId, uiVsId, 2, bHold);
}

uint32_t DEP_VSYS_GetMaxID(void)
{
    Locked lock;
    return lock ? lock->maxVsysId : 0;
}

void DEP_VSYS_SetMaxID(uint32_t uiMaxId)
{
    Locked lock;
    if (lock)
        lock->maxVsysId = uiMaxId;
}

const DEP_VSYS_SAVE_INFO *DEP_VSYS_GetSaveInfo(void)
{
    static const DEP_VSYS_SAVE_INFO none{};
    Locked lock;
    return lock ? &lock->vsysSave : &none;
}

// --- Databases -------------------------------------------------------------------------------
//
// The database layer calls this service while it holds its own mutex, so nothing here calls
// the database layer while it holds this one.

uint32_t DEP_VsCDBBorrow(uint32_t uiLsId, uint32_t uiVsId, uint16_t usSessionId)
{
    Locked lock;
    CFG_VS_COMM_CB *vs = FindVs(lock, uiLsId, uiVsId);
    if (!vs)
        return NONE;
    for (DEP_VS_CDB &slot : vs->astCdb) {
        if (!slot.uiInUse || !slot.ucValid || slot.ucBusy)
            continue;
        slot.ucBusy = 1;
        slot.usSsnId = usSessionId;
        return slot.uiCdbId;
    }
    return NONE;
}

bool DEP_VsCDBIsValid(uint32_t uiLsId, uint32_t uiVsId)
{
    Locked lock;
    const CFG_VS_COMM_CB *vs = FindVs(lock, uiLsId, uiVsId);
    return vs && vs->astCdb[0].ucValid;
}

void PLT_CdbEnded(uint32_t uiCdbId)
{
    uint32_t uiLsId = 0, uiVsId = 0;
    size_t place = 0;
    bool refill = false;
    {
        Locked lock;
        if (!lock || uiCdbId == NONE)
            return;
        for (auto &[domain, vs] : lock->virtualSystems) {
            for (DEP_VS_CDB &slot : vs->astCdb) {
                if (slot.uiCdbId != uiCdbId || !slot.ucValid)
                    continue;
                EmptySlot(slot);
                std::tie(uiLsId, uiVsId) = domain;
                place = &slot - vs->astCdb;
                refill = slot.uiInUse != 0;
            }
        }
    }
    uint32_t uiRdbId, uiFreshId;
    if (!refill || CFG_GetRDBID(uiLsId, uiVsId, &uiRdbId, nullptr) != PLT_OK ||
        CMF_TPC_BeginCDB(uiRdbId, &uiFreshId) != PLT_OK)
        return;

    Locked lock;
    if (CFG_VS_COMM_CB *vs = FindVs(lock, uiLsId, uiVsId)) {
        DEP_VS_CDB &slot = vs->astCdb[place];
        slot.ucValid = 1;
        slot.uiCdbId = uiFreshId;
    }
}

uint32_t DEP_GetRDBInfo(uint32_t uiLsId, uint32_t uiVsId, DEP_RDB_INFO *pstInfo)
{
    if (!pstInfo)
        return PLT_ERR_NULL;
    *pstInfo = {NONE, {}};
    uint32_t uiDbId;
    if (uint32_t uiRet = CFG_GetRDBID(uiLsId, uiVsId, &uiDbId, nullptr))
        return uiRet;
    pstInfo->uiDbId = uiDbId;
    return CFG_MakeNameForRDB(uiLsId, uiVsId, pstInfo->acName);
}

// --- Configuration identifiers -----------------------------------------------------------------

uint32_t DEP_VsConfigIDGet(uint32_t uiLsId, uint32_t uiVsId)
{
    return Word(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiConfigID);
}

uint32_t DEP_VsConfigIDSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiConfigID)
{
    return SetWord(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiConfigID, uiConfigID);
}

uint32_t DEP_VsConfigIDSet2AllVs(uint32_t uiLsId, uint32_t uiConfigID)
{
    return SetAll(uiLsId, &CFG_VS_COMM_CB::uiConfigID, uiConfigID);
}

uint32_t DEP_VsConfigIDInc(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiLsConfigID, uint32_t uiInner)
{
    Locked lock;
    CFG_VS_COMM_CB *vs = FindVs(lock, uiLsId, uiVsId);
    if (!vs)
        return Missing(lock);
    CountChange(*vs, uiLsConfigID, uiInner != 0);
    return PLT_OK;
}

uint32_t DEP_VsConfigIDInc2AllVs(uint32_t uiLsId, uint32_t uiLsConfigID, uint32_t uiInner)
{
    return ChangeAll(uiLsId, [&](CFG_VS_COMM_CB &vs) { CountChange(vs, uiLsConfigID, uiInner != 0); });
}

uint32_t DEP_VsUserConfigIDGet(uint32_t uiLsId, uint32_t uiVsId)
{
    return Word(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiUserConfigID);
}

uint32_t DEP_VsUserConfigIDSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiConfigID)
{
    return SetWord(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiUserConfigID, uiConfigID);
}

uint32_t DEP_VsUserConfigIDSet2AllVs(uint32_t uiLsId, uint32_t uiConfigID)
{
    return SetAll(uiLsId, &CFG_VS_COMM_CB::uiUserConfigID, uiConfigID);
}

uint32_t DEP_VsUserConfigIDGetByVsMode(uint32_t uiLsId, uint32_t uiVsId)
{
    return DEP_VsUserConfigIDGet(uiLsId, DEP_VsModeGet(uiLsId, uiVsId) == OWN_CONFIGURATION ? uiVsId : 0);
}

uint32_t DEP_VsLastLsConfigIDGet(uint32_t uiLsId, uint32_t uiVsId)
{
    return Word(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiLastLsConfigID);
}

uint32_t DEP_VsLastLsConfigIDSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiConfigID)
{
    return SetWord(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiLastLsConfigID, uiConfigID);
}

uint32_t DEP_VsLastLsConfigIDSet2AllVs(uint32_t uiLsId, uint32_t uiConfigID)
{
    return SetAll(uiLsId, &CFG_VS_COMM_CB::uiLastLsConfigID, uiConfigID);
}

uint32_t DEP_VsLastLsUserConfigIDGet(uint32_t uiLsId, uint32_t uiVsId)
{
    return Word(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiLastLsUserConfigID);
}

uint32_t DEP_VsLastLsUserConfigIDSet(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiConfigID)
{
    return SetWord(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiLastLsUserConfigID, uiConfigID);
}

uint32_t DEP_LsUserConfigIDGetLast(uint32_t uiLsId)
{
    return DEP_VsLastLsUserConfigIDGet(uiLsId, 0);
}

uint32_t DEP_GetVsConfigIDOfLastSave(uint32_t uiLsId, uint32_t uiVsId)
{
    return Word(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiLastSaveConfigID);
}

uint32_t DEP_SetVsConfigIDOfLastSave(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiConfigID)
{
    return SetWord(uiLsId, uiVsId, &CFG_VS_COMM_CB::uiLastSaveConfigID, uiConfigID);
}

uint32_t DEP_GetVsSyncDiffConfigID(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiStart, uint32_t *puiEnd)
{
    if (!puiStart || !puiEnd)
        return PLT_ERR_NULL;
    *puiStart = *puiEnd = 0;
    Locked lock;
    const CFG_VS_COMM_CB *vs = FindVs(lock, uiLsId, uiVsId);
    if (!vs)
        return Missing(lock);
    *puiStart = vs->uiSyncDiffStartConfigID;
    *puiEnd = vs->uiSyncDiffEndConfigID;
    return PLT_OK;
}

uint32_t DEP_VsSyncDiffConfigIDInit2AllVs(uint32_t uiLsId)
{
    return ChangeAll(uiLsId,
                     [](CFG_VS_COMM_CB &vs) { vs.uiSyncDiffStartConfigID = vs.uiSyncDiffEndConfigID = vs.uiConfigID; });
}

void DEP_ResetVsSyncDiffConfigID(uint32_t uiLsId)
{
    ChangeAll(uiLsId, [](CFG_VS_COMM_CB &vs) { vs.uiSyncDiffStartConfigID = vs.uiSyncDiffEndConfigID = 0; });
}

uint32_t DEP_VsConfigCRCCodeGet(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiCrc)
{
    if (!puiCrc)
        return PLT_ERR_NULL;
    *puiCrc = 0;
    Description description;
    if (uint32_t uiRet = description.ReadRunning(uiLsId, uiVsId))
        return uiRet;
    for (size_t entry = 0; entry < CODE_ENTRIES; ++entry) {
        if (description.Word(CODE_TABLE + entry * 8) != uiVsId)
            continue;
        *puiCrc = description.Word(CODE_TABLE + entry * 8 + 4);
        break;
    }
    return PLT_OK;
}
