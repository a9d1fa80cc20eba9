// The table in which a management station asks for a configuration operation: one row for each
// domain, created, filled, started and destroyed through its row status.
//
// The row is a wire format (CFG_QVCM_OPT_ENTRY). Its password is kept only to be handed to the
// transfer.
#pragma once
#include <string_view>

#include "cfg.h"
#include "file/domain.h"
#include "frame/entry/component_machine.h"

// What a row asks for.
enum CFG_QVCM_TYPE : uint32_t {
    CFG_QVCM_RUN2STARTUP = 1,
    CFG_QVCM_RUN2NET = 3,
    CFG_QVCM_NET2RUN = 4,
    CFG_QVCM_NET2STARTUP = 5,
    CFG_QVCM_STARTUP2NET = 6,
    CFG_QVCM_DELETE_STARTUP = 7, // only through its own action
};

// Row status; the last three are requests.
enum CFG_QVCM_ROW_STATUS : uint32_t {
    CFG_QVCM_ROW_NONE = 0,
    CFG_QVCM_ROW_ACTIVE = 1,
    CFG_QVCM_ROW_NOT_IN_SERVICE = 2,
    CFG_QVCM_ROW_NOT_READY = 3,
    CFG_QVCM_ROW_CREATE_AND_GO = 4,
    CFG_QVCM_ROW_CREATE_AND_WAIT = 5,
    CFG_QVCM_ROW_DESTROY = 6,
};

inline constexpr uint8_t CFG_QVCM_DEFAULT_AGE = 5; // minutes
inline constexpr uint8_t CFG_QVCM_MAX_AGE = 60;
inline constexpr uint8_t CFG_QVCM_DEFAULT_RESULTS = 5;
inline constexpr uint8_t CFG_QVCM_MAX_RESULTS = 50;
inline constexpr uint32_t CFG_QVCM_TRANS_NONE = 65535;

// Values of a row's fields.
inline constexpr uint32_t CFG_QVCM_ADDR_IPV4 = 1, CFG_QVCM_ADDR_IPV6 = 2;
inline constexpr uint32_t CFG_QVCM_DESTROYED_BY_COMPONENT = 1;
inline constexpr uint32_t CFG_QVCM_MAX_PORT = 65535;
inline constexpr uint32_t CFG_QVCM_BROADCAST = 0xFFFFFFFF; // no server has this address

// The queued request of a station that has cancelled an operation, and hears of its end. The operation's transaction
// keeps the numbers, 0 without one. Null: nobody waits any more.
CFG_WAIT_MSG_BUF *WaitingCancel(uint64_t ullNumbers, CFG_LOCAL_DATA *pstLocal);

