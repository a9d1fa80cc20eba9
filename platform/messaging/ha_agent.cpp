// The high-availability agent of one board. It posts orders to the component and acts on its
// answers; it watches partners for those who subscribed.
//
// Two agents tell each other their state whenever it changes. In automatic mode:
//   both components have started       the active board hears of its new backup
//   the standby board's process ends   the active board hears that the backup is gone
//   the active board's process ends    the standby board is asked to take over
//   PLT_HaSwitch                       the active board stops being it, the other one takes over,
//                                      and the old one's component is made anew, as standby
//   the standby is out of step, or     its component is made anew; the active board hears that the
//   its batch has failed               backup is gone, and then of a new one
//   the standby hangs for 8 minutes    the same, but the second half happens when it goes on
//   both boards have become active     the one that has served for less time is made anew, as standby
//
// A standby that fails again and again is filled at growing intervals: a batch holds commits up.
#include "platform/messaging/ha_agent.h"

#include <algorithm>
#include <arpa/inet.h>
#include <chrono>
#include <cstring>
#include <map>
#include <optional>
#include <string>
#include <utility>

#include "platform/log/log.h"
#include "platform/messaging/bus.h"
#include "platform/messaging/ha.h"
#include "platform/messaging/hand_over.h"
#include "platform/messaging/loop.h"
#include "platform/messaging/send.h"
#include "platform/result.h"
#include "platform/system/board.h"
#include "platform/system/system.h"

uint32_t g_uiEcmRunningNum;

namespace messaging
{
namespace
{

constexpr uint32_t DataOffset = 8;
constexpr uint32_t RemovedForGood = 4;
constexpr uint32_t OutOfStep = 2; // mode of a component's report on itself
constexpr uint64_t FirstPauseMs = 5000, LongestPauseMs = 600000, Never = UINT64_MAX;

// Questions are counted, not minutes: a board that was itself stopped meanwhile has asked none.
constexpr uint64_t AskEveryMs = 10000, HangsMs = 480000;
constexpr uint32_t MostUnanswered = HangsMs / AskEveryMs - 1;

enum Role : uint32_t { Active, Standby };

// A board as the agents see it.
struct Board {
    uint32_t component = 0, role = Standby;
    bool started = false;
    uint64_t life = 0;        // how often its component has been made anew
    uint64_t activeSince = 0; // when it began to serve as the active one; 0: it does not
};

struct {
    Board other;
    bool started = false;            // the component has answered its first order
    bool hasBackup = false;          // it knows of the standby board
    bool held = false;               // nobody may plan a change of places
    bool stepsDown = false;          // planned: it has stopped being the active one
    bool asked = false;              // planned: the other board waits for an answer
    bool reboots = false;            // together with the active board
    std::optional<uint32_t> renewAs; // the component is to be made anew, in this role

    uint64_t life = 0, activeSince = 0; // as in Board
    std::optional<uint64_t> refillAt;   // a standby that has failed is not filled again before
    uint64_t pause = 0;
    bool refillWaits = false;

    uint64_t askAt = 0; // whether the other board still takes messages
    uint32_t unanswered = 0;

