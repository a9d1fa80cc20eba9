// State that travels to the standby as it changes: taken from a board, spoilt there, and brought
// back from the payload alone.
#include <filesystem>
#include <fstream>

#include "tests/fixture/board.h"

#include "backup/event/checkpoint_event.h"
#include "backup/type/checkpoint_type.h"
#include "backup/type/save_state_type.h"
#include "backup/type/system_type.h"
#include "backup/type/vs_type.h"
#include "checkpoint/control_block.h"
#include "checkpoint/file_name.h"
#include "file/save/unsaved_alarm.h"
#include "frame/state/configuration_id.h"
#include "platform/database/running.h"
#include "session/lock/system_lock.h"
#include "session/session.h"

namespace
{

// Copies the raw bytes, padding included, so the string stays valid when the record is gone.
template <class T> std::string Bytes(const T &record)
{
    return {reinterpret_cast<const char *>(&record), sizeof record};
}

// A number of the component's state, and the handle with which its type is sent; empty: a plain 0.
struct State {
    const char *name;
    uint16_t type;
    void (*set)(uint32_t);
    uint32_t (*get)();
    // Called after `set`, so a handle built from the board's state carries the number that was
    // just set. The test passes an empty one as a null pointer.
    std::string (*handle)() = [] { return std::string(); };
};
// This function and the two below refer to live blocks of the board without a check for null, so
// they may be used just while a board is set up.
CFG_VS_COMM_CB &Vs()
{
    return *DEP_VsCommCBGet(0, 0);
}
CFG_VR_CTRL_CB &Domain()
{
    return *CFG_GetRealVrCtrlCB(0, 0, g_pstCfgThis);
}
CFG_TESTRUN_HANDLE &Trial()
{
    return *CFG_GetCurTestrunHandle(0, g_pstCfgThis);
}

// Types 24 and 38 stand here twice, because two numbers are checked in the payload of each. The
// test uses no values but 0 and 1, so the narrowing casts lose nothing.
const State STATES[] = {
    {"configuration identifier", 24, [](uint32_t n) { DEP_VsConfigIDSet(0, 0, n); },
     [] { return DEP_VsConfigIDGet(0, 0); }},
    {"span of a synchronisation", 24, [](uint32_t n) { Vs().uiSyncDiffEndConfigID = n; },
     [] { return Vs().uiSyncDiffEndConfigID; }},
    {"trial", 38, [](uint32_t n) { Trial().usSessionId = uint16_t(n); }, [] { return uint32_t{Trial().usSessionId}; },
     [] { return Bytes(Trial()); }},
    {"trial's secret", 38, [](uint32_t n) { snprintf(Trial().szPersistId, sizeof Trial().szPersistId, "%u", n); },
     [] { return uint32_t(atoi(Trial().szPersistId)); }, [] { return Bytes(Trial()); }},
    {"limit", 55, [](uint32_t n) { g_pstCfgThis->stCpuLimit.stCfg.usCpu = uint16_t(n); },
     [] { return uint32_t{g_pstCfgThis->stCpuLimit.stCfg.usCpu}; }},
    {"checkpoint switch", 56, [](uint32_t n) { CFG_SetVsSaveCkpSw(0, n, g_pstCfgThis); },
     [] { return CFG_GetVsSaveCkpSw(0, g_pstCfgThis); }},
    {"synchronisation", 59, [](uint32_t n) { g_pstCfgThis->SynCfgIdConfigFlag = uint8_t(n); },
     [] { return uint32_t{g_pstCfgThis->SynCfgIdConfigFlag}; }},
    {"database's mark", 60, [](uint32_t n) { CFG_SetDBPrivInfo(0, 0, 5, n, g_pstCfgThis); },
     [] {
         // The mark is set together with a constant 5, which is not compared.
         uint32_t flow = 0, mark = 0;
         CFG_GetDBPrivInfo(0, 0, &flow, &mark, g_pstCfgThis);
         return mark;
     }},
    {"restored file", 69, [](uint32_t n) { Domain().stRecover.ucResult = uint8_t(n); },
     [] { return uint32_t{Domain().stRecover.ucResult}; },
     [] {
         // Filled from the board at the time of the call, so the handle has to be asked for before
         // the state is set back to 0.
         CFG_BAK_RECOVER_RSLT record;
         FillRecoverResult(record, 0, 0, g_pstCfgThis);
         return Bytes(record);
     }},
    {"last save", 70, [](uint32_t n) { DEP_SetVsConfigIDOfLastSave(0, 0, n); },
     [] { return DEP_GetVsConfigIDOfLastSave(0, 0); }},
    {"protected start", 71, [](uint32_t n) { g_pstCfgThis->stRestore.uiDcnProtectStart = n; },
     [] { return g_pstCfgThis->stRestore.uiDcnProtectStart; }},
    {"tip at login", 72, [](uint32_t n) { DEP_VsLoginRiskSavTipsFlgSet(0, 0, n); },
     [] { return DEP_VsLoginRiskSavTipsFlgGet(0, 0); },
     [] {
         return Bytes(CFG_BAK_VS_WORD{0, 0, DEP_VsLoginRiskSavTipsFlgGet(0, 0)});
     }},
    {"upgrade", 76, [](uint32_t n) { g_pstCfgThis->uiIssuState = n; }, [] { return g_pstCfgThis->uiIssuState; }},
    {"automatic checkpoints", 82, [](uint32_t n) { CFG_GetCurVsCkpCb(0, g_pstCfgThis)->stCycle.uiPreCommitId = n; },
     [] { return CFG_GetCurVsCkpCb(0, g_pstCfgThis)->stCycle.uiPreCommitId; },
     [] {
         // The fields that are not named are zero in the record.
         return Bytes(CFG_BAK_CYCLE_CKP{.uiPreCommitId = CFG_GetCurVsCkpCb(0, g_pstCfgThis)->stCycle.uiPreCommitId});
     }},
    {"locked user name", 88, [](uint32_t n) { CFG_GetUserNameLockCB(0, 0, g_pstCfgThis)->uiId = n; },
     [] { return CFG_GetUserNameLockCB(0, 0, g_pstCfgThis)->uiId; },
     [] { return Bytes(CFG_BAK_USERNAME_LOCK{.uiId = CFG_GetUserNameLockCB(0, 0, g_pstCfgThis)->uiId}); }},
    {"time of a change", 91, [](uint32_t n) { Domain().uiLastChangedTick = n; },
     [] { return Domain().uiLastChangedTick; }},
    {"highest vsys", 92, DEP_VSYS_SetMaxID, DEP_VSYS_GetMaxID},
    {"last changer", 99, [](uint32_t n) { Vs().uiUserChgTerminal = n; }, [] { return Vs().uiUserChgTerminal; }},
    {"interrupted save", 102, [](uint32_t n) { g_pstCfgThis->stFile.stSaveRestore.uiTicks = n; },
     [] { return g_pstCfgThis->stFile.stSaveRestore.uiTicks; },
     [] { return Bytes(g_pstCfgThis->stFile.stSaveRestore); }},
    {"unsaved days", 103, [](uint32_t n) { Vs().unsavedDayCount = n; }, [] { return Vs().unsavedDayCount; },
     [] { return Bytes(CFG_UNSAVED_REC{.uiDayCount = Vs().unsavedDayCount}); }},
    {"record of changes", 104, [](uint32_t n) { g_pstCfgThis->stFile.stChangeRecord.stBaseTime.ucDay = uint8_t(n); },
     [] { return uint32_t{g_pstCfgThis->stFile.stChangeRecord.stBaseTime.ucDay}; },
     [] { return Bytes(CFG_BAK_CHANGE_RECORD{.stBaseTime = g_pstCfgThis->stFile.stChangeRecord.stBaseTime}); }},
};

// One board plays both parts: Extract yields what the master would send, Restore does what the
// standby would do with it. The functions of a type are called straight from its row, without
// messages.
class StateType : public BoardScenario
{
protected:
    std::string Extract(uint16_t type, void *handle)
    {
        // A byte that the type counts but does not write stays 0xCC and is not mistaken for a
        // zero.
        std::string chunk(CFG_BAK_CHUNK_SIZE, '\xCC');
        // Goes in as the room and comes back as the bytes used. `end` starts at 1, so a type that
        // leaves it alone counts as finished, and one that wants another chunk fails below.
        uint16_t length = CFG_BAK_CHUNK_SIZE;
        uint8_t end = 1;
        EXPECT_EQ(CFG_GetBakTypeFuncTbl(type, Local())->pfnExtractNext(handle, &length, chunk.data(), &end, Local()),
                  0u);
        EXPECT_EQ(end, 1);
        return chunk.substr(0, length);
    }
    // From a block of the payload's own length, so that no read beyond it goes unnoticed.
    uint32_t Restore(uint16_t type, const std::string &payload)
    {
        // For an empty payload this is a block of no bytes, yet not a null pointer, so a type has
        // to go by the length.
        auto copy = std::make_unique<char[]>(payload.size());
        memcpy(copy.get(), payload.data(), payload.size());
        return CFG_GetBakTypeFuncTbl(type, Local())->pfnRestore(uint32_t(payload.size()), copy.get(), Local());
    }
};

TEST_F(StateType, ComesBackFromItsPayload)
{
    for (const State &state : STATES) {
        SCOPED_TRACE(state.name);
        state.set(1);
        std::string handle = state.handle();
        std::string payload = Extract(state.type, handle.empty() ? nullptr : handle.data());
        // With the state back at 0, the 1 expected at the end has to come from the payload.
        state.set(0);
        ASSERT_EQ(state.get(), 0u);
        // Tries each length from 0 to one byte less than the whole. The results are not compared;
        // what counts is that no read leaves the block. A cut payload may still have changed the
        // state, hence the second set(0).
        for (size_t length = 0; length < payload.size(); ++length)
            Restore(state.type, payload.substr(0, length));
        state.set(0);
        EXPECT_EQ(Restore(state.type, payload), 0u);
        EXPECT_EQ(state.get(), 1u);
    }
}

TEST_F(StateType, ARollbackThatTheMasterHasEndedFreesItsSessionHere)
{
    User user(*this);
    CFG_ROLLBACK_HANDLE &live = *CFG_GetCurRollbackHandle(0, Local());
    // A copy, while `live` is the board's own record, so changes to `sent` reach the board just
    // through Restore.
    CFG_ROLLBACK_HANDLE sent = live;
    sent.DstCkp = 12;
    sent.Worksession = user.Id();
    strcpy(sent.aucFileName, "old.cfg");
    Restore(26, Extract(26, &sent));
    EXPECT_EQ(live.DstCkp, 12u);
    EXPECT_EQ(live.Worksession, user.Id());
    EXPECT_STREQ(live.aucFileName, "old.cfg");
    EXPECT_EQ(DEP_GetSessionCB(user.Id())->usState, CFG_SESSION_STATE_READY);

    // The master no longer names a session, so the one that the record here still names must be
    // freed: it goes from ready to idle.
    sent.Worksession = sent.TempSessionForCli = CFG_SESSION_NONE;
    Restore(26, Extract(26, &sent));
    EXPECT_EQ(live.Worksession, CFG_SESSION_NONE);
    EXPECT_EQ(DEP_GetSessionCB(user.Id())->usState, CFG_SESSION_STATE_IDLE);
}

TEST_F(StateType, DeletedCheckpointsLoseTheirFiles)
{
    // Looks among the bases if `management` is set, otherwise among the ordinary checkpoint files.
    auto exists = [](uint32_t number, bool management) {
        char name[CFG_CKP_FILE_NAME_LEN], path[256];
        CFG_GetCkpFileName(number, name, sizeof name);
        (management ? CFG_GetTargetCkpMngFileFullPath : CFG_GetTargetCkpFileFullPath)(path, name, 0);
        return std::filesystem::exists(Real(path));
    };
    // Each number gets a file in both directories, so the test can see which of the two is
    // removed.
    for (uint32_t number = 101; number <= 104; ++number)
        for (auto *pathOf : {CFG_GetTargetCkpMngFileFullPath, CFG_GetTargetCkpFileFullPath}) {
            char name[CFG_CKP_FILE_NAME_LEN], path[256];
            CFG_GetCkpFileName(number, name, sizeof name);
            pathOf(path, name, 0);
            std::filesystem::create_directories(std::filesystem::path(Real(path)).parent_path());
            std::ofstream(Real(path)) << "checkpoint";
        }
    // The base moves from 101 to 103, and 101 and 102 are deleted. So 101 loses its file among the
    // bases, 102 its ordinary one, and 103, now the base, its ordinary one too; 104 is not named
    // and stays.
    CFG_CKP_UPDATE_REC update{.enUpdateCkpMng = CFG_CKPMNG_BASE,
                              .uiNewBaseCommitId = 103,
                              .bDelFirCkp = 1,
                              .baseCommitId = 101,
                              .auiDelCommitId = {101, 102},
                              .uiDelCkpNum = 2};
    EXPECT_EQ(Restore(25, Extract(25, &update)), 0u);
    EXPECT_TRUE(exists(101, false)); // the old base is deleted where bases are
    EXPECT_FALSE(exists(101, true));
    EXPECT_FALSE(exists(102, false));
    EXPECT_FALSE(exists(103, false));
    EXPECT_TRUE(exists(103, true));
    EXPECT_TRUE(exists(104, false));
    // The count comes out of the payload, so one beyond CFG_CKP_DEL_NUM has to be refused on
    // restoring.
    update.uiDelCkpNum = CFG_CKP_DEL_NUM + 1;
    EXPECT_NE(Restore(25, Extract(25, &update)), 0u);
}

TEST_F(StateType, WhatABuildrunTouchedTravelsInChunks)
{
    for (uint32_t vs = 0; vs < 5; ++vs)
        DEP_AddBuildrunHaVRInfo(vs, 9);
    // Keeps the position between the calls, so it must start at 0 and live until the end mark
    // comes.
    uint64_t walk = 0;
    std::vector<size_t> lengths;
    for (uint8_t end = 0; !end;) {
        char room[100];
        uint16_t length = sizeof room;
        end = 1;
        ASSERT_EQ(CFG_Baktype_UpdateBuildrunVrExtractNext(&walk, &length, room, &end, Local()), 0u);
        lengths.push_back(length);
    }
    // The five entries make 120 bytes, more than the room of 100, so one chunk cannot hold them.
    EXPECT_THAT(lengths, testing::ElementsAre(48, 48, 24));
}

TEST_F(StateType, UpgradesKeepTheDatabaseOutOfBuildruns)
{
    // A 3 is waiting here when a 1 arrives. The 1 must not displace it: 3 is what is sent next,
    // and the 1 shows just after that.
    DEP_SetBakRdbReady(3);
    EXPECT_EQ(Restore(57, "\1"), 0u);
    EXPECT_EQ(DEP_IsBakRdbReady(), 3); // kept until it is sent
    EXPECT_EQ(Extract(57, nullptr), "\3");
    EXPECT_EQ(DEP_IsBakRdbReady(), 1);
    // The length is given because the literal begins with a zero byte and would otherwise make an
    // empty string. The two words hold 2 and 3 with the highest byte first and must come out as
    // these numbers.
    EXPECT_EQ(Restore(76, std::string("\0\0\0\2\0\0\0\3", 8)), 0u); // from the other byte order
    EXPECT_EQ(Local()->uiIssuState, 2u);
    EXPECT_EQ(Local()->uiIssuSubState, 3u);
}

} // namespace
