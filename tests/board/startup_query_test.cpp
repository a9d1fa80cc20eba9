// What management learns about the startup file before it restarts the board.
#include <filesystem>

#include "debug/registration.h"
#include "file/extra_info.h"
#include "file/startup/startup_mode.h"
#include "frame/failure.h"
#include "frame/message/application_message.h"
#include "query/action.h"
#include "tests/fixture/board.h"

namespace
{

// Asks the board about its next or last start as a management user would, through requests sent by
// the agent, and compares the answers with what a restart really does.
class StartupQuery : public BoardScenario
{
protected:
    // The first record of the answer; none when the answer has none. A refused query is a code.
    template <class Rec> uint32_t Query(board::Message request, std::optional<Rec> &record)
    {
        record.reset();
        const board::Reply reply = Ask(Agent().Ask(std::move(request)));
        if (reply.result || !reply.message)
            return reply.result;
        DMS_MSG *answer = reply.message.get();
        void *place = nullptr;
        PLT_REC_AREA area;
        // Areas are recognised by the length of their records alone, so Rec must differ in size
        // from other records in the same answer. An answer without a fitting area leaves record
        // empty and still returns CFG_OK.
        while (PLT_GetRecArea(answer, &place, &area) == 0)
            if (area.usRecNum && area.usRecLen == sizeof(Rec))
                memcpy(&record.emplace(), area.pucRecs, sizeof(Rec));
        return CFG_OK;
    }
    board::Message Request(uint32_t classId)
    {
        return user->Session().QueryRequest(Agent().NextTransNo(), classId, {}, "");
    }
    void SetUp() override
    {
        BoardScenario::SetUp();
        user.emplace(*this);
    }
    void StartAgain()
    {
        Restart();
        // The user is made anew because the old session belonged to the board before the restart.
        user.emplace(*this);
    }
    enum : uint32_t { FROM_DATA, FROM_TEXT };
    uint32_t Prefer(uint32_t mode)
    {
        return Ask(user->Session().Act(CFG_ACTION_STARTUP_MODE, board::BytesOf(mode), 1)).result;
    }
    // Stands both for a query that returned an error and for one answered without a record, so it
    // must differ from the CFG_MASTER_MODE values.
    static constexpr uint32_t REFUSED = 1000;
    // How the next or the last start restores the configuration.
    uint32_t Mode(uint32_t kind, const char *version = "")
    {
        board::Message request = Request(CFG_CLASS_STARTUP_MODE);
        EXPECT_EQ(PLT_AddCond(request.get(), 0, 4, sizeof kind, &kind), 0u);
        // The length includes the terminating zero, so an empty version is sent as one byte and
        // not as nothing.
        EXPECT_EQ(PLT_AddCond(request.get(), 1, 3, static_cast<uint16_t>(strlen(version) + 1), version), 0u);
        std::optional<CFG_STARTUP_MODE_DISP_REC> record;
        const uint32_t ret = Query(std::move(request), record);
        return ret || !record ? REFUSED : record->enMasterMode;
    }
    void SaveForNextStart(const char *name)
    {
        EXPECT_EQ(Ask(user->Session().Save(name), 60000).result, 0u) << name;
        // A file without a code gets one, and its user is told.
        EXPECT_THAT(Ask(user->Session().SetStartup(name), 60000).result, testing::AnyOf(0u, DEP_HMAC_NONE)) << name;
    }
    static size_t TemporaryEntries()
    {
        char folder[256] = "";
        EXPECT_EQ(CMF_GetTmpDirByBoard(folder, sizeof folder), 0u);
        const std::filesystem::directory_iterator entries(Real(folder));
        return static_cast<size_t>(std::distance(begin(entries), end(entries)));
    }
    std::optional<User> user;
};

TEST_F(StartupQuery, TellsHowTheNextStartRestores)
{
    SaveForNextStart("mine.dat");
    // Taken before the first query and compared at the end: looking into archives must leave no
    // temporary entry.
    const size_t before = TemporaryEntries();
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT), CFG_MASTER_MODE_DATABASE);
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT, "no such version"), CFG_MASTER_MODE_TEXT);
    EXPECT_EQ(Mode(3), REFUSED);
    // Two queries above were answered and the one with kind 3 was refused, which makes two traces
    // and not three.
    EXPECT_EQ(CMF_GetDebugInfoSize(CFG_DBG_TYPE_STARTUP_MODE), 2u) << "each verdict is traced";

    EXPECT_EQ(Prefer(FROM_TEXT), 0u);
    // The startup file is the same as before; the preference alone turns the answer from database
    // to text.
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT), CFG_MASTER_MODE_TEXT);
    EXPECT_EQ(Prefer(FROM_DATA), 0u);

    // Without a database beside it, the archive decides; a broken one gives way to its copy.
    for (const char *path : {"data/app/config.dat", "../runbak/data/app/config.dat"})
        std::filesystem::remove(Real(path));
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT), CFG_MASTER_MODE_DATABASE);
    char copy[256] = "";
    ASSERT_EQ(CFG_MakeBakStartupFullPath(Local()->uiLrID, 0, "mine.dat", copy, Local()), 0u);
    // The protection is lifted before the file is cut to 100 bytes. The answer stays the same as
    // long as the copy can be read, and becomes NONE once the copy is removed too.
    ASSERT_EQ(CMF_UndoProtectFile("home/mine.dat"), 0u);
    std::filesystem::resize_file(Real("home/mine.dat"), 100);
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT), CFG_MASTER_MODE_DATABASE);
    ASSERT_EQ(CMF_UndoProtectFile(copy), 0u);
    std::filesystem::remove(Real(copy));
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT), CFG_MASTER_MODE_NONE);
    EXPECT_EQ(TemporaryEntries(), before);
}

