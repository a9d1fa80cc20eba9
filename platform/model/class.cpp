/*
 * Keeps the class model behind one atomic pointer and answers the class queries from it.
 * PLT_ModelLoad builds a new ClassBlock beside the one in use and then swaps the pointer, while
 * look-ups read the pointer without taking the lock. Replaced blocks stay in g_blocks, so a
 * pointer into an older one holds until PLT_ModelUnload frees them together. For a look-up by
 * identifier or name, an unloaded model and an unknown class give the same null.
 */
#include "platform/model/class.h"

#include <atomic>
#include <cstring>
#include <mutex>

#include "platform/database/database.h"
#include "platform/model/checkpoint_table.h"
#include "platform/model/class_block.h"
#include "platform/model/master_atom.h"
#include "platform/model/record.h"
#include "platform/model/table.h"
#include "platform/system/system.h"

namespace model
{
namespace
{

std::atomic<const ClassBlock *> g_block;
// Held by load and unload only, which change g_blocks; look-ups go without it.
std::mutex g_loading;
std::vector<std::unique_ptr<ClassBlock>> g_blocks; // all that were in use; others may still point into them

// The copy is shallow: pstField and pusKeyFid still point into the block and end with it. A miss
// gives a zeroed class, so its counts are 0 and its pointers null.
uint32_t CopyClass(uint32_t cid, MIM_CLASS_INFO *to)
{
    if (!to)
        return Report(PLT_ERR_NULL, "class");
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(cid);
    *to = info ? *info : MIM_CLASS_INFO{};
    return info ? PLT_OK : PLT_ERR_NOT_FOUND;
}

const MIM_CLASS_INFO *FindByName(const char *name)
{
    const ClassBlock *block = Model();
    return block && name ? block->FindName(name) : nullptr;
}

} // namespace

const ClassBlock *Model()
{
    // Pairs with the release store in PLT_ModelLoad: a thread that sees the new pointer also sees
    // the block behind it completely filled.
    return g_block.load(std::memory_order_acquire);
}

Limits LimitsOf(uint32_t cid, uint16_t fid)
{
    return Model() ? Model()->LimitsOf(cid, fid) : Limits();
}

} // namespace model

using namespace model;

uint32_t PLT_ModelLoad(uint32_t uiMasterDbId)
{
    std::lock_guard lock(g_loading);
    uint32_t code = PLT_OK;
    std::unique_ptr<ClassBlock> block = ClassBlock::Read(uiMasterDbId, code);
    if (!block)
        return Report(code, "read the model");
    // The address is taken before the move, which leaves block null. The ClassBlock itself stays
    // where it is when its owner moves into g_blocks.
    g_block.store(block.get(), std::memory_order_release);
    g_blocks.push_back(std::move(block));
    return PLT_OK;
}

// Needs the users of class information to have stopped: look-ups do not take g_loading, so
// clearing the pointer does not hold back a thread that already has one into a block.
void PLT_ModelUnload(void)
{
    std::lock_guard lock(g_loading);
    g_block.store(nullptr, std::memory_order_release);
    g_blocks.clear();
    FreeAllImages();
    MIM_MasterAtom_Clean(MIM_GetGlobalMasterAtom()); // the next model is read from its file, without them
}

uint32_t MIM_LIB_GetCfgClassInfo(uint32_t, uint32_t uiCid, MIM_CLASS_INFO *pstInfo, CFG_LOCAL_DATA *)
{
    return CopyClass(uiCid, pstInfo);
}
uint32_t CMF_GetCfgClassInfo(uint32_t uiCid, MIM_CLASS_INFO *pstInfo, CFG_LOCAL_DATA *)
{
    return CopyClass(uiCid, pstInfo);
}
uint32_t CMF_GetSysClassInfo(uint32_t, uint32_t uiCid, MIM_CLASS_INFO *pstInfo, CFG_LOCAL_DATA *)
{
    return CopyClass(uiCid, pstInfo);
}
uint32_t MIM_GetSysClassInfo(uint32_t uiCid, MIM_CLASS_INFO *pstInfo, CFG_LOCAL_DATA *)
{
    return CopyClass(uiCid, pstInfo);
}

const MIM_CLASS_INFO *MIM_LIB_SearchClassInfoByCid(uint32_t uiCid)
{
    const ClassBlock *block = Model();
    return block ? block->Find(uiCid) : nullptr;
}

uint32_t MIM_LIB_IsClassExistByCid(uint32_t uiCid, CFG_LOCAL_DATA *)
{
    return MIM_LIB_SearchClassInfoByCid(uiCid) ? PLT_OK : PLT_ERR_NOT_FOUND;
}

// On a miss *puiCid keeps the caller's value, unlike the output of CopyClass, which is cleared.
uint32_t MIM_LIB_GetClassIdbyClassName(const char *szName, uint32_t *puiCid, CFG_LOCAL_DATA *)
{
    if (!szName || !puiCid)
        return Report(PLT_ERR_NULL, "class name");
    const MIM_CLASS_INFO *info = FindByName(szName);
    if (!info)
        return PLT_ERR_NOT_FOUND;
    *puiCid = info->uiCid;
    return PLT_OK;
}

uint32_t MIM_LIB_GetClassNameByCid(uint32_t uiCid, char *szName, uint32_t uiSize, CFG_LOCAL_DATA *)
{
    if (!szName || !uiSize)
        return Report(PLT_ERR_NULL, "class name");
    // Emptied first, so that the caller has a valid string after both failures below.
    szName[0] = '\0';
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(uiCid);
    if (!info)
        return PLT_ERR_NOT_FOUND;
    size_t length = strlen(info->acName);
    // Equal is too small as well, because of the terminating zero: a name of 8 characters needs
    // uiSize 9. A longer name is refused, not cut.
    if (length >= uiSize)
        return Report(PLT_ERR_ARGUMENT, "room for a class name");
    memcpy(szName, info->acName, length + 1);
    return PLT_OK;
}

