// Configuration operations that move files, between a whole board and real servers or a station.
#include <arpa/inet.h>
#include <filesystem>
#include <fstream>
#include <unistd.h>

#include "board/language/configuration_file.h"
#include "board/partner/transfer/transfer.h"
#include "file/inner_transaction.h"
#include "file/operation/backup_recover.h"
#include "file/operation/operation_run.h"
#include "file/server/backup_server.h"
#include "frame/message/application_message.h"
#include "platform/depository/session.h"
#include "platform/system/protected_file.h"
#include "query/action.h"
#include "query/display/operation_display.h"
#include "session/lock/lock_config.h"
#include "session/lock/startup_lock.h"
#include "session/session.h"
#include "tests/fixture/board.h"
#include "tests/fixture/server.h"
#include "tests/power/held_back.h"
#include "vs/life_cycle.h"

namespace fs = std::filesystem;
using testing::HasSubstr, testing::Not;

namespace
{

constexpr uint32_t MINUTE = 60000;
// Carries no code, unlike a file that the board saved itself. Its mtu 9300 differs from the 9100
// of SetUp, so a test can tell from the value alone whether this text has taken effect.
constexpr char HAND_WRITTEN[] = "#\r\nport port1 mtu 9300\r\n#\r\n";

// What the station reads in the table of results.
enum State : uint32_t {
    DONE = CFG_QVCM_STATE_SUCCESS,
    NO_SERVER = 7,
    DISK_FULL = 12,
    NO_FILE = 13,
    NETWORK = 14,
    LOGIN = 17,
    TIMED_OUT = 18,
    ABORTED = 20,
    SOURCE_ADDRESS = 21,
    SOURCE_INTERFACE = 22,
    COMMAND_FAILED = 23,
    NOT_SET = 26,
};

// Runs file operations the way a station does: NewRow fills a row of the operation table, Set
// sends it, LastState waits for the result and End removes the row again. Each test begins with
// mtu 9100 in force and saved in mine.cfg as the next startup file. The tests give other contents
// other values, so that the number found afterwards tells which file or command won.
class Transfers : public BoardScenario
{
protected:
    using Row = CFG_QVCM_OPT_ENTRY;

    void SetUp() override
    {
        BoardScenario::SetUp();
        user.emplace(*this);
        Configure("port port1 mtu 9100");
        SaveAs("mine.cfg");
    }
    void StartAgain()
    {
        Restart();
        user.emplace(*this);
    }
    void Pass(uint32_t ms)
    {
        // The condition is never true, so the board keeps working for the full time instead of
        // stopping early.
        Run([] { return false; }, ms);
    }
    void Configure(const std::string &line)
    {
        EXPECT_EQ(user->Edit(line), 0u) << line;
        EXPECT_EQ(user->Commit(), 0u) << line;
        // A further second lets the work that follows a commit settle before the test looks at the
        // board.
        Pass(1000);
    }
    void SaveAs(const std::string &name)
    {
        EXPECT_EQ(Ask(user->Session().Save(name), MINUTE).result, 0u);
        EXPECT_EQ(Ask(user->Session().SetStartup(name), MINUTE).result, 0u);
    }
    // Empty when no startup file is set, as after a deletion.
    std::string Next()
    {
        char name[256] = "";
        CFG_GetNextStartupFile(Local()->uiLrID, 0, name, Local());
        return name;
    }
    std::string NextText()
    {
        // Reads from home itself, so it serves the board's own startup file and not one in the
        // folder of a virtual system.
        std::string text;
        board::ReadTextFile("home/" + Next(), text);
        return text;
    }
    // The files of the startup folder, with their content and protection.
    static std::map<std::string, std::string> Home()
    {
        // Two snapshots are equal only if names, contents and protection agree. Subfolders are
        // skipped, so a change under home/VS_red does not show here.
        std::map<std::string, std::string> files;
        for (const auto &entry : fs::directory_iterator(Real("home")))
            if (entry.is_regular_file())
                files[entry.path().filename()] = std::to_string(std::hash<std::string>()(ContentOf(entry.path()))) +
                                                 (PLT_IsFileProtected(entry.path().c_str()) ? " protected" : "");
        return files;
    }
    static void Write(const std::string &realPath, const std::string &content)
    {
        std::ofstream(realPath, std::ios::binary) << content;
    }
    // The startup file with another value, and the code of the old one.
    static std::string Forged()
    {
        std::string text = ContentOf(Real("home/mine.cfg"));
        // The new value is as long as the old one, so the length stays right and only the code can
        // betray the change.
        return text.replace(text.find("9100"), 4, "1234");
    }

    // Fills the columns that the tests share; a test then spoils or changes single ones. Addresses
    // are in host byte order, as INADDR_LOOPBACK is. Index is 1 for every row, which is why a row
    // has to be destroyed before the next one is created.
    Row NewRow(uint32_t type, const std::string &file, uint32_t protocol, uint16_t port)
    {
        Row row{.Index = 1, .Type = type, .Protocol = protocol, .ServIpAddr = INADDR_LOOPBACK, .ServPort = port};
        row.RowStatus = CFG_QVCM_ROW_CREATE_AND_GO;
        row.OperOnError = 2;
        row.uiServAddrType = 1;
        row.uiChannelId = DEP_GetSessionCB(user->Id())->uiChannelID;
        // Copies at most the size less one and adds no terminator itself. The string ends because
        // the rest of the row is zero from its initialisation.
        file.copy(row.FileName, sizeof row.FileName - 1);
        strcpy(row.UserName, FileServer::USER);
        strcpy(row.PassWd, FileServer::PASSWORD);
        strcpy(row.szSsnUserName, "operator");
        return row;
    }
    Row ByFtp(uint32_t type, const std::string &file) { return NewRow(type, file, CFG_TRANSFER_FTP, Ftp().Port()); }
    Row ByStation(uint32_t type, const std::string &file) { return NewRow(type, file, CFG_TRANSFER_ZFTP, 0); }
    // The server starts at the first use and is kept for the rest of the test, so rows made before
    // and after share one port.
    FileServer &Ftp() { return ftp ? *ftp : ftp.emplace(); }

    // The mask meant tells which columns are sent on purpose. In the bits named in
    // ARowIsFilledStepByStep, 0x17F is INDEX, TYPE, PROTOCOL, FILE, STATUS and 0x70 of the SERVER
    // bits; 0x177 is the same without FILE.
    uint32_t Set(const Row &row, uint32_t meant = 0x17F)
    {
        return Ask(user->Session().Act(CFG_CLASS_QVCM_OPT, board::BytesOf(row), 21, meant), MINUTE).result;
    }
    uint32_t SetStatus(Row row, uint32_t status)
    {
        // INDEX, TYPE, PROTOCOL, FILE and STATUS, without the server's columns. The row is taken
        // by value, so the caller's copy keeps its status and can be used again.
        constexpr uint32_t AS_A_CANCEL = 0x10F;
        row.RowStatus = status;
        return Set(row, AS_A_CANCEL);
    }
    // A row of one of the station's tables; zeros without one.
    template <class Record> Record Read(uint32_t table, uint32_t index)
    {
        DMS_MSG *request = nullptr;
        CMF_CreateInitMsg(CFG_APPCFGI_QUERY, Agent().Id(), &request);
        request->uiTransNoBe = htobe32(Agent().NextTransNo());
        CMF_SetSessionID(request, user->Id());
        // An exact query with the index as its condition. The answer is searched for an area whose
        // record length equals that of Record, and the first record found there is returned.
        PLT_AddQuery(request, PLT_QUERY_EXACT, table);
        PLT_AddCond(request, 1, 0, sizeof index, &index);
        const board::Reply reply = Ask(Agent().Ask(board::Message(request)));
        void *place = nullptr;
        for (PLT_REC_AREA area; reply.message && PLT_GetRecArea(reply.message.get(), &place, &area) == 0;)
            if (area.usRecNum && area.usRecLen == sizeof(Record))
                return message::Load<Record>(area.pucRecs);
        return {};
    }
    // The newest result.
    CFG_BAKRCOV_DISP_REC Progress()
    {
        std::vector<std::string> records;
        EXPECT_EQ(Wait(user->Session().Query(records, CFG_CLASS_BAKRCOV_STATE, {})), 0u);
        return records.empty() ? CFG_BAKRCOV_DISP_REC{}
                               : *reinterpret_cast<CFG_BAKRCOV_DISP_REC *>(records.back().data());
    }
    // Looks into the control block directly and sends no message. So it can be called between two
    // steps of the board without adding work of its own. A result must already be listed.
    uint32_t StateNow()
    {
        const CFG_QVCM_CB &block = *CFG_QVCM_GetQvcmCB(Local()->uiLrID, user->Session().Vs(), Local());
        return reinterpret_cast<CFG_QVCM_RSLT_NODE *>(PLT_ListLast(&block.stResultList))->stRslt.stResult.uiState;
    }
    uint32_t LastState()
    {
        // Real servers answer in real time, so simulated time alone would not bring the result.
        // The wait goes through the query that a station uses, and the returned state is then read
        // from the block.
        EXPECT_TRUE(RunInRealTime([this] { return Progress().uiState != CFG_QVCM_STATE_ACTIVE; }));
        return StateNow();
    }
    uint32_t End(const Row &row)
    {
        // The state is fetched before the row is destroyed, since destroying an active row would
        // cancel the operation and not wait for it.
        const uint32_t state = LastState();
        EXPECT_EQ(SetStatus(row, CFG_QVCM_ROW_DESTROY), 0u);
        return state;
    }
    uint32_t Operate(const Row &row)
    {
        EXPECT_EQ(Set(row), 0u);
        return End(row);
    }
    // Transfers run in threads of this process. Tests take the count beforehand and wait for it to
    // fall back, which shows that no transfer goes on in the background.
    static size_t Threads() { return std::ranges::distance(fs::directory_iterator("/proc/self/task")); }

