/*
 * Compares files of the active board with the standby's, one request at a time: startup files of
 * virtual systems and files behind configuration points; checkpoints are judged by an alarm
 * instead. The start handlers fill stFileList and send the first request, an answer updates its
 * node and uiInfocode, the Ack handlers send the next request, and the CheckProc triggers end the
 * stage or the run. The standby answers by computing the same code over its own file. The handlers
 * return CFG_OK when a check fails, so uiInfocode carries the outcome.
 */
#include "ha/verification/verification_file.h"

#include <algorithm>
#include <cstdio>
#include <memory>

#include "backup/execute.h"
#include "debug/alarm/active_alarm.h"
#include "debug/alarm/backup_alarm.h"
#include "debug/alarm/health_record.h"
#include "file/local_backup/backup_check.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "ha/role/batch_end.h"
#include "ha/verification/verification.h"
#include "ha/verification/verification_database.h"
#include "ha/verification/verification_exchange.h"

namespace
{

// Bounds the memory for reading, whatever the size of a piece.
constexpr uint32_t READ_SIZE = 5120;
// OpLen counts the bytes after this block header, so it is subtracted from the size of a request
// or an answer.
constexpr uint32_t BLOCK = sizeof(CFG_CFGI_BLOCK);

// One list holds the nodes of the startup stage and of the increment stage, so code that means one
// kind has to look at uiFileType.
auto Files(CFG_MSVERIFY_CB &stCb)
{
    return ListOf<CFG_MSVERIFY_FILE_NODE>(stCb.stFileList);
}

bool IsIncrement(const CFG_MSVERIFY_FILE_NODE &stFile)
{
    return stFile.uiFileType == CFG_MSVERIFY_FILE_MNG_INCREMENT || stFile.uiFileType == CFG_MSVERIFY_FILE_INCREMENT;
}

// Nodes are appended at the tail, so files are handled in the order in which they were added. The
// type is not looked at: an unfinished startup node would be picked in the increment stage too.
// Null means that nothing is left to ask.
CFG_MSVERIFY_FILE_NODE *NextFile(CFG_MSVERIFY_CB &stCb)
{
    for (CFG_MSVERIFY_FILE_NODE &stFile : Files(stCb))
        if (!stFile.bFinished)
            return &stFile;
    return nullptr;
}

// An operator of another virtual system sees nothing but that one's files.
bool ConcernsOtherVs(const CFG_MSVERIFY_CB &stCb)
{
    // A run without a request message covers the whole device, and so does one asked for from
    // system 0; neither counts as another system's.
    return stCb.pstReqMsg && CMF_GetVRID(stCb.pstReqMsg) != 0;
}

// Copies the node into a block that belongs to the list from then on; CFG_MsVerify_FreeFileList
// gives it back. The caller's node may live on the stack.
uint32_t AddNode(CFG_MSVERIFY_CB &stCb, const CFG_MSVERIFY_FILE_NODE &stFile, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstNew = NewBlock<CFG_MSVERIFY_FILE_NODE>(pstLocal);
    if (!pstNew)
        return Fail(CFG_ERR_MALLOC_FAILED, "MsMallocFailed");
    *pstNew = stFile;
    // Linked after the copy, because the copy overwrites stNode along with the other fields.
    PLT_ListAddTail(&stCb.stFileList, &pstNew->stNode);
    return CFG_OK;
}

// One request, and the time in which the standby must answer.
uint32_t SendRequest(CFG_MSVERIFY_CB &stCb, const CFG_MSVERIFY_FILE_NODE &stFile, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstReq = nullptr;
    if (uint32_t uiRet = CFG_MsVerify_CreateFileVerifyMsg(pstLocal, &stCb, &stFile, &pstReq)) {
        CFG_DEBUG("[MSVERIFY]create file verfiy msg failed, return 0x%x, vrId 0x%x", uiRet, stFile.uiVrID);
        return uiRet;
    }
    if (uint32_t uiRet = CFG_MsVerify_SendMsg(pstLocal, pstReq)) {
        CFG_DEBUG("[MSVERIFY]send file verfiy msg failed, return 0x%x, vrId 0x%x", uiRet, stFile.uiVrID);
        return uiRet;
    }
    // The timer starts once the request is out. The Ack handlers stop it before they come back
    // here for the next file, so one timer serves one outstanding request.
    const uint32_t uiRet = CFG_MsVerify_StartAckWaitTimer(pstLocal, &stCb);
    if (uiRet)
        CFG_DEBUG("[MSVERIFY]start wait timer failed, return 0x%x, vrId 0x%x", uiRet, stFile.uiVrID);
    return uiRet;
}

void NoteDifference(uint32_t uiVrID, uint32_t uiCode, CFG_LOCAL_DATA *pstLocal)
{
    CMF_InsertPadsInfo(CFG_PADS_STARTUP_NOT_SYNC, &uiVrID, uiCode, 0, pstLocal);
}

// Reads a piece of a file once, adding to its code.
uint32_t AddPiece(FILE *pFile, const char *szPath, uint32_t uiSegLen, uint32_t &uiCrc, CFG_LOCAL_DATA *pstLocal)
{
    Block<uint8_t> pucBuffer(NewBlock<uint8_t>(pstLocal, READ_SIZE));
    if (!pucBuffer) {
        CFG_DEBUG("[MSVERIFY]CFG_MALLOC Failed, Malloc Size:0x%x", READ_SIZE);
        return Fail(CFG_ERR_MALLOC_FAILED, "ReadBuffer");
    }
    // A piece of 12000 bytes is read as 5120, 5120 and 1760. With a length of 0 nothing is read
    // and the code stays as it came in.
    for (uint32_t uiLeft = uiSegLen; uiLeft;) {
        const uint32_t uiPart = std::min(uiLeft, READ_SIZE);
        const int32_t iRead = KEL_VFS_FRead(pFile, pucBuffer.get(), uiPart);
        // A short read counts as a failure too: the length was measured before, so fewer bytes
        // mean that the file has changed or cannot be read, and a code over part of it would be
        // misleading.
        if (iRead != static_cast<int32_t>(uiPart)) {
            CFG_DEBUG("[MSVERIFY]KEL_VFS_FRead Failed, RetCode:0x%x,FileName:%s", static_cast<uint32_t>(iRead), szPath);
            return Fail(CFG_ERR_FILE_READ_FAIL, "FRead");
        }
        // The code so far is the start value for the next part, so the result covers the parts in
        // their order in the file.
        uiCrc = KEL_MakeCrc32bit(pucBuffer.get(), uiPart, uiCrc);
        uiLeft -= uiPart;
    }
    return CFG_OK;
}

} // namespace

// ---- The startup files

uint32_t CFG_MsVerifyFsmEvtProc_StartStartupFileVerify(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *)
{
    CFG_DEBUG("[MSVERIFY]start startup verify, type:%u", pstCb->uiVerifyType);
    // Codes left by an earlier stage or run must not reach the trigger, which reads uiInfocode
    // right after this handler.
    pstCb->uiInfocode = CFG_MSVERIFY_OK;
    pstCb->uiFileResult = CFG_MSVERIFY_OK;
    if (uint32_t uiRet = CFG_MsVerifyFile_ConditionCheck(pstLocal, pstCb)) {
        Note("FileVerify", pstCb->uiInfocode);
        CFG_DEBUG("[MSVERIFY]ConditionCheck error, uiRet=%u", uiRet);
        return CFG_OK; // the trigger ends the run
    }
    // Failing to list the files or to send the first request is coded apart from a difference;
    // CFG_MsStartupVerifyFsmTrigger_CheckProc interrupts the run on this code.
    if (uint32_t uiRet = CFG_MsVerify_BeginStartupFile(pstLocal, pstCb)) {
        pstCb->uiInfocode = CFG_MSVERIFY_STARTUP_FAILED;
        CMF_Diag(pstLocal->ThisCid, uiRet, "[MSVERIFY]Startup file verify not ok, errorCode=%u.", uiRet);
    }
    return CFG_OK;
}

