// Candidate data as a whole, atoms, and groups of commands.
#include <algorithm>
#include <cstdlib>
#include <span>

#include "platform/depository/candidate_store.h"
#include "platform/depository/store.h"
#include "platform/model/model.h"

using namespace dep;

namespace
{

constexpr uint32_t DATA_MISSING = 16;
// From this many atoms on, DEP_SessionIsGoingOverflow answers true for a session, unless another
// count was set.
constexpr uint32_t WARN_ATOMS = 51200;
constexpr uint32_t MOST_ATOMS = 61440;

// What belongs to a session's candidate data, or `none` without the session.
template <class T, class Read> T Ask(uint16_t usSessionId, T none, Read read)
{
    // The lock lasts only for the read. A pointer returned through here is used after it is
    // released, so the caller must keep the session's data from being cleared meanwhile.
    LockedSession session(usSessionId);
    return session ? static_cast<T>(read(*session->pstCandidate)) : none;
}

// The result tells only whether the session was found, not what the change did. Callers that must
// tell a missing session from an empty answer also read through this and carry the answer out in a
// captured variable.
template <class Change> uint32_t Alter(uint16_t usSessionId, Change change)
{
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    change(*session->pstCandidate);
    return PLT_OK;
}

// The member pointer chooses which limit is set. Without a depository nothing happens, and the
// caller is not told.
void SetAtomLimit(uint32_t DEP_LIB::*limit, uint32_t uiCount)
{
    Locked lock;
    if (lock)
        (*lock).*limit = uiCount;
}

// Commands that came out of a batch object have no list of their own.
uint32_t BeforeOfBatch(DEP_CANDIDATE &candidate, uint32_t uiBatchObjId, uint32_t uiLastAtomId)
{
    DEP_ATOM_DEP table = candidate.atoms.Table();
    // Goes down from the atom before uiLastAtomId, or from the end of the table if that is lower:
    // with 8 slots and a last atom of 10 it looks at 7 down to 0. A batch object of 0 ends the
    // loop at once.
    for (uint32_t id = std::min(uiLastAtomId, table.uiAtomNum); uiBatchObjId && id-- > 0;) {
        const DEP_ATOM_CB *atom = table.ppstAtom[id];
        // Slots of the table can be empty, and a command's object may no longer be found; both are
        // passed over.
        const ObjNode *command = atom ? candidate.objects.Find(atom->uiCmdObjId) : nullptr;
        if (command && command->uiWellKnownObjId == uiBatchObjId)
            return id;
    }
    return NONE;
}

bool Contains(const DEP_AGGRE_GROUP &group, uint32_t uiCmdObjId)
{
    std::span commands(group.puiCmdObjId, group.uiCount);
    return std::ranges::find(commands, uiCmdObjId) != commands.end();
}

} // namespace

// --- The whole ---------------------------------------------------------------------------------

uint32_t DEP_SessionIsNullDepository(uint16_t usSessionId, uint32_t *puiNull)
{
    if (!puiNull)
        return PLT_ERR_NULL;
    *puiNull = 0;
    // The answer was set to 0 before, so a missing session gives its failure code and is never
    // reported as empty.
    return Alter(usSessionId, [&](DEP_CANDIDATE &candidate) { *puiNull = candidate.atoms.Count() == 0; });
}

void DEP_SessionClearDepositoryWithLock(uint16_t usSessionId)
{
    LockedSession session(usSessionId);
    if (!session)
        return;
    // The whole object is replaced, so groups handed out earlier die with it. A new one follows at
    // once because the other functions use pstCandidate without testing it.
    delete session->pstCandidate;
    session->pstCandidate = new DEP_CANDIDATE;
    session->uiMaxObjId = session->uiMaxAtomId = 0;
}

