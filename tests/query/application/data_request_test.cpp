// Applications ask for their data, and the ADM answers.
#include "query/application/data_request.h"

#include <optional>

#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "ha/partner_connection.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/agents.h"

namespace
{

// One application asks and one ADM answers, with room for two requests at the ADM. The number of
// sessions is noted at the end of the setup, so that tests can show that each request gives back
// its session.
class DataRequestTest : public SessionTest
{
protected:
    void SetUp() override
    {
        SessionTest::SetUp();
        ASSERT_EQ(CFG_CreateAppStatusTbl(pstLocal->uiDepDbId, pstLocal), CFG_OK);
        app.emplace(207);
        adm.emplace(205);
        SimpleParallelSelecter_AddOne(&pstLocal->stHa.stAdm, adm->id);
        pstLocal->stQuery.AppdataProcMaxNum = 2;
        Deploy(app->id, pstLocal->uiLrID);
        uiSessions = SessionNum();
    }
    // Makes a component known as an application of the given logical system; without this its
    // requests are refused.
    static void Deploy(uint32_t uiCid, uint32_t uiLsId)
    {
        const CFG_APP_STATUS_REC stApp = {.hPid = uiCid, .hCid = uiCid, .uiCompType = 207, .uiLsId = uiLsId};
        PLT_SetAppStatus(&stApp);
    }
    // The result that the application is told at once, if any.
    std::optional<uint32_t> Ask(uint32_t uiCid)
    {
        DMS_MSG *msg = nullptr;
        EXPECT_EQ(CMF_CreateInitMsg(CFG_APPCFGI_REQUEST_APPDATA, app->id, &msg), 0u);
        CFG_APPDATA_REQ stBody = {.hAppPid = app->id, .hAppCid = uiCid, .uiAppHaRole = 0, .uiLocId = 3};
        // A mark in the last carried byte. It must arrive at the ADM, at offset 75, and come back
        // to the application in a refusal, at offset 79.
        stBody.aucCarried[19] = 0x5A;
        DMS_MsgLenSet(msg, 84);
        msg->usLenBe = __builtin_bswap16(84);
        msg->uiTransNoBe = __builtin_bswap32(++uiTransNo);
        AppcfgiHead(msg)->usDataLen = sizeof(stBody);
        memcpy(AppcfgiHead(msg) + 1, &stBody, sizeof(stBody));
        const size_t before = app->answers.size();
        app->Send(msg, 0x80CB0101, 0x0100);
        PLT_RunUntilIdle(5000);
        return app->answers.size() > before ? std::optional(Told()) : std::nullopt;
    }
    uint32_t Told() const { return app->answers.back().At<uint32_t>(80); }
    void Answer(const TestAgent::Answer &request, uint32_t uiResult, uint8_t ucPhase = CFG_MSGTRANS_TYPE_TER_RSP)
    {
        // The answer repeats the request from byte 40 on, with the result written over the four
        // bytes at 36 of the rest, which is byte 76 of the request.
        std::vector<uint8_t> body(request.body.begin() + 40, request.body.end());
        memcpy(&body[36], &uiResult, sizeof(uiResult));
        DMS_MSG *msg = adm->Make(CFG_CFGI_REQUEST_APPDATA, request.Head().usSessionId, ucPhase, body, 0);
        // Copied as it is, since both sides hold it in network byte order.
        msg->uiTransNoBe = request.Head().uiTransNo;
        adm->Send(msg);
        PLT_RunUntilIdle(5000);
    }
    uint32_t AtAdm() const { return pstLocal->stQuery.AppdataProcNum; }

