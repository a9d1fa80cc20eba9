// Two tables name everything that the platform's debug library keeps or shows for the component.
#include "debug/registration.h"

#include "commit/trial/testrun.h"
#include "debug/display/database_display.h"
#include "debug/display/diagnosis_display.h"
#include "debug/display/dump.h"
#include "debug/model_tracking.h"
#include "debug/system_box.h"
#include "debug/trace/edit_error_trace.h"
#include "debug/trace/inner_config_trace.h"
#include "debug/trace/operation_store.h"
#include "debug/trace/performance_trace.h"
#include "debug/trace/save_trace.h"
#include "debug/trace/template_trace.h"
#include "debug/trace/transaction_trace.h"
#include "debug/trace/verification_trace.h"
#include "debug/type_clear.h"
#include "file/startup/integrity.h"
#include "file/startup/startup_info.h"
#include "frame/entry/session_machine.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "platform/log/symbol.h"
#include "session/lock/lock_trace.h"

namespace
{

// The other types stay, for the next component of this process.
constexpr uint32_t UNREGISTERED[] = {7,  11, 127, 18, 19, 20, 21, 27, 45, 47,  50,  51,  54,  56,  62,  65, 66, 67,
                                     75, 76, 77,  88, 89, 90, 93, 94, 95, 114, 137, 138, 140, 141, 142, 29, 152};

constexpr CFG_NAME_VALUE LOCK_EVENTS[] = {
    {"LOCK_EVT_SAVE", CFG_ERR_IS_SAVE},
    {"LOCK_EVT_COMMIT", CFG_ERR_IS_COMMIT},
    {"LOCK_EVT_USER_LOCK", CFG_ERR_IS_USER_LOCK},
    {"LOCK_EVT_GET_APPCONFIGDATA", CFG_ERR_IS_GET_APPCONFIGDATA},
    {"LOCK_EVT_GET_APPDATA", CFG_ERR_IS_REQUEST_APPDATA},
    {"LOCK_EVT_INNER_CONFIG", CFG_ERR_IS_INNER_CONFIG},
    {"LOCK_EVT_VR_SYN_CONFIG", CFG_ERR_IS_SYN_CONFIG},
    {"LOCK_EVT_BATCH_BAK", CFG_ERR_IS_BATCH_BAK_LOCK},
    {"LOCK_EVT_PROMPT_PRIMARY", CFG_ERR_PRO_PRI_LOCK},
    {"LOCK_EVT_FULL_SYN", CFG_ERR_IS_FULL_SYNC},
    {"LOCK_EVT_LOCCFGVERI", CFG_ERR_IS_LOCCFGVERI},
    {"LOCK_EVT_VS_RESTORE", CFG_ERR_IS_VS_RESTORE},
};

// The databases under their names; one that does not exist has none.
struct Database {
    const char *szName;
    uint32_t (*pfnId)(uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
};
constexpr Database DATABASES[] = {
    {"RUNNING-CONFIG-DATA",
     [](uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal) {
         return CFG_GetRDBID(OwnLogicalSystem(), EnvValue(PLT_ENV_VIRTUAL_SYSTEM), puiDbId, pstLocal);
     }},
    {"DEP-CONFIG-DATA", CFG_GetDepositoryDBID},
    {"MASTER", CFG_GetMasterDBID},
    {"CFG-CONFIG-DATA",
     [](uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal) { return CFG_GetCfgDBID(pstLocal->uiLrID, puiDbId, pstLocal); }},
    {"PAF-DATA", CFG_GetSpecDBId},
};

uint32_t Register(const CFG_DEBUG_TYPE_REG_ROW *pstRow, size_t ulNum)
{
    for (size_t n = 0; n < ulNum; ++n)
        if (uint32_t uiRet = CMF_RegisteDebugInfo(&pstRow[n]))
            return Fail(uiRet, "RegisteDebugInfo");
    return CFG_OK;
}

} // namespace

// Displays and actions have one record at most, since they keep none.
const CFG_DEBUG_TYPE_REG_ROW g_astCfgDebugTypeRegTbl[28] = {
    {.uiType = CFG_DBG_TYPE_EDIT_ERROR,
     .uiMaxNum = 800,
     .pfnInsert = CFG_DBG_InsertOneEditConfigErrRec,
     .pfnFormat = CFG_DBG_FormatAllEditConfigErrRec},
    {.uiType = CFG_DBG_TYPE_INNER_CONFIG,
     .uiMaxNum = 1000,
     .pfnInsert = CFG_DBG_InsertInnerConfigRec,
     .pfnUpdate = CFG_DBG_UpdateInnerConfigRec,
     .pfnFormat = CFG_DBG_FormatAllInnerConfigRec},
    {.uiType = CFG_DBG_TYPE_INNER_CONFIG_ILLEGAL,
     .uiMaxNum = 1000,
     .pfnInsert = CFG_DBG_InsertInnerConfigIllegalRec,
     .pfnFormat = CFG_DBG_FormatAllInnerConfigIllegalRec},
    {.uiType = CFG_DBG_TYPE_INNER_CONFIG_STAT,
     .uiMaxNum = 100,
     .pfnInsert = CFG_DBG_InsertInnerConfigStat,
     .pfnFormat = CFG_DBG_FormatAllInnerConfigStat},
    {.uiType = CFG_DBG_TYPE_SUBSCRIPTION, .uiMaxNum = 500},
    {.uiType = 19, .uiMaxNum = 100},
    {.uiType = CFG_DBG_TYPE_USER_OPERATION,
     .uiMaxNum = 200,
     .pfnInsert = CFG_DBG_InsertOperateRec,
     .pfnUpdate = CFG_DBG_UpdateOperateRec,
     .pfnFormat = CFG_DBG_FormatAllOperateRec,
     .pfnFreeOne = CFG_DBG_FreeOneOperateRec,
     .pfnDeleteOne = CFG_DBG_DeleteOneOperateRec,
     .pfnCompare = CFG_DBG_CompareUserOperateRec},
    {.uiType = CFG_DBG_TYPE_SESSION_OPERATION,
     .uiMaxNum = 300,
     .pfnInsert = CFG_DBG_InsertUserOperateRec,
     .pfnUpdate = CFG_DBG_UpdateUserOperateRec,
     .pfnFormat = CFG_DBG_FormatAllUserOperateRec,
     .pfnFreeOne = CFG_DBG_FreeOneUserOperateRec,
     .pfnDeleteOne = CFG_DBG_DeleteOneUserOperateRec,
     .pfnCompare = CFG_DBG_CompareUserOperateRec},
    {.uiType = CFG_DBG_TYPE_LOCAL_DATA, .uiMaxNum = 1, .pfnFormat = CFG_DBG_FormatCfgLocalData},
    {.uiType = 68, .uiMaxNum = 1, .pfnFormat = CFG_DBG_FormatDBDiffPoints},
    {.uiType = CFG_DBG_TYPE_DEPOSITORY, .uiMaxNum = 1, .pfnFormat = CFG_DBG_FormatDepository},
    {.uiType = CFG_DBG_TYPE_BAK_TRANS,
     .uiMaxNum = 2000,
     .pfnInsert = CFG_DBG_InsertBakTransRec,
     .pfnUpdate = CFG_DBG_UpdateBakTransRec,
     .pfnFormat = CFG_DBG_FormatAllBakTransRec,
     .pfnDeleteOne = CFG_DBG_DeleteOneBakTransRec},
    {.uiType = CFG_DBGTYPE_LOCK,
     .uiMaxNum = 500,
     .pfnInsert = CFG_DBG_InsertLockRec,
     .pfnUpdate = CFG_DBG_UpdateLockRec,
     .pfnFormat = CFG_DBG_FormatLockRec},
    {.uiType = CFG_DBG_TYPE_APP_TRANS,
     .uiMaxNum = 500,
     .pfnInsert = CFG_DBG_InsertAppTransRec,
     .pfnUpdate = CFG_DBG_UpdateAppTransRec,
     .pfnFormat = CFG_DBG_FormatAppTransRec},
    {.uiType = CFG_DBG_TYPE_SUB_TRANS,
     .uiMaxNum = 100,
     .pfnInsert = CFG_DBG_InsertSubTransRec,
     .pfnUpdate = CFG_DBG_UpdateSubTransRec,
     .pfnFormat = CFG_DBG_FormatSubTransRec},
    {.uiType = 54, .uiMaxNum = 100},
    {.uiType = CFG_DBG_TYPE_COMP_FSM,
     .uiMaxNum = 50,
     .pfnInsert = CFG_DBG_InsertCompFsmRec,
     .pfnFormat = CFG_DBG_FormatCompFsmRec},
    {.uiType = CFG_DBGTYPE_TESTRUN,
     .uiMaxNum = 50,
     .pfnInsert = CFG_DBG_InsertTestrunRec,
     .pfnFormat = CFG_DBG_FormatAllTestrunRec},
    {.uiType = CFG_DBG_TYPE_APPDB_CHECK,
     .uiMaxNum = 1000,
     .pfnInsert = CFG_DBG_InsertAppdbRdbVeriLog,
     .pfnFormat = CFG_DBG_FormatAppdbRdbVeriLog},
    {.uiType = CFG_DBG_TYPE_CKP_MNG,
     .uiMaxNum = 100,
     .pfnInsert = CFG_DBG_InsertCkpMngInfoRec,
     .pfnFormat = CFG_DBG_FormatAllCkpMngInfoRec},
    {.uiType = CFG_DBG_TYPE_AUTO_SAVE,
     .uiMaxNum = 30,
     .pfnInsert = CFG_DBG_InsertAutoSaveInfoRec,
     .pfnUpdate = CFG_DBG_UpdateAutoSaveInfoRec,
     .pfnFormat = CFG_DBG_FormatAutoSaveInfoRec},
    {.uiType = 84,
     .uiMaxNum = 1,
     .pfnFormat = CFG_DBG_FormatClearDebugInfomation,
     .pfnDeleteOne = CFG_DBG_ClearDebugInfomation},
    {.uiType = 85, .uiMaxNum = 1, .pfnFormat = CFG_DBG_ClearSwitchState},
    {.uiType = 93, .uiMaxNum = 1, .pfnFormat = CFG_DBG_FormatCfgDbgData},
    {.uiType = 94, .uiMaxNum = 1, .pfnFormat = CFG_DBG_FormatSopDbgData},
    {.uiType = 95, .uiMaxNum = 1, .pfnFormat = CFG_DBG_FormatCfgEditConfigData},
    {.uiType = CFG_DBG_TYPE_SAVE,
     .uiMaxNum = 200,
     .pfnInsert = CFG_DBG_InsertSaveInfoRec,
     .pfnFormat = CFG_DBG_FormatSaveInfoRec},
    {.uiType = CFG_DBG_TYPE_STARTUP_INFO,
     .uiMaxNum = 20,
     .pfnInsert = CFG_DBG_InsertStartupInfoRec,
     .pfnFormat = CFG_DBG_FormatStartupInfoRec},
};
const CFG_DEBUG_TYPE_REG_ROW g_astCfgDebugTypeRegTbl_1[20] = {
    {.uiType = CFG_DBG_TYPE_APPDB_REQ,
     .uiMaxNum = 800,
     .pfnInsert = CFG_DBG_InsertCfgAppdbReqRec,
     .pfnFormat = CFG_DBG_FormatCfgAppdbReqRec},
    {.uiType = CFG_DBG_TYPE_BAK_MSG_LOST,
     .uiMaxNum = 1000,
     .pfnInsert = CFG_DBG_InsertCfgBakMsgLostRec,
     .pfnFormat = CFG_DBG_FormatCfgBakMsgLostRec},
    {.uiType = 77, .uiMaxNum = 1, .pfnFormat = CFG_DBG_FormatCfgCommtInformation},
    {.uiType = 88, .uiMaxNum = 1, .pfnFormat = CFG_DBG_DisplayMimSwitchState},
    {.uiType = 89, .uiMaxNum = 1, .pfnFormat = CFG_DBG_FormatMimInfo},
    {.uiType = 90, .uiMaxNum = 1, .pfnFormat = CFG_DBG_FormatMimResult},
    {.uiType = CFG_DBG_TYPE_DB_OPERATION, .uiMaxNum = 500, .pfnFormat = CFG_DBG_FormatDbOperationRecord},
    {.uiType = CFG_DBG_TYPE_CANDIDATE_OPERATION, .uiMaxNum = 500},
    {.uiType = CFG_DBG_TYPE_CFG_FILE_REQ,
     .uiMaxNum = 800,
     .pfnInsert = CFG_DBG_InsertCfgLvcReq,
     .pfnUpdate = CFG_DBG_UpdateCfgLvcReq,
     .pfnFormat = CFG_DBG_FormatCfgLvcReq},
    {.uiType = CFG_DBG_TYPE_VS_RESET,
     .uiMaxNum = 5,
     .pfnInsert = CFG_DBG_InsertVsResetRec,
     .pfnUpdate = CFG_DBG_UpdateVsResetRec,
     .pfnFormat = CFG_DBG_FormatVsResetRec},
    {.uiType = 137, .uiMaxNum = 1, .pfnFormat = CFG_DBG_FormatHistorySystemBoxDetail},
    {.uiType = 138, .uiMaxNum = 1, .pfnFormat = CFG_DBG_FormatClearHistorySystemBoxDetail},
    {.uiType = CFG_DBG_TYPE_SLAVE_DIFF, .uiMaxNum = 1, .pfnFormat = CFG_DBG_FormatSlaveDiffDetail},
    {.uiType = CFG_DBG_TYPE_MSVERIFY,
     .uiMaxNum = 100,
     .pfnInsert = CFG_DBG_InsertMsVerifyFsmRec,
     .pfnFormat = CFG_DBG_FormatMsVerifyFsmRec},
    {.uiType = CFG_DBG_TYPE_TEMPLATE_OPERATION,
     .uiMaxNum = 5000,
     .pfnInsert = CFG_DBG_InsertCfgTmpltOperateRec,
     .pfnUpdate = CFG_DBG_UpdateCfgTmpltOperateRec,
     .pfnFormat = CFG_DBG_FormatAllCfgTmpltOperateRec,
     .pfnFreeOne = CFG_DBG_FreeOneCfgTmpltOperateRec,
     .pfnDeleteOne = CFG_DBG_DeleteOneCfgTmpltOperateRec,
     .pfnCompare = CFG_DBG_CompareCfgTmpltOperateRec},
    {.uiType = 145, .uiMaxNum = 1, .pfnFormat = CFG_DBG_ResetMimTrack},
    {.uiType = CFG_DBG_TYPE_STARTUP_MODE,
     .uiMaxNum = 50,
     .pfnInsert = CFG_DBG_InsertDBModeCheckRec,
     .pfnFormat = CFG_DBG_FormatDBModeCheckRec},
    {.uiType = 29, .uiMaxNum = 1, .pfnFormat = CFG_DBG_MirrorDebugInfo},
    {.uiType = 153, .uiMaxNum = 1, .pfnFormat = CFG_DBG_FormatPerformanceStartup},
    {.uiType = 158, .uiMaxNum = 50},
};

uint32_t CFG_DBG_RegisteDebugInfo(CFG_LOCAL_DATA *)
{
    CFG_DBG_InitMimTrackCB();
    if (uint32_t uiRet = Register(g_astCfgDebugTypeRegTbl, std::size(g_astCfgDebugTypeRegTbl)))
        return uiRet;
    if (uint32_t uiRet = Register(g_astCfgDebugTypeRegTbl_1, std::size(g_astCfgDebugTypeRegTbl_1)))
        return uiRet;
    CFG_DBG_RegisterPerfTrace();
    return CFG_OK;
}

void CFG_DBG_UnRegisteDebugInfo(CFG_LOCAL_DATA *)
{
    for (uint32_t uiType : UNREGISTERED)
        CMF_UnRegisteDebugInfo(uiType);
}

uint32_t CFG_SymbolRegist(uint32_t uiCid)
{
    for (const Database &stDatabase : DATABASES) {
        uint32_t uiDbId = CFG_DB_NONE;
        stDatabase.pfnId(&uiDbId, g_pstCfgThis);
        CMF_SymbolRegist(uiCid, "ENV", stDatabase.szName, uiDbId);
    }
    for (const CFG_NAME_VALUE &stEvent : LOCK_EVENTS)
        CMF_SymbolRegist(uiCid, "LOCK_EVENT", stEvent.szName, stEvent.uiValue);
    for (uint32_t n = 0; n < std::size(g_apszCfgMsgTransNameTbl); ++n)
        CMF_SymbolRegist(uiCid, "TRANS_TYPE", g_apszCfgMsgTransNameTbl[n], n);
    for (uint32_t n = 0; n < std::size(g_apszCfgSsnStateDesTbl); ++n)
        CMF_SymbolRegist(uiCid, "SSN_STATE", g_apszCfgSsnStateDesTbl[n], n);
    return CFG_OK;
}

void CFG_SymbolUnRegist(void)
{
    for (const Database &stDatabase : DATABASES)
        if (stDatabase.pfnId != CFG_GetSpecDBId) // it outlives the component, and so does its name
            CMF_SymbolUnRegist("ENV", stDatabase.szName);
    for (const char *szName : g_apszCfgMsgTransNameTbl)
        CMF_SymbolUnRegist("TRANS_TYPE", szName);
    for (const char *szName : g_apszCfgSsnStateDesTbl)
        CMF_SymbolUnRegist("SSN_STATE", szName);
}
