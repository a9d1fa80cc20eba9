// Applications fetch their databases and verification codes from the ADM.
#include "query/application/file_request.h"

#include <optional>

#include "backup/execute.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/application_message.h"
#include "frame/peer/os_node.h"
#include "query/application/adm_choice.h"
#include "query/application/file_request_repeat.h"
#include "session/lock/lock.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/agents.h"

namespace
{

constexpr uint16_t APPDB = CFG_BLOCK_APPDB_FILE, VERICODE = CFG_BLOCK_VERICODE_FILE;
constexpr uint32_t BOARD_1 = 71, BOARD_2 = 72, ELSEWHERE = 73;

struct FileRequest {
    uint16_t usBlock = APPDB;
    std::vector<uint32_t> locations = {BOARD_1};
    uint16_t usType = 1;
    std::optional<uint16_t> num = {};
    uint16_t usSecondBlock = 0;
};

class FileRequestTest : public SessionTest
{
protected:
    void SetUp() override
    {
        SessionTest::SetUp();
        CFG_RequestAppdbMsgList_Init(pstLocal);
        CFG_InitBackupTransQueue(pstLocal);
        ASSERT_EQ(CFG_CreateLocStatusTbl(pstLocal->uiDepDbId, pstLocal), CFG_OK);
        for (uint32_t uiLocId : {BOARD_1, BOARD_2}) {
            const CFG_LOC_STATUS_REC stLoc = {uiLocId, pstLocal->uiLrID, 0, 1};
            PLT_SetLocStatus(&stLoc);
        }
        const CFG_LOC_STATUS_REC stVs = {ELSEWHERE, pstLocal->uiLrID, 7, 1};
        PLT_SetLocStatus(&stVs);
        app.emplace(207);
        adm.emplace(205);
        SimpleParallelSelecter_AddOne(&pstLocal->stHa.stAdm, adm->id);
        pstLocal->AdmState = 2;
        uiSessions = SessionNum();
    }

    void TearDown() override
    {
        CFG_OsNodeListFree(pstLocal);
        CFG_DestroyAllBackupTrans(pstLocal);
        SessionTest::TearDown();
    }

    // Sends a request and returns how many answers the application has got since the last one.
    size_t Ask(const FileRequest &request, uint32_t transNo = 0)
    {
        DMS_MSG *msg = nullptr;
        EXPECT_EQ(CMF_CreateInitMsg(CFG_APPCFGI_GET_CFGFILE, app->id, &msg), 0u);
        std::vector<uint16_t> data = {request.usType,
                                      request.num.value_or(static_cast<uint16_t>(request.locations.size()))};
        for (uint32_t uiLocId : request.locations)
            data.insert(data.end(), {static_cast<uint16_t>(uiLocId), static_cast<uint16_t>(uiLocId >> 16)});
        CMF_AddBlock(msg, request.usBlock, static_cast<uint16_t>(data.size() * 2), data.data());
        if (request.usSecondBlock)
            CMF_AddBlock(msg, request.usSecondBlock, 4, data.data());
        uiTransNo = transNo ? transNo : uiTransNo + 1;
        msg->uiTransNoBe = __builtin_bswap32(uiTransNo);
        const size_t before = app->answers.size();
        app->Send(msg, CFG_CID, 0x0100);
        PLT_RunUntilIdle(5000);
        return app->answers.size() - before;
    }
    // The ADM answers its last request.
    void Answer(uint16_t usFiles)
    {
        const TestAgent::Answer request = adm->answers.back();
        const uint16_t usBlock = request.At<uint16_t>(40);
        std::vector<uint8_t> block = {static_cast<uint8_t>(usBlock), 0, 8, 0, 1, 0, 0, 0, 9, 8, 7, 6};
        block[6] = static_cast<uint8_t>(usFiles);
        DMS_MSG *msg = adm->Make(CFG_CFGI_GET_CFGFILE, request.Head().usSessionId, CFG_MSGTRANS_TYPE_TER_RSP, block, 1);
        msg->uiTransNoBe = request.Head().uiTransNo;
        adm->Send(msg);
        PLT_RunUntilIdle(5000);
    }
    uint16_t FilesTold() const { return app->answers.back().At<uint16_t>(50); }
    uint32_t TransNoTold() const { return __builtin_bswap32(app->answers.back().At<uint32_t>(4)); }
    bool IsLocked() const { return pstDomain->stCfgLock.usShareNum != 0; }
    uint32_t Kept() const { return pstLocal->pstWaitQueue[pstDomain->AppQID].stMsgList.uiCount; }
    uint32_t AtAdm() const { return pstLocal->stQuery.uiCfgFileReqNum; }
    void ExpectNothingHeld() const
    {
        EXPECT_FALSE(IsLocked());
        EXPECT_EQ(SessionNum(), uiSessions);
        EXPECT_EQ(AtAdm(), 0u);
    }

