// Requests and notices that the component originates. "Create" and "Make" hand the message
// over; "Send" and "Notify" send it.
#pragma once
#include <cstring>

#include "frame/message/message.h"

enum CFG_DATA_READY_KIND : uint16_t {
    CFG_DATA_READY_ECM = 0,
    CFG_DATA_READY_PEER = 1, // after a switch-over or while smoothing
    CFG_DATA_READY_DBMS = 2,
};

#pragma pack(push, 1)
// Where the DBMS saves a checkpoint.
struct CFG_SAVE_CKP_BLOCK {
    uint32_t uiLrID;
    uint32_t uiVrID; // 0xFFFFFFFF: virtual systems have no configuration of their own
    uint32_t uiKind; // 118
    char szPath[256];
    uint8_t aucSpare[148];
};
#pragma pack(pop)
static_assert(sizeof(CFG_SAVE_CKP_BLOCK) == 416);

// Writes blocks one behind the other, never more than the message was made for.
class OwnBlocks
{
public:
    explicit OwnBlocks(DMS_MSG *pstMsg)
        : pucNext(reinterpret_cast<uint8_t *>(CfgiHead(pstMsg) + 1)), pucEnd(pucNext + CfgiHead(pstMsg)->usDataLen)
    {
    }
    // A block of uiLen bytes that begins with what is given; the rest is zero.
    OwnBlocks &Add(uint16_t usType, uint32_t uiLen = 0, const void *pvData = nullptr, uint32_t uiDataLen = 0)
    {
        CFG_CFGI_BLOCK stBlock{};
        stBlock.usType = usType;
        stBlock.usLen = static_cast<uint16_t>(uiLen);
        Put(&stBlock, sizeof(stBlock));
        uint8_t *pucValue = pucNext;
        Put(pvData, uiDataLen);
        pucNext = pucValue + uiLen;
        return *this;
    }
    OwnBlocks &Put(const void *pvData, uint32_t uiLen)
    {
        if (uiLen && uiLen <= static_cast<size_t>(pucEnd - pucNext)) {
            memcpy(pucNext, pvData, uiLen);
            pucNext += uiLen;
        }
        return *this;
    }

private:
    uint8_t *pucNext, *pucEnd;
};

// A request of the component itself, with its head complete and its blocks still to be written;
// null when memory is short.
DMS_MSG *NewOwnRequest(uint8_t ucMsgType, uint16_t usSessionId, uint16_t usBlockNum, uint32_t uiDataLen,
                       CFG_LOCAL_DATA *pstLocal);
// An action as if the session's agent had sent it: it works on the virtual system of its session. Answers go to
// uiReceiver. Null when memory is short.
DMS_MSG *NewOwnAction(uint16_t usSessionId, uint32_t uiTransNo, uint32_t uiReceiver, uint32_t uiClassId,
                      const void *pvRec, uint32_t uiLen, uint32_t uiFieldNum, CFG_LOCAL_DATA *pstLocal);

extern "C" {

uint32_t CFG_MakeDataReadyReqMsg(uint32_t uiReceiver, uint16_t usSessionId, uint16_t usKind, DMS_MSG **ppstMsg,
                                 CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendDataReadyReq(uint32_t uiReceiver, uint16_t usSessionId, uint16_t usKind, CFG_LOCAL_DATA *pstLocal);
// Whether the DBMS is to save a first startup database with it, and where (256 bytes).
uint32_t CFG_GetTmpSavePathWhenSendDataRdyReqToDbms(uint16_t usSessionId, uint16_t usKind, uint32_t *puiNeedSave,
                                                    char *szPath, CFG_LOCAL_DATA *pstLocal);

DMS_MSG *CFG_CreateSaveCkpReq(uint16_t usSessionId, uint32_t uiTransNo, const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendSaveCkpReq(uint16_t usSessionId, uint32_t uiTransNo, uint32_t uiReceiver, const char *szPath,
                            CFG_LOCAL_DATA *pstLocal);
// One request for all checkpoints of the list; none, and success, for an empty one.
uint32_t CFG_SendDelCkpMsg2Dbms(uint32_t uiReceiver, uint16_t usSessionId, uint32_t uiTransNo,
                                const uint32_t *puiCommitId, uint32_t uiNum, uint32_t uiLabelled, uint32_t uiVrID,
                                CFG_LOCAL_DATA *pstLocal);

// A question to the agent in the midst of its request.
DMS_MSG *CFG_CreateYesNoMidAlterReq(uint16_t usSessionId, uint32_t uiTransNo, uint32_t uiInfoCode,
                                    CFG_LOCAL_DATA *pstLocal);
// Nothing is sent when the agent is the component itself. The text may be null.
uint32_t CFG_NotifyInfoMsg2AgentByPID(uint32_t uiAgentPid, uint16_t usSessionId, uint32_t uiInfoCode,
                                      const char *szText, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendFlowid2Netconf(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiFlowId, CFG_LOCAL_DATA *pstLocal);

// To the component itself: the session's own deletion, or another session's.
uint32_t CFG_SendDelSsnReq2CFG(uint16_t usSessionId, uint32_t uiReason, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SendDelSessionReqToCFG(uint16_t usOwnSessionId, uint16_t usSessionId, uint32_t uiReason,
                                    CFG_LOCAL_DATA *pstLocal);
DMS_MSG *CFG_SimulateDiscardOrgReq(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The DBMS answers one with a block of its own (CFG_BLOCK_FILE_RESULT).
bool IsCheckpointRequest(const DMS_MSG &stReq);
