// Configuration operations that a management station asks for, from the row to the result.
#include <gmock/gmock.h>

#include "file/inner_transaction.h"
#include "file/operation/backup_recover.h"
#include "file/operation/operation_run.h"
#include "file/save/save_prohibition.h"
#include "file/server/backup_server.h"
#include "file/startup/delete_startup.h"
#include "file/startup/startup_action.h"
#include "frame/time/auto_save_timer.h"
#include "platform/database/data_type.h"
#include "platform/system/archive.h"
#include "platform/system/startup.h"
#include "query/action.h"
#include "query/display/operation_display.h"
#include "session/lock/startup_lock.h"
#include "tests/file/own_requests.h"

using testing::ElementsAre;

namespace
{

constexpr uint32_t Fields(std::initializer_list<uint32_t> fields)
{
    uint32_t bits = 0;
    for (uint32_t field : fields)
        bits |= 1u << (field - 1);
    return bits;
}
constexpr uint32_t WHOLE_ROW = Fields({1, 2, 3, 4, 5, 6, 7, 9});

class Operations : public OwnRequests
{
protected:
    static constexpr uint32_t CHANNEL = 7;
    static constexpr uint16_t SESSION = 5;

    void SetUp() override
    {
        OwnRequests::SetUp();
        ASSERT_EQ(CFG_MakeStartupFileDirReady(pstLocal->uiLrID, 0, pstLocal), CFG_OK);
        CFG_SESSION_CB *pstSession = AddSession(SESSION);
        pstSession->uiChannelID = CHANNEL;
        strcpy(pstSession->aucUserName, "operator");
        AddSession(SESSION + 1); // of the component itself: without a channel
        pstDomain->stStartupLock = {.usLockStartSsnID = CFG_SESSION_NONE,
                                    .usOperSsnID = CFG_SESSION_NONE,
                                    .uiOperation = CFG_STARTUP_OPER_NONE};
        Block().uiLrID = pstLocal->uiLrID;
        Block().uiSubTransId = CFG_QVCM_TRANS_NONE;
        PLT_ListInit(&Block().stResultList);
        CFG_QVCM_DestroyCB(&Block(), pstLocal);
        onMessage = [this, others = onMessage](DMS_MSG *pstMsg, CFG_LOCAL_DATA *pstLocal) {
            if (CFG_CommMsgIntfGet(pstMsg) != CFG_INTF_SMP)
                return others(pstMsg, pstLocal);
            if (pstMsg->ucMsgType == CFG_APPCFGI_ACTION) {
                answers.push_back({CMF_GetTransType(pstMsg), CMF_GetMsgResult(pstMsg)});
                return CFG_OK;
            }
            const CMF_ATOM *pstAtom = CMF_GetValidInnerAtom(pstMsg, nullptr, pstLocal);
            return pstAtom && pstAtom->uiClassId == CFG_CLASS_QVCM_OPT ? TakeRow(pstMsg) : others(pstMsg, pstLocal);
        };
    }
    void TearDown() override
    {
        CFG_QVCM_DestroyCB(&Block(), pstLocal);
        OwnRequests::TearDown();
    }
    CFG_QVCM_CB &Block() { return pstDomain->stQvcm; }
    const CFG_QVCM_RSLT_REC &Result()
    {
        return reinterpret_cast<CFG_QVCM_RSLT_NODE *>(PLT_ListLast(&Block().stResultList))->stRslt;
    }
    uint32_t State() { return Result().stResult.uiState; }

    static CFG_QVCM_OPT_ENTRY Row(uint32_t uiType, uint32_t uiProtocol, const char *szFile, uint32_t uiIndex = 1)
    {
        CFG_QVCM_OPT_ENTRY stRow{};
        stRow.Index = uiIndex;
        stRow.Type = uiType;
        stRow.Protocol = uiProtocol;
        stRow.RowStatus = CFG_QVCM_ROW_CREATE_AND_GO;
        stRow.ServIpAddr = 0x0A000001;
        stRow.uiServAddrType = 1;
        stRow.uiChannelId = CHANNEL;
        strcpy(stRow.FileName, szFile);
        strcpy(stRow.UserName, "station");
        strcpy(stRow.PassWd, "secret");
        strcpy(stRow.szSsnUserName, "operator");
        return stRow;
    }

