#include "debug/trace/operation_store.h"

#include <algorithm>
#include <string>

#include "debug/message_block.h"
#include "debug/name_table.h"
#include "debug/trace/operation_trace.h"
#include "debug/trace_record.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/peer/access_limit.h"
#include "frame/state/local_data.h"
#include "ha/partner.h"
#include "session/session.h"

namespace
{

constexpr uint32_t COMP_TOOLS = 180;
constexpr uint16_t OPER_DELETE_SESSION = 16, OPER_OF_VIEW = 14;
constexpr uint16_t UNTRACED_OPERS[] = {80, 81, 86, 156};
constexpr uint32_t SESSION_WORD = 5; // of a display's parameters
constexpr char RULE[] = "   --------------------------------------------------------------\r\n";

// Where the blocks of a type of message say what the request is about.
constexpr struct {
    uint8_t ucMsgType, ucWidth;
    uint16_t usOffset;
} KEYS[] = {
    {CFG_CFGI_PROCESS_MIDRSP, 4, 12},
    {CFG_CFGI_EDIT_CONFIG, 4, 4},
    {CFG_CFGI_SET_CLI_VIEW, 4, 172},
    {CFG_CFGI_QUERY_DATA, 4, 172},
    {CFG_CFGI_ACTION, 4, 4},
    {CFG_CFGI_CREATE_SESSION, 4, 24},
    {CFG_CFGI_DELETE_SESSION, 2, 12},
    {CFG_CFGI_CREATE_TRANS, 1, 4},
    {CFG_CFGI_COMMIT, 1, 7},
    {CFG_CFGI_BUILDRUN, 1, 140},
    {CFG_CFGI_QUERY_UNCOMMITTED, 1, 140},
    {CFG_CFGI_SYN_CFG_DIFF, 1, 140},
    {CFG_CFGI_QUERY_STARTUP, 1, 140},
};

// A request for a new session carries the same block.
bool EndsSession(const CFG_USER_OPER_REC &stRec)
{
    return stRec.Act == CFG_CFGI_DELETE_SESSION && stRec.Op == OPER_DELETE_SESSION;
}

const CFG_CFGI_BLOCK *FirstBlock(const DMS_MSG *pstMsg)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    return pstMsg && CFG_GetBlockHeader(pstMsg, 0, &pstBlock) == CFG_OK ? pstBlock : nullptr;
}

uint32_t BlockWord(const DMS_MSG *pstMsg, uint32_t uiOffset)
{
    uint32_t uiWord = 0;
    if (const CFG_CFGI_BLOCK *pstBlock = FirstBlock(pstMsg))
        BlockReader(pstBlock).Read(uiOffset, uiWord);
    return uiWord;
}

char *NewName(const std::string &name)
{
    char *pcName = NewBlock<char>(g_pstCfgThis, static_cast<uint32_t>(name.size() + 1));
    if (pcName)
        memcpy(pcName, name.c_str(), name.size() + 1);
    return pcName;
}

// The user name in a request for a session; it need not end in a zero.
std::string NameInRequest(const DMS_MSG *pstMsg)
{
    constexpr uint32_t NAME_OFFSET = 64, NAME_SIZE = 254;
    const CFG_CFGI_BLOCK *pstBlock = FirstBlock(pstMsg);
    const uint32_t uiSize = pstBlock ? pstBlock->usLen + sizeof(*pstBlock) : 0;
    if (uiSize <= NAME_OFFSET)
        return "";
    const char *pcName = reinterpret_cast<const char *>(pstBlock) + NAME_OFFSET;
    return {pcName, strnlen(pcName, std::min(uiSize - NAME_OFFSET, NAME_SIZE))};
}

DomainId DomainOf(const DMS_MSG *pstMsg)
{
    if (pstMsg->ucMsgType == CFG_CFGI_CREATE_SESSION)
        return {BlockWord(pstMsg, 4), BlockWord(pstMsg, 8)};
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(CfgiHead(pstMsg)->usSessionId);
    return pstSession ? DomainId{pstSession->uiLrId, pstSession->uiVrId} : DomainId{};
}

bool IsResponseOf(const DMS_MSG *pstMsg, uint8_t ucMsgType)
{
    return pstMsg->ucMsgType == ucMsgType && CfgiPhase(pstMsg) == CFG_MSGTRANS_TYPE_TER_RSP;
}

