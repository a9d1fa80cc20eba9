// The databases of a board without its component: what the partners work on.
#pragma once
#include <gmock/gmock.h>

#include "board/configuration_file.h"
#include "cfg.h"
#include "tests/platform/model/board_test.h"

class DatabaseTest : public BoardTest
{
protected:
    void SetUp() override
    {
        BoardTest::SetUp();
        char root[256] = "";
        QEB_GetCommonRootPath(root, sizeof root);
        std::filesystem::create_directories(std::string(root) + "/data");
        std::filesystem::copy(folder + "/base_config.dat", std::string(root) + "/data/base_config.dat");
    }
    std::vector<const char *> Sources() const override { return {TEST_DATA "/all_types.model"}; }

    static std::string Difference(const board::Configuration &from, const board::Configuration &to)
    {
        std::string text;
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
