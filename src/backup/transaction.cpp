/*
 * Builds, finds and takes apart the transactions of backup events, each a list of objects that
 * hold either data to send or pieces received. Appending looks up the type, copies its functions
 * into a new object and links it at the tail; freezing later replaces live data by a fixed record.
 * All transactions hang in one list in the local data, whose order the standby follows when they
 * take effect. Destroying works from the inside out: temporary file, data nodes, handle, object,
 * then the transaction. The path functions derive the temporary name that both collecting and
 * cleaning up rely on.
 */
#include "backup/transaction.h"

#include <algorithm>
#include <cstdio>

#include "backup/execute.h"
#include "backup/payload.h"
#include "backup/standby/received_file.h"
#include "backup/type/file_object.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/peer/flow_control.h"
#include "frame/state/local_data.h"
#include "frame/time/file_text_time.h"

namespace
{

// A file that older masters name from a folder further down.
const char *RelativePath(const char *szName)
{
    // Turns "../home/^_qeb.dat" into "home/^_qeb.dat"; every other name passes unchanged.
    return strcmp(szName, "../home/^_qeb.dat") == 0 ? szName + strlen("../") : szName;
}

// Copies the file into a folder of its own and notes the copy in the record. Without a copy the
// file itself is sent as it is then.
void TakeSnapshot(CFG_BAK_FILE_REC &stFile)
{
    // Emptied first, so that an early return already means that there is no copy.
    stFile.acTempFileAbsPath[0] = '\0';
    char szDir[CFG_PATH_LEN] = {};
    if (uint32_t uiRet = CMF_GetTimestampDir(szDir, sizeof(szDir))) {
        Fail(uiRet, "GetTmpDirErr");
        return;
    }
    const char *szName = CMF_GetFileNameFromPath(stFile.acFileAbsPath);
    // Room for a folder and a name of full length each, so that joining them does not cut the
    // path.
    char szCopy[2 * CFG_PATH_LEN];
    snprintf(szCopy, sizeof(szCopy), "%s%s", szDir, szName ? szName : "");
    uint32_t uiRet = szName ? CopyText(stFile.acTempFileAbsPath, szCopy) : CFG_ERR_PARA_INVALID;
    if (!uiRet)
        uiRet = CMF_CopyFile(stFile.acFileAbsPath, szCopy);
    // A half-made copy must not be sent: the record forgets it and its folder goes too.
    if (uiRet) {
        stFile.acTempFileAbsPath[0] = '\0';
        CMF_DeleteDir(szDir);
        Fail(uiRet, "CMFcopyErr");
    }
}

// One extracted record, kept in place of the object's original data; usLen tells how much of the
// buffer is filled.
struct FrozenRecord {
    uint16_t usLen;
    alignas(8) uint8_t aucData[CFG_BAK_CHUNK_SIZE];
};

uint32_t ExtractFrozen(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd, CFG_LOCAL_DATA *)
{
    const auto *pstRec = static_cast<const FrozenRecord *>(pvData);
    return PutBlock(pstRec->aucData, pstRec->usLen, pusLen, pvOut, pucIsEnd, "FrozenRecord");
}

// Runs the extract function once now and keeps its output, so that later changes to the source no
// longer reach the standby. Until the swap at the end a failure leaves the object's fields as they
// were.
uint32_t FreezeRecord(CFG_BAK_OBJ &stObj, CFG_LOCAL_DATA *pstLocal)
{
    Block<FrozenRecord> pstRec(NewBlock<FrozenRecord>(pstLocal));
    if (!pstRec)
        return CFG_ERR_MALLOC_FAILED;
    // On the way in this is the room in the buffer, on the way out the length of the record.
    pstRec->usLen = sizeof(pstRec->aucData);
    uint8_t ucIsEnd = 1;
    if (uint32_t uiRet = stObj.pfnExtractNext(stObj.pvData, &pstRec->usLen, pstRec->aucData, &ucIsEnd, pstLocal))
        return uiRet;
    // Only an object that fits into a single chunk can be frozen.
    if (!ucIsEnd)
        return CFG_ERR_BAK_DATA_LENGTH;
    // The old data needs its own free function, so it goes before that pointer is replaced.
    if (stObj.pvData && stObj.pfnFree)
        stObj.pfnFree(stObj.pvData, pstLocal);
    // Data, extract and free function change together, as each function expects its own kind of
    // data.
    stObj.pvData = pstRec.release();
    stObj.pfnExtractNext = ExtractFrozen;
    stObj.pfnFree = CFG_BakFree;
    return CFG_OK;
}

} // namespace

