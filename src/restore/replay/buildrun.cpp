#include "restore/replay/buildrun.h"

#include "debug/log_id.h"
#include "debug/system_box.h"
#include "frame/entry/component_machine.h"
#include "frame/entry/session_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/own_request.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "frame/time/named_timer.h"
#include "ha/partner.h"
#include "ha/partner_connection.h"
#include "ha/role/self_failure.h"
#include "platform/log/box.h"
#include "platform/model/system_class.h"
#include "restore/dcn.h"
#include "restore/replay/buildrun_end.h"
#include "restore/replay/second_restore.h"
#include "restore/source/chain.h"
#include "restore/source/database_file.h"
#include "session/cli_gone.h"
#include "vs/reset.h"

namespace
{

constexpr uint32_t ANSWER_MS = 300000;

constexpr uint16_t BLOCK_OBJECT = 8;
constexpr uint32_t CLASS_OFFSET = 168; // of the class in the value of an object block

// The records of the command line's policy in an answer.
#pragma pack(push, 1)
struct PolicyRecords {
    uint32_t uiClassId;
    uint8_t aucSpare1[6];
    uint8_t ucKind; // 3
    uint8_t ucSpare;
    uint16_t usNum;
    uint16_t usLen;
    uint8_t aucSpare2[24];
};
#pragma pack(pop)
static_assert(sizeof(PolicyRecords) == 40 && offsetof(PolicyRecords, usNum) == 12);

uint32_t ReadWord(const CFG_CFGI_BLOCK *pstBlock, uint32_t uiOffset)
{
    uint32_t uiValue;
    memcpy(&uiValue, reinterpret_cast<const uint8_t *>(pstBlock + 1) + uiOffset, sizeof(uiValue));
    return uiValue;
}

uint32_t BlockSize(uint32_t uiValueSize)
{
    return static_cast<uint32_t>(sizeof(CFG_CFGI_BLOCK)) + uiValueSize;
}

// --- Requests to the command line -----------------------------------------------------------------

bool HasDomain(uint32_t uiKind)
{
    return uiKind == CFG_BUILDRUN_ALL || uiKind == CFG_BUILDRUN_DOMAIN;
}
bool HasDevice(uint32_t uiKind)
{
    return uiKind == CFG_BUILDRUN_ALL || uiKind == CFG_BUILDRUN_DEVICE;
}

const char *StartupPath(const CFG_VR_CTRL_CB &stVrCb)
{
    return stVrCb.uiVrID ? stVrCb.VsMMBFirstStartupFile : stVrCb.LsStartupFile;
}

void DevicePath(const CFG_VR_CTRL_CB &stVrCb, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    const bool bBackup = CFG_IsVsBakHomeFullPathByMode(stVrCb.uiLrID, stVrCb.uiVrID, stVrCb.LsStartupFile, pstLocal);
    auto *pfnPath = bBackup ? CFG_GetBakInnerCfgFileNamePath : CFG_GetInnerCfgFileNamePath;
    Report(pfnPath(stVrCb.uiLrID, stVrCb.uiVrID, szPath, pstLocal), "DevicePath");
}

const char *FileName(const char *szPath)
{
    const char *szName = CMF_GetFileNameFromPath(szPath);
    return szName ? szName : szPath;
}

// The switches hold for the whole process; the command line's commands look at them.
void ChooseQuickRestore(CFG_VR_CTRL_CB &stVrCb, CFG_LOCAL_DATA *pstLocal)
{
    const bool bQuick =
        CFG_IfSkipBuildrunCheckAndQuickRestore(stVrCb.uiLrID, stVrCb.uiVrID, StartupPath(stVrCb), pstLocal);
    CMF_SetBuildrunCheck(stVrCb.uiLrID, stVrCb.uiVrID, !bQuick);
    CMF_SetQuickRestore(bQuick);
    if (bQuick) {
        stVrCb.bIsQuickRestore = 1;
        CMF_DiagLogBootEvent("Quick Restore", "Set quick restore, flag=%u, vrId=%u", 1, stVrCb.uiVrID);
    }
}

// --- Messages of the command line -----------------------------------------------------------------

// Nobody else may end a replay or change what a domain is said to be restored from.
bool IsFromCommandLine(const DMS_MSG *pstMsg, uint32_t uiLrID, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiSender = CfgiHead(pstMsg)->uiSenderId;
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(uiLrID, 0, pstLocal);
    return uiSender && (uiSender == pstLocal->CliPid || (pstVrCb && uiSender == pstVrCb->CliID));
}

// The domain that one of our own requests is about; 0 and 0 when it names none.
void ReadDomain(const DMS_MSG *pstReq, uint32_t &uiLrID, uint32_t &uiVrID)
{
    uiLrID = uiVrID = 0;
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    while (CFG_GetNextBlock(pstReq, &pstBlock) == CFG_OK && pstBlock)
        if ((pstBlock->usType == CFG_BLOCK_BUILDRUN_DOMAIN || pstBlock->usType == CFG_BLOCK_BUILDRUN_2ND) &&
            pstBlock->usLen >= 2 * sizeof(uint32_t)) {
            uiLrID = ReadWord(pstBlock, 0);
            uiVrID = ReadWord(pstBlock, sizeof(uint32_t));
            return;
        }
}

uint32_t FindRequest(const DMS_MSG *pstRsp, CFG_WAIT_MSG_BUF **ppstContext, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet =
        CFG_GetMsgContext(pstLocal->SmtQID, CfgiHead(pstRsp)->usSessionId, MsgTransNo(pstRsp), pstLocal, ppstContext);
    return uiRet ? Fail(uiRet, "GetMsgCont") : CFG_OK;
}

uint32_t ReadAnswer(const DMS_MSG *pstRsp, uint32_t *puiLrID, uint32_t *puiVrID, uint16_t *pusOpType,
                    CFG_LOCAL_DATA *pstLocal)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    if (CFG_GetNextBlock(pstRsp, &pstBlock) || !pstBlock ||
        (pstBlock->usType != CFG_BLOCK_BUILDRUN_DOMAIN && pstBlock->usType != CFG_BLOCK_BUILDRUN_2ND))
        return Fail(CFG_ERR_COMPMSG_INVALID, "pstBolckHeader");
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = FindRequest(pstRsp, &pstContext, pstLocal))
        return uiRet;
    pstBlock = nullptr;
    if (CFG_GetNextBlock(pstContext->pMsg, &pstBlock) || !pstBlock)
        return Fail(CFG_ERR_COMPMSG_INVALID, "pstBolckHeader");
    *pusOpType = pstBlock->usType;
    ReadDomain(pstContext->pMsg, *puiLrID, *puiVrID);
    return CFG_OK;
}

