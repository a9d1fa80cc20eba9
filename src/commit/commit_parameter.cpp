/*
 * Reads the texts a commit request carries, keeps what the commit check reported for the agent,
 * and decides whether a configuration conflict stops the commit. A request's blocks are walked in
 * order: the first is the commit information and is stepped over, and each later one fills the
 * field its type names. A failed check puts a result block of our own in front of the received
 * ones and then rewrites one information code to suit the session's way of committing. The
 * conflict functions answer with CFG_OK, with a refusal, or by releasing the conflict themselves.
 */
#include "commit/commit_parameter.h"

#include <algorithm>

#include "commit/commit_response.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/response.h"
#include "frame/shown_text.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"
#include "session/candidate.h"
#include "session/session.h"
#include "vs/conflict.h"

namespace
{

constexpr uint16_t MAX_BLOCK_NUM = 5;
constexpr uint32_t INFO_CHECK_FAILED = 4790; // the ECM's word for it

// Copies a text, cut to the field and ended in any case.
template <size_t N> uint32_t Cut(char (&szField)[N], const CFG_CFGI_BLOCK *pstBlock)
{
    // The length comes from the message, so it is bounded by the field before copying. With
    // szDescription (61 bytes) a block of 80 bytes gives 60 copied bytes and the zero at index 60.
    uint32_t uiLen = std::min<uint32_t>(pstBlock->usLen, N - 1);
    memcpy(szField, pstBlock + 1, uiLen);
    szField[uiLen] = '\0';
    MakeShowable(szField);
    return uiLen;
}

uint32_t RefuseOtherVs(uint32_t uiOtherVrID)
{
    Note("VsCfgConflict", uiOtherVrID);
    return Fail(CFG_ERR_SYSTEM_BUSY, "IsOtherVsChange");
}

// Users are told of a conflict; for the others it is resolved.
bool IsToldOfConflict(uint16_t usSessionId, uint32_t uiSsnType, uint16_t usAgentType, CFG_LOCAL_DATA *pstLocal)
{
    // All four conditions must hold. A reserved or inner session, a VS synchronisation and SNMP
    // each lead to the conflict being released instead.
    return !DEP_IsSysResvSession(usSessionId) && !CFG_IsInnerConfigSessionTypeByID(usSessionId, pstLocal) &&
           (uiSsnType & CFG_SSN_TYPE_KIND_MASK) != CFG_SSN_KIND_SYNC_VS && usAgentType != CFG_AGENT_SNMP;
}

} // namespace

uint32_t CFG_GetCkpDescriptionFromCommitReq(const DMS_MSG *pstMsg, CFG_COMMIT_PARA *pstPara, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pstPara)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstMsg");
    // The count includes the commit information, so 1 means that no text follows. The fields of
    // *pstPara are then left untouched, and the caller must have cleared them beforehand.
    uint16_t usNum = CfgiHead(pstMsg)->usBlockNum;
    if (usNum == 1) {
        CFG_DEBUG("There is no description or userLabel for this commit, sessionid is %u\n",
                  CfgiHead(pstMsg)->usSessionId);
        return CFG_OK;
    }
    // The information block and at most four parameters are accepted.
    if (usNum == 0 || usNum > MAX_BLOCK_NUM)
        return Fail(CFG_ERR_COMPMSG_INVALID, "pstCfgiBlock");

    CFG_CFGI_BLOCK *pstBlock = nullptr; // first the commit information
    for (uint16_t usBlock = 0; usBlock < usNum; ++usBlock) {
        // pstBlock is also the cursor: each call gets the block found last and moves on from it,
        // so it must not be reset inside the loop.
        if (CFG_GetNextBlock(pstMsg, &pstBlock) || !pstBlock)
            return Fail(CFG_ERR_COMPMSG_INVALID, "pstCfgiBlock");
        uint32_t uiCopied = 0;
        if (usBlock > 0)
            if (uint32_t uiRet = CFG_GetSingleParaFromCommitReq(pstBlock, pstPara, &uiCopied, pstLocal))
                return Fail(uiRet, "GetSinglePara");
    }
    return CFG_OK;
}

