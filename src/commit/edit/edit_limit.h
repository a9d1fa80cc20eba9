// Edits end before memory does: limits of a session's atoms and of the machine.
#pragma once
#include "commit/edit/edit_config.h"

inline constexpr uint32_t CFG_INFO_MAX_CONFIG = 741;
inline constexpr uint32_t CFG_INFO_NEAR_MAX_CONFIG = 1045;

extern "C" {

// CFG_ERR_HIT_MAX_CONFIG, and the information codes that go with it.
uint32_t CFG_EditConfig_CheckOverLimit(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_CONTEXT *pstEdit,
                                       uint16_t usEffectMode, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
// *ppvItem: the information item of the session's own limit, which the caller owns; null when
// something else is the limit.
bool CFG_SessionIsOverflow(uint16_t usSessionId, void **ppvItem, CFG_LOCAL_DATA *pstLocal);
bool CFG_MemoryAndAtomIsWillOverflow(uint32_t uiAtomNum, uint32_t uiRate1, uint32_t uiRate2, uint32_t uiThreshold);
bool CFG_MemoryAndAtomIsOverflow(uint32_t uiAtomNum, uint32_t uiRate1, uint32_t uiRate2, uint32_t uiThreshold);
bool CFG_TEST_STUB_IsOverFlow(uint16_t usSessionId);
uint32_t CFG_EditConfig_CheckOverLimitInfoCode(void *pvItem, CMF_INFOCODE_MANAGER *pstMng, CFG_LOCAL_DATA *pstLocal);

// A trace of inner configuration: how many changes of which classes an edit has made. For classes
// on the trace's list only, and while it is on.
void CMF_SetWhiteInnerConfigPerfTraceBegin(CFG_WAIT_MSG_BUF *pstContext);
void CMF_SetWhiteInnerConfigPerfTraceEnd(CFG_WAIT_MSG_BUF *pstContext, uint16_t usSessionId);
uint32_t CMF_AddDetailAtomInfoToInnAVLTree(void *pvTree, uint32_t uiTransNo, uint16_t usSessionId);
uint32_t CMF_AddInnAtomInfoNode(MIM_INN_NODE *pstNode, uint32_t uiClassId);

} // extern "C"
