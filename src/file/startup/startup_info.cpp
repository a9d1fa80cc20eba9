/*
 * Keeps a short history of the device's starts, both in a trace and in a file. At a start the file
 * is read back into the trace, a record of this start is filled and compared with the last one,
 * and only a differing record is added and the whole trace written out again. The file is a head
 * followed by records of fixed size, and the count in the head has to agree with the file's length
 * or the history is refused. The trace's own mutex guards the comparing and the saving.
 */
#include "file/startup/startup_info.h"

#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "debug/registration.h"
#include "file/configuration_file.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "ha/byte_order/payload_order.h"

namespace
{

constexpr uint32_t TRACE_TYPE = 155;
constexpr uint32_t NO_HISTORY = 1;
constexpr char FILE_NAME[] = "startupInfo", UNKNOWN[] = "-";

// The display reads the history from other threads.
class HistoryLock
{
public:
    // If the trace has no debug info, uiRet becomes an error and the destructor leaves the mutex
    // alone. A caller has to look at Result() before it touches the records.
    HistoryLock() : pstHistory(CMF_GetDebugInfo(TRACE_TYPE))
    {
        uiRet = pstHistory ? KEL_MutexLock(pstHistory->stMutex) : CFG_ERR_PARA_NULLPTR;
    }
    ~HistoryLock()
    {
        if (uiRet == CFG_OK)
            PLT_MutexUnlock(pstHistory->stMutex);
    }
    HistoryLock(const HistoryLock &) = delete;
    HistoryLock &operator=(const HistoryLock &) = delete;
    uint32_t Result() const { return uiRet; }

private:
    CMF_DEBUG_INFO *pstHistory;
    uint32_t uiRet;
};

// Under the lock, oldest first.
template <class Visit> void ForEachRecord(Visit fnVisit)
{
    void *pvCursor = nullptr;
    for (void *pvRec = CMF_DebugInfoFirst(TRACE_TYPE, &pvCursor); pvRec;
         pvRec = CMF_DebugInfoNext(TRACE_TYPE, &pvCursor))
        fnVisit(*static_cast<const CFG_STARTUP_INFO_REC *>(pvRec));
}

struct File {
    int32_t iFile;
    ~File() { Close(); }
    uint32_t Close()
    {
        // The handle is swapped for -1 before it is closed, so an explicit Close() followed by the
        // destructor closes it once, and the second call gives CFG_OK.
        const int32_t iClosed = std::exchange(iFile, -1);
        return iClosed < 0 ? CFG_OK : KEL_VFS_Close(iClosed);
    }
};

// Hands back the code it logs, so that a caller can log and leave in one return statement.
uint32_t Refuse(uint32_t uiRet, const char *szWhy, const CFG_LOCAL_DATA *pstLocal)
{
    CMF_Diag(pstLocal->ThisCid, uiRet, "restore startup info, %s", szWhy);
    return uiRet;
}

template <class Rec> bool Read(int32_t iFile, Rec *pstRec)
{
    // A short read counts as a failure just like an error, so a record is either filled whole or
    // refused.
    return KEL_VFS_Read(iFile, pstRec, sizeof(Rec)) == static_cast<int32_t>(sizeof(Rec));
}

uint32_t ReadHistory(int32_t iFile, uint32_t uiLen, std::vector<CFG_STARTUP_INFO_REC> &history,
                     CFG_LOCAL_DATA *pstLocal)
{
    CFG_STARTUP_INFO_HEAD stHead;
    if (!Read(iFile, &stHead))
        return Refuse(CFG_ERR_FILE_READ_FAILED, "read file failed.", pstLocal);
    // The comparison stops after the 8 bytes of the field, so a version without an end in a
    // damaged file is not read beyond it.
    if (strncmp(stHead.szVersion, CFG_STARTUP_INFO_VERSION, sizeof(stHead.szVersion)) != 0)
        return Refuse(CFG_ERR_FILE_READ_FAILED, "file is invalid.", pstLocal);
    // With three records the file has 12 + 3 * 652 = 1968 bytes, and 1968 - 12 = 1956 fits. A file
    // that was cut short, or that claims more than 20 records, is refused before anything is
    // allocated.
    if (uiLen - sizeof(stHead) != stHead.ucRecNum * sizeof(CFG_STARTUP_INFO_REC) ||
        stHead.ucRecNum > CFG_STARTUP_INFO_NUM)
        return Refuse(CFG_ERR_FILE_READ_FAILED, "file info is invalid.", pstLocal);
    history.resize(stHead.ucRecNum);
    for (CFG_STARTUP_INFO_REC &stRec : history) {
        if (!Read(iFile, &stRec))
            return Refuse(CFG_ERR_FILE_READ_FAILED, "read startup info failed.", pstLocal);
        // Version and count of the head are single bytes, so they could be used before the byte
        // order was known; the numbers in the records cannot.
        if (stHead.ucByteOrder != 1)
            CFG_BO_DATA_ReversestartupInfo(&stRec);
        // Texts from the file may lack their end, and the later strcmp and %s rely on one. One
        // size serves both version fields because both have 256 bytes.
        for (char *szText : {stRec.LastPkgVersion, stRec.currPkgVersion})
            szText[sizeof(stRec.LastPkgVersion) - 1] = '\0';
        stRec.currStartupName[sizeof(stRec.currStartupName) - 1] = '\0';
    }
    return CFG_OK;
}

uint32_t WriteHistory(int32_t iFile, uint32_t uiNum, CFG_LOCAL_DATA *pstLocal)
{
    CFG_STARTUP_INFO_HEAD stHead;
    // The count comes from the caller but the records come from the trace. If the two differ, the
    // next ReadHistory finds a length that does not fit and refuses the file.
    CFG_InitStartupTraceHeader(&stHead, uiNum);
    if (KEL_VFS_Write(iFile, &stHead, sizeof(stHead)) != static_cast<int32_t>(sizeof(stHead))) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_FILE_WRITE_FAIL, "save startup info, Write file header failed.\r\n");
        return CFG_ERR_FILE_WRITE_FAIL;
    }
    const HistoryLock lock;
    if (uint32_t uiRet = lock.Result()) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "save startup info, get trace lock failed.\r\n");
        return uiRet;
    }
    uint32_t uiRet = CFG_OK;
    ForEachRecord([&](const CFG_STARTUP_INFO_REC &stRec) {
        // The walk cannot be stopped from here, so after the first failed write the remaining
        // records are passed over and the error is kept.
        if (uiRet == CFG_OK && KEL_VFS_Write(iFile, &stRec, sizeof(stRec)) != static_cast<int32_t>(sizeof(stRec)))
            uiRet = CFG_ERR_FILE_WRITE_FAIL;
    });
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "save startup info, Write file trace failed.\r\n");
    return uiRet;
}

} // namespace

