// Where every message comes in, and the tables that lead it to its handler.
#pragma once
#include "cfg.h"

struct __attribute__((packed)) CFG_SUBIF_HANDLER_ROW {
    uint8_t ucIntf;
    uint8_t ucSubIntf;
    CFG_SUBIF_HANDLER pfn;
};
static_assert(sizeof(CFG_SUBIF_HANDLER_ROW) == sizeof(SMP_SUBIF_ROW));

extern "C" {

extern const CFG_SUBIF_HANDLER_ROW g_astCfgSubIfTbl[12];
extern const CFG_SENDER_HANDLER_ROW g_astCfgHaMsgTypeTbl[11]; // high-availability framework
extern const CFG_SENDER_HANDLER_ROW g_astCfgImiMsgTypeTbl[2]; // packet-trace notices
extern const CFG_SENDER_HANDLER_ROW g_astCfgRpmMsgTypeTbl[1]; // upgrade service
extern const CFG_SENDER_HANDLER_ROW g_astCfgTfsMsgTypeTbl[3]; // file-transfer service
extern const CFG_MSG_HANDLER_ROW g_astCfgCfgiMsgTypeTbl[57];  // agents and peers
extern const CFG_MSG_HANDLER_ROW g_astAppCfgiMsgTypeTbl[14];  // applications
extern const CFG_MSG_HANDLER_ROW g_astAppCfgiMsgTypeTestStubTbl[2];

// The framework's entry: handles one message and then runs what has waited. The message stays
// the framework's. 0 whatever the handler said; an error only when there was nothing to handle.
uint32_t CFG_CompMsgProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

bool CFG_IsTimerMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsgProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

// Dispatch by interface; queued messages come here again (CompRecv of the local data).
uint32_t CFG_SysDefMsgProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

// The handler of the first row with the key; null when there is none.
CFG_MSG_HANDLER CFG_GetMsgHandlerByCmd(uint32_t uiKey, const CFG_MSG_HANDLER_ROW *pstTbl, CFG_LOCAL_DATA *pstLocal);

// One for each row of g_astCfgSubIfTbl; that of the other board's messages is in ha/.
CFG_SUBIF_FN CFG_OnMsgSspSubIfIsHa;
CFG_SUBIF_FN CFG_OnMsgSspSubIfIsImi;
CFG_SUBIF_FN CFG_OnMsgSspSubIfIsRpm;
CFG_SUBIF_FN CFG_OnMsgSspSubIfIsTfs;
CFG_SUBIF_FN CFG_OnMsgSspSubIfIsFCM;
CFG_SUBIF_FN CFG_OnMsgSmpSubIfIsCFG;
CFG_SUBIF_FN CFG_OnMsgSmpSubIfIsAPPCFG;
CFG_SUBIF_FN CFG_OnMsgSmpSubIfIsMThread;

// After every message: requests that wait for a lock, then at most one session-exclusive queue.
uint32_t CFG_ScheduleExcludeQueue(CFG_LOCAL_DATA *pstLocal);

} // extern "C"
