// What a user of the board gets from saving his configuration.
#include <atomic>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>

#include "file/save/save_admission.h"
#include "file/save/save_completion.h"
#include "file/save/save_worker.h"
#include "platform/depository/configuration_file.h"
#include "platform/system/archive.h"
#include "query/action.h"
#include "session/lock/startup_lock.h"
#include "tests/fixture/board.h"
#include "tests/fixture/disk.h"

using testing::HasSubstr;
using testing::Not;

enum class Thread { FREE, TO_BE_HELD, HELD };
static std::atomic<Thread> thread{Thread::FREE};

// The end of the save's thread, behind all its files.
uint32_t CFG_SaveThreadSendFinsih(const MTHREAD_ID *pstThread, void *pvTask, CFG_LOCAL_DATA *pstLocal)
{
    static const auto send =
        reinterpret_cast<decltype(&CFG_SaveThreadSendFinsih)>(dlsym(RTLD_NEXT, "CFG_SaveThreadSendFinsih"));
    if (Thread wish = Thread::TO_BE_HELD; thread.compare_exchange_strong(wish, Thread::HELD))
        thread.wait(Thread::HELD);
    return send(pstThread, pvTask, pstLocal);
}

namespace
{

class SaveScenario : public BoardScenario
{
protected:
    static constexpr uint32_t ENOUGH_MS = 60000;

