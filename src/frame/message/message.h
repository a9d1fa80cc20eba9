// Messages as the component handles them: their headers, copies of its own, and sending.
//
// A message is either the platform's or a local copy with CFG_LOCAL_MSG_HDR in front of it.
// The accessors here tell the two apart; platform accessors work on platform messages only.
#pragma once
#include <cstring>

#include "cfg.h"

inline constexpr uint8_t CFG_INTF_SSP = 0; // the system's own services
inline constexpr uint8_t CFG_INTF_SMP = 1; // components among themselves
inline constexpr uint8_t CFG_INTF_TIMER = 3;
inline constexpr uint8_t CFG_SUBINTF_APPCFG = 0;   // interface 1: applications
inline constexpr uint8_t CFG_SUBINTF_CFG = 6;      // agents and peers
inline constexpr uint8_t CFG_SUBINTF_HA = 9;       // the other board
inline constexpr uint8_t CFG_SUBINTF_MTHREAD = 12; // worker threads that have finished

// Operation codes of an atom.
inline constexpr uint16_t CFG_ATOM_CREATE = 0;
inline constexpr uint16_t CFG_ATOM_SET = 1;
inline constexpr uint16_t CFG_ATOM_DELETE = 2;
inline constexpr uint16_t CFG_ATOM_ACTION = 11;
inline constexpr uint16_t CFG_ATOM_UPDATE = 25; // sets, or creates what is not there

enum CFG_MSGTRANS_TYPE : uint8_t {
    CFG_MSGTRANS_TYPE_ORG_REQ = 0,
    CFG_MSGTRANS_TYPE_MID_REQ = 1,
    CFG_MSGTRANS_TYPE_MID_RSP = 2,
    CFG_MSGTRANS_TYPE_TER_RSP = 3,
};
inline constexpr uint8_t CFG_MSGTRANS_MASK = 0x0F;

// Message types of the configuration interface.
enum CFG_CFGI_MSG_TYPE : uint8_t {
    CFG_CFGI_PROCESS_MIDRSP = 0,
    CFG_CFGI_MID_ALTER = 1,
    CFG_CFGI_CANCEL = 2,
    CFG_CFGI_EDIT_CONFIG = 3,
    CFG_CFGI_SET_CLI_VIEW = 4,
    CFG_CFGI_QUERY_DATA = 5,
    CFG_CFGI_ACTION = 6,
    CFG_CFGI_EDIT_SESSION = 7,
    CFG_CFGI_CREATE_SESSION = 8,
    CFG_CFGI_DELETE_SESSION = 9,
    CFG_CFGI_LOCK_CONFIG = 10,
    CFG_CFGI_UNLOCK_CONFIG = 11,
    CFG_CFGI_CREATE_TRANS = 13,
    CFG_CFGI_DELETE_TRANS = 14,
    CFG_CFGI_UPDATE = 15,
    CFG_CFGI_DISCARD = 16,
    CFG_CFGI_COMMIT = 17,
    CFG_CFGI_PRE_COMMIT = 18,
    CFG_CFGI_SAVE_APPDB = 20,
    CFG_CFGI_SAVE = 22,
    CFG_CFGI_GET_SYSENV = 29, // carries its domain itself, like the creation of a session
    CFG_CFGI_BUILDRUN = 30,
    CFG_CFGI_QUERY_UNCOMMITTED = 32,
    CFG_CFGI_DELETE_CKP = 41,
    CFG_CFGI_DELETE_STARTUP = 42,
    CFG_CFGI_SYN_CFG_DIFF = 44,
    CFG_CFGI_FULL_SYNC = 45,
    CFG_CFGI_QUERY_STARTUP = 46,
    CFG_CFGI_GET_CFGFILE = 49,
    CFG_CFGI_REQUEST_APPDATA = 50,
    CFG_CFGI_STOP_COMMIT = 51,
    CFG_CFGI_BATCHBAK_VERIFY = 52,
    CFG_CFGI_QUERY_SSN_EXIST = 55,
    CFG_CFGI_LOCK_VR_CONFIG = 56,
    CFG_CFGI_LOCK_VR_COMMIT = 57,
    CFG_CFGI_LOCK_VR_VERIFY = 58,
    CFG_CFGI_AUTO_EXEC = 60,
    CFG_CFGI_BUILDRUN_RESTORE = 61,
    CFG_CFGI_MID_INPUT_DATA = 62,
    CFG_CFGI_NOTIFY_INFO = 63,
    CFG_CFGI_DATA_READY = 64,
    CFG_CFGI_QUERY_DATA_EX = 65,
    CFG_CFGI_GET_DIFF = 67,
    CFG_CFGI_ISSU = 69,
    CFG_CFGI_VS_RESTORE = 70,
    CFG_CFGI_LOC_VERIFY = 71,
    CFG_CFGI_GENERATOR_HELLO = 72,
    CFG_CFGI_GENERATE_DATA = 73,
    CFG_CFGI_SMOOTH = 74,
    CFG_CFGI_DISCARD_EDIT = 75,
    CFG_CFGI_REF_ACTION = 77,
    CFG_CFGI_REF_QUERY = 79,
    CFG_CFGI_EDIT_NOTIFY = 80,
    CFG_CFGI_CMF_LOCK = 82,
    CFG_CFGI_VALIDATE = 83,
    CFG_CFGI_TEST = 84,
};

