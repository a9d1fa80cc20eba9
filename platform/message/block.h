// Blocks and atoms: what follows the head of a message.
//
// A block is {type, length, value}. An atom is a block that carries a class and a record:
// CMF_ATOM, a bitmap of the fields that the sender means (4 bytes for every 32 fields, all zero
// for "all of them"), and the record, packed.
#pragma once
#include <cstdint>

#include "platform/forward.h"
#include "platform/message/unaligned.h"

extern "C" {

struct CMF_ATOM {
    PLT_U16 usOpCode, usLen; // 0 create, 1 set, 2 delete, 7 nothing, 11 action; length of what follows here
    PLT_U32 uiClassId;
    PLT_U16 usSeq;
    uint8_t ucFieldNum, ucRes;
};
static_assert(sizeof(CMF_ATOM) == 12);
struct CFG_CFGI_BLOCK {
    PLT_U16 usType, usLen; // the value follows
};
static_assert(sizeof(CFG_CFGI_BLOCK) == 4);

// Steps through the blocks of a message: with a null pointer inside to the first one, else to
// the one behind. None left: PLT_ERR_ARGUMENT. One that reaches beyond the data: PLT_ERR_DAMAGED.
// Blocks that are parameters come, too. In messages of the application interface that carry a
// plain structure (types 11, 15 and 16) the first "atom" is that structure.
uint32_t CMF_GetNextAtom(const DMS_MSG *pstMsg, CMF_ATOM **ppstAtom);
uint32_t CMF_GetNextBlock(const DMS_MSG *pstMsg, CMF_ATOM **ppstBlock);

uint32_t CMF_GetAtomOpCode(const CMF_ATOM *pstAtom, uint16_t *pusOpCode);
uint32_t CMF_GetAtomSeq(const CMF_ATOM *pstAtom, uint16_t *pusSeq);
// The record lies in the message, unaligned. Compare its length with the record that you
// expect: the sender chose it. An atom without a record: success and a null address.
uint32_t CMF_GetRecData(const CMF_ATOM *pstAtom, void **ppvRec, uint32_t *puiLen);
uint32_t CMF_GetModifyLen(uint32_t uiFieldNum);                     // bytes of the bitmap
bool PLT_IsFieldModified(const CMF_ATOM *pstAtom, uint8_t ucField); // fields count from 1

// Adds an atom whose record has uiFieldNum fields, all of them marked.
uint32_t CMF_AddAtom(DMS_MSG *pstMsg, uint16_t usOpCode, uint32_t uiClassId, uint32_t uiLen, const void *pvRec,
                     uint32_t uiFieldNum);
uint32_t CMF_AddBlock(DMS_MSG *pstMsg, uint16_t usType, uint16_t usLen, const void *pvData);
uint32_t CMF_AddInsulateMsgBlock(DMS_MSG *pstMsg, uint32_t uiRecvCid, uint32_t uiValue);
// How many inner configurations the sender wants to run side by side; 0xFFFFFFFF: he does not say.
uint32_t CMF_GetInnerCfgParallelFactor(const DMS_MSG *pstReq);

// The same for messages of the configuration interface, where the end is no failure: the
// result is 0 and the block null.
uint32_t CFG_GetBlockHeader(const DMS_MSG *pstMsg, uint16_t usIndex, CFG_CFGI_BLOCK **ppstBlock); // from 0
uint32_t CFG_GetBlockMsg(const DMS_MSG *pstMsg, uint16_t usIndex, CFG_CFGI_BLOCK **ppstBlock);
uint32_t CFG_GetNextBlock(const DMS_MSG *pstMsg, CFG_CFGI_BLOCK **ppstBlock);
uint16_t CFG_GetBlockNum(const DMS_MSG *pstMsg);
uint32_t CFG_AddBlock(DMS_MSG *pstMsg, uint16_t usType, uint16_t usLen, const void *pvData);

// The result code of an answer: the first number of its first block that holds one. The second
// function answers 0 for messages that are no answers.
uint32_t CFG_GetMessageResult(const DMS_MSG *pstMsg);
uint32_t CFG_GetCfgiMsgRst(const DMS_MSG *pstMsg);

// Whether an object in a request to edit, view or act (message types 3, 4, 6) holds what its
// lengths say; else PLT_ERR_DAMAGED. Other blocks are accepted. The block itself lies in the message.
uint32_t CMF_CheckCfgBlock(uint8_t ucMsgType, const CFG_CFGI_BLOCK *pstBlock, uint32_t uiCid);

} // extern "C"
