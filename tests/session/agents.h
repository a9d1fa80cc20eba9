// The component as far as its sessions reach, with its databases and the partners that hold
// candidate data, and agents that ask it by message.
#pragma once
#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "board/partners.h"
#include "board/session.h"
#include "frame/local_data.h"
#include "session/session.h"

class SessionTest : public testing::Test
{
protected:
    void SetUp() override;
    void TearDown() override;

    // Lets the board work until the task is done; its result, or 0xFFFFFFFF when no answer came.
    template <class T> static T Wait(board::Task<T> task)
    {
        PLT_RunUntilIdle(5000);
        return task.Done() ? std::move(task.Value()) : T(0xFFFFFFFF);
    }
    // The result of a question, which the call asks.
    static board::Task<uint32_t> ResultOf(std::function<board::Asker::Question()> call)
    {
        board::Asker::Question question = call(); // named: it may be given up while it waits
        board::Reply reply = co_await question;
        co_return reply.result;
    }
    // Opens a session; the result is that of the request.
    uint32_t Open(board::Session &session, board::Session::Description description = {})
    {
        return Wait(session.Open(std::move(description)));
    }

    // How many sessions there are beside the component's reserved ones.
    static uint32_t SessionNum();
    static uint16_t StateOf(const board::Session &session);
    static std::string Real(const std::string &path);

    std::unique_ptr<board::Partner> ecm, dbms; // a test may put others in their place
    CFG_LOCAL_DATA *pstLocal = nullptr;
    CFG_VR_CTRL_CB *pstDomain = nullptr;
    std::string folder;
};
