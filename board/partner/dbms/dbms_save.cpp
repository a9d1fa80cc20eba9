/*
 * Carries out save requests one after the other. Add queues a copy; Begin writes the texts of the
 * first request and either finishes it or sends a middle answer, after which the queue rests until
 * GoOn is asked for the databases. Finish sends the last answer, removes the request and calls
 * Begin for the next. If the first request is removed because its session or the component has
 * lost it, Begin must be called too, or those behind it would wait for good.
 */
#include "board/partner/dbms/dbms_save.h"

#include <algorithm>

#include "backup/transaction.h"
#include "board/language/configuration_file.h"
#include "file/save/save_completion.h"
#include "file/startup/running_store.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "platform/depository/configuration_file.h"
#include "platform/result.h"
#include "session/session.h"

namespace board
{
namespace
{

// The text of a .dat archive has a name of its own, so these two are bare databases. They hold the inner data, too.
bool IsDatabase(const CFG_SAVE_BLOCK &file)
{
    return (file.usFileKind == CFG_SAVE_KIND_CONFIG || file.usFileKind == CFG_SAVE_KIND_INNER) &&
           (file.ucIsRelDb || CFG_IsDatFile(file.szPath, nullptr) || CFG_IsDbFile(file.szPath, nullptr));
}

uint32_t WriteStartupText(uint32_t vs, const std::string &path, uint16_t session)
{
    const CFG_SESSION_CB *saver = DEP_GetSessionCB(session);
    // Without a session block the name is empty; otherwise it is cut at 254 characters, even if no
    // terminator comes before.
    std::string user(saver ? saver->aucCurUserName : "", saver ? strnlen(saver->aucCurUserName, 254) : 0);
    return WriteTextFile(Running(vs), path, user.c_str());
}

uint32_t WriteEmptyFile(const std::string &path)
{
    int32_t file = CMF_KEL_VFS_Create(path.c_str(), 16);
    return file < 0 ? CFG_ERR_VFS_OP_FAILED : KEL_VFS_Close(file);
}

} // namespace

std::vector<CFG_SAVE_BLOCK> FilesOf(const DMS_MSG &request)
{
    std::vector<CFG_SAVE_BLOCK> files;
    message::View view(&request);
    // The length in a block's head leaves out the head's own 4 bytes, hence the + 4. Blocks too
    // short for the whole structure are skipped, so Load does not read past them.
    for (message::Walk walk(view); walk; ++walk)
        if (walk.Head().type == CFG_BLOCK_SAVE && walk.Head().length + 4u >= sizeof(CFG_SAVE_BLOCK)) {
            CFG_SAVE_BLOCK &file = files.emplace_back(message::Load<CFG_SAVE_BLOCK>(view.Byte(walk.Place())));
            // The path comes from a message and need not be terminated.
            file.szPath[sizeof file.szPath - 1] = '\0';
        }
    return files;
}

void Saves::Add(const DMS_MSG &request)
{
    // Comes first, so that a save which nobody will continue does not hold up the new one.
    ForgetLost();
    Message copy = Copy(request);
    if (!copy)
        return void(Writer(dbms, request).Result(CFG_ERR_MALLOC_FAILED).Send());
    requests.push_back(std::move(copy));
    // With others before it, the request is begun by Finish when its turn comes.
    if (requests.size() == 1)
        Begin();
}

void Saves::Begin()
{
    // Also clears the flag when the list is empty, as after the last save and at construction.
    DEP_SetDoingSaveOpFlag(0, 0, !requests.empty());
    // A stop was meant for the save before, not for this one.
    isStopped = false;
    if (requests.empty())
        return;
    const DMS_MSG &request = *requests.front();
    const std::vector<CFG_SAVE_BLOCK> files = FilesOf(request);
    uint32_t result = CFG_OK;
    for (const CFG_SAVE_BLOCK &file : files) {
        // After a failure the remaining files are passed over; databases are left to GoOn.
        if (result || IsDatabase(file))
            continue;
        result = file.uiVsysId ? WriteSectionFile(Running(), file.uiVsysId, file.szPath)
                 : file.usFileKind == CFG_SAVE_KIND_CONFIG
                     ? WriteStartupText(DetachedOrFirst(file.uiVrId), file.szPath, CMF_GetSessionID(&request))
                     : WriteEmptyFile(file.szPath); // what the device itself keeps: nothing on this board
    }
    // Without a database there is no second step, so the final answer goes out now. Finish calls
    // Begin again, until a save has to wait or none is left.
    if (result || std::ranges::none_of(files, IsDatabase))
        return Finish(request, result);
    Writer(dbms, request, CFG_MSGTRANS_TYPE_MID_RSP).Result(CFG_OK).Send();
}

void Saves::GoOn(const DMS_MSG &message)
{
    // Only the first request may go on. A message for another one is refused and leaves the queue
    // as it is.
    if (requests.empty() || TransNo(*requests.front()) != TransNo(message) ||
        CMF_GetSessionID(requests.front().get()) != CMF_GetSessionID(&message))
        return void(Writer(dbms, message).Result(CFG_ERR_SAVE_FAILED).Send());
    uint32_t result = isStopped ? CFG_INFO_STOPPED_BY_COMMIT : CFG_OK;
    for (const CFG_SAVE_BLOCK &file : FilesOf(*requests.front()))
        if (!result && IsDatabase(file))
            result = WriteRunningDatabase(file.szPath);
    Finish(message, result);
}

void Saves::Finish(const DMS_MSG &message, uint32_t result)
{
    // Must be sent before the pop: when Begin calls, the message is the first request itself.
    Writer(dbms, message).Result(IsNoSpace(result) ? PLT_ERR_DISK_FULL : result).Send();
    requests.pop_front();
    Begin();
}

void Saves::YieldToCommit()
{
    auto yields = [](const CFG_SAVE_BLOCK &file) { return file.uiForce && !file.uiForced; };
    // One such file is enough. This only sets a mark; the refusal is told when GoOn is called.
    isStopped = !requests.empty() && std::ranges::any_of(FilesOf(*requests.front()), yields);
}

void Saves::Forget(uint16_t ended)
{
    auto isOfSession = [&](const Message &save) { return CMF_GetSessionID(save.get()) == ended; };
    // Has to be found out before erasing, as another request may be the first afterwards.
    const bool wasRunning = !requests.empty() && isOfSession(requests.front());
    std::erase_if(requests, isOfSession);
    if (wasRunning)
        Begin();
}

void Saves::ForgetLost()
{
    const auto known = RunningSaves(g_pstCfgThis);
    const auto isLost = [&](const Message &save) {
        // Number and session must both fit, for the same pair identifies a save in GoOn.
        return std::ranges::none_of(known, [&](const CFG_SAVE_CONTEXT *one) {
            return one->uiTransNo == TransNo(*save) && one->uiSessionId == CMF_GetSessionID(save.get());
        });
    };
    const bool wasRunning = !requests.empty() && isLost(requests.front());
    std::erase_if(requests, isLost);
    if (wasRunning)
        Begin();
}

} // namespace board