// Lists the files of the whole stage first, then sends the request for the first one. The others
// follow from CFG_MsVerifyFsmEvtProc_AckStartupFileProc as the answers come in.
uint32_t CFG_MsVerify_BeginStartupFile(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    if (uint32_t uiRet = CFG_MsVerify_CreateAllVsStartupInfo(pstLocal, pstCb))
        return uiRet;
    return CFG_MsVerify_StartupFileCheck(pstLocal, pstCb);
}

uint32_t CFG_MsVerify_CreateAllVsStartupInfo(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    for (const CFG_VR_CTRL_CB &stDomain : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        // Without a request message a system is compared with itself and so is taken. With systems
        // 0, 1 and 2 and a request from system 1, just system 1 gets a node; without a request all
        // three do.
        const uint32_t uiAsked = pstCb->pstReqMsg ? CMF_GetVRID(pstCb->pstReqMsg) : stDomain.uiVrID;
        if (uiAsked != stDomain.uiVrID) {
            CFG_DEBUG("[MSVERIFY]add vr continue, ctrlvrid=%u, bakvrid=%u", stDomain.uiVrID, uiAsked);
            continue;
        }
        if (uint32_t uiRet = CFG_MsVerify_AddVsStartupNodeByVR(pstLocal, pstCb, stDomain.uiLrID, stDomain.uiVrID)) {
            CMF_Diag(pstLocal->ThisCid, uiRet, "[MSVERIFY]Add vr startup info,vrid=%u.", stDomain.uiVrID);
            return uiRet;
        }
    }
    return CFG_OK;
}

// Keeps at most one startup node for a virtual system; a second call for the same system succeeds
// and changes nothing.
uint32_t CFG_MsVerify_AddVsStartupNodeByVR(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, uint32_t uiLrID,
                                           uint32_t uiVrID)
{
    if (CFG_MsVerify_GetVsStartupNodeByVR(pstCb, uiVrID)) {
        CFG_DEBUG("[MSVERIFY] Vr exist, vrid= %u", uiVrID);
        return CFG_OK;
    }
    // A file counts as consistent until an answer says otherwise. The piece numbers and bFinished
    // start at 0.
    CFG_MSVERIFY_FILE_NODE stFile{
        .uiLrID = uiLrID, .uiVrID = uiVrID, .uiFileType = CFG_MSVERIFY_FILE_STARTUP, .bConsistent = 1};
    // The name may stay empty. Such a node is kept and sent as well, because the standby must then
    // have no startup file either.
    char szName[256] = "";
    if (uint32_t uiRet = CFG_GetNextStartupFile(uiLrID, uiVrID, szName, pstLocal))
        return Fail(uiRet, "GetNextStartup");
    if (uint32_t uiRet = CopyText(stFile.szFileName, szName))
        return Fail(uiRet, "StartupName");
    return AddNode(*pstCb, stFile, pstLocal);
}

CFG_MSVERIFY_FILE_NODE *CFG_MsVerify_GetVsStartupNodeByVR(CFG_MSVERIFY_CB *pstCb, uint32_t uiVrID)
{
    for (CFG_MSVERIFY_FILE_NODE &stFile : Files(*pstCb))
        if (stFile.uiFileType == CFG_MSVERIFY_FILE_STARTUP && stFile.uiVrID == uiVrID)
            return &stFile;
    return nullptr;
}

// Computes the code of the piece that fragIndex points to and sends it. It is called once for the
// start and again after an answer, and returns CFG_OK without sending when all nodes are finished.
uint32_t CFG_MsVerify_StartupFileCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    CFG_MSVERIFY_FILE_NODE *pstFile = NextFile(*pstCb);
    if (!pstFile)
        return CFG_OK;
    // For a system without a startup file this 0 goes out as it is, and
    // CFG_MsVerify_SlaveCheckStartupFile insists on 0 when neither board has a name.
    pstFile->uiFileCrc = 0;
    if (*pstFile->szFileName) {
        char szPath[256] = "";
        if (uint32_t uiRet =
                CFG_MakeStartupFullPath(pstFile->uiLrID, pstFile->uiVrID, pstFile->szFileName, szPath, pstLocal))
            return Fail(uiRet, "MakeStartup");
        // The file's length is measured again for each piece, so a file that grows or shrinks
        // between two requests shows up in uiFileLen and in the code.
        if (uint32_t uiRet = CFG_MsVerify_GetCalculateFileCRCCodeWithRealSize(
                szPath, pstFile->fragIndex, &pstFile->uiFileLen, &pstFile->uiSegLen, &pstFile->uiFileCrc, pstLocal)) {
            CFG_DEBUG("[MSVERIFY]GetCalculateFileCRCCodeWithRealSize failed, return 0x%x, vrId 0x%x", uiRet,
                      pstFile->uiVrID);
            return uiRet;
        }
        // This is the index of the last piece, not the number of pieces. If a fragment were 1000
        // bytes, a file of 2500 would give 2, with pieces 0, 1 and 2; a file of 600 would give 0,
        // with piece 0 alone.
        pstFile->fragNum = pstFile->uiFileLen / CFG_MSVERIFY_FRAGMENT;
        CFG_DEBUG("[MSVERIFY]Startup file exist, vrId[0x%x], fragNum[%u], fragIndex[%u], fileName[%s]", pstFile->uiVrID,
                  pstFile->fragNum, pstFile->fragIndex, pstFile->szFileName);
    } else {
        // With both at 0 the node is at its last piece already, so the one answer finishes it.
        pstFile->fragNum = pstFile->fragIndex = 0;
        CFG_DEBUG("[MSVERIFY]Startup file not exist, vrId[0x%x]", pstFile->uiVrID);
    }
    return SendRequest(*pstCb, *pstFile, pstLocal);
}

uint32_t CFG_MsVerifyFsmEvtProc_AckStartupFileProc(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *)
{
    // Stopped first, because the check below starts the timer again when it sends the next
    // request.
    CFG_MsVerify_StopAckWaitTimer(pstLocal, pstCb);
    // The answer has already been worked into its node, so this picks the next piece of the same
    // file or the next file. If nothing is left it sends nothing, and the trigger ends the stage.
    if (CFG_MsVerify_StartupFileCheck(pstLocal, pstCb)) {
        CFG_DEBUG("[MSVERIFY]AckStartupFileProc StartupFileCheck error, uiInfocode=%u", pstCb->uiInfocode);
        pstCb->uiInfocode = CFG_MSVERIFY_FAILED;
        return CFG_OK;
    }
    CFG_MsVerify_ManualVerifyMidRsp(pstLocal, pstCb, pstCb->uiInfocode);
    return CFG_OK;
}

