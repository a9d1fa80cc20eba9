/*
 * Carries one file between memory and a server by libcurl. Exchange is the way in: it makes the
 * URL, sets up a Connection with login and source, hands it the content if it is to be sent, and
 * runs it. Each step may end the exchange with an outcome of its own. An option that libcurl
 * refuses is only remembered, and comes to light in Run before anything is connected. While it
 * runs, libcurl calls back into the Connection for bytes and for each new socket, on the thread
 * that called Exchange.
 */
#include "board/partner/transfer/transfer_client.h"

#include <algorithm>
#include <arpa/inet.h>
#include <chrono>
#include <curl/curl.h>
#include <memory>
#include <net/if.h>
#include <optional>

#include "file/operation/operation_result.h"
#include "file/server/backup_server.h"

namespace board
{
namespace
{

constexpr char PROTOCOLS[] = "ftp,ftps,tftp,sftp,http,https"; // none that reaches a file of this board
constexpr long CONNECT_SECONDS = 30, SILENT_SECONDS = 60;

template <auto Free> struct FreeWith {
    void operator()(auto *owned) const { Free(owned); }
};
using Easy = std::unique_ptr<CURL, FreeWith<curl_easy_cleanup>>;
using Multi = std::unique_ptr<CURLM, FreeWith<curl_multi_cleanup>>;

// ---- Where the file is

std::string Ipv4Text(uint32_t address)
{
    char text[INET_ADDRSTRLEN] = "";
    address = htonl(address);
    return inet_ntop(AF_INET, &address, text, sizeof text);
}

// Empty without an address: all zeros would mean this machine.
std::string HostOf(const CFG_QVCM_TRANSFILE_REC &order)
{
    if (!order.uiIsIpv6)
        return order.uiServIpv4 ? Ipv4Text(order.uiServIpv4) : "";
    if (std::ranges::all_of(order.aucServIpv6, [](uint8_t byte) { return byte == 0; }))
        return "";
    char text[INET6_ADDRSTRLEN] = "";
    // The brackets keep the colons of the address apart from the one before a port. The bytes are
    // in network order already.
    return std::string("[") + inet_ntop(AF_INET6, order.aucServIpv6, text, sizeof text) + "]";
}

// No character of a name but the slash means anything in the URL.
std::string Escaped(std::string_view name)
{
    // Goes byte by byte, so that slashes can be left as they are: "a b/c#1" becomes "a%20b/c%231".
    // If memory runs out the result is empty, which MakeUrl reports as a missing name.
    std::string path;
    for (const char &one : name) {
        const std::unique_ptr<char, FreeWith<curl_free>> part(curl_easy_escape(nullptr, &one, 1));
        if (!part)
            return "";
        path += one == '/' ? "/" : part.get();
    }
    return path;
}

// A name without a slash in front is in the folder where the user's login ends.
TransferOutcome MakeUrl(const CFG_QVCM_TRANSFILE_REC &order, std::string &url)
{
    if (order.uiProtocol == CFG_TRANSFER_URL) {
        url = TextOf(order.acUrl);
        // Without a protocol libcurl would guess one from the host's name.
        return url.find("://") == url.npos ? TransferOutcome{CFG_INFO_TRANSFER_FAILED, "the URL names no protocol"}
                                           : TransferOutcome{};
    }
    std::string server = HostOf(order);
    if (server.empty())
        return {CFG_INFO_NO_SERVER, "no address"};
    if (order.uiServPort)
        server += ":" + std::to_string(order.uiServPort);
    // Only the name on the server belongs in the URL: the destination when sending, the source
    // when fetching.
    const std::string path = Escaped(TextOf(order.uiDirection == CFG_TRANS_SEND ? order.szDstFile : order.szSrcFile));
    if (path.empty() || path.ends_with('/'))
        return {CFG_INFO_NO_FILE, "no file is named"};
    switch (order.uiProtocol) {
    case CFG_TRANSFER_FTP:
        url = "ftp://" + server + "/" + path;
        return {};
    case CFG_TRANSFER_TFTP:
        url = "tftp://" + server + "/" + path;
        return {};
    case CFG_TRANSFER_SFTP:
        url = "sftp://" + server + (path.starts_with('/') ? "" : "/~/") + path;
        return {};
    default:
        return {CFG_INFO_TRANSFER_FAILED, "unknown protocol"};
    }
}

// The status counts only for CURLE_HTTP_RETURNED_ERROR. What has no code of its own here ends as
// CFG_INFO_TRANSFER_FAILED.
uint32_t FailureOf(CURLcode code, long status)
{
    constexpr long UNAUTHORIZED = 401, NOT_FOUND = 404;
    switch (code) {
    case CURLE_LOGIN_DENIED:
    case CURLE_TFTP_NOSUCHUSER:
        return CFG_INFO_LOGIN;
    case CURLE_INTERFACE_FAILED:
        return CFG_INFO_SOURCE_ADDRESS;
    case CURLE_REMOTE_FILE_NOT_FOUND:
    case CURLE_TFTP_NOTFOUND:
        return CFG_INFO_NO_FILE;
    case CURLE_REMOTE_DISK_FULL:
    case CURLE_WRITE_ERROR: // more than a file may have
        return CFG_INFO_DISK_FULL;
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_CONNECT:
        return CFG_INFO_NO_SERVER;
    case CURLE_HTTP_RETURNED_ERROR:
        return status == UNAUTHORIZED ? CFG_INFO_LOGIN
               : status == NOT_FOUND  ? CFG_INFO_NO_FILE
                                      : CFG_INFO_TRANSFER_FAILED;
    default:
        return CFG_INFO_TRANSFER_FAILED;
    }
}

// ---- One connection

class Connection
{
public:
    explicit Connection(const std::string &url)
    {
        Set(CURLOPT_URL, url.c_str());
        Set(CURLOPT_PROTOCOLS_STR, PROTOCOLS);
        Set(CURLOPT_PROXY, ""); // whatever the environment says
        // Transfers run on threads of their own, where libcurl must not use signals for its
        // timeouts.
        Set(CURLOPT_NOSIGNAL, 1L);
        // Otherwise the page that comes with a status of 400 or more would be taken for the file.
        Set(CURLOPT_FAILONERROR, 1L);
        Set(CURLOPT_CONNECTTIMEOUT, CONNECT_SECONDS);
        Set(CURLOPT_SERVER_RESPONSE_TIMEOUT, SILENT_SECONDS);
        Set(CURLOPT_LOW_SPEED_TIME, SILENT_SECONDS);
        Set(CURLOPT_LOW_SPEED_LIMIT, 1L);
        Set(CURLOPT_FTP_FILEMETHOD, long{CURLFTPMETHOD_NOCWD});
        Set(CURLOPT_WRITEFUNCTION, &Connection::Write);
        // libcurl keeps this pointer, so the object must stay in its place until the run is over.
        Set(CURLOPT_WRITEDATA, this);
    }

