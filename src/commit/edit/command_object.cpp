/*
 * Turns the blocks of an edit request into command objects in the session's object tree and
 * prepares them for editing. CFG_AllocFatherObj makes the root with its iterator;
 * CFG_CycleProcessObjs then parses the blocks beneath that root and starts the first object the
 * iterator yields. CFG_EDIT_CONTEXT carries the object at hand, its command number and its list of
 * virtual systems from step to step. Further functions ask the ECM peer to process an object, read
 * its answer, write an object into the configuration, and delete objects together with their rows
 * in the edit database.
 */
#include "commit/edit/command_object.h"

#include <algorithm>
#include <memory>
#include <utility>

#include "commit/edit/edit_flow.h"
#include "commit/edit/edit_response.h"
#include "commit/edit/edit_rollback.h"
#include "commit/edit/edit_trace.h"
#include "debug/trace/inner_config_trace.h"
#include "debug/trace/mass_log.h"
#include "frame/failure.h"
#include "frame/peer/peer_selection.h"
#include "frame/state/perf_trace.h"
#include "platform/log/trace_record.h"
#include "query/action.h"
#include "session/candidate.h"
#include "session/session.h"
#include "vs/right.h"

namespace
{

constexpr uint32_t ITERATOR_KIND = 1, ITERATOR_NODE = 8, ITERATOR_FLAG = 1;
constexpr uint32_t CLASS_KIND_MASK = 0xE000, CLASS_DEPENDENT = 0x4000;
constexpr uint32_t FIELD_WELLKNOWN = 2, FIELD_OBJECT = 1; // of the edit database's table of atoms
// The length in a block counts the bytes after this head, so a whole block has BLOCK_HEAD plus
// that length.
constexpr uint32_t BLOCK_HEAD = sizeof(CFG_CFGI_BLOCK);

// Operations that mean "remove": what is not there is no failure.
struct Removal {
    // The operation as it arrives, and the one put in its place in the stored object.
    uint16_t usOptType, usStored;
};
// 188 is stored as 6, which is also a batch operation, and 183 as 2, which is not.
constexpr Removal REMOVALS[] = {{188, 6}, {183, 2}};
constexpr uint16_t BATCH_OPERATIONS[] = {6, 187, 32};

bool IsBatch(uint16_t usOptType)
{
    return std::ranges::find(BATCH_OPERATIONS, usOptType) != std::end(BATCH_OPERATIONS);
}

// Fields of a command block that lie within it; stops at the first that does not.
struct FieldWalk {
    // Needs a block that can be read directly as a DEP_OBJ_BLOCK, such as an aligned copy. Check
    // runs at once, so even the first field is tested before it is used.
    explicit FieldWalk(const DEP_OBJ_BLOCK &stBlock)
        : pucBlock(reinterpret_cast<const uint8_t *>(&stBlock)), uiEnd(BLOCK_HEAD + stBlock.usLength),
          uiLeft(stBlock.usFieldNum)
    {
        Check();
    }
    explicit operator bool() const { return uiLeft != 0; }
    // Allowed only while the walk is true, because the step is as long as the current field says.
    void operator++()
    {
        uiPlace += sizeof(stField) + stField.usLen;
        --uiLeft;
        Check();
    }

    const uint8_t *pucBlock;
    // uiPlace is the offset of the current field from the start of the block. uiLeft counts the
    // current field and those after it, which CFG_ParseClearFieldObj uses as the field count of
    // the part it cuts off.
    uint32_t uiEnd, uiLeft, uiPlace = sizeof(DEP_OBJ_BLOCK);
    CFG_CMD_FIELD stField{};

private:
    void Check()
    {
        // The field's head must fit before its length can be read, and then the value must fit as
        // well. If either does not, uiLeft becomes 0 and the walk ends.
        if (uiPlace + sizeof(stField) > uiEnd)
            uiLeft = 0;
        if (uiLeft == 0)
            return;
        // Fields follow each other without padding, so their heads may lie at any address and are
        // copied out.
        memcpy(&stField, pucBlock + uiPlace, sizeof(stField));
        if (uiPlace + sizeof(stField) + stField.usLen > uiEnd)
            uiLeft = 0;
    }
};

// Allocated as bytes because the fields follow the structure. The result is empty if there is no
// memory.
Block<DEP_OBJ_BLOCK> NewCmdBlock(const CFG_LOCAL_DATA *pstLocal, uint32_t uiSize)
{
    return Block<DEP_OBJ_BLOCK>(reinterpret_cast<DEP_OBJ_BLOCK *>(NewBlock<uint8_t>(pstLocal, uiSize)));
}

// Commands that belong together. The group may have begun in the session's last request.
class Aggregation
{
public:
    // Looks up the group that holds the last command of the session's previous request; pstGroup
    // is null if there is none.
    explicit Aggregation(uint16_t usSessionId)
        : usSessionId(usSessionId), uiLastObjId(DEP_GetSessionLastCmdObjId(usSessionId)),
          pstGroup(DEP_AggreBlockSearchCmdIdGroup(usSessionId, uiLastObjId))
    {
    }

