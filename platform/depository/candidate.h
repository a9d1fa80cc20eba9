// What a session has edited and not yet committed: which command blocks came in, which
// objects came out of them, and which records each object changed.
//
// The changed values themselves are in the session's candidate database. Whoever writes a
// record there tells it here with an atom, or commits find nothing and rollbacks undo nothing.
//
// Objects are numbered from 1 and form a tree for each edit request: a root without block, the
// commands below it, and below each command the objects that came out of it. Atoms are numbered
// from 0. A number is not given twice until the candidate data are cleared.
//
// "No such object or atom" is PLT_ERR_NOT_FOUND.
#pragma once
#include <cstddef>
#include <cstdint>

#include "platform/forward.h"

struct DEP_OBJ_ITER;

extern "C" {

#pragma pack(push, 1)
// A command as it came in a message, wherever it begins there; its fields follow, each {u16 number,
// u8, u8 flags, u16 type, u16 length, value}.
struct DEP_OBJ_BLOCK {
    uint16_t usOptType; // 0 create, 1 set, 2 delete; 6, 32 and 187 batch
    uint16_t usLength;  // bytes after the first 4
    uint32_t uiClassId;
    uint16_t usObjSeq;
    uint16_t usFieldNum;
    uint8_t ucFlags, aucSpare13[3]; // 2 aggregate, 4 dependent, 16 clear fields
    uint16_t usFatherBlockNo, usSpare18;
};
static_assert(sizeof(DEP_OBJ_BLOCK) == 20);
#pragma pack(pop)

#pragma pack(push, 4)
// One changed record. pData and pBefore are platform blocks and belong to the atom.
//
// The data, with w = (fields + 31) / 32 and s = length of all values: u16 operation (0 create,
// 1 set, 2 delete), u16 length 24 + 8w + s of what follows, u32 class, u16 0, 2 bytes 0, w words
// with the changed fields, the record as a row (w words, s bytes, u32 sequence number), u32
// virtual system, 8 bytes 0. The standby gets the same bytes.
struct DEP_ATOM_CB {
    uint32_t uiRootObjId;
    uint32_t uiFatherObjId; // the object whose processing changed the record
    uint32_t uiCmdObjId;    // the command that it belongs to
    uint32_t uiDimAtomId;
    uint32_t uiDimMergeId; // the same for all atoms that changed the same record
    uint8_t *pData;
    uint32_t uiVrId;
    void *pBefore; // the record before the change, as the data model keeps it
};
#pragma pack(pop)

struct DEP_OBJ_CB {
    uint32_t uiRootObjId, uiFatherObjId, uiCmdObjId, uiThisObjId, uiIsLeafage;
    uint32_t uiState;
    uint32_t uiTransNum;
    uint16_t usCmdObjSeq;     // index of the block in its request, from 0
    uint16_t usFatherBlockNo; // from 1; 0 none
    uint32_t uiSkipped;       // a command that it depends on failed
    uint32_t uiVrId;
    // 0x1 parse again, 0x2 from a decomposition, 0x4 relations settled, 0x8 from a relation,
    // 0x10 pretreated, 0x20 takes no effect, 0x40 before done, 0x80 dummy, 0x100 complex before
    // done, 0x200 complex main done, 0x400 removal of missing data allowed, 0x800 simple,
    // 0x1000 trigger.
    uint32_t uiAttribute;
    uint32_t uiOpAttr;
    uint32_t uiWellKnownObjId; // the batch object that it belongs to, 0 none
    uint32_t uiErrInfoObjId;   // the object to show with an error, 0 none
    uint8_t ucDependent, ucWellKnown;
    DEP_OBJ_BLOCK *pstBlock;      // null for a root
    DEP_OBJ_BLOCK *pstClearBlock; // the fields to clear, or null
    struct DEP_OBJ_ITER *pstIter; // only a root's
};

// Tables with one pointer for each number in use, null where an entry is gone. They are valid
// until the next insertion or deletion.
struct DEP_OBJ_DEP {
    uint32_t uiObjNum;
    DEP_OBJ_CB **ppstObj;
};
struct DEP_ATOM_DEP {
    uint32_t uiAtomNum;
    DEP_ATOM_CB **ppstAtom;
};

// Commands whose removals of missing data are judged together. A result that is not known yet
// is 0xFFFFFFFF.
struct DEP_AGGRE_GROUP {
    uint32_t uiCount;
    uint32_t *puiCmdObjId;
    uint32_t *puiRetCode;
};
typedef uint32_t (*DEP_ITER_INSERT)(struct DEP_OBJ_ITER *pstIter, DEP_OBJ_CB *pstObj);

// --- The whole -----------------------------------------------------------------------------------

uint32_t DEP_SessionIsNullDepository(uint16_t usSessionId, uint32_t *puiNull); // 1: no atom, nothing to commit
// Drops everything but the candidate database; numbers begin anew.
void DEP_SessionClearDepositoryWithLock(uint16_t usSessionId);
// Moves everything but the candidate database. What the target had is dropped.
uint32_t DEP_SessionTransferDepository(uint16_t usFromSessionId, uint16_t usToSessionId);
uint32_t DEP_SessionGetDBID(uint16_t usSessionId, uint32_t *puiCdbId, uint32_t *puiDbId); // candidate, running
// Changes that a model patch makes to the master database: a MIM_MASTER_ATOM, empty at first.
void *DEP_SessionGetMasterAtom(uint16_t usSessionId);
bool DEP_SessionIsPatchMim(uint16_t usSessionId); // there are any
uint32_t DEP_ExactDelDepDelete(uint16_t usSessionId);
// A warning: the session's atoms near the limit of the system or of the session.
bool DEP_SessionIsGoingOverflow(uint16_t usSessionId);
void DEP_SetMaxAtomCount(uint32_t uiCount);
void DEP_ResetMaxAtomCount(void); // 61,440
void DEP_SetWarningAtomCount(uint32_t uiCount);
void DEP_ResetWarningAtomCount(void); // 51,200
uint32_t DEP_SetLastEditNullFlagForSession(uint16_t usSessionId);

// --- Objects ---------------------------------------------------------------------------------------

// Creates an object below its father, with a copy of the block. Father 0 makes a root, which
// takes no block and owns the iterator from then on; the iterator is freed when that fails. The
// object's virtual system is the one that the session works on now. The role is not looked at.
uint32_t DEP_ObjDepInsertObjByRole(uint16_t usSessionId, uint32_t uiFatherObjId, uint32_t uiRole,
                                   const DEP_OBJ_BLOCK *pstBlock, DEP_OBJ_ITER *pstIter, uint32_t *puiObjId,
                                   CFG_LOCAL_DATA *pstLocal);
// Deletes objects with all below them and their atoms: kind 2 every command of the group, kind 3
// the batch object and all that belong to it, any other the object given. The numbers are
// appended to the VEC_VECTOR when there is one. Nothing to delete is success.
uint32_t DEP_ObjDepDeleteObjTree(uint16_t usSessionId, uint32_t uiKind, uint32_t uiObjId,
                                 const DEP_AGGRE_GROUP *pstGroup, void *pstDeletedVec, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_ObjDepGetObjCB(uint16_t usSessionId, uint32_t uiObjId, DEP_OBJ_CB **ppstObj); // the live record
// A copy of the record; what it points at stays here.
uint32_t DEP_ObjCBGetThisObjRec(uint16_t usSessionId, uint32_t uiObjId, DEP_OBJ_CB *pstRec, CFG_LOCAL_DATA *pstLocal);
// The live block, which callers may rewrite in place. A root has none.
uint32_t DEP_ObjCBGetThisObj(uint16_t usSessionId, uint32_t uiObjId, DEP_OBJ_BLOCK **ppstBlock,
                             CFG_LOCAL_DATA *pstLocal);
DEP_OBJ_CB *DEP_ObjDepGetMinObjCBByCond(uint16_t usSessionId, uint32_t uiMinObjId); // as with sessions
uint32_t DEP_SessionGetObjDep(uint16_t usSessionId, DEP_OBJ_DEP *pstDep);
// The root of an edit request by its transaction number; none is success with 0.
uint32_t DEP_ObjDepGetFatherIdByTransNum(uint16_t usSessionId, uint32_t uiTransNo, uint32_t *puiRootObjId,
                                         CFG_LOCAL_DATA *pstLocal);
// The last edit had this number, even if nothing is left of it.
bool DEP_ObjDepIsLastTransNum(uint16_t usSessionId, uint32_t uiTransNo);
// The command that came in that block (from 1) of the root's request.
uint32_t DEP_ObjDepGetSrcObjByObjSeq(uint16_t usSessionId, uint32_t uiRootObjId, uint16_t usFatherBlockNo,
                                     DEP_OBJ_CB **ppstObj);

// Marks every leaf below the object; the output is 1 when there is one.
uint32_t DEP_ObjDepSetAllLeafObjAttribute(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiMask, uint32_t *puiHasLeaf,
                                          CFG_LOCAL_DATA *pstLocal);
// A phase of the object is done: marks it and the leaves below it. When the phase put new objects
// in its place (leaves that came from no decomposition), the object is finished: state 9, flag 1,
// finished 1 and the first of them. Otherwise its present state and zeros.
uint32_t DEP_SessionProcessObjAfterExecSpt(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiMask, uint32_t *puiState,
                                           uint32_t *puiFlag, uint8_t *pucFinished, uint32_t *puiNewObjId,
                                           CFG_LOCAL_DATA *pstLocal);
// Value 1 sets the bits of the mask, 0 clears them.
uint32_t DEP_CfgObjSetAttribute(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiMask, uint32_t uiValue,
                                CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_CfgObjGetAttribute(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiMask, uint32_t *puiSet,
                                CFG_LOCAL_DATA *pstLocal);

// These answer with the value itself, 0 without the object.
uint32_t DEP_CfgObjChkAttribute(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId, uint32_t uiMask);
uint32_t DEP_CfgObjGetAttributeVal(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId);
uint32_t DEP_CfgObjGetClassId(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId);
uint16_t DEP_CfgObjGetOptType(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId);
uint32_t DEP_ObjGetRootObjId(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId);
uint32_t DEP_ObjGetCmdObjId(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId);
uint32_t DEP_ObjGetParentObjId(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId);
bool DEP_ObjIsLeaf(CFG_LOCAL_DATA *pstLocal, uint16_t usSessionId, uint32_t uiObjId);
uint32_t DEP_GetCmdObjIDByObjID(uint16_t usSessionId, uint32_t uiObjId);

uint32_t DEP_ObjCBIsCmdObj(uint16_t usSessionId, uint32_t uiObjId, uint32_t *puiIsCmd, CFG_LOCAL_DATA *pstLocal);
bool DEP_ObjCBIsDependentObj(uint16_t usSessionId, uint32_t uiObjId);
uint32_t DEP_SetObjCBDependentFlag(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal);
// A batch object: what is inserted below it from now on belongs to it.
bool DEP_ObjCBIsWellKnowObj(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_SetObjCBWellKnowFlag(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_ObjCBSetThisObjState(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiState, CFG_LOCAL_DATA *pstLocal);
// A root's transaction number, which also becomes the session's last one.
uint32_t DEP_ObjCBSetTransNum(uint16_t usSessionId, uint32_t uiObjId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_ObjCBSetCmdSeqAndFartherBlockNo(uint16_t usSessionId, uint32_t uiObjId, uint16_t usCmdSeq,
                                             uint16_t usFatherBlockNo, CFG_LOCAL_DATA *pstLocal);
// The object owns the block from then on; on failure the caller keeps it.
uint32_t DEP_ObjCBSetClearFieldObj(uint16_t usSessionId, uint32_t uiObjId, DEP_OBJ_BLOCK *pstClearBlock,
                                   CFG_LOCAL_DATA *pstLocal);
bool DEP_PreDecomposeIsCompositeFieldExist(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal);

// --- Order of processing ---------------------------------------------------------------------------
//
// An iterator lists the objects of one root: each one behind its father and what is below it
// already, or at the end while the iterator has flag 1 or priority type 1. The first object is
// selected at once. The selection moves on one by one and never back, so an edit that goes on
// later starts with the first new object; when the selected object is deleted, it moves to the
// one before.

DEP_OBJ_ITER *DEP_ObjIterConstruct(uint32_t uiKind, uint32_t uiNodeSize, DEP_ITER_INSERT pfnInsert);
uint32_t DEP_ObjIterInsertObj(DEP_OBJ_ITER *pstIter, DEP_OBJ_CB *pstObj);
void DEP_ObjIterBitFlagSet(DEP_OBJ_ITER *pstIter, uint32_t uiFlag);
void DEP_ObjIterSetPriType(DEP_OBJ_ITER *pstIter, uint32_t uiPriType);
void DEP_ObjIterResetPriType(DEP_OBJ_ITER *pstIter);
uint32_t DEP_ObjIterSelectNext(DEP_OBJ_ITER *pstIter); // 0 at the end, where the last one stays selected
uint32_t DEP_ObjIterSelectThis(DEP_OBJ_ITER *pstIter); // 0 when none is selected
uint32_t DEP_ObjIterFirst(DEP_OBJ_ITER *pstIter);      // these two leave the selection alone
uint32_t DEP_ObjIterNext(DEP_OBJ_ITER *pstIter, uint32_t uiObjId);
void DEP_ObjIterLock(DEP_OBJ_ITER *pstIter); // holds the whole service; no database call in between
void DEP_ObjIterUnLock(DEP_OBJ_ITER *pstIter);
DEP_OBJ_ITER *DEP_ObjCBGetThisObjIG(uint16_t usSessionId, uint32_t uiObjId, CFG_LOCAL_DATA *pstLocal); // its root's

// --- Groups of commands, command marks -----------------------------------------------------------------

DEP_AGGRE_GROUP *DEP_AggreBlockNewCmdIdGroup(uint16_t usSessionId);
DEP_AGGRE_GROUP *DEP_AggreBlockSearchCmdIdGroup(uint16_t usSessionId, uint32_t uiCmdObjId); // null when in none
uint32_t DEP_AggreBlockInsertCmdId(DEP_AGGRE_GROUP *pstGroup, uint32_t uiCmdObjId);
// The first result of a command counts.
uint32_t DEP_AggreBlockInsertRetCode(DEP_AGGRE_GROUP *pstGroup, uint32_t uiCmdObjId, uint32_t uiRetCode);
bool DEP_IsLastAggreBlock(const DEP_AGGRE_GROUP *pstGroup, uint32_t uiCmdObjId);
// 16 (data missing) when every command of the group has it, else 0.
uint32_t DEP_CalcAggreBlockRetCode(const DEP_AGGRE_GROUP *pstGroup);
void DEP_AggreBlockCmdIdInfoDestroy(uint16_t usSessionId);
// The last command of the request before; 0 once it is deleted.
uint32_t DEP_GetSessionLastCmdObjId(uint16_t usSessionId);
uint32_t DEP_SetSessionLastCmdObjId(uint16_t usSessionId, uint32_t uiCmdObjId);
// The command that the next one depends on as its cursor; Transfer makes it the previous one.
uint32_t DEP_SetSessionCurCursorDependCmdObjId(uint16_t usSessionId, uint32_t uiCmdObjId);
uint32_t DEP_TransferCursorDependCmdObjId(uint16_t usSessionId);
uint32_t DEP_ResetSessionCursorDepend(uint16_t usSessionId);

// --- Atoms ------------------------------------------------------------------------------------------

// On success the atom belongs to the session; on failure the caller keeps it. Number 0xFFFFFFFF
// takes the next one. Any other is kept, so that a standby has the master's numbers; one that is
// taken is refused.
uint32_t DEP_AtomDepInsertAtomCB(uint16_t usSessionId, DEP_ATOM_CB *pstAtom, CFG_LOCAL_DATA *pstLocal);
uint32_t DEP_AtomDepGetAtomCB(uint16_t usSessionId, uint32_t uiAtomId, DEP_ATOM_CB **ppstAtom);
DEP_ATOM_CB *DEP_AtomDepGetNextAtomCB(uint16_t usSessionId, uint32_t uiAtomId); // 0xFFFFFFFF starts
// The nearest atom below the number given (0xFFFFFFFF: from the end) that belongs to: kind 0 the
// root, 1 the command, 8 a command of the group, 9 a command of the batch object.
uint32_t DEP_AtomDepGetPrevDimAtomByKey(uint16_t usSessionId, uint32_t uiLastAtomId, uint32_t uiKind,
                                        uint32_t uiCondObjId, const DEP_AGGRE_GROUP *pstGroup, uint32_t *puiAtomId);
bool DEP_AtomDepIsAtomExistByRootObj(uint16_t usSessionId, uint32_t uiRootObjId);
uint32_t DEP_SessionGetAtomDep(uint16_t usSessionId, DEP_ATOM_DEP *pstDep);
uint32_t DEP_SessionGetAtomNum(uint16_t usSessionId);
uint32_t DEP_SessionClearAtomDep(uint16_t usSessionId); // the objects stay and can be replayed
// Atoms that a rollback took out and that are still needed. Pointers to them stay valid.
uint32_t DEP_MoveAtomCBToRollbackAtomDep(uint16_t usSessionId, uint32_t uiAtomId);
bool DEP_SessionExistRollBackAtomDep(uint16_t usSessionId);
void DEP_SessionClearRollBackAtomDep(uint16_t usSessionId);
// For answers to a commit: the transaction numbers of the requests that changed a record, each
// once, and the position (from 1) of the command that did.
uint32_t DEP_AtomCBGetCmdTransNum(uint16_t usSessionId, uint32_t uiDimMergeId, uint32_t *puiTransNum, uint32_t uiMax,
                                  uint32_t *puiCount);
uint32_t DEP_SessionGetCmdObjSeqByDimMergeID(uint16_t usSessionId, uint32_t uiDimMergeId, uint16_t *pusCmdSeq);

} // extern "C"
