// A board of the product with scripts, templates and a slow application.
#pragma once
#include <fstream>

#include "board/language/configuration_file.h"
#include "checkpoint/clear/clear_record.h"
#include "frame/message/application_message.h"
#include "query/action.h"
#include "query/inner/inner_config.h"
#include "session/lock/lock.h"
#include "session/session.h"
#include "tests/fixture/board.h"

// The application sets an object by inner configuration. While devices are restored, requests with
// different parallel factors may be served side by side.
inline board::Task<uint32_t> ConfigureInside(board::Application &application, std::string line,
                                             uint32_t factor = UINT32_MAX)
{
    std::string mistake;
    const board::Command command = board::ReadCommand(line, board::Running(), mistake).value();
    const model::Row row = command.row.View();
    DMS_MSG *made = nullptr;
    CMF_CreateInitMsg(CFG_APPCFGI_INNER_CONFIG, application.Id(), &made);
    made->uiTransNoBe = __builtin_bswap32(application.NextTransNo());
    const uint32_t domain[] = {g_pstCfgThis->uiLrID, 0};
    CMF_AddBlock(made, CFG_BLOCK_INNER_DOMAIN, sizeof domain, domain);
    if (const uint32_t wait[] = {0, factor}; factor != UINT32_MAX)
        CMF_AddBlock(made, CFG_BLOCK_INNER_PARA, sizeof wait, wait);
    CMF_AddAtom(made, command.undo ? CFG_ATOM_DELETE : CFG_ATOM_CREATE, row.Class().uiCid, row.Class().uiRecLen,
                row.Values().data(), row.Class().usFieldNum);
    board::Reply reply = co_await application.Ask(PLT_CFG_PID, board::Message(made));
    co_return reply.result;
}

// Clears the configuration of port a.
inline board::Asker::Question ClearPort(board::Session &session)
{
    CFG_CLEAR_IF_CFG_ACTION record{};
    CopyText(record.szIfName, "a");
    strcpy(reinterpret_cast<char *>(record.aucData80), "undo port a\n");
    return session.Act(CFG_ACTION_CLEAR_PART, board::BytesOf(record), 8);
}

template <class Scenario> class Scripted : public Scenario
{
protected:
    Scripted() { this->models = board::ScriptedProduct(); }
    ~Scripted() override { unsetenv("PLT_DEP_SETTINGS"); }
    // Lines of the product's file of settings.
    virtual std::string Settings() const { return ""; }
    void BeforeStart() override
    {
        std::ofstream(this->folder + "/settings") << Settings();
        setenv("PLT_DEP_SETTINGS", (this->folder + "/settings").c_str(), 1);
    }

    // Requests whose answers the test does not wait for at once.
    static board::Task<uint32_t> Commit(User &user, board::Session::CommitWish wish = {})
    {
        board::Reply reply = co_await user.Session().Commit(wish);
        co_return reply.result;
    }
    static board::Task<uint32_t> Edit(User &user, std::string line)
    {
        board::Reply reply = co_await user.Session().Edit(std::move(line));
        co_return reply.result;
    }
    // Message by message, until the session is in that state.
    static bool StepTo(const User &user, uint16_t state)
    {
        while (StateOf(user) != state && PLT_Step())
            ;
        return StateOf(user) == state;
    }

    static uint16_t StateOf(const User &user) { return DEP_GetSessionCB(user.Id())->usState; }
    // What the session has not committed, as commands.
    static std::string Changes(const User &user)
    {
        std::string text;
        const board::Configuration mine = board::ViewOf(user.Id());
        if (mine.cdb != PLT_DB_NONE)
            board::WriteDifference(mine.Committed(), mine, [&](const std::string &line) { text += line + "\n"; });
        return text;
    }
    bool IsLocked() const
    {
        CFG_LOCK_CB *lock = nullptr;
        return CFG_WhoLockRDB(this->Local()->uiLrID, 0, this->Local(), &lock) || lock->usExclusiveNum ||
               lock->usShareNum;
    }
};

using ScriptedBoard = Scripted<BoardScenario>;
