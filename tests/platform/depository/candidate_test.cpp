// What an edit leaves behind: objects in their order, atoms that a rollback takes back.
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "platform/depository/depository.h"

namespace
{

constexpr uint32_t NOT_FOUND = 0x202A0056;
// Stands for no atom: it asks for the next free number on insertion, and starts and ends a walk
// over atoms.
constexpr uint32_t NO_ATOM = 0xFFFFFFFF;
constexpr uint16_t SSN = 5;

class Candidate : public testing::Test
{
protected:
    void SetUp() override
    {
        ASSERT_EQ(DEP_Init(nullptr), 0u);
        CFG_SESSION_CB block{};
        // SSN + 1 is an int, and the list needs one type for both numbers.
        for (uint16_t id : {SSN, uint16_t(SSN + 1)}) {
            block.usSsnId = id;
            ASSERT_EQ(DEP_InsertSession(&block), 0u);
        }
    }
    void TearDown() override { DEP_Destroy(); }

    // Adds a request: an object without a father, with the iterator that keeps the order of the
    // objects below it. With flag 1, new objects go to the end of that order instead of behind
    // their father's.
    static uint32_t Root(uint32_t transaction, uint32_t flag = 0)
    {
        DEP_OBJ_ITER *iterator = DEP_ObjIterConstruct(1, 8, DEP_ObjIterInsertObj);
        if (flag)
            DEP_ObjIterBitFlagSet(iterator, flag);
        uint32_t id;
        EXPECT_EQ(DEP_ObjDepInsertObjByRole(SSN, 0, 0, nullptr, iterator, &id, nullptr), 0u);
        EXPECT_EQ(DEP_ObjCBSetTransNum(SSN, id, transaction, nullptr), 0u);
        return id;
    }

    // Adds an object with a block of length 16, which carries no fields. An object directly below
    // a root is a command, and what lies deeper belongs to that command.
    static uint32_t Below(uint32_t father, uint32_t classId = 0x100)
    {
        DEP_OBJ_BLOCK block{1, 16, classId, 0, 0, 0, {}, 0, 0};
        uint32_t id;
        EXPECT_EQ(DEP_ObjDepInsertObjByRole(SSN, father, 0, &block, nullptr, &id, nullptr), 0u);
        return id;
    }

    // Records a change made by an object. An accepted atom belongs to the session, so the tests
    // free just the ones that are refused.
    static uint32_t Atom(uint32_t object, uint32_t record = 1)
    {
        auto *atom = static_cast<DEP_ATOM_CB *>(calloc(1, sizeof(DEP_ATOM_CB)));
        // Root and command are taken from the object tree, so that the change can later be found
        // by either.
        atom->uiRootObjId = DEP_ObjGetRootObjId(nullptr, SSN, object);
        atom->uiFatherObjId = object;
        atom->uiCmdObjId = DEP_ObjGetCmdObjId(nullptr, SSN, object);
        atom->uiDimAtomId = NO_ATOM;
        atom->uiDimMergeId = record;
        atom->pData = static_cast<uint8_t *>(calloc(1, 24));
        EXPECT_EQ(DEP_AtomDepInsertAtomCB(SSN, atom, nullptr), 0u);
        return atom->uiDimAtomId;
    }

    static std::vector<uint32_t> Order(uint32_t root)
    {
        DEP_OBJ_ITER *iterator = DEP_ObjCBGetThisObjIG(SSN, root, nullptr);
        std::vector<uint32_t> order;
        for (uint32_t id = DEP_ObjIterFirst(iterator); id; id = DEP_ObjIterNext(iterator, id))
            order.push_back(id);
        return order;
    }

    // Collects the atoms that a rollback would visit, newest first. In these tests kind 0 goes by
    // root, 1 by command, 8 by group and 9 by batch.
    static std::vector<uint32_t> Undo(uint32_t kind, uint32_t object, const DEP_AGGRE_GROUP *group = nullptr)
    {
        std::vector<uint32_t> undone;
        // Starting without an atom means starting behind the newest; each call then continues from
        // the number it gave before.
        uint32_t atom = NO_ATOM;
        while (DEP_AtomDepGetPrevDimAtomByKey(SSN, atom, kind, object, group, &atom) == 0)
            undone.push_back(atom);
        // The end of the walk must set the number back, not leave the last one standing.
        EXPECT_EQ(atom, NO_ATOM);
        return undone;
    }

