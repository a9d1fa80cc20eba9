// Changes of the model itself, and the model's cache.
//
// A model patch changes tables of the master database. Each changed record is a master atom,
// {table, old record, new record}, kept in a container. A zeroed container is an empty one;
// its first word is the number of atoms.
#pragma once
#include <cstdint>

#include "platform/forward.h"
#include "platform/log/log.h"

extern "C" {

struct MIM_MASTER_ATOM {
    uint32_t uiCount, uiApplied; // atoms, and how many of them, from the first on, are in the master database
    void *pstFirst, *pstLast;
};

// Replaces the atoms by those that lead from the model in force to that of another master database,
// given as a file; on failure they stay. No table of the configuration is converted, so a model of
// another version is PLT_ERR_OTHER_VERSION, and PLT_ERR_DOES_NOT_FIT one that lays out a class
// differently or in which a class with a table comes or goes.
uint32_t PLT_ModelPatch(const char *szPath, MIM_MASTER_ATOM *pstAtom);

// All atoms applied since the model was loaded. Never null.
MIM_MASTER_ATOM *MIM_GetGlobalMasterAtom(void);
// Writes what is not applied yet into the master database, all or nothing, and loads the
// model anew.
uint32_t MIM_MasterAtom_UpdateMim(MIM_MASTER_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);
// The same, then adds copies to the global container. A null container is an empty one.
uint32_t MIM_UpdateGlobalMasterAtom(MIM_MASTER_ATOM *pstAtom, CFG_LOCAL_DATA *pstLocal);
// The atoms from a position on, in a block of at most uiLimit bytes that the caller frees;
// the position becomes 0 when all are out. Nothing: null, length 0, position 0. An atom
// that never fits: PLT_ERR_FULL. The slices of a default record have a block to themselves, since only
// the whole record can be brought into another byte order.
uint32_t MIM_MasterAtom_Extract(MIM_MASTER_ATOM *pstAtom, uint64_t *pullPos, uint32_t uiLimit, void **ppData,
                                uint32_t *puiLen, CFG_LOCAL_DATA *pstLocal);
// Adds the atoms of such a block. Those of the global container are applied, too.
uint32_t MIM_MasterAtom_Restore(MIM_MASTER_ATOM *pstAtom, const void *pData, uint32_t uiLen, CFG_LOCAL_DATA *pstLocal);
// Frees all atoms; the container is empty then.
void MIM_MasterAtom_Clean(MIM_MASTER_ATOM *pstAtom);

// The class information, loaded if it was not; null without a master database.
void *MIM_ReadyMasterCache(CFG_LOCAL_DATA *pstLocal);
// The name of a class that is not ordinary; PLT_ERR_NOT_FOUND leaves the text as it was.
uint32_t MIM_MasterCache_GetDomComplex(void *hCache, uint32_t uiCid, char *szName, uint32_t uiSize);
void MIM_MasterCache_MemoryFormat(void *pOutput, CMF_DBG_PRINT pfnPrint);
// Once a minute: frees the images of checkpoint records that are gone for a minute.
void MIM_MasterCache_Aging(CFG_LOCAL_DATA *pstLocal);
void MIM_ResetMasterCache(CFG_LOCAL_DATA *pstLocal);
// Reads the classes that applications may always configure, table 271, again.
uint32_t MIM_RefreshMasterCacheForDimCfgWhiteList(uint32_t uiRdbId, CFG_LOCAL_DATA *pstLocal);

} // extern "C"
