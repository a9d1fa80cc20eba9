// Commits that change the data model, on one board and on two.
#include <filesystem>
#include <fstream>
#include <optional>

#include "board/language/configuration_file.h"
#include "board/partner/upgrade_service.h"
#include "debug/alarm/active_alarm.h"
#include "ha/smoothing/smoothing_action.h"
#include "ha/verification/verification.h"
#include "platform/message/byte_order.h"
#include "platform/model/class_block.h"
#include "platform/model/table.h"
#include "session/session.h"
#include "tests/fixture/model.h"
#include "tests/fixture/pair.h"
#include "tests/fixture/starts.h"

namespace
{

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

// Checks that a committed modelpatch line replaces the data model in force, and that undo,
// rollback, refusal, restart, switch-over and take-over leave the right model behind. The fixtures
// write changed copies of the sample product, make a model of them and put it beside the board's
// own master file, which has to happen before a session can name the patch. ModelIs then compares
// the model in force with such a file. On a pair it looks at the board in this process, so the
// tests switch over or take over to see what the other board hands on.
constexpr uint32_t MINUTE_MS = 60000, PORT = 0x07F01F01;

// A record of each of the model's tables changes, comes or goes, and both ports' default records change.
const ModelChanges FIRST = {
    {"2 mtu u32", "2 mtu u32 default=1400"},
    {"rel port portaddr.1 refuse", "class 0x07F05F14 trunk complex script=2\n1 name str:31 key name\n2 count u32\n"},
    {"row port 1=port0", "row port 1=port0 2=1400"},
    {"row port 1=port1", "row port 1=port1 2=9000 4=100000"},
};
// Has no trunk class and another default than FIRST, so a test can tell the two patches apart:
// 1300 against 1400.
const ModelChanges SECOND = {{"2 mtu u32", "2 mtu u32 default=1300"}};

template <class Scenario> class Patched : public Starting<Scenario>
{
protected:
    // BeforeStart already builds a patch from models[0], so the models are chosen at construction.
    Patched() { this->models = board::ScriptedProduct(); }
    void BeforeStart() override { Install("p1", FIRST); }

    // The sample product with other lines, as the file of that patch.
    virtual void Install(const std::string &name, const ModelChanges &changes)
    {
        const std::string work = this->folder + "/patch", changed = work + "/sample.model";
        // A second Install finds the folder there already, which create_directory accepts.
        fs::create_directory(work);
        // The stream is a temporary that closes at the end of this statement, so the text is
        // written out before the model is made from it.
        std::ofstream(changed) << ChangedModel(this->models[0], changes);
        const std::string component = fs::path(this->models[0]).parent_path() / "component.model";
        const char *files[] = {component.c_str(), changed.c_str(), this->models[1].c_str()};
        // A failed assertion here ends Install, but not the test that called it.
        ASSERT_EQ(PLT_DmMakeModel(files, std::size(files), work.c_str()), 0u);
        // The rename replaces a file of the same name, so a test can install p1 again with other
        // contents.
        fs::rename(work + "/master", Scenario::Real("data/master." + name));
    }

    // Field 2, the mtu, has index 1. The value comes from the class in force: 1400 with FIRST,
    // 1300 with SECOND.
    static uint32_t UsualMtu() { return MIM_LIB_SearchClassInfoByCid(PORT)->pstField[1].uiDefault; }
    // Whether the model in force is that of the file, record by record.
    static bool ModelIs(const std::string &file)
    {
        // Receives the atoms in which the file differs from the model in force; none means that
        // the two are equal. The count has to be read before the atoms are cleaned away. If the
        // comparison itself fails, the EXPECT reports it, whatever is returned.
        MIM_MASTER_ATOM rest{};
        EXPECT_EQ(PLT_ModelPatch(("data/" + file).c_str(), &rest), 0u);
        const bool same = rest.uiCount == 0;
        MIM_MasterAtom_Clean(&rest);
        return same;
    }
};

using ModelPatch = Patched<BoardScenario>;

TEST_F(ModelPatch, ComesAndGoesWithItsCommit)
{
    User user(*this);
    // This address refers to port1, which the last line of the test needs.
    ASSERT_EQ(user.Edit("portaddr port1 192.0.2.1 mask 24"), 0u);
    ASSERT_EQ(user.Edit("modelpatch p1"), 0u);
    EXPECT_EQ(user.Validate(), 0u);
    // Validation accepts the patch without putting it in force: its class is still unknown.
    EXPECT_EQ(board::ClassNamed("trunk"), nullptr);
    ASSERT_EQ(user.Commit(), 0u);
    EXPECT_TRUE(ModelIs("master.p1"));
    // The trunk class comes with p1. A count of 2 makes a port t-2 appear in the running
    // configuration.
    EXPECT_EQ(user.Edit("trunk t count 2"), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("port t-2"));

    Install("p2", SECOND);
    // p2 takes the place of p1 and is not added to it: the default becomes 1300 and trunk goes.
    Configure({"modelpatch p2"});
    EXPECT_EQ(UsualMtu(), 1300u);
    EXPECT_EQ(board::ClassNamed("trunk"), nullptr);
    EXPECT_EQ(Ask(user.Session().Rollback({.commits = 1}), MINUTE_MS).result, 0u);
    EXPECT_TRUE(ModelIs("master.p1"));

    Configure({"undo modelpatch p1"});
    EXPECT_TRUE(ModelIs("master"));
    // The model of p1 lacks the relation between portaddr and port. After the undo it is in force
    // again, so a port that has an address cannot go.
    EXPECT_EQ(user.Edit("undo port port1"), PLT_ERR_STILL_REFERRED_TO);
}

TEST_F(ModelPatch, OneThatIsGivenUpLeavesNothingForTheNextCommit)
{
    User user(*this);
    // Four ways for a patch to end without lasting: discarded, undone in the same session, refused
    // together with its commit, and tried out but not confirmed.
    const std::function<void()> ends[] = {
        [&] { EXPECT_EQ(user.Discard(), 0u); },
        [&] { EXPECT_EQ(user.Edit("undo modelpatch p1"), 0u); },
        [&] {
            EXPECT_EQ(user.Edit("port refused speed 500000"), 0u);
            EXPECT_NE(user.Commit(), 0u);
            EXPECT_EQ(user.Discard(), 0u);
        },
        [&] {
            EXPECT_EQ(user.Commit({.kind = 3, .trialSeconds = 60}), 0u);
            EXPECT_TRUE(ModelIs("master.p1"));
            // 120 seconds go by, more than the trial of 60, so the model has to go back unasked.
            PLT_Advance(2 * MINUTE_MS);
        },
    };
    uint32_t round = 0;
    for (const auto &end : ends) {
        ASSERT_EQ(user.Edit("modelpatch p1"), 0u);
        end();
        // A new port in each round, p1 to p4, gives the commit a change of its own. A patch left
        // over from the round would take effect with it.
        EXPECT_EQ(user.Edit("port p" + std::to_string(++round)), 0u);
        EXPECT_EQ(user.Commit(), 0u);
        EXPECT_TRUE(ModelIs("master")) << round;
    }
}

TEST_F(ModelPatch, OneThatAnotherHasOvertakenChangesNothing)
{
    Install("p2", SECOND);
    User slow(*this, Host().Line());
    // This edit comes before the commit of p2, its own commit after it. That commit succeeds and
    // its line is kept, but the model stays that of p2.
    ASSERT_EQ(slow.Edit("modelpatch p1"), 0u);
    Configure({"modelpatch p2"});
    ASSERT_EQ(slow.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("modelpatch p1"));
    EXPECT_TRUE(ModelIs("master.p2"));
}

TEST_F(ModelPatch, APowerCutEndsItsTrial)
{
    User user(*this);
    ASSERT_EQ(user.Edit("modelpatch p1"), 0u);
    ASSERT_EQ(user.Commit({.kind = 3, .trialSeconds = 600}), 0u);
    // The restart comes long before the 600 seconds are over, and the commit has not been
    // confirmed.
    Restart();
    EXPECT_TRUE(ModelIs("master"));
}

TEST_F(ModelPatch, OneThatDoesNotFitTheStoredRecordsIsRefused)
{
    Install("wider", {{"3 descr", "3 descr str:90"}});
    // Unlike trunk in FIRST, this new class is not marked complex.
    Install("more", {{"class 0x07F01F04", "class 0x07F01F05 extra\n1 id u32 key\nclass 0x07F01F04 probe develop"}});
    Install("newer", {{"version", "version 2 \"SAMPLE V2R1\""}});
    User user(*this);
    // The name missing was not installed, and the last one contains a path. Refusal comes at the
    // edit, so nothing is staged and the commit below succeeds without a patch.
    for (const std::string name : {"wider", "more", "newer", "missing", "p1/../master.p1"})
        EXPECT_NE(user.Edit("modelpatch " + name), 0u) << name;
    EXPECT_EQ(user.Commit(), 0u);
    EXPECT_THAT(Running(), Not(HasSubstr("modelpatch")));
    EXPECT_TRUE(ModelIs("master"));
}

TEST_F(ModelPatch, IsAppliedAnewAtEachStart)
{
    constexpr char REFRESHED[] = "Refresh master cache for dimcfgwhitelist in mimpatch.";
    const std::function<void()> cuts[] = {
        [&] { SwitchOff(); }, // the commit is in its point
        [&] {
            Configure({"port saved"}, "kept.cfg");
            LeaveOnlyText();
        },
        [&] {
            Configure({"port packed"}, "kept.dat");
            SwitchOff();
        },
    };
    Configure({"modelpatch p1"});
    // Taken while p1 is in force. The count has to be the same after each start, so atoms that
    // were added twice would show.
    const uint32_t atoms = MIM_GetGlobalMasterAtom()->uiCount;
    for (const auto &cut : cuts) {
        cut();
        Start();
        EXPECT_TRUE(ModelIs("master.p1"));
        EXPECT_EQ(MIM_GetGlobalMasterAtom()->uiCount, atoms);
    }
    EXPECT_EQ(PLT_LogCount(0, 0, REFRESHED), 1u) << "the text's line is committed at once";

    // A board that has lost the file starts all the same.
    fs::remove(Real("data/master.p1"));
    // The rest of the configuration survives the loss of the file, and the line that names the
    // patch can still be undone.
    Restart();
    EXPECT_TRUE(ModelIs("master"));
    EXPECT_THAT(Running(), HasSubstr("port packed"));
    Configure({"undo modelpatch p1"});
}

class PatchedPair : public Patched<BoardPair>
{
protected:
    // The byte order is set outside the fixture's own data, and a failed assertion may end a test
    // before it is put back there.
    ~PatchedPair() override { PLT_SetByteOrder(2, 1); }
    // Patches are installed on both boards.
    void Install(const std::string &name, const ModelChanges &changes) override
    {
        Patched::Install(name, changes);
        const std::string file = Real("data/master." + name);
        // The front of the path is exchanged: what follows this board's folder, such as
        // /data/master.p1, is put behind the other board's. This relies on Real giving a path that
        // begins with folder.
        const fs::path copy = other.Folder() + file.substr(folder.size());
        // BeforeStart installs p1 at a time when the other board may not have its folders yet.
        fs::create_directories(copy.parent_path());
        fs::copy_file(file, copy, fs::copy_options::overwrite_existing);
    }
    // The operator's comparison of the boards: how often it had to heal the model.
    uint32_t Verify(uint32_t expected = 0)
    {
        constexpr char HEALED[] = "[MSVERIFY]backup master";
        // Earlier entries stay in the log, so the healings are counted as a difference.
        const uint32_t before = PLT_LogCount(PLT_SINK_DIAG, 0, HEALED);
        EXPECT_EQ(Act(CFG_ACTION_CONFIG_CHECK, CFG_APPDATA_ACTION_REC{.uiPolicy = 2}, 3), expected);
        return PLT_LogCount(PLT_SINK_DIAG, 0, HEALED) - before;
    }
    bool IsAlarmed() const { return CFG_IsActAlarmExist(CFG_ALARM_CONFIG_NOT_SYNC, Local()); }
};

TEST_F(PatchedPair, ItsCommitPatchesTheStandbyWhichHandsItOnAfterASwitchOver)
{
    Fill();
    {
        // The refused commit must leave the boards alike. Its session ends with this block, before
        // Configure commits the patch alone.
        User user(*this);
        ASSERT_EQ(user.Edit("modelpatch p1"), 0u);
        ASSERT_EQ(user.Edit("port refused speed 500000"), 0u);
        EXPECT_NE(user.Commit(), 0u);
        EXPECT_EQ(user.End(), 0u);
    }
    EXPECT_TRUE(Alike());
    Configure({"modelpatch p1"});
    EXPECT_TRUE(Alike());
    EXPECT_EQ(Verify(), 0u);

    SwitchOver(); // this board begins with its own model again, and is filled
    EXPECT_TRUE(ModelIs("master.p1"));
    EXPECT_TRUE(Alike());
    // The other board is active now. This standby can show port t-2 because it has the trunk class
    // from its filling.
    AskOther("trunk t count 2\ncommit");
    EXPECT_THAT(Running(), HasSubstr("port t-2"));
    // As standby, this board follows when the patch goes and when it comes back, and then takes
    // over with it.
    AskOther("undo modelpatch p1\ncommit");
    EXPECT_TRUE(ModelIs("master"));
    AskOther("modelpatch p1\ncommit");
    TakeOver();
    EXPECT_TRUE(ModelIs("master.p1"));
    Restart();
    EXPECT_TRUE(ModelIs("master.p1"));
}

TEST_F(PatchedPair, AStandbyThatSleptThroughItIsFilledAnew)
{
    Fill();
    User user(*this);
    ASSERT_EQ(user.Edit("modelpatch p1"), 0u);
    other.Silence(true);
    // The commit has to wait beside a silent board, so it runs as a task while the test lets time
    // pass. The lambda object is gone after this statement but the coroutine goes on, so it
    // captures nothing and takes the user as a parameter, which its frame keeps.
    board::Task<uint32_t> commit = [](User &by) -> board::Task<uint32_t> {
        const board::Reply reply = co_await by.Session().Commit();
        co_return reply.result;
    }(user);
    EXPECT_TRUE(PassBesideSilence(20 * MINUTE_MS, [&] { return commit.Done(); }));
    other.Silence(false);
    Pass(2 * MINUTE_MS);
    ASSERT_TRUE(Run([&] { return HasStandby(); }, 10 * MINUTE_MS));
    EXPECT_TRUE(ModelIs("master.p1"));
    EXPECT_EQ(Verify(), 0u);
}

TEST_F(PatchedPair, ATakeOverCompletesOneThatWasTakingEffect)
{
    Fill();
    SwitchOver();
    AskOther("modelpatch p1\nfabric 1 delay 30");
    // Type does not wait for the answer, so the test can act while the commit is under way.
    other.Type("commit");
    const auto isUnderWay = [] {
        for (const CFG_SESSION_CB &session : Sessions())
            if (DEP_SessionIsPatchMim(session.usSsnId))
                return true;
        return false;
    };
    // Looks up to 24000 times, 5 ms apart, which is about two minutes of real time, and asks for
    // no time on the board's clock.
    for (int i = 0; i < 24000 && !Run(isUnderWay, 0); ++i)
        usleep(5000);
    ASSERT_TRUE(isUnderWay());
    // The session is already marked as patching but the model is still the old one. The take-over
    // falls between the two.
    EXPECT_TRUE(ModelIs("master"));
    TakeOver();
    EXPECT_TRUE(Run([] { return Running().find("modelpatch p1") != std::string::npos; }, 2 * MINUTE_MS));
    EXPECT_TRUE(ModelIs("master.p1"));
}

TEST_F(PatchedPair, OneOfManyMessagesArrivesWithItsCommitAndWithTheBatch)
{
    std::string classes;
    // 300 classes of seven fields make 2100 field lines. The ids end at 0x07F0512B, below the
    // 0x07F05F14 of trunk.
    for (uint32_t i = 0; i < 300; ++i) {
        classes += "class " + std::to_string(0x07F05000 + i) + " new" + std::to_string(i) + " complex\n";
        for (const std::string fid : {"1", "2", "3", "4", "5", "6", "7"})
            classes += fid + " field" + fid + " u32\n";
    }
    Install("p2", {{"# The customer's", classes + "#"}});
    Fill();
    Configure({"modelpatch p2"});
    EXPECT_EQ(Verify(), 0u);
    Configure({"undo modelpatch p2", "modelpatch p1"});
    EXPECT_EQ(Verify(), 0u);
    Configure({"modelpatch p2"});
    // After the switch-over this board begins with its own model, so this time the patch has to
    // come with the batch.
    SwitchOver();
    EXPECT_TRUE(ModelIs("master.p2"));
}

TEST_F(PatchedPair, AnUpgradedBoardTakesNoPatchOfTheOlderSoftware)
{
    // The patch is in force here and its file lies on both boards, so the plain model at the end
    // is not for lack of either.
    Configure({"modelpatch p1"}, "kept.dat");
    Fill();
    ASSERT_EQ(Ask(board::OrderUpgrade(Agent(), board::UpgradeOrder::START), 10 * MINUTE_MS).result, 0u);
    AskOther("upgrade confirm");
    EXPECT_TRUE(ModelIs("master")) << "this board was filled by the upgraded one";
}

// Such a commit has no records for the standby, and ends before its changes would be sent.
TEST_F(PatchedPair, OneWithoutAChangeOfTheConfigurationReachesTheStandbyByHealing)
{
    Configure({"modelpatch p1"});
    Fill();
    EXPECT_EQ(Verify(), 0u);
    // The same name with other contents: the configuration has the line already, yet the default
    // here goes from 1400 to 1300. The standby keeps the earlier model until the comparison heals
    // it, once.
    Install("p1", SECOND);
    Configure({"modelpatch p1"});
    EXPECT_EQ(UsualMtu(), 1300u);
    EXPECT_FALSE(Alike());
    EXPECT_EQ(Verify(), 1u);
    EXPECT_TRUE(Alike());
    EXPECT_EQ(Verify(), 0u);
    EXPECT_FALSE(IsAlarmed());
    SwitchOver();
    EXPECT_TRUE(ModelIs("master.p1"));
}

// A standby takes another model of the active board as it joins. Relations alone don't tell the two apart.
TEST_F(PatchedPair, BoardsThatWereGivenDifferentModelsRaiseTheAlarm)
{
    Fill();
    KillStandby();
    Install("p1", {{"rel port portaddr.1 refuse", ""}});
    const std::string master = other.Folder() + Real("data/master").substr(folder.size());
    // The standby's own master is overwritten while it is down, so it comes up with a model that
    // lacks the relation.
    fs::copy_file(master + ".p1", master, fs::copy_options::overwrite_existing);
    Fill();
    EXPECT_EQ(Verify(CFG_MSVERIFY_MASTER_TABLE), 0u) << "there are no atoms to heal it with";
    EXPECT_TRUE(IsAlarmed());
}

// Both boards have one byte order really, so the standby keeps the records as one of the other order
// would, and gives them back unchanged when it fills this board.
TEST_F(PatchedPair, AStandbyOfTheOtherByteOrderGetsDefaultRecordsInItsOwn)
{
    // Gathers the default records of a class by row number. The slices of a row are appended in
    // the order in which they are found.
    const auto defaults = [](uint32_t cid) {
        std::map<uint32_t, std::vector<uint8_t>> rows;
        model::ForEach({model::NONE, g_uiMasterDBId, model::TABLE_DEFAULT}, model::Where().Is(0, cid), [&](auto bytes) {
            const auto slice = model::Load<model::DefaultRecord>(bytes.data());
            std::ranges::copy(slice.bytes, std::back_inserter(rows[uint32_t{slice.number}]));
            return 0u;
        });
        return rows;
    };
    PLT_SetByteOrder(2, 0);
    Fill();
    Configure({"modelpatch p1"});
    std::map<uint32_t, std::vector<uint8_t>> expected;
    // Number and row are copies, so the row can be turned round in place. A row number 1 would be
    // expected as 0x01000000.
    for (auto [number, row] : defaults(PORT)) {
        for (size_t at : {0, 36, 121, 125}) // the fields that are set, mtu, speed, the index
            std::reverse(&row[at], &row[at + 4]);
        expected[__builtin_bswap32(number)] = row;
    }
    ASSERT_EQ(expected.size(), 2u);
    PLT_SetByteOrder(2, 1);
    SwitchOver();
    // The class id was turned round in these records too, so they are looked up under the swapped
    // id.
    EXPECT_EQ(defaults(__builtin_bswap32(PORT)), expected);
    EXPECT_EQ(UsualMtu(), 1400u);
}

} // namespace
