// Model packages and the specification database: files whose records are added to the
// databases in use.
#include <algorithm>
#include <deque>
#include <filesystem>

#include "platform/database/database.h"
#include "platform/database/file.h"
#include "platform/model/model.h"
#include "platform/system/internal.h"

#include <zlib.h>

using namespace database;

namespace
{

// The debug folder lies inside the package folder, which is why PackagesIn has to leave it out by
// name.
constexpr char PACKAGES[] = "/usr/local/omu/model-packages", DEBUG_FOLDER[] = "debug-model",
               DEBUG_PACKAGES[] = "/usr/local/omu/model-packages/debug-model";
constexpr char MASTER[] = "mstdata", SPECIFICATION[] = "paf.dat";

struct Package {
    std::string name, folder;
};

// By name; a folder that does not exist has none. That of the packages for debugging is no package.
std::vector<Package> PackagesIn(const char *root)
{
    std::vector<Package> packages;
    std::error_code error;
    // The error codes keep the walk from throwing: a root that cannot be opened gives the end at
    // once, and so does a failed step. Each entry has a code of its own, so one that cannot be
    // looked at is left out and the walk goes on.
    for (std::filesystem::directory_iterator at(plt::RealPath(root), error), end; at != end; at.increment(error))
        if (std::error_code own; at->is_directory(own) && at->path().filename() != DEBUG_FOLDER)
            packages.push_back({at->path().filename(), at->path()});
    // A directory lists its entries in no fixed order. Sorting matters beyond looks: AddPackages
    // keeps the record that came first, so the name decides which package wins a key.
    std::sort(packages.begin(), packages.end(), [](const Package &a, const Package &b) { return a.name < b.name; });
    return packages;
}

// Adds the records of one database to another; tables that are missing there are made.
// `replace`: a record takes the place of the one with its key, else that one stays.
uint32_t AddRecords(const Content &from, Database &to, bool replace)
{
    for (const auto &[id, source] : from.tables) {
        // Tables are matched by number. The same name under a different number would leave two
        // tables of one name, so the whole addition is refused.
        if (!to.FindTable(id) && to.FindTable(source.layout->name))
            return PLT_ERR_EXISTS; // under another number
        // An existing table is left as it is; a new one starts empty and takes over the number and
        // layout of its source.
        auto [at, made] = to.content.tables.try_emplace(id);
        Table &table = at->second;
        if (made) {
            table.id = id;
            table.layout = source.layout;
        }
        // Rows are copied as raw bytes, so the fields must agree before the first one is taken
        // over. A table made just now passes in any case, having the source's own layout.
        if (!table.layout->SameFields(*source.layout))
            return PLT_ERR_ARGUMENT;
        View view;
        view.table = &table;
        for (Tree<Row>::Cursor row(source.rows.byKey); row.Get(); row.Next()) {
            // Insert is tried first even when replacing, and only its answer that the key exists
            // leads to Put. Without `replace` that answer means the present record stays, and it
            // is not passed on as a failure.
            uint32_t ret = view.Insert(row.Get()->Get()); // refuses what a file of the table could not hold
            if (ret == PLT_ERR_EXISTS && replace)
                view.Put(view.MakeRow(row.Get()->Get()));
            if (ret && ret != PLT_ERR_EXISTS)
                return ret;
        }
    }
    return 0;
}

// Adds that file of every package to the database.
uint32_t AddPackages(const char *root, const char *file, uint32_t db)
{
    for (const Package &package : PackagesIn(root)) {
        std::string path = package.folder + "/" + file;
        std::error_code error;
        if (!std::filesystem::exists(path, error) && !error)
            continue; // one that cannot be looked at fails below
        // Each package has a call of its own, in which its file is loaded and added. Packages that
        // come before a failing one have been dealt with by then; those behind it are not tried.
        uint32_t ret = WithDatabase(db, [&](Store &, Database &database) -> uint32_t {
            Content content;
            uint32_t failed = LoadFile(path.c_str(), false, content);
            return failed ? failed : AddRecords(content, database, false);
        });
        if (ret)
            return ret;
    }
    return 0;
}

uint32_t VersionOf(const std::vector<uint8_t> &description)
{
    // The version takes bytes 4 to 7, so at least 8 bytes are needed; a shorter description counts
    // as version 0. It is copied out because its place in the vector need not suit a uint32_t.
    constexpr size_t VERSION = 4;
    uint32_t version = 0;
    if (description.size() >= VERSION + sizeof version)
        memcpy(&version, &description[VERSION], sizeof version);
    return version;
}

// The version text of a master database's description.
uint32_t CopyVersion(const std::vector<uint8_t> &description, char *out)
{
    // `out` must have room for 240 bytes, as all of them are cleared. At most 239 are filled, so
    // the text always ends in a zero: of a 300-byte description 288 bytes are left behind the
    // start, and 239 are copied; of a 20-byte one, 8.
    constexpr size_t TEXT = 12, ROOM = 240;
    memset(out, 0, ROOM);
    if (description.size() > TEXT)
        std::copy_n(&description[TEXT], std::min(description.size() - TEXT, ROOM - 1), out);
    return 0;
}

} // namespace

