// The objects of an edit and the order in which they are processed.
#include <algorithm>
#include <cstdlib>

#include "platform/depository/candidate_store.h"
#include "platform/depository/made_index.h"
#include "platform/depository/store.h"
#include "platform/model/command_block.h"

using namespace dep;

namespace
{

enum Attribute : uint32_t { FROM_DECOMPOSITION = 0x2 };
constexpr uint32_t FINISHED = 9;
constexpr uint32_t APPEND = 1; // flag and priority type of an iterator

// An object of a session, and the service locked as long as this exists.
class LockedObject
{
public:
    LockedObject(uint16_t sessionId, uint32_t id)
        : session_(sessionId), object_(session_ ? session_->pstCandidate->objects.Find(id) : nullptr)
    {
    }
    explicit operator bool() const { return object_ != nullptr; }
    ObjNode *operator->() const { return object_; }
    ObjNode &operator*() const { return *object_; }
    CFG_SESSION_CB &Session() const { return *session_; }
    DEP_CANDIDATE &Candidate() const { return *session_->pstCandidate; }
    uint32_t Failure() const { return session_ ? PLT_ERR_NOT_FOUND : session_.Failure(); }

private:
    LockedSession session_;
    ObjNode *object_;
};

template <class Change> uint32_t With(uint16_t usSessionId, uint32_t uiObjId, Change change)
{
    LockedObject object(usSessionId, uiObjId);
    if (!object)
        return object.Failure();
    change(*object);
    return PLT_OK;
}

// The value that `read` takes from the object, 0 without it.
template <class Read>
auto ValueOf(uint16_t usSessionId, uint32_t uiObjId, Read read) -> decltype(read(std::declval<ObjNode &>()))
{
    LockedObject object(usSessionId, uiObjId);
    return object ? read(*object) : decltype(read(*object)){};
}

// An edit of one class may make records of others on the way.
bool IsOf(const ObjNode &object, uint32_t uiCid)
{
    return object.pstBlock && object.pstBlock->uiClassId == uiCid;
}

// Whether the fields end where the block does. Some senders announce more fields than they
// write, so the length counts, and a rest too short for a field is filling.
bool FieldsFit(const DEP_OBJ_BLOCK &block)
{
    constexpr size_t FIELD_HEAD = 8;
    if (block.usLength < sizeof(block) - 4)
        return false;
    const uint8_t *field = reinterpret_cast<const uint8_t *>(&block + 1);
    size_t rest = block.usLength + 4 - sizeof(block);
    for (uint16_t i = 0; i < block.usFieldNum && rest >= FIELD_HEAD; ++i) {
        uint16_t usValue;
        memcpy(&usValue, field + 6, sizeof(usValue));
        if (usValue > rest - FIELD_HEAD)
            return false;
        field += FIELD_HEAD + usValue;
        rest -= FIELD_HEAD + usValue;
    }
    return true;
}

DEP_OBJ_BLOCK *CopyBlock(const DEP_OBJ_BLOCK &block)
{
    uint32_t uiSize = block.usLength + 4;
    void *pCopy = CMF_MallocInit(nullptr, uiSize, __FILE__, __LINE__);
    if (pCopy)
        memcpy(pCopy, &block, uiSize);
    return static_cast<DEP_OBJ_BLOCK *>(pCopy);
}

// Deletes an object with all below it, sons before their fathers.
void DeleteTree(DEP_CANDIDATE &candidate, ObjNode *top, VEC_VECTOR *pstDeleted)
{
    std::vector<ObjNode *> doomed;
    for (ObjNode *node = top; node; node = NextBelow(top, node)) {
        doomed.push_back(node);
        if (pstDeleted)
            VEC_VectorSet(pstDeleted, reinterpret_cast<void *>(static_cast<uintptr_t>(node->uiThisObjId)));
    }
    for (auto place = doomed.rbegin(); place != doomed.rend(); ++place) {
        ObjNode *node = *place;
        for (uint32_t uiAtomId : node->atoms)
            candidate.atoms.Remove(uiAtomId);
        if (ObjNode *root = candidate.objects.Find(node->uiRootObjId); root != node && root->pstIter)
            root->pstIter->Erase(node->uiThisObjId);
        if (candidate.lastCommand == node->uiThisObjId)
            candidate.lastCommand = 0;
        candidate.objects.Remove(node);
    }
}

} // namespace

