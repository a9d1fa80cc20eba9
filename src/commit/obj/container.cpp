// The record hangs in three structures: for each edit a tree of its objects (parents and sons), an
// index of the same objects by number, and for each session the steps of all its edits in order.
// The steps lie inside the objects, so an edit's tree lives as long as its session's entry.
#include "commit/obj/container.h"

#include <algorithm>
#include <utility>

#include "commit/edit/edit_trace.h"
#include "frame/failure.h"
#include "frame/list.h"

// Filled by CfgSopDbgFuncReg and read by CfgSopDbgDiagGet. A slot is null until something
// registers for it.
CFG_DIAG_FN *g_apfCfgSopDiagArr[6];

// Pairs of command and slot. The slot can't be worked out from the command number: 122 to 125 take
// slots 1 to 4, but 121 takes slot 5.
const CFG_SOP_DIAG_MAP g_auiCfgSopDiagMapping[6] = {{120, 0}, {122, 1}, {123, 2}, {124, 3}, {125, 4}, {121, 5}};

namespace
{

// Both numbers are widened to int before the subtraction, so the difference lies between -65535
// and 65535 and can't overflow.
int32_t CompareSession(const void *pvA, const void *pvB)
{
    return *static_cast<const uint16_t *>(pvA) - *static_cast<const uint16_t *>(pvB);
}

// The trees read the key at this offset inside the record itself, so a key must not change while
// its record is in the tree.
constexpr KEL_AVL3_INFO BY_SESSION = {CompareSession, offsetof(CFG_OBJ_CONT_SESS, usSessionId)};
constexpr KEL_AVL3_INFO BY_OBJECT = {SMP_CompareUint32, offsetof(CFG_OBJ_CONT_NODE, ObjId)};

CFG_OBJ_CONT *Container(const CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal->stCommit.stObjEdit.pstContainer;
}

// Works for the root object as well, since that is a CFG_OBJ_CONT_NODE inside its
// CFG_OBJ_CONT_ROOT. Any node met in a tree walk can therefore be turned back into its object.
CFG_OBJ_CONT_NODE *NodeOf(PUB_TREE_SNODE *pstFamily)
{
    return reinterpret_cast<CFG_OBJ_CONT_NODE *>(reinterpret_cast<uint8_t *>(pstFamily) -
                                                 offsetof(CFG_OBJ_CONT_NODE, stFamily));
}

const CFG_OBJ_CONT_HIST &HistOf(const DLL_NODE *pstNode)
{
    return *reinterpret_cast<const CFG_OBJ_CONT_HIST *>(reinterpret_cast<const uint8_t *>(pstNode) -
                                                        offsetof(CFG_OBJ_CONT_HIST, stNode));
}

// ---- Memory: every block is counted.

template <class T> T *New(CFG_LOCAL_DATA *pstLocal, CFG_OBJ_CONT *pstCont)
{
    // Callers fill in only some of the fields and count on the rest being zero.
    auto *pstNew = static_cast<T *>(PubMalloc(pstLocal->stCommit.stObjEdit.uiPubMemId, sizeof(T), __FILE__, __LINE__));
    // Nothing is counted for a failed allocation, nor without a container, which is the case only
    // while the container itself is being made.
    if (pstNew && pstCont) {
        pstCont->memSize += sizeof(T);
        ++pstCont->memNum;
    }
    return pstNew;
}

// T must be the type the block was made with, or memSize drifts away from what is really in use.
template <class T> void Delete(CFG_OBJ_CONT &stCont, T *pstOld)
{
    stCont.memSize -= sizeof(T);
    --stCont.memNum;
    PubFree(pstOld, __FILE__, __LINE__);
}

// ---- Sessions

CFG_OBJ_CONT_SESS *FindSession(CFG_OBJ_CONT *pstCont, uint16_t usSessionId)
{
    if (!pstCont)
        return nullptr;
    // Remembers the last session found, as the hooks tend to ask for the same one many times in a
    // row. A miss stores null, which forces a new search next time, so a session created after a
    // miss is found without touching this field.
    if (!pstCont->pstLastFound || pstCont->pstLastFound->usSessionId != usSessionId)
        pstCont->pstLastFound =
            static_cast<CFG_OBJ_CONT_SESS *>(KEL_AVL3_Find(&pstCont->stSessIndex, &usSessionId, &BY_SESSION));
    return pstCont->pstLastFound;
}

CFG_OBJ_CONT_SESS *FirstSession(const CFG_OBJ_CONT &stCont)
{
    return static_cast<CFG_OBJ_CONT_SESS *>(KEL_AVL3_First(&stCont.stSessIndex, &BY_SESSION));
}
CFG_OBJ_CONT_SESS *NextSession(const CFG_OBJ_CONT &stCont, const CFG_OBJ_CONT_SESS *pstSess)
{
    return static_cast<CFG_OBJ_CONT_SESS *>(KEL_AVL3_Next(&stCont.stSessIndex, pstSess, &BY_SESSION));
}

CFG_OBJ_CONT_SESS *CreateSession(CFG_LOCAL_DATA *pstLocal, CFG_OBJ_CONT &stCont, uint16_t usSessionId)
{
    CFG_TRACE(pstLocal, CFG_TRACE_CONTAINER, "Create SessId %u", usSessionId);
    auto *pstSess = New<CFG_OBJ_CONT_SESS>(pstLocal, &stCont);
    if (!pstSess)
        return nullptr;
    pstSess->usSessionId = usSessionId;
    PLT_ListInit(&pstSess->stSaved);
    PLT_ListInit(&pstSess->stHist);
    // A result other than zero means the record didn't get into the tree, so it is given back
    // here.
    if (KEL_AVL3_Insert_Or_Find(&stCont.stSessIndex, pstSess, &BY_SESSION)) {
        Delete(stCont, pstSess);
        return nullptr;
    }
    return pstSess;
}

// ---- Objects and their steps

uint32_t PackedNow()
{
    QEB_SYSTIME stNow;
    QEB_SystimeGet(&stNow);
    // Packs day, hour, minute, second and millisecond into 5, 5, 6, 6 and 10 bits, 32 in all. Day
    // 3 at 04:05:06.007 becomes 0x19051807. Month and year are not kept.
    return uint32_t{stNow.ucDay} << 27 | uint32_t{stNow.ucHour} << 22 | uint32_t{stNow.ucMinute} << 16 |
           uint32_t{stNow.ucSecond} << 10 | stNow.uiMillSec;
}

void Record(CFG_OBJ_CONT_SESS &stSess, CFG_OBJ_CONT_NODE &stNode, uint16_t usAttr, const char *szStep)
{
    // An object keeps its first CFG_OBJ_CONT_HIST_NUM steps; later ones are dropped and use up no
    // sequence number.
    if (stNode.ucHistNum >= CFG_OBJ_CONT_HIST_NUM)
        return;
    CFG_OBJ_CONT_HIST &stHist = stNode.astHist[stNode.ucHistNum++];
    // The way back from a step to its object, which CfgObjContSessionInfoShow needs because it
    // walks the steps and not the tree.
    stHist.pstOwner = &stNode;
    stHist.usAttr = usAttr;
    // Only the pointer is kept, so the text must live as long as the record, as a function name
    // does.
    stHist.szStep = szStep;
    // Counted for the session and not for the object, so the numbers give one order over all its
    // objects and edits.
    stHist.uiSeq = stSess.uiHistSeq++;
    stHist.uiTime = PackedNow();
    PLT_ListAddTail(&stSess.stHist, &stHist.stNode);
}

// The lowest eight bits as text, the highest of them first: 5 gives 00000101. A 16-bit value takes
// two of these, the first shifted right by 8. The ninth character stays zero and ends the string.
struct Bits8 {
    explicit Bits8(uint32_t uiValue)
    {
        for (int n = 0; n < 8; ++n)
            szText[n] = uiValue >> (7 - n) & 1 ? '1' : '0';
    }
    char szText[9] = {};
};

uint16_t Attributes(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId)
{
    return static_cast<uint16_t>(DEP_CfgObjGetAttributeVal(pstLocal, usSessionId, uiObjId));
}

CFG_OBJ_CONT_NODE *FindNode(const CFG_OBJ_CONT_ROOT &stRoot, uint32_t uiObjId)
{
    return static_cast<CFG_OBJ_CONT_NODE *>(KEL_AVL3_Find(&stRoot.stIndex, &uiObjId, &BY_OBJECT));
}

// False when memory is short; then the node is nowhere.
bool InitNode(CFG_LOCAL_DATA *pstLocal, CFG_OBJ_CONT_SESS &stSess, CFG_OBJ_CONT_NODE &stNode, const DEP_OBJ_CB &stObj,
              const char *szStep)
{
    stNode.ObjId = stObj.uiThisObjId;
    stNode.ParentObjId = stObj.uiFatherObjId;
    stNode.RootObjId = stObj.uiRootObjId;
    stNode.CmdObj = stObj.uiCmdObjId;
    stNode.Cid = DEP_CfgObjGetClassId(pstLocal, stSess.usSessionId, stNode.ObjId);
    // The index comes first because it can fail. A step recorded before that would stay in the
    // session's list after the caller had freed the node.
    if (KEL_AVL3_Insert_Or_Find(&stSess.pstCurrent->stIndex, &stNode, &BY_OBJECT))
        return false;
    uint16_t usAttr = Attributes(pstLocal, stSess.usSessionId, stNode.ObjId);
    CFG_TRACE(pstLocal, CFG_TRACE_CONTAINER, "Ori Obj:<%u,%u> Attr:%s Seq:%u, pFunc:%s", stSess.usSessionId,
              stNode.ObjId, Bits8(usAttr).szText, stSess.uiHistSeq, szStep);
    Record(stSess, stNode, usAttr, szStep);
    return true;
}

void AddSubObj(CFG_LOCAL_DATA *pstLocal, CFG_OBJ_CONT &stCont, CFG_OBJ_CONT_SESS &stSess, const DEP_OBJ_CB &stObj,
               uint32_t uiExciteObjId, const char *szStep)
{
    CFG_OBJ_CONT_ROOT &stRoot = *stSess.pstCurrent;
    CFG_TRACE(pstLocal, CFG_TRACE_CONTAINER, "Add SubObjId %u for Parent %u", stObj.uiThisObjId, stObj.uiFatherObjId);
    CFG_TRACE(pstLocal, CFG_TRACE_CONTAINER, "Add SubObj <%u,%u>", stSess.usSessionId, stObj.uiThisObjId);
    // An object whose father isn't in the record is left out, as there is nowhere in the tree to
    // hang it.
    CFG_OBJ_CONT_NODE *pstParent = FindNode(stRoot, stObj.uiFatherObjId);
    auto *pstNode = pstParent ? New<CFG_OBJ_CONT_NODE>(pstLocal, &stCont) : nullptr;
    if (!pstNode)
        return;
    // The node is in no structure at this point, so freeing it is enough.
    if (!InitNode(pstLocal, stSess, *pstNode, stObj, szStep))
        return Delete(stCont, pstNode);
    pstNode->ExciteObjId = uiExciteObjId;
    PUB_TREE_SNODE &stFamily = pstParent->stFamily;
    // Joined as the last son, so sons stand in the order in which they were added; DestroyNode
    // builds on this chain.
    pstNode->stFamily.pstParent = &stFamily;
    (stFamily.pstLastSon ? stFamily.pstLastSon->pstNext : stFamily.pstFirstSon) = &pstNode->stFamily;
    stFamily.pstLastSon = &pstNode->stFamily;
    // Counts the objects below the root; the root itself is not included.
    ++stRoot.ObjCnt;
    ++pstParent->SonCnt;
}

// Adds what the depository has between two objects (the last one included) and the record not.
void AddObjs(CFG_LOCAL_DATA *pstLocal, CFG_OBJ_CONT_SESS &stSess, const DEP_OBJ_DEP &stDep, uint32_t uiFirst,
             uint32_t uiLast, uint32_t uiExciteObjId, const char *szStep)
{
    CFG_OBJ_CONT_ROOT &stRoot = *stSess.pstCurrent;
    // Goes upwards, so that a father with a lower number is in the record before its sons look for
    // it. The second bound is what ends the loop for UINT32_MAX: from 4 with 7 objects it takes 4,
    // 5 and 6.
    for (uint32_t uiObjId = uiFirst; uiObjId <= uiLast && uiObjId < stDep.uiObjNum; ++uiObjId) {
        const DEP_OBJ_CB *pstObj = stDep.ppstObj[uiObjId];
        // Numbers may be unused, and objects from earlier calls are passed over, so ranges may
        // overlap.
        if (!pstObj || FindNode(stRoot, uiObjId))
            continue;
        // Father 0 marks a root object.
        if (pstObj->uiFatherObjId != 0) {
            AddSubObj(pstLocal, *Container(pstLocal), stSess, *pstObj, uiExciteObjId, szStep);
        } else if (!stRoot.uiRootIndexed) {
            CFG_TRACE(pstLocal, CFG_TRACE_CONTAINER, "Add RootObj %u", uiObjId);
            // The root object lies inside the edit's own record and needs no block. The flag is
            // set only if it got into the index, since DestroyRoot takes it out again on the
            // strength of that.
            stRoot.uiRootIndexed = InitNode(pstLocal, stSess, stRoot.stRoot, *pstObj, szStep);
        } else {
            // An edit's record has room for one root; a second is reported and not added.
            ReportAssert(pstLocal, stSess.usSessionId, uiObjId, CFG_ERR_PARA_INVALID);
        }
    }
}

// ---- Destroying

void DestroyNode(CFG_OBJ_CONT &stCont, CFG_OBJ_CONT_ROOT &stRoot, CFG_OBJ_CONT_NODE *pstNode)
{
    // Expects a node that has no sons left and is the first son of its father. It leaves the index
    // while its key can still be read.
    KEL_AVL3_Delete(&stRoot.stIndex, pstNode, &BY_OBJECT);
    // Sons go from the first to the last.
    PUB_TREE_SNODE &stParent = *pstNode->stFamily.pstParent;
    // The next brother moves up to be the first son. When there is none, the last-son pointer must
    // go too, or it would point at the freed node.
    stParent.pstFirstSon = pstNode->stFamily.pstNext;
    if (!stParent.pstFirstSon)
        stParent.pstLastSon = nullptr;
    --NodeOf(&stParent)->SonCnt;
    --stRoot.ObjCnt;
    Delete(stCont, pstNode);
}

// Leaves the objects' steps linked in the session's stHist. That works only because
// DestroySession, the one caller, frees the session as well; dropping a single edit would first
// have to unlink its steps.
void DestroyRoot(CFG_OBJ_CONT &stCont, CFG_OBJ_CONT_ROOT *pstRoot)
{
    PUB_TREE_ITER stIter;
    PubTreeIterateDepthInit(&stIter, &pstRoot->stRoot.stFamily);
    // The walk also hands out the root object, which is skipped because it is part of pstRoot and
    // goes with it. Sons have to come before their father, since DestroyNode still writes to the
    // father.
    for (PUB_TREE_SNODE *pstSon; (pstSon = PubTreeSNodeIterateDepthStep(&stIter)) != nullptr;)
        if (pstSon != &pstRoot->stRoot.stFamily)
            DestroyNode(stCont, *pstRoot, NodeOf(pstSon));
    if (pstRoot->uiRootIndexed)
        KEL_AVL3_Delete(&pstRoot->stIndex, &pstRoot->stRoot, &BY_OBJECT);
    Delete(stCont, pstRoot);
}

void DestroySession(CFG_OBJ_CONT &stCont, CFG_OBJ_CONT_SESS *pstSess)
{
    for (CFG_OBJ_CONT_ROOT &stRoot : ListOf<CFG_OBJ_CONT_ROOT>(pstSess->stSaved)) {
        // Unlinked first, because the list node lies inside the block that is freed next.
        PLT_ListRemove(&pstSess->stSaved, &stRoot.stNode);
        DestroyRoot(stCont, &stRoot);
    }
    if (pstSess->pstCurrent)
        DestroyRoot(stCont, pstSess->pstCurrent);
    KEL_AVL3_Delete(&stCont.stSessIndex, pstSess, &BY_SESSION);
    // FindSession would otherwise go on returning the freed record to the next caller with this
    // number.
    stCont.pstLastFound = nullptr;
    Delete(stCont, pstSess);
}

// ---- Displays

// One display: its lines between a header and a footer.
class Display
{
public:
    // The header is printed on construction and the footer on destruction, so a command that
    // returns early still closes its display.
    Display(CMF_DBG_PRINT pfnPrint, void *pvOutput, const char *szTitle) : pfnPrint(pfnPrint), pvOutput(pvOutput)
    {
        PubDiagPrintHeader(pfnPrint, pvOutput, szTitle);
    }
    ~Display() { PubDiagPrintFooter(pfnPrint, pvOutput); }
    // A copy would print the footer a second time.
    Display(const Display &) = delete;
    Display &operator=(const Display &) = delete;

private:
    CMF_DBG_PRINT pfnPrint;
    void *pvOutput;
};

constexpr char TITLE[] = "Obj Cont Root";

struct TimeText {
    explicit TimeText(uint32_t uiTime)
    {
        // Undoes PackedNow: 0x19051807 reads 03/04:05:06.007.
        snprintf(szText, sizeof(szText), "%02u/%02u:%02u:%02u.%03u", uiTime >> 27, uiTime >> 22 & 0x1F,
                 uiTime >> 16 & 0x3F, uiTime >> 10 & 0x3F, uiTime & 0x3FF);
    }
    char szText[32];
};

void ShowNode(const CFG_OBJ_CONT_NODE &stNode, CMF_DBG_PRINT pfnPrint, void *pvOutput)
{
    pfnPrint(1, pvOutput,
             "\n ObjId:%-8u Cid:0x%08x ParentObjId:%-8u RootObjId:%-8u CmdObj:%-8uExciteObjId:%-8u SonCnt:%-8u "
             "Finish:%u",
             stNode.ObjId, stNode.Cid, stNode.ParentObjId, stNode.RootObjId, stNode.CmdObj, stNode.ExciteObjId,
             stNode.SonCnt, stNode.Finish);
    for (uint32_t n = 0; n < stNode.ucHistNum; ++n) {
        const CFG_OBJ_CONT_HIST &stHist = stNode.astHist[n];
        // The attributes appear as high byte, then low byte: 0x0105 is shown as 00000001 00000101.
        pfnPrint(1, pvOutput, "\n[%-8u]%s-%s %s.--%s", stHist.uiSeq, TimeText(stHist.uiTime).szText,
                 Bits8(stHist.usAttr >> 8).szText, Bits8(stHist.usAttr).szText, stHist.szStep);
    }
}

void ShowRoot(CFG_OBJ_CONT_ROOT &stRoot, CMF_DBG_PRINT pfnPrint, void *pvOutput)
{
    Display display(pfnPrint, pvOutput, TITLE);
    pfnPrint(1, pvOutput, "\nObjCnt=%u", stRoot.ObjCnt);
    PUB_TREE_ITER stIter;
    // Parents come before their sons here, unlike in DestroyRoot.
    PubTreeIteratePreOrderInit(&stIter, &stRoot.stRoot.stFamily);
    while (PUB_TREE_SNODE *pstNode = PubTreeSNodeIteratePreOrderStep(&stIter))
        ShowNode(*NodeOf(pstNode), pfnPrint, pvOutput);
}

CFG_OBJ_CONT_SESS *SessionToShow(void *pvOwner, CMF_DBG_PRINT pfnPrint, void *pvOutput, const PUB_DIAG_ARG *pstArg)
{
    // Only the low 16 bits of the first argument count as the session number.
    auto usSessionId = static_cast<uint16_t>(pstArg->auiWord[0]);
    CFG_OBJ_CONT_SESS *pstSess = FindSession(Container(static_cast<CFG_LOCAL_DATA *>(pvOwner)), usSessionId);
    // The same message appears when there is no container at all, as FindSession returns null for
    // that too.
    if (!pstSess)
        pfnPrint(1, pvOutput, "\n SessionId %u is invalid", usSessionId);
    return pstSess;
}

// Goes through the sessions in the order of their numbers; null when none is in an edit.
CFG_OBJ_CONT_SESS *FirstWorking(const CFG_OBJ_CONT &stCont)
{
    CFG_OBJ_CONT_SESS *pstSess = FirstSession(stCont);
    while (pstSess && !pstSess->ucWorking)
        pstSess = NextSession(stCont, pstSess);
    return pstSess;
}

} // namespace

