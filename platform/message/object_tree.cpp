/*
 * Keeps trees of numbered nodes in memory and converts them from and to the bytes in which
 * messages carry them. CMF_MOMsgInfo_ParseCfgBlock finds those bytes in a message, CMF_MOTree_Read
 * builds a tree from them, and the search functions then walk it by sibling links. In the other
 * direction nodes are added one by one and written out whole or in pieces through an iterator. A
 * tree owns its nodes, so the node addresses handed out end with CMF_MOTree_Delete.
 */
#include "platform/message/object_tree.h"

#include <deque>
#include <new>
#include <vector>

#include "platform/log/log.h"
#include "platform/message/view.h"
#include "platform/result.h"
#include "platform/system/system.h"

using message::Load;
using message::Store;

// Nodes never move: callers hold their addresses.
struct CMF_MONODE {
    uint16_t id;
    uint8_t kind;
    // Only the field that fits the kind has a meaning: integer for PLT_MO_INT, bytes for
    // PLT_MO_BYTES, first and last for containers. The rest stays zero or empty, which the walks
    // and length sums below rely on.
    uint32_t integer;
    std::vector<uint8_t> bytes;
    CMF_MONODE *parent, *next, *first, *last;
};

// The root only holds the top nodes and is not written. The deque owns the nodes, while their
// links merely point; it keeps addresses valid when it grows at the end, which a vector would not.
struct CMF_MOTREE {
    CMF_MONODE root{.kind = PLT_MO_CONTAINER};
    std::deque<CMF_MONODE> nodes;
};