// --- Creating, finding, deleting -------------------------------------------------------------

uint32_t DEP_ObjDepInsertObjByRole(uint16_t usSessionId, uint32_t uiFatherObjId, uint32_t,
                                   const DEP_OBJ_BLOCK *pstBlock, DEP_OBJ_ITER *pstIter, uint32_t *puiObjId,
                                   CFG_LOCAL_DATA *)
{
    std::unique_ptr<DEP_OBJ_ITER> iterator(pstIter);
    if (!puiObjId)
        return PLT_ERR_NULL;
    *puiObjId = 0;
    bool isRoot = uiFatherObjId == 0;
    if (isRoot ? !iterator : !pstBlock)
        return PLT_ERR_NULL;
    if (isRoot ? pstBlock != nullptr : !FieldsFit(*pstBlock))
        return PLT_ERR_ARGUMENT;

    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    ObjectTree &objects = session->pstCandidate->objects;
    ObjNode *father = objects.Find(uiFatherObjId);
    if (!isRoot && !father)
        return PLT_ERR_NOT_FOUND;

    if (PLT_MustFail(PLT_FAIL_ALLOC))
        return PLT_ERR_MEMORY;
    auto object = std::make_unique<ObjNode>();
    if (pstBlock && !(object->pstBlock = CopyBlock(*pstBlock)))
        return PLT_ERR_MEMORY;
    object->uiVrId = session->uiActVr;
    object->pstIter = iterator.release();
    ObjNode *node = objects.Add(std::move(object), father);
    DEP_OBJ_ITER *order = objects.Find(node->uiRootObjId)->pstIter;
    if (uint32_t uiRet = order->insert(order, node)) {
        objects.Remove(node);
        return uiRet;
    }
    session->uiMaxObjId = *puiObjId = node->uiThisObjId;
    return PLT_OK;
}

uint32_t DEP_ObjDepDeleteObjTree(uint16_t usSessionId, uint32_t uiKind, uint32_t uiObjId,
                                 const DEP_AGGRE_GROUP *pstGroup, void *pstDeletedVec, CFG_LOCAL_DATA *)
{
    enum Kind { GROUP = 2, BATCH = 3 };

    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    DEP_CANDIDATE &candidate = *session->pstCandidate;

    std::vector<uint32_t> tops;
    if (uiKind == GROUP && pstGroup) {
        tops.assign(pstGroup->puiCmdObjId, pstGroup->puiCmdObjId + pstGroup->uiCount);
    } else {
        tops.push_back(uiObjId);
        for (ObjNode *node = uiKind == BATCH ? candidate.objects.AtOrAfter(1) : nullptr; node;
             node = candidate.objects.AtOrAfter(node->uiThisObjId + 1)) {
            if (node->uiWellKnownObjId == uiObjId && uiObjId)
                tops.push_back(node->uiThisObjId);
        }
    }
    for (uint32_t uiTop : tops) {
        if (ObjNode *top = candidate.objects.Find(uiTop))
            DeleteTree(candidate, top, static_cast<VEC_VECTOR *>(pstDeletedVec));
    }
    return PLT_OK;
}

uint32_t DEP_ObjDepGetObjCB(uint16_t usSessionId, uint32_t uiObjId, DEP_OBJ_CB **ppstObj)
{
    if (!ppstObj)
        return PLT_ERR_NULL;
    LockedObject object(usSessionId, uiObjId);
    *ppstObj = object ? &*object : nullptr;
    return object ? PLT_OK : object.Failure();
}

uint32_t DEP_ObjCBGetThisObjRec(uint16_t usSessionId, uint32_t uiObjId, DEP_OBJ_CB *pstRec, CFG_LOCAL_DATA *)
{
    if (!pstRec)
        return PLT_ERR_NULL;
    *pstRec = {};
    return With(usSessionId, uiObjId, [&](ObjNode &object) { *pstRec = object; });
}

