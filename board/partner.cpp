/*
 * Gives an object a message address for as long as it lives, passes what arrives there to its
 * Handle, and can answer an unserved request with an error.
 */
#include "board/partner.h"

namespace board
{

Partner::Partner(uint32_t type, uint32_t instance)
    : id(PLT_AddPeer(
          type, instance, [](DMS_MSG *message, void *self) { static_cast<Partner *>(self)->Handle(*message); }, this))
{
}

Partner::~Partner()
{
    PLT_RemovePeer(id, false);
}

void Partner::Refuse(const DMS_MSG &message)
{
    // From CFG_MSGTRANS_TYPE_MID_RSP on, a message is itself a response, so it gets no refusal
    // back.
    if (DMS_QEB_MSG_GET_INTF(&message) != CFG_INTF_SMP || CMF_GetTransType(&message) >= CFG_MSGTRANS_TYPE_MID_RSP)
        return;
    const uint8_t subInterface = DMS_QEB_MSG_GET_SUB_INTF(&message);
    DMS_MSG *answer = nullptr;
    if (subInterface == CFG_SUBINTF_CFG) {
        Answer(message, CFG_ERR_COMPMSG_UNKNOWN).Send();
    } else if (subInterface == CFG_SUBINTF_APPCFG &&
               !CMF_CreateOneMsgEx(&message, id, CFG_MSGTRANS_TYPE_TER_RSP, &answer)) {
        CMF_SetRetCode(answer, 0, CFG_ERR_COMPMSG_UNKNOWN);
        CMF_SndMsg(DMS_MsgSendCidGet(&message), answer);
    }
}

} // namespace board
