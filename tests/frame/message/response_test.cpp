// What agents hear: results with their reasons, and which requests are refused before they run.
#include "frame/message/response.h"

#include <optional>

#include "frame/entry/admission.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/own_request.h"
#include "session/session.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/component.h"

namespace
{

// Messages are built by a test agent, handed to the functions that create answers or check
// requests, and the resulting bytes are read back. Request puts session 40, which SetUp has added,
// and the receiver CID into each message; Read turns an answer into bytes that outlive it. The
// tests steer the outcome through fields of the local data, the session type or a deleted session,
// so these have to be set before the function under test is called. Two tests really send
// something, and there the platform must run until idle before the agent has its answers.
constexpr uint16_t SESSION = 40;

class Response : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        agent.emplace();
        // The session is added after the base fixture is set up, and the pointer is kept because a
        // later test changes the session's type between its cases.
        pstSession = AddSession(SESSION);
    }
    Msg Request(uint8_t ucType, uint8_t ucPhase = 0, const std::vector<uint8_t> &blocks = {}, uint16_t usNum = 0)
    {
        Msg msg(agent->Make(ucType, SESSION, ucPhase, blocks, usNum));
        // The message was not delivered by the platform, so its receiver is entered by hand, as if
        // it had arrived at the component.
        CFG_CommMsgRecvIdSet(msg.get(), CID);
        return msg;
    }
    // The length comes from the message itself, and the bytes are taken over before Read returns.
    // That is why callers may pass a temporary Msg that is gone at the end of the statement.
    static TestAgent::Answer Read(const DMS_MSG *pstMsg)
    {
        auto *bytes = reinterpret_cast<const uint8_t *>(pstMsg);
        return {{bytes, bytes + DMS_MsgLenGet(pstMsg)}};
    }

    // Optional, so that the agent is built within SetUp after the component fixture is ready, and
    // not together with the fixture object.
    std::optional<TestAgent> agent;
    CFG_SESSION_CB *pstSession = nullptr;
};

TEST_F(Response, RepeatsWhatItsRequestSaid)
{
    // The phase has two digits. The answer keeps the high one and takes 3 as the low one, so 0x31
    // comes back as 0x33.
    Msg req = Request(CFG_CFGI_DISCARD, 0x31);
    CfgiHead(req.get())->usFlag = CFG_CFGI_FLAG_FIXED_FLOWID;
    CfgiHead(req.get())->uiFlowId = 4711;
    uint32_t uiOwner = CID;
    Msg rsp(CFG_CreateRspMsg(&uiOwner, req.get(), 3, 12, pstLocal));
    ASSERT_TRUE(rsp);
    const CFG_CFGI_MSG_HDR &stHead = *CfgiHead(rsp.get());
    EXPECT_EQ(stHead.usTransType, 0x33);
    EXPECT_EQ(stHead.uiFlowId, 4711u);
    EXPECT_TRUE(stHead.usFlag & CFG_CFGI_FLAG_FIXED_FLOWID);
    EXPECT_EQ(stHead.uiTransNo, CfgiHead(req.get())->uiTransNo);
    // The length in the head is big-endian and counts the head too: 40 bytes of head and 12 of
    // data make 52.
    EXPECT_EQ(__builtin_bswap16(stHead.usLen), 52);
    // With the head, 65496 bytes would make 65536, one more than the 16-bit length can hold. No
    // message is created then.
    EXPECT_EQ(CFG_CreateRspMsg(&uiOwner, req.get(), 3, 65496, pstLocal), nullptr);
}

TEST_F(Response, ExplainsItsResultUnlessSomebodyHasAlready)
{
    Msg req = Request(CFG_CFGI_DISCARD);
    DMS_MSG *pstRsp = nullptr;
    // An answer without trouble has the same 52 bytes, with information code 0.
    ASSERT_EQ(CFG_CreateCommRspMsg(req.get(), 0, pstLocal, &pstRsp), CFG_OK);
    TestAgent::Answer plain = Read(Msg(pstRsp).get());
    EXPECT_EQ(plain.body.size(), 52u);
    EXPECT_EQ(plain.InfoCode(), 0u);

    pstLocal->stPolicy.ucProductFeature = CFG_FEATURE_DETAILED_BUSY;
    uint32_t uiCode = 0;
    // The expected code is asked from the mapping of the busy event, so that this test does not
    // depend on its number.
    ASSERT_EQ(CMF_GetInfoCodeByBusyEvent(CFG_BUSY_SAVE, &uiCode), CFG_OK);
    // The reason is stored in the local data first; creating the answer then picks it up and
    // empties the store.
    CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_SAVE);
    ASSERT_EQ(CFG_CreateCommRspMsg(req.get(), CFG_ERR_SYSTEM_LOCKED, pstLocal, &pstRsp), CFG_OK);
    TestAgent::Answer busy = Read(Msg(pstRsp).get());
    EXPECT_EQ(busy.Result(), CFG_ERR_SYSTEM_LOCKED);
    EXPECT_EQ(busy.InfoCode(), uiCode);
    // What was sent is forgotten.
    EXPECT_TRUE(CMF_InfoCodeManager_IsEmpty(CMF_LOCATION_GetInfoCodeManager(pstLocal)));
    // The feature stays set in the local data until it is cleared. Without it the same busy event
    // leads to the general result and code, and the CFG_ERR_IS_SAVE passed in does not reach the
    // agent.
    pstLocal->stPolicy.ucProductFeature = 0;
    CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_SAVE);
    ASSERT_EQ(CFG_CreateSystemBusyDesRsp(req.get(), CFG_ERR_IS_SAVE, pstLocal, &pstRsp), CFG_OK);
    TestAgent::Answer vague = Read(Msg(pstRsp).get());
    EXPECT_EQ(vague.Result(), CFG_ERR_SYSTEM_BUSY);
    EXPECT_EQ(vague.InfoCode(), CFG_INFOCODE_BUSY);
}

