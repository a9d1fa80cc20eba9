// A power cut in the middle of anything. This program's own rename, unlink, flush and the like stand
// in front of the C library's, and count as steps.
//
// Before each step there are two cuts. Both take the second half of every file that has grown without a
// flush. After the first one, each folder also has the names that it had when it was flushed last: what
// was made, renamed or deleted since then is undone. Only the flush of a new file takes its name along, as
// PLT_WriteNewFile expects it.
#pragma once
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

class PowerCut
{
public:
    // That cut from now comes on whichever thread: the board's disk is copied as it leaves it. The board itself
    // goes on; whatever it does is in vain.
    PowerCut(std::string folder, unsigned number, std::function<void()> atCut);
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

// The disks that the first cut before each step of the work would leave, and last the one at its end; in
// copies beside the folder, for PutDiskBack. Without atCut only those that differ for a start from the one before.
std::vector<std::string> DisksOfEveryCut(const std::string &folder, const std::function<void()> &work,
                                         const std::function<void()> &atCut = nullptr);

// The files of a disk, without logs and what was on its way: a start from an equal one is the same.
std::map<std::string, std::string> FilesOfAStart(const std::string &disk, bool withCheckpoints);

// As DisksOfEveryCut, but one of those from which the start is the same, whatever the checkpoints are.
std::vector<std::string> DisksOfDifferentStarts(const std::string &folder, const std::function<void()> &work);

// While it lives, all threads but the first take their time to rename a file, as on a slow disk.
struct SlowWorkers {
    SlowWorkers();
    ~SlowWorkers();
};
