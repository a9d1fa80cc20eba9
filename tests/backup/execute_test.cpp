// Backup events on the master. The channel to the other board ends in this file: what would go
// out is looked at here, and the test answers for the standby.
#include "backup/execute.h"

#include <map>
#include <vector>

#include "backup/notice.h"
#include "debug/alarm/active_alarm.h"
#include "frame/failure.h"
#include "frame/peer/flow_control.h"
#include "frame/state/product_hook.h"
#include "ha/channel.h"
#include "ha/smoothing/smoothing.h"
#include "restore/delete_data.h"
#include "tests/fixture/component.h"

namespace
{

// A copy of what a message held, because CFG_SendCfgHaiMsg frees the message itself. The
// transaction number is kept in the byte order of the host, so tests can compare it with the one
// that Run got.
struct Sent {
    uint16_t event, last, object, type;
    uint32_t seq, transaction;
    std::string data;
};
std::vector<Sent> g_sent;
std::vector<uint32_t> g_notices;

// An event of the test's own: what it carries, and what its notify hears.
struct Object {
    std::string data;
    // The most bytes that one call of Extract hands out, and so the size of a message's data.
    uint16_t chunk = 100;
    // Decides what a failing Extract does to the event: CFG_BAK_STOP ends it, CFG_BAK_SKIP_ALL
    // sends the object empty.
    uint8_t flag = CFG_BAK_STOP;
    // When not 0, Extract returns this as its error.
    uint32_t fails = 0;
    // How far Extract has read; Compose sets it back to 0.
    size_t at = 0;
};
// Transactions hold plain addresses of these elements, so the vector must not change while one of
// them still has something to extract.
std::vector<Object> g_objects;
std::vector<std::pair<uint32_t, uint32_t>> g_heard; // status and result
uint32_t g_composeFails, g_composed;
// The three events follow one another because EventRow uses the distance from EVENT as its index.
// TYPE is the one number that the built-in type table leaves free.
constexpr uint16_t EVENT = 100, BATCH_EVENT = 101, SILENT_EVENT = 102, TYPE = CFG_BACKUP_TYPE_IGNORED;
constexpr uint32_t PEER = 0x80CB0102;

// Runs again when the standby asks for a repeat. Each object is therefore rewound here, or the
// second round would begin at its end.
uint32_t Compose(CFG_BAK_TRANS *trans, void *, CFG_LOCAL_DATA *local)
{
    ++g_composed;
    for (Object &object : g_objects) {
        object.at = 0;
        CFG_AppendObj2BakTransWithContinueFlag(trans, TYPE, reinterpret_cast<uint64_t>(&object), object.flag, local);
    }
    // The failure comes after the objects were appended, so the caller has a filled transaction to
    // get rid of.
    return g_composeFails;
}

uint32_t Notify(uint32_t status, uint32_t result, void *, CFG_LOCAL_DATA *)
{
    g_heard.emplace_back(status, result);
    return CFG_OK;
}

// Hands out the next piece and reports the end together with the last one, not in a further empty
// call. With 250 bytes and a chunk of 100 the calls give 100, 100 and 50, and the third sets the
// end.
uint32_t Extract(void *data, uint16_t *len, void *out, uint8_t *end, CFG_LOCAL_DATA *)
{
    auto &object = *static_cast<Object *>(data);
    if (object.fails)
        return object.fails;
    std::string chunk = object.data.substr(object.at, object.chunk);
    memcpy(out, chunk.data(), chunk.size());
    *len = static_cast<uint16_t>(chunk.size());
    object.at += chunk.size();
    *end = object.at == object.data.size();
    return CFG_OK;
}

const CFG_BAK_EVT_ROW *EventRow(uint16_t event, CFG_LOCAL_DATA *)
{
    // The second column lets an event through while a batch runs. The order of the rows must
    // follow the event numbers.
    static const CFG_BAK_EVT_ROW rows[] = {
        {EVENT, 0, Compose, nullptr, Notify},
        {BATCH_EVENT, 1, Compose, nullptr, Notify},
        {SILENT_EVENT, 1, Compose, nullptr, nullptr},
    };
    return event >= EVENT && event <= SILENT_EVENT ? &rows[event - EVENT] : nullptr;
}

const CFG_BAK_TYPE_ROW *TypeRow(uint16_t type, CFG_LOCAL_DATA *)
{
    static const CFG_BAK_TYPE_ROW row = {TYPE, CFG_BAK_MODE_MEMORY, Extract, nullptr, nullptr, nullptr};
    return type == TYPE ? &row : nullptr;
}

class BackupEvent : public ComponentTest
{
protected:
    void SetUp() override
    {
        ComponentTest::SetUp();
        // The hooks add to the built-in tables: event 36, for which EventRow returns null, can
        // still be run in a test below.
        g_pfnCfgpdtGetBakEventFuncTbl = EventRow;
        g_pfnCfgpdtGetBakTypeFuncTbl = TypeRow;
        g_sent.clear();
        g_notices.clear();
        g_heard.clear();
        g_objects = {{"state"}};
        g_composeFails = g_composed = 0;
        CFG_InitBackupTransQueue(pstLocal);
        pstLocal->PeerCid = PEER;
        pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_MASTER;
        pstLocal->stBackupCb.IsSupportHA = 1;
        pstLocal->stBackupCb.HaState = CFG_HA_STATE_VALID;
        pstLocal->stBackupCb.BatchState = CFG_BATCH_END;
    }
    void TearDown() override
    {
        // Open transactions go while the hooks and the local data that they use are still there.
        CFG_DestroyAllBackupTrans(pstLocal);
        CFG_ActiveAlarmListFree(pstLocal);
        g_pfnCfgpdtGetBakEventFuncTbl = nullptr;
        g_pfnCfgpdtGetBakTypeFuncTbl = nullptr;
        ComponentTest::TearDown();
    }
    // Leaves the number of the new transaction in the member, where a second call overwrites it.
    uint32_t Run(uint16_t event = EVENT, uint32_t ms = 60000)
    {
        return CFG_ExecBackupNew(7, event, nullptr, ms, &transaction, pstLocal);
    }
    size_t Open() const { return pstLocal->stBackupCb.stTransList.uiCount; }

