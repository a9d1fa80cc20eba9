// A board of the system, and the consoles through which people reach it.
//
// The program opens a console on the board in a folder. When none runs there it starts one first, as a
// process of its own: it goes on when the console is closed. A script's board ends with the script. With an
// input that is neither a terminal nor a script's the program is the board itself, as services have it, and
// runs until it gets a signal.
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <pwd.h>
#include <sys/auxv.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "board/console/door.h"
#include "board/console/reason.h"
#include "board/console/terminal.h"
#include "board/host/host.h"
#include "platform/system/board.h"
#include "platform/system/place.h"

namespace
{

constexpr char USAGE[] = R"(usage: board [--root FOLDER] [--virtual] [--like FOLDER] [--board 1|2] [--standby]
  --root     the folder that keeps the board; it is made with a sample data model when it is new
  --virtual  a new board gets the sample product with virtual systems
  --like     a new board gets the software of the one in that folder
  --board    its number. Two boards find each other in the folder that PLT_BUS names
  --standby  the other board is the active one

Opens a console on the board in that folder, and starts the board when it does not run yet. Commands come
from the standard input; "help" lists them.
)";

struct Options {
    std::string root, like;
    std::vector<std::string> models;
    PLT_CFG configuration{.uiBoard = 1};
    bool good = true;
};

constexpr size_t LONGEST = 44; // of a board's folder, or some paths below it are too long

// It lies in the home folder, which nobody cleans, unless there is none or its path is too long. Boards have lain in
// /var/tmp before, and stay there. Everybody may write there, so only an own folder is one.
std::string UsualFolder(uint32_t board)
{
    const std::string number = std::to_string(board);
    const std::string shared = "/var/tmp/board" + number + "-" + std::to_string(getuid());
    const passwd *user = getpwuid(getuid()); // "HOME" may still be that of who has called sudo
    const std::string home = user ? user->pw_dir : "", kept = home + "/.board" + number;
    struct stat info {
    };
    const bool isShared = lstat(shared.c_str(), &info) == 0 && info.st_uid == geteuid() && board::IsMade(shared);
    const bool isKept = !home.empty() && kept.size() <= LONGEST &&
                        (board::IsMade(kept) || (!isShared && access(home.c_str(), W_OK) == 0));
    return isKept ? kept : shared;
}

std::string FolderOf(const char *text)
{
    const std::filesystem::path path = std::filesystem::absolute(text);
    return path.has_filename() ? path : path.parent_path(); // without a "/" at its end
}

Options Read(int argc, char **argv)
{
    Options options;
    for (int i = 1; i < argc; ++i) {
        std::string_view word = argv[i];
        bool hasValue = i + 1 < argc && *argv[i + 1];
        if (word == "--root" && hasValue)
            options.root = FolderOf(argv[++i]);
        else if (word == "--like" && hasValue)
            options.like = FolderOf(argv[++i]);
        else if (word == "--board" && hasValue)
            options.configuration.uiBoard = static_cast<uint32_t>(atoi(argv[++i]));
        else if (word == "--virtual")
            options.models = board::VirtualProduct();
        else if (word == "--standby")
            options.configuration.uiRole = 1;
        else if (word == "--manual-clock") // another process moves it: a test
            options.configuration.bManualClock = true;
        else {
            if (word != "--help" && word != "-h")
                fprintf(stderr, "%s is no option, or lacks its value\n", argv[i]);
            options.good = false;
        }
    }
    if (options.configuration.uiBoard != 1 && options.configuration.uiBoard != 2)
        options.good = false;
    return options;
}

// Where it finds the other board; empty: it is alone.
std::string Bus()
{
    const char *bus = getenv("PLT_BUS");
    return bus && *bus ? FolderOf(bus) : "";
}

// The board has the folder to itself: its process holds a lock in it, which others can see. The locked file says where
// it looks for the other board.
constexpr char LOCK[] = "/board.lock", BUS[] = "PLT_BUS=";

