/*
 * Builds the messages that ask the DBMS component to compare two configurations, to send another
 * page, or to stop. A first request starts in CFG_CreateQueryCfgDiffReqMsg, which picks a builder
 * by the cursor's uiDiffKind. The builder lays a label block and then the configurations into a
 * Request, and the head is filled in afterwards. Startup databases are unpacked on the way, and
 * their folder is noted in the cursor, so the cursor must outlive the comparison. Later requests
 * carry no configurations, only the session and transaction number of the waiting request.
 */
#include "checkpoint/difference/difference_request.h"

#include "checkpoint/checkpoint_file.h"
#include "file/configuration_file.h"
#include "frame/failure.h"
#include "frame/message/message.h"
#include "frame/message/response.h"
#include "frame/queue/message_context.h"
#include "frame/state/local_data.h"
#include "platform/system/startup_package.h"
#include <string_view>

namespace
{

// Shared by the request for another page and by the cancellation; only the block behind the head
// tells them apart.
constexpr uint8_t FURTHER_REQUEST = 0xC1; // of usTransType
// A label and two configurations make three. Two checkpoints with the running configuration make
// four blocks, and the head still says 3.
constexpr uint16_t FIRST_BLOCK_NUM = 3;   // whatever the number of blocks
// Goes out as uiVrID of a domain block when uiVsMode is 0.
constexpr uint32_t VS_SHARED = 0xFFFFFFFF;

// First block of a first request. It is packed to 8 bytes, and usLen counts only the 4 bytes of
// the flag.
struct __attribute__((packed)) LabelBlock {
    uint16_t usType;
    uint16_t usLen;
    uint32_t uiLabelFlag;
};

// Sizes of whole blocks, block head included: 264, 12 and 260 bytes. The usLen fields leave the
// block head out, hence the subtractions where blocks are filled.
constexpr uint32_t DOMAIN = sizeof(CFG_DIFF_DOMAIN_BLOCK), CKP = sizeof(CFG_DIFF_CKP_BLOCK),
                   FILE_NAME = sizeof(CFG_DIFF_FILE_BLOCK);

// A first request under construction. The configurations stand in the order in which they are compared.
class Request
{
public:
    Request(uint16_t usSessionId, CFG_CFG_DIFF_CURSOR &stCursor, CFG_LOCAL_DATA *pstLocal)
        : usSessionId(usSessionId), stCursor(stCursor), pstLocal(pstLocal)
    {
    }

