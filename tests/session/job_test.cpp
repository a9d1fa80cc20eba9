// Jobs in several steps: their time limits, the initialisation of configuration that runs as such
// a job, and their end when the command line goes away.
#include <optional>

#include "file/operation/operation_row.h"
#include "frame/entry/dispatch.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/queue/app_context.h"
#include "session/app_trans.h"
#include "session/cli_gone.h"
#include "session/config_init_all.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/component.h"

namespace
{

// Creates jobs and their steps directly in the component's lists and moves them on by hand: by
// letting time pass, by reporting a step's result or by taking the command line away. Requests
// that the component sends to itself are caught by onMessage and noted in asked, and EndStep later
// plays the part of whoever would have done the work. The ends of steps made by NewStep are
// collected in ends. Most tests close by counting jobs, steps and timers, since a leftover would
// keep running into later work.
constexpr uint16_t OWNER = 40, COMMAND_LINE = 41;
constexpr uint16_t OTHER_JOB = 99; // a kind that nobody owns: it just ends
constexpr uint32_t ACTION_INIT_ALL = 0x08156098;

class Job : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        application.emplace();
        AddSession(OWNER);
        // What the component asks of itself is answered by the test.
        onMessage = [this](DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal) {
            // Timer messages still go to the component, because the time limits tested here take
            // effect through them.
            if (DMS_QEB_MSG_GET_INTF(pstMsg) == CFG_INTF_TIMER)
                return CFG_CompMsgProc(pstMsg, pstLocal);
            // Two calls reach the second atom, whose class says what is asked for. Returning
            // CFG_OK only accepts the request; the result of the work comes later through EndStep.
            CMF_ATOM *pstAtom = nullptr; // behind the block that names the domain
            if (CMF_GetNextAtom(pstMsg, &pstAtom) == CFG_OK && CMF_GetNextAtom(pstMsg, &pstAtom) == CFG_OK)
                asked.push_back(pstAtom->uiClassId);
            return CFG_OK;
        };
    }

    void TearDown() override
    {
        // Destroying a step takes it off the list, which is what ends this loop. It has to happen
        // while the fixture lives, since pfnEnd writes into ends.
        while (auto *pstStep = ListHead<CFG_SUB_TRANS_CTX>(pstLocal->stSubTransList)) // what a job has left to others
            CFG_DestroySubTransMsgContext(pstStep, CFG_ERR_OPERATION_CANCELED, pstLocal);
        ComponentTest::TearDown();
    }

    Msg Action(uint32_t uiClassId, const std::vector<uint8_t> &record)
    {
        DMS_MSG *pstMsg = nullptr;
        EXPECT_EQ(CMF_CreateInitMsg(2, application->id, &pstMsg), CFG_OK);
        CMF_SetSessionID(pstMsg, OWNER);
        EXPECT_EQ(CMF_AddAtom(pstMsg, 11, uiClassId, static_cast<uint32_t>(record.size()), record.data(), 2), CFG_OK);
        return Msg(pstMsg);
    }
    // Puts the bytes that the agent has kept back into a message, because CMF_GetMsgResult reads a
    // message and not a vector. The interface is set by hand on this copy.
    static uint32_t ResultOf(const TestAgent::Answer &answer)
    {
        Msg msg(CFG_MsgCreate(CID, static_cast<uint32_t>(answer.body.size())));
        memcpy(msg.get(), answer.body.data(), answer.body.size());
        CFG_CommMsgRecvIIDSet(msg.get(), CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
        return CMF_GetMsgResult(msg.get());
    }
    // The action message is released on return while the job lives on. Two jobs at the same time
    // are given different transaction ids, such as 7 and 8.
    CFG_APP_TRANS_CTX *NewJob(uint16_t usType, uint32_t uiTransId = 7)
    {
        Msg action = Action(ACTION_INIT_ALL, std::vector<uint8_t>(8));
        CFG_APP_TRANS_CTX *pstJob = nullptr;
        EXPECT_EQ(CFG_CreateAppTransMsgContext(action.get(), OWNER, uiTransId, usType, &pstJob, pstLocal), CFG_OK);
        return pstJob;
    }
    CFG_SUB_TRANS_CTX *NewStep(CFG_APP_TRANS_CTX *pstJob, uint32_t uiNo, uint32_t uiMs = 5000)
    {
        CFG_SUB_TRANS_CTX *pstStep = nullptr;
        EXPECT_EQ(CFG_CreateSubTransMsgContext(pstJob, 1, uiNo, uiMs, &pstStep, pstLocal), CFG_OK);
        pstStep->pvPrivate = this;
        // A plain function pointer cannot capture, so the fixture travels in pvPrivate. A step
        // that ends twice would show as a second entry in ends.
        pstStep->pfnEnd = [](void *pvTest, DMS_MSG **, uint32_t uiRet, CFG_LOCAL_DATA *) {
            static_cast<Job *>(pvTest)->ends.push_back(uiRet);
        };
        return pstStep;
    }
    uint32_t Jobs() { return pstLocal->stAppTransList.uiCount; }
    uint32_t Steps() { return pstLocal->stSubTransList.uiCount; }

    // Starts an initialisation as the action does.
    uint32_t StartInit(uint32_t uiClearMode)
    {
        std::vector<uint8_t> record(8);
        // The way to initialise is the second 32-bit word of the record, bytes 4 to 7; the first
        // word stays 0.
        memcpy(&record[4], &uiClearMode, 4);
        Msg action = Action(ACTION_INIT_ALL, record);
        CFG_APP_TRANS_CTX *pstJob = nullptr;
        CMF_ATOM *pstAtom = nullptr;
        CMF_GetNextAtom(action.get(), &pstAtom);
        // The id is raised for each start, beginning with 101, so that no start in a test repeats
        // an earlier id.
        CFG_CreateAppTransMsgContext(action.get(), OWNER, ++lastJob, CFG_APP_TRANS_CONFIGINITALL, &pstJob, pstLocal);
        asked.clear();
        uint32_t uiRet = CFG_ActionConfigInitAllProc(pstJob, action.get(), pstAtom, pstLocal);
        // When the start is refused, the job still belongs to the caller and is ended here. After
        // a successful start it lives until its steps are done.
        if (uiRet)
            CFG_DestoryAppTransMsgContext(pstJob, uiRet, pstLocal);
        PLT_RunUntilIdle(5000);
        return uiRet;
    }
    void EndStep(uint32_t uiResult)
    {
        // Exactly one step may be open, or it would be unclear whose result is reported. The queue
        // runs afterwards because a finished step can lead to a further request or to the job's
        // end.
        ASSERT_EQ(Steps(), 1u);
        CFG_SubTransSchduler(ListHead<CFG_SUB_TRANS_CTX>(pstLocal->stSubTransList), CFG_SUB_EVT_FINISH, uiResult,
                             nullptr, pstLocal);
        PLT_RunUntilIdle(5000);
    }
    CFG_CONFIG_INIT_CTX &Init() { return pstLocal->stSession.stConfigInit; }

    std::optional<TestAgent> application;
    std::vector<uint32_t> asked, ends;
    uint32_t lastJob = 100;
};