bool HasBoard(const std::string &folder)
{
    struct flock lock {
        .l_type = F_WRLCK, .l_whence = SEEK_SET
    };
    const int descriptor = open((folder + LOCK).c_str(), O_RDONLY | O_CLOEXEC);
    const bool isHeld = descriptor >= 0 && fcntl(descriptor, F_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
    close(descriptor);
    return isHeld;
}

// Says why not.
bool Take(const std::string &folder)
{
    struct flock lock {
        .l_type = F_WRLCK, .l_whence = SEEK_SET
    };
    const int descriptor = open((folder + LOCK).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (descriptor >= 0 && fcntl(descriptor, F_SETLK, &lock) == 0) {
        const std::string bus = BUS + Bus() + "\n";
        if (ftruncate(descriptor, 0) == 0 && write(descriptor, bus.data(), bus.size()) < 0)
            perror(LOCK + 1);
        return true;
    }
    if (descriptor >= 0 && (errno == EAGAIN || errno == EACCES))
        fprintf(stderr, "a board runs in %s already\n", folder.c_str());
    else
        fprintf(stderr, "no board can run in %s: %s\n", folder.c_str(), strerror(errno));
    return false;
}

// What it has started from, as it says next, may be long ago. Who goes on to two boards may have started the first one
// alone.
void TellThatItRuns(const std::string &folder)
{
    std::string line;
    std::ifstream lock(folder + LOCK);
    std::getline(lock, line);
    if (Bus().empty() || !line.starts_with(BUS) || line == BUS + Bus())
        printf("The board in %s runs already.\n", folder.c_str());
    else
        printf("The board in %s runs %s PLT_BUS. It finds the other one behind \"shutdown\" and a new start.\n",
               folder.c_str(), line == BUS ? "without" : "with another");
}

// Once it serves, a console's board says nothing more there: who waits for the end of that terminal or pipe would
// wait for the board's.
int RunBoard(const Options &options, bool isForConsole = false)
{
    if (!Take(options.root))
        return 1;
    if (!options.like.empty() && !board::IsMade(options.root) && !board::IsMade(options.like)) {
        fprintf(stderr, "--like: there is no board in %s\n", options.like.c_str());
        return 1;
    }
    if (uint32_t result = options.like.empty() ? board::MakeBoard(options.root, options.models)
                                               : board::MakeOtherBoard(options.root, options.like)) {
        fprintf(stderr, "the board cannot be made in %s: %s\n", options.root.c_str(), board::TextOf(result).c_str());
        return 1;
    }
    if (const char *bus = getenv("PLT_BUS"); bus && *bus && !PLT_MakePrivateFolder(bus)) {
        fprintf(stderr, "PLT_BUS: %s is no folder, a link, somebody else's, or open to others\n", bus);
        return 1;
    }
    PLT_BoardReboot();
    board::Host host(options.root, options.configuration);
    if (!host.Obstacle().empty()) {
        fprintf(stderr, "%s\n", host.Obstacle().c_str());
        return 1;
    }
    if (host.Result()) {
        fprintf(stderr, "the board does not start: 0x%08x; why, its log says in %s\n", host.Result(),
                board::LogFolder().c_str());
        return 1;
    }
    board::Consoles consoles(
        host.Line(), [&] { return host.IsReady(); }, true);
    board::Door door(options.root, consoles);
    if (!door.IsOpen()) {
        fprintf(stderr, "no socket can be made in %s\n", options.root.c_str());
        return 1;
    }
    if (isForConsole)
        dup2(STDOUT_FILENO, STDERR_FILENO);
    PLT_Run();
    return 0;
}

// What the board says while it starts goes where errors go.
pid_t StartBoard(const Options &options, bool isForScript)
{
    fflush(nullptr);
    const pid_t board = fork();
    if (board)
        return board;
    if (isForScript)
        prctl(PR_SET_PDEATHSIG, SIGKILL);
    else
        setsid(); // the end of the terminal is not its own
    const int nothing = open("/dev/null", O_RDWR);
    dup2(nothing, STDIN_FILENO);
    dup2(nothing, STDOUT_FILENO);
    exit(RunBoard(options, !isForScript));
}

int OpenConsole(const Options &options, bool isAtTerminal)
{
    pid_t own = 0;
    int status = 0, result = board::UNSERVED;
    for (;; usleep(10000)) {
        if (board::Link link = board::Link::Connect(options.root); link.IsOpen()) {
            if (!own && isAtTerminal)
                TellThatItRuns(options.root);
            result = board::RunTerminal(std::move(link), isAtTerminal);
        }
        if (result != board::UNSERVED)
            break;
        if (own && waitpid(own, &status, WNOHANG) == own) {
            if (WIFSIGNALED(status))
                fputs("The board has ended.\n", stderr);
            if (!HasBoard(options.root))
                return WIFEXITED(status) ? WEXITSTATUS(status) : 1;
            own = 0; // somebody else was quicker
        }
        if (!own && !HasBoard(options.root)) {
            own = StartBoard(options, !isAtTerminal);
            if (own < 0) { // -1 would mean all processes below
                perror("the board cannot be started");
                return 1;
            }
            if (isAtTerminal)
                printf("The board is in %s and starts%s.\n", options.root.c_str(),
                       options.configuration.uiRole && Bus().empty() ? " without PLT_BUS, so it finds no other one"
                                                                     : "");
        }
    }
    if (!own || isAtTerminal)
        return result;
    kill(own, SIGTERM);
    waitpid(own, &status, 0);
    return result ? result : WIFEXITED(status) ? WEXITSTATUS(status) : 1;
}

// A configuration is a great many small pieces of memory. In large pages a start takes half of the processor's time.
// The C library takes that wish from the environment alone, before a program begins; so this one begins again.
void WishForLargePages(char **argv)
{
    constexpr char WISHES[] = "GLIBC_TUNABLES";
    std::error_code unknown;
    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe", unknown);
    const bool isByLoader = !getauxval(AT_BASE); // which was called with the program's name, and would be begun again
    if (!isByLoader && !getenv(WISHES) && !setenv(WISHES, "glibc.malloc.hugetlb=1", true))
        execv(program.c_str(), argv); // it goes on as it is when that fails
}

} // namespace

int main(int argc, char **argv)
{
    WishForLargePages(argv);
    Options options = Read(argc, argv);
    if (!options.good) {
        fputs(USAGE, stderr);
        return 2;
    }
    if (options.root.empty())
        options.root = UsualFolder(options.configuration.uiBoard);
    if (options.root.size() > LONGEST) {
        fprintf(stderr, "%s has more than %zu characters: choose a shorter folder\n", options.root.c_str(), LONGEST);
        return 1;
    }
    // Everybody may write in /tmp and the like, where names are easy to guess, and a daemon's mask forbids nothing.
    umask(S_IWGRP | S_IWOTH);
    std::error_code ignored;
    std::filesystem::create_directories(std::filesystem::path(options.root).parent_path(), ignored);
    if (mkdir(options.root.c_str(), S_IRWXU) && errno != EEXIST) {
        fprintf(stderr, "no board can run in %s: %s\n", options.root.c_str(), strerror(errno));
        return 1;
    }
    if (!PLT_MakePrivateFolder(options.root.c_str())) {
        fprintf(stderr, "%s is no folder, a link, somebody else's, or open to others\n", options.root.c_str());
        return 1;
    }
    const bool isAtTerminal = isatty(STDIN_FILENO);
    if (isAtTerminal && !options.models.empty() && board::IsMade(options.root))
        printf("The board in %s is there already, and --virtual changes nothing: --root names a new one.\n",
               options.root.c_str());
    struct stat input {
    };
    if (!isAtTerminal && (fstat(STDIN_FILENO, &input) || S_ISCHR(input.st_mode)))
        return RunBoard(options);
    return OpenConsole(options, isAtTerminal);
}
