// An application asks whether the configuration that a location works with is still the right
// one: its code is compared with the running database's, on both boards.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_LOC_VERI_OPER = 19;
inline constexpr uint32_t CFG_LOC_VERI_OPER_SMALLSYS = 22;                           // of the answer of a small system
inline constexpr uint32_t CFG_LOC_VERI_KIND_AT = 20, CFG_LOC_VERI_RESTORING = 15048; // in the application's message
inline constexpr uint16_t CFG_BLOCK_LOC_VERI = 138;

#pragma pack(push, 1)
// In the application's message.
struct CFG_LOC_VERI_BLOCK {
    uint32_t uiOperCode; // CFG_LOC_VERI_OPER
    uint32_t uiLocId;
    uint64_t ullCode; // network order in the message
};
// Between the boards, as the only block.
struct CFG_LOC_VERI_PEER_BLOCK {
    uint16_t OpType;
    uint16_t OpLen;
    uint32_t uiLocId;
    uint64_t ullCode;  // the application's; in an answer the other board's
    uint32_t uiResult; // 0xFFFFFFFF in a request
};
#pragma pack(pop)
static_assert(sizeof(CFG_LOC_VERI_BLOCK) == 16 && sizeof(CFG_LOC_VERI_PEER_BLOCK) == 20);

extern "C" {

// The application's request. One that waits already is not taken twice.
CFG_MSG_FN CFG_LocCfgVerifyMsgProc;
uint32_t CFG_LocCfgVerifyMsgProcForCommCheck(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_LocCfgVerifyMsgProcForRestoreCheck(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsSameLocCfgVeriMsg(DMS_MSG *pstMsg, uint16_t usQueueId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_LocVerifyMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

// Between the boards.
uint32_t CFG_SendLocCfgVerifyReq2Bakup(uint16_t usSessionId, const CFG_LOC_VERI_BLOCK *pstBlock, DMS_MSG *pstMsg,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeLocCfgVerifyReq(uint16_t usSessionId, uint32_t uiLocId, uint64_t ullCode, DMS_MSG **ppstReq,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeLocCfgVerifyRsp(DMS_MSG *pstReq, uint32_t uiResult, uint64_t ullCode, DMS_MSG **ppstRsp,
                                 CFG_LOCAL_DATA *pstLocal);
CFG_MSG_FN CFG_MsgCfgiLocVerifyReq;
CFG_MSG_FN CFG_MsgCfgiLocVerifyRsp;

// The end: the ADM gets the right code, the application its answer. uiException 1: nothing was compared.
uint32_t CFG_MsgLocVerifyEnd(uint32_t uiRet, uint64_t ullCode, uint32_t uiException, const CFG_LOC_VERI_BLOCK *pstBlock,
                             DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendLocCfgVerifyReq2ADM(uint16_t usSessionId, uint32_t uiLocId, uint64_t ullCode,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateLocCfgVerifyRsp(DMS_MSG *pstMsg, uint32_t uiOperCode, uint32_t uiRet, uint32_t uiLocId,
                                   DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
