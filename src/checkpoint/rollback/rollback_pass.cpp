/*
 * Drives a rollback in rounds: a difference from the DBMS component is gathered page by page into
 * a file, the command line replays and commits it, and a fresh checkpoint is saved and compared to
 * see what is left. The session state says where the rollback stands, from the first pass and its
 * check to the second pass and its check. The rollback handle carries the length, the conflict
 * mark and the result between these steps. A first check without a difference, or the second
 * check, leads to FinishPasses, which settles the outcome; the standby is told before the agent.
 */
#include "checkpoint/rollback/rollback_pass.h"
#include "checkpoint/difference_text.h"

#include <string>
#include <string_view>
#include <utility>

#include "checkpoint/commit_checkpoint.h"
#include "checkpoint/difference/difference_request.h"
#include "checkpoint/file_name.h"
#include "checkpoint/restore_checkpoint.h"
#include "checkpoint/rollback/rollback.h"
#include "checkpoint/rollback/rollback_end.h"
#include "checkpoint/rollback/rollback_query.h"
#include "checkpoint/rollback/rollback_target.h"
#include "file/extra_info.h"
#include "file/inner_transaction.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/own_request.h"
#include "frame/queue/app_context.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "session/app_trans.h"
#include "session/candidate.h"
#include "session/cli_gone.h"
#include "session/config_init.h"
#include "session/create_session.h"
#include "session/session.h"
#include "vs/description.h"
#include "vs/life_cycle.h"

namespace
{

// CFG_CheckRollbackExecRslt looks for this mark in the result file, and finding it makes the pass
// one with warnings.
constexpr char WARNING_MARK[] = "!warning information";
constexpr char DIFFERENCES_FOLLOW[] = "!There are still several differences as follow:\r\n";
constexpr char MEMORY_WAS_SHORT[] =
    "!The memory is insufficient during rollback, causing failures of running some commands.\r\n";
constexpr char VS_IS_EMPTY[] =
    "!A virtual system was made anew. What it had before its deletion cannot be taken back.\r\n";
// When the first information item of a failed replay has this identifier,
// CFG_CliRollbackConflictProc treats the failure as a conflict.
constexpr uint32_t INFO_CONFLICT = 0xAE42;

// uiCliExecRslt of the handle.
enum PassResult : uint32_t { CLEAN = 0, WARNINGS = 1, CONFLICT = 2 };

// The name is made from the session, so the writer of the pages, the start of the replay and the
// clean-up behind it reach the same file without handing the name on.
uint32_t DifferenceFileOf(uint16_t usSessionId, char (&szName)[CFG_CKP_FILE_NAME_LEN])
{
    return Report(CFG_GetCfgDiffFileName(szName, usSessionId), "GetCfgDiffFile");
}

// A session that is gone counts as failover. No comparison in this code asks for that state, so
// such a rollback is taken for neither a first nor a second pass.
uint16_t StateOf(const CFG_ROLLBACK_HANDLE &stHandle)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(stHandle.Worksession);
    return pstSession ? pstSession->usState : static_cast<uint16_t>(CFG_SESSION_STATE_FAILOVER);
}

// A file of the management directory that grows. On a full disk old application data make room once.
class GrowingFile
{
public:
    // A constructor cannot return a code, so the result is kept. Result() has to be asked before
    // Append, since iFile is negative after a failure.
    GrowingFile(const char *szName, uint32_t uiVsId)
    {
        uiResult = CFG_GetTargetCkpMngFileFullPath(szPath, szName, uiVsId);
        if (uiResult == CFG_OK && (iFile = CMF_FOpen(szPath, PLT_OPEN_APPEND, nullptr, PLT_MODE_FILE)) < 0)
            uiResult = CFG_ERR_FILE_OPEN_FAIL;
        if (uiResult)
            Fail(uiResult, "OpenDiffFile");
    }
    ~GrowingFile()
    {
        if (iFile < 0)
            return;
        CMF_FClose(iFile);
        KEL_VFS_SetFileModeEx(szPath, PLT_MODE_FILE);
    }
    GrowingFile(const GrowingFile &) = delete;
    GrowingFile &operator=(const GrowingFile &) = delete;

    uint32_t Result() const { return uiResult; }
    // A text is written completely or counts as failed. A full disk alone gets a second try, after
    // ageing was asked for 0x500000 bytes, which is 5 MiB. If the disk is still full then, the
    // result is CFG_ERR_FILE_WRITE_FAIL.
    uint32_t Append(std::string_view text, CFG_LOCAL_DATA *pstLocal)
    {
        constexpr int32_t DISK_FULL = -1048578;
        constexpr uint64_t ROOM = 0x500000;
        const auto uiLen = static_cast<uint32_t>(text.size());
        int32_t iWritten = CMF_FWriteBuf(iFile, text.data(), uiLen);
        if (iWritten == DISK_FULL) {
            CMF_Diag(pstLocal->ThisCid, CFG_ERR_FILE_WRITE_FAIL, "No space, when writing rollback diff file.");
            CFG_DoAppdbAging(ROOM, pstLocal);
            iWritten = CMF_FWriteBuf(iFile, text.data(), uiLen);
        }
        return iWritten == static_cast<int32_t>(uiLen) ? CFG_OK : Fail(CFG_ERR_FILE_WRITE_FAIL, "SaveDiffErr");
    }

private:
    char szPath[CFG_PATH_LEN] = "";
    // Negative while nothing is open; the destructor then neither closes the file nor sets its
    // mode.
    int32_t iFile = -1;
    uint32_t uiResult;
};