uint32_t CFG_GetSingleParaFromCommitReq(const CFG_CFGI_BLOCK *pstBlock, CFG_COMMIT_PARA *pstPara, uint32_t *puiCopied,
                                        CFG_LOCAL_DATA *)
{
    if (!pstBlock || !pstPara || !puiCopied)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstBlock");
    switch (pstBlock->usType) {
    case CFG_COMMITPARA_DESCRIPTION:
        *puiCopied = Cut(pstPara->szDescription, pstBlock);
        CFG_DEBUG("get commit description  %s\n", pstPara->szDescription);
        break;
    case CFG_COMMITPARA_LABEL:
        *puiCopied = Cut(pstPara->szLabel, pstBlock);
        CFG_DEBUG("get commit userLabel  %s\n", pstPara->szLabel);
        break;
    case CFG_COMMITPARA_PERSIST_ID: // these two let people confirm or abort a trial
        *puiCopied = Cut(pstPara->szPersistId, pstBlock);
        CFG_DEBUG("get commit persist-id\n");
        break;
    case CFG_COMMITPARA_PERSIST:
        *puiCopied = Cut(pstPara->szPersist, pstBlock);
        CFG_DEBUG("get commit persist\n");
        break;
    case CFG_BLOCK_PUBCONFIG:
        CFG_DEBUG("[NETCONFIG] get third block pubconfig, len =%d\n", static_cast<int>(pstBlock->usLen));
        break;
    // Types not known here are passed over without an error, and *puiCopied stays as the caller
    // set it.
    default:
        break;
    }
    return CFG_OK;
}

uint32_t CFG_ParseCommitCheckResult(const DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!CommitContext(pstContext))
        return Fail(CFG_ERR_PARA_NULLPTR, "hIdentifyID");
    uint32_t uiLrID = 0, uiVrID = 0;
    // The domain is not used further; the lookup makes a commit fail whose session no longer
    // belongs to one.
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(pstContext->usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainIDBy");
    uint32_t uiResult = CFG_GetMessageResult(pstMsg);
    if (!uiResult)
        return CFG_OK;
    Fail(uiResult, "SessionID");
    // Failing to keep the codes is only reported. The check's own result is returned either way,
    // since it decides the commit.
    Report(CFG_StoreCommitCheckInfoCode(pstMsg, uiResult, pstContext, pstLocal), "StoreCommitCheck");
    return uiResult;
}

uint32_t CFG_StoreCommitCheckInfoCode(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_WAIT_MSG_BUF *pstContext,
                                      CFG_LOCAL_DATA *pstLocal)
{
    CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    if (!pstCommit)
        return CFG_InitCommitContext(pstContext, pstLocal);
    if (!CfgiHead(pstMsg)->usBlockNum)
        return CFG_OK;
    // This block goes before those of the message, which is why CFG_TransPrecommitRspInfoCode
    // skips one block to reach the items.
    CFG_INFO_BLOCK stFirst{};
    stFirst.stHead.usType = CFG_BLOCK_COMMIT;
    stFirst.stHead.usLen = sizeof(stFirst.stResult);
    stFirst.stResult.uiRetCode = uiResult;
    if (uint32_t uiRet = CFG_KeepInfoBlocks(pstCommit, &stFirst, pstMsg, pstLocal))
        return uiRet;
    CFG_TransPrecommitRspInfoCode(pstCommit);
    return CFG_OK;
}

