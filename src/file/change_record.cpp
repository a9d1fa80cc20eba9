/*
 * Logs configuration changes in rounds that a timer and the answers of the DBMS component drive. A
 * change arms a one-minute timer; its timeout has the configuration saved to a temporary file, and
 * the answer either makes that file the base or starts a comparison with the old base. The
 * comparison arrives in parts that are split into lines for the event log; after the last part the
 * temporary file replaces the base and the standby is told. The steps share one control block,
 * whose ctrlStatus tells how far the round has come.
 */
#include "file/change_record.h"

#include "backup/tell_standby.h"
#include "checkpoint/difference/difference_request.h"
#include "checkpoint/difference_text.h"
#include "file/save/save.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/queue/message_context.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "platform/system/startup_package.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

constexpr uint32_t EVENT_CHANGED_LINE = 0x0815111A;

CFG_CHANGE_RECORD_CB &ChangeRecordOf(CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stFile.stChangeRecord;
}

// Another minute, whatever the state was.
void TryLater(CFG_CHANGE_RECORD_CB &stRecord, CFG_LOCAL_DATA *pstLocal)
{
    stRecord.uiTransNo = CFG_TRANS_NONE;
    // Comes before the status is set, because the timer start reads the old one: COMPARING makes
    // it drop the temporary file, and TIMER makes it restart the timer instead of starting it.
    CFG_RecChg_StartSaveTimer(pstLocal);
    stRecord.ctrlStatus = CFG_CHANGE_TIMER;
}

CFG_REC_TIME Now()
{
    CMF_DATETIME stNow{};
    CMF_GetCurrentTime(&stNow);
    CFG_REC_TIME stTime;
    // Takes the leading bytes of the platform's time, so CFG_REC_TIME may not be larger than
    // CMF_DATETIME and has to begin with the same fields.
    memcpy(&stTime, &stNow, sizeof(stTime));
    return stTime;
}

} // namespace

uint32_t CFG_GetCfgChangeRecDelayTime(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CHANGE_RECORD_CB &stRecord = ChangeRecordOf(pstLocal);
    stRecord.usSessionId = CFG_SESSION_NONE;
    stRecord.uiTransNo = CFG_TRANS_NONE;
    stRecord.ctrlStatus = CFG_CHANGE_INIT;
    uint32_t uiOff = 0;
    const uint32_t uiRet = CFG_GetCfgPolicyByType(&uiOff, CFG_POLICY_NO_CHANGE_RECORD, pstLocal);
    // Only a successful lookup that yields 1 switches the record off; a failed lookup or the
    // preset 0 leaves it on.
    stRecord.uiEnabled = uiRet || uiOff != 1;
    return CFG_OK;
}

// ---- When

void CFG_RecChg_StartSaveTimer(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CHANGE_RECORD_CB &stRecord = ChangeRecordOf(pstLocal);
    if (!stRecord.uiEnabled || !(pstLocal->ucIsFirstBuildRun & 1))
        return;
    stRecord.stTimer.stPara.uiEvt = CFG_TIMER_RECCHG_SAVE;
    stRecord.stTimer.uiPeriod = CFG_CHANGE_DELAY_MS;
    stRecord.stTimer.uiLoop = CFG_TIMER_ONCE;
    // A change during a comparison makes its result outdated. File and transaction number are
    // dropped, and IDLE lets the code below arm a new minute, after which the configuration is
    // saved afresh.
    if (stRecord.ctrlStatus == CFG_CHANGE_COMPARING) {
        CFG_DeleteFile(CFG_CHANGE_TMP_FILE, pstLocal);
        stRecord.uiTransNo = CFG_TRANS_NONE;
        stRecord.ctrlStatus = CFG_CHANGE_IDLE;
    }
    // Each further change pushes the save back: with changes at 0 s and 40 s it begins at 100 s,
    // so a burst ends in one round. The status stays as it is in this branch.
    if (stRecord.cpuoverload || stRecord.ctrlStatus == CFG_CHANGE_TIMER) {
        Report(CFG_ReStartTimer(&stRecord.stTimer, pstLocal), "RestartTimer");
        CFG_DEBUG("[CfgChg]Restart 1min timer for config diff log, cpuoverload=%u, ctrlStatus=%u.",
                  stRecord.cpuoverload, stRecord.ctrlStatus);
        return;
    }
    if (!IsActiveBoard(pstLocal))
        return;
    if (uint32_t uiRet = CFG_StartTimer(&stRecord.stTimer, pstLocal)) {
        Fail(uiRet, "StartTimer");
        return;
    }
    stRecord.ctrlStatus = CFG_CHANGE_TIMER;
    CFG_DEBUG("[CfgChg]Start 1min timer for config diff log.");
}

