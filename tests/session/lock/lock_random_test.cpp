// Thousands of random steps, each compared with a few lines that say what a lock is.
#include <algorithm>
#include <deque>
#include <map>
#include <optional>
#include <random>

#include "frame/list.h"
#include "frame/queue/queue_schedule.h"
#include "session/lock/user_lock.h"
#include "tests/session/lock_fixture.h"

namespace
{

// The rules for one domain: sessions that read or write, a writer that makes new readers wait, a
// user lock that keeps edits out, and requests that wait in line.
struct Model {
    // The values also serve as indexes into line and as a yes or no in tests such as "type ? Write
    // : Read", so READ has to be 0 and WRITE 1.
    enum Type { READ = CFG_LOCK_SHARED, WRITE = CFG_LOCK_EXCLUSIVE };
    struct Held {
        Type type;
        bool trans;
    };
    std::map<uint16_t, Held> held;
    std::deque<uint16_t> line[2];
    // Set in Take by a writer who meets readers, cleared when a writer gets the lock or when
    // NextInLine finds no writer in line.
    bool writerWaits = false;
    // Starts in the first round of NextInLine that holds readers back, not when they asked. Later
    // rounds leave it alone until the readers are served.
    std::optional<uint64_t> readersWaitSince;
    uint16_t userLock = CFG_SESSION_NONE;
    uint64_t userLockUntil = 0;

    size_t Count(Type type) const
    {
        return std::count_if(held.begin(), held.end(), [&](const auto &h) { return h.second.type == type; });
    }
    uint32_t Take(uint16_t id, Type type, bool wait, bool trans)
    {
        // Readers pass a user lock. The separate error matters to Ask and NextInLine, which keep a
        // request in line for CFG_ERR_SYSTEM_LOCKED alone.
        if (type == WRITE && userLock != CFG_SESSION_NONE && userLock != id)
            return CFG_ERR_OTHER_USER_LOCK;
        // Asking again for the same type succeeds and leaves the trans flag as it was. A change of
        // type is refused even to a sole reader who wants to write, and he returns before he could
        // set writerWaits.
        if (auto own = held.find(id); own != held.end())
            return own->second.type == type ? 0 : CFG_ERR_SYSTEM_LOCKED;
        // The mark must be set before the refusal below. Say 50 reads and 51 asks to write and
        // waits: 51 is refused, and from then on 52 may not read although nobody writes.
        if (type == WRITE && Count(READ) && wait)
            writerWaits = true;
        if (Count(WRITE) || (type == WRITE ? Count(READ) > 0 : writerWaits))
            return CFG_ERR_SYSTEM_LOCKED;
        if (type == WRITE)
            writerWaits = false;
        held[id] = {type, trans};
        return 0;
    }
    // Without transToo a lock taken for a transaction stays. A session that holds nothing changes
    // nothing.
    void Free(uint16_t id, bool transToo)
    {
        if (auto own = held.find(id); own != held.end() && (transToo || !own->second.trans))
            held.erase(own);
    }
};

class LockRandom : public LockTest
{
protected:
    static constexpr uint16_t FIRST = 50, SESSIONS = 7;
    static constexpr uint32_t IDLE_SECONDS = 60;

    void SetUp() override
    {
        LockTest::SetUp();
        // The lambda below captures nothing and reaches the fixture through this static pointer.
        // It is set for each test because googletest makes a new object each time.
        self = this;
        pstLocal->ConfigSchMode = 1; // everybody may wait
        pstLocal->CompRecv = [](DMS_MSG *pstMsg, CFG_LOCAL_DATA *) { return self->Run(pstMsg), 0u; };
        for (uint16_t n = 0; n < SESSIONS; ++n)
            AddSession(FIRST + n)->usAgentType = CFG_AGENT_CLI;
    }

    // A request that locks when it can: a commit when it writes, a save when it reads.
    uint32_t Run(DMS_MSG *pstMsg)
    {
        const uint16_t usId = CfgiHead(pstMsg)->usSessionId;
        const uint8_t ucType = CfgiHead(pstMsg)->usBlockNum;
        CFG_LOCK_REQ stReq{};
        CFG_SetLockEvent(usId, ucType, ucType ? CFG_LOCKEVT_EDIT_CONFIG : CFG_ERR_IS_SAVE, &stReq, pstLocal);
        // Requests that come this way may wait, which is why Ask and NextInLine call Take with
        // wait set to true.
        stReq.IsWait = 1;
        uint32_t uiRet = CFG_LockRDB(pstLocal->uiLrID, 0, &stReq, pstMsg, pstLocal);
        // Ask fills this list as well as the queues do, so HandOn and Wait empty it before they
        // compare.
        if (uiRet == 0)
            served.push_back(usId);
        return uiRet;
    }

