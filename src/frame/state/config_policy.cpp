#include "frame/state/config_policy.h"

#include <iterator>

#include "file/configuration_file.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "restore/board_state.h"
#include "session/session.h"

namespace
{

constexpr uint8_t BUILDRUN_WITHOUT_HEADER = 0x10;

constexpr uint8_t TERMINAL_RESPONSE = 3;
struct DbmsStateRec {
    uint32_t uiBoardId;
    uint32_t auiSpare[9];
    uint32_t uiState;
};
static_assert(sizeof(DbmsStateRec) == 44);

bool ReadPolicy(CFG_CONFIG_POLICY_REC *pstPolicy, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_ConfigPolicyGet(pstPolicy, pstLocal);
    if (uiRet)
        Fail(uiRet, "getpolicyerr");
    return uiRet == CFG_OK;
}

uint32_t AddDbmsStates(DMS_MSG *pstRsp, const CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = CMF_AddQueryRec(pstRsp, PLT_QUERY_COMPLETE))
        return Fail(uiRet, "AddQueryRec");
    for (const CFG_DB_STATE_REC &stState : ListOf<CFG_DB_STATE_REC>(pstLocal->stDbStateList)) {
        const DbmsStateRec stRec = {stState.uiBoardId, {}, stState.uiKind};
        uint32_t uiRet = CMF_AddRec(pstRsp, &stRec, sizeof(stRec), CFG_CLASS_DBMS_STATE);
        if (uiRet > 1) // 1: the last one that fits
            return Fail(uiRet, "AddRec");
    }
    return CFG_OK;
}

} // namespace

bool CFG_DefCfgFileIsDat(CFG_LOCAL_DATA *pstLocal)
{
    return strcmp(pstLocal->stPolicy.szDefStartupFile, CFG_FILE_DAT) == 0;
}

bool CFG_SaveDatJustContainDbPolicyIsEnable(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CONFIG_POLICY_REC stPolicy{};
    return ReadPolicy(&stPolicy, pstLocal) && stPolicy.ucDatContent == CFG_DAT_JUST_DATABASE;
}

bool CFG_BuildrunAllWithouAutotHeaderInfo(CFG_LOCAL_DATA *pstLocal)
{
    CFG_CONFIG_POLICY_REC stPolicy{};
    return ReadPolicy(&stPolicy, pstLocal) && (stPolicy.ucFlags99 & BUILDRUN_WITHOUT_HEADER);
}

bool CFG_IsEditConfigLock(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal->stPolicy.uiEditCfgLock)
        return false;
    uint16_t usAgentType = 0;
    if (DEP_SessionGetAgentType(usSessionId, &usAgentType) || usAgentType != CFG_AGENT_NETCONF)
        return true;
    uint32_t uiFreely = 0;
    CFG_GetCfgPolicyByType(&uiFreely, CFG_POLICY_NETCONF_EDITS_FREELY, pstLocal);
    return uiFreely != 1;
}

bool CFG_SessionCanTriggeSave(const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    return !CFG_IsSysResvSession(pstSession) || !(pstLocal->stPolicy.ucProductFeature & CFG_FEATURE_RESERVED_NO_SAVE);
}

uint32_t CFG_GetSavePolicy(CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->uiSavePolicy;
}

void CFG_SetSavePolicy(uint32_t uiPolicy, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->uiSavePolicy = uiPolicy;
}

bool CFG_IsDeleteConfigDataState(CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stDbStateList.uiCount != 0;
}

CFG_DB_STATE_REC *CFG_GetDbStateByBoardHa(uint32_t uiBoardTag, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_DB_STATE_REC &stState : ListOf<CFG_DB_STATE_REC>(pstLocal->stDbStateList))
        if (stState.uiBoardTag == uiBoardTag)
            return &stState;
    return nullptr;
}

uint32_t CFG_QueryDbmsState(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstReq || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "QueryDbmsState");
    CMF_ATOM *pstAtom = nullptr;
    if (uint32_t uiRet = CMF_GetNextAtom(pstReq, &pstAtom))
        return Fail(uiRet, "GetNextAtom");
    DMS_MSG *pstNew = nullptr;
    if (uint32_t uiRet = CMF_CreateOneMsgEx(pstReq, DMS_MsgRecvCidGet(pstReq), TERMINAL_RESPONSE, &pstNew))
        return Fail(uiRet, "CreateOneMsg");
    Msg pstRsp(pstNew);
    if (uint32_t uiRet = AddDbmsStates(pstRsp.get(), pstLocal))
        return uiRet;
    *ppstRsp = pstRsp.release();
    return CFG_OK;
}
