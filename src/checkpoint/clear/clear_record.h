// What a clear of interface configuration is told, what it tells the command line, and the text
// that says how it went, one for each interface.
#pragma once
#include "backup/event/checkpoint_event.h"
#include "frame/state/vs_handle.h"

inline constexpr uint32_t CFG_CLASS_CLEAR_CLI = 0x08156181;
inline constexpr uint32_t CFG_CLEAR_CLI_FIELD_NUM = 13;
inline constexpr uint32_t CFG_CLEAR_RSLT_NUM = 10; // for a virtual system
inline constexpr char CFG_CLEAR_RUNNING_TEXT[] = "The clear interface configuration operation is running.";

#pragma pack(push, 1)
// All but the name is passed on as it comes.
struct CFG_CLEAR_IF_CFG_ACTION {
    uint32_t uiValue0;
    uint32_t uiValue4;
    uint8_t aucData8[64];
    uint32_t uiValue72;
    uint32_t uiValue76;
    uint8_t aucData80[4000];
    uint32_t uiValue4080;
    uint32_t uiValue4084;
    char szIfName[65];
};
struct CFG_CLI_CLEAR_CMD_INFO {
    uint32_t uiValue0;
    uint32_t uiValue4;
    uint8_t aucData8[64];
    uint32_t uiValue72;
    uint32_t uiValue76;
    uint8_t aucData80[4000];
    char szUserName[86];
    uint32_t uiReserved; // 1
    uint32_t uiKind;     // 6
    uint32_t uiUserLevel;
    uint32_t uiLocalUserId;
    uint32_t uiFileAuthorType;
    uint32_t uiUserGroupId;
};
struct CFG_CLEAR_IF_CFG_INNER {
    uint32_t uiValue0;
    uint32_t uiValue4;
    uint32_t uiValue72;
    uint32_t uiValue76;
    uint8_t aucData80[4000];
    uint32_t uiValue4084;
    char szIfName[65];
};
#pragma pack(pop)
static_assert(offsetof(CFG_CLEAR_IF_CFG_ACTION, uiValue4084) == 4084 &&
              offsetof(CFG_CLEAR_IF_CFG_ACTION, szIfName) == 4088);
static_assert(sizeof(CFG_CLI_CLEAR_CMD_INFO) == 4190 && offsetof(CFG_CLI_CLEAR_CMD_INFO, uiUserLevel) == 4174);
static_assert(sizeof(CFG_CLEAR_IF_CFG_INNER) == 4085);

// In the handle's stRsltList, oldest first.
struct CFG_CLEAR_IF_CFG_RSLT {
    DLL_NODE stNode;
    char acIfName[65];
    char acRsltText[129];
};

inline constexpr uint32_t CFG_CLASS_CLEAR_FOR = 0x0815620E;

extern "C" {

// The results of a virtual system. AddReal keeps CFG_CLEAR_RSLT_NUM at most.
uint32_t CFG_ClearPartCfgAddRsltRec(uint32_t uiVsId, const char *szIfName, const char *szText,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearPartCfgAddRealRsltRec(uint32_t uiVsId, const char *szIfName, const char *szText,
                                        CFG_LOCAL_DATA *pstLocal);
CFG_CLEAR_IF_CFG_RSLT *CFG_ClearPartCfgGetRsltRecByIfName(uint32_t uiVsId, const char *szIfName,
                                                          CFG_LOCAL_DATA *pstLocal); // or null
uint32_t CFG_ClearPartCfgUpdateRsltRec(uint32_t uiVsId, const char *szIfName, const char *szText,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearPartCfgDelRsltRecByIfName(uint32_t uiVsId, const char *szIfName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearPartCfgDelRsltRec(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal); // the oldest

// Texts at the beginning, after a refused lock and at the end.
uint32_t CFG_ClearPartCfgInitResult(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, const char *szIfName,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearPartCfgLockResult(uint32_t uiLockRet, uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId,
                                    const CFG_CLEAR_IF_CFG_ACTION *pstAction, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearPartCfgSetRslt(uint32_t uiRet, CFG_CLEAR_PART_CB *pstHandle, uint32_t uiVsId,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ClearPartCfgRsltBackup(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiVsId, CFG_CLEAR_PART_CB *pstHandle,
                                    CFG_LOCAL_DATA *pstLocal);

// The command in the name of the session's user. *ppstCmd is the caller's.
uint32_t CFG_MakeSendCliClearCmdInfo(DMS_MSG *pstReq, CMF_ATOM *pstAtom, uint16_t usSessionId,
                                     CFG_CLI_CLEAR_CMD_INFO **ppstCmd, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetClearCfgFieldVauleFromMsg(DMS_MSG *pstReq, CMF_ATOM *pstAtom, CFG_CLI_CLEAR_CMD_INFO *pstCmd,
                                          CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetUserLevelInfoFromSessionInfo(uint16_t usSessionId, CFG_CLI_CLEAR_CMD_INFO *pstCmd,
                                             CFG_LOCAL_DATA *pstLocal);

// The same as configuration of the component's own class.
uint32_t CFG_SendClearIfCfgInnerConfig(uint32_t uiVsId, uint16_t usSessionId, const CFG_CLEAR_IF_CFG_ACTION *pstAction,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendClearIfCfgInnerConfigMsg(uint32_t uiClassId, uint32_t uiLen, const void *pvRec, uint32_t uiFieldNum,
                                          uint32_t uiVsId, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The record of an action atom, which lies in the message; null when it is too short or its name has no end.
const CFG_CLEAR_IF_CFG_ACTION *ClearActionOf(const CMF_ATOM *pstAtom);

// A line for those who watch the operation.
void LogClearProgress(uint32_t uiVsId, uint16_t usSessionId, const char *szProgress, const char *szOperation);