    // Must succeed before any other method is used: it fetches the two IDs that later blocks need
    // and allocates the message. uiLen is the sum of the blocks the caller will add, without the
    // label. Two checkpoints give 264 + 264, and with the label 536 bytes are allocated.
    uint32_t Begin(uint32_t uiTransNo, uint32_t uiLabelFlag, uint32_t uiLen)
    {
        if (uint32_t uiRet = DEP_SessionGetDomainIDBySessId(usSessionId, &uiLrID, &uiVrID, pstLocal))
            return Fail(uiRet, "GetDomainID");
        // The length counts only what follows the head, as a request of length 0 still has its
        // head.
        msg.reset(CFG_MsgAlloc(&pstLocal->ThisCid, uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG,
                               static_cast<uint32_t>(sizeof(LabelBlock)) + uiLen));
        if (!msg)
            return Fail(CFG_ERR_MALLOC_FAILED, "MsgAlloc");
        // Blocks start directly behind the head and follow each other without gaps.
        pucNext = reinterpret_cast<uint8_t *>(CfgiHead(msg.get()) + 1);
        *Next<LabelBlock>() = {CFG_BLOCK_DIFF_LABEL, sizeof(uint32_t), uiLabelFlag};
        return CFG_OK;
    }
    // Stands for the running configuration, which has no file to name.
    void Domain() { CFG_AddDomainBlock(Next<CFG_DIFF_DOMAIN_BLOCK>(), uiLrID, uiVrID, pstLocal); }
    // For a checkpoint known by file name. It fails when neither checkpoint folder has the file.
    uint32_t Checkpoint(uint32_t uiCrc, const char *szName)
    {
        return CFG_ConstructCommitFileNameBlock(Next<CFG_DIFF_CKP_BLOCK>(), uiCrc, szName, uiVrID, usSessionId,
                                                pstLocal);
    }
    // For a checkpoint known by its commit number. The block is filled first, which zeroes the
    // path, and the path is then written straight into it.
    uint32_t CheckpointOf(uint32_t uiCommitId, uint32_t uiCrc)
    {
        auto *pstBlock = Next<CFG_DIFF_CKP_BLOCK>();
        *pstBlock = {CFG_BLOCK_DIFF_CKP, CKP - sizeof(CFG_CFGI_BLOCK), uiCrc, ""};
        uint32_t uiRet =
            CFG_GetCkpFileFullPath(uiVrID, uiCommitId, pstBlock->szPath, sizeof(pstBlock->szPath), pstLocal);
        return uiRet ? Fail(uiRet, "GetCkpFile") : CFG_OK;
    }
    // May unpack a startup database and so change the cursor. If it fails, the space taken by Next
    // stays unfilled, so the builder has to give up the whole message.
    uint32_t File(const char *szName)
    {
        uint32_t uiRet =
            CFG_AddSaveConfigBlock(Next<CFG_DIFF_FILE_BLOCK>(), &stCursor, szName, uiLrID, uiVrID, pstLocal);
        return uiRet ? Fail(uiRet, "AddSaveConfig") : CFG_OK;
    }
    // Hands the message over to the caller. A builder that returns earlier leaves *ppstReq null,
    // and the message stays with the Request.
    uint32_t End(DMS_MSG **ppstReq)
    {
        *ppstReq = msg.release();
        return CFG_OK;
    }

private:
    // Takes the space for one block and moves on by its size. The length given to Begin must cover
    // every block taken here, and T must be packed, since the next block starts at its last byte
    // plus one.
    template <class T> T *Next()
    {
        auto *pstBlock = reinterpret_cast<T *>(pucNext);
        pucNext += sizeof(T);
        return pstBlock;
    }

