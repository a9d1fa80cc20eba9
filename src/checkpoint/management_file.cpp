/*
 * Stores the checkpoints of a virtual system in two files, one for the normal list with the base
 * at its end and one for the labelled list, and builds the lists from them again at a start. A
 * save puts a head and fixed-length records together in memory and writes them over the old file.
 * Reading first mends the file from its backup copy, then drops records that no longer stand for a
 * checkpoint, splits off the base and derives the next commit number. If reading fails, the lists
 * are emptied and ucNotRead blocks saves until a later read succeeds.
 */
#include "checkpoint/management_file.h"

#include <string>
#include <utility>

#include "checkpoint/checkpoint_file.h"
#include "checkpoint/commit_checkpoint.h"
#include "debug/trace/save_trace.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/response.h"
#include "frame/state/local_data.h"
#include "ha/byte_order/payload_order.h"
#include "platform/log/trace_record.h"
#include "platform/system/protected_file.h"

namespace
{

constexpr uint32_t NORMAL_MAX = CFG_CKP_MAX_NUM + 1; // and the base
constexpr uint32_t HEAD_LEN = offsetof(CFG_CKP_MNG_FILE_HEAD, aucExt);
constexpr uint32_t AHEAD = 1; // in aucExt

// The difference is read as signed, so the order survives the wrap: 0xFFFFFFFF - 0 is -1, and the
// last number comes before 0. This holds while two numbers are less than 2^31 apart; equal ones
// are not before each other.
bool IsBefore(uint32_t uiA, uint32_t uiB) // numbers start again at 0 some day
{
    return static_cast<int32_t>(uiA - uiB) < 0;
}

uint8_t Ahead(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_ONE_PHASE_INFO *pstInfo = CFG_GetOnePhaseConfigInfo(OwnLogicalSystem(), uiVsId, pstLocal);
    return pstInfo ? static_cast<uint8_t>(pstInfo->uiOnePhase) : 0;
}

// Records go out in list order with the base last, which is how FindBase can tell it from the
// others. The labelled file passes no base.
uint32_t Write(uint32_t uiVsId, const char *szName, const DLL_LIST &stList, const CFG_CKP_INFO *pstBase,
               CFG_LOCAL_DATA *pstLocal)
{
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetTargetCkpMngFileFullPath(szPath, szName, uiVsId))
        return Fail(uiRet, "GetTargetCkp");
    CFG_CKP_MNG_FILE_HEAD stHead{};
    CFG_InitCkpMngFileHeader(&stHead, pstLocal);
    stHead.aucExt[AHEAD] = Ahead(uiVsId, pstLocal);
    std::string content(reinterpret_cast<const char *>(&stHead), sizeof(stHead));
    auto append = [&](const CFG_CKP_INFO &stCkp) {
        content.append(reinterpret_cast<const char *>(&stCkp.stRec), sizeof(stCkp.stRec));
    };
    for (const CFG_CKP_INFO &stCkp : ListOf<CFG_CKP_INFO>(stList))
        append(stCkp);
    if (pstBase)
        append(*pstBase);
    uint32_t uiRet = PLT_WriteOver(content, szPath, PLT_FILE_WITH_COPY);
    if (uiRet == CFG_OK)
        return CFG_OK;
    CFG_DEBUG("SMP ERROR: Write %s failed, ErrorCode = [0x%x]. \r\n", szPath, uiRet);
    return Fail(uiRet == PLT_ERR_DISK_FULL ? CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE : CFG_ERR_FILE_WRITE_FAIL, szName);
}

// ---- Reading ---------------------------------------------------------------------------------------

