/*
 * Numbers each commit and tells which virtual systems it touched. The component's number goes up
 * by one, is kept in the local data and is written into the descriptor of the running database;
 * the same number is then handed to the virtual systems that the session changed. Which these are
 * depends on a flag in the domain's control block, so CFG_VsChangeLsConfigProc has to run before
 * CFG_UpdateVsConfigID in a commit. The control blocks also hold the baseline time and the ticks
 * of the last change and save, which the remaining functions set, read and gather into the answer
 * to a query.
 */
#include "frame/state/configuration_id.h"

#include <algorithm>
#include <span>

#include "backup/type/depository_type.h"
#include "checkpoint/change_log.h"
#include "file/startup/startup_table.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/change_report.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "vs/description.h"
#include "vs/reach.h"

namespace
{

// The position of the field in the table, which CFG_VsChangeLsConfigProc uses as a condition when
// it counts records.
constexpr uint8_t RSLT_FIELD_VR = 14; // of the tables that list what a commit changes
constexpr uint32_t SESSION_TYPE_INNER = 1;

// uiNum counts the entries in use. It stays within CFG_VSLIST_MAX because CFG_AddVSId2Array does
// the filling, so All never spans past the array.
struct VsList {
    uint32_t auiVsId[CFG_VSLIST_MAX];
    uint32_t uiNum;
    std::span<const uint32_t> All() const { return {auiVsId, uiNum}; }
};

// The block is that of virtual system 0 whatever uiVrID says, because CFG_GetLrCtrlCB ignores that
// argument. A null result comes with a code in uiRet that tells null local data from a logical
// system without a block.
CFG_VR_CTRL_CB *LrBlock(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint32_t &uiRet)
{
    CFG_VR_CTRL_CB *pstVrCb = pstLocal ? CFG_GetLrCtrlCB(uiLrID, uiVrID, pstLocal) : nullptr;
    uiRet = pstVrCb ? CFG_OK : Fail(pstLocal ? CFG_ERR_LRVR_NOT_EXSIT : CFG_ERR_PARA_NULLPTR, "GetLrCtrlCB");
    return pstVrCb;
}

// Whether the change is the system's own, so that the user's identifiers stay.
bool IsInner(const CFG_SESSION_CB *pstSession, uint8_t ucInner)
{
    // Any one of three grounds is enough: the caller says so, the low byte of the session type is
    // 1, or a reserved session has not marked its change as a user's with uiUsrCfgChg 1.
    return ucInner || (pstSession->uiType & 0xFF) == SESSION_TYPE_INNER ||
           (CFG_IsSysResvSession(pstSession) && pstSession->uiUsrCfgChg != 1);
}

// Raises a single virtual system. The time and terminal are noted for inner changes as well; only
// the user's configuration is left out for them.
void Raise(const CFG_SESSION_CB *pstSession, uint32_t uiVsId, uint32_t uiConfigId, bool bInner,
           CFG_LOCAL_DATA *pstLocal)
{
    DEP_VsConfigIDInc(pstSession->uiLrId, uiVsId, uiConfigId, bInner);
    DEP_SetUserCfgChangeTimeAndTerminal(pstSession->uiLrId, uiVsId, pstSession);
    if (!bInner)
        CFG_VsUserConfigSet(pstSession->usSsnId, pstSession->uiLrId, uiVsId, pstLocal);
    CFG_DEBUG("VS %u Config Changed In Commit, Session:%u\r\n", uiVsId, pstSession->usSsnId);
}

// Stands in for Raise when the list of changed virtual systems is full and can no longer be
// trusted to name them all.
void RaiseAll(const CFG_SESSION_CB *pstSession, uint32_t uiConfigId, bool bInner, CFG_LOCAL_DATA *pstLocal)
{
    DEP_VsConfigIDInc2AllVs(pstSession->uiLrId, uiConfigId, bInner);
    if (!bInner)
        CFG_VsUserConfigSet2AllVs(pstSession->uiLrId, uiConfigId, pstLocal);
    CFG_DEBUG("All VS Config Changed In Commit, Session:%u\r\n", pstSession->usSsnId);
}

// Virtual systems that share the logical system's configuration count as virtual system 0. A
// session of one with its own configuration changes the logical system itself only when its
// block says so, and then as the system.
void RaiseListed(const CFG_SESSION_CB *pstSession, const VsList &stList, uint32_t uiConfigId, bool bInner,
                 CFG_LOCAL_DATA *pstLocal)
{
    // Both answers are about the session's own virtual system, not about the entries of the list,
    // so they are taken once before the loop.
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(pstSession->uiLrId, pstSession->uiVrId, pstLocal);
    const bool bChangedLs = pstVrCb && pstVrCb->uiVsChangeLsConfig;
    const bool bOwn = CFG_VsModeGet(pstSession->uiLrId, pstSession->uiVrId, pstLocal) == CFG_VS_MODE_DETACHED;
    // Several entries can stand for the logical system, yet one commit may raise it only once.
    // With 4 and 5 both sharing its configuration, 4 raises virtual system 0 and 5 finds it done.
    bool bLsRaised = false;
    for (uint32_t uiVsId : stList.All()) {
        // Virtual system 0 is kept out of this test, since it is the logical system and is dealt
        // with below.
        if (uiVsId != 0 && CFG_VsModeGet(pstSession->uiLrId, uiVsId, pstLocal) == CFG_VS_MODE_DETACHED) {
            Raise(pstSession, uiVsId, uiConfigId, bInner, pstLocal);
        } else if (uiVsId != 0 || !bOwn || pstSession->uiVrId == 0) {
            if (!bLsRaised)
                Raise(pstSession, 0, uiConfigId, bInner, pstLocal);
            bLsRaised = true;
        }
    }
    // For a session of detached virtual system 3 with the list 3, 0, the loop raises 3 and passes
    // over 0; here 0 is raised as an inner change, whatever bInner says. If a sharing virtual
    // system in the list has raised it already, nothing is added.
    if (pstSession->uiVrId != 0 && bChangedLs && !bLsRaised)
        Raise(pstSession, 0, uiConfigId, true, pstLocal);
}

// The clock gives GMT, while baseline times are kept in local time. On a failed clock read pstTime
// is left as it was.
uint32_t NowLocal(QEB_SYSTIME *pstTime)
{
    QEB_SYSTIME stGmt{};
    if (uint32_t uiRet = QEB_GMT_SystimeGet(&stGmt))
        return Fail(uiRet, "GMT_SystimeGet");
    return QEB_Gmt2LocalTime(&stGmt, pstTime);
}

// One of the two ticks of a domain, null without the domain.
uint32_t *Tick(uint32_t CFG_VR_CTRL_CB::*pTick, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        Fail(CFG_ERR_PARA_NULLPTR, "GetRealVrCtrlCB");
    return pstVrCb ? &(pstVrCb->*pTick) : nullptr;
}

} // namespace