// Fixes the content of all objects, files through their own handle and the rest as records. It
// stops at the first failure, and objects before that one stay frozen.
uint32_t FreezeObjects(CFG_BAK_TRANS &stTrans, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_BAK_OBJ &stObj : ListOf<CFG_BAK_OBJ>(stTrans.stObjList))
        if (uint32_t uiRet = stObj.usBakMode == CFG_BAK_MODE_FILE
                                 ? CFG_InitFileBakHandle(static_cast<CFG_BAK_FILE_REC *>(stObj.pvData), pstLocal)
                                 : FreezeRecord(stObj, pstLocal))
            return Fail(uiRet, "FreezeObject");
    return CFG_OK;
}

void CFG_InitBackupTransQueue(CFG_LOCAL_DATA *pstLocal)
{
    PLT_ListInit(&pstLocal->stBackupCb.stTransList);
}

uint32_t CFG_AllocBakTransId(CFG_LOCAL_DATA *pstLocal, uint32_t *puiTransId)
{
    return CFG_AllocMsgTransID(pstLocal, puiTransId);
}

// The new transaction belongs to the list at once and is released through CFG_DestroyBackupTrans.
// The number is not checked for duplicates; a search would find the older one.
CFG_BAK_TRANS *CFG_CreateBackupTrans(uint32_t uiTransId, uint32_t uiEventType, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_TRANS *pstTrans = pstLocal ? NewBlock<CFG_BAK_TRANS>(pstLocal) : nullptr;
    if (!pstTrans)
        return nullptr;
    pstTrans->uiTransId = uiTransId;
    pstTrans->usEventType = static_cast<uint16_t>(uiEventType);
    PLT_ListInit(&pstTrans->stObjList);
    PLT_ListAddTail(&pstLocal->stBackupCb.stTransList, &pstTrans->stNode);
    return pstTrans;
}

// Null means that the type has no row or that there is no memory, and pvData then still belongs to
// the caller. On success the object's free function, if it has one, releases it.
CFG_BAK_OBJ *CFG_CreateBakObj(uint16_t usBakObjId, uint16_t usBakType, void *pvData, CFG_BAK_TRANS *pstTrans,
                              CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BAK_TYPE_ROW *pstRow = CFG_GetBakTypeFuncTbl(usBakType, pstLocal);
    CFG_BAK_OBJ *pstObj = pstRow ? NewBlock<CFG_BAK_OBJ>(pstLocal) : nullptr;
    if (!pstObj)
        return nullptr;
    pstObj->usBakObjId = usBakObjId;
    pstObj->usBakType = usBakType;
    pstObj->usBakMode = pstRow->usBakMode;
    pstObj->pvData = pvData;
    // The functions are copied and not looked up later, so that FreezeRecord can exchange them for
    // a single object.
    pstObj->pfnExtractNext = pstRow->pfnExtractNext;
    pstObj->pfnRestore = pstRow->pfnRestore;
    pstObj->pfnFree = pstRow->pfnFree;
    pstObj->pfnReverse = pstRow->pfnReverse;
    PLT_ListInit(&pstObj->stDataList);
    PLT_ListAddTail(&pstTrans->stObjList, &pstObj->stNode);
    return pstObj;
}

uint32_t CFG_AppendObj2BakTrans(CFG_BAK_TRANS *pstTrans, uint16_t usBakType, uint64_t ullHandle,
                                CFG_LOCAL_DATA *pstLocal)
{
    return CFG_AppendObj2BakTransWithContinueFlag(pstTrans, usBakType, ullHandle, CFG_BAK_STOP, pstLocal);
}

uint32_t CFG_AppendObj2BakTransWithContinueFlag(CFG_BAK_TRANS *pstTrans, uint16_t usBakType, uint64_t ullHandle,
                                                uint8_t ucFlag, CFG_LOCAL_DATA *pstLocal)
{
    if (usBakType > CFG_BAK_TYPE_MAX)
        return Fail(CFG_ERR_BAK_TYPE_NOT_REG, "BakType");
    // Numbers start at 1 and follow the order of appending: with two objects in the list the next
    // one gets 3.
    auto usObjId = static_cast<uint16_t>(pstTrans->stObjList.uiCount + 1);
    CFG_BAK_OBJ *pstObj = CFG_CreateBakObj(usObjId, usBakType, reinterpret_cast<void *>(ullHandle), pstTrans, pstLocal);
    if (!pstObj)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstBakObj");
    pstObj->ucIsContiueIfFail = ucFlag;
    return CFG_OK;
}

