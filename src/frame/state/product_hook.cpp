#include "frame/state/product_hook.h"

#include "debug/trace/mass_log.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/system/board_service.h"

KEL_MUTEX g_phPdtStubMutex;
uint32_t g_bCfgPdtHandle;

CFG_PDT_REG g_pfnCfgpdtCallbackReg;
CFG_PDT_REG g_pfnCfgpdtCallbackUnReg;
CFG_PDT_REG g_pfnCfgVnfCallbackReg;
CFG_PDT_REG g_pfnCfgVnfCallbackUnReg;

decltype(g_pfnCfgpdtConstructStage1) g_pfnCfgpdtConstructStage1;
decltype(g_pfnCfgpdtDestruct) g_pfnCfgpdtDestruct;
decltype(g_pfnCfgpdtIsSaveNeedReportAlarm) g_pfnCfgpdtIsSaveNeedReportAlarm;
decltype(g_pfnCfgpdtRestoreDataOnAppDbReadyNtf) g_pfnCfgpdtRestoreDataOnAppDbReadyNtf;
decltype(g_pfnCfgpdtDrmInstall) g_pfnCfgpdtDrmInstall;
decltype(g_pfnCfgpdtGetBakEventFuncTbl) g_pfnCfgpdtGetBakEventFuncTbl;
decltype(g_pfnCfgpdtGetBakTypeFuncTbl) g_pfnCfgpdtGetBakTypeFuncTbl;
decltype(g_pfnCfgpdtAppdbReadyNotifyFin) g_pfnCfgpdtAppdbReadyNotifyFin;
decltype(g_pfnCfgpdtMsgLongTimeProcTimeout) g_pfnCfgpdtMsgLongTimeProcTimeout;
decltype(g_pfnCfgpdtGetRestoreInfoByClassId) g_pfnCfgpdtGetRestoreInfoByClassId;
decltype(g_pfnCfgpdtDbmsDataReadyOverOnDbmsDataReadyWait) g_pfnCfgpdtDbmsDataReadyOverOnDbmsDataReadyWait;
decltype(g_pfnCfgpdtAutoExecOverOnSwitchAutoExecWait) g_pfnCfgpdtAutoExecOverOnSwitchAutoExecWait;
decltype(g_pfnCfgpdtFinishFirstBuildrunOnFirstBuildrunWait) g_pfnCfgpdtFinishFirstBuildrunOnFirstBuildrunWait;
decltype(g_pfnCfgpdtAppInnerRspMsgPro) g_pfnCfgpdtAppInnerRspMsgPro;
decltype(g_pfnCfgpdtGetMsgQueryHandlerByClassId) g_pfnCfgpdtGetMsgQueryHandlerByClassId;
decltype(g_pfnCfgpdtGetMsgActionHandlerByClassId) g_pfnCfgpdtGetMsgActionHandlerByClassId;
decltype(g_pfnCfgpdtDispatchAtom) g_pfnCfgpdtDispatchAtom;
decltype(g_pfnCfgpdtGetTimeOutHandlerExt) g_pfnCfgpdtGetTimeOutHandlerExt;
decltype(g_pfnCfgpdtGetTimeOutFreeHandleExt) g_pfnCfgpdtGetTimeOutFreeHandleExt;
decltype(g_pfnCfgpdtCheckCanDoSave) g_pfnCfgpdtCheckCanDoSave;
decltype(g_pfnCfgpdtBatchBackup) g_pfnCfgpdtBatchBackup;
decltype(g_pfnCfgpdtBakRestoreRdb) g_pfnCfgpdtBakRestoreRdb;
decltype(g_pfnCfgpdtRestoreVRDBPreProc) g_pfnCfgpdtRestoreVRDBPreProc;
decltype(g_pfnCfgpdtRestoreVRDBBegin) g_pfnCfgpdtRestoreVRDBBegin;
decltype(g_pfnCfgpdtIsRestoreFromConfigPoint) g_pfnCfgpdtIsRestoreFromConfigPoint;
decltype(g_pfnCfgpdtProcAfterPromptPrimary) g_pfnCfgpdtProcAfterPromptPrimary;