// Sets all three identifiers outright instead of raising them, which is what a restart of the
// numbering needs.
void SetConfigIdsOfAllVs(uint32_t uiLrID, uint32_t uiUserConfigId, uint32_t uiConfigId)
{
    DEP_VsUserConfigIDSet2AllVs(uiLrID, uiUserConfigId);
    DEP_VsConfigIDSet2AllVs(uiLrID, uiConfigId);
    DEP_VsLastLsConfigIDSet2AllVs(uiLrID, uiConfigId);
}

// Expects the block of the logical system to exist; without it nothing is changed. The number is
// set in memory first and in the database second.
uint32_t CFG_UpdateConfigID(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiAlsoSaved, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    if (!LrBlock(uiLrID, uiVrID, pstLocal, uiRet))
        return uiRet;
    const uint32_t uiOld = pstLocal->uiConfigID;
    uint32_t uiNew = uiOld + 1;
    // The number is unsigned, so 0xFFFFFFFF plus 1 gives 0. Numbering then goes on at 2, and the
    // virtual systems are set to 2 as well; otherwise their old high numbers would seem newer than
    // those of later commits.
    if (uiNew == 0) {
        uiNew = CFG_CONFIGID_AFTER_OVERFLOW;
        SetConfigIdsOfAllVs(uiLrID, uiNew, uiNew);
        DEP_ResetVsSyncDiffConfigID(uiLrID);
    }
    pstLocal->uiConfigID = uiNew;
    if (uiAlsoSaved)
        pstLocal->uiSyncDiffConfigID = uiNew;
    CFG_DEBUG("start to update configuration id to %u for lr%u-vr%u\r\n", uiNew, uiLrID, uiVrID);

    uint32_t uiDbId = CFG_DB_NONE;
    CFG_GetRDBID(uiLrID, uiVrID, &uiDbId, pstLocal);
    uiRet = CFG_UpdateDBPrivInfo(uiLrID, uiVrID, uiNew, uiDbId, pstLocal);
    if (uiRet) {
        // Takes the number back when the database did not accept it: with 41 as the old number,
        // the next commit tries 42 again.
        pstLocal->uiConfigID = uiOld;
        return Fail(uiRet, "UpdateDBPriv");
    }
    return CFG_OK;
}

