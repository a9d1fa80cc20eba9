/*
 * The master sends a description of its running database to the peer, and the standby answers with
 * two result blocks. The first request goes out at once; a looping timer then repeats it until the
 * batch state leaves CFG_BATCH_VERIFY or the repetitions run out. Both sides enter that state
 * through SetState, and the timer handler reads it to learn whether it still has to ask. The
 * running timer is kept in stBackupCb.pvBatchRedoTimer, which only the start and stop functions
 * here touch.
 */
#include "backup/batch/batch_verify.h"

#include <utility>

#include "backup/batch/batch.h"
#include "debug/log_id.h"
#include "frame/failure.h"
#include "frame/message/own_request.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "ha/role/batch_end.h"
#include "ha/role/self_failure.h"
#include "platform/database/databases.h"
#include "platform/database/running.h"
#include "vs/description.h"

namespace
{

// Size of one result, a block head with a 32-bit value behind it. It both sizes the standby's
// answer and gives the distance from its first result to its second.
constexpr uint32_t RESULT = sizeof(CFG_CFGI_BLOCK) + sizeof(uint32_t);

void SetState(const char *szWhat, CFG_LOCAL_DATA *pstLocal)
{
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "[BatchBackupState] %s CFGBakState=%u.", szWhat, CFG_BATCH_VERIFY);
    pstLocal->stBackupCb.BatchState = CFG_BATCH_VERIFY;
}

} // namespace

// ---- The master asks

uint32_t CFG_StartBatchBackupVerify(CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("RDB Same With StartupFile, Verify Slave Board RDB.");
    SetState("Verify Slave Board RDB.", pstLocal);
    // The first request does not wait for the timer. If it cannot be packed, the start ends here
    // and no timer is created.
    if (uint32_t uiRet = CFG_MasterBatchVerifyReq(pstLocal))
        return Fail(uiRet, "MasterBatch");
    return Report(CFG_StartBatchVerifyRedoTimer(pstLocal), "StartBatch");
}

// Only a message that could not be built is an error for the caller. A failed send still returns
// CFG_OK, so the start goes on to arm the timer and a timeout does not clear the batch because of
// it.
uint32_t CFG_MasterBatchVerifyReq(CFG_LOCAL_DATA *pstLocal)
{
    DMS_MSG *pstMsg = nullptr;
    const uint32_t uiRet = CFG_PackVerifyRdbInfo(pstLocal, &pstMsg);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_BATCH_CHECK_ASKED, uiRet);
    if (uiRet)
        return Fail(uiRet, "PackVerify");
    if (uint32_t uiSendRet = CFG_MsgSend(pstLocal->PeerCid, pstMsg, pstLocal))
        LogTrouble(uiSendRet, "BatchSendMsg", pstLocal); // the next repetition tries again
    return CFG_OK;
}

uint32_t CFG_PackVerifyRdbInfo(CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstMsg)
{
    if (!pstLocal || !ppstMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "PackVerify");
    constexpr uint32_t LEN = sizeof(CFG_VS_RDB_DESC);
    char szName[CFG_DB_NAME_LEN] = "";
    CFG_MakeNameForRDB(pstLocal->uiLrID, 0, szName);
    Block<uint8_t> pucDesc(NewBlock<uint8_t>(pstLocal, LEN));
    if (!pucDesc)
        return Fail(CFG_ERR_MALLOC_FAILED, "RdbDesc");
    uint32_t uiLen = LEN;
    if (uint32_t uiRet = CMF_TPC_GetDBDesc(szName, &uiLen, pucDesc.get())) {
        CFG_DEBUG("GET_DBDES %s", szName);
        return Fail(uiRet, "GET_DBDES");
    }
    DMS_MSG *pstMsg =
        NewOwnRequest(CFG_CFGI_BATCHBAK_VERIFY, CFG_SESSION_NONE, 1, sizeof(CFG_CFGI_BLOCK) + LEN, pstLocal);
    if (!pstMsg)
        return Fail(CFG_ERR_CREATE_MSG_FAILED, "VerifyReq");
    // The block has the full length LEN, whatever the call above left in uiLen, because the
    // standby refuses a block shorter than CFG_VS_RDB_DESC.
    OwnBlocks(pstMsg).Add(CFG_BATCH_OPER_VERIFY, LEN, pucDesc.get(), LEN);
    *ppstMsg = pstMsg;
    return CFG_OK;
}

uint32_t CFG_StartBatchVerifyRedoTimer(CFG_LOCAL_DATA *pstLocal)
{
    // At most one timer may run: storing a new pointer over an old one would leave the old timer
    // with nothing to stop it by.
    CFG_StopBatchVerifyRedoTimer(pstLocal);
    CFG_BASE_TIMER *pstTimer =
        CFG_CreateNStartBaseTimer(CFG_TIMER_BATCH_VERIFY_REDO, CFG_BATCH_REDO_MS, nullptr, CFG_TIMER_LOOP, pstLocal);
    if (!pstTimer)
        return Fail(CFG_ERR_START_TIMER_FAILED, "pstBatchVrfyRedoTimer");
    pstLocal->stBackupCb.pvBatchRedoTimer = pstTimer;
    CFG_DEBUG("[CFG HA]start batch verify redo timer.");
    return CFG_OK;
}