inline constexpr uint8_t CFG_MSG_FLAG_HOST_ORDER = 0x04; // ucFlag: nothing to reverse
inline constexpr uint8_t CFG_MSG_FLAG_RSP = 0x80;        // ucFlag: a response

inline constexpr uint16_t CFG_CFGI_FLAG_HAS_DATA = 0x0008; // usFlag: the session has uncommitted changes
inline constexpr uint16_t CFG_CFGI_FLAG_QUEUED =
    0x0400; // usFlag: has waited for the exclusive lock or in the edit pipeline
inline constexpr uint16_t CFG_CFGI_FLAG_FIXED_FLOWID = 0x4000; // usFlag: keeps the flow identifier it has

inline constexpr uint16_t CFG_CMD_FLAG_BY_NAME = 0x0001;  // usCmdFlag: blocks name their objects
inline constexpr uint16_t CFG_CMD_FLAG_TEMPLATE = 0x0002; // usCmdFlag: a template request
inline constexpr uint16_t CFG_CMD_FLAG_BAD_NAME = 0x0080; // usCmdFlag: a name could not be converted

#pragma pack(push, 1)
// The head of a configuration-interface message; usBlockNum blocks follow. Length and
// transaction number are big-endian at all times, the rest is in host order while the
// component works on the message.
struct CFG_CFGI_MSG_HDR {
    uint16_t usLen; // big-endian, the whole body
    uint8_t ucFlag;
    uint8_t ucMsgType;  // CFG_CFGI_MSG_TYPE
    uint32_t uiTransNo; // big-endian
    uint32_t uiPadSendSeq;
    uint32_t uiPadRecvSeq;
    uint16_t usWindowSeq;
    uint16_t usSpare;
    uint16_t usFlag;
    uint16_t usSessionId;
    uint32_t uiSenderId; // in a request its sender; in a handler's response its receiver
    uint16_t usBlockNum;
    uint8_t usTransType; // low four bits CFG_MSGTRANS_TYPE; the others go back with the response
    uint8_t ucBlockSeq;
    uint32_t uiFlowId;
    uint16_t usCmdFlag;
    uint16_t usDataLen; // of the blocks
};
static_assert(sizeof(CFG_CFGI_MSG_HDR) == 40 && offsetof(CFG_CFGI_MSG_HDR, usSessionId) == 22);
inline constexpr uint32_t CFG_APP_HEAD_LEN = 44; // of a message of the application interface
static_assert(offsetof(CFG_CFGI_MSG_HDR, uiSenderId) == 24 && offsetof(CFG_CFGI_MSG_HDR, usTransType) == 30);
static_assert(offsetof(CFG_CFGI_MSG_HDR, usDataLen) == 38);

// In front of a local copy, in host byte order.
struct CFG_LOCAL_MSG_HDR {
    uint32_t uiMagic;
    uint32_t uiLen;
    uint32_t uiSendCid;
    uint32_t uiRecvCid;
    uint8_t ucIntf;
    uint8_t ucSubIntf;
    uint16_t usMagic;
};
#pragma pack(pop)
static_assert(sizeof(CFG_LOCAL_MSG_HDR) == 20 && offsetof(CFG_LOCAL_MSG_HDR, usMagic) == 18);
inline constexpr uint32_t CFG_LOCAL_MSG_MAGIC = 0xA89B4DFE;
inline constexpr uint16_t CFG_LOCAL_MSG_MAGIC16 = 0x4DFE;

