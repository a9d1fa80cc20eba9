// Databases that hang on sessions: the edit database and those of a synchronisation. And the
// virtual systems that a session creates or deletes.
//
// The database layer is never called while this service is locked.
#include "platform/database/database.h"
#include "platform/depository/store.h"
#include "platform/model/system_class.h"

using namespace dep;

namespace
{

constexpr char EDIT_DATABASE[] = "editdb";
constexpr uint32_t NETCONF_AGENT = 151;
constexpr uint32_t EDITS_BY_YANG = 2;

// Objects of this class are virtual systems; creating or deleting one does so with the system.

struct EditDatabase {
    uint32_t result; // why there is no session
    bool isUsed;     // the session edits by YANG
    uint32_t cdb, db;
};

EditDatabase EditDatabaseOf(uint16_t usSessionId)
{
    LockedSession session(usSessionId);
    if (!session)
        return {session.Failure(), false, NONE, NONE};
    bool isUsed = session->uiAgentCompType == NETCONF_AGENT && session->uiExtendValue == EDITS_BY_YANG;
    return {PLT_OK, isUsed, session->uiEditCDBID, session->uiEditDBID};
}

uint32_t SetEditDatabase(uint16_t usSessionId, uint32_t uiCdbId, uint32_t uiDbId)
{
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    session->uiEditCDBID = uiCdbId;
    session->uiEditDBID = uiDbId;
    return PLT_OK;
}

bool Synchronises(const CFG_SESSION_CB &session)
{
    return session.uiSyncResDB != NONE || session.uiSyncTgtDB != NONE;
}

} // namespace

uint32_t DEP_UpdateRdbIdToAllSsn(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiRdbId)
{
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    lock->sessions.ForEach([&](CFG_SESSION_CB &session) {
        bool hasOwn = session.uiVrId != 0 && DEP_VsModeGet(session.uiLrId, session.uiVrId) == 1;
        if (session.uiLrId == uiLsId && (hasOwn ? session.uiVrId : 0) == uiVsId)
            session.uiRunningConfigDataID = uiRdbId;
    });
    return PLT_OK;
}

// --- Edit database ---------------------------------------------------------------------------

uint32_t DEP_EDITDB_MakeSureDBForNcfYangSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    EditDatabase edit = EditDatabaseOf(usSessionId);
    if (!edit.isUsed)
        return edit.result;
    uint32_t uiDbId;
    if (CMF_TPC_GetDBId(EDIT_DATABASE, &uiDbId) != PLT_OK) {
        CMF_DB_DEF definition{};
        if (uint32_t uiRet = CMF_TPC_CreateDB(EDIT_DATABASE, "", &definition, pstLocal))
            return uiRet;
    }
    if (uint32_t uiRet = CMF_TPC_OpenDB("", EDIT_DATABASE, &uiDbId))
        return uiRet;
    return SetEditDatabase(usSessionId, edit.cdb, uiDbId);
}

uint32_t DEP_EDITDB_BeginNewCDBForSession(uint16_t usSessionId, CFG_LOCAL_DATA *pstLocal)
{
    if (uint32_t uiRet = DEP_EDITDB_MakeSureDBForNcfYangSession(usSessionId, pstLocal))
        return uiRet;
    EditDatabase edit = EditDatabaseOf(usSessionId);
    if (!edit.isUsed)
        return edit.result;
    if (edit.cdb != NONE) {
        if (uint32_t uiRet = CMF_TPC_CommitCDBEx(edit.db, edit.cdb))
            return uiRet;
        SetEditDatabase(usSessionId, NONE, edit.db);
    }
    uint32_t uiCdbId;
    if (uint32_t uiRet = CMF_TPC_BeginCDB(edit.db, &uiCdbId))
        return uiRet;
    return SetEditDatabase(usSessionId, uiCdbId, edit.db);
}

uint32_t DEP_EDITDB_RollbackCDBForSession(uint16_t usSessionId, CFG_LOCAL_DATA *)
{
    EditDatabase edit = EditDatabaseOf(usSessionId);
    if (!edit.isUsed || edit.cdb == NONE)
        return edit.result;
    if (uint32_t uiRet = CMF_TPC_RollbackCDBEx(edit.db, edit.cdb))
        return uiRet;
    return SetEditDatabase(usSessionId, NONE, edit.db);
}

uint32_t DEP_EDITDB_TryDropDBWhenDelSession(CFG_LOCAL_DATA *)
{
    uint32_t uiDbId;
    if (CMF_TPC_GetDBId(EDIT_DATABASE, &uiDbId) != PLT_OK)
        return PLT_OK;
    {
        Locked lock;
        if (!lock)
            return PLT_ERR_NO_DEPOSITORY;
        auto uses = [&](const CFG_SESSION_CB *session) { return session && session->uiEditDBID == uiDbId; };
        // The session that used it last time most likely still does.
        if (uses(lock->sessions.Find(lock->editSession)))
            return PLT_OK;
        for (uint32_t id = 0; CFG_SESSION_CB *session = lock->sessions.AtOrAfter(id); id = session->usSsnId + 1u) {
            if (!uses(session))
                continue;
            lock->editSession = session->usSsnId;
            return PLT_OK;
        }
    }
    CMF_TPC_CloseDB(uiDbId);
    return CMF_TPC_DropDB(EDIT_DATABASE, 1);
}

