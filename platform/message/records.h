// A few records and switches of the configuration that messages are made from.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

// The caller frees what he gets. No record: PLT_ERR_NOT_FOUND; for the policy, number 0 and null.
uint32_t CMF_GetCliPolicyRec(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t *puiNum, void **ppvRec,
                             CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_GetVsContainerByVrId(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiVsId, CMF_VS_CONTAINER **ppstRec);
uint32_t CMF_GetVsMirrorInfoByVrId(uint32_t uiRdbId, uint32_t uiVsId, void **ppvRec);
uint32_t PLT_GetVsMirror(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiVsId, void **ppvRec); // as a candidate has it

// Whether the command line checks what a buildrun brings: for each domain, 1 at first.
void CMF_SetBuildrunCheck(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlag);
uint32_t PLT_GetBuildrunCheck(uint32_t uiLsId, uint32_t uiVsId);
extern uint32_t g_bBuildrunCheckIsSetByPdt;

} // extern "C"