uint32_t DEP_SessionTransferDepository(uint16_t usFromSessionId, uint16_t usToSessionId)
{
    // Both sessions stay locked to the end, and the clearing below locks the target once more, so
    // the lock has to allow nesting in one thread.
    LockedSession from(usFromSessionId), to(usToSessionId);
    if (!from || !to)
        return from ? to.Failure() : from.Failure();
    // Without this return the clearing would destroy the very data that is to be moved.
    if (usFromSessionId == usToSessionId)
        return PLT_OK;
    // The target gets a new, empty candidate first, and then the two pointers change places. The
    // source thus ends up with the empty one and stays usable.
    DEP_SessionClearDepositoryWithLock(usToSessionId);
    DEP_CANDIDATE *pstMoved = from->pstCandidate;
    from->pstCandidate = to->pstCandidate;
    to->pstCandidate = pstMoved;
    // The highest ids go with the data: if the source had reached atom 12, the target now stands
    // at 12 and the source at 0.
    to->uiMaxObjId = from->uiMaxObjId;
    to->uiMaxAtomId = from->uiMaxAtomId;
    from->uiMaxObjId = from->uiMaxAtomId = 0;
    return PLT_OK;
}

uint32_t DEP_SessionGetDBID(uint16_t usSessionId, uint32_t *puiCdbId, uint32_t *puiDbId)
{
    if (!puiCdbId || !puiDbId)
        return PLT_ERR_NULL;
    *puiCdbId = *puiDbId = NONE;
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    *puiCdbId = session->uiCandidateConfigDataID;
    *puiDbId = session->uiRunningConfigDataID;
    return PLT_OK;
}

void *DEP_SessionGetMasterAtom(uint16_t usSessionId)
{
    // Created at the first request, so merely asking makes the table exist. That is why
    // DEP_SessionIsPatchMim looks at its count and not just at the pointer.
    return Ask<void *>(usSessionId, nullptr, [](DEP_CANDIDATE &candidate) {
        if (!candidate.masterAtoms)
            candidate.masterAtoms =
                static_cast<MIM_MASTER_ATOM *>(CMF_MallocInit(nullptr, sizeof(MIM_MASTER_ATOM), __FILE__, __LINE__));
        return candidate.masterAtoms;
    });
}

bool DEP_SessionIsPatchMim(uint16_t usSessionId)
{
    return Ask(usSessionId, false,
               [](DEP_CANDIDATE &candidate) { return candidate.masterAtoms && candidate.masterAtoms->uiCount; });
}

uint32_t DEP_ExactDelDepDelete(uint16_t usSessionId)
{
    // The pointer is set to null as it is taken, so a second call frees null, which does nothing.
    // The block must come from the malloc family.
    return Alter(usSessionId, [](DEP_CANDIDATE &candidate) { free(std::exchange(candidate.exactDeletions, nullptr)); });
}

bool DEP_SessionIsGoingOverflow(uint16_t usSessionId)
{
    LockedSession session(usSessionId);
    if (!session)
        return false;
    uint64_t ullCount = session->pstCandidate->atoms.Count();
    // Either limit is enough: the common warning count, or nine tenths of the session's own
    // maximum, where 0 means it has none. With a maximum of 1000, 899 atoms give 8990 against 9000
    // and 900 give true. The products are 64 bits wide so that they cannot overflow.
    return ullCount >= g_pstDepLib->uiWarnAtomCount ||
           (session->uiMaxAtomNum && ullCount * 10 >= session->uiMaxAtomNum * 9ull);
}

void DEP_SetMaxAtomCount(uint32_t uiCount)
{
    SetAtomLimit(&DEP_LIB::uiMaxAtomCount, uiCount);
}

void DEP_ResetMaxAtomCount(void)
{
    DEP_SetMaxAtomCount(MOST_ATOMS);
}

void DEP_SetWarningAtomCount(uint32_t uiCount)
{
    SetAtomLimit(&DEP_LIB::uiWarnAtomCount, uiCount);
}

void DEP_ResetWarningAtomCount(void)
{
    DEP_SetWarningAtomCount(WARN_ATOMS);
}