namespace
{

struct __attribute__((packed)) NodeHead {
    uint16_t id;
    uint8_t kind, reserved;
    uint32_t length;
};
static_assert(sizeof(NodeHead) == 8);

// Appends a node behind the last child of parent; null stands for the root. The parent must belong
// to the same tree, since Following climbs by parent until it meets that tree's root.
CMF_MONODE *AddNode(CMF_MOTREE *tree, CMF_MONODE *parent, uint16_t id, uint8_t kind)
{
    if (!tree || PLT_MustFail(PLT_FAIL_ALLOC))
        return nullptr;
    if (!parent)
        parent = &tree->root;
    if (parent->kind != PLT_MO_CONTAINER)
        return nullptr;
    // The node is linked in behind the last child, or as the first if there is none, so children
    // keep the order in which they were added.
    CMF_MONODE *node = &tree->nodes.emplace_back(CMF_MONODE{.id = id, .kind = kind, .parent = parent});
    (parent->last ? parent->last->next : parent->first) = node;
    parent->last = node;
    return node;
}

// Reads the nodes of the root and of all containers, without recursion: the depth is the sender's choice.
bool ReadNodes(CMF_MOTREE &tree, const uint8_t *data, uint32_t length)
{
    struct Level {
        CMF_MONODE *container;
        uint32_t end;
    };
    // One entry for each container that is still open, with the place where its content ends.
    // Whatever a level contains ends no later than the level itself.
    std::vector<Level> levels{{&tree.root, length}};
    for (uint32_t place = 0; !levels.empty();) {
        auto [container, end] = levels.back();
        // Several containers may end at the same place; they are closed one per round. An empty
        // container is closed in the round after it was opened.
        if (place == end) {
            levels.pop_back();
            continue;
        }
        // This cannot wrap, because place does not pass end: the length check below keeps a value
        // within its container.
        if (end - place < sizeof(NodeHead))
            return false;
        auto head = Load<NodeHead>(data + place);
        place += sizeof head;
        if (head.length > end - place || head.kind < PLT_MO_INT || head.kind > PLT_MO_CONTAINER ||
            (head.kind == PLT_MO_INT && head.length != sizeof(uint32_t)))
            return false;
        CMF_MONODE *node = AddNode(&tree, container, head.id, head.kind);
        if (!node)
            return false;
        if (head.kind == PLT_MO_CONTAINER) {
            // The content is read by the next rounds, so place stays at its start. A container at
            // 0 with length 24 ends at 32 and can hold two integers of 8 + 4 bytes, at 8 and at
            // 20.
            levels.push_back({node, place + head.length});
            continue;
        }
        if (head.kind == PLT_MO_INT)
            node->integer = Load<uint32_t>(data + place);
        else
            node->bytes.assign(data + place, data + place + head.length);
        place += head.length;
    }
    return true;
}

// The node behind this one in the order in which nodes are written; leaves what ends to `leave`.
template <class Leave> const CMF_MONODE *Following(const CMF_MONODE *node, const CMF_MONODE *root, Leave leave)
{
    // Goes down first, then to the next sibling, then up. A node is left after its children, and
    // the root ends the walk without being left itself.
    if (node->first)
        return node->first;
    while (node != root) {
        leave(*node);
        if (node->next)
            return node->next;
        node = node->parent;
    }
    return nullptr;
}

std::vector<uint8_t> Write(const CMF_MOTREE &tree)
{
    std::vector<uint8_t> out;
    // Kept as offsets, because out moves its bytes when it grows.
    std::vector<size_t> open; // where the heads of the nodes stand that have not ended yet
    auto leave = [&](const CMF_MONODE &) {
        // The node being left is the one opened last, so the top of the stack is its head. For a
        // container with one integer, the integer's head at 8 gets 20 - 8 - 8 = 4, and then the
        // container's at 0 gets 20 - 0 - 8 = 12.
        size_t place = open.back();
        open.pop_back();
        Store(out.data() + place + offsetof(NodeHead, length),
              static_cast<uint32_t>(out.size() - place - sizeof(NodeHead)));
    };
    for (const CMF_MONODE *node = tree.root.first; node; node = Following(node, &tree.root, leave)) {
        open.push_back(out.size());
        // The length is not known yet for a container; 0 holds its place until the node is left.
        NodeHead head{node->id, node->kind, 0, 0};
        auto *bytes = reinterpret_cast<const uint8_t *>(&head);
        out.insert(out.end(), bytes, bytes + sizeof head);
        if (node->kind == PLT_MO_INT) {
            bytes = reinterpret_cast<const uint8_t *>(&node->integer);
            out.insert(out.end(), bytes, bytes + sizeof node->integer);
        } else {
            // For a container there are no bytes to insert; its children follow as nodes of their
            // own.
            out.insert(out.end(), node->bytes.begin(), node->bytes.end());
        }
    }
    return out;
}

// The written bytes of a tree and how many of them have been handed out. Changes to the tree after
// the iterator was created do not show in them.
struct WriteIterator {
    std::vector<uint8_t> bytes;
    size_t done = 0;
};

constexpr uint16_t BlockTree = 29, BlockGenerated = 169, BlockReference = 175, BlockResult = 45;

// The value of a block that carries a tree; length 0 and no address: there is none.
CMF_MO_MSG_INFO FindTree(const message::View &view)
{
    uint8_t type = view.Type();
    bool answer = view.PhaseOf() == message::Answer || view.PhaseOf() == message::MiddleAnswer;
    // In reference answers the tree's block stands inside the result block before it.
    if (view.IsCfgi() && answer && (type == 77 || type == 79) && view.Get<uint16_t>(44) == BlockReference) {
        // The configuration head has 40 bytes and the outer block's head 4, so the inner block has
        // its type at 44, its length at 46 and its value at 48. A length that reaches beyond the
        // message counts as no tree.
        uint32_t length = view.Get<uint16_t>(46);
        if (48 + length <= view.Length())
            return {view.Byte(48), length, 0, 0};
        return {};
    }
    const uint8_t *untyped = nullptr;
    uint32_t untypedLength = 0;
    for (message::Walk walk(view); walk; ++walk) {
        message::BlockHead head = walk.Head();
        // Type 45 carries a tree only on the application interface; on the other one it is the
        // plain result block.
        if (head.type == BlockTree || head.type == BlockGenerated || head.type == BlockReference ||
            (head.type == BlockResult && !view.IsCfgi()))
            return {walk.Value(), head.length, 0, 0};
        // The first block of type 0 is only a fallback: the walk goes on, and a block of a known
        // tree type behind it wins.
        if (head.type == 0 && !untyped) {
            untyped = walk.Value();
            untypedLength = head.length;
        }
    }
    return {untyped, untypedLength, 0, 0};
}

} // namespace

// The address in the result points into the message and is valid only as long as that is.
// PLT_ERR_DAMAGED also means that no block carries a tree. The output is written only on success.
uint32_t CMF_MOMsgInfo_ParseCfgBlock(const DMS_MSG *pstMsg, CMF_MO_MSG_INFO *pstInfo)
{
    if (!pstMsg || !pstInfo)
        return PLT_ERR_NULL;
    message::View view(pstMsg);
    CMF_MO_MSG_INFO info = FindTree(view);
    if (!info.pvData)
        return PLT_ERR_DAMAGED;
    info.bLastFrag = !(view.Get<uint8_t>(view.At().phase) & message::MoreFragments);
    info.ucBlockSeq = view.Get<uint8_t>(view.At().blockSeq);
    *pstInfo = info;
    return PLT_OK;
}

