/*
 * Follows inner configuration requests from arrival to answer. An arriving request gets one record
 * for each atom that carries configuration, and later steps find these records by transaction and
 * session number and stamp their times. The last step fills in the result and hands the record to
 * the statistics, the mass log, the brief and the diagnostic logs. An update changes existing
 * records and creates none, so the insertion has to come first. Classes that a sender may not
 * configure and sums for each class are kept as separate traces, and the formatters print all
 * three.
 */
#include "debug/trace/inner_config_trace.h"

#include <algorithm>

#include "debug/log_id.h"
#include "debug/trace/inner_config_brief.h"
#include "debug/trace/mass_log.h"
#include "debug/trace_record.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "platform/log/mass_log.h"
#include "query/inner/inner_config.h"

namespace
{

// A class number with any of these three bits set has its name looked up in the master cache:
// 0x2001 does, 0x1001 does not.
constexpr uint32_t DOMAIN_COMPLEX_BITS = 0xE000;
constexpr uint8_t FLAG_USER_CHANGE = 1, FLAG_SAVE_CKP = 2;
constexpr uint32_t ATOM_HEAD = 4; // of its head, what the length does not count

// Parameters of the request, not configuration.
bool IsParameter(uint16_t usOpCode)
{
    return usOpCode == CFG_BLOCK_INNER_DOMAIN || usOpCode == CFG_BLOCK_INNER_SESSION ||
           usOpCode == CFG_BLOCK_INNER_PARA;
}

CFG_INNER_CONFIG_REC NewRecord(const DMS_MSG *pstMsg, uintptr_t uTransNo, uintptr_t uSessionId)
{
    CFG_INNER_CONFIG_REC stRec{};
    stRec.InnerBeginTime = Now();
    stRec.TransNo = static_cast<uint32_t>(uTransNo);
    stRec.SsnID = static_cast<uint16_t>(uSessionId);
    stRec.SenderId = CFG_CommMsgSendIdGet(pstMsg);
    // Marks the request as unanswered until Complete puts in the real result. The times stay zero
    // until their step is reached, which StatOf relies on.
    stRec.RetCode = CFG_DBG_NO_RESULT;
    return stRec;
}

// Takes over what the atom configures. Secrets stay where they are.
void SetAtom(CFG_INNER_CONFIG_REC &stRec, const CMF_ATOM &stAtom)
{
    stRec.OpCode = stAtom.usOpCode;
    stRec.ClassId = stAtom.uiClassId;
    // The caller uses one record for all atoms of a request, so bytes of the previous atom have to
    // be cleared even if this one copies nothing.
    memset(stRec.Data, 0, sizeof(stRec.Data));
    // The whole atom, head included: a length of 20 means 24 bytes.
    const uint32_t uiSize = ATOM_HEAD + stAtom.usLen;
    // The first test keeps the subtraction below from wrapping for an atom without data. For a
    // password class the data stays zero while operation and class are still recorded.
    if (uiSize > sizeof(stAtom) && !CFG_IsPassWordTypeByCid(stRec.ClassId, g_pstCfgThis))
        memcpy(stRec.Data, &stAtom + 1, std::min<size_t>(uiSize - sizeof(stAtom), sizeof(stRec.Data)));
}

template <class Visit> void ForEachAtom(const DMS_MSG *pstMsg, Visit fnVisit)
{
    CMF_ATOM *pstAtom = nullptr;
    uint32_t uiRet = CMF_GetNextAtom(pstMsg, &pstAtom);
    // Starting from null, each call moves pstAtom to the next atom. Parameters are stepped over
    // without a visit, so they never get a record.
    for (; uiRet == CFG_OK && pstAtom; uiRet = CMF_GetNextAtom(pstMsg, &pstAtom))
        if (!IsParameter(pstAtom->usOpCode))
            fnVisit(*pstAtom);
    if (uiRet && uiRet != CFG_ERR_PARA_INVALID) // else it was the last one
        Fail(uiRet, "GetNextAtom");
}

void SetSessionInfo(CFG_INNER_CONFIG_REC &stRec)
{
    // Set before the call that can fail, so the count is recorded even when the flags cannot be
    // read.
    stRec.DimRecCnt = DEP_SessionGetAtomNum(stRec.SsnID);
    DEP_SESSION_PUBINFO stInfo{};
    if (DEP_GetSessionPubInfo(stRec.SsnID, &stInfo))
        return;
    stRec.ucFlags =
        static_cast<uint8_t>((stInfo.uiUsrCfgChg ? FLAG_USER_CHANGE : 0) | (stInfo.uiSaveCkp ? FLAG_SAVE_CKP : 0));
}

// The answer is out: the record goes to everything that lives longer than it.
void Complete(CFG_INNER_CONFIG_REC &stRec, uintptr_t uStep, uintptr_t uRet)
{
    CFG_LOCAL_DATA *pstLocal = g_pstCfgThis;
    // Result and answer time have to be set before the calls below, because the receivers read
    // them from the record: the statistics compute the total time from RespondTime, and the brief
    // takes its end time and fault mark.
    stRec.RetCode = static_cast<uint32_t>(uRet);
    stRec.RespondTime = Now();
    CMF_InsertDebugInfo(CFG_DBG_TYPE_INNER_CONFIG_STAT, &stRec, uStep, uRet);
    CFG_DBG_MassLog_CacheInnerCfgRec(pstLocal, &stRec);
    CMF_DBG_IC_Brief_Update(&stRec);
    CFG_EncodeAndReportInnerCfgLog(pstLocal, &stRec);
    CFG_DiagLogIssuInnerConfig(&stRec, "Inner Req", pstLocal);
}

void Update(CFG_INNER_CONFIG_REC &stRec, uintptr_t uStep, uintptr_t uValue)
{
    switch (uStep) {
    case CFG_INNER_STEP_EDIT_BEGIN:
        stRec.BeginDealTime = Now();
        // The sum restarts with each edit, so time from an earlier attempt is not counted again.
        stRec.EcmProcTime = 0;
        break;
    case CFG_INNER_STEP_EDIT_ATOMS:
        // The atom count and change flags are read from the session at this step, so records that
        // never reach it keep zeros.
        SetSessionInfo(stRec);
        break;
    case CFG_INNER_STEP_EDIT_END:
        stRec.FinishEditTime = Now();
        break;
    case CFG_INNER_STEP_ECM_BEGIN:
        stRec.EcmStartTime = Now();
        break;
    case CFG_INNER_STEP_ECM_END:
        stRec.EcmEndTime = Now();
        // Adds up, because the begin and end steps can come more than once: rounds of 30 and 20 ms
        // give 50. The start and end times keep the last round.
        stRec.EcmProcTime += MillisecondsBetween(stRec.EcmStartTime, stRec.EcmEndTime);
        break;
    case CFG_INNER_STEP_NEW_TRANS: {
        // For this step uValue is the address of the new numbers, which the caller has tested for
        // null. From here on the record is found under the new transaction and session, no longer
        // under the old ones.
        const auto &stTrans = *reinterpret_cast<const CFG_INNER_CONFIG_TRANS *>(uValue);
        stRec.RequestTime = Now();
        stRec.TransNo = stTrans.uiTransNo;
        stRec.SsnID = stTrans.usSessionId;
        break;
    }
    case CFG_INNER_STEP_WAIT_TIME:
        stRec.WaitTime = static_cast<uint32_t>(uValue);
        break;
    default:
        // Any step without a case of its own counts as the answer, with uValue as its result; the
        // response and the timeout arrive here. A new intermediate step therefore needs a case, or
        // it would complete the record early.
        Complete(stRec, uStep, uValue);
    }
    // Comes after the switch so that the line shows the values just set, such as the result.
    CFG_DiagLogRebootInnerConfig(&stRec, static_cast<uint32_t>(uStep), g_pstCfgThis);
}

CFG_INNER_CONFIG_STAT StatOf(const CFG_INNER_CONFIG_REC &stRec)
{
    CFG_INNER_CONFIG_STAT stStat{.ClassId = stRec.ClassId, .Count = 1, .DimRecCnt = stRec.DimRecCnt};
    // A year of 0 means that the step was never reached. Such a request is counted but adds no
    // times, since a difference from an empty time would spoil the sums. With the edit begun at
    // 100 ms, finished at 130 and answered at 180, the total is 80 and the edit 30.
    if (stRec.RespondTime.usYear && stRec.BeginDealTime.usYear && stRec.FinishEditTime.usYear) {
        stStat.TotalTime = MillisecondsBetween(stRec.BeginDealTime, stRec.RespondTime);
        stStat.EditTime = MillisecondsBetween(stRec.BeginDealTime, stRec.FinishEditTime);
        stStat.EcmProcTime = stRec.EcmProcTime;
    }
    return stStat;
}

struct ClassName {
    // The dash remains when no name is found, so the column is never blank.
    char szText[16] = "    -";
    explicit ClassName(uint32_t uiClassId)
    {
        if (uiClassId & DOMAIN_COMPLEX_BITS) {
            // The lookup writes to a buffer of its own, so a failed or empty answer cannot
            // overwrite the dash.
            char szName[sizeof(szText)] = "";
            void *hCache = MIM_ReadyMasterCache(g_pstCfgThis);
            if (hCache && MIM_MasterCache_GetDomComplex(hCache, uiClassId, szName, sizeof(szName)) == CFG_OK && *szName)
                memcpy(szText, szName, sizeof(szText));
            return;
        }
        MIM_CLASS_INFO stInfo{};
        // Fifteen characters and the terminator fill the 16 bytes exactly; longer names are cut.
        if (CMF_GetCfgClassInfo(uiClassId, &stInfo, g_pstCfgThis) == CFG_OK)
            snprintf(szText, sizeof(szText), "%.15s", stInfo.acName);
    }
};

void PrintRecord(const TraceOutput &output, const CFG_INNER_CONFIG_REC &stRec)
{
    // Used for both the ordinary and the illegal trace, so a change of columns here affects both
    // displays. The flags are split into two columns: a value of 3 prints as 1 and 1.
    output.Line("0x%08x  0x%08x     %-4u  %s%s0x%08x  0x%08x  0x%08x  %s%-10u     %s%s%-10u       %-8u  %-4u  %-4u  "
                "0x%08x  ",
                stRec.TransNo, stRec.SsnID, stRec.VrID, TimeColumn(stRec.InnerBeginTime).szText,
                TimeColumn(stRec.RequestTime).szText, stRec.SenderId, stRec.OpCode, stRec.ClassId,
                TimeColumn(stRec.RespondTime).szText, stRec.DimRecCnt, TimeColumn(stRec.BeginDealTime).szText,
                TimeColumn(stRec.FinishEditTime).szText, stRec.EcmProcTime, stRec.WaitTime,
                stRec.ucFlags & FLAG_USER_CHANGE ? 1 : 0, stRec.ucFlags & FLAG_SAVE_CKP ? 1 : 0, stRec.RetCode);
    PrintData(output, stRec.Data);
    output.Line("\r\n");
}

} // namespace

