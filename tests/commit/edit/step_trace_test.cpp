// The way of an object through its steps, as a board with the most detailed trace tells it.
#include "tests/fixture/virtual_systems.h"

namespace
{

// Adds two scripted object classes to the board's model, raises the trace level before the board
// starts, and counts log entries to learn for which VrId the before and after notices were
// written. The counts run on through the test, so a later expectation includes the notices of the
// edits before it.
class TracedSteps : public VirtualSystems
{
protected:
    std::string MoreModel() const override
    {
        return "class 0x07F01F30 quota script=1,3\n1 vs u32 key vs\n2 most u32\n"
               "class 0x07F01F31 banner allvs script=1,3\n1 id u32 key";
    }
    void BeforeStart() override { PLT_SysSet("trace", "level", "8"); }
    static uint32_t Traced(const std::string &text) { return PLT_LogCount(0, 0, text.c_str()); }
};

TEST_F(TracedSteps, ScriptsRunOnceForEachVirtualSystemThatAnObjectConcerns)
{
    ASSERT_EQ(Configure(0, {"vscontainer 3 mode 0 name red state 1"}), 0u);
    const auto notices = [](const std::string &vs) {
        return std::pair(Traced("Notify Spt Before for VrId " + vs),
                         Traced("should notify ecm spt after for VrId " + vs));
    };
    ASSERT_EQ(Configure(0, {"quota 3 most 5", "port next"}), 0u);
    // The quota's key is virtual system 3, so VrId 0 hears nothing of it.
    EXPECT_EQ(notices("0"), std::pair(0u, 0u));
    EXPECT_EQ(notices("3"), std::pair(1u, 1u));
    ASSERT_EQ(Configure(0, {"banner 1", "port last"}), 0u);
    // The banner concerns both systems: 0 goes from none to one, 3 from one to two.
    EXPECT_EQ(notices("0"), std::pair(1u, 1u));
    EXPECT_EQ(notices("3"), std::pair(2u, 2u));
    EXPECT_GT(Traced("dummy:0,before:1,"), 0u) << "the attributes at each step";
    EXPECT_THAT(Running(), testing::AllOf(testing::HasSubstr("quota 3 most 5"), testing::HasSubstr("banner 1"),
                                          testing::HasSubstr("port last")));
}

} // namespace