// The save begins only without CPU overload and with no save or comparison under way; otherwise
// the timer gets another minute, again and again until both hold.
uint32_t CFG_RecChg_SaveTimeout(CFG_TIMER_PARA *, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CHANGE_RECORD_CB &stRecord = ChangeRecordOf(pstLocal);
    CFG_StopTimer(&stRecord.stTimer, pstLocal);
    if (!stRecord.cpuoverload && stRecord.ctrlStatus != CFG_CHANGE_SAVING &&
        stRecord.ctrlStatus != CFG_CHANGE_COMPARING) {
        const uint32_t uiRet = CFG_RecChg_BeginProcSaveDiffFile(pstLocal);
        if (!uiRet)
            return CFG_OK;
        // No timer is armed here, since the failed call has already done so through TryLater.
        CMF_Diag(pstLocal->ThisCid, uiRet, "[CfgChg]Notify DBMS save diff file unsuccess.");
        return Fail(uiRet, "NotifySaveFailed");
    }
    Note("DiffFileStatus", stRecord.ctrlStatus);
    CFG_DEBUG("[CfgChg]Restart 1min timer for config diff log when timeout, cpuoverload=%u, ctrlStatus=%u.",
              stRecord.cpuoverload, stRecord.ctrlStatus);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[CfgChg]Restart delay timer cpu overload %u control status %u.",
             stRecord.cpuoverload, stRecord.ctrlStatus);
    return CFG_ReStartTimer(&stRecord.stTimer, pstLocal);
}

// Merely stores the flag: the next change or timeout reads it, and an exchange already running
// goes on.
void CFG_SetCfgChangeRecordCpuOverloadFlag(uint32_t uiFlag, CFG_LOCAL_DATA *pstLocal)
{
    ChangeRecordOf(pstLocal).cpuoverload = uiFlag;
}

// ---- The configuration as it is now

uint32_t CFG_RecChg_BeginProcSaveDiffFile(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CHANGE_RECORD_CB &stRecord = ChangeRecordOf(pstLocal);
    if (!stRecord.uiEnabled)
        return CFG_OK;
    if (stRecord.usSessionId == CFG_SESSION_NONE) {
        if (uint32_t uiRet =
                CFG_CreateSysTempSession(pstLocal->ThisCid, pstLocal, pstLocal->uiLrID, 0, &stRecord.usSessionId)) {
            // The field was the output of the failed call. It goes back to none so that the next
            // round creates a session; a valid id is kept and reused by later rounds.
            stRecord.usSessionId = CFG_SESSION_NONE;
            TryLater(stRecord, pstLocal);
            return Fail(uiRet, "CreateTmpSess");
        }
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[CfgChg]init diff log session id %u.", stRecord.usSessionId);
    }
    uint32_t uiTransNo = CFG_TRANS_NONE;
    if (uint32_t uiRet = CFG_RecChg_NotifyDbmsSaveDiffFile(stRecord.usSessionId, &uiTransNo, pstLocal)) {
        TryLater(stRecord, pstLocal);
        return Fail(uiRet, "NtfSaveDiffFile");
    }
    // Dates the saved state by the moment the request went out; it becomes stBaseTime only when
    // the file is taken as the base.
    stRecord.stSaveTime = Now();
    stRecord.uiTransNo = uiTransNo;
    stRecord.ctrlStatus = CFG_CHANGE_SAVING;
    CFG_DEBUG("[CfgChg]Cfg begin save diff zip file, sessionID=%u, transID=%u.", stRecord.usSessionId, uiTransNo);
    return CFG_OK;
}

