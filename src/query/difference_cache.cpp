// The databases with finished differences that wait for the next agent that asks for the same.
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "query/difference_sync.h"

uint32_t CFG_SynCfgDiff_ObtainDBCache(uint32_t uiSourcePoint, uint32_t uiTargetPoint, uint16_t usSessionId,
                                      CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[INCR_SYN] ObtainDBCache start %d end %d", uiSourcePoint, uiTargetPoint);
    for (MIM_DIFFDB_CACHE *pstCache : pstLocal->stQuery.apstSynDiffCache) {
        if (!pstCache)
            continue;
        const uint32_t uiTdbId = CMF_DiffDBCache_ObtainTDB(pstCache, uiSourcePoint, uiTargetPoint, usSessionId);
        if (uiTdbId == CFG_DB_NONE)
            continue;
        CFG_DEBUG("[INCR_SYN] ObtainCache start %d end %d TdbId %d", uiSourcePoint, uiTargetPoint, uiTdbId);
        return uiTdbId;
    }
    return CFG_DB_NONE;
}

uint32_t CFG_SynCfgDiff_CacheDbCache(uint32_t uiSourcePoint, uint32_t uiTargetPoint, uint16_t usSessionId,
                                     uint32_t uiTdbId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[INCR_SYN] CacheDbCache TdbId %d start %d end %d", uiTdbId, uiSourcePoint, uiTargetPoint);
    for (MIM_DIFFDB_CACHE *&pstCache : pstLocal->stQuery.apstSynDiffCache) {
        if (pstCache && pstCache->iUseCount > 0)
            continue;
        CFG_DEBUG("[INCR_SYN] cache cache start %d end %d", uiSourcePoint, uiTargetPoint);
        return CMF_DiffDBCache_Cache(&pstCache, uiTdbId, uiSourcePoint, uiTargetPoint, usSessionId, pstLocal);
    }
    return CFG_INFO_SYNDIFF_CACHE_FULL;
}

uint32_t CFG_SynCfgDiff_CacheDropTDB(uint32_t uiTdbId, CFG_LOCAL_DATA *pstLocal)
{
    bool bCached = false;
    for (MIM_DIFFDB_CACHE *pstCache : pstLocal->stQuery.apstSynDiffCache) {
        if (!pstCache || pstCache->uiTdbId != uiTdbId)
            continue;
        bCached = true;
        --pstCache->iUseCount;
        CFG_DEBUG("[INCR_SYN] DiffDBCacheCacheDropTdb TdbId %d", uiTdbId);
    }
    CFG_DEBUG("[INCR_SYN] Syncfgdiff CacheDropTdb TdbId %d", uiTdbId);
    if (bCached)
        return CFG_OK;
    const CMF_DB_REF stRef = {CFG_DB_NONE, uiTdbId, 1};
    return Report(CMF_DBInfo_DropDB(&stRef, 1), "DropTdb");
}

void CFG_SynCfgDiffCache_Destruct(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return;
    for (MIM_DIFFDB_CACHE *&pstCache : pstLocal->stQuery.apstSynDiffCache)
        if (pstCache)
            CMF_DiffDBCache_Destruct(&pstCache, pstLocal);
}
