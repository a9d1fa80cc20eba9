/*
 * Sends checkpoint list queries to CFG_QueryCkpListProc as messages and compares the rows that
 * come back. SetUp fills the normal, label, monthly and daily lists with checkpoints whose numbers
 * and years tell them apart. List turns conditions into a request, follows the answers to the last
 * one and leaves that one's code in uiResult, so uiResult has to be read before List is called
 * again. The tests ask first with the session as it is set up, then as an agent that is shown
 * labelled checkpoints only.
 */
#include "checkpoint/checkpoint_query.h"

#include <gmock/gmock.h>

#include "frame/failure.h"
#include "scene.h"

using testing::ElementsAre;
using testing::ElementsAreArray;

namespace
{

class CheckpointLists : public CheckpointTest
{
protected:
    // Automatic checkpoints are asked for by this number plus their own: 7 is found as 2000000001
    // + 7 = 2000000008, while 2000000009 would be number 8, which is in no list.
    static constexpr uint32_t AUTOMATIC = 2000000001;
    using Bytes = std::string;

    // Three commits, one with a label; one that lives on for its label; two automatic ones.
    void SetUp() override
    {
        CheckpointTest::SetUp();
        pstLocal->stPolicy.ucMode = 1;
        for (const char *szLabel : {"", "named", ""})
            ASSERT_EQ(Commit(szLabel), CFG_OK); // 0, 1, 2
        Add(pstCb->stLabelList, 90, "old", 2020);
        Add(pstCb->stCycle.stMonthlyList, 5, "20230401", 2023);
        Add(pstCb->stCycle.stDailyList, 7, "20240517", 2024);
        uint16_t usYear = 2025;
        // The list runs from the oldest commit to the newest, so 0 gets 2025, 1 gets 2026 and 2
        // gets 2027. The time conditions below count on this order.
        for (CFG_CKP_INFO &stCkp : ListOf<CFG_CKP_INFO>(pstCb->stNormalList))
            stCkp.stRec.stTime = {usYear++, 1, 1, 0, 0, 0};
    }
    void Add(DLL_LIST &stList, uint32_t uiId, const char *szLabel, uint16_t usYear)
    {
        auto *pstCkp = NewBlock<CFG_CKP_INFO>(pstLocal);
        pstCkp->stRec.uiCommitId = uiId;
        pstCkp->stRec.stTime = {usYear, 1, 1, 0, 0, 0};
        strcpy(pstCkp->stRec.UserLabel, szLabel);
        CFG_InsertCkp(pstCkp, &stList, pstLocal);
    }
    template <class T> static Bytes BytesOf(const T &value)
    {
        return {reinterpret_cast<const char *>(&value), sizeof(T)};
    }
    static Bytes Year(uint16_t usYear) { return BytesOf(CFG_REC_TIME{usYear, 1, 1, 0, 0, 0}); }

