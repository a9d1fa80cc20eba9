// Which ADM serves a file request; requests that the standby must know of before they go to
// it; and the list of requests that other components leave here.
#pragma once
#include "cfg.h"

// Handed to the backup event, and freed by its notify.
struct CFG_GETAPPDB_CONTINUE_CTX {
    uint32_t uiTransNo;
    uint16_t usSessionId; // the temporary session
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint16_t usQueueID; // holds the request
    uint32_t uiAdmCid;
};

extern "C" {

// Each call gives the next one in turn, so a request asks once. 0: none can serve.
uint32_t CFG_GetAdmCid4GetAppdb(CFG_LOCAL_DATA *pstLocal);

// The standby knows the temporary session: sends the request to the ADM.
uint32_t CFG_ContinueProcessGetAppdb(uint32_t uiResult, const CFG_GETAPPDB_CONTINUE_CTX *pstCtx,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteSession4GetAppdb(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);

// Only other components put requests into the list, and take the first out.
// The list owns its entries; removing one frees it. An entry that is not in it is left alone.
void CFG_RequestAppdbMsgList_Init(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_InsertAppDBRequstMsg2Queue(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId,
                                        CFG_WAIT_MSG_BUF **ppstEntry);
uint32_t CFG_GetFirstAppdbRequestMsg_FromMsgList(CFG_WAIT_MSG_BUF **ppstEntry, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RemoveAppdbMsg_FromMsgList(CFG_WAIT_MSG_BUF *pstEntry, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
