// Reception: each message continues its transaction by one chunk. What does not come in sequence
// ends the transaction, and the master is asked for all of it once more.
#include "backup/standby/standby.h"

#include <cstdio>

#include "backup/execute.h"
#include "backup/notice.h"
#include "backup/payload.h"
#include "backup/standby/received_file.h"
#include "backup/type/file_object.h"
#include "debug/log_id.h"
#include "debug/system_box.h"
#include "debug/trace/mass_log.h"
#include "debug/trace/transaction_trace.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "platform/log/box.h"
#include "platform/log/trace_record.h"
#include "platform/system/place.h"

uint32_t g_uiSmpLocalVersionInfo = CFG_BAK_FORMAT_VERSION;
uint32_t g_uiSmpPeerVersionInfo = CFG_BAK_PEER_UNKNOWN;

namespace
{

constexpr uint32_t FIRST_SEQ = 1;
constexpr uint16_t LAST_MSG = 1;
constexpr uint32_t OLD_FORMAT = 1;
constexpr int32_t WRITE_FAILED = -1;

void FillTrace(CFG_BAK_TRANS_TRACE &stTrace, const CFG_BAK_REQ_INFO *pstReq, const CFG_LOCAL_DATA *pstLocal)
{
    stTrace.TransId = pstReq->uiTransId;
    stTrace.DestPid = pstLocal->PeerCid;
    stTrace.CompHaRole = pstLocal->stBackupCb.HaRole;
    stTrace.BakEvt = pstReq->usBakEvtType;
    stTrace.CurBakType = pstReq->usBakType;
    stTrace.SeqNo = pstReq->uiSeqNo;
}

// A type or event that this software does not know, or no memory.
void RecordNoObject(const CFG_BAK_REQ_INFO *pstReq, const char *szWhen, const CFG_LOCAL_DATA *pstLocal)
{
    CMF_DiagLogReportFailure(pstLocal->ThisCid, CFG_ERR_PARA_NULLPTR, "BakEvent 0x%x BakType 0x%x When %s.",
                             pstReq->usBakEvtType, pstReq->usBakType, szWhen);
    CMF_WriteBoxOnFailure(__FILE__, __LINE__, __func__, CFG_BOX_MODULE, CFG_ERR_PARA_NULLPTR,
                          "BakEvent 0x%x BakType 0x%x When %s.", pstReq->usBakEvtType, pstReq->usBakType, szWhen);
}

// Several transactions may bring the same file at a time, so each object has a file of its own.
void NameCollectFile(CFG_BAK_OBJ &stObj, uint32_t uiTransId)
{
    char szDir[64] = {};
    if (CMF_GetTmpDirByBoard(szDir, sizeof(szDir)) == CFG_OK)
        snprintf(stObj.szCollectFile, sizeof(stObj.szCollectFile), "%s/qvcollect%08x.%u", szDir, uiTransId,
                 stObj.usBakObjId);
}

CFG_BAK_OBJ *NewObject(const CFG_BAK_REQ_INFO *pstReq, CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_OBJ *pstObj = CFG_CreateBakObj(pstReq->usBakObjId, pstReq->usBakType, nullptr, pstTrans, pstLocal);
    if (!pstObj)
        return nullptr;
    // The flag comes from the message that creates the object; later chunks of the same object
    // don't change it.
    pstObj->ucIsContiueIfFail = pstReq->ucIsContiueIfFail;
    if (pstObj->usBakMode == CFG_BAK_MODE_FILE)
        NameCollectFile(*pstObj, pstReq->uiTransId);
    return pstObj;
}

// Appends a copy of the block to the object's list, so the list keeps the order of arrival. The
// source lies inside the message and can't be kept itself.
uint32_t Keep(CFG_BAK_OBJ *pstObj, const void *pvBlock, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal)
{
    Block<uint8_t> pucCopy(NewBlock<uint8_t>(pstLocal, uiLen));
    auto *pstData = pucCopy ? NewBlock<CFG_BAK_DATA_NODE>(pstLocal) : nullptr;
    if (!pstData)
        return Fail(CFG_ERR_MALLOC_FAILED, "BakDataNode");
    memcpy(pucCopy.get(), pvBlock, uiLen);
    // The copy passes to the node only now that both allocations have succeeded; a failure before
    // this leaves the list unchanged.
    pstData->pstBlock = reinterpret_cast<CFG_CFGI_BLOCK *>(pucCopy.release());
    PLT_ListAddTail(&pstObj->stDataList, &pstData->stNode);
    return CFG_OK;
}

// The file header follows the block header directly. Callers must know that the payload is at
// least CFG_BAK_FILE_HEAD long before they read it.
const CFG_BAK_FILE_REC *FileHead(const CFG_CFGI_BLOCK *pstBlock)
{
    return reinterpret_cast<const CFG_BAK_FILE_REC *>(pstBlock + 1);
}

// The other board names files below the root, relative to it. There are two exceptions: older masters name
// a file of home from a folder further down, and the change record lies outside.
bool IsFileName(const CFG_BAK_FILE_REC *pstHead)
{
    // Comes before the string_view, which searches for the terminator to find its length.
    if (!IsText(pstHead->acFileRelPath))
        return false;
    const std::string_view name = pstHead->acFileRelPath;
    return name.empty() || name == "../home/^_qeb.dat" || name == CFG_BAK_CHANGE_RECORD_FILE ||
           (!name.starts_with('/') && PLT_PathIn(name, {PLT_PLACE_ROOT}));
}

// Sorts three outcomes. A count below the requested one, say 1000 of 4096 bytes, means no room:
// the object is marked and the transaction goes on. A negative code that IsNoSpace recognises is
// handled alike. Any other negative value fails the transaction.
uint32_t WriteFailed(CFG_BAK_OBJ *pstObj, int32_t iWritten, CFG_LOCAL_DATA *pstLocal)
{
    if (iWritten == WRITE_FAILED || IsNoSpace(static_cast<uint32_t>(iWritten)))
        CFG_DBG_PrintDiskNotFreeDebugInfoToSystemBox(pstObj->szCollectFile, CFG_ERR_NOT_ENOUGH_DISK_SPACE, pstLocal);
    // The cached descriptor has to go before the file does, otherwise CFG_OpenBackupFile would
    // hand it out again for the same name.
    CFG_CloseBackupFile(pstLocal);
    CFG_DeleteFile(pstObj->szCollectFile, pstLocal);
    // A full disk costs only this object, when its turn comes: the rest of the event may be a commit.
    pstObj->ucNoRoom = iWritten >= 0 || IsNoSpace(static_cast<uint32_t>(iWritten));
    Fail(CFG_ERR_FILE_WRITE_FAIL, "BakFileWrite");
    return pstObj->ucNoRoom ? CFG_OK : CFG_ERR_FILE_WRITE_FAIL;
}

} // namespace

