// A board whose operator commits, saves and chooses startup files.
#pragma once
#include <filesystem>
#include <fstream>

#include "board/console/start.h"
#include "board/language/configuration_file.h"
#include "file/save/save.h"
#include "query/action.h"
#include "tests/fixture/board.h"

// Gives a test short, blocking steps on one simulated board. Once wraps a request in a session of
// its own, waits for the answer and ends the session again; Save, SaveAs and Choose go through it
// and return the result code for the test to judge. Commit and Settle check their results
// themselves. Settle leaves the running configuration one commit ahead of the startup file.
class SavedBoard : public BoardScenario
{
protected:
    static constexpr uint32_t ENOUGH_MS = 60000;

    // The condition never holds, so Run cannot end early and the full time goes by.
    void Pass(uint32_t ms)
    {
        Run([] { return false; }, ms);
    }
    template <class Request> uint32_t Once(Request request)
    {
        User user(*this);
        const uint32_t result = Ask(request(user.Session()), ENOUGH_MS).result;
        user.End();
        return result;
    }
    void Commit(const std::string &line)
    {
        User user(*this);
        EXPECT_EQ(user.Edit(line), 0u) << line;
        EXPECT_EQ(user.Commit(), 0u) << line;
        Pass(200); // a save that the commit sets off
        user.End();
    }
    uint32_t Save(const std::string &name)
    {
        return Once([&](board::Session &session) { return session.Save(name); });
    }
    uint32_t SaveAs(uint8_t type, const std::string &name = "")
    {
        CFG_SAVE_REC record{.ucSaveType = type};
        // One byte less than the field holds, and the record starts out zeroed: a name that is too
        // long is cut, but stays terminated.
        name.copy(record.szFileName, sizeof record.szFileName - 1);
        return Once([&](board::Session &session) {
            return session.Act(CFG_ACTION_SAVE, board::BytesOf(record), CFG_SAVE_FIELD_NUM);
        });
    }
    uint32_t Choose(const std::string &name)
    {
        return Once([&](board::Session &session) { return session.SetStartup(name); });
    }
    // A board in use: "port saved" is in its startup file, and "port unsaved" on top of it.
    void Settle(const std::string &name, const std::string &suffix = "")
    {
        // The first save only makes a file that can be chosen; the second one puts "port saved"
        // into it.
        EXPECT_EQ(Save(name), 0u);
        EXPECT_EQ(Choose(name), 0u);
        Commit("port saved" + suffix);
        EXPECT_EQ(Save(name), 0u);
        Commit("port unsaved" + suffix);
    }
    static std::string TextOf(const std::string &path)
    {
        std::string text;
        board::ReadTextFile(path, text);
        return text;
    }
};