TEST_F(Job, EndsWithItsStep)
{
    CFG_APP_TRANS_CTX *pstJob = NewJob(OTHER_JOB);
    CFG_SUB_TRANS_CTX *pstStep = NewStep(pstJob, 5);
    PLT_Advance(4000);
    // The step's 5000 ms begin anew at 4000 and so run out at 9000. Without this the next check,
    // at 8000, would come too late.
    EXPECT_EQ(CFG_SubTransSchduler(pstStep, CFG_SUB_EVT_CONTINUE, CFG_OK, nullptr, pstLocal), CFG_OK);
    PLT_Advance(4000); // a sign of life has given it new time
    EXPECT_EQ(Jobs(), 1u);
    PLT_Advance(1000); // who works on it is told, and may still say that it is done
    EXPECT_EQ(Jobs(), 1u);
    // At 19000 the time after the warning is over as well. The step ends with the time-out, once,
    // and takes its job along.
    PLT_Advance(10000);
    EXPECT_EQ(Jobs() + Steps(), 0u);
    EXPECT_EQ(ends, std::vector<uint32_t>{CFG_ERR_MSG_PROC_TIME_OUT});
}

TEST_F(Job, ItsEndLeavesTheStepsOfOthersAlone)
{
    CFG_APP_TRANS_CTX *pstJob = NewJob(OTHER_JOB), *pstOther = NewJob(OTHER_JOB, 8);
    NewStep(pstOther, 0); // numbers begin anew at 0, which also means "none yet"
    // This job has no step of its own. Looking for number 0 without regard to the job would find
    // the step of the other one.
    EXPECT_EQ(CFG_DestoryAppTransMsgContext(pstJob, CFG_OK, pstLocal), CFG_OK);
    EXPECT_EQ(Steps(), 1u);
    EXPECT_EQ(CFG_DestoryAppTransMsgContext(pstOther, CFG_OK, pstLocal), CFG_OK);
    EXPECT_EQ(Steps(), 0u);
    EXPECT_EQ(ends.size(), 1u);

    NewJob(OTHER_JOB);
    // A job without steps is still limited by a time of its own, and its timer goes with it.
    PLT_Advance(CFG_APP_TRANS_MS);
    EXPECT_EQ(Jobs(), 0u);
    EXPECT_EQ(pstLocal->stTimerList.uiCount, 0u);
}

