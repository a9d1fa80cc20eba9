// Command blocks become records of a candidate, with the real store, model and depository.
#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <vector>

#include "platform/database/database.h"
#include "platform/depository/depository.h"
#include "platform/message/message.h"
#include "platform/model/model.h"
#include "platform/model/record.h"
#include "platform/result.h"

namespace
{

// Complex is not among the classes of the model below. It serves only as a class number for
// CMF_IsComplexCmd.
constexpr uint32_t Port = 0x07F01F01, PortAddr = 0x07F01F03, Site = 0x07F01F04, Complex = 0x07F05F05;
constexpr uint16_t Session = 7;

// The tests count on these limits: a cleared mtu falls back to 1500, descr holds 8 characters,
// port has no field 4, and site has the same key field as port, so only the class tells them
// apart.
constexpr char ModelText[] = R"(version 1 "SAMPLE V1R1"
class 0x07F01F01 port script=2
  1 name   str:31 key name
  2 mtu    u16 default=1500
  3 descr  str:8
class 0x07F01F03 portaddr
  1 port   u32 key ref=port
  2 ip     u32
class 0x07F01F04 site
  1 name   str:31 key name
)";

// A command as it comes in a message.
class Command
{
public:
    // The head has 20 bytes: the operation at 0, the length at 2 (written later by Block), the
    // class at 4, and zeros in the rest. Fields follow from byte 20 on.
    Command(uint16_t operation, uint32_t cid) : bytes(20)
    {
        memcpy(&bytes[0], &operation, 2);
        memcpy(&bytes[4], &cid, 4);
    }
    // Appends an 8-byte head and then the value without padding. Text(1, "one") thus adds 8 + 4
    // bytes and makes a fresh command 32 bytes long. The flags go into the upper half of the
    // second number. A null value is fine as long as the length is 0.
    Command &Field(uint16_t fid, uint16_t type, const void *value, uint16_t length, uint8_t flags = 0)
    {
        const uint16_t head[] = {fid, static_cast<uint16_t>(flags << 8), type, length};
        Add(head, sizeof head);
        Add(value, length);
        return *this;
    }
    // The length includes the closing zero, so "one" counts as 4.
    Command &Text(uint16_t fid, const char *text)
    {
        return Field(fid, 25, text, static_cast<uint16_t>(strlen(text) + 1));
    }
    // The value always takes four bytes, even for a u16 field. That is how 70000 can be offered to
    // mtu.
    Command &Number(uint16_t fid, uint32_t value) { return Field(fid, 6, &value, 4); }
    // Flag 32 with no value at all asks for the field to be cleared, which differs from setting it
    // to 0.
    Command &Clear(uint16_t fid) { return Field(fid, 6, nullptr, 0, 32); }
    // The length leaves out the first four bytes, so a block of 32 bytes says 28. It is written
    // here because fields may be added until now. The pointer goes into the vector: it ends with
    // the command, and adding another field may move the bytes.
    const CFG_CFGI_BLOCK *Block()
    {
        uint16_t length = static_cast<uint16_t>(bytes.size() - 4);
        memcpy(&bytes[2], &length, 2);
        return reinterpret_cast<CFG_CFGI_BLOCK *>(bytes.data());
    }

private:
    void Add(const void *data, size_t length)
    {
        auto *from = static_cast<const uint8_t *>(data);
        bytes.insert(bytes.end(), from, from + length);
    }
    std::vector<uint8_t> bytes;
};

