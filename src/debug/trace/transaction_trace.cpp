#include "debug/trace/transaction_trace.h"

#include "backup/standby/standby.h"
#include "debug/log_id.h"
#include "debug/trace_record.h"
#include "frame/message/message.h"
#include "frame/queue/app_context.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t PROGRESS = 0; // kind of an update: else the end
constexpr const char *APPDB_REQ_NAMES[] = {"Rsp2SSP", "NoRsp2SSP", "Insert2Queue", "Handle2ADM"};
constexpr uint32_t OS_NODE_OFFSET = 52;
constexpr uint32_t NO_RESULT_YET = 0xFFFFFFFF;

uint32_t NoData(const char *szItem, std::source_location at = std::source_location::current())
{
    return Fail(CFG_ERR_PARA_NULLPTR, szItem, at);
}

} // namespace

// ---- Backups to the standby

uint32_t CFG_DBG_InsertBakTransRec(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    if (!pvData)
        return NoData("BakTransRec");
    auto stRec = *static_cast<const CFG_BAK_TRANS_TRACE *>(pvData);
    stRec.BakStartTime = Now();
    return StoreRecord(uiType, stRec);
}

uint32_t CFG_DBG_UpdateBakTransRec(uint32_t uiType, void *pvData, uintptr_t uKind, uintptr_t)
{
    if (!pvData)
        return NoData("BakTransRec");
    const auto &stNew = *static_cast<const CFG_BAK_TRANS_TRACE *>(pvData);
    auto *pstRec = FindNewest<CFG_BAK_TRANS_TRACE>(
        uiType, [&](const CFG_BAK_TRANS_TRACE &stRec) { return stRec.TransId == stNew.TransId; });
    if (!pstRec)
        return CFG_OK;
    if (uKind == PROGRESS) {
        pstRec->SeqNo = stNew.SeqNo;
        pstRec->CurBakType = stNew.CurBakType;
        pstRec->FlowCtrlCount = stNew.FlowCtrlCount;
        pstRec->LastBakState = stNew.LastBakState;
        pstRec->TimerCount = stNew.TimerCount;
    } else {
        pstRec->BakEndTime = Now();
        pstRec->BakRet = stNew.BakRet;
        pstRec->HaPolicy = stNew.HaPolicy;
        pstRec->MsgSendRet = stNew.MsgSendRet;
    }
    return CFG_OK;
}

uint32_t CFG_DBG_DeleteOneBakTransRec(uint32_t, void *, uintptr_t, uintptr_t)
{
    CFG_DEBUG("CMF ORG returnOK()");
    return CFG_OK;
}

uint32_t CFG_DBG_FormatAllBakTransRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(
        output, TRACE_BANNER, "The cfg backup event information: \r\n",
        "CompHaRole  TransId     DestPid      BakEvt  SeqNo      CurBakType   FlowCtrlCount  LastBakState TimerCount  "
        "BakRet     HaPolicy  MsgSendRet  BakStartTime                       BakEndTime\r\n",
        [&] {
            OldestFirst<const CFG_BAK_TRANS_TRACE>(uiType, [&](const CFG_BAK_TRANS_TRACE &stRec) {
                output.Line("%-4u        0x%08x  0x%08x   %-4u    0x%08x %-4u         %-4u           %-4u         "
                            "%-4u        0x%08x %-4u      0x%08x  %s%s",
                            stRec.CompHaRole, stRec.TransId, stRec.DestPid, stRec.BakEvt, stRec.SeqNo, stRec.CurBakType,
                            stRec.FlowCtrlCount, stRec.LastBakState, stRec.TimerCount, stRec.BakRet, stRec.HaPolicy,
                            stRec.MsgSendRet, TimeColumn(stRec.BakStartTime).szText,
                            TimeColumn(stRec.BakEndTime).szText);
                output.Line("\r\n");
            });
        });
}

// ---- Messages that the standby has missed

uint32_t CFG_DBG_InsertCfgBakMsgLostRec(uint32_t uiType, void *pvData, uintptr_t uExpected, uintptr_t uTimeout)
{
    if (!pvData)
        return NoData("BakMsgLost");
    const auto &stReq = *static_cast<const CFG_BAK_REQ_INFO *>(pvData);
    CFG_BAK_MSG_LOST_TRACE stRec{};
    stRec.ProcTime = Now();
    stRec.TransNo = stReq.uiTransId;
    stRec.SeqNo = stReq.uiSeqNo;
    stRec.SeqNo2Rcv = static_cast<uint32_t>(uExpected);
    stRec.TimeoutLen = static_cast<uint32_t>(uTimeout);
    stRec.Event = stReq.usBakEvtType;
    stRec.BakType = stReq.usBakType;
    stRec.EndFlag = stReq.usTransFlag;
    return StoreRecord(uiType, stRec);
}