uint32_t CFG_MsStartupVerifyFsmTrigger_CheckProc(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *)
{
    CFG_DEBUG("[MSVERIFY]Start startup Check proc, infocode:%u", pstCb->uiInfocode);
    // Decided before the list is looked at: after a failed start there may be unfinished nodes for
    // which no request is on its way, and waiting for them would not end.
    if (pstCb->uiInfocode == CFG_MSVERIFY_STARTUP_FAILED || StopsVerification(pstCb->uiInfocode))
        return CFG_MsVerifyFsmRun(pstLocal, MS_VERIFY_EVT_INTERUPT, pstCb, nullptr);
    // An unfinished node means that an answer is still awaited, so no event is raised and the
    // stage stays as it is.
    if (const CFG_MSVERIFY_FILE_NODE *pstFile = NextFile(*pstCb)) {
        CFG_DEBUG("[MSVERIFY]Startup check fileNode, fileName[%s],bFinished[%u]", pstFile->szFileName,
                  pstFile->bFinished);
        return CFG_OK;
    }
    return CFG_MsVerifyFsmRun(pstLocal, MS_VERIFY_EVT_CUR_FINISH, pstCb, nullptr);
}

// ---- The files behind configuration points

uint32_t CFG_MsVerifyFsmEvtProc_StartIncrementFileVerify(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *)
{
    CFG_DEBUG("[MSVERIFY]start increment verify, type:%u", pstCb->uiVerifyType);
    uint32_t uiRet = CFG_MsVerifyFile_ConditionCheck(pstLocal, pstCb);
    if (uiRet) {
        Note("IncreVerify", pstCb->uiInfocode);
        CFG_DEBUG("[MSVERIFY]BeginIncrementFile error, uiRet:%u", uiRet);
    } else if ((uiRet = CFG_MsVerify_BeginIncrementFile(pstLocal, pstCb))) {
        // A stage that could not begin is coded like a difference. The trigger then ends this
        // stage and not the whole run, unless StopsVerification says so for this code.
        pstCb->uiInfocode = CFG_MSVERIFY_INCREMENT_DIFF;
        CMF_Diag(pstLocal->ThisCid, uiRet, "[MSVERIFY]Increment file verify not ok, errorCode=%u.", uiRet);
    }
    CFG_DEBUG("[MSVERIFY]StartIncrementFileVerify end, uiRet:%u", uiRet);
    return CFG_OK;
}

// Several conditions leave the stage without nodes and still return CFG_OK.
// CFG_MsIncrementVerifyFsmTrigger_CheckProc then finds nothing unfinished and goes on to the next
// stage.
uint32_t CFG_MsVerify_BeginIncrementFile(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    if (ConcernsOtherVs(*pstCb)) {
        CFG_DEBUG("[MSVERIFY]vsn not support increment file.");
        return CFG_OK;
    }
    // Differences of increment files are reported under system 0, the same alarm as for its
    // startup file. While it is active the comparison would add nothing, so it is left out; the
    // startup stage can clear the alarm when that file is found equal.
    if (CFG_IsVsFileMsVerifyAlarmExist(0, pstLocal)) {
        CFG_DEBUG("[MSVERIFY]BeginIncrementFile alarm exist");
        return CFG_OK;
    }
    if (!SavesEachCommit(pstLocal->stPolicy) || !CFG_IsSupportIncrFileCheck(pstLocal))
        return CFG_OK;
    if (uint32_t uiRet = CFG_MsVerify_CreateAllIncrementInfo(pstLocal, pstCb))
        return Fail(uiRet, "CreateIncrement");
    return Report(CFG_MsVerify_IncrementFileCheck(pstLocal, pstCb), "IncrementCheck");
}

// Tells whether increment files can be compared on this board; both boards ask. If the policy or
// the specification cannot be read the answer is true, so a failed lookup does not switch the
// check off.
bool CFG_IsSupportIncrFileCheck(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CONFIG_POLICY_REC stPolicy{};
    uint32_t uiVsSpec = 0;
    if (uint32_t uiRet = CFG_ConfigPolicyGet(&stPolicy, pstLocal)) {
        Fail(uiRet, "ConfigPolicy");
        return true;
    }
    if (uint32_t uiRet = DEP_GetPaf(CFG_SPEC_VIRTUAL_SYSTEMS, &uiVsSpec)) {
        Fail(uiRet, "GetPaf");
        return true;
    }
    CFG_DEBUG("StartupSaveMode %u, VsSpec %u\n", stPolicy.ucStartupSaveMode, uiVsSpec);
    // False needs all three: each commit is saved, uiVsSpec is not 0, and there are at least two
    // systems. With uiVsSpec at 8 and each commit saved, one system gives true and two give false.
    return !SavesEachCommit(stPolicy) || !uiVsSpec || pstLocal->stVrList.uiCount < 2;
}

// Adds the managing file first and then one node for each file that holds points after the base.
// The managing file's code is computed here, those of the others just before their requests.
uint32_t CFG_MsVerify_CreateAllIncrementInfo(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    CFG_DEBUG("[MSVERIFY]CreateAllIncrementInfo begin");
    uint32_t uiBase = 0, uiLast = 0;
    // Having no points is a normal state. If both numbers stay 0, the range is 1 to 0, the loop
    // below does not run, and the managing file is the one node added.
    if (uint32_t uiRet = CMF_DBDiff_GetEntirety(0, 0, &uiBase, &uiLast, pstLocal); uiRet && uiRet != PLT_ERR_NO_POINT) {
        CFG_DEBUG("[MSVERIFY]Get base and last number.");
        return Fail(uiRet, "GetPointErr");
    }
    pstCb->uiIncreBeginPoint = uiBase + 1;
    pstCb->uiIncreEndPoint = uiLast;
    CFG_MSVERIFY_FILE_NODE stBook{.uiFileType = CFG_MSVERIFY_FILE_MNG_INCREMENT};
    if (uint32_t uiRet = CFG_MsVerify_GetMngIncreFileCrc(stBook.szFileName, &stBook.uiFileLen, &stBook.uiFileCrc))
        return Fail(uiRet, "GetMngIncre");
    if (uint32_t uiRet = CFG_MsVerify_AddIncrementFileInfo(pstLocal, pstCb, &stBook))
        return uiRet;
    // Counted in 64 bits: with uiLast at 0xFFFFFFFF a 32-bit counter would wrap to 0 and the loop
    // would not end.
    for (uint64_t ullPoint = uint64_t(uiBase) + 1; ullPoint <= uiLast;) {
        CFG_MSVERIFY_FILE_NODE stFile{.uiFileType = CFG_MSVERIFY_FILE_INCREMENT,
                                      .uiBeginPoint = static_cast<uint32_t>(ullPoint)};
        if (uint32_t uiRet = CFG_MsVerify_GetIncrementInfo(stFile.uiBeginPoint, &stFile.uiEndPoint, &stFile.uiFileLen,
                                                           stFile.szFileName)) {
            CFG_DEBUG("[MSVERIFY]CreateAllIncrementInfo GetIncrementInfo error, uiRet=%u.", uiRet);
            return Fail(uiRet, "GetIncreInfo");
        }
        CFG_DEBUG("[MSVERIFY]GetIncrementInfo. uiStartPoint = %u, uiEndPoint = %u", stFile.uiBeginPoint,
                  stFile.uiEndPoint);
        if (uint32_t uiRet = CFG_MsVerify_AddIncrementFileInfo(pstLocal, pstCb, &stFile)) {
            CFG_DEBUG("[MSVERIFY]CreateAllIncrementInfo AddIncrementFileInfo error. uiRet=%u", uiRet);
            return uiRet;
        }
        // One file may hold several points, so the walk jumps behind its end. From base 10 to last
        // 30, a file for 11 to 20 leads to 21, and one for 21 to 30 leads to 31, which ends the
        // loop. The maximum guarantees progress if an end lies before its begin: 11 with end 0
        // goes on at 12.
        ullPoint = std::max<uint64_t>(ullPoint, stFile.uiEndPoint) + 1;
    }
    CFG_DEBUG("[MSVERIFY]CreateAllIncrementInfo end.");
    return CFG_OK;
}

