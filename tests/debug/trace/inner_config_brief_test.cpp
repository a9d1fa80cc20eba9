// The list of who configures what: counted by key, written in pieces that fit the log, emptied.
#include "debug/trace/inner_config_brief.h"

#include "debug/trace/inner_config_trace.h"
#include "tests/fixture/component.h"

class InnerConfigBriefTest : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        PLT_LogReset();
        ASSERT_EQ(0u, CMF_DBG_IC_Brief_Init());
    }
    void TearDown() override
    {
        CMF_DBG_IC_Brief_UnInit();
        EXPECT_EQ(nullptr, CMF_DBG_IC_Brief_Get());
        ComponentTest::TearDown();
    }
    static uint32_t Count(uint32_t classId, uint32_t result = 0, uint8_t minute = 0)
    {
        CFG_INNER_CONFIG_REC record{};
        record.SenderId = 0x80CC0001;
        record.ClassId = classId;
        record.OpCode = 1;
        record.RetCode = result;
        record.RequestTime = {2026, 3, 4, 5, minute, 7, 0, 8};
        record.RespondTime = {2026, 3, 4, 5, minute, 9, 0, 10};
        return CMF_DBG_IC_Brief_Update(&record);
    }
    static uint32_t Written(const char *text) { return PLT_LogCount(PLT_SINK_DIAG, 0, text); }
};

TEST_F(InnerConfigBriefTest, SumsUpOneKeyAndForgetsItOnceWritten)
{
    EXPECT_EQ(0u, Count(0x10, 0, 1));
    EXPECT_EQ(0u, Count(0x10, 5, 2));
    EXPECT_EQ(0u, Count(0x10, 0, 3)); // one failure marks them all
    EXPECT_EQ(0u, CMF_DBG_IC_Brief_BurnAfterReading());
    EXPECT_EQ(1u, Written("0x80cc0001,0x10,0x1,2026-03-04,05:01:07:008,2026-03-04,05:03:09:010,3,1\r\n"));
    EXPECT_EQ(0u, CMF_DBG_IC_Brief_BurnAfterReading());
    EXPECT_EQ(1u, Written("Print inner config brief"));
}

TEST_F(InnerConfigBriefTest, KeepsWhatDoesNotFitForTheNextCycles)
{
    for (uint32_t classId = 1; classId <= CFG_IC_BRIEF_MAX_NUM; ++classId)
        ASSERT_EQ(0u, Count(classId));
    EXPECT_EQ(5u, Count(CFG_IC_BRIEF_MAX_NUM + 1));
    EXPECT_EQ(0u, Count(CFG_IC_BRIEF_MAX_NUM)); // a known key goes on

    uint32_t cycles = 0;
    for (; CMF_DBG_IC_Brief_Get()->uiNum && cycles < CFG_IC_BRIEF_MAX_NUM; ++cycles)
        ASSERT_EQ(0u, CMF_DBG_IC_Brief_BurnAfterReading());
    EXPECT_GT(cycles, 1u);
    EXPECT_EQ(cycles, Written("Print inner config brief"));
    EXPECT_EQ(1u, Written(",0x1,0x1,"));
    EXPECT_EQ(1u, Written(",0x32,0x1,"));
    EXPECT_EQ(0u, Count(CFG_IC_BRIEF_MAX_NUM + 1)); // there is room again
}
