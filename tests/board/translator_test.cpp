// A text becomes a database in a program of its own, and the board that has asked needs no text any more.
#include <cstdlib>
#include <mqueue.h>
#include <thread>

#include "restore/translation/translation.h"
#include "restore/translation/translation_task.h"
#include "tests/fixture/disk.h"
#include "tests/fixture/result_queue.h"
#include "tests/fixture/starts.h"

using testing::AllOf;
using testing::HasSubstr;

namespace
{

namespace fs = std::filesystem;
constexpr char STATUS[] = "data/lr/cfgTrans.txt", STATUS_EX[] = "data_ex/lr/cfgTrans.txt";
constexpr char BEGUN[] = "Translate stage:\r\nTranslate progress:\r\nTranslate result:\r\nTranslate end time:\r\n"
                         "Translate failed command num:\r\n";

// The test is the service outside: it lays the files out, runs the translator, and says how that ended.
class Translator : public Starting<BoardScenario>
{
protected:
    void Begin()
    {
        constexpr uint32_t TRANSLATE = 0x08156009;
        Put(STATUS, BEGUN);
        Put(STATUS_EX, BEGUN);
        fs::create_directories(Real("data_ex/app"));
        EXPECT_EQ(Act(TRANSLATE, uint32_t{0}, 1), 0u);
        EXPECT_TRUE(Soon([] { return mq_close(mq_open(CFG_TRANS_QUEUE, O_WRONLY)) == 0; }));
    }
    // On a new board of the same system, which has only the two exchange folders from this one.
    void Translate(const std::string &name, bool isNamed = true)
    {
        for (const std::string &file : {name, std::string("device.sys")})
            Put("home_ex/" + file, Content("home/" + file));
        const std::string own = folder + ".x";
        const fs::path run = Real("data_ex"), theirs = own + run.parent_path().string().substr(folder.size());
        fs::create_directories(theirs / "data");
        fs::copy(folder + "/integrity.key", own);
        for (const char *file :
             {"baseinfo", "base_config.dat", "com_cb_cfg.dat", "paf.dat", "paf.dat.sig", "paf.pub", "master"})
            fs::copy(run.parent_path() / "data" / file, theirs / "data");
        for (const char *exchange : {"data_ex", "home_ex"})
            fs::create_directory_symlink(Real(exchange), theirs / exchange);
        setenv("PLT_CFG_TRANS", "1", 1);
        if (isNamed)
            setenv("SWM_CFG_FILE_NAME", name.c_str(), 1);
        else
            Put("data_ex/qebfile.ini", Content("data/qebfile.ini"));
        RunProgram(own, "display");
        unsetenv("PLT_CFG_TRANS");
        unsetenv("SWM_CFG_FILE_NAME");
        fs::remove_all(own);
    }
    static void TellSuccess()
    {
        const CFG_CFG2DB_RESULT_MSG result{.szServiceResult = "success"};
        const mqd_t queue = mq_open(CFG_TRANS_QUEUE, O_WRONLY);
        EXPECT_EQ(mq_send(queue, reinterpret_cast<const char *>(&result), sizeof result, 0), 0);
        mq_close(queue);
    }
    // The task that waits for the result runs by the machine's clock.
    bool Soon(const std::function<bool()> &isSo)
    {
        for (int ms = 0; ms < 10000 && !Run(isSo, 0); ++ms)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return isSo();
    }
    bool HasEnded()
    {
        return Soon([] { return KEL_TaskIdGet(CFG_TRANS_TASK) == UINT32_MAX; }) && Run([] { return true; }, 0);
    }

    const ResultQueueTurn turn;
};

class Translated : public Translator, public testing::WithParamInterface<const char *>
{
};

TEST_P(Translated, IsLoadedInsteadOfTheText)
{
    Configure({"port port1 mtu 9100", "bundle b count 2"}, GetParam());
    const std::string saved = Running();
    Begin();
    Translate(GetParam());
    TellSuccess();
    EXPECT_TRUE(HasEnded());
    EXPECT_THAT(Content(STATUS), AllOf(HasSubstr("stage:finish"), HasSubstr("result:success"), HasSubstr("num:0")));
    LeaveOnlyText();
    Start();
    EXPECT_EQ(StartedFrom(), CFG_RESTORE_FROM_CFG2DB);
    EXPECT_EQ(Running(), saved);
    // It is no longer that of the startup file.
    Configure({"port port2"}, GetParam());
    Restart();
    EXPECT_THAT(Running(), HasSubstr("port2"));
}
INSTANTIATE_TEST_SUITE_P(Texts, Translated, testing::Values("mine.cfg", "mine.zip"));

class VirtualTranslator : public Translator
{
protected:
    VirtualTranslator() { models = board::VirtualProduct(); }
};

// Without a name it takes the files of the next start.
TEST_F(VirtualTranslator, TakesTheFilesOfVirtualSystemsAlong)
{
    Configure({"vscontainer 3 mode 1 name red state 1"}, "mine.cfg");
    {
        User user(*this, false, {.vs = 3});
        EXPECT_EQ(user.Edit("vlan 3 17"), 0u);
        EXPECT_EQ(Ask(user.Session().Commit(), ENOUGH_MS).result, 0u);
        EXPECT_EQ(Ask(user.Session().Save("red.cfg"), ENOUGH_MS).result, 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup("red.cfg"), ENOUGH_MS).result, 0u);
    }
    char own[256] = "";
    ASSERT_EQ(CFG_MakeStartupFullPath(0, 3, "red.cfg", own, Local()), 0u);
    Put("home_ex/VS_red/red.cfg", Content(own));
    Begin();
    Translate("mine.cfg", false);
    TellSuccess();
    EXPECT_TRUE(HasEnded());
    EXPECT_THAT(Content(STATUS), HasSubstr("result:success"));
    LeaveOnlyText();
    Start();
    EXPECT_EQ(StartedFrom(), CFG_RESTORE_FROM_CFG2DB);
    EXPECT_THAT(Running(3), HasSubstr("vlan 3 17"));
}

TEST_F(Translator, AnOverloadEndsTheTranslation)
{
    Begin();
    const uint32_t begins[] = {1, 1};
    PLT_PostHa(PLT_HA_OVERLOAD, begins, sizeof begins);
    EXPECT_TRUE(HasEnded());
    EXPECT_THAT(Content(STATUS), HasSubstr("stage:abort"));
    if (HasFailure())
        TellSuccess();
}

} // namespace
