// File transfers: the record that describes one, and the temporary files around it.
#pragma once
#include <string_view>

#include "cfg.h"
#include "file/domain.h"
#include "frame/failure.h"

inline constexpr char CFG_ZFTP_DIR[] = "/mnt/tmpfs/cfg/";
inline constexpr char CFG_ZFTP_ASIDE_DIR[] = "/mnt/tmpfs/cfg/tmp/"; // for the file that a fetched one replaces

// Files that are in the startup folder only while an operation runs.
inline constexpr char CFG_FILE_RUN2NET_TEXT[] = "qvRun2Net.sys", CFG_FILE_RUN2NET_DAT[] = "qvRun2NetBak.dat";
inline constexpr char CFG_FILE_START2NET_TEXT[] = "qvStart2Net.sys", CFG_FILE_START2NET_DAT[] = "qvStart2Net.dat";
inline constexpr char CFG_FILE_NET2START_TEXT[] = "qvNet2Start.sys", CFG_FILE_NET2START_DAT[] = "qvNet2Start.dat";
inline constexpr char CFG_FILE_NET2RUN[] = "qvNet2Run.sys";

#pragma pack(push, 1)
struct CFG_QVCM_TRANSFILE_REC {
    uint32_t uiIndex;
    uint32_t uiServIpv4;
    uint8_t aucServIpv6[16];
    uint32_t uiServPort;
    uint32_t uiSrcIpv4;
    char acSourceInf[64];
    char acUserName[254];
    char acPasswd[433]; // whoever frees a record wipes it first
    char szSrcFile[256];
    char szDstFile[256];
    uint32_t uiProtocol;  // CFG_TRANSFER_TYPE
    uint32_t uiDirection; // CFG_TRANS_FETCH, CFG_TRANS_SEND
    char szVpnName[33];
    uint32_t uiIsIpv6;
    char acUrl[256];
};
#pragma pack(pop)
static_assert(sizeof(CFG_QVCM_TRANSFILE_REC) == 1596 && offsetof(CFG_QVCM_TRANSFILE_REC, acPasswd) == 350);
static_assert(offsetof(CFG_QVCM_TRANSFILE_REC, uiProtocol) == 1295 && offsetof(CFG_QVCM_TRANSFILE_REC, acUrl) == 1340);
inline constexpr uint32_t CFG_TRANS_FETCH = 0;
inline constexpr uint32_t CFG_TRANS_SEND = 1;

// The platform's conversion of texts to addresses.
struct CFG_DATATYPE_ENV {
    uint32_t auiWord[8];
};

extern "C" {

void CFG_QVOPT_InitTransfileRec(CFG_QVCM_TRANSFILE_REC *pstRec, const CFG_QVCM_OPT_ENTRY *pstRow, uint32_t uiDirection,
                                const char *szLocalName, const char *szRemoteName);
void CFG_QVOPT_InitDatatypeEnv(CFG_DATATYPE_ENV *pstEnv);

// Keeps a copy, without the password, with the current result; null without one.
CFG_QVCM_TRANSFILE_REC *CFG_QVCM_UpdateCurTransFileRec(CFG_QVCM_CB *pstQvcm, const CFG_QVCM_TRANSFILE_REC *pstRec,
                                                       CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_QVCM_DelTempFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreatTmpZftpDir(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CreateZftpDirForTmpFile(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DeleteTmpZftpDir(CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_ZipStartupFile(const char *szSource, const char *szDest, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UnzipStartupFile(const char *szSource, const char *szDest, CFG_LOCAL_DATA *pstLocal);

// For other components: CFG_ZFTP_DIR.
uint32_t CFG_GetZftpRootDir(char *szDir, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// One that everybody may use. It may be there.
uint32_t MakeFolder(const char *szDir);

// From one field of fixed size to another. The source may fill its field to the end: what lies
// behind it is the next secret.
template <size_t To, size_t From> uint32_t CopyField(char (&szTo)[To], const char (&acFrom)[From])
{
    const size_t ulLen = strnlen(acFrom, From);
    if (ulLen >= To)
        return CFG_ERR_PARA_INVALID;
    memcpy(szTo, acFrom, ulLen);
    szTo[ulLen] = '\0';
    return CFG_OK;
}

// The same, with a failure reported.
template <size_t To, size_t From>
uint32_t CopyField(char (&szTo)[To], const char (&acFrom)[From], const char *szItem,
                   std::source_location at = std::source_location::current())
{
    return Report(CopyField(szTo, acFrom), szItem, at);
}

// What such a field holds.
template <size_t N> std::string_view TextOf(const char (&acField)[N])
{
    return {acField, strnlen(acField, N)};
}

// ".cfg" and the like; nothing without a dot.
std::string_view SuffixOf(std::string_view name);
// A ".dat" or ".db". It travels as it is, while a text may travel in an archive.
bool IsDatabaseName(const char *szName, CFG_LOCAL_DATA *pstLocal);

// Where a station puts or takes a file of this name (256 bytes). A name that leads out of the folder is
// refused.
uint32_t MakeStationPath(const char *szName, char *szPath);
