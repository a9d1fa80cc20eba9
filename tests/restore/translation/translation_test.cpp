// A configuration is translated into a database: what the translator reads and leaves, and what the
// board that asked for it does with the result.
#include "tests/fixture/component.h"

#include <mqueue.h>

#include <chrono>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <thread>
#include <utility>
#include <vector>

#include "file/save/save.h"
#include "frame/entry/dispatch.h"
#include "frame/message/message.h"
#include "frame/time/timer.h"
#include "restore/translation/translation.h"
#include "restore/translation/translation_restore.h"
#include "restore/translation/translation_task.h"
#include "tests/fixture/result_queue.h"

namespace
{

// The translator keeps its own files under data and home and reaches those of the asking board
// under data_ex and home_ex. Here both sides lie in one folder tree.
constexpr char STATUS[] = "data/lr/cfgTrans.txt", STATUS_EX[] = "data_ex/lr/cfgTrans.txt";
constexpr char RUNNING[] = "Translate stage:running\r\nTranslate progress:10\r\nTranslate result:\r\n"
                           "Translate configuration file:\r\nTranslate failed command num:0\r\nlast\r\n";

// Plays either side of a translation, depending on BeTranslator. Requests that the component sends
// to itself are recorded by class and not carried out, so a test sees what was asked for without
// its effects.
class TranslationTest : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        onMessage = [this](DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal) -> uint32_t {
            // Timers and everything that is not inner configuration take the normal way; without
            // this no timer would ever lead to a request.
            if (CFG_IsTimerMsg(pstMsg, pstLocal) || CFG_CommMsgSubIntfGet(pstMsg) != CFG_SUBINTF_APPCFG)
                return CFG_CompMsgProc(pstMsg, pstLocal);
            const CMF_ATOM *pstAtom = CMF_GetValidInnerAtom(pstMsg, nullptr, pstLocal);
            // A request without a valid atom is recorded as class 0, so it still shows up in the
            // comparison.
            requests.push_back(pstAtom ? pstAtom->uiClassId : 0);
            return CFG_OK;
        };
        // Writing a small file is what creates the folders, which the code under test expects to
        // find.
        for (const char *szFolder : {"data/app/", "data/lr/", "home/", "data_ex/app/", "data_ex/lr/", "home_ex/"})
            Put(std::string(szFolder) + "keep", "");
    }
    void TearDown() override
    {
        for (const char *szName : {"PLT_CFG_TRANS", "SWM_CFG_FILE_NAME", "SWM_CFGTRANS_PAF_NAME"})
            unsetenv(szName);
        ComponentTest::TearDown();
    }
    const ResultQueueTurn turn;
    static void BeTranslator() { setenv("PLT_CFG_TRANS", "1", 1); }

    // The value behind a keyword of the status file.
    static std::string Value(const std::string &path, const std::string &keyword)
    {
        const std::string text = Content(path);
        const size_t ulAt = text.find(keyword);
        if (ulAt == text.npos)
            return "no line";
        const size_t ulBegin = ulAt + keyword.size();
        return text.substr(ulBegin, text.find("\r\n", ulBegin) - ulBegin);
    }

    typedef std::vector<uint32_t> Classes;
    // Waits until the component has nothing left to do, then hands over the list and empties it,
    // so a call returns only what has come since the last one.
    Classes Requests()
    {
        EXPECT_EQ(PLT_RunUntilIdle(5000), 0u);
        return std::exchange(requests, {});
    }

private:
    Classes requests; // inner configuration that has arrived, by class
};