class EditTest : public testing::Test
{
protected:
    // The order matters: the model is made from its text first, then the two databases are loaded
    // from the same folder, then the model from the master data. The candidate starts from the
    // running database, so that must exist by then.
    void SetUp() override
    {
        char name[] = "/tmp/editXXXXXX";
        folder = mkdtemp(name);
        ASSERT_EQ(0, PLT_BoardOpen(folder.c_str()));
        std::string source = folder + "/sample.model";
        // The stream is a temporary and closes at the end of the statement, so the text is on disk
        // before PLT_DmMakeModel reads it.
        std::ofstream(source) << ModelText;
        const char *sources[] = {source.c_str()};
        ASSERT_EQ(0u, PLT_DmMakeModel(sources, 1, folder.c_str()));
        ASSERT_EQ(0u, PLT_StoreLoad((folder + "/master").c_str(), "mstdata", &master));
        ASSERT_EQ(0u, PLT_StoreLoad((folder + "/base_config.dat").c_str(), "running", &rdb));
        ASSERT_EQ(0u, DEP_Init(nullptr));
        ASSERT_EQ(0u, PLT_ModelLoad(master));
        CFG_SESSION_CB session{};
        session.usSsnId = Session;
        session.uiRunningConfigDataID = rdb;
        session.uiSyncResDB = session.uiSyncTgtDB = session.uiEditDBID = session.uiEditCDBID = PLT_DB_NONE;
        // The id of the new candidate goes straight into the session, which therefore is inserted
        // only afterwards. Rows reads it back from there.
        ASSERT_EQ(0u, CMF_TPC_BeginCDB(rdb, &session.uiCandidateConfigDataID));
        ASSERT_EQ(0u, DEP_InsertSession(&session));
    }
    // Goes backwards through SetUp: the model is unloaded before the master data it was loaded
    // from is dropped, and the folder goes last.
    void TearDown() override
    {
        MIM_LIB_IdxDestruct();
        DEP_Destroy();
        PLT_ModelUnload();
        CMF_TPC_DropDB("running", 1);
        CMF_TPC_DropDB("mstdata", 1);
        std::filesystem::remove_all(folder);
    }
    // The command is taken by value because the chained calls return a reference to a temporary,
    // and Block still has to write the length. Object 0 means that no object of the depository
    // stands behind the command.
    uint32_t Edit(Command command, uint32_t object = 0)
    {
        return CMF_ConfigObjMsgProcess(nullptr, DEP_GetSessionCB(Session), object, command.Block(), nullptr);
    }
    // The rows of a class in the candidate, in key order.
    std::vector<std::vector<uint8_t>> Rows(uint32_t cid)
    {
        // The class must be in the loaded model, as the result is used without a look. The buffer
        // has room for 100 rows, far more than a test here creates.
        const MIM_CLASS_INFO &info = *MIM_LIB_SearchClassInfoByCid(cid);
        std::vector<uint8_t> bytes(100 * model::RowLength(info));
        CMF_DB_RECBUF buffer{.uiBufLen = static_cast<uint32_t>(bytes.size()), .pucBuf = bytes.data()};
        std::vector<std::vector<uint8_t>> rows;
        // Any result but 0 gives an empty list, the same as a table without rows.
        if (CMF_TPC_SelectAllRec(DEP_GetSessionCB(Session)->uiCandidateConfigDataID, rdb, info.usTblId, nullptr,
                                 nullptr, &buffer) == 0)
            for (uint32_t i = 0; i < buffer.usRecNum; i++)
                rows.emplace_back(&bytes[i * buffer.uiRecLen], &bytes[(i + 1) * buffer.uiRecLen]);
        return rows;
    }
    // A missing row makes at() throw, which fails the test instead of reading past the end. The
    // rows live until the return statement is done, long enough for Number.
    uint32_t Value(uint32_t cid, size_t row, uint32_t fid)
    {
        const MIM_CLASS_INFO &info = *MIM_LIB_SearchClassInfoByCid(cid);
        return model::Row(info, Rows(cid).at(row).data()).Number(*model::FieldOf(info, fid));
    }
    // The walk begins with UINT32_MAX in place of an id and then passes the id of the atom just
    // found, until null comes back. The pointers still belong to the depository.
    std::vector<const DEP_ATOM_CB *> Atoms()
    {
        std::vector<const DEP_ATOM_CB *> atoms;
        for (auto *atom = DEP_AtomDepGetNextAtomCB(Session, UINT32_MAX); atom;
             atom = DEP_AtomDepGetNextAtomCB(Session, atom->uiDimAtomId))
            atoms.push_back(atom);
        return atoms;
    }
    std::string folder;
    uint32_t master = 0, rdb = 0;
};