    // A flagged command joins the one before it. With 7 unflagged and 8 and 9 flagged, 8 opens a
    // group, puts 7 into it and then itself, and 9 is added. An unflagged 10 closes the group, and
    // a flagged 11 would open a new one with 10 and 11.
    uint32_t Add(const CFG_CMD_OBJ &stCmd, bool bFirst, const CFG_LOCAL_DATA *pstLocal)
    {
        uint32_t uiPrevious = std::exchange(uiLastObjId, stCmd.uiObjId);
        if (!stCmd.ucAggregate) {
            // If the first command of a request stands alone, nothing continues the earlier groups
            // and the session's record of them is destroyed.
            if (bFirst)
                DEP_AggreBlockCmdIdInfoDestroy(usSessionId);
            pstGroup = nullptr;
            return CFG_OK;
        }
        if (!pstGroup) {
            pstGroup = DEP_AggreBlockNewCmdIdGroup(usSessionId);
            if (!pstGroup)
                return Fail(CFG_ERR_MALLOC_FAILED, "NewCmdIdGroup");
            // Zero means that no command came before. The flag is then logged as wrong, but the
            // group still starts with the current command.
            if (uiPrevious) {
                DEP_AggreBlockInsertCmdId(pstGroup, uiPrevious);
            } else {
                Note("PreObjIdInvalid");
                SSP_DiagLog(pstLocal->ThisCid, CFG_LOG_COMP_MSG,
                            "[Aggregation block flag set invalid, curobjid:%u , ssid:%u ]", stCmd.uiObjId, usSessionId);
            }
        }
        return DEP_AggreBlockInsertCmdId(pstGroup, stCmd.uiObjId);
    }
    // Kept apart from Add so that a request that fails halfway does not change what the next one
    // continues from.
    void Keep() const { DEP_SetSessionLastCmdObjId(usSessionId, uiLastObjId); }

private:
    uint16_t usSessionId;
    uint32_t uiLastObjId;
    DEP_AGGRE_GROUP *pstGroup;
};

// The failure of a request that never came to a command.
uint32_t Refuse(uint32_t uiRet, const char *szItem, CFG_WAIT_MSG_BUF *pstContext, CFG_LOCAL_DATA *pstLocal)
{
    NoteRequestFailure(pstContext, uiRet, pstLocal);
    return Fail(uiRet, szItem);
}

// Selects the first object through the root's iterator, loads it into the edit context and starts
// its editing. Failures up to that point refuse the request; a failure of the editing itself leads
// to a rollback.
uint32_t StartFirstObj(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiRootObjId, CFG_EDIT_CONTEXT *pstEdit,
                       uint32_t *puiFinished, CFG_LOCAL_DATA *pstLocal)
{
    uint16_t usSessionId = pstContext->usSessionId;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Refuse(uiRet, "GetSession", pstContext, pstLocal);
    DEP_OBJ_ITER *pstIter = DEP_ObjCBGetThisObjIG(usSessionId, uiRootObjId, pstLocal);
    if (!pstIter)
        return Refuse(CFG_ERR_IG_NOT_EXIST, "GetThisObjIG", pstContext, pstLocal);
    DEP_ObjIterResetPriType(pstIter);
    uint32_t uiObjId = DEP_ObjIterSelectNext(pstIter);
    // Zero means that the iterator has nothing to offer, although the request did have blocks.
    if (!uiObjId)
        return Refuse(CFG_ERR_IG_CURSOR_NOT_NULL, "ObjIterReset", pstContext, pstLocal);
    if (IsModelTraced())
        MIMLIB_VTRACE_OutProcObjFmt(usSessionId, uiObjId, pstLocal);
    if (uint32_t uiRet = CFG_SetCfgEditContext(pstSession, uiObjId, pstEdit, pstLocal))
        return Refuse(uiRet, "ObjIterReset", pstContext, pstLocal);

    uint32_t uiRet;
    {
        // The inner braces end the span right after this call, so the rollback below is not
        // measured with it.
        PerfSpan span(pstLocal, CFG_PERF_EDIT_OBJ);
        uiRet = CfgSOPObjEditConfigInit(pstContext, pstEdit, uiObjId, pstIter, puiFinished, pstLocal);
    }
    if (uiRet == CFG_OK)
        return CFG_OK;
    *puiFinished = 0;
    // The cause is stored in the message context before the rollback starts. If the rollback gets
    // under way the function returns CFG_OK with *puiFinished at 0, so the caller does not take
    // the request for refused or finished.
    CFG_SetInfoCode2MsgContext(pstContext, pstEdit, uiRet, pstLocal);
    uiRet = CFG_StartEditConfigRollBack(pstContext, pstEdit, uiRet, pstLocal);
    return uiRet ? Refuse(uiRet, "ObjIterReset", pstContext, pstLocal) : CFG_OK;
}

// Finds the first virtual system whose flag, chosen by pucDone, is still 0. The caller runs the
// script there and marks it with CFG_DepSetScriptFlag; when *puiFound stays 0 they are all done,
// and *puiVrID is not written.
uint32_t FindIdleVr(const CFG_EDIT_CONTEXT *pstEdit, uint8_t CFG_EDIT_VR::*pucDone, uint32_t *puiFound,
                    uint32_t *puiVrID)
{
    *puiFound = 0;
    const CFG_EDIT_VR *pstVr = pstEdit->pstVrArray;
    if (!pstVr)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstArray");
    // Each entry carries the length of the list, so the count can be taken from the first one.
    for (uint32_t uiLeft = pstVr->usNum; uiLeft; --uiLeft, ++pstVr) {
        if (pstVr->*pucDone)
            continue;
        *puiFound = 1;
        *puiVrID = pstVr->uiVrId;
        break;
    }
    return CFG_OK;
}

// Rows of the edit database that belong to an object.
void DeleteAtomRows(uint16_t usSessionId, uint32_t uiField, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiCdbId = CFG_DB_NONE, uiDbId = CFG_DB_NONE;
    if (DEP_SessionGetEditDBID(usSessionId, &uiCdbId, &uiDbId) || uiDbId == CFG_DB_NONE)
        return; // only few sessions have one
    uint32_t uiRet = MIM_EDITDB_DeleteAtomOpTblBySpecField(uiCdbId, uiDbId, uiField, uiObjId, pstLocal);
    CFG_DEBUG("Delete atom-optbl objid(%u), ret=0x%x", uiObjId, uiRet);
}

// The deletion may take further objects along, so their ids are collected in a vector and the rows
// of each are removed afterwards.
uint32_t DeleteWellKnown(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal)
{
    constexpr uint32_t CAPACITY = 32;
    VEC_VECTOR *pstDeleted = VEC_VectorInit_F(CAPACITY, __FILE__, __LINE__);
    if (!pstDeleted)
        return Fail(CFG_ERR_MALLOC_FAILED, "VectorInit");
    uint32_t uiRet =
        DEP_ObjDepDeleteObjTree(usSessionId, CFG_DEL_DEP_WELLKNOWN, uiObjId, nullptr, pstDeleted, pstLocal);
    // The vector holds ids stored as pointer values, not addresses; they must not be dereferenced.
    // Empty places are skipped.
    for (uint32_t n = 0; n < pstDeleted->uiActive; ++n)
        if (auto uiDeleted = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(pstDeleted->ppvIndex[n])))
            DeleteAtomRows(usSessionId, FIELD_WELLKNOWN, uiDeleted, pstLocal);
    // Freed on the way out whatever the deletion returned, and the result is that of the deletion.
    VEC_VectorFree_F(pstDeleted, __FILE__, __LINE__);
    return uiRet;
}

} // namespace

