// The switches of testers, and the component in the part of an application.
#include "frame/entry/test_scene.h"

#include <cstring>

#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "frame/message/message.h"
#include "query/action.h"
#include "tests/fixture/component.h"

namespace
{

class TestSceneTest : public ComponentTest
{
protected:
    void TearDown() override
    {
        DEP_SetStubTestScene(0);
        ComponentTest::TearDown();
    }
    // Writes the class, as a tester does. The text is not ended.
    uint32_t Set(uint32_t type, uint32_t value, const std::string &text = "")
    {
        std::vector<uint8_t> record(8 + text.size());
        memcpy(&record[0], &type, sizeof(type));
        memcpy(&record[4], &value, sizeof(value));
        memcpy(record.data() + 8, text.data(), text.size());
        return Write(record);
    }
    uint32_t Write(const std::vector<uint8_t> &record)
    {
        DMS_MSG *made = nullptr;
        EXPECT_EQ(0u, CMF_CreateInitMsg(2, CID, &made));
        Msg msg(made);
        EXPECT_EQ(0u, CMF_AddAtom(made, 11, 0x08156208, record.size(), record.data(), 3));
        CMF_ATOM *atom = nullptr;
        EXPECT_EQ(0u, CMF_GetNextAtom(made, &atom));
        DMS_MSG *answer = nullptr;
        return CFG_OnActionCfgDbgTest(made, atom, pstLocal, &answer);
    }

    // A reference action with one record whose first field is the text.
    Msg ReferenceAction(uint32_t classId, const std::string &text)
    {
        CMF_MOTREE *tree = PLT_MOTreeCreate(nullptr);
        CMF_MONODE *record = PLT_MOTreeAddContainer(tree, PLT_MOTreeAddContainer(tree, nullptr, PLT_MO_RECORDS), 3);
        PLT_MOTreeAddInt(tree, record, 5, classId);
        PLT_MOTreeAddBytes(tree, PLT_MOTreeAddContainer(tree, record, 6), 1, text.data(), text.size());
        std::vector<uint8_t> bytes(CMF_MOTree_GetWriteLen(tree));
        CMF_MOTree_WriteEx(tree, nullptr, bytes.data(), bytes.size());
        CMF_MOTree_Delete(tree);

        DMS_MSG *msg = nullptr;
        EXPECT_EQ(0u, CMF_CreateInitMsg(CFG_APPCFGI_REF_ACTION, APPLICATION, &msg));
        EXPECT_EQ(0u, CMF_AddBlock(msg, 45, bytes.size(), bytes.data()));
        CFG_CommMsgRecvIdSet(msg, CID);
        AppcfgiHead(msg)->uiTransNo = 0x11223344;
        AppcfgiHead(msg)->usSessionId = 77;
        return Msg(msg);
    }

