// Every row of the tables of actions, queries and updates, reached as on a board: an agent's action
// by way of the ECM, an update by a commit.
#include <fstream>
#include <optional>
#include <set>

#include "board/language/word.h"
#include "debug/log_id.h"
#include "debug/query/point_query.h"
#include "file/inner_transaction.h"
#include "file/startup/startup_file.h"
#include "file/startup/startup_mode.h"
#include "frame/message/application_message.h"
#include "frame/peer/cpu_limit.h"
#include "frame/state/auto_save_settings.h"
#include "frame/state/perf_trace.h"
#include "query/action.h"
#include "query/application/application_file_query.h"
#include "query/display/operation_display.h"
#include "query/display/result_display.h"
#include "query/display/state_query.h"
#include "query/own_class.h"
#include "tests/fixture/board.h"
#include "tests/fixture/result_queue.h"

namespace
{

using board::Session;

template <class Row> std::vector<uint32_t> KeysOf(const Row *row)
{
    std::vector<uint32_t> keys;
    for (; row->pfn; ++row)
        keys.push_back(row->uiKey);
    return keys;
}

class Tables : public BoardScenario
{
protected:
    // Something to show, to label and to delete.
    void Prepare(User &user)
    {
        for (const char *line : {"port port2", "port port3", "port port4"}) {
            ASSERT_EQ(user.Edit(line), 0u);
            ASSERT_EQ(user.Commit(), 0u);
        }
        for (const char *name : {"b.cfg", "a.cfg"})
            ASSERT_EQ(Ask(user.Session().Save(name), 60000).result, 0u);
        ASSERT_EQ(Ask(user.Session().SetStartup("a.cfg"), 60000).result, 0u);
    }
};

// ---- Actions

bool Logged(const char *text)
{
    return PLT_LogCount(0, 0, text) != 0;
}

template <class T> T FirstRow(Tables &board, User &user, uint32_t cid, std::vector<Session::Condition> conditions = {})
{
    std::vector<std::string> records;
    EXPECT_EQ(board.Wait(user.Session().Query(records, cid, conditions)), 0u);
    return records.empty() ? T{} : message::Load<T>(records[0].data());
}

std::string NextStartupFile()
{
    char name[CFG_PATH_LEN] = "";
    CFG_GetNextStartupFile(0, 0, name, g_pstCfgThis);
    return name;
}

struct Action {
    const char *name;
    std::map<std::string, std::string> fields = {};
    // Not so before, and so afterwards. Without it the action has no effect, or a scenario of its own shows that.
    bool (*isDone)(Tables &board, User &user) = nullptr;
    uint32_t result = CFG_OK;
};
// Those that are missing need a lock, a file, a partner's order or a second board, and succeed in the
// scenarios of their subjects. Here their record only has to reach their handler.
const Action ACTIONS[] = {
    {"perftrace", {}, [](Tables &, User &) { return g_pstCfgThis->pstPerfTrace[CFG_PERF_SEND].uiCount < 10; }},
    {"perftrace2", {}, [](Tables &, User &) { return g_pstCfgThis->pstPerfTrace[CFG_PERF_SEND].uiCount < 10; }},
    {"filecontext"},
    {"setstartup", {{"file", "b.cfg"}}, [](Tables &, User &) { return NextStartupFile().ends_with("b.cfg"); }},
    {"resetstartup", {}, [](Tables &, User &) { return !NextStartupFile().ends_with("a.cfg"); }},
    {"undodebugall",
     {{"seconds", "5"}},
     [](Tables &board, User &user) { return FirstRow<uint32_t>(board, user, CFG_CLASS_DEBUG_TIME) == 5; }},
    {"operoptions",
     {{"option", "1"}, {"age", "30"}, {"results", "7"}},
     [](Tables &board, User &user) {
         return FirstRow<CFG_QVCM_GLOBAL_DISP_REC>(board, user, CFG_CLASS_QVCM_GLOBAL).uiMaxResult == 7;
     }},
    {"patchnotice", {{"operation", "1"}}},
    {"saveconfig"},
    {"recycle"},
    {"translate"},
    {"rollback",
     {{"steps", "1"}},
     [](Tables &, User &user) { return user.Display().find("port4") == std::string::npos; }},
    {"deleteckp", {{"number", "1"}}},
    {"labelckp", {{"commit", "2"}, {"label", "good"}}},
    {"labelledckp", {{"label", "mine"}}},
    {"startupenv"},
    {"profile",
     {{"file", "data/qebfile.ini"}, {"section", "mine"}, {"key", "k"}, {"value", "v"}, {"operation", "1"}},
     [](Tables &, User &) {
         char value[8] = "";
         CFG_GetValueFromProfile("data/qebfile.ini", "mine", "k", value, sizeof value);
         return value == std::string("v");
     }},
    {"aborttrial", {}, nullptr, CFG_ERR_TESTRUN_INVALID},
    {"devicerestore"},
    {"limitcpu",
     {{"cpu", "50"}, {"period", "1000"}},
     [](Tables &board, User &user) {
         return FirstRow<CFG_CPULIMIT_CFG>(board, user, CFG_CLASS_CPU_LIMIT, {Session::Equals(3, 0)}).usCpu == 50;
     }},
    {"deletedatabase",
     {},
     [](Tables &, User &) { return PLT_LogCount(PLT_SINK_EVENT, CFG_LOG_DATABASE_DELETED, nullptr) != 0; }},
    {"tracefile", {{"switch", "1"}}, [](Tables &, User &) { return (g_stCmfLogger.ucOutFlag & 2) != 0; }},
    {"flowlog", {{"active", "1"}, {"level", "1"}}},
    {"startinfo",
     {{"kind", "1"}, {"text", "cold"}},
     [](Tables &, User &) {
         char info[68] = "";
         Dep_GetStartInfo(info);
         return info + sizeof(uint32_t) == std::string("cold");
     }},
    {"smoothscene", {{"scene", "3"}}, [](Tables &, User &) { return Logged("Debug trigger a auto smooth check."); }},
    {"eventnotice",
     {{"reason", "171"}, {"value3", "205"}},
     [](Tables &, User &) { return Logged("uiReason=0xAB, uiPara1=0x0, uiPara2=0x0, uiPara3=0xCD"); }},
    {"testscene"},
    {"typepackage", {{"package", "types"}}},
    {"clearalarm", {{"name", "DB_RESTORE_FAIL"}}},
    {"startupmode", {{"mode", "1"}}, [](Tables &, User &) -> bool { return CFG_IsNextStartupCfgMode(g_pstCfgThis); }},
    {"debugmodel"},
    {"lockbyuser",
     {{"seconds", "60"}},
     [](Tables &board, User &) {
         User other(board, true, {.user = "anna"});
         return other.Edit("port of" + std::to_string(other.Id())) != 0;
     }},
    {"filearrived", {{"kind", "5"}, {"path", "/mnt/tmpfs/arrived"}}},
    {"changewindow"},
    {"forbidautosave",
     {{"forbid", "1"}},
     [](Tables &, User &) -> bool { return CFG_GetAutoSaveCB(0, 0, g_pstCfgThis)->bForbid; }},
};

class EveryAction : public Tables, public testing::WithParamInterface<uint32_t>
{
    void BeforeStart() override
    {
        PLT_SysSet("trace", "performance", "1");
        if (GetParam() == CFG_ACTION_TRANSLATE)
            turn.emplace();
    }
    std::optional<ResultQueueTurn> turn;
};

TEST_P(EveryAction, IsAnswered)
{
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(GetParam());
    ASSERT_TRUE(info) << std::hex << GetParam();
    SCOPED_TRACE(info->acName);
    User user(*this);
    Prepare(user);
    const Action *found = std::ranges::find(ACTIONS, std::string_view(info->acName), &Action::name);
    const Action action = found == std::end(ACTIONS) ? Action{} : *found;
    std::vector<uint8_t> record(info->uiRecLen), value;
    for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum))
        if (action.fields.contains(field.acName)) {
            ASSERT_TRUE(board::ValueOf(action.fields.at(field.acName), field, value));
            std::ranges::copy(value, &record[field.uiOffset]);
        }
    EXPECT_FALSE(action.isDone && action.isDone(*this, user));
    const board::Reply reply = Ask(user.Session().Perform(GetParam(), record), 600000);
    if (action.name) {
        EXPECT_EQ(reply.result, action.result);
    }
    EXPECT_THAT(reply.result, testing::Not(testing::AnyOf(CFG_ERR_COMPMSG_UNKNOWN, CFG_ERR_COMPMSG_INVALID,
                                                          CFG_ERR_MSG_PROC_TIME_OUT)));
    EXPECT_FALSE(Logged("GetRecData")) << "the model's record is shorter than the handler's";
    EXPECT_TRUE(!action.isDone || action.isDone(*this, user));
}
INSTANTIATE_TEST_SUITE_P(Tables, EveryAction, testing::ValuesIn(KeysOf(g_astAppCfgiActionTbl)));

