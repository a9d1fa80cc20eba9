// The translation of a text into a database: the translator's last step, and what the board that
// waits for it asks for. Both have the folders "data_ex" and "home_ex" in common.
#include <fcntl.h>
#include <mqueue.h>

#include "board/language/configuration_file.h"
#include "board/partner/ecm/ecm.h"
#include "file/save/save.h"
#include "platform/depository/configuration_file.h"
#include "platform/system/protected_file.h"
#include "query/action.h"
#include "restore/translation/translation.h"
#include "restore/translation/translation_task.h"

namespace board
{
namespace
{

bool StatusSays(const std::string &path, const char *keyword, const char *value)
{
    std::string text;
    return !ReadTextFile(path, text) && text.find(std::string(keyword) + value) != text.npos;
}

// Only the text can tell them at a start, and try them again.
bool HasRefusedCommands(const std::string &status)
{
    const size_t at = status.find(CFG_TRANS_FAILED_NUM);
    return at != status.npos && atoi(status.c_str() + at + strlen(CFG_TRANS_FAILED_NUM)) != 0;
}

uint32_t Fetch()
{
    const std::string status = std::string("/lr/") + CFG_TRANS_STATUS_FILE;
    const std::string target = std::string("/app/") + CFG_TRANS_TARGET_FILE;
    const std::string theirs = "data_ex", ours = "data";
    std::string text;
    if (StatusSays(ours + status, CFG_TRANS_STAGE, "abort") || ReadTextFile(theirs + status, text))
        return CFG_OK; // it was given up, or has not begun
    if (text.find(std::string(CFG_TRANS_RESULT) + "success") != text.npos && !HasRefusedCommands(text))
        if (uint32_t result = PLT_CopyOver((theirs + target).c_str(), (ours + target).c_str()))
            return result;
    return PLT_WriteOver(text, (ours + status).c_str());
}

// The component hears of it as of any other end. The queue has one name on the whole machine, so it
// is ours only while the component's task waits.
uint32_t Abort()
{
    if (KEL_TaskIdGet(CFG_TRANS_TASK) == UINT32_MAX)
        return CFG_OK;
    const mqd_t queue = mq_open(CFG_TRANS_QUEUE, O_WRONLY | O_NONBLOCK | O_CLOEXEC);
    if (queue < 0)
        return CFG_ERR_FILE_OPEN_FAIL;
    const CFG_CFG2DB_RESULT_MSG end{.szServiceResult = "overload"};
    const bool isSent = mq_send(queue, reinterpret_cast<const char *>(&end), sizeof end, 0) == 0;
    mq_close(queue);
    return isSent ? CFG_OK : CFG_ERR_FILE_WRITE_FAIL;
}

} // namespace

// The text has been played: what is running now is the result.
Task<uint32_t> Ecm::SaveTranslation(Message request)
{
    CFG_SAVE_REC record{.ucIsSaveRelDb = 1, .ucWholeConfig = 1};
    uint32_t result = CFG_MakeStartupFullPath(0, 0, CFG_TRANS_TARGET_FILE, record.szFileName, nullptr);
    if (!result)
        result = PLT_RemoveFile(record.szFileName); // that of an earlier run must not pass for it
    if (!result) {
        Message order = OrderOf(CMF_GetSessionID(request.get()), CFG_ACTION_SAVE, BytesOf(record), CFG_SAVE_FIELD_NUM);
        const Reply reply = co_await Ask(PLT_CFG_PID, std::move(order));
        result = reply.result;
    }
    Answer(*request, result).Send();
    co_return result;
}

// Progress needs nothing: the command line keeps its list of refused lines current.
Task<uint32_t> Ecm::FollowTranslation(Message request)
{
    const uint32_t cid = ObjectOf(*request)->uiClassId;
    const uint32_t result = cid == CFG_CLASS_TRANS_COPY ? Fetch() : cid == CFG_CLASS_TRANS_ABORT ? Abort() : 0;
    Answer(*request, result).Send();
    co_return result;
}

} // namespace board