    TransferOutcome LogIn(const CFG_QVCM_TRANSFILE_REC &order, const std::string &knownHosts)
    {
        Set(CURLOPT_SSH_KNOWNHOSTS, knownHosts.c_str());
        Set(CURLOPT_SSH_AUTH_TYPES, long{CURLSSH_AUTH_PASSWORD | CURLSSH_AUTH_KEYBOARD});
        // The end of a line would begin another command.
        if (strpbrk(order.acUserName, "\r\n") || strpbrk(order.acPasswd, "\r\n"))
            return {CFG_INFO_LOGIN, "user or password has more than one line"};
        if (*order.acUserName) { // else the URL may name one
            Set(CURLOPT_USERNAME, order.acUserName);
            Set(CURLOPT_PASSWORD, order.acPasswd);
        }
        return {};
    }

    // A VPN instance is a network device here, and a source interface belongs to one.
    TransferOutcome ChooseSource(const CFG_QVCM_TRANSFILE_REC &order)
    {
        if (*order.szVpnName && !if_nametoindex(order.szVpnName))
            return {CFG_INFO_NO_SERVER, "no such VPN instance"};
        if (*order.acSourceInf && !if_nametoindex(order.acSourceInf))
            return {CFG_INFO_SOURCE_INTERFACE, "no such interface"};
        // If both are named, the source interface wins. The device is bound in a callback, which
        // leaves CURLOPT_INTERFACE free for the address, so that both can apply.
        device = *order.acSourceInf ? order.acSourceInf : order.szVpnName;
        if (!device.empty()) {
            Set(CURLOPT_SOCKOPTFUNCTION, &Connection::Bind);
            Set(CURLOPT_SOCKOPTDATA, this);
        }
        // "host!" makes libcurl take the text for an address and not for the name of an interface.
        if (order.uiSrcIpv4)
            Set(CURLOPT_INTERFACE, ("host!" + Ipv4Text(order.uiSrcIpv4)).c_str());
        return {};
    }

    void Send(std::string_view content)
    {
        // Only a view: the caller's content must stay unchanged until Run has returned.
        unsent = content;
        Set(CURLOPT_UPLOAD, 1L);
        Set(CURLOPT_INFILESIZE_LARGE, static_cast<curl_off_t>(content.size()));
        Set(CURLOPT_READFUNCTION, &Connection::Read);
        Set(CURLOPT_READDATA, this);
    }

    TransferOutcome Run(const std::stop_token &stop)
    {
        constexpr long MOVED = 300;
        CURLcode code = refused ? refused : Perform(stop);
        long status = 0;
        curl_easy_getinfo(easy.get(), CURLINFO_RESPONSE_CODE, &status);
        // CURLOPT_FAILONERROR begins at 400, and redirections are not followed. A 302 would pass
        // as success, and becomes CFG_INFO_TRANSFER_FAILED here.
        if (code == CURLE_OK && status >= MOVED) // a page that says where the file is, is not the file
            code = CURLE_HTTP_RETURNED_ERROR;
        return {code == CURLE_OK ? 0 : FailureOf(code, status),
                code == CURLE_UPLOAD_FAILED ? "the server refuses it; is there the folder, and may the user write there"
                                            : curl_easy_strerror(code)};
    }

