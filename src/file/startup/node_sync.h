// Sends the configuration file to another node of the operating system that has come up.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_CLASS_SYN_CFGFILE = 0x081560A6; // record: the node, u32
inline constexpr uint32_t CFG_SYN_CFGFILE_MS = 900000;

extern "C" {

uint32_t CFG_SynConfigurationFile2SlaveTimerStart(uint32_t uiOsNodeId, uint32_t uiLocId, CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_SynConfigurationFile2SlaveTimeOut; // the owner is the node's identifier
uint32_t CFG_SynConfigurationFile2SlaveTransStart(uint32_t uiOsNodeId, CFG_LOCAL_DATA *pstLocal);
CFG_SUB_TRANS_END_FN CFG_SynConfigurationFile2SlaveTransEnd; // pvPrivate: the node's identifier, freed here

} // extern "C"