// Needs uiPubMemId to be set. The container is only returned, so the hooks don't see it until it
// stands in stObjEdit.pstContainer.
CFG_OBJ_CONT *CfgObjContLibInit(CFG_LOCAL_DATA *pstLocal)
{
    auto *pstCont = New<CFG_OBJ_CONT>(pstLocal, nullptr);
    if (pstCont) {
        // New had no container to count in, so the container enters its own block here.
        pstCont->memSize = sizeof(CFG_OBJ_CONT);
        pstCont->memNum = 1;
    }
    return pstCont;
}

void FreeObjContainer(CFG_LOCAL_DATA *pstLocal)
{
    // Taken out of the local data first, so that nothing can reach the container while it is being
    // pulled down.
    CFG_OBJ_CONT *pstCont = std::exchange(pstLocal->stCommit.stObjEdit.pstContainer, nullptr);
    // Asks for the first session each time, because DestroySession removes the one just found from
    // the tree.
    while (CFG_OBJ_CONT_SESS *pstSess = pstCont ? FirstSession(*pstCont) : nullptr)
        DestroySession(*pstCont, pstSess);
    PubFree(pstCont, __FILE__, __LINE__);
}

// ---- Hooks

bool CfgObjContBoxIsOpen(CFG_LOCAL_DATA *pstLocal)
{
    const CFG_OBJ_CONT *pstCont = Container(pstLocal);
    return pstCont && pstCont->uiBoxOpen;
}

