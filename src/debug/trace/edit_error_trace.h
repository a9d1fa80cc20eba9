// A record of every edit of configuration that failed, with the first fields of its object.
#pragma once
#include "debug/registration.h"

struct CFG_EDIT_ERROR_REC {
    QEB_SYSTIME EditRunTime;
    uint32_t TransNo;
    uint16_t SsnID;
    uint16_t EditMode;
    uint16_t OrgOptype; // of the block that was edited
    uint16_t CurOptype; // of the object at hand; 0 none
    uint32_t OrgClassId;
    uint32_t CurClassId;
    uint32_t RetCode;
    uint8_t OrgData[32]; // {u16 field; u16 length; value}
    uint8_t CurData[32];
};

extern "C" {

// pvData: the request; the parameters are the result and the edit's context, or 0.
CFG_DBG_DATA_FN CFG_DBG_InsertOneEditConfigErrRec;
CFG_DBG_FORMAT_FN CFG_DBG_FormatAllEditConfigErrRec;

// As many fields of the object as fit, secrets left out. Where the last one ended, or null.
const uint8_t *CFG_DBG_GetObjDataFromBlock(const CFG_CFGI_BLOCK *pstBlock, uint8_t *pucData, uint32_t uiSize);

} // extern "C"
