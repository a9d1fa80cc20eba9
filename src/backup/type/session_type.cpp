/*
 * Keeps the sessions of the standby in step with those of the master. Compose functions mostly put
 * just a session's number into the transaction; extraction later looks that session up and writes
 * its body, so the standby gets the state at extraction and not at the event. One table of fields
 * drives the copying in both directions. On the standby, a body is laid over defaults, made into
 * an idle session without databases and inserted in place of one with the same number; updates
 * create a session that is missing. The start and window of the session numbers travel in the head
 * of each full record and are taken over after the insertion.
 */
#include "backup/type/session_type.h"

#include <algorithm>
#include <vector>

#include "backup/execute.h"
#include "backup/payload.h"
#include "backup/standby/rebuild.h"
#include "debug/trace/mass_log.h"
#include "frame/message/message.h"
#include "frame/queue/queue.h"
#include "frame/state/local_data.h"
#include "platform/database/running.h"
#include "query/application/adm_choice.h"
#include "session/end_session.h"
#include "session/new_session.h"
#include "session/session.h"
#include "session/system_session.h"

namespace
{

constexpr uint8_t TRANS_STANDBY_COPY = 8;                           // of the transaction type
// A shorter body is refused by ReadBody; a longer one is accepted even if it ends before the
// fields added later.
constexpr uint32_t BODY_MIN = offsetof(CFG_BAK_SSN_BODY, uiRes346); // no layout was ever shorter

// Where the fields of a session travel. All else of the record belongs to its board.
struct Field {
    // Offset in the travelling body, offset in the session record, and the number of bytes to copy
    // between them.
    uint16_t usBody, usRecord, usSize;
};
// Describes a run of neighbouring fields, from the start of the first to the end of the last. The
// fields in between must have the same order, size and padding in both structs, as they are copied
// as one block.
#define FROM_TO(body, record, last)                                                                                    \
    {                                                                                                                  \
        offsetof(CFG_BAK_SSN_BODY, body), offsetof(CFG_SESSION_CB, record),                                            \
            offsetof(CFG_SESSION_CB, last) + sizeof(CFG_SESSION_CB::last) - offsetof(CFG_SESSION_CB, record)           \
    }
// Used by BodyOf and SessionOf alike, so a row added here travels in both directions. The checks
// below address rows by their number, so a row put in between shifts them.
constexpr Field FIELDS[] = {
    FROM_TO(usSsnId, usSsnId, aucUserName),
    FROM_TO(aucTerminal, auiTerminal, stCreatTime),
    FROM_TO(usState, usState, uiType),
    FROM_TO(uiSpare356, uiSpare356, uiCreateSeconds),
    FROM_TO(usEMode, usEMode, uiRunningConfigDataID),
    FROM_TO(uiSaveCkp, uiSaveCkp, uiSsnFlags),
    FROM_TO(uiSpare780, uiSpare780, uiSpare780),
    {offsetof(CFG_BAK_SSN_BODY, stLockTime), offsetof(CFG_SESSION_CB, stLockTime), sizeof(CFG_REC_TIME)},
    {offsetof(CFG_BAK_SSN_BODY, stLastConfigTime), offsetof(CFG_SESSION_CB, stLastConfigTime), sizeof(CFG_REC_TIME)},
    FROM_TO(uiItem144, uiItem144, usUpdateTime),
    FROM_TO(uiUserLockMark, uiUserLockMark, uiUserLockMark),
    FROM_TO(uiLanguageMode, uiLanguageMode, uiLanguageMode),
    FROM_TO(uiSsnFlags2, uiSsnFlags2, uiSsnFlags2),
    FROM_TO(ucUpdateHold, ucUpdateHold, ucUpdateHold),
    FROM_TO(aucOrigin, usOrgSsnId, uiOrgFileAuthorType),
    FROM_TO(uiNotCounted, uiNotCounted, uiOriginVrID),
};
#undef FROM_TO
// Guards the runs that span several fields: if one is added to or resized in the session record,
// the size changes and the build stops before the body's layout and the record drift apart.
static_assert(FIELDS[0].usSize == 290 && FIELDS[4].usSize == 16 && FIELDS[5].usSize == 296 && FIELDS[9].usSize == 36);
static_assert(FIELDS[14].usSize == sizeof(CFG_BAK_SSN_BODY::aucOrigin));

CFG_BAK_SSN_BODY BodyOf(const CFG_SESSION_CB &stSession)
{
    // Zeroed first, so that whatever no row covers travels as zero and not as stray memory.
    CFG_BAK_SSN_BODY stBody{};
    for (const Field &stField : FIELDS)
        memcpy(reinterpret_cast<uint8_t *>(&stBody) + stField.usBody,
               reinterpret_cast<const uint8_t *>(&stSession) + stField.usRecord, stField.usSize);
    return stBody;
}

// The session as it begins its life on a standby: without databases, transaction and waits.
CFG_SESSION_CB SessionOf(const CFG_BAK_SSN_BODY &stBody)
{
    CFG_SESSION_CB stSession{};
    for (const Field &stField : FIELDS)
        memcpy(reinterpret_cast<uint8_t *>(&stSession) + stField.usRecord,
               reinterpret_cast<const uint8_t *>(&stBody) + stField.usBody, stField.usSize);
    // The flag is also the default from CFG_BAKUPFUNC_Init_SessionTbl_Fields. A body too short to
    // reach it therefore loses its user name here.
    if (stBody.uiBakFlags & CFG_BAKSSN_NO_USER)
        memset(stSession.aucUserName, 0, sizeof(stSession.aucUserName));
    // These assignments must follow the copying, which has just brought in the master's own state
    // and database number. The bit is added to the master's transaction type; the other values
    // replace what came.
    stSession.ucTransType |= TRANS_STANDBY_COPY;
    stSession.usState = CFG_SESSION_STATE_IDLE;
    stSession.usHoldSsnId = CFG_SESSION_NONE;
    // The running database is filled in by InsertSession, since its number on the standby is
    // looked up there.
    stSession.uiCandidateConfigDataID = stSession.uiRunningConfigDataID = CFG_DB_NONE;
    stSession.uiEditCDBID = stSession.uiEditDBID = CFG_DB_NONE;
    return stSession;
}

// A body of any layout: what an older one lacks keeps its default.
bool ReadBody(CFG_BAK_SSN_BODY &stBody, const void *pvData, uint32_t uiLen)
{
    // Defaults come first and the payload is laid over them. The other way round, they would wipe
    // out what the master sent.
    CFG_BAKUPFUNC_Init_SessionTbl_Fields(&stBody);
    if (uiLen < BODY_MIN)
        return false;
    // The shorter of the two lengths counts: an older body fills only the front part, and what a
    // longer one has beyond this struct is cut off.
    memcpy(&stBody, pvData, std::min<size_t>(uiLen, sizeof(stBody)));
    return true;
}

uint32_t ReadSession(CFG_BAK_SSN_REC &stRec, const void *pvData, uint32_t uiLen)
{
    constexpr uint32_t HEAD = offsetof(CFG_BAK_SSN_REC, stBody);
    if (!pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "SessionRec");
    if (uiLen < HEAD)
        return Fail(CFG_ERR_PARA_INVALID, "SessionRec");
    memcpy(&stRec, pvData, HEAD);
    // Whatever follows the fixed head is taken as the body, so its length tells how much of the
    // layout the master knows.
    return ReadBody(stRec.stBody, static_cast<const uint8_t *>(pvData) + HEAD, uiLen - HEAD)
               ? CFG_OK
               : Fail(CFG_ERR_PARA_INVALID, "SessionRec");
}

// Puts the master's session in the place of any that has its identifier.
uint32_t InsertSession(const CFG_BAK_SSN_BODY &stBody, CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB stSession = SessionOf(stBody);
    // Looked up before the old session is removed; if the virtual system has no running database
    // here, the session in place survives.
    if (uint32_t uiRet = CFG_GetRDBID(stSession.uiLrId, stSession.uiVrId, &stSession.uiRunningConfigDataID, pstLocal))
        return Fail(uiRet, "GetRDBID");
    // A session with the same number has to go before the insertion. If it cannot be deleted that
    // is only reported, and the insertion decides the outcome.
    if (DEP_GetSessionCB(stSession.usSsnId))
        Report(CFG_DeleteSessionByID(stSession.usSsnId, pstLocal), "DeleteSession");
    if (uint32_t uiRet = DEP_InsertSession(&stSession))
        return Fail(uiRet, "InsertSession");
    // Counted only once the session is really in the table, so a failed insertion leaves the
    // counters alone.
    CFG_Baktype_UpdateSessionCount(&stSession, pstLocal);
    return CFG_OK;
}

void FollowAllocator(uint16_t usStartSsnID, uint16_t usSsnWindowSize, CFG_LOCAL_DATA *pstLocal)
{
    // The values are those that the master wrote into the head of the record at extraction.
    pstLocal->StartSsnID = usStartSsnID;
    pstLocal->SsnWindowSize = usSsnWindowSize;
}

// The session that an update is for. One that was lost earlier is made good from the update.
uint32_t FindOrCreate(const CFG_BAK_SSN_REC &stRec, const char *szUpdate, CFG_SESSION_CB **ppstSession,
                      CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = stRec.stBody.usSsnId;
    *ppstSession = DEP_GetSessionCB(usSessionId);
    if (*ppstSession)
        return CFG_OK;
    // Leaves a trace of the gap; its return value is dropped because the session is about to be
    // created.
    Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "SessionID");
    CFG_DEBUG("Ssn %d Not Exist when %s.\r\n", usSessionId, szUpdate);
    // Creation also takes over the start and window of the session numbers, which an update of an
    // existing session does not.
    if (uint32_t uiRet = CFG_BakRestoreCreateSsn(0, &stRec, pstLocal))
        return uiRet;
    // Creation returns no pointer, so the new session is looked up again for the caller.
    return Report(DEP_GetSession(usSessionId, ppstSession), "GetSession");
}

