// The board's application fetches its files from the board's ADM.
#include <filesystem>
#include <fstream>

#include "query/application/application_database.h"
#include "query/application/file_request.h"
#include "query/application/file_request_repeat.h"
#include "tests/fixture/board.h"
#include "tests/fixture/disk.h"
#include "tests/query/silent.h"

namespace
{

// Runs each test for both kinds of file, and checks that a fetch leaves no session and no lock
// behind.
class FileFetch : public BoardScenario, public testing::WithParamInterface<uint16_t>
{
protected:
    void SetUp() override
    {
        BoardScenario::SetUp();
        // The board gets a second to settle before its sessions are counted.
        Run([] { return false; }, 1000);
        sessions = Local()->SysTempSsnCounter;
    }
    // Empty: the application was refused.
    std::string Fetch(uint32_t ms = 0)
    {
        // The starting text differs from an empty path, so a refusal can be told from an answer
        // that never came.
        std::string path = "no answer";
        EXPECT_EQ(Wait(Host().App().FetchFile(path, GetParam()), ms), 0u);
        return path;
    }
    static std::string Content(const std::string &path) { return FileContent(Real(path)); }
    void ExpectNothingHeld()
    {
        EXPECT_EQ(Local()->SysTempSsnCounter, sessions);
        // The lock can be had only if the fetch has let go of its own.
        EXPECT_EQ(User(*this).Lock(), 0u);
    }
    uint16_t sessions = 0;
};

TEST_P(FileFetch, GivesWhatIsInForce)
{
    const std::string first = Content(Fetch());
    EXPECT_NE(first, "");
    ASSERT_EQ(User(*this, true).Edit("port port7"), 0u);
    // Right after a change, the codes still come from the kept answer, while the databases must
    // already differ.
    EXPECT_EQ(Content(Fetch()) == first, GetParam() == CFG_BLOCK_VERICODE_FILE) << "codes are made once in a while";
    // Once the kept answer has expired, both kinds must show the change.
    Run([] { return false; }, CFG_KEPT_ANSWER_MS + 1000);
    EXPECT_THAT(Content(Fetch()), testing::Not(testing::AnyOf(first, "")));
    if (GetParam() == CFG_BLOCK_VERICODE_FILE) {
        EXPECT_THAT(DebugDisplay(109), testing::HasSubstr(" 0x00000000    0x00000001    0x00000000 ")) << "reused once";
    }
    ExpectNothingHeld();
}

TEST_P(FileFetch, IsRefusedWhenTheDiskIsFull)
{
    PLT_SetDiskFree(0);
    EXPECT_EQ(Fetch(), "");
    PLT_SetDiskFree(UINT32_MAX);
    ExpectNothingHeld();
}

TEST_P(FileFetch, IsRefusedWhenTheAdmSaysNothing)
{
    Silent adm(PLT_TYPE_ADM);
    // Waits one second longer than the component does, so that its own time limit ends the fetch.
    EXPECT_EQ(Fetch(CFG_CFGFILE_WAIT_MS + 1000), "");
    ExpectNothingHeld();
}
INSTANTIATE_TEST_SUITE_P(EitherKind, FileFetch, testing::Values(CFG_BLOCK_APPDB_FILE, CFG_BLOCK_VERICODE_FILE));

} // namespace
