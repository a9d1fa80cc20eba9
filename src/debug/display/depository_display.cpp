/*
 * Prints sessions and the objects, groups and atoms of their candidate databases as text tables.
 * Every table is driven by ForEachSession, which hands one session at a time to a visitor that
 * prints its rows and says whether to go on. Objects can be numerous, so their display and the
 * group list that follows it share one start time, against which a Budget checks the clock. Group
 * members are first copied under the iterator's lock and printed after its release. Private
 * environments are read and printed while the depository mutex is held.
 */
#include "debug/display/depository_display.h"

#include <vector>

#include "debug/name_table.h"
#include "debug/trace_record.h"
#include "frame/state/local_data.h"
#include "frame/time/timer.h"
#include "session/session.h"

namespace
{

// An object or group query may run for 8000 ms, with a look at the clock on every 100th step.
// Atoms have no time limit but a cap of 1000 rows for each session.
constexpr uint32_t BUDGET_MS = 8000, CHECK_EVERY = 100, MAX_ATOMS = 1000;
constexpr char RULE[] =
    "\r\n------------------------------------------------------------------------------------------------------------";

// Visits sessions by ID: each lookup starts from the ID after the last one seen, so no pointer to
// an earlier session is needed to go on. The visitor returns true to continue and false to end the
// whole walk.
template <class Visit> void ForEachSession(Visit fnVisit)
{
    // Wider than the 16-bit session ID on purpose: after session 65535 it becomes 65536, which
    // fails the test against UINT16_MAX and ends the loop. In 16 bits it would wrap to 0 and the
    // walk would start over.
    uint32_t uiNext = 0;
    while (const CFG_SESSION_CB *pstSession =
               uiNext <= UINT16_MAX ? DEP_GetMinSessionByCond(static_cast<uint16_t>(uiNext)) : nullptr) {
        uiNext = pstSession->usSsnId + 1u;
        if (!fnVisit(*pstSession))
            return;
    }
}

// Made as a temporary inside a print call. It lives until the end of that full statement, so
// szText stays valid while the line is formatted, and two of them in one call have separate
// buffers.
struct DateText {
    char szText[40] = "";
    explicit DateText(const CMF_DATETIME &stTime) { CFG_GetTimeStr(&stTime, szText, g_pstCfgThis); }
};

void PrintCount(const TraceOutput &output, uint32_t uiNum)
{
    output.Line("\r\nThis table only have %u record.\r\n", uiNum);
}

void PrintSessions(const TraceOutput &output)
{
    output.Line("\r\nThis is session table");
    output.Line(RULE);
    output.Line(
        "\r\n| SsnID     LsID VsID ActVr UserName State Type MaxObjID MaxAtomID EMode  ConfigID   "
        "CandidateConfigDataID  RunningConfigDataID  TransType AgentID(Type) SyncResDB SyncTgtDB VpnId WaitMode "
        "WaitTime ConflictTime UpdateTime WaitEvt LanguageMode ForbidAction CommitImmediate MaxAtomNum "
        "ExtendValue LoadConfigType LoadConfigState|");
    output.Line(RULE);
    uint32_t uiNum = 0;
    ForEachSession([&](const CFG_SESSION_CB &stSsn) {
        char szUser[255] = "";
        DEP_SessionGetUserName(&stSsn, szUser, sizeof(szUser));
        output.Line("\r\n| 0x%04x    %4u %4u %5u %8s %s 0x%08x %8u %9u %5u  0x%08x 0x%08x  0x%08x  0x%02x  0x%08x(%u)",
                    stSsn.usSsnId, stSsn.uiLrId, stSsn.uiVrId, stSsn.uiActVr, szUser, ShortStateName(stSsn.usState),
                    stSsn.uiType, stSsn.uiMaxObjId, stSsn.uiMaxAtomId, stSsn.usEMode, stSsn.uiConfigID,
                    stSsn.uiCandidateConfigDataID, stSsn.uiRunningConfigDataID, stSsn.ucTransType, stSsn.uiAgentId,
                    stSsn.usAgentType);
        // Continues the row begun by the previous call, which is why it has no line break in
        // front. A session without a list of forbidden actions shows 0 in that column, and the
        // commit flag is reduced to 1 or 0.
        output.Line(" %10u %10u %5u %8u %8u %12u %10u %7u %12u %12u %15u %10u %11u %14u %15u|", stSsn.uiSyncResDB,
                    stSsn.uiSyncTgtDB, stSsn.uiVpnId, stSsn.ucWaitMode, stSsn.usWaitTime, stSsn.usConflictTime,
                    stSsn.usUpdateTime, stSsn.stWaitEvt.uiEvt, stSsn.uiLanguageMode,
                    stSsn.puiForbidAction ? stSsn.puiForbidAction[0] : 0,
                    stSsn.uiSsnFlags & CFG_SSNFLAG_COMMIT_IMMEDIATE ? 1 : 0, stSsn.uiMaxAtomNum, stSsn.uiExtendValue,
                    stSsn.uiLoadConfigType, stSsn.uiLoadConfigState);
        output.Line(RULE);
        ++uiNum;
        return true;
    });
    PrintCount(output, uiNum);
}

void PrintIdentities(const TraceOutput &output, void *pvOutput, CMF_DBG_PRINT pfnPrint)
{
    output.Line("\r\n| SsnID     UserName UserGroupID ChannelID TerminalType CreatTime                       editCDBID "
                "editDBID lastTransID|-> PriEnv (Type, Len, Value) ...");
    uint32_t uiNum = 0;
    ForEachSession([&](const CFG_SESSION_CB &stSsn) {
        char szUser[255] = "";
        DEP_SessionGetUserName(&stSsn, szUser, sizeof(szUser));
        output.Line("\r\n| 0x%04x    %8s  %6u   %8u  %8u  %s  %10u  %10u  0x%08x|", stSsn.usSsnId, szUser,
                    stSsn.uiUserGroupId, stSsn.uiChannelID, stSsn.uiConnectType, DateText(stSsn.stCreatTime).szText,
                    stSsn.uiEditCDBID, stSsn.uiEditDBID, stSsn.uiLastTransID);
        // Adds the environment to the end of the row just printed. Its result is not used, so a
        // session without an environment still counts as a row.
        CFG_DBG_FormatPrivEnv(&stSsn, pvOutput, pfnPrint);
        ++uiNum;
        return true;
    });
    PrintCount(output, uiNum);
}

void PrintLockTimers(const TraceOutput &output)
{
    output.Line("\r\n| SsnID     TimerID   LockTime                           LastConfigTime                     |");
    uint32_t uiNum = 0;
    ForEachSession([&](const CFG_SESSION_CB &stSsn) {
        // Sessions without a timer are left out of both the rows and the count, so this count can
        // be lower than that of the session table.
        if (stSsn.ullTimerID) {
            output.Line("\r\n| 0x%x    0x%llx  %-35s%-35s|", stSsn.usSsnId,
                        static_cast<unsigned long long>(stSsn.ullTimerID), DateText(stSsn.stLockTime).szText,
                        DateText(stSsn.stLastConfigTime).szText);
            ++uiNum;
        }
        return true;
    });
    PrintCount(output, uiNum);
}

// Large candidates would hold up the component: a look at the clock now and then.
class Budget
{
public:
    explicit Budget(uint32_t uiStartMs) : uiStartMs(uiStartMs) {}
    // Asks the clock on calls 100, 200 and so on; the && skips it on the others. The answer is not
    // kept: if call 100 returns true, call 101 returns false again. A caller therefore has to stop
    // at the first true or remember it.
    bool IsSpent() { return ++uiNum % CHECK_EVERY == 0 && CFG_JudgeRelativeTimeSpent(BUDGET_MS, uiStartMs); }

private:
    uint32_t uiStartMs, uiNum = 0;
};

void PrintObject(const TraceOutput &output, const DEP_OBJ_CB &stObj)
{
    // The block is used just for objects that have both a father and an ID of their own. For the
    // rest the class, the operation type and the attribute print as 0, while uiVrId and uiOpAttr
    // come from the object itself.
    const DEP_OBJ_BLOCK *pstBlock = stObj.uiFatherObjId && stObj.uiThisObjId ? stObj.pstBlock : nullptr;
    output.Line("\r\n|%10u   %11u   %8u   %9u   %9u  %5u %8u %11u  %6u|-> (0x%08x, %u, %u, 0x%x, 0x%x) ",
                stObj.uiRootObjId, stObj.uiFatherObjId, stObj.uiCmdObjId, stObj.uiThisObjId, stObj.uiIsLeafage,
                stObj.uiState, stObj.uiTransNum, stObj.usCmdObjSeq, stObj.uiSkipped, pstBlock ? pstBlock->uiClassId : 0,
                pstBlock ? pstBlock->usOptType : 0, stObj.uiVrId, pstBlock ? stObj.uiAttribute : 0, stObj.uiOpAttr);
    output.Line(RULE);
}

// The objects of an iterator in its order, read while nobody changes it.
struct Member {
    uint32_t uiFather, uiThis;
    bool bSelected;
};
// Returns a copy, so that the caller can print at leisure without holding the iterator's lock. An
// object without an iterator gives an empty list.
std::vector<Member> MembersOf(uint16_t usSessionId, uint32_t uiRootObjId)
{
    std::vector<Member> members;
    DEP_OBJ_ITER *pstIter = DEP_ObjCBGetThisObjIG(usSessionId, uiRootObjId, g_pstCfgThis);
    if (!pstIter)
        return members;
    // The lock spans the selection and the walk, so the mark and the order belong to the same
    // state of the iterator. An object ID of 0 ends the walk. There must be no return between here
    // and the unlock.
    DEP_ObjIterLock(pstIter);
    const uint32_t uiSelected = DEP_ObjIterSelectThis(pstIter);
    for (uint32_t uiObjId = DEP_ObjIterFirst(pstIter); uiObjId; uiObjId = DEP_ObjIterNext(pstIter, uiObjId))
        members.push_back({DEP_ObjGetParentObjId(g_pstCfgThis, usSessionId, uiObjId), uiObjId, uiObjId == uiSelected});
    DEP_ObjIterUnLock(pstIter);
    return members;
}

} // namespace

