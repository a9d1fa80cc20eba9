// A tool's questions about an application. The application answers the component, which still has the
// tool's request.
#include "board/partner/ecm/ecm.h"
#include "frame/message/application_message.h"

namespace board
{

void Ecm::AskApplication(const DMS_MSG &message, uint32_t cid)
{
    DMS_MSG *query = nullptr;
    if (uint32_t result = CMF_CreateInitMsg(CFG_APPCFGI_QUERY, Id(), &query))
        return void(Answer(message, result).Send());
    Message owner(query);
    query->uiTransNoBe = message.uiTransNoBe;
    CMF_SetSessionID(query, CMF_GetSessionID(&message));
    uint32_t result = PLT_AddQuery(query, 0, cid);
    const auto add = [&](uint16_t fid, Bytes value) {
        return !result && !(result = PLT_AddCond(query, static_cast<uint8_t>(fid), 0,
                                                 static_cast<uint16_t>(value.size()), value.data()));
    };
    if (!AllConditions(message, add) && !result)
        result = CFG_ERR_COMPMSG_INVALID;
    if (!result)
        result = CMF_SndMsg(PLT_MakeCid(PLT_TYPE_APPCFG, 0, 1), owner.release());
    if (result)
        Answer(message, result).Send();
}

} // namespace board