// Starts the record of a new edit, making the session's entry if this is its first. Running out of
// memory only means that less is recorded; the edit itself hears nothing of it.
void CfgObjContBegin(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId, const char *szStep)
{
    CFG_TRACE(pstLocal, CFG_TRACE_CONTAINER, "Begin SessId %u ObjId %u", usSessionId, uiObjId);
    CFG_OBJ_CONT *pstCont = Container(pstLocal);
    CFG_OBJ_CONT_SESS *pstSess = FindSession(pstCont, usSessionId);
    if (!pstSess && pstCont)
        pstSess = CreateSession(pstLocal, *pstCont, usSessionId);
    if (!pstSess)
        return;
    // Keeps CfgObjContClear and CfgObjContBoxSet from interfering until CfgObjContEnd takes it
    // back.
    pstSess->ucWorking = 1;
    // An edit goes on after a failed command with its next object; the record so far is kept.
    if (pstSess->pstCurrent) {
        PLT_ListAddTail(&pstSess->stSaved, &pstSess->pstCurrent->stNode);
        // Cleared at once, because the allocation below may fail. The old edit would then be both
        // saved and current, and DestroySession would free it twice.
        pstSess->pstCurrent = nullptr;
    }
    auto *pstRoot = New<CFG_OBJ_CONT_ROOT>(pstLocal, pstCont);
    if (!pstRoot)
        return;
    // Set before the depository is asked, so if that fails, the edit stands in the record without
    // objects.
    pstSess->pstCurrent = pstRoot;

    DEP_OBJ_DEP stDep{};
    if (DEP_SessionGetObjDep(usSessionId, &stDep) || uiObjId >= stDep.uiObjNum)
        return;
    CFG_TRACE(pstLocal, CFG_TRACE_CONTAINER, "ObjId:[%u~%u)", uiObjId, stDep.uiObjNum);
    const DEP_OBJ_CB *pstObj = stDep.ppstObj[uiObjId];
    if (!pstObj)
        return;
    CFG_TRACE(pstLocal, CFG_TRACE_CONTAINER, "ObjId:[%u~%u]", pstObj->uiRootObjId, uiObjId);
    // Starts at the root object, so that the fathers between it and this object are in the record
    // first.
    AddObjs(pstLocal, *pstSess, stDep, pstObj->uiRootObjId, uiObjId, uiObjId, szStep);
}

