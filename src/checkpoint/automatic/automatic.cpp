/*
 * Keeps the automatic checkpoints of each virtual system in two lists, one of recent days and one
 * of months, with a management file that lets both be rebuilt after a start. New records enter at
 * the tail of the daily list; when it grows too long, its head moves to the monthly list and
 * displaces the checkpoint of the same month, or the oldest one. At start the records are read
 * first, the management file is then rewritten, and files without a record are deleted last. The
 * label of a record gives the name of its file, so searches by label and by file name meet the
 * same checkpoint. Both lists run from oldest to newest, and the rotation and the layout of the
 * management file rely on that order.
 */
#include "checkpoint/automatic/automatic.h"

#include <string>
#include <vector>

#include "checkpoint/checkpoint_file.h"
#include "checkpoint/control_block.h"
#include "checkpoint/management_file.h"
#include "debug/log_id.h"
#include "frame/failure.h"
#include "frame/folder.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "platform/system/protected_file.h"

namespace
{

constexpr uint32_t REASON_NO_RECORD = 0x00801F36;

// Calls the function for each list until it finds something; the days come first.
template <class Find> CFG_CKP_INFO *FindIn(const CFG_CYCLE_CKP_CB &stCb, Find isIt)
{
    for (const DLL_LIST *pstList : {&stCb.stDailyList, &stCb.stMonthlyList})
        for (CFG_CKP_INFO &stCkp : ListOf<CFG_CKP_INFO>(*pstList))
            if (isIt(stCkp))
                return &stCkp;
    return nullptr;
}

// stList must be the list that holds the record. The block is freed here, so the pointer is dead
// afterwards.
void Remove(DLL_LIST &stList, CFG_CKP_INFO *pstCkp)
{
    PLT_ListRemove(&stList, &pstCkp->stNode);
    FreeBlock(pstCkp);
}

// A null record gives CFG_ERR_RESERVEDF, which lets the callers pass on the result of a search
// unchecked. puiCrc may be null when only the name is wanted.
uint32_t NameOf(const CFG_CKP_INFO *pstCkp, char *szName, uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCkp)
        return CFG_ERR_RESERVEDF;
    if (puiCrc)
        *puiCrc = pstCkp->stRec.uiCkpCrc;
    return CFG_CycleCkp_GetCkpFileNameByLabel(pstCkp->stRec.UserLabel, szName, pstLocal);
}

// The checkpoint of the same month, or the oldest one when all months are taken.
CFG_CKP_INFO *ToReplace(const CFG_CYCLE_CKP_CB &stCb, const CFG_REC_TIME &stTime)
{
    // Year and month must both match: a checkpoint of March 2024 replaces one of March 2024, but
    // not one of March 2023.
    for (CFG_CKP_INFO &stCkp : ListOf<CFG_CKP_INFO>(stCb.stMonthlyList))
        if (stCkp.stRec.stTime.usYear == stTime.usYear && stCkp.stRec.stTime.ucMonth == stTime.ucMonth)
            return &stCkp;
    // A null result means there is still room and nothing has to go. The head is the oldest
    // because records are added at the tail.
    return stCb.stMonthlyList.uiCount < CFG_CYCLE_CKP_MONTHLY_NUM ? nullptr
                                                                  : ListHead<CFG_CKP_INFO>(stCb.stMonthlyList);
}