void ReportSilence(CFG_LOCAL_DATA *pstLocal)
{
    LogTrouble(0, "CFG BuildrunRestoreMsgTimeout", pstLocal);
    WarnOnConsole(pstLocal, "buildrun restore timeout");
    ReportSelfFailure(CFG_SELF_FAILURE_PARTNER, 0, "buildrun restore timeout", pstLocal);
}

bool WaitsForReplay(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->CompState == CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT ||
           pstLocal->CompState == CFG_COMP_STATE_2ND_BUILDRUN_RESTORE_WAIT;
}

} // namespace

uint32_t CFG_StartVrBuildrunRestore(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiLrID = 0;
    if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &uiLrID))
        return Fail(uiRet, "GetEnvValue");
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (stVrCb.LsState != CFG_LS_BUILDRUN)
            continue;
        if (uint32_t uiRet = CMF_GetPIDByLR(CFG_COMP_TYPE_CLI, 0, uiLrID, &stVrCb.CliID))
            return Fail(uiRet, "GetPIDByLR");
        if (pstLocal->CliState != CFG_PARTNER_CONNECTED)
            CFG_TimerBuildrunCli_Start(pstLocal, CFG_SESSION_NONE);
    }
    return CFG_OK;
}

uint32_t CFG_BuildrunCliConnTimeout(CFG_TIMER_PARA *, CFG_LOCAL_DATA *)
{
    CFG_DEBUG("Evt=[%d] Type=[%d] Num=[%d]\r\n", CFG_ERR_BUILDRUN_CLICONN_TIMEOUT, CFG_BOX_MODULE, CFG_BOX_ALL_STATE);
    CFG_DEBUG("BUILDRUN_CLICONN_TIMEOUT");
    return CFG_OK;
}

