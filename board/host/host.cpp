#include "board/host/host.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "backup/backup_cb.h"
#include "board/host/product.h"
#include "board/host/software.h"
#include "board/partner/transfer/transfer.h"
#include "board/partner/upgrade_service.h"
#include "commit/edit/edit_trace.h"
#include "frame/entry/component_machine.h"
#include "frame/entry/construct.h"
#include "frame/entry/destruct.h"
#include "frame/entry/dispatch.h"
#include "frame/entry/housekeeping.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "platform/log/track.h"
#include "platform/messaging/hand_over.h"

namespace board
{
namespace
{

constexpr uint32_t DBMS_READY = 4;

// Debug lines by the environment, traces of edits and measurements by section [trace] of the board's settings.
void SwitchTracesOn()
{
    const char *words = getenv("CFG_DEBUG");
    TracePartners(words);
    if (words)
        CFG_InitDebugLevel(words, &g_stCmfLogger);
    g_stCmfLogger.uiVTraceLevel = PLT_SysNumber("trace", "level", CFG_TRACE_ERROR);
    g_stCmfMonitor.bMsgMonitor = PLT_SysNumber("trace", "messages", 0) != 0;
    if (words || g_stCmfLogger.uiVTraceLevel > CFG_TRACE_ERROR || g_stCmfMonitor.bMsgMonitor)
        CMF_VTRACE_EnableFile();
    g_stSmpPerfTrace.uiOn = PLT_SysNumber("trace", "performance", 0);
    CMF_INNER_PERF_TRACE &inner = g_stCmfInnerPerfTrace = {};
    inner.uiThresholdMs = PLT_SysNumber("trace", "threshold_ms", 0);
    inner.uiEnabled = inner.uiThresholdMs != 0;
    for (uint32_t &cid : inner.auiClassId) {
        cid = PLT_SysNumber("trace", ("class" + std::to_string(inner.uiClassNum + 1)).c_str(), 0);
        if (!cid)
            break;
        ++inner.uiClassNum;
    }
}

} // namespace

uint32_t MakeBoard(const std::string &folder, std::vector<std::string> models)
{
    if (PLT_BoardOpen(folder.c_str()))
        return CFG_ERR_PARA_INVALID;
    if (IsMade(folder))
        return CFG_OK;
    // Its process may die meanwhile, so the software is made beside its place, and counts when all of it is there.
    const std::string beside = SoftwareFolder() + "/made";
    uint32_t result = MakeSoftware(models.empty() ? SampleProduct() : std::move(models), beside);
    if (!result)
        result = CopySoftware(beside, SoftwareFolder());
    std::error_code ignored; // nobody looks at it any more
    std::filesystem::remove_all(beside, ignored);
    return result;
}

// What cannot be looked at is there: a start tells what is wrong with it, and nothing is put in its place.
bool IsMade(const std::string &folder)
{
    std::error_code failed;
    return std::filesystem::exists(SoftwareFolder(folder) + "/master", failed) || failed;
}

std::vector<std::string> SampleProduct()
{
    return {ModelPath("sample.model")};
}

std::vector<std::string> VirtualProduct()
{
    return {ModelPath("sample.model"), ModelPath("virtual.model")};
}

std::vector<std::string> ScriptedProduct()
{
    return {ModelPath("sample.model"), ModelPath("scripted.model")};
}

uint32_t MakeOtherBoard(const std::string &folder, const std::string &first)
{
    if (PLT_BoardOpen(folder.c_str()))
        return CFG_ERR_PARA_INVALID;
    return IsMade(folder) ? CFG_OK : CopySoftware(SoftwareFolder(first), SoftwareFolder());
}

std::string LogFolder()
{
    char root[256] = "";
    QEB_GetCommonRootPath(root, sizeof root);
    return std::string(root) + "/var/log";
}

Host::Host(const std::string &folder, const PLT_CFG &configuration)
    : result(CFG_ERR_PARA_INVALID), number(configuration.uiBoard)
{
    setenv("PLT_BOARD", folder.c_str(), 1);
    if (PLT_Start(&configuration))
        return;
    if (const uint32_t component = PLT_MakeCid(PLT_TYPE_CFG, number, 1); PLT_IsElsewhere(component))
        obstacle = "a board with this number runs, as process " + std::to_string(PLT_PidOf(component)) +
                   ": end that one, or give this one the other number with --board";
    else if (configuration.uiRole == CFG_HA_ROLE_MASTER && PLT_IsElsewhere(PLT_CFG_PID))
        obstacle = "the other board is the active one: start this one with --standby";
    if (!obstacle.empty() || (result = InstallForStart()))
        return;
    running = this;
    SwitchTracesOn();
    PrepareStart();
    ecms = std::clamp(PLT_SysNumber("sys", "ecm_instances", 1), 1u, CFG_ECM_MAX);
    for (uint32_t instance = 1; instance <= ecms; ++instance)
        PLT_Deploy(PLT_TYPE_ECM, instance, 0, 0);
    StartPartners();
    transfer = std::make_unique<TransferService>(folder);
    commandLine = MakeCommandLine();
    PLT_COMP component{PLT_CFG_PID, PLT_MakeCid(PLT_TYPE_CFG, configuration.uiBoard, 1), CFG_CompConstruct,
                       CFG_CompMsgProc, Destruct};
    result = PLT_HostComp(&component);
    if (!result && ecms > 1 && !g_bEcmMultiInstance)
        result = Fail(CFG_ERR_PARA_INVALID, "ecm_instances without the product's policy");
    if (result)
        return;
    EndStart();
    // A start that has to replay text waits for the command line. On the standby it comes later.
    if (configuration.uiRole == CFG_HA_ROLE_MASTER) {
        PLT_PeerConnect(commandLine->Id(), PLT_CFG_PID);
        product = MakeProduct(*commandLine);
    }
    application->ReportStatus();
    upgradeService = MakeUpgradeService(*commandLine, configuration.uiBoard);
}

void Host::StartPartners()
{
    partners.clear();
    for (uint32_t instance = 1; instance <= ecms; ++instance)
        partners.push_back(MakeEcm(instance));
    partners.push_back(MakeDbms());
    partners.push_back(MakeAdm());
    partners.push_back(MakeAdm(number));
    RestartApplication();
    PLT_OpenAppDatabase();
}

// Between two lives of the component its software may change. Then what the partners hold is laid
// out by another model, and they start anew. The DBMS does so in any case: a save waits there for the
// component's next word, and keeps all later ones waiting.
uint32_t Host::Destruct(CFG_LOCAL_DATA *component)
{
    if (running)
        PrepareRenewal(component);
    const uint32_t destructed = CFG_CompDestruct(component);
    ForgetAnswers(0);
    if (running)
        InstallForRenewal() ? running->StartPartners() : running->RestartPartner(PLT_TYPE_DBMS);
    return destructed;
}

Host::~Host()
{
    running = nullptr;
    transfer.reset(); // its threads send messages
    PLT_Stop();       // the component ends while its other partners still answer
}

void Host::RestartApplication()
{
    application.reset();
    application = std::make_unique<Application>();
}

void Host::RestartPartner(uint32_t type)
{
    if (type == PLT_TYPE_APPCFG)
        RestartApplication();
    for (std::unique_ptr<Partner> &partner : partners) {
        if (partner->Id() != PLT_MakeCid(type, 0, 1))
            continue;
        partner.reset();
        partner = type == PLT_TYPE_ECM ? MakeEcm(1) : type == PLT_TYPE_DBMS ? MakeDbms() : MakeAdm();
    }
}

bool Host::IsReady() const
{
    return g_pstCfgThis && g_pstCfgThis->CompState == CFG_COMP_STATE_DATA_READY &&
           g_pstCfgThis->DbmsState == DBMS_READY && !IsEndingUpgradeOfLastStart();
}

} // namespace board