// Takes a record back into the lists when its file is there.
uint32_t TakeRecord(CFG_CYCLE_CKP_CB &stCb, const uint8_t *pucRec, bool bReverse, CFG_LOCAL_DATA *pstLocal)
{
    // The Block owns the record until release() hands it to the list, so the early returns leak
    // nothing.
    Block<CFG_CKP_INFO> ckp(NewBlock<CFG_CKP_INFO>(pstLocal));
    if (!ckp)
        return Fail(CFG_ERR_MALLOC_FAILED, "pstCkpInfo");
    CFG_CKP_REC &stRec = ckp->stRec;
    memcpy(&stRec, pucRec, sizeof(stRec));
    // Must come before any number of the record is used, since the checksum and the date are
    // needed in this machine's byte order.
    if (bReverse)
        ReverseCkpRec(stRec);
    // The texts come straight from the file and may lack their zero. It is set before they are
    // compared or printed as strings.
    for (auto [szText, ulSize] : {std::pair<char *, size_t>{stRec.szCommitId, sizeof(stRec.szCommitId)},
                                  {stRec.UserName, sizeof(stRec.UserName)},
                                  {stRec.szLine, sizeof(stRec.szLine)},
                                  {stRec.Descrip, sizeof(stRec.Descrip)},
                                  {stRec.UserLabel, sizeof(stRec.UserLabel)}})
        szText[ulSize - 1] = '\0';
    // Both start empty because the existence check below runs even when one of the two steps
    // fails.
    char szName[CFG_CKP_FILE_NAME_LEN] = "", szPath[CFG_PATH_LEN] = "";
    if (CFG_CycleCkp_GetCkpFileNameByLabel(stRec.UserLabel, szName, pstLocal) == CFG_OK &&
        CFG_GetTargetCkpFileFullPath(szPath, szName, stCb.uiVsId) == CFG_OK) {
        // The results of both calls are ignored; whether the file exists afterwards decides if the
        // record is kept.
        CFG_GetCkpFileBack(szPath, stRec.uiCkpCrc, pstLocal);
        CFG_RestoreBakCkpFile(&stRec, szName, stCb.uiVsId, pstLocal);
    }
    // A record without its file is dropped but counts as success, so the remaining records are
    // still read.
    if (!KEL_VFS_IsFileExist(szPath)) {
        CFG_DEBUG("Ckp file not exist %s/r/n", szName);
        return CFG_OK;
    }
    CFG_CycleCkp_InsertNode(&stCb, ckp.release(), pstLocal);
    // Each call adds at most one record, so moving one to the monthly list is enough to get back
    // to the limit.
    if (stCb.stDailyList.uiCount > CFG_CYCLE_CKP_DAILY_NUM)
        CFG_CycleCkp_DeleteOldestFile(&stCb, CFG_CycleCkp_DelFileFreeNode, pstLocal);
    return CFG_OK;
}

} // namespace

CFG_CYCLE_CKP_CB *CFG_CycleCkp_GetCtrlCb(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVsId, pstLocal);
    if (pstCkpCb)
        return &pstCkpCb->stCycle;
    Fail(CFG_ERR_PARA_NULLPTR, "pstCkpCb");
    return nullptr;
}

// ---- Start -----------------------------------------------------------------------------------------

uint32_t CFG_CycleCkp_Init(CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCkpCb || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    CFG_CycleCkp_ResetSystemLable(pstCkpCb, pstLocal);
    char szPath[CFG_PATH_LEN];
    if (CFG_GetTargetCkpMngFileFullPath(szPath, CFG_CYCLE_CKP_MNG_FILE, pstCkpCb->uiVsId) == CFG_OK)
        CFG_GetCkpFileBack(szPath, 0, pstLocal);
    const uint32_t uiRet = CFG_CycleCkp_RestoreFormMngFile(pstCkpCb, pstLocal);
    if (uiRet && uiRet != CFG_ERR_FILE_NOT_EXIST) // it must neither be written anew nor lose its files
        return Fail(uiRet, "RestoreAutoCkp");
    if (uiRet == CFG_OK)
        Report(CFG_CycleCkp_UpdateMngFile(&pstCkpCb->stCycle, pstLocal), "UpdateMngFile");
    else
        CFG_DEBUG("CycleCkpOff"); // the files are those of the first one, cut off
    // Comes last because a file is judged by the lists: with empty lists, every file matching
    // SYSTEM* is deleted. The return above therefore keeps a failed restore from reaching this
    // point.
    return CFG_CycleCkp_ClearGarbageFile(&pstCkpCb->stCycle, pstLocal);
}

// Works on the ordinary list, not on the two automatic ones. Client values from 10 upwards are
// changed, as is the automatic one; only the records in memory change.
void CFG_CycleCkp_ResetSystemLable(CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *)
{
    constexpr uint32_t FIRST_UNKNOWN = 10;
    for (CFG_CKP_INFO &stCkp : ListOf<CFG_CKP_INFO>(pstCkpCb->stNormalList))
        if (stCkp.stRec.Client == CFG_CKP_CLIENT_AUTO || stCkp.stRec.Client >= FIRST_UNKNOWN)
            stCkp.stRec.Client = CFG_CKP_CLIENT_OTHER;
}

