/*
 * Copies automatic save settings between a configured record and a domain's control block, and
 * keeps the time and zone of the last saves there. The four setters share Take, which a bit mask
 * tells what to copy. Save times lie in numbered slots as raw bytes; the packed structures here
 * give those bytes their layout. Callers first get the block from the domain, and a null block is
 * caught by each function that takes one.
 */
#include "frame/state/auto_save_settings.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "frame/failure.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "vs/description.h"
#include "vs/reach.h"

namespace
{

constexpr uint32_t DEFAULT_INTERVAL = 30;
constexpr uint32_t DEFAULT_DELAY = 5;

// Bits, so that one routine can take a single setting or all of them: ALL is 1 | 2 | 4 = 7.
enum Part { INTERVAL = 1, DELAY = 2, DAILY = 4, ALL = INTERVAL | DELAY | DAILY };

// Parts that are not asked for keep their old values: with DELAY only, the interval and the daily
// time stay. The record's uiVrId is not looked at, so the caller must have chosen the right block.
uint32_t Take(CFG_AUTOSAVE_CB *pstAutoSave, const CFG_AUTOSAVE_REC *pstRec, uint32_t uiParts)
{
    if (!pstAutoSave || !pstRec)
        return Fail(CFG_ERR_PARA_NULLPTR, "SetAutoSave");
    if (uiParts & INTERVAL) {
        pstAutoSave->ucIntervalSw = pstRec->ucIntervalSw;
        pstAutoSave->uiInterval = pstRec->uiInterval;
    }
    if (uiParts & DELAY) {
        pstAutoSave->ucDelaySw = pstRec->ucDelaySw;
        pstAutoSave->uiDelay = pstRec->uiDelay;
    }
    if (uiParts & DAILY) {
        pstAutoSave->ucDailySw = pstRec->ucDailySw;
        std::copy(std::begin(pstRec->aucDailyTime), std::end(pstRec->aucDailyTime), pstAutoSave->aucDailyTime);
    }
    // These two belong to no part and are copied on each call, so even a record meant for one
    // switch must carry valid values for both.
    pstAutoSave->uiCpulimit = pstRec->uiCpulimit;
    pstAutoSave->uiIncFileSize = pstRec->uiIncFileSize;
    return CFG_OK;
}

#pragma pack(push, 1)
// Packed to 11 bytes without gaps: 2 for the year, 6 from month to ceciSecond, 1 for the sign and
// 2 for the zone's hours and minutes.
struct SaveTime {
    uint16_t usYear; // host order here
    uint8_t ucMonth, ucDay, ucHour, ucMinute, ucSecond, ucDeciSecond;
    char cSign;
    uint8_t ucHours, ucMinutes;
};
// Three texts at fixed places: 33 + 33 + 36 = 102 bytes. The summer time name starts at byte 33
// and the formatted time at byte 66.
struct SaveZone {
    char szZone[33], szSummerTime[33], szTime[36];
};
#pragma pack(pop)
// The structures are copied whole into the slots, so a change of either size must fail to compile.
static_assert(sizeof(SaveTime) == sizeof(CFG_QV_SAVE_TIME::aucTime));
static_assert(sizeof(SaveZone) == sizeof(CFG_QV_SAVE_TIME::acZone));

} // namespace

CFG_AUTOSAVE_CB *CFG_GetAutoSaveCB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, ServingVs(uiLrID, uiVrID), pstLocal);
    return pstVrCb ? &pstVrCb->stAutoSave : nullptr;
}

CFG_BACKUP_CYCLE_CB *CFG_GetCycleBackupCB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    return pstVrCb ? &pstVrCb->stCycleBackup : nullptr;
}

// Sets values only; the three switches stay as they are, so this turns no automatic save on or
// off.
void CFG_AutoSaveDefault(CFG_AUTOSAVE_CB *pstAutoSave)
{
    if (!pstAutoSave)
        return;
    pstAutoSave->uiInterval = DEFAULT_INTERVAL;
    pstAutoSave->uiDelay = DEFAULT_DELAY;
    pstAutoSave->uiCpulimit = CFG_AUTOSAVE_DEFAULT_CPU_LIMIT;
}

bool CFG_AutoSaveEnabled(const CFG_AUTOSAVE_CB *pstAutoSave, CFG_LOCAL_DATA *)
{
    return pstAutoSave && (pstAutoSave->ucIntervalSw || pstAutoSave->ucDelaySw || pstAutoSave->ucDailySw);
}

uint32_t CFG_SetAutoSave(CFG_AUTOSAVE_CB *pstAutoSave, const CFG_AUTOSAVE_REC *pstRec, CFG_LOCAL_DATA *)
{
    return Take(pstAutoSave, pstRec, ALL);
}

