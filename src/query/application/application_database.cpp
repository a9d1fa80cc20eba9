/*
 * Has the ADM write the applications' databases, then packs them with the configuration file saved
 * last. The request opens a temporary session and a queue entry and sets the persisting flag; the
 * answer or the timeout clears the flag and deletes the session. A good answer packs the files if
 * the save asked for that, and orders the copy to the standby in any case. Packing works in
 * temporary folders and replaces the saved file only as its last step.
 */
#include "query/application/application_database.h"

#include "backup/event/saved_file_event.h"
#include "file/startup/startup_file.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"
#include "ha/upgrade/upgrade.h"
#include "platform/system/protected_file.h"
#include "query/inner/inner_config.h"
#include "session/system_session.h"

namespace
{

// One hour for the ADM's answer.
constexpr uint32_t WAIT_MS = 3600000;

// A folder for one save; it goes with its content.
class SaveFolder
{
public:
    SaveFolder() = default;
    // A copy would delete the same folder a second time, perhaps while the other is still in use.
    SaveFolder(const SaveFolder &) = delete;
    SaveFolder &operator=(const SaveFolder &) = delete;
    ~SaveFolder()
    {
        // If Make failed, szDir names no folder of this object, so nothing is deleted.
        if (bMade)
            CMF_DeleteDir(szDir);
    }
    uint32_t Make()
    {
        const uint32_t uiRet = CMF_CreateTimestampDirForSave(szDir, sizeof(szDir));
        bMade = uiRet == CFG_OK;
        return uiRet ? Fail(uiRet, "CreateTime") : CFG_OK;
    }
    const char *Dir() const { return szDir; }

private:
    char szDir[CFG_PATH_LEN] = "";
    bool bMade = false;
};

// Texts that do not fit give no path, and the file is not found.
template <class... Part> std::string Path(const char *szFormat, Part... part)
{
    char szPath[CFG_PATH_LEN];
    const int iLen = snprintf(szPath, sizeof(szPath), szFormat, part...);
    // snprintf returns the length it wanted, without the terminator, or a negative value on error.
    // A text exactly as long as the buffer is already cut, hence the strict comparison.
    return iLen > 0 && static_cast<uint32_t>(iLen) < sizeof(szPath) ? szPath : "";
}

// ---- The request to the ADM ------------------------------------------------------------------------------

// All that lives as long as the request is under way. What is not kept at the end is undone.
class Errand
{
public:
    explicit Errand(CFG_LOCAL_DATA *pstLocal) : pstLocal(pstLocal) {}
    Errand(const Errand &) = delete;
    Errand &operator=(const Errand &) = delete;
    ~Errand()
    {
        // Covers every early return of CFG_SendPersistentReq2ADM: whatever was reached by then is
        // undone, the queue entry before the session it belongs to.
        if (pstContext)
            CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal);
        if (usSessionId != CFG_SESSION_NONE)
            CFG_DeleteSysTempSession(usSessionId, pstLocal);
    }
    void Keep()
    {
        // These values mean "nothing to undo" to the destructor. After this, the answer or the
        // timeout must clean up.
        pstContext = nullptr;
        usSessionId = CFG_SESSION_NONE;
    }

    uint16_t usSessionId = CFG_SESSION_NONE, usQueueId = CFG_QUEUE_NONE;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;

private:
    CFG_LOCAL_DATA *pstLocal;
};

uint32_t ChooseAdm(uint32_t &uiAdmCid, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t *puiList = nullptr, uiNum = 0;
    const uint32_t uiRet = CFG_GetParallelByCompType(PLT_TYPE_ADM, &puiList, &uiNum, pstLocal);
    // Takes the list over before the result is checked, so that it is freed on each return below.
    const Block<uint32_t> list(puiList);
    if (uiRet)
        return Fail(uiRet, "GetParallel");
    if (!puiList || uiNum == 0)
        return Fail(CFG_ERR_PARA_INVALID, "GetParallel");
    // A single ADM is taken as it is; with two or more it is the second, so of three the one at
    // index 1.
    uiAdmCid = puiList[uiNum == 1 ? 0 : 1];
    return CFG_OK;
}

