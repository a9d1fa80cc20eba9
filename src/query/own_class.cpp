/*
 * Applies changes in the component's own classes to its running state. A handler takes the
 * operation code and, where needed, the record from the atom, acts on them and puts the outcome
 * into the response through AddOutcome. Handlers that return the result of AddOutcome, or plain
 * CFG_OK, let the update go on although their action failed; CFG_OnAtomClassIsTrngInst instead
 * returns the error of the action. The virtual system handlers choose a create, set, delete, start
 * or stop function, which reads the record from the atom itself.
 */
#include "query/own_class.h"

#include "checkpoint/rollback/rollback_end.h"
#include "frame/failure.h"
#include "frame/message/atom_record.h"
#include "frame/message/information_code.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/time_range.h"
#include "ha/partner.h"
#include "ha/smoothing/smoothing_timer.h"
#include "ha/verification/verification.h"
#include "ha/verification/verification_file.h"
#include "restore/class_restore.h"
#include "restore/domain_record.h"
#include "session/lock/user_lock.h"
#include "vs/description.h"
#include "vs/life_cycle.h"

namespace
{

// The returned code tells only whether the outcome could be added; uiResult goes into the response
// and is not returned.
uint32_t AddOutcome(DMS_MSG *pstRsp, uint16_t usOpCode, uint32_t uiResult, uint16_t usAtomSeq)
{
    return Report(CMF_AddOpInfoArea(pstRsp, usOpCode, uiResult, usAtomSeq), "AddOpInfoArea");
}

uint32_t OpCodeOf(const CMF_ATOM *pstAtom, uint16_t &usOpCode, const char *szItem = "GetAtomOpCode")
{
    return Report(CMF_GetAtomOpCode(pstAtom, &usOpCode), szItem);
}

// Nothing is read but the operation code, and CFG_OK is returned in any case. If the code cannot
// be read, the outcome is still added, with the starting value 65535 unless the call changed it.
uint32_t Acknowledge(const CMF_ATOM *pstAtom, DMS_MSG *pstRsp, uint16_t usAtomSeq)
{
    uint16_t usOpCode = 65535;
    CMF_GetAtomOpCode(pstAtom, &usOpCode);
    AddOutcome(pstRsp, usOpCode, CFG_OK, usAtomSeq);
    return CFG_OK;
}

} // namespace

// --- Virtual systems ----------------------------------------------------------------------------------

uint32_t CFG_OnAtomCreateVR(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    CMF_VS_CONTAINER stVs;
    if (uint32_t uiRet = ReadRecord(pstAtom, stVs))
        return uiRet;
    // The name comes from a record, so it is ended before the text is used by the calls below.
    EndText(stVs.acName);
    if (uint32_t uiRet = CFG_VsCreate(&stVs, CFG_VS_EVT_CONFIG, pstLocal)) {
        CFG_VsDelete(CMF_GetSessionID(pstReq), &stVs, pstLocal); // else the next one of its number is taken for it
        return Fail(uiRet, "VsCreate");
    }
    // Reached only after a successful creation; systems in other modes are not noted.
    if (stVs.uiMode == CFG_VS_MODE_DETACHED)
        NoteVsMadeAnew(CMF_GetSessionID(pstReq), pstLocal);
    return CFG_OK;
}

uint32_t CFG_OnAtomSetVR(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t RUN = 1, STOP = 2;
    CMF_VS_CONTAINER stContainer;
    if (uint32_t uiRet = ReadRecord(pstAtom, stContainer))
        return uiRet;
    // The record starts zeroed and the copy leaves out the last byte of acName, so the name always
    // ends in a zero even if the source fills its field.
    CMF_VS_REC stVs{};
    stVs.uiVsId = stContainer.uiVsId;
    stVs.uiLsId = stContainer.uiLsId;
    memcpy(stVs.acName, stContainer.acName, sizeof(stVs.acName) - 1);
    if (stContainer.uiStatus == RUN)
        return Report(CFG_VsResume(&stVs, CMF_GetSessionID(pstReq), pstLocal), "VsResume");
    // A status other than RUN or STOP, such as 0, changes nothing and counts as success.
    return stContainer.uiStatus == STOP ? Report(CFG_VsStop(&stVs, pstLocal), "VsStop") : CFG_OK;
}