uint32_t DEP_SetLastEditNullFlagForSession(uint16_t usSessionId)
{
    return Alter(usSessionId, [](DEP_CANDIDATE &candidate) { candidate.lastEditNull = true; });
}

// --- Atoms ------------------------------------------------------------------------------------------

uint32_t DEP_AtomDepInsertAtomCB(uint16_t usSessionId, DEP_ATOM_CB *pstAtom, CFG_LOCAL_DATA *)
{
    if (!pstAtom)
        return PLT_ERR_NULL;
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    DEP_CANDIDATE &candidate = *session->pstCandidate;
    // A refused atom leaves the highest id and the objects' lists as they were.
    if (!candidate.atoms.Add(pstAtom))
        return PLT_ERR_ARGUMENT;
    // Only ever raised here, as atoms need not arrive in the order of their ids.
    session->uiMaxAtomId = std::max<uint32_t>(session->uiMaxAtomId, pstAtom->uiDimAtomId);
    // The atom goes with the object that wrote it, else with its command, else with the request.
    for (uint32_t uiOwner : {pstAtom->uiFatherObjId, pstAtom->uiCmdObjId, pstAtom->uiRootObjId}) {
        ObjNode *owner = candidate.objects.Find(uiOwner);
        // An object without a father is passed over unless it is the request's root itself. If
        // object 7 wrote the atom but has no father, and command 5 has one, the atom goes to 5.
        if (!owner || (!owner->father && uiOwner != pstAtom->uiRootObjId))
            continue;
        // Objects list atoms by id, and one atom gets one owner. If none of the three fits, the
        // atom stays in the table without an owner and the call still succeeds.
        owner->atoms.push_back(pstAtom->uiDimAtomId);
        break;
    }
    return PLT_OK;
}

uint32_t DEP_AtomDepGetAtomCB(uint16_t usSessionId, uint32_t uiAtomId, DEP_ATOM_CB **ppstAtom)
{
    if (!ppstAtom)
        return PLT_ERR_NULL;
    *ppstAtom = nullptr;
    uint32_t uiRet = Alter(usSessionId, [&](DEP_CANDIDATE &candidate) { *ppstAtom = candidate.atoms.Find(uiAtomId); });
    return uiRet == PLT_OK && !*ppstAtom ? PLT_ERR_NOT_FOUND : uiRet;
}

DEP_ATOM_CB *DEP_AtomDepGetNextAtomCB(uint16_t usSessionId, uint32_t uiAtomId)
{
    return Ask<DEP_ATOM_CB *>(usSessionId, nullptr, [&](DEP_CANDIDATE &candidate) -> DEP_ATOM_CB * {
        DEP_ATOM_DEP table = candidate.atoms.Table();
        // Starts strictly after the given id and skips empty slots. 0xFFFFFFFF wraps to 0 and so
        // begins with the first slot, whereas 0 begins with slot 1.
        for (uint32_t id = uiAtomId + 1; id < table.uiAtomNum; ++id) {
            if (table.ppstAtom[id])
                return table.ppstAtom[id];
        }
        return nullptr;
    });
}

