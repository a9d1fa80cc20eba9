// The road of a change: numbers of objects, result table, configuration point, merge, restart.
#include "board_test.h"

#include <map>
#include <random>
#include <set>
#include <sys/wait.h>
#include <unistd.h>

namespace
{

// The helpers play the roles around a commit: the partner that reads results, the session after a
// refusal, and the board that comes up again.
class CommitTest : public BoardTest
{
protected:
    // {operation, virtual system} by class and index, as partners read them.
    std::map<std::pair<uint32_t, uint32_t>, std::pair<int, uint32_t>> Results(uint16_t session)
    {
        std::map<std::pair<uint32_t, uint32_t>, std::pair<int, uint32_t>> found;
        uint16_t table = 0;
        // The table is chosen by the virtual system of the session, not by that of the changed
        // objects. A route of system 5 is therefore listed with the session of system 0.
        EXPECT_EQ(0u, MIM_LIB_RealGetRsltseqTblId(DEP_GetSessionCB(session)->uiVrId, master, &table, nullptr));
        // There is room for 64 records of all sessions together; a test with more changes needs a
        // larger array.
        MIM_RSLT_REC records[64];
        CMF_DB_RECBUF buffer{0, 0, sizeof records, 0, reinterpret_cast<uint8_t *>(records)};
        // An empty table ends here as well, so a session without results gives an empty map.
        if (CMF_TPC_SelectAllRec(NONE, master, table, nullptr, nullptr, &buffer))
            return found;
        // Sessions share the table, so the rows of others are skipped. The unary plus passes
        // values on instead of references into the record.
        for (int i = 0; i < buffer.usRecNum; ++i)
            if (records[i].usSsnId == session)
                found[{+records[i].uiCid, +records[i].uiIid}] = {+records[i].usOp, +records[i].uiVrId};
        return found;
    }
    // After a refused commit: the changes are given up, the session goes on.
    void Renew(uint16_t session)
    {
        // The old candidate is given up before a new one is opened, because its identifier is
        // overwritten in the control block.
        CMF_RollbackSession(session);
        CMF_TPC_BeginCDB(rdb, &DEP_GetSessionCB(session)->uiCandidateConfigDataID);
    }
    // Comes up again from the saved base and merges what was committed since.
    uint32_t Restart()
    {
        // What is held in memory about points and numbers goes first, so that the rest can come
        // only from files. Candidates opened before this belong to the dropped database; open a
        // new session afterwards.
        CMF_DBDiff_Destroy(0);
        MIM_LIB_IdxDestruct();
        StartRunning();
        uint32_t base = 0, last = 0, start = 0, reached = 0, cdb = NONE;
        // Without points to merge this is an error code and not 0, so callers expect 0 only after
        // a commit.
        if (uint32_t ret = CMF_DBDiff_GetEntirety(0, 0, &base, &last, nullptr))
            return ret;
        uint32_t ret = CMF_TPC_BeginCDB(rdb, &cdb);
        // The base is already contained in the loaded file, so merging starts behind it: with base
        // 0 and last 4, the points 1 to 4.
        if (!ret)
            ret = CMF_DBDiff_MergeToCDB(0, rdb, cdb, base + 1, last, &start, &reached, nullptr);
        return ret ? ret : CMF_TPC_CommitCDBEx(rdb, cdb);
    }
    std::vector<std::string> PointFiles()
    {
        // A directory is listed in no particular order; the set sorts the names so that they can
        // be compared.
        std::set<std::string> names;
        for (const auto &file : std::filesystem::directory_iterator(Box()))
            if (file.path().extension() != ".log")
                names.insert(file.path().filename());
        return {names.begin(), names.end()};
    }
    std::string Box()
    {
        char path[256];
        // The file x need not exist, as only the folder of the resulting path is used.
        EXPECT_EQ(0u, CMF_DBDiff_GetFullPath("x", path, sizeof path, nullptr));
        return std::filesystem::path(path).parent_path();
    }
};

TEST_F(CommitTest, ListsEachChangedObjectOnce)
{
    uint16_t session = Open(40);
    // Port2 gets index 3 and port3 gets 4. Port3 is deleted again before the commit, so partners
    // must not hear of it.
    uint32_t created = AddPort(session, "port2"), undone = AddPort(session, "port3");
    SetMtu(session, "port2", 2000);
    SetMtu(session, "port0", 1234);
    SetMtu(session, "port1", 1);
    SetMtu(session, "port1", 1500);
    DeletePort(session, "port3");
    model::NewRow route = NewObject(session, ROUTE);
    route.SetNumber(1, 5);
    ASSERT_EQ(0u, Write(session, route));

    ASSERT_EQ(0u, PLT_DmBuildResult(session));
    auto results = Results(session);
    // The operations are 0 for a new object, 1 for a changed one and 2 for a deleted one. Port2
    // was created and then changed, which is still one new object.
    EXPECT_EQ(std::pair(0, 0u), results.at({PORT, created}));
    EXPECT_EQ(std::pair(1, 0u), results.at({PORT, 1}));
    EXPECT_EQ(std::pair(0, 5u), results.at({ROUTE, route.View().Index()}));
    EXPECT_FALSE(results.contains({PORT, undone}));
    uint32_t count = 0, *vs = nullptr, vsCount = 0, vs0 = 0;
    EXPECT_EQ(0u, CMF_GetRsltTblRecNum(session, &count, nullptr));
    EXPECT_EQ(results.size(), count);
    // Virtual system 0 is not in the list but reported by a value of its own: the route gives the
    // entry 5, the ports set vs0 to 1.
    ASSERT_EQ(0u, CMF_CfgResultTable_GetDiffVRList(session, &vs, &vsCount, &vs0, nullptr));
    EXPECT_EQ(1u, vsCount);
    EXPECT_EQ(5u, vs[0]);
    EXPECT_EQ(1u, vs0);
    QEB_Free_F(vs, __FILE__, __LINE__);

    // An object that takes the name of a deleted one is another object.
    uint16_t other = Open(41);
    // Objects are told apart by index and not by name. The old port1 is listed as deleted under 2
    // and the new one as created under another number.
    DeletePort(other, "port1");
    uint32_t again = AddPort(other, "port1");
    ASSERT_EQ(0u, PLT_DmBuildResult(other));
    EXPECT_EQ(2, Results(other).at({PORT, 2}).first);
    EXPECT_EQ(0, Results(other).at({PORT, again}).first);
    ASSERT_EQ(0u, CMF_ClearCfgRsltSeqTab(other, nullptr));
    EXPECT_TRUE(Results(other).empty());
    // Clearing the results of one session must leave those of the other as they were.
    EXPECT_EQ(results, Results(session));
}

TEST_F(CommitTest, KeepsCommittedChangesOverARestart)
{
    uint16_t session = Open(40);
    uint32_t index = AddPort(session, "port2", 2000);
    model::NewRow counter = NewObject(session, COUNTER);
    // The table for this class has to be made before the first row can be written.
    ASSERT_EQ(0u, PLT_ModelMakeTable(rdb, &ClassOf(COUNTER)));
    ASSERT_EQ(0u, Write(session, counter)); // of a class that is not kept
    ASSERT_EQ(0u, Commit(session));
    SetMtu(session, "port0", 1234);
    ASSERT_EQ(0u, Commit(session));
    DeletePort(session, "port1");
    ASSERT_EQ(0u, Commit(session));
    ASSERT_EQ(0u, Commit(session)); // an empty one leaves no gap either
    SetMtu(session, "port0", 4321); // not committed
    // The empty commit counts too, so the points run from 1 to 4 and the merge finds no gap.
    EXPECT_EQ(4u, CMF_DBDiff_GetLastPoint(0, nullptr));

    ASSERT_EQ(0u, Restart());
    EXPECT_EQ(2000u, MtuOf("port2"));
    EXPECT_EQ(1234u, MtuOf("port0"));
    EXPECT_EQ(0u, MtuOf("port1"));
    std::vector<uint8_t> row = ReadPort("port2");
    // Other objects refer to a port by its index, so the merge must bring back the same number and
    // not hand out a new one.
    EXPECT_EQ(index, model::Row(ClassOf(PORT), row.data()).Index());
    uint16_t next = Open(41);
    // The numbering has to learn from the merged rows as well, or port5 would get an index that
    // port2 has.
    EXPECT_GT(AddPort(next, "port5"), index);
}

// Whatever fails, the change is in force and kept, or neither.
TEST_F(CommitTest, RefusesWhatItCannotKeep)
{
    uint16_t session = Open(40);
    AddPort(session, "port2");
    ASSERT_EQ(0u, Commit(session));
    AddPort(session, "lost");
    // One write fails while the change is being made lasting, so the running database must stay
    // without it.
    PLT_FailNext(PLT_FAIL_WRITE, 1);
    EXPECT_NE(0u, PLT_DmPersist(session));
    EXPECT_EQ(0u, MtuOf("lost"));
    Renew(session);

    // A full disk: as long as the log has room, and then no longer.
    std::mt19937 random(1);
    // A fixed seed gives the same rows in each run.
    uint32_t commits = 0, ret = 0;
    PLT_SetDiskFree(0);
    // The counter is raised once more after the refusal. So commits - 1 is the refused round and
    // commits - 2 the last one that was kept, which the checks below rely on.
    for (; !ret && commits < 100; ++commits) {
        for (int i = 0; i < 2000; ++i) {
            model::NewRow row = NewObject(session, PORT);
            row.SetText(1, std::to_string(commits) + "/" + std::to_string(i));
            // The 80 random letters, from '0' to 'o', fill the description and leave little for
            // any compression to gain.
            std::string noise(80, ' ');
            for (char &letter : noise)
                letter = static_cast<char>('0' + random() % 64);
            row.SetText(3, noise);
            ASSERT_EQ(0u, Write(session, row));
        }
        ret = Commit(session);
    }
    EXPECT_EQ(0x8002F2u, ret);
    EXPECT_GT(commits, 3u);
    EXPECT_EQ(0u, MtuOf(std::to_string(commits - 1) + "/0"));
    PLT_SetDiskFree(0xFFFFFFFF);
    // The refused candidate still holds its 2000 rows. Without a new one they would be committed
    // together with "again".
    Renew(session);
    AddPort(session, "again");
    ASSERT_EQ(0u, Commit(session));

    ASSERT_EQ(0u, Restart());
    EXPECT_EQ(1500u, MtuOf("port2"));
    EXPECT_EQ(0u, MtuOf("lost"));
    EXPECT_EQ(1500u, MtuOf(std::to_string(commits - 2) + "/1999"));
    EXPECT_EQ(0u, MtuOf(std::to_string(commits - 1) + "/0"));
    EXPECT_EQ(1500u, MtuOf("again"));
}

// The board loses its power: no file was written, only what each commit wrote itself.
TEST_F(CommitTest, BringsBackWhatWasAnsweredBeforeAPowerCut)
{
    // The child works on a copy of the process, so its databases are lost with it and the parent
    // finds only what reached the disk.
    pid_t child = fork();
    if (child == 0) {
        uint16_t session = Open(40);
        for (uint32_t mtu = 1; mtu <= 4; ++mtu) {
            SetMtu(session, "port0", mtu);
            Commit(session);
        }
        // The fourth commit is taken back as a point, and the next one then covers both numbers, 4
        // to 5.
        PLT_DmDropLastPoint(); // its commit failed
        SetMtu(session, "port0", 5);
        Commit(session);
        SetMtu(session, "port0", 6);
        Commit(session);
        // Leaves without destructors or TearDown, which would otherwise write things out in order
        // and delete the folder.
        _exit(0);
    }
    // It starts as a failure, so a wait that does not work is not taken for a child that ended
    // well.
    int status = 1;
    waitpid(child, &status, 0);
    ASSERT_EQ(0, status);
    std::string log = folder + "/qebv8/os/run/data/box/points.log";
    auto whole = std::filesystem::temp_directory_path() / "whole.log";
    // A copy is kept because each restart below needs the log as the child left it.
    std::filesystem::copy_file(log, whole, std::filesystem::copy_options::overwrite_existing);

    ASSERT_EQ(0u, Restart());
    EXPECT_EQ(6u, MtuOf("port0"));
    EXPECT_EQ(5u, PointFiles().size()); // 1, 2, 3, 4 to 5, and 6

    // The last write did not reach the disk whole, so nobody was told of that commit.
    CMF_DBDiff_DeleteAll(0, "test", nullptr);
    CMF_DBDiff_Destroy(0);
    const auto damageLog = [&](int commit) {
        std::filesystem::copy_file(whole, log, std::filesystem::copy_options::overwrite_existing);
        // Opened for reading as well as writing, the file is not emptied and a single byte changes
        // in place.
        std::fstream torn(log, std::ios::in | std::ios::out);
        // For commit 6 this is byte 6 * 4096 + 100 = 24676, inside what the last commit wrote.
        torn.seekp(commit * 4096 + 100);
        torn.put('!');
    };
    damageLog(6);
    ASSERT_EQ(0u, Restart());
    EXPECT_EQ(5u, MtuOf("port0"));

    // Nobody misses what was to go.
    for (bool wasToGo : {false, true}) {
        CMF_DBDiff_DeleteAll(0, "test", nullptr);
        CMF_DBDiff_UpdateBaseID(0, 1, "test", nullptr);
        CMF_DBDiff_Destroy(0);
        // Later commits follow the third, so this is no unfinished last write: something that was
        // answered may be missing.
        damageLog(3);
        EXPECT_EQ(0u, CMF_DBDiff_Init(0, 1, nullptr));
        if (wasToGo) {
            EXPECT_EQ(0u, CMF_DBDiff_DeleteAll(0, "test", nullptr));
        }
        // The doubt remains after the start, but goes once all points have been deleted on
        // purpose.
        EXPECT_EQ(!wasToGo, PLT_DmMayHaveLostPoints());
    }
    // The copy lies outside the board's folder, so TearDown does not reach it.
    std::filesystem::remove(whole);
}

TEST_F(CommitTest, GivesNumbersThatNobodyElseHas)
{
    // Neither session sees the other's candidate, yet both draw port numbers from one sequence.
    uint16_t a = Open(40), b = Open(41);
    EXPECT_EQ(3u, AddPort(a, "a")); // two default records
    EXPECT_EQ(4u, AddPort(b, "b"));
    EXPECT_EQ(5u, AddPort(b, "c"));
    DeletePort(b, "c");
    // Port c is gone from the candidate, so its number 5 is free again, and the next session to
    // ask gets it.
    ASSERT_EQ(0u, CMF_IndexReleaseForCfg(b, nullptr)); // the command was undone
    EXPECT_EQ(5u, AddPort(a, "d"));
    ASSERT_EQ(0u, CMF_IndexDrop(b, rdb, CandidateOf(b), nullptr));
    // A new number is one above the highest in use. That is 5, held by session a, so the gap at 4
    // is not filled.
    EXPECT_EQ(6u, AddPort(b, "e")) << "4 is free, but not the highest";
    // A number noted from outside counts like one in use, so the next is 21 although 7 to 19 were
    // not given out.
    ASSERT_EQ(0u, PLT_NoteIndex(rdb, PORT, 20));
    EXPECT_EQ(21u, AddPort(a, "f"));
}

TEST_F(CommitTest, FindsObjectsByName)
{
    uint16_t session = Open(40);
    uint32_t port2 = AddPort(session, "port2");
    model::NewRow route = NewObject(session, ROUTE);
    route.SetNumber(1, 5);
    route.SetText(2, "home");
    ASSERT_EQ(0u, Write(session, route));
    // The question is the class in 4 bytes and then the name without its end; the answer
    // overwrites the start of the same buffer. An error comes back negative, so it cannot be taken
    // for an index.
    auto find = [&](uint32_t cdb, uint32_t cid, const char *name) {
        char value[64];
        memcpy(value, &cid, 4);
        strcpy(value + 4, name);
        uint16_t index = 0xFFFF, length = 0;
        uint32_t ret = CMF_QueryIndexByName(cdb, rdb, 0, value, static_cast<uint16_t>(4 + strlen(name)), value, &index,
                                            &length, nullptr);
        return ret ? -int64_t(ret) : int64_t(model::Load<uint32_t>(reinterpret_cast<uint8_t *>(value)));
    };
    EXPECT_EQ(1, find(NONE, PORT, "port0"));
    EXPECT_EQ(port2, find(CandidateOf(session), PORT, "port2"));
    EXPECT_EQ(-0x202A0056, find(NONE, PORT, "port2")) << "not committed";
    // The whole name must match; the beginning of "port0" is not enough.
    EXPECT_EQ(-0x202A0056, find(NONE, PORT, "port"));
    EXPECT_EQ(-0x202A0056, find(NONE, 0x01020304, "port0"));
    EXPECT_EQ(-0x202A0056, find(CandidateOf(session), ROUTE, "home")) << "a class without a name field";
}

// The standby takes over which numbers a candidate has, piece by piece.
TEST_F(CommitTest, SendsTheBookOfNumbersInPieces)
{
    uint16_t session = Open(40);
    for (int i = 0; i < 100; ++i)
        AddPort(session, "p" + std::to_string(i));
    std::vector<MIM_IDXBOOK_REC> book;
    uint64_t iteration = 0;
    uint8_t isEnd = 0;
    for (int piece = 0; !isEnd && piece < 100; ++piece) {
        // A piece has a head of 4 bytes, the session and the count, and 12 bytes for each number.
        // So 200 bytes hold at most 16 of them, and 100 numbers need several pieces.
        uint8_t out[200];
        uint16_t length = sizeof out;
        ASSERT_EQ(0u, CMF_CreateIndexBookExtractNext(session, &length, out, &iteration, &isEnd, nullptr));
        ASSERT_EQ(session, model::Load<uint16_t>(out));
        for (int i = 0; i < model::Load<uint16_t>(out + 2); ++i)
            book.push_back(model::Load<MIM_IDXBOOK_REC>(out + 4 + 12 * i));
    }
    // The position returns to 0 at the end, so the same variable could start another run.
    EXPECT_EQ(0u, iteration);
    ASSERT_EQ(100u, book.size());

    MIM_LIB_IdxDestruct(); // the standby
    ASSERT_EQ(0u, CMF_BakRestoreIndexBookTbl(session, 100, book.data(), nullptr));
    // The ports took 3 to 102, which is known only from the restored book, so the next is 103.
    EXPECT_EQ(103u, AddPort(session, "next"));
    ASSERT_EQ(0u, CMF_IndexDrop(session, rdb, CandidateOf(session), nullptr));
    // With the session's numbers dropped, only the two default ports still count.
    EXPECT_EQ(3u, AddPort(session, "again"));
}

TEST_F(CommitTest, SeesWhenSomebodyElseChangedTheSameObject)
{
    uint16_t a = Open(40), b = Open(41);
    SetMtu(a, "port0", 1);
    // Both sessions create a port of this name under different indexes, so the conflict can only
    // be seen by the key.
    AddPort(a, "both");
    SetMtu(b, "port1", 2);
    ASSERT_EQ(0u, Commit(b));
    // What was committed meanwhile concerns port1, which session a has not touched.
    EXPECT_FALSE(MIM_CheckCurrentCDBConflict(a, 1, nullptr));
    AddPort(b, "both");
    ASSERT_EQ(0u, Commit(b));
    EXPECT_TRUE(MIM_CheckCurrentCDBConflict(a, 1, nullptr));
    EXPECT_TRUE(MIM_CheckCurrentCDBConflict(99, 1, nullptr)) << "cannot be found out";
}

TEST_F(CommitTest, TellsWhichPointsAReStartMayTrust)
{
    uint16_t session = Open(40);
    uint32_t base = 9, last = 9;
    EXPECT_EQ(0x8015C3u, CMF_DBDiff_GetEntirety(0, 0, &base, &last, nullptr));
    for (uint32_t mtu = 1; mtu <= 5; ++mtu) {
        SetMtu(session, "port0", mtu);
        ASSERT_EQ(0u, Commit(session));
    }
    EXPECT_EQ(0u, CMF_DBDiff_GetEntirety(0, 0, &base, &last, nullptr));
    EXPECT_EQ(std::pair(0u, 5u), std::pair(base, last));

    // A save: the base moves, what is older goes.
    ASSERT_EQ(0u, CMF_DBDiff_UpdateBaseID(0, 2, "saved", nullptr));
    ASSERT_EQ(0u, CMF_DBDiff_DeleteUnusedPoint(0, nullptr));
    EXPECT_EQ(std::vector<std::string>({"cfgdiff_00000003_00000003.dat", "cfgdiff_00000004_00000004.dat",
                                        "cfgdiff_00000005_00000005.dat", "cfgdiff_mng.dat"}),
              PointFiles());
    auto state = [&] {
        // Reads the files again without loading the database. The call also sets base and last,
        // which the checks after it use.
        CMF_DBDiff_Init(0, 0, nullptr); // as after a restart
        return CMF_DBDiff_GetEntirety(0, 0, &base, &last, nullptr);
    };
    EXPECT_EQ(0u, state());
    EXPECT_EQ(std::pair(2u, 5u), std::pair(base, last));

    std::string file = Box() + "/cfgdiff_00000004_00000004.dat";
    {
        std::fstream damage(file, std::ios::in | std::ios::out);
        // The byte changed lies inside the file, so its name and length stay as they were and only
        // a look at the content finds the damage.
        damage.seekp(70);
        damage.put('!');
    }
    EXPECT_EQ(0x8015C4u, state());
    EXPECT_EQ(0u, CMF_DBDiff_FastGetEntirety(0, &base, &last, nullptr)) << "names alone are fine";
    // Points 3 and 5 without 4 are a gap, and it is reported with the same code as a damaged
    // point.
    std::filesystem::remove(file);
    EXPECT_EQ(0x8015C4u, state());
    PLT_SetDiskFree(0);
    ASSERT_EQ(0u, CMF_DBDiff_UpdateBaseID(0, 5, "saved", nullptr));
    PLT_SetDiskFree(UINT32_MAX);
    EXPECT_EQ(0x8015CDu, state());
    // The missing point 4 lies below this base and no longer matters.
    EXPECT_EQ(5u, base);

    // Somebody chooses another file, and the board is left without the new base. A commit behind that counts.
    for (const bool commits : {true, false}) {
        ASSERT_EQ(0u, PLT_DmExpectStartup("old.cfg"));
        ASSERT_EQ(0u, CFG_SetNextStartupFile(0, 0, "old.cfg", nullptr));
        SetMtu(session, "port0", 6);
        // The first round commits behind the choice of the file and keeps base 5; the second does
        // not, and the base falls back to 0.
        ASSERT_EQ(0u, commits ? Commit(session) : 0);
        state();
        EXPECT_EQ(commits ? 5u : 0u, base);
    }
}

// Committed configuration that cannot be merged is kept for whoever looks for it.
TEST_F(CommitTest, SetsPointsAsideThatCannotBeMerged)
{
    uint16_t session = Open(40);
    for (uint32_t mtu = 1; mtu <= 3; ++mtu) {
        SetMtu(session, "port0", mtu);
        ASSERT_EQ(0u, Commit(session));
    }
    // Cut to 80 bytes, the second point still has its name but can no longer be merged.
    std::filesystem::resize_file(Box() + "/cfgdiff_00000002_00000002.dat", 80);
    CMF_DBDiff_Destroy(0);
    StartRunning();
    uint32_t start = 0, reached = 0;
    EXPECT_EQ(0x8015C8u, CMF_DBDiff_MergeToCDB(0, rdb, NONE, 1, 3, &start, &reached, nullptr));
    // This is the point that failed, not the last good one: point 1 was merged, which is why the
    // mtu is 1.
    EXPECT_EQ(2u, reached);
    EXPECT_EQ(1u, MtuOf("port0"));
    // Everything from the failed point on is renamed. The third is undamaged, but it builds on the
    // second and must not be merged without it.
    ASSERT_EQ(0u, CMF_DBDiff_DeleteRedundantFile(0, reached, nullptr));
    EXPECT_EQ(1u, CMF_DBDiff_GetLastPoint(0, nullptr));
    EXPECT_EQ(std::vector<std::string>({"badcfgdiff_00000002_00000002.dat", "badcfgdiff_00000003_00000003.dat",
                                        "cfgdiff_00000001_00000001.dat"}),
              PointFiles());
}

TEST_F(CommitTest, ShowsThePointsChanges)
{
    uint16_t session = Open(40);
    AddPort(session, "port2");
    SetMtu(session, "port0", 1);
    DeletePort(session, "port1");
    ASSERT_EQ(0u, Commit(session));
    uint64_t handle[6] = {};
    ASSERT_EQ(0u, CMF_DBDiff_BeginQuery(1, handle, nullptr));
    uint32_t row = model::RowLength(ClassOf(PORT));
    std::vector<std::pair<uint32_t, uint32_t>> seen;
    MIM_DIFF_REC *record = nullptr;
    // Each record is allocated for the caller, who frees it before asking for the next.
    while (CMF_DBDiff_QueryNextRecord(handle, &record, nullptr) == 0) {
        EXPECT_EQ(uint32_t(PORT), record->uiValue);
        seen.emplace_back(record->uiKind, record->uiLength);
        QEB_Free_F(record, __FILE__, __LINE__);
    }
    CMF_DBDiff_EndQuery(handle);
    // Each record has 4 bytes ahead of its rows. A changed port carries two rows, a deleted or a
    // new one only one; the kinds are numbered like the operations in the result table.
    EXPECT_EQ((std::vector<std::pair<uint32_t, uint32_t>>{{1, 4 + 2 * row}, {2, 4 + row}, {0, 4 + row}}), seen);
    // There is only one point, so asking for the seventh fails at once.
    EXPECT_EQ(0x8015C3u, CMF_DBDiff_BeginQuery(7, handle, nullptr));
}

} // namespace