// ---- Requests

uint32_t CFG_DBG_InsertInnerConfigRec(uint32_t uiType, void *pvData, uintptr_t uTransNo, uintptr_t uSessionId)
{
    const auto *pstMsg = static_cast<const DMS_MSG *>(pvData);
    if (!pstMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "InnerConfigRec");
    CFG_INNER_CONFIG_REC stRec = NewRecord(pstMsg, uTransNo, uSessionId);
    uint32_t uiLrID = 0, uiVrID = 0, uiFromBlock = 0;
    // The number is taken over only if the request itself names it; otherwise VrID stays 0.
    if (CFG_GetDomainIdForInnerConfig(pstMsg, &uiLrID, &uiVrID, &uiFromBlock, g_pstCfgThis) == CFG_OK && uiFromBlock)
        stRec.VrID = uiVrID;
    CFG_GetConfigParaInfoForInnerConfig(pstMsg, &stRec.WaitTime, g_pstCfgThis);
    // Has to run before anything is stored. A repeated request already has records under the same
    // two numbers; a second set would be matched by the same updates and counted twice.
    if (CFG_DBG_IsResendInnerConfigRec(stRec.TransNo, stRec.SsnID))
        return CFG_OK;
    // A request with a session parameter and two configuration atoms leaves two records. They
    // share the sender, numbers and begin time and differ in operation, class and data.
    ForEachAtom(pstMsg, [&](const CMF_ATOM &stAtom) {
        SetAtom(stRec, stAtom);
        StoreRecord(uiType, stRec);
        CFG_DiagLogIssuInnerConfig(&stRec, "Inner Req", g_pstCfgThis);
    });
    return CFG_OK;
}

