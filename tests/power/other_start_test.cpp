// The rarer ways to save and to start.
#include <utility>

#include "file/configuration_file.h"
#include "file/startup/restore_startup.h"
#include "platform/system/archive.h"
#include "platform/system/protected_file.h"
#include "restore/database/adaptation_file.h"
#include "restore/source/chain.h"
#include "restore/source/default_configuration.h"
#include "saved_board.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
namespace fs = std::filesystem;

namespace
{

// Gives a saved board an unusual file, flag or kind of save, starts it again, and judges mainly by
// the ports in the running text which source the start has used. Some ports come from a save, some
// from commits after it, and some from files that the test writes itself. What a start is meant to
// read must therefore be in place, or removed, before the restart. Two further fixtures add rows
// to the model to change how the board finds its configuration.
TEST_F(SavedBoard, AFileIsDeletedWithItsCopyUnlessTheBoardNeedsIt)
{
    Settle("old.cfg");
    Settle("mine.dat", "2");
    User user(*this);
    auto remove = [&](const std::string &name) {
        board::Writer request(Agent().Id(), CFG_CFGI_DELETE_STARTUP, user.Id(), Agent().NextTransNo());
        request.Add(1, {reinterpret_cast<const uint8_t *>(name.data()), name.size()});
        return Ask(Agent().Ask(request.Take())).result;
    };
    EXPECT_EQ(remove("mine.dat"), CFG_ERR_FILE_USED_BY_SYSTEM);
    EXPECT_EQ(remove("old.cfg"), 0u);
    EXPECT_FALSE(fs::exists(Real("home/old.cfg")) || fs::exists(Real("../runbak/home/old.cfg")));
    Restart();
    EXPECT_THAT(Running(), HasSubstr("port unsaved2"));
}

TEST_F(SavedBoard, SavesOfTheDevicesOwnDataLeaveTheConfigurationAlone)
{
    Settle("mine.cfg");
    const std::string saved = TextOf("home/mine.cfg");
    for (uint8_t type : {CFG_SAVE_INNER_ONLY, CFG_SAVE_INNER_ONLY_EX}) {
        // Removed first, so that finding it afterwards proves that this kind of save wrote it.
        PLT_RemoveFile("home/device.sys");
        EXPECT_EQ(SaveAs(type), 0u);
        EXPECT_TRUE(fs::exists(Real("home/device.sys")));
    }
    EXPECT_EQ(TextOf("home/mine.cfg"), saved);
    Restart();
    EXPECT_THAT(Running(), HasSubstr("port unsaved"));
}

// The requester is kept waiting for ten hours, and the save is in nobody's way afterwards.
TEST_F(SavedBoard, ASaveThatNobodyWritesEnds)
{
    // Takes messages and answers none, so a save that is sent to it cannot finish by itself.
    struct Silent : board::Partner {
        Silent() : Partner(PLT_TYPE_DBMS, 2) {}
        void Handle(const DMS_MSG &) override {}
    } silent;
    ASSERT_EQ(PLT_PeerConnect(silent.Id(), PLT_CFG_PID), 0u);
    Pass(0);
    User user(*this);
    // The silent partner takes the place of the real one, whose id is kept and must be put back
    // before the last save can succeed.
    const uint32_t dbms = std::exchange(Local()->uiDbmsCid, silent.Id());
    unsigned waits = 0;
    // Session and counter are parameters and not captures: the lambda is a temporary that is gone
    // after this statement, while the coroutine lives on and could no longer reach its captures.
    auto save = [](board::Session &session, unsigned &waits) -> board::Task<uint32_t> {
        auto question = session.Save("mine.dat");
        question.OnProgress([&waits] { ++waits; });
        board::Reply reply = co_await question;
        co_return reply.result;
    }(user.Session(), waits);
    // Just before the limit the save must still be open and have reported progress; shortly after
    // it the requester must get the failure.
    PLT_Advance(CFG_SAVE_WAIT_MS - ENOUGH_MS);
    EXPECT_TRUE(!save.Done() && waits > 0);
    EXPECT_EQ(Wait(std::move(save), 2 * ENOUGH_MS), CFG_ERR_SAVE_FAILED);
    Local()->uiDbmsCid = dbms;
    EXPECT_EQ(Save("mine.dat"), 0u);
}

TEST_F(SavedBoard, AnArchiveWithoutCodesIsSignedWhenItIsChosen)
{
    Settle("mine.dat");
    const std::string unpacked = folder + "/u";
    ASSERT_EQ(KEL_Unzip("home/mine.dat", unpacked.c_str(), 0), 0u);
    // Opening the stream empties the file, so port foreign replaces the whole text. The temporary
    // closes it before the archive is packed.
    std::ofstream(unpacked + "/qebcfg.cfg") << "#\nport foreign\n#\n";
    ASSERT_EQ(PLT_MakeDat(unpacked.c_str(), Real("home/foreign.dat").c_str(), 1, 1), 0u);
    EXPECT_EQ(Choose("foreign.dat"), DEP_HMAC_NONE); // a warning
    EXPECT_THAT(TextOf("home/foreign.dat"), HasSubstr("!CfgFileHmac:"));
    Restart();
    // The word saved is also part of unsaved, so this one check rules out both ports.
    EXPECT_THAT(Running(), AllOf(HasSubstr("port foreign"), Not(HasSubstr("saved"))));
    EXPECT_THAT(board::ReportOfStart().text, Not(HasSubstr("integrity")));
}

TEST_F(SavedBoard, WhatIsCommittedInTheMiniSystemStaysThere)
{
    Settle("mine.dat");
    fs::create_directories(Real("data/minisystem"));
    std::ofstream(Real("data/minisystem/miniSystem.conf")) << "#\r\nport mini\r\n#\r\n";
    ASSERT_EQ(CFG_SetNextStartupMode("mini-system", Local()), 0u);
    Restart();
    EXPECT_THAT(Running(), AllOf(HasSubstr("port mini"), Not(HasSubstr("saved"))));
    EXPECT_THAT(board::ReportOfStart().text, HasSubstr("only the mini-system"));
    Commit("port rescue");
    // The save must be refused here, and port rescue must be gone once mine.dat is chosen again.
    EXPECT_NE(SaveAs(CFG_SAVE_DATABASE_ONLY), 0u);
    EXPECT_EQ(Choose("mine.dat"), 0u);
    Restart();
    EXPECT_THAT(Running(), AllOf(HasSubstr("port saved"), Not(HasSubstr("mini")), Not(HasSubstr("rescue"))));
}

TEST_F(SavedBoard, BothDefaultConfigurationsAreReplayed)
{
    fs::create_directories(Real("../conf"));
    std::ofstream(Real("../conf/default.cfg")) << "#\nport ours mtu 2000\nport both mtu 2000\n#\n";
    // Both files set port both. The expected 3000 shows that this file has the last word, while
    // port ours still comes from the other.
    std::ofstream(Real("data/startup_default.conf")) << "#\nport both mtu 3000\n#\n";
    Restart();
    EXPECT_THAT(Running(), AllOf(HasSubstr("port ours mtu 2000"), HasSubstr("port both mtu 3000")));
    EXPECT_EQ(board::ReportOfStart().text, "Started from the default configuration.\n");
}

TEST_F(SavedBoard, SettingsAreInForceAfterAStartFromDatabaseAndFromText)
{
    // Committed before Settle, so that the saved text holds the setting as well as the database.
    Commit("extpolicy 0 b87 32");
    Settle("mine.cfg");
    for (bool fromText : {false, true}) {
        // Switched off and started in two steps, because the database has to vanish in between.
        // Without it and its copy the start must fall back to the text.
        SwitchOff();
        if (fromText)
            PLT_RemoveFile("data/app/config.dat", PLT_FILE_WITH_COPY);
        Start();
        Pass(ENOUGH_MS);
        EXPECT_EQ(Local()->uiFinalRestoreType, fromText ? CFG_RESTORE_FROM_TEXT : CFG_RESTORE_FROM_RELDB);
        EXPECT_EQ(Local()->stPolicy.ucFlags87, 32);
    }
}

TEST_F(SavedBoard, AnUpgradeIsRememberedUntilTheNextSave)
{
    Settle("mine.dat");
    PLT_SysSet("rpm", "upgrade_flag", "1");
    Restart();
    EXPECT_TRUE(fs::exists(Real(CFG_SEC_UPGRADE_FILE)));
    EXPECT_THAT(Running(), HasSubstr("port unsaved"));
    EXPECT_EQ(Save("mine.dat"), 0u);
    EXPECT_FALSE(fs::exists(Real(CFG_SEC_UPGRADE_FILE)));
}

TEST_F(SavedBoard, AFastStartGivesTheSameConfiguration)
{
    Settle("mine.dat");
    const std::string before = Running();
    PLT_SysSet("sys", "startup_type", "0");
    Restart();
    EXPECT_EQ(Running(), before);
    EXPECT_EQ(Save("mine.dat"), 0u);
}

// Its difference has many pages.
TEST_F(SavedBoard, ALargeRollbackOutlastsAPowerCut)
{
    Settle("mine.dat");
    std::ofstream text(Real("home/many.cfg"));
    for (int port = 0; port < 2500; ++port)
        text << "port many" << port << " mtu 2000\n";
    // The stream is still in scope during the rollback, so without the close its buffered tail
    // could be missing from the file.
    text.close();
    EXPECT_EQ(Once([](board::Session &session) { return session.Rollback({.file = "many.cfg"}); }), 0u);
    const std::string many = Running();
    // Port many2499 is the last of the 2500, so finding it shows that the difference was applied
    // to its end.
    EXPECT_TRUE(many.find("many2499") != many.npos && many.find("saved") == many.npos);
    Restart();
    EXPECT_TRUE(Running() == many);
}

TEST_F(SavedBoard, ATextFileMayNameTheAdaptationFile)
{
    fs::copy(Real("data/paf.dat"), Real("home/p.bin"));
    fs::copy(Real("data/paf.dat.sig"), Real("home/p.bin.sig"));
    // The text gives the bare name without a folder; the named file and its .sig lie beside it in
    // home.
    std::ofstream(Real("home/p.txt")) << "#[PAF-UPGRADE]PAFFILE=p.bin[END PAF-UPGRADE]";
    ASSERT_EQ(QEB_SetInfoToPdt(CFG_PDT_INFO_PAF, Real("home/p.txt").c_str()), 0u);
    Restart();
    EXPECT_STREQ(Local()->stRestore.szSpecDbFile, "p.bin");
}

// A product that keeps the name itself; with the policy, the start reads its list and not the profile.
class ProductsChoice : public SavedBoard, public testing::WithParamInterface<bool>
{
    std::string MoreModel() const override { return GetParam() ? "row extpolicy 6=qebcfg.zip 10=1 19=1\n" : ""; }
};
INSTANTIATE_TEST_SUITE_P(WithAndWithoutList, ProductsChoice, testing::Bool());

TEST_P(ProductsChoice, WhoeverChoosesLastDecides)
{
    Settle("first.cfg");
    EXPECT_EQ(Save("second.cfg"), 0u);
    // Taken before port mistake is committed, so equality after the restart shows that the commit
    // was left behind.
    const std::string second = Running();
    Commit("port mistake");
    ASSERT_EQ(QEB_SetInfoToPdt(CFG_PDT_STARTUP_ITEM, Real("home/second.cfg").c_str()), 0u);
    Restart();
    EXPECT_EQ(Running(), second);
    EXPECT_EQ(Choose("first.cfg"), 0u);
    Restart();
    EXPECT_THAT(Running(), AllOf(HasSubstr("port saved"), Not(HasSubstr("unsaved"))));
}

// device.dat holds the default configuration as a database, which spares its replay.
class DeviceDatabase : public SavedBoard
{
    std::string MoreModel() const override { return "row specvalue 1=0x081500B5 2=2\n"; }
};

// The first start builds the configuration from the text of default.cfg. After the save into
// device.dat the next start must take the database and yield the same port.
TEST_F(DeviceDatabase, ABoardWithoutAStartupFileStartsFromIt)
{
    char path[256] = "";
    ASSERT_EQ(CFG_GetDefaultCfgFileFullPathName(path, "default.cfg", Local()), 0u);
    std::ofstream(path) << "#\nport usual\n#\nreturn\n";
    Restart();
    EXPECT_EQ(Local()->CurrStartupPolicy, CFG_STARTUP_NORMAL_BUILDRUN);
    EXPECT_EQ(SaveAs(CFG_SAVE_DEVICE_DATA, "device.dat"), 0u);
    Restart();
    EXPECT_EQ(Local()->CurrStartupPolicy, CFG_STARTUP_NORMAL_DB);
    EXPECT_THAT(Running(), HasSubstr("port usual"));
}

} // namespace
