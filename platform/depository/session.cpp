// Session records: storing, finding, reading and marking them.
#include <algorithm>
#include <initializer_list>

#include "platform/depository/store.h"

using namespace dep;

namespace
{

constexpr uint32_t RESERVED_SESSION = 0x80000000;
constexpr uint32_t NETCONF_AGENT = 151;

enum SessionFlag : uint32_t { INIT_OTHER = 0x40, INIT_KIND_1 = 0x200 };

// The fields that DEP_SessionUpdateRecbyKey writes.
struct Field {
    uint8_t number;
    uint16_t offset;
    uint8_t width;
};
constexpr Field FIELDS[] = {
    {11, offsetof(CFG_SESSION_CB, uiChannelID), 4}, {15, offsetof(CFG_SESSION_CB, usState), 2},
    {18, offsetof(CFG_SESSION_CB, uiType), 4},      {22, offsetof(CFG_SESSION_CB, ucTransType), 1},
    {23, offsetof(CFG_SESSION_CB, uiConfigID), 4},
};

// Reads one value of a session. Without it the output is what "none" means for it.
template <class T, class Read> uint32_t ReadOne(uint16_t id, T *out, T none, Read read)
{
    if (!out)
        return PLT_ERR_NULL;
    *out = none;
    LockedSession session(id);
    if (!session)
        return session.Failure();
    *out = read(*session);
    return PLT_OK;
}

// Answers a question about a session; false without it.
template <class Ask> bool IsTrue(uint16_t id, Ask ask)
{
    LockedSession session(id);
    return session && ask(*session);
}

} // namespace

uint32_t DEP_InsertSession(const CFG_SESSION_CB *pstSession)
{
    if (!pstSession)
        return PLT_ERR_NULL;
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    if (pstSession->usSsnId == SESSION_NONE || lock->sessions.Find(pstSession->usSsnId))
        return PLT_ERR_ARGUMENT;
    if (PLT_MustFail(PLT_FAIL_ALLOC))
        return PLT_ERR_MEMORY;
    auto session = std::make_unique<Session>(*pstSession);
    for (auto &[name, value] : lock->sessionSettings)
        SetInSession(session->record, name, value.c_str());
    lock->sessions.Add(std::move(session));
    return PLT_OK;
}

uint32_t DEP_GetSession(uint16_t usSessionId, CFG_SESSION_CB **ppstSession)
{
    if (!ppstSession)
        return PLT_ERR_NULL;
    LockedSession session(usSessionId);
    *ppstSession = session ? &*session : nullptr;
    return session ? PLT_OK : session.Failure();
}

CFG_SESSION_CB *DEP_GetSessionCB(uint16_t usSessionId)
{
    LockedSession session(usSessionId);
    return session ? &*session : nullptr;
}

CFG_SESSION_CB *DEP_GetMinSessionByCond(uint16_t usMinSessionId)
{
    Locked lock;
    return lock ? lock->sessions.AtOrAfter(usMinSessionId) : nullptr;
}

uint32_t DEP_DeleteSession(uint16_t usSessionId)
{
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    return lock->sessions.Remove(usSessionId) ? PLT_OK : PLT_ERR_NO_SESSION;
}

uint32_t DEP_SessionUpdateRecbyKey(uint16_t usSessionId, const DEP_FIELD_DESC *pstDesc, uint32_t uiWidth,
                                   const void *pValue, uint8_t *pucModified)
{
    if (pucModified)
        *pucModified = 0;
    if (!pstDesc || !pValue)
        return PLT_ERR_NULL;
    auto field = std::ranges::find(FIELDS, pstDesc->ucField, &Field::number);
    if (pstDesc->ucNum != 1 || field == std::end(FIELDS) || uiWidth == 0 || uiWidth > field->width)
        return PLT_ERR_ARGUMENT;
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    memcpy(reinterpret_cast<uint8_t *>(&*session) + field->offset, pValue, uiWidth);
    if (pucModified)
        *pucModified = 1;
    return PLT_OK;
}

uint32_t DEP_GetSessionByLrVrChannelID(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiChannelID,
                                       CFG_SESSION_CB **ppstSession)
{
    if (!ppstSession)
        return PLT_ERR_NULL;
    *ppstSession = nullptr;
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    *ppstSession = lock->sessions.OfChannel(uiLsId, uiVsId, uiChannelID);
    return *ppstSession ? PLT_OK : PLT_ERR_NO_SESSION;
}

