// Configuration as command text in files: plain, or in an archive.
#pragma once
#include <string>

#include "board/language/command_text.h"

namespace board
{

// The running configuration of the logical system, or one virtual system's share of it: a file
// holds only one. None yet: a database that does not exist.
Configuration Running(uint32_t vs = EVERY_VS);

// What a text was written with. A checkpoint has only these lines in front: its checksum is to say
// whether the configuration is the same.
std::string VersionLines();

// Writes the configuration with the lines in front that tell of its last change and save. A name
// that ends in ".zip" or ".chk" becomes an archive with one member. The file is replaced as a
// whole or stays as it was. A save of the configuration says who saves it, and gets the code by
// which it is known to be unchanged; anything else leaves the last save in front.
uint32_t WriteTextFile(const Configuration &configuration, const std::string &path, const char *savedBy = nullptr);
// In a saved configuration each virtual system that is not detached has a section of its own. This
// is one of them alone, for the component to merge into the startup file.
uint32_t WriteSectionFile(const Configuration &configuration, uint32_t vs, const std::string &path);
// The checksum by which the component knows the content again.
uint32_t ChecksumOf(const std::string &path);

// The text of a file: plain, the first member of an archive, or of a startup file.
uint32_t ReadTextFile(const std::string &path, std::string &text);
// The first line that a start from this file would leave out, and why. Empty: none, or the file has no text. What this
// version has saved, and nobody has changed, is not read for that.
std::string LineLeftOut(const std::string &path, bool isByHand);

} // namespace board
