/*
 * Hands each libFuzzer input to the shared message reader and reports it as done.
 */
#include "message.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    damaged::ReadEverything(data, size);
    return 0;
}