TEST_F(Response, KnowsTheCodeOfEachResult)
{
    struct Case {
        uint32_t uiResult, uiCode;
        const char *szText; // null: no parameter
        // Rows that name no function use this one. CFG_OK has a code of its own only in the row
        // for the test run.
        uint32_t (*pfn)(CFG_INFOCODE_PARAS *, uint32_t *, CFG_LOCAL_DATA *) = CFG_InfoCodeParas_InitByErrCode;
    } cases[] = {
        {CFG_ERR_IS_USER_LOCK, 3616, "locked"},
        {CFG_ERR_IS_USER_UNLOCKED, 3616, "unlocked"},
        {0x00801FC2, 225969313, nullptr},
        {CFG_ERR_RESERVEDD, 4611, nullptr},
        {CFG_ERR_CONFIG_CANCEL, 0, nullptr},
        {18, 12956, nullptr},
        {CFG_ERR_IS_TESTRUN, 340, nullptr, CFG_InfoCodeParas_InitByErrCode4Testrun},
        {CFG_OK, 3458, nullptr, CFG_InfoCodeParas_InitByErrCode4Testrun},
    };
    // Not a const reference, because the functions take a plain pointer to the result.
    for (Case &c : cases) {
        // Cleared for each case, so that neither a code nor a parameter count is left from the row
        // before.
        CFG_INFOCODE_PARAS stParas{};
        EXPECT_EQ(c.pfn(&stParas, &c.uiResult, pstLocal), CFG_OK);
        EXPECT_EQ(stParas.uiInfoCode, c.uiCode) << std::hex << c.uiResult;
        // This must stop the test on a mismatch, since the first parameter is read next.
        ASSERT_EQ(stParas.uiParaNum, c.szText ? 1u : 0u);
        if (c.szText) {
            EXPECT_STREQ(static_cast<const char *>(stParas.apvValue[0]), c.szText);
        }
    }
    // A stage does not know what belongs to those before it; unknown results travel as a number.
    uint32_t uiResult = CFG_ERR_IS_TESTRUN;
    // The same result had code 340 in the table above. Entered at the second or sixth stage it
    // ends as 387, with the result itself as the parameter.
    for (auto *pfn : {CFG_InfoCodeParas_InitByErrCode2, CFG_InfoCodeParas_InitByErrCode6}) {
        CFG_INFOCODE_PARAS stParas{};
        pfn(&stParas, &uiResult, pstLocal);
        EXPECT_EQ(stParas.uiInfoCode, 387u);
        EXPECT_EQ(*static_cast<const uint32_t *>(stParas.apvValue[0]), uiResult);
    }
}

