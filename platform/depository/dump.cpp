// The stores as text, for people and tests.
#include "platform/depository/candidate_store.h"
#include "platform/depository/store.h"

using namespace dep;

namespace
{

// Turns the depository's stores into text lines. PLT_DepDump finds a writer by name in the table
// DUMPS and calls it while it holds the service's lock, so the writers take the store by reference
// and lock nothing themselves. Sessions, objects and atoms are reached through each session's
// candidate, while virtual systems, buildrun records and flags come straight from the store.
// DEP_DebugPrintObjTbl is a second way in: it locks one session and sends its objects to the debug
// log instead of a file.
void DumpSessions(Depository &store, FILE *file)
{
    store.sessions.ForEach([&](const CFG_SESSION_CB &session) {
        // The precision in "%.254s" ends the user name after 254 characters at the latest.
        fprintf(file,
                "session %u vs %u/%u active %u state %u type 0x%x flags 0x%x cdb 0x%x rdb 0x%x objects %u atoms %u "
                "user %.254s\n",
                session.usSsnId, session.uiLrId, session.uiVrId, session.uiActVr, session.usState, session.uiType,
                session.uiSsnFlags, session.uiCandidateConfigDataID, session.uiRunningConfigDataID, session.uiMaxObjId,
                session.pstCandidate->atoms.Count(), session.aucUserName);
        const DEP_CANDIDATE &candidate = *session.pstCandidate;
        // The second line appears only once an edit has left a transaction number; 0 there means
        // that there is nothing to tell.
        if (candidate.lastTransaction)
            fprintf(file, "  last edit 0x%x%s, last command %u, cursor %u before %u, downgrade %u\n",
                    candidate.lastTransaction, candidate.lastEditNull ? " left nothing" : "", candidate.lastCommand,
                    candidate.cursorCommand, candidate.cursorCommandBefore, session.uiFeatureDowngrade);
    });
}

// Walks the objects by id: each step asks for the first one at or after the last id plus 1, so
// gaps cost nothing. With ids 1 and 4 it asks for 1, then 2, which yields 4, then 5, which yields
// null and ends the loop. It starts at 1, so an object 0 would not be shown. An object without a
// block prints 0 for operation and class, which therefore need not be real values.
void DumpObjects(Depository &store, FILE *file)
{
    store.sessions.ForEach([&](const CFG_SESSION_CB &session) {
        const ObjectTree &objects = session.pstCandidate->objects;
        for (const ObjNode *object = objects.AtOrAfter(1); object; object = objects.AtOrAfter(object->uiThisObjId + 1))
            fprintf(file,
                    "session %u object %u root %u command %u father %u%s state %u attribute 0x%x operation %u class "
                    "0x%x vs %u transaction 0x%x\n",
                    session.usSsnId, object->uiThisObjId, object->uiRootObjId, object->uiCmdObjId,
                    object->uiFatherObjId, object->uiIsLeafage ? " leaf" : "", object->uiState, object->uiAttribute,
                    object->pstBlock ? object->pstBlock->usOptType : 0,
                    object->pstBlock ? object->pstBlock->uiClassId : 0, object->uiVrId, object->uiTransNum);
    });
}

// An atom's id is its index in the table. Empty slots are passed over, so the printed ids may have
// gaps, and a session without atoms prints nothing.
void DumpAtoms(Depository &store, FILE *file)
{
    store.sessions.ForEach([&](CFG_SESSION_CB &session) {
        DEP_ATOM_DEP table = session.pstCandidate->atoms.Table();
        for (uint32_t id = 0; id < table.uiAtomNum; ++id) {
            if (const DEP_ATOM_CB *atom = table.ppstAtom[id])
                fprintf(file, "session %u atom %u object %u command %u root %u record %u vs %u\n", session.usSsnId, id,
                        atom->uiFatherObjId, atom->uiCmdObjId, atom->uiRootObjId, atom->uiDimMergeId, atom->uiVrId);
        }
    });
}

// The map's key is a pair, printed as "first/second". Indented lines below a virtual system show
// its candidate slots: unused slots are left out, and "lent" marks those that are busy.
void DumpVirtualSystems(Depository &store, FILE *file)
{
    for (auto &[domain, vs] : store.virtualSystems) {
        fprintf(
            file,
            "vs %u/%u %s mode %u state %u config %u user %u saved %u reset %u/%u restores %u rollbacks %u saving %u\n",
            domain.first, domain.second, vs->acVsName, vs->uiVsMode, vs->uiVsState, vs->uiConfigID, vs->uiUserConfigID,
            vs->uiLastSaveConfigID, vs->uiResetState, vs->uiResetMode, vs->uiRestoreCounter, vs->uiRollbackCounter,
            vs->uiDoingSave);
        for (const DEP_VS_CDB &slot : vs->astCdb) {
            if (slot.ucValid)
                fprintf(file, "  candidate 0x%x%s\n", slot.uiCdbId, slot.ucBusy ? " lent" : "");
        }
    }
}

// Two separate lists share this dump. Lines that begin with "buildrun vs" come from the first,
// those with "buildrun session" from the second.
void DumpBuildrun(Depository &store, FILE *file)
{
    for (const DEP_BUILDRUN_VR &record : store.buildrunVs)
        fprintf(file, "buildrun vs %u section %u\n", record.uiVsId, record.uiSectType);
    for (const DEP_BUILDRUN_INST &record : store.buildrunInstances)
        fprintf(file, "buildrun session %u vs %u section %u class 0x%x instance %u\n", record.usSsnId, record.uiVsId,
                record.uiSectType, record.uiClassId, record.uiInstId);
}

// Unlike the other stores this one always gives three lines, since the state is a single record
// and not a list.
void DumpFlags(Depository &store, FILE *file)
{
    const SystemState &state = store.state;
    fprintf(file, "system %u component %u event %u ready %u lock %u reason 0x%x issu %u\n", state.system,
            state.component, state.componentEvent, state.ready, state.locked, state.lockReason, state.issu);
    fprintf(file, "standby edits %u database %u buildrun pending %u points %u recover type %u\n", state.standbyEdits,
            state.standbyRdbReady, state.buildrunPending, state.configPoints, state.recoverType);
    fprintf(file, "autoexec %u/%u commit while persisting %u second restore %u last failure %s\n", state.autoexecStatus,
            state.autoexecKind, state.commitWhilePersisting, state.secondRestore, state.lastFailure.c_str());
}

struct Dump {
    std::string_view store;
    void (*write)(Depository &store, FILE *file);
};
// A new store needs a writer and an entry here; the lookup compares the whole name, and case
// matters.
constexpr Dump DUMPS[] = {{"sessions", DumpSessions}, {"objects", DumpObjects},   {"atoms", DumpAtoms},
                          {"vs", DumpVirtualSystems}, {"buildrun", DumpBuildrun}, {"flags", DumpFlags}};

} // namespace