// The kind decides what the key is: a root, a command, a group's commands or a batch object. Only
// the group kind reads pstGroup. An unknown kind, or a group that is null or empty, ends as
// PLT_ERR_NOT_FOUND.
uint32_t DEP_AtomDepGetPrevDimAtomByKey(uint16_t usSessionId, uint32_t uiLastAtomId, uint32_t uiKind,
                                        uint32_t uiCondObjId, const DEP_AGGRE_GROUP *pstGroup, uint32_t *puiAtomId)
{
    enum Kind { ROOT = 0, COMMAND = 1, GROUP = 8, BATCH = 9 };

    if (!puiAtomId)
        return PLT_ERR_NULL;
    *puiAtomId = NONE;
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    DEP_CANDIDATE &candidate = *session->pstCandidate;
    const AtomTable &atoms = candidate.atoms;
    switch (uiKind) {
    case ROOT:
        *puiAtomId = atoms.ByRoot().Before(uiCondObjId, uiLastAtomId);
        break;
    case COMMAND:
        *puiAtomId = atoms.ByCommand().Before(uiCondObjId, uiLastAtomId);
        break;
    case GROUP:
        for (uint32_t i = 0; pstGroup && i < pstGroup->uiCount; ++i) {
            uint32_t id = atoms.ByCommand().Before(pstGroup->puiCmdObjId[i], uiLastAtomId);
            // The highest id among the group's commands wins: if two commands give 12 and 17, the
            // result is 17. NONE must be tested apart, as it is no id to compare with.
            if (id != NONE && (*puiAtomId == NONE || id > *puiAtomId))
                *puiAtomId = id;
        }
        break;
    case BATCH:
        *puiAtomId = BeforeOfBatch(candidate, uiCondObjId, uiLastAtomId);
        break;
    }
    return *puiAtomId == NONE ? PLT_ERR_NOT_FOUND : PLT_OK;
}

bool DEP_AtomDepIsAtomExistByRootObj(uint16_t usSessionId, uint32_t uiRootObjId)
{
    return Ask(usSessionId, false, [&](DEP_CANDIDATE &candidate) { return candidate.atoms.ByRoot().Has(uiRootObjId); });
}

uint32_t DEP_SessionGetAtomDep(uint16_t usSessionId, DEP_ATOM_DEP *pstDep)
{
    if (!pstDep)
        return PLT_ERR_NULL;
    *pstDep = {};
    return Alter(usSessionId, [&](DEP_CANDIDATE &candidate) { *pstDep = candidate.atoms.Table(); });
}

uint32_t DEP_SessionGetAtomNum(uint16_t usSessionId)
{
    // 0 stands both for no atoms and for no session.
    return Ask(usSessionId, 0u, [](DEP_CANDIDATE &candidate) { return candidate.atoms.Count(); });
}

uint32_t DEP_SessionClearAtomDep(uint16_t usSessionId)
{
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    DEP_CANDIDATE &candidate = *session->pstCandidate;
    candidate.atoms.Clear();
    // The objects' lists must be emptied too: ids start again from 0 below, and an old entry would
    // then name a new atom. The walk asks for the next id after each object, so gaps do not
    // matter.
    for (ObjNode *object = candidate.objects.AtOrAfter(1); object;
         object = candidate.objects.AtOrAfter(object->uiThisObjId + 1))
        object->atoms.clear();
    session->uiMaxAtomId = 0;
    return PLT_OK;
}

uint32_t DEP_MoveAtomCBToRollbackAtomDep(uint16_t usSessionId, uint32_t uiAtomId)
{
    LockedSession session(usSessionId);
    if (!session)
        return session.Failure();
    Atom atom = session->pstCandidate->atoms.Remove(uiAtomId);
    if (!atom)
        return PLT_ERR_NOT_FOUND;
    // The atom is moved, not destroyed: it leaves the table, so searches no longer find it, but
    // lives on until the rollback list or the whole candidate is cleared.
    session->pstCandidate->rollbackAtoms.push_back(std::move(atom));
    return PLT_OK;
}

bool DEP_SessionExistRollBackAtomDep(uint16_t usSessionId)
{
    return Ask(usSessionId, false, [](DEP_CANDIDATE &candidate) { return !candidate.rollbackAtoms.empty(); });
}

void DEP_SessionClearRollBackAtomDep(uint16_t usSessionId)
{
    Alter(usSessionId, [](DEP_CANDIDATE &candidate) { candidate.rollbackAtoms.clear(); });
}