// Adds a step to an object that is already known. An unknown session or object is passed over in
// silence, but a session with no current edit is reported, since the hooks should run between
// begin and end.
void CfgObjContSet(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId, const char *szStep)
{
    CFG_TRACE(pstLocal, CFG_TRACE_CONTAINER, "Set Obj:<%u,%u>", usSessionId, uiObjId);
    CFG_OBJ_CONT_SESS *pstSess = FindSession(Container(pstLocal), usSessionId);
    if (!pstSess)
        return;
    if (!pstSess->pstCurrent)
        return ReportAssert(pstLocal, usSessionId, uiObjId, CFG_ERR_PARA_NULLPTR);
    CFG_OBJ_CONT_NODE *pstNode = FindNode(*pstSess->pstCurrent, uiObjId);
    if (!pstNode)
        return;
    uint16_t usAttr = Attributes(pstLocal, usSessionId, uiObjId);
    CFG_TRACE(pstLocal, CFG_TRACE_CONTAINER, "Set Obj:<%u,%u> cid 0x%08x Attr:%s Seq:%u, pFunc:%s", usSessionId,
              uiObjId, pstNode->Cid, Bits8(usAttr).szText, pstSess->uiHistSeq, szStep);
    Record(*pstSess, *pstNode, usAttr, szStep);
}

