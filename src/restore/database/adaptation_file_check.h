// Checks a product adaptation file before somebody selects it for the next start.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_ACTION_CHECK_PAF = 0x08156161;

enum CFG_PAF_CHECK : uint32_t {
    CFG_PAF_CHECK_OK = 0,
    CFG_PAF_CHECK_PATH = 2866,       // no acceptable name, or no such file
    CFG_PAF_CHECK_UNUSABLE = 2867,   // its database or its signature is no good
    CFG_PAF_CHECK_SIGNATURE = 45157, // signed, but not for this software
    CFG_PAF_CHECK_VERSION = 57421,   // for another version
    CFG_PAF_CHECK_PRODUCT = 57951,   // for another product
};

#pragma pack(push, 1)
struct CFG_CHECK_PAF_REC {
    char szName[61];
    char szReference[496];  // for the check of the signature
    uint32_t uiProductType; // 0: any
};
#pragma pack(pop)
static_assert(offsetof(CFG_CHECK_PAF_REC, szReference) == 61 && offsetof(CFG_CHECK_PAF_REC, uiProductType) == 557);

inline constexpr uint32_t CFG_PAF_SIGNATURE_KIND = 5;

extern "C" {

CFG_ACTION_FN CFG_OnActionIsStartupPaf;

// CFG_PAF_CHECK.
uint32_t CFG_CheckPafile(const CFG_CHECK_PAF_REC *pstRec, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckPafFileValid(const char *szDbFile, uint32_t uiReserved, uint32_t uiProductType,
                               CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckPafileRetCode(uint32_t uiSignatureRet);

uint32_t CFG_MakePafFullPath(const char *szName, char *szPath, CFG_LOCAL_DATA *pstLocal);
// Follows links; the result must lie in the product's own folders. uiSize is 4096.
uint32_t CFG_CheckPafileNormalize(const char *szPath, char *szReal, uint32_t uiSize);
uint32_t CFG_CheckPafVersion(uint32_t uiDbId, uint32_t uiReserved, uint32_t uiProductType, uint32_t *puiVersionMatch,
                             uint32_t *puiProductMatch, CFG_LOCAL_DATA *pstLocal);
// szPath: where the file lies, in the main or in the backup area.
uint32_t CFG_ChkStartupFileSignatureByPafName(const char *szName, const char *szPath);

} // extern "C"