// ---- From a request to objects

uint32_t CFG_CycleProcessObjs(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint32_t uiRootObjId,
                              CFG_EDIT_CONTEXT *pstEdit, CFG_LOCAL_DATA *pstLocal, uint32_t *puiFinished)
{
    // A request without blocks is finished at once and successful. Otherwise the blocks are all
    // parsed before the first object is started, so a bad block stops the request before any of it
    // is edited.
    if (!pstMsg || !pstContext || !pstEdit || !puiFinished)
        return Fail(CFG_ERR_PARA_NULLPTR, "CycleProcess");
    *puiFinished = CfgiHead(pstMsg)->usBlockNum == 0;
    if (*puiFinished)
        return CFG_OK;
    uint32_t uiRet = CFG_ParseCmdObjAll(pstContext->usSessionId, pstMsg, uiRootObjId, pstEdit, pstLocal, puiFinished);
    // StartFirstObj records its failures itself; those of the parser have to be recorded here.
    if (uiRet)
        Refuse(uiRet, "ParseCmdObj", pstContext, pstLocal);
    else
        uiRet = StartFirstObj(pstContext, uiRootObjId, pstEdit, puiFinished, pstLocal);
    if (uiRet)
        CMF_InsertDebugInfo(CFG_DBG_TYPE_EDIT_ERROR, pstMsg, uiRet, reinterpret_cast<uintptr_t>(pstEdit));
    return uiRet;
}

uint32_t CFG_ParseCmdObjAll(uint16_t usSessionId, const DMS_MSG *pstMsg, uint32_t uiRootObjId, CFG_EDIT_CONTEXT *,
                            CFG_LOCAL_DATA *pstLocal, uint32_t *)
{
    const CFG_SESSION_CB *pstSession = DEP_GetSessionCB(usSessionId);
    if (!pstSession)
        return Fail(CFG_ERR_SESSION_IS_NOT_EXIST, "GetSession");
    // Ids above the present maximum belong to this request. If the maximum is 40, its commands
    // start at 41, and that border is what the cleanup goes by.
    const uint32_t uiFirstObjId = pstSession->uiMaxObjId + 1;
    Aggregation group(usSessionId);
    CFG_UpdateMsgSeq(pstLocal);
    CFG_CMD_OBJ stCmd{};
    bool bIndependent = false;
    CFG_CFGI_BLOCK *pstBlock = nullptr;
    // Ends early without an error if the message holds fewer blocks than its head announces.
    // uiIndex becomes the sequence number of the command.
    for (uint32_t uiIndex = 0; uiIndex < CfgiHead(pstMsg)->usBlockNum; ++uiIndex) {
        uint32_t uiRet = CFG_GetNextBlock(pstMsg, &pstBlock);
        if (uiRet)
            Fail(uiRet, "GetBlockMsg");
        else if (!pstBlock)
            break;
        if (uiRet == CFG_OK)
            uiRet = CFG_ParseCmdObj(usSessionId, uiRootObjId, pstBlock, uiIndex, &stCmd, pstLocal);
        if (uiRet == CFG_OK)
            uiRet = group.Add(stCmd, uiIndex == 0, pstLocal);
        // One bad block undoes the whole request: objects from uiFirstObjId on are deleted,
        // including one that CFG_ParseCmdObj had inserted before it failed. The loop stops when a
        // deletion fails, because the same object would be found again and again.
        if (uiRet) {
            // Earlier requests of the same transaction number have their commands under this root, too.
            while (const DEP_OBJ_CB *pstObj = DEP_ObjDepGetMinObjCBByCond(usSessionId, uiFirstObjId))
                if (DEP_ObjDepDeleteObjTree(usSessionId, CFG_DEL_DEP_CMD, pstObj->uiThisObjId, nullptr, nullptr,
                                            pstLocal))
                    break;
            return uiRet;
        }
        bIndependent = bIndependent || !stCmd.ucDependent;
    }
    group.Keep();
    // The transfer comes before the new id is set below, and is made when at least one command of
    // the request was independent.
    if (bIndependent)
        DEP_TransferCursorDependCmdObjId(usSessionId);
    // stCmd still describes the last block, so the cursor is set only if the request ends with a
    // dependent command.
    if (stCmd.ucDependent)
        DEP_SetSessionCurCursorDependCmdObjId(usSessionId, stCmd.uiObjId);
    return CFG_OK;
}

