/*
 * Ties a partner to the platform's messages. The constructor registers the static Receive together
 * with the object's address; Receive turns that address back into the partner and passes the
 * message to the virtual Handle. The trace flags are one set shared by all partners of the
 * process.
 */
#include "board/partner/partner.h"

#include "frame/entry/housekeeping.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"

namespace board
{

namespace
{

CFG_DEBUG_MODULE tracedModules;

bool IsTraced(uint32_t type)
{
    switch (type) {
    case PLT_TYPE_ECM:
        return tracedModules.uiEcm;
    case PLT_TYPE_ADM:
        return tracedModules.uiAdm;
    case PLT_TYPE_DBMS:
        return tracedModules.uiDbms;
    case PLT_TYPE_APPCFG:
        return tracedModules.uiApp;
    default:
        return tracedModules.uiCommon;
    }
}

} // namespace

void TracePartners(const char *words)
{
    tracedModules = {};
    CFG_InitDebugModule(words, &tracedModules);
}

Partner::Partner(uint32_t type, uint32_t instance) : id(PLT_AddPeer(type, instance, Receive, this))
{
    // Answers remembered under the same id must not be repeated to requests that merely have the
    // same numbers.
    ForgetAnswers(id);
}

void Partner::Receive(DMS_MSG *message, void *self)
{
    Partner &partner = *static_cast<Partner *>(self);
    if (IsTraced(PLT_TypeOf(partner.id)))
        CFG_DEBUG("partner 0x%08x gets type %u on interface 0x%04x from 0x%08x", partner.id, message->ucMsgType,
                  DMS_MsgRecvIidGet(message), DMS_MsgSendCidGet(message));
    partner.Handle(*message);
}

Partner::~Partner()
{
    PLT_RemovePeer(id, false);
}

void Partner::Reconnect()
{
    if (g_pstCfgThis && IsActiveBoard(g_pstCfgThis))
        PLT_PeerConnect(id, PLT_CFG_PID);
    else if (g_pstCfgThis && g_pstCfgThis->stHa.uiIssuEcmCid == id) // a standby's component waits for it in an upgrade
        PLT_PeerConnect(id, g_pstCfgThis->ThisCid);
}

void Partner::Refuse(const DMS_MSG &message)
{
    // Transaction types from CFG_MSGTRANS_TYPE_MID_RSP on are answers. Refusing those too could
    // let two sides answer each other without end.
    if (DMS_QEB_MSG_GET_INTF(&message) != CFG_INTF_SMP || CMF_GetTransType(&message) >= CFG_MSGTRANS_TYPE_MID_RSP)
        return;
    const uint8_t subInterface = DMS_QEB_MSG_GET_SUB_INTF(&message);
    DMS_MSG *answer = nullptr;
    // The two interfaces carry results differently: one in a result block, the other in the return
    // code of a message made from the request.
    if (subInterface == CFG_SUBINTF_CFG) {
        Answer(message, CFG_ERR_COMPMSG_UNKNOWN).Send();
    } else if (subInterface == CFG_SUBINTF_APPCFG &&
               !CMF_CreateOneMsgEx(&message, id, CFG_MSGTRANS_TYPE_TER_RSP, &answer)) {
        CMF_SetRetCode(answer, 0, CFG_ERR_COMPMSG_UNKNOWN);
        CMF_SndMsg(DMS_MsgSendCidGet(&message), answer);
    }
}

} // namespace board