uint32_t CFG_CycleCkp_RestoreFormMngFile(CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal)
{
    constexpr size_t HEAD = sizeof(uint32_t);
    CFG_CYCLE_CKP_CB &stCb = pstCkpCb->stCycle;
    // Set before any record is taken, because the paths of the checkpoint files are built from it.
    stCb.uiVsId = pstCkpCb->uiVsId;
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetTargetCkpMngFileFullPath(szPath, CFG_CYCLE_CKP_MNG_FILE, stCb.uiVsId))
        return Fail(uiRet, "GetTargetCkp");
    // A whole file is a 4-byte head and complete records, so the remainder is 4. A head alone
    // passes as a file without records; an empty file leaves 0 and does not.
    auto isWhole = [](const std::vector<uint8_t> &content) { return content.size() % sizeof(CFG_CKP_REC) == HEAD; };
    if (uint32_t uiRet = MendMngFile(szPath, isWhole, pstLocal))
        return Fail(uiRet, "MendMngFile");
    // This result is kept apart from other failures because CFG_CycleCkp_Init goes on after it.
    if (!CFG_CycleCkp_IsMngFileExisted(stCb.uiVsId, pstLocal)) {
        CFG_DEBUG("manager file not exist");
        return CFG_ERR_FILE_NOT_EXIST;
    }
    std::vector<uint8_t> content;
    if (ReadMngFile(szPath, content))
        return Fail(CFG_ERR_FILE_OPEN_FAIL, "GetFileLenFailed");
    // The head is the number 1 in the writer's byte order. Read on a machine that stores the low
    // byte first, 01 00 00 00 means the same order and 00 00 00 01 means that records must be
    // reversed. The loop bound also keeps content[0] from being read when the file is empty.
    for (size_t at = HEAD; at + sizeof(CFG_CKP_REC) <= content.size(); at += sizeof(CFG_CKP_REC))
        if (uint32_t uiRet = TakeRecord(stCb, &content[at], content[0] != 1, pstLocal))
            return uiRet;
    // The daily list holds the newest records, so the monthly one counts only when there are no
    // days. Both identifiers resume from that record; without records they stay as they were.
    const DLL_LIST &stNewest = stCb.stDailyList.uiCount ? stCb.stDailyList : stCb.stMonthlyList;
    if (const CFG_CKP_INFO *pstNewest = CFG_GetLastCkp(&stNewest, pstLocal))
        stCb.uiCommitId = stCb.uiPreCommitId = pstNewest->stRec.uiCommitId;
    return CFG_OK;
}

uint32_t CFG_CycleCkp_UpdateMngFile(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *)
{
    constexpr uint32_t OWN_ORDER = 1;
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetTargetCkpMngFileFullPath(szPath, CFG_CYCLE_CKP_MNG_FILE, pstCb->uiVsId))
        return Fail(uiRet, "GetTargetCkp");
    std::string content(reinterpret_cast<const char *>(&OWN_ORDER), sizeof(OWN_ORDER));
    // Months are written before days so that the file runs from oldest to newest. Reading adds
    // each record at the daily tail and pushes the oldest on, which needs this order.
    for (const DLL_LIST *pstList : {&pstCb->stMonthlyList, &pstCb->stDailyList})
        for (const CFG_CKP_INFO &stCkp : ListOf<CFG_CKP_INFO>(*pstList))
            content.append(reinterpret_cast<const char *>(&stCkp.stRec), sizeof(stCkp.stRec));
    if (PLT_WriteOver(content, szPath, PLT_FILE_WITH_COPY))
        return Fail(CFG_ERR_FILE_WRITE_FAIL, CFG_CYCLE_CKP_MNG_FILE);
    return CFG_OK;
}

bool CFG_CycleCkp_IsMngFileExisted(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiExists = 0;
    // A check that itself fails also counts as "not there".
    return CFG_IsCkpMngFileExist(uiVsId, CFG_CYCLE_CKP_MNG_FILE, &uiExists, pstLocal) == CFG_OK && uiExists;
}

uint32_t CFG_CycleCkp_ClearGarbageFile(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    char szDir[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_CycleCkp_GetDirPath(pstCb->uiVsId, szDir, pstLocal))
        return Fail(uiRet, "cycleckp");
    // The pattern is wider than the names built here, so leftovers that begin with SYSTEM but end
    // differently are removed too. A failed deletion is reported and the loop goes on.
    for (const auto &[path, name] : FilesLike(std::string(szDir) + "SYSTEM*")) {
        if (CFG_CycleCkp_GetNodeByFileName(pstCb, name.c_str(), pstLocal))
            continue;
        SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_AUTO_FILE_DELETED, "%s%d", name.c_str(), REASON_NO_RECORD);
        Report(PLT_RemoveFile(path.c_str(), PLT_FILE_WITH_COPY), "KEL_DeleteFile");
    }
    return CFG_OK;
}

// ---- Lists -----------------------------------------------------------------------------------------

