// Boards with a startup file that are about to be upgraded. The test's board is the active one at first.
#pragma once
#include <filesystem>

#include "board/partner/upgrade_service.h"
#include "ha/upgrade/upgrade.h"
#include "query/action.h"
#include "tests/fixture/pair.h"

class Upgrading : public BoardPair
{
protected:
    static constexpr uint32_t MINUTE_MS = 60000;

    // One commit is in the startup file, and one is not.
    void SetUp() override
    {
        BoardPair::SetUp();
        User user(*this);
        ASSERT_EQ(Ask(user.Session().Save("startup.dat"), MINUTE_MS).result, 0u);
        ASSERT_EQ(Ask(user.Session().SetStartup("startup.dat"), MINUTE_MS).result, 0u);
        ASSERT_EQ(Commit("port port1 mtu 1800"), 0u);
        // Saved a second time, as the first file was written before port1 got its mtu. The 1900 of
        // port2 comes after this and is left out.
        ASSERT_EQ(Ask(user.Session().Save("startup.dat"), MINUTE_MS).result, 0u);
        ASSERT_EQ(user.End(), 0u);
        ASSERT_EQ(Commit("port port2 mtu 1900"), 0u);
    }
    // Works in a session of its own and gives the first error. A line that Edit refuses is not
    // committed, but the session is ended either way, so a refused line leaves none open.
    uint32_t Commit(const std::string &line)
    {
        User user(*this);
        uint32_t result = user.Edit(line);
        if (!result)
            result = user.Commit();
        user.End();
        return result;
    }
    uint32_t Order(board::UpgradeOrder order, const std::vector<std::string> &models = {})
    {
        return Ask(board::OrderUpgrade(Agent(), order, models), 10 * MINUTE_MS).result;
    }
    // The same, to be carried on with Run or StepUntil.
    board::Task<uint32_t> Begin(board::UpgradeOrder order, std::vector<std::string> models = {})
    {
        // The models are a copy here and a reference in Order: a coroutine can outlive the
        // temporaries of its caller, as with Begin(UpgradeOrder::START, Product()).
        board::Asker::Question question = board::OrderUpgrade(Agent(), order, models);
        board::Reply reply = co_await question;
        co_return reply.result;
    }
    uint32_t Announce(uint32_t state, uint32_t subState = 0)
    {
        const CFG_ISSU_STATE_REC record{state, subState};
        return Ask(board::Session(Agent()).Act(CFG_ACTION_ISSU_STATE, board::BytesOf(record), 2)).result;
    }
    bool IsActive() const { return Local()->stBackupCb.HaRole == CFG_HA_ROLE_MASTER; }
    // Looks for the commit outside the startup file too, so a board that has read no more than
    // that file fails here.
    static void ExpectAll(std::initializer_list<const char *> later = {})
    {
        EXPECT_THAT(Running(), testing::AllOf(testing::HasSubstr("port port1 mtu 1800"),
                                              testing::HasSubstr("port port2 mtu 1900")));
        for (const char *line : later)
            EXPECT_THAT(Running(), testing::HasSubstr(line));
    }
    // Asks for three traces, as the state can be reset in memory while the database still lies on
    // the disk.
    void ExpectOver()
    {
        EXPECT_EQ(Local()->uiIssuState, CFG_ISSU_NONE);
        EXPECT_FALSE(RPM_IsOnIssuStat());
        EXPECT_FALSE(std::filesystem::exists(Real(CFG_ISSU_DB_PATH)));
    }
};
