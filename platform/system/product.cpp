// What the component asks the product, the board and the upgrade service, and what it tells them.
#include <fcntl.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>

#include "platform/log/log.h"
#include "platform/messaging/messaging.h"
#include "platform/system/board_service.h"
#include "platform/system/internal.h"

namespace
{

constexpr uint32_t MESSAGE_HEAD = 40;
constexpr uint32_t DRIVER_COMMAND = 0x08000001, DRIVER_ROLLBACK = 0x80000012;

struct Product {
    std::mutex mutex;
    uint32_t (*pfnDeadloop)(void) = nullptr;
    void *pvSaveProc = nullptr;
    std::map<uint32_t, std::string> summaries; // by class
    int iDebugCopy = -1;
};

Product &TheProduct()
{
    static Product &product = *new Product;
    return product;
}

void WriteLog(const PLT_LOG_REC &record, const char *szText)
{
    PLT_LogWrite(&record, szText ? szText : "");
}

void WriteLog(const PLT_LOG_REC &record, const char *szFormat, va_list args)
{
    char szText[sizeof(PLT_LOG_REC::szText)] = "";
    if (szFormat)
        vsnprintf(szText, sizeof(szText), szFormat, args);
    WriteLog(record, szText);
}

void WriteStart(const char *szText, uint64_t ullStamp)
{
    char szLine[128];
    snprintf(szLine, sizeof(szLine), "%llu %.63s", static_cast<unsigned long long>(ullStamp), szText ? szText : "");
    WriteLog({.uiSink = PLT_SINK_START}, szLine);
}

uint32_t GiveVersion(const char *szKey, char *szVersion, uint32_t uiSize)
{
    return plt::Give(plt::Setting("rpm", szKey, "V1.0"), szVersion, uiSize);
}

} // namespace

// ---- The board --------------------------------------------------------------------------

uint32_t QEB_GetHard_Info(QEB_HARD_INFO *pstInfo)
{
    if (!pstInfo)
        return PLT_ERR_NULL;
    uint32_t uiChassis = 0, uiBoard = 0;
    QEB_GetEnvValue(PLT_ENV_RACK, &uiChassis);
    QEB_GetEnvValue(PLT_ENV_SLOT, &uiBoard);
    *pstInfo = {static_cast<uint16_t>(uiChassis), static_cast<uint16_t>(uiBoard)};
    return PLT_OK;
}

uint32_t QEB_GetStartupType(uint32_t *puiType)
{
    if (!puiType)
        return PLT_ERR_NULL;
    *puiType = plt::SettingNumber("sys", "startup_type", 1);
    return PLT_OK;
}

uint32_t CMF_IsSmallSysStartUp(void)
{
    return plt::SettingNumber("sys", "small_system", 0) == 1;
}

uint8_t CMF_YosAdaptCkpSavePolicy(uint8_t ucPolicy)
{
    return ucPolicy;
}

uint32_t CMF_GetProductFullNameFromSpecialFile(char *szName, uint32_t uiSize)
{
    std::string name = plt::Setting("sys", "product_name", "");
    uint32_t uiRet = plt::Give(name, szName, uiSize);
    return uiRet == PLT_OK && name.empty() ? PLT_ERR_NOT_FOUND : uiRet;
}

uint32_t CMF_GetOsNodeShowNameByID(uint32_t, uint32_t uiOsNodeId, char *szName, uint32_t uiSize)
{
    return plt::Give("board " + std::to_string(uiOsNodeId), szName, uiSize);
}

bool DMF_IsCfgTransMode(void)
{
    const char *szMode = getenv("PLT_CFG_TRANS");
    return szMode && strcmp(szMode, "1") == 0;
}

uint32_t SMP_LoadUserDefDataResFile(const char *szPath, uint32_t, uint32_t)
{
    if (!szPath)
        return PLT_ERR_NULL;
    std::string path = plt::RealPath(szPath);
    if (!plt::IsFile(path))
        return PLT_ERR_NO_FILE;
    return access(path.c_str(), R_OK) == 0 ? PLT_OK : plt::CodeOf(errno);
}