uint32_t DEP_ObjCBGetThisObj(uint16_t usSessionId, uint32_t uiObjId, DEP_OBJ_BLOCK **ppstBlock, CFG_LOCAL_DATA *)
{
    if (!ppstBlock)
        return PLT_ERR_NULL;
    *ppstBlock = nullptr;
    uint32_t uiRet = With(usSessionId, uiObjId, [&](ObjNode &object) { *ppstBlock = object.pstBlock; });
    return uiRet == PLT_OK && !*ppstBlock ? PLT_ERR_NOT_FOUND : uiRet;
}

DEP_OBJ_CB *DEP_ObjDepGetMinObjCBByCond(uint16_t usSessionId, uint32_t uiMinObjId)
{
    LockedSession session(usSessionId);
    return session ? session->pstCandidate->objects.AtOrAfter(uiMinObjId) : nullptr;
}

uint32_t DEP_SessionGetObjDep(uint16_t usSessionId, DEP_OBJ_DEP *pstDep)
{
    if (!pstDep)
        return PLT_ERR_NULL;
    *pstDep = {};
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    *pstDep = session->pstCandidate->objects.Table();
    return PLT_OK;
}

uint32_t DEP_ObjDepGetFatherIdByTransNum(uint16_t usSessionId, uint32_t uiTransNo, uint32_t *puiRootObjId,
                                         CFG_LOCAL_DATA *)
{
    if (!puiRootObjId)
        return PLT_ERR_NULL;
    *puiRootObjId = 0;
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    if (ObjNode *root = session->pstCandidate->objects.RootOfTransaction(uiTransNo))
        *puiRootObjId = root->uiThisObjId;
    return PLT_OK;
}

bool DEP_ObjDepIsLastTransNum(uint16_t usSessionId, uint32_t uiTransNo)
{
    LockedSession session(usSessionId);
    return session && session->pstCandidate->lastTransaction == uiTransNo;
}

// A request that goes on brings its block numbers again, so the latest command counts.
uint32_t DEP_ObjDepGetSrcObjByObjSeq(uint16_t usSessionId, uint32_t uiRootObjId, uint16_t usFatherBlockNo,
                                     DEP_OBJ_CB **ppstObj)
{
    if (!ppstObj)
        return PLT_ERR_NULL;
    *ppstObj = nullptr;
    LockedObject root(usSessionId, uiRootObjId);
    if (!root)
        return root.Failure();
    bool isGiven = usFatherBlockNo != 0 && usFatherBlockNo <= root->commands.size();
    *ppstObj = isGiven ? root.Candidate().objects.Find(root->commands[usFatherBlockNo - 1]) : nullptr;
    return *ppstObj ? PLT_OK : PLT_ERR_NOT_FOUND;
}

uint32_t DEP_SessionUpdateActiveVrToObjVr(uint32_t uiObjId, CFG_SESSION_CB *pstSession, CFG_LOCAL_DATA *)
{
    if (!pstSession)
        return PLT_ERR_NULL;
    Locked lock;
    const ObjNode *object = pstSession->pstCandidate ? pstSession->pstCandidate->objects.Find(uiObjId) : nullptr;
    if (!object)
        return PLT_ERR_ARGUMENT;
    pstSession->uiActVr = object->uiVrId;
    return PLT_OK;
}

// --- Attributes and marks ------------------------------------------------------------------------

uint32_t DEP_ObjDepSetAllLeafObjAttribute(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiMask, uint32_t *puiHasLeaf,
                                          CFG_LOCAL_DATA *)
{
    if (!puiHasLeaf)
        return PLT_ERR_NULL;
    *puiHasLeaf = 0;
    return With(usSessionId, uiObjId, [&](ObjNode &top) {
        for (ObjNode *node = NextBelow(&top, &top); node; node = NextBelow(&top, node)) {
            if (!node->uiIsLeafage)
                continue;
            node->uiAttribute |= uiMask;
            *puiHasLeaf = 1;
        }
    });
}