uint16_t DEP_GetFirstSessionIDByAgentType(uint16_t usAgentType)
{
    Locked lock;
    uint16_t usFound = SESSION_NONE;
    if (lock)
        lock->sessions.ForEach([&](const CFG_SESSION_CB &session) {
            if (usFound == SESSION_NONE && session.usAgentType == usAgentType)
                usFound = session.usSsnId;
        });
    return usFound;
}

uint32_t DEP_GetSessionPubInfo(uint16_t usSessionId, DEP_SESSION_PUBINFO *pstInfo)
{
    if (!pstInfo)
        return PLT_ERR_NULL;
    *pstInfo = {};
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    pstInfo->usSsnId = session->usSsnId;
    pstInfo->usAgentType = session->usAgentType;
    pstInfo->uiLrId = session->uiLrId;
    pstInfo->uiVrId = session->uiVrId;
    pstInfo->uiActVr = session->uiActVr;
    pstInfo->uiCdbId = session->uiCandidateConfigDataID;
    pstInfo->uiDbId = session->uiRunningConfigDataID;
    pstInfo->uiConfigID = session->uiConfigID;
    pstInfo->uiType = session->uiType;
    pstInfo->uiUsrCfgChg = session->uiUsrCfgChg;
    pstInfo->uiSaveCkp = session->uiSaveCkp;
    return CopyOut(session->aucUserName, sizeof(session->aucUserName) - 1, pstInfo->aucUserName,
                   sizeof(pstInfo->aucUserName));
}

// --- Reading and marking one session ---------------------------------------------------

uint32_t DEP_SessionGetDomainIDBySessId(uint16_t usSessionId, uint32_t *puiLsId, uint32_t *puiVsId, CFG_LOCAL_DATA *)
{
    LockedSession session(usSessionId);
    return session ? DEP_SessionGetDomainID(&*session, puiLsId, puiVsId) : session.Failure();
}

uint32_t DEP_SessionGetDomainID(const CFG_SESSION_CB *pstSession, uint32_t *puiLsId, uint32_t *puiVsId)
{
    if (!puiLsId || !puiVsId)
        return PLT_ERR_NULL;
    if (!pstSession)
        return PLT_ERR_NO_SESSION;
    *puiLsId = pstSession->uiLrId;
    *puiVsId = pstSession->uiVrId;
    return PLT_OK;
}

uint32_t DEP_SessionGetAgentType(uint16_t usSessionId, uint16_t *pusAgentType)
{
    return ReadOne<uint16_t>(usSessionId, pusAgentType, 0, [](auto &session) { return session.usAgentType; });
}

uint32_t DEP_SessionGetTransFlag(const CFG_SESSION_CB *pstSession, uint8_t *pucFlag)
{
    if (!pucFlag)
        return PLT_ERR_NULL;
    *pucFlag = pstSession ? pstSession->ucTransType : 0;
    return pstSession ? PLT_OK : PLT_ERR_NO_SESSION;
}

uint32_t DEP_SessionTestTransFlagBySessId(uint16_t usSessionId, uint8_t ucMask, uint32_t *puiSet, CFG_LOCAL_DATA *)
{
    return ReadOne<uint32_t>(usSessionId, puiSet, 0, [&](auto &session) { return session.ucTransType & ucMask; });
}

uint32_t DEP_SessionGetSsnTypeBySessId(uint16_t usSessionId, uint32_t *puiType)
{
    return ReadOne<uint32_t>(usSessionId, puiType, 0, [](auto &session) { return session.uiType; });
}

uint32_t DEP_SessionGetEffectModeBySessId(uint16_t usSessionId, uint16_t *pusMode)
{
    return ReadOne<uint16_t>(usSessionId, pusMode, 0, [](auto &session) { return session.usEMode; });
}

uint32_t DEP_SessionGetUserName(const CFG_SESSION_CB *pstSession, char *pszName, uint32_t uiSize)
{
    if (!pszName || uiSize == 0)
        return PLT_ERR_NULL;
    pszName[0] = '\0';
    if (!pstSession)
        return PLT_ERR_NO_SESSION;
    return CopyOut(pstSession->aucUserName, sizeof(pstSession->aucUserName) - 1, pszName, uiSize);
}

uint32_t DEP_SessionGetUserNameNotEmpty(const CFG_SESSION_CB *pstSession, char *pszName, uint32_t uiSize)
{
    uint32_t uiRet = DEP_SessionGetUserName(pstSession, pszName, uiSize);
    return uiRet == PLT_OK && pszName[0] == '\0' ? CopyOut("**", 2, pszName, uiSize) : uiRet;
}

