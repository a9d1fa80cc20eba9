/*
 * Carries the state of virtual systems between the boards: the records a buildrun has touched, the
 * virtual systems themselves, the results of their restores, single values, user name locks and
 * the times of changes and saves. Extract functions write records into the caller's buffer and
 * report length and end; restore functions put them into control blocks, the platform or a
 * session's candidate. The two buildrun lists may need several chunks, and their handle remembers
 * the progress between calls. Order matters on the receiving side: several restores fail when the
 * control block of the virtual system does not exist yet, while the one for the reset mode inserts
 * it.
 */
#include "backup/type/vs_type.h"

#include <algorithm>

#include "backup/domain_record.h"
#include "backup/transaction.h"
#include "backup/type/startup_file.h"
#include "checkpoint/checkpoint_folder.h"
#include "frame/state/configuration_id.h"
#include "platform/database/records.h"
#include "session/lock/system_lock.h"
#include "vs/birth.h"
#include "vs/description.h"
#include "vs/held_file.h"
#include "vs/home_folder.h"
#include "vs/life_cycle.h"
#include "vs/reach.h"
#include "vs/reset.h"
#include "vs/waiting_files.h"

namespace
{

constexpr uint16_t TABLE_PUB_NUMBER = 6169;
// The first field selects the row by the number of the virtual system; the second is the one read
// or written.
constexpr uint8_t FIELD_PUB_VS = 1, FIELD_PUB_VALUE = 2;
// The room that both boards reckon for each record of a buildrun. The records are shorter.
constexpr uint32_t BUILDRUN_VR_ROOM = 36, BUILDRUN_INST_ROOM = 44;

// The handles of the two walks over a buildrun's records say how many have been sent: the records
// themselves may be gone when the walk goes on.
struct BuildrunWalk {
    // Taken from the handle at the start of a call and written back, increased, at its end.
    uint64_t ullSent;
    // Counts from the head of the list again in each call.
    uint64_t ullSeen = 0;
    // Counts as it answers, so it must be asked exactly once for each record met. With ullSent at
    // 2 it says false for the first two records and true from the third on.
    bool IsNew() { return ullSeen++ >= ullSent; }
};

// The payload is one record with a value of one virtual system.
uint32_t TakeWord(CFG_BAK_VS_WORD &stWord, uint32_t uiLen, const void *pvData)
{
    // Both a shorter and a longer payload are refused. After an error the caller must not use
    // stWord.
    bool bWhole = uiLen == sizeof(stWord) && GetRecord(stWord, uiLen, pvData);
    return bWhole ? CFG_OK : Fail(CFG_ERR_PARA_NULLPTR, "VsWord");
}

// ---- The number of a session's virtual system

CMF_DB_CONDS NumberOf(uint32_t uiVrID)
{
    // One condition only: the row whose first field equals the number. The extraction and the
    // restore both build it here, so they address the same row.
    CMF_DB_CONDS stConds{};
    stConds.usNum = 1;
    stConds.astCond[0].ucFieldId = FIELD_PUB_VS;
    memcpy(stConds.astCond[0].aucValue, &uiVrID, sizeof(uiVrID));
    return stConds;
}

constexpr CMF_DB_FIELDS PUB_VALUE = {1, {FIELD_PUB_VALUE}};

// The buffer points at the caller's variable and does not hold the value, so the variable must
// outlive it. A select writes through it, an update reads from it.
CMF_DB_RECBUF BufferOf(uint32_t &uiValue)
{
    return {0, 1, sizeof(uiValue), 0, reinterpret_cast<uint8_t *>(&uiValue)};
}

// ---- Times of changes and saves

bool HasTicks(const CFG_VR_CTRL_CB &stVrCb, const CFG_VS_COMM_CB &stVs)
{
    // A virtual system that is served by another one has no configuration of its own, and so no
    // times worth sending. Of the others, only those running or stopped count.
    bool bOwnConfig = ServingVs(stVrCb.uiLrID, stVrCb.uiVrID) == stVrCb.uiVrID;
    return bOwnConfig && (stVs.uiVsState == CFG_VS_RUNNING || stVs.uiVsState == CFG_VS_STOPPED);
}

// Both ticks always travel together, even if only one of them has changed.
CFG_BAK_TIME_TICK TicksOf(uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    uint32_t uiChanged = 0, uiSaved = 0;
    CFG_GetLastChangedTick(pstLocal->uiLrID, uiVrID, &uiChanged, pstLocal);
    CFG_GetLastSavedTick(pstLocal->uiLrID, uiVrID, &uiSaved, pstLocal);
    return {uiVrID, uiChanged, uiSaved};
}

uint32_t AddTicks(ChunkWriter &chunk, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    return chunk.Add(TicksOf(uiVrID, pstLocal)) ? CFG_OK : Fail(CFG_ERR_BAK_DATA_LENGTH, "TimeTick");
}

uint32_t AddAllTicks(ChunkWriter &chunk, CFG_LOCAL_DATA *pstLocal)
{
    for (const CFG_VR_CTRL_CB &stVrCb : ListOf<CFG_VR_CTRL_CB>(pstLocal->stVrList)) {
        const CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(stVrCb.uiLrID, stVrCb.uiVrID);
        // A virtual system without a control block ends the walk with an error, unlike one without
        // ticks, which is just passed over.
        if (!pstVs)
            return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VsCommCB");
        if (!HasTicks(stVrCb, *pstVs)) {
            CFG_DEBUG("TimeTickExtractNext:The Vs %u do not need backup, VsMode %u, VsState %u.", stVrCb.uiVrID,
                      pstVs->uiVsMode, pstVs->uiVsState);
            continue;
        }
        // There is no continuation: all the records must fit into this one chunk, or the
        // extraction fails.
        if (uint32_t uiRet = AddTicks(chunk, stVrCb.uiVrID, pstLocal))
            return uiRet;
    }
    return CFG_OK;
}

// Deletes the virtual systems of this board that have the number or the name of the new one. The active board has
// deleted them already.
void DeleteReplacedVs(const CMF_VS_CONTAINER &stNew, CFG_LOCAL_DATA *pstLocal)
{
    // A copy, because the second check below puts the number of the old virtual system into it.
    CMF_VS_CONTAINER stOld = stNew;
    const char *szName = DEP_VsNameGet(stNew.uiLsId, stNew.uiVsId);
    // Same number, other name: if the new one is 5 \"b\" and this board has 5 \"a\", number 5 is
    // deleted. Number 0 is never deleted for its name.
    if (stNew.uiVsId && szName && strcmp(szName, stNew.acName) != 0)
        CFG_VsDelete(CFG_SESSION_NONE, &stOld, pstLocal);
    // Same name, other number: if the new one is 5 \"a\" and this board has 7 \"a\", the lookup
    // puts 7 into stOld and 7 is deleted. Only a detached virtual system is checked this way.
    if (stNew.uiMode == CFG_VS_MODE_DETACHED && CFG_GetVsIdByVsName(stNew.acName, &stOld.uiVsId, pstLocal) == CFG_OK &&
        stOld.uiVsId != stNew.uiVsId)
        CFG_VsDelete(CFG_SESSION_NONE, &stOld, pstLocal);
}

#pragma pack(push, 1)
// The record has a fixed length. The birth of the virtual system follows behind it.
struct BornVs {
    CFG_BAK_EDIT_VS stRec;
    uint64_t ullBirth;
};
#pragma pack(pop)
// The record takes the first 116 bytes and the birth the last 8. As the record comes first, a
// reader that knows only CFG_BAK_EDIT_VS can still take it from the front.
static_assert(sizeof(BornVs) == 124);

uint32_t StartVs(const CFG_BAK_EDIT_VS &stRec, uint32_t uiEvt, CFG_LOCAL_DATA *pstLocal)
{
    // The name is copied as a whole field, so the caller must have terminated it. No session
    // stands behind this start, hence CFG_SESSION_NONE.
    CMF_VS_REC stVs{.uiVsId = stRec.uiVrID, .uiLsId = stRec.uiLrID};
    memcpy(stVs.acName, stRec.szVsName, sizeof(stVs.acName));
    return Report(CFG_VsStart(&stVs, uiEvt, CFG_SESSION_NONE, pstLocal), "VsStart");
}

} // namespace