// ---- Packages ---------------------------------------------------------------------------

uint32_t MIM_DRM_RestorePkgMaster(uint32_t, CFG_LOCAL_DATA *, uint32_t uiDebug)
{
    uint32_t master;
    if (uint32_t ret = CMF_TPC_GetDBId(MASTER, &master))
        return ret;
    // The debug packages are taken instead of the normal ones, not in addition to them.
    return AddPackages(uiDebug ? DEBUG_PACKAGES : PACKAGES, "master.dat", master);
}

uint32_t MIM_DRM_RestorePkgBaseRdb(uint32_t uiRdbId, uint32_t)
{
    return AddPackages(PACKAGES, "base.dat", uiRdbId);
}

uint32_t MIM_DRM_RestoreDebugPkgBaseRdb(uint32_t uiRdbId)
{
    return AddPackages(DEBUG_PACKAGES, "base.dat", uiRdbId);
}

uint32_t MIM_DRM_GetAllPkg(uint32_t *puiNum, MIM_DRM_PKG **ppstPkgs)
{
    if (!puiNum || !ppstPkgs)
        return PLT_ERR_NULL;
    std::vector<Package> packages = PackagesIn(PACKAGES);
    // A name or folder that would not fit together with its terminating zero is left out rather
    // than cut, so the count given back can be lower than the number of folders.
    std::erase_if(packages, [](const Package &package) {
        return package.name.size() >= sizeof(MIM_DRM_PKG::acName) ||
               package.folder.size() >= sizeof(MIM_DRM_PKG::aucData);
    });
    // With no packages the caller gets a null pointer and the count 0, and the call still
    // succeeds.
    MIM_DRM_PKG *block = nullptr;
    if (!packages.empty()) {
        auto bytes = static_cast<uint32_t>(packages.size() * sizeof(MIM_DRM_PKG));
        block = static_cast<MIM_DRM_PKG *>(CMF_MallocInit(nullptr, bytes, __FILE__, __LINE__));
        if (!block)
            return PLT_ERR_MEMORY;
    }
    for (size_t i = 0; i < packages.size(); ++i) {
        // std::string::copy writes no terminating zero; the end of both texts relies on the block
        // having been cleared when it was allocated.
        packages[i].name.copy(block[i].acName, packages[i].name.size());
        packages[i].folder.copy(reinterpret_cast<char *>(block[i].aucData), packages[i].folder.size());
    }
    *puiNum = static_cast<uint32_t>(packages.size());
    *ppstPkgs = block;
    return 0;
}

namespace
{

struct PackageRecord {
    std::string package;
    uint32_t index, stage, operation, result;
    QEB_SYSTIME start, end;
};

// What was done with packages.
struct PackageLog {
    std::mutex mutex;
    std::deque<PackageRecord> records;
};
PackageLog &TheLog()
{
    // Made at the first call; the language sees to it that threads arriving together get the same
    // finished object.
    static PackageLog log;
    return log;
}

} // namespace

uint32_t MIM_DRM_SavePkgInfoRec(uint32_t uiIndex, const char *pcPkgName, uint32_t uiStage, uint32_t uiOper,
                                const QEB_SYSTIME *pstStart, const QEB_SYSTIME *pstEnd, uint32_t uiResult)
{
    constexpr size_t KEPT = 256;
    if (!pcPkgName)
        return PLT_ERR_NULL;
    PackageLog &log = TheLog();
    std::lock_guard lock(log.mutex);
    // Times that are not given are stored as zeros. The name is copied, so the caller's text need
    // not outlive the call.
    log.records.push_back({pcPkgName, uiIndex, uiStage, uiOper, uiResult, pstStart ? *pstStart : QEB_SYSTIME{},
                           pstEnd ? *pstEnd : QEB_SYSTIME{}});
    // Each call adds one record, so taking one from the front is enough: the 257th pushes out the
    // first. The lock covers both steps.
    if (log.records.size() > KEPT)
        log.records.pop_front();
    return 0;
}

uint32_t MIM_DRM_IsTestSwitchOn(uint32_t)
{
    return 0;
}

uint32_t MIM_DRM_CheckRDBPkgVersionByDBID(uint32_t uiRdbId)
{
    uint32_t master;
    if (uint32_t ret = CFG_GetMasterDBID(&master, nullptr))
        return ret;
    return WithDatabase(uiRdbId, [&](Store &store, Database &database) -> uint32_t {
        // The master is looked up in the same store and during the same call, so both descriptions
        // are compared without leaving it in between.
        const Database *reference = store.Find(master);
        if (!reference)
            return PLT_DB_NO_DATABASE;
        // Only equality counts; an older version and a newer one give the same answer.
        bool same = VersionOf(database.content.description) == VersionOf(reference->content.description);
        return same ? 0 : PLT_ERR_OTHER_VERSION;
    });
}

