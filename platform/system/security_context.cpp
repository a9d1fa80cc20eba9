// Security contexts of files. The machine has none; a test switches on a set that is kept in
// memory, to see what the component does with them.
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>

#include "platform/system/internal.h"

namespace
{

constexpr char DEFAULT_CONTEXT[] = "system_u:object_r:default_t:s0";

struct Contexts {
    std::mutex mutex;
    bool bOn = false;
    std::map<std::string, std::string> byPath;
};

Contexts &TheContexts()
{
    static Contexts &contexts = *new Contexts;
    return contexts;
}

// Runs the operation on the file's path; -1 without contexts or without the file.
template <class Work> int32_t With(const char *szPath, Work &&work)
{
    std::string path = plt::RealPath(szPath);
    Contexts &contexts = TheContexts();
    std::lock_guard guard(contexts.mutex);
    return contexts.bOn && (plt::IsFile(path) || plt::IsFolder(path)) ? work(contexts.byPath, path) : -1;
}

} // namespace

void PLT_SetSelinux(bool bOn)
{
    std::lock_guard guard(TheContexts().mutex);
    TheContexts().bOn = bOn;
    TheContexts().byPath.clear();
}

uint32_t CFG_IsSelinuxEnabled(void)
{
    std::lock_guard guard(TheContexts().mutex);
    return TheContexts().bOn;
}

int32_t CFG_Getfilecon(const char *szPath, char **pszContext, CFG_LOCAL_DATA *)
{
    if (!pszContext)
        return -1;
    *pszContext = nullptr;
    return With(szPath, [&](auto &byPath, const std::string &path) {
        auto at = byPath.find(path);
        *pszContext = strdup(at == byPath.end() ? DEFAULT_CONTEXT : at->second.c_str());
        return *pszContext ? static_cast<int32_t>(strlen(*pszContext) + 1) : -1;
    });
}

int32_t CFG_Setfilecon(const char *szPath, const char *szContext, CFG_LOCAL_DATA *)
{
    return With(szPath, [&](auto &byPath, const std::string &path) {
        if (!szContext || !*szContext)
            return -1;
        byPath[path] = szContext;
        return 0;
    });
}

void CFG_FreeCon(char *szContext)
{
    free(szContext);
}

int32_t CFG_SelinuxRestorecon(const char *szPath, uint32_t, CFG_LOCAL_DATA *)
{
    return With(szPath, [](auto &byPath, const std::string &path) {
        byPath.erase(path);
        return 0;
    });
}
