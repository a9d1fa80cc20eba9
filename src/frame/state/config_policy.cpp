/*
 * Answers questions about configuration policy for the save and edit code. Some answers come from
 * the policy kept in the local data, others from a record fetched anew on each call through
 * ReadPolicy.
 */
#include "frame/state/config_policy.h"

#include <iterator>

#include "file/configuration_file.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "session/session.h"

namespace
{

constexpr uint8_t BUILDRUN_WITHOUT_HEADER = 0x10;

// A failed read is reported and gives false, so the callers, which test this before the record,
// then answer no.
bool ReadPolicy(CFG_CONFIG_POLICY_REC *pstPolicy, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_ConfigPolicyGet(pstPolicy, pstLocal);
    if (uiRet)
        Fail(uiRet, "getpolicyerr");
    return uiRet == CFG_OK;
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

// With the lock switched on, only a NETCONF session can be exempt, and only if the policy reads
// exactly 1. An unknown agent type counts as locked, and so does a policy value left at 0.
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

// Refuses only when both hold: the session is a reserved system one and the product's feature bit
// is set.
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
