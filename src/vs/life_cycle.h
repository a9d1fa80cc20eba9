// Virtual systems come and go. Each is created, and then started, by one of these:
//
//   a commit                           query/own_class.cpp, by the rows that the applications get
//   a start of the board               restore/class_restore.cpp, by the same rows
//   a start of the board by its text   vs/system_start.cpp, one after the other
//   the active board, on its standby   backup/type/vs_type.cpp
//
// This is the life of one. In brackets: only with a configuration and files of its own (CFG_VS_MODE_DETACHED).
//
//   state                  function                  what happens
//   NONE -> STOPPED        CFG_VsCreate              it gets its blocks and queues [, its folder and its checkpoints]
//   STOPPED -> RUNNING     CFG_VsStart               [its startup file is chosen, as startup_source.h tells]
//   [RUNNING -> RESTORING  CFG_VsStartOnMainBorad    the database lacks what is in that file: the command line replays
//    -> RUNNING]           CFG_VsConfigRestoreOver   it, as config_restore.h tells
//   [RUNNING -> RESETTING  CFG_OnActionReloadVs      somebody wants the startup file back: by a rollback, or by a stop
//    -> RUNNING]           CFG_VsConfigRestoreOver   and a start, as reset.h tells
//   RUNNING <-> STOPPED    CFG_VsStop, CFG_VsResume  as its operator wants it
//   any -> NONE            CFG_VsDelete              its sessions, requests and alarms end [, and its files go]
//
// What the next start of the board does with it stands in held_file.h; what becomes of the files of one that the
// running configuration lacks, in waiting_files.h.
#pragma once
#include "cfg.h"
#include "frame/state/domain.h"

// By whom a virtual system is created or started.
enum CFG_VS_EVT : uint32_t {
    CFG_VS_EVT_CONFIG = 1,  // a commit makes a new virtual system: old files and checkpoints under its number go
    CFG_VS_EVT_RESTORE = 2, // a start brings the virtual system back, with its configuration and files
};

// uiVsState of the common block, which DEP_VsStateGet gives. A container's status has 1 to 3.
enum CFG_VS_STATE : uint32_t {
    CFG_VS_NONE = 0, // not yet created, or deleted
    CFG_VS_RUNNING = 1,
    CFG_VS_STOPPED = 2,   // also when its restore could not begin
    CFG_VS_RESTORING = 3, // its file is replayed; on the standby: the active board's result is still to come
    CFG_VS_RESETTING = 4,
};

// Both blocks of a virtual system.
struct VsBlocks {
    CFG_VR_CTRL_CB *pstCb;
    CFG_VS_COMM_CB *pstComm;
    bool IsThere() const { return pstCb && pstComm; }
};
VsBlocks FindVs(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

// Whether the session's candidate lacks a virtual system that has a configuration and files of its own.
bool DeletesDetachedVs(const CFG_SESSION_CB &stSession, const CFG_LOCAL_DATA *pstLocal);

extern "C" {

// A virtual system with files of its own needs a name that can be the name of a folder and that no other has.
uint32_t CFG_VsCreate(const CMF_VS_CONTAINER *pstVs, uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal);
// Ends the sessions of the virtual system, too, and deletes its files and checkpoints.
uint32_t CFG_VsDelete(uint16_t usSessionId, const CMF_VS_CONTAINER *pstVs, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsStart(const CMF_VS_REC *pstVs, uint32_t uiEvt, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsStop(const CMF_VS_REC *pstVs, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsResume(const CMF_VS_REC *pstVs, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// What a virtual system with a configuration of its own needs in addition.
uint32_t CFG_VsDettachedCreate(CFG_VR_CTRL_CB *pstVrCb, const char *szVsName, uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal);
void CFG_VsDettachedDelete(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsCDBConstruct(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal); // candidates kept ready
uint32_t CFG_VsCDBDesturct(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);

const char *CFG_VsHostNameGet(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal); // null without domain
uint32_t CFG_GetVsIdByVsName(const char *szVsName, uint32_t *puiVsId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