    struct Condition {
        uint8_t ucField;
        Bytes value;
    };
    // The rows of all answers, as "number/type"; "|" where one answer ends and another follows.
    std::vector<std::string> List(const std::vector<Condition> &conditions)
    {
        std::vector<std::string> rows;
        // option outlives the rounds: it carries the option data of one answer into the next
        // request, so that the query can go on from there. It is empty in the first round, and
        // then nothing is added.
        for (Bytes option;;) {
            DMS_MSG *pstReq = nullptr, *pstRsp = nullptr;
            CMF_CreateInitMsg(3, 0x82970001, &pstReq);
            Msg req(pstReq), rsp;
            CMF_SetSessionID(pstReq, SESSION);
            PLT_AddQuery(pstReq, 0, CFG_CLASS_CKP_LIST);
            for (const Condition &condition : conditions)
                PLT_AddCond(pstReq, condition.ucField, 0, condition.value.size(), condition.value.data());
            if (!option.empty())
                CMF_AddOptionData(pstReq, option.data(), option.size());
            uint32_t uiRet = CFG_QueryCkpListProc(pstReq, pstLocal, &pstRsp);
            rsp.reset(pstRsp);
            uiResult = CMF_GetRetCode(pstRsp);
            // When more rows follow, only the message says so and the function returns 0.
            // Otherwise both give the same code.
            EXPECT_EQ(uiRet, uiResult == PLT_QUERY_MORE ? 0 : uiResult);
            void *pvArea = nullptr, *pvOption = nullptr;
            for (PLT_REC_AREA area; PLT_GetRecArea(pstRsp, &pvArea, &area) == 0;)
                for (uint32_t i = 0; i < area.usRecNum; ++i) {
                    CFG_CKP_LIST_ROW stRow;
                    memcpy(&stRow, area.pucRecs + i * area.usRecLen, sizeof(stRow));
                    rows.push_back(reinterpret_cast<char *>(stRow.aucRec) + ("/" + std::to_string(stRow.uiType)));
                }
            if (uiResult != PLT_QUERY_MORE)
                return rows;
            rows.push_back("|");
            CMF_GetOptionData(pstRsp, &pvOption);
            option.assign(static_cast<char *>(pvOption), CMF_GetOptionSize(pstRsp));
        }
    }
    uint32_t uiResult = 0;
};

TEST_F(CheckpointLists, EachQuestionHasItsList)
{
    // Texts are sent with their closing zero counted in the length.
    auto text = [](const char *szText) { return Bytes(szText) + '\0'; };
    auto number = [](uint32_t uiNumber) { return BytesOf(uiNumber); };
    // Field 7 limits the rows of all answers together: 5 gives three rows, then two more after the
    // break. Field 5 gives the first and the last checkpoint of a span, which from 2025 on are 0
    // and 2. The type in a row depends on the question: checkpoint 5 is 5/0, 5/1 or 5/2 under the
    // values 0, 1 and 2 of field 9. Finding nothing is not always an error: number 55 gives no
    // rows and 0, but a start in 2030 fails.
    const struct {
        std::vector<Condition> conditions;
        std::vector<std::string> rows;
        uint32_t uiResult = 0;
    } CASES[] = {
        {{}, {"2/0", "1/0", "0/0", "|", "90/4", "5/0", "7/0"}},
        {{{7, number(2)}}, {"2/0", "1/0"}},
        {{{7, number(5)}}, {"2/0", "1/0", "0/0", "|", "90/4", "5/0"}},
        {{{7, number(0)}}, {}},
        {{{9, number(0)}}, {"2/0", "1/0", "0/0", "|", "90/4", "5/0", "7/0"}},
        {{{9, number(1)}}, {"1/0", "5/1", "7/1", "90/4"}},
        {{{9, number(2)}}, {"2/0", "1/0", "0/0", "5/2", "7/2"}},
        {{{9, number(3)}}, {"2/0", "0/0"}},
        {{{9, number(4)}}, {"90/4"}},
        {{{9, number(5)}}, {"2/0", "1/0", "0/0", "|", "90/4"}},
        {{{9, number(7)}}, {"1/0", "90/4"}},
        {{{9, number(8)}}, {}, CFG_ERR_PARA_INVALID},
        {{{1, text("1")}}, {"1/0"}},
        {{{1, text("90")}}, {"90/4"}},
        {{{1, text("2000000008")}}, {"7/4"}},
        {{{1, text("2000000009")}}, {}, CFG_ERR_RESERVEDF},
        {{{1, text("55")}}, {}},
        {{{1, text("1x")}}, {}, CFG_ERR_RESERVEDF},
        {{{5, Year(2025)}}, {"0/0", "2/0"}},
        {{{5, Year(2021)}, {5, Year(2023)}}, {"5/0", "5/0"}}, // the only one is the first and the last
        {{{5, Year(2019)}, {5, Year(2021)}}, {"90/4", "90/4"}},
        {{{5, Year(2026)}, {7, number(1)}}, {"1/0", "2/0"}}, // no end
        {{{5, Year(2030)}}, {}, CFG_ERR_RESERVEDF},
        {{{6, text("a change")}}, {"2/0"}},
        {{{6, text("a chang")}}, {}, CFG_ERR_RESERVEDF},
        {{{2, number(1)}}, {}, CFG_ERR_BASE},
        {{{7, number(1)}, {7, number(1)}}, {}, CFG_ERR_BASE},
        {{{7, Bytes("\1")}}, {}, CFG_ERR_CONSTRUCTMSG_INVALID}, // shorter than a number
    };
    for (const auto &one : CASES) {
        EXPECT_THAT(List(one.conditions), ElementsAreArray(one.rows)) << "case " << &one - CASES;
        EXPECT_EQ(uiResult, one.uiResult) << "case " << &one - CASES;
    }
}

TEST_F(CheckpointLists, MachinesMayBeToldOfLabelsOnly)
{
    constexpr uint16_t NETCONF = 1;
    pstLocal->stPolicy.ucMode = 3;
    pstSession->usAgentType = NETCONF;
    // No condition now gives the rows that value 1 of field 9 gives: 2 and 0 have no label and are
    // left out.
    EXPECT_THAT(List({}), ElementsAre("1/0", "5/1", "7/1", "90/4"));
    EXPECT_THAT(List({{9, BytesOf(2u)}}), ElementsAre("1/0", "5/2", "7/2"));
    // The length is given because the text would otherwise end before its zero. Commit 2 exists
    // but has no label, so its number finds no row.
    EXPECT_THAT(List({{1, Bytes("2\0", 2)}}), ElementsAre());
}

} // namespace
