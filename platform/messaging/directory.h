// Which components exist, and under which identifiers.
//
// An identifier is 0x80000000 | type << 16 | board << 8 | instance. A partner that runs once
// has board 0 and one identifier for everything. The configuration component runs on both
// boards; its shared process identifier 0x00CB0001 reaches the one on the active board.
//
// All answers come from the deployment list, whether or not somebody runs yet. It knows the
// usual partners; PLT_Deploy changes it (runtime.h).
#pragma once
#include <cstdint>

#include "platform/forward.h"

enum PLT_COMP_TYPE : uint32_t {
    PLT_TYPE_HA_AGENT = 1,
    PLT_TYPE_UPGRADE = 33,
    PLT_TYPE_NETCONF = 151,
    PLT_TYPE_CLI = 202,
    PLT_TYPE_CFG = 203,
    PLT_TYPE_ECM = 204,
    PLT_TYPE_ADM = 205,
    PLT_TYPE_DBMS = 206,
    PLT_TYPE_APPCFG = 207,
    PLT_TYPE_SNMP = 213,
};
inline constexpr uint32_t PLT_CFG_PID = 0x00CB0001;

constexpr uint32_t PLT_MakeCid(uint32_t uiCompType, uint32_t uiBoard, uint32_t uiInstance)
{
    return 0x80000000u | (uiCompType & 0xFFF) << 16 | (uiBoard & 0xFF) << 8 | (uiInstance & 0xFF);
}
constexpr uint32_t PLT_OtherBoard(uint32_t uiBoard)
{
    return uiBoard == 2 ? 1 : 2;
}
constexpr uint32_t PLT_TypeOf(uint32_t uiCid)
{
    return uiCid >> 16 & 0xFFF;
}

extern "C" {

struct QEB_COMP_INS {
    uint32_t uiCompType, uiPid, uiCid, uiLsId, uiBoard, uiRole; // role 0 active, 1 standby
};

// The process identifier of a type in a logical system; instance 0 means any. A type that
// is not deployed is no failure: the identifier is 0 then.
uint32_t CMF_GetPIDByLR(uint32_t uiCompType, uint32_t uiInstance, uint32_t uiLsId, uint32_t *puiPid);
// The shared identifier of the configuration component: it reaches the active board.
uint32_t CMF_GetCFGPid(uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiPid);
// The instance on a board (0: this one), else the one that runs once; none: PLT_ERR_NOT_FOUND.
uint32_t CMF_GetBasicCidByCType(uint32_t uiCompType, uint32_t uiBoard, uint32_t uiLsId, uint32_t *puiCid);
uint32_t CMF_GetLocationCIDByVR(uint32_t uiCompType, uint32_t uiLsId, uint32_t uiVsId, uint32_t *puiCid);
// All that is known of one instance; none: PLT_ERR_NOT_FOUND.
uint32_t CMF_QueryCompInsByLrAndCid(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiCid, QEB_COMP_INS *pstIns);

// The instance on this board, else the one that runs once; 0 when there is none.
uint32_t CFG_GetComponetIDByLoc(uint32_t uiCompType, uint32_t uiLocType);
uint32_t CFG_GetComponetIDBySvcType(uint32_t uiCompType, uint32_t uiLocType, uint32_t uiSvc);
// The component identifier behind a process identifier. The database is not looked at.
uint32_t CFG_GetLocCidByPid(uint32_t uiPid, uint32_t uiDbId, uint32_t *puiCid);
// All instances of a type; the caller frees the list. None is no failure.
uint32_t CFG_GetParallelByCompType(uint32_t uiCompType, uint32_t **ppuiList, uint32_t *puiNum,
                                   CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetParallelLeaderByCompType(uint32_t uiCompType); // the first of them, or 0

// Hands out instances in turn.
struct PARALLEL_SELECTER {
    uint32_t uiNext, uiExpected, uiCount, auiCid[16];
};
void SimpleParallelSelecter_AddOne(PARALLEL_SELECTER *pstSel, uint32_t uiCid); // once only; a 17th is dropped
uint32_t SimpleParallelSelecter_Select(PARALLEL_SELECTER *pstSel);             // 0 when empty

} // extern "C"

// The deployment list for others that keep a table of components.
// Copies up to uiMax entries; the answer is how many there are.
extern "C" uint32_t PLT_Deployment(QEB_COMP_INS *pstIns, uint32_t uiMax);
