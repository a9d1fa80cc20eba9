#include "debug/alarm/health_record.h"

#include <cstdarg>

#include "debug/name_table.h"
#include "debug/query/tool_answer.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "ha/verification/verification.h"
#include "platform/log/trace_record.h"
#include "restore/source/chain.h"

namespace
{

constexpr size_t TEXT_SIZE = 1024;
constexpr uint32_t PLATFORM_TYPES = 24, ANSWER_REC_LEN = 1103;

// --- Texts -------------------------------------------------------------------------------------

uint32_t Put(uint32_t uiType, const char *szFormat, ...) __attribute__((format(printf, 2, 3)));
uint32_t Put(uint32_t uiType, const char *szFormat, ...)
{
    char szText[TEXT_SIZE] = "";
    va_list args;
    va_start(args, szFormat);
    vsnprintf(szText, sizeof(szText) - 1, szFormat, args);
    va_end(args);
    return Report(CMF_PADS_InsertOneHealthInfoNode(uiType, szText, sizeof(szText)),
                  uiType == CFG_PADS_UNZIP_FAIL ? "UnzipConfig" : "EditConfigErrRec");
}

uint32_t Number(const void *pvData)
{
    uint32_t uiValue = 0;
    if (pvData)
        memcpy(&uiValue, pvData, sizeof(uiValue));
    return uiValue;
}

uint32_t PutConnection(uint32_t uiType, const void *pvCocket, uintptr_t uMost, uintptr_t uNow, const char *szBetween)
{
    enum Word : uint32_t { LOCAL = 4, PEER = 5 };
    const auto *puiWords = static_cast<const uint32_t *>(pvCocket);
    return Put(uiType,
               "The number of socket connections between %s reaches the upper limit."
               "(LocalCid=0x%x, PeerCid=0x%x, ResendMaxNum=%u, CurResendNum=%u.)",
               szBetween, Number(puiWords ? puiWords + LOCAL : nullptr), Number(puiWords ? puiWords + PEER : nullptr),
               static_cast<uint32_t>(uMost), static_cast<uint32_t>(uNow));
}

// --- Registration ------------------------------------------------------------------------------

template <size_t N> uint32_t Register(const CFG_PADS_TYPE_REG_ROW (&astTbl)[N])
{
    CMF_PADS_HANDLE *pstHandle = CMF_PADS_GetPadsHandle();
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "PadsHandle");
    if (!pstHandle->pstMutex) {
        Block<KEL_MUTEX> pstMutex(NewBlock<KEL_MUTEX>(nullptr));
        if (!pstMutex)
            return Fail(CFG_ERR_MALLOC_FAILED, "PadsMutex");
        if (uint32_t uiRet = KEL_MutexInit(pstMutex.get()))
            return Fail(uiRet, "MutexInit");
        pstHandle->pstMutex = pstMutex.release();
    }
    for (const CFG_PADS_TYPE_REG_ROW &stRow : astTbl)
        if (uint32_t uiRet = CMF_RegisterPadsInfo(&stRow))
            return Fail(uiRet, "RegisterPads");
    return CFG_OK;
}

template <size_t N> void Unregister(const CFG_PADS_TYPE_REG_ROW (&astTbl)[N])
{
    CMF_PADS_HANDLE *pstHandle = CMF_PADS_GetPadsHandle();
    if (pstHandle && pstHandle->pstMutex) {
        KEL_MutexDestroy(pstHandle->pstMutex);
        FreeBlock(pstHandle->pstMutex);
        pstHandle->pstMutex = nullptr;
    }
    for (const CFG_PADS_TYPE_REG_ROW &stRow : astTbl)
        CMF_UnRegisterPadsInfo(stRow.uiType);
}

// --- Switches ----------------------------------------------------------------------------------

class Guard
{
public:
    explicit Guard(KEL_MUTEX hMutex) : hMutex(hMutex), uiResult(KEL_MutexLock(hMutex)) {}
    ~Guard()
    {
        if (uiResult == CFG_OK)
            PLT_MutexUnlock(hMutex);
    }
    Guard(const Guard &) = delete;
    Guard &operator=(const Guard &) = delete;
    bool IsHeld() const { return uiResult == CFG_OK; }

private:
    KEL_MUTEX hMutex;
    uint32_t uiResult;
};

