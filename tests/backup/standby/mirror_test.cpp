// Two boards in one process: what the active one sends is taken in and put into effect by the
// other one. The test stands between them and may lose, repeat or damage a message.
#include <vector>

#include "backup/exception_policy.h"
#include "backup/execute.h"
#include "backup/notice.h"
#include "backup/standby/standby.h"
#include "backup/type/file_object.h"
#include "debug/alarm/active_alarm.h"
#include "frame/entry/dispatch.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/state/product_hook.h"
#include "ha/channel.h"
#include "tests/fixture/component.h"

namespace
{

constexpr uint16_t EVENT = 100, TYPE = CFG_BACKUP_TYPE_IGNORED;
// SetUp asserts that PLT_AddPeer(203, 0x201) hands out BOARD_2. BOARD_1 is the peer that the
// standby is expected to have after an event.
constexpr uint32_t BOARD_1 = 0x80CB0101, BOARD_2 = PLT_MakeCid(203, 2, 1);

// What an event carries, and what became of it.
struct Object {
    // Extract cuts this into pieces of 10 bytes, while Restore compares a single piece with the
    // whole, so `fails` works just for data of at most 10 bytes.
    std::string data;
    uint8_t flag = CFG_BAK_STOP;
    uint32_t fails = 0; // on the standby
    size_t at = 0;
};
// Both boards share these globals. Compose hands out the addresses of the elements, so the vector
// must not grow or shrink while an event is being sent.
std::vector<Object> g_objects;
std::vector<CFG_BAK_FILE_REC> g_files; // in their place
std::vector<std::string> g_restored;
std::vector<std::pair<uint32_t, uint32_t>> g_heard;

uint32_t Compose(CFG_BAK_TRANS *trans, void *, CFG_LOCAL_DATA *local)
{
    for (const CFG_BAK_FILE_REC &file : g_files)
        if (uint32_t ret = CFG_AppendObj2BakTransByPtrWithContinueFlag(trans, TYPE, &file, sizeof(file), 1, local))
            return ret;
    for (Object &object : g_objects) {
        // Without this a second event with the same objects would begin where the last one
        // stopped.
        object.at = 0;
        CFG_AppendObj2BakTransWithContinueFlag(trans, TYPE, reinterpret_cast<uint64_t>(&object), object.flag, local);
    }
    return CFG_OK;
}

// Each call adds an entry, so a test that compares the whole list also notices an event that is
// reported twice.
uint32_t Notify(uint32_t status, uint32_t result, void *, CFG_LOCAL_DATA *)
{
    g_heard.emplace_back(status, result);
    return CFG_OK;
}

// Gives out up to 10 bytes from `at` and sets the end mark with the piece that reaches the end: 16
// bytes travel as 10 and 6, exactly 10 as one piece without an empty one behind it. The room
// passed in `len` is not looked at, so it must be at least 10.
uint32_t Extract(void *data, uint16_t *len, void *out, uint8_t *end, CFG_LOCAL_DATA *)
{
    auto &object = *static_cast<Object *>(data);
    std::string chunk = object.data.substr(object.at, 10);
    memcpy(out, chunk.data(), chunk.size());
    *len = static_cast<uint16_t>(chunk.size());
    object.at += chunk.size();
    *end = object.at == object.data.size();
    return CFG_OK;
}

// A refused piece returns before it is recorded, so g_restored holds just what took effect, in
// that order.
uint32_t Restore(uint32_t len, void *data, CFG_LOCAL_DATA *)
{
    std::string chunk(static_cast<const char *>(data), len);
    for (const Object &object : g_objects)
        if (object.fails && object.data == chunk)
            return object.fails;
    g_restored.push_back(chunk);
    return CFG_OK;
}

const CFG_BAK_EVT_ROW *EventRow(uint16_t event, CFG_LOCAL_DATA *)
{
    static const CFG_BAK_EVT_ROW row = {EVENT, 1, Compose, CFG_DefaultEffect, Notify};
    return event == EVENT ? &row : nullptr;
}

// The row is chosen anew at each call, so sender and receiver agree only as long as g_files does
// not change between empty and filled during an event.
const CFG_BAK_TYPE_ROW *TypeRow(uint16_t type, CFG_LOCAL_DATA *)
{
    static const CFG_BAK_TYPE_ROW chunks = {TYPE, CFG_BAK_MODE_MEMORY, Extract, Restore, nullptr, nullptr};
    static const CFG_BAK_TYPE_ROW files = {
        TYPE,   CFG_BAK_MODE_FILE, CFG_Baktype_CopyFileExtractNext, CFG_Baktype_CopyFileRestore, CFG_CopyFileBakFree,
        nullptr};
    return type != TYPE ? nullptr : g_files.empty() ? &chunks : &files;
}

const CFG_HA_MSG_HEADER &Head(const DMS_MSG *msg)
{
    return *reinterpret_cast<const CFG_HA_MSG_HEADER *>(msg);
}

// A request on its way is still in network order.
bool IsRequest(const DMS_MSG *msg)
{
    return msg->ucMsgType == CFG_HAI_BACKUP && !(msg->ucFlag & CFG_HA_FLAG_RSP);
}
// Swaps without asking for the byte order of the host, so it holds on a little-endian one and for
// requests that are not yet converted.
uint32_t SeqOf(const DMS_MSG *msg)
{
    return __builtin_bswap32(Head(msg).uiSeqNo);
}
bool IsLast(const DMS_MSG *msg)
{
    // Needs no swap, because zero is the same in both byte orders.
    return Head(msg).usTransFlag != 0;
}

// Changes the message in place and returns 1 whether it matched or not, so that a case can use it
// as its answer: the request arrives once, damaged or not.
int Damage(DMS_MSG *msg, uint32_t seq, size_t offset, uint8_t value)
{
    if (SeqOf(msg) == seq)
        reinterpret_cast<uint8_t *>(msg)[offset] = value;
    return 1;
}

// pstLocal is the master, and `standby` is a second set of local data in the same process.
// Requests from the master pass through Standby(), where `between` decides their fate; the tests
// then compare the globals and the transaction lists of both boards.
class Mirror : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        g_pfnCfgpdtGetBakEventFuncTbl = EventRow;
        g_pfnCfgpdtGetBakTypeFuncTbl = TypeRow;
        g_restored.clear();
        g_heard.clear();
        g_files.clear();
        g_objects.clear();
        CFG_InitBackupTransQueue(pstLocal);
        ASSERT_EQ(PLT_AddPeer(203, 0x201, Standby, this), BOARD_2);
        standby = static_cast<CFG_LOCAL_DATA *>(QEB_CompLocalCreate(BOARD_2, sizeof(CFG_LOCAL_DATA)));
        ASSERT_TRUE(standby);
        SetStartValues(standby, PID, BOARD_2);
        CFG_InitBackupTransQueue(standby);
        ASSERT_EQ(KEL_HandleInitializeByCid(BOARD_2, &standby->CompHandle), CFG_OK);
        standby->stBackupCb.HaRole = CFG_HA_ROLE_STANDBY;
        // No batch backup runs in these tests, so its end is set by hand on both boards and,
        // below, for the system.
        standby->stBackupCb.BatchState = CFG_BATCH_END;