    std::optional<TestAgent> app, adm;
    uint32_t uiTransNo = 700, uiSessions = 0;
};

// Two requests fill the limit of two, so the third is told at once that the ADM is busy and never
// reaches it.
TEST_F(DataRequestTest, OnlySoManyAreAtTheAdm)
{
    constexpr uint32_t OTHERS[] = {0x80CF0096, 0x80CF0097};
    for (const uint32_t uiOther : OTHERS)
        Deploy(uiOther, pstLocal->uiLrID);
    EXPECT_EQ(Ask(app->id), std::nullopt);
    EXPECT_EQ(Ask(OTHERS[0]), std::nullopt);
    ASSERT_EQ(adm->answers.size(), 2u);
    EXPECT_EQ(adm->answers[0].At<uint8_t>(75), 0x5A);
    EXPECT_EQ(Ask(OTHERS[1]), CFG_INFO_ADM_BUSY);
    EXPECT_EQ(app->answers[0].At<uint8_t>(79), 0x5A) << "with what it had asked";

    // An interim answer neither frees a place nor is passed on; only the final one does both.
    Answer(adm->answers[0], 0, CFG_MSGTRANS_TYPE_MID_RSP);
    EXPECT_EQ(AtAdm(), 2u);
    EXPECT_EQ(app->answers.size(), 1u);
    Answer(adm->answers[0], 0x1234);
    EXPECT_EQ(Told(), 0x1234u);
    Answer(adm->answers[1], 0);
    EXPECT_EQ(Told(), 0u);
    EXPECT_EQ(AtAdm(), 0u);
    // Lock and session must be given back after a failed request just as after a good one.
    EXPECT_EQ(pstDomain->stCfgLock.usShareNum, 0u);
    EXPECT_EQ(SessionNum(), uiSessions);
}

// A lock would keep commits out, and trials from their end.
TEST_F(DataRequestTest, ARequestLetsGoWhenItsApplicationAsksAnew)
{
    Ask(app->id);
    // The answer that arrives belongs to the first request, which is given up. The second went to
    // the ADM and now holds the only place and the only lock.
    EXPECT_EQ(Ask(app->id), CFG_ERR_MSG_PROC_TIME_OUT) << "to the first request";
    EXPECT_EQ(adm->answers.size(), 2u);
    EXPECT_EQ(AtAdm(), 1u);
    EXPECT_EQ(pstDomain->stCfgLock.usShareNum, 1u);
}

TEST_F(DataRequestTest, ALateAnswerChangesNothing)
{
    Ask(app->id);
    // 7201000 ms are two hours and one second, enough for the request to time out.
    PLT_Advance(7201000);
    ASSERT_EQ(app->answers.size(), 1u);
    EXPECT_EQ(Told(), CFG_ERR_MSG_PROC_TIME_OUT);
    EXPECT_EQ(AtAdm(), 0u);
    EXPECT_EQ(SessionNum(), uiSessions);
    Ask(app->id);
    Answer(adm->answers[0], 0); // its session's number belongs to the second request now
    // The late answer must not be taken for one to the second request, which keeps its place and
    // its lock.
    EXPECT_EQ(AtAdm(), 1u);
    EXPECT_EQ(app->answers.size(), 1u);
    EXPECT_NE(pstDomain->stCfgLock.usShareNum, 0u);
}

TEST_F(DataRequestTest, StrangersAreRefusedAndTheEarlyOnesWait)
{
    // An unknown component gets a refusal, whatever its number. The two cases that may still
    // become valid get no answer instead.
    EXPECT_NE(Ask(0x80CF0099), std::nullopt);
    Deploy(0x80CF0098, pstLocal->uiLrID + 1);
    EXPECT_EQ(Ask(0x80CF0098), std::nullopt) << "no such logical system yet";
    pstLocal->CompState = CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT;
    EXPECT_EQ(Ask(app->id), std::nullopt);
    pstLocal->CompState = CFG_COMP_STATE_DATA_READY;
    // With no ADM registered, the request fails at once and must hold neither a lock nor a
    // session.
    pstLocal->stHa.stAdm = {};
    EXPECT_EQ(Ask(app->id), CFG_ERR_ADM_STATUS_NOT_OK);
    EXPECT_EQ(adm->answers.size(), 0u);
    EXPECT_EQ(pstDomain->stCfgLock.usShareNum, 0u);
    EXPECT_EQ(SessionNum(), uiSessions);
}

} // namespace