TEST_F(EditTest, CreatesSetsClearsAndDeletes)
{
    // Four of the commands succeed and four are refused. The refused ones must leave no atom,
    // hence the count of 4 below.
    ASSERT_EQ(0u, Edit(Command(0, Port).Text(1, "one").Number(2, 9000)));
    EXPECT_EQ(PLT_ERR_EXISTS, Edit(Command(0, Port).Text(1, "one")));
    EXPECT_EQ(9000u, Value(Port, 0, 2));
    ASSERT_EQ(0u, Edit(Command(1, Port).Text(1, "one").Number(2, 1400)));
    EXPECT_EQ(1400u, Value(Port, 0, 2));
    ASSERT_EQ(0u, Edit(Command(1, Port).Text(1, "one").Clear(2)));
    EXPECT_EQ(1500u, Value(Port, 0, 2));
    EXPECT_EQ(PLT_ERR_NOT_FOUND, Edit(Command(1, Port).Text(1, "two")));
    EXPECT_EQ(PLT_ERR_ARGUMENT, Edit(Command(1, Port).Number(2, 1400))); // which one?
    ASSERT_EQ(0u, Edit(Command(2, Port).Text(1, "one")));
    EXPECT_TRUE(Rows(Port).empty());
    EXPECT_EQ(PLT_ERR_NOT_FOUND, Edit(Command(2, Port).Text(1, "one")));

    // One atom for each change, all of the same record.
    std::vector<const DEP_ATOM_CB *> atoms = Atoms();
    ASSERT_EQ(4u, atoms.size());
    const uint16_t operations[] = {0, 1, 1, 2};
    // Field 1 is bit 1 and field 2 is bit 2. The create names both, 1 + 2 = 3; the set and the
    // clear report only mtu, 2, though they name the key as well; the delete reports the key, 1.
    const uint8_t changed[] = {3, 2, 2, 1}; // the fields, one bit each
    for (size_t i = 0; i < atoms.size(); i++) {
        EXPECT_EQ(operations[i], model::Load<uint16_t>(atoms[i]->pData));
        EXPECT_EQ(changed[i], atoms[i]->pData[12]) << i;
        EXPECT_EQ(atoms[0]->uiDimMergeId, atoms[i]->uiDimMergeId);
        EXPECT_EQ(i == 0, atoms[i]->pBefore == nullptr);
    }
    // Starts at 1 so that the 0 expected below must have been written by the call.
    uint32_t nothing = 1;
    DEP_SessionIsNullDepository(Session, &nothing);
    EXPECT_EQ(0u, nothing);
}

TEST_F(EditTest, ReferencesMayComeByName)
{
    ASSERT_EQ(0u, Edit(Command(0, Port).Text(1, "one")));
    ASSERT_EQ(0u, Edit(Command(0, Port).Text(1, "two")));
    // A reference by name is a class number followed by the name, sent with type 0xFFFF in place
    // of the number of the row.
    struct __attribute__((packed)) {
        uint32_t cid = Port;
        char name[4] = "two";
    } name;
    ASSERT_EQ(0u, Edit(Command(0, PortAddr).Field(1, 0xFFFF, &name, sizeof name).Number(2, 1)));
    const MIM_CLASS_INFO &port = *MIM_LIB_SearchClassInfoByCid(Port);
    // Rows come in key order, "one" before "two", so row 1 is the port that was named.
    EXPECT_EQ(model::Row(port, Rows(Port)[1].data()).Index(), Value(PortAddr, 0, 1));
    strcpy(name.name, "no");
    EXPECT_NE(0u, Edit(Command(0, PortAddr).Field(1, 0xFFFF, &name, sizeof name)));
    // The assignment inside the call also turns the reference itself to Site. Now the name "no"
    // exists, but in a class that field 1 may not point to.
    ASSERT_EQ(0u, Edit(Command(0, name.cid = Site).Text(1, "no")));
    EXPECT_EQ(0x0080023Du, Edit(Command(0, PortAddr).Field(1, 0xFFFF, &name, sizeof name))) << "not a port";
}

