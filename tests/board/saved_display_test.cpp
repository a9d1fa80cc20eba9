// What an agent gets of saved configurations, and of the changes between two of them.
#include <filesystem>
#include <fstream>

#include "file/file_list.h"
#include "frame/failure.h"
#include "query/application/application_file_query.h"
#include "query/buildrun.h"
#include "query/difference_sync.h"
#include "query/display/state_query.h"
#include "tests/fixture/board.h"

namespace
{

// Asks a board for configuration text and for the differences between two configuration points,
// and checks the pages, the refusals and what a query leaves behind. A query begins with START,
// START_DATABASE or a script number, goes on with NEXT while an answer says that more follows, and
// gives up what it holds with END. Step sends one such request and waits, Read walks through the
// pages of a file, and Between leaves the walk to the session. Many tests then look for the
// temporary database named after the user, which tells whether the query still holds one.
constexpr uint16_t START = 79, NEXT = 37, END = 80, START_DATABASE = 96;

class SavedDisplay : public BoardScenario
{
protected:
    // The default values let a test name just the type for a query that needs neither file nor
    // range. The script test puts a class number into first instead of a configuration identifier.
    struct Source {
        uint8_t type;
        std::string file = {};
        uint32_t first = 0, last = 0; // configuration identifiers
    };
    board::Writer Request(User &user, uint16_t step, const Source &source)
    {
        // The places count from the start of the message, while the query begins at FIRST. So the
        // file name goes to byte 52 - 44 = 8 and the type to byte 180 - 44 = 136, which leaves 128
        // bytes for the name with its terminating zero.
        constexpr size_t FIRST = 44, FILE = 52, TYPE = 180; // places in the request
        uint8_t query[140]{};
        memcpy(query, &source.first, 4);
        memcpy(query + 4, &source.last, 4);
        if (!source.file.empty())
            memcpy(query + FILE - FIRST, source.file.c_str(), source.file.size() + 1);
        query[TYPE - FIRST] = source.type;
        // Differences travel in a message type of their own; the other kinds of display share one.
        const uint8_t message = source.type == CFG_BUILDRUN_INCR_SYNC ? CFG_CFGI_SYN_CFG_DIFF : CFG_CFGI_BUILDRUN;
        // The last number depends on the user alone, so the START, NEXT and END of one user carry
        // the same one.
        board::Writer request(Agent().Id(), message, user.Id(), 0x4000u + user.Id());
        return std::move(request.Add(step, query));
    }
    board::Reply Step(User &user, uint16_t step, const Source &source)
    {
        return Ask(Agent().Ask(Request(user, step, source).Take(), true), 10000);
    }
    // The text of a file, page by page, or the result of a refusal.
    std::string Read(User &user, const std::string &file)
    {
        // A refusal on a later page discards the text gathered so far and returns the number
        // alone. A test can thus compare with std::to_string of the error and be sure that no part
        // of the file passed for the whole.
        std::string text;
        for (uint16_t step = START;; step = NEXT) {
            board::Reply reply = Step(user, step, {CFG_BUILDRUN_FILE, file});
            if (reply.result || !reply.message)
                return std::to_string(reply.result);
            // The length counts two bytes more than the text that begins at 68. Without the check,
            // a length of 0 would become a huge size once 2 is taken away.
            const auto length = MsgField<uint16_t>(reply.message.get(), 66);
            if (length > 2)
                text.append(reinterpret_cast<const char *>(reply.message.get()) + 68, length - 2);
            // The text is cut at its first zero byte; without one, find returns npos and substr
            // keeps it whole.
            if (!CMF_IsMidRsp(reply.message.get()))
                return text.substr(0, text.find('\0'));
        }
    }
    // The temporary database that an answer names, and the one that the session has.
    static uint32_t Told(const board::Reply &reply) { return MsgField<uint32_t>(reply.message.get(), 56); }
    // The session's database is found by its name, which ends in the user's identifier in
    // hexadecimal. Six characters, at most eight digits and the zero make 15 bytes, so 16 suffice.
    // A failed lookup counts as having no database.
    static uint32_t Tdb(const User &user)
    {
        char name[16];
        snprintf(name, sizeof name, "TDATA_%x", user.Id());
        uint32_t id = CFG_DB_NONE;
        return CMF_TPC_GetDBId(name, &id) ? CFG_DB_NONE : id;
    }
    // Who asks for the configuration's identifier will ask for the changes since.
    void Follow(User &user)
    {
        std::vector<std::string> records;
        EXPECT_EQ(Wait(user.Session().Query(records, CFG_CLASS_FLOW_ID, {}), 10000), 0u);
    }
    // Returns the text of the difference or, when the display fails, its result as a number, so
    // that one comparison in a test covers both.
    std::string Between(User &user, uint32_t from, uint32_t to)
    {
        std::string text;
        const uint32_t result = Wait(user.Session().DisplayBetween(text, from, to), 10000);
        return result ? std::to_string(result) : text;
    }
    static bool Exists(const char *database)
    {
        uint32_t id = CFG_DB_NONE;
        return CMF_TPC_GetDBId(database, &id) == 0;
    }
    void Save(User &user, const char *name) { EXPECT_EQ(Ask(user.Session().Save(name), 60000).result, 0u) << name; }
    static void Commit(User &user, const std::string &line)
    {
        EXPECT_EQ(user.Edit(line), 0u);
        EXPECT_EQ(user.Commit(), 0u);
    }
};

TEST_F(SavedDisplay, ADamagedArchiveIsNotShownAsWhole)
{
    User user(*this);
    // Hashes as descriptions hardly compress, so the archive stays large enough for the damage in
    // its middle to hit packed data.
    for (int port = 0; port < 600; ++port)
        user.Edit("port p" + std::to_string(port) + " descr " + std::to_string(std::hash<double>()(port + .5)));
    ASSERT_EQ(user.Commit(), 0u);
    Save(user, "mine.zip");
    // Reading the last port first proves that the undamaged archive is shown to its end; otherwise
    // the failure below would prove nothing.
    ASSERT_THAT(Read(user, "mine.zip"), testing::HasSubstr("port p599 "));
    // Opening for reading and writing keeps the rest of the file, where writing alone would
    // truncate it. The temporary stream closes at the end of the statement, so the zeros are in
    // the file before it is read again.
    for (const auto &file : std::filesystem::recursive_directory_iterator(folder))
        if (file.path().filename() == "mine.zip")
            std::fstream(file.path(), std::ios::in | std::ios::out).seekp(file.file_size() / 2) << std::string(300, 0);
    EXPECT_EQ(Read(user, "mine.zip"), std::to_string(CFG_ERR_FILE_READ_FAIL));
}

// A product whose access filter hides descriptions.
class FilteredDisplay : public SavedDisplay
{
protected:
    // Adds a class whose text may be 3000 characters long, so that a single configuration line can
    // become very long.
    std::string MoreModel() const override { return "class 0x07F01F40 descr\n 1 id u32 key\n 2 text str:3000"; }
    // The hooks sit in a table that outlives the test, so they are cleared before the fixture is
    // taken down and later tests run unfiltered.
    void TearDown() override
    {
        DEP_GetEamSoHandle()[LINE] = DEP_GetEamSoHandle()[FILE] = nullptr;
        SavedDisplay::TearDown();
    }
    enum { LINE = 1, FILE = 2 };
};

TEST_F(FilteredDisplay, HidesWholeLinesInEveryKindOfFile)
{
    User user(*this);
    // The filter below looks at how a line begins. If it were given this line in pieces, the later
    // ones would not start with descr and their Qs would show up in the text.
    Commit(user, "descr 1 text " + std::string(2500, 'Q'));
    // The plus turns the lambda into a plain function pointer, without which the cast to void *
    // would not compile. A result other than 0 hides the line.
    DEP_GetEamSoHandle()[LINE] = reinterpret_cast<void *>(
        +[](const char *, const char *line) -> uint32_t { return std::string_view(line).starts_with("descr"); });
    for (const char *name : {"mine.cfg", "mine.zip"}) {
        Save(user, name);
        EXPECT_THAT(Read(user, name),
                    testing::AllOf(testing::HasSubstr("port port1"), testing::Not(testing::HasSubstr("QQQQ"))));
    }
    // This hook judges the file as a whole: its 7 comes back as the result of the query, and Read
    // returns it as text.
    DEP_GetEamSoHandle()[FILE] = reinterpret_cast<void *>(+[](const char *, const char *, void *) { return 7u; });
    EXPECT_EQ(Read(user, "mine.cfg"), "7");
}

TEST_F(SavedDisplay, AFileIsShownAsItWasSaved)
{
    User user(*this);
    std::string lines;
    // Forty lines of 79 characters, 3160 in all, are later looked for as one piece. A line lost,
    // doubled or moved where two pages meet would break the match.
    for (int port = 10; port < 50; ++port) {
        const std::string line = "port port" + std::to_string(port) + " descr " + std::string(60, 'x');
        ASSERT_EQ(user.Edit(line), 0u);
        lines += line + "\n";
    }
    EXPECT_EQ(user.Commit(), 0u);
    Save(user, "mine.cfg");
    Save(user, "mine.zip");
    // The running configuration now differs from both files, so text taken from it instead of from
    // the file would lack the old description of port10.
    Commit(user, "port port10 descr later");
    EXPECT_THAT(Read(user, "mine.cfg"), testing::HasSubstr(lines));
    EXPECT_THAT(Read(user, "mine.zip"), testing::HasSubstr(lines));
}

// Each waits for minutes with its file open, and a board may open only so many.
TEST_F(SavedDisplay, AReaderWhoNeverReadsOnHoldsFewFiles)
{
    using board::Session;
    User user(*this);
    for (int i = 0; i < 1000; ++i)
        EXPECT_EQ(user.Edit("port n" + std::to_string(i) + " descr " + std::string(60, 'x')), 0u);
    EXPECT_EQ(user.Commit(), 0u);
    Save(user, "long.cfg");
    // Listing the folder opens a descriptor too, but it does so in both counts and cancels out.
    auto files = [] { return std::ranges::distance(std::filesystem::directory_iterator("/proc/self/fd")); };
    const auto before = files();
    {
        User reader(*this);
        uint32_t refused = 0;
        for (int i = 0; i < 40; ++i) {
            // A fresh transaction number makes each request a query of its own rather than the
            // next step of the one before. The name carries its terminating zero as part of the
            // value.
            board::Message request = reader.Session().QueryRequest(
                Agent().NextTransNo(), CFG_CLASS_BUILDRUN_QUERY,
                {Session::Equals(7, 0), Session::Equals(8, 0), {3, std::string("long.cfg") + '\0'}}, "");
            refused += Ask(Agent().Ask(std::move(request)), 1000).result == CFG_ERR_SYSTEM_BUSY;
        }
        // Of 40 queries 16 are let in, and the other 24 are told that the system is busy.
        EXPECT_EQ(refused, 24u);
        EXPECT_GT(files(), before);
        // Ending the session has to close the files of the queries that were left at their first
        // page; the count after the block depends on it.
        EXPECT_EQ(reader.End(), 0u);
    }
    EXPECT_EQ(files(), before);
}

TEST_F(SavedDisplay, UncommittedChangesAreShownToWhoMadeThem)
{
    User user(*this);
    ASSERT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    std::string text;
    EXPECT_EQ(Wait(user.Session().Display(text, CFG_BUILDRUN_UNCOMMITTED)), 0u);
    EXPECT_EQ(text, "port port1 mtu 9100\r\n");
    // The display has run to its end, so the database made for it must be gone although the change
    // is still uncommitted.
    EXPECT_EQ(Tdb(user), CFG_DB_NONE);
}

// The list of what differs is the applications' then, at whatever moment the query ends or begins.
TEST_F(SavedDisplay, AQueryBesideItsSessionsCommitHidesNothingFromTheApplications)
{
    User user(*this);
    Follow(user);
    // This commit lies between now - 1 and now, which gives the second kind of query a difference
    // to ask for. Follow comes before it.
    Commit(user, "port port2 mtu 3000");
    const uint32_t now = DEP_VsUserConfigIDGet(0, 0);
    const Source uncommitted{CFG_BUILDRUN_UNCOMMITTED}, since{CFG_BUILDRUN_INCR_SYNC, {}, now - 1, now};
    const auto commit = [](User &user) -> board::Task<board::Reply> { co_return co_await user.Session().Commit(); };
    bool isOver = false;
    // Tries one more step of the commit in each round: with moment 0 the query's request follows
    // at once, with moment 5 after up to five steps. The rounds stop when a commit was over within
    // its steps, so the points in between have been covered.
    for (uint32_t moment = 0; !isOver; ++moment)
        for (bool ends : {true, false}) {
            // A value of its own for each round and kind, such as 4003 and 6003 at moment 3, shows
            // that the applications were told of this very change and not of an earlier one.
            const std::string mtu = std::to_string((ends ? 4000 : 6000) + moment);
            EXPECT_EQ(user.Edit("port port1 mtu " + mtu), 0u);
            // The query that is to end during the commit must be open before it; the other kind
            // begins during the commit and is ended after the checks.
            if (ends) {
                EXPECT_EQ(Step(user, START, uncommitted).result, 0u);
            }
            board::Task<board::Reply> task = commit(user);
            for (uint32_t step = 0; step < moment && PLT_Step(); ++step)
                isOver = task.Done();
            Step(user, ends ? END : START, ends ? uncommitted : since);
            EXPECT_EQ(Wait(std::move(task), 10000).result, 0u);
            EXPECT_THAT(Host().App().Told(), testing::Contains(testing::HasSubstr(mtu))) << moment;
            if (!ends)
                Step(user, END, since);
        }
}

TEST_F(SavedDisplay, TheNextStartupFileIsShownWhateverItsKind)
{
    User user(*this);
    for (const char *file : {"mine.cfg", "mine.zip", "mine.dat"}) {
        // The description names the file, so the text found below can only stem from the
        // configuration saved in this round.
        Commit(user, std::string("port port1 descr ") + file);
        Save(user, file);
        // A file without a code gets one, and its user is told.
        EXPECT_THAT(Ask(user.Session().SetStartup(file), 60000).result, testing::AnyOf(0u, DEP_HMAC_NONE)) << file;
        std::string text;
        EXPECT_EQ(Wait(user.Session().Display(text, CFG_BUILDRUN_NEXT_STARTUP)), 0u) << file;
        EXPECT_THAT(text, testing::HasSubstr(std::string("descr ") + file));
        EXPECT_EQ(Tdb(user), CFG_DB_NONE);
    }
}

TEST_F(SavedDisplay, WhatCannotBeShownIsExplained)
{
    User user(*this);
    Save(user, "mine.cfg");
    // The refusal still brings a message, which carries a further number at place 52.
    const auto NotThere = Step(user, START, {CFG_BUILDRUN_FILE, "other.cfg"});
    EXPECT_EQ(NotThere.result, CFG_ERR_FILE_IS_NOT_EXIST);
    EXPECT_EQ(MsgField<uint32_t>(NotThere.message.get(), 52), 0x171u);
    // Names that lead out of the folder are refused for their form, with another error than a
    // missing file gets. Both first steps have to check this.
    EXPECT_EQ(Step(user, START, {CFG_BUILDRUN_FILE, "../data/qebfile.cfg"}).result, CFG_ERR_FILENAME_INVALID);
    EXPECT_EQ(Step(user, START_DATABASE, {CFG_BUILDRUN_FILE, "../x.dat"}).result, CFG_ERR_FILENAME_INVALID);
    Commit(user, "port port1 mtu 9100");
    Save(user, "later.cfg");
    // The two files differ in when they were saved: mine.cfg before this user's first commit,
    // later.cfg after one. Just the latter can be opened as a database.
    EXPECT_EQ(Step(user, START_DATABASE, {CFG_BUILDRUN_FILE, "mine.cfg"}).result, CFG_ERR_NOT_CONFIGDATA_FILE);
    EXPECT_EQ(Step(user, START_DATABASE, {CFG_BUILDRUN_FILE, "later.cfg"}).result, 0u) << "saved with its database";
}

TEST_F(SavedDisplay, ADatabaseFileIsLoadedForOneReaderAtATime)
{
    User user(*this), other(*this);
    Commit(user, "port port1 mtu 9100");
    Save(user, "mine.dat");
    const Source file = {CFG_BUILDRUN_FILE, "mine.dat"};
    // While the first user holds the loaded file, the second is refused and must not be left with
    // a database of his own. The END of the first makes room.
    board::Reply reply = Step(user, START, file);
    ASSERT_EQ(reply.result, 0u);
    EXPECT_NE(Tdb(user), CFG_DB_NONE);
    EXPECT_EQ(Told(reply), Tdb(user));
    EXPECT_EQ(Step(other, START, file).result, CFG_ERR_SYSTEM_BUSY);
    EXPECT_EQ(Tdb(other), CFG_DB_NONE);
    EXPECT_EQ(Step(user, END, file).result, 0u);
    EXPECT_EQ(Tdb(user), CFG_DB_NONE);
    EXPECT_EQ(Step(other, START, file).result, 0u);
    // Were the first load not given up, this second START of the same user would be refused as
    // busy, and the single END below would leave a database behind.
    EXPECT_EQ(Step(other, START, file).result, 0u) << "who asks again gives up what he had";
    EXPECT_EQ(Step(other, END, file).result, 0u);
    EXPECT_EQ(Tdb(other), CFG_DB_NONE);
}

TEST_F(SavedDisplay, TheChangesBetweenTwoPointsAreMadeOnce)
{
    User user(*this);
    Follow(user);
    Commit(user, "port port1 mtu 9100");
    const uint32_t first = DEP_VsUserConfigIDGet(0, 0);
    Commit(user, "port port2 mtu 9200");
    Commit(user, "port port3 mtu 9300");
    // The end lies far beyond the newest configuration, which is allowed: the difference then
    // reaches to the newest. It covers two commits, hence the two records counted in difflist.
    const Source changes = {CFG_BUILDRUN_INCR_SYNC, "", first, first + 100};
    board::Reply reply = Step(user, START, changes);
    ASSERT_EQ(reply.result, 0u);
    const uint32_t tdb = Told(reply);
    EXPECT_EQ(tdb, Tdb(user));
    uint16_t table = 0;
    uint32_t number = 0;
    EXPECT_EQ(CMF_TPC_GetTblId(tdb, "difflist", &table), 0u);
    EXPECT_EQ(CMF_TPC_GetRecordNum(tdb, table, &number), 0u);
    EXPECT_EQ(number, 2u);
    EXPECT_EQ(Step(user, END, changes).result, 0u);
    // END frees the place among the running differences at once, while the database itself stays
    // for another START with the same range.
    EXPECT_EQ(DEP_SessionCountIncrSyncTransNum(), 0u);

    EXPECT_EQ(Tdb(user), tdb) << "kept for the next time";
    EXPECT_EQ(Told(Step(user, START, changes)), tdb);
    EXPECT_EQ(Step(user, END, changes).result, 0u);
    // Two commits came after first, so first + 2 is the newest point and no change follows it. A
    // range that runs backwards, 9 to 8, is refused as a wrong parameter instead.
    EXPECT_EQ(Step(user, START, {CFG_BUILDRUN_INCR_SYNC, "", first + 2, first + 9}).result, CFG_ERR_CKPOINT_NOT_FIND);
    EXPECT_EQ(Step(user, START, {CFG_BUILDRUN_INCR_SYNC, "", 9, 8}).result, CFG_ERR_PARA_INVALID);
}

TEST_F(SavedDisplay, AnAgentThatNeverComesBackHoldsNothing)
{
    User user(*this), other(*this);
    Follow(user);
    Commit(user, "port port1 mtu 9100");
    const uint32_t first = DEP_VsUserConfigIDGet(0, 0);
    Commit(user, "port port2 mtu 9200");
    const Source changes = {CFG_BUILDRUN_INCR_SYNC, "", first, first + 1};
    ASSERT_EQ(Step(user, START, changes).result, 0u);
    // Without a policy a single difference may run at a time, so the second user has to wait until
    // the first one is over.
    EXPECT_EQ(Step(other, START, changes).result, CFG_INFO_SYNDIFF_TOO_MANY);
    // No END was sent here; the end of the session alone has to free the place.
    EXPECT_EQ(user.End(), 0u);
    EXPECT_EQ(DEP_SessionCountIncrSyncTransNum(), 0u);
    EXPECT_EQ(Step(other, START, changes).result, 0u);
}

TEST_F(SavedDisplay, TheTextOfADifferenceLeadsFromOnePointToTheOther)
{
    User user(*this);
    Follow(user);
    for (const char *line : {"port port2 mtu 2000 descr old", "port port3 mtu 3000", "portaddr port3 10.0.0.7 mask 8"})
        Commit(user, line);
    const uint32_t first = DEP_VsUserConfigIDGet(0, 0);
    for (const char *line : {"port port2 speed 100", "undo port port2 descr", "undo portaddr port3 10.0.0.7",
                             "undo port port3", "portaddr port1 10.0.0.9 mask 24", "port port4", "undo port port4"})
        Commit(user, line);
    // Each commit raises the identifier by one, so this range holds the first line of the second
    // list alone.
    EXPECT_EQ(Between(user, first, first + 1), "port port2 speed 100\r\n");
    // The net change is expected, not the history: port4 came and went and is missing. What is
    // deleted comes first, and the address before the port that it belongs to, since the text must
    // be usable in this order.
    EXPECT_EQ(Between(user, first, first + 100),
              "undo portaddr port3 10.0.0.7\r\nundo port port3\r\nundo port port2 descr\r\n"
              "port port2 speed 100\r\nportaddr port1 10.0.0.9 mask 24\r\n");
    // Also when the objects that it names are gone by now, and others have come.
    for (const char *line : {"undo portaddr port1 10.0.0.9", "undo port port1", "port another"})
        Commit(user, line);
    // Counted from first, the fifth commit added the address of port1 and the eighth removed it.
    // Both texts must still name port1, which the ninth has deleted.
    EXPECT_EQ(Between(user, first + 4, first + 5), "portaddr port1 10.0.0.9 mask 24\r\n");
    EXPECT_EQ(Between(user, first + 7, first + 8), "undo portaddr port1 10.0.0.9\r\n");
    std::string text;
    EXPECT_NE(Wait(user.Session().Display(text, CFG_BUILDRUN_INCR_SYNC, 4711)), 0u) << "no such database";
}

TEST_F(SavedDisplay, NobodyReadsADatabaseThatWasMadeForAnother)
{
    User user(*this), other(*this);
    Save(user, "mine.dat");
    ASSERT_EQ(user.Edit("port port1 descr private"), 0u);
    for (const Source &source : {Source{CFG_BUILDRUN_UNCOMMITTED}, Source{CFG_BUILDRUN_FILE, "mine.dat"}}) {
        // The database is named in the answer to its maker. The other session presents that same
        // number, so knowing it must not be enough to read the contents.
        const uint32_t database = Told(Step(user, START, source));
        std::string own, foreign;
        EXPECT_EQ(Wait(other.Session().Display(foreign, source.type, database)), CFG_ERR_PARA_INVALID);
        EXPECT_EQ(foreign, "");
        EXPECT_EQ(Wait(user.Session().Display(own, source.type, database)), 0u);
        EXPECT_THAT(own, testing::HasSubstr("port port1"));
        Step(user, END, source);
    }
}

// Brings in a policy row, whose second value of 70 per cent is the limit that the test moves
// around.
class SynchronisationPolicy : public SavedDisplay
{
    std::string MoreModel() const override { return "row cfgpolicy 1=46 2=70"; } // per cent of the memory
};

TEST_F(SynchronisationPolicy, LetsThreeRunWhileMemoryLasts)
{
    User first(*this), second(*this), third(*this), fourth(*this);
    Follow(first);
    Commit(first, "port port1 mtu 9100");
    const uint32_t point = DEP_VsUserConfigIDGet(0, 0);
    Commit(first, "port port2 mtu 9200");
    const Source changes = {CFG_BUILDRUN_INCR_SYNC, "", point, point + 1};
    // 71000 of 100000 is 71 per cent, just above the limit of 70. The first difference runs even
    // so, while a second is refused until the load falls to 69.
    PLT_SetLoad(5, 1, 4, 71000, 100000);
    EXPECT_EQ(Step(first, START, changes).result, 0u) << "one alone may always";
    EXPECT_EQ(Step(second, START, changes).result, CFG_INFO_SYNDIFF_MEMORY);
    // The check in advance must give the same answer as a real START would at this moment.
    EXPECT_EQ(CFG_PreCheckSynCfgDiff_PolicyOn(70, Local()), CFG_INFO_SYNDIFF_MEMORY);
    PLT_SetLoad(5, 1, 4, 69000, 100000);
    EXPECT_EQ(CFG_PreCheckSynCfgDiff_PolicyOn(70, Local()), 0u);
    EXPECT_EQ(Step(second, START, changes).result, 0u);
    EXPECT_EQ(Step(third, START, changes).result, 0u);
    EXPECT_EQ(Step(fourth, START, changes).result, CFG_INFO_SYNDIFF_TOO_MANY);
    EXPECT_EQ(CFG_PreCheckSynCfgDiff_PolicyOn(70, Local()), CFG_INFO_SYNDIFF_TOO_MANY);
    // With one of the three places free again, the fourth user gets his difference.
    EXPECT_EQ(Step(second, END, changes).result, 0u);
    EXPECT_EQ(Between(fourth, point, point + 1), "port port2 mtu 9200\r\n");
}

// The agent ends its query, or begins another, while the worker is still at the first.
TEST_F(SavedDisplay, ADifferenceThatIsGivenUpSpoilsNoOther)
{
    User user(*this);
    Follow(user);
    Commit(user, "port port1 mtu 9100");
    const uint32_t first = DEP_VsUserConfigIDGet(0, 0);
    // Six bundles in one commit make the first difference long to work out, so the worker is still
    // busy when the next request arrives.
    for (int n = 0; n < 6; ++n)
        ASSERT_EQ(user.Edit("bundle b" + std::to_string(n) + " count 60"), 0u);
    ASSERT_EQ(user.Commit(), 0u);
    Commit(user, "port port2 mtu 9200");
    for (uint32_t round = 0; round < 20; ++round) {
        const Source many = {CFG_BUILDRUN_INCR_SYNC, "", first, first + 1};
        // Sent without waiting for the answer. Odd rounds end the query before asking for the
        // other range, even rounds just ask; the small difference must come out exact both ways.
        Request(user, START, many).SendTo(PLT_CFG_PID);
        if (round % 2)
            Request(user, END, many).SendTo(PLT_CFG_PID);
        ASSERT_EQ(Between(user, first + 1, first + 2), "port port2 mtu 9200\r\n") << round;
        Run([] { return false; }, 10);
    }
    EXPECT_EQ(user.End(), 0u);
    // The condition is never met, so the time given passes in full.
    Run([] { return false; }, 700000); // what is cached ages
    for (const char *name : {"syncsrc0", "syncsrc1", "synctgt0", "synctgt1"})
        EXPECT_FALSE(Exists(name)) << name;
    EXPECT_EQ(Tdb(user), CFG_DB_NONE);
}

TEST_F(SavedDisplay, ADifferenceWhoseSessionEndsMeanwhileLeavesNothing)
{
    User user(*this);
    Follow(user);
    Commit(user, "port port1 mtu 9100");
    const uint32_t first = DEP_VsUserConfigIDGet(0, 0);
    Commit(user, "bundle b count 60");
    for (int round = 0; round < 8; ++round) { // more than there are workers
        User reader(*this);
        // The session ends while its request may still be waiting or at work, so the result has
        // nobody left to go to.
        Request(reader, START, {CFG_BUILDRUN_INCR_SYNC, "", first, first + 1}).SendTo(PLT_CFG_PID);
        ASSERT_EQ(reader.End(), 0u);
        Run([] { return false; }, 10);
    }
    // A worker that was lost to one of the eight abandoned requests would be missing here, where
    // another session asks for the same range.
    EXPECT_THAT(Between(user, first, first + 1), testing::HasSubstr("port b"));
    EXPECT_FALSE(Exists("syncsrc0") || Exists("syncsrc1"));
}

TEST_F(SavedDisplay, WhatAQueryHoldsGoesWithItsHourAlsoInATransaction)
{
    User file(*this), preview(*this), follower(*this);
    Follow(follower);
    Commit(file, "port port1 mtu 9100");
    const uint32_t first = DEP_VsUserConfigIDGet(0, 0);
    Commit(file, "port port2 mtu 9200");
    Save(file, "mine.dat");
    // The edit stays uncommitted, so this session is in a transaction when its time is up.
    ASSERT_EQ(preview.Edit("port port3"), 0u);
    ASSERT_EQ(Step(file, START, {CFG_BUILDRUN_FILE, "mine.dat"}).result, 0u);
    ASSERT_EQ(Step(preview, START, {CFG_BUILDRUN_UNCOMMITTED}).result, 0u);
    ASSERT_EQ(Step(follower, START, {CFG_BUILDRUN_INCR_SYNC, "", first, first + 1}).result, 0u);

    // Another query of the session, whose time is up much sooner, takes nothing along.
    std::vector<std::string> records;
    const std::vector<board::Session::Condition> check = {
        board::Session::Equals(7, 0), board::Session::Equals(8, 0), {3, std::string("cdb-changes") + '\0'}};
    EXPECT_EQ(Wait(preview.Session().Query(records, CFG_CLASS_BUILDRUN_QUERY, check)), 0u);
    Run([] { return false; }, 700000);
    EXPECT_NE(Tdb(preview), CFG_DB_NONE);

    // The two waits make 3700000 milliseconds, a little over an hour; the first 700000 alone must
    // not have ended the display.
    Run([] { return false; }, 3000000);
    EXPECT_EQ(Tdb(file), CFG_DB_NONE);
    EXPECT_EQ(Tdb(preview), CFG_DB_NONE);
    EXPECT_EQ(DEP_SessionCountIncrSyncTransNum(), 0u);
    EXPECT_FALSE(Exists("syncsrc0"));
}

TEST_F(SavedDisplay, AScriptRendersItsClassPageByPage)
{
    constexpr uint32_t PORT = 0x07F01F01;
    // The next test leaves out the second argument, and there the same script steps are refused.
    User user(*this, true);
    ASSERT_EQ(user.Edit("portaddr port1 10.0.0.7"), 0u);
    std::string ports;
    for (int n = 100; n < 200; ++n) {
        const std::string line = "port p" + std::to_string(n) + " mtu 2000 speed 10";
        ASSERT_EQ(user.Edit(line), 0u);
        ports += line + "\r\n";
    }
    for (uint16_t script : {81, 86, 155, 156}) {
        std::string text;
        size_t pages = 0;
        for (bool more = true; more; ++pages) {
            // The script number takes the place of START for the first page; NEXT fetches the
            // others. The class to be shown goes where other queries put the first identifier.
            const board::Reply reply = Step(user, pages ? NEXT : script, {.type = CFG_BUILDRUN_RUNNING, .first = PORT});
            ASSERT_EQ(reply.result, 0u);
            text.append(reinterpret_cast<const char *>(reply.message.get()) + 68,
                        MsgField<uint16_t>(reply.message.get(), 66) - 2);
            more = CMF_IsMidRsp(reply.message.get());
        }
        EXPECT_GT(pages, 1u);
        // The lines of portaddr begin with the same letters as those of port, so they would turn
        // up here if the class were chosen by its name's beginning.
        EXPECT_THAT(text, testing::AllOf(testing::HasSubstr(ports), testing::Not(testing::HasSubstr("portaddr"))));
        Request(user, END, {CFG_BUILDRUN_RUNNING}).SendTo(PLT_CFG_PID);
    }
}

TEST_F(SavedDisplay, AScriptThatTheEcmDoesNotHaveIsRefused)
{
    User user(*this);
    for (uint16_t script : {81, 86, 155, 156}) {
        EXPECT_EQ(Step(user, script, {CFG_BUILDRUN_RUNNING}).result, CFG_ERR_OP_TYPE_INVALID);
        Request(user, END, {CFG_BUILDRUN_RUNNING}).SendTo(PLT_CFG_PID); // which has no answer
        // NEXT finds no query to go on with, which shows that the refused script has left none
        // behind.
        EXPECT_EQ(Step(user, NEXT, {CFG_BUILDRUN_RUNNING}).result, CFG_ERR_MSG_CONTEXT_NOT_EXSIT);
    }
}

} // namespace