// Checks a block, inserts it and marks the new object. An error after the insertion leaves the
// object in the tree, and CFG_ParseCmdObjAll clears it away. *pstCmd is filled only on success.
uint32_t CFG_ParseCmdObj(uint16_t usSessionId, uint32_t uiRootObjId, const CFG_CFGI_BLOCK *pstBlock, uint32_t uiIndex,
                         CFG_CMD_OBJ *pstCmd, CFG_LOCAL_DATA *pstLocal)
{
    *pstCmd = {};
    // The block must hold the full command head before that is copied out of it.
    if (BLOCK_HEAD + pstBlock->usLen < sizeof(DEP_OBJ_BLOCK))
        return Fail(CFG_ERR_COMPMSG_INVALID, "CmdBlockLen");
    auto *pstObjBlock = reinterpret_cast<const DEP_OBJ_BLOCK *>(pstBlock);
    DEP_OBJ_BLOCK stHead;
    memcpy(&stHead, pstObjBlock, sizeof(stHead)); // it may begin at any address
    // Tested before the insertion, so a command without the right leaves no object behind.
    if (!MayConfigure(usSessionId, stHead.uiClassId, pstLocal))
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "ClassRight");
    uint32_t uiObjId = 0;
    if (uint32_t uiRet = CFG_InsertCmdObj2Dep(pstObjBlock, usSessionId, uiRootObjId, &uiObjId, pstLocal))
        return Fail(uiRet, "DepInsertCmd");

    for (const Removal &stRemoval : REMOVALS) {
        if (stHead.usOptType != stRemoval.usOptType)
            continue;
        DEP_OBJ_BLOCK *pstStored = nullptr;
        if (uint32_t uiRet = DEP_ObjCBGetThisObj(usSessionId, uiObjId, &pstStored, pstLocal))
            return Fail(uiRet, "DepGetThis");
        // Both the stored object and the local head are changed. An incoming 188 thus counts as 6
        // in the tests below and is treated as a batch operation.
        pstStored->usOptType = stHead.usOptType = stRemoval.usStored;
        DEP_CfgObjSetAttribute(usSessionId, uiObjId, CFG_OBJ_ATTR_OPER, 1, pstLocal);
        break;
    }
    if (IsModelTraced())
        MIMLIB_VTRACE_OutObjInfoFmt(usSessionId, uiObjId, 0, 0, 0, 0, pstLocal);
    // The index starts at 0 within the request; CFG_SetCfgEditContext adds 1 to get the command
    // number.
    if (uint32_t uiRet = DEP_ObjCBSetCmdSeqAndFartherBlockNo(usSessionId, uiObjId, static_cast<uint16_t>(uiIndex),
                                                             stHead.usFatherBlockNo, pstLocal))
        return Fail(uiRet, "SetCmdSeq");
    if (IsBatch(stHead.usOptType)) {
        CFG_DEBUG("Receive a batch operation block. Session=0x%x, uiCmdObjId=%u, usOptype=0x%x, ucReserved=0x%x",
                  usSessionId, uiObjId, stHead.usOptType, stHead.ucFlags);
        DEP_SetObjCBWellKnowFlag(usSessionId, uiObjId, pstLocal);
    }
    bool bDependent = stHead.ucFlags & CFG_CMDFLAG_DEPENDENT;
    if (bDependent) {
        if (!CFG_IsDependentObjValid(usSessionId, uiObjId, &stHead, stHead.uiClassId))
            return Fail(CFG_ERR_PARA_INVALID, "invalidDepObj");
        DEP_SetObjCBDependentFlag(usSessionId, uiObjId, pstLocal);
    }
    *pstCmd = {uiObjId, stHead.usOptType, (stHead.ucFlags & CFG_CMDFLAG_AGGREGATE) != 0, bDependent};
    return CFG_OK;
}

bool CFG_IsDependentObjValid(uint16_t, uint32_t, const DEP_OBJ_BLOCK *pstBlock, uint32_t uiClassId)
{
    // Class 0x4123 masked with 0xE000 gives 0x4000 and may be dependent; 0x6123 gives 0x6000 and
    // may not. For a batch operation the class does not matter.
    return IsBatch(pstBlock->usOptType) || (uiClassId & CLASS_KIND_MASK) == CLASS_DEPENDENT;
}