// ---- The answer with a difference -----------------------------------------------------------------------

bool IsLastPage(const DMS_MSG *pstRsp)
{
    // A middle answer promises more pages; any other transaction type ends the sequence.
    return CMF_GetTransType(pstRsp) != CFG_MSGTRANS_TYPE_MID_RSP;
}

// CheckPage has stopped the difference timer for the page just read, so the wait is set anew
// before the next request goes out. When that fails, nothing is sent.
uint32_t AskForNextPage(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet =
            CFG_AdjustRollbackTimeout(pstContext->uiVrId, CFG_ROLLBACK_TIMER_DIFF, CFG_ROLLBACK_DIFF_MS, pstLocal))
        return uiRet;
    DMS_MSG *pstReq = nullptr;
    if (uint32_t uiRet = CFG_CreateQueryCfgDiffMidReqMsg(pstContext, pstLocal, &pstReq))
        return Fail(uiRet, "CreateQueryMid");
    return Report(CFG_MsgSend(pstLocal->uiDbmsCid, pstReq, pstLocal), "MsgSend");
}

// What all pages are asked first.
uint32_t CheckPage(const DMS_MSG *pstRsp, CFG_ROLLBACK_HANDLE &stHandle, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint16_t RESULT_BLOCK = 12;
    // Comes before the checks, so the timer stops for a page that has arrived even when the page
    // turns out to be malformed.
    StopTimer(stHandle.astTimer[CFG_ROLLBACK_TIMER_DIFF], pstLocal);
    // Fewer than 12 bytes of data are refused before CFG_GetCfgiMsgRst reads the result from them.
    if (CfgiHead(pstRsp)->usDataLen < RESULT_BLOCK)
        return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "GetDataSize");
    return Report(CFG_GetCfgiMsgRst(pstRsp), "GetDiffRsp");
}

// Keeps the page as commands; behind the last one the command line replays them.
uint32_t TakeCommands(DMS_MSG *pstRsp, CFG_WAIT_MSG_BUF *pstContext, CFG_ROLLBACK_HANDLE &stHandle,
                      CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CheckPage(pstRsp, stHandle, pstLocal))
        return uiRet;
    char szName[CFG_CKP_FILE_NAME_LEN];
    if (uint32_t uiRet = DifferenceFileOf(stHandle.Worksession, szName))
        return uiRet;
    uint16_t usLen = 0;
    if (uint32_t uiRet = CFG_WriteMultiCfgDiff2SpeciFile(pstRsp, szName, &usLen, stHandle.Vsid, pstLocal))
        return uiRet;
    // Adds up over the pages and has to be 0 when the first one comes: pages of 900, 0 and 300
    // bytes give 1200. A sum of 0 behind the last page means that nothing differs.
    stHandle.DiffLen += usLen;
    if (!IsLastPage(pstRsp))
        return AskForNextPage(pstContext, pstLocal);
    if (stHandle.aucDiffTmpDir[0]) {
        CMF_DeleteDir(stHandle.aucDiffTmpDir);
        // The empty name marks the directory as gone, so a later round does not delete it again.
        stHandle.aucDiffTmpDir[0] = '\0';
    }
    if (stHandle.DiffLen)
        return CFG_NotifyCliRollback(pstContext, szName, pstLocal);
    CFG_DEBUG("There is no cfgdiff, so rollback successfully.");
    // Having no difference is reported as an error code but is a success. The first check finishes
    // the rollback normally on it, while before the first pass it ends the rollback at once.
    stHandle.uiLastResult = CFG_ROLLBACK_OK;
    return CFG_ERR_ROLLBACK_NO_DIFF;
}

// ---- A rollback that came to its end -----------------------------------------------------------------------

