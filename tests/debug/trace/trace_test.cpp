// Trace records as an operator sees them: who asked for what, how long it took, how it ended.
#include "debug/alarm/active_alarm.h"
#include "debug/trace/inner_config_trace.h"
#include "debug/trace/mass_log.h"
#include "debug/trace/operation_store.h"
#include "debug/trace/operation_trace.h"
#include "debug/trace/save_trace.h"
#include "debug/trace/transaction_trace.h"
#include "debug/type_clear.h"
#include "frame/failure.h"
#include "frame/queue/message_context.h"
#include "frame/time/calendar.h"
#include "platform/log/trace_record.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/agents.h"
#include "tests/fixture/component.h"

namespace
{

template <class Fixture> class Traced : public Fixture
{
protected:
    void SetUp() override
    {
        Fixture::SetUp();
        PLT_LogReset();
        ASSERT_EQ(CFG_DBG_RegisteDebugInfo(this->pstLocal), CFG_OK);
    }
    void TearDown() override
    {
        for (uint32_t uiType = 0; uiType <= CFG_DBG_TYPE_MAX; ++uiType)
            CMF_ResetDebugInfo(uiType);
        CFG_DBG_UnRegisteDebugInfo(this->pstLocal);
        Fixture::TearDown();
    }
    static std::string Show(uint32_t uiType, std::vector<uint32_t> words = std::vector<uint32_t>(8))
    {
        std::string text(1000000, '\0');
        PLT_DebugShow(uiType, words.data(), text.data(), static_cast<uint32_t>(text.size()));
        text.resize(strlen(text.c_str()));
        return text;
    }
    static size_t Count(const std::string &text, const std::string &part)
    {
        size_t ulNum = 0;
        for (size_t at = text.find(part); at != std::string::npos; at = text.find(part, at + part.size()))
            ++ulNum;
        return ulNum;
    }
};

using TraceTest = Traced<ComponentTest>;

class OperationTest : public Traced<SessionTest>
{
protected:
    static std::vector<uint8_t> Block(uint16_t usType, uint16_t usLen, const std::string &user = "")
    {
        std::vector<uint8_t> block(4u + usLen);
        memcpy(&block[0], &usType, 2);
        memcpy(&block[2], &usLen, 2);
        if (!user.empty())
            memcpy(&block[64], user.data(), user.size());
        return block;
    }
    void Request(uint8_t ucType, uint16_t usSessionId, uint16_t usOper = 1)
    {
        const Msg msg(agent.Make(ucType, usSessionId, 0, Block(usOper, 314, "eve"), 1));
        EXPECT_EQ(CMF_InsertDebugInfo(CFG_DBG_TYPE_USER_OPERATION, msg.get(), 0, 0), CFG_OK);
    }
    // The answer to the last request.
    void Answer(uint8_t ucType, uint16_t usSessionId)
    {
        const Msg msg(agent.Make(ucType, usSessionId, CFG_MSGTRANS_TYPE_TER_RSP, Block(45, 8), 1));
        msg->uiTransNoBe = __builtin_bswap32(--agent.transNo);
        CMF_UpdateDebugInfo(CFG_DBG_TYPE_USER_OPERATION, msg.get(), CFG_OPER_UPDATE_RSP, 0);
        ++agent.transNo;
    }
    void Open(uint16_t usSessionId)
    {
        Request(CFG_CFGI_CREATE_SESSION, CFG_SESSION_NONE);
        CFG_SESSION_CB stSession{};
        stSession.usSsnId = usSessionId;
        stSession.uiLrId = pstLocal->uiLrID;
        DEP_InsertSession(&stSession);
        Answer(CFG_CFGI_CREATE_SESSION, usSessionId);
    }
    static const CFG_OPER_TRACE_CB &Store()
    {
        void *pvCursor = nullptr;
        return *static_cast<CFG_OPER_TRACE_CB *>(CMF_DebugInfoLast(CFG_DBG_TYPE_USER_OPERATION, &pvCursor));
    }

