// The high-availability agent of one board. It posts orders to the component and keeps its
// answers; it watches partners for those who subscribed.
#include "platform/messaging/ha_agent.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cstring>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "platform/log/log.h"
#include "platform/messaging/ha.h"
#include "platform/messaging/loop.h"
#include "platform/messaging/send.h"
#include "platform/result.h"

namespace messaging
{
namespace
{

constexpr uint32_t DataOffset = 8;
constexpr uint32_t RemovedForGood = 4;

struct Failure {
    uint32_t cid, mode, code;
    std::string text;
};

struct {
    std::map<uint32_t, std::set<uint32_t>> watched;     // component -> its partners
    std::map<uint8_t, std::optional<uint32_t>> answers; // by type of order
    std::vector<HAF_OVLOAD_SUBS> overload;
    std::vector<Failure> failures;
} agent;

uint32_t AgentCid()
{
    return PLT_MakeCid(PLT_TYPE_HA_AGENT, std::max(process.cfg.uiBoard, 1u), 1);
}

uint32_t HostedComponent()
{
    std::lock_guard guard(lock);
    for (auto &endpoint : process.endpoints)
        if (!endpoint->peer)
            return endpoint->cid;
    return 0;
}

uint32_t Post(uint32_t receiver, uint8_t type, const void *data, uint32_t length)
{
    if (length > PLT_MSG_MAX - DataOffset)
        return PLT_ERR_ARGUMENT;
    MsgHead *head = NewMsg(DataOffset + length);
    if (!head)
        return PLT_ERR_MEMORY;
    head->sender = AgentCid();
    head->intf = IntfPlatform;
    head->subIntf = SubHa;
    DMS_MSG *msg = BodyOf(head);
    msg->usLenBe = htons(static_cast<uint16_t>(DataOffset + length));
    msg->ucMsgType = type;
    if (length)
        memcpy(reinterpret_cast<char *>(msg) + DataOffset, data, length);
    return Deliver(receiver, head);
}

void ReportPartner(uint32_t watcher, uint32_t partner, bool up, bool forGood)
{
    HAF_PARTNER_INFO info{.hSlaveId = partner, .uiStatus = up ? 0u : 1u, .uiCause = forGood ? RemovedForGood : 0};
    Post(watcher, PLT_HA_PARTNER_STATUS, &info, sizeof info);
}

uint32_t Answer(uint8_t type, uint32_t result)
{
    agent.answers[type] = result;
    return PLT_OK;
}

// The data of an order of one type, when the message is one and holds that much.
const char *DataOf(const DMS_MSG *msg, uint8_t type, uint32_t length)
{
    MsgRoute route = RouteOf(msg);
    bool fits = route.intf == IntfPlatform && route.subIntf == SubHa && route.length >= DataOffset + length;
    return fits && msg->ucMsgType == type ? reinterpret_cast<const char *>(msg) + DataOffset : nullptr;
}

} // namespace

void PartnerChanged(uint32_t cid, bool up, bool forGood)
{
    for (const auto &[watcher, partners] : agent.watched)
        if (partners.contains(cid))
            ReportPartner(watcher, cid, up, forGood);
}

bool PartnerIsUp(uint32_t cid)
{
    std::lock_guard guard(lock);
    return FindEndpoint(cid) != nullptr;
}

void ComponentStarts()
{
    if (!process.cfg.bManualHa)
        PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
}

void ComponentStops()
{
    if (process.cfg.bManualHa)
        return;
    PLT_PostHa(PLT_HA_STOP_WORK, nullptr, 0);
    for (int i = 0; i < 1000 && !PLT_HaAnswer(PLT_HA_STOP_WORK, nullptr); i++) {
        LookAround();
        if (!HandleOne())
            Sleep(5);
    }
}

void ForgetHa()
{
    agent = {};
}

} // namespace messaging

using namespace messaging;

uint32_t HAF_GetSelfHaState(uint32_t, uint32_t *puiRole)
{
    if (!puiRole)
        return PLT_ERR_NULL;
    *puiRole = process.cfg.uiRole;
    return PLT_OK;
}

uint32_t HAF_Subscribe(uint32_t uiCid, uint32_t, uint32_t uiNum, const uint32_t *puiPartner)
{
    if (!puiPartner)
        return PLT_ERR_NULL;
    for (uint32_t i = 0; i < uiNum; i++) {
        if (puiPartner[i] == 0)
            continue;
        agent.watched[uiCid].insert(puiPartner[i]);
        if (PartnerIsUp(puiPartner[i]))
            ReportPartner(uiCid, puiPartner[i], true, false);
    }
    return PLT_OK;
}

uint32_t HAF_UnSubscribe(uint32_t uiCid, uint32_t, uint32_t uiNum, const uint32_t *puiPartner)
{
    if (!puiPartner)
        return PLT_ERR_NULL;
    for (uint32_t i = 0; i < uiNum; i++)
        agent.watched[uiCid].erase(puiPartner[i]);
    return PLT_OK;
}

