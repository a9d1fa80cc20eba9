// The restore at a start: which database may stand in for a startup file, and where the chain of
// sources begins.
//
// A ready database spares the replay of thousands of lines, but only when it holds the same
// configuration as the startup file. A wrong yes would start the board with an old configuration,
// a wrong no only takes longer. So in doubt the answer is no.
#pragma once
#include <cstdint>

#include "platform/forward.h"

extern "C" {

// ---- Databases --------------------------------------------------------------------------

// Yes when the database can be read, was made on the loaded data model, and has noted the CRC that
// the startup file has now. Of a .dat file that is the CRC of the text in it.
bool PLT_DbFits(const char *szStartup, const char *szDb);
// The CRC of a startup file's text, as a save notes it in the database; 0 for none.
uint32_t PLT_StartupCrc(const char *szPath);
// The three flags make no difference.
bool CFG_CanUsedbStartup(uint32_t uiLsId, uint32_t uiVsId, const char *szStartup, const char *szDb, uint32_t uiCheck,
                         uint32_t uiRelDb, uint32_t uiTrans, CFG_LOCAL_DATA *pstLocal);
// The same for the database that the last save left beside the startup file. Its path is always
// written to szRelDb (256 bytes).
bool CFG_CanUseRelDbStarup(uint32_t uiLsId, uint32_t uiVsId, const char *szStartup, char *szRelDb, uint32_t uiCheck,
                           CFG_LOCAL_DATA *pstLocal);
// The same for a database that CFG_PrepareDatFileRestore has unpacked, and the text beside it: a
// text that was edited afterwards is replayed. No when the operator wants the text replayed.
bool CFG_CanUseDatDbStarup(uint32_t uiLsId, uint32_t uiVsId, const char *szDatDb, CFG_LOCAL_DATA *pstLocal);

// The description of a database file, or of one in an archive: 15,572 bytes, in a new block that
// the caller frees (null after a failure), or in the caller's own. The name is that of the
// database in the archive.
uint32_t CFG_GetDBDesFromDBFilePath(const char *szPath, void **ppvDesc, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_GetDBPrivInfoOfRelDB(const char *szPath, const char *szDbName, uint8_t *pucDesc);

// ---- The chain --------------------------------------------------------------------------

// The row of the first source to try: 0, or 4 when text has to be replayed, because the operator
// or the product (uiPdtRestorePolicy of the local data) wants it. A startup file that is a plain
// database holds no text: always 0.
uint32_t CFG_PreProcRestorePolicy(uint32_t uiVsId, CFG_LOCAL_DATA *pstLocal);
// The name of a restore type (not of a row), for logs.
const char *CFG_GetRestoreTypeStrByPriority(uint32_t uiType);

// Marks of each domain, 0 at the start of the process.
uint32_t CFG_SetStartupDcnFile(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiDcn);
bool CFG_IsStartupDcnFile(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiRet, CFG_LOCAL_DATA *pstLocal);
uint32_t CFG_SetDegradeFlagBuildrun(uint32_t uiLsId, uint32_t uiVsId, uint32_t uiFlag);
bool CFG_IsDegradeFlagBuildrun(uint32_t uiLsId, uint32_t uiVsId);

// ---- Databases of applications ----------------------------------------------------------
// The board's copies of them ("appconf_*"). An application without one asks for its configuration
// again, so they may go when room is needed.

// Deletes the oldest until so many bytes are free; PLT_ERR_DISK_FULL when all together have fewer.
uint32_t CFG_DoAppdbAging(uint64_t ullBytes, CFG_LOCAL_DATA *pstLocal);
// After a restore from text they belong to another configuration.
uint32_t CFG_DoAppdbAgingAll(CFG_LOCAL_DATA *pstLocal);

// ---- For displays -----------------------------------------------------------------------

// A mark, and its value. Without a mark, or after 0xFFFFFFFF, the seconds since the board started.
void CFG_SetSystemUpTime(uint32_t uiSeconds);
uint32_t CFG_GetSavedRelativeTime(void);

// Lines in the log: there are no warm restarts here, so there is no board to reset; and what the
// board starts from.
void CFG_ResetBoardInWarmRebootNotUseRelDB(uint32_t uiFinalType, CFG_LOCAL_DATA *pstLocal);
void CFG_DiagStartupFileInfo(uint32_t uiLsId, uint32_t uiVsId, const char *szNext, const char *szRelDb,
                             CFG_LOCAL_DATA *pstLocal);

} // extern "C"

// Whether older software saved that database for the points, without the text that it belongs to.
bool PLT_IsDbSavedAlone(const char *szDb);