    // An action with these fields of the record.
    template <class Rec>
    uint32_t Act(CFG_ACTION_FN *pfnAct, uint32_t uiClassId, const Rec &stRec, uint32_t uiFieldNum, uint32_t uiFields)
    {
        DMS_MSG *pstReq = nullptr, *pstRsp = nullptr;
        EXPECT_EQ(CMF_CreateInitMsg(CFG_APPCFGI_ACTION, CID, &pstReq), CFG_OK);
        const Msg request(pstReq);
        CMF_SetLRID(pstReq, pstLocal->uiLrID);
        CMF_SetSessionID(pstReq, SESSION);
        EXPECT_EQ(CMF_AddAtom(pstReq, 11, uiClassId, sizeof(stRec), &stRec, uiFieldNum), CFG_OK);
        CMF_ATOM *pstAtom = CMF_GetValidInnerAtom(pstReq, nullptr, pstLocal);
        memcpy(static_cast<void *>(pstAtom + 1), &uiFields, sizeof(uiFields));
        const uint32_t uiRet = pfnAct(pstReq, pstAtom, pstLocal, &pstRsp);
        const Msg answer(pstRsp);
        return uiRet || !pstRsp ? uiRet : CMF_GetMsgResult(pstRsp);
    }
    uint32_t Set(const CFG_QVCM_OPT_ENTRY &stRow, uint32_t uiFields = WHOLE_ROW)
    {
        return Act(CFG_QVCM_OptTblProc, CFG_CLASS_QVCM_OPT, stRow, 21, uiFields);
    }
    uint32_t SetStatus(uint32_t uiStatus, uint32_t uiFields = Fields({1, 9}))
    {
        CFG_QVCM_OPT_ENTRY stRow = Row(0, 0, "");
        stRow.RowStatus = uiStatus;
        return Set(stRow, uiFields);
    }

    // The next request of the operation, which must be of this class.
    Request Next(uint32_t uiClassId)
    {
        auto requests = Asked();
        EXPECT_EQ(requests.size(), 1u);
        if (requests.size() != 1)
            return {};
        EXPECT_EQ(requests[0].uiClassId, uiClassId);
        return requests[0];
    }
    // The started operation takes its first step.
    void Begin()
    {
        execution = Next(CFG_ACTION_QVOPT_EXEC);
        const auto uiIndex = execution.As<uint32_t>();
        EXPECT_EQ(Act(CFG_ActionQvCfgOptExecProc, CFG_ACTION_QVOPT_EXEC, uiIndex, 1, 1), CFG_OK);
    }
    void Start(const CFG_QVCM_OPT_ENTRY &stRow)
    {
        ASSERT_EQ(Set(stRow), CFG_OK);
        Begin();
    }
    void End(uint32_t uiRet) { Answer(execution, uiRet); }

