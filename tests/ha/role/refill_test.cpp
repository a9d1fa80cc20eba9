// What a batch brings a standby beside the plain configuration, and a database that does not make room.
#include <dlfcn.h>
#include <set>

#include "board/language/configuration_file.h"
#include "ha/smoothing/full_sync.h"
#include "tests/fixture/pair.h"

namespace
{

// How often the database refuses to be closed, or to be dropped.
uint32_t closeRefusals, dropRefusals;

uint32_t Refuse(uint32_t database, uint32_t code)
{
    CMF_TPC_DropTbl(database, UINT16_MAX); // leaves the text of an error with it
    return code;
}

} // namespace

// Ours never refuses, so this program's own functions stand in front of it.
uint32_t CMF_TPC_CloseDB(uint32_t uiDbId)
{
    if (closeRefusals && uiDbId == board::Running().db && closeRefusals--)
        return Refuse(uiDbId, PLT_ERR_ARGUMENT);
    return reinterpret_cast<decltype(&CMF_TPC_CloseDB)>(dlsym(RTLD_NEXT, __func__))(uiDbId);
}

uint32_t CMF_TPC_DropDB(const char *pcDbName, uint32_t uiMode)
{
    constexpr uint32_t IN_USE = 0x202A0164;
    if (uint32_t id = 0; dropRefusals && !CMF_TPC_GetDBId(pcDbName, &id) && id == board::Running().db && dropRefusals--)
        return Refuse(id, IN_USE);
    return reinterpret_cast<decltype(&CMF_TPC_DropDB)>(dlsym(RTLD_NEXT, __func__))(pcDbName, uiMode);
}