uint32_t CFG_DBG_UpdateInnerConfigRec(uint32_t uiType, void *pvData, uintptr_t uStep, uintptr_t uValue)
{
    // The new-transaction step is the one where uValue is followed as a pointer, so 0 is refused
    // for it and allowed for the others.
    if (!pvData || (uStep == CFG_INNER_STEP_NEW_TRANS && !uValue))
        return Fail(CFG_ERR_PARA_NULLPTR, "InnerConfigRec");
    CFG_INNER_CONFIG_TRANS stKey{};
    if (uStep == CFG_INNER_STEP_TIMEOUT) {
        // On a timeout pvData is the waiting context and not a message, so the key has to come
        // from its fields. Passing the wrong kind for a step would read unrelated memory.
        const auto &stContext = *static_cast<const CFG_WAIT_MSG_BUF *>(pvData);
        stKey = {stContext.uiTransNo, stContext.usSessionId};
    } else {
        const auto *pstMsg = static_cast<const DMS_MSG *>(pvData);
        stKey = {MsgTransNo(pstMsg), CfgiHead(pstMsg)->usSessionId};
    }
    // Does not stop at the first match, because each atom of the request has its own record. If
    // nothing matches, the result is still CFG_OK.
    NewestFirst<CFG_INNER_CONFIG_REC>(uiType, [&](CFG_INNER_CONFIG_REC &stRec) {
        if (stRec.TransNo == stKey.uiTransNo && stRec.SsnID == stKey.usSessionId)
            Update(stRec, uStep, uValue);
    });
    return CFG_OK;
}