uint32_t CFG_StartLrBuildRunNotify2CLI(CFG_LOCAL_DATA *pstLocal, uint32_t uiCliPid, uint32_t uiKind)
{
    uint32_t uiLrID = 0;
    if (uint32_t uiRet = QEB_GetEnvValue(PLT_ENV_LOGICAL_SYSTEM, &uiLrID))
        return Fail(uiRet, "GetEnvValue");
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetLrCtrlCB(uiLrID, 0, pstLocal);
    if (!pstVrCb || pstVrCb->LsState != CFG_LS_BUILDRUN)
        return CFG_OK;
    const uint32_t uiRet = CFG_SendBuildRestoreReq2Cli(uiCliPid, pstVrCb->uiLrID, pstVrCb->uiVrID, uiKind, pstLocal);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_REPLAY_ASKED, uiRet);
    if (uiRet) {
        Fail(uiRet, "SendBuild");
        CMF_SystemBoxSyncEnable();
        CFG_DEBUG("CFG_NOTIFY_CLI_BUILDRUN_FAIL");
    }
    return uiRet;
}

uint32_t CFG_SendBuildRestoreReq2Cli(uint32_t uiCliPid, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiKind,
                                     CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SendBuildReq");
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "RealVrCtrlCB");
    DMS_MSG *pstNew = nullptr;
    if (uint32_t uiRet = CFG_MakeBuildRestoreReqMsg(uiCliPid, pstVrCb, uiKind, &pstNew, pstLocal))
        return uiRet;
    Msg pstMsg(pstNew);
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = CFG_Insert2Queue(pstNew, pstLocal, pstLocal->SmtQID, ANSWER_MS, &pstContext))
        return Fail(uiRet, "Insert2Queue");
    if (HasDomain(uiKind))
        ChooseQuickRestore(*pstVrCb, pstLocal);
    return CFG_MsgSend(uiCliPid, pstMsg.release(), pstLocal);
}

uint32_t CFG_MakeBuildRestoreReqMsg(uint32_t, CFG_VR_CTRL_CB *pstVrCb, uint32_t uiKind, DMS_MSG **ppstMsg,
                                    CFG_LOCAL_DATA *pstLocal)
{
    char szDevice[CFG_PATH_LEN] = "";
    DevicePath(*pstVrCb, szDevice, pstLocal);
    const bool bDevice = KEL_VFS_IsFileExist(szDevice);
    if (uiKind == CFG_BUILDRUN_DEVICE && !bDevice)
        return Fail(CFG_ERR_FILE_NOT_EXIST, "device.sys");

    const uint16_t usBlocks = static_cast<uint16_t>(1 + HasDomain(uiKind) + HasDevice(uiKind));
    const uint32_t uiLen = BlockSize(sizeof(CFG_BUILDRUN_REQ_OPTION)) +
                           HasDomain(uiKind) * BlockSize(sizeof(CFG_BUILDRUN_DOMAIN_DATA)) +
                           HasDevice(uiKind) * BlockSize(CFG_PATH_LEN);
    Msg pstMsg(NewOwnRequest(CFG_CFGI_BUILDRUN_RESTORE, 0, usBlocks, uiLen, pstLocal));
    if (!pstMsg)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "MsgAlloc");
    CfgiHead(pstMsg.get())->uiSenderId = pstLocal->ThisPid;

    const uint32_t uiLrID = pstVrCb->uiLrID, uiVrID = pstVrCb->uiVrID;
    CFG_BUILDRUN_REQ_OPTION stOption{.ucVersion = 1};
    CFG_SetProcSegAnnotationFlag(&stOption, pstLocal);
    stOption.ucRestoreMode = DEP_VsResetStateGet(uiLrID, uiVrID) == CFG_VS_RESET_STATE_RUNNING;
    OwnBlocks blocks(pstMsg.get());
    blocks.Add(CFG_BLOCK_BUILDRUN_OPTION, sizeof(stOption), &stOption, sizeof(stOption));
    if (HasDomain(uiKind)) {
        CFG_BUILDRUN_DOMAIN_DATA stDomain{uiLrID, uiVrID, ""};
        if (uint32_t uiRet = CopyText(stDomain.szPath, StartupPath(*pstVrCb)))
            return Fail(uiRet, "StartupPath");
        blocks.Add(CFG_BLOCK_BUILDRUN_DOMAIN, sizeof(stDomain), &stDomain, sizeof(stDomain));
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "Vsid=%u, RestoreMode=%u, Start to buildrun restore form file <%s>.",
                 uiVrID, stOption.ucRestoreMode, FileName(stDomain.szPath));
    }
    if (HasDevice(uiKind) && bDevice) {
        blocks.Add(CFG_BLOCK_BUILDRUN_DEVICE, sizeof(szDevice), szDevice, sizeof(szDevice));
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "Vsid=%u, RestoreMode=%u, InnerCfg restore form file <%s>.", uiVrID,
                 stOption.ucRestoreMode, FileName(szDevice));
    }
    *ppstMsg = pstMsg.release();
    return CFG_OK;
}