    const uint16_t usSessionId;
    // By reference, because unpacking notes its folder in the caller's cursor.
    CFG_CFG_DIFF_CURSOR &stCursor;
    CFG_LOCAL_DATA *pstLocal;
    // Both are valid only after Begin; path lookups and domain blocks use them.
    uint32_t uiLrID = 0, uiVrID = 0;
    Msg msg;
    uint8_t *pucNext = nullptr;
};

// A request that continues or ends a comparison.
DMS_MSG *NewFurtherRequest(const CFG_WAIT_MSG_BUF &stContext, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal)
{
    // Reuses the transaction number of the waiting request, so that all messages of one query run
    // under the same number.
    DMS_MSG *pstMsg = CFG_MsgAlloc(&pstLocal->ThisCid, stContext.uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, uiLen);
    if (!pstMsg)
        return nullptr;
    // The block count and data length are left to the caller that adds data.
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    stHead.ucMsgType = CFG_CFGI_GET_DIFF;
    stHead.usSessionId = stContext.usSessionId;
    stHead.uiSenderId = pstLocal->ThisCid;
    stHead.usTransType = FURTHER_REQUEST;
    CFG_CommMsgRecvIdSet(pstMsg, pstLocal->uiDbmsCid);
    return pstMsg;
}

// ---- Startup databases ---------------------------------------------------------------------------

// Whether the DBMS component reads the file as it stands.
bool IsText(const char *szName, CFG_LOCAL_DATA *pstLocal)
{
    // A name without any dot counts as text, such as "backup". A zip counts as text only if it
    // holds no valid startup database; otherwise it has to be unpacked first.
    return std::string_view(szName).ends_with(".txt") || CFG_IsBatFile(szName) || CFG_IsCfgFile(szName, pstLocal) ||
           CFG_IsKeyReplaceCmpCfgFile(szName, pstLocal) || !strchr(szName, '.') ||
           (CFG_IsZipFile(szName, pstLocal) && !CFG_IsDatStartupFileValid(szName, pstLocal));
}

// Unpacks into szDir and returns in szPath where the text lies. Cleaning up after a failure is
// left to the caller.
uint32_t UnpackTo(const char *szDir, const char *szName, char (&szPath)[256], CFG_LOCAL_DATA *pstLocal)
{
    // snprintf returns the length it would have needed, so 256 or more means the path was cut.
    // Checking this before unpacking leaves nothing on disk for a path that cannot be used.
    if (snprintf(szPath, sizeof(szPath), "%s/%s", szDir, CFG_FILE_TEXT) >= static_cast<int>(sizeof(szPath)))
        return Fail(CFG_ERR_PARA_INVALID, "UnzipDir");
    if (uint32_t uiRet = KEL_Unzip(szName, szDir, 0))
        return Fail(uiRet, "KEL_Unzip");
    // An archive can unpack without error and still not contain the text file, so its presence is
    // checked separately.
    uint32_t uiExists = 0;
    uint32_t uiRet = CFG_IsFileExist(szPath, &uiExists, pstLocal);
    if (uiRet == CFG_OK && !uiExists)
        uiRet = CFG_ERR_FILE_IS_NOT_EXIST;
    return uiRet ? Fail(uiRet, "IsFileExist") : CFG_OK;
}

// The text of a startup database, unpacked where the cursor's end deletes it. A second one has a
// folder inside that of the first.
uint32_t Unpack(CFG_CFG_DIFF_CURSOR &stCursor, const char *szName, char (&szPath)[256], CFG_LOCAL_DATA *pstLocal)
{
    // The flag says that the first folder is in use. Both archives yield a file of the same name,
    // so without a folder of its own the second text would replace the first.
    if (stCursor.ucUnzipDirFlag) {
        // "/second" has 7 characters and the terminating zero takes one more, so 8 extra bytes
        // hold even a folder name that fills its array.
        char szDir[sizeof(stCursor.acUnzipDir) + 8];
        snprintf(szDir, sizeof(szDir), "%s/second", stCursor.acUnzipDir);
        return UnpackTo(szDir, szName, szPath, pstLocal);
    }
    if (uint32_t uiRet = CMF_GetRollbackTimestampDir(stCursor.acUnzipDir, sizeof(stCursor.acUnzipDir)))
        return Fail(uiRet, "GetTimestampDir");
    // A failed first unpacking is cleared away at once and the name emptied, so the cursor never
    // points to a folder that is gone.
    if (uint32_t uiRet = UnpackTo(stCursor.acUnzipDir, szName, szPath, pstLocal)) {
        CMF_DeleteDir(stCursor.acUnzipDir);
        stCursor.acUnzipDir[0] = '\0';
        return uiRet;
    }
    // Set only after success; from now on the folder belongs to the cursor.
    stCursor.ucUnzipDirFlag = 1;
    return CFG_OK;
}

} // namespace

// ---- Blocks --------------------------------------------------------------------------------------

void CFG_AddDomainBlock(CFG_DIFF_DOMAIN_BLOCK *pstBlock, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    *pstBlock = {CFG_BLOCK_DIFF_DOMAIN, DOMAIN - sizeof(CFG_CFGI_BLOCK), uiLrID,
                 pstLocal->uiVsMode ? uiVrID : VS_SHARED};
}

