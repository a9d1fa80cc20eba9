/*
 * Writes text about a delay to the platform's start log. The entry point works during an upgrade:
 * it writes the caller's text and result, then lets the result decide what follows. A locked
 * system adds the last lock trace record, too many sessions add a table of the sessions, and other
 * results add nothing. The two detail functions do not test for an upgrade themselves, so a direct
 * call writes at other times too.
 */
#include "debug/trace/delay_log.h"

#include "debug/log_id.h"
#include "debug/trace_record.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "session/lock/lock_trace.h"

void CFG_LogIssuAppdbToStartlog(const char *szText, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal)
{
    if (!IsUpgrading(pstLocal))
        return;
    SSP_STLogToFile(CFG_START_LOG, "[CMF]%s %x\n", szText, uiRet);
    if (uiRet == CFG_ERR_SYSTEM_LOCKED)
        CFG_LogLockinfoToStartlog();
    else if (uiRet == CFG_ERR_OVER_MAX_SESSION)
        CFG_LogSsninfoToStartlog();
}

void CFG_LogLockinfoToStartlog(void)
{
    void *pvCursor = nullptr;
    // The null cursor starts the search at the last record. Without any record not even the
    // heading is written.
    const auto *pstRec = static_cast<const CFG_LOCK_TRACE_REC *>(CMF_DebugInfoLast(CFG_DBGTYPE_LOCK, &pvCursor));
    if (!pstRec)
        return;
    const QEB_SYSTIME stLock = pstRec->LockTime, stUnLock = pstRec->UnLockTime;
    SSP_STLogToFile(CFG_START_LOG, "[CMF]SsnID   VsId        LockType    UnLockMode  LockEvt     IsLockWait  IsRelock  "
                                   "WaitShareNum ExclusiveNum IsExclusiveWait   LockTime                           "
                                   "UnLockTime\n");
    // The TimeColumn temporaries live until the end of this statement, so their szText stays valid
    // during the call.
    SSP_STLogToFile(CFG_START_LOG,
                    "[CMF]0x%08x  0x%08x  0x%08x  0x%08x  0x%08x  0x%08x  0x%08x  0x%08x  0x%08x   0x%08x      %s%s\n",
                    pstRec->SsnID, pstRec->VsId, pstRec->LockType, pstRec->UnLockMode, pstRec->LockEvt,
                    pstRec->IsLockWait, pstRec->IsRelock, pstRec->WaitShareNum, pstRec->ExclusiveNum,
                    pstRec->IsExclusiveWait, TimeColumn(stLock).szText, TimeColumn(stUnLock).szText);
}

void CFG_LogSsninfoToStartlog(void)
{
    SSP_STLogToFile(CFG_START_LOG,
                    "[CMF]| SsnID     LsID VsID ActVr UserName State Type MaxObjID MaxAtomID EMode  ConfigID "
                    "  CandidateConfigDataID  RunningConfigDataID  TransType AgentID(Type) SyncResDB "
                    "SyncTgtDB VpnId WaitMode WaitTime ConflictTime UpdateTime WaitEvt|\n");
    uint32_t uiNum = 0, uiNext = 0;
    // uiNext is wider than a session number on purpose: after 65535 it becomes 65536 instead of
    // wrapping to 0 and starting over. The bound is tested before the cast narrows it to 16 bits.
    while (const CFG_SESSION_CB *pstSession =
               uiNext <= CFG_SESSION_NONE ? DEP_GetMinSessionByCond(static_cast<uint16_t>(uiNext)) : nullptr) {
        const CFG_SESSION_CB &stSsn = *pstSession;
        // Starts empty so that the row still has a valid string if the name lookup writes nothing.
        char szUser[255] = "";
        DEP_SessionGetUserName(pstSession, szUser, sizeof(szUser));
        SSP_STLogToFile(CFG_START_LOG,
                        "[CMF]| 0x%04x    %4u %4u %5u %8s %5u 0x%08x %8u %9u %5u  0x%08x 0x%08x  0x%08x  0x%02x  "
                        "0x%08x(%u) %u %u %u %u %u %u %u %u|\n",
                        stSsn.usSsnId, stSsn.uiLrId, stSsn.uiVrId, stSsn.uiActVr, szUser, stSsn.usState, stSsn.uiType,
                        stSsn.uiMaxObjId, stSsn.uiMaxAtomId, stSsn.usEMode, stSsn.uiConfigID,
                        stSsn.uiCandidateConfigDataID, stSsn.uiRunningConfigDataID, stSsn.ucTransType, stSsn.uiAgentId,
                        stSsn.usAgentType, stSsn.uiSyncResDB, stSsn.uiSyncTgtDB, stSsn.uiVpnId, stSsn.ucWaitMode,
                        stSsn.usWaitTime, stSsn.usConflictTime, stSsn.usUpdateTime, stSsn.stWaitEvt.uiEvt);
        // The next search starts one above the number just printed, so a session is not listed
        // twice.
        uiNext = stSsn.usSsnId + 1u;
        ++uiNum;
    }
    SSP_STLogToFile(CFG_START_LOG, "[CMF]This table only have %u record.\n", uiNum);
}
