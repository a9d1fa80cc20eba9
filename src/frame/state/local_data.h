// The component's local data: the one block of state that the component owns as a whole.
//
// Construction makes it, g_pstCfgThis points at it, and nearly every function takes it as
// its last argument. Only the framework's thread reads or writes it. What one folder alone
// keeps is in that folder's local.h.
#pragma once
#include "backup/backup_cb.h"
#include "backup/local.h"
#include "cfg.h"
#include "checkpoint/local.h"
#include "commit/local.h"
#include "debug/local.h"
#include "file/local.h"
#include "frame/entry/component_machine.h"
#include "frame/entry/test_scene.h"
#include "frame/peer/access_limit.h"
#include "frame/peer/cpu_limit.h"
#include "frame/peer/flow_control.h"
#include "frame/peer/peer_selection.h"
#include "frame/queue/message_context.h"
#include "frame/queue/queue.h"
#include "frame/queue/resend_queue.h"
#include "frame/state/config_policy.h"
#include "frame/state/domain.h"
#include "frame/state/vs_handle.h"
#include "frame/time/time_range.h"
#include "frame/time/timer.h"
#include "ha/local.h"
#include "query/local.h"
#include "rdm/local.h"
#include "restore/local.h"
#include "session/local.h"
#include "vs/local.h"