uint32_t CFG_SetIntervalAutoSave(CFG_AUTOSAVE_CB *pstAutoSave, const CFG_AUTOSAVE_REC *pstRec, CFG_LOCAL_DATA *)
{
    return Take(pstAutoSave, pstRec, INTERVAL);
}

uint32_t CFG_SetDelayAutoSave(CFG_AUTOSAVE_CB *pstAutoSave, const CFG_AUTOSAVE_REC *pstRec, CFG_LOCAL_DATA *)
{
    return Take(pstAutoSave, pstRec, DELAY);
}

uint32_t CFG_SetDailyAutoSave(CFG_AUTOSAVE_CB *pstAutoSave, const CFG_AUTOSAVE_REC *pstRec, CFG_LOCAL_DATA *)
{
    return Take(pstAutoSave, pstRec, DAILY);
}

// Null stands for a missing block, a slot out of range or a failed allocation; only the last is
// reported.
uint8_t *CFG_GetQvCfgSaveTime(const CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiSlot, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAutoSave || uiSlot >= std::size(pstAutoSave->astSaveTime))
        return nullptr;
    const auto &aucTime = pstAutoSave->astSaveTime[uiSlot].aucTime;
    auto *pucCopy = NewBlock<uint8_t>(pstLocal, std::size(aucTime));
    if (!pucCopy) {
        Fail(CFG_ERR_MALLOC_FAILED, "pstCfgSaveTime");
        return nullptr;
    }
    std::copy(std::begin(aucTime), std::end(aucTime), pucCopy);
    // Swaps the year's bytes in the copy, while the slot keeps host order. On a little-endian host
    // 2024 (0x07E8) lies as E8 07 and becomes 07 E8.
    std::swap(pucCopy[0], pucCopy[1]);
    return pucCopy;
}

char *CFG_GetZoneName(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiSlot, CFG_LOCAL_DATA *)
{
    bool bSlot = pstAutoSave && uiSlot < std::size(pstAutoSave->astSaveTime);
    return bSlot ? pstAutoSave->astSaveTime[uiSlot].acZone : nullptr;
}

// Copies all 102 bytes whatever the text lengths, so pcZone must point to a full zone block, not
// to a short string. With a null zone or a bad slot nothing happens.
void CFG_SetZoneName(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiSlot, const char *pcZone, CFG_LOCAL_DATA *pstLocal)
{
    if (char *pcOwn = CFG_GetZoneName(pstAutoSave, uiSlot, pstLocal); pcOwn && pcZone)
        memcpy(pcOwn, pcZone, sizeof(CFG_QV_SAVE_TIME::acZone));
}

// Time, zone names and text are gathered in local variables first, so a failure on the way leaves
// the slot's old time and zone together.
uint32_t CFG_SetQvCfgSaveTime(CFG_AUTOSAVE_CB *pstAutoSave, uint32_t uiSlot, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstAutoSave || !pstLocal || uiSlot >= std::size(pstAutoSave->astSaveTime))
        return Fail(CFG_ERR_PARA_NULLPTR, "SetSaveTime");
    CFG_LOCAL_TIME stNow{};
    if (uint32_t uiRet = CFG_GetLocalTimeNow(&stNow))
        return Fail(uiRet, "GetLocalTimeNow");
    SaveZone stZone{};
    if (uint32_t uiRet = QEB_TzNameGet(stZone.szZone, sizeof(stZone.szZone)))
        return Fail(uiRet, "TzNameGet");
    if (uint32_t uiRet = QEB_DstNameGet(stZone.szSummerTime, sizeof(stZone.szSummerTime)))
        return Fail(uiRet, "DstNameGet");
    if (uint32_t uiRet = CFG_FormatSystime(&stNow.stTime, stZone.szTime, pstLocal))
        return Fail(uiRet, "FormatSystime");
    const QEB_SYSTIME &st = stNow.stTime;
    // The tenths of a second are stored as 0. Values go in by position, so their order must follow
    // SaveTime.
    const SaveTime stTime{st.usYear,   st.ucMonth, st.ucDay,    st.ucHour,     st.ucMinute,
                          st.ucSecond, 0,          stNow.cSign, stNow.ucHours, stNow.ucMinutes};
    memcpy(pstAutoSave->astSaveTime[uiSlot].aucTime, &stTime, sizeof(stTime));
    CFG_SetZoneName(pstAutoSave, uiSlot, reinterpret_cast<const char *>(&stZone), pstLocal);
    return CFG_OK;
}