TEST_F(Response, MeasuresARequestByItsRealLength)
{
    // usNum and usDataLen are what the message claims, blocks is what it really holds. One block
    // with a count of 1 is sound, the same four bytes with a count of 2 are refused. Eight bytes
    // with a count of 2 pass even if the head speaks of 4, so the check goes by the real length
    // there.
    struct Case {
        const char *what;
        uint8_t ucType, ucPhase;
        std::vector<uint8_t> blocks;
        uint16_t usNum, usDataLen;
        uint32_t uiResult;
    } cases[] = {
        {"sound", CFG_CFGI_DISCARD, 0, {22, 0, 0, 0}, 1, 4, CFG_OK},
        {"more data than there is", CFG_CFGI_DISCARD, 0, {22, 0, 0, 0}, 1, 40000, CFG_ERR_COMPMSG_INVALID},
        {"a block beyond the end", CFG_CFGI_DISCARD, 0, {22, 0, 200, 0}, 1, 4, CFG_ERR_COMPMSG_INVALID},
        {"a block too many", CFG_CFGI_DISCARD, 0, {22, 0, 0, 0}, 2, 4, CFG_ERR_COMPMSG_INVALID},
        {"only the data length is short", CFG_CFGI_DISCARD, 0, {22, 0, 0, 0, 22, 0, 0, 0}, 2, 4, CFG_OK},
        {"an answer may be odd", CFG_CFGI_REF_QUERY, 3, {45, 0, 8, 0}, 2, 4, CFG_OK},
        {"sessions, not blocks", CFG_CFGI_QUERY_SSN_EXIST, 0, {1, 0, 2, 0}, 2, 4, CFG_OK},
        {"an unknown class", CFG_CFGI_EDIT_CONFIG, 0, {0, 0, 4, 0, 9, 9, 9, 9}, 1, 8, 0x00801FD2},
        {"raw data have no class", CFG_CFGI_EDIT_CONFIG, 0, {145, 0, 4, 0, 9, 9, 9, 9}, 1, 8, CFG_OK},
    };
    for (const Case &c : cases) {
        Msg msg = Request(c.ucType, c.ucPhase, c.blocks, c.usNum);
        // Written after the message is made, so the claim can differ from the bytes: 40000 is
        // claimed where only 4 follow the head.
        CfgiHead(msg.get())->usDataLen = c.usDataLen;
        EXPECT_EQ(CFG_CheckCfgMsg(msg.get(), pstLocal), c.uiResult) << c.what;
    }
    // Nothing beyond the message goes to others, whatever it says of itself.
    Msg msg = Request(CFG_CFGI_NOTIFY_INFO, 0, {1, 2, 3, 4}, 0);
    CfgiHead(msg.get())->usDataLen = 60000;
    EXPECT_EQ(CFG_MsgTransfer(CID, agent->id, msg.get(), pstLocal), CFG_OK);
    // The transfer only sends; the agent has nothing until the platform has run.
    PLT_RunUntilIdle(5000);
    ASSERT_EQ(agent->answers.size(), 1u);
    // The head's 40 bytes and the 4 that exist arrive, not the 60000 claimed.
    EXPECT_EQ(agent->answers[0].body.size(), 44u);
    // The receiver must not be misled either, so the length in the head is corrected to 4 on the
    // way.
    EXPECT_EQ(agent->answers[0].Head().usDataLen, 4);
}

TEST_F(Response, RefusesConfigurationInSpecialScenes)
{
    auto Upgrade = [](CFG_LOCAL_DATA *pstLocal) { pstLocal->uiIssuState = 3; };
    auto SecondRestore = [](CFG_LOCAL_DATA *pstLocal) { pstLocal->ucRestoreFlags = 1; };
    // An upgrade stops a commit, but neither an answer in phase 3 nor a commit from a
    // CFG_SSN_TYPE_RESERVED session; a save from that session is still stopped. During a restore
    // that session type does not help a lock, while an edit from the CFG_SSN_KIND_BUILDRUN session
    // and an action may run.
    struct Case {
        const char *what;
        void (*pfnScene)(CFG_LOCAL_DATA *);
        uint8_t ucType, ucPhase;
        uint32_t uiSessionType, uiResult; // 0: may run
    } cases[] = {
        {"nothing special", [](CFG_LOCAL_DATA *) {}, CFG_CFGI_COMMIT, 0, 0, 0},
        {"upgrade", Upgrade, CFG_CFGI_COMMIT, 0, 0, CFG_ERR_SYSTEM_ON_ISSU},
        {"upgrade, an answer", Upgrade, CFG_CFGI_COMMIT, 3, 0, 0},
        {"upgrade, own session", Upgrade, CFG_CFGI_COMMIT, 0, CFG_SSN_TYPE_RESERVED, 0},
        {"upgrade, own save", Upgrade, CFG_CFGI_SAVE, 0, CFG_SSN_TYPE_RESERVED, CFG_ERR_SYSTEM_ON_ISSU},
        {"restore", SecondRestore, CFG_CFGI_EDIT_CONFIG, 0, 0, 0x00801FD0},
        {"restore, its own session", SecondRestore, CFG_CFGI_EDIT_CONFIG, 0, CFG_SSN_KIND_BUILDRUN, 0},
        {"restore, lock", SecondRestore, CFG_CFGI_LOCK_CONFIG, 0, CFG_SSN_TYPE_RESERVED, 0x00801FD0},
        {"restore, action", SecondRestore, CFG_CFGI_ACTION, 0, 0, 0},
    };
    for (const Case &c : cases) {
        // A scene only sets its own field. Without this reset the upgrade of earlier rows would
        // still be on when the restore rows run.
        pstLocal->uiIssuState = 0;
        pstLocal->ucRestoreFlags = 0;
        pstSession->uiType = c.uiSessionType;
        c.pfnScene(pstLocal);
        Msg msg = Request(c.ucType, c.ucPhase);
        DMS_MSG *pstRsp = nullptr;
        // The return value says only whether the request was stopped, 1 or 0. The reason is in the
        // answer, which exists exactly when it was stopped.
        EXPECT_EQ(CFG_CheckMsgProcOnSpecialScene(msg.get(), pstLocal, &pstRsp), c.uiResult ? 1u : 0u) << c.what;
        ASSERT_EQ(pstRsp != nullptr, c.uiResult != 0) << c.what;
        if (pstRsp) {
            EXPECT_EQ(Read(Msg(pstRsp).get()).Result(), c.uiResult) << c.what;
        }
    }
}

