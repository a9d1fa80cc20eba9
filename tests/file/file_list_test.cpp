// Files that are listed in batches, and files that are read while others replace them.
#include "file/file_list.h"

#include <filesystem>

#include "frame/list.h"
#include "startup_files.h"
#include "tests/fixture/agent.h"

namespace
{

class FileListTest : public StartupFilesTest
{
protected:
    void SetUp() override
    {
        StartupFilesTest::SetUp();
        CFG_FileListQuery_InitMng(pstLocal);
        CFG_FileQuery_InitMng(pstLocal);
        AddSession(7);
        agent = std::make_unique<TestAgent>();
    }
    void TearDown() override
    {
        agent.reset();
        StartupFilesTest::TearDown();
    }
    CFG_WAIT_MSG_BUF *Request()
    {
        std::unique_ptr<DMS_MSG, void (*)(DMS_MSG *)> msg(agent->Make(CFG_CFGI_DISCARD, 7), DMS_MsgFree);
        CFG_WAIT_MSG_BUF *pstContext = nullptr;
        EXPECT_EQ(CFG_Insert2Queue(msg.get(), pstLocal, pstDomain->WaitQID, 60000, &pstContext), CFG_OK);
        return pstContext;
    }
    std::unique_ptr<TestAgent> agent;
};

TEST_F(FileListTest, AFolderComesInBatches)
{
    std::filesystem::create_directories(Real(Path("x.cfg")));
    Put(Path("readme.txt"), "x");
    Put(Path((std::string(62, 'n') + ".cfg").c_str()), "x");   // too long a name
    for (uint32_t i = 0; i < 2 * CFG_FILE_LIST_BATCH - 2; ++i) // a.cfg and b.cfg are there
        Put(Path(("f" + std::to_string(i) + ".cfg").c_str()), "x");
    CFG_WAIT_MSG_BUF *pstContext = Request();
    uint32_t uiFinished = 9, uiBatch = 0;
    for (uint32_t uiExpected : {CFG_FILE_LIST_BATCH, CFG_FILE_LIST_BATCH, 0u}) {
        DLL_LIST stList;
        PLT_ListInit(&stList);
        auto *pfnList = uiBatch++ ? CFG_ContinueQueryFileListByDir : CFG_QueryFileListByDir;
        EXPECT_EQ(pfnList(pstContext, Path("").c_str(), &stList, &uiFinished, pstLocal), CFG_OK);
        EXPECT_EQ(stList.uiCount, uiExpected);
        EXPECT_EQ(uiFinished, uiExpected ? 0u : 1u);
        DLL_FreeAll(&stList, CFG_FreeCfgFileNode);
    }
    EXPECT_EQ(pstLocal->stFile.stFileListQuery.uiCount, 1u);
    CFG_DeleteMsgFromQueueByContext(pstDomain->WaitQID, pstContext, pstLocal);
    EXPECT_EQ(pstLocal->stFile.stFileListQuery.uiCount, 0u); // the scan ends with its request
}

TEST_F(FileListTest, QueriesOfOneFileShareACopy)
{
    const std::string source = Path("a.cfg"), content = Content(source);
    char szFirst[256] = "", szSecond[256] = "";
    ASSERT_EQ(CFG_FileQuery_BeginOneQuery("a.cfg", source.c_str(), szFirst, pstLocal), CFG_OK);
    ASSERT_EQ(CFG_FileQuery_BeginOneQuery("a.cfg", source.c_str(), szSecond, pstLocal), CFG_OK);
    EXPECT_STREQ(szFirst, szSecond);
    Put(source, "replaced");
    EXPECT_EQ(CFG_FileQuery_EndOneQuery(source.c_str(), pstLocal), CFG_OK);
    EXPECT_EQ(Content(szFirst), content);
    EXPECT_EQ(CFG_FileQuery_EndOneQuery(source.c_str(), pstLocal), CFG_OK);
    EXPECT_FALSE(Exists(szFirst));
    EXPECT_EQ(CFG_FileQuery_EndOneQuery(source.c_str(), pstLocal), CFG_ERR_PARA_INVALID);
}

TEST_F(FileListTest, OneDatabaseFileIsQueriedAtATime)
{
    CFG_WAIT_MSG_BUF *pstContext = Request();
    const uint32_t uiTransNo = pstContext->uiTransNo;
    ASSERT_EQ(CFG_QueryFileCheckBegin(uiLrID(), 0, 7, uiTransNo, pstLocal), CFG_OK);
    EXPECT_EQ(CFG_QueryFileCheckBegin(uiLrID(), 0, 8, 1, pstLocal), CFG_ERR_SYSTEM_BUSY);
    CFG_QueryFileCheckEnd(uiLrID(), 0, 7, uiTransNo + 1); // another one's end
    EXPECT_EQ(CFG_QueryFileCheckBegin(uiLrID(), 0, 8, 1, pstLocal), CFG_ERR_SYSTEM_BUSY);
    // Its agent never came back.
    CFG_DeleteMsgFromQueueByContext(pstDomain->WaitQID, pstContext, pstLocal);
    EXPECT_EQ(CFG_QueryFileCheckBegin(uiLrID(), 0, 8, 1, pstLocal), CFG_OK);
    CFG_QueryFileEndBySessionDelete(8);
    EXPECT_EQ(g_stCfgQeryFlag.ucBusy, 0);
}

} // namespace