    void Ask(uint16_t usId, Model::Type type)
    {
        Msg msg(CFG_MsgCreate(0x80CA0001, sizeof(CFG_CFGI_MSG_HDR)));
        CFG_CommMsgRecvIIDSet(msg.get(), CFG_INTF_SMP, CFG_SUBINTF_CFG);
        CfgiHead(msg.get())->usSessionId = usId;
        CfgiHead(msg.get())->usBlockNum = type;
        CfgiHead(msg.get())->uiTransNo = __builtin_bswap32(++transNo);
        const uint32_t uiExpected = model.Take(usId, type, true, false);
        EXPECT_EQ(Run(msg.get()), uiExpected);
        if (uiExpected == CFG_ERR_SYSTEM_LOCKED)
            model.line[type].push_back(usId);
    }

    // The queues hand the lock on: to one writer when nobody holds it, then to all readers.
    std::vector<uint16_t> NextInLine()
    {
        std::vector<uint16_t> next;
        auto Serve = [&](Model::Type type, size_t num) {
            // The number of tries is fixed beforehand, so a refused request that goes to the back
            // is not tried twice in one round. One refused for a user lock is dropped. If 51 and
            // 52 wait to write and 52 holds the write lock for its transaction, the first round
            // moves 51 to the back and the next serves 52.
            for (auto &line = model.line[type]; num > 0; --num) {
                const uint16_t usId = line.front();
                line.pop_front();
                const uint32_t uiRet = model.Take(usId, type, true, false);
                if (uiRet == 0)
                    next.push_back(usId);
                else if (uiRet == CFG_ERR_SYSTEM_LOCKED)
                    line.push_back(usId);
            }
        };
        // A writer whose transaction holds the lock already goes on at once.
        auto Holds = [&](uint16_t usId) { return model.held.count(usId) && model.held[usId].trans; };
        const auto &writers = model.line[Model::WRITE];
        if (!writers.empty() && (model.held.empty() || std::any_of(writers.begin(), writers.end(), Holds)))
            Serve(Model::WRITE, 1);
        // A writer who asked without joining the line, as the direct locks in the test do, may
        // have left the mark. It would keep readers out for nobody.
        if (writers.empty())
            model.writerWaits = false;
        // Readers wait for a writer who waits himself, but not longer than ten minutes.
        const auto &readers = model.line[Model::READ];
        const bool bLong = model.readersWaitSince && PLT_NowMs() - *model.readersWaitSince >= 10 * 60 * 1000;
        if (model.Count(Model::WRITE) || (model.writerWaits && !bLong)) {
            if (!readers.empty() && !model.readersWaitSince)
                model.readersWaitSince = PLT_NowMs();
            return next;
        }
        const bool bWaited = model.writerWaits && !readers.empty();
        // Take refuses readers while the mark is set, so it is lowered for this round and raised
        // again afterwards. With 51 still waiting to write and 52 and 53 waiting to read for ten
        // minutes, both readers get the lock, and a new reader 54 has to wait again.
        model.writerWaits = model.writerWaits && readers.empty();
        Serve(Model::READ, readers.size());
        model.writerWaits = model.writerWaits || (bWaited && !writers.empty());
        model.readersWaitSince.reset();
        return next;
    }
    void HandOn()
    {
        served.clear();
        CFG_ScheduledQueueOnAttached(pstDomain, pstLocal);
        EXPECT_EQ(served, NextInLine());
    }

    void LockByUser(uint16_t usId)
    {
        CFG_LOCK_REQ stReq{};
        CFG_SetLockEvent(usId, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_USER_LOCK, &stReq, pstLocal);
        stReq.usUserLockTime = IDLE_SECONDS;
        // Any lock stands in the way, even one of the same user, and so does a user lock he
        // already has.
        const bool bFree = model.userLock == CFG_SESSION_NONE && model.held.empty();
        EXPECT_EQ(CFG_ExecUserLock(pstLocal->uiLrID, 0, CFG_USERLOCK_BY_LOCK, &stReq, pstLocal) == 0, bFree);
        if (bFree) {
            model.userLock = usId;
            model.userLockUntil = PLT_NowMs() + IDLE_SECONDS * 1000;
        }
    }
    void UnlockByUser(uint16_t usId)
    {
        EXPECT_EQ(CFG_UndoUserLock(pstLocal->uiLrID, 0, usId, 0, 0, pstLocal) == 0, model.userLock == usId);
        if (model.userLock == usId)
            model.userLock = CFG_SESSION_NONE;
    }

    // What the deletion of a session does with its locks; the identifier is used again at once.
    void Replace(uint16_t usId)
    {
        CFG_UndoUserLock(pstLocal->uiLrID, 0, usId, 1, 0, pstLocal);
        Unlock(usId, CFG_UNLOCK_TRANS);
        // The requests have to leave both queues too, or the new session with the same identifier
        // could be given locks that its predecessor asked for.
        for (uint16_t usQueue : {pstDomain->MsgExQID, pstDomain->MsgShQID})
            for (CFG_WAIT_MSG_BUF &stContext : ListOf<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[usQueue].stMsgList))
                if (stContext.usSessionId == usId)
                    CFG_DeleteMsgFromQueueByContext(usQueue, &stContext, pstLocal);
        DEP_DeleteSession(usId);
        AddSession(usId)->usAgentType = CFG_AGENT_CLI;
        model.Free(usId, true);
        if (model.userLock == usId)
            model.userLock = CFG_SESSION_NONE;
        for (auto &line : model.line)
            std::erase(line, usId);
    }

