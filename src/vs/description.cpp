#include "vs/description.h"

#include <algorithm>

#include "backup/tell_standby.h"
#include "checkpoint/change_log.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "session/session.h"
#include "vs/reach.h"

namespace
{

constexpr uint16_t AGENT_RESERVED_SESSION = 65535;
constexpr uint32_t LOG_USER_CHANGES = 0x08151085;

uint32_t ReadDescription(const char *szDbName, Block<CFG_VS_RDB_DESC> &pstDesc, const CFG_LOCAL_DATA *pstLocal)
{
    pstDesc.reset(NewBlock<CFG_VS_RDB_DESC>(pstLocal));
    if (!pstDesc)
        return Fail(CFG_ERR_MALLOC_FAILED, "VsRdbDesc");
    uint32_t uiLen = sizeof(CFG_VS_RDB_DESC);
    if (uint32_t uiRet = CMF_TPC_GetDBDesc(szDbName, &uiLen, reinterpret_cast<uint8_t *>(pstDesc.get())))
        return Fail(uiRet, "GET_DBDES");
    return CFG_OK;
}

// Looks at the description of a domain's running database. The function says whether it found what
// it wanted; if not, that is the result.
template <class Look>
uint32_t Read(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint32_t uiNotFound, Look look)
{
    char szDbName[16];
    Block<CFG_VS_RDB_DESC> pstDesc;
    CFG_MakeNameForRDB(uiLrID, uiVrID, szDbName);
    if (uint32_t uiRet = ReadDescription(szDbName, pstDesc, pstLocal))
        return uiRet;
    return look(*pstDesc) ? CFG_OK : uiNotFound;
}

// The same, and what the function has changed is written back.
template <class Change>
uint32_t Update(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal, uint32_t uiNotFound, Change change)
{
    char szDbName[16];
    Block<CFG_VS_RDB_DESC> pstDesc;
    CFG_MakeNameForRDB(uiLrID, uiVrID, szDbName);
    if (uint32_t uiRet = ReadDescription(szDbName, pstDesc, pstLocal))
        return uiRet;
    if (!change(*pstDesc))
        return uiNotFound ? Fail(uiNotFound, "VRID") : CFG_OK;
    if (uint32_t uiRet = CMF_TPC_SetDBDesc(szDbName, reinterpret_cast<uint8_t *>(pstDesc.get()), sizeof(*pstDesc)))
        return Fail(uiRet, "SET_DBDES");
    return CFG_OK;
}

// Gives the entry a new value; no when there is no entry.
template <class Entry> bool Set(Entry *pstEntry, const Entry &stValue)
{
    if (pstEntry)
        *pstEntry = stValue;
    return pstEntry != nullptr;
}

// The entry of a virtual system, or null.
template <class Entry> Entry *Find(Entry (&astTable)[CFG_VS_NUM], uint32_t uiVsId)
{
    auto *pstFound = std::find_if(astTable, astTable + CFG_VS_NUM, [&](const Entry &e) { return e.uiVsId == uiVsId; });
    return pstFound == astTable + CFG_VS_NUM ? nullptr : pstFound;
}
// The same, and otherwise the first free one.
template <class Entry> Entry *FindOrFree(Entry (&astTable)[CFG_VS_NUM], uint32_t uiVsId)
{
    Entry *pstEntry = Find(astTable, uiVsId);
    return pstEntry ? pstEntry : Find(astTable, CFG_VS_SLOT_FREE);
}

// Notes a user's change in the list that is reported later.
uint32_t NoteUserChange(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiUserConfigId,
                        CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usAgentType = 0;
    if (uint32_t uiRet = CFG_GetAgentTypeBySessionID4NMS(usSessionId, &usAgentType, pstLocal))
        return Fail(uiRet, "GetAgentSetConfig");
    char szEntry[24];
    snprintf(szEntry, sizeof(szEntry), "%u,%u,%u", usAgentType, uiUserConfigId, usSessionId);
    char *szList = pstLocal->pszCfgFlow;
    if (!szList)
        return Fail(UINT32_MAX, "CfgFlowList");
    if (strlen(szList) + strlen(szEntry) >= CFG_FLOW_LIST_SIZE - 2)
        CFG_ReportConfigFlowList(uiLrID, uiVrID, pstLocal);
    if (*szList && strcat_s(szList, CFG_FLOW_LIST_SIZE, ";"))
        return Fail(CFG_ERR_PARA_INVALID, "strcat_s");
    if (strcat_s(szList, CFG_FLOW_LIST_SIZE, szEntry))
        return Fail(CFG_ERR_PARA_INVALID, "strcat_s");
    TellStandby(CFG_BAKEVT_CONFIG_FLOW, pstLocal->pszCfgFlow, pstLocal);
    return CFG_OK;
}

} // namespace