// Fills the block with the path of the first folder that really has the file. A path that cannot
// be built in one folder is no error yet, as the other one is still tried. Any failure of both
// ends as a missing file.
uint32_t CFG_ConstructCommitFileNameBlock(CFG_DIFF_CKP_BLOCK *pstBlock, uint32_t uiCrc, const char *szName,
                                          uint32_t uiVsId, uint16_t, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBlock || !szName)
        return Fail(CFG_ERR_PARA_NULLPTR, "CommitFileName");
    *pstBlock = {CFG_BLOCK_DIFF_CKP, CKP - sizeof(CFG_CFGI_BLOCK), uiCrc, ""};
    uint32_t uiExists = 0;
    for (auto *pfnPath : {CFG_GetTargetCkpFileFullPath, CFG_GetTargetCkpMngFileFullPath}) // the base is in the second
        if (pfnPath(pstBlock->szPath, szName, uiVsId) == CFG_OK &&
            CFG_IsFileExist(pstBlock->szPath, &uiExists, pstLocal) == CFG_OK && uiExists)
            return CFG_OK;
    return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "ucFileExist");
}

bool CFG_IsKeyReplaceCmpCfgFile(const char *, CFG_LOCAL_DATA *)
{
    return false; // nothing on this system makes such files
}

// The path is worked out in a local buffer, so the block stays untouched until everything has
// succeeded. Text files are named as they are; for a startup database the block names the unpacked
// text instead.
uint32_t CFG_AddSaveConfigBlock(CFG_DIFF_FILE_BLOCK *pstBlock, CFG_CFG_DIFF_CURSOR *pstCursor, const char *szName,
                                uint32_t, uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    if (!pstBlock || !pstCursor || !szName)
        return Fail(CFG_ERR_PARA_NULLPTR, "SaveConfig");
    if (!*szName) // the DBMS component would take the running configuration
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "szName");
    char szPath[sizeof(pstBlock->szPath)];
    uint32_t uiRet = CFG_OK;
    if (IsText(szName, pstLocal)) {
        uiRet = CFG_CheckTextFileWithoutPostfix(szName);
        if (uiRet == CFG_OK && (uiRet = CopyText(szPath, szName)))
            Fail(uiRet, "strncpy_s");
    } else if (const InnerStartupFile file(szName); !CFG_IsDatStartupFileValid(file.Path(), pstLocal)) {
        uiRet = Fail(CFG_ERR_FILE_UNZIP_FAIL, "InvalidDatFile");
    } else {
        // The object declared in the condition above is still alive here, so the file unpacked is
        // the one just checked.
        uiRet = Unpack(*pstCursor, file.Path(), szPath, pstLocal);
    }
    if (uiRet)
        return uiRet;
    *pstBlock = {CFG_BLOCK_DIFF_FILE, FILE_NAME - sizeof(CFG_CFGI_BLOCK), ""};
    return CopyText(pstBlock->szPath, szPath);
}

// ---- First requests ------------------------------------------------------------------------------

uint32_t CFG_CreateQueryCfgDiffReqMsgForCkp(uint16_t usSessionId, CFG_CFG_DIFF_CURSOR *pstCursor, uint32_t uiTransNo,
                                            uint32_t uiLabelFlag, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstReq)
{
    // The index has to stay below both the number of pairs in use and the size of the array. With
    // uiPairNum 2, indexes 0 and 1 are served and a third call fails.
    if (pstCursor->uiCurPairIdx >= pstCursor->uiPairNum || pstCursor->uiCurPairIdx >= CFG_DIFF_PAIR_NUM)
        return Fail(CFG_ERR_CONSTRUCTMSG_INVALID, "uiCurPairIdx");
    const CFG_DIFF_CKP_PAIR &stPair = pstCursor->astCkpPair[pstCursor->uiCurPairIdx];
    Request request(usSessionId, *pstCursor, pstLocal);
    uint32_t uiRet = request.Begin(uiTransNo, uiLabelFlag, CKP + CKP);
    if (uiRet == CFG_OK)
        uiRet = request.CheckpointOf(stPair.uiLeftCommitId, stPair.uiLeftCrc);
    if (uiRet == CFG_OK)
        uiRet = request.CheckpointOf(stPair.uiRightCommitId, stPair.uiRightCrc);
    if (uiRet)
        return uiRet;
    // Moves on only when both blocks are filled, so a failed attempt leaves the same pair current.
    ++pstCursor->uiCurPairIdx;
    return request.End(ppstReq);
}