uint32_t CFG_DBG_FormatCfgBakMsgLostRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *,
                                        const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(output, TRACE_BANNER_WIDE, "The backup trans msg lost trace from cfg : \r\n",
                     "TransNo       ProcTime                           Event    BakType    EndFlag     SeqNo    "
                     "SeqNo2Rcv      TimeoutLen\r\n",
                     [&] {
                         OldestFirst<const CFG_BAK_MSG_LOST_TRACE>(uiType, [&](const CFG_BAK_MSG_LOST_TRACE &stRec) {
                             output.Line("0x%08x    %s0x%04u    0x%04u    0x%04u    0x%08x    0x%08x    0x%08x    ",
                                         stRec.TransNo, TimeColumn(stRec.ProcTime).szText, stRec.Event, stRec.BakType,
                                         stRec.EndFlag, stRec.SeqNo, stRec.SeqNo2Rcv, stRec.TimeoutLen);
                             output.Line("\r\n");
                         });
                     });
}

// ---- Application transactions

uint32_t CFG_DBG_InsertAppTransRec(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    if (!pvData)
        return NoData("AppTransRec");
    const auto &stCtx = *static_cast<const CFG_APP_TRANS_CTX *>(pvData);
    return StoreRecord(uiType, CFG_APP_TRANS_TRACE{.AppTransId = stCtx.uiAppTransId,
                                                   .SsnId = stCtx.usAppSessionId,
                                                   .AppTransType = stCtx.usAppTransType,
                                                   .OrgMsgTransId = stCtx.uiOrgMsgTransId,
                                                   .ResultCode = CFG_DBG_NO_RESULT,
                                                   .StartTime = Now()});
}

uint32_t CFG_DBG_UpdateAppTransRec(uint32_t uiType, void *pvData, uintptr_t uResult, uintptr_t)
{
    if (!pvData)
        return NoData("AppTransRec");
    const uint32_t uiAppTransId = static_cast<const CFG_APP_TRANS_CTX *>(pvData)->uiAppTransId;
    if (auto *pstRec = FindNewest<CFG_APP_TRANS_TRACE>(
            uiType, [&](const CFG_APP_TRANS_TRACE &stRec) { return stRec.AppTransId == uiAppTransId; })) {
        pstRec->EndTime = Now();
        pstRec->ResultCode = static_cast<uint32_t>(uResult);
    }
    return CFG_OK;
}

uint32_t CFG_DBG_FormatAppTransRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (!output) {
        Note("AppTransOutput");
        return CFG_OK;
    }
    return ShowTrace(
        output, TRACE_BANNER,
        "The application transaction information in CFG process: \r\n"
        "AppTransType information: 1 QVOPTEXEC, 2 ROLLBACK \r\n",
        "AppTransId  SsnId       AppTransType  OrgMsgTransId  ResultCode  StartTime                        "
        "  EndTime\r\n",
        [&] {
            NewestFirst<const CFG_APP_TRANS_TRACE>(uiType, [&](const CFG_APP_TRANS_TRACE &stRec) {
                output.Line("0x%08x  0x%08x  0x%08x    0x%08x     0x%08x  %s%s\r\n", stRec.AppTransId, stRec.SsnId,
                            stRec.AppTransType, stRec.OrgMsgTransId, stRec.ResultCode,
                            TimeColumn(stRec.StartTime).szText, TimeColumn(stRec.EndTime).szText);
            });
        });
}

// ---- Their steps

uint32_t CFG_DBG_InsertSubTransRec(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    if (!pvData)
        return NoData("SubTransRec");
    const auto &stCtx = *static_cast<const CFG_SUB_TRANS_CTX *>(pvData);
    return StoreRecord(uiType, CFG_SUB_TRANS_TRACE{.SubTransId = stCtx.uiSubTransNo,
                                                   .SsnId = stCtx.usAppSessionId,
                                                   .SubTransType = stCtx.usSubTransType,
                                                   .TimeoutLen = stCtx.uiTimeoutLen,
                                                   .ResultCode = CFG_DBG_NO_RESULT,
                                                   .StartTime = Now(),
                                                   .AppTransId = stCtx.uiAppTransId});
}

uint32_t CFG_DBG_UpdateSubTransRec(uint32_t uiType, void *pvData, uintptr_t uKind, uintptr_t uResult)
{
    constexpr uintptr_t SIGN_OF_LIFE = 0, END = 1;
    if (!pvData)
        return NoData("SubTransRec");
    const uint32_t uiSubTransNo = static_cast<const CFG_SUB_TRANS_CTX *>(pvData)->uiSubTransNo;
    auto *pstRec = FindNewest<CFG_SUB_TRANS_TRACE>(
        uiType, [&](const CFG_SUB_TRANS_TRACE &stRec) { return stRec.SubTransId == uiSubTransNo; });
    if (pstRec && uKind == SIGN_OF_LIFE) {
        pstRec->MidRspTime = Now();
    } else if (pstRec && uKind == END) {
        pstRec->EndTime = Now();
        pstRec->ResultCode = static_cast<uint32_t>(uResult);
    }
    return CFG_OK;
}

