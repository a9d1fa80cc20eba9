// Where the start-up spends its time, and what inner configuration changes.
#include <array>
#include <cstdio>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "platform/model/table.h"
#include "platform/model/trace.h"
#include "platform/system/system.h"

namespace
{

constexpr uint32_t NODES = 13;
// Points beyond the 32nd of a node are dropped, while a transaction beyond the 100th pushes out
// the oldest.
constexpr size_t MOST_POINTS = 32, MOST_TRANSACTIONS = 100;

struct Point {
    uint64_t time;
    uint32_t point, step;
};
struct Node {
    bool used = false;
    uint64_t begin = 0, end = 0; // milliseconds since the process started
    std::vector<Point> points;
};

// Null before MIM_StartupPerfInit and after the deinit; NodeOf then returns null and measuring
// does nothing.
std::unique_ptr<std::array<Node, NODES>> g_nodes;

Node *NodeOf(uint32_t number)
{
    return g_nodes && number < NODES ? &(*g_nodes)[number] : nullptr;
}

// The component fills the lists of these nodes with blocks of its own; they are freed here.
void FreeClasses(MIM_INN_NODE &node)
{
    for (MIM_INN_CLASS *cls = node.pstFirst; cls;) {
        MIM_INN_CLASS *next = cls->pstNext;
        QEB_Free_F(cls, __FILE__, __LINE__);
        cls = next;
    }
}

struct Transactions {
    std::map<uint32_t, std::unique_ptr<MIM_INN_NODE>> nodes;
    // The map is sorted by transaction number, which says nothing about age, so the order of
    // creation is kept here.
    std::vector<uint32_t> order; // oldest first

    // The smart pointers free the nodes but not the class blocks chained to them, so these go
    // first.
    ~Transactions()
    {
        for (auto &[number, node] : nodes)
            FreeClasses(*node);
    }
};
std::unique_ptr<Transactions> g_transactions;

} // namespace

uint32_t MIM_StartupPerfInit(CFG_LOCAL_DATA *)
{
    g_nodes = std::make_unique<std::array<Node, NODES>>();
    return PLT_OK;
}

void MIM_StartupPerfDeinit(void)
{
    g_nodes.reset();
    g_transactions.reset();
}

void MIM_BeginStartupPerfNode(uint32_t uiNode)
{
    if (Node *node = NodeOf(uiNode)) {
        *node = Node();
        // Beginning again has just discarded the earlier end and points of the node.
        node->used = true;
        node->begin = PLT_NowMs();
    }
}

void MIM_EndStartupPerfNode(uint32_t uiNode)
{
    if (Node *node = NodeOf(uiNode)) {
        node->used = true;
        node->end = PLT_NowMs();
    }
}

void MIM_UpdateStartupPerfNode(uint32_t uiNode, uint32_t uiPoint, uint32_t uiStep)
{
    Node *node = NodeOf(uiNode);
    if (!node || node->points.size() >= MOST_POINTS)
        return;
    node->used = true;
    node->points.push_back({PLT_NowMs(), uiPoint, uiStep});
}

uint32_t MIM_FormatStartupPerfNode(uint32_t uiNode, char *szOut, uint32_t uiSize)
{
    if (!szOut || !uiSize)
        return model::Report(PLT_ERR_NULL, "room for a start-up node");
    szOut[0] = '\0';
    const Node *node = NodeOf(uiNode);
    // An unused or unknown node is no error: the text is empty and the result is success.
    if (!node || !node->used)
        return PLT_OK;
    // Begin 1200 and end 1500 give 300 ms. A node that has not ended has end 0 and shows 0 ms,
    // where a plain subtraction would wrap around.
    std::string text = "Node " + std::to_string(uiNode) + ": begin " + std::to_string(node->begin) + " end " +
                       std::to_string(node->end) + " spent " +
                       std::to_string(node->end > node->begin ? node->end - node->begin : 0) + " ms\r\n";
    for (const Point &point : node->points)
        text += "  point " + std::to_string(point.point) + " step " + std::to_string(point.step) + " at " +
                std::to_string(point.time) + "\r\n";
    snprintf(szOut, uiSize, "%s", text.c_str());
    return PLT_OK;
}

uint32_t MIM_LIB_InitPerfInfo(uint32_t)
{
    if (!g_transactions)
        g_transactions = std::make_unique<Transactions>();
    return PLT_OK;
}

void *MIM_GetInnerConfigPerfTraceTree(void)
{
    return g_transactions.get();
}

MIM_INN_NODE *MIM_LIB_CreateInnAvlNodeByTransno(void *hTree, uint32_t uiTransNo)
{
    if (!hTree)
        return nullptr;
    auto &tree = *static_cast<Transactions *>(hTree);
    // The lookup inserts an empty pointer for a new number, so a filled one means that the node
    // exists already.
    std::unique_ptr<MIM_INN_NODE> &node = tree.nodes[uiTransNo];
    if (node)
        return node.get();
    node = std::make_unique<MIM_INN_NODE>();
    node->uiTransNo = uiTransNo;
    tree.order.push_back(uiTransNo);
    // The new number is at the back, so the node about to be returned is not the one removed. A
    // pointer handed out earlier for the oldest transaction is invalid from here on.
    if (tree.order.size() > MOST_TRANSACTIONS) {
        auto oldest = tree.nodes.find(tree.order.front());
        FreeClasses(*oldest->second);
        tree.nodes.erase(oldest);
        tree.order.erase(tree.order.begin());
    }
    return node.get();
}
