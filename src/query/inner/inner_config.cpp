#include "query/inner/inner_config.h"

#include <string>

#include "debug/trace/mass_log.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "frame/queue/queue_inspection.h"
#include "frame/select.h"
#include "frame/state/config_policy.h"
#include "frame/state/local_data.h"
#include "frame/time/calendar.h"
#include "ha/partner.h"
#include "ha/upgrade/upgrade.h"
#include "query/dispatch.h"
#include "query/inner/inner_edit.h"
#include "query/inner/inner_maintenance.h"
#include "session/system_session.h"

namespace
{

constexpr uint32_t INFO_NOT_IN_ISSU = 0x801FFD;

void Diagnose(const CFG_LOCAL_DATA *pstLocal, const char *szText)
{
    const char *szSource = !QEB_IsNps ? "CMF" : QEB_IsNps() == 1 ? "VNFP" : "VNFC";
    char szCut[128];
    snprintf(szCut, sizeof(szCut), "%s", szText);
    SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMMON_DIAG, "%s%s%s", "COMMON", szSource, szCut);
}

template <class... Value> std::string Format(const char *szFormat, Value... values)
{
    char szText[512];
    snprintf(szText, sizeof(szText), szFormat, values...);
    return szText;
}

// The parameter blocks in front of the atoms.
const CFG_CFGI_BLOCK *FindPara(const DMS_MSG *pstMsg, uint16_t usType, uint32_t uiLast, uint16_t usMinLen)
{
    CMF_ATOM *pstBlock = nullptr;
    for (uint32_t uiAt = 0; uiAt < uiLast && CMF_GetNextBlock(pstMsg, &pstBlock) == CFG_OK; ++uiAt) {
        const auto *pstPara = reinterpret_cast<const CFG_CFGI_BLOCK *>(pstBlock);
        if (pstPara->usType == usType)
            return pstPara->usLen >= usMinLen ? pstPara : nullptr;
    }
    return nullptr;
}

// Who may not be served now gets no answer: he asks again.
bool IsToBeDropped(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg), uiTransNo = MsgTransNo(pstMsg);
    const uint16_t usState = pstLocal->CompState;
    if (usState == CFG_COMP_STATE_LRN_SYNC_LR0_WAIT && !IsOwnId(uiSender, pstLocal) &&
        !CFG_IsEcmPid(uiSender, 0, pstLocal)) {
        CFG_DEBUG("Receive a inner cfg request for component 0x%x in SMT_RESTORE_RDB usCompState.\r\n", uiSender);
        Diagnose(
            pstLocal,
            Format("[CMF]InnerConfig SendId:0X%X, TransId:0X%X, CFGState:%hu.", uiSender, uiTransNo, usState).c_str());
        return true;
    }
    if (CFG_IsResendInnerReqMsg(uiLrID, uiVrID, pstMsg, pstLocal)) {
        CFG_DEBUG("Receive a resend inner cfg request for component 0x%x, and it is in processing.\r\n", uiSender);
        return true;
    }
    if (!IsActiveBoard(pstLocal) && usState != CFG_COMP_STATE_ISSU_AUTOEXEC_WAIT &&
        CMF_GetTransType(pstMsg) == CFG_MSGTRANS_TYPE_ORG_REQ) {
        CFG_DEBUG("Receive a inner cfg request on invalid backup state %d.\r\n", usState);
        Diagnose(pstLocal, Format("[CMF]InnerConfig SendId:0X%X, TransId:0X%X, CFGIssuState:%u.", uiSender, uiTransNo,
                                  static_cast<uint32_t>(usState))
                               .c_str());
        return true;
    }
    return false;
}

uint32_t ServeAction(DMS_MSG *pstMsg, uint32_t uiLrID, uint32_t uiVrID, uint32_t uiFromBlock, CFG_LOCAL_DATA *pstLocal,
                     DMS_MSG **ppstRsp)
{
    uint32_t uiServe = 1;
    if (uint32_t uiRet = CFG_innerActionMsgCtrProc(pstMsg, uiLrID, uiVrID, &uiServe, pstLocal))
        return CFG_CreatEditConfigRspMsg2App(pstMsg, uiRet, pstLocal, ppstRsp);
    return uiServe ? CFG_InnerMtnReqProc(pstMsg, uiLrID, uiVrID, uiFromBlock, pstLocal, ppstRsp) : CFG_OK;
}

