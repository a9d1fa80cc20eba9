// Every virtual system has a folder of its own on each disk of the board: "VS_" and its name.
//
// pstDisk null: the default place. Paths have 256 bytes.
#pragma once
#include "cfg.h"
#include "frame/state/domain.h"

inline constexpr char CFG_VS_FOLDER_PREFIX[] = "VS_";
inline constexpr uint32_t CFG_VS_FOLDER_NAME_LEN = 35;
inline constexpr uint32_t CFG_VS_BAK_FOLDER_NAME_LEN = 39;
inline constexpr uint32_t CFG_CLASS_VS_HOME_DIR = 0x081560A4;

enum CFG_VS_HOME_OPER : uint32_t { CFG_VS_HOME_CREATE = 0, CFG_VS_HOME_DELETE = 1 };

#pragma pack(push, 1)
// Tells other nodes to make or delete the folder.
struct CFG_VS_HOME_REC {
    uint32_t VsID; // 0xFFFFFFFF: all
    uint32_t LsID;
    char VsName[32];
    char VsHomeDir[256]; // as the flash card is named
    uint32_t OpType;     // CFG_VS_HOME_OPER
};
#pragma pack(pop)
static_assert(sizeof(CFG_VS_HOME_REC) == 300);

// Names become parts of patterns, and of paths that are deleted with all that is in them.
bool IsVsName(const char *szVsName);

// With its protected files, and with the copy in the backup area from which they would come back.
void DeleteDirInBothAreas(const char *szFolder, CFG_LOCAL_DATA *pstLocal);

// Whether there are folders of absent virtual systems.
bool HasFoldersOfAbsentVs(CFG_LOCAL_DATA *pstLocal);

extern "C" {

uint32_t CFG_VsFoldNameGet(const char *szVsName, char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsBakFolderNameGet(const char *szVsName, char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsBakHomeDirGet(const char *szVsName, const TFSI_DISK_INFO *pstDisk, char *szPath,
                             CFG_LOCAL_DATA *pstLocal);

// 1 the folder exists; CFG_ERR_CREATE_VS_HOME_DIR: a file has its name; 0 neither. Such a file is
// moved out of the way and reported.
uint32_t CFG_VsHomeDirExist(const char *szVsName, const TFSI_DISK_INFO *pstDisk, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsSameNameFileProc(const char *szVsName, const TFSI_DISK_INFO *pstDisk, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_VsHomeDirCreate4OneDisk(const char *szVsName, const TFSI_DISK_INFO *pstDisk, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsHomeDirCreate(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsHomeDirCreateForAllVs(CFG_LOCAL_DATA *pstLocal);

// The folders of one virtual system, or with null those that belong to none.
uint32_t CFG_VsHomeDirDelete(CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DoVsHomeDirDelete(const char *szRoot, CFG_VR_CTRL_CB *pstVrCb, CFG_LOCAL_DATA *pstLocal);

// The same on the other nodes.
uint32_t CFG_VsHomeDirTransStart(CFG_VR_CTRL_CB *pstVrCb, uint32_t uiOper, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_VsHomeDirTransStartOnPromptPrimary(CFG_LOCAL_DATA *pstLocal);
CFG_SUB_TRANS_END_FN CFG_VsHomeDirTransEnd; // pvPrivate: the CFG_VS_HOME_REC, freed here

} // extern "C"