    std::string received;

private:
    // An option that is not taken may be the one that checks the server: nothing runs without it.
    template <class T> void Set(CURLoption option, T value)
    {
        // The first refusal is kept and the options after it are skipped, so Run reports the
        // cause.
        if (!refused)
            refused = curl_easy_setopt(easy.get(), option, value);
    }

    CURLcode Perform(const std::stop_token &stop)
    {
        constexpr int LOOK_MS = 1000;
        // What has been sent whole may arrive: a moment later it is known.
        constexpr std::chrono::seconds LAST_WORD(3);
        std::optional<std::chrono::steady_clock::time_point> end;
        const auto isOver = [&] {
            const auto now = std::chrono::steady_clock::now();
            // The end is fixed once, when the stop is first seen: at once while bytes are left to
            // send, 3 seconds later if all have been handed out.
            if (stop.stop_requested() && !end)
                end = isSent ? now + LAST_WORD : now;
            return end && now >= *end;
        };
        const Multi multi(curl_multi_init());
        if (!multi || curl_multi_add_handle(multi.get(), easy.get()))
            return CURLE_OUT_OF_MEMORY;
        // Wakes curl_multi_poll from the stopping thread, so a stop need not wait for the next
        // look. It is declared after multi and so goes first: it cannot wake a handle that is
        // freed.
        const std::stop_callback wake(stop, [&] { curl_multi_wakeup(multi.get()); });
        int running = 0;
        while (!isOver() && !curl_multi_perform(multi.get(), &running) && running)
            curl_multi_poll(multi.get(), nullptr, 0, LOOK_MS, nullptr);
        const CURLMsg *result = curl_multi_info_read(multi.get(), &running);
        // There is no result if the loop was left before the transfer ended, as after a stop. The
        // code is copied now because the message does not outlive the removal of the handle.
        const CURLcode code = result ? result->data.result : CURLE_ABORTED_BY_CALLBACK;
        curl_multi_remove_handle(multi.get(), easy.get());
        return code;
    }

    static size_t Write(char *bytes, size_t, size_t length, void *self)
    {
        std::string &received = static_cast<Connection *>(self)->received;
        // Taking fewer bytes than offered makes libcurl end with CURLE_WRITE_ERROR, which
        // FailureOf turns into CFG_INFO_DISK_FULL.
        if (received.size() + length > MOST_FILE_BYTES)
            return 0;
        received.append(bytes, length);
        return length;
    }
    static size_t Read(char *bytes, size_t, size_t room, void *self)
    {
        Connection &mine = *static_cast<Connection *>(self);
        // 40000 bytes with room for 16384 go out as 16384, 16384 and 7232. A call after that
        // returns 0, which means the end.
        const size_t length = mine.unsent.copy(bytes, room);
        mine.unsent.remove_prefix(length);
        mine.isSent = mine.unsent.empty();
        return length;
    }
    // Runs for each socket before it connects, so the data connections of FTP use the device, too.
    static int Bind(void *self, curl_socket_t socket, curlsocktype)
    {
        const std::string &device = static_cast<Connection *>(self)->device;
        return setsockopt(socket, SOL_SOCKET, SO_BINDTODEVICE, device.c_str(), static_cast<socklen_t>(device.size()))
                   ? CURL_SOCKOPT_ERROR
                   : CURL_SOCKOPT_OK;
    }

    std::string device;
    std::string_view unsent;
    bool isSent = false; // the last byte has been handed out
    Easy easy{curl_easy_init()};
    CURLcode refused = CURLE_OK;
};

} // namespace

TransferOutcome Exchange(const CFG_QVCM_TRANSFILE_REC &order, const std::string &knownHosts, std::string &content,
                         std::stop_token stop)
{
    // Exchange may run on several threads at once, and a static local is initialised only once
    // even then.
    [[maybe_unused]] static const CURLcode once = curl_global_init(CURL_GLOBAL_DEFAULT);
    std::string url;
    if (TransferOutcome outcome = MakeUrl(order, url); outcome.failure)
        return outcome;
    Connection connection(url);
    if (TransferOutcome outcome = connection.LogIn(order, knownHosts); outcome.failure)
        return outcome;
    if (TransferOutcome outcome = connection.ChooseSource(order); outcome.failure)
        return outcome;
    if (order.uiDirection == CFG_TRANS_SEND)
        connection.Send(content);
    const TransferOutcome outcome = connection.Run(stop);
    // After a failure this may be just the beginning of a file; the content counts only if the
    // outcome has no failure.
    if (order.uiDirection != CFG_TRANS_SEND)
        content = std::move(connection.received);
    return outcome;
}

} // namespace board
