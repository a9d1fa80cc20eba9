/*
 * Simulates power cuts by defining rename, unlink, fsync, fdatasync, syncfs and pwrite in front of
 * the C library's own. Each call first passes through Step, which, when a cut is due, copies the
 * disk as it would be left: unflushed files lose half their content, and unflushed names can be
 * lost too. PowerCut makes one cut at a chosen step, DisksOfEveryCut tries one before each step.
 * All of them share the one watch, which is used under PowerCut::Lock, and an empty folder in it
 * switches the counting off.
 */
#include "cut.h"

#include <atomic>
#include <dlfcn.h>
#include <filesystem>
#include <set>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

#include "tests/fixture/disk.h"

namespace fs = std::filesystem;

namespace
{

struct Watch {
    std::string folder; // empty: no cut is to come
    // Steps that still pass before the cut.
    unsigned stepsLeft = 0;
    // If set, the cut copies the folder of flushed names instead of the real one, so that names
    // made, changed or removed since the last flush are as they were before.
    bool losesNames = false;
    // Called with the lock held. If there is one, each cut leaves a disk, even when nothing has
    // changed for a start.
    std::function<void()> atCut;
    // By inode, so that a rename doesn't lose the entry. A file not in it counts as flushed with 0
    // bytes.
    std::map<ino_t, off_t> flushed;            // so many bytes
    std::vector<std::string> *disks = nullptr; // not null: a cut before every step
    std::map<ino_t, unsigned> written;         // how often, in place
    std::string last;                          // what a start reads, at the last cut
} &watch = *new Watch;                         // the library is used until the very end

// Atomic, because rename reads it before it takes the lock.
std::atomic<bool> areWorkersSlow;

// Hands over regular files only, with their path from the folder on, beginning with a slash. Other
// threads may delete files meanwhile; what has vanished is left out.
void ForEachFile(const std::string &folder, const std::function<void(const std::string &, const struct stat &)> &visit)
{
    std::error_code gone;
    for (fs::recursive_directory_iterator at(folder, gone), end; at != end; at.increment(gone))
        if (struct stat file; lstat(at->path().c_str(), &file) == 0 && S_ISREG(file.st_mode))
            visit(at->path().string().substr(folder.size()), file);
}

// Beside the watched folder, another one has hard links to its files, by the names that were flushed.
std::string FlushedNames(const std::string &folder)
{
    return folder + ".names";
}

// Only folders are made anew. The files stay the same inodes, so their sizes and flushed sizes can
// be looked up through either name.
void LinkAll(const fs::path &from, const fs::path &to)
{
    std::error_code gone;
    fs::copy(from, to, fs::copy_options::recursive | fs::copy_options::create_hard_links, gone);
}

// A folder that was renamed takes along what is below it: here it waits until its new name is flushed.
fs::path MovedFolder(const fs::path &folder)
{
    // Named by inode, which a rename keeps, so what is stored under the old name is found through
    // the new one. For anything but a folder, the path is empty.
    struct stat status;
    return lstat(folder.c_str(), &status) != 0 || !S_ISDIR(status.st_mode)
               ? fs::path()
               : fs::path(watch.folder + ".moved") / std::to_string(status.st_ino);
}

// Has to run before the rename, while the old name still leads to the folder.
void NoteMovedFolder(const std::string &from)
{
    std::error_code gone;
    const fs::path moved = MovedFolder(from);
    if (watch.folder.empty() || moved.empty() || !from.starts_with(watch.folder + "/"))
        return;
    const fs::path flushed = FlushedNames(watch.folder) + from.substr(watch.folder.size());
    // After a second rename without a flush between, the names stored at the first are still the
    // right ones. A folder without flushed names has nothing to take along.
    if (fs::exists(moved) || !fs::exists(flushed))
        return;
    fs::create_directories(moved.parent_path(), gone);
    LinkAll(flushed, moved);
}

// Makes the flushed names of one folder equal to its real ones. Without alsoBelow this stops at
// its own entries, as flushing a folder does: a new folder below appears, but empty.
void NoteNames(const fs::path &folder, const fs::path &flushed, bool alsoBelow)
{
    std::error_code gone; // a worker may be at work
    fs::create_directories(flushed, gone);
    // Files are all linked anew, since a rename may have put another inode behind the same name. A
    // folder stays if it still is one, because what is below it was flushed separately.
    for (const auto &entry : fs::directory_iterator(flushed))
        if (!entry.is_directory() || !fs::is_directory(folder / entry.path().filename(), gone))
            fs::remove_all(entry, gone);
    for (fs::directory_iterator at(folder, gone), end; at != end; at.increment(gone)) {
        const fs::path &from = at->path(), to = flushed / from.filename();
        if (!fs::is_directory(at->symlink_status(gone)))
            fs::create_hard_link(from, to, gone);
        else if (alsoBelow)
            NoteNames(from, to, true);
        else if (const fs::path moved = MovedFolder(from); fs::exists(moved)) {
            // The folder came here by a rename, so it appears with the names that were flushed
            // under its old one, and the store is free for its next move.
            fs::remove_all(to, gone);
            LinkAll(moved, to);
            fs::remove_all(moved, gone);
        } else
            fs::create_directory(to, from, gone);
    }
}

// Also used when watching begins: what is on the disk by then counts as flushed.
void NoteAllFlushed()
{
    NoteNames(watch.folder, FlushedNames(watch.folder), true);
    ForEachFile(watch.folder, [](auto &, const struct stat &file) { watch.flushed[file.st_ino] = file.st_size; });
}

void NoteFlushed(int descriptor)
{
    struct stat file;
    if (watch.folder.empty() || fstat(descriptor, &file) != 0)
        return;
    watch.flushed[file.st_ino] = file.st_size;
    std::error_code gone;
    const std::string path = fs::read_symlink("/proc/self/fd/" + std::to_string(descriptor), gone);
    // The added slash lets the watched folder itself match, but not a neighbour whose name merely
    // begins the same: /t/b matches, /t/b2 doesn't.
    if (!(path + "/").starts_with(watch.folder + "/"))
        return;
    const fs::path flushed = FlushedNames(watch.folder) + path.substr(watch.folder.size());
    if (S_ISDIR(file.st_mode))
        NoteNames(path, flushed, false);
    else if (file.st_nlink == 1) { // it has no flushed name yet
        // The first flush of a new file keeps its name as well. Afterwards the file has two links,
        // so a later rename lasts only once the folder is flushed.
        fs::create_directories(flushed.parent_path(), gone);
        fs::remove(flushed, gone);
        fs::create_hard_link(path, flushed, gone);
    }
}

// Leaves out files whose difference is not to count as a different start; checkpoints count only
// if asked for.
bool IsReadByStart(const std::string &path, bool withCheckpoints)
{
    const auto has = [&](const char *part) { return path.find(part) != path.npos; };
    return !has("/mnt/") && !has("/protect/") && !has("/log/") && !path.ends_with(".label") &&
           !path.ends_with(".cpnew") && (withCheckpoints || !has(".chk"));
}

// Told by the files' states: to copy and read them all takes longer than a start.
bool HasChangedForStart(const std::string &folder)
{
    std::string files;
    ForEachFile(folder, [&](const std::string &path, const struct stat &file) {
        if (!IsReadByStart(path, false))
            return;
        files += path;
        // The count of writes in place tells apart two that fall into the same tick of the file
        // time. Whether all is flushed matters because it decides if the copy loses half of the
        // file.
        for (const int64_t state :
             {int64_t(file.st_ino), int64_t(file.st_size), int64_t(file.st_mtim.tv_sec), int64_t(file.st_mtim.tv_nsec),
              int64_t(watch.written[file.st_ino]), int64_t(watch.flushed[file.st_ino] == file.st_size)})
            files += " " + std::to_string(state);
    });
    return std::exchange(watch.last, files) != files;
}

// Runs before the real call, so the copy shows the disk without that call's effect.
void Step()
{
    // With stepsLeft at 2, two steps pass and the cut comes before the third.
    if (watch.folder.empty() || watch.stepsLeft-- > 0)
        return;
    // Emptied first: the copying below makes file calls of its own, and those must not come back
    // here as steps. For a single cut it stays empty, which is how HasCome knows.
    const std::string folder = std::exchange(watch.folder, "");
    const std::string copy = folder + ".cut" + (watch.disks ? std::to_string(watch.disks->size()) : "");
    const std::string left = watch.losesNames ? FlushedNames(folder) : folder;
    if (watch.atCut)
        watch.atCut();
    if (watch.atCut || HasChangedForStart(left)) {
        CopyDisk(left, copy);
        ForEachFile(left, [&](const std::string &path, const struct stat &file) {
            // A file of 100 bytes of which 60 were flushed keeps 50 in the copy. The real file is
            // left as it is.
            if (std::error_code gone; watch.flushed[file.st_ino] != file.st_size)
                fs::resize_file(copy + path, file.st_size / 2, gone);
        });
        if (watch.disks)
            watch.disks->push_back(copy);
    }
    // Ready for the next step; the countdown above has taken stepsLeft below zero, which wraps
    // around, so it is set again.
    if (watch.disks) {
        watch.folder = folder;
        watch.stepsLeft = 0;
    }
}

// The first argument only lends its type. RTLD_NEXT finds the definition behind the one in here; a
// plain call would end up in this file again.
template <class Function, class... Arguments> auto Library(Function *, const char *name, Arguments... arguments)
{
    std::lock_guard guard(PowerCut::Lock());
    Step();
    return reinterpret_cast<Function *>(dlsym(RTLD_NEXT, name))(arguments...);
}

} // namespace

