// Generators: their hello, and the records that they send.
//
// A generator says hello and may send when that is answered, which waits until the framework
// reports the generator as present. Each record is stored and pushed to the consumers of its
// class at once; one that fails does not undo those before it. The answer names every failure.
#pragma once
#include "rdm/environment.h"
#include "rdm/registry.h"

// What a record asks for. A consumer never sees RDM_OP_ADD_OR_MODIFY, only what it came to.
enum RDM_OPERATION : uint32_t {
    RDM_OP_ADD = 0,
    RDM_OP_MODIFY = 1,
    RDM_OP_DELETE = 2,
    RDM_OP_BATCH_DELETE = 9, // all records that match the fields that came
    RDM_OP_ADD_OR_MODIFY = 10,
};
inline constexpr uint16_t RDM_BLOCK_ANY = 0; // types of the block in a request, beside
inline constexpr uint16_t RDM_BLOCK_GENERATE = 169;

// Information codes of a record that could not be stored.
inline constexpr uint32_t RDM_INFO_TABLE_FULL = 17;
inline constexpr uint32_t RDM_INFO_FAILED = 4790;

extern "C" {

extern const RDM_HELLO_ROW g_astRdmGenHelloTbl[6];
extern const RDM_GENERATE_ROW g_astRdmGenGenerateTbl[7];

// Requests of generators.
CFG_MSG_FN RDM_MsgGeneratorHelloProc;
CFG_MSG_FN RDM_MsgGenerateDataProc;

// Hello.
RDM_HELLO_FN RDM_ProcHelloReq;
RDM_HELLO_FN RDM_HelloRequestOnNoStatus; // a new generator
RDM_HELLO_FN RDM_HelloReqOnHaOkHelloNok;
RDM_HELLO_FN RDM_HelloReqOnHaOkHelloOk;
RDM_HELLO_FN RDM_HelloReqOnHaNokHelloNok;
RDM_HELLO_FN RDM_HelloReqOnHaNokHelloOk;
uint32_t RDM_SendHelloRsp(uint32_t uiGenerator, CFG_LOCAL_DATA *pstLocal);

// Records. A generator without a hello gets no answer and its records are dropped.
RDM_GENERATE_FN RDM_ProGenerateDataReq;
RDM_GENERATE_FN RDM_GenGenerateOnHaOkHelloOk;
RDM_GENERATE_FN RDM_GenGenerateOnStatsNok;
// *ppstRsp is left only when a record failed.
uint32_t RDM_GenerateDataProc(uint32_t uiGenerator, DMS_MSG *pstReq, CMF_MOTREE *pstTree, CFG_LOCAL_DATA *pstLocal,
                              DMS_MSG **ppstRsp);

// One record. The field flag has a bit for every field that came, the first one the lowest.
// The packed record is the caller's to free.
uint32_t RDMI_DataRecord_GetData(CMF_MOTREE *pstTree, const CMF_MONODE *pstRecord, const RDM_CLASS_INFO *pstInfo,
                                 uint8_t **ppucRec, uint16_t *pusFieldFlag, CFG_LOCAL_DATA *pstLocal);
// Decides RDM_OP_ADD_OR_MODIFY by what is stored; every other operation stays.
uint32_t RDM_CorrectOpType(const RDM_CLASS_INFO *pstInfo, uint32_t uiOperation, const uint8_t *pucRec,
                           uint32_t *puiOperation, uint16_t usFieldFlag, CFG_LOCAL_DATA *pstLocal);
// Conditions for the key fields among those that came.
uint32_t RDM_GetKeyCond(const RDM_CLASS_INFO *pstInfo, const uint8_t *pucRec, CMF_DB_CONDS *pstConds,
                        uint16_t usFieldFlag, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_DynDataUpdateDb(const RDM_CLASS_INFO *pstInfo, const uint8_t *pucRec, uint32_t uiOperation,
                             uint16_t usFieldFlag, CFG_LOCAL_DATA *pstLocal);

// The answer with a result for each record.
uint32_t RDM_CreateMultiInfoCodeTree(CMF_MOTREE *pstReqTree, CMF_MOTREE **ppstTree, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_AddInfoCode(CMF_MOTREE *pstReqTree, const CMF_MONODE *pstRecord, uint32_t uiResult, CMF_MOTREE *pstTree,
                         CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_AddErrorRecord(CMF_MOTREE *pstReqTree, const CMF_MONODE *pstRecord, CMF_MONODE *pstContainer,
                            CMF_MOTREE *pstTree, CFG_LOCAL_DATA *pstLocal);

// The answer with one result for all. pstReqTree may be null.
uint32_t RDM_CreateGenerateDataRspTree(CMF_MOTREE *pstReqTree, uint32_t uiResult, CMF_MOTREE **ppstTree,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_CreateGenerateDataRspMsg(const DMS_MSG *pstReq, const CMF_MOTREE *pstTree, uint32_t uiTreeLen,
                                      DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_CreateGenerateDataRsp(const DMS_MSG *pstReq, CMF_MOTREE *pstReqTree, uint32_t uiResult, DMS_MSG **ppstRsp,
                                   CFG_LOCAL_DATA *pstLocal);

} // extern "C"
