// An agent edits its candidate configuration: the request is checked, parked while something
// else runs, locked where edits lock, and given its context. Then its commands are decomposed.
#pragma once
#include "frame/message/message.h"
#include "frame/queue/message_context.h"
#include "platform/depository/candidate.h"

// Options of an edit request; in its header.
inline constexpr uint16_t CFG_EDITFLAG_ITER = 4;         // creates the root's iterator with its flag
inline constexpr uint16_t CFG_EDITFLAG_NO_WAIT = 0x200;  // a reserved session's request that waits for nothing
inline constexpr uint16_t CFG_EDITFLAG_REPLAYED = 0x400; // has been in a queue before

// How much a failure undoes: the two high bits of the phase byte.
enum CFG_EDIT_MODE : uint8_t {
    CFG_EDIT_MODE_CONTINUE = 0x00, // the command; go on with the next independent one
    CFG_EDIT_MODE_ALL = 0x40,      // the whole request
    CFG_EDIT_MODE_COMMAND = 0x80,  // the command, or the batch object that it belongs to; go on
    CFG_EDIT_MODE_STOP = 0xC0,     // the command; then end
    CFG_EDIT_MODE_MASK = 0xC0,
};

// A virtual system that the current object concerns. The array ends after usNum entries, the
// same number in each.
struct CFG_EDIT_VR {
    uint32_t uiVrId;
    uint8_t ucBeforeDone;
    uint8_t ucAfterDone;
    uint16_t usNum;
};

// The context of one accepted edit request; hangs on the request's message context and ends
// with it.
struct CFG_EDIT_CONTEXT {
    uint32_t uiRootObjId; // father of all objects of this request
    uint32_t uiCurObjId;
    uint32_t uiSinceNotice;      // objects since the last notice that concerned none of them
    uint32_t uiJobFlag;          // 1: requests to the ECM peer name no object
    uint32_t uiProcessedObj;     // every 300th tells the agent that we are still at it
    uint16_t usCmdNum;           // the current command, from 1
    uint16_t usEcmBlockType;     // block type of requests to the ECM peer
    DEP_OBJ_CB stCurObj;         // a copy; all zero while no object is current
    DLL_LIST stInfoCodeList;     // CFG_INFO_CODE_NODE
    uint32_t uiCurVrId;          // whose notice is under way; 0xFFFFFFFF none
    CFG_EDIT_VR *pstVrArray;     // of the current object
    uint32_t uiFailCode;         // why the edit is being undone, or how it ended; 0 none
    uint32_t uiLastRollbackAtom; // 0xFFFFFFFF: the undoing has not begun
    uint16_t usFailCmdNum;       // 65535 none
    uint32_t uiSavedSsnFlags;
    uint16_t usSessionId;
    uint16_t usDeleteCdb;   // 1: the candidate was made for this request and goes with it
    uint32_t uiPartialCode; // a replay that was only partly successful
    uint32_t uiUndone;      // 1: a command was undone, and those that depend on it are left out
    uint32_t uiUndoTold;    // 1: all is undone, and the DBMS has been told so
    UINT32_KEY_MAP stClassRelMap;
    uint32_t uiAutoId; // 0xFFFFFFFF none; what the edit created, for the agent
    char szAutoStr[1024];
};
inline constexpr uint32_t CFG_EDIT_NO_ATOM = 0xFFFFFFFF;
inline constexpr uint16_t CFG_EDIT_NO_CMD = 65535;
inline constexpr uint32_t CFG_EDIT_NO_VR = 0xFFFFFFFF;
inline constexpr uint32_t CFG_EDIT_NO_AUTO_ID = 0xFFFFFFFF;
inline constexpr uint16_t CFG_EDIT_ECM_BLOCK = 210;
inline constexpr uint32_t CFG_EDIT_WAIT_MS = 1800000;
inline constexpr uint32_t CFG_EDIT_PARK_MS = 3600000;

inline constexpr uint32_t CFG_EDIT_CLASS_REL_PARA = 28; // of the tree stClassRelMap

extern "C" {

// The session state machine's handlers.
CFG_MSG_FN CFG_EditConfigOrgReqOnReady;
CFG_MSG_FN CFG_EditConfigOrgReqOnDecompose;
CFG_MSG_FN CFG_EditConfigOrgReqOnCommit;
CFG_MSG_FN CFG_EditConfigOrgReqOnFailOver;
CFG_MSG_FN CFG_EditConfigOrgReqOnIdle;
CFG_MSG_FN CFG_EditConfigTerRspOnFailOver;
CFG_MSG_FN CFG_EditConfigTerRspOnIdle;
CFG_MSG_FN CFG_EditConfigOrgReqOnDeleting;
CFG_MSG_FN CFG_EditConfigOrgReqOnDelTrans;
CFG_MSG_FN CFG_EditConfigOrgReqOnRollbackConfig;
CFG_MSG_FN CFG_EditConfigReqMsgOnInvalid;

// Parks a request until the session's other work has ended. 0 with a response: it could not be
// parked, and this is the answer.
CFG_MSG_FN CFG_EditConfigOrgReqInsertQueue;
// An answer came for a session that has lost its transaction: the waiting request is answered
// with the code.
uint32_t CFG_EditConfigTerRspOnInvalidState(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp,
                                            uint32_t uiResult);

// Queues the request with a context and gives the session a candidate where it has none.
// The edit database begins anew with each edit, but not when one is to be taken back.
uint32_t CFG_CreateCfgEditEnv(uint8_t ucConflict, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal,
                              CFG_WAIT_MSG_BUF **ppstContext, CFG_EDIT_CONTEXT **ppstEdit, uint16_t *pusQueueID);
uint32_t CFG_CreateCfgEditEnvFail(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint8_t ucConflict,
                                  CFG_SESSION_CB *pstSession, uint32_t uiSsnFlags, uint32_t uiResult,
                                  DMS_MSG **ppstRsp);
bool CFG_IsNeedCacheOldSessionConfigID(uint16_t usSessionId, const CFG_SESSION_CB *pstSession,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BeginCdbForEditDB(uint32_t uiTransNo, CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_EditConfig_InitRootObj(DMS_MSG *pstMsg, CFG_EDIT_CONTEXT *pstEdit, uint16_t usEffectMode,
                                    DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
// The context's destructor; a CFG_USER_DATA_FREE.
void CFG_DeleteCfgEditContext(void *pvEdit, CFG_LOCAL_DATA *pstLocal);

// The waiting request that an answer belongs to, and its queue.
uint32_t CFG_GetRspMsgEnv(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, CFG_WAIT_MSG_BUF **ppstContext,
                          uint16_t *pusQueueID);

} // extern "C"

// An edit's own, while its request is queued; or null.
inline CFG_EDIT_CONTEXT *EditOf(const CFG_WAIT_MSG_BUF *pstContext)
{
    return DataOf<CFG_EDIT_CONTEXT>(pstContext, CFG_DeleteCfgEditContext);
}
// Part of a template's replay: it keeps the lock, and never commits.
inline bool IsTemplateEdit(const DMS_MSG *pstMsg)
{
    return CfgiHead(pstMsg)->usCmdFlag & CFG_CMD_FLAG_TEMPLATE;
}
// Changes how much a failure of the waiting request undoes from now on.
void SetEditMode(CFG_WAIT_MSG_BUF *pstContext, CFG_EDIT_MODE enMode);
// How many virtual systems the session has created or deleted.