// Arguments are tested before the lock, so a null is PLT_ERR_NULL even without the service. The
// name is looked up after it, so an unknown one is PLT_ERR_ARGUMENT only while the service exists.
// A store that is empty still counts as success, with no output.
uint32_t PLT_DepDump(const char *pszStore, FILE *pFile)
{
    if (!pszStore || !pFile)
        return PLT_ERR_NULL;
    Locked lock;
    if (!lock)
        return PLT_ERR_NO_DEPOSITORY;
    for (const Dump &dump : DUMPS) {
        if (dump.store != pszStore)
            continue;
        dump.write(*lock, pFile);
        return PLT_OK;
    }
    return PLT_ERR_ARGUMENT;
}

void DEP_DebugPrintObjTbl(uint16_t usSessionId)
{
    // Tested first, so that a call with the log switched off neither waits for the lock nor looks
    // for the session.
    if (!CMF_LOG_ON(8))
        return;
    LockedSession session(usSessionId);
    // There is no return value, so a session that cannot be had just leaves the log without lines.
    if (!session)
        return;
    const ObjectTree &objects = session->pstCandidate->objects;
    for (const ObjNode *object = objects.AtOrAfter(1); object; object = objects.AtOrAfter(object->uiThisObjId + 1))
        CFG_Printf("Obj %u root %u cmd %u father %u leaf %u state %u attr 0x%x class 0x%x\r\n", object->uiThisObjId,
                   object->uiRootObjId, object->uiCmdObjId, object->uiFatherObjId, object->uiIsLeafage, object->uiState,
                   object->uiAttribute, object->pstBlock ? object->pstBlock->uiClassId : 0);
}
