/*
 * Builds the requests that the component makes in its own name, and sends some of them. Most go
 * through Create, which allocates the message and fills its head; the blocks are then appended
 * with OwnBlocks. The number of blocks and the data length are fixed at allocation, so each
 * function works out its layout first and must append just that. Functions that return a message
 * leave it to their caller, while those that send pass it to CFG_MsgSend and must not touch it
 * again. Transaction numbers are either new or given by the caller.
 */
#include "frame/message/own_request.h"

#include "checkpoint/checkpoint_file.h"
#include "file/configuration_file.h"
#include "file/startup/boot_startup.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "session/end_session.h"

namespace
{

constexpr uint32_t HEAD = sizeof(CFG_CFGI_MSG_HDR);
constexpr uint32_t SAVE_CKP_KIND = 118;
constexpr uint32_t COMP_NETCONF = 151;

// A request in the component's name with its head complete; null when memory is short.
DMS_MSG *Create(uint32_t uiSender, uint32_t uiTransNo, uint8_t ucMsgType, uint16_t usSessionId, uint16_t usBlockNum,
                uint32_t uiDataLen, uint8_t ucPhase = CFG_MSGTRANS_TYPE_ORG_REQ)
{
    // uiDataLen counts the blocks with their heads but not the message's head. It must fit into 16
    // bits, as usDataLen holds no more.
    DMS_MSG *pstMsg = CFG_MsgAlloc(&uiSender, uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, uiDataLen);
    if (!pstMsg)
        return nullptr;
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    stHead.ucMsgType = ucMsgType;
    stHead.usSessionId = usSessionId;
    stHead.uiSenderId = uiSender;
    stHead.usBlockNum = usBlockNum;
    // The marker bits share the byte with the phase: an original request gets 0xC0 and an
    // intermediate one 0xC1. CfgiPhase masks them away again.
    stHead.usTransType = CFG_PHASE_OWN_REQUEST | ucPhase;
    stHead.usDataLen = static_cast<uint16_t>(uiDataLen);
    return pstMsg;
}

// The result of the allocation is not looked at; the number stays CFG_TRANS_NONE if none is filled
// in.
uint32_t NextTransNo(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiTransNo = CFG_TRANS_NONE;
    CFG_AllocMsgTransID(pstLocal, &uiTransNo);
    return uiTransNo;
}

// The default argument is evaluated at the call, so the trace shows the place of the caller and
// not this function. Passing at on explicitly would lose that.
void Trace(const char *szItem, std::source_location at = std::source_location::current())
{
    CMF_DBG_Report(0, CFG_OK, 0, 0, szItem, at.file_name(), at.line(), at.function_name());
}

// Where the DBMS can put a first database under the name that the next start looks for.
uint32_t PrepareSavePath(const char *szFile, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    // szPath must have room for CFG_PATH_LEN characters, the size that is passed on below.
    char szDir[255] = "";
    if (uint32_t uiRet = CMF_GetTimestampDir(szDir, sizeof(szDir)))
        return Fail(uiRet, "GetTimestampDir");
    uint32_t uiRet = CFG_GetTmpFullFileName(szFile, szDir, szPath, CFG_PATH_LEN, pstLocal);
    // The directory is of no use without a file name in it, so it is removed again.
    if (uiRet && szDir[0])
        CMF_DeleteDir(szDir);
    return uiRet ? Fail(uiRet, "GetTmpFullFile") : CFG_OK;
}

} // namespace

// The caller still has to append exactly usBlockNum blocks that fill uiDataLen bytes, heads
// included.
DMS_MSG *NewOwnRequest(uint8_t ucMsgType, uint16_t usSessionId, uint16_t usBlockNum, uint32_t uiDataLen,
                       CFG_LOCAL_DATA *pstLocal)
{
    return Create(pstLocal->ThisCid, NextTransNo(pstLocal), ucMsgType, usSessionId, usBlockNum, uiDataLen);
}

