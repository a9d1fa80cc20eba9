// What the frame does for all requests: repetitions, floods, limits, several ECMs, locks of the
// whole system, time ranges, and the product's switches.
#include <filesystem>
#include <fstream>

#include "board/partner/partners.h"
#include "checkpoint/control_block.h"
#include "file/inner_transaction.h"
#include "frame/message/application_message.h"
#include "frame/message/response.h"
#include "platform/message/object_tree.h"
#include "query/action.h"
#include "query/inner/inner_config.h"
#include "query/own_class.h"
#include "session/config_init_all.h"
#include "session/end_session.h"
#include "tests/fixture/board.h"

namespace
{

using board::BytesOf;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

struct Listener : board::Partner {
    using Partner::Partner;
    // The message is just lent by reference, so a copy is kept that lives as long as the listener.
    void Handle(const DMS_MSG &message) override { got.push_back(board::Copy(message)); }
    std::vector<board::Message> got;
};

class Frame : public BoardScenario
{
protected:
    // The condition does not come true, so Run uses up the whole time. With 0 it handles what is
    // ready now and leaves the clock alone.
    void Pass(uint32_t ms)
    {
        Run([] { return false; }, ms);
    }
    // A failed edit is not followed by a commit and its code is returned. Whatever the session
    // still holds then is left to the caller, who may have to discard it.
    static uint32_t Set(User &user, const std::string &line)
    {
        const uint32_t result = user.Edit(line);
        return result ? result : user.Commit();
    }
    // Joins the regular files of the log folder. The order of the directory is not fixed, so look
    // for a text that stands within one file, not for one that runs over two.
    static std::string Log()
    {
        std::string text;
        for (const auto &file : std::filesystem::directory_iterator(board::LogFolder()))
            if (std::ifstream in(file.path()); file.is_regular_file())
                text.append(std::istreambuf_iterator<char>(in), {});
        return text;
    }
};

// ---- The model ------------------------------------------------------------------------------------

TEST_F(Frame, TheModelHasEveryClassThatTheComponentSendsCountsOrHandles)
{
    std::vector<uint32_t> classes = {0x08154164, 0x08156008, 0x0815600B, 0x08156091, 0x081560A4, 0x081560A6,
                                     0x08156188, 0x08156189, 0x08156196, 0x08156207, 0x09BF6174, 0x0D744126,
                                     0x0D784008, 0x0D78400C, 0x0D784118, 0x08150025};
    // An entry without a handler is skipped: its class is not served, so the model may lack it.
    for (const auto &row : g_astCfgDamDataProcTbl)
        if (row.pfn)
            classes.push_back(row.uiKey);
    for (const auto &row : g_astAppCfgiActionTbl)
        if (row.pfn)
            classes.push_back(row.uiKey);
    // An expectation and not an assertion, so that one run names all the classes that are missing.
    for (uint32_t cid : classes)
        EXPECT_TRUE(MIM_LIB_SearchClassInfoByCid(cid)) << std::hex << cid;
}

TEST_F(Frame, EveryPartnerRefusesWhatItDoesNotServe)
{
    constexpr uint8_t UNKNOWN = 200;
    for (uint32_t type : {PLT_TYPE_ECM, PLT_TYPE_DBMS, PLT_TYPE_ADM, PLT_TYPE_CLI, PLT_TYPE_APPCFG}) {
        board::Message request = board::Writer(Agent().Id(), UNKNOWN, 0, Agent().NextTransNo()).Take();
        // The qualified name reaches the base's Ask, which takes the receiver as its first
        // argument, so that the same agent can turn to each kind of partner.
        EXPECT_EQ(Ask(Agent().Asker::Ask(CFG_GetComponetIDByLoc(type, 0), std::move(request))).result,
                  CFG_ERR_COMPMSG_UNKNOWN)
            << type;
    }
}

struct CheckpointPolicy {
    int policy;
    bool oneStage;
    // How many more the second of two changes leaves, not how many there are altogether.
    uint32_t checkpoints;
};
class Policies : public Frame, public testing::WithParamInterface<CheckpointPolicy>
{
    std::string MoreModel() const override { return "row extpolicy 13=" + std::to_string(GetParam().policy); }
};

TEST_P(Policies, DecideWhichCommitsKeepCheckpoints)
{
    User user(*this, GetParam().oneStage);
    auto checkpointsAfter = [&](const std::string &line) {
        // In a one-stage session the edit itself takes effect, so only the other kind needs the
        // commit that Set adds.
        EXPECT_EQ(GetParam().oneStage ? user.Edit(line) : Set(user, line), 0u);
        return CFG_GetCurVsCkpCb(0, Local())->stNormalList.uiCount;
    };
    // The count after the first change is the base. With {0, false, 1} the second commit must add
    // one checkpoint, with {2, false, 0} none.
    const uint32_t first = checkpointsAfter("port port1 mtu 9100");
    EXPECT_EQ(checkpointsAfter("port port1 mtu 9200") - first, GetParam().checkpoints);
}
INSTANTIATE_TEST_SUITE_P(, Policies,
                         testing::Values(CheckpointPolicy{0, false, 1}, CheckpointPolicy{2, false, 0},
                                         CheckpointPolicy{0, true, 0}, CheckpointPolicy{3, true, 1}));

class Debugged : public Frame
{
    // The variable has to be there before the board starts, since the lines looked for are written
    // during the start.
    void BeforeStart() override { setenv("CFG_DEBUG", "DEBUG", 1); }
    void TearDown() override
    {
        // The environment belongs to the process, so the setting would otherwise reach the tests
        // that run after this one.
        unsetenv("CFG_DEBUG");
        Frame::TearDown();
    }
};

TEST_F(Debugged, TheStartWritesItsDebugLines)
{
    // The files are read after the shutdown, when the board writes no more to them.
    ShutDown();
    EXPECT_THAT(Log(), HasSubstr("Finish to create defult session"));
}

// ---- Repetitions and floods ------------------------------------------------------------------------

class MachineAgent : public Frame
{
    std::string MoreModel() const override { return "row component 1=0x82080001 2=520 4=0x82080001"; }
};

TEST_F(MachineAgent, ACommitThatIsSentAgainRunsOnce)
{
    board::Agent machine(520);
    board::Session session(machine);
    ASSERT_EQ(Wait(session.Open({})), 0u);
    ASSERT_EQ(Ask(session.Begin()).result, 0u);
    auto commit = [&] {
        const uint32_t parameters[4] = {0x11};
        // The fixed number 77 makes the second commit look like the first one sent again; a fresh
        // number would make it a new request.
        return Ask(machine.Ask(
            board::Writer(machine.Id(), CFG_CFGI_COMMIT, session.Id(), 77).Add(23, BytesOf(parameters)).Take()));
    };
    ASSERT_EQ(Wait(session.Edit("port port1 mtu 1111")).result, 0u);
    ASSERT_EQ(commit().result, 0u);
    // This change is still uncommitted when the repetition arrives. If the commit ran a second
    // time, 2222 would be running at the end.
    ASSERT_EQ(Wait(session.Edit("port port1 mtu 2222")).result, 0u);
    EXPECT_EQ(commit().result, 0u) << "the answer that the first one got";
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 1111"));
}

// It counts its requests from the start again, so that they look like those of the one that has died.
TEST_F(MachineAgent, OneThatHasBegunAnewGetsASessionOfItsOwn)
{
    CFG_DELETE_SESSION_BODY body{};
    body.stValue.usSessionId = CFG_SESSION_NONE;
    body.stValue.usCreateMode = 1;
    for (int life = 0; life < 2; ++life) {
        auto machine = std::make_unique<board::Agent>(520);
        // Both lives send number 78 from the same component, so the second request has the same
        // marks as the first. A stored answer would name a session that has already gone.
        board::Writer request(machine->Id(), CFG_CFGI_CREATE_SESSION, CFG_SESSION_NONE, 78);
        // The body begins with the head of its block, which the writer puts in by itself, so that
        // part is cut off here.
        request.Add(CFG_BLOCK_DELETE_SESSION, board::BytesOf(body).subspan(sizeof(CFG_CFGI_BLOCK)));
        const board::Reply reply = Ask(machine->Ask(request.Take()));
        ASSERT_EQ(reply.result, 0u);
        ASSERT_TRUE(DEP_GetSessionCB(reply.Session())) << life;
        machine.reset();
        // The next life may begin only when the session of the dead agent is gone, or else a
        // session that is merely left over could pass for a new one.
        ASSERT_TRUE(Run([&] { return !DEP_GetSessionCB(reply.Session()); }, 60000));
    }
}

TEST_F(Frame, AFloodOfInnerActionsIsAnsweredWhole)
{
    constexpr uint32_t FLOOD = 400, COMMAND = 0x0815609F;
    Listener application(PLT_TYPE_NETCONF, 5);
    const MIM_CLASS_INFO &info = *MIM_LIB_SearchClassInfoByCid(COMMAND);
    const std::vector<uint8_t> record(info.uiRecLen);
    const uint16_t sessions = Local()->SysTempSsnCounter;
    for (uint32_t n = 0; n < FLOOD; ++n) {
        DMS_MSG *action = nullptr;
        CMF_CreateInitMsg(CFG_APPCFGI_INNER_CONFIG, application.Id(), &action);
        // Each action has its own number, 1000 to 1399, so that none of them counts as a
        // repetition of another.
        action->uiTransNoBe = __builtin_bswap32(1000 + n);
        CMF_AddAtom(action, CFG_ATOM_ACTION, COMMAND, info.uiRecLen, record.data(), info.usFieldNum);
        // Sent without waiting for an answer, and the board is not run within this loop, so the
        // requests pile up.
        CMF_SndMsg(PLT_CFG_PID, action);
    }
    ASSERT_TRUE(Run([&] { return application.got.size() == FLOOD; }, 20000)) << application.got.size();
    for (const board::Message &answer : application.got)
        ASSERT_EQ(CMF_GetRetCode(answer.get()), CFG_ERR_PARA_INVALID) << "what the command line says to no command";
    // The work on the actions must not leave temporary sessions behind, even though each of them
    // failed.
    EXPECT_EQ(Local()->SysTempSsnCounter, sessions);
}

TEST_F(Frame, WhoMeetsAConflictInWaitModeHasSomeTimeToHimself)
{
    User user(*this), other(*this, true);
    // The transaction that the session already has is ended first, to begin one in wait mode with
    // a time of 30 seconds.
    ASSERT_EQ(user.EndTransaction(), 0u);
    ASSERT_EQ(Ask(user.Session().Begin(false, 5, 30)).result, 0u);
    ASSERT_EQ(user.Edit("port port1 mtu 1111"), 0u);
    ASSERT_EQ(other.Edit("port port1 mtu 2222"), 0u);
    ASSERT_EQ(user.Commit(), CFG_ERR_CONFIG_CONFLICT);
    // After the conflict 28 seconds pass and the other one is still kept out; with 3 more it is
    // 31, past the 30, and the same edit is accepted.
    Pass(28000);
    EXPECT_NE(other.Edit("port port1 mtu 3333"), 0u);
    Pass(3000);
    EXPECT_EQ(other.Edit("port port1 mtu 3333"), 0u);
}

// ---- Limits ---------------------------------------------------------------------------------------

class Limits : public Frame
{
protected:
    // Requests of a connected agent wait while the processor is full, and are let in one by one.
    void ExpectHeldInOrder()
    {
        PLT_PeerConnect(Agent().Id(), PLT_CFG_PID);
        Pass(0);
        User first(*this), second(*this), third(*this);
        PLT_SetLoad(100, 100, 4, 1000, 1000000, 90);
        // All three are under way before any is waited for, so that they queue up in this order.
        board::Task<board::Reply> edits[] = {first.Session().Edit("port a"), second.Session().Edit("port b"),
                                             third.Session().Edit("port c")};
        std::vector<size_t> served;
        // At most 2000 steps of 10 ms, that is 20 seconds. The loop ends earlier when the three
        // have been served.
        for (int step = 0; step < 2000 && served.size() < std::size(edits); ++step, PLT_Advance(10)) {
            Pass(0);
            const size_t before = served.size();
            for (size_t n = 0; n < std::size(edits); ++n)
                if (edits[n].Done() && std::ranges::find(served, n) == served.end())
                    served.push_back(n);
            // In step 0 no time has passed, so nothing may be served yet; later each step lets in
            // one at most. This is what tells a queue from a burst.
            EXPECT_LE(served.size() - before, step ? 1u : 0u);
        }
        EXPECT_THAT(served, testing::ElementsAre(0, 1, 2));
        // The load falls again, and some time is given for the hold to end before the commit
        // checks it.
        PLT_SetLoad(5, 1, 4, 1000, 1000000);
        Pass(5000);
        EXPECT_EQ(first.Commit(), 0u) << "at once again";
    }
    void ExpectNotHeld()
    {
        // The caller has to lift the limit first. The load is the same as in the function above,
        // so an answer here is owed to the missing limit; it is lowered again for the steps that
        // follow.
        User user(*this);
        PLT_SetLoad(100, 100, 4, 1000, 1000000, 90);
        EXPECT_EQ(user.Edit("port d"), 0u);
        PLT_SetLoad(5, 1, 4, 1000, 1000000);
    }
};

TEST_F(Limits, TheLimitForAllHoldsRequestsBack)
{
    constexpr uint32_t SET_LIMIT = 0x09BF6172;
    User user(*this);
    const CFG_CPULIMIT_CFG limit{80, 100, 0, 0};
    ASSERT_EQ(Ask(user.Session().Act(SET_LIMIT, BytesOf(limit), 4)).result, 0u);
    ExpectHeldInOrder();
    // The same figures with just the switch changed, which shows that the switch alone turns the
    // limit off.
    CFG_CPULIMIT_CFG none = limit;
    none.uiDisabled = 1;
    ASSERT_EQ(Ask(user.Session().Act(SET_LIMIT, BytesOf(none), 4)).result, 0u);
    ExpectNotHeld();
}

// One asks again as soon as it has its answer.
TEST_F(Limits, ABusyAgentKeepsNobodyElseOut)
{
    constexpr uint32_t SET_LIMIT = 0x09BF6172;
    // Two agents, the fixture's own and the command line's, each connected so that it can be held
    // back.
    for (const uint32_t agent : {Agent().Id(), Host().Line().Id()})
        PLT_PeerConnect(agent, PLT_CFG_PID);
    Pass(100);
    User first(*this), second(*this, Host().Line());
    ASSERT_EQ(Ask(first.Session().Act(SET_LIMIT, BytesOf(CFG_CPULIMIT_CFG{80, 100, 0, 0}), 4)).result, 0u);
    // Each of the two is the busy one once, so that an advantage from the order in which they
    // connected would show.
    for (const auto &[busy, other] : {std::pair(&first, &second), {&second, &first}}) {
        PLT_SetLoad(100, 100, 4, 1000, 1000000, 90);
        board::Task<board::Reply> flood = busy->Session().Edit("port a"), once = other->Session().Edit("port b");
        // The busy one asks anew as soon as it is answered, for at most 100 steps of 10 ms. The
        // single request of the other must get its turn within that second.
        for (int step = 0; step < 100 && !once.Done(); ++step, PLT_Advance(10))
            if (flood.Done())
                flood = busy->Session().Edit("port a");
        EXPECT_TRUE(once.Done());
        PLT_SetLoad(5, 1, 4, 1000, 1000000);
        // Both requests are brought to their end before the next round uses the same sessions
        // again.
        EXPECT_TRUE(Run([&] { return once.Done() && flood.Done(); }, 10000));
    }
}

TEST_F(Limits, TheLimitForOneKindOfAccessHoldsRequestsBack)
{
    {
        User user(*this);
        // Unlike the limit set by the action above, this one is part of the configuration; it is
        // saved and has to work after the restart.
        ASSERT_EQ(Set(user, "cpulimit 1 netconf 1 netconfcpu 50"), 0u);
        ASSERT_EQ(Ask(user.Session().Save("limit.dat"), 10000).result, 0u);
        ASSERT_EQ(Ask(user.Session().SetStartup("limit.dat"), 10000).result, 0u);
    }
    Restart();
    ExpectHeldInOrder();
    User user(*this);
    // Removed from the configuration and committed, so the limit must end without another restart.
    ASSERT_EQ(Set(user, "undo cpulimit 1"), 0u);
    ExpectNotHeld();
}

class BusyStart : public Frame
{
    std::string MoreModel() const override { return "row cfgpolicy 1=65 2=1"; }
};

TEST_F(BusyStart, PutsTheFirstBuildrunOffForTenMinutesAtMost)
{
    {
        User user(*this);
        ASSERT_EQ(Set(user, "port port1 mtu 1234"), 0u);
        ASSERT_EQ(Ask(user.Session().Save("busy.dat"), 10000).result, 0u);
        ASSERT_EQ(Ask(user.Session().SetStartup("busy.dat"), 10000).result, 0u);
    }
    // When the load falls after 5 minutes, the board must be ready within 2 more, well before the
    // tenth. When it stays, the board is still waiting after 9 minutes and ready by the 11th.
    for (const bool calmsDown : {true, false}) {
        SwitchOff();
        board::Host busy(folder, configuration);
        PLT_SetLoad(100, 100, 8, 1000, 1000000, 90);
        // This host is made by hand and not by the fixture's start, so the test itself posts the
        // event that sets it to work.
        PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
        EXPECT_FALSE(Run([&] { return busy.IsReady(); }, (calmsDown ? 5 : 9) * 60000));
        if (calmsDown)
            PLT_SetLoad(10, 10, 8, 1000, 1000000, 10);
        EXPECT_TRUE(Run([&] { return busy.IsReady(); }, 2 * 60000));
    }
}

TEST_F(Limits, AnOverloadedProcessorSlowsTheAgentsDown)
{
    PLT_PeerConnect(Agent().Id(), PLT_CFG_PID);
    Pass(0);
    User user(*this);
    // Of these levels just 4 holds an edit back. It comes twice in a row but is one overload, so
    // the log has one beginning, and one recovery at level 2.
    for (uint32_t level : {3, 4, 4, 2}) {
        PLT_PostHa(PLT_HA_CPU_OVERLOAD, &level, sizeof level);
        Pass(0);
        board::Task<board::Reply> edit = user.Session().Edit("port a");
        // Handles what is ready without letting time pass: an edit that is not held is done now, a
        // held one is not. The wait below shows that it is only late, not lost.
        Pass(0);
        EXPECT_EQ(edit.Done(), level != 4) << level;
        EXPECT_EQ(Wait(std::move(edit), 10000).result, 0u);
        Pass(10000);
    }
    EXPECT_EQ(PLT_LogCount(PLT_SINK_DIAG, 0, "second-alarm begin"), 1u);
    EXPECT_EQ(PLT_LogCount(PLT_SINK_DIAG, 0, "second-alarm recovery"), 1u);
}

// ---- What the ECMs are handed -------------------------------------------------------------------------

class Relay : public Frame
{
protected:
    using Tree = std::unique_ptr<CMF_MOTREE, decltype(&CMF_MOTree_Delete)>;