// ---- The lists of classes ----------------------------------------------------------------------------

Select WhiteList(uint32_t uiLrID, uint32_t uiVrID, uint16_t usTblId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiDbId = CFG_DB_NONE;
    Report(CFG_GetRDBID(uiLrID, uiVrID, &uiDbId, pstLocal), "GetRDBID");
    return Select(uiDbId, usTblId);
}

// What an atom's class is in the lists is only logged: it never keeps an application from its work.
void LogListing(const DMS_MSG *pstMsg, uint32_t uiClassId, uint16_t *pusBitFlag, const std::string &where,
                CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg);
    uint16_t usBitFlag = 0;
    const bool bListed = CFG_WhiteListIsValidClass(uiClassId, &usBitFlag, uiSender, pstLocal);
    if (bListed) {
        *pusBitFlag = usBitFlag;
        const bool bIssu = IsUpgrading(pstLocal);
        if (bIssu && !(usBitFlag & CFG_WHITELIST_IN_ISSU) && IsActiveBoard(pstLocal))
            CMF_Diag(pstLocal->ThisCid, INFO_NOT_IN_ISSU,
                     "[InnerConfigCheck] ClassId: 0x%08x not allow send innerConfig in ISSU.", uiClassId);
        return;
    }
    if (IsOwnId(uiSender, pstLocal))
        return;
    CFG_DEBUG("Evt=[%d] Type=[%d] Num=[%d]\r\n", CFG_ERR_INVALID_WHITE_LIST_CLASS, 12, 0);
    char szVersion[240] = "";
    CFG_GetRdbVersion(szVersion, pstLocal);
    CMF_Diag(pstLocal->ThisCid, CFG_ERR_INVALID_WHITE_LIST_CLASS,
             "[InnerConfigCheck] This class is not in white list. (ClASS_ID: 0x%08x, %s, MasterVersion:%s).", uiClassId,
             where.c_str(), szVersion);
}

} // namespace

uint32_t CFG_MsgAppConfigProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return CFG_ERR_PARA_NULLPTR;
    uint32_t uiLrID = 0, uiVrID = 0, uiFromBlock = 0;
    CFG_GetDomainIdForInnerConfig(pstMsg, &uiLrID, &uiVrID, &uiFromBlock, pstLocal);
    if (IsToBeDropped(pstMsg, uiLrID, uiVrID, pstLocal))
        return CFG_OK;
    if (CFG_IsCmfInnerRspMsg(pstMsg, pstLocal))
        return CFG_AppInnerRspMsgProc(pstMsg, pstLocal);
    if (CMF_GetTransType(pstMsg) == CFG_MSGTRANS_TYPE_CANCEL)
        return CFG_InnerMtnCancelProc(pstMsg, pstLocal, ppstRsp);
    const CMF_ATOM *pstAtom = CMF_GetValidInnerAtom(pstMsg, nullptr, pstLocal);
    if (!pstAtom) {
        Diagnose(pstLocal, Format("[CMF]InnerConfig SendId:0X%X, TransId:0X%X, NoValidAtom.",
                                  CFG_CommMsgSendIdGet(pstMsg), MsgTransNo(pstMsg))
                               .c_str());
        return CFG_CreatEditConfigRspMsg2App(pstMsg, CFG_ERR_PARA_INVALID, pstLocal, ppstRsp);
    }
    if (IsInnerEdit(pstAtom->usOpCode))
        return CFG_InnerConfigProc(pstMsg, uiLrID, uiVrID, uiFromBlock, pstLocal, ppstRsp);
    if (pstAtom->usOpCode == CFG_ATOM_ACTION)
        return ServeAction(pstMsg, uiLrID, uiVrID, uiFromBlock, pstLocal, ppstRsp);
    Fail(CFG_ERR_OP_TYPE_INVALID, "usOpCode");
    return CFG_CreatEditConfigRspMsg2App(pstMsg, CFG_ERR_OP_TYPE_INVALID, pstLocal, ppstRsp);
}

// ---- What the request says beside its atoms ----------------------------------------------------------