// A block with the clear flag is split first: the ordinary fields are inserted as the command, and
// the fields to clear are attached to the same object afterwards. The split works on a copy, since
// the block in the request must stay unchanged.
uint32_t CFG_InsertCmdObj2Dep(const DEP_OBJ_BLOCK *pstBlock, uint16_t usSessionId, uint32_t uiRootObjId,
                              uint32_t *puiObjId, CFG_LOCAL_DATA *pstLocal)
{
    DEP_OBJ_BLOCK stHead;
    memcpy(&stHead, pstBlock, sizeof(stHead));
    Block<DEP_OBJ_BLOCK> copy, clear;
    if (stHead.ucFlags & CFG_CMDFLAG_CLEAR) {
        uint32_t uiSize = BLOCK_HEAD + stHead.usLength;
        copy = NewCmdBlock(pstLocal, uiSize);
        if (!copy)
            return Fail(CFG_ERR_MALLOC_FAILED, "ParseClearField");
        memcpy(copy.get(), pstBlock, uiSize);
        DEP_OBJ_BLOCK *pstClear = nullptr;
        if (uint32_t uiRet = CFG_ParseClearFieldObj(copy.get(), &pstClear, pstLocal))
            return Fail(uiRet, "ParseClearField");
        clear.reset(pstClear);
        pstBlock = copy.get();
    }
    if (uint32_t uiRet = DEP_ObjDepInsertObjByRole(usSessionId, uiRootObjId, 0, pstBlock, nullptr, puiObjId, pstLocal))
        return uiRet;
    // Empty when the flag was not set, and also when it was set but no field carried the mark.
    if (!clear)
        return CFG_OK;
    if (uint32_t uiRet = DEP_ObjCBSetClearFieldObj(usSessionId, *puiObjId, clear.get(), pstLocal))
        return Fail(uiRet, "DepSetClearField");
    // The tree has taken the clear block over, so it must not be freed here. Until that call
    // succeeds it is still ours and goes with the Block.
    clear.release();
    return CFG_OK;
}

// Cuts the block at the first field marked for clearing. That field and everything behind it move
// to a new block, which the caller owns, so marked fields must come last. *ppstClear stays null if
// there is nothing to cut.
uint32_t CFG_ParseClearFieldObj(DEP_OBJ_BLOCK *pstBlockCopy, DEP_OBJ_BLOCK **ppstClear, CFG_LOCAL_DATA *pstLocal)
{
    *ppstClear = nullptr;
    if (!(pstBlockCopy->ucFlags & CFG_CMDFLAG_CLEAR))
        return CFG_OK;
    CFG_DEBUG("Cfg obj block have clear field,(cid = 0x%x, objseq = %u, fidnum=%u)", pstBlockCopy->uiClassId,
              pstBlockCopy->usObjSeq, pstBlockCopy->usFieldNum);
    FieldWalk field(*pstBlockCopy);
    while (field && !(field.stField.ucFlags & CFG_CMDFIELD_CLEAR))
        ++field;
    if (!field)
        return CFG_OK;
    // If the field begins at offset 60 of a block that ends at 100, 40 bytes move and the
    // shortened copy ends at 60.
    uint32_t uiMoved = field.uiEnd - field.uiPlace;
    auto *pstClear = NewCmdBlock(pstLocal, sizeof(DEP_OBJ_BLOCK) + uiMoved).release();
    if (!pstClear)
        return Fail(CFG_ERR_MALLOC_FAILED, "ClearField");
    *pstClear = *pstBlockCopy;
    // The new block gets the head, copied while it was still unchanged, and then its own length
    // and field count. With five fields of which the third is the first marked one, uiLeft is 3:
    // three fields move and two stay.
    pstClear->usLength = static_cast<uint16_t>(sizeof(DEP_OBJ_BLOCK) - BLOCK_HEAD + uiMoved);
    pstClear->usFieldNum = static_cast<uint16_t>(field.uiLeft);
    memcpy(pstClear + 1, field.pucBlock + field.uiPlace, uiMoved);
    // Shortening comes last, because the lines above still need the old content.
    pstBlockCopy->usLength = static_cast<uint16_t>(field.uiPlace - BLOCK_HEAD);
    pstBlockCopy->usFieldNum = static_cast<uint16_t>(pstBlockCopy->usFieldNum - field.uiLeft);
    CFG_DEBUG("find clear field(%u), cmdobjfidnum=%u.", field.stField.usFieldId, pstBlockCopy->usFieldNum);
    *ppstClear = pstClear;
    return CFG_OK;
}

// Makes the object under which the commands of a request are inserted. It has no block of its own,
// only the iterator that later yields the commands. The id in *puiRootObjId is of use only after
// CFG_OK.
uint32_t CFG_AllocFatherObj(uint16_t usSessionId, uint32_t uiTransNo, uint32_t uiIterFlag, uint32_t *puiRootObjId,
                            CFG_LOCAL_DATA *pstLocal)
{
    DEP_OBJ_ITER *pstIter = DEP_ObjIterConstruct(ITERATOR_KIND, ITERATOR_NODE, DEP_ObjIterInsertObj);
    if (!pstIter)
        return Fail(CFG_ERR_BEGAIN_IG_FAILED, "ObjIter");
    if (uiIterFlag)
        DEP_ObjIterBitFlagSet(pstIter, ITERATOR_FLAG);
    // The root owns the iterator from here on, also after a failure.
    if (uint32_t uiRet = DEP_ObjDepInsertObjByRole(usSessionId, 0, 0, nullptr, pstIter, puiRootObjId, pstLocal))
        return Fail(uiRet, "DepInsertObj");
    // szItem names the step at work, so that both failures can share the cleanup below.
    const char *szItem = "SetCmdTransNum";
    uint32_t uiRet = DEP_ObjCBSetTransNum(usSessionId, *puiRootObjId, uiTransNo, pstLocal);
    if (uiRet == CFG_OK) {
        szItem = "DepSetThis";
        uiRet = DEP_ObjCBSetThisObjState(usSessionId, *puiRootObjId, CFG_OBJ_STATE_FINISHED, pstLocal);
    }
    if (uiRet == CFG_OK)
        return CFG_OK;
    // Deleting with the root kind also rolls back the session's edit database.
    CFG_DeleteDepData(usSessionId, CFG_DEL_DEP_ROOT, *puiRootObjId, nullptr, pstLocal);
    return Fail(uiRet, szItem);
}

