// The answer to a commit tells how it went and, command by command, what the applications said.
//
// A response is made with room for all that may come, filled from the front, and cut to what was
// written: an answer that grows too long loses its end, never itself.
#include "commit/commit_response.h"

#include <algorithm>
#include <cstdio>
#include <string>

#include "commit/commit_effect.h"
#include "commit/commit_end.h"
#include "commit/commit_request.h"
#include "commit/edit/command_object.h"
#include "commit/pre_commit.h"
#include "commit/trial/commit_testrun.h"
#include "commit/trial/testrun_abort.h"
#include "frame/failure.h"
#include "frame/message/information_code.h"
#include "frame/queue/session_hold.h"
#include "frame/state/local_data.h"
#include "platform/model/trace.h"
#include "session/candidate.h"
#include "session/create_session.h"
#include "session/lock/lock_config.h"
#include "session/session.h"
#include "vs/conflict.h"

namespace
{

// Offsets such as uiLen count from the start of the message, so writing begins at HEAD. Lengths
// handed to Create leave this header out.
constexpr uint32_t HEAD = sizeof(CFG_CFGI_MSG_HDR);
constexpr uint32_t INFO_HEAD = sizeof(CFG_INFO_BLOCK), ITEM = sizeof(CFGI_INFOCODE_ITEM);
constexpr uint32_t DIAG_OVER_LENGTH = 0x08151046;
// In a one-stage answer the first number is replaced by the second, see CFG_FillOneObjInfoBlock.
constexpr uint32_t INFO_APP_FAILED = 1206, INFO_APP_FAILED_1STAGE = 1209;
constexpr uint32_t MAX_CMD_NUM = 64;
constexpr uint8_t OWN_ITEM = 6;
constexpr uint16_t PARA_NUMBER = 6;

#pragma pack(push, 1)
// Copied byte for byte behind an item, hence packed: 2 + 2 + 4 = 8 bytes. usLen counts the value
// alone, so it is 4.
struct NumberPara {
    uint16_t usType, usLen;
    uint32_t uiValue;
};
#pragma pack(pop)
// The first block of a one-stage answer is written last; it keeps room for an item with a number.
constexpr uint32_t FIRST_BLOCK = INFO_HEAD + ITEM + sizeof(NumberPara);

// Puts something at the end of what is written; false when it does not fit.
bool Put(DMS_MSG *pstRsp, uint32_t &uiLen, const void *pvData, uint32_t uiSize)
{
    // Until CutToWritten runs, the message's length is its capacity. What does not fit is refused
    // whole and uiLen stays put, so no half-written piece is ever counted.
    if (uiLen + uiSize > CFG_CommMsgLenGet(pstRsp))
        return false;
    memcpy(reinterpret_cast<uint8_t *>(pstRsp) + uiLen, pvData, uiSize);
    uiLen += uiSize;
    return true;
}
// Copies the object's bytes as they are, so T must be plain data without pointers. An array keeps
// its full size here: two uint16_t give 4 bytes.
template <class T> bool Put(DMS_MSG *pstRsp, uint32_t &uiLen, const T &stData)
{
    return Put(pstRsp, uiLen, &stData, sizeof(stData));
}

// What the system has chosen for an object: its number or its name.
bool IsAuto(const CFG_CFGI_BLOCK &stBlock)
{
    return stBlock.usType == CFG_BLOCK_AUTO_ID || stBlock.usType == CFG_BLOCK_AUTO_STR;
}
void LogAuto(const CFG_CFGI_BLOCK &stBlock, const char *szId, const char *szText)
{
    // The value lies directly behind the block's head. It may be shorter than a number or lack a
    // closing zero, so both readings below are bounded by usLen.
    const auto *szValue = reinterpret_cast<const char *>(&stBlock + 1);
    uint32_t uiId = 0;
    memcpy(&uiId, szValue, std::min<size_t>(stBlock.usLen, sizeof(uiId)));
    if (stBlock.usType == CFG_BLOCK_AUTO_ID)
        CFG_DEBUG(szId, uiId);
    else
        CFG_DEBUG(szText, std::string(szValue, strnlen(szValue, stBlock.usLen)).c_str());
}

CFG_INFO_BLOCK *BlockAt(DMS_MSG *pstRsp, uint32_t uiOffset)
{
    return reinterpret_cast<CFG_INFO_BLOCK *>(reinterpret_cast<uint8_t *>(pstRsp) + uiOffset);
}

// uiExtraLen only announces bytes. The caller must put exactly that many behind the block, or a
// reader would take the next block for its items.
CFG_INFO_BLOCK ResultBlock(uint32_t uiResult, uint32_t uiExtraLen = 0, uint8_t ucItemNum = 0)
{
    CFG_INFO_BLOCK stBlock{};
    stBlock.stHead.usType = CFG_BLOCK_RESULT;
    // usLen covers what follows the CFG_CFGI_BLOCK: the result and, for example, one item of ITEM
    // bytes.
    stBlock.stHead.usLen = static_cast<uint16_t>(sizeof(CFG_CFGI_RESULT) + uiExtraLen);
    stBlock.stResult = {uiResult, 0, ucItemNum, 0};
    return stBlock;
}

// The block's full extent, since usLen does not include the head itself.
uint32_t SizeOf(const CFG_INFO_BLOCK &stBlock)
{
    return sizeof(CFG_CFGI_BLOCK) + stBlock.stHead.usLen;
}
// A block with return code 0 and no items is silent, and most writers below leave it out.
bool SaysSomething(const CFG_INFO_BLOCK &stBlock)
{
    return stBlock.stResult.uiRetCode || stBlock.stResult.ucInfoCodeNum;
}

// The blocks that were kept from the commit check or the effect, as far as they are whole.
template <class Visit> void ForEachStored(const CFG_COMMIT_CONTEXT *pstCommit, Visit visit)
{
    // visit gets the block's position and returns false to end the walk. Position 0 is the block
    // about the commit as a whole; the later ones belong to single commands.
    const uint8_t *pucNext = pstCommit->pucInfoBlock, *pucEnd = pucNext + pstCommit->usInfoBlockLen;
    for (uint16_t usIndex = 0; usIndex < pstCommit->usInfoBlockNum; ++usIndex) {
        const auto *pstBlock = reinterpret_cast<const CFG_INFO_BLOCK *>(pucNext);
        // The order of the tests matters: usLen may be read only once a whole head is known to be
        // there. A block that claims 40 bytes where 30 are left ends the walk.
        if (static_cast<size_t>(pucEnd - pucNext) < INFO_HEAD ||
            static_cast<size_t>(pucEnd - pucNext) < SizeOf(*pstBlock))
            return;
        // A block too short for a result is passed over, yet it still uses up its position, so the
        // following ones keep theirs.
        if (pstBlock->stHead.usLen >= sizeof(CFG_CFGI_RESULT) && !visit(usIndex, *pstBlock))
            return;
        pucNext += SizeOf(*pstBlock);
    }
}

// The items of a block, as far as they are whole.
template <class Visit> void ForEachItem(const CFG_INFO_BLOCK &stBlock, Visit visit)
{
    // The block must hold at least a whole result, which ForEachStored makes sure of. With a
    // shorter usLen pucEnd would lie before pucNext, and the cast to size_t would turn the
    // negative distance into a huge one.
    const auto *pucNext = reinterpret_cast<const uint8_t *>(&stBlock + 1);
    const uint8_t *pucEnd = reinterpret_cast<const uint8_t *>(&stBlock) + SizeOf(stBlock);
    for (uint8_t ucItem = 0; ucItem < stBlock.stResult.ucInfoCodeNum; ++ucItem) {
        const auto *pstItem = reinterpret_cast<const CFGI_INFOCODE_ITEM *>(pucNext);
        // Again the item's own head is checked before its usParaLen is used. A false from visit
        // ends the walk just like a broken item.
        if (static_cast<size_t>(pucEnd - pucNext) < ITEM ||
            static_cast<size_t>(pucEnd - pucNext) < ITEM + pstItem->usParaLen || !visit(*pstItem))
            return;
        pucNext += ITEM + pstItem->usParaLen;
    }
}

void CountBlock(uint32_t uiSize, uint32_t *puiDataLen, uint16_t *pusBlockNum)
{
    *puiDataLen += uiSize;
    if (pusBlockNum)
        ++*pusBlockNum;
}

// A response with that much room, or as much as a message has.
DMS_MSG *Create(const DMS_MSG *pstReq, uint32_t uiDataLen, CFG_LOCAL_DATA *pstLocal)
{
    // The response is made out to the sender of the request. Any length above the maximum is
    // trimmed here, and Put then turns away whatever finds no room.
    uint32_t uiOwner = CFG_CommMsgSendIdGet(pstReq);
    DMS_MSG *pstRsp = CFG_CreateRspMsg(&uiOwner, pstReq, CFG_MSGTRANS_TYPE_TER_RSP,
                                       std::min(uiDataLen, CFG_COMMIT_RSP_DATA_MAX), pstLocal);
    if (!pstRsp)
        Fail(CFG_ERR_CREATE_RSP_FAILED, "CreateRspMsg");
    return pstRsp;
}

void CutToWritten(DMS_MSG *pstRsp, uint32_t uiLen, uint16_t usBlockNum)
{
    // Must come after the last Put: from here on the length means what was written and no longer
    // what would fit.
    CFG_CommMsgLenSet(pstRsp, uiLen);
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstRsp);
    // usLen counts the header and is byte-swapped, so 0x0120 is stored as 0x2001. usDataLen leaves
    // the header out and keeps the host's order.
    stHead.usLen = __builtin_bswap16(static_cast<uint16_t>(uiLen));
    stHead.usDataLen = static_cast<uint16_t>(uiLen - HEAD);
    stHead.usBlockNum = usBlockNum;
}

