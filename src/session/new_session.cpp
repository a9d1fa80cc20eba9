#include "session/new_session.h"

#include <algorithm>
#include <cstdio>

#include "debug/trace/mass_log.h"
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/information_code.h"
#include "frame/message/response.h"
#include "frame/shown_text.h"
#include "frame/state/local_data.h"
#include "frame/state/product_hook.h"
#include "ha/partner.h"
#include "platform/log/mass_log.h"
#include "restore/domain.h"
#include "session/candidate.h"
#include "session/end_session.h"
#include "session/system_session.h"
#include "vs/home_folder.h"

namespace
{

constexpr char ENV_WORK_PATH[] = "RPMLS_PWD";
constexpr uint32_t ENV_TYPE_TEXT = 25;
constexpr uint32_t SPEC_LINE_FLAG = 0x081500B1;
constexpr uint32_t SSNFLAG2_LINE = 1;
constexpr uint32_t INFO_TOO_MANY_SESSIONS = 11941;

struct EnvFree {
    void operator()(DEP_ENV_LIST *pstList) const
    {
        auto *pstHead = reinterpret_cast<DEP_ENV_VALUE *>(pstList);
        for (DEP_ENV_VALUE *pstValue = pstHead->pstNext; pstValue && pstValue != pstHead;) {
            DEP_ENV_VALUE *pstNext = pstValue->pstNext;
            FreeBlock(pstValue->pValue);
            FreeBlock(pstValue);
            pstValue = pstNext;
        }
        FreeBlock(pstList);
    }
};
using EnvList = std::unique_ptr<DEP_ENV_LIST, EnvFree>;

EnvList NewEnvList(const CFG_LOCAL_DATA *pstLocal)
{
    EnvList list(NewBlock<DEP_ENV_LIST>(pstLocal));
    if (list)
        list->pstNext = list->pstPrev = reinterpret_cast<DEP_ENV_VALUE *>(list.get());
    return list;
}

// A virtual system with a folder of its own starts there.
uint32_t AppendVsFolder(const CFG_VS_COMM_CB &stVs, char (&szPath)[CFG_PATH_LEN], CFG_LOCAL_DATA *pstLocal)
{
    char szFolder[CFG_VS_FOLDER_NAME_LEN + 1] = "";
    CFG_VsFoldNameGet(stVs.acVsName, szFolder, pstLocal);
    const size_t ulLen = strlen(szPath);
    if (ulLen + strlen(szFolder) + 1 >= sizeof(szPath)) {
        CFG_DEBUG("\r\n\r\nAn error occurred! File: %s, Line: %d, ErrNo: 0x%08x.", __FILE__, __LINE__,
                  CFG_ERR_PATHNAME_TOO_LONG);
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "VsFolder");
    }
    snprintf(szPath + ulLen, sizeof(szPath) - ulLen, "%s/", szFolder);
    return CFG_OK;
}

void FillRecord(CFG_SESSION_CB &stSession, const CFG_SESSION_CREATE_BLOCK &stCreate)
{
    stSession.uiLrId = stCreate.uiLrId;
    stSession.uiVrId = stSession.uiActVr = stSession.uiOriginVrID = stCreate.uiVrId;
    stSession.uiUserGroupId = stCreate.uiUserGroupId;
    stSession.uiChannelID = stSession.uiCurChannelID = stCreate.uiChannelID;
    static_assert(sizeof(stSession.auiTerminal) == sizeof(stCreate.aucTerminalInfo));
    memcpy(stSession.auiTerminal, stCreate.aucTerminalInfo, sizeof(stSession.auiTerminal));
    memcpy(stSession.aucUserName, stCreate.aucUserName, sizeof(stSession.aucUserName) - 1);
    MakeShowable(stSession.aucUserName);
    memcpy(stSession.aucCurUserName, stSession.aucUserName, sizeof(stSession.aucCurUserName));
    stSession.uiNotCounted = CFG_IsCnnotCountAsUserSession(&stCreate);

    stSession.usTransId = CFG_SSN_TRANS_NONE;
    stSession.usState = CFG_SESSION_STATE_FAILOVER;
    stSession.usEMode = CFG_EFFECT_NONE;
    stSession.usHoldSsnId = CFG_SESSION_NONE;
    stSession.uiConfigID = stSession.uiCandidateConfigDataID = UINT32_MAX;
    stSession.uiSyncResDB = stSession.uiSyncTgtDB = stSession.uiEditCDBID = stSession.uiEditDBID = CFG_DB_NONE;
    stSession.uiItem144 = stSession.uiSourceVsId = stSession.uiVpnId = UINT32_MAX;
    stSession.uiConnectType = stSession.uiLocalUserId = stSession.uiUserLevel = UINT32_MAX;
    stSession.uiFileAuthorType = stSession.uiAuthorType = UINT32_MAX;
    stSession.uiLoadConfigType = stSession.uiLoadConfigState = 2;
}

