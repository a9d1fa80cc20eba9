// Archives come from operators and other devices. Whatever their bytes are, reading them ends
// with a result code and writes nothing outside the folder.
#include <stdlib.h>

#include <filesystem>
#include <fstream>

#include "tests/platform/system/read_archive.h"

namespace
{

struct Board {
    std::string folder;
    Board()
    {
        char szFolder[] = "/dev/shm/qbXXXXXX";
        if (!mkdtemp(szFolder) || PLT_BoardOpen(szFolder) != 0)
            abort();
        folder = szFolder;
    }
    ~Board() { std::filesystem::remove_all(folder); }
};

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *pucData, size_t ulSize)
{
    static const Board board;
    std::string zip = board.folder + "/qebv8/os/run/home/a.zip";
    std::ofstream(zip, std::ios::binary)
        .write(reinterpret_cast<const char *>(pucData), static_cast<std::streamsize>(ulSize));
    ReadArchiveEveryWay(zip.c_str(), "/mnt/tmpfs/out");
    if (std::filesystem::exists(board.folder + "/mnt/tmpfs/out"))
        CMF_DeleteDir("/mnt/tmpfs/out");
    // Only the folder that was named may have got anything.
    for (const char *szPath : {"/mnt/tmpfs", "/mnt"})
        for (const auto &entry : std::filesystem::directory_iterator(board.folder + szPath))
            if (entry.path().filename() != "tmpfs")
                abort();
    return 0;
}
