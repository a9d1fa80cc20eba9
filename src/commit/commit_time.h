// How long the stages of a commit took; a slow commit is logged when it ends.
#pragma once
#include "commit/commit_context.h"

struct CFG_COMMIT_TIME_REC {
    // When a stage began; year 0: it did not.
    QEB_SYSTIME stPreCommitBackup;
    QEB_SYSTIME stPreCommitDbms;
    QEB_SYSTIME stCommitCheck;
    QEB_SYSTIME stDistCes;
    QEB_SYSTIME stDistUoi;
    QEB_SYSTIME stCreateDepository;
    QEB_SYSTIME stDeleteDepository;
    QEB_SYSTIME stAdmEffect;
    QEB_SYSTIME stDbmsEffect;
    QEB_SYSTIME stBaseCkp;
    QEB_SYSTIME stCommitAfter;
    // How long it took, in seconds.
    uint32_t PreCommitBackCfgTime;
    uint32_t PreCommitDbmsTime;
    uint32_t PreCommitEcmTime; // commit check, and distribution to the first group
    uint32_t PrecommitUoiTime;
    uint32_t CreateDepositoryTime;
    uint32_t DeleteDepositoryTime;
    uint32_t AdmEffectTime;
    uint32_t DbmsEffectTime;
    uint32_t BaseCkpTime;
    uint32_t CommitAfterTime;
};

extern "C" {

void CFG_InitCommitTime(CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal);
void CFG_DestoryCommitTime(CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal);
void CFG_LogCommitTime(CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal);

// A stage begins (Init) and ends (Get). A context without a record is left alone.
typedef void CFG_COMMIT_TIME_FN(CFG_COMMIT_CONTEXT *pstCommit, CFG_LOCAL_DATA *pstLocal);
CFG_COMMIT_TIME_FN CFG_InitPreCommitBackCfgTime;
CFG_COMMIT_TIME_FN CFG_InitBeginPreCommitDbmsTime;
CFG_COMMIT_TIME_FN CFG_InitBeginPreCommitEcmTime;
CFG_COMMIT_TIME_FN CFG_InitBeginCreateDepositoryTime;
CFG_COMMIT_TIME_FN CFG_InitBeginDeleteDepositoryTime;
CFG_COMMIT_TIME_FN CFG_InitBeginAdmEffectTime;
CFG_COMMIT_TIME_FN CFG_InitBeginDbmsEffectTime;
CFG_COMMIT_TIME_FN CFG_InitBeginBaseCkpTime;
CFG_COMMIT_TIME_FN CFG_InitBeginCommitAfterTime;
CFG_COMMIT_TIME_FN CFG_GetPreCommitBackCfgTime;
CFG_COMMIT_TIME_FN CFG_GetPreCommitDbmsTime;
CFG_COMMIT_TIME_FN CFG_GetPreCommitEcmTime;
CFG_COMMIT_TIME_FN CFG_GetPreCommitDistEcmTime;
CFG_COMMIT_TIME_FN CFG_GetPreCommitDistUoiTime;
CFG_COMMIT_TIME_FN CFG_GetCreateDepositoryTime;
CFG_COMMIT_TIME_FN CFG_GetDeleteDepositoryTime;
CFG_COMMIT_TIME_FN CFG_GetAdmEffectTime;
CFG_COMMIT_TIME_FN CFG_GetDbmsEffectTime;
CFG_COMMIT_TIME_FN CFG_GetBaseCkpEffectTime;
CFG_COMMIT_TIME_FN CFG_GetCommitAfterTime;

} // extern "C"
