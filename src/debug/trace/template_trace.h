// Records of operations with configuration templates. They open when the request arrives and close
// with the response.
#pragma once
#include "debug/registration.h"

#pragma pack(push, 1)
struct CFG_TMPLT_OPER_REC {
    uint32_t uiTransNo;
    uint16_t usSessionId;
    uint16_t usState; // of the session, when the request came
    uint8_t ucMsgType;
    uint8_t ucReserved9;
    uint16_t usOper;
    uint32_t uiReserved12;
    uint32_t CFGRst; // CFG_DBG_NO_RESULT until set
    uint32_t MsgRst;
    uint32_t uiInfo;
    QEB_SYSTIME StartTime;
    QEB_SYSTIME ResponseTime;
};
#pragma pack(pop)
static_assert(sizeof(CFG_TMPLT_OPER_REC) == 52 && offsetof(CFG_TMPLT_OPER_REC, CFGRst) == 16);

extern "C" {

bool CFG_IsCfgTmpltOperation(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal);

CFG_DBG_DATA_FN CFG_DBG_InsertCfgTmpltOperateRec; // the request
CFG_DBG_DATA_FN CFG_DBG_UpdateCfgTmpltOperateRec; // the message, CFG_OPER_UPDATE_*, and the value
CFG_DBG_FORMAT_FN CFG_DBG_FormatAllCfgTmpltOperateRec;
CFG_DBG_FREE_FN CFG_DBG_FreeOneCfgTmpltOperateRec;
CFG_DBG_DATA_FN CFG_DBG_DeleteOneCfgTmpltOperateRec;
CFG_DBG_COMPARE_FN CFG_DBG_CompareCfgTmpltOperateRec;

} // extern "C"