uint32_t CFG_DBG_FormatSubTransRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (!output) {
        Note("SubTransOutput");
        return CFG_OK;
    }
    return ShowTrace(
        output, TRACE_BANNER,
        "The sub application transaction information in CFG process: \r\n"
        "SubTransType information: 1 QVOPEXEC, 2 SAVE, 3 AUTOSAVE, 4 SENDCLICMD, 5 TRANSFILE, 6 SETSTARTUP, 7 "
        "ROLLBACK_FIR\r\n",
        "AppTransId  SubTransId  SsnId       SubTransType  TimeoutLen  ResultCode  StartTime                          "
        "MidRspTime                         EndTime\r\n",
        [&] {
            NewestFirst<const CFG_SUB_TRANS_TRACE>(uiType, [&](const CFG_SUB_TRANS_TRACE &stRec) {
                output.Line("0x%08x  0x%08x  0x%08x  0x%08x    %6ums    0x%08x  %s%s%s\r\n", stRec.AppTransId,
                            stRec.SubTransId, stRec.SsnId, stRec.SubTransType, stRec.TimeoutLen, stRec.ResultCode,
                            TimeColumn(stRec.StartTime).szText, TimeColumn(stRec.MidRspTime).szText,
                            TimeColumn(stRec.EndTime).szText);
            });
        });
}

// ---- Applications that ask for their configuration

uint32_t CFG_DBG_InsertCfgAppdbReqRec(uint32_t uiType, void *pvData, uintptr_t uProc, uintptr_t uResult)
{
    const auto *pstReq = static_cast<const DMS_MSG *>(pvData);
    if (!pstReq)
        return NoData("AppdbReqRec");
    const CFG_APPDB_REQ_TRACE stRec{MsgTransNo(pstReq), CFG_CommMsgSendIdGet(pstReq), Now(),
                                    static_cast<uint32_t>(uProc), static_cast<uint32_t>(uResult)};
    SSP_STLogToFile(CFG_START_LOG, "[CMF]TransID 0x%x Pid 0x%x Type %u\r\n", stRec.TransNo, stRec.SendPid,
                    stRec.ProcType);
    return StoreRecord(uiType, stRec);
}

uint32_t CFG_DBG_FormatCfgAppdbReqRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(output, TRACE_BANNER_WIDE, "The request app-config-data trace from cfg : \r\n",
                     "TransNo       SendPid       ProcTime                           Result        ProcType\r\n", [&] {
                         OldestFirst<const CFG_APPDB_REQ_TRACE>(uiType, [&](const CFG_APPDB_REQ_TRACE &stRec) {
                             output.Line("0x%08x    0x%08x    %s0x%08x    ", stRec.TransNo, stRec.SendPid,
                                         TimeColumn(stRec.ProcTime).szText, stRec.Result);
                             if (stRec.ProcType >= 1 && stRec.ProcType <= std::size(APPDB_REQ_NAMES))
                                 output.Line("%s", APPDB_REQ_NAMES[stRec.ProcType - 1]);
                             output.Line("\r\n");
                         });
                     });
}

// ---- Requests for configuration files

uint32_t CFG_DBG_InsertCfgLvcReq(uint32_t uiType, void *pvData, uintptr_t uHasResult, uintptr_t uResult)
{
    const auto *pstReq = static_cast<const DMS_MSG *>(pvData);
    if (!pstReq)
        return NoData("LvcReqRec");
    CFG_CFG_FILE_REQ_TRACE stRec{};
    stRec.TransNo = MsgTransNo(pstReq);
    if (CFG_CommMsgLenGet(pstReq) >= OS_NODE_OFFSET + sizeof(stRec.OsNodeID))
        memcpy(&stRec.OsNodeID, reinterpret_cast<const uint8_t *>(pstReq) + OS_NODE_OFFSET, sizeof(stRec.OsNodeID));
    stRec.SendPid = CFG_CommMsgSendIdGet(pstReq);
    stRec.ProcTime = Now();
    stRec.Result = uHasResult ? static_cast<uint32_t>(uResult) : NO_RESULT_YET;
    return StoreRecord(uiType, stRec);
}

