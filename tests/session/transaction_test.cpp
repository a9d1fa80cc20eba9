// Transactions by message, with the partners that hold what a session has changed.
#include "tests/fixture/agents.h"
#include "tests/fixture/partner.h"

#include "platform/depository/candidate.h"
#include "session/candidate.h"
#include "session/new_session.h"
#include "session/transaction.h"

namespace
{

// Drives transactions through the agent's messages and checks the record of the session after each
// step. Begin, End and Discard return tasks: a test either waits for the result or lets the
// platform run and looks at the session while the request is open. Change puts an edit into the
// session's candidate without a message. Where the timing of a partner matters, the fixture's own
// partner is removed and a TestPartner is put in its place.
class Transaction : public OneSessionTest
{
protected:
    board::Task<uint32_t> Begin(bool bOneStage = false)
    {
        // Copies bOneStage into the lambda, as the task can outlive this call and its parameter.
        return ResultOf([=, this] { return session->Begin(bOneStage); });
    }
    board::Task<uint32_t> End()
    {
        return ResultOf([this] { return session->EndTransaction(); });
    }
    board::Task<uint32_t> Discard()
    {
        return ResultOf([this] { return session->Discard(); });
    }
    CFG_SESSION_CB &Record() { return *DEP_GetSessionCB(session->Id()); }
    // A candidate with a change in it, as an edit leaves it.
    void Change()
    {
        // The candidate has to exist before an atom goes into it. The atom and its data are not
        // freed here: after the insertion they are held by the session's depository.
        ASSERT_EQ(CFG_CreateCDB2Session(session->Id(), pstLocal), CFG_OK);
        auto *pstAtom = static_cast<DEP_ATOM_CB *>(CMF_MallocInit(nullptr, sizeof(DEP_ATOM_CB), __FILE__, __LINE__));
        pstAtom->pData = static_cast<uint8_t *>(CMF_MallocInit(nullptr, 64, __FILE__, __LINE__));
        pstAtom->uiDimAtomId = UINT32_MAX;
        ASSERT_EQ(DEP_AtomDepInsertAtomCB(session->Id(), pstAtom, pstLocal), CFG_OK);
    }
    bool HasChanges()
    {
        uint32_t uiNull = 0;
        EXPECT_EQ(DEP_SessionIsNullDepository(session->Id(), &uiNull), CFG_OK);
        return !uiNull;
    }
    // Counts the candidates of the whole running database, not those of this session, so tests
    // compare with a count taken before.
    uint32_t Candidates()
    {
        uint32_t uiRdbId = 0, uiNum = 0;
        CFG_GetRDBID(pstLocal->uiLrID, 0, &uiRdbId, pstLocal);
        EXPECT_EQ(CMF_TPC_GetActiveCDBNum(uiRdbId, &uiNum), CFG_OK);
        return uiNum;
    }
};

TEST_F(Transaction, OpensAndEndsLeavingNoCandidate)
{
    const uint32_t uiBefore = Candidates();
    ASSERT_EQ(Wait(Begin()), CFG_OK);
    EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_READY);
    EXPECT_EQ(Record().usEMode, CFG_EFFECT_2STAGE);
    EXPECT_EQ(Record().uiConfigID, pstLocal->uiConfigID);
    EXPECT_EQ(Record().uiCandidateConfigDataID, CFG_DB_NONE); // begun by the first edit

    // Nothing has been edited: a second beginning changes the mode. Afterwards it is refused.
    EXPECT_EQ(Wait(Begin(true)), CFG_OK);
    EXPECT_EQ(Record().usEMode, CFG_EFFECT_1STAGE);
    // The edit creates the candidate, and from here on the mode is fixed: the next beginning is
    // refused where the one before was accepted.
    Change();
    EXPECT_EQ(Wait(Begin()), CFG_ERR_TRANSACTION_ALREADY_CREATED);
    EXPECT_EQ(Candidates(), uiBefore + 1);

    EXPECT_EQ(Wait(End()), CFG_OK);
    EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_IDLE);
    EXPECT_EQ(Record().usTransId, CFG_SSN_TRANS_NONE);
    EXPECT_EQ(Record().usEMode, CFG_EFFECT_NONE);
    EXPECT_FALSE(HasChanges());
    EXPECT_EQ(Candidates(), uiBefore);
    // A new beginning shows that the end left nothing behind that would block the session.
    EXPECT_EQ(Wait(Begin()), CFG_OK);
}

