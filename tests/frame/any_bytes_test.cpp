// Inputs that once did harm (tests/fuzz/entry.cpp found them), replayed.
#include "tests/fixture/any_bytes.h"
#include "tests/fixture/paths.h"

#include <filesystem>
#include <fstream>
#include <iterator>

TEST(AnyBytes, DoesNoHarm)
{
    for (const auto &entry : std::filesystem::directory_iterator(SourcePath("tests/frame/data/entry"))) {
        SCOPED_TRACE(entry.path().filename().string());
        std::ifstream file(entry.path(), std::ios::binary);
        std::vector<char> bytes{std::istreambuf_iterator<char>(file), {}};
        AnyBytes().Feed({reinterpret_cast<const uint8_t *>(bytes.data()), bytes.size()});
    }
}
