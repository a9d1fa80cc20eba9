// Sessions by their kind; boards and applications by their status.
#include "board.h"
#include "platform/messaging/messaging.h"

namespace
{

using Applications = HelpersTest;

// Checks how sessions are classed from their type word, and the tables about boards and
// applications that live in the master database. Sessions are changed in place through the pointer
// from AddSession, so queries by pointer and by number must agree. The status tables are filled
// from what PLT_Deploy announced, then altered by single reports and read back by type, state,
// role or identifier. The fixture in board.h supplies the databases and the depository.
TEST_F(Applications, SessionsAreTheSystemsOrAUsers)
{
    // Types 0x80000000 and 0x80000003 are reserved, 0x40000002 is temporary. A system session is
    // either of the two and a user session is neither. Being inner is independent: 0x80000003 is
    // both reserved and inner.
    struct {
        uint32_t type;
        uint8_t transaction;
        bool reserved, temporary, inner;
    } cases[] = {{0, 0, false, false, false},           {0x80000000, 0x80, true, false, false},
                 {0x40000002, 0, false, true, true},    {1, 0x01, false, false, true},
                 {0x80000003, 0x04, true, false, true}, {2, 0x08, false, false, true}};
    CFG_SESSION_CB *session = AddSession(7);
    for (const auto &c : cases) {
        SCOPED_TRACE(c.type);
        session->uiType = c.type;
        session->ucTransType = c.transaction;
        EXPECT_EQ(CFG_IsSysResvSession(session), c.reserved);
        EXPECT_EQ(CFG_IsSysTempSession(session), c.temporary);
        EXPECT_EQ(CFG_IsSysSession(session), c.reserved || c.temporary);
        EXPECT_EQ(CFG_IsSysSessionByID(7, nullptr), c.reserved || c.temporary);
        EXPECT_EQ(CFG_IsUserSession(session), !c.reserved && !c.temporary);
        EXPECT_EQ(CFG_IsInnerConfigSessionTypeByID(7, nullptr), c.inner);
    }
    // A null pointer or an unknown number is answered with no everywhere, so such a session is
    // neither the system's nor a user's.
    EXPECT_FALSE(CFG_IsUserSession(nullptr) || CFG_IsSysSession(nullptr) || CFG_IsSysSessionByID(8, nullptr) ||
                 CFG_IsInnerConfigSessionTypeByID(8, nullptr));
    EXPECT_EQ(CFG_SetUsrCfgChgFlag(7, 1, nullptr), 0u);
    EXPECT_EQ(session->uiUsrCfgChg, 1u);
    EXPECT_EQ(CFG_SetUsrCfgChgFlag(8, 1, nullptr), 0x00800217u);
    EXPECT_TRUE(CFG_IsSysUserName("sys-temp-#!*#!*@@"));
    EXPECT_FALSE(CFG_IsSysUserName("admin") || CFG_IsSysUserName("") || CFG_IsSysUserName(nullptr));
}

TEST_F(Applications, StatusTablesHoldWhatIsDeployedUntilTheHostsReport)
{
    // Board 2 is deployed before board 1, yet the list below must be ordered by identifier. The
    // entry with 0xFFFFFFFF adds no application record, so two remain.
    PLT_Deploy(PLT_TYPE_APPCFG, 1, 0, 0xFFFFFFFF);
    PLT_Deploy(PLT_TYPE_APPCFG, 1, 2, 0);
    PLT_Deploy(PLT_TYPE_APPCFG, 1, 1, 0);
    const uint32_t first = PLT_MakeCid(PLT_TYPE_APPCFG, 1, 1), second = PLT_MakeCid(PLT_TYPE_APPCFG, 2, 1);
    // Creating the tables again must succeed and must not double the records.
    for (int again = 0; again < 2; ++again) {
        ASSERT_EQ(CFG_CreateLocStatusTbl(master, nullptr), 0u);
        ASSERT_EQ(CFG_CreateAppStatusTbl(master, nullptr), 0u);
    }

    CFG_APP_STATUS_REC *list = nullptr, one{};
    uint32_t number = 0;
    ASSERT_EQ(CFG_GetAppStatusRecByCType(master, PLT_TYPE_APPCFG, &number, &list, nullptr), 0u);
    ASSERT_EQ(number, 2u);
    EXPECT_EQ(list[0].hCid, first);
    EXPECT_EQ(list[1].hCid, second);
    EXPECT_EQ(list[1].uiLocId, 2u);
    // Each list is allocated for the caller, who frees it. When nothing matches, the pointer is
    // null and the count 0.
    free(list);

    // A board without such applications must be able to save: none is no failure.
    ASSERT_EQ(CFG_GetAppStatusRecByCTypeState(master, PLT_TYPE_APPCFG, 1, &number, &list, nullptr), 0u);
    EXPECT_EQ(number, 0u);
    EXPECT_EQ(list, nullptr);

    ASSERT_EQ(CFG_GetAppStatusRecByCid(master, second, &one, nullptr), 0u);
    // State and role change in one report. Asking for state 1 then finds only the second
    // application, and asking for role 0 only the first.
    one.uiCompStatus = one.uiHaRole = 1;
    PLT_SetAppStatus(&one);
    ASSERT_EQ(CFG_GetAppStatusRecByCTypeState(master, PLT_TYPE_APPCFG, 1, &number, &list, nullptr), 0u);
    ASSERT_EQ(number, 1u);
    EXPECT_EQ(list[0].hCid, second);
    free(list);
    ASSERT_EQ(CFG_GetAppStatusRecByCTypeHaRole(master, PLT_TYPE_APPCFG, 0, &number, &list, nullptr), 0u);
    ASSERT_EQ(number, 1u);
    EXPECT_EQ(list[0].hCid, first);
    free(list);
    EXPECT_EQ(CFG_GetAppStatusRecByCid(master, 5, &one, nullptr), NOT_FOUND);

    CFG_LOC_STATUS_REC location{2, 0, 0, 0};
    PLT_SetLocStatus(&location);
    ASSERT_EQ(CFG_GetLocStatusRecByLocId(master, 2, &location, nullptr), 0u);
    EXPECT_EQ(location.uiStatus, 0u);
    EXPECT_EQ(CFG_GetLocStatusRecByLocId(master, 9, &location, nullptr), NOT_FOUND);
    // Unlike the plain getter, this one adds a record for an unknown board. The new record has
    // status 1, which the next read confirms.
    ASSERT_EQ(CFG_GetAndInsertLocStatusRecByLocId(master, 9, &location, nullptr), 0u);
    ASSERT_EQ(CFG_GetLocStatusRecByLocId(master, 9, &location, nullptr), 0u);
    EXPECT_EQ(location.uiStatus, 1u);

    // Nothing of it gets into files.
    uint32_t saved = NONE;
    uint16_t table;
    // Saves the master database and loads the file under another name. The status table must be
    // missing in the copy, because its content is true only for the running system.
    ASSERT_EQ(PLT_StoreSave(master, (folder + "/copy").c_str()), 0u);
    ASSERT_EQ(PLT_StoreLoad((folder + "/copy").c_str(), "copy", &saved), 0u);
    EXPECT_NE(CMF_TPC_GetTblId(saved, "AppStatusTBL", &table), 0u);
    CMF_TPC_DropDB("copy", 1);
}

TEST_F(Applications, BoardsHaveNodesAndCodes)
{
    uint32_t node = 0;
    // Gives board 5 the node 12. Boards without such an object, like 1 and 77, have their own
    // number as node.
    Insert(0x0D30002B, 5, 0, 12);
    struct {
        // In the last row the call fails and must leave node alone, so the 77 of the row before is
        // still expected. The order of the rows therefore matters.
        uint32_t location, ret, node;
    } cases[] = {{1, 0, 1}, {5, 0, 12}, {77, 0, 77}, {NONE, NOT_FOUND, 77}};
    for (const auto &c : cases) {
        EXPECT_EQ(CFG_GetOsNodeByLoc(NONE, rdb, c.location, &node, nullptr), c.ret);
        EXPECT_EQ(node, c.node);
    }

    CFG_LOC_VERI_REC code{};
    EXPECT_EQ(CFGI_GetLocCfgVeriCodeRec(rdb, 1, &code), NOT_FOUND);
    // The index is restored before the codes are made from the running database, and destroyed at
    // the end because the fixture does not do it.
    ASSERT_EQ(MIM_LIB_IdxRestoreFromDB(rdb, nullptr), 0u);
    ASSERT_EQ(MIM_InitLocVeriCodeTableRec(master, rdb, nullptr), 0u);
    ASSERT_EQ(CFGI_GetLocCfgVeriCodeRec(rdb, 1, &code), 0u);
    EXPECT_EQ(uint32_t(code.uiLocId), 1u);
    EXPECT_NE(uint64_t(code.ullCode), 0u);
    MIM_LIB_IdxDestruct();
}

} // namespace
