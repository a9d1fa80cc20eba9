// An application's part in smoothing, how it gets its objects at a start, and its question
// whether what it holds is current.
#include "board/language/word.h"
#include "board/partner/partners.h"
#include "frame/entry/component_machine.h"
#include "frame/message/application_message.h"
#include "frame/state/local_data.h"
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
    case APP_FETCH:
        refreshing = Refresh();
        if (repeating.Done())
            repeating = Repeat();
        return;
    case APP_RENEW:
        held.DoubtAll();
        break;
    case APP_RENEWED:
        DropDoubted();
        [[fallthrough]];
    case APP_COMPARE:
        result = code == held.Code() ? CFG_OK : lacksObjects ? CFG_ERR_SYSTEM_BUSY : APP_DIFFERS;
        break;
    }
    DMS_MSG *answer = nullptr;
    if (CMF_CreateMsg(&message, CFG_MSGTRANS_TYPE_TER_RSP, &answer))
        return;
    CMF_AddOpInfoArea(answer, 0, result, 0);
    CMF_SndMsg(DMS_MsgSendCidGet(&message), answer);
}

void Application::DropDoubted()
{
    for (const HeldObjects::Object &object : held.DropDoubted())
        if (const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(object.cid)) {
            std::string &text = told.emplace_back(std::string("delete ") + info->acName);
            for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum))
                text += " " + WordOf(Bytes(object.values).subspan(field.uiOffset, field.usLen), field);
        }
}

// What it holds may be from the last time that its board was the active one.
Task<uint32_t> Application::Refresh()
{
    lacksObjects = true;
    held.DoubtAll();
    Message request = ObjectRequest();
    unanswered = request ? Copy(*request) : nullptr;
    const uint32_t result = co_await Fetch(std::move(request));
    unanswered.reset();
    if (!result) {
        DropDoubted();
        lacksObjects = false;
    }
    co_return result;
}

// The component keeps a request until its start is over, but drops one that meets a script or a
// smoothing. It knows a repeated one by its number. One that is refused is made anew.
Task<uint32_t> Application::Repeat()
{
    while (lacksObjects && g_pstCfgThis && IsActiveBoard(g_pstCfgThis)) {
        co_await ticker.Next();
        if (!lacksObjects || !g_pstCfgThis || g_pstCfgThis->CompState != CFG_COMP_STATE_DATA_READY)
            continue;
        if (!unanswered)
            refreshing = Refresh();
        else if (Message again = Copy(*unanswered))
            CMF_SndMsg(PLT_CFG_PID, again.release());
    }
    co_return CFG_OK;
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
