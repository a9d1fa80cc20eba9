// Partners of the dynamic data that come and go, and messages to them that were not delivered.
//
// A generator or consumer that comes gets the answer that it was waiting for. When a generator
// goes, its records are withdrawn; a consumer that goes loses its subscriptions.
#pragma once
#include "rdm/registry.h"

inline constexpr uint32_t RDM_CAUSE_REMOVED = 4; // the partner will not come back

template <class Handler> struct __attribute__((packed)) RDM_PARTNER_STATUS_ROW {
    uint8_t CompStatus;
    uint8_t ucStatus; // RDM_HELLO_STATUS or RDM_GET_STATUS
    uint8_t aucRes[2];
    Handler pfn;
};

struct RDM_REL_ACTION_ROW {
    uint16_t usMsgType;
    uint16_t usTransType;
    uint32_t uiEvent;    // 1: not delivered
    CFG_MSG_HANDLER pfn; // a message left in *ppstRsp is sent
};
static_assert(sizeof(RDM_REL_ACTION_ROW) == 16);

extern "C" {

// The node may be freed by the handler.
typedef uint32_t RDM_GEN_PARTNER_FN(const HAF_PARTNER_INFO *pstInfo, RDM_GEN_STATUS *pstNode, CFG_LOCAL_DATA *pstLocal);
typedef uint32_t RDM_CUM_PARTNER_FN(const HAF_PARTNER_INFO *pstInfo, RDM_CUM_STATUS *pstNode, CFG_LOCAL_DATA *pstLocal);
typedef RDM_PARTNER_STATUS_ROW<RDM_GEN_PARTNER_FN *> RDM_GEN_PARTNER_ROW;
typedef RDM_PARTNER_STATUS_ROW<RDM_CUM_PARTNER_FN *> RDM_CUM_PARTNER_ROW;
static_assert(sizeof(RDM_GEN_PARTNER_ROW) == 12);

extern const RDM_GEN_PARTNER_ROW g_astRdmGenPartnerStatus[6];
extern const RDM_CUM_PARTNER_ROW g_astRdmCumPartnerStatus[4];
extern const RDM_REL_ACTION_ROW g_astRdmRelActionTbl[3];

// The framework's report on a partner, which the component has acknowledged already.
CFG_SUBIF_FN RDM_OnMsgHaMsgTypeIsSubscribe;
uint32_t RDM_PartnerStatusOfGenProc(const HAF_PARTNER_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_PartnerStatusOfCumProc(const HAF_PARTNER_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal);

RDM_GEN_PARTNER_FN RDM_GenPartnerStatusOnHaOkHelloNok;
RDM_GEN_PARTNER_FN RDM_GenPartnerStatusOnHaOkHelloOk;
RDM_GEN_PARTNER_FN RDM_GenPartnerStatusOnHaOkDeleteing;
RDM_GEN_PARTNER_FN RDM_GenPartnerStatusOnHaNokHelloNok;
RDM_GEN_PARTNER_FN RDM_GenPartnerStatusOnHaNokHelloOk;
RDM_GEN_PARTNER_FN RDM_GenPartnerStatusOnHaNokDeleteing;
RDM_CUM_PARTNER_FN RDM_CumPartnerStatusProcOnHaOkGetNok;
RDM_CUM_PARTNER_FN RDM_CumPartnerStatusProcOnHaOkGetOk;
RDM_CUM_PARTNER_FN RDM_CumPartnerStatusProcOnHaNokGetNok;
RDM_CUM_PARTNER_FN RDM_CumPartnerStatusProcOnHaNokGetOk;

// What became of a message of the application interface that was sent reliably. Failures are
// only logged: nothing is sent again.
uint32_t RDM_REL_AppcfgiMsgHandler(DMS_MSG *pstMsg, uint32_t uiEvent, CFG_LOCAL_DATA *pstLocal);
CFG_MSG_FN RDM_REL_UpdateDynReqSendFail;
CFG_MSG_FN RDM_REL_SubscribeRspSendFail;
CFG_MSG_FN RDM_REL_QueryfullRspSendFail;

} // extern "C"
