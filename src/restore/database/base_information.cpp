#include "restore/database/base_information.h"

#include <algorithm>

#include "frame/failure.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"
#include "restore/source/database_source.h"

namespace
{

constexpr uint16_t LS_STATE_BUILDRUN = 2;
constexpr uint32_t INDEX_SIZE = sizeof(uint32_t); // the object's number, behind a row's values

struct EndSelect {
    uint32_t uiSelect;
    ~EndSelect() { CMF_DBEndSelect(uiSelect); }
};

// A configuration that was loaded from a database holds the records already.
bool HasBaseInformation(const CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsDatFile(stVrCb.LsStartupFile, pstLocal) && stVrCb.LsState != LS_STATE_BUILDRUN &&
           stVrCb.uiDbFileRestoreType != CFG_DAT_INI_DB;
}

} // namespace

uint32_t CFG_VerifyBaseInfo(uint32_t uiBaseInfoDbId, uint32_t uiRdbId, uint32_t, uint8_t *pucDone,
                            CFG_LOCAL_DATA *pstLocal)
{
    if (!pucDone)
        return Fail(CFG_ERR_PARA_NULLPTR, "VerifyBaseInfo");
    *pucDone = 0;
    uint32_t uiLrID = 0;
    if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &uiLrID))
        return Fail(uiRet, "GetEnvValue");
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(uiLrID, 0, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetLrCtrlCB");
    if (!HasBaseInformation(*pstVrCb, pstLocal))
        if (uint32_t uiRet = CFG_MergeDB(uiBaseInfoDbId, uiRdbId, 0, pstLocal))
            return Fail(uiRet, "CFG_MergeDB");
    CFG_DEBUG("Finish to verify the baseinfo of database ... \r\n");
    *pucDone = 1;
    return CFG_OK;
}

uint32_t CFG_MergeDB(uint32_t uiSrcDbId, uint32_t uiDstDbId, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiMasterDbId = CFG_DB_NONE, uiNum = 0;
    if (uint32_t uiRet = CFG_GetMasterDBID(&uiMasterDbId, pstLocal))
        return Fail(uiRet, "GetMasterDBID");
    if (uint32_t uiRet = CFG_CountMergeNum(uiSrcDbId, 0, &uiNum, pstLocal))
        return Fail(uiRet, "CountMerge");
    if (uiNum == 0)
        return CFG_OK;
    Block<CFG_MERGE_ENTRY> pstList(NewBlock<CFG_MERGE_ENTRY>(pstLocal, uiNum));
    if (!pstList)
        return Fail(CFG_ERR_MALLOC_FAILED, "CFG_MALLOC");
    if (uint32_t uiRet = CFG_GetMergeList(uiMasterDbId, uiSrcDbId, uiDstDbId, &uiNum, pstList.get(), pstLocal))
        return Fail(uiRet, "GetMergeList");
    for (uint32_t uiIndex = 0; uiIndex < uiNum; ++uiIndex) {
        MIM_CLASS_INFO stClass;
        if (uint32_t uiRet =
                MIM_LIB_GetCfgClassInfo(uiMasterDbId, pstList.get()[uiIndex].uiClassId, &stClass, pstLocal))
            return Fail(uiRet, "GetCfgClass");
        if (uint32_t uiRet = CFG_MergeTbl2DB(&stClass, uiSrcDbId, uiDstDbId, 0, pstLocal))
            return Fail(uiRet, "MergeTbl2DB");
    }
    return CFG_OK;
}

uint32_t CFG_CountMergeNum(uint32_t uiSrcDbId, uint32_t, uint32_t *puiNum, CFG_LOCAL_DATA *)
{
    return CMF_DBGetTblNum(uiSrcDbId, puiNum);
}

uint32_t CFG_GetMergeList(uint32_t uiMasterDbId, uint32_t uiSrcDbId, uint32_t, uint32_t *puiNum,
                          CFG_MERGE_ENTRY *pstList, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t NAME_SIZE = 16;
    typedef char NAME[NAME_SIZE];
    uint32_t uiTblNum = *puiNum, uiClassNum = 0, *puiClassId = nullptr;
    Block<NAME> pacNames(NewBlock<NAME>(pstLocal, uiTblNum));
    if (!pacNames)
        return Fail(CFG_ERR_MALLOC_FAILED, "CFG_MALLOC");
    if (uint32_t uiRet = DB_GetTblNamesAndCount(uiSrcDbId, &uiTblNum, pacNames.get()))
        return Fail(uiRet, "DBGetAllTbl");
    uint32_t uiRet = MIM_GetSysAllDimClass(uiMasterDbId, &puiClassId, &uiClassNum, pstLocal);
    Block<uint32_t> pstOwner(puiClassId);
    if (uiRet)
        return Fail(uiRet, "GetSysAllDim");
    if (uiClassNum == 0)
        return Fail(CFG_ERR_MIM_INVALIDATA, "uiClassNum");

    uint32_t uiMatched = 0;
    for (uint32_t uiTbl = 0; uiTbl < uiTblNum; ++uiTbl) {
        const char *szName = pacNames.get()[uiTbl];
        uint16_t usTblId = 0;
        if ((uiRet = CMF_DBGetTblId(uiSrcDbId, szName, &usTblId)))
            return Fail(uiRet, "DBGetTblId");
        const uint32_t *puiEnd = puiClassId + uiClassNum;
        const uint32_t *puiFound = std::find_if(puiClassId, const_cast<uint32_t *>(puiEnd), [&](uint32_t uiClassId) {
            return CMF_GetTabIdByClassId(uiClassId) == usTblId;
        });
        if (puiFound == puiEnd) {
            CFG_DEBUG("The master-db table %16s was not matched a class... \r\n", szName);
            continue;
        }
        CFG_DEBUG("The master-db table %16s was matched a class (DimClassID: 0x%08x)... \r\n", szName, *puiFound);
        pstList[uiMatched++] = {*puiFound, *puiFound};
    }
    *puiNum = uiMatched;
    return CFG_OK;
}