void CfgObjContAddSubObjs(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiExciteObjId, const char *szStep)
{
    CFG_TRACE(pstLocal, CFG_TRACE_DETAIL, "add for SessId %u Excite %u", usSessionId, uiExciteObjId);
    CFG_OBJ_CONT_SESS *pstSess = FindSession(Container(pstLocal), usSessionId);
    DEP_OBJ_DEP stDep{};
    // Takes everything from the exciting object to the end of the depository's objects. What the
    // record already has is skipped, so only objects that have appeared since are added, each with
    // this one as its ExciteObjId.
    if (pstSess && pstSess->pstCurrent && DEP_SessionGetObjDep(usSessionId, &stDep) == CFG_OK)
        AddObjs(pstLocal, *pstSess, stDep, uiExciteObjId, UINT32_MAX, uiExciteObjId, szStep);
}

void CfgObjContFinish(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId)
{
    CFG_OBJ_CONT_SESS *pstSess = FindSession(Container(pstLocal), usSessionId);
    if (!pstSess)
        return;
    if (!pstSess->pstCurrent)
        return ReportAssert(pstLocal, usSessionId, uiObjId, CFG_ERR_PARA_NULLPTR);
    CFG_OBJ_CONT_NODE *pstNode = FindNode(*pstSess->pstCurrent, uiObjId);
    if (!pstNode)
        return;
    // Kept only for display; the object stays in the tree and can still take steps.
    pstNode->Finish = 1;
    CFG_TRACE(pstLocal, CFG_TRACE_CONTAINER, "Finish Obj:<%u,%u>", usSessionId, uiObjId);
}

