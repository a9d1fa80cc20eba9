#include "board/partner/upgrade_service.h"

#include "board/host/software.h"
#include "board/host/ticker.h"
#include "board/language/configuration_file.h"
#include "board/partner/agent/session.h"
#include "commit/trial/testrun.h"
#include "file/save/own_save.h"
#include "file/startup/point_base.h"
#include "frame/entry/component_machine.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "ha/partner_connection.h"
#include "ha/upgrade/script_lock.h"
#include "ha/upgrade/upgrade.h"
#include "platform/database/watch.h"
#include "platform/messaging/hand_over.h"
#include "query/action.h"

namespace board
{
namespace
{

// What one board's service has the other's do, beside the operator's orders.
enum Errand : uint8_t {
    START_UPGRADED = 10, // the standby; answered when it is filled
    START_TURNED_BACK,   // the same with the previous version
    GO_ON,               // it is about to become active, and leads the upgrade on
    KEEP_VERSION,        // the upgrade is over, confirmed ...
    FORGET_VERSION,      // ... or not: a standby that was renewed for it goes back to the previous version
    STANDBY_IS_THERE,    // it has started, and gets ...
    ACTIVE_IS_THERE,     // ... this, to compare its software; not answered
};

constexpr uint32_t TICK_MS = 250, LOCK_MS = 10000, STEP_MS = 1200000, REFILL_MS = 60000;

constexpr uint16_t BLOCK_PATHS = 1; // an order's models, or an errand's software folder; each ends with a zero

bool endsLastStart = false;

uint32_t ServiceOf(uint32_t board)
{
    return PLT_MakeCid(PLT_TYPE_UPGRADE, board, 1);
}

Writer OrderOf(Asker &asker, uint8_t type, const std::vector<std::string> &paths)
{
    std::string all;
    for (const std::string &path : paths)
        all += path + '\0';
    return std::move(Writer(asker.Id(), type, CFG_SESSION_NONE, asker.NextTransNo())
                         .Add(BLOCK_PATHS, {reinterpret_cast<const uint8_t *>(all.data()), all.size()}));
}

std::vector<std::string> PathsIn(const DMS_MSG &order)
{
    const Bytes all = FindBlock(order, BLOCK_PATHS);
    std::vector<std::string> paths;
    for (size_t at = 0; at < all.size() && all[at]; at += paths.back().size() + 1)
        paths.emplace_back(TextOf(all, at, all.size() - at));
    return paths;
}

std::string SendersSoftware(const DMS_MSG &errand)
{
    const std::vector<std::string> paths = PathsIn(errand);
    return paths.empty() ? "" : paths.front();
}

// ---- The component on this board. It is made anew in the course of an upgrade.

bool IsActive()
{
    return g_pstCfgThis && g_pstCfgThis->stBackupCb.HaRole == CFG_HA_ROLE_MASTER;
}

// It may put the end of its start off until the upgrade is over.
bool TakesOrders()
{
    return IsActive() && ((g_pstCfgThis->CompState == CFG_COMP_STATE_DATA_READY && DEP_IsSystemReady()) ||
                          g_pstCfgThis->CompState == CFG_COMP_STATE_BUILDRUN_WAIT_ONISSU);
}

bool IsReady()
{
    return TakesOrders() && g_pstCfgThis->CompState == CFG_COMP_STATE_DATA_READY;
}

bool HasStandby()
{
    return IsActive() && g_pstCfgThis->stBackupCb.HaState == CFG_HA_STATE_VALID &&
           g_pstCfgThis->stBackupCb.BatchState == CFG_BATCH_END;
}

// An upgrade would keep what nobody has confirmed.
bool IsOnTrial()
{
    for (const CFG_VR_CTRL_CB &system : ListOf<CFG_VR_CTRL_CB>(g_pstCfgThis->stVrList))
        if (TrialStateOf(system.uiVrID, g_pstCfgThis))
            return true;
    return false;
}

// Another configuration is to come with the next start, from a database that only the running version can load.
bool IsOtherDatabaseChosen()
{
    char file[256] = "";
    return IsOtherStartChosen(g_pstCfgThis) && !CFG_GetNextStartupFile(g_pstCfgThis->uiLrID, 0, file, g_pstCfgThis) &&
           CFG_IsDbFile(file, g_pstCfgThis);
}

// ---- This board's settings

void NoteUpgradeRuns(Version atRestart)
{
    PLT_SysSet("rpm", "issu", "1");
    RestartWith(atRestart);
}

void NoteUpgradeOver(bool confirmed)
{
    ForgetVersions();
    CFG_CleanIssuTmpFile(g_pstCfgThis);
    if (confirmed)
        PLT_SysSet("rpm", "upgrade_flag", "1");
    PLT_SysSet("rpm", "issu", "0");
}

// Leads an upgrade, an order's or what is left of one. Meanwhile no other order begins, and the boards don't
// change places by anybody else's.
class Lead
{
public:
    explicit Lead(bool &busy) : busy(busy) { Set(true); }
    ~Lead() { Set(false); }
    Lead(const Lead &) = delete;

private:
    void Set(bool leads)
    {
        busy = leads;
        PLT_HaHold(leads);
    }
    bool &busy;
};

class UpgradeService : public Asker
{
public:
    UpgradeService(Agent &line, uint32_t board)
        : Asker(PLT_TYPE_UPGRADE, board << 8 | 1), line(line), other(ServiceOf(PLT_OtherBoard(board))),
          ticker(*this, TICK_MS)
    {
        endsLastStart = RPM_IsOnIssuStat() && IsActive();
        jobs.Start(GoOn());
        PLT_CopyWatch([](void *self) { static_cast<UpgradeService *>(self)->OnCopyEnded(); }, this);
        HAF_Subscribe(Id(), PLT_SUBSCRIBE_STATUS, 1, &other);
        SayStarted();
    }
    ~UpgradeService() override { PLT_CopyWatch(nullptr, nullptr); }

private:
    using Work = Task<uint32_t> (UpgradeService::*)(const DMS_MSG &request);

