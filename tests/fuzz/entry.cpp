// Other components send what they like. Whatever it is, the component gives a code or an answer.
#include "tests/fixture/any_bytes.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    AnyBytes().Feed({data, size});
    return 0;
}
