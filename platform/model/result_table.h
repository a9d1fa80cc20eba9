// What a commit changes: the result tables, and the road of a candidate into the running
// database.
//
// Each virtual system has a table "vr<n>_rslt" in the depository database, with one record
// for each object that a session's commit changes. Partners read it to tell applications.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

#pragma pack(push, 1)
struct MIM_RSLT_REC {
    uint32_t uiSno, uiCid, uiIid /* the object's index */, auiSpare[9];
    uint16_t usOp /* 0 create, 1 set, 2 delete */, usSsnId;
    uint32_t uiVrId;
    uint8_t ucFlag;
};
#pragma pack(pop)
static_assert(sizeof(MIM_RSLT_REC) == 57);

struct MIM_CDB_NODE {
    uint32_t uiConfigId;
    uint16_t usSessionId, usSpare;
};

// Empties and fills the session's result table from its candidate.
uint32_t PLT_DmBuildResult(uint16_t usSessionId);
// Makes the session's candidate the running configuration: writes the configuration point, so
// that a restart knows the change; merges the candidate, which ends it; closes its numbers.
// After a failure nothing has changed, point and numbers are taken back, and the candidate has
// to be rolled back. A change that could not be kept is refused: disk full is PLT_ERR_CHECKPOINT_DISK_FULL.
uint32_t PLT_DmPersist(uint16_t usSessionId);

// The session's records in all result tables. No table or no record: 0.
uint32_t CMF_GetRsltTblRecNum(uint16_t usSessionId, uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal);
// Deletes the session's records in its virtual system's table, or in all of them.
uint32_t CMF_ClearCfgRsltSeqTab(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_ClearLsCfgRsltSeqTab(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// Makes the virtual system's table anew, empty.
uint32_t CMF_RecreateRsltSeqTbl(uint32_t uiLsId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
// The table's number; it is not made when it is missing: PLT_DB_NO_TABLE.
uint32_t MIM_LIB_RealGetRsltseqTblId(uint32_t uiVsId, uint32_t uiDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal);
// The virtual systems other than 0 in the session's records, ascending, with room for one
// more entry behind the last; the flag is 1 when 0 is among them. The caller frees the list.
uint32_t CMF_CfgResultTable_GetDiffVRList(uint16_t usSessionId, uint32_t **ppuiVsId, uint32_t *puiNum,
                                          uint32_t *puiAddVs0, CFG_LOCAL_DATA *pstLocal);
// Fills the session's table with the objects of the checkpoints between two configuration
// identifiers of the virtual system, each object once. One of the two missing: PLT_ERR_CHECKPOINT_MISSING.
uint32_t CMF_CfgResultTable_InitFromCheckPoints(uint16_t usSessionId, uint32_t uiVsId, uint32_t uiFirst,
                                                uint32_t uiLast, CFG_LOCAL_DATA *pstLocal);

// The configuration on which each session's candidate was last checked; identifier 0 is
// today's, session 0xFFFF is none.
uint32_t MIM_UpdateCDBNode(const MIM_CDB_NODE *pstNode, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_UpdateCDBNodeConfigID(uint16_t usSessionId, uint32_t uiConfigId, CFG_LOCAL_DATA *pstLocal);
void MIM_DeleteCDBNode(uint16_t usSessionId);
// Whether somebody else has changed, in the running database, a record that the session's
// candidate changes. True also when that cannot be found out.
bool MIM_CheckCurrentCDBConflict(uint16_t usSessionId, uint32_t uiConfigId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
