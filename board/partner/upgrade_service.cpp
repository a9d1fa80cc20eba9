#include "board/partner/upgrade_service.h"

#include "board/host/ticker.h"
#include "board/language/configuration_file.h"
#include "board/partner/agent/session.h"
#include "frame/entry/component_machine.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/script_lock.h"
#include "ha/upgrade/upgrade.h"
#include "query/action.h"

namespace board
{
namespace
{

// What one board's service has the other's do, beside the operator's orders.
enum Errand : uint8_t {
    START_UPGRADED = 10, // the standby; answered when it is filled
    GO_ON_UPGRADED,      // it is about to become active, and to wait for the confirmation
    GO_ON_AS_BEFORE,     // it is about to become active, and to end the upgrade
    START_AS_BEFORE,     // the standby of an upgrade that has failed
    KEEP_VERSION,        // the upgrade is over, confirmed ...
    FORGET_VERSION,      // ... or not
    ARE_YOU_THERE,       // not answered
};

constexpr uint32_t TICK_MS = 250, LOCK_MS = 10000, STEP_MS = 1200000, REFILL_MS = 60000;

uint32_t ServiceOf(uint32_t board)
{
    return PLT_MakeCid(PLT_TYPE_UPGRADE, board, 1);
}

Message OrderOf(Asker &asker, uint8_t type)
{
    return Writer(asker.Id(), type, CFG_SESSION_NONE, asker.NextTransNo()).Take();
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

uint32_t WriteUpgradeDatabase()
{
    char path[256] = "";
    if (uint32_t result = CFG_MakeStartupFullPath(g_pstCfgThis->uiLrID, 0, CFG_ISSU_DB_FILE, path, g_pstCfgThis))
        return result;
    return PLT_StoreSave(Running().db, path);
}

// ---- This board's settings

void NoteUpgradeRuns()
{
    PLT_SysSet("rpm", "issu", "1");
}

void NoteUpgradeOver(bool confirmed)
{
    CFG_CleanIssuTmpFile(g_pstCfgThis);
    if (confirmed)
        PLT_SysSet("rpm", "upgrade_flag", "1");
    PLT_SysSet("rpm", "issu", "0");
}

class UpgradeService : public Asker
{
public:
    UpgradeService(Agent &line, uint32_t board)
        : Asker(PLT_TYPE_UPGRADE, board << 8 | 1), line(line), other(ServiceOf(PLT_OtherBoard(board))),
          ticker(*this, TICK_MS)
    {
        if (RPM_IsOnIssuStat())
            jobs.Start(EndAfterRestart());
    }

private:
    using Work = Task<uint32_t> (UpgradeService::*)();

    void HandleRequest(const DMS_MSG &message) override
    {
        constexpr struct {
            uint8_t type;
            Work work;
        } TABLE[] = {
            {static_cast<uint8_t>(UpgradeOrder::START), &UpgradeService::Start},
            {static_cast<uint8_t>(UpgradeOrder::CONFIRM), &UpgradeService::Confirm},
            {static_cast<uint8_t>(UpgradeOrder::ABORT), &UpgradeService::Abort},
            {START_UPGRADED, &UpgradeService::StartUpgraded},
            {GO_ON_UPGRADED, &UpgradeService::GoOnUpgraded},
            {GO_ON_AS_BEFORE, &UpgradeService::GoOnAsBefore},
            {START_AS_BEFORE, &UpgradeService::StartAsBefore},
            {KEEP_VERSION, &UpgradeService::Forget<true>},
            {FORGET_VERSION, &UpgradeService::Forget<false>},
        };
        if (message.ucMsgType == ARE_YOU_THERE || CMF_GetTransType(&message) != CFG_MSGTRANS_TYPE_ORG_REQ)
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
            result = co_await (this->*work)();
        } else if (!IsActive() && DMS_MsgSendCidGet(request.get()) != other) {
            result = co_await AskOther(request->ucMsgType);
        } else if (!TakesOrders()) {
            result = CFG_ERR_SYSTEM_NOT_READY;
        } else if (!std::exchange(busy, true)) {
            result = co_await (this->*work)();
            busy = false;
        }
        Answer(*request, result).Send();
        co_return result;
    }

    // ---- The operator's orders

    Task<uint32_t> Start()
    {
        if (IsUpgrading(g_pstCfgThis))
            co_return CFG_ERR_SYSTEM_ON_ISSU;
        const bool alone = !IsOtherThere();
        if (!alone && !HasStandby())
            co_return CFG_ERR_SYSTEM_NOT_READY;
        Session session(line);
        uint32_t result = co_await Close(session);
        if (!result)
            result = co_await Save(session);
        if (!result)
            result = co_await Announce(session, CFG_ISSU_UPGRADING, CFG_ISSU_SUB_STANDBY_FIRST);
        if (!result)
            result = WriteUpgradeDatabase();
        if (!result)
            NoteUpgradeRuns();
        if (!result && !alone)
            result = co_await UpgradeStandby(session);
        if (result && IsUpgrading(g_pstCfgThis))
            co_await TurnBackHere(session);
        co_await Leave(session);
        if (result || alone)
            co_return result;
        PLT_HaSwitch();
        result = co_await AskOther(GO_ON_UPGRADED);
        co_return result;
    }

    Task<uint32_t> Confirm()
    {
        if (!IsUpgrading(g_pstCfgThis) || g_pstCfgThis->uiIssuState == CFG_ISSU_ROLLBACKING)
            co_return CFG_ERR_OP_TYPE_INVALID;
        const uint32_t result = co_await End(true);
        co_return result;
    }

    Task<uint32_t> Abort()
    {
        if (!IsUpgrading(g_pstCfgThis))
            co_return CFG_ERR_OP_TYPE_INVALID;
        const bool hasSwitched = g_pstCfgThis->uiIssuState == CFG_ISSU_WAIT_CONFIRM;
        uint32_t result = co_await Announce(CFG_ISSU_ROLLBACKING);
        if (!result && hasSwitched && HasStandby()) {
            PLT_HaSwitch();
            result = co_await AskOther(GO_ON_AS_BEFORE);
        } else if (!result) {
            result = co_await End(false);
        }
        co_return result;
    }

    // ---- Their steps on the active board

    Task<uint32_t> UpgradeStandby(Session &session)
    {
        uint32_t result = co_await AskOther(START_UPGRADED);
        if (!result)
            result = co_await Await(HasStandby, REFILL_MS);
        if (!result)
            result = co_await Announce(session, CFG_ISSU_UPGRADING, CFG_ISSU_SUB_STANDBY_SERVES);
        co_return result;
    }

    Task<uint32_t> TurnBackHere(Session &session)
    {
        co_await Announce(session, CFG_ISSU_ROLLBACKING);
        const uint32_t result = co_await Announce(session, CFG_ISSU_NONE);
        NoteUpgradeOver(false);
        co_await AskOther(START_AS_BEFORE);
        co_return result;
    }

    // A switch-over in an upgrade lets the configuration's numbers begin anew, so commits can build
    // only on a new save. The lock keeps them waiting until that is there.
    Task<uint32_t> End(bool confirmed)
    {
        Session session(line);
        uint32_t result = co_await Close(session);
        if (!result && confirmed && g_pstCfgThis->uiIssuState == CFG_ISSU_UPGRADING)
            result = co_await Announce(session, CFG_ISSU_WAIT_CONFIRM);
        if (!result)
            result = co_await Announce(session, CFG_ISSU_NONE);
        if (!result) {
            result = co_await Await(IsReady, STEP_MS);
            if (!result)
                result = co_await Save(session);
            NoteUpgradeOver(confirmed);
            co_await AskOther(confirmed ? KEEP_VERSION : FORGET_VERSION);
        }
        co_await Leave(session);
        co_return result;
    }

    // The board was switched off in an upgrade. Alone, it has started from the upgrade's database.
    Task<uint32_t> EndAfterRestart()
    {
        const uint32_t result = co_await Await(
            [] { return IsReady() || (g_pstCfgThis && !IsActive() && !g_pstCfgThis->ucOldStandby); }, STEP_MS);
        if (result || IsUpgrading(g_pstCfgThis))
            co_return result;
        Task<uint32_t> end = IsActive() ? End(true) : Forget<false>();
        const uint32_t ended = co_await end;
        co_return ended;
    }

    // ---- Errands

    Task<uint32_t> StartUpgraded()
    {
        NoteUpgradeRuns();
        PLT_HaRenewStandby();
        co_await ticker.Next();
        const uint32_t result = co_await Await(
            [] { return g_pstCfgThis && g_pstCfgThis->CompState == CFG_COMP_STATE_ISSU_CONFIG_READY; }, STEP_MS);
        co_return result;
    }

    Task<uint32_t> StartAsBefore()
    {
        NoteUpgradeOver(false);
        PLT_HaRenewStandby();
        co_return CFG_OK;
    }

    Task<uint32_t> GoOnUpgraded()
    {
        uint32_t result = co_await AwaitSwitchOver();
        if (!result)
            result = co_await Announce(CFG_ISSU_WAIT_CONFIRM);
        co_return result;
    }

    Task<uint32_t> GoOnAsBefore()
    {
        uint32_t result = co_await AwaitSwitchOver();
        if (!result)
            result = co_await End(false);
        co_return result;
    }

    template <bool confirmed> Task<uint32_t> Forget()
    {
        NoteUpgradeOver(confirmed);
        co_return CFG_OK;
    }

    // The other board should be the standby again; without it things go on all the same.
    Task<uint32_t> AwaitSwitchOver()
    {
        const uint32_t result = co_await Await(TakesOrders, STEP_MS);
        if (!result)
            co_await Await(HasStandby, REFILL_MS);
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

    // Into the file of the next start, if there is one.
    Task<uint32_t> Save(Session &session)
    {
        char file[256] = "";
        if (CFG_GetNextStartupFile(g_pstCfgThis->uiLrID, 0, file, g_pstCfgThis) || !*file)
            co_return CFG_OK;
        const std::string name = file;
        for (uint32_t waited = 0;; waited += TICK_MS) {
            Reply reply = co_await session.Save(name);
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

    Task<uint32_t> Announce(CFG_ISSU_STATE state)
    {
        Session none(line);
        const uint32_t result = co_await Announce(none, state);
        co_return result;
    }

    // ---- The other board

    bool IsOtherThere() { return Writer(Id(), ARE_YOU_THERE, CFG_SESSION_NONE, NextTransNo()).SendTo(other) == CFG_OK; }

    Task<uint32_t> ResultOfOther(uint8_t type)
    {
        Question question = Ask(other, OrderOf(*this, type));
        Reply reply = co_await question;
        co_return reply.result;
    }

    Task<uint32_t> AskOther(uint8_t type)
    {
        Task<uint32_t> answer = ResultOfOther(type);
        const std::function<bool()> isOver = [&] { return answer.Done() || !IsOtherThere(); };
        co_await ticker.Until(isOver, 2 * STEP_MS);
        co_return answer.Done() ? answer.Value() : CFG_ERR_BACKUP_GONE_ON_BATCH_BAK;
    }

    Task<uint32_t> Await(bool (*isSo)(), uint32_t ms)
    {
        const std::function<bool()> test = isSo;
        const uint32_t result = co_await ticker.Until(test, ms);
        co_return result;
    }

    Agent &line;
    const uint32_t other;
    bool busy = false; // with an order
    Ticker ticker;
    Jobs jobs;
};

} // namespace

std::unique_ptr<Partner> MakeUpgradeService(Agent &line, uint32_t board)
{
    return std::make_unique<UpgradeService>(line, board);
}

Asker::Question OrderUpgrade(Asker &asker, UpgradeOrder order)
{
    return asker.Ask(ServiceOf(LOC_GetLocationID()), OrderOf(asker, static_cast<uint8_t>(order)));
}

} // namespace board