    static constexpr uint32_t APPLICATION = 0x80CC0001;
};

TEST_F(TestSceneTest, EverySwitchSetsItsOwnScene)
{
    const struct {
        uint32_t type, value;
        const char *text;
        uint32_t scene;
    } cases[] = {
        {9, 1, "precommit_timeout", 107},
        {9, 1, "precommit_timeouts", 107}, // unknown: as before
        {9, 2, "", 105},
        {12, 4, "", 114},
        {12, 0, "", 0},
        {25, 3, "", 125},
        {25, 4, "", 125},
        {27, 2, "", 119},
        {28, 1, "", 120},
        {37, 0, "", 122},
        {39, 0, "", 127},
        {39, 1, "", 127},
        {40, 0, "", 127},
    };
    for (const auto &test : cases) {
        EXPECT_EQ(0u, Set(test.type, test.value, test.text));
        EXPECT_EQ(test.scene, DEP_GetStubTestScene()) << test.type << " " << test.value << " " << test.text;
    }
    EXPECT_EQ(CFG_ERR_PARA_INVALID, Write({39, 0, 0, 0, 0, 0, 0})); // no room for the value
}

TEST_F(TestSceneTest, MocksAndPeriodOfTheVerification)
{
    CFG_VERIFY_MOCK &mock = pstLocal->stVerifyMock;
    Set(32, 5);
    for (uint32_t value : {4, 5, 9, 12, 13})
        Set(33, value);
    EXPECT_EQ(0u, mock.uiOwnCfg);
    EXPECT_EQ(2u, mock.uiPeerCfg);
    EXPECT_EQ(1u, mock.uiOwnPaf);
    EXPECT_EQ(1u, mock.uiCopyFails);
    EXPECT_EQ(2u, mock.uiBackupPath);
    Set(33, 0);
    EXPECT_EQ(0u, mock.uiPeerCfg | mock.uiOwnPaf | mock.uiCopyFails | mock.uiBackupPath);
    EXPECT_EQ(5u, mock.uiPeriod);
    Set(32, 0);
    EXPECT_EQ(CFG_VERIFY_PERIOD, mock.uiPeriod);
}

TEST_F(TestSceneTest, AFailedArchiveLeavesTheInstalledPackages)
{
    const std::string packages = "/usr/local/omu/model-packages";
    EXPECT_NE(0u, CFG_CreateOmuModePackagesDir("missing.zip", pstLocal));
    EXPECT_FALSE(KEL_VFS_IsDirExist(packages.c_str()));

    char home[256] = "";
    ASSERT_EQ(0u, CFG_MakeStartupFullPath(pstLocal->uiLrID, 0, "", home, pstLocal));
    Put(std::string(home) + "source/first/model/a.txt", "a");
    ASSERT_EQ(0u, KEL_VFS_Zip((std::string(home) + "source").c_str(), (std::string(home) + "good.zip").c_str()));
    Set(36, 0, "../elsewhere/good.zip"); // only the name counts
    EXPECT_TRUE(Exists(packages + "/first/model/a.txt"));

    Put(std::string(home) + "bad.zip", "no archive");
    EXPECT_NE(0u, CFG_CreateOmuModePackagesDir("bad.zip", pstLocal));
    EXPECT_TRUE(Exists(packages + "/first/model/a.txt"));
    Set(36, 1);
    EXPECT_FALSE(KEL_VFS_IsDirExist("/usr/local/omu"));
}

TEST_F(TestSceneTest, AnswersReferenceActions)
{
    constexpr uint32_t CLASS = 0x09376008;
    DMS_MSG *answer = nullptr;
    Msg request = ReferenceAction(CLASS, "test");
    EXPECT_EQ(1u, CFG_RefActionProc(request.get(), pstLocal, &answer));
    EXPECT_EQ(nullptr, answer);
    request = ReferenceAction(CLASS + 1, "testing");
    EXPECT_EQ(0u, CFG_RefActionProc(request.get(), pstLocal, &answer));
    EXPECT_EQ(nullptr, answer);

    request = ReferenceAction(CLASS, "testing");
    ASSERT_EQ(0u, CFG_RefActionProc(request.get(), pstLocal, &answer));
    Msg owner(answer);
    ASSERT_NE(nullptr, answer);
    EXPECT_EQ(APPLICATION, CFG_CommMsgRecvIdGet(answer));
    EXPECT_EQ(0x11223344u, answer->uiTransNoBe);
    EXPECT_EQ(77, CMF_GetSessionID(answer));
    EXPECT_EQ(3, CMF_GetTransType(answer));
    EXPECT_EQ(0u, CMF_CheckQEBMsgValidity(answer));
    CMF_MO_MSG_INFO info{}; // the tree comes back as it went, but for its kind
    ASSERT_EQ(0u, CMF_MOMsgInfo_ParseCfgBlock(answer, &info));
    EXPECT_TRUE(memmem(info.pvData, info.uiLen, "testing", 7));

    AppcfgiHead(request.get())->usTransType |= 0x20; // more of it follows
    owner.reset();
    answer = nullptr;
    EXPECT_EQ(0u, CFG_RefActionProc(request.get(), pstLocal, &answer));
    EXPECT_EQ(nullptr, answer);
}

TEST_F(TestSceneTest, AnswersAPreCommitUnlessItShallStaySilent)
{
    DMS_MSG *made = nullptr, *answer = nullptr;
    ASSERT_EQ(0u, CMF_CreateInitMsg(19, APPLICATION, &made));
    Msg request(made);
    const uint32_t value = 1;
    ASSERT_EQ(0u, CMF_AddAtom(made, 1, 0x1234, sizeof(value), &value, 1)); // a class that it does not know
    Set(9, 1, "precommit_timeout");
    EXPECT_EQ(0u, CFG_TestStub_AppPreCommitMsgProc(made, pstLocal, &answer));
    EXPECT_EQ(nullptr, answer);
    Set(9, 1, "precommit_ok");
    EXPECT_EQ(0u, CFG_TestStub_AppPreCommitMsgProc(made, pstLocal, &answer));
    Msg owner(answer);
    EXPECT_EQ(APPLICATION, CFG_CommMsgRecvIdGet(answer));
    EXPECT_EQ(1u, CMF_GetInfoCodeNum(answer));
}

TEST_F(TestSceneTest, InsulatesAReceiverOnlyWhenItIsANumber)
{
    std::vector<std::vector<uint8_t>> taken;
    PLT_AddPeer(
        207, 1,
        [](DMS_MSG *msg, void *list) {
            const auto *bytes = reinterpret_cast<const uint8_t *>(msg);
            static_cast<decltype(taken) *>(list)->emplace_back(bytes, bytes + DMS_MsgLenGet(msg));
        },
        &taken);
    Set(26, 3, "nobody");
    Set(26, 3, "80CC0001");
    PLT_RunUntilIdle(100);
    ASSERT_EQ(1u, taken.size());
    EXPECT_EQ(20, taken[0][3]);
    uint32_t block[2] = {};
    ASSERT_EQ(56u, taken[0].size());
    memcpy(block, &taken[0][48], sizeof(block));
    EXPECT_EQ(APPLICATION, block[0]);
    EXPECT_EQ(3u, block[1]);
}

} // namespace
