/*
 * Turns a format and its arguments into text by two routes, and renders clock times. FormatPrintf
 * leaves the work to the C library. FormatService walks the format itself through Format, because
 * it also accepts directives that take the address of a typed value, and it keeps the printed
 * values one by one beside the whole text. Both take a va_list that the variadic caller still has
 * to end. LocalTime splits the wall clock into the fields that FormatTime prints.
 */
#include "platform/log/log_text.h"

#include <cstring>
#include <ctime>

namespace plt
{

std::string FormatPrintf(const char *format, va_list args)
{
    if (!format)
        return {};
    char room[512];
    va_list again;
    // The first vsnprintf uses up args, so the second pass for a long text needs a copy taken
    // beforehand.
    va_copy(again, args);
    int length = vsnprintf(room, sizeof(room), format, args);
    std::string text;
    // vsnprintf returns the full length without the terminator: 511 still fits in room, 512 needs
    // the second pass. A negative result leaves the text empty.
    if (length >= static_cast<int>(sizeof(room))) {
        text.resize(length);
        vsnprintf(text.data(), length + 1, format, again);
    } else if (length > 0) {
        text.assign(room, length);
    }
    va_end(again);
    return text;
}

QEB_SYSTIME LocalTime()
{
    // Seconds and milliseconds come from one reading, so they belong together: 1700000000123 gives
    // second 1700000000 and 123 ms.
    uint64_t now = PLT_WallMs();
    time_t seconds = static_cast<time_t>(now / 1000);
    tm parts{};
    localtime_r(&seconds, &parts);
    return {static_cast<uint16_t>(parts.tm_year + 1900), static_cast<uint8_t>(parts.tm_mon + 1),
            static_cast<uint8_t>(parts.tm_mday),         static_cast<uint8_t>(parts.tm_hour),
            static_cast<uint8_t>(parts.tm_min),          static_cast<uint8_t>(parts.tm_sec),
            static_cast<uint8_t>(parts.tm_wday),         static_cast<uint32_t>(now % 1000)};
}

std::string FormatTime(const QEB_SYSTIME &time)
{
    char text[40];
    snprintf(text, sizeof(text), "%04u-%02u-%02uT%02u:%02u:%02u.%03u", time.usYear, time.ucMonth, time.ucDay,
             time.ucHour, time.ucMinute, time.ucSecond, time.uiMillSec % 1000);
    return text;
}

namespace
{

std::string Number(uint32_t value)
{
    return std::to_string(value);
}

// Directives that take the address of a typed value.
struct TypedDirective {
    const char *name;
    std::string (*print)(const uint8_t *value);
};

uint32_t ReadU32(const uint8_t *value)
{
    // Copied byte by byte because the address need not be aligned for a uint32_t.
    uint32_t number;
    memcpy(&number, value, sizeof(number));
    return number;
}

const TypedDirective g_typed[] = {
    {"_T_21",
     [](const uint8_t *v) { return Number(v[0]) + "." + Number(v[1]) + "." + Number(v[2]) + "." + Number(v[3]); }},
    {"_T_1", [](const uint8_t *v) { return Number(v[0] != 0); }},
    {"_T_4", [](const uint8_t *v) { return Number(ReadU32(v)); }},
    {"_datetime",
     [](const uint8_t *v) {
         // The value starts with a two-byte year in the machine's byte order; month, day, hour,
         // minute and second follow as one byte each.
         uint16_t year;
         memcpy(&year, v, sizeof(year));
         char text[32];
         snprintf(text, sizeof(text), "%04u-%02u-%02u %02u:%02u:%02u", year, v[2], v[3], v[4], v[5], v[6]);
         return std::string(text);
     }},
};

// One printf conversion with flags, width and precision; false for one that is unknown.
bool PrintConversion(const char *&at, va_list &args, std::string &value)
{
    char spec[32] = "%";
    size_t length = 1;
    bool wide = false;
    // The limit keeps four bytes of spec free for "ll", the conversion letter and the terminator,
    // which is there already because the array starts zeroed.
    while (*at && strchr("0123456789.-+ #", *at) && length < sizeof(spec) - 4)
        spec[length++] = *at++;
    for (; *at == 'l' || *at == 'h' || *at == 'z'; ++at)
        wide = *at == 'z' || (at[0] == 'l' && at[1] == 'l') || wide; // a single l means 32 bits here
    char kind = *at;
    if (!kind)
        return false;
    ++at;
    char room[64];
    switch (kind) {
    case 's': {
        const char *text = va_arg(args, const char *);
        const char *precision = strchr(spec, '.'); // a text of that length need not end
        const size_t most = precision ? strtoul(precision + 1, nullptr, 10) : SIZE_MAX;
        // The precision cuts the text: "%.3s" with "abcdef" gives "abc". A null text prints as
        // "-".
        value = text ? std::string(text, strnlen(text, most)) : "-";
        return true;
    }
    case 'c':
        value.assign(1, static_cast<char>(va_arg(args, int)));
        return true;
    case 'd':
    case 'i':
    case 'u':
    case 'x':
    case 'X':
    case 'o':
        if (wide) {
            // z and ll both read an unsigned long long, so either becomes ll in the rebuilt
            // directive: "%08zx" is printed with "%08llx".
            memcpy(spec + length, "ll", 2);
            length += 2;
        }
        spec[length] = kind;
        if (wide)
            snprintf(room, sizeof(room), spec, va_arg(args, unsigned long long));
        else
            snprintf(room, sizeof(room), spec, va_arg(args, unsigned));
        value = room;
        return true;
    case 'p':
        snprintf(room, sizeof(room), "%p", va_arg(args, void *));
        value = room;
        return true;
    default:
        return false;
    }
}

// The list is passed on by reference: on some processors a copy would not move the caller's on.
LogText Format(const char *format, va_list &args)
{
    LogText out;
    bool justPrinted = false;
    for (const char *at = format ? format : ""; *at;) {
        if (*at != '%' || at[1] == '%') {
            out.text += *at;
            at += *at == '%' ? 2 : 1;
            justPrinted = false;
            continue;
        }
        ++at;
        std::string value;
        bool known = false;
        if (strncmp(at, "_VSID", 5) == 0) {
            at += 5;
            out.vsId = va_arg(args, uint32_t);
            value = Number(out.vsId);
            known = true;
        }
        for (const TypedDirective &typed : g_typed) {
            if (known || strncmp(at, typed.name, strlen(typed.name)) != 0)
                continue;
            at += strlen(typed.name);
            const uint8_t *address = va_arg(args, const uint8_t *);
            value = address ? typed.print(address) : "-";
            known = true;
        }
        // Nothing after an unknown directive can be read: its argument's width is unknown.
        if (!known && !PrintConversion(at, args, value))
            break;
        // Directives side by side are parted by a comma: "%u%u" with 1 and 2 gives "1,2", while
        // "%u %u" gives "1 2".
        if (justPrinted)
            out.text += ',';
        out.text += value;
        out.paras.push_back(std::move(value));
        justPrinted = true;
    }
    if (out.text == "\n")
        out.text.clear();
    return out;
}

} // namespace

LogText FormatService(const char *format, va_list args)
{
    va_list own;
    // A va_list parameter may have turned into a pointer where the type is an array, and then
    // cannot bind to the reference Format takes; a local copy can.
    va_copy(own, args);
    LogText out = Format(format, own);
    va_end(own);
    return out;
}

} // namespace plt
