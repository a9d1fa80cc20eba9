// Life of the service: its one block and its one mutex.
#include "platform/database/database.h"
#include "platform/depository/store.h"

DEP_LIB *g_pstDepLib;

namespace dep
{

namespace
{
KEL_MUTEX g_hMutex;
}

Locked::Locked() : mutex_(g_hMutex)
{
    if (mutex_)
        KEL_MutexLock(mutex_);
    store_ = static_cast<Depository *>(g_pstDepLib);
}

Locked::~Locked()
{
    if (mutex_)
        PLT_MutexUnlock(mutex_);
}

uint32_t CopyOut(const char *text, size_t longest, char *buffer, uint32_t size)
{
    if (!buffer || size == 0)
        return PLT_ERR_NULL;
    buffer[0] = '\0';
    size_t length = strnlen(text, longest);
    if (length >= size)
        return PLT_ERR_ARGUMENT;
    memcpy(buffer, text, length);
    buffer[length] = '\0';
    return PLT_OK;
}

} // namespace dep

using namespace dep;

uint32_t DEP_Init(CFG_LOCAL_DATA *pstLocal)
{
    if (!g_hMutex) {
        if (uint32_t uiRet = KEL_MutexInit(&g_hMutex))
            return uiRet;
    }
    Locked lock;
    if (lock)
        return PLT_OK;
    if (PLT_MustFail(PLT_FAIL_ALLOC))
        return PLT_ERR_MEMORY;

    auto store = std::make_unique<Depository>();
    store->hMutex = g_hMutex;
    store->uiWarnAtomCount = 51200;
    store->uiMaxAtomCount = 61440;
    if (CFG_GetMasterDBID(&store->uiDepDbId, pstLocal) != PLT_OK)
        store->uiDepDbId = NONE;
    g_pstDepLib = store.release();
    ReadSettings();
    return PLT_OK;
}

void DEP_Destroy(void)
{
    Locked lock;
    if (!lock)
        return;
    delete static_cast<Depository *>(g_pstDepLib);
    g_pstDepLib = nullptr;
}
