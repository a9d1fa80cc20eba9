// What applications are shown of the file operations of a management station.
// No password is ever returned.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_CLASS_QVCM_GLOBAL = 0x0815609C;
inline constexpr uint32_t CFG_CLASS_QVCM_OPT = 0x0815609D;    // CFG_QVCM_OPT_ENTRY
inline constexpr uint32_t CFG_CLASS_QVCM_RESULT = 0x08152120; // CFG_QVCM_RSLT_REC
inline constexpr uint32_t CFG_CLASS_BAKRCOV_STATE = 0x0815212A;

struct CFG_QVCM_GLOBAL_DISP_REC {
    uint32_t uiOption1;
    uint32_t uiAgeTime; // minutes
    uint32_t uiMaxResult;
};
static_assert(sizeof(CFG_QVCM_GLOBAL_DISP_REC) == 12);

#pragma pack(push, 1)
struct CFG_BAKRCOV_DISP_REC {
    uint32_t uiIndex;
    uint32_t uiState; // CFG_BAKRCOVOPER_GetOperateState
    uint32_t uiPercent;
    uint32_t uiType;
    CFG_REC_TIME stTime; // GMT
    uint32_t uiElapsed;  // seconds
    char szFileName[256];
    uint32_t uiWait; // 4 while a file is being transferred, else 0
};
#pragma pack(pop)
static_assert(sizeof(CFG_BAKRCOV_DISP_REC) == 287 && offsetof(CFG_BAKRCOV_DISP_REC, szFileName) == 27);

struct CFG_QVCM_RSLT_NODE;

extern "C" {

CFG_MSG_FN CFG_QueryQvCmOptGlobal;
CFG_MSG_FN CFG_QueryQvCmCfgOptTbl;
CFG_MSG_FN CFG_QueryQvCmTransFile;
CFG_MSG_FN CFG_QueryQvCmCfgOptRslt;
CFG_MSG_FN CFG_QueryCfgBakRcovState;

// By number, by file name (256 bytes) or everything.
uint32_t CFG_GetBakRcovQueryCond(const DMS_MSG *pstReq, uint32_t *puiByIndex, uint32_t *puiByName, uint32_t *puiIndex,
                                 char *szName, CFG_LOCAL_DATA *pstLocal);
// *puiNum: the room in, the rows written out.
uint32_t CFG_SetBakRcovStateRecord(const DLL_LIST *pstResultList, uint32_t uiByIndex, uint32_t uiByName,
                                   uint32_t uiIndex, const char *szName, uint32_t *puiNum,
                                   CFG_BAKRCOV_DISP_REC *pstRec);
void CFG_SetBakRcovStateRec(const CFG_QVCM_RSLT_NODE *pstResult, CFG_BAKRCOV_DISP_REC *pstRec);

} // extern "C"
