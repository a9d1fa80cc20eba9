// What a product may have to say about a start.
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>

#include "file/configuration_file.h"
#include "file/startup/restore_startup.h"
#include "frame/entry/component_machine.h"
#include "platform/system/board_service.h"
#include "platform/system/protected_file.h"
#include "restore/source/chain.h"
#include "restore/source/database_source.h"
#include "saved_board.h"
#include "tests/fixture/pair.h"
#include "tests/fixture/starts.h"

using testing::HasSubstr;
using testing::Not;
namespace fs = std::filesystem;

namespace
{

// Functions below that speak for the product take their answers from here. A test sets what it
// needs before the start that is to ask for it.
struct {
    std::string spareFile;
    bool reboots = false;
    std::string fullName, updateFolder;
} product;

} // namespace

// Only the word "old" asks for the text. Another word, or no word at all, leaves the policy at 0.
uint32_t QEB_GetConfigRestorePolicy(const char *szPdtPrivInfo, uint32_t *puiPolicy)
{
    *puiPolicy = szPdtPrivInfo && strcmp(szPdtPrivInfo, "old") == 0 ? CFG_PDT_RESTORE_BY_TEXT : 0;
    return CFG_OK;
}

// *puiLen comes in as the size of the buffer and must be at least 1. copy gives the number of
// characters it took, which is where the terminator goes: with a size of 8, "Router 9" is cut to
// its first seven characters and ends at index 7.
uint32_t QEB_PdtGetInfo(uint32_t, char *szValue, uint32_t *puiLen)
{
    szValue[product.fullName.copy(szValue, *puiLen - 1)] = '\0';
    return CFG_OK;
}

uint32_t QEB_GetUVPath(char *szPath, uint32_t uiSize)
{
    szPath[product.updateFolder.copy(szPath, uiSize - 1)] = '\0';
    return CFG_OK;
}

uint32_t QEB_IsRebootOnDBResoreError(const char *, char *szNewPath, uint32_t, CFG_LOCAL_DATA *)
{
    szNewPath[product.spareFile.copy(szNewPath, 127)] = '\0';
    // True becomes 1 and asks for the restart. The spare file's name is handed over in either case
    // and is empty unless a test has set it.
    return product.reboots;
}

