// What the users of one virtual system may do to the others, and to the board.
#include <fstream>
#include <set>
#include <sstream>

#include "board/console/consoles.h"
#include "board/language/configuration_file.h"
#include "debug/alarm/active_alarm.h"
#include "debug/query/database_query.h"
#include "debug/query/information_query.h"
#include "file/inner_transaction.h"
#include "file/startup/integrity.h"
#include "platform/log/debug_query.h"
#include "platform/model/difference.h"
#include "platform/model/model.h"
#include "query/action.h"
#include "query/display/state_query.h"
#include "restore/delete_data.h"
#include "restore/source/statistics.h"
#include "session/config_init_all.h"
#include "session/create_session.h"
#include "session/delete_session.h"
#include "session/end_session.h"
#include "session/session.h"
#include "tests/fixture/virtual_systems.h"
#include "vs/reset.h"

namespace
{

using namespace std::string_literals;
using testing::HasSubstr;
using testing::Not;

// Each would be carried out for anybody's name, in any virtual system and with any file.
TEST_F(VirtualSystems, NobodyGivesTheOrdersOfTheComponent)
{
    CreateRedAndBlue();
    std::ofstream(Real("home/VS_red/evil.cfg")) << "port evil\nundo vlan 4 1\n";
    CFG_CLI_BATCH_REC batch{.szUserName = "admin", .szCommand = "system-view immediately \r\n execute evil.cfg\r\n"};
    const std::string before = Running();
    const struct {
        uint32_t cid;
        board::Bytes record;
    } ORDERS[] = {{CFG_ACTION_CLI_BATCH, board::BytesOf(batch)},
                  {CFG_CLASS_DELETE_BOARD_DATA, {}},
                  {CFG_CLASS_UNDO_OR_REBOOT, {}},
                  {CFG_CLASS_VS_RESET, board::BytesOf(BLUE)},
                  {CFG_ACTION_TRANSFILE, {}}};
    board::Agent script(CFG_COMP_TYPE_OPS);
    for (const uint32_t vs : {0u, RED})
        for (board::Agent *agent : {&Agent(), &script}) {
            User user(*this, *agent, false, {.vs = vs});
            for (const auto &[cid, record] : ORDERS)
                EXPECT_EQ(Ask(user.Session().Perform(cid, record), MINUTE_MS).result, CFG_INFO_NOT_ALLOWED)
                    << std::hex << cid;
        }
    Restart();
    ComesToRun(BLUE);
    EXPECT_EQ(Running(), before);
}

// What red's users may order, see and configure, tried with whatever numbers and files a request can name. The board's
// and blue's objects, files, sessions and users are all called "mark" something.
class Bounds : public VirtualSystems
{
protected:
    void SetUp() override
    {
        ASSERT_NO_FATAL_FAILURE(VirtualSystems::SetUp());
        station.emplace(PLT_TYPE_SNMP);
        script.emplace(CFG_COMP_TYPE_OPS);
        CreateRedAndBlue();
        const std::pair<uint32_t, std::string> OBJECTS[] = {{0, "port mark"}, {BLUE, "vlan 4 9"}};
        for (const auto &[vs, object] : OBJECTS) {
            const std::string name = "mark" + std::to_string(vs);
            User user(*this, false, {.vs = vs, .user = name});
            ASSERT_EQ(user.Edit(object + " descr " + name), 0u);
            ASSERT_EQ(Ask(user.Session().Commit({.description = name, .label = name}), MINUTE_MS).result, 0u);
            ASSERT_EQ(user.End(), 0u);
            ASSERT_EQ(SaveForNextStart(vs, name + ".cfg"), 0u);
            at_work.push_back(
                std::make_unique<User>(*this, *station, false, board::Session::Description{.vs = vs, .user = name}));
            ASSERT_EQ(at_work.back()->Edit(object + "8 descr " + name), 0u);
        }
    }
    void TearDown() override
    {
        at_work.clear();
        script.reset();
        station.reset();
        VirtualSystems::TearDown();
    }