void StampCreation(CFG_SESSION_CB &stSession)
{
    QEB_SYSTIME stNow{};
    QEB_GMT_SystimeGet(&stNow);
    stSession.stCreatTime = {stNow.usYear, stNow.ucMonth, stNow.ucDay, stNow.ucHour, stNow.ucMinute, stNow.ucSecond, 0};
    stSession.uiCreateSeconds = static_cast<uint32_t>(KEL_MillSecNow() / 1000);
}

// What the limits of a virtual system's sessions are compared with: the sessions that exist
// and those that have to stay possible.
struct Places {
    uint16_t usUsed;
    uint16_t usReserved; // one for each virtual system that has none, or that may still be created
};
Places CountPlaces(uint32_t uiLrID, const CMF_VS_REC *pstList, uint32_t uiNum, uint32_t uiMax, CFG_LOCAL_DATA *pstLocal)
{
    Places stPlaces{0, static_cast<uint16_t>(uiMax - uiNum)};
    for (const CMF_VS_REC *pstVs = pstList; pstVs != pstList + uiNum; ++pstVs) {
        const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, pstVs->uiVsId, pstLocal);
        const uint16_t usSessions = pstVrCb ? pstVrCb->UserSsnCounter : 0;
        stPlaces.usUsed = static_cast<uint16_t>(stPlaces.usUsed + usSessions);
        stPlaces.usReserved = static_cast<uint16_t>(stPlaces.usReserved + (usSessions == 0));
    }
    return stPlaces;
}

uint32_t OriginVs(const CFG_SESSION_CB &stSession)
{
    return stSession.uiOriginVrID == UINT32_MAX ? stSession.uiVrId : stSession.uiOriginVrID;
}

// A replay at the start may open sessions before its virtual system has a control block.
CFG_VR_CTRL_CB *DomainOrRestored(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (pstVrCb || pstLocal->CompState != CFG_COMP_STATE_BUILDRUN_RESTORE_WAIT)
        return pstVrCb;
    const uint32_t uiMode = uiVrID ? DEP_VsModeGet(uiLrID, uiVrID) : pstLocal->uiVsMode;
    if (uint32_t uiRet = CFG_RestoreVRCB(pstLocal, uiLrID, uiVrID, uiMode)) {
        Fail(uiRet, "RestoreVRCB");
        return nullptr;
    }
    pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        Fail(CFG_ERR_LRVR_NOT_EXSIT, "VrCBNotExist");
    return pstVrCb;
}

uint32_t CountAdd(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VR_CTRL_CB *pstVrCb = DomainOrRestored(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetRealVr");
    ++pstVrCb->UserSsnCounter;
    return CFG_OK;
}

// Parameter blocks that hold one number.
struct NumberBlock {
    uint16_t usType;
    uint32_t CFG_SESSION_CB::*puiField;
};
constexpr NumberBlock NUMBER_BLOCKS[] = {
    {CFG_SSN_BLOCK_CONNECT_TYPE, &CFG_SESSION_CB::uiConnectType},
    {CFG_SSN_BLOCK_LOCAL_USER, &CFG_SESSION_CB::uiLocalUserId},
    {CFG_SSN_BLOCK_USER_LEVEL, &CFG_SESSION_CB::uiUserLevel},
    {CFG_SSN_BLOCK_FILE_AUTHOR, &CFG_SESSION_CB::uiFileAuthorType},
    {CFG_SSN_BLOCK_AUTHOR, &CFG_SESSION_CB::uiAuthorType},
    {CFG_SSN_BLOCK_ITEM144, &CFG_SESSION_CB::uiItem144},
    {CFG_SSN_BLOCK_SOURCE_VS, &CFG_SESSION_CB::uiSourceVsId},
    {CFG_SSN_BLOCK_VPN, &CFG_SESSION_CB::uiVpnId},
    {CFG_SSN_BLOCK_LANGUAGE, &CFG_SESSION_CB::uiLanguageMode},
    {CFG_SSN_BLOCK_ITEM165, &CFG_SESSION_CB::uiItem165},
    {CFG_SSN_BLOCK_AGENT_TRANS, &CFG_SESSION_CB::uiAgentTransNo},
    {CFG_SSN_BLOCK_EXTEND, &CFG_SESSION_CB::uiExtendValue},
    {CFG_SSN_BLOCK_ITEM206, &CFG_SESSION_CB::uiItem206},
};

bool IsSameChannelAllowed(const CFG_SESSION_CB &stSession, uint16_t usAgentType, CFG_LOCAL_DATA *pstLocal)
{
    return stSession.usAgentType != usAgentType &&
           (CFG_IsConfigInitAllSession(stSession.usSsnId, pstLocal) ||
            CFG_IsCLiRollBackSession(stSession.uiVrId, stSession.usSsnId, pstLocal));
}

} // namespace