void CFG_UpdateMsgSeq(CFG_LOCAL_DATA *pstLocal)
{
    uint32_t &uiSeq = pstLocal->stCommit.uiEditMsgSeq;
    // After the highest value the count goes on with 1, so stepping never yields 0.
    uiSeq = uiSeq == UINT32_MAX ? 1 : uiSeq + 1;
}

// ---- The object at hand

uint32_t CFG_SetCfgEditContext(CFG_SESSION_CB *pstSession, uint32_t uiObjId, CFG_EDIT_CONTEXT *pstEdit,
                               CFG_LOCAL_DATA *pstLocal)
{
    DEP_OBJ_CB &stObj = pstEdit->stCurObj;
    if (uint32_t uiRet = DEP_ObjCBGetThisObjRec(pstSession->usSsnId, uiObjId, &stObj, pstLocal))
        return Fail(uiRet, "GetThisObj");
    pstEdit->uiCurObjId = uiObjId;
    // Only an object directly below the root sets the command number; one deeper down keeps the
    // number of the command being worked on. The first block has sequence 0 and becomes command 1.
    if (stObj.uiFatherObjId == pstEdit->uiRootObjId)
        pstEdit->usCmdNum = static_cast<uint16_t>(stObj.usCmdObjSeq + 1);
    // An object without a block leaves the type of the previous one in place.
    if (stObj.pstBlock)
        pstEdit->usEcmBlockType = stObj.pstBlock->usOptType;
    if (uint32_t uiRet = DEP_SessionUpdateActiveVrToObjVr(uiObjId, pstSession, pstLocal))
        return Fail(uiRet, "DepUpdateActive");
    CFG_EDIT_VR *pstVrArray = nullptr;
    if (uint32_t uiRet = CFG_DepCreateVrListHandleByObj(uiObjId, pstSession, &pstVrArray, pstLocal))
        return Fail(uiRet, "DepCreateVr");
    CFG_DEBUG("[DEL-VR]CycleProcessObjs. One Obj Begin. Obj ID == %d\r\n", uiObjId);
    // The old list is freed only after the new one exists. If an earlier step fails, the context
    // keeps a valid list.
    FreeBlock(std::exchange(pstEdit->pstVrArray, pstVrArray));
    // The list has just been replaced, so no entry of it is being worked on yet.
    pstEdit->uiCurVrId = CFG_EDIT_NO_VR;
    return CFG_OK;
}

// The caller owns the list it gets and must free it; CFG_SetCfgEditContext does so when the next
// object replaces it.
uint32_t CFG_DepCreateVrListHandleByObj(uint32_t uiObjId, CFG_SESSION_CB *pstSession, CFG_EDIT_VR **ppstVrArray,
                                        CFG_LOCAL_DATA *pstLocal)
{
    *ppstVrArray = nullptr;
    uint32_t uiNum = 0, *puiVrId = nullptr;
    if (uint32_t uiRet = CMF_GetEnvVrListByObjId(pstSession->usSsnId, uiObjId, &uiNum, &puiVrId, pstLocal))
        return Fail(uiRet, "GetEnvVrList");
    // Takes over the ids, so they are freed on every way out.
    Block<uint32_t> list(puiVrId);
    DEP_OBJ_CB *pstObj = nullptr;
    if (uint32_t uiRet = DEP_ObjDepGetObjCB(pstSession->usSsnId, uiObjId, &pstObj))
        return Fail(uiRet, "ObjCBGet");
    // Without a list it concerns its own virtual system.
    *ppstVrArray =
        CFG_DepCreateScriptVrList(pstSession->usSsnId, uiNum ? uiNum : 1, uiNum ? puiVrId : &pstObj->uiVrId, pstLocal);
    return *ppstVrArray ? CFG_OK : Fail(CFG_ERR_MALLOC_FAILED, "pstVrArray");
}

CFG_EDIT_VR *CFG_DepCreateScriptVrList(uint16_t, uint32_t uiNum, const uint32_t *puiVrId, CFG_LOCAL_DATA *pstLocal)
{
    // The count is kept in 16 bits in each entry, which sets the upper limit. An empty list is
    // refused, because readers take the count from the first entry.
    if (uiNum == 0 || uiNum > UINT16_MAX) {
        Fail(CFG_ERR_PARA_INVALID, "uiVrNum");
        return nullptr;
    }
    auto *pstArray = NewBlock<CFG_EDIT_VR>(pstLocal, uiNum);
    // The flags for both scripts start at 0, so each virtual system still has them to do. Without
    // memory the loop is skipped and null is returned.
    for (uint32_t n = 0; pstArray && n < uiNum; ++n)
        pstArray[n] = {.uiVrId = puiVrId[n], .usNum = static_cast<uint16_t>(uiNum)};
    return pstArray;
}