// Everything that both types record of a request.
CFG_USER_OPER_REC RecordOf(const DMS_MSG *pstMsg, const CFG_CFGI_BLOCK &stBlock)
{
    CFG_USER_OPER_REC stRec{};
    stRec.ToolsCID = CFG_CommMsgSendIdGet(pstMsg);
    stRec.StartTime = Now();
    stRec.TranNo = MsgTransNo(pstMsg);
    stRec.Ssn = pstMsg->ucMsgType == CFG_CFGI_CREATE_SESSION ? CFG_SESSION_NONE : CfgiHead(pstMsg)->usSessionId;
    stRec.Act = pstMsg->ucMsgType;
    stRec.Op = stBlock.usType;
    CFG_DBG_GetKeyInfo(pstMsg, &stRec.Info);
    CFG_DBG_ModifyUserOperByMsg(&stRec, pstMsg, g_pstCfgThis);
    return stRec;
}

// ---- The store: the only record of its type

CFG_OPER_TRACE_CB *Store()
{
    void *pvCursor = nullptr;
    return static_cast<CFG_OPER_TRACE_CB *>(CMF_DebugInfoLast(CFG_DBG_TYPE_USER_OPERATION, &pvCursor));
}

CFG_OPER_SSN_NODE *FindSession(const DLL_LIST &stList, uint16_t usSessionId)
{
    for (CFG_OPER_SSN_NODE &stSession : ListOf<CFG_OPER_SSN_NODE>(stList))
        if (stSession.Ssn == usSessionId)
            return &stSession;
    return nullptr;
}

// A record for the newest one: a new one, or the oldest of a full list, emptied and taken off.
template <class Rec> Rec *TakeRoom(DLL_LIST &stList)
{
    if (stList.uiCount < CFG_OPER_STEP_NUM)
        return NewBlock<Rec>(g_pstCfgThis);
    Rec *pstRec = ListHead<Rec>(stList);
    PLT_ListRemove(&stList, &pstRec->stNode);
    return pstRec;
}

void CloseSession(CFG_OPER_TRACE_CB &stStore, CFG_OPER_SSN_NODE *pstSession)
{
    PLT_ListRemove(&stStore.stOnlineList, &pstSession->stNode);
    if (stStore.stOfflineList.uiCount >= CFG_OPER_OFFLINE_NUM)
        CMF_DeleteSpecSessionDebugInfo(&stStore.stOfflineList, ListHead<CFG_OPER_SSN_NODE>(stStore.stOfflineList));
    PLT_ListAddTail(&stStore.stOfflineList, &pstSession->stNode);
}

CFG_USER_OPER_REC Combined(const CFG_OPER_SSN_NODE &stSession, const CFG_OPER_STEP_REC &stStep)
{
    return {.stNode = {},
            .User = stSession.User,
            .ToolsCID = stSession.ToolsCID,
            .StartTime = stStep.StartTime,
            .Channel = stSession.Channel,
            .TranNo = stStep.TranNo,
            .Ssn = stSession.Ssn,
            .State = stStep.State,
            .Act = static_cast<uint8_t>(stStep.Act),
            .Op = stStep.Op,
            .CFGRst = stStep.CFGRst,
            .MsgRst = stStep.MsgRst,
            .Info = stStep.Info,
            .ResponseTime = stStep.ResponseTime,
            .cpuLimitState = stStep.cpuLimitState};
}

// ---- Updates

// Works for a tools record, a step and a record of type 45.
template <class Rec> bool ApplyUpdate(Rec &stRec, const DMS_MSG *pstMsg, uint32_t uiKind, uint32_t uiValue)
{
    if (uiKind == CFG_OPER_UPDATE_RSP) {
        stRec.MsgRst = CFG_GetCfgiMsgRst(pstMsg);
        stRec.ResponseTime = Now();
        return true;
    }
    if (uiKind == CFG_OPER_UPDATE_RESULT)
        stRec.CFGRst = uiValue;
    return false;
}

void UpdateStep(const DLL_LIST &stList, uint16_t usSessionId, const DMS_MSG *pstMsg, uint32_t uiKind, uint32_t uiValue)
{
    for (DLL_NODE *pstNode = PLT_ListLast(&stList); pstNode; pstNode = PLT_ListPrev(&stList, pstNode)) {
        const auto &stSession = *reinterpret_cast<CFG_OPER_SSN_NODE *>(pstNode);
        if (stSession.Ssn != usSessionId)
            continue;
        const DLL_LIST &stSteps = stSession.stStepList;
        for (DLL_NODE *pstAt = PLT_ListLast(&stSteps); pstAt; pstAt = PLT_ListPrev(&stSteps, pstAt)) {
            auto &stStep = *reinterpret_cast<CFG_OPER_STEP_REC *>(pstAt);
            if (stStep.TranNo != MsgTransNo(pstMsg))
                continue;
            if (ApplyUpdate(stStep, pstMsg, uiKind, uiValue)) {
                const CFG_USER_OPER_REC stRec = Combined(stSession, stStep);
                CFG_DBG_DiagLongOperateRec(&stRec);
            }
            return;
        }
    }
}