// Builds an action with one atom by way of the CMF functions rather than Create, and so sets the
// receiver, session, domain and transaction number itself. The session must exist, because the
// domain is taken from it. The caller owns the result.
DMS_MSG *NewOwnAction(uint16_t usSessionId, uint32_t uiTransNo, uint32_t uiReceiver, uint32_t uiClassId,
                      const void *pvRec, uint32_t uiLen, uint32_t uiFieldNum, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    if (DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal)) {
        Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "OwnAction");
        return nullptr;
    }
    DMS_MSG *pstMsg = nullptr;
    uint32_t uiRet = CMF_CreateInitMsg(CFG_APPCFGI_ACTION, pstLocal->ThisCid, &pstMsg);
    // Takes the message over as soon as it exists, so that it is freed when the atom cannot be
    // added. release() below gives it up only after every step has succeeded.
    Msg msg(pstMsg);
    if (uiRet == CFG_OK)
        uiRet = CMF_AddAtom(pstMsg, 0, uiClassId, uiLen, pvRec, uiFieldNum);
    if (uiRet) {
        Fail(uiRet, "OwnAction");
        return nullptr;
    }
    CFG_CommMsgRecvIdSet(pstMsg, uiReceiver);
    CMF_SetSessionID(pstMsg, usSessionId);
    CMF_SetLRID(pstMsg, uiLrID);
    CMF_SetVRID(pstMsg, uiVrID);
    // This field is big-endian at all times, unlike the session and domain set above through their
    // functions.
    pstMsg->uiTransNoBe = __builtin_bswap32(uiTransNo);
    return msg.release();
}

// Asks first whether a first save is wanted, since that decides how many blocks the message needs.
// The kind of the request travels in usCmdFlag. *ppstMsg is written only on success and then
// belongs to the caller.
uint32_t CFG_MakeDataReadyReqMsg(uint32_t uiReceiver, uint16_t usSessionId, uint16_t usKind, DMS_MSG **ppstMsg,
                                 CFG_LOCAL_DATA *pstLocal)
{
    if (!ppstMsg || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "MakeDataReady");
    uint32_t uiNeedSave = 0;
    char szSavePath[CFG_PATH_LEN] = "";
    // The first save is an extra: without it the DBMS must hear that the data are ready all the same.
    if (uint32_t uiRet =
            CFG_GetTmpSavePathWhenSendDataRdyReqToDbms(usSessionId, usKind, &uiNeedSave, szSavePath, pstLocal)) {
        Fail(uiRet, "GetTmpSavePath");
        uiNeedSave = 0;
    }
    bool bDbms = usKind == CFG_DATA_READY_DBMS;
    bool bReady =
        pstLocal->CompState == CFG_COMP_STATE_DATA_READY || pstLocal->CompState == CFG_COMP_STATE_FIRST_BUILDRUN_WAIT;
    // The startup file is named only while the component is not ready, whereas a save path is
    // given only in CFG_COMP_STATE_DATA_READY. The two path blocks therefore exclude each other as
    // long as the state stays the same.
    bool bStartupFile = bDbms && !bReady;
    constexpr uint32_t PATH_BLOCK = sizeof(CFG_CFGI_BLOCK) + CFG_PATH_LEN;
    // With one path the message has 1 + 1 = 2 blocks, and its data are one bare block head plus
    // one PATH_BLOCK.
    uint32_t uiPaths = (uiNeedSave != 0) + bStartupFile;
    DMS_MSG *pstMsg = Create(pstLocal->ThisCid, NextTransNo(pstLocal), CFG_CFGI_DATA_READY, usSessionId,
                             static_cast<uint16_t>(1 + uiPaths), sizeof(CFG_CFGI_BLOCK) + uiPaths * PATH_BLOCK);
    if (!pstMsg)
        return Fail(CFG_ERR_MALLOC_FAILED, "DataReadyMsg");
    CfgiHead(pstMsg)->usCmdFlag |= usKind;
    OwnBlocks blocks(pstMsg);
    // The first block has no value; its type alone tells the DBMS whether the component was ready.
    blocks.Add(bDbms && bReady ? CFG_BLOCK_DBMS_DATA_READY : CFG_BLOCK_DATA_READY);
    if (uiNeedSave)
        blocks.Add(CFG_BLOCK_SAVE_PATH, CFG_PATH_LEN, szSavePath, CFG_PATH_LEN);
    if (bStartupFile) {
        const uint32_t uiLrID = OwnLogicalSystem();
        if (const CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(uiLrID, 0, pstLocal))
            blocks.Add(CFG_BLOCK_STARTUP_FILE, CFG_PATH_LEN, pstVrCb->LsStartupFile,
                       static_cast<uint32_t>(strnlen(pstVrCb->LsStartupFile, CFG_FILE_NAME_LEN)));
    }
    // The receiver is used for this line only. The message gets its address when it is sent.
    CFG_DEBUG("cfg send data ready to 0x%08x", uiReceiver);
    *ppstMsg = pstMsg;
    return CFG_OK;
}

