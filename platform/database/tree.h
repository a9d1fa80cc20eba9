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
    // is not looked at. The beginning that all keys of a node share stands in it once, and
    // the 8 bytes behind that for each key, so that most comparisons touch no item.
    struct Node {
        static constexpr unsigned MAX_SHARED = 48;
        std::atomic<uint32_t> refs{1};
        uint16_t count = 0;
        uint8_t level, shared = 0;
        char beginning[MAX_SHARED];
        uint64_t head[CAPACITY];
        Item *item[CAPACITY];
        explicit Node(unsigned at) : level(static_cast<uint8_t>(at)) {}
        std::string_view Beginning() const { return {beginning, shared}; }
    };
    struct Branch : Node {
        Node *child[CAPACITY];
        explicit Branch(unsigned at) : Node(at) {}
    };
    struct Place {
        unsigned at;
        bool exact; // the key itself is there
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
        const Node *node = m_root;
        if (!node)
            return nullptr;
        while (node->level)
            node = AsBranch(node)->child[ChildAt(node, key)];
        Place place = Locate(node, key);
        return place.exact ? node->item[place.at] : nullptr;
    }

    // Makes room for one write under that key: a Put or Erase of it that follows at once
    // needs no memory and cannot fail.
    void Reserve(std::string_view key) { LeafFor(key); }

    // Inserts the item, or puts it in the place of the one with the same key.
    void Put(Ref<Item> item)
    {
        Node *leaf = LeafFor(item->Key());
        Place place = Locate(leaf, item->Key());
        if (place.exact) {
            std::exchange(leaf->item[place.at], item.Give())->Release();
            return;
        }
        OpenGap(leaf, place.at);
        Enter(leaf, place.at, item.Give());
        ++m_size;
    }

    // Removes the item with that key; false when there is none.
    bool Erase(std::string_view key)
    {
        if (!Find(key))
            return false;
        Branch *above[MAX_LEVELS];
        unsigned place[MAX_LEVELS];
        unsigned depth = 0;
        Node *node = Own(m_root);
        while (node->level) {
            Branch *branch = AsBranch(node);
            above[depth] = branch;
            place[depth] = ChildAt(branch, key);
            node = Own(branch->child[place[depth]]);
            ++depth;
        }
        CloseGap(node, Locate(node, key).at);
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
            const Node *node = m_root;
            m_node[node->level] = node;
            while (node->level) {
                m_at[node->level] = static_cast<uint8_t>(ChildAt(node, key));
                node = AsBranch(node)->child[m_at[node->level]];
                m_node[node->level] = node;
            }
            Place place = Locate(node, key);
            unsigned at = place.at + (behind && place.exact ? 1 : 0);
            m_at[0] = static_cast<uint8_t>(at);
            m_valid = true;
            if (at == node->count)
                Climb(1);
        }
        // The item here, or null behind the last one.
        const Item *Get() const { return m_valid ? m_node[0]->item[m_at[0]] : nullptr; }
        void Next()
        {
            if (!m_valid)
                return;
            // Items lie anywhere in memory; the ones to come are fetched meanwhile.
            constexpr unsigned AHEAD = 12, LINE = 64;
            if (m_at[0] + AHEAD < m_node[0]->count) {
                auto *ahead = reinterpret_cast<const char *>(m_node[0]->item[m_at[0] + AHEAD]);
                __builtin_prefetch(ahead);
                __builtin_prefetch(ahead + LINE);
            }
            if (++m_at[0] == m_node[0]->count)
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
            m_valid = node && node->count; // a Reserve may have left an empty root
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
    static Branch *AsBranch(Node *node) { return static_cast<Branch *>(node); }
    static const Branch *AsBranch(const Node *node) { return static_cast<const Branch *>(node); }

    static uint64_t Head(std::string_view key, size_t from)
    {
        uint64_t head = 0;
        if (key.size() >= from + sizeof head)
            memcpy(&head, key.data() + from, sizeof head);
        else if (key.size() > from)
            memcpy(&head, key.data() + from, key.size() - from);
        return __builtin_bswap64(head);
    }
    // The first place from `from` on whose key is not below the given one.
    static Place Locate(const Node *node, std::string_view key, unsigned from = 0)
    {
        int side = node->shared ? key.substr(0, node->shared).compare(node->Beginning()) : 0;
        if (side)
            return {side < 0 ? from : node->count, false};
        uint64_t head = Head(key, node->shared);
        unsigned left = node->count - from;
        while (left) {
            unsigned half = left / 2, mid = from + half;
            bool below = node->head[mid] != head ? node->head[mid] < head : node->item[mid]->Key() < key;
            from = below ? mid + 1 : from;
            left = below ? left - half - 1 : half;
        }
        return {from, from < node->count && node->head[from] == head && node->item[from]->Key() == key};
    }
    // The child below which that key belongs.
    static unsigned ChildAt(const Node *branch, std::string_view key)
    {
        Place place = Locate(branch, key, 1);
        return place.exact ? place.at : place.at - 1;
    }
    // Puts an item into a gap.
    static void Enter(Node *node, unsigned at, Item *item)
    {
        node->item[at] = item;
        if (node->count > 1 && item->Key().starts_with(node->Beginning()))
            node->head[at] = Head(item->Key(), node->shared);
        else
            Label(node);
    }
    // Finds out anew what the node's keys share. They are sorted, so the outer two tell. Smaller
    // keys may have come below a branch's first entry since it was made, so that one is left out.
    static void Label(Node *node)
    {
        unsigned lowest = node->level && node->count > 1 ? 1 : 0;
        std::string_view first = node->item[lowest]->Key(), last = node->item[node->count - 1]->Key();
        size_t most = std::min({first.size(), last.size(), size_t{Node::MAX_SHARED}});
        node->shared = static_cast<uint8_t>(std::mismatch(first.begin(), first.begin() + most, last.begin()).first -
                                            first.begin());
        memcpy(node->beginning, first.data(), node->shared);
        for (unsigned i = 0; i < node->count; ++i)
            node->head[i] = Head(node->item[i]->Key(), node->shared);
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
        copy->shared = node->shared;
        memcpy(copy->beginning, node->beginning, node->shared);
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
    Node *LeafFor(std::string_view key)
    {
        if (!m_root)
            m_root = new Node(0);
        Node *node = Own(m_root);
        while (node->level)
            node = Own(AsBranch(node)->child[ChildAt(node, key)]);
        return node->count < CAPACITY ? node : SplitOnTheWay(key);
    }
    Node *SplitOnTheWay(std::string_view key)
    {
        if (m_root->count == CAPACITY) {
            Branch *root = new Branch(m_root->level + 1u);
            root->count = 1;
            root->child[0] = m_root;
            m_root->item[0]->AddRef();
            Enter(root, 0, m_root->item[0]);
            m_root = root;
        }
        Node *node = m_root;
        while (node->level) {
            Branch *branch = AsBranch(node);
            unsigned at = ChildAt(branch, key);
            Node *child = branch->child[at];
            if (child->count == CAPACITY) {
                Split(branch, at, Locate(child, key).at == CAPACITY);
                at = ChildAt(branch, key);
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
        memcpy(upper->item, &full->item[keep], moved * sizeof full->item[0]);
        if (full->level)
            memcpy(AsBranch(upper)->child, &AsBranch(full)->child[keep], moved * sizeof(Node *));
        upper->count = static_cast<uint16_t>(moved);
        full->count = static_cast<uint16_t>(keep);
        Label(upper);
        if (!ascending)
            Label(full);
        OpenGap(branch, at + 1);
        branch->child[at + 1] = upper;
        upper->item[0]->AddRef();
        Enter(branch, at + 1, upper->item[0]);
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
        }
        Label(a);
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