    void Wait(uint32_t uiSeconds)
    {
        served.clear();
        PLT_ClockMove(uiSeconds * 1000);
        PLT_RunUntilIdle(5000);
        // The lock ends once its time is reached: set at 0, it survives a wait of 39 seconds and
        // falls after another 30, at 69000 against 60000.
        if (model.userLock == CFG_SESSION_NONE || model.userLockUntil > PLT_NowMs())
            return;
        // Cleared before NextInLine, because Take would otherwise refuse the waiting writers of
        // other sessions and drop them from the line.
        model.userLock = CFG_SESSION_NONE; // which lets those run who wait
        EXPECT_EQ(served, NextInLine());
    }

    // A failed ASSERT leaves this method but not the test, so the caller has to look at HasFailure
    // afterwards.
    void Compare()
    {
        ASSERT_EQ(Cb().usShareNum, model.Count(Model::READ));
        ASSERT_EQ(Cb().usExclusiveNum, model.Count(Model::WRITE));
        ASSERT_EQ(Cb().stLockList.uiCount, model.held.size());
        ASSERT_EQ(Cb().usLockRDBSsnID, model.userLock);
        ASSERT_EQ(Cb().uiExclusiveWait, model.writerWaits);
        for (const CFG_LOCK_NODE &stNode : ListOf<CFG_LOCK_NODE>(Cb().stLockList)) {
            ASSERT_TRUE(model.held.count(stNode.SessionID)) << "a lock without its owner: " << stNode.SessionID;
            ASSERT_TRUE(DEP_GetSessionCB(stNode.SessionID));
        }
        for (Model::Type type : {Model::READ, Model::WRITE}) {
            const uint16_t usQueue = type ? pstDomain->MsgExQID : pstDomain->MsgShQID;
            ASSERT_EQ(pstLocal->pstWaitQueue[usQueue].stMsgList.uiCount, model.line[type].size());
        }
    }

    static inline LockRandom *self;
    Model model;
    std::vector<uint16_t> served;
    uint32_t transNo = 0;
};

TEST_F(LockRandom, NoOrderOfRequestsLeavesALockBehind)
{
    for (uint32_t uiSeed = 1; uiSeed <= 30; ++uiSeed) {
        // A fixed seed gives the same numbers in each run, so the seed and step in the trace lead
        // back to a failure. The locks, the clock and the model carry over from one seed to the
        // next.
        std::mt19937 random(uiSeed);
        for (int iStep = 0; iStep < 1000; ++iStep) {
            SCOPED_TRACE("seed " + std::to_string(uiSeed) + " step " + std::to_string(iStep));
            const uint16_t usId = FIRST + random() % SESSIONS;
            const Model::Type type = random() % 2 ? Model::WRITE : Model::READ;
            const bool bWait = random() % 2, bTrans = random() % 8 == 0;
            switch (random() % 12) {
            case 0:
            case 1: {
                // A request refused here joins no line, though a writer willing to wait still sets
                // writerWaits.
                const uint32_t uiExpected = model.Take(usId, type, bWait, bTrans);
                const How how{.wait = bWait, .trans = bTrans};
                EXPECT_EQ(type ? Write(usId, how) : Read(usId, how), uiExpected);
                break;
            }
            case 2:
            case 3:
                Ask(usId, type);
                break;
            case 4:
            case 5:
            case 6:
                Unlock(usId);
                model.Free(usId, false);
                break;
            case 7:
                Unlock(usId, CFG_UNLOCK_TRANS);
                model.Free(usId, true);
                break;
            case 8:
                random() % 2 ? LockByUser(usId) : UnlockByUser(usId);
                break;
            case 9:
                Replace(usId);
                break;
            case 10:
                Wait(random() % 40);
                break;
            default:
                HandOn();
            }
            Compare();
            if (HasFailure())
                return;
        }
        // When everybody lets go, everybody who waits is served, and nothing stays.
        for (int iRound = 0; iRound < 500 && Cb().stLockList.uiCount + model.line[0].size() + model.line[1].size();
             ++iRound) {
            if (model.userLock != CFG_SESSION_NONE)
                UnlockByUser(model.userLock);
            // Whoever the last round served must let go first. A round serves at most one writer,
            // so five writers and three readers in line take seven rounds: five for the writers,
            // one for the readers and one to free their locks. The limit of 500 ends the loop if a
            // queue is stuck.
            for (uint16_t n = 0; n < SESSIONS; ++n) {
                Unlock(FIRST + n, CFG_UNLOCK_TRANS);
                model.Free(FIRST + n, true);
            }
            HandOn();
            Compare();
            if (HasFailure())
                return;
        }
        EXPECT_EQ(Cb().stLockList.uiCount + model.line[0].size() + model.line[1].size(), 0u);
    }
}

} // namespace