uint32_t DEP_SessionProcessObjAfterExecSpt(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiMask, uint32_t *puiState,
                                           uint32_t *puiFlag, uint8_t *pucFinished, uint32_t *puiNewObjId,
                                           CFG_LOCAL_DATA *)
{
    if (!puiState || !puiFlag || !pucFinished || !puiNewObjId)
        return PLT_ERR_NULL;
    *puiState = *puiFlag = *puiNewObjId = 0;
    *pucFinished = 0;
    return With(usSessionId, uiObjId, [&](ObjNode &top) {
        top.uiAttribute |= uiMask;
        for (ObjNode *node = NextBelow(&top, &top); node; node = NextBelow(&top, node)) {
            if (!node->uiIsLeafage)
                continue;
            if (!(node->uiAttribute & FROM_DECOMPOSITION) && !*puiNewObjId)
                *puiNewObjId = node->uiThisObjId;
            node->uiAttribute |= uiMask;
        }
        if (*puiNewObjId) {
            top.uiState = FINISHED;
            *puiFlag = 1;
            *pucFinished = 1;
        }
        *puiState = top.uiState;
    });
}

uint32_t DEP_CfgObjSetAttribute(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiMask, uint32_t uiValue,
                                CFG_LOCAL_DATA *)
{
    return With(usSessionId, uiObjId, [&](ObjNode &object) {
        object.uiAttribute = uiValue ? object.uiAttribute | uiMask : object.uiAttribute & ~uiMask;
    });
}

uint32_t DEP_CfgObjGetAttribute(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiMask, uint32_t *puiSet,
                                CFG_LOCAL_DATA *)
{
    if (!puiSet)
        return PLT_ERR_NULL;
    *puiSet = 0;
    return With(usSessionId, uiObjId, [&](ObjNode &object) { *puiSet = object.uiAttribute & uiMask; });
}

uint32_t DEP_CfgObjChkAttribute(CFG_LOCAL_DATA *, uint16_t usSessionId, uint32_t uiObjId, uint32_t uiMask)
{
    return ValueOf(usSessionId, uiObjId, [&](ObjNode &object) { return object.uiAttribute & uiMask; });
}

uint32_t DEP_CfgObjGetAttributeVal(CFG_LOCAL_DATA *, uint16_t usSessionId, uint32_t uiObjId)
{
    return ValueOf(usSessionId, uiObjId, [](ObjNode &object) { return object.uiAttribute; });
}

uint32_t DEP_CfgObjGetClassId(CFG_LOCAL_DATA *, uint16_t usSessionId, uint32_t uiObjId)
{
    return ValueOf(usSessionId, uiObjId,
                   [](ObjNode &object) { return object.pstBlock ? object.pstBlock->uiClassId : 0u; });
}

uint16_t DEP_CfgObjGetOptType(CFG_LOCAL_DATA *, uint16_t usSessionId, uint32_t uiObjId)
{
    return ValueOf(usSessionId, uiObjId,
                   [](ObjNode &object) { return object.pstBlock ? object.pstBlock->usOptType : uint16_t{}; });
}

uint32_t DEP_ObjGetRootObjId(CFG_LOCAL_DATA *, uint16_t usSessionId, uint32_t uiObjId)
{
    return ValueOf(usSessionId, uiObjId, [](ObjNode &object) { return object.uiRootObjId; });
}

uint32_t DEP_ObjGetCmdObjId(CFG_LOCAL_DATA *, uint16_t usSessionId, uint32_t uiObjId)
{
    return ValueOf(usSessionId, uiObjId, [](ObjNode &object) { return object.uiCmdObjId; });
}

uint32_t DEP_GetCmdObjIDByObjID(uint16_t usSessionId, uint32_t uiObjId)
{
    return DEP_ObjGetCmdObjId(nullptr, usSessionId, uiObjId);
}

uint32_t DEP_ObjGetParentObjId(CFG_LOCAL_DATA *, uint16_t usSessionId, uint32_t uiObjId)
{
    return ValueOf(usSessionId, uiObjId, [](ObjNode &object) { return object.uiFatherObjId; });
}

bool DEP_ObjIsLeaf(CFG_LOCAL_DATA *, uint16_t usSessionId, uint32_t uiObjId)
{
    return ValueOf(usSessionId, uiObjId, [](ObjNode &object) { return object.uiIsLeafage != 0; });
}