uint32_t CFG_SendDataReadyReq(uint32_t uiReceiver, uint16_t usSessionId, uint16_t usKind, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = nullptr;
    if (uint32_t uiRet = CFG_MakeDataReadyReqMsg(uiReceiver, usSessionId, usKind, &pstMsg, pstLocal))
        return Fail(uiRet, "MakeDataReady");
    return CFG_MsgSend(uiReceiver, pstMsg, pstLocal);
}

// Decides whether the DBMS should write a first database file, and if so makes the path for it. A
// case that needs no save returns CFG_OK with *puiNeedSave at 0, so the return value alone does
// not tell whether szPath is filled.
uint32_t CFG_GetTmpSavePathWhenSendDataRdyReqToDbms(uint16_t usSessionId, uint16_t usKind, uint32_t *puiNeedSave,
                                                    char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    if (!puiNeedSave || !szPath || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetTmpSavePath");
    *puiNeedSave = 0;
    if (usKind != CFG_DATA_READY_DBMS)
        return CFG_OK;
    uint32_t uiLrID = pstLocal->uiLrID, uiVrID = 0, uiFromText = 0;
    if (DEP_SessionGetActiveLrVrIdBySsnId(usSessionId, &uiLrID, &uiVrID)) {
        // Set again because the failed call may have changed them.
        uiLrID = pstLocal->uiLrID;
        uiVrID = 0;
    }
    CFG_IsNullOrBuildrunStart(uiLrID, uiVrID, &uiFromText, pstLocal);
    uint32_t uiPolicy = CFG_SaveDatJustContainDbPolicyIsEnable(pstLocal);
    uint32_t uiHaRole = pstLocal->stBackupCb.HaRole;
    // All four conditions must hold for a save. CFG_COMP_STATE_FIRST_BUILDRUN_WAIT is not enough
    // here, although CFG_MakeDataReadyReqMsg counts it as ready.
    if (!uiPolicy || pstLocal->CompState != CFG_COMP_STATE_DATA_READY || uiHaRole == 1 || !uiFromText) {
        Trace("NoNeedSavInitDat");
        CFG_DEBUG("no need save dat when dataready,isEnableDatSave=%u, cmdFlag=%u, CompState=%u,harole=%u, "
                  "current_startup_policy=%u;",
                  uiPolicy, usKind, pstLocal->CompState, uiHaRole, pstLocal->CurrStartupPolicy);
        return CFG_OK;
    }
    char szNext[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetNextStartupFileFromFlash(szNext, pstLocal))
        return Fail(uiRet, "GetNextStartup");
    // The save uses the name of the next startup file, so it makes sense only when that name is
    // one of a database file.
    if (!CFG_IsDatFile(szNext, pstLocal)) {
        Trace("PdtNxtCfgNotDat");
        CFG_DEBUG("Pdt next config file (%s) is not dat file , no need save dat when dataready;", szNext);
        return CFG_OK;
    }
    // Comes after all the checks, because it obtains a directory that would otherwise have to be
    // removed again.
    if (uint32_t uiRet = PrepareSavePath(szNext, szPath, pstLocal))
        return uiRet;
    Trace("NeedSavInitDat");
    CFG_DEBUG("Need save dat when dataready , tempPath = %s,isEnableDatSave=%u, cmdFlag=%u, CompState=%u,harole=%u, "
              "current_startup_policy=%u;",
              szPath, uiPolicy, usKind, pstLocal->CompState, uiHaRole, pstLocal->CurrStartupPolicy);
    *puiNeedSave = 1;
    return CFG_OK;
}

// Makes a save request with a single block that holds path, domain and kind. Null means a path
// that CopyText refused, a missing pstLocal or a lack of memory; otherwise the caller owns the
// message.
DMS_MSG *CFG_CreateSaveCkpReq(uint16_t usSessionId, uint32_t uiTransNo, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SAVE_CKP_BLOCK stBlock{};
    if (!pstLocal || CopyText(stBlock.szPath, szPath)) {
        Fail(CFG_ERR_PARA_INVALID, "SaveCkpPath");
        return nullptr;
    }
    uint32_t uiVrID = 0;
    DEP_SessionGetDomainIDBySessId(usSessionId, &stBlock.uiLrID, &uiVrID, pstLocal);
    // The session's uiVrID counts only with uiVsMode set; without it the block carries 0xFFFFFFFF
    // whatever the session says.
    stBlock.uiVrID = pstLocal->uiVsMode ? uiVrID : 0xFFFFFFFF;
    stBlock.uiKind = SAVE_CKP_KIND;
    DMS_MSG *pstMsg =
        Create(pstLocal->ThisCid, uiTransNo, CFG_CFGI_SAVE, usSessionId, 1, sizeof(CFG_CFGI_BLOCK) + sizeof(stBlock));
    if (pstMsg)
        OwnBlocks(pstMsg).Add(CFG_BLOCK_SAVE_CKP, sizeof(stBlock), &stBlock, sizeof(stBlock));
    else
        Fail(CFG_ERR_MALLOC_FAILED, "SaveCkpMsgNull");
    return pstMsg;
}

// Recognises what CFG_CreateSaveCkpReq builds. The message type is not enough, so the first
// block's type, its exact length and the kind inside it must match as well.
bool IsCheckpointRequest(const DMS_MSG &stReq)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    CFG_SAVE_CKP_BLOCK stBlock{};
    if (stReq.ucMsgType != CFG_CFGI_SAVE || CFG_GetBlockHeader(&stReq, 0, &pstBlock) || !pstBlock ||
        pstBlock->usType != CFG_BLOCK_SAVE_CKP || pstBlock->usLen != sizeof(stBlock))
        return false;
    // The length has been compared with the structure's size before, so the copy stays within the
    // block. Copying also avoids relying on the alignment of the message.
    memcpy(&stBlock, pstBlock + 1, sizeof(stBlock));
    return stBlock.uiKind == SAVE_CKP_KIND;
}