bool DEP_IsSysResvSession(uint16_t usSessionId)
{
    return IsTrue(usSessionId, [](auto &session) { return (session.uiType & RESERVED_SESSION) != 0; });
}

bool DEP_SessionIsRollback(uint16_t usSessionId)
{
    return IsTrue(usSessionId, [](auto &session) { return session.uiRollbackMark != 0; });
}

bool DEP_SessionIsClearPartCfg(uint16_t usSessionId)
{
    return IsTrue(usSessionId, [](auto &session) { return session.uiClearPartMark != 0; });
}

bool DEP_SessionIsConfigInit(uint16_t usSessionId)
{
    return DEP_IsSessionBitFlagValid(usSessionId, INIT_OTHER | INIT_KIND_1);
}

bool DEP_SessionIsOtherUserInnerCfg(uint16_t usSessionId)
{
    return IsTrue(usSessionId, [](auto &session) { return session.uiUserLockMark == 1; });
}

bool DEP_SessionIsEditRollback(uint16_t usSessionId)
{
    return IsTrue(usSessionId,
                  [](auto &session) { return session.uiLoadConfigState == 1 && session.uiLoadConfigType == 1; });
}

bool DEP_IsSessionBitFlagValid(uint16_t usSessionId, uint32_t uiMask)
{
    return IsTrue(usSessionId, [&](auto &session) { return (session.uiSsnFlags & uiMask) != 0; });
}

uint32_t DEP_SessionBitReserve(uint16_t usSessionId, uint32_t uiFromBit, uint32_t uiToBit)
{
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    if (session->uiSsnFlags & uiFromBit)
        session->uiSsnFlags |= uiToBit;
    else
        session->uiSsnFlags &= ~uiToBit;
    return PLT_OK;
}

bool DEP_IsSessionInWaitMode(uint16_t usSessionId)
{
    return IsTrue(usSessionId, [](auto &session) { return session.ucWaitMode == 1 || session.ucWaitMode == 2; });
}

bool DEP_IsEditNotifyState(uint16_t usSessionId)
{
    return IsTrue(usSessionId, [](auto &session) { return session.usState >= 23 && session.usState <= 25; });
}

bool DEP_SessionCBIsHaveCallback(uint16_t usSessionId, uint32_t uiGroup, uint32_t uiKind)
{
    return IsTrue(usSessionId, [&](auto &session) {
        return uiGroup < sizeof(session.aucCallback) && uiKind < 8 && (session.aucCallback[uiGroup] >> uiKind & 1);
    });
}

bool DEP_SessionGetPreCommitFlag(uint16_t usSessionId, uint32_t uiFlag)
{
    return IsTrue(usSessionId, [&](auto &session) { return (session.ucPreCommitFlags & uiFlag) != 0; });
}

uint32_t DEP_IsNeedAddTimeStamp(uint16_t usSessionId, uint32_t)
{
    return IsTrue(usSessionId, [](auto &session) { return session.uiAgentCompType == NETCONF_AGENT; }) ? 0 : 0xFFFFFFFF;
}

uint32_t DEP_SetFeatureDowngradeFlag(uint16_t usSessionId, uint32_t uiFlag)
{
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    session->uiFeatureDowngrade = uiFlag;
    return PLT_OK;
}

uint32_t Dep_GetMaxAtomInfo(uint16_t usSessionId, uint32_t *puiMaxAtomNum, void **ppstInfoItem)
{
    if (ppstInfoItem)
        *ppstInfoItem = nullptr;
    return ReadOne<uint32_t>(usSessionId, puiMaxAtomNum, 0, [](auto &session) { return session.uiMaxAtomNum; });
}

bool Dep_IsActionInWhiteListBySession(uint16_t, uint32_t, void **ppstInfoItem)
{
    if (ppstInfoItem)
        *ppstInfoItem = nullptr;
    return true;
}

void *DEP_WaitCommitTimerGet(void)
{
    Locked lock;
    return lock ? lock->waitCommitTimer : nullptr;
}

uint32_t DEP_WaitCommitTimerSet(void *pstTimer)
{
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    lock->waitCommitTimer = pstTimer;
    return PLT_OK;
}

// --- Private environment ---------------------------------------------------------------
//
// A ring through the list's head. The component makes the head and frees the whole list
// when it cannot store the session, so everything in it is a plain platform block.