    std::optional<User> user;
    std::optional<FileServer> ftp;
};

// ---- What works ---------------------------------------------------------------------------------

TEST_F(Transfers, ABackupIsInForceAfterItsRecoveryAndARestart)
{
    // Each round makes three values: 9150 goes to the server, 9200 is then saved as the startup
    // file, and the recovery must bring 9150 back at the next start.
    for (const char *name : {"lab.cfg", "lab.zip", "lab.dat"}) {
        SCOPED_TRACE(name);
        Configure("port port1 mtu 9150");
        EXPECT_EQ(Operate(ByFtp(CFG_QVCM_RUN2NET, name)), DONE);
        Configure("port port1 mtu 9200");
        // The startup file gets the extension of the backup, for instance mine.zip for lab.zip, so
        // the recovery replaces a file of the same kind.
        SaveAs(std::string("mine") + strchr(name, '.'));
        EXPECT_EQ(Operate(ByFtp(CFG_QVCM_NET2STARTUP, name)), DONE);
        EXPECT_EQ(ContentOf(Real("home/" + Next())), ContentOf(Ftp().Path(name)));
        // The board still runs 9200 while the fetched file holds 9150. If both counted as the
        // same, a later save would be skipped and the running value lost.
        EXPECT_FALSE(CFG_VsConfigIsSame2NextStartup(Local()->uiLrID, 0, Local())) << "a save would be left out";
        StartAgain();
        EXPECT_THAT(Running(), HasSubstr("mtu 9150"));
    }
}

TEST_F(Transfers, AnApplicationAsksForABackupAndARecovery)
{
    // The values and the mask belong to this action and its own record, not to the rows of the
    // station's table.
    enum : uint32_t { BACKUP = 1, RECOVER = 2, ALL_IT_NEEDS = 0x27F };
    auto ask = [&](uint32_t type) {
        CFG_BAKRCOV_REC request{.OperIndex = 7, .OperType = type, .FileName = "lab.zip", .TransType = CFG_TRANSFER_FTP};
        model::Store(request.ServerIp.aucAddr, uint32_t{INADDR_LOOPBACK});
        request.Port = Ftp().Port();
        strcpy(request.UserName, FileServer::USER);
        strcpy(request.Password, FileServer::PASSWORD);
        EXPECT_EQ(Ask(user->Session().Act(CFG_ACTION_BAK_RECOVER, board::BytesOf(request), 13, ALL_IT_NEEDS)).result,
                  0u);
        return LastState();
    };
    EXPECT_EQ(ask(BACKUP), DONE);
    // Running and startup configuration both leave 9100 behind, so finding it after the restart
    // proves that it came from lab.zip.
    Configure("port port1 mtu 9200");
    SaveAs("mine.cfg");
    EXPECT_EQ(ask(RECOVER), DONE);
    EXPECT_EQ(+Progress().uiPercent, 100u);
    StartAgain();
    EXPECT_THAT(Running(), HasSubstr("mtu 9100"));
}

TEST_F(Transfers, TheStartupFileIsSentInTheFormThatItsNameAsksFor)
{
    fs::create_directory(Ftp().Path("a@b"));
    // Each odd part has a meaning in a URL: %41 would decode to A, # would begin a fragment, and
    // ;type=a is a transfer type of FTP. The file must arrive under exactly this name.
    const std::string odd = "a@b/100%41#;type=a.cfg";
    for (const std::string startup : {"mine.cfg", "mine.zip"}) {
        SaveAs(startup);
        Row own = ByFtp(CFG_QVCM_STARTUP2NET, "");
        // Without the FILE bit no name is given, and the server must get the file under the name
        // of the startup file itself.
        EXPECT_EQ(Set(own, 0x177), 0u);
        EXPECT_TRUE(RunInRealTime([&] { return StateNow() == DONE; }));
        own.RowStatus = CFG_QVCM_ROW_DESTROY;
        EXPECT_EQ(Set(own, 0x101), 0u);
        EXPECT_EQ(ContentOf(Ftp().Path(startup)), ContentOf(Real("home/" + startup)));
        EXPECT_EQ(Operate(ByFtp(CFG_QVCM_STARTUP2NET, odd)), DONE);
        EXPECT_THAT(ContentOf(Ftp().Path(odd)), HasSubstr("mtu 9100"));
        EXPECT_EQ(Operate(ByFtp(CFG_QVCM_STARTUP2NET, "/lab.zip")), DONE);
        // PK opens every ordinary zip archive. The file must be one even when the startup file is
        // the plain text mine.cfg.
        EXPECT_THAT(ContentOf(Ftp().Path("lab.zip")), testing::StartsWith("PK"));
    }
}

// There is no text in it that could be sent under a text's name, and a text takes its place under its name.
TEST_F(Transfers, ADatabaseIsNotTakenForAText)
{
    // The name differs from mine.cfg by one letter. It is there to be mistaken for the file that
    // the fetched text will become, and must come out unchanged.
    SaveAs("min.cfg");
    SaveAs("mine.db");
    for (const char *name : {"other.cfg", "other.zip", "other.dat"})
        EXPECT_EQ(Operate(ByFtp(CFG_QVCM_STARTUP2NET, name)), NO_FILE) << name;

    Write(Ftp().Path("lab.cfg"), HAND_WRITTEN);
    const std::string other = ContentOf(Real("home/min.cfg"));
    EXPECT_EQ(Operate(ByFtp(CFG_QVCM_NET2STARTUP, "lab.cfg")), DONE);
    EXPECT_EQ(Next(), "mine.cfg");
    EXPECT_EQ(ContentOf(Real("home/min.cfg")), other);
}

// OperOnError decides what follows a failing line. With 2 the commands stop there, so 9310 stays
// and 9320 is not reached. With 1 they go on to 9340. Both end as COMMAND_FAILED. The texts also
// cover both line ends and a last line without one.
TEST_F(Transfers, FetchedCommandsAreExecuted)
{
    const struct {
        const char *text;
        uint32_t onError;
        State state;
        const char *inForce;
    } CASES[] = {
        {"port port1 mtu 9300\n", 2, DONE, "mtu 9300"},
        {"port port1 mtu 9310\r\nnonsense\r\nport port1 mtu 9320\r\n", 2, COMMAND_FAILED, "mtu 9310"},
        {"port port1 mtu 9330\nnonsense\nport port1 mtu 9340", 1, COMMAND_FAILED, "mtu 9340"},
    };
    const auto before = Home();
    for (const auto &one : CASES) {
        Write(Ftp().Path("lab.txt"), one.text);
        Row row = ByFtp(CFG_QVCM_NET2RUN, "lab.txt");
        row.OperOnError = one.onError;
        EXPECT_EQ(Operate(row), one.state) << one.text;
        EXPECT_THAT(Running(), HasSubstr(one.inForce));
        // Fetched commands change the running configuration and must leave the startup folder as
        // it was.
        EXPECT_EQ(Home(), before);
    }
    // The backup holds 9340 from the last case. After a change to 9200, executing that file must
    // lead back to 9340.
    EXPECT_EQ(Operate(ByFtp(CFG_QVCM_RUN2NET, "lab.cfg")), DONE);
    Configure("port port1 mtu 9200");
    EXPECT_EQ(Operate(ByFtp(CFG_QVCM_NET2RUN, "lab.cfg")), DONE) << "a saved file, with its comments";
    EXPECT_THAT(Running(), HasSubstr("mtu 9340"));
}

TEST_F(Transfers, ACommandLineThatDiesInFetchedCommandsEndsTheOperation)
{
    std::string text;
    // Two hundred commands keep the command line busy long enough to be caught in the middle.
    for (int port = 0; port < 200; ++port)
        text += "port p" + std::to_string(port) + "\n";
    Write(Ftp().Path("lab.txt"), text);
    const Row row = ByFtp(CFG_QVCM_NET2RUN, "lab.txt");
    const auto isLoading = [] {
        for (const CFG_SESSION_CB &session : Sessions())
            if (session.uiType == CFG_SSN_KIND_NET2RUN && session.usState == CFG_SESSION_STATE_READY)
                return true;
        return false;
    };
    // The request is held as a task, because waiting for its answer with Ask would let the board
    // run past the moment that the test is after. The lambda has a name for a reason: its captures
    // live in the closure, which must outlast the coroutine.
    const auto set = [&]() -> board::Task<board::Reply> {
        co_return co_await user->Session().Act(CFG_CLASS_QVCM_OPT, board::BytesOf(row), 21, 0x17F);
    };
    board::Task<board::Reply> answer = set();
    // Steps the board one message at a time until the session that executes the commands is ready.
    // The patience of 10000 rounds keeps a board that never gets there from hanging the test.
    for (int patience = 10000; !isLoading(); --patience) {
        ASSERT_GT(patience, 0);
        if (!PLT_Step())
            usleep(1000);
    }
    PLT_RemovePeer(Host().Line().Id(), true);
    Pass(15000);
    EXPECT_THAT(End(row), testing::AllOf(testing::Ne(DONE), testing::Ne(CFG_QVCM_STATE_ACTIVE)));
    Configure("port port1 mtu 9200");
    EXPECT_EQ(Operate(ByFtp(CFG_QVCM_RUN2NET, "lab.cfg")), DONE) << "the next operation may begin";
}

// The station fills the row bit by bit, and reads its status after each request.
TEST_F(Transfers, ARowIsFilledStepByStep)
{
    // One bit or group of bits for each part of the row. SERVER and SOURCE cover several columns,
    // so a step gives the server or the source as a whole.
    enum : uint32_t { INDEX = 1, TYPE = 2, PROTOCOL = 4, FILE = 8, SERVER = 0x270, STATUS = 0x100, SOURCE = 0xC00 };
    constexpr uint32_t GONE = CFG_QVCM_ROW_NONE, WAITS = CFG_QVCM_ROW_NOT_IN_SERVICE, LACKS = CFG_QVCM_ROW_NOT_READY;
    // What is asked, which columns come with it, whether the board accepts it, and the status read
    // afterwards. A row lacks something until both server and file are known. Until then ACTIVE
    // and NOT_IN_SERVICE are refused and the status stays as it was. The last step brings what is
    // lacking together with ACTIVE, and that is accepted at once.
    const struct {
        uint32_t asked, meant;
        bool isTaken;
        uint32_t then;
    } STEPS[] = {
        {CFG_QVCM_ROW_DESTROY, STATUS, true, GONE},
        {CFG_QVCM_ROW_CREATE_AND_WAIT, STATUS | TYPE | PROTOCOL, true, LACKS},
        {CFG_QVCM_ROW_DESTROY, STATUS, true, GONE},
        {CFG_QVCM_ROW_CREATE_AND_WAIT, STATUS | TYPE | PROTOCOL, true, LACKS},
        {CFG_QVCM_ROW_ACTIVE, STATUS, false, LACKS},
        {WAITS, STATUS, false, LACKS},
        {0, SERVER, true, LACKS},
        {WAITS, STATUS | FILE, true, WAITS},
        {WAITS, STATUS | SOURCE, true, WAITS},
        {0, FILE, true, WAITS},
        {CFG_QVCM_ROW_DESTROY, STATUS, true, GONE},
        {CFG_QVCM_ROW_CREATE_AND_WAIT, STATUS | TYPE | PROTOCOL, true, LACKS},
        {CFG_QVCM_ROW_ACTIVE, STATUS | SERVER | FILE | SOURCE, true, CFG_QVCM_ROW_ACTIVE},
    };
    Write(Ftp().Path("lab.cfg"), HAND_WRITTEN);
    for (const auto &step : STEPS) {
        // The name is filled in only when its bit is set, so a row cannot become complete through
        // a column that the step did not mean to send.
        Row row = ByFtp(CFG_QVCM_NET2STARTUP, step.meant & FILE ? "lab.cfg" : "");
        row.RowStatus = step.asked;
        if (step.meant & SOURCE) {
            row.SrcIpAddr = INADDR_LOOPBACK;
            strcpy(row.SrcIntf, "lo");
        }
        EXPECT_EQ(Set(row, INDEX | step.meant) == 0, step.isTaken) << &step - STEPS;
        EXPECT_EQ(+Read<Row>(CFG_CLASS_QVCM_OPT, 1).RowStatus, step.then) << &step - STEPS;
    }
    EXPECT_EQ(LastState(), DONE);
    EXPECT_THAT(NextText(), HasSubstr("mtu 9300"));
    // The station may read the row back, but the password comes back empty, here and in the
    // transfer record below.
    EXPECT_STREQ(Read<Row>(CFG_CLASS_QVCM_OPT, 1).PassWd, "");
    EXPECT_EQ(+Read<CFG_QVCM_RSLT_REC>(CFG_CLASS_QVCM_RESULT, 1).stResult.uiState, DONE);
    const auto transfer = Read<CFG_QVCM_TRANSFILE_REC>(CFG_ACTION_TRANSFILE, 1);
    EXPECT_STREQ(transfer.szSrcFile, "lab.cfg");
    EXPECT_STREQ(transfer.acPasswd, "");
}

TEST_F(Transfers, AnApplicationNamesTheWayToItsServer)
{
    // The bits of the optional parts are added to the basic set. URL stands alone, as it carries
    // server, user and password in one string.
    enum : uint32_t { FTP = 0x27F, VPN = 0x80, SOURCE = 0x1800, URL = 0x40F };
    const std::string url =
        "ftp://station:" + std::string(FileServer::PASSWORD) + "@127.0.0.1:" + std::to_string(Ftp().Port());
    const std::pair<uint32_t, State> CASES[] = {{FTP | SOURCE, DONE}, {FTP | VPN, NO_SERVER}, {URL, DONE}};
    for (const auto &[meant, state] : CASES) {
        // The VPN name is filled in every case, though no such VPN exists. It does harm only where
        // the VPN bit is set; in the others the transfer succeeds, which shows that a column
        // without its bit is ignored.
        CFG_BAKRCOV_REC request{
            .OperIndex = 7, .OperType = 1, .FileName = "lab.cfg", .VpnInstName = "nothing", .SourceIfName = "lo"};
        request.TransType = meant == URL ? CFG_TRANSFER_URL : CFG_TRANSFER_FTP;
        model::Store(request.ServerIp.aucAddr, uint32_t{INADDR_LOOPBACK});
        request.SourceAddress = request.ServerIp;
        request.Port = Ftp().Port();
        strcpy(request.UserName, FileServer::USER);
        strcpy(request.Password, FileServer::PASSWORD);
        (url + "/lab.cfg").copy(request.Url, sizeof request.Url - 1);
        EXPECT_EQ(Ask(user->Session().Act(CFG_ACTION_BAK_RECOVER, board::BytesOf(request), 13, meant)).result, 0u);
        EXPECT_EQ(LastState(), state) << meant;
        // Removing the file tells whether it was there and also clears the folder, so that the
        // next case cannot be credited with an old file.
        EXPECT_EQ(fs::remove(Ftp().Path("lab.cfg")), state == DONE) << meant;
    }
}

// ---- Other protocols ----------------------------------------------------------------------------

TEST_F(Transfers, AnSftpServerMustShowTheKnownKey)
{
    constexpr char OTHER_KEY[] = "ssh-ed25519 AAAAC3NzaC1lZDI1NTE5AAAAIDEyMzQ1Njc4OTAxMjM0NTY3ODkwMTIzNDU2Nzg5MDEy";
    FileServer server("sftp");
    auto row = [&](uint32_t type, const char *file) { return NewRow(type, file, CFG_TRANSFER_SFTP, server.Port()); };
    auto know = [&](const std::string &host, const std::string &key) {
        // Writes the bracketed form with a port that known_hosts uses for a port other than the
        // usual one. The file is overwritten, so exactly one host is known at a time.
        Write(folder + "/" + board::KNOWN_HOSTS, "[" + host + "]:" + std::to_string(server.Port()) + " " + key + "\n");
    };
    EXPECT_EQ(Operate(row(CFG_QVCM_RUN2NET, "lab.dat")), NETWORK) << "no file of known hosts";
    know("127.0.0.2", server.HostKey());
    EXPECT_EQ(Operate(row(CFG_QVCM_RUN2NET, "lab.dat")), NETWORK) << "an unknown host";
    know("127.0.0.1", OTHER_KEY);
    EXPECT_EQ(Operate(row(CFG_QVCM_RUN2NET, "lab.dat")), NETWORK) << "another key";
    // After three refusals the server's folder is still empty: the key is checked before anything
    // is sent.
    EXPECT_TRUE(fs::is_empty(server.Folder()));

    know("127.0.0.1", server.HostKey());
    EXPECT_EQ(Operate(row(CFG_QVCM_RUN2NET, "lab.dat")), DONE);
    EXPECT_EQ(Operate(row(CFG_QVCM_NET2STARTUP, "/lab.dat")), DONE);
    // The fetched file keeps its extension but takes the stem of the startup file: mine.cfg was
    // set, lab.dat arrives, and mine.dat is the result.
    EXPECT_EQ(ContentOf(Real("home/mine.dat")), ContentOf(server.Path("lab.dat")));
    EXPECT_EQ(Operate(row(CFG_QVCM_NET2STARTUP, "none.cfg")), NO_FILE);
    Row stranger = row(CFG_QVCM_NET2STARTUP, "lab.dat");
    strcpy(stranger.PassWd, "guess");
    EXPECT_EQ(Operate(stranger), LOGIN);
}

// A container may have no IPv6.
bool HasIpv6()
{
    const sockaddr_in6 own{.sin6_family = AF_INET6, .sin6_addr = IN6ADDR_LOOPBACK_INIT};
    const int test = socket(AF_INET6, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    // Binding to the loopback address with port 0 asks for any free port. Where IPv6 is missing,
    // either the socket or the bind fails, and both give false.
    const bool has = bind(test, reinterpret_cast<const sockaddr *>(&own), sizeof own) == 0;
    close(test);
    return has;
}

TEST_F(Transfers, TftpAndIpv6)
{
    FileServer tftp("tftp");
    std::optional<FileServer> six;
    std::vector<FileServer *> servers{&tftp};
    if (HasIpv6())
        servers.push_back(&six.emplace("ftp", "::1"));
    for (FileServer *server : servers) {
        auto row = [&](uint32_t type, const char *file) {
            Row made = NewRow(type, file, server == &tftp ? CFG_TRANSFER_TFTP : CFG_TRANSFER_FTP, server->Port());
            if (server != &tftp) {
                // Type 2 makes the board read the IPv6 text, while type 1 from NewRow stands for
                // the number in ServIpAddr.
                made.uiServAddrType = 2;
                strcpy(made.szServIpv6, "::1");
            }
            return made;
        };
        EXPECT_EQ(Operate(row(CFG_QVCM_RUN2NET, "lab.dat")), DONE);
        EXPECT_EQ(Operate(row(CFG_QVCM_NET2STARTUP, "lab.dat")), DONE);
        EXPECT_EQ(ContentOf(Real("home/mine.dat")), ContentOf(server->Path("lab.dat")));
        EXPECT_EQ(Operate(row(CFG_QVCM_NET2STARTUP, "none.cfg")), NO_FILE);
    }
}

TEST_F(Transfers, AUrlReachesOnlyTheNetwork)
{
    FileServer web("http");
    Write(web.Path("lab.cfg"), HAND_WRITTEN);
    fs::create_directory(web.Path("moved.cfg")); // the server redirects to a folder
    const std::string http = "http://127.0.0.1:" + std::to_string(web.Port());
    const std::string ftpAt = "@127.0.0.1:" + std::to_string(Ftp().Port());
    // The order matters: the sole case that fetches a file with success comes last, so the startup
    // file must still hold 9100 at the beginning of every round.
    const struct {
        uint32_t type;
        std::string url;
        State state;
    } CASES[] = {
        {CFG_QVCM_NET2STARTUP, "file://" + web.Path("lab.cfg"), NETWORK},
        {CFG_QVCM_RUN2NET, "file://" + web.Path("new.cfg"), NETWORK},
        {CFG_QVCM_NET2STARTUP, web.Path("lab.cfg"), NETWORK},
        {CFG_QVCM_NET2STARTUP, http + "/none.cfg", NO_FILE},
        {CFG_QVCM_NET2STARTUP, http + "/moved.cfg", NETWORK},
        {CFG_QVCM_RUN2NET, "ftp://station:guess" + ftpAt + "/lab.cfg", LOGIN},
        {CFG_QVCM_RUN2NET, "ftp://station:" + std::string(FileServer::PASSWORD) + ftpAt + "/lab.cfg", DONE},
        {CFG_QVCM_NET2STARTUP, http + "/lab.cfg", DONE},
    };
    for (const auto &one : CASES) {
        EXPECT_THAT(NextText(), HasSubstr("mtu 9100"));
        // NewRow fills in user and password, and both are emptied again, so that a login can
        // succeed only with what the URL contains.
        Row row = NewRow(one.type, fs::path(one.url).filename(), CFG_TRANSFER_URL, 0);
        *row.UserName = *row.PassWd = 0;
        strcpy(row.acUrl, one.url.c_str());
        EXPECT_EQ(Set(row, 0x10F), 0u);
        // Read before End, which destroys the row.
        const Row read = Read<Row>(CFG_CLASS_QVCM_OPT, 1);
        EXPECT_EQ(End(row), one.state) << one.url;
        // The row has index 1 in each round, but every operation adds a transfer record of its
        // own. The first case is found under 1, the eighth under 8.
        const uint32_t index = static_cast<uint32_t>(&one - CASES) + 1;
        const auto transfer = Read<CFG_QVCM_TRANSFILE_REC>(CFG_ACTION_TRANSFILE, index);
        // The record is searched as raw bytes, so the password would be found in whichever field
        // it stood.
        const std::string shown = read.acUrl + std::string(reinterpret_cast<const char *>(&transfer), sizeof transfer);
        EXPECT_THAT(shown, Not(HasSubstr(FileServer::PASSWORD))) << one.url;
    }
    EXPECT_THAT(NextText(), HasSubstr("mtu 9300"));
    EXPECT_FALSE(fs::exists(web.Path("new.cfg")));
    EXPECT_THAT(ContentOf(Ftp().Path("lab.cfg")), HasSubstr("mtu 9100"));
}

TEST_F(Transfers, AStationTakesAndPutsFiles)
{
    const std::string offered = Real(std::string(CFG_ZFTP_DIR) + "lab.cfg");
    // True when the state is still ZFTP_WAIT at the end of a short real wait. The file lies ready
    // by then, or is half written, and neither may end the operation early.
    auto staysWaiting = [&] { return !RunInRealTime([&] { return StateNow() != CFG_QVCM_STATE_ZFTP_WAIT; }, 150); };
    Row row = ByStation(CFG_QVCM_RUN2NET, "lab.cfg");
    EXPECT_EQ(Set(row), 0u);
    EXPECT_TRUE(staysWaiting());
    EXPECT_THAT(ContentOf(offered), HasSubstr("mtu 9100"));
    EXPECT_EQ(End(row), DONE);
    EXPECT_FALSE(fs::exists(offered));

    SaveAs("mine.zip");
    row = ByStation(CFG_QVCM_NET2STARTUP, "lab.cfg");
    EXPECT_EQ(Set(row), 0u);
    // Ten bytes are flushed and the file stays open. The board must not take such a beginning for
    // the whole file; the rest follows from the eleventh byte on.
    std::ofstream slowly(offered);
    slowly << std::string_view(HAND_WRITTEN, 10) << std::flush;
    EXPECT_TRUE(staysWaiting());
    slowly << HAND_WRITTEN + 10;
    slowly.close();
    EXPECT_EQ(End(row), DONE) << "a file without a code gets one";
    StartAgain();
    EXPECT_THAT(Running(), HasSubstr("mtu 9300"));

    const size_t threads = Threads();
    row = ByStation(CFG_QVCM_NET2STARTUP, "lab.cfg");
    EXPECT_EQ(Set(row), 0u);
    // No file is put this time. Simulated time jumps past an hour, and the operation must give up
    // by itself and end its thread.
    PLT_Advance(61 * MINUTE);
    EXPECT_EQ(End(row), TIMED_OUT);
    EXPECT_TRUE(RunInRealTime([&] { return Threads() <= threads; }));
}

// ---- What goes wrong ----------------------------------------------------------------------------

TEST_F(Transfers, EachFailureHasItsResultAndLeavesTheStartupFileAlone)
{
    Write(Ftp().Path("lab.cfg"), HAND_WRITTEN);
    Write(Ftp().Path("forged.cfg"), Forged());
    Write(Ftp().Path("broken.zip"), "PK");
    Write(Ftp().Path("empty.cfg"), "");
    Write(Ftp().Path("zeros.cfg"), "#\r\nport port1\r\n" + std::string(5000, '\0'));
    Write(Ftp().Path("page.cfg"), "\n<html>404 not found</html>\n");
    Write(Ftp().Path("archive.cfg"), "PK\3\4");
    // Each case names its file, the expected result and, where the file is not the trouble, a
    // function that spoils the row or its surroundings. Without one nothing is spoiled.
    const struct {
        const char *what, *file;
        State state;
        std::function<void(Row &)> spoil = [](Row &) {};
    } CASES[] = {
        {"password", "lab.cfg", LOGIN, [](Row &row) { strcpy(row.PassWd, "sesame-4711-not"); }},
        {"file", "none.cfg", NO_FILE},
        {"folder", "none/lab.cfg", NO_FILE},
        {"source", "lab.cfg", SOURCE_ADDRESS, [](Row &row) { row.SrcIpAddr = ntohl(inet_addr("192.0.2.1")); }},
        {"interface", "lab.cfg", SOURCE_INTERFACE, [](Row &row) { strcpy(row.SrcIntf, "nothing0"); }},
        {"VPN", "lab.cfg", NO_SERVER, [](Row &row) { strcpy(row.VpnName, "nothing"); }},
        {"forged", "forged.cfg", NOT_SET},
        {"broken", "broken.zip", NOT_SET},
        {"empty", "empty.cfg", NOT_SET}, // from a server whose disk was full
        {"cut off by zeros", "zeros.cfg", NOT_SET},
        {"a page", "page.cfg", NOT_SET},
        {"not the kind of its name", "archive.cfg", NOT_SET},
        {"disk", "lab.cfg", DISK_FULL, [](Row &) { PLT_SetDiskFree(0); }},
        {"dead", "lab.cfg", NO_SERVER, [this](Row &) { Ftp().Kill(); }},
    };
    // One snapshot serves all cases, so damage done by an early case would show in every later one
    // as well.
    const auto before = Home();
    for (const auto &one : CASES) {
        Row row = ByFtp(CFG_QVCM_NET2STARTUP, one.file);
        one.spoil(row);
        EXPECT_EQ(Operate(row), one.state) << one.what;
        // Undoes the case with the full disk. It is harmless after the others and keeps that
        // failure from spreading to the next case.
        PLT_SetDiskFree(UINT32_MAX);
        EXPECT_EQ(Home(), before) << one.what;
    }
    // The last case has killed the server, and it stays dead here. So a backup meets the same
    // missing server as the recovery did.
    EXPECT_EQ(Operate(ByFtp(CFG_QVCM_RUN2NET, "lab.zip")), NO_SERVER);
    EXPECT_EQ(Home(), before);
    StartAgain();
    EXPECT_THAT(Running(), HasSubstr("mtu 9100"));
    // After all these operations and a restart, no file in the board's folder may contain the
    // server's password.
    for (const auto &file : fs::recursive_directory_iterator(folder))
        if (file.is_regular_file()) {
            EXPECT_EQ(ContentOf(file.path()).find(FileServer::PASSWORD), std::string::npos) << file.path();
        }
}

TEST_F(Transfers, ACancelEndsTheTransferAndTheBoardWorksMeanwhile)
{
    Write(Ftp().Path("lab.cfg"), HAND_WRITTEN);
    // A frozen server keeps the transfer open, so the commit below really happens while it is
    // under way.
    Ftp().Freeze();
    const auto before = Home();
    const size_t threads = Threads();
    Row row = ByFtp(CFG_QVCM_NET2STARTUP, "lab.cfg");
    strcpy(row.SrcIntf, "lo");
    row.SrcIpAddr = INADDR_LOOPBACK;
    ASSERT_EQ(Set(row), 0u);
    Configure("port port1 mtu 9200");
    EXPECT_GT(Threads(), threads);
    // NOT_IN_SERVICE cancels the operation but keeps the row, which can therefore be activated
    // again further down. DESTROY would have removed it.
    EXPECT_EQ(SetStatus(row, CFG_QVCM_ROW_NOT_IN_SERVICE), 0u);
    EXPECT_EQ(LastState(), ABORTED);
    EXPECT_TRUE(RunInRealTime([&] { return Threads() <= threads; }));
    Ftp().Thaw();
    EXPECT_EQ(Home(), before);

    EXPECT_EQ(SetStatus(row, CFG_QVCM_ROW_ACTIVE), 0u) << "the same row once more";
    EXPECT_EQ(End(row), DONE);
    EXPECT_THAT(NextText(), HasSubstr("mtu 9300"));
}

// The transfer service goes on, but its answer has nobody to carry it.
TEST_F(Transfers, AnEcmThatDiesDuringATransferCostsOnlyThatOperation)
{
    Write(Ftp().Path("mine.cfg"), HAND_WRITTEN);
    const auto before = Home();
    const size_t threads = Threads();
    const Row row = ByFtp(CFG_QVCM_NET2STARTUP, "mine.cfg");
    // First the operation is left to run out by itself, then it is cancelled. In both rounds the
    // ECM has been replaced while the server was frozen.
    for (const bool isCancelled : {false, true}) {
        Ftp().Freeze();
        ASSERT_EQ(Set(row), 0u);
        Pass(1000);
        Host().RestartPartner(PLT_TYPE_ECM);
        if (isCancelled) {
            EXPECT_EQ(SetStatus(row, CFG_QVCM_ROW_NOT_IN_SERVICE), 0u);
            Pass(10 * MINUTE);
        }
        // The server now answers the old transfer. Its thread must end, though its result has no
        // way back to the operation.
        Ftp().Thaw();
        EXPECT_TRUE(RunInRealTime([&] { return Threads() <= threads; }));
        PLT_Advance(61 * MINUTE);
        EXPECT_THAT(End(row), testing::AllOf(testing::Ne(DONE), testing::Ne(CFG_QVCM_STATE_ACTIVE)));
        EXPECT_EQ(Home(), before) << isCancelled;
    }
    // The same row must work at once afterwards, so neither round has left the operation marked as
    // running.
    EXPECT_EQ(Operate(row), DONE);
    EXPECT_THAT(NextText(), HasSubstr("mtu 9300"));
}

// The board gives up, or the station cancels just then. It reads what has become of its backup all the same.
TEST_F(Transfers, WhatIsSentCountsAsSentAlsoWithoutTheLastAnswer)
{
    const std::string sent = Ftp().Path("lab.dat");
    unsigned wasSent = 0;
    bool isCancelled = false;
    // Each number is tried twice, first with a wait and then with a cancel: (0, false), (0, true),
    // (1, false) and so on. The number grows only after a cancelled round. The loop ends when an
    // operation finishes without the answer of that number having come.
    for (unsigned number = 0; !HasFailure(); number += isCancelled, isCancelled = !isCancelled) {
        fs::remove(sent);
        std::optional<HeldAnswer> held(std::in_place, number);
        const Row row = ByFtp(CFG_QVCM_RUN2NET, "lab.dat");
        ASSERT_EQ(Set(row), 0u);
        EXPECT_TRUE(RunInRealTime([&] { return held->HasCome() || StateNow() != CFG_QVCM_STATE_ACTIVE; }));
        if (!held->HasCome())
            break;
        SCOPED_TRACE(held->Name());
        held.reset();
        if (isCancelled)
            EXPECT_EQ(SetStatus(row, CFG_QVCM_ROW_NOT_IN_SERVICE), 0u);
        else
            PLT_Advance(11 * 60 * MINUTE);
        // The server's folder is the judge: the result must be DONE exactly when the file is
        // there, whichever way the round ended.
        const bool isSent = fs::exists(sent);
        EXPECT_EQ(End(row) == DONE, isSent) << isCancelled;
        wasSent += isSent;
    }
    // Without a round in which the file did arrive, the comparison above would have shown only
    // half of the rule.
    EXPECT_GT(wasSent, 0u);
}

// A cancel after each message of the board: the commands end early or not at all, and nothing stays behind.
TEST_F(Transfers, FetchedCommandsCanBeCancelled)
{
    Write(Ftp().Path("lab.txt"), "port first\nport second\nport third\n");
    const auto before = Home();
    const Row row = ByFtp(CFG_QVCM_NET2RUN, "lab.txt");
    const CFG_QVCM_CB &block = *CFG_QVCM_GetQvcmCB(Local()->uiLrID, 0, Local());
    // ABORTED lets the first round begin. cutShort counts the rounds that were cancelled after the
    // first command had already taken effect.
    uint32_t state = ABORTED, cutShort = 0;
    // Every round cancels three steps later than the one before, until a cancel comes too late and
    // the operation ends as DONE.
    for (uint32_t steps = 0; state == ABORTED && !HasFailure(); steps += 3) {
        Ftp().Freeze();
        ASSERT_EQ(Set(row), 0u);
        Ftp().Thaw();
        // Runs up to the step in which the commands are executed, so that the steps counted below
        // begin at the same point in each round. The limit of 30 seconds is real time.
        for (const time_t end = time(nullptr) + 30;
             block.usOptSubStatus != CFG_QVCM_STEP_CLI_BATCH && time(nullptr) < end;)
            if (!PLT_Step())
                usleep(1000);
        for (uint32_t step = 0; step < steps; ++step)
            PLT_Step();
        EXPECT_EQ(SetStatus(row, CFG_QVCM_ROW_NOT_IN_SERVICE), 0u) << steps;
        state = End(row);
        const std::string running = Running();
        // The last command may be in force only if the operation counts as done. A cancelled one
        // must not go on in secret.
        EXPECT_EQ(running.find("third") != running.npos, state == DONE) << steps;
        cutShort += state != DONE && running.find("first") != running.npos;
        EXPECT_EQ(Home(), before) << steps;
        // Locking and unlocking succeed only if the cancelled commands have not kept the
        // configuration lock.
        EXPECT_EQ(user->Lock() | user->Unlock(), 0u) << steps;
        EXPECT_EQ(Local()->stHa.stOpenRequestList.uiCount, 0u) << "nobody answers a cancel";
        // Takes back what was executed, so that the next round again starts without these ports
        // and its findings are its own.
        for (const std::string port : {"port first", "port second", "port third"})
            if (running.find(port) != running.npos)
                Configure("undo " + port);
    }
    EXPECT_EQ(state, DONE);
    EXPECT_GT(cutShort, 0u);
}

// The file is good and in its place, but somebody else has the choice of the startup file.
TEST_F(Transfers, AFileThatCannotBeSetGivesWayToTheOneItHasReplaced)
{
    constexpr uint16_t KIND_OF_LOCK = 17;
    constexpr uint32_t LOCKED = 25;
    User other(*this);
    // The lock is asked for by a user of its own and held to the end of the test, so the
    // operations of the other user run against it.
    board::Writer lock(Agent().Id(), CFG_CFGI_LOCK_CONFIG, other.Id(), Agent().NextTransNo());
    ASSERT_EQ(Ask(Agent().Ask(lock.Add(KIND_OF_LOCK, board::BytesOf(uint32_t{CFG_LOCK_KIND_STARTUP})).Take())).result,
              0u);
    const auto before = Home();
    EXPECT_EQ(Operate(ByFtp(CFG_QVCM_NET2STARTUP, "lab.cfg")), LOCKED) << "before anything is fetched";
    for (const char *name : {"lab.cfg", "lab.zip"}) {
        // A backup does not touch the choice of the startup file, and the lock must not hinder it.
        EXPECT_EQ(Operate(ByFtp(CFG_QVCM_RUN2NET, name)), DONE);
        const Row row = ByStation(CFG_QVCM_NET2STARTUP, name);
        ASSERT_EQ(Set(row), 0u);
        // The fifth letter tells the two names apart: c in lab.cfg, z in lab.zip. The text can be
        // written by hand, but the archive has to be a real one and is taken from the backup just
        // made.
        Write(Real(std::string(CFG_ZFTP_DIR) + name), name[4] == 'c' ? HAND_WRITTEN : ContentOf(Ftp().Path(name)));
        EXPECT_THAT(End(row), testing::AnyOf(NOT_SET, CFG_QVCM_STATE_UNKNOWN));
        EXPECT_EQ(Home(), before) << name;
    }
    StartAgain();
    EXPECT_THAT(Running(), HasSubstr("mtu 9100"));
}

// Also where the component passes their requests on in a session of its own.
TEST_F(Transfers, TheLockBindsOthersAndLeavesItsHolderFree)
{
    constexpr uint16_t KIND_OF_LOCK = 17;
    constexpr uint32_t LOCKED = 25;
    Write(Ftp().Path("lab.cfg"), HAND_WRITTEN);
    CFG_BAKRCOV_REC request{.OperIndex = 7, .OperType = 2, .FileName = "lab.cfg", .TransType = CFG_TRANSFER_FTP};
    model::Store(request.ServerIp.aucAddr, uint32_t{INADDR_LOOPBACK});
    request.Port = Ftp().Port();
    strcpy(request.UserName, FileServer::USER);
    strcpy(request.Password, FileServer::PASSWORD);
    User holder(*this);
    board::Writer lock(Agent().Id(), CFG_CFGI_LOCK_CONFIG, holder.Id(), Agent().NextTransNo());
    ASSERT_EQ(Ask(Agent().Ask(lock.Add(KIND_OF_LOCK, board::BytesOf(uint32_t{CFG_LOCK_KIND_STARTUP})).Take())).result,
              0u);
    const Row row = ByFtp(CFG_QVCM_NET2STARTUP, "lab.cfg");
    // The holder goes first and must succeed everywhere; then the other user repeats the same
    // requests and must be refused. An operation is accepted in both cases, and the lock shows in
    // its result.
    for (User *who : {&holder, &*user}) {
        const bool isHolder = who == &holder;
        SCOPED_TRACE(isHolder ? "the holder" : "another one");
        const uint32_t refusal = isHolder ? 0 : CFG_INFO_STARTUP_LOCKED;
        EXPECT_EQ(Ask(who->Session().SetStartup("mine.cfg"), MINUTE).result, refusal);
        EXPECT_EQ(Ask(who->Session().Act(CFG_ACTION_BAK_RECOVER, board::BytesOf(request), 13, 0x27F)).result, 0u);
        EXPECT_EQ(LastState(), isHolder ? DONE : LOCKED);
        EXPECT_EQ(Ask(who->Session().Act(CFG_CLASS_QVCM_OPT, board::BytesOf(row), 21, 0x17F)).result, 0u);
        EXPECT_EQ(End(row), isHolder ? DONE : LOCKED);
        // The holder has deleted the startup file by the time the other user asks. The answer must
        // still be the lock and not the missing file.
        EXPECT_EQ(Ask(who->Session().Act(CFG_ACTION_DELETE_STARTUP, board::BytesOf(uint32_t{0}), 1), MINUTE).result,
                  refusal);
    }
}

// After each message of the board: what the next start reads is never a refused file, and a cancel
// leaves either everything as it was or the operation done.
TEST_F(Transfers, AtNoMomentIsTheStartupFileAtRisk)
{
    const std::string put = Real(std::string(CFG_ZFTP_DIR) + "lab.cfg"), good = ContentOf(Real("home/mine.cfg"));
    const Row row = ByStation(CFG_QVCM_NET2STARTUP, "lab.cfg");
    // Asks goesOn before each step, so a condition can also check the board between two messages.
    // Real time limits it to 30 seconds, and an idle board sleeps for a millisecond, since the
    // file work goes on in other threads.
    auto stepWhile = [&](const std::function<bool()> &goesOn) {
        for (const time_t end = time(nullptr) + 30; goesOn() && time(nullptr) < end;)
            if (!PLT_Step())
                usleep(1000);
    };
    ASSERT_EQ(Set(row), 0u);
    Write(put, Forged());
    // The check sits inside the condition, and so the good file is compared before every step
    // while the forged one is being examined.
    stepWhile([&] {
        EXPECT_EQ(ContentOf(Real("home/mine.cfg")), good);
        return StateNow() == CFG_QVCM_STATE_ZFTP_WAIT;
    });
    EXPECT_EQ(End(row), NOT_SET);

    const auto before = Home();
    uint32_t state = ABORTED;
    // Cancels a little later in each round. As long as the result is ABORTED, the next round first
    // checks that the folder is unchanged; the loop ends with the first cancel that comes too
    // late.
    for (uint32_t steps = 0; state == ABORTED; ++steps) {
        EXPECT_EQ(Home(), before) << steps;
        ASSERT_EQ(Set(row), 0u);
        Write(put, HAND_WRITTEN);
        // The count goes down only when PLT_Step had something to do, so waiting for the station's
        // file to be noticed does not use it up.
        stepWhile([&, left = steps]() mutable { return left && (left -= PLT_Step(), true); });
        // The result is not checked, because the operation may have ended before the cancel
        // arrives. What counts is the state that End reads.
        SetStatus(row, CFG_QVCM_ROW_NOT_IN_SERVICE);
        state = End(row);
    }
    EXPECT_EQ(state, DONE);
    EXPECT_THAT(NextText(), HasSubstr("mtu 9300"));
}

// ---- Beside a standby ---------------------------------------------------------------------------

class TransfersOfAPair : public Transfers
{
protected:
    // Set in the constructor, because SetUp already starts the board with this configuration.
    TransfersOfAPair() { configuration.bManualHa = false; }
    OtherBoard other;
};

TEST_F(TransfersOfAPair, TheStandbyGetsARecoveredFileAndNoRefusedOne)
{
    other.Start(folder);
    ASSERT_TRUE(Run([&] { return Local()->stBackupCb.HaState == CFG_HA_STATE_VALID; }, MINUTE));
    // The same path below the other board's folder: the part of ours that follows the common
    // folder is appended to theirs.
    const std::string ours = Real("home/mine.cfg"), theirs = other.Folder() + ours.substr(folder.size());
    Write(Ftp().Path("lab.cfg"), HAND_WRITTEN);
    Write(Ftp().Path("forged.cfg"), Forged());
    // The refused file comes first, while the standby still has the old one. Its 9100 shows that
    // nothing was passed on before the file had been accepted.
    EXPECT_EQ(Operate(ByFtp(CFG_QVCM_NET2STARTUP, "forged.cfg")), NOT_SET);
    EXPECT_THAT(ContentOf(theirs), HasSubstr("mtu 9100"));
    EXPECT_EQ(Operate(ByFtp(CFG_QVCM_NET2STARTUP, "lab.cfg")), DONE);
    EXPECT_THAT(ContentOf(theirs), HasSubstr("mtu 9300"));
    EXPECT_EQ(ContentOf(theirs), ContentOf(ours));
}

// The server answers only when the board that asked it is the standby.
TEST_F(TransfersOfAPair, ASwitchOverEndsATransferWithoutATrace)
{
    other.Start(folder);
    ASSERT_TRUE(Run([&] { return Local()->stBackupCb.HaState == CFG_HA_STATE_VALID; }, MINUTE));
    Write(Ftp().Path("lab.cfg"), HAND_WRITTEN);
    const auto before = Home();
    const size_t threads = Threads();
    // Frozen before the row is set, so that the switch-over surely falls into the transfer.
    Ftp().Freeze();
    ASSERT_EQ(Set(ByFtp(CFG_QVCM_NET2STARTUP, "lab.cfg")), 0u);
    PLT_HaSwitch();
    ASSERT_TRUE(Run(
        [&] {
            // Local() is tested first, as there may be no such block for a moment while the roles
            // change. The end of the batch means that the new standby has received its data.
            return Local() && Local()->stBackupCb.HaRole == CFG_HA_ROLE_STANDBY &&
                   Local()->stBackupCb.BatchState == CFG_BATCH_END;
        },
        5 * MINUTE));
    Ftp().Thaw();
    EXPECT_TRUE(RunInRealTime([&] { return Threads() <= threads; }));
    Pass(1000);
    EXPECT_EQ(Home(), before);

    // With the other board dead this one takes over again. It must be ready, and the timer must be
    // gone, before a new user can start the operation once more.
    other.Stop(SIGKILL);
    ASSERT_TRUE(Run([&] { return Host().IsReady() && !Local()->stBackupCb.pvPromptLockTimer; }, 5 * MINUTE));
    user.emplace(*this);
    EXPECT_EQ(Operate(ByFtp(CFG_QVCM_NET2STARTUP, "lab.cfg")), DONE);
    EXPECT_THAT(NextText(), HasSubstr("mtu 9300"));
}

// ---- In a virtual system ------------------------------------------------------------------------

class TransfersOfASystem : public Transfers
{
protected:
    // The product with virtual systems has to be chosen before SetUp starts the board.
    TransfersOfASystem() { models = board::VirtualProduct(); }
};

TEST_F(TransfersOfASystem, MoveItsOwnConfigurationOnly)
{
    constexpr uint32_t RED = 3;
    Configure("vscontainer 3 mode 1 name red state 1");
    // From here on the helpers act inside the system, since Configure, SaveAs and the rows use the
    // session of this user.
    user.emplace(*this, false, board::Session::Description{.vs = RED});
    Configure("vlan 3 7");
    SaveAs("red.cfg");
    const auto board = Home();
    for (const uint32_t type : {CFG_QVCM_RUN2NET, CFG_QVCM_STARTUP2NET}) {
        fs::remove(Ftp().Path("red.cfg"));
        EXPECT_EQ(Operate(ByFtp(type, "red.cfg")), DONE);
        // Its own VLAN is in the file, while the board's port with mtu 9100 must not leak into it.
        EXPECT_THAT(ContentOf(Ftp().Path("red.cfg")), testing::AllOf(HasSubstr("vlan 3 7"), Not(HasSubstr("9100"))));
    }
    // The first line belongs to the system and takes effect. The second would change a port of the
    // board; it must fail and leave mtu 9100 alone.
    Write(Ftp().Path("more.txt"), "vlan 3 8\nport port1 mtu 1234\n");
    EXPECT_EQ(Operate(ByFtp(CFG_QVCM_NET2RUN, "more.txt")), COMMAND_FAILED);
    EXPECT_THAT(Running(), testing::AllOf(HasSubstr("vlan 3 8"), HasSubstr("mtu 9100")));
    EXPECT_EQ(Operate(ByFtp(CFG_QVCM_RUN2STARTUP, "red.cfg")), DONE);
    EXPECT_THAT(ContentOf(Real("home/VS_red/red.cfg")), HasSubstr("vlan 3 8"));
    // The server still has the backup with VLAN 7 alone, made before VLAN 8 was added. So VLAN 8
    // must be gone after the restart.
    EXPECT_EQ(Operate(ByFtp(CFG_QVCM_NET2STARTUP, "red.cfg")), DONE);
    EXPECT_EQ(Home(), board);
    // The first restart gives the fetched file. VLAN 9 is then committed without a save, and the
    // second restart must bring it back on top of that file.
    for (const char *expected : {"vlan 3 7\n", "vlan 3 7\nvlan 3 9\n"}) {
        Restart();
        EXPECT_TRUE(Run([&] { return DEP_VsStateGet(0, RED) == CFG_VS_RUNNING; }, MINUTE));
        EXPECT_EQ(Running(RED), expected);
        user.emplace(*this, false, board::Session::Description{.vs = RED});
        Configure("vlan 3 9");
    }
}

// Both startup files have one name, and are set aside at once. Then somebody else has locked them.
TEST_F(TransfersOfASystem, ARefusedFileGivesWayToThatOfItsOwnSystem)
{
    constexpr uint32_t RED = 3;
    Configure("vscontainer 3 mode 1 name red state 1");
    user.emplace(*this, false, board::Session::Description{.vs = RED});
    Configure("vlan 3 7");
    SaveAs("mine.cfg");
    // Three further sessions: anna orders the board's operation, bert locks the board's startup
    // file, and rob locks that of the system.
    User anna(*this), bert(*this), rob(*this, false, {.vs = RED});
    Write(Ftp().Path("lab.cfg"), HAND_WRITTEN);
    Write(Ftp().Path("red.cfg"), "#\r\nvlan 3 9\r\n#\r\n");
    const size_t threads = Threads();
    Ftp().Freeze();
    EXPECT_EQ(Set(ByFtp(CFG_QVCM_NET2STARTUP, "red.cfg")), 0u);
    Row row = ByFtp(CFG_QVCM_NET2STARTUP, "lab.cfg");
    row.uiChannelId = DEP_GetSessionCB(anna.Id())->uiChannelID;
    EXPECT_EQ(Ask(anna.Session().Act(CFG_CLASS_QVCM_OPT, board::BytesOf(row), 21, 0x17F), MINUTE).result, 0u);
    Pass(1000);
    // The locks come when both operations have already begun, so they are met only when the
    // fetched files are to be set.
    for (const auto &[vs, session] : {std::pair(0u, bert.Id()), {RED, rob.Id()}})
        EXPECT_EQ(CFG_ExecStartupLock(Local()->uiLrID, vs, session, Local()), 0u);
    Ftp().Thaw();
    for (const time_t end = time(nullptr) + 60; Threads() > threads && time(nullptr) < end;)
        usleep(1000); // the board shall find both files at once
    EXPECT_TRUE(RunInRealTime([&] {
        // Both control blocks are watched, since the two operations end independently of each
        // other.
        return !IsRunning(*CFG_QVCM_GetQvcmCB(0, 0, Local())) && !IsRunning(*CFG_QVCM_GetQvcmCB(0, RED, Local()));
    }));
    EXPECT_THAT(ContentOf(Real("home/mine.cfg")), HasSubstr("mtu 9100"));
    EXPECT_THAT(ContentOf(Real("home/VS_red/mine.cfg")), HasSubstr("vlan 3 7"));
}

// They share a folder, and may call their files alike.
TEST_F(TransfersOfASystem, NoStationFindsTheFileOfAnother)
{
    constexpr uint32_t IN_USE = 8;
    const std::string offered = Real(std::string(CFG_ZFTP_DIR) + "lab.cfg");
    Configure("vscontainer 3 mode 1 name red state 1");
    const Row backup = ByStation(CFG_QVCM_RUN2NET, "lab.cfg");
    ASSERT_EQ(Set(backup), 0u);
    ASSERT_TRUE(Run([this] { return StateNow() == CFG_QVCM_STATE_ZFTP_WAIT; }, MINUTE));
    user.emplace(*this, false, board::Session::Description{.vs = 3});
    // A leading slash must not get round the check, because both spellings lead to the same file
    // in the shared folder.
    for (const char *name : {"lab.cfg", "/lab.cfg"})
        for (const uint32_t type : {CFG_QVCM_RUN2NET, CFG_QVCM_NET2STARTUP})
            EXPECT_EQ(Operate(ByStation(type, name)), IN_USE) << name;
    EXPECT_THAT(ContentOf(offered), HasSubstr("mtu 9100"));

    // This operation stays open on purpose. Ending the board's backup must remove only its own
    // offered file and not wait for red's station.
    ASSERT_EQ(Set(ByStation(CFG_QVCM_NET2STARTUP, "red.cfg")), 0u);
    user.emplace(*this);
    EXPECT_EQ(End(backup), DONE);
    EXPECT_FALSE(fs::exists(offered)) << "red's station is still awaited";
}

// It says in time that it is still at it. So it does when the ECM, which has ordered it, begins anew.
TEST_F(TransfersOfASystem, AFetchedCommandMayTakeItsTime)
{
    for (const std::string slot : {"25", "26"}) {
        Write(Ftp().Path("slow.txt"),
              "port first" + slot + "\ntunnel 0 " + slot + " delay 45\nport last" + slot + "\n");
        const Row row = ByFtp(CFG_QVCM_NET2RUN, "slow.txt");
        ASSERT_EQ(Set(row), 0u);
        // Once the first port shows, the slow command is next, and the restart of the ECM in the
        // second round falls into its delay.
        RunInRealTime([&] { return Running().find("port first" + slot) != std::string::npos; });
        if (slot == "26")
            Host().RestartPartner(PLT_TYPE_ECM);
        // The waits lie on both sides of the delay of 45: after 40 seconds the operation must
        // still be active, and after 50 it must have ended.
        Pass(40000);
        EXPECT_EQ(StateNow(), CFG_QVCM_STATE_ACTIVE);
        Pass(10000);
        EXPECT_EQ(End(row), DONE);
        EXPECT_THAT(Running(), testing::AllOf(HasSubstr("tunnel 0 " + slot), HasSubstr("port last" + slot)));
    }
}

// ---- Automatic saves afterwards -----------------------------------------------------------------

// A product that holds automatic saves back for ten minutes after its startup file was fetched or deleted.
class ProtectedTransfers : public Transfers
{
protected:
    void SetUp() override
    {
        Transfers::SetUp();
        // The policy and the automatic save are set up before a file is fetched, so the tests
        // begin with saves that would overwrite it.
        Configure("extpolicy 0 w1 5 w3 2 w5 5 w7 2");
        Configure("autosave 0 cyclic 1 interval 2 cpu 100");
        Write(Ftp().Path("lab.cfg"), HAND_WRITTEN);
    }
};

TEST_F(ProtectedTransfers, AFetchedFileIsLeftAloneUntilSomebodyCommits)
{
    Row row = ByFtp(CFG_QVCM_NET2STARTUP, "lab.cfg");
    // A row may start at once or be created waiting and activated later. Both ways must protect
    // the fetched file.
    for (uint32_t first : {CFG_QVCM_ROW_CREATE_AND_GO, CFG_QVCM_ROW_CREATE_AND_WAIT}) {
        row.RowStatus = first;
        ASSERT_EQ(Set(row), 0u);
        if (first == CFG_QVCM_ROW_CREATE_AND_WAIT) {
            ASSERT_EQ(SetStatus(row, CFG_QVCM_ROW_ACTIVE), 0u);
        }
        EXPECT_EQ(LastState(), DONE);
        // The board still runs 9100, so an automatic save within these 30 minutes would show as a
        // lost 9300.
        PLT_Advance(30 * MINUTE);
        EXPECT_THAT(NextText(), HasSubstr("mtu 9300")) << first;
        EXPECT_EQ(SetStatus(row, CFG_QVCM_ROW_DESTROY), 0u);
    }
    Configure("port port1 mtu 9400");
    PLT_Advance(30 * MINUTE);
    EXPECT_THAT(NextText(), HasSubstr("mtu 9300")) << "its commits are kept beside it";
    StartAgain();
    EXPECT_THAT(Running(), HasSubstr("mtu 9400"));
}

TEST_F(ProtectedTransfers, ARowThatWasNotReadyProtectsItsFileToo)
{
    Row row = ByFtp(CFG_QVCM_NET2STARTUP, "");
    row.RowStatus = CFG_QVCM_ROW_CREATE_AND_WAIT;
    // The mask 0x177 leaves out FILE, so the board first knows a row without a file. The name
    // arrives with the activation, because the mask of SetStatus contains that bit.
    ASSERT_EQ(Set(row, 0x177), 0u);
    row = ByFtp(CFG_QVCM_NET2STARTUP, "lab.cfg");
    ASSERT_EQ(SetStatus(row, CFG_QVCM_ROW_ACTIVE), 0u);
    EXPECT_EQ(LastState(), DONE);
    EXPECT_EQ(SetStatus(row, CFG_QVCM_ROW_DESTROY), 0u); // a station tidies up
    PLT_Advance(30 * MINUTE);
    EXPECT_THAT(NextText(), HasSubstr("mtu 9300"));
}

TEST_F(ProtectedTransfers, DeletedStartupFilesStayAwayUntilSomebodyCommits)
{
    auto deleteThem = [&] {
        return Ask(user->Session().Act(CFG_ACTION_DELETE_STARTUP, board::BytesOf(uint32_t{0}), 1), MINUTE).result;
    };
    EXPECT_EQ(deleteThem(), 0u);
    EXPECT_EQ(Next(), "");
    // Long enough for several automatic saves. None may create a startup file again while nobody
    // has committed.
    PLT_Advance(30 * MINUTE);
    EXPECT_EQ(Next(), "");
    Configure("port port1 mtu 9400");
    PLT_Advance(12 * MINUTE); // so long the product holds such a save back
    EXPECT_THAT(NextText(), HasSubstr("mtu 9400"));
    EXPECT_EQ(deleteThem(), 0u);
    // The file is already gone, and a second deletion says so instead of reporting success.
    EXPECT_EQ(deleteThem(), CFG_ERR_FILE_IS_NOT_EXIST);
    StartAgain();
    // The value was in the deleted file, and no remainder of it may be restored at the start.
    EXPECT_THAT(Running(), Not(HasSubstr("mtu 9400")));
}

} // namespace