uint32_t KeepCheckpoint(const CFG_ROLLBACK_HANDLE &stHandle, CFG_CKP_UPDATE_REC &stUpdate, CFG_LOCAL_DATA *pstLocal)
{
    // With checkpoints off, after a reset or without a committed pass there is no checkpoint to
    // keep, and what this transaction has noted about one is deleted.
    if (AreCheckpointsOff(pstLocal) || stHandle.bResetVs || !HasCommittedPass(stHandle))
        return CFG_DeleteCkpInfoOnRollback(stHandle.Worksession, stHandle.WorkTrans, &stUpdate, pstLocal);
    const CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(stHandle.Vsid, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstCkpCb");
    const CFG_CKP_UPDATE_REQ stReq{.uiCommitId = pstCkpCb->PreCommitId, .uiKind = CFG_CKP_KIND_ROLLBACK};
    // The checksum is the one that CFG_SaveCkpTerRspOnCheck took from the checkpoint saved behind
    // the last pass.
    const CFG_CKP_SAVE_RESULT stSaved{.uiResult = CFG_OK, .uiCrc = stHandle.uiSrcCkpCrc};
    return CFG_UpdateCkpInfoOnRollback(stHandle.Worksession, stHandle.WorkTrans, &stReq, &stSaved, &stUpdate, pstLocal);
}

// The standby hears of the end, and then the agent. The context and all that the handle says may be gone afterwards.
uint32_t TellEnd(CFG_WAIT_MSG_BUF *pstContext, const CFG_ROLLBACK_HANDLE &stHandle, const CFG_CKP_UPDATE_REC &stUpdate,
                 uint32_t uiOutcome, CFG_LOCAL_DATA *pstLocal)
{
    Report(CFG_SetCommitExtraInfo2Rdb(stHandle.Worksession, pstLocal), "SetCommitExtra");
    // With 0 the standby has been approached and the end is not made here. Any error ends the
    // rollback at once, so the agent does not wait for a standby that was not told.
    if (CFG_RollbackFinishBackup(pstContext, &stUpdate, uiOutcome, pstLocal))
        EndRollback(pstContext, uiOutcome, pstLocal); // the standby gets everything later
    return CFG_OK;
}

// Something has failed behind a pass. What the pass has committed stays, so only the rollback's checkpoint is missing.
uint32_t EndWithoutCheckpoint(CFG_WAIT_MSG_BUF *pstContext, CFG_ROLLBACK_HANDLE &stHandle, uint32_t uiRet,
                              CFG_LOCAL_DATA *pstLocal)
{
    // With nothing committed the rollback has plainly failed and the caller gets the error.
    // Otherwise the caller gets CFG_OK, and the agent learns of the missing checkpoint from the
    // outcome code.
    if (!HasCommittedPass(stHandle)) {
        EndRollback(pstContext, uiRet, pstLocal);
        return uiRet;
    }
    NoteMissingCheckpoint(*pstContext, uiRet, pstLocal);
    stHandle.uiLastResult = CFG_ROLLBACK_OK;
    const CFG_CKP_UPDATE_REC stNone{.uiLrID = pstContext->uiLrId, .uiVrID = pstContext->uiVrId};
    return TellEnd(pstContext, stHandle, stNone, CFG_ERR_ROLLBACK_FINISH_NO_CHECKPOINT, pstLocal);
}

// Weighs the outcome against a failure to keep the checkpoint. Behind a clean outcome the missing
// checkpoint becomes the result; a warning or a remaining difference keeps its own code, and the
// failure is noted beside it. A failed allocation goes the same way, with an empty record for the
// standby.
uint32_t Finish(CFG_WAIT_MSG_BUF *pstContext, CFG_ROLLBACK_HANDLE &stHandle, uint32_t uiOutcome,
                CFG_LOCAL_DATA *pstLocal)
{
    Block<CFG_CKP_UPDATE_REC> update(NewBlock<CFG_CKP_UPDATE_REC>(pstLocal));
    const uint32_t uiRet = update ? KeepCheckpoint(stHandle, *update, pstLocal) : CFG_ERR_MALLOC_FAILED;
    if (uiRet && uiOutcome == CFG_OK)
        return EndWithoutCheckpoint(pstContext, stHandle, Fail(uiRet, "UpdateCkpInfo"), pstLocal);
    if (uiRet) // what is left undone says more
        NoteMissingCheckpoint(*pstContext, Fail(uiRet, "UpdateCkpInfo"), pstLocal);
    return TellEnd(pstContext, stHandle, update ? *update : CFG_CKP_UPDATE_REC{}, uiOutcome, pstLocal);
}

// A page of what the last check found, for the operator.
uint32_t TakeResult(DMS_MSG *pstRsp, CFG_ROLLBACK_HANDLE &stHandle, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usLen = 0;
    if (uint32_t uiRet = CFG_GetCfgDiffLen(pstRsp, &usLen, pstLocal))
        return uiRet;
    // After a reset no text is written, yet the length is counted below, so OutcomeOf still sees
    // that something is left.
    if (!stHandle.bResetVs && usLen) {
        std::string head;
        // The heading goes before the first text, not the first page. With pages of 0, 500 and 200
        // bytes it comes before the 500, as DiffLen is still 0 then, and is left out before the
        // 200.
        if (stHandle.DiffLen == 0) { // each text keeps its zero
            if (stHandle.uiCliInfoCode == CFG_ERR_MEMORY_HIGH)
                head.append(MEMORY_WAS_SHORT, sizeof(MEMORY_WAS_SHORT));
            head.append(DIFFERENCES_FOLLOW, sizeof(DIFFERENCES_FOLLOW));
        }
        if (uint32_t uiRet = CFG_WriteCfgDiff2SpeciFile(head.data(), static_cast<uint16_t>(head.size()),
                                                        CFG_ROLLBACK_RESULT_FILE, stHandle.Vsid, pstLocal))
            return uiRet;
        if (uint32_t uiRet =
                CFG_WriteMultiCfgDiff2SpeciFile(pstRsp, CFG_ROLLBACK_RESULT_FILE, &usLen, stHandle.Vsid, pstLocal))
            return uiRet;
    }
    stHandle.DiffLen += usLen;
    return CFG_OK;
}

// The code goes to the standby and the agent, while the last result stays in the handle.
struct Outcome {
    uint32_t uiCode;
    uint32_t uiLastResult;
};

// The remaining length is asked first, so a conflict that has left no difference counts as
// success. Where something is left, a conflict outweighs warnings. For example, WARNINGS with
// DiffLen 40 give CFG_ERR_ROLLBACK_FINISH_WITH_DIFF_WARNING, and with DiffLen 0
// CFG_ERR_ROLLBACK_SUCC_WITH_WARNING.
Outcome OutcomeOf(const CFG_ROLLBACK_HANDLE &stHandle)
{
    const bool bWarnings = stHandle.uiCliExecRslt == WARNINGS;
    if (stHandle.DiffLen == 0)
        return bWarnings || (stHandle.usFlags & CFG_ROLLBACK_VS_ANEW)
                   ? Outcome{CFG_ERR_ROLLBACK_SUCC_WITH_WARNING, CFG_ROLLBACK_OK_WARNING}
                   : Outcome{CFG_OK, CFG_ROLLBACK_OK};
    if (stHandle.uiCliExecRslt == CONFLICT)
        return {CFG_ERR_CONFIG_CONFLICT, CFG_ROLLBACK_CONFLICT};
    return bWarnings ? Outcome{CFG_ERR_ROLLBACK_FINISH_WITH_DIFF_WARNING, CFG_ROLLBACK_DIFF_LEFT_WARNING}
                     : Outcome{CFG_ERR_ROLLBACK_FINISH_WITH_DIFF, CFG_ROLLBACK_DIFF_LEFT};
}

// No pass is to come: what is left decides.
uint32_t FinishPasses(CFG_WAIT_MSG_BUF *pstContext, CFG_ROLLBACK_HANDLE &stHandle, CFG_LOCAL_DATA *pstLocal)
{
    // A trial goes on then, and is tried again. Else the silence of a partner would confirm it.
    if (stHandle.uiRollbackType == CFG_ROLLBACK_TESTRUN && stHandle.DiffLen &&
        (stHandle.usFlags & CFG_ROLLBACK_UNANSWERED) && !HasCommittedPass(stHandle)) {
        EndRollback(pstContext, CFG_ERR_ROLLBACK_TIMEOUT, pstLocal);
        return CFG_OK;
    }
    const Outcome stOutcome = OutcomeOf(stHandle);
    stHandle.uiLastResult = stOutcome.uiLastResult;
    // The result of this write is ignored, so a full disk does not keep the rollback from ending.
    if (stHandle.usFlags & CFG_ROLLBACK_VS_ANEW)
        CFG_WriteCfgDiff2SpeciFile(VS_IS_EMPTY, sizeof(VS_IS_EMPTY), CFG_ROLLBACK_RESULT_FILE, stHandle.Vsid, pstLocal);
    return Finish(pstContext, stHandle, stOutcome.uiCode, pstLocal);
}

// ---- A pass ------------------------------------------------------------------------------------------------

// The second pass is over, or given up: what is left decides.
uint32_t EndSecondPass(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    Note("CfgFinSecRoll", pstContext->usSessionId);
    CFG_DEBUG("[ROLLBACK]finish and begin second rollback...");
    // A failed pass is logged and checked like any other, because the difference shows what is
    // left, whatever the replay has reported.
    if (uiRet)
        Fail(uiRet, "SecRollFail");
    Note("CfgBegSecCheck", pstContext->usSessionId);
    if (uint32_t uiSaveRet = CFG_CliRollbackFinishProc(pstContext, pstLocal))
        return uiSaveRet;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[ROLLBACK]rollback check second. Vrid = %u.", pstContext->uiVrId);
    // In this state CFG_SaveCkpTerRspOnCheck asks for the difference in its form for people,
    // unless the pass is to be repeated after a conflict.
    return CFG_UpdateSessionState(pstContext->usSessionId, CFG_SESSION_STATE_ROLLBACK_CHECK_SEC, pstLocal);
}

} // namespace

