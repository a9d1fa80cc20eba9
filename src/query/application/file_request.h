// Applications fetch their configuration files: a request is checked, takes a temporary
// session and the lock for application databases, and goes to the ADM, whose answer is relayed.
//
// The answer has no room for a result code: a refusal names no files, whatever the reason.
#pragma once
#include "cfg.h"
#include "frame/time/timer.h"

// Blocks of the application's messages and, behind them, of those that the ADM gets.
inline constexpr uint16_t CFG_BLOCK_APPDB_FILE = 12;
inline constexpr uint16_t CFG_BLOCK_VERICODE_FILE = 43;
inline constexpr uint16_t CFG_BLOCK_ADM_APPDB_FILE = 60;
inline constexpr uint16_t CFG_BLOCK_ADM_VERICODE_FILE = 164;

inline constexpr uint32_t CFG_CFGFILE_WAIT_MS = 1800000; // for the ADM's answer

#pragma pack(push, 1)
// Data of a request's first block. Its length has room for all uiLocId, or the request is refused.
struct CFG_CFGFILE_REQ {
    uint16_t usType; // 0 to 3
    uint16_t usNum;  // of locations, at least 1; in answers, of files
    uint32_t auiLocId[1];
};
#pragma pack(pop)

// The first block of a request, of an ADM's answer, or of a copy of them. Empty when it does not
// lie whole inside the message.
class CfgFileBlock
{
public:
    explicit CfgFileBlock(const DMS_MSG *pstMsg);
    uint16_t Type() const { return usType; }
    uint16_t Num() const { return usNum; } // of locations, 0 when the data cannot hold so many; of an ADM's files
    uint32_t Location(uint16_t usIndex = 0) const;
    const uint8_t *End() const { return pucData + usLen; }
    bool operator==(const CfgFileBlock &other) const;

private:
    const uint8_t *pucData = nullptr;
    uint16_t usType = 0, usLen = 0, usNum = 0;
};

extern "C" {

CFG_MSG_FN CFG_MsgGetCfgFileReqProc; // by the type of the first block to the next one or to file_request_repeat.h
CFG_MSG_FN CFG_MsgGetCfgFileReqProc_Normal;
CFG_MSG_FN CFG_MsgGetCfgFileRspProc; // the ADM's answers
CFG_MSG_FN CFG_MsgGetCfgFileRspProc_Normal;

// A queued request has waited too long. The caller deletes its context.
uint32_t CFG_GetCfgFileMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCfgFileMsgTimeoutProc_Normal(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

// Timer event 17: a kept answer has been kept long enough; the owner is its context.
CFG_TIMEOUT_FN CFG_ClearGetFileInfo;

// 0: the first block lies whole inside the message and asks for something that may be asked for.
uint32_t CFG_CheckCfgFileReqMsgAndGetFileRequest(const DMS_MSG *pstReq, const CFG_CFGFILE_REQ **ppstFileReq,
                                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetLrVrIdByObjID(const DMS_MSG *pstReq, uint32_t *puiLrID, uint32_t *puiVrID, CFG_LOCAL_DATA *pstLocal);

// Sends the request to the ADM that was chosen for it and counts it there.
uint32_t CFG_GetCfgFileMsgGetDbReqProc(uint32_t uiLocId, DMS_MSG *pstAdmReq, uint32_t uiAdmCid,
                                       CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_CreateCfgFileRsp(const DMS_MSG *pstReq, uint32_t uiRet, uint16_t usBlockType, CFG_LOCAL_DATA *pstLocal,
                              DMS_MSG **ppstRsp);
uint32_t CFG_TransCfgFileReq(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstAdmReq);
uint32_t CFG_TransCfgFileRsp(uint32_t uiReceiver, const DMS_MSG *pstAdmRsp, CFG_LOCAL_DATA *pstLocal,
                             DMS_MSG **ppstRsp);

// What the roads of both kinds of files share. Sends an ADM's answer to whoever sent the request.
uint32_t CFG_RelayCfgFileRsp(const DMS_MSG *pstAdmRsp, const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendCfgFileRefusal(const DMS_MSG *pstReq, uint16_t usBlockType, CFG_LOCAL_DATA *pstLocal);
// The queued request that an ADM's answer belongs to.
uint32_t CFG_GetCfgFileReqContext(const DMS_MSG *pstAdmRsp, uint16_t usBlockType, CFG_LOCAL_DATA *pstLocal,
                                  uint16_t *pusQueueID, CFG_WAIT_MSG_BUF **ppstContext);
// Keeps a copy of the answer with the request, and the request for a while longer; its session is
// the caller's to end.
uint32_t CFG_KeepCfgFileRsp(CFG_WAIT_MSG_BUF *pstContext, const DMS_MSG *pstAdmRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_KeepCfgFileReq(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal);

// The ADM has done with a request: the last one may be what the start-up waits for.
uint32_t CFG_CfgFileReqLeftAdm(CFG_LOCAL_DATA *pstLocal);

// Whether requests are served in the component's present state.
bool CFG_IsCompStateDataReady(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal);

// What a refused lock means for the request: it waits, or *ppstRsp refuses it.
uint32_t CFG_GetResultofLockForCetAppdb(DMS_MSG *pstReq, uint32_t uiLockRet, CFG_LOCAL_DATA *pstLocal,
                                        DMS_MSG **ppstRsp);

} // extern "C"