// Null when there is nothing that could be switched.
CMF_PADS_HANDLE *Switches()
{
    CMF_PADS_HANDLE *pstHandle = CMF_PADS_GetPadsHandle();
    return pstHandle && pstHandle->pstMutex ? pstHandle : nullptr;
}

// The switch of an application; null for those that have none.
uint16_t *AppSwitch(uint32_t uiAppId)
{
    CMF_PADS_HANDLE *pstHandle = CMF_PADS_GetPadsHandle();
    if (uiAppId == CFG_PADS_APP_CLI)
        return &pstHandle->usCliSwitch;
    return uiAppId == CFG_PADS_APP_CFG ? &pstHandle->usCfgAppSwitch : nullptr;
}

uint32_t SetApp(uint32_t uiAppId, uint16_t usValue)
{
    if (uint16_t *pusSwitch = AppSwitch(uiAppId))
        *pusSwitch = usValue;
    return CFG_OK;
}

uint32_t BadOperation(uint16_t usOpCode)
{
    CFG_DEBUG("unexpect optype %d", usOpCode);
    return CFG_ERR_PARA_INVALID;
}

// The row's key is the upper half of the number, and 0. Older models took others, whose rows switch nothing and may go.
uint32_t EditSwitch(uint16_t usOpCode, const uint32_t &uiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    const bool bSet = usOpCode == CFG_ATOM_CREATE || usOpCode == CFG_ATOM_SET, bOther = uiSwitch > UINT16_MAX;
    if (bOther)
        return bSet ? CFG_ERR_PARA_INVALID : CFG_OK;
    return bSet ? CFG_PADS_SetPadsSwitch(uiSwitch, pstLocal) : BadOperation(usOpCode);
}

uint32_t EditAppSwitch(uint16_t usOpCode, const CFG_PADS_APP_SWITCH_REC &stRec, CFG_LOCAL_DATA *pstLocal)
{
    if (usOpCode == CFG_ATOM_CREATE || usOpCode == CFG_ATOM_SET)
        return CFG_PADS_SetAppPadsSwitch(&stRec, pstLocal);
    return usOpCode == CFG_ATOM_DELETE ? CFG_PADS_DeleteAppPadsSwitch(&stRec, pstLocal) : BadOperation(usOpCode);
}

// One atom of either class: its record is edited, and the outcome goes into the response.
template <class Rec>
uint32_t OnAtom(uint32_t (*pfnEdit)(uint16_t, const Rec &, CFG_LOCAL_DATA *), CMF_ATOM *pstAtom,
                CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp, uint16_t usAtomSeq)
{
    uint16_t usOpCode = 0;
    if (uint32_t uiRet = CMF_GetAtomOpCode(pstAtom, &usOpCode))
        return Fail(uiRet, "GetAtomOpCode");
    void *pvRec = nullptr;
    uint32_t uiLen = 0;
    if (uint32_t uiRet = CMF_GetRecData(pstAtom, &pvRec, &uiLen))
        return Fail(uiRet, "GetRecData");
    const CMF_PADS_HANDLE *pstHandle = Switches();
    if (!pvRec || uiLen < sizeof(Rec) || !pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "PadsSwitch");
    Rec stRec;
    memcpy(&stRec, pvRec, sizeof(stRec));
    uint32_t uiResult = CFG_OK;
    if (Guard guard(*pstHandle->pstMutex); guard.IsHeld())
        uiResult = pfnEdit(usOpCode, stRec, pstLocal);
    return CMF_AddOpInfoArea(pstRsp, usOpCode, uiResult, usAtomSeq);
}

// --- Query -------------------------------------------------------------------------------------

// Where an answer goes on. It travels with each part, so the component keeps nothing in between.
struct Place {
    uint32_t uiType, uiRecord;
};