void SetPersisting(bool bOn, CFG_LOCAL_DATA *pstLocal)
{
    // The flag is kept here and in Dep; both must change together.
    pstLocal->stQuery.ucPersisting = bOn;
    bOn ? Dep_SetPersistAppdbFlag() : Dep_ReSetPersistAppdbFlag();
}

// ---- The package -------------------------------------------------------------------------------------------

uint32_t CopyDatabases(const char *szDir)
{
    const std::vector<FolderEntry> databases = AppDatabases();
    if (databases.empty()) // an archive is never quite empty, and this folder stands for "no databases"
        return P_QEB_Mkdir(Path("%s/%s", szDir, "appconf").c_str(), 0755, 0) ? CFG_ERR_FILE_WRITE_FAIL : CFG_OK;
    // Stops at the first file that fails; the copies made so far go with the caller's SaveFolder.
    for (const auto &[path, name] : databases)
        if (uint32_t uiRet = CMF_CopyFile(path.c_str(), Path("%s/%s", szDir, name.c_str()).c_str()))
            return Fail(uiRet, "CopyFile");
    return CFG_OK;
}

// Whether a start can take the databases out again; command text is read as it is.
bool MayBePacked(const char *szFile, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_IsDatFile(szFile, pstLocal) || CFG_IsZipFile(szFile, pstLocal);
}

} // namespace

std::string AppDatabaseFolder()
{
    char szRoot[CFG_PATH_LEN] = "";
    QEB_GetCommonRootPath(szRoot, sizeof(szRoot));
    return Path("%s/%s", szRoot, "data/app/");
}

std::vector<FolderEntry> AppDatabases()
{
    // The folder ends with a slash, so the prefix can follow directly: a root of "/r" gives
    // "/r/data/app/appconf_*".
    return FilesLike(AppDatabaseFolder() + CFG_APPDB_FILE_PREFIX + "*");
}

uint32_t CFG_SendPersistentReq2ADM(DMS_MSG *pstSaveReq, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstSaveReq || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    uint32_t uiLrID = 0, uiVrID = 0, uiTransNo = 0, uiAdmCid = 0;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstSaveReq), &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    // Declared before anything is taken, so each return below undoes what has been done so far.
    Errand errand(pstLocal);
    if (uint32_t uiRet =
            CFG_CreateSysTempSession(CFG_CommMsgSendIdGet(pstSaveReq), pstLocal, uiLrID, uiVrID, &errand.usSessionId))
        return Fail(uiRet, "CreateSysTemp");
    if (uint32_t uiRet = CFG_AllocMsgTransID(pstLocal, &uiTransNo))
        return Fail(uiRet, "AllocMsgTrans");
    DMS_MSG *pstReq = nullptr;
    if (uint32_t uiRet = CFG_AllocPersistentReqMsg(errand.usSessionId, uiTransNo, &pstReq, pstLocal))
        return Fail(uiRet, "AllocPersistent");
    Msg request(pstReq);
    if (uint32_t uiRet = CFG_GetWaitQueueID(uiLrID, uiVrID, pstLocal, &errand.usQueueId))
        return Fail(uiRet, "GetWaitQueue");
    if (uint32_t uiRet = CFG_Insert2Queue(pstReq, pstLocal, errand.usQueueId, WAIT_MS, &errand.pstContext))
        return Fail(uiRet, "Insert2Queue");
    if (uint32_t uiRet = ChooseAdm(uiAdmCid, pstLocal))
        return uiRet;
    CFG_CommMsgSendIdSet(pstReq, pstLocal->ThisCid);
    // The message is handed over whether or not the send succeeds; pstReq must not be used after
    // this.
    if (uint32_t uiRet = CFG_MsgSend(uiAdmCid, request.release(), pstLocal))
        return Fail(uiRet, "MsgSend");
    // Only a request that has gone out is kept. The flag is set after that too, because a failed
    // send brings no answer that would clear it.
    errand.Keep();
    SetPersisting(true, pstLocal);
    return CFG_OK;
}