void FollowTransaction(CFG_SESSION_CB &stSession, const CFG_BAK_SSN_BODY &stBody)
{
    // Both the current number and the counter take the master's value, so the counter does not
    // stay behind the transaction it belongs to.
    stSession.usTransId = stSession.usTransIdCounter = stBody.usTransId;
}

bool IsTravelling(const CFG_SESSION_CB &stSession)
{
    // Temporary system sessions stay at home, except those of the kind that synchronises a virtual
    // system.
    return !CFG_IsSysTempSession(&stSession) || SessionKind(stSession) == CFG_SSN_KIND_SYNC_VS;
}

uint32_t Append(CFG_BAK_TRANS *pstTrans, uint16_t usType, uint64_t ullHandle, CFG_LOCAL_DATA *pstLocal)
{
    return Report(CFG_AppendObj2BakTrans(pstTrans, usType, ullHandle, pstLocal), "AppendObj");
}

uint64_t IdOf(const void *pvHandle)
{
    // The pointer is no address here but carries a session number in its low 16 bits; 0x10005
    // gives session 5.
    return static_cast<uint16_t>(reinterpret_cast<uintptr_t>(pvHandle));
}

} // namespace

// ---- Events

uint32_t CFG_Bakevt_CreateSessionCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstContext = static_cast<const CFG_WAIT_MSG_BUF *>(pvHandle);
    if (!pstContext)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstContext");
    // Just the number is kept, so the transaction does not depend on the context afterwards. The
    // session itself must still exist at extraction.
    return Append(pstTrans, CFG_BACKUP_TYPE_CREATE_SESSION, pstContext->usSessionId, pstLocal);
}