bool CFG_IsConfigInitAllSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CONFIG_INIT_CTX &stInit = pstLocal->stSession.stConfigInit;
    return usSessionId != CFG_SESSION_NONE && stInit.usCfgInitSsnId == usSessionId && stInit.uiState == 1;
}

uint32_t CFG_CreateSessionIns(uint32_t uiAgentPid, uint32_t uiType, const CFG_SESSION_CREATE_BLOCK *pstCreate,
                              CFG_LOCAL_DATA *pstLocal, uint16_t *pusSessionId)
{
    uint16_t usSessionId = CFG_SESSION_NONE;
    if (uint32_t uiRet = CFG_AllocSessionID(&usSessionId, pstLocal))
        return Fail(uiRet, "AllocSession");
    if (uint32_t uiRet = CFG_SetSessionInfo(uiAgentPid, pstCreate, usSessionId, uiType, pstLocal))
        return Fail(uiRet, "SetSession");
    *pusSessionId = usSessionId;
    return CFG_OK;
}

uint32_t CFG_SetSessionInfo(uint32_t uiAgentPid, const CFG_SESSION_CREATE_BLOCK *pstCreate, uint16_t usSessionId,
                            uint32_t uiType, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCreate)
        return Fail(CFG_ERR_PARA_NULLPTR, "SetSessionInfo");
    const uint32_t uiLrID = pstCreate->uiLrId, uiVrID = pstCreate->uiVrId;
    uint32_t uiRdbId = CFG_DB_NONE, uiAgentType = CFG_AGENT_UNKNOWN;
    CFG_GetRDBID(uiLrID, uiVrID, &uiRdbId, pstLocal);
    CFG_GetToolAgentTypeByPid(uiLrID, uiVrID, uiAgentPid, pstLocal, &uiAgentType);

    Block<CFG_SESSION_CB> record(NewBlock<CFG_SESSION_CB>(pstLocal));
    if (!record)
        return Fail(CFG_ERR_MALLOC_FAILED, "CFG_MALLOC");
    CFG_SESSION_CB &stSession = *record;
    FillRecord(stSession, *pstCreate);
    stSession.usSsnId = usSessionId;
    stSession.uiType = uiType;
    stSession.uiAgentId = uiAgentPid;
    stSession.usAgentType = stSession.usCurAgentType = static_cast<uint16_t>(uiAgentType);
    stSession.uiRunningConfigDataID = uiRdbId;
    uint32_t uiCompType = 0;
    uint32_t uiRet = CFG_GetCompTypeByPid(uiLrID, uiVrID, uiAgentPid, pstLocal, &uiCompType);
    if (uiRet && uiRet != PLT_ERR_NOT_FOUND)
        return Fail(uiRet, "GetCompType");
    stSession.uiAgentCompType = uiCompType;
    if ((uiRet = CFG_InitSessionPrivateEnv(&stSession, pstLocal)))
        return Fail(uiRet, "InitSession");
    EnvList environment(stSession.pPriEnv); // the store's as soon as it has the record
    StampCreation(stSession);
    if ((uiRet = DEP_InsertSession(&stSession)))
        return Fail(uiRet, "InsertSession");
    environment.release();
    return CFG_OK;
}