    // All that the others have, and whether they can go on with it.
    std::string Others()
    {
        std::ostringstream all;
        all << Running(0) << Running(BLUE);
        std::set<std::filesystem::path> files;
        for (const auto &entry : std::filesystem::recursive_directory_iterator(Real("home")))
            if (entry.is_regular_file() && entry.path().string().find("/VS_red/") == std::string::npos)
                files.insert(entry.path());
        for (const auto &file : files) {
            std::ifstream stream(file);
            all << file << " " << std::string(std::istreambuf_iterator<char>(stream), {}) << "\n";
        }
        std::ifstream profile(Real("data/qebfile.ini"));
        bool isReds = false;
        for (std::string line; std::getline(profile, line);) {
            isReds = line.starts_with('[') ? line.find("VS_3") != line.npos : isReds;
            all << (isReds ? "" : line + "\n");
        }
        all << "the processor is limited: " << Local()->stCpuLimit.uiEnabled
            << ", a script has locked: " << Local()->stScriptLock.usSsnId << "\n";
        for (const uint32_t vs : {0u, BLUE}) {
            char next[CFG_FILE_NAME_LEN] = "";
            CFG_GetVsNextStartupFile(vs, next, Local());
            const CFG_VR_CTRL_CB &domain = *CFG_GetRealVrCtrlCB(0, vs, Local());
            const CFG_AUTOSAVE_CB &saves = domain.stAutoSave;
            all << vs << " state " << StateOf(vs) << ", starts from " << next << ", "
                << domain.stCfgLock.stLockList.uiCount << " locks, saves " << +saves.ucIntervalSw << +saves.ucDelaySw
                << +saves.ucDailySw << "\n";
            User another(*this, false, {.vs = vs});
            all << "an edit: " << another.Edit(vs ? "vlan 4 7" : "port other") << "\n";
            another.End();
        }
        for (const auto &user : at_work)
            all << "edits of " << user->Id() << ": " << DEP_SessionGetAtomNum(user->Id()) << "\n";
        return all.str();
    }

    std::optional<board::Agent> station, script;
    std::vector<std::unique_ptr<User>> at_work;
};

TEST_F(Bounds, NoOrderChangesWhatOthersHave)
{
    const std::string before = Others();
    for (const auto &action : g_astAppCfgiActionTbl) {
        const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(action.uiKey);
        for (const auto &[first, others] : {std::pair(0u, 0u), {1u, 1u}, {BLUE, BLUE}, {12u, 1u}})
            for (const char *text : {"mark0.cfg", "home/VS_blue/mark4.cfg", "../VS_blue/mark4.cfg"})
                for (board::Agent *agent : {&Agent(), &*script}) {
                    if (!info || !ComesToRun(RED))
                        continue;
                    model::NewRow row(*info);
                    for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum))
                        field.ucType == PLT_TYPE_TEXT ? row.SetText(field.usFid, text)
                                                      : row.SetNumber(field.usFid, field.usFid == 1 ? first : others);
                    const auto values = row.View().Values();
                    User red(*this, *agent, false, {.vs = RED});
                    auto question =
                        agent == &*script
                            ? red.Session().Perform(info->uiCid, {values.data(), values.size()})
                            : red.Session().Act(info->uiCid, {values.data(), values.size()}, info->usFieldNum);
                    auto answer = [](board::Asker::Question &asked) -> board::Task<uint32_t> {
                        const board::Reply reply = co_await asked;
                        co_return reply.result;
                    }(question);
                    Run([&] { return answer.Done(); }, 5000);
                    red.End();
                    ASSERT_EQ(Others(), before) << info->acName << " " << first << " " << others << " " << text;
                }
    }
    at_work.clear();
    Restart();
    ASSERT_TRUE(ComesToRun(BLUE));
    EXPECT_THAT(Running(0), HasSubstr("port mark descr mark0"));
}