// The records of a file, in the form of today.
class Records
{
public:
    explicit Records(const std::vector<uint8_t> &content) : content(content)
    {
        CFG_CKP_MNG_FILE_HEAD stHead{};
        // A file too short for a head leaves stHead zero and counts as one of old records that
        // begin at byte 0.
        if (content.size() >= sizeof(stHead))
            memcpy(&stHead, content.data(), HEAD_LEN);
        uiRecLen = stHead.usExtLen ? sizeof(CFG_CKP_REC) : CFG_CKP_REC_LEN_V1;
        bReverse = true; // files without a head are old and come from boards of the other kind
        if (memcmp(stHead.acMagic, CFG_CKP_MNG_MAGIC, sizeof(stHead.acMagic)) != 0)
            return;
        // ucByteOrder is a single byte and reads alike on both kinds of board, so it can tell
        // whether usExtLen must be turned: 16 from the other kind reads as 0x1000 and becomes
        // 0x0010 again.
        bReverse = stHead.ucByteOrder != 1;
        ulBegin = HEAD_LEN + (bReverse ? __builtin_bswap16(stHead.usExtLen) : stHead.usExtLen);
    }
    // The first test keeps the unsigned difference from wrapping. If records of 100 bytes begin at
    // byte 40, a file of 240 bytes is whole and holds 2, one of 250 is not. Num, Ahead and Get
    // rely on a file that has passed this.
    bool IsWhole() const { return ulBegin <= content.size() && (content.size() - ulBegin) % uiRecLen == 0; }
    size_t Num() const { return (content.size() - ulBegin) / uiRecLen; }
    bool IsOld() const { return uiRecLen == CFG_CKP_REC_LEN_V1; }
    uint8_t Ahead() const { return ulBegin > HEAD_LEN + AHEAD ? content[HEAD_LEN + AHEAD] : 0; }
    // ulIndex must be below Num(). Just uiRecLen bytes are filled, so after an old, shorter record
    // the rest of stRec is what the caller brought.
    void Get(size_t ulIndex, CFG_CKP_REC &stRec) const
    {
        memcpy(&stRec, &content[ulBegin + ulIndex * uiRecLen], uiRecLen);
        if (bReverse)
            ReverseCkpRec(stRec);
        for (auto &[szText, ulSize] :
             std::initializer_list<std::pair<char *, size_t>>{{stRec.szCommitId, sizeof(stRec.szCommitId)},
                                                              {stRec.UserName, sizeof(stRec.UserName)},
                                                              {stRec.szLine, sizeof(stRec.szLine)},
                                                              {stRec.Descrip, sizeof(stRec.Descrip)}})
            szText[ulSize - 1] = '\0';
    }

private:
    // Not a copy: the vector must outlive this object and stay unchanged.
    const std::vector<uint8_t> &content;
    uint32_t uiRecLen;
    bool bReverse;
    size_t ulBegin = 0;
};

// Whether a record that was read still means a checkpoint of its list.
bool IsUsable(const CFG_CKP_REC &stRec, const DLL_LIST &stList, bool bNormal, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    const uint32_t uiCommitId = stRec.uiCommitId;
    // What has a label must not depend on the base, which moves on.
    if (!CFG_IsCkpFileExistByBaseinfo(&stRec, uiVsId, pstLocal) ||
        (!bNormal && !HasFileBesideBase(uiCommitId, uiVsId, pstLocal))) {
        Fail(CFG_ERR_FILE_NOT_EXIST, "CkpNotExists");
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_FILE_NOT_EXIST, "RestoreCkpCB ckp file:%u is not exist.", uiCommitId);
        return false;
    }
    // stList holds the records accepted so far, so of two with the same number the first one
    // stays.
    if (CFG_GetCurCkpExt(uiCommitId, &stList, pstLocal)) {
        Fail(CFG_ERR_PARA_INVALID, "DupCommitId");
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_PARA_INVALID, "Ckp file = %u is duplicated when cfg is restoring.",
                 uiCommitId);
        return false;
    }
    if (!bNormal && !CFG_CheckIsLabelValid(stRec.UserLabel)) {
        Fail(CFG_ERR_PARA_INVALID, "InvaildLabel");
        CMF_Diag(pstLocal->ThisCid, CFG_ERR_PARA_INVALID,
                 "Label(%.256s) of Ckp file = %u is invalid when cfg is restoring.", stRec.UserLabel, uiCommitId);
        return false;
    }
    return true;
}