void MarkCommitNow(DMS_MSG *pstRsp, uint16_t usSessionId)
{
    if (DEP_IsSessionBitFlagValid(usSessionId, CFG_SSNFLAG_ONEPHASE))
        CfgiHead(pstRsp)->usFlag |= CFG_RSPFLAG_COMMIT_NOW;
}

// Numbers that only choose the form of an answer are no words for people.
bool IsWord(uint32_t uiInfoCode)
{
    return uiInfoCode != CFG_INFO_PLAIN_COMMIT && uiInfoCode != CFG_INFO_DIST_UOI;
}

NumberPara TrialTime(const CFG_COMMIT_CONTEXT *pstCommit)
{
    return {PARA_NUMBER, sizeof(uint32_t), pstCommit->pstInfo->uiTimeoutLen};
}

// An item and what it is about.
void WriteItem(CFG_INFO_BLOCK *pstBlock, uint32_t uiInfoCode)
{
    // Writes straight behind the block without a check and leaves usLen alone. The caller must
    // have reserved ITEM bytes there and counted them in usLen.
    InitFailCommitInfoCodeItem(reinterpret_cast<CFGI_INFOCODE_ITEM *>(pstBlock + 1), uiInfoCode);
    pstBlock->stResult.ucInfoCodeNum = 1;
}
void WriteTrialItem(CFG_INFO_BLOCK *pstBlock, const CFG_COMMIT_CONTEXT *pstCommit, uint32_t uiInfoCode)
{
    WriteItem(pstBlock, uiInfoCode);
    // Only the word about a started trial carries a parameter, the time the trial lasts. For it
    // the caller must have reserved another 8 bytes behind the item.
    if (uiInfoCode != CFG_INFO_TESTRUN_STARTED)
        return;
    auto *pstItem = reinterpret_cast<CFGI_INFOCODE_ITEM *>(pstBlock + 1);
    pstItem->usParaLen = sizeof(NumberPara);
    pstItem->ucParaNum = 1;
    NumberPara stTime = TrialTime(pstCommit);
    memcpy(pstItem + 1, &stTime, sizeof(stTime));
}

// The word for the commit as a whole; 0 none.
uint32_t WordForResult(const CFG_COMMIT_CONTEXT *pstCommit, uint32_t uiResult)
{
    // A commit that succeeded may still have missed its checkpoint. The result stays 0 and the
    // word alone tells of it.
    if (!uiResult)
        return pstCommit->uiCkpResult ? CFG_INFO_NO_CHECKPOINT_BUT_OK : 0;
    // A full disk goes before the other words: a result of CFG_ERR_ROLLBACK_FAILED together with a
    // checkpoint that found no space gives CFG_INFO_CKP_NO_SPACE.
    if (pstCommit->uiCkpResult == CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE ||
        uiResult == CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE)
        return CFG_INFO_CKP_NO_SPACE;
    return uiResult == CFG_ERR_ROLLBACK_FAILED ? CFG_INFO_COMMIT_ROLLBACK_FAILED : CFG_INFO_COMMIT_FAILED;
}

// A response of one result block with one item whose parameter is a text.
uint32_t CreateWithText(const DMS_MSG *pstReq, uint32_t uiResult, uint32_t uiInfoCode, const char *szText,
                        CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // The closing zero travels along: "system" makes usTextLen 7, and with the 4 bytes of ausPara
    // the item's usParaLen becomes 11.
    auto usTextLen = static_cast<uint16_t>(strlen(szText) + 1);
    const uint16_t ausPara[2] = {CFG_INFOPARA_TEXT, usTextLen};
    uint32_t uiItemLen = ITEM + sizeof(ausPara) + usTextLen, uiLen = HEAD;
    *ppstRsp = Create(pstReq, INFO_HEAD + uiItemLen, pstLocal);
    if (!*ppstRsp)
        return CFG_ERR_CREATE_RSP_FAILED;
    CFGI_INFOCODE_ITEM stItem{};
    InitFailCommitInfoCodeItem(&stItem, uiInfoCode);
    stItem.usParaLen = static_cast<uint16_t>(sizeof(ausPara) + usTextLen);
    stItem.ucParaNum = 1;
    // The four pieces add up to exactly the room asked for above, so their results need no check.
    // Their order is the layout: block, item, parameter head, text.
    Put(*ppstRsp, uiLen, ResultBlock(uiResult, uiItemLen, 1));
    Put(*ppstRsp, uiLen, stItem);
    Put(*ppstRsp, uiLen, ausPara);
    Put(*ppstRsp, uiLen, szText, usTextLen);
    return CFG_OK;
}

