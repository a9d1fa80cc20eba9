/*
 * Writes the running configuration and the component's own state as lines of text, so that two
 * boards can be compared by comparing strings. Holdings takes the component's data once and
 * appends to a single stream in a fixed order, with WriteDomain and WriteSessions adding their
 * parts to it. Nothing is sorted here: systems, sessions and backups appear in the order of their
 * lists, so a different order alone makes the texts differ. Whatever is particular to one board
 * has to stay out.
 */
#include "board/host/holdings.h"

#include <algorithm>
#include <sstream>

#include "board/language/configuration_file.h"
#include "file/local_backup/local_backup.h"
#include "file/local_backup/local_backup_file.h"
#include "frame/list.h"
#include "frame/state/local_data.h"
#include "frame/state/vs_handle.h"
#include "platform/model/master_atom.h"
#include "platform/model/point.h"
#include "platform/system/startup.h"
#include "session/session.h"
#include "session/system_session.h"

namespace board
{
namespace
{

void WriteDomain(std::ostream &out, const CFG_VR_CTRL_CB &domain, CFG_LOCAL_DATA *local)
{
    const uint32_t ls = domain.uiLrID, vs = domain.uiVrID;
    // Both start empty, so a name that is not filled in leaves its line without one instead of
    // printing stray memory.
    char current[256] = "", next[256] = "";
    CFG_GetCurrStartupFile(ls, vs, current, local);
    CFG_GetNextStartupFile(ls, vs, next, local);
    out << "system " << vs << " configuration " << DEP_VsConfigIDGet(ls, vs) << "\n";
    out << "system " << vs << " started from " << current << "\n";
    out << "system " << vs << " starts next from " << next << "\n";
    if (const CFG_TESTRUN_HANDLE *trial = CFG_GetVsTestrunHandle(vs, local); trial && trial->enTestrunState)
        out << "system " << vs << " trial of session " << trial->usSessionId << " state " << trial->enTestrunState
            << "\n";
}

// The sessions that the component keeps for itself are this board's alone.
void WriteSessions(std::ostream &out)
{
    for (const CFG_SESSION_CB &session : Sessions()) {
        if (DEP_IsSysResvSession(session.usSsnId) || session.usSsnId == g_pstCfgThis->stFile.stChangeRecord.usSessionId)
            continue;
        // Idle and ready give the same line, so a session that is idle on one board and ready on
        // the other makes no difference.
        const bool busy = session.usState != CFG_SESSION_STATE_IDLE && session.usState != CFG_SESSION_STATE_READY;
        if (CFG_IsSysTempSession(&session))
            out << "temporary ";
        out << "session " << session.usSsnId << " of " << session.aucUserName << " in system " << session.uiVrId
            << (busy ? " busy\n" : "\n");
    }
}

} // namespace

std::string Holdings()
{
    CFG_LOCAL_DATA *local = g_pstCfgThis;
    // Without the component's data the text is just its two marks. This check has to come first,
    // as WriteSessions uses the same pointer unchecked.
    if (!local)
        return std::string(HOLDINGS_BEGIN) + HOLDINGS_END;
    std::ostringstream out;
    out << HOLDINGS_BEGIN;
    BaseConfiguration base("holdings_base");
    WriteConfiguration(
        base.Get(), Running(), [&](const std::string &line) { out << line << "\n"; }, Secrets::Hidden);
    out << "change " << local->uiConfigID << "\n";
    if (const uint32_t changes = MIM_GetGlobalMasterAtom()->uiCount)
        out << "changes of the model " << changes << "\n";
    uint32_t first = 0, last = 0;
    CMF_DBDiff_FastGetEntirety(0, &first, &last, local);
    // The end is never given below the start: 12 and 0 are written as "points behind 12 up to 12".
    if (first) // or none of them counts
        out << "points behind " << first << " up to " << std::max(first, last) << "\n";
    for (const CFG_VR_CTRL_CB &domain : ListOf<CFG_VR_CTRL_CB>(local->stVrList))
        WriteDomain(out, domain, local);
    char mode[256] = "";
    CFG_GetNextStartupMode(mode, local);
    out << "next startup mode " << mode << "\n";
    if (local->stFile.stSaveRestore.uiPending)
        out << "a save is to be made up for\n";
    WriteSessions(out);
    if (const DLL_LIST *backups = CFG_AutoBakLoc_GetFileList(local))
        for (const CFG_AUTOBAK_FILE_NODE &backup : ListOf<CFG_AUTOBAK_FILE_NODE>(*backups))
            out << "local backup " << backup.stRec.szFileName << "\n";
    return out.str() + HOLDINGS_END;
}

} // namespace board
