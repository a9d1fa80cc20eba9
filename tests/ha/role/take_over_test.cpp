// The standby becomes active: when it may not, what becomes of sessions caught in the middle, and
// two ways in which others read the configuration.
#include "frame/entry/component_machine.h"
#include "frame/failure.h"
#include "frame/list.h"
#include "frame/message/message.h"
#include "frame/state/vs_handle.h"
#include "ha/role/interrupted_session.h"
#include "ha/role/take_over.h"
#include "ha/smoothing/full_sync.h"
#include "ha/smoothing/specific_sync.h"
#include "session/session.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/component.h"
#include "vs/description.h"

namespace
{

// The tests set role, states and sessions directly in the component's data and then call the
// handler in question themselves. So a session can be caught in a state that would otherwise last
// only for a moment.
class TakeOverTest : public ComponentTest
{
protected:
    CFG_SESSION_CB *Caught(uint16_t usId, uint16_t usState)
    {
        CFG_SESSION_CB *pstSession = AddSession(usId);
        pstSession->usState = usState;
        return pstSession;
    }
    static std::vector<uint8_t> BlockOf(uint16_t usType, uint32_t uiValue = 0)
    {
        std::vector<uint8_t> block(sizeof(CFG_CFGI_BLOCK) + sizeof(uiValue));
        const CFG_CFGI_BLOCK stHead{usType, sizeof(uiValue)};
        memcpy(block.data(), &stHead, sizeof(stHead));
        memcpy(&block[sizeof(stHead)], &uiValue, sizeof(uiValue));
        return block;
    }
    // The answer of a handler, as the agent would get it.
    static TestAgent::Answer AnswerOf(DMS_MSG *pstRsp)
    {
        auto *pucBytes = reinterpret_cast<const uint8_t *>(pstRsp);
        // The bytes are copied before the message is freed, so the answer outlives it. A handler
        // that gave no message leads to an empty answer.
        TestAgent::Answer answer{{pucBytes, pucBytes + (pstRsp ? DMS_MsgLenGet(pstRsp) : 0)}};
        if (pstRsp)
            DMS_MsgFree(pstRsp);
        return answer;
    }
};

TEST_F(TakeOverTest, AStandbyThatIsStillFilledStaysStandby)
{
    DMS_MSG stMsg{};
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_MASTER;
    // A board that is already active refuses the order.
    EXPECT_EQ(CFG_OnMsgHaMsgTypeIsPromptPrimary(0, &stMsg, pstLocal), CFG_ERR_COMPMSG_INVALID);
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_STANDBY;
    pstLocal->CompState = CFG_COMP_STATE_INIT;
    // In each of these states the copy is not complete, and taking over would put half a
    // configuration in force. What counts is the role, so the result is not compared.
    for (uint8_t ucState : {CFG_BATCH_TODO, CFG_BATCH_VERIFY, CFG_BATCH_START, CFG_BATCH_SAVEBATCH}) {
        pstLocal->stBackupCb.BatchState = ucState;
        CFG_OnMsgHaMsgTypeIsPromptPrimary(0, &stMsg, pstLocal);
        EXPECT_EQ(pstLocal->stBackupCb.HaRole, CFG_HA_ROLE_STANDBY) << int(ucState);
    }
}

TEST_F(TakeOverTest, WhatWasInForceIsFinishedAndTheRestGivenUp)
{
    constexpr uint16_t LOST = 40, EFFECT = 41, HELPER = 42, ROLLBACK = 43, STRAY = 44, RESTS = 45;
    Caught(LOST, CFG_SESSION_STATE_PRE_COMMIT);
    Caught(EFFECT, CFG_SESSION_STATE_COMMIT_EFFECT);
    Caught(HELPER, CFG_SESSION_STATE_COMMIT_EFFECT);
    Caught(ROLLBACK, CFG_SESSION_STATE_ROLLBACK_FIR);
    Caught(STRAY, CFG_SESSION_STATE_ROLLBACK_SEC);
    Caught(RESTS, CFG_SESSION_STATE_READY);
    CFG_ROLLBACK_HANDLE *pstRollback = CFG_GetCurRollbackHandle(0, pstLocal);
    ASSERT_NE(pstRollback, nullptr);
    // The handle ties two sessions together: ROLLBACK does the work and HELPER lends its commit.
    // HELPER must therefore not be listed for a commit of its own, though its state is the same as
    // that of EFFECT.
    pstRollback->Worksession = ROLLBACK;
    pstRollback->TempSessionForCli = HELPER; // the rollback does its commit again

    VEC_VECTOR *pstEntries = VEC_VectorInit_F(CFG_PROMPT_PRIMARY_VEC_SIZE, __FILE__, __LINE__);
    EXPECT_EQ(CFG_GetSessionStateInfo4PromptPrimary(pstEntries, pstLocal), CFG_OK);
    std::vector<std::pair<uint16_t, uint32_t>> found;
    for (uint32_t i = 0; i < pstEntries->uiActive; ++i) {
        auto *pstEntry = static_cast<CFG_PROMPT_PRIMARY_REC *>(VEC_VectorGetUnset(pstEntries, i));
        found.emplace_back(pstEntry->usSessionId, pstEntry->uiNeedCommit);
        // Exactly one of the two is set, so a 0 for the commit below means a rollback.
        EXPECT_NE(pstEntry->uiNeedCommit, pstEntry->uiNeedRollback);
        // The entries belong to the caller and are freed one by one; the vector is freed after
        // them.
        FreeBlock(pstEntry);
    }
    VEC_VectorFree_F(pstEntries, __FILE__, __LINE__);
    EXPECT_EQ(found, (std::vector<std::pair<uint16_t, uint32_t>>{{EFFECT, 1}, {ROLLBACK, 0}}));
    // A commit not yet in effect is given up, and so is a rollback that the handle does not name.
    // A session at rest keeps its state.
    EXPECT_EQ(DEP_GetSessionCB(LOST)->usState, CFG_SESSION_STATE_IDLE);
    EXPECT_EQ(DEP_GetSessionCB(STRAY)->usState, CFG_SESSION_STATE_IDLE);
    EXPECT_EQ(DEP_GetSessionCB(RESTS)->usState, CFG_SESSION_STATE_READY);
}

TEST_F(TakeOverTest, AFullSynchronisationNamesEveryDomainAndEnds)
{
    AddSession(40);
    pstLocal->uiVsMode = 1;
    AddDomain(3); // shares the configuration
    // A detached domain has a configuration of its own and is missing from the answer below.
    AddDomain(4, CFG_VS_MODE_DETACHED);
    TestAgent agent;
    auto Ask = [&](uint16_t usStep) {
        Msg request(agent.Make(CFG_CFGI_FULL_SYNC, 40, 0, BlockOf(usStep), 1));
        DMS_MSG *pstRsp = nullptr;
        // The handler returns CFG_OK even when it refuses; the refusal is in the result block of
        // the answer.
        EXPECT_EQ(CFG_FullConfigSyncOrgReqOnNormal(request.get(), pstLocal, &pstRsp), CFG_OK);
        return AnswerOf(pstRsp);
    };
    pstLocal->CompState = CFG_COMP_STATE_INIT;
    EXPECT_EQ(Ask(CFG_BLOCK_FULLSYNC_BEGIN).Result(), CFG_ERR_SYSTEM_NOT_READY);
    pstLocal->CompState = CFG_COMP_STATE_DATA_READY;
    // 60 is neither the beginning nor the end of a synchronisation.
    EXPECT_EQ(Ask(60).Result(), CFG_ERR_OP_TYPE_INVALID);
    TestAgent::Answer answer = Ask(CFG_BLOCK_FULLSYNC_BEGIN);
    EXPECT_EQ(answer.Result(), CFG_OK);
    EXPECT_EQ(answer.Head().usBlockNum, 3); // the result, the logical system and virtual system 3
    // Head and result take 40 and 12 bytes, so the domains start at 52 and, 12 further on, at 64.
    // The identifier is at offset 8 of each block.
    EXPECT_EQ(answer.At<uint32_t>(52 + 8), 0u);
    EXPECT_EQ(answer.At<uint32_t>(64 + 8), 3u);
    // The mark stays set between the two steps, and only the end clears it.
    EXPECT_EQ(pstLocal->ucFullSync, 1);
    EXPECT_EQ(Ask(CFG_BLOCK_FULLSYNC_END).Result(), CFG_OK);
    EXPECT_EQ(pstLocal->ucFullSync, 0);
}

TEST_F(TakeOverTest, AnothersChangesAreOnlyReadWhenThereAreAny)
{
    Caught(40, CFG_SESSION_STATE_IDLE);
    CFG_SESSION_CB *pstSource = Caught(41, CFG_SESSION_STATE_IDLE);
    // An unknown source gives the error of the lookup itself. The lookup gets the address of
    // pstSource and may change it, so session 41 is fetched anew below.
    EXPECT_EQ(CFG_SpecificSyncPreCheck(40, 99, pstLocal), DEP_GetSession(99, &pstSource));
    EXPECT_EQ(CFG_SpecificSyncPreCheck(40, 41, pstLocal), CFG_ERR_SESSION_STATE_INVALID);
    DEP_GetSessionCB(41)->usState = CFG_SESSION_STATE_READY;
    // READY passes the check of the state, and only then does it matter that the session holds no
    // changes.
    EXPECT_EQ(CFG_SpecificSyncPreCheck(40, 41, pstLocal), CFG_ERR_NULL_DEPOSITORY);
}

} // namespace
