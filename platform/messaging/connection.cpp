// The component's connections. All state changes come from frames, which the loop delivers like
// any other message; so do the events for the component.
#include "platform/messaging/connection.h"

#include <algorithm>
#include <arpa/inet.h>
#include <atomic>
#include <cstring>
#include <deque>
#include <memory>
#include <vector>

#include "platform/log/health.h"
#include "platform/log/log.h"
#include "platform/messaging/connection_frame.h"
#include "platform/messaging/directory.h"
#include "platform/messaging/loop.h"
#include "platform/messaging/send.h"
#include "platform/result.h"
#include "platform/system/system.h"

namespace messaging
{

// Runs the ends of windowed connections between components. A request travels as a Connect frame,
// Accept or Refuse answers it, and the asking end completes it with Confirm. Messages enter
// through CO_MsgProc, which gives data to HandleData and frames to HandleFrame; these change the
// connection and call the component's pfnNotify. A sent message counts as outstanding until the
// other end reports it with Taken, and a full window stops CO_KalvoMsgSend. A component calls
// CO_Init first, then CO_CocketCreate, and then CO_CocketConnect or, inside pfnAccept,
// CO_CocketAccept.
void PartnerPeerGone(uint32_t cid);
void DropPartnerEnds(uint32_t partner);

namespace
{

// Closed is the start as well as the end. Asked waits for the other side's Accept, Accepted waits
// for its Confirm, and only Connected may send. PLT_DumpConns uses the values as an index, so its
// names have to keep this order.
enum class State : uint8_t { Closed, Asked, Accepted, Connected };

struct Instance;

// One end of a connection; its address is the handle that the component holds. Frames find it by
// its own number, and it addresses the other end by peer and peerNumber. The latter is 0 from the
// request until the Accept arrives.
struct Connection {
    Instance *instance;
    uint32_t number, window;
    CFG_COCKET_ADDR peerAddress, ownAddress;
    State state = State::Closed;
    uint32_t peer = 0, peerNumber = 0;
    uint32_t outstanding = 0; // sent, and not yet reported as received
    bool blocked = false;     // the window was full and has not fallen to half
    uint32_t unreported = 0;  // received here, and the peer has not heard of it
    bool unconfirmed = false; // the confirmation could not be sent yet
    uint32_t closeReason = 0, ackOptimize = 0;
    // Owned by the connection until CO_MsgRecv hands them out; Drop frees the rest.
    std::deque<DMS_MSG *> received;
};

struct Instance {
    CO_INIT_PARA para;
    std::vector<std::unique_ptr<Connection>> connections;
    // Set only while pfnAccept runs; CO_CocketAccept clears it when it has answered.
    struct {
        uint32_t peer = 0, number = 0; // 0: nobody asks
    } offer;
};

// Held by pointer, because components keep the address of an instance as their handle, and that
// must not move when the vector grows.
std::vector<std::unique_ptr<Instance>> instances;
bool listed = false;

Instance *FindInstance(const void *handle)
{
    // Compares addresses without reading through the handle, so one whose instance has ended just
    // gives null.
    auto found =
        std::find_if(instances.begin(), instances.end(), [&](auto &instance) { return instance.get() == handle; });
    return found == instances.end() ? nullptr : found->get();
}

bool IsSame(const CFG_COCKET_ADDR &a, const CFG_COCKET_ADDR &b)
{
    // Compares all bytes, those that carry no meaning included, so both addresses have to be
    // filled in the same way.
    return memcmp(&a, &b, sizeof a) == 0;
}

template <class Match> Connection *Find(Instance &instance, Match match)
{
    for (auto &connection : instance.connections)
        if (match(*connection))
            return connection.get();
    return nullptr;
}

void Drop(std::deque<DMS_MSG *> &messages)
{
    for (DMS_MSG *msg : messages)
        DMS_MsgFree(msg);
    messages.clear();
}

// Resets the counters, or messages of an earlier connection would count against the new window.
// The state and the received messages are left to the caller.
void Begin(Connection &connection, uint32_t peer, uint32_t peerNumber)
{
    connection.peer = peer;
    connection.peerNumber = peerNumber;
    connection.outstanding = connection.unreported = connection.closeReason = 0;
    connection.blocked = false;
}

// The callback may free the connection or end the whole instance, so a caller must not touch
// either afterwards: this has to be its last step.
uint32_t Notify(Connection &connection, PLT_CO_EVENT event)
{
    const CO_INIT_PARA &para = connection.instance->para;
    return para.pfnNotify ? para.pfnNotify(event, &connection, para.pstLocal) : PLT_OK;
}

void BecomeConnected(Connection &connection)
{
    if (connection.state == State::Connected)
        return;
    connection.state = State::Connected;
    Notify(connection, PLT_CO_CONNECTED);
}

void BecomeClosed(Connection &connection, uint32_t reason)
{
    // A second Close frame, or one that crosses the first, causes no second event and does not
    // overwrite the reason.
    if (connection.state == State::Closed)
        return;
    connection.state = State::Closed;
    connection.closeReason = reason;
    Notify(connection, PLT_CO_CLOSED);
}

// Lets the component decide about a request while pfnAccept runs. CO_CocketAccept clears the offer
// when it has sent the Accept; an offer that is still there afterwards, also because there is no
// callback, is refused.
void Offer(Instance &instance, uint32_t sender, const ControlFrame &frame)
{
    instance.offer = {sender, frame.from};
    CFG_COCKET_ADDR address = frame.address;
    if (instance.para.pfnAccept)
        instance.para.pfnAccept(nullptr, &address, sender, instance.para.pstLocal);
    if (!FindInstance(&instance))
        return; // the callback has ended it
    if (instance.offer.peer)
        SendFrame(instance.para.uiOwnCid, sender, Frame::Refuse, frame.from, 0);
    instance.offer = {};
}

void PeerHasTaken(Connection &connection, uint32_t messages)
{
    // Never below 0, even if more is reported than was counted. Sending resumes only at half the
    // window: with a window of 8 that is full, a report of 3 leaves 5 and the connection blocked,
    // and one more leaves 4 and releases it.
    connection.outstanding -= std::min(connection.outstanding, messages);
    if (!connection.blocked || connection.outstanding > connection.window / 2)
        return;
    connection.blocked = false;
    Notify(connection, PLT_CO_CAN_SEND);
}

// The accepting side waits for it, so it is tried again with each message that comes.
void Confirm(Connection &connection)
{
    // Only a shortage of memory is worth another attempt; any other failure ends the attempts.
    connection.unconfirmed = SendFrame(connection.instance->para.uiOwnCid, connection.peer, Frame::Confirm,
                                       connection.peerNumber, connection.number) == PLT_ERR_MEMORY;
}

// Frees a place in the sender's window.
void NoteTaken(Connection &connection, const MsgHead &head)
{
    if (connection.state != State::Connected || ++connection.unreported < ReportEvery(head.window))
        return;
    // The count is cleared only when the report has gone out. After a failure it keeps growing,
    // and the next message taken tries again with the larger number, so no place in the window is
    // lost.
    if (!SendFrame(connection.instance->para.uiOwnCid, connection.peer, Frame::Taken, connection.peerNumber,
                   connection.number, connection.unreported))
        connection.unreported = 0;
}

// Frames carry the receiver's connection number in "to" and the sender's in "from". If connection
// 5 asks and 9 accepts, Connect has from 5, Accept has to 5 and from 9, and Confirm has to 9 and
// from 5. Connect has no target yet, so it is handled before the search.
void HandleFrame(Instance &instance, uint32_t sender, const ControlFrame &frame)
{
    auto type = static_cast<Frame>(frame.head.ucMsgType);
    if (type == Frame::Connect)
        return Offer(instance, sender, frame);
    Connection *found = Find(instance, [&](Connection &c) { return c.number == frame.to; });
    if (!found) {
        // Freed while the other side accepted it, which would wait for the confirmation for ever. It
        // may have accepted a later request meanwhile, and that one stays.
        if (type == Frame::Accept)
            SendFrame(instance.para.uiOwnCid, sender, Frame::Close, frame.from, frame.to, PLT_CO_PEER_CLOSED);
        return;
    }
    Connection &connection = *found;
    switch (type) {
    case Frame::Accept:
        if (connection.state == State::Closed || connection.state == State::Connected)
            break;
        // Begin stores the other end's number, which Confirm needs as its target. The event comes
        // last, since the component may send or free the connection in it.
        Begin(connection, sender, frame.from);
        Confirm(connection);
        BecomeConnected(connection);
        break;
    case Frame::Confirm:
        if (connection.state == State::Accepted)
            BecomeConnected(connection);
        break;
    case Frame::Refuse:
        // Not when the other side's own request has been accepted meanwhile.
        if (connection.state == State::Asked)
            BecomeClosed(connection, PLT_CO_PEER_DOWN);
        break;
    case Frame::Close:
        // A frame from number 0 comes from ConnectionPeerGone and closes whatever the peer's
        // number is. Otherwise the number has to match, so that a late Close for an earlier
        // connection leaves the present one alone.
        if (frame.from == 0 || frame.from == connection.peerNumber)
            BecomeClosed(connection, frame.value);
        break;
    case Frame::Taken:
        if (connection.state == State::Connected && frame.from == connection.peerNumber)
            PeerHasTaken(connection, frame.value);
        break;
    default:
        break;
    }
}

uint32_t HandleData(Instance &instance, DMS_MSG *msg)
{
    // Zeroed because IsSame looks at all bytes, and because a length of 0 tells that the callback
    // has found no address.
    CFG_COCKET_ADDR address{};
    if (instance.para.pfnGetAddr)
        instance.para.pfnGetAddr(msg, &address, instance.para.pstLocal);
    Connection *connection = Find(instance, [&](Connection &c) { return IsSame(c.peerAddress, address); });
    if (address.uiLen == 0 || !connection) { // it goes on as a plain message
        // Such a message never passes through CO_MsgRecv, so it counts as taken here. Without
        // that, the sender's window would fill up and stay full.
        const MsgHead &head = *HeadOf(msg);
        if (Connection *its =
                Find(instance, [&](Connection &c) { return c.peer == head.sender && c.peerNumber == head.connection; }))
            NoteTaken(*its, head);
        return PLT_CO_NOT_MINE;
    }
    KeepMsg(msg);
    connection->received.push_back(msg);
    Notify(*connection, PLT_CO_DATA);
    return PLT_OK;
}

// Ends the connection from this side, without an event for the own component. While the request is
// unanswered there is no peer number to address; once the connection is freed, HandleFrame answers
// a late Accept with a Close instead.
void Close(Connection &connection)
{
    if (connection.state != State::Closed && connection.peerNumber)
        SendFrame(connection.instance->para.uiOwnCid, connection.peer, Frame::Close, connection.peerNumber,
                  connection.number, PLT_CO_PEER_CLOSED);
    connection.state = State::Closed;
    Drop(connection.received);
}

Connection *At(const void *handle)
{
    return static_cast<Connection *>(const_cast<void *>(handle));
}

} // namespace

uint32_t SendFrame(uint32_t sender, uint32_t receiver, Frame frame, uint32_t to, uint32_t from, uint32_t value,
                   const CFG_COCKET_ADDR *address)
{
    MsgHead *head = NewMsg(sizeof(ControlFrame));
    if (!head)
        return PLT_ERR_MEMORY;
    head->sender = sender;
    head->intf = IntfPlatform;
    head->subIntf = SubConnection;
    ControlFrame body{.head = {.usLenBe = htons(sizeof(ControlFrame)), .ucMsgType = static_cast<uint8_t>(frame)},
                      .to = to,
                      .from = from,
                      .value = value};
    if (address)
        body.address = *address;
    memcpy(static_cast<void *>(BodyOf(head)), &body, sizeof body);
    return Deliver(receiver, head);
}

bool ReadFrame(const DMS_MSG *msg, ControlFrame &frame)
{
    // A frame that is too short leaves the caller's copy untouched.
    if (HeadOf(msg)->length < sizeof frame)
        return false;
    memcpy(static_cast<void *>(&frame), msg, sizeof frame);
    return true;
}

uint32_t NewConnectionNumber()
{
    // The first number is 1, which leaves 0 to mean that there is no number.
    static std::atomic<uint32_t> last{0};
    return ++last;
}

// Sends the Close in the name of the component that is gone, with 0 as its connection number. So
// it also reaches a connection that is still asking and knows no peer number.
void ConnectionPeerGone(uint32_t cid)
{
    PartnerPeerGone(cid);
    // Told by a frame of its own, as every event.
    for (auto &instance : instances)
        for (auto &connection : instance->connections)
            if (connection->peer == cid && connection->state != State::Closed)
                SendFrame(cid, instance->para.uiOwnCid, Frame::Close, connection->number, 0, PLT_CO_PEER_DOWN);
}

void DropConnectionsOf(uint32_t cid)
{
    DropPartnerEnds(cid);
    // Backwards, because CO_UnInit erases the entry: what moves up into its place has been looked
    // at already.
    for (size_t i = instances.size(); i-- > 0;)
        if (instances[i]->para.uiOwnCid == cid)
            CO_UnInit(instances[i].get());
}

} // namespace messaging

