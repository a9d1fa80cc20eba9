#include "restore/domain_record.h"

#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "ha/smoothing/smoothing_action.h"
#include "ha/verification/verification.h"
#include "restore/class_restore.h"
#include "restore/early_policy.h"
#include "session/lock/system_lock.h"
#include "session/lock/user_lock.h"
#include "vs/life_cycle.h"

uint32_t CFG_RestoreVsContainerOnAppDbReadyNtf(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestoreVsContainer");
    const auto *pstVs = static_cast<const CMF_VS_CONTAINER *>(pvRec);
    uint32_t uiRet = CFG_VsCreate(pstVs, CFG_VS_EVT_RESTORE, pstLocal);
    CFG_DEBUG("CFG_RestoreVsContainerOnAppDbReadyNtf finish for LsID: %u, VsID: %u, VsName: %.32s, Mode: %u, "
              "DettachedVsNum: %u, AllVsNun: %u, Result: 0x%08x\r\n",
              pstVs->uiLsId, pstVs->uiVsId, pstVs->acName, pstVs->uiMode, pstLocal->stVs.uiDettachedVsNum,
              pstLocal->stVrList.uiCount, uiRet);
    return uiRet;
}

uint32_t CFG_RestoreVsSystemOnAppDbReadyNtf(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestoreVsSystem");
    const auto *pstVs = static_cast<const CMF_VS_REC *>(pvRec);
    if (StandsStillInTakeOver(pstVs->uiLsId, pstVs->uiVsId, pstLocal))
        return CFG_OK;
    CFG_VsCfg2DBPrepareRestoreAfterLsStart(pstVs, pstLocal);
    uint32_t uiRet = CFG_VsStart(pstVs, CFG_VS_EVT_RESTORE, CFG_SESSION_NONE, pstLocal);
    CFG_DEBUG("CFG_RestoreVsSystemOnAppDbReadyNtf finish for LsID: %u, VsID: %u, VsName: %.32s, DettachedVsNum: %u, "
              "AllVsNun: %u, Result: 0x%08x\r\n",
              pstVs->uiLsId, pstVs->uiVsId, pstVs->acName, pstLocal->stVs.uiDettachedVsNum, pstLocal->stVrList.uiCount,
              uiRet);
    if (uiRet)
        return uiRet;
    uiRet = CFG_AdjustVsStatus(pstVs->uiLsId, pstVs->uiVsId, pstLocal);
    CFG_DEBUG("CFG_RestoreVsSystemOnAppDbReadyNtf CFG_AdjustVsStatus, Result: 0x%08x\r\n", uiRet);
    return uiRet;
}

uint32_t CFG_RestorevCfgStartOnAppDbReadyNtf(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestorevCfgStart");
    const auto *pstRec = static_cast<const CFG_VS_CFG_START_REC *>(pvRec);
    uint32_t uiLrID = 0;
    if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &uiLrID))
        return Fail(uiRet, "GetEnvValue");
    CFG_SetUserLockTimeCount(uiLrID, pstRec->uiVrID, pstRec->usUserLockTimeCount, pstLocal);
    CFG_DEBUG("CFG_RestoreVsSystemOnAppDbReadyNtf finish for LsID: %u, VsID: %u, DettachedVsNum: %u, AllVsNun: %u\r\n",
              uiLrID, pstRec->uiVrID, pstLocal->stVs.uiDettachedVsNum, pstLocal->stVrList.uiCount);
    return CFG_OK;
}

uint32_t CFG_ConfigPolicyRestore(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "ConfigPolicyRestore");
    CFG_CONFIG_POLICY_REC stNew = *static_cast<const CFG_CONFIG_POLICY_REC *>(pvRec);
    const CFG_CONFIG_POLICY_REC &stOld = pstLocal->stPolicy;
    if (stNew.ucReserved131) // the row's key: a second row would take the place of the only policy
        return Fail(CFG_ERR_PARA_INVALID, "PolicyId");
    // The product's own switches are not for configuration to change.
    stNew.uiEditCfgLock = stOld.uiEditCfgLock;
    stNew.uiEcmMultiInstance = stOld.uiEcmMultiInstance;
    stNew.ucProductFeature = stOld.ucProductFeature;
    stNew.szDefStartupFile[sizeof(stNew.szDefStartupFile) - 1] = '\0';
    stNew.ucCkpSavePolicy = CMF_YosAdaptCkpSavePolicy(stNew.ucCkpSavePolicy);
    pstLocal->stPolicy = stNew;
    ShareConfigPolicy(pstLocal);
    return CFG_OK;
}

uint32_t CFG_LockSystemRestore(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "LockSystemRestore");
    return Report(CFG_SetLockSystem(static_cast<const CFG_LOCK_SYSTEM_REC *>(pvRec), 1, pstLocal), "SetLockSystem");
}

uint32_t CFG_AddOneDataCheckPolicy(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvRec || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DataCheckPolicy");
    const auto *pstRec = static_cast<const CFG_DATA_CHECK_POLICY_REC *>(pvRec);
    if (pstRec->uiPolicyId == CFG_CHECK_STANDBY) {
        CFG_SetMsVerifySwitch(pstLocal, static_cast<uint8_t>(pstRec->uiSwitch));
    } else if (pstRec->uiPolicyId == CFG_CHECK_APPDATA) {
        CFG_SMOOTH_TRANS &stCheck = pstLocal->stHa.stSmoothCheck;
        stCheck.uiAutoCheck = pstRec->uiSwitch == 1;
        stCheck.ucDetectHour = pstRec->ucHour;
        stCheck.ucDetectMinute = pstRec->ucMinute;
        stCheck.ucDetectSecond = pstRec->ucSecond;
        stCheck.uiDetected = 0;
    }
    CFG_DEBUG("[CFG_AddOneDataCheckPolicy]policyID:%u switch:%u autotime:%u:%u\r\n", pstRec->uiPolicyId,
              pstRec->uiSwitch, pstRec->ucHour, pstRec->ucMinute);
    return CFG_OK;
}