// Takes one message through the checks, the lookup and the storing of its chunk. A resent or lost
// message returns CFG_OK, since it has been dealt with here; only a failure in lookup or storing
// goes to the finishing procedure with its error.
uint32_t CFG_SlaveExecBackupRestore(CFG_BAK_REQ_INFO *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BAK_TRANS *pstOpen = CFG_GetBackupTransByTransId(pstReq->uiTransId, pstLocal);
    // Has to precede the sequence check: a resent message doesn't continue the sequence, and the
    // check would drop a transaction that has arrived completely.
    if (pstOpen && pstOpen->usBakState >= CFG_BAK_STATE_RESTORING) {
        CFG_DEBUG("Backup Trans is restoring or finished, drop the resend msg from master.");
        return CFG_OK;
    }
    if (CFG_SlaveCheckMsgLost(pstReq, pstLocal))
        return CFG_OK;
    // Must run before the lookup, because a new object is created from usBakType.
    CFG_SlaveCacheBakObjDataBeforeSpecProc(pstReq);

    CFG_BAK_TRANS *pstTrans = nullptr;
    CFG_BAK_OBJ *pstObj = nullptr;
    // Success with a null object means that the message carries no data. It still counts in the
    // sequence and may be the last one.
    uint32_t uiRet = CFG_SlaveGetBakTransAndObj(pstReq, &pstTrans, &pstObj, pstLocal);
    if (uiRet)
        Fail(uiRet, "SlaveGetBak");
    else if (pstObj)
        uiRet = CFG_SlaveExecBackupRestoreProc(pstTrans, pstObj, pstReq, pstLocal);
    // pstTrans is null here if the transaction could not be created or found.
    if (uiRet) {
        CFG_CloseBackupFile(pstLocal);
        return CFG_SlaveRestoreBakDataFinishProc(pstTrans, uiRet, pstLocal);
    }

    // Each message except the last refills the count with the value it had when the timer was
    // started. With 6 periods of 600000 ms that amounts to one hour.
    if (pstReq->usTransFlag != LAST_MSG) {
        pstTrans->uiTimerCount = CFG_BAK_SILENT_NUM;
        CFG_BAK_TRANS_TRACE stTrace{};
        FillTrace(stTrace, pstReq, pstLocal);
        stTrace.LastBakState = CFG_BAK_STATE_SENT;
        stTrace.TimerCount = pstTrans->uiTimerCount;
        CMF_UpdateDebugInfo(CFG_DBG_TYPE_BAK_TRANS, &stTrace, CFG_BAK_TRACE_PROGRESS, 0);
        return CFG_OK;
    }
    CFG_CloseBackupFile(pstLocal);
    // Set even if the event has to wait for its turn: from here on, resent messages of this
    // transaction are dropped at the top of this function.
    pstTrans->usBakState = CFG_BAK_STATE_RESTORING;
    pstTrans->pstCurObj = ListHead<CFG_BAK_OBJ>(pstTrans->stObjList);
    // An event that isn't next is left in the restoring state with its first object as the current
    // one, ready to begin later. A failure to take effect is only logged here, not returned.
    uiRet = IsNextToTakeEffect(*pstTrans, pstLocal) ? CFG_SlaveRestoreBakData(pstTrans, pstLocal) : CFG_OK;
    if (uiRet)
        Fail(uiRet, "BackupEvent");
    return CFG_OK;
}