// The fourth parameter, the database's identifier, is unused: the database is found by the name
// made for the domain. The descriptor is read, changed in one field and written back whole, so its
// other fields keep their values.
uint32_t CFG_UpdateDBPrivInfo(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiConfigId, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_VS_RDB_DESC> pstDesc(NewBlock<CFG_VS_RDB_DESC>(pstLocal));
    if (!pstDesc)
        return Fail(CFG_ERR_MALLOC_FAILED, "DBDesc");
    char szName[64];
    if (uint32_t uiRet = CFG_MakeNameForRDB(uiLrID, uiVrID, szName))
        return Fail(uiRet, "MakeNameForRDB");
    auto *pucDesc = reinterpret_cast<uint8_t *>(pstDesc.get());
    uint32_t uiLen = sizeof(CFG_VS_RDB_DESC);
    if (uint32_t uiRet = CMF_TPC_GetDBDesc(szName, &uiLen, pucDesc))
        return Fail(uiRet, "GET_DBDES");

    const uint32_t uiStored = pstDesc->CfgChgFlowID;
    CFG_DEBUG("configuration id was updated to %u from %u for lr%u-vr%u\r\n", uiConfigId, uiStored, uiLrID, uiVrID);
    // The stored number should be the one just before, 41 when 42 is written. A difference is only
    // logged for diagnosis, and the new number replaces the stored one all the same.
    if (uiStored != uiConfigId - 1)
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "Verify chgFlowID , Rdb desc chgFlowID: %u , cfg cur state:%u", uiStored,
                 pstLocal->CompState);
    pstDesc->CfgChgFlowID = uiConfigId;
    if (uint32_t uiRet = CMF_TPC_SetDBDesc(szName, pucDesc, sizeof(CFG_VS_RDB_DESC)))
        return Fail(uiRet, "SET_DBDES");
    return CFG_OK;
}

// Needs a live session; without one it logs the failure and leaves the caller's list and count
// untouched. Either of the two output pointers may be null, and then no list is handed out.
void CFG_UpdateVsConfigID(uint16_t usSessionId, uint32_t uiConfigId, uint32_t *puiVsId, uint32_t *puiNum,
                          uint8_t ucInner, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession)) {
        Fail(uiRet, "GetSession");
        return;
    }
    const bool bInner = IsInner(pstSession, ucInner);
    // Starts with virtual system 0 as the sole entry, which is the right answer for a component
    // without support for virtual systems.
    VsList stList = {{0}, 1};
    CFG_VR_CTRL_CB *pstReported = nullptr;
    if (pstLocal->uiSupportVs) {
        CFG_GetConfigChangedVSList(pstSession, stList.auiVsId, &stList.uiNum, pstLocal);
        // The list drops what does not fit, so 20 entries may mean 20 or more. Treating a full
        // list as all virtual systems makes sure that none that changed is missed.
        if (stList.uiNum == CFG_VSLIST_MAX)
            RaiseAll(pstSession, uiConfigId, bInner, pstLocal);
        else
            RaiseListed(pstSession, stList, uiConfigId, bInner, pstLocal);
        pstReported = CFG_GetRealVrCtrlCB(0, pstSession->uiVrId, pstLocal);
    } else {
        Raise(pstSession, 0, uiConfigId, bInner, pstLocal);
        pstReported = CFG_GetRealVrCtrlCB(0, 0, pstLocal);
    }
    // Up to CFG_VSLIST_MAX entries are copied with no check of the caller's room.
    if (puiVsId && puiNum) {
        std::copy_n(stList.auiVsId, stList.uiNum, puiVsId);
        *puiNum = stList.uiNum;
    }
    if (pstReported)
        CFG_RecordConfigChangeInfo(pstSession, pstReported, pstLocal);
}

