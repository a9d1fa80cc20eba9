/*
 * Makes chosen system calls of this process fail. A seccomp filter traps the listed calls when
 * they come from the C library's code, and the handler of SIGSYS then either makes the call itself
 * or hands back an error. It decides by a plan and by counters in one global state, which a
 * FailingDisk fills and arms, so only one can be in use at a time. Watch has to succeed before a
 * plan has any effect. On processors other than x86-64 Watch answers false and the rest does
 * nothing.
 */
#include "failing_disk.h"

#ifndef __x86_64__ // the registers have other names elsewhere

bool FailingDisk::Watch()
{
    return false;
}
FailingDisk::FailingDisk(const std::string &, const DiskPlan &) {}
FailingDisk::~FailingDisk() {}
unsigned FailingDisk::Count(DiskFault) const
{
    return 0;
}
std::string FailingDisk::Failed() const
{
    return "";
}

#else

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstddef>
#include <cstring>
#include <fcntl.h>
#include <iterator>
#include <link.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <ucontext.h>
#include <vector>

namespace
{

// Indexed by DiskFault, so the order must be that of the enum: FULL is 1 and gives ENOSPC.
constexpr int FAULTS = 4, ERRORS[FAULTS] = {EIO, ENOSPC, EMFILE, EIO};

enum Kind { OPENS, READS, WRITES, CHANGES };

// Where a call has its file: a descriptor, or a path behind the folder's descriptor or without one.
struct Call {
    // The three below are positions among the arguments of the call, and -1 means that it has
    // none.
    int number;
    Kind kind;
    int file, folder, path;
    bool makes; // a file or folder that takes room
    const char *name;
};
#define BY_FILE(name, kind, at)                                                                                        \
    {                                                                                                                  \
        SYS_##name, kind, at, -1, -1, false, #name                                                                     \
    }
#define BY_PATH(name, kind, folder, path, makes)                                                                       \
    {                                                                                                                  \
        SYS_##name, kind, -1, folder, path, makes, #name                                                               \
    }
// Of two files the one that is changed counts: rename has its new name at 1, copy_file_range its
// target at 2. For OPENS the flags must stand right behind the path, as NeedsRoom and MustFail
// read them there.
constexpr Call CALLS[] = {
    BY_PATH(open, OPENS, -1, 0, false),
    BY_PATH(openat, OPENS, 0, 1, false),
    BY_FILE(read, READS, 0),
    BY_FILE(pread64, READS, 0),
    BY_FILE(readv, READS, 0),
    BY_FILE(getdents64, READS, 0),
    BY_PATH(newfstatat, READS, 0, 1, false),
    BY_PATH(access, READS, -1, 0, false),
    BY_FILE(write, WRITES, 0),
    BY_FILE(pwrite64, WRITES, 0),
    BY_FILE(writev, WRITES, 0),
    BY_FILE(sendfile, WRITES, 0),
    BY_FILE(copy_file_range, WRITES, 2),
    BY_FILE(fallocate, WRITES, 0),
    BY_FILE(fsync, CHANGES, 0),
    BY_FILE(fdatasync, CHANGES, 0),
    BY_FILE(syncfs, CHANGES, 0),
    BY_FILE(ftruncate, CHANGES, 0),
    BY_FILE(fchmod, CHANGES, 0),
    BY_PATH(rename, CHANGES, -1, 1, false),
    BY_PATH(renameat, CHANGES, 2, 3, false),
    BY_PATH(renameat2, CHANGES, 2, 3, false),
    BY_PATH(unlink, CHANGES, -1, 0, false),
    BY_PATH(unlinkat, CHANGES, 0, 1, false),
    BY_PATH(rmdir, CHANGES, -1, 0, false),
    BY_PATH(link, CHANGES, -1, 1, false),
    BY_PATH(linkat, CHANGES, 2, 3, false),
    BY_PATH(truncate, CHANGES, -1, 0, false),
    BY_PATH(mkdir, CHANGES, -1, 0, true),
    BY_PATH(mkdirat, CHANGES, 0, 1, true),
    BY_PATH(symlink, CHANGES, -1, 1, true),
    BY_PATH(chmod, CHANGES, -1, 0, false),
    BY_PATH(fchmodat, CHANGES, 0, 1, false),
};
#undef BY_FILE
#undef BY_PATH

// Fixed arrays, because the signal handler works on them and must not allocate. The counters are
// atomic since several threads may be trapped at once.
struct Watched {
    char folder[256] = ""; // with its "/"
    DiskPlan plan;
    std::atomic<unsigned> counts[FAULTS]{};
    char failed[600] = "";
} watched;
std::atomic<bool> isArmed;

// The C library's own would come here again.
long Make(long number, const long (&with)[6])
{
    long result;
    // The kernel takes arguments four to six in r10, r8 and r9, and overwrites rcx and r11. The
    // result is the kernel's own: an error comes back as a negative number, and errno is not
    // touched.
    register long fourth asm("r10") = with[3];
    register long fifth asm("r8") = with[4];
    register long sixth asm("r9") = with[5];
    asm volatile("syscall"
                 : "=a"(result)
                 : "a"(number), "D"(with[0]), "S"(with[1]), "d"(with[2]), "r"(fourth), "r"(fifth), "r"(sixth)
                 : "rcx", "r11", "memory");
    return result;
}
template <class... Arguments> long MakeWith(long number, Arguments... arguments)
{
    // Arguments that are not given are zero.
    return Make(number, {(long)arguments...});
}

bool PathOf(long file, char (&path)[600])
{
    char link[40];
    snprintf(link, sizeof link, "/proc/self/fd/%ld", file);
    const long length = MakeWith(SYS_readlink, link, path, sizeof path - 1);
    // readlink writes no end of string, so it is set here, in the byte kept free above. A failure
    // gives a negative length and leaves an empty path.
    path[std::max(length, 0L)] = '\0';
    return length > 0;
}

// Relative paths are not the board's.
bool FindPath(const Call &call, const long (&with)[6], char (&path)[600])
{
    if (call.file >= 0)
        return PathOf(with[call.file], path);
    const char *name = reinterpret_cast<const char *>(with[call.path]);
    size_t at = 0;
    if (name[0] != '/') {
        // AT_FDCWD has no entry below /proc/self/fd, so a path relative to the working directory
        // ends here. Behind a real descriptor for /d/home, the name a.cfg becomes /d/home/a.cfg.
        if (call.folder < 0 || !PathOf(with[call.folder], path))
            return false;
        at = strlen(path);
        path[at++] = '/';
    }
    snprintf(path + at, sizeof path - at, "%s", name);
    return true;
}

// The blocks that a file has take new content on a full disk, too.
bool NeedsRoom(const Call &call, const long (&with)[6], const char *path)
{
    struct stat file;
    // Opening takes room only when it creates: O_CREAT is set and nothing has that path yet.
    if (call.kind == OPENS)
        return (with[call.path + 1] & O_CREAT) && MakeWith(SYS_stat, path, &file) != 0;
    // With 8192 bytes, all backed by blocks, writing 4096 at offset 4096 needs no room, but at
    // offset 8192 it does. Fewer blocks than the size needs mean a hole, and then any write
    // counts.
    if (call.number == SYS_pwrite64 && MakeWith(SYS_fstat, with[0], &file) == 0)
        return with[3] + with[2] > file.st_size || file.st_blocks * 512 < file.st_size;
    return call.kind == WRITES || call.makes;
}

bool MustFail(const Call &call, const long (&with)[6])
{
    char path[600];
    // The folder ends in "/", so /d/board.whole/x does not pass for a file below /d/board.
    if (!FindPath(call, with, path) || strncmp(path, watched.folder, strlen(watched.folder)) != 0 ||
        strstr(path, "/var/log/")) // it has no say
        return false;
    const bool writes = call.kind == OPENS && (with[call.path + 1] & (O_WRONLY | O_RDWR | O_CREAT));
    // In the order of DiskFault. One call can count for several: creating a new file for writing
    // counts for the first three, but not for UNREADABLE.
    const bool may[FAULTS] = {call.kind == WRITES || call.kind == CHANGES || writes, NeedsRoom(call, with, path),
                              call.kind == OPENS, call.kind == READS || (call.kind == OPENS && !writes)};
    const DiskPlan &plan = watched.plan;
    bool fails = false;
    for (int fault = 0; fault < FAULTS; ++fault) {
        // All faults are counted, whichever the plan names, so that one run without a failure
        // tells the numbers for each. With number 3 the third call fails, and if the fault lasts,
        // the fourth and later ones too.
        const unsigned number = may[fault] ? ++watched.counts[fault] : 0;
        if (number && plan.number && fault == static_cast<int>(plan.fault))
            fails = number == plan.number || (plan.lasts && number > plan.number);
    }
    if (fails && !watched.failed[0])
        snprintf(watched.failed, sizeof watched.failed, "%s %s", call.name, path + strlen(watched.folder));
    return fails;
}

void OnCall(int, siginfo_t *, void *context)
{
    // The trapped call has not been made. What is put into the saved RAX is what the library sees
    // as its result, and a negative error number there becomes -1 and errno in its wrapper.
    auto &registers = static_cast<ucontext_t *>(context)->uc_mcontext.gregs;
    const long number = registers[REG_RAX];
    const long with[6] = {registers[REG_RDI], registers[REG_RSI], registers[REG_RDX],
                          registers[REG_R10], registers[REG_R8],  registers[REG_R9]};
    const auto call = std::find_if(std::begin(CALLS), std::end(CALLS), [=](auto &one) { return one.number == number; });
    const bool fails = isArmed && call != std::end(CALLS) && MustFail(*call, with);
    registers[REG_RAX] = fails ? -ERRORS[static_cast<int>(watched.plan.fault)] : Make(number, with);
}

struct Range {
    uintptr_t begin, end;
};

int FindLibrary(dl_phdr_info *info, size_t, void *found)
{
    // Takes the executable segment of the library. If none is found the range stays zero, and
    // Watch gives up.
    for (int i = 0; strstr(info->dlpi_name, "/libc.so") && i < info->dlpi_phnum; ++i)
        if (const auto &part = info->dlpi_phdr[i]; part.p_type == PT_LOAD && (part.p_flags & PF_X))
            *static_cast<Range *>(found) = {info->dlpi_addr + part.p_vaddr,
                                            info->dlpi_addr + part.p_vaddr + part.p_memsz};
    return 0;
}

} // namespace