void CfgObjContEnd(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId)
{
    CFG_TRACE(pstLocal, CFG_TRACE_CONTAINER, "End SessId %u", usSessionId);
    CFG_OBJ_CONT_SESS *pstSess = FindSession(Container(pstLocal), usSessionId);
    if (!pstSess)
        return;
    // The finished edit is kept for display until the record is cleared or the container freed.
    // The exchange leaves no current edit, so a late CfgObjContSet is reported and not recorded.
    if (pstSess->pstCurrent)
        PLT_ListAddTail(&pstSess->stSaved, &std::exchange(pstSess->pstCurrent, nullptr)->stNode);
    pstSess->ucWorking = 0;
}

// ---- Diagnostic commands

uint32_t CfgObjContShow(void *pvOwner, CMF_DBG_PRINT pfnPrint, void *pvOutput, PUB_DIAG_ARG *)
{
    Display display(pfnPrint, pvOutput, TITLE);
    const CFG_OBJ_CONT *pstCont = Container(static_cast<CFG_LOCAL_DATA *>(pvOwner));
    if (!pstCont)
        return CFG_OK;
    pfnPrint(1, pvOutput, "\nmemSize: %u, memNum: %u", pstCont->memSize, pstCont->memNum);
    // Lists every session that has an entry, working or not.
    for (auto *pstSess = FirstSession(*pstCont); pstSess; pstSess = NextSession(*pstCont, pstSess))
        pfnPrint(1, pvOutput, "\n SessionID:%-4u", pstSess->usSessionId);
    return CFG_OK;
}

