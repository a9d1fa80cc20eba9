// A generator and a consumer of dynamic data as peers of a whole board.
#include <cstdarg>

#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "rdm/consumer.h"
#include "rdm/generator.h"
#include "rdm/trace.h"
#include "tests/fixture/pair.h"

namespace
{

using testing::ElementsAre;
using testing::IsEmpty;

// Keeps what it hears as words: the message's type, and of records their operation and name.
class Peer
{
public:
    // The peer is registered with its own address, which Hear gets back, so it must stay where it
    // is while it is registered.
    explicit Peer(uint32_t type) : type(type) { Come(); }
    ~Peer() { Go(true); }
    void Come() { id = PLT_AddPeer(type, 1, Hear, this); }
    // Unlike Go, this does not run the queue: a Come right behind it is ahead of whatever the
    // component has yet to read about the departure.
    void Die() { PLT_RemovePeer(id, false); }
    void Go(bool forGood)
    {
        PLT_RemovePeer(id, forGood);
        PLT_RunUntilIdle(5000);
    }
    // Runs the queue first, for all peers and the component alike, then hands over what this peer
    // got since the last call and leaves the list empty. What another peer hears meanwhile waits
    // in that peer's own list.
    std::vector<std::string> Heard()
    {
        PLT_RunUntilIdle(5000);
        return std::exchange(heard, {});
    }

    void Hello() { board::Writer(id, CFG_CFGI_GENERATOR_HELLO, CFG_SESSION_NONE, 1).SendTo(PLT_CFG_PID); }
    void Connect() { PLT_ConsumerConnect(id, PLT_CFG_PID); }
    void Generate(uint32_t operation, const std::string &name) { Generate(operation, std::vector{name}); }
    // Sends one message with a record for each name. The generator's id and three ones take the
    // fields 0 to 3, and the name follows as field 4.
    void Generate(uint32_t operation, const std::vector<std::string> &names)
    {
        Data data;
        for (const std::string &name : names) {
            CMF_MONODE *fields = data.Add(operation, RDM_CLASS_COND_NAME, {id, 1, 1, 1});
            // Zeroed because copy writes no closing zero and the whole array is sent. A name has
            // to be shorter than the array, since copy is told the name's length and not the room.
            RDM_COND_NAME_REC values{};
            name.copy(values.NameTypeField, name.size());
            PLT_MOTreeAddBytes(data.tree.get(), fields, NAME, values.NameTypeField, sizeof values.NameTypeField);
        }
        Send(data);
    }
    // Adds or changes a record of another class, by its first numbers behind the generator's.
    void Set(uint32_t classId, uint32_t first, uint32_t second)
    {
        Data data;
        data.Add(RDM_OP_ADD_OR_MODIFY, classId, {id, first, second});
        Send(data);
    }

    void Subscribe(uint32_t classId = RDM_CLASS_COND_NAME) { Ask(CFG_APPCFGI_SUBSCRIBE, RDM_CUM_SUBSCRIBE, classId); }
    void Probe() { Ask(CFG_APPCFGI_SUBSCRIBE, RDM_CUM_SUBSCRIBE, 5); } // a class that does not exist
    void Unsubscribe() { Ask(CFG_APPCFGI_SUBSCRIBE, RDM_CUM_UNSUBSCRIBE); }
    void GetAll() { Ask(CFG_APPCFGI_QUERY_FULL, RDM_CUM_FIRST_GET); }

private:
    static constexpr uint16_t NAME = 4;