uint32_t DEP_ObjCBIsCmdObj(uint16_t usSessionId, uint32_t uiObjId, uint32_t *puiIsCmd, CFG_LOCAL_DATA *)
{
    if (!puiIsCmd)
        return PLT_ERR_NULL;
    *puiIsCmd = 0;
    return With(usSessionId, uiObjId, [&](ObjNode &object) { *puiIsCmd = object.uiCmdObjId == object.uiThisObjId; });
}

bool DEP_ObjCBIsDependentObj(uint16_t usSessionId, uint32_t uiObjId)
{
    return ValueOf(usSessionId, uiObjId, [](ObjNode &object) { return object.ucDependent != 0; });
}

uint32_t DEP_SetObjCBDependentFlag(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *)
{
    return With(usSessionId, uiObjId, [](ObjNode &object) { object.ucDependent = 1; });
}

bool DEP_ObjCBIsWellKnowObj(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *)
{
    return ValueOf(usSessionId, uiObjId, [](ObjNode &object) { return object.ucWellKnown != 0; });
}

uint32_t DEP_SetObjCBWellKnowFlag(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *)
{
    return With(usSessionId, uiObjId, [](ObjNode &object) {
        object.ucWellKnown = 1;
        object.uiWellKnownObjId = object.uiThisObjId;
    });
}

uint32_t DEP_ObjCBSetThisObjState(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiState, CFG_LOCAL_DATA *)
{
    return With(usSessionId, uiObjId, [&](ObjNode &object) { object.uiState = uiState; });
}

uint32_t DEP_ObjCBSetTransNum(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiTransNo, CFG_LOCAL_DATA *)
{
    LockedObject object(usSessionId, uiObjId);
    if (!object)
        return object.Failure();
    if (object->father)
        return PLT_ERR_ARGUMENT;
    DEP_CANDIDATE &candidate = object.Candidate();
    candidate.objects.SetTransaction(*object, uiTransNo);
    candidate.lastTransaction = uiTransNo;
    candidate.lastEditNull = false;
    return PLT_OK;
}

uint32_t DEP_ObjCBSetCmdSeqAndFartherBlockNo(uint16_t usSessionId, uint32_t uiObjId, uint16_t usCmdSeq,
                                             uint16_t usFatherBlockNo, CFG_LOCAL_DATA *)
{
    return With(usSessionId, uiObjId, [&](ObjNode &object) {
        object.usCmdObjSeq = usCmdSeq;
        object.usFatherBlockNo = usFatherBlockNo;
        if (!object.father || object.father->father)
            return; // no command
        std::vector<uint32_t> &commands = object.father->commands;
        commands.resize(std::max<size_t>(commands.size(), usCmdSeq + 1u));
        commands[usCmdSeq] = object.uiThisObjId;
    });
}

uint32_t DEP_ObjCBSetClearFieldObj(uint16_t usSessionId, uint32_t uiObjId, DEP_OBJ_BLOCK *pstClearBlock,
                                   CFG_LOCAL_DATA *)
{
    if (!pstClearBlock)
        return PLT_ERR_NULL;
    return With(usSessionId, uiObjId, [&](ObjNode &object) {
        free(object.pstClearBlock);
        object.pstClearBlock = pstClearBlock;
    });
}

bool DEP_PreDecomposeIsCompositeFieldExist(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal)
{
    DEP_OBJ_BLOCK *block = nullptr;
    return DEP_ObjCBGetThisObj(usSessionId, uiObjId, &block, pstLocal) == PLT_OK && model::ListField(*block);
}

// --- Order of processing ---------------------------------------------------------------------------

DEP_OBJ_ITER *DEP_ObjIterConstruct(uint32_t, uint32_t, DEP_ITER_INSERT pfnInsert)
{
    if (PLT_MustFail(PLT_FAIL_ALLOC))
        return nullptr;
    return new DEP_OBJ_ITER(pfnInsert ? pfnInsert : DEP_ObjIterInsertObj);
}

