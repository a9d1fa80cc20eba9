// Versions and verification codes.
//
// A location's code tells an application whether its stored database still fits the
// configuration. It is new whenever the configuration was replaced as a whole.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

// Gives a code to each location that has none; or to all. Without such a table: 0.
uint32_t MIM_InitLocVeriCodeTableRec(uint32_t uiMasterDbId, uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_UpdateAllLocVeriCodeTableRec(uint32_t uiMasterDbId, uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_UpdateAllLocCfgVeriCodeRec(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
// Table "compvericode" of the depository database: a code for each component.
uint32_t MIM_InitCompVeriCodeTableRec(uint32_t uiMasterDbId, uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);
// Whether a database was made on this data model: 0, else PLT_ERR_OTHER_VERSION, which is also stored in *puiResult when
// that is given. Models with other records differ, though their versions may have one name. With a path: the file, or an
// archive with "config.dat"; without: the restored database of that name.
uint32_t CMF_VerifyMimVersion(const char *szDbName, const char *szPath, uint32_t *puiResult, uint32_t uiCid);
// What tells this data model from others whose version has the same name; 0 when older software has made it.
uint32_t PLT_ModelRecordsCode();

} // extern "C"
