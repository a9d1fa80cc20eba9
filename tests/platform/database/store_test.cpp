// The store: records found by key and by condition, candidates over a running database,
// differences, and what happens when memory runs out.
#include <map>
#include <random>
#include <thread>
#include <unistd.h>

#include "fixture.h"
#include "platform/database/tree.h"
#include "platform/depository/depository.h"

namespace
{

using StoreTest = DatabaseTest;

// Random writes to a tree and to a std::map, with copies taken on the way: every copy must
// stay what it was, and the difference of two copies must be that of the maps.
struct Item {
    // The count starts at 1 for whoever made the item. Ref takes that reference over; if it added
    // one of its own, the item would never be deleted.
    std::atomic<int> refs{1};
    std::string key;
    int value;
    // Items in existence. The test expects 0 once the tree and its copies are gone, which shows a
    // missing Release as well as one too many.
    static inline std::atomic<int> alive{0};
    Item(std::string text, int number) : key(std::move(text)), value(number) { ++alive; }
    ~Item() { --alive; }
    std::string_view Key() const { return key; }
    void AddRef() { ++refs; }
    // Deletes the item with its last reference, so items have to come from new.
    void Release()
    {
        if (--refs == 0)
            delete this;
    }
};

TEST(TreeTest, CopiesStayWhatTheyWereAndDifferByWhatWasWritten)
{
    using Map = std::map<std::string, int>;
    using ItemTree = database::Tree<Item>;
    // The fixed seed gives the same writes in each run, so a failure can be repeated.
    std::mt19937 random(1);
    {
        ItemTree tree;
        Map map;
        std::vector<std::pair<ItemTree, Map>> copies;
        for (int round = 0; round < 60; ++round) {
            // Rounds 13 to 19 of each twenty erase in 8 of 10 steps, the others in 2 of 10. The
            // tree thus grows and shrinks several times.
            bool shrink = round % 20 > 12;
            for (int i = 0; i < 700; ++i) {
                // Each third round takes numbers in a row, for example 2100 to 2799 in round 3;
                // the others draw from 5000 numbers, so that keys repeat and Put also replaces.
                std::string key = "port" + std::to_string(round % 3 ? random() % 5000 : round * 700 + i);
                if (random() % 10 < (shrink ? 8u : 2u)) {
                    // Erase must tell whether the key was there, just as the map does.
                    EXPECT_EQ(map.erase(key) == 1, tree.Erase(key));
                } else {
                    tree.Put(database::Ref<Item>(new Item(key, i)));
                    map[key] = i;
                }
            }
            // The copy is taken between writes, and the tree goes on changing after it.
            copies.emplace_back(tree, map);
        }
        // The checks start after the last round, so an early copy has lived through the writes of
        // the later ones.
        for (size_t i = 0; i < copies.size(); ++i) {
            const auto &[copy, expected] = copies[i];
            ASSERT_EQ(expected.size(), copy.Size());
            // The cursor has to give the items in the map's order, which is that of the keys'
            // bytes: "port10" comes before "port9".
            ItemTree::Cursor at(copy);
            for (const auto &[key, value] : expected) {
                ASSERT_TRUE(at.Get());
                ASSERT_EQ(key, at.Get()->key);
                ASSERT_EQ(value, at.Get()->value);
                // Compares pointers: the search and the walk must reach the same item, not just
                // equal ones.
                ASSERT_EQ(at.Get(), copy.Find(key));
                at.Next();
            }
            ASSERT_FALSE(at.Get());
            // Neighbours differ by one round. The first copy is compared with the last one
            // instead, so a large difference is covered too.
            const auto &[other, otherMap] = copies[i ? i - 1 : copies.size() - 1];
            Map rebuilt = otherMap;
            // Applies each difference to the other copy's map. An item without a successor was
            // erased, the rest are new or changed; a difference left out makes the two maps
            // unequal.
            ItemTree::Diff(other, copy, [&](const Item *old, const Item *now) -> uint32_t {
                if (now)
                    rebuilt[now->key] = now->value;
                else
                    rebuilt.erase(old->key);
                return 0;
            });
            ASSERT_EQ(expected, rebuilt);
        }
    }
    // The block above has ended, and with it the tree and the copies that held references.
    EXPECT_EQ(0, Item::alive);
}

TEST(TreeTest, FindsKeysThatCameInDescendingOrder)
{
    // Two bytes with the high one first, so byte order is number order: 200 is 00 C8 and 999 is 03
    // E7. The keys contain zero bytes and bytes above 7F, which a comparison as C strings or
    // signed characters would get wrong.
    auto keyOf = [](int number) { return std::string{static_cast<char>(number >> 8), static_cast<char>(number)}; };
    database::Tree<Item> tree;
    // Runs from 999 down to 0, so each new key goes in front of the others.
    for (int i = 1000; i-- > 0;)
        tree.Put(database::Ref<Item>(new Item(keyOf(i), i)));
    EXPECT_EQ(1000u, tree.Size());
    for (int i = 0; i < 1000; ++i)
        ASSERT_TRUE(tree.Find(keyOf(i))) << i;
}

TEST_F(StoreTest, FullTableStillTellsThatTheKeyExists)
{
    CMF_DB_FIELDDEF field{"id", 0, 11, 4};
    CMF_DB_INDEXDEF index{"byid", 2, 1, 1, {0}};
    // The 1 after the two zeros limits the table to one record; the fixture's table has 0 there.
    CMF_DB_TBLDEF table{"single", 0, 0, 1, 1, 1, &field, &index, 0};
    ASSERT_EQ(0u, PLT_CreateTblById(uiDbId, 8, &table));
    uint32_t first = 1, second = 2;
    EXPECT_EQ(0u, CFG_InsertOneRecord(uiDbId, 8, sizeof first, &first));
    // Both errors apply now, since the table is full and the key is taken. The existing key must
    // be the one reported.
    EXPECT_EQ(PLT_ERR_EXISTS, CFG_InsertOneRecord(uiDbId, 8, sizeof first, &first));
    EXPECT_EQ(PLT_DB_TABLE_FULL, CFG_InsertOneRecord(uiDbId, 8, sizeof second, &second));
}

TEST_F(StoreTest, SelectsInKeyOrderByAnyCondition)
{
    // The order of the keys must be that of the numbers. By their bytes in memory on a
    // little-endian machine 256 would come before 1, and by their text p256 before p5. Record 5
    // gets the level -7, the others their own number, and odd ids get serial 1.
    for (uint32_t id : {300u, 2u, 1u, 256u, 5u})
        ASSERT_EQ(0u, Insert(MakePort(id, ("p" + std::to_string(id)).c_str(), static_cast<int16_t>(id == 5 ? -7 : id),
                                      id % 2)));
    EXPECT_EQ(PLT_ERR_EXISTS, Insert(MakePort(5, "again")));
    // 5 bytes are not a record of 22.
    EXPECT_EQ(PLT_ERR_ARGUMENT, PLT_StoreInsert(PLT_DB_NONE, uiDbId, PORT, "short", 5));
    EXPECT_EQ("p1 p2 p5 p256 p300", Names(nullptr));

    uint32_t id = 5, odd = 1;
    int16_t level = 1;
    // The operations 0 to 5 are tried on id 5: equal, unequal, less, less or equal, greater,
    // greater or equal. Of the levels only -7 is below 1; read without its sign it would be 65529.
    // "p25" must not match as the beginning of "p256", and a field 9 that does not exist is an
    // error, not an empty result.
    struct {
        CMF_DB_CONDS conds;
        const char *expected;
    } cases[] = {
        {Where(0, 0, &id, 4), "p5"},        {Where(0, 1, &id, 4), "p1 p2 p256 p300"},
        {Where(0, 2, &id, 4), "p1 p2"},     {Where(0, 3, &id, 4), "p1 p2 p5"},
        {Where(0, 4, &id, 4), "p256 p300"}, {Where(0, 5, &id, 4), "p5 p256 p300"},
        {Where(2, 2, &level, 2), "p5"}, // a negative number is less
        {WhereName("p256"), "p256"},        {WhereName("p25"), ""},
        {Where(3, 0, &odd, 4), "p1 p5"},    {Where(9, 0, &odd, 4), "failed"},
    };
    for (const auto &test : cases)
        EXPECT_EQ(test.expected, Names(&test.conds));

    // Asks for serial and then id. The packed records follow this order, not that of the table.
    CMF_DB_FIELDS fields{2, {3, 0}};
    uint8_t packed[20];
    // The filling shows whether anything is written behind the records.
    memset(packed, 0xEE, sizeof packed);
    // There is room for 5 records by number but for 17 bytes only, and the smaller limit counts:
    // 17 / 8 gives 2.
    CMF_DB_RECBUF buffer{0, 5, 17, 0, packed};
    ASSERT_EQ(0u, CMF_TPC_SelectAllRec(PLT_DB_NONE, uiDbId, PORT, nullptr, &fields, &buffer));
    EXPECT_EQ(2, buffer.usRecNum); // 17 bytes have room for two records of eight
    EXPECT_EQ(8u, buffer.uiRecLen);
    // Record 1 is serial 1 and id 1, record 2 is serial 0 and id 2; the seventeenth byte still has
    // its filling.
    EXPECT_EQ(0, memcmp(packed, "\1\0\0\0\1\0\0\0\0\0\0\0\2\0\0\0\xEE", 17));
}

TEST_F(StoreTest, SelectGoesOnBehindTheLastRecordWhileOthersWrite)
{
    for (uint32_t id = 10; id < 20; ++id)
        Insert(MakePort(id, ("p" + std::to_string(id)).c_str()));
    uint32_t select;
    ASSERT_EQ(0u, CMF_TPC_BeginSelect(PLT_DB_NONE, uiDbId, PORT, nullptr, nullptr, &select));
    std::string seen;
    Port ports[3];
    CMF_DB_RECBUF buffer{0, 3, sizeof ports, 0, reinterpret_cast<uint8_t *>(ports)};
    // Ten records come in chunks of 3, 3, 3 and 1, and the fifth fetch ends the loop.
    while (CMF_TPC_FetchSelectRec(0, select, &buffer) == 0) {
        for (int i = 0; i < buffer.usRecNum; ++i)
            seen += std::string(ports[i].acName) + " ";
        // Deletes the very record at which the select stands, p12 after the first chunk. The
        // select must find its way on from the key alone.
        CMF_DB_CONDS last = WhereId(ports[buffer.usRecNum - 1].uiId);
        CMF_TPC_DeleteRec(PLT_DB_NONE, uiDbId, PORT, &last, nullptr);
        // Key 5 lies before the place reached, so "early" must not turn up in seen. From the
        // second chunk on the key exists, and the refusal does not matter.
        Insert(MakePort(5, "early"));
        // The fetch has put the number of records here, so the room has to be set again.
        buffer.usRecNum = 3;
    }
    EXPECT_EQ("p10 p11 p12 p13 p14 p15 p16 p17 p18 p19 ", seen);
    // The first argument differs from the 0 used for fetching, and the select ends all the same.
    EXPECT_EQ(0u, CMF_TPC_EndSelect(77, select));
    EXPECT_EQ(PLT_DB_NO_DATABASE, CMF_TPC_FetchSelectRec(0, select, &buffer));
}

TEST_F(StoreTest, UpdateChangesAllMatchesOrNone)
{
    for (uint32_t id = 1; id <= 3; ++id)
        Insert(MakePort(id, ("p" + std::to_string(id)).c_str(), 0, 9));
    uint32_t serial = 9, taken = 2, free = 4;
    CMF_DB_CONDS all = Where(3, 0, &serial, 4), first = WhereId(1);
    CMF_DB_FIELDS key{1, {0}}, name{1, {1}};
    // The buffer refers to taken and does not hold a number itself; further down it is pointed at
    // free for the update that succeeds.
    CMF_DB_RECBUF value{0, 1, 4, 4, reinterpret_cast<uint8_t *>(&taken)};
    EXPECT_EQ(PLT_ERR_EXISTS, CMF_TPC_UpdateRec(PLT_DB_NONE, uiDbId, PORT, &first, &key, &value));
    // Three records cannot share key 2. The names checked next show that none of them was changed
    // on the way to the error.
    EXPECT_EQ(PLT_ERR_EXISTS, CMF_TPC_UpdateRec(PLT_DB_NONE, uiDbId, PORT, &all, &key, &value));
    EXPECT_EQ("p1 p2 p3", Names(nullptr));
    value.pucBuf = reinterpret_cast<uint8_t *>(&free);
    EXPECT_EQ(0u, CMF_TPC_UpdateRec(PLT_DB_NONE, uiDbId, PORT, &first, &key, &value));
    // p1 now has key 4 and has moved behind 2 and 3.
    EXPECT_EQ("p2 p3 p1", Names(nullptr));
    char text[12] = "same";
    CMF_DB_RECBUF named{0, 1, sizeof text, sizeof text, reinterpret_cast<uint8_t *>(text)};
    EXPECT_EQ(0u, CMF_TPC_UpdateRec(PLT_DB_NONE, uiDbId, PORT, &all, &name, &named));
    CMF_DB_CONDS same = WhereName("same"), gone = WhereName("p1");
    // Found by the new name, so the index on names has followed the update.
    EXPECT_EQ("same same same", Names(&same));
    // An update that matches nothing reports this and does not pass as a success.
    EXPECT_EQ(PLT_ERR_NOT_FOUND, CMF_TPC_UpdateRec(PLT_DB_NONE, uiDbId, PORT, &gone, &name, &named));
}

// The candidate lives while others commit: it shows their changes, except where it has its own.
TEST_F(StoreTest, CandidateShowsTheDatabaseOfNowUnderItsChanges)
{
    for (uint32_t id = 1; id <= 4; ++id)
        Insert(MakePort(id, ("p" + std::to_string(id)).c_str(), 0, 1));
    uint32_t cdb;
    ASSERT_EQ(0u, CMF_TPC_BeginCDB(uiDbId, &cdb));
    CMF_DB_CONDS second = WhereId(2), third = WhereId(3);
    char text[12] = "mine";
    CMF_DB_FIELDS name{1, {1}};
    CMF_DB_RECBUF named{0, 1, sizeof text, sizeof text, reinterpret_cast<uint8_t *>(text)};
    // The candidate deletes 2, renames 3 and adds 9. The database must show none of it before the
    // commit.
    ASSERT_EQ(0u, CMF_TPC_DeleteRec(cdb, uiDbId, PORT, &second, nullptr));
    ASSERT_EQ(0u, CMF_TPC_UpdateRec(cdb, uiDbId, PORT, &third, &name, &named));
    ASSERT_EQ(0u, Insert(MakePort(9, "new", 0, 1), cdb));
    EXPECT_EQ("p1 p2 p3 p4", Names(nullptr));

    ASSERT_EQ(0u, Insert(MakePort(5, "other", 0, 1)));
    CMF_DB_CONDS first = WhereId(1);
    CMF_TPC_DeleteRec(PLT_DB_NONE, uiDbId, PORT, &first, nullptr);
    // Record 3 goes away in the database although the candidate has renamed it.
    CMF_TPC_DeleteRec(PLT_DB_NONE, uiDbId, PORT, &third, nullptr);
    // 1 has gone with the database and 2 by the candidate's own deletion. 3 stays as "mine",
    // because the candidate's version outweighs the deletion; 4 and 5 come from the database and 9
    // from the candidate.
    EXPECT_EQ("mine p4 other new", Names(nullptr, cdb));
    uint32_t serial = 1, count = 0;
    CMF_DB_CONDS bySerial = Where(3, 0, &serial, 4), byName = WhereName("mine"), byOldName = WhereName("p3");
    EXPECT_EQ("mine p4 other new", Names(&bySerial, cdb)); // through the index
    EXPECT_EQ("mine", Names(&byName, cdb));
    // The renamed record must no longer be found under its old name.
    EXPECT_EQ("", Names(&byOldName, cdb));
    EXPECT_EQ(0u, CMF_TPC_CountMatchingRecs(cdb, uiDbId, PORT, nullptr, &count));
    EXPECT_EQ(4u, count);

    std::string changes;
    // Writes one change as old>new, with "-" for a side that has no record.
    auto note = [](const PLT_CHANGE *change, void *context) -> uint32_t {
        auto nameOf = [](const uint8_t *record) {
            return record ? reinterpret_cast<const Port *>(record)->acName : "-";
        };
        *static_cast<std::string *>(context) +=
            std::string(nameOf(change->pucOld)) + ">" + nameOf(change->pucNew) + " ";
        return 0;
    };
    EXPECT_EQ(0u, PLT_StoreChanges(cdb, note, &changes));
    // The old side is still p3, though the database has lost that record since: it is what the
    // candidate found when it made the change.
    EXPECT_EQ("p2>- p3>mine ->new ", changes);

    uint32_t before, after = uiDbId;
    // Keeps the state just before the commit, to compare with afterwards. Its name goes on the
    // list so that TearDown drops it.
    ASSERT_EQ(0u, PLT_StoreSnapshot(uiDbId, "before", &before));
    names.push_back("before");
    EXPECT_EQ(0u, CMF_TPC_CommitCDBEx(uiDbId, cdb));
    EXPECT_EQ("mine p4 other new", Names(nullptr));
    // The commit has used the candidate up, so its number is no longer known.
    EXPECT_EQ(PLT_DB_NO_DATABASE, CMF_TPC_CommitCDBEx(uiDbId, cdb));
    changes.clear();
    EXPECT_EQ(0u, PLT_StoreDiff(before, after, note, &changes));
    // The snapshot was taken after record 3 had been deleted, so here "mine" has no old side,
    // unlike in the candidate's own list.
    EXPECT_EQ("p2>- ->mine ->new ", changes);
}

TEST_F(StoreTest, ChangesTakenBackLeaveNothingToCommit)
{
    Insert(MakePort(1, "p1"));
    uint32_t cdb;
    ASSERT_EQ(0u, CMF_TPC_BeginCDB(uiDbId, &cdb));
    CMF_DB_CONDS first = WhereId(1), second = WhereId(2);
    // No change must be reported, so this must not be called; 99 would then turn up in place of
    // the expected 0.
    auto count = [](const PLT_CHANGE *, void *) -> uint32_t { return 99; };
    Port same = MakePort(1, "p1");
    CMF_DB_RECBUF buffer{0, 1, sizeof same, 0, reinterpret_cast<uint8_t *>(&same)};
    // Without a list of fields the whole record is written, and here it is equal to the old one.
    EXPECT_EQ(0u, CMF_TPC_UpdateRec(cdb, uiDbId, PORT, &first, nullptr, &buffer));
    EXPECT_EQ(0u, PLT_StoreChanges(cdb, count, nullptr));
    // Added and deleted again, then deleted and added again with the same content: both pairs
    // cancel out.
    Insert(MakePort(2, "new"), cdb);
    CMF_TPC_DeleteRec(cdb, uiDbId, PORT, &second, nullptr);
    CMF_TPC_DeleteRec(cdb, uiDbId, PORT, &first, nullptr);
    Insert(MakePort(1, "p1"), cdb);
    EXPECT_EQ(0u, PLT_StoreChanges(cdb, count, nullptr));
    EXPECT_EQ(0u, CMF_TPC_RollbackByCDBId(cdb));
    // Rolling back a candidate that is already gone counts as done.
    EXPECT_EQ(0u, CMF_TPC_RollbackByCDBId(cdb));
}

TEST_F(StoreTest, ExtractEndsWithItsLastChunk)
{
    Port ports[3];
    uint32_t *select = nullptr;
    CMF_DB_RECBUF buffer{0, 3, sizeof ports, 0, reinterpret_cast<uint8_t *>(ports)};
    // An empty table is no error: no records come, and no select is left open.
    EXPECT_EQ(0u, CMF_DbDataExtractNext(PLT_DB_NONE, uiDbId, PORT, nullptr, &buffer, &select));
    EXPECT_EQ(0, buffer.usRecNum);
    EXPECT_EQ(nullptr, select);
    for (uint32_t id = 0; id < 6; ++id)
        Insert(MakePort(id, "p"));
    for (bool last : {false, true}) {
        // The call before has set the number to 0 or 3, so the room is given anew.
        buffer.usRecNum = 3;
        EXPECT_EQ(0u, CMF_DbDataExtractNext(PLT_DB_NONE, uiDbId, PORT, nullptr, &buffer, &select));
        EXPECT_EQ(3, buffer.usRecNum);
        // Six records fill two chunks exactly. The second must already end the select, without a
        // further call that brings nothing.
        EXPECT_EQ(last, select == nullptr);
    }
}

// The candidate of a session moves to another one, which commits it.
TEST_F(StoreTest, SessionsHandTheirCandidateOver)
{
    ASSERT_EQ(0u, DEP_Init(nullptr));
    uint32_t first, second, moved;
    ASSERT_EQ(0u, CMF_TPC_BeginCDB(uiDbId, &first));
    ASSERT_EQ(0u, CMF_TPC_BeginCDB(uiDbId, &second));
    for (auto [id, cdb] : {std::pair<uint16_t, uint32_t>{5, first}, {6, second}}) {
        CFG_SESSION_CB session{};
        session.usSsnId = id;
        session.uiCandidateConfigDataID = cdb;
        session.uiRunningConfigDataID = uiDbId;
        ASSERT_EQ(0u, DEP_InsertSession(&session));
    }
    Insert(MakePort(1, "mine"), first);
    Insert(MakePort(2, "theirs"), second);
    // Session 6 gets the candidate of session 5 and loses its own, so "theirs" never reaches the
    // database.
    ASSERT_EQ(0u, CMF_TransferCDB(5, 6, &moved));
    EXPECT_EQ(first, moved);
    EXPECT_EQ(0u, CMF_TPC_CommitCDB(5, 0, 0)); // nothing left to commit
    EXPECT_EQ("", Names(nullptr));
    EXPECT_EQ(0u, CMF_TPC_CommitCDB(6, 0, 0));
    EXPECT_EQ("mine", Names(nullptr));
    // After the commit the session must not go on naming a candidate that is gone.
    EXPECT_EQ(PLT_DB_NONE, DEP_GetSessionCB(6)->uiCandidateConfigDataID);
    uint32_t left;
    EXPECT_EQ(0u, CMF_TPC_GetActiveCDBNum(uiDbId, &left));
    // One candidate was committed and the other dropped by the transfer, so neither is left.
    EXPECT_EQ(0u, left);

    ASSERT_EQ(0u, CMF_TPC_BeginCDB(uiDbId, &first));
    // Session 5 lost its candidate in the transfer and is given a new one by hand.
    DEP_GetSessionCB(5)->uiCandidateConfigDataID = first;
    CMF_TPC_DropDB("rdb", 1); // the candidate goes with its database
    // The candidate no longer exists, but the rollback must still succeed and clear the session's
    // entry.
    EXPECT_EQ(0u, CMF_RollbackCDB(5));
    EXPECT_EQ(PLT_DB_NONE, DEP_GetSessionCB(5)->uiCandidateConfigDataID);
    DEP_Destroy();
}

// Whatever allocation fails, a call does all or nothing, and the indexes stay in step.
TEST_F(StoreTest, MissingMemoryLeavesEverythingAsItWas)
{
    // 60 records stay below the 64 that NamesOf can take; 30 of them have serial 1.
    for (uint32_t id = 0; id < 60; ++id)
        Insert(MakePort(id, ("p" + std::to_string(id)).c_str(), 0, id % 2));
    uint32_t cdb, odd = 1, other = 5;
    ASSERT_EQ(0u, CMF_TPC_BeginCDB(uiDbId, &cdb));
    CMF_DB_CONDS half = Where(3, 0, &odd, 4), moved = Where(3, 0, &other, 4);
    CMF_DB_FIELDS serial{1, {3}};
    CMF_DB_RECBUF value{0, 1, 4, 4, reinterpret_cast<uint8_t *>(&other)};
    // The candidate comes first. Its changes are its own, so the database still has its 30 records
    // with serial 1 when its turn comes.
    for (uint32_t target : {cdb, PLT_DB_NONE}) {
        std::string all = Names(nullptr, target), before = Names(&half, target);
        uint32_t ret = 1;
        // Lets the first allocation fail, then the second and so on, until the update gets by with
        // fewer than nth and succeeds.
        for (uint32_t nth = 1; ret && nth < 10000; ++nth) {
            PLT_FailNext(PLT_FAIL_ALLOC, nth);
            ret = CMF_TPC_UpdateRec(target, uiDbId, PORT, &half, &serial, &value);
            // Switched off before the checks, which need memory themselves.
            PLT_FailNext(PLT_FAIL_ALLOC, 0);
            // Both queries use the index on serial: the records are all under 1 after a failure
            // and all under 5 after a success, never divided between the two.
            ASSERT_EQ(ret ? before : "", Names(&half, target));
            ASSERT_EQ(ret ? "" : before, Names(&moved, target));
            ASSERT_EQ(all, Names(nullptr, target));
        }
        // Shows that the loop ended with a success and not at its limit.
        EXPECT_EQ(0u, ret);
    }
    EXPECT_EQ(0u, CMF_TPC_CommitCDBEx(uiDbId, cdb));
}

// A save and a difference on another thread see each commit whole or not at all.
TEST_F(StoreTest, OtherThreadsSeeWholeCommits)
{
    std::atomic<bool> stop{false};
    std::thread writer([&] {
        // Counts on over the commits, so no key is used twice; the largest, 14999 * 7919, is far
        // from overflowing.
        uint32_t id = 0;
        for (int commit = 0; commit < 300 && !stop; ++commit) {
            uint32_t cdb;
            EXPECT_EQ(0u, CMF_TPC_BeginCDB(uiDbId, &cdb));
            for (int i = 0; i < 50; ++i, ++id)
                Insert(MakePort(id * 7919, "p", 0, id), cdb);
            EXPECT_EQ(0u, CMF_TPC_CommitCDBEx(uiDbId, cdb));
            usleep(100);
        }
        stop = true;
    });
    auto count = [](const PLT_CHANGE *, void *number) -> uint32_t {
        ++*static_cast<uint32_t *>(number);
        return 0;
    };
    // Goes on for at least 15 rounds and until the writer has finished.
    for (int round = 0; round < 15 || !stop; ++round) {
        uint32_t before, loaded, number = 0, added = 0;
        ASSERT_EQ(0u, PLT_StoreSnapshot(uiDbId, "before", &before));
        // The file is loaded as a database of its own, which shows what the save saw while commits
        // went on.
        ASSERT_EQ(0u, PLT_StoreSave(uiDbId, Path("now.db").c_str()));
        ASSERT_EQ(0u, PLT_StoreLoad(Path("now.db").c_str(), "loaded", &loaded));
        EXPECT_EQ(0u, CMF_TPC_GetRecordNum(loaded, PORT, &number));
        // A commit adds 50 records, so any other remainder means that the save caught part of one.
        EXPECT_EQ(0u, number % 50);
        // Records are only ever added, so the difference between snapshot and file is again a
        // number of whole commits.
        EXPECT_EQ(0u, PLT_StoreDiff(before, loaded, count, &added));
        EXPECT_EQ(0u, added % 50);
        // Both names are used again in the next round and are not on the fixture's list.
        CMF_TPC_DropDB("before", 1);
        CMF_TPC_DropDB("loaded", 1);
    }
    // The writer uses this function's variables and the database, so it has to end before either
    // goes away.
    writer.join();
}

TEST_F(StoreTest, SelectsAndCandidatesEndWithTheirDatabase)
{
    uint32_t cdb, select, id;
    CMF_TPC_BeginCDB(uiDbId, &cdb);
    // The select reads through the candidate, so it depends on the candidate and the database.
    CMF_TPC_BeginSelect(cdb, uiDbId, PORT, nullptr, nullptr, &select);
    ASSERT_EQ(0u, CMF_TPC_DropDB("rdb", 1));
    EXPECT_EQ(PLT_DB_NO_NAME, CMF_TPC_DropDB("rdb", 1));
    Port port;
    CMF_DB_RECBUF buffer{0, 1, sizeof port, 0, reinterpret_cast<uint8_t *>(&port)};
    EXPECT_EQ(PLT_DB_NO_DATABASE, CMF_TPC_FetchSelectRec(0, select, &buffer));
    EXPECT_EQ(PLT_DB_NO_DATABASE, Insert(MakePort(1, "p1"), cdb));
    // As with the rollback by number, a candidate that went with its database is not an error.
    EXPECT_EQ(0u, CMF_TPC_RollbackCDBEx(uiDbId, cdb));
    ASSERT_EQ(0u, CMF_TPC_CreateDB("rdb", "", nullptr, nullptr));
    ASSERT_EQ(0u, CMF_TPC_GetDBId("rdb", &id));
    EXPECT_EQ(uiDbId, id); // the name keeps its identifier
}

} // namespace
