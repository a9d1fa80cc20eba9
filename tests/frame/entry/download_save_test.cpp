// An application's downloaded file is saved under the session that held the script lock.
#include "frame/entry/download_save.h"

#include "frame/failure.h"
#include "session/lock/lock.h"
#include "tests/fixture/component.h"

namespace
{

class DownloadSaveTest : public ComponentTest
{
protected:
    Msg pstReq;
    void SetUp() override
    {
        ComponentTest::SetUp();
        pstReq.reset(QEB_MsgAlloc_F(CID, 64, __FILE__, __LINE__));
        ASSERT_TRUE(pstReq);
    }
    void TearDown() override
    {
        pstReq.reset();
        ComponentTest::TearDown();
    }
};

TEST_F(DownloadSaveTest, NobodyHoldsTheScriptLock)
{
    EXPECT_NE(CFG_DownloadRollbackProc(pstReq.get(), pstLocal), CFG_OK);
    EXPECT_EQ(pstLocal->stScriptLock.uiTransId, 65535u);
}

// The caller answers, so nothing may be left running or locked.
TEST_F(DownloadSaveTest, FailedBeginReleasesTheSession)
{
    AddSession(100);
    CFG_LOCK_REQ stReq{};
    ASSERT_EQ(CFG_SetLockEvent(100, CFG_LOCK_SHARED, CFG_ERR_IS_LOCK_CONFIG, &stReq, pstLocal), CFG_OK);
    ASSERT_EQ(CFG_Lock(pstLocal->uiLrID, 0, &stReq, pstLocal), CFG_OK);
    pstLocal->stScriptLock = {7, 100, 0, 6};
    PLT_FailNext(PLT_FAIL_ALLOC, 1);
    EXPECT_EQ(CFG_DownloadRollbackProc(pstReq.get(), pstLocal), CFG_ERR_MALLOC_FAILED);
    EXPECT_EQ(pstDomain->stCfgLock.stLockList.uiCount, 0u);
    EXPECT_EQ(pstLocal->stScriptLock.usSsnId, CFG_SESSION_NONE);
    EXPECT_NE(DEP_GetSessionCB(100), nullptr); // the holder's own, not made for the script
}

} // namespace
