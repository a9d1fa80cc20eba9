/*
 * Turns a save request that another component has sent into a save action, so that the work itself
 * runs the way an action does. The type of the request's first block decides the path: a
 * configuration save takes the startup lock, gets a temporary session, is put into the wait queue
 * and leaves as an action message, while a checkpoint save of the board's own goes to the DBMS
 * component. Lock, session and queue entry are taken in that order, and a step that fails gives
 * back what the steps before it took. On success the lock, the session and the queued request
 * outlive the call.
 */
#include "file/save/machine_save.h"

#include "file/save/save.h"
#include "file/save/save_admission.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/peer/peer_selection.h"
#include "frame/queue/message_context.h"
#include "frame/queue/queue.h"
#include "frame/state/local_data.h"
#include "query/action.h"
#include "session/candidate.h"
#include "session/lock/startup_lock.h"
#include "session/system_session.h"
#include "vs/config_restore.h"

namespace
{

// One hour: 3600 s of 1000 ms each. The queued request may wait that long.
constexpr uint32_t WAIT_MS = 3600000;
constexpr uint16_t BLOCK_OBJECT = 11;
constexpr uint32_t NAME_LEN = 256;

#pragma pack(push, 1)
// These structures are copied byte by byte into the message, so they are packed and their members
// must keep order and width.
struct ObjectHead {
    uint16_t usType;
    uint16_t usLen;
    uint32_t uiClassId;
    uint16_t usOper;
    uint16_t usFieldNum;
    uint8_t aucReserved[8];
};
struct FieldHead {
    uint32_t uiField;
    uint16_t usType;
    uint16_t usLen;
};
struct NameField {
    FieldHead stHead;
    char szName[NAME_LEN];
};
#pragma pack(pop)
// The head has 2 + 2 + 4 + 2 + 2 + 8 = 20 bytes and the name field 8 + 256 = 264. Padding or a
// changed member would shift every field behind it.
static_assert(sizeof(ObjectHead) == 20 && sizeof(NameField) == 264);

// Adds a number to the fields, and gives the place behind it.
uint8_t *AddField(uint8_t *pucAt, uint32_t uiField, uint16_t usType, uint32_t uiValue)
{
    // Any type other than PLT_DATA_U32 is written as a single byte, so a new type of another width
    // needs a case here.
    const FieldHead stHead{uiField, usType, static_cast<uint16_t>(usType == PLT_DATA_U32 ? 4 : 1)};
    memcpy(pucAt, &stHead, sizeof(stHead));
    memcpy(pucAt + sizeof(stHead), &uiValue, stHead.usLen);
    return pucAt + sizeof(stHead) + stHead.usLen;
}

// The file that the request names; false when the name has no room in the action.
bool NameOf(const DMS_MSG *pstReq, char (&szName)[NAME_LEN])
{
    szName[0] = '\0';
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    if (CFG_GetBlockHeader(pstReq, 0, &pstBlock) || !pstBlock)
        return false;
    const auto *pcName = reinterpret_cast<const char *>(pstBlock + 1);
    // The search for the end stops at the block's stated length, so a name without a terminator is
    // taken up to there. A name of 255 characters still fits with its terminator, one of 256 is
    // refused, and an empty one passes.
    const size_t ulLen = strnlen(pcName, pstBlock->usLen);
    if (ulLen >= NAME_LEN)
        return false;
    memcpy(szName, pcName, ulLen);
    szName[ulLen] = '\0';
    return true;
}

// Translates the queued request into an action under the temporary session. The ECM is selected by
// the requester's session, not by the temporary one, and the link between the two sessions is
// recorded before the message leaves.
uint32_t SendAction(DMS_MSG *pstReq, uint16_t usTempId, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    char szName[NAME_LEN];
    DMS_MSG *pstAction =
        NameOf(pstReq, szName) ? CFG_TransSaveMsg2ActionMsg(usTempId, MsgTransNo(pstReq), szName, pstLocal) : nullptr;
    if (!pstAction)
        return Fail(CFG_ERR_CREATE_MSG_FAILED, "TransSaveMsg");
    const uint32_t uiEcm = CFG_ECMSLT_Select(usSessionId, CFG_CFGI_ACTION, pstLocal);
    CFG_RecordOrgSessionInfo(usTempId, usSessionId, pstLocal);
    return Report(CFG_MsgSend(uiEcm, pstAction, pstLocal), "MsgSend");
}

// With the startup file marked.
uint32_t SaveForRequester(DMS_MSG *pstReq, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usTempId = CFG_SESSION_NONE, usQueueId = CFG_QUEUE_NONE;
    // The temporary session comes first because the queue entry and the action both carry its
    // number.
    if (uint32_t uiRet = CFG_CreateSysTempSession(CFG_CommMsgSendIdGet(pstReq), pstLocal, uiLrID, uiVrID, &usTempId))
        return Fail(uiRet, "CreateSysTemp");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    uint32_t uiRet = CFG_CreateMachineSaveContext(pstReq, pstLocal, uiLrID, uiVrID, &pstContext, &usQueueId);
    if (uiRet) {
        Fail(uiRet, "CreateMachine");
    } else {
        pstContext->usSessionId = usTempId; // the action's answer comes for that session
        uiRet = SendAction(pstReq, usTempId, pstLocal);
    }
    // From here on everything is undone. The context is null if the request never reached the
    // queue, and then only the session has to go.
    if (uiRet == CFG_OK)
        return CFG_OK;
    CFG_DeleteSysTempSession(usTempId, pstLocal);
    if (pstContext)
        CFG_DeleteMsgFromWaitQueue(uiLrID, uiVrID, pstLocal, pstContext);
    return uiRet;
}

// The message already carries its own session. If the DBMS component cannot be notified, nobody
// will go on with that session, so it is deleted here.
uint32_t SaveRestoreCheckpoint(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    const uint32_t uiRet = CFG_VsNotifyDbmsSaveRestoreCkp(usSessionId, uiLrID, uiVrID, pstLocal);
    if (uiRet)
        CFG_DeleteSysTempSession(usSessionId, pstLocal);
    return uiRet;
}

} // namespace

