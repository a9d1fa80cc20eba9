// The component's requests to itself (saves, transfers), which a test answers.
#pragma once
#include <string>
#include <vector>

#include "file/operation/operation_file.h"
#include "file/save/automatic_save.h"
#include "file/save/save.h"
#include "file/server/periodic_backup.h"
#include "frame/entry/dispatch.h"
#include "frame/message/application_message.h"
#include "frame/queue/app_context.h"
#include "frame/state/auto_save_settings.h"
#include "platform/depository/virtual_system.h"
#include "session/app_trans.h"
#include "tests/fixture/component.h"

// Stands between the component and its own message queue, so that a test plays the part of whoever
// carries out a save or transfer. Messages pass through the hook set in SetUp: Take keeps the
// requests and the rest goes on to CFG_CompMsgProc. A test advances time, calls Asked to collect
// what was sent, and finishes each request with Answer, which finds the waiting sub-transaction by
// the number Take recorded.
class OwnRequests : public ComponentTest
{
protected:
    struct Request {
        uint32_t uiTransNo, uiClassId, uiVrID;
        std::vector<uint8_t> record;

        // A size mismatch fails the test, but the copy stops at the smaller size, so the rest of
        // stRec stays zero. Rec must be trivially copyable.
        template <class Rec> Rec As() const
        {
            Rec stRec{};
            EXPECT_EQ(record.size(), sizeof(stRec));
            memcpy(&stRec, record.data(), std::min(record.size(), sizeof(stRec)));
            return stRec;
        }
    };

    void SetUp() override
    {
        ComponentTest::SetUp();
        ASSERT_NE(DEP_VsCommCBInsert(pstLocal->uiLrID, 0, pstLocal), nullptr);
        DEP_VsStateSet(pstLocal->uiLrID, 0, 1);
        CFG_AUTOSAVE_CB &stSave = Settings();
        stSave.uiLrID = pstLocal->uiLrID;
        stSave.TransId = 0xFFFF;
        // No save is running at the start; while one waits for its answer this is 0.
        stSave.bFinished = 1;
        stSave.uiCpulimit = 100; // whatever else the machine does
        stSave.stLocalBackup.pstAutoSave = &stSave;
        PLT_ListInit(&stSave.stLocalBackup.stFileList);
        // A taken message reports CFG_OK, so the sender sees it as delivered and goes on waiting
        // for the answer.
        onMessage = [this](DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal) {
            return Take(pstMsg) ? CFG_OK : CFG_CompMsgProc(pstMsg, pstLocal);
        };
    }

    // What still runs goes with the domain.
    void TearDown() override
    {
        CFG_DestroyAutoSaveCB(&Settings(), pstLocal);
        CFG_InitBackupServerCB(&pstDomain->stCycleBackup, pstLocal);
        ComponentTest::TearDown();
    }

    CFG_AUTOSAVE_CB &Settings() const { return pstDomain->stAutoSave; }

    // Everything that was asked for since the last call.
    std::vector<Request> Asked()
    {
        PLT_RunUntilIdle(5000);
        return std::exchange(requests, {});
    }
    void Answer(const Request &stRequest, uint32_t uiRet)
    {
        CFG_SUB_TRANS_CTX *pstSub = nullptr;
        ASSERT_EQ(CFG_GetSubTransMsgContextByTransId(stRequest.uiTransNo, &pstSub, pstLocal), CFG_OK);
        CFG_SubTransSchduler(pstSub, CFG_SUB_EVT_FINISH, uiRet, nullptr, pstLocal);
    }

private:
    bool Take(const DMS_MSG *pstMsg)
    {
        constexpr uint16_t ACTION = 11;
        if (CFG_CommMsgIntfGet(pstMsg) != CFG_INTF_SMP || CFG_CommMsgSubIntfGet(pstMsg) != CFG_SUBINTF_APPCFG ||
            pstMsg->ucMsgType != CFG_APPCFGI_INNER_CONFIG)
            return false;
        const CMF_ATOM *pstAtom = CMF_GetValidInnerAtom(pstMsg, nullptr, pstLocal);
        void *pvRec = nullptr;
        uint32_t uiLen = 0;
        // A message of this type without a readable action record is still swallowed, just not
        // recorded.
        if (pstAtom && pstAtom->usOpCode == ACTION && !CMF_GetRecData(pstAtom, &pvRec, &uiLen)) {
            // The bytes are copied, so a Request stays valid after its message is gone.
            const auto *pucRec = static_cast<const uint8_t *>(pvRec);
            requests.push_back(
                {MsgTransNo(pstMsg), pstAtom->uiClassId, AppcfgiHead(pstMsg)->uiVrID, {pucRec, pucRec + uiLen}});
        }
        return true;
    }
    std::vector<Request> requests;
};
