#include "board/partner/adm/adm_smoothing.h"

#include "board/language/configuration_file.h"
#include "frame/entry/component_machine.h"
#include "frame/message/response.h"
#include "frame/state/domain.h"
#include "frame/state/local_data.h"
#include "frame/state/product_hook.h"
#include "ha/smoothing/smoothing_action.h"
#include "ha/smoothing/smoothing_timer.h"
#include "ha/verification/location_verification.h"

namespace board
{
namespace
{

constexpr uint32_t APPLICATION = PLT_MakeCid(PLT_TYPE_APPCFG, 0, 1);
constexpr uint32_t ROUND_MS = 5000, TAKE_OVER_MS = 3600000;
constexpr uint32_t BEGUN = 0, DONE = 100; // per cent

// Every location's application owns all classes of the product.
uint64_t CodeOfObjects(uint32_t rdb, uint32_t = 0)
{
    uint64_t code = 0;
    for (const MIM_CLASS_INFO *info : Classes())
        if (IsOfProduct(info->uiCid))
            ForEachRow({rdb}, *info, [&](model::Row row) { code += CodeOfObject(info->uiCid, row.Values()); });
    return code;
}

void SetLocation(CFG_LOCATION_LIFE life, bool differs)
{
    const std::string value =
        std::to_string(LOC_GetLocationID()) + "," + std::to_string(life) + "," + std::to_string(differs);
    PLT_DepSet("location", CFG_SESSION_NONE, value.c_str());
}

bool IsActive()
{
    return g_pstCfgThis && g_pstCfgThis->stBackupCb.HaRole == CFG_HA_ROLE_MASTER;
}

// A commit has told the application already, or has still to.
bool IsChanging(uint32_t configId)
{
    const CFG_VR_CTRL_CB *domain = CFG_GetLrCtrlCB(g_pstCfgThis->uiLrID, 0, g_pstCfgThis);
    return g_pstCfgThis->uiConfigID != configId || (domain && domain->stCfgLock.usExclusiveNum);
}

uint32_t AppendSmoothing(CFG_BAK_TRANS *batch, void *, CFG_LOCAL_DATA *component)
{
    return CFG_SmoothBatchBackup(component, batch);
}

// A standby knows of a full smoothing as long as it runs, also one that is filled meanwhile.
void TellStandbyOfSmoothing(uint32_t transNo, bool runs)
{
    if (!g_pfnCfgpdtBatchBackup || g_pfnCfgpdtBatchBackup == AppendSmoothing) // else it is a product's
        g_pfnCfgpdtBatchBackup = runs ? AppendSmoothing : nullptr;
    CFG_SmoothRealtimeBackup(g_pstCfgThis, transNo, !runs, runs ? CFG_SMOOTH_RUNNING : CFG_SMOOTH_IDLE);
}

} // namespace

uint64_t VerificationCode(uint32_t location)
{
    CFG_LOC_VERI_REC record{};
    CFGI_GetLocCfgVeriCodeRec(Running().db, location, &record);
    return record.ullCode;
}

Smoother::Smoother(Asker &adm, Owner owner) : adm(adm), owner(std::move(owner)), ticker(adm, ROUND_MS)
{
    PLT_SetCodeOfObjects(CodeOfObjects);
}

// ---- Requests

void Smoother::Smooth(const DMS_MSG &request)
{
    std::erase_if(runs, [](const auto &entry) { return entry.second.task.Done(); });
    const std::pair key(CMF_GetSessionID(&request), TransNo(request));
    bool isCancel = false;
    message::View view(&request);
    for (message::Walk walk(view); walk; ++walk)
        isCancel = isCancel || walk.Head().type == CFG_BLOCK_CANCEL;
    if (isCancel) {
        if (runs.erase(key))
            Report(request, CFG_MSGTRANS_TYPE_TER_RSP, BEGUN, CFG_OK);
        return;
    }
    if (runs.contains(key))
        return;
    Message copy = Copy(request);
    if (!copy)
        return Report(request, CFG_MSGTRANS_TYPE_TER_RSP, BEGUN, CFG_ERR_MALLOC_FAILED);
    Run &run = runs[key];
    run.request = std::move(copy);
    run.task = Serve(*run.request);
}

Task<uint32_t> Smoother::Serve(const DMS_MSG &request)
{
    const auto type = Number<uint32_t>(FindBlock(request, CFG_BLOCK_SMOOTH_TYPE));
    const Bytes scope = FindBlock(request, CFG_BLOCK_SMOOTH_LOCATION);
    const bool isHere = !Number<uint32_t>(scope) || Number<uint32_t>(scope, sizeof(uint32_t)) == LOC_GetLocationID();
    const bool whole = type == CFG_SMOOTH_FULL;
    Report(request, CFG_MSGTRANS_TYPE_MID_RSP, BEGUN, CFG_OK);
    if (whole)
        TellStandbyOfSmoothing(TransNo(request), true);
    uint32_t result = CFG_OK;
    if (whole || (isHere && type == CFG_SMOOTH_SYNC_APPDATA))
        result = co_await Mend(whole);
    else if (isHere)
        result = co_await Check();
    if (whole)
        TellStandbyOfSmoothing(TransNo(request), false);
    Report(request, CFG_MSGTRANS_TYPE_TER_RSP, result ? BEGUN : DONE, result);
    co_return result;
}

void Smoother::Report(const DMS_MSG &request, uint8_t phase, uint32_t progress, uint32_t result)
{
    Writer(adm.Id(), request, phase)
        .Result(result)
        .Add(CFG_BLOCK_SMOOTH_TYPE, FindBlock(request, CFG_BLOCK_SMOOTH_TYPE))
        .Add(CFG_BLOCK_SMOOTH_PROGRESS, BytesOf(progress))
        .Send();
}

// A difference is no failure of the check: it stays with the location, and raises the alarm.
Task<uint32_t> Smoother::Check()
{
    const uint32_t configId = g_pstCfgThis->uiConfigID;
    const uint32_t result = co_await Step(APP_COMPARE, CodeOfObjects(Running().db));
    if (result && result != APP_DIFFERS)
        co_return result;
    if (result && IsChanging(configId))
        co_return CFG_ERR_SYSTEM_BUSY;
    if (!mends && !DEP_ExistSpecLifeStateLocNode(CFG_LOCATION_RETURNED))
        SetLocation(CFG_LOCATION_IN_SERVICE, result == APP_DIFFERS);
    co_return CFG_OK;
}

// The component's shared lock keeps commits out meanwhile.
Task<uint32_t> Smoother::Mend(bool whole)
{
    mends = true;
    SetLocation(CFG_LOCATION_SMOOTHING, DEP_ExistSpecifyLocAppDataChkRslt(0, 0, nullptr));
    uint32_t result = CFG_OK;
    if (whole)
        result = co_await owner.tellComponent();
    if (!result)
        result = co_await Step(APP_RENEW);
    if (!result)
        result = co_await owner.tellObjects(APPLICATION);
    if (!result)
        result = co_await Step(APP_RENEWED, CodeOfObjects(Running().db));
    if (result == APP_DIFFERS)
        result = CFG_ERR_COMMIT_APP_FAILED; // there are objects that it cannot take
    SetLocation(CFG_LOCATION_IN_SERVICE, result != CFG_OK);
    mends = false;
    co_return result;
}

Message Smoother::StepMessage(SmoothingStep step, uint64_t code)
{
    DMS_MSG *made = nullptr;
    CMF_CreateInitMsg(step, adm.Id(), &made);
    Message message(made);
    if (!message || CMF_AddBlock(made, APP_CODE_BLOCK, sizeof code, &code))
        return nullptr;
    message->uiTransNoBe = __builtin_bswap32(adm.NextTransNo());
    return message;
}

Task<uint32_t> Smoother::Step(SmoothingStep step, uint64_t code)
{
    Asker::Question question = adm.Ask(APPLICATION, StepMessage(step, code));
    Reply reply = co_await question;
    co_return reply.result;
}

Task<uint32_t> Smoother::Renew(uint32_t receiver)
{
    co_return receiver == APPLICATION ? co_await Step(APP_RENEW) : CFG_OK;
}

void Smoother::HandCode(uint32_t receiver)
{
    if (receiver != APPLICATION)
        return;
    PLT_SetCodeOfObjects(nullptr); // the application adds that of its own objects, and a sum over all takes long
    const uint64_t code = VerificationCode(LOC_GetLocationID());
    PLT_SetCodeOfObjects(CodeOfObjects);
    if (Message notice = StepMessage(APP_CODE, code))
        CMF_SndMsg(receiver, notice.release());
}

// ---- Smoothings that nobody has asked for

void Smoother::Verified(const DMS_MSG &notice)
{
    const Bytes block = FindBlock(notice, CFG_BLOCK_LOC_VERI);
    const auto location = Number<uint32_t>(block);
    if (location != LOC_GetLocationID() || Number<uint64_t>(block, sizeof location) == VerificationCode(location))
        return;
    SmoothLocation();
}

void Smoother::Doubt()
{
    comparing = Compare();
}

// A smoothing keeps commits out, so it does not begin before the application answers. One that has died asks for its
// objects when it is back.
Task<uint32_t> Smoother::Compare()
{
    const uint32_t result = co_await Step(APP_COMPARE, CodeOfObjects(Running().db));
    if (result == APP_DIFFERS)
        SmoothLocation();
    co_return result;
}

void Smoother::SmoothLocation()
{
    SetLocation(CFG_LOCATION_RETURNED, false);
    if (watching.Done())
        watching = WatchLocation();
}

// The component smooths at every second round, when nothing is in the way. A check follows.
Task<uint32_t> Smoother::WatchLocation()
{
    for (;;) {
        co_await ticker.Next();
        if (!IsActive())
            co_return CFG_OK;
        if (!DEP_ExistSpecLifeStateLocNode(CFG_LOCATION_RETURNED) && !mends)
            co_return CFG_DetectOfflineAutoSmoothCheck(g_pstCfgThis);
        CFG_DetectOfflineAutoSmooth(g_pstCfgThis);
    }
}

void Smoother::CallApplication()
{
    if (!IsActive()) // the other board's application has the same name, and would be taken for one that asks anew
        return;
    if (Message notice = StepMessage(APP_FETCH))
        CMF_SndMsg(APPLICATION, notice.release());
    Doubt(); // or it has missed the call
}

void Smoother::Resume()
{
    CallApplication();
    runs.clear(); // they were asked for by a component that is no more
    mends = false;
    if (IsActive() && CFG_AutoSmoothDoing(g_pstCfgThis) && resuming.Done())
        resuming = SmoothAgain();
}

Task<uint32_t> Smoother::SmoothAgain()
{
    const std::function<bool()> isOver = [] {
        return !IsActive() || (g_pstCfgThis->CompState == CFG_COMP_STATE_DATA_READY && DEP_IsSystemReady());
    };
    const uint32_t result = co_await ticker.Until(isOver, TAKE_OVER_MS);
    co_return result || !IsActive() ? result : CFG_SmoothWhenPromptPrimary(g_pstCfgThis);
}

} // namespace board