// ---- The model's version and life -------------------------------------------------------

uint32_t MIM_LIB_Init(uint32_t uiMasterDbId, CFG_LOCAL_DATA *)
{
    return PLT_ModelLoad(uiMasterDbId);
}

uint32_t MIM_LIB_Destroy(CFG_LOCAL_DATA *)
{
    PLT_ModelUnload();
    return 0;
}

bool MIM_LIB_IsDuplicateRecord(uint32_t uiRet)
{
    return uiRet == PLT_ERR_EXISTS;
}

uint32_t CMF_GetMasterDbVersionByDBId(uint32_t uiMasterDbId, char *pcVersion)
{
    if (!pcVersion)
        return PLT_ERR_NULL;
    return WithDatabase(uiMasterDbId, [&](Store &, Database &database) {
        return CopyVersion(database.content.description, pcVersion);
    });
}

// The next start takes the file in the work path, else the one that came with the program.
uint32_t CMF_GetMasterDbVersion(char *pcVersion)
{
    char work[256], program[256];
    if (!pcVersion)
        return PLT_ERR_NULL;
    std::vector<std::string> files;
    // A path that cannot be found out only drops its candidate. The order of the list is the order
    // of preference.
    if (!QEB_GetSysWorkPath(work, sizeof work))
        files.push_back(std::string(work) + "/data/master");
    if (!QEB_GetProcessCurrentPath(program, sizeof program))
        files.push_back(std::string(program) + "/../reslink/mim/master");
    try {
        for (const std::string &file : files) {
            std::vector<uint8_t> description;
            // The first file that exists decides. If it cannot be read its error is returned, and
            // neither the next file nor the loaded master is asked.
            if (KEL_VFS_IsFileExist(file.c_str())) {
                uint32_t ret = LoadDescription(file.c_str(), description);
                return ret ? ret : CopyVersion(description, pcVersion);
            }
        }
    } catch (const std::bad_alloc &) {
        return PLT_ERR_MEMORY;
    }
    uint32_t master;
    // Reached only when none of the files exists: then the version comes from the master database
    // that is loaded.
    uint32_t ret = CFG_GetMasterDBID(&master, nullptr);
    return ret ? ret : CMF_GetMasterDbVersionByDBId(master, pcVersion);
}

// ---- Specification database -------------------------------------------------------------

namespace
{

// The CRC of the current specification database; it changes only when another one is loaded.
uint32_t g_uiSpecificationCrc = 0;

uint32_t CrcOfTables(const Content &content)
{
    uLong crc = 0;
    for (const auto &[id, table] : content.tables) {
        // The table's number goes in before its rows, so a table without records counts too.
        // Descriptions and definitions are not part of the value.
        crc = crc32_z(crc, reinterpret_cast<const uint8_t *>(&id), sizeof id);
        for (Tree<Row>::Cursor at(table.rows.byKey); at.Get(); at.Next())
            crc = crc32_z(crc, at.Get()->Data(), table.layout->length);
    }
    return static_cast<uint32_t>(crc);
}

} // namespace

bool MIM_LCS_IsNoneSpecDb(const char *pcName)
{
    return !pcName || !*pcName || strcmp(pcName, "default") == 0;
}

uint32_t MIM_LCS_SpecDBExpand(uint32_t)
{
    return WithDatabase(SPECIFICATION, [](Store &, Database &database) -> uint32_t {
        // Worked out once here and then kept, so that asking for it does not have to go over all
        // records again.
        g_uiSpecificationCrc = CrcOfTables(database.content);
        return 0;
    });
}

uint32_t MIM_LCS_GetSpecDBCrc(uint32_t *puiCrc)
{
    if (!puiCrc)
        return PLT_ERR_NULL;
    // The database itself is not read; going through WithDatabase means the value is given out
    // only when there is a specification database to enter the callback with.
    return WithDatabase(SPECIFICATION, [&](Store &, Database &) -> uint32_t {
        *puiCrc = g_uiSpecificationCrc;
        return 0;
    });
}

uint32_t MIM_LCS_MergeSpecDB2RDB(uint32_t uiRdbId, uint32_t, uint32_t, uint32_t, CFG_LOCAL_DATA *)
{
    return WithDatabase(SPECIFICATION, [&](Store &store, Database &specification) -> uint32_t {
        Database *running = store.Find(uiRdbId);
        // Here the incoming records win, unlike those of packages: a record of the specification
        // takes the place of one with the same key.
        return running ? AddRecords(specification.content, *running, true) : PLT_DB_NO_DATABASE;
    });
}