TEST_F(Transaction, DiscardsWhatWasChangedAndGoesOn)
{
    ASSERT_EQ(Wait(Begin()), CFG_OK);
    Change();
    // Makes the session's base an old one. Discarding must bring it up to the current
    // configuration, or later changes would be compared with the wrong state.
    Record().uiConfigID = 1;
    EXPECT_EQ(Wait(Discard()), CFG_OK);
    EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_READY);
    EXPECT_FALSE(HasChanges());
    EXPECT_EQ(Record().uiCandidateConfigDataID, CFG_DB_NONE);
    EXPECT_EQ(Record().uiConfigID, pstLocal->uiConfigID);
}

TEST_F(Transaction, EachStateRefusesWhatItCannotServe)
{
    constexpr uint8_t BEGIN = CFG_CFGI_CREATE_TRANS, END = CFG_CFGI_DELETE_TRANS, DISCARD = CFG_CFGI_DISCARD,
                      UPDATE = CFG_CFGI_UPDATE;
    // The same state answers each request in its own way: DELETE_TRANS says busy to a beginning,
    // deleting to an end and to an update, and no transaction to a discard. An end with nothing to
    // end, as in IDLE, succeeds.
    constexpr struct {
        uint16_t usState;
        uint8_t ucMsgType;
        uint32_t uiResult;
    } CASES[] = {
        {CFG_SESSION_STATE_DELETE_TRANS, BEGIN, CFG_ERR_SYSTEM_BUSY},
        {CFG_SESSION_STATE_FAILOVER, BEGIN, CFG_ERR_CREATE_TRANSACTION_ON_FAILOVER},
        {CFG_SESSION_STATE_DELETING, BEGIN, CFG_ERR_CREATE_TRANSACTION_ON_FAILOVER},
        {CFG_SESSION_STATE_ROLLBACK_FIR, BEGIN, CFG_ERR_SYSTEM_BUSY},
        {CFG_SESSION_STATE_IDLE, END, CFG_OK},
        {CFG_SESSION_STATE_FAILOVER, END, CFG_OK},
        {CFG_SESSION_STATE_DELETE_TRANS, END, CFG_ERR_TRANS_DELETING},
        {CFG_SESSION_STATE_IDLE, DISCARD, CFG_ERR_TRANSACTION_NOT_EXIST},
        {CFG_SESSION_STATE_DELETE_TRANS, DISCARD, CFG_ERR_TRANSACTION_NOT_EXIST},
        {CFG_SESSION_STATE_DELETING, DISCARD, CFG_ERR_SESSION_DELETING},
        {CFG_SESSION_STATE_EDITCONFIG_DECOMPOSE, DISCARD, CFG_ERR_SYSTEM_BUSY},
        {CFG_SESSION_STATE_PRE_COMMIT, DISCARD, CFG_ERR_SYSTEM_BUSY},
        {CFG_SESSION_STATE_ROLLBACK_FIR, DISCARD, CFG_ERR_ROLLBACKING},
        {CFG_SESSION_STATE_FAILOVER, UPDATE, CFG_ERR_UPDATE_ON_FAILOVER},
        {CFG_SESSION_STATE_IDLE, UPDATE, CFG_ERR_UPDATE_ON_IDLE},
        {CFG_SESSION_STATE_DELETING, UPDATE, CFG_ERR_SESSION_DELETING},
        {CFG_SESSION_STATE_DELETE_TRANS, UPDATE, CFG_ERR_TRANS_DELETING},
        {CFG_SESSION_STATE_COMMIT_EFFECT, UPDATE, CFG_ERR_SYSTEM_BUSY},
        {CFG_SESSION_STATE_ROLLBACK_FIR, UPDATE, CFG_ERR_SYSTEM_BUSY},
    };
    TestAgent tool(213);
    // The session is lent to the tool, so that requests and answers go through it. The agent's
    // identifier is put back after the loop, because the fixture's session still belongs to that
    // agent.
    const uint32_t agent = std::exchange(Record().uiAgentId, tool.id);
    for (const auto &stCase : CASES) {
        // Forces the state directly, without the work that normally leads to it. The request is
        // refused or has nothing to do, so the state must be the same afterwards.
        Record().usState = stCase.usState;
        tool.answers.clear();
        ASSERT_EQ(tool.Ask(stCase.ucMsgType, session->Id()), 1u) << stCase.usState << " " << +stCase.ucMsgType;
        EXPECT_EQ(tool.answers[0].Result(), stCase.uiResult) << stCase.usState << " " << +stCase.ucMsgType;
        EXPECT_EQ(Record().usState, stCase.usState);
    }
    Record().uiAgentId = agent;
}