uint32_t CFG_InitSessionPrivateEnv(CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    if (pstSession->pPriEnv)
        return Fail(CFG_ERR_BASE, "PriEnv");
    char szPath[CFG_PATH_LEN] = "";
    if (uint32_t uiRet = TFSI_GetDefaultPath(szPath, sizeof(szPath))) {
        CFG_DEBUG("INFO:can not get the user default Path,uiRet is %#x", uiRet);
        return CFG_OK;
    }
    const CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(pstSession->uiLrId, pstSession->uiVrId);
    if (!pstVs) {
        CFG_DEBUG("INFO:can not get vr commCB now, wait for ssp resend request. %#x", CFG_ERR_LRVR_NOT_EXSIT);
        return CFG_ERR_LRVR_NOT_EXSIT;
    }
    if (pstVs->uiVsMode == 1)
        if (uint32_t uiRet = AppendVsFolder(*pstVs, szPath, pstLocal))
            return uiRet;
    EnvList list = NewEnvList(pstLocal);
    if (!list)
        return Fail(CFG_ERR_MALLOC_FAILED, "PriEnv");
    if (uint32_t uiRet =
            DEP_SessionCreateOnePrivEnvValue(list.get(), ENV_WORK_PATH, ENV_TYPE_TEXT, sizeof(szPath), szPath))
        return Fail(uiRet, "CreateOne");
    pstSession->pPriEnv = list.release();
    return CFG_OK;
}

uint32_t CFG_CreateUserSession(uint32_t uiAgentPid, const CFG_SESSION_CREATE_BLOCK *pstCreate, CFG_LOCAL_DATA *pstLocal,
                               uint16_t *pusSessionId)
{
    if (!pstCreate || !pusSessionId)
        return Fail(CFG_ERR_PARA_NULLPTR, "CreateUserSession");
    if (CFG_IsCnnotCountAsUserSession(pstCreate)) {
        if (uint32_t uiRet = CFG_CreateSessionIns(uiAgentPid, 0, pstCreate, pstLocal, pusSessionId))
            return Fail(uiRet, "UserSession");
        ++pstLocal->UnUserSsnCount;
        return CFG_OK;
    }
    const uint32_t uiLrID = pstCreate->uiLrId, uiVrID = pstCreate->uiVrId;
    const uint32_t uiKind = CFG_ChannelKind(pstCreate->uiChannelID);
    uint32_t uiRet = CFG_UserSessionCheck(uiLrID, uiVrID, uiKind, pstLocal);
    if (uiRet == CFG_INFO_TOO_MANY_SESSIONS)
        uiRet = CFG_JudgeUserSessionWhenSsnOver(uiLrID, uiVrID, uiKind, pstLocal);
    if (uiRet == CFG_INFO_TOO_MANY_SESSIONS)
        CFG_InfoCodeParas_AddInfoCode(pstLocal, INFO_TOO_MANY_SESSIONS, 0);
    if (uiRet)
        return Fail(uiRet, "UserSession");

    uint16_t usSessionId = CFG_SESSION_NONE;
    if ((uiRet = CFG_CreateSessionIns(uiAgentPid, 0, pstCreate, pstLocal, &usSessionId)))
        return Fail(uiRet, "UserSession");
    ++pstLocal->UserSsnCounter;
    if (uiKind == CFG_CHANNEL_CONSOLE)
        ++pstLocal->ConNum;
    if ((uiRet = CFG_VsSessionCountAdd(uiLrID, uiVrID, pstLocal))) {
        CFG_DeleteUserSession(usSessionId, pstLocal);
        return Fail(uiRet, "UserSession");
    }
    *pusSessionId = usSessionId;
    return CFG_OK;
}