uint32_t CFG_SendSaveCkpReq(uint16_t usSessionId, uint32_t uiTransNo, uint32_t uiReceiver, const char *szPath,
                            CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = CFG_CreateSaveCkpReq(usSessionId, uiTransNo, szPath, pstLocal);
    // Only null is seen here, so a refused path is returned as CFG_ERR_MALLOC_FAILED too.
    if (!pstMsg)
        return CFG_ERR_MALLOC_FAILED;
    return Report(CFG_MsgSend(uiReceiver, pstMsg, pstLocal), "CkpMsgSend");
}

// Sends one request with a block for each checkpoint file. If a single path cannot be formed, the
// message is freed and nothing is sent, so the DBMS never gets part of the list. An empty list
// counts as success.
uint32_t CFG_SendDelCkpMsg2Dbms(uint32_t uiReceiver, uint16_t usSessionId, uint32_t uiTransNo,
                                const uint32_t *puiCommitId, uint32_t uiNum, uint32_t uiLabelled, uint32_t uiVrID,
                                CFG_LOCAL_DATA *pstLocal)
{
    if (!puiCommitId || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DelCkp");
    if (uiNum == 0) {
        CFG_DEBUG("no checkpoint will be del ");
        return CFG_OK;
    }
    constexpr uint32_t BLOCK = sizeof(CFG_CFGI_BLOCK) + CFG_PATH_LEN;
    // Dividing the room by the block size checks the number before it is multiplied, so uiNum *
    // BLOCK cannot overflow. Too many checkpoints end in the same error as a lack of memory.
    Msg msg(uiNum <= (PLT_MSG_MAX - HEAD) / BLOCK ? Create(pstLocal->ThisCid, uiTransNo, CFG_CFGI_DELETE_CKP,
                                                           usSessionId, static_cast<uint16_t>(uiNum), uiNum * BLOCK)
                                                  : nullptr);
    if (!msg)
        return Fail(CFG_ERR_MALLOC_FAILED, "DelCkpMsg");
    OwnBlocks blocks(msg.get());
    for (uint32_t n = 0; n < uiNum; ++n) {
        // Cleared for each checkpoint, because the whole buffer goes into the block and would
        // otherwise carry the rest of a longer path before it.
        char szPath[CFG_PATH_LEN] = "";
        // Only the value 1 selects the files of labelled checkpoints; every other value means the
        // plain ones.
        auto *pfnPath = uiLabelled == 1 ? CFG_GetLabelCkpFileFullPath : CFG_GetCkpFileFullPath;
        if (uint32_t uiRet = pfnPath(uiVrID, puiCommitId[n], szPath, sizeof(szPath), pstLocal))
            return Fail(uiRet, "GetCkpFile");
        blocks.Add(CFG_BLOCK_DELETE_CKP, CFG_PATH_LEN, szPath, CFG_PATH_LEN);
        CFG_DEBUG("CFG delete ckp commitid %u, ckpnum %u\n", puiCommitId[n], uiNum);
    }
    CFG_DEBUG("cfg send del checkpoint to dbms");
    return CFG_MsgSend(uiReceiver, msg.release(), pstLocal);
}

DMS_MSG *CFG_CreateYesNoMidAlterReq(uint16_t usSessionId, uint32_t uiTransNo, uint32_t uiInfoCode,
                                    CFG_LOCAL_DATA *pstLocal)
{
    // The block's length covers its first value only; the question and its end follow.
    struct {
        uint32_t uiRes1 = 0;
        uint16_t usRes2 = 0;
        uint8_t ucKind = 2, ucRes3 = 0;
        uint32_t uiInfoCode;
        uint8_t aucRes4[16] = {};
    } stQuestion = {.uiInfoCode = uiInfoCode};
    // The 8 bytes are uiRes1, usRes2, ucKind and ucRes3 (4 + 2 + 1 + 1). The code and the 16 zero
    // bytes make up the other 20, so the message is allocated for all 28.
    constexpr uint32_t ANNOUNCED = 8;
    static_assert(sizeof(stQuestion) == 28);
    DMS_MSG *pstMsg = pstLocal ? Create(pstLocal->ThisCid, uiTransNo, CFG_CFGI_MID_ALTER, usSessionId, 1,
                                        sizeof(CFG_CFGI_BLOCK) + sizeof(stQuestion), CFG_MSGTRANS_TYPE_MID_REQ)
                               : nullptr;
    if (!pstMsg) {
        Fail(CFG_ERR_MALLOC_FAILED, "pMsgAlloc");
        return nullptr;
    }
    OwnBlocks(pstMsg).Add(CFG_BLOCK_YESNO, ANNOUNCED, &stQuestion, sizeof(stQuestion));
    return pstMsg;
}

// Tells an agent an information code, with an optional text as its parameter. Nothing is sent when
// the receiver is the component itself, and that counts as success.
uint32_t CFG_NotifyInfoMsg2AgentByPID(uint32_t uiAgentPid, uint16_t usSessionId, uint32_t uiInfoCode,
                                      const char *szText, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    uint32_t uiTransNo = NextTransNo(pstLocal);
    if (IsOwnId(uiAgentPid, pstLocal))
        return CFG_OK;
    size_t ulText = szText ? strlen(szText) + 1 : 0;
    // The parameter is a block of its own with head and final zero: the text "abc" takes 4 bytes
    // and, with a block head of 4, gives 8. Without a text the length is 0 and the item announces
    // no parameter.
    uint32_t uiParaLen = szText ? static_cast<uint32_t>(ulText + sizeof(CFG_CFGI_BLOCK)) : 0;
    uint32_t uiValueLen = sizeof(CFG_CFGI_RESULT) + sizeof(CFGI_INFOCODE_ITEM) + uiParaLen;
    // The text is limited before the message is made, as its length has to fit into 16-bit fields.
    // The sender is ThisPid here, not ThisCid as in the other requests.
    DMS_MSG *pstMsg = ulText < PLT_MSG_MAX ? Create(pstLocal->ThisPid, uiTransNo, CFG_CFGI_NOTIFY_INFO, usSessionId, 1,
                                                    sizeof(CFG_CFGI_BLOCK) + uiValueLen)
                                           : nullptr;
    if (!pstMsg)
        return Fail(CFG_ERR_MALLOC_FAILED, "pvNotifyMsg");
    CFG_CFGI_RESULT stResult = {.ucInfoCodeNum = 1};
    CFGI_INFOCODE_ITEM stItem{};
    stItem.uiInfoCode = uiInfoCode;
    stItem.usParaLen = static_cast<uint16_t>(uiParaLen);
    stItem.ucParaNum = szText != nullptr;
    CFG_CFGI_BLOCK stResultHead{};
    stResultHead.usType = CFG_BLOCK_RESULT;
    stResultHead.usLen = static_cast<uint16_t>(uiValueLen);
    OwnBlocks blocks(pstMsg);
    // The head is written by hand because the value comes in pieces, and its length already covers
    // the text block added below. That block lies inside the result block, so the message still
    // announces one block.
    blocks.Put(&stResultHead, sizeof(stResultHead)).Put(&stResult, sizeof(stResult)).Put(&stItem, sizeof(stItem));
    if (szText)
        blocks.Add(CFG_INFOPARA_TEXT, static_cast<uint32_t>(ulText), szText, static_cast<uint32_t>(ulText));
    return CFG_MsgSend(uiAgentPid, pstMsg, pstLocal);
}

uint32_t CFG_SendFlowid2Netconf(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiAgentPid = 0;
    CMF_GetPIDByLR(COMP_NETCONF, 0, uiLrID, &uiAgentPid);
    // No agent is running to be told, which is not an error.
    if (uiAgentPid == 0) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "netconf agentPid is 0");
        return CFG_OK;
    }
    uint32_t auiDomain[] = {uiLrID, uiVrID};
    DMS_MSG *pstMsg =
        Create(pstLocal->ThisCid, 0, CFG_CFGI_NOTIFY_INFO, 0, 1, sizeof(CFG_CFGI_BLOCK) + sizeof(auiDomain));
    if (!pstMsg)
        return Fail(CFG_ERR_MALLOC_FAILED, "NotifyMsg");
    // Replaces the whole byte and so drops the marker bits that Create has set: 0xC0 becomes 0.
    CfgiHead(pstMsg)->usTransType = CFG_MSGTRANS_TYPE_ORG_REQ;
    CfgiHead(pstMsg)->uiFlowId = uiFlowId;
    OwnBlocks(pstMsg).Add(CFG_BLOCK_FLOWID, sizeof(auiDomain), auiDomain, sizeof(auiDomain));
    return CFG_MsgSend(uiAgentPid, pstMsg, pstLocal);
}

