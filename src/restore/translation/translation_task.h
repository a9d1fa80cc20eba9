// A task of its own waits for the translator's result. While a translation runs its progress is
// written now and then, and an overloaded board stops it.
#pragma once
#include "cfg.h"

inline constexpr char CFG_TRANS_TASK[] = "cfg2db";
inline constexpr char CFG_TRANS_QUEUE[] = "/cfgTransChan"; // POSIX message queue
inline constexpr uint32_t CFG_TRANS_QUEUE_LEN = 10;
inline constexpr uint32_t CFG_TRANS_MSG_SIZE = 1024;

#pragma pack(push, 1)
// What the translator sends; the texts end at their first zero or with their field.
struct CFG_CFG2DB_RESULT_MSG {
    uint8_t aucHead[68];
    char szServiceResult[32];
    char szExitCode[32];
    char szExitStatus[CFG_TRANS_MSG_SIZE - 132];
};
#pragma pack(pop)
static_assert(sizeof(CFG_CFG2DB_RESULT_MSG) == CFG_TRANS_MSG_SIZE);
static_assert(offsetof(CFG_CFG2DB_RESULT_MSG, szExitStatus) == 132);

inline constexpr uint32_t CFG_CLASS_TRANS_COPY = 0x08156008;
inline constexpr uint32_t CFG_CLASS_TRANS_ABORT = 0x0D784008;
inline constexpr uint32_t CFG_CLASS_TRANS_PROGRESS = 0x0D78400C;

extern "C" {

uint32_t CFG_StartCfgTransDatThread(CFG_LOCAL_DATA *pstLocal); // 0 also when the task runs already
void CFG_CfgTransDatRoutine(CFG_LOCAL_DATA *pstLocal);         // on the task's own thread

uint32_t CFG_StartUpdateCfg2DBStatusTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopUpdateCfg2DBStatusTimer(void);
CFG_TIMEOUT_FN CFG_UpdateCfg2DBStatusTimeOut;

// Overload: a grace period, then the translation is aborted.
CFG_SUBIF_FN CFG_OnMsgHaMsgTypeMemOrCpuOverLoad;
void CFG_ProcCfg2DBOvLoad(CFG_LOCAL_DATA *pstLocal);
void CFG_ProcCfg2DBUnOvLoad(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartCfg2DBOvLoadTimer(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StopCfg2DBOvLoadTimer(CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_Cfg2DBOvLoadTimeOut;

// Requests as configuration of the component's own classes.
uint32_t CFG_SendCfg2dbInnerConfigMsg(uint32_t uiTransNo, uint16_t usOper, uint32_t uiClassId, uint32_t uiLen,
                                      const void *pvData, uint32_t uiAtomPara, uint32_t uiVrID,
                                      CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendCopyCfgTransDatFileMsg(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendAbortCfg2DBInnerConfigMsg(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendUpdateCfgTransMsg(CFG_LOCAL_DATA *pstLocal);

} // extern "C"