extern "C" {

int rename(const char *from, const char *to) noexcept
{
    // Slept before the lock is taken, so that the other threads can overtake. The main thread,
    // whose id equals that of the process, isn't slowed.
    if (areWorkersSlow && gettid() != getpid())
        usleep(10000);
    std::lock_guard guard(PowerCut::Lock());
    Step();
    // Between the step and the real call: a cut still sees the old name, and the note needs it.
    NoteMovedFolder(from);
    return reinterpret_cast<decltype(&rename)>(dlsym(RTLD_NEXT, "rename"))(from, to);
}

int unlink(const char *path) noexcept
{
    return Library(unlink, "unlink", path);
}

int fsync(int file)
{
    // Held across both calls, so that no other thread can cut between the flush and the note of
    // it.
    std::lock_guard guard(PowerCut::Lock());
    const int result = Library(fsync, "fsync", file);
    NoteFlushed(file);
    return result;
}

int fdatasync(int file)
{
    // Counts as a full flush, with the same step and the same notes.
    return fsync(file);
}

int syncfs(int file) noexcept
{
    std::lock_guard guard(PowerCut::Lock());
    const int result = Library(syncfs, "syncfs", file);
    NoteAllFlushed();
    return result;
}

ssize_t pwrite(int file, const void *bytes, size_t length, off_t at)
{
    std::lock_guard guard(PowerCut::Lock());
    const ssize_t result = Library(pwrite, "pwrite", file, bytes, length, at);
    // Counted but not noted as flushed; HasChangedForStart needs the count.
    if (struct stat status; !watch.folder.empty() && fstat(file, &status) == 0)
        ++watch.written[status.st_ino];
    return result;
}

} // extern "C"

