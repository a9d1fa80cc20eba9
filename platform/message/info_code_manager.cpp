// The items that the component collects while it handles a request: a list of finished items.
#include "platform/message/info_code.h"
#include "platform/message/object_tree.h"
#include "platform/message/view.h"
#include "platform/result.h"
#include "platform/system/system.h"

using message::Load;
using message::Store;

namespace
{

constexpr uint32_t MostItems = 255, MostBytes = 60000, MostParameters = 8;

// What pvFirst and pvLast of the manager point to. Node and item are separate blocks, because an
// item comes finished from outside and has no room for a link.
struct Node {
    Node *next;
    CFGI_INFOCODE_ITEM *item;
};

// The local data begin with this head, which is where the manager's address is kept.
PLT_LOCAL_HEAD *HeadOf(CFG_LOCAL_DATA *local)
{
    return reinterpret_cast<PLT_LOCAL_HEAD *>(local);
}

// The bytes that an item takes in a message, head and parameters: one u32 parameter gives 12 + 8 =
// 20.
uint32_t LengthOf(const CFGI_INFOCODE_ITEM &item)
{
    return sizeof item + item.usParaLen;
}

// The callers fill in only some of the fields and need the rest to be zero: a new manager its list
// and counters, a new node its next.
template <class T> T *NewBlock(uint32_t size = sizeof(T))
{
    return static_cast<T *>(CMF_MallocInit(nullptr, size, __FILE__, __LINE__));
}

void Free(void *block)
{
    QEB_Free_F(block, __FILE__, __LINE__);
}

template <class Visit> void EachItem(const CMF_INFOCODE_MANAGER *manager, Visit visit)
{
    for (auto *node = manager ? static_cast<Node *>(manager->pvFirst) : nullptr; node; node = node->next)
        visit(*node->item);
}

} // namespace

// Pairs with CMF_LOCATION_Destruct, which has to run before the same local data are constructed
// again, since the address in the head is simply overwritten.
uint32_t CMF_LOCATION_Construct(CFG_LOCAL_DATA *pstLocal)
{
    if (!pstLocal)
        return PLT_ERR_NULL;
    auto *manager = NewBlock<CMF_INFOCODE_MANAGER>();
    if (!manager)
        return PLT_ERR_MEMORY;
    manager->pstLocal = pstLocal;
    HeadOf(pstLocal)->pstInfoCode = manager;
    return PLT_OK;
}

void CMF_LOCATION_Destruct(CFG_LOCAL_DATA *pstLocal)
{
    CMF_INFOCODE_MANAGER *manager = CMF_LOCATION_GetInfoCodeManager(pstLocal);
    if (!manager)
        return;
    // The items go first, because the manager holds the only way to them. Clearing the address
    // afterwards makes a second call do nothing.
    CMF_InfoCodeManager_Destruct(manager);
    Free(manager);
    HeadOf(pstLocal)->pstInfoCode = nullptr;
}

CMF_INFOCODE_MANAGER *CMF_LOCATION_GetInfoCodeManager(CFG_LOCAL_DATA *pstLocal)
{
    return pstLocal ? HeadOf(pstLocal)->pstInfoCode : nullptr;
}

uint32_t CMF_InfoCodeParas_GetItemLength(const CFG_INFOCODE_PARAS *pstParas)
{
    if (!pstParas || pstParas->uiParaNum > MostParameters)
        return 0;
    // Summed in 64 bits, because eight lengths of up to 32 bits can exceed 32. The result is
    // capped instead of wrapped, so that an absurd length stays large and fails the callers'
    // limit. A result of 0 means unusable input, as a real item has at least 12 bytes.
    uint64_t length = sizeof(CFGI_INFOCODE_ITEM);
    for (uint32_t i = 0; i < pstParas->uiParaNum; i++)
        length += 4ull + pstParas->auiLen[i];
    return static_cast<uint32_t>(std::min<uint64_t>(length, UINT32_MAX));
}