bool CFG_DBG_IsResendInnerConfigRec(uint32_t uiTransNo, uint16_t usSessionId)
{
    return FindNewest<CFG_INNER_CONFIG_REC>(CFG_DBG_TYPE_INNER_CONFIG, [&](const CFG_INNER_CONFIG_REC &stRec) {
        // Both numbers must match; the same transaction number in another session is a different
        // request.
        return stRec.TransNo == uiTransNo && stRec.SsnID == usSessionId;
    });
}

uint32_t CFG_DBG_FormatAllInnerConfigRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *,
                                         const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(
        output, TRACE_BANNER, "The inner config trace from cfg: \r\n",
        "TransNo     SsnID          VrID  InnerBeginTime                     RequestTime                   "
        "     SenderId    OpCode      ClassId     RespondTime                        DimRecCnt      "
        "BeginDealTime                      FinishEditTime                     EcmProcTime(ms)  WaitTime "
        "UsrChg SaveCkp RetCode     Data\r\n",
        [&] {
            OldestFirst<const CFG_INNER_CONFIG_REC>(
                uiType, [&](const CFG_INNER_CONFIG_REC &stRec) { PrintRecord(output, stRec); });
        });
}

// ---- Classes that their sender may not configure

uint32_t CFG_DBG_InsertInnerConfigIllegalRec(uint32_t uiType, void *pvData, uintptr_t uTransNo, uintptr_t uSessionId)
{
    const auto *pstMsg = static_cast<const DMS_MSG *>(pvData);
    if (!pstMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "InnerIllegalRec");
    CFG_INNER_CONFIG_REC stRec = NewRecord(pstMsg, uTransNo, uSessionId);
    // The same clock reading serves both columns, so they show identical times.
    stRec.RequestTime = stRec.InnerBeginTime;
    uint32_t uiLastIllegal = 0;
    ForEachAtom(pstMsg, [&](const CMF_ATOM &stAtom) {
        uint16_t usBitFlag = 0;
        // A class just found illegal is passed over without asking the white list again, which
        // helps with runs of equal atoms. For classes A, A, B, A, with A and B illegal, the second
        // A is skipped here, and the last A is caught by the search for an existing record.
        if (stAtom.uiClassId == uiLastIllegal ||
            CFG_WhiteListIsValidClass(stAtom.uiClassId, &usBitFlag, stRec.SenderId, g_pstCfgThis))
            return;
        uiLastIllegal = stAtom.uiClassId;
        SetAtom(stRec, stAtom);
        // One record for each pair of sender and class is enough, so a sender that keeps trying
        // does not push other entries out.
        if (!CFG_DBG_IsInnerConfigIllegalRecExist(&stRec))
            StoreRecord(uiType, stRec);
    });
    return CFG_OK;
}