uint32_t CFG_OnAtomDeleteVR(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    CMF_VS_CONTAINER stVs;
    if (uint32_t uiRet = ReadRecord(pstAtom, stVs))
        return uiRet;
    EndText(stVs.acName);
    if (uint32_t uiRet = CFG_VsDelete(CMF_GetSessionID(pstReq), &stVs, pstLocal))
        return Fail(uiRet, "VsDelete");
    // The alarm is dealt with only after the deletion succeeded; a failed deletion returns above
    // and leaves it alone.
    CFG_DealWithVsFileVerifyAlarm(stVs.uiVsId, pstLocal);
    return CFG_OK;
}

uint32_t CFG_OnAtomStartVR(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    CMF_VS_REC stVs;
    if (uint32_t uiRet = ReadRecord(pstAtom, stVs))
        return uiRet;
    EndText(stVs.acName);
    if (uint32_t uiRet = CFG_VsStart(&stVs, CFG_VS_EVT_CONFIG, CMF_GetSessionID(pstReq), pstLocal))
        return Fail(uiRet, "VsStart");
    // With files of its own, it learns at the end of its restore whether it is to run.
    if (CFG_VsModeGet(stVs.uiLsId, stVs.uiVsId, pstLocal) != CFG_VS_MODE_DETACHED)
        CFG_AdjustVsStatus(stVs.uiLsId, stVs.uiVsId, pstLocal);
    return CFG_OK;
}

// Ends in the same CFG_VsStop call as a set with the status STOP, so both ways of stopping a
// system behave alike.
uint32_t CFG_OnAtomStopVR(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal)
{
    CMF_VS_REC stVs;
    if (uint32_t uiRet = ReadRecord(pstAtom, stVs))
        return uiRet;
    EndText(stVs.acName);
    return Report(CFG_VsStop(&stVs, pstLocal), "VsStop");
}

namespace
{

// What the user should know of a virtual system that was created, or was not.
void TellOfCreation(const CMF_VS_CONTAINER &stVs, uint32_t uiResult, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t INFO_DISK_FULL = 2942, INFO_NO_CANDIDATE = 1118;
    // Two results are worth telling: a creation that failed for lack of disk space, with the slot
    // name as parameter, and one that succeeded on the active board while the system's CDB is not
    // valid. Other results add nothing.
    if (uiResult == CFG_ERR_NOT_ENOUGH_DISK_SPACE) {
        char szSlot[64] = "";
        CFG_GetCurrentSlotName(szSlot, sizeof(szSlot), pstLocal);
        // The slot name is a field of the item just added, so it is attached only if adding the
        // item worked.
        if (uint32_t uiRet = CMF_AddInfoItem(pstRsp, INFO_DISK_FULL))
            Fail(uiRet, "AddInfoItem");
        else if ((uiRet = CMF_AddInfoFieldEx(pstRsp, CFG_INFOPARA_TEXT, sizeof(szSlot), szSlot)))
            Fail(uiRet, "AddInfoField");
    } else if (uiResult == CFG_OK && IsActiveBoard(pstLocal) && !DEP_VsCDBIsValid(stVs.uiLsId, stVs.uiVsId)) {
        Report(CMF_AddInfoItem(pstRsp, INFO_NO_CANDIDATE), "AddInfoItem");
    }
}

} // namespace

