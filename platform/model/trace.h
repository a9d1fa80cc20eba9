// Performance nodes of the start-up, the monitor of worker threads, trace lines and displays.
#pragma once
#include <cstdint>

#include "platform/forward.h"
#include "platform/log/log.h"

extern "C" {

struct MIM_THREAD_MONITOR {
    uint64_t ullHeart;
    uint32_t uiMode, auiSecond[3];
    uint32_t (*pfnExtInfo)(uint32_t *puiHeart, uintptr_t hTid, uint32_t uiSeconds);
};
struct MIM_INN_CLASS {
    MIM_INN_CLASS *pstNext, *pstPrev;
    uint32_t uiCid, uiCount;
    uint64_t ullSpare;
};
struct MIM_INN_NODE {
    uint32_t uiTransNo, uiNum;
    MIM_INN_CLASS *pstFirst, *pstLast; // the component fills the list
};
struct MIM_ID2NAME {
    struct {
        uint32_t Cid, Index;
        char Name[64];
    } astRing[4096];
    uint16_t Head, Tail, MaxArry;
    uint32_t seq, FailNum;
};
struct MIM_MUTI_MAP {
    void *pImpl;
};

// The 13 nodes of the start-up, 0 to 12. Without Init nothing is noted.
uint32_t MIM_StartupPerfInit(CFG_LOCAL_DATA *pstLocal);
void MIM_StartupPerfDeinit(void);
void MIM_BeginStartupPerfNode(uint32_t uiNode);
void MIM_EndStartupPerfNode(uint32_t uiNode);
void MIM_UpdateStartupPerfNode(uint32_t uiNode, uint32_t uiPoint, uint32_t uiStep);
// An unused node gives an empty text.
uint32_t MIM_FormatStartupPerfNode(uint32_t uiNode, char *szOut, uint32_t uiSize);

// Around a task on a worker thread. One that runs longer than the second and again the third
// time gets a diagnosis line, and its callback is called. Nothing ends the task.
uint32_t MIM_ThreadMonitorBegin(const MIM_THREAD_MONITOR *pstPara, uint32_t uiCid);
void MIM_ThreadMonitorEnd(uint32_t uiCid);

// What inner configuration changed, by transaction; the newest 100 are kept.
uint32_t MIM_LIB_InitPerfInfo(uint32_t uiCid);
void *MIM_GetInnerConfigPerfTraceTree(void);
MIM_INN_NODE *MIM_LIB_CreateInnAvlNodeByTransno(void *hTree, uint32_t uiTransNo);

// One trace line each.
void MIMLIB_VTRACE_OutCmfTransBeginFmt(const char *szLabel, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
void MIMLIB_VTRACE_OutCmfTransEndFmt(uint16_t usSessionId, uint32_t uiTransNo);
void MIMLIB_VTRACE_OutErrorFmt(const char *szText);
void MIMLIB_VTRACE_OutQueryInfoFmt(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
void MIMLIB_VTRACE_OutProcObjFmt(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal);
void MIMLIB_VTRACE_OutObjInfoFmt(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiNewObjId, uint32_t uiKind,
                                 uint32_t uiPara1, uint32_t uiPara2, CFG_LOCAL_DATA *pstLocal);

// Displays: the configuration points; the newest 50 merges of candidates; the names that were
// turned into indexes (null before the first).
uint32_t MIMLIB_DBG_FormatDBDiffPoints(uint32_t uiType, void *pOutput, CMF_DBG_PRINT pfnPrint,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t MIM_DBG_FormatDBInformation(void *pOutput, CMF_DBG_PRINT pfnPrint, CFG_LOCAL_DATA *pstLocal);
MIM_ID2NAME *MIM_LIB_GetId2NameCache(void);
// Classes (0), counters (1), book (2), result tables (3), checkpoints (4) or points (5) as text;
// what does not fit is left out.
uint32_t PLT_DmDump(uint32_t uiWhat, char *pcOut, uint32_t uiSize);

// Error records of this library, log 0x81510C7: the manager that keeps them, or null.
void MIM_LIB_DBG_RegMimlibMassLogMng(void *hMassLog);
void MIM_LIB_DBG_MassLogFlushAll(void);
uint32_t MIM_LIB_MassLog_FmtMimLibErrTrace(const void *pstRec, char *szOut, uint32_t uiSize, uint32_t uiHeader);

// Each saved class must have its table in the running database; a difference gives a
// diagnosis line.
uint32_t MIMLIB_CompareTable(uint32_t uiMasterDbId, uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);
// Around copies of a running database to a file.
uint32_t MIMLIB_MutexLockForPersistRdb(void);
void PLT_MutexUnlockForPersistRdb(void);
// Deletes the records of "atomop" in an edit database that belong to the object (kind 1) or
// well-known object (kind 2).
uint32_t MIM_EDITDB_DeleteAtomOpTblBySpecField(uint32_t uiEditCdbId, uint32_t uiEditDbId, uint32_t uiKind,
                                               uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal);

// A set of pairs (command, information item). It keeps copies; items are the same when all
// their bytes are, parameters included.
void MIM_MutiMap_Init(MIM_MUTI_MAP *pstMap);
uint32_t MIM_MutiMap_Insert(MIM_MUTI_MAP *pstMap, uint32_t uiCmd, const void *pstItem);
bool MIM_MutiMap_IsContainsInfoItem(const MIM_MUTI_MAP *pstMap, uint32_t uiCmd, const void *pstItem);
void MIM_MutiMap_DropAll(MIM_MUTI_MAP *pstMap);

} // extern "C"
