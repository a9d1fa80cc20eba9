// Deletes what interrupted copies, loads and saves have left in the folders.
#pragma once
#include <string>

#include "cfg.h"

// Files, and folders with everything in them; "*" and "?" count in the last part.
void DeleteAllLike(const std::string &pattern);

extern "C" {

uint32_t CFG_Restore_DelTempFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal); // *.cptmp
uint32_t CFG_PAF_DelTempFile(uint32_t uiLrID, uint32_t uiVrID, CFG_LOCAL_DATA *pstLocal);     // *.bin.cptmp
uint32_t CFG_Restore_DelLoadConfigFile(uint32_t uiLrID, uint32_t uiVrID,
                                       CFG_LOCAL_DATA *pstLocal); // __loadConfiguration_*.sys
uint32_t CFG_Restore_DelDcnDatFile(uint32_t uiLrID, uint32_t uiVrID,
                                   CFG_LOCAL_DATA *pstLocal); // qebcfg.dat of a DCN start

// Everything in a folder whose name contains the text; and in the board's temporary folder.
void CFG_ClearTempFileOrDir(const char *szDir, const char *szPart);
void CFG_Del_Save_TempFile(void);
void CFG_DeleteModelmngTmpFolder(void);

} // extern "C"