// Ends a rollback outside its normal steps. The handle is used if its session and transaction
// match the context and no end has begun; otherwise it may belong to another rollback. During the
// second pass the error is passed on as it is, even though the first pass may have committed.
void GiveUpRollback(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(pstContext->uiVrId, pstLocal);
    const bool bRuns = pstHandle && pstContext->usSessionId == pstHandle->Worksession &&
                       pstContext->uiTransNo == pstHandle->WorkTrans && !(pstHandle->usFlags & CFG_ROLLBACK_ENDING);
    if (bRuns && StateOf(*pstHandle) != CFG_SESSION_STATE_ROLLBACK_SEC) // then the first pass has left something
        EndWithoutCheckpoint(pstContext, *pstHandle, uiRet, pstLocal);
    else
        EndRollback(pstContext, uiRet, pstLocal);
}

// ---- Answers of the DBMS component -------------------------------------------------------------------------

uint32_t CFG_GetDiffRspOnRollbackDiffReady(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    CFG_ROLLBACK_HANDLE *pstHandle = nullptr;
    if (uint32_t uiRet = FindRollback(pstRsp, &pstContext, &pstHandle, pstLocal))
        return uiRet;
    // CFG_ERR_ROLLBACK_NO_DIFF comes this way too: there is nothing to replay, and the rollback
    // ends with that code.
    if (uint32_t uiRet = TakeCommands(pstRsp, pstContext, *pstHandle, pstLocal)) {
        Note("GetDiffRsp", uiRet);
        EndRollback(pstContext, uiRet, pstLocal);
        return uiRet;
    }
    // TakeCommands has already asked for the next page, so there is nothing to do until it comes.
    if (!IsLastPage(pstRsp))
        return CFG_OK;
    TellRollbackProgress(*pstHandle, pstContext, CFG_ROLLBACK_FIRST_PASS, pstLocal);
    CFG_DEBUG("[ROLLBACK]finish cfg diff ready and begin first rollback...");
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[ROLLBACK]rollback first. Vrid = %u.", pstHandle->Vsid);
    return CFG_UpdateSessionState(pstContext->usSessionId, CFG_SESSION_STATE_ROLLBACK_FIR, pstLocal);
}