// Puts the usable records into stList, which owns them from the release on; a dropped one goes
// with its Block. If memory runs out, those already in the list stay there until CFG_RestoreCkpCB
// empties it.
uint32_t TakeRecords(const Records &records, DLL_LIST &stList, bool bNormal, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    for (size_t n = 0; n < records.Num(); ++n) {
        Block<CFG_CKP_INFO> ckp(NewBlock<CFG_CKP_INFO>(pstLocal));
        if (!ckp)
            return Fail(CFG_ERR_MALLOC_FAILED, "pstCkpInfo");
        records.Get(n, ckp->stRec);
        if (records.IsOld()) {
            CFG_DEBUG("The checkpoint come before the userlabel extend.");
            Note("LabelExtend");
        }
        if (!IsUsable(ckp->stRec, stList, bNormal, uiVsId, pstLocal))
            continue;
        ckp->stRec.UserLabel[CFG_CKP_LABEL_LEN - 1] = '\0';
        CFG_InsertCkp(ckp.release(), &stList, pstLocal);
    }
    return CFG_OK;
}

// ---- The base among what was read ------------------------------------------------------------------

// A labelled checkpoint that has become the base is in the labelled list, too. One that is not has only
// lost its base, and must not be forgotten as a base alone is.
bool IsKeptOnlyHere(const CFG_VS_CKP_CB &stCkpCb, const CFG_CKP_REC &stRec, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    return stRec.UserLabel[0] && !CFG_GetCurCkpExt(stRec.uiCommitId, &stCkpCb.stLabelList, pstLocal) &&
           CFG_GetCkpFileSize(uiVsId, stRec.uiCommitId, pstLocal) > 0;
}

// The base's record stands last, unless there was none or its file is lost: then the oldest
// checkpoint takes its place, or all others would count as older than the base.
uint32_t FindBase(CFG_VS_CKP_CB &stCkpCb, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    // The list must not be empty; Rebuild sees to that. In 5 6 7 4 the base is 4, because it comes
    // before 5. In 5 6 7 there is none, because 7 does not, and 5 becomes the base. A single
    // record is the base unless IsKeptOnlyHere claims it.
    CFG_CKP_INFO *pstFirst = CFG_GetFirstCkp(&stCkpCb.stNormalList, pstLocal);
    CFG_CKP_INFO *pstLast = CFG_GetLastCkp(&stCkpCb.stNormalList, pstLocal);
    const bool bNoBase = pstFirst == pstLast ? IsKeptOnlyHere(stCkpCb, pstLast->stRec, uiVsId, pstLocal)
                                             : !IsBefore(pstLast->stRec.uiCommitId, pstFirst->stRec.uiCommitId);
    if (bNoBase) {
        if (uint32_t uiRet = CFG_UpdateBaseCkp(uiVsId, pstFirst, &stCkpCb, pstLocal)) {
            Fail(uiRet, "UpdateBase"); // goes on without a base
            return CFG_OK;
        }
        // The labelled file goes first: a labelled checkpoint that has become the base is then on
        // disk in its own list before the normal file changes.
        CFG_SaveLabeledCkpMngInfo(uiVsId, &stCkpCb, pstLocal);
        CFG_SaveNomalCkpMngInfo(uiVsId, &stCkpCb, pstLocal);
        return CFG_OK;
    }
    const CkpFileName name(pstLast->stRec.uiCommitId);
    uint32_t uiInPlace = 0;
    if (uint32_t uiRet = CFG_IsCkpMngFileExist(uiVsId, name, &uiInPlace, pstLocal))
        return uiRet;
    // The base's file belongs in the management directory. The other one is deleted only after the
    // copy has succeeded, and it stays if the base has a label, since a labelled checkpoint needs
    // a file beside the base.
    if (!uiInPlace && CFG_CopyCkpFile2Mng(uiVsId, name, name, pstLocal) == CFG_OK && !pstLast->stRec.UserLabel[0])
        CFG_DeleteCkpFile(uiVsId, name, pstLocal);
    // From here on pstBase owns the record. Left in the list as well, it would be written twice by
    // Write.
    PLT_ListRemove(&stCkpCb.stNormalList, &pstLast->stNode);
    stCkpCb.pstBase = pstLast;
    return CFG_OK;
}