uint32_t DEP_AtomCBGetCmdTransNum(uint16_t usSessionId, uint32_t uiDimMergeId, uint32_t *puiTransNum, uint32_t uiMax,
                                  uint32_t *puiCount)
{
    if (!puiTransNum || !puiCount)
        return PLT_ERR_NULL;
    *puiCount = 0;
    uint32_t uiRet = Alter(usSessionId, [&](DEP_CANDIDATE &candidate) {
        for (const DEP_ATOM_CB *atom : candidate.atoms.OfRecord(uiDimMergeId)) {
            const ObjNode *root = candidate.objects.Find(atom->uiRootObjId);
            uint32_t *end = puiTransNum + *puiCount;
            // Each transaction is given once: atoms whose roots have 3, 3 and 5 yield 3 and 5.
            // When the array is full, further numbers are dropped and the call still succeeds, so
            // a count equal to uiMax may mean there were more.
            if (!root || *puiCount == uiMax || std::find(puiTransNum, end, root->uiTransNum) != end)
                continue;
            puiTransNum[(*puiCount)++] = root->uiTransNum;
        }
    });
    return uiRet == PLT_OK && !*puiCount ? PLT_ERR_NOT_FOUND : uiRet;
}

uint32_t DEP_SessionGetCmdObjSeqByDimMergeID(uint16_t usSessionId, uint32_t uiDimMergeId, uint16_t *pusCmdSeq)
{
    if (!pusCmdSeq)
        return PLT_ERR_NULL;
    *pusCmdSeq = 0;
    uint32_t uiRet = Alter(usSessionId, [&](DEP_CANDIDATE &candidate) {
        // The first atom whose command still exists decides. Its number is given out one higher,
        // so that 0 can mean not found: a stored 0 comes out as 1.
        for (const DEP_ATOM_CB *atom : candidate.atoms.OfRecord(uiDimMergeId)) {
            const ObjNode *command = candidate.objects.Find(atom->uiCmdObjId);
            if (!command)
                continue;
            *pusCmdSeq = command->usCmdObjSeq + 1;
            break;
        }
    });
    return uiRet == PLT_OK && !*pusCmdSeq ? PLT_ERR_NOT_FOUND : uiRet;
}

// --- Groups of commands, command marks ------------------------------------------------------------------

DEP_AGGRE_GROUP *DEP_AggreBlockNewCmdIdGroup(uint16_t usSessionId)
{
    // Lets a failed allocation be forced. Callers have to cope with null anyway, since a missing
    // session gives it too.
    if (PLT_MustFail(PLT_FAIL_ALLOC))
        return nullptr;
    // The address is handed out, so the container must not move its elements when more groups are
    // added.
    return Ask<DEP_AGGRE_GROUP *>(usSessionId, nullptr,
                                  [](DEP_CANDIDATE &candidate) { return &candidate.groups.emplace_back(); });
}

DEP_AGGRE_GROUP *DEP_AggreBlockSearchCmdIdGroup(uint16_t usSessionId, uint32_t uiCmdObjId)
{
    return Ask<DEP_AGGRE_GROUP *>(usSessionId, nullptr, [&](DEP_CANDIDATE &candidate) -> DEP_AGGRE_GROUP * {
        // Command 0 matches no group.
        auto found = std::ranges::find_if(
            candidate.groups, [&](const Group &group) { return uiCmdObjId && Contains(group, uiCmdObjId); });
        return found == candidate.groups.end() ? nullptr : &*found;
    });
}

uint32_t DEP_AggreBlockInsertCmdId(DEP_AGGRE_GROUP *pstGroup, uint32_t uiCmdObjId)
{
    if (!pstGroup)
        return PLT_ERR_NULL;
    Locked lock;
    // A command is in a group at most once; adding it again keeps the result it already has.
    if (Contains(*pstGroup, uiCmdObjId))
        return PLT_OK;
    // The cast holds only for groups made by DEP_AggreBlockNewCmdIdGroup; a bare DEP_AGGRE_GROUP
    // has no lists behind it.
    Group &group = static_cast<Group &>(*pstGroup);
    group.commands.push_back(uiCmdObjId);
    // Both lists grow together, so a command and its result share an index. NONE marks a result
    // that has not come yet.
    group.results.push_back(NONE);
    group.uiCount = group.commands.size();
    // Adding may move the lists' memory, so the public pointers are renewed each time, and copies
    // of them taken earlier must not be used.
    group.puiCmdObjId = group.commands.data();
    group.puiRetCode = group.results.data();
    return PLT_OK;
}

