#include "session/edit_session.h"

#include <algorithm>

#include "debug/registration.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "session/create_session.h"
#include "session/new_session.h"

namespace
{

constexpr uint32_t ASKED_OFFSET = 44; // of the first session in a question

bool HasRoomFor(const CFG_CFGI_BLOCK &stBlock, size_t ulSize)
{
    return stBlock.usLen >= ulSize;
}

// The user group is the one field that only an edit may change.
uint32_t StoreBlock(const CFG_CFGI_BLOCK &stBlock, CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint16_t NUMBERS[] = {CFG_SSN_BLOCK_USER_LEVEL, CFG_SSN_BLOCK_AUTHOR, CFG_SSN_BLOCK_SOURCE_VS,
                                    CFG_SSN_BLOCK_LANGUAGE,   CFG_SSN_BLOCK_EXTEND, CFG_SSN_BLOCK_ITEM206};
    const uint16_t usType = stBlock.usType;
    if (usType == CFG_SSN_BLOCK_DOMAIN) {
        CFG_DOMAIN_BLOCK stDomain{};
        if (!HasRoomFor(stBlock, sizeof(stDomain)))
            return CFG_ERR_COMPMSG_INVALID;
        memcpy(&stDomain, &stBlock + 1, sizeof(stDomain));
        return CFG_EditSessionDomainBlock(&stDomain, pstSession->usSsnId, pstLocal);
    }
    if (usType == CFG_SSN_BLOCK_ITEM177) {
        if (!HasRoomFor(stBlock, 1))
            return CFG_ERR_COMPMSG_INVALID;
        pstSession->ucItem177 = *reinterpret_cast<const uint8_t *>(&stBlock + 1);
        return CFG_OK;
    }
    const bool bGroup = usType == CFG_SSN_BLOCK_USER_GROUP;
    if (!bGroup && std::find(std::begin(NUMBERS), std::end(NUMBERS), usType) == std::end(NUMBERS))
        return CFG_OK;
    if (!HasRoomFor(stBlock, sizeof(uint32_t)))
        return CFG_ERR_COMPMSG_INVALID;
    if (bGroup)
        memcpy(&pstSession->uiUserGroupId, &stBlock + 1, sizeof(uint32_t));
    else
        CFG_UpdateUserInfoSubItem(usType, pstSession, &stBlock);
    return CFG_OK;
}

bool HasBlock(const DMS_MSG *pstMsg, uint16_t usType)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    while (CFG_GetNextBlock(pstMsg, &pstBlock) == CFG_OK && pstBlock)
        if (pstBlock->usType == usType)
            return true;
    return false;
}

// What a busy session takes. The user level ends it: what stands behind is for a session at rest.
uint32_t StoreWhileBusy(const DMS_MSG *pstMsg, CFG_SESSION_CB *pstSession)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    uint32_t uiRet = CFG_OK;
    while ((uiRet = CFG_GetNextBlock(pstMsg, &pstBlock)) == CFG_OK && pstBlock) {
        const uint16_t usType = pstBlock->usType;
        if (usType != CFG_SSN_BLOCK_USER_LEVEL && usType != CFG_SSN_BLOCK_EXTEND && usType != CFG_SSN_BLOCK_ITEM206)
            continue;
        if (!HasRoomFor(*pstBlock, sizeof(uint32_t)))
            return CFG_ERR_COMPMSG_INVALID;
        CFG_UpdateUserInfoSubItem(usType, pstSession, pstBlock);
        if (usType == CFG_SSN_BLOCK_USER_LEVEL)
            return CFG_OK;
    }
    return uiRet ? CFG_ERR_COMPMSG_INVALID : CFG_OK;
}

} // namespace

uint32_t CFG_EditSessionOrgReqOnIdle(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CMF_InsertDebugInfo(CFG_DBG_TYPE_SESSION_OPERATION, pstMsg, 0, 0);
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(CfgiHead(pstMsg)->usSessionId, &pstSession)) {
        CFG_DEBUG("CFG NULL PTR: func=[%s] line=[%d] \r\n", __func__, __LINE__);
        return CFG_EditSession_CreateRspMsg(pstMsg, uiRet, pstLocal, ppstRsp);
    }
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    uint32_t uiRet = CFG_OK;
    while ((uiRet = CFG_GetNextBlock(pstMsg, &pstBlock)) == CFG_OK && pstBlock)
        if ((uiRet = StoreBlock(*pstBlock, pstSession, pstLocal)))
            break;
    if (uiRet)
        CFG_DEBUG("CFG ERROR: func=[%s] line=[%d] ErrorCode = [0x%x], \r\n", __func__, __LINE__, uiRet);
    return CFG_EditSession_CreateRspMsg(pstMsg, uiRet, pstLocal, ppstRsp);
}

