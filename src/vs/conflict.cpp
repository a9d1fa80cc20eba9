#include "vs/conflict.h"

#include "file/operation/backup_recover.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/information_code.h"
#include "frame/state/local_data.h"
#include "session/lock/cmf_lock.h"
#include "session/lock/lock.h"
#include "session/lock/startup_lock.h"
#include "session/lock/system_lock.h"
#include "session/lock/user_lock.h"
#include "vs/description.h"
#include "vs/reach.h"

namespace
{

constexpr char FILE_TYPES[] = "*.cfg, *.zip, *.dat", FILE_TYPES_VS[] = "*.cfg, *.zip";
constexpr char FILE_TYPES_BACKUP[] = "*.cfg, *.zip, *.dat, *.txt";
constexpr char LONGEST_NAME[] = " 112";

// The identifiers wrap around, so their distance to the present one is compared.
struct Changes {
    uint32_t uiNow, uiBase, uiLrID;
    bool SinceBase(uint32_t uiVrID) const
    {
        const uint32_t uiLast = DEP_VsLastLsConfigIDGet(uiLrID, uiVrID);
        return uiLast && uiNow - uiLast < uiNow - uiBase;
    }
};

void AddSession(CFG_INFOCODE_PARAS &stParas, const uint16_t &usSessionId)
{
    AddInfoPara(stParas, CFG_INFOPARA_SESSION, sizeof(usSessionId), &usSessionId);
}

// Null unless a session holds it.
const CFG_STARTUP_LOCK *StartupLockOf(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_STARTUP_LOCK *pstLock = nullptr;
    return CFG_WhoLockStartupFile(uiLrID, uiVrID, pstLocal, &pstLock) || !pstLock || pstLock->uiLocked != 1 ? nullptr
                                                                                                            : pstLock;
}

// A lock may give its own reason, which then is all that is told.
void AddLockHolder(CFG_INFOCODE_PARAS &stParas, const CFG_LOCK_CB &stLock, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiReason = CFG_CmfLockGetLockInfoCode(stLock.usLockRDBSsnID, pstLocal)) {
        stParas.uiInfoCode = uiReason;
        stParas.uiMode = 0;
        stParas.uiParaNum = 0;
        return;
    }
    AddSession(stParas, stLock.usLockRDBSsnID);
}

uint32_t AddLockUser(CFG_INFOCODE_PARAS &stParas, const CFG_LOCK_CB *pstLock, const CFG_USERNAME_LOCK *pstByName,
                     uint16_t usSessionId)
{
    if (!pstLock || !pstByName)
        return Fail(CFG_ERR_PARA_NULLPTR, "LockCB");
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    const CFG_ACTION_USER_LOCK &stByAction = pstLock->stActionUserLockInfo;
    if (stByAction.ucLocked == 1 && strcmp(stByAction.szUserName, pstSession->aucUserName))
        AddInfoText(stParas, stByAction.szUserName);
    else if (KeepsOut(*pstByName, pstSession->aucUserName))
        AddInfoText(stParas, pstByName->szUserName);
    return CFG_OK;
}

} // namespace

bool CFG_VsCfgIsConflict2OtherVs(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession)) {
        Fail(uiRet, "GetSession");
        return false;
    }
    const uint32_t uiLrID = pstSession->uiLrId;
    const uint32_t uiOwn = ServingVs(uiLrID, pstSession->uiVrId);
    const Changes changes{pstLocal->uiConfigID, pstSession->uiConfigID, uiLrID};
    // A change of its own or of the logical system is an ordinary conflict.
    if (changes.uiNow == changes.uiBase || changes.SinceBase(0) || changes.SinceBase(uiOwn))
        return false;
    DEP_VS_LIST stList{};
    if (uint32_t uiRet = DEP_VslistGetByVsMode(CFG_VS_MODE_DETACHED, &stList, pstLocal)) {
        Fail(uiRet, "VslistGet");
        return false;
    }
    const Block<uint32_t> puiVsId(stList.puiVsId);
    for (uint32_t n = 0; n < stList.uiCount; ++n)
        if (stList.puiVsId[n] && stList.puiVsId[n] != uiOwn && changes.SinceBase(stList.puiVsId[n]))
            return true;
    return false;
}

uint32_t CFG_InfoCodeParas_InitByErrCodeForVs(CFG_INFOCODE_PARAS *pstParas, uint32_t uiLrID, uint32_t uiVrID,
                                              uint32_t *puiRet, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstParas || !puiRet || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "InfoCodeForVs");
    CFG_InfoCodeParas_InitByErrCode(pstParas, puiRet, pstLocal);
    if (*puiRet == CFG_ERR_FILENAME_INVALID)
        AddInfoText(*pstParas,
                    CFG_VsModeGet(uiLrID, uiVrID, pstLocal) == CFG_VS_MODE_DETACHED ? FILE_TYPES_VS : FILE_TYPES);
    else if (*puiRet == CFG_INFO_BAKRCOV_FILENAME)
        AddInfoText(*pstParas, FILE_TYPES_BACKUP);
    else if (*puiRet == CFG_INFO_BAKRCOV_NAME_TOO_LONG)
        AddInfoText(*pstParas, LONGEST_NAME);
    return CFG_InfoCodeParas_InitByErrCodeForLock(pstParas, uiLrID, uiVrID, puiRet, usSessionId, pstLocal);
}

uint32_t CFG_InfoCodeParas_InitByErrCodeForLock(CFG_INFOCODE_PARAS *pstParas, uint32_t uiLrID, uint32_t uiVrID,
                                                uint32_t *puiRet, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstParas || !puiRet || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "InfoCodeForLock");
    switch (*puiRet) {
    case CFG_ERR_OTHER_USER_LOCK:
        if (const CFG_LOCK_CB *pstLock = LockOf(uiLrID, uiVrID, pstLocal))
            AddLockHolder(*pstParas, *pstLock, pstLocal);
        return CFG_OK;
    case CFG_INFO_USER_LOCKED_BY_NAME:
        return AddLockUser(*pstParas, LockOf(uiLrID, uiVrID, pstLocal), CFG_GetUserNameLockCB(uiLrID, uiVrID, pstLocal),
                           usSessionId);
    case CFG_INFO_STARTUP_LOCKED:
        return CFG_InfoCodeParas_InitByErrCodeForStartupLock(pstParas, uiLrID, uiVrID, pstLocal);
    default:
        return CFG_OK;
    }
}

uint32_t CFG_InfoCodeParas_InitByErrCodeForStartupLock(CFG_INFOCODE_PARAS *pstParas, uint32_t uiLrID, uint32_t uiVrID,
                                                       CFG_LOCAL_DATA *pstLocal)
{
    if (const CFG_STARTUP_LOCK *pstLock = StartupLockOf(uiLrID, uiVrID, pstLocal))
        AddSession(*pstParas, pstLock->usLockStartSsnID);
    else if (uiVrID == 0)
        CFG_InfoCodeParas_InitByErrCodeForStartupLockOnVs0(pstParas, uiLrID, 0, pstLocal);
    return CFG_OK;
}

void CFG_InfoCodeParas_InitByErrCodeForStartupLockOnVs0(CFG_INFOCODE_PARAS *pstParas, uint32_t uiLrID, uint32_t,
                                                        CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (stVrCb.uiVrID == 0)
            continue;
        if (const CFG_STARTUP_LOCK *pstLock = StartupLockOf(uiLrID, stVrCb.uiVrID, pstLocal)) {
            AddSession(*pstParas, pstLock->usLockStartSsnID);
            return;
        }
    }
}