// The session that the answered request has asked for; it has no number yet.
CFG_OPER_SSN_NODE *FindRequested(const CFG_OPER_TRACE_CB &stStore, uint32_t uiTranNo)
{
    const DLL_LIST &stList = stStore.stOnlineList;
    for (DLL_NODE *pstNode = PLT_ListLast(&stList); pstNode; pstNode = PLT_ListPrev(&stList, pstNode)) {
        auto *pstSession = reinterpret_cast<CFG_OPER_SSN_NODE *>(pstNode);
        const auto *pstStep = ListHead<const CFG_OPER_STEP_REC>(pstSession->stStepList);
        if (pstSession->Ssn == CFG_SESSION_NONE && pstStep && pstStep->TranNo == uiTranNo &&
            pstStep->Act == CFG_CFGI_CREATE_SESSION)
            return pstSession;
    }
    return nullptr;
}

// The answer about a session that was refused, or is gone by now. Nobody knows any more who asked.
// A refused one never gets a number, and must not stay among the open ones for good.
void UpdateWithoutSession(CFG_OPER_TRACE_CB &stStore, const DMS_MSG *pstRsp)
{
    CFG_DBG_UpdateUserOperateRecOps(&stStore, pstRsp, CFG_OPER_UPDATE_RSP, 0);
    if (pstRsp->ucMsgType == CFG_CFGI_DELETE_SESSION) {
        UpdateStep(stStore.stOfflineList, CfgiHead(pstRsp)->usSessionId, pstRsp, CFG_OPER_UPDATE_RSP, 0);
    } else if (CFG_OPER_SSN_NODE *pstSession = FindRequested(stStore, MsgTransNo(pstRsp))) {
        ApplyUpdate(*ListHead<CFG_OPER_STEP_REC>(pstSession->stStepList), pstRsp, CFG_OPER_UPDATE_RSP, 0);
        CloseSession(stStore, pstSession);
    }
}

// ---- Displays

void PrintOperation(const TraceOutput &output, const CFG_USER_OPER_REC &stRec, bool bCpuLimit)
{
    const char *szUser = stRec.User ? stRec.User : "";
    output.Line("%-12s 0x%08x %s  %s 0x%08x 0x%04x  0x%08x %-25s %-23s %-26s  0x%08x 0x%08x 0x%08x",
                CFG_IsSysUserName(szUser) ? "_SYSTEM_" : szUser, stRec.ToolsCID, TimeColumn(stRec.StartTime).szText,
                TimeColumn(stRec.ResponseTime).szText, stRec.Channel, stRec.Ssn, stRec.TranNo,
                ShortStateName(stRec.State), ShortMsgTypeName(stRec.Act), ShortOperName(stRec.Op), stRec.CFGRst,
                stRec.MsgRst, stRec.Info);
    if (bCpuLimit)
        output.Line(" 0x%x", stRec.cpuLimitState);
    output.Line("\r\n");
}

void PrintSessions(const TraceOutput &output, const DLL_LIST &stList, uint16_t usOnly)
{
    for (const CFG_OPER_SSN_NODE &stSession : ListOf<CFG_OPER_SSN_NODE>(stList)) {
        if (usOnly && stSession.Ssn != usOnly)
            continue;
        for (const CFG_OPER_STEP_REC &stStep : ListOf<CFG_OPER_STEP_REC>(stSession.stStepList))
            PrintOperation(output, Combined(stSession, stStep), true);
        output.Line(RULE);
    }
}

constexpr char TITLE[] = "The trace of user operation from cfg: \r\n";
constexpr char COLUMNS[] =
    "\r\nUser         ToolsCID   StartTime                            ResponseTime                        Channel    "
    "Ssn     TranNo     State                     Act                     Op                          CFGRst     "
    "MsgRst     Info      \r\n";
constexpr char COLUMNS_CPU[] =
    "\r\nUser         ToolsCID   StartTime                            ResponseTime                        Channel    "
    "Ssn     TranNo     State                     Act                     Op                          CFGRst     "
    "MsgRst     Info       cpuLimitState      \r\n";

} // namespace

// ---- What a message says about its operation