uint32_t CFG_RecChg_NotifyDbmsSaveDiffFile(uint16_t usSessionId, uint32_t *puiTransNo, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SAVE_BLOCK stBlock{};
    stBlock.usType = CFG_BLOCK_SAVE;
    stBlock.usLen = sizeof(stBlock) - sizeof(CFG_CFGI_BLOCK);
    stBlock.usFileKind = CFG_SAVE_KIND_CONFIG;
    stBlock.uiForce = 1;
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    stBlock.uiLrId = uiLrID;
    stBlock.uiVrId = uiVrID;
    CopyText(stBlock.szPath, CFG_CHANGE_TMP_FILE);
    CFG_AllocMsgTransID(pstLocal, puiTransNo);
    Msg msg(CFG_MsgAlloc(&pstLocal->ThisCid, *puiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, sizeof(stBlock)));
    if (!msg)
        return Fail(CFG_ERR_MALLOC_FAILED, "SaveMsgNull");
    CFG_SetSaveMsgHeader(msg.get(), usSessionId, *puiTransNo, 1, pstLocal);
    memcpy(CfgiHead(msg.get()) + 1, &stBlock, sizeof(stBlock));
    // release() gives up ownership before the send, so msg no longer frees the message even if
    // sending fails. The caller sees CFG_ERR_SAVE_FAILED, and the send's own code goes to Fail.
    if (uint32_t uiRet = CFG_MsgSend(pstLocal->uiDbmsCid, msg.release(), pstLocal)) {
        Fail(uiRet, "MsgSend");
        return CFG_ERR_SAVE_FAILED;
    }
    return CFG_OK;
}

// One chain with three ends: the saved file becomes the base, a comparison starts, or a failure in
// any step falls through to the common tail, which drops the file and waits another minute.
uint32_t CFG_RecChg_ProcSaveDiffFileRsp(DMS_MSG *pstRsp, CFG_CHANGE_RECORD_CB *pstRecord, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_GetMessageResult(pstRsp), uiHasBase = 0;
    CFG_DEBUG("[CfgChg]Cfg receive save diff zip file rsp result %u", uiRet);
    if (uiRet) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "[CfgChg]Cfg receive save temp diff file result %u.", uiRet);
        Fail(uiRet, "SaveDiffFail");
    } else if ((uiRet = CFG_IsFileExist(CFG_CHANGE_BASE_FILE, &uiHasBase, pstLocal))) {
        Fail(uiRet, "IsFileExist");
    } else if (!uiHasBase || PLT_HoldSameCommands(CFG_CHANGE_BASE_FILE, CFG_CHANGE_TMP_FILE)) {
        // Reached without a base or with the same commands in both files. A round without a base
        // therefore logs no lines and just lays one down for the next.
        CFG_RecChg_RefreshDiffFile(pstRecord, CFG_OK, pstLocal);
        pstRecord->ctrlStatus = CFG_CHANGE_IDLE;
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[CfgChg]Init base diff file success.");
        return CFG_OK;
    } else if (!(uiRet = CFG_QueryConfigChangeForDiffFile(pstRecord, pstLocal))) {
        pstRecord->ctrlStatus = CFG_CHANGE_COMPARING;
        return CFG_OK;
    } else {
        Fail(uiRet, "QryDiffFile");
    }
    TryLater(*pstRecord, pstLocal);
    // The timer start inside TryLater removes this file only in status COMPARING, and here no
    // comparison has begun.
    CFG_DeleteFile(CFG_CHANGE_TMP_FILE, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "[CfgChg]Save diff file unsuccess.");
    return uiRet;
}