// ---- Events

uint32_t CFG_Bakevt_ResetVsCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // pvHandle must point to a whole CFG_BAK_VS_WORD: this size is passed on, and the restore
    // accepts no other.
    return Report(CFG_AppendObj2BakTransByPtrData(pstTrans, CFG_BACKUP_TYPE_VS_RESET, pvHandle, sizeof(CFG_BAK_VS_WORD),
                                                  pstLocal),
                  "AppendObj");
}

uint32_t CFG_Bakevt_ConfigTimeTickCompose(CFG_BAK_TRANS *pstTrans, void *pvHandle, CFG_LOCAL_DATA *pstLocal)
{
    // The handle is the number itself, not a pointer to it, and must not be dereferenced. The
    // extraction turns it back in the same way, and CFG_VS_ALL asks for all virtual systems.
    const auto uiVrID = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(pvHandle));
    CFG_DEBUG("CFG_Bakevt_ConfigTimeTickCompose: VsId %u.", uiVrID);
    return CFG_AppendObj2BakTrans(pstTrans, CFG_BACKUP_TYPE_TIME_TICK, uiVrID, pstLocal);
}

// ---- What a buildrun has touched

uint32_t CFG_Baktype_UpdateBuildrunVrExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                                 CFG_LOCAL_DATA *)
{
    BuildrunWalk stWalk{};
    // Copied as bytes, since nothing here guarantees that the handle is aligned for a 64-bit
    // value.
    memcpy(&stWalk.ullSent, pvData, sizeof(stWalk.ullSent));
    // A buffer of 1000 bytes gives 27 records. The minimum of 1 matters for a buffer below 36
    // bytes: with a limit of 0 the loop would send nothing and the end would never be reported.
    // Whether that one record really fits is decided by chunk.Add.
    uint32_t uiMax = std::max(*pusLen / BUILDRUN_VR_ROOM, 1u), uiNum = 0;
    ChunkWriter chunk(pvOut, *pusLen);
    const DEP_BUILDRUN_VR *pstVr = nullptr;
    // The limit is tested first, so no further record is fetched once the chunk is full. The walk
    // starts at the head each time and passes over what has been sent.
    while (uiNum < uiMax && (pstVr = DEP_GetNextBuildrunHaVRInfo(pstVr))) {
        if (!stWalk.IsNew())
            continue;
        if (!chunk.Add(CFG_BAK_BUILDRUN_VR{{}, {pstVr->uiVsId, pstVr->uiSectType}}))
            return Fail(CFG_ERR_BAK_DATA_LENGTH, "BuildrunVr");
        ++uiNum;
    }
    // Fewer records than the limit mean that the list is exhausted: the count goes back to 0 and
    // the end is reported. A list that ends with a full chunk needs one more call: with a limit of
    // 27, 54 records go out as 27, 27 and an empty chunk that carries the end mark.
    uint64_t ullSent = uiNum < uiMax ? 0 : stWalk.ullSent + uiNum;
    memcpy(pvData, &ullSent, sizeof(ullSent));
    *pucIsEnd = uiNum < uiMax;
    *pusLen = chunk.Length();
    return CFG_OK;
}