// True if the message doesn't continue its transaction. With 4 stored, 5 is expected; if 6 comes,
// the transaction is dropped. Messages 7 and 8 then find none, so 1 is expected and they are lost
// as well.
bool CFG_SlaveCheckMsgLost(const CFG_BAK_REQ_INFO *pstReq, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_TRANS *pstTrans = CFG_GetBackupTransByTransId(pstReq->uiTransId, pstLocal);
    const uint32_t uiExpected = pstTrans ? pstTrans->uiSeqNo + 1 : FIRST_SEQ;
    if (pstReq->uiSeqNo == uiExpected)
        return false;
    CFG_BAK_REQ_INFO stReq = *pstReq;
    CMF_InsertDebugInfo(CFG_DBG_TYPE_BAK_MSG_LOST, &stReq, uiExpected, CFG_BAK_SILENT_MS);
    if (pstTrans)
        DropReceivedEvent(pstTrans, pstLocal);
    // Only the last message of a broken event asks for the repeat, so the master gets one request
    // for it rather than one for each message that no longer fits.
    if (pstReq->usTransFlag == LAST_MSG) {
        char szText[128];
        snprintf(szText, sizeof(szText),
                 "The cfg backup message missed:TransId=0x%x, BakEvt=%u, SeqNo=0x%x, ObjId=0x%x", pstReq->uiTransId,
                 pstReq->usBakEvtType, pstReq->uiSeqNo, pstReq->usBakObjId);
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG, "%u%s", UINT32_MAX, szText);
        CFG_BackupRedoNotify(pstReq->uiTransId, pstLocal);
    }
    return true;
}

void CFG_SlaveCacheBakObjDataBeforeSpecProc(CFG_BAK_REQ_INFO *pstReq)
{
    // The other board may have got new software since its last message.
    g_uiSmpPeerVersionInfo = pstReq->ucPeerVersion;
    // Types are renumbered only between this software's current format and a peer of format 1; for
    // other pairs they stay as received.
    if (g_uiSmpLocalVersionInfo != CFG_BAK_FORMAT_VERSION || g_uiSmpPeerVersionInfo != OLD_FORMAT)
        return;
    constexpr uint16_t OLD_FIRST_SESSION = 58, OLD_LAST_SESSION = 63, OLD_BUILDRUN_INST = 64;
    // The six old session types move by one common offset: 58 becomes
    // CFG_BACKUP_TYPE_CREATE_SESSION and 60 becomes that plus 2. The new values must therefore
    // stay consecutive and in the old order. Type 64 is mapped by itself and needn't follow them.
    if (pstReq->usBakType >= OLD_FIRST_SESSION && pstReq->usBakType <= OLD_LAST_SESSION)
        pstReq->usBakType += CFG_BACKUP_TYPE_CREATE_SESSION - OLD_FIRST_SESSION;
    else if (pstReq->usBakType == OLD_BUILDRUN_INST)
        pstReq->usBakType = CFG_BACKUP_TYPE_BUILDRUN_INST;
}