void CFG_SetProcSegAnnotationFlag(CFG_BUILDRUN_REQ_OPTION *pstOption, CFG_LOCAL_DATA *pstLocal)
{
    if (pstLocal->CurrStartupPolicy == CFG_STARTUP_SMALLSYS_BUILDRUN || DMF_IsCfgTransMode())
        pstOption->ucSegAnnotation = 1;
}

bool CFG_IfSkipBuildrunCheckAndQuickRestore(uint32_t uiLrID, uint32_t uiVrID, const char *szPath,
                                            CFG_LOCAL_DATA *pstLocal)
{
    const bool bDcn = CFG_IsDcnConfiguration(szPath, pstLocal);
    CFG_SetStartupDcnFile(uiLrID, uiVrID, bDcn);
    uint32_t uiMatch = 0;
    const uint32_t uiRet = CFG_StartFileVersionIsMatch(szPath, pstLocal, &uiMatch);
    if (uiRet == CFG_OK && !uiMatch) {
        if (bDcn)
            CFG_SetDegradeFlagBuildrun(uiLrID, uiVrID, 1);
        return false;
    }
    const bool bCrc = CFG_CfgFileCrcMatch(uiLrID, uiVrID, szPath, pstLocal);
    const bool bDrm = CFG_StartFileVersionIsMatchDRM(szPath);
    if (uiRet == CFG_OK && !bDcn && bCrc && !g_bBuildrunCheckIsSetByPdt && bDrm)
        return true;
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "BdrCheckAndQuickRestore, uiRet=%d, CrcMatch=%d, BdrCheckSetByPdt=%d.\r\n",
             uiRet, bCrc, g_bBuildrunCheckIsSetByPdt);
    return false;
}