    void HandleRequest(const DMS_MSG &message) override
    {
        constexpr struct {
            uint8_t type;
            Work work;
        } TABLE[] = {
            {static_cast<uint8_t>(UpgradeOrder::START), &UpgradeService::Start},
            {static_cast<uint8_t>(UpgradeOrder::CONFIRM), &UpgradeService::Confirm},
            {static_cast<uint8_t>(UpgradeOrder::ABORT), &UpgradeService::Abort},
            {START_UPGRADED, &UpgradeService::StartWith<NEXT>},
            {START_TURNED_BACK, &UpgradeService::StartWith<PREVIOUS>},
            {GO_ON, &UpgradeService::TakeOver},
            {KEEP_VERSION, &UpgradeService::Forget<true>},
            {FORGET_VERSION, &UpgradeService::Forget<false>},
        };
        HAF_PARTNER_INFO partner{};
        if (HAF_GetPartnerInfo(&message, &partner) == CFG_OK)
            return partner.uiStatus == CFG_STATUS_UP && !NeedsStandby() ? void() : jobs.Start(GoOn());
        if (message.ucMsgType == STANDBY_IS_THERE)
            return IsActive() ? SayStarted() : void();
        if (message.ucMsgType == ACTIVE_IS_THERE)
            return IsActive() || leader == OtherProcess() ? void() : jobs.Start(Follow(SendersSoftware(message)));
        if (CMF_GetTransType(&message) != CFG_MSGTRANS_TYPE_ORG_REQ)
            return;
        for (const auto &row : TABLE)
            if (row.type == message.ucMsgType)
                if (Message request = Copy(message))
                    return jobs.Start(CarryOut(std::move(request), row.work));
        Refuse(message);
    }

    Task<uint32_t> CarryOut(Message request, Work work)
    {
        const bool isOrder = request->ucMsgType < START_UPGRADED;
        uint32_t result = CFG_ERR_SYSTEM_BUSY;
        if (!isOrder) {
            result = co_await (this->*work)(*request);
        } else if (!IsActive() && DMS_MsgSendCidGet(request.get()) != other) {
            std::vector<std::string> models = PathsIn(*request);
            result = co_await AskOther(request->ucMsgType, std::move(models));
        } else if (!TakesOrders()) {
            result = CFG_ERR_SYSTEM_NOT_READY;
        } else if (!busy) {
            const Lead lead(busy);
            result = co_await (this->*work)(*request);
        }
        Answer(*request, result).Send();
        if (isOrder)
            jobs.Start(GoOn());
        co_return result;
    }