uint32_t DEP_SessionCreateOnePrivEnvValue(DEP_ENV_LIST *pstList, const char *pszName, uint32_t uiType,
                                          uint32_t uiLength, const void *pValue)
{
    if (!pstList || !pszName || (!pValue && uiLength))
        return PLT_ERR_NULL;
    auto *pData = CMF_MallocInit(nullptr, uiLength, __FILE__, __LINE__);
    if (!pData)
        return PLT_ERR_MEMORY;
    if (uiLength)
        memcpy(pData, pValue, uiLength);

    auto *head = reinterpret_cast<DEP_ENV_VALUE *>(pstList);
    char acName[sizeof(DEP_ENV_VALUE::acName)] = {};
    memcpy(acName, pszName, strnlen(pszName, sizeof(acName) - 1));
    for (DEP_ENV_VALUE *value = pstList->pstNext; value && value != head; value = value->pstNext) {
        if (strcmp(value->acName, acName) != 0)
            continue;
        QEB_Free_F(value->pValue, __FILE__, __LINE__);
        value->pValue = pData;
        value->uiType = uiType;
        value->uiLength = uiLength;
        return PLT_OK;
    }

    auto *value = static_cast<DEP_ENV_VALUE *>(CMF_MallocInit(nullptr, sizeof(DEP_ENV_VALUE), __FILE__, __LINE__));
    if (!value) {
        QEB_Free_F(pData, __FILE__, __LINE__);
        return PLT_ERR_MEMORY;
    }
    memcpy(value->acName, acName, sizeof(acName));
    value->uiType = uiType;
    value->uiLength = uiLength;
    value->pValue = pData;
    value->pstNext = head;
    if (!pstList->pstPrev || pstList->pstPrev == head) {
        value->pstPrev = head;
        pstList->pstNext = value;
    } else {
        value->pstPrev = pstList->pstPrev;
        value->pstPrev->pstNext = value;
    }
    pstList->pstPrev = value;
    ++pstList->uiCount;
    return PLT_OK;
}

uint32_t DEP_SessionGetPrivateEnvValue(uint16_t usSessionId, const char *pszName, void *pValue, uint32_t *puiLength)
{
    if (!pszName || !pValue || !puiLength)
        return PLT_ERR_NULL;
    uint32_t uiRoom = std::exchange(*puiLength, 0);
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    DEP_ENV_LIST *list = session->pPriEnv;
    const void *end = list;
    for (DEP_ENV_VALUE *value = list ? list->pstNext : nullptr; value && value != end; value = value->pstNext) {
        if (strncmp(value->acName, pszName, sizeof(value->acName) - 1) != 0)
            continue;
        if (value->uiLength > uiRoom)
            return PLT_ERR_ARGUMENT;
        memcpy(pValue, value->pValue, value->uiLength);
        *puiLength = value->uiLength;
        return PLT_OK;
    }
    return PLT_ERR_NOT_FOUND;
}

// --- The virtual system that a session works on ----------------------------------------

uint32_t DEP_SessionSetActiveVrId(CFG_SESSION_CB *pstSession, uint32_t uiVsId, CFG_LOCAL_DATA *)
{
    if (!pstSession)
        return PLT_ERR_NULL;
    Locked lock;
    pstSession->uiActVr = uiVsId;
    return PLT_OK;
}

uint32_t DEP_SessionSetActiveVrIdBySessId(uint16_t usSessionId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    LockedSession session(usSessionId);
    return session ? DEP_SessionSetActiveVrId(&*session, uiVsId, pstLocal) : session.Failure();
}

uint32_t DEP_SessionUpdateActiveVrToDomainVr(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    LockedSession session(usSessionId);
    return session ? DEP_SessionSetActiveVrId(&*session, session->uiVrId, pstLocal) : session.Failure();
}

uint32_t DEP_SessionSetDomainVrId(uint16_t usSessionId, uint32_t uiVsId, CFG_LOCAL_DATA *)
{
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    session->uiVrId = uiVsId;
    return PLT_OK;
}

uint32_t DEP_SessionGetActiveLrVrId(const CFG_SESSION_CB *pstSession, uint32_t *puiLsId, uint32_t *puiVsId)
{
    if (!pstSession || !puiLsId || !puiVsId)
        return PLT_ERR_NULL;
    *puiLsId = pstSession->uiLrId;
    *puiVsId = pstSession->uiActVr;
    return PLT_OK;
}

uint32_t DEP_SessionGetActiveLrVrIdBySsnId(uint16_t usSessionId, uint32_t *puiLsId, uint32_t *puiVsId)
{
    LockedSession session(usSessionId);
    return session ? DEP_SessionGetActiveLrVrId(&*session, puiLsId, puiVsId) : session.Failure();
}
