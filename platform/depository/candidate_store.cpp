/*
 * Holds a session's uncommitted objects and atoms in vectors indexed by number, and the list that
 * gives their order of processing. Removal sets an entry to null and does not shrink the vector,
 * so the next number, taken from its size, is a fresh one. The tables own the memory, while the
 * links between objects only serve walks and removals. The indexes by root and by command must
 * change together with the atom table.
 */
#include "platform/depository/candidate_store.h"

#include <algorithm>
#include <cstdlib>

#include "platform/depository/store.h"
#include "platform/model/model.h"

namespace dep
{

namespace
{
// A peer chooses the numbers of restored atoms; more than this is no session but damage.
constexpr uint32_t MOST_ATOMS = 0x1000000;
} // namespace

ObjNode::~ObjNode()
{
    free(pstBlock);
    free(pstClearBlock);
    delete pstIter;
}

// Goes down first, then to the next brother, climbing until there is one but not past top. With 2
// and 3 below 1 and 4 below 2, the walk from 1 gives 2, 4, 3 and null. A node must still exist
// when its successor is asked for.
ObjNode *NextBelow(const ObjNode *top, const ObjNode *node)
{
    if (node->firstSon)
        return node->firstSon;
    while (node != top && !node->behind)
        node = node->father;
    return node == top ? nullptr : node->behind;
}

ObjectTree::~ObjectTree()
{
    for (DEP_OBJ_CB *object : objects_)
        delete static_cast<ObjNode *>(object);
}

ObjNode *ObjectTree::AtOrAfter(uint32_t id) const
{
    for (size_t place = id; place < objects_.size(); ++place) {
        if (objects_[place])
            return static_cast<ObjNode *>(objects_[place]);
    }
    return nullptr;
}

ObjNode *ObjectTree::RootOfTransaction(uint32_t transaction) const
{
    auto found = transactions_.find(transaction);
    return found == transactions_.end() ? nullptr : Find(found->second);
}

ObjNode *ObjectTree::Add(std::unique_ptr<ObjNode> object, ObjNode *father)
{
    ObjNode *node = object.release();
    node->uiThisObjId = static_cast<uint32_t>(objects_.size());
    objects_.push_back(node);
    if (!father) {
        node->uiRootObjId = node->uiThisObjId;
        return node;
    }
    node->uiRootObjId = father->uiRootObjId;
    node->uiFatherObjId = father->uiThisObjId;
    // A father without a father is a root, so the new object is itself a command. Below root 1,
    // object 2 gets command 2, and object 3 below it inherits 2.
    node->uiCmdObjId = father->father ? father->uiCmdObjId : node->uiThisObjId;
    node->uiTransNum = father->uiTransNum;
    node->uiWellKnownObjId = father->uiWellKnownObjId;
    node->uiIsLeafage = 1;
    father->uiIsLeafage = 0;

    node->father = father;
    node->before = father->lastSon;
    (father->lastSon ? father->lastSon->behind : father->firstSon) = node;
    father->lastSon = node;
    return node;
}

void ObjectTree::SetTransaction(ObjNode &root, uint32_t transaction)
{
    // Another root may have taken over the same number since, and its entry must stay.
    auto old = transactions_.find(root.uiTransNum);
    if (old != transactions_.end() && old->second == root.uiThisObjId)
        transactions_.erase(old);
    root.uiTransNum = transaction;
    transactions_[transaction] = root.uiThisObjId;
}

void ObjectTree::Remove(ObjNode *object)
{
    if (ObjNode *father = object->father) {
        (object->before ? object->before->behind : father->firstSon) = object->behind;
        (object->behind ? object->behind->before : father->lastSon) = object->before;
    } else {
        auto found = transactions_.find(object->uiTransNum);
        if (found != transactions_.end() && found->second == object->uiThisObjId)
            transactions_.erase(found);
    }
    objects_[object->uiThisObjId] = nullptr;
    delete object;
}

void AtomFree::operator()(DEP_ATOM_CB *atom) const
{
    free(atom->pData);
    free(atom->pBefore);
    free(atom);
}

void AtomIndex::Add(uint32_t owner, uint32_t atom)
{
    entries_.emplace_hint(entries_.end(), owner, atom);
}

void AtomIndex::Remove(uint32_t owner, uint32_t atom)
{
    entries_.erase({owner, atom});
}

// Steps back one from the first pair not below {owner, atom}. With {2,0}, {2,5} and {3,1}, owner 2
// below 5 gives 0; owner 3 below 1 lands on {2,5}, another owner's, so there is none.
uint32_t AtomIndex::Before(uint32_t owner, uint32_t atom) const
{
    const auto place = entries_.lower_bound({owner, atom});
    return place == entries_.begin() || std::prev(place)->first != owner ? NONE : std::prev(place)->second;
}

std::vector<DEP_ATOM_CB *> AtomTable::OfRecord(uint32_t mergeId) const
{
    std::vector<DEP_ATOM_CB *> found;
    auto record = records_.find(mergeId);
    if (record == records_.end())
        return found;
    for (uint32_t id : record->second) {
        DEP_ATOM_CB *atom = Find(id);
        // A freed number can be given again to an atom of another record, so the merge number is
        // compared too.
        if (atom && atom->uiDimMergeId == mergeId)
            found.push_back(atom);
    }
    return found;
}

bool AtomTable::Add(DEP_ATOM_CB *atom)
{
    uint32_t id = atom->uiDimAtomId == 0xFFFFFFFF ? static_cast<uint32_t>(atoms_.size()) : atom->uiDimAtomId;
    // Checked before resizing, so that a huge number cannot blow up the table or overflow id + 1.
    if (id >= MOST_ATOMS || Find(id))
        return false;
    // A number from outside may leave null places: 10 in a table of 3 entries makes 11.
    if (id >= atoms_.size())
        atoms_.resize(id + 1);
    atom->uiDimAtomId = id;
    atoms_[id] = atom;
    ++count_;
    roots_.Add(atom->uiRootObjId, id);
    commands_.Add(atom->uiCmdObjId, id);
    records_[atom->uiDimMergeId].push_back(id);
    return true;
}

// The caller owns the result, and dropping it frees the atom. The entry in records_ stays, and
// OfRecord passes over it.
Atom AtomTable::Remove(uint32_t id)
{
    Atom atom(Find(id));
    if (!atom)
        return atom;
    atoms_[id] = nullptr;
    --count_;
    roots_.Remove(atom->uiRootObjId, id);
    commands_.Remove(atom->uiCmdObjId, id);
    return atom;
}

void AtomTable::Clear()
{
    for (DEP_ATOM_CB *atom : atoms_)
        Atom{atom};
    atoms_.clear();
    count_ = 0;
    roots_.Clear();
    commands_.Clear();
    records_.clear();
}

} // namespace dep

void DEP_OBJ_ITER::Insert(uint32_t id, uint32_t behind)
{
    auto found = places.find(behind);
    auto place = order.insert(found == places.end() ? order.end() : std::next(found->second), id);
    places[id] = place;
    if (order.size() == 1)
        selected = place;
}

void DEP_OBJ_ITER::Erase(uint32_t id)
{
    auto found = places.find(id);
    if (found == places.end())
        return;
    // Moved before the erase, which would invalidate it. Erasing the selected 3 from 2, 3, 4
    // selects 2, so the next step reaches 4; erasing a selected first object leaves none selected.
    if (selected == found->second)
        selected = selected == order.begin() ? order.end() : std::prev(selected);
    order.erase(found->second);
    places.erase(found);
}

DEP_CANDIDATE::~DEP_CANDIDATE()
{
    if (masterAtoms)
        MIM_MasterAtom_Clean(masterAtoms);
    free(masterAtoms);
    free(exactDeletions);
}