// After a start a base alone says nothing: the next commit saves a new one.
void ForgetLoneBase(CFG_VS_CKP_CB &stCkpCb, uint32_t uiVsId)
{
    CFG_DEBUG("CFG_RestoreCkpCB only base checkpoint in the system.");
    // The file goes first, as its name comes from the record that is freed next.
    CFG_DeleteCkpMngFile(uiVsId, CkpFileName(stCkpCb.pstBase->stRec.uiCommitId));
    FreeBlock(std::exchange(stCkpCb.pstBase, nullptr));
}

uint32_t Rebuild(CFG_VS_CKP_CB &stCkpCb, uint32_t uiVsId, bool bActive, CFG_LOCAL_DATA *pstLocal)
{
    // Both files are read before FindBase, which looks into the labelled list, too.
    for (uint32_t uiNormal : {1, 0})
        if (uint32_t uiRet = CFG_RestoreCkpCBProc(uiNormal, &stCkpCb, uiVsId, pstLocal))
            return uiRet;
    // Counted while the base is still in the list, so that 1 can stand for a base alone further
    // down.
    const uint32_t uiNum = stCkpCb.stNormalList.uiCount;
    CFG_CycleCkp_Init(&stCkpCb, pstLocal);
    if (uiNum == 0)
        return CFG_OK;
    if (uint32_t uiRet = FindBase(stCkpCb, uiVsId, pstLocal))
        return uiRet;
    const CFG_CKP_INFO *pstNewest = CFG_GetLastCkp(&stCkpCb.stNormalList, pstLocal);
    // After 5 6 7 with base 4 the next number is 8; with base 4 alone it is 5. This must come
    // before ForgetLoneBase, which frees the record.
    stCkpCb.NextCommitId = (pstNewest ? pstNewest : stCkpCb.pstBase)->stRec.uiCommitId + 1;
    if (bActive && uiNum == 1 && stCkpCb.pstBase)
        ForgetLoneBase(stCkpCb, uiVsId);
    CMF_Diag(pstLocal->ThisCid, CFG_OK, "Restoring, NormalCkpNum is =%u, uiLabelCkpNum is = %u", uiNum,
             stCkpCb.stLabelList.uiCount);
    return CFG_OK;
}

// pstBase needs no clearing here: the failing returns of Rebuild come before FindBase sets it.
void EmptyLists(CFG_VS_CKP_CB &stCkpCb, CFG_LOCAL_DATA *pstLocal)
{
    CFG_ClearCkpListExt(&stCkpCb.stNormalList, pstLocal);
    CFG_ClearCkpListExt(&stCkpCb.stLabelList, pstLocal);
}

} // namespace

void ReverseCkpRec(CFG_CKP_REC &stRec)
{
    // The second routine gets a bare address, so the assertion ties the layout to it: Client must
    // lie at 12 + 287 = 299 and uiMoreCommits at 12 + 359 = 371. A member that moves them stops
    // the build.
    constexpr size_t LIST_AT = 3 * sizeof(uint32_t); // behind the base
    static_assert(offsetof(CFG_CKP_REC, Client) == LIST_AT + 287 &&
                  offsetof(CFG_CKP_REC, uiMoreCommits) == LIST_AT + 359);
    CFG_BO_DATA_ReverseCkpInfoBase(&stRec);
    CFG_BO_DATA_ReverseCheckPointListForMngCkpFile(reinterpret_cast<uint8_t *>(&stRec) + LIST_AT);
}

