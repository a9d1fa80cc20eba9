/*
 * Measures how many seconds the steps of a commit take and writes a diagnostic log line when their
 * sum is large. A begin function stamps the system time into the record on the commit context, and
 * the matching end function turns the distance to now into seconds in the same record.
 * CFG_InitCommitTime must come first and CFG_LogCommitTime before CFG_DestoryCommitTime; without a
 * record the calls do nothing but leave a debug line.
 */
#include "commit/commit_time.h"

#include <cstdio>

#include "frame/failure.h"
#include "frame/state/local_data.h"

namespace
{

constexpr uint32_t LOG_SLOW_COMMIT = 0x081510CD;
constexpr uint32_t SLOW_SECONDS = 30, SLOW_SECONDS_IN_TEST = 1;
constexpr uint32_t SCENE_SLOW_COMMIT = 100;

// No decision depends on these times, so a record that is not there is no failure.
CFG_COMMIT_TIME_REC *TimeOf(const CFG_COMMIT_CONTEXT *pstCommit)
{
    if (pstCommit && pstCommit->pstTime)
        return pstCommit->pstTime;
    CFG_DEBUG("file=[%s] line=[%d]  \r\n", __FILE__, __LINE__);
    return nullptr;
}

// The member pointer selects which stamp is written, so one body serves all the stages. A second
// call for the same stage overwrites the first stamp.
void Begin(const CFG_COMMIT_CONTEXT *pstCommit, QEB_SYSTIME CFG_COMMIT_TIME_REC::*pBegin)
{
    if (CFG_COMMIT_TIME_REC *pstTime = TimeOf(pstCommit))
        QEB_SystimeGet(&(pstTime->*pBegin));
}

void End(const CFG_COMMIT_CONTEXT *pstCommit, const QEB_SYSTIME CFG_COMMIT_TIME_REC::*pBegin,
         uint32_t CFG_COMMIT_TIME_REC::*pSeconds)
{
    CFG_COMMIT_TIME_REC *pstTime = TimeOf(pstCommit);
    // Year 0 marks a stage that never began, for instance a distribution the session did not ask
    // for; its seconds are then left alone. This relies on a new record starting with year 0.
    if (!pstTime || !(pstTime->*pBegin).usYear)
        return;
    QEB_SYSTIME stNow{};
    QEB_SystimeGet(&stNow);
    CFG_SysTimeCalSec(&(pstTime->*pBegin), &stNow, &(pstTime->*pSeconds));
}

} // namespace

void CFG_InitCommitTime(CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal)
{
    if (pstCommit)
        pstCommit->pstTime = NewBlock<CFG_COMMIT_TIME_REC>(pstLocal);
    // Called only for its debug line, which shows that there is no context or that no memory was
    // available for the record.
    TimeOf(pstCommit);
}

void CFG_DestoryCommitTime(CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *)
{
    if (!TimeOf(pstCommit))
        return;
    FreeBlock(pstCommit->pstTime);
    // Cleared so that a later begin, end or second destroy finds no record instead of freed
    // memory.
    pstCommit->pstTime = nullptr;
}

