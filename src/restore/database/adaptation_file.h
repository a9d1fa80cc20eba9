// The specification database: the limits and features of this product, from the product
// adaptation file (PAF) that was selected for the start, or from the built-in default.
//
// Names have 128 bytes; an empty one means the default.
#pragma once
#include "cfg.h"

inline constexpr char CFG_SPEC_DEFAULT[] = "default";
inline constexpr uint32_t CFG_PDT_INFO_PAF = 0x8000000A;
inline constexpr uint32_t CFG_PAF_VERSION_LEN = 240;
inline constexpr char CFG_USB_REQUEST_FILE[] = "USB-bcf.txt";
inline constexpr uint32_t CFG_ALARM_PAF_VERSION = 0x0D300004;

#pragma pack(push, 1)
// The short description of a specification database.
struct CFG_PAF_DESC {
    uint8_t ucByteOrder; // 1: the product type has its bytes swapped
    uint8_t ucReserved;
    uint16_t usProductType;
    char aucVersionStr[252]; // the version begins at its fifth character
};
#pragma pack(pop)
static_assert(sizeof(CFG_PAF_DESC) == 256 && offsetof(CFG_PAF_DESC, aucVersionStr) == 4);

extern "C" {

uint32_t CFG_RestoreSpecDB(CFG_LOCAL_DATA *pstLocal, uint32_t *puiDbId);
uint32_t CFG_LoadSpecdbWithPath(const char *szPath, uint32_t *puiDbId, uint32_t uiReserved, CFG_LOCAL_DATA *pstLocal);
// szWork: room for a path.
uint32_t CFG_RestoreAndOpenDB(const char *szFile, const char *szDbName, char *szWork, uint32_t *puiDbId,
                              CFG_LOCAL_DATA *pstLocal);

// Which file this start uses: one that a USB request names, or the selected one.
uint32_t CFG_SetNextStartupPafileWhenBoot(char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetNextStartupPafileFromUSB(char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetNextStartupPafileFromFlash(char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ExtractPafileName(const char *szPath, char *szName);
uint32_t CFG_GetBinPafFileNameFromTxtPafFile(const char *szTxtName, char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CheckPafFilevalidity(const char *szName, CFG_LOCAL_DATA *pstLocal);

// The selection. Setting one moves the write protection along.
uint32_t CFG_GetNextStartupPaf(char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCurrStartupPaf(char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetNextStartupPaf(const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetCurrStartupPaf(const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetCurrStartupPaf4Stage1(const char *szName, CFG_LOCAL_DATA *pstLocal); // during construction

// Versions. Texts of CFG_PAF_VERSION_LEN bytes.
uint32_t CFG_VerifyPafVersion(uint32_t uiDbId, uint32_t *puiMatch, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetPafDesByDBId(uint32_t uiDbId, char *szVersion, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetSpecDbVersion(const char *szText, char *szVersion, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetPafProductTypeByDBId(uint32_t uiDbId, uint16_t *pusProductType, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetStartupPafInfo(const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_WEAK_VerifyPaf(const char *szPafVersion, const char *szMasterVersion); // 1: they fit

// Whether a configuration database was made with this specification; and makes it so.
uint32_t CFG_VerifySpecDB(uint32_t uiCfgDbId, uint32_t *puiMatch, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SaveSpecDBCrc(uint32_t uiCfgDbId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
