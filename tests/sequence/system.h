// What the answers so far promise for the next start.
//
// It gives the running configuration as of the last answered commit. Who chooses another file gets what
// that file holds, until somebody commits again.
#pragma once
#include <map>
#include <set>
#include <string>

using Text = std::set<std::string>; // the lines of a configuration

// The board itself, or one of its virtual systems.
struct System {
    uint32_t vs = 0;
    Text running{};
    std::map<std::string, Text> files{}; // by name: what was saved there
    std::string next{};                  // the startup file
    std::set<Text> promised{};           // one of these comes at the next start

    void Committed(const Text &now) { promised = {running = now}; }
    void Saved(const std::string &file)
    {
        files[file] = running;
        if (file == next)
            promised = {running};
    }
    void Chosen(const std::string &file)
    {
        next = file;
        promised = {files[file]};
    }
    bool IsKept() const { return promised.contains(running); }
};
