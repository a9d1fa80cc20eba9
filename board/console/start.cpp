/*
 * Turns what the configuration component has recorded about its last restore, its alarms and its
 * next start into sentences for the operator, and gives the board a startup database where it
 * lacks one. All of that state is read through g_pstCfgThis. IsActive, OtherStartupFile and
 * NoteOnChoice allow for a null pointer there; the others that read it need it set. The notes stay
 * empty when there is nothing to tell, so callers can show them as they are. LacksStartupDatabase
 * asks the question that MakeStartupDatabase then settles through a session, and both fall back on
 * the same usual file name.
 */
#include "board/console/start.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <set>

#include "backup/execute.h"
#include "board/host/host.h"
#include "board/partner/upgrade_service.h"
#include "debug/alarm/active_alarm.h"
#include "debug/alarm/backup_alarm.h"
#include "file/configuration_file.h"
#include "file/save/own_save.h"
#include "file/save/save.h"
#include "file/save/unsaved_alarm.h"
#include "file/startup/choice.h"
#include "file/startup/integrity.h"
#include "file/startup/mini_system.h"
#include "file/startup/point_base.h"
#include "file/startup/running_store.h"
#include "file/startup/startup_copy.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "platform/model/point.h"
#include "platform/system/place.h"
#include "restore/dcn.h"
#include "restore/source/chain.h"
#include "restore/source/statistics.h"
#include "vs/held_file.h"

