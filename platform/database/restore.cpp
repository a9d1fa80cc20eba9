// Databases from files and to files.
#include <sys/stat.h>

#include <ctime>
#include <mutex>
#include <optional>
#include <tuple>

#include "platform/database/database.h"
#include "platform/database/file.h"
#include "platform/model/model.h"
#include "platform/system/internal.h"

uint32_t g_bCmfDbBusyFlag = 0;

using namespace database;

namespace
{

// Others skip work of their own while a file is read or written.
class Busy
{
public:
    Busy() { __atomic_store_n(&g_bCmfDbBusyFlag, 1, __ATOMIC_RELAXED); }
    ~Busy() { __atomic_store_n(&g_bCmfDbBusyFlag, 0, __ATOMIC_RELAXED); }
};

// The file is read before the store is touched, and outside its mutex.
uint32_t Restore(const char *file, const char *name, bool archives, uint32_t *id = nullptr)
{
    if (!file || !name)
        return PLT_ERR_NULL;
    Busy busy;
    Content content;
    uint32_t ret;
    try {
        ret = LoadFile(file, archives, content);
    } catch (const std::bad_alloc &) {
        ret = PLT_ERR_MEMORY;
    }
    if (ret)
        return ret;
    return Guarded(PLT_DB_NONE, [&](Store &store) -> uint32_t {
        Database *database;
        if (uint32_t failed = store.Create(NameFrom(name), database))
            return failed;
        database->content = std::move(content);
        if (id)
            *id = database->id;
        return 0;
    });
}

// The description counts only in a file that is whole, so all of it is read. A start asks for that of the same
// file again and again, and gets the last answer while the file is the same.
class LastDescription
{
public:
    uint32_t Read(const char *path, std::vector<uint8_t> &description)
    {
        std::lock_guard lock(mutex);
        const std::optional<Identity> asked = IdentityOf(path);
        if (!asked || asked != file) {
            file.reset();
            if (uint32_t ret = LoadDescription(path, last))
                return ret;
            file = asked;
        }
        description = last;
        return 0;
    }

private:
    using Identity = std::tuple<dev_t, ino_t, off_t, time_t, long>;

    // None for a file that has just been written: it may change once more within the same tick of the clock.
    static std::optional<Identity> IdentityOf(const char *path)
    {
        struct stat now;
        if (plt::Stat(plt::RealPath(path), now) != 0 || time(nullptr) <= now.st_ctim.tv_sec + 1)
            return std::nullopt;
        return Identity(now.st_dev, now.st_ino, now.st_size, now.st_ctim.tv_sec, now.st_ctim.tv_nsec);
    }

    std::mutex mutex;
    std::optional<Identity> file;
    std::vector<uint8_t> last;
};

} // namespace

// The content is taken as it is at this moment; writing it holds nobody up.
uint32_t PLT_StoreSave(uint32_t uiDbId, const char *szPath)
{
    if (!szPath)
        return PLT_ERR_NULL;
    std::string path = plt::RealPath(szPath);
    if (path.empty())
        return PLT_ERR_ARGUMENT;
    Busy busy;
    Content content;
    uint32_t ret = WithDatabase(uiDbId, [&](Store &, Database &database) -> uint32_t {
        content = database.content;
        return 0;
    });
    if (ret)
        return ret;
    try {
        ret = WriteFile(content, path);
    } catch (const std::bad_alloc &) {
        ret = PLT_ERR_MEMORY;
    }
    std::lock_guard lock(Store::Get().mutex);
    if (ret)
        NoteFailure(uiDbId, ret, __func__);
    else if (Database *saved = Store::Get().Find(uiDbId))
        saved->saveProgress = 100;
    return ret;
}

uint32_t PLT_StoreLoad(const char *szPath, const char *szDbName, uint32_t *puiDbId)
{
    return puiDbId ? Restore(szPath, szDbName, true, puiDbId) : PLT_ERR_NULL;
}

