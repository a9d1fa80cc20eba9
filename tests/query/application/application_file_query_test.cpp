// Applications read configuration files part by part, and ask by special names for other things.
#include "query/application/application_file_query.h"

#include <filesystem>
#include <fstream>
#include <optional>

#include "file/file_list.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "tests/fixture/agent.h"
#include "tests/fixture/agents.h"

namespace
{

// Both agents send their messages to this component, and MessageOf enters it as the sender of what
// they received.
constexpr uint32_t CFG_CID = 0x80CB0101;

// What an application's answer says.
struct Told {
    // Stays at this value when an answer has no record area, so such an answer does not look like
    // success.
    uint32_t uiStatus = 0xFFFFFFFF;
    std::string text;
    std::vector<uint8_t> option;
};

// Turns the bytes an agent received back into a message, so that the ordinary functions for record
// areas and options can read it. Only the body is copied; interface, sender and receiver are
// entered anew. The returned Msg owns the message.
Msg MessageOf(const TestAgent::Answer &answer, uint32_t uiOwner)
{
    Msg msg(QEB_MsgAlloc_F(uiOwner, static_cast<uint32_t>(answer.body.size()), __FILE__, __LINE__));
    memcpy(msg.get(), answer.body.data(), answer.body.size());
    CFG_CommMsgRecvIIDSet(msg.get(), CFG_INTF_SMP, CFG_SUBINTF_APPCFG);
    CFG_CommMsgSendIdSet(msg.get(), CFG_CID);
    CFG_CommMsgRecvIdSet(msg.get(), uiOwner);
    return msg;
}

// Copies the option out of the message, as the bytes belong to the message and may go with it.
// Without an option the result is empty.
std::vector<uint8_t> OptionOf(const DMS_MSG *msg)
{
    void *pvOption = nullptr;
    const auto *bytes = CMF_GetOptionData(msg, &pvOption) ? nullptr : static_cast<const uint8_t *>(pvOption);
    return bytes ? std::vector<uint8_t>(bytes, bytes + CMF_GetOptionSize(msg)) : std::vector<uint8_t>();
}

// Here app is the application that asks, and reader stands in for the component that reads
// databases. Requests for files are answered without the reader; a preview needs it.
class ApplicationFileQuery : public OneSessionTest
{
protected:
    void SetUp() override
    {
        OneSessionTest::SetUp();
        CFG_FileQuery_InitMng(pstLocal);
        app.emplace(207);
        reader.emplace(206, 2);
        pstLocal->uiDbmsCid = reader->id;
        for (int line = 0; line < 9000; ++line)
            (line < 100 ? before : section) += "port port" + std::to_string(line) + "\r\n";
    }
    std::string Home(const char *szName) const
    {
        char szPath[256] = "";
        EXPECT_EQ(CFG_MakeStartupFullPath(pstLocal->uiLrID, 0, szName, szPath, pstLocal), 0u);
        return szPath;
    }
    void Put(const char *szName, const std::string &text) const
    {
        std::ofstream(Real(Home(szName)), std::ios::binary) << text;
    }
    // Asks and returns the answer, if there is one.
    std::optional<Told> Ask(const std::string &name, const std::vector<uint8_t> &option = {},
                            const std::string &vsys = "")
    {
        DMS_MSG *msg = nullptr;
        EXPECT_EQ(CMF_CreateInitMsg(CFG_APPCFGI_QUERY, app->id, &msg), 0u);
        CMF_SetSessionID(msg, session->Id());
        PLT_AddQuery(msg, 0, CFG_CLASS_BUILDRUN_QUERY);
        const uint32_t uiLrID = pstLocal->uiLrID, uiVrID = 0, uiVsysId = 5;
        PLT_AddCond(msg, 7, 0, 4, &uiLrID);
        PLT_AddCond(msg, 8, 0, 4, &uiVrID);
        // The two conditions that choose a virtual system are left out for a question about the
        // whole file.
        if (!vsys.empty()) {
            PLT_AddCond(msg, 18, 0, 4, &uiVsysId);
            PLT_AddCond(msg, 1, 0, static_cast<uint16_t>(vsys.size() + 1), vsys.c_str());
        }
        // The length counts the closing zero, here as for the name of the virtual system.
        PLT_AddCond(msg, 3, 0, static_cast<uint16_t>(name.size() + 1), name.c_str());
        // The option of the previous answer tells where to go on; without it the query starts at
        // the beginning.
        if (!option.empty())
            CMF_AddOptionData(msg, option.data(), static_cast<uint16_t>(option.size()));
        // Each request has a new number, stored in network byte order.
        msg->uiTransNoBe = __builtin_bswap32(++uiTransNo);
        const size_t before = app->answers.size();
        app->Send(msg, CFG_CID, 0x0100);
        PLT_RunUntilIdle(5000);
        // Earlier answers stay in the list, so only a longer list means that this request was
        // answered.
        return app->answers.size() > before ? std::optional(Last()) : std::nullopt;
    }
    Told Last() const
    {
        Told told;
        Msg msg = MessageOf(app->answers.back(), app->id);
        void *pvArea = nullptr;
        PLT_REC_AREA stArea{};
        // Goes through all record areas. The first one gives the status, and the text comes from
        // an area whose records have the right length, wherever it stands.
        for (bool first = true; PLT_GetRecArea(msg.get(), &pvArea, &stArea) == 0; first = false) {
            if (first)
                told.uiStatus = stArea.uiStatus;
            if (stArea.usRecNum && stArea.usRecLen == CFG_BUILDRUN_REC_SIZE)
                told.text = reinterpret_cast<const char *>(stArea.pucRecs) + CFG_BUILDRUN_REC_TEXT_OFFSET;
        }
        told.option = OptionOf(msg.get());
        return told;
    }
    // The whole text, part by part.
    std::string ReadAll(const std::string &name, const std::string &vsys = "")
    {
        std::string all;
        std::vector<uint8_t> option;
        // The limit turns a query that never ends into a failed test instead of an endless loop.
        for (int part = 0; part < 20; ++part) {
            const std::optional<Told> told = Ask(name, option, vsys);
            if (!told)
                return all + "(no answer)";
            all += told->text;
            // Anything but PLT_QUERY_MORE ends the reading. Zero gives the collected text, and an
            // error gives its number as text, which a test can compare directly.
            if (told->uiStatus != PLT_QUERY_MORE)
                return told->uiStatus ? std::to_string(told->uiStatus) : all;
            option = told->option;
        }
        return all + "(no end)";
    }
    // The component that reads databases answers its last request.
    void Answer(uint32_t uiStatus)
    {
        Msg request = MessageOf(reader->answers.back(), reader->id);
        DMS_MSG *rsp = nullptr;
        // The answer is derived from the request, and its option goes back unchanged, so that the
        // component can match it to the query that waits.
        ASSERT_EQ(CMF_CreateOneMsgEx(request.get(), reader->id, CFG_MSGTRANS_TYPE_TER_RSP, &rsp), 0u);
        CMF_AddQueryRec(rsp, uiStatus);
        const std::vector<uint8_t> option = OptionOf(request.get());
        CMF_AddOptionData(rsp, option.data(), static_cast<uint16_t>(option.size()));
        reader->Send(rsp, CFG_CID, 0x0100);
        PLT_RunUntilIdle(5000);
    }
    // Counts the requests that wait in the application queue; the tests use it to see that none is
    // left behind.
    uint32_t Waiting() const { return pstLocal->pstWaitQueue[pstDomain->AppQID].stMsgList.uiCount; }