namespace
{

class ProductsWord : public SavedBoard
{
protected:
    // product outlives the test object, so without this the next test would find the answers of
    // this one.
    ~ProductsWord() override { product = {}; }
    // The database is taken away while the board is off, so that the start finds none. A failed
    // ASSERT leaves just this method, and the caller goes on with a board that is off.
    void StartFromText()
    {
        SwitchOff();
        ASSERT_EQ(PLT_RemoveFile("data/app/config.dat", PLT_FILE_WITH_COPY), 0u);
        Start();
    }
};

class Verdict : public ProductsWord, public testing::WithParamInterface<std::string>
{
};
INSTANTIATE_TEST_SUITE_P(Products, Verdict, testing::Values("old", "new"));

// The first start replays the text in either case. Then a database is saved, and the second start
// tells the verdicts apart: "new" loads that database, "old" goes through the text again, with the
// same port as the result.
TEST_P(Verdict, OnItsLineInTheTextForbidsTheDatabase)
{
    std::ofstream(Real("home/foreign.cfg")) << CFG_PDT_PRIVATE_INFO << GetParam() << "\r\n#\r\nport foreign\r\n#\r\n";
    EXPECT_EQ(Choose("foreign.cfg"), DEP_HMAC_NONE); // a warning
    Restart();
    EXPECT_EQ(SaveAs(CFG_SAVE_DATABASE_ONLY), 0u);
    Restart();
    EXPECT_EQ(Local()->uiFinalRestoreType, GetParam() == "new" ? CFG_RESTORE_FROM_RELDB : CFG_RESTORE_FROM_TEXT);
    EXPECT_THAT(Running(), HasSubstr("port foreign"));
}

// It stands in for a lost database, as long as it is that of the startup file.
TEST_F(ProductsWord, ItsPreparedDatabaseSparesTheReplay)
{
    const std::string prepared = std::string("../runbak/data/app/") + CFG_FILE_PRE_DATABASE;
    Settle("mine.cfg");
    fs::copy(Real("data/app/config.dat"), Real(prepared));
    // The first round finds the prepared database in place of the lost one. Its commit and save
    // then change mine.cfg, so the prepared one no longer belongs to it and the second round has
    // to replay the text.
    for (uint32_t source : {CFG_RESTORE_FROM_RELDB, CFG_RESTORE_FROM_TEXT}) {
        const std::string before = Running();
        SwitchOff();
        ASSERT_EQ(PLT_RemoveFile("data/app/config.dat", PLT_FILE_WITH_COPY), 0u);
        Start();
        EXPECT_EQ(Local()->uiFinalRestoreType, source);
        EXPECT_EQ(Running(), before);
        Commit("port after" + std::to_string(source));
        EXPECT_EQ(Save("mine.cfg"), 0u);
    }
}

// ---- A database that was made for one product

// The board knows its name from the product, or from a file when its policy says so.
class ProductName : public ProductsWord, public testing::WithParamInterface<bool>
{
    std::string MoreModel() const override { return GetParam() ? "row cfgpolicy 1=87 2=1" : ""; }
};
INSTANTIATE_TEST_SUITE_P(FromAFile, ProductName, testing::Bool());

TEST_P(ProductName, InTheArchiveOfADatabaseMustBeTheBoards)
{
    Settle("mine.cfg");
    ASSERT_EQ(Save("mine.cfg"), 0u);
    const std::string before = Running(), comment = "ProductFullName:Router 9, Build:1";
    fs::create_directory(Real("data/packed"));
    fs::copy(Real("data/app/config.dat"), Real("data/packed/config.dat"));
    ASSERT_EQ(KEL_ZipSetComment("data/packed", "data/packed.zip", 1, 1, static_cast<uint32_t>(comment.size() + 1),
                                comment.c_str()),
              0u);
    // The archive names "Router 9". The same name is accepted, and so is a board without a name.
    // "Router 90" shows that the whole name counts, as a comparison of the beginning would let it
    // through.
    for (const std::string name : {"Router 9", "", "Router 90"}) {
        GetParam() ? void(PLT_SysSet("sys", "product_name", name.c_str())) : void(product.fullName = name);
        SwitchOff();
        ASSERT_EQ(PLT_CopyOver("data/packed.zip", "data/app/config.dat", PLT_FILE_WITH_COPY), 0u);
        Start();
        EXPECT_EQ(Local()->uiFinalRestoreType, name == "Router 90" ? CFG_RESTORE_FROM_TEXT : CFG_RESTORE_FROM_RELDB)
            << name;
        EXPECT_EQ(Running(), before);
    }
}

// ---- Software that is changed

TEST_F(ProductsWord, AnUpdateReplaysTheTextOnItsOwnBase)
{
    Commit("port ofupdate mtu 4000");
    ASSERT_EQ(Save("base.db"), 0u);
    fs::copy(Real("home/base.db"), Real("data/base_config_uv.dat"));
    product.updateFolder = Real("data");
    Commit("undo port ofupdate");
    Settle("mine.cfg");
    // The port ofupdate is in the base but was removed before mine.cfg was settled. Its presence
    // therefore shows whether the text was replayed on the base, as it must be with mode 5 and
    // must not be with mode 0.
    for (const bool isUpdate : {true, false}) {
        PLT_SysSet("sys", "restore_mode", isUpdate ? "5" : "0");
        StartFromText();
        EXPECT_THAT(Running(), HasSubstr("port saved"));
        EXPECT_EQ(Running().find("ofupdate") != std::string::npos, isUpdate);
    }
}

TEST_F(ProductsWord, AFallBackTakesTheDatabaseOfTheOldSoftware)
{
    Settle("mine.cfg");
    const std::string before = Running();
    SwitchOff();
    fs::copy(Real("data/app/config.dat"), Real("data/app/^config.dat.tempold"));
    // The usual name now has contents that are no database, so the old data has to come from the
    // file set aside, which the flag makes the start take.
    ASSERT_EQ(PLT_WriteOver("of the new software", "data/app/config.dat", PLT_FILE_WITH_COPY), 0u);
    setenv("verback_flag", "1", 1);
    Start();
    unsetenv("verback_flag");
    EXPECT_EQ(Local()->uiFinalRestoreType, CFG_RESTORE_FROM_RELDB);
    EXPECT_EQ(Running(), before);
    EXPECT_FALSE(fs::exists(Real("data/app/^config.dat.tempold")));
}

class DatabaseProduct : public ProductsWord
{
    std::string MoreModel() const override { return "row extpolicy 6=qebcfg.db"; }
};

// The upgrade has left a mixed file, whose database is of no version that this software knows.
TEST_F(DatabaseProduct, GoesBackToItsOwnFileAfterAnUpgradeThatWasUndone)
{
    Settle("qebcfg.db");
    ASSERT_EQ(Save("qebcfg.db"), 0u);
    const std::string before = Running();
    fs::create_directory(Real("data/mixed"));
    std::ofstream(Real("data/mixed/qebrestore.ini")) << "[retore type information]\nrestore_type=MIX\n";
    std::ofstream(Real("data/mixed/qebcfg.cfg")) << "#\r\nport ofupgrade\r\n#\r\n";
    std::ofstream(Real("data/mixed/qebcfg.db")) << "of newer software";
    ASSERT_EQ(CMF_Zip("data/mixed", "data/mixed.zip"), 0u);
    fs::rename(Real("data/mixed.zip"), Real("home/^_qeb.dat"));
    ASSERT_EQ(QEB_SetInfoToPdt(CFG_PDT_STARTUP_ITEM, Real("home/^_qeb.dat").c_str()), 0u);
    Restart();
    EXPECT_EQ(Local()->uiFinalRestoreType, CFG_RESTORE_FROM_DB);
    EXPECT_EQ(Running(), before);
    char next[128] = "";
    CFG_GetNextStartupFile(0, 0, next, Local());
    EXPECT_STREQ(next, "qebcfg.db");
}

// What ran has a store then, and is given up all the same.
TEST_F(DatabaseProduct, NamesAnotherFileOrNoneAfterACommitBehindAChoice)
{
    const std::string fresh = Running();
    Settle("mine.cfg");
    ASSERT_EQ(Save("named.cfg"), 0u);
    const std::string saved = Running();
    // With a named file the start gives what that file holds, with none it gives the fresh state;
    // "port mistake" must be gone in both cases. The second restart must keep the later commit, so
    // the product's answer may not be applied again.
    for (const auto &[name, due] : {std::pair("home/named.cfg", saved), {"", fresh}}) {
        ASSERT_EQ(Choose("mine.cfg"), 0u);
        Commit("port mistake");
        ASSERT_EQ(QEB_SetInfoToPdt(CFG_PDT_STARTUP_ITEM, *name ? Real(name).c_str() : ""), 0u);
        Restart();
        EXPECT_EQ(Running(), due) << name;
        Commit("port answered");
        const std::string before = Running();
        Restart();
        EXPECT_EQ(Running(), before) << name;
    }
}

TEST_F(DatabaseProduct, ReplaysATextOnceAndThenKeepsToItsOwnFile)
{
    std::ofstream(Real("home/foreign.cfg")) << "#\r\nport foreign\r\n#\r\n";
    ASSERT_EQ(QEB_SetInfoToPdt(CFG_PDT_STARTUP_ITEM, Real("home/foreign.cfg").c_str()), 0u);
    for (int start = 0; start < 2; ++start) {
        Restart();
        Pass(ENOUGH_MS);
        EXPECT_THAT(Running(), HasSubstr("port foreign")) << start;
    }
}

// Its policy: a start that cannot have its database goes back to the software before, once.
class CarefulProduct : public ProductsWord
{
    std::string MoreModel() const override { return "row extpolicy 1=3"; }
};

TEST_F(CarefulProduct, FallsBackRatherThanReplayText)
{
    // Static, because the hook is a lambda without captures and cannot reach an ordinary local
    // variable. It is set to 0 separately, since it keeps its value if the test is repeated in one
    // process.
    static unsigned reboots;
    reboots = 0;
    Settle("mine.cfg");
    ASSERT_EQ(CFG_SetCfgStartupPolicy("rollback", Local()), 0u); // as the software's manager leaves it
    PLT_SetResetHook([](uint32_t) { ++reboots; });
    // The count is not reset between the starts: the first asks for the reset, and the second must
    // not ask again.
    for (int start = 0; start < 2; ++start) {
        StartFromText();
        EXPECT_EQ(reboots, 1u);
    }
    PLT_SetResetHook(nullptr);
    EXPECT_EQ(PLT_SysNumber("sys", "rollback", 0), 1u);
}

TEST_F(CarefulProduct, TakesTheBestFileThatIsThere)
{
    for (const std::string name : {"qebcfg.zip", "named.cfg", "recorded.cfg"}) {
        Commit("port port1 descr " + name);
        ASSERT_EQ(Save(name), 0u);
    }
    ASSERT_EQ(Choose("recorded.cfg"), 0u);
    const std::pair<const char *, const char *> CASES[] = {
        {"gone.cfg", "recorded.cfg"}, {"named.cfg", "named.cfg"}, {"gone.cfg", "qebcfg.zip"}};
    for (const auto &[named, taken] : CASES) {
        ASSERT_EQ(QEB_SetInfoToPdt(CFG_PDT_STARTUP_ITEM, Real(std::string("home/") + named).c_str()), 0u);
        Restart();
        EXPECT_THAT(Running(), HasSubstr(std::string("descr ") + taken));
        // After its turn named.cfg is removed. The third case names a missing file again but must
        // now end at qebcfg.zip, although recorded.cfg is still there.
        if (named == std::string(taken)) {
            ASSERT_EQ(PLT_RemoveFile("home/named.cfg", PLT_FILE_WITH_COPY), 0u);
        }
    }
}

// Its policy: a start that fails restarts the board, but only once for the same file.
class RestartingProduct : public ProductsWord
{
    std::string MoreModel() const override { return "row extpolicy 6=qebcfg.zip 10=1 16=1"; }
};

TEST_F(RestartingProduct, ReportsItsFailureOnceWhenTheTextIsLostBeforeItsReplay)
{
    Settle("mine.cfg");
    fs::copy(Real("home/mine.cfg"), Real("data/kept.cfg"));
    for (const uint32_t failures : {1, 0}) {
        SwitchOff();
        PLT_RemoveFile("data/app/config.dat", PLT_FILE_WITH_COPY);
        ASSERT_EQ(PLT_CopyOver("data/kept.cfg", "home/mine.cfg", PLT_FILE_WITH_COPY), 0u);
        // The host is made here instead of by Start, so that the test can step in half way. The
        // text has to be there when the start begins and gone before its replay; the wait state
        // lies between the two.
        board::Host host(folder, configuration);
        PLT_LogReset();
        PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
        while (Local()->CompState != CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT)
            ASSERT_TRUE(PLT_Step());
        fs::remove(Real(CFG_GetLrCtrlCB(0, 0, Local())->LsStartupFile));
        EXPECT_TRUE(Run([&] { return host.IsReady(); }, 10 * ENOUGH_MS));
        EXPECT_EQ(PLT_LogCount(0, 0, "system config restore failed") != 0, failures);
        EXPECT_THAT(Running(), Not(HasSubstr("port saved")));
    }
}

// ---- A product that names the startup file

class ProductsFile : public ProductsWord
{
    std::string MoreModel() const override { return "row extpolicy 6=qebcfg.dat 10=1 19=1\n"; }

protected:
    void SetUp() override
    {
        // Of the two files, spare.dat has "port spare", which is undone before mine.dat is
        // settled. That lets a test tell from the running ports which file was loaded.
        ProductsWord::SetUp();
        Commit("port spare");
        ASSERT_EQ(Save("spare.dat"), 0u);
        Commit("undo port spare");
        Settle("mine.dat");
        ASSERT_EQ(QEB_SetInfoToPdt(CFG_PDT_STARTUP_ITEM, Real("home/mine.dat").c_str()), 0u);
    }
    void StartWithoutIt()
    {
        SwitchOff();
        ASSERT_EQ(PLT_RemoveFile("home/mine.dat", PLT_FILE_WITH_COPY), 0u);
        // The name is there again, but with contents that cannot be loaded, so the start meets a
        // damaged file and not a missing one.
        std::ofstream(Real("home/mine.dat")) << "damaged";
        Start();
    }
};

TEST_F(ProductsFile, IsLoadedAndNamedToIt)
{
    Restart();
    EXPECT_THAT(Running(), HasSubstr("port unsaved"));
    EXPECT_THAT(getenv("CFG_FILE_NAME"), testing::EndsWith("home/mine.dat"));
}

TEST_F(ProductsFile, GivesWayToTheOneThatItNamesNext)
{
    product.spareFile = Real("home/spare.dat");
    StartWithoutIt();
    EXPECT_THAT(Running(), HasSubstr("port spare"));
    // This also matches "unsaved", so neither of those ports may have come through from mine.dat.
    EXPECT_THAT(Running(), Not(HasSubstr("saved")));
    EXPECT_STREQ(getenv("CFG_FILE_NAME"), product.spareFile.c_str());
}

TEST_F(ProductsFile, ThatIsDamagedMayCostAReboot)
{
    static unsigned reboots;
    reboots = 0;
    product.reboots = true;
    PLT_SetResetHook([](uint32_t) { ++reboots; });
    StartWithoutIt();
    PLT_SetResetHook(nullptr);
    EXPECT_EQ(reboots, 1u);
    // The variable must be set but empty: an unset one gives a null pointer, which EXPECT_STREQ
    // does not take for an empty string.
    EXPECT_STREQ(getenv("CFG_FILE_NAME"), "");
}

// ---- The file that the board was started from

class StartupEnvironment : public Starting<BoardPair>
{
    std::string MoreModel() const override { return "row cfgpolicy 1=95 2=1\n"; }
};

TEST_F(StartupEnvironment, IsToldToTheProductOnBothBoards)
{
    constexpr uint32_t NOTICE = 0x0D186462, CURRENT_FILE = 0x80000005, OTHER_NODE = 77;
    const auto told = [] {
        char name[256] = "";
        QEB_GetInfoFromPdt(CURRENT_FILE, name, sizeof name);
        return std::string(name);
    };
    Configure({"port port5"}, "mine.cfg");
    Restart();
    Fill();
    // A wrong name is put in first, so that the right one has to come from the notice and not from
    // the start before it.
    ASSERT_EQ(QEB_SetInfoToPdt(CURRENT_FILE, "stale.cfg"), 0u);
    EXPECT_EQ(Act(NOTICE, OTHER_NODE, 1), 0u);
    EXPECT_EQ(told(), "mine.cfg");
    EXPECT_THAT(Content(other.Folder() + "/board.ini"), testing::ContainsRegex("80000005.*mine.cfg"));
}

} // namespace