extern "C" {

// Functions of the operations' state machines (CFG_FSM_ROW). pvQvcm: the CFG_QVCM_CB; pvArg: the
// atom of a request, the CFG_APP_TRANS_CTX of a step, or the result (uint32_t *) at an end;
// pvLocal: the local data.
typedef uint32_t CFG_QVCM_STEP_FN(void *pvQvcm, void *pvArg, void *pvLocal);

// Checks one field of a request and copies it into the row. pvRec: the request's record.
typedef uint32_t CFG_QVCM_SET_FN(uint32_t uiLrID, uint32_t uiVrID, CFG_QVCM_OPT_ENTRY *pstRow, const void *pvRec,
                                 CFG_LOCAL_DATA *pstLocal);
struct CFG_QVCM_SET_ROW {
    uint32_t uiClassId;
    uint32_t uiFieldId;
    CFG_QVCM_SET_FN *pfn;
};
extern const CFG_QVCM_SET_ROW g_astQvCmFieldSetFuncTbl[28];
extern const CFG_FSM_ROW g_astQvCfgOptEntrySetFsm[29];

CFG_ACTION_FN CFG_QVCM_OptTblProc;
CFG_ACTION_FN CFG_QVCM_GlobalOptProc;
void CFG_QVCM_SetOptMaxRsltNumProc(CFG_QVCM_CB *pstQvcm, uint32_t uiMax, CFG_LOCAL_DATA *pstLocal);

// The block of the domain whose configuration the virtual system uses; null without one.
CFG_QVCM_CB *CFG_QVCM_GetQvcmCB(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
CFG_QVCM_OPT_ENTRY *CFG_QVCM_GetCfgOptInstByTblIndex(CFG_QVCM_CB *pstQvcm, uint32_t uiIndex, CFG_LOCAL_DATA *pstLocal);
void CFG_QVCM_InitCfgOptEntry(CFG_QVCM_OPT_ENTRY *pstRow);
void CFG_QVCM_SetCfgOptEntry(CFG_QVCM_CB *pstQvcm, const CFG_QVCM_OPT_ENTRY *pstRow);
uint32_t CFG_QVCM_GetCfgOptEntryCurr(const CFG_QVCM_CB *pstQvcm, CFG_QVCM_OPT_ENTRY *pstRow, CFG_LOCAL_DATA *pstLocal);
void CFG_QVCM_DestroyCB(CFG_QVCM_CB *pstQvcm, CFG_LOCAL_DATA *pstLocal); // also ends a running operation

// Sets the fields that the atom modifies; then whether the row makes sense as a whole.
uint32_t CFG_QVCM_QvCfgOptTblFieldSet(uint32_t uiLrID, uint32_t uiVrID, CMF_ATOM *pstAtom, CFG_QVCM_OPT_ENTRY *pstRow,
                                      CFG_LOCAL_DATA *pstLocal);
CFG_QVCM_SET_FN *CFG_QVCM_GetCfgOptTblFldFunc(uint32_t uiClassId, uint32_t uiFieldId);
uint32_t CFG_QVCM_QvCfgOptTblValidate(const CFG_QVCM_OPT_ENTRY *pstRow, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_QVCM_QvCfgOptTblCheckProtocolField(const CFG_QVCM_OPT_ENTRY *pstRow, CFG_LOCAL_DATA *pstLocal);

bool CFG_QVCM_IsCanCreateCfgOptEntry(const CFG_QVCM_CB *pstQvcm); // the old row is gone or old enough
uint32_t CFG_QVCM_QvCfgOptTblDestroyExec(CFG_QVCM_CB *pstQvcm, CFG_LOCAL_DATA *pstLocal);

// Requests by the row's state.
CFG_QVCM_STEP_FN CFG_QVCM_QvCfgOptTblInValidSet; // the first row: refuses
CFG_QVCM_STEP_FN CFG_QVCM_QvCfgOptTblInBusySet;
CFG_QVCM_STEP_FN CFG_QVCM_QvCfgOptTblCreateAndGoOnUndefine;
CFG_QVCM_STEP_FN CFG_QVCM_QvCfgOptTblCreateAndWaitOnUndefine;
CFG_QVCM_STEP_FN CFG_QVCM_QvCfgOptTblDestroyOnUndefine;
CFG_QVCM_STEP_FN CFG_QVCM_QvCfgOptTblNotInSrvOnActive;
CFG_QVCM_STEP_FN CFG_QVCM_QvCfgOptTblDestroyOnActive;
CFG_QVCM_STEP_FN CFG_QVCM_QvCfgOptTblUndefineOnNotInSrv;
CFG_QVCM_STEP_FN CFG_QVCM_QvCfgOptTblActiveOnNotInSrv;
CFG_QVCM_STEP_FN CFG_QVCM_QvCfgOptTblNotInSrvOnNotInSrv;
CFG_QVCM_STEP_FN CFG_QVCM_QvCfgOptTblDestroyOnNotInSrv;
CFG_QVCM_STEP_FN CFG_QVCM_QvCfgOptTblUndefineOnNotReady;
CFG_QVCM_STEP_FN CFG_QVCM_QvCfgOptTblActiveOnNotReady;
CFG_QVCM_STEP_FN CFG_QVCM_QvCfgOptTblNotInSrvOnNotReady;
CFG_QVCM_STEP_FN CFG_QVCM_QvCfgOptTblDestroyOnNotReady;

// The fields.
CFG_QVCM_SET_FN CFG_QVCM_QvCfgOptTblIndexSet;
CFG_QVCM_SET_FN CFG_QVCM_QvCfgOptTblTypeSet;
CFG_QVCM_SET_FN CFG_QVCM_QvCfgOptTblProtocolSet;
CFG_QVCM_SET_FN CFG_QVCM_QvCfgOptTblFileNameSet;
CFG_QVCM_SET_FN CFG_QVCM_QvCfgOptTblServIpAddrSet;
CFG_QVCM_SET_FN CFG_QVCM_QvCfgOptTblUserNameSet;
CFG_QVCM_SET_FN CFG_QVCM_QvCfgOptTblPassWdSet;
CFG_QVCM_SET_FN CFG_QVCM_QvCfgOptTblEndTrapSet;
CFG_QVCM_SET_FN CFG_QVCM_QvCfgOptTblRowStatusSet; // only checks; the machine sets it
CFG_QVCM_SET_FN CFG_QVCM_QvCfgOptTblServPortSet;
CFG_QVCM_SET_FN CFG_QVCM_QvCfgOptTblSrcIpAddrSet;
CFG_QVCM_SET_FN CFG_QVCM_QvCfgOptTblSrcIntfSet;
CFG_QVCM_SET_FN CFG_QVCM_QvCfgOptTblOperOnErrorSet;
CFG_QVCM_SET_FN CFG_QVCM_QvCfgOptTblVpnNameSet;
CFG_QVCM_SET_FN CFG_QVCM_QvCfgOptTblDestroyTypeSet;

} // extern "C"

// Whether a file of this name may be sent or fetched: ".cfg", ".txt", ".zip" and, except in a detached
// virtual system, ".dat".
bool IsTransferableName(uint32_t uiLrID, uint32_t uiVrID, std::string_view name, CFG_LOCAL_DATA *pstLocal);
