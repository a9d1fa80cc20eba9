// What an edit has to tell is collected command by command: its list holds copies of information
// blocks, in order. The terminal response carries the list; when that would be too long, what was
// gathered first goes ahead in middle responses.
#include "commit/edit/edit_response.h"

#include "commit/edit/command_object.h"
#include "commit/edit/edit_end.h"
#include "commit/edit/edit_trace.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/information_code.h"
#include "frame/queue/session_hold.h"
#include "frame/select.h"
#include "frame/state/perf_trace.h"
#include "session/candidate.h"
#include "session/lock/lock_config.h"
#include "session/session.h"
#include "vs/conflict.h"

namespace
{

// Blocks begin right behind the message header, so this is the offset where a response's first
// block goes.
constexpr uint32_t HEAD = sizeof(CFG_CFGI_MSG_HDR);
constexpr uint32_t BLOCK_HEAD = sizeof(CFG_CFGI_BLOCK);
constexpr uint32_t AUTO_STR_SIZE = sizeof(CFG_EDIT_CONTEXT::szAutoStr);
constexpr uint8_t WAITS_FOR_UPDATE = 1; // wait mode of a session
constexpr uint16_t TABLE_ERROR_KIND = 730;
constexpr uint8_t FIELD_ITEM = 1, FIELD_KIND = 4;

// Writes blocks one behind the other into a response that was made with room for them.
struct BlockWriter {
    // The room is checked before the copy. A block that does not fit leaves message and offset as
    // they were, and callers then give up the whole response instead of sending part of it.
    uint32_t Add(const void *pvBlock, uint32_t uiLen)
    {
        if (uiOffset + uiLen > CFG_CommMsgLenGet(pstRsp))
            return CFG_ERR_PARA_INVALID;
        memcpy(reinterpret_cast<uint8_t *>(pstRsp) + uiOffset, pvBlock, uiLen);
        uiOffset += uiLen;
        return CFG_OK;
    }
    DMS_MSG *pstRsp;
    uint32_t uiOffset = HEAD;
};

uint32_t SizeOf(const CFG_INFO_BLOCK &stInfo)
{
    // usLen leaves out the block's own header, so the header is added to get the bytes the block
    // takes up. An information block without items has usLen 8 and takes 12 bytes.
    return BLOCK_HEAD + stInfo.stHead.usLen;
}
uint32_t SizeOf(const DEP_OBJ_BLOCK &stCmd)
{
    return BLOCK_HEAD + stCmd.usLength;
}

// A node's share of a response. The command is left out when both would not fit into one.
uint32_t NodeSize(CFG_INFO_CODE_NODE &stNode)
{
    uint32_t uiSize = SizeOf(*stNode.pstInfo);
    // Dropping the command changes the node itself, so the response writer later leaves it out too
    // and the bytes written match the bytes counted here. With 40000 bytes of information and a
    // 30000 byte command the sum of 70000 reaches the limit of 63489, and the node counts 40000.
    if (stNode.pstCmd && uiSize + SizeOf(*stNode.pstCmd) >= CFG_EDIT_RSP_MAX)
        stNode.pstCmd = nullptr;
    return uiSize + (stNode.pstCmd ? SizeOf(*stNode.pstCmd) : 0);
}
uint32_t InfoSize(CFG_INFO_CODE_NODE &stNode)
{
    return SizeOf(*stNode.pstInfo);
}

// Sends ahead what does not fit into the last response: from *ppstFirst on, *puiLen bytes are left.
void SendAhead(CFG_EDIT_CONTEXT *pstEdit, CFG_WAIT_MSG_BUF *pstContext, uint32_t (*pfnSize)(CFG_INFO_CODE_NODE &),
               uint32_t *puiLen, CFG_INFO_CODE_NODE **ppstFirst, CFG_LOCAL_DATA *pstLocal)
{
    *puiLen = 0;
    *ppstFirst = ListHead<CFG_INFO_CODE_NODE>(pstEdit->stInfoCodeList);
    // Nodes are gathered until the next one would reach the limit. With sizes 30000, 30000 and
    // 10000 the first two make 60000. The third would give 70000, so those two go ahead and the
    // caller gets the third as *ppstFirst with *puiLen 10000. The nodes stay in the list, and the
    // caller must start at *ppstFirst so as not to send the earlier ones twice.
    for (CFG_INFO_CODE_NODE &stNode : ListOf<CFG_INFO_CODE_NODE>(pstEdit->stInfoCodeList)) {
        uint32_t uiSize = pfnSize(stNode);
        if (*puiLen + uiSize >= CFG_EDIT_RSP_MAX) {
            // The current node is the exclusive end of what is sent. If the very first node
            // reaches the limit by itself, *puiLen is still 0 here and the call sends nothing.
            CFG_SendEditConfigMidRsp(pstContext, *ppstFirst, &stNode.stNode, *puiLen, pstLocal);
            *ppstFirst = &stNode;
            *puiLen = 0;
        }
        *puiLen += uiSize;
    }
}

uint32_t AutoSize(const CFG_EDIT_CONTEXT &stEdit)
{
    // An id takes precedence over a string; only one of them is ever told. The string counts with
    // its full array size, whatever its text length, because the whole array is written.
    if (stEdit.uiAutoId != CFG_EDIT_NO_AUTO_ID)
        return BLOCK_HEAD + sizeof(stEdit.uiAutoId);
    return stEdit.szAutoStr[0] ? BLOCK_HEAD + AUTO_STR_SIZE : 0;
}

// A failed request no longer holds the configuration for the update that its session waits for.
void EndUpdateHold(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    // A session that no longer exists has no hold to end, and neither has one with another wait
    // mode.
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (pstSession && pstSession->ucWaitMode == WAITS_FOR_UPDATE)
        CFG_StopUpateHoldTimer(usSessionId, pstLocal);
}

// A block with room for the items; the caller writes them.
CFG_INFO_BLOCK *NewInfoBlock(uint32_t uiInfoCode, uint16_t usCmdNum, uint32_t uiItemNum, uint32_t uiItemLen,
                             CFG_LOCAL_DATA *pstLocal)
{
    // The limit on uiItemLen also keeps the length below within its 16 bits: 63489 bytes of items
    // and 8 of result give 63497. The caller owns the block that is returned.
    auto *pstInfo =
        uiItemLen > CFG_EDIT_RSP_MAX
            ? nullptr
            : reinterpret_cast<CFG_INFO_BLOCK *>(NewBlock<uint8_t>(pstLocal, sizeof(CFG_INFO_BLOCK) + uiItemLen));
    if (!pstInfo) {
        Fail(CFG_ERR_MALLOC_FAILED, "pstBlockHead");
        return nullptr;
    }
    pstInfo->stHead.usType = CFG_BLOCK_RESULT;
    // The length covers the result and the items but not the block header, which is the form that
    // SizeOf expects when it adds the header again.
    pstInfo->stHead.usLen = static_cast<uint16_t>(sizeof(CFG_CFGI_RESULT) + uiItemLen);
    pstInfo->stResult = {uiInfoCode, usCmdNum, static_cast<uint8_t>(uiItemNum), 0};
    return pstInfo;
}

// With all that was collected beside the code.
CFG_INFO_BLOCK *NewInfoBlock(uint32_t uiInfoCode, uint16_t usCmdNum, const CMF_INFOCODE_MANAGER &stMng,
                             CFG_LOCAL_DATA *pstLocal)
{
    // The length is asked for first, so that the block is made with exactly the room that the
    // manager then fills behind the 12 bytes of the head. A failed write is noted, but the block
    // is still returned with its code.
    uint32_t uiLen = CMF_InfoCodeManager_GetMsgLength(&stMng);
    CFG_INFO_BLOCK *pstInfo = NewInfoBlock(uiInfoCode, usCmdNum, stMng.uiItemNum, uiLen, pstLocal);
    if (pstInfo && CMF_InfoCodeManager_WriteMsg(&stMng, pstInfo + 1, uiLen, pstLocal))
        Note("memcpy_s");
    return pstInfo;
}

// The command block that an error is shown with; null for none.
const DEP_OBJ_BLOCK *ErrorCmd(const CFG_WAIT_MSG_BUF *pstContext, const CFG_EDIT_CONTEXT &stEdit)
{
    // Two lookups share pstObj: the first finds the edit's current object, the second the object
    // which that one names for showing errors. The result points at the depository's own block, so
    // a caller that wants to keep or change it has to copy it.
    DEP_OBJ_CB *pstObj = nullptr;
    uint16_t usSessionId = pstContext->usSessionId;
    if (stEdit.uiCurObjId == 0 || DEP_ObjDepGetObjCB(usSessionId, stEdit.uiCurObjId, &pstObj))
        return nullptr; // refused before an object was current
    CFG_DEBUG("CFG_InsertInfoCode2List CurrentObjID = 0x%x, seq = 0x%x.\r\n", stEdit.uiCurObjId, stEdit.usCmdNum);
    uint32_t uiErrObjId = pstObj->uiErrInfoObjId;
    if (uiErrObjId == 0 || DEP_ObjDepGetObjCB(usSessionId, uiErrObjId, &pstObj))
        return nullptr;
    CFG_DEBUG("CFG_InsertInfoCode2List uiErrInfoObjID = 0x%x", uiErrObjId);
    return pstObj->pstBlock;
}

} // namespace