    uint32_t Save(User &user, const std::string &name) { return Ask(user.Session().Save(name), ENOUGH_MS).result; }
    static board::Task<board::Reply> AnswerTo(board::Asker::Question &question) { co_return co_await question; }
    uint16_t WorksOnStartupFile() const
    {
        CFG_STARTUP_LOCK *lock = nullptr;
        EXPECT_EQ(CFG_WhoLockStartupFile(Local()->uiLrID, 0, Local(), &lock), 0u);
        return lock ? lock->usOperSsnID : 0;
    }
    static std::string TextOf(const std::string &path) { return FileContent(Real(path)); }
};

TEST_F(SaveScenario, ASavedFileHoldsTheRunningConfiguration)
{
    User user(*this);
    EXPECT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_EQ(Save(user, "mine.cfg"), 0u);
    EXPECT_THAT(TextOf("home/mine.cfg"), HasSubstr("9100"));
    EXPECT_EQ(WorksOnStartupFile(), CFG_SESSION_NONE);
    EXPECT_TRUE(RunningSaves(Local()).empty());
}

// A .dat file is an archive of the text and the database, and says which database that is.
TEST_F(SaveScenario, ASavedArchiveIsComplete)
{
    User user(*this);
    EXPECT_EQ(Save(user, "mine.dat"), 0u);
    char comment[128] = "";
    uint32_t length = sizeof comment;
    EXPECT_EQ(KEL_ZipGetComment("home/mine.dat", comment, &length), 0u);
    EXPECT_THAT(comment, testing::AllOf(testing::StartsWith("#DatFileCrc:"), HasSubstr(", VerifyCode:")));
    EXPECT_TRUE(CFG_IsDatStartupFileValid("home/mine.dat", Local()));
}

// Each state that forbids a save refuses it with its own code, and leaves the startup file free.
TEST_F(SaveScenario, ARefusedSaveLeavesNothingBehind)
{
    auto refused = [&](uint32_t code) {
        User user(*this);
        EXPECT_EQ(Save(user, "mine.cfg"), code);
        EXPECT_EQ(WorksOnStartupFile(), CFG_SESSION_NONE);
        EXPECT_FALSE(std::filesystem::exists(Real("home/mine.cfg")));
    };
    const uint32_t begins[] = {1, 1}, ends[] = {1, 2};
    PLT_PostHa(PLT_HA_OVERLOAD, begins, sizeof begins);
    refused(CFG_ERR_OVER_LOAD);
    PLT_PostHa(PLT_HA_OVERLOAD, ends, sizeof ends);
    {
        User other(*this), user(*this);
        ASSERT_EQ(Save(user, "next.cfg"), 0u);
        ASSERT_EQ(Ask(user.Session().SetStartup("next.cfg"), ENOUGH_MS).result, 0u);
        EXPECT_EQ(CFG_ExecStartupLock(Local()->uiLrID, 0, other.Id(), Local()), 0u);
        refused(CFG_INFO_STARTUP_LOCKED);
        const CFG_SAVE_REC unsaid{.szFileName = "next.cfg", .ucSaveType = CFG_SAVE_NAMED_FILE};
        EXPECT_EQ(Ask(user.Session().Act(CFG_ACTION_SAVE, board::BytesOf(unsaid), CFG_SAVE_FIELD_NUM)).result,
                  CFG_INFO_STARTUP_LOCKED);
        EXPECT_EQ(CFG_UndoStartupLock(Local()->uiLrID, 0, other.Id(), Local()), 0u);
    }
    for (const char *name : {"mine.cfg", "mine.zip", "mine.dat", "mine.db"}) {
        User user(*this);
        PLT_SetDiskFree(0);
        EXPECT_EQ(Save(user, name), CFG_ERR_NOT_ENOUGH_DISK_SPACE) << name;
        PLT_SetDiskFree(UINT32_MAX);
        EXPECT_FALSE(std::filesystem::exists(Real(std::string("home/") + name)));
    }
    PLT_SysSet("sys", "restore_mode", "1");
    Restart();
    refused(CFG_INFO_DCN_PROTECTED);
}

// Who leaves in the middle of a save gets no file, and is in nobody's way.
TEST_F(SaveScenario, ASaveEndsWithItsSession)
{
    User user(*this), other(*this);
    auto question = user.Session().Save("mine.dat");
    auto save = AnswerTo(question);
    EXPECT_EQ(user.End(), 0u);
    EXPECT_EQ(Wait(std::move(save), ENOUGH_MS).result, CFG_ERR_SAVE_FAILED);
    EXPECT_EQ(WorksOnStartupFile(), CFG_SESSION_NONE);
    EXPECT_TRUE(RunningSaves(Local()).empty());
    EXPECT_FALSE(std::filesystem::exists(Real("home/mine.dat")));
    EXPECT_EQ(Save(other, "mine.dat"), 0u);
}

// However far it has come, when the session ends or the DBMS begins anew: either there is a new file, and the answer
// says so, or neither.
TEST_F(SaveScenario, ASaveThatIsCutShortTellsTheTruth)
{
    User other(*this);
    for (const auto &[name, isOfDbms] :
         {std::pair("mine.cfg", false), {"mine.dat", false}, {"mine.cfg", true}, {"mine.dat", true}}) {
        bool isSaved = false, wasSaved = false;
        for (unsigned steps = 0; !wasSaved && steps < 100; ++steps) {
            User user(*this);
            std::filesystem::remove(Real("home/" + std::string(name)));
            auto question = user.Session().Save(name);
            auto save = AnswerTo(question);
            for (unsigned step = 0; step < steps && !save.Done(); ++step)
                PLT_Step();
            wasSaved = save.Done();
            if (isOfDbms)
                Host().RestartPartner(PLT_TYPE_DBMS);
            else
                EXPECT_EQ(user.End(), 0u);
            const uint32_t result = Wait(std::move(save), ENOUGH_MS).result;
            isSaved = std::filesystem::exists(Real("home/" + std::string(name)));
            EXPECT_EQ(result, isSaved ? CFG_OK : CFG_ERR_SAVE_FAILED) << name << " after " << steps;
            uint32_t isSaving = 0;
            DEP_GetDoingSaveOpFlag(0, 0, &isSaving);
            EXPECT_EQ(isSaving, 0u) << "later commits would not be saved";
            if (isOfDbms) {
                EXPECT_EQ(user.End(), 0u);
            }
        }
        EXPECT_TRUE(isSaved);
        EXPECT_EQ(Save(other, name), 0u);
    }
}

// What happens while the thread of a save has put the files in place, and the save has not ended yet. The startup file is
// another one than what runs, so the next start takes it as it is.
class HeldSaveScenario : public SaveScenario, public testing::WithParamInterface<const char *>
{
protected:
    void ChooseOlder(User &user, const std::string &name)
    {
        EXPECT_EQ(Save(user, name), 0u);
        EXPECT_EQ(user.Edit("port early") | user.Commit(), 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup(name), ENOUGH_MS).result, 0u);
    }
    // What the others ask for is answered meanwhile.
    void SaveBeside(User &user, const std::string &name, const std::function<void()> &others)
    {
        thread = Thread::TO_BE_HELD;
        auto question = user.Session().Save(name);
        auto save = AnswerTo(question);
        while (thread == Thread::TO_BE_HELD)
            PLT_Step();
        others();
        EXPECT_FALSE(save.Done());
        thread = Thread::FREE;
        thread.notify_all();
        EXPECT_EQ(Wait(std::move(save), ENOUGH_MS).result, 0u);
    }
    uint32_t AnswerMeanwhile(board::Asker::Question question)
    {
        auto reply = AnswerTo(question);
        while (PLT_Step())
            ;
        return reply.Done() ? reply.Value().result : CFG_ERR_SYSTEM_BUSY;
    }
};

