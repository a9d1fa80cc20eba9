// An agent changes what its session says about the user, moves it to another virtual system,
// or asks which sessions still exist.
#pragma once
#include "cfg.h"

#pragma pack(push, 1)
struct CFG_DOMAIN_BLOCK {
    uint32_t uiLrId;
    uint32_t uiVrId;
};
// One answer for each session asked about.
struct CFG_SSN_EXIST_ITEM {
    uint16_t usSessionId;
    uint16_t usExists;
};
#pragma pack(pop)
static_assert(sizeof(CFG_DOMAIN_BLOCK) == 8 && sizeof(CFG_SSN_EXIST_ITEM) == 4);

inline constexpr uint32_t CFG_SSN_EXIST_MAX = 16370; // sessions in one question

extern "C" {

CFG_MSG_FN CFG_EditSessionOrgReqOnIdle;
// A busy session takes what does not touch its work; moving it is refused.
CFG_MSG_FN CFG_EditSessionOrgReqOnFailOver;
CFG_MSG_FN CFG_MsgQuerySsnExistProc;

uint32_t CFG_EditSessionDomainBlock(const CFG_DOMAIN_BLOCK *pstDomain, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_EditSession_CreateRspMsg(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                      DMS_MSG **ppstRsp);

} // extern "C"
