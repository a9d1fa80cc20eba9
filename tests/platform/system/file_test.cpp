/*
 * Checks file access of the component against real files in a fresh board folder: path mapping,
 * handles and streams, protection, copying, deleting, scans, temporary folders and stored
 * settings. Component paths go through PLT_RealPath, and the fixture's helpers take the same
 * route, so a test writes and inspects what the calls under test see. Full disks and failing steps
 * are simulated with PLT_SetDiskFree and PLT_FailNext. Opening the same board folder again plays
 * the part of a new process.
 */
#include <sys/stat.h>
#include <unistd.h>

#include <thread>
#include <vector>

#include "tests/platform/system/board_folder.h"

namespace
{

constexpr uint32_t NO_FILE = 0x8019002C, DISK_FULL = 0x80190045, PROTECTED = 0x8019002B, INVALID = 0x00800211;
// The write calls return a byte count, so a full disk shows there as a negative number instead of
// DISK_FULL.
constexpr int32_t DISK_FULL_SIGNED = -1048578;

using File = BoardFolder;

// Takes a real path, not one of the component, which is why callers put run in front.
uint32_t ModeOf(const std::string &path)
{
    struct stat info {
    };
    stat(path.c_str(), &info);
    // Keeps the permission bits and drops the file type that shares the field.
    return info.st_mode & 07777;
}

TEST_F(File, PathsOfTheComponentLieInTheBoardFolder)
{
    // A root counts only as a whole path part, so "/mntx/y" stays as it is although it begins with
    // "/mnt". Relative paths and "$DATA:" lead below the running system, and other absolute paths
    // are left alone.
    const std::pair<const char *, std::string> CASES[] = {
        {"/mnt/tmpfs/x", folder + "/mnt/tmpfs/x"},
        {"/opt/qebsys/var", folder + "/opt/qebsys/var"},
        {"/usr/local/omu/a", folder + "/usr/local/omu/a"},
        {"/mntx/y", "/mntx/y"},
        {"$DATA:/app/config.dat", run + "data/app/config.dat"},
        {"home/a.cfg", run + "home/a.cfg"},
        {"/etc/passwd", "/etc/passwd"},
    };
    for (const auto &[szPath, real] : CASES)
        EXPECT_EQ(Real(szPath), real);
    EXPECT_EQ(Real(Real("/mnt/tmpfs/x")), Real("/mnt/tmpfs/x")) << "a real path stays";
    // A path that does not fit is refused and the old text cleared, so no caller goes on with a
    // shortened or stale path.
    char szShort[8] = "old";
    EXPECT_EQ(PLT_RealPath("home/a.cfg", szShort, sizeof(szShort)), -1);
    EXPECT_STREQ(szShort, "");
    // This folder name has 65 characters.
    EXPECT_EQ(PLT_BoardOpen(("/tmp/" + std::string(60, 'x')).c_str()), -1) << "paths would not fit their fields";
}

TEST_F(File, HandlesByOpenCode)
{
    // Code 1 does not create a missing file, and 99 is refused. Code 28 below does create it.
    EXPECT_LT(CMF_FOpen("home/a", 1, nullptr, 0), 0);
    EXPECT_LT(CMF_FOpen("home/a", 99, nullptr, 0), 0);
    int32_t iFd = CMF_FOpen("home/a", 28, nullptr, 0666); // the mode is exact, whatever the mask
    ASSERT_GE(iFd, 0);
    EXPECT_EQ(ModeOf(run + "home/a"), 0666u);
    EXPECT_EQ(CMF_FWriteBuf(iFd, "hello", 5), 5);
    EXPECT_EQ(CMF_FClose(iFd), 0u);
    // Code 26 writes behind the existing content, which makes nine bytes in all.
    iFd = CMF_FOpen("home/a", 26, nullptr, 0640);
    EXPECT_EQ(CMF_FWriteBuf(iFd, " you", 4), 4);
    EXPECT_EQ(KEL_VFS_Close(iFd), 0u);
    EXPECT_EQ(KEL_VFS_Close(-1), INVALID);
    char acBuf[32] = {};
    iFd = KEL_VFS_Open("home/a", 1, 0);
    EXPECT_EQ(KEL_VFS_Read(iFd, acBuf, sizeof(acBuf)), 9);
    EXPECT_STREQ(acBuf, "hello you");
    KEL_VFS_Close(iFd);
    // Creating over an existing file empties it. An empty file has size 0, whereas a missing one
    // gives a negative size.
    KEL_VFS_Close(CMF_KEL_VFS_Create("home/a", 16));
    EXPECT_EQ(CMF_FSize("home/a"), 0);
    EXPECT_LT(CMF_FSize("home/none"), 0);
}

TEST_F(File, AFullDiskTakesBackWhatItHadOfThePiece)
{
    // The file to be copied and both open files must exist before the space is limited.
    Put("home/old", std::string(8000, 'o'));
    int32_t iFd = CMF_FOpen("home/a", 28, nullptr, 0640);
    FILE *pFile = CMF_VFS_FOpen("home/b", "w");
    // The limit counts in units of 1024 bytes: a need of 10240 is still met and one byte more is
    // not. The first path does not exist yet and must be answered all the same.
    PLT_SetDiskFree(10);
    EXPECT_FALSE(CMF_IsDiskLow("home/not/there/yet", 10 * 1024, nullptr));
    EXPECT_TRUE(CMF_IsDiskLow("home", 10 * 1024 + 1, nullptr));
    std::string block(6000, 'x');
    EXPECT_EQ(CMF_FWriteBuf(iFd, block.data(), 6000), 6000);
    // 12000 bytes would exceed the 10240 allowed. What was written of this second piece must be
    // taken back, or the size checked at the end would be more than 12000.
    EXPECT_EQ(CMF_FWriteBuf(iFd, block.data(), 6000), DISK_FULL_SIGNED);
    EXPECT_EQ(CMF_VFS_FWrite(pFile, block.data(), 6000), DISK_FULL_SIGNED);
    EXPECT_EQ(CMF_CopyFile("home/old", "home/copy"), DISK_FULL);
    EXPECT_FALSE(Exists("home/copy"));
    // The copy is built under the name with ".cpnew", which must not stay behind and use up space
    // either.
    EXPECT_FALSE(Exists("home/copy.cpnew"));
    EXPECT_EQ(CMF_DeleteFile("home/ol?"), 0u); // makes room
    EXPECT_EQ(CMF_FWriteBuf(iFd, block.data(), 6000), 6000);
    EXPECT_EQ(CMF_FSize("home/a"), 12000);
    KEL_VFS_Close(iFd);
    // The refused piece must not linger in the stream's buffer, or closing would try to write it
    // again.
    EXPECT_EQ(CMF_VFS_FClose(pFile), 0u);
}

TEST_F(File, StreamsMixReadingAndWriting)
{
    Put("home/a", "0123456789");
    FILE *pFile = CMF_VFS_FOpen("home/a", "r+");
    char acBuf[8] = {};
    EXPECT_EQ(KEL_VFS_FRead(pFile, acBuf, 2), 2);
    // The C library demands a positioning call between reading and writing on the same stream. The
    // seek by 0 further down serves the change back to reading.
    EXPECT_EQ(KEL_VFS_FSeek(pFile, 2, SEEK_SET), 0u);
    EXPECT_EQ(CMF_VFS_FWrite(pFile, "ab", 2), 2);
    // Goes straight to the C library, so both ways of writing must share one buffer for "c" to
    // land before "d".
    fputs("c", pFile);
    EXPECT_EQ(CMF_VFS_FWrite(pFile, "d", 1), 1);
    EXPECT_EQ(KEL_VFS_FSeek(pFile, 0, SEEK_CUR), 0u);
    EXPECT_EQ(KEL_VFS_FRead(pFile, acBuf, 8), 4);
    EXPECT_EQ(std::string(acBuf, 4), "6789");
    EXPECT_EQ(CMF_VFS_FClose(pFile), 0u);
    EXPECT_EQ(Content("home/a"), "01abcd6789");
}

TEST_F(File, LinesComeAsTheyStandInTheFile)
{
    Put("home/a", "one\r\nlonger line\n\nlast");
    FILE *pFile = CMF_VFS_FOpen("home/a", "r");
    // Seven characters fit beside the terminator, so "longer line" comes in two pieces. Only a
    // newline or a full buffer ends a piece, and line ends are kept.
    char szLine[8];
    uint32_t uiEnd = 0;
    std::string all;
    for (const char *szWant : {"one\r\n", "longer ", "line\n", "\n", "last", ""}) {
        ASSERT_EQ(CMF_GetLine(pFile, szLine, sizeof(szLine), &uiEnd), 0u);
        EXPECT_STREQ(szLine, szWant);
        // The end is reported with "last", because no newline follows it, and again with the empty
        // text after it.
        EXPECT_EQ(uiEnd, strcmp(szWant, "last") == 0 || !*szWant) << szWant;
    }
    fclose(pFile);
}

TEST_F(File, TextReaderDropsTheIntegrityLineAndRefusesControlCharacters)
{
    Put("home/a", "#CfgFileCrc:12345678\r\nsysname a\r\ninterface b\r\n");
    std::string text(4000, '\0');
    // Opens the file anew for each call, so each reading starts at the first line. uiSize goes in
    // as the room available and comes back as the size used.
    auto Read = [&](uint32_t uiLines, uint32_t &uiSize, uint32_t &uiEnd) {
        FILE *pFile = CMF_VFS_FOpen("home/a", "r");
        uiSize = static_cast<uint32_t>(text.size());
        uint32_t uiRet = CFG_GetTxtContext(pFile, text.data(), uiLines, &uiSize, &uiEnd, 1, nullptr);
        fclose(pFile);
        return uiRet;
    };
    uint32_t uiSize, uiEnd;
    // The dropped integrity line counts as one of the two lines asked for, so a single line is
    // delivered. Its 11 characters and the terminator make 12.
    EXPECT_EQ(Read(2, uiSize, uiEnd), 0u);
    EXPECT_STREQ(text.c_str(), "sysname a\r\n");
    EXPECT_EQ(uiSize, 12u);
    EXPECT_EQ(uiEnd, 0u);
    EXPECT_EQ(Read(50, uiSize, uiEnd), 0u);
    EXPECT_EQ(uiEnd, 1u);
    Put("home/a", "sys\x07name\r\n");
    EXPECT_EQ(Read(50, uiSize, uiEnd), 0x0080029Du);
}

TEST_F(File, AProtectedFileStaysUntilProtectionIsLifted)
{
    Put("home/a.cfg", "a");
    Put("home/b.cfg", "b");
    EXPECT_EQ(CMF_ProtectFile("home/a.cfg"), 0u);
    // Protecting a file that does not exist is no error.
    EXPECT_EQ(CMF_ProtectFile("home/none"), 0u);
    // Protection holds for the file however its path is spelled, so paths must be normalised
    // before they are compared.
    EXPECT_EQ(CMF_CopyFile("home/b.cfg", "home/../home//a.cfg"), PROTECTED);
    // A protected file may be neither replaced nor moved away.
    EXPECT_EQ(KEL_Rename("home/b.cfg", "home/a.cfg"), PROTECTED);
    EXPECT_EQ(KEL_Rename("home/a.cfg", "home/c.cfg"), PROTECTED);
    EXPECT_EQ(KEL_DeleteFile("home/a.cfg"), PROTECTED);
    EXPECT_EQ(CMF_DeleteFile("home/*.cfg"), PROTECTED);
    EXPECT_FALSE(Exists("home/b.cfg")) << "the others go nevertheless";
    EXPECT_LT(CMF_FOpen("home/a.cfg", 26, nullptr, 0640), 0);
    EXPECT_EQ(CMF_VFS_FOpen("home/a.cfg", "w"), nullptr);
    // Only the content is protected; the mode may still change.
    EXPECT_EQ(KEL_VFS_SetFileModeEx("home/a.cfg", 0600), 0u);
    EXPECT_EQ(Content("home/a.cfg"), "a");
    EXPECT_EQ(CMF_UndoProtectFile("home/a.cfg"), 0u);
    // Lifting protection twice succeeds as well.
    EXPECT_EQ(CMF_UndoProtectFile("home/a.cfg"), 0u);
    EXPECT_EQ(KEL_DeleteFile("home/a.cfg"), 0u);

    EXPECT_EQ(KEL_CreateDir("home/VS_x"), 0u); // deleting a folder takes the protection along
    Put("home/VS_x/a.cfg", "a");
    CMF_ProtectFile("home/VS_x/a.cfg");
    EXPECT_EQ(CMF_DeleteDir("home/VS_x"), 0u);
    EXPECT_EQ(KEL_CreateDir("home/VS_x"), 0u);
    Put("home/VS_x/a.cfg", "b");
    // If the protection had outlived the folder, this new file of the same path could not be
    // deleted.
    EXPECT_EQ(KEL_DeleteFile("home/VS_x/a.cfg"), 0u);
}

TEST_F(File, ReplacingIsAllOrNothing)
{
    Put("home/old", "old");
    Put("home/new", "new");
    // Lets each stage of the copy fail in turn. The target must keep its content every time,
    // because it is replaced only by the final rename.
    for (PLT_FAIL enWhat : {PLT_FAIL_OPEN, PLT_FAIL_READ, PLT_FAIL_WRITE, PLT_FAIL_RENAME}) {
        PLT_FailNext(enWhat, 1);
        EXPECT_NE(CMF_CopyFileWithFSync("home/new", "home/old"), 0u) << enWhat;
        EXPECT_EQ(Content("home/old"), "old");
        EXPECT_FALSE(Exists("home/old.cpnew"));
    }
    // The left-over is longer than the new content. Unless it is emptied first, its tail would end
    // up in the target.
    Put("home/old.cpnew", "left over, and longer than the new content");
    EXPECT_EQ(CMF_CopyFile("home/new", "home/old"), 0u);
    EXPECT_EQ(Content("home/old"), "new");
    EXPECT_EQ(ModeOf(run + "home/old"), 0640u);
    // Both names mean the same file, so a comparison of the bare texts would not notice it.
    EXPECT_EQ(CMF_CopyFile("home/old", "home/../home/old"), 0u);
    EXPECT_EQ(Content("home/old"), "new") << "copied onto itself";
    // A missing source and a missing target folder give the same result.
    EXPECT_EQ(CMF_CopyFile("home/none", "home/old"), NO_FILE);
    EXPECT_EQ(CMF_CopyFile("home/new", "home/none/old"), NO_FILE);
    EXPECT_EQ(CFG_CopyFile("home/new", "home/old", 0, nullptr), 0x202A0030u);
    EXPECT_EQ(CMF_MergeFile("home/new", "home/old"), 0u);
    EXPECT_EQ(Content("home/old"), "newnew");
}

// Four threads copy different files to one target, each file filled with a single letter. Whoever
// comes last wins, but a mix of letters or a wrong length means that two copies got into each
// other.
TEST_F(File, ManyWritersOfOneFileLeaveOneWholeCopy)
{
    std::vector<std::thread> threads;
    for (char c = 'a'; c < 'e'; c++)
        Put(std::string("home/") + c, std::string(200000, c));
    // The letter is captured by value, since the loop variable changes while the threads run.
    for (char c = 'a'; c < 'e'; c++)
        threads.emplace_back([c] {
            for (int i = 0; i < 20; i++)
                EXPECT_EQ(CMF_CopyFile((std::string("home/") + c).c_str(), "home/target"), 0u);
        });
    for (std::thread &thread : threads)
        thread.join();
    std::string content = Content("home/target");
    EXPECT_EQ(content, std::string(200000, content[0]));
}

TEST_F(File, RobustMoveTriesAgainWhenThatMayHelp)
{
    Put("home/a", "a");
    // Only the first rename fails, so success shows that a second attempt was made.
    PLT_FailNext(PLT_FAIL_RENAME, 1);
    EXPECT_EQ(CFG_MvOrCopyFileRobust("home/a", "home/b", 1, CFG_MoveFile, nullptr), 0u);
    // The source has already moved, so this ends with NO_FILE, and the target from the first call
    // must survive.
    EXPECT_EQ(CFG_MvOrCopyFileRobust("home/a", "home/b", 1, CFG_MoveFile, nullptr), NO_FILE);
    EXPECT_EQ(Content("home/b"), "a");
}

TEST_F(File, MissingFilesWhereDeletingMustSucceed)
{
    // Only this call reports a missing file; the other three treat it as already done.
    EXPECT_EQ(KEL_DeleteFile("home/none"), NO_FILE);
    EXPECT_EQ(CMF_VFS_DeleteFile("home/none"), 0u);
    EXPECT_EQ(CMF_DeleteFile("home/none*"), 0u);
    EXPECT_EQ(CMF_DeleteDir("home/none"), 0u);
}

TEST_F(File, OnlyFoldersBelowTheBoardsRootsAreDeleted)
{
    // These are the roots themselves, folders above or outside them, and paths that begin in a
    // permitted place but climb out through "..".
    for (const char *szDir : {"", "/", "..", "home/../..", "/mnt", "/tmp", "$DATA:/../..", "/mnt/tmpfs/../.."})
        EXPECT_EQ(CMF_DeleteDir(szDir), INVALID) << szDir;
    EXPECT_TRUE(Exists("home"));

    std::string outside = folder + "/outside";
    std::filesystem::create_directories(outside + "/x");
    EXPECT_EQ(KEL_CreateDir("home/a/b"), 0u);
    std::filesystem::create_directory_symlink(outside, run + "home/a/link");
    Put("home/a/b/file", "x");
    // A slash at the end empties the folder but keeps it, while the same call without the slash
    // removes it too.
    EXPECT_EQ(CMF_DeleteDir_Safe("home/a/"), 0u);
    EXPECT_TRUE(std::filesystem::is_empty(run + "home/a"));
    EXPECT_TRUE(std::filesystem::exists(outside + "/x")) << "links are not followed";
    EXPECT_EQ(CMF_DeleteDir_Safe("home/a"), 0u);
    EXPECT_FALSE(Exists("home/a"));
    std::filesystem::create_directory_symlink(outside, run + "home/link");
    // The slash would make the system follow the link. Only the link itself may go.
    EXPECT_EQ(CMF_DeleteDir_Safe("home/link/"), 0u);
    EXPECT_TRUE(std::filesystem::exists(outside + "/x")) << "not even with a slash behind the name";
    EXPECT_FALSE(Exists("home/link"));
}

// Lists what a pattern finds, as names with a blank behind each and a slash after folders. "none"
// means that the first call found nothing, "failed" any other error.
std::string Scan(const char *szPattern)
{
    std::string names;
    KEL_VFS_FIND stFind, stCopy;
    uint32_t uiRet = KEL_VFS_FindFirst(szPattern, &stFind);
    if (uiRet)
        return uiRet == NO_FILE ? "none" : "failed";
    for (; !uiRet; uiRet = KEL_VFS_FindNext(&stFind)) {
        names += std::string(stFind.szName) + (KEL_VFS_IsSubdir(&stFind) ? "/ " : " ");
        // The search state must therefore withstand a plain byte copy.
        memcpy(&stCopy, &stFind, sizeof(stFind)); // callers keep it between messages
        memcpy(&stFind, &stCopy, sizeof(stFind));
    }
    EXPECT_EQ(uiRet, NO_FILE);
    EXPECT_EQ(KEL_VFS_FindClose(&stFind), 0u);
    return names;
}

TEST_F(File, ScansAreSortedAndSurviveDeletion)
{
    // Created in an order other than the sorted one. "a.chk" comes before "ab.chk" because the dot
    // sorts before the letters.
    for (const char *szName : {"c.chk", "a.chk", "b.cfg", "ab.chk"})
        Put(std::string("data/app/") + szName, "x");
    EXPECT_EQ(Scan("data/app/*"), "./ ../ a.chk ab.chk b.cfg c.chk ");
    EXPECT_EQ(Scan("data/app/*.chk"), "a.chk ab.chk c.chk ");
    EXPECT_EQ(Scan("data/app/?.c*"), "a.chk b.cfg c.chk ");
    EXPECT_EQ(Scan("data/app/b.cfg"), "b.cfg ");
    // Brackets are ordinary characters here, not a choice of letters.
    EXPECT_EQ(Scan("data/app/[ab].chk"), "none");
    EXPECT_EQ(Scan("data/none/*"), "none");
    EXPECT_EQ(Scan("data/lr/checkpoint/*"), "./ ../ ") << "an empty folder starts, too";

    KEL_VFS_FIND stFind;
    ASSERT_EQ(KEL_VFS_FindFirst("data/app/*.chk", &stFind), 0u);
    // The scan stands on a.chk, and this deletes that file and ab.chk. The next step must skip the
    // name that is gone and deliver c.chk.
    EXPECT_EQ(CMF_DeleteFile("data/app/a*"), 0u);
    EXPECT_EQ(KEL_VFS_FindNext(&stFind), 0u);
    EXPECT_STREQ(stFind.szName, "c.chk");
    KEL_VFS_FindClose(&stFind);
}

TEST_F(File, TemporaryFoldersAreNewEachTime)
{
    char szBoard[64], szA[256], szB[256], szRollback[256], szShort[16];
    EXPECT_EQ(CMF_GetTmpDirByBoard(szBoard, sizeof(szBoard)), 0u);
    EXPECT_STREQ(szBoard, "/mnt/tmpfs/R01B01L1");
    EXPECT_EQ(CMF_GetTimestampDir(szA, sizeof(szA)), 0u);
    // The second call follows at once, so the time alone may not be enough to tell the two folders
    // apart.
    EXPECT_EQ(CMF_GetTimestampDir(szB, sizeof(szB)), 0u);
    EXPECT_STRNE(szA, szB);
    EXPECT_TRUE(std::string(szA).starts_with(szBoard) && std::string(szA).ends_with("/"));
    EXPECT_TRUE(KEL_VFS_IsDirExist(szB));
    EXPECT_EQ(CMF_GetRollbackTimestampDir(szRollback, sizeof(szRollback)), 0u);
    EXPECT_TRUE(std::string(szRollback).ends_with("_rollback/"));
    // 16 bytes are too few for this path, which must give an error instead of a shortened name.
    EXPECT_EQ(CMF_GetUnZipTmpDir(szShort, sizeof(szShort)), 0x0080027Fu);
    // A restart clears what lies in the memory disk but leaves its root in place.
    PLT_BoardReboot();
    EXPECT_FALSE(KEL_VFS_IsDirExist(szA));
    EXPECT_TRUE(KEL_VFS_IsDirExist("/mnt/tmpfs"));
}

TEST_F(File, SettingsOutliveTheProcess)
{
    char szText[64];
    uint32_t uiValue;
    // A value never set is an error, whereas an empty text that was set comes back as a success
    // after reopening.
    EXPECT_EQ(QEB_GetInfoFromPdt(0x80000006, szText, sizeof(szText)), 0x202A0056u);
    EXPECT_EQ(QEB_SetInfoToPdt(0x80000006, ""), 0u);
    PLT_BoardNumber(2);
    EXPECT_EQ(LOC_GetLocationID(), 2u);
    PLT_BoardNumber(1);
    PLT_EnvSet(PLT_ENV_LOCATION, 2);
    PLT_EnvSet(PLT_ENV_BASE_DB, 7);
    PLT_SysSet("rpm", "upgrade_flag", "2");
    ASSERT_EQ(PLT_BoardOpen(folder.c_str()), 0); // as a new process does
    EXPECT_EQ(QEB_GetInfoFromPdt(0x80000006, szText, sizeof(szText)), 0u);
    EXPECT_STREQ(szText, "");
    for (auto [uiId, uiWant] : {std::pair(0u, 2u), {2u, UINT32_MAX}, {3u, 2u}, {9u, 1u}, {12u, 0u}}) {
        EXPECT_EQ(QEB_GetEnvValue(uiId, &uiValue), 0u);
        EXPECT_EQ(uiValue, uiWant) << uiId;
    }
    // An id that is not known is refused rather than answered with a default.
    EXPECT_EQ(QEB_GetEnvValue(4, &uiValue), INVALID);
    EXPECT_EQ(RPM_GetUpgradeFlag(&uiValue), 0u);
    EXPECT_EQ(uiValue, 2u);
}

} // namespace