uint32_t PLT_ReadDesc(const char *szPath, uint8_t *pucDesc, uint32_t *puiLen)
{
    if (!szPath || !pucDesc || !puiLen)
        return PLT_ERR_NULL;
    try {
        static LastDescription &last = *new LastDescription;
        std::vector<uint8_t> description;
        if (uint32_t ret = last.Read(szPath, description))
            return ret;
        if (description.size() > *puiLen)
            return PLT_ERR_ARGUMENT;
        std::copy(description.begin(), description.end(), pucDesc);
        *puiLen = static_cast<uint32_t>(description.size());
        return 0;
    } catch (const std::bad_alloc &) {
        return PLT_ERR_MEMORY;
    }
}

uint32_t CMF_TPC_BkpPhy(uint32_t uiDbId, const char *pcFile)
{
    return PLT_StoreSave(uiDbId, pcFile);
}

uint32_t CMF_TPC_Restore(const char *pcFile, const char *pcDbName, const char *, uint32_t, void *, uint32_t, uint32_t)
{
    return Restore(pcFile, pcDbName, true);
}

uint32_t CMF_TPC_Restore_NotZip(const char *pcFile, const char *pcDbName, const char *, uint32_t, void *, uint32_t)
{
    return Restore(pcFile, pcDbName, false);
}

uint32_t CMF_DBRestoreFile(const char *pcFile, const char *pcDbName, const char *, uint32_t, void *, uint32_t)
{
    return Restore(pcFile, pcDbName, false);
}

uint32_t DB_Restore(const char *pcFile, const char *pcDbName)
{
    return Restore(pcFile, pcDbName, false);
}

uint32_t CMF_DBRestoreDB(const char *pcFile, const char *pcDbName)
{
    uint32_t ret = Restore(pcFile, pcDbName, false);
    return ret == PLT_ERR_NO_FILE ? PLT_DB_NO_APPLICATION_FILE : ret;
}

uint32_t CMF_TPC_RestoreWithMimCheck(const char *pcFile, const char *pcDbName, const char *, uint32_t, void *, uint32_t,
                                     uint32_t uiCid, uint32_t *puiOpenFailed)
{
    uint32_t ret = Restore(pcFile, pcDbName, true);
    if (puiOpenFailed)
        *puiOpenFailed = ret ? 1 : 0;
    if (ret)
        return ret;
    ret = CMF_VerifyMimVersion(pcDbName, nullptr, nullptr, uiCid);
    if (ret)
        CMF_TPC_DropDB(pcDbName, 1);
    return ret;
}

uint32_t MIM_DRM_RestoreWholeDb(const char *pcFile, const char *pcDbName, uint32_t, uint32_t *puiDbId, uint32_t)
{
    return PLT_StoreLoad(pcFile, pcDbName, puiDbId);
}

constexpr char APPLICATION_DATABASE[] = "PR_APPDATA";

void PLT_LockAppDatabase(bool bLocked)
{
    uint32_t id = PLT_DB_NONE;
    if (CMF_TPC_GetDBId(APPLICATION_DATABASE, &id) == 0)
        WithDatabase(id, [&](Store &, Database &database) -> uint32_t {
            database.locked = bLocked;
            return 0;
        });
}

uint32_t PLT_OpenAppDatabase(void)
{
    constexpr uint32_t ENV_APPLICATION_DATABASE = 2;
    char root[256];
    uint32_t id;
    if (uint32_t ret = QEB_GetCommonRootPath(root, sizeof root))
        return ret;
    CMF_TPC_DropDB(APPLICATION_DATABASE, 1);
    if (uint32_t ret = Restore((std::string(root) + "/data/baseinfo").c_str(), APPLICATION_DATABASE, false, &id))
        return ret;
    PLT_EnvSet(ENV_APPLICATION_DATABASE, id);
    return 0;
}

uint32_t CMF_GetMainAppdbFullPath(char *pcPath)
{
    constexpr size_t ROOM = 256;
    char work[ROOM];
    if (!pcPath)
        return PLT_ERR_NULL;
    if (uint32_t ret = QEB_GetSysWorkPath(work, sizeof work))
        return ret;
    std::string folder = std::string(work) + (std::string_view(work).ends_with('/') ? "" : "/") + "data/appdb/";
    if (!CMF_KEL_VFS_IsDirExist(folder.c_str()))
        if (uint32_t ret = KEL_CreateDir(folder.c_str()))
            return ret;
    return plt::Give(folder, pcPath, ROOM);
}