TEST_F(TranslationTest, AnUpdateChangesItsLinesAndNothingElse)
{
    // The keyword stands behind 3000 other characters, so a reader that works with pieces of a
    // line would miss it or split the line.
    const std::string longLine = "note " + std::string(3000, 'x') + " Translate result:old\r\nend";
    Put(STATUS, "a\r\n" + std::string(RUNNING) + longLine);
    EXPECT_EQ(CMF_UpdateFileByKeyword(CFG_TRANS_STAGE, "finish"), CFG_OK);
    // A keyword that is not found is no error, and no line is added for it.
    EXPECT_EQ(CMF_UpdateFileByKeyword(CFG_TRANS_END_TIME, "now"), CFG_OK); // there is no such line
    std::string expected = "a\r\n" + std::string(RUNNING) + longLine;
    expected.replace(expected.find("running"), strlen("running"), "finish");
    EXPECT_EQ(Content(STATUS), expected);

    // A line that holds the keyword anywhere is replaced whole, however long it is.
    EXPECT_EQ(CMF_UpdateFileByKeyword(CFG_TRANS_RESULT, "-"), CFG_OK);
    EXPECT_EQ(Content(STATUS).find("xxx"), std::string::npos);
    EXPECT_TRUE(Content(STATUS).ends_with("last\r\nTranslate result:-\r\nend"));

    // A temporary file that is left over takes the place of the status file before the update
    // begins. It has no result line, so the update then changes nothing in it.
    Put(std::string(STATUS) + ".qvtemp", "Translate stage:newer\r\nb\r\n"); // an interrupted update
    EXPECT_EQ(CMF_UpdateFileByKeyword(CFG_TRANS_RESULT, "-"), CFG_OK);
    EXPECT_EQ(Content(STATUS), "Translate stage:newer\r\nb\r\n");
    EXPECT_FALSE(Exists(std::string(STATUS) + ".qvtemp"));
}

TEST_F(TranslationTest, AFailedUpdateLeavesTheFileAsItWas)
{
    // Without a status file there is nothing to update, and the call says so with an error.
    EXPECT_EQ(CMF_UpdateFileByKeyword(CFG_TRANS_STAGE, "abort"), 0x8019002Cu);
    Put(STATUS, RUNNING);
    // Whichever operation fails first, the old content must stay complete and the temporary file
    // must be gone, or the next update would take it for the newer one.
    for (PLT_FAIL enWhat : {PLT_FAIL_OPEN, PLT_FAIL_READ, PLT_FAIL_WRITE, PLT_FAIL_RENAME}) {
        SCOPED_TRACE(enWhat);
        PLT_FailNext(enWhat, 1);
        EXPECT_NE(CMF_UpdateFileByKeyword(CFG_TRANS_STAGE, "abort"), CFG_OK);
        EXPECT_EQ(Content(STATUS), RUNNING);
        EXPECT_FALSE(Exists(std::string(STATUS) + ".qvtemp"));
    }
}

TEST_F(TranslationTest, OnlyTheTranslatorTakesTheNewListOfFailedCommands)
{
    Put(STATUS, RUNNING);
    Put(CFG_TRANS_FAILED_FILE, "Translate failed command num:2\r\nx\r\ny\r\n");
    // A board that is not the translator leaves the list alone, even though the file is there.
    EXPECT_EQ(CMF_UpdateFileByKeyword(CFG_TRANS_PROGRESS, "10"), CFG_OK);
    EXPECT_EQ(Content(STATUS), RUNNING);
    BeTranslator();
    // The second round shows that the list is not appended twice. It replaces everything from the
    // old count line on, so "last" is gone as well.
    for (int n = 0; n < 2; ++n) {
        EXPECT_EQ(CMF_UpdateFileByKeyword(CFG_TRANS_PROGRESS, "20"), CFG_OK);
        EXPECT_TRUE(Content(STATUS).ends_with("file:\r\nTranslate failed command num:2\r\nx\r\ny\r\n"));
        EXPECT_EQ(Value(STATUS, CFG_TRANS_PROGRESS), "20");
    }
}

