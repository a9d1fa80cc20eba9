// Checkpoint files: zip archives with one member that has the archive's own name. The DBMS
// component writes them; here they are found, copied, moved and brought back.
#pragma once
#include "checkpoint/file_name.h"
#include "checkpoint/record.h"

extern "C" {

// *puiExists for a name in the checkpoint directory, and in the management directory.
uint32_t CFG_IsCkpFileExist(uint32_t uiVsId, const char *szName, uint32_t *puiExists, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_IsCkpMngFileExist(uint32_t uiVsId, const char *szName, uint32_t *puiExists, CFG_LOCAL_DATA *pstLocal);
// Wherever the record's file is; a copy is brought back first if need be.
bool CFG_IsCkpFileExistByBaseinfo(const CFG_CKP_REC *pstRec, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);

// By number: where the file is, as the base lies elsewhere; and always the checkpoint directory.
uint32_t CFG_GetCkpFileFullPath(uint32_t uiVsId, uint32_t uiCommitId, char *szPath, uint32_t uiSize,
                                CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetLabelCkpFileFullPath(uint32_t uiVsId, uint32_t uiCommitId, char *szPath, uint32_t uiSize,
                                     CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetCkpFileSize(uint32_t uiVsId, uint32_t uiCommitId, CFG_LOCAL_DATA *pstLocal); // 0 without one

// Into the management directory. A copy under another name is packed anew.
uint32_t CFG_CopyCkpFile2Mng(uint32_t uiVsId, const char *szSrcName, const char *szDstName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_CopyCkpFile2MngByUnzip(uint32_t uiVsId, const char *szSrcName, const char *szDstName,
                                    CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MoveCkpFile2Mng(uint32_t uiVsId, const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_UnzipCkpFile2Temp(uint32_t uiVsId, const char *szName, char *szTmpDir, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_ZipCkpMngFile2Temp(const char *szSrcName, const char *szDstName, const char *szTmpDir, char *szZip,
                                CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_STUB_MoveBaseCkpFile(CFG_LOCAL_DATA *pstLocal); // from where older software kept it

// Brings back a file that a replacement has left halfway. uiCrc 0: whatever its content is.
uint32_t CFG_GetCkpFileBack(const char *szPath, uint32_t uiCrc, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RestoreBakCkpFile(const CFG_CKP_REC *pstRec, const char *szName, uint32_t uiVsId,
                               CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_DeleteCkpFile(uint32_t uiVsId, const char *szName, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_DelAllRubbishCkpFile(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Whether the checkpoint directory has the file; one that only the base still has is copied there.
bool HasFileBesideBase(uint32_t uiCommitId, uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