// Refusals that have to do with a trial: the word, and the result that goes with it.
struct TrialRefusal {
    // uiResult is what the commit ended with, uiInfoCode the word shown for it, and uiAnswer the
    // result put into the response.
    uint32_t uiResult, uiInfoCode, uiAnswer;
};
// Result and answer differ in two rows: a started trial and 0x801FB1 are reported with a word, but
// as CFG_OK.
constexpr TrialRefusal TRIAL_REFUSALS[] = {
    {CFG_INFO_TESTRUN_STARTED, CFG_INFO_TESTRUN_STARTED, CFG_OK},
    {CFG_ERR_IS_TESTRUN, CFG_INFO_IS_TESTRUN, CFG_ERR_IS_TESTRUN},
    {CFG_ERR_TESTRUN_INVALID, 339, CFG_ERR_TESTRUN_INVALID},
    {CFG_ERR_TESTRUN_NO_PERMISSION, 3457, CFG_ERR_TESTRUN_NO_PERMISSION},
    {CFG_INFO_WRONG_PERSIST_ID, 32303, CFG_INFO_WRONG_PERSIST_ID},
    {0x801FB1, 335, CFG_OK},
    {CFG_INFO_NO_TRIAL, 32304, CFG_INFO_NO_TRIAL},
};

uint32_t CreateByResult(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // The table is searched before the switch. A result found in neither, CFG_OK included, ends in
    // the common response. The return value tells only whether a response could be made, not how
    // the commit went.
    for (const TrialRefusal &stRefusal : TRIAL_REFUSALS)
        if (uiResult == stRefusal.uiResult)
            return CFG_CreateInfoCfgiRspOnTestRun(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, stRefusal.uiAnswer,
                                                  stRefusal.uiInfoCode, pstLocal, ppstRsp);
    switch (uiResult) {
    case CFG_ERR_CONFIG_CONFLICT:
        return CFG_CreateConflictCommitRsp(pstMsg, uiResult, pstLocal, 0, ppstRsp);
    case CFG_ERR_SYSTEM_BUSY:
        *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, uiResult, pstLocal);
        // This creator returns the message itself, so a null pointer has to be turned into an
        // error code for the caller.
        return *ppstRsp ? CFG_OK : CFG_ERR_CREATE_RSP_FAILED;
    case CFG_ERR_OTHER_USER_LOCK:
        return CFG_CreateUserLockRsp(pstMsg, 0, uiResult, CFG_INFO_EDIT_LOCKED_BY_USER, pstLocal, ppstRsp);
    case CFG_ERR_COMMIT_DESCRIPTION:
        return CFG_CreateDescErrCommitRsp(pstMsg, uiResult, pstLocal, ppstRsp);
    default:
        return CFG_CreateCommRspMsg(pstMsg, uiResult, pstLocal, ppstRsp);
    }
}

// Writes what an application says about one command into a two-stage answer. Items that the
// command has already are left out, and a block without any.
class CommandBlock
{
public:
    // Make a new one for each block: uiStart remembers where the block begins. uiLen is the
    // caller's own variable, so everything written or taken back here moves the end of the whole
    // answer.
    CommandBlock(DMS_MSG *pstRsp, uint32_t &uiLen, MIM_MUTI_MAP &stSeen, uint32_t uiCmdNum)
        : pstRsp(pstRsp), uiLen(uiLen), uiStart(uiLen), stSeen(stSeen), uiCmdNum(uiCmdNum)
    {
    }
    // False: the answer is full.
    bool Write(const CFG_INFO_BLOCK &stSource, uint16_t &usBlockNum)
    {
        // The head goes in first with no items, as it is not yet known how many will stay. Count
        // and length are put right afterwards.
        CFG_INFO_BLOCK stHead = stSource;
        stHead.stHead.usLen = sizeof(CFG_CFGI_RESULT);
        stHead.stResult.ucInfoCodeNum = 0;
        // The stored block carries a merge number here; the agent gets the number of the command
        // instead.
        stHead.stResult.usAtomSeq = static_cast<uint16_t>(uiCmdNum);
        if (!Put(pstRsp, uiLen, stHead))
            return false;
        bool bFits = true;
        // The walk ends at the first item that does not fit. An item the command has already
        // counts as fitting, so the ones after it still get their turn.
        ForEachItem(stSource, [&](const CFGI_INFOCODE_ITEM &stItem) { return bFits = Add(stItem); });
        // The general word is for a failure that came without any item. If there were items and
        // all of them had been said before, it is not added and the block goes.
        if (bFits && stSource.stResult.uiRetCode && !stSource.stResult.ucInfoCodeNum) {
            CFGI_INFOCODE_ITEM stItem{};
            InitFailCommitInfoCodeItem(&stItem, CFG_INFO_CMD_FAILED);
            bFits = Add(stItem);
        }
        CFG_INFO_BLOCK *pstBlock = BlockAt(pstRsp, uiStart);
        // This also runs when the answer is full: the items that did fit stay, with a matching
        // count and length.
        if (ucItemNum) {
            pstBlock->stResult.ucInfoCodeNum = ucItemNum;
            pstBlock->stHead.usLen = static_cast<uint16_t>(uiLen - uiStart - sizeof(CFG_CFGI_BLOCK));
            ++usBlockNum;
        } else {
            // Moving the end back to the start takes away the head written above. The next block
            // overwrites it.
            uiLen = uiStart;
        }
        return bFits;
    }

private:
    bool Add(const CFGI_INFOCODE_ITEM &stItem)
    {
        // Looked up per command: the same item is dropped when it comes twice for command 3, but
        // is written for both command 3 and command 4.
        if (MIM_MutiMap_IsContainsInfoItem(&stSeen, uiCmdNum, &stItem))
            return true;
        // Put leaves uiLen as it was on failure, so the answer still ends behind the last whole
        // item. The overflow is only logged, and false makes the caller stop adding blocks.
        if (!Put(pstRsp, uiLen, &stItem, ITEM + stItem.usParaLen)) {
            char szText[160];
            snprintf(szText, sizeof(szText),
                     "InfocodeId = 0x%x, InfoCodeNum = %u, CurMsgLen = %u, TmpCurMsgLen = %u, TotalMsgLen = %u",
                     static_cast<uint32_t>(stItem.uiInfoCode), ucItemNum, uiStart, uiLen, CFG_CommMsgLenGet(pstRsp));
            SSP_DiagLog(0, DIAG_OVER_LENGTH, "%d%s", uiLen, szText);
            return false;
        }
        // Entered only after the item was written, so that one that found no room does not pass
        // for said.
        MIM_MutiMap_Insert(&stSeen, uiCmdNum, &stItem);
        ++ucItemNum;
        return true;
    }

    DMS_MSG *pstRsp;
    // A reference to the length that CFG_InitCommitRsp keeps for the whole answer.
    uint32_t &uiLen;
    const uint32_t uiStart;
    // Shared by all blocks of one answer; this is what lets a later block notice what an earlier
    // one said about the same command.
    MIM_MUTI_MAP &stSeen;
    const uint32_t uiCmdNum;
    uint8_t ucItemNum = 0;
};

// The requests whose commands changed a record, by the record's merge number.
uint32_t CommandNumbers(const CFG_COMMIT_CONTEXT *pstCommit, const CFG_INFO_BLOCK &stBlock,
                        uint32_t (&auiNum)[MAX_CMD_NUM])
{
    // A failed lookup and a record without commands both give 0, and the caller treats them alike.
    uint32_t uiCount = 0;
    return DEP_AtomCBGetCmdTransNum(pstCommit->usSessionId, stBlock.stResult.usAtomSeq, auiNum, MAX_CMD_NUM, &uiCount)
               ? 0
               : uiCount;
}

} // namespace

