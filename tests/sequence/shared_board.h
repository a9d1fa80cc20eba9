// The board on which several people are at work. One of its virtual systems, red, has files of its own; the other one
// shares the board's.
#pragma once
#include "tests/fixture/disk.h"
#include "tests/fixture/virtual_systems.h"

inline constexpr uint32_t RED = 3, SHARED = 5, MINUTE_MS = 60000;

class SharedBoard : public WithVirtualSystems<BoardScenario>
{
public:
    // Makes it, and puts it there.
    void Prepare(const std::string &place)
    {
        SetUp();
        EXPECT_EQ(Create(RED, "red"), 0u);
        EXPECT_EQ(Configure(RED, {"vlan 3 1"}), 0u);
        EXPECT_EQ(SaveForNextStart(RED, "red.cfg"), 0u);
        EXPECT_EQ(Configure(0, {"port a mtu 2000", "vscontainer 5 name shared state 1"}), 0u);
        EXPECT_EQ(SaveForNextStart(0, "main.cfg"), 0u);
        EXPECT_EQ(Configure(0, {"port b"}), 0u);
        EXPECT_EQ(Configure(RED, {"vlan 3 2"}), 0u);
        ShutDown();
        std::filesystem::rename(folder, place);
    }
};