// ---- Responses

uint32_t CFG_CreateEditConfigRspOnReady(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                        DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "EditRspNull");
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    // Done before the kinds of response part ways below, so that a refusal because of a user lock
    // ends the hold as well.
    if (uiResult)
        EndUpdateHold(usSessionId, pstLocal);
    // Without its session a refused request gets the general response further down, which still
    // carries the code.
    if (uiResult == CFG_ERR_OTHER_USER_LOCK && DEP_GetSessionCB(usSessionId))
        return CFG_CreateUserLockRsp(pstMsg, 0, uiResult, CFG_INFO_EDIT_LOCKED_BY_USER, pstLocal, ppstRsp);
    uint32_t uiLrID = 0, uiVrID = 0;
    // The parameters that tell which system is locked are put into pstLocal before the response is
    // created from it. If the environment cannot be found, the response goes out without them.
    if (uiResult == CFG_ERR_SYSTEM_BUSY && CFG_GetMsgSysEnv(pstMsg, &uiLrID, &uiVrID, &usSessionId, pstLocal) == CFG_OK)
        CFG_AddSysLockInfoCodeParas(uiLrID, uiVrID, pstLocal);
    *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, uiResult, pstLocal);
    PerfEnd(pstLocal, CFG_PERF_EDIT);
    return *ppstRsp ? CFG_OK : Fail(CFG_ERR_CREATE_RSP_FAILED, "MsgTakeInfo");
}