uint32_t CFG_OnAtomClassIsVsContainer(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                      uint16_t usAtomSeq)
{
    // The create, set and delete functions read the record again for themselves. This copy serves
    // TellOfCreation, and an unreadable record ends the handler before anything is changed.
    CMF_VS_CONTAINER stVs;
    uint16_t usOpCode = 0;
    if (uint32_t uiRet = ReadRecord(pstAtom, stVs))
        return uiRet;
    if (uint32_t uiRet = OpCodeOf(pstAtom, usOpCode))
        return uiRet;
    // This value stays for an operation code that is none of the three, so the response then
    // carries an error.
    uint32_t uiResult = CFG_ERR_BASE;
    switch (usOpCode) {
    case CFG_ATOM_CREATE:
        uiResult = CFG_OnAtomCreateVR(pstReq, pstAtom, pstLocal);
        break;
    case CFG_ATOM_SET:
        uiResult = CFG_OnAtomSetVR(pstReq, pstAtom, pstLocal);
        break;
    case CFG_ATOM_DELETE:
        uiResult = CFG_OnAtomDeleteVR(pstReq, pstAtom, pstLocal);
        break;
    default:
        Fail(CFG_ERR_PARA_INVALID, "ClassIsVs");
    }
    AddOutcome(pstRsp, usOpCode, uiResult, usAtomSeq);
    if (usOpCode == CFG_ATOM_CREATE)
        TellOfCreation(stVs, uiResult, pstRsp, pstLocal);
    return CFG_OK; // the other atoms have their turn
}

// Here the row stands for a running system: creating it starts the system and deleting it stops
// it. A set needs no action and is reported as a success.
uint32_t CFG_OnAtomClassIsVsSystem(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                   uint16_t usAtomSeq)
{
    uint16_t usOpCode = 0;
    if (uint32_t uiRet = OpCodeOf(pstAtom, usOpCode))
        return uiRet;
    uint32_t uiResult = CFG_OK;
    if (usOpCode == CFG_ATOM_CREATE)
        uiResult = CFG_OnAtomStartVR(pstReq, pstAtom, pstLocal);
    else if (usOpCode == CFG_ATOM_DELETE)
        uiResult = CFG_OnAtomStopVR(pstReq, pstAtom, pstLocal);
    else if (usOpCode != CFG_ATOM_SET)
        uiResult = Fail(CFG_ERR_BASE, "AtomClass");
    AddOutcome(pstRsp, usOpCode, uiResult, usAtomSeq);
    return CFG_OK;
}

// --- Deployment and forwarding ------------------------------------------------------------------------

uint32_t CFG_OnAtomClassIsDeployByInst(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *, DMS_MSG *pstRsp,
                                       uint16_t usAtomSeq)
{
    return Acknowledge(pstAtom, pstRsp, usAtomSeq);
}

uint32_t CFG_OnAtomClassIsDeployByPeer(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *, DMS_MSG *pstRsp,
                                       uint16_t usAtomSeq)
{
    return Acknowledge(pstAtom, pstRsp, usAtomSeq);
}

uint32_t CFG_OnAtomClassIsEcmFowardRule(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *, DMS_MSG *pstRsp,
                                        uint16_t usAtomSeq)
{
    return Acknowledge(pstAtom, pstRsp, usAtomSeq);
}

uint32_t CFG_OnAtomClassIsCompDeploy(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                     uint16_t usAtomSeq)
{
    // The data is 36 bytes, but alignment to 8 rounds the size of the struct up to 40. The length
    // is therefore passed to ReadRecord explicitly; sizeof(stRec) would ask for four bytes too
    // many.
    struct alignas(8) Record {
        uint8_t aucData[36];
    } stRec;
    uint16_t usOpCode = 0;
    if (uint32_t uiRet = OpCodeOf(pstAtom, usOpCode))
        return uiRet;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec, sizeof(stRec.aucData)))
        return uiRet;
    CFG_DEBUG("new comp op %d", usOpCode);
    uint32_t uiResult = CFG_OK;
    // Codes up to CFG_ATOM_SET are restored in the same way, so a new row and a changed one need
    // no distinction.
    if (usOpCode <= CFG_ATOM_SET) {
        uiResult = CFG_RestoreParallelComp(&stRec, pstLocal);
    } else if (usOpCode != CFG_ATOM_DELETE) { // the next start knows a deleted one no more
        CFG_DEBUG("unexpect optype %d", usOpCode);
        uiResult = CFG_ERR_PARA_INVALID;
    }
    // A failed restore is visible in the response only; the update goes on if the outcome could be
    // added.
    return AddOutcome(pstRsp, usOpCode, uiResult, usAtomSeq);
}