uint32_t CFG_DBG_UpdateCfgLvcReq(uint32_t uiType, void *pvData, uintptr_t uKind, uintptr_t)
{
    constexpr uintptr_t DISCARDED = 0, ANSWERED = 1, REUSED = 2;
    if (!pvData)
        return NoData("LvcReqRec");
    const auto &stKey = *static_cast<const CFG_CFG_FILE_REQ_KEY *>(pvData);
    auto *pstRec = FindNewest<CFG_CFG_FILE_REQ_TRACE>(uiType, [&](const CFG_CFG_FILE_REQ_TRACE &stRec) {
        return stRec.TransNo == stKey.uiTransNo && stRec.SendPid == stKey.uiSendPid;
    });
    if (!pstRec)
        return CFG_OK;
    if (uKind == DISCARDED) {
        ++pstRec->Discard;
    } else if (uKind == ANSWERED) {
        pstRec->RspTime = Now();
        pstRec->Result = stKey.uiResult;
    } else if (uKind == REUSED) {
        ++pstRec->Reuse;
    }
    return CFG_OK;
}

uint32_t CFG_DBG_FormatCfgLvcReq(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(
        output, TRACE_BANNER_WIDE, "The request locverify trace from cfg : \r\n",
        "OsNodeID      SendPid       ProcTime                           RspTime                            "
        "Discard       Reuse         Result\r\n",
        [&] {
            OldestFirst<const CFG_CFG_FILE_REQ_TRACE>(uiType, [&](const CFG_CFG_FILE_REQ_TRACE &stRec) {
                output.Line("0x%08x    0x%08x    %s%s0x%08x    0x%08x    0x%08x    ", stRec.OsNodeID, stRec.SendPid,
                            TimeColumn(stRec.ProcTime).szText, TimeColumn(stRec.RspTime).szText, stRec.Discard,
                            stRec.Reuse, stRec.Result);
                output.Line("\r\n");
            });
        });
}

// ---- Resets of virtual systems

uint32_t CFG_DBG_InsertVsResetRec(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    if (!pvData)
        return NoData("VsResetRec");
    return StoreRecord(uiType, CFG_VS_RESET_TRACE{.VsID = *static_cast<const uint32_t *>(pvData),
                                                  .Result = CFG_DBG_NO_RESULT,
                                                  .StartTime = Now()});
}

uint32_t CFG_DBG_UpdateVsResetRec(uint32_t uiType, void *pvData, uintptr_t uStep, uintptr_t uValue)
{
    const auto uiStep = static_cast<uint32_t>(uStep), uiValue = static_cast<uint32_t>(uValue);
    CFG_DEBUG("resetvs update type %d value %d", uiStep, uiValue);
    if (!pvData)
        return NoData("VsResetRec");
    void *pvCursor = nullptr;
    if (!CMF_DebugInfoLast(uiType, &pvCursor))
        return Fail(CFG_ERR_PARA_INVALID, "NoVsResetRec");
    const uint32_t uiVrID = *static_cast<const uint32_t *>(pvData);
    auto *pstRec =
        FindNewest<CFG_VS_RESET_TRACE>(uiType, [&](const CFG_VS_RESET_TRACE &stRec) { return stRec.VsID == uiVrID; });
    if (!pstRec)
        return CFG_OK;
    switch (uiStep) {
    case CFG_VS_RESET_STEP_RESULT:
        pstRec->Result = uiValue;
        break;
    case CFG_VS_RESET_STEP_MODE:
        pstRec->Mode = uiValue;
        break;
    case CFG_VS_RESET_STEP_DIFF:
        pstRec->DiffTime = Now();
        break;
    case CFG_VS_RESET_STEP_STOP:
        pstRec->StopTime = Now();
        break;
    case CFG_VS_RESET_STEP_RESTORE:
        pstRec->RestoreTime = Now();
        break;
    case CFG_VS_RESET_STEP_RUNNING:
        pstRec->RunningTime = Now();
        break;
    default:
        CFG_DEBUG("unsupport update type %d", uiStep);
    }
    return CFG_OK;
}

uint32_t CFG_DBG_FormatVsResetRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(
        output, TRACE_BANNER, "",
        "VsID      Mode      Result    StartTime                          DiffTime                         "
        "  StopTime                           RestoreTime                        RunningTime\r\n",
        [&] {
            NewestFirst<const CFG_VS_RESET_TRACE>(uiType, [&](const CFG_VS_RESET_TRACE &stRec) {
                output.Line("%-8d  %-8d  %-8x  %s%s%s%s%s\r\n", stRec.VsID, stRec.Mode, stRec.Result,
                            TimeColumn(stRec.StartTime).szText, TimeColumn(stRec.DiffTime).szText,
                            TimeColumn(stRec.StopTime).szText, TimeColumn(stRec.RestoreTime).szText,
                            TimeColumn(stRec.RunningTime).szText);
            });
        });
}
