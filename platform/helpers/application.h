// Boards and applications: which there are, whether they are ready, and what they are called.
//
// A location is a board; its number, its slot and its OS node are the same number. The status
// tables "LocStatusTBL" and "AppStatusTBL" are in the depository database, in memory only.
// Applications may be programs of their own that cannot reach them, so whoever hosts an
// application reports its status here.
#pragma once
#include <cstdint>

#include "platform/forward.h"

struct CFG_LOC_STATUS_REC {
    uint32_t uiLocId; // key
    uint32_t uiLsId, uiVsId;
    uint32_t uiStatus; // 0 not ready, 1 ready
};
static_assert(sizeof(CFG_LOC_STATUS_REC) == 16);

struct CFG_APP_STATUS_REC {
    uint32_t hPid, hCid; // hCid is the key
    uint32_t uiCompType; // 205, 207
    uint32_t uiLsId, uiVsId;
    uint32_t uiLocId;
    uint32_t uiCompStatus;    // 0 ready
    uint32_t uiCompRelStatus; // 0 its counterpart on the other board is ready
    uint32_t uiHaRole;        // 0 active, 1 standby
    uint32_t auiSpare[4];
};
static_assert(sizeof(CFG_APP_STATUS_REC) == 52);

#pragma pack(push, 1)
// The number by which a location's applications recognise that their databases are still good.
struct CFG_LOC_VERI_REC {
    uint32_t uiLocId;
    uint64_t ullCode;
};
#pragma pack(pop)
static_assert(sizeof(CFG_LOC_VERI_REC) == 12);

extern "C" {

// ---- Status tables ----------------------------------------------------------------------

// Make the table, with a row for each deployed application and for each board that has one. All
// are ready. A table that exists stays as it is: success.
uint32_t CFG_CreateLocStatusTbl(uint32_t uiDepDbId, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateAppStatusTbl(uint32_t uiDepDbId, CFG_LOCAL_DATA *pstLocal);

// For hosts of applications, and tests: insert the row, or replace the one with its key. Nothing
// happens before the component has made the table.
void PLT_SetLocStatus(const CFG_LOC_STATUS_REC *pstRec);
void PLT_SetAppStatus(const CFG_APP_STATUS_REC *pstRec);

uint32_t CFG_GetLocStatusRecByLocId(uint32_t uiDepDbId, uint32_t uiLocId, CFG_LOC_STATUS_REC *pstRec,
                                    CFG_LOCAL_DATA *pstLocal);
// An unknown location is entered as ready, in the board's logical system.
uint32_t CFG_GetAndInsertLocStatusRecByLocId(uint32_t uiDepDbId, uint32_t uiLocId, CFG_LOC_STATUS_REC *pstRec,
                                             CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAppStatusRecByCid(uint32_t uiDepDbId, uint32_t uiCid, CFG_APP_STATUS_REC *pstRec,
                                  CFG_LOCAL_DATA *pstLocal);
// All applications of a type, or those of them in a status or a role, by their identifiers. None
// is success, null and 0: a board may do without applications.
uint32_t CFG_GetAppStatusRecByCType(uint32_t uiDepDbId, uint32_t uiCompType, uint32_t *puiNum,
                                    CFG_APP_STATUS_REC **ppstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAppStatusRecByCTypeState(uint32_t uiDepDbId, uint32_t uiCompType, uint32_t uiCompStatus,
                                         uint32_t *puiNum, CFG_APP_STATUS_REC **ppstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetAppStatusRecByCTypeHaRole(uint32_t uiDepDbId, uint32_t uiCompType, uint32_t uiHaRole, uint32_t *puiNum,
                                          CFG_APP_STATUS_REC **ppstRec, CFG_LOCAL_DATA *pstLocal);

// ---- Boards -----------------------------------------------------------------------------

// The OS node that the running database gives to the location, else the location's own number.
// No location (0xFFFFFFFF): PLT_ERR_NOT_FOUND.
uint32_t CFG_GetOsNodeByLoc(uint32_t uiCdbId, uint32_t uiRdbId, uint32_t uiLocId, uint32_t *puiOsNode,
                            CFG_LOCAL_DATA *pstLocal);
// What messages to users call this board; at most 63 characters.
uint32_t CFG_GetCurrentSlotName(char *szName, uint32_t uiSize, CFG_LOCAL_DATA *pstLocal);
uint32_t CFGI_GetLocCfgVeriCodeRec(uint32_t uiRdbId, uint32_t uiLocId, CFG_LOC_VERI_REC *pstRec);
// The stored code is new when the configuration was replaced as a whole. To it comes what this
// function of the ADM makes of the location's objects, so every commit that concerns them changes
// the code, on both boards alike and over a restart. Null: nothing is added.
void PLT_SetCodeOfObjects(uint64_t (*pfnCode)(uint32_t uiRdbId, uint32_t uiLocId));

// Both forget which boards are said to have another byte order.
uint32_t CFG_CreateAppByteOrderTbl(CFG_LOCAL_DATA *pstLocal);
void CFG_DropAppByteOrderTbl(CFG_LOCAL_DATA *pstLocal);

// ---- Components -------------------------------------------------------------------------

// The kind of agent that such a component is: 6 the system itself, 10 unknown. In spite of its
// name it gives no name. Real agents are known to the caller.
uint32_t CFG_GetCompNameByTypeExt(uint32_t uiCompType, CFG_LOCAL_DATA *pstLocal);
// Orders two identifiers, for sorting and trees: negative, 0 or positive.
int32_t CFG_CompareUint32(const void *pvA, const void *pvB);

} // extern "C"