// Relies on the sequence check before it: a number other than 1 gets through only as the successor
// of the number stored in an existing transaction. On success *ppstObj may be left untouched, so
// the caller must set it to null first.
uint32_t CFG_SlaveGetBakTransAndObj(const CFG_BAK_REQ_INFO *pstReq, CFG_BAK_TRANS **ppstTrans, CFG_BAK_OBJ **ppstObj,
                                    CFG_LOCAL_DATA *pstLocal)
{
    return pstReq->uiSeqNo == FIRST_SEQ ? CFG_SlaveGetBakTransAndObjOnFirstReq(pstReq, ppstTrans, ppstObj, pstLocal)
                                        : CFG_SlaveGetBakTransAndObjOnNoFirstReq(pstReq, ppstTrans, ppstObj, pstLocal);
}

uint32_t CFG_SlaveGetBakTransAndObjOnFirstReq(const CFG_BAK_REQ_INFO *pstReq, CFG_BAK_TRANS **ppstTrans,
                                              CFG_BAK_OBJ **ppstObj, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_TRANS_TRACE stTrace{};
    FillTrace(stTrace, pstReq, pstLocal);
    CMF_InsertDebugInfo(CFG_DBG_TYPE_BAK_TRANS, &stTrace, 0, 0);
    // Comes before the creation below, so that the new batch isn't among the unfinished events
    // that are dropped.
    if (pstReq->usBakEvtType == CFG_BAKEVT_BATCH)
        DropUnfinishedEvents(pstLocal);

    CFG_BAK_TRANS *pstTrans = CFG_CreateBackupTrans(pstReq->uiTransId, pstReq->usBakEvtType, pstLocal);
    *ppstTrans = pstTrans;
    if (!pstTrans)
        return CFG_ERR_CREATE_BAK_TRANS_FAIL;
    // The sequence check adds 1 to this number to know which message must come next.
    pstTrans->uiSeqNo = pstReq->uiSeqNo;
    if (pstReq->usDataSize) {
        *ppstObj = NewObject(pstReq, pstTrans, pstLocal);
        if (!*ppstObj) {
            RecordNoObject(pstReq, "FirstReq", pstLocal);
            return CFG_ERR_CREATE_BAK_OBJ_FAIL;
        }
    }
    // An event that fits in one message waits for nothing more and needs no timer.
    if (pstReq->usTransFlag == LAST_MSG)
        return CFG_OK;
    pstTrans->pstBakupTimer = CFG_CreateNStartLoopTimer(CFG_TIMER_BACKUP_REQ, CFG_BAK_SILENT_MS, pstTrans, pstLocal);
    // The transaction is already in *ppstTrans, so the caller can end it with this error.
    if (!pstTrans->pstBakupTimer)
        return CFG_ERR_START_TIMER_FAILED;
    pstTrans->uiTimerCount = CFG_BAK_SILENT_NUM;
    return CFG_OK;
}

uint32_t CFG_SlaveGetBakTransAndObjOnNoFirstReq(const CFG_BAK_REQ_INFO *pstReq, CFG_BAK_TRANS **ppstTrans,
                                                CFG_BAK_OBJ **ppstObj, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_TRANS *pstTrans = CFG_GetBackupTransByTransId(pstReq->uiTransId, pstLocal);
    *ppstTrans = pstTrans;
    if (!pstTrans)
        return CFG_ERR_COMPMSG_INVALID;
    pstTrans->uiSeqNo = pstReq->uiSeqNo;
    if (!pstReq->usDataSize)
        return CFG_OK;
    *ppstObj = CFG_GetObjFromBakTrans(pstTrans, pstReq->usBakObjId, pstLocal);
    // An object comes into being with its first chunk, in whichever message that is; later chunks
    // find it by usBakObjId.
    if (!*ppstObj)
        *ppstObj = NewObject(pstReq, pstTrans, pstLocal);
    if (*ppstObj)
        return CFG_OK;
    RecordNoObject(pstReq, "NoFirstReq", pstLocal);
    DEP_SetLastStr("backType 0x%x not exist in slave. eventType 0x%x.", pstReq->usBakType, pstReq->usBakEvtType);
    return CFG_ERR_SLAVE_BAK_FAIL;
}