        pstLocal->PeerCid = BOARD_2;
        pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_MASTER;
        pstLocal->stBackupCb.IsSupportHA = 1;
        pstLocal->stBackupCb.HaState = CFG_HA_STATE_VALID;
        pstLocal->stBackupCb.BatchState = CFG_BATCH_END;
        CMF_SetSystemDataBatchBakEndState(1);
    }
    void TearDown() override
    {
        // Open transactions end while the tables are still hooked in, since the file row names a
        // function of its own for freeing.
        CFG_DestroyAllBackupTrans(pstLocal);
        CFG_DestroyAllBackupTrans(standby);
        CFG_ActiveAlarmListFree(standby);
        CFG_TimerUnRegisteAll(standby);
        g_pfnCfgpdtGetBakEventFuncTbl = nullptr;
        g_pfnCfgpdtGetBakTypeFuncTbl = nullptr;
        ComponentTest::TearDown();
    }

    // Counts a request before `between` is asked, so `requests == 1` holds there for the first
    // one. A lost request counts too, and one that is delivered twice counts once. What is not a
    // request passes a single time, unchanged.
    static void Standby(DMS_MSG *msg, void *context)
    {
        auto *test = static_cast<Mirror *>(context);
        int times = 1;
        if (IsRequest(msg)) {
            ++test->requests;
            times = test->between ? test->between(msg) : 1;
        }
        for (; times > 0; --times) {
            // Each arrival gets its own copy, so what the handling changes in one does not reach
            // the next.
            Msg copy(CFG_CopyMsg(msg));
            CFG_CompMsgProc(copy.get(), test->standby);
        }
    }
    // The return value tells just how the start of the event went; how it ended is in g_heard once
    // the platform has come to rest.
    uint32_t Run()
    {
        uint32_t ret = CFG_ExecBackupNew(0, EVENT, nullptr, 0, &transaction, pstLocal);
        EXPECT_EQ(PLT_RunUntilIdle(10000), 0u);
        return ret;
    }
    void ExpectNothingOpen() const
    {
        EXPECT_EQ(pstLocal->stBackupCb.stTransList.uiCount, 0u);
        EXPECT_EQ(standby->stBackupCb.stTransList.uiCount, 0u);
    }
    // Home of the component; both boards have the same one here.
    static CFG_BAK_FILE_REC File(const std::string &source, const std::string &target)
    {
        CFG_BAK_FILE_REC file{};
        EXPECT_EQ(CFG_GetAbsolutPathName(source.c_str(), file.acFileAbsPath, nullptr), CFG_OK);
        EXPECT_EQ(CopyText(file.acFileRelPath, target.c_str()), CFG_OK);
        return file;
    }
    static std::string Path(const char *relative)
    {
        char path[256] = {};
        EXPECT_EQ(CFG_GetAbsolutPathName(relative, path, nullptr), CFG_OK);
        return path;
    }

    using Heard = std::vector<std::pair<uint32_t, uint32_t>>;
    static inline const Heard DONE = {{CFG_BAK_NOTIFY_FINISHED, CFG_OK}};

    CFG_LOCAL_DATA *standby = nullptr;
    std::function<int(DMS_MSG *)> between; // how often the request arrives
    uint32_t transaction = 0, requests = 0;
};

