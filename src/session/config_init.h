// Initialising configuration by a command script: the component parks the application's
// action, has the command line run the script in a session of its own, and runs it once more
// when it changed something.
#pragma once
#include "frame/time/timer.h"

struct CFG_APP_TRANS_CTX;
struct CFG_CLI_BATCH_REC;

// State of both ways to initialise configuration; one in the component.
struct CFG_CONFIG_INIT_CTX {
    uint32_t uiVrId;              // domain of the initialisation of all configuration
    CFG_TIMER stAllTimer;         // keeps its requester waiting
    uint16_t usCfgInitAllSsnId;   // who asked for it; 65535 none
    uint16_t usCfgInitOption;     // passed on to the command line
    uint32_t uiState;             // CFG_INITALL_STATE
    uint32_t clearMode;           // CFG_INITALL_ROLLBACK or CFG_INITALL_REBOOT
    uint16_t usOwnerSsnId;        // who started the script; 65535 none
    uint16_t usCfgInitSsnId;      // who runs it; 65535 none
    uint32_t uiStartUserConfigId; // of the domain, when the script was first started
    uint32_t uiUserConfigId;      // and when it was last started
    CFG_TIMER stScriptTimer;
    uint32_t uiTransNo;
    uint32_t uiStage; // CFG_INITALL_STAGE
    CFG_BASE_TIMER *pstPromptTimer;
};

extern "C" {

// The action: 0 means started, and the application is answered at the end. One at a time.
uint32_t CFG_ActionQebConfigInitProc(DMS_MSG *pstMsg, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QebConfigInitProc(CFG_WAIT_MSG_BUF *pstContext, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);

// Start and end of a run, called by the application transaction. A cancelled or timed-out run
// is not repeated.
uint32_t CFG_QebConfigInitStart(CFG_APP_TRANS_CTX *pstCtx, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QebConfigInitFinish(CFG_APP_TRANS_CTX *pstCtx, uint32_t uiResult, DMS_MSG **ppstRsp,
                                 CFG_LOCAL_DATA *pstLocal);
// One request of the component to itself, as a step of a job. Its answer comes back through the
// sub-transaction.
struct CFG_INNER_STEP {
    uint16_t usOpCode;
    uint32_t uiClassId;
    const void *pvRec;
    uint32_t uiLen;
    uint32_t uiFieldNum;
    uint32_t uiVrID;
};
uint32_t CFG_StartInnerStep(CFG_APP_TRANS_CTX *pstCtx, uint16_t usSubTransType, uint32_t uiMs,
                            const CFG_INNER_STEP &stStep, CFG_LOCAL_DATA *pstLocal);
// Tells the standby how far either way to initialise is.
void CFG_MirrorConfigInit(CFG_LOCAL_DATA *pstLocal);
// Fills in where the script's session comes from.
void CFG_InitCliExecCmdForQebConfig(CFG_CLI_BATCH_REC *pstScript, const CFG_SESSION_CB *pstSession);
uint32_t CFG_ActionConfigInitDeleteTimeOut(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);

// The script's session edits and commits under its owner's lock; 0 when that is so.
uint32_t CFG_CheckCommitLockForConfigInit(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                          CFG_LOCAL_DATA *pstLocal);

} // extern "C"
