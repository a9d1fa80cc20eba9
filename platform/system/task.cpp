// Tasks, mutexes, loaded libraries, random and textual numbers.
#include <dlfcn.h>
#include <sys/random.h>

#include <charconv>
#include <chrono>
#include <cstring>
#include <map>
#include <mutex>
#include <new>
#include <system_error>
#include <thread>

#include "platform/system/internal.h"

namespace
{

// The tasks that run now, by identifier, with their names. An entry is there from just before its
// thread starts until its entry function has returned. All access is under the mutex.
struct Tasks {
    std::mutex mutex;
    std::map<uint32_t, std::string> running;
    uint32_t uiLast = 0;
};

Tasks &TheTasks()
{
    static Tasks &tasks = *new Tasks; // detached tasks may end after the statics
    return tasks;
}

std::recursive_mutex *MutexOf(KEL_MUTEX hMutex)
{
    return static_cast<std::recursive_mutex *>(hMutex);
}

// Writes the value only when the whole text was used: "12a" stops at the "a" and fails, as does
// 4294967296, which is out of range.
uint32_t ToNumber(std::string_view text, int iBase, uint32_t *puiValue)
{
    uint32_t uiValue = 0;
    auto [pcEnd, error] = std::from_chars(text.data(), text.data() + text.size(), uiValue, iBase);
    if (text.empty() || error != std::errc() || pcEnd != text.data() + text.size())
        return PLT_ERR_ARGUMENT;
    *puiValue = uiValue;
    return PLT_OK;
}

// Each thread has its own text. A success does not clear it, and a pointer from KEL_DlError holds
// only until this thread's next failure changes the text.
std::string &DlError()
{
    thread_local std::string t_text;
    return t_text;
}

// Remembers why a call of the loader failed.
template <class T> T Loaded(T result, bool bFailed)
{
    // dlerror can itself give null, for example when dlsym found a symbol whose value is null; the
    // text is then "unknown".
    const char *szError = bFailed ? dlerror() : nullptr;
    if (bFailed)
        DlError() = szError ? szError : "unknown";
    return result;
}

} // namespace

uint32_t KEL_TaskCreate(const char *szName, uint32_t *puiTaskId, void (*pfnEntry)(void *), uint32_t, uint32_t, uint32_t,
                        const uint64_t aullArg[4])
{
    if (!szName || !puiTaskId || !pfnEntry)
        return PLT_ERR_NULL;
    void *pvArg = aullArg ? reinterpret_cast<void *>(aullArg[0]) : nullptr;
    Tasks &tasks = TheTasks();
    // Held until the return, so a task that ends at once waits here with removing its entry. Its
    // entry function takes no such lock and may run before the caller has its identifier.
    std::lock_guard guard(tasks.mutex);
    uint32_t uiId = ++tasks.uiLast;
    try {
        tasks.running[uiId] = szName;
        std::thread([=] {
            pfnEntry(pvArg);
            std::lock_guard own(TheTasks().mutex);
            TheTasks().running.erase(uiId);
        }).detach();
    } catch (const std::system_error &error) {
        // The name was entered before the start, so a thread that could not be started must be
        // taken out again.
        tasks.running.erase(uiId);
        return plt::CodeOf(error.code().value());
    }
    *puiTaskId = uiId;
    return PLT_OK;
}

uint32_t KEL_TaskIdGet(const char *szName)
{
    std::lock_guard guard(TheTasks().mutex);
    // The map is ordered by identifier, so of several tasks with one name the lowest identifier is
    // found.
    for (const auto &[uiId, name] : TheTasks().running)
        if (szName && name == szName)
            return uiId;
    return UINT32_MAX;
}

void KEL_TaskDelay(uint32_t uiMs)
{
    if (!plt::ClockIsManual())
        std::this_thread::sleep_for(std::chrono::milliseconds(uiMs));
}

uint32_t KEL_MutexInit(KEL_MUTEX *phMutex)
{
    if (!phMutex)
        return PLT_ERR_NULL;
    *phMutex = PLT_MustFail(PLT_FAIL_ALLOC) ? nullptr : new (std::nothrow) std::recursive_mutex;
    return *phMutex ? PLT_OK : PLT_ERR_MEMORY;
}