// ---- Choosing the form

uint32_t CFG_CreateCommitRsp(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode,
                             CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    if (!pstCommit || !pstContext->pMsg || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "OperateContextNull");
    // A refused check has a form of its own and is settled before the sender or the effect mode is
    // looked at.
    if (uiInfoCode == CFG_INFO_COMMIT_CHECK)
        return CFG_CreateCommitChekRsp(pstContext, uiResult, pstLocal, ppstRsp);

    uint32_t uiSender = CFG_CommMsgSendIdGet(pstContext->pMsg);
    // The request came from this component itself. It gets the short response with the edit's
    // blocks merged in, not one of the detailed forms.
    if (IsOwnId(uiSender, pstLocal)) {
        // That short response does not carry the stored blocks. After a successful one-stage
        // commit one of their items is therefore handed to the information code manager first.
        if (!uiResult && pstCommit->usEffectMode == CFG_EFFECT_1STAGE)
            CFG_AddCommitInfocode2Rsp(pstCommit, pstLocal);
        return CFG_CreateCommitRspOnReady(pstContext->pMsg, uiResult, pstCommit->pstEditRsp, pstLocal, ppstRsp);
    }
    // Either sign is enough for the one-stage form: the effect mode of the commit or the flag of
    // the session.
    bool bTwoPhase = pstCommit->usEffectMode != CFG_EFFECT_1STAGE &&
                     !DEP_IsSessionBitFlagValid(pstCommit->usSessionId, CFG_SSNFLAG_ONEPHASE);
    if (!bTwoPhase)
        return CFG_CreateOnePhaseCommitRsp(pstContext, uiResult, uiInfoCode, pstLocal, ppstRsp);
    // A failed attempt leaves *ppstRsp untouched, so the fallback can still fill it. The one-stage
    // form above has no such fallback and returns its error.
    if (CFG_CreateTwoPhaseCommitRsp(pstContext, uiResult, uiInfoCode, pstLocal, ppstRsp) == CFG_OK)
        return CFG_OK;
    // Memory is short: the result alone takes less.
    return CFG_CreateCommitRspOnReady(pstContext->pMsg, uiResult, nullptr, pstLocal, ppstRsp);
}

uint32_t CFG_CreateCommitRspOnReady(const DMS_MSG *pstMsg, uint32_t uiResult, const DMS_MSG *pstEditRsp,
                                    CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "CommitRsp");
    if (uint32_t uiRet = CreateByResult(pstMsg, uiResult, pstLocal, ppstRsp))
        return Fail(uiRet, "CommitRsp");
    // Merging is an extra for successful commits. If it fails, this is reported and the response
    // already made goes out without the edit's blocks.
    if (!uiResult && pstEditRsp)
        Report(CFG_MergeEditInfo2CommitRsp(pstMsg, pstEditRsp, pstLocal, ppstRsp), "MergeEditInfo");
    return CFG_OK;
}

uint32_t CFG_CreateRspMsgOnTestRun(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                   DMS_MSG **ppstRsp)
{
    // There is no edit answer to merge here, so even a success carries its own blocks alone.
    return CFG_CreateCommitRspOnReady(pstMsg, uiResult, nullptr, pstLocal, ppstRsp);
}

// ---- Refusals

uint32_t CFG_CreateConflictCommitRsp(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal, uint32_t,
                                     DMS_MSG **ppstRsp)
{
    // The session may be gone by now. bByUser is then false, and the answer takes the second form
    // below.
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(CfgiHead(pstMsg)->usSessionId);
    bool bByUser = pstSession && (pstSession->uiSsnFlags & CFG_SSNFLAG_CHANGED_BY_USER);
    // A two-stage session is told in a text who changed the configuration. A one-stage session, or
    // none, gets the wording of a busy system with the cause as its parameter.
    if (pstSession && pstSession->usEMode != CFG_EFFECT_1STAGE) {
        if (uint32_t uiRet = CreateWithText(pstMsg, uiResult, CFG_INFO_COMMIT_CONFLICT,
                                            bByUser ? "another user" : "system", pstLocal, ppstRsp))
            return uiRet;
    } else {
        // The parameter has to be in place before the next call makes the message.
        CFG_AddSysBusyInfoCodeParas(pstLocal, bByUser ? CFG_BUSY_COMMIT : CFG_BUSY_INNER_CONFIG);
        *ppstRsp = CFG_CreateRspMsgTakeInfoCode(pstMsg, CFG_MSGTRANS_TYPE_TER_RSP, CFG_ERR_CONFIG_CONFLICT, pstLocal);
        if (!*ppstRsp)
            return Fail(CFG_ERR_CREATE_RSP_FAILED, "MsgTakeInfoCode");
    }
    // The answer is complete without a session; everything below reads from it.
    if (!pstSession)
        return CFG_OK;

    uint16_t usSessionId = pstSession->usSsnId;
    if (DEP_IsSessionInWaitMode(usSessionId)) {
        // The session's own wait settings are passed on for the lock, so that it goes by the
        // values the session was set up with.
        const CFG_SSN_WAIT_PARA stWait{.ucWaitMode = pstSession->ucWaitMode,
                                       .ucRes = 0,
                                       .usWaitTime = pstSession->usWaitTime,
                                       .usConflictTime = pstSession->usConflictTime,
                                       .usUpdateTime = pstSession->usUpdateTime};
        CFG_LockForConfigConflict(usSessionId, &stWait, pstLocal);
    }
    // The flags say whether a user or the system caused the conflict. They are left off when the
    // conflict is one with another virtual system.
    if (!CFG_VsCfgIsConflict2OtherVs(usSessionId, pstLocal))
        CfgiHead(*ppstRsp)->usFlag |= bByUser ? CFG_RSPFLAG_CONFLICT_USER : CFG_RSPFLAG_CONFLICT;
    MarkCommitNow(*ppstRsp, usSessionId);
    return CFG_OK;
}

uint32_t CFG_CreateDescErrCommitRsp(const DMS_MSG *pstMsg, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                    DMS_MSG **ppstRsp)
{
    return CreateWithText(pstMsg, uiResult, CFG_INFO_COMMIT_DESCRIPTION, "description", pstLocal, ppstRsp);
}

// ---- What an edit said, in a commit's answer

