// What a product may have to say about a start.
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>

#include "file/configuration_file.h"
#include "file/startup/restore_startup.h"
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

struct {
    std::string spareFile;
    bool reboots = false;
} product;

} // namespace

uint32_t QEB_GetConfigRestorePolicy(const char *szPdtPrivInfo, uint32_t *puiPolicy)
{
    *puiPolicy = szPdtPrivInfo && strcmp(szPdtPrivInfo, "old") == 0 ? CFG_PDT_RESTORE_BY_TEXT : 0;
    return CFG_OK;
}

uint32_t QEB_IsRebootOnDBResoreError(const char *, char *szNewPath, uint32_t, CFG_LOCAL_DATA *)
{
    szNewPath[product.spareFile.copy(szNewPath, 127)] = '\0';
    return product.reboots;
}

namespace
{

class ProductsWord : public SavedBoard
{
protected:
    ~ProductsWord() override { product = {}; }
};

class Verdict : public ProductsWord, public testing::WithParamInterface<std::string>
{
};
INSTANTIATE_TEST_SUITE_P(Products, Verdict, testing::Values("old", "new"));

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

// ---- A product that names the startup file

class ProductsFile : public ProductsWord
{
    std::string MoreModel() const override { return "row extpolicy 6=qebcfg.dat 10=1 19=1\n"; }

protected:
    void SetUp() override
    {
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
        fs::remove(Real("home/mine.dat"));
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
    ASSERT_EQ(QEB_SetInfoToPdt(CURRENT_FILE, "stale.cfg"), 0u);
    EXPECT_EQ(Act(NOTICE, OTHER_NODE, 1), 0u);
    EXPECT_EQ(told(), "mine.cfg");
    EXPECT_THAT(Content(other.Folder() + "/board.ini"), testing::ContainsRegex("80000005.*mine.cfg"));
}

} // namespace
