// Deleting what others refer to, and whether an edit left anything to commit.
#include "board_test.h"
#include "platform/message/message.h"
#include "platform/model/command_block.h"

namespace
{

// Works in the candidate database of an open session. Objects are put there directly, then the
// model is asked about a delete, and the tests look at the answer, the remaining rows and the
// atoms.
class RelationTest : public BoardTest
{
protected:
    // Asks the model about a delete of the object that the row names, as the object writer does.
    uint32_t Ask(uint16_t session, const model::NewRow &row, bool &handled)
    {
        std::vector<uint8_t> command = model::DeleteCommand(row.View());
        MIM_REL_REQ request{};
        request.usSessionId = session;
        request.uiCdbId = CandidateOf(session);
        request.uiRdbId = rdb;
        DEP_GetSessionPubInfo(session, &request.stPub);
        // Neither 0 nor 1, so a call that leaves it alone counts as not handled.
        uint8_t done = 9;
        uint32_t ret =
            MIM_LIB_ProcessClassRelAction(&request, row.View().Class().uiCid, command.data(), &done, nullptr);
        // Handled means that the model has deleted the object itself. Otherwise a result of 0 only
        // permits the delete, and the writer still has to carry it out.
        handled = done == 1;
        activeVs = request.stPub.uiActVr;
        return ret;
    }
    // Creates and writes an object with its name in field 1. Field 2 takes the index of the object
    // it belongs to, as a member does with its bundle, or 0. A failed write is only noted with
    // EXPECT, because ASSERT cannot be used in a function that returns a value.
    model::NewRow Named(uint16_t session, uint32_t cid, const char *name, uint32_t refers = 0)
    {
        model::NewRow row = NewObject(session, cid);
        row.SetText(1, name);
        row.SetNumber(2, refers);
        EXPECT_EQ(0u, Write(session, row));
        return row;
    }
    // Counts the rows of a class as the session sees them, its candidate on top of the running
    // database. The count stays 0 if the call fails.
    uint32_t Count(uint16_t session, uint32_t cid)
    {
        uint32_t count = 0;
        CMF_TPC_CountMatchingRecs(CandidateOf(session), rdb, ClassOf(cid).usTblId, nullptr, &count);
        return count;
    }
    uint32_t activeVs = 0;
};

TEST_F(RelationTest, RefusesToDeleteWhatIsStillUsed)
{
    uint16_t session = Open(40);
    model::NewRow port = Named(session, PORT, "port2"), address = NewObject(session, PORTADDR);
    address.SetNumber(1, port.View().Index());
    ASSERT_EQ(0u, Write(session, address));
    // Starts with the opposite of what is expected, so that the answer must come from Ask.
    bool handled = true;
    EXPECT_EQ(0x801530u, Ask(session, port, handled));
    EXPECT_FALSE(handled);
    // No condition, so it removes every port address in the candidate. With the reference gone,
    // the same question is now answered with 0.
    CMF_TPC_DeleteRec(CandidateOf(session), rdb, ClassOf(PORTADDR).usTblId, nullptr, nullptr);
    EXPECT_EQ(0u, Ask(session, port, handled));
    EXPECT_FALSE(handled) << "the writer deletes it";
}

TEST_F(RelationTest, DeletesWhatBelongsToAnObjectWithAnAtomForEach)
{
    uint16_t session = Open(40);
    model::NewRow bundle = Named(session, BUNDLE, "b"), other = Named(session, BUNDLE, "c");
    for (const char *name : {"m1", "m2", "m3"})
        Named(session, MEMBER, name, bundle.View().Index());
    Named(session, MEMBER, "stays", other.View().Index());
    bool handled = false;
    ASSERT_EQ(0u, Ask(session, bundle, handled));
    EXPECT_TRUE(handled);
    EXPECT_EQ(1u, Count(session, MEMBER));
    EXPECT_EQ(1u, Count(session, BUNDLE));
    // Three members and the bundle itself make four atoms. The preparing writes of Named add none,
    // and the member of the other bundle must not appear.
    EXPECT_EQ(4u, DEP_SessionGetAtomNum(session));
}

TEST_F(RelationTest, NamesTheVirtualSystemOfTheObject)
{
    uint16_t session = Open(40);
    model::NewRow route = NewObject(session, ROUTE);
    route.SetNumber(1, 5);
    ASSERT_EQ(0u, Write(session, route));
    bool handled = false;
    EXPECT_EQ(0u, Ask(session, route, handled));
    EXPECT_EQ(5u, activeVs);
}

TEST_F(RelationTest, KnowsWhichAtomsStillMeanSomething)
{
    uint16_t session = Open(40);
    model::NewRow port(model::Row(ClassOf(PORT), ReadPort("port0").data()));
    // Sends a command block through the whole object processing, because only this way leaves
    // atoms in the session. Only fields 1 and 2 go into the command.
    auto write = [&](uint16_t operation, uint32_t mtu) {
        port.SetNumber(2, mtu);
        std::vector<uint8_t> command;
        model::AppendCommand(command, operation, PORT, 0, ClassOf(PORT), port.View().Values().data(),
                             [](const MIM_FIELD_INFO &field) { return field.usFid <= 2; });
        return CMF_ConfigObjMsgProcess(nullptr, DEP_GetSessionCB(session), 1,
                                       reinterpret_cast<const CFG_CFGI_BLOCK *>(command.data()), nullptr);
    };
    ASSERT_EQ(0u, write(1, 1));
    DEP_ATOM_CB *atom = DEP_AtomDepGetNextAtomCB(session, NONE);
    ASSERT_NE(nullptr, atom);
    EXPECT_TRUE(MIM_LIB_AtomIsValid(session, atom));
    // Sets the MTU back to the value in the running database. The same atom, valid a moment ago,
    // now has nothing to commit: it is judged by the present data and not by what was true when it
    // was made.
    ASSERT_EQ(0u, write(1, 9000));
    EXPECT_FALSE(MIM_LIB_AtomIsValid(session, atom)) << "it is as it was";
    ASSERT_EQ(0u, write(2, 0));
    // Asks for the atom after number 1, the one that the delete has added.
    atom = DEP_AtomDepGetNextAtomCB(session, 1);
    ASSERT_NE(nullptr, atom);
    EXPECT_TRUE(MIM_LIB_AtomIsValid(session, atom));
}

} // namespace