uint32_t DEP_AggreBlockInsertRetCode(DEP_AGGRE_GROUP *pstGroup, uint32_t uiCmdObjId, uint32_t uiRetCode)
{
    if (!pstGroup)
        return PLT_ERR_NULL;
    Locked lock;
    for (uint32_t i = 0; i < pstGroup->uiCount; ++i) {
        if (pstGroup->puiCmdObjId[i] != uiCmdObjId)
            continue;
        // The first result stays. If 0 was stored and 16 follows, the group keeps 0 and the caller
        // still gets PLT_OK.
        if (pstGroup->puiRetCode[i] == NONE)
            pstGroup->puiRetCode[i] = uiRetCode;
        return PLT_OK;
    }
    return PLT_ERR_NOT_FOUND;
}

bool DEP_IsLastAggreBlock(const DEP_AGGRE_GROUP *pstGroup, uint32_t uiCmdObjId)
{
    Locked lock;
    // Last means the one added last, not the one with the highest id.
    return pstGroup && pstGroup->uiCount && pstGroup->puiCmdObjId[pstGroup->uiCount - 1] == uiCmdObjId;
}

uint32_t DEP_CalcAggreBlockRetCode(const DEP_AGGRE_GROUP *pstGroup)
{
    Locked lock;
    // An empty group must leave here, because all_of is true for an empty range and would report
    // missing data.
    if (!pstGroup || !pstGroup->uiCount)
        return PLT_OK;
    const uint32_t *results = pstGroup->puiRetCode;
    // Missing data is reported only if every command reported it: 16 and 16 give 16, while 16 and
    // 0, or 16 and a result still outstanding, give 0.
    return std::all_of(results, results + pstGroup->uiCount, [](uint32_t code) { return code == DATA_MISSING; })
               ? DATA_MISSING
               : 0;
}

void DEP_AggreBlockCmdIdInfoDestroy(uint16_t usSessionId)
{
    // Group pointers that callers still hold are invalid from here on.
    Alter(usSessionId, [](DEP_CANDIDATE &candidate) { candidate.groups.clear(); });
}

uint32_t DEP_GetSessionLastCmdObjId(uint16_t usSessionId)
{
    return Ask(usSessionId, 0u, [](DEP_CANDIDATE &candidate) { return candidate.lastCommand; });
}

uint32_t DEP_SetSessionLastCmdObjId(uint16_t usSessionId, uint32_t uiCmdObjId)
{
    return Alter(usSessionId, [&](DEP_CANDIDATE &candidate) { candidate.lastCommand = uiCmdObjId; });
}

uint32_t DEP_SetSessionCurCursorDependCmdObjId(uint16_t usSessionId, uint32_t uiCmdObjId)
{
    return Alter(usSessionId, [&](DEP_CANDIDATE &candidate) { candidate.cursorCommand = uiCmdObjId; });
}

uint32_t DEP_TransferCursorDependCmdObjId(uint16_t usSessionId)
{
    return Alter(usSessionId, [](DEP_CANDIDATE &candidate) {
        // The current command becomes the former one and the current is emptied. With 7 set, one
        // call leaves 7 as the former; a second call without a new command replaces it by 0.
        candidate.cursorCommandBefore = std::exchange(candidate.cursorCommand, 0);
    });
}

uint32_t DEP_ResetSessionCursorDepend(uint16_t usSessionId)
{
    return Alter(usSessionId,
                 [](DEP_CANDIDATE &candidate) { candidate.cursorCommand = candidate.cursorCommandBefore = 0; });
}