TEST_P(HeldSaveScenario, ACommitOutlastsTheNextStart)
{
    {
        User anna(*this), ben(*this);
        ChooseOlder(anna, GetParam());
        EXPECT_EQ(ben.Edit("port late"), 0u);
        SaveBeside(anna, GetParam(), [&] { EXPECT_EQ(AnswerMeanwhile(ben.Session().Commit()), 0u); });
    }
    Restart();
    EXPECT_THAT(Running(), HasSubstr("port late"));
}

TEST_P(HeldSaveScenario, ATrialThatWasTakenBackStaysSoBehindAPowerCut)
{
    const std::string disk = folder + ".cut";
    {
        User anna(*this), ben(*this);
        ChooseOlder(anna, GetParam());
        EXPECT_EQ(ben.Edit("port tried") | ben.Commit({.kind = 3, .trialSeconds = 600}), 0u);
        SaveBeside(anna, GetParam(), [&] {
            EXPECT_EQ(AnswerMeanwhile(ben.Session().Commit({.kind = 2})), 0u);
            CopyDisk(folder, disk);
        });
    }
    StartOnDisk(disk);
    EXPECT_THAT(Running(), Not(HasSubstr("port tried")));
}
INSTANTIATE_TEST_SUITE_P(Kinds, HeldSaveScenario, testing::Values("mine.cfg", "mine.db"));

// Whoever has chosen a file gets it at the next start, also when he could not save what he tries just now there.
TEST_F(SaveScenario, ARefusedSaveInATrialLeavesTheChosenFile)
{
    {
        User user(*this);
        EXPECT_EQ(Save(user, "mine.cfg"), 0u);
        EXPECT_EQ(user.Edit("port early") | user.Commit(), 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup("mine.cfg"), ENOUGH_MS).result, 0u);
        EXPECT_EQ(user.Edit("port tried") | user.Commit({.kind = 3, .trialSeconds = 600}), 0u);
        const std::string inTheWay = Real("data/app/config.dat.cpnew");
        std::filesystem::create_directory(inTheWay);
        EXPECT_NE(Save(user, "mine.cfg"), 0u);
        std::filesystem::remove(inTheWay);
    }
    Restart();
    EXPECT_THAT(Running(), Not(HasSubstr("port early")));
}

// A start that finds no database leaves what ran to the next one. Until somebody saves, nothing else could take a trial
// back.
TEST_F(SaveScenario, ATrialBehindAStartFromTextAloneEndsWithThePower)
{
    {
        User user(*this);
        EXPECT_EQ(Save(user, "mine.cfg"), 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup("mine.cfg"), ENOUGH_MS).result, 0u);
        EXPECT_EQ(user.Edit("port lost") | user.Commit(), 0u);
    }
    SwitchOff();
    for (const char *database : {"data/app/config.dat", "../runbak/data/app/config.dat"})
        EXPECT_TRUE(std::filesystem::remove(Real(database)));
    Start();
    {
        User user(*this);
        EXPECT_EQ(user.Edit("port tried") | user.Commit({.kind = 3, .trialSeconds = 600}), 0u);
        EXPECT_EQ(Save(user, "mine.cfg"), 0u);
    }
    Restart();
    EXPECT_THAT(Running(), Not(HasSubstr("port tried")));
}

// The database beside the startup file is then that of an earlier save, whose startup file is still
// there as a copy.
TEST_F(SaveScenario, ASaveIsRefusedWhenTheDatabaseBesideTheFileCannotBeWritten)
{
    {
        User user(*this);
        EXPECT_EQ(Save(user, "mine.dat"), 0u);
        EXPECT_EQ(Ask(user.Session().SetStartup("mine.dat"), ENOUGH_MS).result, 0u);
        EXPECT_EQ(user.Edit("port port1 mtu 9050"), 0u);
        EXPECT_EQ(user.Commit(), 0u);
        EXPECT_EQ(Save(user, "mine.dat"), 0u);
    }
    Restart(); // makes the copy
    User user(*this);
    EXPECT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    const std::string inTheWay = Real("data/app/config.dat.cpnew");
    std::filesystem::create_directory(inTheWay);
    EXPECT_NE(Save(user, "mine.dat"), 0u);
    std::filesystem::remove(inTheWay);
    Restart();
    EXPECT_THAT(Running(), HasSubstr("9100"));
}

} // namespace
