// Whether a name that came from outside (a message, a profile, the other board) lies where it may.
// Who takes such a name asks here before any file is touched.
#pragma once
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

// A place is a path as the file functions take it. With "/" at the end it means everything below that
// folder; else it means the files of one folder, with "*" and "?" in its last part. An empty place
// holds nothing.
inline constexpr char PLT_PLACE_ROOT[] = "./";
inline constexpr char PLT_PLACE_TEMPORARY[] = "/mnt/tmpfs/";

// The startup folder of a virtual system, or the files in it that match.
std::string PLT_StartupPlace(uint32_t uiLsId, uint32_t uiVsId, const char *szPattern = "");

// Whether the path, as the file functions would take it, is that of something in one of the places.
// A path with a ".." part lies nowhere.
bool PLT_PathIn(std::string_view path, std::initializer_list<std::string_view> places);

// Makes a folder, by its path on this machine, that only this user can enter. False for one that is there
// and is a link, another user's, or writable by others: they could have put anything into it.
bool PLT_MakePrivateFolder(const char *szPath);

// Whether the name stays in whichever folder it is put behind: not empty, no "/", neither "." nor "..".
bool PLT_IsOnePart(std::string_view name);
