// The kinds of trace records that the component keeps with the platform's debug library, and
// the forms of the functions behind them. A function of such a form is declared by its name:
// CFG_DBG_DATA_FN CFG_DBG_InsertSaveInfoRec;
//
// Displays print a banner at phase 0, their lines at phase 1 and the closing banner at phase 2.
#pragma once
#include "cfg.h"
#include "platform/log/trace_record.h"

// Types of records. Those of other folders are named in their headers.
enum CFG_DBG_TYPE : uint32_t {
    CFG_DBG_TYPE_EDIT_ERROR = 7,
    CFG_DBG_TYPE_INNER_CONFIG = 11,
    CFG_DBG_TYPE_SUBSCRIPTION = 18, // by the platform alone
    CFG_DBG_TYPE_USER_OPERATION = 20,
    CFG_DBG_TYPE_LOCAL_DATA = 21,
    CFG_DBG_TYPE_CANDIDATE_OPERATION = 25, // by the platform alone
    CFG_DBG_TYPE_DEPOSITORY = 27,
    CFG_DBG_TYPE_BAK_TRANS = 32,
    CFG_DBG_TYPE_SESSION_OPERATION = 45,
    CFG_DBG_TYPE_DB_OPERATION = 49,
    CFG_DBG_TYPE_APP_TRANS = 50,
    CFG_DBG_TYPE_SUB_TRANS = 51,
    CFG_DBG_TYPE_INNER_CONFIG_STAT = 52,
    CFG_DBG_TYPE_COMP_FSM = 56,
    CFG_DBG_TYPE_APPDB_CHECK = 65,
    CFG_DBG_TYPE_CKP_MNG = 66,
    CFG_DBG_TYPE_AUTO_SAVE = 67,
    CFG_DBG_TYPE_APPDB_REQ = 75,
    CFG_DBG_TYPE_BAK_MSG_LOST = 76,
    CFG_DBG_TYPE_CFG_FILE_REQ = 109,
    CFG_DBG_TYPE_VS_RESET = 114,
    CFG_DBG_TYPE_INNER_CONFIG_ILLEGAL = 127,
    CFG_DBG_TYPE_SLAVE_DIFF = 140,
    CFG_DBG_TYPE_MSVERIFY = 141,
    CFG_DBG_TYPE_TEMPLATE_OPERATION = 142,
    CFG_DBG_TYPE_PERFORMANCE = 147,
    CFG_DBG_TYPE_STARTUP_MODE = 149,
    CFG_DBG_TYPE_SAVE = 152,
    CFG_DBG_TYPE_STARTUP_INFO = 155,
    CFG_DBG_TYPE_MAX = 158,
};
inline constexpr uint32_t CFG_DBG_NO_RESULT = 0xAAAAAAAA; // a result that is still to come

inline constexpr uint32_t CFG_DBG_PHASE_BODY = 1;

extern "C" {

// What the library calls; see CMF_InsertDebugInfo and CMF_UpdateDebugInfo for the arguments.
typedef uint32_t CFG_DBG_DATA_FN(uint32_t uiType, void *pvData, uintptr_t uPara1, uintptr_t uPara2);
typedef uint32_t CFG_DBG_FORMAT_FN(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *pvReserved,
                                   const uint32_t *puiWords);
typedef uint32_t CFG_DBG_FREE_FN(uint32_t uiType, void *pvRec);
typedef uint32_t CFG_DBG_COMPARE_FN(const void *pvRecA, const void *pvRecB);

extern const CFG_DEBUG_TYPE_REG_ROW g_astCfgDebugTypeRegTbl[28];
extern const CFG_DEBUG_TYPE_REG_ROW g_astCfgDebugTypeRegTbl_1[20];

// All types, or none after a failure.
uint32_t CFG_DBG_RegisteDebugInfo(CFG_LOCAL_DATA *pstLocal);
void CFG_DBG_UnRegisteDebugInfo(CFG_LOCAL_DATA *pstLocal);

// Names that debug commands take in place of numbers.
uint32_t CFG_SymbolRegist(uint32_t uiCid);
void CFG_SymbolUnRegist(void);

} // extern "C"
