// Scripts lock the configuration by message.
#include "frame/failure.h"
#include "frame/message/message.h"
#include "ha/upgrade/script_lock.h"
#include "session/lock/lock.h"
#include "tests/fixture/board.h"

namespace
{

// Sends lock and unlock requests the way a script does, through one session made in SetUp(), and
// reads the effect from the board's lock counters and its flag for saves. A lock with flag 1 and a
// time belongs to a temporary session and ends with it; one without a time is ended by Unlock().
// The tests move the clock just short of a limit or past it to see which locks are left.
class ScriptLockTest : public BoardScenario
{
protected:
    void SetUp() override
    {
        BoardScenario::SetUp();
        // The user needs a running board, so it can be made only after the base class has set one
        // up.
        script = std::make_unique<User>(*this);
        script->EndTransaction();
        pstLocal = Local();
    }
    uint32_t Ask(uint16_t usOperation, uint8_t ucType, uint8_t ucFlag = 0, uint32_t uiMs = 0)
    {
        const CFG_SCRIPT_LOCK_PARA stPara{7, script->Id(), ucFlag, ucType, uiMs};
        // The base class is named because this class's own Ask() hides the one that waits for a
        // reply. The 20 seconds leave room for a request that has to wait for another lock.
        return BoardScenario::Ask(script->Session().LockForScript(stPara, usOperation), 20000).result;
    }
    uint32_t Lock(uint8_t ucType, uint8_t ucFlag = 0, uint32_t uiMs = 0)
    {
        return Ask(CFG_BLOCK_SCRIPT_LOCK, ucType, ucFlag, uiMs);
    }
    uint32_t Unlock(uint8_t ucType) { return Ask(CFG_BLOCK_SCRIPT_UNLOCK, ucType); }
    bool IsLocked() const
    {
        // Either count is enough, so false means that neither a shared nor an exclusive lock is
        // left.
        const CFG_LOCK_CB &stLock = CFG_GetLrCtrlCB(pstLocal->uiLrID, 0, pstLocal)->stCfgLock;
        return stLock.usShareNum || stLock.usExclusiveNum;
    }
    static uint32_t Saving()
    {
        // Starts at 0, so a query that sets nothing reads as no save under way.
        uint32_t uiFlag = 0;
        DEP_GetDoingSaveOpFlag(g_pstCfgThis->uiLrID, 0, &uiFlag);
        return uiFlag;
    }

    std::unique_ptr<User> script;
    CFG_LOCAL_DATA *pstLocal = nullptr;
};

TEST_F(ScriptLockTest, LocksExcludeEachOtherAndEnd)
{
    // An unknown kind of lock and, in the next line, an unknown operation are refused alike.
    EXPECT_EQ(Lock(10), CFG_ERR_PARA_INVALID);
    EXPECT_EQ(Ask(98, 0), CFG_ERR_PARA_INVALID);
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_EXCLUSIVE), CFG_OK);
    EXPECT_EQ(pstLocal->stScriptLock.usSsnId, script->Id());
    // The same session asks, and is refused all the same: its exclusive lock does not let it have
    // a second one.
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_SHARE_ALONE), 0x008002FAu);
    EXPECT_EQ(Unlock(CFG_SCRIPT_LOCK_SHARE_ALONE), CFG_OK); // of another kind: it stays
    EXPECT_TRUE(IsLocked());
    EXPECT_EQ(Unlock(CFG_SCRIPT_LOCK_EXCLUSIVE), CFG_OK);
    EXPECT_FALSE(IsLocked());
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_SHARE_ALONE), CFG_OK);
    // The second lock of this kind is refused and not counted, so a single unlock is enough to
    // free the configuration.
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_SHARE_ALONE), 0x00801FB8u);
    EXPECT_EQ(Unlock(CFG_SCRIPT_LOCK_SHARE_ALONE), CFG_OK);
    EXPECT_FALSE(IsLocked());
}

TEST_F(ScriptLockTest, ATimedLockEndsWithItsTemporarySession)
{
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_EXCLUSIVE, 1, 5000), CFG_OK);
    // Read while the lock is held, to see afterwards that the session has gone with it.
    const uint16_t usTemporary = pstLocal->stScriptLock.usSsnId;
    EXPECT_NE(usTemporary, script->Id());
    PLT_Advance(4900);
    EXPECT_TRUE(IsLocked());
    // 4900 and 200 make 5100 ms, just over the 5000 asked for.
    PLT_Advance(200);
    EXPECT_FALSE(IsLocked());
    EXPECT_EQ(DEP_GetSessionCB(usTemporary), nullptr);
}

TEST_F(ScriptLockTest, EachTimeEndsItsOwnLock)
{
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_SHARE, 1, 5000), CFG_OK);
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_SHARE, 1, 9000), CFG_OK);
    // Three shared locks now: one for 5000 ms, one for 9000 ms and one without a time. After 6000
    // ms two are left, after 12000 ms one, and that one needs the unlock.
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_SHARE), CFG_OK);
    const CFG_LOCK_CB &stLock = CFG_GetLrCtrlCB(pstLocal->uiLrID, 0, pstLocal)->stCfgLock;
    PLT_Advance(6000);
    EXPECT_EQ(stLock.usShareNum, 2);
    PLT_Advance(6000);
    EXPECT_EQ(stLock.usShareNum, 1);
    EXPECT_EQ(Unlock(CFG_SCRIPT_LOCK_SHARE), CFG_OK);
    EXPECT_FALSE(IsLocked());
}

