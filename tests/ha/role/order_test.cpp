// Orders of the high-availability framework that a board cannot follow.
#include "tests/fixture/pair.h"

namespace
{

using Orders = BoardPair;

TEST_F(Orders, AStandbyThatWasNeverFilledStaysOneWhateverItIsTold)
{
    SwitchOff();
    // The role is set between switching off and starting, so the board comes up as a standby with
    // no active one to fill it.
    configuration.uiRole = CFG_HA_ROLE_STANDBY;
    Start();
    for (uint8_t order : {PLT_HA_STOP_PRIMARY, PLT_HA_BACKUP_GONE, PLT_HA_PROMPT_PRIMARY}) {
        Pass(1000);
        PLT_PostHa(order, nullptr, 0);
        Pass(1000);
        uint32_t result = 0;
        // Only the prompt is answered, with an error; for the others the result keeps its 0. The
        // plus prints the order as a number.
        EXPECT_EQ(PLT_HaAnswer(order, &result), order == PLT_HA_PROMPT_PRIMARY) << +order;
        EXPECT_EQ(result, order == PLT_HA_PROMPT_PRIMARY ? CFG_ERR_BASE : 0u);
        EXPECT_EQ(Local()->stBackupCb.HaRole, CFG_HA_ROLE_STANDBY);
    }
}

TEST_F(Orders, AStandbyForWhichNoCopyCanBeMadeIsFilledLater)
{
    PLT_SetDiskFree(0);
    other.Start(folder);
    EXPECT_FALSE(Run([&] { return HasStandby(); }, 3000));
    PLT_SetDiskFree(UINT32_MAX);
    // Nothing is restarted here: the standby must get its copy by a later attempt.
    EXPECT_TRUE(Run([&] { return HasStandby(); }, 120000));
    EXPECT_TRUE(Alike());
}

} // namespace