// Marks the script before or after editing as done, or not done, for the virtual system in
// uiCurVrId.
uint32_t CFG_DepSetScriptFlag(CFG_SESSION_CB *, CFG_EDIT_CONTEXT *pstEdit, uint32_t uiScriptType, uint8_t ucValue,
                              CFG_LOCAL_DATA *)
{
    if (uiScriptType != CFG_SCRIPT_BEFORE && uiScriptType != CFG_SCRIPT_AFTER)
        return Fail(CFG_ERR_PARA_INVALID, "enScriptType");
    CFG_EDIT_VR *pstVr = pstEdit->pstVrArray;
    if (!pstVr)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstArray");
    for (uint32_t uiLeft = pstVr->usNum; uiLeft; --uiLeft, ++pstVr) {
        if (pstVr->uiVrId != pstEdit->uiCurVrId)
            continue;
        (uiScriptType == CFG_SCRIPT_BEFORE ? pstVr->ucBeforeDone : pstVr->ucAfterDone) = ucValue;
        return CFG_OK;
    }
    // A current virtual system that is not in the list is noted but is no failure.
    Note("DepSetScript", pstEdit->uiCurVrId);
    return CFG_OK;
}

uint32_t CFG_DepGetIdleVrExecuteBefore(CFG_EDIT_CONTEXT *pstEdit, uint32_t *puiFound, uint32_t *puiVrID,
                                       CFG_LOCAL_DATA *)
{
    return FindIdleVr(pstEdit, &CFG_EDIT_VR::ucBeforeDone, puiFound, puiVrID);
}

uint32_t CFG_DepGetIdleVsExecuteAfter(CFG_EDIT_CONTEXT *pstEdit, uint32_t *puiFound, uint32_t *puiVrID,
                                      CFG_LOCAL_DATA *)
{
    return FindIdleVr(pstEdit, &CFG_EDIT_VR::ucAfterDone, puiFound, puiVrID);
}

// ---- The ECM peer

uint32_t CFG_NotifyEcmProcessObj(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiPhase, CFG_LOCAL_DATA *pstLocal)
{
    // The state changes only after the request has gone out, so a failed send leaves the session
    // in the state it had.
    if (uint32_t uiRet = CFG_SendProcessObjReq2ECM(pstContext, uiPhase, pstLocal))
        return Fail(uiRet, "SendProcess");
    return Report(CFG_UpdateSessionState(pstContext->usSessionId, CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE, pstLocal),
                  "UpdateSession");
}

// Builds a message with exactly one block, which names the phase and the object. For a job the
// object id is 0.
uint32_t CFG_SendProcessObjReq2ECM(CFG_WAIT_MSG_BUF *pstContext, uint32_t uiPhase, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_EDIT_CONTEXT &stEdit = *EditOf(pstContext);
    constexpr uint32_t LENGTH = sizeof(CFG_PROCESS_OBJ_BLOCK);
    uint16_t usSessionId = pstContext->usSessionId;
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    // msg owns the message until it is sent, so the early returns free it.
    Msg msg(CFG_MsgAlloc(&pstLocal->ThisCid, pstContext->uiTransNo, CFG_INTF_SMP, CFG_SUBINTF_CFG, LENGTH));
    if (!msg)
        return Fail(CFG_ERR_CREATE_RSP_FAILED, "MsgAlloc");
    CFG_CFGI_MSG_HDR &stHead = *CfgiHead(msg.get());
    stHead.ucMsgType = CFG_CFGI_EDIT_CONFIG;
    stHead.usSessionId = usSessionId;
    stHead.uiSenderId = pstLocal->ThisCid;
    stHead.usBlockNum = 1;
    stHead.usTransType = CFG_EDIT_MODE_STOP;
    stHead.usDataLen = LENGTH;
    CFG_SetConfigChgFlowIdBySession(usSessionId, msg.get());
    CFG_PROCESS_OBJ_BLOCK stBlock = {.uiPhase = uiPhase, .uiObjId = stEdit.uiJobFlag ? 0 : stEdit.uiCurObjId};
    stBlock.stHead.usType = stEdit.usEcmBlockType;
    stBlock.stHead.usLen = LENGTH - BLOCK_HEAD;
    // The block lies directly behind the message head, and its own length leaves out BLOCK_HEAD as
    // usual.
    memcpy(&stHead + 1, &stBlock, LENGTH);

    CMF_UpdateDebugInfo(CFG_DBG_TYPE_INNER_CONFIG, msg.get(), CFG_INNER_STEP_ECM_BEGIN, 0);
    uint32_t uiReceiver = CFG_ECMSLT_Select(usSessionId, CFG_CFGI_EDIT_CONFIG, pstLocal);
    CFG_SetLoadConfigBitFlag(pstContext->pMsg, msg.get(), pstLocal);
    // The message is given away here. Everything that writes to it or reads it must come before
    // this line.
    return CFG_MsgSend(uiReceiver, msg.release(), pstLocal);
}