TEST_F(Response, AfterAFailOverOnlySomeRequestsNeedTheirSession)
{
    // After a fail-over the request names a session that is not known here; deleting it gives the
    // same picture.
    DEP_DeleteSession(SESSION);
    // The first row spells out std::tuple, and the braces of the others take their type from it.
    // Both data queries have the same message type and differ only in their first byte, 0x71 or
    // 0x70, so for them the content decides and not the type.
    for (auto [ucType, blocks, bRefused] : {std::tuple{CFG_CFGI_EDIT_CONFIG, std::vector<uint8_t>{}, true},
                                            {CFG_CFGI_COMMIT, {}, false},
                                            {CFG_CFGI_QUERY_DATA, {0x71, 0, 0, 0}, true},
                                            {CFG_CFGI_QUERY_DATA, {0x70, 0, 0, 0}, false}}) {
        Msg msg = Request(ucType, 0, blocks, !blocks.empty());
        DMS_MSG *pstRsp = nullptr;
        EXPECT_EQ(CFG_CheckCfgiMsgCannotProcOnFailOver(msg.get(), pstLocal, &pstRsp), bRefused) << int{ucType};
        // The answer is not looked at, so it is released directly and not through a Msg.
        DMS_MsgFree(pstRsp);
    }
}

TEST_F(Response, SaysToTheDbmsWhatItsStateNeeds)
{
    struct Case {
        uint16_t usState, usNum, usDataLen, usFirstBlock;
    } cases[] = {{CFG_COMP_STATE_DATA_READY, 1, 4, CFG_BLOCK_DBMS_DATA_READY},
                 {CFG_COMP_STATE_DBMS_DATA_READY_WAIT, 2, 264, CFG_BLOCK_DATA_READY}};
    // This name is expected in the second block, which is sent only in the waiting state.
    CopyText(pstDomain->LsStartupFile, "startup.dat");
    for (const Case &c : cases) {
        // The arguments of the call stay the same for both cases; the component's state alone
        // decides which blocks go out.
        pstLocal->CompState = c.usState;
        DMS_MSG *pstMsg = nullptr;
        ASSERT_EQ(CFG_MakeDataReadyReqMsg(1, SESSION, CFG_DATA_READY_DBMS, &pstMsg, pstLocal), CFG_OK);
        TestAgent::Answer msg = Read(Msg(pstMsg).get());
        EXPECT_EQ(msg.Head().usBlockNum, c.usNum);
        // The 264 bytes are 4 for the first block, 4 before the text and 256 from the text on. The
        // text therefore begins at 40 + 4 + 4 = 48.
        EXPECT_EQ(msg.Head().usDataLen, c.usDataLen);
        EXPECT_EQ(msg.At<uint16_t>(40), c.usFirstBlock);
        if (c.usNum == 2) {
            EXPECT_STREQ(reinterpret_cast<const char *>(&msg.body[48]), "startup.dat");
        }
    }
}

TEST_F(Response, TellsAnAgentSomethingWithItsText)
{
    EXPECT_EQ(CFG_NotifyInfoMsg2AgentByPID(agent->id, SESSION, 77, "soon", pstLocal), CFG_OK);
    // A notice to the component's own process is accepted, but the agent must not hear it: one
    // answer is expected below, not two.
    EXPECT_EQ(CFG_NotifyInfoMsg2AgentByPID(pstLocal->ThisPid, SESSION, 77, "soon", pstLocal), CFG_OK);
    PLT_RunUntilIdle(5000);
    ASSERT_EQ(agent->answers.size(), 1u);
    const TestAgent::Answer &notice = agent->answers[0];
    EXPECT_EQ(notice.Head().ucMsgType, CFG_CFGI_NOTIFY_INFO);
    // The data length counts what follows the head of 40 bytes, the text included.
    EXPECT_EQ(notice.Head().usDataLen, notice.body.size() - 40);
    EXPECT_EQ(notice.InfoCode(), 77u);
    // The text begins 28 bytes into the data, at 40 + 28, and must arrive with its closing null
    // for this comparison.
    EXPECT_STREQ(reinterpret_cast<const char *>(&notice.body[68]), "soon");
}

} // namespace
