#include "board/partner/upgrade_service.h"

#include <algorithm>

#include "board/host/software.h"
#include "board/host/ticker.h"
#include "board/language/configuration_file.h"
#include "board/partner/agent/session.h"
#include "commit/trial/testrun.h"
#include "file/save/own_save.h"
#include "file/startup/point_base.h"
#include "file/startup/running_store.h"
#include "frame/entry/component_machine.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "ha/partner_connection.h"
#include "ha/upgrade/script_lock.h"
#include "ha/upgrade/upgrade.h"
#include "platform/database/watch.h"
#include "platform/depository/integrity_key.h"
#include "platform/messaging/hand_over.h"
#include "platform/model/point.h"
#include "query/action.h"

namespace board
{
namespace
{

// What the services of the two boards ask of each other, beside the operator's orders.
enum Errand : uint8_t {
    START_UPGRADED = 10, // the standby starts anew with the next version, and answers when its component is ready
    START_TURNED_BACK,   // the same with the previous version
    GO_ON,               // the standby takes over, and leads the upgrade on
    KEEP_VERSION,        // the upgrade is over and was confirmed
    FORGET_VERSION,      // the upgrade is over and was not confirmed: the standby goes back to the previous version
    STANDBY_IS_THERE,    // the standby has started; the active board sends back ACTIVE_IS_THERE
    ACTIVE_IS_THERE,     // the standby compares its software with that of the active board, and does not answer
    ACTIVE_GIVES_UP,     // the same, although the active board has asked for another version before
};

constexpr uint32_t TICK_MS = 250, LOCK_MS = 10000, STEP_MS = 1200000, REFILL_MS = 60000;

constexpr uint16_t BLOCK_PATHS = 1; // an order's models, or an errand's software folder; each ends with a zero

bool endsLastStart = false;
Version versionOfStart = NO_VERSION; // by which this start has decided an upgrade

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

// ---- The component on this board. An upgrade ends it and starts it anew.

bool IsActive()
{
    return g_pstCfgThis && g_pstCfgThis->stBackupCb.HaRole == CFG_HA_ROLE_MASTER;
}

// In an upgrade the component may put off the end of its start until the upgrade is over. It takes orders before that.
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

// No upgrade begins during a trial: it would keep changes that nobody has confirmed.
bool IsOnTrial()
{
    for (const CFG_VR_CTRL_CB &system : ListOf<CFG_VR_CTRL_CB>(g_pstCfgThis->stVrList))
        if (TrialStateOf(system.uiVrID, g_pstCfgThis))
            return true;
    return false;
}

// Whether somebody has chosen a database with another configuration for the next start. Only the running version can
// load that database.
bool IsOtherDatabaseChosen()
{
    char file[256] = "";
    return IsOtherStartChosen(g_pstCfgThis) && !CFG_GetNextStartupFile(g_pstCfgThis->uiLrID, 0, file, g_pstCfgThis) &&
           CFG_IsDbFile(file, g_pstCfgThis);
}

// ---- What is left to do of an upgrade
//
// The active board looks this up whenever an order has ended, and when a board has come or gone. The first row that fits
// is the next step. A board is noted when its settings tell of the upgrade: it has joined it, and may have missed its end.

enum Noted : uint8_t { NOT = 1, NOTED = 2 };
enum Software : uint8_t { OLD = 1, ALIKE = 2, NEW = 4 }; // alike: the upgrade changes no model
enum class Step { NONE, END, END_CONFIRMED, TURN_BACK, AWAIT_CONFIRMATION };

constexpr uint8_t ANY = UINT8_MAX;
constexpr uint8_t AT(uint32_t stateOrVersion)
{
    return static_cast<uint8_t>(1 << stateOrVersion);
}

constexpr struct {
    uint8_t state, noted, runs, startsWith;
    Step step;
} NEXT_STEPS[] = {
    {AT(CFG_ISSU_NONE), NOTED, OLD | ALIKE, AT(NO_VERSION) | AT(PREVIOUS), Step::END},
    {AT(CFG_ISSU_NONE), NOTED, ANY, ANY, Step::END_CONFIRMED},
    {AT(CFG_ISSU_ROLLBACKING), ANY, NEW, ANY, Step::TURN_BACK}, // when there is a standby, which takes over
    {ANY, NOT, ANY, ANY, Step::END},
    {AT(CFG_ISSU_ROLLBACKING), NOTED, OLD | ALIKE, AT(PREVIOUS), Step::END},
    {ANY, NOTED, OLD, AT(PREVIOUS), Step::END},
    {AT(CFG_ISSU_UPGRADING), NOTED, ALIKE | NEW, AT(PREVIOUS), Step::AWAIT_CONFIRMATION},
    {ANY, ANY, ANY, ANY, Step::NONE}, // the operator has the word, or the board's next start
};

Step NextStep()
{
    const uint8_t state = AT(IsUpgrading(g_pstCfgThis) ? g_pstCfgThis->uiIssuState : uint32_t{CFG_ISSU_NONE});
    const uint8_t noted = RPM_IsOnIssuStat() ? NOTED : NOT, startsWith = AT(VersionAtRestart());
    const uint8_t runs = !Runs(PREVIOUS) ? NEW : Runs(NEXT) ? ALIKE : OLD;
    return std::ranges::find_if(NEXT_STEPS,
                                [&](const auto &row) {
                                    return row.state & state && row.noted & noted && row.runs & runs &&
                                           row.startsWith & startsWith;
                                })
        ->step;
}

bool NeedsStandby()
{
    return IsActive() && NextStep() == Step::TURN_BACK;
}

// ---- This board's settings

void NoteUpgradeOver(bool confirmed)
{
    ForgetVersions();
    CFG_CleanIssuTmpFile(g_pstCfgThis);
    if (confirmed)
        PLT_SysSet("rpm", "upgrade_flag", "1");
    PLT_SysSet("rpm", "issu", "0");
    ChooseAgain(g_pstCfgThis);
}

// While this object lives, this board carries out a step of an upgrade: no other order begins, and nothing else makes
// the boards change places.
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
        versionOfStart = endsLastStart && Runs(PREVIOUS) != Runs(NEXT) ? VersionAtRestart() : NO_VERSION;
        GoOn();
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
            {KEEP_VERSION, &UpgradeService::EndOnStandby<true>},
            {FORGET_VERSION, &UpgradeService::EndOnStandby<false>},
        };
        HAF_PARTNER_INFO partner{};
        if (HAF_GetPartnerInfo(&message, &partner) == CFG_OK)
            return partner.uiStatus == CFG_STATUS_UP && !NeedsStandby() ? void() : GoOn();
        if (message.ucMsgType >= STANDBY_IS_THERE && message.ucMsgType <= ACTIVE_GIVES_UP)
            PLT_NoteOtherBoard((SendersSoftware(message) + "/..").c_str());
        if (message.ucMsgType == STANDBY_IS_THERE)
            return IsActive() ? SayStarted() : void();
        if (message.ucMsgType == ACTIVE_GIVES_UP)
            leader = 0;
        if (message.ucMsgType == ACTIVE_IS_THERE || message.ucMsgType == ACTIVE_GIVES_UP)
            return leader == OtherProcess() ? void() : jobs.Start(TakeSoftwareOfActive(SendersSoftware(message)));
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
            GoOn();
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
        uint32_t result = co_await LockOutCommits(session);
        if (!result && IsOnTrial())
            result = CFG_ERR_IS_TESTRUN;
        if (!result && PLT_DmDoPointsWait()) // an upgrade takes what runs along, and gives up what waits
            result = CFG_ERR_OP_TYPE_INVALID;
        if (!result && !PathsIn(request).empty() && IsOtherDatabaseChosen())
            result = CFG_ERR_INVLID_MIM_VER;
        if (!result)
            result = co_await Save(session);
        if (!result)
            result = PrepareVersions(PathsIn(request));
        if (!result && !alone && !HasRoomToStart(NEXT)) { // this board could not be filled when it is the standby
            ForgetVersions();
            result = PLT_ERR_DISK_FULL;
        }
        if (!result) {
            NoteUpgradeRuns(alone ? NEXT : PREVIOUS);
            // A board without a standby gets the next version at its next start. A standby that is put in before that
            // starts with the running version.
            result = co_await Announce(session, CFG_ISSU_UPGRADING, alone ? 0 : uint32_t{CFG_ISSU_SUB_STANDBY_FIRST});
            if (!result && !alone)
                result = co_await RenewStandby(NEXT);
            if (!result && !alone)
                result = co_await Announce(session, CFG_ISSU_UPGRADING, CFG_ISSU_SUB_STANDBY_SERVES);
            if (result)
                co_await End(session, false);
        }
        co_await EndSession(session);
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