uint32_t CFG_SlaveExecBackupRestoreProc(CFG_BAK_TRANS *pstTrans, CFG_BAK_OBJ *pstObj, CFG_BAK_REQ_INFO *pstReq,
                                        CFG_LOCAL_DATA *pstLocal)
{
    CFG_CFGI_BLOCK *pstBlock = pstReq->pBlock;
    // usDataSize includes the block header, so it must not be smaller than that header; uiLen is
    // the payload alone.
    const auto uiLen = static_cast<uint32_t>(pstReq->usDataSize - sizeof(CFG_CFGI_BLOCK));
    // The payload is turned into host order in place, and first, because the fields read below and
    // the stored copies depend on it.
    if (pstObj->pfnReverse && uiLen)
        if (uint32_t uiRet = pstObj->pfnReverse(uiLen, pstBlock + 1, 0, pstLocal)) {
            SSP_STLogToFile(CFG_START_LOG, "[CMF]Byte 0x%x, %u, %u\n", uiRet, pstTrans->usEventType, pstObj->usBakType);
            return Fail(uiRet, "BakReverseByteorder");
        }
    // The length is tested before the file header is read, as a shorter payload doesn't contain a
    // whole one.
    if (pstObj->usBakType == CFG_BACKUP_TYPE_RDB && uiLen >= CFG_BAK_FILE_HEAD &&
        FileHead(pstBlock)->uiStoreMode == CFG_BAK_STORE_MEMORY)
        pstLocal->ucOldStandby = 0;

    // The model changes now: the chunks that follow are read by it.
    if (pstObj->usBakType == CFG_BACKUP_TYPE_MASTER_ATOM || pstObj->usBakType == CFG_BACKUP_TYPE_GLOBAL_MASTER_ATOM)
        if (uint32_t uiRet = pstObj->pfnRestore(uiLen, pstBlock + 1, pstLocal)) {
            CMF_DiagLogReportFailure(pstLocal->ThisCid, uiRet, "slave restore master atom seqNo %d.", pstReq->uiSeqNo);
            return Fail(uiRet, "BakMasterAtomFailed");
        }

    // The two atom types are stored as well, although they have already been restored above.
    uint32_t uiRet = CFG_SlaveCacheBakObjData(pstObj, pstReq->usDataSize, pstBlock, pstLocal);
    if (!uiRet)
        return CFG_OK;
    SSP_STLogToFile(CFG_START_LOG, "[CMF]CacheBkData 0x%x, %u, %u\n", uiRet, pstTrans->usEventType, pstObj->usBakType);
    return Fail(uiRet, "CacheBkData");
}

uint32_t CFG_SlaveCacheBakObjData(CFG_BAK_OBJ *pstObj, uint16_t usDataSize, const CFG_CFGI_BLOCK *pstBlock,
                                  CFG_LOCAL_DATA *pstLocal)
{
    switch (pstObj->usBakMode) {
    case CFG_BAK_MODE_MEMORY:
        return CFG_SlaveCacheMemBakObjData(pstObj, usDataSize, pstBlock, pstLocal);
    case CFG_BAK_MODE_FILE:
        return CFG_SlaveCacheFileBakObjData(pstObj, usDataSize, pstBlock, pstLocal);
    default:
        return CFG_ERR_PARA_INVALID;
    }
}

uint32_t CFG_SlaveCacheMemBakObjData(CFG_BAK_OBJ *pstObj, uint16_t usDataSize, const CFG_CFGI_BLOCK *pstBlock,
                                     CFG_LOCAL_DATA *pstLocal)
{
    // The copy includes the block header, unlike the lengths handed to pfnReverse and pfnRestore.
    return Keep(pstObj, pstBlock, usDataSize, pstLocal);
}

