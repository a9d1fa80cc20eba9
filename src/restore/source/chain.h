// Restores the running database of a domain from the best source there is. One that fails may name the type to go
// on with. What each event makes of the next start is told in file/startup/point_base.h; this is where it stands.
//
// What a start goes by                       where it stands               who writes it
//   the startup file's name                  data/qebfile.ini              by choice: ChooseNextStartupFile; else, at a
//                                                                          start or on a standby, CFG_UpdateNextStartupFile
//   the same, where the product keeps it     the product                   the product, and that function
//   the startup mode                         data/qebfile.ini              file/startup/startup_mode.h
//   a start of another kind, once            board.ini, "restore_mode"     the operator
//   the base of the points; 0: none counts   box/cfgdiff_mng.dat           file/startup/ by its table; a standby's batch
//   what runs, if the points build on that   box/running.dat               file/startup/running_store.h
//   whether somebody has chosen that file,   data/qebfile.ini              file/startup/choice.h
//     or has deleted it
//   a choice that was under way              box/startup.note              ChooseNextStartupFile
//   a store that takes the place of all      box/running.alone             file/startup/running_store.h
//     points
//   what a standby had before its fill;      box/own.list                  file/startup/own_start.h
//     it takes its place before all else
//   a trial that nobody has confirmed        box/trial.note                TellPointsOfTrial
//   which change, save and text it is of     each database                 each save
//   which files the database holds already   data/qebfile.ini, "VS_n"      vs/held_file.h
//   which files are of an earlier system     data/qebfile.ini, "VS_n"      vs/birth.h
//   a start cut off, and files that wait     data/qebfile.ini              vs/waiting_files.h
//
// The product's word is recorded first (file/startup/boot_startup.h). Then the file is chosen and checked
// (file/startup/restore_startup.h). What runs comes from its store, if there is one. Otherwise the sources are tried in
// the order of the table below until one has made the running database. On top of a database CFG_RestoreVRDBEnd puts
// the points, which are the commits since its save; a text is replayed as a whole (restore/replay/). Virtual systems
// with files of their own follow (vs/startup_source.h).
#pragma once
#include "cfg.h"
#include "frame/state/domain.h"

// What a domain was, or is to be, restored from.
enum CFG_RESTORE_TYPE : uint32_t {
    CFG_RESTORE_FROM_INVALID = 0,
    CFG_RESTORE_FROM_CFG2DB = 1, // a database translated from text
    CFG_RESTORE_FROM_RELDB = 2,  // the database beside a text file
    CFG_RESTORE_FROM_DB = 3,
    CFG_RESTORE_FROM_DATDB = 4, // the database inside a .dat file
    CFG_RESTORE_FROM_DATTEXT = 5,
    CFG_RESTORE_FROM_TEXT = 6,
    CFG_RESTORE_FROM_DEVICEDB = 7, // the default configuration as a database
    CFG_RESTORE_FROM_DEF_TEXT = 8,
    CFG_RESTORE_FROM_NULL = 9, // empty; also "not restored yet"
};

enum CFG_RECOVER_RESULT : uint32_t {
    CFG_RECOVER_OK = 0,
    CFG_RECOVER_WARNING = 1,
    CFG_RECOVER_OPEN_FAILED = 2,
    CFG_RECOVER_FILE_NOT_EXIST = 3,
    CFG_RECOVER_VERIFY_FAILED = 4,
    CFG_RECOVER_UNKNOWN = 5,
    CFG_RECOVER_DAT_DB = 6,
    CFG_RECOVER_CLI_UNAVAIL = 7,
    CFG_RECOVER_NONE = 8, // nothing recorded; counts as success
};

// ucType of a domain's recover information.
enum CFG_RECOVER_STATE : uint8_t {
    CFG_RECOVER_STATE_DB = 0,
    CFG_RECOVER_STATE_FILE = 1,
    CFG_RECOVER_STATE_DEFAULT = 2,
    CFG_RECOVER_STATE_INIT = 3,
};

// From no more than the startup file's text says.
inline bool IsTextType(uint32_t uiType)
{
    return uiType == CFG_RESTORE_FROM_CFG2DB || uiType == CFG_RESTORE_FROM_DATTEXT || uiType == CFG_RESTORE_FROM_TEXT;
}

inline bool IsDatabaseType(uint32_t uiType)
{
    return uiType == CFG_RESTORE_FROM_RELDB || uiType == CFG_RESTORE_FROM_DB || uiType == CFG_RESTORE_FROM_DATDB;
}

// How the board starts: CurrStartupPolicy of the local data. With "build-run" the command line
// replays text after construction.
enum CFG_STARTUP_POLICY : uint32_t {
    CFG_STARTUP_NORMAL_DB = 0,
    CFG_STARTUP_NORMAL_BUILDRUN = 1,
    CFG_STARTUP_INNER_BUILDRUN = 2,
    CFG_STARTUP_SMALLSYS_NORMAL = 3,
    CFG_STARTUP_SMALLSYS_BUILDRUN = 4,
    CFG_STARTUP_INVALID = 5,
};

// usStartupType: the kind in the low four bits, and a flag.
inline constexpr uint16_t CFG_STARTUP_TYPE_MASK = 0x000F;
inline constexpr uint16_t CFG_STARTUP_TYPE_FILE = 1;
inline constexpr uint16_t CFG_STARTUP_TYPE_DEFAULT = 3;
inline constexpr uint16_t CFG_STARTUP_TYPE_NULL = 4;    // no usable startup file
inline constexpr uint16_t CFG_STARTUP_TYPE_CFG = 0x020; // text or .dat, not a plain database