uint32_t CMF_InfoCodeParas_WriteItem(const CFG_INFOCODE_PARAS *pstParas, void *pvDst, uint32_t uiLen, CFG_LOCAL_DATA *)
{
    if (!pstParas || !pvDst)
        return PLT_ERR_NULL;
    uint32_t length = CMF_InfoCodeParas_GetItemLength(pstParas);
    // The limit of 65,535 for the whole item also makes usParaLen and the single lengths below fit
    // their 16 bits.
    if (length == 0 || length > uiLen || length > UINT16_MAX)
        return PLT_ERR_ARGUMENT;
    // The values are checked in a pass of their own, so that nothing is written to pvDst when one
    // is missing.
    for (uint32_t i = 0; i < pstParas->uiParaNum; i++)
        if (pstParas->auiLen[i] && !pstParas->apvValue[i])
            return PLT_ERR_NULL;
    auto *place = static_cast<uint8_t *>(pvDst);
    Store(place, CFGI_INFOCODE_ITEM{.uiInfoCode = pstParas->uiInfoCode,
                                    .usParaLen = static_cast<uint16_t>(length - sizeof(CFGI_INFOCODE_ITEM)),
                                    .ucParaNum = static_cast<uint8_t>(pstParas->uiParaNum)});
    place += sizeof(CFGI_INFOCODE_ITEM);
    for (uint32_t i = 0; i < pstParas->uiParaNum; i++) {
        uint32_t size = pstParas->auiLen[i];
        Store(place, static_cast<uint16_t>(pstParas->auiType[i]));
        Store(place + 2, static_cast<uint16_t>(size));
        if (size)
            memcpy(place + 4, pstParas->apvValue[i], size);
        place += 4 + size;
    }
    return PLT_OK;
}

uint32_t CMF_InfoCodeParas_BuildInfoCode(const CFG_INFOCODE_PARAS *pstParas, CFG_LOCAL_DATA *pstLocal)
{
    CMF_INFOCODE_MANAGER *manager = CMF_LOCATION_GetInfoCodeManager(pstLocal);
    if (!pstParas || !manager)
        return PLT_ERR_NULL;
    // Tested after the null checks: without a manager even code 0 gives PLT_ERR_NULL.
    if (pstParas->uiInfoCode == 0)
        return PLT_OK;
    uint32_t length = CMF_InfoCodeParas_GetItemLength(pstParas);
    if (length == 0 || length > UINT16_MAX)
        return PLT_ERR_ARGUMENT;
    auto *item = NewBlock<CFGI_INFOCODE_ITEM>(length);
    if (!item)
        return PLT_ERR_MEMORY;
    uint32_t result = CMF_InfoCodeParas_WriteItem(pstParas, item, length, pstLocal);
    if (result == PLT_OK)
        result = CMF_InfoCodeManager_PushItem(manager, item, pstLocal);
    // The item passes to the manager only when the push succeeds; after a failure of either step
    // it still belongs to this function.
    if (result)
        Free(item);
    return result;
}

uint32_t CMF_InfoCodeManager_PushItem(CMF_INFOCODE_MANAGER *pstMng, CFGI_INFOCODE_ITEM *pstItem, CFG_LOCAL_DATA *)
{
    if (!pstMng || !pstItem)
        return PLT_ERR_NULL;
    // The sum cannot wrap: at most 60,000 bytes are held, and an item adds at most 12 + 65,535.
    // With 59,990 bytes held, even an item without parameters is refused, as it would make 60,002.
    if (pstMng->uiItemNum >= MostItems || pstMng->uiMsgLen + LengthOf(*pstItem) > MostBytes)
        return PLT_ERR_TOO_MANY_CODES;
    auto *node = NewBlock<Node>();
    // Nothing has been linked or counted yet, so the manager is unchanged and the item stays with
    // the caller.
    if (!node)
        return PLT_ERR_MEMORY;
    node->item = pstItem;
    if (pstMng->pvLast)
        static_cast<Node *>(pstMng->pvLast)->next = node;
    else
        pstMng->pvFirst = node;
    pstMng->pvLast = node;
    pstMng->uiItemNum++;
    // uiMsgLen must remain the sum of the item lengths, because CMF_InfoCodeManager_WriteMsg
    // checks its target against it alone. An item must therefore not change its usParaLen once it
    // is in the list.
    pstMng->uiMsgLen += LengthOf(*pstItem);
    return PLT_OK;
}

// Reads usParaLen bytes behind the item as well, so the source must have its parameters in place.
// The caller gets a block of its own; null stands for no item or no memory.
CFGI_INFOCODE_ITEM *CFGI_INFOCODE_ITEM_Copy(const CFGI_INFOCODE_ITEM *pstItem)
{
    auto *copy = pstItem ? NewBlock<CFGI_INFOCODE_ITEM>(LengthOf(*pstItem)) : nullptr;
    if (copy)
        memcpy(static_cast<void *>(copy), pstItem, LengthOf(*pstItem));
    return copy;
}

bool CMF_InfoCodeManager_IsEmpty(const CMF_INFOCODE_MANAGER *pstMng)
{
    return !pstMng || pstMng->uiItemNum == 0;
}