uint32_t CFG_OnAtomClassIsEcmFowardRuleEx(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                          uint16_t usAtomSeq)
{
    // The fields take 16 + 1 + 3 = 20 bytes, which alignment to 8 makes 24 in memory. RECORD_LEN
    // gives the length without that padding.
    struct alignas(8) Record {
        uint8_t aucRule[16], ucEnabled, aucRest[3];
    } stRec;
    constexpr uint32_t RECORD_LEN = 20;
    uint16_t usOpCode = 0;
    if (uint32_t uiRet = OpCodeOf(pstAtom, usOpCode))
        return uiRet;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec, RECORD_LEN))
        return uiRet;
    CFG_DEBUG("new vEcmFwRuleEx op %d", usOpCode);
    if (usOpCode == CFG_ATOM_DELETE)
        stRec.ucEnabled = 1; // without a rule the ECM is active
    uint32_t uiResult = CFG_OK;
    // A deletion goes through the same restore as a set, with the enabled flag forced to 1 above.
    // A creation is accepted without any effect here.
    if (usOpCode == CFG_ATOM_SET || usOpCode == CFG_ATOM_DELETE) {
        uiResult = CFG_RestoreEcmRuleEx(&stRec, pstLocal);
    } else if (usOpCode != CFG_ATOM_CREATE) {
        CFG_DEBUG("unexpect optype %d", usOpCode);
        uiResult = CFG_ERR_PARA_INVALID;
    }
    return AddOutcome(pstRsp, usOpCode, uiResult, usAtomSeq);
}

// --- Settings -----------------------------------------------------------------------------------------

uint32_t CFG_OnAtomClassIsTrngInst(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                   uint16_t usAtomSeq)
{
    uint32_t uiInstance = 0, uiPolicy = 0;
    uint16_t usOpCode = 0;
    // The result of this call is not checked: the outcome is added below in any case, with code 0
    // if none was stored.
    CMF_GetAtomOpCode(pstAtom, &usOpCode);
    uint32_t uiRet = ReadRecord(pstAtom, uiInstance);
    CFG_GetCfgPolicyByType(&uiPolicy, CFG_POLICY_SPARING, pstLocal);
    // Under policy 1, an instance not known here is passed over and reported as CFG_OK. Under
    // another policy it goes to CFG_TrngOperOnceTmr like any known one. The lookup runs only if
    // the record was read, because uiInstance has no meaning otherwise.
    const bool bIgnored = uiPolicy == 1 && uiRet == CFG_OK && !CFG_TrngIsExistInstance(uiInstance, pstLocal);
    if (uiRet == CFG_OK && !bIgnored)
        uiRet = CFG_TrngOperOnceTmr(pstReq, pstAtom, pstLocal, pstRsp, usAtomSeq);
    AddOutcome(pstRsp, usOpCode, uiRet, usAtomSeq);
    // The action's own error is returned, so a failure here stops the update, unlike in the
    // handlers that return the result of AddOutcome.
    return uiRet;
}

uint32_t CFG_OnAtomClassIsCfgStart(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                   uint16_t usAtomSeq)
{
    CFG_CFG_START_REC stRec;
    uint16_t usOpCode = 0;
    uint32_t uiLrID = 0;
    if (uint32_t uiRet = OpCodeOf(pstAtom, usOpCode))
        return uiRet;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    // The record names only the virtual system, so the number of the logical system comes from the
    // environment.
    if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &uiLrID))
        return Fail(uiRet, "GetEnvValue");
    if (usOpCode <= CFG_ATOM_SET)
        CFG_SetUserLockTimeCount(uiLrID, stRec.uiVsId, stRec.usUserLockTime, pstLocal);
    else
        Fail(CFG_ERR_PARA_INVALID, "IsCfgStart");
    // The outcome is CFG_OK even for a code above CFG_ATOM_SET; such a code is logged and the lock
    // time stays unchanged.
    return AddOutcome(pstRsp, usOpCode, CFG_OK, usAtomSeq);
}

