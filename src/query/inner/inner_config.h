// Configuration and maintenance that applications ask for from inside the device: the entry,
// what may be asked, and by whom.
#pragma once
#include "cfg.h"
#include "frame/message/message.h"

// Blocks that may stand in front of the atoms.
inline constexpr uint16_t CFG_BLOCK_INNER_DOMAIN = 14;  // {u32 logical system; u32 virtual system}
inline constexpr uint16_t CFG_BLOCK_INNER_SESSION = 21; // who works: for the session layer
inline constexpr uint16_t CFG_BLOCK_INNER_PARA = 42;    // {u32 time-out in seconds}

// Flags of the request's head.
enum CFG_INNER_FLAG : uint16_t {
    CFG_INNER_FLAG_NO_WAIT = 0x0001,  // refuse rather than wait
    CFG_INNER_FLAG_PARALLEL = 0x0002, // on a logical system other than 0
    CFG_INNER_FLAG_QUEUED = 0x0004,   // has waited already: goes to the head of its queue
    CFG_INNER_FLAG_USER_LOCK = 0x0008,
    CFG_INNER_FLAG_FORCE_LOCK = 0x0010,
    CFG_INNER_FLAG_ADMITTED = 0x0040,  // an action that was held: serve it now
    CFG_INNER_FLAG_MODIFY_DB = 0x0800, // no check of classes
};

// Whether an atom from inside changes the configuration.
inline bool IsInnerEdit(uint16_t usOpCode)
{
    return usOpCode == CFG_ATOM_CREATE || usOpCode == CFG_ATOM_SET || usOpCode == CFG_ATOM_DELETE ||
           usOpCode == CFG_ATOM_UPDATE;
}

// The answer's only block.
inline constexpr uint16_t CFG_BLOCK_INNER_RESULT = 13; // {u32 result; u32 0}

// Which classes applications may configure: tables of the running database.
inline constexpr uint16_t CFG_TBL_WHITELIST_SINGLE = 271;
inline constexpr uint16_t CFG_TBL_WHITELIST_GROUP = 5397;
inline constexpr uint16_t CFG_WHITELIST_IN_ISSU = 0x0080; // also during an upgrade
inline constexpr uint16_t CFG_WHITELIST_EARLY = 0x8000;   // as soon as the component state is 6
#pragma pack(push, 1)
struct CFG_WHITELIST_SINGLE_REC {
    uint32_t uiClassId;
    uint16_t usBitFlag;
    uint16_t usCompType;
};
struct CFG_WHITELIST_GROUP_REC {
    uint8_t ucKind;
    uint32_t uiFirstTable;
    uint32_t uiLastTable;
    uint16_t usBitFlag;
};
#pragma pack(pop)
static_assert(sizeof(CFG_WHITELIST_SINGLE_REC) == 8 && sizeof(CFG_WHITELIST_GROUP_REC) == 11);

// Lets a session of the component act for whoever the request names, if it names somebody.
uint32_t ActForRequester(const DMS_MSG *pstReq, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

extern "C" {

CFG_MSG_FN CFG_MsgAppConfigProc; // application message type 1

// The domain that the request names, or else its session's. *puiFromBlock 1: it stood in a block.
uint32_t CFG_GetDomainIdForInnerConfig(const DMS_MSG *pstMsg, uint32_t *puiLrID, uint32_t *puiVrID,
                                       uint32_t *puiFromBlock, CFG_LOCAL_DATA *pstLocal);
// Null when the request has no such block.
uint32_t CFG_GetSessionInfoForInnerConfig(const DMS_MSG *pstMsg, const void **ppvInfo, CFG_LOCAL_DATA *pstLocal);
// *puiTimeout, in milliseconds, changes only when the request names one.
uint32_t CFG_GetConfigParaInfoForInnerConfig(const DMS_MSG *pstMsg, uint32_t *puiTimeout, CFG_LOCAL_DATA *pstLocal);

bool CFG_IsCmfInnerRspMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsResendInnerReqMsg(uint32_t uiLrID, uint32_t uiVrID, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
bool CFG_IsModifyDataBaseInnerMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
// For other components: whether the request is one that a running patch lets through.
bool CFG_IsValidInnerConfigInPatching(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

// 0: the request may be served. *pusBitFlag: what the lists say of its last class.
uint32_t CFG_InnerConfigCheck(const DMS_MSG *pstMsg, uint16_t *pusBitFlag, uint32_t uiNewTransNo,
                              CFG_LOCAL_DATA *pstLocal);

bool CMF_IsValidInnerClass(uint32_t uiClassId, CFG_LOCAL_DATA *pstLocal);
bool CFG_WhiteListIsValidClass(uint32_t uiClassId, uint16_t *pusBitFlag, uint32_t uiSender, CFG_LOCAL_DATA *pstLocal);
bool CFG_WhiteListIsValidClassSingle(uint32_t uiClassId, uint16_t *pusBitFlag, uint32_t uiSender,
                                     CFG_LOCAL_DATA *pstLocal);
bool CFG_WhiteListIsValidClassGroup(uint32_t uiClassId, uint16_t *pusBitFlag, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetRdbVersion(char *szVersion, CFG_LOCAL_DATA *pstLocal); // 240 bytes

// The answer with a result and nothing else.
uint32_t CFG_CreatEditConfigRspMsg2App(const DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal,
                                       DMS_MSG **ppstRsp);

} // extern "C"
