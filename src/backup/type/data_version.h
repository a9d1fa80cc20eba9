// Backup data of masters with older software are brought to today's layout, step by step.
#pragma once
#include "cfg.h"

enum CFG_BAK_VER : uint32_t {
    CFG_BAK_VER_B250 = 250,
    CFG_BAK_VER_B260 = 260,
    CFG_BAK_VER_B280 = 280, // today's
    CFG_BAK_VER_NONE = 0xFFFFFFFF,
};

extern "C" {

// Makes a new block, which the caller frees. *puiLen: the length that comes in and goes out.
typedef uint32_t CFG_HA_DATA_TRANS_FN(void *pvIn, void **ppvOut, uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal);

#pragma pack(push, 4)
struct CFG_HA_DATA_TRANS_ROW {
    uint32_t usBakType;
    uint32_t uiFrom;
    uint32_t uiTo;
    CFG_HA_DATA_TRANS_FN *pfnTrans; // null ends the table
};
#pragma pack(pop)
extern const CFG_HA_DATA_TRANS_ROW g_astCfgHaIssuDataTransTbl[14];

CFG_HA_DATA_TRANS_FN *CFG_HaDataTransFunGet(uint32_t uiType, uint32_t uiFrom, uint32_t uiTo, CFG_LOCAL_DATA *pstLocal);
CFG_HA_DATA_TRANS_FN *CFG_HaDataTransFunGetNext(uint32_t uiType, uint32_t uiFrom, uint32_t *puiNext,
                                                CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_HaDataTrans(uint32_t uiType, uint32_t uiFrom, uint32_t uiTo, void *pvIn, void **ppvOut, uint32_t *puiLen,
                         CFG_LOCAL_DATA *pstLocal);

} // extern "C"