// The session that the request is made in is also the one to be deleted.
uint32_t CFG_SendDelSsnReq2CFG(uint16_t usSessionId, uint32_t uiReason, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_SendDelSessionReqToCFG(usSessionId, usSessionId, uiReason, pstLocal);
}

// usOwnSessionId goes into the head and usSessionId, the session to delete, into the block. The
// two may differ, so one session can have another removed.
uint32_t CFG_SendDelSessionReqToCFG(uint16_t usOwnSessionId, uint16_t usSessionId, uint32_t uiReason,
                                    CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pMsgNull");
    CFG_SESSION_CREATE_BLOCK stDelete{};
    stDelete.usSessionId = usSessionId;
    // In a deletion this field carries the reason instead of a session type.
    stDelete.uiSessionType = uiReason;
    DMS_MSG *pstMsg = Create(pstLocal->ThisCid, NextTransNo(pstLocal), CFG_CFGI_DELETE_SESSION, usOwnSessionId, 1,
                             sizeof(CFG_DELETE_SESSION_BODY));
    if (!pstMsg)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CfgMsgAlloc");
    OwnBlocks(pstMsg).Add(CFG_BLOCK_DELETE_SESSION, sizeof(CFG_DELETE_SESSION_BODY) - sizeof(CFG_CFGI_BLOCK), &stDelete,
                          sizeof(stDelete));
    // The component is its own receiver here. The result tells how the sending went, not whether
    // the session has been deleted.
    return CFG_MsgSend(pstLocal->ThisCid, pstMsg, pstLocal);
}

// Makes a discard request as if one had arrived, and returns it to the caller instead of sending
// it.
DMS_MSG *CFG_SimulateDiscardOrgReq(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = pstLocal ? Create(pstLocal->ThisCid, NextTransNo(pstLocal), CFG_CFGI_DISCARD, usSessionId, 1,
                                        sizeof(CFG_CFGI_BLOCK))
                               : nullptr;
    if (!pstMsg) {
        Fail(CFG_ERR_MALLOC_FAILED, "OrgReqNull");
        return nullptr;
    }
    // The message is not sent here, so the sender is entered by hand for whoever reads it from the
    // platform's header.
    DMS_MsgSendCidSet(pstMsg, pstLocal->ThisCid);
    OwnBlocks(pstMsg).Add(CFG_BLOCK_DISCARD);
    return pstMsg;
}
