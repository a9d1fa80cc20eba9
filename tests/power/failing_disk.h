// A disk that fails, or a board that can open no more files. A filter of the kernel's shows this program each call of
// the C library that touches a file, before it is made; those below one folder may fail.
#pragma once
#include <string>

enum class DiskFault {
    BAD_BLOCK,  // what changes a file fails
    FULL,       // what needs room on the disk
    NO_FILES,   // what opens a file
    UNREADABLE, // what reads one
};

// The call that fails, counted from 1, and when the fault lasts all behind it. 0: none.
struct DiskPlan {
    DiskFault fault = DiskFault::BAD_BLOCK;
    bool lasts = false;
    unsigned number = 0;
};

class FailingDisk
{
public:
    // From now until the process ends, also for the threads and programs that it starts. False: this machine does
    // not allow it.
    static bool Watch();

    // Calls are counted from now on.
    FailingDisk(const std::string &folder, const DiskPlan &plan);
    ~FailingDisk();
    FailingDisk(const FailingDisk &) = delete;
    FailingDisk &operator=(const FailingDisk &) = delete;

    // How many calls could have failed by that fault.
    unsigned Count(DiskFault fault) const;
    // The first call that has failed; empty: none has.
    std::string Failed() const;
};