    // ---- The operator's orders

    Task<uint32_t> Start(const DMS_MSG &request)
    {
        if (IsUpgrading(g_pstCfgThis))
            co_return CFG_ERR_SYSTEM_ON_ISSU;
        const bool alone = !OtherProcess();
        if (!alone && !HasStandby())
            co_return CFG_ERR_SYSTEM_NOT_READY;
        Session session(line);
        uint32_t result = co_await Close(session);
        if (!result && IsOnTrial())
            result = CFG_ERR_IS_TESTRUN;
        if (!result && !PathsIn(request).empty() && IsOtherDatabaseChosen())
            result = CFG_ERR_INVLID_MIM_VER;
        if (!result)
            result = co_await Save(session);
        if (!result)
            result = PrepareVersions(PathsIn(request));
        if (!result) {
            NoteUpgradeRuns(alone ? NEXT : PREVIOUS);
            // A standby that is put in while this board waits for its next start gets the version that runs.
            result = co_await Announce(session, CFG_ISSU_UPGRADING, alone ? 0 : uint32_t{CFG_ISSU_SUB_STANDBY_FIRST});
            if (!result && !alone)
                result = co_await RenewStandby(NEXT);
            if (!result && !alone)
                result = co_await Announce(session, CFG_ISSU_UPGRADING, CFG_ISSU_SUB_STANDBY_SERVES);
            if (result)
                co_await End(session, false);
        }
        co_await Leave(session);
        if (!result && !alone)
            result = co_await HandOver(NEXT);
        co_return result;
    }

    Task<uint32_t> Confirm(const DMS_MSG &)
    {
        if (!IsUpgrading(g_pstCfgThis) || g_pstCfgThis->uiIssuState == CFG_ISSU_ROLLBACKING || !Runs(NEXT))
            co_return CFG_ERR_OP_TYPE_INVALID;
        const uint32_t result = co_await End(true);
        co_return result;
    }

    Task<uint32_t> Abort(const DMS_MSG &)
    {
        if (!IsUpgrading(g_pstCfgThis))
            co_return CFG_ERR_OP_TYPE_INVALID;
        const uint32_t result = co_await TurnBack();
        co_return result;
    }

    // ---- Their steps on the active board

    Task<uint32_t> TurnBack()
    {
        bool handsOver = (g_pstCfgThis->uiIssuState == CFG_ISSU_WAIT_CONFIRM || !Runs(PREVIOUS)) && HasStandby();
        if (handsOver && !Runs(PREVIOUS)) {
            uint32_t failed = co_await Announce(CFG_ISSU_UPGRADING, CFG_ISSU_SUB_STANDBY_FIRST);
            if (!failed)
                failed = co_await RenewStandby(PREVIOUS);
            handsOver = !failed;
        }
        uint32_t result = co_await Announce(CFG_ISSU_ROLLBACKING);
        if (!result && handsOver)
            result = co_await HandOver(PREVIOUS);
        else if (!result && Runs(PREVIOUS))
            result = co_await End(false);
        co_return result;
    }

    Task<uint32_t> RenewStandby(Version version)
    {
        const uint32_t renewed = OtherProcess();
        uint32_t result = OfferDatabase(version);
        if (!result)
            result = co_await AskOther(version == NEXT ? START_UPGRADED : START_TURNED_BACK);
        if (!result)
            result = co_await AwaitStandby(renewed);
        co_return result;
    }

    // This board comes back as the standby, with that version. When the other one fails to take over,
    // it comes back as the active one, from that version's database.
    Task<uint32_t> HandOver(Version version)
    {
        uint32_t result = CFG_ERR_BACKUP_GONE_ON_BATCH_BAK;
        RenewWith(version);
        if (HasStandby() && PLT_HaHandOver())
            result = co_await AskOther(GO_ON);
        else
            RenewWith(NO_VERSION);
        co_return result;
    }