uint32_t CFG_DBG_FormatSessionTbl(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (!output)
        return CFG_ERR_BASE;
    PrintSessions(output);
    PrintIdentities(output, pvOutput, pfnPrint);
    PrintLockTimers(output);
    return CFG_OK;
}

uint32_t CFG_DBG_FormatPrivEnv(const CFG_SESSION_CB *pstSession, void *pvOutput, CMF_DBG_PRINT pfnPrint)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (!output)
        return CFG_ERR_BASE;
    if (!g_pstDepLib)
        return CFG_ERR_NULL_DEPOSITORY;
    // Held until every value is printed, since the list is read in place. Any new way out of the
    // loop has to pass the unlock below.
    if (KEL_MutexLock(g_pstDepLib->hMutex))
        return CFG_INFO_NO_SESSION;
    const DEP_ENV_LIST *pstList = pstSession->pPriEnv;
    // The list is a ring whose head takes part as if it were an element. The walk starts at the
    // element after the head and stops on coming back to the head's address, which must never be
    // read as a value; a null link ends it too.
    const auto *pstEnd = reinterpret_cast<const DEP_ENV_VALUE *>(pstList);
    for (const DEP_ENV_VALUE *pstValue = pstList ? pstList->pstNext : nullptr; pstValue && pstValue != pstEnd;
         pstValue = pstValue->pstNext) {
        const auto *pucValue = static_cast<const uint8_t *>(pstValue->pValue);
        // A missing value prints no bytes, while the length column still shows the stored length.
        const uint32_t uiLen = pucValue ? pstValue->uiLength : 0;
        output.Line("(%.16s, %4u,", pstValue->acName, pstValue->uiLength);
        if (pstValue->uiType == PLT_DATA_TEXT) {
            // The length goes in as the precision, so the text needs no terminating zero. Other
            // types come out as hex bytes: the two bytes 01 0a give " 0x 01 0a ) ".
            output.Line(" %.*s)", static_cast<int>(uiLen), pucValue ? reinterpret_cast<const char *>(pucValue) : "");
            continue;
        }
        output.Line(" 0x ");
        for (uint32_t n = 0; n < uiLen; ++n)
            output.Line("%02x ", pucValue[n]);
        output.Line(") ");
    }
    PLT_MutexUnlock(g_pstDepLib->hMutex);
    // A session without a list is reported as a null parameter, but after the mutex has been
    // released.
    return pstList ? CFG_OK : CFG_ERR_PARA_NULLPTR;
}

