// The databases of a board without its component: what the partners work on.
#pragma once
#include <gmock/gmock.h>

#include "board/language/configuration_file.h"
#include "cfg.h"
#include "tests/fixture/paths.h"
#include "tests/platform/model/board_test.h"

// Lets a test feed configuration lines to a session as commands and compare the resulting
// configurations as text. Insert parses a line against the session's candidate and hangs the
// resulting block in the session's object tree; Edit does the same, then has that object
// processed. Both leave the bytes in the shared block member.
class DatabaseTest : public BoardTest
{
protected:
    void SetUp() override
    {
        BoardTest::SetUp();
        char root[256] = "";
        QEB_GetCommonRootPath(root, sizeof root);
        std::filesystem::create_directories(std::string(root) + "/data");
        // Without copy options this throws if the target file already exists, so the root has to
        // start without one.
        std::filesystem::copy(folder + "/base_config.dat", std::string(root) + "/data/base_config.dat");
    }
    std::vector<const char *> Sources() const override
    {
        return {SourcePath("platform/model/component.model"), SourcePath("tests/board/data/all_types.model")};
    }

    // Adds a command to the session's objects, and writes it into its candidate.
    uint32_t Insert(uint16_t session, const std::string &line)
    {
        board::Configuration mine{rdb, CandidateOf(session)};
        std::string mistake;
        std::optional<board::Command> command = board::ReadCommand(line, mine, mistake);
        EXPECT_TRUE(command) << line << ": " << mistake;
        block = board::BlockOf(*command, mine);
        uint32_t root = 0, object = 0;
        DEP_OBJ_ITER *iterator = DEP_ObjIterConstruct(1, 8, DEP_ObjIterInsertObj);
        EXPECT_EQ(DEP_ObjDepInsertObjByRole(session, 0, 0, nullptr, iterator, &root, nullptr), 0u);
        // The id returned by the first insertion is passed here, placing the command's object
        // beneath that root.
        EXPECT_EQ(DEP_ObjDepInsertObjByRole(session, root, 0, reinterpret_cast<DEP_OBJ_BLOCK *>(block.data()), nullptr,
                                            &object, nullptr),
                  0u);
        return object;
    }
    // Returns the result of processing, not the object id that Insert gives.
    uint32_t Edit(uint16_t session, const std::string &line)
    {
        uint32_t object = Insert(session, line);
        return CMF_ConfigObjMsgProcess(nullptr, DEP_GetSessionCB(session), object,
                                       reinterpret_cast<const CFG_CFGI_BLOCK *>(block.data()), nullptr);
    }
    // Kept as a member because Edit reads it after Insert has returned; the next Insert replaces
    // it, so earlier pointers into it must not be reused.
    std::vector<uint8_t> block; // of the last command

    static std::string Difference(const board::Configuration &from, const board::Configuration &to)
    {
        std::string text;
        // Every reported line gets a newline, so "a" and "b" become "a\nb\n", and no reported
        // lines give an empty string.
        board::WriteDifference(from, to, [&](const std::string &line) { text += line + "\n"; });
        return text;
    }
    static std::string Text(const board::Configuration &configuration)
    {
        std::string text;
        board::BaseConfiguration base("test_base");
        board::WriteConfiguration(base.Get(), configuration, [&](const std::string &line) { text += line + "\n"; });
        return text;
    }
};
