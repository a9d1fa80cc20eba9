#include "debug/trace/verification_trace.h"

#include "debug/name_table.h"
#include "debug/trace_record.h"
#include "frame/state/local_data.h"
#include "ha/verification/self_healing.h"
#include "ha/verification/verification.h"
#include "ha/verification/verification_database.h"

namespace
{

void PrintTables(const TraceOutput &output, const CFG_MSVERIFY_CB &stVerify)
{
    output.Head("Table ID         Table Name\r\n");
    for (uint32_t n = 0; n < stVerify.failTblNum; ++n) {
        const uint16_t usTblId = stVerify.pusFailTblId[n];
        CMF_DB_TBLINFO stInfo{};
        if (CFG_MsVerifyGetTblInfoByTblId(g_pstCfgThis, usTblId, stVerify.ucResultDbType, &stInfo))
            stInfo.acName[0] = '\0';
        output.Line("0x%08x       %.16s", usTblId, stInfo.acName);
        output.Line("\r\n");
    }
}

void PrintHealing(const TraceOutput &output, const CFG_MSVERIFY_CB &stVerify)
{
    output.Line("\r\n*******************************RECOVERYDB STATE*********************************\r\n");
    output.Head("sessionId   transcnt          state\r\n");
    output.Line("   %u           %u           %u         %s", stVerify.usHealSessionId, 1 - stVerify.uiRecoveryRetry,
                stVerify.enRecoveryStage, CFG_GetSlaveDiffStatusName(stVerify.enRecoveryStage));
}

} // namespace

const char *CFG_GetSlaveDiffStatusName(uint32_t uiStage)
{
    return NameOf(uiStage, g_astCfgSlaveDiffStatusName, "CFG_MS_BAKUPDB_STATUS_UNKNOWN");
}

const char *CFG_GetMsVerifyFsmStatusName(uint32_t uiState)
{
    return NameOf(uiState, g_astCfgMsVerifyFsmStatusName, "CFG_MSVERIFY_STATUS_UNKNOWN");
}

const char *CFG_GetMsVerifyFsmEvtName(uint32_t uiEvt)
{
    return NameOf(uiEvt, g_astCfgMsVerifyFsmEvtName, "CFG_MSVERIFY_EVT_UNKNOWN");
}

uint32_t CFG_DBG_InsertMsVerifyFsmRec(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    if (!pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "MsVerifyFsm");
    auto stRec = *static_cast<const CFG_MSVERIFY_TRACE *>(pvData);
    stRec.stTime = Now();
    return StoreRecord(uiType, stRec);
}

uint32_t CFG_DBG_FormatMsVerifyFsmRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(
        output, TRACE_BANNER, "The cfg fsm information: \r\n",
        "RunTime                            CurState                                    Event              "
        "                            ActionRslt NewState\r\n",
        [&] {
            OldestFirst<const CFG_MSVERIFY_TRACE>(uiType, [&](const CFG_MSVERIFY_TRACE &stRec) {
                output.Line("%s%-42s  %-45s  0x%08x %-36s", TimeColumn(stRec.stTime).szText,
                            CFG_GetMsVerifyFsmStatusName(stRec.uiState), CFG_GetMsVerifyFsmEvtName(stRec.uiEvent),
                            stRec.uiResult, CFG_GetMsVerifyFsmStatusName(stRec.uiNewState));
                output.Line("\r\n");
            });
        });
}

uint32_t CFG_DBG_FormatSlaveDiffDetail(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (!g_pstCfgThis)
        return Fail(CFG_ERR_PARA_NULLPTR, "SlaveDiff");
    const CFG_MSVERIFY_CB *pstVerify = g_pstCfgThis->pstMsVerify;
    if (!output || !pstVerify)
        return CFG_ERR_BASE;
    output.Line(TRACE_BANNER.szBegin);
    output.Line("The master and slave data difference : \r\n");
    output.Line("\r\n*********************DIFF TABLE**********************\r\n");
    if (pstVerify->pusFailTblId) {
        PrintTables(output, *pstVerify);
        PrintHealing(output, *pstVerify);
    }
    output.Line(TRACE_BANNER.szEnd);
    return CFG_OK;
}