uint32_t CFG_CycleCkp_InsertNode(CFG_CYCLE_CKP_CB *pstCb, CFG_CKP_INFO *pstCkp, CFG_LOCAL_DATA *)
{
    // On success the list owns the record; on an error it stays with the caller. The record must
    // not be in either list yet, or it would match its own label and be freed.
    if (!pstCb || !pstCkp)
        return CFG_ERR_PARA_NULLPTR;
    for (DLL_LIST *pstList : {&pstCb->stDailyList, &pstCb->stMonthlyList})
        for (CFG_CKP_INFO &stOld : ListOf<CFG_CKP_INFO>(*pstList))
            if (strcmp(stOld.stRec.UserLabel, pstCkp->stRec.UserLabel) == 0) // its file is the new one's
                Remove(*pstList, &stOld);
    PLT_ListAddTail(&pstCb->stDailyList, &pstCkp->stNode);
    return CFG_OK;
}

// The oldest day is moved, not deleted; what goes is the monthly checkpoint it displaces. If 4
// March is in the monthly list and 5 March arrives, 4 March is removed, so a month ends up with
// its latest day.
uint32_t CFG_CycleCkp_DeleteOldestFile(CFG_CYCLE_CKP_CB *pstCb, CFG_CYCLE_CKP_REMOVE_FN *pfnRemove,
                                       CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCb || !pfnRemove)
        return CFG_ERR_PARA_NULLPTR;
    auto *pstOldest = ListHead<CFG_CKP_INFO>(pstCb->stDailyList);
    if (!pstOldest)
        return CFG_OK;
    const CFG_CKP_REC &stRec = pstOldest->stRec;
    // Removal comes before the move, so a failure leaves both lists unchanged. pfnRemove must also
    // take the record out of the monthly list, or that list would outgrow its limit.
    if (CFG_CKP_INFO *pstMonth = ToReplace(*pstCb, stRec.stTime))
        if (uint32_t uiRet = pfnRemove(pstCb, &pstCb->stMonthlyList, pstMonth, pstLocal)) {
            CMF_Diag(pstLocal->ThisCid, uiRet, "DeleteOldChpErr: commitLable=%s, userName=%s, TimeStamp=%04u-%02u-%02u",
                     stRec.szCommitId, stRec.UserName, stRec.stTime.usYear, stRec.stTime.ucMonth, stRec.stTime.ucDay);
            return uiRet; // all stays as it is for the next try
        }
    PLT_ListRemove(&pstCb->stDailyList, &pstOldest->stNode);
    PLT_ListAddTail(&pstCb->stMonthlyList, &pstOldest->stNode);
    return CFG_OK;
}

// The record is freed even when its file cannot be deleted, and the result is CFG_OK in either
// case. pstList must be the list that holds it.
uint32_t CFG_CycleCkp_DelFileFreeNode(CFG_CYCLE_CKP_CB *pstCb, DLL_LIST *pstList, CFG_CKP_INFO *pstCkp,
                                      CFG_LOCAL_DATA *pstLocal)
{
    char szName[CFG_CKP_FILE_NAME_LEN], szPath[CFG_PATH_LEN];
    uint32_t uiRet = CFG_CycleCkp_GetCkpFileNameByLabel(pstCkp->stRec.UserLabel, szName, pstLocal);
    if (uiRet == CFG_OK)
        uiRet = CFG_GetTargetCkpFileFullPath(szPath, szName, pstCb->uiVsId);
    if (uiRet == CFG_OK)
        uiRet = PLT_RemoveFile(szPath);
    if (uiRet)
        Fail(uiRet, "KEL_DeleteFile"); // it has no record any more, and is found as rubbish
    Remove(*pstList, pstCkp);
    return CFG_OK;
}

// Drops the record only: the checkpoint file and the management file are not touched. An unknown
// identifier is no error.
uint32_t CFG_CycleCkp_DeleteNodeByCommitId(CFG_CYCLE_CKP_CB *pstCb, uint32_t uiId, CFG_LOCAL_DATA *pstLocal)
{
    for (DLL_LIST *pstList : {&pstCb->stDailyList, &pstCb->stMonthlyList})
        if (CFG_CKP_INFO *pstCkp = CFG_GetCurCkpExt(uiId, pstList, pstLocal)) {
            Remove(*pstList, pstCkp);
            break;
        }
    return CFG_OK;
}

void CFG_CycleCkp_ClearList(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *)
{
    DLL_FreeAll(&pstCb->stDailyList, nullptr);
    DLL_FreeAll(&pstCb->stMonthlyList, nullptr);
}