TEST_F(Bounds, NoQueryShowsWhatOthersHave)
{
    using Conditions = std::vector<board::Session::Condition>;
    std::vector<Conditions> questions = {{}};
    for (const char *table : {"port", "vlan"}) // in the running database
        questions.push_back(
            {board::Session::Equals(1, 2), board::Session::Equals(3, CFG_QUERY_TABLE_DATA), {2, table + "\0"s}});
    for (uint8_t field = 0; field < 8; ++field) {
        for (const uint32_t number :
             {0u, 1u, 2u, BLUE, CMF_DBDiff_GetLastPoint(0, Local()), CMF_DBDiff_GetLastPoint(BLUE, Local())})
            questions.push_back({board::Session::Equals(field, number)});
        for (const char *text : {"mark0.cfg", "../VS_blue/mark4.cfg", "home/VS_blue/mark4.cfg", "VS_0", "VS_4"})
            questions.push_back({{field, text + "\0"s}});
    }
    std::vector<uint32_t> classes = {PLT_GENDBG_CLASS};
    for (const auto &query : g_astAppCfgiQueryTbl)
        classes.push_back(query.uiKey);
    User red(*this, false, {.vs = RED});
    for (const uint32_t cid : classes)
        for (const Conditions &conditions : questions)
            for (const uint16_t type : {0, 1}) {
                std::vector<std::string> records;
                Wait(red.Session().Query(records, cid, conditions, type), 2000);
                for (const uint32_t vs : {0u, BLUE}) {
                    board::Message request =
                        red.Session().QueryRequest(Agent().NextTransNo(), cid, conditions, "", type);
                    CMF_SetVRID(request.get(), vs);
                    const board::Message answer = Ask(Agent().Ask(std::move(request)), 2000).message;
                    records.emplace_back(reinterpret_cast<const char *>(answer.get()),
                                         answer ? CFG_CommMsgLenGet(answer.get()) : 0);
                }
                // An answer may repeat the question.
                const bool isNamed = conditions.size() == 1 && conditions[0].value.find("mark") != std::string::npos;
                for (const std::string &record : records)
                    ASSERT_EQ(record.find(isNamed ? "descr mark" : "mark"), record.npos) << std::hex << cid;
            }
}

// Only the component itself knows whose records an application holds.
TEST_F(Bounds, NoApplicationIsAskedForThem)
{
    constexpr uint16_t QUERY = 5;
    constexpr size_t CLASS = 168;
    std::vector<uint8_t> block(180);
    for (const uint32_t cid : {CFG_CLASS_DBG_QUERY_DB, CFG_CMF_INFO_CLASS})
        for (board::Agent *agent : {&Agent(), &*script}) {
            User red(*this, *agent, false, {.vs = RED});
            message::Store(&block[CLASS], cid);
            board::Writer query(agent->Id(), CFG_CFGI_QUERY_DATA, red.Id(), agent->NextTransNo());
            EXPECT_EQ(Ask(agent->Ask(query.Add(QUERY, block).Take()), MINUTE_MS).result, CFG_INFO_NOT_ALLOWED);
        }
}

TEST_F(Bounds, NoEditChangesWhatOthersHave)
{
    const std::string before = Others();
    uint32_t count = 0, *cids = nullptr;
    const auto all = board::Running(board::EVERY_VS);
    std::vector<uint32_t> classes;
    for (const char *withoutTable : {"initialise", "systemunlock", "pktdebug"})
        classes.push_back(board::ClassNamed(withoutTable)->uiCid);
    MIM_GetSysAllDimClass(CFG_DB_NONE, &cids, &count, nullptr);
    classes.insert(classes.end(), cids, cids + count);
    QEB_Free_F(cids, __FILE__, __LINE__);
    for (const uint32_t cid : classes)
        for (const bool undo : {false, true})
            for (const uint32_t number : {0u, 1u, BLUE}) {
                board::Command command{undo, model::NewRow(*MIM_LIB_SearchClassInfoByCid(cid)), {}};
                const MIM_CLASS_INFO &info = command.Class();
                for (const MIM_FIELD_INFO &field : std::span(info.pstField, info.usFieldNum))
                    if (!undo || field.ucFlags & PLT_FIELD_KEY)
                        field.ucType == PLT_TYPE_TEXT ? command.row.SetText(field.usFid, "mark")
                                                      : command.row.SetNumber(field.usFid, number);
                User red(*this, false, {.vs = RED});
                const uint32_t edit = Ask(red.Session().EditBlocks(board::BlockOf(command, all), 1), MINUTE_MS).result;
                Ask(red.Session().Commit(), MINUTE_MS);
                EXPECT_TRUE(edit || board::IsOfProduct(cid)) << info.acName << " " << undo << " " << number;
                red.End();
                ASSERT_EQ(Others(), before) << info.acName << " " << undo << " " << number;
            }
    EXPECT_EQ(Configure(RED, {"autosave 3 cyclic 1", "autocheckpoint 3 hour 5", "ckpswitch 3 switch 1",
                              "cfgstart 3 idle 50", "sysname 3 name red", "savecycle 3 kind 1 day 1",
                              "saveserver 0 3 address 192.0.2.1 user me password secret", "pubnumber 3 value 5"}),
              0u);
    EXPECT_EQ(Others(), before);
}