// Puts the session's own virtual system first, then adds those found in its build-run instances.
// With session domain 3 and instances for 3, 5 and 0, the result is 3, 5, and also 0 if the
// block's flag is set.
uint32_t CFG_GetConfigChangedVSList(const CFG_SESSION_CB *pstSession, uint32_t *puiVsId, uint32_t *puiNum,
                                    CFG_LOCAL_DATA *pstLocal)
{
    if (!pstSession || !puiVsId || !puiNum)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetConfigChangedVSList");
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(pstSession->uiLrId, pstSession->uiVrId, pstLocal);
    // Depends on the flag that CFG_VsChangeLsConfigProc set for this commit, and holds just in
    // mode 1.
    const bool bChangedLs = pstLocal->uiVsMode == 1 && pstVrCb && pstVrCb->uiVsChangeLsConfig;
    *puiNum = 0;
    CFG_AddVSId2Array(pstSession->uiVrId, puiVsId, puiNum);
    const DEP_BUILDRUN_INST *pstInst = nullptr;
    // The previous instance serves as the cursor; null asks for the first and a null answer ends
    // the walk.
    while ((pstInst = DEP_GetNextBuildrunHaInstBySessionId(pstSession->usSsnId, pstInst)))
        if (pstInst->uiVsId != 0 || bChangedLs)
            CFG_AddVSId2Array(pstInst->uiVsId, puiVsId, puiNum);
    return CFG_OK;
}

// A duplicate, or an entry beyond the 20th, is dropped silently. The count is both input and
// output, so it must be set before the first call.
void CFG_AddVSId2Array(uint32_t uiVsId, uint32_t *puiVsId, uint32_t *puiNum)
{
    uint32_t *puiEnd = puiVsId + *puiNum;
    if (*puiNum < CFG_VSLIST_MAX && std::find(puiVsId, puiEnd, uiVsId) == puiEnd)
        puiVsId[(*puiNum)++] = uiVsId;
}

// On failure puiTick keeps its old value, so the return code has to be looked at first.
uint32_t CFG_GetLastChangedTick(uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiTick, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t *puiOwn = Tick(&CFG_VR_CTRL_CB::uiLastChangedTick, uiLrID, uiVrID, pstLocal);
    if (!puiOwn || !puiTick)
        return CFG_ERR_PARA_NULLPTR;
    *puiTick = *puiOwn;
    return CFG_OK;
}

uint32_t CFG_GetLastSavedTick(uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiTick, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t *puiOwn = Tick(&CFG_VR_CTRL_CB::uiLastSavedTick, uiLrID, uiVrID, pstLocal);
    if (!puiOwn || !puiTick)
        return CFG_ERR_PARA_NULLPTR;
    *puiTick = *puiOwn;
    return CFG_OK;
}

// Stores the given tick as it is, without comparing it to the old one, so it can also go back.
uint32_t CFG_SetLastChangedTick(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiTick, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t *puiOwn = Tick(&CFG_VR_CTRL_CB::uiLastChangedTick, uiLrID, uiVrID, pstLocal);
    if (!puiOwn)
        return CFG_ERR_PARA_NULLPTR;
    *puiOwn = uiTick;
    return CFG_OK;
}

uint32_t CFG_SetLastSavedTick(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiTick, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t *puiOwn = Tick(&CFG_VR_CTRL_CB::uiLastSavedTick, uiLrID, uiVrID, pstLocal);
    if (!puiOwn)
        return CFG_ERR_PARA_NULLPTR;
    *puiOwn = uiTick;
    return CFG_OK;
}

// The up-time is read before the domain is looked up; if that fails, the old tick stays.
uint32_t CFG_MakeLastChangedTick(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_MakeLastChangedTick: uiLrID %u, uiVrID %u.\r\n", uiLrID, uiVrID);
    uint32_t uiNow = 0;
    if (uint32_t uiRet = CFG_GetSystemUptime(&uiNow))
        return uiRet;
    return CFG_SetLastChangedTick(uiLrID, uiVrID, uiNow, pstLocal);
}

uint32_t CFG_MakeLastSavedTick(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_MakeLastSavedTick: uiLrID %u, uiVrID %u.\r\n", uiLrID, uiVrID);
    uint32_t uiNow = 0;
    if (uint32_t uiRet = CFG_GetSystemUptime(&uiNow))
        return uiRet;
    return CFG_SetLastSavedTick(uiLrID, uiVrID, uiNow, pstLocal);
}

