// The folders of virtual systems: what is made, what stands in the way, what nobody owns any more.
#include "vs/home_folder.h"

#include <filesystem>

#include "frame/list.h"
#include "frame/queue/app_context.h"
#include "session/app_trans.h"
#include "vs_fixture.h"

namespace
{

namespace fs = std::filesystem;

// Checks how the folder home/VS_<name> of a virtual system is made, cleaned up and announced. Two
// tests call the create and delete functions directly and then look at the disk. The last one
// starts the transaction that tells other nodes, catches the message in onMessage, and finishes
// the waiting step by hand. The control block that AddVs returns is what ties a number and a name
// to a folder.
TEST_F(VsTest, AFileInTheWayOfAFolderIsKeptBesideIt)
{
    CFG_VR_CTRL_CB *pstVs = AddVs(3, "red");
    Put("home/VS_red", "mine");
    // The file in the way is protected as well, so making the folder has to get past that before
    // it can set the file aside as VS_red.bak.
    ASSERT_EQ(CFG_ProtectFile("home/VS_red", pstLocal), CFG_OK);
    EXPECT_EQ(CFG_VsHomeDirCreate(pstVs, pstLocal), CFG_OK);
    EXPECT_TRUE(fs::is_directory(Real("home/VS_red")));
    EXPECT_EQ(Content("home/VS_red.bak"), "mine");

    Put("home/VS_red/a.cfg", "a");
    // Takes the group's rights away, so that a second create on a folder that exists has to
    // restore them and leave a.cfg alone.
    fs::permissions(Real("home/VS_red"), fs::perms::owner_all);
    EXPECT_EQ(CFG_VsHomeDirCreate(pstVs, pstLocal), CFG_OK);
    EXPECT_EQ(fs::status(Real("home/VS_red")).permissions(), fs::perms::owner_all | fs::perms::group_all);
    EXPECT_EQ(Content("home/VS_red/a.cfg"), "a");
}

TEST_F(VsTest, OnlyFoldersOfVirtualSystemsThatAreGoneAreDeleted)
{
    CFG_VR_CTRL_CB *pstVs = AddVs(3, "red");
    AddVs(0, "Admin");
    // VS_re is shorter than red's folder name and VS_redder longer, so comparing a mere prefix in
    // either direction would spare one of them. blue has no VS_ in front and stays.
    for (const char *szPath : {"home/VS_red/a.cfg", "home/VS_re/a.cfg", "home/VS_redder/a.cfg", "home/blue/a.cfg"})
        Put(szPath, "a");
    Put("home/VS_note.bak", "a");
    CFG_VsHomeDirDelete(nullptr, pstLocal);
    EXPECT_FALSE(Exists("home/VS_re") || Exists("home/VS_redder"));
    EXPECT_TRUE(Exists("home/VS_red/a.cfg") && Exists("home/blue/a.cfg") && Exists("home/VS_note.bak"));
    // With nullptr the call swept up what nobody owns; with a control block it removes the folder
    // of that one, though it still exists.
    CFG_VsHomeDirDelete(pstVs, pstLocal);
    EXPECT_FALSE(Exists("home/VS_red"));
}

TEST_F(VsTest, TheActiveBoardTellsOtherNodesOfAFolder)
{
    CFG_VR_CTRL_CB *pstVs = AddVs(3, "red");
    CFG_VS_HOME_REC stTold{};
    uint32_t uiTold = 0;
    onMessage = [&](DMS_MSG *pstMsg, CFG_LOCAL_DATA *) {
        CMF_ATOM *pstAtom = nullptr;
        void *pvRec = nullptr;
        uint32_t uiLen = 0;
        while (CMF_GetNextAtom(pstMsg, &pstAtom) == CFG_OK)
            if (CMF_GetRecData(pstAtom, &pvRec, &uiLen) == CFG_OK && uiLen == sizeof(stTold)) {
                memcpy(&stTold, pvRec, sizeof(stTold));
                ++uiTold;
            }
        return CFG_OK;
    };
    // A standby gets CFG_OK for the same call but sends nothing, which is why the count stays at 0
    // until the role changes.
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_STANDBY;
    EXPECT_EQ(CFG_VsHomeDirTransStart(pstVs, CFG_VS_HOME_CREATE, pstLocal), CFG_OK);
    PLT_RunUntilIdle(5000);
    EXPECT_EQ(uiTold, 0u);
    pstLocal->stBackupCb.HaRole = CFG_HA_ROLE_MASTER;
    EXPECT_EQ(CFG_VsHomeDirTransStart(pstVs, CFG_VS_HOME_DELETE, pstLocal), CFG_OK);
    PLT_RunUntilIdle(5000);
    EXPECT_EQ(uiTold, 1u);
    EXPECT_EQ(stTold.VsID, 3u);
    EXPECT_EQ(stTold.OpType, CFG_VS_HOME_DELETE);
    EXPECT_STREQ(stTold.VsName, "red");
    EXPECT_STREQ(stTold.VsHomeDir, "flash:/VS_red/");
    // The step stays in the list until an answer comes. The finish event stands in for that answer
    // and must leave the list empty.
    auto *pstStep = ListHead<CFG_SUB_TRANS_CTX>(pstLocal->stSubTransList);
    ASSERT_NE(pstStep, nullptr);
    EXPECT_EQ(CFG_SubTransSchduler(pstStep, CFG_SUB_EVT_FINISH, CFG_OK, nullptr, pstLocal), CFG_OK);
    EXPECT_EQ(pstLocal->stSubTransList.uiCount, 0u);
}

} // namespace