// Turns the edit's collected list into the terminal response, then adds what the session has to
// say in the header's flags. Middle responses may already have been sent when it returns, even
// when it returns an error.
uint32_t CFG_CreateEditConfigRsp(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_EDIT_CONTEXT *pstEdit = EditOf(pstContext);
    if (!pstEdit || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "OperateContextNull");
    uint32_t uiLen = 0;
    CFG_INFO_CODE_NODE *pstFirst = nullptr;
    SendAhead(pstEdit, pstContext, NodeSize, &uiLen, &pstFirst, pstLocal);
    uiLen += AutoSize(*pstEdit);
    uint32_t uiRet = CFG_OK;
    // Zero means an empty list and no automatic value. A list with nodes leaves at least its last
    // node's size, because the node that triggers a sending ahead is itself counted for the next
    // response.
    if (uiLen == 0) {
        // A discarded edit is answered as a success, though uiFailCode keeps its value for the
        // check at the end.
        uint32_t uiResult = pstEdit->uiFailCode == CFG_INFO_EDIT_DISCARDED ? CFG_OK : pstEdit->uiFailCode;
        uiRet = CFG_CreateEditConfigRspOnReady(pstContext->pMsg, uiResult, pstLocal, ppstRsp);
    } else {
        uiRet = CFG_CreateEditConfigRspForMultiInfo(pstContext, pstFirst, nullptr, uiLen, CFG_MSGTRANS_TYPE_TER_RSP,
                                                    pstLocal, ppstRsp);
        PerfEnd(pstLocal, CFG_PERF_EDIT);
    }
    if (uiRet)
        return uiRet;
    // From here on the response exists, and nothing below turns it into a failure. Without a
    // session it goes out without the extra flags, and the result of the conflict check is not
    // looked at.
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(pstContext->usSessionId);
    if (!pstSession)
        return CFG_OK;
    CFG_ConflictBitSetForEditRsp(*ppstRsp, pstSession, pstEdit, pstLocal);
    // The session's flag is cleared in the same step that reports it, so that the next edit's
    // response does not repeat it.
    if (pstSession->uiSsnFlags & CFG_SSNFLAG_REPORT_ONCE) {
        CfgiHead(*ppstRsp)->usFlag |= CFG_RSPFLAG_ONCE;
        pstSession->uiSsnFlags &= ~CFG_SSNFLAG_REPORT_ONCE;
    }
    // This covers the failures that were answered with the list, and the discarded edit, which was
    // passed on above as CFG_OK and so did not end the hold there.
    if (pstEdit->uiFailCode)
        EndUpdateHold(pstContext->usSessionId, pstLocal);
    return CFG_OK;
}