// ---- Queries

TEST_F(Tables, EveryQueryIsAnsweredAndCanSucceed)
{
    const auto text = [](uint8_t field, const std::string &value) { return Session::Condition{field, value + '\0'}; };
    const auto number = Session::Equals;
    constexpr uint8_t TYPE_NUMBER = 4;
    // All others succeed without a condition.
    const std::map<uint32_t, std::vector<Session::Condition>> needed = {
        {CFG_CLASS_BUILDRUN_QUERY, {number(7, 0), number(8, 0), text(3, "a.cfg")}},
        {CFG_CLASS_INI_VALUE, {text(1, "data/mine.ini"), text(2, "[mine]"), text(3, "k")}},
        {CFG_CLASS_INI_SECTION, {text(1, "data/mine.ini"), text(2, "[mine]")}},
        {CFG_CLASS_CPU_LIMIT, {number(3, 0)}},
        {CFG_CLASS_USERNAME_LOCK_QRY, {number(1, 0)}},
        {CFG_CLASS_QVCM_RESULT, {number(1, 0)}},
        {CFG_CLASS_QVCM_OPT, {number(1, 0)}},
        {CFG_ACTION_TRANSFILE, {number(1, 0)}},
        {CFG_CLASS_STARTUP_MODE, {{1, number(1, CFG_MODE_QUERY_LAST).value, TYPE_NUMBER}}},
        {CFG_CLASS_SRV_CHECK, {number(1, 1)}},
    };
    // The first needs a configuration point, and has a scenario of its own; class 0 stands for none.
    const std::set<uint32_t> onlyAnswered = {CFG_CLASS_POINT_INFO, 0};
    User user(*this);
    Prepare(user);
    std::ofstream(Real("data/mine.ini")) << "[mine]\nk=v\n";
    for (uint32_t cid : KeysOf(g_astAppCfgiQueryTbl)) {
        SCOPED_TRACE(testing::Message() << std::hex << cid);
        auto ask = [&](const std::vector<Session::Condition> &conditions) {
            std::vector<std::string> records;
            return Wait(user.Session().Query(records, cid, conditions), 10000);
        };
        const uint32_t bare = ask({});
        ask({number(99, 7)});
        if (needed.contains(cid)) {
            EXPECT_NE(bare, 0u);
        }
        if (!onlyAnswered.contains(cid)) {
            EXPECT_EQ(needed.contains(cid) ? ask(needed.at(cid)) : bare, 0u);
        }
    }
}