    // A tree under construction: a sequence number and a container of records at its root. The
    // tree has its initializer at the member, so it exists before the constructor's body adds to
    // it.
    struct Data {
        Data()
        {
            PLT_MOTreeAddInt(tree.get(), nullptr, PLT_MO_SEQUENCE, 1);
            records = PLT_MOTreeAddContainer(tree.get(), nullptr, PLT_MO_RECORDS);
        }
        // Numbers the values from 0 in the order given, and returns the container of fields so
        // that a caller can add more, as Generate does with the name.
        CMF_MONODE *Add(uint32_t operation, uint32_t classId, std::initializer_list<uint32_t> values) const
        {
            CMF_MONODE *record = PLT_MOTreeAddContainer(tree.get(), records, RDM_NODE_RECORD);
            PLT_MOTreeAddInt(tree.get(), record, RDM_NODE_CLASS, classId);
            PLT_MOTreeAddInt(tree.get(), record, RDM_NODE_OPERATION, operation);
            CMF_MONODE *fields = PLT_MOTreeAddContainer(tree.get(), record, RDM_NODE_FIELDS);
            uint16_t field = 0;
            for (uint32_t value : values)
                PLT_MOTreeAddInt(tree.get(), fields, field++, value);
            return fields;
        }
        const MoTree tree{PLT_MOTreeCreate(g_pstCfgThis->stHead.pvMem)};
        CMF_MONODE *records;
    };
    void Send(const Data &data)
    {
        std::vector<uint8_t> bytes(CMF_MOTree_GetWriteLen(data.tree.get()));
        CMF_MOTree_WriteEx(data.tree.get(), nullptr, bytes.data(), static_cast<uint32_t>(bytes.size()));
        // The number is raised before use, so the first data go out as 2, behind the 1 that Hello
        // uses.
        board::Writer(id, CFG_CFGI_GENERATE_DATA, CFG_SESSION_NONE, ++transNo).Add(169, bytes).SendTo(PLT_CFG_PID);
    }

    // The request has room for exactly one class behind its fixed part, the 4 bytes added to its
    // size, so classNum has to stay 1. A failed creation ends this function but not the test that
    // called it.
    void Ask(uint8_t messageType, uint32_t operation, uint32_t classId = RDM_CLASS_COND_NAME)
    {
        DMS_MSG *request = nullptr;
        ASSERT_EQ(CMF_CreateInitMsg(messageType, id, &request), 0u);
        auto *body =
            reinterpret_cast<RDM_CUM_REQUEST *>(message::Append(request, sizeof(RDM_CUM_REQUEST) + 4, 1).place);
        body->opCode = operation;
        body->hCompId = id;
        body->classNum = 1;
        body->auiClassId[0] = classId;
        CMF_SndMsg(PLT_CFG_PID, request);
    }

    // Every message becomes one entry that begins with its type. In the tests 72 answers a hello,
    // 73 a message of data, 15 a subscription or its end and 16 the query for everything, while 17
    // brings records, which are decoded below.
    static void Hear(DMS_MSG *message, void *self)
    {
        std::string &text = static_cast<Peer *>(self)->heard.emplace_back(std::to_string(message->ucMsgType));
        if (message->ucMsgType != CFG_APPCFGI_DISTRIBUTE)
            return;
        const auto *block = reinterpret_cast<const CFG_CFGI_BLOCK *>(AppcfgiHead(message) + 1);
        const MoTree tree(CMF_MOTree_Read(g_pstCfgThis->stHead.pvMem, block + 1, block->usLen));
        // Each call gets the record before it and finds the next; null starts the search. A tree
        // that could not be read leaves the entry with its type alone.
        for (CMF_MONODE *record = nullptr;
             tree && (record = CMF_MOTree_GetFirstClass(tree.get(), record, PLT_MO_RECORDS));) {
            uint16_t node = 0;
            uint8_t kind = 0;
            uint32_t value = 0;
            const void *data = nullptr;
            // For a number, value is the number itself; for bytes, as the name below, value is
            // their length and data their place.
            PLT_MOTreeNodeGet(PLT_MOTreeFind(tree.get(), record, RDM_NODE_OPERATION), &node, &kind, &value, &data);
            text += " op" + std::to_string(value);
            const CMF_MONODE *fields = PLT_MOTreeFind(tree.get(), record, RDM_NODE_FIELDS);
            // The name is preferred, and field 2 stands in where there is none: Set with 0 and 6
            // fills the fields 1 and 2 and is heard as "17 op0 6". A record with neither shows its
            // operation alone, as in "17 op9".
            if (const CMF_MONODE *name = PLT_MOTreeFind(tree.get(), fields, NAME)) {
                PLT_MOTreeNodeGet(name, &node, &kind, &value, &data);
                text += " " + std::string(board::TextOf({static_cast<const uint8_t *>(data), value}, 0, value));
            } else if (const CMF_MONODE *second = PLT_MOTreeFind(tree.get(), fields, 2)) {
                PLT_MOTreeNodeGet(second, &node, &kind, &value, &data);
                text += " " + std::to_string(value);
            }
        }
    }

