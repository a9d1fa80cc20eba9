// Tools read any database of the component page by page: table data, lists of tables, fields and
// indexes, and memory. One query for each session; its handle lives until the last page, an error,
// or 16 minutes of silence.
#pragma once
#include "frame/time/timer.h"

struct CFG_DBG_MODEL_MEM_INFO;

inline constexpr uint32_t CFG_CLASS_DBG_QUERY_DB = 0x08152104;
inline constexpr uint32_t CFG_DBG_QUERY_TEXT_SIZE = 10240;
inline constexpr uint32_t CFG_DBG_QUERY_IDLE_MS = 960000;

enum CFG_DBG_DB_KIND : uint32_t {
    CFG_DB_MASTER = 0,
    CFG_DB_CANDIDATE = 1,
    CFG_CONFIG_DATA_RUNNING = 2,
    CFG_DB_DEPOSITORY = 3,
    CFG_DB_CONFIG = 4,
    CFG_DB_SPEC = 6,
    CFG_DB_BASE_RDB = 7, // a temporary copy
    CFG_DB_DYN = 8,
    CFG_DB_TDB = 9,
    CFG_DB_APP_MASTER = 10, // a temporary copy
};
enum CFG_DBG_QUERY_TYPE : uint32_t {
    CFG_QUERY_TABLE_DATA = 0,
    CFG_QUERY_TABLE_LIST = 1,
    CFG_QUERY_TABLE_FIELD = 2,
    CFG_QUERY_TABLE_INDEX = 3,
    CFG_QUERY_DB_MEMORY = 4,
};

#pragma pack(push, 1)
// One page.
struct CFG_DBG_QUERY_DB_REC {
    uint8_t aucReserved[32];
    char szText[CFG_DBG_QUERY_TEXT_SIZE];
    uint8_t aucTail[32];
};
#pragma pack(pop)
static_assert(sizeof(CFG_DBG_QUERY_DB_REC) == 10304);

struct CFG_DBG_QUERY_DB_INFO {
    DLL_NODE stNode;
    CMF_DB_REF stRef; // the database, once it is found
    uint32_t uiDbKind;
    uint32_t uiQueryType;
    uint32_t uiSkip; // rows
    uint16_t usTblId;
    uint16_t usSessionId;
    uint32_t uiTdbIndex;
    uint32_t uiRestart; // the next page of a difference database begins anew
    uint32_t uiTransNo; // of the first request; requests for more carry it
    uint32_t uiNameLineDue;

    char *pcNames; // owned; 16 bytes each
    char **ppcNames;
    uint32_t uiNamePos;
    uint32_t uiNameNum;

    uint32_t uiSent; // rows
    uint32_t uiAvailable;
    uint32_t uiRecLen;
    uint32_t uiSelect;       // 0xFFFFFFFF none
    CMF_DB_FIELD *pstFields; // owned
    uint32_t uiFieldNum;
    uint32_t uiIndexNum;
    uint32_t uiIndexPos;
    CMF_DB_INDEX *pstIndices; // owned
    uint32_t uiListFieldNum;
    uint32_t uiListFieldPos;
    CMF_DB_FIELD *pstListFields; // owned

    CFG_TIMER stTimer; // its owner is the session

    uint32_t uiOneField; // 1: show szField alone
    char szField[16];
    uint32_t uiMaxRow; // 0: no limit
    uint32_t uiLocId;
    const CMF_ATOM *pstConds; // of the request at hand
    uint32_t uiClassId;
    uint32_t uiByModel;
    CFG_DBG_MODEL_MEM_INFO *pstModelMem; // owned
};

extern "C" {

// A part of a query: writes the next page into the answer. *puiDone 0: there is more.
typedef uint32_t CFG_DBG_QUERY_DB_FN(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDone, CFG_LOCAL_DATA *pstLocal,
                                     DMS_MSG *pstRsp);

// The handle of a session, or null; a new one; the end.
CFG_DBG_QUERY_DB_INFO *CFG_DBG_GetQueryDbHandle(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DBG_InsertQueryDbHandle(uint16_t usSessionId, uint32_t uiTransNo, const CMF_ATOM *pstConds,
                                     CFG_DBG_QUERY_DB_INFO **ppstQuery, CFG_LOCAL_DATA *pstLocal);
void CFG_DBG_ResetQueryDbHandle(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal);
void CFG_DBG_DestoryQueryDbHandle(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal);
void CFG_DestoryDbgQueryDbCb(CFG_LOCAL_DATA *pstLocal);
CFG_TIMEOUT_FN CFG_DbDebugTimeout;

// What is asked for; then one page after another.
uint32_t CFG_DBG_GetQueryDbCondition(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal);
CFG_DBG_QUERY_DB_FN CFG_DBG_DbgQueryDbProc;
CFG_DBG_QUERY_DB_FN CFG_DBG_QuerySpecialDB;
CFG_DBG_QUERY_DB_FN CFG_DBG_QueryMasterDB;
CFG_DBG_QUERY_DB_FN CFG_DBG_QueryCDB;
CFG_DBG_QUERY_DB_FN CFG_DBG_QueryRDB;
CFG_DBG_QUERY_DB_FN CFG_DBG_QueryConfigDB;
CFG_DBG_QUERY_DB_FN CFG_DBG_QuerySpecDB;
CFG_DBG_QUERY_DB_FN CFG_DBG_QueryBaseRDB;
CFG_DBG_QUERY_DB_FN CFG_DBG_QueryDynDB;
CFG_DBG_QUERY_DB_FN CFG_DBG_QueryTDB;
CFG_DBG_QUERY_DB_FN CFG_DBG_QueryAppMasterDB;

// Memory of a database, table by table.
CFG_DBG_QUERY_DB_FN CFG_DBG_QueryDBMemInfo;
CFG_DBG_QUERY_DB_FN CFG_DBG_QueryNormalDBMemInfo;
CFG_DBG_QUERY_DB_FN CFG_DBG_QueryTdbMemInfo;
uint32_t CFG_DBG_FmtDBMemInfoDispHead(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize, uint32_t *puiLen);
uint32_t CFG_DBG_FmtMemInfoOfTbls(CFG_DBG_QUERY_DB_INFO *pstQuery, char *szText, uint32_t uiSize, uint32_t *puiLen,
                                  CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DBG_GetTblNameList(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal);

// Finding database, table, field and class.
uint32_t CFG_GetQueryDbId(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckDbType(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DBG_SetQueryDbId(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DBG_GetClassIdbyClassName(CFG_DBG_QUERY_DB_INFO *pstQuery, const char *szTblName,
                                       CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DBG_IsTheFieldExistence(CFG_DBG_QUERY_DB_INFO *pstQuery, CFG_LOCAL_DATA *pstLocal); // 0: it does
bool CFG_DBG_IsDevelopTable(uint16_t usTblId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetTDBID(uint32_t uiIndex, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal); // 1: none

// Temporary copies.
uint32_t CFG_RestoreTempBaseRDB(uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DropTempBaseRDB(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreAppMasterDB(CFG_DBG_QUERY_DB_INFO *pstQuery, uint32_t *puiDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DropTempAppMasterDB(uint32_t uiDbId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
