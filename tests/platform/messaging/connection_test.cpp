/*
 * Drives two ends of a connection through asking, accepting, refusing, sending and closing, and
 * checks the events and close reasons they see. Messages go from the loop to the hosted
 * component's message function and on to CO_MsgProc, and the service calls back through Accept and
 * Notify. Nothing is delivered before the loop runs, so the tests call, run PLT_RunUntilIdle and
 * then compare. Event 0 comes when the connection stands, 1 when a full window has room again, 2
 * with data and 3 after a refusal.
 */
#include <map>

#include "process.h"

namespace
{

// A component with a connection service, as both ends of a connection have one.
struct End {
    explicit End(uint32_t cid) : cid(cid) {}

    uint32_t cid;
    void *instance = nullptr, *connection = nullptr;
    bool accepts = true, receives = true;
    std::vector<uint32_t> events;
    std::vector<std::string> texts;
    uint32_t plain = 0; // messages that are nobody's connection

    CFG_COCKET_ADDR Address() const { return {8, 1, 6, 0, cid}; }
    // The service carries the End's own address as its opaque local data, and Of turns it back. An
    // End must therefore not move or die while its service may still call.
    CFG_LOCAL_DATA *Local() { return reinterpret_cast<CFG_LOCAL_DATA *>(this); }
    static End &Of(CFG_LOCAL_DATA *local) { return *reinterpret_cast<End *>(local); }

    void Init()
    {
        CO_INIT_PARA para{
            .uiOwnCid = cid, .pstLocal = Local(), .pfnGetAddr = GetAddress, .pfnNotify = Notify, .pfnAccept = Accept};
        ASSERT_EQ(0u, CO_Init(&para, &instance));
    }
    // The handle is made just once. A later call asks again on the same connection, and its window
    // is ignored.
    uint32_t Connect(const End &peer, uint32_t window = 100)
    {
        CFG_COCKET_ADDR to = peer.Address(), own = Address();
        if (!connection) {
            EXPECT_EQ(0u, CO_CocketCreate(instance, &to, window, &connection));
        }
        return CO_CocketConnect(instance, connection, &own, peer.cid);
    }
    // CO_KalvoMsgSend leaves the message with the caller when it answers PLT_CO_BUSY, so it is
    // freed in that case alone. After another result it has been given away.
    uint32_t Send(const std::string &text)
    {
        DMS_MSG *msg = TextMessage(cid, text);
        DMS_QEB_MSG_SET_INTF(msg, 1);
        DMS_QEB_MSG_SET_SUB_INTF(msg, 6);
        uint32_t result = CO_KalvoMsgSend(instance, connection, msg, nullptr);
        if (result == PLT_CO_BUSY)
            DMS_MsgFree(msg);
        return result;
    }
    // Takes one waiting block, or does nothing if there is none. CO_KalvoMsgCreateByCoMsg builds a
    // second message from the block, so both are freed. The text starts at offset 8, where
    // TextMessage put it.
    void Receive()
    {
        DMS_MSG *block = nullptr;
        if (CO_MsgRecv(instance, connection, &block) != 0)
            return;
        DMS_MSG *msg = CO_KalvoMsgCreateByCoMsg(block, cid);
        EXPECT_EQ(CO_CocketGetPeerCid(connection), DMS_MsgSendCidGet(msg));
        texts.emplace_back(reinterpret_cast<char *>(msg) + 8);
        DMS_MsgFree(msg);
        DMS_MsgFree(block);
    }

