// Actions that an application asks for in a logical system other than 0, of partners that say nothing.
#include <list>
#include <optional>

#include "checkpoint/change_trap.h"
#include "checkpoint/clear/clear_record.h"
#include "file/inner_transaction.h"
#include "frame/message/application_message.h"
#include "query/application/application_database.h"
#include "query/inner/inner_config.h"
#include "query/inner/inner_maintenance.h"
#include "tests/fixture/board.h"
#include "tests/query/silent.h"

namespace
{

// The tests run the board in logical system 1 and send it inner actions without a session, while
// silent partners swallow whatever reaches them. Request builds the message that both Act and
// Cancel start from. Act adds a zero-filled record and waits for the reply, and Cancel repeats the
// number of an action with another transaction type. As no partner replies, the tests judge by how
// many messages arrived, by how an action ends without an answer and by the board's count of
// temporary sessions.
class InnerActions : public BoardScenario
{
protected:
    static constexpr uint32_t OWN = 1, MINUTE_MS = 60000, HOUR_MS = 60 * MINUTE_MS;

    void BeforeStart() override { PLT_EnvSet(PLT_ENV_LOGICAL_SYSTEM, OWN); }
    // It has no session that could tell its domain.
    board::Message Request(uint32_t transNo, std::optional<uint32_t> ls)
    {
        // Without a session, the domain block is the only thing here that names a logical system.
        // An empty ls leaves the block out, which is not the same as naming 0.
        DMS_MSG *made = nullptr;
        CMF_CreateInitMsg(CFG_APPCFGI_INNER_CONFIG, Agent().Id(), &made);
        made->uiTransNoBe = __builtin_bswap32(transNo);
        CMF_SetSessionID(made, CFG_SESSION_NONE);
        if (ls) {
            const uint32_t domain[] = {*ls, 0};
            CMF_AddBlock(made, CFG_BLOCK_INNER_DOMAIN, sizeof domain, domain);
        }
        return board::Message(made);
    }
    board::Task<uint32_t> Act(uint32_t cid, uint32_t transNo)
    {
        const MIM_CLASS_INFO &info = *MIM_LIB_SearchClassInfoByCid(cid);
        const std::vector<uint8_t> record(info.uiRecLen);
        board::Message request = Request(transNo, OWN);
        CMF_AddAtom(request.get(), CFG_ATOM_ACTION, cid, info.uiRecLen, record.data(), info.usFieldNum);
        const board::Reply reply = co_await Agent().Ask(std::move(request));
        co_return reply.result;
    }
    board::Task<uint32_t> Act(uint32_t cid) { return Act(cid, Agent().NextTransNo()); }
    void Cancel(uint32_t transNo, std::optional<uint32_t> ls)
    {
        board::Message cancel = Request(transNo, ls);
        CMF_SetTransType(cancel.get(), message::Cancel);
        // release gives the message away, so that the wrapper does not free what has been sent.
        CMF_SndMsg(PLT_CFG_PID, cancel.release());
    }
    void Pass(uint32_t ms)
    {
        // The condition never holds, so that Run ends by its time and not by an event.
        Run([] { return false; }, ms);
    }
};

TEST_F(InnerActions, ACancelFindsItsActionUnlessItNamesAnotherDomain)
{
    Silent application(PLT_TYPE_APPCFG);
    for (const std::optional<uint32_t> named : {std::optional<uint32_t>(), std::optional(OWN)}) {
        const uint32_t transNo = Agent().NextTransNo();
        auto action = Act(CFG_CLASS_CFG_CHG_NOTIFY, transNo);
        // The action runs in system 1. A cancel with its number that names 0 must not reach the
        // partner, so the count stays at 1.
        Cancel(transNo, 0);
        Pass(0);
        EXPECT_EQ(application.got.size(), 1u);
        Cancel(transNo, named);
        Pass(0);
        // The exchange also empties the list, so that the second round counts from 0 again.
        EXPECT_EQ(std::exchange(application.got, {}).size(), 2u) << "the action and its cancel";
    }
}

TEST_F(InnerActions, ThoseThatAreHeldBackForAnHourAreToldSoAndHoldNobodyUp)
{
    // 300 actions are passed on, the next HELD wait in the board, and one more is refused at once.
    constexpr size_t SERVED = 300, HELD = CFG_INNER_ACT_MAX_HELD;
    Silent application(PLT_TYPE_APPCFG), commandLine(PLT_TYPE_CLI),
        databases(PLT_TYPE_ADM, LOC_GetLocationID() << 8 | 1);
    const uint16_t sessions = Local()->SysTempSsnCounter;
    std::list<board::Task<uint32_t>> flood, later;
    while (flood.size() < SERVED + HELD) {
        flood.push_back(Act(CFG_CLASS_CFG_CHG_NOTIFY));
        Pass(0);
    }
    EXPECT_EQ(application.got.size(), SERVED);
    EXPECT_EQ(Wait(Act(CFG_CLASS_CFG_CHG_NOTIFY)), CFG_ERR_OVER_MAX_SESSION);

    // These keep the domain busy when the first ones have had their hour.
    Pass(HOUR_MS / 2);
    // Three classes of 20 make 60 actions. They start half an hour after the flood, so they are 31
    // minutes old when the flood is 61.
    for (uint32_t cid : {CFG_ACTION_CLI_BATCH, CFG_CLASS_CLEAR_CLI, CFG_CLASS_COPY_APPDB})
        for (int n = 0; n < 20; ++n)
            later.push_back(Act(cid));
    Pass(HOUR_MS / 2 + MINUTE_MS);
    EXPECT_EQ(commandLine.got.size() + databases.got.size(), later.size()) << "other classes are served";
    for (auto &action : flood)
        ASSERT_EQ(Wait(std::move(action)), CFG_ERR_MSG_PROC_TIME_OUT);
    // Those held back end by the same time limit and are not passed on late, though places became
    // free.
    EXPECT_EQ(application.got.size(), SERVED);
    // The flood has given its sessions back, and only the 60 younger actions still hold theirs.
    EXPECT_EQ(Local()->SysTempSsnCounter, sessions + later.size());

    auto next = Act(CFG_CLASS_CFG_CHG_NOTIFY);
    Pass(0);
    EXPECT_EQ(application.got.size(), SERVED + 1);
}

} // namespace
