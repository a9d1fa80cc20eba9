#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <vector>

#include "tests/fixture/paths.h"
#include "tests/fuzz/message.h"

// Messages that once were too much for a reader (found by tests/fuzz/message.cpp), and one of
// each kind, cut off at every place. They prove most under the address sanitizer.
TEST(DamagedMessages, AreReadWithoutHarm)
{
    int read = 0;
    for (const auto &entry : std::filesystem::directory_iterator(SourcePath("tests/platform/message/data"))) {
        std::ifstream file(entry.path(), std::ios::binary);
        std::vector<uint8_t> bytes{std::istreambuf_iterator<char>(file), {}};
        for (size_t size = bytes.size(); size > 0; size--, read++)
            damaged::ReadEverything(bytes.data(), size);
    }
    EXPECT_GT(read, 0);
}
