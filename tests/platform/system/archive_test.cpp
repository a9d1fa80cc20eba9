/*
 * Packs, reads and unpacks archives in a board folder of its own for each test, and checks result
 * codes as well as what is left on disk. Archives come either from the platform's own packer or,
 * through libzip, from a foreign one with names, modes and sizes that the packer would not
 * produce. The same file is often given to several readers, which have to agree on it. Refusals
 * are checked together with the absence of output, since a refused archive must leave nothing half
 * done.
 */
#include <zip.h>

#include <filesystem>

#include "platform/system/startup_package.h"
#include "tests/fixture/paths.h"
#include "tests/platform/system/board_folder.h"
#include "tests/platform/system/read_archive.h"

namespace
{

constexpr uint32_t NO_FILE = 0x8019002C, INVALID = 0x00800211, TOO_LARGE = 0x2082015A;

struct Archive : BoardFolder {
    // A foreign archive, with any names and attributes.
    std::string Foreign(std::initializer_list<std::pair<const char *, std::string>> members, uint32_t uiMode = 0100644)
    {
        std::string path = run + "home/foreign.zip";
        // Truncates, so each call replaces the foreign archive of the call before.
        zip_t *pZip = zip_open(path.c_str(), ZIP_CREATE | ZIP_TRUNCATE, nullptr);
        for (const auto &[szName, content] : members) {
            // libzip does not copy the buffer and reads it only in zip_close, so the contents have
            // to live until then. The caller's list does, as it lasts for the whole call.
            zip_source_t *pSource = zip_source_buffer(pZip, content.data(), content.size(), 0);
            int64_t llIndex = zip_file_add(pZip, szName, pSource, 0);
            EXPECT_GE(llIndex, 0);
            // The Unix mode stands in the upper 16 bits of the attributes. It decides what a
            // member is: 0100644 is a plain file, 0120777 a symbolic link.
            zip_file_set_external_attributes(pZip, static_cast<uint64_t>(llIndex), 0, ZIP_OPSYS_UNIX, uiMode << 16);
        }
        EXPECT_EQ(zip_close(pZip), 0);
        return path;
    }
};

TEST_F(Archive, PackedFilesComeBack)
{
    Put("home/a.cfg", "sysname a\r\n");
    EXPECT_EQ(KEL_Zip("home/a.cfg", "home/a.cfg", 0, 1), 0u);
    EXPECT_TRUE(CMF_IsZipFile("home/a.cfg.zip"));
    EXPECT_FALSE(CMF_IsZipFile("home/a.cfg"));
    char szName[32];
    EXPECT_EQ(CMF_GetZipFileNameInZip("home/a.cfg.zip", szName, sizeof(szName)), 0u);
    EXPECT_STREQ(szName, "a.cfg");
    // A plain file where the target folder should be has to give an error and must not be
    // replaced.
    Put("home/out", "a file in the way");
    EXPECT_NE(KEL_Unzip("home/a.cfg.zip", "home/out", 0), 0u);
    KEL_DeleteFile("home/out");
    EXPECT_EQ(KEL_CreateDir("home/out"), 0u);
    // Longer than the packed content, so an unpacker that overwrites without truncating would
    // leave a tail behind.
    Put("home/out/a.cfg", "something longer that is replaced");
    EXPECT_EQ(KEL_Unzip("home/a.cfg.zip", "home/out", 0), 0u);
    EXPECT_EQ(Content("home/out/a.cfg"), "sysname a\r\n");
    EXPECT_EQ(KEL_Zip("home/none", "home/x.zip", 0, 1), NO_FILE);
    EXPECT_FALSE(Exists("home/x.zip"));
    EXPECT_EQ(KEL_Unzip("home/none.zip", "home/out", 0), NO_FILE);
}

TEST_F(Archive, AStartupFileWithItsChecksums)
{
    char szDir[256], szDirOut[256], szFile[256], szComment[89];
    ASSERT_EQ(CMF_GetTimestampDir(szDir, sizeof(szDir)), 0u);
    Put(std::string(szDir) + "config.dat", "database");
    Put(std::string(szDir) + "device.sys", "device");
    Put(std::string(szDir) + "qebcfg.cfg", "!Version = V1.0\r\n#\r\nsysname a\r\n");
    // A folder without files needs an entry of its own in the archive, or it would be lost on the
    // way.
    KEL_CreateDir((std::string(szDir) + "sub/empty").c_str());
    uint32_t uiCrc = 0, uiValue, uiLen;
    EXPECT_EQ(CMF_CalculateFileCRCCode((std::string(szDir) + "qebcfg.cfg").c_str(), &uiCrc), 0u);
    // The checksum in the comment is that of qebcfg.cfg in the first round and that of device.sys
    // in the second. Either one has to be accepted as a match.
    for (bool bWithDevice : {false, true}) { // both kinds of writers exist
        if (bWithDevice) {
            EXPECT_EQ(CMF_CalculateFileCRCCode((std::string(szDir) + "device.sys").c_str(), &uiCrc), 0u);
        }
        // The text has 12 + 8 + 12 + 8 = 40 characters, and the length handed over counts the zero
        // as well, 41.
        int iLen = sprintf_s(szComment, sizeof(szComment), "#DatFileCrc:%08x, BasePoint:00000001", uiCrc);
        EXPECT_EQ(KEL_ZipSetComment(szDir, "home/s.dat.zip", 1, 1, static_cast<uint32_t>(iLen) + 1, szComment), 0u);
        EXPECT_EQ(CMF_JudgeZipCRCMatch("home/s.dat.zip", &uiValue), 0u);
        EXPECT_EQ(uiValue, 1u);
    }
    std::string comment = szComment;
    // Holds the room on the way in and the used length with its zero on the way out. With 40
    // instead of 41 the call below is refused and does not cut the text.
    uiLen = sizeof(szComment);
    EXPECT_EQ(KEL_ZipGetComment("home/s.dat.zip", szComment, &uiLen), 0u);
    EXPECT_EQ(szComment, comment);
    EXPECT_EQ(uiLen, comment.size() + 1);
    uiLen = static_cast<uint32_t>(comment.size());
    EXPECT_NE(KEL_ZipGetComment("home/s.dat.zip", szComment, &uiLen), 0u) << "no room for it";

    EXPECT_TRUE(CFG_IsDatStartupFileValid("home/s.dat.zip", nullptr));
    EXPECT_EQ(CMF_GetZipFileNameInZip("home/s.dat.zip", szFile, sizeof(szFile)), 0u);
    // By name config.dat would come first, so the packer has to put the text in front on purpose.
    EXPECT_STREQ(szFile, "qebcfg.cfg") << "text readers take the first member";
    EXPECT_EQ(CMF_GetSpecStrFromConfigFile("home/s.dat.zip", "!Version = ", szFile, sizeof(szFile)), 0u);
    EXPECT_STREQ(szFile, "V1.0");
    EXPECT_EQ(CMF_GetSpecStrFromConfigFile("home/s.dat.zip", "!Versions", szFile, sizeof(szFile)), 0x202A0056u);
    EXPECT_EQ(CFG_GetCfgFileFromZipFile("home/s.dat.zip", szDirOut, szFile, nullptr), 0u);
    EXPECT_EQ(szFile, std::string(szDirOut) + "qebcfg.cfg");
    // Only the configuration text is taken out; the database stays in the archive until everything
    // is unpacked below.
    EXPECT_FALSE(Exists(std::string(szDirOut) + "config.dat"));
    EXPECT_EQ(KEL_Unzip("home/s.dat.zip", szDirOut, 0), 0u);
    EXPECT_EQ(Content(std::string(szDirOut) + "config.dat"), "database");
    EXPECT_TRUE(KEL_VFS_IsDirExist((std::string(szDirOut) + "sub/empty").c_str()));
}

TEST_F(Archive, TextIsReadCharacterByCharacter)
{
    std::string text;
    for (int i = 0; text.size() < 10000; i++)
        text += "line " + std::to_string(i) + "\r\n";
    Put("home/a.cfg", text);
    EXPECT_EQ(CMF_Zip("home/a.cfg", "home/a"), 0u);
    std::string block(SMP_GetZipCbSize(), '\0'), read;
    // Ending a block that was never started has to be harmless, as long as it is zeroed.
    SMP_UnZipEnd(block.data());
    EXPECT_EQ(SMP_UnZipStart(block.data(), "home/a.zip"), 0u);
    // A 0 stands for the end and for an error alike, so the comparison with the whole text is what
    // shows that nothing was cut short.
    while (uint8_t ucChar = SMP_GetCharFromZip(block.data()))
        read += static_cast<char>(ucChar);
    EXPECT_EQ(read, text);
    EXPECT_EQ(SMP_GetCharFromZip(block.data()), 0);
    SMP_UnZipEnd(block.data());
    // After a failed open the block has to read as empty, not go on with the file before.
    EXPECT_NE(KEL_UnzipFileOpen(block.data(), "home/a.zip", "none"), 0u);
    EXPECT_EQ(SMP_GetCharFromZip(block.data()), 0);
}

TEST_F(Archive, HostileNamesAreRefusedBeforeAnythingIsWritten)
{
    const char *NAMES[] = {"../evil", "a/../../evil", "/evil", ".."};
    for (const char *szName : NAMES) {
        // The good member stands first. A check made member by member would already have written
        // it when the bad name turns up, and home/out would exist.
        Foreign({{"good", "1"}, {szName, "2"}});
        EXPECT_EQ(KEL_Unzip("home/foreign.zip", "home/out", 0), INVALID) << szName;
        EXPECT_FALSE(Exists("home/out")) << szName;
        // Now the bad name is the first member, the one this query would report. It has to be
        // refused and the buffer left as an empty string.
        Foreign({{szName, "2"}});
        char szFirst[32];
        EXPECT_EQ(CMF_GetZipFileNameInZip("home/foreign.zip", szFirst, sizeof(szFirst)), INVALID);
        EXPECT_STREQ(szFirst, "");
    }
    Foreign({{"link", "/etc/passwd"}}, 0120777);
    EXPECT_EQ(KEL_Unzip("home/foreign.zip", "home/out", 0), INVALID);
    Foreign({{"a..b/..c", "1"}});
    EXPECT_EQ(KEL_Unzip("home/foreign.zip", "home/out", 0), 0u) << "dots inside a name are harmless";
    EXPECT_EQ(Content("home/out/a..b/..c"), "1");
}

// By the list of members, before anything is unpacked, and whoever reads it.
TEST_F(Archive, WhatIsTooMuchOrAmbiguousIsRefusedWhole)
{
    // The path has 15 folders, so one more name gives 16 levels, which are allowed, and "p/q"
    // gives 17, which are not.
    const std::string text = "port port1\n", deep = "a/b/c/d/e/f/g/h/i/j/k/l/m/n/o/";
    std::vector<std::string> many;
    for (int i = 0; i < 1000; i++)
        many.push_back(std::to_string(i));
    struct Case {
        const char *szWhat;
        std::vector<std::string> names;
        uint32_t uiWant;
        uint32_t uiStated = 0; // the first member's size as the list tells it; 0: the true one
    } cases[] = {
        {"too many", many, TOO_LARGE},
        {"deep", {"a.cfg", deep + "p"}, 0},
        {"too deep", {"a.cfg", deep + "p/q"}, INVALID},
        {"one name twice", {"a.cfg", "./a.cfg"}, INVALID},
        {"too long", {"a.cfg"}, TOO_LARGE, 0x12D00001},
        {"many members", many, 0},
    };
    // The case holds its own copy of the names: it now has 1001 members, while the last case keeps
    // 1000 and has to pass. The two together pin the limit.
    cases[0].names.push_back("one more");
    for (const Case &one : cases) {
        SCOPED_TRACE(one.szWhat);
        const std::string path = run + "home/foreign.zip";
        zip_t *pZip = zip_open(path.c_str(), ZIP_CREATE | ZIP_TRUNCATE, nullptr);
        for (const std::string &name : one.names)
            ASSERT_GE(zip_file_add(pZip, name.c_str(), zip_source_buffer(pZip, text.data(), text.size(), 0), 0), 0);
        ASSERT_EQ(zip_close(pZip), 0);
        if (one.uiStated) {
            // The place of the unpacked size in an entry of the central directory, which starts
            // with PK\1\2. Only the stated size changes; the member still unpacks to 11 bytes.
            constexpr size_t SIZE_AT = 24; // in the list's entry
            std::string bytes = Content("home/foreign.zip");
            memcpy(&bytes[bytes.find("PK\1\2") + SIZE_AT], &one.uiStated, sizeof(one.uiStated));
            Put("home/foreign.zip", bytes);
        }
        // Whether the folder exists is part of the result, so nothing may be left from the case
        // before.
        CMF_DeleteDir("home/out");
        EXPECT_EQ(KEL_Unzip("home/foreign.zip", "home/out", 0), one.uiWant);
        EXPECT_EQ(Exists("home/out"), one.uiWant == 0);
        char szDir[256], szFile[256];
        // Each way of reading has to give the same code, even one that needs only the first member
        // and could have stopped before the trouble.
        EXPECT_EQ(CFG_GetCfgFileFromZipFile("home/foreign.zip", szDir, szFile, nullptr), one.uiWant);
        std::string block(SMP_GetZipCbSize(), '\0');
        EXPECT_EQ(SMP_UnZipStart(block.data(), "home/foreign.zip"), one.uiWant);
        SMP_UnZipEnd(block.data());
    }
    // Continues with the archive and the folder of the last case, the one with 1000 members, so
    // the order of the cases matters here.
    std::string endless = Content("home/foreign.zip");
    constexpr uint32_t MILLIONS = 0x10000000;
    // The end record stands last in the file, hence rfind, and has the length of the directory at
    // offset 12. Such a length has to be refused as it is read.
    memcpy(&endless[endless.rfind("PK\5\6") + 12], &MILLIONS, sizeof(MILLIONS)); // the length of the list
    Put("home/endless.zip", endless);
    EXPECT_EQ(KEL_Unzip("home/endless.zip", "home/out", 0), TOO_LARGE);
    // The 1001st file in the folder. The packer keeps the same limit as the readers and leaves no
    // archive behind when it refuses.
    Put("home/out/one more", "");
    EXPECT_EQ(CMF_Zip("home/out", "home/full.zip"), TOO_LARGE) << "nobody could read it";
    EXPECT_FALSE(Exists("home/full.zip"));
}

TEST_F(Archive, TheLimitCountsWhatIsReallyUnpacked)
{
    Foreign({{"a", std::string(60000, 'a')}, {"b", std::string(60000, 'b')}});
    // Two members of 60000 bytes make 120000. That limit is just enough and one byte less is not,
    // so the sum over all members counts.
    for (auto [uiLimit, uiWant] : {std::pair(120000u, 0u), {119999u, TOO_LARGE}}) {
        void *pvWork = nullptr;
        uint32_t uiCode;
        ASSERT_EQ(KEL_ZipInterruptUncompressInitEx("home/foreign.zip", "home/out", uiLimit, &pvWork, &uiCode), 0u);
        EXPECT_EQ(KEL_ZipInterruptUncompress(pvWork, &uiCode), uiWant);
        // The work belongs to the caller and has to be given back after a refusal as well.
        EXPECT_EQ(KEL_ZipInterruptUncompressDestroy(pvWork, &uiCode), 0u);
    }
}

TEST_F(Archive, AStartupFileIsTakenOutOfItsPackages)
{
    std::string content = "port port1\n";
    const char *szName = "lab.cfg";
    // Each round packs the archive of the round before once more. The text lies directly in the
    // archive, then one archive deeper, and both are found; at the third level it is refused.
    for (const uint32_t uiWant : {0u, 0u, TOO_LARGE}) {
        Foreign({{szName, content}, {CFG_APPDB_ARCHIVE, "databases"}});
        const InnerStartupFile file("home/foreign.zip");
        EXPECT_EQ(file.Result(), uiWant);
        EXPECT_EQ(file.WasPacked() && Content(file.Path()) == "port port1\n", !uiWant);
        content = Content("home/foreign.zip");
        szName = "lab.zip";
    }
}

TEST_F(Archive, OnlyTheTextOfAConfigurationPassesForOne)
{
    // In turn: a good text, nothing but white space, lines that end with a lone carriage return,
    // markup, a zero byte and one byte more than the limit. The explicit length 6 keeps the zero
    // inside the string. Packed or plain, the answer has to be the same.
    const std::pair<std::string, uint32_t> cases[] = {{"port port1\n", 0},
                                                      {"\n \r\n", INVALID},
                                                      {"port port1\rport port2\r", INVALID},
                                                      {"<html>", INVALID},
                                                      {std::string("port\0x", 6), INVALID},
                                                      {std::string(PLT_MOST_TEXT_BYTES + 1, 'a'), TOO_LARGE}};
    for (const auto &[text, uiWant] : cases) {
        Foreign({{"lab.cfg", text}});
        Put("home/lab.cfg", text);
        EXPECT_EQ(PLT_CheckText("home/foreign.zip"), uiWant) << text.substr(0, 9);
        EXPECT_EQ(PLT_CheckText("home/lab.cfg"), uiWant) << text.substr(0, 9);
    }
}

// The first text counts, also when it is packed again because it was signed.
TEST_F(Archive, AMemberIsReplacedInItsPlace)
{
    // The names are not in alphabetical order, so a packer that sorts, or appends the replaced
    // member at the end, would put a.cfg first.
    Foreign({{"z.cfg", "port z\n"}, {"a.cfg", "port a\n"}});
    ASSERT_EQ(KEL_CreateDir("home/new"), 0u);
    Put("home/new/z.cfg", "signed");
    // Only z.cfg is taken from the new folder; a.cfg has to come over from the old archive
    // unchanged.
    ASSERT_EQ(PLT_ZipAgain("home/foreign.zip", "home/again.zip", "home/new", {"z.cfg"}), 0u);
    char szName[32];
    EXPECT_EQ(CMF_GetZipFileNameInZip("home/again.zip", szName, sizeof(szName)), 0u);
    EXPECT_STREQ(szName, "z.cfg");
    ASSERT_EQ(KEL_Unzip("home/again.zip", "home/out", 0), 0u);
    EXPECT_EQ(Content("home/out/z.cfg") + Content("home/out/a.cfg"), "signedport a\n");
}

TEST_F(Archive, DamageAnywhereGivesAResultCode)
{
    Put("home/a.cfg", "sysname a\r\ninterface b\r\n");
    EXPECT_EQ(KEL_ZipSetComment("home/a.cfg", "home/a.zip", 0, 1, 8, "comment"), 0u);
    const std::string whole = Content("home/a.zip");
    uint32_t uiCrc = 0, uiWant = 0;
    // The checksum of the undamaged archive, against which every damaged one is measured.
    ASSERT_EQ(CMF_GetZipCfgFileCRC("home/a.zip", &uiWant), 0u);
    for (size_t i = 0; i < whole.size(); i++) {
        // Every shorter length has to be refused, even when only the comment at the very end is
        // cut.
        Put("home/cut.zip", whole.substr(0, i));
        EXPECT_NE(KEL_Unzip("home/cut.zip", "home/out", 0), 0u) << i;
        std::string damaged = whole;
        // Turns all eight bits of one byte, so that it differs for certain.
        damaged[i] = static_cast<char>(~damaged[i]);
        Put("home/damaged.zip", damaged);
        ReadArchiveEveryWay("home/damaged.zip", "home/out");
        // Damage may go unnoticed where it does not touch the content, such as in the comment. If
        // a checksum is still given, it has to be the original one.
        if (CMF_GetZipCfgFileCRC("home/damaged.zip", &uiCrc) == 0) {
            EXPECT_EQ(uiCrc, uiWant) << "byte " << i << " changed the content unnoticed";
        }
    }
}

// Inputs that the fuzzer found worth keeping.
TEST_F(Archive, KnownDifficultInputs)
{
    const std::pair<const char *, uint32_t> RESULTS[] = {
        {"damaged_directory.zip", 0x80190001}, // the file is there, so it must not be called missing
        {"file_named_dot.zip", INVALID},
        {"escaping_name.zip", INVALID},
        {"wrong_size.zip", 0},
        {"startup_file.zip", 0},
    };
    for (const auto &[szName, uiWant] : RESULTS)
        EXPECT_EQ(KEL_Unzip((std::string(SourcePath("tests/platform/system/data/")) + szName).c_str(), "home/out", 0),
                  uiWant)
            << szName;
    size_t ulNum = 0;
    // Reads every file of the folder, also those without a result in the list above. A new input
    // is therefore covered as soon as it lies there.
    for (const auto &entry : std::filesystem::directory_iterator(SourcePath("tests/platform/system/data"))) {
        SCOPED_TRACE(entry.path());
        std::filesystem::copy_file(entry.path(), run + "home/a.zip", std::filesystem::copy_options::overwrite_existing);
        ReadArchiveEveryWay("home/a.zip", "home/out");
        CMF_DeleteDir("home/out");
        ulNum++;
    }
    // An empty folder would otherwise pass without a single archive having been read.
    EXPECT_GT(ulNum, 0u);
}

} // namespace