uint32_t CFG_Baktype_UpdateBuildrunVrRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *)
{
    PayloadReader reader(pvData, uiLen);
    // Stops when no whole record is left, so an empty payload is a success. If adding one fails,
    // those added before it remain.
    for (CFG_BAK_BUILDRUN_VR stRec; reader.Take(stRec);)
        if (uint32_t uiRet = DEP_AddBuildrunHaVRInfo(stRec.auiWord[0], stRec.auiWord[1]))
            return Fail(uiRet, "AddBuildrunVr");
    return CFG_OK;
}

uint32_t CFG_Baktype_UpdateBuildrunInstExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                                   CFG_LOCAL_DATA *)
{
    // The handle holds the session in its first 2 bytes and the count of sent records in the 8
    // bytes from offset 4, so it must be at least 12 bytes long.
    auto *pucHandle = static_cast<uint8_t *>(pvData);
    constexpr uint32_t WALK = 4; // in the handle, behind the session
    uint16_t usSessionId = 0;
    BuildrunWalk stWalk{};
    memcpy(&usSessionId, pucHandle, sizeof(usSessionId));
    memcpy(&stWalk.ullSent, pucHandle + WALK, sizeof(stWalk.ullSent));

    ChunkWriter chunk(pvOut, *pusLen);
    // The session leads every chunk, not just the first, because the restore reads it anew from
    // each payload. This check also makes sure that the subtraction below cannot wrap.
    if (!chunk.Add(usSessionId))
        return Fail(CFG_ERR_BAK_DATA_LENGTH, "BuildrunInst");
    // 1000 bytes give 998 / 44 = 22 records behind the session.
    uint32_t uiMax = (*pusLen - sizeof(usSessionId)) / BUILDRUN_INST_ROOM, uiNum = 0;
    const DEP_BUILDRUN_INST *pstInst = nullptr;
    while (uiNum < uiMax && (pstInst = DEP_GetNextBuildrunHaInstBySessionId(usSessionId, pstInst))) {
        if (!stWalk.IsNew())
            continue;
        CFG_DEBUG("Bak-Extract [Vr SectType Cid Iid]%u, %u, 0x%x, %u\r\n", pstInst->uiVsId, pstInst->uiSectType,
                  pstInst->uiClassId, pstInst->uiInstId);
        // The result needs no check: the limit reckons 44 bytes for a record, which is more than
        // it takes.
        chunk.Add(
            CFG_BAK_BUILDRUN_INST{{}, pstInst->uiSectType, pstInst->uiVsId, pstInst->uiClassId, pstInst->uiInstId});
        ++uiNum;
    }
    uint64_t ullSent = uiNum < uiMax ? 0 : stWalk.ullSent + uiNum;
    // Only the count is written back. The session in front of it stays, so the next call goes on
    // with the same list.
    memcpy(pucHandle + WALK, &ullSent, sizeof(ullSent));
    *pucIsEnd = uiNum < uiMax;
    *pusLen = chunk.Length();
    return CFG_OK;
}

