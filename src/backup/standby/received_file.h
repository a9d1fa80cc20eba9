// The one file that the standby is writing, and the copies of the running database that travel
// under a name with their checksum.
#pragma once
#include "backup/type/file_object.h"

inline constexpr char CFG_RDB_COPY_SUFFIX[] = "bak.cfg@korvan"; // "crc<number>" stands before it

// The open file; one at a time.
struct CFG_RECEIVED_FILE {
    char szName[264];
    int32_t iFile; // -1 none
};

extern "C" {

// Opens the file unless it is open already; closes another one. Negative on failure.
int32_t CFG_OpenBackupFile(const char *szName, CFG_LOCAL_DATA *pstLocal);
void CFG_CloseBackupFile(CFG_LOCAL_DATA *pstLocal);

uint32_t CFG_GetMasterRdbCrc(const char *szName);                                // 0: the name carries none
uint32_t CFG_GetTempBatchBakName(char *szName, const CFG_BAK_FILE_REC *pstHead); // 256 bytes; its length
uint32_t CFG_RemoveMasterBatchBakFile(CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_Baktype_RdbCrcConsistentVerify(const CFG_BAK_FILE_REC *pstHead, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
