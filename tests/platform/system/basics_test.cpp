/*
 * Checks the base layer that needs no board folder: bounded text and memory calls, allocation,
 * time and the containers. The clock_gettime defined here stands in front of the C library's and
 * adds g_iSetBySeconds to the date, so a test can shift the date while the monotonic clock runs
 * on. The ManualClock fixture instead switches the platform to a clock that moves on request. The
 * shifted date, the manual clock and a planned allocation failure apply to the whole process, so a
 * test that sets one of them must undo it or use it up before the next test runs.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <atomic>
#include <ctime>
#include <string>

#include "platform/system/system.h"

// The machine's date, as somebody sets it.
static std::atomic<time_t> g_iSetBySeconds;

// The program's own definition is found before the C library's, so calls resolved through the
// dynamic linker land here. Clocks other than CLOCK_REALTIME pass through unchanged.
extern "C" int clock_gettime(clockid_t which, timespec *pstNow) noexcept
{
    // RTLD_NEXT looks behind this object in the search order. Calling clock_gettime by name would
    // call this function again without end.
    static const auto pfnReal = reinterpret_cast<int (*)(clockid_t, timespec *)>(dlsym(RTLD_NEXT, "clock_gettime"));
    const int iRet = pfnReal(which, pstNow);
    if (which == CLOCK_REALTIME)
        pstNow->tv_sec += g_iSetBySeconds;
    return iRet;
}

namespace
{

TEST(Bounded, AnythingThatDoesNotFitIsRefusedAndLeavesNoPart)
{
    // Eight bytes hold seven characters and the terminator: "1234567" just fits and "12345678" is
    // one too long.
    char szText[8] = "abc";
    EXPECT_EQ(strcpy_s(szText, 8, "1234567"), 0);
    EXPECT_STREQ(szText, "1234567");
    EXPECT_EQ(strcpy_s(szText, 8, "12345678"), 34);
    EXPECT_STREQ(szText, "");
    EXPECT_EQ(strncpy_s(szText, 8, "short", 8), 0) << "only what is copied must fit";
    EXPECT_STREQ(szText, "short");
    // The count of 7 cuts the source before the size is checked, so "too lon" and its terminator
    // fill the eight bytes exactly.
    EXPECT_EQ(strncpy_s(szText, 8, "too long for it", 7), 0);
    EXPECT_STREQ(szText, "too lon");
    // Seven characters, one more and the terminator would need nine bytes. The refusal also clears
    // the text that was there before.
    EXPECT_EQ(strcat_s(szText, 8, "g"), 34);
    EXPECT_STREQ(szText, "");
    EXPECT_EQ(strncat_s(szText, 8, "wxyz", 2), 0);
    // A count beyond the source's end takes the whole source: "wx" and "wxyz" need seven bytes
    // with the terminator.
    EXPECT_EQ(strncat_s(szText, 8, "wxyz", 9), 0);
    EXPECT_STREQ(szText, "wxwxyz");
    // A size of zero or a null target is refused with 22 before anything is touched, so the text
    // is still there afterwards.
    EXPECT_EQ(strcpy_s(szText, 0, "a"), 22);
    EXPECT_EQ(strcpy_s(nullptr, 8, "a"), 22);
    EXPECT_STREQ(szText, "wxwxyz");

    EXPECT_EQ(memcpy_s(szText, 8, nullptr, 0), 0);
    // "wxwxy" moves up by one byte onto itself. A plain forward copy would repeat the first "w"
    // all the way.
    EXPECT_EQ(memcpy_s(szText + 1, 7, szText, 5), 0) << "the areas may overlap";
    EXPECT_EQ(std::string(szText, 7), std::string("wwxwxy\0", 7));
    // Five bytes do not fit in four, so the four bytes of the target are zeroed. The fifth, an "x"
    // from the move before, lies outside the given size and must stay.
    EXPECT_EQ(memcpy_s(szText, 4, "123456", 5), 34);
    EXPECT_EQ(std::string(szText, 5), std::string("\0\0\0\0x", 5));
    // Unlike the refused copy, this fills as much as the size allows and still reports 34. The
    // third byte keeps the zero from the step before.
    EXPECT_EQ(memset_s(szText, 2, 'z', 9), 34);
    EXPECT_EQ(std::string(szText, 3), std::string("zz\0", 3));
}

TEST(Bounded, FormattedTexts)
{
    char szText[12];
    EXPECT_EQ(sprintf_s(szText, 12, "%s", "CFGSYNCFGDI"), 11);
    EXPECT_EQ(sprintf_s(szText, 12, "%s", "CFGSYNCFGDIFF"), -1);
    EXPECT_STREQ(szText, "");
    // Truncation is a success here: the result counts the 11 characters stored, not the 13 that
    // the full text has.
    EXPECT_EQ(snprintf_truncated_s(szText, 12, "%s", "CFGSYNCFGDIFF"), 11);
    EXPECT_STREQ(szText, "CFGSYNCFGDI");
    // A text cut by the count returns -1 but keeps its first four characters. With a count of 12,
    // as below, the terminator has no room and the text is emptied instead.
    EXPECT_EQ(snprintf_s(szText, 12, 4, "%s", "abcdef"), -1);
    EXPECT_STREQ(szText, "abcd");
    EXPECT_EQ(snprintf_s(szText, 12, 12, "%s", "abcdefghijkl"), -1);
    EXPECT_STREQ(szText, "");
    EXPECT_EQ(snprintf_s(szText, 12, 12, "%s", "abc"), 3);
}

TEST(Memory, TheNthCallOfAKindFailsAndNoOther)
{
    // The three allocations below go through three different functions but share one counter, so
    // the second of them fails, whichever function it is.
    PLT_FailNext(PLT_FAIL_ALLOC, 2);
    // Asking about another kind must not use up the planned failure.
    EXPECT_FALSE(PLT_MustFail(PLT_FAIL_WRITE));
    void *pvFirst = QEB_Malloc_F(g_uiQebMemPt, 0, "", 0);
    EXPECT_NE(pvFirst, nullptr);
    EXPECT_EQ(PubMalloc(0, 8, "", 0), nullptr);
    void *pvThird = CMF_MallocInit(nullptr, 8, "", 0);
    EXPECT_NE(pvThird, nullptr);
    // The blocks are released through functions of other families than those that allocated them,
    // so all of these must share one heap.
    QEB_Free_F(pvThird, "", 0);
    PubFree(pvFirst, "", 0);
}

TEST(Memory, ModuleSixIsTheComponentsOwnHandle)
{
    // Slots 0 and 6 give the same handle, while 1 and 2 have different ones. Slot 7 gives null,
    // and a table set up with 8 in place of 6 is refused.
    CMF_MEM_HANDLE_TABLE stTbl;
    ASSERT_EQ(CMF_MemHandleTableInit(&stTbl, 6, 1), 0u);
    EXPECT_NE(CMF_MemHandleTableGet(&stTbl, 6), nullptr);
    EXPECT_EQ(CMF_MemHandleTableGet(&stTbl, 6), CMF_MemHandleTableGet(&stTbl, 0));
    EXPECT_NE(CMF_MemHandleTableGet(&stTbl, 1), CMF_MemHandleTableGet(&stTbl, 2));
    EXPECT_EQ(CMF_MemHandleTableGet(&stTbl, 7), nullptr);
    EXPECT_EQ(CMF_MemHandleTableInit(&stTbl, 8, 1), 0x00800211u);
}

// Before any other test moves the clock, which is the tests' own from then on.
TEST(Time, TheDateFollowsTheMachineAndWaitsDoNot)
{
    constexpr time_t HOUR = 3600;
    // The tolerance of half an hour is far below the shift of three hours, so a slow machine
    // cannot blur the result.
    constexpr uint64_t HOUR_MS = HOUR * 1000, SOON_MS = HOUR_MS / 2;
    for (const time_t iSet : {3 * HOUR, -3 * HOUR}) {
        const uint64_t ullDate = PLT_WallMs(), ullNow = PLT_NowMs(), ullStamp = KEL_MillSecNow();
        CMF_TIME_STAMP stBefore, stAfter;
        CMF_TimeStampSet(&stBefore);
        g_iSetBySeconds = iSet;
        CMF_TimeStampSet(&stAfter);
        // For -3 hours the cast wraps around, but the unsigned sum wraps back and gives ullDate -
        // 10800000.
        EXPECT_NEAR(PLT_WallMs(), ullDate + static_cast<uint64_t>(iSet * 1000), SOON_MS);
        // The difference is unsigned, so a clock that ran backwards would give a huge number and
        // fail as well.
        EXPECT_LT(PLT_NowMs() - ullNow, SOON_MS);
        EXPECT_LT(KEL_MillSecNow() - ullStamp, SOON_MS);
        // Stamps must keep their order even when the date was set back between them, although the
        // hour they carry follows the date.
        EXPECT_GE(CMF_TimeStampCompare(&stAfter, &stBefore), 0);
        EXPECT_NE(stAfter.stTime.ucHour, stBefore.stTime.ucHour);
        // The next round reads its starting date afresh and expects it without a shift.
        g_iSetBySeconds = 0;
    }
}

// Gives a test a fixed time zone and a clock that stands still until moved, and takes both away
// afterwards.
struct ManualClock : testing::Test {
    void SetUp() override
    {
        // In this notation the sign is reversed: -1 means one hour ahead of GMT. Summer time runs
        // from the last Sunday in March to the last Sunday in October.
        setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
        PLT_ClockManual(true);
    }
    void TearDown() override
    {
        unsetenv("TZ");
        PLT_ClockManual(false);
    }
};

TEST_F(ManualClock, DatesFollowTheClockThatATestMoves)
{
    // Half a second before 02:00 on the Sunday when summer time starts. One second later the local
    // clock reads 03:00:00.500 and GMT reads 01:00:00.500.
    QEB_SYSTIME stStart{.usYear = 2024,
                        .ucMonth = 3,
                        .ucDay = 31,
                        .ucHour = 1,
                        .ucMinute = 59,
                        .ucSecond = 59,
                        .ucWeek = 0,
                        .uiMillSec = 500};
    PLT_SetWallClock(&stStart);
    uint64_t ullNow = PLT_NowMs();
    PLT_ClockMove(1000); // into summer time
    EXPECT_EQ(PLT_NowMs(), ullNow + 1000);
    QEB_SYSTIME stLocal, stGmt, stConverted;
    QEB_Local_SystimeGet(&stLocal);
    QEB_GMT_SystimeGet(&stGmt);
    QEB_Gmt2LocalTime(&stGmt, &stConverted);
    EXPECT_EQ(stLocal.ucHour, 3);
    EXPECT_EQ(stLocal.uiMillSec, 500u);
    EXPECT_EQ(stGmt.ucHour, 1);
    // GMT converted to local time must give the same date as the local time read directly, for
    // which the comparison answers 2.
    EXPECT_EQ(KEL_SystimeCompareSafe(&stLocal, &stConverted), 2u);
    CFG_LOCAL_TIME stZone;
    CFG_GetLocalTimeNow(&stZone);
    EXPECT_EQ(stZone.cSign, '+');
    EXPECT_EQ(stZone.ucHours, 2);
}

TEST_F(ManualClock, UniqueTicksAlsoWhileTheClockStandsStill)
{
    // The clock does not move between the two calls, so the tick cannot come from the time alone.
    // A difference in either half is enough.
    uint32_t auiA[2], auiB[2];
    QEB_GetCpuTick(&auiA[0], &auiA[1]);
    QEB_GetCpuTick(&auiB[0], &auiB[1]);
    EXPECT_TRUE(auiA[0] != auiB[0] || auiA[1] != auiB[1]);
}

TEST(Time, MovesOverMonthsAndRefusesWhatIsNoDate)
{
    // 2024 is a leap year: one millisecond later it is the 29th, a Thursday, and one day after
    // that the 1st of March.
    QEB_SYSTIME stTime{.usYear = 2024,
                       .ucMonth = 2,
                       .ucDay = 28,
                       .ucHour = 23,
                       .ucMinute = 59,
                       .ucSecond = 59,
                       .ucWeek = 3,
                       .uiMillSec = 999};
    EXPECT_EQ(KEL_SystimeAddSafe(&stTime, 1), 0u);
    EXPECT_EQ(stTime.ucDay, 29);
    EXPECT_EQ(stTime.ucWeek, 4);
    EXPECT_EQ(KEL_SystimeAddSafe(&stTime, 86400000), 0u);
    EXPECT_EQ(stTime.ucMonth, 3);
    // 40 days are 3456000000 ms, which fits 32 bits only without a sign, hence the suffix. From
    // the 1st of March, 29 days lead back to the 1st of February and 11 more to the 21st of
    // January.
    EXPECT_EQ(KEL_SystimeDecSafe(&stTime, 86400000u * 40), 0u);
    EXPECT_EQ(stTime.ucMonth, 1);
    EXPECT_EQ(stTime.ucDay, 21);

    uint64_t ullMs;
    QEB_SYSTIME stNever{};
    EXPECT_EQ(KEL_SystimeMsSince1970(&stNever, &ullMs), 0x00800211u);
    // A day of 30 is within the general range, so the check must know the length of the month.
    stTime.ucMonth = 2, stTime.ucDay = 30;
    EXPECT_EQ(KEL_SystimeMsSince1970(&stTime, &ullMs), 0x00800211u);

    CMF_TIME_STAMP stUnset{}, stNow;
    CMF_TimeStampSet(&stNow);
    EXPECT_LT(CMF_TimeStampCompare(&stUnset, &stNow), 0);
    EXPECT_EQ(CMF_TimeStampCompare(&stNow, &stNow), 0);
}

// The key stands behind the data and the link, so code that ignored the offset in INFO would
// compare uiData instead.
struct Record {
    uint32_t uiData;
    KEL_AVL3_NODE stLink;
    uint32_t uiKey;
};

TEST(Containers, TreeKeepsOrderAndTellsWhoHasTheKey)
{
    constexpr KEL_AVL3_INFO INFO{SMP_CompareUint32, offsetof(Record, uiKey)};
    KEL_AVL3_TREE stTree{};
    // The keys go in unsorted as 30, 10, 20, and twin shares its key with c.
    Record a{1, {}, 30}, b{2, {}, 10}, c{3, {}, 20}, twin{4, {}, 20};
    for (Record *pst : {&a, &b, &c})
        EXPECT_EQ(KEL_AVL3_Insert_Or_Find(&stTree, pst, &INFO), nullptr);
    // Null means inserted. For a key already present the existing element comes back and the tree
    // stays as it was.
    EXPECT_EQ(KEL_AVL3_Insert_Or_Find(&stTree, &twin, &INFO), &c);
    uint32_t uiKey = 30;
    EXPECT_EQ(KEL_AVL3_Find(&stTree, &uiKey, &INFO), &a);
    EXPECT_EQ(KEL_AVL3_First(&stTree, &INFO), &b);
    EXPECT_EQ(KEL_AVL3_Next(&stTree, &b, &INFO), &c);
    // Removal goes by the element, not by its key, otherwise c would vanish in place of twin.
    KEL_AVL3_Delete(&stTree, &twin, &INFO); // was never in it
    EXPECT_EQ(KEL_AVL3_Next(&stTree, &b, &INFO), &c);
    EXPECT_EQ(KEL_AVL3_Next(&stTree, &a, &INFO), nullptr);
    for (Record *pst : {&a, &b, &c})
        KEL_AVL3_Delete(&stTree, pst, &INFO);
    EXPECT_EQ(stTree.pvMap, nullptr);
}

TEST(Containers, HashWalkSeesEachElementWhileTheyAreRemoved)
{
    // An element is two 32-bit words, of which both callbacks read only the first. That is why a
    // bare key can be passed for lookup and removal.
    HASH_TABLE *pstTbl = HASH_CreateNew(
        3, 8, [](const void *pv) { return *static_cast<const uint32_t *>(pv); },
        [](const void *a, const void *b) { return SMP_CompareUint32(a, b) == 0; });
    for (uint32_t i = 0; i < 10; i++) {
        auto *puiData = static_cast<uint32_t *>(HASH_NewData(pstTbl));
        puiData[0] = i;
        puiData[1] = i * i;
        ASSERT_EQ(HASH_AddNode(pstTbl, puiData), 0u);
    }
    uint32_t uiKey = 7;
    EXPECT_EQ(static_cast<uint32_t *>(HASH_FindElmtFromFirst(pstTbl, &uiKey))[1], 49u);
    struct Seen {
        HASH_TABLE *pstTbl;
        uint32_t uiNum;
    } seen{pstTbl, 0};
    HASH_Walk(
        pstTbl,
        [](void *pvData, void *pvArg) {
            auto *pSeen = static_cast<Seen *>(pvArg);
            pSeen->uiNum++;
            // The element being visited removes itself when its key is odd, so the walk must know
            // its successor before calling back. All ten must still be seen, and 0, 2, 4, 6 and 8
            // remain.
            return *static_cast<uint32_t *>(pvData) % 2 ? HASH_RemoveElmtByKey(pSeen->pstTbl, pvData) : 0;
        },
        &seen);
    EXPECT_EQ(seen.uiNum, 10u);
    uint32_t uiLeft = 0;
    for (void *pv = HASH_GetFirstElmt(pstTbl); pv; pv = HASH_GetNextElmt(pstTbl, pv))
        uiLeft++;
    EXPECT_EQ(uiLeft, 5u);
    HASH_DeleteHash(pstTbl);
}

TEST(Containers, VectorFillsEmptySlotsAndKeepsTheOthersInPlace)
{
    int aiElem[6];
    VEC_VECTOR *pstVec = VEC_VectorInit_F(2, "", 0);
    for (uint32_t i = 0; i < 5; i++)
        EXPECT_EQ(VEC_VectorSet(pstVec, &aiElem[i]), i);
    VEC_VectorUnset(pstVec, 1);
    // This variant appends at slot 5 although slot 1 is free, while VEC_VectorSet below takes the
    // free slot first.
    EXPECT_EQ(VEC_VectorSetNoDel(pstVec, &aiElem[5]), 5u);
    EXPECT_EQ(pstVec->ppvIndex[1], nullptr);
    EXPECT_EQ(VEC_VectorSet(pstVec, &aiElem[1]), 1u);
    EXPECT_EQ(VEC_VectorGetUnset(pstVec, 4), &aiElem[4]);
    EXPECT_EQ(VEC_VectorGetUnset(pstVec, 9), nullptr);
    VEC_VectorFree_F(pstVec, "", 0);
}

TEST(Containers, ListsStartFromZeroedMemory)
{
    DLL_LIST stList{};
    DLL_NODE a{}, b{}, c{};
    EXPECT_EQ(PLT_ListFirst(&stList), nullptr);
    PLT_ListAddTail(&stList, &c);
    PLT_ListAddHead(&stList, &a);
    PLT_ListInsertAfter(&stList, &a, &b);
    EXPECT_EQ(PLT_ListNext(&stList, &a), &b);
    EXPECT_EQ(PLT_ListPrev(&stList, &c), &b);
    PLT_ListRemove(&stList, &b);
    // A second removal must neither lower the count again nor touch the neighbours.
    PLT_ListRemove(&stList, &b); // no longer in it
    EXPECT_EQ(stList.uiCount, 2u);
    EXPECT_EQ(PLT_ListLast(&stList), &c);

    SLL_LIST stSingle{};
    SLL_NODE x{}, y{};
    // With an empty list the tail is null, which makes x the first node. The second call passes x
    // itself and so appends y.
    SLL_Insert_In_Middle(&stSingle, stSingle.pstTail, &x);
    SLL_Insert_In_Middle(&stSingle, stSingle.pstTail, &y);
    // A null predecessor stands for removing the head. Once x is gone, y is the head and goes the
    // same way.
    SLL_Delete(&stSingle, nullptr, &x);
    EXPECT_EQ(stSingle.pstHead, &y);
    SLL_Delete(&stSingle, nullptr, &y);
    EXPECT_EQ(stSingle.pstTail, nullptr);
    EXPECT_EQ(stSingle.uiCount, 0u);
}

TEST(Containers, TreeWalksLetTheCallerFreeWhatItGets)
{
    // root: a (a1, a2), b
    auto *pRoot = new PUB_TREE_SNODE{}, *pA = new PUB_TREE_SNODE{}, *pB = new PUB_TREE_SNODE{},
         *pA1 = new PUB_TREE_SNODE{}, *pA2 = new PUB_TREE_SNODE{};
    *pRoot = {nullptr, nullptr, pA, pB};
    *pA = {pRoot, pB, pA1, pA2};
    *pB = {pRoot, nullptr, nullptr, nullptr};
    *pA1 = {pA, pA2, nullptr, nullptr};
    *pA2 = {pA, nullptr, nullptr, nullptr};
    PUB_TREE_ITER stIter;
    PubTreeIteratePreOrderInit(&stIter, pRoot);
    // Parents come before their children, and siblings in order.
    for (PUB_TREE_SNODE *pst : {pRoot, pA, pA1, pA2, pB})
        EXPECT_EQ(PubTreeSNodeIteratePreOrderStep(&stIter), pst);
    EXPECT_EQ(PubTreeSNodeIteratePreOrderStep(&stIter), nullptr);
    PubTreeIterateDepthInit(&stIter, pRoot);
    // Children come before their parent. Each node is deleted as soon as it is returned, so the
    // step must already have left it and may not read it again.
    for (PUB_TREE_SNODE *pstWant : {pA1, pA2, pA, pB, pRoot}) {
        PUB_TREE_SNODE *pst = PubTreeSNodeIterateDepthStep(&stIter);
        EXPECT_EQ(pst, pstWant);
        delete pst;
    }
    EXPECT_EQ(PubTreeSNodeIterateDepthStep(&stIter), nullptr);
}

} // namespace
