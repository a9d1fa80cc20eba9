// Small services of the frame: the save after a download, the lock for one user name, flow control,
// the daily check of the databases, and what it tells of deleted data and of limited connections.
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <tuple>
#include <vector>

#include "board/language/configuration_file.h"
#include "debug/alarm/active_alarm.h"
#include "debug/alarm/health_record.h"
#include "frame/entry/test_scene.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "ha/upgrade/script_lock.h"
#include "platform/database/registry.h"
#include "platform/log/alarm.h"
#include "restore/board_state.h"
#include "restore/delete_data.h"
#include "tests/fixture/board.h"
#include "tests/fixture/pair.h"
#include "tests/fixture/starts.h"

namespace
{

using testing::HasSubstr;
using testing::Not;

// The kind of the script's lock, and whether a temporary session holds it.
class Download : public BoardScenario, public testing::WithParamInterface<std::tuple<int, bool>>
{
};

// Runs once for each kind of lock, with and without a temporary session. No save is asked for by
// name, so the committed mtu outlives the restart only if the report of the download saved it.
TEST_P(Download, IsSavedAndLeavesNoLockOrSession)
{
    constexpr uint32_t DOWNLOADED = 0x0815618B, NOTHING = 0;
    {
        // Both users live in this block alone, so they are gone before the restart.
        User user(*this), script(*this);
        ASSERT_EQ(user.Edit("port port1 mtu 1234"), 0u);
        ASSERT_EQ(user.Commit(), 0u);
        const auto report = [&] {
            return Ask(script.Session().Act(DOWNLOADED, board::BytesOf(NOTHING), 1), 20000).result;
        };
        // Taken when both users are there and before the lock is, so that a temporary session left
        // behind by the lock would show as a difference.
        const uint16_t sessions = Local()->SysTempSsnCounter;
        const auto [type, temporary] = GetParam();
        const CFG_SCRIPT_LOCK_PARA lock{7, script.Id(), temporary, static_cast<uint8_t>(type), 0};
        ASSERT_EQ(Ask(script.Session().LockForScript(lock), 20000).result, 0u);
        ASSERT_EQ(report(), 0u);
        EXPECT_EQ(Local()->SysTempSsnCounter, sessions);
        // The first report has given the lock up, and the same report without a lock is refused.
        EXPECT_NE(report(), 0u) << "nobody holds the lock any more";
        // Another value than the committed one, and discarded again: if it got into the saved
        // file, the check after the restart would see 4321 in place of 1234.
        EXPECT_EQ(script.Edit("port port1 mtu 4321"), 0u) << "the script's own session lives on";
        EXPECT_EQ(script.Discard(), 0u);
        EXPECT_EQ(user.Lock(), 0u);
    }
    Restart();
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 1234"));
}
// Three kinds of lock times two give six cases, and both tests of this suite run with each of
// them.
INSTANTIATE_TEST_SUITE_P(, Download, testing::Combine(testing::Values(0, 1, 2), testing::Bool()));

TEST_P(Download, ThatCannotBeSavedSaysSoAndLeavesNoLockOrSession)
{
    constexpr uint32_t DOWNLOADED = 0x0815618B, NOTHING = 0;
    User user(*this), script(*this);
    const uint16_t sessions = Local()->SysTempSsnCounter;
    const auto [type, temporary] = GetParam();
    const CFG_SCRIPT_LOCK_PARA lock{7, script.Id(), temporary, static_cast<uint8_t>(type), 0};
    ASSERT_EQ(Ask(script.Session().LockForScript(lock), 20000).result, 0u);
    // Exactly one packing fails. The save in the last line packs again and must succeed, which
    // shows that the failed one left nothing in its way.
    PLT_FailNext(PLT_FAIL_ZIP, 1);
    EXPECT_NE(Ask(script.Session().Act(DOWNLOADED, board::BytesOf(NOTHING), 1), 20000).result, 0u);
    EXPECT_EQ(Local()->SysTempSsnCounter, sessions);
    EXPECT_EQ(user.Lock(), 0u);
    EXPECT_EQ(Ask(user.Session().Save("again.cfg"), 20000).result, 0u);
}

class UserNameLock : public BoardPair
{
protected:
    // In a session of its own.
    uint32_t SetAs(const std::string &name, const std::string &line, bool oneStage = false)
    {
        User user(*this, Host().Line(), oneStage, {.user = name});
        uint32_t result = user.Edit(line);
        // An edit in a one-stage session takes effect by itself, so a commit follows only in the
        // other kind. The first failure is the result, and the session is ended either way.
        if (!result && !oneStage)
            result = user.Commit();
        user.End();
        return result;
    }
};

TEST_F(UserNameLock, KeepsOthersOutOverARestartUntilItIsLifted)
{
    ASSERT_EQ(SetAs("bob", "userlock 0 locked 1 user bob"), 0u);
    // The exact code is kept, so that the refusal after the restart can be compared with it; a
    // failure for some other reason would not pass there.
    const uint32_t refusal = SetAs("anna", "port port1 mtu 1111");
    EXPECT_NE(refusal, 0u);
    EXPECT_NE(SetAs("anna", "port port1 mtu 1111", true), 0u);
    EXPECT_THAT(Running(), Not(HasSubstr("mtu 1111")));
    EXPECT_EQ(SetAs("bob", "port port1 mtu 2222"), 0u);
    {
        User bob(*this, false, {.user = "bob"});
        // The lock is part of the saved configuration, and this is how it comes through the
        // restart. Bob saves, who is not kept out.
        ASSERT_EQ(Ask(bob.Session().Save("locked.dat"), 10000).result, 0u);
        ASSERT_EQ(Ask(bob.Session().SetStartup("locked.dat"), 10000).result, 0u);
    }
    Restart();
    EXPECT_EQ(SetAs("anna", "port port1 mtu 1111"), refusal);
    {
        constexpr uint32_t STATE = 0x08152144;
        constexpr size_t USER_NAME = 8;
        // The lock keeps anna from changing things, not from reading: she can ask who holds it.
        User anna(*this, false, {.user = "anna"});
        std::vector<std::string> records;
        ASSERT_EQ(Wait(anna.Session().Query(records, STATE, {board::Session::Equals(1, 0)})), 0u);
        ASSERT_EQ(records.size(), 1u);
        // The record is raw bytes with the name from byte 8 on; c_str() ends the comparison at the
        // first zero byte, whatever fills the rest of the field.
        EXPECT_STREQ(records[0].substr(USER_NAME).c_str(), "bob");
    }
    ASSERT_EQ(SetAs("bob", "userlock 0 locked 0"), 0u);
    EXPECT_EQ(SetAs("anna", "port port1 mtu 1111"), 0u);
    ASSERT_EQ(SetAs("bob", "userlock 0 locked 1 user bob"), 0u);
    // The second way to lift the lock: the first cleared its switch, this one removes the whole
    // record.
    ASSERT_EQ(SetAs("bob", "undo userlock 0"), 0u);
    // A new value, since 1111 is already running and would change nothing.
    EXPECT_EQ(SetAs("anna", "port port1 mtu 1112"), 0u);
}

TEST_F(UserNameLock, HoldsAgainstARollbackAndOverATakeOver)
{
    const auto rollBackAs = [&](const std::string &name) {
        User user(*this, Host().Line(), false, {.user = name});
        const uint32_t result = Ask(user.Session().Rollback({.commits = 1}), 60000).result;
        user.End();
        return result;
    };
    ASSERT_EQ(SetAs("bob", "userlock 0 locked 1 user bob"), 0u);
    const uint32_t refusal = SetAs("anna", "port port1 mtu 1111");
    Fill();
    for (const char *when : {"before", "after"}) {
        SCOPED_TRACE(when);
        // Bob's commit has to be the latest one when the rollbacks begin. Anna is refused both
        // times, so it still is when bob goes back by one commit, and 2222 disappears.
        ASSERT_EQ(SetAs("bob", "port port1 mtu 2222"), 0u);
        EXPECT_EQ(SetAs("anna", "port port1 mtu 1111"), refusal);
        EXPECT_EQ(rollBackAs("anna"), refusal);
        EXPECT_THAT(Running(), HasSubstr("mtu 2222"));
        EXPECT_EQ(rollBackAs("bob"), 0u);
        EXPECT_THAT(Running(), Not(HasSubstr("mtu 2222")));
        // The switch comes at the end of a round, so that the next round asks the same of the
        // board that took over and has the lock from the standby's data.
        if (HasStandby()) {
            SwitchOver();
            TakeOver();
        }
    }
}

TEST_F(BoardPair, AStandbyThatTakesOneMessageAtATimeGetsEverything)
{
    const auto waits = [] { return PLT_LogCount(0, 0, "create a flowctrl task"); };
    User user(*this);
    // Three bundles of 200 make a commit and a file that do not pass to the standby in one
    // message.
    for (const char *bundle : {"a", "b", "c"})
        ASSERT_EQ(user.Edit(std::string("bundle ") + bundle + " count 200"), 0u);
    Fill();
    // Set after the filling, so that it slows down just the commit and the save.
    PLT_FlowLimit(Local()->PeerCid, 1);
    ASSERT_EQ(user.Commit(), 0u);
    ASSERT_EQ(Ask(user.Session().Save("big.cfg"), 20000).result, 0u);
    EXPECT_TRUE(Alike());
    // Proves that the limit was really met; without a wait, the comparison above would say nothing
    // about flow control.
    EXPECT_GT(waits(), 0u);
    EXPECT_EQ(PLT_LogCount(0, 0, "couldn't send flowctrl"), 0u);

    // One that dies while something waits for it holds nobody up.
    ASSERT_EQ(user.Edit("bundle d count 200"), 0u);
    PLT_FlowLimit(Local()->PeerCid, 0);
    // The lambda captures nothing and takes the user as a parameter. A coroutine keeps its
    // parameters in its own frame, whereas captures would live in the lambda object, which is gone
    // at the end of this statement.
    board::Task<uint32_t> commit = [](User &user) -> board::Task<uint32_t> {
        const board::Reply reply = co_await user.Session().Commit();
        co_return reply.result;
    }(user);
    // With no time to pass, this handles what is ready and shows that the commit is held up by the
    // standby. Its death must then let the commit finish.
    EXPECT_FALSE(Run([&] { return commit.Done(); }, 0));
    KillStandby();
    EXPECT_EQ(Wait(std::move(commit), 20000), 0u);
    EXPECT_THAT(Running(), HasSubstr("port d-200"));
}

TEST_F(BoardPair, TheDailyCheckFindsARecordThatWasDamagedInMemory)
{
    constexpr uint32_t PORT = 0x07F01F01;
    uint8_t *name = nullptr;
    database::WithDatabase(board::Running().db, [&](database::Store &, database::Database &db) -> uint32_t {
        const database::Table &ports = *db.FindTable(CMF_GetTabIdByClassId(PORT));
        // The first row in the order of the keys; the bytes of its name are looked up in the
        // stored record itself, so that the damage below goes past the store, without a
        // transaction.
        const database::Row &first = *database::Tree<database::Row>::Cursor(ports.rows.byKey).Get();
        name = static_cast<uint8_t *>(memmem(first.Data(), first.Get().size(), "port0", 5));
        return 0;
    });
    ASSERT_TRUE(name);
    // The same bit is turned twice: 'p' (0x70) becomes 'q' (0x71) and then 'p' again. The alarm
    // has to be there after the first daily check and gone after the second, so its count equals
    // the truth value.
    for (const bool damaged : {true, false}) {
        *name ^= 1;
        PassDays(1);
        EXPECT_EQ(PLT_AlarmCount(CFG_ALARM_DBMS_ERROR, nullptr), damaged);
    }
}

class FrameState : public Starting<BoardScenario>
{
protected:
    // Opens a session for each query and ends it, so that nothing of one look is left when the
    // next one comes.
    std::vector<std::string> Records(uint32_t classId)
    {
        User user(*this);
        std::vector<std::string> records;
        EXPECT_EQ(Wait(user.Session().Query(records, classId, {})), 0u);
        user.End();
        return records;
    }
};

TEST_F(FrameState, NamesTheBoardWhoseDataWereDeleted)
{
    constexpr uint32_t DBMS_STATE = 0x0815212C;
    EXPECT_THAT(Records(DBMS_STATE), testing::IsEmpty());
    const CFG_DELETE_DATA_REQ request{1, CFG_DELDATA_DELETE, CFG_BOARD_MASTER, CFG_DELDATA_ALARM};
    ASSERT_EQ(Act(CFG_ACTION_DELETE_CONFIG_DATA, request, 4), 0u);
    const std::vector<std::string> records = Records(DBMS_STATE);
    // Eleven words make 44 bytes, which the size check confirms before they are copied. The copy
    // puts the bytes of the string into properly aligned words.
    uint32_t words[11];
    ASSERT_EQ(records.size(), 1u);
    ASSERT_EQ(records[0].size(), sizeof(words));
    std::memcpy(words, records[0].data(), sizeof(words));
    EXPECT_EQ(words[0], 1u);
    EXPECT_EQ(words[10], CFG_DELDATA_DELETE);
}

TEST_F(FrameState, TheSceneOfLimitedConnectionsLeavesAHealthRecordForEach)
{
    constexpr uint32_t TEST_SCENE = 0x08156208, HEALTH = 12, LIMITED_CONNECTIONS = 8;
    const uint32_t scene[2] = {HEALTH, LIMITED_CONNECTIONS};
    User user(*this);
    // The list is empty beforehand, so the six records counted at the end come from the scene.
    ASSERT_THAT(Records(CFG_CLASS_PADS_HEALTH), testing::IsEmpty());
    ASSERT_EQ(Ask(user.Session().Act(TEST_SCENE, board::BytesOf(scene), 2)).result, 0u);
    EXPECT_EQ(Records(CFG_CLASS_PADS_HEALTH).size(), 6u);
}

TEST_F(FrameState, ASceneUnpacksModelPackagesAndRemovesThem)
{
    constexpr uint32_t TEST_SCENE = 0x08156208, PACKAGES = 36, UNPACK = 0, REMOVE = 1;
    const std::string unpacked = "/usr/local/omu/model-packages/first/a.txt";
    const auto set = [&](uint32_t value, const char *archive) {
        // The layout is that of the action's record: two numbers and a text of fixed length, three
        // fields in all. A name must stay below 64 characters to leave room for its closing zero.
        struct {
            uint32_t type, value;
            char text[64];
        } scene{PACKAGES, value, {}};
        strcpy(scene.text, archive);
        return Act(TEST_SCENE, scene, 3);
    };
    Put("home/source/first/a.txt", "a");
    ASSERT_EQ(KEL_VFS_Zip(Real("home/source").c_str(), Real("home/good.zip").c_str()), 0u);
    Put("home/bad.zip", "no archive");
    // The second archive is no archive at all. It is answered with 0 as well, and what the first
    // one unpacked stays in place.
    for (const char *archive : {"good.zip", "bad.zip"}) {
        EXPECT_EQ(set(UNPACK, archive), 0u);
        EXPECT_EQ(Content(unpacked), "a") << archive;
    }
    EXPECT_EQ(set(REMOVE, ""), 0u);
    EXPECT_FALSE(Exists(unpacked));
}

// A tester who has no application at hand lets the component answer in the place of one.
TEST_F(FrameState, AnswersReferenceActionsAndPreCommitsOfATest)
{
    constexpr uint32_t REFERENCE_TEST = 0x09376008;
    constexpr uint8_t PRE_COMMIT = 19;
    constexpr uint16_t TREE = 45;
    const auto request = [&](uint8_t type) {
        DMS_MSG *made = nullptr;
        CMF_CreateInitMsg(type, Agent().Id(), &made);
        // The field is in network order: number 1 is stored as 0x01000000 on a little-endian
        // machine.
        made->uiTransNoBe = __builtin_bswap32(Agent().NextTransNo());
        return board::Message(made);
    };
    const MoTree tree(PLT_MOTreeCreate(nullptr));
    CMF_MONODE *record =
        PLT_MOTreeAddContainer(tree.get(), PLT_MOTreeAddContainer(tree.get(), nullptr, PLT_MO_RECORDS), 3);
    // In a record, node 5 carries the class and node 6 holds the fields; the text goes in as field
    // 1.
    PLT_MOTreeAddInt(tree.get(), record, 5, REFERENCE_TEST);
    PLT_MOTreeAddBytes(tree.get(), PLT_MOTreeAddContainer(tree.get(), record, 6), 1, "echo", 4);
    // The tree tells its written length first, and the buffer is made to fit.
    std::vector<uint8_t> bytes(CMF_MOTree_GetWriteLen(tree.get()));
    CMF_MOTree_WriteEx(tree.get(), nullptr, bytes.data(), bytes.size());
    board::Message action = request(CFG_APPCFGI_REF_ACTION);
    CMF_AddBlock(action.get(), TREE, bytes.size(), bytes.data());
    const board::Reply echo = Ask(Agent().Ask(std::move(action)));
    ASSERT_TRUE(echo.message);
    // Searched for in the whole message, since it matters that the text comes back and not where
    // it stands.
    EXPECT_TRUE(memmem(echo.message.get(), DMS_MsgLenGet(echo.message.get()), "echo", 4));

    board::Message change = request(PRE_COMMIT);
    const uint32_t value = 1;
    CMF_AddAtom(change.get(), CFG_ATOM_SET, 0x1234, sizeof(value), &value, 1);
    const board::Reply agreed = Ask(Agent().Ask(std::move(change)));
    ASSERT_TRUE(agreed.message);
    EXPECT_EQ(CMF_GetInfoCodeNum(agreed.message.get()), 1u);
}

class MarkedStart : public Starting<BoardScenario>
{
    std::string MoreModel() const override { return "row specvalue 1=0x08090009 2=1"; } // warm reboots
};

TEST_F(MarkedStart, LeavesItsStateInTheBlackBoxAndANoteForAWarmReboot)
{
    EXPECT_EQ(Content("/opt/qebsys/var/tmp/config_info.ini"), "isNewConfigSave:true\r\n");
    // The box must be free of this text before the switch file is put there, so that its
    // appearance after the restart can be traced to that file.
    EXPECT_THAT(Content("var/log/SystemBoxR1L1.log"), Not(HasSubstr("DB OPERATION")));
    Put("var/log/cfglogswitch.gz", "CMF_SYSTEMBOX\n");
    Restart();
    EXPECT_THAT(Content("var/log/SystemBoxR1L1.log"), HasSubstr("DB OPERATION"));
    EXPECT_TRUE(Exists("var/log/cmf_debug.log"));
}

} // namespace
