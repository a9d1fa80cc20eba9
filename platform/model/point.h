// Configuration points: every commit since the last save, on disk, so that a restart loses
// nothing that was answered.
//
// A point is a file "cfgdiff_<first>_<last>.dat" in "$DATA:/box": `last` is the commit's flow
// identifier, `first` the one after the point before, so the names alone show a gap. The base
// is the flow identifier of the configuration in the startup file. A save moves it; a restart
// merges what lies after it into the running database. "cfgdiff_mng.dat" holds the base. A base
// of 0 says that the startup file is of another line of commits: no point applies to it.
//
// There is one chain for the whole board: the virtual system is 0 in all calls but those about a trial or a replay.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

struct MIM_DIFF_REC {
    uint32_t uiKind;   // 0 new row, 1 old row and new row, 2 deleted row
    uint32_t uiLength; // 4 + bytes of data
    uint32_t uiValue;  // class
    uint8_t aucData[];
};

// Reads what is on disk; may be called again. Destroy forgets it; files stay.
uint32_t CMF_DBDiff_Init(uint32_t uiVsId, uint32_t uiParam, CFG_LOCAL_DATA *pstLocal);
void CMF_DBDiff_Destroy(uint32_t uiVsId);

// Writes the point of a commit, before its candidate is merged; when this returns 0, the
// change survives a power cut. Nothing is written while the depository or the save mode
// forbids points. After a point that could not be written (disk full: PLT_ERR_CHECKPOINT_DISK_FULL) none follows
// until the base moves, and GetEntirety says PLT_ERR_POINT_DAMAGED: only a new base makes the chain whole.
uint32_t CMF_CreateConfigPoint(uint32_t uiCdbId, uint32_t uiRdbId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
// Takes the newest point back, after its commit failed. None: 0.
uint32_t PLT_DmDropLastPoint(void);

// The points of a virtual system are on trial from now on; and no longer, durably, whether the
// trial was confirmed or rolled back. Both may be called again.
void PLT_DmBeginTrial(uint32_t uiVsId);
uint32_t PLT_DmEndTrial(uint32_t uiVsId);
// At a start, before the merge: one more point takes back what was still on trial.
uint32_t PLT_DmUndoTrials(void);

// At a start, before that: whether commits may be missing. What lies behind a gap or a damaged file, and the
// damaged one itself, are then out of the chain; the points before it can be merged.
bool PLT_DmMayHaveLostPoints(void);

// The next startup file is about to be that one, and the base to be set afterwards. A start from
// it that comes in between finds the base 0. An empty name: the file stays after all.
uint32_t PLT_DmExpectStartup(const char *szName);
// The base is 0: the next start gives the configuration of the startup file, and adds no point.
bool PLT_DmArePointsVoid(void);
// This start could not load what ran before. It waits on the disk, and the next start tries again unless there is
// another base by then. Until then the base is 0 here, and commits leave no points. False: there was nothing.
bool PLT_DmLeaveToNextStart(void);
bool PLT_DmDoPointsWait(void);
// Whether the points lead from one flow identifier to the other, with all commits that lie between.
bool PLT_DmDoPointsLead(uint32_t uiFrom, uint32_t uiTo);
// A commit goes on although nothing keeps it. Until there is a new base, GetEntirety gives PLT_ERR_POINT_DAMAGED.
void PLT_DmMissCommit(void);
// A start replays the startup text of that virtual system. Until the end its sessions' commits leave no points: a start
// that is cut off replays the text again, and a point for each line would hold up everybody. What runs is to be kept by
// a new base then. False: it has not begun.
void PLT_DmBeginReplay(uint32_t uiVsId);
bool PLT_DmEndReplay(uint32_t uiVsId);
// At a start, before the merge: whether older software has noted that the points fit another database than this one. It
// did so when a standby's fill began, which may have been cut off.
bool PLT_DmArePointsForeignTo(uint32_t uiFlowId, uint32_t uiCode);

// Base and last point, always filled. 0: base + 1 to last is there, whole. PLT_ERR_NO_POINT: no
// point, or base 0. PLT_ERR_POINTS_OLDER: all points are at or below the base.
// PLT_ERR_POINT_DAMAGED: a gap or a damaged file.
uint32_t CMF_DBDiff_GetEntirety(uint32_t uiVsId, uint32_t uiArea, uint32_t *puiBase, uint32_t *puiLast,
                                CFG_LOCAL_DATA *pstLocal);
// The same without reading the files.
uint32_t CMF_DBDiff_FastGetEntirety(uint32_t uiVsId, uint32_t *puiBase, uint32_t *puiLast, CFG_LOCAL_DATA *pstLocal);
// The last point's number, or the base.
uint32_t CMF_DBDiff_GetLastPoint(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_GetUserPointNumber(uint32_t uiVsId, uint32_t uiPoint, uint32_t *puiUserId,
                                       CFG_LOCAL_DATA *pstLocal);
// Stores the base durably; deletes nothing. The reason goes to the diagnosis log.
uint32_t CMF_DBDiff_UpdateBaseID(uint32_t uiVsId, uint32_t uiBaseId, const char *szReason, CFG_LOCAL_DATA *pstLocal);
// Deletes the points at or below the base, or all of them.
uint32_t CMF_DBDiff_DeleteUnusedPoint(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_DeleteAll(uint32_t uiVsId, const char *szReason, CFG_LOCAL_DATA *pstLocal);
// A new point is durable before it has its file. These two calls write the files that are
// missing: full path and number of the first point above that one (none: PLT_ERR_NO_POINT), and the
// path of any name in the points' folder.
uint32_t CMF_DBDiff_GetNextFileByPoint(uint32_t uiPoint, char *szPath, uint32_t uiSize, uint32_t *puiNext,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_GetFullPath(const char *szName, char *szPath, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);

// Bytes of all points. Space is low when they take more than the first limit, or the disk has
// less than the second free; 0 is no limit. A save is due then.
uint32_t CMF_DBDiff_GetRealDataSize(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_UpdateSpaceLimit(uint32_t uiVsId, uint32_t uiMaxBytes, uint32_t uiMinFreeBytes,
                                     CFG_LOCAL_DATA *pstLocal);
bool CMF_DBDiff_IsSpaceLow(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);

// Whether the points were made on the data model of that running database's description. The
// question means that this database was loaded: its flow identifier is the base from now on,
// unless the base is 0.
bool CMF_DBDiff_IsVersionMatch(uint32_t uiVsId, const void *pstDesc, CFG_LOCAL_DATA *pstLocal);
// Writes the points from first to last into the candidate, in order. Without a candidate
// (0xFFFFFFFF) each is committed for itself; one that cannot be applied ends the merge with
// PLT_ERR_MERGE_ENDED_EARLY, and what came before stays. The outputs name the point that was reached.
uint32_t CMF_DBDiff_MergeToCDB(uint32_t uiVsId, uint32_t uiRdbId, uint32_t uiCdbId, uint32_t uiFirst, uint32_t uiLast,
                               uint32_t *puiCurStart, uint32_t *puiCur, CFG_LOCAL_DATA *pstLocal);
// Rolls the candidate of a failed merge back.
uint32_t CMF_DBDiff_RestoreAfterMergeFailed(uint32_t uiVsId, uint32_t uiRdbId, uint32_t uiCdbId,
                                            CFG_LOCAL_DATA *pstLocal);
// Takes the points from that one on out of the chain. Committed configuration is not thrown
// away unseen: the files stay as "badcfgdiff_...", the newest 5 of them.
uint32_t CMF_DBDiff_DeleteRedundantFile(uint32_t uiVsId, uint32_t uiCurPoint, CFG_LOCAL_DATA *pstLocal);

// A walk over one point's changes. The handle is the caller's 48 zeroed bytes; to begin again
// on a running one changes nothing. PLT_ERR_NOT_FOUND at the end. The caller frees each record.
uint32_t CMF_DBDiff_BeginQuery(uint32_t uiPoint, void *pHandle, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_QueryNextRecord(void *pHandle, MIM_DIFF_REC **ppstRec, CFG_LOCAL_DATA *pstLocal);
void CMF_DBDiff_EndQuery(void *pHandle);

// The 10,804 bytes of extra information of a running database's description, kept beside the
// points for the next start.
uint32_t MIM_DBDiffFile_UpdataFileExtraInfo(const void *pExtraSection, CFG_LOCAL_DATA *pstLocal);

// To the standby: {u32 base, u32 last}, and the extra information.
uint32_t CMF_DBDiff_BackupExtractNext(void *pvData, uint16_t *pusLen, void *pOut, uint8_t *pucIsEnd,
                                      CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_RealBackupRestore(uint32_t uiLen, void *pData, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_FileExtraExtractNext(void *pvData, uint16_t *pusLen, void *pOut, uint8_t *pucIsEnd,
                                         CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_DBDiff_FileExtraRestore(uint32_t uiLen, void *pData, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