// Serves the first check, and also the second one when a conflict makes the pass run again.
uint32_t CFG_GetDiffRspOnRollbackCheckFir(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    CFG_ROLLBACK_HANDLE *pstHandle = nullptr;
    if (uint32_t uiRet = FindRollback(pstRsp, &pstContext, &pstHandle, pstLocal))
        return uiRet;
    uint32_t uiRet = TakeCommands(pstRsp, pstContext, *pstHandle, pstLocal);
    Note("CfgFinFirCheck", uiRet);
    CFG_DEBUG("[ROLLBACK]finish first check...");
    // Cleared so that TakeResult writes the line about short memory only if the code is set again
    // after this check.
    pstHandle->uiCliInfoCode = 0;
    if (uiRet == CFG_ERR_ROLLBACK_NO_DIFF)
        return FinishPasses(pstContext, *pstHandle, pstLocal);
    if (uiRet)
        return EndWithoutCheckpoint(pstContext, *pstHandle, uiRet, pstLocal);
    if (!IsLastPage(pstRsp))
        return CFG_OK;
    Note("CfgBegSecRoll", pstContext->usSessionId);
    // From now on CFG_CliRollbackFinishOnFir no longer reports the checking step, so a repeated
    // first pass does not report it twice.
    pstHandle->CommitNo = 1;
    // A first pass that met a conflict runs again as a first pass. If the second check has handed
    // over to this method, the state is still that of the second check, and the second pass is
    // repeated instead.
    if (pstHandle->bConflictRetry && StateOf(*pstHandle) == CFG_SESSION_STATE_ROLLBACK_CHECK_FIR)
        return CFG_UpdateSessionState(pstContext->usSessionId, CFG_SESSION_STATE_ROLLBACK_FIR, pstLocal);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[ROLLBACK]rollback second. Vrid = %u.", pstHandle->Vsid);
    return CFG_UpdateSessionState(pstContext->usSessionId, CFG_SESSION_STATE_ROLLBACK_SEC, pstLocal);
}