TEST_F(Job, ARollbackEndsWithItsCommandLine)
{
    CFG_SESSION_CB *pstCli = AddSession(COMMAND_LINE);
    pstCli->uiRollbackMark = 1;
    pstLocal->stRollback.stShared.Worksession = OWNER;
    pstLocal->stRollback.stShared.TempSessionForCli = COMMAND_LINE + 1;
    NewStep(NewJob(CFG_APP_TRANS_ROLLBACK), 5);
    EXPECT_EQ(CFG_ProcOnCliUnavail(pstCli, pstLocal), CFG_OK); // another one works for it
    EXPECT_EQ(Steps(), 1u);
    // Now the session that goes away is the one at work, so both step and job end, with the
    // command line's absence as the reason.
    pstLocal->stRollback.stShared.TempSessionForCli = COMMAND_LINE;
    EXPECT_EQ(CFG_ProcOnCliUnavail(pstCli, pstLocal), CFG_OK);
    EXPECT_EQ(ends, std::vector<uint32_t>{CFG_INFO_CLI_UNAVAILABLE});
    EXPECT_EQ(Jobs() + Steps(), 0u);
}

TEST_F(Job, AnInitialisationByUndoReportsHowItWent)
{
    // Pairs the result of the step with the state that the initialisation ends in. 0x1234 stands
    // for an error without a state of its own and gives the general failure.
    constexpr struct {
        uint32_t uiResult, uiState;
    } CASES[] = {
        {CFG_OK, CFG_INITALL_DONE},
        {CFG_ERR_SYSTEM_BUSY, CFG_INITALL_REFUSED},
        {CFG_ERR_NOT_ENOUGH_DISK_SPACE, CFG_INITALL_NO_SPACE},
        {CFG_ERR_MALLOC_FAILED, CFG_INITALL_NO_MEMORY},
        {CFG_ERR_OPERATION_CANCELED, CFG_INITALL_CANCELED},
        {0x1234, CFG_INITALL_FAILED},
    };
    for (const auto &stCase : CASES) {
        ASSERT_EQ(StartInit(stCase.uiResult ? CFG_INITALL_ROLLBACK : 5), CFG_OK); // an unknown way is this one
        EXPECT_EQ(asked, std::vector<uint32_t>{0x08154164});
        EXPECT_EQ(Init().uiState, CFG_INITALL_RUNNING);
        EndStep(stCase.uiResult);
        EXPECT_EQ(Init().uiState, stCase.uiState) << std::hex << stCase.uiResult;
        // Also a condition for the next case, as EndStep insists on a single open step.
        EXPECT_EQ(Jobs() + Steps() + pstLocal->stTimerList.uiCount, 0u);
    }
}

TEST_F(Job, AnInitialisationByRebootHoldsTheConfigurationUntilItFails)
{
    ASSERT_EQ(StartInit(CFG_INITALL_REBOOT), CFG_OK);
    EXPECT_EQ(asked, std::vector<uint32_t>{0x08156188});
    // The exclusive lock is taken at the start and spans both steps. It is given back when the
    // second one fails, so that work can go on without the reboot.
    EXPECT_EQ(pstDomain->stCfgLock.usExclusiveNum, 1);
    EndStep(CFG_OK); // the data are gone: now the reboot
    // The same request that an initialisation by undo sends as its only one; here it follows the
    // first step's success.
    EXPECT_EQ(asked.back(), 0x08154164u);
    EXPECT_EQ(Init().uiState, CFG_INITALL_RUNNING);
    EXPECT_EQ(pstDomain->stCfgLock.usExclusiveNum, 1);
    EndStep(0x1234);
    EXPECT_EQ(Init().uiState, CFG_INITALL_FAILED);
    EXPECT_EQ(pstDomain->stCfgLock.usExclusiveNum, 0);
    EXPECT_EQ(Jobs(), 0u);
}