// Adds to *puiNum instead of setting it, so the caller must give it a start value: 5 with 3 days
// and 2 months becomes 10.
uint32_t CFG_CycleCkp_GetNodeNum(uint32_t uiVsId, uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CYCLE_CKP_CB *pstCb = CFG_CycleCkp_GetCtrlCb(uiVsId, pstLocal);
    if (!pstCb || !puiNum)
        return CFG_ERR_PARA_NULLPTR;
    *puiNum += pstCb->stDailyList.uiCount + pstCb->stMonthlyList.uiCount;
    return CFG_OK;
}

// ---- Searching -------------------------------------------------------------------------------------

CFG_CKP_INFO *CFG_CycleCkp_GetNodeByCommitId(uint32_t uiVsId, uint32_t uiId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CYCLE_CKP_CB *pstCb = CFG_CycleCkp_GetCtrlCb(uiVsId, pstLocal);
    // The record still belongs to its list, so the pointer is good only until that record is
    // removed.
    return pstCb ? FindIn(*pstCb, [&](const CFG_CKP_INFO &stCkp) { return stCkp.stRec.uiCommitId == uiId; }) : nullptr;
}

CFG_CKP_INFO *CFG_CycleCkp_GetNodeByUserLabel(uint32_t uiVsId, const char *szLabel, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_CYCLE_CKP_CB *pstCb = CFG_CycleCkp_GetCtrlCb(uiVsId, pstLocal);
    return pstCb && szLabel
               ? FindIn(*pstCb, [&](const CFG_CKP_INFO &stCkp) { return strcmp(stCkp.stRec.UserLabel, szLabel) == 0; })
               : nullptr;
}

CFG_CKP_INFO *CFG_CycleCkp_GetNodeByFileName(CFG_CYCLE_CKP_CB *pstCb, const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    // Names are built from the labels for the comparison; a record whose name does not fit simply
    // does not match.
    return FindIn(*pstCb, [&](const CFG_CKP_INFO &stCkp) {
        char szOwn[CFG_CKP_FILE_NAME_LEN];
        return CFG_CycleCkp_GetCkpFileNameByLabel(stCkp.stRec.UserLabel, szOwn, pstLocal) == CFG_OK &&
               strcmp(szOwn, szName) == 0;
    });
}

uint32_t CFG_CycleCkp_GetFileNameByCommitId(uint32_t uiVsId, uint32_t uiId, char *szName, CFG_LOCAL_DATA *pstLocal)
{
    return NameOf(CFG_CycleCkp_GetNodeByCommitId(uiVsId, uiId, pstLocal), szName, nullptr, pstLocal);
}

uint32_t CFG_CycleCkp_GetFileNameAndCrcByCommitId(uint32_t uiVsId, uint32_t uiId, char *szName, uint32_t *puiCrc,
                                                  CFG_LOCAL_DATA *pstLocal)
{
    return NameOf(CFG_CycleCkp_GetNodeByCommitId(uiVsId, uiId, pstLocal), szName, puiCrc, pstLocal);
}

uint32_t CFG_CycleCkp_GetFileNameAndCrcByUserLabel(uint32_t uiVsId, const char *szLabel, char *szName, uint32_t *puiCrc,
                                                   CFG_LOCAL_DATA *pstLocal)
{
    return NameOf(CFG_CycleCkp_GetNodeByUserLabel(uiVsId, szLabel, pstLocal), szName, puiCrc, pstLocal);
}

// ---- Identifiers -----------------------------------------------------------------------------------

void CFG_CycleCkp_AllocId(CFG_CYCLE_CKP_CB *pstCb, uint32_t *puiId, CFG_LOCAL_DATA *)
{
    // Keeps the given identifier if it is free, otherwise counts up and goes on at 0 after the
    // maximum. With 7 and 8 taken, 7 becomes 9. Nothing is reserved: until a record with the
    // result is inserted, another call gives the same one. The loop needs at least one free
    // identifier to end.
    while (FindIn(*pstCb, [&](const CFG_CKP_INFO &stCkp) { return stCkp.stRec.uiCommitId == *puiId; }))
        *puiId = *puiId >= CFG_CYCLE_CKP_MAX_ID ? 0 : *puiId + 1;
}

void CFG_CycleCkp_AllocCommitId(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    CFG_CycleCkp_AllocId(pstCb, &pstCb->uiCommitId, pstLocal);
}

