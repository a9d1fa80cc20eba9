/*
 * Carries packets between a board and its consoles over a local socket that keeps the bounds of
 * each packet. A Link owns its descriptor; Listen, Accept and Connect return one that isn't open
 * when they fail, so callers ask IsOpen(). Accept and Connect both check the other side's user
 * before they hand a link out.
 */
#include "board/console/link.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/uio.h>
#include <sys/un.h>
#include <unistd.h>

namespace board
{
namespace
{

// Connects or binds.
bool AtPlace(int descriptor, const std::string &folder, int (*call)(int, const sockaddr *, socklen_t))
{
    sockaddr_un place{.sun_family = AF_UNIX};
    const std::string path = folder + "/console";
    // The path needs room for its final zero, which the zeroed structure provides. With 108 bytes,
    // as on Linux, the folder may have 99 characters.
    if (path.size() >= sizeof place.sun_path)
        return false;
    path.copy(place.sun_path, path.size());
    return call(descriptor, reinterpret_cast<const sockaddr *>(&place), sizeof place) == 0;
}

bool IsOwn(int descriptor)
{
    ucred other{};
    socklen_t length = sizeof other;
    return getsockopt(descriptor, SOL_SOCKET, SO_PEERCRED, &other, &length) == 0 && other.uid == geteuid();
}

int NewSocket()
{
    return socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
}

} // namespace

Link::~Link()
{
    if (IsOpen())
        close(descriptor);
}

Link Link::Listen(const std::string &folder)
{
    Link link(NewSocket());
    // bind refuses a path that exists, even if nobody listens there any more.
    unlink((folder + "/console").c_str());
    // The mode is set before anybody can find it.
    if (fchmod(link.descriptor, 0600) || !AtPlace(link.descriptor, folder, bind) || listen(link.descriptor, 16))
        return {};
    return link;
}

Link Link::Accept() const
{
    Link link(accept4(descriptor, nullptr, nullptr, SOCK_CLOEXEC));
    return link.IsOpen() && IsOwn(link.descriptor) ? std::move(link) : Link();
}

Link Link::Connect(const std::string &folder)
{
    Link link(NewSocket());
    return AtPlace(link.descriptor, folder, connect) && IsOwn(link.descriptor) ? std::move(link) : Link();
}

bool Link::Send(Packet kind, std::string_view text, bool waits) const
{
    do {
        std::string_view piece = text.substr(0, LONGEST);
        text.remove_prefix(piece.size());
        // Kind and text go out in one call and so make one packet; each piece of a long text
        // repeats the kind.
        iovec parts[] = {{&kind, 1}, {const_cast<char *>(piece.data()), piece.size()}};
        const msghdr message{.msg_iov = parts, .msg_iovlen = std::size(parts)};
        // Without MSG_NOSIGNAL, writing to a side that has gone would raise SIGPIPE and by default
        // end the process.
        while (sendmsg(descriptor, &message, MSG_NOSIGNAL | (waits ? 0 : MSG_DONTWAIT)) < 0)
            if (errno != EINTR)
                return false;
    } while (!text.empty());
    return true;
}

bool Link::Receive(Packet &kind, std::string &text) const
{
    text.resize(1 + LONGEST);
    const ssize_t length = recv(descriptor, text.data(), text.size(), 0);
    // Send puts the kind into each packet, so none of its packets is empty, and 0 means that the
    // other side has closed.
    if (length <= 0)
        return false;
    kind = static_cast<Packet>(text[0]);
    text.resize(static_cast<size_t>(length));
    text.erase(0, 1);
    return true;
}

} // namespace board
