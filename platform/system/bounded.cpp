/*
 * Copies, appends, fills and formats within the size of the target, and turns what does not fit
 * into an error code, or -1 when formatting. Arguments are checked before memory is touched.
 * Copying and appending text meet in one helper, which measures the source first and writes only
 * when the terminator fits as well. No state is kept between calls.
 */
#include <cstdarg>
#include <cstring>

#include "platform/system/internal.h"

namespace
{

constexpr errno_t WRONG_ARGUMENT = 22;
constexpr errno_t TOO_LONG = 34;

bool IsTarget(const void *pvDst, size_t ulDstMax)
{
    // The upper limit catches negative lengths turned into size_t, such as -1, and keeps every
    // length that fits the target within an int.
    return pvDst && ulDstMax > 0 && ulDstMax <= 0x7FFFFFFF;
}

// Appends at most ulCount characters behind the first ulUsed ones, or empties the target.
errno_t Put(char *szDst, size_t ulDstMax, size_t ulUsed, const char *szSrc, size_t ulCount)
{
    size_t ulRoom = ulDstMax - ulUsed;
    // Measuring stops at the room left, so the source is not read further than matters. With 8
    // bytes and 5 used the room is 3: "ab" fits, while "abc" leaves no place for the terminator
    // and fails.
    size_t ulLen = strnlen(szSrc, ulCount < ulRoom ? ulCount : ulRoom);
    if (ulLen >= ulRoom) {
        szDst[0] = '\0';
        return TOO_LONG;
    }
    memmove(szDst + ulUsed, szSrc, ulLen);
    szDst[ulUsed + ulLen] = '\0';
    return 0;
}

errno_t Append(char *szDst, size_t ulDstMax, const char *szSrc, size_t ulCount)
{
    if (!IsTarget(szDst, ulDstMax) || !szSrc)
        return WRONG_ARGUMENT;
    size_t ulUsed = strnlen(szDst, ulDstMax);
    if (ulUsed == ulDstMax) { // not a text: nothing can be appended to it
        szDst[0] = '\0';
        return WRONG_ARGUMENT;
    }
    return Put(szDst, ulDstMax, ulUsed, szSrc, ulCount);
}

} // namespace

errno_t memcpy_s(void *pvDst, size_t ulDstMax, const void *pvSrc, size_t ulCount)
{
    if (!IsTarget(pvDst, ulDstMax))
        return WRONG_ARGUMENT;
    // Comes before the check of the source, which may be null when nothing is copied.
    if (ulCount == 0)
        return 0;
    if (!pvSrc)
        return WRONG_ARGUMENT;
    if (ulCount > ulDstMax) {
        memset(pvDst, 0, ulDstMax);
        return TOO_LONG;
    }
    memmove(pvDst, pvSrc, ulCount);
    return 0;
}

errno_t memset_s(void *pvDst, size_t ulDstMax, int iChar, size_t ulCount)
{
    if (!IsTarget(pvDst, ulDstMax))
        return WRONG_ARGUMENT;
    memset(pvDst, iChar, ulCount < ulDstMax ? ulCount : ulDstMax);
    // Passwords are wiped with this, often as the last use of the buffer: the compiler
    // must take the memory as read.
    __asm__ __volatile__("" : : "r"(pvDst) : "memory");
    return ulCount > ulDstMax ? TOO_LONG : 0;
}

errno_t strcpy_s(char *szDst, size_t ulDstMax, const char *szSrc)
{
    return strncpy_s(szDst, ulDstMax, szSrc, SIZE_MAX);
}

errno_t strncpy_s(char *szDst, size_t ulDstMax, const char *szSrc, size_t ulCount)
{
    return IsTarget(szDst, ulDstMax) && szSrc ? Put(szDst, ulDstMax, 0, szSrc, ulCount) : WRONG_ARGUMENT;
}

errno_t strcat_s(char *szDst, size_t ulDstMax, const char *szSrc)
{
    return Append(szDst, ulDstMax, szSrc, SIZE_MAX);
}

errno_t strncat_s(char *szDst, size_t ulDstMax, const char *szSrc, size_t ulCount)
{
    return Append(szDst, ulDstMax, szSrc, ulCount);
}

int sprintf_s(char *szDst, size_t ulDstMax, const char *szFormat, ...)
{
    if (!IsTarget(szDst, ulDstMax) || !szFormat)
        return -1;
    va_list args;
    va_start(args, szFormat);
    int iLen = vsnprintf(szDst, ulDstMax, szFormat, args);
    va_end(args);
    // vsnprintf returns the length of the uncut text: in 8 bytes, 7 characters fit and 8 do not.
    if (iLen < 0 || static_cast<size_t>(iLen) >= ulDstMax) {
        szDst[0] = '\0';
        return -1;
    }
    return iLen;
}

int snprintf_s(char *szDst, size_t ulDstMax, size_t ulCount, const char *szFormat, ...)
{
    if (!IsTarget(szDst, ulDstMax) || !szFormat)
        return -1;
    va_list args;
    va_start(args, szFormat);
    int iLen = vsnprintf(szDst, ulDstMax, szFormat, args);
    va_end(args);
    // With size 16 and count 8, 20 characters are cut at 8 below; with size 8 and count 8, 10
    // characters empty the target. Past this test a length above ulCount means that ulCount is
    // below ulDstMax, so the terminator lands inside.
    if (iLen < 0 || (static_cast<size_t>(iLen) >= ulDstMax && ulCount >= ulDstMax)) {
        szDst[0] = '\0';
        return -1;
    }
    if (static_cast<size_t>(iLen) > ulCount) {
        szDst[ulCount] = '\0';
        return -1;
    }
    return iLen;
}

int snprintf_truncated_s(char *szDst, size_t ulDstMax, const char *szFormat, ...)
{
    if (!IsTarget(szDst, ulDstMax) || !szFormat)
        return -1;
    va_list args;
    va_start(args, szFormat);
    int iLen = vsnprintf(szDst, ulDstMax, szFormat, args);
    va_end(args);
    if (iLen < 0) {
        szDst[0] = '\0';
        return -1;
    }
    // Gives the length reached, not the one wanted: 20 characters into 8 bytes give 7.
    return static_cast<size_t>(iLen) < ulDstMax ? iLen : static_cast<int>(ulDstMax - 1);
}
