// What travels to the standby, taken from a whole board and brought back into it: the payloads
// are all that is left of the state in between.
#include <map>
#include <set>

#include "tests/fixture/board.h"

#include "backup/event/commit_event.h"
#include "backup/type/checkpoint_info_type.h"
#include "backup/type/depository_type.h"
#include "backup/type/session_type.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "platform/database/base_data.h"
#include "platform/database/records.h"
#include "platform/database/running.h"
#include "platform/model/class.h"
#include "platform/model/result_table.h"
#include "session/end_session.h"
#include "session/session.h"

namespace
{

using testing::HasSubstr;
using Chunks = std::vector<std::string>;

// A payload in a block of its own length, so that no read beyond it goes unnoticed.
uint32_t RestoreBytes(CFG_BAK_RESTORE_FN *restore, const std::string &bytes)
{
    // The block is freed on return, so a restore function has to copy what it wants to keep.
    auto copy = std::make_unique<char[]>(bytes.size());
    memcpy(copy.get(), bytes.data(), bytes.size());
    return restore(static_cast<uint32_t>(bytes.size()), copy.get(), g_pstCfgThis);
}

// The tests take chunks from the board with Extract, remove the state that these describe, and put
// them back with Restore on the same board.
class BackupType : public BoardScenario
{
protected:
    // All chunks of an object with that handle.
    Chunks Extract(uint16_t type, void *handle, uint16_t room = CFG_BAK_CHUNK_SIZE)
    {
        Chunks chunks;
        const CFG_BAK_TYPE_ROW *row = CFG_GetBakTypeFuncTbl(type, Local());
        // The handle carries the position from one call to the next. The limit of 1000 chunks
        // keeps a type that never sets the end mark from running for ever.
        for (uint8_t end = 0; !end && chunks.size() < 1000;) {
            std::string chunk(room, '\xCC');
            uint16_t length = room;
            // Preset, so a type with a single chunk need not touch it; one with more has to write
            // 0 until the last.
            end = 1;
            uint32_t result = row->pfnExtractNext(handle, &length, chunk.data(), &end, Local());
            EXPECT_EQ(result, 0u) << type;
            if (result)
                break;
            EXPECT_LE(length, room);
            chunk.resize(length);
            chunks.push_back(chunk);
        }
        return chunks;
    }
    // For types whose handle is the number itself and not an address. A literal 0 would fit both
    // overloads equally well and not compile.
    Chunks Extract(uint16_t type, uint64_t number) { return Extract(type, reinterpret_cast<void *>(number)); }

