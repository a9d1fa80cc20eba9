// Queries of configuration by agents: forwarded to an ECM, whose answers go back to the agent.
//
// A query keeps one message context in the wait queue of its session's domain until its last
// answer has passed. The first request pins the ECM that it went to, so that all later
// messages of the query reach the same one.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_QUERY_WAIT_MS = 3600000;  // restarted by every middle request and middle answer
inline constexpr uint16_t CFG_QUERY_BLOCK_DOMAIN = 112; // first block: logical system and virtual system
inline constexpr uint16_t CFG_QUERY_BLOCK_SCRIPT = 78;  // first block of a script's check

// The domain block with its head; what a query asks for begins so much later. 0 without one.
uint32_t DomainBlockLen(const DMS_MSG *pstQuery);
uint32_t ClassOfDataQuery(const DMS_MSG *pstQuery); // 0 when the message is too short

extern "C" {

// Query data: message types 5 and 0x41.
CFG_MSG_FN CFG_QueryDataOrgReqOnNormal;
CFG_MSG_FN CFG_QueryDataMidReqOnNormal;
CFG_MSG_FN CFG_QueryDataMidRspOnNormal;
CFG_MSG_FN CFG_QueryDataTerRspOnNormal;
CFG_MSG_FN CFG_QueryDataOrgReqOnFailOver;
CFG_MSG_FN CFG_QueryDataMidReqOnFailOver;
CFG_MSG_FN CFG_QueryDataMidRspOnFailOver;
CFG_MSG_FN CFG_QueryDataTerRspOnFailOver;

// Reference queries: message type 0x4f.
CFG_MSG_FN CFG_RefQueryOrgReqOnNormal;
CFG_MSG_FN CFG_RefQueryMidReqOnNormal;
CFG_MSG_FN CFG_RefQueryMidRspOnNormal;
CFG_MSG_FN CFG_RefQueryTerRspOnNormal;
CFG_MSG_FN CFG_RefQueryOrgReqOnFailOver;
CFG_MSG_FN CFG_RefQueryMidReqOnFailOver;
CFG_MSG_FN CFG_RefQueryMidRspOnFailOver;
CFG_MSG_FN CFG_RefQueryTerRspOnFailOver;

// The last answer to a request: the code and the information codes gathered for it.
uint32_t CFG_CreateQueryDataRsp(const DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

// 0: the queried class may be read now. While the system is locked only a few may.
uint32_t CFG_CheckQueryRight(const DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal);

bool CFG_IsScriptCheckQueryMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

// Queues a copy of the request in the domain's wait queue.
uint32_t CFG_CreateQueryContext(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, uint32_t uiLrID, uint32_t uiVrID,
                                CFG_WAIT_MSG_BUF **ppstContext, uint16_t *pusQueueID);

} // extern "C"