uint32_t CFG_Baktype_UpdateBuildrunInstRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *)
{
    PayloadReader reader(pvData, uiLen);
    uint16_t usSessionId = 0;
    // Must be read before the records, as it was written before them. With an empty payload it
    // stays 0 and is not used, as no record follows.
    reader.Take(usSessionId);
    for (CFG_BAK_BUILDRUN_INST stRec; reader.Take(stRec);) {
        uint32_t uiRet =
            DEP_AddBuildrunHaTopInstance(stRec.uiVsId, stRec.uiSectType, stRec.uiClassId, stRec.uiInstId, usSessionId);
        // Traced before the result is looked at, so that a record which fails shows up as well.
        CFG_DEBUG("Bak-Restore [Vr SectType Cid Iid]%u, %u, 0x%x, %u\r\n", stRec.uiVsId, stRec.uiSectType,
                  stRec.uiClassId, stRec.uiInstId);
        if (uiRet)
            return Fail(uiRet, "AddBuildrunInst");
    }
    return CFG_OK;
}

// ---- The virtual system itself

uint32_t FillEditVs(CFG_BAK_EDIT_VS &stRec, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(uiLrID, uiVrID);
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    // Checked before stRec is touched: on an error the caller's record is unchanged.
    if (!pstVs || !pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VsCB");
    stRec = {};
    stRec.uiVrID = uiVrID;
    stRec.uiVsMode = pstVs->uiVsMode;
    stRec.uiLrID = uiLrID;
    static_assert(sizeof(stRec.szVsName) == sizeof(pstVs->acVsName));
    // Leaves out the last byte, which is 0 from the reset above, so the name is always terminated.
    memcpy(stRec.szVsName, pstVs->acVsName, sizeof(stRec.szVsName) - 1);
    stRec.uiVsState = pstVs->uiVsState;
    stRec.uiCreateEvt = pstVrCb->VsCreateEvt;
    stRec.uiStartEvt = pstVrCb->VsStartEvt;
    stRec.uiRunningTime = static_cast<uint32_t>(DEP_VsRunningTimeGet(uiLrID, uiVrID));
    return CFG_OK;
}

uint32_t CFG_Baktype_EditVsExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd, CFG_LOCAL_DATA *)
{
    const auto *pstRec = static_cast<const CFG_BAK_EDIT_VS *>(pvData);
    if (!pstRec)
        return Fail(CFG_ERR_PARA_NULLPTR, "EditVs");
    CFG_DEBUG("Backup extract VsInfo for vs %u, vs name %s, vs state is %u \r\n", pstRec->uiVrID, pstRec->szVsName,
              pstRec->uiVsState);
    // The birth is not part of the handle's record; it is looked up now, by number, and put behind
    // it.
    const BornVs stVs{*pstRec, BirthOfVs(pstRec->uiVrID)};
    return PutBlock(&stVs, sizeof(stVs), pusLen, pvOut, pucIsEnd, "EditVs");
}

