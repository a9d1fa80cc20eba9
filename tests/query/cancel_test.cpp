// Requests that are given up, by their sender or by the clock, and previews.
#include <fstream>

#include "board/partner/transfer/transfer.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/user_label.h"
#include "file/inner_transaction.h"
#include "frame/message/application_message.h"
#include "query/action.h"
#include "query/answer.h"
#include "query/application/application_database.h"
#include "query/application/application_file_query.h"
#include "query/display/file_listing.h"
#include "query/inner/inner_config.h"
#include "query/test_run_abort.h"
#include "session/end_session.h"
#include "session/session.h"
#include "tests/fixture/board.h"
#include "tests/query/silent.h"

namespace
{

using board::Session;
using testing::HasSubstr;
using testing::Not;

class Cancels : public BoardScenario
{
protected:
    static board::Task<board::Reply> Later(board::Asker::Question &question) { co_return co_await question; }
    static board::Task<uint32_t> DeleteCheckpoint(Session &session)
    {
        const uint32_t number = 1;
        board::Asker::Question question = session.Act(CFG_ACTION_DEL_CKP, board::BytesOf(number), 1);
        co_return (co_await question).result;
    }
    static std::string ManyPorts()
    {
        char path[256] = "";
        CFG_MakeStartupFullPath(0, 0, "many.cfg", path, g_pstCfgThis);
        std::ofstream file(Real(path));
        for (int port = 100; port < 200; ++port)
            file << "port port" << port << "\n";
        const std::string command = "load configuration changes " + std::string(path) + " commit";
        const MIM_CLASS_INFO &info = *MIM_LIB_SearchClassInfoByCid(CFG_ACTION_CLI_BATCH);
        std::string record(info.uiRecLen, '\0');
        return record.replace(model::FieldOf(info, 3)->uiOffset, command.size(), command);
    }
    board::Message Inner(uint32_t transNo, const std::string &record = "", uint32_t cid = CFG_ACTION_CLI_BATCH)
    {
        DMS_MSG *made = nullptr;
        CMF_CreateInitMsg(CFG_APPCFGI_INNER_CONFIG, Agent().Id(), &made);
        made->uiTransNoBe = __builtin_bswap32(transNo);
        if (record.empty()) // a cancel, as the component's own: without an atom
            CMF_SetTransType(made, message::Cancel);
        else
            CMF_AddAtom(made, CFG_ATOM_ACTION, cid, record.size(), record.data(),
                        MIM_LIB_SearchClassInfoByCid(cid)->usFieldNum);
        return board::Message(made);
    }
    static size_t SessionCount()
    {
        size_t count = 0;
        for ([[maybe_unused]] const CFG_SESSION_CB &session : Sessions())
            ++count;
        return count;
    }
    static std::vector<Session::Condition> Named(const std::string &name)
    {
        return {Session::Equals(7, 0), Session::Equals(8, 0), {3, name + '\0'}};
    }
};

TEST_F(Cancels, AnInnerActionEndsWhereItIsDone)
{
    const size_t sessions = SessionCount();
    auto question = Agent().Ask(Inner(501, ManyPorts()));
    auto action = Later(question);
    CMF_SndMsg(PLT_CFG_PID, Inner(501).release());
    EXPECT_EQ(Wait(std::move(action), 1000).result, CFG_ERR_CONFIG_CANCEL);
    EXPECT_THAT(Running(), Not(HasSubstr("port100")));
    EXPECT_EQ(SessionCount(), sessions);

    CMF_SndMsg(PLT_CFG_PID, Inner(502).release()); // of nothing
    EXPECT_EQ(Ask(Agent().Ask(Inner(502, ManyPorts())), 1000).result, 0u);
    EXPECT_THAT(Running(), HasSubstr("port199"));
}

TEST_F(Cancels, AJobOfTheEcmItselfIsGivenUpAtOnce)
{
    const std::string record(sizeof(uint32_t), '\0');
    auto question = Agent().Ask(Inner(501, record, CFG_CLASS_COPY_APPDB));
    auto action = Later(question);
    CMF_SndMsg(PLT_CFG_PID, Inner(501).release());
    EXPECT_EQ(Wait(std::move(action), 1000).result, CFG_ERR_CONFIG_CANCEL);
    EXPECT_EQ(Ask(Agent().Ask(Inner(502, record, CFG_CLASS_COPY_APPDB)), 1000).result, PLT_ERR_NO_RECEIVER)
        << "there is no other board";
}

TEST_F(Cancels, AnInnerActionThatNobodyAnswersIsNoSuccess)
{
    Silent commandLine(PLT_TYPE_CLI);
    EXPECT_EQ(Ask(Agent().Ask(Inner(501, ManyPorts())), 3700000).result, CFG_ERR_MSG_PROC_TIME_OUT);
}

// Meanwhile a partner is slow. A query ends with the session, an order when it is carried out or its time is over.
TEST_F(Cancels, WhoeverWaitsIsAnsweredWhenSomebodyElseEndsHisSession)
{
    struct Wish {
        uint32_t partner;
        board::Task<uint32_t> (*pfnAsk)(Session &session);
        uint32_t patience, result;
    };
    static std::string text;
    const Wish WISHES[] = {
        {PLT_TYPE_ECM, [](Session &session) { return session.Display(text); }, 11000, CFG_ERR_SESSION_IS_NOT_EXIST},
        {PLT_TYPE_DBMS, DeleteCheckpoint, 2 * CFG_DEL_CKP_WAIT_MS, CFG_OK},
    };
    for (const auto &[partner, pfnAsk, patience, result] : WISHES) {
        SCOPED_TRACE(partner);
        User root(*this), user(*this);
        ASSERT_EQ(user.Edit("port port1 mtu " + std::to_string(2000 + partner)), 0u);
        ASSERT_EQ(user.Commit(), 0u);
        {
            const Silent slow(partner);
            board::Task<uint32_t> wish = pfnAsk(user.Session());
            Run([&] { return !slow.got.empty(); }, 1000);
            CFG_DELETE_SESSION_BODY body{};
            body.stValue.usSessionId = user.Id();
            board::Writer end(Agent().Id(), CFG_CFGI_DELETE_SESSION, root.Id(), Agent().NextTransNo());
            end.Add(CFG_BLOCK_DELETE_SESSION, board::BytesOf(body).subspan(sizeof(CFG_CFGI_BLOCK)));
            EXPECT_EQ(Ask(Agent().Ask(end.Take()), 11000).result, 0u);
            EXPECT_EQ(Wait(std::move(wish), patience), result);
        }
        Host().RestartPartner(partner);
        Run([] { return false; }, 1000);
    }
}

TEST_F(Cancels, AnOrderThatComesBehindItsCancelIsNotCarriedOut)
{
    for (const uint32_t partner : {Host().Line().Id(), board::TransferService::IdOn(1)}) {
        const uint32_t number = Agent().NextTransNo();
        board::Writer(Agent().Id(), CFG_CFGI_CANCEL, 0, number).Add(CFG_BLOCK_CANCEL).SendTo(partner);
        board::Writer order(Agent().Id(), CFG_CFGI_ACTION, 0, number);
        const uint32_t result = Ask(static_cast<board::Asker &>(Agent()).Ask(partner, order.Take())).result;
        EXPECT_THAT(result, testing::AnyOf(CFG_ERR_CONFIG_CANCEL, CFG_ERR_OPERATION_CANCELED)) << partner;
    }
    User user(*this);
    const CFG_SAVE_REC record{.szFileName = "late.cfg"};
    for (const bool isCancel : {true, false}) {
        DMS_MSG *made = nullptr;
        CMF_CreateInitMsg(CFG_APPCFGI_ACTION, Agent().Id(), &made);
        made->uiTransNoBe = __builtin_bswap32(501);
        CMF_SetSessionID(made, user.Id());
        CMF_AddAtom(made, CFG_ATOM_ACTION, CFG_ACTION_SAVE, sizeof record, &record, CFG_SAVE_FIELD_NUM);
        if (isCancel) {
            CMF_SetTransType(made, message::Cancel);
            CMF_SndMsg(PLT_CFG_PID, made);
        } else {
            EXPECT_EQ(Ask(Agent().Ask(board::Message(made)), 60000).result, CFG_ERR_OPERATION_CANCELED);
        }
    }
}

TEST_F(Cancels, AnEcmThatBeginsAnewHasItsFirstOrdersCarriedOut)
{
    User user(*this);
    const auto check = [&] { return user.Session().Perform(CFG_ACTION_CHECK_MINI_STARTUP); };
    const uint32_t usual = Ask(check()).result;
    for (const bool isCancelled : {true, false}) {
        Host().RestartPartner(PLT_TYPE_ECM);
        Run([] { return false; }, 1000);
        const uint32_t before = Agent().NextTransNo();
        auto question = check();
        auto action = Later(question);
        if (isCancelled)
            user.Session().Cancel(before + 1);
        EXPECT_EQ(Wait(std::move(action), 1000).result, usual);
    }
}

TEST_F(Cancels, APreviewComesInPartsAndCanBeGivenUp)
{
    User user(*this);
    for (int n = 0; n < 14; ++n)
        ASSERT_EQ(user.Edit("bundle " + std::string(24, 'b') + std::to_string(n) + " count 64"), 0u);
    for (int n = 0; n < 200; ++n)
        ASSERT_EQ(user.Edit("port p" + std::to_string(n) + " descr " + std::string(80, 'd')), 0u);
    std::vector<std::string> parts;
    ASSERT_EQ(Wait(user.Session().Query(parts, CFG_CLASS_BUILDRUN_QUERY, Named("preview-all"))), 0u);
    EXPECT_GT(parts.size(), 1u);

    const board::Reply first = Ask(Agent().Ask(
        user.Session().QueryRequest(Agent().NextTransNo(), CFG_CLASS_BUILDRUN_QUERY, Named("preview-all"), "")));
    ASSERT_EQ(first.result, PLT_QUERY_MORE);
    std::vector<std::string> none;
    EXPECT_EQ(Wait(user.Session().Query(none, CFG_CLASS_BUILDRUN_QUERY, Named("INVALID"))), 0u);
    void *option = nullptr;
    CMF_GetOptionData(first.message.get(), &option);
    board::Message next =
        user.Session().QueryRequest(Agent().NextTransNo(), CFG_CLASS_BUILDRUN_QUERY, Named("preview-all"),
                                    {static_cast<char *>(option), sizeof(CFG_BUILDRUN_OPTION)});
    EXPECT_EQ(Ask(Agent().Ask(std::move(next))).result, CFG_ERR_MSG_CONTEXT_NOT_EXSIT);

    std::string preview;
    for (const std::string &part : parts)
        preview += &part[CFG_BUILDRUN_REC_TEXT_OFFSET];
    ASSERT_EQ(user.Commit(), 0u);
    EXPECT_EQ(preview, user.Display());
}

TEST_F(Cancels, ACancelThatCrossesThePreviewsEndIsAnswered)
{
    User user(*this);
    std::vector<std::string> parts, none;
    auto preview = user.Session().Query(parts, CFG_CLASS_BUILDRUN_QUERY, Named("preview-all"));
    EXPECT_EQ(Wait(user.Session().Query(none, CFG_CLASS_BUILDRUN_QUERY, Named("INVALID"))), 0u);
    EXPECT_TRUE(preview.Done());
}

// Those who ask are not told: they have time-outs of their own.
TEST_F(Cancels, QueriesThatComeToNoEndAreForgotten)
{
    User user(*this);
    for (int n = 0; n < 130; ++n)
        std::ofstream(Real("home/file" + std::to_string(n) + ".cfg")) << "#\n";
    const auto request = [&](uint32_t cid, const std::vector<Session::Condition> &conditions) {
        return user.Session().QueryRequest(Agent().NextTransNo(), cid, conditions, "");
    };
    ASSERT_EQ(Ask(Agent().Ask(request(CFG_CLASS_CFG_FILES, {}))).result, PLT_QUERY_MORE);
    Silent dbms(PLT_TYPE_DBMS);
    for (const char *name : {"preview-all", "INVALID"})
        CMF_SndMsg(PLT_CFG_PID, request(CFG_CLASS_BUILDRUN_QUERY, Named(name)).release());
    ASSERT_TRUE(Run([&] { return dbms.got.size() == 2; }, 0));
    const uint32_t &waiting = Local()->pstWaitQueue[CFG_GetRealVrCtrlCB(0, 0, Local())->AppQID].stMsgList.uiCount;
    EXPECT_EQ(waiting, 3u);
    EXPECT_TRUE(Run([&] { return waiting == 1; }, CFG_BUILDRUN_QUERY_WAIT_MS + 1000));
    EXPECT_TRUE(Run([&] { return waiting == 0; }, 3600000));
}

TEST_F(Cancels, AnActionThatTimesOutTakesNoOtherWithItsNumbersAlong)
{
    User user(*this);
    board::Agent &second = Host().Line();
    Silent dbms(PLT_TYPE_DBMS);
    const auto act = [&](board::Agent &agent, uint32_t cid, board::Bytes record) -> board::Task<board::Reply> {
        DMS_MSG *made = nullptr;
        CMF_CreateInitMsg(CFG_APPCFGI_ACTION, agent.Id(), &made);
        made->uiTransNoBe = __builtin_bswap32(501);
        CMF_SetSessionID(made, user.Id());
        CMF_AddAtom(made, CFG_ATOM_ACTION, cid, record.size(), record.data(), 1);
        co_return co_await agent.Ask(board::Message(made));
    };
    const CFG_SAVE_REC record{};
    auto save = act(second, CFG_ACTION_SAVE, board::BytesOf(record));
    EXPECT_FALSE(Run([&] { return save.Done(); }, CFG_SAVE_WAIT_MS - 60000));
    auto later = act(Agent(), CFG_ACTION_SAVE, board::BytesOf(record));
    EXPECT_EQ(Wait(std::move(save), 120000).result, CFG_ERR_SAVE_FAILED);
    EXPECT_FALSE(later.Done());
    EXPECT_EQ(Wait(std::move(later), CFG_SAVE_WAIT_MS).result, CFG_ERR_SAVE_FAILED);
}

TEST_F(Cancels, ACheckpointThatTheDbmsNeverWritesHoldsNoLock)
{
    User user(*this), other(*this);
    Silent dbms(PLT_TYPE_DBMS);
    const CFG_USER_LABEL_CKP_REC record{.szLabel = "mine"};
    EXPECT_EQ(Ask(user.Session().Perform(CFG_ACTION_USER_LABEL_CKP, board::BytesOf(record)), 7200000).result,
              CFG_ERR_MSG_PROC_TIME_OUT);
    EXPECT_EQ(other.Lock(), 0u);
}

TEST_F(Cancels, AListingEndsNoOtherRequest)
{
    User user(*this);
    const uint32_t ofSave = Agent().NextTransNo() + 1;
    auto question = user.Session().Save("x.cfg");
    auto save = Later(question);
    const std::string number(reinterpret_cast<const char *>(&ofSave), sizeof ofSave);
    EXPECT_EQ(
        Ask(Agent().Ask(user.Session().QueryRequest(Agent().NextTransNo(), CFG_CLASS_CFG_FILES, {}, number))).result,
        PLT_QUERY_FAILED);
    EXPECT_EQ(Wait(std::move(save), 60000).result, 0u);
}

TEST_F(Cancels, AnAgentAbortsItsTrialAndHearsOfOneThatRanOut)
{
    User user(*this), other(*this);
    ASSERT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    ASSERT_EQ(user.Commit({.kind = 3, .trialSeconds = 60}), 0u);
    const CFG_ABORT_TRIAL_REC record{.usTargetSession = user.Id()};
    auto abort = [&](User &who) {
        return Ask(who.Session().Perform(CFG_ACTION_ABORT_TRIAL, board::BytesOf(record)), 10000).result;
    };
    EXPECT_EQ(abort(other), CFG_ERR_TESTRUN_NO_PERMISSION);

    // While an application is given its data, nothing may change.
    {
        Silent application(PLT_TYPE_APPCFG);
        auto objects = Host().App().FetchObjects();
        ASSERT_TRUE(Run([&] { return !application.got.empty(); }, 1000));
        EXPECT_EQ(abort(user), CFG_ERR_SYSTEM_LOCKED);
        EXPECT_THAT(Running(), HasSubstr("mtu 9100"));
    }
    Restart();

    std::vector<uint32_t> heard;
    Agent().OnNotice([&](const board::Agent::Notice &notice) { heard.push_back(notice.code); });
    User again(*this);
    for (const bool byHand : {true, false}) {
        ASSERT_EQ(again.Edit("port port2 mtu 9200"), 0u);
        ASSERT_EQ(again.Commit({.kind = 3, .trialSeconds = 60}), 0u);
        const CFG_ABORT_TRIAL_REC own{.usTargetSession = again.Id()};
        if (byHand)
            EXPECT_EQ(Ask(again.Session().Perform(CFG_ACTION_ABORT_TRIAL, board::BytesOf(own)), 10000).result, 0u);
        else
            Run([] { return false; }, 65000);
        EXPECT_THAT(Running(), Not(HasSubstr("mtu 9200")));
        EXPECT_EQ(std::ranges::count(heard, CFG_INFO_TRIAL_ABORT_BEGUN), byHand ? 0 : 1);
    }
}

} // namespace
