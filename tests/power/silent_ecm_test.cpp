// A second ECM that the configuration takes out of service and back, and that does not always hear.
#include "frame/peer/peer_selection.h"
#include "tests/fixture/board.h"
#include "tests/power/held_back.h"

namespace
{

// It answers the queries of NETCONF agents.
class SecondEcm : public BoardScenario
{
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
    const auto setActive = [&](const char *active) {
        return user.Edit(std::string("ecmruleex 0 2 active ") + active) ?: user.Commit();
    };
    const auto shownBy = [&] {
        EXPECT_THAT(user.Display(), testing::HasSubstr("port port1"));
        return CFG_ECMSLT_Select(user.Id(), CFG_CFGI_BUILDRUN, Local());
    };
    EXPECT_EQ(shownBy(), second);
    ASSERT_EQ(setActive("0"), 0u);
    EXPECT_NE(shownBy(), second);
    {
        HeldBack lost(CFG_CFGI_DATA_READY);
        ASSERT_EQ(setActive("1"), 0u);
        EXPECT_TRUE(Run([&] { return lost.Count() == 3; }, 200000)) << lost.Count();
        EXPECT_NE(shownBy(), second);
    }
    EXPECT_TRUE(Run([&] { return shownBy() == second; }, 100000));
    HeldBack more(CFG_CFGI_DATA_READY);
    EXPECT_FALSE(Run([&] { return more.Count(); }, 200000));
}

} // namespace
