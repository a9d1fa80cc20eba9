// Bounds-checked versions of the C functions for memory and text.
//
// Every caller relies on one rule: 0 is success and anything else a failure, which it reports
// and often returns (22: wrong argument, 34: does not fit). Sizes are those of the target. What
// does not fit is never cut in silence: the target is empty afterwards. With a null pointer or a
// size of 0 nothing is touched. Source and target may overlap.
#pragma once
#include <cstddef>
#include <cstdint>

#define PLT_PRINTF(iText, iFirst) __attribute__((format(printf, iText, iFirst)))

extern "C" {

typedef int errno_t;

// A count of 0 succeeds with any source.
errno_t memcpy_s(void *pvDst, size_t ulDstMax, const void *pvSrc, size_t ulCount);
// Really writes, also when nobody reads the memory any more: passwords are wiped with it.
errno_t memset_s(void *pvDst, size_t ulDstMax, int iChar, size_t ulCount);

errno_t strcpy_s(char *szDst, size_t ulDstMax, const char *szSrc);
errno_t strcat_s(char *szDst, size_t ulDstMax, const char *szSrc);
// At most ulCount characters, always terminated. Only what is really copied must fit.
errno_t strncpy_s(char *szDst, size_t ulDstMax, const char *szSrc, size_t ulCount);
errno_t strncat_s(char *szDst, size_t ulDstMax, const char *szSrc, size_t ulCount);

// The three below give the number of characters in the target, -1 on failure.
int sprintf_s(char *szDst, size_t ulDstMax, const char *szFormat, ...) PLT_PRINTF(3, 4);
// More than ulCount characters are cut there and still a failure.
int snprintf_s(char *szDst, size_t ulDstMax, size_t ulCount, const char *szFormat, ...) PLT_PRINTF(4, 5);
// Cuts what does not fit and succeeds.
int snprintf_truncated_s(char *szDst, size_t ulDstMax, const char *szFormat, ...) PLT_PRINTF(3, 4);

} // extern "C"