TEST_F(Mirror, ObjectsTakeEffectInTheirOrder)
{
    std::vector<std::string> expected;
    // The names have at most 8 bytes, so each object is a single piece and g_restored can be
    // compared with the names.
    for (int i = 0; i < 25; ++i) {
        g_objects.push_back({"object" + std::to_string(i)});
        expected.push_back(g_objects.back().data);
    }
    ASSERT_EQ(Run(), CFG_OK);
    EXPECT_EQ(g_restored, expected);
    EXPECT_EQ(g_heard, DONE);
    EXPECT_EQ(standby->PeerCid, BOARD_1);
    ExpectNothingOpen();
}

TEST_F(Mirror, AnEventWithoutObjectsIsAnswered)
{
    ASSERT_EQ(Run(), CFG_OK);
    EXPECT_EQ(requests, 1u);
    EXPECT_EQ(g_heard, DONE);
    ExpectNothingOpen();
}

TEST_F(Mirror, WhatIsDisturbedIsSentAgainAndTakesEffectOnce)
{
    // Objects of 16, 14 and 5 bytes give 2 + 2 + 1 = 5 pieces, and so 5 requests. Where 10 are
    // expected, the five go out a second time; if just the last is lost, it alone follows as the
    // sixth.
    const std::vector<std::string> expected = {"the first ", "object", "the second", " one", "third"};
    const struct {
        const char *what;
        int (*disturb)(DMS_MSG *msg); // how often it arrives
        uint32_t requests;
    } cases[] = {
        {"the first is lost", [](DMS_MSG *msg) { return SeqOf(msg) == 1 ? 0 : 1; }, 10},
        {"one is lost", [](DMS_MSG *msg) { return SeqOf(msg) == 3 ? 0 : 1; }, 10},
        {"the last is lost", [](DMS_MSG *msg) { return IsLast(msg) ? 0 : 1; }, 6},
        {"one comes twice", [](DMS_MSG *msg) { return SeqOf(msg) == 2 ? 2 : 1; }, 10},
        {"the last comes twice", [](DMS_MSG *msg) { return IsLast(msg) ? 2 : 1; }, 5},
        {"one says less than it has", [](DMS_MSG *msg) { return Damage(msg, 4, 27, 1); }, 10},
        {"one says more than it has", [](DMS_MSG *msg) { return Damage(msg, 4, 26, 0xFF); }, 10},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        g_objects = {{"the first object"}, {"the second one"}, {"third"}};
        g_restored.clear();
        g_heard.clear();
        requests = 0;
        // Disturbs just the first five requests. The repeated last one is still marked as last, so
        // without this limit it would be lost again each time.
        between = [&](DMS_MSG *msg) { return requests > 5 ? 1 : c.disturb(msg); };
        ASSERT_EQ(Run(), CFG_OK);
        // Gives a timer that is still running the time to send again before the requests are
        // counted.
        PLT_Advance(CFG_BAK_MIN_TIMEOUT);
        EXPECT_EQ(requests, c.requests);
        EXPECT_EQ(g_restored, expected);
        EXPECT_EQ(g_heard, DONE);
        ExpectNothingOpen();
    }
}