// The driver has one device and one command that anybody uses: "this start is a rollback".
int32_t bsp_open(const char *szDevice)
{
    return szDevice && strcmp(szDevice, "pdtif") == 0 ? open("/dev/null", O_RDWR | O_CLOEXEC) : -1;
}

int32_t bsp_control(int32_t iFd, uint32_t uiCmd, void *pvBuf)
{
    uint32_t uiKind = 0;
    if (iFd < 0 || !pvBuf || uiCmd != DRIVER_COMMAND)
        return -1;
    memcpy(&uiKind, pvBuf, sizeof(uiKind));
    if (uiKind != DRIVER_ROLLBACK)
        return -1;
    PLT_SysSet("sys", "rollback", "1");
    memset(static_cast<char *>(pvBuf) + 8, 0, sizeof(uint32_t)); // the driver's own result
    return 0;
}

int32_t bsp_close(int32_t iFd)
{
    return iFd < 0 ? -1 : close(iFd);
}

// ---- Reactions --------------------------------------------------------------------------

uint32_t QEB_HandleDBStartFailed(const char *szPath)
{
    WriteLog({.uiSink = PLT_SINK_MAINTAIN},
             ("database image not usable: " + std::string(szPath ? szPath : "")).c_str());
    return PLT_OK;
}

