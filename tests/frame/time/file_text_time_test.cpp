// Files put in place in one step, texts that management may set, and times.
#include "frame/time/file_text_time.h"

#include <string>

#include "frame/time/calendar.h"
#include "tests/fixture/component.h"

using namespace std::string_literals;

namespace
{

// Works on real files in the fixture's directory and on a clock that the tests set. The file tests
// check both the result code and what is on disk afterwards, also when a write or a rename is made
// to fail. The remaining tests feed tables of texts and dates to functions that check or
// calculate, with the expected result in each row.
class FileTextTimeTest : public ComponentTest
{
};

TEST_F(FileTextTimeTest, NewFileReplacesTheOldOneOrNothingIsLost)
{
    Put("data/new.tmp", "new");
    Put("data/startup.cfg", "old");
    const std::string tmp = Real("data/new.tmp"), target = Real("data/startup.cfg");
    // The new file is first copied beside the target under the target's name with .copy.tmp, and
    // that copy is then renamed. Whichever step fails, both files must be unchanged and the copy
    // gone.
    for (PLT_FAIL enWhat : {PLT_FAIL_WRITE, PLT_FAIL_RENAME}) {
        PLT_FailNext(enWhat, 1);
        EXPECT_NE(CFG_RenameTmpFile(tmp.c_str(), target.c_str(), pstLocal), CFG_OK);
        PLT_FailNext(enWhat, 0);
        EXPECT_EQ(Content("data/startup.cfg"), "old");
        EXPECT_EQ(Content("data/new.tmp"), "new");
        EXPECT_FALSE(Exists("data/startup.cfg.copy.tmp"));
    }
    EXPECT_EQ(CFG_RenameTmpFile(tmp.c_str(), target.c_str(), pstLocal), CFG_OK);
    EXPECT_EQ(Content("data/startup.cfg"), "new");
    EXPECT_FALSE(Exists("data/new.tmp"));
    EXPECT_EQ(CFG_RenameTmpFile(tmp.c_str(), target.c_str(), pstLocal), CFG_ERR_FILE_NOT_EXIST);
    // A name of 247 characters and the 9 of .copy.tmp make 256, which is refused.
    EXPECT_EQ(CFG_RenameTmpFile(target.c_str(), std::string(247, 'x').c_str(), pstLocal), CFG_ERR_PATHNAME_TOO_LONG);
}

// The filter is asked per file, and without one each file in the directory goes. The zip file in
// the subdirectory stays, so the first call does not descend. A directory that does not exist is
// an error.
TEST_F(FileTextTimeTest, DeletesTheFilesThatTheFilterNames)
{
    for (const char *szName : {"tmp/a.zip", "tmp/b.cfg", "tmp/sub/c.zip"})
        Put(szName, "x");
    auto isZip = [](const char *szPath, CFG_LOCAL_DATA *pstLocal) { return CFG_IsZipFile(szPath, pstLocal); };
    EXPECT_EQ(CFG_DeleteFileByPostSuffix((Real("tmp") + "/").c_str(), isZip, pstLocal), CFG_OK);
    EXPECT_FALSE(Exists("tmp/a.zip"));
    EXPECT_TRUE(Exists("tmp/b.cfg"));
    EXPECT_TRUE(Exists("tmp/sub/c.zip"));
    EXPECT_EQ(CFG_DeleteFileByPostSuffix((Real("tmp") + "/").c_str(), nullptr, pstLocal), CFG_OK);
    EXPECT_FALSE(Exists("tmp/b.cfg"));
    EXPECT_NE(CFG_DeleteFileByPostSuffix((Real("nowhere") + "/").c_str(), nullptr, pstLocal), CFG_OK);
}

TEST_F(FileTextTimeTest, MemoryDiskFileIsNamedByItsChecksum)
{
    char szPath[256];
    ASSERT_EQ(CFG_MakeMemDiskPath(3, ".dat", szPath, pstLocal), CFG_OK);
    EXPECT_TRUE(std::string(szPath).ends_with("/lr3.dat"));
    char szCrcPath[256];
    // There is no file yet and so no checksum to take. Once it exists, the call also renames it,
    // and the old path is gone.
    EXPECT_NE(CFG_MakeMemDiskPathWithCrc(3, ".dat", szCrcPath, pstLocal), CFG_OK);
    Put(szPath, "123456789");
    ASSERT_EQ(CFG_MakeMemDiskPathWithCrc(3, ".dat", szCrcPath, pstLocal), CFG_OK);
    EXPECT_TRUE(std::string(szCrcPath).ends_with("/lr3crc3421780262.dat")) << szCrcPath; // 0xCBF43926
    EXPECT_TRUE(Exists(szCrcPath));
    EXPECT_FALSE(Exists(szPath));
}

TEST(DisplayText, IsPlainOrQuotedAsAWhole)
{
    // Plain text may hold no blank; text in quotes may, but then no further quote inside. Quotes
    // with nothing between them fail, while an empty text and one of zero bytes alone pass. The
    // length is passed along, so a zero byte does not end the text.
    const struct {
        std::string text;
        bool bValid;
    } cases[] = {
        {"abc", true},          {"a b", false},      {"\"a b\"", true}, {"\"a\"b \"", false},
        {"\"a\"b\"", true},     {"abc\0\0"s, false}, {"\0\0\0"s, true}, {"", true},
        {"a?", false},          {"\"\"", false},     {"\"", false},     {"a\x7F", false},
        {"caf\xC3\xA9", false}, {"a\0b"s, false},
    };
    for (const auto &c : cases)
        EXPECT_EQ(CFG_CheckDisplayString(c.text.data(), c.text.size()) == CFG_OK, c.bValid) << c.text;
}

// 12340 ms are 1234 hundredths of a second.
TEST_F(FileTextTimeTest, UptimeCountsHundredths)
{
    uint32_t uiBefore = 0, uiAfter = 0;
    EXPECT_EQ(CFG_GetSystemUptime(&uiBefore), CFG_OK);
    PLT_Advance(12340);
    EXPECT_EQ(CFG_GetSystemUptime(&uiAfter), CFG_OK);
    EXPECT_EQ(uiAfter - uiBefore, 1234u);
}

TEST_F(FileTextTimeTest, MonthlyEventWaitsForAMonthThatHasTheDay)
{
    // Keeps the machine's local time zone out of the calculation.
    setenv("TZ", "UTC", 1);
    // On 31 January at 10:00 an event for day 30 skips February and falls in March. On 31 December
    // at 23:00 the event at 22:00 has passed, so January of the next year follows. An event for
    // exactly now counts as passed: 7 May 10:00 gives June.
    const struct {
        QEB_SYSTIME now;
        uint8_t ucDay, ucHour;
        uint16_t usYear;
        uint8_t ucMonth;
    } cases[] = {
        {{2024, 1, 31, 10, 0, 0}, 30, 9, 2024, 3},   {{2024, 1, 10, 0, 0, 0}, 29, 0, 2024, 1},
        {{2023, 12, 31, 23, 0, 0}, 31, 22, 2024, 1}, {{2024, 4, 10, 0, 0, 0}, 31, 0, 2024, 5},
        {{2024, 2, 1, 0, 0, 0}, 29, 0, 2024, 2},     {{2023, 2, 1, 0, 0, 0}, 29, 0, 2023, 3},
        {{2024, 5, 7, 9, 30, 0}, 7, 10, 2024, 5},    {{2024, 5, 7, 10, 0, 0}, 7, 10, 2024, 6},
    };
    for (const auto &c : cases) {
        PLT_SetWallClock(&c.now);
        CFG_TIME_EVENT stEvent = {CFG_EVENT_MONTHLY, {0, 0, c.ucDay, c.ucHour, 0, 0}};
        QEB_SYSTIME stNext{};
        ASSERT_EQ(CFGCalculateNextTimeOfEvent(&stEvent, &stNext), CFG_OK);
        EXPECT_EQ(stNext.usYear, c.usYear);
        EXPECT_EQ(stNext.ucMonth, c.ucMonth) << int(c.now.ucMonth) << " " << int(c.ucDay);
        EXPECT_EQ(stNext.ucDay, c.ucDay);
        EXPECT_EQ(stNext.ucHour, c.ucHour);
    }
    // No month has a day 32, so the search must end with an answer of its own instead of going on.
    CFG_TIME_EVENT stNever = {CFG_EVENT_MONTHLY, {0, 0, 32, 0, 0, 0}};
    QEB_SYSTIME stNext{};
    EXPECT_EQ(CFGCalculateNextTimeOfEvent(&stNever, &stNext), CFG_EVENT_NEVER);
}

TEST(Calendar, ChecksDates)
{
    EXPECT_FALSE(CfgIsLeapYear(1900));
    EXPECT_TRUE(CfgIsLeapYear(2000));
    EXPECT_TRUE(CFGCheckDayValidity(0, 2, 29)); // of some year
    EXPECT_FALSE(CFGCheckDayValidity(2023, 2, 29));
    EXPECT_FALSE(CFGCheckDayValidity(2024, 13, 1));
    // This mix of 255 and 0 counts as a time in which nothing is set.
    const QEB_SYSTIME stNothing = {255, 0, 0, 255, 255, 0, 0, 0};
    EXPECT_TRUE(CFGCheckDataTimeIsAllInvalideValue(&stNothing));
    // From 23:59:59.900 it is 100 ms to midnight and 1100 ms beyond, 1200 in all. The dates follow
    // each other because 2024 has a 29 February.
    const QEB_SYSTIME stStart = {2024, 2, 28, 23, 59, 59, 0, 900}, stEnd = {2024, 2, 29, 0, 0, 1, 0, 100};
    uint32_t uiMs = 0;
    EXPECT_EQ(CFGCalculateMillSecTimeLength(&uiMs, &stStart, &stEnd), CFG_OK);
    EXPECT_EQ(uiMs, 1200u);
}

} // namespace