uint32_t CFG_AllocPersistentReqMsg(uint16_t usSessionId, uint32_t uiTransNo, DMS_MSG **ppstMsg,
                                   CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiBody = CFG_APPDB_OPER_PERSIST;
    DMS_MSG *pstMsg = CFG_MsgAlloc(&pstLocal->ThisCid, uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, sizeof(uiBody));
    if (!pstMsg)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "MsgAlloc");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    stHead.ucMsgType = CFG_CFGI_SAVE_APPDB;
    stHead.usSessionId = usSessionId;
    stHead.uiSenderId = pstLocal->ThisCid;
    stHead.usBlockNum = 1;
    stHead.usTransType = CFG_PHASE_OWN_REQUEST;
    stHead.usDataLen = sizeof(uiBody);
    // The body follows the header directly. Its size must agree in three places: the allocation,
    // usDataLen and this copy, here 4 bytes each.
    memcpy(&stHead + 1, &uiBody, sizeof(uiBody));
    CFG_SetConfigChgFlowIdBySession(usSessionId, pstMsg);
    *ppstMsg = pstMsg;
    return CFG_OK;
}

// ---- The ADM has answered, or has not -----------------------------------------------------------------------

uint32_t CFG_SaveAppdbTerRspOnNormal(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_SaveAppdbTerRspProc(pstRsp, pstLocal, ppstRsp);
}

uint32_t CFG_SaveAppdbTerRspProc(DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstRsp || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    uint16_t usQueueId = CFG_QUEUE_NONE;
    uint32_t uiLrID = 0, uiVrID = 0;
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_GetMsgContextAll(pstRsp, pstLocal, &usQueueId, &uiLrID, &uiVrID, &pstContext))
        return Fail(uiRet, "GetMsgContext");
    // Cleared before the result is looked at, so a refusal by the ADM ends the persisting state as
    // well.
    SetPersisting(false, pstLocal);
    const uint32_t uiResult = CFG_GetMessageResult(pstRsp);
    CFG_DEBUG("The adm save appdb rsp result is %#x", uiResult);
    if (uiResult) {
        Fail(uiResult, "SaveAppdbErr");
    } else {
        // Neither outcome changes the result of this function, and the standby gets its order even
        // if packing fails or was not asked for.
        if (pstLocal->stQuery.ucSaveWithAppdb == 1)
            CFG_SaveCfgFileWithAppdb(pstLocal);
        CFG_SendCopyAppdbMessage(pstLocal);
    }
    // Read now, because the context is gone after the next call and the session is deleted last.
    const uint16_t usSessionId = pstContext->usSessionId;
    Report(CFG_DeleteMsgFromQueueByContext(usQueueId, pstContext, pstLocal), "DeleteMsgFrom");
    CFG_DeleteSysTempSession(usSessionId, pstLocal);
    return CFG_OK;
}

uint32_t CFG_SaveAppdbMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext)
        return CFG_ERR_PARA_NULLPTR;
    // Only the session and the flag are dealt with; the context is read but not deleted here.
    // Nothing is packed, so the saved file stays without databases.
    CFG_DeleteSysTempSession(pstContext->usSessionId, pstLocal);
    SetPersisting(false, pstLocal);
    return CFG_OK;
}

// ---- Packing ------------------------------------------------------------------------------------------------

uint32_t CFG_CopyAndZipAppdbFile(void)
{
    SaveFolder copies;
    if (uint32_t uiRet = copies.Make())
        return uiRet;
    if (uint32_t uiRet = CopyDatabases(copies.Dir()))
        return uiRet;
    // The archive is written beside the folder, not in it, so it outlives the copies, which are
    // deleted on return. CFG_SaveCfgFileWithAppdb fetches it from there.
    return Report(KEL_Zip(copies.Dir(), Path("%s/../%s", copies.Dir(), "appconf").c_str(), 1, 1), "KEL_Zip");
}

