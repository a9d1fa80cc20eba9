// The end of an edit from inside: its session is released and the application answered.
#pragma once
#include "cfg.h"

// What a reserved session works for: its transaction flag masked with CFG_CONFIG_TYPE_MASK.
inline constexpr uint8_t CFG_CONFIG_TYPE_MASK = 0x17;
inline constexpr uint8_t CFG_CONFIG_TYPE_NONE = 0; // an agent's own session
inline constexpr uint8_t CFG_CONFIG_TYPE_INNER = 1;
inline constexpr uint8_t CFG_CONFIG_TYPE_PARALLEL = 4; // inner configuration beside others
inline constexpr uint8_t CFG_CONFIG_TYPE_APP = 16;

inline constexpr uint32_t CFG_INFO_WAIT_PROLONGED = 0x801F16; // the request goes on: its context stays

extern "C" {

// The last answer of an edit; those of agents' own sessions pass on.
CFG_MSG_FN CFG_EditConfigTerRspOnReady;
CFG_MSG_FN CFG_AppInnerCfgRsp;
CFG_MSG_FN CFG_AppConfigRsp;

// The answer with the information codes of an agent's response.
uint32_t CFG_CreateInnerCfgRspWithInfoCode(const DMS_MSG *pstReq, const DMS_MSG *pstCfgiRsp, CFG_LOCAL_DATA *pstLocal,
                                           DMS_MSG **ppstRsp);

uint32_t CFG_InnerCfgDropBookTbl(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// A queued request has waited too long. The caller deletes its context unless the result is
// CFG_INFO_WAIT_PROLONGED.
uint32_t CFG_InnerConfigMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InnerConfigTimeout(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
