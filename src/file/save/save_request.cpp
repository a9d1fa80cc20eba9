// The save's request to the DBMS component: which files it writes, and for whom.
#include "debug/log_id.h"
#include "file/configuration_file.h"
#include "file/save/save.h"
#include "file/save/save_admission.h"
#include "file/save/save_bookkeeping.h"
#include "file/save/save_completion.h"
#include "file/save/save_files.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/message/message.h"
#include "frame/state/local_data.h"
#include "platform/depository/candidate.h"
#include "platform/log/flow_log.h"
#include "platform/system/board.h"
#include "session/lock/startup_lock.h"

namespace
{

constexpr uint32_t SAVE_POLICY_FORCED = 1;

void FlowLog(const CFG_LOCAL_DATA *pstLocal, const char *szText)
{
    if (FlowLog_LevelCheck(&pstLocal->stFlowLog, CFG_FLOWLOG_LEVEL))
        PLT_FlowLogPrint(&pstLocal->stFlowLog, 0, "%s", szText);
}

CFG_SAVE_BLOCK NewSaveBlock(const CFG_SAVE_CONTEXT &stSave, uint32_t uiVrID, uint16_t usKind, const char *szPath)
{
    CFG_SAVE_BLOCK stBlock{};
    stBlock.usType = CFG_BLOCK_SAVE;
    stBlock.usLen = sizeof(CFG_SAVE_BLOCK) - sizeof(CFG_CFGI_BLOCK);
    stBlock.uiLrId = stSave.uiLrId;
    stBlock.uiVrId = uiVrID;
    stBlock.usFileKind = usKind;
    CopyText(stBlock.szPath, szPath); // one that does not fit stays empty and is refused with the others
    return stBlock;
}

CFG_SAVE_BLOCK MainBlock(const CFG_SAVE_CONTEXT &stSave)
{
    CFG_SAVE_BLOCK stBlock = NewSaveBlock(stSave, stSave.uiVrId, CFG_SAVE_KIND_CONFIG, stSave.aucTmpFileName);
    const bool bForced = stSave.ucSaveType == CFG_SAVE_FORCED;
    stBlock.uiVsysId = stSave.uiVsysId;
    stBlock.uiRequestWord = stSave.uiRequestWord;
    memcpy(stBlock.szRequestText, stSave.szRequestText, sizeof(stBlock.szRequestText));
    stBlock.uiForce = bForced || stSave.uiSavePolicy == SAVE_POLICY_FORCED;
    stBlock.uiForced = bForced;
    return stBlock;
}

uint32_t NameDatabaseFile(CFG_SAVE_CONTEXT &stSave)
{
    const int iLen =
        snprintf(stSave.szTmpRelDbFile, sizeof(stSave.szTmpRelDbFile), "%s/%s", stSave.szTmpDir, CFG_FILE_DATABASE);
    if (iLen > 0 && static_cast<size_t>(iLen) < sizeof(stSave.szTmpRelDbFile))
        return CFG_OK;
    stSave.szTmpRelDbFile[0] = '\0';
    return Fail(CFG_ERR_SAVE_FAILED, "RelDbPath");
}

uint32_t FillBlock(CFG_SAVE_BLOCK &stBlock, const SavedFile &stFile, CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal)
{
    switch (stFile.eRole) {
    case SavedFile::MAIN:
        stBlock = MainBlock(stSave);
        break;
    case SavedFile::SECTION:
        return CFG_SetSaveVsysReqMsgInfo(&stBlock, &stSave, pstLocal);
    case SavedFile::INNER:
        stBlock = NewSaveBlock(stSave, stFile.uiVrID, CFG_SAVE_KIND_INNER, stFile.szPath);
        break;
    case SavedFile::INNER_EX:
        stBlock = NewSaveBlock(stSave, stFile.uiVrID, CFG_SAVE_KIND_INNER_EX, stFile.szPath);
        break;
    case SavedFile::SYSTEM_TEXT:
        stBlock = NewSaveBlock(stSave, stFile.uiVrID, CFG_SAVE_KIND_CONFIG, stFile.szPath);
        break;
    case SavedFile::DATABASE:
        return CFG_SetSaveRelDbReqMsgInfo(&stBlock, &stSave, pstLocal);
    case SavedFile::DATABASE_ONLY:
        if (stSave.ucSaveType == CFG_SAVE_DATABASE_ONLY)
            if (uint32_t uiRet = NameDatabaseFile(stSave))
                return uiRet;
        stBlock = NewSaveBlock(stSave, stFile.uiVrID, CFG_SAVE_KIND_CONFIG, stFile.szPath);
        stBlock.ucIsRelDb = 1;
        break;
    }
    return CFG_OK;
}

// Room for the blocks, and behind them for the flow log while one is written.
DMS_MSG *NewSaveRequest(size_t ulBlocks, const CFG_LOCAL_DATA *pstLocal)
{
    const size_t ulLen = ulBlocks * sizeof(CFG_SAVE_BLOCK);
    if (ulLen > UINT16_MAX)
        return nullptr;
    const uint32_t uiFlowLog = pstLocal->stFlowLog.uiActive ? sizeof(FLOWLOG_CB) : 0;
    DMS_MSG *pstMsg =
        CFG_MsgAlloc(&pstLocal->ThisCid, 0, CFG_INTF_SMP, CFG_SUBINTF_CFG, static_cast<uint32_t>(ulLen) + uiFlowLog);
    if (pstMsg && uiFlowLog)
        memcpy(reinterpret_cast<uint8_t *>(CfgiHead(pstMsg) + 1) + ulLen, &pstLocal->stFlowLog, uiFlowLog);
    return pstMsg;
}

// An upgrade brings its own configuration, and nothing may overwrite it.
uint32_t CheckUpgrade(const CFG_SAVE_CONTEXT &stSave, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiFlag = PDT_GetLockSaveCfgFlag ? PDT_GetLockSaveCfgFlag() : 0;
    if (!uiFlag)
        return CFG_OK;
    CMF_Diag(pstLocal->ThisCid, CFG_ERR_SYSTEM_BUSY,
             "[CFG_ExecSaveProc] call fun [PDT_GetLockSaveCfgFlag] wrong, RetCode = 0x%08x", uiFlag);
    CFG_AddSysBusyInfoCodeParas(pstLocal, CFG_BUSY_UPGRADE);
    LogSaveRefusal(CFG_ERR_SYSTEM_BUSY, "system is upgrading", stSave.ucSaveType, stSave.uiVrId, pstLocal);
    FlowLog(pstLocal, "busy : other user is upgrading or degrading");
    return CFG_ERR_SYSTEM_BUSY;
}

uint32_t LockForSave(const CFG_SAVE_CONTEXT &stSave, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiBusyEvt = CFG_BUSY_NONE;
    uint32_t uiRet = CFG_MutexForSave(stSave.uiLrId, stSave.uiVrId, usSessionId, &uiBusyEvt, CFG_ERR_IS_SAVE, pstLocal);
    if (uiRet)
        LogSaveRefusal(uiRet, "locking the system failed", stSave.ucSaveType, stSave.uiVrId, pstLocal);
    else
        FlowLog(pstLocal, "lock for save success");
    return uiRet;
}

void ResetProgress(uint16_t usSessionId)
{
    CMF_DB_REF stRef{};
    DEP_SessionGetDBID(usSessionId, &stRef.uiCdbId, &stRef.uiDbId);
    CMF_DBInfo_ResetBkpProgress(&stRef);
}

} // namespace

