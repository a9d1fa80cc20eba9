/*
 * Reads configuration files back as text, from a plain file or its zipped copy, and compares what
 * arrives with what was put there. ReadAll joins the answers until the reader reports the end, so
 * the places where answers break do not matter to an expectation. Further tests try the section
 * filter, the check of lines against a user, the character check and the removal of labels.
 */
#include "query/text_reader.h"

#include <algorithm>

#include "frame/failure.h"
#include "tests/fixture/component.h"

namespace
{

class TextReaderTest : public ComponentTest
{
protected:
    // Everything that a query gets of a file, answer by answer.
    std::string ReadAll(const std::string &path, bool zip, CFG_QUERY_LINE_FILTER *filter = nullptr)
    {
        FILE *file = zip ? nullptr : CMF_VFS_FOpen(path.c_str(), "r");
        // Made for a plain file too, since SMP_UnZipEnd gets the block either way. The floor of 8
        // keeps it from being empty.
        Block<uint8_t> block(NewBlock<uint8_t>(pstLocal, std::max(SMP_GetZipCbSize(), 8u)));
        if (zip) {
            EXPECT_EQ(SMP_UnZipStart(block.get(), path.c_str()), 0u);
        }
        std::string all;
        // The limit of 100 answers makes a reader that does not report its end fail a comparison
        // instead of hanging the test.
        for (uint32_t end = 0, answers = 0; !end && answers < 100; ++answers) {
            char text[2052];
            // Goes in as the room and comes back as the length with its closing zero, so it is set
            // anew for each answer.
            uint32_t size = sizeof text;
            uint32_t result =
                zip ? CFG_GetTxtContextFromZipExtend(block.get(), text, SESSION, &size, &end, filter, pstLocal)
                    : CFG_GetTxtContextExtend(file, text, &size, &end, filter, pstLocal);
            EXPECT_EQ(result, 0u);
            EXPECT_EQ(size, strlen(text) + 1);
            all += text;
        }
        SMP_UnZipEnd(block.get());
        if (file)
            CMF_VFS_FClose(file);
        return all;
    }
    static constexpr uint16_t SESSION = 40;
    static constexpr char TEXT[] = "/mnt/reader.cfg", ZIP[] = "/mnt/reader.zip";
};

TEST_F(TextReaderTest, AFileArrivesWholeWithoutItsCheckSums)
{
    // The wanted lines make 11 + 2002 + 2690 = 4703 characters, and an answer holds at most 2051
    // beside its zero, so at least three answers are needed.
    std::string wanted = "sysname a\r\n" + std::string(2000, 'x') + "\r\n";
    for (int line = 0; line < 200; ++line)
        wanted += "port port" + std::to_string(line) + "\r\n";
    Put(TEXT, "#CfgFileCrc:1234\r\n" + wanted + "!CfgFileCrc:5\r\n!CfgFileHmac:12ab\r\nlast");
    ASSERT_EQ(KEL_Zip(TEXT, ZIP, 0, 0), 0u);
    EXPECT_EQ(ReadAll(TEXT, false), wanted + "last");
    EXPECT_EQ(ReadAll(ZIP, true), wanted + "last");
}

TEST_F(TextReaderTest, TheSectionOfAVirtualSystemEndsAtTheNextOne)
{
    for (const std::string end : {"\r\n", "\n"}) { // fetched, and as the board writes it
        // The filter's header ends in \r\n in both rounds, so in the second it has to match a line
        // that ends in \n alone.
        Put(TEXT, "first" + end + "switch vsys abc" + end + "port a" + end + "switch vsys xyz" + end + "port b" + end);
        CFG_QUERY_LINE_FILTER filter{.szHeader = "switch vsys abc\r\n", .szPrefix = "switch vsys"};
        filter.uiHeaderLen = static_cast<uint32_t>(strlen(filter.szHeader));
        filter.uiPrefixLen = static_cast<uint32_t>(strlen(filter.szPrefix));
        filter.pfnFilter = CFG_FilterSpecSectionCmdLine;
        EXPECT_EQ(ReadAll(TEXT, false, &filter), "switch vsys abc" + end + "port a" + end);
    }
}

TEST_F(TextReaderTest, AUserSeesOnlyTheLinesThatHeMay)
{
    AddSession(SESSION);
    Put(TEXT, "port a\r\nsecret b\r\nport c\r\n");
    ASSERT_EQ(KEL_Zip(TEXT, ZIP, 0, 0), 0u);
    uint32_t (*refuseSecrets)(const char *, const char *) = [](const char *, const char *line) {
        return strstr(line, "secret") ? 1u : 0u;
    };
    // A result of 1 holds the line back. The slot is cleared below so that the function does not
    // stay behind for other tests.
    DEP_GetEamSoHandle()[1] = reinterpret_cast<void *>(refuseSecrets);
    EXPECT_EQ(ReadAll(ZIP, true), "port a\r\nport c\r\n");
    DEP_GetEamSoHandle()[1] = nullptr;
}

TEST_F(TextReaderTest, OnlyTextPassesTheCharacterCheck)
{
    for (bool good : {true, false}) {
        Put(TEXT, good ? "port a\r\n" : "port \x07\r\n");
        ASSERT_EQ(KEL_Zip(TEXT, ZIP, 0, 0), 0u);
        EXPECT_EQ(CFG_CheckTextFileCharacter(TEXT, pstLocal), good);
        EXPECT_EQ(CFG_CheckTextFileCharacter(ZIP, pstLocal), good);
    }
    EXPECT_FALSE(CFG_CheckTextFileCharacter("/mnt/none.cfg", pstLocal));
}

TEST_F(TextReaderTest, LabelsAtTheHeadOfALineAreTaken)
{
    char out[CFG_TEXT_LINE_SIZE];
    for (auto [line, left] :
         {std::pair{"<one> port a <b>", "port a <b>"}, {"port <one> a", "port <one> a"}, {"", ""}}) {
        CFG_FilterRollbackTagOfCmdLineHeader(line, out, nullptr);
        EXPECT_STREQ(out, left);
    }
}

} // namespace
