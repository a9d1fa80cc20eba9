// Who a process is: the component table of the running database tells its type, and the type
// tells what kind of agent it is.
#include "frame/failure.h"
#include "frame/select.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "platform/model/system_class.h"
#include "session/session.h"
#include <algorithm>

namespace
{

enum Field : uint8_t { CID = 1, TYPE = 2, PID = 4, LOGICAL_SYSTEM = 10 };

struct ToolAgent {
    uint32_t uiCompType;
    uint32_t uiAgentType;
};
constexpr ToolAgent TOOL_AGENTS[] = {
    {151, CFG_AGENT_NETCONF}, {180, CFG_AGENT_NETCONF},  {281, CFG_AGENT_NETCONF}, {320, CFG_AGENT_NETCONF},
    {780, CFG_AGENT_NETCONF}, {2753, CFG_AGENT_NETCONF}, {184, CFG_AGENT_CLI},     {202, CFG_AGENT_CLI},
    {2108, CFG_AGENT_CLI},    {213, CFG_AGENT_SNMP},     {2085, CFG_AGENT_SNMP},   {520, CFG_AGENT_MML},
    {1028, CFG_AGENT_MML},    {2748, CFG_AGENT_MML},
};

uint32_t ReadType(uint32_t uiLrID, uint32_t uiVrID, Field enKey, uint32_t uiId, CFG_LOCAL_DATA *pstLocal,
                  uint32_t *puiCompType)
{
    uint32_t uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, uiVrID, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    return Select(uiRdbId, CMF_GetTabIdByClassId(CFG_CLASS_COMPONENT))
        .Where(enKey, uiId)
        .Where(LOGICAL_SYSTEM, uiLrID)
        .First<TYPE>(*puiCompType);
}

} // namespace

uint32_t CFG_GetCompTypeByPid(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiPid, CFG_LOCAL_DATA *pstLocal,
                              uint32_t *puiCompType)
{
    return ReadType(uiLrID, uiVrID, PID, uiPid, pstLocal, puiCompType);
}

uint32_t CFG_GetCompTypeByCid(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiCid, CFG_LOCAL_DATA *pstLocal,
                              uint32_t *puiCompType)
{
    return ReadType(uiLrID, uiVrID, CID, uiCid, pstLocal, puiCompType);
}

uint32_t CFG_GetCompTypeByCompId(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiId, CFG_LOCAL_DATA *pstLocal,
                                 uint32_t *puiCompType)
{
    uint32_t uiRet = CFG_GetCompTypeByPid(uiLrID, uiVrID, uiId, pstLocal, puiCompType);
    if (uiRet != PLT_ERR_NOT_FOUND)
        return uiRet ? Fail(uiRet, "GetCompTypePid") : CFG_OK;
    uiRet = CFG_GetCompTypeByCid(uiLrID, uiVrID, uiId, pstLocal, puiCompType);
    return uiRet ? Fail(uiRet, "GetCompTypeCid") : CFG_OK;
}

uint32_t CFG_GetToolAgentTypeByPid(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiPid, CFG_LOCAL_DATA *pstLocal,
                                   uint32_t *puiAgentType)
{
    *puiAgentType = CFG_AGENT_UNKNOWN;
    uint32_t uiCompType = 0;
    if (uint32_t uiRet = CFG_GetCompTypeByCompId(uiLrID, uiVrID, uiPid, pstLocal, &uiCompType))
        return Fail(uiRet, "GetCompTypeByPid");
    const auto *pstAgent = std::find_if(std::begin(TOOL_AGENTS), std::end(TOOL_AGENTS),
                                        [=](const ToolAgent &stAgent) { return stAgent.uiCompType == uiCompType; });
    *puiAgentType =
        pstAgent != std::end(TOOL_AGENTS) ? pstAgent->uiAgentType : CFG_GetCompNameByTypeExt(uiCompType, pstLocal);
    return CFG_OK;
}

uint32_t CFG_GetPartnerCompCliPid(CFG_LOCAL_DATA *)
{
    uint32_t uiLrID = 0, uiPid = 0;
    if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &uiLrID)) {
        Fail(uiRet, "GetEnvValue");
        return 0;
    }
    if (uint32_t uiRet = CMF_GetPIDByLR(CFG_COMP_TYPE_CLI, 0, uiLrID, &uiPid)) {
        Fail(uiRet, "GetPIDByLR");
        return 0;
    }
    return uiPid;
}

bool CFG_IsPidByCompType(uint32_t uiPid, uint32_t uiCompType, CFG_LOCAL_DATA *)
{
    DEP_PID_LIST stList{};
    if (DEP_SelectParallelPid(uiCompType, &stList) != CFG_OK) {
        CFG_DEBUG("CFG_IsPidByCompType DEP_SelectParallelPid failed");
        return false;
    }
    Block<uint32_t> pids(stList.puiPid);
    bool bFound = false;
    for (uint32_t uiAt = 0; uiAt < stList.usCount; ++uiAt) {
        CFG_DEBUG("CFG_IsPidByCompType Pid:%x\r\n", stList.puiPid[uiAt]);
        bFound |= stList.puiPid[uiAt] == uiPid;
    }
    return bFound;
}
