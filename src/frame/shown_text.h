// Texts that people give themselves or their commits, and that others are shown in lines on a terminal.
#pragma once
#include <cstdint>

// Makes question marks of control characters, which would end the line or give orders to the terminal. To be called
// where such a text comes in.
inline void MakeShowable(char *szText)
{
    for (; *szText; ++szText) {
        const auto ucByte = static_cast<uint8_t>(*szText);
        const bool bOfTwoBytes = ucByte == 0xC2 && (szText[1] & 0xE0) == 0x80;
        if (bOfTwoBytes)
            *szText++ = '?';
        if (bOfTwoBytes || ucByte < ' ' || ucByte == 0x7F)
            *szText = '?';
    }
}
