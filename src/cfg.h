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
#include "platform/system/system.h"

// "None" for the identifiers that travel and are stored.
inline constexpr uint16_t CFG_SESSION_NONE = 0xFFFF;
inline constexpr uint16_t CFG_QUEUE_NONE = 0xFFFF;
inline constexpr uint32_t CFG_TRANS_NONE = 0xFFFFFFFF;
inline constexpr uint32_t CFG_DB_NONE = 0xFFFFFFFF;

// Date and time as records and messages carry it: a CMF_DATETIME without its spare byte.
struct __attribute__((packed)) CFG_REC_TIME {
    uint16_t usYear;
    uint8_t ucMonth, ucDay, ucHour, ucMinute, ucSecond;
};
static_assert(sizeof(CFG_REC_TIME) == 7);

extern "C" {

// Requests and responses of the configuration interface and of the application
// configuration interface, and every row of the session state machine. The handler may
// leave a response in *ppstRsp; the dispatcher sends it.
typedef uint32_t (*CFG_MSG_HANDLER)(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// One kind of interface and sub-interface; also master/standby and packet-trace messages.
typedef uint32_t (*CFG_SUBIF_HANDLER)(uint32_t uiSender, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

// A class of the application interface: one atom of an update, whose outcome the handler adds
// to the response, and one atom of an action, whose answer it may replace or take away.
typedef uint32_t (*CFG_ATOM_HANDLER)(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG *pstRsp, uint16_t usAtomSeq);
typedef uint32_t (*CFG_ACTION_HANDLER)(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// A request that waited too long. *puiHandled set to 1: the handler keeps the context.
typedef uint32_t (*CFG_WAIT_TIMEOUT_HANDLER)(CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiHandled, CFG_LOCAL_DATA *pstLocal);

// An action of the component state machine. *puiSwitch 0: the state stays as it is.
typedef uint32_t (*CFG_COMP_FSM_ACTION)(void *pvArg, uint32_t *puiSwitch, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