    std::optional<TestAgent> app, reader;
    uint32_t uiTransNo = 900;
    std::string before, section;
};

TEST_F(ApplicationFileQuery, AFileComesWholeHoweverItIsStored)
{
    const std::string all = before + "switch vsys blue\r\n" + section + "switch vsys red\r\nthe end\r\n";
    Put("text.cfg", all);
    ASSERT_EQ(KEL_Zip(Home("text.cfg").c_str(), Home("packed.zip").c_str(), 0, 0), 0u);
    EXPECT_TRUE(ReadAll("text.cfg") == all); // too long to be shown
    EXPECT_TRUE(ReadAll("packed.zip") == all);
    // The part for blue begins with its own switch line and ends before the one for red, so
    // neither the lines in front nor the end may appear.
    EXPECT_TRUE(ReadAll("text.cfg", "blue") == "switch vsys blue\r\n" + section) << "over several parts, too";
    EXPECT_EQ(Waiting(), 0u);
    EXPECT_EQ(pstLocal->stFile.stFileQuery.uiCount, 0u) << "private copies go with their queries";
}

TEST_F(ApplicationFileQuery, WhatIsNoFileOfTheDomainIsRefused)
{
    // This file exists and is readable, so the refusal must come from its place outside the folder
    // and not from its absence.
    std::ofstream(Real(Home("../data/secret.cfg"))) << "secret";
    Put("not.zip", "no archive");
    for (const char *name : {"../data/secret.cfg", "missing.cfg", "not.zip", "nonsense", ""}) {
        const std::optional<Told> told = Ask(name);
        ASSERT_TRUE(told) << name;
        // PLT_QUERY_MORE and what lies below it belong to queries that go well; an error is
        // greater.
        EXPECT_GT(told->uiStatus, PLT_QUERY_MORE) << name;
        EXPECT_EQ(told->text, "") << name;
    }
    EXPECT_EQ(Waiting(), 0u);
    EXPECT_EQ(pstLocal->stFile.stFileQuery.uiCount, 0u);
}

TEST_F(ApplicationFileQuery, AnArchiveMayNotGrowBeyondAHundredMegabytes)
{
    {
        // The braces close the stream, so the whole file is on disk before it is zipped. It has
        // 101 MiB, just over the limit, but packs into very little, so the size that counts is the
        // unpacked one.
        std::ofstream big(Real(Home("big.cfg")), std::ios::binary);
        const std::string megabyte(1 << 20, 'x');
        for (int n = 0; n < 101; ++n)
            big << megabyte;
    }
    ASSERT_EQ(KEL_Zip(Home("big.cfg").c_str(), Home("big.zip").c_str(), 0, 0), 0u);
    EXPECT_EQ(ReadAll("big.zip"), std::to_string(CFG_ERR_FILE_UNZIP_FAIL));
}

TEST_F(ApplicationFileQuery, AStrangersRequestIsNotContinued)
{
    Put("text.cfg", section);
    // This query has more to give, so it stays in the queue and is the first of the two that wait
    // below.
    const std::optional<Told> first = Ask("text.cfg");
    ASSERT_TRUE(first);
    ASSERT_EQ(first->uiStatus, PLT_QUERY_MORE);
    // Something else that waits under a number that anybody could guess.
    CFG_WAIT_MSG_BUF *pstOther = nullptr;
    DMS_MSG *pstMsg = nullptr;
    CMF_CreateInitMsg(CFG_APPCFGI_ACTION, app->id, &pstMsg);
    Msg msg(pstMsg);
    CMF_SetSessionID(pstMsg, session->Id());
    pstMsg->uiTransNoBe = __builtin_bswap32(4711);
    ASSERT_EQ(CFG_InsertAppMsg2Queue(pstMsg, pstLocal, pstDomain->AppQID, 60000, 0, &pstOther), CFG_OK);
    int iData = 0;
    // The entry belongs to a request of another kind, and its user data is a plain int. Going on
    // with it as a file query would read that int as something else.
    pstOther->pUserData = &iData;
    std::vector<uint8_t> option = first->option;
    const uint32_t uiGuess = 4711;
    // Everything else in the option is genuine; only the transaction number now points to the
    // other entry.
    memcpy(&option[offsetof(CFG_BUILDRUN_OPTION, uiTransNo)], &uiGuess, sizeof(uiGuess));
    Ask("text.cfg", option);
    // Both entries are still there, and the refused request has left none of its own. The next
    // line shows that the true option still works.
    EXPECT_EQ(Waiting(), 2u);
    EXPECT_EQ(Ask("text.cfg", first->option)->uiStatus, PLT_QUERY_MORE);
}

TEST_F(ApplicationFileQuery, ChecksOfTheCandidateAreAnsweredAtOnce)
{
    EXPECT_EQ(Ask("cdb")->uiStatus, CFG_ERR_NULL_DEPOSITORY);
    EXPECT_EQ(Ask("crdb-file-diff")->uiStatus, CFG_ERR_RESERVEDD);
    // The same question gets another answer once the partner's data is ready, and in neither case
    // is the reader needed.
    pstLocal->DbmsState = CFG_PARTNER_DATA_READY;
    EXPECT_EQ(Ask("crdb-file-diff")->uiStatus, CFG_ERR_NULL_DEPOSITORY);
}

TEST_F(ApplicationFileQuery, APreviewIsRelayedAndCancelledWithItsReader)
{
    Put("text.cfg", section);
    // Leaves a file query open, so that the cancellation further down has two kinds of work to
    // end.
    ASSERT_TRUE(Ask("text.cfg"));
    EXPECT_EQ(Ask("pre"), std::nullopt);
    ASSERT_EQ(reader->answers.size(), 1u);
    Answer(PLT_QUERY_MORE);
    ASSERT_EQ(app->answers.size(), 2u);
    EXPECT_EQ(Last().uiStatus, PLT_QUERY_MORE);
    // The next part of a preview is also fetched from the reader, so again there is no answer at
    // once.
    EXPECT_EQ(Ask("pre", Last().option), std::nullopt);
    EXPECT_EQ(reader->answers.size(), 2u);

    EXPECT_EQ(Ask("INVALID"), std::nullopt) << "not before the reader has stopped";
    // The two that wait are the preview and the cancellation itself.
    EXPECT_EQ(Waiting(), 2u) << "the file is given up at once";
    ASSERT_EQ(reader->answers.size(), 3u);
    // This one answer ends both, and the application learns that the cancellation is complete.
    Answer(PLT_QUERY_COMPLETE);
    EXPECT_EQ(Last().uiStatus, PLT_QUERY_COMPLETE);
    EXPECT_EQ(Waiting(), 0u);
    EXPECT_EQ(Ask("INVALID")->uiStatus, PLT_QUERY_COMPLETE) << "nothing runs";
}

} // namespace
