#include "platform/messaging/bus.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <cstring>
#include <deque>
#include <dirent.h>
#include <fcntl.h>
#include <map>
#include <poll.h>
#include <set>
#include <string>
#include <sys/epoll.h>
#include <sys/inotify.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include "platform/messaging/bus_control.h"
#include "platform/messaging/connection_frame.h"
#include "platform/messaging/ha_agent.h"
#include "platform/result.h"
#include "platform/system/place.h"
#include "platform/system/system.h"

namespace messaging
{

// Another process, as far as we send to it.
struct Node {
    std::string socket; // its name in the folder
    uint32_t number, board;
    int fd;
    std::deque<MsgHead *> outbound;
    bool full = false; // its socket takes no more at the moment
    uint64_t sent = 0, received = 0;
    std::map<std::pair<uint32_t, uint32_t>, uint32_t> taken; // by receiver and queue: not reported yet
    // Who has left here since it was last told. What it sends them is not for their successors; what it sends
    // to the shared name goes on to the new owner.
    std::multiset<uint32_t> notMissed;
};

struct Remote {
    uint32_t id;
    Node *node;
    Backlog backlog;
};

namespace
{

// A connection that another process sends on.
struct InLink {
    int fd;
    uint32_t node = 0; // who it is, after its first frame
};

struct Change {
    uint32_t id;
    bool up, forGood;
};

struct {
    std::string folder, own; // the folder, and the name of this process' socket in it
    int listenFd = -1, folderFd = -1;
    std::vector<std::unique_ptr<Node>> nodes;
    std::map<uint32_t, Remote> remotes;
    std::vector<InLink> links;
    std::vector<Change> changes; // to be told when the lock is free
    uint32_t lastNode = 0, openings = 0;
} bus; // guarded by the lock, but for what only the loop's thread uses: links and descriptors

std::string PathOf(const std::string &name)
{
    return bus.folder + "/" + name;
}

std::string NameOf(uint32_t id)
{
    char name[9];
    snprintf(name, sizeof name, "%08x", id);
    return name;
}

// 0: the name is not that of an identifier.
uint32_t IdOf(const char *name)
{
    char *end = nullptr;
    unsigned long id = strtoul(name, &end, 16);
    return end == name + 8 && *end == '\0' && NameOf(static_cast<uint32_t>(id)) == name ? static_cast<uint32_t>(id) : 0;
}

// Both boards have these partners of their own, with the same identifiers. An identifier that names
// a board reaches that board's.
bool BelongsToBoard(uint32_t id)
{
    uint32_t type = PLT_TypeOf(id);
    return id == PLT_MakeCid(type, 0, id) && (type == PLT_TYPE_ECM || type == PLT_TYPE_ADM || type == PLT_TYPE_DBMS);
}

bool Address(const std::string &name, sockaddr_un &address)
{
    std::string path = PathOf(name);
    address = {.sun_family = AF_UNIX, .sun_path = {}};
    if (path.size() >= sizeof address.sun_path)
        return false;
    memcpy(address.sun_path, path.c_str(), path.size() + 1);
    return true;
}

std::string TargetOf(uint32_t id)
{
    char target[108];
    ssize_t length = readlink(PathOf(NameOf(id)).c_str(), target, sizeof target);
    return length > 0 && length < static_cast<ssize_t>(sizeof target) ? std::string(target, static_cast<size_t>(length))
                                                                      : "";
}

Node *FindNode(uint32_t number)
{
    for (auto &node : bus.nodes)
        if (node->number == number)
            return node.get();
    return nullptr;
}

MsgHead *ControlMessage(const ControlBody &body)
{
    MsgHead *head = NewMsg(sizeof body);
    if (!head)
        return nullptr;
    head->intf = IntfPlatform;
    head->subIntf = SubControl;
    memcpy(static_cast<void *>(BodyOf(head)), &body, sizeof body);
    return head;
}

void Enqueue(Node &node, const ControlBody &body)
{
    if (MsgHead *head = ControlMessage(body))
        node.outbound.push_back(head);
}

// The node behind a socket; connects to it when this has not happened yet. Null: its process has
// ended. Names that point there stay, since a new owner may be replacing them right now.
Node *Reach(const std::string &socketName)
{
    for (auto &node : bus.nodes)
        if (node->socket == socketName)
            return node.get();
    sockaddr_un address;
    unsigned board = 0, pid = 0, opening = 0;
    if (socketName == bus.own || sscanf(socketName.c_str(), "node-%u-%u-%u.sock", &board, &pid, &opening) != 3 ||
        !Address(socketName, address))
        return nullptr;
    int fd = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    if (fd < 0)
        return nullptr;
    int room = 4 << 20;
    setsockopt(fd, SOL_SOCKET, SO_SNDBUF, &room, sizeof room);
    if (connect(fd, reinterpret_cast<sockaddr *>(&address), sizeof address) != 0) {
        if (errno == ECONNREFUSED)
            unlink(address.sun_path);
        close(fd);
        return nullptr;
    }
    bus.nodes.push_back(std::make_unique<Node>(Node{.socket = socketName,
                                                    .number = ++bus.lastNode,
                                                    .board = board,
                                                    .fd = fd,
                                                    .outbound = {},
                                                    .taken = {},
                                                    .notMissed = {}}));
    Node &node = *bus.nodes.back();
    ControlBody hello = NewControl(Control::Hello);
    bus.own.copy(hello.text, sizeof hello.text - 1);
    Enqueue(node, hello);
    Watch(fd, EPOLLIN, Source::Out);
    Wake();
    return &node;
}

bool IsFor(const Node &node, uint32_t id)
{
    return !(BelongsToBoard(id) && node.board && process.cfg.uiBoard);
}

// Somebody has made, or taken over, the name of an identifier.
Remote *Learn(uint32_t id)
{
    std::string target = TargetOf(id);
    Node *node = target.empty() ? nullptr : Reach(target);
    if (!node || !IsFor(*node, id))
        return nullptr;
    auto [place, isNew] = bus.remotes.try_emplace(id, Remote{id, node, {}});
    if (isNew)
        bus.changes.push_back({id, true, false});
    if (place->second.node != node) {
        ReleaseEverybody(place->second.backlog);
        place->second = {id, node, {}};
    }
    return &place->second;
}

void Forget(uint32_t id, bool forGood)
{
    auto found = bus.remotes.find(id);
    if (found == bus.remotes.end())
        return;
    ReleaseEverybody(found->second.backlog);
    bus.remotes.erase(found);
    bus.changes.push_back({id, false, forGood});
}

// A process has ended: everybody in it is down.
void ForgetNode(Node &node)
{
    std::vector<uint32_t> ids;
    for (auto &[id, remote] : bus.remotes)
        if (remote.node == &node)
            ids.push_back(id);
    for (uint32_t id : ids)
        Forget(id, false);
    unlink(PathOf(node.socket).c_str());
    for (MsgHead *head : node.outbound)
        DMS_MsgFree(BodyOf(head));
    close(node.fd);
    uint32_t board = node.board;
    std::erase_if(bus.nodes, [&](auto &other) { return other.get() == &node; });
    if (board)
        bus.changes.push_back({PLT_MakeCid(PLT_TYPE_HA_AGENT, board, 1), false, false});
}

bool HasHungUp(const Node &node)
{
    pollfd state{.fd = node.fd, .events = POLLRDHUP, .revents = 0};
    return poll(&state, 1, 0) > 0;
}

// Before a new owner of a name is believed, the old one must have been missed: a partner that was
// started again has come up and gone down, whatever was seen first.
void ForgetTheDead()
{
    for (size_t i = bus.nodes.size(); i-- > 0;)
        if (HasHungUp(*bus.nodes[i]))
            ForgetNode(*bus.nodes[i]);
}

void ReadFolder()
{
    alignas(inotify_event) char buffer[4096];
    for (ssize_t length; (length = read(bus.folderFd, buffer, sizeof buffer)) > 0;) {
        ForgetTheDead();
        for (ssize_t place = 0; place < length;) {
            auto *event = reinterpret_cast<inotify_event *>(buffer + place);
            place += static_cast<ssize_t>(sizeof *event + event->len);
            if (uint32_t id = event->len ? IdOf(event->name) : 0)
                Learn(id);
        }
    }
}

void ReportWhatWasTaken(Node &node)
{
    for (auto &[key, num] : node.taken) {
        ControlBody body = NewControl(Control::Taken);
        body.id = key.first;
        body.queue = key.second;
        body.value = num;
        Enqueue(node, body);
    }
    node.taken.clear();
}

// Sends what waits, in order, until the socket takes no more.
void Flush(Node &node)
{
    ReportWhatWasTaken(node);
    while (!node.outbound.empty()) {
        MsgHead *head = node.outbound.front();
        if (send(node.fd, head, sizeof *head + head->length, MSG_NOSIGNAL | MSG_DONTWAIT) < 0) {
            if (errno == EINTR)
                continue;
            if ((errno == EAGAIN || errno == ENOBUFS) && !node.full) {
                node.full = true;
                Rewatch(node.fd, EPOLLIN | EPOLLOUT, Source::Out);
            }
            return; // after any other error the hang-up follows
        }
        node.outbound.pop_front();
        DMS_MsgFree(BodyOf(head));
    }
    if (node.full) {
        node.full = false;
        Rewatch(node.fd, EPOLLIN, Source::Out);
    }
}

// Tells those who watch partners, and the board's agent, without the lock.
void TellChanges()
{
    std::vector<Change> changes;
    {
        std::lock_guard guard(lock);
        changes.swap(bus.changes);
        // Who lives in this process, too, is known here by that one.
        std::erase_if(changes, [](const Change &change) { return FindEndpoint(change.id) != nullptr; });
    }
    for (const Change &change : changes) {
        if (!change.up)
            ConnectionPeerGone(change.id);
        PartnerChanged(change.id, change.up, change.forGood);
    }
}

// A message from outside. Its head was written by another process: only what is checked or set
// here is relied on.
void Receive(InLink &link, MsgHead *head)
{
    if (head->intf == IntfPlatform && head->subIntf == SubControl) {
        ControlBody body{};
        memcpy(static_cast<void *>(&body), BodyOf(head), std::min<size_t>(head->length, sizeof body));
        body.text[sizeof body.text - 1] = '\0';
        DMS_MsgFree(BodyOf(head));
        if (static_cast<Control>(body.head.ucMsgType) == Control::Hello) {
            std::unique_lock guard(lock);
            ForgetTheDead();
            Node *node = Reach(body.text);
            link.node = node ? node->number : 0;
            if (node && node->board)
                bus.changes.push_back({PLT_MakeCid(PLT_TYPE_HA_AGENT, node->board, 1), true, false});
            // What comes next is the state of a board. The end of its last process must not undo that.
            guard.unlock();
            TellChanges();
        } else {
            HandleControl(link.node, body);
        }
        return;
    }
    std::unique_lock guard(lock);
    if (Node *node = FindNode(link.node)) {
        node->received++;
        if (node->notMissed.contains(head->receiver)) {
            guard.unlock();
            return DMS_MsgFree(BodyOf(head));
        }
    }
    head->origin = link.node;
    head->addressed = head->receiver;
    if (Endpoint *to = FindEndpoint(head->receiver)) {
        head->receiver = to->cid;
        Append(*to, head);
        return;
    }
    // The shared name has moved on while the message was under way.
    ReportTaken(*head);
    head->origin = 0;
    guard.unlock();
    Deliver(head->receiver, head);
}

// False when the other side has gone.
bool ReadLink(InLink &link)
{
    constexpr int atOnce = 64;
    for (int i = 0; i < atOnce; i++) {
        MsgHead *head = NewMsg(0);
        if (!head)
            return true; // no memory: the frame waits
        ssize_t length = recv(link.fd, head, sizeof *head + PLT_MSG_MAX, MSG_DONTWAIT | MSG_TRUNC);
        bool isFrame = length >= static_cast<ssize_t>(sizeof *head + sizeof(DMS_MSG)) &&
                       length <= static_cast<ssize_t>(sizeof *head + PLT_MSG_MAX);
        MsgHead came = *head;
        *head = MsgHead{.sender = came.sender,
                        .receiver = came.receiver,
                        .length = static_cast<uint16_t>(isFrame ? length - static_cast<ssize_t>(sizeof *head) : 0),
                        .used = PLT_MSG_MAX,
                        .queue = came.queue,
                        .connection = came.connection,
                        .window = came.window,
                        .references = 1,
                        .intf = came.intf,
                        .subIntf = came.subIntf,
                        .mark = came.mark,
                        .magic = MsgMagic};
        if (isFrame) {
            head->used = head->length;
            Receive(link, head);
            continue;
        }
        if (length <= 0)
            head->used = 0;
        DMS_MsgFree(BodyOf(head));
        if (length < 0)
            return errno == EAGAIN || errno == EINTR;
        if (length == 0)
            return false;
    }
    return true;
}

void AcceptLinks()
{
    for (int fd; (fd = accept4(bus.listenFd, nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC)) >= 0;) {
        bus.links.push_back({fd});
        Watch(fd, EPOLLIN, Source::In);
    }
}

void ReadFrom(int fd)
{
    auto link = std::find_if(bus.links.begin(), bus.links.end(), [&](const InLink &l) { return l.fd == fd; });
    if (link == bus.links.end() || ReadLink(*link))
        return;
    close(fd);
    bus.links.erase(link);
}

void Link(uint32_t id)
{
    std::string name = PathOf(NameOf(id)), fresh = name + "." + std::to_string(getpid());
    unlink(fresh.c_str());
    if (symlink(bus.own.c_str(), fresh.c_str()) != 0 || rename(fresh.c_str(), name.c_str()) != 0)
        perror("publishing a name on the bus");
}

void Unlink(uint32_t id)
{
    if (TargetOf(id) == bus.own)
        unlink(PathOf(NameOf(id)).c_str());
}

// Sends what is left before the process ends, as long as somebody takes it.
void FlushAll(uint32_t patienceMs)
{
    std::lock_guard guard(lock);
    for (auto &node : bus.nodes) {
        Flush(*node);
        for (uint32_t waited = 0; !node->outbound.empty() && waited < patienceMs && !HasHungUp(*node); waited += 10) {
            pollfd state{.fd = node->fd, .events = POLLOUT, .revents = 0};
            poll(&state, 1, 10);
            Flush(*node);
        }
    }
}

} // namespace

ControlBody NewControl(Control control)
{
    ControlBody body{};
    body.head.usLenBe = htons(sizeof body);
    body.head.ucMsgType = static_cast<uint8_t>(control);
    return body;
}

bool HasBus()
{
    return bus.listenFd >= 0;
}

int OpenBus()
{
    const char *folder = getenv("PLT_BUS");
    if (!folder || !*folder)
        return 0;
    // A frame names its own sender: whoever can reach a socket can speak for any component.
    if (!PLT_MakePrivateFolder(folder))
        return -1;
    bus.folder = folder;
    // A new one each time: others remove the old name when they miss its owner, which may be late.
    bus.own = "node-" + std::to_string(process.cfg.uiBoard) + "-" + std::to_string(getpid()) + "-" +
              std::to_string(++bus.openings) + ".sock";
    sockaddr_un address;
    if (!Address(bus.own, address))
        return -1;
    unlink(address.sun_path);
    bus.listenFd = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    bus.folderFd = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    if (bus.listenFd < 0 || bus.folderFd < 0 ||
        bind(bus.listenFd, reinterpret_cast<sockaddr *>(&address), sizeof address) != 0 ||
        chmod(address.sun_path, S_IRUSR | S_IWUSR) != 0 || listen(bus.listenFd, 64) != 0 ||
        inotify_add_watch(bus.folderFd, folder, IN_MOVED_TO) < 0) {
        CloseBus();
        return -1;
    }
    Watch(bus.listenFd, EPOLLIN, Source::Listen);
    Watch(bus.folderFd, EPOLLIN, Source::Folder);
    std::lock_guard guard(lock);
    if (DIR *names = opendir(folder)) {
        while (dirent *entry = readdir(names))
            if (uint32_t id = IdOf(entry->d_name))
                Learn(id);
        closedir(names);
    }
    return 0;
}

void CloseBus()
{
    if (HasBus()) {
        FlushAll(2000);
        unlink(PathOf(bus.own).c_str());
    }
    std::lock_guard guard(lock);
    for (auto &node : bus.nodes) {
        for (MsgHead *head : node->outbound)
            DMS_MsgFree(BodyOf(head));
        close(node->fd);
    }
    for (InLink &link : bus.links)
        close(link.fd);
    for (int *fd : {&bus.listenFd, &bus.folderFd}) {
        if (*fd >= 0)
            close(*fd);
        *fd = -1;
    }
    bus.nodes.clear();
    bus.remotes.clear();
    bus.links.clear();
    bus.changes.clear();
}

void Publish(uint32_t cid)
{
    if (!HasBus())
        return;
    std::lock_guard guard(lock);
    const Endpoint *endpoint = FindEndpoint(cid);
    bool active = process.cfg.uiBoard == 0 || process.cfg.uiRole == 0;
    if (!endpoint || (BelongsToBoard(cid) && !active))
        return;
    Link(cid);
    if (endpoint->pid != cid && active)
        Link(endpoint->pid);
}

void PublishAll()
{
    std::vector<uint32_t> cids;
    {
        std::lock_guard guard(lock);
        for (auto &endpoint : process.endpoints)
            cids.push_back(endpoint->cid);
    }
    for (uint32_t cid : cids)
        Publish(cid);
}

void Withdraw(uint32_t cid, bool forGood)
{
    if (!HasBus())
        return;
    uint32_t pid = cid;
    {
        std::lock_guard guard(lock);
        if (const Endpoint *endpoint = FindEndpoint(cid))
            pid = endpoint->pid;
    }
    for (uint32_t id : {cid, pid}) {
        if (TargetOf(id) != bus.own)
            continue;
        Unlink(id);
        ControlBody body = NewControl(Control::Leaving);
        body.id = id;
        body.flag = forGood;
        std::lock_guard guard(lock);
        for (auto &node : bus.nodes) {
            Enqueue(*node, body);
            if (id == cid)
                node->notMissed.insert(id);
        }
    }
}

void Tell(const ControlBody &body)
{
    std::lock_guard guard(lock);
    for (auto &node : bus.nodes)
        Enqueue(*node, body);
}

void Answer(uint32_t node, const ControlBody &body)
{
    std::lock_guard guard(lock);
    if (Node *to = FindNode(node))
        Enqueue(*to, body);
}

Traffic TrafficOfBus()
{
    std::lock_guard guard(lock);
    Traffic traffic{.nodes = 0, .newest = bus.lastNode, .sent = 0, .received = 0};
    for (auto &node : bus.nodes) {
        traffic.nodes++;
        traffic.sent += node->sent;
        traffic.received += node->received;
    }
    return traffic;
}

void HasLeft(uint32_t node, uint32_t id, bool forGood)
{
    std::lock_guard guard(lock);
    auto found = bus.remotes.find(id);
    if (found != bus.remotes.end() && found->second.node->number == node)
        Forget(id, forGood);
    if (Node *left = FindNode(node)) {
        ControlBody body = NewControl(Control::Missed);
        body.id = id;
        Enqueue(*left, body);
    }
}

void IsMissed(uint32_t node, uint32_t id)
{
    std::lock_guard guard(lock);
    Node *sender = FindNode(node);
    if (!sender)
        return;
    if (auto found = sender->notMissed.find(id); found != sender->notMissed.end())
        sender->notMissed.erase(found);
}

void HasTaken(uint32_t id, uint32_t queue, uint32_t num)
{
    std::lock_guard guard(lock);
    auto found = bus.remotes.find(id);
    if (found == bus.remotes.end())
        return;
    Backlog &backlog = found->second.backlog;
    // After a change of the owner the old one may still report what is not counted any more.
    num = std::min(num, backlog.waiting[Backlog::Slot(queue)]);
    while (num-- > 0)
        Taken(backlog, queue);
}

void HoldsBack(uint32_t id, uint32_t sender, bool hold)
{
    std::lock_guard guard(lock);
    // The component has a second name: its messages go to either.
    for (auto &[known, remote] : bus.remotes) {
        if (known != id && !(id == PLT_CFG_PID && PLT_TypeOf(known) == PLT_TYPE_CFG))
            continue;
        std::erase(remote.backlog.heldBack, sender);
        if (hold)
            remote.backlog.heldBack.push_back(sender);
        else if (remote.backlog.total <= remote.backlog.limit / 2)
            ReleaseRefused(remote.backlog);
    }
}

Remote *FindRemote(uint32_t id)
{
    if (!HasBus())
        return nullptr;
    auto found = bus.remotes.find(id);
    return found != bus.remotes.end() ? &found->second : Learn(id);
}

Backlog &BacklogOf(Remote &remote)
{
    return remote.backlog;
}

uint32_t NodeOf(const Remote &remote)
{
    return remote.node->number;
}

int32_t PidOf(const Remote &remote)
{
    ucred peer{};
    socklen_t length = sizeof peer;
    getsockopt(remote.node->fd, SOL_SOCKET, SO_PEERCRED, &peer, &length);
    return peer.pid;
}

void Append(Remote &to, MsgHead *head)
{
    head->receiver = to.id;
    to.backlog.Add(head->queue);
    to.node->sent++;
    to.node->outbound.push_back(head);
    Wake();
}

void ReportTaken(const MsgHead &head)
{
    if (Node *node = FindNode(head.origin))
        node->taken[{head.addressed, head.queue}]++;
}

bool HasFramesToSend()
{
    std::lock_guard guard(lock);
    return std::any_of(bus.nodes.begin(), bus.nodes.end(),
                       [](auto &node) { return !node->full && !(node->outbound.empty() && node->taken.empty()); });
}

void LookAtBus()
{
    epoll_event events[64];
    int num = PollLoop(events, std::size(events));
    for (int i = 0; i < num; i++) {
        int fd = static_cast<int>(events[i].data.u64 & UINT32_MAX);
        switch (static_cast<Source>(events[i].data.u64 >> 32)) {
        case Source::Listen:
            AcceptLinks();
            break;
        case Source::In:
            ReadFrom(fd);
            break;
        case Source::Folder: {
            std::lock_guard guard(lock);
            ReadFolder();
            break;
        }
        case Source::Out: {
            std::lock_guard guard(lock);
            ForgetTheDead();
            break;
        }
        case Source::Wake:
            break;
        }
    }
    {
        std::lock_guard guard(lock);
        for (auto &node : bus.nodes)
            if (!node->outbound.empty() || !node->taken.empty())
                Flush(*node);
    }
    TellChanges();
}

} // namespace messaging