uint32_t CFG_MergeTbl2DB(const MIM_CLASS_INFO *pstClass, uint32_t uiSrcDbId, uint32_t uiDstDbId, uint32_t,
                         CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Start to merge the table (DimClassID: 0x%08x) form baseinfo to RDB... \r\n", pstClass->uiCid);
    uint32_t uiSelect = 0;
    CMF_DB_TBLINFO stInfo{};
    if (uint32_t uiRet = CFG_BeginMergeSelect(pstClass->uiCid, uiSrcDbId, uiDstDbId, &uiSelect, &stInfo, pstLocal))
        return Fail(uiRet, "BeginMerge");
    EndSelect end{uiSelect};
    if (uint32_t uiRet = CFG_BeginMergeData(pstClass, uiSrcDbId, uiDstDbId, 0, uiSelect, &stInfo, pstLocal))
        return Fail(uiRet, "BeginMerge");
    CFG_DEBUG("Finish to merge the %s (DimClassID: 0x%08x) table form baseinfo to RDB... \r\n", stInfo.acName,
              pstClass->uiCid);
    return CFG_OK;
}

uint32_t CFG_BeginMergeSelect(uint32_t uiClassId, uint32_t uiSrcDbId, uint32_t, uint32_t *puiSelect,
                              CMF_DB_TBLINFO *pstInfo, CFG_LOCAL_DATA *)
{
    const uint16_t usTblId = CMF_GetTabIdByClassId(uiClassId);
    if (uint32_t uiRet = CMF_DBGetTblInfo(uiSrcDbId, usTblId, pstInfo))
        return Fail(uiRet, "DBGetTblInfo");
    if (uint32_t uiRet = CMF_DBBeginSelect(uiSrcDbId, usTblId, nullptr, nullptr, puiSelect))
        return Fail(uiRet, "DBBeginSelect");
    return CFG_OK;
}

uint32_t CFG_BeginMergeData(const MIM_CLASS_INFO *pstClass, uint32_t, uint32_t uiDstDbId, uint32_t, uint32_t uiSelect,
                            const CMF_DB_TBLINFO *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    // A row: which fields are set, the values, and the object's number.
    uint32_t uiFlagLen = 0;
    if (uint32_t uiRet = MIM_LIB_GetValidFlagLengthByClassInfo(pstClass, &uiFlagLen))
        return Fail(uiRet, "GetValidFlag");
    const uint32_t uiRowLen = uiFlagLen + pstClass->uiRecLen + INDEX_SIZE;
    Block<uint8_t> pucRec(NewBlock<uint8_t>(pstLocal, std::max(pstInfo->uiRecLen, 1u)));
    Block<uint8_t> pucRow(NewBlock<uint8_t>(pstLocal, uiRowLen));
    if (!pucRec || !pucRow)
        return Fail(CFG_ERR_MALLOC_FAILED, "CFG_MALLOC");

    // The configuration may have objects of the class already, so the numbers are the next free ones.
    // One that was not used goes to the next record.
    for (uint32_t uiRec = 0, uiIndex = 0; uiRec < pstInfo->uiActRec; ++uiRec) {
        CMF_DB_RECBUF stBuf = {.usRecNum = 1, .uiBufLen = pstInfo->uiRecLen, .pucBuf = pucRec.get()};
        if (uint32_t uiRet = CMF_DBFetchSelectRec(uiSelect, &stBuf))
            return Fail(uiRet, "DBFetchSelect");
        if (uiIndex == 0)
            if (uint32_t uiRet = PLT_TakeIndex(CFG_DB_NONE, uiDstDbId, pstClass->uiCid, &uiIndex))
                return Fail(uiRet, "TakeIndex");
        memcpy(pucRow.get() + uiFlagLen, pucRec.get(), std::min(pstInfo->uiRecLen, pstClass->uiRecLen));
        memcpy(pucRow.get() + uiFlagLen + pstClass->uiRecLen, &uiIndex, INDEX_SIZE);
        uint32_t uiRet =
            CMF_RestoreRec2RDBFromBaseInfo(uiDstDbId, pstClass, pstLocal->uiLrID, 0, pucRow.get(), uiRowLen);
        if (uiRet && uiRet != PLT_ERR_EXISTS)
            return Fail(uiRet, "RestoreRec");
        if (uiRet == CFG_OK)
            uiIndex = 0;
    }
    return CFG_OK;
}
