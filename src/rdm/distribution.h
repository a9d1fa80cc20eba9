// How records reach consumers: as object trees in messages of type CFG_APPCFGI_DISTRIBUTE.
//
// A push serves every consumer of the class that is ready, even when one of them fails.
#pragma once
#include "rdm/environment.h"

inline constexpr uint32_t RDM_PUSH_REC_NUM = 3; // records in one message of a first get

extern "C" {

// One record to all consumers of its class, with the operation that was done with it.
uint32_t RDM_PushDynDataRecByClass(uint32_t uiClassId, const uint8_t *pucRec, uint32_t uiOperation,
                                   CFG_LOCAL_DATA *pstLocal);
// All records of a class to one consumer.
uint32_t RDM_PushDynDataTblByComp(uint32_t uiClassId, uint32_t uiConsumer, CFG_LOCAL_DATA *pstLocal);

// A generator has gone: its records are withdrawn from the consumers and deleted, class by
// class, but for the classes whose records stay.
uint32_t RDM_DeleteDynDataByGen(uint32_t uiGenerator, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_PushBatchDelDynDataByGen(uint32_t uiClassId, uint32_t uiGenerator, uint16_t usNum,
                                      const uint32_t *puiConsumer, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_DynDataBatchDeleteByGen(uint32_t uiClassId, uint32_t uiGenerator, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_CreateAgeingTimer(uint32_t uiClassId, uint32_t uiGenerator, CFG_LOCAL_DATA *pstLocal); // does nothing

// The tree and its message. Records lie one behind the other, each of the class's length.
uint32_t RDM_CreateDynDataDistrTree(CMF_MOTREE **ppstTree, const uint8_t *pucRec, uint16_t usNum,
                                    const RDM_CLASS_INFO *pstInfo, uint32_t uiOperation, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_AddDynDataDistrRecord(CMF_MOTREE *pstTree, CMF_MONODE *pstRecords, const RDM_CLASS_INFO *pstInfo,
                                   const uint8_t *pucRec, uint32_t uiOperation, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_AddDynDataDistrFields(CMF_MOTREE *pstTree, CMF_MONODE *pstFields, const RDM_CLASS_INFO *pstInfo,
                                   const uint8_t *pucRec, CFG_LOCAL_DATA *pstLocal);
uint32_t RDM_CreateDynDataDistributeMsg(const CMF_MOTREE *pstTree, uint32_t uiTreeLen, DMS_MSG **ppstMsg,
                                        CFG_LOCAL_DATA *pstLocal);

} // extern "C"