void CFG_DBG_ModifyUserOperByMsg(CFG_USER_OPER_REC *pstRec, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *)
{
    constexpr uint32_t CHANNEL = 20;
    if (pstMsg->ucMsgType == CFG_CFGI_CREATE_SESSION) {
        pstRec->User = NewName(NameInRequest(pstMsg));
        pstRec->Channel = BlockWord(pstMsg, CHANNEL);
        pstRec->State = 0;
        return;
    }
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(CfgiHead(pstMsg)->usSessionId);
    if (!pstSession) {
        pstRec->User = NewName("no session");
        return;
    }
    char szUser[255] = "";
    DEP_SessionGetUserName(pstSession, szUser, sizeof(szUser));
    pstRec->User = NewName(szUser);
    pstRec->Channel = pstSession->uiChannelID;
    pstRec->State = pstSession->usState;
}

bool CFG_DBG_CheckMsgInfocode(const DMS_MSG *pstMsg)
{
    constexpr uint32_t CODE_NUM = 10, CODE = 12;
    if (pstMsg->ucMsgType != CFG_CFGI_PROCESS_MIDRSP)
        return true;
    uint8_t ucCodeNum = 0;
    if (const CFG_CFGI_BLOCK *pstBlock = FirstBlock(pstMsg))
        BlockReader(pstBlock).Read(CODE_NUM, ucCodeNum);
    return ucCodeNum != 0 && BlockWord(pstMsg, CODE) != 0;
}

void CFG_DBG_GetKeyInfo(const DMS_MSG *pstMsg, uint32_t *puiInfo)
{
    if (CFG_DBG_CheckMsgInfocode(pstMsg))
        CFG_DBG_SetKeyInfo(pstMsg, pstMsg->ucMsgType, puiInfo);
}

void CFG_DBG_SetKeyInfo(const DMS_MSG *pstMsg, uint8_t ucMsgType, uint32_t *puiInfo)
{
    *puiInfo = 0;
    const CFG_CFGI_BLOCK *pstBlock = FirstBlock(pstMsg);
    const auto *pstKey =
        std::find_if(std::begin(KEYS), std::end(KEYS), [&](const auto &stKey) { return stKey.ucMsgType == ucMsgType; });
    if (!pstBlock || pstKey == std::end(KEYS))
        return;
    const BlockReader block(pstBlock);
    const bool bView = ucMsgType == CFG_CFGI_SET_CLI_VIEW && pstBlock->usType == OPER_OF_VIEW;
    const uint32_t uiOffset = bView ? 4 : pstKey->usOffset;
    uint16_t usValue = 0;
    uint8_t ucValue = 0;
    if (pstKey->ucWidth == 4)
        block.Read(uiOffset, *puiInfo);
    else if (pstKey->ucWidth == 2 && block.Read(uiOffset, usValue))
        *puiInfo = usValue;
    else if (pstKey->ucWidth == 1 && block.Read(uiOffset, ucValue))
        *puiInfo = ucValue;
}

uint32_t CFG_GetCpuLimitType(uint32_t uiSender, CFG_LOCAL_DATA *pstLocal)
{
    switch ((uiSender >> 16) & 0xFFF) {
    case CFG_ACCESS_NETCONF:
        return pstLocal->stAccessLimit.ncftype;
    case CFG_ACCESS_SNMP:
        return pstLocal->stAccessLimit.snmptype;
    default:
        return 0;
    }
}

// ---- Type 45: how sessions begin and end

uint32_t CFG_DBG_InsertUserOperateRec(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    const auto *pstMsg = static_cast<const DMS_MSG *>(pvData);
    const CFG_CFGI_BLOCK *pstBlock = FirstBlock(pstMsg);
    if (!pstBlock)
        return Fail(CFG_ERR_PARA_NULLPTR, "UserOperateRec");
    if (!CFG_DBG_CheckMsgInfocode(pstMsg))
        return CFG_OK;
    CFG_USER_OPER_REC stRec = RecordOf(pstMsg, *pstBlock);
    stRec.CFGRst = stRec.MsgRst = CFG_DBG_NO_RESULT;
    const uint32_t uiRet = StoreRecord(uiType, stRec);
    if (uiRet)
        FreeBlock(stRec.User);
    if (EndsSession(stRec))
        CMF_MoveOperationList2Offline(stRec.Ssn);
    return uiRet;
}