void CFG_StopBatchVerifyRedoTimer(CFG_LOCAL_DATA *pstLocal)
{
    // The field is emptied before the timer is stopped, so a second call finds null and returns.
    // The block stays owned until the end of the function, because CFG_StopTimer still needs it.
    Block<CFG_BASE_TIMER> pstTimer(
        static_cast<CFG_BASE_TIMER *>(std::exchange(pstLocal->stBackupCb.pvBatchRedoTimer, nullptr)));
    if (!pstTimer)
        return;
    CFG_DEBUG("CFG_StopBatchVerifyRedoTimer will stop a timer");
    CFG_StopTimer(pstTimer.get(), pstLocal);
    CFG_DEBUG("[CFG HA]stop batch verify redo timer.");
}

uint32_t CFG_BatchVerifyRedoTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Batch verify resend timeout process start... \r\n");
    if (!pstPara || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "BatchVerifyRedo");
    // The timer loops and does not end by itself. Once the state has moved on, the next timeout
    // stops it without sending.
    if (pstLocal->stBackupCb.BatchState != CFG_BATCH_VERIFY) {
        CFG_StopBatchVerifyRedoTimer(pstLocal);
        return CFG_OK;
    }
    // The timer has no owner: its place counts the repetitions.
    if (pstPara->ullOwner >= CFG_BATCH_REDO_NUM) {
        CFG_ClearBatchBakRes(CFG_ERR_MSG_RESEND_TIME_OUT, pstLocal);
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_MSG_RESEND_TIME_OUT, "Batch backup over max times.");
        return CFG_OK;
    }
    // Counting from 0, timeouts 1 to 100 find 0 to 99 here and send again; timeout 101 finds 100
    // and gives up. At 5000 ms each that is about 505 seconds after the start.
    ++pstPara->ullOwner;
    // An error here means that the request could not be built, as a failed send is reported as
    // CFG_OK. The batch is then given up without using the remaining repetitions.
    if (uint32_t uiRet = CFG_MasterBatchVerifyReq(pstLocal)) {
        CFG_ClearBatchBakRes(uiRet, pstLocal);
        CMF_Diag(pstLocal->ThisCid, uiRet, "Resend batch backup req.");
    }
    return CFG_OK;
}

// ---- The standby answers

uint32_t CFG_SlaveVerifyRDB(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (pstLocal->stBackupCb.HaRole != CFG_HA_ROLE_STANDBY)
        return CFG_ERR_COMPMSG_INVALID;
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    // The length is checked before the bytes behind the block head are treated as a
    // CFG_VS_RDB_DESC.
    if (CFG_GetNextBlock(pstMsg, &pstBlock) || !pstBlock || pstBlock->usLen < sizeof(CFG_VS_RDB_DESC))
        return Fail(CFG_ERR_COMPMSG_INVALID, "RdbDesc");
    SetState("VERIFY_HA_ROLE.", pstLocal);
    const uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg);
    DMS_MSG *pstRsp = CFG_CreateRspMsg(&uiSender, pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, 2 * RESULT, pstLocal);
    if (!pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "pSlaveRspMsg");
    // Both counters must start at zero, because each added result raises them. After the two calls
    // below they are 2 blocks and 2 * RESULT bytes.
    CfgiHead(pstRsp)->usBlockNum = 0;
    CfgiHead(pstRsp)->usDataLen = 0;
    auto *pucBlocks = reinterpret_cast<uint8_t *>(CfgiHead(pstRsp) + 1);
    // Both results have the same block type, so only their order tells this CFG_OK from the
    // outcome of the comparison behind it.
    CFG_AddBatchbakVerifyRslt(pstRsp, pucBlocks, CFG_OK);
    const bool bSame = CFG_IsSlaveRDBSameWithPrimary(reinterpret_cast<CFG_VS_RDB_DESC *>(pstBlock + 1), pstLocal);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_BATCH_CHECKED, bSame);
    CFG_AddBatchbakVerifyRslt(pstRsp, pucBlocks + RESULT, bSame);
    *ppstRsp = pstRsp;
    return CFG_OK;
}

// Two descriptions that agree do not prove that the records do: the database is always copied.
bool CFG_IsSlaveRDBSameWithPrimary(const CFG_VS_RDB_DESC *, CFG_LOCAL_DATA *)
{
    // The second result in the answer is therefore 0 each time, whatever description the master
    // sent.
    return false;
}

// The caller must have reserved RESULT bytes at pvBlock and set the head's counters beforehand;
// neither is checked here. Copying with memcpy means that pvBlock needs no alignment.
void CFG_AddBatchbakVerifyRslt(DMS_MSG *pstRsp, void *pvBlock, uint32_t uiIsSame)
{
    CFG_DEBUG("[CFG_AddBatchbakVerifyRslt]IsSame=%u.", uiIsSame);
    const CFG_CFGI_BLOCK stHead{CFG_BATCH_OPER_VERIFY, sizeof(uiIsSame)};
    memcpy(pvBlock, &stHead, sizeof(stHead));
    memcpy(static_cast<uint8_t *>(pvBlock) + sizeof(stHead), &uiIsSame, sizeof(uiIsSame));
    ++CfgiHead(pstRsp)->usBlockNum;
    CfgiHead(pstRsp)->usDataLen += RESULT;
}