    // ---- The steps of the orders on the active board

    // A board with the new version needs the standby for it. Without one it is done as soon as there is one, and that is no
    // failure.
    Task<uint32_t> TurnBack()
    {
        bool handsOver = (g_pstCfgThis->uiIssuState == CFG_ISSU_WAIT_CONFIRM || !Runs(PREVIOUS)) && HasStandby();
        uint32_t failed = CFG_OK;
        if (handsOver && !Runs(PREVIOUS)) {
            failed = co_await Announce(CFG_ISSU_UPGRADING, CFG_ISSU_SUB_STANDBY_FIRST);
            if (!failed)
                failed = co_await RenewStandby(PREVIOUS);
            handsOver = !failed;
            if (failed) // it may obey later, and could take no copy of what runs here
                OrderOf(*this, ACTIVE_GIVES_UP, {SoftwareFolder()}).SendTo(other);
        }
        uint32_t result = co_await Announce(CFG_ISSU_ROLLBACKING);
        if (result)
            co_return result;
        if (!handsOver && !Runs(PREVIOUS))
            co_return failed == CFG_ERR_BACKUP_GONE_ON_BATCH_BAK ? CFG_OK : failed;
        RestartWith(PREVIOUS); // a board that was alone would get the next one
        if (handsOver)
            result = co_await HandOver(PREVIOUS);
        else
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

    // The other board takes over, and this board starts anew with that version as the standby. If the other board fails
    // to take over, this board starts as the active one, with the version and the database from before the upgrade.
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

    // A switch-over in an upgrade numbers the configurations anew, so commits can build only on a new save. The lock
    // keeps commits out until the board has been saved.
    Task<uint32_t> End(bool confirmed)
    {
        Session session(line);
        uint32_t result = co_await LockOutCommits(session);
        if (!result)
            result = co_await End(session, confirmed);
        co_await EndSession(session);
        co_return result;
    }

    Task<uint32_t> End(Session &session, bool confirmed)
    {
        uint32_t result = CFG_OK;
        if (VersionAtRestart() != NO_VERSION) // what follows lets commits in, and deletes the points of those before
            result = KeepForRestart(confirmed ? NEXT : PREVIOUS);
        // Without room for that, an upgrade that a start has ended is over, too: the start has kept everything.
        if (result && IsReady() && !IsUpgrading(g_pstCfgThis) && HoldsStoreWhatRuns(g_pstCfgThis)) {
            NoteUpgradeOver(confirmed);
            co_await AskOther(confirmed ? KEEP_VERSION : FORGET_VERSION);
            co_return CFG_OK;
        }
        if (result)
            co_return result;
        if (g_pstCfgThis->uiIssuState == CFG_ISSU_UPGRADING)
            result = co_await Announce(session, confirmed ? CFG_ISSU_WAIT_CONFIRM : CFG_ISSU_ROLLBACKING);
        if (!result)
            result = co_await Announce(session, CFG_ISSU_NONE);
        if (result)
            co_return result;
        result = co_await Await(IsReady, STEP_MS);
        if (!result)
            result = co_await Save(session);
        if (result && DoesNextStartContinue(g_pstCfgThis)) // from the store
            result = CFG_OK;
        NoteUpgradeOver(confirmed);
        co_await AskOther(confirmed ? KEEP_VERSION : FORGET_VERSION);
        co_return result;
    }

    // ---- What is left to do of an upgrade

    // Called when an order has ended, when the other board has died or come back, and when this board has started.
    void GoOn()
    {
        hasNews = true;
        if (!goesOn)
            jobs.Start(DoWhatIsLeft());
    }

    // The active board does the steps that are left, if there are any. One that fails is tried again for as long as it
    // takes: the disk may be full, or somebody may have locked the configuration.
    Task<uint32_t> DoWhatIsLeft()
    {
        const std::function<bool()> isNews = [this] { return hasNews; };
        goesOn = true;
        uint32_t result = CFG_OK;
        while (hasNews || result) {
            if (result)
                co_await ticker.Until(isNews, LOCK_MS);
            hasNews = false;
            while (!IsNothingLeft() && !IsLeftWithoutCopy() &&
                   (!TakesOrders() || busy || (NeedsStandby() && !HasStandby())))
                co_await ticker.Next();
            if (IsNothingLeft())
                break;
            if (IsLeftWithoutCopy()) {
                RenewWith(VersionAtRestart());
                PLT_HaComeBack();
                hasNews = true;
                co_await ticker.Next();
                continue;
            }
            const Lead lead(busy);
            result = co_await DoNextStep();
            endsLastStart = false; // if it has failed, what is committed builds on the database of the upgrade
        }
        endsLastStart = goesOn = false;
        co_return result;
    }

    // Whether the active board has died before this board had its copy of the running configuration, so that it cannot
    // take over. But it has the configuration from before the upgrade, and nobody could commit since.
    bool IsLeftWithoutCopy() const
    {
        uint32_t refused = CFG_OK;
        return hasJoined && RPM_IsOnIssuStat() && !IsActive() && PLT_HaAnswer(PLT_HA_PROMPT_PRIMARY, &refused) &&
               refused;
    }

    static bool IsNothingLeft()
    {
        const bool isStandby = !IsActive() && PLT_IsElsewhere(PLT_CFG_PID);
        return isStandby || !(RPM_IsOnIssuStat() || (g_pstCfgThis && IsUpgrading(g_pstCfgThis)));
    }

    Task<uint32_t> DoNextStep()
    {
        uint32_t result = CFG_OK;
        switch (const Step step = NextStep()) {
        case Step::END:
        case Step::END_CONFIRMED:
            result = co_await End(step == Step::END_CONFIRMED);
            break;
        case Step::TURN_BACK:
            result = co_await TurnBack();
            break;
        case Step::AWAIT_CONFIRMATION:
            result = co_await Announce(CFG_ISSU_WAIT_CONFIRM);
            break;
        case Step::NONE:
            break;
        }
        co_return result;
    }

    // The standby has a copy of the running configuration now. From this moment its next start must not go back to what
    // was there before it joined or before the upgrade, or it would lose all commits since.
    void OnCopyEnded()
    {
        if (IsActive() || g_pstCfgThis->ucOldStandby || IsRenewalAhead())
            return;
        if (VersionAtRestart() == OWN)
            ForgetVersions();
        if (!IsUpgrading(g_pstCfgThis) && RPM_IsOnIssuStat())
            NoteUpgradeOver(NextStep() == Step::END_CONFIRMED);
    }

    // ---- What the other board asks

    template <Version version> Task<uint32_t> StartWith(const DMS_MSG &errand)
    {
        if (uint32_t result = FetchVersions(SendersSoftware(errand)))
            co_return result;
        if (!HasRoomToStart(version))
            co_return PLT_ERR_DISK_FULL;
        leader = OtherProcess();
        NoteUpgradeRuns(PREVIOUS);
        RenewWith(version);
        co_await Renew();
        co_await ticker.Next();
        if (!g_pstCfgThis) { // some models pass all checks, and the component refuses them
            RenewWith(PREVIOUS);
            PLT_HaRenewStandby();
            co_await ticker.Next();
            co_return CFG_ERR_INVLID_MIM_VER;
        }
        if (!Runs(version)) // something else has taken the room meanwhile
            co_return PLT_ERR_DISK_FULL;
        const uint32_t result = co_await Await(
            [] { return g_pstCfgThis && g_pstCfgThis->CompState == CFG_COMP_STATE_ISSU_CONFIG_READY; }, STEP_MS);
        co_return result;
    }

    // Starts the standby anew if the active board has other software. When both boards have started as the active one,
    // one of them is about to become the standby.
    Task<uint32_t> TakeSoftwareOfActive(std::string software)
    {
        const uint32_t active = OtherProcess();
        const std::function<bool()> isOver = [this, active] {
            return IsActive() || OtherProcess() != active || leader == active; // it may have chosen another one since
        };
        if (co_await Await([] { return !IsActive() && !IsRenewalAhead(); }, LOCK_MS)) {
            SayStarted();
            co_return CFG_OK;
        }
        uint32_t result = CFG_OK;
        while (!isOver() && !HasSoftwareOf(software)) {
            result = FollowSoftware(software);
            if (!result)
                result = co_await Renew();
            if (!result)
                result = co_await Await([] { return !IsRenewalAhead(); }, LOCK_MS);
            if (!HasSoftwareOf(software))
                co_await ticker.Until(isOver, LOCK_MS); // there is no room for it yet, or only to put it aside
        }
        co_return result;
    }

    // Starts the component of the standby anew. That works only after the component has begun to work.
    Task<uint32_t> Renew()
    {
        const uint32_t result = co_await Await([] { return PLT_HaAnswer(PLT_HA_START_WORK, nullptr); }, STEP_MS);
        PLT_HaRenewStandby();
        co_return result;
    }

    // The upgrade goes on whether or not the other board becomes the standby in time.
    Task<uint32_t> TakeOver(const DMS_MSG &)
    {
        const Lead lead(busy);
        uint32_t result = co_await Await(TakesOrders, STEP_MS);
        if (!result)
            co_await AwaitStandby(OtherProcess());
        if (!result)
            result = co_await DoNextStep();
        co_return result;
    }

    template <bool confirmed> Task<uint32_t> EndOnStandby(const DMS_MSG &errand)
    {
        const uint32_t result = co_await LeaveUpgrade(confirmed);
        leader = 0;
        jobs.Start(TakeSoftwareOfActive(SendersSoftware(errand))); // it may have obeyed late, or come back meanwhile
        co_return result;
    }

    Task<uint32_t> LeaveUpgrade(bool confirmed)
    {
        if (VersionAtRestart() == OWN) // it has joined with the active board's version, and has no part in the upgrade
            co_return CFG_OK;
        const bool isRenewed = !Runs(PREVIOUS) || g_pstCfgThis->CompState != CFG_COMP_STATE_INIT;
        if (confirmed || IsActive() || !isRenewed || VersionAtRestart() == NO_VERSION) {
            NoteUpgradeOver(confirmed);
            co_return CFG_OK;
        }
        PLT_SysSet("rpm", "issu", "0"); // the start with the previous version deletes the prepared versions
        RenewWith(VersionAtRestart());
        const uint32_t result = co_await Renew();
        co_return result;
    }

    // ---- The component

    void NoteUpgradeRuns(Version atRestart)
    {
        hasJoined = true;
        PLT_SysSet("rpm", "issu", "1");
        RestartWith(atRestart);
    }

    // Opens the session and takes a shared lock, which keeps every commit out and lets saves and batches through.
    Task<uint32_t> LockOutCommits(Session &session)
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

    Task<uint32_t> EndSession(Session &session)
    {
        uint32_t result = CFG_OK;
        if (session.Id() != CFG_SESSION_NONE)
            result = co_await session.End();
        co_return result;
    }

    // Saves the board for its next start as a scheduled save does. A board without a startup file is not saved.
    Task<uint32_t> Save(Session &session)
    {
        char file[256] = "";
        if (CFG_GetNextStartupFile(g_pstCfgThis->uiLrID, 0, file, g_pstCfgThis) || !*file)
            co_return CFG_OK;
        for (uint32_t waited = 0;; waited += TICK_MS) {
            Reply reply = co_await session.Act(CFG_ACTION_SAVE, BytesOf(CFG_SAVE_SCHEDULED), CFG_SAVE_FIELD_NUM);
            const bool isFull = reply.result == PLT_ERR_DISK_FULL || reply.result == CFG_ERR_NOT_ENOUGH_DISK_SPACE;
            if (!reply.result || isFull || waited >= LOCK_MS) // an automatic save may be in the way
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

    // Which process serves on the other board; 0: none. A new process knows nothing of what this board has asked.
    uint32_t OtherProcess() const { return PLT_ProcessOf(other); }

    void SayStarted()
    {
        OrderOf(*this, IsActive() ? ACTIVE_IS_THERE : STANDBY_IS_THERE, {SoftwareFolder()}).SendTo(other);
    }

    Task<uint32_t> ResultOfOther(Message order)
    {
        Question question = Ask(other, std::move(order));
        Reply reply = co_await question;
        co_return reply.result == PLT_ERR_NO_RECEIVER ? CFG_ERR_BACKUP_GONE_ON_BATCH_BAK : reply.result;
    }

    Task<uint32_t> AskOther(Errand errand) { return AskOther(errand, {SoftwareFolder()}); }

    // Waits for the answer, and gives up when none can come any more: the asked process has gone or hangs, or the other board
    // has failed to take over and this board is the active one again.
    Task<uint32_t> AskOther(uint8_t type, std::vector<std::string> paths)
    {
        const uint32_t asked = OtherProcess();
        const bool wasActive = IsActive(), stepsDown = IsRenewalAhead();
        bool hasSteppedDown = false;
        Task<uint32_t> answer = ResultOfOther(OrderOf(*this, type, paths).Take());
        const std::function<bool()> isOver = [&] {
            hasSteppedDown |= wasActive && (!IsActive() || (stepsDown && !IsRenewalAhead())); // and may be back at once
            return answer.Done() || OtherProcess() != asked || PLT_HaHangs() || (hasSteppedDown && IsActive());
        };
        co_await ticker.Until(isOver, 2 * STEP_MS);
        co_return answer.Done() ? answer.Value() : CFG_ERR_BACKUP_GONE_ON_BATCH_BAK;
    }

    Task<uint32_t> AwaitStandby(uint32_t process)
    {
        const std::function<bool()> isOver = [this, process] {
            return HasStandby() || !process || OtherProcess() != process;
        };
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
    bool busy = false;      // this board carries out a step of an upgrade
    bool goesOn = false;    // DoWhatIsLeft is at work
    bool hasNews = false;   // which it has not looked at
    uint32_t leader = 0;    // the process of the other board that has chosen the version of this board
    bool hasJoined = false; // this process has been in the upgrade since it began, and would know of its end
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

const char *NoteOnUpgrade()
{
    return versionOfStart == NEXT       ? "The upgrade is done: the new version of the product runs.\n"
           : versionOfStart == PREVIOUS ? "The upgrade is turned back: the old version of the product runs.\n"
                                        : "";
}

} // namespace board