std::recursive_mutex &PowerCut::Lock()
{
    // Made at its first use and never destroyed, because file calls may come before main and after
    // it. Recursive, because fsync holds it while Library takes it again.
    static auto &mutex = *new std::recursive_mutex;
    return mutex;
}

PowerCut::PowerCut(std::string board, unsigned number, std::function<void()> atCut) : folder(std::move(board))
{
    std::lock_guard guard(Lock());
    // Two numbers belong to each step: 4 lets two steps pass and loses unflushed names, 5 cuts at
    // the same place and keeps them. The member is used because the argument has been moved from.
    watch = {folder, number / 2, number % 2 == 0, std::move(atCut), {}};
    NoteAllFlushed();
}

PowerCut::~PowerCut()
{
    std::lock_guard guard(Lock());
    // First of all, so that nothing counts as a step while the folders are removed.
    watch.folder.clear();
    fs::remove_all(folder + ".cut");
    for (const std::string &names : {FlushedNames(folder), folder + ".moved"})
        fs::remove_all(names);
}

bool PowerCut::HasCome() const
{
    std::lock_guard guard(Lock());
    // Also true after CallOff, which empties the folder in the same way.
    return watch.folder.empty();
}

bool PowerCut::CallOff()
{
    std::lock_guard guard(Lock());
    // True if the cut had already come. Looking and calling off happen under one lock, so no cut
    // can slip in between.
    return std::exchange(watch.folder, "").empty();
}

void PowerCut::Leave()
{
    // The copy exists only once the cut has come.
    PutDiskBack(folder + ".cut", folder);
}

// The copies stay on the disk, and whoever calls this has to remove them.
std::vector<std::string> DisksOfEveryCut(const std::string &folder, const std::function<void()> &work,
                                         const std::function<void()> &atCut)
{
    std::vector<std::string> disks;
    std::unique_lock guard(PowerCut::Lock());
    watch = {folder, 0, true, atCut, {}, &disks, {}, {}};
    NoteAllFlushed();
    // The work's threads need the lock for their steps, so it can't be held meanwhile.
    guard.unlock();
    work();
    guard.lock();
    // One more cut behind the last step, for the disk with all of the work done.
    Step();
    // Also drops the pointer to the local vector, which later steps must not follow.
    watch = {};
    for (const std::string &names : {FlushedNames(folder), folder + ".moved"})
        fs::remove_all(names);
    return disks;
}

std::map<std::string, std::string> FilesOfAStart(const std::string &disk, bool withCheckpoints)
{
    std::map<std::string, std::string> files;
    ForEachFile(disk, [&](const std::string &path, const struct stat &) {
        // The keys are paths within the disk, so that copies in different folders compare as
        // equal.
        if (IsReadByStart(path, withCheckpoints))
            files[path] = FileContent(disk + path);
    });
    return files;
}

std::vector<std::string> DisksOfDifferentStarts(const std::string &folder, const std::function<void()> &work)
{
    std::vector<std::string> different;
    std::set<std::map<std::string, std::string>> known;
    // Step leaves out a disk only if nothing has changed since the last cut; this compares
    // contents with all earlier disks and keeps the first of each kind.
    for (const std::string &disk : DisksOfEveryCut(folder, work))
        if (known.insert(FilesOfAStart(disk, false)).second)
            different.push_back(disk);
        else
            std::filesystem::remove_all(disk);
    return different;
}

SlowWorkers::SlowWorkers()
{
    // A flag, not a count: of two that overlap, the first to end switches the slowness off for
    // both.
    areWorkersSlow = true;
}

SlowWorkers::~SlowWorkers()
{
    areWorkersSlow = false;
}