uint32_t CFG_Baktype_EditVsRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_EDIT_VS stRec;
    // Reads only the front part, so a payload without the birth is accepted too.
    if (!GetRecord(stRec, uiLen, pvData))
        return Fail(CFG_ERR_PARA_INVALID, "EditVs");
    // The name came from outside and is used as a string from here on, so it is terminated first.
    stRec.szVsName[sizeof(stRec.szVsName) - 1] = '\0';
    CFG_DEBUG("Backup restore VsInfo for vs %u, vs name %s, vs state is %u \r\n", stRec.uiVrID, stRec.szVsName,
              stRec.uiVsState);
    // A batch has brought the configuration of the virtual system already, and brings its files later.
    bool bBatch = pstLocal->stBackupCb.BatchState != CFG_BATCH_END;
    // In a batch both the creation and the start run as a restore. Otherwise the events that the
    // sender noted are repeated here.
    uint32_t uiCreateEvt = bBatch ? uint32_t{CFG_VS_EVT_RESTORE} : stRec.uiCreateEvt;
    uint32_t uiStartEvt = bBatch ? uint32_t{CFG_VS_EVT_RESTORE} : stRec.uiStartEvt;

    CMF_VS_CONTAINER stVs{.uiVsId = stRec.uiVrID, .uiMode = stRec.uiVsMode, .uiLsId = stRec.uiLrID};
    memcpy(stVs.acName, stRec.szVsName, sizeof(stVs.acName));
    stVs.uiStatus = stRec.uiVsState;
    // Must come before the creation, or the old holder of the number or the name would still be in
    // the way.
    DeleteReplacedVs(stVs, pstLocal);
    // The second read asks for all 124 bytes, so this step is passed over when the payload has no
    // birth. It runs in a batch only, and before the new virtual system is made.
    if (BornVs stBorn; bBatch && GetRecord(stBorn, uiLen, pvData) && IsVsName(stRec.szVsName))
        SetFilesOfEarlierVsAside(stBorn.stRec.uiVrID, stBorn.stRec.szVsName, stBorn.ullBirth, pstLocal);
    // A failed creation is only logged. Whether the virtual system exists is decided by the
    // lookups of its control blocks further down.
    if (CFG_VsCreate(&stVs, uiCreateEvt, pstLocal))
        CFG_DEBUG("ERROR_ON_VS_CREATE\r\n   (VS_ID: %u)", stRec.uiVrID);
    // In any other state the virtual system is created but not started; its state is just stored
    // below.
    if (stRec.uiVsState == CFG_VS_RUNNING)
        if (uint32_t uiRet = StartVs(stRec, uiStartEvt, pstLocal))
            return uiRet;

    CFG_VS_COMM_CB *pstVs = DEP_VsCommCBGet(stRec.uiLrID, stRec.uiVrID);
    if (!pstVs)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VsCommCB");
    // The running time goes on from the sender's value and does not begin at 0 here.
    pstVs->ullRunningMs = stRec.uiRunningTime;
    CMF_TimeStampSet(&pstVs->stBackup);
    if (!CFG_GetRealVrCtrlCB(stRec.uiLrID, stRec.uiVrID, pstLocal))
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VrCtrlCB");
    // Set after the creation and the start, so that the sender's state replaces whatever those two
    // have left.
    pstVs->uiVsState = stRec.uiVsState;
    if (bBatch) // if the batch fails, the old checkpoints come back
        CFG_CkpDelOrBakVsCkpDir(stRec.uiLrID, stRec.uiVrID, 1, pstLocal);
    else
        CFG_ClearVsCkpDir(stRec.uiLrID, stRec.uiVrID, 1, pstLocal);
    return CFG_OK;
}

// ---- How the configuration of a virtual system was restored

uint32_t FillRecoverResult(CFG_BAK_RECOVER_RSLT &stRec, uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(uiLrID, uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VrCtrlCB");
    // Cleared only after the lookup has succeeded. It also gives szFile its terminator, as the
    // copy below leaves out the last byte.
    stRec = {};
    stRec.uiLrID = uiLrID;
    stRec.uiVrID = uiVrID;
    stRec.ucRecoverType = pstVrCb->stRecover.ucType;
    stRec.ucRecoverResult = pstVrCb->stRecover.ucResult;
    memcpy(stRec.szFile, pstVrCb->stRecover.szFile, sizeof(stRec.szFile) - 1);
    stRec.ucNotKept = static_cast<uint8_t>(pstVrCb->stOnePhase.uiOnePhase);
    return CFG_OK;
}

uint32_t CFG_Baktype_VsRecoverRsltExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                              CFG_LOCAL_DATA *)
{
    return PutBlock(pvData, sizeof(CFG_BAK_RECOVER_RSLT), pusLen, pvOut, pucIsEnd, "CopyBakRsltErr");
}