// The name is the key of an increment node, so a name that is already listed is not added twice
// and the node there stays as it is.
uint32_t CFG_MsVerify_AddIncrementFileInfo(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb,
                                           const CFG_MSVERIFY_FILE_NODE *pstFile)
{
    if (CFG_MsVerify_GetIncreFileNode(pstCb, pstFile->szFileName)) {
        CFG_DEBUG("[MSVERIFY]increment file exist, fileName= %s", pstFile->szFileName);
        return CFG_OK;
    }
    return AddNode(*pstCb, *pstFile, pstLocal);
}

CFG_MSVERIFY_FILE_NODE *CFG_MsVerify_GetIncreFileNode(CFG_MSVERIFY_CB *pstCb, const char *szName)
{
    constexpr size_t IN_ANSWER = sizeof(CFG_MSVERIFY_FILE_RSP::szFileName);
    // The type is checked first, so a startup file with the same name is not taken for an
    // increment file.
    for (CFG_MSVERIFY_FILE_NODE &stFile : Files(*pstCb))
        if (IsIncrement(stFile) && !strncmp(stFile.szFileName, szName, IN_ANSWER))
            return &stFile;
    return nullptr;
}

uint32_t CFG_MsVerify_IncrementFileCheck(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb)
{
    CFG_MSVERIFY_FILE_NODE *pstFile = NextFile(*pstCb);
    if (!pstFile)
        return CFG_OK;
    // The managing file got its code when the list was made. An increment file is read now, when
    // its turn comes, and goes out as one piece.
    if (pstFile->uiFileType == CFG_MSVERIFY_FILE_INCREMENT) {
        // The name found here goes to a scratch buffer. The node keeps the name it was listed
        // under, since the answer is matched to the node by it.
        char szName[sizeof(pstFile->szFileName)] = "";
        if (uint32_t uiRet = CFG_MsVerify_GetIncreFileCrc(pstFile->uiBeginPoint, pstFile->uiEndPoint, szName,
                                                          &pstFile->uiFileLen, &pstFile->uiFileCrc, pstLocal))
            return Fail(uiRet, "GetIncreCrc");
    }
    return SendRequest(*pstCb, *pstFile, pstLocal);
}

uint32_t CFG_MsVerifyFsmEvtProc_AckIncrementFileProc(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *)
{
    // As in the startup stage, the old timer must be gone before the next request starts a new
    // one.
    CFG_MsVerify_StopAckWaitTimer(pstLocal, pstCb);
    CFG_DEBUG("[MSVERIFY]AckIncrementFileProc begin.");
    if (uint32_t uiRet = CFG_MsVerify_IncrementFileCheck(pstLocal, pstCb)) {
        CFG_DEBUG("[MSVERIFY]AckIncrementFileProc IncrementFileCheck error, uiInfocode=%u.", pstCb->uiInfocode);
        // The next request could not be made or sent. The code of the last answer is replaced, so
        // that the trigger sees the failure and not an earlier success.
        pstCb->uiInfocode = CFG_MSVERIFY_FAILED;
        Fail(uiRet, "Increment");
    } else {
        CFG_MsVerify_ManualVerifyMidRsp(pstLocal, pstCb, pstCb->uiInfocode);
    }
    CFG_DEBUG("[MSVERIFY]AckIncrementFileProc end.");
    return CFG_OK;
}

uint32_t CFG_MsIncrementVerifyFsmTrigger_CheckProc(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *)
{
    CFG_DEBUG("[MSVERIFY]IncrementVerifyFsmTrigger_CheckProc begin, infocode:%u", pstCb->uiInfocode);
    // Checked before anything else, so a code that stops the verification wins over the normal end
    // of the stage.
    if (StopsVerification(pstCb->uiInfocode)) {
        CFG_DEBUG("[MSVERIFY]IncrementVerifyFsmTrigger_CheckProc error, uiInfocode:%u", pstCb->uiInfocode);
        return CFG_MsVerifyFsmRun(pstLocal, MS_VERIFY_EVT_INTERUPT, pstCb, nullptr);
    }
    // One difference settles the stage, so the remaining nodes are not waited for. With another
    // code the stage stays open while an increment node is unfinished; startup nodes in the list
    // do not count.
    if (pstCb->uiInfocode != CFG_MSVERIFY_INCREMENT_DIFF)
        for (const CFG_MSVERIFY_FILE_NODE &stFile : Files(*pstCb))
            if (IsIncrement(stFile) && !stFile.bFinished)
                return CFG_OK;
    CFG_DEBUG("[MSVERIFY]IncrementVerifyFsmTrigger_CheckProc end");
    return CFG_MsVerifyFsmRun(pstLocal, MS_VERIFY_EVT_CUR_FINISH, pstCb, nullptr);
}

// ---- Checkpoints: whoever copied them knows

uint32_t CFG_MsVerifyFsmEvtProc_StartCheckPointFileVerify(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *)
{
    // No message is exchanged here. An active backup failure alarm of system 0 stands for
    // checkpoints that differ, and a run asked for from another virtual system is not told of it.
    pstCb->bCkpFileDiff = CFG_IsBackupFailAlarmExist(0, pstLocal) && !ConcernsOtherVs(*pstCb);
    if (pstCb->bCkpFileDiff)
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[MSVERIFY]checkpoint file inconsistent alarm is exsit.");
    return CFG_OK;
}

uint32_t CFG_MsCheckPointVerifyFsmTrigger_CheckProc(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb, void *)
{
    // No answer is awaited in this stage, so it ends as soon as it has begun.
    return CFG_MsVerifyFsmRun(pstLocal, MS_VERIFY_EVT_CUR_FINISH, pstCb, nullptr);
}

void CFG_MsVerify_FreeFileList(CFG_MSVERIFY_CB *pstCb)
{
    for (CFG_MSVERIFY_FILE_NODE &stFile : Files(*pstCb)) {
        // Unlinked before it is freed, so the list does not point at freed memory. Pointers to
        // nodes kept from earlier calls are invalid afterwards.
        PLT_ListRemove(&pstCb->stFileList, &stFile.stNode);
        FreeBlock(&stFile);
    }
}

// ---- The code of a piece