// An empty file gives CFG_OK and no content, a missing one an error, so callers test first whether
// the file is there. After an error content must not be used.
uint32_t ReadMngFile(const char *szPath, std::vector<uint8_t> &content)
{
    const int32_t iLen = KEL_VFS_FileLength(szPath);
    FILE *pFile = iLen < 0 ? nullptr : CMF_VFS_FOpen(szPath, "rb");
    if (!pFile) {
        CFG_DEBUG("Maybe the file %s is not exist.", szPath);
        return CFG_ERR_FILE_READ_FAILED;
    }
    content.resize(iLen);
    const bool bAll = iLen == 0 || KEL_VFS_FRead(pFile, content.data(), static_cast<uint32_t>(iLen)) == iLen;
    CMF_VFS_FClose(pFile);
    return bAll ? CFG_OK : Fail(CFG_ERR_FILE_READ_FAILED, "VFS_FRead");
}

// Puts the backup copy in place of a file that is missing, empty, not whole or cut, provided that
// the copy is whole. Without a usable copy the file stays as it is, and the caller has to judge it
// again.
uint32_t MendMngFile(const char *szPath, bool (*pfnIsWhole)(const std::vector<uint8_t> &), CFG_LOCAL_DATA *pstLocal)
{
    char szCopy[CFG_PATH_LEN];
    if (CFG_GetSysBackupPath(szPath, szCopy, pstLocal) || !KEL_VFS_IsFileExist(szCopy))
        return CFG_OK;
    std::vector<uint8_t> content, copy;
    if (KEL_VFS_IsFileExist(szPath))
        if (uint32_t uiRet = ReadMngFile(szPath, content)) // not readable now is not damaged
            return uiRet;
    const bool bDamaged = content.empty() || !pfnIsWhole(content);
    if (uint32_t uiRet = ReadMngFile(szCopy, copy))
        return bDamaged ? uiRet : CFG_OK;
    // One that is cut between two records looks whole.
    const bool bCut = content.size() < copy.size() && std::equal(content.begin(), content.end(), copy.begin());
    // A file with 2 records that equal the first bytes of a copy with 3 counts as cut. A shorter
    // file with other bytes in it is kept.
    if (!(bDamaged || bCut) || !pfnIsWhole(copy))
        return CFG_OK;
    const uint32_t uiRet = PLT_TakeBackupCopy(szPath);
    CMF_Diag(pstLocal->ThisCid, uiRet, "Ckp list %s is taken from the backup area.", szPath);
    return uiRet;
}

// Fills in what Records looks at. An extension length above 0 says both where the records begin
// and that they have today's length. Apart from its first byte aucExt is left alone, so the caller
// brings a zeroed head.
uint32_t CFG_InitCkpMngFileHeader(CFG_CKP_MNG_FILE_HEAD *pstHead, CFG_LOCAL_DATA *)
{
    if (!pstHead)
        return CFG_ERR_PARA_NULLPTR;
    memcpy(pstHead->acMagic, CFG_CKP_MNG_MAGIC, sizeof(pstHead->acMagic));
    pstHead->ucByteOrder = 1;
    pstHead->usExtLen = sizeof(pstHead->aucExt);
    pstHead->aucExt[0] = 1;
    return CFG_OK;
}

uint32_t CFG_SaveNomalCkpMngInfo(uint32_t uiVsId, CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCkpCb || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    if (pstCkpCb->ucNotRead) // what the file knows is known nowhere else
        return Fail(CFG_ERR_FILE_READ_FAILED, "ucNotRead");
    return Write(uiVsId, CFG_CKP_MNG_FILE, pstCkpCb->stNormalList, pstCkpCb->pstBase, pstLocal);
}

uint32_t CFG_SaveLabeledCkpMngInfo(uint32_t uiVsId, CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCkpCb || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    if (pstCkpCb->ucNotRead)
        return Fail(CFG_ERR_FILE_READ_FAILED, "ucNotRead");
    return Write(uiVsId, CFG_CKP_LABEL_MNG_FILE, pstCkpCb->stLabelList, nullptr, pstLocal);
}

