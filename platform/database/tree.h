// An ordered map from byte strings to shared, unchanging items, kept as a tree of small
// sorted arrays whose nodes are shared between copies.
//
// Copying a tree takes one step, however large it is. After a copy, a change to either
// tree makes new nodes on its own path only, so a snapshot costs nothing until somebody
// writes, and then as much as that write touches. Two trees that come from one another
// are compared by what differs: nodes that both have are skipped whole (Tree::Diff).
//
// An item counts its owners and has a key that never changes:
//   std::string_view Key() const; void AddRef(); void Release();
// A copy may be read on one thread while another copy is written on a second one.
// One tree object belongs to one thread at a time.
#pragma once
#include <algorithm>
#include <atomic>
#include <bit>
#include <cstdint>
#include <cstring>
#include <string_view>
#include <utility>

namespace database
{

// An owner of something that counts its owners.
template <class T> class Ref
{
public:
    Ref() = default;
    explicit Ref(T *owned) : m_item(owned) {}
    static Ref Share(const T *item)
    {
        T *shared = const_cast<T *>(item);
        if (shared)
            shared->AddRef();
        return Ref(shared);
    }
    Ref(const Ref &other) : Ref(Share(other.m_item)) {}
    Ref(Ref &&other) noexcept : m_item(std::exchange(other.m_item, nullptr)) {}
    Ref &operator=(Ref other) noexcept
    {
        std::swap(m_item, other.m_item);
        return *this;
    }
    ~Ref()
    {
        if (m_item)
            m_item->Release();
    }
    T *get() const { return m_item; }
    T *operator->() const { return m_item; }
    T &operator*() const { return *m_item; }
    explicit operator bool() const { return m_item != nullptr; }
    T *Give() { return std::exchange(m_item, nullptr); }

private:
    T *m_item = nullptr;
};

template <class Item> class Tree
{
    static constexpr unsigned CAPACITY = 64;
    static constexpr unsigned MERGE_BELOW = CAPACITY / 4;
    static constexpr unsigned MAX_LEVELS = 12;

    // A branch's entry names a lower bound of the keys below its child; the first entry's
    // is not looked at. The first 8 bytes of each key stand in the node, so that most
    // comparisons touch no item.
    struct Node {
        std::atomic<uint32_t> refs{1};
        uint16_t count = 0;
        uint16_t level;
        uint64_t head[CAPACITY];
        Item *item[CAPACITY];
        explicit Node(uint16_t at) : level(at) {}
    };
    struct Branch : Node {
        Node *child[CAPACITY];
        explicit Branch(uint16_t at) : Node(at) {}
    };

    struct Probe {
        std::string_view key;
        uint64_t head;
        explicit Probe(std::string_view text) : key(text), head(Head(text)) {}
    };

public:
    Tree() = default;
    Tree(const Tree &other) : m_root(other.m_root), m_size(other.m_size)
    {
        if (m_root)
            m_root->refs.fetch_add(1, std::memory_order_relaxed);
    }
    Tree(Tree &&other) noexcept : m_root(std::exchange(other.m_root, nullptr)), m_size(std::exchange(other.m_size, 0))
    {
    }
    Tree &operator=(Tree other) noexcept
    {
        std::swap(m_root, other.m_root);
        std::swap(m_size, other.m_size);
        return *this;
    }
    ~Tree() { Drop(m_root); }

    size_t Size() const { return m_size; }

    // The item with that key, or null. It stays the tree's own.
    const Item *Find(std::string_view key) const
    {
        Probe probe(key);
        const Node *node = m_root;
        if (!node)
            return nullptr;
        while (node->level)
            node = AsBranch(node)->child[ChildAt(node, probe)];
        unsigned at = LowerBound(node, probe);
        return at < node->count && node->head[at] == probe.head && node->item[at]->Key() == key ? node->item[at]
                                                                                                : nullptr;
    }

    // Makes room for one write under that key: a Put or Erase of it that follows at once
    // needs no memory and cannot fail.
    void Reserve(std::string_view key) { LeafFor(Probe(key)); }

    // Inserts the item, or puts it in the place of the one with the same key.
    void Put(Ref<Item> item)
    {
        Probe probe(item->Key());
        Node *leaf = LeafFor(probe);
        unsigned at = LowerBound(leaf, probe);
        if (at < leaf->count && leaf->head[at] == probe.head && leaf->item[at]->Key() == probe.key) {
            std::exchange(leaf->item[at], item.Give())->Release();
            return;
        }
        OpenGap(leaf, at);
        leaf->head[at] = probe.head;
        leaf->item[at] = item.Give();
        ++m_size;
    }

    // Removes the item with that key; false when there is none.
    bool Erase(std::string_view key)
    {
        if (!Find(key))
            return false;
        Probe probe(key);
        Branch *above[MAX_LEVELS];
        unsigned place[MAX_LEVELS];
        unsigned depth = 0;
        Node *node = Own(m_root);
        while (node->level) {
            Branch *branch = AsBranch(node);
            above[depth] = branch;
            place[depth] = ChildAt(branch, probe);
            node = Own(branch->child[place[depth]]);
            ++depth;
        }
        CloseGap(node, LowerBound(node, probe));
        --m_size;
        while (depth--)
            Tidy(above[depth], place[depth]);
        ShrinkRoot();
        return true;
    }

    // A place in the tree, in key order. It holds as long as the tree stays as it is.
    class Cursor
    {
    public:
        explicit Cursor(const Tree &tree) : m_root(tree.m_root) { Descend(m_root); }
        // Stands on the first key that is not below, or when `behind` is set not at, the given one.
        Cursor(const Tree &tree, std::string_view key, bool behind = false) : m_root(tree.m_root)
        {
            if (!m_root)
                return;
            Probe probe(key);
            const Node *node = m_root;
            m_node[node->level] = node;
            while (node->level) {
                m_at[node->level] = static_cast<uint8_t>(ChildAt(node, probe));
                node = AsBranch(node)->child[m_at[node->level]];
                m_node[node->level] = node;
            }
            unsigned at = LowerBound(node, probe);
            if (behind && at < node->count && node->item[at]->Key() == key)
                ++at;
            m_at[0] = static_cast<uint8_t>(at);
            m_valid = true;
            if (at == node->count)
                Climb(1);
        }
        // The item here, or null behind the last one.
        const Item *Get() const { return m_valid ? m_node[0]->item[m_at[0]] : nullptr; }
        void Next()
        {
            if (m_valid && ++m_at[0] == m_node[0]->count)
                Climb(1);
        }
        // Steps both cursors over the largest part that they are about to enter and that
        // their trees share; false when there is none.
        static bool SkipShared(Cursor &a, Cursor &b)
        {
            if (!a.m_valid || !b.m_valid)
                return false;
            int shared = -1;
            unsigned top = std::min(a.m_root->level, b.m_root->level);
            for (unsigned level = 0; level <= top && a.m_at[level] == 0 && b.m_at[level] == 0; ++level)
                if (a.m_node[level] == b.m_node[level])
                    shared = static_cast<int>(level);
            if (shared < 0)
                return false;
            a.Climb(shared + 1);
            b.Climb(shared + 1);
            return true;
        }

    private:
        void Descend(const Node *node)
        {
            m_valid = node != nullptr;
            for (; node; node = node->level ? AsBranch(node)->child[0] : nullptr) {
                m_node[node->level] = node;
                m_at[node->level] = 0;
            }
        }
        // Goes on behind the child in which the cursor stands at that level.
        void Climb(unsigned level)
        {
            while (level <= m_root->level && ++m_at[level] == m_node[level]->count)
                ++level;
            if (level > m_root->level)
                m_valid = false;
            else
                Descend(AsBranch(m_node[level])->child[m_at[level]]);
        }
        const Node *m_root;
        const Node *m_node[MAX_LEVELS];
        uint8_t m_at[MAX_LEVELS];
        bool m_valid = false;
    };

    // Calls visit(before, after) for each key whose items differ, in key order, null where
    // a tree has none, until it answers something else than 0; that is returned. The trees
    // must not change meanwhile. Takes time for what differs, not for what is equal.
    template <class Visit> static uint32_t Diff(const Tree &a, const Tree &b, Visit visit)
    {
        Cursor before(a), after(b);
        while (before.Get() || after.Get()) {
            if (Cursor::SkipShared(before, after))
                continue;
            const Item *left = before.Get(), *right = after.Get();
            int order = !left ? 1 : !right ? -1 : left == right ? 0 : left->Key().compare(right->Key());
            uint32_t result = left == right ? 0 : visit(order <= 0 ? left : nullptr, order >= 0 ? right : nullptr);
            if (result)
                return result;
            if (order <= 0)
                before.Next();
            if (order >= 0)
                after.Next();
        }
        return 0;
    }

private:
    static uint64_t Head(std::string_view key)
    {
        uint64_t head = 0;
        memcpy(&head, key.data(), std::min<size_t>(key.size(), sizeof head));
        return __builtin_bswap64(head);
    }
    static Branch *AsBranch(Node *node) { return static_cast<Branch *>(node); }
    static const Branch *AsBranch(const Node *node) { return static_cast<const Branch *>(node); }

    // The first place from `from` on whose key is not below the wanted one.
    static unsigned LowerBound(const Node *node, const Probe &probe, unsigned from = 0)
    {
        unsigned left = node->count - from;
        while (left) {
            unsigned half = left / 2, mid = from + half;
            bool below =
                node->head[mid] != probe.head ? node->head[mid] < probe.head : node->item[mid]->Key() < probe.key;
            from = below ? mid + 1 : from;
            left = below ? left - half - 1 : half;
        }
        return from;
    }
    // The child below which that key belongs.
    static unsigned ChildAt(const Node *branch, const Probe &probe)
    {
        unsigned at = LowerBound(branch, probe, 1);
        bool exact = at < branch->count && branch->head[at] == probe.head && branch->item[at]->Key() == probe.key;
        return exact ? at : at - 1;
    }

    static void Drop(Node *node)
    {
        if (!node || node->refs.fetch_sub(1, std::memory_order_acq_rel) != 1)
            return;
        for (unsigned i = 0; i < node->count; ++i)
            node->item[i]->Release();
        if (!node->level) {
            delete node;
            return;
        }
        Branch *branch = AsBranch(node);
        for (unsigned i = 0; i < branch->count; ++i)
            Drop(branch->child[i]);
        delete branch;
    }

    // The node in that place, copied first when another tree has it too.
    static Node *Own(Node *&place)
    {
        Node *node = place;
        if (node->refs.load(std::memory_order_acquire) == 1)
            return node;
        Node *copy = node->level ? new Branch(node->level) : new Node(0);
        CopyEntries(copy, 0, node, 0, node->count);
        copy->count = node->count;
        place = copy;
        Drop(node);
        return copy;
    }
    static void CopyEntries(Node *to, unsigned at, const Node *from, unsigned first, unsigned count)
    {
        for (unsigned i = 0; i < count; ++i) {
            to->head[at + i] = from->head[first + i];
            to->item[at + i] = from->item[first + i];
            to->item[at + i]->AddRef();
            if (to->level) {
                Node *child = AsBranch(from)->child[first + i];
                child->refs.fetch_add(1, std::memory_order_relaxed);
                AsBranch(to)->child[at + i] = child;
            }
        }
    }
    static void OpenGap(Node *node, unsigned at)
    {
        unsigned behind = node->count - at;
        memmove(&node->head[at + 1], &node->head[at], behind * sizeof node->head[0]);
        memmove(&node->item[at + 1], &node->item[at], behind * sizeof node->item[0]);
        if (node->level)
            memmove(&AsBranch(node)->child[at + 1], &AsBranch(node)->child[at], behind * sizeof(Node *));
        ++node->count;
    }
    static void CloseGap(Node *node, unsigned at)
    {
        Item *item = node->item[at];
        Node *child = node->level ? AsBranch(node)->child[at] : nullptr;
        unsigned behind = --node->count - at;
        memmove(&node->head[at], &node->head[at + 1], behind * sizeof node->head[0]);
        memmove(&node->item[at], &node->item[at + 1], behind * sizeof node->item[0]);
        if (node->level)
            memmove(&AsBranch(node)->child[at], &AsBranch(node)->child[at + 1], behind * sizeof(Node *));
        item->Release();
        Drop(child);
    }

    // The leaf for a key, with room for one more item, all on the way to it this tree's own.
    Node *LeafFor(const Probe &probe)
    {
        if (!m_root)
            m_root = new Node(0);
        Node *node = Own(m_root);
        while (node->level)
            node = Own(AsBranch(node)->child[ChildAt(node, probe)]);
        return node->count < CAPACITY ? node : SplitOnTheWay(probe);
    }
    Node *SplitOnTheWay(const Probe &probe)
    {
        if (m_root->count == CAPACITY) {
            Branch *root = new Branch(static_cast<uint16_t>(m_root->level + 1));
            root->count = 1;
            root->head[0] = m_root->head[0];
            root->item[0] = m_root->item[0];
            root->item[0]->AddRef();
            root->child[0] = m_root;
            m_root = root;
        }
        Node *node = m_root;
        while (node->level) {
            Branch *branch = AsBranch(node);
            unsigned at = ChildAt(branch, probe);
            Node *child = branch->child[at];
            if (child->count == CAPACITY) {
                Split(branch, at, LowerBound(child, probe) == CAPACITY);
                at = ChildAt(branch, probe);
            }
            node = branch->child[at];
        }
        return node;
    }
    // Moves the upper part of a full child into a new one behind it. Keys that come in
    // ascending order leave full nodes behind them.
    static void Split(Branch *branch, unsigned at, bool ascending)
    {
        Node *full = branch->child[at];
        Node *upper = full->level ? new Branch(full->level) : new Node(0);
        unsigned keep = ascending ? CAPACITY - 1 : CAPACITY / 2, moved = CAPACITY - keep;
        memcpy(upper->head, &full->head[keep], moved * sizeof full->head[0]);
        memcpy(upper->item, &full->item[keep], moved * sizeof full->item[0]);
        if (full->level)
            memcpy(AsBranch(upper)->child, &AsBranch(full)->child[keep], moved * sizeof(Node *));
        upper->count = static_cast<uint16_t>(moved);
        full->count = static_cast<uint16_t>(keep);
        OpenGap(branch, at + 1);
        branch->head[at + 1] = upper->head[0];
        branch->item[at + 1] = upper->item[0];
        branch->item[at + 1]->AddRef();
        branch->child[at + 1] = upper;
    }

    // After a removal below that child: drops it when it is empty, joins it with a
    // neighbour when both are small. Needs no memory, so an erase that began ends well.
    static void Tidy(Branch *branch, unsigned at)
    {
        Node *child = branch->child[at];
        if (child->count == 0) {
            CloseGap(branch, at);
            return;
        }
        if (child->count >= MERGE_BELOW || branch->count < 2)
            return;
        unsigned left = at ? at - 1 : 0;
        Node *a = branch->child[left], *b = branch->child[left + 1];
        if (a->count + b->count > CAPACITY * 3 / 4 || a->refs.load(std::memory_order_acquire) != 1)
            return;
        unsigned end = a->count;
        CopyEntries(a, end, b, 0, b->count);
        a->count = static_cast<uint16_t>(end + b->count);
        if (a->level) {
            a->item[end]->Release();
            a->item[end] = branch->item[left + 1];
            a->item[end]->AddRef();
            a->head[end] = branch->head[left + 1];
        }
        CloseGap(branch, left + 1);
    }
    void ShrinkRoot()
    {
        while (m_root && m_root->count < 2 && (m_root->level || !m_root->count)) {
            Node *old = m_root;
            m_root = old->count ? AsBranch(old)->child[0] : nullptr;
            if (m_root)
                m_root->refs.fetch_add(1, std::memory_order_relaxed);
            Drop(old);
        }
    }

    Node *m_root = nullptr;
    size_t m_size = 0;
};

} // namespace database
