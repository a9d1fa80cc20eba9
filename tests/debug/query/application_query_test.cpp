// A tool asks an application for its objects and its debug text, by way of the component and the ECM.
#include <optional>
#include <string>
#include <vector>

#include "debug/query/database_query.h"
#include "debug/query/relayed_answer.h"
#include "debug/query/tool_answer.h"
#include "debug/trace/operation_store.h"
#include "frame/message/response.h"
#include "platform/log/debug_answer.h"
#include "platform/model/command_block.h"
#include "tests/fixture/board.h"

namespace
{

using testing::HasSubstr;
using testing::Not;

// The parts of an answer come one after the other, without being asked for.
class Tool : public board::Agent
{
public:
    Tool() : Agent(TYPE) {}
    std::vector<board::Message> parts;

private:
    // 180 is 0xb4, which is why the tool shows up as 0x80b40001 in the trace.
    static constexpr uint32_t TYPE = 180;
    void HandleUnawaited(const DMS_MSG &message) override { parts.push_back(board::Copy(message)); }
};

class ApplicationQuery : public BoardScenario
{
protected:
    std::string MoreModel() const override
    {
        // The two strings take 8 and 16 bytes with their terminators, so a record of this class
        // has 24 bytes.
        return "class 0x07F01F30 account\n 1 name str:7 key name\n 2 word str:15 secret\n";
    }
    void SetUp() override
    {
        ASSERT_NO_FATAL_FAILURE(BoardScenario::SetUp());
        // Tool and user need a running board, hence the optionals, filled only after the base
        // set-up. The user's session goes through the tool, so the tool is made first and removed
        // last.
        tool.emplace();
        user.emplace(*this, *tool);
    }
    void TearDown() override
    {
        user.reset();
        tool.reset();
        BoardScenario::TearDown();
    }
    // The result of its last part.
    uint32_t Query(uint32_t cid, uint16_t field, const std::string &value)
    {
        constexpr uint16_t QUERY = 5;
        constexpr size_t CLASS = 168, NUMBER = 173, CONDITIONS = 180;
        // The request has a fixed part of 180 bytes, then one condition: its field number and
        // length, directly followed by the value.
        std::vector<uint8_t> block(CONDITIONS + sizeof(model::CommandField));
        message::Store(&block[CLASS], cid);
        block[NUMBER] = 1;
        message::Store(&block[CONDITIONS], model::CommandField{.fid = field, .length = uint16_t(value.size())});
        block.insert(block.end(), value.begin(), value.end());
        // Parts of an earlier query would otherwise end the wait below at once and give an old
        // result.
        tool->parts.clear();
        board::Writer(tool->Id(), CFG_CFGI_QUERY_DATA, user->Id(), tool->NextTransNo())
            .Add(QUERY, block)
            .SendTo(PLT_CFG_PID);
        const auto hasEnded = [&] {
            return !tool->parts.empty() && CMF_GetTransType(tool->parts.back().get()) == CFG_MSGTRANS_TYPE_TER_RSP;
        };
        // A query whose last part doesn't come gives the time-out code, so the caller's check
        // fails and no unfinished answer is read.
        return Run(hasEnded, 0) ? CFG_GetMessageResult(tool->parts.back().get()) : CFG_ERR_MSG_PROC_TIME_OUT;
    }
    uint32_t QueryTable(const std::string &table) { return Query(CFG_CLASS_DBG_QUERY_DB, CFG_DBG_COND_TABLE, table); }
    // Of all parts, each of which describes so many fields.
    std::vector<std::string> Records(uint8_t fields) const
    {
        constexpr uint16_t RECORDS = 8;
        std::vector<std::string> records;
        for (const board::Message &part : tool->parts) {
            const board::Bytes value = board::FindBlock(*part, RECORDS);
            // A part may carry only a result and no records.
            if (value.empty())
                continue;
            // FindBlock gives the value without its block header, but the structure begins with
            // that header, so reading starts that much earlier.
            const auto area = message::Load<CFG_DBG_REC_AREA>(value.data() - sizeof(CFG_CFGI_BLOCK));
            EXPECT_EQ(area.ucFieldNum, fields);
            // The records lie at the end of the block, behind the field descriptions. If the
            // record length is 0 this range is empty, so the loop, which steps by that length,
            // doesn't run at all.
            const board::Bytes all = value.last(size_t{area.usRecLen} * area.usRecNum);
            for (auto at = all.begin(); at != all.end(); at += area.usRecLen)
                records.emplace_back(at, at + area.usRecLen);
        }
        return records;
    }
    board::Bytes Result() const { return board::FindBlock(*tool->parts.back(), CFG_BLOCK_RESULT); }
    uint32_t InfoCode() const { return board::Number<uint32_t>(Result(), sizeof(CFG_CFGI_RESULT)); }
    // Requests still waiting for an answer; 0 after a query shows that nothing was left behind.
    size_t Waiting() const { return Local()->pstWaitQueue[CFG_GetLrCtrlCB(0, 0, Local())->WaitQID].stMsgList.uiCount; }