uint32_t CFG_MsVerify_GetCalculateFileCRCCodeWithRealSize(const char *szPath, uint32_t uiIndex, uint32_t *puiLen,
                                                          uint32_t *puiSegLen, uint32_t *puiCrc,
                                                          CFG_LOCAL_DATA *pstLocal)
{
    if (!KEL_VFS_IsFileExist(szPath)) {
        CFG_DEBUG("CalculateFileCRCCode:File is not exit , FileName = %s", szPath);
        return CFG_ERR_FILE_IS_NOT_EXIST;
    }
    // The length is signed, and a negative one means failure. It must be tested before the
    // conversion, which would turn -1 into 4294967295.
    const int32_t iLen = KEL_VFS_FileLength(szPath);
    if (iLen < 0) {
        CFG_DEBUG("KEL_VFS_FileLength Failed, FileSize:%d, FileName:%s", iLen, szPath);
        return Fail(CFG_ERR_FILE_READ_FAIL, "FileLength");
    }
    const auto uiLen = static_cast<uint32_t>(iLen);
    // The number of full pieces is also the index of the last one, which holds the remainder. If a
    // fragment were 1000 bytes, 2500 bytes would give pieces of 1000, 1000 and 500, and 2000 bytes
    // would give two full pieces and an empty third.
    const uint32_t uiWhole = uiLen / CFG_MSVERIFY_FRAGMENT;
    // An index equal to uiWhole is valid, even if that piece is empty. A larger one can come up
    // when the file has shrunk since the piece before.
    if (uiIndex > uiWhole) {
        CFG_DEBUG("KEL_VFS_FileLength Failed, Ret:%u, FileSize:%d, FileName:%s, BeginIndex:%d, TotalNum:%d",
                  CFG_ERR_FILE_READ_FAIL, iLen, szPath, uiIndex, uiWhole);
        return CFG_ERR_FILE_READ_FAIL;
    }
    *puiLen = uiLen;
    *puiSegLen = uiIndex < uiWhole ? CFG_MSVERIFY_FRAGMENT : uiLen % CFG_MSVERIFY_FRAGMENT;
    // Both lengths are already set at this point, so after a failure here the caller's values have
    // changed although there is no code.
    return CFG_MsVerify_CalculateCrc(szPath, uiIndex, *puiSegLen, uiLen, puiCrc, pstLocal);
}

uint32_t CFG_MsVerify_CalculateCrc(const char *szPath, uint32_t uiIndex, uint32_t uiSegLen, uint32_t uiFileLen,
                                   uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal)
{
    // Closes the file on each way out, including the failed seek and the failed read.
    std::unique_ptr<FILE, int (*)(FILE *)> file(CMF_VFS_FOpen(szPath, "rb"), fclose);
    if (!file)
        return Fail(CFG_ERR_FILE_READ_FAIL, "FOpen");
    // The offset is multiplied in 64 bits, so a large index cannot overflow before the seek.
    if (uint32_t uiRet = KEL_VFS_FSeek(file.get(), int64_t(uiIndex) * CFG_MSVERIFY_FRAGMENT, SEEK_SET)) {
        CFG_DEBUG("[MSVERIFY]KEL_VFS_FSeek Failed, RetCode:%d,FileName:%s", uiRet, szPath);
        return Fail(uiRet, "FSeek");
    }
    uint32_t uiCrc = 0;
    if (uint32_t uiRet = AddPiece(file.get(), szPath, uiSegLen, uiCrc, pstLocal))
        return uiRet;
    // The length of the whole file goes into the code after the piece, with its bytes swapped:
    // 1000 is 0x000003E8 and enters as 0xE8030000. So even an empty piece has a code that depends
    // on the file's size. Both boards must do this alike, or equal files would differ.
    const uint32_t uiLenBe = __builtin_bswap32(uiFileLen);
    *puiCrc = KEL_MakeCrc32bit(&uiLenBe, sizeof(uiLenBe), uiCrc);
    CFG_DEBUG("[MSVERIFY]The %s CRC is %#x\r\n", szPath, *puiCrc);
    return CFG_OK;
}

// ---- Messages

uint32_t CFG_ProcMsVerifyFile(uint32_t uiPhase, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    // The role is checked before the block is read. After it, the phase alone tells which side
    // this is: a request means the standby, an answer the active board.
    if (uint32_t uiRet = CheckVerifyPhase(uiPhase, pstLocal))
        return uiRet;
    return uiPhase == CFG_MSGTRANS_TYPE_ORG_REQ ? CFG_MsVerify_SlaveProcFileVerify(pstMsg, ppstRsp, pstLocal)
                                                : CFG_MsVerify_ProcFileVerifyRsp(pstMsg, pstLocal);
}

uint32_t CFG_MsVerify_CreateFileVerifyMsg(CFG_LOCAL_DATA *pstLocal, CFG_MSVERIFY_CB *pstCb,
                                          const CFG_MSVERIFY_FILE_NODE *pstFile, DMS_MSG **ppstReq)
{
    // The piece is described by the node, the whole range of points by the control block. FlowId
    // lets the standby see whether both boards are at the same configuration.
    CFG_MSVERIFY_FILE_REQ stReq{.OpType = CFG_BATCH_OPER_MSVERIFY_FILE,
                                .OpLen = sizeof(stReq) - BLOCK,
                                .uiLrID = pstFile->uiLrID,
                                .uiVrID = pstFile->uiVrID,
                                .FlowId = pstCb->uiFlowId,
                                .uiFileType = pstFile->uiFileType,
                                .uiFileLen = pstFile->uiFileLen,
                                .uiBeginIndex = pstFile->fragIndex,
                                .uiSegLen = pstFile->uiSegLen,
                                .uiFileCrc = pstFile->uiFileCrc,
                                .uiIncreBeginPoint = pstCb->uiIncreBeginPoint,
                                .uiIncreEndPoint = pstCb->uiIncreEndPoint,
                                .uiBeginPoint = pstFile->uiBeginPoint,
                                .uiEndPoint = pstFile->uiEndPoint};
    // As many bytes as the request's field has are copied, so the node's field must not be
    // smaller. The terminator must lie within them, because the standby rejects a name without
    // one.
    memcpy(stReq.szFileName, pstFile->szFileName, sizeof(stReq.szFileName));
    DMS_MSG *pstReq = NewVerifyRequest(*pstCb, sizeof(stReq), pstLocal);
    if (!pstReq)
        return Fail(CFG_ERR_CREATE_MSG_FAILED, "FileVerifyMsg");
    memcpy(CfgiHead(pstReq) + 1, &stReq, sizeof(stReq));
    *ppstReq = pstReq;
    return CFG_OK;
}

uint32_t CFG_MsVerify_ProcFileVerifyRsp(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[MSVERIFY]ProcFileVerifyRsp begin.");
    // Called by GoOnWithAnswer after the condition check has passed. A result other than 0
    // interrupts the run.
    auto Take = [&](CFG_MSVERIFY_CB *pstCb) {
        const uint32_t uiRet = CFG_MsVerify_ProcFileVerifyResult(pstRsp, pstCb, pstLocal);
        if (uiRet)
            CFG_DEBUG("[MSVERIFY]Save file verify result fail, return[0x%x]", uiRet);
        return uiRet;
    };
    const uint32_t uiRet = GoOnWithAnswer(CFG_MsVerifyFile_ConditionCheck, Take, pstLocal);
    CFG_DEBUG("[MSVERIFY]ProcFileVerifyRsp end.");
    return uiRet;
}

uint32_t CFG_MsVerify_ProcFileVerifyResult(DMS_MSG *pstRsp, CFG_MSVERIFY_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_MSVERIFY_FILE_RSP *pstResult = nullptr;
    if (uint32_t uiRet = CFG_MsVerify_GetFileVerifyResult(pstRsp, &pstResult))
        return uiRet;
    // Stored before the node is looked for, so the trigger sees the standby's code even if no node
    // fits the answer.
    pstCb->uiInfocode = pstResult->uiErrCode;
    // This must come before the result is processed. With fragNum 2 and fragIndex 1, processing
    // first would raise the index to 2, and the node would then be marked finished although its
    // last piece had not been compared.
    CFG_MsVerify_AckFreshStartupFileNode(pstCb, pstResult);
    return pstResult->uiFileType == CFG_MSVERIFY_FILE_STARTUP
               ? CFG_MsVerify_ProcStartupVerifyResult(&pstCb->stFileList, pstResult->uiVrID, pstResult->uiErrCode,
                                                      pstCb->bRecheck, pstLocal)
               : CFG_MsVerify_ProcIncrementVerifyResult(&pstCb->stFileList, pstResult->szFileName, pstResult->uiErrCode,
                                                        pstLocal);
}