uint32_t CFG_MergeEditInfo2CommitRsp(const DMS_MSG *pstMsg, const DMS_MSG *pstEditRsp, CFG_LOCAL_DATA *pstLocal,
                                     DMS_MSG **ppstRsp)
{
    // stOld lies inside the message that is freed further down, so each use of it has to come
    // before that.
    const CFG_CFGI_MSG_HDR &stOld = *CfgiHead(*ppstRsp), &stEdit = *CfgiHead(pstEditRsp);
    // Two cases keep the old response as it is and still count as success: both parts together
    // would exceed the maximum, or the edit's header claims more data than its message holds and
    // copying would read past its end.
    if (static_cast<uint32_t>(stOld.usDataLen) + stEdit.usDataLen > CFG_COMMIT_RSP_DATA_MAX ||
        HEAD + stEdit.usDataLen > CFG_CommMsgLenGet(pstEditRsp))
        return CFG_OK;
    DMS_MSG *pstRsp = Create(pstMsg, stOld.usDataLen + stEdit.usDataLen, pstLocal);
    if (!pstRsp)
        return CFG_ERR_CREATE_RSP_FAILED;
    uint32_t uiLen = HEAD;
    // The commit's blocks come first and the edit's behind them. The new message has exactly the
    // sum of both lengths, so both copies fit.
    Put(pstRsp, uiLen, &stOld + 1, stOld.usDataLen);
    Put(pstRsp, uiLen, &stEdit + 1, stEdit.usDataLen);
    CfgiHead(pstRsp)->usBlockNum = stOld.usBlockNum + stEdit.usBlockNum;
    // The new message has a header of its own. Conflict flags set on the old one would be lost if
    // they were not carried over.
    CfgiHead(pstRsp)->usFlag |= stOld.usFlag & (CFG_RSPFLAG_CONFLICT | CFG_RSPFLAG_CONFLICT_USER);
    MarkCommitNow(pstRsp, stOld.usSessionId);
    // The old response goes only after the new one is complete. On an earlier return the caller
    // still holds a usable one.
    DMS_MsgFree(*ppstRsp);
    *ppstRsp = pstRsp;
    return CFG_OK;
}

uint32_t CFG_SetEditInfoMsg2CommitContext(CFG_WAIT_MSG_BUF *pstContext, const DMS_MSG *pstEditRsp,
                                          CFG_LOCAL_DATA *pstLocal)
{
    CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    if (!pstCommit)
        return Fail(CFG_ERR_PARA_NULLPTR, "CommitContext");
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(pstContext->usSessionId);
    if (!pstSession)
        return Fail(CFG_INFO_NO_SESSION, "GetSessCB");
    // Nothing to keep is no error: only a session that commits at once has an edit whose answer
    // must wait for the commit.
    if (!CommitsAtOnce(*pstSession) || !pstEditRsp)
        return CFG_OK;
    // The context gets its own copy, as the answer to the commit is made later than this call.
    pstCommit->pstEditRsp = CFG_CopyCommMsg(pstEditRsp, pstLocal);
    return pstCommit->pstEditRsp ? CFG_OK : Fail(CFG_ERR_COPY_MSG_FAILED, "pEditRspMsg");
}

void CFG_AddCommitInfocode2Rsp(CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal)
{
    CMF_INFOCODE_MANAGER *pstMng = CMF_LOCATION_GetInfoCodeManager(pstLocal);
    if (!pstMng) {
        CFG_DEBUG("CFG NULL PTR: func=[%s] line=[%d] \r\n", __func__, __LINE__);
        return;
    }
    ForEachStored(pstCommit, [&](uint16_t usIndex, const CFG_INFO_BLOCK &stBlock) {
        // Looks for the first block behind the leading one that has an item and whose usAtomSeq is
        // 0, meaning it is tied to no changed record.
        if (!usIndex || stBlock.stResult.usAtomSeq || !stBlock.stResult.ucInfoCodeNum)
            return true;
        ForEachItem(stBlock, [&](const CFGI_INFOCODE_ITEM &stItem) {
            CFGI_INFOCODE_ITEM *pstCopy = CFGI_INFOCODE_ITEM_Copy(&stItem);
            // A result other than 0 means that the manager did not take the copy, so it has to be
            // freed here. After a success it must not be.
            if (pstCopy && CMF_InfoCodeManager_PushItem(pstMng, pstCopy, pstLocal))
                FreeBlock(pstCopy);
            // Both walks stop here, so at most one item is handed over: the first of the first
            // fitting block.
            return false;
        });
        return false;
    });
}

// ---- The two-stage answer

uint32_t CFG_CountCommitRspDataSize(const CFG_COMMIT_CONTEXT *pstCommit, uint32_t *puiDataLen, uint16_t *pusBlockNum,
                                    CFG_LOCAL_DATA *)
{
    *puiDataLen = INFO_HEAD;
    // The count starts with the result block of the commit itself. Callers that need only the
    // length pass null for the number of blocks.
    if (pusBlockNum)
        *pusBlockNum = 1;
    // An upper bound, not the exact size. A failed command without items takes INFO_HEAD as stored
    // but INFO_HEAD + ITEM in the answer, so each block gets one item's room on top. The leading
    // block counts even when silent, because the one-stage form writes it in any case.
    ForEachStored(pstCommit, [&](uint16_t usIndex, const CFG_INFO_BLOCK &stBlock) {
        // A command that failed without a word gets one.
        if (!usIndex || SaysSomething(stBlock))
            CountBlock(SizeOf(stBlock) + ITEM, puiDataLen, pusBlockNum);
        return true;
    });
    return CFG_OK;
}

uint32_t CFG_CountCfgTimeStampSize(uint16_t usSessionId, uint32_t uiResult, uint32_t *puiDataLen, uint16_t *pusBlockNum)
{
    // Mind the sense of this function: it returns 0 when the time is to be added.
    // CFG_CommitRspAddCfgTimeStamp asks the same question, and the two must agree or the time
    // finds no room reserved for it.
    if (!DEP_IsNeedAddTimeStamp(usSessionId, uiResult))
        CountBlock(sizeof(CFG_CFGI_BLOCK) + sizeof(CFG_REC_TIME), puiDataLen, pusBlockNum);
    return CFG_OK;
}

uint32_t CFG_CreateTwoPhaseCommitRsp(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode,
                                     CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    // The sizes added up here must cover all that CFG_InitCommitRsp writes. A part added there
    // without room here would push command blocks off the end.
    uint32_t uiDataLen = 0;
    CFG_CountCommitRspDataSize(pstCommit, &uiDataLen, nullptr, pstLocal);
    uiDataLen += ITEM + FIRST_BLOCK; // the commit's own word, and that of a trial
    CFG_CountCfgTimeStampSize(pstCommit->usSessionId, uiResult, &uiDataLen, nullptr);
    // pstRsp owns the message until release() hands it to the caller. On an early return it is
    // freed and *ppstRsp stays as it was.
    Msg pstRsp(Create(pstContext->pMsg, uiDataLen, pstLocal));
    if (!pstRsp)
        return CFG_ERR_CREATE_RSP_FAILED;
    if (uint32_t uiRet = CFG_InitCommitRsp(pstRsp.get(), pstContext, uiResult, uiInfoCode, pstLocal))
        return Fail(uiRet, "InitCommitRsp");
    MarkCommitNow(pstRsp.get(), pstCommit->usSessionId);
    // Runs last because it walks the finished blocks and changes their types.
    CFG_SetInfoCodeOpTypeForRspMsg(pstRsp.get(), pstLocal);
    *ppstRsp = pstRsp.release();
    return CFG_OK;
}

