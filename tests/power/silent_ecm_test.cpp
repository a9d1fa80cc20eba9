// ECMs that do not always hear: a second one, which the configuration takes out of service and back,
// and the only one under a flood.
#include "frame/message/application_message.h"
#include "frame/peer/peer_selection.h"
#include "query/inner/inner_config.h"
#include "tests/fixture/board.h"
#include "tests/power/held_back.h"

namespace
{

// It answers the queries of NETCONF agents.
class SecondEcm : public BoardScenario
{
    // Both rules share fields 3 to 5 and differ in 2 and 6; only the first sets 7. Each is written
    // twice, to ecmruleex and to ecmruleexview, so that the table and its view agree from the
    // start.
    std::string MoreModel() const override
    {
        const std::string own = " 3=0x80CC0002 4=" + std::to_string(PLT_TYPE_NETCONF) + " 5=1";
        std::string model = "row extpolicy 29=1\n";
        for (const std::string &values : {" 2=1" + own + " 6=3 7=1\n", " 2=2" + own + " 6=255\n"})
            model += "row ecmruleex" + values + "row ecmruleexview" + values;
        return model;
    }
    void BeforeStart() override { PLT_SysSet("sys", "ecm_instances", "2"); }
};

TEST_F(SecondEcm, IsAskedAgainUntilItIsReadyAndOnlyThenGetsWork)
{
    const uint32_t second = PLT_MakeCid(PLT_TYPE_ECM, 0, 2);
    User user(*this);
    // The commit is sent only if the edit returned 0; otherwise the edit's error is the result.
    const auto setActive = [&](const char *active) {
        return user.Edit(std::string("ecmruleex 0 2 active ") + active) ?: user.Commit();
    };
    // The display has to work whichever ECM serves this user; only then is the selection itself
    // asked which one that is.
    const auto shownBy = [&] {
        EXPECT_THAT(user.Display(), testing::HasSubstr("port port1"));
        return CFG_ECMSLT_Select(user.Id(), CFG_CFGI_BUILDRUN, Local());
    };
    EXPECT_EQ(shownBy(), second);
    ASSERT_EQ(setActive("0"), 0u);
    EXPECT_NE(shownBy(), second);
    {
        // Three held messages show that the asking is repeated. The block ends before the next
        // wait, so that a later repeat can get through.
        HeldBack lost(CFG_CFGI_DATA_READY);
        ASSERT_EQ(setActive("1"), 0u);
        EXPECT_TRUE(Run([&] { return lost.Count() == 3; }, 200000)) << lost.Count();
        EXPECT_NE(shownBy(), second);
    }
    EXPECT_TRUE(Run([&] { return shownBy() == second; }, 100000));
    // Once the second ECM is at work the asking has to stop: not one more such message in 200
    // seconds.
    HeldBack more(CFG_CFGI_DATA_READY);
    EXPECT_FALSE(Run([&] { return more.Count(); }, 200000));
}

// Those that run and those that are held back behind them.
TEST_F(BoardScenario, InnerActionsThatNoEcmHearsAllEndAndLeaveRoomForNewOnes)
{
    constexpr uint32_t FLOOD = 400, COMMAND = 0x0815609F;
    struct Listener : board::Partner {
        Listener() : Partner(PLT_TYPE_NETCONF, 5) {}
        void Handle(const DMS_MSG &message) override { results.push_back(CMF_GetMsgResult(&message)); }
        std::vector<uint32_t> results;
    } application;
    const MIM_CLASS_INFO &info = *MIM_LIB_SearchClassInfoByCid(COMMAND);
    const std::vector<uint8_t> record(info.uiRecLen);
    // Taken before the first flood. Each flood has to bring the counter back to this value, or
    // sessions of ended actions would pile up.
    const uint16_t sessions = Local()->SysTempSsnCounter;
    const auto flood = [&](uint32_t first, uint32_t ms) {
        application.results.clear();
        for (uint32_t n = 0; n < FLOOD; ++n) {
            DMS_MSG *action = nullptr;
            CMF_CreateInitMsg(CFG_APPCFGI_INNER_CONFIG, application.Id(), &action);
            // The number goes out in big-endian order. With 1000 and 2000 as first, the floods use
            // 1000 to 1399 and 2000 to 2399, so no number comes twice.
            action->uiTransNoBe = __builtin_bswap32(first + n);
            CMF_AddAtom(action, CFG_ATOM_ACTION, COMMAND, info.uiRecLen, record.data(), info.usFieldNum);
            CMF_SndMsg(PLT_CFG_PID, action);
        }
        EXPECT_TRUE(Run([&] { return application.results.size() == FLOOD; }, ms)) << application.results.size();
        EXPECT_EQ(Local()->SysTempSsnCounter, sessions);
    };
    {
        HeldBack lost(CFG_CFGI_ACTION);
        // Three simulated hours, because an action that waits behind others can only run into its
        // own time-out after those ahead of it have ended.
        flood(1000, 3 * 3600000);
        EXPECT_THAT(application.results, testing::Each(CFG_ERR_MSG_PROC_TIME_OUT));
    }
    // With the messages let through again, 400 new actions have to be answered within 20 seconds,
    // which needs the room that the first flood took.
    flood(2000, 20000);
    EXPECT_THAT(application.results, testing::Each(CFG_ERR_PARA_INVALID)) << "what the command line says to no command";
}

} // namespace
