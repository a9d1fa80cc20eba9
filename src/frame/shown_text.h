// Texts that people give to objects, files, themselves or their commits, and that others are shown on a terminal.
#pragma once
#include <algorithm>
#include <cstdint>
#include <string_view>

// How many bytes at the beginning of the text a terminal would obey instead of showing them: 0, 1, or 2 for the
// control characters from U+0080 on.
inline size_t ControlAt(std::string_view text)
{
    const auto ucByte = static_cast<uint8_t>(text[0]);
    if (ucByte == 0xC2 && text.size() > 1 && (text[1] & 0xE0) == 0x80)
        return 2;
    return ucByte < ' ' || ucByte == 0x7F;
}

// Makes question marks of them, but for those that stay.
inline void MakeShowable(char *szText, std::string_view stay = "")
{
    const std::string_view text(szText);
    for (size_t i = 0, length; i < text.size(); i += std::max<size_t>(length, 1)) {
        length = stay.find(text[i]) == stay.npos ? ControlAt(text.substr(i)) : 0;
        std::fill_n(szText + i, length, '?');
    }
}