uint32_t DEP_SessionGetEditDBID(uint16_t usSessionId, uint32_t *puiEditCdbId, uint32_t *puiEditDbId)
{
    if (!puiEditCdbId || !puiEditDbId)
        return PLT_ERR_NULL;
    EditDatabase edit = EditDatabaseOf(usSessionId);
    *puiEditCdbId = edit.cdb;
    *puiEditDbId = edit.db;
    return edit.result;
}

// --- Incremental synchronisation --------------------------------------------------------------

uint32_t DEP_SessionClearIncrSyncTrans(uint16_t usSessionId)
{
    uint32_t auiDbId[2], uiCdbId, uiRdbId;
    {
        LockedSession session(usSessionId);
        if (!session)
            return session.Failure();
        auiDbId[0] = session->uiSyncResDB;
        auiDbId[1] = session->uiSyncTgtDB;
        uiCdbId = session->uiCandidateConfigDataID;
        uiRdbId = session->uiRunningConfigDataID;
        session->uiSyncResDB = session->uiSyncTgtDB = NONE;
        session->uiIncrSyncKind = 0;
    }
    for (uint32_t uiDbId : auiDbId) {
        CMF_DB_REF database{NONE, uiDbId, 1};
        if (uiDbId != NONE && uiDbId != uiCdbId && uiDbId != uiRdbId)
            CMF_DBInfo_DropDB(&database, 1);
    }
    return PLT_OK;
}

uint32_t DEP_SessinoSetIncrSyncTargetDBId(uint16_t usSessionId, uint32_t uiDbId)
{
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    session->uiSyncTgtDB = uiDbId;
    session->uiIncrSyncKind = uiDbId != NONE;
    return PLT_OK;
}

uint32_t DEP_SessionCountIncrSyncTransNum(void)
{
    Locked lock;
    uint32_t uiCount = 0;
    if (lock)
        lock->sessions.ForEach([&](const CFG_SESSION_CB &session) { uiCount += Synchronises(session); });
    return uiCount;
}

uint32_t DEP_SessionCountIncrSyncTransNumForVs(uint32_t uiVsId, uint32_t *puiKindNum)
{
    Locked lock;
    uint32_t uiCount = 0, uiKindNum = 0;
    if (lock)
        lock->sessions.ForEach([&](const CFG_SESSION_CB &session) {
            if (session.uiVrId != uiVsId || !Synchronises(session))
                return;
            ++uiCount;
            uiKindNum += session.uiIncrSyncKind != 0;
        });
    if (puiKindNum)
        *puiKindNum = uiKindNum;
    return uiCount;
}

// --- Virtual systems that the session creates or deletes -------------------------------------------

bool DEP_IsOperateVR(uint16_t usSessionId)
{
    LockedSession session(usSessionId);
    return session && session->pstOperVr;
}

uint32_t DEP_CreateOperateVrNode(uint16_t usSessionId, uint32_t uiVsId, const void *pData32, uint16_t usFlag)
{
    if (!pData32)
        return PLT_ERR_NULL;
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    DEP_OPER_VR *last = nullptr, *node = session->pstOperVr;
    for (; node && node->uiVsId != uiVsId; node = node->pstNext)
        last = node;
    if (!node) {
        if (PLT_MustFail(PLT_FAIL_ALLOC))
            return PLT_ERR_MEMORY;
        node = new DEP_OPER_VR{nullptr, uiVsId, {}, 0};
        if (last)
            last->pstNext = node;
        else
            session->pstOperVr = node;
    }
    memcpy(node->aucData, pData32, sizeof(node->aucData));
    node->usFlag = usFlag;
    return PLT_OK;
}

void DEP_DeleteCurrOperateVrNode(uint16_t usSessionId)
{
    LockedSession session(usSessionId);
    if (!session || !session->pstOperVr)
        return;
    DEP_OPER_VR *before = nullptr, *last = session->pstOperVr;
    for (; last->pstNext; last = last->pstNext)
        before = last;
    delete last;
    if (before)
        before->pstNext = nullptr;
    else
        session->pstOperVr = nullptr;
}

void DEP_ClearOperateVrList(uint16_t usSessionId)
{
    while (DEP_IsOperateVR(usSessionId))
        DEP_DeleteCurrOperateVrNode(usSessionId);
}

bool DEP_ClassIsOperateVR(uint32_t uiClassId)
{
    return uiClassId == CFG_CLASS_VS_CONTAINER_TABLE || uiClassId == CFG_CLASS_VS_CONTAINER;
}