uint32_t CfgObjContSessionShow(void *pvOwner, CMF_DBG_PRINT pfnPrint, void *pvOutput, PUB_DIAG_ARG *pstArg)
{
    const CFG_OBJ_CONT_SESS *pstSess = SessionToShow(pvOwner, pfnPrint, pvOutput, pstArg);
    if (!pstSess)
        return CFG_OK;
    pfnPrint(1, pvOutput, "\n //Saved:");
    // Finished edits come first, in the order in which they were saved, and the one under way
    // after them.
    for (CFG_OBJ_CONT_ROOT &stRoot : ListOf<CFG_OBJ_CONT_ROOT>(pstSess->stSaved))
        ShowRoot(stRoot, pfnPrint, pvOutput);
    pfnPrint(1, pvOutput, "\n //UnSaved:");
    if (pstSess->pstCurrent)
        ShowRoot(*pstSess->pstCurrent, pfnPrint, pvOutput);
    return CFG_OK;
}

// Shows the steps in the order they happened, across all edits and objects of the session, where
// CfgObjContSessionShow groups them by object.
uint32_t CfgObjContSessionInfoShow(void *pvOwner, CMF_DBG_PRINT pfnPrint, void *pvOutput, PUB_DIAG_ARG *pstArg)
{
    const CFG_OBJ_CONT_SESS *pstSess = SessionToShow(pvOwner, pfnPrint, pvOutput, pstArg);
    const DLL_NODE *pstNode = pstSess ? PLT_ListFirst(&pstSess->stHist) : nullptr;
    for (; pstNode; pstNode = PLT_ListNext(&pstSess->stHist, pstNode)) {
        const CFG_OBJ_CONT_HIST &stHist = HistOf(pstNode);
        pfnPrint(1, pvOutput, "\n[%-8u]%s-[ObjId:%4u,Cid:0x%08x,ParentId:%4u]-%s %s.--%s", stHist.uiSeq,
                 TimeText(stHist.uiTime).szText, stHist.pstOwner->ObjId, stHist.pstOwner->Cid,
                 stHist.pstOwner->ParentObjId, Bits8(stHist.usAttr >> 8).szText, Bits8(stHist.usAttr).szText,
                 stHist.szStep);
    }
    return CFG_OK;
}

