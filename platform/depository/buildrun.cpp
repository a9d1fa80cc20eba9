// Which virtual systems and which instances a buildrun or a commit touched.
#include "platform/depository/store.h"

using namespace dep;

uint32_t DEP_AddBuildrunHaVRInfo(uint32_t uiVsId, uint32_t uiSectType)
{
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    // Adding the same pair again still returns PLT_OK, and the walk below shows equal entries
    // once.
    lock->buildrunVs.insert({uiVsId, uiSectType});
    return PLT_OK;
}

const DEP_BUILDRUN_VR *DEP_GetNextBuildrunHaVRInfo(const DEP_BUILDRUN_VR *pstPrev)
{
    Locked lock;
    if (!lock)
        return nullptr;
    // The walk goes on from the value of the previous record, not from a stored position. Records
    // may therefore be added between two steps, but the one pstPrev points to is read here and
    // must still exist.
    auto next = pstPrev ? lock->buildrunVs.upper_bound(*pstPrev) : lock->buildrunVs.begin();
    return next == lock->buildrunVs.end() ? nullptr : &*next;
}

bool DEP_IsBuildrunHaVRExist(void)
{
    Locked lock;
    return lock && !lock->buildrunVs.empty();
}

uint32_t DEP_AddBuildrunHaTopInstance(uint32_t uiVsId, uint32_t uiSectType, uint32_t uiClassId, uint32_t uiInstId,
                                      uint16_t usSessionId)
{
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    lock->buildrunInstances.insert({uiSectType, uiVsId, uiClassId, uiInstId, usSessionId});
    return PLT_OK;
}

const DEP_BUILDRUN_INST *DEP_GetNextBuildrunHaInstBySessionId(uint16_t usSessionId, const DEP_BUILDRUN_INST *pstPrev)
{
    Locked lock;
    if (!lock)
        return nullptr;
    auto &instances = lock->buildrunInstances;
    // This relies on records being ordered by session first. For session 5 the walk starts at the
    // first record not below {0, 0, 0, 0, 5}; the first record of another session ends it.
    auto next = pstPrev ? instances.upper_bound(*pstPrev) : instances.lower_bound({0, 0, 0, 0, usSessionId});
    return next != instances.end() && next->usSsnId == usSessionId ? &*next : nullptr;
}

bool DEP_IsBuildrunHaTopInstanceExist(void)
{
    Locked lock;
    return lock && !lock->buildrunInstances.empty();
}

void DEP_ClearBuildrunHaBySessionId(uint16_t usSessionId)
{
    Locked lock;
    // Pointers that the walk returned for this session are dead after this.
    if (lock)
        std::erase_if(lock->buildrunInstances, [&](auto &record) { return record.usSsnId == usSessionId; });
}

uint32_t DEP_SetBakBuildrunHaInfo(uint32_t uiPending)
{
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    // Kept as given; the query below takes every value but 0 as pending.
    lock->state.buildrunPending = uiPending;
    return PLT_OK;
}

bool DEP_IsBakBuildrunHaInfo(void)
{
    Locked lock;
    return lock && lock->state.buildrunPending;
}

uint8_t DEP_IsBakRdbReady(void)
{
    Locked lock;
    // Without a depository the standby counts as not ready.
    return lock ? lock->state.standbyRdbReady : 0;
}

uint32_t DEP_SetBakRdbReady(uint8_t ucReady)
{
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    lock->state.standbyRdbReady = ucReady;
    return PLT_OK;
}

bool DEP_GetBuildrunPatchFlag(void)
{
    Locked lock;
    return lock && lock->state.buildrunPatch;
}

bool DEP_GetDoingBuildrunPatchFlag(void)
{
    return DEP_GetBuildrunPatchFlag();
}
