// A fresh board folder for one test, and short ways to look into its files.
#pragma once
#include <gtest/gtest.h>
#include <stdlib.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "platform/system/system.h"

struct BoardFolder : testing::Test {
    std::string folder, run;

    void SetUp() override
    {
        // In memory when there is such a disk: what is flushed then costs no time.
        folder = access("/dev/shm", W_OK) == 0 ? "/dev/shm/qbXXXXXX" : "/tmp/qbXXXXXX";
        ASSERT_NE(mkdtemp(folder.data()), nullptr);
        run = folder + "/qebv8/os/run/";
        ASSERT_EQ(PLT_BoardOpen(folder.c_str()), 0);
    }
    void TearDown() override
    {
        PLT_SetDiskFree(UINT32_MAX);
        std::filesystem::remove_all(folder);
    }

    // Paths are those of the component: relative ones lie below the running system.
    static std::string Real(const std::string &path)
    {
        char szReal[512];
        EXPECT_EQ(PLT_RealPath(path.c_str(), szReal, sizeof(szReal)), 0) << path;
        return szReal;
    }
    static void Put(const std::string &path, const std::string &content)
    {
        std::ofstream(Real(path), std::ios::binary) << content;
    }
    static std::string Content(const std::string &path)
    {
        std::ifstream file(Real(path), std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    static bool Exists(const std::string &path) { return std::filesystem::exists(Real(path)); }
};