uint32_t KEL_MutexLock(KEL_MUTEX hMutex)
{
    if (!hMutex)
        return PLT_ERR_NULL;
    MutexOf(hMutex)->lock();
    return PLT_OK;
}

uint32_t PLT_MutexUnlock(KEL_MUTEX hMutex)
{
    if (!hMutex)
        return PLT_ERR_NULL;
    MutexOf(hMutex)->unlock();
    return PLT_OK;
}

uint32_t KEL_MutexDestroy(KEL_MUTEX *phMutex)
{
    if (!phMutex)
        return PLT_ERR_NULL;
    delete MutexOf(*phMutex);
    *phMutex = nullptr;
    return PLT_OK;
}

void *KEL_DlOpen(const char *szFile, uint32_t uiMode)
{
    // For a null name dlopen would give a handle of the main program, which no caller could tell
    // from a library.
    if (!szFile || !*szFile) {
        DlError() = "no library named";
        return nullptr;
    }
    // A bare name is looked up by the loader, a path like every other path of the board.
    std::string file = strchr(szFile, '/') ? plt::RealPath(szFile) : szFile;
    void *hLib = dlopen(file.c_str(), uiMode == 1 ? RTLD_LAZY : RTLD_NOW);
    return Loaded(hLib, !hLib);
}

const char *KEL_DlError(void)
{
    return DlError().c_str();
}

void *PLT_DlSym(void *hLib, const char *szName)
{
    if (!hLib || !szName)
        return nullptr;
    void *pvSymbol = dlsym(hLib, szName);
    return Loaded(pvSymbol, !pvSymbol);
}

uint32_t PLT_DlClose(void *hLib)
{
    if (!hLib)
        return PLT_ERR_NULL;
    bool bFailed = dlclose(hLib) != 0;
    return Loaded(bFailed ? PLT_ERR_SYSTEM : PLT_OK, bFailed);
}

uint32_t KEL_HandleInitializeByCid(uint32_t uiCid, uint32_t *puiHandle)
{
    if (!puiHandle)
        return PLT_ERR_NULL;
    *puiHandle = uiCid; // the timers take the component's identifier
    return PLT_OK;
}

uint32_t KEL_HandleFinalize(uint32_t)
{
    return PLT_OK;
}

uint32_t CMF_CRYPTRandom(uint32_t uiMax)
{
    // In 64 bits, as the largest uiMax would otherwise make the range 0 and the division fail.
    uint64_t ullRange = uiMax + 1ull;
    // For uiMax 9 the range is 10 and ullFair 4294967290; the six draws from there up are thrown
    // away and drawn again.
    uint64_t ullFair = (1ull << 32) / ullRange * ullRange; // above, some numbers would come more often
    uint32_t uiRandom;
    do {
        // A call that fails or brings fewer than four bytes is repeated, so no half-filled number
        // is used.
        while (getrandom(&uiRandom, sizeof(uiRandom), 0) != sizeof(uiRandom))
            ;
    } while (uiRandom >= ullFair);
    return static_cast<uint32_t>(uiRandom % ullRange);
}

uint32_t KEL_StrToUint32(const char *szText, uint32_t *puiValue)
{
    return szText && puiValue ? ToNumber(szText, 10, puiValue) : PLT_ERR_NULL;
}

uint32_t SMP_StrToUint32(const char *szText, uint32_t *puiValue)
{
    return KEL_StrToUint32(szText, puiValue);
}

uint32_t SMP_atoulx(const char *szText, uint32_t *puiValue)
{
    if (!szText || !puiValue)
        return PLT_ERR_NULL;
    std::string_view text = szText;
    // std::from_chars knows no prefix and would stop at the "x". "0x1F" gives 31; "0x" alone
    // leaves an empty text and fails.
    if (text.starts_with("0x") || text.starts_with("0X"))
        text.remove_prefix(2);
    return ToNumber(text, 16, puiValue);
}

bool SMP_IsDigit(char cChar)
{
    return cChar >= '0' && cChar <= '9';
}

int32_t KEL_StrNCmp(const char *szA, const char *szB, uint32_t uiLen)
{
    return strncmp(szA ? szA : "", szB ? szB : "", uiLen);
}