// Changes one byte in place, where Records::Ahead finds it, instead of writing the records again.
// The lists are not used, so ucNotRead does not matter here.
uint32_t NoteStateAhead(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t PLACE = offsetof(CFG_CKP_MNG_FILE_HEAD, aucExt) + AHEAD;
    const char cAhead = static_cast<char>(Ahead(uiVsId, pstLocal));
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet = CFG_GetTargetCkpMngFileFullPath(szPath, CFG_CKP_MNG_FILE, uiVsId))
        return Fail(uiRet, "GetTargetCkp");
    return Report(PLT_WriteWithin(szPath, PLACE, {&cAhead, 1}), "NoteAhead");
}

// A missing or invalid file is no failure: the list stays empty and the start goes on. An error
// makes CFG_RestoreCkpCB empty both lists and set ucNotRead.
uint32_t CFG_RestoreCkpCBProc(uint32_t uiNormal, CFG_VS_CKP_CB *pstCkpCb, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstCkpCb || !pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    DLL_LIST &stList = uiNormal ? pstCkpCb->stNormalList : pstCkpCb->stLabelList;
    char szPath[CFG_PATH_LEN];
    if (uint32_t uiRet =
            CFG_GetTargetCkpMngFileFullPath(szPath, uiNormal ? CFG_CKP_MNG_FILE : CFG_CKP_LABEL_MNG_FILE, uiVsId))
        return Fail(uiRet, "GetTargetCkp");
    CFG_GetCkpFileBack(szPath, 0, pstLocal);
    auto isWhole = [](const std::vector<uint8_t> &content) { return Records(content).IsWhole(); };
    // Comes before the test for the file, since a missing one may return from its copy.
    if (uint32_t uiRet = MendMngFile(szPath, isWhole, pstLocal))
        return uiRet;
    if (!KEL_VFS_IsFileExist(szPath)) {
        CFG_DEBUG("RestoreCkpCBProc :The file %s is not exist.", szPath);
        return CFG_OK;
    }
    std::vector<uint8_t> content;
    if (uint32_t uiRet = ReadMngFile(szPath, content))
        return uiRet;
    const Records records(content);
    const bool bWhole = records.IsWhole();
    // Num counts rightly only in a whole file, hence the order of the tests.
    if (!bWhole || (uiNormal && records.Num() > NORMAL_MAX)) {
        Fail(CFG_ERR_FILE_INVALIDATA, bWhole ? "CkpMangerFileReadErr" : "CkpMmgErr");
        PLT_RemoveFile(szPath);
        return CFG_OK;
    }
    // Behind a start from another configuration nothing is left of commits without a checkpoint.
    const bool bCounts = uiNormal && !pstLocal->stRestore.ucOther;
    // The larger value wins: 3 in memory and 5 in the file give 5, and a smaller one in the file
    // changes nothing.
    if (CFG_ONE_PHASE_INFO *pstAhead =
            bCounts ? CFG_GetOnePhaseConfigInfo(OwnLogicalSystem(), uiVsId, pstLocal) : nullptr)
        pstAhead->uiOnePhase = std::max<uint32_t>(pstAhead->uiOnePhase, records.Ahead());
    if (uint32_t uiRet = TakeRecords(records, stList, uiNormal != 0, uiVsId, pstLocal))
        return uiRet;
    // If 1 of 5 records was dropped, the other 4 are written back. pstBase is not set yet; a base
    // that was read still stands in the normal list and is saved with it.
    if (stList.uiCount < records.Num()) {
        auto *pfnSave = uiNormal ? CFG_SaveNomalCkpMngInfo : CFG_SaveLabeledCkpMngInfo;
        Report(pfnSave(uiVsId, pstCkpCb, pstLocal), "SaveCkpMng"); // the old file says the same and more
    }
    return CFG_OK;
}