uint32_t CFG_ExecSaveProc(DMS_MSG *pstReq, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstReq || !SaveOf(pstContext) || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "ExecSave");
    CFG_SAVE_CONTEXT &stSave = *SaveOf(pstContext);
    const uint16_t usSessionId = pstContext->usSessionId;
    uint32_t uiRet = CheckUpgrade(stSave, pstLocal);
    if (!uiRet)
        uiRet = LockForSave(stSave, usSessionId, pstLocal);
    if (uiRet) {
        stSave.uiRet = uiRet;
        return uiRet;
    }
    if (stSave.uiLrId != 0)
        Report(CFG_UpdateRdbVeriCode(usSessionId, pstLocal), "UpdateRdbVeriCode");
    ResetProgress(usSessionId);
    return Report(CFG_SendSaveReqMsg(pstReq, pstLocal->uiDbmsCid, pstContext, pstLocal), "SendSaveReqMsg");
}

uint32_t CFG_SendSaveReqMsg(DMS_MSG *, uint32_t uiDbmsCid, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    if (!SaveOf(pstContext) || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SendSaveReq");
    CFG_SAVE_CONTEXT &stSave = *SaveOf(pstContext);
    stSave.uiFileNum = static_cast<uint32_t>(FilesToWrite(stSave).size());
    if (!stSave.uiFileNum)
        return Fail(CFG_ERR_SAVE_FAILED, "NoFileToSave");
    Msg msg(NewSaveRequest(stSave.uiFileNum, pstLocal));
    if (!msg)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "WithExtraSpace");
    CFG_SetSaveMsgHeader(msg.get(), pstContext->usSessionId, pstContext->uiTransNo,
                         static_cast<uint16_t>(stSave.uiFileNum), pstLocal);
    if (uint32_t uiRet = CFG_SetSaveReqMsgInfo(msg.get(), &stSave, pstLocal))
        return uiRet;
    // The save has what runs now. Somebody may commit before it ends.
    stSave.uiConfigId = DEP_VsConfigIDGet(stSave.uiLrId, stSave.uiVrId);
    stSave.uiUserConfigId = DEP_VsUserConfigIDGet(stSave.uiLrId, stSave.uiVrId);
    FlowLog(pstLocal, "send to dbms");
    uint32_t uiRet = CFG_MsgSend(uiDbmsCid, msg.release(), pstLocal);
    return uiRet ? (Fail(uiRet, "MsgSend"), CFG_ERR_SAVE_FAILED) : CFG_OK;
}