CMF_MOTREE *CMF_MOTree_Read(void *pvMem, const void *pvData, uint32_t uiLen)
{
    // No address is fine for length 0, which gives an empty tree. Values are copied into the
    // nodes, so the data need not outlive this call.
    CMF_MOTREE *tree = pvData || !uiLen ? PLT_MOTreeCreate(pvMem) : nullptr;
    if (!tree || ReadNodes(*tree, static_cast<const uint8_t *>(pvData), uiLen))
        return tree;
    CMF_MOTree_Delete(tree);
    return nullptr;
}

void CMF_MOTree_Delete(CMF_MOTREE *pstTree)
{
    delete pstTree;
}

// Steps through the records of a top container: pass null first, then the record returned last.
// With a record given, the search goes on among its siblings and usContainer is not looked at.
// Children that are not records are passed over.
CMF_MONODE *CMF_MOTree_GetFirstClass(CMF_MOTREE *pstTree, const CMF_MONODE *pstAfter, uint16_t usContainer)
{
    constexpr uint16_t record = 3;
    if (!pstTree)
        return nullptr;
    CMF_MONODE *node = pstAfter ? pstAfter->next : nullptr;
    if (!pstAfter) {
        CMF_MONODE *records = PLT_MOTreeFind(pstTree, nullptr, usContainer);
        node = records ? records->first : nullptr;
    }
    while (node && (node->id != record || node->kind != PLT_MO_CONTAINER))
        node = node->next;
    return node;
}

uint32_t CMF_MOTree_GetClassId(const CMF_MONODE *pstRecord)
{
    // The tree may be null here, because PLT_MOTreeNext does not look at it when a parent is
    // given. The result 0 stands for no record, no such node, or one that is not an integer.
    const CMF_MONODE *node = pstRecord ? PLT_MOTreeFind(nullptr, pstRecord, 5) : nullptr;
    return node && node->kind == PLT_MO_INT ? node->integer : 0;
}

// Adds up what Write would produce, without writing: a container with one integer gives 8 + 8 + 4
// = 20.
uint32_t CMF_MOTree_GetWriteLen(const CMF_MOTREE *pstTree)
{
    uint32_t length = 0;
    for (const CMF_MONODE *node = pstTree ? pstTree->root.first : nullptr; node;
         node = Following(node, &pstTree->root, [](const CMF_MONODE &) {}))
        length += sizeof(NodeHead) + (node->kind == PLT_MO_INT ? sizeof node->integer : node->bytes.size());
    return length;
}

void *CMF_MOTree_CreateWriteIterEx(const CMF_MOTREE *pstTree)
{
    // The whole tree is written here at once; CMF_MOTree_WriteEx then only copies pieces. The
    // caller ends the iterator with CMF_MOTree_DestroyWriteIterEx.
    return pstTree && !PLT_MustFail(PLT_FAIL_ALLOC) ? new WriteIterator{Write(*pstTree)} : nullptr;
}

uint32_t CMF_MOTree_WriteEx(const CMF_MOTREE *pstTree, void *pvIter, void *pvDst, uint32_t uiLen)
{
    if (!pstTree || !pvDst)
        return 0;
    auto put = [&](const uint8_t *from, size_t length) {
        if (length)
            memcpy(pvDst, from, length);
        return static_cast<uint32_t>(length);
    };
    if (auto *iterator = static_cast<WriteIterator *>(pvIter)) {
        // Hands out the next piece: 50 bytes with room for 20 come as 20, 20 and 10, and then 0
        // says that nothing is left.
        size_t from = iterator->done, length = std::min<size_t>(uiLen, iterator->bytes.size() - from);
        iterator->done += length;
        return put(iterator->bytes.data() + from, length);
    }
    std::vector<uint8_t> bytes = Write(*pstTree);
    // Without an iterator it is the whole tree or nothing, so 0 may mean too little room as well
    // as an empty tree.
    return bytes.size() <= uiLen ? put(bytes.data(), bytes.size()) : 0;
}

void CMF_MOTree_DestroyWriteIterEx(void *pvIter)
{
    delete static_cast<WriteIterator *>(pvIter);
}

CMF_MOTREE *PLT_MOTreeCreate(void *)
{
    return PLT_MustFail(PLT_FAIL_ALLOC) ? nullptr : new (std::nothrow) CMF_MOTREE;
}

CMF_MONODE *PLT_MOTreeAddContainer(CMF_MOTREE *pstTree, CMF_MONODE *pstParent, uint16_t usId)
{
    return AddNode(pstTree, pstParent, usId, PLT_MO_CONTAINER);
}

