/*
 * Remembers how much disk was free when something could not be stored, and runs the exception
 * policy for a failed restore once there is enough more. Both functions share stNoRoom in the
 * local data.
 */
#include "backup/standby/no_room.h"

#include "backup/exception_policy.h"
#include "file/configuration_file.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"

namespace
{

constexpr uint32_t MORE_ROOM_KB = 1024; // less would be the comings and goings of temporary files

uint32_t FreeKb(CFG_LOCAL_DATA *pstLocal)
{
    char szHome[CFG_PATH_LEN] = "";
    uint32_t uiTotalKb = 0, uiFreeKb = 0;
    if (CFG_GetAbsolutPathName(CFG_DIR_HOME, szHome, pstLocal) == CFG_OK)
        P_QEB_DiskUsage(szHome, &uiTotalKb, &uiFreeKb, 0);
    return uiFreeKb;
}

} // namespace

void NoteNoRoom(CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->stBackup.stNoRoom = {1, FreeKb(pstLocal)};
}

void RefillWhenThereIsRoom(CFG_LOCAL_DATA *pstLocal)
{
    CFG_NO_ROOM &stNoRoom = pstLocal->stBackup.stNoRoom;
    // With 500 KB free at the miss, this waits for 1524 KB; in 64 bits the sum cannot wrap.
    if (!stNoRoom.bHasMissed || FreeKb(pstLocal) < uint64_t{stNoRoom.uiFreeKb} + MORE_ROOM_KB)
        return;
    stNoRoom = {};
    CFG_ExecHaPolicyOnException(CFG_HA_POLICY_EFFECT_FAILED, nullptr, CFG_ERR_NOT_ENOUGH_DISK_SPACE, pstLocal);
}
