// Codes that show whether a configuration file was changed by somebody else, and the few files
// that this service writes.
//
// The codes are HMAC-SHA-256 with the key of the system (`integrity.key` in the board's folder,
// made by its first start). Files travel between the boards of a system: see integrity_key.h.
//
// A check returns its answer and stores it in pstRes->uiRet: 0 good, one of the codes below, or
// why the file cannot be read.
#pragma once
#include <cstdint>

#include "platform/forward.h"

enum DEP_HMAC_RESULT : uint32_t {
    DEP_HMAC_NONE = 0x00801FD3,     // no code: saved before there were codes
    DEP_HMAC_ONE_ONLY = 0x00801FD4, // only one of the two files has a code
    DEP_HMAC_TEXT_WRONG = 0x00801FE4,
    DEP_HMAC_DATABASE_WRONG = 0x00801FE5,
    DEP_HMAC_BOTH_WRONG = 0x00801FE6,
};

extern "C" {

struct DEP_HMAC_RES {
    uint32_t uiRet;
    void *pData; // freed by DEP_ClearHmacRecalRes
};

bool DEP_NeedHmacChk(void); // yes, unless the environment variable PLT_HMAC is 0
uint32_t DEP_ChkCfgFileHmac(const char *pszCfgFile, DEP_HMAC_RES *pstRes);
uint32_t DEP_ChkConfigDatFileHmac(const char *pszDatFile, DEP_HMAC_RES *pstRes);
uint32_t DEP_ChkDatAndCfgHmac(const char *pszCfgFile, const char *pszDatFile, DEP_HMAC_RES *pstRes);
// These sign afresh. The file is replaced as a whole or stays as it was. The result of the check
// before stays in pstRes, because callers go by it to choose what to sign.
uint32_t DEP_AddHmac2CfgFile(const char *pszCfgFile, uint32_t uiMode, DEP_HMAC_RES *pstRes);
uint32_t DEP_RefreshHmac2ConfigDatFile(const char *pszDatFile, DEP_HMAC_RES *pstRes);
// A file without code may be used and signed; one with a wrong code may not.
bool DEP_IsHmacChkErrContinue(uint32_t uiChkRet);
void DEP_ClearHmacRecalRes(DEP_HMAC_RES *pstRes);

// The end of a successful save: replaces the file that tells about it with this line.
uint32_t DEP_WriteConfigInfoFile(const char *pszLine);
bool PLT_IsInConfigInfoFile(const char *pszLine);
// The next startup database fits the model, the basic data and the specification of the running
// one. A startup file that is no database always does.
bool DEP_VerifyCfgDBSame(CFG_LOCAL_DATA *pstLocal);
// The checkpoint's file is gone and its backup copy is there.
bool Dep_IsCkpFileNeedSyncBak(const void *pstCkpInfo, const char *pszName, uint32_t uiVsId);

} // extern "C"