uint32_t CFG_Bakevt_DeleteSessionCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    return Append(pstTrans, CFG_BACKUP_TYPE_DELETE_SESSION, IdOf(pvHandle), pstLocal);
}

uint32_t CFG_Bakevt_UpdateSessionTransCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    return Append(pstTrans, CFG_BACKUP_TYPE_SESSION_TRANS, IdOf(pvHandle), pstLocal);
}

uint32_t CFG_Bakevt_CreateSysSessionCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // Uses the same type as a user's session; only the handle differs, which is the number itself
    // and not a context.
    return Append(pstTrans, CFG_BACKUP_TYPE_CREATE_SESSION, IdOf(pvHandle), pstLocal);
}

uint32_t CFG_Bakevt_GetAppdbDelTmpSsnCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    return Append(pstTrans, CFG_BACKUP_TYPE_DELETE_TEMP_SESSION, IdOf(pvHandle), pstLocal);
}

uint32_t CFG_Bakevt_BakUpdateSessionStateCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    return Append(pstTrans, CFG_BACKUP_TYPE_SESSION_STATE, IdOf(pvHandle), pstLocal);
}

uint32_t CFG_Bakevt_GetAppdbCreateTempSessionCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    const auto *pstRequest = static_cast<const CFG_GETAPPDB_CONTINUE_CTX *>(pvHandle);
    if (!pstRequest) {
        // A missing request is reported but does not fail the event; nothing is added to the
        // transaction.
        Fail(CFG_ERR_PARA_NULLPTR, "GetAppdbCtx");
        return CFG_OK;
    }
    return Append(pstTrans, CFG_BACKUP_TYPE_TEMP_SESSION, pstRequest->usSessionId, pstLocal);
}

