// What the random runs share. They configure ports whose names begin with "x".
#pragma once
#include <cstdlib>
#include <map>
#include <sstream>
#include <string>

using Ports = std::map<std::string, unsigned>; // the longest frame, by name

inline Ports PortsOf(const std::string &configuration)
{
    Ports ports;
    std::istringstream lines(configuration);
    for (std::string line; std::getline(lines, line);) {
        std::string word, name;
        unsigned mtu = 0;
        if (std::istringstream(line) >> word >> name >> word >> mtu && name.starts_with('x'))
            ports[name] = mtu;
    }
    return ports;
}

inline unsigned Setting(const char *name, unsigned usual)
{
    const char *value = getenv(name);
    return value ? static_cast<unsigned>(atoi(value)) : usual;
}

inline bool IsText(const std::string &file)
{
    return file.ends_with(".cfg") || file.ends_with(".zip");
}