TEST_F(Job, AScriptRunsOnceMoreWhenItHasChangedSomething)
{
    pstLocal->DbmsState = CFG_PARTNER_DATA_READY;
    DEP_VsCommCBInsert(pstLocal->uiLrID, 0, pstLocal);
    constexpr uint32_t ACTION_SCRIPT = 0x08156190, RUN_COMMANDS = 0x0815609F;
    std::vector<uint8_t> record(20);
    // 40 fits into one byte, so writing the lowest byte of each field is enough; the rest are 0.
    record[8] = OWNER; // in whose name, and who may hold the lock
    record[16] = OWNER;
    uint32_t requests = 0;
    const auto Start = [&] {
        Msg action = Action(ACTION_SCRIPT, record);
        // The action is handed over by a direct call and not sent, so sender and receiver are
        // entered by hand. The answer finds its way to the application by them.
        CFG_CommMsgSendIdSet(action.get(), application->id);
        CFG_CommMsgRecvIdSet(action.get(), CID);
        action->uiTransNoBe = ++requests;
        CMF_ATOM *pstAtom = nullptr;
        CMF_GetNextAtom(action.get(), &pstAtom);
        uint32_t uiRet = CFG_ActionQebConfigInitProc(action.get(), pstAtom, pstLocal);
        PLT_RunUntilIdle(5000);
        return uiRet;
    };
    EXPECT_EQ(Start(), CFG_ERR_SYSTEM_BUSY); // without the lock
    CFG_LOCK_REQ stReq{};
    // The lock is taken in OWNER's name, the same session that the record names, and it stays for
    // all the cases below.
    CFG_SetLockEvent(OWNER, CFG_LOCK_EXCLUSIVE, CFG_ERR_IS_INNER_CONFIG, &stReq, pstLocal);
    ASSERT_EQ(CFG_Lock(pstLocal->uiLrID, 0, &stReq, pstLocal), CFG_OK);

    // A constexpr table cannot hold vectors with contents, hence functions that make them. The
    // last run's result is the answer: success and then 0x1234 gives 0x1234, while a first run
    // that is cancelled is not followed by a second.
    constexpr struct {
        std::vector<uint32_t> (*pfnResults)(); // of each run
        uint32_t uiAnswer;
    } CASES[] = {
        {[] {
             return std::vector<uint32_t>{CFG_OK, CFG_OK};
         },
         CFG_OK},
        {[] {
             return std::vector<uint32_t>{CFG_OK, 0x1234};
         },
         0x1234},
        {[] { return std::vector<uint32_t>{CFG_ERR_OPERATION_CANCELED}; }, CFG_ERR_OPERATION_CANCELED},
    };
    for (const auto &stCase : CASES) {
        asked.clear();
        application->answers.clear();
        ASSERT_EQ(Start(), CFG_OK);
        EXPECT_EQ(Start(), CFG_ERR_SYSTEM_BUSY); // one at a time
        Init().usCfgInitSsnId = COMMAND_LINE;    // the command line has opened its session
        EXPECT_EQ(CFG_CheckCommitLockForConfigInit(pstLocal->uiLrID, 0, COMMAND_LINE, pstLocal), CFG_OK);
        // Holding the lock does not help OWNER here: while the script runs, commits are left to
        // the session that the command line has opened for it.
        EXPECT_EQ(CFG_CheckCommitLockForConfigInit(pstLocal->uiLrID, 0, OWNER, pstLocal), CFG_ERR_COMMIT_FAILED);
        const std::vector<uint32_t> results = stCase.pfnResults();
        for (uint32_t uiResult : results) {
            EXPECT_TRUE(application->answers.empty());
            // The raised number is the change that leads from the first run to the second. The
            // second run raises it too, yet no third one follows.
            DEP_VsConfigIDInc(pstLocal->uiLrID, 0, 1, 0); // each run changes something
            EndStep(uiResult);
        }
        EXPECT_EQ(asked, std::vector<uint32_t>(results.size(), RUN_COMMANDS));
        EXPECT_EQ(Jobs() + Steps() + pstLocal->stTimerList.uiCount, 0u);
        ASSERT_EQ(application->answers.size(), 1u);
        EXPECT_EQ(ResultOf(application->answers[0]), stCase.uiAnswer);
        EXPECT_EQ(Init().usCfgInitSsnId, CFG_SESSION_NONE);
    }
}