void CFG_TransPrecommitRspInfoCode(CFG_COMMIT_CONTEXT *pstCommit)
{
    // The first block is our own; the items are those of the second.
    if (!pstCommit->pucInfoBlock || pstCommit->usInfoBlockLen < 2 * sizeof(CFG_INFO_BLOCK))
        return;
    auto *pstInfo = reinterpret_cast<CFG_INFO_BLOCK *>(pstCommit->pucInfoBlock) + 1;
    uint8_t *pucItem = reinterpret_cast<uint8_t *>(pstInfo + 1);
    const uint8_t *pucEnd = pstCommit->pucInfoBlock + pstCommit->usInfoBlockLen;
    for (uint8_t ucItem = 0; ucItem < pstInfo->stResult.ucInfoCodeNum; ++ucItem) {
        auto *pstItem = reinterpret_cast<CFGI_INFOCODE_ITEM *>(pucItem);
        // The fixed part of an item must fit before it is read, and its parameters before it is
        // stepped over. pucItem thus never passes pucEnd, and the difference cannot turn into a
        // huge size_t.
        if (static_cast<size_t>(pucEnd - pucItem) < sizeof(*pstItem))
            return;
        if (pstItem->uiInfoCode == INFO_CHECK_FAILED) {
            bool bOnePhase = DEP_IsSessionBitFlagValid(pstCommit->usSessionId, CFG_SSNFLAG_ONEPHASE) ||
                             pstCommit->usEffectMode == CFG_EFFECT_1STAGE;
            // Only the first match is replaced, then the walk ends.
            pstItem->uiInfoCode = bOnePhase ? CFG_INFOCODE_COMMAND_FAILED : CFG_INFO_COMMIT_FAILED;
            return;
        }
        // Items vary in length: with 12 bytes of parameters the next one starts at
        // sizeof(*pstItem) + 12.
        uint32_t uiLen = sizeof(*pstItem) + pstItem->usParaLen;
        if (static_cast<size_t>(pucEnd - pucItem) < uiLen)
            return;
        pucItem += uiLen;
    }
}

uint32_t CFG_ConfigConflictProcComm(uint32_t, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint8_t ucConflict = 0;
    if (uint32_t uiRet = CFG_CheckConfigConflictCommit(usSessionId, pstLocal, &ucConflict))
        return uiRet;
    uint32_t uiOtherVrID = 0;
    // Without a conflict, or with one that concerns another VS, the only question left is whether
    // another VS is changing the configuration. For uiVrID 0 the second test is skipped, so its
    // conflicts go on to the session's kind below.
    if (!ucConflict || (uiVrID && CFG_VsCfgIsConflict2OtherVs(usSessionId, pstLocal)))
        return CFG_IsOtherVsChangeLsConfig(uiVrID, &uiOtherVrID, pstLocal) ? RefuseOtherVs(uiOtherVrID) : CFG_OK;

    uint32_t uiSsnType = 0;
    uint16_t usAgentType = CFG_AGENT_UNKNOWN;
    if (uint32_t uiRet = DEP_SessionGetSsnTypeBySessId(usSessionId, &uiSsnType))
        return uiRet;
    if (uint32_t uiRet = DEP_SessionGetAgentType(usSessionId, &usAgentType))
        return uiRet;
    if (IsToldOfConflict(usSessionId, uiSsnType, usAgentType, pstLocal)) {
        CFG_DEBUG("[ConfigConflict] conflict:%u\n", ucConflict);
        return CFG_ERR_CONFIG_CONFLICT;
    }
    // Nobody is asked here, so the commit goes on if the release succeeds and fails with its error
    // if not.
    return CFG_ReleaseConfigConflict(usSessionId, pstLocal);
}

uint32_t CFG_ConfigConflictProc4Commit(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_ConfigConflictProcComm(uiLrID, uiVrID, usSessionId, pstLocal);
    // Only a busy system gets parameters for its information code; a conflict is passed on
    // unchanged.
    if (uiRet == CFG_ERR_SYSTEM_BUSY)
        CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_COMMIT);
    return uiRet;
}

uint32_t CFG_UpdateMasterCacheFromDimWhiteList(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCdbId = CFG_DB_NONE, uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = DEP_SessionGetDBID(usSessionId, &uiCdbId, &uiRdbId)) {
        CFG_DEBUG("CFG_UpdateMasterCacheFromDimWhiteList: ret=0x%x\r\n", uiRet);
        return uiRet;
    }
    // A failed refresh is logged and does not fail the caller; only a missing database number
    // does.
    CMF_DiagLogReportFailure(pstLocal->ThisCid, MIM_RefreshMasterCacheForDimCfgWhiteList(uiRdbId, pstLocal),
                             "Refresh master cache for dimcfgwhitelist in mimpatch.");
    return CFG_OK;
}
