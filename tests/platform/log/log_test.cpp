/*
 * Sends lines, alarms and records through the logging calls and looks at what arrives in the files
 * and in the kept records. The tests share a fixture that opens a board on an empty temporary
 * folder and resets the log, so counts start at zero. Text on disk is found through the beginning
 * of a file name; kept lines are counted or fetched by sink and number. Trace records and mass
 * logs come back through small callbacks defined here. The logger's level and size limit are
 * global, so a test that changes them must not leave them changed.
 */
#include "platform/log/alarm.h"
#include "platform/log/box.h"
#include "platform/log/debug_answer.h"
#include "platform/log/log.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>

#include "platform/log/mass_log.h"
#include "platform/log/trace_record.h"
#include "platform/message/message.h"
#include "platform/messaging/messaging.h"

namespace
{

class Log : public testing::Test
{
protected:
    void SetUp() override
    {
        // The process number keeps runs side by side apart. A run that ended early may have left a
        // folder of the same name, so it is removed before it is made anew.
        folder = std::filesystem::temp_directory_path() / ("log_test_" + std::to_string(getpid()));
        std::filesystem::remove_all(folder);
        std::filesystem::create_directories(folder);
        ASSERT_EQ(PLT_BoardOpen(folder.c_str()), 0);
        PLT_LogReset();
    }
    void TearDown() override
    {
        std::filesystem::remove_all(folder);
        // The debug test raises this global level to 8, and the same test relies on finding 4 at
        // its start.
        g_stCmfLogger.uiLevel = 4;
    }

    // All text of the board's files whose name begins so.
    std::string FileText(const std::string &prefix)
    {
        // The directory iterator promises no order, so with several files the pieces may come in
        // any sequence. Callers search in the text or count, and do not compare it whole.
        std::stringstream text;
        for (const auto &entry : std::filesystem::recursive_directory_iterator(folder))
            if (entry.is_regular_file() && entry.path().filename().string().starts_with(prefix))
                text << std::ifstream(entry.path()).rdbuf();
        return text.str();
    }

    std::filesystem::path folder;
};

// The file is read right after the call, with no flush between: a line must be on disk once the
// call returns. The quote in the item is escaped, and of the source path just save.cpp remains.
TEST_F(Log, WritesOneLineBeforeTheSinkReturns)
{
    CFG_ReportError(0x00800210, "Get\"Session", "src/file/save/save.cpp", 120, "CFG_Save");
    std::string text = FileText("cfg_R");
    EXPECT_NE(text.find("sink=report level=2 code=0x00800210 item=\"Get\\\"Session\" at=save.cpp:120:CFG_Save"),
              std::string::npos)
        << text;
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 1);
}

TEST_F(Log, PrintsDebugLinesOnlyAtTheirLevel)
{
    CFG_Printf("quiet %u", 1);
    EXPECT_EQ(PLT_LogCount(PLT_SINK_DEBUG, 0, nullptr), 0u);
    // 9 is out of range and leaves the level at 4, while 8 is taken. The same kind of call is
    // therefore silent before and recorded after.
    CMF_Logger_SetLevel(&g_stCmfLogger, 9);
    EXPECT_EQ(g_stCmfLogger.uiLevel, 4u);
    CMF_Logger_SetLevel(&g_stCmfLogger, 8);
    CFG_Printf("loud %u", 1);
    EXPECT_EQ(PLT_LogCount(PLT_SINK_DEBUG, 0, "loud 1"), 1u);
}