    // A switch-over in an upgrade lets the configuration's numbers begin anew, so commits can build
    // only on a new save. The lock keeps them waiting until that is there.
    Task<uint32_t> End(bool confirmed)
    {
        Session session(line);
        uint32_t result = co_await Close(session);
        if (!result)
            result = co_await End(session, confirmed);
        co_await Leave(session);
        co_return result;
    }

    Task<uint32_t> End(Session &session, bool confirmed)
    {
        uint32_t result = CFG_OK;
        if (g_pstCfgThis->uiIssuState == CFG_ISSU_UPGRADING)
            result = co_await Announce(session, confirmed ? CFG_ISSU_WAIT_CONFIRM : CFG_ISSU_ROLLBACKING);
        if (!result)
            result = co_await Announce(session, CFG_ISSU_NONE);
        if (result)
            co_return result;
        result = co_await Await(IsReady, STEP_MS);
        if (!result)
            result = co_await Save(session);
        NoteUpgradeOver(confirmed);
        co_await AskOther(confirmed ? KEEP_VERSION : FORGET_VERSION);
        co_return result;
    }

    // ---- When nobody leads an upgrade on

    // An order has ended, the other board has died or come back, or this one has started. The active board does
    // what is left to do, if anything is.
    Task<uint32_t> GoOn()
    {
        constexpr uint32_t MOST_TRIES = STEP_MS / LOCK_MS; // somebody may have locked the configuration
        const std::function<bool()> isFree = [this] {
            return IsNobodysTurn() || IsLeftWithoutCopy() ||
                   (TakesOrders() && !busy && (!NeedsStandby() || HasStandby()));
        };
        uint32_t result = CFG_OK;
        for (uint32_t tries = 0; tries < MOST_TRIES; ++tries) {
            result = co_await ticker.Until(isFree, STEP_MS);
            if (result || IsNobodysTurn())
                break;
            if (IsLeftWithoutCopy()) {
                awaitsCopy = false;
                RenewWith(VersionAtRestart());
                PLT_HaComeBack();
                co_await ticker.Next();
                continue;
            }
            {
                const Lead lead(busy);
                result = co_await LeadOn();
            }
            if (!result)
                break;
            co_await ticker.Next();
        }
        endsLastStart = false;
        co_return result;
    }

    // The active board has died while this one was renewed for the upgrade, so it cannot take over. But it has
    // fetched the configuration from before the upgrade, and nobody could commit since.
    bool IsLeftWithoutCopy() const
    {
        uint32_t refused = CFG_OK;
        return awaitsCopy && !IsActive() && PLT_HaAnswer(PLT_HA_PROMPT_PRIMARY, &refused) && refused;
    }

    static bool IsNobodysTurn()
    {
        const bool isStandby = !IsActive() && PLT_IsElsewhere(PLT_CFG_PID);
        return isStandby || !(RPM_IsOnIssuStat() || (g_pstCfgThis && IsUpgrading(g_pstCfgThis)));
    }

    // Who waits for the confirmation, or for its own next start with the new version, goes on waiting.
    Task<uint32_t> LeadOn()
    {
        uint32_t result = CFG_OK;
        if (IsLeftOver())
            result = co_await End(IsConfirmedAtRestart());
        else if (NeedsStandby())
            result = co_await TurnBack();
        else if (HasNoWayOn())
            result = co_await End(false);
        else if (g_pstCfgThis->uiIssuState == CFG_ISSU_UPGRADING && VersionAtRestart() == PREVIOUS)
            result = co_await Announce(CFG_ISSU_WAIT_CONFIRM);
        co_return result;
    }

    // This board turns back, which it cannot do while it serves.
    static bool NeedsStandby()
    {
        return IsActive() && g_pstCfgThis->uiIssuState == CFG_ISSU_ROLLBACKING && !Runs(PREVIOUS);
    }

