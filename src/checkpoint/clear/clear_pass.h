// The passes of a clear of interface configuration, driven by a small state machine, and its end.
#pragma once
#include "cfg.h"
#include "frame/entry/component_machine.h"
#include "frame/state/vs_handle.h"

struct CFG_APP_TRANS_CTX;

// usSubFsmState of the handle.
enum CFG_CLEAR_STATE : uint16_t {
    CFG_CLEAR_FIRST = 1,
    CFG_CLEAR_SECOND = 2,
    CFG_CLEAR_FINISHING = 3,
    CFG_CLEAR_OVER = 4,
};
enum CFG_CLEAR_EVT : uint16_t { CFG_CLEAR_EVT_STARTED = 1, CFG_CLEAR_EVT_FINISHED = 2 };

extern "C" {

extern const CFG_FSM_ROW g_astClearPartCfgSubFsm[4];

uint32_t CFG_ClearPartCfgFsmHandle(CFG_APP_TRANS_CTX *pstTrans, uint32_t uiRet, uint16_t usEvent,
                                   CFG_LOCAL_DATA *pstLocal);
// Rows of the machine: the handle, the application transaction, the local data.
uint32_t CFG_ExecClearPartCfg(void *pvHandle, void *pvTrans, void *pvLocal);
uint32_t CFG_ExecClearPartCfgOver(void *pvHandle, void *pvTrans, void *pvLocal);

// A pass is over. *ppstRsp is the command line's answer; the handle keeps a copy.
uint32_t CFG_ClearPartCfgFinish(CFG_APP_TRANS_CTX *pstTrans, uint32_t uiRet, DMS_MSG **ppstRsp,
                                CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearPartCfgFinishProc(CFG_APP_TRANS_CTX *pstTrans, uint32_t uiRet, CFG_CLEAR_PART_CB *pstHandle,
                                    CFG_LOCAL_DATA *pstLocal);
bool CFG_IsContinueClearPartCfg(CFG_CLEAR_PART_CB *pstHandle, CFG_LOCAL_DATA *pstLocal); // something is left

// pstContext null: nobody waits any more. Else it is gone afterwards.
uint32_t CFG_ClearPartCfgEnd(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiVsId, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal,
                             DMS_MSG **ppstRsp);

// The agent hears that the clear goes on, and in the end what the command line said.
CFG_TIMEOUT_FN CFG_ClearPartCfgTimeOut;
uint32_t CFG_SendActMidRspForClearCfg(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_PutInfoCodeHandle2Manager(const CFGI_INFOCODE_ITEM *pstItem, uint32_t uiValue0, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Ends the clear and tells the agent. The context is gone afterwards.
uint32_t EndClear(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiVsId, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);

// The agent's request that a running clear works for; null when there is none any more.
CFG_WAIT_MSG_BUF *RequestOfClear(const CFG_CLEAR_PART_CB &stHandle, CFG_LOCAL_DATA *pstLocal);