uint32_t CFG_Bakevt_GetAppdbCreateTempSessionNotify(uint32_t uiStatus, uint32_t uiResult, void *pvHandle,
                                                    CFG_LOCAL_DATA *pstLocal)
{
    // Ownership of the request passes to this function, which also covers the early return below;
    // nobody may use it after the call.
    Block<CFG_GETAPPDB_CONTINUE_CTX> pstRequest(static_cast<CFG_GETAPPDB_CONTINUE_CTX *>(pvHandle));
    // After a failed backup the request is dropped and not continued.
    if (uiStatus == CFG_BAK_NOTIFY_FAILED || !pstRequest)
        return CFG_OK;
    return CFG_ContinueProcessGetAppdb(uiResult, pstRequest.get(), pstLocal);
}

// ---- Extraction

uint32_t CFG_ExtractSessionBakRec(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                  CFG_LOCAL_DATA *pstLocal)
{
    CFG_SESSION_CB *pstSession = nullptr;
    // Reads the live session, so a session that has ended since the event makes the extraction
    // fail.
    if (uint32_t uiRet = DEP_GetSession(static_cast<uint16_t>(IdOf(pvData)), &pstSession))
        return Fail(uiRet, "GetSession");
    CFG_BAK_SSN_REC stRec{pstLocal->StartSsnID, pstLocal->SsnWindowSize, BodyOf(*pstSession)};
    return PutRecord(stRec, pusLen, pvOut, pucIsEnd, "SessionRec");
}

// Gives each backup type an entry point of its own while the work is done in one place.
#define EXTRACT_AS(name, as)                                                                                           \
    uint32_t name(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd, CFG_LOCAL_DATA *pstLocal)            \
    {                                                                                                                  \
        return as(pvData, pusLen, pvOut, pucIsEnd, pstLocal);                                                          \
    }
// Five types send the same full record and differ only in what the standby does with it. That is
// how an update can bring back a session that is missing there.
EXTRACT_AS(CFG_Baktype_CreateSessionExtractNext, CFG_ExtractSessionBakRec)
EXTRACT_AS(CFG_Baktype_UpdateSessionStateExtractNext, CFG_ExtractSessionBakRec)
EXTRACT_AS(CFG_Baktype_UpdateSessionTransExtractNext, CFG_ExtractSessionBakRec)
EXTRACT_AS(CFG_BakType_UpdateSessionRecExtractNext, CFG_ExtractSessionBakRec)
EXTRACT_AS(CFG_Baktype_CreateTempSsnExtractNext, CFG_ExtractSessionBakRec)
EXTRACT_AS(CFG_Baktype_DelTempSsnExtractNext, CFG_Baktype_DeleteSessionExtractNext)
#undef EXTRACT_AS