namespace
{

using testing::HasSubstr;

constexpr uint32_t MINUTE_MS = 60000;

class Refill : public BoardPair
{
protected:
    std::string MoreModel() const override
    {
        return "class 0x07F01F31 neighbour temp\n 1 id u32 key\n 2 name str:200\n"
               "class 0x07F01F32 wide\n 1 id u32 key\n 2 text str:13000\n"  // its two images need two chunks
               "class 0x07F01F33 huge\n 1 id u32 key\n 2 text str:25000\n"; // not even one fits
    }
    // The identifier of the configuration that it leads to.
    uint32_t Commit(const std::string &line)
    {
        User user(*this);
        EXPECT_EQ(user.Edit(line), 0u);
        EXPECT_EQ(user.Commit(), 0u);
        user.End();
        return DEP_VsUserConfigIDGet(0, 0);
    }
    // From now on commits keep their changes.
    void Synchronise()
    {
        User user(*this);
        for (uint16_t step : {CFG_BLOCK_FULLSYNC_BEGIN, CFG_BLOCK_FULLSYNC_END}) {
            board::Writer request(Agent().Id(), CFG_CFGI_FULL_SYNC, user.Id(), Agent().NextTransNo());
            EXPECT_EQ(Ask(Agent().Ask(request.Add(step).Take())).result, 0u);
        }
        user.End();
    }
    // Everything goes to the other board and back, each time by a batch.
    void ThereAndBack()
    {
        Fill();
        SwitchOver();
        TakeOver();
    }
    std::string ChangesSince(uint32_t from)
    {
        User user(*this);
        user.EndTransaction();
        std::string text;
        const uint32_t result = Wait(user.Session().DisplayBetween(text, from, DEP_VsUserConfigIDGet(0, 0)), 10000);
        user.End();
        return result ? "refused" : text;
    }
};

// The DBMS has done its share, and the component's thread is about to put the new file in place.
TEST_F(Refill, WaitsForASaveThatIsAlmostOver)
{
    User user(*this);
    ASSERT_EQ(Ask(user.Session().Save("kept.dat"), MINUTE_MS).result, 0u);
    ASSERT_EQ(Ask(user.Session().SetStartup("kept.dat"), MINUTE_MS).result, 0u);
    Fill();
    Pass(MINUTE_MS); // the next file bears another time
    PLT_HaRenewStandby();
    StepUntil([&] { return !HasStandby(); }); // its return is told in the next message, or soon
    other.Silence(true);
    PLT_LogReset(); // the log keeps its newest lines only, so an older line may go while this one comes
    auto saving = [](board::Session &session) -> board::Task<uint32_t> {
        board::Reply reply = co_await session.Save("kept.dat");
        co_return reply.result;
    }(user.Session());
    StepUntil([&] { return PLT_LogCount(PLT_SINK_DIAG, 0, "Start save thread") > 0; });
    other.Silence(false);
    ASSERT_TRUE(Run([&] { return saving.Done() && HasStandby(); }, MINUTE_MS));
    EXPECT_EQ(saving.Value(), 0u);
    EXPECT_TRUE(Alike());
}

// The standby has half of a copy that nobody will complete.
TEST_F(Refill, GoesOnWhenTheActiveBoardHasDiedInItAndIsBack)
{
    Commit("port port1 mtu 1700");
    other.Start(folder);
    StepUntil([&] { return Local()->stBackupCb.BatchState == CFG_BATCH_START; });
    Restart();
    EXPECT_TRUE(Run([&] { return HasStandby(); }, MINUTE_MS));
    Commit("port port1 mtu 1800");
    EXPECT_TRUE(Alike());
}

TEST_F(Refill, BringsTheRowsOfTemporaryTables)
{
    constexpr uint32_t ROWS = 130; // several chunks
    User user(*this);
    for (uint32_t id = 1; id <= ROWS; ++id)
        ASSERT_EQ(user.Edit("neighbour " + std::to_string(id) + " name n" + std::to_string(id)), 0u);
    ASSERT_EQ(user.Commit(), 0u);
    ThereAndBack();
    Commit("neighbour 1000 name new");
    std::set<uint32_t> indexes;
    board::ForEachRow(board::Running(), *board::ClassNamed("neighbour"),
                      [&](model::Row row) { indexes.insert(row.Index()); });
    EXPECT_EQ(indexes.size(), ROWS + 1);
}

// The DBMS waited for the next word of a component that was no longer there.
TEST_F(Refill, ASaveThatASwitchOverCutsOffKeepsNoLaterOneWaiting)
{
    Fill();
    User user(*this);
    auto saving = [](board::Session &session) -> board::Task<uint32_t> {
        board::Reply reply = co_await session.Save("kept.cfg");
        co_return reply.result;
    }(user.Session());
    StepUntil([] { return false; }, 1);
    SwitchOver();
    TakeOver();
    User later(*this);
    EXPECT_EQ(Ask(later.Session().Save("kept.cfg"), MINUTE_MS).result, 0u);
}

// Its answers would be promises that the other one knows nothing of.
TEST_F(Refill, ABoardThatHasSteppedDownTakesNoMoreUsers)
{
    Fill();
    PLT_HaSwitch();
    board::Session late(Agent());
    EXPECT_EQ(Wait(late.Open({})), CFG_ERR_SYSTEM_NOT_READY);
}

TEST_F(Refill, AnAgentGoesOnSynchronisingAfterASwitchOver)
{
    Synchronise();
    const uint32_t first = Commit("wide 1 text one");
    Commit("wide 1 text two");
    Commit("wide 2 text three");
    Commit("port port1 mtu 1700");
    const std::string changes = ChangesSince(first);
    EXPECT_THAT(changes, testing::AllOf(HasSubstr("two"), HasSubstr("three"), HasSubstr("1700")));
    ThereAndBack();
    EXPECT_EQ(ChangesSince(first), changes);
}

TEST_F(Refill, NoChangesAreToldAcrossOneThatCouldNotTravel)
{
    Synchronise();
    const uint32_t first = Commit("port port1 mtu 1600");
    Commit("huge 1 text one");
    const uint32_t later = Commit("port port1 mtu 1700");
    Commit("port port2 mtu 1800");
    EXPECT_THAT(ChangesSince(first), HasSubstr("huge"));
    ThereAndBack();
    EXPECT_EQ(ChangesSince(first), "refused");
    EXPECT_THAT(ChangesSince(later), HasSubstr("port port2 mtu 1800"));
    EXPECT_THAT(Running(), HasSubstr("huge 1 text one"));
}

class StubbornDatabase : public Refill, public testing::WithParamInterface<std::tuple<uint32_t *, uint32_t>>
{
};

// It is asked 21 times. After that the batch has failed, and the next one is tried.
TEST_P(StubbornDatabase, IsReplacedInTheEnd)
{
    const auto [refusals, count] = GetParam();
    Commit("port port1 mtu 1700");
    Fill();
    SwitchOver();
    other.Silence(true);
    PLT_HaRenewStandby();
    PLT_RunUntilIdle(5000); // the old component has dropped its own
    other.Silence(false);
    *refusals = count;
    ASSERT_TRUE(Run([&] { return !*refusals && Local()->stBackupCb.BatchState == CFG_BATCH_END; }, MINUTE_MS));
    EXPECT_EQ(PLT_LogCount(PLT_SINK_DIAG, 0, "close or drop db wrong"), count > 20 ? 1u : 0u);
    EXPECT_TRUE(Alike());
}

INSTANTIATE_TEST_SUITE_P(CloseOrDrop, StubbornDatabase,
                         testing::Combine(testing::Values(&closeRefusals, &dropRefusals), testing::Values(20, 21)),
                         [](const auto &info) { return std::to_string(info.index); });

} // namespace
