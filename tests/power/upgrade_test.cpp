// A board that is alone loses power at any step of an upgrade to another version.
#include "board/partner/upgrade_service.h"
#include "tests/fixture/disk.h"
#include "tests/fixture/model.h"
#include "tests/fixture/starts.h"
#include "tests/power/cut.h"

namespace
{

// By the startup file, if there is one.
class BrokenUpgrade : public Starting<BoardScenario>, public testing::WithParamInterface<std::string>
{
protected:
    uint32_t Upgrade()
    {
        return Ask(board::OrderUpgrade(Agent(), board::UpgradeOrder::START, NextProduct()), ENOUGH_MS).result;
    }
    // The test tells the new version by a class named mirror. A board without it still runs the
    // old one.
    static bool IsNew() { return board::ClassNamed("mirror"); }
};

TEST_P(BrokenUpgrade, LeavesOneVersionWithEverything)
{
    Configure({"port port5 mtu 5000"}, GetParam());
    Run([] { return false; }, 2000);
    Configure({"port unsaved"});
    // before stays untouched through all rounds. Each round makes a fresh copy of it to hand to
    // PutDiskBack.
    const std::string all = Running(), before = folder + ".before", copy = folder + ".copy";
    SwitchOff();
    CopyDisk(folder, before);
    const char *stride = getenv("POWER_STRIDE");
    bool wasCut = true;
    // The cut moves on by 45 steps a round, or by POWER_STRIDE, until a round passes without one.
    // If the last step were 100, cuts would come at 0, 45 and 90, and the round of 135 would end
    // the loop.
    for (unsigned step = 0; wasCut && !HasFailure(); step += stride ? atoi(stride) : 45) {
        SCOPED_TRACE(step);
        bool wasAnswered = false;
        Start();
        {
            bool isAnswered = false;
            PowerCut cut(folder, step, [&] { wasAnswered = isAnswered; });
            EXPECT_EQ(Upgrade(), 0u);
            isAnswered = true;
            // If no cut has come by the answer, the shutdown and the next start are steps that it
            // may still hit.
            if (!cut.HasCome()) {
                ShutDown();
                Start();
            }
            wasCut = cut.CallOff();
            ShutDown();
            if (wasCut)
                cut.Leave();
        }
        Start();
        EXPECT_EQ(Running(), all);
        // The old version is allowed only if the power went before the order was answered.
        EXPECT_TRUE(IsNew() || (wasCut && !wasAnswered));
        Configure({"port later"});
        const std::string later = Running();
        const bool wasNew = IsNew();
        Restart();
        EXPECT_EQ(Running(), later);
        EXPECT_EQ(IsNew(), wasNew);
        ShutDown();
        CopyDisk(before, copy);
        PutDiskBack(copy, folder);
    }
    std::filesystem::remove_all(before);
}

INSTANTIATE_TEST_SUITE_P(Files, BrokenUpgrade, testing::Values("", "mine.db"));

} // namespace
