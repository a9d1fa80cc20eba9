// Commits of an active board that has no memory left to mirror them.
#include <dlfcn.h>

#include "backup/execute.h"
#include "tests/commit/scripted_fixture.h"
#include "tests/fixture/pair.h"

namespace
{

// Takes the memory away from an active board during one chosen backup event and checks what the
// commit reports and whether the standby catches up. A test sets eventWithoutMemory; the
// CFG_ExecBackupNew defined here then clears hasMemory for that one call, and the PLT_MustFail
// defined here makes allocations fail meanwhile. Both pass on to the next definition of the same
// name, which dlsym finds.
constexpr uint32_t NONE = UINT32_MAX;
uint32_t eventWithoutMemory = NONE;
bool hasMemory = true;

} // namespace

// Ours fails one allocation at most, so this program's own functions stand in front of it.
bool PLT_MustFail(PLT_FAIL enWhat)
{
    return (!hasMemory && enWhat == PLT_FAIL_ALLOC) ||
           reinterpret_cast<decltype(&PLT_MustFail)>(dlsym(RTLD_NEXT, __func__))(enWhat);
}

uint32_t CFG_ExecBackupNew(uint32_t uiSvcIdx, uint32_t uiEvent, void *pvHandle, uint32_t uiMs, uint32_t *puiTransId,
                           CFG_LOCAL_DATA *pstLocal)
{
    hasMemory = uiEvent != eventWithoutMemory;
    // Cleared before the call, so that the event fails once and later attempts get through. A test
    // can also see from it that the failure has taken place.
    if (!hasMemory)
        eventWithoutMemory = NONE;
    const uint32_t result = reinterpret_cast<decltype(&CFG_ExecBackupNew)>(dlsym(RTLD_NEXT, __func__))(
        uiSvcIdx, uiEvent, pvHandle, uiMs, puiTransId, pstLocal);
    hasMemory = true;
    return result;
}

namespace
{

using NoMemory = Scripted<BoardPair>;

TEST_F(NoMemory, AStandbyThatCannotEvenBeToldIsFilledAnewLater)
{
    Fill();
    for (const uint32_t event : {CFG_BAKEVT_CREATE_DEP, CFG_BAKEVT_COMMIT_CDB}) {
        User user(*this);
        EXPECT_EQ(user.Edit("port a" + std::to_string(event)), 0u);
        eventWithoutMemory = event;
        EXPECT_NE(user.Commit(), 0u);
        EXPECT_EQ(user.Session().IsMissedByStandby(user.Reply()), event == CFG_BAKEVT_COMMIT_CDB) << "it is in force";
        user.End();
        PassMinutes(10);
        EXPECT_TRUE(HasStandby());
        EXPECT_TRUE(Alike());
    }
}

TEST_F(NoMemory, AnApplicationsFailureIsToldAllTheSame)
{
    Fill();
    User user(*this);
    EXPECT_EQ(user.Edit("lamp 2 speed 500000"), 0u);
    eventWithoutMemory = CFG_BAKEVT_COMMIT_CDB;
    EXPECT_NE(user.Commit(), 0u);
    // The commit's failure is the application's here, and the lost standby must not hide it.
    EXPECT_FALSE(user.Session().IsMissedByStandby(user.Reply()));
}

TEST_F(NoMemory, TheComponentsOwnCommitsGoOnWithoutTheStandby)
{
    Fill();
    eventWithoutMemory = CFG_BAKEVT_COMMIT_CDB;
    EXPECT_EQ(Wait(ConfigureInside(Host().App(), "port own")), 0u);
    EXPECT_EQ(eventWithoutMemory, NONE);
    EXPECT_THAT(Running(), testing::HasSubstr("port own"));
}

} // namespace
