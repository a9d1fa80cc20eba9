// Messages of the application interface: answers to applications, and the messages by which
// the component configures itself.
#pragma once
#include "cfg.h"

inline constexpr uint16_t CFG_APPCFGI_FLAG_QUEUED = 0x0004;   // usFlag: has waited for a lock
inline constexpr uint16_t CFG_APPCFGI_FLAG_INNERACT = 0x0040; // usFlag: was held back as an inner action

enum CFG_APPCFGI_MSG_TYPE : uint8_t {
    CFG_APPCFGI_UPDATE = 0,
    CFG_APPCFGI_INNER_CONFIG = 1,
    CFG_APPCFGI_ACTION = 2,
    CFG_APPCFGI_QUERY = 3,
    CFG_APPCFGI_GET_CFGFILE = 4,
    CFG_APPCFGI_REQUEST_APPDATA = 5,
    CFG_APPCFGI_APPDB_READY = 7,
    CFG_APPCFGI_LOC_VERIFY = 11,
    CFG_APPCFGI_PERSIST_DONE = 13,
    CFG_APPCFGI_SUBSCRIBE = 15,
    CFG_APPCFGI_QUERY_FULL = 16,
    CFG_APPCFGI_DISTRIBUTE = 17,
    CFG_APPCFGI_REF_ACTION = 18,
    CFG_APPCFGI_MONITOR = 121,
};

#pragma pack(push, 1)
// The head; atoms, records and blocks follow. Length and transaction number are big-endian.
struct CFG_APPCFGI_MSG_HDR {
    uint16_t usLen;
    uint8_t ucFlag;
    uint8_t ucMsgType; // CFG_APPCFGI_MSG_TYPE
    uint32_t uiTransNo;
    uint8_t aucSpare8[12];
    uint16_t usFlag;
    uint16_t usSessionId;
    uint16_t usBlockNum;
    uint8_t usTransType; // low four bits CFG_MSGTRANS_TYPE
    uint8_t ucBlockSeq;
    uint16_t usDataLen;
    uint8_t ucSpare30;
    uint8_t ucSpare31;
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint32_t uiSenderId;
};
static_assert(sizeof(CFG_APPCFGI_MSG_HDR) == 44 && offsetof(CFG_APPCFGI_MSG_HDR, usSessionId) == 22);
static_assert(offsetof(CFG_APPCFGI_MSG_HDR, usTransType) == 26 && offsetof(CFG_APPCFGI_MSG_HDR, uiSenderId) == 40);

// The outcome of one atom in a response; the information codes follow.
struct CFG_APPCFGI_RESULT {
    uint16_t usOpCode;
    uint16_t usLen;
    uint32_t uiRetCode;
    uint16_t usAtomSeq;
    uint8_t ucInfoCodeNum;
    uint8_t ucReserved;
};
#pragma pack(pop)
static_assert(sizeof(CFG_APPCFGI_RESULT) == 12);

inline CFG_APPCFGI_MSG_HDR *AppcfgiHead(DMS_MSG *pstMsg)
{
    return reinterpret_cast<CFG_APPCFGI_MSG_HDR *>(pstMsg);
}
inline const CFG_APPCFGI_MSG_HDR *AppcfgiHead(const DMS_MSG *pstMsg)
{
    return reinterpret_cast<const CFG_APPCFGI_MSG_HDR *>(pstMsg);
}

inline constexpr uint32_t CFG_QUERY_OPTION_LEN = 28;     // what continues a build-run query
inline constexpr uint32_t CFG_BUILDRUN_REC_SIZE = 53885; // one record of text in its answer
inline constexpr uint16_t CFG_INNER_SESSION_BLOCK_LEN = 260;

// What an inner configuration does, where a block about its session goes with it.
struct CFG_INNER_ATOM_DESC {
    uint16_t usOpCode;
    uint32_t uiClassId;
    uint32_t uiFieldNum;
    uint32_t uiLeftOut = 0;   // fields that the record does not give: bit 0 for the first
    uint16_t usSessionId = 0; // for whom, if not for the component itself
};

inline constexpr uint16_t CFG_APP_OP_VERIFY = 23; // the operation that checks a location's configuration

