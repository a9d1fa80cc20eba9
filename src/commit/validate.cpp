#include "commit/validate.h"

#include "frame/failure.h"
#include "frame/information_code.h"
#include "frame/message.h"
#include "ha/partner.h"

bool CFG_LoadConfigCheckCfgiMsg(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    constexpr uint32_t ERR_LOADING = 0x00801FDD, NETCONF = 151;
    uint8_t ucMsgType = pstMsg->ucMsgType;
    if (ucMsgType != CFG_CFGI_EDIT_CONFIG && ucMsgType != CFG_CFGI_DISCARD && ucMsgType != CFG_CFGI_COMMIT)
        return true;
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession || pstSession->uiLoadConfigState != 1)
        return true;
    uint32_t uiCompType = 0;
    CFG_GetCompTypeByCompId(pstSession->uiLrId, pstSession->uiVrId, CFG_CommMsgSendIdGet(pstMsg), pstLocal,
                            &uiCompType);
    CFG_DEBUG("Get comp type usSessionID = %u, uiCompType = %u, ucMsgType = %u\r\n", usSessionId, uiCompType,
              ucMsgType);
    if (uiCompType != NETCONF)
        return true;
    *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, ERR_LOADING, pstLocal);
    return false;
}
