/*
 * Carries out orders to move files between this board and servers or nodes, and to watch a
 * station's folder. Begin keeps a copy of the request, starts a timer and runs a task for the
 * order; slow work goes to a thread through Aside, while orders and tasks are touched on the loop
 * alone. A thread that ends sends THREAD_ENDED, upon which TakeEndedThreads resumes the task, and
 * Finish sends the answer. Cancels and timeouts both go through GiveUp.
 */
#include "board/partner/transfer/transfer.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "backup/backup_cb.h"
#include "board/partner/transfer/transfer_station.h"
#include "file/inner_transaction.h"
#include "file/operation/operation_result.h"
#include "file/server/periodic_backup.h"
#include "file/startup/node_sync.h"
#include "platform/system/place.h"

namespace board
{
namespace
{

constexpr uint32_t TYPE_TRANSFER = 220;

std::string RealPathOf(const std::string &path)
{
    char real[PATH_MAX] = "";
    PLT_RealPath(path.c_str(), real, sizeof real);
    return real;
}

// What a thread works on. It holds the password no longer than it lives.
struct Cargo {
    CFG_QVCM_TRANSFILE_REC order;
    std::string content;
    // explicit_bzero is used because a compiler may drop a plain memset on an object that is about
    // to die.
    ~Cargo() { explicit_bzero(&order, sizeof order); }
};

// The file of this board that an order means: one of the session's startup folder, or one that waits for
// a server in the folder which all domains share. Empty for any other name.
std::string LocalFile(uint16_t session, const std::string &name)
{
    uint32_t ls = 0, vs = 0;
    if (DEP_SessionGetDomainIDBySessId(session, &ls, &vs, nullptr))
        return "";
    if (PLT_IsOnePart(name))
        return PLT_StartupPlace(ls, vs) + name;
    // The name may have folders in it, so the joined path is what gets checked: it counts only
    // when it lies in CFG_FTP_CLIENT_DIR.
    const std::string waiting = PLT_StartupPlace(ls, 0) + name;
    return PLT_PathIn(waiting, {CFG_FTP_CLIENT_DIR}) ? waiting : "";
}

TransferOutcome Store(const std::string &content, const std::string &path)
{
    if (!IsOnActiveBoard()) // whoever asked for it has gone with the switch-over
        return {CFG_INFO_TRANSFER_FAILED, "the board is not the active one any more"};
    // Asked before anything is written, so that a lack of room is told with its own code and not
    // as a failed write.
    if (CMF_IsDiskLow(path.c_str(), content.size(), nullptr))
        return {CFG_INFO_DISK_FULL, "no room for the file"};
    if (PLT_ReplaceFile(path.c_str(), content.data(), static_cast<uint32_t>(content.size())))
        return {CFG_INFO_TRANSFER_FAILED, "the file cannot be written"};
    return {};
}

} // namespace

bool IsOnActiveBoard()
{
    // A query that sets no role leaves the invalid one, which counts as not active.
    uint32_t role = CFG_HA_ROLE_INVALID;
    HAF_GetSelfHaState(PLT_CFG_PID, &role);
    return role == CFG_HA_ROLE_MASTER;
}

bool ReadWholeFile(const std::string &path, std::string &content)
{
    const std::string real = RealPathOf(path);
    std::error_code failed;
    // The size is checked before memory is taken for it. A file of exactly MOST_FILE_BYTES is
    // still read.
    const uintmax_t size = std::filesystem::file_size(real, failed);
    if (failed || size > MOST_FILE_BYTES)
        return false;
    content.resize(size);
    // A file that has shrunk since it was measured ends the read early and gives false; an empty
    // one gives true with empty content.
    return std::ifstream(real, std::ios::binary).read(content.data(), static_cast<std::streamsize>(size)).good();
}

TransferService::TransferService(const std::string &boardFolder)
    : Asker(TYPE_TRANSFER, LOC_GetLocationID() << 8 | 1), knownHosts(boardFolder + "/" + KNOWN_HOSTS)
{
}

TransferService::~TransferService() = default;

uint32_t TransferService::IdOn(uint32_t board)
{
    return PLT_MakeCid(TYPE_TRANSFER, board, 1);
}

void TransferService::ForgetOrdersOf(uint32_t partner)
{
    // The message is sent in the partner's name, because Forget picks the orders by comparing
    // senders.
    Writer(partner, ASKER_IS_NEW, CFG_SESSION_NONE, 0).SendTo(IdOn(LOC_GetLocationID()));
}

// ---- Orders -------------------------------------------------------------------------------------

TransferService::Order::~Order()
{
    QEB_ReltmrStop(timer);
    // The task goes before the request is wiped: its frame refers to the request, and its Aside
    // still needs this order to stop the thread.
    task = {};
    if (request) // it may hold a password
        explicit_bzero(request.get(), DMS_MsgLenGet(request.get()));
}

void TransferService::HandleRequest(const DMS_MSG &message)
{
    constexpr Row<TransferService> TABLE[] = {
        {CFG_CFGI_ACTION, &TransferService::Begin},         {CFG_CFGI_CANCEL, &TransferService::Cancel},
        {ASKER_IS_NEW, &TransferService::Forget},           {PIECE_OF_FILE, &TransferService::TakePiece},
        {THREAD_ENDED, &TransferService::TakeEndedThreads},
    };
    if (DMS_QEB_MSG_GET_INTF(&message) == CFG_INTF_TIMER)
        GiveUp(CFG_ERR_MSG_PROC_TIME_OUT, [](const Order &order) { return order.deadline <= PLT_NowMs(); });
    else
        Serve(TABLE, message);
    // Done only after the handler has returned, since a task that ends within it still uses its
    // order. An order that could not be started has no task and counts as done, too.
    orders.remove_if([](const Order &order) { return order.task.Done(); });
}

void TransferService::Begin(const DMS_MSG &message)
{
    // Each lasts as long as the component waits for it.
    struct Kind {
        uint32_t cid, ms;
        Task<uint32_t> (TransferService::*run)(Order &order);
    };
    static constexpr Kind KINDS[] = {
        {CFG_ACTION_TRANSFILE, CFG_SUB_TRANSFILE_MS, &TransferService::WithServer},
        {CFG_ACTION_ZFTP_STATUS, CFG_SUB_TRANSFILE_MS, &TransferService::WithStation},
        {CFG_CLASS_SYN_CFGFILE, CFG_SYN_CFGFILE_MS, &TransferService::StartupFileToNode},
        {CFG_ACTION_COLD_STANDBY, CFG_SYN_CFGFILE_MS, &TransferService::BackupsToOtherBoard},
    };
    if (IsCancelled(Id(), message))
        return void(Answer(message, CFG_ERR_OPERATION_CANCELED).Send());
    const DEP_OBJ_BLOCK *object = ObjectOf(message);
    const Kind *kind = std::ranges::find(KINDS, object ? uint32_t{object->uiClassId} : 0, &Kind::cid);
    if (kind == std::end(KINDS))
        return void(Answer(message, CFG_ERR_CLASS_INVALID).Send());
    // The entry is made first because the task keeps a reference to it. The request is copied
    // since the message does not outlive this handler.
    Order &order = orders.emplace_back();
    order.request = Copy(message);
    order.deadline = PLT_NowMs() + kind->ms;
    if (!order.request || QEB_ReltmrMsgStart(&order.timer, Id(), kind->ms, 0, 0, nullptr, CFG_TIMER_ONCE))
        return void(Answer(message, CFG_ERR_MALLOC_FAILED).Send());
    // The task runs at once up to its first wait. One that fails before that has already answered
    // when this returns.
    order.task = (this->*kind->run)(order);
}

// It has no answer of its own: the order gets its last one, or the same once more.
void TransferService::Cancel(const DMS_MSG &message)
{
    if (RepeatAnswer(Id(), message))
        return;
    const bool isKnown = GiveUp(CFG_ERR_OPERATION_CANCELED, [&](const Order &order) {
        const DMS_MSG *request = order.request.get();
        // Both must agree, as a transaction number alone does not tell the sessions apart.
        return TransNo(*request) == TransNo(message) && CMF_GetSessionID(request) == CMF_GetSessionID(&message);
    });
    if (!isKnown)
        ExpectCancelled(Id(), message);
}

void TransferService::Forget(const DMS_MSG &message)
{
    // Nothing is answered here. Removing an order destroys its task, and with it the Aside that
    // tells a running thread to stop.
    orders.remove_if([&](const Order &order) {
        return order.request && DMS_MsgSendCidGet(order.request.get()) == DMS_MsgSendCidGet(&message);
    });
}

bool TransferService::GiveUp(uint32_t result, const std::function<bool(const Order &)> &isMeant)
{
    bool isAny = false;
    for (Order &order : orders) {
        if (order.task.Done() || !isMeant(order))
            continue;
        isAny = true;
        order.givenUp = result;
        // With a thread at work the task is left to end by itself, and Finish then answers with
        // givenUp. Without one nothing would carry the task on, so it is dropped and answered
        // here.
        if (order.thread) {
            order.thread->thread.request_stop();
        } else {
            order.task = {};
            Answer(*order.request, result).Send();
        }
    }
    return isAny;
}

uint32_t TransferService::Finish(const Order &order, const TransferOutcome &outcome)
{
    const DMS_MSG &request = *order.request;
    // Success comes before givenUp: a file that was sent completely before the stop took effect is
    // answered with CFG_OK.
    if (!outcome.failure)
        return Answer(request, CFG_OK).Send();
    if (order.givenUp)
        return Answer(request, order.givenUp).Send();
    CMF_Diag(Id(), CFG_ERR_TRANSFILE_FAILED, "A file was not transferred: %s.", outcome.reason);
    const Information why[] = {InformationOf(outcome.failure)};
    return Answer(request, CFG_ERR_TRANSFILE_FAILED, why).Send();
}

// ---- Threads ------------------------------------------------------------------------------------

// Work that an order waits for while the loop goes on. When the order goes before, the thread is told to
// stop and nobody waits for that: the work must own what it uses.
class TransferService::Aside
{
public:
    Aside(TransferService &service, Order &order, Work work) : mine(service.threads.emplace_back()), order(order)
    {
        order.thread = &mine;
        // The thread gets its own list entry, the id and the work, but neither the order nor the
        // Aside, since both may be gone before it ends.
        mine.thread = std::jthread([&mine = mine, id = service.Id(), work = std::move(work)](std::stop_token stop) {
            mine.outcome = work(stop);
            // Set after the outcome and before the message, so that the loop finds both when the
            // message arrives. An unwanted thread sends none; its entry goes with the next sweep.
            mine.hasEnded = true;
            if (mine.isWanted)
                Writer(id, THREAD_ENDED, CFG_SESSION_NONE, 0).SendTo(id);
        });
    }
    ~Aside()
    {
        // A null thread means that await_resume has taken the outcome. Otherwise the order is
        // being given up, and the waiting handle must be cleared, or the sweep would resume a
        // destroyed task.
        if (order.thread) {
            mine.waiting = nullptr;
            mine.isWanted = false;
            mine.thread.request_stop();
        }
    }
    Aside(const Aside &) = delete;

