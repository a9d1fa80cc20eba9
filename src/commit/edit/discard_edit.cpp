/*
 * Takes back the last edit of a session by starting the rollback of the object tree that the edit
 * left behind. The state in which the request arrives picks the handler: two of them only answer
 * with a fixed error, the ready one does the work. There the request must pass the permission
 * checks before an edit context is created, and the edit's root object is then handed to the
 * rollback. A response is made at once only if the request is refused, fails or finds nothing to
 * undo.
 */
#include "commit/edit/discard_edit.h"

#include "commit/edit/edit_end.h"
#include "commit/edit/edit_rollback.h"
#include "debug/log_id.h"
#include "frame/failure.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t ERR_CANNOT_DISCARD = 0x00801F32;

template <class... Values>
void Log(const CFG_LOCAL_DATA *pstLocal, uint32_t uiNumber, const char *szFormat, Values... values)
{
    char szText[512];
    snprintf(szText, sizeof(szText), szFormat, values...);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_EDIT_ERROR, "%d%s", uiNumber, szText);
}

// The edit that the request names; CFG_TRANS_NONE when it names none.
uint32_t NamedEdit(const DMS_MSG *pstMsg)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    // usLen counts the bytes behind the 4-byte block header, so a value of 4 is enough for the
    // 8-byte structure copied below. A missing or shorter block ends as CFG_TRANS_NONE, which then
    // goes through the same checks as a named edit.
    if (CFG_GetBlockHeader(pstMsg, 0, &pstBlock) || !pstBlock || pstBlock->usLen < sizeof(uint32_t))
        return CFG_TRANS_NONE;
    CFG_DISCARD_EDIT_BLOCK stBlock;
    memcpy(&stBlock, pstBlock, sizeof(stBlock));
    return stBlock.uiTransNo;
}

bool IsAllowed(const DMS_MSG *pstMsg, uint32_t uiTransNo, const CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    uint16_t usSessionId = stHead.usSessionId;
    Log(pstLocal, uiTransNo, "Receive Discard Edit msg TransNo=0x%x, Ssn=0x%x, uiRet=%d", uiTransNo, usSessionId, 0);
    uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg);
    if (IsOwnId(uiSender, pstLocal)) {
        Log(pstLocal, usSessionId, "Receive edit OnReady msg SendIdIsSame Ssn=0x%x, sendid=%d thisPid=%d", usSessionId,
            uiSender, pstLocal->ThisPid);
        Fail(ERR_CANNOT_DISCARD, "SendIdIsSame");
        return false;
    }
    // Only the newest edit can be taken back: if a session made edits 5 and 6, a request for 5 is
    // refused until 6 is gone.
    if (!DEP_ObjDepIsLastTransNum(usSessionId, uiTransNo)) {
        Log(pstLocal, uiTransNo, "Transnum is no last edit transnum TransNo=0x%x, Ssn=0x%x, uiRet=%u", uiTransNo,
            usSessionId, ERR_CANNOT_DISCARD);
        Fail(ERR_CANNOT_DISCARD, "TransIdErr");
        return false;
    }
    uint8_t ucMode = stHead.usTransType & CFG_EDIT_MODE_MASK;
    // The mode stays in its place within the byte for the comparison; the shift by 6 only makes
    // the logged number small.
    if (ucMode != CFG_EDIT_MODE_ALL)
        Log(pstLocal, uiTransNo, "Edit mode err  TransNo=0x%x, Ssn=0x%x, mode=%d", uiTransNo, usSessionId, ucMode >> 6);
    return ucMode == CFG_EDIT_MODE_ALL;
}

} // namespace

uint32_t CFG_DiscardEditOrgReqOnIdle(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_CreateCommRspMsg(pstMsg, CFG_ERR_TRANSACTION_NOT_EXIST, pstLocal, ppstRsp);
}

uint32_t CFG_DiscardEditOrgReqOnDelTrans(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_CreateCommRspMsg(pstMsg, CFG_ERR_TRANS_DELETING, pstLocal, ppstRsp);
}

uint32_t CFG_DiscardEditOrgReqOnReady(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiTransNo = NamedEdit(pstMsg);
    if (!IsAllowed(pstMsg, uiTransNo, pstLocal))
        return CFG_CreateCommRspMsg(pstMsg, ERR_CANNOT_DISCARD, pstLocal, ppstRsp);
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    CFG_EDIT_CONTEXT *pstEdit = nullptr;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    // From here on the request has a context in a queue, so a later failure must remove it, while
    // a failure of this call itself needs only the response.
    if (uint32_t uiRet = CFG_CreateCfgEditEnv(0, pstMsg, pstLocal, &pstContext, &pstEdit, &usQueueId))
        return CFG_CreateCommRspMsg(pstMsg, Fail(uiRet, "CreateCfgEdit"), pstLocal, ppstRsp);

    uint32_t uiRootObjId = 0;
    uint32_t uiRet = DEP_ObjDepGetFatherIdByTransNum(pstContext->usSessionId, uiTransNo, &uiRootObjId, pstLocal);
    if (uiRet) {
        Fail(uiRet, "DepGetFather");
    } else if (uiRootObjId) { // else nothing is left of it
        CFG_DEBUG("DiscardEditOnReady, Session %u RollbackTransId %u ObjId = %d !\r\n", pstContext->usSessionId,
                  uiTransNo, uiRootObjId);
        pstEdit->uiRootObjId = uiRootObjId;
        // On success no response is made here and the context stays queued, because the rollback
        // continues with it.
        uiRet = CFG_StartEditConfigRollBack(pstContext, pstEdit, CFG_INFO_EDIT_DISCARDED, pstLocal);
        if (uiRet == CFG_OK)
            return CFG_OK;
        Fail(uiRet, "UpdateSession");
    }
    // Reached after a failure and also when the root is 0. In the latter case uiRet is still
    // CFG_OK, so discarding an edit that left no objects is answered as a success.
    CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
    return CFG_CreateCommRspMsg(pstMsg, uiRet, pstLocal, ppstRsp);
}
