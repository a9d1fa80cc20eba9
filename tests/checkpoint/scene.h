// Checkpoints without a board around them: files as the DBMS component writes them, and commits
// that are recorded as the commit road does it.
#pragma once
#include <string>
#include <vector>

#include "checkpoint/checkpoint_file.h"
#include "checkpoint/commit_checkpoint.h"
#include "checkpoint/management_file.h"
#include "frame/list.h"
#include "tests/fixture/component.h"

class CheckpointTest : public ComponentTest
{
protected:
    static constexpr uint16_t SESSION = 40;
    static constexpr char MNG[] = "data/lr/checkpoint/", CKP[] = "home/$_checkpoint/";

    void SetUp() override
    {
        ComponentTest::SetUp();
        pstLocal->stCheckpoint.uiMaxLabelNum = 20;
        pstSession = AddSession(SESSION);
        strcpy(pstSession->aucUserName, "smith");
        strcpy(pstSession->aucCurUserName, "smith");
        pstCb = CFG_GetCurVsCkpCb(0, pstLocal);
    }
    void TearDown() override
    {
        CFG_DeleteAllVsCkpCb(pstLocal);
        ComponentTest::TearDown();
    }

    // The DBMS component's part; the CRC of what it has written.
    uint32_t WriteFile(uint32_t uiCommitId, const std::string &text)
    {
        const std::string name = std::to_string(uiCommitId) + ".chk", path = CKP + name;
        Put("tmp/" + name, text);
        EXPECT_EQ(KEL_Zip(("tmp/" + name).c_str(), (path + ".zip").c_str(), 0, 1), CFG_OK);
        EXPECT_EQ(KEL_Rename((path + ".zip").c_str(), path.c_str()), CFG_OK);
        uint32_t uiCrc = 0;
        EXPECT_EQ(CMF_GetZipCfgFileCRC(path.c_str(), &uiCrc), CFG_OK);
        return uiCrc;
    }
    // A commit with a checkpoint; the update record is in stUpdate.
    uint32_t Commit(const char *szLabel = nullptr, uint32_t uiKind = CFG_CKP_KIND_COMMIT)
    {
        uint32_t uiCommitId = 0;
        EXPECT_EQ(CFG_AllocNewCommitId(0, &uiCommitId, pstLocal), CFG_OK);
        const CFG_CKP_SAVE_RESULT stSaved{0, WriteFile(uiCommitId, "configuration " + std::to_string(uiCommitId))};
        const CFG_CKP_UPDATE_REQ stReq{"a change", szLabel, uiCommitId, uiKind};
        stUpdate = {};
        return CFG_UpdateCkpInfoOnCommit(SESSION, 1, &stReq, &stSaved, &stUpdate, 0, pstLocal);
    }
    static std::vector<uint32_t> Ids(const DLL_LIST &stList)
    {
        std::vector<uint32_t> ids;
        for (const CFG_CKP_INFO &stCkp : ListOf<CFG_CKP_INFO>(stList))
            ids.push_back(stCkp.stRec.uiCommitId);
        return ids;
    }
    uint32_t BaseId() const { return pstCb->pstBase ? pstCb->pstBase->stRec.uiCommitId : UINT32_MAX - 1; }
    static bool IsIn(const char *szFolder, uint32_t uiCommitId)
    {
        return Exists(szFolder + std::to_string(uiCommitId) + ".chk");
    }
    // What a restart of the board leaves in memory, and what it reads.
    uint32_t Restart(uint32_t uiActive = 1)
    {
        CFG_DeleteAllVsCkpCb(pstLocal);
        pstCb->NextCommitId = pstCb->PreCommitId = 0;
        return CFG_RestoreCkpCB(uiActive, 0, pstLocal);
    }

    CFG_SESSION_CB *pstSession = nullptr;
    CFG_VS_CKP_CB *pstCb = nullptr;
    CFG_CKP_UPDATE_REC stUpdate{};
};
