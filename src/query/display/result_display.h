// What applications are shown of profile files, test runs, local backups, locations whose data
// differ, and the results of clearing interfaces.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_CLASS_INI_VALUE = 0x08156164;
inline constexpr uint32_t CFG_CLASS_INI_SECTION = 0x08152005;
inline constexpr uint32_t CFG_CLASS_TESTRUN_STATE = 0x08152128;
inline constexpr uint32_t CFG_CLASS_AUTOBAK_FILE = 0x08152403;
inline constexpr uint32_t CFG_CLASS_DIFF_LOCATION = 0x08152130;
inline constexpr uint32_t CFG_CLASS_CLEARIF_RESULT = 0x08152408;
inline constexpr uint32_t CFG_DIFF_LOCATION_PART = 30;   // rows in one answer
inline constexpr uint32_t CFG_TESTRUN_STATE_EXPIRED = 3; // beside CFG_TESTRUN_STATE

#pragma pack(push, 1)
struct CFG_INI_DISP_REC {
    char szPath[255];
    char szSection[128];
    char szKey[128];
    char szValue[263];
};
struct CFG_PROFILE_DISP_REC {
    char szPath[255];
    char szSection[128];
    char szLines[1024];
};
struct CFG_TESTRUN_DISP_REC {
    uint32_t uiState;
    uint32_t uiSecondsLeft;
    char szPersistId[257];
    uint16_t usSessionId;
};
struct CFG_AUTOBAK_FILE_DISP_REC {
    uint32_t uiVrID;
    char szTime[24];
    char szFileName[32];
};
struct CFG_APPDATA_DIFFLOC_DISP_REC {
    uint32_t uiKind; // 2
    uint32_t uiLocId;
    uint8_t aucReserved[1056];
    uint32_t uiPosition; // in the query's list, from 0
    char szNodeName[80];
};
struct CFG_CLEARIF_RSLT_DISP_REC {
    char szIfName[65];
    char szText[129];
};
#pragma pack(pop)
static_assert(sizeof(CFG_INI_DISP_REC) == 774 && sizeof(CFG_PROFILE_DISP_REC) == 1407);
static_assert(sizeof(CFG_TESTRUN_DISP_REC) == 267 && sizeof(CFG_AUTOBAK_FILE_DISP_REC) == 60);
static_assert(sizeof(CFG_APPDATA_DIFFLOC_DISP_REC) == 1148 &&
              offsetof(CFG_APPDATA_DIFFLOC_DISP_REC, uiPosition) == 1064);
static_assert(sizeof(CFG_CLEARIF_RSLT_DISP_REC) == 194);

// A running query of locations: the user data of its message context.
struct CFG_APPDATA_DIFFLOC_QRY_CTX {
    VEC_VECTOR *pstLocVec; // of location identifiers
    uint32_t uiNext;
};

extern "C" {

CFG_MSG_FN CFG_QueryIniFile;
CFG_MSG_FN CFG_DispConfigFileInfo;
CFG_MSG_FN CFG_QueryTestrunState;
CFG_MSG_FN CFG_QueryAutobakFileInfo;
CFG_MSG_FN CFG_QueryAppDataDiffLocListProc;
CFG_MSG_FN CFG_QueryClearIfCfgRslt;

// The next part; *puiEnd 1: it was the last.
uint32_t CFG_ConstructAppDataDiffLocListQryRspMsg(DMS_MSG *pstReq, uint32_t uiNext, CFG_APPDATA_DIFFLOC_QRY_CTX *pstCtx,
                                                  uint32_t *puiEnd, DMS_MSG **ppstRsp, CFG_LOCAL_DATA *pstLocal);

void CFG_FreeQryAppdataDiffLocList(void *pvContext, CFG_LOCAL_DATA *pstLocal); // with its vector

uint32_t CFG_CreateClearIfCfgRsltAllRsp(uint32_t uiVrID, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);
uint32_t CFG_CreateClearIfCfgRsltOneRsp(uint32_t uiVrID, DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp);

} // extern "C"