// Follows one translation from fetching the files to handing back the database: the preparation
// copies from the _ex folders and starts the progress timer, and the exit copies the result back
// and stops it.
TEST_F(TranslationTest, TheTranslatorTakesItsFilesAndGivesTheDatabaseBack)
{
    BeTranslator();
    Put(STATUS_EX, "Translate stage:wait\r\nTranslate progress:0\r\nTranslate result:-\r\nTranslate end time:\r\n"
                   "Translate configuration file:\r\n");
    Put("data_ex/lr/cmf_trans_env.ini", "environment");
    for (const char *szName : {"next.cfg", "given.cfg", "device.sys", "x.paf"})
        Put(std::string("home_ex/") + szName, szName);
    setenv("SWM_CFGTRANS_PAF_NAME", "x.paf", 1);
    setenv("SWM_CFG_FILE_NAME", "", 1);
    ASSERT_EQ(CFG_SetNextStartupFile(0, 0, "next.cfg", pstLocal), CFG_OK);
    std::filesystem::rename(Real("data/qebfile.ini"), Real("data_ex/qebfile.ini")); // where the choice is kept

    // An old, protected copy is in the way and must still be replaced; the contents compared below
    // would show the old text otherwise.
    Put("home/next.cfg", "of an earlier translation");
    ASSERT_EQ(CFG_ProtectFile("home/next.cfg", pstLocal), CFG_OK);

    EXPECT_EQ(CFG_PrepareCfg2DBFile(pstLocal), CFG_OK);
    EXPECT_EQ(Value(STATUS, CFG_TRANS_STAGE), "running");
    EXPECT_EQ(Value(STATUS, CFG_TRANS_PROGRESS), "10");
    EXPECT_EQ(Value(STATUS, CFG_TRANS_CFG_FILE), "next.cfg");
    EXPECT_EQ(Content("data/lr/cmf_trans_env.ini"), "environment");
    EXPECT_EQ(Content("home/next.cfg") + Content("home/device.sys") + Content("home/x.paf"), "next.cfgdevice.sysx.paf");
    // No setting names this file, so it must not be fetched.
    EXPECT_FALSE(Exists("home/given.cfg"));

    PLT_Advance(30000); // the asking side sees that it is alive
    EXPECT_EQ(Requests(), Classes{CFG_CLASS_TRANS_PROGRESS});
    EXPECT_EQ(Value(STATUS_EX, CFG_TRANS_STAGE), "running");

    Put("home/cfgTransTarget.dat", "database");
    EXPECT_EQ(CFG_CfgTransDatExit("success", pstLocal), CFG_OK);
    EXPECT_EQ(Content("data_ex/app/cfgTransTarget.dat"), "database");
    EXPECT_EQ(Value(STATUS_EX, CFG_TRANS_STAGE), "finish");
    EXPECT_EQ(Value(STATUS_EX, CFG_TRANS_PROGRESS), "100");
    EXPECT_EQ(Value(STATUS_EX, CFG_TRANS_RESULT), "success");
    // The time itself varies, so only its length of 19 characters is compared.
    EXPECT_EQ(Value(STATUS_EX, CFG_TRANS_END_TIME).size(), strlen("2026-01-01 00:00:00"));
    // Two more periods without a request show that the exit has stopped the timer.
    PLT_Advance(60000);
    EXPECT_EQ(Requests(), Classes{});

    // With no database to hand over, a reported success is recorded as failed.
    std::filesystem::remove(Real("home/cfgTransTarget.dat"));
    EXPECT_EQ(CFG_CfgTransDatExit("success", pstLocal), CFG_OK);
    EXPECT_EQ(Value(STATUS_EX, CFG_TRANS_RESULT), "failed");
}