uint32_t CFG_DBG_UpdateUserOperateRec(uint32_t uiType, void *pvData, uintptr_t uKind, uintptr_t uValue)
{
    const auto *pstMsg = static_cast<const DMS_MSG *>(pvData);
    if (!pstMsg)
        return Fail(CFG_ERR_PARA_NULLPTR, "UserOperateRec");
    const uint32_t uiTranNo = MsgTransNo(pstMsg);
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    if (uKind == CFG_OPER_UPDATE_RSP && IsResponseOf(pstMsg, CFG_CFGI_CREATE_SESSION))
        if (auto *pstRec = FindNewest<CFG_USER_OPER_REC>(uiType, [&](const CFG_USER_OPER_REC &stRec) {
                return stRec.TranNo == uiTranNo && stRec.Act == CFG_CFGI_CREATE_SESSION;
            }))
            pstRec->Ssn = usSessionId;
    if (auto *pstRec = FindNewest<CFG_USER_OPER_REC>(uiType, [&](const CFG_USER_OPER_REC &stRec) {
            return stRec.TranNo == uiTranNo && stRec.Ssn == usSessionId;
        }))
        ApplyUpdate(*pstRec, pstMsg, static_cast<uint32_t>(uKind), static_cast<uint32_t>(uValue));
    return CFG_OK;
}

uint32_t CFG_DBG_DoUpdateUserOperateRecRsltFast(CFG_USER_OPER_REC *pstRec, const DMS_MSG *pstMsg, uint32_t uiKind,
                                                uint32_t uiValue, uint32_t *puiFound)
{
    if (pstRec->Ssn != CfgiHead(pstMsg)->usSessionId)
        return CFG_OK;
    ApplyUpdate(*pstRec, pstMsg, uiKind, uiValue);
    *puiFound = 1;
    return CFG_OK;
}

uint32_t CFG_DBG_FormatAllUserOperateRec(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *,
                                         const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    return ShowTrace(output, TRACE_BANNER, TITLE, COLUMNS, [&] {
        OldestFirst<const CFG_USER_OPER_REC>(
            uiType, [&](const CFG_USER_OPER_REC &stRec) { PrintOperation(output, stRec, false); });
    });
}

uint32_t CFG_DBG_FreeOneUserOperateRec(uint32_t, void *pvRec)
{
    if (!pvRec)
        return Fail(CFG_ERR_PARA_NULLPTR, "UserOperateRec");
    auto &stRec = *static_cast<CFG_USER_OPER_REC *>(pvRec);
    FreeBlock(stRec.User);
    stRec.User = nullptr;
    return CFG_OK;
}

uint32_t CFG_DBG_DeleteOneUserOperateRec(uint32_t, void *, uintptr_t, uintptr_t)
{
    CFG_DEBUG("CMF ORG returnOK()");
    return CFG_OK;
}

uint32_t CFG_DBG_CompareUserOperateRec(const void *pvRecA, const void *pvRecB)
{
    return (*static_cast<const CFG_USER_OPER_REC *const *>(pvRecA))->TranNo -
           (*static_cast<const CFG_USER_OPER_REC *const *>(pvRecB))->TranNo;
}

// ---- Type 20: everything that users do, session by session

uint32_t CFG_DBG_InsertOperateRec(uint32_t uiType, void *pvData, uintptr_t, uintptr_t)
{
    const auto *pstMsg = static_cast<const DMS_MSG *>(pvData);
    const CFG_CFGI_BLOCK *pstBlock = FirstBlock(pstMsg);
    if (!pstBlock)
        return Fail(CFG_ERR_PARA_NULLPTR, "OperateRec");
    if (!CFG_DBG_CheckMsgInfocode(pstMsg)) {
        Note("MsgInfocode");
        return CFG_OK;
    }
    CFG_USER_OPER_REC stRec = RecordOf(pstMsg, *pstBlock);
    stRec.cpuLimitState = CFG_GetCpuLimitType(stRec.ToolsCID, g_pstCfgThis);
    const DomainId stDomain = DomainOf(pstMsg);
    const bool bTraced =
        std::find(std::begin(UNTRACED_OPERS), std::end(UNTRACED_OPERS), stRec.Op) == std::end(UNTRACED_OPERS);
    if (CMF_InitOperDebug(uiType) == CFG_OK && bTraced &&
        CMF_InsertOneOperDebugInfoNode(uiType, &stRec, sizeof(stRec), stDomain.uiLrID, stDomain.uiVrID))
        return CFG_OK;
    FreeBlock(stRec.User);
    return CFG_ERR_PARA_INVALID;
}