    using Heard = std::vector<std::pair<uint32_t, uint32_t>>;
    uint32_t transaction = 0;
};

TEST_F(BackupEvent, WithoutAReadyStandbyTheCallerGoesOnInsideTheCall)
{
    const std::pair<const char *, std::function<void(CFG_BACKUP_CB &)>> cases[] = {
        {"standby", [](CFG_BACKUP_CB &cb) { cb.HaRole = CFG_HA_ROLE_STANDBY; }},
        {"not supported", [](CFG_BACKUP_CB &cb) { cb.IsSupportHA = 0; }},
        {"not valid", [](CFG_BACKUP_CB &cb) { cb.HaState = CFG_HA_STATE_INVALID; }},
    };
    for (const auto &[name, change] : cases) {
        SCOPED_TRACE(name);
        // Just the three changed fields are put back from this copy. Assigning all of it would
        // also bring back an old state of the transaction list.
        CFG_BACKUP_CB before = pstLocal->stBackupCb;
        change(pstLocal->stBackupCb);
        g_heard.clear();
        transaction = 0;
        EXPECT_EQ(Run(), CFG_OK);
        EXPECT_EQ(transaction, CFG_TRANS_NONE);
        EXPECT_EQ(g_heard, (Heard{{CFG_BAK_NOTIFY_FINISHED, CFG_OK}}));
        pstLocal->stBackupCb.HaRole = before.HaRole;
        pstLocal->stBackupCb.IsSupportHA = before.IsSupportHA;
        pstLocal->stBackupCb.HaState = before.HaState;
    }
    // The standby is checked before anything is composed, so no work is done in vain.
    EXPECT_EQ(g_composed, 0u);
}

TEST_F(BackupEvent, ABatchLetsOnlyItsOwnKindOfEventsThrough)
{
    pstLocal->stBackupCb.BatchState = CFG_BATCH_START;
    // The batch event below is sent although the state is not valid: the batch is what makes the
    // standby valid in the first place.
    pstLocal->stBackupCb.HaState = CFG_HA_STATE_INVALID;
    EXPECT_EQ(Run(EVENT), CFG_ERR_IS_ON_BATCH_BACKUP);
    EXPECT_EQ(Run(49), CFG_ERR_BAK_TYPE_NOT_REG);
    // A refused call reports through its result alone, and notify is not run in addition.
    EXPECT_TRUE(g_heard.empty());
    EXPECT_EQ(Run(BATCH_EVENT), CFG_OK);
    EXPECT_EQ(g_sent.size(), 1u);
}

TEST_F(BackupEvent, ObjectsTravelInChunksAndOneAnswerEndsThem)
{
    // 250 bytes make three messages and the single byte a fourth. The sequence runs on across both
    // objects, and the mark for the last message stands on the fourth, not at the end of each
    // object.
    g_objects = {{std::string(250, 'a')}, {"b"}};
    ASSERT_EQ(Run(), CFG_OK);
    ASSERT_EQ(g_sent.size(), 4u);
    const struct {
        uint16_t object, last;
        size_t size;
    } expected[] = {{1, 0, 100}, {1, 0, 100}, {1, 0, 50}, {2, 1, 1}};
    for (size_t i = 0; i < g_sent.size(); ++i) {
        EXPECT_EQ(g_sent[i].seq, i + 1);
        EXPECT_EQ(g_sent[i].object, expected[i].object);
        EXPECT_EQ(g_sent[i].last, expected[i].last);
        EXPECT_EQ(g_sent[i].data.size(), expected[i].size);
        EXPECT_EQ(g_sent[i].transaction, transaction);
    }
    // Sending alone finishes nothing: notify waits for the standby's answer.
    EXPECT_TRUE(g_heard.empty());
    EXPECT_EQ(CFG_ProcBakRspRslt(transaction, 0, pstLocal), CFG_OK);
    // The first answer has removed the transaction, so a repeated one finds none and notify is not
    // run twice.
    EXPECT_EQ(CFG_ProcBakRspRslt(transaction, 0, pstLocal), CFG_ERR_BAKTRANS_NOT_EXIST);
    EXPECT_EQ(g_heard, (Heard{{CFG_BAK_NOTIFY_FINISHED, CFG_OK}}));
    EXPECT_EQ(Open(), 0u);
}

TEST_F(BackupEvent, ALongTransactionLetsOthersHaveTheirTurn)
{
    // 3100 bytes in chunks of 100 need 31 messages, one more than go out in a row. After 30 the
    // sender stops and leaves a notice, and the release lets number 31 follow with the mark for
    // the last.
    g_objects = {{std::string(3100, 'x')}};
    ASSERT_EQ(Run(), CFG_OK);
    EXPECT_EQ(g_sent.size(), 30u);
    EXPECT_EQ(g_notices, std::vector<uint32_t>{CFG_HAI_FLOW_CTRL});
    CFG_ProcCtrlFlowReleaseEvt(PEER, pstLocal);
    ASSERT_EQ(g_sent.size(), 31u);
    EXPECT_EQ(g_sent.back().last, 1);
    EXPECT_EQ(g_sent.back().seq, 31u);
    CFG_ProcBakRspRslt(transaction, 0, pstLocal);
    EXPECT_EQ(g_heard.size(), 1u);
}

TEST_F(BackupEvent, ASilentStandbyIsAskedThreeTimesAgain)
{
    ASSERT_EQ(Run(), CFG_OK); // 60 seconds become 120
    PLT_Advance(119000);
    EXPECT_EQ(g_sent.size(), 1u);
    // 361 seconds have passed now. Repeats went out after 120, 240 and 360 seconds, which with the
    // first message makes four.
    PLT_Advance(241000 + 1000);
    EXPECT_EQ(g_sent.size(), 4u);
    // A repeat keeps its sequence number.
    EXPECT_EQ(g_sent.back().seq, 1u);
    EXPECT_TRUE(g_heard.empty());
    // At 481 seconds the fourth wait, which ended at 480, is over, and the event is given up.
    PLT_Advance(120000);
    EXPECT_EQ(g_heard, (Heard{{CFG_BAK_NOTIFY_TIMEOUT, CFG_ERR_MSG_PROC_TIME_OUT}}));
    EXPECT_EQ(Open(), 0u);
}

TEST_F(BackupEvent, AStandbyThatMissedAPieceGetsAllOfItAgain)
{
    g_objects = {{std::string(150, 'a')}};
    ASSERT_EQ(Run(), CFG_OK);
    // The two messages are sent anew from sequence 1 under the same transaction number. The
    // objects are composed a second time for that, which the count of 2 shows.
    EXPECT_EQ(CFG_ProcBakRedoReqEvt(transaction, pstLocal), CFG_OK);
    ASSERT_EQ(g_sent.size(), 4u);
    EXPECT_EQ(g_sent[2].seq, 1u);
    EXPECT_EQ(g_sent[2].object, 1u);
    EXPECT_EQ(g_sent[2].transaction, transaction);
    EXPECT_EQ(g_composed, 2u);
    EXPECT_TRUE(g_heard.empty());
}

TEST_F(BackupEvent, WhenTheStandbyGoesEveryCallerGoesOn)
{
    Run();
    Run();
    // Both transactions end in one go, and each notify hears it separately.
    CFG_ProcBakBackgoneEvt(pstLocal);
    EXPECT_EQ(g_heard, (Heard{{CFG_BAK_NOTIFY_STANDBY_GONE, 0}, {CFG_BAK_NOTIFY_STANDBY_GONE, 0}}));
    EXPECT_EQ(Open(), 0u);
}

TEST_F(BackupEvent, AFailureOnThisBoardIsHeardOnce)
{
    // The caller gets the error from the call and notify gets it as well, but once. Whatever
    // notify frees must therefore not be freed again after a failed call.
    g_composeFails = CFG_ERR_PARA_INVALID;
    EXPECT_EQ(Run(), CFG_ERR_PARA_INVALID);
    EXPECT_EQ(g_heard, (Heard{{CFG_BAK_NOTIFY_FAILED, CFG_ERR_PARA_INVALID}}));
    EXPECT_TRUE(g_sent.empty());
    EXPECT_EQ(Open(), 0u);

    g_composeFails = 0;
    g_heard.clear();
    // Composing succeeds here, and the error 5 comes from Extract while the message is being
    // filled.
    g_objects = {{"lost", 100, CFG_BAK_STOP, 5}};
    EXPECT_EQ(Run(), 5u);
    EXPECT_EQ(g_heard, (Heard{{CFG_BAK_NOTIFY_FAILED, 5}}));

    // An object that the standby can do without goes out empty.
    g_heard.clear();
    g_objects = {{"lost", 100, CFG_BAK_SKIP_ALL, 5}, {"kept"}};
    EXPECT_EQ(Run(), CFG_OK);
    std::erase_if(g_sent, [](const Sent &sent) { return sent.event != EVENT; }); // the standby hears of the alarm, too
    ASSERT_EQ(g_sent.size(), 2u);
    // The empty message is sent in the object's place, and the objects after it still follow.
    EXPECT_EQ(g_sent[0].data, "");
    EXPECT_EQ(g_sent[1].data, "kept");
    // The event is still open, as nobody has answered yet.
    EXPECT_TRUE(g_heard.empty());
}

TEST_F(BackupEvent, AnAbandonedEventStillReachesTheStandby)
{
    // Its notify never runs, and the standby is told to forget it.
    Run();
    // The standby has everything and owes just the answer, so the transaction can go at once.
    CFG_PrimaryDestroyBackupTrans(transaction, pstLocal);
    EXPECT_EQ(g_notices, std::vector<uint32_t>{CFG_HAI_QUIT});
    EXPECT_EQ(Open(), 0u);
    EXPECT_TRUE(g_heard.empty());

    // One without a notify, held by flow control, is sent to its end all the same.
    g_sent.clear();
    g_notices.clear();
    g_objects = {{std::string(3100, 'x')}};
    Run(SILENT_EVENT);
    CFG_PrimaryDestroyBackupTrans(transaction, pstLocal);
    // The 31st message is still held back, so the transaction outlives the call and closes with
    // the answer to it.
    EXPECT_EQ(Open(), 1u);
    CFG_ProcCtrlFlowReleaseEvt(PEER, pstLocal);
    EXPECT_EQ(g_sent.size(), 31u);
    CFG_ProcBakRspRslt(transaction, 0, pstLocal);
    EXPECT_EQ(Open(), 0u);

    // When one of several messages gets lost, the standby is filled anew.
    g_notices.clear();
    // 150 bytes make two messages. The request for a repeat is not met with a third: the abandoned
    // transaction ends, and a notice goes out instead.
    g_objects = {{std::string(150, 'x')}};
    Run(SILENT_EVENT);
    CFG_PrimaryDestroyBackupTrans(transaction, pstLocal);
    CFG_ProcBakRedoReqEvt(transaction, pstLocal);
    EXPECT_EQ(g_notices, std::vector<uint32_t>{CFG_HAI_CONFIG_ASYNC});
    EXPECT_EQ(Open(), 0u);
}

// Nobody else frees these handles, and none is freed twice: the sanitizers look at this.
TEST_F(BackupEvent, WhatOnlyTheNotifyFreesGoesWithTheEvent)
{
    constexpr uint32_t DELETE_DATA = 36, SMOOTHING = 39, STATUS = 2;
    // The event takes the record over, and the test does not free it. Abandoning the event must
    // still do so.
    auto *record = NewBlock<CFG_DELETE_CFG_DATA_REC>(pstLocal);
    ASSERT_EQ(CFG_ExecBackupNew(7, DELETE_DATA, record, 60000, &transaction, pstLocal), CFG_OK);
    CFG_PrimaryDestroyBackupTrans(transaction, pstLocal);

    auto *smoothing = NewBlock<CFG_SMOOTH_BAK>(pstLocal);
    *smoothing = {pstLocal->stHa.stSmooth.uiTransNo + 1, 0, STATUS}; // of one that is over by now
    ASSERT_EQ(CFG_ExecBackupNew(7, SMOOTHING, smoothing, 60000, &transaction, pstLocal), CFG_OK);
    // The status travels as four bytes, highest first. The length is given because the text begins
    // with zero bytes.
    EXPECT_EQ(g_sent.back().data, std::string("\0\0\0\2", 4));
    CFG_ProcBakRspRslt(transaction, 0, pstLocal);
    EXPECT_EQ(Open(), 0u);
}

TEST_F(BackupEvent, EveryNumberOfTheTablesIsThereOnce)
{
    std::map<uint16_t, int> events, types;
    for (const CFG_BAK_EVT_ROW &row : g_astCfgBakEvtFuncTbl)
        ++events[row.usBakEvent];
    for (const CFG_BAK_TYPE_ROW &row : g_astCfgBakTypeFuncTbl)
        ++types[row.usBakType];
    // Looking up a number that no row has gives 0, so gaps show up just like doubles. Event 49 is
    // a gap that has to stay one.
    for (uint16_t event = 0; event < CFG_BAK_EVT_NUM; ++event)
        EXPECT_EQ(events[event], event == 49 ? 0 : 1) << event;
    for (uint16_t type = 0; type <= CFG_BAK_TYPE_MAX; ++type)
        EXPECT_EQ(types[type], type == CFG_BACKUP_TYPE_IGNORED ? 0 : 1) << type;
    // One number above the highest type is refused when it is appended, before anything is sent.
    CFG_BAK_TRANS *trans = CFG_CreateBackupTrans(1, EVENT, pstLocal);
    EXPECT_EQ(CFG_AppendObj2BakTrans(trans, CFG_BAK_TYPE_MAX + 1, 0, pstLocal), CFG_ERR_BAK_TYPE_NOT_REG);
}

} // namespace