uint32_t CFG_CreateQueryCfgDiffReqMsgForFile(uint16_t usSessionId, CFG_CFG_DIFF_CURSOR *pstCursor, uint32_t uiTransNo,
                                             uint32_t uiLabelFlag, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstReq)
{
    // Three orders are possible. With the running configuration and no right file: running, left.
    // With the running configuration and a right file: right, running. Without it: right, left.
    const bool bWithRunning = pstCursor->uiWithRunning == 1, bRunningFirst = bWithRunning && !*pstCursor->acFileRight;
    Request request(usSessionId, *pstCursor, pstLocal);
    // One file is always present, and the other side is either a domain block or a second file:
    // 260 + 12 or 260 + 260 bytes.
    uint32_t uiRet = request.Begin(uiTransNo, uiLabelFlag, FILE_NAME + (bWithRunning ? DOMAIN : FILE_NAME));
    if (uiRet == CFG_OK && bRunningFirst)
        request.Domain();
    if (uiRet == CFG_OK)
        uiRet = request.File(bRunningFirst ? pstCursor->acFileLeft : pstCursor->acFileRight);
    if (uiRet == CFG_OK && !bWithRunning)
        uiRet = request.File(pstCursor->acFileLeft);
    if (uiRet)
        return uiRet;
    if (bWithRunning && !bRunningFirst)
        request.Domain();
    return request.End(ppstReq);
}

uint32_t CFG_CreateQueryCfgDiffReqMsgForRunCkp(uint16_t usSessionId, CFG_CFG_DIFF_CURSOR *pstCursor, uint32_t uiTransNo,
                                               uint32_t uiLabelFlag, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstReq)
{
    // Only a left name gives running, left. Only a right name gives right, running. Both give
    // right, left, running.
    const bool bLeft = *pstCursor->acFileLeft, bRight = *pstCursor->acFileRight;
    if (!bLeft && !bRight)
        return Fail(CFG_ERR_FILE_IS_NOT_EXIST, "acFileRight");
    Request request(usSessionId, *pstCursor, pstLocal);
    // The two flags count as 0 or 1, so both names need 12 + 2 * 264 = 540 bytes.
    uint32_t uiRet = request.Begin(uiTransNo, uiLabelFlag, DOMAIN + CKP * (bLeft + bRight));
    if (uiRet == CFG_OK && bRight)
        uiRet = request.Checkpoint(pstCursor->uiCrcRight, pstCursor->acFileRight);
    if (uiRet == CFG_OK && !bRight)
        request.Domain();
    if (uiRet == CFG_OK && bLeft)
        uiRet = request.Checkpoint(pstCursor->uiCrcLeft, pstCursor->acFileLeft);
    if (uiRet)
        return uiRet;
    if (bRight)
        request.Domain();
    return request.End(ppstReq);
}

// Here the left checkpoint goes before the right one, the other way round than in
// CFG_CreateQueryCfgDiffReqMsgForRunCkp. The running configuration comes last.
uint32_t CFG_CreateQueryCfgDiffReqMsgFor2Ckp(uint16_t usSessionId, CFG_CFG_DIFF_CURSOR *pstCursor, uint32_t uiTransNo,
                                             uint32_t uiLabelFlag, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstReq)
{
    Request request(usSessionId, *pstCursor, pstLocal);
    uint32_t uiRet = request.Begin(uiTransNo, uiLabelFlag, CKP + CKP + DOMAIN);
    if (uiRet == CFG_OK && *pstCursor->acFileLeft)
        uiRet = request.Checkpoint(pstCursor->uiCrcLeft, pstCursor->acFileLeft);
    if (uiRet == CFG_OK && *pstCursor->acFileRight)
        uiRet = request.Checkpoint(pstCursor->uiCrcRight, pstCursor->acFileRight);
    if (uiRet)
        return uiRet;
    request.Domain();
    return request.End(ppstReq);
}