uint32_t CFG_CreateSessionByCompPID(uint32_t uiAgentPid, const CFG_SESSION_CREATE_BLOCK *pstCreate,
                                    CFG_LOCAL_DATA *pstLocal, uint16_t *pusSessionId, uint32_t *puiIsTemp)
{
    const uint32_t uiLrID = pstCreate->uiLrId, uiVrID = pstCreate->uiVrId;
    uint32_t uiCompType = 0;
    uint32_t uiRet = CFG_GetCompTypeByPid(uiLrID, uiVrID, uiAgentPid, pstLocal, &uiCompType);
    if (uiRet == PLT_ERR_NOT_FOUND) {
        if ((uiRet = CFG_GetCompTypeByCid(uiLrID, uiVrID, uiAgentPid, pstLocal, &uiCompType)))
            return Fail(uiRet, "TypeByCid");
    } else if (uiRet) {
        return Fail(uiRet, "GetCompType");
    }
    *puiIsTemp = uiCompType == CFG_COMP_TYPE_OPS;
    if (!*puiIsTemp)
        return CFG_CreateUserSession(uiAgentPid, pstCreate, pstLocal, pusSessionId);

    if ((uiRet = CFG_CreateSysTempSession(uiAgentPid, pstLocal, uiLrID, uiVrID, pusSessionId)))
        return Fail(uiRet, "TempSession");
    if (CFG_SESSION_CB *pstSession = DEP_GetSessionCB(*pusSessionId)) {
        pstSession->uiOpsUserGroupId = pstCreate->uiUserGroupId;
        pstSession->uiAgentCompType = uiCompType; // also when only its component's identifier is known
    }
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "ops session usergroupid(%u),ssid(%u)", pstCreate->uiUserGroupId,
             *pusSessionId);
    if ((uiRet = CFG_UpdateSessionChannelID(*pusSessionId, pstCreate->uiChannelID, pstLocal)))
        CFG_DeleteSysTempSession(*pusSessionId, pstLocal);
    return uiRet;
}

uint32_t CFG_UserSessionCheck(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiChannelKind, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usMax = 0;
    if (uint32_t uiRet = CFG_GetMaxSessionNum(&usMax, pstLocal))
        return Fail(uiRet, "GetMaxSessionNum");
    if (pstLocal->UserSsnCounter >= usMax)
        return CFG_INFO_TOO_MANY_SESSIONS;
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "GetRealVr");
    if (pstVrCb->UserSsnCounter == 0 || (uiChannelKind == CFG_CHANNEL_CONSOLE && pstLocal->ConNum == 0))
        return CFG_OK;

    uint32_t uiRdbId = CFG_DB_NONE, uiMaxVs = 0, uiNum = 0;
    if (uint32_t uiRet = CFG_GetRDBID(uiLrID, uiVrID, &uiRdbId, pstLocal))
        return Fail(uiRet, "GetRDBIDRet");
    if (uint32_t uiRet = CFG_GetSpecPafVal(pstLocal, CFG_SPEC_MAX_VS_NUM, &uiMaxVs))
        return Fail(uiRet, "GetSSItemTblRet");
    CMF_VS_REC *pstList = nullptr;
    if (uint32_t uiRet = CMF_GetVrListFromDB(CFG_DB_NONE, uiRdbId, &uiNum, &pstList))
        return Fail(uiRet, "GetVrList");
    Block<CMF_VS_REC> list(pstList);
    if (uiNum > uiMaxVs)
        return Fail(CFG_INFO_TOO_MANY_SESSIONS, "OverVRNum");
    const Places stPlaces = CountPlaces(uiLrID, pstList, uiNum, uiMaxVs, pstLocal);
    const uint32_t uiLimit = usMax - (pstLocal->ConNum == 0); // the console always finds a place
    if (static_cast<uint32_t>(stPlaces.usReserved + stPlaces.usUsed) < uiLimit)
        return CFG_OK;
    CMF_Diag(pstLocal->ThisCid, CFG_INFO_TOO_MANY_SESSIONS,
             "OverVrNum2 MaxSsn=%d, Ssnused=%d, maxvr=%d,vrnum=%d, Ssnres=%d, ConNum=%d", usMax, stPlaces.usUsed,
             uiMaxVs, uiNum, stPlaces.usReserved, pstLocal->ConNum);
    return Fail(CFG_INFO_TOO_MANY_SESSIONS, "OverVRNum2");
}

uint32_t CFG_JudgeUserSessionWhenSsnOver(uint32_t uiLrID, uint32_t uiVrID, uint32_t uiChannelKind,
                                         CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_ClearAllUserSsnCount(uiLrID, uiVrID, pstLocal) != CFG_OK) {
        CFG_DEBUG("clear userSsn count not ok. ");
        return CFG_INFO_TOO_MANY_SESSIONS;
    }
    if (CFG_ReCountAllSsn(pstLocal) != CFG_OK) {
        CFG_DEBUG("re count AllSsn not ok. ");
        return CFG_INFO_TOO_MANY_SESSIONS;
    }
    CFG_DEBUG("ReCheck result lrId %u, vrId %u ", uiLrID, uiVrID);
    return CFG_UserSessionCheck(uiLrID, uiVrID, uiChannelKind, pstLocal);
}