namespace
{

constexpr uint32_t LOAD_LAZILY = 1;
constexpr uint32_t LOG_TEXT_SIZE = 512;

// A library of the product, with the words that its loading is logged with.
struct Library {
    const char *szFile;
    const char *szRegEntry, *szUnRegEntry;
    CFG_PDT_REG *ppfnReg, *ppfnUnReg;
    const char *szOpened, *szRegistered;
    const char *szNoFile, *szNoReg, *szNoUnReg;
};

constexpr Library PRODUCT = {"libprodhook.so",
                             "CFG_PdtCallbackReg",
                             "CFG_PdtCallbackUnReg",
                             &g_pfnCfgpdtCallbackReg,
                             &g_pfnCfgpdtCallbackUnReg,
                             "DlOpenpdt",
                             "DlSympdt",
                             "[CFGPDT]load cfg pdt-v not success %s",
                             "[CFGPDT]dlsym CFG_PdtCallbackReg-p not success %s",
                             "[CFGPDT]dlsym CFG_PdtCallbackUnReg-p not success %s"};
constexpr Library NETWORK_FUNCTION = {"libvnfhook.so",
                                      "CFG_VnfCallbackReg",
                                      "CFG_VnfCallbackUnReg",
                                      &g_pfnCfgVnfCallbackReg,
                                      &g_pfnCfgVnfCallbackUnReg,
                                      "DlOpenvnf",
                                      "DlSymvnf",
                                      "[CFGPDT]load cfg pdt-f not success %s",
                                      "[CFGPDT]dlsym CFG_PdtCallbackReg-v not success %s",
                                      "[CFGPDT]dlsym CFG_PdtCallbackUnReg-v not success %s"};

template <class... Args> void LogLoading(uint32_t uiCid, const char *szFormat, Args... args)
{
    char szText[LOG_TEXT_SIZE];
    snprintf_truncated_s(szText, sizeof(szText), szFormat, args...);
    SSP_DiagLog(uiCid, CFG_LOG_COMP_MSG, "%u%s", 0, szText);
}

void ReportStep(const char *szStep)
{
    CMF_DBG_Report(0, CFG_OK, 0, 0, szStep, __FILE__, __LINE__, __func__);
}

void Load(const Library &stLib, uint32_t uiCid)
{
    void *hLib = CFG_DlOpen(stLib.szFile, LOAD_LAZILY);
    if (!hLib)
        return LogLoading(uiCid, stLib.szNoFile, KEL_DlError());
    SSP_PatchRestore(hLib);
    ReportStep(stLib.szOpened);

    *stLib.ppfnReg = reinterpret_cast<CFG_PDT_REG>(CFG_DlSym(hLib, stLib.szRegEntry));
    if (!*stLib.ppfnReg)
        return LogLoading(uiCid, stLib.szNoReg, KEL_DlError());
    (*stLib.ppfnReg)();
    ReportStep(stLib.szRegistered);

    *stLib.ppfnUnReg = reinterpret_cast<CFG_PDT_REG>(CFG_DlSym(hLib, stLib.szUnRegEntry));
    if (!*stLib.ppfnUnReg)
        LogLoading(uiCid, stLib.szNoUnReg, KEL_DlError());
}

// What the product answers, or the default when it leaves the decision to the component.
template <class Ret, class... Params, class... Args>
Ret Ask(Ret (*pfnSlot)(Params...), std::type_identity_t<Ret> defaultAnswer, Args... args)
{
    return pfnSlot ? pfnSlot(args...) : defaultAnswer;
}

} // namespace

void *CFG_DlOpen(const char *szFile, uint32_t uiMode)
{
    return KEL_DlOpen(szFile, uiMode);
}

void *CFG_DlSym(void *hLib, const char *szName)
{
    return PLT_DlSym(hLib, szName);
}