void CFG_CycleCkp_PreAllocCommitId(CFG_CYCLE_CKP_CB *pstCb, CFG_LOCAL_DATA *pstLocal)
{
    // Uses its own counter, so looking ahead leaves uiCommitId alone.
    CFG_CycleCkp_AllocId(pstCb, &pstCb->uiPreCommitId, pstLocal);
}

// ---- Files -----------------------------------------------------------------------------------------

uint32_t CFG_CycleCkp_GetCkpFileName(const CFG_REC_TIME *pstDate, char *szName, CFG_LOCAL_DATA *pstLocal)
{
    char szLabel[CFG_CKP_LABEL_LEN];
    // 5 March 2024 gives the label 20240305 and the file SYSTEM_20240305.chk. The time is left
    // out, so a day has one file.
    snprintf(szLabel, sizeof(szLabel), "%02u%02u%02u", pstDate->usYear, pstDate->ucMonth, pstDate->ucDay);
    return CFG_CycleCkp_GetCkpFileNameByLabel(szLabel, szName, pstLocal);
}

uint32_t CFG_CycleCkp_GetCkpFileNameByLabel(const char *szLabel, char *szName, CFG_LOCAL_DATA *)
{
    // snprintf returns the length it needed without the zero, so a value equal to the buffer size
    // already means a cut name. szName must have room for CFG_CKP_FILE_NAME_LEN bytes.
    const int iLen = snprintf(szName, CFG_CKP_FILE_NAME_LEN, "SYSTEM_%s.chk", szLabel);
    return iLen < static_cast<int>(CFG_CKP_FILE_NAME_LEN) ? CFG_OK : Fail(CFG_ERR_PARA_INVALID, "szLabel");
}

uint32_t CFG_CycleCkp_GetCkpFileSize(uint32_t uiVsId, const char *szName, uint32_t *puiSize, CFG_LOCAL_DATA *)
{
    char szPath[CFG_PATH_LEN];
    *puiSize = 0;
    if (uint32_t uiRet = CFG_GetTargetCkpFileFullPath(szPath, szName, uiVsId))
        return Fail(uiRet, "GetTargetCkp");
    // A negative length is a failure and must be caught before the cast. An empty file is reported
    // as size 0 with CFG_OK.
    const int32_t iLen = KEL_VFS_FileLength(szPath);
    if (iLen < 0)
        return Fail(CFG_ERR_FILESIZE_ZERO, "getFileLen");
    *puiSize = static_cast<uint32_t>(iLen);
    return CFG_OK;
}

uint32_t CFG_CycleCkp_GetDirPath(uint32_t uiVsId, char *szPath, CFG_LOCAL_DATA *)
{
    if (uint32_t uiRet = CFG_GetTargetCkpFileFullPath(szPath, "*", uiVsId)) // without a name the "/" is lost
        return uiRet;
    // Cuts off the "*" and leaves the closing "/", so that callers can append a file name
    // directly.
    szPath[strlen(szPath) - 1] = '\0';
    return CFG_OK;
}

uint32_t CFG_CycleCkp_GetTempFileFullPath(uint32_t uiVsId, char *szPath, CFG_LOCAL_DATA *pstLocal)
{
    char szTmp[64];
    if (uint32_t uiRet = CMF_GetTmpDirByBoard(szTmp, sizeof(szTmp)))
        return Fail(uiRet, "GetTmpDir");
    // Virtual system 0, one without checkpoints of its own, and one whose name is not found share
    // the common folder.
    const char *szVsName =
        uiVsId && HasOwnCheckpoints(uiVsId, pstLocal) ? DEP_VsNameGet(pstLocal->uiLrID, uiVsId) : nullptr;
    if (szVsName)
        snprintf(szPath, CFG_PATH_LEN, "%s/VS_%s/cycle_checkpoint", szTmp, szVsName);
    else
        snprintf(szPath, CFG_PATH_LEN, "%s/cycle_checkpoint", szTmp);
    // The folder is created here too, so a result of success means it can be used.
    return Report(CMF_KEL_VFS_CreateDir(szPath, PLT_MODE_OPEN_FOLDER), "CreateDir");
}

// Compares the date and ignores the time, in line with the file names: 08:00 and 23:00 of one day
// are the same file.
bool CFG_CycleCkp_IsSameFile(const CFG_REC_TIME *pstA, const CFG_REC_TIME *pstB)
{
    return pstA->usYear == pstB->usYear && pstA->ucMonth == pstB->ucMonth && pstA->ucDay == pstB->ucDay;
}