using namespace messaging;

uint32_t CO_Init(const CO_INIT_PARA *pstPara, void **ppvInst)
{
    if (!pstPara || !ppvInst)
        return PLT_ERR_NULL;
    if (PLT_MustFail(PLT_FAIL_ALLOC))
        return PLT_ERR_MEMORY;
    instances.push_back(std::make_unique<Instance>(Instance{.para = *pstPara}));
    *ppvInst = instances.back().get();
    return PLT_OK;
}

void CO_UnInit(void *pvInst)
{
    Instance *instance = FindInstance(pvInst);
    if (!instance)
        return;
    // The peers have to hear of it while the connections still exist; erasing the instance
    // destroys them.
    for (auto &connection : instance->connections)
        Close(*connection);
    std::erase_if(instances, [&](auto &other) { return other.get() == instance; });
}

uint32_t CO_MsgProc(void *pvInst, DMS_MSG *pstMsg)
{
    Instance *instance = FindInstance(pvInst);
    if (!instance || !pstMsg || RouteOf(pstMsg).local)
        return PLT_CO_NOT_MINE;
    // Any message gives an occasion to repeat a confirmation that failed for lack of memory, also
    // one that turns out not to belong here.
    for (auto &connection : instance->connections)
        if (connection->unconfirmed && connection->state == State::Connected)
            Confirm(*connection);
    const MsgHead &head = *HeadOf(pstMsg);
    if (head.mark == MarkConnectionData)
        return HandleData(*instance, pstMsg);
    if (head.intf != IntfPlatform || head.subIntf != SubConnection)
        return PLT_CO_NOT_MINE;
    ControlFrame frame;
    if (ReadFrame(pstMsg, frame))
        HandleFrame(*instance, head.sender, frame);
    // A frame that is too short is dropped, but still counts as handled.
    return PLT_OK;
}

