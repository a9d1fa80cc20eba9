#include "platform/message/records.h"

#include <cstring>
#include <map>
#include <mutex>

#include "platform/database/database.h"
#include "platform/model/model.h"
#include "platform/model/system_class.h"
#include "platform/result.h"
#include "platform/system/system.h"

uint32_t g_bBuildrunCheckIsSetByPdt = 0;

namespace
{

constexpr uint32_t CliPolicyLength = 12, VsMirrorLength = 331;

// The matching records of a class, their values alone, in one block that the caller frees. None
// is no failure.
uint32_t ReadValues(uint32_t cdb, uint32_t rdb, uint32_t cid, const CMF_DB_CONDS *conds, uint32_t length, uint32_t &num,
                    void *&recs)
{
    num = 0;
    recs = nullptr;
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(cid);
    if (!info)
        return PLT_OK;
    if (info->uiRecLen != length)
        return PLT_ERR_DAMAGED;
    uint32_t count = 0, result = CMF_TPC_CountMatchingRecs(cdb, rdb, info->usTblId, conds, &count);
    if (result || count == 0)
        return result == PLT_ERR_NOT_FOUND || result == PLT_DB_NO_TABLE ? PLT_OK : result;
    CMF_DB_FIELDS fields{.ucNum = static_cast<uint8_t>(info->usFieldNum)};
    for (uint32_t i = 0; i < info->usFieldNum; i++)
        fields.aucField[i] = static_cast<uint8_t>(i + 1);
    CMF_DB_RECBUF buffer{.uiBufLen = count * length};
    buffer.pucBuf = static_cast<uint8_t *>(CMF_MallocInit(nullptr, buffer.uiBufLen, __FILE__, __LINE__));
    if (!buffer.pucBuf)
        return PLT_ERR_MEMORY;
    result = CMF_TPC_SelectAllRec(cdb, rdb, info->usTblId, conds, &fields, &buffer);
    if (result == PLT_OK && buffer.usRecNum) {
        num = buffer.usRecNum;
        recs = buffer.pucBuf;
        return PLT_OK;
    }
    QEB_Free_F(buffer.pucBuf, __FILE__, __LINE__);
    return result == PLT_ERR_NOT_FOUND ? PLT_OK : result;
}

std::mutex checkLock;
std::map<std::pair<uint32_t, uint32_t>, uint32_t> checks; // by logical and virtual system

} // namespace

uint32_t CMF_GetCliPolicyRec(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t *puiNum, void **ppvRec, CFG_LOCAL_DATA *)
{
    if (!puiNum || !ppvRec)
        return PLT_ERR_NULL;
    return ReadValues(uiCdbId, uiRdbId, CFG_CLASS_CLI_POLICY, nullptr, CliPolicyLength, *puiNum, *ppvRec);
}

uint32_t CMF_GetVsContainerByVrId(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiVsId, CMF_VS_CONTAINER **ppstRec)
{
    if (!ppstRec)
        return PLT_ERR_NULL;
    uint32_t num = 0;
    CMF_VS_CONTAINER *list = nullptr;
    if (uint32_t result = CMF_GetVsContainerListFromDB(uiCdbId, uiRdbId, &num, &list))
        return result;
    for (uint32_t i = 0; i < num; i++)
        if (list[i].uiVsId == uiVsId) {
            list[0] = list[i];
            *ppstRec = list;
            return PLT_OK;
        }
    if (list)
        QEB_Free_F(list, __FILE__, __LINE__);
    return PLT_ERR_NOT_FOUND;
}

uint32_t CMF_GetVsMirrorInfoByVrId(uint32_t uiRdbId, uint32_t uiVsId, void **ppvRec)
{
    return PLT_GetVsMirror(PLT_DB_NONE, uiRdbId, uiVsId, ppvRec);
}

uint32_t PLT_GetVsMirror(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiVsId, void **ppvRec)
{
    if (!ppvRec)
        return PLT_ERR_NULL;
    CMF_DB_CONDS conds{.usNum = 1};
    conds.astCond[0].ucFieldId = 1;
    memcpy(conds.astCond[0].aucValue, &uiVsId, sizeof uiVsId);
    uint32_t num = 0;
    void *rec = nullptr;
    if (uint32_t result = ReadValues(uiCdbId, uiRdbId, CFG_CLASS_VS_MIRROR, &conds, VsMirrorLength, num, rec))
        return result;
    if (num == 0)
        return PLT_ERR_NOT_FOUND;
    *ppvRec = rec;
    return PLT_OK;
}

void CMF_SetBuildrunCheck(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlag)
{
    std::lock_guard guard(checkLock);
    checks[{uiLsId, uiVsId}] = uiFlag;
}

uint32_t PLT_GetBuildrunCheck(uint32_t uiLsId, uint32_t uiVsId)
{
    std::lock_guard guard(checkLock);
    auto found = checks.find({uiLsId, uiVsId});
    return found == checks.end() ? 1 : found->second;
}
