#include "platform/system/place.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "platform/system/internal.h"

namespace
{

namespace fs = std::filesystem;

fs::path Real(std::string_view path)
{
    return fs::path(plt::RealPath(std::string(path).c_str())).lexically_normal();
}

bool IsIn(const fs::path &path, std::string_view place)
{
    const fs::path real = Real(place);
    if (place.ends_with('/'))
        return path.native().starts_with(real.native());
    return !real.empty() && path.parent_path() == real.parent_path() &&
           plt::IsMatch(real.filename().c_str(), path.filename().c_str());
}

} // namespace

std::string PLT_StartupPlace(uint32_t uiLsId, uint32_t uiVsId, const char *szPattern)
{
    char szPlace[256] = "";
    CFG_MakeStartupFullPath(uiLsId, uiVsId, szPattern, szPlace, nullptr);
    return szPlace;
}

bool PLT_PathIn(std::string_view path, std::initializer_list<std::string_view> places)
{
    // Not resolved but refused: behind a link, or a folder that the board maps, ".." leads elsewhere
    // than the text says.
    const fs::path real = plt::RealPath(std::string(path).c_str());
    if (std::ranges::any_of(real, [](const fs::path &part) { return part == ".."; }))
        return false;
    const fs::path plain = real.lexically_normal();
    return plain.has_filename() &&
           std::ranges::any_of(places, [&](std::string_view place) { return IsIn(plain, place); });
}

bool PLT_MakePrivateFolder(const char *szPath)
{
    std::string path = szPath;
    while (path.size() > 1 && path.back() == '/') // with it a link would be followed
        path.pop_back();
    mkdir(path.c_str(), S_IRWXU);
    struct stat info;
    return lstat(path.c_str(), &info) == 0 && S_ISDIR(info.st_mode) && info.st_uid == geteuid() &&
           !(info.st_mode & (S_IWGRP | S_IWOTH));
}

bool PLT_IsOnePart(std::string_view name)
{
    return !name.empty() && name != "." && name != ".." && name.find('/') == name.npos;
}
