#include "restore/database/description_upgrade.h"

#include "frame/failure.h"
#include "frame/state/configuration_id.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"

namespace
{

// Writes a section's header when it was never set up.
template <class Body> bool Open(CFG_VS_DES_HEAD &stHead, uint16_t usType, const Body &body, size_t ulMore = 0)
{
    if (stHead.OpType != 0)
        return false;
    stHead = {usType, static_cast<uint16_t>(sizeof(body) + ulMore)};
    return true;
}

bool OpenUserConfig(CFG_VS_RDB_DESC &stDesc)
{
    if (!Open(stDesc.stUserConfigHead, CFG_DES_USER_CONFIG, stDesc.astUserConfig, sizeof(stDesc.BaselineTime)))
        return false;
    stDesc.BaselineTime = {};
    for (CFG_VS_DES_USER_CONFIG &stEntry : stDesc.astUserConfig)
        stEntry = {CFG_VS_SLOT_FREE, 0};
    stDesc.astUserConfig[0] = {0, 1};
    return true;
}

bool IsRunningDatabase(const char *szDbName, const CFG_LOCAL_DATA *pstLocal)
{
    char szRunning[16];
    return CFG_MakeNameForRDB(pstLocal->uiLrID, 0, szRunning) == CFG_OK && strcmp(szRunning, szDbName) == 0;
}

} // namespace

uint32_t CFG_AdjustRDBDes(const char *szDbName, CFG_LOCAL_DATA *pstLocal)
{
    if (!szDbName || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "AdjustRDBDes");
    Block<CFG_VS_RDB_DESC> pstDesc(NewBlock<CFG_VS_RDB_DESC>(pstLocal));
    if (!pstDesc)
        return Fail(CFG_ERR_MALLOC_FAILED, "AdjustRDBDes");
    uint32_t uiLen = sizeof(CFG_VS_RDB_DESC);
    if (uint32_t uiRet = CMF_TPC_GetRDBDesc(szDbName, &uiLen, reinterpret_cast<uint8_t *>(pstDesc.get())))
        return Fail(uiRet, "GET_RDBDES");
    CFG_AdjustRDBDesForFileExtraDes(pstDesc.get(), pstLocal);
    CFG_AdjustRDBDesForVsCrc(pstDesc.get(), pstLocal);
    CFG_AdjustRDBDesForMagicId(pstDesc.get(), pstLocal);
    if (IsRunningDatabase(szDbName, pstLocal)) {
        if (uint32_t uiRet = CFG_AdjustRDBDesForUserConfig(pstDesc.get(), pstLocal))
            return Fail(uiRet, "ErrAdjust4BT");
    } else if (OpenUserConfig(*pstDesc)) {
        // Some other database: the running configuration keeps its own baseline time.
        QEB_Local_SystimeGet(&pstDesc->BaselineTime);
    }
    CFG_AdjustRDBDesForMKHash(pstDesc.get(), pstLocal);
    if (uint32_t uiRet = CMF_TPC_SetDBDesc(szDbName, reinterpret_cast<uint8_t *>(pstDesc.get()), uiLen))
        return Fail(uiRet, "SET_DBDES");
    return CFG_OK;
}

void CFG_AdjustRDBDesForFileExtraDes(CFG_VS_RDB_DESC *pstDesc, CFG_LOCAL_DATA *)
{
    if (Open(pstDesc->stExtraHead, CFG_DES_EXTRA, pstDesc->astExtra))
        for (CFG_EXTRA_INFO &stEntry : pstDesc->astExtra)
            stEntry.uiVsId = CFG_VS_SLOT_FREE;
}

void CFG_AdjustRDBDesForVsCrc(CFG_VS_RDB_DESC *pstDesc, CFG_LOCAL_DATA *)
{
    if (Open(pstDesc->stCrcHead, CFG_DES_CRC, pstDesc->astCrc))
        for (CFG_VS_DES_CRC &stEntry : pstDesc->astCrc)
            stEntry = {CFG_VS_SLOT_FREE, 0};
}

void CFG_AdjustRDBDesForMagicId(CFG_VS_RDB_DESC *pstDesc, CFG_LOCAL_DATA *)
{
    if (Open(pstDesc->stMagicHead, CFG_DES_MAGIC, pstDesc->MagicID))
        pstDesc->MagicID = 0;
}

void CFG_AdjustRDBDesForMKHash(CFG_VS_RDB_DESC *pstDesc, CFG_LOCAL_DATA *)
{
    if (Open(pstDesc->stMkHashHead, CFG_DES_MKHASH, pstDesc->MKHash))
        memset(pstDesc->MKHash, 0, sizeof(pstDesc->MKHash));
}

uint32_t CFG_AdjustRDBDesForUserConfig(CFG_VS_RDB_DESC *pstDesc, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(pstLocal->uiLrID, 0, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetLrCtrlCB");
    pstVrCb->ConfigBaseLineTime = pstDesc->BaselineTime;
    if (!OpenUserConfig(*pstDesc))
        return CFG_OK;
    QEB_SYSTIME stNow{};
    uint32_t uiRet = CFG_UpdateLrConfigBaselineTimeForAdjust(pstLocal->uiLrID, 0, &stNow, pstLocal);
    pstDesc->BaselineTime = stNow;
    return uiRet;
}
