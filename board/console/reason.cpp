/*
 * Turns result codes into sentences for people. Two tables hold the words: a general one by
 * result, and a small one for results that mean something else with a certain command or class.
 * TextOf for a reply asks the small table first, then looks into a failed commit's message for a
 * more telling code, and ends with TextOf for the bare number. OutcomeOfRollback goes the other
 * way: it finds in the information codes of a successful reply a result that TextOf has words for.
 */
#include "board/console/reason.h"

#include "backup/backup_cb.h"
#include "board/console/start.h"
#include "checkpoint/user_label.h"
#include "commit/commit_context.h"
#include "commit/commit_request.h"
#include "debug/name_table.h"
#include "file/save/save_admission.h"
#include "frame/message/information_code.h"
#include "frame/state/local_data.h"
#include "platform/depository/configuration_file.h"
#include "platform/model/model.h"
#include "session/lock/user_lock.h"
#include "session/new_session.h"

namespace board
{
namespace
{

// The words stand alone or follow other text, as in "saved: " and the reason, so they begin small
// and have no full stop. Several codes may share their words where a user would do the same about
// them. A code without an entry is still shown, by name or number.
constexpr CFG_VALUE_TEXT REASONS[] = {
    // Edits and commits
    {PLT_ERR_EXISTS, "it is there already"},
    {PLT_ERR_NOT_FOUND, "there is no such object"},
    {PLT_ERR_STILL_REFERRED_TO, "other objects refer to it"},
    {CFG_ERR_RESERVEDE, "the changes do not fit the configuration"},
    {CFG_ERR_RECORD_NOT_EXIST, "an object refers to one that is no longer there"},
    {CFG_ERR_CONFIG_CONFLICT,
     "the same objects have changed meanwhile: \"changes\" lists yours, \"update\" makes them on what runs now"},
    {CFG_ERR_LRVR_NOT_EXSIT, "this system has no such objects: \"enter\" goes on in the one that has them"},
    {CFG_ERR_FILE_IS_EXIST, "the number or name belongs to another virtual system until a commit has deleted that one"},
    {CFG_ERR_OVER_VR_LIMIT, "there can't be more virtual systems, or more with files of their own"},
    {CFG_ERR_HIT_MAX_CONFIG, "one commit cannot hold more changes"},
    {CFG_ERR_EFFECT_WITH_ERR, "an application could not take the change"},
    {CFG_ERR_COMMIT_FAILED, "the commit has failed"},
    {CFG_ERR_ROLLBACK_SUCCESS, "an application has refused a change, and nothing has changed; the log says why"},
    {CFG_ERR_PARA_INVALID, "a value is not one that is allowed"},
    {CFG_INFO_LABEL_EXISTS, "another checkpoint has that label"},
    {CFG_INFO_LABEL_TOO_MANY, "no more checkpoints can have a label"},
    // Trials
    {CFG_ERR_IS_TESTRUN, "a trial runs; it must be confirmed or aborted first"},
    {CFG_ERR_TESTRUN_INVALID, "no trial runs"},
    {CFG_INFO_NO_TRIAL, "no trial runs"},
    {CFG_ERR_TESTRUN_NOT_THIS_SESSION, "no trial of yours runs"},
    {CFG_ERR_TESTRUN_CANCEL, "a trial is being taken back"},
    {CFG_ERR_TESTRUN_START_FAILED, "no trial: nothing would bring the present configuration back"},
    // Checkpoints
    {CFG_ERR_RESERVEDF, "there is no such checkpoint; \"display checkpoints\" lists them"},
    {CFG_ERR_CKP_NUM_ERR, "no checkpoint lies that many commits back; \"display checkpoints\" lists them"},
    {CFG_ERR_ROLLBACK_NO_DIFF, "nothing has changed since"},
    {CFG_ERR_ROLLBACK_FINISH_WITH_DIFF, "not all changes could be taken back"},
    {CFG_ERR_ROLLBACK_FINISH_WITH_DIFF_WARNING, "not all changes could be taken back, and there were warnings"},
    {CFG_ERR_ROLLBACK_SUCC_WITH_WARNING, "the changes are taken back, but there were warnings"},
    {CFG_ERR_ROLLBACK_FINISH_NO_CHECKPOINT, "the changes are taken back, but no checkpoint was kept of it"},
    {CFG_ERR_CHECKPOINT_NO_ENOUGH_DISK_SPACE, "the disk has no room for a checkpoint"},
    // Files
    {CFG_ERR_FILENAME_INVALID, "that is no name for a startup file: NAME.dat, .cfg, .zip or .db, without a folder or "
                               "blanks; in a virtual system only .cfg or .zip"},
    {CFG_ERR_FILE_IS_NOT_EXIST, "there is no such file"},
    {CFG_ERR_FILE_NOT_EXIST, "there is no such file"},
    {PLT_ERR_SYSTEM, "the operating system has refused it; the log says where"},
    {PLT_ERR_NO_FILE, "something that this needs is missing; the log names it"},
    {CFG_ERR_NOT_CONFIGDATA_FILE, "the startup file can be shown only after the board's next save"},
    {CFG_ERR_HAVE_DIR_WITH_SAME_NAME, "a folder has that name"},
    {CFG_ERR_NOT_ENOUGH_DISK_SPACE, "the disk is full"},
    {PLT_ERR_DISK_FULL, "the disk is full"},
    {CFG_INFO_DCN_PROTECTED, "only the management network is configured: nothing is saved"},
    {CFG_ERR_FILE_UNZIP_FAIL,
     "that file has no configuration as text: it is damaged, or a .db file, which only a start "
     "can read"},
    {DEP_HMAC_TEXT_WRONG, "it was changed since it was saved, or another board has saved it; without its last line, "
                          "!CfgFileHmac, it is taken, and \"rollback file\" takes it as it is"},
    {CFG_ERR_FILE_INVALIDATA, "it is damaged or too long, has no lines of text, or is of a version of the data model "
                              "that had something which this one "
                              "lacks"},
    {CFG_ERR_SAVE_FAILED, "the file could not be saved"},
    {CFG_ERR_FILE_WRITE_FAIL, "the disk could not be written"},
    {CFG_ERR_FILE_OPEN_FAIL, "the disk could not be written"}, // a rollback begins by making files empty
    // Partners that don't answer
    {CFG_ERR_MSG_PROC_TIME_OUT, "it has taken too long; look at what is in force before you try again"},
    {CFG_ERR_ROLLBACK_TIMEOUT, "it has taken too long; look at what is in force before you try again"},
    // Locks, and others at work
    {CFG_ERR_OTHER_USER_LOCK, "somebody else has locked the configuration"},
    {CFG_INFO_USER_LOCKED_BY_NAME, "only one user may change the configuration: \"display userlock\" names him"},
    {CFG_ERR_IS_USER_LOCK, "the configuration is locked already"},
    {CFG_ERR_IS_USER_UNLOCKED, "the configuration is not locked"},
    {CFG_ERR_SYSTEM_LOCKED, "the system has locked the configuration for work of its own"},
    {CFG_INFO_VS_LOCKED_BY_LR, "the whole system is locked, as while the standby is being filled"},
    {CFG_INFO_LR_LOCKED_BY_VS, "a virtual system is locked, or on trial"},
    {CFG_ERR_SYSTEM_BUSY, "the system is busy"},
    {CFG_ERR_SESSION_IS_NOT_EXIST, "the session has ended meanwhile, perhaps with its virtual system"},
    {CFG_ERR_EDITCONFIG_REQ_ON_FAILOVER, "the session has ended meanwhile, perhaps with its virtual system"},
    {CFG_INFO_TOO_MANY_SESSIONS, "others have too many open"},
    {CFG_ERR_SYSTEM_NOT_READY, "the system is not ready yet"},
    {CFG_INFO_VSN_LOCKED_BY_ADMIN, "the system is busy"},
    {CFG_INFO_ADMIN_LOCKED_BY_VSN, "the system is busy with a virtual system"},
    {CFG_ERR_IS_COMMIT, "a commit is under way"},
    {CFG_ERR_IS_SAVE, "a save is under way"},
    {CFG_ERR_IS_ROLLBACK, "a rollback is under way"},
    {CFG_ERR_IS_ON_BATCH_BACKUP, "the standby is being filled: try again in a moment, or in 8 minutes if it hangs"},
    {CFG_ERR_BACKUP_GONE_ON_BATCH_BAK, "the other board has gone meanwhile"},
    {CFG_ERR_IS_ISSU, "an upgrade is under way: \"upgrade confirm\" or \"upgrade abort\" ends it"},
    {CFG_ERR_SYSTEM_ON_ISSU, "an upgrade is under way: \"upgrade confirm\" or \"upgrade abort\" ends it"},
    {CFG_ERR_INVLID_MIM_VER,
     "the version of the data model is not the right one: an upgrade needs another name than the "
     "running one's, and a .db file that very version"},
    {CFG_ERR_MIM_INVALIDATA, "the data model has no place for it; the log says more"},
    {CFG_ERR_OP_TYPE_INVALID, "that cannot be done at this point"},
    {CFG_ERR_SSN_FSM_FOULUP, "that cannot be done at this point"},
};

// What a result means when one command, or an object of one class, is refused.
constexpr struct {
    // Compared with the name that the caller passes, a command such as "update" or a class such as
    // "vscontainer". Name and result must both match, so "update" with CFG_ERR_PARA_INVALID gets
    // the general words.
    std::string_view refused;
    uint32_t result;
    // These go through WithPlaceOfLog before they are returned.
    const char *words;
} OWN_REASONS[] = {
    {"vscontainer", CFG_ERR_PARA_INVALID, "a virtual system keeps its name and its mode"},
    {"vscontainer", CFG_ERR_FILENAME_INVALID, "a virtual system with \"mode 1\" needs a name that its folder can have"},
    {"update", CFG_ERR_CONFIG_CONFLICT,
     "somebody has made or deleted the same object, or one that it refers to: undo yours, and \"update\" again"},
    {"upgrade", CFG_ERR_PARA_INVALID, "the model has mistakes; the log names them"},
};

} // namespace

// In words; a result that has none comes with its name and number.
std::string TextOf(uint32_t result)
{
    // While the standby is being filled, busy and locked are only its effects, so the user is told
    // of the filling and how long to wait. This must come before the lookup, which would find the
    // general words for both.
    if ((result == CFG_ERR_SYSTEM_BUSY || result == CFG_ERR_SYSTEM_LOCKED) && IsBatchRunning(g_pstCfgThis->stBackupCb))
        result = CFG_ERR_IS_ON_BATCH_BACKUP;
    char code[96];
    // The name table is indexed by the distance from CFG_ERR_BASE. The first test keeps the
    // subtraction from wrapping around and leaves out the base itself; the second keeps the index
    // inside the table.
    if (result > CFG_ERR_BASE && result - CFG_ERR_BASE < std::size(g_apszCfgErrCodeNameTbl))
        snprintf(code, sizeof code, "failed with %s, 0x%08x", g_apszCfgErrCodeNameTbl[result - CFG_ERR_BASE], result);
    else
        snprintf(code, sizeof code, "failed with 0x%08x", result);
    // The text made above is only the fallback for a result without an entry. It is built in any
    // case, and snprintf cuts it to the buffer, so a long name can't run over.
    return WordsFor(REASONS, result, code);
}

// A commit that has merely "failed" may say why in the first item behind a result.
std::string TextOf(const Reply &refusal, std::string_view refused)
{
    // The small table goes first because the general one has words for these results too. A
    // conflict in "update" would otherwise advise the user to "update", which is just what has
    // failed.
    for (const auto &own : OWN_REASONS)
        if (own.refused == refused && own.result == refusal.result)
            return WithPlaceOfLog(own.words);
    message::View view(refusal.message.get());
    // Only this result is so vague that the message is searched; any other already names its
    // reason.
    if (refusal.result == CFG_ERR_COMMIT_FAILED)
        for (message::Walk walk(view); walk; ++walk) {
            // The number is read from behind the CFG_CFGI_RESULT at the beginning of the item's
            // value.
            const auto item = Number<uint32_t>({walk.Value(), walk.Head().length}, sizeof(CFG_CFGI_RESULT));
            // An item whose number has no words is passed over, and the first one that has some
            // decides. If none has, the loop ends and the general "the commit has failed" is used.
            if (std::string words = WordsFor(REASONS, item); !words.empty())
                return words;
        }
    return TextOf(refusal.result);
}

// Tells whether a successful reply carries the given information code. A reply with a result other
// than 0 gives false, whatever its message holds.
bool Tells(const Reply &reply, uint32_t code)
{
    const DMS_MSG *answer = reply.message.get();
    // The result is part of the loop's condition, so the message of a refused request isn't even
    // asked for its codes.
    for (uint32_t i = 0; !reply.result && i < CMF_GetInfoCodeNum(answer); ++i)
        if (CMF_GetInfoCodeID(CMF_GetInfoCodeHandle(answer, i)) == code)
            return true;
    return false;
}

// A rollback that has run is answered with 0, and an information code says what it has left undone.
uint32_t OutcomeOfRollback(const Reply &reply)
{
    // The order counts if a reply should carry more than one of these codes: the first outcome
    // listed is returned. Changes that were left undone therefore come before mere warnings and a
    // missing checkpoint. All four have words in REASONS, so the caller can hand the outcome to
    // TextOf.
    for (const uint32_t outcome : {CFG_ERR_ROLLBACK_FINISH_WITH_DIFF, CFG_ERR_ROLLBACK_FINISH_WITH_DIFF_WARNING,
                                   CFG_ERR_ROLLBACK_SUCC_WITH_WARNING, CFG_ERR_ROLLBACK_FINISH_NO_CHECKPOINT}) {
        CFG_INFOCODE_PARAS told{};
        // A copy, because the call below takes a pointer to a code that it may write to, and
        // outcome is constant.
        uint32_t code = outcome;
        // Replies carry information codes and not these results, so each result is first
        // translated into the code that stands for it, and that code is looked for.
        CFG_InfoCodeParas_InitByErrCode(&told, &code, g_pstCfgThis);
        if (Tells(reply, told.uiInfoCode))
            return outcome;
    }
    // Reached in two cases: the rollback was refused, and its own result is passed on since Tells
    // finds nothing then, or it ran without any of the four codes and the result is 0.
    return reply.result;
}

} // namespace board
