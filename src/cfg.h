// What every file of the component starts from: the platform's services, the result
// codes, and the forms of the handlers that the dispatch tables hold.
#pragma once
#include <cstddef>
#include <cstdint>

#include "frame/result_code.h"
#include "platform/database/database.h"
#include "platform/depository/depository.h"
#include "platform/helpers/helpers.h"
#include "platform/log/log.h"
#include "platform/message/message.h"
#include "platform/messaging/messaging.h"
#include "platform/model/model.h"
#include "platform/result.h"
#include "platform/system/system.h"

struct CFG_TIMER_PARA; // frame/time/timer.h

// "None" for the identifiers that travel and are stored.
inline constexpr uint16_t CFG_SESSION_NONE = 0xFFFF;
inline constexpr uint16_t CFG_QUEUE_NONE = 0xFFFF;
inline constexpr uint32_t CFG_TRANS_NONE = 0xFFFFFFFF;
inline constexpr uint32_t CFG_DB_NONE = 0xFFFFFFFF;
inline constexpr uint32_t CFG_VS_ALL = 0xFFFFFFFF; // in the place of one virtual system

inline constexpr uint32_t CFG_FILE_NAME_LEN = 128; // with its zero
inline constexpr uint32_t CFG_PATH_LEN = 256;
inline constexpr uint32_t CFG_DB_NAME_LEN = 64;

// Date and time as records and messages carry it: a CMF_DATETIME without its spare byte.
struct __attribute__((packed)) CFG_REC_TIME {
    uint16_t usYear;
    uint8_t ucMonth, ucDay, ucHour, ucMinute, ucSecond;
};
static_assert(sizeof(CFG_REC_TIME) == 7);

// A row of a table that gives numbers their names.
struct CFG_NAME_VALUE {
    const char *szName;
    uint32_t uiValue;
};

extern "C" {

// The forms of functions that tables hold. A function of such a form is declared by the
// form's name: CFG_MSG_FN CFG_ActionMsgProc;

// Requests and responses of the configuration interface and of the application
// configuration interface, every row of the session state machine, and queries of the
// application interface. The handler may leave a response in *ppstRsp; the dispatcher sends it.
typedef uint32_t CFG_MSG_FN(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
typedef CFG_MSG_FN *CFG_MSG_HANDLER;

// One kind of interface and sub-interface; also master/standby and packet-trace messages.
typedef uint32_t CFG_SUBIF_FN(uint32_t uiSender, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
typedef CFG_SUBIF_FN *CFG_SUBIF_HANDLER;

// One atom of an update of the component's own classes. The handler adds its outcome to the
// response.
typedef uint32_t CFG_ATOM_FN(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp,
                             uint16_t usAtomSeq);
typedef CFG_ATOM_FN *CFG_ATOM_HANDLER;

// One atom of an action. *ppstRsp holds the answer "success": leave it, replace it, or free
// and empty it to answer later. Any other result than 0 is answered in its place.
typedef uint32_t CFG_ACTION_FN(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
typedef CFG_ACTION_FN *CFG_ACTION_HANDLER;

// A request that waited too long. *puiHandled set to 1: the handler keeps the context.
typedef uint32_t CFG_WAIT_TIMEOUT_FN(CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiHandled, CFG_LOCAL_DATA *pstLocal);
typedef CFG_WAIT_TIMEOUT_FN *CFG_WAIT_TIMEOUT_HANDLER;

// The end of a sub-transaction: frees or continues what hangs on it (pvPrivate). *ppstRsp is
// the answer and stays the caller's; ppstRsp or the answer is null when there is none.
typedef void CFG_SUB_TRANS_END_FN(void *pvPrivate, DMS_MSG **ppstRsp, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
typedef CFG_SUB_TRANS_END_FN *CFG_SUB_TRANS_END;

// A timer's expiry, by the event in its parameter block; and what releases the owner of a
// timer that is destroyed before it fired.
typedef uint32_t CFG_TIMEOUT_FN(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);
typedef CFG_TIMEOUT_FN *CFG_TIMEOUT_HANDLER;
typedef void CFG_TIMEOUT_FREE_FN(void *pvOwner, CFG_LOCAL_DATA *pstLocal);
typedef CFG_TIMEOUT_FREE_FN *CFG_TIMEOUT_FREE;

// An action of the component state machine. *puiSwitch 0: the state stays as it is.
typedef uint32_t CFG_COMP_FSM_FN(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal);
typedef CFG_COMP_FSM_FN *CFG_COMP_FSM_ACTION;

} // extern "C"

// One row of a table that finds a handler by a number: a message type, a class, a kind. Such
// a table ends at its first row without a handler.
template <class Handler> struct __attribute__((packed)) CFG_KEY_ROW {
    uint32_t uiKey;
    Handler pfn;
};
typedef CFG_KEY_ROW<CFG_MSG_HANDLER> CFG_MSG_HANDLER_ROW;
typedef CFG_KEY_ROW<CFG_SUBIF_HANDLER> CFG_SENDER_HANDLER_ROW;
typedef CFG_KEY_ROW<CFG_ACTION_HANDLER> CFG_ACTION_HANDLER_ROW;
static_assert(sizeof(CFG_MSG_HANDLER_ROW) == 12);

// One row of a map from numbers to the texts that logs and displays use.
struct CFG_VALUE_TEXT {
    uint32_t uiValue;
    const char *szText;
};