uint32_t CFG_CreateQueryCfgDiffReqMsg(uint16_t usSessionId, CFG_CFG_DIFF_CURSOR *pstCursor, uint32_t uiTransNo,
                                      uint32_t uiLabelFlag, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstReq)
{
    // Indexed by uiDiffKind, so the entries must keep the order of the kinds.
    static constexpr CFG_DIFF_REQ_FN *BY_KIND[] = {
        CFG_CreateQueryCfgDiffReqMsgForCkp,    // CFG_DIFF_CKP_PAIRS
        CFG_CreateQueryCfgDiffReqMsgForFile,   // CFG_DIFF_FILES
        CFG_CreateQueryCfgDiffReqMsgForRunCkp, // CFG_DIFF_CKP_RUNNING
        CFG_CreateQueryCfgDiffReqMsgForFile,   // CFG_DIFF_FILES_AS_GIVEN
        CFG_CreateQueryCfgDiffReqMsgFor2Ckp,   // CFG_DIFF_TWO_CKP
    };
    if (!pstCursor || !pstLocal || !ppstReq)
        return Fail(CFG_ERR_PARA_NULLPTR, "DiffReq");
    *ppstReq = nullptr;
    // Five entries allow the kinds 0 to 4; anything higher is refused before the table is read.
    if (pstCursor->uiDiffKind >= std::size(BY_KIND))
        return Fail(CFG_ERR_PARA_INVALID, "uiDiffKind");
    if (uint32_t uiRet =
            BY_KIND[pstCursor->uiDiffKind](usSessionId, pstCursor, uiTransNo, uiLabelFlag, pstLocal, ppstReq))
        return Fail(uiRet, "CreateDiffReq");
    // The builders write only blocks, so the head is filled here, once for all kinds.
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(*ppstReq);
    stHead.ucMsgType = CFG_CFGI_GET_DIFF;
    stHead.usSessionId = usSessionId;
    stHead.usBlockNum = FIRST_BLOCK_NUM;
    stHead.usTransType = CFG_PHASE_OWN_REQUEST;
    CFG_CommMsgRecvIdSet(*ppstReq, pstLocal->uiDbmsCid);
    return CFG_OK;
}

// ---- Further pages, and the end --------------------------------------------------------------------

uint32_t CFG_CreateQueryCfgDiffMidReqMsg(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstReq)
{
    // The request is a bare head: what is compared is not repeated.
    if (!pstContext || !pstLocal || !ppstReq)
        return Fail(CFG_ERR_PARA_NULLPTR, "DiffMidReq");
    *ppstReq = NewFurtherRequest(*pstContext, 0, pstLocal);
    return *ppstReq ? CFG_OK : Fail(CFG_ERR_MALLOC_FAILED, "MsgAlloc");
}

// Sends the message itself instead of returning it. A failed sending is only reported and the
// result is still CFG_OK; errors are returned just for null arguments and lack of memory.
uint32_t CFG_SendCancelQueryCfgDiff(CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t CANCEL = CFG_BLOCK_CANCEL; // a whole number here
    if (!pstContext || !pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "DiffCancel");
    DMS_MSG *pstMsg = NewFurtherRequest(*pstContext, sizeof(CANCEL), pstLocal);
    if (!pstMsg)
        return Fail(CFG_ERR_MALLOC_FAILED, "MsgAlloc");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    stHead.usBlockNum = 1;
    stHead.usDataLen = sizeof(CANCEL);
    // The 4 bytes right behind the head are all the data, matching usDataLen.
    memcpy(&stHead + 1, &CANCEL, sizeof(CANCEL));
    Report(CFG_MsgSend(pstLocal->uiDbmsCid, pstMsg, pstLocal), "CFG_MsgSend");
    return CFG_OK;
}
