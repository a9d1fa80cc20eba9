// A board's software, as far as an upgrade changes it: the files that are made from a data model.
//
// During an upgrade each board keeps both versions aside, each with the configuration as a database
// of its own. One of them is installed between two lives of the component, never while it runs.
// A board that loses power before the upgrade is over starts with the version before it.
//
// A standby with another version than the active board's gets that one. Until it has the configuration, too, a start
// takes its own version again, which alone can read what was committed there.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "platform/forward.h"

namespace board
{

enum Version : uint8_t { NO_VERSION = 0, PREVIOUS, NEXT, OWN };

// A model that comes with the program: it lies beside it.
std::string ModelPath(const char *name);
// Where the open board, or the one in that folder, has the files that are installed.
std::string SoftwareFolder();
std::string SoftwareFolder(const std::string &board);
// From the component's model and these files of a product's.
uint32_t MakeSoftware(std::vector<std::string> models, const std::string &folder);
uint32_t CopySoftware(const std::string &from, const std::string &to);

// The active board puts both versions aside; without models the next one is like the running one.
// CFG_ERR_INVLID_MIM_VER: the models' version has the name of the running one.
// CFG_ERR_MIM_INVALIDATA: they have no place for something that is configured.
uint32_t PrepareVersions(const std::vector<std::string> &models);
// The standby gets them from the other board's SoftwareFolder().
uint32_t FetchVersions(const std::string &other);
// Without this much room the standby would begin again and again, and be filled when there is more.
bool HasRoomToStart(Version version);
// Whether it runs the same version as the other board.
bool HasSoftwareOf(const std::string &other);
// It takes the other board's version for its next one. Without room nothing changes.
uint32_t FollowSoftware(const std::string &other);
// Until the versions are forgotten, a start goes on with that one and what runs now. This leaves as much room as the
// store takes (file/startup/running_store.h), or fails and changes nothing.
uint32_t KeepForRestart(Version version);
void ForgetVersions();

bool Runs(Version version);
// Its database becomes the one of the upgrade, which a batch carries and a start takes.
uint32_t OfferDatabase(Version version);

// What the component's next life has; and what the board has after it was switched off.
void RenewWith(Version version);
bool IsRenewalAhead();
void RestartWith(Version version);
Version VersionAtRestart();

// The host calls this before the component ends to begin anew. If that is the active board's next life, nobody has taken
// over in an upgrade: it has the version that a start would have.
void PrepareRenewal(CFG_LOCAL_DATA *component);
// The host calls them while there is no component. True: the model is another one now.
bool InstallForRenewal();
uint32_t InstallForStart();

} // namespace board
