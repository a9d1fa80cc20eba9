// The stores behind the candidate data of a session. Only this folder's files include it.
#pragma once
#include <list>
#include <memory>
#include <set>
#include <unordered_map>
#include <vector>

#include "platform/depository/depository.h"

// The objects of one root in the order in which they are processed.
struct DEP_OBJ_ITER {
    explicit DEP_OBJ_ITER(DEP_ITER_INSERT pfnInsert) : insert(pfnInsert), selected(order.end()) {}
    DEP_OBJ_ITER(const DEP_OBJ_ITER &) = delete;
    DEP_OBJ_ITER &operator=(const DEP_OBJ_ITER &) = delete;

    // Behind the object given; 0 or an object that is not in the list: at the end.
    void Insert(uint32_t id, uint32_t behind);
    void Erase(uint32_t id);

    DEP_ITER_INSERT insert;
    uint32_t flags = 0;
    uint32_t priority = 0;
    std::list<uint32_t> order;
    std::unordered_map<uint32_t, std::list<uint32_t>::iterator> places;
    std::list<uint32_t>::iterator selected;
};

namespace dep
{

// A record with its place in the tree, so that deleting a command costs only what is below it.
struct ObjNode : DEP_OBJ_CB {
    ObjNode() : DEP_OBJ_CB{} {}
    ~ObjNode();
    ObjNode(const ObjNode &) = delete;
    ObjNode &operator=(const ObjNode &) = delete;

    ObjNode *father = nullptr;
    ObjNode *firstSon = nullptr, *lastSon = nullptr;
    ObjNode *before = nullptr, *behind = nullptr; // its brothers
    uint32_t index = 0;                           // of the record that it has made
    std::vector<uint32_t> atoms;                  // may still name some that are gone
    std::vector<uint32_t> commands;               // only a root's: by their place in the request; may be gone
};

// The next object of a walk through all that is below `top`, fathers first; null at the end.
ObjNode *NextBelow(const ObjNode *top, const ObjNode *node);

class ObjectTree
{
public:
    ObjectTree() = default;
    ~ObjectTree();
    ObjectTree(const ObjectTree &) = delete;
    ObjectTree &operator=(const ObjectTree &) = delete;

    ObjNode *Find(uint32_t id) const { return id < objects_.size() ? static_cast<ObjNode *>(objects_[id]) : nullptr; }
    ObjNode *AtOrAfter(uint32_t id) const;
    ObjNode *RootOfTransaction(uint32_t transaction) const;
    DEP_OBJ_DEP Table() { return {static_cast<uint32_t>(objects_.size()), objects_.data()}; }

    // Gives the object its number, its place below the father (null: a root) and what it takes
    // over from it.
    ObjNode *Add(std::unique_ptr<ObjNode> object, ObjNode *father);
    void SetTransaction(ObjNode &root, uint32_t transaction);
    // Only an object that has nothing below it.
    void Remove(ObjNode *object);

private:
    std::vector<DEP_OBJ_CB *> objects_{nullptr}; // by number; there is no object 0
    std::unordered_map<uint32_t, uint32_t> transactions_;
};

struct AtomFree {
    void operator()(DEP_ATOM_CB *atom) const;
};
using Atom = std::unique_ptr<DEP_ATOM_CB, AtomFree>;

// The atoms of each object that owns some, in order.
class AtomIndex
{
public:
    void Add(uint32_t owner, uint32_t atom);
    void Remove(uint32_t owner, uint32_t atom);
    void Clear() { entries_.clear(); }
    bool Has(uint32_t owner) const { return Before(owner, UINT32_MAX) != UINT32_MAX; }
    // The nearest one below the number given; 0xFFFFFFFF for none.
    uint32_t Before(uint32_t owner, uint32_t atom) const;

private:
    std::set<std::pair<uint32_t, uint32_t>> entries_;
};

class AtomTable
{
public:
    AtomTable() = default;
    ~AtomTable() { Clear(); }
    AtomTable(const AtomTable &) = delete;
    AtomTable &operator=(const AtomTable &) = delete;

    DEP_ATOM_CB *Find(uint32_t id) const { return id < atoms_.size() ? atoms_[id] : nullptr; }
    DEP_ATOM_DEP Table() { return {static_cast<uint32_t>(atoms_.size()), atoms_.data()}; }
    uint32_t Count() const { return count_; }
    const AtomIndex &ByRoot() const { return roots_; }
    const AtomIndex &ByCommand() const { return commands_; }
    // The atoms that changed the same record, in order.
    std::vector<DEP_ATOM_CB *> OfRecord(uint32_t mergeId) const;

    // Takes the atom when its number is free (0xFFFFFFFF: gives it the next one).
    bool Add(DEP_ATOM_CB *atom);
    Atom Remove(uint32_t id);
    void Clear();

private:
    std::vector<DEP_ATOM_CB *> atoms_;
    uint32_t count_ = 0;
    AtomIndex roots_, commands_;
    std::unordered_map<uint32_t, std::vector<uint32_t>> records_; // may still name some that are gone
};

struct Group : DEP_AGGRE_GROUP {
    Group() : DEP_AGGRE_GROUP{} {}
    std::vector<uint32_t> commands, results;
};

} // namespace dep

struct DEP_CANDIDATE {
    ~DEP_CANDIDATE();

    dep::ObjectTree objects;
    dep::AtomTable atoms;
    std::vector<dep::Atom> rollbackAtoms;
    std::list<dep::Group> groups;
    uint32_t lastTransaction = 0;
    bool lastEditNull = false;
    uint32_t lastCommand = 0;
    uint32_t cursorCommand = 0, cursorCommandBefore = 0;
    MIM_MASTER_ATOM *masterAtoms = nullptr;
    void *exactDeletions = nullptr; // a platform block that the data model may hang here
};