uint32_t CFG_OnAtomClassIsConfigPolicy(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                       uint16_t usAtomSeq)
{
    CFG_CONFIG_POLICY_REC stRec;
    uint16_t usOpCode = 0;
    if (uint32_t uiRet = OpCodeOf(pstAtom, usOpCode, "AtomOpCode"))
        return uiRet;
    // Only the part of the record in front of ucProductFeature is requested, so offsetof serves as
    // the length.
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec, offsetof(CFG_CONFIG_POLICY_REC, ucProductFeature)))
        return uiRet;
    // There is one policy: another row would take its place, and could not go again.
    const uint32_t uiResult = usOpCode <= CFG_ATOM_SET && !stRec.ucReserved131
                                  ? CFG_ConfigPolicyRestore(&stRec, pstLocal)
                                  : Fail(CFG_ERR_PARA_INVALID, "usOpCode");
    return AddOutcome(pstRsp, usOpCode, uiResult, usAtomSeq);
}

uint32_t CFG_OnAtomClassOvLoadMem(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *, DMS_MSG *pstRsp, uint16_t usAtomSeq)
{
    CFG_OVERLOAD_MEM_REC stRec;
    uint16_t usOpCode = 0;
    if (uint32_t uiRet = OpCodeOf(pstAtom, usOpCode))
        return uiRet;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    // A deletion leaves the current aging policy in force and is reported as a success.
    if (usOpCode > CFG_ATOM_SET) {
        CFG_DEBUG("optype:%u", usOpCode);
        return AddOutcome(pstRsp, usOpCode, CFG_OK, usAtomSeq);
    }
    const uint32_t uiLimit = stRec.uiThreshold;
    uint32_t uiNotSupported = 0, uiProcess = 0, uiSlot = 0;
    // The values in force are fetched first, because the threshold is used only to lower them. If
    // they cannot be fetched, that error becomes the outcome and nothing is set.
    uint32_t uiResult = Report(Dep_GetLuaAgingPolicy(&uiNotSupported, &uiProcess, &uiSlot), "GetLuaAging");
    CFG_DEBUG("notSptLuaAging:%u, procMemRate:%u, slotMemRate:%u, ThLimit:%u.", uiNotSupported, uiProcess, uiSlot,
              uiLimit);
    // One rate above the limit is enough to set both. With 80 for the process and 90 for the slot,
    // a limit of 85 is below the second, so both become 85; a limit of 90 or more changes nothing.
    if (uiResult == CFG_OK && !uiNotSupported && (uiLimit < uiProcess || uiLimit < uiSlot))
        uiResult = Dep_SetLuaAgingPolicy(0, uiLimit, uiLimit);
    return AddOutcome(pstRsp, usOpCode, uiResult, usAtomSeq);
}

// --- Daily checks of application data and of the standby ----------------------------------------------