uint32_t CFG_MsVerify_GetFileVerifyResult(DMS_MSG *pstRsp, const CFG_MSVERIFY_FILE_RSP **ppstResult)
{
    *ppstResult = VerifyBlock<CFG_MSVERIFY_FILE_RSP>(pstRsp);
    // The name is used as a string from here on, so an answer whose field has no terminator is
    // refused.
    if (*ppstResult && memchr((*ppstResult)->szFileName, 0, sizeof((*ppstResult)->szFileName)))
        return CFG_OK;
    CFG_DEBUG("[MSVERIFY]AckMsg error");
    return CFG_ERR_BASE;
}

void CFG_MsVerify_AckFreshStartupFileNode(CFG_MSVERIFY_CB *pstCb, const CFG_MSVERIFY_FILE_RSP *pstResult)
{
    constexpr size_t COMPARED = sizeof(pstResult->szFileName) - 1; // longer names came back cut
    for (CFG_MSVERIFY_FILE_NODE &stFile : Files(*pstCb)) {
        CFG_DEBUG("[MSVERIFY]Prepare ack fresh fileNode, vrId[%u], fileName[%s], fragNum[%u], fragIndex[%u]",
                  stFile.uiVrID, stFile.szFileName, stFile.fragNum, stFile.fragIndex);
        // A node is finished when the answer is for its last piece. With fragNum 2 the answers for
        // indexes 0 and 1 pass by, and the one for index 2 sets bFinished. Increment nodes have
        // both at 0 and are finished by their first answer.
        if (stFile.fragNum > stFile.fragIndex || stFile.uiVrID != pstResult->uiVrID ||
            stFile.uiFileType != pstResult->uiFileType || strncmp(stFile.szFileName, pstResult->szFileName, COMPARED))
            continue;
        stFile.bFinished = 1;
        CFG_DEBUG("[MSVERIFY]Ack fresh fileNode match, vrId[%u], fileName[%s], bFinished[%u]", stFile.uiVrID,
                  stFile.szFileName, stFile.bFinished);
        return;
    }
}

// Relies on CFG_MsVerify_AckFreshStartupFileNode having run for the same answer: bFinished tells
// whether an equal piece was the last one.
uint32_t CFG_MsVerify_ProcStartupVerifyResult(DLL_LIST *pstFileList, uint32_t uiVrID, uint32_t uiCode,
                                              uint32_t uiRecheck, CFG_LOCAL_DATA *pstLocal)
{
    CFG_MSVERIFY_FILE_NODE *pstFile = nullptr;
    for (CFG_MSVERIFY_FILE_NODE &stNode : ListOf<CFG_MSVERIFY_FILE_NODE>(*pstFileList))
        if (!pstFile && stNode.uiFileType == CFG_MSVERIFY_FILE_STARTUP && stNode.uiVrID == uiVrID)
            pstFile = &stNode;
    if (!pstFile)
        return CFG_ReportVsMsVerifyAlarmClear(uiVrID, pstLocal);
    if (CFG_IsInBakupDBCheckStatus(pstLocal)) { // asked by the check of the database's backup alone
        if (!uiCode)
            return CFG_DBRecoveryAutoSaveParaInit(pstLocal);
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[DBBakChk] MsVerify errcode %u", uiCode);
        return CFG_SetDBRecoveryAutoSave(pstLocal);
    }
    if (uiCode) {
        pstLocal->pstMsVerify->bStartupDiff = 1;
        // One differing piece settles the file, so the pieces after it are not asked for and the
        // next request is for another file.
        pstFile->bFinished = 1;
        pstFile->bConsistent = 0;
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[MSVERIFY]Msverify startup file is inconsistent.");
        NoteDifference(uiVrID, uiCode, pstLocal);
        // A difference is recorded in any case, but the alarm is raised only in a recheck.
        return uiRecheck == 1 ? CFG_ReportVsMsFileVerifyAlarm(uiVrID, pstLocal) : CFG_OK;
    }
    // The piece is equal but others follow. Moving the index makes the next
    // CFG_MsVerify_StartupFileCheck send the following piece of the same file.
    if (!pstFile->bFinished) {
        pstFile->fragIndex++;
        return CFG_OK;
    }
    // Reached when the last piece is equal, and so were those before it, since a difference would
    // have ended the file earlier. A failed clear is returned and interrupts the run.
    if (uint32_t uiRet = CFG_ReportVsMsVerifyAlarmClear(uiVrID, pstLocal))
        return Fail(uiRet, "VerifyAlarm");
    pstFile->bConsistent = 1;
    return CFG_OK;
}

uint32_t CFG_MsVerify_ProcIncrementVerifyResult(DLL_LIST *, const char *szName, uint32_t uiCode,
                                                CFG_LOCAL_DATA *pstLocal)
{
    CFG_MSVERIFY_CB &stCb = *pstLocal->pstMsVerify;
    CFG_MSVERIFY_FILE_NODE *pstFile = CFG_MsVerify_GetIncreFileNode(&stCb, szName);
    // An answer for a name that is not listed is dropped without stopping the run.
    if (!pstFile) {
        CFG_DEBUG("[MSVERIFY]file node not exist, filename=%s.", szName);
        return CFG_OK;
    }
    pstFile->bFinished = 1;
    pstFile->bConsistent = !uiCode;
    // Unlike startup files, an increment file raises the alarm at the first difference, under
    // system 0. The result of the alarm is logged and not returned, so a failed alarm does not
    // interrupt the run.
    if (uiCode) {
        NoteDifference(0, uiCode, pstLocal);
        const uint32_t uiRet = CFG_ReportVsMsFileVerifyAlarm(0, pstLocal);
        CFG_DEBUG("[MSVERIFY]ProcIncrementVerifyResult report alarm, uiRet=%u.", uiRet);
        return CFG_OK;
    }
    // The alarm speaks for the increment files as a whole. An equal file does not clear it while
    // others are still unfinished; that is left to the answer that finishes the last one.
    for (const CFG_MSVERIFY_FILE_NODE &stNode : Files(stCb))
        if (IsIncrement(stNode) && !stNode.bFinished)
            return CFG_OK;
    const uint32_t uiRet = CFG_ReportVsMsVerifyAlarmClear(0, pstLocal);
    CFG_DEBUG("[MSVERIFY]ProcIncrementVerifyResult clear alarm, uiRet=%u.", uiRet);
    return CFG_OK;
}

// ---- The standby