// The channel to the other board.
extern "C" {

// Takes the message over and has to free it, as the real channel would be the last to hold it. The
// header comes first, then a block header, then the data.
uint32_t CFG_SendCfgHaiMsg(uint32_t, DMS_MSG *msg, CFG_LOCAL_DATA *)
{
    const auto &head = *reinterpret_cast<const CFG_HA_MSG_HEADER *>(msg);
    const auto *block = reinterpret_cast<const CFG_HA_BLOCK_HEADER *>(&head + 1);
    Sent sent{
        head.usBakEvtType, head.usTransFlag, head.usBakObjId, 0, head.uiSeqNo, __builtin_bswap32(head.uiTransNo), ""};
    // Without data no block header is read, and type and data stay empty.
    if (head.usDataSize) {
        sent.type = block->usType;
        sent.data.assign(reinterpret_cast<const char *>(block + 1), block->usLen);
    }
    g_sent.push_back(sent);
    DMS_MsgFree(msg);
    return CFG_OK;
}

DMS_MSG *CFG_CopyHaiMsg(const DMS_MSG *msg, CFG_LOCAL_DATA *local)
{
    // The length is in network byte order and covers the header too, so this many bytes are the
    // whole message.
    uint16_t len = __builtin_bswap16(reinterpret_cast<const CFG_HA_MSG_HEADER *>(msg)->usLength);
    auto *copy = NewBlock<uint8_t>(local, len);
    memcpy(copy, msg, len);
    return reinterpret_cast<DMS_MSG *>(copy);
}

uint32_t CFG_HaiMsgNotify(uint32_t, uint32_t type, CFG_LOCAL_DATA *)
{
    g_notices.push_back(type);
    return CFG_OK;
}

// Goes into the same list as the other notices, so one comparison shows that nothing else was
// sent.
uint32_t CFG_QuitBackupTransNotify(uint32_t, CFG_LOCAL_DATA *)
{
    g_notices.push_back(CFG_HAI_QUIT);
    return CFG_OK;
}

} // extern "C"