uint32_t CFG_GetDomainIdForInnerConfig(const DMS_MSG *pstMsg, uint32_t *puiLrID, uint32_t *puiVrID,
                                       uint32_t *puiFromBlock, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !puiLrID || !puiVrID || !puiFromBlock)
        return CFG_ERR_PARA_NULLPTR;
    if (const CFG_CFGI_BLOCK *pstBlock = FindPara(pstMsg, CFG_BLOCK_INNER_DOMAIN, 1, 2 * sizeof(uint32_t))) {
        const auto *pucValue = reinterpret_cast<const uint8_t *>(pstBlock + 1);
        memcpy(puiLrID, pucValue, sizeof(*puiLrID));
        memcpy(puiVrID, pucValue + sizeof(*puiLrID), sizeof(*puiVrID));
        *puiFromBlock = 1;
        return CFG_OK;
    }
    *puiFromBlock = 0;
    DEP_SessionGetDomainIDBySessId(CMF_GetSessionID(pstMsg), puiLrID, puiVrID, pstLocal);
    return CFG_OK;
}

uint32_t CFG_GetSessionInfoForInnerConfig(const DMS_MSG *pstMsg, const void **ppvInfo, CFG_LOCAL_DATA *)
{
    if (!pstMsg || !ppvInfo)
        return CFG_ERR_PARA_NULLPTR;
    const bool bDomain = FindPara(pstMsg, CFG_BLOCK_INNER_DOMAIN, 1, 0);
    const CFG_CFGI_BLOCK *pstBlock =
        FindPara(pstMsg, CFG_BLOCK_INNER_SESSION, bDomain ? 2 : 1, CFG_INNER_SESSION_BLOCK_LEN);
    *ppvInfo = pstBlock ? pstBlock + 1 : nullptr;
    return CFG_OK;
}

uint32_t ActForRequester(const DMS_MSG *pstReq, uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const void *pvInfo = nullptr;
    CFG_GetSessionInfoForInnerConfig(pstReq, &pvInfo, pstLocal);
    if (!pvInfo)
        return CFG_OK;
    CFG_SSN_ACTOR stActor;
    static_assert(sizeof(stActor) <= CFG_INNER_SESSION_BLOCK_LEN);
    memcpy(&stActor, pvInfo, sizeof(stActor));
    return Report(CFG_UpdateSessionInfo4InnerConfig(&stActor, usSessionId, pstLocal), "UpdateSession");
}

uint32_t CFG_GetConfigParaInfoForInnerConfig(const DMS_MSG *pstMsg, uint32_t *puiTimeout, CFG_LOCAL_DATA *)
{
    constexpr uint32_t AMONG_FIRST = 3;
    if (!pstMsg || !puiTimeout)
        return CFG_ERR_PARA_NULLPTR;
    if (const CFG_CFGI_BLOCK *pstBlock = FindPara(pstMsg, CFG_BLOCK_INNER_PARA, AMONG_FIRST, sizeof(uint32_t))) {
        uint32_t uiSeconds = 0;
        memcpy(&uiSeconds, pstBlock + 1, sizeof(uiSeconds));
        *puiTimeout = uiSeconds > UINT32_MAX / CFG_SECOND_MS ? UINT32_MAX : uiSeconds * CFG_SECOND_MS;
    }
    return CFG_OK;
}

bool CFG_IsCmfInnerRspMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *)
{
    const uint8_t ucPhase = CMF_GetTransType(pstMsg);
    return ucPhase == CFG_MSGTRANS_TYPE_MID_RSP || ucPhase == CFG_MSGTRANS_TYPE_TER_RSP;
}

bool CFG_IsResendInnerReqMsg(uint32_t uiLrID, uint32_t uiVrID, DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usQueueId = CFG_QUEUE_NONE;
    if (CFG_GetSsnExcludeQueueID(uiLrID, uiVrID, pstLocal, &usQueueId) == CFG_OK &&
        CFG_IsResendMsg(pstMsg, usQueueId, 0, pstLocal))
        return true;
    // Once it is served it has a session of the component.
    return CFG_GetAppQueueID(uiLrID, uiVrID, pstLocal, &usQueueId) == CFG_OK &&
           CFG_IsResendMsg(pstMsg, usQueueId, 1, pstLocal);
}

bool CFG_IsModifyDataBaseInnerMsg(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *)
{
    return pstMsg && (AppcfgiHead(pstMsg)->usFlag & CFG_INNER_FLAG_MODIFY_DB);
}

bool CFG_IsValidInnerConfigInPatching(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t IN_PATCHING[] = {0x08154082, 0x0D1606A8};
    uint32_t uiClassId = 0;
    const CMF_ATOM *pstAtom = CMF_GetValidInnerAtom(pstMsg, nullptr, pstLocal);
    return pstAtom && CMF_GetClassId(pstAtom, &uiClassId, pstLocal) == CFG_OK &&
           (uiClassId == IN_PATCHING[0] || uiClassId == IN_PATCHING[1]);
}

