// The product's configuration policies: one record, kept in the local data as it is stored.
//
// It is the row "extpolicy" of the model. What is marked "product" is read once, from the row that
// the product ships; all else follows the configuration.
#pragma once
#include "cfg.h"

// Of ucDatContent: what a save writes beside, or in the place of, the text.
inline constexpr uint8_t CFG_DAT_ALWAYS_DATABASE = 1, CFG_DAT_JUST_DATABASE = 2;

#pragma pack(push, 1)
struct CFG_CONFIG_POLICY_REC {
    uint8_t ucMode;
    uint16_t usDelStartupMinutes; // how long automatic saves rest after the startup file was deleted ...
    uint16_t usDelStartupCount;   // ... both nonzero, or the protection is off
    uint16_t usNetStartupMinutes; // the same after a file was fetched as startup file
    uint16_t usNetStartupCount;
    char szDefStartupFile[64]; // "qebcfg.zip" unless the product says otherwise
    uint8_t ucFlags73;
    uint8_t ucFlags74;         // bit 0: clearing part of the configuration asks the startup lock first
    uint8_t ucFlags75;         // bit 1: application databases are saved slot by slot
    uint8_t ucStartupSaveMode; // bit 0: SavesEachCommit
    uint32_t uiTime77;
    uint32_t uiTime81;
    uint8_t ucCkpSavePolicy;
    uint8_t ucDatContent;    // 2: a .dat startup file holds just the database
    uint8_t ucFlags87;       // bit 4: the interval of automatic saves is adjusted
    uint8_t ucRestoreReboot; // bit 0: the first failed start from a startup file restarts the board
    uint32_t uiValue89;
    uint32_t uiValue93;
    uint8_t ucPdtStartup;      // bit 0: the product names the startup file
    uint8_t ucDiffDbParameter; // of the configuration points
    uint8_t ucFlags99;         // bit 4: build-run text without its header; bit 5: longer wait for checkpoints
    uint8_t ucFlags100;        // bit 0: keep the security context of the backup area's startup file
    uint8_t ucEmptyStart;      // 1: a start without configuration counts as one from a database
    uint32_t uiScriptAging;
    uint32_t uiValue106;
    uint32_t uiValue110;
    uint32_t uiEditCfgLock; // product: not 0, an edit holds the configuration lock until its commit
    uint32_t uiValue118;
    uint32_t uiEcmMultiInstance; // product: not 0, further ECMs take their turns
    uint32_t uiFlags126;         // bit 6: tips about unsaved configuration at login
    uint8_t ucProductFeature;    // product: CFG_FEATURE_*
    uint8_t ucReserved131;
};
#pragma pack(pop)
static_assert(sizeof(CFG_CONFIG_POLICY_REC) == 132);
static_assert(offsetof(CFG_CONFIG_POLICY_REC, szDefStartupFile) == 9 &&
              offsetof(CFG_CONFIG_POLICY_REC, ucCkpSavePolicy) == 85);
static_assert(offsetof(CFG_CONFIG_POLICY_REC, ucFlags99) == 99 && offsetof(CFG_CONFIG_POLICY_REC, uiFlags126) == 126);

inline constexpr uint8_t CFG_FEATURE_EARLY_COMMIT = 0x01;     // CommitsGoBeforeBuildrun
inline constexpr uint8_t CFG_FEATURE_DETAILED_BUSY = 0x02;    // a refusal says what the system is busy with
inline constexpr uint8_t CFG_FEATURE_RESERVED_NO_SAVE = 0x04; // commits of reserved sessions start no save
inline constexpr uint8_t CFG_FEATURE_FIRST_SAVE = 0x20;       // the startup file is saved once after each start

// Every commit is kept as a configuration point: saves are incremental.
inline bool SavesEachCommit(const CFG_CONFIG_POLICY_REC &stPolicy)
{
    return stPolicy.ucStartupSaveMode & 1;
}
// A commit does not wait for the first build-run after a start: it puts that off.
inline bool CommitsGoBeforeBuildrun(const CFG_CONFIG_POLICY_REC &stPolicy)
{
    return stPolicy.ucProductFeature & CFG_FEATURE_EARLY_COMMIT;
}
// The product names the startup files, and they are not copied between boards.
inline bool ProductChoosesStartup(const CFG_CONFIG_POLICY_REC &stPolicy)
{
    return stPolicy.ucPdtStartup & 1;
}

