/*
 * Checks the services around the product: log output, reboot, the rollback mark, tasks and
 * mutexes, library loading, load figures and number parsing. The Product tests work in a fresh
 * board folder because they read back log files and stored settings; the others need none. Log
 * records, the reset hook and the clock mode belong to the process, so tests clear or restore them
 * around their own use.
 */
#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "platform/log/log.h"
#include "platform/system/board_service.h"
#include "tests/platform/system/board_folder.h"

namespace
{

using Product = BoardFolder;

TEST_F(Product, DebugLinesAlsoGoToTheNamedFile)
{
    PLT_LOG_REC stDebug{.uiSink = PLT_SINK_DEBUG}, stOther{.uiSink = PLT_SINK_DIAG};
    PLT_LogWrite(&stDebug, "before");
    // From here on debug lines are also written to this file, until the call with null ends it.
    // Lines before and after that span must be missing from the file.
    EXPECT_EQ(CMF_Dup2File("var/log/cmf_debug.log"), 0u);
    PLT_LogWrite(&stDebug, "one\r\n");
    PLT_LogWrite(&stOther, "no debug line");
    PLT_LogWrite(&stDebug, "two");
    EXPECT_EQ(CMF_Dup2File(nullptr), 0u);
    PLT_LogWrite(&stDebug, "after");
    // A line without an end gets a newline, while "\r\n" is kept as it is.
    EXPECT_EQ(Content("var/log/cmf_debug.log"), "one\r\ntwo\n");
}

TEST_F(Product, ReportsOfTheSystemAreInTheLog)
{
    // The counts below must see only what this test logs.
    PLT_LogReset();
    QEB_Assert("100%s", "x.cpp", 7); // a text is never a format
    QEB_StartupTimeAdd(0, "CFG start to work", 5);
    QEB_MaintainLog(1, 0x08151105, "%s-%d", "a", 2);
    EXPECT_EQ(PLT_LogCount(PLT_SINK_REPORT, 0, "100%s"), 1u);
    EXPECT_EQ(PLT_LogCount(PLT_SINK_START, 0, "CFG start to work"), 1u);
    EXPECT_EQ(PLT_LogCount(PLT_SINK_MAINTAIN, 0x08151105, "a-2"), 1u);
}

TEST_F(Product, ARebootReachesTheHookOfATest)
{
    // The hook is a plain function pointer, so its lambda can capture nothing and needs a static
    // variable to write to.
    static uint32_t uiSeen;
    PLT_SetResetHook([](uint32_t uiReason) { uiSeen = uiReason; });
    EXPECT_EQ(QEB_RebootOS(0x7000000, nullptr), 0u);
    // The hook would otherwise stay in force for later tests.
    PLT_SetResetHook(nullptr);
    EXPECT_EQ(uiSeen, 0x7000000u);
}

TEST_F(Product, TheRollbackMarkOutlivesTheProcess)
{
    // The third word starts at 99, so the 0 found there afterwards must have been written by the
    // call.
    uint32_t auiBuffer[256] = {0x80000012, 0, 99};
    int32_t iFd = bsp_open("pdtif");
    ASSERT_GE(iFd, 0);
    EXPECT_EQ(bsp_control(iFd, 0x08000001, auiBuffer), 0);
    EXPECT_EQ(auiBuffer[2], 0u);
    EXPECT_EQ(bsp_close(iFd), 0);
    EXPECT_LT(bsp_open("other"), 0);
    // The running system lies three levels below the board folder, so this path reaches the
    // board's own settings file.
    EXPECT_NE(Content("../../../board.ini").find("rollback"), std::string::npos);
}

TEST(Task, RunsUnderItsNameWithItsArgument)
{
    static std::atomic<int> iState;
    // The task gets the first of these words as its argument pointer. The state is static, so its
    // address stays valid for as long as the task runs.
    uint64_t aullArg[4] = {reinterpret_cast<uint64_t>(&iState)};
    uint32_t uiId = 0;
    auto Work = [](void *pvArg) {
        auto &state = *static_cast<std::atomic<int> *>(pvArg);
        state = 1;
        // Keeps the task alive until its name has been looked up. 1 means that it has started and
        // 2 that it may end.
        while (state != 2)
            std::this_thread::yield();
    };
    ASSERT_EQ(KEL_TaskCreate("translate", &uiId, Work, 0, 0, 0, aullArg), 0u);
    while (iState != 1)
        std::this_thread::yield();
    EXPECT_EQ(KEL_TaskIdGet("translate"), uiId);
    iState = 2;
    // A finished task loses its name, and UINT32_MAX is the answer for a name nobody has.
    while (KEL_TaskIdGet("translate") != UINT32_MAX)
        std::this_thread::yield();
}

TEST(Task, MutexesAreRecursive)
{
    KEL_MUTEX hMutex = nullptr;
    EXPECT_NE(KEL_MutexLock(hMutex), 0u);
    ASSERT_EQ(KEL_MutexInit(&hMutex), 0u);
    EXPECT_EQ(KEL_MutexLock(hMutex), 0u);
    // The same thread locks again, which would block forever with a mutex that is not recursive.
    // Each lock needs its own unlock.
    EXPECT_EQ(KEL_MutexLock(hMutex), 0u);
    EXPECT_EQ(PLT_MutexUnlock(hMutex), 0u);
    EXPECT_EQ(PLT_MutexUnlock(hMutex), 0u);
    EXPECT_EQ(KEL_MutexDestroy(&hMutex), 0u);
    // Destroying resets the handle in such a way that a second call is harmless.
    EXPECT_EQ(KEL_MutexDestroy(&hMutex), 0u);
    // Setting up a mutex takes memory, and a failure there must reach the caller.
    PLT_FailNext(PLT_FAIL_ALLOC, 1);
    EXPECT_NE(KEL_MutexInit(&hMutex), 0u);
}

TEST(Task, TheLoaderSaysWhyItFailed)
{
    EXPECT_EQ(KEL_DlOpen("libprodhook-none.so", 1), nullptr);
    EXPECT_NE(std::string(KEL_DlError()).find("libprodhook-none.so"), std::string::npos);
    void *hLib = KEL_DlOpen("libz.so.1", 0);
    ASSERT_NE(hLib, nullptr) << KEL_DlError();
    EXPECT_NE(PLT_DlSym(hLib, "crc32"), nullptr);
    EXPECT_EQ(PLT_DlSym(hLib, "no_such_function"), nullptr);
    EXPECT_EQ(PLT_DlClose(hLib), 0u);
}

TEST(Load, IsMeasuredUnlessTheClockIsManual)
{
    // Load is measured over time, so the process stays busy for 300 ms to make the figure rise
    // above zero.
    auto Until = std::chrono::steady_clock::now() + std::chrono::milliseconds(300);
    while (std::chrono::steady_clock::now() < Until)
        ; // this process alone keeps one core busy
    EXPECT_GT(QEB_CpupUseRateGet(), 0u);
    EXPECT_LE(QEB_CpupProcUseRateGet(), 100u);
    // The standard library may answer 0 when it does not know the number of cores.
    EXPECT_EQ(KEL_CpupCoreNumGet(), std::max(std::thread::hardware_concurrency(), 1u));
    uint32_t uiUsed = 0, uiTotal = 0;
    EXPECT_EQ(QEB_GetSlotMemUse(&uiUsed, &uiTotal), 0u);
    EXPECT_GT(uiUsed, 0u);
    EXPECT_LT(uiUsed, uiTotal);
    // With the manual clock the figures are fixed, so tests that show them give the same output on
    // each machine.
    PLT_ClockManual(true);
    EXPECT_EQ(QEB_CpupUseRateGet(), 5u);
    EXPECT_EQ(KEL_CpupCoreNumGet(), 4u);
    PLT_ClockManual(false);
}

TEST(Number, TheWholeTextCounts)
{
    // Each case starts with 77 in the output, so 77 afterwards shows that a refused text leaves
    // the value untouched. 4294967295 is the largest number accepted. The hexadecimal reader takes
    // "0x" or no prefix, so "10" gives 16, and "100000000" is one more than 32 bits hold.
    struct {
        const char *szText;
        uint32_t (*pfnRead)(const char *, uint32_t *);
        uint32_t uiRet, uiValue;
    } const CASES[] = {
        {"0", KEL_StrToUint32, 0, 0},
        {"4294967295", KEL_StrToUint32, 0, UINT32_MAX},
        {"4294967296", KEL_StrToUint32, 0x00800211, 77},
        {"", KEL_StrToUint32, 0x00800211, 77},
        {" 1", KEL_StrToUint32, 0x00800211, 77},
        {"-1", KEL_StrToUint32, 0x00800211, 77},
        {"1x", KEL_StrToUint32, 0x00800211, 77},
        {"0xFFfe", SMP_atoulx, 0, 0xFFFE},
        {"10", SMP_atoulx, 0, 16},
        {"0x", SMP_atoulx, 0x00800211, 77},
        {"100000000", SMP_atoulx, 0x00800211, 77},
    };
    for (const auto &stCase : CASES) {
        uint32_t uiValue = 77;
        EXPECT_EQ(stCase.pfnRead(stCase.szText, &uiValue), stCase.uiRet) << stCase.szText;
        EXPECT_EQ(uiValue, stCase.uiValue) << stCase.szText;
    }
    // The limit is included, so 2 allows the three values 0, 1 and 2. With 200 even draws, missing
    // one of them is practically impossible.
    bool abSeen[3] = {};
    for (int i = 0; i < 200; i++)
        abSeen[CMF_CRYPTRandom(2)] = true;
    EXPECT_TRUE(abSeen[0] && abSeen[1] && abSeen[2]);
}

} // namespace
