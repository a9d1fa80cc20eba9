// The component's local data: the one block of state that the component owns as a whole.
//
// Construction makes it, g_pstCfgThis points at it, and nearly every function takes it as
// its last argument. Only the framework's thread reads or writes it. What one folder alone
// keeps is in that folder's local.h.
//
// Here and there, each field stands under the name of who writes it: a folder, or a file of one.
// Beside these, SetStartValues gives the first value and the destruction releases what is held.
// "Mirrored" means that on a standby backup/ writes the field, with the active board's value.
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
#include "platform/log/flow_log.h"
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
    PLT_LOCAL_HEAD stHead; // the platform reads these fields; the construction sets them, but for pstInfoCode

    // Who we are. Written by the construction, once.
    uint32_t ThisPid;
    uint32_t ThisCid;
    uint32_t PeerPid; // the same on every board
    uint32_t uiLrID;
    uint32_t LocID;
    uint32_t uiBoardId;
    uint32_t uiDbmsCid;
    uint32_t CompHandle;             // starts every timer
    CMF_MEM_HANDLE_TABLE stMemTable; // stHead.pvMem is its entry 6
    char szWorkPath[256];            // "data/" made absolute
    CFG_RECV_FUNC CompRecv;          // runs a queued message as if it had just arrived
    uint32_t uiDepDbId;              // the depository's database
    uint32_t uiFileLogId;
    SMP_PERF_REC *pstPerfTrace;
    void *hMassLog;

    // The product's switches. The construction reads each from where its line says.
    CFG_CONFIG_POLICY_REC stPolicy; // the row "extpolicy"; restore/domain_record follows its changes
    uint32_t uiSupportVs;           // CFG_SPEC_VIRTUAL_SYSTEMS of the adaptation file: there may be virtual systems
    uint32_t uiVnfcId;              // QEB_GetCurrentVnfcId, if the product has it
    uint32_t uiIsNps;               // QEB_IsNps, likewise
    uint32_t MaxUserSsnNum;         // SetStartValues, as the next three
    uint32_t MaxCommSsnNum;
    uint32_t MaxDefSsnNum;
    uint32_t MaxSsnNum;

    // The other board and this one's role. Written by ha/role.
    uint32_t SemaPid;
    uint32_t SemaCid;
    uint32_t PeerCid; // 0 none; also ha/channel_dispatch
    uint16_t PeerCompState;
    uint8_t bOverLoad;        // from an overload notice of the platform until its end
    CFG_BACKUP_CB stBackupCb; // also backup/, for its transactions and the batch; the first role by the construction
    uint32_t enSchMode;       // CFG_SCH_*: SchedulingMode(), but during a take-over (also backup/standby)

    // The partners. Written by ha/partner and ha/partner_connection; the states also by ha/data_ready,
    // restore/ready_road, and both folders' halves of a take-over.
    uint32_t uiCliCid;
    uint32_t CliPid;
    uint32_t DbmsState;
    uint32_t AdmState;
    uint32_t CliState;

    // In-service upgrade. Written by ha/upgrade; the first two are mirrored.
    uint32_t uiIssuState; // 0 none, 2 to 5 while one runs
    uint32_t uiIssuSubState;
    uint32_t uiSlaveAdmIssuReady;
    uint32_t uiIssuSubStateFlag;
    uint32_t uiIssuCfgLock;
    CFG_SCRIPT_LOCK stScriptLock; // frame/entry/download_save takes it over

    // Written by the rest of ha/, as named.
    uint32_t uiPeerByteOrder;     // byte_order/
    uint8_t ucFullSync;           // smoothing/: a full synchronisation runs
    CFG_MSVERIFY_CB *pstMsVerify; // verification/
    uint8_t ucIsFirstBuildRun;    // data_ready: 1 once the first build-run is over
    uint16_t usDataReadySsnId;    // data_ready and checkpoint/: waits for the DBMS, or restores a checkpoint

    // Written by backup/.
    uint8_t ucOldStandby; // from the construction until a batch brings a copy of the running database

    // Written by frame/entry, as named.
    const CFG_COMP_FSM_ROW *pstCompFsm; // component_machine, as the next three: its table and the rows
    uint32_t uiCompFsmNum;
    uint16_t CompState;
    uint32_t uiStateTicks;        // how long the component is in its state; restore/replay begins it anew
    CFG_TIMER stLongTimeTimer;    // long_tick
    uint32_t uiReadyTick;         // long_tick, from 0 at the start of work: the system counts as ready at 181
    CFG_TIMER stMassLogTimer;     // housekeeping
    CFG_VERIFY_MOCK stVerifyMock; // test_scene

    // Written by frame/message.
    uint32_t MsgTrsID;
    CFG_MSG_POOL stMsgPool; // messages that wait for a connection; its events take them out

    // Written by frame/queue.
    uint16_t QueueNum;
    CFG_MSG_QUEUE *pstWaitQueue;
    FLOWLOG_CB stFlowLog;       // also whoever begins a logged flow: the dispatcher, saves and actions
    uint64_t ullShareWaitStamp; // since when the shared queue waits; 0 unset
    uint64_t ullLastQueueDump;
    CFG_NAMED_DATA stReplayed; // of the queued request that runs just now
    uint32_t uiRelQueueNum;
    CFG_REL_QUEUE *pstRelQueue; // requests that may be sent again
    CFG_TIMER stRelAgingTimer;
    DLL_LIST stAppTransList;
    DLL_LIST stSubTransList;
    CFG_TIMER stInnerActTimer;
    DLL_LIST stSessionHoldList; // CFG_SESSION_HOLD

    // Written by frame/peer.
    CFG_ECMSLT_CB stEcmSlt;   // chooses the ECM for each request
    void *pvCoInst;           // component-to-component connections
    VEC_VECTOR *pstCocketVec; // CFG_COCKET_NODE
    CFG_CTRLFLOW_CB stCtrlFlow;
    CFG_CPULIMIT_CB stCpuLimit; // mirrored
    CFG_ACCESS_CPULIMIT_CB stAccessLimit;
    DLL_LIST stOsNodeList;

    // Written by frame/time.
    uint32_t TmrNameID;
    DLL_LIST stTimerList; // CFG_TIMER_REG_NODE; its uiCount is the displays' TimerCounter
    CFG_TIMER *pstCfgChgTrapTimer;
    CFG_TIMER stBuildrunCliTimer;
    CFG_TIMER stDbmsDatareadyTimer;
    CFG_TIMER stFirstBuildrunLongTimer;
    CFG_TIMER stFirstBuildrunDelayTimer;
    CFG_TIMER stBuildrunDelayTimer;
    CFG_TIMER stCliNotifyTimer;
    CFG_TIMER stDelCrapCkpTimer;
    CFG_TIMER stVerifyDbTimer;
    CFG_BASE_TIMER stEcmDataReadyTimer;
    uint32_t uiFirstBuildrunExpired;
    uint32_t uiFirstBuildrunDelayExpired;
    uint32_t uiCliNotifiedFirstBuildrun; // also ha/data_ready
    uint32_t uiLongTick;
    CFG_TRNG_CB *pstTrng; // time ranges: made by the construction or a take-over, null on the standby

    // What each virtual system has. frame/state/vs_handle makes the handles; their subjects fill them.
    CFG_VS_HANDLES<CFG_ROLLBACK_HANDLE> stRollback;
    CFG_VS_HANDLES<CFG_CLEAR_PART_CB> stClearPart;
    CFG_VS_HANDLES<CFG_TESTRUN_HANDLE> stTestrun;
    CFG_VS_HANDLES<CFG_VS_SAVECKP_NODE> stSaveCkp;

    // Configuration identifiers. Written by frame/state/configuration_id, a start and a take-over; mirrored.
    uint32_t uiConfigID;
    uint32_t uiSyncDiffConfigID; // as of the last save or restore (also checkpoint/); synchronisation starts here
    char *pszCfgFlow;            // 800 bytes of "%u,%u,%u" joined by ";"
    // 1: somebody synchronises from here, so commits keep their differences. Set by a full
    // synchronisation and by the query of the state.
    uint8_t SynCfgIdConfigFlag;

    // Written by session/; numbers and counters are mirrored.
    uint16_t StartSsnID;
    uint16_t SsnWindowSize;
    uint16_t UserSsnCounter;
    uint16_t ConNum;
    uint16_t SysTempSsnCounter;
    uint16_t ResvSsnCounter;
    uint16_t UnUserSsnCount;
    uint8_t ucFlowNote;
    uint32_t auiFlowNote[2];

    // Start-up. Written by restore/.
    DLL_LIST stVrList; // CFG_VR_CTRL_CB; its uiCount is the displays' VrNum
    uint32_t uiVsMode; // nonzero: every virtual system has its own control block; also vs/life_cycle, and mirrored
    uint16_t SmtQID;
    uint16_t APPCfgDataQID;
    uint32_t CurrStartupPolicy; // CFG_STARTUP_POLICY
    uint32_t uiFinalRestoreType;
    uint8_t ucRestoreFlags;   // CFG_2ND_RESTORE, CFG_2ND_RESTORE_FINISH
    uint32_t isCfg2dbRestore; // also backup/batch
    DLL_LIST stDbStateList;   // CFG_DB_STATE_REC; not empty while configuration data are deleted; mirrored
    uint8_t DcnStartupMode;   // mirrored

    // Written by file/save.
    uint32_t uiSavePolicy; // of the last save

    // Written by ha/role.
    uint32_t ConfigSchMode; // 0 no-wait, 1 wait, 2 invalid

    // Written by debug/.
    DLL_LIST stPktTraceList; // its uiCount is the displays' NodeCounter

    // May take a message before the component does. Null, unless a product's library puts one here.
    SDC_DISPATCHER *pstDispatcher;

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