extern "C" {

// Handlers by class; null when there is none.
CFG_ACTION_HANDLER CFG_GetMsgHandlerByClassId(uint32_t uiClassId, const CFG_ACTION_HANDLER_ROW *pstTbl,
                                              CFG_LOCAL_DATA *pstLocal);
CFG_MSG_HANDLER CFG_GetMsgQueryHandlerByClassId(uint32_t uiClassId, const CFG_MSG_HANDLER_ROW *pstTbl,
                                                CFG_LOCAL_DATA *pstLocal);

// The message is the platform's afterwards, also when the send failed.
uint32_t CFG_SendAppcfgiMsg(uint32_t uiReceiver, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_AppcfgiMsgLenAlign256Byte(uint32_t uiLen);
DMS_MSG *CFG_CreateAppcfgRspMsg(uint32_t uiOwner, const DMS_MSG *pstReq, uint8_t ucMsgType, uint8_t ucPhase,
                                uint16_t usDataLen);

// Answers to an action. A response that *ppstRsp holds already is freed first.
uint32_t CFG_CreateActionRspMsg(const DMS_MSG *pstReq, const CMF_ATOM *pstAtom, uint32_t uiResult,
                                CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CreateActionMidRspMsg(const DMS_MSG *pstReq, const CMF_ATOM *pstAtom, uint32_t uiResult,
                                   CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
DMS_MSG *CFG_CreateActionRspMsgTakeInfoCode(const DMS_MSG *pstReq, const CMF_ATOM *pstAtom, uint32_t uiResult,
                                            CFG_LOCAL_DATA *pstLocal);

// The answer to a query: uiQueryResult 0 all, 2 more to come, 1 or a code: failed. After a
// failure *ppstRsp is null.
uint32_t CFG_CreateQueryCfgRsp(const DMS_MSG *pstReq, uint32_t uiQueryResult, uint32_t uiClassId, uint32_t uiRecLen,
                               uint32_t uiRecNum, const void *pvRecs, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// A build-run query on its way to the DBMS, and the answer. The record may be null.
uint32_t CFG_CreateDbBuildrunQueryReq(const DMS_MSG *pstReq, uint32_t uiReceiver, const void *pvOption,
                                      CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstMsg);
uint32_t CFG_CreateBuildrunQueryRsp(const DMS_MSG *pstReq, const void *pvOption, const void *pvRec,
                                    uint32_t uiQueryResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// Configuration that the component sends to itself: one atom. The first takes a new
// transaction number; the last adds a block of CFG_INNER_SESSION_BLOCK_LEN bytes, unless it is null.
uint32_t CFG_NotifyInnerConfig(uint16_t usOpCode, uint32_t uiClassId, uint32_t uiLen, const void *pvRec,
                               uint32_t uiFieldNum, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeAndSendInnerConfigMsg(uint32_t uiTransNo, uint16_t usOpCode, uint32_t uiClassId, uint32_t uiLen,
                                       const void *pvRec, uint32_t uiFieldNum, uint32_t uiVrID,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeAndSendInnerConfigMsgExtend(uint32_t uiTransNo, const CFG_INNER_ATOM_DESC *pstDesc,
                                             const void *pvSessionBlock, uint32_t uiLen, const void *pvRec,
                                             uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MakeAndSendInnerCancelMsg(uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_CreateLocCfgVerifyMsg(uint16_t usSessionId, uint32_t uiTransNo, uint16_t usOpCode, uint32_t uiValue,
                                   uint32_t uiLocId, uint32_t uiSender, DMS_MSG **ppstMsg, CFG_LOCAL_DATA *pstLocal);

// Takes the results of a configuration-interface response over into an application's answer.
uint32_t CFG_InfoCodeCfgi2Appcfgi(void *pvDst, const void *pvSrcBlocks, uint32_t uiBlockNum, CFG_LOCAL_DATA *pstLocal);
// For other components: the n-th information code of an answer.
const CFGI_INFOCODE_ITEM *CFG_GetInfoCodeItem(const DMS_MSG *pstMsg, const CMF_ATOM *pstAtom, uint32_t uiIndex);

} // extern "C"

// Answers an action that has waited in a queue, and takes it out.
uint32_t AnswerQueuedAction(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal);