    // This board has not joined the upgrade yet, or has turned back already.
    static bool HasNoWayOn()
    {
        const bool turnsBack = g_pstCfgThis->uiIssuState == CFG_ISSU_ROLLBACKING || !Runs(NEXT);
        return !RPM_IsOnIssuStat() || (turnsBack && VersionAtRestart() == PREVIOUS && Runs(PREVIOUS));
    }

    // The standby has the active board's configuration now. A next start that went back to the one
    // from before the upgrade would cost all commits since, so there must be no moment between.
    void OnCopyEnded()
    {
        awaitsCopy = false;
        if (!IsActive() && !g_pstCfgThis->ucOldStandby && !IsRenewalAhead() && IsLeftOver())
            NoteUpgradeOver(IsConfirmedAtRestart());
    }

    // This board was switched off in an upgrade that is over on the other one, or is to be ended.
    static bool IsLeftOver() { return !IsUpgrading(g_pstCfgThis) && RPM_IsOnIssuStat(); }
    static bool IsConfirmedAtRestart() { return VersionAtRestart() == NEXT || !Runs(PREVIOUS); }

    // ---- Errands

    template <Version version> Task<uint32_t> StartWith(const DMS_MSG &errand)
    {
        if (uint32_t result = FetchVersions(SendersSoftware(errand)))
            co_return result;
        leader = OtherProcess();
        awaitsCopy = true;
        NoteUpgradeRuns(PREVIOUS);
        RenewWith(version);
        co_await Renew();
        co_await ticker.Next();
        const uint32_t result = co_await Await(
            [] { return g_pstCfgThis && g_pstCfgThis->CompState == CFG_COMP_STATE_ISSU_CONFIG_READY; }, STEP_MS);
        co_return result;
    }

    Task<uint32_t> Follow(std::string software)
    {
        uint32_t result = CFG_OK;
        if (FollowSoftware(software))
            result = co_await Renew();
        co_return result;
    }

    // A component that has not begun to work would go on as it is.
    Task<uint32_t> Renew()
    {
        const uint32_t result = co_await Await([] { return PLT_HaAnswer(PLT_HA_START_WORK, nullptr); }, STEP_MS);
        PLT_HaRenewStandby();
        co_return result;
    }

    // The other board should be the standby then; without it things go on all the same.
    Task<uint32_t> TakeOver(const DMS_MSG &)
    {
        awaitsCopy = false;
        const Lead lead(busy);
        uint32_t result = co_await Await(TakesOrders, STEP_MS);
        if (!result)
            co_await AwaitStandby(OtherProcess());
        if (!result)
            result = co_await LeadOn();
        co_return result;
    }

    template <bool confirmed> Task<uint32_t> Forget(const DMS_MSG &)
    {
        awaitsCopy = false;
        const bool isRenewed = !Runs(PREVIOUS) || g_pstCfgThis->CompState != CFG_COMP_STATE_INIT;
        if (confirmed || IsActive() || !isRenewed || VersionAtRestart() == NO_VERSION) {
            NoteUpgradeOver(confirmed);
            co_return CFG_OK;
        }
        PLT_SysSet("rpm", "issu", "0"); // the versions go when the previous one is installed
        RenewWith(VersionAtRestart());
        const uint32_t result = co_await Renew();
        co_return result;
    }

    // ---- The component

    // A session whose shared lock keeps every commit out, and lets saves and batches through.
    Task<uint32_t> Close(Session &session)
    {
        constexpr CFG_SCRIPT_LOCK_PARA SHARED{.uiTransId = CFG_NO_SCRIPT_LOCK.uiTransId,
                                              .ucType = CFG_SCRIPT_LOCK_SHARE};
        Session::Description description;
        description.user = "upgrade";
        if (uint32_t result = co_await session.Open(description))
            co_return result;
        for (uint32_t waited = 0;; waited += TICK_MS) {
            Reply reply = co_await session.LockForScript(SHARED);
            if (!reply.result || waited >= LOCK_MS)
                co_return reply.result;
            co_await ticker.Next();
        }
    }

    Task<uint32_t> Leave(Session &session)
    {
        uint32_t result = CFG_OK;
        if (session.Id() != CFG_SESSION_NONE)
            result = co_await session.End();
        co_return result;
    }