uint32_t CFG_DBG_FormatObjTbl(uint32_t uiType, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (!output)
        return CFG_ERR_BASE;
    // Taken once, before the first session. Each session gets a new Budget with a new step
    // counter, but all of them measure from this moment, so the 8000 ms cover the whole display
    // and not one session.
    const uint32_t uiStartMs = QEB_GetCpuTickElapse2Ms();
    ForEachSession([&](const CFG_SESSION_CB &stSsn) {
        const DEP_OBJ_CB *pstObj = DEP_ObjDepGetMinObjCBByCond(stSsn.usSsnId, 0);
        if (!pstObj)
            return true;
        output.Line("\r\nThis is obj table, SsnID = 0x%04x", stSsn.usSsnId);
        // In such a state the rows are replaced by a notice with the state number, and the walk
        // goes on to the next session.
        if (CFG_SessionIsProcObjAtomState(stSsn.usState)) {
            output.Line("\r\nThis session is busys,cannot show the obj data,state = %u.", stSsn.usState);
            return true;
        }
        output.Line(RULE);
        output.Line("\r\n| RootObjID   FatherObjID   CmdObjID   ThisObjID   IsLeafage  State TransNum usCmdObjSeq  "
                    "skiped|-> (ClassID  OpType VrId Attribute OpAttr)");
        output.Line(RULE);
        Budget budget(uiStartMs);
        uint32_t uiNum = 0;
        // The next object is looked up by ID, from one past the current ID, so the loop follows
        // the order of object IDs.
        for (; pstObj; pstObj = DEP_ObjDepGetMinObjCBByCond(stSsn.usSsnId, pstObj->uiThisObjId + 1)) {
            PrintObject(output, *pstObj);
            ++uiNum;
            // Checked after the row is printed, so the number in the notice includes that row.
            // With the time already used up, a session still prints 100 rows before the first look
            // at the clock. Returning false also drops the sessions that would follow.
            if (budget.IsSpent()) {
                output.Line("\r\n Obj query is not completed(%u). \r\n", uiNum);
                return false;
            }
        }
        output.Line("\r\nThis table only have %u record\r\n", uiNum);
        CFG_DBG_FormatSpecSsnIGList(uiType, pvOutput, pfnPrint, stSsn.usSsnId, uiStartMs);
        return true;
    });
    return CFG_OK;
}

