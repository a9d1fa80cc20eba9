// Lists of configuration files in batches, and private copies of files that are being read,
// so that a save may replace a file while somebody still reads the old one.
#pragma once
#include "cfg.h"

inline constexpr uint32_t CFG_FILE_LIST_BATCH = 64;

// Where a listing stopped: the user data of its request's message context.
struct CFG_FILELIST_QUERY_NODE {
    DLL_NODE stNode;
    uint32_t uiSessionId;
    uint32_t uiTransNo;
    KEL_VFS_FIND stScan;
};

// One listed file.
struct CFG_CFGFILE_NODE {
    DLL_NODE stNode;
    KEL_VFS_FIND stFile;
};

// A private copy; all queries of the same file share it.
struct CFG_FILE_QUERY_NODE {
    DLL_NODE stNode;
    char szFileName[128];
    char szDir[256];
    char szSourcePath[256]; // the key
    uint32_t uiRefCount;
};

// Database files are queried one at a time in the whole component.
struct CFG_QUERY_FLAG {
    uint32_t uiLrID;
    uint32_t uiVrID;
    uint32_t uiTransNo;
    uint16_t usSessionId;
    uint8_t ucBusy;
};
static_assert(sizeof(CFG_QUERY_FLAG) == 16);

extern "C" {

extern CFG_QUERY_FLAG g_stCfgQeryFlag;

void CFG_FileListQuery_InitMng(CFG_LOCAL_DATA *pstLocal);
void CFG_FileQuery_InitMng(CFG_LOCAL_DATA *pstLocal);

// Append CFG_CFGFILE_NODEs to the caller's list, which he frees with CFG_FreeCfgFileNode.
// *puiFinished 1: the folder is exhausted.
uint32_t CFG_QueryFileListByDir(CFG_WAIT_MSG_BUF *pstContext, const char *szDir, DLL_LIST *pstList,
                                uint32_t *puiFinished, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ContinueQueryFileListByDir(CFG_WAIT_MSG_BUF *pstContext, const char *szDir, DLL_LIST *pstList,
                                        uint32_t *puiFinished, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_AddFileInfo2Dll(DLL_LIST *pstList, const KEL_VFS_FIND *pstFile, CFG_LOCAL_DATA *pstLocal);
void CFG_FreeCfgFileNode(DLL_NODE *pstNode);

CFG_FILELIST_QUERY_NODE *CFG_FileListQuery_AddNode(uint16_t usSessionId, uint32_t uiTransNo,
                                                   const KEL_VFS_FIND *pstScan, CFG_LOCAL_DATA *pstLocal);
CFG_FILELIST_QUERY_NODE *CFG_FileListQuery_GetNode(uint16_t usSessionId, uint32_t uiTransNo, CFG_LOCAL_DATA *pstLocal);
void CFG_FileListQuery_DeleteNode(void *pvNode, CFG_LOCAL_DATA *pstLocal);

// szReadPath (256): the copy, or the text inside an archive with a database. Every successful
// Begin needs its End.
uint32_t CFG_FileQuery_BeginOneQuery(const char *szFileName, const char *szSourcePath, char *szReadPath,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_FileQuery_EndOneQuery(const char *szSourcePath, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_FileQuery_AddNode(const char *szSourcePath, const char *szFileName, const char *szDir,
                               CFG_LOCAL_DATA *pstLocal);
CFG_FILE_QUERY_NODE *CFG_FileQuery_GetNodeByFileName(const char *szSourcePath, CFG_LOCAL_DATA *pstLocal);
void CFG_FileQuery_DeleteNode(const char *szSourcePath, CFG_LOCAL_DATA *pstLocal);

// 0: the file may be queried in this way.
uint32_t CFG_FileQuery_Check(uint16_t usOperType, uint32_t uiQueryType, const char *szPath, CFG_LOCAL_DATA *pstLocal);

// The guard of database files. Begin: CFG_ERR_SYSTEM_BUSY while another query still waits for
// its next request.
uint32_t CFG_QueryFileCheckBegin(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiTransNo,
                                 CFG_LOCAL_DATA *pstLocal);
void CFG_QueryFileCheckEnd(uint32_t uiLrID, uint32_t uiVrID, uint16_t usSessionId, uint32_t uiTransNo);
uint32_t CFG_QueryFileEndBySessionDelete(uint16_t usSessionId);

} // extern "C"
