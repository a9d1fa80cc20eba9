/*
 * Runs tasks on a pool of worker threads and checks who owns a thread, when it may be used again
 * and what cancelling does. RunTask spins until the test sets go, which holds a thread busy for as
 * long as needed. Finish posts a message to the component, and the loop delivers it there, where
 * the thread's number is added to finished.
 */
#include <atomic>
#include <thread>

#include "process.h"

namespace
{

constexpr uint32_t Cid = 0x80CB0101;

struct Task {
    std::atomic<bool> begun{false}, go{false}, done{false};
    void *context = nullptr;
    uint32_t lib = 0;
};

// alive counts the contexts that exist, which shows how many threads the pool has made and that
// none of their contexts is left behind.
struct Contexts {
    static inline std::atomic<int> alive{0};
    static uint32_t Init(void **context, CFG_LOCAL_DATA *) { return *context = new int(++alive), 0; }
    static void Destroy(void *context, CFG_LOCAL_DATA *)
    {
        delete static_cast<int *>(context);
        --alive;
    }
};

uint32_t RunTask(void *data, CFG_LOCAL_DATA *)
{
    auto &task = *static_cast<Task *>(data);
    task.begun = true;
    while (!task.go)
        std::this_thread::yield();
    task.context = MTHREAD_GetSelfContext(task.lib, 0);
    task.done = true;
    return 0;
}

// The thread's identity is copied to offset 40 of 48, so it has to fit in 8 bytes. The component
// reads the number from offset 44, 4 bytes into it.
uint32_t Finish(const MTHREAD_ID *id, void *, CFG_LOCAL_DATA *)
{
    DMS_MSG *msg = QEB_MsgAlloc_F(Cid, 48, __FILE__, __LINE__);
    memcpy(reinterpret_cast<char *>(msg) + 40, id, sizeof *id);
    return QEB_SEND_MSG(Cid, 0, 0x010C, msg, 48);
}

class WorkerTest : public ProcessTest
{
protected:
    static inline std::vector<uint32_t> finished; // numbers of the threads

    void SetUp() override
    {
        ProcessTest::SetUp();
        finished.clear();
        PLT_COMP comp{
            .uiPid = Cid,
            .uiCid = Cid,
            .pfnConstruct = [](uint32_t, uint32_t, uint32_t, CFG_LOCAL_DATA *) { return 0u; },
            .pfnMsgProc = [](DMS_MSG *msg, CFG_LOCAL_DATA *) { return finished.push_back(At<uint32_t>(msg, 44)), 0u; }};
        ASSERT_EQ(0u, PLT_HostComp(&comp));
    }
    static uint32_t Pool(uint32_t threads, bool onDemand)
    {
        MTHREAD_LIB_PARA para{.uiThreadNum = threads,
                              .uiLibId = 1,
                              .uiStatic = !onDemand,
                              .uiDynamic = onDemand,
                              .uiCid = Cid,
                              .szName = "worker"};
        para.pfnCtxInit = Contexts::Init;
        para.pfnCtxDestroy = Contexts::Destroy;
        para.pfnFinish = Finish;
        para.pfnTask = RunTask;
        return MTHREAD_LibInit(&para);
    }
};

TEST_F(WorkerTest, ThreadsBelongToTheirTasksUntilTheyAreReleased)
{
    uint32_t pool = Pool(5, false);
    ASSERT_NE(0u, pool);
    EXPECT_EQ(4, Contexts::alive); // never more than four
    uint32_t first = MTHREAD_GetThread(pool);
    for (uint32_t i = 2; i <= 4; i++)
        EXPECT_EQ(i, MTHREAD_GetThread(pool));
    EXPECT_EQ(0u, MTHREAD_GetThread(pool));

    Task task{.lib = pool};
    EXPECT_EQ(0u, MTHREAD_AddTaskDataByThread(pool, first, &task, 0));
    // The first task cannot end before go is set, so the thread is surely taken when the second
    // one is refused.
    EXPECT_NE(0u, MTHREAD_AddTaskDataByThread(pool, first, &task, 0));
    EXPECT_TRUE(MTHREAD_ThreadIsWorking(pool));
    task.go = true;
    EXPECT_EQ(0u, PLT_RunUntilIdle(5000)); // waits for the finish message
    EXPECT_EQ((std::vector<uint32_t>{first}), finished);
    // Inside the task the number 0 means the calling thread; from outside the thread is named.
    // Both must give the same context.
    EXPECT_EQ(MTHREAD_GetSelfContext(pool, first), task.context);
    // A finished task does not free its thread. It counts as working until it is released, and can
    // then be handed out again.
    EXPECT_EQ(0u, MTHREAD_ReleaseThread(pool, first));
    EXPECT_FALSE(MTHREAD_ThreadIsWorking(pool));
    EXPECT_EQ(first, MTHREAD_GetThread(pool));
    PLT_Stop();
    EXPECT_EQ(0, Contexts::alive);
}

TEST_F(WorkerTest, CancelWaitsForTheTaskAndHoldsItsMessageBack)
{
    uint32_t pool = Pool(2, true);
    // A pool on demand starts without threads, so there is none to get before one is allocated.
    EXPECT_EQ(0u, MTHREAD_GetThread(pool));
    EXPECT_EQ(0u, MTHREAD_DynamicAllocThread(pool));
    EXPECT_EQ(1, Contexts::alive);
    uint32_t thread = MTHREAD_GetThread(pool);
    Task task{.lib = pool};
    EXPECT_EQ(0u, MTHREAD_AddTaskDataByThread(pool, thread, &task, 0));
    // The task must have begun, as the test is about cancelling one that is running.
    while (!task.begun)
        std::this_thread::yield();
    // The cancelling blocks this thread, so go has to come from another one. If it did not wait,
    // done would still be false 20 ms before go is set.
    std::thread later([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        task.go = true;
    });
    EXPECT_EQ(0u, MTHREAD_CancelDynThread(pool, thread));
    EXPECT_TRUE(task.done);
    later.join();
    EXPECT_EQ(0, Contexts::alive);
    // The task ran to its end, yet no finish message reaches the component for a cancelled thread.
    EXPECT_EQ(0u, PLT_RunUntilIdle(5000));
    EXPECT_TRUE(finished.empty());
    EXPECT_EQ(0u, MTHREAD_DynamicReleaseThread(pool, 0));
}

} // namespace