uint32_t CFG_RestoreCkpCB(uint32_t uiActive, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal)
{
    CFG_VS_CKP_CB *pstCkpCb = CFG_GetCurVsCkpCb(uiVsId, pstLocal);
    if (!pstCkpCb)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetCurVsCkpCb");
    // Lists in use are not read over. After a failed read they are empty, so ReadCkpCbAgain gets
    // past this.
    if (pstCkpCb->stNormalList.uiCount || pstCkpCb->stLabelList.uiCount || pstCkpCb->pstBase) {
        CFG_DEBUG("CFG_RestoreCkpCB,it is not empty,NormalCkp:%u,LabelCkp:%u\r\n", pstCkpCb->stNormalList.uiCount,
                  pstCkpCb->stLabelList.uiCount);
        return CFG_OK;
    }
    CFG_CycleCkp_ClearList(&pstCkpCb->stCycle, pstLocal);
    // Cleared before the read because the saves within it refuse while it is set; a failure sets
    // it again.
    pstCkpCb->ucNotRead = 0;
    if (uint32_t uiRet = Rebuild(*pstCkpCb, uiVsId, uiActive != 0, pstLocal)) {
        EmptyLists(*pstCkpCb, pstLocal);
        pstCkpCb->ucNotRead = 1;
        CMF_Diag(pstLocal->ThisCid, uiRet, "Restore end and clear ckp.");
        return Fail(uiRet, "RestoreCkp");
    }
    // Not reached after a failed read, when the lists are empty although files may be there.
    CFG_DelAllRubbishCkpFile(uiVsId, pstLocal);
    return CFG_OK;
}

uint32_t ReadCkpCbAgain(CFG_VS_CKP_CB *pstCkpCb, CFG_LOCAL_DATA *pstLocal)
{
    return pstCkpCb->ucNotRead ? CFG_RestoreCkpCB(1, pstCkpCb->uiVsId, pstLocal) : CFG_OK;
}

// A virtual system that cannot be restored is reported and the others still get their turn, so the
// result is CFG_OK even then. stUpdate serves the debug record alone.
uint32_t CFG_RestoreAllCkpCB(uint32_t uiActive, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return CFG_ERR_PARA_NULLPTR;
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        if (!HasOwnCheckpoints(stVrCb.uiVrID, pstLocal))
            continue;
        Report(CFG_RestoreCkpCB(uiActive, stVrCb.uiVrID, pstLocal), "RestCkpCb");
        CFG_CKP_UPDATE_REC stUpdate{.uiLrID = stVrCb.uiLrID, .uiVrID = stVrCb.uiVrID};
        CMF_InsertDebugInfo(CFG_DBG_TYPE_CKP_MNG, pstLocal, CFG_CKP_MNG_RESTORE,
                            reinterpret_cast<uintptr_t>(&stUpdate));
    }
    return CFG_OK;
}

uint32_t CFG_CkpInfoOld2Current(const CFG_CKP_REC_OLD *pstOld, CFG_CKP_INFO *pstCkp, CFG_LOCAL_DATA *)
{
    if (!pstOld || !pstCkp)
        return CFG_ERR_PARA_NULLPTR;
    // Fills the record alone; the list node of pstCkp is not touched. What stood in uiReserved is
    // taken over as uiMoreCommits.
    CFG_CKP_REC &stRec = pstCkp->stRec;
    stRec.uiCommitId = pstOld->uiCommitId;
    stRec.uiCkpCrc = pstOld->uiCkpCrc;
    stRec.uiSize = pstOld->uiSize;
    stRec.Client = pstOld->Client;
    stRec.stTime = pstOld->stTime;
    stRec.uiMoreCommits = pstOld->uiReserved;
    // Old texts may fill their field; every one fits into the new field and ends there.
    auto copy = [](auto &szNew, const auto &szOld) {
        // One less than the smaller field: an old field of 16 bytes gives at most 15 characters,
        // so reading stays inside it even if it has no end, and there is room for the terminator.
        strncpy_s(szNew, sizeof(szNew), szOld, std::min(sizeof(szNew), sizeof(szOld)) - 1);
    };
    copy(stRec.szCommitId, pstOld->szCommitId);
    copy(stRec.UserName, pstOld->UserName);
    copy(stRec.szLine, pstOld->szLine);
    copy(stRec.Descrip, pstOld->Descrip);
    copy(stRec.UserLabel, pstOld->UserLabel);
    return CFG_OK;
}
