// What a user is told about the differences of two configurations.
#include <filesystem>
#include <fstream>

#include "checkpoint/difference/difference_query.h"
#include "tests/fixture/board.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace
{

// Queries, requests and checks for leftovers that the tests share. The `Ask` in here hides the one
// of BoardScenario, which therefore has to be called with its class name.
class DifferenceScenario : public BoardScenario
{
protected:
    using Conditions = std::vector<board::Session::Condition>;
    // Texts are sent with their closing zero, so even an empty one takes a byte. Commit numbers go
    // as text, while counts and flags use the overload below.
    static board::Session::Condition Is(uint8_t field, const std::string &text) { return {field, text + '\0'}; }
    static board::Session::Condition Is(uint8_t field, uint32_t number)
    {
        return board::Session::Equals(field, number);
    }

    // The text of all pages; the result is in `result`.
    std::string Ask(User &user, const Conditions &conditions)
    {
        std::vector<std::string> records;
        // The result is kept beside the text, because several tests check both. The next query
        // overwrites it.
        result = Wait(user.Session().Query(records, CFG_CLASS_CFG_DIFF, conditions));
        std::string text;
        for (const std::string &record : records) {
            EXPECT_EQ(record.size(), sizeof(CFG_DIFF_REC));
            const auto &page = reinterpret_cast<const CFG_DIFF_REC &>(*record.data());
            // A full page need not end with a zero, so the length is bounded by the field. Pages
            // are joined without anything between them.
            text.append(page.szText, strnlen(page.szText, sizeof page.szText));
        }
        return text;
    }
    static void Commit(User &user, const std::string &line, const std::string &label = "")
    {
        EXPECT_EQ(user.Edit(line), 0u);
        EXPECT_EQ(user.Commit({.label = label}), 0u);
    }
    // The caller gives the transaction number, since the first request, the later ones and the
    // cancellation must share it to belong to one query.
    static board::Message Request(User &user, uint32_t transNo, const Conditions &conditions, const std::string &option)
    {
        return user.Session().QueryRequest(transNo, CFG_CLASS_CFG_DIFF, conditions, option);
    }
    // Copied with its size, as an option is binary and may contain zeros. The pointer leads into
    // the message, so the copy has to be made while the reply exists.
    static std::string OptionOf(const board::Reply &reply)
    {
        void *option = nullptr;
        CMF_GetOptionData(reply.message.get(), &option);
        return {static_cast<const char *>(option), CMF_GetOptionSize(reply.message.get())};
    }
    // Folders into which archives were unpacked.
    static size_t Unpacked()
    {
        char folder[256] = "";
        EXPECT_EQ(CMF_GetTmpDirByBoard(folder, sizeof folder), 0u);
        size_t count = 0;
        // Counts by the ending "_rollback". Tests expect 0 after a comparison, whether it
        // succeeded or not.
        for (const auto &entry : std::filesystem::directory_iterator(Real(folder)))
            count += entry.path().string().ends_with("_rollback");
        return count;
    }
    // A query with pages left waits in this queue of the application. A count of 0 means that
    // every query has ended or was cancelled.
    size_t Queries() const
    {
        uint16_t queue = CFG_QUEUE_NONE;
        CFG_GetAppQueueID(Local()->uiLrID, 0, Local(), &queue);
        return Local()->pstWaitQueue[queue].stMsgList.uiCount;
    }

    uint32_t Save(User &user, const std::string &name)
    {
        constexpr uint32_t ENOUGH_MS = 60000;
        return BoardScenario::Ask(user.Session().Save(name), ENOUGH_MS).result;
    }

    uint32_t result = 0;
};

TEST_F(DifferenceScenario, TheHistoryTellsEachCommitNewestFirst)
{
    User user(*this);
    for (const char *mtu : {"9100", "9200", "9300"})
        Commit(user, std::string("port port1 mtu ") + mtu);
    std::string text = Ask(user, {});
    EXPECT_EQ(result, 0u);
    EXPECT_THAT(text, HasSubstr("by admin"));
    EXPECT_LT(text.find("9300"), text.find("9200"));
    EXPECT_LT(text.find("9200"), text.find("9100"));
    // Needed for the oldest commit alone: a missing text gives npos, the largest value, so the
    // comparison before would still hold. A missing 9300 or 9200 would fail above.
    EXPECT_NE(text.find("9100"), std::string::npos);
    EXPECT_EQ(Queries(), 0u);

    text = Ask(user, {Is(CFG_DIFF_COND_LATEST_NUM, 1)});
    EXPECT_THAT(text, AllOf(HasSubstr("9300"), Not(HasSubstr("9100"))));
}

// Each way to name two configurations. The text leads from the first one to the second.
TEST_F(DifferenceScenario, ConfigurationsAreNamedByNumberLabelOrFile)
{
    User user(*this);
    Commit(user, "port port1 mtu 9100", "first");
    EXPECT_EQ(Save(user, "one.cfg"), 0u);
    Commit(user, "port port2 mtu 9200", "second");
    EXPECT_EQ(Save(user, "two.dat"), 0u);
    // Saved without a commit in between, so that comparing the two archives has to give an empty
    // text.
    EXPECT_EQ(Save(user, "three.dat"), 0u);
    Commit(user, "port port3 mtu 9300");
    // The number of the third commit. id(0) is the third, id(1) the second and id(2) the first,
    // which relies on the three commits having consecutive numbers.
    const uint32_t last = CFG_GetLastCkp(&CFG_GetCurVsCkpCb(0, Local())->stNormalList, Local())->stRec.uiCommitId;
    auto id = [&](uint32_t back) { return std::to_string(last - back); };
    constexpr uint32_t REVERSED = 2;
    const std::string second = "port port2 mtu 9200\r\n", third = "port port3 mtu 9300\r\n";

    // Ports 1 to 3 are running, one.cfg holds port1 and the archives hold port1 and port2. With
    // numbers and commits the text leads from left to right, with labels and files from right to
    // left. Where one side is not named, the running configuration takes its place: two.dat on the
    // left gives "undo port port3", the way from what is running to that file.
    const struct {
        const char *what;
        Conditions conditions;
        std::string text;
    } CASES[] = {
        {"one commit", {Is(CFG_DIFF_COND_CKP, id(1))}, second},
        {"one commit, turned round",
         {Is(CFG_DIFF_COND_CKP, id(1)), Is(CFG_DIFF_COND_REVERSE, REVERSED)},
         "undo port port2\r\n"},
        {"since a commit", {Is(CFG_DIFF_COND_SINCE, id(1))}, second + third},
        {"after a commit", {Is(CFG_DIFF_COND_AFTER, id(1))}, third},
        {"after the last one", {Is(CFG_DIFF_COND_AFTER, id(0))}, ""},
        {"two commits back", {Is(CFG_DIFF_COND_LAST_NUM, 2u)}, second + third},
        {"two numbers", {Is(CFG_DIFF_COND_ID_LEFT, id(2)), Is(CFG_DIFF_COND_ID_RIGHT, id(0))}, second + third},
        {"two commits", {Is(CFG_DIFF_COND_COMMIT_LEFT, id(2)), Is(CFG_DIFF_COND_COMMIT_RIGHT, id(1))}, second},
        {"two labels", {Is(CFG_DIFF_COND_LABEL_LEFT, "second"), Is(CFG_DIFF_COND_LABEL_RIGHT, "first")}, second},
        {"to a label", {Is(CFG_DIFF_COND_LABEL_LEFT, "second")}, "undo port port3\r\n"},
        {"a text", {Is(CFG_DIFF_COND_RUNNING, 1u), Is(CFG_DIFF_COND_FILE_RIGHT, "one.cfg")}, second + third},
        {"an archive", {Is(CFG_DIFF_COND_RUNNING, 1u), Is(CFG_DIFF_COND_FILE_LEFT, "two.dat")}, "undo port port3\r\n"},
        {"two files", {Is(CFG_DIFF_COND_FILE_LEFT, "two.dat"), Is(CFG_DIFF_COND_FILE_RIGHT, "one.cfg")}, second},
        {"two paths",
         {Is(CFG_DIFF_COND_RUNNING, 0u), Is(CFG_DIFF_COND_FILE_LEFT, "home/two.dat"),
          Is(CFG_DIFF_COND_FILE_RIGHT, "home/one.cfg")},
         second},
        {"two archives", {Is(CFG_DIFF_COND_FILE_LEFT, "two.dat"), Is(CFG_DIFF_COND_FILE_RIGHT, "three.dat")}, ""},
    };
    for (const auto &one : CASES) {
        EXPECT_EQ(Ask(user, one.conditions), one.text) << one.what;
        EXPECT_EQ(result, 0u) << one.what;
    }
    // Comparisons with archives unpack them, and no folder may remain after any of the cases.
    EXPECT_EQ(Unpacked(), 0u);
    EXPECT_EQ(Queries(), 0u);
}

// Commits at once leave no checkpoint, so a history from the command line says that it may lack them.
TEST_F(DifferenceScenario, TheCommandLineIsWarnedOfCommitsWithoutCheckpoint)
{
    // The second user commits with each edit, so the Edit below is already a commit and leaves no
    // checkpoint.
    User user(*this), quick(*this, true);
    Commit(user, "port port1 mtu 9100");
    EXPECT_EQ(quick.Edit("port port1 descr new"), 0u);
    EXPECT_THAT(Ask(user, {}), Not(HasSubstr("incomplete"))); // from a tool
    // Makes the same session count as one from the command line, so that the two answers differ
    // only by that.
    DEP_GetSessionCB(user.Id())->usAgentType = 0;
    const std::string text = Ask(user, {}), warning = "may be incomplete";
    EXPECT_NE(text.find(warning), std::string::npos);
    // The first and the last place are the same, so the warning is given once.
    EXPECT_EQ(text.find(warning), text.rfind(warning));
}

// A long text comes in pages. In between the agent hears every 25 seconds that the query lives.
TEST_F(DifferenceScenario, ALongTextComesInPagesUntilTheAgentCancels)
{
    constexpr uint32_t PORTS = 600, SIGN_MS = 25000;
    std::string expected;
    // Counting from 1000 keeps all numbers at four digits, so that order by text and by number
    // agree. Each line has 19 + 79 + 2 = 100 bytes, 60000 in all, which does not fit into one
    // page.
    for (uint32_t i = 0; i < PORTS; ++i)
        expected += "port big" + std::to_string(i + 1000) + " descr " + std::string(79, 'x') + "\r\n";
    // The file holds all that is running and the new ports, so the difference is exactly
    // `expected`. The stream closes at the end of the statement, before anybody reads the file.
    std::ofstream(Real("home/big.cfg")) << Running() << expected;
    User user(*this);
    const Conditions toFile = {Is(CFG_DIFF_COND_RUNNING, 1u), Is(CFG_DIFF_COND_FILE_LEFT, "big.cfg")};
    EXPECT_EQ(Ask(user, toFile), expected);

    // The agent may cancel with the number that the first page brought, or with the four 0xFF
    // bytes of a sign of life. Both must end the query.
    for (bool bKnowsNumber : {true, false}) {
        const uint32_t transNo = Agent().NextTransNo();
        auto ask = [&](const std::string &option, uint32_t ms) {
            return BoardScenario::Ask(Agent().Ask(Request(user, transNo, toFile, option)), ms);
        };
        // An empty option begins the query. The answer says that more follows and brings the
        // number for the later requests.
        board::Reply reply = ask("", 0);
        EXPECT_EQ(reply.result, PLT_QUERY_MORE);
        const std::string number = OptionOf(reply), none(4, '\xFF');
        reply = ask(none, SIGN_MS); // the echo of a sign of life asks for nothing
        EXPECT_EQ(reply.result, PLT_QUERY_MORE);
        EXPECT_EQ(OptionOf(reply), none);
        // The sign of life has neither ended the query nor begun a second one.
        EXPECT_EQ(Queries(), 1u);

        board::Message cancel = Request(user, transNo, toFile, bKnowsNumber ? number : none);
        CMF_SetTransType(cancel.get(), PLT_PHASE_CANCEL);
        // Interface and length are read before the call, because release() empties `cancel` and
        // the order in which arguments are evaluated is not fixed.
        const uint16_t interface = DMS_MsgRecvIidGet(cancel.get());
        const uint32_t length = DMS_MsgLenGet(cancel.get());
        QEB_SEND_MSG(Agent().Component(), 0, interface, cancel.release(), length);
        // The cancellation is sent without waiting for an answer, so its effect is seen in the
        // queue.
        EXPECT_TRUE(Run([&] { return Queries() == 0; }, 0));
    }
}

// Whoever asks for what is not there, or not his, hears why; and nothing waits on.
TEST_F(DifferenceScenario, WhatCannotBeComparedIsRefused)
{
    User user(*this);
    const Conditions history;
    // The only commit of this test, so the cases that ask for the last two have too few to go by.
    Commit(user, "port port1 mtu 9100");
    // Has the ending of an archive but is plain text, so unpacking it fails.
    std::ofstream(Real("home/bad.dat")) << "no archive";
    // The file does exist, so the cases that lead to it are refused for their path and not because
    // nothing is found.
    std::ofstream(Real("data/secret.cfg")) << "port port1 mtu 9999\n";
    // 4294967296 is one more than 32 bits can hold and would become 0 if it were cut off. The
    // cases with "../" try a path that leaves the folder at once and one that begins inside it.
    const struct {
        Conditions conditions;
        uint32_t result;
    } CASES[] = {
        {{Is(CFG_DIFF_COND_CKP, "x")}, CFG_ERR_RESERVEDF},
        {{Is(CFG_DIFF_COND_CKP, "4294967296")}, CFG_ERR_RESERVEDF},
        {{Is(CFG_DIFF_COND_CKP, "777")}, CFG_ERR_RESERVEDF},
        {{Is(CFG_DIFF_COND_LAST_NUM, 2u)}, CFG_ERR_RESERVEDF},
        {{Is(CFG_DIFF_COND_LAST_NUM, "")}, CFG_ERR_CONSTRUCTMSG_INVALID},
        {{Is(CFG_DIFF_COND_LABEL_LEFT, "")}, CFG_ERR_RESERVEDF},
        {{Is(CFG_DIFF_COND_COMMIT_LEFT, "0")}, CFG_ERR_CONSTRUCTMSG_INVALID},
        {{Is(CFG_DIFF_COND_CKP, "0"), Is(CFG_DIFF_COND_AFTER, "0")}, CFG_ERR_CONSTRUCTMSG_INVALID}, // would never end
        {{Is(CFG_DIFF_COND_LATEST_NUM, 0u)}, CFG_ERR_CONSTRUCTMSG_INVALID},                         // names nothing
        {{Is(CFG_DIFF_COND_LATEST_NUM, 2u)}, CFG_ERR_PARA_NULLPTR},
        {{Is(CFG_DIFF_COND_RUNNING, 1u), Is(CFG_DIFF_COND_FILE_LEFT, "none.cfg")}, CFG_ERR_FILE_IS_NOT_EXIST},
        {{Is(CFG_DIFF_COND_RUNNING, 1u), Is(CFG_DIFF_COND_FILE_LEFT, "bad.dat")}, CFG_ERR_FILE_UNZIP_FAIL},
        {{Is(CFG_DIFF_COND_RUNNING, 1u), Is(CFG_DIFF_COND_FILE_LEFT, "../data/secret.cfg")}, CFG_ERR_FILENAME_INVALID},
        {{Is(CFG_DIFF_COND_RUNNING, 1u), Is(CFG_DIFF_COND_FILE_LEFT, "home/../data/secret.cfg"), Is(4, 0u)},
         CFG_ERR_FILENAME_INVALID},
        {{Is(1, 0u), Is(2, 0u), Is(3, 0u), Is(4, 0u)}, CFG_ERR_CONSTRUCTMSG_INVALID},
    };
    for (const auto &one : CASES) {
        // A refusal must not bring a part of a text either.
        EXPECT_EQ(Ask(user, one.conditions), "");
        EXPECT_EQ(result, one.result) << "case " << &one - CASES;
    }
    // The same question is answered when the data is ready, so only the state can be the reason
    // here. It is put back before the leftovers are counted.
    Local()->DbmsState = 3;
    Ask(user, history);
    EXPECT_EQ(result, CFG_ERR_RESERVEDD);
    Local()->DbmsState = CFG_PARTNER_DATA_READY;
    EXPECT_EQ(Unpacked(), 0u);
    EXPECT_EQ(Queries(), 0u);
}

} // namespace
