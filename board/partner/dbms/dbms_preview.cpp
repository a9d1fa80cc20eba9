/*
 * Answers an application's query for a candidate's text page by page. The first query with a given
 * session and number writes the whole text into a PagedText; later ones with the same key take the
 * next page from it. The entry goes when the text is told to its end, or with its session.
 */
#include "board/partner/dbms/dbms_preview.h"

#include "board/language/configuration_file.h"
#include "frame/message/application_message.h"
#include "query/application/application_file_query.h"
#include "query/condition.h"

namespace board
{
namespace
{

uint32_t Write(uint16_t session, const CFG_BUILDRUN_OPTION &option, PagedText &text)
{
    // Lives only for this call; the text holds what is needed afterwards.
    BaseConfiguration base("board_preview");
    auto add = [&](const std::string &line) { text.AddLine(line); };
    const Configuration candidate{option.uiRdbId, option.uiCdbId, VsOf(session)};
    return base.Result() ? base.Result() : WriteConfiguration(base.Get(), candidate, add, Secrets::Hidden);
}

// By the option the component finds its query again, also with the last answer.
void Tell(const DMS_MSG &query, const CFG_BUILDRUN_OPTION &option, uint32_t status, std::string_view text = {})
{
    DMS_MSG *made = nullptr;
    if (CMF_CreateOneMsgEx(&query, DMS_MsgRecvCidGet(&query), CFG_MSGTRANS_TYPE_TER_RSP, &made))
        return;
    Message answer(made);
    CMF_AddQueryRec(made, status);
    if (!text.empty()) {
        // The record starts as zeros and the page is one byte shorter than its field, so the text
        // stays terminated.
        std::vector<char> record(CFG_BUILDRUN_REC_SIZE);
        text.copy(&record[CFG_BUILDRUN_REC_TEXT_OFFSET], text.size());
        if (CMF_AddRec(made, record.data(), CFG_BUILDRUN_REC_SIZE, CFG_CLASS_BUILDRUN_QUERY) > 1)
            CMF_SetRetCode(made, 0, CFG_ERR_MALLOC_FAILED);
    }
    CMF_AddOptionData(made, &option, sizeof option);
    CMF_SndMsg(DMS_MsgSendCidGet(&query), answer.release());
}

} // namespace

bool Previews::Answer(const DMS_MSG &query)
{
    void *data = nullptr;
    // The size is checked before the data is fetched, so the Load below reads a whole option.
    if (DMS_QEB_MSG_GET_INTF(&query) != CFG_INTF_SMP || DMS_QEB_MSG_GET_SUB_INTF(&query) != CFG_SUBINTF_APPCFG ||
        query.ucMsgType != CFG_APPCFGI_QUERY || QueriedClass(&query) != CFG_CLASS_BUILDRUN_QUERY ||
        CMF_GetOptionSize(&query) != sizeof(CFG_BUILDRUN_OPTION) || CMF_GetOptionData(&query, &data))
        return false;
    const auto option = message::Load<CFG_BUILDRUN_OPTION>(data);
    const uint16_t session = CMF_GetSessionID(&query);
    // Does nothing if the key is there, so a repeated query goes on where the last page ended.
    const auto [preview, isNew] = unread.try_emplace({session, option.uiTransNo});
    PagedText &text = preview->second;
    const uint32_t result = isNew && !option.uiCancel ? Write(session, option, text) : CFG_OK;
    if (result || option.uiCancel)
        text.Clear();
    const std::string_view page = text.NextPage(CFG_BUILDRUN_REC_TEXT_SIZE - 1);
    Tell(query, option, result ? result : text.IsTold() ? PLT_QUERY_COMPLETE : PLT_QUERY_MORE, page);
    // Only after Tell: the page is a view, and its bytes may lie in this entry.
    if (text.IsTold())
        unread.erase(preview);
    return true;
}

void Previews::Forget(uint16_t session)
{
    std::erase_if(unread, [=](const auto &preview) { return preview.first.first == session; });
}

} // namespace board