uint32_t CFG_InitPdtCfg(uint32_t uiCid)
{
    if (g_bCfgPdtHandle)
        return CFG_OK;
    if (uint32_t uiRet = KEL_MutexInit(&g_phPdtStubMutex))
        return uiRet;
    if (uint32_t uiRet = KEL_MutexLock(g_phPdtStubMutex))
        return uiRet;
    CFG_InitQebCfg(uiCid);
    CFG_InitVnfCfg(uiCid);
    g_bCfgPdtHandle = 1;
    PLT_MutexUnlock(g_phPdtStubMutex);
    return CFG_OK;
}

void CFG_UnInitPdtCfg(void)
{
    for (CFG_PDT_REG pfnUnReg : {g_pfnCfgVnfCallbackUnReg, g_pfnCfgpdtCallbackUnReg})
        if (pfnUnReg)
            pfnUnReg();
    g_bCfgPdtHandle = 0;
    if (g_phPdtStubMutex)
        KEL_MutexDestroy(&g_phPdtStubMutex);
}

void CFG_InitQebCfg(uint32_t uiCid)
{
    Load(PRODUCT, uiCid);
}

void CFG_InitVnfCfg(uint32_t uiCid)
{
    const uint32_t uiLsMode = EnvValue(PLT_ENV_LS_MODE);
    if (QEB_IsNps || uiLsMode)
        Load(NETWORK_FUNCTION, uiCid);
    else
        LogLoading(uiCid, "[CFGPDT]do not load cfg pdt-f, vnf:%d, lsmode:%u", 0, uiLsMode);
}

uint32_t CFG_Construct_HOOK(uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_InitPdtCfg(uiCid), "InitPdtCfg"); // the component runs without the product, too
    return Ask(g_pfnCfgpdtConstructStage1, CFG_OK, uiPid, uiCid, pstLocal);
}

void CFG_Destruct_HOOK(CFG_LOCAL_DATA *pstLocal)
{
    if (g_pfnCfgpdtDestruct)
        g_pfnCfgpdtDestruct(pstLocal);
    CFG_UnInitPdtCfg();
}

uint32_t CFG_IsSaveNeedReportAlarm_HOOK(uint32_t uiSaveRet, uint32_t *puiAlarm)
{
    return Ask(g_pfnCfgpdtIsSaveNeedReportAlarm, CFG_ERR_PARA_NULLPTR, uiSaveRet, puiAlarm);
}

uint32_t CFG_RestoreDataOnAppDbReadyNtf_HOOK(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtRestoreDataOnAppDbReadyNtf, CFG_OK, uiDbId, pstLocal);
}

uint32_t CFG_DRM_Install_HOOK(uint32_t uiKind, uint32_t uiStage, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtDrmInstall, CFG_OK, uiKind, uiStage, pstLocal);
}

const CFG_BAK_EVT_ROW *CFG_GetBakEventFuncTbl_HOOK(uint16_t usEvent, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtGetBakEventFuncTbl, nullptr, usEvent, pstLocal);
}

const CFG_BAK_TYPE_ROW *CFG_GetBakTypeFuncTbl_HOOK(uint16_t usType, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtGetBakTypeFuncTbl, nullptr, usType, pstLocal);
}

uint32_t CFG_AppdbReadyNotifyFin_HOOK(CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtAppdbReadyNotifyFin, CFG_OK, pstLocal);
}

uint32_t CFG_MsgLongTimeProcTimeout_HOOK(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtMsgLongTimeProcTimeout, CFG_OK, pstPara, pstLocal);
}

void CFG_GetRestoreInfoByClassId_HOOK(uint32_t uiClassId, uint32_t *puiLen, CFG_CLASS_RESTORE *ppfnRestore)
{
    if (ppfnRestore)
        *ppfnRestore = nullptr;
    if (g_pfnCfgpdtGetRestoreInfoByClassId)
        g_pfnCfgpdtGetRestoreInfoByClassId(uiClassId, puiLen, ppfnRestore);
}

