#include "backup/event/held_answer.h"

#include <utility>

#include "backup/execute.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"

namespace
{

bool IsForAgent(const DMS_MSG *pstRsp)
{
    return CFG_CommMsgSubIntfGet(pstRsp) == CFG_SUBINTF_CFG;
}

// Until it is sent, an agent's answer still names the request's sender.
uint32_t ReceiverOf(const DMS_MSG *pstRsp)
{
    return IsForAgent(pstRsp) ? CfgiHead(pstRsp)->uiSenderId : CFG_CommMsgRecvIdGet(pstRsp);
}

} // namespace

void HoldAnswerForStandby(DMS_MSG *&pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRsp || !IsStandbyListening(pstLocal) || IsOwnId(ReceiverOf(pstRsp), pstLocal))
        return;
    uint32_t uiTransId; // the event is never refused, so its notify sends the answer whatever happens
    CFG_ExecBackupNew(CFG_SESSION_NONE, CFG_BAKEVT_HELD_ANSWER, std::exchange(pstRsp, nullptr), CFG_BAK_MIN_TIMEOUT,
                      &uiTransId, pstLocal);
}

uint32_t CFG_Bakevt_HeldAnswerNotify(uint32_t, uint32_t, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    auto *pstRsp = static_cast<DMS_MSG *>(pvHandle);
    const uint32_t uiReceiver = ReceiverOf(pstRsp);
    if (!IsForAgent(pstRsp))
        return CFG_SendAppcfgiMsg(uiReceiver, pstRsp, pstLocal);
    CfgiHead(pstRsp)->uiSenderId = pstLocal->ThisCid;
    return CFG_MsgSend(uiReceiver, pstRsp, pstLocal);
}