// Unless a conflict calls for another pass, these pages are not replayed: they go to the result
// file for the operator, and behind the last one the rollback finishes.
uint32_t CFG_GetDiffRspOnRollbackCheckSec(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    CFG_ROLLBACK_HANDLE *pstHandle = nullptr;
    if (uint32_t uiRet = FindRollback(pstRsp, &pstContext, &pstHandle, pstLocal))
        return uiRet;
    if (pstHandle->bConflictRetry) // the pass runs once more
        return CFG_GetDiffRspOnRollbackCheckFir(pstRsp, pstLocal, ppstRsp);
    uint32_t uiRet = CheckPage(pstRsp, *pstHandle, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = TakeResult(pstRsp, *pstHandle, pstLocal);
    if (uiRet == CFG_OK && !IsLastPage(pstRsp))
        uiRet = AskForNextPage(pstContext, pstLocal);
    if (uiRet)
        return EndWithoutCheckpoint(pstContext, *pstHandle, uiRet, pstLocal);
    if (!IsLastPage(pstRsp))
        return CFG_OK;
    Note("CfgFinSecCheck", pstHandle->DiffLen);
    // A clean outcome leaves nothing for the operator to read, so the file is emptied of earlier
    // content. With warnings it stays, since it is where they were found.
    if (OutcomeOf(*pstHandle).uiCode == CFG_OK)
        CFG_ClearCkpMngFile(CFG_ROLLBACK_RESULT_FILE, pstHandle->Vsid, pstLocal);
    return FinishPasses(pstContext, *pstHandle, pstLocal);
}

// The middle step of both checks: once the checkpoint is saved, the DBMS component is asked what
// still differs. An unreadable answer, a failed save and a refused request share the exit at the
// end, which keeps what a pass has committed.
uint32_t CFG_SaveCkpTerRspOnCheck(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    CFG_ROLLBACK_HANDLE *pstHandle = nullptr;
    if (uint32_t uiRet = FindRollback(pstRsp, &pstContext, &pstHandle, pstLocal))
        return uiRet;
    StopTimer(pstHandle->astTimer[CFG_ROLLBACK_TIMER_SAVECKP], pstLocal);
    CFG_CKP_SAVE_RESULT stSaved{};
    uint32_t uiRet = CFG_OK;
    if (!ReadSavedCheckpoint(pstRsp, stSaved)) {
        uiRet = Fail(CFG_ERR_PARA_INVALID, "GetBlock");
    } else if (stSaved.uiResult) {
        uiRet = Fail(stSaved.uiResult, "GenCkpFail");
    } else {
        pstHandle->uiSrcCkpCrc = stSaved.uiCrc;
        // The last difference is read by people, any other by the command line.
        const bool bLast = StateOf(*pstHandle) == CFG_SESSION_STATE_ROLLBACK_CHECK_SEC && !pstHandle->bConflictRetry;
        // The form asked for has to suit the receiver: with bConflictRetry set,
        // CFG_GetDiffRspOnRollbackCheckSec has the pages replayed instead of showing them.
        uiRet = CFG_GetCfgDiffForRollback(pstContext, bLast, pstLocal);
    }
    return uiRet ? EndWithoutCheckpoint(pstContext, *pstHandle, uiRet, pstLocal) : CFG_OK;
}

// ---- A pass of the command line ----------------------------------------------------------------------------

uint32_t CFG_NotifyCliRollback(CFG_WAIT_MSG_BUF *pstContext, const char *szDiffFile, CFG_LOCAL_DATA *pstLocal)
{
    // The name serves the trace alone; CFG_CliRollbackStart works it out again from the session.
    CFG_DEBUG("[ROLLBACK]replay %s", szDiffFile);
    return StartAppTransaction(pstContext, CFG_APP_TRANS_ROLLBACK, pstLocal);
}

// Sends the replay to the command line as an inner step that may take 240000 ms, four minutes.
// CFG_CliRollbackFinish deals with its end.
uint32_t CFG_CliRollbackStart(CFG_APP_TRANS_CTX *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint16_t SUB_TRANS_PASS = 7;
    constexpr uint32_t PASS_MS = 240000, FIELDS = 14;
    if (!pstTrans || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    const uint16_t usSessionId = pstTrans->usAppSessionId;
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    char szName[CFG_CKP_FILE_NAME_LEN];
    if (uint32_t uiRet = DifferenceFileOf(usSessionId, szName))
        return uiRet;
    Block<CFG_CLI_EXEC_CMD> command(NewBlock<CFG_CLI_EXEC_CMD>(pstLocal));
    if (!command)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstCmd");
    if (uint32_t uiRet = CFG_InitCliExecCmdForRollback(command.get(), usSessionId, uiVrID, szName, pstLocal))
        return uiRet;
    if (uint32_t uiRet = CFG_StartInnerStep(
            pstTrans, SUB_TRANS_PASS, PASS_MS,
            {CFG_ATOM_ACTION, CFG_ACTION_CLI_BATCH, command.get(), sizeof(*command), FIELDS, uiVrID}, pstLocal))
        return uiRet;
    Note("CfgNotiCli", usSessionId);
    CFG_DEBUG("[ROLLBACK]notify cli exec cmd %s", command->szCommand);
    // The counter and the state change after the step has started, so a failed start leaves both
    // as they were.
    DEP_VsRollbackCounterAdd(uiLrID, uiVrID);
    if (CFG_GetVsRollbackType(uiVrID, pstLocal) == CFG_ROLLBACK_RESET_FILE)
        DEP_VsStateSet(uiLrID, uiVrID, CFG_VS_RESTORING);
    return CFG_OK;
}

// Fills in the order for the command line: the user and terminal it runs for, and a command text
// that enters the system view, loads the file of changes and commits.
uint32_t CFG_InitCliExecCmdForRollback(CFG_CLI_EXEC_CMD *pstCmd, uint16_t usSessionId, uint32_t uiVsId,
                                       const char *szDiffFile, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstCmd || !pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetTargetCkpMngFileFullPath(szPath, szDiffFile, uiVsId))
        return Fail(uiRet, "GetTargetCkpMng");
    const uint32_t uiType = CFG_GetVsRollbackType(uiVsId, pstLocal);
    memcpy(pstCmd->szUserName, pstSession->aucUserName, sizeof(pstCmd->szUserName));
    pstCmd->uiVsId = uiVsId;
    snprintf(pstCmd->szCommand, sizeof(pstCmd->szCommand), "system-view \r\n load configuration changes %s commit\r\n",
             szPath);
    pstCmd->uiReserved = 1;
    pstCmd->uiSessionKind = uiType == CFG_ROLLBACK_RESET_FILE ? CFG_SSN_KIND_ROLLBACK2 : CFG_SSN_KIND_ROLLBACK;
    CopyText(pstCmd->szTerminal, "rollback");
    // The first element of auiTerminal tells the address family, and the address begins at index
    // 1: one element for IPv4, as many bytes as aucIpv6 holds for IPv6. Another family leaves the
    // address unset.
    pstCmd->stAddr.ucIsIpv6 = pstSession->auiTerminal[0] == CFG_TERMINAL_IPV6;
    if (pstCmd->stAddr.ucIsIpv6)
        memcpy(pstCmd->stAddr.aucIpv6, &pstSession->auiTerminal[1], sizeof(pstCmd->stAddr.aucIpv6));
    else if (pstSession->auiTerminal[0] == CFG_TERMINAL_IPV4)
        pstCmd->stAddr.uiIpv4 = pstSession->auiTerminal[1];
    pstCmd->uiChannelId = pstSession->uiChannelID;
    // What follows are the operator's level, group and authorization data. For a trial or a reset
    // these fields stay as NewBlock has left them.
    if (uiType == CFG_ROLLBACK_TESTRUN || uiType == CFG_ROLLBACK_RESET_FILE)
        return CFG_OK; // the system's own work
    pstCmd->uiSessionPara = pstSession->uiItem165;
    pstCmd->uiAuthorType = pstSession->uiAuthorType;
    pstCmd->uiUserLevel = pstSession->uiUserLevel;
    pstCmd->uiUserGroupId = pstSession->uiUserGroupId;
    pstCmd->uiLocalUserId = pstSession->uiLocalUserId;
    pstCmd->uiFileAuthorType = pstSession->uiFileAuthorType;
    return CFG_OK;
}

// Runs when the replay is over, cleans up and hands on to the end of the pass that the session
// state names, which starts the next check. In another state nothing follows and CFG_OK is
// returned. An error in starting the check ends the rollback here.
uint32_t CFG_CliRollbackFinish(CFG_APP_TRANS_CTX *pstTrans, uint32_t uiRet, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    CFG_WAIT_MSG_BUF *pstContext =
        CFG_GetAppMsgContext(pstTrans->usAppSessionId, static_cast<uint32_t>(pstTrans->ullUserData), pstLocal);
    if (!pstContext)
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "GetAppMsgContext");
    CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(pstContext->uiVrId, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    if (uiRet == CFG_INFO_CLI_UNAVAILABLE) {
        Note("CliUnavail", pstContext->usSessionId);
        CFG_DEBUG("[ROLLBACK]finish on cli unavailable sessionid 0x%x, vrid %u...", pstContext->usSessionId,
                  pstHandle->Vsid);
        EndRollback(pstContext, uiRet, pstLocal);
        return CFG_OK;
    }
    // Has to be noted now, because the conflict handling below sets uiRet to CFG_OK. FinishPasses
    // needs the flag to recognize a trial whose partner was silent.
    if (uiRet == CFG_ERR_MSG_PROC_TIME_OUT)
        pstHandle->usFlags |= CFG_ROLLBACK_UNANSWERED;
    CFG_CliRollbackConflictProc(pstHandle, ppstRsp ? *ppstRsp : nullptr, &uiRet, pstLocal);
    char szName[CFG_CKP_FILE_NAME_LEN];
    // Pages are appended, so the commands already replayed must go before the next difference is
    // written to this file.
    if (DifferenceFileOf(pstHandle->Worksession, szName) == CFG_OK)
        CFG_ClearCkpMngFile(szName, pstHandle->Vsid, pstLocal);
    // Read behind the conflict handling, which may have moved the session to the second pass.
    const uint16_t usState = StateOf(*pstHandle);
    uint32_t uiEnd = CFG_OK;
    if (usState == CFG_SESSION_STATE_ROLLBACK_SEC)
        uiEnd = EndSecondPass(pstContext, uiRet, pstLocal);
    else if (usState == CFG_SESSION_STATE_ROLLBACK_FIR)
        uiEnd = CFG_CliRollbackFinishOnFir(pstContext, uiRet, pstLocal);
    if (uiEnd)
        EndRollback(pstContext, uiEnd, pstLocal);
    return uiEnd;
}

// Grants one repetition. A first conflict turns bConflictRetry from 0 to 1, and the pass is
// checked and run again. A second one in a row turns it back to 0, sets CONFLICT and moves the
// session to the second pass, so the check that follows is the last. An answer without a conflict
// clears the mark, and the count starts over.
void CFG_CliRollbackConflictProc(CFG_ROLLBACK_HANDLE *pstHandle, DMS_MSG *pstRsp, uint32_t *puiRet,
                                 CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiPassRet = std::exchange(*puiRet, CFG_OK); // the difference tells what a pass has done
    // In other modes there is no repetition, but the result of the pass has become CFG_OK here as
    // well.
    if (CFG_VsModeGet(pstLocal->uiLrID, pstHandle->Vsid, pstLocal) != CFG_VS_MODE_DETACHED)
        return;
    // Without an answer, a failed pass cannot be judged, so the retry mark and the earlier result
    // stay as they were.
    if (uiPassRet && !pstRsp) {
        Fail(CFG_ERR_PARA_NULLPTR, "pstCliRsp");
        return;
    }
    // Only the first information item decides, and a pass that succeeded is not searched for one.
    const CFGI_INFOCODE_ITEM *pstItem =
        uiPassRet && CMF_GetBlockNum(pstRsp) ? CMF_GetInfoCodeHandle(pstRsp, 0) : nullptr;
    if (!pstItem || CMF_GetInfoCodeID(pstItem) != INFO_CONFLICT) {
        pstHandle->uiCliExecRslt = CLEAN;
        pstHandle->bConflictRetry = 0;
        return;
    }
    Note("RollConflict", pstHandle->bConflictRetry);
    pstHandle->bConflictRetry = !pstHandle->bConflictRetry;
    if (pstHandle->bConflictRetry)
        return;
    pstHandle->uiCliExecRslt = CONFLICT;
    CFG_UpdateSessionState(pstHandle->Worksession, CFG_SESSION_STATE_ROLLBACK_SEC, pstLocal);
}

// An error returned from here makes CFG_CliRollbackFinish end the rollback.
uint32_t CFG_CliRollbackFinishOnFir(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    Note("CfgFinFirRoll", pstContext->usSessionId);
    CFG_DEBUG("[ROLLBACK]finish first rollback...");
    if (uiRet)
        return Fail(uiRet, "FirRollFail");
    Note("CfgBegFirCheck", pstContext->usSessionId);
    CFG_DEBUG("[ROLLBACK]begin first check...");
    const CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(pstContext->uiVrId, pstLocal);
    if (pstHandle && pstHandle->CommitNo == 0)
        TellRollbackProgress(*pstHandle, pstContext, CFG_ROLLBACK_CHECKING, pstLocal);
    if (uint32_t uiSaveRet = CFG_CliRollbackFinishProc(pstContext, pstLocal))
        return uiSaveRet;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[ROLLBACK]rollback check first. Vrid = %u.", pstContext->uiVrId);
    return CFG_UpdateSessionState(pstContext->usSessionId, CFG_SESSION_STATE_ROLLBACK_CHECK_FIR, pstLocal);
}

// Shared by both passes: has the DBMS component save a checkpoint under a new commit number, so
// that the state behind the pass can be compared. The answer reaches CFG_SaveCkpTerRspOnCheck,
// which stops the timer started here.
uint32_t CFG_CliRollbackFinishProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint8_t LONGER_WAIT = 0x20;
    CFG_ROLLBACK_HANDLE *pstHandle = CFG_GetCurRollbackHandle(pstContext->uiVrId, pstLocal);
    if (!pstHandle)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstHandle");
    // Reading the result file would replace CONFLICT with CLEAN or WARNINGS, and OutcomeOf would
    // lose the conflict.
    if (pstHandle->uiCliExecRslt != CONFLICT)
        CFG_CheckRollbackExecRslt(pstHandle, pstLocal);
    uint32_t uiCommitId = 0;
    if (uint32_t uiRet = CFG_AllocNewCommitId(pstHandle->Vsid, &uiCommitId, pstLocal))
        return Fail(uiRet, "AllocNewCommitId");
    const CkpFileName name(uiCommitId);
    Note("CfgDbmsSaveCkp", uiCommitId);
    CFG_DEBUG("[ROLLBACK]notify dbms save checkpoint %s", name.sz);
    if (uint32_t uiRet =
            CFG_SendSaveCkpReq(pstContext->usSessionId, pstContext->uiTransNo, pstLocal->uiDbmsCid, name, pstLocal))
        return Fail(uiRet, "SendSaveCkp");
    CFG_CONFIG_POLICY_REC stPolicy{};
    CFG_ConfigPolicyGet(&stPolicy, pstLocal);
    // One bit of the policy selects the wait: 0x31 contains 0x20 and gives the long one, 0x11 the
    // normal one. The record is zeroed above, so the normal wait applies if it is not filled.
    const uint32_t uiMs = stPolicy.ucFlags99 & LONGER_WAIT ? CFG_ROLLBACK_SAVECKP_LONG_MS : CFG_ROLLBACK_SAVECKP_MS;
    if (uint32_t uiRet = StartRollbackTimer(pstHandle->astTimer[CFG_ROLLBACK_TIMER_SAVECKP], CFG_TIMER_ROLLBACK_SAVECKP,
                                            uiMs, pstContext, pstLocal))
        return Fail(uiRet, "RelTimerStart");
    // Set last, so after a failure above the handle still names the previous checkpoint.
    pstHandle->SrcCkp = uiCommitId;
    return CFG_OK;
}