uint32_t CFG_EditSessionOrgReqOnFailOver(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_SESSION_CB *pstSession = nullptr;
    uint32_t uiRet = DEP_GetSession(CfgiHead(pstMsg)->usSessionId, &pstSession);
    if (uiRet)
        CFG_DEBUG("CFG NULL PTR: func=[%s] line=[%d] \r\n", __func__, __LINE__);
    else if (HasBlock(pstMsg, CFG_SSN_BLOCK_DOMAIN))
        uiRet = CFG_ERR_SYSTEM_BUSY; // the agent must not believe that it has moved
    else
        uiRet = StoreWhileBusy(pstMsg, pstSession);
    return CFG_EditSession_CreateRspMsg(pstMsg, uiRet, pstLocal, ppstRsp);
}

uint32_t CFG_EditSessionDomainBlock(const CFG_DOMAIN_BLOCK *pstDomain, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiLrID = OwnLogicalSystem();
    if (pstDomain->uiLrId != uiLrID)
        return Fail(CFG_ERR_COMPMSG_INVALID, "DomainBlock");
    if (uint32_t uiRet = DEP_SessionSetActiveVrIdBySessId(usSessionId, pstDomain->uiVrId, pstLocal))
        return Fail(uiRet, "SetActiveVr");
    if (DEP_SessionIsRollback(usSessionId))
        if (uint32_t uiRet = DEP_SessionSetDomainVrId(usSessionId, pstDomain->uiVrId, pstLocal))
            return Fail(uiRet, "SetDomainVr");
    return CFG_OK;
}

uint32_t CFG_EditSession_CreateRspMsg(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                      DMS_MSG **ppstRsp)
{
    return CFG_CreateSessionRsp(pstMsg, uiResult, pstLocal, ppstRsp);
}

uint32_t CFG_MsgQuerySsnExistProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QuerySsnExist");
    const uint32_t uiNum = CfgiHead(pstMsg)->usBlockNum;
    if (uiNum > CFG_SSN_EXIST_MAX || ASKED_OFFSET + uiNum * sizeof(uint16_t) > CFG_CommMsgLenGet(pstMsg))
        return CFG_CreateCommRspMsg(pstMsg, CFG_ERR_COMPMSG_INVALID, pstLocal, ppstRsp);

    constexpr uint32_t HEAD = sizeof(CFG_CFGI_BLOCK) + sizeof(CFG_CFGI_RESULT);
    const uint32_t uiOwnId = CFG_CommMsgRecvIdGet(pstMsg);
    Msg rsp(CFG_CreateRspMsg(&uiOwnId, pstMsg, CFG_MSGTRANS_TYPE_TER_RSP,
                             HEAD + uiNum * static_cast<uint32_t>(sizeof(CFG_SSN_EXIST_ITEM)), pstLocal));
    if (!rsp)
        return CFG_CreateCommRspMsg(pstMsg, CFG_ERR_CREATE_RSP_FAILED, pstLocal, ppstRsp);
    CFG_CFGI_MSG_HDR *pstHead = CfgiHead(rsp.get());
    pstHead->uiSenderId = CFG_CommMsgSendIdGet(pstMsg);
    pstHead->usBlockNum = static_cast<uint16_t>(uiNum);
    auto *pstResult = reinterpret_cast<CFG_CFGI_BLOCK *>(pstHead + 1);
    pstResult->usType = CFG_BLOCK_RESULT;
    pstResult->usLen = sizeof(CFG_CFGI_RESULT);
    auto *pstItem = reinterpret_cast<CFG_SSN_EXIST_ITEM *>(reinterpret_cast<uint8_t *>(pstResult) + HEAD);
    const uint8_t *pucAsked = reinterpret_cast<const uint8_t *>(pstMsg) + ASKED_OFFSET;
    for (uint32_t uiAt = 0; uiAt < uiNum; ++uiAt, ++pstItem) {
        uint16_t usSessionId = 0;
        memcpy(&usSessionId, pucAsked + uiAt * sizeof(usSessionId), sizeof(usSessionId));
        CFG_SESSION_CB *pstSession = nullptr;
        uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession);
        if (uiRet && uiRet != CFG_ERR_SESSION_IS_NOT_EXIST)
            return Fail(uiRet, "GetSession");
        pstItem->usSessionId = usSessionId;
        pstItem->usExists = uiRet == CFG_OK;
    }
    *ppstRsp = rsp.release();
    return CFG_OK;
}