uint32_t CFG_MsgBuildrunRestoreProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    return CFG_ScheduleSsnFsm(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_GetBuildrunRestoreEnvByMsg(DMS_MSG *pstMsg, uint32_t *puiLrID, uint32_t *puiVrID, uint16_t *pusOpType,
                                        CFG_LOCAL_DATA *pstLocal)
{
    switch (CfgiPhase(pstMsg)) {
    case CFG_MSGTRANS_TYPE_ORG_REQ: {
        return Report(CFG_GetBuildrunRestoreEnvByOrgReq(pstMsg, puiLrID, puiVrID, pusOpType, pstLocal), "GetBuildrun");
    }
    case CFG_MSGTRANS_TYPE_TER_RSP:
        return ReadAnswer(pstMsg, puiLrID, puiVrID, pusOpType, pstLocal);
    default:
        return Fail(CFG_ERR_COMPMSG_INVALID, "ucTransFlag");
    }
}

uint32_t CFG_GetBuildrunRestoreEnvByOrgReq(DMS_MSG *pstMsg, uint32_t *puiLrID, uint32_t *puiVrID, uint16_t *pusOpType,
                                           CFG_LOCAL_DATA *pstLocal)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    if (CFG_GetNextBlock(pstMsg, &pstBlock) || !pstBlock)
        return CFG_ERR_COMPMSG_INVALID;
    const uint16_t usType = pstBlock->usType;
    const bool bEnd = usType == CFG_BLOCK_BUILDRUN_END || usType == CFG_BLOCK_BUILDRUN_END_2ND;
    if (!bEnd && usType != CFG_BLOCK_BUILDRUN_BEGIN)
        return CFG_ERR_COMPMSG_INVALID;
    if (pstBlock->usLen < (bEnd ? sizeof(CFG_BUILDRUN_REPORT) : offsetof(CFG_BUILDRUN_REPORT, uiResult)))
        return CFG_ERR_COMPMSG_INVALID;
    const uint32_t uiLrID = ReadWord(pstBlock, offsetof(CFG_BUILDRUN_REPORT, uiLrID));
    if (!IsFromCommandLine(pstMsg, uiLrID, pstLocal))
        return CFG_ERR_COMPMSG_INVALID;
    *pusOpType = usType;
    *puiLrID = uiLrID;
    *puiVrID = ReadWord(pstBlock, offsetof(CFG_BUILDRUN_REPORT, uiVrID));
    if (bEnd && ReadWord(pstBlock, offsetof(CFG_BUILDRUN_REPORT, uiPlainText)))
        SYSDT_SetHavePlainTextFlag();
    return CFG_OK;
}

uint32_t CFG_BuildrunRestoreOrgReqOnNomal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usOpType = 0;
    const uint32_t uiRet = CFG_GetBuildrunRestoreEnvByMsg(pstMsg, &uiLrID, &uiVrID, &usOpType, pstLocal);
    CMF_Diag(pstLocal->ThisCid, uiRet, "CFG_GetBuildrunRestoreEnvByMsg, VsID = %u, Ret = 0x%08x, OpType = %u.", uiVrID,
             uiRet, usOpType);
    if (uiRet)
        return Fail(uiRet, "GetBuildrunEnv");
    auto *pfnProc = uiVrID ? CFG_BuildrunRestoreOrgReqOnNomalForVs : CFG_BuildrunRestoreOrgReqOnNomalForLs;
    return pfnProc(pstMsg, uiLrID, uiVrID, usOpType, pstLocal, ppstRsp);
}

uint32_t CFG_BuildrunRestoreOrgReqOnNomalForLs(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, uint16_t usOpType,
                                               CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (usOpType == CFG_BLOCK_BUILDRUN_END)
        return CFG_BuildrunRestoreEndForLs(pstMsg, uiLrID, uiVrID, pstLocal, ppstRsp);
    if (usOpType == CFG_BLOCK_BUILDRUN_END_2ND)
        return CFG_2ndBuildrunRestoreEndForLs(pstMsg, uiLrID, uiVrID, pstLocal, ppstRsp);
    const uint32_t uiRet = CFG_CreateBuildrunRestoreRsp(pstMsg, CFG_OK, usOpType, pstLocal, ppstRsp);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_REPLAY_BEGUN, uiRet);
    if (uiRet) {
        Fail(uiRet, "CreateBuildrun");
        CFG_BuildrunRestoreEndSwitchState(pstLocal);
        return uiRet;
    }
    SYSDT_ReSetHavePlainTextFlag();
    return CFG_OK;
}

