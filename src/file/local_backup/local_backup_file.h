// The files of the local backup: a list, oldest first, that is aged by number and size, kept in
// a management file, and copied to the board's second storage area.
#pragma once
#include "cfg.h"
#include "file/domain.h"
#include "query/display/result_display.h"

inline constexpr char CFG_AUTOBAK_DIR[] = "home/$_autobackup/";
inline constexpr char CFG_AUTOBAK_MNG_FILE[] = "filemng.ini";
inline constexpr char CFG_AUTOBAK_FILE_PREFIX[] = "autosave_";
inline constexpr uint32_t CFG_INFO_NO_BACKUP_AREA = PLT_ERR_NO_BACKUP_AREA;

// A record of the management file, which has nothing else; it also travels to the standby.
struct CFG_AUTOBAK_MNG_REC {
    char szFileName[32];
    char szTime[24];
};
static_assert(sizeof(CFG_AUTOBAK_MNG_REC) == 56);

struct CFG_AUTOBAK_FILE_NODE {
    DLL_NODE stNode;
    CFG_AUTOBAK_MNG_REC stRec;
    uint32_t uiSize;
};

extern "C" {

// Folder, list, protection and copies, when the component starts or files have arrived.
uint32_t CFG_AutoBakLoc_Init(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_CreateDir(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_RestoreBackupListFromMngFile(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_ProtectFiles(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_ProtectBackupFile(const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_ClearGarbageFile(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_ClearFiles(const char *szDir, CFG_LOCAL_DATA *pstLocal);

DLL_LIST *CFG_AutoBakLoc_GetFileList(CFG_LOCAL_DATA *pstLocal); // CFG_AUTOBAK_FILE_NODE; null without a domain

// Paths; 256 bytes. The last three are in the second area.
uint32_t CFG_AutoBakLoc_GetFileNameByFileTime(char *szPath, const char *szTime, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_GetBackupFileFullName(const char *szName, char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_GetMngFileName(char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_GetBackupDirPath(char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_GetStandByHomeDir(char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_GetStandBySaveDir(char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_GetPeerFileFullName(char *szPeerPath, const char *szPath, CFG_LOCAL_DATA *pstLocal);

// After a backup: enter it, tell the standby, and delete the oldest ones above the limits.
uint32_t CFG_AutoBakLoc_UpAndBackFileList(CFG_AUTOBAK_LOCAL_CB *pstBackup, const char *szTime,
                                          CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_UpdateFileList(CFG_AUTOBAK_LOCAL_CB *pstBackup, const char *szTime, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_AgeFileList(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_AgeOneFileNode(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_SaveToMngFile(CFG_AUTOBAK_LOCAL_CB *pstBackup, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_DeleteFile(const char *szName, CFG_LOCAL_DATA *pstLocal);
CFG_AUTOBAK_FILE_NODE *CFG_AutoBakLoc_GetFileNodeByFileName(const char *szName, CFG_LOCAL_DATA *pstLocal);
CFG_AUTOBAK_FILE_NODE *CFG_AutoBakLoc_GetLastNode(const CFG_AUTOBAK_LOCAL_CB *pstBackup); // null: no backup yet
bool CFG_AutoBakLoc_HasSameFileName(const CFG_AUTOBAK_LOCAL_CB *pstBackup, const char *szTime);

// A backup that equals the one before is dropped. Heading comments don't count.
bool CFG_AutoBakLoc_CheckBakFileCrcSame(CFG_AUTOBAK_LOCAL_CB *pstBackup, const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_BakFileCrcSameProc(CFG_AUTOBAK_LOCAL_CB *pstBackup, const char *szPath,
                                           CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_GetZipCfgFileCRC(const char *szZip, uint32_t *puiCrc, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_CalcBackupFileCRCCode(const char *szPath, uint32_t *puiCrc); // continues from *puiCrc
uint32_t CFG_AutoBakLoc_CalcCRCCode(uint8_t *pucBuf, uint32_t uiLen, int32_t iFile, uint32_t *puiCrc);

// Copies in the second area.
bool CFG_AutoBakLoc_IsNeedSynFile2PeerDir(CFG_LOCAL_DATA *pstLocal); // there is room
uint32_t CFG_AutoBakLoc_SynFile2PeerDir(const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_DeleteFile2PeerDir(const char *szPath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AutoBakLoc_SyncFilesPeerDir(CFG_LOCAL_DATA *pstLocal);

// Rows for a display; the caller frees *ppstRec. An empty time asks for all.
uint32_t CFG_AutoBakLoc_GetFileFileInfo(uint32_t uiVrID, const char *szTime, CFG_AUTOBAK_FILE_DISP_REC **ppstRec,
                                        uint32_t *puiNum, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// The block whose files are listed: that of the logical system itself.
CFG_AUTOBAK_LOCAL_CB *SystemBackup(CFG_LOCAL_DATA *pstLocal);
