// What maintenance tools see of a board: its databases, its configuration points, its trace records,
// and the answers of applications.
#include <cstdarg>
#include <filesystem>
#include <map>

#include "debug/display/field_print.h"
#include "debug/query/database_query.h"
#include "debug/query/information_query.h"
#include "debug/query/model_memory.h"
#include "debug/query/point_query.h"
#include "debug/query/relayed_answer.h"
#include "debug/system_box.h"
#include "frame/entry/housekeeping.h"
#include "frame/failure.h"
#include "frame/queue/message_context.h"
#include "platform/log/debug_query.h"
#include "platform/log/trace_record.h"
#include "platform/model/difference.h"
#include "query/condition.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/board.h"
#include "tests/fixture/component.h"

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace
{

// ---- Values

TEST(FieldPrint, EveryTypeHasItsText)
{
    const struct {
        uint32_t type;
        std::string value, text;
    } CASES[] = {
        {0, std::string("\x12\x34\x5f", 3), "12345"},
        {6, "\x01\x02\x03", "1 :2 :3 "},
        {7, "word", "word"},
        {9, "\xff", "0xff"},
        {12, "\xff", "0xffffffff"},
        {13, "\xfe\xff", "0xfffffffe"},
        {11, "\x01\x02\x03\x04", "0x4030201 "},
        {15, "\xe9\x07\x0c\x01", "2025/12/1 "},
        {17, "\x01\x02\x03\x04\x05\x06", "0x010203040506"},
        {20, std::string("\x01\0\0\0\0\0\0\x80", 8), "0x8000000000000001"},
        {21, "\x0a\x01\x01\x01\x18", "18"},
        {14, "\xfd\xff\xff\xff", "0xfffffffd"},
        {16, "\x01\x02\x03\x0a", "0xa030201 "},
        {19, std::string(8, '\xff'), "0xffffffffffffffff"},
        {22, "x", "IPV6 TYPE"},
        {23, "x", "IPV6PREFIX TYPE"},
        {25, "\x01\x08\xc8", "1:8 :200"},
        {36, "x", "not support"},
    };
    for (const auto &[type, value, text] : CASES) {
        std::string room = value + std::string(16, '\0');
        char out[32];
        uint32_t length = 0;
        EXPECT_EQ(g_astCfgDbgPrintFldValue[type].uiDataType, type);
        EXPECT_EQ(g_astCfgDbgPrintFldValue[type].pfn(out, room.data(), sizeof out, &length), 0u);
        EXPECT_EQ(std::string(out, length), text) << type;
    }
    char out[9] = "........";
    uint32_t length = 0;
    CFG_DBG_PrintFldValueOfBCD(out, "\x12\x34\x56\x78\x90\x12", 8, &length);
    EXPECT_EQ(std::string(out, length), "12345678");
    CFG_DBG_PrintFldValueOfString(out, "much too long", 8, &length);
    EXPECT_EQ(std::string(out, length), "much to");
}

TEST(FieldPrint, ListsOfVirtualSystemsAreShownWhole)
{
    const uint32_t list[8] = {1, 2, 3, 4, 5, 6, 7, 0xff};
    CMF_DB_FIELD fields[2] = {{.acName = "other", .usStoredLen = 32}, {.acName = "vsconfigidlist", .usStoredLen = 32}};
    char out[64];
    EXPECT_EQ(std::string(out, CFG_DBG_FormatRecStr(11, out, list, fields, sizeof out, 1)),
              "0x10x20x30x40x50x60x70xff");
    EXPECT_EQ(std::string(out, CFG_DBG_FormatRecStr(11, out, list, fields, sizeof out, 0)), "0x1       ");
}

// ---- Queries of a board

class DebugQuery : public BoardScenario
{
protected:
    using Conditions = std::vector<board::Session::Condition>;
    static board::Session::Condition Is(uint8_t field, uint32_t number)
    {
        return board::Session::Equals(field, number);
    }
    static board::Session::Condition Is(uint8_t field, const char *text) { return {field, std::string(text) + '\0'}; }

    // All pages of a database query, one behind the other.
    uint32_t Read(User &user, std::string &text, uint32_t kind, uint32_t type, const char *table = "",
                  const Conditions &others = {})
    {
        Conditions conditions = {Is(1, kind), Is(3, type)};
        if (*table)
            conditions.push_back(Is(2, table));
        conditions.insert(conditions.end(), others.begin(), others.end());
        std::vector<std::string> records;
        const uint32_t result = Wait(user.Session().Query(records, CFG_CLASS_DBG_QUERY_DB, conditions));
        text.clear();
        for (const std::string &record : records)
            text += record.substr(32, strnlen(record.data() + 32, CFG_DBG_QUERY_TEXT_SIZE));
        pages = records.size();
        return result;
    }
    static size_t Lines(const std::string &text) { return std::count(text.begin(), text.end(), '\n'); }
    uint32_t RunningDb(User &user) { return DEP_GetSessionCB(user.Id())->uiRunningConfigDataID; }
    size_t pages = 0;
};

TEST_F(DebugQuery, RecordsComeInColumns)
{
    User user(*this);
    std::string text;
    ASSERT_EQ(Read(user, text, CFG_CONFIG_DATA_RUNNING, CFG_QUERY_TABLE_DATA, "port"), 0u);
    EXPECT_EQ(pages, 2u) << "the heading, then the records";
    EXPECT_THAT(text, HasSubstr("Field(1)"));
    EXPECT_THAT(text, HasSubstr("mtu"));
    EXPECT_THAT(text, HasSubstr("port1"));
    EXPECT_THAT(text, HasSubstr("0x2328"));
    EXPECT_EQ(Lines(text), 5u);

    ASSERT_EQ(Read(user, text, CFG_CONFIG_DATA_RUNNING, CFG_QUERY_TABLE_DATA, "port", {Is(7, "mtu"), Is(4, 1u)}), 0u);
    EXPECT_EQ(text, "\r\nField(2)         \r\nmtu              \r\n0x2328           \r\n");
    ASSERT_EQ(Read(user, text, CFG_CONFIG_DATA_RUNNING, CFG_QUERY_TABLE_DATA, "port", {Is(7, "mtu"), Is(8, 1u)}), 0u);
    EXPECT_EQ(text, "\r\nField(2)         \r\nmtu              \r\n0x5dc            \r\n");

    EXPECT_EQ(user.Edit("port port1 mtu 9001"), 0u);
    ASSERT_EQ(Read(user, text, CFG_DB_CANDIDATE, CFG_QUERY_TABLE_DATA, "port"), 0u);
    EXPECT_THAT(text, HasSubstr("0x2329"));
    EXPECT_EQ(Local()->stDebug.stQueryDbList.uiCount, 0u);
}

TEST_F(DebugQuery, ManyRecordsTakeSeveralPages)
{
    User user(*this);
    std::string text;
    for (int n = 0; n < 150; ++n)
        ASSERT_EQ(user.Edit("port many" + std::to_string(n)), 0u);
    ASSERT_EQ(user.Commit(), 0u);
    ASSERT_EQ(Read(user, text, CFG_CONFIG_DATA_RUNNING, CFG_QUERY_TABLE_DATA, "port"), 0u);
    EXPECT_GT(pages, 3u);
    EXPECT_EQ(Lines(text), 3u + 152);
    for (int n = 0; n < 150; ++n)
        EXPECT_THAT(text, HasSubstr("many" + std::to_string(n) + " "));
}

TEST_F(DebugQuery, SecretsAreNotShown)
{
    User user(*this);
    const uint32_t db = RunningDb(user);
    uint16_t table = 0;
    ASSERT_EQ(CMF_TPC_GetTblId(db, "saveserver", &table), 0u);
    const CMF_DB_REF ref{CFG_DB_NONE, db, 0};
    CMF_DB_FIELD fields[20];
    uint32_t num = std::size(fields);
    ASSERT_EQ(CMF_DBInfo_GetAllFields(&ref, table, &num, fields), 0u);
    std::string record;
    for (uint32_t n = 0; n < num; ++n) {
        std::string value = strcmp(fields[n].acName, "user") == 0       ? "somebody"
                            : strcmp(fields[n].acName, "password") == 0 ? "opensesame"
                                                                        : "";
        value.resize(fields[n].usStoredLen);
        record += value;
    }
    ASSERT_EQ(CFG_InsertOneRecord(db, table, record.size(), record.data()), 0u);
    std::string text;
    ASSERT_EQ(Read(user, text, CFG_CONFIG_DATA_RUNNING, CFG_QUERY_TABLE_DATA, "saveserver"), 0u);
    EXPECT_THAT(text, HasSubstr("somebody"));
    EXPECT_THAT(text, HasSubstr("not support"));
    EXPECT_THAT(text, Not(HasSubstr("opensesame")));
}

TEST_F(DebugQuery, TablesFieldsIndexesAndMemoryAreListed)
{
    User user(*this);
    std::string text;
    ASSERT_EQ(Read(user, text, CFG_CONFIG_DATA_RUNNING, CFG_QUERY_TABLE_LIST), 0u);
    EXPECT_THAT(text, StartsWith("\r\nField(0)        Field(1)"));
    EXPECT_THAT(text, HasSubstr("\r\nport            0x"));
    EXPECT_THAT(text, Not(HasSubstr("\r\nprobe "))) << "a table of developers";
    ASSERT_EQ(Read(user, text, CFG_CONFIG_DATA_RUNNING, CFG_QUERY_TABLE_FIELD, "port"), 0u);
    EXPECT_THAT(text, HasSubstr("\r\nmtu             0x5dc           0x2             "));
    ASSERT_EQ(Read(user, text, CFG_CONFIG_DATA_RUNNING, CFG_QUERY_TABLE_INDEX, "port"), 0u);
    EXPECT_THAT(text, HasSubstr("UniqueFlag"));
    EXPECT_GE(Lines(text), 4u);

    for (uint32_t kind : {CFG_DB_MASTER, CFG_CONFIG_DATA_RUNNING, CFG_DB_DEPOSITORY, CFG_DB_CONFIG, CFG_DB_SPEC,
                          CFG_DB_BASE_RDB, CFG_DB_DYN}) {
        ASSERT_EQ(Read(user, text, kind, CFG_QUERY_DB_MEMORY), 0u) << kind;
        EXPECT_THAT(text, HasSubstr("Memory of config-data <")) << kind;
        EXPECT_THAT(text, EndsWith("\r\n")) << kind;
    }
    ASSERT_EQ(Read(user, text, CFG_DB_MASTER, CFG_QUERY_DB_MEMORY, "", {Is(11, 1u)}), 0u);
    EXPECT_EQ(text.find("ModelID"), 216u);
    const std::string rows = text.substr(662);
    ASSERT_GE(rows.size(), 2 * 216u);
    EXPECT_EQ(rows.size() % 216, 0u);
    for (size_t row = 216; row < rows.size(); row += 216)
        EXPECT_LE(std::stoul(rows.substr(row + 8)), std::stoul(rows.substr(row - 216 + 8))) << "the largest first";
}

class WideFields : public DebugQuery
{
    std::string MoreModel() const override
    {
        return "class 0x07F01F30 meter\n 1 id u32 key\n 2 count u64\n 3 since time\n";
    }
};

TEST_F(WideFields, AreShownWhole)
{
    User user(*this);
    ASSERT_EQ(user.Edit("meter 1 count 5000000000"), 0u);
    ASSERT_EQ(user.Commit(), 0u);
    std::string text;
    ASSERT_EQ(Read(user, text, CFG_CONFIG_DATA_RUNNING, CFG_QUERY_TABLE_DATA, "meter"), 0u);
    EXPECT_THAT(text, HasSubstr("0x12a05f200"));
    EXPECT_THAT(text, HasSubstr(" 0   /0 /0 /0 :0 "));
}

TEST_F(DebugQuery, EveryKindOfDatabaseListsItsOwnTables)
{
    User user(*this);
    const std::pair<uint32_t, std::string> tables[] = {{CFG_DB_MASTER, "classinfo"},
                                                       {CFG_DB_CONFIG, "StpTBL"},
                                                       {CFG_DB_SPEC, "specvalue"},
                                                       {CFG_DB_BASE_RDB, "port"},
                                                       {CFG_DB_DYN, "ConSessionInfo"}};
    for (const auto &[kind, own] : tables) {
        std::string text;
        ASSERT_EQ(Read(user, text, kind, CFG_QUERY_TABLE_LIST), 0u) << kind;
        EXPECT_THAT(text, HasSubstr("\n" + own + " ")) << kind;
        EXPECT_EQ(text.find("\nport ") != text.npos, kind == CFG_DB_BASE_RDB) << kind;
        EXPECT_EQ(Read(user, text, kind, CFG_QUERY_TABLE_FIELD, own.c_str()), 0u) << kind;
    }
}

// A tool has read the first page of a long list, and wants no more.
TEST_F(DebugQuery, AQueryEndsWhenItIsCancelledOrForgotten)
{
    User user(*this);
    const auto ask = [&](const Conditions &conditions) {
        return Ask(Agent().Ask(user.Session().QueryRequest(900, CFG_CLASS_DBG_QUERY_DB, conditions, ""))).result;
    };
    const std::function<void()> ends[] = {[&] { EXPECT_EQ(ask({}), 0u); },
                                          [] { PLT_Advance(CFG_DBG_QUERY_IDLE_MS / 2 + 1000); }};
    for (const auto &end : ends) {
        ASSERT_EQ(ask({Is(1, CFG_DB_MASTER), Is(3, CFG_QUERY_TABLE_DATA), Is(2, "field")}), PLT_QUERY_MORE);
        PLT_Advance(CFG_DBG_QUERY_IDLE_MS / 2);
        EXPECT_NE(CFG_DBG_GetQueryDbHandle(user.Id(), Local()), nullptr);
        end();
        EXPECT_EQ(CFG_DBG_GetQueryDbHandle(user.Id(), Local()), nullptr);
    }
}

class GenericDebugger : public DebugQuery
{
protected:
    GenericDebugger() { models = board::VirtualProduct(); }
};

TEST_F(GenericDebugger, GetsTheLocalDataAndEveryControlBlock)
{
    constexpr uint32_t LOCAL_DATA = 1, CONTROL_BLOCKS = 2;
    User user(*this);
    ASSERT_EQ(user.Edit("vscontainer 3 mode 1 name red state 1"), 0u);
    ASSERT_EQ(Ask(user.Session().Commit(), 60000).result, 0u);
    for (auto [source, number] : {std::pair(LOCAL_DATA, 1u), {CONTROL_BLOCKS, 2u}}) {
        std::vector<std::string> records;
        EXPECT_EQ(Wait(user.Session().Query(records, PLT_GENDBG_CLASS, {Is(1, source)})), 0u);
        EXPECT_EQ(records.size(), number);
    }
}

TEST_F(DebugQuery, WhatCannotBeShownIsRefused)
{
    User user(*this);
    std::string text;
    const struct {
        uint32_t kind, type;
        const char *table;
        Conditions others;
        uint32_t result;
    } CASES[] = {
        {CFG_DB_DEPOSITORY, CFG_QUERY_TABLE_LIST, "", {}, CFG_ERR_PARA_INVALID},
        {5, CFG_QUERY_TABLE_LIST, "", {}, CFG_ERR_PARA_INVALID},
        {CFG_CONFIG_DATA_RUNNING, 9, "", {}, CFG_ERR_PARA_INVALID},
        {CFG_CONFIG_DATA_RUNNING, CFG_QUERY_TABLE_LIST, "", {Is(6, 1u)}, CFG_ERR_PARA_INVALID},
        {CFG_CONFIG_DATA_RUNNING, CFG_QUERY_TABLE_DATA, "nothing", {}, PLT_DB_NO_TABLE},
        {CFG_CONFIG_DATA_RUNNING, CFG_QUERY_TABLE_DATA, "port", {Is(7, "colour")}, PLT_DB_NO_FIELD},
        {CFG_CONFIG_DATA_RUNNING, CFG_QUERY_TABLE_DATA, "port", {Is(4, 2u)}, PLT_ERR_NOT_FOUND},
        {CFG_CONFIG_DATA_RUNNING, CFG_QUERY_TABLE_FIELD, "probe", {}, PLT_DB_NO_TABLE},
        {CFG_DB_TDB, CFG_QUERY_TABLE_LIST, "", {}, PLT_DB_NO_DATABASE},
        {CFG_DB_APP_MASTER, CFG_QUERY_TABLE_LIST, "", {Is(10, 77u)}, 0x801324},
    };
    for (const auto &[kind, type, table, others, result] : CASES)
        EXPECT_EQ(Read(user, text, kind, type, table, others), result) << kind << ' ' << type << ' ' << table;
    EXPECT_EQ(Local()->stDebug.stQueryDbList.uiCount, 0u);
}

TEST_F(DebugQuery, DifferencesAreWalkedSlotBySlot)
{
    User user(*this);
    std::string text;
    MIM_DIFFDB_CACHE slots[2] = {{.uiTdbId = RunningDb(user)}, {.uiTdbId = g_uiMasterDBId}};
    CFG_QUERY_LOCAL &local = Local()->stQuery;
    for (uint32_t policy : {0, 80}) {
        const uint32_t before = std::exchange(local.uiSynCfgDiffPolicyValue, policy);
        local.apstSynDiffCache[0] = &slots[0];
        local.apstSynDiffCache[1] = &slots[1];
        const uint32_t listed = Read(user, text, CFG_DB_TDB, CFG_QUERY_TABLE_LIST);
        std::string memory;
        const uint32_t measured = Read(user, memory, CFG_DB_TDB, CFG_QUERY_DB_MEMORY);
        local.apstSynDiffCache[0] = local.apstSynDiffCache[1] = nullptr;
        local.uiSynCfgDiffPolicyValue = before;
        EXPECT_EQ(listed, 0u);
        EXPECT_EQ(measured, 0u);
        EXPECT_THAT(text, HasSubstr("\r\nport "));
        EXPECT_EQ(text.find("\r\nclassinfo ") != text.npos, policy != 0);
        EXPECT_EQ(memory.find("\r\nclassinfo ") != text.npos, policy != 0);
    }
}

TEST_F(DebugQuery, AnApplicationsMasterIsRestoredToBeRead)
{
    User user(*this);
    char base[256] = "", folder[256] = "";
    ASSERT_EQ(CFG_MakeBaseDBFullPath(base, sizeof base, Local()), 0u);
    ASSERT_EQ(CMF_GetMainAppdbFullPath(folder), 0u);
    std::filesystem::create_directories(Real(folder));
    std::filesystem::copy(Real(base), Real(folder) + "/appmdb_0");
    std::string text;
    for (int n = 0; n < 2; ++n) {
        EXPECT_EQ(Read(user, text, CFG_DB_APP_MASTER, CFG_QUERY_TABLE_LIST, "", {Is(10, 77u)}), 0u);
        EXPECT_THAT(text, HasSubstr("\r\nport "));
    }
    uint32_t id = 0;
    EXPECT_EQ(CMF_TPC_GetDBId("qryappmdb0", &id), PLT_DB_NO_NAME);
}

TEST_F(DebugQuery, AStandbyWaitsForItsData)
{
    User user(*this);
    auto request = user.Session().QueryRequest(5, CFG_CLASS_DBG_QUERY_DB, {}, "");
    DMS_MSG *answer = nullptr;
    ASSERT_EQ(CMF_CreateMsg(request.get(), 3, &answer), 0u);
    Msg owner(answer);
    CFG_DBG_QUERY_DB_INFO query{.uiDbKind = CFG_CONFIG_DATA_RUNNING, .uiQueryType = CFG_QUERY_TABLE_LIST};
    uint32_t done = 0;
    const auto role = std::exchange(Local()->stBackupCb.HaRole, CFG_HA_ROLE_STANDBY);
    CMF_SetSystemDataBatchBakEndState(0);
    EXPECT_EQ(CFG_DBG_DbgQueryDbProc(&query, &done, Local(), answer), 0u);
    Local()->stBackupCb.HaRole = role;
    EXPECT_EQ(done, 1u);
    ASSERT_EQ(CMF_GetInfoCodeNum(answer), 1u);
    EXPECT_EQ(CMF_GetInfoCodeID(CMF_GetInfoCodeHandle(answer, 0)), 78u);
}

// The base database is copied for one session at a time, and the copy goes with the query.
TEST_F(DebugQuery, CopiesEndWithTheirQuery)
{
    User first(*this), second(*this);
    uint32_t id = 0;
    std::string text;
    auto begin = [&](User &user) {
        Msg request(user.Session()
                        .QueryRequest(77, CFG_CLASS_DBG_QUERY_DB, {Is(1, 7u), Is(3, 0u), Is(2, "port")}, "")
                        .release());
        DMS_MSG *answer = nullptr;
        CMF_CreateMsg(request.get(), 3, &answer);
        Msg owner(answer);
        CMF_ATOM *conditions = nullptr;
        EXPECT_EQ(QueryAtom(request.get(), conditions), 0u);
        CFG_DBG_QUERY_DB_INFO *query = nullptr;
        EXPECT_EQ(CFG_DBG_InsertQueryDbHandle(user.Id(), 77, conditions, &query, Local()), 0u);
        const uint32_t result = CFG_DBG_GetQueryDbCondition(query, Local());
        query->pstConds = nullptr;
        if (result)
            CFG_DBG_DestoryQueryDbHandle(query, Local());
        return result;
    };
    ASSERT_EQ(begin(first), 0u);
    EXPECT_EQ(CMF_TPC_GetDBId("base_config.dat", &id), 0u);
    EXPECT_EQ(begin(second), CFG_ERR_SYSTEM_BUSY);
    EXPECT_EQ(CMF_TPC_GetDBId("base_config.dat", &id), 0u) << "the first one's copy stays";
    EXPECT_EQ(first.End(), 0u);
    ASSERT_EQ(begin(second), 0u) << "its session has gone";
    CFG_TIMER_PARA expired{.ullOwner = second.Id()};
    EXPECT_EQ(CFG_DbDebugTimeout(&expired, Local()), 0u);
    EXPECT_EQ(CMF_TPC_GetDBId("base_config.dat", &id), PLT_DB_NO_NAME);
    EXPECT_EQ(Local()->stDebug.stQueryDbList.uiCount, 0u);
}

// ---- Trace records

uint32_t longText; // characters that the display below writes

uint32_t ShowLong(uint32_t, void *output, CMF_DBG_PRINT print, void *, const uint32_t *words)
{
    print(0, output, "head %u %u\r\n", words[0], words[1]);
    for (uint32_t n = 0; n < longText; n += 10)
        print(1, output, "%08u\r\n", n);
    print(2, output, "end");
    return 0;
}

class InformationQuery : public DebugQuery
{
protected:
    static constexpr uint32_t TYPE = 158;
    void Start(uint32_t length)
    {
        longText = length;
        CMF_UnRegisteDebugInfo(TYPE);
        const CFG_DEBUG_TYPE_REG_ROW row{.uiType = TYPE, .uiMaxNum = 1, .pfnFormat = ShowLong};
        ASSERT_EQ(CMF_RegisteDebugInfo(&row), 0u);
    }
    uint32_t Show(User &user, std::string &text, uint32_t type = TYPE)
    {
        std::vector<std::string> records;
        const uint32_t result =
            Wait(user.Session().Query(records, CFG_CMF_INFO_CLASS, {Is(7, type), Is(16, 5u), Is(17, 6u)}));
        text.clear();
        for (const std::string &record : records) {
            CFG_CMF_INFO_REC rec{};
            memcpy(&rec, record.data(), std::min(record.size(), sizeof rec));
            text += std::string(rec.szHeading) + rec.szBody + rec.szClosing;
        }
        pages = records.size();
        return result;
    }
};

TEST_F(InformationQuery, ShortTextsComeAtOnceAndLongOnesInPieces)
{
    User user(*this), other(*this);
    std::string text;
    for (uint32_t length : {100, 100000}) {
        Start(length);
        ASSERT_EQ(Show(user, text), 0u);
        EXPECT_THAT(text, StartsWith("head 5 6\r\n00000000\r\n00000010\r\n"));
        EXPECT_THAT(text, EndsWith("\r\nend"));
        EXPECT_EQ(text.size(), 10u + length + 3);
        EXPECT_EQ(pages, length == 100 ? 1u : 6u);
        EXPECT_EQ(Local()->stDebug.stCmfInfo.pstCtx, nullptr);
    }
    EXPECT_EQ(Show(user, text, 160), 0u);
    EXPECT_EQ(pages, 0u);
    EXPECT_EQ(Show(user, text, 21), 0u);
    EXPECT_THAT(text, HasSubstr("The local information form cfg"));
}

TEST_F(InformationQuery, OneSessionReadsAtATimeAndNotForEver)
{
    User user(*this), other(*this);
    Start(100000);
    const auto begun = Ask(Agent().Ask(user.Session().QueryRequest(900, CFG_CMF_INFO_CLASS, {Is(7, TYPE)}, "")));
    EXPECT_EQ(begun.result, PLT_QUERY_MORE);
    ASSERT_NE(Local()->stDebug.stCmfInfo.pstCtx, nullptr);
    const std::string file = Real(Local()->stDebug.stCmfInfo.pstCtx->szFile);
    EXPECT_TRUE(std::filesystem::exists(file));
    std::string text;
    EXPECT_EQ(Show(other, text), CFG_ERR_SYSTEM_BUSY);
    Run([] { return false; }, CFG_CMF_INFO_IDLE_MS + 1000);
    EXPECT_EQ(Local()->stDebug.stCmfInfo.pstCtx, nullptr);
    EXPECT_FALSE(std::filesystem::exists(std::filesystem::path(file).parent_path()));
    EXPECT_EQ(Show(other, text), 0u);
}

// ---- Configuration points

TEST_F(DebugQuery, PointsTellWhatACommitChanged)
{
    User user(*this);
    ASSERT_EQ(user.Edit("port first"), 0u);
    ASSERT_EQ(user.Commit(), 0u); // a board's first commit is saved at once, and its point goes
    for (int n = 0; n < 10; ++n)
        ASSERT_EQ(user.Edit("port new" + std::to_string(n)), 0u);
    ASSERT_EQ(user.Edit("port port1 mtu 1400"), 0u);
    ASSERT_EQ(user.Commit(), 0u);
    const uint32_t point = CMF_DBDiff_GetLastPoint(0, Local());
    ASSERT_NE(point, 0u);
    std::vector<std::string> records;
    ASSERT_EQ(Wait(user.Session().Query(records, CFG_CLASS_POINT_INFO, {Is(5, point)})), 0u);
    std::map<uint32_t, int> kinds;
    for (const std::string &record : records) {
        CFG_POINT_INFO_ROW row;
        ASSERT_EQ(record.size(), sizeof row);
        memcpy(&row, record.data(), sizeof row);
        kinds[row.uiKind] += row.uiValue == 0x07F01F01;
        EXPECT_GT(row.uiLen, 128u);
    }
    EXPECT_EQ(kinds[0], 10);
    EXPECT_EQ(kinds[1], 2) << "before and after";
    EXPECT_EQ(Wait(user.Session().Query(records, CFG_CLASS_POINT_INFO, {Is(5, point + 5)})), 0x8015C3u);
    EXPECT_EQ(Wait(user.Session().Query(records, CFG_CLASS_POINT_INFO, {Is(1, 0u)})), CFG_ERR_MSG_CONTEXT_NOT_EXSIT);
}

// ---- Answers of applications

class RelayedAnswer : public ComponentTest
{
protected:
    static constexpr uint16_t SESSION = 40;
    void SetUp() override
    {
        ComponentTest::SetUp();
        tool.emplace();
        AddSession(SESSION);
    }
    // The tool's request waits; a condition of kind 7 asks for a text.
    void Ask(uint8_t condition)
    {
        std::vector<uint8_t> blocks(224 - 40 + 12);
        blocks[0] = 3;
        blocks[2] = static_cast<uint8_t>(blocks.size() - 4);
        blocks[217 - 40] = 1;
        blocks[224 - 40] = condition;
        blocks[224 - 40 + 6] = 4;
        Msg msg(tool->Make(CFG_CFGI_QUERY_DATA, SESSION, 0, blocks, 1));
        CFG_CommMsgSendIdSet(msg.get(), tool->id);
        CFG_CommMsgRecvIdSet(msg.get(), CID);
        CFG_WAIT_MSG_BUF *context = nullptr;
        ASSERT_EQ(CFG_Insert2Queue(msg.get(), pstLocal, pstDomain->WaitQID, 60000, &context), 0u);
    }
    uint32_t Answer(uint8_t phase, uint32_t result, const std::string &data = "", bool isText = false)
    {
        DMS_MSG *answer = nullptr, *none = nullptr;
        CMF_CreateInitMsg(3, 0x80CF0001, &answer);
        Msg owner(answer);
        answer->uiTransNoBe = __builtin_bswap32(tool->transNo);
        CMF_SetSessionID(answer, SESSION);
        CMF_SetTransType(answer, phase);
        CMF_AddQueryRec(answer, result);
        if (isText) {
            const uint32_t begin = 72;
            DMS_MsgLenSet(answer, static_cast<uint32_t>(begin + data.size()));
            const auto length = static_cast<uint16_t>(data.size());
            memcpy(reinterpret_cast<char *>(answer) + 70, &length, sizeof length);
            memcpy(reinterpret_cast<char *>(answer) + begin, data.data(), data.size());
        } else if (!data.empty()) {
            CMF_AddRec(answer, data.data(), static_cast<uint32_t>(data.size()), 1);
        }
        const uint32_t ret = CFG_DBG_MsgQueryAppdbRspProc(answer, pstLocal, &none);
        PLT_RunUntilIdle(5000);
        return ret;
    }
    size_t Waiting() const { return pstLocal->pstWaitQueue[pstDomain->WaitQID].stMsgList.uiCount; }
    std::optional<TestAgent> tool;
};

TEST_F(RelayedAnswer, RecordsReachTheToolPartByPart)
{
    Ask(1);
    for (uint8_t phase : {2, 2, 3}) {
        ASSERT_EQ(Waiting(), 1u);
        ASSERT_EQ(Answer(phase, 0, "a record"), 0u);
        const TestAgent::Answer &answer = tool->answers.back();
        EXPECT_EQ(answer.Phase(), phase);
        EXPECT_EQ(answer.Head().ucMsgType, phase == 2 ? 0 : CFG_CFGI_QUERY_DATA);
        EXPECT_EQ(answer.Head().usBlockNum, 2u);
        EXPECT_EQ(answer.At<uint16_t>(52), 8u);
        EXPECT_EQ(answer.At<uint16_t>(52 + 16), 8u);
        EXPECT_EQ(answer.At<uint16_t>(52 + 18), 1u);
        EXPECT_EQ(std::string(answer.body.end() - 8, answer.body.end()), "a record");
    }
    EXPECT_EQ(tool->answers.size(), 3u);
    EXPECT_EQ(Waiting(), 0u);
    EXPECT_EQ(Answer(3, 0, "a record"), CFG_ERR_MSG_CONTEXT_NOT_EXSIT);
    EXPECT_EQ(tool->answers.size(), 3u);
}

TEST_F(RelayedAnswer, FailuresAreToldInWords)
{
    const struct {
        uint32_t appResult, result, infoCode;
    } CASES[] = {{PLT_ERR_NOT_FOUND, 0, 508}, {PLT_DB_NO_TABLE, 0, 430}, {0x202A0066, 0x202A0066, 2865}};
    for (const auto &[appResult, result, infoCode] : CASES) {
        Ask(1);
        ASSERT_EQ(Answer(3, appResult), 0u);
        EXPECT_EQ(tool->answers.back().Result(), result);
        EXPECT_EQ(tool->answers.back().InfoCode(), infoCode);
        EXPECT_EQ(Waiting(), 0u);
    }
}

TEST_F(RelayedAnswer, TextsHaveALimit)
{
    Ask(7);
    ASSERT_EQ(Answer(3, 0, std::string("some text!"), true), 0u);
    const TestAgent::Answer &answer = tool->answers.back();
    ASSERT_EQ(answer.body.size(), 40u + 28 + 10);
    EXPECT_STREQ(reinterpret_cast<const char *>(&answer.body[68]), "some text") << "its last character makes room";
    EXPECT_EQ(answer.At<uint16_t>(66), 10u);
    Ask(7);
    EXPECT_EQ(Answer(3, 0, std::string(5121, 'x'), true), CFG_ERR_COMPMSG_INVALID);
    EXPECT_EQ(tool->answers.size(), 1u);
    EXPECT_EQ(Waiting(), 0u);
}

// ---- Black boxes of earlier runs

std::string shown;
uint32_t Collect(uint32_t, void *, const char *format, ...)
{
    char text[1024];
    va_list args;
    va_start(args, format);
    vsnprintf(text, sizeof text, format, args);
    va_end(args);
    shown += text;
    return 0;
}

TEST_F(RelayedAnswer, BoxesOfEarlierRunsAreShownAndDeleted)
{
    uint32_t board = 0;
    QEB_GetEnvValue(PLT_ENV_LOCATION, &board);
    const std::string box = "var/log/SystemBox.log_" + std::to_string(board);
    shown.clear();
    EXPECT_EQ(CFG_DBG_FormatHistorySystemBoxDetail(137, &shown, Collect, nullptr, nullptr), 0u);
    EXPECT_EQ(shown, "");
    Put(box, "mark\nfirst\nlast words");
    CFG_BackHistorySystemBox(pstLocal);
    EXPECT_EQ(CFG_DBG_FormatHistorySystemBoxDetail(137, &shown, Collect, nullptr, nullptr), 0u);
    EXPECT_THAT(shown, HasSubstr("special board: \r\nfirst\nlast words\r\n***"));
    EXPECT_EQ(CFG_DBG_FormatClearHistorySystemBoxDetail(138, &shown, Collect, nullptr, nullptr), 0u);
    EXPECT_FALSE(Exists("var/log/SystemBoxBak.log_" + std::to_string(board) + ".zip"));
}

} // namespace