    struct Reply {
        uint8_t ucPhase;
        uint32_t uiResult;
        bool operator==(const Reply &) const = default;
    };
    std::vector<Reply> answers;
    Request execution{};

private:
    // A row that the component sets for an application.
    uint32_t TakeRow(DMS_MSG *pstMsg)
    {
        DMS_MSG *pstRsp = nullptr;
        uint32_t uiRet =
            CFG_QVCM_OptTblProc(pstMsg, CMF_GetValidInnerAtom(pstMsg, nullptr, pstLocal), pstLocal, &pstRsp);
        const Msg answer(pstRsp);
        if (!uiRet && pstRsp)
            uiRet = CMF_GetMsgResult(pstRsp);
        Answer({MsgTransNo(pstMsg), 0, 0, {}}, uiRet);
        return CFG_OK;
    }
};

TEST_F(Operations, TheRunningConfigurationIsSavedAndSent)
{
    Start(Row(CFG_QVCM_RUN2NET, CFG_TRANSFER_SFTP, "lab.cfg"));
    const Request save = Next(CFG_ACTION_SAVE);
    const auto stSave = save.As<CFG_SAVE_REC>();
    EXPECT_EQ(stSave.ucSaveType, CFG_SAVE_TO_NETWORK);
    EXPECT_THAT(std::string(stSave.szFileName), testing::EndsWith("/data/0_qvRun2Net.cfg"));
    Put(stSave.szFileName, "saved");
    Answer(save, CFG_OK);

    const Request transfer = Next(CFG_ACTION_TRANSFILE);
    const auto stTransfer = transfer.As<CFG_QVCM_TRANSFILE_REC>();
    EXPECT_STREQ(stTransfer.szSrcFile, "qvRun2Net.sys");
    EXPECT_STREQ(stTransfer.szDstFile, "lab.cfg");
    EXPECT_STREQ(stTransfer.acPasswd, "secret");
    EXPECT_EQ(Content("home/qvRun2Net.sys"), "saved");
    const CFG_QVCM_TRANSFILE_REC *pstKept = CFG_QVCM_GetTransFileByTblIndex(&Block(), 1, pstLocal);
    ASSERT_NE(pstKept, nullptr);
    EXPECT_STREQ(pstKept->szDstFile, "lab.cfg");
    EXPECT_THAT(pstKept->acPasswd, testing::Each(0));
    EXPECT_EQ(State(), CFG_QVCM_STATE_ACTIVE);
    EXPECT_EQ(SetStatus(CFG_QVCM_ROW_DESTROY), CFG_ERR_OP_TYPE_INVALID) << "it runs";

    PLT_ClockMove(2000);
    Answer(transfer, CFG_OK);
    End(CFG_OK);
    EXPECT_EQ(State(), CFG_QVCM_STATE_SUCCESS);
    EXPECT_EQ(+Result().uiProgress, 100u);
    EXPECT_EQ(+Result().stResult.uiElapsed, 200u);
    EXPECT_FALSE(Exists("home/qvRun2Net.sys"));
    EXPECT_EQ(+Block().usAppSessionId, CFG_SESSION_NONE);

    // The row stays for the station to read, but not for ever.
    const auto stNext = Row(CFG_QVCM_RUN2NET, CFG_TRANSFER_SFTP, "lab.cfg", 2);
    EXPECT_EQ(Set(stNext), CFG_ERR_EXISIT_ANOTHER_OPERATION);
    PLT_ClockMove(5 * 60000);
    EXPECT_EQ(Set(stNext), CFG_OK);
}

TEST_F(Operations, ARowIsFilledInSteps)
{
    auto stRow = Row(CFG_QVCM_RUN2NET, CFG_TRANSFER_FTP, "");
    stRow.RowStatus = CFG_QVCM_ROW_CREATE_AND_WAIT;
    EXPECT_EQ(Set(stRow, Fields({2, 9})), CFG_ERR_PARA_INVALID) << "it says no index";
    EXPECT_EQ(Set(stRow, Fields({1, 2, 3, 9})), CFG_OK);
    EXPECT_EQ(+Block().stEntry.RowStatus, CFG_QVCM_ROW_NOT_READY);
    EXPECT_EQ(SetStatus(CFG_QVCM_ROW_ACTIVE), CFG_ERR_PARA_INVALID) << "no file";
    EXPECT_EQ(SetStatus(CFG_QVCM_ROW_NOT_READY), CFG_ERR_OP_TYPE_INVALID);
    EXPECT_EQ(SetStatus(0x10001), CFG_ERR_OP_TYPE_INVALID);
    PLT_ClockMove(3600000);
    EXPECT_EQ(Set(Row(CFG_QVCM_RUN2NET, CFG_TRANSFER_FTP, "a.cfg", 2)), CFG_ERR_EXISIT_ANOTHER_OPERATION)
        << "a row that was never started does not age";

    strcpy(stRow.FileName, "a.exe");
    EXPECT_EQ(Set(stRow, Fields({1, 4})), CFG_ERR_FILENAME_INVALID);
    strcpy(stRow.FileName, "a.cfg");
    EXPECT_EQ(Set(stRow, Fields({1, 4})), CFG_OK);
    EXPECT_EQ(+Block().stEntry.RowStatus, CFG_QVCM_ROW_NOT_IN_SERVICE);

    // An operation that cannot start leaves the row as it was, so that it can be tried again.
    Block().stEntry.uiChannelId = 99;
    EXPECT_NE(SetStatus(CFG_QVCM_ROW_ACTIVE), CFG_OK);
    EXPECT_EQ(+Block().stEntry.RowStatus, CFG_QVCM_ROW_NOT_IN_SERVICE);
    Block().stEntry.uiChannelId = CHANNEL;
    EXPECT_EQ(SetStatus(CFG_QVCM_ROW_ACTIVE), CFG_OK);
    EXPECT_EQ(SetStatus(CFG_QVCM_ROW_ACTIVE), CFG_ERR_EXISIT_ANOTHER_OPERATION);

    // Cancelling it needs exactly five fields.
    Begin();
    Next(CFG_ACTION_SAVE);
    EXPECT_EQ(SetStatus(CFG_QVCM_ROW_NOT_IN_SERVICE, Fields({1, 9, 2, 3})), CFG_ERR_PARA_INVALID);
    EXPECT_EQ(SetStatus(CFG_QVCM_ROW_NOT_IN_SERVICE, Fields({1, 9, 2, 3, 4})), CFG_OK);
    EXPECT_EQ(State(), 20u);
    EXPECT_EQ(SetStatus(CFG_QVCM_ROW_DESTROY), CFG_OK);
    EXPECT_EQ(+Block().stEntry.Index, 0u);
}

TEST_F(Operations, NamesAndServersAreChecked)
{
    const std::string longName = std::string(61, 'n') + ".cfg";
    const struct {
        uint32_t uiType, uiProtocol;
        std::string file, url;
        uint32_t uiRet;
    } aCases[] = {
        {CFG_QVCM_RUN2STARTUP, 1, longName.substr(1), "", CFG_OK},
        {CFG_QVCM_RUN2STARTUP, 1, longName, "", CFG_ERR_FILENAME_INVALID},
        {CFG_QVCM_RUN2NET, 1, ".cfg", "", CFG_ERR_FILENAME_INVALID},
        {CFG_QVCM_NET2RUN, 1, "a.zip", "", CFG_ERR_PARA_INVALID},
        {2, 1, "a.cfg", "", CFG_ERR_PARA_INVALID},
        {CFG_QVCM_RUN2NET, 6, "a.cfg", "", CFG_ERR_PARA_INVALID},
        {CFG_QVCM_RUN2NET, CFG_TRANSFER_URL, "a.cfg", "", CFG_ERR_PARA_INVALID},
        {CFG_QVCM_RUN2NET, CFG_TRANSFER_URL, "a.cfg", "http://b/b.cfg", 0x801FEB},
        {CFG_QVCM_RUN2NET, CFG_TRANSFER_URL, "a.cfg", "http://b/a.cfg", CFG_OK},
    };
    for (const auto &stCase : aCases) {
        auto stRow = Row(stCase.uiType, stCase.uiProtocol, stCase.file.c_str());
        strcpy(stRow.acUrl, stCase.url.c_str());
        EXPECT_EQ(Set(stRow), stCase.uiRet) << stCase.uiType << " " << stCase.file << " " << stCase.url;
        CFG_QVCM_DestroyCB(&Block(), pstLocal);
    }
    // A text that fills its field has no end.
    auto stRow = Row(CFG_QVCM_RUN2NET, 1, "a.cfg");
    memset(stRow.PassWd, 'x', sizeof(stRow.PassWd));
    EXPECT_NE(Set(stRow), CFG_OK);
}

TEST_F(Operations, TheResultSaysWhatWentWrong)
{
    ASSERT_EQ(Set(Row(CFG_QVCM_RUN2NET, 1, "a.cfg")), CFG_OK);
    strcpy(Block().szBatchFile, "batch.tmp");
    const struct {
        uint32_t uiStep, uiInfoCode;
        const char *szText;
        uint32_t uiState;
    } aCases[] = {
        {CFG_QVCM_STEP_SAVE, 2859, "", 12},
        {CFG_QVCM_STEP_TRANSFER, 333, "", 17},
        {CFG_QVCM_STEP_TRANSFER, 27329, "", 7},
        {CFG_QVCM_STEP_TRANSFER, 1, "", 14},
        {CFG_QVCM_STEP_CLI_BATCH, 1208, "execute batch.tmp", 23},
        {CFG_QVCM_STEP_CLI_BATCH, 1208, "port port1", 19},
        {CFG_QVCM_STEP_ZFTP_WAIT, 1437, "", 14},
        {CFG_QVCM_STEP_SET_STARTUP, 1, "", 26},
        {CFG_QVCM_STEP_STARTED, 333, "", 19},
    };
    for (const auto &stCase : aCases) {
        DMS_MSG *pstRsp = nullptr;
        ASSERT_EQ(CMF_CreateInitMsg(CFG_APPCFGI_ACTION, CID, &pstRsp), CFG_OK);
        CMF_SetTransType(pstRsp, PLT_PHASE_ANSWER);
        CMF_AddOpInfoArea(pstRsp, 11, 1, 1);
        CMF_AddInfoItem(pstRsp, stCase.uiInfoCode);
        CMF_AddInfoFieldEx(pstRsp, 25, static_cast<uint16_t>(strlen(stCase.szText) + 1), stCase.szText);
        const auto *pstRec = CFG_QVCM_UpdateCurRsltRec(&Block(), stCase.uiStep, CFG_ERR_SYSTEM_BUSY, &pstRsp, pstLocal);
        const Msg answer(pstRsp);
        ASSERT_NE(pstRec, nullptr);
        EXPECT_EQ(pstRec->stResult.uiState, stCase.uiState) << stCase.uiStep << " " << stCase.uiInfoCode;
        EXPECT_STREQ(pstRec->szDescr, g_astQvCfgOperateDescrMap[stCase.uiState].szText);
    }
}

TEST_F(Operations, OldResultsMakeRoomForNewOnes)
{
    auto Indexes = [this] {
        std::vector<uint32_t> indexes;
        uint32_t uiAt = 0;
        while (const auto *pstRec = CFG_QVCM_GetNextCfgOptRsltRecByTblIndex(&Block(), uiAt, pstLocal))
            indexes.push_back(uiAt = pstRec->stResult.uiResultIndex);
        return indexes;
    };
    for (uint32_t n = 0; n < 6; ++n)
        ASSERT_EQ(CFG_QVCM_QvCfgOptRsltAddRow(&Block(), 1, 3, 1, pstLocal), CFG_OK);
    EXPECT_THAT(Indexes(), ElementsAre(2, 3, 4, 5, 6));
    const auto SetOptions = [this](uint32_t uiAge, uint32_t uiMax) {
        return Act(CFG_QVCM_GlobalOptProc, CFG_CLASS_QVCM_GLOBAL, CFG_QVCM_GLOBAL_DISP_REC{0, uiAge, uiMax}, 3,
                   Fields({2, 3}));
    };
    EXPECT_EQ(SetOptions(60, 2), CFG_OK);
    EXPECT_THAT(Indexes(), ElementsAre(5, 6));
    EXPECT_EQ(SetOptions(60, 51), CFG_ERR_PARA_INVALID);
    EXPECT_EQ(SetOptions(61, 2), CFG_ERR_PARA_INVALID);
    EXPECT_EQ(+Block().ucAgeTime, 60);
}

class Fetching : public Operations
{
protected:
    void SetUp() override
    {
        Operations::SetUp();
        Put("home/old.cfg", "old");
        Put("home/other.cfg", "other");
        CFG_SetNextStartupFile(pstLocal->uiLrID, 0, "old.cfg", pstLocal);
    }
    // Until the file is in place and shall become the next startup file, under the name that is returned.
    std::string Fetch(const char *szFile)
    {
        Start(Row(CFG_QVCM_NET2STARTUP, CFG_TRANSFER_FTP, szFile));
        const Request transfer = Next(CFG_ACTION_TRANSFILE);
        const std::string fetched = std::string("home/") + transfer.As<CFG_QVCM_TRANSFILE_REC>().szDstFile;
        Put(fetched, "new");
        if (CFG_IsZipFile(szFile, pstLocal)) {
            EXPECT_EQ(CFG_ZipStartupFile(fetched.c_str(), fetched.c_str(), pstLocal), CFG_OK);
        }
        Answer(transfer, CFG_OK);
        setting = Next(CFG_ACTION_SET_STARTUP);
        return setting.As<CFG_SET_STARTUP_REC>().szFileName;
    }
    void Finish(uint32_t uiRet)
    {
        Answer(setting, uiRet);
        End(uiRet);
    }
    Request setting{};
};

TEST_F(Fetching, AFailureTakesAwayOnlyTheFetchedFile)
{
    pstLocal->stPolicy.ucMode = 1; // it keeps its name
    EXPECT_EQ(Fetch("dir/new.txt"), "new.cfg");
    EXPECT_THAT(Content("home/new.cfg"), testing::StartsWith("new")); // and its code
    Finish(CFG_ERR_PARA_INVALID);
    EXPECT_FALSE(Exists("home/new.cfg"));
    EXPECT_EQ(State(), 3u);
    EXPECT_EQ(pstDomain->stStartupLock.usOperSsnID, CFG_SESSION_NONE);
    EXPECT_EQ(pstDomain->stStartupLock.uiOperation, CFG_STARTUP_OPER_NONE);
    EXPECT_EQ(SetStatus(CFG_QVCM_ROW_DESTROY), CFG_OK);

    pstLocal->stPolicy.ucMode = 0; // it gets that of the startup file
    EXPECT_EQ(Fetch("other.zip"), "old.zip");
    Finish(CFG_ERR_PARA_INVALID);
    EXPECT_FALSE(Exists("home/old.zip"));
    EXPECT_EQ(SetStatus(CFG_QVCM_ROW_DESTROY), CFG_OK);

    EXPECT_EQ(Fetch("other.cfg"), "old.cfg");
    Finish(CFG_ERR_PARA_INVALID);
    EXPECT_EQ(Content("home/old.cfg"), "old") << "the board starts from it";
    EXPECT_EQ(Content("home/other.cfg"), "other");
    EXPECT_EQ(SetStatus(CFG_QVCM_ROW_DESTROY), CFG_OK);

    EXPECT_EQ(Fetch("other.cfg"), "old.cfg");
    Put("home/old.cfg", "saved meanwhile");
    Finish(CFG_ERR_PARA_INVALID);
    EXPECT_EQ(Content("home/old.cfg"), "saved meanwhile");
}

TEST_F(Fetching, AFileFromAStationIsTakenBack)
{
    pstLocal->stPolicy.ucMode = 1;
    Start(Row(CFG_QVCM_NET2STARTUP, CFG_TRANSFER_ZFTP, "old.cfg"));
    const Request waiting = Next(CFG_ACTION_ZFTP_STATUS);
    EXPECT_EQ(waiting.As<CFG_ZFTP_STATUS_REC>().uiPut, 0u);
    EXPECT_EQ(State(), CFG_QVCM_STATE_ZFTP_WAIT);
    EXPECT_EQ(+Result().uiWait, 4u);
    Put("/mnt/tmpfs/cfg/old.cfg", "new");
    Answer(waiting, CFG_OK);
    setting = Next(CFG_ACTION_SET_STARTUP);
    EXPECT_THAT(Content("home/old.cfg"), testing::StartsWith("new"));
    Finish(CFG_ERR_PARA_INVALID);
    EXPECT_EQ(Content("home/old.cfg"), "old");
    EXPECT_NE(CFG_DeleteFile("home/old.cfg", pstLocal), CFG_OK) << "it is protected again";
    EXPECT_FALSE(Exists("/mnt/tmpfs/cfg/tmp/old.cfg"));
    EXPECT_EQ(SetStatus(CFG_QVCM_ROW_DESTROY), CFG_OK);

    Start(Row(CFG_QVCM_NET2STARTUP, CFG_TRANSFER_ZFTP, "../../x.cfg"));
    EXPECT_TRUE(Asked().empty());
    EXPECT_EQ(State(), 13u);
}

// Only while the next start would really use the fetched file.
TEST_F(Fetching, AutomaticSavesRestAfterwards)
{
    pstLocal->stPolicy.ucMode = 1;
    pstLocal->stPolicy.usNetStartupMinutes = 10;
    pstLocal->stPolicy.usNetStartupCount = 3;
    const struct {
        const char *szNext;
        uint32_t uiRet, uiForbidden;
    } aCases[] = {{"new.cfg", CFG_ERR_PARA_INVALID, 0}, {"other.cfg", CFG_OK, 0}, {"new.cfg", CFG_OK, 1}};
    for (const auto &stCase : aCases) {
        Fetch("new.cfg");
        EXPECT_NE(Settings().bWaitForbid, 0u);
        CFG_SetNextStartupFile(pstLocal->uiLrID, 0, stCase.szNext, pstLocal);
        Finish(stCase.uiRet);
        EXPECT_EQ(Settings().bWaitForbid, 0u);
        EXPECT_EQ(Settings().bForbid, stCase.uiForbidden) << stCase.szNext << " " << stCase.uiRet;
        EXPECT_EQ(SetStatus(CFG_QVCM_ROW_DESTROY), CFG_OK);
    }
    CFG_AutoSaveForbidTimerDestroyForVs(pstLocal->uiLrID, 0, pstLocal);
    Settings().bFinished = 0;
    EXPECT_EQ(Set(Row(CFG_QVCM_NET2STARTUP, 1, "new.cfg")), CFG_ERR_SYSTEM_BUSY) << "a save runs";
    EXPECT_EQ(+Block().stEntry.Index, 0u);
    Settings().bFinished = 1;
}

// What was reserved for it is free again, or else no automatic save would run any more.
TEST_F(Fetching, AnOperationReservesNothingBeyondItsEnd)
{
    pstLocal->stPolicy.usNetStartupMinutes = pstLocal->stPolicy.usDelStartupMinutes = 10;
    pstLocal->stPolicy.usNetStartupCount = pstLocal->stPolicy.usDelStartupCount = 3;
    Start(Row(CFG_QVCM_DELETE_STARTUP, CFG_TRANSFER_FTP, "a.cfg")); // which no row can ask for
    End(CFG_ERR_PARA_INVALID);
    EXPECT_EQ(Settings().bWaitForbid, 0u);
    EXPECT_EQ(SetStatus(CFG_QVCM_ROW_DESTROY), CFG_OK);

    Fetch("other.cfg");
    Answer(setting, CFG_OK);
    EXPECT_EQ(State(), CFG_QVCM_STATE_SUCCESS);
    EXPECT_EQ(SetStatus(CFG_QVCM_ROW_DESTROY), CFG_OK) << "the station has seen it first";
    End(CFG_OK);
    EXPECT_EQ(Settings().bWaitForbid, 0u);
    EXPECT_EQ(Settings().bForbid, 1u);
    EXPECT_EQ(+Block().stEntry.Index, 0u);
    CFG_AutoSaveForbidTimerDestroyForVs(pstLocal->uiLrID, 0, pstLocal);

    Fetch("other.cfg");
    pstLocal->stPolicy.usNetStartupMinutes = 0; // somebody changes the settings meanwhile
    Finish(CFG_OK);
    EXPECT_EQ(Settings().bWaitForbid, 0u);
}

TEST_F(Fetching, CommandsRunAsTheRequester)
{
    const std::string others = "Send2CliRun_1_2_3Ls" + std::to_string(pstLocal->uiLrID) + "_Vs3.bat";
    Put("var/log/" + others, "port port3");
    Start(Row(CFG_QVCM_NET2RUN, CFG_TRANSFER_TFTP, "commands.txt"));
    const Request transfer = Next(CFG_ACTION_TRANSFILE);
    Put("home/qvNet2Run.sys", "port port1");
    Answer(transfer, CFG_OK);
    const Request batch = Next(CFG_ACTION_CLI_BATCH);
    const auto stBatch = std::make_unique<CFG_CLI_BATCH_REC>(batch.As<CFG_CLI_BATCH_REC>());
    EXPECT_STREQ(stBatch->szUserName, "operator");
    EXPECT_EQ(+stBatch->uiChannelId, CHANNEL);
    const std::string file = Block().szBatchFile;
    EXPECT_THAT(std::string(stBatch->szCommand), testing::EndsWith(" \r\n execute " + file + "\r\n"));
    EXPECT_EQ(Content("home/" + file), "port port1");
    Answer(batch, CFG_OK);
    End(CFG_OK);
    EXPECT_EQ(State(), CFG_QVCM_STATE_SUCCESS);
    EXPECT_FALSE(Exists("home/" + file));
    EXPECT_FALSE(Exists("var/log/" + file));
    EXPECT_TRUE(Exists("var/log/" + others)) << "a virtual system may still be executing it";
}

// In the form that the remote name asks for.
TEST_F(Fetching, TheStartupFileIsSent)
{
    CFG_SetNextStartupFile(pstLocal->uiLrID, 0, "packed.zip", pstLocal);
    ASSERT_EQ(KEL_Zip("home/old.cfg", "home/packed.zip", 0, 1), CFG_OK);
    Start(Row(CFG_QVCM_STARTUP2NET, CFG_TRANSFER_FTP, "plain.cfg"));
    Request transfer = Next(CFG_ACTION_TRANSFILE);
    EXPECT_EQ(Content(std::string("home/") + transfer.As<CFG_QVCM_TRANSFILE_REC>().szSrcFile), "old");
    Answer(transfer, CFG_OK);
    End(CFG_OK);
    EXPECT_EQ(SetStatus(CFG_QVCM_ROW_DESTROY), CFG_OK);

    CFG_SetNextStartupFile(pstLocal->uiLrID, 0, "old.cfg", pstLocal);
    Start(Row(CFG_QVCM_STARTUP2NET, CFG_TRANSFER_FTP, "packed.zip"));
    transfer = Next(CFG_ACTION_TRANSFILE);
    EXPECT_TRUE(CMF_IsZipFile((std::string("home/") + transfer.As<CFG_QVCM_TRANSFILE_REC>().szSrcFile).c_str()));
    Answer(transfer, CFG_OK);
    End(CFG_OK);
    EXPECT_EQ(SetStatus(CFG_QVCM_ROW_DESTROY), CFG_OK);

    Start(Row(CFG_QVCM_STARTUP2NET, CFG_TRANSFER_FTP, "whole.dat"));
    EXPECT_TRUE(Asked().empty());
    EXPECT_EQ(State(), 13u);
}

// ---- What applications ask for ---------------------------------------------------------------------

TEST_F(Operations, AnApplicationAsksForABackup)
{
    CFG_BAKRCOV_REC stRec{};
    stRec.OperIndex = 3;
    stRec.OperType = 1;
    stRec.TransType = CFG_TRANSFER_SFTP;
    strcpy(stRec.FileName, "lab.zip");
    const uint32_t uiServer = 0x0A000001;
    memcpy(stRec.ServerIp.aucAddr, &uiServer, sizeof(uiServer));
    strcpy(stRec.UserName, "station");
    strcpy(stRec.Password, "secret");
    constexpr uint32_t GIVEN = Fields({1, 2, 3, 4, 5, 6, 7});
    auto Ask = [this](const CFG_BAKRCOV_REC &stRec, uint32_t uiFields) {
        return Act(CFG_BAKRCOVOPER_proc, CFG_ACTION_BAK_RECOVER, stRec, 13, uiFields);
    };
    EXPECT_EQ(Ask(stRec, GIVEN | Fields({10})), CFG_INFO_BAKRCOV_PORT);
    CFG_BAKRCOV_REC stLong = stRec;
    stLong.TransType = CFG_TRANSFER_ZFTP;
    strcpy(stLong.FileName, (std::string(109, 'n') + ".cfg").c_str());
    EXPECT_EQ(Ask(stLong, GIVEN), CFG_INFO_BAKRCOV_NAME_TOO_LONG);

    // Neither port nor source is given: the row is made all the same.
    ASSERT_EQ(Ask(stRec, GIVEN), CFG_OK);
    Begin();
    Asked();
    const Reply stAccepted{PLT_PHASE_ANSWER, CFG_OK};
    EXPECT_THAT(answers, testing::Contains(stAccepted));
    EXPECT_EQ(+Block().stEntry.Type, CFG_QVCM_RUN2NET);
    EXPECT_EQ(+Block().stEntry.Index, 3u);
    answers.clear();
    ASSERT_EQ(Ask(stRec, GIVEN), CFG_OK);
    Asked();
    EXPECT_THAT(answers, ElementsAre(Reply{PLT_PHASE_ANSWER, CFG_ERR_EXISIT_ANOTHER_OPERATION}));

    CFG_AppTransSchduler(Block().usAppSessionId, Block().uiAppTransId, CFG_APP_EVT_CANCEL, CFG_OK, nullptr, pstLocal);
    End(CFG_ERR_OPERATION_CANCELED);
    EXPECT_EQ(+Block().stEntry.Index, 0u) << "the component clears its own row";
}

TEST_F(Operations, AServerMayHaveAnIpv6Address)
{
    ASSERT_EQ(SYS_InitDataType(), 0u);
    ASSERT_EQ(SYS_RegisterDBExtendDataType(), 0u);
    CFG_BAKRCOV_REC stRec{};
    stRec.OperIndex = stRec.TransType = 1;
    stRec.OperType = 2;
    strcpy(stRec.FileName, "lab.cfg");
    strcpy(stRec.UserName, "station");
    strcpy(stRec.Password, "secret");
    stRec.ServerIp.ucIsIpv6 = 1;
    const std::array<uint8_t, 16> address{0x20, 0x01, 0x0d, 0xb8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x15};
    memcpy(stRec.ServerIp.aucAddr + 4, address.data(), address.size());
    ASSERT_EQ(Act(CFG_BAKRCOVOPER_proc, CFG_ACTION_BAK_RECOVER, stRec, 13, Fields({1, 2, 3, 4, 5, 6, 7})), CFG_OK);
    Begin();
    const auto stTransfer = Next(CFG_ACTION_TRANSFILE).As<CFG_QVCM_TRANSFILE_REC>();
    EXPECT_EQ(stTransfer.uiIsIpv6, 1u);
    EXPECT_THAT(stTransfer.aucServIpv6, testing::ElementsAreArray(address));
}

TEST_F(Operations, WhoDeletesTheStartupFilesIsKeptInformed)
{
    pstLocal->stPolicy.usDelStartupMinutes = pstLocal->stPolicy.usDelStartupCount = 1;
    auto Delete = [this] { return Act(CFG_OnActionDeleteStartupFilesProc, 0x08156182, uint32_t{0}, 1, 1); };
    ASSERT_EQ(Delete(), CFG_OK);
    const Request clearing = Next(CFG_CLASS_CLEAR_STARTUP);
    EXPECT_EQ(Delete(), CFG_ERR_SYSTEM_BUSY);
    for (int n = 0; n < 3; ++n) {
        PLT_ClockMove(5000);
        Asked();
    }
    EXPECT_EQ(answers, std::vector(3, Reply{PLT_PHASE_MID_ANSWER, CFG_OK}));
    answers.clear();
    Answer(clearing, CFG_ERR_PARA_INVALID);
    PLT_ClockMove(10000);
    Asked();
    EXPECT_THAT(answers, ElementsAre(Reply{PLT_PHASE_ANSWER, CFG_ERR_PARA_INVALID}));
    EXPECT_EQ(Settings().bWaitForbid, 0u);
}

} // namespace