    TestAgent agent;
};

TEST_F(OperationTest, FollowsASessionFromItsRequestToItsEnd)
{
    Open(5);
    Request(CFG_CFGI_EDIT_CONFIG, 5);
    PLT_ClockMove(179000);
    Answer(CFG_CFGI_EDIT_CONFIG, 5);
    EXPECT_EQ(PLT_LogCount(0, 0, "[Long operation]"), 0u);
    Request(CFG_CFGI_COMMIT, 5);
    PLT_ClockMove(180000);
    Answer(CFG_CFGI_COMMIT, 5);
    EXPECT_EQ(PLT_LogCount(0, 0, "[Long operation]"), 1u);

    EXPECT_EQ(Count(Show(CFG_DBG_TYPE_USER_OPERATION), " 0x0005 "), 3u);
    std::vector<uint32_t> words(8);
    words[5] = 6;
    EXPECT_EQ(Count(Show(CFG_DBG_TYPE_USER_OPERATION, words), "eve "), 0u) << "another session";
    words[5] = 5;
    EXPECT_EQ(Count(Show(CFG_DBG_TYPE_USER_OPERATION, words), "eve "), 3u);
}

TEST_F(OperationTest, RemembersTheLastClosedSessionsOnly)
{
    for (uint16_t usSessionId = 1; usSessionId <= CFG_OPER_OFFLINE_NUM + 1; ++usSessionId) {
        Open(usSessionId);
        Request(CFG_CFGI_DELETE_SESSION, usSessionId, 16);
        Answer(CFG_CFGI_DELETE_SESSION, usSessionId);
    }
    EXPECT_EQ(Store().stOnlineList.uiCount, 0u);
    EXPECT_EQ(Store().stOfflineList.uiCount, CFG_OPER_OFFLINE_NUM);
    const std::string text = Show(CFG_DBG_TYPE_USER_OPERATION);
    EXPECT_EQ(Count(text, " 0x0001 "), 0u);
    EXPECT_EQ(Count(text, " 0x0009 "), 2u);

    for (int n = 0; n < 20; ++n) { // refused ones must not pile up
        Request(CFG_CFGI_CREATE_SESSION, CFG_SESSION_NONE);
        Answer(CFG_CFGI_CREATE_SESSION, CFG_SESSION_NONE);
    }
    EXPECT_EQ(Store().stOnlineList.uiCount, 0u);

    Open(3); // a new session with an old number
    EXPECT_EQ(Store().stOnlineList.uiCount, 1u);
    for (uint32_t n = 0; n < CFG_OPER_STEP_NUM + 5; ++n)
        Request(CFG_CFGI_EDIT_CONFIG, 3);
    EXPECT_EQ(Count(Show(CFG_DBG_TYPE_USER_OPERATION), " 0x0003 "), CFG_OPER_STEP_NUM);
}

TEST_F(OperationTest, DumpsTheWholeState)
{
    Open(5);
    const struct {
        uint32_t uiType;
        const char *szText;
    } cases[] = {
        {CFG_DBG_TYPE_LOCAL_DATA, "[Ls0-Vs00]"},     {CFG_DBG_TYPE_LOCAL_DATA, "MSG REL QUEUE"},
        {CFG_DBG_TYPE_LOCAL_DATA, "FixedRDBDes"},    {CFG_DBG_TYPE_DEPOSITORY, "| 0x0005 "},
        {CFG_DBG_TYPE_DEPOSITORY, "InnerCfgNum 0,"}, {CFG_DBG_TYPE_DB_OPERATION, "CDB OPERATION BEGIN"},
    };
    for (const auto &stCase : cases)
        EXPECT_NE(Show(stCase.uiType).find(stCase.szText), std::string::npos) << stCase.szText;
}

TEST_F(TraceTest, SumsUpInnerConfiguration)
{
    CFG_Init_InnerCfgLogBuf(pstLocal);
    DMS_MSG *pstReq = nullptr;
    ASSERT_EQ(CMF_CreateInitMsg(1, 0x80CC0001, &pstReq), CFG_OK);
    const Msg req(pstReq);
    const uint8_t aucRec[40] = {1, 2, 3};
    for (const auto &[usOper, uiClassId] :
         {std::pair<uint16_t, uint32_t>{42, 7}, {0, 0x20001}, {1, 0x20001}, {2, 0x20002}})
        ASSERT_EQ(CMF_AddAtom(pstReq, usOper, uiClassId, sizeof(aucRec), aucRec, 4), CFG_OK);
    for (int n : {0, 1}) // the second one is the same request once more
        EXPECT_EQ(CMF_InsertDebugInfo(CFG_DBG_TYPE_INNER_CONFIG, pstReq, 9, 4), CFG_OK) << n;
    EXPECT_EQ(CMF_GetDebugInfo(CFG_DBG_TYPE_INNER_CONFIG)->uiRecNum, 3u);

    TestAgent agent;
    const Msg edit(agent.Make(CFG_CFGI_EDIT_CONFIG, 4));
    edit->uiTransNoBe = __builtin_bswap32(9);
    auto Reach = [&](uint32_t uiStep, uint32_t uiMs) {
        CMF_UpdateDebugInfo(CFG_DBG_TYPE_INNER_CONFIG, edit.get(), uiStep, 0);
        PLT_ClockMove(uiMs);
    };
    Reach(CFG_INNER_STEP_EDIT_BEGIN, 1500);
    Reach(CFG_INNER_STEP_ECM_BEGIN, 700);
    Reach(CFG_INNER_STEP_ECM_END, 0);
    Reach(CFG_INNER_STEP_EDIT_END, 300);
    Reach(CFG_INNER_STEP_RSP, 0);

    const auto *pstStat = [] {
        void *pvCursor = nullptr;
        return static_cast<const CFG_INNER_CONFIG_STAT *>(CMF_DebugInfoLast(CFG_DBG_TYPE_INNER_CONFIG_STAT, &pvCursor));
    }();
    ASSERT_NE(pstStat, nullptr);
    EXPECT_EQ(CMF_GetDebugInfo(CFG_DBG_TYPE_INNER_CONFIG_STAT)->uiRecNum, 2u);
    EXPECT_EQ(pstStat->ClassId, 0x20001u);
    EXPECT_EQ(pstStat->Count, 2u);
    EXPECT_EQ(pstStat->TotalTime, 5000u);
    EXPECT_EQ(pstStat->EditTime, 4400u);
    EXPECT_EQ(pstStat->EcmProcTime, 1400u);
    EXPECT_EQ(Count(Show(CFG_DBG_TYPE_INNER_CONFIG), "0x00020001"), 2u);

    // Three of them fill the buffer: it is written once and gone.
    EXPECT_EQ(PLT_LogCount(PLT_SINK_DIAG, CFG_LOG_INNER_CONFIG, "TransNo=0x9"), 1u);
    EXPECT_EQ(pstLocal->stDebug.pszInnerCfgLog, nullptr);
}

TEST_F(TraceTest, FollowsBackupsAndSavesToTheirEnd)
{
    CFG_BAK_TRANS_TRACE stBak{.TransId = 7, .BakEvt = 35};
    CMF_InsertDebugInfo(CFG_DBG_TYPE_BAK_TRANS, &stBak, 0, 0);
    stBak.SeqNo = 0x1234;
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_BAK_TRANS, &stBak, 0, 0);
    EXPECT_EQ(Count(Show(CFG_DBG_TYPE_BAK_TRANS), "0000-00-00"), 1u) << "no end yet";
    CMF_UpdateDebugInfo(CFG_DBG_TYPE_BAK_TRANS, &stBak, 1, 0);
    const std::string text = Show(CFG_DBG_TYPE_BAK_TRANS);
    EXPECT_EQ(Count(text, "0000-00-00"), 0u);
    EXPECT_EQ(Count(text, "0x00001234"), 1u);