// ---- Updates

TEST_F(Tables, EveryUpdateIsReachedByACommit)
{
    std::set<uint32_t> views;
    for (const MIM_CLASS_INFO *info : board::Classes())
        views.insert(PLT_ModelViewOf(info->uiCid));
    for (uint32_t cid : KeysOf(g_astCfgDamDataProcTbl))
        EXPECT_TRUE(views.contains(cid)) << std::hex << cid;

    User user(*this);
    for (const char *line : {"autosave 0 interval 60 cyclic 1",
                             "cfgstart 0 idle 100",
                             "sysname 0 name lab",
                             "extpolicy 0 w1 1",
                             "systemlock 0 reason 1",
                             "saveserver 1 0 address 127.0.0.1 transfer 1 user anna password secret port 1",
                             "timerange work instance 7 state 2 vs 0",
                             "timerangeabs 7 2024-05-01T09:00:00 2024-05-01T10:01:00 vs 0",
                             "savecycle 0 hour 3",
                             "deployment 7 type 1",
                             "deployinst 7 location 1",
                             "deploygroup 7 group 1",
                             "deploypeer 7 peer 1",
                             "localbackup 0 interval 60",
                             "autocheckpoint 0 hour 3",
                             "datacheck 2 switch 1 hour 3",
                             "cpulimit 1 cli 1",
                             "userlock 0 locked 0",
                             "ecmrule 1 1 cid 1",
                             "ecmruleex 1 1 cid 1",
                             "padsswitch 0 switch 0",
                             "padsappswitch 1 switch 1",
                             "ckpswitch 0 switch 1",
                             "memoryload 0 threshold 70"}) {
        EXPECT_EQ(user.Edit(line), 0u) << line;
        EXPECT_EQ(user.Commit(), 0u) << line;
        user.Discard();
        // What can be set can also be taken back, or it would hold up all that was committed with it.
        const std::string before = Running();
        EXPECT_EQ(Ask(user.Session().Rollback({.commits = 1}), 600000).result, 0u) << line;
        EXPECT_NE(Running(), before) << line;
        EXPECT_EQ(Ask(user.Session().Rollback({.commits = 1}), 600000).result, 0u) << line;
        EXPECT_EQ(Running(), before) << line;
    }
    EXPECT_EQ(user.Edit("extpolicy 5 w1 2"), 0u);
    EXPECT_NE(user.Commit(), 0u) << "it would take the place of the only one";
    user.Discard();
    // Those that have no scenario of their own; the virtual systems' two need another product.
    for (const bool isRestarted : {false, true}) {
        if (isRestarted)
            Restart();
        EXPECT_EQ(CFG_GetRealVrCtrlCB(0, 0, Local())->stCfgLock.usUserLockTimeCount, 100) << isRestarted;
        EXPECT_EQ(+Local()->stPolicy.usDelStartupMinutes, 1) << isRestarted;
        uint32_t unsupported = 0, process = 0, slot = 0;
        Dep_GetLuaAgingPolicy(&unsupported, &process, &slot);
        EXPECT_EQ(std::pair(process, slot), std::pair(70u, 70u)) << isRestarted;
    }
}

} // namespace