uint32_t CFG_InitCommitRsp(DMS_MSG *pstRsp, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode,
                           CFG_LOCAL_DATA *)
{
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    uint32_t uiLen = HEAD;
    uint16_t usBlockNum = 0;
    // The order decides what survives when room is short: the result, the trial's word and the
    // time go in first, then the stored blocks, so that the last commands are lost before anything
    // else.
    CFG_CommitRspAddForRetCode(pstRsp, pstCommit, uiResult, uiInfoCode, &uiLen, &usBlockNum);
    CFG_CommitRspAddCfgTimeStamp(pstRsp, pstCommit->usSessionId, uiResult, &uiLen, &usBlockNum);

    MIM_MUTI_MAP stSeen{};
    MIM_MutiMap_Init(&stSeen);
    ForEachStored(pstCommit, [&](uint16_t usIndex, const CFG_INFO_BLOCK &stBlock) {
        if (!SaysSomething(stBlock))
            return true;
        if (!usIndex) { // about all commands together
            // Copied whole with all its items, without the check for repetitions that command
            // blocks go through. bFits adds 1 or 0 to the count.
            bool bFits = Put(pstRsp, uiLen, &stBlock, SizeOf(stBlock));
            usBlockNum += bFits;
            return bFits;
        }
        uint32_t auiCmdNum[MAX_CMD_NUM];
        // A record to which no command can be found is left out, but the walk goes on to the next
        // block.
        if (!CommandNumbers(pstCommit, stBlock, auiCmdNum))
            return true;
        // If several commands changed the record, the block goes to the first number alone. A
        // false from Write ends the walk, as the answer is full.
        return CommandBlock(pstRsp, uiLen, stSeen, auiCmdNum[0]).Write(stBlock, usBlockNum);
    });
    // stSeen has to last for the whole walk and is emptied only after it.
    MIM_MutiMap_DropAll(&stSeen);
    CutToWritten(pstRsp, uiLen, usBlockNum);
    return CFG_OK;
}

uint32_t CFG_CommitRspAddForRetCode(DMS_MSG *pstRsp, const CFG_COMMIT_CONTEXT *pstCommit, uint32_t uiResult,
                                    uint32_t uiInfoCode, uint32_t *puiLen, uint16_t *pusBlockNum)
{
    CFGI_INFOCODE_ITEM stItem{};
    uint32_t uiWord = WordForResult(pstCommit, uiResult);
    // The block's length already includes the item that is put behind it next. Without a word it
    // is a bare result.
    Put(pstRsp, *puiLen, ResultBlock(uiResult, uiWord ? ITEM : 0, uiWord ? 1 : 0));
    if (uiWord) {
        InitFailCommitInfoCodeItem(&stItem, uiWord);
        Put(pstRsp, *puiLen, stItem);
    }
    ++*pusBlockNum;
    // A trial gets a second block with result CFG_OK, apart from the result of the commit above.
    if (!IsTrial(pstCommit))
        return CFG_OK;

    // A code that is no word still leaves a block here, but an empty one. A started trial takes
    // ITEM + 8 bytes, which with INFO_HEAD makes FIRST_BLOCK, the room set aside by
    // CFG_CreateTwoPhaseCommitRsp.
    uint32_t uiItemLen = IsWord(uiInfoCode) ? ITEM : 0;
    if (uiInfoCode == CFG_INFO_TESTRUN_STARTED)
        uiItemLen += sizeof(NumberPara);
    uint32_t uiStart = *puiLen;
    // WriteTrialItem writes in place and does not move the end. Putting zeros first reserves the
    // bytes and advances *puiLen past them.
    const uint8_t aucRoom[FIRST_BLOCK - INFO_HEAD] = {};
    Put(pstRsp, *puiLen, ResultBlock(CFG_OK, uiItemLen));
    Put(pstRsp, *puiLen, aucRoom, uiItemLen);
    if (uiItemLen)
        WriteTrialItem(BlockAt(pstRsp, uiStart), pstCommit, uiInfoCode);
    ++*pusBlockNum;
    return CFG_OK;
}

uint32_t CFG_CommitRspAddCfgTimeStamp(DMS_MSG *pstRsp, uint16_t usSessionId, uint32_t uiResult, uint32_t *puiLen,
                                      uint16_t *pusBlockNum)
{
    if (DEP_IsNeedAddTimeStamp(usSessionId, uiResult))
        return CFG_OK;
    CFG_REC_TIME stTime{};
    // If the time cannot be read, this is reported and the block still goes out with whatever
    // stTime then holds, zeros at the start.
    Report(CFG_GetConfigChgTimeBySession(usSessionId, &stTime), "GetCfgTime");
    CFG_CFGI_BLOCK stHead{};
    stHead.usType = CFG_BLOCK_CHANGE_TIME;
    stHead.usLen = sizeof(stTime);
    Put(pstRsp, *puiLen, stHead);
    Put(pstRsp, *puiLen, stTime);
    ++*pusBlockNum;
    return CFG_OK;
}

void InitFailCommitInfoCodeItem(CFGI_INFOCODE_ITEM *pstItem, uint32_t uiInfoCode)
{
    *pstItem = {};
    // Everything else is zero, so the item has no parameters. Whoever appends some must set
    // usParaLen and ucParaNum afterwards.
    pstItem->uiInfoCode = uiInfoCode;
    pstItem->ucKind = OWN_ITEM;
}

uint32_t CFG_IsNeedAddTimeStamp(uint16_t usSessionId)
{
    // Passes on the inverted sense: 0 means that a time is to be added.
    return DEP_IsNeedAddTimeStamp(usSessionId, CFG_OK);
}

uint32_t CFG_GetConfigChgTimeBySession(uint16_t usSessionId, CFG_REC_TIME *pstTime)
{
    return DEP_GetConfigChgTimeBySession(usSessionId, reinterpret_cast<uint8_t *>(pstTime));
}

// ---- The one-stage answer: that of the edit, with what the commit added

uint32_t CFG_CountEditInfoDataSize(const CFG_COMMIT_CONTEXT *pstCommit, uint32_t *puiDataLen, uint16_t *pusBlockNum,
                                   CFG_LOCAL_DATA *)
{
    *puiDataLen = 0;
    if (pusBlockNum)
        *pusBlockNum = 0;
    // A commit without a kept edit answer adds nothing, and that is no error.
    if (!pstCommit->pstEditRsp)
        return CFG_OK;
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    bool bAny = false;
    while (!CFG_GetNextBlock(pstCommit->pstEditRsp, &pstBlock) && pstBlock) {
        // Every block is counted, though CFG_InitOnePhaseEditRsp later leaves out silent ones and
        // other types. The sum is therefore never too small for what it copies.
        CountBlock(sizeof(*pstBlock) + pstBlock->usLen, puiDataLen, pusBlockNum);
        if (IsAuto(*pstBlock))
            LogAuto(*pstBlock, "CFG count auto id 0x%x to datasize", "CFG count auto string [%s] to datasize");
        else
            bAny = true;
    }
    if (!bAny)
        CFG_DEBUG("There is no other infocode block on count datasize");
    return CFG_OK;
}

uint32_t CFG_CreateOnePhaseCommitRsp(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, uint32_t uiInfoCode,
                                     CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    uint32_t uiCommitLen = 0, uiEditLen = 0;
    CFG_CountCommitRspDataSize(pstCommit, &uiCommitLen, nullptr, pstLocal);
    CFG_CountEditInfoDataSize(pstCommit, &uiEditLen, nullptr, pstLocal);
    // Room for the stored blocks, the edit's blocks and the first block with its largest item.
    // This form has no time of change, so none is counted.
    Msg pstRsp(Create(pstContext->pMsg, uiCommitLen + uiEditLen + FIRST_BLOCK, pstLocal));
    if (!pstRsp)
        return CFG_ERR_CREATE_RSP_FAILED;
    if (uint32_t uiRet = CFG_InitOnePhaseCommitRsp(pstRsp.get(), pstContext, uiResult, uiInfoCode, pstLocal))
        return Fail(uiRet, "InitOnePhase");
    MarkCommitNow(pstRsp.get(), pstCommit->usSessionId);
    CFG_SetInfoCodeOpTypeForRspMsg(pstRsp.get(), pstLocal);
    *ppstRsp = pstRsp.release();
    return CFG_OK;
}