TEST_F(Mirror, AFailureStopsTheEventUnlessTheObjectMayBeMissing)
{
    constexpr uint32_t ERROR = CFG_ERR_PARA_INVALID, FULL = CFG_ERR_NOT_ENOUGH_DISK_SPACE;
    const struct {
        const char *what;
        uint8_t flag;
        uint32_t fails, result;
        size_t restored;
        uint32_t restarts; // of a standby that has fallen behind
    } cases[] = {
        {"stops", CFG_BAK_STOP, ERROR, ERROR, 1, 1},
        {"is passed over", CFG_BAK_SKIP_RESTORE, ERROR, CFG_OK, 2, 0},
        {"is passed over without space", CFG_BAK_SKIP_RESTORE, FULL, CFG_OK, 2, 0},
        {"is passed over, but space is told", CFG_BAK_SKIP_ALL, FULL, CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE, 2, 0},
    };
    for (const auto &c : cases) {
        SCOPED_TRACE(c.what);
        // Stopping lets "before" through alone, which gives 1; passing over "bad" lets "behind"
        // through as well, which gives 2.
        g_objects = {{"before"}, {"bad", c.flag, c.fails}, {"behind"}};
        PLT_LogReset();
        g_restored.clear();
        g_heard.clear();
        // A refusal by the standby does not show here, since its result comes with the
        // notification.
        ASSERT_EQ(Run(), CFG_OK);
        EXPECT_EQ(g_restored.size(), c.restored);
        EXPECT_EQ(g_heard, (Heard{{CFG_BAK_NOTIFY_FINISHED, c.result}}));
        EXPECT_EQ(PLT_LogCount(PLT_SINK_CONSOLE, 0, "peer data synchronize failed"), c.restarts);
        ExpectNothingOpen();
    }
}

TEST_F(Mirror, AStandbyThatHearsNothingMoreGivesUp)
{
    g_objects = {{"the first object"}};
    // 16 bytes need two requests. The first arrives and the later ones are lost, so the standby is
    // left with a part of the object.
    between = [&](DMS_MSG *) { return requests == 1; };
    Run();
    EXPECT_EQ(standby->stBackupCb.stTransList.uiCount, 1u);
    // After five silent spans and a little more the transaction must still be there; one further
    // span has to end it.
    PLT_Advance(5 * CFG_BAK_SILENT_MS + 1000);
    EXPECT_EQ(standby->stBackupCb.stTransList.uiCount, 1u);
    PLT_Advance(CFG_BAK_SILENT_MS);
    EXPECT_TRUE(g_restored.empty());
    EXPECT_EQ(g_heard.size(), 1u);
    // The master has given up earlier, and counts the standby as one that must be filled anew.
    EXPECT_EQ(pstLocal->stBackupCb.HaState, CFG_HA_STATE_INVALID);
    ExpectNothingOpen();
}