uint32_t CFG_Baktype_VsRecoverRsltRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_RECOVER_RSLT stRec;
    if (!GetRecord(stRec, uiLen, pvData))
        return Fail(CFG_ERR_PARA_INVALID, "RecoverRslt");
    CFG_VR_CTRL_CB *pstVrCb = CFG_GetRealVrCtrlCB(stRec.uiLrID, stRec.uiVrID, pstLocal);
    if (!pstVrCb)
        return Fail(CFG_ERR_LRVR_NOT_EXSIT, "VrCtrlCB");
    pstVrCb->stRecover.ucType = stRec.ucRecoverType;
    pstVrCb->stRecover.ucResult = stRec.ucRecoverResult;
    // The result for virtual system 0 of system 0 is that of the board as well, so the platform is
    // told its type.
    if (stRec.uiLrID == 0 && stRec.uiVrID == 0)
        Dep_SetRecoverType(stRec.ucRecoverType);
    // Terminated in the record, before the copy, so the control block never holds an open string.
    stRec.szFile[sizeof(stRec.szFile) - 1] = '\0';
    memcpy(pstVrCb->stRecover.szFile, stRec.szFile, sizeof(stRec.szFile));
    pstVrCb->stOnePhase.uiOnePhase = stRec.ucNotKept;
    // The record carries no time, so this is the moment of arrival on this board's own clock.
    CMF_GetCurrentTime(&pstVrCb->stOnePhase.stTime);
    return CFG_OK;
}

// ---- Single values of virtual systems

uint32_t CFG_Baktype_LastSaveConfigIdExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                                 CFG_LOCAL_DATA *pstLocal)
{
    // PutDomains has set the numbers of the record before the function is called; only the value
    // is added here.
    return PutDomains<CFG_BAK_VS_WORD>(pusLen, pvOut, pucIsEnd, pstLocal, [](CFG_BAK_VS_WORD &stRec) {
        CFG_DEBUG("Backup exteact VsLastSaveConfigID for vs %u \r\n", stRec.uiVrID);
        stRec.uiValue = DEP_GetVsConfigIDOfLastSave(stRec.uiLrID, stRec.uiVrID);
    });
}

uint32_t CFG_Baktype_LastSaveConfigIdRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    // Each record names its own virtual system, so the order of the records does not matter.
    return TakeDomains<CFG_BAK_VS_WORD>(uiLen, pvData, sizeof(CFG_BAK_VS_WORD), pstLocal,
                                        [](const CFG_BAK_VS_WORD &stRec) {
                                            CFG_DEBUG("Backup restore VsLastSaveConfigID for vs %u \r\n", stRec.uiVrID);
                                            DEP_SetVsConfigIDOfLastSave(stRec.uiLrID, stRec.uiVrID, stRec.uiValue);
                                        });
}

uint32_t CFG_Baktype_VsLoginRiskSavTipsFlgExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                                      CFG_LOCAL_DATA *)
{
    // The handle must be a whole CFG_BAK_VS_WORD, which is the exact length that TakeWord demands
    // on the other side.
    return PutBlock(pvData, sizeof(CFG_BAK_VS_WORD), pusLen, pvOut, pucIsEnd, "CopyRiskErr");
}

uint32_t CFG_Baktype_VsLoginRiskSavTipsFlgRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *)
{
    CFG_BAK_VS_WORD stWord;
    if (uint32_t uiRet = TakeWord(stWord, uiLen, pvData))
        return uiRet;
    // A refusal by the platform is returned unchanged as the result of the restore.
    return DEP_VsLoginRiskSavTipsFlgSet(stWord.uiLrID, stWord.uiVrID, stWord.uiValue);
}

uint32_t CFG_Baktype_VsResetExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                        CFG_LOCAL_DATA *)
{
    return PutBlock(pvData, sizeof(CFG_BAK_VS_WORD), pusLen, pvOut, pucIsEnd, "VsReset");
}