uint32_t CFG_SaveCfgFileWithAppdb(CFG_LOCAL_DATA *pstLocal)
{
    char szSaved[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetAbsolutPathName(pstLocal->stQuery.szLastSavedFile, szSaved, pstLocal))
        return Fail(uiRet, "absolute");
    const char *szName = CMF_GetFileNameFromPath(szSaved);
    // Any other kind of file is left as it was saved, and that counts as success.
    if (!szName || !MayBePacked(szName, pstLocal)) {
        Note("NoAppdbInFile");
        return CFG_OK;
    }
    if (uint32_t uiRet = CFG_CopyAndZipAppdbFile())
        return Fail(uiRet, "CopyAndZip");
    SaveFolder package;
    if (uint32_t uiRet = package.Make())
        return uiRet;
    // Looks in the parent of the new folder for what CFG_CopyAndZipAppdbFile left in the parent of
    // its own, so both folders must be made in the same place.
    if (uint32_t uiRet = CFG_MoveFileRobust(Path("%s/../%s", package.Dir(), CFG_APPDB_ARCHIVE).c_str(),
                                            Path("%s/%s", package.Dir(), CFG_APPDB_ARCHIVE).c_str(), 1, pstLocal))
        return Fail(uiRet, "MoveFile");
    const InnerStartupFile file(szSaved); // packages in packages would grow with every save
    if (file.Result())
        return Fail(file.Result(), "UnzipFile");
    // Stored under the name of the saved file, whatever the unpacked one is called.
    if (uint32_t uiRet = CMF_CopyFile(file.Path(), Path("%s/%s", package.Dir(), szName).c_str()))
        return Fail(uiRet, "CopyFile");
    // For a saved "a.zip" this is "a.zip.zip" beside the folder. Inside the folder it would become
    // part of what is being packed.
    const std::string archive = Path("%s/../%s.zip", package.Dir(), szName);
    if (uint32_t uiRet = KEL_Zip(package.Dir(), archive.c_str(), 1, 1))
        return Fail(uiRet, "zipdatFail");
    // The first step that touches the saved file; any failure before it leaves that file as it
    // was.
    uint32_t uiRet = PLT_MoveOver(archive.c_str(), szSaved);
    // Called before the result is checked, so it runs after a failed move too.
    CFG_ProtectStartupFile(0, 0, pstLocal);
    if (uiRet) {
        // The archive lies outside the package folder, so the destructor of SaveFolder would leave
        // it behind.
        CMF_VFS_DeleteFile(archive.c_str());
        return Fail(uiRet, "MoveFileFail");
    }
    TellStandbySavedFiles(0, szName, pstLocal); // it has the file without them
    return CFG_OK;
}

void CopyDatabasesToNewStandby(CFG_LOCAL_DATA *pstLocal)
{
    // No order is given during an upgrade or when there is no database to copy.
    if (!IsUpgrading(pstLocal) && !AppDatabases().empty())
        CFG_SendCopyAppdbMessage(pstLocal);
}

uint32_t CFG_SendCopyAppdbMessage(CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t FIELD_NUM = 1;
    const CFG_BACKUP_CB &stBackup = pstLocal->stBackupCb;
    // Without a valid standby, or on a board that is not master, there is nothing to do, and
    // callers see success.
    if (stBackup.IsSupportHA != 1 || stBackup.HaState != CFG_HA_STATE_VALID || stBackup.HaRole != CFG_HA_ROLE_MASTER) {
        CFG_DEBUG("CFG no slave board, and no need to backup \r\n");
        return CFG_OK;
    }
    // The body of the order is this one field of 4 bytes.
    const uint32_t uiAll = 0;
    uint32_t uiRet =
        CFG_NotifyInnerConfig(CFG_ATOM_ACTION, CFG_CLASS_COPY_APPDB, sizeof(uiAll), &uiAll, FIELD_NUM, 0, pstLocal);
    return uiRet ? Fail(uiRet, "NotifyInner") : CFG_OK;
}