// ---- What changed since the base

uint32_t CFG_QueryConfigChangeForDiffFile(CFG_CHANGE_RECORD_CB *pstRecord, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint16_t BLOCK_NUM = 3;
    auto pstCursor = std::make_unique<CFG_CFG_DIFF_CURSOR>();
    pstCursor->uiDiffKind = CFG_DIFF_FILES_AS_GIVEN;
    pstCursor->uiWithRunning = 1;
    CopyText(pstCursor->acFileRight, CFG_CHANGE_BASE_FILE); // the first of the two: what was there before
    uint32_t uiTransNo = CFG_TRANS_NONE;
    CFG_AllocMsgTransID(pstLocal, &uiTransNo);
    DMS_MSG *pstNew = nullptr;
    const uint32_t uiRet =
        CFG_CreateQueryCfgDiffReqMsgForFile(pstRecord->usSessionId, pstCursor.get(), uiTransNo, 1, pstLocal, &pstNew);
    // Runs before the result is checked, so that a folder unpacked for the request goes away after
    // a failed build too.
    if (pstCursor->ucUnzipDirFlag)
        CMF_DeleteDir(pstCursor->acUnzipDir);
    if (uiRet)
        return uiRet;
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstNew);
    stHead.ucMsgType = CFG_CFGI_GET_DIFF;
    stHead.usSessionId = pstRecord->usSessionId;
    stHead.uiSenderId = pstLocal->ThisCid;
    stHead.usBlockNum = BLOCK_NUM;
    stHead.usTransType = CFG_PHASE_OWN_REQUEST;
    CFG_DEBUG("[CfgChg]Cfg send diff query msg to dbms.");
    // Stored before the send because requests for further parts reuse it; if the send fails,
    // TryLater in the caller clears it.
    pstRecord->uiTransNo = uiTransNo;
    return CFG_MsgSend(pstLocal->uiDbmsCid, pstNew, pstLocal);
}

uint32_t CFG_GetDiffRspProForConfigChange(CFG_CHANGE_RECORD_CB *pstRecord, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    if (pstRecord->ctrlStatus != CFG_CHANGE_COMPARING && pstRecord->ctrlStatus != CFG_CHANGE_INIT) {
        uiRet = Fail(CFG_ERR_BASE, "DiffStatus");
    } else if (!CfgiHead(pstRsp)->usBlockNum) {
        Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "CFG_GetBlockNum");
        uiRet = CFG_ERR_BASE;
    } else {
        uiRet = CFG_GetCfgiMsgRst(pstRsp);
        CFG_DEBUG("[CfgChg]Cfg receive query diff rsp result %u", uiRet);
        if (uiRet)
            CMF_Diag(pstLocal->ThisCid, uiRet, "[CfgChg]Cfg get config diff result %u.", uiRet);
        else if ((uiRet = CFG_OutputCfgChangeVerbose(pstRecord, pstRsp, pstLocal)))
            Fail(uiRet, "CacheDiffRslt");
    }
    // A middle answer means that more parts follow. The next is asked for under the same session
    // and transaction number, and the status stays unchanged meanwhile.
    if (!uiRet && CMF_GetTransType(pstRsp) == CFG_MSGTRANS_TYPE_MID_RSP) {
        CFG_WAIT_MSG_BUF stQuery{};
        stQuery.usSessionId = pstRecord->usSessionId;
        stQuery.uiTransNo = pstRecord->uiTransNo;
        DMS_MSG *pstNext = nullptr;
        if ((uiRet = CFG_CreateQueryCfgDiffMidReqMsg(&stQuery, pstLocal, &pstNext))) {
            Fail(uiRet, "CreateMidReq");
        } else if ((uiRet = CFG_MsgSend(pstLocal->uiDbmsCid, pstNext, pstLocal))) {
            Fail(uiRet, "SendMidReq");
        } else {
            CFG_DEBUG("[CfgChg]Cfg continue send query diff msg to dbms");
            return CFG_OK;
        }
    }
    // Reached after the last part or an error. IDLE is set before TryLater, whose timer start
    // would otherwise take the COMPARING branch.
    pstRecord->ctrlStatus = CFG_CHANGE_IDLE;
    pstRecord->uiTransNo = CFG_TRANS_NONE;
    if (uiRet)
        TryLater(*pstRecord, pstLocal);
    // An error only deletes the temporary file, so the next round compares with the old base
    // again. It is not returned, as the retry is already arranged.
    CFG_RecChg_RefreshDiffFile(pstRecord, uiRet, pstLocal);
    return CFG_OK;
}

