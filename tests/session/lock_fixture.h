// Three people at one configuration, and what they ask for.
#pragma once
#include "frame/failure.h"
#include "frame/message/message.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/component.h"

// Sets up sessions for lock tests and wraps locking and unlocking in one-line calls. SetUp gives
// the three users a session each and brings the startup lock into a known state. Read and Write go
// through Take, which builds a request from a session, a lock type and an event, and How carries
// what differs from a plain request.
struct How {
    uint8_t relock = 0, wait = 0, trans = 0;
    uint32_t vr = 0;
};

class LockTest : public ComponentTest
{
protected:
    static constexpr uint16_t ANNA = 40, BERT = 41, CARL = 42;

    void SetUp() override
    {
        ComponentTest::SetUp();
        for (auto [usId, szName] : {std::pair{ANNA, "anna"}, {BERT, "bert"}, {CARL, "carl"}})
            CopyText(AddSession(usId)->aucUserName, szName);
        pstLocal->MaxDefSsnNum = 32;
        pstDomain->stStartupLock = {
            .usLockStartSsnID = CFG_SESSION_NONE, .usOperSsnID = CFG_SESSION_NONE, .uiOperation = 10};
        pstDomain->stCfgLock.usUserLockTimeLen = 0xFFFF;
    }

    uint32_t Take(uint16_t usId, uint8_t ucType, uint32_t uiEvt, How how = {})
    {
        // CFG_SetLockEvent must come first, as the fields of How are laid over its result. The
        // relock mark is or-ed in, so one that the event has set stays; wait and trans are
        // overwritten.
        CFG_LOCK_REQ stReq{};
        EXPECT_EQ(CFG_SetLockEvent(usId, ucType, uiEvt, &stReq, pstLocal), CFG_OK);
        stReq.IsReLock |= how.relock;
        stReq.IsWait = how.wait;
        stReq.IsTransLock = how.trans;
        return CFG_Lock(pstLocal->uiLrID, how.vr, &stReq, pstLocal);
    }
    uint32_t Read(uint16_t usId, How how = {}) { return Take(usId, CFG_LOCK_SHARED, CFG_ERR_IS_SAVE, how); }
    uint32_t Write(uint16_t usId, How how = {}) { return Take(usId, CFG_LOCK_EXCLUSIVE, CFG_LOCKEVT_EDIT_CONFIG, how); }
    // Expects success by itself, so a test of a refused unlock has to call CFG_UnLock directly.
    void Unlock(uint16_t usId, uint32_t uiMode = CFG_UNLOCK_PLAIN, uint32_t uiVrID = 0)
    {
        EXPECT_EQ(CFG_UnLock(pstLocal->uiLrID, uiVrID, usId, uiMode, pstLocal), CFG_OK);
    }
    CFG_LOCK_CB &Cb() { return pstDomain->stCfgLock; }
};