uint32_t CFG_ClearAllUserSsnCount(uint32_t, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    pstLocal->UserSsnCounter = 0;
    for (CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList))
        stVrCb.UserSsnCounter = 0;
    return CFG_OK;
}

uint32_t CFG_ReCountAllSsn(CFG_LOCAL_DATA *pstLocal)
{
    if (!g_pstDepLib)
        return Fail(CFG_ERR_NULL_DEPOSITORY, "ReCountAllSsn");
    uint16_t usCount = 0;
    for (const CFG_SESSION_CB &stSession : Sessions()) {
        if (stSession.uiNotCounted || !CFG_IsUserSession(&stSession))
            continue;
        ++usCount;
        if (CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(stSession.uiLrId, OriginVs(stSession), pstLocal))
            ++pstVrCb->UserSsnCounter;
    }
    pstLocal->UserSsnCounter = usCount;
    return CFG_OK;
}

uint32_t CFG_VsSessionCountAdd(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CountAdd(uiLrID, uiVrID, pstLocal);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "VrID %u CompState %u UserSsnCount %u.", uiVrID, pstLocal->CompState,
                 pstLocal->UserSsnCounter);
    return uiRet;
}

uint32_t CFG_VsSessionCountAddBySessionTbl(const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CountAdd(pstSession->uiLrId, OriginVs(*pstSession), pstLocal);
    if (uiRet)
        CMF_Diag(pstLocal->ThisCid, uiRet, "VrID %u OriginVrID %u UserSsnCount %u.", pstSession->uiVrId,
                 pstSession->uiOriginVrID, pstLocal->UserSsnCounter);
    return uiRet;
}

bool CFG_IsCountedConsoleSession(const CFG_SESSION_CB *pstSession)
{
    return !pstSession->uiNotCounted && CFG_ChannelKind(pstSession->uiChannelID) == CFG_CHANNEL_CONSOLE;
}

uint32_t CFG_SessionCountDecrease(const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    if (CFG_IsCountedConsoleSession(pstSession))
        LowerSessionCount(pstLocal->ConNum);
    if (pstSession->uiNotCounted) {
        LowerSessionCount(pstLocal->UnUserSsnCount);
        return CFG_OK;
    }
    LowerSessionCount(pstLocal->UserSsnCounter);
    if (CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(pstSession->uiLrId, OriginVs(*pstSession), pstLocal))
        LowerSessionCount(pstVrCb->UserSsnCounter);
    return CFG_OK;
}

void CFG_UpdateUserInfoSubItem(uint16_t usBlockType, CFG_SESSION_CB *pstSession, const CFG_CFGI_BLOCK *pstBlock)
{
    for (const NumberBlock &stNumber : NUMBER_BLOCKS)
        if (stNumber.usType == usBlockType && pstBlock->usLen >= sizeof(uint32_t))
            memcpy(&(pstSession->*stNumber.puiField), pstBlock + 1, sizeof(uint32_t));
}

uint32_t CFG_SetSessionWaitPara(CFG_SESSION_CB *pstSession, const CFG_CFGI_BLOCK *pstBlock)
{
    CFG_SSN_WAIT_PARA stWait{};
    if (pstBlock->usLen < sizeof(stWait))
        return Fail(CFG_ERR_COMPMSG_INVALID, "ErrSsnPara");
    memcpy(&stWait, pstBlock + 1, sizeof(stWait));
    pstSession->ucWaitMode = stWait.ucWaitMode;
    pstSession->ucSpare837 = stWait.ucRes;
    pstSession->usWaitTime = stWait.usWaitTime;
    pstSession->usConflictTime = stWait.usConflictTime;
    pstSession->usUpdateTime = stWait.usUpdateTime;
    CFG_DEBUG("Update Session %u configuration para: waitmode=%u, waittime=%u, conflicttime=%u, updatetime=%u\r\n",
              pstSession->usSsnId, stWait.ucWaitMode, stWait.usWaitTime, stWait.usConflictTime, stWait.usUpdateTime);
    if ((stWait.ucWaitMode == 1 || stWait.ucWaitMode == 2) && (stWait.usWaitTime == 0 || stWait.usUpdateTime == 0))
        Fail(CFG_ERR_PARA_INVALID, "ErrSsnPara"); // kept: the session then does not wait
    return CFG_OK;
}