TEST_F(Transaction, TheAgentHearsWhatThePartnersSay)
{
    // The keeper takes the place of the fixture's partner 206, which has to go first.
    dbms.reset();
    TestPartner keeper(206);
    ASSERT_EQ(Wait(Begin()), CFG_OK);

    // Not waited for, since the answer must be given by hand in between. Running the platform
    // brings the request to the keeper and leaves the session in DELETE_TRANS.
    auto task = Discard();
    PLT_RunUntilIdle(5000);
    EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_DELETE_TRANS);
    EXPECT_FALSE(task.Done());
    keeper.Answer(0x1234);
    ASSERT_TRUE(task.Done());
    // The partner's own code reaches the agent unchanged, and the session is usable again in spite
    // of it.
    EXPECT_EQ(task.Value(), 0x1234u);
    EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_READY);

    // After a refusal the transaction is as it was, with its marks.
    Record().uiSsnFlags |= CFG_SSNFLAG_CONFIGINIT;
    // An end clears the transaction and its marks when it succeeds. Here it is refused, so both
    // must have outlived the attempt.
    task = End();
    PLT_RunUntilIdle(5000);
    keeper.Answer(0x1234);
    ASSERT_TRUE(task.Done());
    EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_READY);
    EXPECT_NE(Record().usTransId, CFG_SSN_TRANS_NONE);
    EXPECT_TRUE(Record().uiSsnFlags & CFG_SSNFLAG_CONFIGINIT);
}

TEST_F(Transaction, AnEcmWithAStakeIsAskedFirst)
{
    ecm.reset();
    dbms.reset();
    TestPartner keeper(206), commands(204);
    pstLocal->stEcmSlt.stSelector.uiDefaultCid = PLT_MakeCid(204, 0, 1);
    ASSERT_EQ(Wait(Begin()), CFG_OK);
    // With this entry under the session's identifier, partner 204 is asked before 206.
    ASSERT_EQ(PLT_DepSet("callback", session->Id(), "1,2"), CFG_OK);

    auto task = Discard();
    PLT_RunUntilIdle(5000);
    ASSERT_EQ(commands.Asked(CFG_CFGI_DISCARD), 1u);
    // The keeper hears nothing until the first partner has agreed; its request goes out while
    // commands.Answer lets the platform run.
    EXPECT_EQ(keeper.Asked(CFG_CFGI_DISCARD), 0u);
    commands.Answer(CFG_OK);
    EXPECT_EQ(keeper.Asked(CFG_CFGI_DISCARD), 1u);
    EXPECT_FALSE(task.Done());
    keeper.Answer(CFG_OK);
    ASSERT_TRUE(task.Done());
    EXPECT_EQ(task.Value(), CFG_OK);

    // It still has the edits: the others keep theirs, too.
    task = Discard();
    PLT_RunUntilIdle(5000);
    commands.Answer(0x77);
    // Asked counts from the start of the test, so the 1 is still the request of the first discard.
    // The refusal ends the second one before the keeper is asked, and 0x77 goes to the agent.
    EXPECT_EQ(keeper.Asked(CFG_CFGI_DISCARD), 1u);
    ASSERT_TRUE(task.Done());
    EXPECT_EQ(task.Value(), 0x77u);
}

