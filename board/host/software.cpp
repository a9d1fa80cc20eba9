/*
 * Keeps up to three versions of the board's software in folders under "versions" and copies one of
 * them over the installed files when a new life of the component or a start needs it. Two choices
 * steer this: forRenewal lives in memory and counts for the next life in this process, while
 * "restart_with" is stored and counts after a restart. The preparing functions fill the folders
 * and set the choices; InstallForRenewal and InstallForStart read them and go through Install.
 * ForgetVersions clears both choices and the folders, and is also the way out when preparing
 * fails.
 */
#include "board/host/software.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <sys/auxv.h>
#include <utility>

#include "board/language/configuration_file.h"
#include "file/startup/own_start.h"
#include "file/startup/point_base.h"
#include "frame/failure.h"
#include "frame/state/local_data.h"
#include "ha/upgrade/upgrade.h"
#include "platform/database/cfgdb/board_data.h"
#include "platform/messaging/ha.h"
#include "platform/model/translation.h"
#include "platform/system/protected_file.h"
#include "restore/database/own_database.h"

namespace board
{
namespace
{

namespace fs = std::filesystem;

// The master comes last: a folder that has it is complete.
constexpr const char *FILES[] = {"/baseinfo",    "/base_config.dat", "/com_cb_cfg.dat", "/paf.dat",
                                 "/paf.dat.sig", "/paf.pub",         "/master"};
constexpr char DATABASE[] = "/running.dat", ASIDE[] = "/versions";

// Lost with the process, unlike the stored choice. InstallForRenewal takes it out, so a request
// counts once.
Version forRenewal = NO_VERSION;

std::string RunFolder()
{
    char root[CFG_PATH_LEN] = "";
    QEB_GetCommonRootPath(root, sizeof root);
    return root;
}

// Whatever is neither NEXT nor OWN ends in "/previous", NO_VERSION too, so a caller has to sort
// out NO_VERSION first.
std::string FolderOf(Version version, const std::string &software = SoftwareFolder())
{
    return software + ASIDE + (version == NEXT ? "/next" : version == OWN ? "/own" : "/previous");
}

// What is there already needs no room.
uint32_t CopyFile(const std::string &from, const std::string &to)
{
    std::ifstream one(from, std::ios::binary), other(to, std::ios::binary);
    const std::istreambuf_iterator<char> end;
    // The four iterators make files of different length unequal. Equal files are not written
    // again.
    if (one && other &&
        std::equal(std::istreambuf_iterator<char>(one), end, std::istreambuf_iterator<char>(other), end))
        return CFG_OK;
    return CMF_CopyFileWithFSync(from.c_str(), to.c_str());
}

// The next start takes this one, and the room of the others may be needed.
void KeepOnly(Version version)
{
    std::error_code ignored;
    for (Version one : {PREVIOUS, NEXT, OWN})
        if (one != version)
            fs::remove_all(FolderOf(one), ignored);
}

// What tells the folder's data model from others; empty when it has no software.
std::string VersionIn(const std::string &folder)
{
    // The string keeps its full length with zeros behind the description, so two versions compare
    // equal only if the whole buffers do. Two folders without software compare equal as well, both
    // being empty.
    std::string description(CFG_DB_FIX_DESC_LEN, '\0');
    uint32_t length = CFG_DB_FIX_DESC_LEN;
    const uint32_t result =
        PLT_ReadDesc((folder + "/master").c_str(), reinterpret_cast<uint8_t *>(description.data()), &length);
    return result ? "" : description;
}

std::string VersionNameIn(const std::string &folder)
{
    constexpr size_t NAME = 12; // in a short description
    const std::string version = VersionIn(folder);
    // Going through c_str() ends the name at the first zero, so the padding of the description
    // does not become part of it.
    return version.empty() ? "" : version.c_str() + NAME;
}

uint32_t Install(Version version)
{
    uint32_t result = CopySoftware(FolderOf(version), SoftwareFolder());
    // A version without a database is installed without one. If the check itself fails the copy is
    // tried all the same, and its result tells what is wrong.
    if (std::error_code failed; !result && (fs::exists(FolderOf(version) + DATABASE, failed) || failed))
        result = OfferDatabase(version);
    if (result)
        return Fail(result, "InstallSoftware");
    // Outside an upgrade the installed version needs no copy aside any more. During one the
    // folders stay, for another restart may need them.
    if (!RPM_IsOnIssuStat() && version == VersionAtRestart())
        ForgetVersions();
    return CFG_OK;
}

} // namespace

std::string ModelPath(const char *name)
{
    // AT_BASE is 0 when the kernel loaded no interpreter for the program. /proc/self/exe would
    // then name the loader instead of the board.
    const bool isByLoader = !getauxval(AT_BASE); // that is the program then, and was called with the board's name
    const fs::path board = isByLoader ? fs::absolute(program_invocation_name) : fs::read_symlink("/proc/self/exe");
    return board.parent_path() / "models" / name;
}

std::string SoftwareFolder()
{
    return RunFolder() + "/data";
}

std::string SoftwareFolder(const std::string &board)
{
    return board + "/qebv8/os/run/data";
}

uint32_t MakeSoftware(std::vector<std::string> models, const std::string &folder)
{
    models.insert(models.begin(), ModelPath("component.model"));
    std::vector<const char *> files;
    for (const std::string &model : models)
        files.push_back(model.c_str());
    std::error_code failed; // the first file says so
    fs::create_directories(folder, failed);
    return PLT_MakeBoardDataIn(folder.c_str(), files.data(), static_cast<uint32_t>(files.size()), nullptr);
}

uint32_t CopySoftware(const std::string &from, const std::string &to)
{
    std::error_code failed; // the first file says so
    fs::create_directories(to, failed);
    for (const char *name : FILES)
        if (uint32_t result = CopyFile(from + name, to + name))
            return result;
    return CFG_OK;
}

// ---- The versions of an upgrade

uint32_t PrepareVersions(const std::vector<std::string> &models)
{
    ForgetVersions();
    const std::string previous = FolderOf(PREVIOUS), next = FolderOf(NEXT);
    // Starts from empty folders: first the next version's software, then the running one's, then
    // the database for each. The next database is a plain copy without models and a translation
    // with them. A failure at any step forgets everything, so no half of a pair remains.
    uint32_t result = models.empty() ? CopySoftware(SoftwareFolder(), next) : MakeSoftware(models, next);
    if (!result && !models.empty() && VersionNameIn(next) == VersionNameIn(SoftwareFolder()))
        result = CFG_ERR_INVLID_MIM_VER; // people could not tell which of the two a text is of
    if (!result)
        result = CopySoftware(SoftwareFolder(), previous);
    if (!result)
        result = PLT_StoreSave(Running().db, (previous + DATABASE).c_str());
    if (!result)
        result = models.empty()
                     ? CopyFile(previous + DATABASE, next + DATABASE)
                     : PLT_DmTranslate(Running().db, previous.c_str(), next.c_str(), (next + DATABASE).c_str());
    if (result)
        ForgetVersions();
    return result;
}

uint32_t FetchVersions(const std::string &other)
{
    for (Version version : {PREVIOUS, NEXT}) {
        const std::string from = FolderOf(version, other), to = FolderOf(version);
        if (uint32_t result = CopySoftware(from, to))
            return result;
        if (uint32_t result = CopyFile(from + DATABASE, to + DATABASE))
            return result;
    }
    return CFG_OK;
}

bool HasRoomToStart(Version version)
{
    // The store, the startup files, and for a while what they replace; and small files.
    constexpr uintmax_t COPIES = 4, OTHERS = 128 * 1024;
    std::error_code failed;
    // Example: a database of 1 MiB needs 4 * 1048576 + 131072 = 4325376 bytes, and the size of
    // each software file on top.
    uintmax_t needed = OTHERS + COPIES * fs::file_size(FolderOf(version) + DATABASE, failed);
    for (const char *name : FILES)
        needed += failed ? 0 : fs::file_size(FolderOf(version) + name, failed);
    // If a size could not be read the need is unknown, and the answer is yes. The loop asks for no
    // further size after a failure, so the error is not overwritten by a later success.
    return failed || !CMF_IsDiskLow(SoftwareFolder().c_str(), needed, nullptr);
}

bool HasSoftwareOf(const std::string &other)
{
    // A board whose version cannot be read counts as having the same one, so it gives no reason to
    // change.
    const std::string theirs = VersionIn(other);
    return theirs.empty() || theirs == VersionIn(SoftwareFolder());
}

uint32_t FollowSoftware(const std::string &other)
{
    // If the next folder has the other board's version already, nothing is copied and only the
    // choices below are made.
    if (VersionIn(other) != VersionIn(FolderOf(NEXT))) {
        if (VersionAtRestart() != OWN) {
            ForgetVersions();
            PLT_SysSet("rpm", "issu", "0"); // without them it has a store of its own, as who joins an upgrade has
        }
        if (uint32_t result = CopySoftware(other, FolderOf(NEXT)))
            return Fail(result, "FollowSoftware");
    }
    // OWN is noted only when the own start and the own software are both kept, so a restart in
    // between does not look for a folder that is not complete.
    if (VersionAtRestart() == NO_VERSION) {
        if (uint32_t result = KeepOwnStart(g_pstCfgThis))
            return result;
        if (uint32_t result = CopySoftware(SoftwareFolder(), FolderOf(OWN)))
            return Fail(result, "FollowSoftware");
        RestartWith(OWN);
    }
    RenewWith(NEXT);
    return CFG_OK;
}

uint32_t KeepForRestart(Version version)
{
    if (std::error_code failed; !fs::exists(FolderOf(version), failed) && !failed)
        return CFG_OK; // forgotten, but that could not be noted
    // Makes room before the save. Only a version that is the stored choice already may push out
    // the others, since a start would not use them.
    if (version == VersionAtRestart())
        KeepOnly(version);
    // The store is saved under another name and then moved over the old database, which stays
    // whole if the save fails.
    const std::string database = FolderOf(version) + DATABASE, fresh = database + ".new";
    uint32_t result = PLT_StoreSave(Running().db, fresh.c_str());
    if (!result)
        result = PLT_MoveOver(fresh.c_str(), database.c_str());
    if (result)
        return Fail(result, "KeepForRestart");
    RestartWith(version);
    return CFG_OK;
}

void ForgetVersions()
{
    // The choices are cleared before the folders go, so that a stop in between leaves no choice of
    // a folder that is partly removed.
    RenewWith(NO_VERSION);
    RestartWith(NO_VERSION);
    std::error_code ignored; // nobody looks at them any more
    fs::remove_all(SoftwareFolder() + ASIDE, ignored);
}

bool Runs(Version version)
{
    return VersionIn(FolderOf(version)) == VersionIn(SoftwareFolder());
}

uint32_t OfferDatabase(Version version)
{
    return CopyFile(FolderOf(version) + DATABASE, RunFolder() + "/" + CFG_ISSU_DB_PATH);
}

// ---- Installing one

void RenewWith(Version version)
{
    forRenewal = version;
}

bool IsRenewalAhead()
{
    return forRenewal != NO_VERSION;
}

void RestartWith(Version version)
{
    // The setting is written only when it changes.
    if (version != VersionAtRestart())
        PLT_SysSet("rpm", "restart_with", std::to_string(version).c_str());
}

Version VersionAtRestart()
{
    return static_cast<Version>(PLT_SysNumber("rpm", "restart_with", NO_VERSION));
}

void PrepareRenewal(CFG_LOCAL_DATA *component)
{
    uint32_t role = CFG_HA_ROLE_STANDBY;
    // A role that cannot be read counts as not being the active board, and the renewal stays as it
    // was chosen.
    if (!component || !IsRenewalAhead() || HAF_GetSelfHaState(component->ThisCid, &role) || role != CFG_HA_ROLE_MASTER)
        return;
    RenewWith(VersionAtRestart());
    SetChoiceAside((FolderOf(forRenewal) + DATABASE).c_str(), component);
}

bool InstallForRenewal()
{
    const Version version = std::exchange(forRenewal, NO_VERSION);
    if (version == NO_VERSION)
        return false;
    // Has to be asked before Install, which overwrites the installed files: afterwards both would
    // be the same version.
    const bool isOther = !Runs(version);
    // A failed installation goes on to the version stored for a restart, unless that is OWN.
    if (!Install(version) || VersionAtRestart() == OWN)
        return isOther;
    InstallForStart(); // it makes room
    return true;
}

uint32_t InstallForStart()
{
    RenewWith(NO_VERSION);
    const Version version = VersionAtRestart();
    if (version == NO_VERSION)
        return CFG_OK;
    std::error_code failed;
    const bool isForgotten = !fs::exists(FolderOf(version), failed) && !failed; // but that could not be noted
    // OWN is worth installing only with the start that was kept for it. Without that, or without
    // the folder, the board goes on with the software it has.
    if (!isForgotten && (version != OWN || IsOwnStartKept())) {
        KeepOnly(version);
        return Install(version);
    }
    ForgetVersions();
    return CFG_OK;
}

} // namespace board