TEST_F(TranslationTest, AnInterruptedTranslationIsRecordedOnce)
{
    // A translation counts as interrupted only if its stage is still running while no timer runs
    // for it. With a timer it is alive, and a finished one keeps its stage and result.
    const struct {
        const char *szStage, *szAfter;
        uint8_t ucRuns;
    } CASES[] = {{"running", "abort", 0}, {"running", "running", 1}, {"finish", "finish", 0}};
    EXPECT_EQ(CFG_UpdateCfgTransStatusOnStage3(pstLocal), CFG_OK); // nobody ever asked for one
    EXPECT_FALSE(Exists(STATUS));
    for (const auto &stCase : CASES) {
        SCOPED_TRACE(stCase.szStage);
        Put(STATUS, std::string("Translate stage:") + stCase.szStage + "\r\nTranslate result:?\r\n");
        pstLocal->stRestore.ucTransTimerRunning = stCase.ucRuns;
        EXPECT_EQ(CFG_UpdateAbortStatusBackupGone(pstLocal), CFG_OK);
        EXPECT_EQ(Value(STATUS, CFG_TRANS_STAGE), stCase.szAfter);
        // One side is made a std::string so that the texts are compared and not their addresses.
        EXPECT_EQ(Value(STATUS, CFG_TRANS_RESULT), stCase.szAfter == std::string("abort") ? "-" : "?");
    }
}