// Judges the pass by the first 1026 bytes of the result file. If the file cannot be opened or
// read, the former result stays; a missing file is not taken for a clean pass.
void CFG_CheckRollbackExecRslt(CFG_ROLLBACK_HANDLE *pstHandle, CFG_LOCAL_DATA *)
{
    constexpr uint32_t BEGINNING = 1026;
    char szPath[CFG_PATH_LEN], szText[BEGINNING];
    if (CFG_GetTargetCkpMngFileFullPath(szPath, CFG_ROLLBACK_RESULT_FILE, pstHandle->Vsid))
        return;
    const int32_t iFile = CMF_FOpen(szPath, PLT_OPEN_READ, nullptr, 0);
    if (iFile < 0)
        return;
    const int32_t iLen = KEL_VFS_Read(iFile, szText, sizeof(szText));
    CMF_FClose(iFile);
    if (iLen < 0)
        return;
    // The bytes read have no closing zero, so the length has to bound the search.
    const std::string_view text(szText, static_cast<size_t>(iLen));
    pstHandle->uiCliExecRslt = text.find(WARNING_MARK) == text.npos ? CLEAN : WARNINGS;
}

// ---- Difference texts --------------------------------------------------------------------------------------

uint32_t CFG_WriteMultiCfgDiff2SpeciFile(DMS_MSG *pstRsp, const char *szName, uint16_t *pusLen, uint32_t uiVsId,
                                         CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRsp || !szName || !pusLen)
        return CFG_ERR_PARA_NULLPTR;
    *pusLen = 0;
    // One object serves all texts of the page, so the file is opened once and closed on every way
    // out. It is opened even for a page without text.
    GrowingFile file(szName, uiVsId);
    if (file.Result())
        return file.Result();
    return ForEachDiffText(pstRsp, [&](std::string_view text) {
        *pusLen = static_cast<uint16_t>(*pusLen + text.size()); // a message has no more
        return file.Append(text, pstLocal);
    });
}

uint32_t CFG_WriteCfgDiff2SpeciFile(const char *szText, uint16_t usLen, const char *szName, uint32_t uiVsId,
                                    CFG_LOCAL_DATA *pstLocal)
{
    // Length 0 succeeds before the pointers are looked at and without opening the file. TakeResult
    // relies on this when it has no heading to write.
    if (usLen == 0)
        return CFG_OK;
    if (!szText || !szName)
        return CFG_ERR_PARA_NULLPTR;
    GrowingFile file(szName, uiVsId);
    return file.Result() ? file.Result() : file.Append({szText, usLen}, pstLocal);
}

// Counts as CFG_WriteMultiCfgDiff2SpeciFile does, but writes nothing. TakeResult needs the length
// beforehand to decide whether a heading is due.
uint32_t CFG_GetCfgDiffLen(DMS_MSG *pstRsp, uint16_t *pusLen, CFG_LOCAL_DATA *)
{
    if (!pstRsp || !pusLen)
        return CFG_ERR_PARA_NULLPTR;
    *pusLen = 0;
    return ForEachDiffText(pstRsp, [&](std::string_view text) {
        *pusLen = static_cast<uint16_t>(*pusLen + text.size());
        return CFG_OK;
    });
}