uint32_t CO_CocketCreate(void *pvInst, const CFG_COCKET_ADDR *pstPeer, uint32_t uiWindow, void **ppvCocket)
{
    Instance *instance = FindInstance(pvInst);
    if (!instance || !pstPeer || !ppvCocket)
        return PLT_ERR_NULL;
    if (PLT_MustFail(PLT_FAIL_ALLOC))
        return PLT_ERR_MEMORY;
    // Starts as Closed and tells nobody; the peer learns of it only by a Connect or an Accept. A
    // window of 0 is taken as 1.
    auto connection = std::make_unique<Connection>(Connection{.instance = instance,
                                                              .number = NewConnectionNumber(),
                                                              .window = std::max(uiWindow, 1u),
                                                              .peerAddress = *pstPeer,
                                                              .ownAddress = {}});
    *ppvCocket = connection.get();
    instance->connections.push_back(std::move(connection));
    return PLT_OK;
}

void CO_CocketFree(void *pvInst, void **ppvCocket)
{
    Instance *instance = FindInstance(pvInst);
    if (!instance || !ppvCocket || !*ppvCocket)
        return;
    Connection *connection = At(*ppvCocket);
    *ppvCocket = nullptr;
    // The handle is compared before anything is read through it, so one that is freed already, or
    // belongs to another instance, is left alone. The caller's pointer is cleared in either case.
    if (!Find(*instance, [&](Connection &c) { return &c == connection; }))
        return;
    Close(*connection);
    std::erase_if(instance->connections, [&](auto &other) { return other.get() == connection; });
}