TEST_F(Log, UnderstandsTheFormatsOfTheLogService)
{
    uint8_t flag = 1, address[4] = {10, 1, 2, 3};
    uint32_t number = 77;
    // Two bytes of year, then month, day, hour, minute and second in one byte each: {5, 1, 12, 0,
    // 9} after 2024 is shown as 2024-05-01 12:00:09.
    struct {
        uint16_t year = 2024;
        uint8_t rest[5] = {5, 1, 12, 0, 9};
    } time;
    // Values that stand side by side in the format are parted by commas: 5, "name" and the flag
    // become "5,name,1". %_VSID takes its number directly, %_T_1 a pointer to one byte.
    SSP_EventLog(1, 0x10, "%_VSID%s%_T_1", 5, "name", &flag);
    SSP_EventLog(1, 0x11, "ip=%_T_21 n=%_T_4 at %_datetime %lu", address, &number, &time, 0xFFFFFFFFu);
    // The size of an argument for an unknown mark cannot be known, so nothing behind it can be
    // read reliably. The text ends at "a", and even the plain "b" is dropped.
    SSP_EventLog(1, 0x12, "a%Qb%s", "never read");
    // In the diagnosis sink the leading number goes to uiRet and is left out of the text.
    SSP_DiagLog(1, 0x13, "%u%s", 0x00800212, "CFG_START");
    // No zero ends these four bytes, so the precision in %.4s must stop the reading.
    const char unended[4] = {'e', 't', 'h', '0'};
    SSP_EventLog(1, 0x14, "%.4s%u", unended, 1);
    PLT_LOG_REC rec;
    ASSERT_TRUE(PLT_LogLast(PLT_SINK_EVENT, 0x14, nullptr, &rec));
    EXPECT_STREQ(rec.szText, "eth0,1");
    ASSERT_TRUE(PLT_LogLast(PLT_SINK_EVENT, 0x10, nullptr, &rec));
    EXPECT_STREQ(rec.szText, "5,name,1");
    ASSERT_TRUE(PLT_LogLast(PLT_SINK_EVENT, 0x11, nullptr, &rec));
    EXPECT_STREQ(rec.szText, "ip=10.1.2.3 n=77 at 2024-05-01 12:00:09 4294967295");
    ASSERT_TRUE(PLT_LogLast(PLT_SINK_EVENT, 0x12, nullptr, &rec));
    EXPECT_STREQ(rec.szText, "a");
    ASSERT_TRUE(PLT_LogLast(PLT_SINK_DIAG, 0x13, nullptr, &rec));
    EXPECT_EQ(rec.uiRet, 0x00800212u);
    EXPECT_STREQ(rec.szText, "CFG_START");
}

// The second argument 1 raises an alarm, 2 ends it, and 3 is refused. What makes two alarms the
// same depends on the number: 0x0815200B ignores the last value, so 17 and 18 are one alarm and 0
// ends it. 0x0815200F compares both values, so ending (1, 2) leaves (1, 1) standing.
TEST_F(Log, OneClearEndsAnAlarmHoweverItWasRaised)
{
    SSP_Alarm(1, 1, 2, nullptr, 0x0815200B, 0, 0, "%_VSID%u", 0, 17);
    SSP_Alarm(1, 1, 2, nullptr, 0x0815200B, 0, 0, "%_VSID%u", 0, 18);
    SSP_Alarm(1, 1, 2, nullptr, 0x0815200F, 0, 0, "%u%u", 1, 1);
    SSP_Alarm(1, 1, 2, nullptr, 0x0815200F, 0, 0, "%u%u", 1, 2);
    EXPECT_EQ(PLT_AlarmCount(0x0815200B, nullptr), 1u);
    EXPECT_EQ(PLT_AlarmCount(0x0815200F, nullptr), 2u);
    SSP_Alarm(1, 2, 2, nullptr, 0x0815200B, 0, 0, "%_VSID%u", 0, 0);
    SSP_Alarm(1, 2, 2, nullptr, 0x0815200F, 0, 0, "%u%u", 1, 2);
    EXPECT_EQ(PLT_AlarmCount(0, nullptr), 1u);
    EXPECT_EQ(SSP_Alarm(1, 3, 2, nullptr, 1, 0, 0, ""), 0x00800211u);
}