uint32_t CFG_DBG_UpdateOperateRec(uint32_t, void *pvData, uintptr_t uKind, uintptr_t uValue)
{
    const auto *pstMsg = static_cast<const DMS_MSG *>(pvData);
    CFG_OPER_TRACE_CB *pstStore = Store();
    const CFG_SESSION_CB *pstSession = pstMsg ? DEP_GetSessionCB(CfgiHead(pstMsg)->usSessionId) : nullptr;
    if (pstStore && pstMsg && !pstSession && uKind == CFG_OPER_UPDATE_RSP &&
        (IsResponseOf(pstMsg, CFG_CFGI_CREATE_SESSION) || IsResponseOf(pstMsg, CFG_CFGI_DELETE_SESSION))) {
        UpdateWithoutSession(*pstStore, pstMsg);
        return CFG_OK;
    }
    if (!pstStore || !pstSession)
        return Fail(CFG_ERR_PARA_NULLPTR, "OperateRec");
    uint32_t uiCompType = 0;
    const uint32_t uiRet =
        CFG_GetCompTypeByPid(pstSession->uiLrId, pstSession->uiVrId, pstSession->uiAgentId, g_pstCfgThis, &uiCompType);
    if (uiRet && uiRet != PLT_ERR_NOT_FOUND)
        return uiRet;
    const auto uiKind = static_cast<uint32_t>(uKind), uiValue = static_cast<uint32_t>(uValue);
    return uiRet == CFG_OK && uiCompType == COMP_TOOLS
               ? CFG_DBG_UpdateUserOperateRecOps(pstStore, pstMsg, uiKind, uiValue)
               : CFG_DBG_UpdateUserOperateRecCommon(pstStore, pstMsg, uiKind, uiValue);
}

uint32_t CFG_DBG_UpdateUserOperateRecOps(CFG_OPER_TRACE_CB *pstStore, const DMS_MSG *pstMsg, uint32_t uiKind,
                                         uint32_t uiValue)
{
    const DLL_LIST &stList = pstStore->stToolsList;
    const uint32_t uiTranNo = MsgTransNo(pstMsg);
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    const bool bCreated = uiKind == CFG_OPER_UPDATE_RSP && IsResponseOf(pstMsg, CFG_CFGI_CREATE_SESSION);
    for (DLL_NODE *pstNode = PLT_ListLast(&stList); pstNode; pstNode = PLT_ListPrev(&stList, pstNode)) {
        auto &stRec = *reinterpret_cast<CFG_USER_OPER_REC *>(pstNode);
        if (stRec.TranNo != uiTranNo)
            continue;
        if (bCreated && stRec.Act == CFG_CFGI_CREATE_SESSION)
            stRec.Ssn = usSessionId;
        if (stRec.Ssn != usSessionId)
            continue;
        if (ApplyUpdate(stRec, pstMsg, uiKind, uiValue))
            CFG_DBG_DiagLongOperateRec(&stRec);
        break;
    }
    return CFG_OK;
}

uint32_t CFG_DBG_UpdateUserOperateRecCommon(CFG_OPER_TRACE_CB *pstStore, const DMS_MSG *pstMsg, uint32_t uiKind,
                                            uint32_t uiValue)
{
    const uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    CFG_DEBUG("[update debug session] usSessionID %u, usMsgType %u, ucTranType %u, tranNo %u\r\n", usSessionId,
              pstMsg->ucMsgType, CfgiPhase(pstMsg), MsgTransNo(pstMsg));
    if (uiKind == CFG_OPER_UPDATE_RSP && IsResponseOf(pstMsg, CFG_CFGI_CREATE_SESSION)) {
        if (CFG_OPER_SSN_NODE *pstSession = FindRequested(*pstStore, MsgTransNo(pstMsg)))
            pstSession->Ssn = usSessionId;
        // An earlier session had the same number.
        if (CFG_OPER_SSN_NODE *pstOld = FindSession(pstStore->stOfflineList, usSessionId))
            CMF_DeleteSpecSessionDebugInfo(&pstStore->stOfflineList, pstOld);
    }
    if (pstMsg->ucMsgType == CFG_CFGI_MID_ALTER)
        return CFG_OK;
    if (IsResponseOf(pstMsg, CFG_CFGI_DELETE_SESSION))
        UpdateStep(pstStore->stOfflineList, usSessionId, pstMsg, uiKind, uiValue);
    UpdateStep(pstStore->stOnlineList, usSessionId, pstMsg, uiKind, uiValue);
    return CFG_OK;
}

void CFG_DBG_DiagLongOperateRec(const CFG_USER_OPER_REC *pstRec)
{
    const QEB_SYSTIME &stStart = pstRec->StartTime, &stEnd = pstRec->ResponseTime;
    if (stStart.ucMonth == stEnd.ucMonth && stStart.ucHour == stEnd.ucHour && stStart.ucMinute == stEnd.ucMinute)
        return;
    uint32_t uiSeconds = 0;
    CFG_SysTimeCalSec(&stStart, &stEnd, &uiSeconds);
    if (uiSeconds < CFG_OPER_LONG_SECONDS || !g_pstCfgThis)
        return;
    char szStart[64] = "", szEnd[64] = "";
    CFG_FormatSystime(&stStart, szStart, g_pstCfgThis);
    CFG_FormatSystime(&stEnd, szEnd, g_pstCfgThis);
    CMF_Diag(g_pstCfgThis->ThisCid, pstRec->CFGRst,
             "[Long operation] ToolsCID: 0x%x, SsnId: 0x%x, TransNO: 0x%x, MsgType: %d, OpCode: %d, StartTime:%s, "
             "EndTime:%s.",
             pstRec->ToolsCID, pstRec->Ssn, pstRec->TranNo, pstRec->Act, pstRec->Op, szStart, szEnd);
}

