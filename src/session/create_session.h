// An agent asks for a session; with the lock that device collection holds for its session.
#pragma once
#include "cfg.h"

struct CFG_TIMER_PARA;
struct CFG_VR_CTRL_CB;

#pragma pack(push, 1)
// First block of requests to create and to delete a session.
struct CFG_SESSION_CREATE_BLOCK {
    uint32_t uiLrId;
    uint32_t uiVrId;
    uint16_t usSessionId;  // delete: the session meant, or 65535 for all of the channel
    uint16_t usCreateMode; // CFG_CREATE_MODE_*
    uint32_t uiUserGroupId;
    uint32_t uiChannelID;
    uint32_t uiSessionType; // delete: CFG_DELETE_REASON_*
    uint8_t aucTerminalInfo[36];
    char aucUserName[254]; // need not end in a zero
};
#pragma pack(pop)
static_assert(sizeof(CFG_SESSION_CREATE_BLOCK) == 314);
static_assert(offsetof(CFG_SESSION_CREATE_BLOCK, uiSessionType) == 20 &&
              offsetof(CFG_SESSION_CREATE_BLOCK, aucUserName) == 60);

inline constexpr uint16_t CFG_CREATE_MODE_REPLACE = 0; // ends an older session of the same channel
inline constexpr uint16_t CFG_CREATE_MODE_COLLECT = 2; // device collection: takes its lock

// Terminal information starts with the address family, then the address.
inline constexpr uint32_t CFG_TERMINAL_IPV4 = 16;
inline constexpr uint32_t CFG_TERMINAL_IPV6 = 17;

// Blocks that may follow; each names the field of the session record that it fills.
enum CFG_SSN_BLOCK : uint16_t {
    CFG_SSN_BLOCK_DOMAIN = 15,
    CFG_SSN_BLOCK_CONNECT_TYPE = 129,
    CFG_SSN_BLOCK_LOCAL_USER = 130,
    CFG_SSN_BLOCK_USER_LEVEL = 131,
    CFG_SSN_BLOCK_FILE_AUTHOR = 132,
    CFG_SSN_BLOCK_USER_GROUP = 135,
    CFG_SSN_BLOCK_AUTHOR = 136,
    CFG_SSN_BLOCK_ITEM144 = 144,
    CFG_SSN_BLOCK_SOURCE_VS = 146,
    CFG_SSN_BLOCK_VPN = 149,
    CFG_SSN_BLOCK_WAIT = 151, // CFG_SSN_WAIT_PARA
    CFG_SSN_BLOCK_LANGUAGE = 163,
    CFG_SSN_BLOCK_ITEM165 = 165,
    CFG_SSN_BLOCK_AGENT_TRANS = 166,
    CFG_SSN_BLOCK_ITEM177 = 177,
    CFG_SSN_BLOCK_EXTEND = 195,
    CFG_SSN_BLOCK_ITEM206 = 206,
};

// How a session waits for locks; times in seconds.
struct CFG_SSN_WAIT_PARA {
    uint8_t ucWaitMode;
    uint8_t ucRes;
    uint16_t usWaitTime;
    uint16_t usConflictTime;
    uint16_t usUpdateTime;
};
static_assert(sizeof(CFG_SSN_WAIT_PARA) == 8);

extern "C" {

CFG_MSG_FN CFG_CreateSessionOrgReqOnFailOver;

// The terminal answer with a result and the information codes collected on the way.
uint32_t CFG_CreateSessionRsp(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// Hands out the session that replays a virtual system's configuration; *puiGoOn 1 when the
// request is none for it and has not been answered.
uint32_t CFG_HandleVSRestore(DMS_MSG *pstMsg, const CFG_VR_CTRL_CB *pstVrCb, const CFG_SESSION_CREATE_BLOCK *pstCreate,
                             DMS_MSG **ppstRsp, uint32_t *puiGoOn, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SessionTypeProc(uint16_t usSessionId, uint32_t uiSessionType, CFG_LOCAL_DATA *pstLocal);
void CFG_ReportLogOnCreateSession(const CFG_SESSION_CREATE_BLOCK *pstCreate, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteSessionByChannel(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiChannelID, uint16_t usAgentType,
                                    CFG_LOCAL_DATA *pstLocal);

// The lock of device collection: held by one session, ended by its deletion or after a time.
uint32_t CFG_ActionDeviceCollectLock(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ActionDeviceCollectUnLock(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_StartDeviceCollectLockTimer(uint32_t uiMs, CFG_LOCAL_DATA *pstLocal);
// The lock, its timer and the wider limits of changes end together.
void CFG_EndDeviceCollect(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeviceCollectLockTimeout(CFG_TIMER_PARA *pstPara, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