uint32_t CFG_VsModeGet(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *)
{
    const CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(uiLrID, uiVrID);
    return pstVs ? pstVs->uiVsMode : Fail(CFG_VS_MODE_UNKNOWN, "VsModeGet");
}

uint32_t CFG_VsInfoInRDBCreate(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    if (uiVrID != 0)
        CFG_VsUserConfigCreate(uiLrID, uiVrID, pstLocal);
    CFG_VsConfigCRCCodeCreate(uiLrID, uiVrID, pstLocal);
    return CFG_VsCfgExtraInfoCreate(uiLrID, uiVrID, pstLocal);
}

uint32_t CFG_VsInfoInRDBDelete(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VsConfigCRCCodeDelete(uiLrID, uiVrID, pstLocal);
    CFG_VsCfgExtraInfoDelete(uiLrID, uiVrID, pstLocal);
    return CFG_VsUserConfigDelete(uiLrID, uiVrID, pstLocal);
}

// ---- The code of the saved file ------------------------------------------------------------

uint32_t CFG_VsConfigCRCCodeCreate(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return Update(uiLrID, uiVrID, pstLocal, CFG_ERR_OVER_VR_LIMIT, [&](CFG_VS_RDB_DESC &stDesc) {
        CFG_VS_DES_CRC *pstEntry = FindOrFree(stDesc.astCrc, uiVrID);
        return pstEntry && Set(pstEntry, {uiVrID, pstEntry->VerifyCode});
    });
}

uint32_t CFG_VsConfigCRCCodeSet(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiCode, uint32_t uiRelFileCrc,
                                CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Updated Verify Code 0x%x For VS%d", uiCode, uiVrID);
    return Update(uiLrID, uiVrID, pstLocal, CFG_ERR_UPDATE_VSINFO_FAILED, [&](CFG_VS_RDB_DESC &stDesc) {
        if (uiVrID == 0 || CFG_VsModeGet(uiLrID, uiVrID, pstLocal) == CFG_VS_MODE_ATTACHED)
            stDesc.RelFileCrc = uiRelFileCrc;
        return Set(FindOrFree(stDesc.astCrc, uiVrID), {uiVrID, uiCode});
    });
}

uint32_t CFG_VsConfigCRCCodeDelete(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return Update(uiLrID, uiVrID, pstLocal, CFG_OK, [&](CFG_VS_RDB_DESC &stDesc) {
        return Set(Find(stDesc.astCrc, uiVrID), {CFG_VS_SLOT_FREE, UINT32_MAX});
    });
}

// ---- Who changed and saved it --------------------------------------------------------------

uint32_t CFG_VsCfgExtraInfoCreate(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiKey = ServingVs(uiLrID, uiVrID);
    return Update(uiLrID, uiVrID, pstLocal, CFG_ERR_OVER_VR_LIMIT,
                  [&](CFG_VS_RDB_DESC &stDesc) { return Set(FindOrFree(stDesc.astExtra, uiKey), {.uiVsId = uiKey}); });
}

uint32_t CFG_VsCfgExtraInfoDelete(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiKey = ServingVs(uiLrID, uiVrID);
    return Update(uiLrID, uiVrID, pstLocal, CFG_OK, [&](CFG_VS_RDB_DESC &stDesc) {
        return Set(Find(stDesc.astExtra, uiKey), {.uiVsId = CFG_VS_SLOT_FREE});
    });
}

bool CFG_IsCfgExtraInfoExist(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_VsModeGet(uiLrID, uiVrID, pstLocal) == CFG_VS_MODE_ATTACHED ||
           Read(uiLrID, uiVrID, pstLocal, CFG_ERR_RECORD_NOT_EXIST,
                [&](CFG_VS_RDB_DESC &stDesc) { return Find(stDesc.astExtra, uiVrID) != nullptr; }) == CFG_OK;
}

// ---- Baseline time -------------------------------------------------------------------------

uint32_t CFG_ConfigBaselineTimeSet(uint32_t uiLrID, uint32_t uiVrID, const QEB_SYSTIME *pstTime,
                                   CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTime)
        return Fail(CFG_ERR_PARA_NULLPTR, "BaselineTimeSet");
    CFG_DEBUG("Updated config Baseline time For VS%d", uiVrID);
    return Update(uiLrID, uiVrID, pstLocal, CFG_OK,
                  [&](CFG_VS_RDB_DESC &stDesc) { return Set(&stDesc.BaselineTime, *pstTime); });
}

uint32_t CFG_ConfigBaselineTimeGet(uint32_t uiLrID, uint32_t uiVrID, QEB_SYSTIME *pstTime, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTime)
        return Fail(CFG_ERR_PARA_NULLPTR, "BaselineTimeGet");
    CFG_DEBUG("Get config Baseline time For VS%d", uiVrID);
    return Read(uiLrID, uiVrID, pstLocal, CFG_OK,
                [&](CFG_VS_RDB_DESC &stDesc) { return Set(pstTime, stDesc.BaselineTime); });
}