uint32_t CFG_Baktype_DeleteSessionExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                              CFG_LOCAL_DATA *)
{
    // Only the number is sent and no lookup is made, so this also works when the session is
    // already gone.
    return PutRecord(static_cast<uint16_t>(IdOf(pvData)), pusLen, pvOut, pucIsEnd, "SessionId");
}

uint32_t CFG_Baktype_CreateAllUsrSsnExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                                CFG_LOCAL_DATA *pstLocal)
{
    auto *pstCursor = static_cast<CFG_BAK_ALL_SSN_CURSOR *>(pvData);
    CFG_BAK_ALL_SSN_HEAD stHead{0, pstLocal->StartSsnID, pstLocal->SsnWindowSize};
    ChunkWriter chunk(pvOut, *pusLen);
    // Room for one body is demanded at the start. With less, each call would yield an empty chunk
    // and the cursor would never advance.
    if (!pstCursor || !chunk.Fits(sizeof(stHead) + sizeof(CFG_BAK_SSN_BODY)))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "AllUsrSsn");
    // Holds the place with a count of 0; the real count is known only after the loop and is
    // written by SetHead.
    chunk.Add(stHead);

    uint16_t usNext = CFG_SESSION_NONE;
    for (const CFG_SESSION_CB &stSession : Sessions(pstCursor->usNextSsnId)) {
        if (!IsTravelling(stSession))
            continue;
        if (!chunk.Add(BodyOf(stSession))) {
            // The session that did not fit is remembered and opens the next chunk.
            usNext = stSession.usSsnId;
            break;
        }
        ++stHead.usNum;
    }
    // Whether this was the last chunk is judged by the room left. With space for three bodies and
    // exactly three sessions, nothing more fits, the end mark stays 0 and the next call sends a
    // head with a count of 0.
    chunk.SetHead(stHead);
    // A full chunk is followed by one more, if only by an empty one.
    *pucIsEnd = chunk.Fits(sizeof(CFG_BAK_SSN_BODY));
    pstCursor->usNextSsnId = usNext;
    // A running total over all chunks, while the count in the head covers this chunk alone.
    pstCursor->usSent = static_cast<uint16_t>(pstCursor->usSent + stHead.usNum);
    *pusLen = chunk.Length();
    return CFG_OK;
}

// ---- Restore

void CFG_BAKUPFUNC_Init_SessionTbl_Fields(CFG_BAK_SSN_BODY *pstBody)
{
    *pstBody = {};
    // These fields start as all ones and not as zero; ReadBody replaces those that the payload
    // reaches.
    pstBody->uiItem144 = UINT32_MAX;
    pstBody->uiSourceVsId = UINT32_MAX;
    pstBody->uiVpnId = UINT32_MAX;
    pstBody->auiRes824[1] = UINT32_MAX;
    // Holds for bodies that end before this field, and makes SessionOf clear their user name.
    pstBody->uiBakFlags = CFG_BAKSSN_NO_USER;
    pstBody->uiOriginVrID = UINT32_MAX;
}

void CFG_Baktype_UpdateSessionCount(const CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *pstLocal)
{
    // The order of the tests matters: a reserved or temporary system session is counted in its own
    // class and returns before it can reach the console and user counters.
    if (CFG_IsSysResvSession(pstSession)) {
        ++pstLocal->ResvSsnCounter;
        return;
    }
    if (CFG_IsSysTempSession(pstSession)) {
        ++pstLocal->SysTempSsnCounter;
        return;
    }
    // What the end of the session takes off again.
    if (CFG_IsCountedConsoleSession(pstSession))
        ++pstLocal->ConNum;
    // A console session can already have raised ConNum at this point. With uiNotCounted set it
    // raises ConNum and UnUserSsnCount, without it ConNum, UserSsnCounter and the count of its
    // virtual system.
    if (pstSession->uiNotCounted) {
        ++pstLocal->UnUserSsnCount;
        return;
    }
    ++pstLocal->UserSsnCounter;
    Report(CFG_VsSessionCountAddBySessionTbl(pstSession, pstLocal), "VsSessionCount");
}

