// Information codes: what an answer tells the person behind the agent.
//
// An item is {code, parameters}. In an answer the items stand in result areas; a middle answer of
// the application interface without blocks carries them alone. While the component handles a
// request it collects items in one manager, which the answer then takes over.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/forward.h"
#include "platform/message/unaligned.h"

inline constexpr uint32_t PLT_ERR_TOO_MANY_CODES = 0x0080021B; // an answer could not carry more

extern "C" {

struct CMF_MOTREE;

struct CFGI_INFOCODE_ITEM {
    PLT_U32 uiInfoCode;
    PLT_U16 usParaLen;         // bytes of all parameters
    uint8_t ucKind, ucParaNum; // kind 0 or 6
    PLT_U32 uiRes;             // the parameters follow: {u16 type, u16 length, value}
};
static_assert(sizeof(CFGI_INFOCODE_ITEM) == 12);

// From what an item is built. Values are read when it is built. Types: 25 text with its zero,
// 6 u32, 4 session. The mode is not sent.
struct CFG_INFOCODE_PARAS {
    uint32_t uiInfoCode, uiMode, uiParaNum, auiType[8], auiLen[8];
    const void *apvValue[8];
};

// Holds at most 255 items and 60,000 bytes, so that every answer can take them all.
struct CMF_INFOCODE_MANAGER {
    void *pvFirst, *pvLast;
    CFG_LOCAL_DATA *pstLocal;
    uint32_t uiItemNum;
    uint32_t uiMsgLen;
};
static_assert(offsetof(CMF_INFOCODE_MANAGER, uiItemNum) == 24);

// --- Adding to an application answer ---

// A result area without items, for one atom of the request.
uint32_t CMF_AddOpInfoArea(DMS_MSG *pstRsp, uint16_t usOpCode, uint32_t uiRetCode, uint16_t usAtomSeq);
// The result code of a block, by index from 0; an answer without blocks gets a result area first.
uint32_t CMF_SetRetCode(DMS_MSG *pstRsp, uint16_t usIndex, uint32_t uiRetCode);
// An item at the end of the last result area, and a parameter for the last item. Without an area
// a middle answer takes the item alone; any other answer gets an area with result 0.
uint32_t CMF_AddInfoItem(DMS_MSG *pstRsp, uint32_t uiInfoCode);
uint32_t CMF_AddInfoItemEx(DMS_MSG *pstRsp, uint32_t uiInfoCode, uint8_t ucKind);
uint32_t CMF_AddInfoFieldEx(DMS_MSG *pstRsp, uint16_t usType, uint16_t usLen, const void *pvValue);

// --- Reading them from an answer ---

// All items of all result areas, by index from 0; null when there is none. An item that is
// handed out lies in the message with all its parameters.
uint32_t CMF_GetInfoCodeNum(const DMS_MSG *pstRsp);
const CFGI_INFOCODE_ITEM *CMF_GetInfoCodeHandle(const DMS_MSG *pstRsp, uint32_t uiIndex);
uint32_t CMF_GetInfoCodeID(const CFGI_INFOCODE_ITEM *pstItem);
uint8_t CMF_GetInfoCodeFieldNum(const CFGI_INFOCODE_ITEM *pstItem);
uint32_t CMF_GetInfoCodeField(const CFGI_INFOCODE_ITEM *pstItem, uint32_t uiIndex, uint16_t *pusType, uint16_t *pusLen,
                              const void **ppvValue);
bool CMF_IsBusyInfoCode(uint32_t uiInfoCode);

// --- Collecting them ---

// The manager of the component; its address is kept at the head of the local data.
uint32_t CMF_LOCATION_Construct(CFG_LOCAL_DATA *pstLocal);
void CMF_LOCATION_Destruct(CFG_LOCAL_DATA *pstLocal);
CMF_INFOCODE_MANAGER *CMF_LOCATION_GetInfoCodeManager(CFG_LOCAL_DATA *pstLocal); // null before construction

// Builds an item into the manager. Code 0 adds nothing and is no failure.
uint32_t CMF_InfoCodeParas_BuildInfoCode(const CFG_INFOCODE_PARAS *pstParas, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_InfoCodeParas_GetItemLength(const CFG_INFOCODE_PARAS *pstParas);
uint32_t CMF_InfoCodeParas_WriteItem(const CFG_INFOCODE_PARAS *pstParas, void *pvDst, uint32_t uiLen,
                                     CFG_LOCAL_DATA *pstLocal);

// Appends a finished item, a block of the platform's memory. The manager owns it unless this fails.
uint32_t CMF_InfoCodeManager_PushItem(CMF_INFOCODE_MANAGER *pstMng, CFGI_INFOCODE_ITEM *pstItem,
                                      CFG_LOCAL_DATA *pstLocal);
CFGI_INFOCODE_ITEM *CFGI_INFOCODE_ITEM_Copy(const CFGI_INFOCODE_ITEM *pstItem); // such a block
bool CMF_InfoCodeManager_IsEmpty(const CMF_INFOCODE_MANAGER *pstMng);
uint32_t CMF_InfoCodeManager_GetMsgLength(const CMF_INFOCODE_MANAGER *pstMng); // bytes of all items
uint32_t CMF_InfoCodeManager_WriteMsg(const CMF_INFOCODE_MANAGER *pstMng, void *pvDst, uint32_t uiLen,
                                      CFG_LOCAL_DATA *pstLocal);
CMF_MOTREE *CMF_InfoCodeManager_BuildMoTree(const CMF_INFOCODE_MANAGER *pstMng, void *pvMem, CFG_LOCAL_DATA *pstLocal);
void CMF_InfoCodeManager_Destruct(CMF_INFOCODE_MANAGER *pstMng);                 // empties it; it stays usable
bool CMF_IsExistInfoItemOfMimProc(uint32_t uiRetCode, CFG_LOCAL_DATA *pstLocal); // it holds items

} // extern "C"