uint32_t CMF_InfoCodeManager_GetMsgLength(const CMF_INFOCODE_MANAGER *pstMng)
{
    return pstMng ? pstMng->uiMsgLen : 0;
}

uint32_t CMF_InfoCodeManager_WriteMsg(const CMF_INFOCODE_MANAGER *pstMng, void *pvDst, uint32_t uiLen, CFG_LOCAL_DATA *)
{
    if (!pstMng || (!pvDst && pstMng->uiMsgLen))
        return PLT_ERR_NULL;
    if (uiLen < pstMng->uiMsgLen)
        return PLT_ERR_ARGUMENT;
    // The items are put one behind the other without an area head, in the order in which they were
    // pushed. A null target gets this far only when there is nothing to copy.
    auto *place = static_cast<uint8_t *>(pvDst);
    EachItem(pstMng, [&](const CFGI_INFOCODE_ITEM &item) {
        memcpy(place, &item, LengthOf(item));
        place += LengthOf(item);
    });
    return PLT_OK;
}

CMF_MOTREE *CMF_InfoCodeManager_BuildMoTree(const CMF_INFOCODE_MANAGER *pstMng, void *pvMem, CFG_LOCAL_DATA *)
{
    // The numbers of the nodes: see object_tree.h.
    CMF_MOTREE *tree = pstMng ? PLT_MOTreeCreate(pvMem) : nullptr;
    if (!tree)
        return nullptr;
    // From here on whole says whether the tree is still complete. EachItem cannot be stopped, so
    // after a failure the remaining items are still visited but add nothing.
    bool whole = PLT_MOTreeAddInt(tree, nullptr, PLT_MO_KIND, 6) == PLT_OK &&
                 PLT_MOTreeAddInt(tree, nullptr, PLT_MO_SEQUENCE, 0) == PLT_OK;
    EachItem(pstMng, [&](const CFGI_INFOCODE_ITEM &item) {
        // Gives each item the nested form 5 {1: 0, 2 {1: code, 7 {parameters}}}. A step that fails
        // yields null, which carries through the following steps and clears whole.
        CMF_MONODE *result = whole ? PLT_MOTreeAddContainer(tree, nullptr, 5) : nullptr;
        CMF_MONODE *code = result && PLT_MOTreeAddInt(tree, result, 1, 0) == PLT_OK
                               ? PLT_MOTreeAddContainer(tree, result, 2)
                               : nullptr;
        CMF_MONODE *parameters = code && PLT_MOTreeAddInt(tree, code, 1, item.uiInfoCode) == PLT_OK
                                     ? PLT_MOTreeAddContainer(tree, code, 7)
                                     : nullptr;
        whole = parameters != nullptr;
        for (uint8_t i = 0; whole && i < item.ucParaNum; i++) {
            uint16_t type = 0, length = 0;
            const void *value = nullptr;
            whole = CMF_GetInfoCodeField(&item, i, &type, &length, &value) == PLT_OK;
            // Parameters are numbered from 1 in the tree but read by index from 0. Only a type 6
            // of exactly four bytes becomes an integer; the others keep their bytes, so that an
            // odd length loses nothing.
            uint16_t id = static_cast<uint16_t>(i + 1);
            if (whole && type == 6 && length == 4)
                whole = PLT_MOTreeAddInt(tree, parameters, id, Load<uint32_t>(value)) == PLT_OK;
            else if (whole)
                whole = PLT_MOTreeAddBytes(tree, parameters, id, value, length) == PLT_OK;
        }
    });
    if (whole)
        return tree;
    // A partial tree is not handed out, so that the caller sees either each item or null.
    CMF_MOTree_Delete(tree);
    return nullptr;
}

void CMF_InfoCodeManager_Destruct(CMF_INFOCODE_MANAGER *pstMng)
{
    if (!pstMng)
        return;
    while (auto *node = static_cast<Node *>(pstMng->pvFirst)) {
        // The list moves on before the node is freed, as its next cannot be read afterwards.
        pstMng->pvFirst = node->next;
        Free(node->item);
        Free(node);
    }
    // Without this the next push would link its node to one that has been freed.
    pstMng->pvLast = nullptr;
    pstMng->uiItemNum = pstMng->uiMsgLen = 0;
}

// Looks only at the manager; the result code has no influence. Without a manager the answer is
// false.
bool CMF_IsExistInfoItemOfMimProc(uint32_t, CFG_LOCAL_DATA *pstLocal)
{
    return !CMF_InfoCodeManager_IsEmpty(CMF_LOCATION_GetInfoCodeManager(pstLocal));
}