uint32_t CFG_AppendObj2BakTransByPtrData(CFG_BAK_TRANS *pstTrans, uint16_t usBakType, const void *pvData,
                                         uint32_t uiLen, CFG_LOCAL_DATA *pstLocal)
{
    return CFG_AppendObj2BakTransByPtrWithContinueFlag(pstTrans, usBakType, pvData, uiLen, CFG_BAK_STOP, pstLocal);
}

// Stores a copy, so the caller's data may lie on the stack. The object must be of a type whose
// free function suits a block made by NewBlock.
uint32_t CFG_AppendObj2BakTransByPtrWithContinueFlag(CFG_BAK_TRANS *pstTrans, uint16_t usBakType, const void *pvData,
                                                     uint32_t uiLen, uint8_t ucFlag, CFG_LOCAL_DATA *pstLocal)
{
    // Even a length of 0 gets a block of 8 bytes, so the handle is not null.
    Block<uint8_t> pucCopy(NewBlock<uint8_t>(pstLocal, uiLen ? uiLen : sizeof(uint64_t)));
    if (!pucCopy)
        return Fail(CFG_ERR_MALLOC_FAILED, "pvHandle");
    if (pvData && uiLen)
        memcpy(pucCopy.get(), pvData, uiLen);
    auto ullHandle = reinterpret_cast<uint64_t>(pucCopy.get());
    uint32_t uiRet = CFG_AppendObj2BakTransWithContinueFlag(pstTrans, usBakType, ullHandle, ucFlag, pstLocal);
    if (!uiRet)
        pucCopy.release(); // the object's from now on
    return uiRet;
}

uint32_t CFG_AppendObj2BakTransWithProtectMode(CFG_BAK_TRANS *pstTrans, uint16_t usBakType,
                                               const CFG_BAK_FILE_REC *pstFile, uint32_t uiLen, uint8_t ucFlag,
                                               CFG_LOCAL_DATA *pstLocal)
{
    const CFG_BAK_TYPE_ROW *pstRow = CFG_GetBakTypeFuncTbl(usBakType, pstLocal);
    if (!pstRow)
        return Fail(CFG_ERR_BASE, "pstBakTypeFuncTbl");

    uint32_t uiRet;
    // The length is compared before the data is read as a file record; with any other length it is
    // appended as it came.
    if (pstRow->usBakMode == CFG_BAK_MODE_FILE && uiLen == sizeof(CFG_BAK_FILE_REC)) {
        // The caller's record is const, so the path of the snapshot goes into a local copy, which
        // the append copies again.
        CFG_BAK_FILE_REC stFile = *pstFile;
        TakeSnapshot(stFile);
        uiRet = CFG_AppendObj2BakTransByPtrWithContinueFlag(pstTrans, usBakType, &stFile, uiLen, ucFlag, pstLocal);
        // No object has taken over the snapshot, so its folder would otherwise be left behind.
        if (uiRet && stFile.acTempFileAbsPath[0]) {
            char szDir[CFG_PATH_LEN];
            if (!CMF_GetDirPathFromFullPath(stFile.acTempFileAbsPath, szDir))
                CMF_DeleteDir(szDir);
        }
    } else {
        uiRet = CFG_AppendObj2BakTransByPtrWithContinueFlag(pstTrans, usBakType, pstFile, uiLen, ucFlag, pstLocal);
    }
    return uiRet ? Fail(uiRet, "AppendObiERR") : CFG_OK;
}

CFG_BAK_TRANS *CFG_GetBackupTransByTransId(uint32_t uiTransId, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_BAK_TRANS &stTrans : ListOf<CFG_BAK_TRANS>(pstLocal->stBackupCb.stTransList))
        if (stTrans.uiTransId == uiTransId)
            return &stTrans;
    return nullptr;
}

CFG_BAK_TRANS *CFG_GetBackupTransBySvcId(uint32_t uiSvcIdx, CFG_LOCAL_DATA *pstLocal)
{
    for (CFG_BAK_TRANS &stTrans : ListOf<CFG_BAK_TRANS>(pstLocal->stBackupCb.stTransList))
        if (stTrans.uiSvcIdx == uiSvcIdx)
            return &stTrans;
    return nullptr;
}