uint32_t CFG_SlaveCacheFileBakObjData(CFG_BAK_OBJ *pstObj, uint16_t usDataSize, const CFG_CFGI_BLOCK *pstBlock,
                                      CFG_LOCAL_DATA *pstLocal)
{
    const auto uiLen = static_cast<uint32_t>(usDataSize - sizeof(CFG_CFGI_BLOCK));
    // There are two ways to say that the master has no such file: no payload, or a full file
    // header with an empty name. A payload that is present but shorter than the header is neither,
    // and CFG_SlaveCheckFilebakInfo refuses it.
    if (!uiLen || (uiLen >= CFG_BAK_FILE_HEAD && !FileHead(pstBlock)->acFileRelPath[0])) {
        Note("FileNoExistR", pstObj->usBakType);
        CMF_Diag(pstLocal->ThisCid, CFG_OK, "FileNoExistR, BakType %u", pstObj->usBakType);
        pstObj->ucIsEmptyObj = 1;
        return CFG_OK;
    }
    if (uint32_t uiRet = CFG_SlaveCheckFilebakInfo(pstObj, usDataSize, pstBlock, pstLocal))
        return Fail(uiRet, "FilebakInfo");
    // Later chunks of an object without room are still checked for their name, but their content
    // is discarded and reported as success, so the rest of the event can arrive.
    if (pstObj->ucNoRoom)
        return CFG_OK;

    // Opened for appending, so each chunk lands behind the one before it, even if a chunk of
    // another object has closed this file in between.
    const int32_t iFile = CFG_OpenBackupFile(pstObj->szCollectFile, pstLocal);
    if (iFile < 0) {
        CFG_DeleteFile(pstObj->szCollectFile, pstLocal);
        return Fail(CFG_ERR_FILE_OPEN_FAIL, "OpenBackupFile");
    }
    P_QEB_Chown2QEB(pstObj->szCollectFile, 0);
    const uint32_t uiContent = uiLen - CFG_BAK_FILE_HEAD;
    // A payload of just the header ends here, after the open, so a file without content gets its
    // collecting file too.
    if (!uiContent)
        return CFG_OK;
    const auto *pucContent = reinterpret_cast<const uint8_t *>(pstBlock + 1) + CFG_BAK_FILE_HEAD;
    const int32_t iWritten = KEL_VFS_Write(iFile, pucContent, uiContent);
    return iWritten == static_cast<int32_t>(uiContent) ? CFG_OK : WriteFailed(pstObj, iWritten, pstLocal);
}

// The first chunk leaves its file header as the head of stDataList, and each later chunk must
// carry the same name. This keeps content of different files from being appended to one collecting
// file.
uint32_t CFG_SlaveCheckFilebakInfo(CFG_BAK_OBJ *pstObj, uint16_t usDataSize, const CFG_CFGI_BLOCK *pstBlock,
                                   CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BAK_FILE_REC *pstHead = FileHead(pstBlock);
    // The size has to be tested first, since IsFileName reads the header.
    if (usDataSize < sizeof(CFG_CFGI_BLOCK) + CFG_BAK_FILE_HEAD || !IsFileName(pstHead))
        return CFG_ERR_COMPMSG_INVALID;
    if (const auto *pstFirst = ListHead<CFG_BAK_DATA_NODE>(pstObj->stDataList))
        return strcmp(FileHead(pstFirst->pstBlock)->acFileRelPath, pstHead->acFileRelPath) == 0
                   ? CFG_OK
                   : CFG_ERR_COMPMSG_INVALID;
    // Only the headers are kept in memory; the content goes to the collecting file.
    if (uint32_t uiRet = Keep(pstObj, pstBlock, sizeof(CFG_CFGI_BLOCK) + CFG_BAK_FILE_HEAD, pstLocal))
        return uiRet;
    // The copied block header described the whole chunk, so its length is set to what was kept:
    // the file header, without the block header itself.
    ListHead<CFG_BAK_DATA_NODE>(pstObj->stDataList)->pstBlock->usLen = CFG_BAK_FILE_HEAD;
    // Reached on the first chunk only; on a later one it would delete content already received.
    CFG_DeleteFile(pstObj->szCollectFile, pstLocal); // of a run that ended in the middle
    return CFG_OK;
}