TEST_F(Log, RotatesAtItsSizeAndKeepsThreeOldFiles)
{
    // Such a small limit makes the hundred lines turn the file over several times. At most four
    // files may remain, the current one and three old ones, and the newest line must be among
    // them.
    g_stCmfLogger.uiMaxLogSize = 2000;
    for (int n = 0; n < 100; ++n)
        CMF_FileLog(1, "line %d", n);
    // TearDown puts back the level but not this limit, so the test does it before it looks at the
    // files.
    g_stCmfLogger.uiMaxLogSize = 10 * 1024 * 1024;
    int files = 0;
    for (const auto &entry : std::filesystem::recursive_directory_iterator(folder))
        files += entry.path().filename().string().starts_with("cfg_R");
    EXPECT_GE(files, 3);
    EXPECT_LE(files, 4);
    EXPECT_NE(FileText("cfg_R").find("line 99"), std::string::npos);
}

// The sum of the values freed so far. The test uses 1, 20 and 300, so the sum tells which records
// are gone: 301 means 1 and 300.
uint32_t g_freed;
// The node call answers nonzero when it worked, whereas this callback has to return 0 for success;
// hence the negation.
uint32_t Insert(uint32_t type, void *data, uintptr_t, uintptr_t)
{
    return !CMF_InsertOneDebugInfoNode(type, data, 4);
}
uint32_t Free(uint32_t, void *rec)
{
    return g_freed += *static_cast<uint32_t *>(rec);
}
// The cursor is set by the first call and carried on by the next ones; a null record ends the
// walk. Records come oldest first.
uint32_t Format(uint32_t type, void *output, CMF_DBG_PRINT print, void *, const uint32_t *)
{
    void *cursor;
    for (auto *rec = static_cast<uint32_t *>(CMF_DebugInfoFirst(type, &cursor)); rec;
         rec = static_cast<uint32_t *>(CMF_DebugInfoNext(type, &cursor)))
        print(1, output, "%u;", *rec);
    return 0;
}

TEST_F(Log, KeepsTheNewestTraceRecordsAndFreesWhatTheyOwn)
{
    CFG_DEBUG_TYPE_REG_ROW row{};
    row.uiType = 3;
    row.uiMaxNum = 2;
    row.pfnInsert = Insert;
    row.pfnFreeOne = Free;
    row.pfnFormat = Format;
    ASSERT_EQ(CMF_RegisteDebugInfo(&row), 0u);
    g_freed = 0;
    // Two places for three records: the third insert pushes out the oldest, and Free sees the 1
    // before its memory goes.
    for (uint32_t n : {1, 20, 300})
        EXPECT_EQ(CMF_InsertDebugInfo(3, &n, 0, 0), 0u);
    EXPECT_EQ(g_freed, 1u);
    char text[64];
    PLT_DebugShow(3, nullptr, text, sizeof(text));
    EXPECT_STREQ(text, "20;300;");

    void *cursor;
    // The cursor now stands on 300, so the deletion takes the newest record and 20 remains.
    // Writing to the box leaves that one alone; it is freed when the type is taken off, which
    // brings the sum to 321.
    CMF_DebugInfoLast(3, &cursor);
    EXPECT_EQ(CMF_DeleteOneDebugInfoNode(3, &cursor), 0u);
    EXPECT_EQ(g_freed, 301u);
    EXPECT_EQ(CMF_GetDebugInfoSize(3), 1u);

    CMF_WriteDebugInfoToBox(0, 3, nullptr);
    EXPECT_NE(FileText("SystemBoxR").find("20;"), std::string::npos);
    CMF_UnRegisteDebugInfo(3);
    EXPECT_EQ(g_freed, 321u);
    EXPECT_EQ(CMF_GetDebugInfo(3), nullptr);
    EXPECT_EQ(CMF_InsertDebugInfo(3, nullptr, 0, 0), 0u);
}

