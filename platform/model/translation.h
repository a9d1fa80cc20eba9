// A running database for another version of the data model.
//
// Classes are known by their identifiers and fields by their names. Objects keep their indexes and
// every value that is set; a field that is new has its default. Default records that the other
// version adds are added, and those that somebody has deleted stay deleted.
#pragma once
#include <cstdint>

extern "C" {

// Writes the database, which is of the loaded model, to a file. The two folders have the "master"
// and the "base_config.dat" of its own version and of the other one.
// Nothing that was configured is dropped: an object whose class is gone, a value whose field is gone
// or too small, or two objects that would get one key give PLT_ERR_DOES_NOT_FIT, and the log says which.
uint32_t PLT_DmTranslate(uint32_t uiRdbId, const char *szOwnFolder, const char *szOtherFolder, const char *szPath);
// What the last translation has found no place for: "port: no place for a value of mtu". Empty when it has found one for
// everything.
const char *PLT_DmLeftByTranslation();

} // extern "C"