uint32_t CFG_OutputCfgChangeVerbose(CFG_CHANGE_RECORD_CB *pstRecord, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    constexpr size_t SHORTEST = 3;
    return ForEachDiffText(pstRsp, [&](std::string_view text) -> uint32_t {
        if (text.size() < SHORTEST) {
            CMF_Diag(pstLocal->ThisCid, CFG_ERR_BASE, "[CfgChg]Config change len is %u.",
                     static_cast<uint32_t>(text.size()));
            return CFG_ERR_BASE;
        }
        while (!text.empty()) {
            // Without a further line break the rest is the last line. From "+a\r\n-b" the first
            // pass takes "+a" and removes 4 characters; the second takes "-b", where end + 2 is 4
            // and min limits the removal to the 2 left.
            const size_t end = std::min(text.find("\r\n"), text.size());
            std::string line(text.substr(0, end));
            text.remove_prefix(std::min(end + 2, text.size()));
            if (line.empty() || CFG_IsNeedJumpEmptyLine(line.c_str(), static_cast<uint32_t>(line.size())))
                continue;
            // The event carries the time of the base that the line was compared with, not the time
            // of the change.
            if (uint32_t uiRet = SSP_EventLog(pstLocal->ThisCid, EVENT_CHANGED_LINE, "%s%s%_datetime%s",
                                              CFG_SYSTEM_USER, CFG_SYSTEM_USER, &pstRecord->stBaseTime, line.c_str()))
                return Fail(uiRet, "RecCfgChg");
        }
        return CFG_OK;
    });
}

// Skips unmarked lines with '#' as third character: "  #" is skipped, "+ #" is logged, and "#"
// alone is too short to be judged and is logged too. The length test also guards the read of
// pcText[2].
bool CFG_IsNeedJumpEmptyLine(const char *pcText, uint32_t uiLen)
{
    return uiLen >= 3 && pcText[0] != '+' && pcText[0] != '-' && pcText[2] == '#';
}

// ---- The new base

void CFG_RecChg_RefreshDiffFile(CFG_CHANGE_RECORD_CB *pstRecord, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (uiRet == CFG_OK) {
        CFG_DeleteFile(CFG_CHANGE_BASE_FILE, pstLocal);
        pstRecord->stBaseTime = pstRecord->stSaveTime;
        Report(CMF_CopyFile(CFG_CHANGE_TMP_FILE, CFG_CHANGE_BASE_FILE), "SyncDiffFile");
        // Told last, when both the time and the file of the base have been replaced.
        CFG_RecChg_BackDiffCbAndFile(pstRecord, pstLocal);
    }
    CFG_DeleteFile(CFG_CHANGE_TMP_FILE, pstLocal);
    CFG_DEBUG("[CfgChg]Fresh diff file with retCode %u.", uiRet);
}

void CFG_RecChg_BackDiffCbAndFile(CFG_CHANGE_RECORD_CB *, CFG_LOCAL_DATA *pstLocal)
{
    TellStandby(CFG_BAKEVT_CHANGE_RECORD_CB, nullptr, pstLocal);
    TellStandby(CFG_BAKEVT_CHANGE_RECORD_FILE, nullptr, pstLocal);
}