uint32_t CFG_DBG_FormatAllOperateRec(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *puiWords)
{
    const TraceOutput output(pvOutput, pfnPrint);
    const CFG_OPER_TRACE_CB *pstStore = Store();
    if (!output)
        return CFG_ERR_PARA_NULLPTR;
    const auto usOnly = static_cast<uint16_t>(puiWords ? puiWords[SESSION_WORD] : 0);
    return ShowTrace(output, TRACE_BANNER, TITLE, COLUMNS_CPU, [&] {
        if (!pstStore) // it comes with the first operation
            return;
        PrintSessions(output, pstStore->stOnlineList, usOnly);
        PrintSessions(output, pstStore->stOfflineList, usOnly);
        if (usOnly || pstStore->stToolsList.uiCount == 0)
            return;
        for (const CFG_USER_OPER_REC &stRec : ListOf<CFG_USER_OPER_REC>(pstStore->stToolsList))
            PrintOperation(output, stRec, true);
        output.Line(RULE);
    });
}

uint32_t CFG_DBG_FreeOneOperateRec(uint32_t, void *pvStore)
{
    if (!pvStore)
        return Fail(CFG_ERR_PARA_NULLPTR, "OperateRec");
    CMF_DeleteOneOperDebugInfoNode(static_cast<CFG_OPER_TRACE_CB *>(pvStore));
    return CFG_OK;
}

uint32_t CFG_DBG_DeleteOneOperateRec(uint32_t, void *, uintptr_t, uintptr_t)
{
    CFG_DEBUG("CMF ORG returnOK()");
    return CFG_OK;
}

// ---- The store

uint32_t CMF_InitOperDebug(uint32_t uiType)
{
    if (uiType > CFG_DBG_TYPE_MAX)
        return CFG_ERR_PARA_INVALID;
    void *pvCursor = nullptr;
    if (CMF_DebugInfoLast(uiType, &pvCursor))
        return CFG_OK;
    const uint32_t uiRet = StoreRecord(uiType, CFG_OPER_TRACE_CB{});
    if (uiRet)
        CFG_DEBUG("No memory for the operations of users.\r\n");
    return uiRet;
}

uint32_t CMF_InsertOneOperDebugInfoNode(uint32_t uiType, const CFG_USER_OPER_REC *pstRec, uint32_t uiSize,
                                        uint32_t uiLrID, uint32_t uiVrID)
{
    CFG_OPER_TRACE_CB *pstStore = Store();
    if (uiType > CFG_DBG_TYPE_MAX || !pstRec || uiSize == 0 || !g_astCmfDebugInfoList[uiType].uiRegistered || !pstStore)
        return 0;
    uint32_t uiCompType = 0;
    const uint32_t uiRet = CFG_GetCompTypeByPid(uiLrID, uiVrID, pstRec->ToolsCID, g_pstCfgThis, &uiCompType);
    if (uiRet && uiRet != PLT_ERR_NOT_FOUND) {
        Fail(uiRet, "GetCompTypeByPid");
        return 0;
    }
    return uiRet == CFG_OK && uiCompType == COMP_TOOLS ? CMF_InsertOneOpsDebugInfoNode2List(pstStore, pstRec)
                                                       : CMF_InsertOneCommonDebugInfoNode2List(pstStore, pstRec);
}

uint32_t CMF_InsertOneOpsDebugInfoNode2List(CFG_OPER_TRACE_CB *pstStore, const CFG_USER_OPER_REC *pstRec)
{
    auto *pstNew = TakeRoom<CFG_USER_OPER_REC>(pstStore->stToolsList);
    if (!pstNew)
        return 0;
    FreeBlock(pstNew->User); // of the oldest one, when its record is used again
    *pstNew = *pstRec;
    PLT_ListAddTail(&pstStore->stToolsList, &pstNew->stNode);
    return 1;
}