// Sets the time in the block first and then in the database, so a failed write leaves the new time
// in memory and returns the error.
uint32_t CFG_UpdateLrConfigBaselineTime(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    CFG_VR_CTRL_CB *pstVrCb = LrBlock(uiLrID, uiVrID, pstLocal, uiRet);
    if (!pstVrCb)
        return uiRet;
    CFG_DEBUG("Initialize config baseline time for lr%u-vr%u... \r\n", uiLrID, uiVrID);
    if ((uiRet = NowLocal(&pstVrCb->ConfigBaseLineTime)))
        return Fail(uiRet, "Gmt2LocalTime");
    if ((uiRet = CFG_ConfigBaselineTimeSet(uiLrID, uiVrID, &pstVrCb->ConfigBaseLineTime, pstLocal)))
        return Fail(uiRet, "BaselineTimeSet");
    return CFG_OK;
}

// Hands the new time to the caller as well, and leaves the database as it was.
uint32_t CFG_UpdateLrConfigBaselineTimeForAdjust(uint32_t uiLrID, uint32_t uiVrID, QEB_SYSTIME *pstTime,
                                                 CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    CFG_VR_CTRL_CB *pstVrCb = LrBlock(uiLrID, uiVrID, pstLocal, uiRet);
    if (!pstVrCb)
        return uiRet;
    if (!pstTime)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstTime");
    if ((uiRet = NowLocal(&pstVrCb->ConfigBaseLineTime)))
        return Fail(uiRet, "Gmt2LocalTime");
    *pstTime = pstVrCb->ConfigBaseLineTime;
    return CFG_OK;
}

uint32_t CFG_UpdateLrConfigBaselineTimeFromDB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    CFG_VR_CTRL_CB *pstVrCb = LrBlock(uiLrID, uiVrID, pstLocal, uiRet);
    if (!pstVrCb)
        return uiRet;
    QEB_SYSTIME &stTime = pstVrCb->ConfigBaseLineTime;
    if ((uiRet = CFG_ConfigBaselineTimeGet(uiLrID, uiVrID, &stTime, pstLocal)))
        return Fail(uiRet, "BaselineTimeGet");
    // A date of all zeros marks a baseline that was never stored. The baseline then begins now and
    // is written to the database, so the next start finds it.
    bool bNever = stTime.usYear == 0 && stTime.ucMonth == 0 && stTime.ucDay == 0;
    return bNever ? CFG_UpdateLrConfigBaselineTime(uiLrID, uiVrID, pstLocal) : CFG_OK;
}

// A failure in one domain does not stop the others; the code returned is that of the last one that
// failed.
uint32_t CFG_InitBaseConfigTime2AllVs(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "InitBaseConfigTime");
    uint32_t uiResult = CFG_OK;
    // Takes just the domains that serve themselves; one served by another virtual system has no
    // baseline of its own to set.
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        if (ServingVs(stVrCb.uiLrID, stVrCb.uiVrID) == stVrCb.uiVrID)
            if (uint32_t uiRet = CFG_UpdateLrConfigBaselineTime(stVrCb.uiLrID, stVrCb.uiVrID, pstLocal))
                uiResult = uiRet;
    return uiResult;
}

uint32_t CFG_QueryConfigFlowIdInfo(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint32_t *puiStatus,
                                   CFG_FLOWID_REC *pstRec)
{
    if (!puiStatus || !pstRec)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryConfigFlowId");
    *puiStatus = 1;
    // A virtual system that is served by another gets the answer of the one that serves it.
    return CFG_GetConfigFlowIdInfo(uiLrID, ServingVs(uiLrID, uiVrID), pstRec, pstLocal);
}

uint32_t CFG_GetConfigFlowIdInfo(uint32_t uiLrID, uint32_t uiVrID, CFG_FLOWID_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetRealVr");
    const QEB_SYSTIME &stBaseline = pstVrCb->ConfigBaseLineTime;
    if (stBaseline.usYear == 0 && stBaseline.ucMonth == 0 && stBaseline.ucDay == 0)
        CFG_UpdateLrConfigBaselineTime(uiLrID, uiVrID, pstLocal);
    CFG_TransferSystimeToDatetime(&stBaseline, pstLocal, &pstRec->stBaseline);
    pstRec->uiUserConfigId = DEP_VsUserConfigIDGet(uiLrID, uiVrID);
    pstRec->uiConfigId = DEP_VsConfigIDGet(uiLrID, uiVrID);
    // The record is packed and uiTerminal lies at offset 26, which is not aligned for a 32-bit
    // value, so the values are fetched into locals first. The time field has 7 bytes, (30 - 4 * 4)
    // / 2, and that many are copied.
    CMF_DATETIME stUserChange{};
    uint32_t uiTerminal = 0;
    DEP_GetUserCfgChangeTimeAndTerminal(uiLrID, uiVrID, &stUserChange, &uiTerminal);
    memcpy(&pstRec->stUserChange, &stUserChange, sizeof(pstRec->stUserChange));
    pstRec->uiTerminal = uiTerminal;

    uint32_t uiDbId = CFG_DB_NONE, uiNum = 0;
    uint16_t usTblId = 0;
    if (uint32_t uiRet = CFG_GetConfigChangeLogTblId(uiLrID, uiVrID, &uiDbId, &usTblId, pstLocal))
        return Fail(uiRet, "GetChangeLogTbl");
    uint32_t uiRet = CMF_TPC_GetRecordNum(uiDbId, usTblId, &uiNum);
    // Finding no record is not an error: a domain whose change log is empty has 0 changes.
    if (uiRet && uiRet != PLT_ERR_NOT_FOUND)
        return Fail(uiRet, "GetRecordNum");
    pstRec->uiChangeNum = uiNum;
    return CFG_OK;
}