// The numbered policies of CFG_GetCfgPolicyByType (the rows "cfgpolicy" of the model), and values of the record.
inline constexpr uint32_t CFG_POLICY_DISK_RESERVE = 3;
inline constexpr uint32_t CFG_POLICY_REPLAY = 4; // not 0: text is replayed even without a device file
inline constexpr uint32_t CFG_POLICY_BUILDRUN_WAIT = 8;
inline constexpr uint32_t CFG_POLICY_FIRST_BUILDRUN_MS = 15;
inline constexpr uint32_t CFG_POLICY_VS_RESTORE_NO_LOCK = 32;
inline constexpr uint32_t CFG_POLICY_SAVE_STOPPED_VS = 33;
inline constexpr uint32_t CFG_POLICY_SECOND_RECORD = 34;
inline constexpr uint32_t CFG_POLICY_TELL_APPLICATIONS = 37;
inline constexpr uint32_t CFG_POLICY_RESET_MODE = 45;
inline constexpr uint32_t CFG_POLICY_SYNC_MEMORY_LIMIT = 46;
inline constexpr uint32_t CFG_POLICY_CHOOSE_ECM = 47;
inline constexpr uint32_t CFG_POLICY_DETECT_UNSAVED = 48;
inline constexpr uint32_t CFG_POLICY_BUILDRUN_ON_UPGRADE = 50;
inline constexpr uint32_t CFG_POLICY_CONFIG_ON_ISSU = 52;
inline constexpr uint32_t CFG_POLICY_VERIFY_DATABASES_ONLY = 58;
inline constexpr uint32_t CFG_POLICY_ALARM_CAUSE = 59;
inline constexpr uint32_t CFG_POLICY_APPDATA_REQUESTS = 60;
inline constexpr uint32_t CFG_POLICY_NETCONF_EDITS_FREELY = 61;
inline constexpr uint32_t CFG_POLICY_EDIT_MEMORY = 63;
inline constexpr uint32_t CFG_POLICY_WAIT_FOR_CPU = 65;
inline constexpr uint32_t CFG_POLICY_KEEP_CONFIG_ID = 67;
inline constexpr uint32_t CFG_POLICY_ANY_SENDER = 70;
inline constexpr uint32_t CFG_POLICY_RESTORE_ALARM = 72;
inline constexpr uint32_t CFG_POLICY_QUIET_UPGRADE = 73;
inline constexpr uint32_t CFG_POLICY_SPARING =
    80; // 1: time ranges by subscription, updates held, no save beside a commit
inline constexpr uint32_t CFG_POLICY_APPDB_MODE_STAYS = 84;
inline constexpr uint32_t CFG_POLICY_OWNER_ONLY = 91;
inline constexpr uint32_t CFG_POLICY_CHECK_AREAS = 92; // not 0: the copies in both areas are checked
inline constexpr uint32_t CFG_POLICY_STARTUP_ENV = 95; // 1: the current startup file is the product's matter, too
inline constexpr uint32_t CFG_POLICY_CHECK_BACKUP = 97;
inline constexpr uint32_t CFG_POLICY_DATA_FILE = 98;
inline constexpr uint32_t CFG_POLICY_NO_CHANGE_RECORD = 100;
inline constexpr uint32_t CFG_POLICY_FLAG_LOGIN_TIPS = 0x40; // of uiFlags126
inline constexpr uint8_t CFG_CKP_POLICY_NONE = 2; // of ucCkpSavePolicy: no checkpoints, also none on the standby
inline constexpr uint8_t CFG_CKP_POLICY_ALL = 3;  // one-stage edits get theirs, too
inline constexpr uint32_t CFG_SPEC_VIRTUAL_SYSTEMS = 0x08148004; // values of the adaptation file
inline constexpr uint32_t CFG_SPEC_VS_MODE = 0x08148005;

extern "C" {

// What the policies decide. The two about a stored record read it anew and are no on failure.
bool CFG_DefCfgFileIsDat(CFG_LOCAL_DATA *pstLocal);
bool CFG_SaveDatJustContainDbPolicyIsEnable(CFG_LOCAL_DATA *pstLocal);
// For other components, which write that text.
bool CFG_BuildrunAllWithouAutotHeaderInfo(CFG_LOCAL_DATA *pstLocal);

// Whether an edit takes the configuration lock, and whether a session's commits start saves.
bool CFG_IsEditConfigLock(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
bool CFG_SessionCanTriggeSave(const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_GetSavePolicy(CFG_LOCAL_DATA *pstLocal);
void CFG_SetSavePolicy(uint32_t uiPolicy, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