    uint32_t type, id = 0, transNo = 1;
    std::vector<std::string> heard;
};

// Takes the place of the printer that the debug formatters call, and appends to the string that
// Shown hands through them. One call can add at most 1023 characters; the rest is cut off.
uint32_t Collect(uint32_t, void *shown, const char *format, ...)
{
    char text[1024];
    va_list values;
    va_start(values, format);
    vsnprintf(text, sizeof text, format, values);
    va_end(values);
    *static_cast<std::string *>(shown) += text;
    return 0;
}

// The parameter has the type of one formatter but takes the consumers' as well, since both have
// the same signature.
std::string Shown(decltype(RDM_DBG_FormatGeneratorInfo) *format, uint32_t type)
{
    std::string shown;
    format(type, &shown, Collect, nullptr, nullptr);
    return shown;
}

// Both are back before the component has read that they had gone.
TEST_F(BoardScenario, DynamicDataGoesWithItsGeneratorHoweverSoonThatIsBack)
{
    Peer generator(300), consumer(301);
    for (int life = 0; life < 3; ++life) {
        generator.Hello();
        // Sent before anything runs: the Heard of the generator below lets the component read both
        // messages, and the consumer's "15" waits in its list until the consumer is asked.
        consumer.Subscribe();
        EXPECT_THAT(generator.Heard(), ElementsAre("72"));
        consumer.GetAll();
        EXPECT_THAT(consumer.Heard(), ElementsAre("15", "16")) << "nothing of an earlier life";
        generator.Generate(RDM_OP_ADD, "first");
        EXPECT_THAT(consumer.Heard(), ElementsAre("17 op0 first"));
        EXPECT_THAT(generator.Heard(), ElementsAre("73"));
        // Neither departure is followed by a run of the queue, so the next round's hello and
        // subscription are sent before the component has had a turn.
        for (Peer *peer : {&consumer, &generator}) {
            peer->Die();
            peer->Come();
        }
    }
}

TEST_F(BoardScenario, DynamicDataFollowsItsGeneratorAndItsConsumerAsTheyGoAndReturn)
{
    Peer generator(300), consumer(301);
    // The last round starts after both have left for good, the second after both have left with
    // the chance to return.
    for (const bool forGood : {false, true, false}) {
        generator.Hello();
        generator.Hello(); // one that is impatient
        EXPECT_THAT(generator.Heard(), testing::Contains("72"));
        generator.Generate(RDM_OP_ADD, "first");
        // The subscription comes after the first record, and its answer brings no data. What was
        // already there arrives with the query for everything, and changes follow by themselves
        // from then on.
        consumer.Subscribe();
        EXPECT_THAT(consumer.Heard(), ElementsAre("15"));
        consumer.GetAll();
        EXPECT_THAT(consumer.Heard(), ElementsAre("16", "17 op0 first"));
        generator.Generate(RDM_OP_ADD, "second");
        generator.Generate(RDM_OP_DELETE, "first");
        EXPECT_THAT(consumer.Heard(), ElementsAre("17 op0 second", "17 op2 first"));
        EXPECT_THAT(generator.Heard(), ElementsAre("73", "73", "73"));

        // 300 is 0x12c and 301 is 0x12d: both can be read in the first column of their lines,
        // followed by the 1 that Come passes as the second number.
        EXPECT_THAT(Shown(RDM_DBG_FormatGeneratorInfo, RDM_DBG_GENERATOR),
                    testing::HasSubstr("0x812c0001      0x00000000      0x00000001"));
        EXPECT_THAT(Shown(RDM_DBG_FormatConsumerInfo, RDM_DBG_CONSUMER),
                    testing::HasSubstr("0x812d0001      0x00000000      0x00000001"));

        generator.Go(forGood);
        // The record "second" is still stored here, yet the consumer hears one message without a
        // name instead of a deletion by name.
        EXPECT_THAT(consumer.Heard(), ElementsAre("17 op9")); // all of its records
        generator.Come();
        generator.Hello();
        EXPECT_THAT(generator.Heard(), ElementsAre("72"));

        // A change on its way to a consumer that goes harms nobody, and its subscription goes with it.
        generator.Generate(RDM_OP_ADD, "lost");
        // Go runs the queue while the consumer is away. After Come it has not subscribed again, so
        // the deletion below is answered to the generator and not heard here.
        consumer.Go(forGood);
        consumer.Come();
        generator.Generate(RDM_OP_DELETE, "lost");
        EXPECT_THAT(generator.Heard(), ElementsAre("73", "73"));
        EXPECT_THAT(consumer.Heard(), IsEmpty());
    }
}

TEST_F(BoardScenario, TheComponentDoesNotGreetItself)
{
    constexpr int MANY = 100;
    board::Writer(PLT_CFG_PID, CFG_CFGI_GENERATOR_HELLO, CFG_SESSION_NONE, 1).SendTo(PLT_CFG_PID);
    int steps = 0;
    // An answer to its own hello would call forth the next one without end. The limit turns that
    // into a failed expectation instead of a test that hangs.
    while (steps < MANY && PLT_Step())
        ++steps;
    EXPECT_LT(steps, MANY);
}

class DynamicData : public BoardPair
{
protected:
    // Both are known, and the consumer has what there is.
    static void Meet(Peer &generator, Peer &consumer)
    {
        // Needs a generator without unread answers and a component without records of the
        // subscribed class: a leftover "73" or a "17" behind the "16" would break the exact lists.
        generator.Hello();
        consumer.Subscribe();
        EXPECT_THAT(generator.Heard(), ElementsAre("72"));
        consumer.GetAll();
        EXPECT_THAT(consumer.Heard(), ElementsAre("15", "16"));
    }
};

TEST_F(DynamicData, NothingPassesBeforeItsTurnOrAfterItsEnd)
{
    Peer generator(300), consumer(301);
    // Without a hello the data get no "73", and without a subscription the query gets no "16".
    generator.Generate(RDM_OP_ADD, "without a hello");
    consumer.GetAll();
    EXPECT_THAT(generator.Heard(), IsEmpty());
    EXPECT_THAT(consumer.Heard(), IsEmpty());
    consumer.Probe(); // is answered, and subscribes to nothing
    EXPECT_THAT(consumer.Heard(), ElementsAre("17"));
    Meet(generator, consumer);

    consumer.Subscribe(); // again: it misses nothing, and hears nothing twice
    generator.Generate(RDM_OP_ADD, "first");
    EXPECT_THAT(consumer.Heard(), ElementsAre("15", "17 op0 first"));
    consumer.Unsubscribe();
    // Ending a subscription that has already ended is answered like the first time, hence two "15"
    // and nothing of the record "second".
    consumer.Unsubscribe();
    generator.Generate(RDM_OP_ADD, "second");
    EXPECT_THAT(consumer.Heard(), ElementsAre("15", "15"));

    // One that comes and goes without a word, and at last stays.
    for (const bool forGood : {false, false, true, false}) {
        generator.Go(forGood);
        generator.Come();
        // Throws away what has gathered, in the first round also the two "73" for "first" and
        // "second", which Meet would otherwise find ahead of its "72".
        generator.Heard();
    }
    Meet(generator, consumer);
}

TEST_F(DynamicData, AValueCanChangeAndAClassCanBeAddedLater)
{
    Peer generator(300), consumer(301);
    Meet(generator, consumer);
    // The second Set changes the record of the first, so a consumer that subscribes later hears of
    // 6 alone, and as an addition, since the record is new to it.
    generator.Set(RDM_CLASS_SNMP_BOOTS, 0, 5);
    generator.Set(RDM_CLASS_SNMP_BOOTS, 0, 6);
    generator.Set(RDM_CLASS_IP, 0, 1);
    EXPECT_THAT(generator.Heard(), ElementsAre("73", "73", "73"));
    // After the first query for everything, subscribing to a further class brings its records at
    // once, without another GetAll.
    consumer.Subscribe(RDM_CLASS_SNMP_BOOTS);
    EXPECT_THAT(consumer.Heard(), ElementsAre("15", "17 op0 6"));
    consumer.Subscribe(RDM_CLASS_IP);
    EXPECT_THAT(consumer.Heard(), ElementsAre("15", "17 op0 1"));
    generator.Set(RDM_CLASS_SNMP_BOOTS, 0, 7);
    EXPECT_THAT(consumer.Heard(), ElementsAre("17 op1 7"));
    generator.Go(false);
    EXPECT_THAT(consumer.Heard(), ElementsAre("17 op9")) << "the address goes, the number of starts stays";
}

// What the connection does not take at once waits in the component. A send that fails later is only logged.
TEST_F(DynamicData, AConnectedConsumerGetsAFloodInOrderButForWhatIsLost)
{
    Peer generator(300), consumer(301);
    consumer.Connect();
    Meet(generator, consumer);
    // Nothing is lost in the first round and one send in the second. The value also shifts the
    // names, which run 0, 1000 to 249000 and then 200, 1200 to 249200, so no record of the second
    // round exists already.
    for (const uint32_t lost : {0, 200}) {
        std::vector<std::string> expected;
        for (int message = 0; message < 5; ++message) {
            std::vector<std::string> names;
            // The name is built from the size before the push, so the first record of a round gets
            // the plain value of lost. Five messages of 50 names make 250 entries, because each
            // record is heard as a message of its own.
            while (names.size() < 50)
                expected.push_back("17 op0 " + names.emplace_back(std::to_string(lost + 1000 * expected.size())));
            generator.Generate(RDM_OP_ADD, names);
        }
        PLT_FailNext(PLT_FAIL_SEND, lost);
        const std::vector<std::string> heard = consumer.Heard();
        // Has to stop the test on a mismatch: the erase below relies on exactly one entry being
        // absent, which keeps its position inside the list.
        ASSERT_EQ(heard.size(), expected.size() - (lost != 0));
        if (lost)
            expected.erase(std::ranges::mismatch(expected, heard).in1);
        EXPECT_EQ(heard, expected);
    }
}

// The data are not mirrored: generators say hello to the new active board, and consumers subscribe anew.
TEST_F(DynamicData, BeginsAnewOnTheBoardThatTakesOver)
{
    Peer generator(300), consumer(301);
    Fill();
    for (const char *name : {"before", "after"}) {
        // In the second round this passes only if the new active board knows nothing of the record
        // "before", as a stored one would follow the "16".
        Meet(generator, consumer);
        generator.Generate(RDM_OP_ADD, name);
        EXPECT_THAT(generator.Heard(), ElementsAre("73"));
        EXPECT_THAT(consumer.Heard(), ElementsAre(std::string("17 op0 ") + name));
        if (HasStandby()) {
            EXPECT_TRUE(Alike());
            SwitchOver();
            TakeOver();
        }
    }
}

} // namespace
