// Life of the service: its one block and its one mutex.
#include "platform/database/database.h"
#include "platform/depository/files.h"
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

namespace
{

// Tables that the component makes in the master database for as long as it runs.
bool IsWorkingTable(std::string_view name)
{
    return name == "LocStatusTBL" || name == "AppStatusTBL" || name == "CkpMng" || name == "indexrefresh" ||
           name.starts_with("CfgChgLog_") ||
           (name.starts_with("vr") && (name.ends_with("_ckp") || name.ends_with("_rslt")));
}

void DropWorkingTables(uint32_t uiDbId)
{
    CMF_DB_REF database{NONE, uiDbId, 1};
    uint32_t uiNum = 0;
    char(*names)[16] = nullptr;
    if (uiDbId == NONE || CMF_DBInfo_GetAllTableName(&database, &uiNum, &names) != PLT_OK)
        return; // the database may be gone already
    for (uint32_t i = 0; i < uiNum; ++i) {
        uint16_t usTblId;
        if (IsWorkingTable(names[i]) && CMF_TPC_GetTblId(uiDbId, names[i], &usTblId) == PLT_OK)
            CMF_TPC_DropTbl(uiDbId, usTblId);
    }
    QEB_Free_F(names, __FILE__, __LINE__);
}

} // namespace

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
    dep::PrepareIntegrityKey();
    return PLT_OK;
}

void DEP_Destroy(void)
{
    uint32_t uiDbId;
    {
        Locked lock;
        if (!lock)
            return;
        uiDbId = lock->uiDepDbId;
        g_pstDepLib = nullptr;
        delete &*lock;
    }
    DropWorkingTables(uiDbId);
}