    // For the next start, as the board's own saves do, if it has a startup file.
    Task<uint32_t> Save(Session &session)
    {
        char file[256] = "";
        if (CFG_GetNextStartupFile(g_pstCfgThis->uiLrID, 0, file, g_pstCfgThis) || !*file)
            co_return CFG_OK;
        for (uint32_t waited = 0;; waited += TICK_MS) {
            Reply reply = co_await session.Act(CFG_ACTION_SAVE, BytesOf(CFG_SAVE_SCHEDULED), CFG_SAVE_FIELD_NUM);
            if (!reply.result || waited >= LOCK_MS) // an automatic save may be in the way
                co_return reply.result;
            co_await ticker.Next();
        }
    }

    Task<uint32_t> Announce(Session &session, CFG_ISSU_STATE state, uint32_t subState = 0)
    {
        const CFG_ISSU_STATE_REC record{state, subState};
        Reply reply = co_await session.Act(CFG_ACTION_ISSU_STATE, BytesOf(record), 2);
        co_return reply.result;
    }

    Task<uint32_t> Announce(CFG_ISSU_STATE state, uint32_t subState = 0)
    {
        Session none(line);
        const uint32_t result = co_await Announce(none, state, subState);
        co_return result;
    }

    // ---- The other board

    // Another process in its place knows nothing of what this board has asked or prepared. 0: nobody is there.
    uint32_t OtherProcess() const { return PLT_ProcessOf(other); }

    void SayStarted()
    {
        OrderOf(*this, IsActive() ? ACTIVE_IS_THERE : STANDBY_IS_THERE, {SoftwareFolder()}).SendTo(other);
    }

    Task<uint32_t> ResultOfOther(Message order)
    {
        Question question = Ask(other, std::move(order));
        Reply reply = co_await question;
        co_return reply.result;
    }

    Task<uint32_t> AskOther(Errand errand) { return AskOther(errand, {SoftwareFolder()}); }

    // Ends without an answer when nobody is left who could give it: that process has gone, or it should have taken
    // over and this board had to come back.
    Task<uint32_t> AskOther(uint8_t type, std::vector<std::string> paths)
    {
        const uint32_t asked = OtherProcess();
        const bool wasActive = IsActive();
        bool hasSteppedDown = false;
        Task<uint32_t> answer = ResultOfOther(OrderOf(*this, type, paths).Take());
        const std::function<bool()> isOver = [&] {
            hasSteppedDown |= wasActive && !IsActive();
            return answer.Done() || OtherProcess() != asked || (hasSteppedDown && IsActive());
        };
        co_await ticker.Until(isOver, 2 * STEP_MS);
        co_return answer.Done() ? answer.Value() : CFG_ERR_BACKUP_GONE_ON_BATCH_BAK;
    }

    Task<uint32_t> AwaitStandby(uint32_t process)
    {
        const std::function<bool()> isOver = [this, process] { return HasStandby() || OtherProcess() != process; };
        const uint32_t result = co_await ticker.Until(isOver, REFILL_MS);
        co_return result || HasStandby() ? result : CFG_ERR_BACKUP_GONE_ON_BATCH_BAK;
    }

    Task<uint32_t> Await(bool (*isSo)(), uint32_t ms)
    {
        const std::function<bool()> test = isSo;
        const uint32_t result = co_await ticker.Until(test, ms);
        co_return result;
    }

    Agent &line;
    const uint32_t other;
    bool busy = false;       // with an order, or what is left to do of one
    uint32_t leader = 0;     // the other board's process that has chosen this board's version
    bool awaitsCopy = false; // the first one with that version
    Ticker ticker;
    Jobs jobs;
};

} // namespace

std::unique_ptr<Partner> MakeUpgradeService(Agent &line, uint32_t board)
{
    return std::make_unique<UpgradeService>(line, board);
}

Asker::Question OrderUpgrade(Asker &asker, UpgradeOrder order, const std::vector<std::string> &models)
{
    return asker.Ask(ServiceOf(LOC_GetLocationID()), OrderOf(asker, static_cast<uint8_t>(order), models).Take());
}

bool IsEndingUpgradeOfLastStart()
{
    return endsLastStart;
}

} // namespace board