uint32_t CFG_CreatEditConfigRspMsg2App(const DMS_MSG *pstReq, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal,
                                       DMS_MSG **ppstRsp)
{
    struct __attribute__((packed)) Result {
        CFG_CFGI_BLOCK stHead;
        uint32_t uiRet, uiSpare;
    };
    DMS_MSG *pstRsp = CFG_CreateAppcfgRspMsg(pstLocal->ThisCid, pstReq, CFG_APPCFGI_INNER_CONFIG,
                                             CFG_MSGTRANS_TYPE_TER_RSP, sizeof(Result));
    if (!pstRsp)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateAppcfg");
    const Result stResult{{CFG_BLOCK_INNER_RESULT, sizeof(Result) - sizeof(CFG_CFGI_BLOCK)}, uiRet, 0};
    memcpy(AppcfgiHead(pstRsp) + 1, &stResult, sizeof(stResult));
    *ppstRsp = pstRsp;
    return CFG_OK;
}

// ---- Which classes -----------------------------------------------------------------------------------

uint32_t CFG_InnerConfigCheck(const DMS_MSG *pstMsg, uint16_t *pusBitFlag, uint32_t uiNewTransNo,
                              CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !pusBitFlag)
        return CFG_ERR_PARA_NULLPTR;
    if (CFG_IsModifyDataBaseInnerMsg(pstMsg, pstLocal)) {
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "[ModifyDataBase]modifyDataBase Mode, do not check inner config.");
        return CFG_OK;
    }
    const uint32_t uiSender = CFG_CommMsgSendIdGet(pstMsg);
    uint32_t uiPos = 0, uiValid = 0;
    const auto Where = [&] {
        return Format("SENDER_PID: 0x%x, ORG_TRANS_ID: 0x%x, NEW_TRANS_ID: 0x%x, ATOM_POS: %u, ValidAtomNum: %u",
                      uiSender, MsgTransNo(pstMsg), uiNewTransNo, uiPos, uiValid);
    };
    CMF_ATOM *pstAtom = nullptr;
    while (CMF_GetNextBlock(pstMsg, &pstAtom) == CFG_OK) {
        ++uiPos;
        CFG_DEBUG("CFG_InnerConfigCheck usBlockPos = %u, usOpType = %u \r\n", uiPos, uint16_t{pstAtom->usOpCode});
        if (!CMF_IsValidInnerOperation(pstAtom->usOpCode))
            continue;
        uint32_t uiClassId = 0;
        CMF_GetClassId(pstAtom, &uiClassId, pstLocal);
        CFG_DEBUG("Receive a inner config request, (ClASS_ID: 0x%08x, SUBSYS_ID: 0x%x, %s)\r\n", uiClassId,
                  uiClassId >> 16, Where().c_str());
        if (!CMF_IsValidInnerClass(uiClassId, pstLocal)) {
            CMF_Diag(pstLocal->ThisCid, CFG_ERR_CLASS_INVALID,
                     "[InnerConfigCheckClass] This class is invalid.(ClASS_ID: 0x%08x, %s).", uiClassId,
                     Where().c_str());
            return CFG_ERR_CLASS_INVALID;
        }
        ++uiValid;
        LogListing(pstMsg, uiClassId, pusBitFlag, Where(), pstLocal);
    }
    if (uiValid)
        return CFG_OK;
    CMF_Diag(pstLocal->ThisCid, CFG_ERR_INVALID_WHITE_LIST_CLASS,
             "[InnerConfigCheck] There is no valid atom in message. (%s).", Where().c_str());
    return CFG_ERR_PARA_INVALID;
}

bool CMF_IsValidInnerClass(uint32_t uiClassId, CFG_LOCAL_DATA *)
{
    constexpr uint32_t KINDS = 1u << 0 | 1u << 2 | 1u << 5;
    const uint32_t uiKind = (uiClassId >> 13) & 7;
    if (uiClassId == 0 || !(KINDS >> uiKind & 1))
        return false;
    const MIM_CLASS_INFO *pstInfo = MIM_LIB_SearchClassInfoByCid(uiClassId);
    return pstInfo && pstInfo->usFieldNum > 0;
}