    std::optional<Tool> tool;
    std::optional<User> user;
};

TEST_F(ApplicationQuery, ItsObjectsComeInPartsAndWithoutSecrets)
{
    ASSERT_EQ(user->Edit("bundle many count 600"), 0u);
    ASSERT_EQ(user->Edit("account anna word sesame"), 0u);
    ASSERT_EQ(user->Commit(), 0u);
    ASSERT_EQ(QueryTable("port"), 0u);
    EXPECT_EQ(tool->parts.size(), 3u);
    const std::vector<std::string> ports = Records(4);
    // Ports of other names may be in the table too, so only those of the bundle are counted. Their
    // name stands at the front of the record.
    EXPECT_EQ(std::ranges::count_if(ports, [](const std::string &port) { return port.starts_with("many"); }), 600);
    EXPECT_EQ(Waiting(), 0u);

    ASSERT_EQ(QueryTable("account"), 0u);
    // Of the 24 bytes, "anna" fills 4 and the other 20 are zero: the secret is still described as
    // a field, but its value is blank.
    EXPECT_THAT(Records(2), testing::ElementsAre("anna" + std::string(20, '\0')));
}

TEST_F(ApplicationQuery, WhatItLacksIsToldInWordsAndItsTextAsItIs)
{
    constexpr uint32_t NO_RECORD = 508, NO_SUCH = 430;
    // Both queries succeed and differ only in the information code: a known table without objects,
    // and a table that doesn't exist. A condition that isn't known, as below, is an error instead.
    for (const auto &[table, code] : {std::pair("account", NO_RECORD), std::pair("nothing", NO_SUCH)}) {
        EXPECT_EQ(QueryTable(table), 0u);
        EXPECT_EQ(InfoCode(), code);
    }
    EXPECT_EQ(Query(CFG_CLASS_DBG_QUERY_DB, 9, "x"), CFG_ERR_INVLID_QUERY_COND);

    ASSERT_EQ(user->Edit("account anna"), 0u);
    ASSERT_EQ(user->Commit(), 0u);
    ASSERT_EQ(Query(CFG_CMF_INFO_CLASS, CFG_DBG_COND_TYPE, std::string(4, '\0')), 0u);
    // The text stands behind the result, an information code and one more block header, all within
    // the result block.
    constexpr size_t TEXT = sizeof(CFG_CFGI_RESULT) + sizeof(CFGI_INFOCODE_ITEM) + sizeof(CFG_CFGI_BLOCK);
    EXPECT_THAT(board::TextOf(Result(), TEXT, Result().size()), HasSubstr("\r\naccount 1\r\n"));
    EXPECT_EQ(Waiting(), 0u);
}

// Of all tools together, the newest are kept.
TEST_F(ApplicationQuery, AToolsRequestsAreTracedApartFromTheSessions)
{
    User person(*this);
    std::string trace = DebugDisplay(CFG_DBG_TYPE_USER_OPERATION);
    // The last entry of the sessions comes before the first of the tool, although the tool's
    // session was opened earlier, in the set-up.
    EXPECT_LT(trace.rfind("0x80970001"), trace.find("0x80b40001")) << "though it came first";
    EXPECT_THAT(trace, Not(HasSubstr(" 0xffff "))) << "the answer has named its session";
    // This many requests push the tool's oldest steps out, among them the creation of its session.
    for (uint32_t n = 0; n < CFG_OPER_STEP_NUM; ++n)
        ASSERT_EQ(QueryTable("account"), 0u);
    trace = DebugDisplay(CFG_DBG_TYPE_USER_OPERATION);
    // The tool's entries come last, so the rest of the text from its first one on leaves out the
    // sessions, which may keep their own CREATE_SESSION.
    EXPECT_THAT(trace.substr(trace.find("0x80b40001")), Not(HasSubstr("CREATE_SESSION")));
    EXPECT_THAT(trace, Not(HasSubstr("0000-00-00"))) << "each was answered";
}

} // namespace