// Adds the records of one type from that place on. PLT_QUERY_MORE: the response is full, and the place
// is that of the first record left out.
uint32_t AddRecords(CMF_PADS_INFO &stInfo, Place &stPlace, bool &bFull, DMS_MSG *pstRsp)
{
    const Guard guard(stInfo.stMutex);
    if (!guard.IsHeld())
        return CFG_OK;
    void *pvCursor = nullptr;
    uint32_t uiSeen = 0;
    for (void *pvRec = CMF_DebugInfoListFirst(&stInfo.stList, &pvCursor); pvRec;
         pvRec = CMF_DebugInfoListNext(&stInfo.stList, &pvCursor)) {
        if (uiSeen++ < stPlace.uiRecord)
            continue;
        if (bFull)
            return PLT_QUERY_MORE;
        uint8_t aucRec[ANSWER_REC_LEN] = {};
        if (uint32_t uiRet = CMF_PADS_AddOneHealthInfo(static_cast<const CMF_PADS_REC *>(pvRec), aucRec))
            return Fail(uiRet, "AddOneHealthInfo");
        const uint32_t uiAdded = CMF_AddRec(pstRsp, aucRec, sizeof(aucRec), CFG_CLASS_PADS_HEALTH);
        if (uiAdded > PLT_QUERY_LAST_THAT_FITS)
            return Fail(uiAdded, "CMF_AddRec");
        bFull = uiAdded == PLT_QUERY_LAST_THAT_FITS;
        ++stPlace.uiRecord;
    }
    return CFG_OK;
}

} // namespace

const CFG_PADS_TYPE_REG_ROW g_astCfgPadsTypeRegTbl[11] = {
    {CFG_PADS_EDIT_ERROR, 2, CFG_PADS_InsertOneEditConfigErrRec, {}},
    {CFG_PADS_EDIT_MEMORY, 2, CFG_PADS_InsertOneEditMemoryLimitRec, {}},
    {CFG_PADS_EDIT_ATOM_LIMIT, 2, CFG_PADS_InsertOneEditAtomLimitRec, {}},
    {CFG_PADS_EDIT_ATOM_EXCEED, 2, CFG_PADS_InsertOneEditAtomExCeedRec, {}},
    {CFG_PADS_ROLLBACK_ERROR, 2, CFG_PADS_InsertOneRollBackErrRec, {}},
    {CFG_PADS_RESTORE_FAIL, 2, CFG_PADS_InsertOneDBRestoreFailRec, {}},
    {CFG_PADS_UNZIP_FAIL, 2, CFG_PADS_InsertOneUnzipConfigFailRec, {}},
    {CFG_PADS_AUTO_SAVE_FAIL, 2, CFG_PADS_InsertOneAutoSaveFailRec, {}},
    {CFG_PADS_CONFIG_NOT_SYNC, 2, CFG_PADS_InsertOneConfigNotSynRec, {}},
    {CFG_PADS_STARTUP_NOT_SYNC, 2, CFG_PADS_InsertOneStartupNotSynRec, {}},
    {CFG_PADS_APPDATA_NOT_SYNC, 2, CFG_PADS_InsertOneAppDataNotSynRec, {}},
};
const CFG_PADS_TYPE_REG_ROW g_astCocketPadsTypeRegTbl[6] = {
    {CFG_PADS_CONN_CFG, 2, COCKET_PADS_InsertOneCfgCocketLimitRec, {}},
    {CFG_PADS_CONN_ECM, 2, COCKET_PADS_InsertOneEcmCocketLimitRec, {}},
    {CFG_PADS_CONN_DBMS, 2, COCKET_PADS_InsertOneDbmsCocketLimitRec, {}},
    {CFG_PADS_CONN_ADM, 2, COCKET_PADS_InsertOneAdmCocketLimitRec, {}},
    {CFG_PADS_CONN_APPCFG_ADM, 2, COCKET_PADS_InsertOneAppcfgCocketAdmRec, {}},
    {CFG_PADS_CONN_ADM_APPCFG, 2, COCKET_PADS_InsertOneAdmCocketAppcfgRec, {}},
};

