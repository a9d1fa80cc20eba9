/*
 * Turns backup data of an older layout into a newer one by running conversion functions picked
 * from a table. A row is chosen by backup type, source version and target version. CFG_HaDataTrans
 * tries one row for the whole distance first and otherwise chains steps, feeding the block that
 * one step made into the next. Blocks between the steps are freed here, while the final block goes
 * to the caller.
 */
#include "backup/type/data_version.h"

#include "backup/registry.h"
#include "backup/type/config_file_type.h"
#include "backup/type/session_type.h"
#include "frame/failure.h"

// The lookups stop at the null function of the last row, so new rows must go above it. The extra
// information has no row from B250, so a conversion from there fails.
const CFG_HA_DATA_TRANS_ROW g_astCfgHaIssuDataTransTbl[14] = {
    {CFG_BACKUP_TYPE_CREATE_SESSION_V1, CFG_BAK_VER_B250, CFG_BAK_VER_B260,
     CFG_Baktype_CreateSessionDataTransFromYqB250ToB260},
    {CFG_BACKUP_TYPE_CREATE_SESSION_V1, CFG_BAK_VER_B260, CFG_BAK_VER_B280,
     CFG_Baktype_CreateSessionDataTransFromYqB260ToB280},
    {CFG_BACKUP_TYPE_ALL_SESSIONS_V1, CFG_BAK_VER_B250, CFG_BAK_VER_B260,
     CFG_Baktype_CreateAllUsrSsnDataTransFromYqB250ToB260},
    {CFG_BACKUP_TYPE_ALL_SESSIONS_V1, CFG_BAK_VER_B260, CFG_BAK_VER_B280,
     CFG_Baktype_CreateAllUsrSsnDataTransFromYqB260ToB280},
    {CFG_BACKUP_TYPE_SESSION_STATE_V1, CFG_BAK_VER_B250, CFG_BAK_VER_B260,
     CFG_Baktype_CreateSessionDataTransFromYqB250ToB260},
    {CFG_BACKUP_TYPE_SESSION_STATE_V1, CFG_BAK_VER_B260, CFG_BAK_VER_B280,
     CFG_Baktype_CreateSessionDataTransFromYqB260ToB280},
    {CFG_BACKUP_TYPE_SESSION_TRANS_V1, CFG_BAK_VER_B250, CFG_BAK_VER_B260,
     CFG_Baktype_CreateSessionDataTransFromYqB250ToB260},
    {CFG_BACKUP_TYPE_SESSION_TRANS_V1, CFG_BAK_VER_B260, CFG_BAK_VER_B280,
     CFG_Baktype_CreateSessionDataTransFromYqB260ToB280},
    {CFG_BACKUP_TYPE_SESSION_REC_V1, CFG_BAK_VER_B250, CFG_BAK_VER_B260,
     CFG_Baktype_CreateSessionDataTransFromYqB250ToB260},
    {CFG_BACKUP_TYPE_SESSION_REC_V1, CFG_BAK_VER_B260, CFG_BAK_VER_B280,
     CFG_Baktype_CreateSessionDataTransFromYqB260ToB280},
    {CFG_BACKUP_TYPE_TEMP_SESSION_V1, CFG_BAK_VER_B250, CFG_BAK_VER_B260,
     CFG_Baktype_CreateSessionDataTransFromYqB250ToB260},
    {CFG_BACKUP_TYPE_TEMP_SESSION_V1, CFG_BAK_VER_B260, CFG_BAK_VER_B280,
     CFG_Baktype_CreateSessionDataTransFromYqB260ToB280},
    {CFG_BACKUP_TYPE_EXTRA_INFO_V1, CFG_BAK_VER_B260, CFG_BAK_VER_B280,
     CFG_Baktype_SetCfgFileExtraInfoDataTransFromYqB260ToB280},
    {CFG_BAK_TYPE_MAX + 1, CFG_BAK_VER_NONE, CFG_BAK_VER_NONE, nullptr},
};

CFG_HA_DATA_TRANS_FN *CFG_HaDataTransFunGet(uint32_t uiType, uint32_t uiFrom, uint32_t uiTo, CFG_LOCAL_DATA *)
{
    for (const auto *pstRow = g_astCfgHaIssuDataTransTbl; pstRow->pfnTrans; ++pstRow)
        if (pstRow->usBakType == uiType && pstRow->uiFrom == uiFrom && pstRow->uiTo == uiTo)
            return pstRow->pfnTrans;
    return nullptr;
}

// Among the rows that start at uiFrom this picks the nearest target, whatever their order in the
// table. *puiNext is written only when a row is found.
CFG_HA_DATA_TRANS_FN *CFG_HaDataTransFunGetNext(uint32_t uiType, uint32_t uiFrom, uint32_t *puiNext, CFG_LOCAL_DATA *)
{
    CFG_HA_DATA_TRANS_FN *pfnTrans = nullptr;
    for (const auto *pstRow = g_astCfgHaIssuDataTransTbl; pstRow->pfnTrans; ++pstRow) {
        // *puiNext is compared only once pfnTrans is set, because before that it still holds the
        // caller's value.
        if (pstRow->usBakType != uiType || pstRow->uiFrom != uiFrom || (pfnTrans && pstRow->uiTo >= *puiNext))
            continue;
        pfnTrans = pstRow->pfnTrans;
        *puiNext = pstRow->uiTo;
    }
    return pfnTrans;
}

uint32_t CFG_HaDataTrans(uint32_t uiType, uint32_t uiFrom, uint32_t uiTo, void *pvIn, void **ppvOut, uint32_t *puiLen,
                         CFG_LOCAL_DATA *pstLocal)
{
    if (!pvIn || !ppvOut || !puiLen || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "HaDataTrans");
    if (uiFrom == uiTo)
        return Fail(CFG_ERR_PARA_INVALID, "NewVer");
    if (CFG_HA_DATA_TRANS_FN *pfnTrans = CFG_HaDataTransFunGet(uiType, uiFrom, uiTo, pstLocal))
        return pfnTrans(pvIn, ppvOut, puiLen, pstLocal);

    Block<void> pvStep; // what the last step made
    uint32_t uiLen = *puiLen, uiNext = uiFrom;
    // From B250 to B280 this runs 250 to 260, then 260 to 280. A target that no step hits, such as
    // 270, runs past it to 280, finds no row there and fails.
    for (uint32_t uiVersion = uiFrom; uiVersion != uiTo; uiVersion = uiNext) {
        CFG_HA_DATA_TRANS_FN *pfnTrans = CFG_HaDataTransFunGetNext(uiType, uiVersion, &uiNext, pstLocal);
        if (!pfnTrans)
            return CFG_ERR_HA_DATA_TRANS_FAILED;
        void *pvNext = nullptr;
        if (uint32_t uiRet = pfnTrans(pvStep ? pvStep.get() : pvIn, &pvNext, &uiLen, pstLocal)) {
            Fail(uiRet, "CurVer");
            return CFG_ERR_HA_DATA_TRANS_FAILED;
        }
        // The former step's block may go only now, since the conversion has just read from it.
        pvStep.reset(pvNext);
    }
    *ppvOut = pvStep.release();
    *puiLen = uiLen;
    return CFG_OK;
}