bool CFG_WhiteListIsValidClass(uint32_t uiClassId, uint16_t *pusBitFlag, uint32_t uiSender, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_WhiteListIsValidClass");
    if (CFG_WhiteListIsValidClassSingle(uiClassId, pusBitFlag, uiSender, pstLocal)) {
        CFG_DEBUG("CFG_WhiteListIsValidClassSingle return true");
        return true;
    }
    return CFG_WhiteListIsValidClassGroup(uiClassId, pusBitFlag, pstLocal);
}

bool CFG_WhiteListIsValidClassSingle(uint32_t uiClassId, uint16_t *pusBitFlag, uint32_t uiSender,
                                     CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t IS_CID = 0x80000000;
    uint32_t uiLrID = OwnLogicalSystem(), uiVrID = EnvValue(PLT_ENV_VIRTUAL_SYSTEM), uiCompType = 0, uiAnySender = 0;
    auto *pfnType = uiSender & IS_CID ? CFG_GetCompTypeByCid : CFG_GetCompTypeByPid;
    if (uint32_t uiRet = pfnType(uiLrID, uiVrID, uiSender, pstLocal, &uiCompType); uiRet && uiRet != PLT_ERR_NOT_FOUND)
        return false;
    CFG_GetCfgPolicyByType(&uiAnySender, CFG_POLICY_ANY_SENDER, pstLocal);
    enum : uint8_t { CLASS = 1, FLAGS, SENDER_TYPE };
    Select list = WhiteList(uiLrID, uiVrID, CFG_TBL_WHITELIST_SINGLE, pstLocal).Where(CLASS, uiClassId);
    if (uiCompType != PLT_TYPE_ECM && uiAnySender != 1)
        list.Where(SENDER_TYPE, static_cast<uint16_t>(uiCompType));
    CFG_WHITELIST_SINGLE_REC stRec{};
    if (list.First<CLASS, FLAGS, SENDER_TYPE>(stRec))
        return false;
    *pusBitFlag = stRec.usBitFlag;
    return true;
}

bool CFG_WhiteListIsValidClassGroup(uint32_t uiClassId, uint16_t *pusBitFlag, CFG_LOCAL_DATA *pstLocal)
{
    enum : uint8_t { KIND = 1, FIRST_TABLE, LAST_TABLE, FLAGS };
    const uint32_t uiLrID = OwnLogicalSystem();
    const uint32_t uiTable = CMF_GetTabIdByClassId(uiClassId);
    CFG_WHITELIST_GROUP_REC stRec{};
    const bool bListed = WhiteList(uiLrID, 0, CFG_TBL_WHITELIST_GROUP, pstLocal)
                             .Where(KIND, uint8_t{0})
                             .Where(FIRST_TABLE, uiTable, Select::AT_MOST)
                             .Where(LAST_TABLE, uiTable, Select::AT_LEAST)
                             .First<KIND, FIRST_TABLE, LAST_TABLE, FLAGS>(stRec) == CFG_OK;
    CFG_DEBUG("CFG_WhiteListIsValidClassGroup ClassId = %u return %u\r\n", uiClassId, bListed);
    if (!bListed)
        return false;
    *pusBitFlag = stRec.usBitFlag;
    CFG_DEBUG("CFG_WhiteListGroup ClassId = %u usBitFlag return %u\r\n", uiClassId, *pusBitFlag);
    return true;
}

uint32_t CFG_GetRdbVersion(char *szVersion, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t DESC_LEN = 15572, VERSION_AT = 16, VERSION_LEN = 240;
    uint32_t uiLrID = OwnLogicalSystem(), uiLen = DESC_LEN;
    char szName[64] = "";
    if (uint32_t uiRet = CFG_MakeNameForRDB(uiLrID, 0, szName))
        return Fail(uiRet, "MakeNameForRDB");
    Block<uint8_t> desc(NewBlock<uint8_t>(pstLocal, DESC_LEN));
    if (!desc)
        return Fail(CFG_ERR_MALLOC_FAILED, "pucDesc");
    if (uint32_t uiRet = CMF_TPC_GetDBDesc(szName, &uiLen, desc.get()))
        return Fail(uiRet, "GetDBDesc");
    memcpy(szVersion, desc.get() + VERSION_AT, VERSION_LEN - 1);
    szVersion[VERSION_LEN - 1] = '\0';
    return CFG_OK;
}