uint32_t CFG_PADS_RegisterPadsInfo(CFG_LOCAL_DATA *)
{
    return Register(g_astCfgPadsTypeRegTbl);
}
void CFG_PADS_UnRegisterPadsInfo(CFG_LOCAL_DATA *)
{
    Unregister(g_astCfgPadsTypeRegTbl);
}
uint32_t COCKET_PADS_RegisterPadsInfo(CFG_LOCAL_DATA *)
{
    return Register(g_astCocketPadsTypeRegTbl);
}
void COCKET_PADS_UnRegisterPadsInfo(CFG_LOCAL_DATA *)
{
    Unregister(g_astCocketPadsTypeRegTbl);
}

uint32_t CFG_PADS_InsertOneEditConfigErrRec(uint32_t uiType, void *pvData, uintptr_t, uintptr_t uVrID)
{
    if (!pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "EditConfigErrRec");
    const auto &stRec = *static_cast<const CFG_PADS_EDIT_REC *>(pvData);
    char szClass[256] = "";
    if (uint32_t uiRet = MIM_LIB_GetClassNameByCid(stRec.uiClassId, szClass, sizeof(szClass), g_pstCfgThis))
        return Fail(uiRet, "GetClassName");
    return Put(uiType, "The edit config error from cfg.(VsId=%u, ClassName=%s, ClassId=0x%x, Optype=%s, RetCode=0x%x.)",
               static_cast<uint32_t>(uVrID), szClass, stRec.uiClassId,
               ShortOperName(static_cast<uint16_t>(stRec.uiOper)), stRec.uiRet);
}

uint32_t CFG_PADS_InsertOneEditMemoryLimitRec(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    return Put(uiType,
               "The configuration edit operation failed because the device memory exceeds 90 percent.(UsedMemory=%u.)",
               Number(pvData));
}

uint32_t CFG_PADS_InsertOneEditAtomLimitRec(uint32_t uiType, void *pvData, uintptr_t uProcess, uintptr_t uBoard)
{
    return Put(uiType,
               "The configuration edit operation failed because the device memory exceeds 85 percent and the number of "
               "atoms exceeds 20K.(AtomCount=%u, ProMemoryRate=%u, MemoryRate=%u.)",
               Number(pvData), static_cast<uint32_t>(uProcess), static_cast<uint32_t>(uBoard));
}

uint32_t CFG_PADS_InsertOneEditAtomExCeedRec(uint32_t uiType, void *pvData, uintptr_t uProcess, uintptr_t uBoard)
{
    return Put(uiType,
               "The configuration edit operation failed because the device memory exceeds 80 percent and the number of "
               "atoms exceeds 30K.(AtomCount=%u, ProMemoryRate=%u, MemoryRate=%u.)",
               Number(pvData), static_cast<uint32_t>(uProcess), static_cast<uint32_t>(uBoard));
}

uint32_t CFG_PADS_InsertOneRollBackErrRec(uint32_t uiType, void *pvData, uintptr_t uRet, uintptr_t)
{
    return Put(uiType, "The configuration rollback operation is failed.(VsId=%u, retCode=0x%x.)", Number(pvData),
               static_cast<uint32_t>(uRet));
}

uint32_t CFG_PADS_InsertOneDBRestoreFailRec(uint32_t uiType, void *pvData, uintptr_t uRestore, uintptr_t uResult)
{
    const char *szRestore = NameOf(static_cast<uint32_t>(uRestore), g_astCfgRestoreTypeDescrMap, nullptr);
    const char *szResult = NameOf(static_cast<uint32_t>(uResult), g_astCfgRestoreResultDescrMap, nullptr);
    if (!szRestore || !szResult)
        return Put(uiType, "%s", "");
    return Put(uiType, "Failed to restore system configurations.(VsId=%u, RestoreType=%s, RecoverResult=%s.)",
               Number(pvData), szRestore, szResult);
}

