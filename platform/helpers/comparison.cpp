#include "platform/helpers/comparison.h"

#include <cinttypes>
#include <cstdio>

#include "platform/database/database.h"
#include "platform/database/registry.h"
#include "platform/depository/depository.h"
#include "platform/log/log.h"
#include "platform/model/point.h"
#include "platform/model/table.h"
#include "platform/system/internal.h"

namespace
{

// Name and length of a file of configuration points, and its CRC when that is wanted.
uint32_t Describe(const char *path, char *name, uint32_t *length, uint32_t *crc)
{
    int32_t size = KEL_VFS_FileLength(path);
    const char *own = CMF_GetFileNameFromPath(path);
    if (size < 0 || !own)
        return PLT_ERR_POINT_DAMAGED;
    if (crc)
        if (uint32_t ret = CFG_CalculateFileCRCCode(path, crc, nullptr))
            return ret;
    *length = static_cast<uint32_t>(size);
    return plt::Give(own, name, plt::NAME_ROOM);
}

// The file that has the point. The one behind the points before may begin later: then there is a gap.
uint32_t FindFile(uint32_t point, char (&path)[plt::PATH_ROOM], uint32_t &last)
{
    if (!point || CMF_DBDiff_GetNextFileByPoint(point - 1, path, sizeof path, &last, nullptr) || last < point)
        return PLT_ERR_POINT_DAMAGED;
    const char *name = CMF_GetFileNameFromPath(path);
    uint32_t first = 0;
    bool known = name && sscanf(name, "cfgdiff_%8" SCNx32, &first) == 1;
    return known && first <= point ? PLT_OK : PLT_ERR_POINT_DAMAGED;
}

} // namespace

// ---- Since a save -----------------------------------------------------------------------

bool CFG_VsConfigIsSame2ConfigPoint(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiLastPoint, CFG_LOCAL_DATA *)
{
    return DEP_VsLastLsConfigIDGet(uiLsId, uiVsId) <= uiLastPoint;
}

// The configuration's number decides, not the file's CRC: a file is signed after its save, and that
// changes the CRC.
bool CFG_VsConfigIsSame2NextStartup(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CFGFILE_REC record;
    char name[plt::NAME_ROOM], path[plt::PATH_ROOM];
    if (CFG_GetNextStartupFile(uiLsId, uiVsId, name, pstLocal) || !*name ||
        CFG_MakeStartupFullPath(uiLsId, uiVsId, name, path, pstLocal) || !KEL_VFS_IsFileExist(path) ||
        CFG_GetCfgFileRecord(uiLsId, uiVsId, pstLocal, name, &record))
        return false;
    return record.uiConfigID == DEP_VsConfigIDGet(uiLsId, uiVsId);
}

uint32_t CFG_DeleteLastConfigPoint(uint32_t, uint32_t, CFG_LOCAL_DATA *)
{
    return PLT_DmDropLastPoint();
}

void CFG_LogRestoreDiffPointFail(const char *szTmpPath, CFG_LOCAL_DATA *, uint32_t uiRet)
{
    CMF_Diag(0, uiRet, "configuration point %s cannot be used", szTmpPath ? szTmpPath : "-");
}

// ---- Between the boards -----------------------------------------------------------------

bool CFG_MsVerify_IsBlackTable(uint16_t usTblId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t rdb = PLT_DB_NONE;
    bool temporary = false;
    if (CFG_GetRDBID(OwnLogicalSystem(), 0, &rdb, pstLocal))
        return false;
    database::WithDatabase(rdb, [&](database::Store &, database::Database &database) -> uint32_t {
        const database::Table *table = database.FindTable(usTblId);
        temporary = table && table->layout->temporary;
        return PLT_OK;
    });
    return temporary;
}

uint32_t CFG_MsVerify_GetMngIncreFileCrc(char *szName, uint32_t *puiLen, uint32_t *puiCrc)
{
    if (!szName || !puiLen || !puiCrc)
        return PLT_ERR_NULL;
    // The file also says who saved what, each board for itself. What must be alike is where the points lead.
    uint32_t base = 0, last = 0;
    const uint32_t found = CMF_DBDiff_GetEntirety(0, 0, &base, &last, nullptr);
    if (found == PLT_ERR_NO_POINT || found == PLT_ERR_POINTS_OLDER)
        last = base; // the startup file holds everything
    else if (found)
        last = 0;
    *puiLen = sizeof last;
    *puiCrc = KEL_MakeCrc32bit(&last, sizeof last, 0);
    return plt::Give("cfgdiff_mng.dat", szName, plt::NAME_ROOM);
}

uint32_t CFG_MsVerify_GetIncrementInfo(uint32_t uiFirstPoint, uint32_t *puiLastPoint, uint32_t *puiLen, char *szName)
{
    if (!puiLastPoint || !puiLen || !szName)
        return PLT_ERR_NULL;
    char path[plt::PATH_ROOM];
    uint32_t last = 0;
    uint32_t ret = FindFile(uiFirstPoint, path, last);
    if (!ret)
        ret = Describe(path, szName, puiLen, nullptr);
    if (!ret)
        *puiLastPoint = last;
    return ret;
}

uint32_t CFG_MsVerify_GetIncreFileCrc(uint32_t uiFirstPoint, uint32_t uiLastPoint, char *szName, uint32_t *puiLen,
                                      uint32_t *puiCrc, CFG_LOCAL_DATA *)
{
    if (!szName || !puiLen || !puiCrc)
        return PLT_ERR_NULL;
    char path[plt::PATH_ROOM];
    uint32_t last = 0;
    uint32_t ret = FindFile(uiFirstPoint, path, last);
    if (!ret && last != uiLastPoint)
        ret = PLT_ERR_POINT_DAMAGED;
    return ret ? ret : Describe(path, szName, puiLen, puiCrc);
}
