// How a request finds its handler by the state of its session.
#include "frame/entry/session_machine.h"

#include "checkpoint/clear/clear_interface.h"
#include "checkpoint/delete_checkpoint.h"
#include "checkpoint/difference/difference_query.h"
#include "checkpoint/restore_checkpoint.h"
#include "checkpoint/rollback/rollback_pass.h"
#include "checkpoint/rollback/rollback_target.h"
#include "commit/commit_effect.h"
#include "commit/commit_request.h"
#include "commit/edit/discard_edit.h"
#include "commit/edit/edit_config.h"
#include "commit/edit/edit_end.h"
#include "commit/edit/edit_rollback.h"
#include "commit/edit/template_edit.h"
#include "commit/pre_commit.h"
#include "commit/trial/commit_testrun.h"
#include "commit/validate.h"
#include "debug/display/message_print.h"
#include "file/save/machine_save.h"
#include "file/save/save_completion.h"
#include "file/startup/startup_action.h"
#include "frame/entry/admission.h"
#include "frame/entry/maintenance.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "ha/role/interrupted_session.h"
#include "ha/smoothing/full_sync.h"
#include "ha/upgrade/script_lock.h"
#include "ha/verification/location_verification.h"
#include "query/application/application_database.h"
#include "query/buildrun.h"
#include "query/inner/inner_answer.h"
#include "query/query_data.h"
#include "restore/replay/auto_execution.h"
#include "restore/replay/buildrun.h"
#include "session/create_session.h"
#include "session/delete_session.h"
#include "session/edit_session.h"
#include "session/lock/cmf_lock.h"
#include "session/lock/lock_config.h"
#include "session/session.h"
#include "session/transaction.h"

namespace
{

// The table speaks of states and phases only.
constexpr uint32_t FAILOVER = CFG_SESSION_STATE_FAILOVER;
constexpr uint32_t IDLE = CFG_SESSION_STATE_IDLE;
constexpr uint32_t DELETING = CFG_SESSION_STATE_DELETING;
constexpr uint32_t READY = CFG_SESSION_STATE_READY;
constexpr uint32_t DELETE_TRANS = CFG_SESSION_STATE_DELETE_TRANS;
constexpr uint32_t EDITCONFIG_DECOMPOSE = CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE;
constexpr uint32_t EDITCONFIG_ROLLBACK = CFG_SESSION_STATE_EDITCONFIG_ROLLBACK;
constexpr uint32_t PRE_COMMIT = CFG_SESSION_STATE_PRE_COMMIT;
constexpr uint32_t COMMIT_EFFECT = CFG_SESSION_STATE_COMMIT_EFFECT;
constexpr uint32_t COMMIT_SAVE_BASECKP = CFG_SESSION_STATE_COMMIT_SAVE_BASECKP;
constexpr uint32_t COMMIT_PERSISTENT = CFG_SESSION_STATE_COMMIT_PERSISTENT;
constexpr uint32_t COMMIT_TESTRUN = CFG_SESSION_STATE_COMMIT_TESTRUN;
constexpr uint32_t COMMIT_ROLLBACK = CFG_SESSION_STATE_COMMIT_ROLLBACK;
constexpr uint32_t ROLLBACK_CFG_DIFF_READY = CFG_SESSION_STATE_ROLLBACK_CFG_DIFF_READY;
constexpr uint32_t ROLLBACK_CHECK_FIR = CFG_SESSION_STATE_ROLLBACK_CHECK_FIR;
constexpr uint32_t ROLLBACK_CHECK_SEC = CFG_SESSION_STATE_ROLLBACK_CHECK_SEC;
constexpr uint32_t CLEARCFG_SAVECKP = CFG_SESSION_STATE_CLEARCFG_SAVECKP;
constexpr uint32_t ROLLBACK_SAVE_BASECKP = CFG_SESSION_STATE_ROLLBACK_SAVE_BASECKP;
constexpr uint32_t COMMIT_CHECK = CFG_SESSION_STATE_COMMIT_CHECK;
constexpr uint32_t EDIT_CONFIG_NOTIFY = CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY;
constexpr uint32_t EDIT_CONFIG_NOTIFY_DECOMPOSE = CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_DECOMPOSE;
constexpr uint32_t EDIT_CONFIG_NOTIFY_ROLLBACK = CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_ROLLBACK;
constexpr uint32_t PRE_COMMIT_DIST_APP_CES = CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_CES;
constexpr uint32_t PRE_COMMIT_DIST_APP_UOI = CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_UOI;
constexpr uint32_t NORMAL = CFG_SESSION_STATE_NORMAL;
constexpr uint32_t EDIT_CONFIG = CFG_SESSION_STATE_EDIT_CONFIG;
constexpr uint32_t COMMIT_CONFIG = CFG_SESSION_STATE_COMMIT_CONFIG;
constexpr uint32_t ROLLBACK_CONFIG = CFG_SESSION_STATE_ROLLBACK_CONFIG;
constexpr uint32_t BUTT = CFG_SESSION_STATE_BUTT;

constexpr uint32_t Org(uint8_t ucMsgType)
{
    return CfgSsnKey(ucMsgType, CFG_MSGTRANS_TYPE_ORG_REQ);
}
constexpr uint32_t MidReq(uint8_t ucMsgType)
{
    return CfgSsnKey(ucMsgType, CFG_MSGTRANS_TYPE_MID_REQ);
}
constexpr uint32_t MidRsp(uint8_t ucMsgType)
{
    return CfgSsnKey(ucMsgType, CFG_MSGTRANS_TYPE_MID_RSP);
}
constexpr uint32_t Ter(uint8_t ucMsgType)
{
    return CfgSsnKey(ucMsgType, CFG_MSGTRANS_TYPE_TER_RSP);
}

// Sets of states, one bit for each.
constexpr uint64_t Set(std::initializer_list<int> states)
{
    uint64_t ullSet = 0;
    for (int iState : states)
        ullSet |= uint64_t{1} << iState;
    return ullSet;
}
constexpr uint64_t EDIT_STATES = Set(
    {CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE, CFG_SESSION_STATE_EDITCONFIG_ROLLBACK, CFG_SESSION_STATE_GEN_CDB_BUILDRUN,
     CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY, CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_DECOMPOSE,
     CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_ROLLBACK, CFG_SESSION_STATE_EDIT_GEN_TMPLT_CDB_BUILDRUN});
constexpr uint64_t COMMIT_STATES =
    Set({CFG_SESSION_STATE_PRE_COMMIT, CFG_SESSION_STATE_COMMIT_EFFECT, CFG_SESSION_STATE_COMMIT_SAVE_BASECKP,
         CFG_SESSION_STATE_COMMIT_PERSISTENT, CFG_SESSION_STATE_COMMIT_BACKUP_PERSISTENT,
         CFG_SESSION_STATE_COMMIT_ROLLBACK, CFG_SESSION_STATE_COMMIT_CHECK, CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_CES,
         CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_UOI});
constexpr uint64_t ROLLBACK_STATES = Set(
    {CFG_SESSION_STATE_ROLLBACK_CFG_DIFF_READY, CFG_SESSION_STATE_ROLLBACK_FIR, CFG_SESSION_STATE_ROLLBACK_CHECK_FIR,
     CFG_SESSION_STATE_ROLLBACK_SEC, CFG_SESSION_STATE_ROLLBACK_CHECK_SEC, CFG_SESSION_STATE_ROLLBACK_SAVE_BASECKP});
constexpr uint64_t BUILDRUN_EDIT_STATES =
    Set({CFG_SESSION_STATE_GEN_CDB_BUILDRUN, CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_DECOMPOSE,
         CFG_SESSION_STATE_EDIT_GEN_TMPLT_CDB_BUILDRUN}); // an edit waits for a replay of commands

bool In(uint16_t usState, uint64_t ullSet)
{
    return usState < 64 && (ullSet >> usState & 1);
}

// The group of a state that works on something; the others speak for themselves.
uint32_t Group(uint16_t *pusState)
{
    if (!pusState)
        return CFG_ERR_PARA_NULLPTR;
    if (In(*pusState, EDIT_STATES))
        *pusState = CFG_SESSION_STATE_EDIT_CONFIG;
    else if (In(*pusState, COMMIT_STATES))
        *pusState = CFG_SESSION_STATE_COMMIT_CONFIG;
    else if (In(*pusState, ROLLBACK_STATES))
        *pusState = CFG_SESSION_STATE_ROLLBACK_CONFIG;
    return CFG_OK;
}

// All states but a few are handled alike.
uint32_t Keep(uint16_t *pusState, uint64_t ullKept, uint16_t usOthers = CFG_SESSION_STATE_NORMAL)
{
    if (!In(*pusState, ullKept))
        *pusState = usOthers;
    return CFG_OK;
}

uint32_t AdjustOnCreateTrans(uint16_t *pusState)
{
    if (In(*pusState, ROLLBACK_STATES))
        *pusState = CFG_SESSION_STATE_ROLLBACK_CONFIG;
    return Keep(pusState, Set({CFG_SESSION_STATE_FAILOVER, CFG_SESSION_STATE_IDLE, CFG_SESSION_STATE_DELETING,
                               CFG_SESSION_STATE_DELETE_TRANS, CFG_SESSION_STATE_ROLLBACK_CONFIG}));
}

// The DBMS component answers the saves of an action as it answers those that a commit or a rollback makes on its way.
// What the session does besides says nothing about the former.
bool IsForAction(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal)
{
    const CFG_WAIT_MSG_BUF *pstAction =
        CFG_GetAppMsgContext(CfgiHead(pstMsg)->usSessionId, MsgTransNo(pstMsg), pstLocal);
    return SaveOf(pstAction) || CommitIdsOf(pstAction);
}

uint32_t AdjustOnLock(const DMS_MSG *pstMsg, uint16_t *pusState, CFG_LOCAL_DATA *pstLocal)
{
    if (*pusState != CFG_SESSION_STATE_FAILOVER &&
        CFG_TestRun_IsTestrunSession(CfgiHead(pstMsg)->usSessionId, pstLocal))
        *pusState = CFG_SESSION_STATE_COMMIT_TESTRUN;
    return Keep(pusState, Set({CFG_SESSION_STATE_FAILOVER, CFG_SESSION_STATE_COMMIT_TESTRUN}));
}

} // namespace

