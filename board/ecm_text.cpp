// Queries for configuration as text.
#include "board/configuration_file.h"
#include "board/ecm.h"
#include "frame/response.h"
#include "query/buildrun.h"

namespace board
{
namespace
{

// The configuration that the query means: what the session has changed, what a file holds, of
// which the query names the database, or what is in force.
void WriteText(const DMS_MSG &message, const LineSink &sink)
{
    constexpr uint32_t DATABASE = 44, TYPE = 180;
    message::View view(&message);
    const auto type = view.Get<uint8_t>(TYPE);
    const auto db = view.Get<uint32_t>(DATABASE);
    const Configuration mine = ViewOf(CMF_GetSessionID(&message));
    if (type == CFG_BUILDRUN_UNCOMMITTED) {
        if (mine.db != PLT_DB_NONE)
            WriteDifference(mine.Committed(), mine, sink, Secrets::Hidden);
        return;
    }
    const bool isFile =
        type == CFG_BUILDRUN_FILE || type == CFG_BUILDRUN_NEXT_STARTUP || type == CFG_BUILDRUN_CURR_STARTUP;
    BaseConfiguration base("board_show");
    WriteConfiguration(base.Get(), isFile ? Configuration{db}.Of(mine.vs) : Running(mine.vs), sink, Secrets::Hidden);
}

} // namespace

void Ecm::QueryText(const DMS_MSG &message)
{
    auto query = std::pair(CMF_GetSessionID(&message), TransNo(message));
    auto [text, isNew] = texts.try_emplace(query);
    if (isNew)
        WriteText(message, [&](const std::string &line) { text->second += line + "\r\n"; });
    TellText(message, text->second);
    if (text->second.empty())
        texts.erase(text);
}

// The next whole lines, in the form that the component uses for the text of files.
void Ecm::TellText(const DMS_MSG &message, std::string &text)
{
    constexpr size_t MOST = 2000;
    constexpr uint16_t END_OF_TEXT = 56, TEXT = 25;
    size_t length = text.size();
    if (length > MOST) {
        size_t end = text.rfind('\n', MOST);
        length = end == text.npos ? MOST : end + 1;
    }
    std::vector<uint8_t> value(26 + length);
    auto set = [&](size_t at, auto number) { model::Store(&value[at - 44], number); };
    set(50, uint8_t{1});
    set(52, uint32_t{0x0D780000});
    set(56, static_cast<uint16_t>(length + 6));
    set(59, uint8_t{1});
    set(64, TEXT);
    set(66, static_cast<uint16_t>(length + 2));
    text.copy(reinterpret_cast<char *>(&value[24]), length);
    text.erase(0, length);
    Writer answer(Id(), message, text.empty() ? CFG_MSGTRANS_TYPE_TER_RSP : CFG_MSGTRANS_TYPE_MID_RSP);
    answer.Add(CFG_BLOCK_RESULT, value).Add(END_OF_TEXT).Send();
}

} // namespace board
