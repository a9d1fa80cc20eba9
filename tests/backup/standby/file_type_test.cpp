// Files, their records and the running database, taken from a whole board and put back into it as
// the other board would.
#include "tests/fixture/board.h"

#include <filesystem>
#include <fstream>

#include "backup/payload.h"
#include "backup/standby/received_file.h"
#include "backup/type/checkpoint_type.h"
#include "backup/type/config_file_type.h"
#include "backup/type/rdb_type.h"
#include "backup/type/startup_file.h"
#include "file/startup/startup_table.h"
#include "frame/time/file_text_time.h"
#include "vs/description.h"

namespace
{

using testing::HasSubstr;
using Chunks = std::vector<std::string>;

// One board plays both parts: a test extracts as the master, changes the board to look like a
// standby that differs, and restores the chunks into it.
class FileType : public BoardScenario
{
protected:
    Chunks Extract(uint16_t type, void *handle, uint16_t room = CFG_BAK_CHUNK_SIZE)
    {
        Chunks chunks;
        // The limit of 100 chunks ends the loop for a type that never reports its end.
        for (uint8_t end = 0; !end && chunks.size() < 100;) {
            // The filling makes bytes visible that are counted in the length but were not written.
            std::string chunk(room, '\xCC');
            // Goes in as the room that there is and comes back as the bytes used.
            uint16_t length = room;
            // Set beforehand, so a type that leaves it alone is done after one chunk.
            end = 1;
            EXPECT_EQ(
                CFG_GetBakTypeFuncTbl(type, Local())->pfnExtractNext(handle, &length, chunk.data(), &end, Local()),
                CFG_OK);
            chunk.resize(length);
            chunks.push_back(chunk);
        }
        return chunks;
    }
    // In a block of its own length, so that no read beyond it goes unnoticed.
    uint32_t Restore(uint16_t type, const std::string &chunk)
    {
        std::vector<char> copy(chunk.begin(), chunk.end());
        return CFG_GetBakTypeFuncTbl(type, Local())
            ->pfnRestore(static_cast<uint32_t>(copy.size()), copy.data(), Local());
    }
    // Stops at the first chunk that is refused; those before it stay restored.
    uint32_t Restore(uint16_t type, const Chunks &chunks)
    {
        for (const std::string &chunk : chunks)
            if (uint32_t ret = Restore(type, chunk))
                return ret;
        return CFG_OK;
    }
    // Returns the path as the board knows it, not the real one on the disk of the test. Exists
    // expects the same kind.
    std::string Put(const std::string &relative, const std::string &content)
    {
        char path[256] = {};
        EXPECT_EQ(CFG_GetAbsolutPathName(relative.c_str(), path, Local()), CFG_OK);
        std::filesystem::create_directories(std::filesystem::path(Real(path)).parent_path());
        std::ofstream(Real(path), std::ios::binary) << content;
        return path;
    }
    static bool Exists(const std::string &path) { return std::filesystem::exists(Real(path)); }
    uint32_t Ls() const { return Local()->uiLrID; }
};

TEST_F(FileType, StartupFilesAreTheSameOnBothBoards)
{
    Put("home/first.cfg", "a");
    Put("home/second.cfg", "b");
    ASSERT_EQ(CFG_SetCurrStartupFile(Ls(), 0, "first.cfg", Local()), CFG_OK);
    ASSERT_EQ(CFG_SetNextStartupFile(Ls(), 0, "second.cfg", Local()), CFG_OK);
    // The handle of these two types is a number in the place of a pointer, so there is nothing to
    // free.
    void *all = reinterpret_cast<void *>(uint64_t{CFG_VS_ALL});
    Chunks current = Extract(18, all), next = Extract(17, all);
    ASSERT_EQ(next.size(), 1u);
    EXPECT_EQ(next[0].size(), 5208u + 2); // whether files of others wait, and the choice

    // Now the board differs from what was extracted in both names, and the restored values cannot
    // be leftovers.
    CFG_SetCurrStartupFile(Ls(), 0, "", Local());
    CFG_SetNextStartupFile(Ls(), 0, "first.cfg", Local());
    EXPECT_EQ(Restore(18, current), CFG_OK);
    EXPECT_EQ(Restore(17, next), CFG_OK);
    char name[256];
    EXPECT_EQ(CFG_GetCurrStartupFile(Ls(), 0, name, Local()), CFG_OK);
    EXPECT_STREQ(name, "first.cfg");
    EXPECT_EQ(CFG_GetNextStartupFile(Ls(), 0, name, Local()), CFG_OK);
    EXPECT_STREQ(name, "second.cfg");

    next[0][4] = 21; // more than there is room for
    EXPECT_EQ(Restore(17, next), CFG_ERR_PARA_INVALID);
}

TEST_F(FileType, RecordsOfFilesTravelInAsManyChunksAsTheyNeed)
{
    constexpr uint32_t NUM = 15;
    auto name = [](uint32_t i) { return "file" + std::to_string(i) + ".cfg"; };
    CFG_ClearVsCfgFileRecord(Ls(), 0, Local());
    for (uint32_t i = 0; i < NUM; ++i) {
        // The three numbers are different multiples, so one put into the wrong field would show.
        CFG_CFGFILE_REC record{Ls(), 0, {}, i, 2 * i, 3 * i};
        ASSERT_EQ(CopyText(record.aucFileName, name(i).c_str()), CFG_OK);
        ASSERT_EQ(CFG_UpdateCfgFileRecord(&record, Local()), CFG_OK);
    }
    // Keeps the place between the chunks, and has to be released with CFG_TPC_BatchQueryHandleFree
    // after the last.
    auto *walk = NewBlock<CFG_BAK_WALK>(Local());
    Chunks chunks = Extract(23, walk, 1000);
    CFG_TPC_BatchQueryHandleFree(walk, Local());
    // With room for 1000 bytes, a chunk takes 2 bytes in front and 6 records. 15 records therefore
    // travel as 6, 6 and 3.
    ASSERT_EQ(chunks.size(), 3u);
    EXPECT_EQ(chunks[0].size(), 2u + 6 * sizeof(CFG_CFGFILE_REC));
    ASSERT_EQ(CFG_ClearVsCfgFileRecord(Ls(), 0, Local()), CFG_OK);
    EXPECT_EQ(Restore(23, chunks), CFG_OK);
    for (uint32_t i = 0; i < NUM; ++i) {
        CFG_CFGFILE_REC record{};
        EXPECT_EQ(CFG_GetCfgFileRecord(Ls(), 0, Local(), name(i).c_str(), &record), CFG_OK) << i;
        EXPECT_EQ(record.uiUsrCfgChgId, 3 * i);
    }
}

TEST_F(FileType, AMissingFileOfTheBoardIsDeletedOnTheOther)
{
    const std::string kept = Put("data/startup_default.conf", "x"), info = Put("data/startupInfo", "x");
    const std::string own = Put("home/startupInfo.cfg", "x");
    CFG_BAK_TRANS *trans = CFG_CreateBackupTrans(1, 24, Local());
    ASSERT_EQ(CFG_BakLsDefaultStartupFile(trans, Local()), CFG_OK);
    std::filesystem::remove(Real(kept));
    // The same call appends type 13 while the file is there and type 15 once it is gone. Both
    // objects stay in the one transaction.
    ASSERT_EQ(CFG_BakLsDefaultStartupFile(trans, Local()), CFG_OK);
    EXPECT_EQ(CFG_GetObjFromBakTrans(trans, 1, Local())->usBakType, 13);
    CFG_BAK_OBJ *gone = CFG_GetObjFromBakTrans(trans, 2, Local());
    ASSERT_EQ(gone->usBakType, 15);

    // The file is put back to play the other board, where it still exists and the restored chunk
    // has to delete it.
    Put("data/startup_default.conf", "x");
    // The data belong to the transaction, so they are extracted before it is destroyed.
    Chunks chunks = Extract(15, gone->pvData);
    EXPECT_EQ(Restore(15, chunks), CFG_OK);
    EXPECT_FALSE(Exists(kept));
    CFG_DestroyBackupTrans(trans, Local());

    // Any other name is a file of the domain, and none outside of its folder.
    CFG_BAK_DEL_CFGFILE file{.uiLrID = Ls(), .uiVrID = 0, .aucRes8 = {}, .aucFileName = "startupInfo.cfg"};
    auto restore = [&] { return Restore(15, std::string(reinterpret_cast<char *>(&file), sizeof(file))); };
    EXPECT_EQ(restore(), CFG_OK);
    EXPECT_FALSE(Exists(own));
    // Both names lead out of the folder itself, one upwards and one into a folder below, and both
    // are refused.
    for (const char *name : {"../data/startupInfo", "$_checkpoint/0.chk"}) {
        strcpy(file.aucFileName, name);
        EXPECT_EQ(restore(), CFG_ERR_PARA_INVALID) << name;
    }
    EXPECT_TRUE(Exists(info));
}

TEST_F(FileType, WhoChangedAndSavedIsKnownOnBothBoards)
{
    char name[16];
    ASSERT_EQ(CFG_MakeNameForRDB(Ls(), 0, name), CFG_OK);
    auto desc = std::make_unique<CFG_VS_RDB_DESC>();
    uint32_t length = sizeof(*desc);
    auto *bytes = reinterpret_cast<uint8_t *>(desc.get());
    ASSERT_EQ(CMF_TPC_GetDBDesc(name, &length, bytes), CFG_OK);
    // The length in front of the entries must match the whole array; otherwise the changes below
    // would lie outside of what is described.
    ASSERT_EQ(desc->stExtraHead.OpLen, sizeof(desc->astExtra));
    strcpy(desc->astExtra[0].acChangeUser, "alice");
    desc->astCrc[0].VerifyCode = 77;
    ASSERT_EQ(CMF_TPC_SetDBDesc(name, bytes, length), CFG_OK);
    Chunks chunks = Extract(52, nullptr);

    strcpy(desc->astExtra[0].acChangeUser, "bob");
    desc->astCrc[0].VerifyCode = 1;
    // This field is not part of what the master sends. It must still be 12345 after the restore,
    // while user and code go back.
    desc->MimVer = 12345; // the standby's own
    ASSERT_EQ(CMF_TPC_SetDBDesc(name, bytes, length), CFG_OK);
    EXPECT_EQ(Restore(52, chunks), CFG_OK);
    CMF_TPC_GetDBDesc(name, &length, bytes);
    EXPECT_STREQ(desc->astExtra[0].acChangeUser, "alice");
    EXPECT_EQ(desc->astCrc[0].VerifyCode, 77u);
    EXPECT_EQ(desc->MimVer, 12345u);

    // A length that no field has room for leaves everything as it was.
    chunks[0][266] = chunks[0][267] = '\x7F';
    EXPECT_NE(Restore(52, chunks), CFG_OK);
    CMF_TPC_GetDBDesc(name, &length, bytes);
    EXPECT_STREQ(desc->astExtra[0].acChangeUser, "alice");

    // Older masters have shorter names, and so a shorter description.
    std::string old(15572 - CFG_BAK_EXTRA_B260_LESS, '\0');
    auto number = [&](size_t at, uint16_t value) { memcpy(&old[at], &value, sizeof(value)); };
    // In the old layout 20 entries of 204 bytes begin at 268, so their length, 4080, stands just
    // before them at 266.
    number(266, 20 * 204);
    // The name starts 16 bytes into its entry. 88 letters fill it without an end, and 86 of them
    // are expected after the restore.
    old.replace(268 + 16, 88, 88, 'u');
    // The last entry starts at 268 + 19 * 204 = 4144. Finding its name shows that the conversion
    // steps by the old size of an entry and not by the new one.
    old.replace(268 + 19 * 204 + 16, 4, "last");
    // The entries end at 4348. Two bytes later, at 4350, stands the length of the codes, and the
    // first code lies at 4356.
    number(268 + 20 * 204 + 2, 128);
    number(268 + 20 * 204 + 4 + 4, 99);
    EXPECT_EQ(Restore(34, old), CFG_OK);
    CMF_TPC_GetDBDesc(name, &length, bytes);
    EXPECT_EQ(desc->astExtra[0].acChangeUser, std::string(86, 'u'));
    EXPECT_STREQ(desc->astExtra[19].acChangeUser, "last");
    EXPECT_EQ(desc->astCrc[0].VerifyCode, 99u);
    // 4000 bytes end within the entries, although the length at 266 promises 4080.
    EXPECT_EQ(Restore(34, old.substr(0, 4000)), CFG_ERR_BAK_DATA_LENGTH);

    // Nobody knows how it was described before that.
    void *newer = nullptr;
    length = static_cast<uint32_t>(old.size());
    auto convert = [&](uint32_t from, uint32_t to) {
        return CFG_HaDataTrans(34, from, to, old.data(), &newer, &length, Local());
    };
    // Refused because there is no way from that version. The call below is refused as well, since
    // both versions are the same.
    EXPECT_EQ(convert(CFG_BAK_VER_B250, CFG_BAK_VER_B280), CFG_ERR_HA_DATA_TRANS_FAILED);
    EXPECT_EQ(convert(CFG_BAK_VER_B260, CFG_BAK_VER_B260), CFG_ERR_PARA_INVALID);
}

TEST_F(FileType, StartupModesAndSessionsFollowTheMaster)
{
    User first(*this), second(*this);
    // Taken while there are two sessions, so the third, which begins afterwards, is missing from
    // it and has to end.
    Chunks sessions = Extract(97, nullptr);
    User late(*this); // the master has no such session
    EXPECT_EQ(Restore(97, sessions), CFG_OK);
    EXPECT_NE(DEP_GetSessionCB(first.Id()), nullptr);
    EXPECT_NE(DEP_GetSessionCB(second.Id()), nullptr);
    EXPECT_EQ(DEP_GetSessionCB(late.Id()), nullptr);
    // An empty list ends no session, although taken literally it would end them all.
    EXPECT_EQ(Restore(97, std::string()), CFG_OK);
    EXPECT_NE(DEP_GetSessionCB(first.Id()), nullptr);

    char mode[128];
    CFG_SetNextStartupMode("cfg", Local());
    Chunks modes = Extract(93, nullptr);
    CFG_SetNextStartupMode("data", Local());
    EXPECT_EQ(Restore(93, modes), CFG_OK);
    CFG_GetNextStartupMode(mode, Local());
    EXPECT_STREQ(mode, "cfg");
}

TEST_F(FileType, TheMastersDatabaseTakesTheStandbysPlace)
{
    User user(*this);
    ASSERT_EQ(user.Edit("port port1 mtu 9000"), CFG_OK);
    ASSERT_EQ(user.Commit(), CFG_OK);
    uint32_t rdb = 0;
    ASSERT_EQ(CFG_GetRDBID(Ls(), 0, &rdb, Local()), CFG_OK);
    char path[256];
    ASSERT_EQ(CFG_MakeMemDiskPath(Ls(), "copy", path, Local()), CFG_OK);
    // The copy holds mtu 9000. The later commit of 1600 makes the running database differ, so the
    // text shows which of the two is in use.
    ASSERT_EQ(CMF_TPC_BkpPhy(rdb, path), CFG_OK);
    uint32_t crc = 0;
    ASSERT_EQ(CFG_CalculateFileCRCCode(path, &crc, Local()), CFG_OK);
    ASSERT_EQ(user.Edit("port port1 mtu 1600"), CFG_OK);
    ASSERT_EQ(user.Commit(), CFG_OK);
    user.End();

    CFG_BAK_FILE_REC head{};
    head.uiLrId = Ls();
    head.uiStoreMode = CFG_BAK_STORE_MEMORY;
    // The file's name carries the checksum of the copy, so it has to be made from the very bytes
    // that are restored.
    snprintf(head.acFileRelPath, sizeof(head.acFileRelPath), "crc%u%s", crc, CFG_RDB_COPY_SUFFIX);
    char temporary[CFG_BAK_TMP_PATH_SIZE];
    ASSERT_EQ(CFG_GetBakTmpFileAbsPath(&head, temporary, Local()), CFG_OK);
    auto restore = [&] { return CFG_Baktype_RestoreRdbRestore(CFG_BAK_FILE_HEAD, &head, Local()); };

    // Without a file there is nothing to take the old one's place.
    Local()->stBackupCb.HaRole = CFG_HA_ROLE_STANDBY;
    // Fails before the running database is touched, so the mtu of 1600 is still there.
    EXPECT_NE(restore(), CFG_OK);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 1600"));

    // Only a standby gives its database up.
    ASSERT_EQ(KEL_Rename(path, temporary), CFG_OK);
    Local()->stBackupCb.HaRole = CFG_HA_ROLE_MASTER;
    EXPECT_EQ(restore(), CFG_ERR_COMPMSG_INVALID);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 1600"));

    Local()->stBackupCb.HaRole = CFG_HA_ROLE_STANDBY;
    ASSERT_EQ(CFG_GetBakFileAbsPath(&head, path, Local()), CFG_OK);
    // The refused attempt on the master had already moved the file from the temporary path to its
    // final one. It goes back, so that the standby's attempt starts from the same place.
    ASSERT_EQ(KEL_Rename(path, temporary), CFG_OK);
    EXPECT_EQ(restore(), CFG_OK);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9000"));
    // Once its content is in the database, the received file does not stay behind.
    EXPECT_FALSE(Exists(path));
    Local()->stBackupCb.HaRole = CFG_HA_ROLE_MASTER;
}

} // namespace