    static constexpr uint32_t CFG_CID = 0x80CB0101;
    std::optional<TestAgent> app, adm;
    uint32_t uiTransNo = 500, uiSessions = 0;
};

TEST_F(FileRequestTest, WhatCannotBeServedIsRefusedAtOnce)
{
    const FileRequest REFUSED[] = {
        {.locations = {}},     {.usType = 4},
        {.num = 65535},                                             // more than the message holds
        {.usSecondBlock = 20}, {.locations = {BOARD_1, ELSEWHERE}}, // of two domains
        {.locations = {999}},  {.usBlock = VERICODE, .num = 65535},
    };
    for (const FileRequest &request : REFUSED) {
        SCOPED_TRACE(&request - REFUSED);
        ASSERT_EQ(Ask(request), 1u);
        EXPECT_EQ(app->answers.back().At<uint16_t>(44), request.usBlock);
        EXPECT_EQ(FilesTold(), 0u);
        ExpectNothingHeld();
    }
    pstLocal->CompState = CFG_COMP_STATE_ADM_DATA_READY_WAIT;
    EXPECT_EQ(Ask({}), 0u) << "too early: the application asks again";
    EXPECT_EQ(adm->answers.size(), 0u);
}

TEST_F(FileRequestTest, TheAdmsAnswerIsKeptForThoseWhoAskAgain)
{
    EXPECT_EQ(Ask({.usSecondBlock = 19}), 0u);
    ASSERT_EQ(adm->answers.size(), 1u);
    EXPECT_EQ(adm->answers[0].At<uint16_t>(40), CFG_BLOCK_ADM_APPDB_FILE);
    EXPECT_EQ(adm->answers[0].At<uint16_t>(52), 160u);
    EXPECT_TRUE(IsLocked());
    EXPECT_EQ(Ask({.usSecondBlock = 19}, uiTransNo), 0u);
    EXPECT_EQ(adm->answers.size(), 1u) << "the ADM is at work already";

    Answer(2);
    ASSERT_EQ(app->answers.size(), 1u);
    EXPECT_EQ(app->answers[0].At<uint16_t>(44), APPDB);
    EXPECT_EQ(FilesTold(), 2u);
    ExpectNothingHeld();

    EXPECT_EQ(Ask({}, uiTransNo), 1u);
    EXPECT_EQ(FilesTold(), 2u);
    EXPECT_EQ(adm->answers.size(), 1u);
    PLT_Advance(CFG_KEPT_ANSWER_MS + 1000);
    EXPECT_EQ(Kept(), 0u);
    EXPECT_EQ(Ask({}, uiTransNo), 0u);
    EXPECT_EQ(adm->answers.size(), 2u) << "forgotten by now";
    Answer(1);
    EXPECT_EQ(Ask({}), 0u);
    EXPECT_EQ(adm->answers.size(), 3u) << "a new request gets new files";
    Answer(0);
    EXPECT_EQ(Kept(), 0u);
    ExpectNothingHeld();
}

TEST_F(FileRequestTest, ALateAnswerEndsNothingThatBelongsToOthers)
{
    Ask({});
    PLT_Advance(1801000);
    ASSERT_EQ(app->answers.size(), 1u);
    EXPECT_EQ(FilesTold(), 0u);
    ExpectNothingHeld();

    const TestAgent::Answer old = adm->answers.back();
    Ask({});
    adm->answers.push_back(old);
    Answer(1);
    EXPECT_EQ(app->answers.size(), 1u);
    EXPECT_EQ(AtAdm(), 1u);
    EXPECT_TRUE(IsLocked());
}

TEST_F(FileRequestTest, ARequestThatWaitsForTheLockHoldsNothing)
{
    CFG_LOCK_REQ stLock{};
    ASSERT_EQ(CFG_SetLockEvent(1, CFG_LOCK_EXCLUSIVE, CFG_LOCKEVT_EDIT_CONFIG, &stLock, pstLocal), CFG_OK);
    ASSERT_EQ(CFG_Lock(pstLocal->uiLrID, 0, &stLock, pstLocal), CFG_OK);
    EXPECT_EQ(Ask({}), 0u);
    EXPECT_EQ(Ask({}, uiTransNo), 0u);
    EXPECT_EQ(adm->answers.size(), 0u);
    pstLocal->stQuery.uiCfgFileReqNum = 1; // somebody else's
    PLT_Advance(3601000);
    EXPECT_EQ(AtAdm(), 1u);
    ASSERT_EQ(app->answers.size(), 1u);
    EXPECT_EQ(FilesTold(), 0u);

    EXPECT_EQ(Ask({}), 0u);
    ASSERT_EQ(CFG_UnLock(pstLocal->uiLrID, 0, 1, CFG_UNLOCK_PLAIN, pstLocal), CFG_OK);
    Ask({.usType = 9}); // any message lets the waiting ones run
    EXPECT_EQ(adm->answers.size(), 1u);
}

TEST_F(FileRequestTest, DuringAnUpgradeTheLastAnswerStartsTheNextStep)
{
    pstLocal->CompState = CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU;
    Ask({});
    Ask({.locations = {BOARD_2}});
    Answer(1);
    EXPECT_EQ(pstLocal->stBuildrunDelayTimer.hTimer, 0u);
    adm->answers.pop_back();
    Answer(1);
    EXPECT_NE(pstLocal->stBuildrunDelayTimer.hTimer, 0u);
}

TEST_F(FileRequestTest, VerificationCodesAreMadeOnceForTheSameLocations)
{
    const FileRequest both = {.usBlock = VERICODE, .locations = {BOARD_1, BOARD_2}};
    EXPECT_EQ(Ask(both), 0u);
    EXPECT_EQ(Ask(both), 0u);
    EXPECT_EQ(adm->answers.size(), 1u);
    EXPECT_FALSE(IsLocked());
    Answer(2);
    EXPECT_EQ(app->answers.size(), 1u);
    EXPECT_EQ(Ask(both), 1u);
    EXPECT_EQ(FilesTold(), 2u);
    EXPECT_EQ(TransNoTold(), uiTransNo) << "the application knows its own number only";
    EXPECT_EQ(Ask({.usBlock = VERICODE}), 0u);
    EXPECT_EQ(adm->answers.size(), 2u) << "other locations, other files";
    Answer(0);
    EXPECT_EQ(FilesTold(), 0u);
    EXPECT_EQ(Ask({.usBlock = VERICODE}), 0u) << "nothing to tell for a while";
    PLT_Advance(CFG_KEPT_ANSWER_MS + 1000);
    EXPECT_EQ(Kept(), 0u);
    ExpectNothingHeld();
}

TEST_F(FileRequestTest, DuringAnUpgradeTheOtherPlanesAdmServes)
{
    TestAgent slave(205, 2);
    pstLocal->uiIssuState = 2;
    pstLocal->uiIssuSubState = 3;
    DEP_SetWorkPolicy4GetAppdb(0);
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_MASTER;
    pstLocal->stBackupCb.IsSupportHA = 1;
    pstLocal->stBackupCb.HaState = CFG_HA_STATE_VALID;
    pstLocal->stBackupCb.BatchState = CFG_BATCH_END;
    EXPECT_EQ(Ask({}), 1u) << "it is not ready";
    ExpectNothingHeld();
    pstLocal->uiSlaveAdmIssuReady = 1;
    SimpleParallelSelecter_AddOne(&pstLocal->stHa.stStandbyAdm, slave.id);
    TestAgent standby(203, 2);
    pstLocal->PeerCid = standby.id;
    pstLocal->stBackupCb.BatchState = CFG_BATCH_VERIFY;
    EXPECT_EQ(Ask({}), 1u) << "the standby is being filled";
    ExpectNothingHeld();

    pstLocal->stBackupCb.BatchState = CFG_BATCH_END;
    EXPECT_EQ(Ask({}), 0u);
    EXPECT_EQ(slave.answers.size(), 0u) << "the standby does not know the session yet";
    const CFG_WAIT_MSG_BUF *pstContext =
        ListHead<CFG_WAIT_MSG_BUF>(pstLocal->pstWaitQueue[pstDomain->AppQID].stMsgList);
    ASSERT_TRUE(pstContext);
    EXPECT_EQ(CFG_ProcBakRspRslt(pstContext->uiBakTransId, CFG_OK, pstLocal), CFG_OK);
    PLT_RunUntilIdle(5000);
    EXPECT_EQ(adm->answers.size(), 0u);
    ASSERT_EQ(slave.answers.size(), 1u);
    EXPECT_EQ(AtAdm(), 1u);
    adm->answers = slave.answers;
    Answer(1);
    EXPECT_EQ(FilesTold(), 1u);
    ExpectNothingHeld();
}

TEST_F(FileRequestTest, ARequestThatTheStandbyCannotFollowIsRefused)
{
    Ask({});
    const uint16_t usSessionId = adm->answers[0].Head().usSessionId;
    const CFG_GETAPPDB_CONTINUE_CTX stCtx = {uiTransNo, usSessionId, pstLocal->uiLrID, 0, pstDomain->AppQID, adm->id};
    EXPECT_EQ(CFG_ContinueProcessGetAppdb(CFG_OK, &stCtx, pstLocal), CFG_OK);
    PLT_RunUntilIdle(5000);
    EXPECT_EQ(adm->answers.size(), 2u);
    EXPECT_EQ(CFG_ContinueProcessGetAppdb(CFG_ERR_SLAVE_BAK_FAIL, &stCtx, pstLocal), CFG_ERR_SLAVE_BAK_FAIL);
    PLT_RunUntilIdle(5000);
    ASSERT_EQ(app->answers.size(), 1u);
    EXPECT_EQ(FilesTold(), 0u);
    EXPECT_EQ(Kept(), 0u);
    ExpectNothingHeld();
    EXPECT_EQ(CFG_ContinueProcessGetAppdb(CFG_OK, &stCtx, pstLocal), CFG_ERR_MSG_CONTEXT_NOT_EXSIT);
}

TEST_F(FileRequestTest, RequestsLeftInTheListEndWithTheirTimer)
{
    DMS_MSG *pstMsg = nullptr;
    ASSERT_EQ(CMF_CreateInitMsg(CFG_APPCFGI_GET_CFGFILE, app->id, &pstMsg), 0u);
    Msg msg(pstMsg);
    CMF_SetSessionID(pstMsg, 1);
    const uint32_t data[] = {1u | 1u << 16, BOARD_1};
    CMF_AddBlock(pstMsg, APPDB, sizeof(data), data);
    pstMsg->uiTransNoBe = __builtin_bswap32(77);
    CFG_WAIT_MSG_BUF *apstEntry[2]{}, *pstFirst = nullptr;
    for (CFG_WAIT_MSG_BUF *&pstEntry : apstEntry)
        ASSERT_EQ(CFG_InsertAppDBRequstMsg2Queue(pstMsg, pstLocal, 1, &pstEntry), CFG_OK);
    EXPECT_EQ(Ask({}, 77), 0u) << "it waits already";
    EXPECT_EQ(adm->answers.size(), 0u);
    EXPECT_EQ(CFG_RemoveAppdbMsg_FromMsgList(apstEntry[0], pstLocal), CFG_OK);
    CFG_GetFirstAppdbRequestMsg_FromMsgList(&pstFirst, pstLocal);
    EXPECT_EQ(pstFirst, apstEntry[1]);
    PLT_Advance(1801000);
    CFG_GetFirstAppdbRequestMsg_FromMsgList(&pstFirst, pstLocal);
    EXPECT_EQ(pstFirst, nullptr);
}

} // namespace