    static uint32_t GetAddress(const DMS_MSG *msg, CFG_COCKET_ADDR *address, CFG_LOCAL_DATA *)
    {
        *address = {8, 1, 6, 0, DMS_MsgSendCidGet(msg)};
        return 0;
    }
    static uint32_t Notify(uint32_t event, void *connection, CFG_LOCAL_DATA *local)
    {
        End &self = Of(local);
        EXPECT_EQ(self.connection, connection);
        self.events.push_back(event);
        if (event == PLT_CO_DATA && self.receives)
            self.Receive();
        return 0;
    }
    // Returning without CO_CocketAccept refuses the peer. A handle that Connect has already made
    // is reused, so an end that asks and is asked does not get a second one.
    static void Accept(void *, const CFG_COCKET_ADDR *peer, uint32_t, CFG_LOCAL_DATA *local)
    {
        End &self = Of(local);
        if (!self.accepts)
            return;
        if (!self.connection)
            CO_CocketCreate(self.instance, peer, 100, &self.connection);
        EXPECT_EQ(0u, CO_CocketAccept(self.instance, self.connection));
    }
};

class ConnectionTest : public ProcessTest
{
protected:
    void SetUp() override
    {
        ProcessTest::SetUp();
        for (End *end : {&a, &b})
            Host(*end);
    }
    // The framework makes its own local data; the test's end is found by the identifier.
    void Host(End &end)
    {
        // Static, because the message function is a plain function pointer and its lambda cannot
        // capture. A later test with the same identifiers replaces the entries by its own ends.
        static std::map<uint32_t, End *> ends;
        ends[end.cid] = &end;
        PLT_COMP comp{.uiPid = end.cid,
                      .uiCid = end.cid,
                      .pfnConstruct = [](uint32_t, uint32_t, uint32_t, CFG_LOCAL_DATA *) { return 0u; },
                      .pfnMsgProc =
                          [](DMS_MSG *msg, CFG_LOCAL_DATA *) {
                              End &to = *ends[DMS_MsgRecvCidGet(msg)];
                              if (CO_MsgProc(to.instance, msg) == PLT_CO_NOT_MINE)
                                  to.plain++;
                              return 0u;
                          }};
        ASSERT_EQ(0u, PLT_HostComp(&comp));
        end.Init();
    }
    using Events = std::vector<uint32_t>;
    End a{0x80CB0101}, b{0x80CC0001};
};

TEST_F(ConnectionTest, EventsComeFromTheLoopAndOnceOnEachSide)
{
    EXPECT_EQ(0u, a.Connect(b));
    EXPECT_TRUE(a.events.empty());
    EXPECT_EQ(PLT_CO_BUSY, a.Send("too early"));
    PLT_RunUntilIdle(5000);
    EXPECT_EQ(0u, a.Connect(b)); // again: nothing happens
    EXPECT_EQ(0u, a.Send("one"));
    EXPECT_EQ(0u, b.Send("two"));
    PLT_RunUntilIdle(5000);
    EXPECT_EQ((Events{0, 2}), a.events);
    EXPECT_EQ((Events{0, 2}), b.events);
    EXPECT_EQ("one", b.texts.at(0));
    EXPECT_EQ("two", a.texts.at(0));
    EXPECT_EQ(PLT_ERR_ARGUMENT, CO_CocketAccept(a.instance, a.connection)); // nobody asks

    // Freeing clears the caller's handle at once, while the peer hears of it when the loop runs
    // next.
    CO_CocketFree(a.instance, &a.connection);
    EXPECT_EQ(nullptr, a.connection);
    PLT_RunUntilIdle(5000);
    EXPECT_EQ(PLT_CO_CLOSED, b.events.back());
    EXPECT_EQ(PLT_CO_PEER_CLOSED, CO_CocketGetCloseReason(b.connection));
}

// Both requests are under way before the loop runs, so they cross. They must end in one
// connection, with a single event 0 on each side.
TEST_F(ConnectionTest, BothMayAskAtTheSameMoment)
{
    EXPECT_EQ(0u, a.Connect(b));
    EXPECT_EQ(0u, b.Connect(a));
    PLT_RunUntilIdle(5000);
    EXPECT_EQ((Events{0}), a.events);
    EXPECT_EQ((Events{0}), b.events);
    EXPECT_EQ(0u, a.Send("hello"));
    PLT_RunUntilIdle(5000);
    EXPECT_EQ("hello", b.texts.at(0));
}

TEST_F(ConnectionTest, FullWindowHoldsBackUntilHalfOfItHasBeenReceived)
{
    a.Connect(b, 4);
    PLT_RunUntilIdle(5000);
    b.receives = false;
    for (int i = 0; i < 4; i++) {
        EXPECT_EQ(1u, CO_CocketCanSend(a.connection));
        EXPECT_EQ(0u, a.Send(std::to_string(i)));
    }
    EXPECT_EQ(0u, CO_CocketCanSend(a.connection));
    EXPECT_EQ(PLT_CO_BUSY, a.Send("too much"));
    PLT_RunUntilIdle(5000);
    // One of 4 received is less than half, so a hears nothing. The second receipt makes it 2 of 4
    // and brings event 1.
    b.Receive();
    PLT_RunUntilIdle(5000);
    EXPECT_EQ((Events{0}), a.events);
    b.Receive();
    PLT_RunUntilIdle(5000);
    EXPECT_EQ((Events{0, 1}), a.events);
    EXPECT_EQ(1u, CO_CocketCanSend(a.connection));
    b.Receive();
    b.Receive();
    DMS_MSG *none = nullptr;
    EXPECT_EQ(PLT_CO_NOTHING, CO_MsgRecv(b.instance, b.connection, &none));
    EXPECT_EQ((std::vector<std::string>{"0", "1", "2", "3"}), b.texts);
}

TEST_F(ConnectionTest, RefusedAndMissingPeersAreTold)
{
    b.accepts = false;
    EXPECT_EQ(0u, a.Connect(b));
    PLT_RunUntilIdle(5000);
    EXPECT_EQ((Events{3}), a.events);
    EXPECT_EQ(PLT_CO_PEER_DOWN, CO_CocketGetCloseReason(a.connection));
    End nobody(0x80CD0001), third(0x80CE0001);
    Host(third);
    EXPECT_EQ(PLT_CO_PEER_DOWN, third.Connect(nobody));
    // third leaves scope before TearDown stops the process, so its service has to go first or it
    // would keep a pointer to a dead End.
    CO_UnInit(third.instance);
}

TEST_F(ConnectionTest, PartnersTakePartWithoutAServiceOfTheirOwn)
{
    Partner cli;
    uint32_t cid = PLT_AddPeer(PLT_TYPE_CLI, 1, Partner::Handle, &cli);
    End asCli(cid);
    EXPECT_EQ(0u, a.Connect(asCli, 2));
    PLT_RunUntilIdle(5000);
    // Ten messages pass through a window of 2, so the partner's side must confirm what it receives
    // without help from the test.
    for (int i = 0; i < 10; i++) {
        EXPECT_EQ(0u, a.Send("x"));
        PLT_RunUntilIdle(5000);
    }
    EXPECT_EQ(10u, cli.texts.size());
    EXPECT_EQ(0x0106, cli.interfaces.at(0));
    PLT_RemovePeer(cid, false);
    PLT_RunUntilIdle(5000);
    EXPECT_EQ(PLT_CO_CLOSED, a.events.back());
    EXPECT_EQ(PLT_CO_PEER_DOWN, CO_CocketGetCloseReason(a.connection));

    cid = PLT_AddPeer(PLT_TYPE_CLI, 1, Partner::Handle, &cli);
    b.accepts = false;
    // The call succeeds once the request is on its way. Whether b took it shows in
    // PLT_PeerIsConnected after the loop has run.
    EXPECT_EQ(0u, PLT_PeerConnect(cid, b.cid));
    PLT_RunUntilIdle(5000);
    EXPECT_FALSE(PLT_PeerIsConnected(cid, b.cid));
    b.accepts = true;
    EXPECT_EQ(0u, PLT_PeerConnect(cid, b.cid)); // asks again until it is accepted
    PLT_RunUntilIdle(5000);
    EXPECT_TRUE(PLT_PeerIsConnected(cid, b.cid));
    EXPECT_EQ((Events{0}), b.events);
}

} // namespace