uint32_t CFG_BakRestoreCreateSsn(uint32_t, const void *pvImage, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvImage || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "SessionImage");
    // The image must be a complete record of today's layout, not a raw payload; the callers here
    // pass one that ReadSession has filled.
    const auto *pstRec = static_cast<const CFG_BAK_SSN_REC *>(pvImage);
    if (uint32_t uiRet = InsertSession(pstRec->stBody, pstLocal))
        return uiRet;
    // Follows the master only after the session is in; a failed insertion leaves the local values
    // unchanged.
    FollowAllocator(pstRec->usStartSsnID, pstRec->usSsnWindowSize, pstLocal);
    return CFG_OK;
}

uint32_t CFG_Baktype_CreateSessionRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_SSN_REC stRec;
    if (uint32_t uiRet = ReadSession(stRec, pvData, uiLen))
        return uiRet;
    return CFG_BakRestoreCreateSsn(0, &stRec, pstLocal);
}

uint32_t CFG_Baktype_CreateTempSsnRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_Baktype_CreateSessionRestore(uiLen, pvData, pstLocal);
}

uint32_t CFG_Baktype_CreateAllUsrSsnRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "AllUsrSsn");
    if (!uiLen)
        return CFG_OK;
    PayloadReader reader(pvData, uiLen);
    CFG_BAK_ALL_SSN_HEAD stHead{};
    if (!reader.Take(stHead))
        return Fail(CFG_ERR_PARA_INVALID, "AllUsrSsn");
    // Returns before the division below, which would otherwise divide by zero. The start and
    // window in the head are not taken over in this case.
    if (!stHead.usNum)
        return CFG_OK;
    // The size is worked out from the payload and not from a version: 1200 bytes behind the head
    // and a count of 3 make 400 bytes for each body. ReadBody then fills what such a body lacks.
    uint32_t uiSize = reader.Left() / stHead.usNum; // of the master's layout
    for (uint32_t uiNo = 0; uiNo < stHead.usNum; ++uiNo) {
        CFG_BAK_SSN_BODY stBody;
        if (!ReadBody(stBody, reader.TakeBytes(uiSize), uiSize))
            return Fail(CFG_ERR_PARA_INVALID, "AllUsrSsn");
        // The first failure ends the restore; sessions inserted before it remain, and the start
        // and window are not updated.
        if (uint32_t uiRet = InsertSession(stBody, pstLocal))
            return uiRet;
    }
    FollowAllocator(stHead.usStartSsnID, stHead.usSsnWindowSize, pstLocal);
    return CFG_OK;
}

uint32_t CFG_Baktype_UpdateSessionStateRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstLocal");
    CFG_BAK_SSN_REC stRec;
    if (uint32_t uiRet = ReadSession(stRec, pvData, uiLen))
        return uiRet;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = FindOrCreate(stRec, "UpdateSessionState", &pstSession, pstLocal))
        return uiRet;
    FollowTransaction(*pstSession, stRec.stBody);
    // Needed for a session just made by FindOrCreate as well, because SessionOf always starts it
    // as idle.
    return CFG_UpdateSessionState(stRec.stBody.usSsnId, stRec.stBody.usState, pstLocal);
}

uint32_t CFG_Baktype_UpdateSessionTransRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_SSN_REC stRec;
    if (uint32_t uiRet = ReadSession(stRec, pvData, uiLen))
        return uiRet;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = FindOrCreate(stRec, "UpdateSsnTrans", &pstSession, pstLocal))
        return uiRet;
    // Applies the master's transaction type alone; state and transaction number are left to the
    // other updates.
    return CFG_UpdateTransFlag(stRec.stBody.usSsnId, stRec.stBody.ucTransType, pstLocal);
}

