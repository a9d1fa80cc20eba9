// What the users of one virtual system may do to the others, and to the board.
#include <fstream>

#include "board/console/consoles.h"
#include "board/language/configuration_file.h"
#include "file/inner_transaction.h"
#include "platform/model/model.h"
#include "query/action.h"
#include "restore/delete_data.h"
#include "session/config_init_all.h"
#include "session/create_session.h"
#include "session/delete_session.h"
#include "session/end_session.h"
#include "tests/fixture/virtual_systems.h"
#include "vs/reset.h"

namespace
{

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
    for (const uint32_t vs : {0u, RED}) {
        User user(*this, false, {.vs = vs});
        for (const auto &[cid, record] : ORDERS)
            EXPECT_EQ(Ask(user.Session().Perform(cid, record), MINUTE_MS).result, CFG_INFO_NOT_ALLOWED)
                << std::hex << cid;
    }
    Restart();
    ComesToRun(BLUE);
    EXPECT_EQ(Running(), before);
}

// Whatever numbers and files of others the record of an action names.
TEST_F(VirtualSystems, NoActionReachesBeyondTheOwnSystem)
{
    SaveAll("root.cfg");
    ASSERT_EQ(Configure(0, {"port unsaved"}), 0u);
    ASSERT_EQ(Configure(BLUE, {"vlan 4 9"}), 0u);
    const auto others = [&] {
        std::string all = Running(0) + Running(BLUE) + std::to_string(StateOf(BLUE));
        for (const char *file : {"home/root.cfg", "home/VS_blue/blue.cfg"}) {
            std::string text;
            board::ReadTextFile(file, text);
            all += text;
        }
        for (const uint32_t vs : {0u, BLUE}) {
            char next[CFG_FILE_NAME_LEN] = "";
            CFG_GetVsNextStartupFile(vs, next, Local());
            all += next;
        }
        return all;
    };
    const std::string before = others();
    for (const auto &action : g_astAppCfgiActionTbl) {
        const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(action.uiKey);
        for (const uint32_t number : {0u, BLUE})
            for (const char *text : {"root.cfg", "home/VS_blue/blue.cfg", "../VS_blue/blue.cfg"}) {
                if (!info || !ComesToRun(RED))
                    continue;
                model::NewRow row(*info);
                for (const MIM_FIELD_INFO &field : std::span(info->pstField, info->usFieldNum))
                    field.ucType == PLT_TYPE_TEXT ? row.SetText(field.usFid, text) : row.SetNumber(field.usFid, number);
                const auto values = row.View().Values();
                User red(*this, false, {.vs = RED});
                auto question = red.Session().Act(info->uiCid, {values.data(), values.size()}, info->usFieldNum);
                auto answer = [](board::Asker::Question &asked) -> board::Task<uint32_t> {
                    const board::Reply reply = co_await asked;
                    co_return reply.result;
                }(question);
                Run([&] { return answer.Done(); }, 5000);
                red.End();
                ASSERT_EQ(others(), before) << info->acName << " " << number << " " << text;
            }
    }
    Restart();
    ASSERT_TRUE(ComesToRun(BLUE));
    EXPECT_EQ(others(), before);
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
    EXPECT_THAT(Wait(root.Session().NameHolder(root.Reply())), HasSubstr("mallory"));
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