uint32_t CFG_DbmsDataReadyOverOnDbmsDataReadyWait_HOOK(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtDbmsDataReadyOverOnDbmsDataReadyWait, CFG_OK, pvArg, puiSwitch, pstLocal);
}

uint32_t CFG_AutoExecOverOnSwitchAutoExecWait_HOOK(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtAutoExecOverOnSwitchAutoExecWait, CFG_OK, pvArg, puiSwitch, pstLocal);
}

uint32_t CFG_FinishFirstBuildrunOnFirstBuildrunWait_HOOK(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtFinishFirstBuildrunOnFirstBuildrunWait, CFG_OK, pvArg, puiSwitch, pstLocal);
}

uint32_t CFG_AppInnerRspMsgProc_HOOK(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtAppInnerRspMsgPro, CFG_OK, pstMsg, pstLocal);
}

CFG_MSG_HANDLER CFG_GetMsgQueryHandlerByClassId_HOOK(uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtGetMsgQueryHandlerByClassId, nullptr, uiClassId, pstLocal);
}

CFG_ACTION_HANDLER CFG_GetMsgActionHandlerByClassId_HOOK(uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtGetMsgActionHandlerByClassId, nullptr, uiClassId, pstLocal);
}

uint32_t CFG_DispatchAtom_HOOK(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                               uint16_t usAtomSeq)
{
    uint32_t uiRet = Ask(g_pfnCfgpdtDispatchAtom, CFG_ERR_PARA_INVALID, pstReq, pstAtom, pstLocal, pstRsp, usAtomSeq);
    if (uiRet != CFG_ERR_PARA_INVALID)
        return uiRet;
    uint16_t usOpCode = 0;
    uiRet = CMF_GetAtomOpCode(pstAtom, &usOpCode);
    if (uiRet)
        return Fail(uiRet, "GetAtomOpCode");
    return CMF_AddOpInfoArea(pstRsp, 0, 0, usAtomSeq);
}

CFG_TIMEOUT_HANDLER CFG_GetTimeOutHandlerExt_HOOK(uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtGetTimeOutHandlerExt, nullptr, uiEvt, pstLocal);
}

CFG_TIMEOUT_FREE CFG_GetTimeOutFreeHandleExt_Hook(uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtGetTimeOutFreeHandleExt, nullptr, uiEvt, pstLocal);
}

uint32_t CFG_CheckCanDoSave_HOOK(CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtCheckCanDoSave, 1, pstLocal);
}

uint32_t CFG_BatchBackup_HOOK(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtBatchBackup, CFG_OK, pstTrans, pvHandle, pstLocal);
}

uint32_t CFG_Baktype_RestoreRdb_HOOK(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtBakRestoreRdb, CFG_OK, uiLen, pvData, pstLocal);
}

uint32_t CFG_RestoreVRDBPreProc_HOOK(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtRestoreVRDBPreProc, CFG_OK, uiLrID, uiVrID, pstLocal);
}

uint32_t CFG_RestoreVRDBBegin_HOOK(uint32_t uiLrID, uint32_t uiVrID, CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtRestoreVRDBBegin, CFG_OK, uiLrID, uiVrID, pstCtx, pstLocal);
}

uint32_t CFG_IsRestoreFromConfigPoint_HOOK(CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtIsRestoreFromConfigPoint, 1, pstLocal);
}

uint32_t CFG_AfterPromptPrimary_HOOK(CFG_LOCAL_DATA *pstLocal)
{
    return Ask(g_pfnCfgpdtProcAfterPromptPrimary, CFG_OK, pstLocal);
}

uint32_t CFG_GetMaxSessionNum(uint16_t *pusNum, CFG_LOCAL_DATA *pstLocal)
{
    if (!pusNum || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetMaxSessionNum");
    *pusNum = static_cast<uint16_t>(pstLocal->MaxUserSsnNum);
    return CFG_OK;
}