bool CFG_DBG_IsInnerConfigIllegalRecExist(const CFG_INNER_CONFIG_REC *pstRec)
{
    return FindNewest<CFG_INNER_CONFIG_REC>(CFG_DBG_TYPE_INNER_CONFIG_ILLEGAL, [&](const CFG_INNER_CONFIG_REC &stRec) {
        // Transaction, session and operation are left out of the comparison on purpose of the rule
        // above: a later request for the same class adds nothing.
        return stRec.SenderId == pstRec->SenderId && stRec.ClassId == pstRec->ClassId;
    });
}

uint32_t CFG_DBG_FormatAllInnerConfigIllegalRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *,
                                                const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(
        output, TRACE_BANNER, "The illegal inner config trace from cfg: \r\n",
        "TransNo     SsnID          VrID  InnerBeginTime                     RequestTime                   "
        "     SenderId    OpCode      ClassId     RespondTime                        DimRecCnt      "
        "BeginDealTime                      FinishEditTime                     EcmProcTime(ms)  RetCode   "
        "  Data\r\n",
        [&] {
            OldestFirst<const CFG_INNER_CONFIG_REC>(
                uiType, [&](const CFG_INNER_CONFIG_REC &stRec) { PrintRecord(output, stRec); });
        });
}

// ---- Sums for each class

uint32_t CFG_DBG_InsertInnerConfigStat(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    if (!pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "InnerConfigStat");
    // The input is a completed request record, not a statistics entry; StatOf turns it into an
    // entry with a count of 1.
    const CFG_INNER_CONFIG_STAT stNew = StatOf(*static_cast<const CFG_INNER_CONFIG_REC *>(pvData));
    auto *pstStat = FindNewest<CFG_INNER_CONFIG_STAT>(
        uiType, [&](const CFG_INNER_CONFIG_STAT &stStat) { return stStat.ClassId == stNew.ClassId; });
    // The first record of a class becomes its entry. Later ones are added to the stored entry in
    // place: a count of 1 and 80 ms followed by a request of 20 ms gives 2 and 100. A request with
    // several atoms of one class is counted once for each.
    if (!pstStat)
        return StoreRecord(uiType, stNew);
    pstStat->Count += stNew.Count;
    pstStat->DimRecCnt += stNew.DimRecCnt;
    pstStat->TotalTime += stNew.TotalTime;
    pstStat->EditTime += stNew.EditTime;
    pstStat->EcmProcTime += stNew.EcmProcTime;
    return CFG_OK;
}