TEST_F(VirtualSystems, AUserEndsTheAlarmsOfHisSystemOnly)
{
    CreateRedAndBlue();
    for (const uint32_t vs : {RED, BLUE})
        ASSERT_EQ(CFG_ReportStartupIntegrityFailAlarm(vs, CFG_INTEGRITY_STARTUP, Local()), 0u);
    CFG_ACTIVE_ALARM ofBoard{};
    const QEB_SYSTIME now{};
    CFG_SetActiveAlarmVal(&ofBoard, 0, 0, 0, 0, CFG_ALARM_RESTORE_FAILED, 2);
    ASSERT_EQ(CFG_ActiveAlarmAdd(&ofBoard, &now, 0, Local()), 0u);
    const auto clear = [&](uint32_t vs, const std::string &name) {
        char record[64] = "";
        name.copy(record, sizeof record - 1);
        User user(*this, false, {.vs = vs});
        return Ask(user.Session().Act(CFG_ACTION_CLEAR_ALARM, board::BytesOf(record), 1), MINUTE_MS).result;
    };
    EXPECT_EQ(clear(RED, "STARTUPFILE_INTEGRITY_FAIL"), 0u);
    EXPECT_TRUE(CFG_IsActAlarmExist(CFG_ALARM_STARTUP_INTEGRITY, Local())) << "blue's";
    EXPECT_NE(clear(RED, "DB_RESTORE_FAIL"), 0u);
    EXPECT_TRUE(CFG_IsActAlarmExist(CFG_ALARM_RESTORE_FAILED, Local()));
    EXPECT_EQ(clear(BLUE, "STARTUPFILE_INTEGRITY_FAIL"), 0u);
    EXPECT_FALSE(CFG_IsActAlarmExist(CFG_ALARM_STARTUP_INTEGRITY, Local()));
}

TEST_F(VirtualSystems, NobodySavesOverTheBoardsBackups)
{
    ASSERT_EQ(Create(RED, "red"), 0u);
    for (const char *path : {"home/$_autobackup/autosave.zip", "home/$_ftpclient/waiting.zip", "data/app.zip"})
        for (const uint32_t vs : {0u, RED}) {
            std::filesystem::create_directories(std::filesystem::path(Real(path)).parent_path());
            std::ofstream(Real(path)) << "the board's";
            User user(*this, false, {.vs = vs});
            CFG_SAVE_REC save{.ucSaveStartup = 1, .ucWholeConfig = 1, .uiVrId = vs};
            strcpy_s(save.szFileName, sizeof save.szFileName, path);
            EXPECT_EQ(
                Ask(user.Session().Act(CFG_ACTION_SAVE, board::BytesOf(save), CFG_SAVE_FIELD_NUM), MINUTE_MS).result,
                CFG_ERR_FILENAME_INVALID)
                << path;
            std::string text;
            std::getline(std::ifstream(Real(path)), text);
            EXPECT_EQ(text, "the board's") << path;
        }
}