CFG_BAK_OBJ *CFG_GetObjFromBakTrans(CFG_BAK_TRANS *pstTrans, uint16_t usBakObjId, CFG_LOCAL_DATA *)
{
    for (CFG_BAK_OBJ &stObj : ListOf<CFG_BAK_OBJ>(pstTrans->stObjList))
        if (stObj.usBakObjId == usBakObjId)
            return &stObj;
    return nullptr;
}

// Empties a transaction but leaves it in the list with its number, event type and pvHandle, ready
// to start again from CFG_BAK_STATE_SENDING.
void CFG_ClearBackupTrans(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    if (pstTrans->pstBakupTimer) {
        // Stopped before it is freed, so that it cannot expire on released memory.
        CFG_StopTimer(pstTrans->pstBakupTimer, pstLocal);
        FreeBlock(pstTrans->pstBakupTimer);
        pstTrans->pstBakupTimer = nullptr;
    }
    if (pstTrans->pstFlowCtrlTask) {
        CFG_DestroyCtrlFlowTask(pstTrans->pstFlowCtrlTask, pstLocal);
        pstTrans->pstFlowCtrlTask = nullptr;
    }
    CFG_DestroyBackupObjList(pstTrans, pstLocal);
    // The cursor pointed into the list that has just been destroyed.
    pstTrans->pstCurObj = nullptr;
    pstTrans->uiSeqNo = 0;
    pstTrans->usBakState = CFG_BAK_STATE_SENDING;
    FreeBlock(pstTrans->pvLastSeqMsg);
    pstTrans->pvLastSeqMsg = nullptr;
    pstTrans->usSendLen = 0;
    pstTrans->usSendObjId = 0;
    pstTrans->ucSendIsContiueIfFail = CFG_BAK_STOP;
}

// Does not free pvHandle; whoever ends the event has to see to that, as CFG_DestroyAllBackupTrans
// does.
void CFG_DestroyBackupTrans(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTrans) {
        CFG_DEBUG("CFG_DestroyBackupTrans: no transaction.\r\n");
        return;
    }
    CFG_ClearBackupTrans(pstTrans, pstLocal);
    PLT_ListRemove(&pstLocal->stBackupCb.stTransList, &pstTrans->stNode);
    FreeBlock(pstTrans);
}

void CFG_DestroyAllBackupTrans(CFG_LOCAL_DATA *pstLocal)
{
    while (CFG_BAK_TRANS *pstTrans = ListHead<CFG_BAK_TRANS>(pstLocal->stBackupCb.stTransList)) {
        // No notify will run any more, so the handles are freed here: a held answer is a message
        // and goes back through the message function, others are freed only if their event type
        // owns them.
        if (pstTrans->usEventType == CFG_BAKEVT_HELD_ANSWER && pstTrans->pvHandle)
            CMF_FreeMsgRtnPtr(static_cast<DMS_MSG *>(pstTrans->pvHandle)); // its receiver's session ends, too
        else if (IsHandleOwned(pstTrans->usEventType))
            FreeBlock(pstTrans->pvHandle);
        CFG_DestroyBackupTrans(pstTrans, pstLocal);
    }
}

// The object must already be out of its transaction's list, as CFG_DestroyBackupObjList sees to;
// here only its contents and its memory go.
void CFG_DestroyBackupObj(CFG_BAK_OBJ *pstObj, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstObj) {
        CFG_DEBUG("CFG_DestroyBackupObj: no object.\r\n");
        return;
    }
    // Has to come first, because the name of the temporary file is worked out from the first data
    // block, which is freed below.
    CFG_DeleteTmpFileFromBakObj(pstObj, pstLocal);
    for (CFG_BAK_DATA_NODE &stData : ListOf<CFG_BAK_DATA_NODE>(pstObj->stDataList)) {
        PLT_ListRemove(&pstObj->stDataList, &stData.stNode);
        FreeBlock(stData.pstBlock);
        FreeBlock(&stData);
    }
    if (pstObj->pvData && pstObj->pfnFree)
        pstObj->pfnFree(pstObj->pvData, pstLocal);
    FreeBlock(pstObj);
}

