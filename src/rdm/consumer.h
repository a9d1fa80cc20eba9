// Consumers: they subscribe to classes, then ask once for the records that are present, and
// from then on get every change.
//
// A consumer that the framework has not reported as present yet gets its answer when that
// happens. Leaving drops all of its subscriptions, whatever classes the request names.
#pragma once
#include "rdm/registry.h"

enum RDM_CUM_OPERATION : uint32_t {
    RDM_CUM_SUBSCRIBE = 26,
    RDM_CUM_UNSUBSCRIBE = 27,
    RDM_CUM_FIRST_GET = 28,
};

extern "C" {

extern const RDM_CONSUMER_ROW g_astRdmCumSubscribeTbl[5];
extern const RDM_CONSUMER_ROW g_astRdmCumUnSubscribeTbl[5];
extern const RDM_CONSUMER_ROW g_astRdmCumRequestTbl[5];

// Requests of consumers. They are answered by messages of their own, never through *ppstRsp.
CFG_MSG_FN RDM_SubscribeProc; // and unsubscribe
CFG_MSG_FN RDM_QueryFullProc;

// Subscribe. The stub answers a request without classes itself; any result but 0 ends it there.
RDM_CONSUMER_FN RDM_ProcSubscribeReq;
RDM_CONSUMER_FN RDM_CumSubscribeOnStub;
RDM_CONSUMER_FN RDM_CumSubscribeOnHaOk;
RDM_CONSUMER_FN RDM_CumSubscribeOnHaNokGetOk;
RDM_CONSUMER_FN RDM_CumSubscribeOnHaNokGetNok;
RDM_CONSUMER_FN RDM_CumSubscribeOnNoSubscribed;

RDM_CONSUMER_FN RDM_ProcUnSubscribeReq;
RDM_CONSUMER_FN RDM_CumUnSubscribeOnSubscribed;
RDM_CONSUMER_FN RDM_CumUnSubscribeOnNoSubscribed;

// First get.
RDM_CONSUMER_FN RDM_ProcFirstGetReq;
RDM_CONSUMER_FN RDM_CumRequestOnAck;
RDM_CONSUMER_FN RDM_CumRequestOnOk;
RDM_CONSUMER_FN RDM_CumRequestOnNok;

// All classes of the request or, when one cannot be registered, none.
uint32_t RDM_AddBatchSubscribeInfo2List(const RDM_CUM_REQUEST *pstAtom, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_DelBatchSubscribeInfoFromList(const RDM_CUM_REQUEST *pstAtom, uint32_t uiNum, // the first uiNum classes
                                           CFG_LOCAL_DATA *pstLocal);

uint32_t RDM_SendSubscribeRspMsg(uint32_t uiConsumer, uint32_t uiOperation, uint32_t uiResult,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_SendRequestRspMsg(const RDM_CUM_REQUEST *pstAtom, const DMS_MSG *pstReq, uint32_t uiResult,
                               CFG_LOCAL_DATA *pstLocal);

} // extern "C"