uint32_t CO_CocketConnect(void *pvInst, void *pvCocket, const CFG_COCKET_ADDR *pstOwn, uint32_t uiPeerCid)
{
    Instance *instance = FindInstance(pvInst);
    if (!instance || !pvCocket || !pstOwn)
        return PLT_ERR_NULL;
    Connection &connection = *At(pvCocket);
    // A repeated call while a request is under way, or when connected, succeeds without sending
    // anything.
    if (connection.state != State::Closed)
        return PLT_OK;
    if (PLT_MustFail(PLT_FAIL_CONNECT))
        return PLT_CO_PEER_DOWN;
    Begin(connection, uiPeerCid, 0);
    connection.ownAddress = *pstOwn;
    // If the request cannot be sent, the connection stays Closed and no event follows; the caller
    // learns of it from the result and the close reason.
    if (SendFrame(instance->para.uiOwnCid, uiPeerCid, Frame::Connect, 0, connection.number, 0, pstOwn) != PLT_OK)
        return connection.closeReason = PLT_CO_PEER_DOWN;
    connection.state = State::Asked;
    return PLT_OK;
}

uint32_t CO_CocketAccept(void *pvInst, void *pvCocket)
{
    Instance *instance = FindInstance(pvInst);
    if (!instance || !pvCocket)
        return PLT_ERR_NULL;
    // Outside pfnAccept, or after the request has been accepted once, there is nothing to accept.
    if (!instance->offer.peer)
        return PLT_ERR_ARGUMENT;
    Connection &connection = *At(pvCocket);
    const auto offer = instance->offer;
    // A request that could not be answered stays open, and is refused when the callback returns.
    if (uint32_t result =
            SendFrame(instance->para.uiOwnCid, offer.peer, Frame::Accept, offer.number, connection.number))
        return result;
    Begin(connection, offer.peer, offer.number);
    // What was received over an earlier connection and not fetched must not mix with the new
    // messages.
    Drop(connection.received);
    connection.state = State::Accepted;
    instance->offer = {};
    return PLT_OK;
}

