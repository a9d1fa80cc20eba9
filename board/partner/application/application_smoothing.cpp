// An application's part in smoothing, and its question whether what it holds is current.
#include "board/language/word.h"
#include "board/partner/partners.h"
#include "frame/message/application_message.h"
#include "ha/verification/location_verification.h"

namespace board
{

void Application::Smooth(const DMS_MSG &message)
{
    const auto code = Number<uint64_t>(FindBlock(message, APP_CODE_BLOCK));
    uint32_t result = CFG_OK;
    switch (message.ucMsgType) {
    case APP_CODE:
        locationCode = code;
        return;
    case APP_COMPARE:
        result = code == held.Code() ? CFG_OK : APP_DIFFERS;
        break;
    case APP_RENEW:
        held.DoubtAll();
        break;
    case APP_RENEWED:
        for (const HeldObjects::Object &object : held.DropDoubted())
            if (const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(object.cid)) {
                std::string &text = told.emplace_back(std::string("delete ") + info->acName);
                for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum))
                    text += " " + WordOf(Bytes(object.values).subspan(field.uiOffset, field.usLen), field);
            }
        break;
    }
    DMS_MSG *answer = nullptr;
    if (CMF_CreateMsg(&message, CFG_MSGTRANS_TYPE_TER_RSP, &answer))
        return;
    CMF_AddOpInfoArea(answer, 0, result, 0);
    CMF_SndMsg(DMS_MsgSendCidGet(&message), answer);
}

Task<uint32_t> Application::CheckCode(bool restoring)
{
    const CFG_LOC_VERI_BLOCK block{CFG_LOC_VERI_OPER, LOC_GetLocationID(), __builtin_bswap64(Code())};
    Message request = NewRequest(CFG_APPCFGI_LOC_VERIFY);
    if (request) {
        if (message::Room room = message::Append(request.get(), sizeof block, 1); room.place)
            memcpy(room.place, &block, sizeof block);
        message::View(request.get()).Set(CFG_LOC_VERI_KIND_AT, restoring ? CFG_LOC_VERI_RESTORING : 0);
    }
    Reply reply = co_await Ask(PLT_CFG_PID, std::move(request));
    co_return reply.result;
}

} // namespace board
