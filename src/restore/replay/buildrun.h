// Build-run: the command line replays the text configuration of a domain and tells when it
// begins and how it ended. Requests go to it one by one; its own requests come back as messages
// of the same type.
#pragma once
#include "frame/state/domain.h"

// What one request asks for.
enum CFG_BUILDRUN_KIND : uint32_t {
    CFG_BUILDRUN_ALL = 0,    // a logical system's configuration, and its device configuration
    CFG_BUILDRUN_DEVICE = 1, // the device configuration alone
    CFG_BUILDRUN_DOMAIN = 2, // a domain's configuration alone
};

inline constexpr uint16_t CFG_BLOCK_BUILDRUN_OPTION = 137; // CFG_BUILDRUN_REQ_OPTION
inline constexpr uint16_t CFG_BLOCK_BUILDRUN_DOMAIN = 93;  // CFG_BUILDRUN_DOMAIN_DATA
inline constexpr uint16_t CFG_BLOCK_BUILDRUN_DEVICE = 114; // the path of "device.sys", 256 bytes
inline constexpr uint16_t CFG_BLOCK_BUILDRUN_BEGIN = 94;   // requests of the command line: CFG_BUILDRUN_REPORT
inline constexpr uint16_t CFG_BLOCK_BUILDRUN_END = 95;
inline constexpr uint16_t CFG_BLOCK_BUILDRUN_END_2ND = 201;
inline constexpr uint16_t CFG_CLI_POLICY_LEN = 12;

#pragma pack(push, 1)
struct CFG_BUILDRUN_REQ_OPTION {
    uint8_t ucVersion;       // 1
    uint8_t ucSegAnnotation; // 1: tell which segment of the text a command belongs to
    uint8_t ucRestoreMode;   // 1: the domain is being reset
    uint8_t ucReserved;
};
struct CFG_BUILDRUN_DOMAIN_DATA {
    uint32_t uiLrID;
    uint32_t uiVrID;
    char szPath[256];
};
// What the command line reports. "Begin" ends after the identifiers.
struct CFG_BUILDRUN_REPORT {
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint32_t uiResult;    // CFG_RECOVER_RESULT
    uint32_t uiNeed2nd;   // bit 0: a second restore has to follow
    uint32_t uiPlainText; // nonzero: secrets stood in the text in the clear
};
#pragma pack(pop)
static_assert(sizeof(CFG_BUILDRUN_REQ_OPTION) == 4 && sizeof(CFG_BUILDRUN_DOMAIN_DATA) == 264);
static_assert(offsetof(CFG_BUILDRUN_REPORT, uiResult) == 8 && sizeof(CFG_BUILDRUN_REPORT) == 20);

extern "C" {

// Looks for the command line of every domain that waits for a build-run, and waits for its connection.
uint32_t CFG_StartVrBuildrunRestore(CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_BuildrunCliConnTimeout;

// Sends the request if the logical system waits for it; 0 also when nothing had to be sent.
uint32_t CFG_StartLrBuildRunNotify2CLI(CFG_LOCAL_DATA *pstLocal, uint32_t uiCliPid, uint32_t uiKind);
uint32_t CFG_SendBuildRestoreReq2Cli(uint32_t uiCliPid, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiKind,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeBuildRestoreReqMsg(uint32_t uiCliPid, CFG_VR_CTRL_CB *pstVrCb, uint32_t uiKind, DMS_MSG **ppstMsg,
                                    CFG_LOCAL_DATA *pstLocal);
void CFG_SetProcSegAnnotationFlag(CFG_BUILDRUN_REQ_OPTION *pstOption, CFG_LOCAL_DATA *pstLocal);

// The same text was replayed before on the same software: the command line need not check it.
bool CFG_IfSkipBuildrunCheckAndQuickRestore(uint32_t uiLrID, uint32_t uiVrID, const char *szPath,
                                            CFG_LOCAL_DATA *pstLocal);

// Messages from the command line: its requests, and its answers to ours. Only the component that
// serves the domain is heard.
CFG_MSG_FN CFG_MsgBuildrunRestoreProc;
CFG_MSG_FN CFG_BuildrunRestoreOrgReqOnNomal;
uint32_t CFG_BuildrunRestoreOrgReqOnNomalForLs(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, uint16_t usOpType,
                                               CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_BuildrunRestoreOrgReqOnNomalForVs(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, uint16_t usOpType,
                                               CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
CFG_MSG_FN CFG_BuildrunRestoreTerRspOnNomal;
uint32_t CFG_BuildrunRestoreTerRspOnNomalForLs(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, uint16_t usOpType,
                                               CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_BuildrunRestoreTerRspOnNomalForVs(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, uint16_t usOpType,
                                               CFG_LOCAL_DATA *pstLocal);
CFG_WAIT_TIMEOUT_FN CFG_BuildrunRestoreMsgTimeoutProc;

// What a message is about. The first one also takes answers, whose domain is that of the request.
uint32_t CFG_GetBuildrunRestoreEnvByMsg(DMS_MSG *pstMsg, uint32_t *puiLrID, uint32_t *puiVrID, uint16_t *pusOpType,
                                        CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetBuildrunRestoreEnvByOrgReq(DMS_MSG *pstMsg, uint32_t *puiLrID, uint32_t *puiVrID, uint16_t *pusOpType,
                                           CFG_LOCAL_DATA *pstLocal);

// The answer, with the records of the command line's policy if the request asks for them.
uint32_t CFG_CreateBuildrunRestoreRsp(DMS_MSG *pstReq, uint32_t uiResult, uint16_t usOpType, CFG_LOCAL_DATA *pstLocal,
                                      DMS_MSG **ppstRsp);
// *ppvRec is the caller's to free; null without records.
uint32_t CFG_GetCliPolicyRec(DMS_MSG *pstReq, uint32_t *puiNum, void **ppvRec, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