uint32_t CO_CocketCanSend(const void *pvCocket)
{
    return pvCocket && At(pvCocket)->state == State::Connected && !At(pvCocket)->blocked;
}

// PLT_CO_BUSY leaves the message with the caller, who can send it again after PLT_CO_CAN_SEND.
// When the instance or connection is missing, the message is freed here; otherwise it goes on to
// Deliver.
uint32_t CO_KalvoMsgSend(void *pvInst, void *pvCocket, DMS_MSG *pstMsg, uint32_t *puiOut)
{
    if (!pstMsg)
        return PLT_ERR_NULL;
    if (!FindInstance(pvInst) || !pvCocket) {
        DMS_MsgFree(pstMsg);
        return PLT_ERR_NULL;
    }
    if (!CO_CocketCanSend(pvCocket))
        return PLT_CO_BUSY;
    Connection &connection = *At(pvCocket);
    MsgHead *head = HeadOf(pstMsg);
    // The message states its length in network byte order. A length of 0 or above PLT_MSG_MAX is
    // ignored, and the head keeps the one it has.
    uint32_t own = ntohs(pstMsg->usLenBe);
    if (own && own <= PLT_MSG_MAX)
        SetLength(head, own);
    if (PLT_MustFail(PLT_FAIL_SEND)) {
        DMS_MsgFree(pstMsg);
        return PLT_ERR_NO_RECEIVER;
    }
    head->sender = connection.instance->para.uiOwnCid;
    head->queue = 0;
    head->timer = 0;
    head->mark = MarkConnectionData;
    head->connection = connection.number;
    // The window travels along, because the receiver derives from it how often to report, and its
    // own may differ.
    head->window = connection.window;
    connection.outstanding++;
    // With a window of 4, the fourth unreported message still goes out and blocks the fifth.
    connection.blocked = connection.outstanding >= connection.window;
    if (puiOut)
        *puiOut = connection.outstanding;
    return Deliver(connection.peer, head) == PLT_OK ? PLT_OK : PLT_CO_PEER_DOWN;
}