uint32_t CFG_DBG_FormatAllInnerConfigStat(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *,
                                          const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(output, TRACE_BANNER, "The statistics info of inner config from cfg: \r\n",
                     "DimClassId    className         Count     DimRecCnt   TotalTime(ms)  EditTime(ms)  "
                     "EcmProcTime(ms)\r\n",
                     [&] {
                         OldestFirst<const CFG_INNER_CONFIG_STAT>(uiType, [&](const CFG_INNER_CONFIG_STAT &stStat) {
                             // The name is looked up at display time and not stored, so the entry
                             // itself needs just the class number.
                             output.Line("0x%08x    %-16s  %-8d  %-10u  %-10u     %-10u    %-10u       ",
                                         stStat.ClassId, ClassName(stStat.ClassId).szText, stStat.Count,
                                         stStat.DimRecCnt, stStat.TotalTime, stStat.EditTime, stStat.EcmProcTime);
                             output.Line("\r\n");
                         });
                     });
}

// ---- Lines for the logs

void CFG_DiagLogIssuInnerConfig(const CFG_INNER_CONFIG_REC *pstRec, const char *szText, CFG_LOCAL_DATA *pstLocal)
{
    // A null pstLocal is accepted and ends the call, so callers can pass the global pointer
    // untested.
    if (!pstLocal || !IsUpgrading(pstLocal))
        return;
    constexpr char TIME[] = "%04u-%02u-%02u, %02u:%02u:%02u:%04u";
    char szLine[512];
    // Called both on arrival and on completion with the same label. The two lines differ in the
    // answer time and the result, which is still CFG_DBG_NO_RESULT in the first. Longer text is
    // cut to fit szLine.
    snprintf_truncated_s(szLine, sizeof(szLine),
                         "\"[%s]uiTransNo 0x%x, usSessionID 0x%x, RequestTime %s, "
                         "SenderId 0x%x, OpCode 0x%x, ClassId 0x%x, RespondTime %s, "
                         "WaitTime %u, RetCode 0x%x\"",
                         szText, pstRec->TransNo, pstRec->SsnID, TimeText(pstRec->RequestTime, TIME).szText,
                         pstRec->SenderId, pstRec->OpCode, pstRec->ClassId, TimeText(pstRec->RespondTime, TIME).szText,
                         pstRec->WaitTime, pstRec->RetCode);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_FACT, "%s%u%s", "CMF-ISSU", 0, szLine);
}

void CFG_DiagLogRebootInnerConfig(const CFG_INNER_CONFIG_REC *pstRec, uint32_t uiStep, CFG_LOCAL_DATA *pstLocal)
{
    // Lines are written until the system is ready; after that the function returns at once, so
    // normal operation does not fill the file.
    if (!pstLocal || DEP_IsSystemReady())
        return;
    const CFG_INNER_CONFIG_REC &stRec = *pstRec;
    constexpr char PREFIX[] = "Inner:";
    // Three moments give a line: the edit's begin, its end and the answer, where a timeout looks
    // like a response. Other steps change the record silently.
    switch (uiStep) {
    case CFG_INNER_STEP_RSP:
    case CFG_INNER_STEP_TIMEOUT:
        // The record count appears in this line alone, because the session is asked for it during
        // the edit, after the begin line.
        return CMF_FileLog(pstLocal->uiFileLogId, "%s-Rsp:Tr=0x%x, Ssn=0x%x, Cid=0x%x, Rcnt=0x%x, Ret=0x%x", PREFIX,
                           stRec.TransNo, stRec.SsnID, stRec.ClassId, stRec.DimRecCnt, stRec.RetCode);
    case CFG_INNER_STEP_EDIT_BEGIN:
        return CMF_FileLog(pstLocal->uiFileLogId, "%s-EditB:Tr=0x%x, Ssn=0x%x, Send=0x%x, Op=0x%x, Cid=0x%x ", PREFIX,
                           stRec.TransNo, stRec.SsnID, stRec.SenderId, stRec.OpCode, stRec.ClassId);
    case CFG_INNER_STEP_EDIT_END:
        return CMF_FileLog(pstLocal->uiFileLogId, "%s-EditE:Tr=0x%x, Ssn=0x%x, Cid=0x%x ", PREFIX, stRec.TransNo,
                           stRec.SsnID, stRec.ClassId);
    default:
        return;
    }
}