TEST_F(Transaction, APartnerThatIsSilentOrGoneDoesNotStopTheSession)
{
    ASSERT_EQ(Wait(Begin()), CFG_OK);
    dbms.reset();
    // Nobody is there to ask, so the discard fails, but the session must not stay in DELETE_TRANS.
    EXPECT_NE(Wait(Discard()), CFG_OK);
    EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_READY);
    {
        TestPartner keeper(206);
        // The first round tries an end, the second a discard. The second can start because the
        // first came back to READY with its transaction.
        for (int i = 0; i < 2; ++i) {
            auto task = i ? Discard() : End();
            PLT_RunUntilIdle(5000);
            EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_DELETE_TRANS);
            // Moves the clock on instead of answering. The waiting has to run out, finish the task
            // and release the session.
            PLT_Advance(1800000);
            EXPECT_TRUE(task.Done());
            EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_READY);
        }
    }
    // The keeper's scope has ended by now, so a working partner can take over and the same
    // transaction ends normally.
    dbms = board::MakeDbms();
    EXPECT_EQ(Wait(End()), CFG_OK);
}

TEST_F(Transaction, AnEndAskedForDuringWorkComesAfterIt)
{
    ASSERT_EQ(Wait(Begin()), CFG_OK);
    // Makes the session look busy with a commit that holds the lock, so the end has to be kept
    // back.
    Record().usState = CFG_SESSION_STATE_COMMIT_EFFECT;
    pstDomain->stCfgLock.usExclusiveNum = 1;
    auto task = End();
    PLT_RunUntilIdle(5000);
    EXPECT_FALSE(task.Done());
    // Changing the fields sends nothing, so the waiting end is not looked at again yet. Opening
    // another session brings the message that sets the queue going.
    Record().usState = CFG_SESSION_STATE_READY;
    pstDomain->stCfgLock.usExclusiveNum = 0;
    board::Session other(*agent);
    EXPECT_EQ(Open(other), CFG_OK); // any message will do
    PLT_RunUntilIdle(5000);
    ASSERT_TRUE(task.Done());
    EXPECT_EQ(task.Value(), CFG_OK);
    EXPECT_EQ(StateOf(*session), CFG_SESSION_STATE_IDLE);
}

TEST_F(Transaction, AReplayThatBreaksOffBlocksTheSessionUntilItDiscards)
{
    ASSERT_EQ(Wait(Begin()), CFG_OK);
    Change();
    uint32_t uiRoot = 0, uiObj = 0;
    // The length leaves out the first four bytes of the block, its type and the length itself. The
    // class does not exist, which is what makes the replay break off.
    DEP_OBJ_BLOCK stBlock{.usOptType = 0, .usLength = sizeof(DEP_OBJ_BLOCK) - 4, .uiClassId = 0x07FFFFFF};
    ASSERT_EQ(
        DEP_ObjDepInsertObjByRole(session->Id(), 0, 0, nullptr, DEP_ObjIterConstruct(0, 0, nullptr), &uiRoot, pstLocal),
        CFG_OK);
    // The object goes under the root inserted just before, so it needs the identifier that call
    // has put into uiRoot.
    ASSERT_EQ(DEP_ObjDepInsertObjByRole(session->Id(), uiRoot, 0, &stBlock, nullptr, &uiObj, pstLocal), CFG_OK);

    // The first attempt fails at the class. It leaves a mark on the session, and from then on the
    // checks and a second attempt report a conflict.
    EXPECT_NE(CFG_ReleaseConfigConflict(session->Id(), pstLocal), CFG_OK); // no such class any more
    uint8_t ucConflict = 0;
    EXPECT_EQ(CFG_CheckConfigConflict(session->Id(), pstLocal, &ucConflict), CFG_ERR_CONFIG_CONFLICT);
    EXPECT_EQ(CFG_CheckConfigConflictCommit(session->Id(), pstLocal, &ucConflict), CFG_ERR_CONFIG_CONFLICT);
    EXPECT_EQ(ucConflict, 1);
    EXPECT_EQ(CFG_ReleaseConfigConflict(session->Id(), pstLocal), CFG_ERR_CONFIG_CONFLICT);
    EXPECT_FALSE(HasChanges()); // and yet they are not committed
    // The depository is already empty, so without the mark this commit would succeed and the lost
    // edits would pass for committed. Discarding is what takes the mark away.
    EXPECT_NE(Wait(ResultOf([this] { return session->Commit(); })), CFG_OK);

    EXPECT_EQ(Wait(Discard()), CFG_OK);
    EXPECT_EQ(CFG_CheckConfigConflict(session->Id(), pstLocal, &ucConflict), CFG_OK);
    EXPECT_EQ(ucConflict, 0);
}

} // namespace