// PLT_ERR_MEMORY is the answer whenever AddNode gives no node, which includes a parent that is not
// a container.
uint32_t PLT_MOTreeAddInt(CMF_MOTREE *pstTree, CMF_MONODE *pstParent, uint16_t usId, uint32_t uiValue)
{
    if (!pstTree)
        return PLT_ERR_NULL;
    CMF_MONODE *node = AddNode(pstTree, pstParent, usId, PLT_MO_INT);
    if (!node)
        return PLT_ERR_MEMORY;
    node->integer = uiValue;
    return PLT_OK;
}

uint32_t PLT_MOTreeAddBytes(CMF_MOTREE *pstTree, CMF_MONODE *pstParent, uint16_t usId, const void *pvData,
                            uint32_t uiLen)
{
    if (!pstTree || (uiLen && !pvData))
        return PLT_ERR_NULL;
    CMF_MONODE *node = AddNode(pstTree, pstParent, usId, PLT_MO_BYTES);
    if (!node)
        return PLT_ERR_MEMORY;
    auto *bytes = static_cast<const uint8_t *>(pvData);
    node->bytes.assign(bytes, bytes + uiLen);
    return PLT_OK;
}

CMF_MONODE *PLT_MOTreeNext(const CMF_MOTREE *pstTree, const CMF_MONODE *pstParent, const CMF_MONODE *pstPrev)
{
    // A previous node decides alone, and the parent is then ignored. Starting with null and
    // passing the last result visits the children in order.
    if (pstPrev)
        return pstPrev->next;
    if (pstParent)
        return pstParent->first;
    return pstTree ? pstTree->root.first : nullptr;
}

// Searches one level only and gives the first node with the number, whatever its kind; callers
// that need a kind must check it.
CMF_MONODE *PLT_MOTreeFind(const CMF_MOTREE *pstTree, const CMF_MONODE *pstParent, uint16_t usId)
{
    CMF_MONODE *node = PLT_MOTreeNext(pstTree, pstParent, nullptr);
    while (node && node->id != usId)
        node = node->next;
    return node;
}

// Outputs that are null are skipped. The data are not copied: the address points into the node and
// ends with the tree. A container reports length 0 and no address.
uint32_t PLT_MOTreeNodeGet(const CMF_MONODE *pstNode, uint16_t *pusId, uint8_t *pucKind, uint32_t *puiValueOrLen,
                           const void **ppvData)
{
    if (!pstNode)
        return PLT_ERR_NULL;
    if (pusId)
        *pusId = pstNode->id;
    if (pucKind)
        *pucKind = pstNode->kind;
    if (puiValueOrLen)
        *puiValueOrLen = pstNode->kind == PLT_MO_INT ? pstNode->integer : static_cast<uint32_t>(pstNode->bytes.size());
    if (ppvData)
        *ppvData = pstNode->kind == PLT_MO_BYTES ? pstNode->bytes.data() : nullptr;
    return PLT_OK;
}

uint32_t RDMI_ObjTree_SetOpCode(CMF_MOTREE *pstTree, uint32_t uiOpCode)
{
    if (!pstTree)
        return PLT_ERR_NULL;
    // An existing node is changed in place. A second one with the same number would go unseen,
    // because PLT_MOTreeFind stops at the first.
    CMF_MONODE *kind = PLT_MOTreeFind(pstTree, nullptr, PLT_MO_KIND);
    if (!kind)
        return PLT_MOTreeAddInt(pstTree, nullptr, PLT_MO_KIND, uiOpCode);
    if (kind->kind != PLT_MO_INT)
        return PLT_ERR_DAMAGED;
    kind->integer = uiOpCode;
    return PLT_OK;
}

static void DumpNodes(const CMF_MOTREE *tree, const CMF_MONODE *parent, int depth)
{
    for (const CMF_MONODE *node = PLT_MOTreeNext(tree, parent, nullptr); node;
         node = PLT_MOTreeNext(tree, parent, node)) {
        uint16_t id = 0;
        uint8_t kind = 0;
        uint32_t value = 0;
        const void *data = nullptr;
        if (PLT_MOTreeNodeGet(node, &id, &kind, &value, &data) != 0)
            continue;
        CMF_Debug("%*sid=%u kind=%u value=%u", depth * 2, "", id, kind, value);
        DumpNodes(tree, node, depth + 1);
    }
}

void CMF_DBG_DumpObjTree(const void *pstTree)
{
    // The log is asked first, so that the tree is not walked for nothing.
    if (pstTree && CMF_LOG_ON(8))
        DumpNodes(static_cast<const CMF_MOTREE *>(pstTree), nullptr, 0);
}
