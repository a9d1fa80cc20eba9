// Sessions that edit, with the component's own handlers, databases and partners behind them.
#pragma once
#include <gmock/gmock.h>

#include <optional>

#include "board/language/configuration_file.h"
#include "commit/edit/edit_flow.h"
#include "frame/message/response.h"
#include "tests/fixture/agents.h"

// One command of a request: configuration text, and what the text cannot say.
struct Line {
    // Both constructors convert implicitly, so that a list can mix plain texts with lines that
    // carry more, as in {"port a", Line("bundle b").Operation(2)}.
    Line(const char *text) : text(text) {}
    Line(std::string text) : text(std::move(text)) {}
    Line &Father(uint16_t number)
    {
        father = number;
        return *this;
    }
    Line &Flags(uint8_t value)
    {
        flags = value;
        return *this;
    }
    Line &Operation(uint16_t value)
    {
        operation = value;
        return *this;
    }
    std::string text;
    uint16_t father = 0;
    // These are added to the flags that the command has already; they cannot clear one.
    uint8_t flags = 0;
    // Left empty, it keeps the operation that the text stands for. Being optional, it can also
    // carry an explicit 0.
    std::optional<uint16_t> operation;
};

// Opens a session that is ready to edit before each test. Request turns text into a message, Send
// and Edit deliver it, and Failures and Changes show the outcome as text that a test can compare.
class EditTest : public SessionTest
{
protected:
    void SetUp() override
    {
        SessionTest::SetUp();
        ASSERT_EQ(CFG_OptInit(pstLocal), CFG_OK);
        ASSERT_EQ(CfgWFlowTmpltCreate(pstLocal), CFG_OK);
        // Both partners are marked as ready before the session opens, as no real start has brought
        // them there.
        pstLocal->DbmsState = pstLocal->AdmState = CFG_PARTNER_DATA_READY;
        agent.emplace();
        session.emplace(*agent);
        ASSERT_EQ(Open(*session), CFG_OK);
        ASSERT_EQ(Begin(), CFG_OK);
    }
    void TearDown() override
    {
        // The session was built from the agent and has to go first.
        session.reset();
        agent.reset();
        // Work flows that a test has left in the sessions are destroyed ahead of the templates.
        for (CFG_SESSION_CB &stSession : Sessions())
            CfgWFlowDestory(pstLocal, stSession.apWorkFlow, 1, stSession.usSsnId);
        CfgWFlowTmpltDestory(pstLocal);
        SessionTest::TearDown();
    }

    uint32_t Begin(bool oneStage = false)
    {
        return Wait(ResultOf([=, this] { return session->Begin(oneStage); }));
    }

    // The request, ready to be sent. Its commands are written for the configuration as it is now.
    board::Message Request(const std::vector<Line> &lines, uint8_t mode = CFG_EDIT_MODE_CONTINUE)
    {
        board::Configuration mine = Candidate();
        board::Writer request(agent->Id(), CFG_CFGI_EDIT_CONFIG, session->Id(), agent->NextTransNo());
        for (const Line &line : lines) {
            std::string mistake;
            std::optional<board::Command> command = board::ReadCommand(line.text, mine, mistake);
            EXPECT_TRUE(command) << line.text << ": " << mistake;
            // EXPECT_TRUE only records the failure, and ASSERT_TRUE cannot be used in a function
            // that returns a value, so the way out is taken by hand.
            if (!command)
                return nullptr;
            std::vector<uint8_t> block = board::BlockOf(*command, mine);
            // The head is copied out of the bytes, changed and stored again, which avoids access
            // through a pointer that may not be aligned.
            auto head = model::Load<DEP_OBJ_BLOCK>(block.data());
            head.usFatherBlockNo = line.father;
            head.ucFlags |= line.flags;
            head.usOptType = line.operation.value_or(head.usOptType);
            model::Store(block.data(), head);
            request.AddWhole(block, 1);
        }
        return request.Set(offsetof(CFG_CFGI_MSG_HDR, usTransType), mode).Take();
    }
    // The message is taken by value, so that it lives in the coroutine for as long as that needs
    // it.
    board::Task<board::Reply> Send(board::Message request) { co_return co_await agent->Ask(std::move(request)); }

    // Sends a request and lets the board work. The answer stays in `reply`.
    uint32_t Edit(const std::vector<Line> &lines, uint8_t mode = CFG_EDIT_MODE_CONTINUE)
    {
        board::Task<board::Reply> task = Send(Request(lines, mode));
        PLT_RunUntilIdle(20000);
        EXPECT_TRUE(task.Done()) << "no answer";
        // A missing answer becomes UINT32_MAX, so a test that expects 0 fails here too and does
        // not read the reply of an earlier edit.
        reply = task.Done() ? std::move(task.Value()) : board::Reply{UINT32_MAX};
        return reply.result;
    }

    // The commands that the answer names as failed: "3:202a0030 ".
    std::string Failures() const
    {
        std::string text;
        message::View view(reply.message.get());
        for (message::Walk walk(view); walk; ++walk) {
            // An answer may hold other blocks between the results. Results with code 0 are passed
            // over as well, so the text is empty when nothing has failed.
            if (walk.Head().type != CFG_BLOCK_RESULT)
                continue;
            auto result = message::Load<CFG_CFGI_RESULT>(walk.Value());
            char one[32];
            snprintf(one, sizeof one, "%u:%x ", result.usAtomSeq, result.uiRetCode);
            text += result.uiRetCode ? one : "";
        }
        return text;
    }

    CFG_SESSION_CB &Record() { return *DEP_GetSessionCB(session->Id()); }
    board::Configuration Candidate()
    {
        board::Configuration mine;
        DEP_SessionGetDBID(session->Id(), &mine.cdb, &mine.db);
        return mine;
    }
    // What the session has changed, as commands.
    std::string Changes()
    {
        std::string text;
        board::Configuration mine = Candidate();
        // The session's database alone is compared with the same one together with the session's
        // changes. Each differing command takes a line, and without changes the text is empty.
        board::WriteDifference({mine.db}, mine, [&](const std::string &line) { text += line + "\n"; });
        return text;
    }
    uint32_t Atoms() { return DEP_SessionGetAtomNum(session->Id()); }

    // Declared ahead of the session, so that it is destroyed after it even if SetUp stops halfway.
    std::optional<board::Agent> agent;
    std::optional<board::Session> session;
    board::Reply reply;
};
