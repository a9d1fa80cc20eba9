// Checkpoint records: what each of the last commits changed, with old and new images, so that
// any older state is found by undoing from now backwards.
//
// They live in the depository database, in memory only: "CkpMng" has a record for each
// commit, "vr0_ckp" one for each changed object. The images belong to this
// library; those of a deleted record are freed a minute later, because a copy for the standby
// may still be reading them.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

#pragma pack(push, 1)
struct MIM_CKP_INFO {
    uint32_t uiCid, uiIid, uiCkpNo; // class, object, the commit's flow identifier
    void *pAddr;                    // new image
    uint16_t usOp, usSpare;         // 0 create, 1 set, 2 delete
    void *pOldAddr;                 // old image, or null
    uint32_t uiSno, uiVrId;
};
struct MIM_CKPMNG_REC {
    uint32_t uiCkpNo, uiVsId, uiFlowId, uiRecNum;
    uint16_t usSsnId;
    uint32_t uiTime, uiVsNum;
    struct {
        uint32_t uiVsId, uiUserConfigId;
    } astVs[19]; // the changed virtual systems, with the identifiers that the commit gives them
};
#pragma pack(pop)
static_assert(sizeof(MIM_CKP_INFO) == 40 && sizeof(MIM_CKPMNG_REC) == 178);

// "CkpMng": makes it, or leaves the one that exists; its number.
uint32_t MIM_LIB_CkpMng_CreateTbl(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_CkpMng_GetTblId(uint32_t uiDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal);
// The number of "vr0_ckp", which has the objects of all virtual systems; PLT_DB_NO_TABLE before the
// first commit.
uint32_t MIM_LIB_RealGetCkpinfoTblId(uint32_t uiVsId, uint32_t uiDbId, uint16_t *pusTblId, CFG_LOCAL_DATA *pstLocal);

// Records a commit, before the session's candidate is merged. The oldest checkpoints beyond
// 100 go.
uint32_t CMF_GenerateCkpinfo(const DEP_SESSION_PUBINFO *pstInfo, uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal);
// Takes back what a commit has recorded that failed afterwards; nothing is a success.
uint32_t PLT_CkpForget(uint32_t uiFlowId);
// Inserts a record that the master sent, in the place of an equal one. On success both images
// belong to this library, on failure the caller frees them.
uint32_t MIM_LIB_InsertOneCkpinfoRec(uint32_t uiDbId, uint16_t usTblId, const MIM_CKP_INFO *pstRec,
                                     CFG_LOCAL_DATA *pstLocal);
// Deletes the virtual system's checkpoints up to and including that one.
uint32_t CMF_CKP_AgingRecsByEndPoint(uint16_t usSessionId, uint32_t uiDbId, uint16_t usMngTblId, uint16_t usInfoTblId,
                                     uint32_t uiEndPoint, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
// The lowest checkpoint with that configuration identifier of the virtual system.
uint32_t MIM_LIB_GetCkpNoFromVsConfigID(uint32_t uiVsId, uint32_t uiConfigId, uint32_t *puiCkpNo,
                                        CFG_LOCAL_DATA *pstLocal);

// Deletes everything; PLT_ERR_NOT_FOUND when there was nothing. The session is for logs only.
uint32_t MIM_LIB_CKP_ClearAllCkpAndCkpMngRecs(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// Delete what belongs to one virtual system; nothing is a success.
uint32_t MIM_LIB_CKP_ClearAllCkpAndCkpMngRecsForDelVs(uint16_t usSessionId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_CKP_ClearAllCkpAndCkpMngRecsForResetVs(uint16_t usSessionId, uint32_t uiVsId,
                                                        CFG_LOCAL_DATA *pstLocal);

// "CkpMng" on its way to the standby: {u16 count, records} in host order. pvData is the
// caller's {u64 iteration state, u32 database, u32 table}, which Free frees with what hangs on it.
uint32_t CMF_Baktype_CkpMngInfoNext(void *pvData, uint16_t *pusLen, void *pOut, uint8_t *pucIsEnd,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_Baktype_CkpMngInfoRestore(uint32_t uiLen, void *pData, CFG_LOCAL_DATA *pstLocal);
void CMF_Baktype_CkpMngInfoBakFree(void *pvData, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