    std::map<uint32_t, std::map<uint32_t, bool>> watched; // component -> its partners -> reported as up
    std::map<uint8_t, std::optional<uint32_t>> answers;   // by type of order; none yet
    std::vector<HAF_OVLOAD_SUBS> overload;
} agent;

uint32_t AgentCid()
{
    return PLT_MakeCid(PLT_TYPE_HA_AGENT, std::max(process.cfg.uiBoard, 1u), 1);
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

bool IsUp(uint32_t partner)
{
    std::lock_guard guard(lock);
    return FindEndpoint(partner) || FindRemote(partner);
}

void ReportPartner(uint32_t watcher, uint32_t partner, bool up, bool forGood)
{
    HAF_PARTNER_INFO info{.hSlaveId = partner, .uiStatus = up ? 0u : 1u, .uiCause = forGood ? RemovedForGood : 0};
    Post(watcher, PLT_HA_PARTNER_STATUS, &info, sizeof info);
}

void SetRole(uint32_t role)
{
    std::lock_guard guard(lock);
    process.cfg.uiRole = role;
}

void TellState()
{
    ControlBody body = NewControl(Control::HaState);
    body.id = HostedComponent();
    body.value = process.cfg.uiRole;
    body.queue = process.cfg.uiBoard;
    body.flag = agent.started;
    body.sent = agent.life;
    body.deadline = agent.activeSince;
    if (body.id && process.cfg.uiBoard)
        Tell(body);
}

void TellNewBackup()
{
    const Board &other = agent.other;
    if (process.cfg.uiRole != Active || !agent.started || !other.started || other.role != Standby || agent.hasBackup)
        return;
    agent.refillWaits = PLT_NowMs() < agent.refillAt.value_or(0);
    if (agent.refillWaits)
        return;
    agent.hasBackup = true;
    agent.askAt = process.cfg.bManualHa ? Never : PLT_NowMs();
    agent.unanswered = 0;
    PLT_PostHa(PLT_HA_NEW_BACKUP, &other.component, sizeof other.component);
}

// The standby's component is being made anew.
void LoseBackup()
{
    if (!std::exchange(agent.hasBackup, false))
        return;
    const uint64_t now = PLT_NowMs();
    const bool again = agent.refillAt && now < *agent.refillAt + LongestPauseMs;
    agent.pause = again ? std::clamp(2 * agent.pause, FirstPauseMs, LongestPauseMs) : 0;
    agent.refillAt = now + agent.pause;
    PLT_PostHa(PLT_HA_BACKUP_GONE, nullptr, 0);
}

// The two boards differ, whichever of them has noticed.
void RenewStandby()
{
    const bool begins = !agent.started && HostedComponent();
    if (process.cfg.bManualHa || begins || agent.stepsDown || agent.asked)
        return;
    if (process.cfg.uiRole == Standby) {
        agent.renewAs = Standby;
    } else if (agent.hasBackup) {
        ControlBody body = NewControl(Control::HaRenew);
        body.sent = agent.other.life; // it may have begun by itself
        Tell(body);
    }
}

void Log(uint32_t cid, uint32_t code, const char *item, const char *text)
{
    PLT_LOG_REC rec{};
    QEB_SystimeGet(&rec.stTime);
    rec.uiLevel = 1;
    rec.uiCid = cid;
    rec.uiRet = code;
    snprintf(rec.szItem, sizeof rec.szItem, "%s", item);
    PLT_LogWrite(&rec, text);
}

// Who is needed by this board: as its standby, or for an upgrade that it leads.
bool NeedsOther()
{
    return agent.hasBackup || (agent.held && agent.other.component);
}

// The standby does not go when it hangs, and whoever needs its answer would wait for it. All that waits ends as if
// it had gone; it reads that it must begin anew as soon as it goes on.
void WatchOther()
{
    if (!NeedsOther() || PLT_NowMs() < agent.askAt)
        return;
    agent.askAt = process.cfg.bManualHa ? Never : PLT_NowMs() + AskEveryMs;
    Tell(NewControl(Control::IdleQuery));
    if (agent.unanswered++ != MostUnanswered)
        return;
    Log(AgentCid(), PLT_ERR_TIMEOUT, "StandbyHangs", "the standby has taken no message for 8 minutes");
    if (agent.stepsDown)
        agent.renewAs = Active; // nobody takes over
    RenewStandby();
    LoseBackup();
    agent.other.started = false;
}

// A board that is back at once may start as the active one while the other board is taking over.
void EndRivalry()
{
    const uint64_t own = agent.activeSince, others = agent.other.activeSince;
    const bool isLater = own != others ? own > others : process.cfg.uiBoard > 1;
    if (own && others && isLater && !agent.stepsDown && !process.cfg.bManualHa)
        agent.renewAs = Standby;
}

void Serve()
{
    // Both boards run on this machine, whose date somebody may set meanwhile.
    const auto uptime = std::chrono::steady_clock::now().time_since_epoch();
    agent.activeSince = std::chrono::duration_cast<std::chrono::milliseconds>(uptime).count() + 1;
    TellState();
    EndRivalry();
}

void BecomeActive()
{
    SetRole(Active);
    PublishAll();
    Serve();
    TellNewBackup();
}

// What an answer leads to. Orders are only posted in automatic mode; the role follows in both.
void ActOn(uint8_t type, uint32_t result)
{
    if (type == PLT_HA_PROMPT_PRIMARY) {
        bool planned = std::exchange(agent.asked, false);
        if (result == 0)
            BecomeActive();
        else if (planned)
            Tell(NewControl(Control::HaRefused));
    }
    if (type == PLT_HA_STOP_PRIMARY && result != 0)
        agent.stepsDown = false; // it stays the active one
    if (type == PLT_HA_STOP_PRIMARY && result == 0) {
        if (agent.stepsDown)
            Tell(NewControl(Control::HaTakeOver)); // until it has done so, the names stay here
        else
            SetRole(Standby);
    }
    if (type == PLT_HA_BACKUP_READY && result != 0)
        RenewStandby();
    if (type == PLT_HA_START_WORK && result == 0) {
        agent.started = true;
        process.cfg.uiRole == Active ? Serve() : TellState();
        if (!process.cfg.bManualHa)
            TellNewBackup();
    }
}

uint32_t Answer(uint8_t type, uint32_t result)
{
    agent.answers[type] = result;
    ActOn(type, result);
    return PLT_OK;
}

void OtherBoardChanged(bool up)
{
    if (up)
        return TellState();
    bool hadBackup = std::exchange(agent.hasBackup, false);
    agent.other = {};
    agent.refillAt.reset();
    if (agent.stepsDown) {
        agent.renewAs = Active; // nobody is left to take over
        return;
    }
    if (agent.activeSince)
        PublishAll(); // it may have been the active one, too, and have taken some of the names
    if (process.cfg.bManualHa || !HostedComponent() || agent.reboots)
        return;
    if (process.cfg.uiRole == Active && hadBackup)
        PLT_PostHa(PLT_HA_BACKUP_GONE, nullptr, 0);
    else if (process.cfg.uiRole == Standby && PLT_IsElsewhere(PLT_CFG_PID))
        agent.renewAs = Standby; // it is back as the active one before this board has missed it
    else if (process.cfg.uiRole == Standby)
        PLT_PostHa(PLT_HA_PROMPT_PRIMARY, nullptr, 0);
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
    if (PLT_TypeOf(cid) == PLT_TYPE_ECM)
        g_uiEcmRunningNum = up ? g_uiEcmRunningNum + 1 : std::max(g_uiEcmRunningNum, 1u) - 1;
    if (PLT_TypeOf(cid) == PLT_TYPE_HA_AGENT)
        return OtherBoardChanged(up);
    for (auto &[watcher, partners] : agent.watched)
        if (partners.contains(cid) && !(std::exchange(partners[cid], up) && up))
            ReportPartner(watcher, cid, up, forGood);
}

void ComponentStarts(uint32_t cid)
{
    if (!process.cfg.bManualHa && PLT_TypeOf(cid) == PLT_TYPE_CFG)
        PLT_PostHa(PLT_HA_START_WORK, nullptr, 0);
}

void ComponentStops()
{
    constexpr uint32_t patience = 1000; // times 5 ms
    if (process.cfg.bManualHa || !agent.started)
        return;
    PLT_PostHa(PLT_HA_STOP_WORK, nullptr, 0);
    for (uint32_t i = 0; i < patience && !PLT_HaAnswer(PLT_HA_STOP_WORK, nullptr);) {
        LookAround();
        if (!HandleOne())
            Sleep(5), i++;
    }
}

void HandleHaControl(const ControlBody &body)
{
    switch (static_cast<Control>(body.head.ucMsgType)) {
    case Control::HaState:
        if (agent.activeSince && agent.other.activeSince && !body.deadline)
            PublishAll(); // the other board has given up, and had taken some of the names
        agent.other = {body.id, body.value, body.flag != 0, body.sent, body.deadline};
        EndRivalry();
        if (agent.stepsDown && body.value == Active)
            agent.renewAs = Standby;
        else if (!agent.other.started)
            LoseBackup();
        else if (!process.cfg.bManualHa)
            TellNewBackup();
        break;
    case Control::HaRenew:
        if (process.cfg.uiRole == Standby && body.sent == agent.life)
            RenewStandby();
        break;
    case Control::HaPlanned:
        agent.refillAt.reset();
        break;
    case Control::HaReboot:
        agent.reboots = process.cfg.uiRole == Standby;
        break;
    case Control::HaTakeOver:
        agent.asked = true;
        agent.other.activeSince = 0;
        PLT_PostHa(PLT_HA_PROMPT_PRIMARY, nullptr, 0);
        break;
    case Control::HaRefused:
        if (agent.stepsDown)
            agent.renewAs = Active; // somebody has to be it
        break;
    default:
        break;
    }
}

void OtherAnswers()
{
    agent.unanswered = 0;
}

uint64_t HaDeadline()
{
    return std::min(agent.refillWaits ? agent.refillAt.value_or(0) : Never, NeedsOther() ? agent.askAt : Never);
}

void FinishHaSwitch()
{
    WatchOther();
    if (agent.refillWaits && agent.refillAt.value_or(0) <= PLT_NowMs()) {
        agent.refillWaits = false;
        TellNewBackup();
    }
    if (agent.reboots && NothingWaits()) {
        agent.reboots = false;
        QEB_RebootOS(0, nullptr);
    }
    if (!agent.renewAs || process.stopping)
        return;
    uint32_t role = *std::exchange(agent.renewAs, std::nullopt);
    agent.stepsDown = agent.started = agent.hasBackup = false;
    agent.activeSince = 0;
    ++agent.life;
    SetRole(role);
    TellState();
    if (std::exchange(agent.asked, false)) // by the other board, and the component's last life has not answered
        Tell(NewControl(Control::HaRefused));
    const auto prompt = agent.answers.find(PLT_HA_PROMPT_PRIMARY);
    const bool isNeeded = role == Standby && !agent.other.component && prompt != agent.answers.end() && !prompt->second;
    RenewComponent();
    if (isNeeded) // the active board has died, and the component's last life has not heard the order
        PLT_PostHa(PLT_HA_PROMPT_PRIMARY, nullptr, 0);
}

void ForgetHa()
{
    agent = {};
    g_uiEcmRunningNum = 0;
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
    if (PLT_MustFail(PLT_FAIL_SUBSCRIBE))
        return PLT_ERR_MEMORY;
    for (uint32_t i = 0; i < uiNum; i++) {
        if (puiPartner[i] == 0)
            continue;
        if ((agent.watched[uiCid][puiPartner[i]] = IsUp(puiPartner[i])))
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
    Log(uiCid, uiCode, "SelfFailure", pszText ? pszText : "");
    if (uiMode == OutOfStep)
        RenewStandby();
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
    agent.answers[ucType] = std::nullopt;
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

void PLT_HaSwitch(void)
{
    if (!agent.held)
        PLT_HaHandOver();
}

bool PLT_HaHandOver(void)
{
    if (process.cfg.uiRole != Active || !agent.other.started)
        return false;
    agent.stepsDown = true;
    PLT_PostHa(PLT_HA_STOP_PRIMARY, nullptr, 0);
    return true;
}

void PLT_HaComeBack(void)
{
    agent.renewAs = Active;
}

void PLT_HaHold(bool bHold)
{
    agent.held = bHold;
    if (!agent.hasBackup)
        agent.unanswered = 0;
}

bool PLT_HaHangs(void)
{
    return agent.unanswered > MostUnanswered;
}

bool PLT_IsElsewhere(uint32_t uiId)
{
    return PLT_ProcessOf(uiId) != 0;
}

uint32_t PLT_ProcessOf(uint32_t uiId)
{
    std::lock_guard guard(lock);
    const Remote *remote = FindRemote(uiId);
    return remote ? NodeOf(*remote) : 0;
}

int32_t PLT_PidOf(uint32_t uiId)
{
    std::lock_guard guard(lock);
    const Remote *remote = FindRemote(uiId);
    return remote ? PidOf(*remote) : 0;
}

void PLT_HaRenewStandby(void)
{
    agent.refillAt.reset();
    Tell(NewControl(Control::HaPlanned));
    RenewStandby();
}

void PLT_HaRebootStandby(void)
{
    if (process.cfg.uiRole == Active && agent.other.component)
        Tell(NewControl(Control::HaReboot));
}
