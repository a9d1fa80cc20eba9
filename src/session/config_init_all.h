// Initialising all configuration: by undoing it, or by deleting the data and starting the
// device again. The state is kept on both boards, so that a new master can end what was begun.
#pragma once
#include "backup/registry.h"
#include "session/config_init.h"

enum CFG_INITALL_STATE : uint32_t {
    CFG_INITALL_IDLE = 0,
    CFG_INITALL_RUNNING = 1,
    CFG_INITALL_DONE = 2,
    CFG_INITALL_REFUSED = 3, // busy, locked, saving, upgrading
    CFG_INITALL_NO_SPACE = 4,
    CFG_INITALL_NO_MEMORY = 5,
    CFG_INITALL_CANCELED = 6, // also by a switch-over
    CFG_INITALL_FAILED = 7,
};
enum CFG_INITALL_STAGE : uint32_t {
    CFG_INITALL_STAGE_IDLE = 0,
    CFG_INITALL_STAGE_STARTED = 1,
    CFG_INITALL_STAGE_SENT = 2,
    CFG_INITALL_STAGE_REBOOT_SENT = 3,
    CFG_INITALL_STAGE_COMMITTED = 4, // by the board that took over
};
inline constexpr uint32_t CFG_INITALL_ROLLBACK = 0; // also any other value than 1
inline constexpr uint32_t CFG_INITALL_REBOOT = 1;
inline constexpr uint32_t CFG_INFO_INITALL_RUNNING = 0x00801F26;

#pragma pack(push, 1)
// The state as it travels to the standby: backup type 75.
struct CFG_INITALL_BAK {
    uint32_t uiState;
    uint32_t clearMode;
    uint32_t uiVrId;
    uint16_t usCfgInitAllSsnId;
    uint16_t usOwnerSsnId;
    uint16_t usCfgInitSsnId;
    uint8_t aucRes[34];
};
// The record of the action's request.
struct CFG_INITALL_ACTION {
    uint16_t usRes;
    uint16_t usOption;
    uint32_t clearMode;
};
#pragma pack(pop)
static_assert(sizeof(CFG_INITALL_BAK) == 52 && offsetof(CFG_INITALL_BAK, usCfgInitAllSsnId) == 12);
static_assert(sizeof(CFG_INITALL_ACTION) == 8);

// What the ECM is asked: its deletion undoes all configuration, its action restarts the board.
inline constexpr uint32_t CFG_CLASS_UNDO_OR_REBOOT = 0x08154164;
inline constexpr uint32_t CFG_CLASS_INIT_ALL_RESULT = 0x08152111;

extern "C" {

uint32_t CFG_IsEnableToRunConfigInitAll(CFG_LOCAL_DATA *pstLocal, uint32_t uiLrID, uint32_t uiVrID,
                                        uint16_t usSessionId);
// 0: started, or already ended by the backup's notify, which then has answered.
uint32_t CFG_ActionConfigInitAllProc(CFG_APP_TRANS_CTX *pstCtx, DMS_MSG *pstMsg, CMF_ATOM *pstAtom,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ActionConfigInitAllAfterRunningBackup(uint32_t uiOutcome, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ConfigInitAllSch(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);

// Start and end of its steps, called by the application transaction.
uint32_t CFG_ConfigInitAllStart(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ConfigInitAllFinish(CFG_APP_TRANS_CTX *pstCtx, uint32_t uiResult, DMS_MSG **ppstRsp,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ConfigInitAllFinish4Reboot(CFG_APP_TRANS_CTX *pstCtx, uint32_t uiResult, DMS_MSG **ppstRsp,
                                        CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ConfigInitAllFinish4Undo(CFG_APP_TRANS_CTX *pstCtx, uint32_t uiResult, DMS_MSG **ppstRsp,
                                      CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ConfigInitByUndoProcess(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DelConfigDataProcessTrigger(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ConfigInitStartSubTrans4ScriptReboot(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateAndSendRspWithInfocode(CFG_APP_TRANS_CTX *pstCtx, uint32_t uiResult, uint32_t uiInfoCode,
                                          CFG_LOCAL_DATA *pstLocal);

// Sets the state that a result and an information code (0 none) stand for.
void CFG_RefreshConfigInitRslt(uint32_t uiResult, uint32_t uiNewState, CFG_CONFIG_INIT_CTX *pstInit,
                               uint32_t uiInfoCode);
void CFG_RefreshCfgInitStateByInfocode(CFG_CONFIG_INIT_CTX *pstInit, uint32_t uiInfoCode);
CFG_MSG_FN CFG_QueryConfigInitRslt;
uint32_t CFG_DBG_FormatCfgInitAllLocalData(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *pvReserved,
                                           const uint32_t *puiWords);

uint32_t CFG_ActionConfigInitTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CfgInitAllPromptTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);

// This board has become master while an initialisation ran.
uint32_t CFG_StartTimerForCfgInitAllAfterPromptPrimary(CFG_LOCAL_DATA *pstLocal);
void CFG_CfgInitAllSetCommitFlagAfterPromptPrimary(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CfgInitAllAfterPromptPrimary(CFG_LOCAL_DATA *pstLocal);

CFG_BAK_COMPOSE_FN CFG_Bakevt_ConfigInitAllCompose;
CFG_BAK_NOTIFY_FN CFG_Bakevt_ConfigInitAllNotify;
CFG_BAK_EXTRACT_FN CFG_Baktype_ConfigInitAllExtractNext;
CFG_BAK_RESTORE_FN CFG_Baktype_ConfigInitAllRestore;
CFG_BAK_REVERSE_FN CFG_BO_HA_ConfigInitAllBakReverse;

} // extern "C"