uint32_t CFG_CreateEditConfigRspForMultiInfo(CFG_WAIT_MSG_BUF *pstContext, CFG_INFO_CODE_NODE *pstFirst,
                                             DLL_NODE *pstEnd, uint32_t uiDataLen, uint8_t ucPhase,
                                             CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // Writes the nodes from pstFirst up to, but not including, pstEnd; a null pstEnd means up to
    // the end of the list. uiDataLen must be the size of just these blocks, plus the automatic
    // value's block in a terminal response, because it determines the room that the writer checks
    // against.
    CFG_EDIT_CONTEXT *pstEdit = EditOf(pstContext);
    const DMS_MSG *pstReq = pstContext->pMsg;
    uint32_t uiOwnId = CFG_CommMsgRecvIdGet(pstReq);
    Msg rsp(CFG_CreateRspMsg(&uiOwnId, pstReq, ucPhase, uiDataLen, pstLocal));
    if (!rsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
    BlockWriter writer{rsp.get()};
    uint16_t usBlockNum = 0;
    uint32_t uiRet = CFG_OK;
    // The automatic value is written first, and only into the terminal response. The function gets
    // the writer's offset and moves it on, so the list's blocks follow behind.
    if (ucPhase == CFG_MSGTRANS_TYPE_TER_RSP)
        uiRet = CFG_SetAutoIdOnEditConfigRsp(pstEdit, rsp.get(), &usBlockNum, &writer.uiOffset);
    DLL_NODE *pstAt = pstFirst ? &pstFirst->stNode : PLT_ListFirst(&pstEdit->stInfoCodeList);
    for (; uiRet == CFG_OK && pstAt && pstAt != pstEnd; pstAt = PLT_ListNext(&pstEdit->stInfoCodeList, pstAt)) {
        const auto &stNode = *reinterpret_cast<CFG_INFO_CODE_NODE *>(pstAt);
        // A node gives one block, or two when it has a command, and the command directly follows
        // its information. The block number in the header has to count both.
        uiRet = writer.Add(stNode.pstInfo, SizeOf(*stNode.pstInfo));
        ++usBlockNum;
        if (uiRet == CFG_OK && stNode.pstCmd) {
            uiRet = writer.Add(stNode.pstCmd, SizeOf(*stNode.pstCmd));
            ++usBlockNum;
        }
    }
    // rsp still owns the message here, so a half-written response is dropped and *ppstRsp stays
    // untouched.
    if (uiRet)
        return Fail(uiRet, "EditConfig");
    CfgiHead(rsp.get())->usBlockNum = usBlockNum;
    // A middle response replaces this id with the request's receiver after the call.
    CfgiHead(rsp.get())->uiSenderId = CFG_CommMsgSendIdGet(pstReq);
    *ppstRsp = rsp.release();
    return CFG_OK;
}

uint32_t CFG_SetAutoIdOnEditConfigRsp(CFG_EDIT_CONTEXT *pstEdit, DMS_MSG *pstRsp, uint16_t *pusBlockNum,
                                      uint32_t *puiOffset)
{
    uint32_t uiSize = AutoSize(*pstEdit);
    // Having nothing to tell is no error: the block number and the offset stay as they are, and
    // the list's blocks start where this block would have been.
    if (uiSize == 0)
        return CFG_OK;
    bool bId = pstEdit->uiAutoId != CFG_EDIT_NO_AUTO_ID;
    if (bId)
        CFG_DEBUG("CFG set auto id 0x%x to editconfig rsp", pstEdit->uiAutoId);
    else
        CFG_DEBUG("CFG set auto str [%s] to editconfig rsp", pstEdit->szAutoStr);
    CFG_CFGI_BLOCK stHead;
    stHead.usType = bId ? CFG_BLOCK_AUTO_ID : CFG_BLOCK_AUTO_STR;
    // The header's own size is taken off again, since AutoSize includes it and a block's length
    // does not. A string block therefore has the array's size as its length.
    stHead.usLen = static_cast<uint16_t>(uiSize - BLOCK_HEAD);
    BlockWriter writer{pstRsp, *puiOffset};
    uint32_t uiRet = writer.Add(&stHead, BLOCK_HEAD);
    if (uiRet == CFG_OK)
        uiRet = bId ? writer.Add(&pstEdit->uiAutoId, sizeof(pstEdit->uiAutoId))
                    : writer.Add(pstEdit->szAutoStr, AUTO_STR_SIZE);
    if (uiRet)
        return Fail(uiRet, "AddStrmemcpy");
    // The value is cleared only after it was written, so a failed response does not lose it, and a
    // later response of the same edit does not tell it twice.
    pstEdit->uiAutoId = CFG_EDIT_NO_AUTO_ID;
    memset(pstEdit->szAutoStr, 0, sizeof(pstEdit->szAutoStr));
    ++*pusBlockNum;
    *puiOffset = writer.uiOffset;
    return CFG_OK;
}

uint32_t CFG_SendEditConfigMidRsp(CFG_WAIT_MSG_BUF *pstContext, CFG_INFO_CODE_NODE *pstFirst, DLL_NODE *pstEnd,
                                  uint32_t uiDataLen, CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstRsp = nullptr;
    // No data means that there was nothing in front of a node that fills a response alone. A
    // response that cannot be made is given up as well, and the edit goes on, since the return
    // value is CFG_OK in either case.
    if (uiDataLen == 0 || CFG_CreateEditConfigRspForMultiInfo(pstContext, pstFirst, pstEnd, uiDataLen,
                                                              CFG_MSGTRANS_TYPE_MID_RSP, pstLocal, &pstRsp))
        return CFG_OK;
    pstRsp->ucMsgType = CFG_CFGI_EDIT_CONFIG;
    CfgiHead(pstRsp)->uiSenderId = CFG_CommMsgRecvIdGet(pstContext->pMsg);
    // Goes to whoever sent the request. A failure to send is reported, but it does not stop the
    // rest of the list.
    Report(CFG_MsgSend(CFG_CommMsgSendIdGet(pstContext->pMsg), pstRsp, pstLocal), "CFG_MsgSend");
    return CFG_OK;
}

uint32_t CFG_CountDataSizeOnEditConfigRsp(CFG_EDIT_CONTEXT *pstEdit, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiDataLen,
                                          CFG_INFO_CODE_NODE **ppstFirst, CFG_LOCAL_DATA *pstLocal)
{
    // Counting has an effect: when the information blocks reach the limit, their first part is
    // sent in middle responses, and the size and first node that come back describe only the rest.
    SendAhead(pstEdit, pstContext, InfoSize, puiDataLen, ppstFirst, pstLocal);
    return CFG_OK;
}

// ---- Conflicts

uint32_t CFG_ConflictBitSetForEditRsp(DMS_MSG *pstRsp, CFG_SESSION_CB *pstSession, CFG_EDIT_CONTEXT *pstEdit,
                                      CFG_LOCAL_DATA *pstLocal)
{
    // In this case the response gets none of the flags below, not even the one for a one-phase
    // session.
    if (CFG_VsCfgIsConflict2OtherVs(pstSession->usSsnId, pstLocal))
        return CFG_OK;
    constexpr uint32_t CHANGED = CFG_SSNFLAG_CHANGED_BY_SYSTEM | CFG_SSNFLAG_CHANGED_BY_USER;
    uint8_t ucConflict = 0;
    uint32_t uiRet = CFG_CheckConfigConflict(pstSession->usSsnId, pstLocal, &ucConflict);
    // The second check is needed only when the first found nothing; either one is enough for a
    // conflict.
    if (!ucConflict)
        CFG_CheckSessionCommitState(pstSession->usSsnId, pstLocal, &ucConflict);
    uint32_t uiFlags = pstSession->uiSsnFlags, uiSaved = pstEdit->uiSavedSsnFlags;
    uint16_t &usFlag = CfgiHead(pstRsp)->usFlag;
    // A conflict found now, or a change noted in the saved flags, is told unless the session wants
    // quiet. Only one of the two flags is set: saved flags with just the system's change give
    // CFG_RSPFLAG_CONFLICT, and a user's change in the saved or the current flags gives
    // CFG_RSPFLAG_CONFLICT_USER. A current change flag alone, without one of the two conditions,
    // tells nothing.
    if ((ucConflict || (uiSaved & CHANGED)) && !(uiFlags & CFG_SSNFLAG_QUIET_CONFLICT))
        usFlag |= (uiFlags | uiSaved) & CFG_SSNFLAG_CHANGED_BY_USER ? CFG_RSPFLAG_CONFLICT_USER : CFG_RSPFLAG_CONFLICT;
    if (uiFlags & CFG_SSNFLAG_ONEPHASE)
        usFlag |= CFG_RSPFLAG_COMMIT_NOW;
    return uiRet;
}

uint32_t CFG_CheckSessionCommitState(uint16_t usSessionId, CFG_LOCAL_DATA *, uint8_t *pucConflict)
{
    // Looks for another user's session of virtual system 0 that is just making its commit
    // persistent. *pucConflict is only ever set, never cleared, so the caller must have set it to
    // 0.
    for (const CFG_SESSION_CB &stOther : Sessions()) {
        if (stOther.usState != CFG_SESSION_STATE_COMMIT_PERSISTENT || stOther.usSsnId == usSessionId ||
            stOther.uiVrId != 0 || !CFG_IsUserSession(&stOther))
            continue;
        CFG_DEBUG("Conflict when other session commit. \r\n");
        *pucConflict = 1;
        break;
    }
    return CFG_OK;
}

// ---- The list

uint32_t CFG_InsertInfoCode2List(const CFG_INFO_BLOCK *pstInfo, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstInfo || !pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "InsertInfo");
    CFG_EDIT_CONTEXT *pstEdit = EditOf(pstContext);
    if (!pstEdit)
        return Fail(CFG_ERR_PARA_INVALID, "InsertInfo");
    const CFG_CFGI_RESULT &stResult = pstInfo->stResult;
    // A result without code, items and reserved bits says nothing and is not stored. Plain
    // successes thus leave the list empty, which is what makes the terminal response take the
    // short way without a list.
    if (stResult.uiRetCode == 0 && stResult.ucInfoCodeNum == 0 && stResult.ucReserved == 0)
        return CFG_OK;
    if (CFG_InfocodeNeedMergeWithTail(&stResult, &pstEdit->stInfoCodeList))
        return CFG_OK;

    // Only a failure shows its command; mere information is stored without one.
    const DEP_OBJ_BLOCK *pstCmd = stResult.uiRetCode ? ErrorCmd(pstContext, *pstEdit) : nullptr;
    uint32_t uiInfoSize = SizeOf(*pstInfo), uiCmdSize = pstCmd ? SizeOf(*pstCmd) : 0;
    // Node and copies share one allocation: the node, then the information block, then the
    // command. An information block of 12 bytes puts the command 12 bytes behind the node's end.
    // Freeing the node frees the copies too, so they must not be freed or replaced on their own.
    auto *pstNode = reinterpret_cast<CFG_INFO_CODE_NODE *>(
        NewBlock<uint8_t>(pstLocal, sizeof(CFG_INFO_CODE_NODE) + uiInfoSize + uiCmdSize));
    if (!pstNode)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstNode");
    auto *pucCopies = reinterpret_cast<uint8_t *>(pstNode + 1);
    pstNode->pstInfo = reinterpret_cast<CFG_INFO_BLOCK *>(pucCopies);
    memcpy(pucCopies, pstInfo, uiInfoSize);
    if (pstCmd) {
        memcpy(pucCopies + uiInfoSize, pstCmd, uiCmdSize);
        pstNode->pstCmd = reinterpret_cast<DEP_OBJ_BLOCK *>(pucCopies + uiInfoSize);
        // Only the copy is changed. It takes the number of the edit's current command, even when
        // the block shown belongs to another object, and its flags are cleared; the depository's
        // block keeps its own.
        pstNode->pstCmd->usObjSeq = pstEdit->usCmdNum;
        pstNode->pstCmd->ucFlags = pstNode->pstCmd->aucSpare13[0] = pstNode->pstCmd->aucSpare13[1] = 0;
    }
    // Adding at the tail keeps the order of the commands, and the merge check relies on it: it
    // compares with the last node only.
    PLT_ListAddTail(&pstEdit->stInfoCodeList, &pstNode->stNode);
    return CFG_OK;
}