typedef uint32_t (*CFG_RECV_FUNC)(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

struct CFG_MSVERIFY_CB;

inline constexpr uint32_t CFG_PARTNER_DATA_READY = 4;       // of a partner's state
inline constexpr uint32_t CFG_DBMS_WAIT_FIRST_BUILDRUN = 3; // of DbmsState

struct CFG_LOCAL_DATA {
    PLT_LOCAL_HEAD stHead; // the platform reads these fields

    // Who we are
    uint32_t ThisPid;
    uint32_t ThisCid;
    uint32_t SemaPid;
    uint32_t SemaCid;
    uint32_t uiLrID;
    uint32_t LocID;
    uint32_t uiBoardId;
    uint32_t CompHandle; // starts every timer
    uint32_t uiVnfcId;
    uint32_t uiIsNps;
    CMF_MEM_HANDLE_TABLE stMemTable; // stHead.pvMem is its entry 6
    char szWorkPath[256];            // "data/" made absolute

    // The other board, and the partners
    uint32_t PeerPid;
    uint32_t PeerCid; // 0 none
    uint32_t uiPeerByteOrder;
    uint32_t uiDbmsCid;
    uint32_t uiCliCid;
    uint32_t CliPid;
    CFG_ECMSLT_CB stEcmSlt; // chooses the ECM for each request
    uint32_t DbmsState;
    uint32_t AdmState;
    uint32_t CliState;

    // States
    const CFG_COMP_FSM_ROW *pstCompFsm; // the state machine's table and its rows
    uint32_t uiCompFsmNum;
    uint32_t uiStateTicks; // how long the component is in its state
    uint16_t CompState;
    uint16_t PeerCompState;
    uint8_t bOverLoad;    // from an overload notice of the platform until its end
    uint8_t ucOldStandby; // from the construction until a batch brings a copy of the running database
    uint8_t ucFullSync;   // a full synchronisation runs
    CFG_BACKUP_CB stBackupCb;
    uint32_t uiIssuState; // in-service upgrade: 0 none, 2 to 5 while one runs
    uint32_t uiIssuSubState;
    uint32_t uiSlaveAdmIssuReady;
    uint32_t uiIssuSubStateFlag;
    uint32_t uiIssuCfgLock;
    uint32_t enSchMode;     // CFG_SCH_*
    uint32_t ConfigSchMode; // 0 no-wait, 1 wait, 2 invalid
    CFG_CONFIG_POLICY_REC stPolicy;

    // Messages, queues and timers
    uint32_t MsgTrsID;
    uint32_t TmrNameID;
    DLL_LIST stTimerList; // CFG_TIMER_REG_NODE; its uiCount is the displays' TimerCounter
    uint16_t QueueNum;
    CFG_MSG_QUEUE *pstWaitQueue;
    uint16_t SmtQID;
    uint16_t APPCfgDataQID;
    uint16_t usAutoExecQID;
    SDC_DISPATCHER *pstDispatcher; // may take a message before the component does
    CFG_RECV_FUNC CompRecv;        // runs a queued message as if it had just arrived
    void *pvCoInst;                // component-to-component connections
    CFG_MSG_POOL stMsgPool;        // messages that wait for a connection
    VEC_VECTOR *pstCocketVec;      // CFG_COCKET_NODE
    FLOWLOG_CB stFlowLog;
    uint64_t ullShareWaitStamp; // since when the shared queue waits; 0 unset
    uint64_t ullLastQueueDump;
    CFG_NAMED_DATA stReplayed; // of the queued request that runs just now

    CFG_CTRLFLOW_CB stCtrlFlow;
    uint32_t uiRelQueueNum;
    CFG_REL_QUEUE *pstRelQueue; // requests that may be sent again
    CFG_TIMER stRelAgingTimer;
    CFG_CPULIMIT_CB stCpuLimit;
    CFG_ACCESS_CPULIMIT_CB stAccessLimit;

    // Sessions
    uint16_t StartSsnID;
    uint16_t SsnWindowSize;
    uint16_t UserSsnCounter;
    uint16_t ConNum;
    uint16_t SysTempSsnCounter;
    uint16_t ResvSsnCounter;
    uint16_t UnUserSsnCount;
    uint32_t MaxUserSsnNum;
    uint32_t MaxCommSsnNum;
    uint32_t MaxDefSsnNum;
    uint32_t MaxSsnNum;
    CFG_SCRIPT_LOCK stScriptLock;
    uint16_t usDataReadySsnId; // waits for the DBMS, or restores a checkpoint; 0xFFFF none

    // Domains and what each virtual system has
    uint32_t uiSupportVs; // the product knows virtual systems
    uint32_t uiVsMode;    // nonzero: every virtual system has its own control block
    DLL_LIST stVrList;    // CFG_VR_CTRL_CB; its uiCount is the displays' VrNum
    DLL_LIST stOsNodeList;
    CFG_VS_HANDLES<CFG_ROLLBACK_HANDLE> stRollback;
    CFG_VS_HANDLES<CFG_CLEAR_PART_CB> stClearPart;
    CFG_VS_HANDLES<CFG_TESTRUN_HANDLE> stTestrun;
    CFG_VS_HANDLES<CFG_VS_SAVECKP_NODE> stSaveCkp;

    // Application transactions
    DLL_LIST stAppTransList;
    DLL_LIST stSubTransList;

    // Named timers
    CFG_TIMER stLongTimeTimer;
    CFG_TIMER stMassLogTimer;
    CFG_TIMER *pstCfgChgTrapTimer;
    CFG_TIMER stBuildrunCliTimer;
    CFG_TIMER stDbmsDatareadyTimer;
    CFG_TIMER stFirstBuildrunLongTimer;
    CFG_TIMER stFirstBuildrunDelayTimer;
    CFG_TIMER stBuildrunDelayTimer;
    CFG_TIMER stCliNotifyTimer;
    CFG_TIMER stDelCrapCkpTimer;
    CFG_TIMER stVerifyDbTimer;
    CFG_TIMER stInnerActTimer;
    CFG_BASE_TIMER stEcmDataReadyTimer;
    DLL_LIST stSessionHoldList; // CFG_SESSION_HOLD
    uint32_t uiFirstBuildrunExpired;
    uint32_t uiFirstBuildrunDelayExpired;
    uint32_t uiCliNotifiedFirstBuildrun;
    uint32_t uiLongTick;
    uint32_t uiReadyTick; // long-time ticks until the system counts as ready, up to 181

    // Start-up and restore
    uint32_t CurrStartupPolicy; // CFG_STARTUP_POLICY
    uint32_t uiFinalRestoreType;
    uint8_t ucIsFirstBuildRun; // bit 0 the first build-run is due
    uint8_t ucRestoreFlags;    // bit 0 second restore running, bit 1 finished
    uint32_t isCfg2dbRestore;
    uint32_t uiDepDbId;     // the depository's database
    DLL_LIST stDbStateList; // CFG_DB_STATE_REC; not empty while configuration data are deleted
    uint8_t DcnStartupMode;

    // Configuration identifiers and what changed
    uint32_t uiConfigID;
    uint32_t uiSyncDiffConfigID; // as of the last save or restore; synchronisation starts from here
    uint8_t SynCfgIdConfigFlag;  // 1: somebody synchronises from here, so commits keep their differences
    char *pszCfgFlow;            // 800 bytes of "%u,%u,%u" joined by ";"
    uint8_t ucFlowNote;
    uint32_t auiFlowNote[2];
    uint32_t uiSavePolicy;

    // Time ranges; null on the standby
    CFG_TRNG_CB *pstTrng;

    // Logs, traces, verification
    CFG_VERIFY_MOCK stVerifyMock;
    SMP_PERF_REC *pstPerfTrace;
    void *hMassLog;
    uint32_t uiFileLogId;
    DLL_LIST stPktTraceList; // its uiCount is the displays' NodeCounter
    DLL_LIST stDbmsErrList;
    CFG_MSVERIFY_CB *pstMsVerify;

    CFG_SESSION_LOCAL stSession;
    CFG_BACKUP_LOCAL stBackup;
    CFG_COMMIT_LOCAL stCommit;
    CFG_QUERY_LOCAL stQuery;
    CFG_FILE_LOCAL stFile;
    CFG_RESTORE_LOCAL stRestore;
    CFG_CHECKPOINT_LOCAL stCheckpoint;
    CFG_HA_LOCAL stHa;
    CFG_VS_LOCAL stVs;
    CFG_RDM_LOCAL stRdm;
    CFG_DEBUG_LOCAL stDebug;
};
static_assert(offsetof(CFG_LOCAL_DATA, stHead) == 0 && sizeof(PLT_LOCAL_HEAD) == 32);

inline constexpr uint32_t CFG_SCH_READ_FIRST = 1;
inline constexpr uint32_t CFG_SCH_WRITE_FIRST = 2;

extern "C" {

// Drops the information that the platform has left in the local data while a message was
// handled.
void CFG_FreeMimlibInfoItem(CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Who the component is, and every field whose start value is not 0, in a zeroed block.
void SetStartValues(CFG_LOCAL_DATA *pstLocal, uint32_t uiPid, uint32_t uiCid);

// The component is known by two numbers.
inline bool IsOwnId(uint32_t uiId, const CFG_LOCAL_DATA *pstLocal)
{
    return uiId == pstLocal->ThisPid || uiId == pstLocal->ThisCid;
}

inline bool IsActiveBoard(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stBackupCb.HaRole == CFG_HA_ROLE_MASTER;
}