uint32_t CFG_InitOnePhaseCommitRsp(DMS_MSG *pstRsp, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult,
                                   uint32_t uiInfoCode, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    // The first block's place is fixed at the start, but what it says depends on all that follows.
    // It is filled in provisionally, skipped, and finished at the end through this pointer.
    CFG_INFO_BLOCK *pstFirst = BlockAt(pstRsp, HEAD);
    CFG_FillFirstInfoBlock(pstFirst, uiResult);
    uint32_t uiLen = HEAD + FIRST_BLOCK, uiItemNum = 0;
    uint16_t usBlockNum = 1;
    // The edit's blocks go before the commit's. If they fill the message, those already written
    // stay and the building goes on.
    if (pstCommit->pstEditRsp)
        CFG_InitOnePhaseEditRsp(pstRsp, pstCommit->pstEditRsp, &uiLen, &usBlockNum, &uiItemNum, pstLocal);
    // A lack of room is reported only; the answer goes out with the blocks that did fit.
    Report(CFG_InitOnePhaseCommitForADMRsp(pstRsp, pstCommit, &uiLen, &usBlockNum, &uiItemNum, pstLocal),
           "OnePhaseCommit");
    // Needs the final uiItemNum, so it has to follow both fillers.
    CFG_RefitFirstInfoBlock(pstFirst, pstCommit, uiResult, uiInfoCode, uiItemNum);
    CutToWritten(pstRsp, uiLen, usBlockNum);
    return CFG_OK;
}

void CFG_FillFirstInfoBlock(CFG_INFO_BLOCK *pstBlock, uint32_t uiResult)
{
    // Clears the room for the item as well. usLen covers that room from the start and is not
    // changed later, so an item that is never written reads as zeros and ucInfoCodeNum stays 0.
    memset(static_cast<void *>(pstBlock), 0, FIRST_BLOCK);
    *pstBlock = ResultBlock(uiResult, FIRST_BLOCK - INFO_HEAD);
}

uint32_t CFG_InitOnePhaseEditRsp(DMS_MSG *pstRsp, const DMS_MSG *pstEditRsp, uint32_t *puiLen, uint16_t *pusBlockNum,
                                 uint32_t *puiItemNum, CFG_LOCAL_DATA *)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    bool bAny = false;
    while (!CFG_GetNextBlock(pstEditRsp, &pstBlock) && pstBlock) {
        const bool bAuto = IsAuto(*pstBlock);
        // Only result blocks, hidden or not, that are long enough may be read as CFG_INFO_BLOCK.
        // The length is tested before SaysSomething looks inside.
        bool bInfo = (pstBlock->usType == CFG_BLOCK_RESULT || pstBlock->usType == CFG_BLOCK_HIDDEN_RESULT) &&
                     pstBlock->usLen >= sizeof(CFG_CFGI_RESULT);
        const auto *pstInfo = reinterpret_cast<const CFG_INFO_BLOCK *>(pstBlock);
        // Passed on are the numbers and names chosen by the system, and results that say
        // something. All other blocks of the edit are dropped.
        if (!bAuto && (!bInfo || !SaysSomething(*pstInfo)))
            continue;
        if (!Put(pstRsp, *puiLen, pstBlock, sizeof(*pstBlock) + pstBlock->usLen))
            return CFG_ERR_PARA_INVALID;
        ++*pusBlockNum;
        if (bAuto) {
            LogAuto(*pstBlock, "CFG add auto id 0x%x to one phase edit rsp",
                    "CFG add auto str [%s] to one phase edit rsp");
        } else {
            *puiItemNum += pstInfo->stResult.ucInfoCodeNum;
            bAny = true;
        }
    }
    if (!bAny)
        CFG_DEBUG("There is no other infocode block one phase edit rsp");
    return CFG_OK;
}

uint32_t CFG_InitOnePhaseCommitForADMRsp(DMS_MSG *pstRsp, const CFG_COMMIT_CONTEXT *pstCommit, uint32_t *puiLen,
                                         uint16_t *pusBlockNum, uint32_t *puiItemNum, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiRet = CFG_OK, uiSeenFailed = 0, uiSeenOther = 0;
    ForEachStored(pstCommit, [&](uint16_t usIndex, const CFG_INFO_BLOCK &stBlock) {
        // The leading block is written even when it is silent; the others need a code or an item.
        if (usIndex && !SaysSomething(stBlock))
            return true;
        uint32_t uiStart = *puiLen;
        const CFGI_INFOCODE_ITEM stRoom{}; // for the word of a command that failed without one
        // Such a block is copied without anything behind its result and followed by one empty
        // item. CFG_FillOneObjInfoBlock writes the word into it, so the room must be there before
        // that call.
        bool bNeedsWord = usIndex && stBlock.stResult.uiRetCode && !stBlock.stResult.ucInfoCodeNum;
        if (!Put(pstRsp, *puiLen, &stBlock, bNeedsWord ? INFO_HEAD : SizeOf(stBlock)) ||
            (bNeedsWord && !Put(pstRsp, *puiLen, stRoom))) {
            *puiLen = uiStart;
            uiRet = Fail(CFG_ERR_PARA_INVALID, "OnePhaseLen");
            return false;
        }
        CFG_INFO_BLOCK *pstCopy = BlockAt(pstRsp, uiStart);
        if (!usIndex) {
            // The leading block is passed on hidden, and its items are not added to *puiItemNum.
            // It cannot keep the first block from showing the result.
            pstCopy->stHead.usType = CFG_BLOCK_HIDDEN_RESULT;
        } else {
            CFG_DEBUG("pstInfoMsg->uiRetCode=%u, pstInfoMsg->ucInfoCodeNum==%u, pstInfoMsg->usAtomSeq=%u",
                      stBlock.stResult.uiRetCode, stBlock.stResult.ucInfoCodeNum, stBlock.stResult.usAtomSeq);
            pstCopy->stHead.usType = CFG_BLOCK_RESULT;
            // Must come before the items are counted, since it may raise a block's count from 0 to
            // 1. The two counters live for the whole walk, so repetitions are noticed across
            // blocks.
            CFG_FillOneObjInfoBlock(pstCopy, pstCommit->usSessionId, &uiSeenFailed, &uiSeenOther, pstLocal);
            *puiItemNum += pstCopy->stResult.ucInfoCodeNum;
        }
        ++*pusBlockNum;
        return true;
    });
    return uiRet;
}