    // Even a thread that is already through is waited for: its message is handled only after the
    // task has been suspended.
    bool await_ready() const { return false; }
    void await_suspend(std::coroutine_handle<> next) { mine.waiting = next; }
    TransferOutcome await_resume()
    {
        order.thread = nullptr;
        return mine.outcome;
    }

private:
    Thread &mine;
    Order &order;
};

void TransferService::TakeEndedThreads(const DMS_MSG &)
{
    for (auto one = threads.begin(); one != threads.end();) {
        // Read once: a thread that ended between two readings would be erased without its task
        // being resumed. The erasing comes after the resuming, because await_resume still reads
        // the outcome from the entry.
        const bool hasEnded = one->hasEnded;
        if (hasEnded && one->waiting)
            one->waiting.resume();
        one = hasEnded ? threads.erase(one) : std::next(one);
    }
}

// ---- Servers and stations -------------------------------------------------------------------------

Task<uint32_t> TransferService::WithServer(Order &order)
{
    const DMS_MSG &request = *order.request;
    auto cargo = std::make_shared<Cargo>();
    ReadRecord(*ObjectOf(request), cargo->order);
    const bool isSent = cargo->order.uiDirection == CFG_TRANS_SEND;
    const std::string path =
        LocalFile(CMF_GetSessionID(&request), isSent ? cargo->order.szSrcFile : cargo->order.szDstFile);
    // For a file to be fetched only the name has to be acceptable; the file itself need not exist
    // yet.
    if (path.empty() || (isSent && !ReadWholeFile(path, cargo->content)))
        co_return Finish(order, {CFG_INFO_NO_FILE, "no such file in the startup folder"});
    // The work shares the cargo and has its own copy of the path, so it can run on after the order
    // is gone.
    Aside exchange(*this, order, [cargo, knownHosts = knownHosts](std::stop_token stop) {
        return Exchange(cargo->order, knownHosts, cargo->content, stop);
    });
    TransferOutcome outcome = co_await exchange;
    // A fetched file is stored only here, on the loop, and not when the order was given up
    // meanwhile. The outcome then needs no reason, as Finish answers with givenUp before it would
    // print one.
    if (!outcome.failure && !isSent)
        outcome = order.givenUp ? TransferOutcome{CFG_INFO_TRANSFER_FAILED} : Store(cargo->content, path);
    co_return Finish(order, outcome);
}

Task<uint32_t> TransferService::WithStation(Order &order)
{
    static constexpr TransferOutcome FAILED{CFG_INFO_TRANSFER_FAILED, "the station's folder cannot be watched"};
    CFG_ZFTP_STATUS_REC wanted;
    ReadRecord(*ObjectOf(*order.request), wanted);
    if (!PLT_PathIn(wanted.szFileName, {CFG_ZFTP_DIR}))
        co_return Finish(order, FAILED);
    auto watch = std::make_shared<StationWatch>(RealPathOf(wanted.szFileName), wanted.uiPut != 0);
    // Thread and task share the watch, so it lasts until both have let go. When the order was
    // given up, Finish replaces FAILED by the code of the cancel or timeout.
    Aside wait(*this, order, [watch](std::stop_token stop) { return watch->Wait(stop) ? TransferOutcome{} : FAILED; });
    const TransferOutcome outcome = co_await wait;
    co_return Finish(order, outcome);
}

} // namespace board