uint32_t HAF_GetPartnerInfo(const DMS_MSG *pstMsg, HAF_PARTNER_INFO *pstInfo)
{
    if (!pstMsg || !pstInfo)
        return PLT_ERR_NULL;
    const char *data = DataOf(pstMsg, PLT_HA_PARTNER_STATUS, sizeof *pstInfo);
    if (!data)
        return PLT_ERR_DAMAGED;
    memcpy(pstInfo, data, sizeof *pstInfo);
    return PLT_OK;
}

uint32_t HAF_PartnerStatusAck(const DMS_MSG *pstMsg)
{
    return pstMsg ? Answer(PLT_HA_PARTNER_STATUS, 0) : PLT_ERR_NULL;
}

uint32_t HAF_SendStartWorkRsp(uint32_t, uint32_t uiResult)
{
    return Answer(PLT_HA_START_WORK, uiResult);
}
uint32_t HAF_SendPromptPrimaryRsp(uint32_t, uint32_t uiResult)
{
    return Answer(PLT_HA_PROMPT_PRIMARY, uiResult);
}
uint32_t HAF_SendStopPrimaryRsp(uint32_t, uint32_t uiResult)
{
    return Answer(PLT_HA_STOP_PRIMARY, uiResult);
}
uint32_t HAF_SendStopWorkRsp(uint32_t, uint32_t uiResult)
{
    return Answer(PLT_HA_STOP_WORK, uiResult);
}
uint32_t HAF_SendNewBackupAck(uint32_t)
{
    return Answer(PLT_HA_NEW_BACKUP, 0);
}
uint32_t HAF_SendBackupGoneAck(uint32_t)
{
    return Answer(PLT_HA_BACKUP_GONE, 0);
}
uint32_t HAF_SendBackupReady(uint32_t, uint32_t uiResult)
{
    return Answer(PLT_HA_BACKUP_READY, uiResult);
}

uint32_t HAF_GetBackupCompCid(const DMS_MSG *pstMsg, uint32_t *puiCid)
{
    if (!pstMsg || !puiCid)
        return PLT_ERR_NULL;
    const char *data = DataOf(pstMsg, PLT_HA_NEW_BACKUP, sizeof *puiCid);
    if (!data)
        return PLT_ERR_DAMAGED;
    memcpy(puiCid, data, sizeof *puiCid);
    return PLT_OK;
}

uint32_t HAF_ReportSelfFailureWithLog(uint32_t uiCid, uint32_t uiMode, uint32_t uiCode, const char *pszText)
{
    agent.failures.push_back({uiCid, uiMode, uiCode, pszText ? pszText : ""});
    PLT_LOG_REC rec{};
    QEB_SystimeGet(&rec.stTime);
    rec.uiLevel = 1;
    rec.uiCid = uiCid;
    rec.uiRet = uiCode;
    strcpy(rec.szItem, "SelfFailure");
    PLT_LogWrite(&rec, agent.failures.back().text.c_str());
    return PLT_OK;
}

uint32_t HAF_SubscribeOvLoad(uint32_t, uint32_t uiNum, const HAF_OVLOAD_SUBS *pstSubs)
{
    if (!pstSubs)
        return PLT_ERR_NULL;
    agent.overload.assign(pstSubs, pstSubs + uiNum);
    return PLT_OK;
}

void *HAF_CreateOvLoadSubsHandle(const DMS_MSG *pstMsg)
{
    const char *data = pstMsg ? DataOf(pstMsg, PLT_HA_SUBS_OVERLOAD, sizeof(uint32_t)) : nullptr;
    if (!data || PLT_MustFail(PLT_FAIL_ALLOC))
        return nullptr;
    uint32_t count;
    memcpy(&count, data, sizeof count);
    uint32_t room = (RouteOf(pstMsg).length - DataOffset - sizeof count) / sizeof(HAF_OVLOAD_INFO);
    auto *entries = new std::vector<HAF_OVLOAD_INFO>(std::min(count, room));
    if (!entries->empty())
        memcpy(entries->data(), data + sizeof count, entries->size() * sizeof(HAF_OVLOAD_INFO));
    return entries;
}

uint32_t HAF_GetOvLoadSubsCount(const void *pvHandle)
{
    return pvHandle ? static_cast<uint32_t>(static_cast<const std::vector<HAF_OVLOAD_INFO> *>(pvHandle)->size()) : 0;
}

const HAF_OVLOAD_INFO *HAF_GetOvLoadSubsInfo(const void *pvHandle, uint32_t uiIndex)
{
    return uiIndex < HAF_GetOvLoadSubsCount(pvHandle)
               ? &(*static_cast<const std::vector<HAF_OVLOAD_INFO> *>(pvHandle))[uiIndex]
               : nullptr;
}

void HAF_DeleteOvLoadSubsHandle(void *pvHandle)
{
    delete static_cast<std::vector<HAF_OVLOAD_INFO> *>(pvHandle);
}

void PLT_PostHa(uint8_t ucType, const void *pvData, uint32_t uiLen)
{
    agent.answers.erase(ucType);
    if (uint32_t component = HostedComponent(); component && (pvData || !uiLen))
        Post(component, ucType, pvData, uiLen);
}

bool PLT_HaAnswer(uint8_t ucType, uint32_t *puiResult)
{
    auto found = agent.answers.find(ucType);
    if (found == agent.answers.end() || !found->second)
        return false;
    if (puiResult)
        *puiResult = *found->second;
    return true;
}