// ---- This start ------------------------------------------------------------------------------------

uint32_t CFG_DBG_UpdateStartupInfoRec(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t NEXT_STARTUP_FILE = 1;
    char szName[CFG_FILE_NAME_LEN] = "";
    const char *szStartup = CFG_GetStartupFileFromProfile(szName, NEXT_STARTUP_FILE, pstLocal) ? UNKNOWN : szName;
    uint32_t uiNum = 0;
    // A missing or refused file does not stop the recording: the count then begins at 0 and this
    // start is saved as 1.
    if (CFG_RestoreStartupInfo(&uiNum, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "restore startup info is zero.");
        uiNum = 0;
    }
    CFG_STARTUP_INFO_REC stRec{};
    CFG_SetStartupDebugInfo(&stRec, szStartup, pstLocal->uiFinalRestoreType, pstLocal);
    {
        // The block gives the lock back before the save, because WriteHistory takes the same mutex
        // itself.
        const HistoryLock lock;
        if (uint32_t uiRet = lock.Result())
            return Fail(uiRet, "StartupInfoLock");
        void *pvCursor = nullptr;
        auto *pstLast = static_cast<const CFG_STARTUP_INFO_REC *>(CMF_DebugInfoLast(TRACE_TYPE, &pvCursor));
        // In a row of equal starts only the first is recorded, so its time stays in the history
        // and the file is not written again.
        if (pstLast && CFG_IsStartupInfoSame(pstLast, &stRec))
            return CFG_OK;
    }
    CMF_InsertDebugInfo(TRACE_TYPE, &stRec, 0, 0);
    // The new record raises the count by one up to the limit: 3 restored records give 4, 20
    // restored records stay 20.
    return CFG_SaveStartupInfo(std::min(uiNum + 1, CFG_STARTUP_INFO_NUM), pstLocal);
}