// LsState of the domain, and usVrState of the context.
inline constexpr uint16_t CFG_LS_BUILDRUN = 2; // the command line has to replay text
inline constexpr uint16_t CFG_LS_RESTORED = 3;

// The restore of one domain, from its begin to its end.
struct CFG_RESTORE_CTX {
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint32_t uiMasterDbId;
    uint16_t usVrState; // 0, CFG_LS_BUILDRUN or CFG_LS_RESTORED
    uint16_t usStartupType;
    char szRdbName[16];
    uint32_t uiFileVerify; // what the check of the startup file found
    char szStartupFile[128];
    char szNextPath[256];    // that file in the main area
    char szNextBakPath[256]; // and in the backup area; empty without one
    char szRelDbPath[256];
    char szDatDbPath[256];   // unpacked from a .dat file
    char szDatTextPath[256]; // likewise
    CFG_VR_CTRL_CB *pstVrCb;
    CFG_RECOVER_INFO *pstRecover; // of pstVrCb
    uint32_t uiFinalType;         // CFG_RESTORE_TYPE of the source that worked
    uint32_t uiRetryType;         // a source that failed wants the chain to go on here; 0 the next one
};
static_assert(offsetof(CFG_RESTORE_CTX, uiFinalType) == 1464); // where CFG_UpdateStartupMode reads it

// What the startup file is; both are no when there is no usable one.
inline bool IsTextStartup(const CFG_RESTORE_CTX &stCtx) // text or .dat
{
    return (stCtx.usStartupType & CFG_STARTUP_TYPE_MASK) != CFG_STARTUP_TYPE_NULL &&
           (stCtx.usStartupType & CFG_STARTUP_TYPE_CFG);
}
inline bool IsDatabaseStartup(const CFG_RESTORE_CTX &stCtx)
{
    return (stCtx.usStartupType & CFG_STARTUP_TYPE_MASK) != CFG_STARTUP_TYPE_NULL &&
           !(stCtx.usStartupType & CFG_STARTUP_TYPE_CFG);
}

inline constexpr char CFG_SEC_UPGRADE_FILE[] = "data/sec_upgrade";

extern "C" {

// A source: 0 when the running database stands.
typedef uint32_t CFG_RESTORE_SOURCE_FN(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
typedef CFG_RESTORE_SOURCE_FN *CFG_RESTORE_SOURCE;

#pragma pack(push, 4)
struct CFG_RESTORE_EXEC_ENTRY {
    uint32_t uiType;
    uint32_t uiSecond; // the same
    CFG_RESTORE_SOURCE pfn;
};
#pragma pack(pop)
// In the order of their types, but for a translation. It stands for the text, so it comes right before that: the other
// databases hold what was committed since the save.
extern const CFG_RESTORE_EXEC_ENTRY g_astMasterCfgRestoreVrDBExecTbl[9];

extern const CFG_VALUE_TEXT g_astCfgRestoreTypeDescrMap[10];
extern const CFG_VALUE_TEXT g_astCfgRestoreResultDescrMap[9];
extern const char *const g_apszCfgStartupPolicyName[6]; // by CFG_STARTUP_POLICY

// The whole restore. A virtual system is restored elsewhere: 0 at once.
uint32_t CFG_RestoreVRDB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// Its steps. After a good begin the context is the caller's, until a good end frees it.
uint32_t CFG_RestoreVRDBPreProc(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreVRDBBegin(uint32_t uiLrID, uint32_t uiVrID, CFG_RESTORE_CTX **ppstCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreVRDBExec(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreVRDBEnd(CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);

// The source of a row, and *puiPriority becomes the next row; null behind the last one.
CFG_RESTORE_SOURCE CFG_RestoreVRDBExecFuncGetNext(uint32_t *puiPriority, CFG_LOCAL_DATA *pstLocal);

// For products: what follows a start that failed with this type.
uint32_t CFG_RestoreVRDBRollBack(uint32_t uiRestoreType, CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);

// Brings the database up to the last commit, when commits are saved at once.
uint32_t CFG_MergeConfigPoint2RDBproc(CFG_RESTORE_CTX *pstCtx, uint32_t uiLrID, uint32_t uiVrID,
                                      CFG_LOCAL_DATA *pstLocal);

// Remembers that the software has changed since the last start.
uint32_t CFG_CreateSecUpgradeFileWhenUpgrade(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_WriteSecUpgradeFile(const char *szPath, const void *pvData, uint32_t uiLen);

uint32_t CFG_RollbackWhenCfgStartup(CFG_LOCAL_DATA *pstLocal); // always 0
bool CFG_IsSystemRestoreFromBackupFile(const CFG_RESTORE_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);

void CFG_PrintRestoreStartupInfo(const CFG_RESTORE_CTX *pstCtx);
void CFG_PrintEnvForIniFile(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// A start that replays text.
inline bool IsBuildrunPolicy(uint32_t uiPolicy)
{
    return uiPolicy == CFG_STARTUP_NORMAL_BUILDRUN || uiPolicy == CFG_STARTUP_INNER_BUILDRUN ||
           uiPolicy == CFG_STARTUP_SMALLSYS_BUILDRUN;
}
