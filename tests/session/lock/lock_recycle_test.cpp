// Locks that were left behind, and what an operator may do about them.
#include "session/lock/lock_recycle.h"
#include "tests/session/lock_fixture.h"

namespace
{

class LockRecycle : public LockTest
{
};

TEST_F(LockRecycle, OnlyALockThatNobodyNeedsIsRecycled)
{
    CFG_RegisterRecycleLockFunction();
    // The cases share one fixture, and the loop puts nothing back but the lock, so their order
    // counts: the trial that is over stands ahead of the one that sets CFG_TESTRUN_RUNNING, and
    // the last case meets a session that the case before it has deleted.
    struct Case {
        const char *what;
        uint32_t evt;
        std::function<void()> before;
        bool stays;
    } cases[] = {
        {"a commit at work", CFG_ERR_IS_COMMIT,
         [&] { DEP_GetSessionCB(BERT)->usState = CFG_SESSION_STATE_COMMIT_EFFECT; }, true},
        {"a commit that has ended", CFG_ERR_IS_COMMIT,
         [&] { DEP_GetSessionCB(BERT)->usState = CFG_SESSION_STATE_READY; }, false},
        {"an edit that was forgotten", CFG_LOCKEVT_EDIT_CONFIG, [] {}, false},
        {"an update", CFG_ERR_IS_UPDATE, [] {}, true},
        {"a save without a save", CFG_ERR_IS_SAVE, [] {}, false},
        {"a trial that is over", CFG_ERR_IS_TESTRUN, [] {}, false},
        {"a trial", CFG_ERR_IS_TESTRUN, [&] { pstLocal->stTestrun.stShared.enTestrunState = CFG_TESTRUN_RUNNING; },
         true},
        {"an update of a session that has gone", CFG_ERR_IS_UPDATE, [&] { DEP_DeleteSession(BERT); }, false},
        {"inner configuration of the same", CFG_ERR_IS_INNER_CONFIG, [] {}, true},
    };
    for (const Case &c : cases) {
        CFG_LOCK_REQ stReq{.SsnID = BERT, .Type = CFG_LOCK_EXCLUSIVE, .Evt = c.evt, .IsTransLock = 1};
        ASSERT_EQ(CFG_Lock(pstLocal->uiLrID, 0, &stReq, pstLocal), CFG_OK) << c.what;
        // Runs once the lock exists, so that the session can change its state or go while it still
        // holds it.
        c.before();
        // Braces forbid narrowing, so BERT has to be a constant that fits into one byte.
        const uint8_t aucRec[] = {0, BERT, 0, 0, 0};
        Msg request(CFG_MsgCreate(0x80CA0001, 44));
        CFG_CommMsgRecvIIDSet(request.get(), CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
        CMF_AddAtom(request.get(), 11, 0x08156202, sizeof(aucRec), aucRec, 2);
        CMF_ATOM *pstAtom = nullptr;
        CMF_GetNextAtom(request.get(), &pstAtom);
        DMS_MSG *pstRsp = nullptr;
        // The result is CFG_OK whether or not the lock is released, so the lock itself has to
        // tell.
        EXPECT_EQ(CFG_ActionRecycleResource(request.get(), pstAtom, pstLocal, &pstRsp), CFG_OK);
        EXPECT_EQ(CFG_IsThisSsnLocked(&Cb(), BERT), c.stays) << c.what;
        // A lock that stays would otherwise stand in the way of the next case.
        CFG_DestroyLock(pstDomain, pstLocal);
    }
}

} // namespace