// Entry for such requests. Without an error no answer is made here. After an error the answer
// carries the error code, and the return value tells only whether that answer could be made.
uint32_t CFG_SaveStartupOrgReqOnNormal(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "SaveStartup");
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    uint32_t uiRet = CFG_GetBlockHeader(pstReq, 0, &pstBlock);
    // An unreadable header gives type 0. The error of the read is not kept, as each branch below
    // sets uiRet anew.
    const uint16_t usType = !uiRet && pstBlock ? static_cast<uint16_t>(pstBlock->usType) : 0;
    if (usType == CFG_SAVE_KIND_CONFIG)
        uiRet = CFG_MachineSaveStartup(pstReq, pstLocal, ppstRsp);
    else if (usType == CFG_BLOCK_SAVE && IsOwnId(CFG_CommMsgSendIdGet(pstReq), pstLocal)) // it takes the lock
        uiRet = SaveRestoreCheckpoint(pstReq, pstLocal);
    else
        uiRet = CFG_ERR_COMPMSG_UNKNOWN;
    if (uiRet == CFG_OK)
        return CFG_OK;
    Fail(uiRet, "SaveStartup");
    return CFG_CreateCommRspMsg(pstReq, uiRet, pstLocal, ppstRsp);
}

// The lock is taken before anything else is created. If another session has it, there is nothing
// to give back. If a later step fails, it is released here, and on success it is still held on
// return.
uint32_t CFG_MachineSaveStartup(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    const uint16_t usSessionId = CMF_GetSessionID(pstReq);
    uint32_t uiLrID = 0, uiVrID = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    if (uint32_t uiRet = CFG_SetStartupLockStatus(uiLrID, uiVrID, usSessionId, CFG_STARTUP_OPER_SAVE, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, uiRet,
                 "The current session %u is unable to operate machine save, because another session is locking startup "
                 "file.",
                 usSessionId);
        return Fail(uiRet, "machinesavelock");
    }
    const uint32_t uiRet = SaveForRequester(pstReq, uiLrID, uiVrID, pstLocal);
    if (uiRet)
        EndStartupOperation(uiLrID, uiVrID, usSessionId, pstLocal);
    return uiRet;
}