uint32_t CFG_PADS_InsertOneUnzipConfigFailRec(uint32_t uiType, void *pvData, uintptr_t uRet, uintptr_t)
{
    return Put(uiType, "The error information of configuration file decompression.(fileName=%s, retCode=0x%x.)",
               pvData ? static_cast<const char *>(pvData) : "", static_cast<uint32_t>(uRet));
}

uint32_t CFG_PADS_InsertOneAutoSaveFailRec(uint32_t uiType, void *pvData, uintptr_t uWhy, uintptr_t uEnd)
{
    constexpr uint32_t KINDS = 12;
    if (uWhy >= KINDS)
        return Put(uiType, "%s", "");
    return Put(uiType, "The error information of auto save from cfg.(VsId=%u, AutoSaveType=%s, FailReason=%s.)",
               Number(pvData), CFG_GetAutoSaveNameByValue(static_cast<uint32_t>(uWhy)),
               CFG_GetAutoSaveEndByValue(static_cast<uint32_t>(uEnd)));
}

uint32_t CFG_PADS_InsertOneConfigNotSynRec(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    const char *szResult = NameOf(Number(pvData), g_astCfgMsVerifyDescrMap, nullptr);
    if (!szResult)
        return Put(uiType, "%s", "");
    return Put(
        uiType,
        "Running configurations on the master and slave main control boards were inconsistent.(VerifyResult=%s.)",
        szResult);
}

uint32_t CFG_PADS_InsertOneStartupNotSynRec(uint32_t uiType, void *pvData, uintptr_t uResult, uintptr_t)
{
    const char *szResult = NameOf(static_cast<uint32_t>(uResult), g_astCfgMsVerifyDescrMap, nullptr);
    if (!szResult)
        return Put(uiType, "%s", "");
    return Put(uiType,
               "The next startup files on the master and slave main and slave main control boards were inconsistent."
               "(VsId=%u, VerifyResult=%s.)",
               Number(pvData), szResult);
}

uint32_t CFG_PADS_InsertOneAppDataNotSynRec(uint32_t uiType, void *, uintptr_t, uintptr_t)
{
    return Put(uiType,
               "Inconsistency between application configuration data and master main board configuration data.");
}

uint32_t COCKET_PADS_InsertOneCfgCocketLimitRec(uint32_t uiType, void *pvData, uintptr_t uMost, uintptr_t uNow)
{
    return PutConnection(uiType, pvData, uMost, uNow, "CFG and the other component");
}
uint32_t COCKET_PADS_InsertOneEcmCocketLimitRec(uint32_t uiType, void *pvData, uintptr_t uMost, uintptr_t uNow)
{
    return PutConnection(uiType, pvData, uMost, uNow, "ECM and CFG");
}
uint32_t COCKET_PADS_InsertOneDbmsCocketLimitRec(uint32_t uiType, void *pvData, uintptr_t uMost, uintptr_t uNow)
{
    return PutConnection(uiType, pvData, uMost, uNow, "DBMS and CFG");
}
uint32_t COCKET_PADS_InsertOneAdmCocketLimitRec(uint32_t uiType, void *pvData, uintptr_t uMost, uintptr_t uNow)
{
    return PutConnection(uiType, pvData, uMost, uNow, "ADM and CFG");
}
uint32_t COCKET_PADS_InsertOneAppcfgCocketAdmRec(uint32_t uiType, void *pvData, uintptr_t uMost, uintptr_t uNow)
{
    return PutConnection(uiType, pvData, uMost, uNow, "APPCFG and ADM");
}
uint32_t COCKET_PADS_InsertOneAdmCocketAppcfgRec(uint32_t uiType, void *pvData, uintptr_t uMost, uintptr_t uNow)
{
    return PutConnection(uiType, pvData, uMost, uNow, "ADM and APPCFG");
}