uint32_t CFG_DBG_FormatSpecSsnIGList(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, uint16_t usSessionId,
                                     uint32_t uiStartTick)
{
    constexpr uint32_t IN_A_LINE = 10;
    const TraceOutput output(pvOutput, pfnPrint);
    if (!output)
        return CFG_ERR_BASE;
    output.Line("\r\nThe IG list as follow : [FatherObj, ThisObj]");
    Budget budget(uiStartTick);
    uint32_t uiGroups = 0;
    bool bSpent = false;
    for (const DEP_OBJ_CB *pstObj = DEP_ObjDepGetMinObjCBByCond(usSessionId, 0); pstObj && !bSpent;
         pstObj = DEP_ObjDepGetMinObjCBByCond(usSessionId, pstObj->uiThisObjId + 1)) {
        // Called for every object, not just for those that start a group, so a long stretch of
        // objects with a father is also timed. An object without a father is the root of a group.
        bSpent = budget.IsSpent();
        if (bSpent || pstObj->uiFatherObjId)
            continue;
        output.Line("\r\n[IG List %u]: ", uiGroups++);
        uint32_t uiNum = 0;
        for (const Member &stMember : MembersOf(usSessionId, pstObj->uiThisObjId)) {
            // Breaks the line before the 11th, 21st and following members. The test for a nonzero
            // uiNum keeps the first member on the line of the group's title.
            if (uiNum && uiNum % IN_A_LINE == 0)
                output.Line("\r\n           ");
            output.Line(stMember.bSelected ? "-> *[%2u, %3u]" : "-> [%3u, %3u]", stMember.uiFather, stMember.uiThis);
            ++uiNum;
            // Sets the outer flag before leaving, because break ends just the member loop. The
            // flag then stops the object loop and selects the closing notice, whose number
            // includes the group that was cut short.
            if ((bSpent = budget.IsSpent()))
                break;
        }
    }
    if (bSpent)
        output.Line("\r\n IG query is not completed(%u). \r\n", uiGroups);
    else
        output.Line("\r\nThe total number of IG is %u \r\n", uiGroups);
    return CFG_OK;
}