uint32_t CFG_CreateMachineSaveContext(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, uint32_t uiLrID, uint32_t uiVrID,
                                      CFG_WAIT_MSG_BUF **ppstContext, uint16_t *pusQueueID)
{
    *ppstContext = nullptr;
    // The mark is allocated before the request is queued, so a lack of memory leaves no entry
    // behind that has no mark. Until release() the Block frees it on each early return, afterwards
    // pfnDestroy is responsible.
    Block<CFG_MACHINE_SAVE_CONTEXT> save(NewBlock<CFG_MACHINE_SAVE_CONTEXT>(pstLocal));
    if (!save)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstSaveContext");
    if (uint32_t uiRet = CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, pusQueueID))
        return Fail(uiRet, "GetWaitQueue");
    if (uint32_t uiRet = CFG_Insert2Queue(pstReq, pstLocal, *pusQueueID, WAIT_MS, ppstContext))
        return Fail(uiRet, "Insert2Queue");
    save->uiIsMachineSave = 1;
    (*ppstContext)->pUserData = save.release();
    (*ppstContext)->pfnDestroy = CFG_DeleteMachineSaveContext;
    return CFG_OK;
}

void CFG_DeleteMachineSaveContext(void *pvCtx, CFG_LOCAL_DATA *)
{
    FreeBlock(pvCtx);
}

// Builds a message with one block: object head, name field, then the fields of
// CFG_FillSaveFileItem. The name is copied before the message is allocated, so a name that does
// not fit leaves no message to free.
DMS_MSG *CFG_TransSaveMsg2ActionMsg(uint16_t usSessionId, uint32_t uiTransNo, const char *szStartupFile,
                                    CFG_LOCAL_DATA *pstLocal)
{
    // The field always takes the whole 256 bytes, however short the name is, so the next field
    // begins at a fixed place: 20 + 264 = 284 bytes behind the message header.
    NameField stName{{1, PLT_DATA_TEXT, NAME_LEN}, {}};
    if (uint32_t uiRet = CopyText(stName.szName, szStartupFile)) {
        Fail(uiRet, "CpyStartupName");
        return nullptr;
    }
    DMS_MSG *pstMsg =
        CFG_MsgAlloc(&pstLocal->ThisCid, uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, CFG_MACHINE_SAVE_DATA_LEN);
    if (!pstMsg) {
        Fail(CFG_ERR_MALLOC_FAILED, "MsgAlloc");
        return nullptr;
    }
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    stHead.ucMsgType = CFG_CFGI_ACTION;
    stHead.usSessionId = usSessionId;
    stHead.uiSenderId = pstLocal->ThisCid;
    stHead.usBlockNum = 1;
    stHead.usTransType = CFG_PHASE_OWN_REQUEST;
    stHead.usDataLen = CFG_MACHINE_SAVE_DATA_LEN;
    auto *pucAt = reinterpret_cast<uint8_t *>(&stHead + 1);
    // The length leaves out the block header, which the total includes. Members that are not named
    // here, such as usOper, are zero.
    const ObjectHead stObject{.usType = BLOCK_OBJECT,
                              .usLen = CFG_MACHINE_SAVE_DATA_LEN - sizeof(CFG_CFGI_BLOCK),
                              .uiClassId = CFG_ACTION_SAVE,
                              .usFieldNum = CFG_SAVE_FIELD_NUM};
    memcpy(pucAt, &stObject, sizeof(stObject));
    memcpy(pucAt + sizeof(stObject), &stName, sizeof(stName));
    CFG_FillSaveFileItem(pucAt + sizeof(stObject) + sizeof(stName));
    return pstMsg;
}

void CFG_FillSaveFileItem(uint8_t *pucRec)
{
    // The position in the table gives the field number, so entries must not be reordered or
    // dropped. The name is field 1, and these are 2 to 8: CFG_SAVE_NAMED_FILE lands in field 3 and
    // the four-byte value in field 7. Together they take 6 × 9 + 12 = 66 bytes, for which the
    // caller must have room.
    constexpr struct {
        uint16_t usType;
        uint32_t uiValue;
    } FIELDS[] = {{PLT_DATA_U8, 0}, {PLT_DATA_U8, CFG_SAVE_NAMED_FILE},
                  {PLT_DATA_U8, 0}, {PLT_DATA_U8, 0},
                  {PLT_DATA_U8, 0}, {PLT_DATA_U32, 0},
                  {PLT_DATA_U8, 0}};
    uint32_t uiField = 1;
    for (const auto &stField : FIELDS)
        pucRec = AddField(pucRec, ++uiField, stField.usType, stField.uiValue);
}
