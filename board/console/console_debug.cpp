// The displays of the component's debug types. Some take numbers, and some switch something.
// And what the terminal shows of traces.
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>

#include "board/console/console.h"
#include "board/language/word.h"
#include "debug/trace/packet_trace.h"
#include "platform/log/trace_record.h"

namespace board
{

// Reads all words as numbers before doing anything, so a bad word leaves nothing half done.
// Without words it lists the types that have debug information; otherwise the first number picks
// the type and the others go to PLT_DebugShow, with 0 standing for those not given.
Task<uint32_t> Console::Debug(std::string text)
{
    constexpr uint32_t MOST_TEXT = 16 << 20;
    uint32_t numbers[1 + 8] = {}; // the type, and as many words as any display looks at
    size_t count = 0;
    Words words(text);
    for (std::string word; words.Next(word);) {
        char *end = nullptr;
        // Only a "0x" prefix selects base 16, so "0x1F" is 31 and "010" is ten, not octal eight.
        // Trailing letters as in "12a" leave end before the null and are refused.
        const unsigned long long number = strtoull(word.c_str(), &end, word.starts_with("0x") ? 16 : 10);
        if (*end || number > UINT32_MAX || count == std::size(numbers))
            co_return Misused("debug");
        numbers[count++] = static_cast<uint32_t>(number);
    }
    if (count == 0) {
        Write("type  records\n");
        for (uint32_t type = 0; type < std::size(g_astCmfDebugInfoList); ++type)
            if (CMF_GetDebugInfo(type))
                Print("%4u  %7u\n", type, CMF_GetDebugInfoSize(type));
        co_return CFG_OK;
    }
    const auto room = std::make_unique_for_overwrite<char[]>(MOST_TEXT);
    const uint32_t result = PLT_DebugShow(numbers[0], numbers + 1, room.get(), MOST_TEXT);
    std::string shown = room.get();
    std::erase(shown, '\r');
    Write(shown.empty() || shown.ends_with('\n') ? shown : shown + "\n");
    // For a type without debug information the call's own result is dropped and the error returned
    // without Show; only the text already written is seen.
    co_return CMF_GetDebugInfo(numbers[0]) ? Show(result) : uint32_t{CFG_ERR_PARA_INVALID};
}

Task<uint32_t> Console::Terminal(std::string text)
{
    Words words(text);
    std::string what, state;
    if (!words.Next(what)) {
        Print("session %u, debugging output %s\n", session.Id(),
              CFG_IsDebugging(session.Id(), nullptr) ? "shown" : "not shown");
        co_return CFG_OK;
    }
    words.Next(state);
    // A missing second word fails the comparison with "on" and "off", and Rest catches a third.
    if ((what != "monitor" && what != "debugging") || (state != "on" && state != "off") || !words.Rest().empty())
        co_return Misused("terminal");
    const char *name = what == "monitor" ? CFG_ENV_TERMINAL_MONITOR : CFG_ENV_TERMINAL_DEBUG;
    co_return Show(session.SwitchTerminal(name, state == "on"));
}

} // namespace board