TEST_F(ScriptLockTest, EachUnlockEndsItsOwnSharedLock)
{
    User other(*this);
    other.EndTransaction();
    const auto ask = [&](uint16_t usOperation) {
        const CFG_SCRIPT_LOCK_PARA stPara{7, other.Id(), 0, CFG_SCRIPT_LOCK_SHARE, 0};
        return BoardScenario::Ask(other.Session().LockForScript(stPara, usOperation), 20000).result;
    };
    // Asked per session, because IsLocked() would not tell whose lock is left after the first
    // unlock.
    const auto holds = [&](const User &one) { return CFG_GetSessionLock(0, 0, one.Id(), pstLocal) != nullptr; };
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_SHARE), CFG_OK);
    EXPECT_EQ(ask(CFG_BLOCK_SCRIPT_LOCK), CFG_OK);
    EXPECT_EQ(Unlock(CFG_SCRIPT_LOCK_SHARE), CFG_OK);
    EXPECT_FALSE(holds(*script));
    EXPECT_TRUE(holds(other));
    EXPECT_EQ(ask(CFG_BLOCK_SCRIPT_UNLOCK), CFG_OK);
    EXPECT_FALSE(IsLocked());
}

TEST_F(ScriptLockTest, AnUpgradesUserLockEndsByUnlockOrByItsTime)
{
    User user(*this);
    // Both kinds are tried without flag and time, with the flag alone, and with 5000 ms. The first
    // two forms last until the unlock, the third ends by the clock.
    for (uint8_t ucType : {CFG_SCRIPT_LOCK_ISSU_USER, CFG_SCRIPT_LOCK_ISSU_USER2})
        for (const auto &[ucFlag, uiMs] : {std::pair<uint8_t, uint32_t>{0, 0}, {1, 0}, {1, 5000}}) {
            // The plus signs turn the uint8_t values into int, which prints as a number and not as
            // a character.
            SCOPED_TRACE(testing::Message() << +ucType << " " << +ucFlag << " " << uiMs);
            EXPECT_EQ(Lock(ucType, ucFlag, uiMs), CFG_OK);
            EXPECT_NE(user.Lock(), CFG_OK);
            if (uiMs)
                PLT_Advance(uiMs + 100);
            else
                EXPECT_EQ(Unlock(ucType), CFG_OK);
            EXPECT_EQ(user.Lock(), CFG_OK);
            EXPECT_EQ(user.Unlock(), CFG_OK);
        }
}

TEST_F(ScriptLockTest, TheOnePhaseLockWaitsForOtherLocksButNotForAUser)
{
    User user(*this);
    ASSERT_EQ(user.Lock(), CFG_OK);
    // A user's lock leads to a refusal at once.
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_ONEPHASE), CFG_ERR_OTHER_USER_LOCK);
    ASSERT_EQ(user.Unlock(), CFG_OK);
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_SHARE, 1, 5000), CFG_OK);
    // The shared lock ends after 5000 ms, within the 20 seconds that Ask() allows, so this request
    // waits and then succeeds.
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_ONEPHASE), CFG_OK);
    EXPECT_EQ(CFG_GetLrCtrlCB(pstLocal->uiLrID, 0, pstLocal)->stCfgLock.usExclusiveNum, 1);
}

TEST_F(ScriptLockTest, SavesWaitForTheScriptAndNoLonger)
{
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_SAVE_EXCLUSIVE, 1, 5000), CFG_OK);
    EXPECT_EQ(Saving(), 1u);
    // The other kind of save lock is refused while the exclusive one lasts.
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_SAVE), CFG_ERR_SYSTEM_BUSY);
    PLT_Advance(5100); // nobody unlocks
    EXPECT_EQ(Saving(), 0u);
    // Taken again after the time-out, to show that the expired lock has left nothing in the way.
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_SAVE_EXCLUSIVE), CFG_OK);
    EXPECT_EQ(Unlock(CFG_SCRIPT_LOCK_SAVE_EXCLUSIVE), CFG_OK);
    EXPECT_EQ(Saving(), 0u);
}

// Of two with a time the shorter one does not end the other, nor does the end of a save.
TEST_F(ScriptLockTest, SavesWaitForTheLastLockAndNotForAScriptThatIsGone)
{
    User user(*this);
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_SAVE_EXCLUSIVE, 1, 9000), CFG_OK);
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_SAVE_EXCLUSIVE, 1, 5000), CFG_OK);
    // The third lock has no time and ends with the script's session below. The two others run out
    // after 5000 and 9000 ms.
    EXPECT_EQ(Lock(CFG_SCRIPT_LOCK_SAVE_EXCLUSIVE), CFG_OK);
    // A save that ends must not clear the flag while locks are still held.
    EXPECT_EQ(BoardScenario::Ask(user.Session().Save("a.cfg"), 1000).result, CFG_OK);
    EXPECT_EQ(script->End(), CFG_OK);
    PLT_Advance(6000);
    // At 6000 ms the shorter lock is over and the longer one keeps the flag; at 10000 ms both are
    // gone.
    EXPECT_EQ(Saving(), 1u);
    PLT_Advance(4000);
    EXPECT_EQ(Saving(), 0u);
}

} // namespace