    CFG_SAVE_RESTORE_TRACE stSave{.uiSaveType = 7, .uiReason = 2, .uiRet = 0};
    CMF_InsertDebugInfo(CFG_DBG_TYPE_SAVE, &stSave, 0, 0);
    const std::string save = Show(CFG_DBG_TYPE_SAVE);
    EXPECT_EQ(Count(save, "other-save 7"), 1u) << save;
    EXPECT_EQ(Count(save, "SAVE_RESTORE_END_OK"), 1u) << save;

    uint32_t uiVrID = 3;
    EXPECT_EQ(CMF_UpdateDebugInfo(CFG_DBG_TYPE_VS_RESET, &uiVrID, CFG_VS_RESET_STEP_STOP, 0), CFG_ERR_PARA_INVALID);
    CMF_InsertDebugInfo(CFG_DBG_TYPE_VS_RESET, &uiVrID, 0, 0);
    EXPECT_EQ(CMF_UpdateDebugInfo(CFG_DBG_TYPE_VS_RESET, &uiVrID, CFG_VS_RESET_STEP_RESULT, 0x55), CFG_OK);
    EXPECT_EQ(Count(Show(CFG_DBG_TYPE_VS_RESET), "3         0         55"), 1u);
}

TEST_F(TraceTest, ClearsOnlyTypesWithManyRecords)
{
    CFG_BAK_TRANS_TRACE stBak{};
    for (uint32_t n = 0; n < 200; ++n)
        CMF_InsertDebugInfo(CFG_DBG_TYPE_BAK_TRANS, &stBak, 0, 0);
    CFG_DBG_ClearCommonDebugType(0);
    EXPECT_EQ(CMF_GetDebugInfo(CFG_DBG_TYPE_BAK_TRANS)->uiRecNum, 200u);
    CMF_InsertDebugInfo(CFG_DBG_TYPE_BAK_TRANS, &stBak, 0, 0);
    CFG_DBG_ClearCommonDebugType(0);
    EXPECT_EQ(CMF_GetDebugInfo(CFG_DBG_TYPE_BAK_TRANS)->uiRecNum, 0u);
    EXPECT_EQ(CFG_DBG_ClearSpecialDebugType(159), CFG_ERR_BASE);
}

TEST_F(TraceTest, ChecksTimes)
{
    ASSERT_EQ(SYS_InitDataType(), CFG_OK);
    ASSERT_EQ(SYS_RegisterDBExtendDataType(), CFG_OK);
    const struct {
        CFG_REC_TIME stTime;
        bool bValid;
        uint32_t uiLines;
    } cases[] = {
        {{2026, 3, 4, 5, 6, 7}, true, 0},
        {{}, true, 1},
        {{2026, 0, 4, 5, 6, 7}, false, 1},
        {{2026, 13, 4, 5, 6, 7}, false, 1},
    };
    for (const auto &stCase : cases) {
        PLT_LogReset();
        EXPECT_EQ(CFG_ChkDatetimeValid(&stCase.stTime, pstLocal) == CFG_OK, stCase.bValid)
            << int(stCase.stTime.ucMonth);
        EXPECT_EQ(PLT_LogCount(0, 0, "CFG get time"), stCase.uiLines) << int(stCase.stTime.ucMonth);
    }
}

} // namespace