    static bool IsEmpty(uint16_t session = SSN)
    {
        // 9 is neither answer, so a call that sets nothing does not pass as empty.
        uint32_t empty = 9;
        EXPECT_EQ(DEP_SessionIsNullDepository(session, &empty), 0u);
        return empty == 1;
    }
};

// New objects come right behind their father's others, and a selection never goes back: an
// edit that goes on starts with the first new object.
TEST_F(Candidate, ProcessesObjectsDepthFirstAndGoesOnBehindTheLast)
{
    uint32_t root = Root(77);
    uint32_t a = Below(root), b = Below(root);
    // Asked for b, this gives the iterator of the root above it.
    DEP_OBJ_ITER *order = DEP_ObjCBGetThisObjIG(SSN, b, nullptr);
    EXPECT_EQ(DEP_ObjIterSelectThis(order), root);
    EXPECT_EQ(DEP_ObjIterSelectNext(order), a);
    // a is selected already, and its new objects still have to come before b. a11 is made after a2
    // but goes right behind its father a1.
    uint32_t a1 = Below(a), a2 = Below(a), a11 = Below(a1);
    EXPECT_EQ(Order(root), (std::vector<uint32_t>{root, a, a1, a11, a2, b}));
    for (uint32_t next : {a1, a11, a2, b, 0u})
        EXPECT_EQ(DEP_ObjIterSelectNext(order), next);
    // Reaching the end returned 0 but left the selection on b, which is why c, added next, is
    // found as its successor.
    EXPECT_EQ(DEP_ObjIterSelectThis(order), b);
    uint32_t c = Below(root);
    EXPECT_EQ(DEP_ObjIterSelectNext(order), c);

    DEP_OBJ_CB record;
    ASSERT_EQ(DEP_ObjCBGetThisObjRec(SSN, a11, &record, nullptr), 0u);
    EXPECT_EQ(record.uiRootObjId, root);
    // The command is a, the object directly below the root, and not the father a1.
    EXPECT_EQ(record.uiCmdObjId, a);
    // The number was set at the root and is passed down to the objects below.
    EXPECT_EQ(record.uiTransNum, 77u);
    EXPECT_TRUE(record.uiIsLeafage);
    EXPECT_FALSE(DEP_ObjIsLeaf(nullptr, SSN, a1));

    // The selected command goes away with all below it: its neighbour before is selected.
    EXPECT_EQ(DEP_ObjDepDeleteObjTree(SSN, 1, c, nullptr, nullptr, nullptr), 0u);
    EXPECT_EQ(DEP_ObjIterSelectThis(order), b);

    uint32_t appended = Root(78, 1);
    uint32_t d = Below(appended), e = Below(appended), d1 = Below(d);
    // d1 comes last although its father is d, because this root appends.
    EXPECT_EQ(Order(appended), (std::vector<uint32_t>{appended, d, e, d1}));
}

TEST_F(Candidate, TakesBackWhatACommandAGroupOrABatchChanged)
{
    uint32_t root = Root(1);
    uint32_t a = Below(root), b = Below(root), batch = Below(root);
    DEP_SetObjCBWellKnowFlag(SSN, batch, nullptr);
    uint32_t part = Below(batch);
    // Braces are evaluated from left to right, so the numbers are 0 for a, 1 for b, 2 below a, 3
    // for part and 4 for b again.
    uint32_t atoms[] = {Atom(a), Atom(b), Atom(Below(a)), Atom(part), Atom(b)};
    EXPECT_EQ(atoms[0], 0u);
    EXPECT_EQ(Undo(0, root), (std::vector<uint32_t>{4, 3, 2, 1, 0}));
    // The command's own change and the one made below it, without those of b.
    EXPECT_EQ(Undo(1, a), (std::vector<uint32_t>{2, 0}));
    EXPECT_EQ(Undo(9, batch), (std::vector<uint32_t>{3}));

    DEP_AGGRE_GROUP *group = DEP_AggreBlockNewCmdIdGroup(SSN);
    // a is given twice but counts once: b is still the group's last command below.
    for (uint32_t command : {a, b, a})
        DEP_AggreBlockInsertCmdId(group, command);
    // The changes of a and b together, again newest first; 3 belongs to the batch and is left out.
    EXPECT_EQ(Undo(8, a, group), (std::vector<uint32_t>{4, 2, 1, 0}));
    EXPECT_EQ(DEP_AggreBlockSearchCmdIdGroup(SSN, b), group);
    EXPECT_EQ(DEP_AggreBlockSearchCmdIdGroup(SSN, batch), nullptr);
    EXPECT_TRUE(DEP_IsLastAggreBlock(group, b));

    // Removing missing data fails only when none of the group's data existed.
    DEP_AggreBlockInsertRetCode(group, a, 16);
    // Only a has a code so far, and one missing record does not make the group fail.
    EXPECT_EQ(DEP_CalcAggreBlockRetCode(group), 0u);
    DEP_AggreBlockInsertRetCode(group, b, 16);
    DEP_AggreBlockInsertRetCode(group, b, 0);
    // Both commands have 16 now. The 0 reported for b after its 16 does not take it back.
    EXPECT_EQ(DEP_CalcAggreBlockRetCode(group), 16u);

    DEP_SetSessionLastCmdObjId(SSN, b);
    // Deletes a and b with their objects and four atoms, which leaves atom 3. The last command was
    // b, so it is reset to 0.
    EXPECT_EQ(DEP_ObjDepDeleteObjTree(SSN, 2, a, group, nullptr, nullptr), 0u);
    EXPECT_EQ(DEP_GetSessionLastCmdObjId(SSN), 0u);
    EXPECT_EQ(DEP_SessionGetAtomNum(SSN), 1u);
    EXPECT_FALSE(IsEmpty());
    VEC_VECTOR *deleted = VEC_VectorInit_F(32, __FILE__, __LINE__);
    EXPECT_EQ(DEP_ObjDepDeleteObjTree(SSN, 3, batch, nullptr, deleted, nullptr), 0u);
    // The batch itself and the part below it.
    EXPECT_EQ(deleted->uiActive, 2u);
    VEC_VectorFree_F(deleted, __FILE__, __LINE__);
    // The root is still there: a session counts as empty when it has no atoms, even if it has
    // objects.
    EXPECT_TRUE(IsEmpty());
    EXPECT_EQ(Order(root), (std::vector<uint32_t>{root}));
}

TEST_F(Candidate, FinishesAnObjectThatAScriptReplaced)
{
    uint32_t root = Root(1), command = Below(root);
    uint32_t state, flag, next, hasLeaf;
    uint8_t finished;
    DEP_ObjCBSetThisObjState(SSN, command, 4, nullptr);
    // The command has nothing below it yet, which is what hasLeaf reports; after the first object
    // below it the answer is 1.
    DEP_ObjDepSetAllLeafObjAttribute(SSN, command, 0x2, &hasLeaf, nullptr);
    EXPECT_EQ(hasLeaf, 0u);

    Below(command);
    DEP_ObjDepSetAllLeafObjAttribute(SSN, command, 0x2, &hasLeaf, nullptr);
    EXPECT_EQ(hasLeaf, 1u);
    // With 0x40 the command just gets the attribute: it keeps its state 4 and is not finished.
    EXPECT_EQ(DEP_SessionProcessObjAfterExecSpt(SSN, command, 0x40, &state, &flag, &finished, &next, nullptr), 0u);
    EXPECT_EQ(state, 4u);
    EXPECT_EQ(finished, 0);
    EXPECT_TRUE(DEP_CfgObjChkAttribute(nullptr, SSN, command, 0x40));

    uint32_t replacement = Below(command);
    // With 0x100 the command is finished in state 9, and the work goes on at the object added
    // last, not at the first one below it.
    EXPECT_EQ(DEP_SessionProcessObjAfterExecSpt(SSN, command, 0x100, &state, &flag, &finished, &next, nullptr), 0u);
    EXPECT_EQ(state, 9u);
    EXPECT_EQ(flag, 1u);
    EXPECT_EQ(finished, 1);
    EXPECT_EQ(next, replacement);
}

TEST_F(Candidate, RefusesBlocksThatEndInsideAField)
{
    struct {
        // Length 28 is a bare block of 16 plus the 12 bytes of field. In field, the 4 is the size
        // of the data behind it: 0x1234 and 0, two bytes each.
        DEP_OBJ_BLOCK head;
        uint16_t field[6];
    } block{{0, 28, 0x100, 0, 1, 0, {}, 0, 0}, {1, 0, 6, 4, 0x1234, 0}};
    uint32_t root = Root(1), id;
    // Reads block at the time of the call, so the changes below take effect, and leaves the result
    // in id.
    auto insert = [&] { return DEP_ObjDepInsertObjByRole(SSN, root, 0, &block.head, nullptr, &id, nullptr); };
    EXPECT_EQ(insert(), 0u);
    DEP_OBJ_BLOCK *copy;
    ASSERT_EQ(DEP_ObjCBGetThisObj(SSN, id, &copy, nullptr), 0u);
    EXPECT_EQ(memcmp(copy, &block, 32), 0);

    // 5 bytes of data would end one byte behind the block.
    block.field[3] = 5;
    EXPECT_EQ(insert(), 0x00800211u);
    EXPECT_EQ(id, 0u);
    // One less than a block without any fields.
    block.head.usLength = 15;
    EXPECT_EQ(insert(), 0x00800211u);
    // Root passes no block, so there is none to give back.
    EXPECT_EQ(DEP_ObjCBGetThisObj(SSN, root, &copy, nullptr), NOT_FOUND);
}

TEST_F(Candidate, KeepsTheMastersNumbersOnTheStandby)
{
    DEP_ATOM_CB *atom[3];
    // Numbers that are given are kept. The second 7 is taken already, and the third number is
    // refused as well.
    uint32_t numbers[] = {7, 7, 0xF0000000};
    for (int i = 0; i < 3; ++i) {
        atom[i] = static_cast<DEP_ATOM_CB *>(calloc(1, sizeof(DEP_ATOM_CB)));
        atom[i]->uiDimAtomId = numbers[i];
        EXPECT_EQ(DEP_AtomDepInsertAtomCB(SSN, atom[i], nullptr), i == 0 ? 0u : 0x00800211u);
    }
    // The refused atoms still belong to the caller.
    free(atom[1]);
    free(atom[2]);
    DEP_ATOM_DEP table;
    ASSERT_EQ(DEP_SessionGetAtomDep(SSN, &table), 0u);
    // The table is indexed by number, so atom 7 needs 8 places, and 0 to 6 stay empty.
    EXPECT_EQ(table.uiAtomNum, 8u);
    EXPECT_EQ(table.ppstAtom[6], nullptr);
    EXPECT_EQ(DEP_AtomDepGetNextAtomCB(SSN, NO_ATOM), atom[0]);
    EXPECT_EQ(DEP_AtomDepGetNextAtomCB(SSN, 7), nullptr);
    EXPECT_EQ(DEP_GetSessionCB(SSN)->uiMaxAtomId, 7u);

    // The same atom changes tables and keeps its number. The session counts as empty from here on,
    // though the atom still exists until the rollback table is cleared.
    ASSERT_EQ(DEP_MoveAtomCBToRollbackAtomDep(SSN, 7), 0u);
    EXPECT_TRUE(DEP_SessionExistRollBackAtomDep(SSN));
    EXPECT_TRUE(IsEmpty());
    EXPECT_EQ(atom[0]->uiDimAtomId, 7u);
    DEP_SessionClearRollBackAtomDep(SSN);
    EXPECT_FALSE(DEP_SessionExistRollBackAtomDep(SSN));
}

TEST_F(Candidate, NamesTheRequestsThatChangedARecord)
{
    uint32_t first = Root(0x111), second = Root(0x222);
    uint32_t a = Below(first), b = Below(second), c = Below(second);
    DEP_ObjCBSetCmdSeqAndFartherBlockNo(SSN, c, 1, 0, nullptr);
    // Record 40 is changed once under 0x111 and twice under 0x222, so two numbers are expected and
    // not three.
    for (uint32_t object : {a, b, b})
        Atom(object, 40);
    Atom(c, 41);
    uint32_t numbers[4], count;
    EXPECT_EQ(DEP_AtomCBGetCmdTransNum(SSN, 40, numbers, 4, &count), 0u);
    ASSERT_EQ(count, 2u);
    EXPECT_EQ(numbers[0], 0x111u);
    EXPECT_EQ(numbers[1], 0x222u);
    EXPECT_EQ(DEP_AtomCBGetCmdTransNum(SSN, 42, numbers, 4, &count), NOT_FOUND);
    uint16_t position;
    EXPECT_EQ(DEP_SessionGetCmdObjSeqByDimMergeID(SSN, 41, &position), 0u);
    // c was given sequence 1 above, and the position expected for its record is 2.
    EXPECT_EQ(position, 2u);

    uint32_t root;
    EXPECT_EQ(DEP_ObjDepGetFatherIdByTransNum(SSN, 0x222, &root, nullptr), 0u);
    EXPECT_EQ(root, second);
    EXPECT_EQ(DEP_ObjDepDeleteObjTree(SSN, 0, second, nullptr, nullptr, nullptr), 0u);
    // With the request deleted the search still succeeds and gives 0 for no object.
    EXPECT_EQ(DEP_ObjDepGetFatherIdByTransNum(SSN, 0x222, &root, nullptr), 0u);
    EXPECT_EQ(root, 0u);
    // The last number is remembered even though its objects are gone.
    EXPECT_TRUE(DEP_ObjDepIsLastTransNum(SSN, 0x222));
    EXPECT_FALSE(DEP_ObjDepIsLastTransNum(SSN, 0x111));
}

// Whatever allocation fails, the edit is there whole or its step is refused.
TEST_F(Candidate, LosesNothingWhenMemoryIsShort)
{
    constexpr uint32_t NO_MEMORY = 0x00800212;
    DEP_OBJ_BLOCK block{1, 16, 0x100, 0, 0, 0, {}, 0, 0};
    uint32_t refused = 0;
    for (uint32_t nth = 1; nth <= 6; ++nth) {
        PLT_FailNext(PLT_FAIL_ALLOC, nth);
        // Starts as out of memory, for the case that not even the iterator can be made.
        uint32_t root = 0, command = 0, ret = NO_MEMORY;
        DEP_OBJ_ITER *iterator = DEP_ObjIterConstruct(1, 8, DEP_ObjIterInsertObj);
        if (iterator)
            ret = DEP_ObjDepInsertObjByRole(SSN, 0, 0, nullptr, iterator, &root, nullptr);
        if (ret == 0)
            ret = DEP_ObjDepInsertObjByRole(SSN, root, 0, &block, nullptr, &command, nullptr);
        EXPECT_TRUE(ret == 0 || ret == NO_MEMORY) << std::hex << ret;
        // A refused step must leave the number at 0, so the caller never holds one for an object
        // that does not exist.
        EXPECT_EQ(ret == 0, command != 0);
        refused += ret != 0;
        if (root) {
            // If the command was refused, the root must stand alone in its order, without a trace
            // of the command.
            EXPECT_EQ(Order(root).size(), command ? 2u : 1u);
        }
    }
    // The failure hits one of the steps for nth 1 to 4; for 5 and 6 the edit gets through.
    EXPECT_EQ(refused, 4u);
    // The last failure has not been used up, so it is taken back before it can hit another test.
    PLT_FailNext(PLT_FAIL_ALLOC, 0);
}

TEST_F(Candidate, MovesToAnotherSessionWhole)
{
    Atom(Below(Root(1)));
    ASSERT_EQ(DEP_SessionTransferDepository(SSN, SSN + 1), 0u);
    EXPECT_TRUE(IsEmpty());
    EXPECT_FALSE(IsEmpty(SSN + 1));
    // The root was 1 and the object below it 2. The count moves along with them, and the old
    // session starts again at 1.
    EXPECT_EQ(DEP_GetSessionCB(SSN + 1)->uiMaxObjId, 2u);
    EXPECT_EQ(DEP_GetSessionCB(SSN)->uiMaxObjId, 0u);
    EXPECT_EQ(Root(2), 1u);
    DEP_SessionClearDepositoryWithLock(SSN + 1);
    EXPECT_TRUE(IsEmpty(SSN + 1));
    uint32_t empty;
    // No session has this number, which is an error and not an empty session.
    EXPECT_EQ(DEP_SessionIsNullDepository(0xFFFF, &empty), 0x00800217u);
}

} // namespace