// The translator's answer, as soon as somebody waits for it.
void SendResult(const char *szResult)
{
    CFG_CFG2DB_RESULT_MSG stMsg;
    // The fill leaves no zero byte in the other fields, so the receiver must respect their sizes.
    // strncpy pads the result field with zeros up to its end.
    memset(static_cast<void *>(&stMsg), 'x', sizeof(stMsg)); // texts may end with their fields
    strncpy(stMsg.szServiceResult, szResult, sizeof(stMsg.szServiceResult));
    mqd_t iQueue = -1;
    // The task creates its queue in its own time, so opening is tried again every millisecond, up
    // to 120000 times.
    for (int n = 0; n < 120000 && iQueue < 0; ++n) {
        iQueue = mq_open(CFG_TRANS_QUEUE, O_WRONLY);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    ASSERT_GE(iQueue, 0);
    EXPECT_EQ(mq_send(iQueue, reinterpret_cast<char *>(&stMsg), sizeof(stMsg), 0), 0);
    mq_close(iQueue);
    // The caller looks at the outcome right after this, so the task must have ended first.
    for (int n = 0; n < 120000 && KEL_TaskIdGet(CFG_TRANS_TASK) != UINT32_MAX; ++n)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_EQ(KEL_TaskIdGet(CFG_TRANS_TASK), UINT32_MAX);
}

TEST_F(TranslationTest, TheResultEndsTheTaskAndIsFetched)
{
    for (const char *szResult : {"it is a success", ""}) {
        SCOPED_TRACE(szResult);
        Put(STATUS, RUNNING);
        ASSERT_EQ(CFG_StartUpdateCfg2DBStatusTimer(pstLocal), CFG_OK);
        ASSERT_EQ(CFG_StartCfgTransDatThread(pstLocal), 0u);
        const uint32_t uiTask = KEL_TaskIdGet(CFG_TRANS_TASK);
        // A second start while the task is waiting is accepted but changes nothing: the task keeps
        // its id.
        EXPECT_EQ(CFG_StartCfgTransDatThread(pstLocal), 0u);
        EXPECT_EQ(KEL_TaskIdGet(CFG_TRANS_TASK), uiTask);
        PLT_Advance(30000);
        EXPECT_EQ(Requests(), Classes{CFG_CLASS_TRANS_COPY});

        SendResult(szResult);
        // The result itself leads to one more copy request, without waiting for the timer.
        EXPECT_EQ(Requests(), Classes{CFG_CLASS_TRANS_COPY});
        // The fixture only records the copy request, so after a success the stage gets no further
        // than running.
        EXPECT_EQ(Value(STATUS, CFG_TRANS_STAGE), *szResult ? "running" : "abort");
        PLT_Advance(90000); // nothing asks for progress any more
        EXPECT_EQ(Requests(), Classes{});
        EXPECT_EQ(pstLocal->stRestore.stTransStatusTimer.hTimer, 0u);
    }
}

// A master without a peer aborts at once. With a peer it aborts after the grace period, even if
// the overload has ended by then, while a standby drops the abort when the overload ends in time.
TEST_F(TranslationTest, AnOverloadAbortsTheTranslationAfterAGracePeriod)
{
    constexpr uint32_t PEER = 0x80CB0201, BEGINS = 1, ENDS = 2;
    const struct {
        const char *szWhat;
        CFG_HA_ROLE enRole;
        uint32_t uiPeer, uiSubsType;
        bool bEnds;
        Classes atOnce, later;
    } CASES[] = {
        {"alone", CFG_HA_ROLE_MASTER, 0, 0, false, {CFG_CLASS_TRANS_ABORT}, {}},
        {"with a standby", CFG_HA_ROLE_MASTER, PEER, 0, true, {}, {CFG_CLASS_TRANS_ABORT}},
        {"standby", CFG_HA_ROLE_STANDBY, PEER, 0, false, {}, {CFG_CLASS_TRANS_ABORT}},
        {"standby, soon over", CFG_HA_ROLE_STANDBY, PEER, 0, true, {}, {}},
        {"another kind of notice", CFG_HA_ROLE_MASTER, 0, 1, false, {}, {}},
    };
    for (const auto &stCase : CASES) {
        SCOPED_TRACE(stCase.szWhat);
        pstLocal->stBackupCb.HaRole = stCase.enRole;
        pstLocal->PeerCid = stCase.uiPeer;
        auto Notice = [&](uint32_t uiState) {
            // The second value is the kind of notice and the last one the state; a kind other than
            // 0 must be ignored.
            const uint32_t auiData[] = {1, stCase.uiSubsType, 0, 0, uiState};
            PLT_PostHa(PLT_HA_SUBS_OVERLOAD, auiData, sizeof(auiData));
        };
        Notice(BEGINS);
        EXPECT_EQ(Requests(), stCase.atOnce);
        if (stCase.bEnds)
            Notice(ENDS);
        // Runs well past the grace period, so an empty list means that no abort is coming any
        // more.
        PLT_Advance(90000);
        EXPECT_EQ(Requests(), stCase.later);
    }
}

// It takes both to hold the virtual systems back: the board is the translator and the file is a
// text. With x.dat the translator starts them as usual.
TEST_F(TranslationTest, VirtualSystemsStartUnlessATextIsTranslated)
{
    setenv("SWM_CFG_FILE_NAME", "x.cfg", 1);
    EXPECT_TRUE(CFG_CheckCfg2DBVsStart(pstLocal));
    BeTranslator();
    EXPECT_FALSE(CFG_CheckCfg2DBVsStart(pstLocal));
    setenv("SWM_CFG_FILE_NAME", "x.dat", 1);
    EXPECT_TRUE(CFG_CheckCfg2DBVsStart(pstLocal));
}

TEST_F(TranslationTest, ASaveOfTheTranslatorKeepsItsDatabase)
{
    CFG_SAVE_CONTEXT stSave{};
    strcpy(stSave.szTmpDir, "home/tmp");
    for (const char *szName : {"device.sys", "qebcfg.cfg", "config.dat"})
        Put(std::string("home/tmp/") + szName, szName);
    // The same call is made twice, first as an ordinary board, where the files must stay, then as
    // the translator, where only the database is left.
    EXPECT_EQ(CFG_DeleteSaveCfgFileForCfg2DB(&stSave, pstLocal), CFG_OK);
    EXPECT_TRUE(Exists("home/tmp/device.sys"));
    BeTranslator();
    EXPECT_EQ(CFG_DeleteSaveCfgFileForCfg2DB(&stSave, pstLocal), CFG_OK);
    EXPECT_FALSE(Exists("home/tmp/device.sys") || Exists("home/tmp/qebcfg.cfg"));
    EXPECT_TRUE(Exists("home/tmp/config.dat"));
}

} // namespace
