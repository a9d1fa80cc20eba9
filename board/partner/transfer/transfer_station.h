// A management station that moves a file itself, through the folder that the board offers it. Nobody
// tells the board of that: it sees what happens to the file.
#pragma once
#include <stop_token>
#include <string>

namespace board
{

class StationWatch
{
public:
    // Watches from here on. A file is taken when it was read and closed, or moved away; it is put when it
    // was written and closed, or moved there.
    StationWatch(const std::string &realPath, bool isTaken);
    ~StationWatch();
    StationWatch(const StationWatch &) = delete;
    StationWatch &operator=(const StationWatch &) = delete;

    // On any thread. False: stopped, or the folder cannot be watched or has gone.
    bool Wait(const std::stop_token &stop) const;

private:
    std::string name;
    int events = -1;
    bool isOver = false; // the station was quicker than the watch
};

} // namespace board