void CFG_DestroyBackupObjList(CFG_BAK_TRANS *pstTrans, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstTrans) {
        CFG_DEBUG("CFG_DestroyBackupObjList: no transaction.\r\n");
        return;
    }
    while (CFG_BAK_OBJ *pstObj = ListHead<CFG_BAK_OBJ>(pstTrans->stObjList)) {
        PLT_ListRemove(&pstTrans->stObjList, &pstObj->stNode);
        CFG_DestroyBackupObj(pstObj, pstLocal);
    }
}

uint32_t CFG_GetBakFileAbsPath(const CFG_BAK_FILE_REC *pstHead, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    // Stays the result for a storage mode that is neither disk nor memory.
    uint32_t uiRet = CFG_ERR_PARA_INVALID;
    if (pstHead->uiStoreMode == CFG_BAK_STORE_DISK)
        uiRet = CFG_GetAbsolutPathName(RelativePath(pstHead->acFileRelPath), szPath, pstLocal);
    else if (pstHead->uiStoreMode == CFG_BAK_STORE_MEMORY)
        uiRet = CFG_MakeMemDiskPath(pstHead->uiLrId, pstHead->acFileRelPath, szPath, pstLocal);
    return uiRet ? Fail(uiRet, "GetAbsolute") : CFG_OK;
}

uint32_t CFG_GetBakTmpFileAbsPath(const CFG_BAK_FILE_REC *pstHead, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    char szAbsPath[CFG_PATH_LEN] = {};
    if (uint32_t uiRet = CFG_GetBakFileAbsPath(pstHead, szAbsPath, pstLocal))
        return Fail(uiRet, "GetBakFile");
    return CFG_GetTmpFilePath(szAbsPath, szPath, pstLocal);
}

uint32_t CFG_GetTmpFilePath(const char *szPath, char *szTmpPath, CFG_LOCAL_DATA *)
{
    char szDir[64] = {};
    if (uint32_t uiRet = CMF_GetTmpDirByBoard(szDir, sizeof(szDir)))
        return Fail(uiRet, "TmpDirByBoard");
    int iLen = snprintf(szTmpPath, CFG_BAK_TMP_PATH_SIZE, "%s/qvtemp", szDir);
    char *szName = szTmpPath + iLen;
    // Equality is already too long, since the closing zero needs a byte as well.
    if (iLen + strlen(szPath) >= CFG_BAK_TMP_PATH_SIZE) {
        szTmpPath[0] = '\0';
        return Fail(CFG_ERR_PATHNAME_TOO_LONG, "TmpFilePath");
    }
    strcpy(szName, szPath);
    // Starts behind the prefix, so the slashes of the folder itself remain.
    std::replace(szName, szName + strlen(szName), '/', '@');
    CFG_DEBUG("[CFG_HA][CFG_GetTmpFilePath]TmpFilelPath=%s.", szTmpPath);
    return CFG_OK;
}

uint32_t CFG_DeleteBakTmpFile(const CFG_BAK_FILE_REC *pstHead, CFG_LOCAL_DATA *pstLocal)
{
    // The file may still be open from collecting, so it is closed before it is deleted.
    CFG_CloseBackupFile(pstLocal);
    char szPath[CFG_BAK_TMP_PATH_SIZE] = {};
    if (uint32_t uiRet = CFG_GetBakTmpFileAbsPath(pstHead, szPath, pstLocal))
        return Fail(uiRet, "GetBakTmp");
    return Report(CFG_DeleteFile(szPath, pstLocal), "DeleteFile");
}

// Finds the file by how far the object got: with no data there is none to name, with szCollectFile
// set it is the collected file, and with that name empty it is the common temporary one.
void CFG_DeleteTmpFileFromBakObj(CFG_BAK_OBJ *pstObj, CFG_LOCAL_DATA *pstLocal)
{
    if (pstObj->usBakMode != CFG_BAK_MODE_FILE)
        return;
    const CFG_BAK_DATA_NODE *pstFirst = ListHead<CFG_BAK_DATA_NODE>(pstObj->stDataList);
    if (!pstFirst) {
        CFG_DEBUG("CFG_DeleteTmpFileFromBakObj: object %hu has received nothing.\r\n", pstObj->usBakObjId);
    } else if (pstObj->szCollectFile[0]) {
        CFG_CloseBackupFile(pstLocal);
        CFG_DeleteFile(pstObj->szCollectFile, pstLocal);
    } else {
        // The collected pieces were moved there to be put in place.
        CFG_DeleteBakTmpFile(reinterpret_cast<const CFG_BAK_FILE_REC *>(pstFirst->pstBlock + 1), pstLocal);
    }
}
