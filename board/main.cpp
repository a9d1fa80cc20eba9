// One board of the system, with somebody at its command line.
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "board/console/console.h"
#include "board/host/host.h"
#include "platform/system/place.h"

namespace
{

constexpr char USAGE[] = R"(usage: board [--root FOLDER] [--virtual] [--like FOLDER] [--board 1|2] [--standby]
  --root     the folder that keeps the board; it is made with a sample data model when it is new
  --virtual  a new board gets the sample product with virtual systems
  --like     the folder of the system's other board, when this one is new
  --board    its number. Two boards find each other in the folder that PLT_BUS names
  --standby  the other board is the active one

Commands come from the standard input; "help" lists them.
)";

struct Options {
    std::string root, like;
    std::vector<std::string> models;
    PLT_CFG configuration{.uiBoard = 1};
    bool good = true;
};

// Its paths must be short, so it does not lie in the home folder.
std::string UsualFolder(uint32_t board)
{
    return "/var/tmp/board" + std::to_string(board) + "-" + std::to_string(getuid());
}

// Otherwise the folder is this process' own until it ends.
bool IsTaken(const std::string &folder)
{
    const int descriptor = open((folder + "/board.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    return flock(descriptor, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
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
        bool hasValue = i + 1 < argc;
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
        else
            options.good = false;
    }
    if (options.configuration.uiBoard != 1 && options.configuration.uiBoard != 2)
        options.good = false;
    return options;
}

} // namespace

int main(int argc, char **argv)
{
    Options options = Read(argc, argv);
    if (!options.good) {
        fputs(USAGE, stderr);
        return 2;
    }
    if (options.root.empty())
        options.root = UsualFolder(options.configuration.uiBoard);
    // Everybody may write in /tmp and the like, where names are easy to guess, and a daemon's mask forbids nothing.
    umask(S_IWGRP | S_IWOTH);
    std::error_code ignored;
    std::filesystem::create_directories(std::filesystem::path(options.root).parent_path(), ignored);
    if (!PLT_MakePrivateFolder(options.root.c_str())) {
        fprintf(stderr, "%s is a link, somebody else's, or open to others\n", options.root.c_str());
        return 1;
    }
    if (IsTaken(options.root)) {
        fprintf(stderr, "a board runs in %s already\n", options.root.c_str());
        return 1;
    }
    if (uint32_t result = options.like.empty() ? board::MakeBoard(options.root, options.models)
                                               : board::MakeOtherBoard(options.root, options.like)) {
        fprintf(stderr, "the board cannot be made in %s: 0x%08x\n", options.root.c_str(), result);
        return 1;
    }
    board::Host host(options.root, options.configuration);
    if (host.Obstacle()) {
        fprintf(stderr, "%s\n", host.Obstacle());
        return 1;
    }
    if (host.Result()) {
        fprintf(stderr, "the board does not start: 0x%08x; why, its log says in %s\n", host.Result(),
                board::LogFolder().c_str());
        return 1;
    }
    bool someoneThere = isatty(STDIN_FILENO);
    if (someoneThere)
        printf("The board is in %s and starts.\n", options.root.c_str());
    board::Console console(
        host.Line(), [&] { return host.IsReady(); }, STDIN_FILENO, someoneThere, true);
    PLT_Run();
    return console.HasFailed() && !someoneThere;
}