TEST_F(Mirror, FilesArriveWhole)
{
    const std::pair<const char *, size_t> sizes[] = {{"empty", 0}, {"whole", 24576}, {"large", 50000}};
    for (const auto &[name, size] : sizes) {
        std::string content(size, 'x');
        // Steps of 7 pass through all 26 letters before they repeat (a, h, o, v, c and so on), so
        // swapped or shifted pieces show up unless the distance is a multiple of 26.
        for (size_t i = 0; i < size; ++i)
            content[i] = static_cast<char>('a' + i * 7 % 26);
        Put(Path("home/source/") + name, content);
        g_files.push_back(File("home/source/" + std::string(name), "home/new/" + std::string(name)));
    }
    Put(Path("home/kept"), "of the standby");
    // The source does not exist; the record must neither fail the event nor touch its target.
    g_files.push_back(File("home/source/missing", "home/kept"));
    // One round takes seven requests. Number 4 is lost in the first round, and the second goes
    // undisturbed, which gives the 14 below.
    between = [&](DMS_MSG *msg) { return requests > 7 || SeqOf(msg) != 4; }; // a piece of the largest is lost
    ASSERT_EQ(Run(), CFG_OK);
    EXPECT_EQ(requests, 14u);
    EXPECT_EQ(g_heard, DONE);
    for (const auto &[name, size] : sizes)
        EXPECT_EQ(Content(Path("home/new/") + name), Content(Path("home/source/") + name)) << name;
    EXPECT_EQ(Content(Path("home/kept")), "of the standby");
    ExpectNothingOpen();

    // Nothing is left behind.
    char temporary[64];
    ASSERT_EQ(CMF_GetTmpDirByBoard(temporary, sizeof(temporary)), CFG_OK);
    KEL_VFS_FIND find;
    EXPECT_NE(KEL_VFS_FindFirst((std::string(temporary) + "/qv*").c_str(), &find), CFG_OK);
}

TEST_F(Mirror, TheSameFileInTwoEventsIsNotMixedUp)
{
    Put(Path("home/long"), std::string(900000, 'l'));
    Put(Path("home/short"), "short");
    g_files = {File("home/long", "home/target")};
    uint32_t second = 0;
    between = [&](DMS_MSG *) {
        // True just once, because the counter goes on with the requests of the second event. The
        // new list is not empty either, so TypeRow stays with the file row for both events.
        if (requests == 5) {
            g_files = {File("home/short", "home/target")};
            CFG_ExecBackupNew(0, EVENT, nullptr, 0, &second, pstLocal);
        }
        return 1;
    };
    ASSERT_EQ(Run(), CFG_OK);
    EXPECT_EQ(g_heard.size(), 2u);
    EXPECT_EQ(Content(Path("home/target")), "short"); // the last one to begin
    ExpectNothingOpen();
}

TEST_F(Mirror, NamesThatLeadOutOfTheRootAreRefused)
{
    Put(Path("home/source"), "x");
    // Kept in a variable because the list below holds a bare pointer into it.
    const std::string absolute = Path("../outside");
    // In turn: upwards at once, upwards out of a directory, the root itself, an absolute path, and
    // upwards behind a prefix.
    for (const char *name : {"../outside", "home/../../outside", "home/..", absolute.c_str(), "$DATA:../../outside"}) {
        g_heard.clear();
        g_files = {File("home/source", name)};
        Run();
        ASSERT_EQ(g_heard.size(), 1u) << name;
        EXPECT_EQ(g_heard[0].second, CFG_ERR_COMPMSG_INVALID) << name;
    }
    EXPECT_FALSE(Exists(Path("../outside")));
}

TEST_F(Mirror, TypesOfOlderMastersHaveOtherNumbers)
{
    // From version 1 the types 58 and 63 both move up by 5, 64 becomes 33, and the neighbours 57
    // and 65 stay. From version 3 the tested numbers are taken as they come.
    const struct {
        uint8_t version;
        uint16_t type, known;
    } cases[] = {{1, 57, 57}, {1, 58, 63}, {1, 63, 68}, {1, 64, 33}, {1, 65, 65}, {3, 58, 58}, {3, 64, 64}};
    for (const auto &c : cases) {
        CFG_BAK_REQ_INFO request{};
        request.ucPeerVersion = c.version;
        request.usBakType = c.type;
        CFG_SlaveCacheBakObjDataBeforeSpecProc(&request);
        EXPECT_EQ(request.usBakType, c.known) << c.version << ' ' << c.type;
    }
}

} // namespace
