// The transfer service. It moves files between the board's startup folders and servers, management
// stations and the other board. Each board has its own, to which the command partner carries the
// component's actions.
//
// Whatever waits for the outside does so on a thread of its own. Files are read and written on the
// loop's thread only, and whole: an order that is cancelled, fails or takes too long leaves nothing.
// Whoever takes back an order hears when it has ended, for a file may just have arrived.
#pragma once
#include <atomic>
#include <list>
#include <thread>

#include "board/partner/action.h"
#include "board/partner/asker.h"
#include "board/partner/transfer/transfer_client.h"

namespace board
{

// The keys of SFTP servers, in the board's folder and in the usual form: "[address]:port type key".
inline constexpr char KNOWN_HOSTS[] = "known_hosts";

bool IsOnActiveBoard();

class TransferService : public Asker
{
public:
    explicit TransferService(const std::string &boardFolder);
    ~TransferService() override;

    static uint32_t IdOn(uint32_t board);
    // From a partner that starts anew: nobody can cancel what it had ordered, and no such file may arrive.
    static void ForgetOrdersOf(uint32_t partner);

private:
    // Messages between the services, and from their threads.
    enum : uint8_t { PIECE_OF_FILE = 200, THREAD_ENDED = 201, ASKER_IS_NEW = 202 };

    // ---- transfer.cpp: orders, and their threads

    struct Thread;
    struct Order {
        Message request;
        uint64_t timer = 0, deadline = 0;
        uint32_t givenUp = 0;     // what it is answered unless it is done
        Thread *thread = nullptr; // that it waits for
        Task<uint32_t> task;      // answers the request
        ~Order();
    };
    void HandleRequest(const DMS_MSG &message) override;
    void Begin(const DMS_MSG &message);
    void Cancel(const DMS_MSG &message);
    void Forget(const DMS_MSG &message);
    // False: none is meant.
    bool GiveUp(uint32_t result, const std::function<bool(const Order &)> &isMeant);
    uint32_t Finish(const Order &order, const TransferOutcome &outcome);

    using Work = std::function<TransferOutcome(std::stop_token)>;
    struct Thread {
        TransferOutcome outcome;
        std::atomic<bool> hasEnded = false;
        std::coroutine_handle<> waiting;
        std::atomic<bool> isWanted = true; // else nobody waits for its end
        std::jthread thread;
    };
    class Aside;
    void TakeEndedThreads(const DMS_MSG &message);

    Task<uint32_t> WithServer(Order &order);
    Task<uint32_t> WithStation(Order &order);

    // ---- transfer_board.cpp

    Task<uint32_t> StartupFileToNode(Order &order);
    Task<uint32_t> BackupsToOtherBoard(Order &order);
    Task<uint32_t> CopyTo(uint32_t board, std::string path);
    void TakePiece(const DMS_MSG &message);
    std::map<std::string, std::string> arriving; // content so far, by name

    const std::string knownHosts;
    std::list<Thread> threads;
    std::list<Order> orders; // last: they stop their threads
};

// False: it cannot be read, or is too long.
bool ReadWholeFile(const std::string &path, std::string &content);

} // namespace board