void CFG_LogCommitTime(CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_COMMIT_TIME_REC *pstTime = TimeOf(pstCommit);
    if (!pstTime || !pstLocal)
        return;
    const CFG_COMMIT_TIME_REC &stTime = *pstTime;
    uint32_t uiSum = stTime.PreCommitBackCfgTime + stTime.PreCommitDbmsTime + stTime.PreCommitEcmTime +
                     stTime.PrecommitUoiTime + stTime.CreateDepositoryTime + stTime.DeleteDepositoryTime +
                     stTime.AdmEffectTime + stTime.DbmsEffectTime + stTime.BaseCkpTime + stTime.CommitAfterTime;
    // The limit applies to the sum, not to a single stage: ten stages of 3 seconds reach 30 and
    // are logged, while a total of 29 is not. In the test scene 1 second is enough.
    if (uiSum < (DEP_IsStubTestScene(SCENE_SLOW_COMMIT) ? SLOW_SECONDS_IN_TEST : SLOW_SECONDS))
        return;

    // The labels take just under 200 characters and ten values of at most ten digits add 100, so
    // 512 leaves room. Check this again when a stage is added.
    char szLine[512];
    snprintf(szLine, sizeof(szLine),
             "PreCommitBackCfgTime=%u, PreCommitDbmsTime=%u, PreCommitEcmTime=%u, PrecommitUoiTime = %u, "
             "AdmEffectTime=%u, BaseCkpTime=%u, CommitAfterTime=%u, CreateDepositoryTime=%u, DbmsEffectTime=%u, "
             "DeleteDepositoryTime=%u",
             stTime.PreCommitBackCfgTime, stTime.PreCommitDbmsTime, stTime.PreCommitEcmTime, stTime.PrecommitUoiTime,
             stTime.AdmEffectTime, stTime.BaseCkpTime, stTime.CommitAfterTime, stTime.CreateDepositoryTime,
             stTime.DbmsEffectTime, stTime.DeleteDepositoryTime);
    SSP_DiagLog(pstLocal->ThisCid, LOG_SLOW_COMMIT, "%u%s", uiSum, szLine);
}

// Both macros pair a public name with record members. A new stage needs a BEGIN, an END, a term in
// the sum and a place in the log line, or its time goes unseen.
#define BEGIN(name, begin)                                                                                             \
    void name(CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *)                                                         \
    {                                                                                                                  \
        Begin(pstCommit, &CFG_COMMIT_TIME_REC::begin);                                                                 \
    }
#define END(name, begin, seconds)                                                                                      \
    void name(CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *)                                                         \
    {                                                                                                                  \
        End(pstCommit, &CFG_COMMIT_TIME_REC::begin, &CFG_COMMIT_TIME_REC::seconds);                                    \
    }

// stDistCes and stDistUoi have an END but no BEGIN, because the two distribution functions in
// commit_stage.cpp stamp them directly. The commit check and the CES distribution both deliver
// their seconds to PreCommitEcmTime, so the sum has one term for the ECM.
BEGIN(CFG_InitPreCommitBackCfgTime, stPreCommitBackup)
BEGIN(CFG_InitBeginPreCommitDbmsTime, stPreCommitDbms)
BEGIN(CFG_InitBeginPreCommitEcmTime, stCommitCheck)
BEGIN(CFG_InitBeginCreateDepositoryTime, stCreateDepository)
BEGIN(CFG_InitBeginDeleteDepositoryTime, stDeleteDepository)
BEGIN(CFG_InitBeginAdmEffectTime, stAdmEffect)
BEGIN(CFG_InitBeginDbmsEffectTime, stDbmsEffect)
BEGIN(CFG_InitBeginBaseCkpTime, stBaseCkp)
BEGIN(CFG_InitBeginCommitAfterTime, stCommitAfter)
END(CFG_GetPreCommitBackCfgTime, stPreCommitBackup, PreCommitBackCfgTime)
END(CFG_GetPreCommitDbmsTime, stPreCommitDbms, PreCommitDbmsTime)
END(CFG_GetPreCommitEcmTime, stCommitCheck, PreCommitEcmTime)
END(CFG_GetPreCommitDistEcmTime, stDistCes, PreCommitEcmTime)
END(CFG_GetPreCommitDistUoiTime, stDistUoi, PrecommitUoiTime)
END(CFG_GetCreateDepositoryTime, stCreateDepository, CreateDepositoryTime)
END(CFG_GetDeleteDepositoryTime, stDeleteDepository, DeleteDepositoryTime)
END(CFG_GetAdmEffectTime, stAdmEffect, AdmEffectTime)
END(CFG_GetDbmsEffectTime, stDbmsEffect, DbmsEffectTime)
END(CFG_GetBaseCkpEffectTime, stBaseCkp, BaseCkpTime)
END(CFG_GetCommitAfterTime, stCommitAfter, CommitAfterTime)