uint32_t MIM_GetSysAllDimClass(uint32_t, uint32_t **ppuiCid, uint32_t *puiNum, CFG_LOCAL_DATA *)
{
    if (!ppuiCid || !puiNum)
        return Report(PLT_ERR_NULL, "class list");
    *ppuiCid = nullptr;
    *puiNum = 0;
    // Collected first so that the array can be allocated in its exact size, 12 bytes for three
    // classes. The order is the block's, which sorts by identifier.
    std::vector<uint32_t> ordinary;
    if (const ClassBlock *block = Model())
        for (const MIM_CLASS_INFO &info : block->Classes())
            if (KindOf(info.uiCid) == PLT_KIND_ORDINARY)
                ordinary.push_back(info.uiCid);
    // Also reached when no model is loaded; the empty list is a success and leaves the caller
    // nothing to free.
    if (ordinary.empty())
        return PLT_OK;
    uint32_t bytes = static_cast<uint32_t>(ordinary.size() * sizeof(uint32_t));
    *ppuiCid = static_cast<uint32_t *>(QEB_Malloc_F(g_uiCmfMemPt, bytes, __FILE__, __LINE__));
    if (!*ppuiCid)
        return Report(PLT_ERR_MEMORY, "class list");
    memcpy(*ppuiCid, ordinary.data(), bytes);
    *puiNum = static_cast<uint32_t>(ordinary.size());
    return PLT_OK;
}

uint32_t CMF_GetClassExtend(const MIM_CLASS_INFO *pstInfo)
{
    return pstInfo ? pstInfo->uiExtend : 0;
}

uint32_t CMF_GetClassFieldNum(uint32_t uiCid, uint32_t *puiNum, CFG_LOCAL_DATA *)
{
    if (!puiNum)
        return Report(PLT_ERR_NULL, "number of fields");
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(uiCid);
    if (!info)
        return PLT_ERR_NOT_FOUND;
    *puiNum = info->usFieldNum;
    return PLT_OK;
}

bool CMF_IsDevelopClass(uint32_t uiCid, CFG_LOCAL_DATA *)
{
    const MIM_CLASS_INFO *info = MIM_LIB_SearchClassInfoByCid(uiCid);
    return info && info->uiFlags & PLT_CLASS_DEVELOP;
}

// The name search covers classes of all kinds, so the kind is tested here: only an ordinary class
// stands for a table.
bool CMF_IsDimDevelopClass(const char *szTableName, CFG_LOCAL_DATA *)
{
    const MIM_CLASS_INFO *info = FindByName(szTableName);
    return info && KindOf(info->uiCid) == PLT_KIND_ORDINARY && info->uiFlags & PLT_CLASS_DEVELOP;
}

bool MIM_LIB_IsDevelopSysTbl(const char *szTableName, CFG_LOCAL_DATA *pstLocal)
{
    if (!szTableName)
        return false;
    // Compared before the model is asked, so these three are recognised even while none is loaded.
    for (const char *own : {"sysindexmng", "sysindexbook", "indexsection"})
        if (strcmp(szTableName, own) == 0)
            return true;
    return CMF_IsDimDevelopClass(szTableName, pstLocal);
}

// A word has the flags of 32 fields: a class of 40 fields has 2 words, which makes 8 bytes.
uint32_t MIM_LIB_GetValidFlagLengthByClassInfo(const MIM_CLASS_INFO *pstInfo, uint32_t *puiLen)
{
    if (!pstInfo || !puiLen)
        return Report(PLT_ERR_NULL, "class");
    *puiLen = 4u * pstInfo->usWords;
    return PLT_OK;
}

uint32_t MIM_LIB_GetVisibleVRFromRecByClassInfo(const MIM_CLASS_INFO *pstInfo, const void *pRow, uint32_t *puiVsId,
                                                CFG_LOCAL_DATA *)
{
    if (!pstInfo || !pRow || !puiVsId)
        return Report(PLT_ERR_NULL, "row");
    *puiVsId = Row(*pstInfo, static_cast<const uint8_t *>(pRow)).Vs();
    return PLT_OK;
}

const void *MIM_GetFidValAddrFromRecByFid(const MIM_TBL_INFO *pstTblInfo, const void *pRow, uint16_t usFid)
{
    if (!pstTblInfo || !pRow)
        return nullptr;
    const uint8_t *at = static_cast<const uint8_t *>(pRow);
    // Adds up the stored lengths of the fields in front: with lengths 4, 2 and 16 the third field
    // stands 6 bytes after the row's start. The row's contents are not read.
    for (uint32_t i = 0; i < pstTblInfo->uiFieldNum; ++i) {
        if (pstTblInfo->pstFields[i].usFieldId == usFid)
            return at;
        at += pstTblInfo->pstFields[i].usStoredLen;
    }
    return nullptr;
}

uint32_t CMF_InitDeployDamviewMap(uint32_t, CFG_LOCAL_DATA *)
{
    const ClassBlock *block = Model();
    return block && block->HasViews() ? PLT_OK : PLT_ERR_NOT_FOUND;
}

uint32_t PLT_ModelViewOf(uint32_t uiCid)
{
    const ClassBlock *block = Model();
    return block ? block->ViewOf(uiCid) : 0;
}