namespace board
{
namespace
{

// Words that end in a space are completed by the file name in ReportOfStart, so the space matters:
// a text a.cfg gives "Started from the text a.cfg." The last three rows stand alone.
constexpr CFG_VALUE_TEXT SOURCES[] = {
    {CFG_RESTORE_FROM_CFG2DB, "the translation of "},
    {CFG_RESTORE_FROM_RELDB, "the database of "},
    {CFG_RESTORE_FROM_DB, "the database "},
    {CFG_RESTORE_FROM_DATDB, "the database in "},
    {CFG_RESTORE_FROM_DATTEXT, "the text in "},
    {CFG_RESTORE_FROM_TEXT, "the text "},
    {CFG_RESTORE_FROM_DEVICEDB, "the default configuration"},
    {CFG_RESTORE_FROM_DEF_TEXT, "the default configuration"},
    {CFG_RESTORE_FROM_NULL, "an empty configuration"},
};

// These words come between "Restore result N: " and a full stop, so they begin small and have no
// stop of their own.
constexpr CFG_VALUE_TEXT TROUBLES[] = {
    {CFG_RECOVER_WARNING, "some commands or commits could not be restored; the log names the commands"},
    {CFG_RECOVER_OPEN_FAILED, "the startup file could not be read: it is damaged, or the disk is full"},
    {CFG_RECOVER_FILE_NOT_EXIST, "the startup file is missing"},
    {CFG_RECOVER_VERIFY_FAILED, "the startup file has failed its check"},
};

constexpr CFG_VALUE_TEXT ALARMS[] = {
    {CFG_ALARM_RESTORE_FAILED, "the configuration was not restored in full"},
    {CFG_ALARM_STARTUP_INTEGRITY, "the startup file fails its integrity check"},
    {CFG_ALARM_MINI_SYSTEM, "only the mini-system configuration is in force"},
    {CFG_ALARM_DBMS_ERROR, "a database is broken"},
    {CFG_ALARM_DBMS_DELETE, "the startup configuration was deleted"},
    {CFG_ALARM_DBMS_PROTECT_NODE, "only the management network is configured"},
    {CFG_ALARM_BACKUP_FAIL, "the standby could not be filled"},
    {CFG_ALARM_UNSAVED, "the configuration is not saved"},
};

// The reference comes from a pointer that is not checked: g_pstCfgThis and the control block for
// number 0 must exist before anything here asks for it.
const CFG_VR_CTRL_CB &System()
{
    return *CFG_GetLrCtrlCB(g_pstCfgThis->uiLrID, 0, g_pstCfgThis);
}

} // namespace

// The folder goes in right behind the first "the log", wherever that stands: "the log names the
// commands" becomes "the log in FOLDER names the commands". Words without it come back unchanged.
std::string WithPlaceOfLog(std::string words)
{
    constexpr std::string_view LOG = "the log";
    if (const size_t at = words.find(LOG); at != words.npos)
        words.insert(at + LOG.size(), " in " + LogFolder());
    return words;
}

// The first row with the number wins. The fallback gets the place of the log too, so "see the log"
// is enough for a number without a row; it must not be null.
std::string WordsFor(std::span<const CFG_VALUE_TEXT> rows, uint32_t value, const char *otherwise)
{
    for (const auto &[number, words] : rows)
        if (number == value)
            return WithPlaceOfLog(words);
    return WithPlaceOfLog(otherwise);
}

// Whatever is out of the ordinary goes into "more", and the report is clean exactly when that
// stays empty. A line added there for mere information would therefore make a good start look bad.
StartReport ReportOfStart(bool hasTakenOver)
{
    const CFG_VR_CTRL_CB &system = System();
    // This rests on the order of the restore types: those below CFG_RESTORE_FROM_DEVICEDB have a
    // file name to tell, the rest have none.
    const bool isFromFile = system.uiRestoreType < CFG_RESTORE_FROM_DEVICEDB;
    std::string source = WordsFor(SOURCES, system.uiRestoreType, "an unknown source"), more;
    if (isFromFile)
        source += system.stRecover.szFile;
    // When the startup file on record is the store that the component keeps for itself, its name
    // would tell the operator nothing, so other words replace the whole source.
    if (char store[256] = ""; FindStore(store, g_pstCfgThis) && strcmp(system.LsStartupFile, store) == 0)
        source = "what ran before";
    if (system.bBackupStartupFileUsed)
        more += "The startup file was taken from the backup area.\n";
    // The result of a default configuration has taken the place of the startup file's.
    const uint32_t before = !isFromFile ? system.VsRestoreResultBeforeDefTxt : 0;
    // After a default configuration there can be two lines: first what went wrong with the startup
    // file, then what went wrong with the default itself.
    for (uint32_t result : {before, uint32_t{system.stRecover.ucResult}})
        if (result != CFG_RECOVER_OK && result != CFG_RECOVER_NONE)
            more +=
                "Restore result " + std::to_string(result) + ": " + WordsFor(TROUBLES, result, "it has failed") + ".\n";
    // This must come before the lines on the start mode and the alarms. They also fill "more", and
    // after a default configuration would bring this advice without any trouble in the restore.
    if ((!isFromFile && !more.empty()) || PLT_DmDoPointsWait())
        more += "If that can be mended, start again before you commit or save. After that the next start gives what "
                "runs now.\n";
    if (g_pstCfgThis->DcnStartupMode == CFG_DCN_PROTECT)
        more += "The next start brings the rest back. Commits will not outlast it.\n";
    if (g_pstCfgThis->DcnStartupMode == CFG_DCN_DELETE && !hasTakenOver) // much may have been configured since
        more += "All but the management network is given up.\n";
    // Each standing alarm adds a line, also one without words in the table, and so none leaves the
    // report clean.
    for (const CFG_ACTIVE_ALARM &alarm : ListOf<CFG_ACTIVE_ALARM>(g_pstCfgThis->stDebug.stActiveAlarmList)) {
        char number[16];
        snprintf(number, sizeof number, "0x%08x", alarm.uiAlarmId);
        more += std::string("Alarm ") + number + ": " + WordsFor(ALARMS, alarm.uiAlarmId, "see the log") + ".\n";
    }
    // After a takeover neither the source nor the note on an upgrade is told. That note stands
    // outside "more" and does not count against a clean start.
    return {
        (hasTakenOver ? "Has taken over from the other board.\n" : "Started from " + source + ".\n" + NoteOnUpgrade()) +
            more,
        more.empty()};
}

bool IsActive()
{
    return g_pstCfgThis && IsActiveBoard(g_pstCfgThis);
}

// The result of the call is not looked at. The name begins empty, so a call that writes nothing
// gives "no file".
std::string NextStartupFile(uint32_t vs)
{
    char name[256] = "";
    CFG_GetNextStartupFile(g_pstCfgThis->uiLrID, vs, name, g_pstCfgThis);
    return name;
}

// The board itself, number 0, is answered with no before anything is asked.
bool ReplaysItsFile(uint32_t vs)
{
    return vs && IsFileHeld(vs, nullptr, g_pstCfgThis) == HeldFile::TO_REPLAY;
}

bool GoesOnAtNextStart(uint32_t vs)
{
    return !ReplaysItsFile(vs) && DoesNextStartContinue(g_pstCfgThis);
}

std::string OtherStartupFile()
{
    if (!g_pstCfgThis || g_pstCfgThis->DcnStartupMode == CFG_DCN_PROTECT)
        return ""; // a protected board has told it at the start
    if (!IsOtherStartChosen(g_pstCfgThis))
        return "";
    // An empty answer would tell the callers that the next start changes nothing, so a name that
    // cannot be had is replaced by words.
    const std::string name = NextStartupFile();
    return name.empty() ? "the file that was chosen" : name; // it cannot be read just now
}

std::string NoteOnChoice()
{
    // A protected board has to be dealt with first, because OtherStartupFile answers it with
    // nothing.
    if (g_pstCfgThis && g_pstCfgThis->DcnStartupMode == CFG_DCN_PROTECT)
        return PLT_DmArePointsVoid() ? "The next start gives the configuration of " + NextStartupFile() +
                                           ", without what was committed since it was saved.\n"
                                     : "";
    const std::string name = OtherStartupFile();
    if (name.empty())
        return "";
    std::string note = "The next start gives the configuration of " + name +
                       ". After a commit it gives the running configuration instead; the file stays as it is.\n";
    for (const CFG_VR_CTRL_CB &system : ListOf<CFG_VR_CTRL_CB>(g_pstCfgThis->stVrList))
        if (HasMoreThanItsFile(system.uiVrID, g_pstCfgThis))
            note += std::string("It loses what was committed in ") + DEP_VsNameGet(system.uiLrID, system.uiVrID) +
                    " and is not in its startup file.\n";
    return note;
}

std::string NoteOnSave(const std::string &name, uint32_t vs)
{
    // A system that replays its own file skips this block: whatever the board goes on with, the
    // comparison of names below decides.
    if (!ReplaysItsFile(vs)) {
        if (vs && !SavesEachCommit(g_pstCfgThis->stPolicy))
            return "The next start gives what the board itself has saved: \"save\" there keeps what runs here, too.\n";
        // An upgrade keeps what runs without commits that build on it, unless a file is chosen.
        if (DoesNextStartContinue(g_pstCfgThis) ||
            (IsUpgrading(g_pstCfgThis) && ChoiceOf(0, g_pstCfgThis) != Choice::CHOSEN))
            return "";
    }
    if (name == NextStartupFile(vs))
        return "";
    return name + " is a copy, which the next start does not take. \"save\" alone keeps what runs.\n";
}

// The set gives the names in order. A folder that cannot be opened gives an empty list, as the
// error goes into "none" instead of being thrown.
std::vector<std::string> SavedFiles(uint32_t vs)
{
    char folder[512] = "";
    PLT_RealPath(PLT_StartupPlace(0, vs).c_str(), folder, sizeof folder);
    std::set<std::string> names;
    std::error_code none;
    for (const auto &entry : std::filesystem::directory_iterator(folder, none))
        if (const std::string name = entry.path().filename();
            entry.is_regular_file(none) && CFG_ValidateFileName(name.c_str(), nullptr))
            names.insert(name);
    return {names.begin(), names.end()};
}

bool LacksStartupDatabase()
{
    const CFG_VR_CTRL_CB &system = System();
    const std::string next = NextStartupFile();
    // Where there was none, a product whose startup files are databases has named one that nobody has written yet.
    if (next.empty() ||
        (system.uiRestoreType == CFG_RESTORE_FROM_NULL && system.stRecover.ucResult == CFG_RECOVER_NONE))
        return !std::ranges::count(SavedFiles(0), next.empty() ? CFG_USUAL_STARTUP : next);
    // Of the two modes, deletion needs a new database, while a protected board gets the rest back
    // at the next start and must keep what it has.
    if (HasOnlyManagementNetwork(g_pstCfgThis))
        return g_pstCfgThis->DcnStartupMode == CFG_DCN_DELETE;
    // A replay that went wrong is tried again, not kept.
    // A database that lies in an archive needs room before it can be read.
    return (IsTextType(system.uiRestoreType) || system.uiRestoreType == CFG_RESTORE_FROM_DATDB) &&
           system.stRecover.ucResult == CFG_RECOVER_OK &&
           !CFG_IsActAlarmExist(CFG_ALARM_STARTUP_INTEGRITY, g_pstCfgThis);
}

// Gives 0, or the result of the step that failed. The session is held by reference across the
// waits and must outlive the task.
Task<uint32_t> MakeStartupDatabase(Session &session)
{
    const std::string next = NextStartupFile(), name = next.empty() ? CFG_USUAL_STARTUP : next;
    // Beside its text a database is enough, unless the text is to be given up where only saves outlast a start.
    const bool isForSavesOnly = !SavesEachCommit(g_pstCfgThis->stPolicy) && HasOnlyManagementNetwork(g_pstCfgThis);
    if (!next.empty() && HasNextStartText(g_pstCfgThis) && !isForSavesOnly) {
        Reply reply = co_await session.SaveDatabase();
        co_return reply.result;
    }
    // The name is set as startup file after the save has succeeded, and not at all where the board
    // had one: otherwise the next start could be pointed at a file that was never written.
    Reply reply = co_await session.Save(name);
    if (!reply.result && next.empty())
        reply = co_await session.SetStartup(name);
    co_return reply.result;
}

} // namespace board