void CFG_SetSaveMsgHeader(DMS_MSG *pstMsg, uint16_t usSessionId, uint32_t uiTransNo, uint16_t usBlockNum,
                          CFG_LOCAL_DATA *pstLocal)
{
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    stHead.ucMsgType = CFG_CFGI_SAVE;
    stHead.uiTransNo = __builtin_bswap32(uiTransNo);
    stHead.usSessionId = usSessionId;
    stHead.uiSenderId = pstLocal->ThisCid;
    stHead.usBlockNum = usBlockNum;
    stHead.usTransType = CFG_PHASE_OWN_REQUEST | CFG_MSGTRANS_TYPE_ORG_REQ;
    stHead.usDataLen = static_cast<uint16_t>(usBlockNum * sizeof(CFG_SAVE_BLOCK));
}

uint32_t CFG_SetSaveReqMsgInfo(DMS_MSG *pstMsg, CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal)
{
    const std::vector<SavedFile> files = FilesToWrite(*pstSave);
    const size_t ulLen = files.size() * sizeof(CFG_SAVE_BLOCK);
    if (ulLen != CfgiHead(pstMsg)->usDataLen || ulLen + sizeof(CFG_CFGI_MSG_HDR) > CFG_CommMsgLenGet(pstMsg))
        return Fail(CFG_ERR_SAVE_FAILED, "SaveBlockNum");
    auto *pstBlock = reinterpret_cast<CFG_SAVE_BLOCK *>(CfgiHead(pstMsg) + 1);
    for (const SavedFile &stFile : files) {
        if (uint32_t uiRet = FillBlock(*pstBlock, stFile, *pstSave, pstLocal))
            return uiRet;
        if (!*pstBlock++->szPath)
            return Fail(CFG_ERR_SAVE_FAILED, "SavePathEmpty");
    }
    return CFG_OK;
}

uint32_t CFG_SetSaveVsysReqMsgInfo(CFG_SAVE_BLOCK *pstBlock, const CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *)
{
    CFG_DEBUG("[SaveVsys]Set save vsys %u req msg.", pstSave->uiVsysId);
    *pstBlock = NewSaveBlock(*pstSave, pstSave->uiVrId, CFG_SAVE_KIND_CONFIG, pstSave->aucTmpFileName);
    pstBlock->uiVsysId = pstSave->uiVsysId;
    pstBlock->uiForce = pstSave->uiSavePolicy == SAVE_POLICY_FORCED;
    return CFG_OK;
}

uint32_t CFG_SetSaveRelDbReqMsgInfo(CFG_SAVE_BLOCK *pstBlock, CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *)
{
    if (uint32_t uiRet = NameDatabaseFile(*pstSave))
        return uiRet;
    *pstBlock = NewSaveBlock(*pstSave, pstSave->uiVrId, CFG_SAVE_KIND_CONFIG, pstSave->szTmpRelDbFile);
    pstBlock->ucNotForDat = !pstSave->ucDatTarget;
    pstBlock->ucIsRelDb = 1;
    return CFG_OK;
}

void CFG_GetSaveMsgConfigId(const DMS_MSG *pstRsp, CFG_SAVE_CONTEXT *pstSave)
{
    // One block of this form, or the answer tells only the result.
    struct {
        CFG_CFGI_BLOCK stHead;
        uint32_t auiResult[2];
        uint32_t uiConfigId, uiUserConfigId;
    } stBlock;
    static_assert(sizeof(stBlock) == 20);
    if (!pstRsp || !pstSave || CfgiHead(pstRsp)->usBlockNum != 1 ||
        CFG_CommMsgLenGet(pstRsp) < sizeof(CFG_CFGI_MSG_HDR) + sizeof(stBlock))
        return;
    memcpy(&stBlock, CfgiHead(pstRsp) + 1, sizeof(stBlock));
    if (stBlock.stHead.usLen != sizeof(stBlock) - sizeof(stBlock.stHead))
        return;
    pstSave->uiConfigId = stBlock.uiConfigId;
    pstSave->uiUserConfigId = stBlock.uiUserConfigId;
}
