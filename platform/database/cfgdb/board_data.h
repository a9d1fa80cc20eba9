// The files that a board must have before its first start, made from the text files of a data
// model (their form: platform/model/source.h).
#pragma once
#include "platform/forward.h"
#include <cstdint>

extern "C" {

// Makes them in the folder of the board that is open: the master database, the base
// configuration, the applications' base information, the policies and the specification
// database with its signature and public key. The signature is made with the private key in
// that file, which is made when it is missing; null: with a key that nobody keeps.
uint32_t PLT_MakeBoardData(const char *const *ppcModels, uint32_t uiNum, const char *szKeyFile);
// The same in another folder, which must exist.
uint32_t PLT_MakeBoardDataIn(const char *szFolder, const char *const *ppcModels, uint32_t uiNum, const char *szKeyFile);

// Signs a file: "<file>.sig" gets the signature, and the public key goes to the given file
// unless that is null.
uint32_t PLT_SignFile(const char *szFile, const char *szKeyFile, const char *szPublicKeyFile);

} // extern "C"
