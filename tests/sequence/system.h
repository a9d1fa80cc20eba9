// What the answers so far promise for the next start.
//
// It gives the running configuration as of the last answered commit. Who chooses another file gets what
// that file holds, until somebody commits again.
#pragma once
#include <map>
#include <set>
#include <string>

using Text = std::set<std::string>; // the lines of a configuration
using Texts = std::set<Text>;       // one of these

// Its class and keys.
inline std::string ObjectIn(const std::string &line)
{
    size_t end = line.find(' ');
    for (int keys = line.starts_with("vlan ") || line.starts_with("portaddr ") ? 2 : 1; keys && end != line.npos;
         --keys)
        end = line.find(' ', end + 1);
    return line.substr(0, end);
}
// An object's line, or nothing.
inline std::string LineOf(const Text &text, const std::string &object)
{
    const auto line = text.lower_bound(object);
    return line != text.end() && (*line + " ").starts_with(object + " ") ? *line : "";
}

// The board itself, or one of its virtual systems.
struct System {
    uint32_t vs = 0;
    Text running{};
    std::map<std::string, Texts> files{}; // by name: what may have been saved there
    std::string next{};                   // the startup file
    bool isChosen = false;                // which is somebody's, and was not what ran: the board leaves it as it is
    bool isCommitted = false;             // somebody has, since that choice
    Texts promised{};                     // one of these comes at the next start
    bool hasHistory = false;              // something can be rolled back

    Texts ran{}; // since the last step

    void Committed(const Text &now)
    {
        promised = {running = now};
        ran.insert(now);
        isCommitted = true;
    }
    void Chosen(const std::string &file)
    {
        promised = files[next = file];
        isChosen = !IsKept();
        isCommitted = false;
    }
    bool IsKept() const { return promised.contains(running); }
};