uint32_t CO_MsgRecv(void *pvInst, void *pvCocket, DMS_MSG **ppstBlock)
{
    if (!FindInstance(pvInst) || !pvCocket || !ppstBlock)
        return PLT_ERR_NULL;
    Connection &connection = *At(pvCocket);
    *ppstBlock = nullptr;
    if (connection.received.empty())
        return PLT_CO_NOTHING;
    *ppstBlock = connection.received.front();
    connection.received.pop_front();
    // Counted when the component fetches the message, not when it arrives, so a slow receiver
    // holds the sender back. After a close, waiting messages can still be fetched, but nothing is
    // reported.
    NoteTaken(connection, *HeadOf(*ppstBlock));
    return PLT_OK;
}

DMS_MSG *CO_KalvoMsgCreateByCoMsg(const DMS_MSG *pstBlock, uint32_t uiOwnCid)
{
    DMS_MSG *msg = CFG_CopyMsg(pstBlock);
    DMS_MsgRecvCidSet(msg, uiOwnCid);
    return msg;
}

uint32_t CO_CocketGetPeerCid(const void *pvCocket)
{
    if (!pvCocket)
        return 0;
    const Connection &connection = *At(pvCocket);
    // Before the first request or acceptance no peer is known, and the address given at creation
    // has to serve.
    return connection.peer ? connection.peer : connection.peerAddress.uiCid;
}

void CO_CocketGetAddr(const void *pvCocket, CFG_COCKET_ADDR *pstPeer, CFG_COCKET_ADDR *pstOwn)
{
    if (!pvCocket)
        return;
    if (pstPeer)
        *pstPeer = At(pvCocket)->peerAddress;
    if (pstOwn)
        *pstOwn = At(pvCocket)->ownAddress;
}

// The reason stays until the next CO_CocketConnect or CO_CocketAccept clears it. Closing from this
// side does not set one.
uint32_t CO_CocketGetCloseReason(const void *pvCocket)
{
    return pvCocket ? At(pvCocket)->closeReason : 0;
}

void CO_CocketSetAckOptimizeFlag(void *pvCocket, uint32_t uiFlag)
{
    if (pvCocket)
        At(pvCocket)->ackOptimize = uiFlag;
}

void COCKET_DBG_RegisteDebugInfo(CFG_LOCAL_DATA *)
{
    listed = true;
}

void COCKET_DBG_UnRegisteDebugInfo(CFG_LOCAL_DATA *)
{
    listed = false;
}

void PLT_DumpConns(FILE *pFile)
{
    // One switch for all instances: nothing is listed until COCKET_DBG_RegisteDebugInfo has been
    // called.
    if (!pFile || !listed)
        return;
    constexpr const char *names[] = {"closed", "asked", "accepted", "connected"};
    for (auto &instance : instances)
        for (auto &connection : instance->connections)
            fprintf(pFile, "0x%08x - 0x%08x: %s, %u of %u sent and not taken, %zu received and waiting\n",
                    instance->para.uiOwnCid, CO_CocketGetPeerCid(connection.get()),
                    names[static_cast<int>(connection->state)], connection->outstanding, connection->window,
                    connection->received.size());
}

uint32_t COCKET_PADS_InsertOneCocketLimitRec(const CO_LIMIT_REC *pstRec, uint32_t uiMaxResend, uint32_t uiCurResend,
                                             CFG_LOCAL_DATA *pstLocal)
{
    if (!pstRec)
        return PLT_ERR_NULL;
    // Sub-interface and component type together choose the record type. PLT_TYPE_ADM occurs twice:
    // with sub-interface 6 it gives 14, with 0 it gives 16. A pair that is not listed ends in
    // PLT_ERR_ARGUMENT, and nothing is inserted.
    constexpr struct {
        uint8_t subIntf;
        uint32_t compType, recordType;
    } types[] = {{6, PLT_TYPE_CFG, 11}, {6, PLT_TYPE_ECM, 12},    {6, PLT_TYPE_DBMS, 13},
                 {6, PLT_TYPE_ADM, 14}, {0, PLT_TYPE_APPCFG, 15}, {0, PLT_TYPE_ADM, 16}};
    for (const auto &type : types)
        if (type.subIntf == pstRec->ucSubIntf && type.compType == PLT_TypeOf(pstRec->uiLocalCid))
            return CMF_InsertPadsInfo(type.recordType, const_cast<CO_LIMIT_REC *>(pstRec), uiMaxResend, uiCurResend,
                                      pstLocal);
    return PLT_ERR_ARGUMENT;
}