    // Stops at the first chunk that is refused, so the later ones do not reach the board.
    uint32_t Restore(uint16_t type, const Chunks &chunks)
    {
        for (const std::string &chunk : chunks)
            if (uint32_t result = RestoreBytes(CFG_GetBakTypeFuncTbl(type, Local())->pfnRestore, chunk))
                return result;
        return CFG_OK;
    }
    uint16_t NewSession(uint32_t type = 0)
    {
        // The new session is a copy of the first user's under a number that is not yet taken. Its
        // pointers and its candidate database are cleared below, so that the two sessions do not
        // share them.
        CFG_SESSION_CB session = *DEP_GetSessionCB(FirstUser());
        while (DEP_GetSessionCB(next))
            ++next;
        session.usSsnId = next;
        session.uiType = type;
        session.pPriEnv = nullptr;
        session.puiForbidAction = nullptr;
        session.uiCandidateConfigDataID = CFG_DB_NONE;
        EXPECT_EQ(DEP_InsertSession(&session), 0u);
        CFG_Baktype_UpdateSessionCount(&session, Local());
        return next;
    }
    // The user is created on first use, so a test that needs none does without.
    uint16_t FirstUser()
    {
        if (!user)
            user.emplace(*this);
        return user->Id();
    }
    std::optional<User> user;
    uint16_t next = 5000;
};

// ---- Sessions

TEST_F(BackupType, ASessionIsOnTheStandbyWhatItIsHere)
{
    uint16_t id = NewSession();
    CFG_SESSION_CB &session = *DEP_GetSessionCB(id);
    strcpy(session.aucUserName, "root");
    strcpy(session.aucCurUserName, "guest");
    session.uiVpnId = 77;
    session.usUpdateTime = 9;
    session.uiOrgFileAuthorType = 5;
    session.uiOriginVrID = 0;
    session.stLockTime = {2024, 2, 3, 4, 5, 6, 0};
    session.usState = CFG_SESSION_STATE_READY;
    const CFG_SESSION_CB before = session;
    // Already includes the new session. Deleting it and restoring it twice must lead back to this
    // number, so the second restore may not count it again.
    uint16_t counted = Local()->UserSsnCounter;

    Chunks chunks = Extract(63, id);
    ASSERT_EQ(chunks.size(), 1u);
    // 4 bytes in front and 1165 for the session; the chunks of type 68 have the same 1165 for each
    // session behind 6 bytes.
    EXPECT_EQ(chunks[0].size(), 1169u);
    ASSERT_EQ(CFG_DeleteSessionByID(id, Local()), 0u);
    // Made wrong on purpose: the first two bytes of the payload must bring the old value back.
    Local()->StartSsnID ^= 1;
    ASSERT_EQ(Restore(63, chunks), 0u);
    ASSERT_EQ(Restore(63, chunks), 0u); // the second takes the place of the first

    const CFG_SESSION_CB *after = DEP_GetSessionCB(id);
    ASSERT_NE(after, nullptr);
    EXPECT_STREQ(after->aucUserName, "root");
    EXPECT_STREQ(after->aucCurUserName, "guest");
    EXPECT_EQ(after->uiVpnId, 77u);
    EXPECT_EQ(after->usUpdateTime, 9);
    EXPECT_EQ(after->uiOrgFileAuthorType, 5u);
    EXPECT_EQ(after->stLockTime.ucSecond, 6);
    EXPECT_EQ(memcmp(&after->uiUserGroupId, &before.uiUserGroupId, 256), 0);
    // The session was ready when it was sent, but it starts out idle here. With type 64, further
    // down, it becomes ready.
    EXPECT_EQ(after->usState, CFG_SESSION_STATE_IDLE);
    EXPECT_EQ(after->uiCandidateConfigDataID, CFG_DB_NONE);
    EXPECT_EQ(after->uiRunningConfigDataID, before.uiRunningConfigDataID);
    // The restored session has the bit of value 8 in addition to what it had before.
    EXPECT_EQ(after->ucTransType, before.ucTransType | 8);
    EXPECT_EQ(Local()->UserSsnCounter, counted);
    EXPECT_EQ(memcmp(&Local()->StartSsnID, chunks[0].data(), 2), 0);

    // The state follows the master's, also when the session itself got lost.
    ASSERT_EQ(CFG_DeleteSessionByID(id, Local()), 0u);
    EXPECT_EQ(Restore(64, chunks), 0u);
    ASSERT_NE(DEP_GetSessionCB(id), nullptr);
    EXPECT_EQ(DEP_GetSessionCB(id)->usState, CFG_SESSION_STATE_READY);
    EXPECT_EQ(Restore(1, Extract(1, id)), 0u);
    EXPECT_EQ(DEP_GetSessionCB(id), nullptr);
    // The session is already gone, and deleting it once more must still succeed.
    EXPECT_EQ(Restore(1, Extract(1, id)), 0u);
}

TEST_F(BackupType, SessionsOfOlderMastersKeepTheDefaultsOfWhatTheyLack)
{
    uint16_t id = NewSession();
    strcpy(DEP_GetSessionCB(id)->aucUserName, "root");
    DEP_GetSessionCB(id)->uiVpnId = 77;
    std::string now = Extract(63, id)[0];

    // Cut to 752 bytes and sent as type 46, the payload is accepted, but the name is empty and
    // uiVpnId is UINT32_MAX instead of "root" and 77.
    ASSERT_EQ(Restore(46, {now.substr(0, 752)}), 0u);
    EXPECT_STREQ(DEP_GetSessionCB(id)->aucUserName, "");
    EXPECT_EQ(DEP_GetSessionCB(id)->uiVpnId, UINT32_MAX);

    // Two layouts back the names are short, and one word was not there.
    std::string old = now.substr(0, 40) + std::string("operator").append(78, '\0') + std::string(268, '\1');
    // 40 bytes, a name field of 8 + 78 = 86, and 268 bytes of value 1 make 394. The first step
    // adds a word of 4 bytes, which gives 398; the second brings the record to 752.
    ASSERT_EQ(old.size(), 394u);
    void *b260 = nullptr, *b280 = nullptr;
    auto length = static_cast<uint32_t>(old.size());
    ASSERT_EQ(CFG_Baktype_CreateSessionDataTransFromYqB250ToB260(old.data(), &b260, &length, Local()), 0u);
    EXPECT_EQ(length, 398u);
    ASSERT_EQ(CFG_Baktype_CreateSessionDataTransFromYqB260ToB280(b260, &b280, &length, Local()), 0u);
    EXPECT_EQ(length, 752u);
    std::string converted(static_cast<char *>(b280), length);
    EXPECT_STREQ(&converted[40], "operator");
    EXPECT_EQ(converted.substr(0, 40), now.substr(0, 40));
    // Four bytes of 0xFF are UINT32_MAX, the same default that uiVpnId showed above.
    EXPECT_EQ(converted.substr(294 + 80, 4), "\xFF\xFF\xFF\xFF");
    // Bytes of value 1 from the end of the old layout must turn up here, which shows that the tail
    // moved along with the longer record.
    EXPECT_EQ(converted.substr(694, 40), std::string(40, '\1'));
    // Each step allocates its result, and the caller has to free it.
    FreeBlock(b260);
    FreeBlock(b280);
    // One byte less than the layout needs must be refused.
    length = 393;
    EXPECT_NE(CFG_Baktype_CreateSessionDataTransFromYqB250ToB260(old.data(), &b260, &length, Local()), 0u);
}

// The same session, as each older master sends it with each of its types.
TEST_F(BackupType, EveryOlderLayoutBringsItsSession)
{
    const uint16_t id = NewSession();
    const std::string now = Extract(CFG_BACKUP_TYPE_CREATE_SESSION, id)[0];
    // 36 + 86 + 80 = 202 bytes are put together and zeros fill up the rest, so `size` must be at
    // least 202, or the subtraction wraps round. The first 4 bytes of the payload are left to
    // `one`.
    const auto body = [&](size_t size) { // the name, and behind it what stood at 290
        return (now.substr(4, 36) + std::string("operator").append(78, '\0') + now.substr(294, 80))
            .append(size - 202, '\0');
    };
    const auto one = [&](size_t size) { return now.substr(0, 4) + body(size); };
    const std::pair<uint16_t, std::string> cases[] = {
        {CFG_BACKUP_TYPE_CREATE_SESSION_V1, one(CFG_BAKSSN_BODY_B250)},
        {CFG_BACKUP_TYPE_CREATE_SESSION_V2, one(CFG_BAKSSN_BODY_B260)},
        {CFG_BACKUP_TYPE_TEMP_SESSION_V1, one(CFG_BAKSSN_BODY_B260)},
        {CFG_BACKUP_TYPE_TEMP_SESSION_V2, one(CFG_BAKSSN_BODY_B260)},
        {CFG_BACKUP_TYPE_ALL_SESSIONS_V1, std::string("\1\0", 2) + one(CFG_BAKSSN_BODY_B260)},
        {CFG_BACKUP_TYPE_ALL_SESSIONS_V2, std::string("\1\0", 2) + one(CFG_BAKSSN_BODY_B260)},
    };
    const uint32_t agent = DEP_GetSessionCB(id)->uiAgentId;
    for (const auto &[type, payload] : cases) {
        // The session goes before each case, so that the one found afterwards was built from this
        // payload and not left over from the case before.
        ASSERT_EQ(Restore(CFG_BACKUP_TYPE_DELETE_SESSION, Extract(CFG_BACKUP_TYPE_DELETE_SESSION, id)), 0u);
        ASSERT_EQ(DEP_GetSessionCB(id), nullptr);
        EXPECT_EQ(Restore(type, {payload}), 0u) << type;
        ASSERT_NE(DEP_GetSessionCB(id), nullptr) << type;
        EXPECT_EQ(DEP_GetSessionCB(id)->uiAgentId, agent) << type;
    }
}

TEST_F(BackupType, AllSessionsTravelInAsManyChunksAsTheyNeed)
{
    std::set<uint16_t> ids = {FirstUser()};
    while (ids.size() < 50)
        ids.insert(NewSession());
    uint16_t temporary = NewSession(CFG_SSN_TYPE_TEMPORARY);
    uint16_t synchronising = NewSession(CFG_SSN_TYPE_TEMPORARY | 3);
    // The first byte gives the number of sessions in a chunk, which is enough for numbers up to
    // 255.
    auto count = [](const std::string &chunk) { return static_cast<uint8_t>(chunk[0]); };

    CFG_BAK_ALL_SSN_CURSOR cursor{};
    Chunks chunks = Extract(68, &cursor);
    uint32_t total = 0;
    for (const std::string &chunk : chunks) {
        EXPECT_EQ(chunk.size(), 6 + 1165u * count(chunk));
        total += count(chunk);
    }
    // 21 sessions take 6 + 21 * 1165 = 24471 bytes.
    EXPECT_EQ(count(chunks[0]), 21);
    EXPECT_EQ(cursor.usSent, total);

    // A last chunk that is just full is followed by an empty one.
    cursor = {};
    // The room holds one session if the total is odd and two if it is even, so the last session
    // exactly fills its chunk. A total of 52 would give 26 full chunks and then an empty one that
    // carries the end.
    Chunks full = Extract(68, &cursor, static_cast<uint16_t>(6 + 1165 * (total % 2 ? 1 : 2)));
    EXPECT_EQ(count(full.back()), 0);
    EXPECT_EQ(full.back().size(), 6u);

    ids.erase(FirstUser());
    for (uint16_t id : ids)
        ASSERT_EQ(CFG_DeleteSessionByID(id, Local()), 0u);
    CFG_DeleteSessionByID(temporary, Local());
    CFG_DeleteSessionByID(synchronising, Local());
    uint16_t start = Local()->StartSsnID;
    // A wrong value that serves twice: an empty chunk must leave it alone, and the filled ones
    // must replace it.
    Local()->StartSsnID = 1;
    EXPECT_EQ(Restore(68, {full.back()}), 0u);
    EXPECT_EQ(Local()->StartSsnID, 1); // nothing in it, nothing changed
    ASSERT_EQ(Restore(68, chunks), 0u);
    EXPECT_EQ(Local()->StartSsnID, start);
    for (uint16_t id : ids)
        EXPECT_NE(DEP_GetSessionCB(id), nullptr) << id;
    // A session that is merely temporary does not come back, while the one with the additional
    // bits of 3 in its type does.
    EXPECT_EQ(DEP_GetSessionCB(temporary), nullptr);
    EXPECT_NE(DEP_GetSessionCB(synchronising), nullptr);
}

// ---- Depositories

TEST_F(BackupType, AnEditGoesOnOnTheStandby)
{
    uint16_t id = FirstUser();
    // Forty values for one attribute; the last, 9039, is what the commit at the end must show.
    for (int mtu = 9000; mtu < 9040; ++mtu)
        ASSERT_EQ(user->Edit("port port1 mtu " + std::to_string(mtu)), 0u);
    ASSERT_EQ(PLT_DmBuildResult(id), 0u);
    uint32_t atoms = DEP_SessionGetAtomNum(id), results = 0, restored = 0;
    ASSERT_EQ(CMF_GetRsltTblRecNum(id, &results, Local()), 0u);
    // Without results the later comparison would be one of 0 with 0 and prove nothing.
    ASSERT_GT(results, 0u);

    // The map keeps its keys sorted, so the types are restored in the order 6, 7, 8, 9.
    std::map<uint16_t, Chunks> objects;
    for (uint16_t type : {6, 7, 8, 9}) {
        CFG_BAK_DEP_CURSOR cursor{.usSessionId = id};
        // The small room of 600 bytes spreads the edit over several chunks. The cursor has to be
        // back at 0 once the last one is given out.
        objects[type] = Extract(type, &cursor, 600);
        EXPECT_EQ(cursor.ullNext, 0u) << type;
    }
    EXPECT_GT(objects[7].size(), 3u);

    ASSERT_EQ(user->Discard(), 0u);
    ASSERT_EQ(DEP_SessionGetAtomNum(id), 0u);
    // What an earlier commit left behind does not stop the results.
    ASSERT_EQ(Restore(6, objects[6]), 0u);
    for (const auto &[type, chunks] : objects)
        ASSERT_EQ(Restore(type, chunks), 0u) << type;
    EXPECT_EQ(DEP_SessionGetAtomNum(id), atoms);
    EXPECT_EQ(CMF_GetRsltTblRecNum(id, &restored, Local()), 0u);
    EXPECT_EQ(restored, results);
    // Goes further than the counts: the restored edit must be fit to be committed.
    EXPECT_EQ(user->Commit(), 0u);
    EXPECT_THAT(Running(), HasSubstr("port port1 mtu 9039"));
}

TEST_F(BackupType, APartOfAnEditIsWorseThanNone)
{
    uint16_t id = FirstUser();
    ASSERT_EQ(user->Edit("port port1 mtu 9000"), 0u);
    CFG_BAK_DEP_CURSOR cursor{.usSessionId = id};
    std::string chunk = Extract(7, &cursor)[0];
    ASSERT_EQ(user->Discard(), 0u);
    // Each cut, from 1 byte to one less than the whole, has to be refused, and none may leave an
    // atom behind.
    for (size_t length = 1; length < chunk.size(); ++length)
        ASSERT_NE(Restore(7, {chunk.substr(0, length)}), 0u) << length;
    EXPECT_EQ(DEP_SessionGetAtomNum(id), 0u);
}

TEST_F(BackupType, SynchronisationObjectsFollowTheMaster)
{
    auto *objects = NewBlock<CFG_SYC_OBJ_CB>(Local());
    PLT_ListInit(&objects->stObjList);
    // The board uses the block from here on, but the test owns it, so the pointer is taken back
    // before the block is freed.
    Local()->stBackup.pstSycObj = objects;
    auto ids = [&] {
        std::vector<uint32_t> all;
        for (const CFG_SYC_OBJ_NODE &node : ListOf<CFG_SYC_OBJ_NODE>(objects->stObjList)) {
            // Object n is given n * 10 bytes below, so lengths that end up with the wrong object
            // show here.
            EXPECT_EQ(node.usLen, node.uiObjId * 10);
            all.push_back(node.uiObjId);
        }
        return all;
    };
    // A count of 2 bytes, then for each object 4 bytes of number, 2 of length and the data, with
    // the low byte first.
    std::string payload("\4\0", 2);
    for (char id = 1; id <= 4; ++id)
        payload += std::string{id, 0, 0, 0, static_cast<char>(id * 10), 0} + std::string(id * 10, id);
    ASSERT_EQ(Restore(31, {payload}), 0u);
    EXPECT_THAT(ids(), testing::ElementsAre(1, 2, 3, 4));

    uint64_t cursor = 0;
    // Behind the count of 2 bytes the objects take 16, 26, 36 and 46. In a room of 60 the first
    // two fit together (44), while the third (38) and the fourth (48) each need a chunk of their
    // own.
    Chunks chunks = Extract(31, &cursor, 60);
    EXPECT_EQ(chunks.size(), 3u);
    // Type 30 sets the count to 7 and empties the list at the same time.
    EXPECT_EQ(Restore(30, Extract(30, 7)), 0u);
    EXPECT_EQ(objects->uiObjCount, 7u);
    EXPECT_THAT(ids(), testing::IsEmpty());
    EXPECT_EQ(Restore(31, chunks), 0u);
    EXPECT_THAT(ids(), testing::ElementsAre(1, 2, 3, 4));
    // Naming object 2 also removes 1, which stands before it; 3 and 4 stay.
    EXPECT_EQ(Restore(29, Extract(29, 2)), 0u);
    EXPECT_THAT(ids(), testing::ElementsAre(3, 4));
    EXPECT_EQ(Restore(29, Extract(29, 9)), 0u); // unknown: all of them are used
    EXPECT_THAT(ids(), testing::IsEmpty());
    Local()->stBackup.pstSycObj = nullptr;
    FreeBlock(objects);
}

// ---- The records of checkpoints

class CheckpointRows : public BackupType
{
protected:
    // A class whose images are long enough for two of them to cross the end of a chunk.
    static constexpr uint32_t LONG_CLASS = 0x09BF6171;
    void SetUp() override
    {
        BackupType::SetUp();
        ASSERT_EQ(CFG_GetMasterDBID(&db, Local()), 0u);
        ASSERT_EQ(MIM_LIB_GetCkpinfoTblId(0, db, &table, Local()), 0u);
        MIM_CLASS_INFO info{};
        ASSERT_EQ(MIM_LIB_GetCfgClassInfo(db, LONG_CLASS, &info, Local()), 0u);
        // The size of an image, on which Add and Rows both rely, so it must be known before a row
        // is added.
        length = info.uiRecLen + 16;
        ASSERT_GT(length, 512u);
    }
    void Add(uint32_t number, bool old, uint32_t checkpoint = 7)
    {
        auto image = [&](char fill) {
            auto *bytes = NewBlock<char>(Local(), length);
            memset(bytes, fill, length);
            return bytes;
        };
        // The fill differs from row to row and between the new and the old image, so an image that
        // lands in the wrong place shows in Rows().
        MIM_CKP_INFO row{
            .uiCid = LONG_CLASS, .uiIid = number, .uiCkpNo = checkpoint, .pAddr = image(char(number)), .usOp = 1};
        row.pOldAddr = old ? image(char(number + 1)) : nullptr;
        row.uiSno = number;
        ASSERT_EQ(MIM_LIB_InsertOneCkpinfoRec(db, table, &row, Local()), 0u);
    }
    // Every row, with its images.
    std::map<uint32_t, std::string> Rows()
    {
        // Keyed by uiSno, so two states of the table can be compared whatever order the select
        // yields. A row of checkpoint 7 without an old image reads "7,1:", the image, "none".
        std::map<uint32_t, std::string> rows;
        uint32_t select = 0;
        EXPECT_EQ(CMF_TPC_BeginSelect(CFG_DB_NONE, db, table, nullptr, nullptr, &select), 0u);
        for (;;) {
            MIM_CKP_INFO row;
            CMF_DB_RECBUF buffer{0, 1, sizeof row, 0, reinterpret_cast<uint8_t *>(&row)};
            if (CMF_TPC_FetchSelectRec(CFG_DB_NONE, select, &buffer))
                break;
            std::string &text = rows[row.uiSno] = std::to_string(row.uiCkpNo) + "," + std::to_string(row.usOp) + ":";
            for (const void *image : {row.pAddr, row.pOldAddr})
                text += image ? std::string(static_cast<const char *>(image), length) : "none";
        }
        CMF_TPC_EndSelect(CFG_DB_NONE, select);
        return rows;
    }
    Chunks Send()
    {
        CFG_BAK_CKP_CURSOR cursor{.selectId = 0, .DepDBId = db, .tableId = table};
        EXPECT_EQ(CMF_TPC_BeginSelect(CFG_DB_NONE, db, table, nullptr, nullptr, &cursor.selectId), 0u);
        Chunks chunks = Extract(80, &cursor);
        CMF_TPC_EndSelect(CFG_DB_NONE, cursor.selectId);
        for (std::string &chunk : chunks) {
            // Turned into the other byte order and back again, a chunk must be what it was; so the
            // chunks are returned in host order.
            auto turn = [&](uint32_t order) {
                CFG_BO_HA_VrCheckPointInfoReverse(uint32_t(chunk.size()), chunk.data(), order, Local());
            };
            const std::string host = chunk;
            turn(1);
            EXPECT_NE(chunk, host);
            turn(0);
            EXPECT_EQ(chunk, host);
        }
        return chunks;
    }
    uint32_t db = 0, length = 0;
    uint16_t table = 0;
};

TEST_F(CheckpointRows, ArriveWholeWhereverTheyWereCut)
{
    // 80 of the 120 rows have an old image; the 40 whose number is divisible by 3 have none. So
    // rows of two sizes meet the ends of the chunks.
    for (uint32_t number = 1; number <= 120; ++number)
        Add(number, number % 3 != 0);
    const auto before = Rows();
    ASSERT_EQ(before.size(), 120u);
    Chunks chunks = Send();
    std::set<uint32_t> parts;
    for (const std::string &chunk : chunks) {
        EXPECT_LE(chunk.size(), CFG_BAK_CKP_CHUNK_MAX);
        CFG_BAK_CKP_ROW row;
        // Goes from row to row by size: a whole row with an old image is followed by two images,
        // any other by one stretch of usAtomLen bytes.
        for (size_t at = sizeof(CFG_BAK_CKP_CHUNK); at + sizeof row <= chunk.size();) {
            memcpy(&row, &chunk[at], sizeof row);
            parts.insert(row.uiPart);
            at += sizeof row + row.usAtomLen * (row.uiPart == CFG_CKPROW_WHOLE && !row.uiNoOld ? 2 : 1);
        }
    }
    // Makes sure that rows really were divided, since otherwise the comparison below would say
    // nothing about joining them.
    EXPECT_THAT(parts, testing::IsSupersetOf({CFG_CKPROW_WHOLE, CFG_CKPROW_FIRST, CFG_CKPROW_SECOND}));

    MIM_LIB_CKP_ClearAllCkpAndCkpMngRecs(CFG_SESSION_NONE, Local());
    ASSERT_TRUE(Rows().empty());
    Local()->SynCfgIdConfigFlag = 0;
    EXPECT_EQ(Restore(80, chunks), 0u);
    EXPECT_EQ(Rows(), before);
    EXPECT_EQ(Local()->SynCfgIdConfigFlag, 1);
    EXPECT_EQ(Local()->stBackup.uiCkpFailedPoint, 0u);
}

// Without its newest changes an older state cannot be found, so all up to it go.
TEST_F(CheckpointRows, AnIncompleteCheckpointIsDropped)
{
    for (uint32_t number = 1; number <= 9; ++number)
        Add(number, false, 6 + (number - 1) / 3); // three rows each of 6, 7 and 8
    const Chunks whole = Send();
    ASSERT_EQ(whole.size(), 1u);
    // Rows 1 to 4 lie in front of it, each with a single image because none has an old one. The
    // fifth is the middle row of checkpoint 7.
    const size_t fifth = sizeof(CFG_BAK_CKP_CHUNK) + 4 * (sizeof(CFG_BAK_CKP_ROW) + length);
    for (uint32_t part : {CFG_CKPROW_UNSENT, CFG_CKPROW_SECOND}) { // a second part without its first
        MIM_LIB_CKP_ClearAllCkpAndCkpMngRecs(CFG_SESSION_NONE, Local());
        // Clears the mark of the pass before, which would otherwise already stand at 7 in the
        // second pass.
        CFG_CkpBakFailedPoint_Init(Local());
        std::string chunk = whole[0];
        memcpy(&chunk[fifth + offsetof(CFG_BAK_CKP_ROW, uiPart)], &part, sizeof part);
        EXPECT_EQ(Restore(80, {chunk}), 0u);
        EXPECT_EQ(Local()->stBackup.uiCkpFailedPoint, 7u) << part;
        // Checkpoint 7 is the broken one, so 6 and 7 are dropped and just the rows of 8 may be
        // left.
        for (const auto &[number, text] : Rows())
            EXPECT_TRUE(text.starts_with("8,")) << "row " << number << " is left after part " << part;
    }
}

TEST_F(CheckpointRows, ChunksThatWereCutAreRefused)
{
    for (uint32_t number = 1; number <= 60; ++number)
        Add(number, true);
    Chunks chunks = Send();
    MIM_LIB_CKP_ClearAllCkpAndCkpMngRecs(CFG_SESSION_NONE, Local());
    // Restore answers 0 all the same, so the refusal shows just in the table, which stays empty.
    for (std::string chunk : chunks)
        for (size_t length : {size_t(0), size_t(11), size_t(40), chunk.size() - 1})
            EXPECT_EQ(Restore(80, {chunk.substr(0, length)}), 0u);
    EXPECT_TRUE(Rows().empty());
    // No first part of a row may be left waiting for a second one that will not come.
    EXPECT_EQ(Local()->stBackup.pvCkpFirstPart, nullptr);
}

} // namespace