void CFG_SetStartupDebugInfo(CFG_STARTUP_INFO_REC *pstRec, const char *szStartupName, uint32_t uiRestoreType,
                             CFG_LOCAL_DATA *)
{
    RPM_VER_INFO stVersion{};
    // A version that cannot be found out becomes a dash, so two such starts still compare as
    // equal.
    if (RPM_GetLastRpgVersion(pstRec->LastPkgVersion, sizeof(pstRec->LastPkgVersion)))
        CopyText(pstRec->LastPkgVersion, UNKNOWN);
    CopyText(pstRec->currPkgVersion, RPM_GetCurVerInfo(&stVersion) ? UNKNOWN : stVersion.szVersion);
    CopyText(pstRec->currStartupName, szStartupName);
    pstRec->startupMode = uiRestoreType;
    CMF_GetCurrentTime(&pstRec->stTime);
}

// Startup file name and time are left out: a start that differs only in these counts as the same
// and gets no record of its own.
bool CFG_IsStartupInfoSame(const CFG_STARTUP_INFO_REC *pstA, const CFG_STARTUP_INFO_REC *pstB)
{
    return strcmp(pstA->LastPkgVersion, pstB->LastPkgVersion) == 0 &&
           strcmp(pstA->currPkgVersion, pstB->currPkgVersion) == 0 && pstA->startupMode == pstB->startupMode;
}

// ---- The file -----------------------------------------------------------------------------------------

uint32_t CFG_GetStartupInfoFile(char *szPath, uint32_t uiSize)
{
    char szRoot[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = QEB_GetCommonRootPath(szRoot, sizeof(szRoot)))
        return Fail(uiRet, "GetCommonRoot");
    if (snprintf_s(szPath, uiSize, uiSize - 1, "%s%s%s%s", szRoot, "/", "data/", FILE_NAME) < 0)
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "StartupInfoFile");
    return CFG_GetFileBack(szPath, 0, g_pstCfgThis);
}

int32_t CFG_OpenStartupInfoFile(uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    *puiLen = 0;
    auto Refused = [&](const char *szWhy) {
        Refuse(NO_HISTORY, szWhy, pstLocal);
        return -1;
    };
    if (CFG_GetStartupInfoFile(szPath, sizeof(szPath)) || !*szPath || !KEL_VFS_IsFileExist(szPath))
        return Refused("The file is not exist.");
    const int32_t iLen = KEL_VFS_FileLength(szPath);
    if (iLen < 0)
        return Refused("The file size is zero.");
    File file{KEL_VFS_Open(szPath, PLT_OPEN_READ, 0)};
    if (file.iFile < 0)
        return Refused("open file failed.");
    // This check lets ReadHistory subtract the size of the head from the length without wrapping
    // around.
    if (static_cast<size_t>(iLen) < sizeof(CFG_STARTUP_INFO_HEAD))
        return Refused("file is invalid.");
    *puiLen = static_cast<uint32_t>(iLen);
    // The handle passes to the caller, who has to close it; the -1 left behind keeps the
    // destructor from doing so.
    return std::exchange(file.iFile, -1);
}

uint32_t CFG_RestoreStartupInfo(uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal)
{
    *puiNum = 0;
    uint32_t uiLen = 0;
    // The records are gathered here first, so a file that turns out damaged halfway leaves the
    // trace as it was.
    std::vector<CFG_STARTUP_INFO_REC> history;
    File file{CFG_OpenStartupInfoFile(&uiLen, pstLocal)};
    const uint32_t uiRet = file.iFile < 0 ? NO_HISTORY : ReadHistory(file.iFile, uiLen, history, pstLocal);
    // The file is closed before it may be deleted below. Every failure leads to that deletion, so
    // a history that was refused once is not read again at the next start.
    file.Close();
    if (uiRet) {
        char szPath[CFG_PATH_LEN] = "";
        if (CFG_GetStartupInfoFile(szPath, sizeof(szPath)) == CFG_OK)
            CFG_DeleteFile(szPath, pstLocal);
        return uiRet;
    }
    CMF_ResetDebugInfo(TRACE_TYPE); // the file has all of them
    for (CFG_STARTUP_INFO_REC &stRec : history)
        CMF_InsertDebugInfo(TRACE_TYPE, &stRec, 0, 0);
    *puiNum = static_cast<uint32_t>(history.size());
    return CFG_OK;
}

