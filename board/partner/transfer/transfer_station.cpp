/*
 * Finds out through inotify when a station has put or taken one file. The constructor watches the
 * file's folder and, for a put, looks whether the file is there already. Wait then reads events
 * until one bears the file's name, a stop comes or the folder goes.
 */
#include "board/partner/transfer/transfer_station.h"

#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <poll.h>
#include <sys/inotify.h>
#include <unistd.h>
#include <utility>

namespace board
{
namespace
{

// A file that somebody still writes gives no lease.
bool IsWhole(const std::string &path)
{
    const int file = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    if (file < 0)
        return false;
    fcntl(file, F_SETSIG, SIGURG); // a writer that comes meanwhile is signalled, and the usual signal kills
    const bool isWhole = fcntl(file, F_SETLEASE, F_RDLCK) == 0;
    close(file);
    return isWhole;
}

} // namespace

StationWatch::StationWatch(const std::string &realPath, bool isTaken)
    : name(std::filesystem::path(realPath).filename()), events(inotify_init1(IN_CLOEXEC))
{
    const uint32_t wanted = isTaken ? IN_CLOSE_NOWRITE | IN_MOVED_FROM : IN_CLOSE_WRITE | IN_MOVED_TO;
    if (events >= 0 && inotify_add_watch(events, std::filesystem::path(realPath).parent_path().c_str(), wanted) < 0)
        close(std::exchange(events, -1));
    // Looked at only after the watch is set, or a file completed in between would be missed.
    isOver = !isTaken && IsWhole(realPath);
}

StationWatch::~StationWatch()
{
    if (events >= 0)
        close(events);
}

bool StationWatch::Wait(const std::stop_token &stop) const
{
    constexpr int LOOK_MS = 100;
    if (isOver)
        return true;
    for (bool isLastLook = false; events >= 0 && !isLastLook;) {
        // After a stop the queue is read once more without waiting, so an event that is already
        // there still counts.
        isLastLook = stop.stop_requested();
        pollfd ready{.fd = events, .events = POLLIN};
        alignas(inotify_event) char buffer[4096];
        const ssize_t length = poll(&ready, 1, isLastLook ? 0 : LOOK_MS) > 0 ? read(events, buffer, sizeof buffer) : 0;
        for (ssize_t at = 0; at < length;) {
            const auto *event = reinterpret_cast<const inotify_event *>(buffer + at);
            // The watch has ended, for instance with its folder, and no more events will come.
            if (event->mask & IN_IGNORED)
                return false;
            if (event->len && name == event->name)
                return true;
            // Records vary in length: with a len of 16, the next starts 32 bytes on.
            at += static_cast<ssize_t>(sizeof *event + event->len);
        }
    }
    return false;
}

} // namespace board
