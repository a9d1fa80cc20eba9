// A management station has the board save its configuration.
#include <filesystem>
#include <unistd.h>

#include "board/language/configuration_file.h"
#include "file/operation/operation_result.h"
#include "file/operation/operation_run.h"
#include "platform/depository/session.h"
#include "platform/messaging/loop.h"
#include "query/action.h"
#include "query/display/operation_display.h"
#include "session/lock/startup_lock.h"
#include "tests/fixture/board.h"

using testing::HasSubstr;

namespace
{

// Has a management session save the configuration by writing a row of an operation table, and
// follows the operation to its end. SaveRow fills the row, Set sends it with a mask of the fields
// that are meant, and End lets the board run until the operation is finished and reads the state
// of the last result. A row that has served is destroyed before the same index is created again.
// The cancel test keeps the creating request open as a task while a second request stops the
// operation.
class OperationScenario : public BoardScenario
{
protected:
    static constexpr uint32_t MINUTE = 60000;

    template <class Rec> static board::Bytes BytesOf(const Rec &record)
    {
        return {reinterpret_cast<const uint8_t *>(&record), sizeof record};
    }
    template <class Rec> uint32_t Act(User &user, uint32_t classId, const Rec &record, uint32_t fields, uint32_t meant)
    {
        return Ask(user.Session().Act(classId, BytesOf(record), fields, meant), MINUTE).result;
    }
    // Masks with one bit for each field that is meant. 0x10B has four bits, and 0x10F adds 0x4 to
    // them.
    static constexpr uint32_t INDEX_TYPE_FILE_STATUS = 0x10B, FIVE_FIELDS = 0x10F;
    static CFG_QVCM_OPT_ENTRY SaveRow(User &user)
    {
        CFG_QVCM_OPT_ENTRY row{};
        row.Index = 1;
        row.Type = CFG_QVCM_RUN2STARTUP;
        row.Protocol = 1;
        row.RowStatus = CFG_QVCM_ROW_CREATE_AND_GO;
        row.uiChannelId = DEP_GetSessionCB(user.Id())->uiChannelID;
        strcpy(row.FileName, "station.cfg");
        return row;
    }
    uint32_t Set(User &user, const CFG_QVCM_OPT_ENTRY &row, uint32_t meant)
    {
        return Act(user, CFG_CLASS_QVCM_OPT, row, 21, meant);
    }
    // The result of a question that is asked while others go on.
    static board::Task<uint32_t> Result(board::Asker::Question &question)
    {
        const board::Reply reply = co_await question;
        co_return reply.result;
    }
    const CFG_QVCM_CB &Block() const { return *CFG_QVCM_GetQvcmCB(Local()->uiLrID, 0, Local()); }
    // The state in which the running operation ends.
    uint32_t End()
    {
        EXPECT_TRUE(Run([this] { return Block().usOptSubStatus == CFG_QVCM_STEP_FINISHED; }, 10 * MINUTE));
        // The newest result stands last. An empty list gives 0.
        const auto *result = reinterpret_cast<CFG_QVCM_RSLT_NODE *>(PLT_ListLast(&Block().stResultList));
        return result ? result->stRslt.stResult.uiState : 0;
    }
};

TEST_F(OperationScenario, AStationSavesTheConfiguration)
{
    User user(*this);
    EXPECT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    ASSERT_EQ(Set(user, SaveRow(user), INDEX_TYPE_FILE_STATUS), 0u);
    EXPECT_EQ(End(), CFG_QVCM_STATE_SUCCESS);
    std::string text;
    board::ReadTextFile("home/station.cfg", text);
    EXPECT_THAT(text, HasSubstr("mtu 9100"));
    CFG_STARTUP_LOCK *lock = nullptr;
    // The save must have given back its lock on the startup file.
    ASSERT_EQ(CFG_WhoLockStartupFile(Local()->uiLrID, 0, Local(), &lock), 0u);
    EXPECT_EQ(lock->usOperSsnID, CFG_SESSION_NONE);
    EXPECT_TRUE(Run([this] { return Block().uiSubTransId == CFG_QVCM_TRANS_NONE; }, MINUTE));
}

TEST_F(OperationScenario, AStationThatAsksForItGetsATrapAtTheEnd)
{
    constexpr uint32_t TRAP = 0x08150014, TRAP_FIELD = 0x80;
    User user(*this);
    // The log keeps its entries, so the value without a trap comes first: none is expected with 2,
    // then exactly one with 1.
    for (const uint32_t wanted : {2, 1}) {
        CFG_QVCM_OPT_ENTRY row = SaveRow(user);
        row.EndTrap = wanted;
        ASSERT_EQ(Set(user, row, INDEX_TYPE_FILE_STATUS | TRAP_FIELD), 0u);
        EXPECT_EQ(End(), CFG_QVCM_STATE_SUCCESS);
        EXPECT_EQ(PLT_LogCount(0, TRAP, nullptr), wanted == 1);
        row.RowStatus = CFG_QVCM_ROW_DESTROY;
        ASSERT_EQ(Set(user, row, INDEX_TYPE_FILE_STATUS), 0u);
    }
}

// It may do so at any time, also before the operation has taken its first step. What it reads then is true.
TEST_F(OperationScenario, AStationCancelsItsSave)
{
    User user(*this);
    uint32_t cancelled = 0;
    const std::string saved = Real("home/station.cfg");
    // Cancels after 0, 1, 2 and more steps of the loop. An end state of 20 is that of a cancelled
    // save; the first save that is done before its cancelling gives another one and ends the
    // rounds.
    for (uint32_t steps = 0, result = 20; result == 20; ++steps, ++cancelled) {
        CFG_QVCM_OPT_ENTRY row = SaveRow(user);
        auto request = user.Session().Act(CFG_CLASS_QVCM_OPT, BytesOf(row), 21, INDEX_TYPE_FILE_STATUS);
        // The task refers to request and does not own it, so request has to live until the Wait
        // below is over.
        auto created = Result(request);
        for (uint32_t step = 0; step < steps;) // a slow worker counts as one
            if (PLT_Step() || !messaging::process.busyWorkers)
                ++step;
            else
                usleep(100);
        row.RowStatus = CFG_QVCM_ROW_NOT_IN_SERVICE;
        EXPECT_EQ(Set(user, row, FIVE_FIELDS), 0u) << steps;
        EXPECT_EQ(Wait(std::move(created), MINUTE), 0u);
        result = End();
        // remove tells whether the file was there: a save that reports success must have left one,
        // a cancelled one must not.
        EXPECT_EQ(result, std::filesystem::remove(saved) ? CFG_QVCM_STATE_SUCCESS : 20u) << steps;
        row.RowStatus = CFG_QVCM_ROW_DESTROY;
        EXPECT_EQ(Set(user, row, INDEX_TYPE_FILE_STATUS), 0u);
    }
    EXPECT_GT(cancelled, 0u);
    // After so many cancelled saves an ordinary one must still work.
    EXPECT_EQ(Set(user, SaveRow(user), INDEX_TYPE_FILE_STATUS), 0u);
    EXPECT_EQ(End(), CFG_QVCM_STATE_SUCCESS);
}

} // namespace
