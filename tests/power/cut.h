// A power cut in the middle of anything. This program's own rename, unlink, flush and the like stand
// in front of the C library's, and count as steps.
#pragma once
#include <functional>
#include <mutex>
#include <string>
#include <vector>

class PowerCut
{
public:
    // Before that step from now, on whichever thread, the board's disk is copied, and every file that has
    // grown without a flush loses its second half. The board itself goes on; whatever it does is in vain.
    PowerCut(std::string folder, unsigned step, std::function<void()> atCut);
    ~PowerCut();
    PowerCut(const PowerCut &) = delete;
    PowerCut &operator=(const PowerCut &) = delete;

    bool HasCome() const;
    // None comes from now on. True: it has come already.
    bool CallOff();
    // When the board has ended: the disk is what it was at the cut.
    void Leave();

    // No cut comes while this is held.
    static std::recursive_mutex &Lock();

private:
    const std::string folder;
};

// The disks that a power cut before each step of the work would leave, and last the one at its end; in
// copies beside the folder, for PutDiskBack.
std::vector<std::string> DisksOfEveryCut(const std::string &folder, const std::function<void()> &work);

// While it lives, all threads but the first take their time to rename a file, as on a slow disk.
struct SlowWorkers {
    SlowWorkers();
    ~SlowWorkers();
};
