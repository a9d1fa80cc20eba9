// A configuration domain, named by a logical system and a virtual system, and all that the
// component keeps in memory for it.
#pragma once
#include "cfg.h"
#include "file/domain.h"
#include "session/lock_cb.h"

struct CFG_VS_RESTORE_ENV;

#pragma pack(push, 1)
// Where a change came from.
struct CFG_TERMINAL_ADDR {
    uint32_t uiIpv4;
    uint8_t aucIpv6[16];
    uint8_t ucIsIpv6;
};

// How the domain was restored, as a query returns it.
struct CFG_RECOVER_INFO {
    uint8_t ucType;   // 1 a startup file was found, 2 the default configuration served, 3 after a reset
    uint8_t ucResult; // CFG_RECOVER_RESULT, 0 to 8
    char szFile[256];
    uint32_t uiFromText; // 1: the board started from text; set when the record is asked for
};
#pragma pack(pop)
static_assert(sizeof(CFG_TERMINAL_ADDR) == 21 && sizeof(CFG_RECOVER_INFO) == 262);

// A change of the running configuration that network management has not been told yet.
struct CFG_RUNNING_CHANGE {
    uint32_t uiPending;
    uint32_t uiBySystem;
    uint16_t usSessionId;
    char szUserName[254];
    CFG_TERMINAL_ADDR stTerminal;
    uint16_t usAgentType;
};

// What runs, when it has no checkpoint yet: whose it is, and since when.
struct CFG_ONE_PHASE_INFO {
    // 0: it has one. 1: edits in one stage, which go with the commit before them. More: one, and the commits and rollbacks
    // that have found no room for their checkpoints.
    uint32_t uiOnePhase;
    CMF_DATETIME stTime;
    char szUserName[254];

    uint32_t Commits() const { return uiOnePhase ? uiOnePhase - 1 : 0; }
};

struct CFG_VR_CTRL_CB {
    DLL_NODE stNode;
    uint32_t uiLrID;
    uint32_t uiVrID; // 0: the logical system itself
    char szSysName[247];
    uint32_t uiVsMode; // 1 detached: has its own configuration
    uint32_t bLsBackupPafRestore;
    uint32_t bBackupStartupFileUsed;
    char VsMMBFirstStartupFile[256];
    char VsMMBFirstBackupStartupFile[256];
    CFG_VS_RESTORE_ENV *pstRestoreEnv;

    CFG_QVCM_CB stQvcm;
    CFG_AUTOSAVE_CB stAutoSave;

    CFG_RECOVER_INFO stRecover;
    uint32_t VsCreateEvt; // 1 a commit, 2 a restore; 0xFFFFFFFF not created
    uint32_t VsStartEvt;

    CFG_BACKUP_CYCLE_CB stCycleBackup;
    CFG_LOCK_CB stCfgLock;

    uint32_t MagicID;
    QEB_SYSTIME ConfigBaseLineTime;
    uint32_t VsLastTrapConfigID;
    uint16_t UserSsnCounter;
    uint16_t VsRestoreSession;

    // Wait queues; CFG_QUEUE_NONE where the domain uses those of its logical system.
    uint16_t MsgShQID;
    uint16_t MsgExQID;
    uint16_t WaitQID;
    uint16_t HaQID;
    uint16_t AppQID;
    uint16_t CmtQID;
    uint16_t SsnExQID;
    uint16_t EditQID;
    uint16_t TmpltQID;

    uint16_t LsState; // 2 text configuration is to be replayed, 3 restored
    uint32_t CliID;
    char LsStartupFile[256]; // a full path
    uint16_t MaxNumStp;
    uint16_t MaxNumCkp;
    uint8_t DatStart;
    uint16_t VsKeyCheckCounter;

    DLL_LIST stSyncTransList; // its uiCount is the displays' VsSyncTransNum
    DLL_LIST stSyncAtomList;  // its uiCount is the displays' VsSynAtomNum

    uint32_t uiVsChangeLsConfig; // a virtual system changed its logical system's configuration
    uint32_t uiRestorePointFrom;
    uint32_t uiRestorePointTo;
    uint32_t uiDbFileRestoreType;
    uint32_t uiRestoreType; // CFG_RESTORE_TYPE
    uint32_t VsRestoreResultBeforeDefTxt;

    CFG_RUNNING_CHANGE stRunningChange;
    uint32_t uiNextStartupModified;
    CFG_STARTUP_LOCK stStartupLock;
    uint32_t uiLastChangedTick; // system up-time in 10 ms
    uint32_t uiLastSavedTick;

    uint32_t bIsQuickRestore;
    uint32_t IsMergeDefCfgRestore;
    uint32_t IsStartupDefCfgRestore;

    uint16_t InnerActQID;
    HASH_TABLE *pstWaitClassTbl; // CFG_INNERACT_CLASS_NODE by class
    CFG_ONE_PHASE_INFO stOnePhase;
    DLL_LIST stInnerActDbgList; // CFG_INNERACT_DBG_NODE
    DLL_LIST stCfgChgTimeList;
};

inline constexpr uint32_t CFG_DOMAIN_MAGIC_BASE = 0xA0B0C0D0;

extern "C" {

// The control block of a domain; null when there is none. Real: exactly these identifiers.
// Lr: the logical system's own block, whatever virtual system is given. ByMode: the one that
// holds the virtual system's configuration, its own or the logical system's.
CFG_VR_CTRL_CB *CFG_GetRealVrCtrlCB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
CFG_VR_CTRL_CB *CFG_GetLrCtrlCB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
CFG_VR_CTRL_CB *CFG_GetVrCtrlCBByMode(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_MakeDomainMagicID(uint32_t uiLrID, uint16_t usVrID, uint32_t *puiMagicID, CFG_LOCAL_DATA *pstLocal);

// Whether another virtual system is changing the logical system's configuration, and which.
bool CFG_IsOtherVsChangeLsConfig(uint32_t uiVrID, uint32_t *puiOtherVrID, CFG_LOCAL_DATA *pstLocal);
void CFG_ResetVsChangeLsConfig(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// What the domain was started from, and the startup file that a virtual system gets of it.
bool CFG_IsRestoredFromDbByLr(CFG_LOCAL_DATA *pstLocal, uint32_t uiVrID);
uint32_t CFG_IsNullOrBuildrunStart(uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiFlag, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsCanUseRelDbStarup(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CopyStartupFile(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// How the last restore of a domain ended. Results above 8 are stored as 5. Null without domain.
CFG_RECOVER_INFO *CFG_GetVsRecoverInfo(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
void CFG_InitVsRecoverInfo(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetVsRecoverRst(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