uint32_t CFG_BakType_UpdateSessionRecRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    if (!uiLen || !pvData)
        return CFG_OK;
    CFG_BAK_SSN_REC stRec;
    if (uint32_t uiRet = ReadSession(stRec, pvData, uiLen))
        return uiRet;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = FindOrCreate(stRec, "UpdateSessionRec", &pstSession, pstLocal))
        return uiRet;
    const CFG_BAK_SSN_BODY &stBody = stRec.stBody;
    // Done first, so that a refused change of state leaves the fields below untouched.
    if (uint32_t uiRet = CFG_UpdateSessionState(stBody.usSsnId, stBody.usState, pstLocal))
        return Fail(uiRet, "UpdateSession");
    // Only what changes during a session's life is copied. Replacing the whole record would
    // destroy what belongs to this board, such as its database numbers.
    pstSession->uiSaveCkp = stBody.uiSaveCkp;
    pstSession->uiRollbackMark = stBody.uiRollbackMark;
    pstSession->uiUsrCfgChg = stBody.uiUsrCfgChg;
    pstSession->uiCurChannelID = stBody.uiCurChannelID;
    pstSession->usCurAgentType = stBody.usCurAgentType;
    memcpy(pstSession->aucCurUserName, stBody.aucCurUserName, sizeof(pstSession->aucCurUserName));
    pstSession->uiSsnFlags = stBody.uiSsnFlags;
    pstSession->uiItem144 = stBody.uiItem144;
    FollowTransaction(*pstSession, stBody);
    return CFG_OK;
}

uint32_t CFG_Baktype_DeleteSessionRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = 0;
    if (!GetRecord(usSessionId, uiLen, pvData))
        return Fail(CFG_ERR_PARA_INVALID, "SessionId");
    // A session that is already gone is what the master wanted, so this is a success.
    if (!DEP_GetSessionCB(usSessionId))
        return CFG_OK;
    // A failed deletion is logged twice, for diagnosis and as an error, but the restore still
    // succeeds.
    if (uint32_t uiRet = CFG_DeleteSessionByID(usSessionId, pstLocal)) {
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", uiRet, "SlaveRestoreDelSessionWrong(BakSessLeak).");
        Fail(uiRet, "DeleteSession");
    }
    return CFG_OK;
}

uint32_t CFG_Baktype_DelTempSsnRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = 0;
    if (!GetRecord(usSessionId, uiLen, pvData))
        return Fail(CFG_ERR_PARA_INVALID, "SessionId");
    CFG_DeleteSysTempSession(usSessionId, pstLocal);
    return CFG_OK;
}

// ---- Sessions: the standby drops those that the master has not

uint32_t CFG_Bakevt_BakUpdateUserSessionCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // The handle is passed on without being read; the extraction ignores it and lists the sessions
    // that exist when it runs.
    return CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_USER_SESSIONS, reinterpret_cast<uint64_t>(pvHandle),
                                  pstLocal);
}

uint32_t CFG_Baktype_UpdateUserSessionExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *, CFG_LOCAL_DATA *)
{
    ChunkWriter writer(pvOut, *pusLen);
    // Lists every session, without the filter of IsTravelling, because the standby deletes what is
    // not named.
    for (const CFG_SESSION_CB &stSession : Sessions())
        if (!writer.Add(stSession.usSsnId))
            return Fail(CFG_ERR_BAK_DATA_LENGTH, "UserSession"); // half a list would cost the others
    *pusLen = writer.Length();
    return CFG_OK;
}

uint32_t CFG_Baktype_UpdateUserSessionRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    std::vector<uint16_t> kept;
    PayloadReader reader(pvData, uiLen);
    // Takes numbers of two bytes each until fewer are left, so the payload needs no count.
    for (uint16_t usId; reader.Take(usId);)
        kept.push_back(usId);
    // An empty list deletes nothing. Taken literally, it would cost the standby all its sessions
    // but the reserved ones.
    if (kept.empty())
        return CFG_OK;
    for (const CFG_SESSION_CB &stSession : Sessions()) {
        // Copied because the session's entry must not be read after the deletion, while the
        // message below still needs the number.
        const uint16_t usId = stSession.usSsnId;
        // Reserved system sessions stay even if the master does not list them.
        if (DEP_IsSysResvSession(usId) || std::find(kept.begin(), kept.end(), usId) != kept.end())
            continue;
        uint32_t uiRet = CFG_DeleteSessionByID(usId, pstLocal);
        CMF_Diag(pstLocal->ThisCid, uiRet, "DeleteSessionByID SessionID=%u.", usId);
    }
    return CFG_OK;
}