    // One record with a text as its first field, sent in two pieces unless the first is empty.
    Tree AskWithTree(User &user, uint8_t type, uint32_t cid, const std::string &text, size_t first = 10)
    {
        constexpr uint16_t TREE = 175;
        const Tree tree(PLT_MOTreeCreate(nullptr), CMF_MOTree_Delete);
        CMF_MONODE *record =
            PLT_MOTreeAddContainer(tree.get(), PLT_MOTreeAddContainer(tree.get(), nullptr, PLT_MO_RECORDS), 3);
        PLT_MOTreeAddInt(tree.get(), record, 5, cid);
        PLT_MOTreeAddBytes(tree.get(), PLT_MOTreeAddContainer(tree.get(), record, 6), 1, text.data(), text.size());
        std::vector<uint8_t> bytes(CMF_MOTree_GetWriteLen(tree.get()));
        CMF_MOTree_WriteEx(tree.get(), nullptr, bytes.data(), bytes.size());
        // Both pieces carry the same number, by which they are put together again.
        const uint32_t transNo = Agent().NextTransNo();
        // The first piece is marked as having more to come. It is cut after a fixed count of
        // bytes, wherever that falls in the tree, so the tree can be read only from the whole. The
        // written tree has to be longer than this piece.
        if (first)
            board::Writer(Agent().Id(), type, user.Id(), transNo)
                .Add(TREE, board::Bytes(bytes).first(first))
                .Set(offsetof(CFG_CFGI_MSG_HDR, usTransType), message::MoreFragments)
                .SendTo(PLT_CFG_PID);
        const board::Reply reply = Ask(Agent().Ask(board::Writer(Agent().Id(), type, user.Id(), transNo)
                                                       .Add(TREE, board::Bytes(bytes).subspan(first))
                                                       .Take()),
                                       patienceMs);
        CMF_MO_MSG_INFO info{};
        EXPECT_EQ(CMF_MOMsgInfo_ParseCfgBlock(reply.message.get(), &info), 0u);
        return {CMF_MOTree_Read(nullptr, info.pvData, info.uiLen), CMF_MOTree_Delete};
    }
    static uint32_t ResultOf(const Tree &tree)
    {
        // Stays as it is when the answer has no result node, so that a missing result is not taken
        // for success.
        uint32_t code = UINT32_MAX;
        if (const CMF_MONODE *result = PLT_MOTreeFind(tree.get(), nullptr, PLT_MO_RESULT))
            PLT_MOTreeNodeGet(PLT_MOTreeFind(tree.get(), result, 1), nullptr, nullptr, &code, nullptr);
        return code;
    }
    // A member and not a constant, so that a test with a slow action can raise it before it asks.
    uint32_t patienceMs = 10000;
};

TEST_F(Relay, ReferenceRequestsAreServed)
{
    constexpr uint32_t PORT = 0x07F01F01, SAVE = 0x09BF6171;
    User user(*this);
    const Tree found = AskWithTree(user, CFG_CFGI_REF_QUERY, PORT, "port1");
    EXPECT_EQ(ResultOf(found), 0u);
    const CMF_MONODE *record = CMF_MOTree_GetFirstClass(found.get(), nullptr, PLT_MO_RECORDS);
    ASSERT_TRUE(record);
    // There is no second record: the text in the first field picked out port1 alone.
    EXPECT_FALSE(CMF_MOTree_GetFirstClass(found.get(), record, PLT_MO_RECORDS));
    const void *mtu = nullptr;
    uint32_t length = 0;
    PLT_MOTreeNodeGet(PLT_MOTreeFind(found.get(), PLT_MOTreeFind(found.get(), record, 6), 2), nullptr, nullptr, &length,
                      &mtu);
    EXPECT_EQ(model::LoadNumber(static_cast<const uint8_t *>(mtu), length), 9000u);

    EXPECT_EQ(ResultOf(AskWithTree(user, CFG_CFGI_REF_ACTION, SAVE, "tree.cfg")), 0u);
    // The result alone does not show that the action was carried out; the file does.
    EXPECT_TRUE(std::filesystem::exists(Real("home/tree.cfg")));
    // Two kinds of refusal follow: a class that the model does not have, and an action that may
    // not be called this way.
    EXPECT_EQ(ResultOf(AskWithTree(user, CFG_CFGI_REF_ACTION, 0x07F06FFF, "")), CFG_ERR_CLASS_INVALID);
    EXPECT_EQ(ResultOf(AskWithTree(user, CFG_CFGI_REF_ACTION, CFG_ACTION_CLI_BATCH, "")), CFG_INFO_NOT_ALLOWED);
    for (uint8_t type : {CFG_CFGI_SET_CLI_VIEW, CFG_CFGI_TEST})
        EXPECT_EQ(Ask(Agent().Ask(board::Writer(Agent().Id(), type, user.Id(), Agent().NextTransNo()).Take())).result,
                  0u);
}

class SlowAction : public Relay
{
    std::string MoreModel() const override { return "class 0x07F06F51 drain asks\n  1 delay u32"; }
};

TEST_F(SlowAction, AsAReferenceActionIsConfirmedAndOutlastsItsHourBySignsOfLife)
{
    const uint32_t seconds = 4000;
    User user(*this);
    // 4000 seconds are more than the hour of 3600, and the test waits 10 seconds longer than the
    // action takes.
    patienceMs = 1000 * (seconds + 10);
    // The field is a number, so its four bytes are handed over as they lie in memory, where other
    // tests pass a text.
    const std::string delay(reinterpret_cast<const char *>(&seconds), sizeof(seconds));
    EXPECT_EQ(ResultOf(AskWithTree(user, CFG_CFGI_REF_ACTION, 0x07F06F51, delay)), 0u);
    EXPECT_THAT(Host().App().Told(), testing::Contains("do drain 4000"));
}

class TwoEcms : public Relay
{
protected:
    // Writes the rule to both tables with the same values. The instance is added as the last digit
    // of the component, so 2 gives 0x80CC0002, and this works for one digit only.
    static std::string Rule(int number, int ecm, int kind, int agent = 0)
    {
        const std::string values = " 2=" + std::to_string(number) + " 3=0x80CC000" + std::to_string(ecm) +
                                   " 4=" + std::to_string(agent) + " 5=" + std::to_string(kind) + " 6=1\n";
        return "row ecmrule" + values + "row ecmruleview" + values;
    }
    std::string MoreModel() const override
    {
        return "row extpolicy 29=1\n" + Rule(1, 1, CFG_SLT_OPER_EDIT) + Rule(2, 2, CFG_SLT_OPER_QUERY);
    }
    // The number of instances must be set before the start, when the board reads how many to bring
    // up.
    void BeforeStart() override { PLT_SysSet("sys", "ecm_instances", "2"); }
};

TEST_F(TwoEcms, TheFirstEditsAndTheSecondAnswers)
{
    const uint32_t first = PLT_MakeCid(PLT_TYPE_ECM, 0, 1), second = PLT_MakeCid(PLT_TYPE_ECM, 0, 2);
    User user(*this);
    EXPECT_EQ(CFG_ECMSLT_Select(user.Id(), CFG_CFGI_EDIT_CONFIG, Local()), first);
    EXPECT_EQ(CFG_ECMSLT_Select(user.Id(), CFG_CFGI_BUILDRUN, Local()), second);
    // Edited by one and displayed by the other, so the bundle shows up only if the second works on
    // what the first has changed.
    ASSERT_EQ(Set(user, "bundle b count 2"), 0u);
    EXPECT_THAT(user.Display(), HasSubstr("port b-2"));
    // Each of them alone shows which one is needed.
    PLT_RemovePeer(first, false);
    // Lets the board handle the loss of the first one. The display still works, so it did not need
    // that one.
    Pass(0);
    EXPECT_THAT(user.Display(), HasSubstr("port b-2"));
}

class EcmsInTurn : public TwoEcms
{
    // With this rule both of them serve queries, and the choice goes from one to the other.
    std::string MoreModel() const override { return TwoEcms::MoreModel() + Rule(3, 1, CFG_SLT_OPER_QUERY); }
};

TEST_F(EcmsInTurn, LongAnswersStayWithTheOneThatBeganThem)
{
    User user(*this);
    // Four choices must reach both instances; otherwise the long display below would stay with one
    // for want of another.
    std::set<uint32_t> chosen;
    for (int n = 0; n < 4; ++n)
        chosen.insert(CFG_ECMSLT_Select(user.Id(), CFG_CFGI_BUILDRUN, Local()));
    EXPECT_EQ(chosen.size(), 2u);
    // Long names, 200 times, need several answers. If a later one came from the other instance,
    // which did not begin the display, lines would be missing or doubled, which the count of line
    // ends shows.
    ASSERT_EQ(user.Edit("bundle a-long-name-for-many-pages count 200"), 0u);
    ASSERT_EQ(user.Commit(), 0u);
    const std::string shown = user.Display();
    EXPECT_EQ(std::ranges::count(shown, '\n'), std::ranges::count(Running(), '\n'));
    EXPECT_EQ(user.Display(), shown);
}

TEST_F(Frame, ABoardWithMoreEcmsThanItsProductAllowsDoesNotStart)
{
    // Two instances as in the tests above, but without the model rows that TwoEcms adds to allow
    // them.
    PLT_SysSet("sys", "ecm_instances", "2");
    // The running board has to give up the folder before another host is made on it.
    ShutDown();
    EXPECT_EQ(board::Host(folder, configuration).Result(), CFG_ERR_PARA_INVALID);
}

// Actions go to the first one, but for those of management stations, whose rule address translation borrows.
class TranslationEcm : public TwoEcms
{
    std::string MoreModel() const override
    {
        // Rule 3 sends actions to the first instance; rule 4 names the second for agents of kind 3
        // only. An ordinary user's action therefore goes to the first until the channel is set.
        return TwoEcms::MoreModel() + Rule(3, 1, CFG_SLT_OPER_ACTION) + Rule(4, 2, CFG_SLT_OPER_ACTION, 3) +
               "internal\nclass 0x0C70400B natreset\n  1 pool str:31\nclass 0x0C70400C otherreset\n  1 pool str:31";
    }
    void BeforeStart() override
    {
        TwoEcms::BeforeStart();
        // The test reads the recorded messages, so recording has to be on from the start.
        PLT_SysSet("trace", "messages", "1");
    }
};

TEST_F(TranslationEcm, GetsTheActionsOfItsClassesWhenTheChannelIsSet)
{
    constexpr uint32_t NAT = 0x0C70400B, OTHER = 0x0C70400C;
    User user(*this);
    const auto servedBy = [&](uint32_t cid) {
        // The 0 sends the request in one piece.
        AskWithTree(user, CFG_CFGI_REF_ACTION, cid, "pool", 0);
        std::vector<PLT_MON_REC> seen(4096);
        // Cut down to the number of records that were really filled in. Each set below is expected
        // to hold a single instance, so the records of an earlier call must not turn up again.
        seen.resize(PLT_Monitor(seen.data(), seen.size()));
        std::set<uint32_t> instances;
        for (const PLT_MON_REC &message : seen)
            if (message.ucMsgType == CFG_CFGI_REF_ACTION && PLT_TypeOf(message.uiReceiver) == PLT_TYPE_ECM)
                instances.insert(message.uiReceiver & 0xFF);
        return instances;
    };
    EXPECT_THAT(servedBy(NAT), testing::ElementsAre(1));
    ASSERT_EQ(Set(user, "ecmchannel 1"), 0u);
    EXPECT_THAT(servedBy(NAT), testing::ElementsAre(2));
    // The other class stays with the first one: the channel moves the actions of address
    // translation, not actions as such.
    EXPECT_THAT(servedBy(OTHER), testing::ElementsAre(1));
}

// ---- The lock of the whole system -----------------------------------------------------------------------

TEST_F(Frame, ASystemLockIsSetOutlivesARestartAndIsLifted)
{
    constexpr uint32_t LOCKED = 0x00801F06;
    {
        User user(*this);
        ASSERT_EQ(Set(user, "systemlock 0 reason 2 locked 1 text audit"), 0u);
        // The lock also holds against the session that has set it.
        EXPECT_EQ(Set(user, "port port1 mtu 1234"), LOCKED);
        ASSERT_EQ(Ask(user.Session().Save("locked.dat"), 10000).result, 0u);
        ASSERT_EQ(Ask(user.Session().SetStartup("locked.dat"), 10000).result, 0u);
    }
    Restart();
    User user(*this), lifter(*this);
    EXPECT_EQ(Set(user, "port port1 mtu 1234"), LOCKED);
    // No commit follows, since the lifting takes effect with the edit.
    EXPECT_EQ(lifter.Edit("systemunlock 0"), 0u);
    // Drops what the refused change left in the session, so that the same change can be made from
    // a clean start.
    EXPECT_EQ(user.Discard(), 0u);
    EXPECT_EQ(Set(user, "port port1 mtu 1234"), 0u);
}

// ---- Time ranges ----------------------------------------------------------------------------------------

class TimeRanges : public Frame
{
protected:
    static constexpr char IN[] = "instance 7 state 0", OUT[] = "instance 7 state 1";
    // Puts the clock 15 seconds before ten, so that a range that begins or ends around ten is
    // crossed within a short wait.
    void SetClock()
    {
        const QEB_SYSTIME now{.usYear = 2024, .ucMonth = 5, .ucDay = 1, .ucHour = 9, .ucMinute = 59, .ucSecond = 45};
        PLT_SetWallClock(&now);
    }
};

TEST_F(TimeRanges, FollowAChangeWithinASecondAndTheClockAtEachTick)
{
    SetClock();
    User user(*this);
    // State 2 is neither of the two that the board sets, so the 1 found below must have been
    // written by the board.
    ASSERT_EQ(Set(user, "timerange work instance 7 state 2 vs 0"), 0u);
    Pass(10000);
    EXPECT_THAT(Running(), HasSubstr(OUT)) << "without a range never";
    ASSERT_EQ(Set(user, "timerangeabs 7 2024-05-01T09:00:00 2024-05-01T10:01:00 vs 0"), 0u);
    // It is now about 09:59:56, inside the range, and the state follows within this second. The 80
    // seconds after that lead to 10:01:16, past the end at 10:01:00.
    Pass(1000);
    EXPECT_THAT(Running(), HasSubstr(IN));
    Pass(80000);
    EXPECT_THAT(Running(), HasSubstr(OUT));
}

TEST_F(TimeRanges, OneThatPassedDuringATrialIsNotSwitchedOnLate)
{
    SetClock();
    User user(*this);
    ASSERT_EQ(user.Edit("timerange work instance 7 state 1 vs 0"), 0u);
    ASSERT_EQ(Set(user, "timerangeabs 7 2024-05-01T10:00:00 2024-05-01T10:01:00 vs 0"), 0u);
    ASSERT_EQ(user.Edit("port port1 mtu 1234"), 0u);
    ASSERT_EQ(user.Commit({.kind = 3, .trialSeconds = 600}), 0u);
    // From 09:59:45 this leads to 10:01:48, so the whole minute of the range lies within the trial
    // of 600 seconds, which is still open when the second commit confirms it.
    Pass(123000);
    ASSERT_EQ(user.Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr(OUT));
}

TEST_F(TimeRanges, OnlySubscribedOnesAreKeptCurrentWhenThePolicySaysSo)
{
    User user(*this);
    // Range 7 has a subscriber and range 8 has none. The third subscription names a range 9 that
    // does not exist.
    for (const char *line : {"cfgpolicy 80 value 1", "timerange work instance 7 state 1 vs 0",
                             "timerangeper 7 512 0 0 vs 0", "timerange idle instance 8 state 1 vs 0",
                             "timerangeper 8 512 0 0 vs 0", "timerangeuser 7 1 fresh 1", "timerangeuser 9 1"})
        ASSERT_EQ(user.Edit(line), 0u) << line;
    ASSERT_EQ(user.Commit(), 0u);
    Pass(80000);
    const std::string running = Running();
    EXPECT_THAT(running, HasSubstr(IN));
    // Range 8 keeps the state that was typed in, although its period is the same as that of range
    // 7, which went to 0.
    EXPECT_THAT(running, HasSubstr("instance 8 state 1"));
    EXPECT_THAT(running, HasSubstr("timerangeuser 7 1"));
    EXPECT_THAT(running, Not(HasSubstr("fresh 1")));
    EXPECT_THAT(running, Not(HasSubstr("timerangeuser 9"))) << "its time range is gone";

    // A change counts at once, too, for those alone.
    for (const char *line :
         {"timerange idle state 2", "timerangeper 8 1 0 0 vs 0", "timerange work state 1", "timerangeper 7 1 0 0 vs 0"})
        ASSERT_EQ(user.Edit(line), 0u) << line;
    ASSERT_EQ(user.Commit(), 0u);
    Pass(2000);
    // Range 7 is brought back to 0 by the board, while range 8 still shows the 2 that was typed
    // in.
    EXPECT_THAT(Running(), AllOf(HasSubstr(IN), HasSubstr("instance 8 state 2")));
}

// ---- Initialisation ---------------------------------------------------------------------------------------

TEST_F(Frame, AllConfigurationIsUndoneByTheScript)
{
    constexpr uint32_t INITIALISE = 0x08156098;
    const std::string factory = Running();
    User user(*this);
    // New records, a changed one and a removed one, so the way back has to delete, restore and
    // create. The address comes afterwards, when the port it belongs to is committed.
    for (const char *line : {"port port1 mtu 1234", "bundle b count 2", "port up", "undo port port0"})
        ASSERT_EQ(Set(user, line), 0u);
    ASSERT_EQ(Set(user, "portaddr up 10.0.0.1 mask 24"), 0u);
    const CFG_INITALL_ACTION byRollback{0, 0, 0};
    EXPECT_EQ(Ask(user.Session().Act(INITIALISE, BytesOf(byRollback), 3), 300000).result, 0u);
    EXPECT_EQ(Running(), factory);
    EXPECT_EQ(Local()->UserSsnCounter, 1) << "the command line's sessions are gone";
    // A second look after a restart: nothing of what was undone may come back from a file.
    Restart();
    EXPECT_EQ(Running(), factory);
}

} // namespace
