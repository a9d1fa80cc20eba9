// Looking into a folder.
#pragma once
#include <string>
#include <vector>

#include "cfg.h"

struct FolderEntry {
    std::string path, name;
};

// What matches a path with "*" and "?" in its last part, by name; none when that folder is missing, too.
// The caller may delete what it gets.
std::vector<FolderEntry> FilesLike(const std::string &pattern);
std::vector<FolderEntry> FoldersLike(const std::string &pattern); // without "." and ".."
