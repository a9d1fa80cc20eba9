// Texts in the format of the log service, for the files of this area only.
#pragma once
#include <cstdarg>
#include <string>
#include <vector>

#include "platform/log/log.h"

// Formats the variable arguments behind szFormat.
#define FORMAT(function, result)                                                                                       \
    va_list args;                                                                                                      \
    va_start(args, szFormat);                                                                                          \
    auto result = function(szFormat, args);                                                                            \
    va_end(args)

namespace plt
{

// A formatted text with its parameters one by one, in the order of the directives.
struct LogText {
    std::string text;
    std::vector<std::string> paras;
    uint32_t vsId = 0;
};

LogText FormatService(const char *format, va_list args);
std::string FormatPrintf(const char *format, va_list args);
std::string FormatTime(const QEB_SYSTIME &time);
QEB_SYSTIME LocalTime();

// What a sink knows of a record; the text stays outside because it may be long.
struct LogHead {
    PLT_LOG_SINK sink;
    uint32_t level = 0, cid = 0, id = 0, ret = 0;
    const char *item = nullptr, *file = nullptr, *func = nullptr;
    uint32_t line = 0;
};
void Write(const LogHead &head, const std::string &text);
void SyncLog();
void ResetAlarms();

// <common root>/var/log/<name>, empty while no board folder is open.
std::string LogPath(const std::string &name);

// Adds an entry to the black box.
void WriteBox(const std::string &text);
void PrepareBox();

} // namespace plt
