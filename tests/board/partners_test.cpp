// The partners alone: the test asks what the component would ask.
#include "board/console/consoles.h"
#include "board/partner/asker.h"
#include "board/partner/partners.h"
#include "databases.h"
#include "file/save/save.h"
#include "frame/message/response.h"
#include "platform/model/command_block.h"
#include "session/session.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace
{

constexpr uint32_t ECM = 0x80CC0001, ADM = 0x80CD0001, DBMS = 0x80CE0001;
constexpr uint16_t CHECKPOINT = 118, DIFFERENCE_TEXT = 122;

// It only asks. Requests that reach it are dropped without an answer.
class Component : public board::Asker
{
public:
    Component() : Asker(999) {}

private:
    void HandleRequest(const DMS_MSG &) override {}
};

// The platform runs with the partners but without the component, so each test itself sends the
// requests in the order the component would and sets the session states the partners look for.
class PartnersTest : public DatabaseTest
{
protected:
    void SetUp() override
    {
        DatabaseTest::SetUp();
        // Put into the environment before PLT_Start, so the platform finds the test's folder from
        // its first step.
        setenv("PLT_BOARD", folder.c_str(), 1);
        PLT_CFG configuration{.uiBoard = 1, .bManualClock = true, .bManualHa = true};
        ASSERT_EQ(PLT_Start(&configuration), 0);
        CFG_SetMasterDBID(master, nullptr);
        component = std::make_unique<Component>();
        application = std::make_unique<board::Application>();
        // The partners are made only after the platform has started and the master database is
        // known.
        partners.push_back(board::MakeEcm());
        partners.push_back(board::MakeDbms());
        partners.push_back(board::MakeAdm());
        ASSERT_EQ(CFG_MakeCkpDirReady(0, nullptr), 0u);
    }
    void TearDown() override
    {
        // The partners go while the platform still runs, the reverse of the order in which they
        // came up.
        partners.clear();
        PLT_Stop();
        DatabaseTest::TearDown();
    }

    // Every request gets a new transaction number. Only AskOn goes back to an old one.
    board::Writer Request(uint8_t type, uint16_t session)
    {
        return board::Writer(component->Id(), type, session, component->NextTransNo());
    }
    // Its answer, or its next page.
    board::Reply Ask(uint32_t partner, board::Writer &request)
    {
        // The coroutine uses the lambda's captures after its first pause, so the lambda has to be
        // a named variable that lives until the task is done. A temporary would leave it with
        // dangling references.
        auto wait = [&](board::Message message) -> board::Task<board::Reply> {
            co_return co_await component->Ask(partner, std::move(message), true);
        };
        board::Task<board::Reply> task = wait(request.Take());
        // Nothing moves by itself here: the platform has to be run until the answer has arrived.
        EXPECT_EQ(PLT_RunUntilIdle(5000), 0u);
        EXPECT_TRUE(task.Done()) << "no answer";
        // If no answer came, a reply with result 1 lets the caller's own checks fail instead of
        // reading a value that is not there.
        return task.Done() ? std::move(task.Value()) : board::Reply{1};
    }
    // For requests that need no blocks, where only the result matters.
    uint32_t Ask(uint32_t partner, uint8_t type, uint16_t session)
    {
        board::Writer request = Request(type, session);
        return Ask(partner, request).result;
    }
    // The DBMS stores only a commit that the component still waits for.
    board::Writer Persisting(uint16_t session)
    {
        // The component would set this state before asking, so the test does it in its place. The
        // session must exist, as the pointer is used unchecked.
        DEP_GetSessionCB(session)->usState = CFG_SESSION_STATE_COMMIT_PERSISTENT;
        return Request(CFG_CFGI_COMMIT, session);
    }
    // Stores the commit without naming a checkpoint for it.
    uint32_t Persist(uint16_t session)
    {
        board::Writer request = Persisting(session);
        return Ask(DBMS, request).result;
    }
    // Asks for what an earlier request has not told yet.
    board::Reply AskOn(uint32_t partner, const board::Reply &last)
    {
        // Type, session and transaction number are taken from the last answer, which ties this
        // request to the one it continues. The last reply therefore needs its message.
        board::Writer request(component->Id(), last.message->ucMsgType, last.Session(), board::TransNo(*last.message));
        request.Set(offsetof(CFG_CFGI_MSG_HDR, usTransType), uint8_t{0xC1});
        return Ask(partner, request);
    }

    // Takes the whole array with the zeros at its end: char name[28] = "5.chk" gives 28 bytes, not
    // 5.
    template <size_t N> static board::Bytes Name(const char (&value)[N])
    {
        return {reinterpret_cast<const uint8_t *>(value), N};
    }

    std::unique_ptr<Component> component;
    std::unique_ptr<board::Application> application;
    std::vector<std::unique_ptr<board::Partner>> partners;
};

// What the command line asks of the component, which agrees to everything.
class CommandLineTest : public PartnersTest
{
protected:
    void SetUp() override
    {
        PartnersTest::SetUp();
        commandLine = board::MakeCommandLine();
        // Agree is handed over as a plain function pointer and can capture nothing, so it finds
        // the fixture through this static pointer. It must be set before the host can receive a
        // message.
        running = this;
        session = Open(40);
        auto construct = [](uint32_t, uint32_t, uint32_t, CFG_LOCAL_DATA *) { return 0u; };
        PLT_COMP host{PLT_CFG_PID, 0x80CB0101, construct, Agree, [](CFG_LOCAL_DATA *) { return 0u; }};
        ASSERT_EQ(PLT_HostComp(&host), 0u);
        // Of the five lines two are comments, two become edits, and the one with "mut" is wrong.
        // The tests below expect just these two edits and one warning.
        std::ofstream(File()) << "! head\n#\nport port1 mtu 1600\nport port1 mut 1\nundo port port2\n";
    }
    // Writes down each request as a short text, starting with the number of its type, and answers
    // it with success. The tests then compare the whole sequence.
    static uint32_t Agree(DMS_MSG *message, CFG_LOCAL_DATA *)
    {
        // Messages of other kinds are neither noted nor answered.
        if (DMS_QEB_MSG_GET_SUB_INTF(message) != CFG_SUBINTF_CFG)
            return 0;
        message::View view(message);
        uint8_t type = message->ucMsgType;
        uint32_t block = view.FirstBlock();
        std::string text = std::to_string(type);
        // The kind is in the upper four bits of the byte, so 0x30 is noted as "kind 3".
        if (type == CFG_CFGI_COMMIT)
            text += " kind " + std::to_string(view.Get<uint8_t>(block + 4) >> 4);
        // Replaces the text instead of adding to it: for an edit, only the type of its first block
        // is of interest.
        if (type == CFG_CFGI_EDIT_CONFIG)
            text = "edit " + std::to_string(view.HeadAt(block).type);
        if (type == CFG_CFGI_CREATE_SESSION)
            text += " kind " + std::to_string(view.Get<uint32_t>(block + 24));
        if (type == CFG_CFGI_CREATE_TRANS)
            text += " mode " + std::to_string(view.Get<uint8_t>(block + 4));
        if (type == CFG_CFGI_BUILDRUN_RESTORE)
            text += " block " + std::to_string(view.HeadAt(block).type);
        // Block 95 also carries a result, and that is where the outcome of the whole file shows
        // up.
        if (type == CFG_CFGI_BUILDRUN_RESTORE && view.HeadAt(block).type == 95)
            text += " result " + std::to_string(view.Get<uint32_t>(block + 12));
        running->asked.push_back(text);
        board::Writer answer(0x80CB0101, *message);
        // Every answer names the same session, so the command line goes on with it after asking
        // for a new one.
        answer.Result(0).Set(offsetof(CFG_CFGI_MSG_HDR, usSessionId), running->session).Send();
        return 0;
    }
    std::string File() const { return folder + "/commands.cfg"; }

    // The command line goes first, while the platform is still running.
    void TearDown() override
    {
        commandLine.reset();
        PartnersTest::TearDown();
    }

    std::unique_ptr<board::Agent> commandLine;
    inline static CommandLineTest *running;
    uint16_t session = 0;
    std::vector<std::string> asked;
};

TEST_F(CommandLineTest, ABuildrunIsConfirmedAtOncePlayedAndReported)
{
    // Zeroed as a whole, so the path keeps a terminating zero although copy does not write one.
    struct {
        uint32_t system[2];
        char path[256];
    } domain{};
    File().copy(domain.path, sizeof domain.path - 1);
    // Session 0, since the command line has yet to create its own.
    board::Writer request = Request(CFG_CFGI_BUILDRUN_RESTORE, 0);
    request.Add(137, board::BytesOf(1u)).Add(93, board::BytesOf(domain));
    board::Reply reply = Ask(0x80CA0001, request);
    EXPECT_EQ(message::View(reply.message.get()).HeadAt(40).type, 93);
    // The confirmation is a success even though the file holds a wrong line. That line shows only
    // in the last request, as result 1, after both good lines have become edits.
    EXPECT_EQ(reply.result, 0u);
    // One line is wrong: a warning.
    EXPECT_THAT(asked, ElementsAre("61 block 94", "8 kind 1", "13 mode 1", "edit 1", "edit 2", "14", "9",
                                   "61 block 95 result 1"));
}

// The request goes to the ECM, which hands the text on to the command line. The wrong line in the
// file does not keep the two good ones from being committed.
TEST_F(CommandLineTest, ACommandIsCarriedToItAndItsChangesAreCommitted)
{
    // Blanks around the commands and both characters of the line break belong to the test.
    // "system-view" leads to no request of its own.
    std::string text = "system-view \r\n load configuration changes " + File() + " commit\r\n";
    model::NewRow record(ClassOf(0x0815609F));
    ASSERT_TRUE(record.SetText(3, text) && record.SetNumber(5, 9) && record.SetNumber(8, 77));
    std::vector<uint8_t> action;
    // The condition accepts every field, so those that were not set are sent along too.
    ASSERT_TRUE(model::AppendCommand(action, 11, 0x0815609F, 0, ClassOf(0x0815609F), record.View().Values().data(),
                                     [](const MIM_FIELD_INFO &) { return true; }));
    board::Writer request = Request(CFG_CFGI_ACTION, 40);
    EXPECT_EQ(Ask(ECM, request.AddWhole(action, 1)).result, 0u);
    EXPECT_THAT(asked, ElementsAre("8 kind 9", "13 mode 0", "edit 1", "edit 2", "17 kind 1", "14", "9"));
    char path[256];
    std::string warnings;
    // The warnings are written to a file beside the checkpoints, where the refused line stands
    // with its reason.
    ASSERT_EQ(CFG_GetMngCkpFileRelPath(0, "rollback-result.chk", path, nullptr), 0u);
    ASSERT_EQ(board::ReadTextFile(path, warnings), 0u);
    EXPECT_THAT(warnings, testing::StartsWith("!warning information\r\nport port1 mut 1: no such field: mut"));
}

TEST_F(CommandLineTest, AnOperatorsLinesBecomeRequests)
{
    bool isReady = false;
    board::Consoles consoles(*commandLine, [&] { return isReady; });
    std::string shown, status;
    // Prompts are dropped. The text sent on leaving is the exit status, and everything else is
    // what the operator sees.
    board::Console &console = consoles.Open({}, [&](board::Packet kind, std::string_view text) {
        if (kind != board::Packet::PROMPT)
            (kind == board::Packet::LEAVE ? status : shown) += text;
    });
    // Eight lines are taken while the board is not ready, and the seventh is wrong. The last would
    // be a valid edit, so a third edit among the requests would mean that the console went on
    // after the error.
    for (const char *line : {"port port1 mtu 1600", "", "undo port port2", "commit trial 60 label \"one two\"",
                             "discard", "help", "port port1 mut 3", "port port1 mtu 3"})
        console.Take(line);
    // A second passes and nothing may be asked, since the lines have to wait until the board is
    // ready.
    PLT_Advance(1000);
    EXPECT_THAT(asked, ElementsAre());
    isReady = true;
    PLT_Advance(1000);
    EXPECT_EQ(status, "1");
    // The first and third lines give the two edits. The empty line and "help" send nothing.
    EXPECT_THAT(asked, ElementsAre("8 kind 0", "13 mode 0", "edit 1", "edit 2", "17 kind 3", "16", "9"));
    EXPECT_THAT(shown, HasSubstr("\nexit "));
    // The empty line counts as well, otherwise the wrong line would be reported as the sixth.
    EXPECT_THAT(shown, testing::EndsWith("\nno such field: mut\nthat was line 7; nothing behind it was done\n"));
}

// Follows one commit through its three steps: the DBMS checks it and lists the changes, the ADM
// tells the applications, and the DBMS then stores it and writes the checkpoint.
TEST_F(PartnersTest, ACommitReachesApplicationsTheRunningConfigurationAndItsCheckpoint)
{
    uint16_t session = Open(40);
    ASSERT_EQ(Edit(session, "port port9 mtu 9100 speed 100"), 0u);
    ASSERT_EQ(Edit(session, "undo port port2"), 0u);
    uint32_t changes = 0;
    // Has to come first, because it fills the table of changes that is counted next: one port
    // created, one deleted.
    EXPECT_EQ(Ask(DBMS, CFG_CFGI_PRE_COMMIT, session), 0u);
    EXPECT_EQ(CMF_GetRsltTblRecNum(session, &changes, nullptr), 0u);
    EXPECT_EQ(changes, 2u);
    EXPECT_EQ(Ask(ADM, CFG_CFGI_COMMIT, session), 0u);
    EXPECT_THAT(application->Told(),
                testing::UnorderedElementsAre("create port port9 9100 \"\" 100", "delete port port2 1500 \"\" 0"));

    char name[28] = "5.chk";
    board::Writer request = Persisting(session);
    // One request asks for both the commit and its checkpoint, and the answer reports on the file
    // in a block of its own.
    board::Reply reply = Ask(DBMS, request.Add(23).Add(CHECKPOINT, Name(name)));
    EXPECT_EQ(reply.result, 0u);
    // The candidate has become part of the running configuration and is gone from the session.
    EXPECT_EQ(CandidateOf(session), NONE);
    EXPECT_THAT(Text({rdb}), HasSubstr("undo port port2\nport port0 mtu 1500\nport port1"));
    char path[256];
    std::string text;
    ASSERT_EQ(CFG_GetCkpFileRelPath(0, name, path, nullptr), 0u);
    ASSERT_EQ(board::ReadTextFile(path, text), 0u);
    EXPECT_THAT(text, HasSubstr("port port9 mtu 9100 speed 100\n"));
    board::Bytes file = board::FindBlock(*reply.message, CFG_BLOCK_FILE_RESULT);
    uint32_t checksum = 0;
    ASSERT_EQ(CMF_GetZipCfgFileCRC(path, &checksum), 0u);
    // The block begins with the result for the file in four bytes, followed by four bytes of
    // checksum, which must match the one computed from the file on disk.
    EXPECT_EQ(board::Number<uint32_t>(file, 0), 0u);
    EXPECT_EQ(board::Number<uint32_t>(file, 4), checksum);
}

TEST_F(PartnersTest, WhatAnApplicationRefusesIsTakenBackFromTheOthers)
{
    uint16_t session = Open(40);
    // With this many changes the application has accepted earlier messages before it meets the
    // port it refuses, so there is something to take back.
    for (int i = 0; i < 600; ++i) // more than one message holds
        ASSERT_EQ(Edit(session, "port many-" + std::to_string(i)), 0u);
    ASSERT_EQ(Edit(session, "port port1 mtu 1600"), 0u);
    ASSERT_EQ(Edit(session, "port too-fast speed 500000"), 0u);
    ASSERT_EQ(Ask(DBMS, CFG_CFGI_PRE_COMMIT, session), 0u);
    // The code says that the commit failed but that taking it back succeeded.
    EXPECT_EQ(Ask(ADM, CFG_CFGI_COMMIT, session), CFG_ERR_ROLLBACK_SUCCESS);
    const std::vector<std::string> &told = application->Told();
    ASSERT_FALSE(told.empty());
    // Every change that was told has its counterpart, so the number is even.
    EXPECT_EQ(told.size() % 2, 0u);
    EXPECT_THAT(told.front(), testing::StartsWith("create port many-"));
    // What was told first is taken back last. "create" and "delete" have the same length, but only
    // the name and values behind the word are compared.
    EXPECT_EQ(told.back(), "delete" + told.front().substr(strlen("create")));
}

// One session gives an address to a port that the other deletes. Each edit is valid by itself, and
// only the order of the commits brings them into conflict.
TEST_F(PartnersTest, ACommitThatWouldBreakTheConfigurationIsRefused)
{
    uint16_t one = Open(40), other = Open(41);
    ASSERT_EQ(Edit(one, "portaddr port1 4"), 0u);
    ASSERT_EQ(Edit(other, "undo port port1"), 0u);
    ASSERT_EQ(Persist(other), 0u);
    // The port was there when the edit was made and is gone now, so the check before the commit
    // has to look at the present running configuration.
    EXPECT_EQ(Ask(DBMS, CFG_CFGI_PRE_COMMIT, one), CFG_ERR_RECORD_NOT_EXIST);
    EXPECT_EQ(Ask(DBMS, CFG_CFGI_UPDATE, one), CFG_ERR_CONFIG_CONFLICT) << "and the edits cannot be played again";
    // Dropped as a whole, the session starts anew.
    EXPECT_EQ(Ask(DBMS, CFG_CFGI_DISCARD, one), 0u);
    uint32_t nothing = 0;
    EXPECT_EQ(DEP_SessionIsNullDepository(one, &nothing), 0u);
    // The session itself still exists, but it holds no edits and no candidate.
    EXPECT_EQ(nothing, 1u);
    EXPECT_EQ(CandidateOf(one), NONE);
}

// Two sessions change different fields of the same port. The later one conflicts until an update
// replays its edits on top of what has been committed since.
TEST_F(PartnersTest, AnUpdatedCandidateNoLongerConflicts)
{
    uint16_t one = Open(40), other = Open(41);
    ASSERT_EQ(Edit(one, "port port1 descr mine"), 0u);
    ASSERT_EQ(Edit(other, "port port1 mtu 1600"), 0u);
    ASSERT_EQ(Persist(other), 0u);
    EXPECT_TRUE(MIM_CheckCurrentCDBConflict(one, 0, nullptr));
    EXPECT_EQ(Ask(DBMS, CFG_CFGI_UPDATE, one), 0u);
    EXPECT_FALSE(MIM_CheckCurrentCDBConflict(one, 0, nullptr));
    // The mtu comes from the other session's commit and the description from this one's edit, so
    // neither has overwritten the other.
    EXPECT_THAT(Text({rdb, CandidateOf(one)}), HasSubstr("port port1 mtu 1600 descr mine"));
    // What somebody has deleted cannot be changed any more; the edits stay as they were.
    ASSERT_EQ(DEP_GetSessionCB(other)->uiCandidateConfigDataID, NONE);
    // The commit above used up the other session's candidate, so a new one is begun by hand before
    // it can edit again.
    ASSERT_EQ(CMF_TPC_BeginCDB(rdb, &DEP_GetSessionCB(other)->uiCandidateConfigDataID), 0u);
    ASSERT_EQ(Edit(other, "undo port port1"), 0u);
    ASSERT_EQ(Persist(other), 0u);
    EXPECT_EQ(Ask(DBMS, CFG_CFGI_UPDATE, one), CFG_ERR_CONFIG_CONFLICT);
    // The failed update must not leave a half-replayed candidate behind.
    EXPECT_THAT(Text({rdb, CandidateOf(one)}), HasSubstr("descr mine"));
}

TEST_F(PartnersTest, AScriptedObjectBecomesPlainOnes)
{
    uint16_t session = Open(40);
    uint32_t object = Insert(session, "bundle b count 2");
    // Sends the object's number together with the phase that is to be run on it.
    auto run = [&](uint32_t phase) {
        uint32_t notice[] = {phase, object};
        board::Writer request = Request(CFG_CFGI_EDIT_CONFIG, session);
        return Ask(ECM, request.Add(1, board::BytesOf(notice))).result;
    };
    auto leaves = [&] {
        std::vector<std::string> names;
        DEP_OBJ_DEP objects{};
        DEP_SessionGetObjDep(session, &objects);
        // Places in the list may be empty. Only objects whose father is the bundle count, so the
        // bundle itself is left out.
        for (DEP_OBJ_CB *leaf : std::span(objects.ppstObj, objects.uiObjNum))
            if (leaf && leaf->uiFatherObjId == object)
                names.emplace_back(reinterpret_cast<char *>(leaf->pstBlock) + 28);
        return names;
    };
    // The first phase succeeds without creating anything, and the second turns "count 2" into b-1
    // and b-2.
    EXPECT_EQ(run(1), 0u);
    EXPECT_THAT(leaves(), ElementsAre());
    EXPECT_EQ(run(2), 0u);
    EXPECT_THAT(leaves(), ElementsAre("b-1", "b-2"));
}

// The text that leads from the running configuration to a checkpoint, in as many pages as it needs.
TEST_F(PartnersTest, ADifferenceLeadsToTheCheckpoint)
{
    // Written before the edits, so the checkpoint holds none of the new ports and still has the
    // description of port1.
    ASSERT_EQ(board::WriteTextFile({rdb}, "data/1.chk"), 0u);
    uint16_t session = Open(40);
    // Enough ports to need more than one page, as checked at the end of the loop.
    constexpr int PORTS = 2000;
    for (int i = 0; i < PORTS; ++i)
        ASSERT_EQ(Edit(session, "port some-port-" + std::to_string(i)), 0u);
    ASSERT_EQ(Edit(session, "undo port port1 descr"), 0u);
    ASSERT_EQ(Persist(session), 0u);

    struct {
        uint32_t checksum;
        char path[256];
    } target{0, "data/1.chk"};
    board::Writer request = Request(CFG_CFGI_GET_DIFF, session);
    request.Add(121, board::BytesOf(0u)).Add(125, board::BytesOf(uint64_t{0})).Add(CHECKPOINT, board::BytesOf(target));
    request.Set(offsetof(CFG_CFGI_MSG_HDR, usDataLen), uint16_t{0}); // as the component sends it
    std::string text;
    board::Reply reply = Ask(DBMS, request);
    // Each round takes the text out of one page and asks for the next, until an answer is no
    // longer marked as an intermediate one.
    for (int pages = 1;; ++pages) {
        ASSERT_EQ(reply.result, 0u);
        message::View view(reply.message.get());
        for (message::Walk walk(view); walk; ++walk)
            if (walk.Head().type == DIFFERENCE_TEXT)
                text.append(reinterpret_cast<const char *>(walk.Value()) + 46,
                            message::Load<uint32_t>(walk.Value() + 3246));
        if (!CMF_IsMidRsp(reply.message.get())) {
            EXPECT_GT(pages, 1);
            break;
        }
        reply = AskOn(DBMS, reply);
    }
    // The text is played onto the running configuration. Comparing the outcome with the checkpoint
    // tests more than the wording of the lines would.
    board::TextLoader loader(rdb);
    EXPECT_EQ(loader.Load(text), 0u) << loader.Error();
    EXPECT_THAT(Text({rdb}), HasSubstr("port port1 mtu 9000 descr \"the second one\"\n"));
    EXPECT_THAT(Text({rdb}), Not(HasSubstr("some-port")));
}

// The text is written first; the database only when the component has noted the text's checksum.
TEST_F(PartnersTest, ASaveWritesTheTextAndThenTheDatabase)
{
    auto file = [](uint16_t kind, bool database, const char *path) {
        // Everything not named is zero, so the path stays terminated after strncpy with one byte
        // less than its size.
        CFG_SAVE_BLOCK block{.usFileKind = kind, .ucIsRelDb = database};
        strncpy(block.szPath, path, sizeof block.szPath - 1);
        return block;
    };
    board::Writer request = Request(CFG_CFGI_SAVE, 40);
    // All three files are asked for in one request, with the database last.
    for (const CFG_SAVE_BLOCK &block :
         {file(CFG_SAVE_KIND_INNER, false, "data/device.sys"), file(CFG_SAVE_KIND_CONFIG, false, "data/qebcfg.cfg"),
          file(CFG_SAVE_KIND_CONFIG, true, "data/config.dat")})
        request.Add(CFG_BLOCK_SAVE, board::BytesOf(block).subspan(4));
    board::Reply reply = Ask(DBMS, request);
    EXPECT_EQ(reply.result, 0u);
    // An intermediate answer: the DBMS has written the two texts and waits to be asked again. At
    // this point the database file must not exist.
    EXPECT_TRUE(CMF_IsMidRsp(reply.message.get()));
    char root[256] = "";
    QEB_GetCommonRootPath(root, sizeof root);
    auto exists = [&](const char *name) { return std::filesystem::exists(std::string(root) + "/data/" + name); };
    EXPECT_TRUE(exists("device.sys") && exists("qebcfg.cfg") && !exists("config.dat"));
    // Asking on stands for the component having noted the checksum, and only now is the database
    // written.
    reply = AskOn(DBMS, reply);
    EXPECT_EQ(reply.result, 0u);
    EXPECT_FALSE(CMF_IsMidRsp(reply.message.get()));
    DEP_HMAC_RES check{};
    // Text and database are checked as a pair. What the check fills in has to be released by the
    // call that follows.
    EXPECT_EQ(DEP_ChkDatAndCfgHmac("data/qebcfg.cfg", "data/config.dat", &check), 0u);
    DEP_ClearHmacRecalRes(&check);
}

// Records and text are paged in the same way, so one loop serves both, and only the counting
// differs.
TEST_F(PartnersTest, RecordsAndTextComeInPages)
{
    uint16_t session = Open(40);
    for (int i = 0; i < 600; ++i)
        AddPort(0, "p" + std::to_string(i));
    for (uint8_t type : {CFG_CFGI_QUERY_DATA, CFG_CFGI_BUILDRUN}) {
        std::vector<uint8_t> query(180);
        // The class asked for stands at offset 168 of the query, and the other bytes stay zero.
        model::Store(&query[168], static_cast<uint32_t>(PORT));
        board::Writer request = Request(type, session);
        board::Reply reply = Ask(ECM, request.Add(0, query));
        size_t found = 0, pages = 1;
        for (;; ++pages) {
            ASSERT_EQ(reply.result, 0u);
            message::View view(reply.message.get());
            if (type == CFG_CFGI_QUERY_DATA)
                found += board::Number<uint16_t>(board::FindBlock(*reply.message, 8), 14);
            else
                found += static_cast<size_t>(std::count(view.Byte(68), view.Byte(view.Length()), '\n'));
            if (!CMF_IsMidRsp(reply.message.get()))
                break;
            reply = AskOn(ECM, reply);
        }
        // The 600 new ports and the three that were there before. A port lost or repeated between
        // two pages would change the sum.
        EXPECT_EQ(found, 603u);
        EXPECT_GT(pages, 1u);
    }
}

} // namespace