uint32_t DEP_ObjIterInsertObj(DEP_OBJ_ITER *pstIter, DEP_OBJ_CB *pstObj)
{
    if (!pstIter || !pstObj)
        return PLT_ERR_NULL;
    Locked lock;
    const ObjNode *object = static_cast<ObjNode *>(pstObj);
    uint32_t uiBehind = 0;
    if (!(pstIter->flags & APPEND) && pstIter->priority != APPEND && object->father) {
        const ObjNode *last = object->before ? object->before : object->father;
        while (last != object->father && last->lastSon)
            last = last->lastSon;
        uiBehind = last->uiThisObjId;
    }
    pstIter->Insert(object->uiThisObjId, uiBehind);
    return PLT_OK;
}

void DEP_ObjIterBitFlagSet(DEP_OBJ_ITER *pstIter, uint32_t uiFlag)
{
    Locked lock;
    if (pstIter)
        pstIter->flags |= uiFlag;
}

void DEP_ObjIterSetPriType(DEP_OBJ_ITER *pstIter, uint32_t uiPriType)
{
    Locked lock;
    if (pstIter)
        pstIter->priority = uiPriType;
}

void DEP_ObjIterResetPriType(DEP_OBJ_ITER *pstIter)
{
    DEP_ObjIterSetPriType(pstIter, 0);
}

uint32_t DEP_ObjIterSelectNext(DEP_OBJ_ITER *pstIter)
{
    Locked lock;
    if (!pstIter)
        return 0;
    auto next = pstIter->selected == pstIter->order.end() ? pstIter->order.begin() : std::next(pstIter->selected);
    if (next == pstIter->order.end())
        return 0;
    pstIter->selected = next;
    return *next;
}

uint32_t DEP_ObjIterSelectThis(DEP_OBJ_ITER *pstIter)
{
    Locked lock;
    return pstIter && pstIter->selected != pstIter->order.end() ? *pstIter->selected : 0;
}

uint32_t DEP_ObjIterFirst(DEP_OBJ_ITER *pstIter)
{
    Locked lock;
    return pstIter && !pstIter->order.empty() ? pstIter->order.front() : 0;
}

uint32_t DEP_ObjIterNext(DEP_OBJ_ITER *pstIter, uint32_t uiObjId)
{
    Locked lock;
    if (!pstIter)
        return 0;
    auto found = pstIter->places.find(uiObjId);
    if (found == pstIter->places.end())
        return 0;
    auto next = std::next(found->second);
    return next == pstIter->order.end() ? 0 : *next;
}

void DEP_ObjIterLock(DEP_OBJ_ITER *)
{
    if (g_pstDepLib)
        KEL_MutexLock(g_pstDepLib->hMutex);
}

void DEP_ObjIterUnLock(DEP_OBJ_ITER *)
{
    if (g_pstDepLib)
        PLT_MutexUnlock(g_pstDepLib->hMutex);
}

DEP_OBJ_ITER *DEP_ObjCBGetThisObjIG(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *)
{
    LockedObject object(usSessionId, uiObjId);
    return object ? object.Candidate().objects.Find(object->uiRootObjId)->pstIter : nullptr;
}

// --- The records that objects have made -------------------------------------------------------

uint32_t PLT_IndexMadeBy(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiCid)
{
    return ValueOf(usSessionId, uiObjId, [&](ObjNode &object) { return IsOf(object, uiCid) ? object.index : 0; });
}

void PLT_NoteIndexMadeBy(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiCid, uint32_t uiIndex)
{
    With(usSessionId, uiObjId, [&](ObjNode &object) { object.index = IsOf(object, uiCid) ? uiIndex : object.index; });
}

bool PLT_IsIndexMadeByEdit(uint16_t usSessionId, uint32_t uiCid, uint32_t uiIndex)
{
    LockedSession session(usSessionId);
    if (!session)
        return false;
    const ObjectTree &objects = session->pstCandidate->objects;
    const ObjNode *object = objects.AtOrAfter(1);
    while (object && !(object->index == uiIndex && IsOf(*object, uiCid)))
        object = objects.AtOrAfter(object->uiThisObjId + 1);
    return object != nullptr;
}