// Keeps two results apart: the return value says whether the answer could be processed, and
// *puiResult is what the peer reported. A failure of the peer therefore still returns CFG_OK.
uint32_t CFG_ParseDecomposeResult(DMS_MSG *pstMsg, CFG_WAIT_MSG_BUF *pstContext, uint32_t *puiResult,
                                  CFG_LOCAL_DATA *pstLocal)
{
    if (!pstMsg || !EditOf(pstContext) || !puiResult)
        return Fail(CFG_ERR_PARA_NULLPTR, "ParseDecompose");
    CFG_EDIT_CONTEXT &stEdit = *EditOf(pstContext);
    CFG_CFGI_BLOCK *pstFirst = nullptr;
    CFG_GetNextBlock(pstMsg, &pstFirst);
    // The first block may bring a text or an id for the edit context. Other types are passed over,
    // and an id block that is too short is ignored.
    if (pstFirst && pstFirst->usType == CFG_BLOCK_AUTO_STR) {
        auto *szText = reinterpret_cast<const char *>(pstFirst + 1);
        if (strncpy_s(stEdit.szAutoStr, sizeof(stEdit.szAutoStr), szText, pstFirst->usLen))
            Note("AutoStrncpy");
        CFG_DEBUG("CFG add auto str [%s] to edit context", stEdit.szAutoStr);
    } else if (pstFirst && pstFirst->usType == CFG_BLOCK_AUTO_ID && pstFirst->usLen >= sizeof(stEdit.uiAutoId)) {
        memcpy(&stEdit.uiAutoId, pstFirst + 1, sizeof(stEdit.uiAutoId));
        CFG_DEBUG("CFG add auto id 0x%x to edit context", stEdit.uiAutoId);
    }
    if (CFG_INFO_BLOCK *pstInfo = FindInfoBlock(pstMsg)) {
        // The peer's own sequence is replaced with the command number, so the information points
        // to the right command of the request.
        pstInfo->stResult.usAtomSeq = stEdit.usCmdNum;
        if (uint32_t uiRet = CFG_InsertInfoCode2List(pstInfo, pstContext, pstLocal))
            return Fail(uiRet, "InsertInfo");
    }
    *puiResult = CFG_GetMessageResult(pstMsg);
    if (*puiResult)
        Fail(*puiResult, "GetMsgResult");
    return CFG_OK;
}

// ---- Writing and deleting

uint32_t CFG_ConfigObjMsgProcess(CFG_EDIT_CONTEXT *pstEdit, uint16_t usSessionId, uint32_t uiObjId,
                                 CFG_LOCAL_DATA *pstLocal)
{
    CFG_TRACE(pstLocal, CFG_TRACE_DETAIL, "%s", ObjText(pstLocal, usSessionId, uiObjId).szText);
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    DEP_OBJ_CB *pstObj = nullptr;
    if (uint32_t uiRet = DEP_ObjDepGetObjCB(usSessionId, uiObjId, &pstObj))
        return Fail(uiRet, "DepGetThis");
    // The write runs with the object's virtual system as the active one. The session's own is set
    // again below, also after a failed write, so that the next step does not work on the wrong
    // one.
    if (uint32_t uiRet = DEP_SessionSetActiveVrId(pstSession, pstObj->uiVrId, pstLocal))
        return Fail(uiRet, "SetActiveVr");
    CFG_DEBUG("[DEL-VR]CFG_ConfigObjMsgProcess. uiVrID == %d\r\n", pstObj->uiVrId);
    uint32_t uiRet = CMF_ConfigObjMsgProcess(&pstEdit->stClassRelMap, pstSession, uiObjId,
                                             reinterpret_cast<const CFG_CFGI_BLOCK *>(pstObj->pstBlock), pstLocal);
    if (uiRet == CFG_ERR_MEMORY_HIGH)
        CFG_Eventlog_HighMemoryCausedConfigFail(pstLocal);
    if (uiRet)
        Fail(uiRet, "ConfigObjMsg");
    uint32_t uiBack = DEP_SessionSetActiveVrIdBySessId(usSessionId, pstSession->uiVrId, pstLocal);
    // The error of the write comes first; one from switching back is returned only if the write
    // succeeded.
    return uiRet ? uiRet : uiBack;
}

uint32_t CFG_IsComplexObj(const DEP_OBJ_BLOCK *pstBlock, uint8_t *pucComplex, CFG_LOCAL_DATA *pstLocal)
{
    return Report(CMF_IsComplexCmd(reinterpret_cast<const CFG_CFGI_BLOCK *>(pstBlock), pucComplex, pstLocal),
                  "IsComplexCmd");
}

uint32_t CFG_DeleteDepData(uint16_t usSessionId, uint32_t uiKind, uint32_t uiObjId, const DEP_AGGRE_GROUP *pstGroup,
                           CFG_LOCAL_DATA *pstLocal)
{
    // This kind needs to know which objects were deleted along with the given one, so it has its
    // own way of collecting them.
    if (uiKind == CFG_DEL_DEP_WELLKNOWN)
        return DeleteWellKnown(usSessionId, uiObjId, pstLocal);
    // The rows in the edit database are removed below even if this fails, and the caller gets this
    // result. pstGroup is read again afterwards, so it must stay valid over the call.
    uint32_t uiRet = DEP_ObjDepDeleteObjTree(usSessionId, uiKind, uiObjId, pstGroup, nullptr, pstLocal);
    switch (uiKind) {
    case CFG_DEL_DEP_ROOT:
        // With the root the whole request goes, so the session's edit database is rolled back
        // instead of being cleared row by row.
        DEP_EDITDB_RollbackCDBForSession(usSessionId, pstLocal);
        break;
    case CFG_DEL_DEP_CMD:
        DeleteAtomRows(usSessionId, FIELD_OBJECT, uiObjId, pstLocal);
        break;
    case CFG_DEL_DEP_GROUP:
        // A group has rows for each of its commands. Without a group the loop does nothing.
        for (uint32_t n = 0; pstGroup && n < pstGroup->uiCount; ++n)
            DeleteAtomRows(usSessionId, FIELD_OBJECT, pstGroup->puiCmdObjId[n], pstLocal);
        break;
    default:
        CFG_DEBUG("no match condtype.");
    }
    CFG_DEBUG("delete dep and atomOpTbl, condtype(%u), sess(%u), condobjid(%u),ret = 0x%x", uiKind, usSessionId,
              uiObjId, uiRet);
    return uiRet;
}
