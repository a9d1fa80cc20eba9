#pragma once
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include "platform/forward.h"
#include "platform/system/system.h"

extern "C" {

struct CMF_ATOM { uint16_t usOpCode, usLen; uint32_t uiClassId; uint16_t usSeq; uint8_t ucFieldNum, ucRes; }; /* 12 bytes */
struct CMF_FLD_DESC { uint8_t ucFieldId, ucCompare; uint16_t usFieldLen; };
struct CFG_CFGI_BLOCK { uint16_t usType, usLen; };              /* the value follows */
struct CFGI_INFOCODE_ITEM { uint32_t uiInfoCode; uint16_t usParaLen; uint8_t ucKind, ucParaNum; uint32_t uiRes; }; /* 12 bytes, parameters follow */
struct CFG_INFOCODE_PARAS {
    uint32_t uiInfoCode, uiMode, uiParaNum, auiType[8], auiLen[8]; const void *apvValue[8];
};
struct CMF_INFOCODE_MANAGER {
    void *pvFirst, *pvLast;                                               /* items */
    CFG_LOCAL_DATA *pstLocal;
    uint32_t uiItemNum;
    uint32_t uiMsgLen;
};
static_assert(offsetof(CMF_INFOCODE_MANAGER, uiItemNum) == 24);
struct CMF_MO_MSG_INFO { const void *pvData; uint32_t uiLen; uint8_t bLastFrag, ucBlockSeq; };
struct CMF_MOTREE; struct CMF_MONODE;


// Creating application messages
uint32_t CMF_CreateInitMsg(uint8_t ucMsgType, uint32_t uiOwnId, DMS_MSG **ppstMsg);
uint32_t CMF_CreateOneMsgEx(const DMS_MSG *pstReq, uint32_t uiOwnId, uint8_t ucTransType, DMS_MSG **ppstRsp);
uint32_t CMF_CreateMsg(const DMS_MSG *pstReq, uint8_t ucTransType, DMS_MSG **ppstRsp);

// Fields of the head
uint8_t CMF_GetMsgType(const DMS_MSG *pstMsg);
uint16_t CMF_GetSessionID(const DMS_MSG *pstMsg);
uint32_t CMF_SetSessionID(DMS_MSG *pstMsg, uint16_t usSessionId);
uint8_t CMF_GetTransType(const DMS_MSG *pstMsg);
uint32_t CMF_SetTransType(DMS_MSG *pstMsg, uint8_t ucTransType);
uint32_t CMF_SetInitReq(DMS_MSG *pstMsg);
uint32_t CMF_SetMidRsp(DMS_MSG *pstMsg);
bool CMF_IsMidRsp(const DMS_MSG *pstMsg);
bool CMF_IsCancelReq(const DMS_MSG *pstMsg);
uint16_t CMF_GetBlockNum(const DMS_MSG *pstMsg);
uint32_t CMF_GetLRID(const DMS_MSG *pstMsg);
uint32_t CMF_SetLRID(DMS_MSG *pstMsg, uint32_t uiLsId);
uint32_t CMF_GetVRID(const DMS_MSG *pstMsg);
uint32_t CMF_SetVRID(DMS_MSG *pstMsg, uint32_t uiVsId);
uint32_t CMF_GetMsgResult(const DMS_MSG *pstMsg);
uint32_t CMF_GetRetCode(const DMS_MSG *pstMsg);
uint32_t CMF_SetRetCode(DMS_MSG *pstRsp, uint16_t usIndex, uint32_t uiRetCode);

// Blocks and atoms
uint32_t CMF_GetNextAtom(const DMS_MSG *pstMsg, CMF_ATOM **ppstAtom);
uint32_t CMF_GetNextBlock(const DMS_MSG *pstMsg, CMF_ATOM **ppstBlock);
uint32_t CMF_GetAtomOpCode(const CMF_ATOM *pstAtom, uint16_t *pusOpCode);
uint32_t CMF_GetAtomSeq(const CMF_ATOM *pstAtom, uint16_t *pusSeq);
uint32_t CMF_GetRecData(const CMF_ATOM *pstAtom, void **ppvRec, uint32_t *puiLen);
uint32_t CMF_GetModifyLen(uint32_t uiFieldNum);
bool PLT_IsFieldModified(const CMF_ATOM *pstAtom, uint8_t ucField);
uint32_t CMF_AddAtom(DMS_MSG *pstMsg, uint16_t usOpCode, uint32_t uiClassId, uint32_t uiLen, const void *pvRec, uint32_t uiFieldNum);
uint32_t CMF_AddBlock(DMS_MSG *pstMsg, uint16_t usType, uint16_t usLen, const void *pvData);
uint32_t CMF_AddInsulateMsgBlock(DMS_MSG *pstMsg, uint32_t uiRecvCid, uint32_t uiValue);
uint32_t CMF_GetInnerCfgParallelFactor(const DMS_MSG *pstReq);

// Conditions and options of queries
uint32_t CMF_GetTblFldCond(const void *pvArea, uint32_t uiIndex, CMF_FLD_DESC *pstField, const uint8_t **ppucValue);
uint32_t CMF_GetCondNum(const CMF_ATOM *pstAtom, uint8_t *pucNum);
uint32_t CMF_GetCondNumEx(const CMF_ATOM *pstAtom);
uint32_t CMF_GetCondType(const CMF_ATOM *pstAtom, uint32_t uiIndex, uint16_t *pusType);
uint32_t CMF_AddOptionData(DMS_MSG *pstMsg, const void *pvData, uint16_t usLen);
uint16_t CMF_GetOptionSize(const DMS_MSG *pstMsg);
uint32_t CMF_GetOptionData(const DMS_MSG *pstMsg, void **ppvData);

// Contents of answers
uint32_t CMF_AddOpInfoArea(DMS_MSG *pstRsp, uint16_t usOpCode, uint32_t uiRetCode, uint16_t usAtomSeq);
uint32_t CMF_AddInfoItem(DMS_MSG *pstRsp, uint32_t uiInfoCode);
uint32_t CMF_AddInfoItemEx(DMS_MSG *pstRsp, uint32_t uiInfoCode, uint8_t ucKind);
uint32_t CMF_AddInfoFieldEx(DMS_MSG *pstRsp, uint16_t usType, uint16_t usLen, const void *pvValue);
uint32_t CMF_AddQueryRec(DMS_MSG *pstRsp, uint32_t uiStatus);
uint32_t CMF_AddRec(DMS_MSG *pstRsp, const void *pvRec, uint32_t uiLen, uint32_t uiClassId);

// Reading information codes from an answer
uint32_t CMF_GetInfoCodeNum(const DMS_MSG *pstRsp);
const CFGI_INFOCODE_ITEM *CMF_GetInfoCodeHandle(const DMS_MSG *pstRsp, uint32_t uiIndex);
uint32_t CMF_GetInfoCodeID(const CFGI_INFOCODE_ITEM *pstItem);
uint8_t CMF_GetInfoCodeFieldNum(const CFGI_INFOCODE_ITEM *pstItem);
uint32_t CMF_GetInfoCodeField(const CFGI_INFOCODE_ITEM *pstItem, uint32_t uiIndex, uint16_t *pusType, uint16_t *pusLen, const void **ppvValue);
bool CMF_IsBusyInfoCode(uint32_t uiInfoCode);

// Collecting information codes
uint32_t CMF_LOCATION_Construct(CFG_LOCAL_DATA *pstLocal);
void CMF_LOCATION_Destruct(CFG_LOCAL_DATA *pstLocal);
CMF_INFOCODE_MANAGER *CMF_LOCATION_GetInfoCodeManager(CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_InfoCodeParas_BuildInfoCode(const CFG_INFOCODE_PARAS *pstParas, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_InfoCodeParas_GetItemLength(const CFG_INFOCODE_PARAS *pstParas);
uint32_t CMF_InfoCodeParas_WriteItem(const CFG_INFOCODE_PARAS *pstParas, void *pvDst, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_InfoCodeManager_PushItem(CMF_INFOCODE_MANAGER *pstMng, CFGI_INFOCODE_ITEM *pstItem, CFG_LOCAL_DATA *pstLocal);
bool CMF_InfoCodeManager_IsEmpty(const CMF_INFOCODE_MANAGER *pstMng);
uint32_t CMF_InfoCodeManager_GetMsgLength(const CMF_INFOCODE_MANAGER *pstMng);
uint32_t CMF_InfoCodeManager_WriteMsg(const CMF_INFOCODE_MANAGER *pstMng, void *pvDst, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal);
CMF_MOTREE *CMF_InfoCodeManager_BuildMoTree(const CMF_INFOCODE_MANAGER *pstMng, void *pvMem, CFG_LOCAL_DATA *pstLocal);
void CMF_InfoCodeManager_Destruct(CMF_INFOCODE_MANAGER *pstMng);
bool CMF_IsExistInfoItemOfMimProc(uint32_t uiRetCode, CFG_LOCAL_DATA *pstLocal);

// Busy events (table in 3.9)
uint32_t CMF_GetInfoCodeByBusyEvent(uint32_t uiEvent, uint32_t *puiInfoCode);
const char *CMF_GetSysBusyDescByEvent(uint32_t uiEvent);
uint32_t CMF_GetSysLockRetByLockEvent(uint32_t uiLockEvent);

// Object trees
uint32_t CMF_MOMsgInfo_ParseCfgBlock(const DMS_MSG *pstMsg, CMF_MO_MSG_INFO *pstInfo);
CMF_MOTREE *CMF_MOTree_Read(void *pvMem, const void *pvData, uint32_t uiLen);
void CMF_MOTree_Delete(CMF_MOTREE *pstTree);
CMF_MONODE *CMF_MOTree_GetFirstClass(CMF_MOTREE *pstTree, const CMF_MONODE *pstAfter, uint16_t usContainer);
uint32_t CMF_MOTree_GetClassId(const CMF_MONODE *pstRecord);
uint32_t CMF_MOTree_GetWriteLen(const CMF_MOTREE *pstTree);
void *CMF_MOTree_CreateWriteIterEx(const CMF_MOTREE *pstTree);
uint32_t CMF_MOTree_WriteEx(const CMF_MOTREE *pstTree, void *pvIter, void *pvDst, uint32_t uiLen);
void CMF_MOTree_DestroyWriteIterEx(void *pvIter);
CMF_MOTREE *PLT_MOTreeCreate(void *pvMem);
CMF_MONODE *PLT_MOTreeAddContainer(CMF_MOTREE *pstTree, CMF_MONODE *pstParent, uint16_t usId);
uint32_t PLT_MOTreeAddInt(CMF_MOTREE *pstTree, CMF_MONODE *pstParent, uint16_t usId, uint32_t uiValue);
uint32_t PLT_MOTreeAddBytes(CMF_MOTREE *pstTree, CMF_MONODE *pstParent, uint16_t usId, const void *pvData, uint32_t uiLen);
CMF_MONODE *PLT_MOTreeNext(const CMF_MOTREE *pstTree, const CMF_MONODE *pstParent, const CMF_MONODE *pstPrev);
CMF_MONODE *PLT_MOTreeFind(const CMF_MOTREE *pstTree, const CMF_MONODE *pstParent, uint16_t usId);
uint32_t PLT_MOTreeNodeGet(const CMF_MONODE *pstNode, uint16_t *pusId, uint8_t *pucKind, uint32_t *puiValueOrLen, const void **ppvData);
uint32_t RDMI_ObjTree_SetOpCode(CMF_MOTREE *pstTree, uint32_t uiOpCode);

// Byte order
bool CMF_IsCfgiNeedTranslate(uint8_t ucIntf, uint8_t ucSubIntf, uint8_t ucMsgType);
uint32_t CMF_CFGI_ConvertMsgHTON(DMS_MSG *pstMsg);
uint32_t CMF_CFGI_ConvertMsgNTOH(DMS_MSG *pstMsg);
uint32_t CMF_MsgByteOrderRedemption(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_ReverseReceivedAppMsg(DMS_MSG *pstMsg, uint32_t uiSendCid, uint32_t uiRecvCid, uint8_t ucIntf, uint8_t ucSubIntf, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_ReverseAppMsgBeforeSendIfNecessay(DMS_MSG *pstMsg, uint32_t uiSendCid, uint32_t uiRecvCid, uint8_t ucIntf, uint8_t ucSubIntf, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_ReverseReceivedImiMsg(DMS_MSG *pstMsg, uint32_t uiSendCid, uint32_t uiRecvCid, uint8_t ucIntf, uint8_t ucSubIntf, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_GetByteOrderByLocid(uint32_t uiLocId, uint32_t *puiByteOrder);

// Checks and names
uint32_t CMF_CheckCfgBlock(uint8_t ucMsgType, const CFG_CFGI_BLOCK *pstBlock, uint32_t uiCid);
const char *CMF_GetMsgTypeName(uint8_t ucMsgType);
const char *CMF_GetMsgOpTypeName(uint16_t usOpType);
uint32_t CMF_GetBaseType(uint32_t uiDataType, uint32_t *puiBaseType);

// Objects of an edit
uint32_t CMF_ConfigObjMsgProcess(void *pvClassRelMap, CFG_SESSION_CB *pstSession, uint32_t uiObjId, const CFG_CFGI_BLOCK *pstBlock, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_IsNeedSptParse(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiPhase, uint32_t *puiNeed, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_IsComplexCmd(const CFG_CFGI_BLOCK *pstBlock, uint8_t *pucComplex, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_GetEnvVrListByObjId(uint16_t usSessionId, uint32_t uiObjId, uint32_t *puiNum, uint32_t **ppuiVsId, CFG_LOCAL_DATA *pstLocal);

// Records read for messages
uint32_t CMF_GetCliPolicyRec(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t *puiNum, void **ppvRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_GetVsContainerByVrId(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiVsId, CMF_VS_CONTAINER **ppstRec);
uint32_t CMF_GetVsMirrorInfoByVrId(uint32_t uiRdbId, uint32_t uiVsId, void **ppvRec);

// Switches
void CMF_SetBuildrunCheck(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlag);
uint32_t PLT_GetBuildrunCheck(uint32_t uiLsId, uint32_t uiVsId);

uint32_t CFG_GetMessageResult(const DMS_MSG *pstMsg);
uint32_t CFG_GetCfgiMsgRst(const DMS_MSG *pstMsg);
uint32_t CFG_GetBlockHeader(const DMS_MSG *pstMsg, uint16_t usIndex, CFG_CFGI_BLOCK **ppstBlock);
uint32_t CFG_GetBlockMsg(const DMS_MSG *pstMsg, uint16_t usIndex, CFG_CFGI_BLOCK **ppstBlock);
uint32_t CFG_GetNextBlock(const DMS_MSG *pstMsg, CFG_CFGI_BLOCK **ppstBlock);
uint16_t CFG_GetBlockNum(const DMS_MSG *pstMsg);
uint32_t CFG_AddBlock(DMS_MSG *pstMsg, uint16_t usType, uint16_t usLen, const void *pvData);
CFGI_INFOCODE_ITEM *CFGI_INFOCODE_ITEM_Copy(const CFGI_INFOCODE_ITEM *pstItem);

// Support functions (ours)
void PLT_DumpMsg(FILE *, const DMS_MSG *);
void PLT_SetWireOrder(int bBigEndian);
void PLT_SetByteOrder(uint32_t uiBoard, uint32_t uiOrder);

} // extern "C"
