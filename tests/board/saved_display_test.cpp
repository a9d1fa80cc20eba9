// What an agent gets of saved configurations, and of the changes between two of them.
#include "file/file_list.h"
#include "frame/failure.h"
#include "query/buildrun.h"
#include "query/difference_sync.h"
#include "tests/fixture/board.h"

namespace
{

constexpr uint16_t START = 79, NEXT = 37, END = 80, START_DATABASE = 96;

class SavedDisplay : public BoardScenario
{
protected:
    struct Source {
        uint8_t type;
        std::string file = {};
        uint32_t first = 0, last = 0; // configuration identifiers
    };
    board::Reply Step(User &user, uint16_t step, const Source &source)
    {
        constexpr size_t FIRST = 44, FILE = 52, TYPE = 180; // places in the request
        uint8_t query[140]{};
        memcpy(query, &source.first, 4);
        memcpy(query + 4, &source.last, 4);
        if (!source.file.empty())
            memcpy(query + FILE - FIRST, source.file.c_str(), source.file.size() + 1);
        query[TYPE - FIRST] = source.type;
        const uint8_t message = source.type == CFG_BUILDRUN_INCR_SYNC ? CFG_CFGI_SYN_CFG_DIFF : CFG_CFGI_BUILDRUN;
        board::Writer request(Agent().Id(), message, user.Id(), 0x4000u + user.Id());
        return Ask(Agent().Ask(request.Add(step, query).Take(), true), 10000);
    }
    // The text of a file, page by page, or the result of a refusal.
    std::string Read(User &user, const std::string &file)
    {
        std::string text;
        for (uint16_t step = START;; step = NEXT) {
            board::Reply reply = Step(user, step, {CFG_BUILDRUN_FILE, file});
            if (reply.result || !reply.message)
                return std::to_string(reply.result);
            const auto length = MsgField<uint16_t>(reply.message.get(), 66);
            if (length > 2)
                text.append(reinterpret_cast<const char *>(reply.message.get()) + 68, length - 2);
            if (!CMF_IsMidRsp(reply.message.get()))
                return text.substr(0, text.find('\0'));
        }
    }
    // The temporary database that an answer names, and the one that the session has.
    static uint32_t Told(const board::Reply &reply) { return MsgField<uint32_t>(reply.message.get(), 56); }
    static uint32_t Tdb(const User &user)
    {
        char name[16];
        snprintf(name, sizeof name, "TDATA_%x", user.Id());
        uint32_t id = CFG_DB_NONE;
        return CMF_TPC_GetDBId(name, &id) ? CFG_DB_NONE : id;
    }
    void Save(User &user, const char *name) { EXPECT_EQ(Ask(user.Session().Save(name), 60000).result, 0u) << name; }
    static void Commit(User &user, const std::string &line)
    {
        EXPECT_EQ(user.Edit(line), 0u);
        EXPECT_EQ(user.Commit(), 0u);
    }
};

TEST_F(SavedDisplay, AFileIsShownAsItWasSaved)
{
    User user(*this);
    std::string lines;
    for (int port = 10; port < 50; ++port) {
        const std::string line = "port port" + std::to_string(port) + " descr " + std::string(60, 'x');
        ASSERT_EQ(user.Edit(line), 0u);
        lines += line + "\n";
    }
    EXPECT_EQ(user.Commit(), 0u);
    Save(user, "mine.cfg");
    Save(user, "mine.zip");
    Commit(user, "port port10 descr later");
    EXPECT_THAT(Read(user, "mine.cfg"), testing::HasSubstr(lines));
    EXPECT_THAT(Read(user, "mine.zip"), testing::HasSubstr(lines));
}

TEST_F(SavedDisplay, UncommittedChangesAreShownToWhoMadeThem)
{
    User user(*this);
    ASSERT_EQ(user.Edit("port port1 mtu 9100"), 0u);
    std::string text;
    EXPECT_EQ(Wait(user.Session().Display(text, CFG_BUILDRUN_UNCOMMITTED)), 0u);
    EXPECT_EQ(text, "port port1 mtu 9100\r\n");
    EXPECT_EQ(Tdb(user), CFG_DB_NONE);
}

TEST_F(SavedDisplay, TheNextStartupFileIsShownWhateverItsKind)
{
    User user(*this);
    for (const char *file : {"mine.cfg", "mine.zip", "mine.dat"}) {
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
    const auto NotThere = Step(user, START, {CFG_BUILDRUN_FILE, "other.cfg"});
    EXPECT_EQ(NotThere.result, CFG_ERR_FILE_IS_NOT_EXIST);
    EXPECT_EQ(MsgField<uint32_t>(NotThere.message.get(), 52), 0x171u);
    EXPECT_EQ(Step(user, START, {CFG_BUILDRUN_FILE, "../data/qebfile.cfg"}).result, CFG_ERR_FILENAME_INVALID);
    EXPECT_EQ(Step(user, START_DATABASE, {CFG_BUILDRUN_FILE, "../x.dat"}).result, CFG_ERR_FILENAME_INVALID);
    Commit(user, "port port1 mtu 9100");
    Save(user, "later.cfg");
    EXPECT_EQ(Step(user, START_DATABASE, {CFG_BUILDRUN_FILE, "mine.cfg"}).result, CFG_ERR_NOT_CONFIGDATA_FILE);
    EXPECT_EQ(Step(user, START_DATABASE, {CFG_BUILDRUN_FILE, "later.cfg"}).result, 0u) << "saved with its database";
}

TEST_F(SavedDisplay, ADatabaseFileIsLoadedForOneReaderAtATime)
{
    User user(*this), other(*this);
    Commit(user, "port port1 mtu 9100");
    Save(user, "mine.dat");
    const Source file = {CFG_BUILDRUN_FILE, "mine.dat"};
    board::Reply reply = Step(user, START, file);
    ASSERT_EQ(reply.result, 0u);
    EXPECT_NE(Tdb(user), CFG_DB_NONE);
    EXPECT_EQ(Told(reply), Tdb(user));
    EXPECT_EQ(Step(other, START, file).result, CFG_ERR_SYSTEM_BUSY);
    EXPECT_EQ(Tdb(other), CFG_DB_NONE);
    EXPECT_EQ(Step(user, END, file).result, 0u);
    EXPECT_EQ(Tdb(user), CFG_DB_NONE);
    EXPECT_EQ(Step(other, START, file).result, 0u);
    EXPECT_EQ(Step(other, START, file).result, 0u) << "who asks again gives up what he had";
    EXPECT_EQ(Step(other, END, file).result, 0u);
    EXPECT_EQ(Tdb(other), CFG_DB_NONE);
}

TEST_F(SavedDisplay, TheChangesBetweenTwoPointsAreMadeOnce)
{
    Local()->SynCfgIdConfigFlag = 1; // an agent has fetched the whole configuration before
    User user(*this);
    Commit(user, "port port1 mtu 9100");
    const uint32_t first = DEP_VsUserConfigIDGet(0, 0);
    Commit(user, "port port2 mtu 9200");
    Commit(user, "port port3 mtu 9300");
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
    EXPECT_EQ(DEP_SessionCountIncrSyncTransNum(), 0u);

    EXPECT_EQ(Tdb(user), tdb) << "kept for the next time";
    EXPECT_EQ(Told(Step(user, START, changes)), tdb);
    EXPECT_EQ(Step(user, END, changes).result, 0u);
    EXPECT_EQ(Step(user, START, {CFG_BUILDRUN_INCR_SYNC, "", first + 2, first + 9}).result, CFG_ERR_CKPOINT_NOT_FIND);
    EXPECT_EQ(Step(user, START, {CFG_BUILDRUN_INCR_SYNC, "", 9, 8}).result, CFG_ERR_PARA_INVALID);
}

TEST_F(SavedDisplay, AnAgentThatNeverComesBackHoldsNothing)
{
    Local()->SynCfgIdConfigFlag = 1;
    User user(*this), other(*this);
    Commit(user, "port port1 mtu 9100");
    const uint32_t first = DEP_VsUserConfigIDGet(0, 0);
    Commit(user, "port port2 mtu 9200");
    const Source changes = {CFG_BUILDRUN_INCR_SYNC, "", first, first + 1};
    ASSERT_EQ(Step(user, START, changes).result, 0u);
    EXPECT_EQ(Step(other, START, changes).result, CFG_INFO_SYNDIFF_TOO_MANY);
    EXPECT_EQ(user.End(), 0u);
    EXPECT_EQ(DEP_SessionCountIncrSyncTransNum(), 0u);
    EXPECT_EQ(Step(other, START, changes).result, 0u);
}

} // namespace