uint32_t CFG_BuildrunRestoreOrgReqOnNomalForVs(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, uint16_t usOpType,
                                               CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (usOpType == CFG_BLOCK_BUILDRUN_END) {
        CFG_CFGI_BLOCK *pstBlock = nullptr;
        CFG_GetNextBlock(pstMsg, &pstBlock);
        const uint32_t uiResult = ReadWord(pstBlock, offsetof(CFG_BUILDRUN_REPORT, uiResult));
        if (uiResult)
            Fail(uiResult, "BuildrunResult");
        Report(CFG_BuildrunRestoreEndForVs(uiLrID, uiVrID, uiResult, pstLocal), "EndForVs");
        return CFG_CreateBuildrunRestoreRsp(pstMsg, CFG_OK, usOpType, pstLocal, ppstRsp);
    }
    if (usOpType != CFG_BLOCK_BUILDRUN_BEGIN)
        return Fail(CFG_ERR_PARA_INVALID, "OrgReqOn");
    const uint32_t uiRet = CFG_CreateBuildrunRestoreRsp(pstMsg, CFG_OK, usOpType, pstLocal, ppstRsp);
    if (uiRet) {
        Fail(uiRet, "CreateBuild");
        CFG_BuildrunRestoreEndForVs(uiLrID, uiVrID, uiRet, pstLocal);
    }
    return uiRet;
}

uint32_t CFG_BuildrunRestoreTerRspOnNomal(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **)
{
    uint32_t uiLrID = 0, uiVrID = 0;
    uint16_t usOpType = 0;
    if (uint32_t uiRet = CFG_GetBuildrunRestoreEnvByMsg(pstMsg, &uiLrID, &uiVrID, &usOpType, pstLocal))
        return uiRet;
    auto *pfnProc = uiVrID ? CFG_BuildrunRestoreTerRspOnNomalForVs : CFG_BuildrunRestoreTerRspOnNomalForLs;
    return pfnProc(pstMsg, uiLrID, uiVrID, usOpType, pstLocal);
}

uint32_t CFG_BuildrunRestoreTerRspOnNomalForLs(DMS_MSG *pstMsg, uint32_t, uint32_t, uint16_t, CFG_LOCAL_DATA *pstLocal)
{
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (uint32_t uiRet = FindRequest(pstMsg, &pstContext, pstLocal))
        return uiRet;
    CFG_DeleteMsgFromQueueByContext(pstLocal->SmtQID, pstContext, pstLocal);
    CMF_ReportEvent(pstLocal->ThisCid, CFG_LIFE_REPLAY_ANSWERED, CFG_OK);
    // A refusal is followed by no report of an end, and the request's time-out is gone.
    const uint32_t uiResult = CFG_GetMessageResult(pstMsg);
    if (uiResult && WaitsForReplay(pstLocal)) {
        Fail(uiResult, "GetMsgResult");
        ReportSilence(pstLocal);
    }
    return CFG_OK;
}

uint32_t CFG_BuildrunRestoreTerRspOnNomalForVs(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, uint16_t usOpType,
                                               CFG_LOCAL_DATA *pstLocal)
{
    if (usOpType != CFG_BLOCK_BUILDRUN_OPTION && usOpType != CFG_BLOCK_BUILDRUN_DOMAIN)
        return Fail(CFG_ERR_PARA_INVALID, "RestoreTer");
    uint32_t uiRet = CFG_OK;
    if (uint32_t uiResult = CFG_GetMessageResult(pstMsg)) {
        Fail(uiResult, "GetMsgResult");
        uiRet = CFG_BuildrunRestoreEndForVs(uiLrID, uiVrID, uiResult, pstLocal);
    }
    CFG_WAIT_MSG_BUF *pstContext = nullptr;
    if (FindRequest(pstMsg, &pstContext, pstLocal) == CFG_OK)
        CFG_DeleteMsgFromQueueByContext(pstLocal->SmtQID, pstContext, pstLocal);
    return uiRet;
}