TEST_F(StartupQuery, ForetellsWhatTheStartThenDoes)
{
    // Nothing has been saved yet, so there is neither a past nor a coming restoration to tell of.
    EXPECT_EQ(Mode(CFG_MODE_QUERY_LAST), CFG_MASTER_MODE_NONE);
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT), CFG_MASTER_MODE_NONE);
    const struct {
        const char *file;
        uint32_t preferred, mode;
    } CASES[] = {{"mine.cfg", FROM_DATA, CFG_MASTER_MODE_DATABASE},
                 {"mine.zip", FROM_TEXT, CFG_MASTER_MODE_TEXT},
                 {"mine.dat", FROM_TEXT, CFG_MASTER_MODE_TEXT},
                 {"mine.db", FROM_TEXT, CFG_MASTER_MODE_DATABASE}};
    // The forecast is asked before the restart and the record of it afterwards, and both must name
    // the same mode. For mine.db the preference for text changes nothing.
    for (const auto &one : CASES) {
        SaveForNextStart(one.file);
        EXPECT_EQ(Prefer(one.preferred), 0u);
        EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT), one.mode) << one.file;
        StartAgain();
        EXPECT_EQ(Mode(CFG_MODE_QUERY_LAST), one.mode) << one.file;
    }
}

TEST_F(StartupQuery, TellsWhetherAPreparedDatabaseWouldServe)
{
    SaveForNextStart("mine.cfg");
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT_PRE_DB), CFG_MASTER_MODE_TEXT);
    // The board's current database serves as the prepared one. It fits the saved startup file
    // until the commit and the save below make that file newer, and then the answer falls back to
    // text.
    std::filesystem::copy(Real("data/app/config.dat"), Real("data/app/pre_config.dat"));
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT_PRE_DB), CFG_MASTER_MODE_DATABASE);
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT_PRE_DB, "no such version"), CFG_MASTER_MODE_TEXT);
    EXPECT_EQ(user->Edit("port later"), 0u);
    EXPECT_EQ(user->Commit(), 0u);
    SaveForNextStart("mine.cfg");
    EXPECT_EQ(Mode(CFG_MODE_QUERY_NEXT_PRE_DB), CFG_MASTER_MODE_TEXT);
}

TEST_F(StartupQuery, TellsWhoSavedTheNextStartupFile)
{
    std::optional<CFG_EXTRA_DISP_REC> record;
    // A board without a startup file answers with success and no record, not with an error.
    EXPECT_EQ(Query(Request(CFG_CLASS_FILE_EXTRA_INFO), record), 0u);
    EXPECT_FALSE(record);
    for (const char *name : {"mine.cfg", "mine.zip", "mine.dat"}) {
        SaveForNextStart(name);
        EXPECT_EQ(Query(Request(CFG_CLASS_FILE_EXTRA_INFO), record), 0u);
        ASSERT_TRUE(record) << name;
        EXPECT_GT(record->stSaveTime.usYear, 2000) << name;
        EXPECT_STREQ(record->szSaveUser, "admin") << name;
    }
}

} // namespace