// By message type; the first row that matches wins.
const CFG_SSN_FSM_ROW g_astCfgSessionStateProc[220] = {
    {FAILOVER, Org(CFG_CFGI_CREATE_SESSION), CFG_CreateSessionOrgReqOnFailOver},
    {NORMAL, Org(CFG_CFGI_DELETE_SESSION), CFG_DeleteSessionOrgReqOnNormal},
    {FAILOVER, Org(CFG_CFGI_DELETE_SESSION), CFG_DeleteSessionOrgReqOnFailOver},
    {NORMAL, Ter(CFG_CFGI_DELETE_SESSION), CFG_DeleteSessionTerRspOnNormal},
    {FAILOVER, Ter(CFG_CFGI_DELETE_SESSION), CFG_DeleteSessionTerRspOnFailOver},
    {IDLE, Org(CFG_CFGI_CREATE_TRANS), CFG_CreateTransactionOrgReqOnIdle},
    {DELETE_TRANS, Org(CFG_CFGI_CREATE_TRANS), CFG_CreateTransactionOrgReqOnDelTrans},
    {NORMAL, Org(CFG_CFGI_CREATE_TRANS), CFG_CreateTransactionOrgReqOnNormal},
    {FAILOVER, Org(CFG_CFGI_CREATE_TRANS), CFG_CreateTransactionOrgReqOnFailOver},
    {DELETING, Org(CFG_CFGI_CREATE_TRANS), CFG_CreateTransactionOrgReqOnDeleting},
    {ROLLBACK_CONFIG, Org(CFG_CFGI_CREATE_TRANS), CFG_CreateTransactionOrgReqOnRollbackConfig},
    {READY, Org(CFG_CFGI_DELETE_TRANS), CFG_DeleteTransactionOrgReqOnReady},
    {FAILOVER, Org(CFG_CFGI_DELETE_TRANS), CFG_DeleteTransactionOrgReqOnFailOver},
    {IDLE, Org(CFG_CFGI_DELETE_TRANS), CFG_DeleteTransactionOrgReqOnIdle},
    {DELETE_TRANS, Org(CFG_CFGI_DELETE_TRANS), CFG_DeleteTransactionOrgReqOnDelTrans},
    {EDIT_CONFIG, Org(CFG_CFGI_DELETE_TRANS), CFG_DeleteTransactionOrgReqOnConfig},
    {COMMIT_CONFIG, Org(CFG_CFGI_DELETE_TRANS), CFG_DeleteTransactionOrgReqOnCommit},
    {ROLLBACK_CONFIG, Org(CFG_CFGI_DELETE_TRANS), CFG_DeleteTransactionOrgReqOnRollBack},
    {DELETE_TRANS, Ter(CFG_CFGI_DELETE_TRANS), CFG_DeleteTransactionTerRspOnDelTrans},
    {READY, Org(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigOrgReqOnReady},
    {EDITCONFIG_DECOMPOSE, Ter(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigTerRspOnDecompose},
    {EDITCONFIG_DECOMPOSE, MidRsp(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigMidRspOnDecompose},
    {FAILOVER, Org(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigOrgReqOnFailOver},
    {IDLE, Org(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigOrgReqOnIdle},
    {FAILOVER, Ter(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigTerRspOnFailOver},
    {IDLE, Ter(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigTerRspOnIdle},
    {EDITCONFIG_DECOMPOSE, Org(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigOrgReqOnDecompose},
    {READY, Ter(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigTerRspOnReady},
    {COMMIT_CONFIG, Org(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigOrgReqOnCommit},
    {EDITCONFIG_ROLLBACK, Org(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigReqMsgOnRollBack},
    {ROLLBACK_CONFIG, Org(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigOrgReqOnRollbackConfig},
    {DELETING, Org(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigOrgReqOnDeleting},
    {DELETE_TRANS, Org(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigOrgReqOnDelTrans},
    {EDIT_CONFIG_NOTIFY, Org(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigOrgReqOnNotify},
    {EDIT_CONFIG_NOTIFY_ROLLBACK, Org(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigReqMsgOnNotifyRollBack},
    {BUTT, Org(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigReqMsgOnInvalid},
    {EDIT_CONFIG_NOTIFY_DECOMPOSE, Ter(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigTerRspOnNotifyDecompose},
    {EDIT_CONFIG_NOTIFY_DECOMPOSE, MidRsp(CFG_CFGI_EDIT_CONFIG), CFG_EditConfigMidRspOnNotifyDecompose},
    {EDIT_CONFIG_NOTIFY, Ter(CFG_CFGI_EDIT_NOTIFY), CFG_EditConfigNotifyTerRspOnNotify},
    {EDIT_CONFIG_NOTIFY, MidRsp(CFG_CFGI_EDIT_NOTIFY), CFG_EditConfigNotifyMidRspOnNotify},
    {READY, Org(CFG_CFGI_COMMIT), CFG_CommitOrgReqOnReady},
    {COMMIT_EFFECT, Ter(CFG_CFGI_COMMIT), CFG_CommitTerRspOnEffect},
    {COMMIT_EFFECT, MidRsp(CFG_CFGI_COMMIT), CFG_CommitMidRspOnEffect},
    {COMMIT_PERSISTENT, Ter(CFG_CFGI_COMMIT), CFG_CommitTerRspEntryOnPersistent},
    {COMMIT_PERSISTENT, MidRsp(CFG_CFGI_COMMIT), CFG_CommitMidRspOnEffect},
    {IDLE, Org(CFG_CFGI_COMMIT), CFG_CommitOrgReqOnIdle},
    {COMMIT_CONFIG, Org(CFG_CFGI_COMMIT), CFG_CommitOrgReqOnCommit},
    {READY, Ter(CFG_CFGI_COMMIT), CFG_CommitTerRspOnReady},
    {FAILOVER, Ter(CFG_CFGI_COMMIT), CFG_CommitTerRspOnFailover},
    {EDIT_CONFIG, Org(CFG_CFGI_COMMIT), CFG_CommitOrgReqOnEditConfig},
    {ROLLBACK_CONFIG, Org(CFG_CFGI_COMMIT), CFG_CommitOrgReqOnRollbackConfig},
    {PRE_COMMIT, Ter(CFG_CFGI_PRE_COMMIT), CFG_PrecommitTerRspOnPrecommit},
    {COMMIT_CHECK, Ter(CFG_CFGI_PRE_COMMIT), CFG_PrecommitTerRspOnCheck},
    {PRE_COMMIT_DIST_APP_CES, Ter(CFG_CFGI_PRE_COMMIT), CFG_PrecommitTerRspOnPreDistAppCes},
    {PRE_COMMIT_DIST_APP_UOI, Ter(CFG_CFGI_PRE_COMMIT), CFG_PrecommitTerRspOnPreDistAppUoi},
    {COMMIT_SAVE_BASECKP, Ter(CFG_CFGI_SAVE), CFG_SaveCkpRspOnCommitSave},
    {NORMAL, Org(CFG_CFGI_SAVE), CFG_SaveStartupOrgReqOnNormal},
    {NORMAL, Ter(CFG_CFGI_SAVE), CFG_SaveStartupTerRspOnNormal},
    {NORMAL, MidRsp(CFG_CFGI_SAVE), CFG_SaveStartupMinRspOnNormal},
    {ROLLBACK_CHECK_FIR, Ter(CFG_CFGI_SAVE), CFG_SaveCkpTerRspOnCheck},
    {ROLLBACK_CHECK_SEC, Ter(CFG_CFGI_SAVE), CFG_SaveCkpTerRspOnCheck},
    {CLEARCFG_SAVECKP, Ter(CFG_CFGI_SAVE), CFG_SaveClearCfgCkpTerRspOnCheck},
    {ROLLBACK_SAVE_BASECKP, Ter(CFG_CFGI_SAVE), CFG_SaveBaseCkpTerRspOnRollback},
    {COMMIT_ROLLBACK, MidRsp(CFG_CFGI_STOP_COMMIT), CFG_CommitMidRspOnEffect},
    {COMMIT_ROLLBACK, Ter(CFG_CFGI_STOP_COMMIT), CFG_StopCommitTerRspOnRollback},
    {NORMAL, Org(CFG_CFGI_QUERY_DATA), CFG_QueryDataOrgReqOnNormal},
    {NORMAL, MidReq(CFG_CFGI_QUERY_DATA), CFG_QueryDataMidReqOnNormal},
    {NORMAL, MidRsp(CFG_CFGI_QUERY_DATA), CFG_QueryDataMidRspOnNormal},
    {NORMAL, Ter(CFG_CFGI_QUERY_DATA), CFG_QueryDataTerRspOnNormal},
    {FAILOVER, Org(CFG_CFGI_QUERY_DATA), CFG_QueryDataOrgReqOnFailOver},
    {FAILOVER, MidReq(CFG_CFGI_QUERY_DATA), CFG_QueryDataMidReqOnFailOver},
    {FAILOVER, MidRsp(CFG_CFGI_QUERY_DATA), CFG_QueryDataMidRspOnFailOver},
    {FAILOVER, Ter(CFG_CFGI_QUERY_DATA), CFG_QueryDataTerRspOnFailOver},
    {NORMAL, Org(CFG_CFGI_QUERY_DATA_EX), CFG_QueryDataOrgReqOnNormal},
    {NORMAL, MidReq(CFG_CFGI_QUERY_DATA_EX), CFG_QueryDataMidReqOnNormal},
    {NORMAL, MidRsp(CFG_CFGI_QUERY_DATA_EX), CFG_QueryDataMidRspOnNormal},
    {NORMAL, Ter(CFG_CFGI_QUERY_DATA_EX), CFG_QueryDataTerRspOnNormal},
    {FAILOVER, Org(CFG_CFGI_QUERY_DATA_EX), CFG_QueryDataOrgReqOnFailOver},
    {FAILOVER, MidReq(CFG_CFGI_QUERY_DATA_EX), CFG_QueryDataMidReqOnFailOver},
    {FAILOVER, MidRsp(CFG_CFGI_QUERY_DATA_EX), CFG_QueryDataMidRspOnFailOver},
    {FAILOVER, Ter(CFG_CFGI_QUERY_DATA_EX), CFG_QueryDataTerRspOnFailOver},
    {NORMAL, Org(CFG_CFGI_REF_QUERY), CFG_RefQueryOrgReqOnNormal},
    {NORMAL, MidReq(CFG_CFGI_REF_QUERY), CFG_RefQueryMidReqOnNormal},
    {NORMAL, MidRsp(CFG_CFGI_REF_QUERY), CFG_RefQueryMidRspOnNormal},
    {NORMAL, Ter(CFG_CFGI_REF_QUERY), CFG_RefQueryTerRspOnNormal},
    {FAILOVER, Org(CFG_CFGI_REF_QUERY), CFG_RefQueryOrgReqOnFailOver},
    {FAILOVER, MidReq(CFG_CFGI_REF_QUERY), CFG_RefQueryMidReqOnFailOver},
    {FAILOVER, MidRsp(CFG_CFGI_REF_QUERY), CFG_RefQueryMidRspOnFailOver},
    {FAILOVER, Ter(CFG_CFGI_REF_QUERY), CFG_RefQueryTerRspOnFailOver},
    {NORMAL, Org(CFG_CFGI_ACTION), CFG_ActionOrgReqOnNormal},
    {NORMAL, Ter(CFG_CFGI_ACTION), CFG_ActionTerRspOnNormal},
    {NORMAL, MidReq(CFG_CFGI_ACTION), CFG_ActionMidReqOnNormal},
    {NORMAL, MidRsp(CFG_CFGI_ACTION), CFG_ActionMidRspOnNormal},
    {FAILOVER, MidReq(CFG_CFGI_ACTION), CFG_ActionMidReqOnFailOver},
    {FAILOVER, MidRsp(CFG_CFGI_ACTION), CFG_ActionMidRspOnFailOver},
    {FAILOVER, Org(CFG_CFGI_ACTION), CFG_ActionOrgReqOnFailOver},
    {FAILOVER, Ter(CFG_CFGI_ACTION), CFG_ActionTerRspOnFailOver},
    {NORMAL, MidRsp(CFG_CFGI_PROCESS_MIDRSP), CFG_ProcessMidRspOnNormal},
    {FAILOVER, MidRsp(CFG_CFGI_PROCESS_MIDRSP), CFG_ProcessMidRspOnFailOver},
    {NORMAL, Org(CFG_CFGI_REF_ACTION), CFG_RefActionOrgReqOnNormal},
    {NORMAL, Ter(CFG_CFGI_REF_ACTION), CFG_RefActionTerRspOnNormal},
    {NORMAL, MidReq(CFG_CFGI_REF_ACTION), CFG_RefActionMidReqOnNormal},
    {NORMAL, MidRsp(CFG_CFGI_REF_ACTION), CFG_RefActionMidRspOnNormal},
    {FAILOVER, MidReq(CFG_CFGI_REF_ACTION), CFG_ActionMidReqOnFailOver},
    {FAILOVER, MidRsp(CFG_CFGI_REF_ACTION), CFG_ActionMidRspOnFailOver},
    {FAILOVER, Org(CFG_CFGI_REF_ACTION), CFG_ActionOrgReqOnFailOver},
    {FAILOVER, Ter(CFG_CFGI_REF_ACTION), CFG_ActionTerRspOnFailOver},
    {NORMAL, Org(CFG_CFGI_MID_ALTER), CFG_MidAlterOrgReqOnNormal},
    {NORMAL, MidReq(CFG_CFGI_MID_ALTER), CFG_MidAlterMidReqOnNormal},
    {NORMAL, MidRsp(CFG_CFGI_MID_ALTER), CFG_MidAlterMidRspOnNormal},
    {FAILOVER, MidReq(CFG_CFGI_MID_ALTER), CFG_MidAlterMidReqOnFailOver},
    {FAILOVER, MidRsp(CFG_CFGI_MID_ALTER), CFG_MidAlterMidRspOnFailOver},
    {NORMAL, Ter(CFG_CFGI_MID_ALTER), CFG_MidAlterTerRspOnNormal},
    {FAILOVER, Org(CFG_CFGI_MID_ALTER), CFG_MidAlterOrgReqOnFailOver},
    {FAILOVER, Ter(CFG_CFGI_MID_ALTER), CFG_MidAlterTerRspOnFailOver},
    {NORMAL, Org(CFG_CFGI_BUILDRUN), CFG_BuildRunOrgReqOnNormal},
    {NORMAL, Ter(CFG_CFGI_BUILDRUN), CFG_BuildRunTerRspOnNormal},
    {NORMAL, MidReq(CFG_CFGI_BUILDRUN), CFG_BuildRunMidReqOnNormal},
    {NORMAL, MidRsp(CFG_CFGI_BUILDRUN), CFG_BuildRunMidRspOnNormal},
    {FAILOVER, Org(CFG_CFGI_BUILDRUN), CFG_BuildRunOrgReqOnFailOver},
    {FAILOVER, Ter(CFG_CFGI_BUILDRUN), CFG_BuildRunTerRspOnFailOver},
    {FAILOVER, MidReq(CFG_CFGI_BUILDRUN), CFG_BuildRunMidReqOnFailOver},
    {FAILOVER, MidRsp(CFG_CFGI_BUILDRUN), CFG_BuildRunMidRspOnFailOver},
    {NORMAL, Org(CFG_CFGI_CANCEL), CFG_CancelOrgReqOnNormal},
    {FAILOVER, Org(CFG_CFGI_CANCEL), CFG_CancelOrgReqOnFailOver},
    {NORMAL, Ter(CFG_CFGI_SAVE_APPDB), CFG_SaveAppdbTerRspOnNormal},
    {FAILOVER, Org(CFG_CFGI_LOCK_CONFIG), CFG_LockConfigOrgReqOnFailOver},
    {NORMAL, Org(CFG_CFGI_LOCK_CONFIG), CFG_LockConfigOrgReqOnNormal},
    {COMMIT_TESTRUN, Org(CFG_CFGI_LOCK_CONFIG), CFG_InvalidProcReqOnTestRun},
    {FAILOVER, Org(CFG_CFGI_UNLOCK_CONFIG), CFG_UnLockConfigOrgReqOnFailOver},
    {DELETING, Org(CFG_CFGI_UNLOCK_CONFIG), CFG_UnLockConfigOrgReqOnFailOver},
    {IDLE, Org(CFG_CFGI_UNLOCK_CONFIG), CFG_UnLockConfigOrgReqOnIdle},
    {READY, Org(CFG_CFGI_UNLOCK_CONFIG), CFG_UnLockConfigOrgReqOnReady},
    {DELETE_TRANS, Org(CFG_CFGI_UNLOCK_CONFIG), CFG_UnLockConfigOrgReqOnReady},
    {EDIT_CONFIG, Org(CFG_CFGI_UNLOCK_CONFIG), CFG_UnLockConfigOrgReqOnEditConfig},
    {COMMIT_CONFIG, Org(CFG_CFGI_UNLOCK_CONFIG), CFG_UnLockConfigOrgReqOnCommit},
    {COMMIT_TESTRUN, Org(CFG_CFGI_UNLOCK_CONFIG), CFG_UnLockConfigOrgReqOnReady},
    {ROLLBACK_CONFIG, Org(CFG_CFGI_UNLOCK_CONFIG), CFG_UnLockConfigOrgReqOnRollbackConfig},
    {NORMAL, Org(CFG_CFGI_SET_CLI_VIEW), CFG_SetCliViewOrgReqOnNormal},
    {NORMAL, Ter(CFG_CFGI_SET_CLI_VIEW), CFG_SetCliViewTerRspOnNormal},
    {FAILOVER, Org(CFG_CFGI_SET_CLI_VIEW), CFG_SetCliViewOrgReqOnFailOver},
    {FAILOVER, Ter(CFG_CFGI_SET_CLI_VIEW), CFG_SetCliViewTerRspOnFailOver},
    {IDLE, Org(CFG_CFGI_DISCARD), CFG_DiscardOrgReqOnIdle},
    {DELETING, Org(CFG_CFGI_DISCARD), CFG_DiscardOrgReqOnDeleting},
    {READY, Org(CFG_CFGI_DISCARD), CFG_DiscardOrgReqOnReady},
    {DELETE_TRANS, Org(CFG_CFGI_DISCARD), CFG_DiscardOrgReqOnDelTrans},
    {EDIT_CONFIG, Org(CFG_CFGI_DISCARD), CFG_DiscardOrgReqOnEditConfig},
    {COMMIT_CONFIG, Org(CFG_CFGI_DISCARD), CFG_DiscardOrgReqOnCommit},
    {ROLLBACK_CONFIG, Org(CFG_CFGI_DISCARD), CFG_DiscardOrgReqOnRollbackConfig},
    {FAILOVER, Org(CFG_CFGI_DISCARD), CFG_DiscardOrgReqOnFailOver},
    {READY, Ter(CFG_CFGI_DISCARD), CFG_DiscardTerRspOnReady},
    {DELETE_TRANS, Ter(CFG_CFGI_DISCARD), CFG_DiscardTerRspOnReady},
    {NORMAL, Org(CFG_CFGI_DELETE_STARTUP), CFG_DeleteStartupOrgReqOnNormal},
    {FAILOVER, Org(CFG_CFGI_DELETE_STARTUP), CFG_DeleteStartupOrgReqOnFailOver},
    {NORMAL, Org(CFG_CFGI_QUERY_STARTUP), CFG_QueryStartupConfigOrgReqOnNormal},
    {FAILOVER, Org(CFG_CFGI_QUERY_STARTUP), CFG_QueryStartupConfigOrgReqOnFailOver},
    {NORMAL, MidReq(CFG_CFGI_QUERY_STARTUP), CFG_QueryStartupConfigMidReqOnNormal},
    {FAILOVER, MidReq(CFG_CFGI_QUERY_STARTUP), CFG_QueryStartupConfigMidReqOnFailOver},
    {NORMAL, MidRsp(CFG_CFGI_QUERY_STARTUP), CFG_QueryStartupConfigMidRspOnNormal},
    {FAILOVER, MidRsp(CFG_CFGI_QUERY_STARTUP), CFG_QueryStartupConfigMidRspOnFailOver},
    {NORMAL, Ter(CFG_CFGI_QUERY_STARTUP), CFG_QueryStartupConfigTerRspOnNormal},
    {FAILOVER, Ter(CFG_CFGI_QUERY_STARTUP), CFG_QueryStartupConfigTerRspOnFailOver},
    {NORMAL, Org(CFG_CFGI_QUERY_UNCOMMITTED), CFG_QueryUncommitedConfigOrgReqOnNormal},
    {FAILOVER, Org(CFG_CFGI_QUERY_UNCOMMITTED), CFG_QueryUncommitedConfigOrgReqOnFailOver},
    {NORMAL, Org(CFG_CFGI_SYN_CFG_DIFF), CFG_SynCfgDiffConfigOrgReqOnNormal},
    {FAILOVER, Org(CFG_CFGI_SYN_CFG_DIFF), CFG_SynCfgDiffConfigOrgReqOnFailOver},
    {IDLE, Org(CFG_CFGI_EDIT_SESSION), CFG_EditSessionOrgReqOnIdle},
    {READY, Org(CFG_CFGI_EDIT_SESSION), CFG_EditSessionOrgReqOnIdle},
    {EDIT_CONFIG, Org(CFG_CFGI_EDIT_SESSION), CFG_EditSessionOrgReqOnFailOver},
    {COMMIT_CONFIG, Org(CFG_CFGI_EDIT_SESSION), CFG_EditSessionOrgReqOnFailOver},
    {ROLLBACK_CONFIG, Org(CFG_CFGI_EDIT_SESSION), CFG_EditSessionOrgReqOnFailOver},
    {FAILOVER, Org(CFG_CFGI_EDIT_SESSION), CFG_EditSessionOrgReqOnFailOver},
    {DELETING, Org(CFG_CFGI_EDIT_SESSION), CFG_EditSessionOrgReqOnFailOver},
    {DELETE_TRANS, Org(CFG_CFGI_EDIT_SESSION), CFG_EditSessionOrgReqOnFailOver},
    {FAILOVER, Org(CFG_CFGI_UPDATE), CFG_UpdateOrgReqOnFailOver},
    {IDLE, Org(CFG_CFGI_UPDATE), CFG_UpdateOrgReqOnIdle},
    {READY, Org(CFG_CFGI_UPDATE), CFG_UpdateOrgReqOnReady},
    {READY, Ter(CFG_CFGI_UPDATE), CFG_UpdateTerRspOnReady},
    {DELETE_TRANS, Ter(CFG_CFGI_UPDATE), CFG_UpdateTerRspOnReady},
    {DELETING, Org(CFG_CFGI_UPDATE), CFG_UpdateOrgReqOnDeleting},
    {DELETE_TRANS, Org(CFG_CFGI_UPDATE), CFG_UpdateOrgReqOnDelTrans},
    {EDIT_CONFIG, Org(CFG_CFGI_UPDATE), CFG_UpdateOrgReqOnCommit},
    {ROLLBACK_CONFIG, Org(CFG_CFGI_UPDATE), CFG_UpdateOrgReqOnRollbackConfig},
    {COMMIT_CONFIG, Org(CFG_CFGI_UPDATE), CFG_UpdateOrgReqOnCommit},
    {COMMIT_TESTRUN, Org(CFG_CFGI_UPDATE), CFG_UpdateOrgReqOnTestRun},
    {NORMAL, Org(CFG_CFGI_FULL_SYNC), CFG_FullConfigSyncOrgReqOnNormal},
    {FAILOVER, Org(CFG_CFGI_FULL_SYNC), CFG_FullConfigSyncOrgReqOnFailOver},
    {NORMAL, Org(CFG_CFGI_LOCK_VR_CONFIG), CFG_LockUnLockVrCfgOrgReqOnNormal},
    {FAILOVER, Org(CFG_CFGI_LOCK_VR_CONFIG), CFG_LockUnLockVrConfigOrgReqOnFailOver},
    {NORMAL, Org(CFG_CFGI_CMF_LOCK), CFG_CmfLockOrgReqOnNormal},
    {FAILOVER, Org(CFG_CFGI_CMF_LOCK), CFG_CmfUnLockOrgReqOnFailOver},
    {NORMAL, Ter(CFG_CFGI_AUTO_EXEC), CFG_AutoExecTerRspOnNomal},
    {NORMAL, Ter(CFG_CFGI_BUILDRUN_RESTORE), CFG_BuildrunRestoreTerRspOnNomal},
    {NORMAL, Org(CFG_CFGI_BUILDRUN_RESTORE), CFG_BuildrunRestoreOrgReqOnNomal},
    {NORMAL, Org(CFG_CFGI_MID_INPUT_DATA), CFG_MidInputDataOrgReqOnNormal},
    {FAILOVER, Org(CFG_CFGI_MID_INPUT_DATA), CFG_MidInputDataOrgReqOnFailOver},
    {NORMAL, Org(CFG_CFGI_NOTIFY_INFO), CFG_NtfInfoOrgReqOnNormal},
    {NORMAL, Ter(CFG_CFGI_GET_DIFF), nullptr},
    {NORMAL, MidRsp(CFG_CFGI_GET_DIFF), nullptr},
    {ROLLBACK_CFG_DIFF_READY, Ter(CFG_CFGI_GET_DIFF), CFG_GetDiffRspOnRollbackDiffReady},
    {ROLLBACK_CFG_DIFF_READY, MidRsp(CFG_CFGI_GET_DIFF), CFG_GetDiffRspOnRollbackDiffReady},
    {ROLLBACK_CHECK_FIR, Ter(CFG_CFGI_GET_DIFF), CFG_GetDiffRspOnRollbackCheckFir},
    {ROLLBACK_CHECK_FIR, MidRsp(CFG_CFGI_GET_DIFF), CFG_GetDiffRspOnRollbackCheckFir},
    {ROLLBACK_CHECK_SEC, Ter(CFG_CFGI_GET_DIFF), CFG_GetDiffRspOnRollbackCheckSec},
    {ROLLBACK_CHECK_SEC, MidRsp(CFG_CFGI_GET_DIFF), CFG_GetDiffRspOnRollbackCheckSec},
    {NORMAL, Org(CFG_CFGI_LOC_VERIFY), CFG_MsgCfgiLocVerifyReq},
    {NORMAL, Ter(CFG_CFGI_LOC_VERIFY), CFG_MsgCfgiLocVerifyRsp},
    {IDLE, Org(CFG_CFGI_DISCARD_EDIT), CFG_DiscardEditOrgReqOnIdle},
    {READY, Org(CFG_CFGI_DISCARD_EDIT), CFG_DiscardEditOrgReqOnReady},
    {DELETE_TRANS, Org(CFG_CFGI_DISCARD_EDIT), CFG_DiscardEditOrgReqOnDelTrans},
    {EDITCONFIG_ROLLBACK, Org(CFG_CFGI_DISCARD_EDIT), CFG_EditConfigReqMsgOnRollBack},
    {READY, Org(CFG_CFGI_VALIDATE), CFG_ValidateOrgReqOnReady},
    {BUTT, Org(CFG_CFGI_VALIDATE), CFG_ValidateOrgReqOnInvalid},
    {PRE_COMMIT, Ter(CFG_CFGI_VALIDATE), CFG_ValidateTerRspOnPreCommit},
    {COMMIT_CHECK, Ter(CFG_CFGI_VALIDATE), CFG_ValidateTerRspOnCommitCheck},
    {NORMAL, Org(CFG_CFGI_TEST), CFG_TestOrgReqOnNormal},
    {FAILOVER, Org(CFG_CFGI_TEST), CFG_TestOrgReqOnFailOver},
    {NORMAL, Ter(CFG_CFGI_TEST), CFG_TestTerRspOnNormal},
    {FAILOVER, Ter(CFG_CFGI_TEST), CFG_TestTerRspOnFailOver},
    {CFG_SSN_FSM_END, 0, CFG_DefaultProcOnInvalid},
};

const char *const g_apszCfgSsnStateDesTbl[34] = {
    "CFG_SESSION_STATE_FAILOVER",
    "CFG_SESSION_STATE_IDLE",
    "CFG_SESSION_STATE_DELETING",
    "CFG_SESSION_STATE_READY",
    "CFG_SESSION_STATE_DELETE_TRANS",
    "CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE",
    "CFG_SESSION_STATE_EDITCONFIG_ROLLBACK",
    "CFG_SESSION_STATE_PRE_COMMIT",
    "CFG_SESSION_STATE_COMMIT_EFFECT",
    "CFG_SESSION_STATE_COMMIT_SAVE_BASECKP",
    "CFG_SESSION_STATE_COMMIT_PERSISTENT",
    "CFG_SESSION_STATE_COMMIT_BACKUP_PERSISTENT",
    "CFG_SESSION_STATE_COMMIT_TESTRUN",
    "CFG_SESSION_STATE_COMMIT_ROLLBACK",
    "CFG_SESSION_STATE_ROLLBACK_CFG_DIFF_READY",
    "CFG_SESSION_STATE_ROLLBACK_FIR",
    "CFG_SESSION_STATE_ROLLBACK_CHECK_FIR",
    "CFG_SESSION_STATE_ROLLBACK_SEC",
    "CFG_SESSION_STATE_ROLLBACK_CHECK_SEC",
    "CFG_SESSION_STATE_CLEARCFG_SAVECKP",
    "CFG_SESSION_STATE_ROLLBACK_SAVE_BASECKP",
    "CFG_SESSION_STATE_COMMIT_CHECK",
    "CFG_SESSION_STATE_GEN_CDB_BUILDRUN",
    "CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY",
    "CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_DECOMPOSE",
    "CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_ROLLBACK",
    "CFG_SESSION_STATE_EDIT_GEN_TMPLT_CDB_BUILDRUN",
    "CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_CES",
    "CFG_SESSION_STATE_PRE_COMMIT_DIST_APP_UOI",
    "CFG_SESSION_STATE_NORMAL",
    "CFG_SESSION_STATE_EDIT_CONFIG",
    "CFG_SESSION_STATE_COMMIT_CONFIG",
    "CFG_SESSION_STATE_ROLLBACK_CONFIG",
    "CFG_SESSION_STATE_BUTT",
};

uint32_t CFG_ScheduleSsnFsm(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "ScheduleSsnFsm");
    const CFG_CFGI_MSG_HDR &stHead = *CfgiHead(pstMsg);
    uint16_t usState = CFG_SESSION_NONE;
    CFG_GetSessionState(stHead.usSessionId, &usState, pstLocal);
    if (uint32_t uiRet = CFG_AdjustSsnState(pstMsg, pstLocal, &usState))
        return Fail(uiRet, "AdjustSsnState");
    uint8_t ucPhase = CfgiPhase(pstMsg);
    CFG_MSG_HANDLER pfnHandler =
        CFG_GetHandlerByEvent(usState, CfgSsnKey(stHead.ucMsgType, ucPhase), g_astCfgSessionStateProc, pstLocal);
    if (!pfnHandler)
        return Fail(CFG_ERR_COMPMSG_UNKNOWN, "SsnFsmHandler");
    CFG_SsnFsmDebug("Schedule session FSM", stHead.usSessionId, usState, stHead.ucMsgType, ucPhase);
    return pfnHandler(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_AdjustSsnState(const DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, uint16_t *pusState)
{
    if (!pstMsg || !pstLocal || !pusState)
        return CFG_ERR_PARA_NULLPTR;
    uint8_t ucPhase = CfgiPhase(pstMsg);
    bool bOrgReq = ucPhase == CFG_MSGTRANS_TYPE_ORG_REQ;
    // The session for which interfaces are cleared stays ready. Its next requests are treated as during a rollback.
    if (bOrgReq && *pusState == CFG_SESSION_STATE_READY && IsClearingFor(CfgiHead(pstMsg)->usSessionId, pstLocal))
        *pusState = CFG_SESSION_STATE_ROLLBACK_FIR;
    switch (CfgiHead(pstMsg)->ucMsgType) {
    case CFG_CFGI_EDIT_CONFIG:
        if (bOrgReq)
            return CFG_AdjustOnEditConfig(pstMsg, pusState);
        // The component answers itself: an inner configuration has ended.
        if (ucPhase == CFG_MSGTRANS_TYPE_TER_RSP && *pusState != CFG_SESSION_STATE_FAILOVER &&
            CFG_CommMsgSendIdGet(pstMsg) == CFG_CommMsgRecvIdGet(pstMsg))
            *pusState = CFG_SESSION_STATE_READY;
        return CFG_OK;
    case CFG_CFGI_CREATE_SESSION: // whatever session it names does not count
        if (bOrgReq)
            *pusState = CFG_SESSION_STATE_FAILOVER;
        return CFG_OK;
    case CFG_CFGI_UPDATE:
        return bOrgReq ? CFG_AdjustOnUpdateTrans(pstMsg, pusState) : CFG_OK;
    case CFG_CFGI_DISCARD:
        return bOrgReq ? CFG_AdjustOnDiscardTrans(pstMsg, pusState) : CFG_OK;
    case CFG_CFGI_COMMIT:
        return bOrgReq ? CFG_AdjustOnCommitConfig(pstMsg, pusState) : CFG_OK;
    case CFG_CFGI_DELETE_TRANS:
        return bOrgReq ? CFG_AdjustOnDeleteTrans(pstMsg, pusState) : CFG_OK;
    case CFG_CFGI_CREATE_TRANS:
        return bOrgReq ? AdjustOnCreateTrans(pusState) : CFG_OK;
    case CFG_CFGI_EDIT_SESSION:
        return CFG_AdjustOnEditSession(pstMsg, pusState);
    case CFG_CFGI_UNLOCK_CONFIG:
        return CFG_AdjustOnUnlock(pstMsg, pusState, pstLocal);
    case CFG_CFGI_LOCK_CONFIG:
        return AdjustOnLock(pstMsg, pusState, pstLocal);
    case CFG_CFGI_SAVE:
        if (!bOrgReq && *pusState != CFG_SESSION_STATE_FAILOVER && IsForAction(pstMsg, pstLocal)) {
            *pusState = CFG_SESSION_STATE_NORMAL;
            return CFG_OK;
        }
        return Keep(pusState, Set({CFG_SESSION_STATE_FAILOVER, CFG_SESSION_STATE_COMMIT_SAVE_BASECKP,
                                   CFG_SESSION_STATE_ROLLBACK_CHECK_FIR, CFG_SESSION_STATE_ROLLBACK_CHECK_SEC,
                                   CFG_SESSION_STATE_CLEARCFG_SAVECKP, CFG_SESSION_STATE_ROLLBACK_SAVE_BASECKP}));
    case CFG_CFGI_GET_DIFF:
        return Keep(pusState, Set({CFG_SESSION_STATE_FAILOVER, CFG_SESSION_STATE_ROLLBACK_CFG_DIFF_READY,
                                   CFG_SESSION_STATE_ROLLBACK_CHECK_FIR, CFG_SESSION_STATE_ROLLBACK_CHECK_SEC}));
    case CFG_CFGI_DISCARD_EDIT:
        return Keep(
            pusState,
            Set({CFG_SESSION_STATE_READY, CFG_SESSION_STATE_DELETE_TRANS, CFG_SESSION_STATE_EDITCONFIG_ROLLBACK}),
            CFG_SESSION_STATE_IDLE);
    case CFG_CFGI_VALIDATE:
        return bOrgReq ? Keep(pusState, Set({CFG_SESSION_STATE_READY}), CFG_SESSION_STATE_BUTT) : CFG_OK;
    case CFG_CFGI_TEST:
        return CFG_ADJUST_ON_TEST(pstMsg, pusState);
    case CFG_CFGI_ACTION:
    case CFG_CFGI_REF_ACTION:
        return !bOrgReq && *pusState == CFG_SESSION_STATE_COMMIT_PERSISTENT
                   ? CFG_OK
                   : Keep(pusState, Set({CFG_SESSION_STATE_FAILOVER}));
    case CFG_CFGI_AUTO_EXEC:
    case CFG_CFGI_BUILDRUN_RESTORE:
    case CFG_CFGI_LOC_VERIFY: // also without a session
        *pusState = CFG_SESSION_STATE_NORMAL;
        return CFG_OK;
    case CFG_CFGI_PROCESS_MIDRSP:
    case CFG_CFGI_MID_ALTER:
    case CFG_CFGI_CANCEL:
    case CFG_CFGI_SET_CLI_VIEW:
    case CFG_CFGI_QUERY_DATA:
    case CFG_CFGI_DELETE_SESSION:
    case CFG_CFGI_SAVE_APPDB:
    case CFG_CFGI_BUILDRUN:
    case CFG_CFGI_QUERY_UNCOMMITTED:
    case 38:
    case CFG_CFGI_DELETE_STARTUP:
    case CFG_CFGI_SYN_CFG_DIFF:
    case CFG_CFGI_FULL_SYNC:
    case CFG_CFGI_QUERY_STARTUP:
    case 47:
    case 54:
    case CFG_CFGI_LOCK_VR_CONFIG:
    case CFG_CFGI_MID_INPUT_DATA:
    case CFG_CFGI_NOTIFY_INFO:
    case CFG_CFGI_QUERY_DATA_EX:
    case CFG_CFGI_REF_QUERY:
    case CFG_CFGI_CMF_LOCK:
        return Keep(pusState, Set({CFG_SESSION_STATE_FAILOVER}));
    default:
        return CFG_OK;
    }
}

uint32_t CFG_AdjustOnEditConfig(const DMS_MSG *pstMsg, uint16_t *pusState)
{
    if (CfgiHead(pstMsg)->usCmdFlag & CFG_CMD_FLAG_TEMPLATE)
        return Keep(pusState,
                    Set({CFG_SESSION_STATE_READY, CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY,
                         CFG_SESSION_STATE_EDIT_CONFIG_NOTIFY_ROLLBACK}),
                    CFG_SESSION_STATE_BUTT);
    // While commands are replayed an edit waits as it does during the decomposition of another.
    if (In(*pusState, BUILDRUN_EDIT_STATES))
        *pusState = CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE;
    else if (!In(*pusState, EDIT_STATES))
        return Group(pusState);
    return CFG_OK;
}

uint32_t CFG_AdjustOnCommitConfig(const DMS_MSG *, uint16_t *pusState)
{
    return Group(pusState);
}
uint32_t CFG_AdjustOnUpdateTrans(const DMS_MSG *, uint16_t *pusState)
{
    return Group(pusState);
}
uint32_t CFG_AdjustOnDiscardTrans(const DMS_MSG *, uint16_t *pusState)
{
    return Group(pusState);
}
uint32_t CFG_AdjustOnEditSession(const DMS_MSG *, uint16_t *pusState)
{
    return Group(pusState);
}
uint32_t CFG_AdjustOnDeleteTrans(const DMS_MSG *, uint16_t *pusState)
{
    return Group(pusState);
}

uint32_t CFG_AdjustOnUnlock(const DMS_MSG *pstMsg, uint16_t *pusState, CFG_LOCAL_DATA *pstLocal)
{
    Group(pusState);
    if (CFG_TestRun_IsTestrunSession(CfgiHead(pstMsg)->usSessionId, pstLocal))
        *pusState = CFG_SESSION_STATE_COMMIT_TESTRUN;
    return CFG_OK;
}

uint32_t CFG_ADJUST_ON_TEST(const DMS_MSG *, uint16_t *pusState)
{
    return Keep(pusState, Set({CFG_SESSION_STATE_FAILOVER}));
}

CFG_MSG_HANDLER CFG_GetHandlerByEvent(uint16_t usState, uint32_t uiKey, const CFG_SSN_FSM_ROW *pstTbl, CFG_LOCAL_DATA *)
{
    while (pstTbl->uiState != CFG_SSN_FSM_END && (pstTbl->uiState != usState || pstTbl->uiKey != uiKey))
        ++pstTbl;
    return pstTbl->pfn;
}

uint32_t CFG_DefaultProcOnInvalid(DMS_MSG *, CFG_LOCAL_DATA *, DMS_MSG **ppstRsp)
{
    if (ppstRsp)
        *ppstRsp = nullptr;
    return Fail(CFG_ERR_SSN_FSM_FOULUP, "ProcInvalid");
}

// Message types that need nothing but the machine: other names for it.
#define TO_MACHINE __attribute__((alias("CFG_ScheduleSsnFsm")))
extern "C" {
CFG_MSG_FN CFG_MsgCreateSessionProc TO_MACHINE;
CFG_MSG_FN CFG_MsgDeleteSessionProc TO_MACHINE;
CFG_MSG_FN CFG_MsgEditSessionProc TO_MACHINE;
CFG_MSG_FN CFG_MsgCreateTransProc TO_MACHINE;
CFG_MSG_FN CFG_MsgDeleteTransProc TO_MACHINE;
CFG_MSG_FN CFG_MsgCommitProc TO_MACHINE;
CFG_MSG_FN CFG_ProcessMidRspProc TO_MACHINE;
CFG_MSG_FN CFG_MsgCancelProc TO_MACHINE;
CFG_MSG_FN CFG_MsgMidAlterProc TO_MACHINE;
CFG_MSG_FN CFG_MsgSetCliViewProc TO_MACHINE;
CFG_MSG_FN CFG_MsgLockConfigProc TO_MACHINE;
CFG_MSG_FN CFG_MsgUnlockConfigProc TO_MACHINE;
CFG_MSG_FN CFG_MsgDiscardProc TO_MACHINE;
CFG_MSG_FN CFG_MsgUpdateProc TO_MACHINE;
CFG_MSG_FN CFG_MsgMidInputDataProc TO_MACHINE;
CFG_MSG_FN CFG_MsgPreviewProc TO_MACHINE;
CFG_MSG_FN CFG_MsgNtfInfoProc TO_MACHINE;
CFG_MSG_FN CFG_MsgSynCfgDiffProc TO_MACHINE;
CFG_MSG_FN CFG_MsgQueryAppProc TO_MACHINE;
CFG_MSG_FN CFG_MsgRefQueryProc TO_MACHINE;
CFG_MSG_FN CFG_MsgBuildRunProc TO_MACHINE;
CFG_MSG_FN CFG_MsgQueryStartupConfigProc TO_MACHINE;
} // extern "C"
#undef TO_MACHINE

uint32_t CFG_MsgEditConfigProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    // The refusal is in the response already.
    if (!CFG_ConfigTmpltCheckCfgiMsg(pstMsg, pstLocal, ppstRsp))
        return CFG_ERR_RESERVEDD;
    return CFG_ScheduleSsnFsm(pstMsg, pstLocal, ppstRsp);
}

uint32_t CFG_MsgGetDiffProc(DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal, DMS_MSG **ppstRsp)
{
    if (!pstMsg || !pstLocal || !ppstRsp)
        return Fail(CFG_ERR_PARA_NULLPTR, "GetDiff");
    uint16_t usSessionId = CfgiHead(pstMsg)->usSessionId;
    CFG_CHANGE_RECORD_CB &stRecord = pstLocal->stFile.stChangeRecord;
    if (usSessionId != CFG_SESSION_NONE && usSessionId == stRecord.usSessionId)
        return CFG_GetDiffRspProForConfigChange(&stRecord, pstMsg, pstLocal);
    if (IsRestoreCheckpoint(usSessionId, pstLocal))
        return EndRestoreCheckpoint(pstMsg, pstLocal);
    const CFG_WAIT_MSG_BUF *pstContext = CFG_GetAppMsgContext(usSessionId, MsgTransNo(pstMsg), pstLocal);
    if (!pstContext || !pstContext->pMsg)
        return Fail(CFG_ERR_MSG_CONTEXT_NOT_EXSIT, "ErrGetContext");
    if (pstContext->pMsg->ucMsgType == CFG_CFGI_EDIT_CONFIG)
        return CFG_GetDiffRspOnNormal(pstMsg, pstLocal, ppstRsp);
    return CFG_ScheduleSsnFsm(pstMsg, pstLocal, ppstRsp);
}