uint32_t QEB_RebootOS(uint32_t uiReason, const CMF_DATETIME *)
{
    int iFd = open(plt::BoardFolder().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (iFd >= 0) {
        syncfs(iFd);
        close(iFd);
    }
    SSP_ResetBoard(uiReason); // comes back only when a test has put itself in its place
    return PLT_OK;
}

uint32_t QEB_RegDeadloopInfoHook(uint32_t, uint32_t (*pfnHook)(void))
{
    std::lock_guard guard(TheProduct().mutex);
    TheProduct().pfnDeadloop = pfnHook;
    return PLT_OK;
}

void PLT_FireDeadloop(void)
{
    std::unique_lock guard(TheProduct().mutex);
    uint32_t (*pfnHook)(void) = TheProduct().pfnDeadloop;
    guard.unlock();
    if (pfnHook)
        pfnHook();
}

void PLT_SetEfficientSaveProc(void *pvFunc)
{
    std::lock_guard guard(TheProduct().mutex);
    TheProduct().pvSaveProc = pvFunc;
}

void *CMF_GetEfficientSaveProcFunc(uint32_t)
{
    std::lock_guard guard(TheProduct().mutex);
    return TheProduct().pvSaveProc;
}

// ---- Lines for the logs -----------------------------------------------------------------

void QEB_Assert(const char *szText, const char *szFile, uint32_t uiLine)
{
    PLT_LOG_REC record{.uiSink = PLT_SINK_REPORT, .uiLine = uiLine};
    snprintf(record.szItem, sizeof(record.szItem), "assert");
    snprintf(record.szFile, sizeof(record.szFile), "%s", szFile ? szFile : "");
    WriteLog(record, szText);
}

void QEB_syslog(uint32_t uiLevel, const char *szFormat, ...)
{
    va_list args;
    va_start(args, szFormat);
    WriteLog({.uiSink = PLT_SINK_MAINTAIN, .uiLevel = uiLevel}, szFormat, args);
    va_end(args);
}

uint32_t QEB_MaintainLog(uint32_t uiCid, uint32_t uiLogId, const char *szFormat, ...)
{
    if (!szFormat)
        return PLT_ERR_NULL;
    va_list args;
    va_start(args, szFormat);
    WriteLog({.uiSink = PLT_SINK_MAINTAIN, .uiCid = uiCid, .uiId = uiLogId}, szFormat, args);
    va_end(args);
    return PLT_OK;
}

void QEB_StartupTimeStampGet(uint64_t *pullStamp)
{
    if (pullStamp)
        *pullStamp = PLT_NowMs();
}

void QEB_StartupStampGetTime(uint64_t *pullStamp)
{
    QEB_StartupTimeStampGet(pullStamp);
}

void QEB_StartupTimeAdd(uint32_t, const char *szText, uint64_t ullStamp)
{
    WriteStart(szText, ullStamp);
}

void QEB_StartupStampAdd(uint32_t, uint32_t, const char *szText, uint64_t ullStamp)
{
    WriteStart(szText, ullStamp);
}

uint32_t CMF_Dup2File(const char *szPath)
{
    int iNew = -1;
    if (szPath) {
        std::string path = plt::RealPath(szPath);
        iNew = path.empty() ? -1 : plt::Open(path, O_WRONLY | O_CREAT | O_APPEND, plt::FILE_MODE);
        if (iNew < 0)
            return path.empty() ? PLT_ERR_ARGUMENT : plt::CodeOf(errno);
    }
    std::lock_guard guard(TheProduct().mutex);
    if (TheProduct().iDebugCopy >= 0)
        close(TheProduct().iDebugCopy);
    TheProduct().iDebugCopy = iNew;
    return PLT_OK;
}

void PLT_DebugCopy(const char *szText)
{
    std::lock_guard guard(TheProduct().mutex);
    int iFd = TheProduct().iDebugCopy;
    if (iFd < 0 || !szText)
        return;
    std::string line = szText;
    if (!line.ends_with('\n'))
        line += '\n';
    if (write(iFd, line.data(), line.size()) < 0)
        plt::CodeOf(errno); // a debug line has nobody to report to
}

// ---- Upgrade service and location -------------------------------------------------------

bool RPM_IsOnIssuStat(void)
{
    return plt::SettingNumber("rpm", "issu", 0) != 0;
}

bool RPM_IsStartupSuccess(void)
{
    return plt::SettingNumber("rpm", "started", 1) != 0;
}

uint32_t RPM_GetUpgradeFlag(uint32_t *puiFlag)
{
    if (!puiFlag)
        return PLT_ERR_NULL;
    *puiFlag = plt::SettingNumber("rpm", "upgrade_flag", 0);
    return PLT_OK;
}

uint32_t RPM_GetLastRpgVersion(char *szVersion, uint32_t uiSize)
{
    return GiveVersion("last_version", szVersion, uiSize);
}

uint32_t RPM_GetCurVersionStr(uint32_t uiSize, char *szVersion)
{
    return GiveVersion("version", szVersion, uiSize);
}

uint32_t RPM_GetCurVerInfo(RPM_VER_INFO *pstInfo)
{
    return pstInfo ? GiveVersion("version", pstInfo->szVersion, sizeof(pstInfo->szVersion)) : PLT_ERR_NULL;
}

const char *RPM_GetQebVersion(void)
{
    static thread_local char t_szVersion[256];
    GiveVersion("qeb_version", t_szVersion, sizeof(t_szVersion));
    return t_szVersion;
}

uint32_t RPM_GetRetCode(const DMS_MSG *pstMsg)
{
    uint32_t uiRet = 0;
    if (pstMsg && DMS_MsgLenGet(pstMsg) >= MESSAGE_HEAD + sizeof(uiRet))
        memcpy(&uiRet, reinterpret_cast<const char *>(pstMsg) + MESSAGE_HEAD, sizeof(uiRet));
    return uiRet;
}

uint32_t LOC_GetLocationID(void)
{
    uint32_t uiLocation = 0;
    QEB_GetEnvValue(PLT_ENV_LOCATION, &uiLocation);
    return uiLocation;
}

uint32_t LOC_GetScriptClassID(void)
{
    return plt::SettingNumber("sys", "script_class", 0);
}

void PLT_SetSumDom(uint32_t uiClassId, const void *pvRecord, uint32_t uiLen)
{
    std::lock_guard guard(TheProduct().mutex);
    TheProduct().summaries[uiClassId] = pvRecord ? std::string(static_cast<const char *>(pvRecord), uiLen) : "";
}

uint32_t LOC_GetSumDom(uint32_t uiClassId, void *pvRecord, uint32_t uiLen)
{
    if (!pvRecord)
        return PLT_ERR_NULL;
    std::lock_guard guard(TheProduct().mutex);
    const std::string &record = TheProduct().summaries[uiClassId];
    if (record.size() > uiLen)
        return PLT_ERR_ARGUMENT;
    memset(pvRecord, 0, uiLen);
    memcpy(pvRecord, record.data(), record.size());
    return PLT_OK;
}