TEST_F(EditTest, BatchFormsConcernAllThatMatch)
{
    for (const char *name : {"a", "b", "c"})
        ASSERT_EQ(0u, Edit(Command(0, Port).Text(1, name).Number(2, *name == 'b' ? 1 : 2)));
    // Operation 6 takes every port with mtu 2, which is "a" and "c", and leaves "b". Three atoms
    // from the creates and two from here make 5.
    ASSERT_EQ(0u, Edit(Command(6, Port).Number(2, 2)));
    ASSERT_EQ(1u, Rows(Port).size());
    EXPECT_EQ(5u, Atoms().size());
    ASSERT_EQ(0u, Edit(Command(32, Port).Text(1, "new").Number(2, 3)));
    EXPECT_EQ(2u, Rows(Port).size());
}

TEST_F(EditTest, WhatDoesNotFitLeavesNothing)
{
    // "much too long" has 13 characters for a field of 8, 70000 is above the 65535 of a u16, and
    // field 4 is not in the class. All three give the same error.
    EXPECT_EQ(0x0080023Du, Edit(Command(0, Port).Text(1, "one").Text(3, "much too long")));
    EXPECT_EQ(0x0080023Du, Edit(Command(0, Port).Text(1, "one").Number(2, 70000)));
    EXPECT_EQ(0x0080023Du, Edit(Command(0, Port).Text(1, "one").Number(4, 1)));
    EXPECT_EQ(PLT_ERR_NOT_FOUND, Edit(Command(0, 0x07F01F0F).Text(1, "one")));
    EXPECT_EQ(PLT_ERR_ARGUMENT, Edit(Command(77, Port).Text(1, "one")));
    // Lets the first allocation fail, then the second, and so on, until the command needs fewer
    // than nth and succeeds. After each failure there must be neither a row nor an atom.
    for (uint32_t nth = 1; nth < 20; nth++) {
        PLT_FailNext(PLT_FAIL_ALLOC, nth);
        bool failed = Edit(Command(0, Port).Text(1, "one")) != 0;
        // Disarmed before the checks, or a failure still pending after a success would hit them.
        PLT_FailNext(PLT_FAIL_ALLOC, 0);
        EXPECT_EQ(failed ? 0u : 1u, Rows(Port).size()) << nth;
        EXPECT_EQ(Rows(Port).size(), Atoms().size()) << nth;
        if (!failed)
            break;
    }
    // Holds only if the loop ended with a success and did not just run out of tries.
    EXPECT_EQ(1u, Rows(Port).size());
}

TEST_F(EditTest, ABatchThatFailsHalfwayLeavesNothing)
{
    for (const char *name : {"a", "b", "c"})
        ASSERT_EQ(0u, Edit(Command(0, Port).Text(1, name).Number(2, 2)));
    const size_t atoms = Atoms().size();
    uint32_t failures = 0;
    // Here a failure may come when some of the three rows are already deleted. They must all be
    // back, with no atom more than before; a success removes three rows and adds three atoms.
    for (uint32_t nth = 1; nth < 100; nth++) {
        PLT_FailNext(PLT_FAIL_ALLOC, nth);
        bool failed = Edit(Command(6, Port).Number(2, 2)) != 0;
        PLT_FailNext(PLT_FAIL_ALLOC, 0);
        EXPECT_EQ(failed ? 3u : 0u, Rows(Port).size()) << nth;
        EXPECT_EQ(failed ? atoms : atoms + 3, Atoms().size()) << nth;
        if (!failed)
            break;
        failures++;
    }
    // Guards against a loop that succeeds almost at once and so has tried hardly any place.
    EXPECT_GT(failures, 3u);
    EXPECT_EQ(0u, Rows(Port).size());
}

