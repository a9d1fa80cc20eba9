// How this folder hands out lists. Only its own files include this.
#pragma once
#include <cstdint>
#include <cstring>
#include <vector>

#include "platform/result.h"
#include "platform/system/memory.h"

namespace helpers
{

// One block that the caller frees; none is null and 0.
template <class T> uint32_t GiveList(const std::vector<T> &values, uint32_t *number, T **list)
{
    *number = 0;
    *list = nullptr;
    if (values.empty())
        return PLT_OK;
    auto bytes = static_cast<uint32_t>(values.size() * sizeof(T));
    *list = static_cast<T *>(CMF_MallocInit(nullptr, bytes, __FILE__, __LINE__));
    if (!*list)
        return PLT_ERR_MEMORY;
    memcpy(*list, values.data(), bytes);
    *number = static_cast<uint32_t>(values.size());
    return PLT_OK;
}

} // namespace helpers