uint32_t CFG_QueryPadsSmpHealth(DMS_MSG *pstReq, CFG_LOCAL_DATA *, DMS_MSG **ppstRsp)
{
    Msg rsp;
    if (uint32_t uiRet = BeginAnswer(pstReq, rsp))
        return uiRet;
    Place stPlace{};
    if (void *pvOption = nullptr; CMF_GetOptionSize(pstReq) >= sizeof(stPlace) && !CMF_GetOptionData(pstReq, &pvOption))
        memcpy(&stPlace, pvOption, sizeof(stPlace));
    uint32_t uiRet = CFG_OK;
    for (bool bFull = false; stPlace.uiType < PLATFORM_TYPES; stPlace = {stPlace.uiType + 1, 0}) {
        CMF_PADS_INFO *pstInfo = CMF_PADS_GetPadsInfo(stPlace.uiType);
        if (pstInfo && (uiRet = AddRecords(*pstInfo, stPlace, bFull, rsp.get())))
            break;
    }
    if (uiRet == PLT_QUERY_MORE)
        uiRet = AskForMore(stPlace, rsp.get());
    if (uiRet == CFG_OK)
        *ppstRsp = rsp.release();
    return uiRet;
}

uint32_t CFG_OnAtomClassIsVPadsSwitch(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                      uint16_t usAtomSeq)
{
    return OnAtom(EditSwitch, pstAtom, pstLocal, pstRsp, usAtomSeq);
}

uint32_t CFG_OnAtomClassIsVPadsAppSwitch(DMS_MSG *, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                                         uint16_t usAtomSeq)
{
    return OnAtom(EditAppSwitch, pstAtom, pstLocal, pstRsp, usAtomSeq);
}

uint32_t CFG_PADS_SetPadsSwitch(uint32_t uiSwitch, CFG_LOCAL_DATA *)
{
    CMF_PADS_GetPadsHandle()->usSwitch = uiSwitch == CFG_PADS_ON ? CFG_PADS_ON : CFG_PADS_OFF;
    return CFG_OK;
}

uint32_t CFG_PADS_SetAppPadsSwitch(const CFG_PADS_APP_SWITCH_REC *pstRec, CFG_LOCAL_DATA *)
{
    return SetApp(pstRec->uiAppId, pstRec->uiSwitch == CFG_PADS_ON ? CFG_PADS_ON : CFG_PADS_OFF);
}

uint32_t CFG_PADS_DeleteAppPadsSwitch(const CFG_PADS_APP_SWITCH_REC *pstRec, CFG_LOCAL_DATA *)
{
    return SetApp(pstRec->uiAppId, 0);
}

uint32_t CFG_RestoreVPadsSwitch(void *pvRec, CFG_LOCAL_DATA *)
{
    CMF_PADS_HANDLE *pstHandle = Switches();
    if (!pvRec || !pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestorePads");
    if (Guard guard(*pstHandle->pstMutex); guard.IsHeld())
        pstHandle->usSwitch = Number(pvRec) ? CFG_PADS_ON : CFG_PADS_OFF;
    return CFG_OK;
}

uint32_t CFG_RestoreVPadsAppSwitch(void *pvRec, CFG_LOCAL_DATA *pstLocal)
{
    const CMF_PADS_HANDLE *pstHandle = Switches();
    if (!pvRec || !pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "RestorePadsApp");
    const auto *pstRec = static_cast<const CFG_PADS_APP_SWITCH_REC *>(pvRec);
    const Guard guard(*pstHandle->pstMutex);
    if (!guard.IsHeld())
        return CFG_OK;
    return pstRec->uiAppId == CFG_PADS_APP_CLI ? CFG_PADS_RestoreCLIPadsSwitch(pstRec, pstLocal)
                                               : CFG_PADS_RestoreCFGPadsSwitch(pstRec, pstLocal);
}

uint32_t CFG_PADS_RestoreCLIPadsSwitch(const CFG_PADS_APP_SWITCH_REC *pstRec, CFG_LOCAL_DATA *)
{
    return SetApp(pstRec->uiAppId, pstRec->uiSwitch ? CFG_PADS_ON : CFG_PADS_OFF);
}

uint32_t CFG_PADS_RestoreCFGPadsSwitch(const CFG_PADS_APP_SWITCH_REC *pstRec, CFG_LOCAL_DATA *)
{
    return SetApp(pstRec->uiAppId, pstRec->uiSwitch ? CFG_PADS_ON : CFG_PADS_OFF);
}
