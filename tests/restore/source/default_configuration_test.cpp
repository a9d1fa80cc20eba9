// Which default configuration the logical system gets.
#include "tests/restore/board.h"

#include <filesystem>

#include "restore/source/default_configuration.h"

namespace
{

constexpr char PROGRAM[] = "../conf/default.cfg", OWNER[] = "data/startup_default.conf";
constexpr uint32_t POLICY_OWNER_ONLY = 91;
// Stands for a case that leaves the product mode as the start has set it; 0 could not do so,
// because it is a mode that is tested.
constexpr uint32_t NO_MODE = UINT32_MAX;

// The files are written after the start, so it is the call below that has to find them. Two files
// are joined with a line of # between them, unless the policy lets the owner's replace the
// program's.
TEST_F(BoardTest, TheDefaultConfigurationComesFromTheProgramAndTheOwner)
{
    // The lines before, between and after the sections would show up in the result if more than
    // the wanted section were taken.
    const std::string sections = "before\r\n!Router function begin\r\nrouted\r\n!Router function end\r\n"
                                 "!Transport function begin\r\ncarried\r\n!Transport function end\r\nafter\r\n";
    // Without its end marker a section is not cut out: the whole text is expected, marker
    // included.
    const std::string open = "before\r\n!Router function begin\r\nrouted\r\n";
    const struct {
        const char *szWhat;
        std::string program, owner; // empty: there is no such file
        uint32_t uiOwnerOnly, uiMode;
        std::string expected; // empty: there is no default
        bool bMerged, bOwners;
    } CASES[] = {
        {"neither", "", "", 0, NO_MODE, "", false, false},
        {"the program's", "program\r\n", "", 0, NO_MODE, "program\r\n", false, false},
        {"the owner's", "", "owner\r\n", 0, NO_MODE, "owner\r\n", false, true},
        {"both", "program\r\n", "owner\r\n", 0, NO_MODE, "program\r\n\r\n#\r\nowner\r\n", true, false},
        {"both, but the owner's replaces", "program\r\n", "owner\r\n", 1, NO_MODE, "owner\r\n", false, true},
        {"the section of a router", "", sections, 0, 0, "routed\r\n", false, true},
        {"the section of any other product", "program\r\n", sections, 0, 1, "program\r\n\r\n#\r\ncarried\r\n", true,
         false},
        {"a section without end", "", open, 0, 0, open, false, true},
        {"no section for the product", "", "owner\r\n", 0, 1, "owner\r\n", false, true},
    };
    for (const auto &stCase : CASES) {
        SCOPED_TRACE(stCase.szWhat);
        // Both go before the start, so no case sees the files of the one before.
        std::filesystem::remove(Real(PROGRAM));
        std::filesystem::remove(Real(OWNER));
        ASSERT_EQ(Start(), CFG_OK);
        if (!stCase.program.empty())
            Put(PROGRAM, stCase.program);
        if (!stCase.owner.empty())
            Put(OWNER, stCase.owner);
        SetValue(TABLE_POLICY, POLICY_OWNER_ONLY, stCase.uiOwnerOnly);
        if (stCase.uiMode != NO_MODE)
            SetValue(TABLE_SPECIFICATION, CFG_SPEC_PRODUCT_MODE, stCase.uiMode);

        char szPath[256] = "", szName[128] = "";
        const uint32_t uiRet =
            CFG_PrepareVs0DefaultCfgForRestore(szPath, sizeof(szPath), szName, sizeof(szName), pstLocal);
        EXPECT_EQ(uiRet == CFG_OK, !stCase.expected.empty());
        // The path is read only after a success, as there is no file to compare otherwise.
        EXPECT_EQ(uiRet == CFG_OK ? Content(szPath) : "", stCase.expected);
        // At most one of the two flags is set: merged when both files went in, the owner's when
        // that file alone was used.
        EXPECT_EQ(pstDomain->IsMergeDefCfgRestore, stCase.bMerged);
        EXPECT_EQ(pstDomain->IsStartupDefCfgRestore, stCase.bOwners);
    }
}

} // namespace
