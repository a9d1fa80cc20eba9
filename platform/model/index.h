// The numbers of objects.
//
// Every object has an index, unique in its class; other objects refer to it by this number,
// so it is the same on both boards. Two stores stand behind it: the counters say which number
// a class gives next, and the book says which numbers each open candidate has taken. Both
// live in memory; the counters are also kept in the running database ("sysindexmng").
//
// Whoever writes a new record takes its number here, or notes the one that it brings.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

#pragma pack(push, 1)
struct MIM_IDXBOOK_REC { // sent to the standby
    uint32_t uiCid, uiNumber, uiCdbId;
};
struct MIM_IDXMNG_REC { // sent to the standby, and a record of "sysindexmng"; class 0: a virtual system exists
    uint32_t uiCid, uiVsId, uiNext;
};
#pragma pack(pop)

// A number that no record and no open candidate has. With a candidate it stands on its page
// and comes back when the work is given up.
uint32_t PLT_TakeIndex(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiCid, uint32_t *puiIndex);
// A record brings its number: the class gives only higher ones from now on.
uint32_t PLT_NoteIndex(uint32_t uiRdbId, uint32_t uiCid, uint32_t uiIndex);

// The index of the object with that name. The value is {u32 class, name}; the answer, a u32,
// may take the question's place. Unknown class or name: PLT_ERR_NOT_FOUND.
uint32_t CMF_QueryIndexByName(uint32_t uiCdbId, uint32_t uiDbId, uint32_t uiVsId, const void *pValue,
                              uint16_t usValueLen, void *pDst, uint16_t *pusIndex, uint16_t *pusDstLen,
                              CFG_LOCAL_DATA *pstLocal);

// After the candidate went into the running database: closes its page and keeps the counters,
// unless a restore runs that will keep them once at its end.
uint32_t CMF_IndexCommit(uint16_t usSessionId, uint32_t uiRdbId, uint32_t uiCdbId, uint32_t uiRestoring,
                         CFG_LOCAL_DATA *pstLocal);
// The candidate's work is given up: its numbers come back as far as they are the highest.
uint32_t CMF_IndexDrop(uint16_t usSessionId, uint32_t uiRdbId, uint32_t uiCdbId, CFG_LOCAL_DATA *pstLocal);
// After an edit: the same for numbers whose records are no longer in the candidate.
uint32_t CMF_IndexReleaseForCfg(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// Drops the page; its numbers stay taken.
uint32_t MIM_LIB_DeleteBookTblByCdbId(uint32_t uiCdbId, CFG_LOCAL_DATA *pstLocal);

// Raises each counter above the highest number in the class's table.
uint32_t CMF_IndexCorrect(uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);
// Load the counters from the running database; the standby also empties the book.
uint32_t MIM_LIB_IdxRestoreFromDB(uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_IdxSlaveRestoreFromDB(uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_IdxSaveToDB(uint32_t uiCdbId, uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
void MIM_LIB_IdxDestruct(void);
// The class counts from 1 again; its table has just been emptied.
uint32_t MIM_LIB_IdxMngSecClearByCid(uint32_t uiRdbId, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_LIB_ResetIndexInfoForTmpTbl(uint32_t uiRdbId, uint32_t uiCid, uint32_t uiLsId, uint32_t uiFlag,
                                         CFG_LOCAL_DATA *pstLocal);
// Table 50 of the depository database: package index, class, field, old and new index.
uint32_t MIM_CreateIndexRefreshTbl(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);

// The page of the session's candidate, and the counters of the classes on it, on their way to
// the standby: {u16 session, u16 count, records} within *pusLen bytes. The iteration state is
// 0 at the start and at the end; in between it is the address of a block from QEB_Malloc_F,
// which the caller frees when it breaks off.
uint32_t CMF_CreateIndexBookExtractNext(uint16_t usSessionId, uint16_t *pusLen, void *pOut, uint64_t *pullIter,
                                        uint8_t *pucIsEnd, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_CreateIndexMngExtractNext(uint16_t usSessionId, uint16_t *pusLen, void *pOut, uint64_t *pullIter,
                                       uint8_t *pucIsEnd, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_BakRestoreIndexBookTbl(uint16_t usSessionId, uint16_t usCount, const void *pRecs,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_BakRestoreIndexMngTbl(uint16_t usSessionId, uint16_t usCount, const void *pRecs, CFG_LOCAL_DATA *pstLocal);

// Virtual systems stand in "sysindexmng" as records of class 0. Which ones a session created
// or deleted, the depository's list says.
uint32_t CMF_InitVRIndex(uint16_t usSessionId, uint32_t uiVsId, uint32_t uiLsId, uint32_t uiRdbId,
                         CFG_LOCAL_DATA *pstLocal);
// Removes the records of the session's virtual systems with that operation: 2 deleted, after
// a good commit; 0 created, when the work is dropped.
uint32_t CMF_ClearAllVrIndexByOpCode(uint16_t usSessionId, uint32_t uiOpCode, CFG_LOCAL_DATA *pstLocal);
// The record of the last one on the list, when it was created.
uint32_t CMF_ClearCurrVrIndex(uint16_t usSessionId, uint32_t uiRootObjId, CFG_LOCAL_DATA *pstLocal);
// The records of those that the session both created and deleted.
uint32_t CMF_ClearVrForCreateAndDelete(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
