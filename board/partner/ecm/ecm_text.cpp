// Queries for configuration as text.
#include "board/language/configuration_file.h"
#include "board/partner/ecm/ecm.h"
#include "frame/message/information_code.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "query/buildrun.h"
#include "query/temporary_database.h"

namespace board
{
namespace
{

uint32_t WriteWhole(const Configuration &shown, const LineSink &sink)
{
    BaseConfiguration base("board_show");
    return base.Result() ? base.Result() : WriteConfiguration(base.Get(), shown, sink, Secrets::Hidden);
}

// The configuration that the query means: what a database that it names lists or holds, or what is
// in force.
uint32_t WriteText(const DMS_MSG &message, const LineSink &sink)
{
    constexpr uint32_t DATABASE = 44;
    const auto db = message::View(&message).Get<uint32_t>(DATABASE);
    const Configuration mine = ViewOf(CMF_GetSessionID(&message));
    const auto isOwn = [&] {
        return IsTdbOfSession(db, CMF_GetSessionID(&message), g_pstCfgThis);
    }; // an agent could name any
    Configuration shown = Running(mine.vs);
    switch (BuildrunTypeOf(&message)) {
    case CFG_BUILDRUN_UNCOMMITTED:
    case CFG_BUILDRUN_INCR_SYNC:
    case CFG_BUILDRUN_SPECIFIC_SYNC:
        return isOwn() ? WriteListedChanges(db, mine, sink, Secrets::Hidden) : CFG_ERR_PARA_INVALID;
    case CFG_BUILDRUN_FILE:
    case CFG_BUILDRUN_NEXT_STARTUP:
    case CFG_BUILDRUN_CURR_STARTUP:
        if (!isOwn())
            return CFG_ERR_PARA_INVALID;
        shown.db = db;
    }
    return WriteWhole(shown, sink);
}

// A script renders the objects of one class as they are in force. It needs no start: the request names the class.
uint32_t WriteScriptText(const DMS_MSG &message, const LineSink &sink)
{
    constexpr uint32_t CLASS = 44;
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(message::View(&message).Get<uint32_t>(CLASS));
    if (!info)
        return CFG_ERR_OP_TYPE_INVALID;
    const std::string command = std::string(info->acName) + " ";
    const LineSink ofClass = [&](const std::string &line) {
        if (line.starts_with(command) || line.starts_with("undo " + command))
            sink(line);
    };
    return WriteWhole(Running(ViewOf(CMF_GetSessionID(&message)).vs), ofClass);
}

} // namespace

void Ecm::QueryText(const DMS_MSG &message)
{
    const auto operation = message::View(&message).Get<uint16_t>(sizeof(CFG_CFGI_MSG_HDR));
    auto [text, isNew] = texts.try_emplace(QueryOf(message));
    auto add = [&](const std::string &line) { text->second.AddLine(line); };
    uint32_t result = CFG_OK;
    if (operation == CFG_BLOCK_CANCEL)
        text->second.Clear();
    else if (isNew)
        result = IsBuildrunScript(operation) ? WriteScriptText(message, add) : WriteText(message, add);
    if (result)
        Answer(message, result).Send();
    else
        TellText(message, text->second);
    if (result || text->second.IsTold())
        texts.erase(text);
}

// The next whole lines, in the form that the component uses for the text of files.
void Ecm::TellText(const DMS_MSG &message, PagedText &text)
{
    constexpr size_t MOST = 2000;
    constexpr uint16_t TEXT = 25;
    const std::string_view page = text.NextPage(MOST);
    std::vector<uint8_t> value(26 + page.size());
    auto set = [&](size_t at, auto number) { model::Store(&value[at - 44], number); };
    set(50, uint8_t{1});
    set(52, CFG_INFO_TEXT);
    set(56, static_cast<uint16_t>(page.size() + 6));
    set(59, uint8_t{1});
    set(64, TEXT);
    set(66, static_cast<uint16_t>(page.size() + 2));
    page.copy(reinterpret_cast<char *>(&value[24]), page.size());
    Writer answer(Id(), message, text.IsTold() ? CFG_MSGTRANS_TYPE_TER_RSP : CFG_MSGTRANS_TYPE_MID_RSP);
    answer.Add(CFG_BLOCK_RESULT, value).Add(CFG_BLOCK_TEXT_END).Send();
}

} // namespace board