uint32_t CFG_BuildrunRestoreMsgTimeoutProc(CFG_WAIT_MSG_BUF *pstContext, uint32_t *, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstContext || !pstContext->pMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "BuildrunTimeout");
    CFG_DEBUG("Reliability ,ReportSelfFailure buildrun restore fail.\r\n");
    uint32_t uiLrID = 0, uiVrID = 0;
    ReadDomain(pstContext->pMsg, uiLrID, uiVrID);
    char szText[128];
    snprintf(szText, sizeof(szText),
             "BUILDRUN_RESTORE_TIMEOUT\r\n      (SessionId: %x, MsgType: %x, TransId: %x, VrID: %u)",
             pstContext->usSessionId, pstContext->usMsgType, pstContext->uiTransNo, uiVrID);
    LogTrouble(CFG_ERR_MSG_PROC_TIME_OUT, szText, pstLocal);
    constexpr uint32_t TRACES[] = {0, 19, 20, 56};
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, CFG_ERR_MSG_PROC_TIME_OUT, "%s", szText);
    CMF_WriteDebugInfoToBox(CFG_ERR_MSG_PROC_TIME_OUT, std::size(TRACES), TRACES);
    if (uiVrID)
        return CFG_BuildrunRestoreEndForVs(uiLrID, uiVrID, CFG_ERR_MSG_PROC_TIME_OUT, pstLocal);
    ReportSilence(pstLocal);
    return CFG_OK;
}

uint32_t CFG_CreateBuildrunRestoreRsp(DMS_MSG *pstReq, uint32_t uiResult, uint16_t usOpType, CFG_LOCAL_DATA *pstLocal,
                                      DMS_MSG **ppstRsp)
{
    uint32_t uiNum = 0;
    void *pvRec = nullptr;
    if (uint32_t uiRet = CFG_GetCliPolicyRec(pstReq, &uiNum, &pvRec, pstLocal)) {
        Fail(uiRet, "GetCliPolicy");
        uiNum = 0;
    }
    Block<void> records(pvRec);
    const uint32_t auiResult[2] = {uiResult, 0};
    const uint32_t uiRecLen = uiNum * CFG_CLI_POLICY_LEN;
    const uint32_t uiLen = BlockSize(sizeof(auiResult)) + (uiNum ? BlockSize(sizeof(PolicyRecords) + uiRecLen) : 0);
    const uint32_t uiOwner = CfgiHead(pstReq)->uiSenderId;
    DMS_MSG *pstRsp = CFG_CreateRspMsg(&uiOwner, pstReq, CFG_MSGTRANS_TYPE_TER_RSP, uiLen, pstLocal);
    if (!pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
    OwnBlocks blocks(pstRsp);
    blocks.Add(usOpType, sizeof(auiResult), auiResult, sizeof(auiResult));
    if (uiNum) {
        const PolicyRecords stHead{.uiClassId = CFG_CLASS_CLI_POLICY,
                                   .ucKind = 3,
                                   .usNum = static_cast<uint16_t>(uiNum),
                                   .usLen = CFG_CLI_POLICY_LEN};
        const CFG_CFGI_BLOCK stBlock{BLOCK_OBJECT, static_cast<uint16_t>(sizeof(stHead) + uiRecLen)};
        blocks.Put(&stBlock, sizeof(stBlock)).Put(&stHead, sizeof(stHead)).Put(pvRec, uiRecLen);
        ++CfgiHead(pstRsp)->usBlockNum;
    }
    *ppstRsp = pstRsp;
    return CFG_OK;
}

uint32_t CFG_GetCliPolicyRec(DMS_MSG *pstReq, uint32_t *puiNum, void **ppvRec, CFG_LOCAL_DATA *pstLocal)
{
    *puiNum = 0;
    *ppvRec = nullptr;
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    if (CFG_GetBlockNum(pstReq) < 2 || CFG_GetBlockMsg(pstReq, 1, &pstBlock) || !pstBlock ||
        pstBlock->usType != BLOCK_OBJECT || pstBlock->usLen < CLASS_OFFSET + sizeof(uint32_t) ||
        ReadWord(pstBlock, CLASS_OFFSET) != CFG_CLASS_CLI_POLICY)
        return CFG_OK;
    uint32_t uiLrID = 0, uiVrID = 0, uiRdbId = CFG_DB_NONE;
    if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(CfgiHead(pstReq)->usSessionId, &uiLrID, &uiVrID, pstLocal))
        return Fail(uiRet, "GetDomainID");
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, uiVrID, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBID");
    return CMF_GetCliPolicyRec(CFG_DB_NONE, uiRdbId, puiNum, ppvRec, pstLocal);
}
