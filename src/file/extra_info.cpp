#include "file/extra_info.h"

#include "backup/tell_standby.h"
#include "file/configuration_file.h"
#include "file/save/save_completion.h"
#include "file/startup/startup_copy.h"
#include "file/temporary_folder.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/response.h"
#include "frame/state/configuration_id.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "platform/system/startup_package.h"
#include "query/text_reader.h"
#include "session/session.h"
#include "vs/description.h"

namespace
{

constexpr uint32_t HEAD_LINES = 4; // the information stands in front of the configuration

// ---- Reading files -------------------------------------------------------------------------------

// fnRead(szLine, puiEnd) gives the next line.
template <class Read> void ParseHead(Read fnRead, CFG_EXTRA_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    char szLine[CFG_TEXT_LINE_SIZE];
    uint32_t uiEnd = 0;
    for (uint32_t i = 0; i < HEAD_LINES && !uiEnd; ++i) {
        if (uint32_t uiRet = fnRead(szLine, &uiEnd)) {
            Fail(uiRet, "GetLine");
            return;
        }
        Report(CFG_ParseExtraInfo(szLine, pstInfo, pstLocal), "ParseExtra");
    }
}

struct CloseFile {
    void operator()(FILE *pFile) const { CMF_VFS_FClose(pFile); }
};

// The text in an archive; ends with the object.
class ZipText
{
public:
    explicit ZipText(const CFG_LOCAL_DATA *pstLocal) : block(NewBlock<uint8_t>(pstLocal, SMP_GetZipCbSize())) {}
    ~ZipText()
    {
        if (block)
            SMP_UnZipEnd(block.get());
    }
    void *Get() const { return block.get(); }

private:
    Block<uint8_t> block;
};

// ---- The description of the running database --------------------------------------------------------

class Description
{
public:
    uint32_t Read(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
    {
        desc.reset(NewBlock<CFG_VS_RDB_DESC>(pstLocal));
        if (!desc)
            return Fail(CFG_ERR_MALLOC_FAILED, "MallocFailed");
        uint32_t uiLen = sizeof(CFG_VS_RDB_DESC);
        uint32_t uiRet = CFG_MakeNameForRDB(uiLrID, uiVrID, szName);
        if (uiRet == CFG_OK)
            uiRet = CMF_TPC_GetDBDesc(szName, &uiLen, reinterpret_cast<uint8_t *>(desc.get()));
        return uiRet ? Fail(uiRet, "GET_DBDES") : CFG_OK;
    }
    uint32_t Write() const
    {
        const uint32_t uiRet =
            CMF_TPC_SetDBDesc(szName, reinterpret_cast<const uint8_t *>(desc.get()), sizeof(CFG_VS_RDB_DESC));
        return uiRet ? Fail(uiRet, "SET_DBDES") : CFG_OK;
    }
    CFG_VS_RDB_DESC *operator->() const { return desc.get(); }

private:
    char szName[64] = "";
    Block<CFG_VS_RDB_DESC> desc;
};

uint32_t TakeFromFile(uint32_t uiLrID, uint32_t uiVrID, const char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    CFG_EXTRA_INFO stInfo;
    if (uint32_t uiRet = CFG_GetExtraInfoFromConfigurationFile(szPath, &stInfo, pstLocal))
        return Fail(uiRet, "GetExtraInfo");
    return Report(CFG_SetCfgExtraInfo2RDBDes(uiLrID, uiVrID, &stInfo, CFG_EXTRA_FROM_FILE, pstLocal),
                  "SetCfgExtraInfo");
}

// ---- The query ----------------------------------------------------------------------------------------

template <size_t N, size_t M> void CopyUser(char (&szOut)[N], const char (&szUser)[M])
{
    memcpy(szOut, szUser, strnlen(szUser, std::min(N - 1, M)));
}

// False: there is nothing to show.
bool ReadNextStartupFile(const DMS_MSG *pstReq, CFG_EXTRA_DISP_REC *pstRec, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usSessionId = CFG_SESSION_NONE;
    char szName[CFG_FILE_NAME_LEN] = "", szPath[CFG_PATH_LEN] = "";
    CFG_EXTRA_INFO stInfo;
    auto Failed = [](uint32_t uiRet, const char *szItem) { return uiRet && Fail(uiRet, szItem); };
    if (Failed(CFG_GetMsgSysEnv(pstReq, &uiLrID, &uiVrID, &usSessionId, pstLocal), "GetMsgSysEnv") ||
        Failed(CFG_GetNextStartupFile(uiLrID, uiVrID, szName, pstLocal), "GetNextStartupFile"))
        return false;
    if (!*szName) {
        CFG_DEBUG("\r\n The next startup file is NULL.\r\n");
        return false;
    }
    if (Failed(CFG_MakeStartupFullPath(uiLrID, uiVrID, szName, szPath, pstLocal), "MakeStartup") ||
        Failed(CFG_GetExtraInfoFromConfigurationFile(szPath, &stInfo, pstLocal), "GetExtraInfo"))
        return false;
    if (stInfo.stSave.usYear == 0) {
        CFG_DEBUG("\r\n The next startup file extrainfo is NULL.\r\n");
        return false;
    }
    pstRec->uiVrId = uiVrID;
    CFG_TransferSystimeToDatetime(&stInfo.stChange, pstLocal, &pstRec->stChangeTime);
    CopyUser(pstRec->szChangeUser, stInfo.acChangeUser);
    CFG_TransferSystimeToDatetime(&stInfo.stSave, pstLocal, &pstRec->stSaveTime);
    CopyUser(pstRec->szSaveUser, stInfo.acSaveUser);
    return true;
}

} // namespace

// ---- Files -----------------------------------------------------------------------------------------------

uint32_t CFG_GetExtraInfoFromConfigurationFile(const char *szPath, CFG_EXTRA_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    if (!szPath || !pstInfo)
        return Fail(CFG_ERR_PARA_NULLPTR, "ExtraInfo");
    *pstInfo = {};
    if (CFG_IsCfgFile(szPath, pstLocal))
        return CFG_GetExtraInfoFromCfgFile(szPath, pstInfo, pstLocal);
    if (CFG_IsDatFile(szPath, pstLocal))
        return CFG_GetExtraInfoFromDatFile(InnerStartupFile(szPath).Path(), pstInfo, pstLocal);
    if (CFG_IsZipFile(szPath, pstLocal))
        return CFG_GetExtraInfoFromZipFile(InnerStartupFile(szPath).Path(), pstInfo, pstLocal);
    return CFG_IsDbFile(szPath, pstLocal) ? CFG_OK : Fail(CFG_ERR_FILENAME_INVALID, "ExtraInfo");
}

uint32_t CFG_GetExtraInfoFromCfgFile(const char *szPath, CFG_EXTRA_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    const std::unique_ptr<FILE, CloseFile> file(CMF_VFS_FOpen(szPath, "rb"));
    if (!file)
        return Fail(0xFFFFFFFF, "CMF_VFS_FOpen");
    ParseHead(
        [&](char *szLine, uint32_t *puiEnd) {
            return CFG_GetLine(file.get(), szLine, CFG_TEXT_LINE_SIZE, puiEnd, 0, pstLocal);
        },
        pstInfo, pstLocal);
    return CFG_OK;
}

uint32_t CFG_GetExtraInfoFromZipFile(const char *szPath, CFG_EXTRA_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    const ZipText text(pstLocal);
    if (!text.Get())
        return Fail(CFG_ERR_MALLOC_FAILED, "ZipCb");
    const bool bDat = CFG_IsDatFile(szPath, pstLocal) || CFG_IsDatStartupFileValid(szPath, pstLocal);
    const uint32_t uiRet =
        bDat ? KEL_UnzipFileOpen(text.Get(), szPath, CFG_FILE_TEXT) : SMP_UnZipStart(text.Get(), szPath);
    if (uiRet)
        return Fail(uiRet, "UnZipStart");
    ParseHead(
        [&](char *szLine, uint32_t *puiEnd) {
            return CFG_GetLineFromZip(text.Get(), szLine, CFG_TEXT_LINE_SIZE, puiEnd, 0, pstLocal);
        },
        pstInfo, pstLocal);
    return CFG_OK;
}

uint32_t CFG_GetExtraInfoFromDatFile(const char *szPath, CFG_EXTRA_INFO *pstInfo, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_GetExtraInfoFromZipFile(szPath, pstInfo, pstLocal); // reads the text alone
}

// ---- After a save ------------------------------------------------------------------------------------------

uint32_t CFG_SetSaveExtraInfo2Rdb(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SAVE_CONTEXT *pstSave = SaveOf(pstContext);
    if (!pstSave || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SaveExtraInfo");
    CFG_DEBUG(" pstSaveContext->ucSaveType:  %d\r\n", pstSave->ucSaveType);
    CFG_DEBUG(" pstSaveContext->aucFileName:  %s\r\n", pstSave->aucFileName);
    CFG_DEBUG(" pstSaveContext->aucTmpFileName:  %s\r\n", pstSave->aucTmpFileName);
    if (!pstSave->ucSaveStartup && !pstSave->ucDatTarget &&
        !IsNextStartupPath(pstSave->uiLrId, pstSave->uiVrId, pstSave->aucFileName, pstLocal))
        return CFG_OK;
    const char *szWritten = pstSave->aucTmpFileName;
    if (!CFG_IsDatFile(szWritten, pstLocal) && !CFG_IsDbFile(szWritten, pstLocal)) { // a bare database has no text
        if (uint32_t uiRet = CFG_UpdateFileSaveInfo2RDb(pstSave, 0, pstLocal))
            return Fail(uiRet, "FileSaveInfo");
        if (uint32_t uiRet = CFG_UpdateFileCRC2RDb(pstSave, pstLocal))
            return Fail(uiRet, "FileCRC");
    }
    return Report(TellStandby(CFG_BAKEVT_EXTRA_INFO, nullptr, pstLocal), "ExecBackup");
}

uint32_t CFG_UpdateFileSaveInfo2RDb(CFG_SAVE_CONTEXT *pstSave, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    if (*pstSave->aucTmpFileName) // without it only inner data were saved
        if (uint32_t uiRet = TakeFromFile(pstSave->uiLrId, pstSave->uiVrId, pstSave->aucTmpFileName, pstLocal))
            return uiRet;
    for (uint32_t i = 0; i < pstSave->uiVsNum; ++i) {
        const CFG_SAVE_VS &stVs = pstSave->pstVs[i];
        if (uint32_t uiRet = TakeFromFile(pstSave->uiLrId, stVs.uiVsId, stVs.szTmpPath, pstLocal))
            return uiRet;
    }
    return CFG_OK;
}

uint32_t CFG_UpdateFileCRC2RDb(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    pstSave->uiFileCrc = 0;
    if (*pstSave->aucTmpFileName)
        if (uint32_t uiRet = CFG_CalculateFileCRC(pstSave->aucTmpFileName, &pstSave->uiFileCrc, pstLocal))
            return Fail(uiRet, "CalFileCRC");
    uint32_t uiSecond = pstSave->uiFileCrc;
    if (pstSave->uiVrId == 0 && *pstSave->szTmpInnerFile && KEL_VFS_IsFileExist(pstSave->szTmpInnerFile)) {
        if (uint32_t uiRet = CFG_CalculateFileCRC(pstSave->szTmpInnerFile, &uiSecond, pstLocal))
            return Fail(uiRet, "CalInnerCRC");
        pstSave->uiTotalCrc = uiSecond;
        CFG_DEBUG("device.sys file is: %s total CRC: %d \r\n", pstSave->szTmpInnerFile, uiSecond);
    }
    // The file of inner data may be empty, and its code is 0 then.
    const uint32_t uiWith = uiSecond ? uiSecond : pstSave->uiFileCrc;
    if (uint32_t uiRet = CFG_VsConfigCRCCodeSet(pstSave->uiLrId, pstSave->uiVrId, pstSave->uiFileCrc, uiWith, pstLocal))
        return Fail(uiRet, "SetCRCCode");
    CFG_DEBUG("\r\n The CRC of Vs:%d save file crc 0x%x, rel file crc 0x%x", pstSave->uiVrId, pstSave->uiFileCrc,
              uiSecond);
    for (uint32_t i = 0; i < pstSave->uiVsNum; ++i) {
        const CFG_SAVE_VS &stVs = pstSave->pstVs[i];
        uint32_t uiCrc = 0;
        if (uint32_t uiRet = CFG_CalculateFileCRC(stVs.szTmpPath, &uiCrc, pstLocal))
            return Fail(uiRet, "CalVsCRC");
        if (uint32_t uiRet = CFG_VsConfigCRCCodeSet(pstSave->uiLrId, stVs.uiVsId, uiCrc, 0, pstLocal))
            return Fail(uiRet, "SetVsCRCCode");
        CFG_DEBUG("\r\n The rdb  CRC of Vs:%d save file  is %#x", stVs.uiVsId, uiCrc);
    }
    return CFG_OK;
}

uint32_t CFG_UpdateDBDiffVerifyCode(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiClear, CFG_LOCAL_DATA *pstLocal)
{
    Description desc;
    if (uint32_t uiRet = desc.Read(uiLrID, uiVrID, pstLocal))
        return uiRet;
    desc->stMagicHead = {CFG_DES_MAGIC, sizeof(desc->MagicID)};
    desc->MagicID = uiClear ? 0 : CFG_RDB_GetMagicCode();
    if (uint32_t uiRet = desc.Write())
        return uiRet;
    return Report(TellStandby(CFG_BAKEVT_VERIFY_INFO, nullptr, pstLocal), "ExecBackup");
}

uint32_t CFG_RDB_GetMagicCode(void)
{
    constexpr uint32_t IN_PLACE_OF_NONE = 0x5A17C0DE;
    const uint32_t uiCode = CMF_CRYPTRandom(UINT32_MAX);
    return uiCode ? uiCode : IN_PLACE_OF_NONE;
}

// ---- After a commit ------------------------------------------------------------------------------------------

uint32_t CFG_SetCommitExtraInfo2Rdb(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetSessionCB");
    const uint32_t uiLrID = pstSession->uiLrId, uiVrID = pstSession->uiVrId;
    Report(CFG_MakeLastChangedTick(uiLrID, uiVrID, pstLocal), "MakeChgTick");
    Report(TellStandby(CFG_BAKEVT_TIME_TICK, CFG_BakHandle(uiVrID), pstLocal), "BakChgTick");

    constexpr uint32_t CHANGED = 1;
    CFG_EXTRA_INFO stInfo{};
    if (uint32_t uiRet = CFG_MakeCfgExtraInfo(uiLrID, uiVrID, usSessionId, CHANGED, &stInfo, pstLocal))
        return Fail(uiRet, "MakeCfgExtra");
    if (uint32_t uiRet = CFG_SetCfgExtraInfo2RDBDes(uiLrID, uiVrID, &stInfo, CFG_EXTRA_FROM_COMMIT, pstLocal))
        return Fail(uiRet, "SetCfgExtraInfo");
    if (uint32_t uiRet = TellStandby(CFG_BAKEVT_EXTRA_INFO, nullptr, pstLocal))
        return Fail(uiRet, "ExecBackupNew");

    // What a start replays is in the saved file already.
    const bool bBuildrun = SessionKind(*pstSession) == CFG_SSN_KIND_BUILDRUN;
    if (!bBuildrun && pstLocal->CompState != CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT)
        CFG_UpdateExtraInfoToMngFile(usSessionId, pstLocal);
    return CFG_OK;
}

uint32_t CFG_UpdateExtraInfoToMngFile(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t UPDATE_FAILED = 0x00801F31;
    if (!SavesEachCommit(pstLocal->stPolicy))
        return CFG_OK;
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetSessionCB");
    Description desc;
    if (uint32_t uiRet = desc.Read(pstSession->uiLrId, pstSession->uiVrId, pstLocal))
        return uiRet;
    if (MIM_DBDiffFile_UpdataFileExtraInfo(&desc->stExtraHead, pstLocal))
        return Fail(UPDATE_FAILED, "Update Extra");
    struct {
        uint32_t auiReserved[3];
        uint8_t ucExtraInfo, aucReserved[3];
    } stPoint{.auiReserved = {}, .ucExtraInfo = 1, .aucReserved = {}};
    static_assert(sizeof(stPoint) == 16);
    return Report(TellStandby(CFG_BAKEVT_CONFIG_POINT, &stPoint, pstLocal), "ExecBackup");
}

// ---- The query -------------------------------------------------------------------------------------------------

uint32_t CFG_QueryFileExtraInfo(DMS_MSG *pstReq, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_EXTRA_DISP_REC stRec{};
    const uint32_t uiNum = ReadNextStartupFile(pstReq, &stRec, pstLocal) ? 1 : 0;
    Report(CFG_CreateQueryCfgRsp(pstReq, PLT_QUERY_COMPLETE, CFG_CLASS_FILE_EXTRA_INFO, sizeof(stRec), uiNum, &stRec,
                                 pstLocal, ppstRsp),
           "CreateQuery");
    return CFG_OK;
}