bool CFG_InfocodeNeedMergeWithTail(const CFG_CFGI_RESULT *pstResult, DLL_LIST *pstList)
{
    auto *pstTail = reinterpret_cast<CFG_INFO_CODE_NODE *>(PLT_ListLast(pstList));
    // Only a result that has neither code nor items can be merged, since just its reserved bits
    // would be lost otherwise. The tail may itself be a failure, but it must belong to the same
    // command. With reserved bits 1 in the tail and 2 in the new result, the tail ends up with 3
    // and no node is added.
    if (!pstTail || pstResult->uiRetCode || pstResult->ucInfoCodeNum ||
        pstTail->pstInfo->stResult.usAtomSeq != pstResult->usAtomSeq)
        return false;
    pstTail->pstInfo->stResult.ucReserved |= pstResult->ucReserved;
    CFG_DEBUG("CFG_InsertInfoCode2List merged:0x%u", pstResult->ucReserved);
    return true;
}

uint32_t CFG_CreateInfoCodeforObj(uint32_t uiInfoCode, uint16_t usCmdNum, CFG_INFO_BLOCK **ppstInfo,
                                  CFG_LOCAL_DATA *pstLocal)
{
    if (!ppstInfo || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateInfoCode");
    *ppstInfo = nullptr;
    // A busy system is explained with the items already collected in the manager; other codes get
    // at most one item, built from the code's own parameters. Code 0 gives a block without items,
    // which the list later drops. The caller owns the block.
    if (uiInfoCode == CFG_ERR_SYSTEM_BUSY) {
        const CMF_INFOCODE_MANAGER *pstMng = CMF_LOCATION_GetInfoCodeManager(pstLocal);
        if (!pstMng)
            return Fail(CFG_ERR_PARA_NULLPTR, "InfoCodeManager");
        *ppstInfo = NewInfoBlock(uiInfoCode, usCmdNum, *pstMng, pstLocal);
    } else if (uiInfoCode) {
        CFG_INFOCODE_PARAS stParas{};
        uint32_t uiExplained = uiInfoCode; // the parameters may point at it
        CFG_InfoCodeParas_InitByErrCode(&stParas, &uiExplained, pstLocal);
        // Parameters without an information code explain nothing, so the length stays 0 and the
        // block carries the code alone. The same length then decides whether the item number is 1
        // or 0.
        uint32_t uiLen = stParas.uiInfoCode ? CMF_InfoCodeParas_GetItemLength(&stParas) : 0;
        *ppstInfo = NewInfoBlock(uiInfoCode, usCmdNum, uiLen != 0, uiLen, pstLocal);
        if (*ppstInfo && uiLen)
            CMF_InfoCodeParas_WriteItem(&stParas, *ppstInfo + 1, uiLen, pstLocal);
    } else {
        *ppstInfo = NewInfoBlock(uiInfoCode, usCmdNum, 0, 0, pstLocal);
    }
    return *ppstInfo ? CFG_OK : CFG_ERR_MALLOC_FAILED;
}

uint32_t CFG_SetInfoCode2MsgContext(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiResult,
                                    CFG_LOCAL_DATA *pstLocal)
{
    // Items left by the model's processing go before an explanation made from the code. They are
    // freed whether or not they could be inserted, so that they do not turn up with the next
    // command.
    if (CMF_IsExistInfoItemOfMimProc(uiResult, pstLocal)) {
        uint32_t uiRet = CFG_GetMimInfoCodeOnEditConfig(uiResult, pstLocal, pstContext);
        CFG_FreeMimlibInfoItem(pstLocal);
        return uiRet;
    }
    CFG_INFO_BLOCK *pstNew = nullptr;
    if (uint32_t uiRet = CFG_CreateInfoCodeforObj(uiResult, pstEdit->usCmdNum, &pstNew, pstLocal))
        return Fail(uiRet, "CreateInfoCode");
    // The list copies what it is given, so this block is only temporary and is freed on leaving.
    Block<CFG_INFO_BLOCK> info(pstNew);
    return Report(CFG_InsertInfoCode2List(info.get(), pstContext, pstLocal), "InsertInfoCode");
}

uint32_t CFG_GetMimInfoCodeOnEditConfig(uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF *pstContext)
{
    if (!pstLocal || !pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "MimInfoCode");
    const CFG_EDIT_CONTEXT *pstEdit = EditOf(pstContext);
    if (!pstEdit)
        return Fail(CFG_ERR_PARA_INVALID, "MimInfoCode");
    const CMF_INFOCODE_MANAGER *pstMng = CMF_LOCATION_GetInfoCodeManager(pstLocal);
    // Without collected items nothing is added to the list, not even uiResult.
    if (!pstMng || CMF_InfoCodeManager_IsEmpty(pstMng))
        return CFG_OK;
    Block<CFG_INFO_BLOCK> info(NewInfoBlock(uiResult, pstEdit->usCmdNum, *pstMng, pstLocal));
    if (!info)
        return CFG_ERR_MALLOC_FAILED;
    return Report(CFG_InsertInfoCode2List(info.get(), pstContext, pstLocal), "InsertInfoCode");
}

uint32_t CFG_GetNcfErrInfo(uint32_t uiInfoCode, uint32_t *puiErrKind, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = OwnLogicalSystem(), uiVrID = EnvValue(PLT_ENV_VIRTUAL_SYSTEM), uiDbId = CFG_DB_NONE;
    // The lookup uses the running database of the own logical and virtual system. If that cannot
    // be found, *puiErrKind is not written.
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, uiVrID, &uiDbId, pstLocal))
        return uiRet;
    return Select(uiDbId, TABLE_ERROR_KIND).Where(FIELD_ITEM, uiInfoCode).First<FIELD_KIND>(*puiErrKind);
}

void NoteRequestFailure(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal)
{
    CFG_INFO_BLOCK *pstNew = nullptr;
    // Number 0 stands for the whole request. If no block can be made, the failure is left out of
    // the list, and the caller is not told.
    if (CFG_CreateInfoCodeforObj(uiResult, 0, &pstNew, pstLocal))
        return;
    Block<CFG_INFO_BLOCK> info(pstNew);
    CFG_InsertInfoCode2List(info.get(), pstContext, pstLocal);
}

CFG_INFO_BLOCK *FindInfoBlock(const DMS_MSG *pstMsg)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    while (CFG_GetNextBlock(pstMsg, &pstBlock) == CFG_OK && pstBlock)
        if (pstBlock->usType == CFG_BLOCK_RESULT && pstBlock->usLen >= sizeof(CFG_CFGI_RESULT))
            return reinterpret_cast<CFG_INFO_BLOCK *>(pstBlock);
    return nullptr;
}
