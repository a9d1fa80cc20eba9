// One of two boards dies at any step of an upgrade to another version.
#include "tests/ha/upgrade/upgrading.h"
#include "tests/power/held_back.h"

namespace
{

using board::UpgradeOrder;

// How the upgrade is to end, and after how many of this component's messages the other one dies.
using Death = std::tuple<UpgradeOrder, unsigned>;

class BereftUpgrade : public Upgrading, public testing::WithParamInterface<Death>
{
protected:
    static bool IsNew() { return board::ClassNamed("mirror"); }
};

TEST_P(BereftUpgrade, LeavesOneVersionWithEverything)
{
    const UpgradeOrder end = std::get<0>(GetParam());
    std::vector<std::string> product = board::SampleProduct();
    product.push_back(std::filesystem::path(product.front()).replace_filename("second_version.model"));
    Fill();
    const std::string all = Running();
    bool isConfirmed = false;
    {
        unsigned sent = 0;
        BeforeEachMessage count([&] {
            if (sent++ == std::get<1>(GetParam()))
                other.Stop(SIGKILL);
        });
        if (Order(UpgradeOrder::START, product) == 0)
            isConfirmed = Order(end) == 0 && end == UpgradeOrder::CONFIRM;
    }
    other.Stop(SIGKILL);
    Pass(2 * MINUTE_MS);
    ASSERT_TRUE(IsActive());
    const bool isOpen = Commit("port port3 mtu 2000") == 0;
    EXPECT_EQ(isOpen, !RPM_IsOnIssuStat());
    const bool wasNew = IsNew();
    const std::string later = isOpen ? Running() : all;

    configuration.uiRole = CFG_HA_ROLE_MASTER;
    StartThisAlone();
    ExpectAll();
    EXPECT_EQ(Running(), later);
    ExpectOver();
    EXPECT_EQ(IsNew(), isOpen && wasNew);
    EXPECT_TRUE(IsNew() || !isConfirmed);
    EXPECT_EQ(Commit("port port4 mtu 2000"), 0u);
    Fill();
    EXPECT_TRUE(Alike());
}

// The start takes the first of the messages; a confirmation adds none.
std::vector<Death> Deaths()
{
    constexpr unsigned OF_START = 26, WITH_ABORT = 64;
    const char *stride = getenv("POWER_STRIDE");
    std::vector<Death> deaths;
    for (unsigned step = 0; step < WITH_ABORT; step += stride ? atoi(stride) : 6)
        deaths.emplace_back(step < OF_START ? UpgradeOrder::CONFIRM : UpgradeOrder::ABORT, step);
    return deaths;
}

INSTANTIATE_TEST_SUITE_P(Steps, BereftUpgrade, testing::ValuesIn(Deaths()));

} // namespace