// What a standby has been told is all that it has when it takes over.
TEST_F(Job, TheNewMasterTakesUpAnInterruptedInitialisation)
{
    for (bool bCommitted : {false, true}) {
        ASSERT_EQ(StartInit(CFG_INITALL_ROLLBACK), CFG_OK);
        // Copied while the work is under way, because EndStep below changes the state. The backup
        // record is filled from this copy.
        const CFG_CONFIG_INIT_CTX stMaster = Init();
        CFG_INITALL_BAK stBak{.uiState = stMaster.uiState,
                              .clearMode = stMaster.clearMode,
                              .usCfgInitAllSsnId = stMaster.usCfgInitAllSsnId,
                              .usOwnerSsnId = CFG_SESSION_NONE,
                              .usCfgInitSsnId = 77};
        EndStep(CFG_OK);
        for (uint32_t uiLocalOrder : {1u, 0u}) // there and back
            EXPECT_EQ(CFG_BO_HA_ConfigInitAllBakReverse(sizeof(stBak), &stBak, uiLocalOrder, pstLocal), CFG_OK);
        EXPECT_EQ(CFG_Baktype_ConfigInitAllRestore(sizeof(stBak), &stBak, pstLocal), CFG_OK);
        EXPECT_EQ(Init().uiState, CFG_INITALL_RUNNING);
        EXPECT_EQ(Init().usCfgInitSsnId, 77);

        pstLocal->stBackupCb.PromtPrimaryLockEvt = 112; // the old master's commits are still being ended
        EXPECT_EQ(CFG_StartTimerForCfgInitAllAfterPromptPrimary(pstLocal), CFG_OK);
        // The timer has had time to fire, but the state has to stay as it is while the lock event
        // is set.
        PLT_Advance(3000);
        EXPECT_EQ(Init().uiState, CFG_INITALL_RUNNING);
        // The flag decides between the two outcomes: with it the interrupted work counts as done,
        // without it as cancelled.
        if (bCommitted)
            CFG_CfgInitAllSetCommitFlagAfterPromptPrimary(pstLocal);
        pstLocal->stBackupCb.PromtPrimaryLockEvt = 0;
        PLT_Advance(3000);
        EXPECT_EQ(Init().uiState, bCommitted ? CFG_INITALL_DONE : CFG_INITALL_CANCELED);
        EXPECT_EQ(Init().usCfgInitAllSsnId, CFG_SESSION_NONE);
        EXPECT_EQ(pstLocal->stTimerList.uiCount, 0u);
    }
}

TEST_F(Job, AnInitialisationIsRefusedWhileSomethingElseIsUnderWay)
{
    // Each obstacle is removed before the next one is set up, so that a refusal has a single cause
    // and its code can be told from the others.
    const auto Ask = [this] { return CFG_IsEnableToRunConfigInitAll(pstLocal, pstLocal->uiLrID, 0, OWNER); };
    EXPECT_EQ(Ask(), CFG_ERR_RESERVEDD); // the database partner is not ready
    pstLocal->DbmsState = CFG_PARTNER_DATA_READY;
    DEP_VsCommCBInsert(pstLocal->uiLrID, 0, pstLocal);
    EXPECT_EQ(Ask(), CFG_OK);
    DEP_SetDoingSaveOpFlag(pstLocal->uiLrID, 0, 1);
    EXPECT_EQ(Ask(), CFG_ERR_IS_SAVE);
    DEP_SetDoingSaveOpFlag(pstLocal->uiLrID, 0, 0);
    pstLocal->stBackupCb.BatchState = CFG_BATCH_START;
    EXPECT_EQ(Ask(), CFG_ERR_IS_ON_BATCH_BACKUP);
    pstLocal->stBackupCb.BatchState = 0;
    pstLocal->stTestrun.stShared.enTestrunState = CFG_TESTRUN_RUNNING;
    EXPECT_EQ(Ask(), CFG_ERR_IS_TESTRUN);
}

} // namespace