// For the heading no record is touched, since the condition also guards the pointer. The spare
// argument is harmless, as snprintf ignores what the format does not ask for.
uint32_t FormatMass(const void *rec, char *out, uint32_t size, uint32_t header)
{
    return snprintf(out, size, header ? "columns" : "value %u", header ? 0 : *static_cast<const uint32_t *>(rec));
}

TEST_F(Log, WritesCachedMassLogsOnce)
{
    void *mng = CMF_MassLog_Mng_Init(1, 0, 90, 0);
    // Room for two logs: caching the third still succeeds but drops the oldest, 7. The first
    // timeout writes 8 and 9 and empties the cache, so the second adds nothing and the count stays
    // at 2.
    CMF_MassLog_Mng_RegLogType(mng, 5, 0, 2, FormatMass, 0);
    for (uint32_t n : {7, 8, 9})
        EXPECT_EQ(CMF_MassLog_Mng_CacheOneLog(mng, 5, &n, sizeof(n)), 0u);
    CMF_MassLog_Mng_SuppressTimeOutProc(mng, 90);
    CMF_MassLog_Mng_SuppressTimeOutProc(mng, 90);
    EXPECT_EQ(PLT_LogCount(PLT_SINK_MASS, 5, "value"), 2u);
    EXPECT_EQ(PLT_LogCount(PLT_SINK_MASS, 5, "value 7"), 0u);
    CMF_MassLog_Mng_Destroy(mng);
}

// What the debug query would send: the record's three texts, or the file's.
std::string AnswerText(CFG_CMF_INFO_CTX &ctx)
{
    if (ctx.uiDone) {
        void *place = nullptr;
        PLT_REC_AREA area{};
        EXPECT_EQ(PLT_GetRecArea(ctx.pstRsp, &place, &area), 0u);
        auto *info = reinterpret_cast<const CFG_CMF_INFO_REC *>(area.pucRecs);
        return std::string(info->szHeading) + info->szBody + info->szClosing;
    }
    // The file is closed before it is read, so that text still held back by the writer reaches the
    // disk first.
    CMF_FClose(static_cast<int32_t>(ctx.uiFile));
    char path[256];
    PLT_RealPath(ctx.szFile, path, sizeof(path));
    std::stringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

TEST_F(Log, DebugAnswerMovesToAFileWhenItOutgrowsTheRecord)
{
    // Three lines fit into the record. Two thousand lines of 34 to 37 bytes make about 73000
    // bytes, which forces the move to a file.
    for (int lines : {3, 2000}) {
        DMS_MSG *req = nullptr;
        ASSERT_EQ(CMF_CreateInitMsg(3, 0x80970001, &req), 0u);
        auto ctx = std::make_unique<CFG_CMF_INFO_CTX>();
        ctx->pstCurReq = req;
        // The context starts as an answer held in the record, with no file open. The writer clears
        // uiDone when it changes to a file, and AnswerText chooses its source by that.
        ctx->uiDone = 1;
        ctx->uiFile = 0xFFFFFFFF;
        std::string expected = "BEGIN\r\n";
        APPCFG_DBG_DebugInfoWrite(0, ctx.get(), "BEGIN\r\n");
        for (int n = 0; n < lines; ++n) {
            std::string line = "line " + std::to_string(n) + " with some more text in it\r\n";
            ASSERT_EQ(APPCFG_DBG_DebugInfoWrite(1, ctx.get(), "%s", line.c_str()), 0u);
            expected += line;
        }
        APPCFG_DBG_DebugInfoWrite(2, ctx.get(), "END\r\n");
        // Ordinary text after the closing must still come out behind it. In the record this means
        // it joins the closing text, because the body is read before that.
        APPCFG_DBG_DebugInfoWrite(1, ctx.get(), "and on\r\n");
        expected += "END\r\nand on\r\n";
        EXPECT_EQ(ctx->uiDone, lines == 3);
        EXPECT_EQ(AnswerText(*ctx), expected);
        DMS_MsgFree(ctx->pstRsp);
        DMS_MsgFree(req);
    }
}

} // namespace