TEST_F(EditTest, ObjectsOfTheDepositoryAreWrittenAsTheyStandThere)
{
    uint32_t root = 0;
    DEP_OBJ_ITER *iterator = DEP_ObjIterConstruct(1, 8, DEP_ObjIterInsertObj);
    ASSERT_EQ(0u, DEP_ObjDepInsertObjByRole(Session, 0, 0, nullptr, iterator, &root, nullptr));
    // Puts a command into the depository below the root and returns its object id. Nothing is
    // written to the candidate yet.
    auto insert = [&](Command command) {
        uint32_t object = 0;
        auto *block = reinterpret_cast<const DEP_OBJ_BLOCK *>(command.Block());
        EXPECT_EQ(0u, DEP_ObjDepInsertObjByRole(Session, root, 0, block, nullptr, &object, nullptr));
        return object;
    };
    // Fetches the block as the depository holds it and processes it under its object id, so that
    // the atoms can name the object they came from.
    auto write = [&](uint32_t object) {
        DEP_OBJ_BLOCK *block = nullptr;
        DEP_ObjCBGetThisObj(Session, object, &block, nullptr);
        return CMF_ConfigObjMsgProcess(nullptr, DEP_GetSessionCB(Session), object,
                                       reinterpret_cast<CFG_CFGI_BLOCK *>(block), nullptr);
    };
    ASSERT_EQ(0u, Edit(Command(0, Port).Text(1, "one").Number(2, 9000)));

    // Fields to clear stand beside the command.
    uint32_t object = insert(Command(1, Port).Text(1, "one").Text(3, "new"));
    Command clear = Command(1, Port).Clear(2);
    // usLen leaves out the first four bytes, so they are added again to copy the whole block.
    uint16_t length = static_cast<uint16_t>(clear.Block()->usLen + 4);
    auto *beside = static_cast<DEP_OBJ_BLOCK *>(CMF_MallocInit(nullptr, length, __FILE__, __LINE__));
    memcpy(beside, clear.Block(), length);
    ASSERT_EQ(0u, DEP_ObjCBSetClearFieldObj(Session, object, beside, nullptr));
    ASSERT_EQ(0u, write(object));
    // The command itself sets only descr. That mtu falls from 9000 to 1500 comes from the block
    // beside it.
    EXPECT_EQ(1500u, Value(Port, 0, 2));
    EXPECT_EQ(root, Atoms().back()->uiRootObjId);
    EXPECT_EQ(object, Atoms().back()->uiCmdObjId);

    // What may be missing is removed without a complaint.
    object = insert(Command(2, Port).Text(1, "two"));
    EXPECT_EQ(PLT_ERR_NOT_FOUND, write(object));
    // The same object is written again: without attribute 0x400 the missing port is an error, with
    // it the result is 0.
    DEP_CfgObjSetAttribute(Session, object, 0x400, 1, nullptr);
    EXPECT_EQ(0u, write(object));

    // The class says in which phases a script has to see its objects.
    uint32_t need = 0;
    // The object is a port, and its class says script=2: phase 2 needs the script, phase 1 does
    // not.
    EXPECT_EQ(0u, CMF_IsNeedSptParse(Session, object, 2, &need, nullptr));
    EXPECT_EQ(1u, need);
    EXPECT_EQ(0u, CMF_IsNeedSptParse(Session, object, 1, &need, nullptr));
    EXPECT_EQ(0u, need);
    // 9 is neither of the expected answers, so both 0 and 1 must really be written.
    uint8_t complex = 9;
    EXPECT_EQ(0u, CMF_IsComplexCmd(Command(0, Port).Block(), &complex, nullptr));
    EXPECT_EQ(0, complex);
    EXPECT_EQ(0u, CMF_IsComplexCmd(Command(0, Complex).Block(), &complex, nullptr));
    EXPECT_EQ(1, complex);
}

} // namespace