uint32_t CFG_DBG_FormatAtomTbl(uint32_t, void *pvOutput, CMF_DBG_PRINT pfnPrint, void *, const uint32_t *)
{
    const TraceOutput output(pvOutput, pfnPrint);
    if (!output)
        return CFG_ERR_BASE;
    ForEachSession([&](const CFG_SESSION_CB &stSsn) {
        // The first atom is asked for with 0xFFFFFFFF as the previous ID; after that the ID of the
        // atom just printed leads to the next one.
        const DEP_ATOM_CB *pstAtom = DEP_AtomDepGetNextAtomCB(stSsn.usSsnId, 0xFFFFFFFF);
        if (!pstAtom)
            return true;
        output.Line("\r\nThis is atom table, SsnID = 0x%04x", stSsn.usSsnId);
        if (CFG_SessionIsProcObjAtomState(stSsn.usState)) {
            output.Line("\r\nThis session is busys,cannot show the atom data,state = %u.", stSsn.usState);
            return true;
        }
        output.Line(RULE);
        output.Line("\r\n| RootObjID   FatherObjID   CmdObjID   DimAtomID   DimMergeID   uiVrId|-> (ClassId OpType)");
        output.Line(RULE);
        uint32_t uiNum = 0;
        for (; pstAtom && uiNum < MAX_ATOMS;
             pstAtom = DEP_AtomDepGetNextAtomCB(stSsn.usSsnId, pstAtom->uiDimAtomId), ++uiNum) {
            uint32_t uiClassId = 0;
            uint16_t usOper = 0;
            // Takes the operation from the start of the data and the class ID from pData + 4.
            // Copying with memcpy makes no demand on alignment. An atom without data prints 0 for
            // both.
            if (pstAtom->pData) {
                memcpy(&usOper, pstAtom->pData, sizeof(usOper));
                memcpy(&uiClassId, pstAtom->pData + 4, sizeof(uiClassId));
            }
            output.Line("\r\n|%4u   %11u   %10u   %10u   %10u        %4u  |-> (0x%08x, %u) ", pstAtom->uiRootObjId,
                        pstAtom->uiFatherObjId, pstAtom->uiCmdObjId, pstAtom->uiDimAtomId, pstAtom->uiDimMergeId,
                        pstAtom->uiVrId, uiClassId, usOper);
            output.Line(RULE);
        }
        // Counts the rows printed, so it does not go beyond MAX_ATOMS.
        output.Line("\r\nThis table only have %u record\r\n", uiNum);
        return true;
    });
    return CFG_OK;
}
