// Older clang versions cannot use the standard library's std::source_location. The fuzzers'
// build includes this before everything else.
#pragma once
#include <source_location>

#ifndef __cpp_lib_source_location
#include <cstdint>

namespace std
{
// Has the member names of the standard class, so code written for that one compiles unchanged. It
// exists only where the library doesn't announce its own.
class source_location
{
public:
    // Default arguments are evaluated at the call, so the builtins give the caller's file,
    // function and line. Moved into the body, they would name this function.
    static constexpr source_location current(const char *file = __builtin_FILE(),
                                             const char *function = __builtin_FUNCTION(),
                                             uint_least32_t line = __builtin_LINE()) noexcept
    {
        source_location here;
        here.file = file;
        here.function = function;
        here.number = line;
        return here;
    }
    constexpr const char *file_name() const noexcept { return file; }
    constexpr const char *function_name() const noexcept { return function; }
    constexpr uint_least32_t line() const noexcept { return number; }
    constexpr uint_least32_t column() const noexcept { return 0; }

private:
    // An object that current() hasn't filled has empty names, not null ones.
    const char *file = "", *function = "";
    uint_least32_t number = 0;
};
} // namespace std
#endif
