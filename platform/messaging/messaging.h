#pragma once
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include "platform/forward.h"
#include "platform/system/system.h"

extern "C" {

struct DMS_MSG { uint16_t usLenBe; uint8_t ucFlag; uint8_t ucMsgType; uint32_t uiTransNoBe; }; /* the body's first 8 bytes */
typedef void (*SMP_HANDLER)(void);                      /* the caller casts to its handler form */
struct __attribute__((packed)) SMP_HANDLER_ROW { uint32_t uiKey; SMP_HANDLER pfn; };   /* 12 bytes, = CFG_MSG_HANDLER_ROW */
struct __attribute__((packed)) SMP_SUBIF_ROW { uint8_t ucIntf, ucSubIntf; SMP_HANDLER pfn; }; /* = CFG_SUBIF_HANDLER_ROW */
struct SDC_DISPATCHER { uint32_t (*pfnFilter)(void *pvCtx, DMS_MSG *pstMsg); void *pvCtx; };
struct SMP_PERF_REC { uint32_t uiCount, uiRes; uint64_t ullTotal, ullMax, ullMin, ullLast, ullBegin; }; /* microseconds; 95 of them in the local data */
struct QEB_COMP_INS { uint32_t uiCompType, uiPid, uiCid, uiLsId, uiBoard, uiRole; };

struct CFG_COCKET_ADDR { uint32_t uiLen; uint8_t ucIntf, ucSubIntf; uint16_t usRes; uint32_t uiCid; }; /* 12 bytes; uiLen 8, 0 = empty */
struct CFG_COCKET_NODE { void *pvCocket; uint32_t uiState, uiAccepted; };  /* state 0 closed, 1 asked or accepted, 2 connected */
struct __attribute__((packed)) CO_INIT_PARA {
    uint32_t uiCompHandle; void *pvMem; uint32_t uiOwnCid; CFG_LOCAL_DATA *pstLocal;
    uint32_t uiMaxResend, uiIdleMs;                     /* 60, 20000: kept, not used */
    uint32_t (*pfnGetAddr)(const DMS_MSG *, CFG_COCKET_ADDR *, CFG_LOCAL_DATA *pstLocal);
    uint32_t (*pfnNotify)(uint32_t uiEvt, void *pvCocket, CFG_LOCAL_DATA *pstLocal);  /* 0 connected, 1 can send, 2 data, 3 closed */
    void (*pfnAccept)(void *pvUnused, const CFG_COCKET_ADDR *pstPeer, uint32_t uiPeerCid, CFG_LOCAL_DATA *pstLocal);
    void *pvNone; uint32_t (*pfnCanIdleCheck)(void);    /* never called: a hang-up is seen at once */
};
struct CO_LIMIT_REC { uint32_t uiLen; uint8_t ucIntf, ucSubIntf; uint16_t usRes; uint32_t auiRes[2]; uint32_t uiLocalCid, uiPeerCid; };

struct MTHREAD_ID { uint32_t uiLibId, uiThreadId; };
struct MTHREAD_LIB_PARA {
    uint32_t uiThreadNum, uiLibId, uiPriority;          /* 3 or 5, 1, 89 (differences); 1, 2, 100 (save) */
    void *pvMem; uint32_t uiStatic, uiDynamic;          /* 1, 0: threads from the start; 0, 1: on demand */
    uint32_t uiCompHandle, uiCid; char szName[12];
    uint32_t (*pfnCtxInit)(void **ppvCtx, CFG_LOCAL_DATA *pstLocal); void (*pfnCtxDestroy)(void *pvCtx, CFG_LOCAL_DATA *pstLocal);  /* may be null */
    uint32_t (*pfnFinish)(const MTHREAD_ID *, void *pvTask, CFG_LOCAL_DATA *pstLocal);
    uint32_t (*pfnTask)(void *pvTask, CFG_LOCAL_DATA *pstLocal);
};                                     /* pstLocal: the local data of uiCid */

struct HAF_PARTNER_INFO { uint32_t hSlaveId, uiStatus, uiRes2, uiRes3, uiCause, uiRes5, uiRes6; }; /* 28 bytes; status 0 up, 1 down; cause 4 removed for good, else 0 */
struct HAF_OVLOAD_SUBS { uint32_t uiSubsType, uiType, uiRes; };            /* {0, 1 or 2, 0} */
struct HAF_OVLOAD_INFO { uint32_t uiSubsType, uiType, uiRes, uiState; };   /* state 1 begins, 2 ends */

struct WFLOW_TRANS { uint32_t uiKind, uiValue, uiNext; };                  /* kind 1 result, 2 input, 0 end */
struct WFLOW_STEP { uint32_t uiStep; uint32_t (*pfnStep)(void *pvFlow, void *pvCtx); WFLOW_TRANS astTrans[16]; }; /* = CFG_OBJ_EDIT_SEQ_ITEM */
struct WFLOW_TBL { uint32_t uiStartInput, uiFirstStep, uiEndStep, uiStepNum; const WFLOW_STEP *pstSteps; };       /* = CFG_WFLOW_TBL */

struct CFG_CO_MSG_QUEUE { DLL_NODE stLink; uint32_t uiPeerCid; uint16_t usSessionId /* 65535 none */, usRes; DLL_LIST stMsgs; };
struct CFG_MSG_POOL { DLL_LIST stQueues; };

struct PLT_CFG { uint32_t uiBoard, uiRole /* 0 master, 1 standby */; bool bManualClock, bManualHa; };
struct PLT_COMP {                                       /* the component's three exported functions */
    uint32_t uiPid, uiCid;
    uint32_t (*pfnConstruct)(uint32_t uiStage, uint32_t uiPid, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
    uint32_t (*pfnMsgProc)(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
    uint32_t (*pfnDestruct)(CFG_LOCAL_DATA *pstLocal);
};
struct PLT_MON_REC {
    QEB_SYSTIME stTime; char szDir[8]; uint32_t uiSender, uiReceiver, uiTransNo, uiResult, uiLen;
    uint16_t usSessionId; uint8_t ucIntf, ucSubIntf, ucMsgType, ucPhase;
};
extern CFG_LOCAL_DATA *g_pstCfgThis; extern uint32_t g_uiMsgAllocFailCount; extern struct SMP_PERF_TRACE { uint32_t uiOn, auiRes[3]; } g_stSmpPerfTrace;

struct PARALLEL_SELECTER { uint32_t uiNext, uiExpected, uiCount, auiCid[16]; };


// Component framework
void *QEB_CompLocalCreate(uint32_t uiCid, uint32_t uiSize);
uint32_t QEB_HandleInitialize_Ex(uint32_t uiCid, uint32_t uiBlockSize, uint32_t uiFlag, uint32_t uiMode, void **ppvHandle);
uint32_t QEB_HandleFinalize(void *pvHandle);
SMP_HANDLER SMP_GetConstructHandlerByStage(uint32_t uiStage, const SMP_HANDLER_ROW *pstTbl);
SMP_HANDLER SMP_GetMsgHandlerByCmd(uint32_t uiCmd, const SMP_HANDLER_ROW *pstTbl);
SMP_HANDLER SMP_GetSubIfHandler(uint8_t ucIntf, uint8_t ucSubIntf, const SMP_SUBIF_ROW *pstTbl);
uint32_t SdcMsgDispatch(void *pvDispatcher, DMS_MSG *pstMsg);
void SMP_PerfTraceRecordBegin(SMP_PERF_REC *pstRec);
void SMP_PerfTraceRecordEnd(SMP_PERF_REC *pstRec);

// Messages: allocation, fields, freeing
DMS_MSG *QEB_MsgAlloc_F(uint32_t uiOwner, uint32_t uiLen, const char *pszFile, uint32_t uiLine);
DMS_MSG *QEB_MsgMgntAlloc_F(uint32_t uiOwner, uint32_t uiLen, const char *pszFile, uint32_t uiLine);
DMS_MSG *QEB_MsgFlowCtrlAlloc_F(uint32_t uiSender, uint32_t uiReceiver, uint32_t uiLen, const char *pszFile, uint32_t uiLine);
uint32_t DMS_MsgFlowCtrlAdjust(uint32_t uiSenderCid, uint32_t uiOwnPid, uint32_t uiType);
void DMS_MsgFree(DMS_MSG *pstMsg);
void CMF_FreeMsg(DMS_MSG *pstMsg);
DMS_MSG *CMF_FreeMsgRtnPtr(DMS_MSG *pstMsg);
uint32_t DMS_MsgLenGet(const DMS_MSG *pstMsg);
void DMS_MsgLenSet(DMS_MSG *pstMsg, uint32_t uiLen);
uint32_t DMS_MsgSendCidGet(const DMS_MSG *pstMsg);
void DMS_MsgSendCidSet(DMS_MSG *pstMsg, uint32_t uiCid);
uint32_t DMS_MsgRecvCidGet(const DMS_MSG *pstMsg);
void DMS_MsgRecvCidSet(DMS_MSG *pstMsg, uint32_t uiCid);
uint8_t DMS_QEB_MSG_GET_INTF(const DMS_MSG *pstMsg);
void DMS_QEB_MSG_SET_INTF(DMS_MSG *pstMsg, uint8_t ucIntf);
uint8_t DMS_QEB_MSG_GET_SUB_INTF(const DMS_MSG *pstMsg);
void DMS_QEB_MSG_SET_SUB_INTF(DMS_MSG *pstMsg, uint8_t ucSubIntf);
uint16_t DMS_MsgRecvIidGet(const DMS_MSG *pstMsg);
uint32_t CMF_GetAppPID(const DMS_MSG *pstMsg);
uint32_t CMF_CheckQEBMsgValidity(const DMS_MSG *pstMsg);

// Message holders
void *CMF_MsgHolder_Construct(const DMS_MSG *pstMsg);
DMS_MSG *CMF_MsgHolder_BuildMsg(const void *pvHolder);
void CMF_MsgHolder_Destruct(void *pvHolder);

// Sending
uint32_t QEB_SEND_MSG(uint32_t uiReceiver, uint32_t uiQueue, uint16_t usRecvIid, DMS_MSG *pstMsg, uint32_t uiLen);
uint32_t CMF_SndMsg(uint32_t uiReceiver, DMS_MSG *pstMsg);
uint32_t QEB_GetCompQueMsgNum(uint32_t uiCid, uint32_t uiQueue, uint32_t *puiNum);
void CMF_MonitorMsg(const char *pszDir, const DMS_MSG *pstMsg, uint32_t uiSession, uint32_t uiHeadLen, uint32_t uiPhase, uint32_t uiResult);

// Finding components
uint32_t CMF_GetPIDByLR(uint32_t uiCompType, uint32_t uiInstance, uint32_t uiLsId, uint32_t *puiPid);
uint32_t CMF_GetCFGPid(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiPid);
uint32_t CMF_GetBasicCidByCType(uint32_t uiCompType, uint32_t uiBoard, uint32_t uiLsId, uint32_t *puiCid);
uint32_t CMF_GetLocationCIDByVR(uint32_t uiCompType, uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiCid);
uint32_t CMF_QueryCompInsByLrAndCid(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiCid, QEB_COMP_INS *pstIns);

// Connections
uint32_t CO_Init(const CO_INIT_PARA *pstPara, void **ppvInst);
void CO_UnInit(void *pvInst);
uint32_t CO_MsgProc(void *pvInst, DMS_MSG *pstMsg);
uint32_t CO_CocketCreate(void *pvInst, const CFG_COCKET_ADDR *pstPeer, uint32_t uiWindow, void **ppvCocket);
void CO_CocketFree(void *pvInst, void **ppvCocket);
uint32_t CO_CocketConnect(void *pvInst, void *pvCocket, const CFG_COCKET_ADDR *pstOwn, uint32_t uiPeerCid);
uint32_t CO_CocketAccept(void *pvInst, void *pvCocket);
uint32_t CO_CocketCanSend(const void *pvCocket);
uint32_t CO_KalvoMsgSend(void *pvInst, void *pvCocket, DMS_MSG *pstMsg, uint32_t *puiOut);
uint32_t CO_MsgRecv(void *pvInst, void *pvCocket, DMS_MSG **ppstBlock);
DMS_MSG *CO_KalvoMsgCreateByCoMsg(const DMS_MSG *pstBlock, uint32_t uiOwnCid);
uint32_t CO_CocketGetPeerCid(const void *pvCocket);
void CO_CocketGetAddr(const void *pvCocket, CFG_COCKET_ADDR *pstPeer, CFG_COCKET_ADDR *pstOwn);
uint32_t CO_CocketGetCloseReason(const void *pvCocket);
void CO_CocketSetAckOptimizeFlag(void *pvCocket, uint32_t uiFlag);
void COCKET_DBG_RegisteDebugInfo(CFG_LOCAL_DATA *pstLocal);
void COCKET_DBG_UnRegisteDebugInfo(CFG_LOCAL_DATA *pstLocal);
uint32_t COCKET_PADS_InsertOneCocketLimitRec(const CO_LIMIT_REC *pstRec, uint32_t uiMaxResend, uint32_t uiCurResend, CFG_LOCAL_DATA *pstLocal);

// Timers
uint32_t QEB_ReltmrMsgStart(uint64_t *pullTimer, uint32_t uiCompHandle, uint32_t uiMs, uint32_t uiName, uint64_t ullMsgPara, void *pvPara, uint32_t uiMode);
uint32_t QEB_ReltmrStop(uint64_t ullTimer);

// Worker threads
uint32_t MTHREAD_LibInit(const MTHREAD_LIB_PARA *pstPara);
uint32_t MTHREAD_GetThread(uint32_t uiLib);
uint32_t MTHREAD_AddTaskDataByThread(uint32_t uiLib, uint32_t uiThread, void *pvTask, uint32_t uiFlag);
uint32_t MTHREAD_ReleaseThread(uint32_t uiLib, uint32_t uiThread);
uint32_t MTHREAD_DynamicAllocThread(uint32_t uiLib);
uint32_t MTHREAD_DynamicReleaseThread(uint32_t uiLib, uint32_t uiThread);
uint32_t MTHREAD_CancelDynThread(uint32_t uiLib, uint32_t uiThread);
void *MTHREAD_GetSelfContext(uint32_t uiLib, uint32_t uiThread);
bool MTHREAD_ThreadIsWorking(uint32_t uiLib);

// High-availability framework
uint32_t HAF_GetSelfHaState(uint32_t uiCid, uint32_t *puiRole);
uint32_t HAF_Subscribe(uint32_t uiCid, uint32_t uiKind, uint32_t uiNum, const uint32_t *puiPartner);
uint32_t HAF_UnSubscribe(uint32_t uiCid, uint32_t uiKind, uint32_t uiNum, const uint32_t *puiPartner);
uint32_t HAF_GetPartnerInfo(const DMS_MSG *pstMsg, HAF_PARTNER_INFO *pstInfo);
uint32_t HAF_PartnerStatusAck(const DMS_MSG *pstMsg);
uint32_t HAF_SendNewBackupAck(uint32_t uiCid);
uint32_t HAF_SendBackupGoneAck(uint32_t uiCid);
uint32_t HAF_SendStartWorkRsp(uint32_t uiCid, uint32_t uiResult);
uint32_t HAF_SendPromptPrimaryRsp(uint32_t uiCid, uint32_t uiResult);
uint32_t HAF_SendStopPrimaryRsp(uint32_t uiCid, uint32_t uiResult);
uint32_t HAF_SendStopWorkRsp(uint32_t uiCid, uint32_t uiResult);
uint32_t HAF_SendBackupReady(uint32_t uiCid, uint32_t uiResult);
uint32_t HAF_GetBackupCompCid(const DMS_MSG *pstMsg, uint32_t *puiCid);
uint32_t HAF_ReportSelfFailureWithLog(uint32_t uiCid, uint32_t uiMode, uint32_t uiCode, const char *pszText);
uint32_t HAF_SubscribeOvLoad(uint32_t uiCid, uint32_t uiNum, const HAF_OVLOAD_SUBS *pstSubs);
void *HAF_CreateOvLoadSubsHandle(const DMS_MSG *pstMsg);
uint32_t HAF_GetOvLoadSubsCount(const void *pvHandle);
const HAF_OVLOAD_INFO *HAF_GetOvLoadSubsInfo(const void *pvHandle, uint32_t uiIndex);
void HAF_DeleteOvLoadSubsHandle(void *pvHandle);

// Workflow engine
void *WFlowTmpltCreate(void *pvPubLib, const WFLOW_TBL *pstTbl);
void WFlowTmpltDestory(void *pvTmplt);
void *WFlowCreate(void *pvTmplt);
void WFlowDestory(void *pvFlow);
uint32_t WFlowRun(void *pvFlow, uint32_t uiInput, void *pvCtx);

DMS_MSG *CFG_MsgAlloc(const uint32_t *puiSender, uint32_t uiTransNo, uint8_t ucIntf, uint8_t ucSubIntf, uint32_t uiDataLen);
DMS_MSG *CFG_MsgAlloc_Ext(const uint32_t *puiSender, uint32_t uiTransNo, uint8_t ucIntf, uint8_t ucSubIntf, uint32_t uiDataLen);
DMS_MSG *CFG_CopyMsg(const DMS_MSG *pstMsg);
uint32_t CFG_MsgPool_Construct(CFG_MSG_POOL *pstPool, CFG_LOCAL_DATA *pstLocal);
void CFG_MsgPool_Destruct(CFG_MSG_POOL *pstPool, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsgPool_PushMsg(CFG_MSG_POOL *pstPool, uint32_t uiPeerCid, uint16_t usSessionId, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsgQueue_PopFront(CFG_CO_MSG_QUEUE *pstQueue, DMS_MSG **ppstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MsgQueue_IsNull(const CFG_CO_MSG_QUEUE *pstQueue);
void CFG_MsgQueue_Destruct(CFG_CO_MSG_QUEUE *pstQueue, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetComponetIDByLoc(uint32_t uiCompType, uint32_t uiLocType);
uint32_t CFG_GetComponetIDBySvcType(uint32_t uiCompType, uint32_t uiLocType, uint32_t uiSvc);
uint32_t CFG_GetLocCidByPid(uint32_t uiPid, uint32_t uiDbId, uint32_t *puiCid);
uint32_t CFG_GetParallelByCompType(uint32_t uiCompType, uint32_t **ppuiList, uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetParallelLeaderByCompType(uint32_t uiCompType);
void SimpleParallelSelecter_AddOne(PARALLEL_SELECTER *pstSel, uint32_t uiCid);
uint32_t SimpleParallelSelecter_Select(PARALLEL_SELECTER *pstSel);

// Support functions (ours, for hosts, peers and tests)
int PLT_Start(const PLT_CFG *);
void PLT_Stop(void);
int PLT_Run(void);
uint32_t PLT_HostComp(const PLT_COMP *);
void PLT_Deploy(uint32_t uiCompType, uint32_t uiInstance, uint32_t uiBoard, uint32_t uiLsId);
uint32_t PLT_AddPeer(uint32_t uiCompType, uint32_t uiInstance, void (*)(DMS_MSG *, void *), void *pvCtx);
void PLT_RemovePeer(uint32_t uiCid, bool bForGood);
uint32_t PLT_PeerConnect(uint32_t uiPeer, uint32_t uiTarget);
uint32_t PLT_RunUntilIdle(uint32_t uiMaxMs);
uint32_t PLT_RunUntilAllIdle(uint32_t uiMaxMs);
uint32_t PLT_Step(void);
void PLT_Advance(uint32_t uiMs);
void PLT_PostHa(uint8_t ucType, const void *pvData, uint32_t uiLen);
bool PLT_HaAnswer(uint8_t ucType, uint32_t *puiResult);
void PLT_HaSwitch(void);
void PLT_FlowLimit(uint32_t uiCid, uint32_t uiNum);
uint32_t PLT_Monitor(PLT_MON_REC *, uint32_t uiMax);
void PLT_DumpConns(FILE *);

} // extern "C"