uint32_t CFG_Baktype_VsResetRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_VS_WORD stWord;
    if (!pstLocal)
        return Fail(CFG_ERR_PARA_NULLPTR, "pstLocal");
    if (uint32_t uiRet = TakeWord(stWord, uiLen, pvData))
        return uiRet;
    // The reset mode of a new virtual system comes before the commit that makes the virtual system.
    if (!DEP_VsCommCBInsert(stWord.uiLrID, stWord.uiVrID, pstLocal))
        return Fail(CFG_ERR_MALLOC_FAILED, "VsCommCB");
    // Follows the insertion above, so a control block is there for the mode even when the virtual
    // system has not been created yet.
    DEP_VsResetModeSet(stWord.uiLrID, stWord.uiVrID, stWord.uiValue);
    if (stWord.uiValue == CFG_VS_RESET_NONE)
        UpdateHeldFileOnEndOfReplay(stWord.uiVrID, pstLocal);
    // Runs for every mode, CFG_VS_RESET_NONE included, and in that case after the held file has
    // been updated.
    CFG_ClearStartupFileDir(stWord.uiLrID, stWord.uiVrID, pstLocal);
    return CFG_OK;
}

uint32_t CFG_Baktype_MaxVsysidExtractNext(void *, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd, CFG_LOCAL_DATA *)
{
    uint32_t uiMaxId = DEP_VSYS_GetMaxID();
    Note("bakmaxvbsysid", uiMaxId);
    return PutRecord(uiMaxId, pusLen, pvOut, pucIsEnd, "MaxVsysid");
}

uint32_t CFG_Baktype_MaxVsysidRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *)
{
    uint32_t uiMaxId = 0;
    // A payload without a whole number counts as success and leaves the old maximum in place.
    if (!GetRecord(uiMaxId, uiLen, pvData))
        return CFG_OK;
    Note("setmaxsysid", uiMaxId);
    DEP_VSYS_SetMaxID(uiMaxId);
    return CFG_OK;
}

// ---- A value of the session's candidate. Most virtual systems have none.

uint32_t CFG_Baktype_PubDimNoExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                         CFG_LOCAL_DATA *pstLocal)
{
    if (!pvData)
        return Fail(CFG_ERR_PARA_NULLPTR, "PubDimNo");
    CFG_BAK_PUB_DIM_NO stRec{};
    // The handle needs to hold nothing but the session's number; the virtual system is taken from
    // the session.
    memcpy(&stRec.usSessionId, pvData, sizeof(stRec.usSessionId));
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(stRec.usSessionId, &pstSession))
        return Fail(uiRet, "GetSession");
    // Names the candidate together with the running database it belongs to; the restore passes the
    // same pair.
    const CMF_DB_REF stDb{pstSession->uiCandidateConfigDataID, pstSession->uiRunningConfigDataID, 0};
    const CMF_DB_CONDS stConds = NumberOf(pstSession->uiVrId);
    uint32_t uiValue = 0;
    CMF_DB_RECBUF stBuf = BufferOf(uiValue);
    uint32_t uiRet = CMF_DBInfo_SelectFirst(&stDb, TABLE_PUB_NUMBER, &stConds, &PUB_VALUE, &stBuf);
    // No row is a normal outcome. It is sent as an empty payload with the end mark, which the
    // restore takes as nothing to do.
    if (uiRet == PLT_ERR_NOT_FOUND) {
        *pusLen = 0;
        *pucIsEnd = 1;
        return CFG_OK;
    }
    if (uiRet) {
        CMF_Diag(pstLocal->ThisCid, uiRet, "get NetCfgBakPubNo wrong. vrid %u", pstSession->uiVrId);
        return Fail(uiRet, "NetCfgBakPubNo");
    }
    stRec.uiValue = uiValue;
    return PutRecord(stRec, pusLen, pvOut, pucIsEnd, "PubDimNo");
}

uint32_t CFG_Baktype_PubDimNoRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *)
{
    // The counterpart of the empty payload above. Without a data pointer even a length of 0 goes
    // on to the error below.
    if (!uiLen && pvData)
        return CFG_OK;
    CFG_BAK_PUB_DIM_NO stRec;
    if (uiLen != sizeof(stRec) || !GetRecord(stRec, uiLen, pvData))
        return Fail(CFG_ERR_PARA_INVALID, "PubBakInvPara");
    // The session is looked up on this board by the number it has on the sender, so it must exist
    // here before the record arrives.
    CFG_SESSION_CB *pstSession = nullptr;
    if (uint32_t uiRet = DEP_GetSession(stRec.usSessionId, &pstSession))
        return Fail(uiRet, "PubBakGetSsn");
    const CMF_DB_CONDS stConds = NumberOf(pstSession->uiVrId);
    // The buffer points at this copy, from which the update reads the new value.
    uint32_t uiValue = stRec.uiValue;
    CMF_DB_RECBUF stBuf = BufferOf(uiValue);
    uint32_t uiRet = CMF_TPC_UpdateRec(pstSession->uiCandidateConfigDataID, pstSession->uiRunningConfigDataID,
                                       TABLE_PUB_NUMBER, &stConds, &PUB_VALUE, &stBuf);
    // A record that the commit creates comes with its atoms.
    return uiRet && uiRet != PLT_ERR_NOT_FOUND ? Fail(uiRet, "PubBakUpNo") : CFG_OK;
}