uint32_t CMF_InsertOneCommonDebugInfoNode2List(CFG_OPER_TRACE_CB *pstStore, const CFG_USER_OPER_REC *pstRec)
{
    CFG_OPER_SSN_NODE *pstSession =
        pstRec->Ssn == CFG_SESSION_NONE ? nullptr : FindSession(pstStore->stOnlineList, pstRec->Ssn);
    if (!pstSession)
        pstSession = CMF_AddCommonSessionInfo2List(pstStore, pstRec);
    if (!pstSession)
        return 0;
    CFG_DEBUG("[cfg add debug session1] uiTranNo %u, ucMsgType %u, usOpCode %u. \r\n", pstRec->TranNo, pstRec->Act,
              pstRec->Op);
    const bool bNew = pstSession->stStepList.uiCount < CFG_OPER_STEP_NUM;
    auto *pstStep = TakeRoom<CFG_OPER_STEP_REC>(pstSession->stStepList);
    if (!pstStep) {
        if (pstSession->stStepList.uiCount == 0)
            CMF_DeleteSpecSessionDebugInfo(&pstStore->stOnlineList, pstSession);
        return 0;
    }
    if (bNew)
        CFG_DEBUG("[cfg add debug session2] uiTranNo %u, ucMsgType %u, usOpCode %u. \r\n", pstRec->TranNo, pstRec->Act,
                  pstRec->Op);
    *pstStep = {.stNode = {},
                .StartTime = pstRec->StartTime,
                .TranNo = pstRec->TranNo,
                .Act = pstRec->Act,
                .Op = pstRec->Op,
                .CFGRst = pstRec->CFGRst,
                .MsgRst = pstRec->MsgRst,
                .Info = pstRec->Info,
                .ResponseTime = pstRec->ResponseTime,
                .State = pstRec->State,
                .cpuLimitState = pstRec->cpuLimitState};
    PLT_ListAddTail(&pstSession->stStepList, &pstStep->stNode);
    if (EndsSession(*pstRec))
        CMF_MoveOperationList2Offline(pstRec->Ssn);
    FreeBlock(pstRec->User); // the session has a copy
    return 1;
}

CFG_OPER_SSN_NODE *CMF_AddCommonSessionInfo2List(CFG_OPER_TRACE_CB *pstStore, const CFG_USER_OPER_REC *pstRec)
{
    auto *pstSession = NewBlock<CFG_OPER_SSN_NODE>(g_pstCfgThis);
    if (!pstSession)
        return nullptr;
    pstSession->User = NewName(pstRec->User ? pstRec->User : "");
    pstSession->ToolsCID = pstRec->ToolsCID;
    pstSession->Channel = pstRec->Channel;
    pstSession->Ssn = pstRec->Ssn;
    PLT_ListAddTail(&pstStore->stOnlineList, &pstSession->stNode);
    return pstSession;
}

void CMF_MoveOperationList2Offline(uint16_t usSessionId)
{
    CFG_OPER_TRACE_CB *pstStore = Store();
    CFG_OPER_SSN_NODE *pstSession = pstStore ? FindSession(pstStore->stOnlineList, usSessionId) : nullptr;
    if (!pstSession) {
        CFG_DEBUG("file=[%s] line=[%d]  \r\n", __FILE__, __LINE__);
        return;
    }
    CloseSession(*pstStore, pstSession);
}

void CMF_DeleteSpecSessionDebugInfo(DLL_LIST *pstList, CFG_OPER_SSN_NODE *pstSession)
{
    PLT_ListRemove(pstList, &pstSession->stNode);
    CMF_DeleteOneSessionDebugInfo(pstSession);
}

void CMF_DeleteOneSessionDebugInfo(CFG_OPER_SSN_NODE *pstSession)
{
    DLL_FreeAll(&pstSession->stStepList, [](DLL_NODE *pstNode) { FreeBlock(pstNode); });
    FreeBlock(pstSession->User);
    FreeBlock(pstSession);
}

void CMF_DeleteOneOperDebugInfoNode(CFG_OPER_TRACE_CB *pstStore)
{
    for (DLL_LIST *pstList : {&pstStore->stOnlineList, &pstStore->stOfflineList})
        DLL_FreeAll(pstList, [](DLL_NODE *pstNode) {
            CMF_DeleteOneSessionDebugInfo(reinterpret_cast<CFG_OPER_SSN_NODE *>(pstNode));
        });
    DLL_FreeAll(&pstStore->stToolsList, [](DLL_NODE *pstNode) {
        CMF_DeleteOneOpsDebugInfoNode(reinterpret_cast<CFG_USER_OPER_REC *>(pstNode));
    });
}

void CMF_DeleteOneOpsDebugInfoNode(CFG_USER_OPER_REC *pstRec)
{
    FreeBlock(pstRec->User);
    FreeBlock(pstRec);
}