uint32_t CFG_MsVerify_SlaveProcFileVerify(DMS_MSG *pstReq, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[MSVERIFY]SlaveProcFileVerify begin.");
    const auto *pstBlock = VerifyBlock<CFG_MSVERIFY_FILE_REQ>(pstReq);
    // Size and terminator are checked before any field is used, since the name is later compared
    // and logged as a string.
    if (!pstBlock || !memchr(pstBlock->szFileName, 0, sizeof(pstBlock->szFileName))) {
        CFG_DEBUG("[MSVERIFY]Slave File verify wrong oplen.");
        return Fail(CFG_ERR_BASE, "SlaveFileVerifyOpLen");
    }
    if (pstBlock->OpType != CFG_BATCH_OPER_MSVERIFY_FILE) {
        CFG_DEBUG("[MSVERIFY]Slave File verify wrong optype.");
        return Fail(CFG_ERR_BASE, "SlaveFileVerifyOpType");
    }
    // Starts zeroed, which also ends the file name, because one byte less than its field is copied
    // into it.
    CFG_MSVERIFY_FILE_RSP stResult{};
    if (uint32_t uiRet = CFG_MsVerify_SlaveFileVerify(pstBlock, &stResult, pstLocal)) {
        CFG_DEBUG("[MSVERIFY]Slave File verify return 0x%x.", uiRet);
        return uiRet;
    }
    const uint32_t uiRet = CFG_MsVerify_SlaveCreateFileVerifyRsp(pstReq, &stResult, ppstRsp, pstLocal);
    CFG_DEBUG("[MSVERIFY]SlaveProcFileVerify end.");
    return uiRet;
}

// Fills the answer and returns CFG_OK whatever the comparison finds. A difference or a failed read
// travels in uiErrCode, so the active board gets an answer and need not wait for its timer.
uint32_t CFG_MsVerify_SlaveFileVerify(const CFG_MSVERIFY_FILE_REQ *pstReq, CFG_MSVERIFY_FILE_RSP *pstResult,
                                      CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("[MSVERIFY]SlaveFileVerify begin.");
    uint32_t uiCode = CFG_MSVERIFY_CHANGED;
    // Files are compared only if the request's FlowId equals this board's uiConfigID. Otherwise no
    // file is opened and the answer is CFG_MSVERIFY_CHANGED.
    if (pstReq->FlowId != pstLocal->uiConfigID)
        CFG_DEBUG("[MSVERIFY]FlowId check fail, slaveflowid=%u, masterflowid=%u.", pstLocal->uiConfigID,
                  pstReq->FlowId);
    else
        uiCode = pstReq->uiFileType == CFG_MSVERIFY_FILE_STARTUP ? CFG_MsVerify_SlaveCheckStartupFile(pstReq, pstLocal)
                                                                 : CFG_MsVerify_SlaveCheckIncreFile(pstReq, pstLocal);
    pstResult->OpType = CFG_BATCH_OPER_MSVERIFY_FILE;
    pstResult->OpLen = sizeof(*pstResult) - BLOCK;
    pstResult->uiErrCode = uiCode;
    pstResult->uiVrID = pstReq->uiVrID;
    pstResult->uiFileType = pstReq->uiFileType;
    // A longer name goes back cut. CFG_MsVerify_AckFreshStartupFileNode compares just as many
    // characters, so it still finds the node.
    memcpy(pstResult->szFileName, pstReq->szFileName, sizeof(pstResult->szFileName) - 1);
    if (uiCode)
        CMF_Diag(pstLocal->ThisCid, CFG_OK,
                 "[MSVERIFY]Master and slave file not same, vrId=%u, errorCode=%u, fileName=%s.", pstReq->uiVrID,
                 uiCode, pstReq->szFileName);
    CFG_DEBUG("[MSVERIFY]SlaveFileVerify end.");
    return CFG_OK;
}

// Goes from cheap to costly: name, existence, length, and last the code of the piece. What was
// seen to differ gives CFG_MSVERIFY_STARTUP_DIFF; what could not be read gives
// CFG_MSVERIFY_FAILED.
uint32_t CFG_MsVerify_SlaveCheckStartupFile(const CFG_MSVERIFY_FILE_REQ *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    char szName[256] = "", szPath[256] = "";
    CFG_GetNextStartupFile(pstReq->uiLrID, pstReq->uiVrID, szName, pstLocal);
    if (strncmp(szName, pstReq->szFileName, sizeof(pstReq->szFileName) - 1))
        return CFG_MSVERIFY_STARTUP_DIFF;
    // The names are equal here, so the active board has no startup file either, and its request
    // must carry the code 0.
    if (!*szName)
        return pstReq->uiFileCrc ? CFG_MSVERIFY_STARTUP_DIFF : CFG_MSVERIFY_OK;
    if (CFG_MakeStartupFullPath(pstReq->uiLrID, pstReq->uiVrID, szName, szPath, pstLocal) ||
        !KEL_VFS_IsFileExist(szPath)) {
        CFG_DEBUG("KEL_VFS_IsFileExist Failed, FileName:%s", szPath);
        return CFG_MSVERIFY_STARTUP_DIFF;
    }
    const int32_t iLen = KEL_VFS_FileLength(szPath);
    if (iLen < 0) {
        Fail(CFG_ERR_FILE_READ_FAIL, "FileLength");
        return CFG_MSVERIFY_FAILED;
    }
    // The length of the whole file is compared with the first piece already, so files of different
    // size are told apart without being read. It also makes the pieces of both boards fall on the
    // same bounds.
    if (static_cast<uint32_t>(iLen) != pstReq->uiFileLen)
        return CFG_MSVERIFY_STARTUP_DIFF;
    uint32_t uiCrc = 0;
    if (uint32_t uiRet =
            CFG_MsVerify_GetSlaveFileCrc(szPath, pstReq->uiBeginIndex, pstReq->uiSegLen, &uiCrc, pstLocal)) {
        CFG_DEBUG("[MSVERIFY]Get slave file crc failed, return 0x%x, vrId 0x%x", uiRet, pstReq->uiVrID);
        Fail(uiRet, "getslavefile");
        return CFG_MSVERIFY_FAILED;
    }
    return uiCrc == pstReq->uiFileCrc ? CFG_MSVERIFY_OK : CFG_MSVERIFY_STARTUP_DIFF;
}

uint32_t CFG_MsVerify_GetSlaveFileCrc(const char *szPath, uint32_t uiIndex, uint32_t uiSegLen, uint32_t *puiCrc,
                                      CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLen = 0, uiOwnSegLen = 0;
    if (uint32_t uiRet =
            CFG_MsVerify_GetCalculateFileCRCCodeWithRealSize(szPath, uiIndex, &uiLen, &uiOwnSegLen, puiCrc, pstLocal))
        return uiRet;
    // The piece is cut by this board's own file. If its length is not the requested one, for
    // instance because the file changed after the caller measured it, the codes would not be
    // comparable, and this is a failure rather than a difference.
    return uiOwnSegLen == uiSegLen ? CFG_OK : Fail(CFG_ERR_FILE_READ_FAIL, "SegLen");
}