uint32_t CFG_UpdateUserInfoOfSession(uint16_t usSessionId, const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    CFG_GetNextBlock(pstMsg, &pstBlock); // the create block
    while (pstBlock && CFG_GetNextBlock(pstMsg, &pstBlock) == CFG_OK && pstBlock) {
        if (pstBlock->usType == CFG_SSN_BLOCK_WAIT)
            CFG_SetSessionWaitPara(pstSession, pstBlock);
        else
            CFG_UpdateUserInfoSubItem(pstBlock->usType, pstSession, pstBlock);
    }
    uint32_t uiLineFlag = 0;
    Report(CFG_GetSpecPafVal(pstLocal, SPEC_LINE_FLAG, &uiLineFlag), "GetPafVal");
    if (uiLineFlag == 1 && pstSession->usAgentType == CFG_AGENT_CLI) {
        pstSession->uiSsnFlags2 |= SSNFLAG2_LINE;
        Note("SSNFLAG", usSessionId);
    }
    CMF_MassLogDiagLog(pstLocal->hMassLog, CFG_LOG_COMP_MSG,
                       "Create Session:usSsnId=%u,uiConnectType=%d,uiLocalUserId=%d,uiUserLevel=%d,"
                       "uiFileAuthorType=%d,uiAuthorType=%d,uiSourceVsId=%d,uiChannelID=%d",
                       usSessionId, pstSession->uiConnectType, pstSession->uiLocalUserId, pstSession->uiUserLevel,
                       pstSession->uiFileAuthorType, pstSession->uiAuthorType, pstSession->uiSourceVsId,
                       pstSession->uiChannelID);
    return CFG_OK;
}

uint32_t CFG_GetSpecPafVal(CFG_LOCAL_DATA *, uint32_t uiItem, uint32_t *puiValue)
{
    uint32_t uiRet = DEP_GetPaf(uiItem, puiValue);
    if (uiRet)
        CFG_DEBUG("File=%s, Line=%d, ErrNo=0x%08x", __FILE__, __LINE__, uiRet);
    return uiRet;
}

uint32_t CFG_GetTransIdFromMsg(const DMS_MSG *pstMsg)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    uint32_t uiRet = CFG_GetNextBlock(pstMsg, &pstBlock);
    if (pstBlock && CFG_GetBlockNum(pstMsg) > 1)
        uiRet = CFG_GetNextBlock(pstMsg, &pstBlock); // behind the create block
    while (uiRet == CFG_OK && pstBlock) {
        if (pstBlock->usType == CFG_SSN_BLOCK_AGENT_TRANS && pstBlock->usLen >= sizeof(uint32_t)) {
            uint32_t uiTransNo = 0;
            memcpy(&uiTransNo, pstBlock + 1, sizeof(uiTransNo));
            return uiTransNo;
        }
        uiRet = CFG_GetNextBlock(pstMsg, &pstBlock);
    }
    if (uiRet)
        CMF_Diag(CFG_CommMsgRecvIdGet(pstMsg), CFG_ERR_COMPMSG_INVALID,
                 "Receive invalid message from app 0x%08x, message totalsize is %u, blockNum = %u",
                 CFG_CommMsgSendIdGet(pstMsg), CfgiHead(pstMsg)->usDataLen + 32, CfgiHead(pstMsg)->usBlockNum);
    return CFG_AGENT_TRANS_NONE;
}

