// Zip archives and checksums of files.
//
// Archives come from outside. A damaged one gives a result code, and reading text from it ends
// early; member names that would leave the folder are refused before anything is written.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

// Pack a file or a folder and replace the archive; ".zip" is appended to a name that does not end
// so. A file is stored under its bare name, a folder with its content at the top, configuration
// text first. Nothing to pack is a failure. Lengths of comments count the terminating zero.
uint32_t KEL_Zip(const char *szSrc, const char *szZip, uint32_t uiPara1, uint32_t uiPara2);
uint32_t KEL_VFS_Zip(const char *szSrc, const char *szZip);
uint32_t CMF_Zip(const char *szSrc, const char *szZip);
uint32_t KEL_ZipSetComment(const char *szSrc, const char *szZip, uint32_t uiPara1, uint32_t uiPara2,
                           uint32_t uiCommentLen, const char *szComment);
// In: size of the buffer, out: length. No comment: success, an empty text, length 1.
uint32_t KEL_ZipGetComment(const char *szZip, char *szComment, uint32_t *puiLen);
inline constexpr uint32_t PLT_ZIP_COMMENT_ROOM = 1024; // enough for those of every version

// Unpack everything, make the folder when it is missing and replace files.
uint32_t KEL_Unzip(const char *szZip, const char *szDir, uint32_t uiPara);
uint32_t KEL_VFS_Unzip(const char *szZip, const char *szDir);
// The same with a limit for what is really written, whatever the archive claims: PLT_ERR_UNPACKED_TOO_LARGE above
// it. Init, then one call that does the work, then Destroy, also after a failure.
uint32_t KEL_ZipInterruptUncompressInitEx(const char *szZip, const char *szDir, uint32_t uiMaxBytes, void **ppvHandle,
                                          uint32_t *puiCode);
uint32_t KEL_ZipInterruptUncompress(void *pvHandle, uint32_t *puiCode);
uint32_t KEL_ZipInterruptUncompressDestroy(void *pvHandle, uint32_t *puiCode);

uint32_t CMF_GetZipFileNameInZip(const char *szZip, char *szName, uint32_t uiSize); // name of the first member
uint32_t ZIP_GetUncompressSize(const char *szZip, uint64_t *pullSize);              // as the archive states it
bool CMF_IsZipFile(const char *szPath);                                             // by content, not by name
uint32_t KEL_ZIP_GetFileType(const char *szPath, uint32_t *puiType);                // 1 no archive, 2 archive
bool CFG_IsDatStartupFileValid(const char *szPath, CFG_LOCAL_DATA *pstLocal);       // an archive with "qebcfg.cfg"

// Text out of an archive, character by character. The caller allocates a zeroed block of
// SMP_GetZipCbSize bytes, opens the first member or a named one, and ends it, which is harmless on
// a zeroed or ended block. The next character is 0 at the end, at damage, and from then on.
uint32_t SMP_GetZipCbSize(void);
uint32_t SMP_UnZipStart(void *pvCb, const char *szZip);
uint32_t KEL_UnzipFileOpen(void *pvCb, const char *szZip, const char *szMember);
uint8_t SMP_GetCharFromZip(void *pvCb);
bool PLT_IsZipDamaged(const void *pvCb); // after a 0: the text was not the whole and true one
void SMP_UnZipEnd(void *pvCb);

// Unpacks into a new temporary folder and gives it, with "/" at the end, and the full path of the
// configuration text in it; 256 bytes each. The caller deletes the folder.
uint32_t CFG_GetCfgFileFromZipFile(const char *szZip, char *szDir, char *szFile, CFG_LOCAL_DATA *pstLocal);
// The rest of the first line that begins with the prefix, of a text file or of an archive's
// configuration text; PLT_ERR_NOT_FOUND: no such line.
uint32_t CMF_GetSpecStrFromConfigFile(const char *szFile, const char *szPrefix, char *szValue, uint32_t uiSize);

// ---- Checksums (CRC-32). A missing file is PLT_ERR_FILE_MISSING here.
uint32_t KEL_MakeCrc32bit(const void *pvData, uint32_t uiLen, uint32_t uiCrc); // continues from uiCrc; first call 0
// Continues from the value in the output, so files can be chained: set it to 0 first.
uint32_t CMF_CalculateFileCRCCode(const char *szPath, uint32_t *puiCrc);
// These start from 0. The last leaves out lines that begin with "!" or "#".
uint32_t CFG_CalculateFileCRCCode(const char *szPath, uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CalculateFileCRC(const char *szPath, uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CalculateFileCRCCodeWithoutComment(const char *szPath, uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal);
uint32_t CMF_GetZipCfgFileCRC(const char *szZip, uint32_t *puiCrc); // content of the first member

// Whether the text in an archive is the one whose checksum its comment states ("#DatFileCrc:").
uint32_t CMF_JudgeZipCRCMatch(const char *szZip, uint32_t *puiMatch);
// A plain text states none: no match, flag 1. The system's own inner file (1) matches when it can be read.
uint32_t CMF_JudgeCfgFileCRCMatch(uint32_t uiInner, const char *szPath, uint32_t *puiMatch, uint32_t *puiFlag);

} // extern "C"