uint32_t CfgObjContClear(void *pvOwner, CMF_DBG_PRINT pfnPrint, void *pvOutput, PUB_DIAG_ARG *)
{
    Display display(pfnPrint, pvOutput, TITLE);
    CFG_OBJ_CONT *pstCont = Container(static_cast<CFG_LOCAL_DATA *>(pvOwner));
    // The next session is fetched before the current one is destroyed, as it can't be found from a
    // freed record.
    for (CFG_OBJ_CONT_SESS *pstSess = pstCont ? FirstSession(*pstCont) : nullptr, *pstNext; pstSess;
         pstSess = pstNext) {
        if (pstSess->ucWorking) {
            pfnPrint(1, pvOutput, "\n SessionID:%-4u is Working, cannot clear.", pstSess->usSessionId);
            // Stops at the first working session, so those with higher numbers stay as well: with
            // 2, 5 and 9 and 5 working, only 2 is cleared.
            break;
        }
        pstNext = NextSession(*pstCont, pstSess);
        DestroySession(*pstCont, pstSess);
    }
    return CFG_OK;
}

uint32_t CfgObjContBoxSet(void *pvOwner, CMF_DBG_PRINT pfnPrint, void *pvOutput, PUB_DIAG_ARG *)
{
    Display display(pfnPrint, pvOutput, "Obj Cont BoxEnv");
    CFG_OBJ_CONT *pstCont = Container(static_cast<CFG_LOCAL_DATA *>(pvOwner));
    if (!pstCont)
        return CFG_OK;
    // Only closing has to wait for working sessions; when the box is closed, none is looked for
    // and it opens at once.
    const CFG_OBJ_CONT_SESS *pstWorking = pstCont->uiBoxOpen ? FirstWorking(*pstCont) : nullptr;
    if (pstWorking) {
        pfnPrint(1, pvOutput, "\t SessionID:%-4u is Working, cannot Close.", pstWorking->usSessionId);
        pfnPrint(1, pvOutput, "\t BoxEnv: %u ", pstCont->uiBoxOpen);
        return CFG_OK;
    }
    pstCont->uiBoxOpen = !pstCont->uiBoxOpen;
    pfnPrint(1, pvOutput, "\t BoxEnv: %s", pstCont->uiBoxOpen ? "Enable" : "Disable");
    return CFG_OK;
}

void CfgSopDbgFuncReg(uint32_t uiSlot, CFG_DIAG_FN *pfnFunc)
{
    // A slot beyond the array is ignored without a word to the caller.
    if (uiSlot < std::size(g_apfCfgSopDiagArr))
        g_apfCfgSopDiagArr[uiSlot] = pfnFunc;
}

CFG_DIAG_FN *CfgSopDbgDiagGet(uint32_t uiCommand)
{
    // Command 121, for example, leads to slot 5. Null comes back both for a command that isn't in
    // the table and for a slot nobody has registered, so callers have to check.
    for (const CFG_SOP_DIAG_MAP &stMap : g_auiCfgSopDiagMapping)
        if (stMap.uiCommand == uiCommand)
            return g_apfCfgSopDiagArr[stMap.uiSlot];
    return nullptr;
}
