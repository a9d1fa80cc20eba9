// After a board's configuration data were deleted, its state is kept for two days or until
// somebody saves: then the component saves by itself.
#pragma once
#include "frame/time/timer.h"
#include "restore/delete_data.h"

enum CFG_BOARD_TAG : uint32_t { CFG_BOARD_MASTER = 1, CFG_BOARD_SLAVE = 2 };
inline constexpr uint32_t CFG_DB_STATE_TICK_MS = 60000;
inline constexpr uint32_t CFG_DB_STATE_LEFT_MS = 172800000;

// One for each board, in the local data's stDbStateList.
struct CFG_DB_STATE_REC {
    DLL_NODE stNode;
    uint32_t uiBoardId;
    uint32_t uiBoardTag;
    uint32_t uiKind; // CFG_DELDATA_KIND
    CFG_TIMER stTimer;
    uint16_t usMinutes;  // since it was recorded
    QEB_SYSTIME stStart; // on the standby: when it came
    uint32_t uiLeftMs;
};

// The same as the standby gets it.
struct CFG_DB_STATE_BAK {
    uint16_t usType; // 62
    uint16_t usLen;  // 12
    uint32_t uiBoardId;
    uint32_t uiKind;
    uint32_t uiBoardTag;
};
static_assert(sizeof(CFG_DB_STATE_BAK) == 16);

inline constexpr uint32_t CFG_CLASS_DBMS_STATE = 0x0815212C;

extern "C" {

// While all configuration data are being deleted: how far each board is. The tag is 1 for the
// master and 2 for the standby. The query answers with one record for each board.
bool CFG_IsDeleteConfigDataState(CFG_LOCAL_DATA *pstLocal);
CFG_DB_STATE_REC *CFG_GetDbStateByBoardHa(uint32_t uiBoardTag, CFG_LOCAL_DATA *pstLocal);
CFG_MSG_FN CFG_QueryDbmsState;

// Takes a deletion back: what the board runs with is saved into the file of its next start, which the
// deletion may have chosen; without one, under the default name.
uint32_t CFG_TriggerSaveAfterDelDataFailed(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);

CFG_DB_STATE_REC *CFG_GetDbStateByBoardId(uint32_t uiBoardId, CFG_LOCAL_DATA *pstLocal); // or null

uint32_t CFG_DeleteConfigDataSuccessProc(CFG_DELETE_CFG_DATA_REC *pstRec, CFG_WAIT_MSG_BUF *pstContext,
                                         CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteConfigDataFailedProc(CFG_DELETE_CFG_DATA_REC *pstRec, uint32_t uiLrID, uint32_t uiVrID,
                                        CFG_LOCAL_DATA *pstLocal);
// The same board is to be deleted once more: its time begins anew.
uint32_t CFG_ReDeleteConfigData(CFG_DB_STATE_REC *pstState, DMS_MSG *pstReq, CMF_ATOM *pstAtom,
                                CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
CFG_TIMEOUT_FN CFG_ActionDeleteConfigDataCancelTimeOut; // the timer's owner is the board's identifier

uint32_t CFG_DbStateProcAfterPromptPrimary(CFG_LOCAL_DATA *pstLocal);

// One state, and the standby's.
uint32_t CFG_DeleteDbStateByBoardId(uint32_t uiBoardId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BakDeleteDbStateInfos(uint32_t uiBoardId, CFG_LOCAL_DATA *pstLocal);
// All of them; the second one keeps the alarm.
void CFG_DeleteDbStateInfos(CFG_LOCAL_DATA *pstLocal);
void CFG_DeleteDbStateAllBoard(CFG_LOCAL_DATA *pstLocal);

} // extern "C"