// ---- The lock of a user name

uint32_t CFG_Baktype_UserNameLockExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                             CFG_LOCAL_DATA *)
{
    return PutBlock(pvData, sizeof(CFG_BAK_USERNAME_LOCK), pusLen, pvOut, pucIsEnd, "UserNameLock");
}

uint32_t CFG_Baktype_UserNameLockRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_BAK_USERNAME_LOCK stRec;
    if (!GetRecord(stRec, uiLen, pvData))
        return Fail(CFG_ERR_PARA_INVALID, "UserNameLock");
    // The lock must exist already: this restore fills it in but does not create it.
    CFG_USERNAME_LOCK *pstLock = CFG_GetUserNameLockCB(stRec.uiLrID, stRec.uiVrID, pstLocal);
    if (!pstLock)
        return Fail(CFG_ERR_BASE, "AppUserLock1");
    pstLock->isLock = stRec.isLock;
    pstLock->uiId = stRec.uiId;
    // The times are copied byte by byte, with the sizes they have in the record.
    memcpy(&pstLock->stLockTime, &stRec.stLockTime, sizeof(stRec.stLockTime));
    memcpy(&pstLock->stUnlockTime, &stRec.stUnlockTime, sizeof(stRec.stUnlockTime));
    constexpr size_t LONGEST = sizeof(pstLock->szUnlockUserName) - 1;
    // At most LONGEST bytes are taken and the terminator is set behind them, whether or not the
    // name in the record was terminated.
    memcpy(pstLock->szUnlockUserName, stRec.szUnlockUserName, LONGEST);
    pstLock->szUnlockUserName[LONGEST] = '\0';
    return CFG_OK;
}

// ---- When the configuration was changed and saved

uint32_t CFG_Baktype_ConfigTimeTickExtractNext(void *pvData, uint16_t *pusLen, void *pvOut, uint8_t *pucIsEnd,
                                               CFG_LOCAL_DATA *pstLocal)
{
    if (!pusLen || !pvOut)
        return Fail(CFG_ERR_PARA_NULLPTR, "TimeTick");
    // The number is in the pointer itself, as CFG_Bakevt_ConfigTimeTickCompose has put it there.
    const auto uiVrID = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(pvData));
    CFG_DEBUG("CFG_Baktype_ConfigTimeTickExtractNext: VsId %u.", uiVrID);
    // On entry *pusLen is the room in the buffer. It becomes the length of the data only on
    // success.
    ChunkWriter chunk(pvOut, *pusLen);
    // A single virtual system is sent without asking HasTicks; only the walk over all of them
    // leaves some out.
    uint32_t uiRet = uiVrID == CFG_VS_ALL ? AddAllTicks(chunk, pstLocal) : AddTicks(chunk, uiVrID, pstLocal);
    if (uiRet)
        return uiRet;
    *pusLen = chunk.Length();
    *pucIsEnd = 1;
    return CFG_OK;
}

uint32_t CFG_Baktype_ConfigTimeTickRestore(uint32_t uiLen, void *pvData, CFG_LOCAL_DATA *pstLocal)
{
    CFG_DEBUG("CFG_Baktype_ConfigTimeTickRestore: Length %u.", uiLen);
    PayloadReader reader(pvData, uiLen);
    // Takes one record or many, so the same code serves both forms of the extraction.
    for (CFG_BAK_TIME_TICK stRec; reader.Take(stRec);) {
        // The record has no uiLrID, so the ticks are stored under this board's own.
        CFG_SetLastChangedTick(pstLocal->uiLrID, stRec.uiVrID, stRec.uiLastChangedTick, pstLocal);
        CFG_SetLastSavedTick(pstLocal->uiLrID, stRec.uiVrID, stRec.uiLastSavedTick, pstLocal);
    }
    return CFG_OK;
}