// The head of a message that CFG_CheckCfgiMsg or the builders here have accepted.
inline CFG_CFGI_MSG_HDR *CfgiHead(DMS_MSG *pstMsg)
{
    return reinterpret_cast<CFG_CFGI_MSG_HDR *>(pstMsg);
}
inline const CFG_CFGI_MSG_HDR *CfgiHead(const DMS_MSG *pstMsg)
{
    return reinterpret_cast<const CFG_CFGI_MSG_HDR *>(pstMsg);
}
inline uint8_t CfgiPhase(const DMS_MSG *pstMsg)
{
    return CfgiHead(pstMsg)->usTransType & CFG_MSGTRANS_MASK;
}
inline uint32_t MsgTransNo(const DMS_MSG *pstMsg)
{
    return __builtin_bswap32(pstMsg->uiTransNoBe);
}

inline constexpr uint16_t CFG_BLOCK_OTHER_CLASS = 23;
inline constexpr uint8_t CFG_PHASE_OWN_REQUEST = 0xC0; // the phase byte of a request of the component's own
inline constexpr uint8_t CFG_PHASE_PASSED_ON = 0x40;   // of one that it makes for an application
inline constexpr uint8_t CFG_MSG_THREAD_FINISH = 17;   // the type of the message in which a worker reports back

extern "C" {

extern const char *const g_apszCfgMsgTransNameTbl[4]; // names of the phases

// A zeroed platform message of uiSize bytes with its length filled in; null when memory is short.
DMS_MSG *CFG_MsgCreate(uint32_t uiPid, uint32_t uiSize);

// Local copies: of the whole message, or with room for it and only its head filled. Freed
// with CFG_FreeCommMsg and with nothing else. Null on failure.
DMS_MSG *CFG_CopyCommMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
DMS_MSG *CFG_CopyCommMsgHeader(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_FreeCommMsg(DMS_MSG *pstCopy, CFG_LOCAL_DATA *pstLocal);

// A platform message again from either kind, to be sent or dispatched.
DMS_MSG *CFG_CopyRelMsg(const DMS_MSG *pstMsg);

// 0 when pstB is pstA sent once more; the session counts only when the flag is 0.
uint32_t CFG_MsgCmp(const DMS_MSG *pstA, const DMS_MSG *pstB, uint32_t uiIgnoreSession, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_CommMsgSendIdGet(const DMS_MSG *pstMsg);
void CFG_CommMsgSendIdSet(DMS_MSG *pstMsg, uint32_t uiCid);
uint32_t CFG_CommMsgRecvIdGet(const DMS_MSG *pstMsg);
void CFG_CommMsgRecvIdSet(DMS_MSG *pstMsg, uint32_t uiCid);
uint32_t CFG_CommMsgLenGet(const DMS_MSG *pstMsg);
void CFG_CommMsgLenSet(DMS_MSG *pstMsg, uint32_t uiLen);
uint8_t CFG_CommMsgIntfGet(const DMS_MSG *pstMsg);
void CFG_CommMsgIntfSet(DMS_MSG *pstMsg, uint8_t ucIntf);
uint8_t CFG_CommMsgSubIntfGet(const DMS_MSG *pstMsg);
void CFG_CommMsgSubIntfSet(DMS_MSG *pstMsg, uint8_t ucSubIntf);
uint16_t CFG_CommMsgRecvIIDGet(const DMS_MSG *pstMsg); // interface * 256 + sub-interface; 3 for a timer message
void CFG_CommMsgRecvIIDSet(DMS_MSG *pstMsg, uint8_t ucIntf, uint8_t ucSubIntf);

// The component's next transaction number; never CFG_TRANS_NONE.
uint32_t CFG_AllocMsgTransID(CFG_LOCAL_DATA *pstLocal, uint32_t *puiTransNo);

// Sends a platform message, over a connection where its kind needs one. It is the platform's
// afterwards, also when the send failed. The other two are what CFG_MsgSend chooses between:
// over a connection (null node: the message waits for one) and directly.
uint32_t CFG_MsgSend(uint32_t uiReceiver, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_REL_MsgSend(uint32_t uiReceiver, DMS_MSG *pstMsg, CFG_COCKET_NODE *pstNode, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_NOR_MsgSend(uint32_t uiReceiver, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// A field of a message or a copy, by its place behind the message's beginning. One that does not
// lie inside the message reads as 0.
template <class T> T MsgField(const DMS_MSG *pstMsg, uint32_t uiOffset)
{
    T value{};
    if (pstMsg && uint64_t{uiOffset} + sizeof(T) <= CFG_CommMsgLenGet(pstMsg))
        memcpy(&value, reinterpret_cast<const uint8_t *>(pstMsg) + uiOffset, sizeof(T));
    return value;
}
