#include "board/host/product.h"

#include <filesystem>
#include <utility>

#include "board/host/ticker.h"
#include "board/partner/agent/session.h"
#include "frame/entry/component_machine.h"
#include "frame/state/local_data.h"
#include "query/action.h"
#include "restore/database/device_database.h"
#include "restore/database/own_database.h"
#include "restore/dcn.h"
#include "restore/replay/device_restore.h"
#include "restore/source/chain.h"

namespace board
{
namespace
{

constexpr uint32_t PRODUCT = 0x7F1; // as a type of component
constexpr uint32_t LOOK_MS = 100, LONGEST_MS = 7200000;
uint32_t restoreMode = CFG_DCN_NORMAL;
bool isModeWritten = false; // "restore_mode" still has it

class Product : public Partner
{
public:
    explicit Product(Agent &agent) : Partner(PRODUCT), agent(agent) { jobs.Start(Start()); }

private:
    void Handle(const DMS_MSG &message) override { Refuse(message); }

    // Most starts need none of it.
    Task<uint32_t> Start()
    {
        const uint32_t policy = g_pstCfgThis->CurrStartupPolicy;
        uint32_t result = CFG_OK;
        if (policy == CFG_STARTUP_SMALLSYS_NORMAL || policy == CFG_STARTUP_SMALLSYS_BUILDRUN)
            result = co_await RestoreDevices();
        if (!result && OffersSecondRestore())
            result = co_await TellWhen(CFG_COMP_STATE_DATA_READY, CFG_ACTION_PDT_INIT_OVER, BytesOf(NOTHING));
        if (!result && CFG_IsSupportDeviceDat(g_pstCfgThis))
            result = co_await KeepDefaults();
        co_return result;
    }

    // This board has no devices to wait for.
    Task<uint32_t> RestoreDevices()
    {
        static constexpr CFG_DEVICE_RESTORE_REC BEGIN{1}, END{0};
        uint32_t result = co_await TellWhen(CFG_COMP_STATE_SMALLSYS_RUNNING, CFG_ACTION_DEVICE_RESTORE, BytesOf(BEGIN));
        if (!result)
            result = co_await TellWhen(CFG_COMP_STATE_DEVICE_RESTORE, CFG_ACTION_DEVICE_RESTORE, BytesOf(END));
        if (!result && g_pstCfgThis->stPolicy.ucPdtStartup == CFG_PDT_ENDS_DEVICE_RESTORE)
            result = co_await TellWhen(CFG_COMP_STATE_DEVICE_RESTORE, CFG_ACTION_PDT_INIT_OVER, BytesOf(NOTHING));
        co_return result;
    }

    // The default configuration as a database, before anybody has changed it: the first build-run waits for that.
    Task<uint32_t> KeepDefaults()
    {
        static constexpr CFG_SAVE_REC SAVE{.szFileName = "device.dat", .ucSaveType = CFG_SAVE_DEVICE_DATA};
        uint32_t result = co_await Reach(CFG_COMP_STATE_DATA_READY);
        if (!result && CFG_NeedSaveDeviceDat(g_pstCfgThis) && g_pstCfgThis->CurrStartupPolicy != CFG_STARTUP_NORMAL_DB)
            result = co_await TellWhen(CFG_COMP_STATE_DATA_READY, CFG_ACTION_SAVE, BytesOf(SAVE), CFG_SAVE_FIELD_NUM);
        Writer(agent.Id(), CFG_CFGI_DATA_READY, 0, agent.NextTransNo()).Result(CFG_OK).SendTo(agent.Component());
        co_return result;
    }

    Task<uint32_t> Reach(uint16_t state)
    {
        const std::function<bool()> isReached = [state] { return g_pstCfgThis && g_pstCfgThis->CompState == state; };
        co_return co_await ticker.Until(isReached, LONGEST_MS);
    }

    // Again, for as long as the component is busy.
    Task<uint32_t> TellWhen(uint16_t state, uint32_t action, Bytes record, uint32_t fields = 1)
    {
        for (;;) {
            uint32_t result = co_await Reach(state);
            if (!result)
                result = co_await Tell(action, record, fields);
            if (result != CFG_ERR_SYSTEM_BUSY && result != CFG_ERR_RESERVEDD) {
                CMF_Diag(Id(), result, "Product action 0x%08x.", action);
                co_return result == CFG_INFO_2ND_RESTORE_NONE ? CFG_OK : result;
            }
            co_await ticker.Next();
        }
    }

    Task<uint32_t> Tell(uint32_t action, Bytes record, uint32_t fields)
    {
        Session session(agent);
        const Session::Description description{.user = "_product_"};
        if (uint32_t result = co_await session.Open(description))
            co_return result;
        const Reply reply = co_await session.Act(action, record, fields);
        co_await session.End();
        co_return reply.result;
    }

    static constexpr uint32_t NOTHING = 0;
    Agent &agent;
    Ticker ticker{*this, LOOK_MS};
    Jobs jobs;
};

// A translator has no board's database to ask: it reads the base information beside its run folder.
void GiveBaseInformation()
{
    namespace fs = std::filesystem;
    char root[256] = "";
    QEB_GetCommonRootPath(root, sizeof root);
    const fs::path run = root, beside = run.parent_path() / "data";
    std::error_code failed; // the construction says so
    fs::create_directory(beside, failed);
    fs::copy_file(run / "data" / CFG_BASEINFO_DB_NAME, beside / CFG_BASEINFO_DB_NAME,
                  fs::copy_options::overwrite_existing, failed);
}

} // namespace

void PrepareStart()
{
    restoreMode = PLT_SysNumber("sys", "restore_mode", CFG_DCN_NORMAL);
    isModeWritten = restoreMode != CFG_DCN_NORMAL;
    if (DMF_IsCfgTransMode())
        GiveBaseInformation();
}

// What the active board gives up is in its files until the next start's database is made.
void EndStart()
{
    if (restoreMode != CFG_DCN_DELETE || !IsActiveBoard(g_pstCfgThis))
        EndRestoreMode();
}

// The component may be constructed again in this process, and then nothing is to be deleted.
void EndRestoreMode()
{
    if (std::exchange(isModeWritten, false))
        PLT_SysSet("sys", "restore_mode", "0");
    if (restoreMode != CFG_DCN_PROTECT)
        restoreMode = CFG_DCN_NORMAL;
}

bool KeepsOnlyManagementNetwork()
{
    return restoreMode == CFG_DCN_PROTECT || restoreMode == CFG_DCN_DELETE;
}

bool OffersSecondRestore()
{
    return g_pstCfgThis && !DMF_IsCfgTransMode() && InitOverStarts2ndRestore(g_pstCfgThis);
}

std::unique_ptr<Partner> MakeProduct(Agent &agent)
{
    return std::make_unique<Product>(agent);
}

} // namespace board

uint32_t QEB_GetCfgRestoreMode(uint32_t *puiMode)
{
    *puiMode = board::restoreMode;
    return CFG_OK;
}