uint32_t CFG_MsVerify_SlaveCheckIncreFile(const CFG_MSVERIFY_FILE_REQ *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    // A board that cannot compare increment files answers that they are equal, so the active board
    // raises no alarm for it.
    if (!CFG_IsSupportIncrFileCheck(pstLocal))
        return CFG_MSVERIFY_OK;
    if (CFG_MsVerify_SlaveCompareConfigPoint(pstReq, pstLocal))
        return CFG_MSVERIFY_INCREMENT_DIFF;
    char szName[sizeof(pstReq->szFileName)] = "";
    // Starts as an error, so a file type that neither branch knows ends as a difference.
    uint32_t uiLen = 0, uiCrc = 0, uiRet = CFG_ERR_BASE;
    if (pstReq->uiFileType == CFG_MSVERIFY_FILE_INCREMENT)
        uiRet =
            CFG_MsVerify_GetIncreFileCrc(pstReq->uiBeginPoint, pstReq->uiEndPoint, szName, &uiLen, &uiCrc, pstLocal);
    else if (pstReq->uiFileType == CFG_MSVERIFY_FILE_MNG_INCREMENT)
        uiRet = CFG_MsVerify_GetMngIncreFileCrc(szName, &uiLen, &uiCrc);
    constexpr size_t COMPARED = sizeof(CFG_MSVERIFY_FILE_RSP::szFileName);
    // The code and the name decide. The length is used in the message below and is not compared.
    if (!uiRet && uiCrc == pstReq->uiFileCrc && !strncmp(szName, pstReq->szFileName, COMPARED))
        return CFG_MSVERIFY_OK;
    CFG_DEBUG("[MSVERIFY]own %s %u 0x%x, master's %s %u 0x%x", szName, uiLen, uiCrc, pstReq->szFileName,
              pstReq->uiFileLen, pstReq->uiFileCrc);
    return CFG_MSVERIFY_INCREMENT_DIFF;
}

// Checks whether this board can read its own points; the request is not used. Having no points, or
// points that are older than the database, is accepted here and left to the comparison of the
// files.
uint32_t CFG_MsVerify_SlaveCompareConfigPoint(const CFG_MSVERIFY_FILE_REQ *, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBase = 0, uiLast = 0;
    const uint32_t uiRet = CMF_DBDiff_GetEntirety(0, 0, &uiBase, &uiLast, pstLocal);
    if (!uiRet || uiRet == PLT_ERR_NO_POINT)
        return CFG_OK;
    if (uiRet == PLT_ERR_POINTS_OLDER) {
        CMF_Diag(pstLocal->ThisCid, uiRet,
                 "[MSVERIFY]slave diff file point all less than rdb. BaseNumber=%u, LastNumber=%u.", uiBase, uiLast);
        return CFG_OK;
    }
    CFG_DEBUG("[MSVERIFY]Get base and last number.");
    return Fail(uiRet, "GetPointErr");
}

uint32_t CFG_MsVerify_SlaveCreateFileVerifyRsp(DMS_MSG *pstReq, const CFG_MSVERIFY_FILE_RSP *pstResult,
                                               DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal)
{
    // The answer is built from the request, whose transaction number and sender it needs, so
    // pstReq must still be valid here.
    DMS_MSG *pstRsp = NewVerifyAnswer(pstReq, sizeof(*pstResult), pstLocal);
    if (!pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "[MSVERIFY]MsgAlloc");
    memcpy(CfgiHead(pstRsp) + 1, pstResult, sizeof(*pstResult));
    *ppstRsp = pstRsp;
    return CFG_OK;
}

// ---- The alarm of each virtual system

bool CFG_IsVsFileMsVerifyAlarmExist(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // The list of active alarms is the one record of what has been reported. Raising and clearing
    // both ask it first.
    return CFG_ActiveAlarmGet(uiVrID, CFG_ALARM_STARTUP_NOT_SYNC, 0, 0, 0, pstLocal) != nullptr;
}

uint32_t CFG_ReportVsMsFileVerifyAlarm(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_IsVsFileMsVerifyAlarmExist(uiVrID, pstLocal)) {
        CFG_DEBUG("[MSVERIFY]File alarm exist, not report again. vsId=%u", uiVrID);
        return CFG_OK;
    }
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    // On success this also enters the alarm in the list, so the next call for the same system
    // stops at the check above. After a failure there is no entry, and the next difference tries
    // again.
    if (uint32_t uiRet = SendVerifyAlarm(CFG_ALARM_RAISE, CFG_ALARM_STARTUP_NOT_SYNC, uiVrID, stNow, pstLocal)) {
        CFG_DEBUG("[MSVERIFY]Report file alarm not success, vrId=%u, ret=%u", uiVrID, uiRet);
        return uiRet;
    }
    CFG_DEBUG("[MSVERIFY]New file alarm add, vrId=%u,startTime[%u-%u-%u %u:%u:%u]", uiVrID, stNow.usYear, stNow.ucMonth,
              stNow.ucDay, stNow.ucHour, stNow.ucMinute, stNow.ucSecond);
    return CFG_OK;
}

uint32_t CFG_ReportVsMsVerifyAlarmClear(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // Clearing an alarm that is not active is a success, so callers may clear after each good
    // result without asking first.
    if (!CFG_IsVsFileMsVerifyAlarmExist(uiVrID, pstLocal)) {
        CFG_DEBUG("[MSVERIFY]File alarm not exist. vrId=%u", uiVrID);
        return CFG_OK;
    }
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    if (uint32_t uiRet = SendVerifyAlarm(CFG_ALARM_CLEAR, CFG_ALARM_STARTUP_NOT_SYNC, uiVrID, stNow, pstLocal)) {
        CFG_DEBUG("[MSVERIFY]Report file alarm not success, vrId=%u, ret=%u", uiVrID, uiRet);
        return uiRet;
    }
    CFG_DEBUG("[MSVERIFY]DB alarm alarm cleared, vrId=%u, endTime[%u-%u-%u %u:%u:%u].", uiVrID, stNow.usYear,
              stNow.ucMonth, stNow.ucDay, stNow.ucHour, stNow.ucMinute, stNow.ucSecond);
    return CFG_OK;
}

uint32_t CFG_ReportAllFileMsVerifyAlarmClear(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK;
    for (const CFG_ACTIVE_ALARM &stAlarm : ListOf<CFG_ACTIVE_ALARM>(pstLocal->stDebug.stActiveAlarmList)) {
        // Copied before the clear, which deletes this alarm from the list; stAlarm must not be
        // read after that, yet the message below needs the number.
        const uint32_t uiVrID = stAlarm.uiVsId;
        if (stAlarm.uiAlarmId != CFG_ALARM_STARTUP_NOT_SYNC)
            continue;
        // A failed clear is logged and the loop goes on, so one system does not keep the others
        // from being cleared.
        if ((uiRet = CFG_ReportVsMsVerifyAlarmClear(uiVrID, pstLocal)))
            CMF_Diag(pstLocal->ThisCid, uiRet, "[MSVERIFY]File alarm clear not success, vrId=%u, ret=%u.", uiVrID,
                     uiRet);
    }
    return uiRet;
}

void CFG_DealWithVsFileVerifyAlarm(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    // If the alarm cannot be cleared the node is left unmarked, so the result of a running
    // verification still counts for this system.
    if (uint32_t uiRet = CFG_ReportVsMsVerifyAlarmClear(uiVrID, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "[MSVERIFY]Report file alarm clear not success, vrId=%u, ret=%u", uiVrID,
                 uiRet);
        return;
    }
    CFG_IgnoreVsVerifyResult(uiVrID, pstLocal);
}

void CFG_IgnoreVsVerifyResult(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_MSVERIFY_CB *pstCb = pstLocal->pstMsVerify;
    // The startup nodes are made in the startup stage, so before it there is nothing to mark. The
    // comparison relies on the states being numbered in the order of the run.
    if (!pstCb || pstCb->enState < CFG_MS_VERIFY_STATE_STARTUP)
        return;
    for (CFG_MSVERIFY_FILE_NODE &stFile : Files(*pstCb))
        if (stFile.uiFileType == CFG_MSVERIFY_FILE_STARTUP && stFile.uiVrID == uiVrID)
            stFile.bIgnore = 1;
}