// The old file stays until the new one is whole: a power cut must not take the history along.
uint32_t CFG_SaveStartupInfo(uint32_t uiNum, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t WRITE = 50;
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = CFG_GetStartupInfoFile(szPath, sizeof(szPath)))
        return uiRet;
    const std::string fresh = std::string(szPath) + ".new";
    File file{CMF_FOpen(fresh.c_str(), WRITE, nullptr, PLT_MODE_FILE)};
    if (file.iFile < 0) {
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_FILE_OPEN_FAIL, "save startup info, open file failed.");
        return CFG_ERR_FILE_OPEN_FAIL;
    }
    uint32_t uiRet = WriteHistory(file.iFile, uiNum, pstLocal);
    // An error of a delayed write may show up only on closing, so a failed close also keeps the
    // old file in place. An earlier error is not overwritten.
    if (file.Close() && uiRet == CFG_OK)
        uiRet = CFG_ERR_FILE_WRITE_FAIL;
    if (uiRet == CFG_OK)
        uiRet = KEL_Rename(fresh.c_str(), szPath);
    if (uiRet)
        CMF_VFS_DeleteFile(fresh.c_str());
    return uiRet;
}

uint32_t CFG_DeleteStartupInfoFile(CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN] = "";
    uint32_t uiRet = CFG_GetStartupInfoFile(szPath, sizeof(szPath));
    if (uiRet == CFG_OK)
        uiRet = CFG_DeleteFile(szPath, pstLocal);
    if (uiRet)
        CMF_DiagLogFileOperation(FILE_NAME, "bak restore delete", "Bak restore delete startup info file.(ret=0x%x)",
                                 uiRet);
    return uiRet;
}

// The count is narrowed to one byte, which the limit of 20 records keeps harmless.
void CFG_InitStartupTraceHeader(CFG_STARTUP_INFO_HEAD *pstHead, uint32_t uiNum)
{
    *pstHead = {.szVersion = {}, .ucByteOrder = 1, .ucRecNum = static_cast<uint8_t>(uiNum), .usReserved = 0};
    CopyText(pstHead->szVersion, CFG_STARTUP_INFO_VERSION);
}

void CFG_BO_DATA_ReversestartupInfo(CFG_STARTUP_INFO_REC *pstRec)
{
    // The texts are plain bytes and look the same in either order; only the mode and the time are
    // turned round.
    pstRec->startupMode = __builtin_bswap32(pstRec->startupMode);
    CFG_BO_DATA_ReverseDateTimeStruct(&pstRec->stTime);
}

// ---- The trace -------------------------------------------------------------------------------------------

uint32_t CFG_DBG_InsertStartupInfoRec(uint32_t uiType, void *pData, uintptr_t, uintptr_t)
{
    // The size is fixed here, so pData has to point to a whole CFG_STARTUP_INFO_REC.
    return pData ? CMF_InsertOneDebugInfoNode(uiType, pData, sizeof(CFG_STARTUP_INFO_REC))
                 : Fail(CFG_ERR_PARA_NULLPTR, "StartupInfoRec");
}

uint32_t CFG_DBG_FormatStartupInfoRec(uint32_t, void *pOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    constexpr char LINE[] = "\r\n------------------------------------------------------------------------------\r\n";
    // Heading and records share this format, which keeps the columns in line.
    constexpr char ROW[] = "%-25s %-64s %-64s %-64s %-16s\r\n";
    if (!pOutput || !pfnPrint)
        return CFG_ERR_BASE;
    pfnPrint(CFG_DBG_PHASE_BODY, pOutput, "%sThe trace of startup info : \r\n", LINE);
    pfnPrint(CFG_DBG_PHASE_BODY, pOutput, ROW, "Time", "LastPkgVersion", "currPkgVersion", "currStartupName",
             "startupMode");
    ForEachRecord([&](const CFG_STARTUP_INFO_REC &stRec) {
        char szTime[64] = "";
        CFG_GetTimeStr(&stRec.stTime, szTime, g_pstCfgThis);
        pfnPrint(CFG_DBG_PHASE_BODY, pOutput, ROW, szTime, stRec.LastPkgVersion, stRec.currPkgVersion,
                 stRec.currStartupName, CFG_GetRestoreTypeStrByPriority(stRec.startupMode));
    });
    pfnPrint(CFG_DBG_PHASE_BODY, pOutput, "%s", LINE);
    return CFG_OK;
}