// ---- The identifier of the last user change ------------------------------------------------

uint32_t CFG_VsUserConfigCreate(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Create user config id For VS%d", uiVrID);
    const uint32_t uiKey = ServingVs(uiLrID, uiVrID);
    return Update(uiLrID, uiVrID, pstLocal, CFG_ERR_OVER_VR_LIMIT, [&](CFG_VS_RDB_DESC &stDesc) {
        return Set(FindOrFree(stDesc.astUserConfig, uiKey), {uiKey, 1});
    });
}

uint32_t CFG_VsUserConfigDelete(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Delete user config id For VS%d", uiVrID);
    const uint32_t uiKey = ServingVs(uiLrID, uiVrID);
    return Update(uiLrID, uiVrID, pstLocal, CFG_OK, [&](CFG_VS_RDB_DESC &stDesc) {
        return Set(Find(stDesc.astUserConfig, uiKey), {CFG_VS_SLOT_FREE, 0});
    });
}

uint32_t CFG_VsUserConfigGet(uint32_t uiLrID, uint32_t uiVrID, uint32_t *puiUserConfigId, CFG_LOCAL_DATA *pstLocal)
{
    if (!puiUserConfigId)
        return Fail(CFG_ERR_PARA_NULLPTR, "VsUserConfigGet");
    CFG_DEBUG("Get user config id For VS%d", uiVrID);
    const uint32_t uiKey = ServingVs(uiLrID, uiVrID);
    return Read(uiLrID, uiVrID, pstLocal, CFG_ERR_PARA_INVALID, [&](CFG_VS_RDB_DESC &stDesc) {
        const CFG_VS_DES_USER_CONFIG *pstEntry = Find(stDesc.astUserConfig, uiKey);
        return pstEntry && Set(puiUserConfigId, pstEntry->UserConfigID);
    });
}

uint32_t CFG_VsUserConfigSet(uint16_t usSessionId, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiUserConfigId = DEP_VsUserConfigIDGet(uiLrID, uiVrID);
    CFG_DEBUG("Updated user config id 0x%x For VS%d", uiUserConfigId, uiVrID);
    const uint32_t uiKey = ServingVs(uiLrID, uiVrID);
    uint32_t uiRet = Update(uiLrID, uiVrID, pstLocal, CFG_ERR_UPDATE_VSINFO_FAILED, [&](CFG_VS_RDB_DESC &stDesc) {
        return Set(Find(stDesc.astUserConfig, uiKey), {uiKey, uiUserConfigId});
    });
    if (uiRet || !IsActiveBoard(pstLocal))
        return uiRet;
    return NoteUserChange(usSessionId, uiLrID, uiVrID, uiUserConfigId, pstLocal);
}

uint32_t CFG_VsUserConfigSet2AllVs(uint32_t uiLrID, uint32_t uiUserConfigId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("Updated user config id 0x%x for all vs", uiUserConfigId);
    return Update(uiLrID, 0, pstLocal, CFG_OK, [&](CFG_VS_RDB_DESC &stDesc) {
        for (CFG_VS_DES_USER_CONFIG &stEntry : stDesc.astUserConfig)
            if (stEntry.uiVsId != CFG_VS_SLOT_FREE)
                stEntry.UserConfigID = DEP_VsUserConfigIDGet(uiLrID, stEntry.uiVsId);
        return true;
    });
}

// ---- The list of user changes --------------------------------------------------------------

uint32_t CFG_ReportConfigFlowList(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    char *szList = pstLocal->pszCfgFlow;
    if (!szList || !*szList)
        return 1;
    char szTime[20] = "";
    CFG_GetBaselineTimeForTrap(uiLrID, uiVrID, szTime, nullptr, pstLocal);
    uint32_t uiRet = SSP_EventLog(pstLocal->ThisCid, LOG_USER_CHANGES, "%s%s%_VSID", szList, szTime, uiVrID);
    memset(szList, 0, CFG_FLOW_LIST_SIZE);
    return uiRet;
}

uint32_t CFG_GetAgentTypeBySessionID4NMS(uint16_t usSessionId, uint16_t *pusAgentType, CFG_LOCAL_DATA *)
{
    if (!pusAgentType)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetAgentType4NMS");
    *pusAgentType = CFG_AGENT_UNKNOWN;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return CFG_AGENT_UNKNOWN;
    *pusAgentType = pstSession->usAgentType;
    if (*pusAgentType == CFG_AGENT_UNKNOWN && CFG_IsSysResvSession(pstSession))
        *pusAgentType = AGENT_RESERVED_SESSION;
    return CFG_OK;
}