uint32_t CFG_IsSessionExistedWithTransId(const CFG_SESSION_CREATE_BLOCK *pstCreate, uint16_t usAgentType,
                                         uint8_t *pucExists, uint16_t *pusSessionId, uint16_t *pusState,
                                         CFG_LOCAL_DATA *pstLocal, uint32_t uiAgentTransNo)
{
    if (!pstCreate || !pucExists || !pusSessionId || !pusState || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "IsSessionExisted");
    *pucExists = 0;
    CFG_SESSION_CB *pstSession = nullptr;
    uint32_t uiRet =
        DEP_GetSessionByLrVrChannelID(pstCreate->uiLrId, pstCreate->uiVrId, pstCreate->uiChannelID, &pstSession);
    if (uiRet && uiRet != CFG_ERR_SESSION_IS_NOT_EXIST)
        return Fail(uiRet, "GetSessionByChannel");
    // The component's own sessions have channel 0, like agents without a terminal.
    if (uiRet || (CFG_IsSysSession(pstSession) && pstSession->uiChannelID == 0)) {
        CFG_DEBUG("CFG INFO: The session is not exist. SessionId: %u, LrId: %u, VrId: %u, ChannelId: %u\n",
                  pstCreate->usSessionId, pstCreate->uiLrId, pstCreate->uiVrId, pstCreate->uiChannelID);
        return CFG_OK;
    }
    CFG_DEBUG("CFG INFO: CreateAgentType %u. SessionId: %u, stSessionInfo.usAgentType: %u,ChannelId: %u\n", usAgentType,
              pstSession->usSsnId, pstSession->usAgentType, pstSession->uiChannelID);
    if (IsSameChannelAllowed(*pstSession, usAgentType, pstLocal)) {
        Note("SameChanelSsn", pstSession->usSsnId);
        return CFG_OK;
    }
    if (uiAgentTransNo != CFG_AGENT_TRANS_NONE && uiAgentTransNo == pstSession->uiAgentTransNo)
        return CFG_OK;
    *pucExists = 1;
    *pusSessionId = pstSession->usSsnId;
    *pusState = pstSession->usState;
    CFG_DEBUG("CFG INFO: The session is exist. SessionId: %u, LrId: %u, VrId: %u, ChannelId: %u\n", *pusSessionId,
              pstCreate->uiLrId, pstCreate->uiVrId, pstCreate->uiChannelID);
    return CFG_OK;
}

uint32_t CFG_CreateTransaction(uint16_t usSessionId, uint16_t usEffectMode, uint8_t ucTransMark,
                               CFG_LOCAL_DATA *pstLocal, uint16_t *pusTransId)
{
    CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    uint16_t usTransId = CFG_SSN_TRANS_NONE;
    CFG_AllocTransID(pstSession, &usTransId, pstLocal);

    // A user's candidate is begun with the first edit; many sessions never edit.
    const bool bLater = CFG_IsUserSession(pstSession) && usEffectMode <= CFG_EFFECT_1STAGE && !pstLocal->ucFlowNote;
    uint32_t uiRet = CFG_OK;
    if (!bLater)
        uiRet = CFG_CreateCDB2Session(usSessionId, pstLocal);
    if (uiRet == PLT_DB_TOO_MANY)
        uiRet = CFG_ERR_TOO_MANY_CONFIG_USERS;
    if (uiRet)
        return Fail(uiRet, "CreateCDB");
    const uint32_t uiConfigID = bLater ? pstLocal->uiConfigID : pstSession->uiConfigID;
    if ((uiRet = CFG_UpdateTransInfo2Depository(usSessionId, usTransId, usEffectMode, ucTransMark, 0, uiConfigID,
                                                UINT32_MAX, pstLocal))) {
        CFG_DeleteCDBFromSession(usSessionId, pstLocal);
        return Fail(uiRet, "UpdateTrans");
    }
    *pusTransId = usTransId;
    return CFG_OK;
}

uint32_t CFG_UpdateTransInfo2Depository(uint16_t usSessionId, uint16_t usTransId, uint16_t usEffectMode,
                                        uint8_t ucTransMark, uint8_t ucTransType, uint32_t uiConfigID,
                                        uint32_t uiTransWord, CFG_LOCAL_DATA *)
{
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    pstSession->usTransId = usTransId;
    pstSession->usEMode = usEffectMode;
    pstSession->ucTransMark = ucTransMark;
    pstSession->ucTransType = ucTransType;
    pstSession->uiConfigID = uiConfigID;
    pstSession->uiTransWord1 = 1;
    pstSession->uiTransWord2 = uiTransWord;
    pstSession->uiSsnFlags &=
        ~(CFG_SSNFLAG_CHANGED_BY_SYSTEM | CFG_SSNFLAG_CHANGED_BY_USER | CFG_SSNFLAG_CHECK_CONFIG_ID);
    return CFG_OK;
}

uint32_t CFG_DeleteTransaction(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = DropCandidate(usSessionId, pstLocal))
        return uiRet;
    return CFG_UpdateTransInfo2Depository(usSessionId, CFG_SSN_TRANS_NONE, CFG_EFFECT_NONE, 0, 0, UINT32_MAX,
                                          UINT32_MAX, pstLocal);
}