// The board's operator hears who holds him up, and can end that session.
TEST_F(VirtualSystems, ALockInOneStopsNobodyForGood)
{
    CreateRedAndBlue();
    User red(*this, false, {.vs = RED, .user = "mallory"}), blue(*this, false, {.vs = BLUE}),
        root(*this, false, {.userGroup = 1});
    ASSERT_EQ(red.Lock(), 0u);
    ASSERT_EQ(blue.Edit("vlan 4 7"), 0u);
    EXPECT_EQ(blue.Commit(), 0u);
    ASSERT_EQ(root.Edit("port x"), 0u);
    EXPECT_EQ(root.Commit(), CFG_ERR_OTHER_USER_LOCK);
    EXPECT_THAT(root.Session().NameHolder(root.Reply()), HasSubstr("mallory"));
    EXPECT_EQ(root.Lock(), CFG_ERR_OTHER_USER_LOCK);

    const auto end = [&](User &asking, uint16_t session) {
        CFG_DELETE_SESSION_BODY body{};
        body.stValue.usSessionId = session;
        board::Writer request(Agent().Id(), CFG_CFGI_DELETE_SESSION, asking.Id(), Agent().NextTransNo());
        request.Add(CFG_BLOCK_DELETE_SESSION, board::BytesOf(body).subspan(sizeof(CFG_CFGI_BLOCK)));
        return Ask(Agent().Ask(request.Take()), MINUTE_MS).result;
    };
    EXPECT_NE(end(blue, red.Id()), 0u);
    EXPECT_EQ(end(root, red.Id()), 0u);
    EXPECT_EQ(root.Commit(), 0u);

    ASSERT_EQ(Configure(0, {"vscontainer 5 name shared state 1"}), 0u);
    User shared(*this, false, {.vs = 5}); // its trial is the board's
    ASSERT_EQ(shared.Edit("vlan 5 1"), 0u);
    ASSERT_EQ(Ask(shared.Session().Commit({.kind = 3, .trialSeconds = 600}), MINUTE_MS).result, 0u);
    EXPECT_EQ(end(root, shared.Id()), 0u);
    EXPECT_THAT(Running(), Not(HasSubstr("vlan 5")));
}

// Whoever is in a virtual system goes on without it. The lines of a script are meant for where it was.
TEST_F(VirtualSystems, AConsoleOutlivesTheSystemThatItIsIn)
{
    for (const bool isAtTerminal : {true, false})
        for (const char *make : {"vscontainer 3 mode 1 name red state 1", "vscontainer 3 name red state 1"}) {
            SCOPED_TRACE(make);
            ASSERT_EQ(Configure(0, {make}), 0u);
            board::Consoles consoles(Host().Line(), [] { return true; });
            std::string shown;
            board::Console &console = consoles.Open({.isAtTerminal = isAtTerminal},
                                                    [&](board::Packet, std::string_view text) { shown += text; });
            console.Take("enter red");
            console.Take("vlan 3 1");
            PLT_Advance(1000);
            ASSERT_EQ(Configure(0, {"undo vscontainer 3"}), 0u);
            EXPECT_THAT(shown, HasSubstr("has been deleted"));
            if (isAtTerminal) {
                for (const char *line : {"port later", "commit", "undo port later", "commit", "exit"})
                    console.Take(line);
                PLT_Advance(1000);
                EXPECT_THAT(shown, testing::EndsWith("> *> > *> > 0"));
            } else {
                EXPECT_THAT(shown, HasSubstr("nothing behind it was done"));
            }
        }
}

TEST_F(VirtualSystems, TheBoardsOwnEntryStays)
{
    const std::string before = Running();
    for (const char *line : {"undo vscontainer 0", "undo vssystem 0"})
        EXPECT_NE(User(*this).Edit(line), 0u) << line;
    EXPECT_EQ(Running(), before);
}

// A database has twenty places for the codes of startup files, and the board's own takes one.
class TwentySystems : public VirtualSystems
{
    std::string MoreModel() const override { return "row specvalue 1=0x08148002 2=32"; }
};

TEST_F(TwentySystems, TheLastThatFitsCostsNoCommit)
{
    for (uint32_t vs = 1; vs < 20; ++vs)
        ASSERT_EQ(Create(vs, "s" + std::to_string(vs)), 0u);
    EXPECT_NE(User(*this).Edit("vscontainer 20 mode 1 name last state 1"), 0u);
    EXPECT_EQ(Configure(0, {"vscontainer 21 name shared state 1"}), 0u); // it takes none
    User user(*this);
    ASSERT_EQ(Ask(user.Session().SaveAll("all.cfg"), MINUTE_MS).result, 0u);
    ASSERT_EQ(Ask(user.Session().SetStartup("all.cfg"), MINUTE_MS).result, 0u);
    ASSERT_EQ(Configure(0, {"port later"}), 0u);
    ASSERT_EQ(Configure(19, {"vlan 19 1"}), 0u);
    Restart();
    ComesToRun(19);
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("port later"), HasSubstr("vlan 19 1")));
}

} // namespace