uint32_t CFG_OnAtomSetSmthAndVerifySwitchOn(uint32_t uiKind, CFG_SMOOTH_TRANS *pstSmooth, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstSmooth)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstSmooth");
    uint32_t uiRet = CFG_OK;
    if (uiKind == CFG_DATA_CHECK_SMOOTH) {
        // A switch that is already on returns here, so the daily timer is not started again.
        if (pstSmooth->uiAutoCheck) {
            Note("SmthSwitchIsOn");
            if (IsActiveBoard(pstLocal))
                CMF_Diag(pstLocal->ThisCid, CFG_OK, "Smooth check switch not change, is already on ");
            return CFG_OK;
        }
        pstSmooth->uiAutoCheck = 1;
    } else if (uiKind == CFG_DATA_CHECK_MSVERIFY) {
        // Unlike the smoothing flag, this switch is set without asking for its present state, and
        // its result is what the function returns at the end.
        uiRet = CFG_SetMsVerifySwitch(pstLocal, CFG_DATA_CHECK_ON);
        Note("MsSwitch2On", uiRet);
    } else {
        return CFG_ERR_PARA_INVALID;
    }
    // Both kinds of check come here, and only the active board starts the daily timer. A standby
    // just keeps the switch.
    if (IsActiveBoard(pstLocal)) {
        CFG_SmoothAutoDailyDetectTimerStart(pstLocal, CFG_SMOOTH_AUTO_CHECK);
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "Smooth check switch change to on.");
    }
    return uiRet;
}

uint32_t CFG_OnAtomSetSmthAndVerifySwitchOff(uint32_t uiKind, CFG_SMOOTH_TRANS *pstSmooth, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstSmooth)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstSmooth");
    uint32_t uiRet = CFG_OK;
    if (uiKind == CFG_DATA_CHECK_SMOOTH) {
        // Already off: there is no check to cancel, and no diagnosis is written.
        if (!pstSmooth->uiAutoCheck)
            return CFG_OK;
        pstSmooth->uiAutoCheck = 0;
        // The flag is cleared on either board, but only the active one has the automatic check
        // cancelled. On a standby the result stays CFG_OK.
        if (IsActiveBoard(pstLocal)) {
            uiRet = CFG_CancelAutoSmoothChek(pstLocal);
            CMF_Diag(pstLocal->ThisCid, uiRet, "Smooth check switch change to off.");
        }
        Note("SmthSwitch2Off", uiRet);
        return uiRet;
    }
    if (uiKind != CFG_DATA_CHECK_MSVERIFY)
        return CFG_ERR_PARA_INVALID;
    uiRet = CFG_SetMsVerifySwitch(pstLocal, CFG_DATA_CHECK_OFF);
    Note("MsSwitch2Off", uiRet);
    return uiRet;
}

uint32_t CFG_OnAtomSetDataCheckPolicy(const CFG_DATA_CHECK_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SMOOTH_TRANS &stSmooth = pstLocal->stHa.stSmoothCheck;
    // The time is stored before the switch is evaluated, so it is already in place when switching
    // on starts the timer.
    stSmooth.ucDetectHour = pstRec->aucPolicy[0];
    stSmooth.ucDetectMinute = pstRec->aucPolicy[1];
    stSmooth.ucDetectSecond = pstRec->aucPolicy[2];
    switch (pstRec->uiSwitch) {
    case CFG_DATA_CHECK_ON:
        return CFG_OnAtomSetSmthAndVerifySwitchOn(pstRec->uiKind, &stSmooth, pstLocal);
    case CFG_DATA_CHECK_OFF:
        return CFG_OnAtomSetSmthAndVerifySwitchOff(pstRec->uiKind, &stSmooth, pstLocal);
    default:
        return CFG_ERR_PARA_INVALID;
    }
}

uint32_t CFG_OnAtomClassIsDataCheckPolicy(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                          uint16_t usAtomSeq)
{
    CFG_DATA_CHECK_REC stRec;
    uint16_t usOpCode = 0;
    if (uint32_t uiRet = OpCodeOf(pstAtom, usOpCode))
        return uiRet;
    if (uint32_t uiRet = ReadRecord(pstAtom, stRec))
        return uiRet;
    // Only a set is accepted. A creation or deletion is answered with CFG_ERR_PARA_INVALID and
    // leaves time and switches as they were.
    const uint32_t uiResult =
        usOpCode == CFG_ATOM_SET ? CFG_OnAtomSetDataCheckPolicy(&stRec, pstLocal) : CFG_ERR_PARA_INVALID;
    return AddOutcome(pstRsp, usOpCode, uiResult, usAtomSeq);
}