uint32_t CFG_VsChangeLsConfigProc(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // The question arises only for a virtual system other than 0, and only in mode 1; otherwise
    // the flag is left alone.
    if (uiVrID == 0 || pstLocal->uiVsMode != 1)
        return CFG_OK;
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetRealVr");
    // Cleared before the count, so that the flag of an earlier commit cannot survive when one of
    // the next calls fails.
    pstVrCb->uiVsChangeLsConfig = 0;

    uint32_t uiDbId = CFG_DB_NONE, uiNum = 0;
    uint16_t usTblId = 0;
    if (uint32_t uiRet = CFG_GetDepositoryDBID(&uiDbId, pstLocal))
        return Fail(uiRet, "GetDepository");
    if (uint32_t uiRet = MIM_LIB_GetRsltseqTblId(uiVrID, uiDbId, &usTblId, pstLocal))
        return Fail(uiRet, "SelectFirst");
    // Only the field is named; the rest of the condition stays zero from the initialisation, which
    // makes it match virtual system 0.
    CMF_DB_CONDS stOfLs{}; // objects that belong to the logical system itself
    stOfLs.usNum = 1;
    stOfLs.astCond[0].ucFieldId = RSLT_FIELD_VR;
    uint32_t uiRet = CMF_TPC_CountMatchingRecs(CFG_DB_NONE, uiDbId, usTblId, &stOfLs, &uiNum);
    if (uiRet && uiRet != PLT_ERR_NOT_FOUND)
        return Fail(uiRet, "TPC_Select");
    if (uiNum) {
        pstVrCb->uiVsChangeLsConfig = 1;
        CFG_DEBUG("CFG_VsChangeLsConfigProc LR %u, VR %u\r\n", uiLrID, uiVrID);
    }
    return CFG_OK;
}

// Can be called repeatedly: a text that exists already is kept with its contents.
uint32_t CFG_InitConfigFlowList(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_INVALID, "InitConfigFlowList");
    if (pstLocal->pszCfgFlow)
        return CFG_OK;
    pstLocal->pszCfgFlow = NewBlock<char>(pstLocal, CFG_CONFIG_FLOW_SIZE);
    return pstLocal->pszCfgFlow ? CFG_OK : Fail(CFG_ERR_MALLOC_FAILED, "InitConfigFlowList");
}

void CFG_DestroyConfigFlowList(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return;
    FreeBlock(pstLocal->pszCfgFlow);
    // Without this, the next CFG_InitConfigFlowList would take the freed block for an existing
    // one.
    pstLocal->pszCfgFlow = nullptr;
}

void CFG_DestructSycLrObjNode(CFG_LOCAL_DATA *pstLocal)
{
    CFG_SYC_OBJ_CB *pstSync = pstLocal ? pstLocal->stBackup.pstSycObj : nullptr;
    if (!pstSync)
        return;
    while (auto *pstNode = ListHead<CFG_SYC_OBJ_NODE>(pstSync->stObjList)) {
        // Stops at the first object still in use, even if used-up ones follow. Of used, used,
        // unused, used, the first two are freed and the last waits for a later call.
        if (!pstNode->ucUsed)
            break;
        // The node leaves the list before it is freed, and its data goes first because only the
        // node points to it.
        PLT_ListRemove(&pstSync->stObjList, &pstNode->stNode);
        FreeBlock(pstNode->pucData);
        FreeBlock(pstNode);
    }
}
