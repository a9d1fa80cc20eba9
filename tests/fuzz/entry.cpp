// Other components send what they like. Whatever it is, the component gives a code or an answer.
//
// A component lives for some hundred inputs, because starting one costs more than they do. What
// it has been told is in the file "history.<process>": with the whole of it as one input, a crash
// can be repeated, and kept in tests/frame/data/entry.
#include <unistd.h>

#include <optional>
#include <string>

#include "tests/fixture/any_bytes.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    static std::optional<AnyBytes> component;
    static unsigned inputs = 0;
    static const std::string file = "history." + std::to_string(getpid());
    if (!component || ++inputs % 200 == 0) {
        if (component)
            fclose(component->pHistory);
        component.reset();
        component.emplace();
        component->pHistory = fopen(file.c_str(), "w");
    }
    component->Feed({data, size});
    return 0;
}
