// Responses to configuration-interface requests, forwarding, and the checks of what comes in.
#pragma once
#include "frame/message/message.h"

// Block types that the frame writes or reads; that of a deleted session is in session/end_session.h.
enum CFG_CFGI_BLOCK_TYPE : uint16_t {
    CFG_BLOCK_DISCARD = 22,
    CFG_BLOCK_DATA_READY = 28,
    CFG_BLOCK_CANCEL = 43,
    CFG_BLOCK_YESNO = 44,
    CFG_BLOCK_RESULT = 45,
    CFG_BLOCK_DELETE_CKP = 52,
    CFG_BLOCK_DBMS_DATA_READY = 83,
    CFG_BLOCK_FILE_RESULT = 119, // how the DBMS fared with a checkpoint or a commit file
    CFG_BLOCK_FLOWID = 125,
    CFG_BLOCK_CKP_LABEL = 134,
    CFG_BLOCK_RAW = 145, // taken as it is
    CFG_BLOCK_SAVE_PATH = 147,
    CFG_BLOCK_STARTUP_FILE = 152,
    CFG_BLOCK_SAVE_CKP = 162,
    CFG_BLOCK_CHANGE_TIME = 205,
};

// The value of a result block: every response carries one. The items follow.
struct __attribute__((packed)) CFG_CFGI_RESULT {
    uint32_t uiRetCode;
    uint16_t usAtomSeq;
    uint8_t ucInfoCodeNum;
    uint8_t ucReserved;
};
static_assert(sizeof(CFG_CFGI_RESULT) == 8 && sizeof(CFGI_INFOCODE_ITEM) == 12);

inline constexpr uint32_t CFG_INFOCODE_NONE = 0xFFFFFFFF;
inline constexpr uint32_t CFG_INFOCODE_BUSY = 61; // busy, without saying why
inline constexpr uint32_t CFG_INFOCODE_TIMEOUT = 485;

inline constexpr uint32_t CFG_CKP_LABEL_SIZE = 257;

inline constexpr uint32_t CFG_INFOCODE_COMMAND_FAILED = 1208;
inline constexpr uint32_t CFG_INFOCODE_TOO_MANY_LABELS = 4262;
inline constexpr uint8_t CFG_INFOITEM_KIND = 6;

// An agent's answer to a question: one number in a block of its own.
inline constexpr uint16_t CFG_BLOCK_DECISION = 0;
inline constexpr uint32_t CFG_DECISION_YES = 0, CFG_DECISION_NO = 1;

extern "C" {

// A response to a request, with room for usDataLen bytes of blocks and its head complete; the
// caller fills the blocks. Null when it cannot be made or would be too long. *puiOwner goes
// into the head: the dispatcher sends the response to it.
DMS_MSG *CFG_CreateRspMsg(const uint32_t *puiOwner, const DMS_MSG *pstReq, uint8_t ucPhase, uint32_t uiDataLen,
                          CFG_LOCAL_DATA *pstLocal);

// Terminal responses with a result: plain, with the reason why the system is busy, after a
// time-out, with an information code, and for an edit that went through in part.
uint32_t CFG_CreateCommRspMsg(const DMS_MSG *pstReq, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CreateSystemBusyDesRsp(const DMS_MSG *pstReq, uint32_t uiReason, CFG_LOCAL_DATA *pstLocal,
                                    DMS_MSG **ppstRsp);
uint32_t CFG_CreateMsgTimeOutRsp(const DMS_MSG *pstReq, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CreateRspWithInfoCode(const DMS_MSG *pstReq, uint32_t uiResult, uint32_t uiInfoCode,
                                   CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CreateEditPartOKRsp(const DMS_MSG *pstReq, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// Tells the sender of a request that it is still being worked on.
uint32_t CFG_SendLongtimeMidRsp(const DMS_MSG *pstReq, uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal);

// Sends a copy of a message on; uiOwner is who it comes from now.
uint32_t CFG_MsgTransfer(uint32_t uiOwner, uint32_t uiReceiver, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

// Domain and session of a message, from itself or from its session. On failure the outputs
// stay as they were.
uint32_t CFG_GetMsgSysEnv(const DMS_MSG *pstMsg, uint32_t *puiLrID, uint32_t *puiVrID, uint16_t *pusSessionId,
                          CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_GetConfigChgFlowIdBySession(uint16_t usSessionId, uint32_t *puiFlowId);
uint32_t CFG_SetConfigChgFlowIdBySession(uint16_t usSessionId, DMS_MSG *pstMsg);
void CFG_SetLoadConfigBitFlag(const DMS_MSG *pstOrg, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

// Whether an incoming message is sound. What passes has blocks that end inside the message.
uint32_t CFG_CheckCfgMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckCfgBlock(uint8_t ucMsgType, const CFG_CFGI_BLOCK *pstBlock, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckCfgBlockClass(const CFG_CFGI_BLOCK *pstBlock);

// Answers of the DBMS: where it saved the startup database (256 bytes; untouched when it did
// not), and how it fared with a checkpoint or a commit file.
uint32_t CFG_GetDatSavePathFromDbmsDataRdyMsg(const DMS_MSG *pstRsp, char *szPath, CFG_LOCAL_DATA *pstLocal);
// For other components; the component needs the whole record, and reads it with the next.
uint32_t CFG_GetGenCkpResult(const DMS_MSG *pstRsp);
void *CFG_GetCommitFileResult(const DMS_MSG *pstRsp);
void *CFG_GetCommitFileResultAfterOnePhaseCommit(const DMS_MSG *pstRsp);

// Checkpoint labels: in a commit request, known already, well formed (a buffer of
// CFG_CKP_LABEL_SIZE bytes).
bool CFG_IsCommitHasCkpLabel(const DMS_MSG *pstReq);
bool CFG_CheckIsLabelExist(uint32_t uiVrID, const char *szLabel, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal);
bool CFG_CheckIsLabelValid(const char *szLabel);

} // extern "C"

// Takes back the answer that an action was given ready-made.
inline void AnswerLater(DMS_MSG **ppstRsp)
{
    DMS_MsgFree(*ppstRsp);
    *ppstRsp = nullptr;
}
