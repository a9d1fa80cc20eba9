// A virtual system inside a logical system saves on its own: its new section replaces the old
// one in the startup file of the whole system.
//
// Merging stops after two seconds and goes on with the next message that the save sends to
// the component itself, so other work is not held up. Between two slices the job keeps the
// files open.
#pragma once
#include <cstdio>

#include "cfg.h"

struct CFG_SAVE_CONTEXT;

inline constexpr uint32_t CFG_INFO_MERGE_GOES_ON = 0x801FD8;
inline constexpr uint32_t CFG_MERGE_SLICE_SECONDS = 2;
inline constexpr char CFG_VSYS_SECTION_BEGIN[] = "switch vsys "; // then the name
inline constexpr char CFG_VSYS_SECTION_END[] = "return";

// Part of the save's context.
struct CFG_VSYS_SAVE_JOB {
    uint32_t uiBeginSecond; // of the running slice
    uint32_t uiEndSecond;
    FILE *pstOldFile;  // the complete configuration as it was
    FILE *pstSaveFile; // the merged one
    FILE *pstVsysFile; // the new section; not null: a merge waits to be continued
    char szOldFile[256];
    char szSaveFile[256];
    char szVsysFile[256];
    uint32_t bMatch; // inside the old section
    uint32_t bWrite; // the new section has been written
};

extern "C" {

void CFG_InitVsysSaveJob(CFG_VSYS_SAVE_JOB *pstJob, CFG_LOCAL_DATA *pstLocal);
void CFG_DestroyVsysSaveJob(CFG_VSYS_SAVE_JOB *pstJob, CFG_LOCAL_DATA *pstLocal); // closes what is open

// Merges and puts the result in place. CFG_INFO_MERGE_GOES_ON: call again; after any other
// result the caller destroys the job.
uint32_t CFG_MergeVsysSaveOver(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MergeVsysTempSaveFile(CFG_SAVE_CONTEXT *pstSave, const char *szStartupFile, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MergeVsysTempSaveFileContinue(CFG_SAVE_CONTEXT *pstSave, const char *szStartupFile,
                                           CFG_LOCAL_DATA *pstLocal);

// By the kind of the startup file.
uint32_t CFG_MergeVsysCfgSaveFile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MergeVsysZipSaveFile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MergeVsysDatSaveFile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_MergeVsysFile(CFG_SAVE_CONTEXT *pstSave, const char *szOldFile, const char *szSaveFile,
                           const char *szVsysFile, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_MergeVsysConfig(CFG_SAVE_CONTEXT *pstSave, FILE *pstOldFile, FILE *pstSaveFile, FILE *pstVsysFile,
                             const char *szVsysFile, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_WriteVsysConfig2File(CFG_SAVE_CONTEXT *pstSave, FILE *pstSaveFile, FILE *pstVsysFile,
                                  uint32_t uiSkipComment, const char *szVsysFile, CFG_LOCAL_DATA *pstLocal);
// Whether the slice is over; then the job remembers where it stands.
uint32_t CFG_MergeVsysJudgeJob(CFG_SAVE_CONTEXT *pstSave, uint32_t bMatch, uint32_t bWrite, CFG_LOCAL_DATA *pstLocal);

// Put the merged file in the place of the old one.
uint32_t CFG_RenameVsysCfgSaveFile(CFG_SAVE_CONTEXT *pstSave, const char *szOldFile, const char *szSaveFile,
                                   const char *szVsysFile, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RenameVsysZipSaveFile(CFG_SAVE_CONTEXT *pstSave, const char *szOldFile, const char *szSaveFile,
                                   const char *szVsysFile, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RenameVsysDatSaveFile(CFG_SAVE_CONTEXT *pstSave, const char *szOldFile, const char *szSaveFile,
                                   const char *szVsysFile, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RenameVsysTempSaveFile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_RenameVsysTempSaveDatFile(CFG_SAVE_CONTEXT *pstSave, CFG_LOCAL_DATA *pstLocal);

// Unpacks into the save's temporary directory; szTextFile has room for 256 bytes.
uint32_t CFG_UnzipVsysFile(CFG_SAVE_CONTEXT *pstSave, const char *szZip, char *szTextFile, CFG_LOCAL_DATA *pstLocal);

bool CFG_IsVsysConfigSame(const char *szFileA, const char *szFileB, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetVsysNameById(uint32_t uiReserved, uint32_t uiVsysId, char *szName,
                             CFG_LOCAL_DATA *pstLocal); // 32 bytes

// Lines are compared without the blanks around them. The first one cuts the line in place.
char *CFG_FilterBlank(char *szLine);
bool CFG_CompareStrFilterBlank(const char *szLine, const char *szText, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