uint32_t CFG_FillOneObjInfoBlock(CFG_INFO_BLOCK *pstBlock, uint16_t usSessionId, uint32_t *puiSeenFailed,
                                 uint32_t *puiSeenOther, CFG_LOCAL_DATA *)
{
    // Stays 0 if the lookup fails, and the block then goes out with 0 in place of its merge
    // number.
    uint16_t usCmdSeq = 0;
    Report(DEP_SessionGetCmdObjSeqByDimMergeID(usSessionId, pstBlock->stResult.usAtomSeq, &usCmdSeq), "GetCmdObj");
    pstBlock->stResult.usAtomSeq = usCmdSeq;

    // People need to read only once that some command has failed.
    auto HideRepeated = [&](uint32_t *puiSeen) {
        // The old value is tested: the first block finds 0 and stays visible, the second finds 1
        // and is hidden, as are all later ones.
        if ((*puiSeen)++)
            pstBlock->stHead.usType = CFG_BLOCK_HIDDEN_RESULT;
    };
    if (pstBlock->stResult.uiRetCode && !pstBlock->stResult.ucInfoCodeNum) {
        // Counts in the item whose room the caller has put behind the block.
        pstBlock->stHead.usLen = sizeof(CFG_CFGI_RESULT) + ITEM;
        WriteItem(pstBlock, CFG_INFO_CMD_FAILED_1STAGE);
        HideRepeated(puiSeenFailed);
    } else if (pstBlock->stResult.ucInfoCodeNum == 1 && pstBlock->stHead.usLen >= sizeof(CFG_CFGI_RESULT) + ITEM) {
        auto *pstItem = reinterpret_cast<CFGI_INFOCODE_ITEM *>(pstBlock + 1);
        // Only a block with this one item is reworded. Its repetitions are counted apart from
        // those of wordless failures, so one of each kind can stay visible.
        if (pstItem->uiInfoCode == INFO_APP_FAILED) {
            pstItem->uiInfoCode = INFO_APP_FAILED_1STAGE;
            HideRepeated(puiSeenOther);
        }
    }
    return CFG_OK;
}

void CFG_RefitFirstInfoBlock(CFG_INFO_BLOCK *pstBlock, const CFG_COMMIT_CONTEXT *pstCommit, uint32_t uiResult,
                             uint32_t uiInfoCode, uint32_t uiItemNum)
{
    // The cases exclude one another in this order: items from commands, the word of a one-stage
    // trial, then a plain failure. A plain success matches none and keeps its visible block with
    // result 0 and no item.
    if (uiItemNum)
        pstBlock->stHead.usType = CFG_BLOCK_HIDDEN_RESULT; // the commands say it themselves
    else if (pstCommit->usEffectMode == CFG_EFFECT_1STAGE && IsTrial(pstCommit) && IsWord(uiInfoCode))
        CFG_RefitOnePhaseTestRunRsp(pstBlock, pstCommit, uiResult, uiInfoCode);
    else if (uiResult)
        CFG_RefitOnePhaseRsp(pstBlock, uiResult);
}

void CFG_RefitOnePhaseRsp(CFG_INFO_BLOCK *pstBlock, uint32_t uiResult)
{
    // Safe to write in place because the first block was made with room for an item. A full disk
    // is named; every other failure gets the general word.
    WriteItem(pstBlock,
              uiResult == CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE ? CFG_INFO_CKP_NO_SPACE : CFG_INFO_CMD_FAILED_1STAGE);
}

void CFG_RefitOnePhaseTestRunRsp(CFG_INFO_BLOCK *pstBlock, const CFG_COMMIT_CONTEXT *pstCommit, uint32_t uiResult,
                                 uint32_t uiInfoCode)
{
    // The item and its optional number fit exactly into the room that FIRST_BLOCK keeps behind the
    // result.
    pstBlock->stResult.uiRetCode = uiResult;
    WriteTrialItem(pstBlock, pstCommit, uiInfoCode);
}

// ---- The answer of a refused commit check: the words of the one who refused

uint32_t CFG_CreateCommitChekRsp(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult, CFG_LOCAL_DATA *pstLocal,
                                 DMS_MSG **ppstRsp)
{
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    // With nothing stored there must still be room for the bare result block that
    // CFG_BuildCommitCheckRsp then writes.
    Msg pstRsp(Create(pstContext->pMsg, std::max<uint32_t>(pstCommit->usInfoBlockLen, INFO_HEAD), pstLocal));
    if (!pstRsp)
        return CFG_ERR_CREATE_RSP_FAILED;
    if (uint32_t uiRet = CFG_BuildCommitCheckRsp(pstRsp.get(), pstContext, uiResult, pstLocal))
        return Fail(uiRet, "BuildCheckRsp");
    CFG_SetInfoCodeOpTypeForRspMsg(pstRsp.get(), pstLocal);
    *ppstRsp = pstRsp.release();
    return CFG_OK;
}

uint32_t CFG_BuildCommitCheckRsp(DMS_MSG *pstRsp, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiResult,
                                 CFG_LOCAL_DATA *pstLocal)
{
    const CFG_COMMIT_CONTEXT *pstCommit = CommitContext(pstContext);
    uint32_t uiSender = CFG_CommMsgSendIdGet(pstContext->pMsg), uiLen = HEAD;
    bool bOwn = IsOwnId(uiSender, pstLocal);
    uint16_t usBlockNum = 0;
    ForEachStored(pstCommit, [&](uint16_t usIndex, const CFG_INFO_BLOCK &stBlock) {
        // The leading block is dropped only if others follow it. When it is the sole one it is all
        // there is to say, and it is sent.
        if (!usIndex && pstCommit->usInfoBlockNum > 1)
            return true; // our own, in front of the peer's
        uint32_t uiStart = uiLen;
        if (!Put(pstRsp, uiLen, &stBlock, SizeOf(stBlock)))
            return false;
        // The number refers to a record inside this component, so a foreign requester gets 0. A
        // request of our own keeps it.
        if (!bOwn)
            BlockAt(pstRsp, uiStart)->stResult.usAtomSeq = 0;
        ++usBlockNum;
        return true;
    });
    // Reached when no stored block was whole or none fitted. The agent then at least learns the
    // result.
    if (!usBlockNum) {
        Put(pstRsp, uiLen, ResultBlock(uiResult));
        usBlockNum = 1;
    }
    CutToWritten(pstRsp, uiLen, usBlockNum);
    return CFG_OK;
}

void CFG_SetInfoCodeOpTypeForRspMsg(DMS_MSG *pstRsp, CFG_LOCAL_DATA *)
{
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    while (!CFG_GetNextBlock(pstRsp, &pstBlock) && pstBlock) {
        uint16_t usType = pstBlock->usType;
        // Stored blocks come in with the type they were kept with. All become plain results here,
        // except those whose type carries a meaning of its own: a chosen number or name, the time,
        // and what is to stay hidden.
        if (usType != CFG_BLOCK_AUTO_ID && usType != CFG_BLOCK_AUTO_STR && usType != CFG_BLOCK_CHANGE_TIME &&
            usType != CFG_BLOCK_HIDDEN_RESULT)
            pstBlock->usType = CFG_BLOCK_RESULT;
    }
}

uint32_t SendCommitRsp(uint32_t uiReceiver, uint32_t uiOwner, DMS_MSG *pstRsp, CFG_LOCAL_DATA *pstLocal)
{
    // Callers may pass on the outcome of a failed creation unchecked; nothing is sent then.
    if (!pstRsp)
        return CFG_ERR_PARA_NULLPTR;
    // The sender has to be entered before the message is handed over for sending. The return value
    // is that of the send, after a failure has been reported.
    CfgiHead(pstRsp)->uiSenderId = uiOwner;
    return Report(CFG_MsgSend(uiReceiver, pstRsp, pstLocal), "MsgSend");
}