bool FailingDisk::Watch()
{
    static bool isWatched = false;
    Range library{};
    dl_iterate_phdr(FindLibrary, &library);
    // The filter compares addresses in halves of 32 bits and the upper half only for equality, so
    // the code may not cross a 4 GiB boundary. A second call installs nothing more.
    if (isWatched || !library.begin || library.begin >> 32 != library.end >> 32)
        return isWatched;
    struct sigaction action {
    };
    action.sa_sigaction = OnCall;
    // The handler must be there before the filter, as SIGSYS otherwise ends the process.
    // SA_NODEFER keeps the signal open inside the handler, where a trap would end it as well.
    action.sa_flags = SA_SIGINFO | SA_NODEFER;
    sigaction(SIGSYS, &action, nullptr);

    // Only calls from the library's code: the handler makes its own from elsewhere.
    constexpr auto COUNT = static_cast<uint8_t>(std::size(CALLS));
    const auto Load = [](size_t at) { return sock_filter{BPF_LD | BPF_W | BPF_ABS, 0, 0, static_cast<uint32_t>(at)}; };
    const auto Jump = [](uint16_t how, uintptr_t value, int yes, int no) {
        return sock_filter{static_cast<uint16_t>(BPF_JMP | how | BPF_K), static_cast<uint8_t>(yes),
                           static_cast<uint8_t>(no), static_cast<uint32_t>(value)};
    };
    // Jumps count from the next instruction. With N calls, ALLOW is instruction N + 6 and TRAP is
    // N + 7, so the test at 1 skips N + 4 to reach ALLOW. The call at position i skips N - i to
    // reach TRAP. Skips are 8 bits wide, which limits the table.
    std::vector<sock_filter> filter = {
        Load(offsetof(seccomp_data, instruction_pointer) + 4),
        Jump(BPF_JEQ, library.begin >> 32, 0, COUNT + 4),
        Load(offsetof(seccomp_data, instruction_pointer)),
        Jump(BPF_JGE, library.begin, 0, COUNT + 2),
        Jump(BPF_JGE, library.end, COUNT + 1, 0),
        Load(offsetof(seccomp_data, nr)),
    };
    for (const Call &call : CALLS)
        filter.push_back(
            Jump(BPF_JEQ, static_cast<uintptr_t>(call.number), static_cast<int>(std::end(CALLS) - &call), 0));
    filter.push_back({BPF_RET | BPF_K, 0, 0, SECCOMP_RET_ALLOW});
    filter.push_back({BPF_RET | BPF_K, 0, 0, SECCOMP_RET_TRAP});
    const sock_fprog program{static_cast<uint16_t>(filter.size()), filter.data()};
    // Without privileges the kernel takes a filter only after PR_SET_NO_NEW_PRIVS. It holds for
    // this thread and those it starts later, so Watch belongs before any other thread.
    isWatched =
        prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 && prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) == 0;
    return isWatched;
}

FailingDisk::FailingDisk(const std::string &folder, const DiskPlan &plan)
{
    snprintf(watched.folder, sizeof watched.folder, "%s/", folder.c_str());
    watched.plan = plan;
    watched.failed[0] = '\0';
    std::fill(std::begin(watched.counts), std::end(watched.counts), 0);
    // Armed last, when plan and counters are complete.
    isArmed = true;
}

FailingDisk::~FailingDisk()
{
    // Calls are still trapped from here on, but the handler makes each of them and counts none.
    isArmed = false;
}

unsigned FailingDisk::Count(DiskFault fault) const
{
    return watched.counts[static_cast<int>(fault)];
}

std::string FailingDisk::Failed() const
{
    return watched.failed;
}

#endif
